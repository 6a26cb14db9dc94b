"""One module of a pair goes, and the plant runs on."""

import ctypes
import os
import pathlib
import threading
import time
import unittest

from examples import section
from module import wait_for
from pair import ACTIVE, STANDBY, PairTest, history, shows
from plant import VALVE_AT_60, Master, PlantTest, Trace, example

RUNNING_AND_RUN_UP = 0b11
LIBC = ctypes.CDLL(None, use_errno=True)


class Hang(threading.Thread):
    """A thread of the firmware gets the processor, and never gives it back."""

    def __init__(self, module, name="Cyclic1s Task"):
        super().__init__()
        tasks = pathlib.Path(f"/proc/{module.process.pid}/task").iterdir()
        self.task = next(int(t.name) for t in tasks if (t / "comm").read_text().strip() == name)
        self.start()

    def run(self):
        """As a debugger, which has to see the thread's end, or the module could not start again."""
        SEIZE, INTERRUPT, ANY_THREAD = 0x4206, 0x4207, 0x40000000
        for request in SEIZE, INTERRUPT:
            if LIBC.ptrace(request, self.task, None, None) != 0:
                raise OSError(ctypes.get_errno(), "no thread can be stopped")
        while os.WIFSTOPPED(os.waitpid(self.task, ANY_THREAD)[1]):
            pass


class TakeOver(PlantTest):
    def setUp(self):
        super().setUp()
        self.start_plant()
        self.join(self.second)

    def let_pass(self, seconds):
        """Of the modules' time."""
        time.sleep(seconds / self.speed)

    def both_ways_round(self, strike, recover=lambda module: None):
        for old in self.first, self.second:
            new = self.partner_of(old)
            self.let_pass(10)  # past the hold-off; the ladder's data have started to travel
            trace, master = Trace(self), Master(old)
            self.synchronised(active=old)  # last: a busy machine may part the pair at any time
            strike(old)
            wait_for(lambda: history(new)[-1][0] == ACTIVE, "the take-over")
            confirmed = master.stop()
            self.module = new
            trace.await_outputs_of(new)
            self.assertGreaterEqual(self.value(f"qkrm-ladder read {master.setting}"), confirmed)
            recover(old)
            self.synchronised(active=new)
            trace.stop()

            self.assertEqual(trace.turns(), [m.settings["controller"] for m in (old, new)])
            self.assertEqual(set(trace.motor()), {RUNNING_AND_RUN_UP})
            self.assertLessEqual(max(trace.valve()) - min(trace.valve()), 1)
            self.expect("qkrm-rack get 100", [VALVE_AT_60])
            self.assertNotIn("Falls", self.shell("qkrm-rack show"))

    def test_active_is_killed(self):
        self.both_ways_round(lambda module: module.power_off(), lambda module: module.start())

    def test_active_is_reset(self):
        self.both_ways_round(lambda module: module.reset())

    def test_active_hangs(self):
        self.both_ways_round(lambda module: Hang(module).join())

    def test_active_is_asked_to_switch_over(self):
        self.both_ways_round(lambda module: self.shell("qkrm-blocks switch-over"))

    def test_active_loses_both_links(self):
        self.both_ways_round(
            lambda module: self.shell(f"qkrm-cable unplug {module.state}"),
            lambda module: self.shell(f"qkrm-cable plug {module.state}"),
        )

    def test_all_cables_are_cut_and_the_roles_stay(self):
        trace = Trace(self)
        self.shell(f"qkrm-cable cut {self.cable}; qkrm-cable unplug {self.second.state}")
        for step in f"qkrm-cable plug {self.second.state}", f"qkrm-cable mend {self.cable}":
            self.let_pass(15)
            shows(self.first, ACTIVE, "Sync Cable Fail")
            shows(self.second, STANDBY, "Sync Cable Fail")
            self.shell(step)
        self.synchronised(active=self.first)
        trace.stop()
        self.assertEqual(trace.turns(), [1])

    def test_moving_valve_steps_back_by_the_age_of_the_mirror_at_most(self):
        self.shell("qkrm-rack set 1 59.5%")  # the valve opens by 0.4 % or 6.6 counts a second
        self.let_pass(30)
        trace = Trace(self)
        self.synchronised(active=self.first)
        self.first.power_off()
        trace.await_outputs_of(self.second)
        trace.stop()
        counts = trace.valve()
        # Six blocks make an age of 3 s; a busy machine may treble it. The valve has moved for 30 s.
        self.assertLess(max(abs(b - a) for a, b in zip(counts, counts[1:])), 60)

    def test_downloads_reach_the_standby_by_themselves(self):
        for line, text in {
            "qkrm-blocks download -": example("level.blocks") + "block SPARE SARTH at 80\n",
            "qkrm-ladder download -; qkrm-ladder run": "project MOTOR\noutputs 30\nmodbus holding 0 LS10\n"
            "LDFF 0\nSTC 307\n_END\n",
        }.items():
            before = len(history(self.second))
            self.shell(line, text)
            wait_for(lambda: len(history(self.second)) > before, "an update")
            self.synchronised(active=self.first)
        self.let_pass(80)  # two rounds of the comparison
        self.synchronised(active=self.first)
        self.first.power_off()
        self.module = self.second
        shows(self.second, ACTIVE, "Stand Alone")
        self.assertIn("SPARE", self.shell("qkrm-blocks show"))
        self.shell("qkrm-rack remove 0.3; qkrm-rack plug 0.3 16DO; qkrm-rack set 1 30%")
        self.expect("qkrm-rack get 307", ["on"])
        self.expect("qkrm-rack get 100", ["20.000 mA"])


class Guide(PairTest):
    def test_guide_is_followed(self):
        download, switch_over = section("docs/pair.md", "Trying it").split("When both show")
        self.start_pair()
        before = len(history(self.second))
        self.follow(download)
        wait_for(lambda: len(history(self.second)) > before, "an update")
        self.synchronised(active=self.first)
        self.follow(switch_over)


if __name__ == "__main__":
    unittest.main()
