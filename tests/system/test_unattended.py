"""Modules that nobody watches, kept by a service manager as docs/unattended.md says: whatever
happens to them, they run again by themselves with everything that was confirmed.

MOMENTS in the environment makes the random tests as long as one likes (docs/endurance.md).
"""

import contextlib
import os
import pathlib
import random
import signal
import socket
import subprocess
import tempfile
import threading
import time
import unittest

from examples import ExampleTest
from module import RUNNING, wait_for, working_memory
from pair import ACTIVE, STANDBY, PairTest, history
from service import RELEASE, Service, unit

MOMENTS = int(os.environ.get("MOMENTS", 3))
PORTS = {2323: socket.SOCK_STREAM, 8088: socket.SOCK_STREAM, 1090: socket.SOCK_DGRAM}
MOST_CRASHES = 3  # in a row; after five the module suspects its memory
HEAD = 65536  # of the memory's file


def take_port(address, longest=5):
    """Another program that gets one of the module's ports as soon as it is free, for some time."""
    port, kind = random.choice(list(PORTS.items()))

    def thief():
        end = time.monotonic() + 10
        with socket.socket(type=kind) as taken:
            if kind == socket.SOCK_STREAM:  # connections of the module still end there
                taken.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
            while time.monotonic() < end:
                with contextlib.suppress(OSError):
                    taken.bind((address, port))
                    if kind == socket.SOCK_STREAM:
                        taken.listen()
                    time.sleep(random.uniform(longest / 2, longest))
                    return
                time.sleep(0.001)

    thread = threading.Thread(target=thief)
    thread.start()
    return thread


def spoil(module):
    """Changes one byte of what the module keeps."""
    with open(working_memory(f"{module.state}/nvram"), "r+b") as file:
        memory = file.read()
        place = random.randrange(HEAD, len(memory))
        while memory[place] == memory[place - 1] and random.random() < 0.99:  # it is mostly empty
            place = random.randrange(HEAD, len(memory))
        file.seek(place)
        file.write(random.randbytes(1))


class Disorder:
    """For an ExampleTest. A way to disturb a module is a method; one that needs more of the test is
    added to `ways`."""

    def setUp(self):
        super().setUp()
        self.story = []
        self.crashes = 0
        self.ways = [self.reset, self.crash, self.kill, self.spoilt]

    def reset(self, service):
        self.crashes = 0
        service.module.reset()

    def crash(self, service):
        if self.crashes == MOST_CRASHES:
            return self.reset(service)
        self.crashes += 1
        service.module.process.send_signal(signal.SIGSEGV)

    def kill(self, service):
        self.crashes = 0
        service.module.process.kill()

    def spoilt(self, service):
        service.meanwhile.append(lambda: spoil(service.module))
        self.kill(service)

    def disturb(self, service):
        """Answers which way was taken."""
        way, before = random.choice(self.ways), service.lives()
        thief = take_port(service.module.address) if random.random() < 0.5 else None
        self.story.append(f"{way.__name__}{' with a taken port' if thief else ''}")
        way(service)
        if thief:
            thief.join()

        def started():
            starts, memories = service.lives()
            return memories > 0 and (starts, memories) > before

        wait_for(started, f"another start after {self.story}")
        return way


class Alone(Disorder, ExampleTest):
    def setUp(self):
        super().setUp()
        self.module.power_off()
        self.service = Service(self, self.module)
        self.runs()

    def runs(self):
        """Waits until hosts reach the module."""

        def reached():
            return self.try_shell("qkrm-blocks show && qkrm-ladder show").returncode == 0

        wait_for(reached, f"the module to run after {self.story}")

    def configure(self):
        self.shell("qkrm-ladder download examples/motor.ladder && qkrm-ladder run")
        self.shell("qkrm-blocks download examples/level.blocks")

    def test_it_always_runs_again_with_what_was_confirmed(self):
        self.configure()
        for number in range(MOMENTS):
            self.shell(f"qkrm-blocks write LIC.SP.VALUE={number}; qkrm-ladder write LS1={number}")
            way = self.disturb(self.service)
            self.runs()
            if way == self.spoilt:
                self.configure()  # it may be cold, or the byte may have been a value
                continue
            self.expect("qkrm-blocks read LIC.SP.VALUE", [f"LIC.SP.VALUE = {number}"])
            self.expect("qkrm-ladder read LS1", [f"LS1 = {number}"])
            self.expect("qkrm-ladder show", ["...runs", "...MOTOR", "..."])
        self.assertEqual(self.service.stop(), 0)

    def test_a_start_after_a_reset_waits_for_a_port_in_the_same_process(self):
        thief = take_port(self.module.address, longest=10)
        self.reset(self.service)
        thief.join()
        said = self.module.said(RUNNING, times=2)
        self.assertRegex(said, "(?s)cannot start: .* is in use; .*in 1 s, .*cannot start: .*in 2 s, ")
        self.assertEqual(self.service.ends, [])


class Pair(Disorder, PairTest):
    def setUp(self):
        super().setUp()
        self.services = {self.first: Service(self, self.first)}
        self.module = self.first
        self.first.said(RUNNING)
        self.shell("qkrm-blocks download examples/level.blocks")
        self.services[self.second] = Service(self, self.second)
        self.agree()

    def agree(self):
        """Waits until one is ACTIVE and the other a complete STANDBY, and turns the tools to it."""

        def agreed():
            both = [tuple(history(module)[-1:]) for module in (self.first, self.second)]
            roles = {role for shown in both for role, status in shown if status == "Synchronized"}
            if roles != {ACTIVE, STANDBY}:
                return False
            self.module = (self.first, self.second)[both.index(((ACTIVE, "Synchronized"),))]
            return True

        wait_for(agreed, f"the pair to agree after {self.story}")

    def test_it_always_agrees_again_with_what_was_confirmed(self):
        for number in range(MOMENTS):
            self.shell(f"qkrm-blocks write LIC.SP.VALUE={number}")
            self.settle()
            self.disturb(self.services[random.choice([self.first, self.second])])
            self.agree()
            self.expect("qkrm-blocks read LIC.SP.VALUE", [f"LIC.SP.VALUE = {number}"])


class Page(unittest.TestCase):
    def test_service_file_is_understood(self):
        with tempfile.TemporaryDirectory() as folder:
            file = pathlib.Path(folder, "qkrm@.service")
            file.write_text(unit().replace("/usr/local/bin/qkrm", str(RELEASE)))
            command = ["systemd-analyze", "verify", "--man=no", f"{folder}/qkrm@1.service"]
            result = subprocess.run(command, capture_output=True, text=True)
        self.assertEqual((result.returncode, result.stdout, result.stderr), (0, "", ""))


if __name__ == "__main__":
    unittest.main()
