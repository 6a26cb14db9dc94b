"""Nobody has to read what the module prints: it starts, restarts, takes over and ends all the same."""

import os
import pty
import socket
import subprocess
import termios
import unittest

from manager import Manager
from module import PATIENCE, PROGRAM, RUNNING, ModuleTest, wait_for
from pair import ACTIVE, PairTest, shows

ROLE_ACTIVE = 1


def filled(descriptor):
    """The writing end of something that has no room left."""
    os.set_blocking(descriptor, False)
    try:
        while True:
            os.write(descriptor, b"." * 512)
    except BlockingIOError:
        os.set_blocking(descriptor, True)
    return descriptor


def start_unread(module, output):
    """Powers the module on with that output."""
    module.process = subprocess.Popen(
        [PROGRAM],
        env=module.environment(),
        stdin=subprocess.DEVNULL,
        stdout=output,
        stderr=output,
        start_new_session=True,
    )


class Terminal:
    """What a person sees, who can press Ctrl-S and Ctrl-Q."""

    def __init__(self, test):
        self.shown, self.line = pty.openpty()
        test.addCleanup(os.close, self.shown)
        test.addCleanup(os.close, self.line)

    def stop(self):
        termios.tcflow(self.line, termios.TCOOFF)

    def go_on(self):
        termios.tcflow(self.line, termios.TCOON)

    def shows(self, text):
        """Reads until the text has come."""
        read = b""
        while text.encode() not in read:
            read += os.read(self.shown, 4096)
        return read.decode()


class Unread(ModuleTest):
    def restarts(self):
        """How often the module has started, once its console serves. Nobody answers a connection that
        was made in the very moment of a reset."""

        def look():
            try:
                with self.module.console(patience=PATIENCE / 4) as console:
                    return console.command("traceback").partition("Restarts: ")[2].partition(",")[0]
            except (ConnectionError, TimeoutError):
                return None

        return int(wait_for(look, "the console"))

    def test_a_module_starts_and_resets_whatever_its_output_is(self):
        terminal = Terminal(self)
        terminal.stop()
        reader, writer = os.pipe()
        near, far = socket.socketpair()
        full_disk = open("/dev/full", "w")
        for file in near, far, full_disk:
            self.addCleanup(file.close)
        for end in reader, writer:
            self.addCleanup(os.close, end)
        outputs = {
            "a stopped terminal": terminal.line,
            "a full pipe": filled(writer),
            "a full socket": filled(near.fileno()),
            "a full disk": full_disk,
        }
        starts = 0
        for name, output in outputs.items():
            with self.subTest(name):
                start_unread(self.module, output)
                before = self.restarts()
                self.assertEqual(before, starts + 1)
                self.module.reset()
                wait_for(lambda: self.restarts() > before, "the restart")
                self.module.process.terminate()
                self.assertEqual(self.module.process.wait(PATIENCE), 0)
                starts = before + 1

    def test_who_reads_again_sees_the_lines_in_their_order(self):
        terminal = Terminal(self)
        start_unread(self.module, terminal.line)
        terminal.shows(RUNNING)
        terminal.stop()
        self.module.reset()
        self.restarts()
        terminal.go_on()
        self.assertRegex(terminal.shows(RUNNING), r"(?s)Memory .*Rack .*Log stream .*The module runs")
        self.module.process.terminate()
        self.module.process.wait(PATIENCE)
        self.module.settings["time"] = "never"
        start_unread(self.module, terminal.line)
        terminal.shows('cannot start: time must be "real"')  # though the program ends at once


class UnreadPair(PairTest):
    def test_the_standby_of_a_stopped_terminal_takes_over(self):
        terminal = Terminal(self)
        self.start_alone()
        start_unread(self.second, terminal.line)
        shows(self.first, ACTIVE, "Synchronized")
        terminal.shows(RUNNING)
        terminal.stop()
        self.first.power_off()
        manager = Manager(self.second.address)
        wait_for(lambda: manager.get("role") == [ROLE_ACTIVE], "the take-over")


if __name__ == "__main__":
    unittest.main()
