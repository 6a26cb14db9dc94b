"""The pages in a real browser."""

import http.server
import threading
import unittest

from module import PASSWORD, RUNNING, USER, ModuleTest
from web import PORT, Browser, fetch, status_of

MENU = {
    "contents": "What is new",
    "devinfo": "Firmware name: QKRM",
    "setupnetwork": "Network Configuration",
    "rtc": "(Use format MM/DD/YYYY)",
    "fwupdate": "new firmware is a new build",
    "login": "Confirm password:",
    "pwrsetup": "Second Power Supply:",
    "restart": '"Hold" only restarts',
    "blk_list": "TYPE = 01",
    "redun": "Stand Alone",
    "pwr": "Rack Status:",
}
OUTSIDE_THE_MENU = {
    "tasks": "[1] Web Server",
    "traceback": "POWER ON",
    "heap": "System Memory Pool",
    "fwupdatecnf": "Nothing was restarted.",
}

# For each form: its fields, and values with the beginning of the objection to them.
CHECKS = {
    ("login", "HTTPUSER", "HTTPPASS", "HTTPPASSCNF"): [
        ("a-b", "", "", "Invalid user name. Only digits, alphanumerical characters and underscore"),
        ("", "", "", "Invalid user name."),
        ("a", "é", "é", "Invalid password."),
        ("a", "b", "b c", "Invalid confirmation password."),
        ("a", "b", "", "Passwords does not match !"),
    ],
    ("rtc", "RTCDATE", "RTCTIME"): [
        ("2026-01-02", "1:2:3", "The date format should be : MM/DD/YYYY"),
        ("01/+2/2026", "1:2:3", "Please enter a valid date"),
        ("13/01/2026", "1:2:3", "Please enter a valid month"),
        ("04/31/2026", "1:2:3", "Please enter a valid day"),
        ("02/29/2100", "1:2:3", "Please enter a valid day"),
        ("02/29/26", "1:2:3", "Please enter a valid 4 digit year between 1900 and 2100"),
        ("02/29/2000", "12:00", "The time format should be: HH:MM:SS"),
        ("02/29/2000", "1:2:x", "Please enter a valid time"),
        ("02/29/2000", "24:00:00", "Please enter a valid hour"),
        ("02/29/2000", "23:60:00", "Please enter a valid minute"),
        ("02/29/2000", "23:59:", "Please enter a valid second"),
    ],
    ("pwrsetup", "pwr0rackoptions", "pwr0slotoptions", "pwr1rackoptions", "pwr1slotoptions"): [
        (17, 0, 17, 4, "Please, select a valid rack/slot setup"),
        (0, 0, 16, 4, "Please, select a valid rack/slot setup"),
        (3, 1, 3, 1, "Power supplies are at same rack/slot position. Please, select different"),
        (17, 4, 16, 2, "Rack Z only supports slot 0 or 1."),
    ],
}
SUBMIT = "[name=Submit]"


