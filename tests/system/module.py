"""Starts the real program and talks to it as its peers do.

Every module gets a state directory, two loopback addresses and a group of its own, so that any
number of tests can run side by side on the standard ports.
"""

import contextlib
import os
import pathlib
import random
import shutil
import signal
import socket
import subprocess
import sys
import tempfile
import time
import unittest

PROGRAM = os.environ["QKRM"]
USER = "tester"
PASSWORD = "s3cret-1"
PATIENCE = 120  # seconds; a busy machine and a build with sanitizers have needed 53
RUNNING = "The module runs."

seed = os.environ.setdefault("SEED", str(random.randrange(1 << 32)))
random.seed(seed)
print(f"SEED={seed}", file=sys.stderr, flush=True)  # draws the same again

signal.signal(signal.SIGTERM, signal.default_int_handler)


def loopback_addresses():
    """Two neighbouring addresses that no other test uses: this process has bound their name."""
    while True:
        first = 2 * random.SystemRandom().randrange(1 << 16, 1 << 22)
        pair = [f"127.{n >> 16}.{n >> 8 & 255}.{n & 255}" for n in (first, first + 1)]
        with socket.socket(socket.AF_UNIX) as claim, contextlib.suppress(OSError):
            claim.bind(f"\0qkrm-test-{pair[0]}")
            claim.detach()  # it stays open until the process ends
            return pair


def wait_for(condition, what):
    """Answers the condition's first true result. One that takes long, as it starts a program, is
    asked less often: the modules need the machine too."""
    end = time.monotonic() + PATIENCE
    while (asked := time.monotonic()) < end:
        if result := condition():
            return result
        time.sleep(min(0.01 + 2 * (time.monotonic() - asked), 0.5))
    raise AssertionError(f"waited {PATIENCE} s for {what}")


def working_memory(file):
    """Where the machine keeps what belongs to a file of a state directory, also of a dead module."""
    status = os.lstat(file)
    return pathlib.Path(f"/dev/shm/qkrm-{status.st_uid}-{status.st_dev:x}-{status.st_ino:x}")


class Module:
    """One module: a state directory, its settings, and the process while it is powered."""

    def __init__(self, **settings):
        self.state = tempfile.mkdtemp(prefix="qkrm-test-")
        self.address, address_b = loopback_addresses()
        self.settings = {
            "state": self.state,
            "interface_a": self.address,
            "interface_b": address_b,
            "hse_group": "239" + self.address.removeprefix("127"),
            "snmp_trap_address": self.address,
            "sync_port": 5000,  # the standard one is among those that any program gets by chance
            "login_user": USER,
            "login_password": PASSWORD,
        } | settings
        self.program = PROGRAM
        self.process = None
        self.output = ""

    def environment(self):
        given = {f"QKRM_{name.upper()}": str(value) for name, value in self.settings.items()}
        return os.environ | given

    def power_on(self, *arguments):
        """Starts the program and answers what it says until it runs."""
        self.start(*arguments)
        return self.said(RUNNING)

    def start(self, *arguments):
        self.output = os.path.join(self.state, "output")
        with open(self.output, "w") as output:
            self.process = subprocess.Popen(
                [self.program, *arguments],
                env=self.environment(),
                stdin=subprocess.DEVNULL,
                stdout=output,
                stderr=output,
                start_new_session=True,  # no terminal, as under a service manager
            )

    def said(self, text, times=1):
        """Waits until the program has said the text so many times, and answers all that it said."""

        def look():
            with open(self.output) as output:
                everything = output.read()
            if everything.count(text) >= times:
                return everything
            if self.process.poll() is not None:
                raise AssertionError(f"the module ended instead of saying {text!r}: {everything}")
            return None

        return wait_for(look, f"the module to say {text!r}")

    def refuses_to_start(self):
        """Runs the program, which must end by itself with an error, and answers what it says."""
        result = subprocess.run(
            [PROGRAM], env=self.environment(), capture_output=True, text=True, timeout=PATIENCE
        )
        assert result.returncode == 1, result
        return result.stderr

    def power_off(self):
        """Power loss."""
        if self.process:
            self.process.kill()
            self.process.wait()
            self.process = None

    def stop(self):
        """As its person does: its files are then all that it needs."""
        self.process.terminate()
        assert self.process.wait(PATIENCE) == 0
        self.process = None

    def reset(self):
        """From the console."""
        with self.console() as console:
            console.type("reset")
            console.closed()

    def processor_time(self):
        """Seconds since its power on."""
        with open(f"/proc/{self.process.pid}/stat") as file:
            return sum(map(int, file.read().split()[13:15])) / os.sysconf("SC_CLK_TCK")

    def remove(self):
        self.power_off()
        for file in pathlib.Path(self.settings["state"]).glob("*"):
            working_memory(file).unlink(missing_ok=True)
        shutil.rmtree(self.state)

    def console(self, user=USER, password=PASSWORD, patience=PATIENCE):
        console = Console(self.address, patience=patience)
        console.log_in(user, password)
        console.expect("> ")
        return console


class Console:
    """A user of the telnet console who types a line when the module asks for one."""

    def __init__(self, address, port=2323, patience=PATIENCE):
        self.socket = socket.create_connection((address, port), timeout=patience)
        self.received = b""

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.socket.close()

    def expect(self, text):
        """Reads up to the text and answers what came before it."""
        wanted = text if isinstance(text, bytes) else text.encode()
        while wanted not in self.received:
            data = self.socket.recv(4096)
            if not data:
                raise AssertionError(f"closed instead of {wanted!r}: {self.received!r}")
            self.received += data
        before, _, self.received = self.received.partition(wanted)
        return before.decode("latin-1")

    def type(self, line):
        self.socket.sendall(line.encode() + b"\r\n")

    def log_in(self, user, password):
        self.expect("User: ")
        self.type(user)
        self.expect("Password: ")
        self.type(password)

    def command(self, line):
        """Answers the replies to a command."""
        self.type(line)
        return self.expect("> ").replace("\r\n", "\n")

    def closed(self):
        """Answers what still came before the module closed the connection."""
        try:
            while data := self.socket.recv(4096):
                self.received += data
        except ConnectionResetError:
            pass
        return self.received.decode("latin-1")


class ModuleTest(unittest.TestCase):
    """A test with a module that is powered on by the test and gone after it."""

    settings = {}

    def run(self, result=None):
        """Cleans up also behind a test that was interrupted: modules do not end with it."""
        try:
            return super().run(result)
        finally:
            self.doCleanups()

    def setUp(self):
        self.module = self.another_module(**self.settings)

    def another_module(self, **settings):
        module = Module(**settings)
        self.addCleanup(module.remove)
        return module
