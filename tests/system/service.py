"""A service manager that keeps a module running as the file in docs/unattended.md tells it."""

import pathlib
import re
import shlex
import signal
import threading

from examples import PROJECT, section

RELEASE = pathlib.Path(PROJECT, "build/release/labeling/qkrm")


def unit():
    """The text of the service file."""
    return re.search(r"(?s)```ini\n(.*?)```", section("docs/unattended.md", "The service"))[1]


class Service:
    """Starts the module at once, and whenever its process has ended, until stop()."""

    def __init__(self, test, module):
        self.module = module
        module.program = str(RELEASE)
        test.assertTrue(RELEASE.exists(), f"{RELEASE} is missing: ./test builds it")
        settings = dict(re.findall(r"(?m)^(\w+)=(.*)$", unit()))
        test.assertEqual(settings["Restart"], "always")
        command = settings["ExecStart"].replace("/var/lib/qkrm/%i", module.state)
        self.arguments = shlex.split(command)[1:]
        self.pause = int(settings["RestartSec"])
        self.patience = int(settings["TimeoutStopSec"])
        self.starts = 0
        self.ends = []  # the exit codes, a signal as a negative number
        self.meanwhile = []  # functions to call while the module is off
        self.stopping = threading.Event()
        self.start()
        self.keeper = threading.Thread(target=self.keep)
        self.keeper.start()
        test.addCleanup(self.stop)

    def start(self):
        self.module.start(*self.arguments)
        self.starts += 1

    def lives(self):
        """Grows with every start of the program, by a reset too."""
        with open(self.module.output) as output:
            return self.starts, output.read().count("Memory  ")

    def keep(self):
        while True:
            self.ends.append(self.module.process.wait())
            while self.meanwhile:
                self.meanwhile.pop()()
            if self.stopping.wait(self.pause):
                return
            self.start()

    def stop(self):
        """Answers the exit code."""
        self.stopping.set()
        self.module.process.send_signal(signal.SIGTERM)
        self.keeper.join(self.patience)
        if self.keeper.is_alive():
            self.module.process.kill()
            self.keeper.join()
        return self.ends[-1]
