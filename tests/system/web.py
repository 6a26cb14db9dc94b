"""Clients of the web pages, and an FTP server for the module to call."""

import base64
import html
import http.client
import json
import os
import re
import shutil
import signal
import socketserver
import subprocess
import tempfile
import threading
import urllib.parse

from module import PASSWORD, PATIENCE, USER, wait_for

PORT = 8088


def fetch(address, path, form=None, login=(USER, PASSWORD), method=None):
    """Answers the response, with its body as `text`."""
    headers = {"Content-Type": "application/x-www-form-urlencoded"}
    if login:
        headers["Authorization"] = "Basic " + base64.b64encode(":".join(login).encode()).decode()
    body = None if form is None else urllib.parse.urlencode(form)
    connection = http.client.HTTPConnection(address, PORT, timeout=PATIENCE)
    try:
        connection.request(method or ("GET" if form is None else "POST"), path, body, headers)
        response = connection.getresponse()
        response.text = response.read().decode(errors="replace")
        return response
    finally:
        connection.close()


def status_of(page):
    """What the page tells of the form that was submitted."""
    return html.unescape(re.search(r'role="alert">(.*)</p>', page)[1])


class FtpServer(socketserver.ThreadingTCPServer):
    """Knows the user "ftp" with the password "open sesame", and the directory /pub."""

    daemon_threads = True
    REPLIES = {
        "USER ftp": "331 Password, please",
        "PASS open sesame": "230-Welcome\r\n530 is not this line's code\r\n230 Logged in",
        "CWD /pub": "250 Done",
        "QUIT": "221 Bye",
    }

    class Session(socketserver.StreamRequestHandler):
        def handle(self):
            commands = []
            try:
                self.wfile.write(self.server.greeting)
                for line in self.rfile:
                    commands.append(line.decode().removesuffix("\r\n"))
                    reply = self.server.REPLIES.get(commands[-1], "550 No")
                    self.wfile.write(reply.encode() + b"\r\n")
            except ConnectionError:
                pass
            self.server.ended.append(commands)

    def __init__(self, address):
        super().__init__((address, 0), self.Session)
        self.greeting = b"120 Soon\r\n220 Ready\r\n"
        self.ended = []  # the commands of each connection that was closed
        threading.Thread(target=self.serve_forever, daemon=True).start()

    def __exit__(self, *_):
        self.shutdown()
        self.server_close()


class Browser:
    """Debian's Chromium, driven through WebDriver. It reaches loopback addresses."""

    ELEMENT = "element-6066-11e4-a52e-4f735466cecf"
    TAB, ENTER = "\ue004", "\ue007"

    def __init__(self):
        self.folder = tempfile.mkdtemp(prefix="qkrm-browser-")
        while not (port := self.start_driver()):  # another program was quicker at it
            self.driver.communicate()
        self.port = int(port[1])
        self.session = "/session"

    def start_driver(self):
        """Answers the port that it has found, if it could take it."""
        self.driver = subprocess.Popen(
            ["chromedriver", "--port=0"],
            stdout=subprocess.PIPE,
            text=True,
            env=os.environ | {"HOME": self.folder, "TMPDIR": self.folder},
            start_new_session=True,
        )
        started = (re.search(r"successfully on port (\d+)", line) for line in self.driver.stdout)
        return next(filter(None, started), None)

    def start(self, *reachable):
        """Addresses that are not loopback are for tests in a network namespace of their own."""
        resolver = "MAP * ~NOTFOUND" + "".join(f", EXCLUDE {a}" for a in ("127.*", *reachable))
        arguments = ["headless", "no-sandbox", "disable-gpu", "disable-dev-shm-usage"]
        arguments += ["window-size=1000,760", f"host-resolver-rules={resolver}"]
        wanted = {
            "goog:chromeOptions": {"args": arguments},
            "goog:loggingPrefs": {"browser": "SEVERE"},
            "timeouts": {"implicit": PATIENCE * 1000},
            "unhandledPromptBehavior": "ignore",
        }
        self.session += "/" + self.call("", capabilities={"alwaysMatch": wanted})["sessionId"]

    def close(self):
        os.killpg(self.driver.pid, signal.SIGKILL)
        self.driver.communicate()
        shutil.rmtree(self.folder, ignore_errors=True)

    def call(self, path, method="POST", **parameters):
        connection = http.client.HTTPConnection("127.0.0.1", self.port, timeout=3 * PATIENCE)
        body = json.dumps(parameters) if method == "POST" else None
        connection.request(method, self.session + path, body)
        response = connection.getresponse()
        value = json.load(response)["value"]
        connection.close()
        if response.status != 200:
            raise AssertionError(f"{path}: {value['message']}")
        return value

    def open(self, url):
        self.call("/url", url=url)

    def script(self, text, *arguments):
        return self.call("/execute/sync", script=text, args=arguments)

    def find(self, selector):
        return self.call("/element", using="css selector", value=selector)

    def act(self, selector, action, **parameters):
        self.call(f"/element/{self.find(selector)[self.ELEMENT]}/{action}", **parameters)

    def click(self, selector):
        self.act(selector, "click")

    def fill(self, name, text):
        self.act(f"#{name}", "clear")
        self.act(f"#{name}", "value", text=text)

    def press(self, key):
        strokes = [{"type": "keyDown", "value": key}, {"type": "keyUp", "value": key}]
        self.call("/actions", actions=[{"type": "key", "id": "keyboard", "actions": strokes}])

    def enter_frame(self, name):
        self.call("/frame", id=None)
        self.call("/frame", id=self.find(f"frame[name={name}]"))

    def text_at(self, path):
        """Waits until the page with that path is loaded, and answers what it reads."""
        loaded = "return location.pathname == arguments[0] && document.readyState == 'complete'"
        return wait_for(lambda: self.script(loaded + " && document.body.innerText", path), path)

    def accept_alert(self):
        text = self.call("/alert/text", "GET")
        self.call("/alert/accept")
        return text

    def errors(self):
        """Script errors and missing objects since the last call."""
        return [entry["message"] for entry in self.call("/se/log", type="browser")]

    def photograph(self, name):
        """Into the folder that SCREENSHOTS in the environment names, if it does."""
        if folder := os.environ.get("SCREENSHOTS"):
            with open(f"{folder}/{name}.png", "wb") as picture:
                picture.write(base64.b64decode(self.call("/screenshot", "GET")))
