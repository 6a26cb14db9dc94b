"""The web server over the network: login, unkind clients, restarts and the FTP check."""

import contextlib
import socket
import time
import unittest

from examples import ExampleTest, section
from module import (
    PASSWORD,
    PATIENCE,
    RUNNING,
    USER,
    ModuleTest,
    loopback_addresses,
    wait_for,
)
from pair import PairTest
from web import PORT, FtpServer, fetch, status_of


class Web(ModuleTest):
    def fetch(self, path, form=None, **more):
        return fetch(self.module.address, path, form, **more)

    def restart_with(self, option):
        """Answers what the next start says."""
        starts = self.module.said(RUNNING).count(RUNNING)
        self.assertIn("Restarting ...", self.fetch("/Forms/restartcnf", {"rstoptions": option}).text)
        return self.module.said(RUNNING, times=starts + 1).split(RUNNING)[-2]

    def test_login_opens_the_pages_at_both_interfaces(self):
        said = self.module.power_on()
        for address in (self.module.address, self.module.settings["interface_b"]):
            self.assertIn(f"http://{address}:{PORT}/", said)
            self.assertIn("<title>QKRM Web Server</title>", fetch(address, "/").text)
            for login in (None, (USER, "wrong"), ("other", PASSWORD), ("", ""), (USER, "")):
                response = fetch(address, "/devinfo.html", login=login)
                self.assertEqual(response.status, 401, login)
                self.assertEqual(response.headers["WWW-Authenticate"], 'Basic realm="WS Realm"')
        image = self.fetch("/images/device.jpg", login=None)
        self.assertEqual((image.status, image.headers["Content-Type"]), (200, "image/jpeg"))

    def test_new_login_counts_from_the_next_start(self):
        self.module.power_on()
        self.module.power_off()
        del self.module.settings["login_password"]  # the module keeps it
        self.module.power_on()
        form = {"HTTPUSER": "next", "HTTPPASS": "word_2", "HTTPPASSCNF": "word_2"}
        self.assertEqual(status_of(self.fetch("/Forms/login", form).text), "")
        self.assertEqual(self.fetch("/", login=("next", "word_2")).status, 401)
        self.assertIn("warm start", self.restart_with(0))  # "Hold" only restarts
        self.assertEqual(self.fetch("/").status, 401)
        self.assertEqual(self.fetch("/", login=("next", "word_2")).status, 200)

    def test_disabled_server_comes_back_by_a_factory_start(self):
        self.module.power_on()
        self.assertIn("cold start: factory start", self.restart_with(3))
        self.assertRegex(self.restart_with(5), "Web pages +disabled")
        self.assertRaises(ConnectionRefusedError, self.fetch, "/")
        self.module.power_off()
        self.module.power_on("--factory-start")
        self.assertEqual(self.fetch("/").status, 200)

    def connect(self, data, source=""):
        place = (self.module.address, PORT)
        client = socket.create_connection(place, timeout=PATIENCE, source_address=(source, 0))
        self.addCleanup(client.close)
        client.sendall(data)
        return client

    def test_one_client_that_takes_all_it_can_keeps_nobody_out(self):
        self.module.power_on()
        for _ in range(110):
            with contextlib.suppress(ConnectionError):  # it gets no more
                self.connect(b"G")
        start = time.monotonic()
        other = self.connect(b"GET / HTTP/1.1\r\nHost: x\r\n\r\n", loopback_addresses()[0])
        self.assertIn(b" 401 ", other.recv(1000))
        self.assertLess(time.monotonic() - start, 20)  # silent ones are dropped after 30 s

    def test_pages_are_there_as_soon_as_clients_let_go_of_all_connections(self):
        self.module.power_on()
        request = b"GET / HTTP/1.1\r\nHost: x\r\n\r\n"
        clients = [self.connect(request, by) for by in loopback_addresses() for _ in range(50)]
        for client in clients:
            self.assertIn(b" 401 ", client.recv(1000))
        start = time.monotonic()
        for client in clients:
            client.close()
        self.assertEqual(self.fetch("/").status, 200)
        self.assertLess(time.monotonic() - start, 20)

    def test_unkind_clients_delay_nobody(self):
        self.module.power_on()
        post = b"POST /Forms/rtc HTTP/1.1\r\nHost: x\r\nContent-Length: 99\r\n\r\nRTC"
        halves = [self.connect(half) for half in 8 * [b"GET / HTTP/1.1\r\nHo", post]]
        self.assertEqual(self.fetch("/").status, 200)
        halves[0].sendall(b"st: x\r\n\r\n")  # it was not thrown out for the other one
        self.assertIn(b" 401 ", halves[0].recv(100))

        with self.assertRaises(ConnectionError):
            endless = self.connect(b"GET / HTTP/1.1\r\n")
            for _ in range(100_000):
                endless.sendall(b"Header: " + 1000 * b"x" + b"\r\n")
        self.connect(bytes(range(256)) + b"\r\n\r\n")
        self.assertEqual(self.fetch("/Forms/rtc", {"RTCDATE": 1_000_000 * "1"}).status, 413)
        self.assertEqual(self.fetch("/").status, 200)

    def test_ftp_check(self):
        def check(**changes):
            form = {"IP": self.module.address, "PATH": "/pub", "FILENAME": "new.bin"}
            form |= {"USER": "ftp", "PASS": "open sesame"} | changes
            server.ended.clear()
            page = self.fetch("/Forms/fwupdate", {"FTPSVR" + k: v for k, v in form.items()}).text
            return page, wait_for(lambda: server.ended, "the connection to be closed")[0]

        with FtpServer(self.module.address) as server:
            self.module.settings["ftp_port"] = server.server_address[1]
            self.module.power_on()
            login = ["USER ftp", "PASS open sesame"]
            for changes, text, commands in [
                ({}, "FTP server and remote path seem OK.", login + ["CWD /pub"]),
                ({"PASS": "shut"}, "Could not connect", ["USER ftp", "PASS shut"]),
                ({"PATH": "/other"}, "remote path specified does not", login + ["CWD /other"]),
                ({"PATH": ""}, "remote path specified does not", login),
                ({"FILENAME": ""}, "Firmware file not found.", login + ["CWD /pub"]),
            ]:
                page, heard = check(**changes)
                self.assertIn(text, page)
                self.assertEqual(heard, commands + ["QUIT"])

            server.greeting = b"220-and nothing more"
            start = time.monotonic()
            self.assertIn("Could not connect", check()[0])
            self.assertGreater(time.monotonic() - start, 2.9)
        self.assertIn("Could not connect", self.fetch("/fwupdate.html").text)