class Pages(ModuleTest):
    def setUp(self):
        super().setUp()
        self.module.power_on()
        self.browser = Browser()
        self.addCleanup(self.browser.close)
        self.browser.start()
        self.site = f"http://{self.module.address}:{PORT}"
        self.browser.open(self.site.replace("//", f"//{USER}:{PASSWORD}@"))  # it keeps the login
        self.browser.open(self.site)

    def choose(self, page):
        """Clicks the page's entry in the menu, and answers what the page reads."""
        self.browser.enter_frame("menu")
        self.browser.click(f"a[href='/{page}.html']")
        self.browser.enter_frame("contents")
        return self.browser.text_at(f"/{page}.html")

    def submit(self, page, form=None, alert=None, **fields):
        self.choose(page)
        for name, value in fields.items():
            if isinstance(value, int):
                self.browser.click(f"#{name} [value='{value}']")
            else:
                self.browser.fill(name, value)
        self.browser.click(SUBMIT)
        if alert:
            self.assertEqual(self.browser.accept_alert(), alert)
        return self.browser.text_at(f"/Forms/{form or page}")

    def value(self, name):
        return self.browser.script(f"return document.forms[0].{name}.value")

    def test_every_page_opens_by_mouse_and_keyboard(self):
        browser = self.browser
        browser.enter_frame("menu")
        self.assertEqual(
            browser.script("return [...document.links].map(link => link.pathname)"),
            [f"/{page}.html" for page in MENU],
        )
        browser.script("document.links[1].focus()")
        for key in (Browser.TAB, Browser.ENTER, Browser.TAB, Browser.TAB, Browser.ENTER):
            browser.press(key)  # closes "Setup", passes "Device Info", opens its first page
        browser.click("button")
        browser.enter_frame("contents")
        browser.text_at("/blk_list.html")

        for page, text in MENU.items():
            self.assertIn(text, self.choose(page))
            browser.photograph(page)
        for page, text in OUTSIDE_THE_MENU.items():
            browser.open(f"{self.site}/{page}.html")
            self.assertIn(text, browser.text_at(f"/{page}.html"))
            browser.photograph(page)
        self.assertEqual(browser.errors(), [])

    def test_every_form_is_submitted(self):
        self.assertIn("conflict", self.submit("setupnetwork", IP_A="10.1.2.3", IP_B="10.1.2.4"))
        self.assertEqual(self.value("IP_A"), "10.1.2.3")
        self.submit("rtc", RTCDATE="05/06/2030", RTCTIME="07:08:09")
        self.assertEqual(self.value("RTCDATE"), "05/06/2030")
        self.submit("fwupdate", FTPSVRPATH='"><b>&amp; é')
        self.assertEqual(self.value("FTPSVRPATH"), '"><b>&amp; é')
        self.assertTrue(self.browser.script("return document.forms[0].fwup.disabled"))
        self.browser.script("document.forms[0].fwup.disabled = false")  # as with another monitor
        self.browser.click("[name=fwup]")
        self.assertIn("unavailable for about two minutes.", self.browser.accept_alert())
        self.browser.text_at("/fwupdatecnf.html")
        warning = "Warning: only after restarting these new values will be used."
        self.assertIn("from the settings", self.submit("login", alert=warning))
        self.submit("pwrsetup", pwr1rackoptions=16, pwr1slotoptions=1)
        self.assertEqual(self.value("pwr1rackoptions"), "16")

        lists = {"tasks": "tasks", "traceback": "traceback", "heap": "heap", "blk_list": "h1_0"}
        for page, form in lists.items():  # they have no button
            self.browser.script("location = arguments[0]", f"/{page}.html")
            self.browser.text_at(f"/{page}.html")
            self.browser.script("document.forms[0].submit()")
            self.browser.text_at(f"/Forms/{form}")
        self.assertIn("Restarting ...", self.submit("restart", "restartcnf"))
        self.browser.photograph("restartcnf")
        self.assertEqual(self.browser.errors(), [])
        self.assertIn("warm start", self.module.said(RUNNING, times=2))

    def test_scripts_and_server_object_alike(self):
        click = """
            const [form, fields, told] = [document.forms[0], arguments[0], []];
            window.alert = text => told.push(text);
            for (const name in fields) form[name].value = fields[name];
            form.Submit.click();
            return told;"""
        for (page, *names), cases in CHECKS.items():
            self.choose(page)
            for *values, objection in cases:
                fields = dict(zip(names, values))
                of_server = status_of(fetch(self.module.address, f"/Forms/{page}", fields).text)
                self.assertTrue(of_server.startswith(objection), (fields, of_server))
                self.assertEqual(self.browser.script(click, fields), [of_server])
            self.assertEqual(self.browser.script("return location.pathname"), f"/{page}.html")

    def test_link_on_another_site_restarts_nothing(self):
        self.browser.open(f"data:text/html,<a href='{self.site}/restartcnf.html'>A gift</a>")
        self.browser.click("a")
        self.assertIn("Nothing was done.", self.browser.text_at("/restartcnf.html"))
        self.browser.open(f"{self.site}/restartcnf.html")  # typed
        self.assertIn("Restarting ...", self.browser.text_at("/restartcnf.html"))

    def test_another_site_cannot_frame_a_page(self):
        """It is at another port of the same host, from where the browser adds the login."""
        page = "HTTP/1.0 200 OK\r\nContent-Type: text/html\r\n\r\n"
        page += f"<frameset><frame name=bait src='{self.site}/restart.html'></frameset>"

        class Bait(http.server.BaseHTTPRequestHandler):
            def do_GET(self):
                self.wfile.write(page.encode())

        other = self.enterContext(http.server.ThreadingHTTPServer((self.module.address, 0), Bait))
        threading.Thread(target=other.serve_forever, daemon=True).start()
        self.addCleanup(other.shutdown)
        self.browser.open("http://%s:%d/" % other.server_address)
        self.browser.enter_frame("bait")
        self.assertEqual(self.browser.script("return document.forms.length"), 0)


if __name__ == "__main__":
    unittest.main()
