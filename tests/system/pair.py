"""Two modules that are a hot-standby pair: a shared rack, the serial cable, and a shell beside them.

The modules' time runs ten times as fast as the machine's, so these tests hold order and outcome;
exact times are the business of HotStandby/tests.
"""

import os
import re
import shutil
import subprocess
import tempfile
import time

from examples import ExampleTest
from module import RUNNING, wait_for

ACTIVE, STANDBY = "ACTIVE", "STANDBY"
MOST_CHANGES = 150


def history(module):
    """Every role and status that the module has shown since its power on."""
    with open(module.output) as output:
        return re.findall(r"(?m)^Redundancy +(.*), (.*)$", output.read())


def shows(module, role, status):
    """Waits until that is what the module shows, for as long as it gets on."""
    try:
        while (seen := history(module))[-1:] != [(role, status)]:
            assert len(seen) < MOST_CHANGES, "it goes round in circles"
            wait_for(lambda: history(module) != seen, f"{role}, {status}")
    except AssertionError as failure:
        raise AssertionError(f"{failure}; the module has shown {history(module)}") from None


def has_shown(module, role, status):
    """For a status that passes by itself."""
    wait_for(lambda: (role, status) in history(module), f"{role}, {status}")


class PairTest(ExampleTest):
    """`first` becomes ACTIVE when both are new. The shell's tools reach `module`."""

    speed = 10
    kind_of_rack = "shared"

    def setUp(self):
        self.directory = tempfile.mkdtemp(prefix="qkrm-test-")
        self.addCleanup(shutil.rmtree, self.directory)
        self.cable = f"{self.directory}/cable"
        self.first = self.module = self.module_at(1)
        self.second = self.module_at(2, hse_group=self.first.settings["hse_group"])
        self.places = {
            "127.0.0.1": self.first.address,
            "127.0.0.2": self.second.address,
            "/tmp/pair/1": self.first.state,
            "/tmp/pair/2": self.second.state,
            "/tmp/pair/cable": self.cable,
        }
        self.shell(f"qkrm-rack new {self.kind_of_rack}")
        if self.kind_of_rack == "shared":
            self.shell("qkrm-rack furnish")
        cable = self.background(f"qkrm-cable lay {self.cable} {self.speed}", subprocess.PIPE)
        with cable.stdout:
            cable.stdout.readline()

    def module_at(self, position, **settings):
        return self.another_module(
            rack=f"{self.directory}/rack",
            controller=position,
            serial_number=1003 - position,
            sync_line=os.path.join(self.cable, str(position)),
            time=self.speed,
            **settings,
        )

    def third_module(self):
        """It runs alone on a rack of its own, in the pair's network."""
        third = self.another_module(hse_group=self.first.settings["hse_group"], time=self.speed)
        self.shell(f"qkrm-rack --rack={third.state}/rack furnish")
        third.power_on()
        return third

    def partner_of(self, module):
        return self.second if module is self.first else self.first

    def start_alone(self):
        """The first module runs, for a test to configure it."""
        self.first.power_on()

    def start_pair(self):
        """One after the other, or a busy machine would decide who is ACTIVE."""
        self.start_alone()
        self.join(self.second)

    def join(self, standby):
        standby.start()
        self.synchronised(active=self.partner_of(standby))

    def synchronised(self, active):
        """Waits for that, and turns the shell's tools to the ACTIVE."""
        standby = self.partner_of(active)
        shows(standby, STANDBY, "Synchronized")
        shows(active, ACTIVE, "Synchronized")
        standby.said(RUNNING)
        self.module = active

    def expect_in_standby(self, line, rows):
        """For what must outlive the ACTIVE. A busy machine may hold it up on its way there."""
        tool, command = line.split(" ", 1)
        standby = self.partner_of(self.module).settings["interface_a"]
        line = f"{tool} --module={standby} {command}"
        self.await_rows(line, rows, lambda: self.try_shell(line).stdout)

    def settle(self):
        """Waits until the rounds of the comparison have found nothing more to transfer."""
        two_rounds = 70 / self.speed
        for _ in range(10):
            self.synchronised(active=self.module)
            before = history(self.module)
            time.sleep(two_rounds)
            if history(self.module) == before:
                return
        self.fail(f"the pair does not settle: {history(self.module)}")
