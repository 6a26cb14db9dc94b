"""The telnet console and the log stream."""

import socket
import time
import unittest

from module import PASSWORD, PATIENCE, USER, Console, ModuleTest


class ConsoleTest(ModuleTest):
    def test_login_gives_three_attempts(self):
        self.module.power_on()
        with Console(self.module.address) as console:
            for user, password in ((USER, "wrong"), ("other", PASSWORD), ("", "")):
                console.log_in(user, password)
                console.expect("wrong")
            console.closed()
        with Console(self.module.address) as console:
            console.log_in(USER, "wrong")
            console.log_in(USER, PASSWORD)
            console.expect("> ")

    def test_people_keep_their_time_when_the_module_hurries(self):
        self.module.settings["time"] = 1000
        self.module.power_on()
        with Console(self.module.address) as console:
            console.expect("User: ")
            time.sleep(0.5)
            console.type(USER)
            console.expect("Password: ")
            console.type(PASSWORD)
            console.expect("> ")

    def test_password_is_typed_unseen(self):
        self.module.power_on()
        with Console(self.module.address) as console:
            console.expect("User: ")
            console.type(USER)
            console.expect(b"\xff\xfb\x01")  # WILL ECHO: the peer stops showing what is typed
            console.expect("Password: ")
            console.type(PASSWORD)
            self.assertNotIn(PASSWORD, console.expect(b"\xff\xfc\x01"))
            self.assertNotIn(PASSWORD, console.expect("> "))

    def test_three_connections_at_once(self):
        self.module.power_on()
        users = [self.module.console() for _ in range(3)]
        self.assertIn("in use", Console(self.module.address).closed())
        users[1].type("exit")
        users[1].closed()
        users[1] = self.module.console()
        for user in users:
            self.assertIn("running for", user.command("cpuload"))
            user.socket.close()

    def test_hostile_input_harms_nobody(self):
        self.module.power_on()
        with self.module.console() as console:
            self.assertIn("too long", console.command("x" * 5000))
            console.socket.sendall(b"\xff\xfa\x18" + b"\x00" * 100_000)  # never ends
        with self.module.console() as console:
            self.assertIn("no command", console.command("%n%s%x " * 30))
            self.assertIn("Usage", console.command("clock 9999-99-99 99:99:99"))
            self.assertIn("separate networks", console.command("net a 192.168.165.7 255.255.255.0"))
            self.assertIn("Usage", console.command("clock 2026-02-31 12:00:00"))
            self.assertIn("No module", console.command("net a 224.0.0.1 255.0.0.0"))

    def test_login_command_changes_the_login_unless_a_setting_would_undo_that(self):
        self.module.power_on()
        with self.module.console() as console:
            self.assertRegex(console.command("login"), "stays as it was.*QKRM_LOGIN_PASSWORD")
        self.module.power_off()
        del self.module.settings["login_password"]
        self.module.power_on()
        with self.module.console() as console:
            console.type("login")
            for answer in ("else", "different", "different"):
                console.expect(": ")
                console.type(answer)
            console.expect("changed")
            console.type("reset")
        self.module.said("The module runs.", times=2)
        with self.module.console("else", "different"):
            pass

    def test_log_stream_is_received(self):
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as receiver:
            receiver.bind(("", 0))
            receiver.settimeout(PATIENCE)
            self.module.settings["log_port"] = receiver.getsockname()[1]
            self.module.power_on()
            while receiver.recv(2000) != b"The module runs.\n":
                pass
            while b"BlockProd" not in receiver.recv(2000):  # every second, and more with blocks
                pass
            with self.module.console() as console:
                console.command("apsloglvl 3")
            receiver.settimeout(3)
            with self.assertRaises(TimeoutError):
                while receiver.recv(2000):
                    pass


if __name__ == "__main__":
    unittest.main()
