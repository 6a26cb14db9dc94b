"""An alarm window on a machine of its own, whose cable is pulled while another window goes on."""

import pathlib
import re
import signal
import subprocess
import tempfile
import time
import unittest

import namespace
from examples import ExampleTest
from module import wait_for
from namespace import ip

TANKS = 1, 2, 3
FILE = """device TANKS 7
macrocycle 100
block RESOURCE RES
  FEATURE_SEL = 0x8102
block RACK HC
  IO_TYPE_R0 = 8AI 4AO 16DI 16DO
  MODE_BLK.TARGET = Auto
""" + "".join(
    f"""block LT{tank} AI at 0
  XD_SCALE = 20 4 1211 2
  L_TYPE = 2
  CHANNEL = {tank}
  HI_LIM = 70
  HI_PRI = 5
  ALARM_SUM.DISABLED = 0
  MODE_BLK.TARGET = Auto
"""
    for tank in TANKS
)


@namespace.needed
class AlarmWindow(ExampleTest):
    settings = {"interface_a": "10.1.0.1", "snmp_trap_address": "10.1.0.1"}

    def setUp(self):
        namespace.begin()
        ip("link add switch type bridge mcast_snooping 0", "link set switch up")
        for port, plug in ("module", "plug"), ("near", "far"):
            ip(f"link add {port} type veth peer name {plug}", f"link set {plug} master switch up")
        ip("address add 10.1.0.1/24 dev module", "link set module up")
        super().setUp()
        machine = subprocess.Popen(["sleep", "infinity"], preexec_fn=namespace.begin)
        self.addCleanup(machine.wait)
        self.addCleanup(machine.kill)
        there = f"nsenter --net --target={machine.pid}"
        ip(f"link set near netns {machine.pid}")
        self.shell(f"{there} ip address add 10.1.0.2/24 dev near && {there} ip link set near up")

        self.fill()
        self.shell("qkrm-blocks download -", FILE)
        self.window, self.seen = self.open(there)
        _, self.seen_by_other = self.open("")
        self.fill(1)
        self.expect_full({1}, self.seen)

    def open(self, there):
        output = self.enterContext(tempfile.NamedTemporaryFile())
        return self.background(f"{there} qkrm-blocks alerts", output), pathlib.Path(output.name)

    def plug(self):
        ip("link set far master switch")

    def pull(self):
        """At the far end of a switch: the window's machine does not notice."""
        ip("link set far nomaster")

    def fill(self, *full):
        for tank in TANKS:
            self.shell(f"qkrm-rack set {tank} {90 if tank in full else 50}%")

    def expect_full(self, full, window):
        def shown():
            states = dict(re.findall(r"LT(\d)\.HI_ALM .*(active|clear)", window.read_text()))
            return {int(tank) for tank, state in states.items() if state == "active"}

        wait_for(lambda: shown() == full, f"an alarm of {full}")

    def test_it_shows_what_others_have_confirmed_while_its_cable_was_pulled(self):
        for seconds, full in (2, {2, 3}), (12, {1, 3}):
            self.pull()
            self.fill(*full)
            self.expect_full(full, self.seen_by_other)
            time.sleep(seconds)
            self.plug()
            self.expect_full(full, self.seen)

    def test_what_it_has_heard_before_a_pause_does_not_count_behind_it(self):
        """The module has closed its session meanwhile."""
        self.window.send_signal(signal.SIGSTOP)
        self.fill(1, 2, 3)
        self.expect_full({1, 2, 3}, self.seen_by_other)
        self.pull()
        self.fill(1)
        self.expect_full({1}, self.seen_by_other)
        self.module.power_off()
        self.module.power_on()
        self.plug()
        self.window.send_signal(signal.SIGCONT)
        wait_for(lambda: "LT3.HI_ALM" in self.seen.read_text(), "the old alarm")
        self.expect_full({1}, self.seen)


if __name__ == "__main__":
    namespace.enter()
    unittest.main()