class Plant(ExampleTest):
    def test_pages_follow_supply_and_blocks(self):
        self.follow(section("docs/web.md", "A power supply that measures"))
        page = fetch(self.module.address, "/pwr.html").text
        self.assertEqual(page.count("<b>OK</b>"), 3)
        self.assertRegex(page, "Input voltage.*Warning Low")
        self.assertRegex(page, "Temperature.*Warning High.*,.*Fail High")

        self.shell("qkrm-blocks download examples/level.blocks")
        self.assertIn(f"TAG: {'TANK':32}<BR>", fetch(self.module.address, "/header.html").text)
        page = fetch(self.module.address, "/blk_list.html").text
        self.assertRegex(page, r'<option>\[\d\d\] TYPE = \d\d TAG = "LIC(&nbsp;){29}"</option>')


class Pair(PairTest):
    def test_standby_shows_the_pair_and_gets_the_clock(self):
        self.start_pair()
        page = fetch(self.second.address, "/redun.html").text
        self.assertRegex(
            page,
            f"(?s)>Secondary<.*>Synchronized   <.*>1002<.*>{self.first.address}<.*>None  "
            f".*>1001<.*>{self.second.address}<.*>None  ",
        )
        for module, slot in ((self.first, "2(Left)"), (self.second, "3(Right)")):
            self.assertIn(f"Current Slot {slot}.", fetch(module.address, "/devinfo.html").text)
        self.assertRegex(fetch(self.first.address, "/pwr.html").text, "(?s)Z, Slot 0.*Z, Slot 1")

        fetch(self.first.address, "/Forms/rtc", {"RTCDATE": "05/06/2030", "RTCTIME": "07:08:09"})
        wait_for(lambda: "05/06/2030" in fetch(self.second.address, "/rtc.html").text, "the date")


if __name__ == "__main__":
    unittest.main()
