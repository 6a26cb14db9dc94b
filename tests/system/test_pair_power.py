"""Cables break, and modules lose their power and get it back, in any order: then one module of the
pair writes to the rack, or none does and each that runs says why.

STEPS in the environment makes the random tests as long as one likes (docs/endurance.md).
"""

import os
import random
import time
import unittest

from module import PATIENCE
from pair import ACTIVE, PairTest, history
from plant import Trace

REASONS = {"Sync Cable Fail", "Upd. Sec. Fail", "Role Conflict"}


class Power(PairTest):
    """What a step does is said in a few words: "cut", "mend", "unplug 2", "plug 2", "kill 1",
    "start 1", "reset 1"."""

    outputs, coil = "30", 300

    def start_writing(self):
        """A ladder program writes an output in every scan of the ACTIVE."""
        self.start_alone()
        program = f"outputs {self.outputs}\nSTC {self.coil}\n_END\n"
        self.shell("qkrm-host download -; qkrm-host run", program)
        self.join(self.second)

    def do(self, step):
        what, _, which = step.partition(" ")
        module = {"1": self.first, "2": self.second}.get(which)
        match what:
            case "cut" | "mend":
                self.shell(f"qkrm-cable {what} {self.cable}")
            case "unplug" | "plug":
                self.shell(f"qkrm-cable {what} {module.state}")
            case "kill":
                module.power_off()
            case "start":
                module.start()
            case "reset":
                module.power_off()
                module.start()

    def writers(self):
        """Which controllers write to the rack, in a while that holds many scans."""
        trace = Trace(self, wait=False)
        time.sleep(0.5)
        trace.stop()
        return {write.controller for write in trace.writes if write.module[0] == "0"}

    def settled(self):
        """Waits until one module has written alone for some time, or none has for a reason."""
        end, since, seen = time.monotonic() + PATIENCE, time.monotonic(), None
        while time.monotonic() < end:
            running = [m for m in (self.first, self.second) if m.process]
            shown = [history(module)[-1:] for module in running]
            now = self.writers(), shown
            if now != seen:
                since, seen = time.monotonic(), now
            silent = all(s and s[0][0] != ACTIVE and s[0][1] in REASONS for s in shown)
            if time.monotonic() - since > 2 and (len(now[0]) == 1 or (not now[0] and silent)):
                return now[0]
        raise AssertionError(f"controllers {seen[0]} write; the modules show {seen[1]}")

    def follow(self, *story):
        """Steps, and behind some the controllers that must write then."""
        for one in story:
            if isinstance(one, str):
                self.do(one)
            else:
                self.assertEqual(self.settled(), one, story)


class SharedRack(Power):
    def test_power_returns_to_both_and_the_cable_is_broken(self):
        self.start_writing()
        self.follow("cut", "kill 2", "kill 1", "start 1", "start 2", {1}, "kill 1", {2})

    def test_standby_restarts_without_the_cable_and_then_the_active_dies(self):
        self.start_writing()
        self.follow("cut", "reset 2", {1}, "kill 1", {2})

    def test_active_restarts_without_any_cable(self):
        self.start_writing()
        self.follow("cut", "unplug 1", {1}, "reset 1", {1}, "mend", "plug 1", {1})


class RemoteRack(Power):
    kind_of_rack = "remote"
    outputs, coil = "20 21", 205

    def setUp(self):
        super().setUp()
        self.shell("qkrm-rack plug 0.2 16DO_IOR")

    def test_standby_of_remote_io_restarts_without_the_cable(self):
        self.start_writing()
        self.follow("cut", "reset 2", {1}, "kill 1", {2})

    def test_power_returns_to_both_on_remote_io_and_the_cable_is_broken(self):
        self.start_writing()
        self.follow("cut", "kill 2", "kill 1", "start 1", "start 2", set(), "kill 1", {2})


if __name__ == "__main__":
    unittest.main()
