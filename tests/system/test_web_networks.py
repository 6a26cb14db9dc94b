"""The pages in a browser at addresses of a plant. It tells the module less there than on loopback."""

import http.server
import threading
import unittest

import namespace
from module import PASSWORD, RUNNING, USER, ModuleTest
from namespace import ip
from web import PORT, Browser

MODULE, OTHER = "10.1.0.1", "10.1.0.9"
HIDDEN = "<meta name=referrer content=no-referrer>"
TARGET = f"http://{MODULE}:{PORT}/restartcnf.html"


class OtherSite(http.server.BaseHTTPRequestHandler):
    """Sends its visitors on to the module, and hides that it does."""

    PAGES = {
        "/click": "<a id=gift href=/redirect>A gift</a><script>gift.click()</script>",
        "/refresh": f"{HIDDEN}<meta http-equiv=refresh content='0;url={TARGET}'>",
        "/script": f"{HIDDEN}<script>location = '{TARGET}'</script>",
        "/form": f"{HIDDEN}<form action='{TARGET}'></form><script>document.forms[0].submit()</script>",
    }

    def do_GET(self):
        page = self.PAGES.get(self.path)
        self.send_response(200 if page else 302)
        self.send_header("Content-Type", "text/html")
        self.send_header("Referrer-Policy", "no-referrer")
        self.send_header("Location", TARGET)
        self.end_headers()
        self.wfile.write((page or "").encode())

    def log_message(self, *_):
        pass


@namespace.needed
class Networks(ModuleTest):
    settings = {"interface_a": MODULE}

    def setUp(self):
        namespace.begin()
        ip("link add name module type veth peer name plant", "link set plant up")
        ip(f"address add {MODULE}/24 dev module", f"address add {OTHER}/24 dev plant")
        ip("link set module up")
        super().setUp()
        self.module.power_on()
        self.browser = Browser()
        self.addCleanup(self.browser.close)
        self.browser.start("10.1.0.*")

    def test_only_the_operator_restarts_the_module(self):
        site = self.enterContext(http.server.ThreadingHTTPServer((OTHER, 0), OtherSite))
        threading.Thread(target=site.serve_forever, daemon=True).start()
        self.addCleanup(site.shutdown)
        self.browser.open(TARGET.replace("//", f"//{USER}:{PASSWORD}@").replace("cnf", ""))
        for trick in OtherSite.PAGES:
            self.browser.open(f"http://{OTHER}:{site.server_address[1]}{trick}")
            self.assertIn('"Hold" only restarts', self.browser.text_at("/restart.html"), trick)
        self.browser.open(TARGET)  # typed
        self.assertIn("Restarting ...", self.browser.text_at("/restartcnf.html"))
        self.module.said(RUNNING, times=2)

    def test_the_form_and_the_address_restart_also_as_the_first_page(self):
        self.browser.open(TARGET.replace("//", f"//{USER}:{PASSWORD}@"))
        self.assertIn("Restarting ...", self.browser.text_at("/restartcnf.html"))
        self.module.said(RUNNING, times=2)
        self.browser.open(TARGET.replace("cnf", ""))
        self.browser.click("[name=Submit]")
        self.assertIn("Restarting ...", self.browser.text_at("/Forms/restartcnf"))
        self.module.said(RUNNING, times=3)


if __name__ == "__main__":
    namespace.enter()
    unittest.main()
