"""The ladder and the blocks of a pair share modules, and the roles change: no output moves that nobody
has asked to move, and each has its owner's value then."""

import random
import re
import time
import unittest

from module import wait_for
from pair import ACTIVE, PairTest, shows
from plant import MOTOR, Trace

BLOCKS = """
device PLANT 7
macrocycle 200
block RACK HC
  IO_TYPE_R0 = 8AI 4AO 16DI 16DO
  MODE_BLK.TARGET = Auto
block PERMIT DI at 0
  CHANNEL = 200
  MODE_BLK.TARGET = Auto
block PUMP DO at 20
  CHANNEL = {}
  MODE_BLK.TARGET = Cas+Auto
link PERMIT.OUT_D PUMP.CAS_IN_D
"""
LADDER = """
inputs 20
outputs 30 31
module 0.1 4AO
LS0 = 100
FS0 = 50
LDC 201
STC 301
STC 302
STC 311
LDFF 0
STM 0
_MAO 0,1, 1,1,1,1, 0,0,0,0, 0
_END
"""
MODES = {  # each with its end
    "stop": "run",
    "mode save on": "mode save off",
    "mode freeze-inputs on": "mode freeze-inputs off",
    "mode freeze-outputs on": "mode freeze-outputs off",
}


class SharedModules(PairTest):
    def setUp(self):
        super().setUp()
        self.start_alone()
        self.shell("qkrm-blocks download -", BLOCKS.format(300))
        self.shell("qkrm-ladder download - && qkrm-ladder run", LADDER)
        self.shell("qkrm-rack set 200 on; qkrm-rack set 201 on")
        self.join(self.second)

    def outputs(self):
        return re.findall(r" out +(.*)", self.shell("qkrm-rack show"))

    def switch_over(self):
        wait_for(lambda: self.try_shell("qkrm-blocks switch-over").returncode == 0, "a change of roles")
        self.synchronised(active=self.partner_of(self.module))

    def test_modes_of_the_ladder_outlive_a_change_of_roles(self):
        self.expect("qkrm-rack get 301", ["on"])
        running = self.outputs()
        for mode in random.sample(list(MODES), len(MODES)):
            with self.subTest(mode):
                wait_for(lambda: self.outputs() == running, "the outputs of the program")
                self.shell(f"qkrm-ladder {mode}")
                time.sleep(0.5)  # some scans, and a transfer of the ladder's data
                if "freeze" in mode:
                    self.shell("qkrm-rack set 201 off")
                    time.sleep(0.5)
                before = self.outputs()
                trace = Trace(self, wait=False)
                self.switch_over()
                time.sleep(0.5)  # the new ACTIVE writes all outputs
                trace.stop()
                written = {(w.offset, w.value) for w in trace.writes if w.module == MOTOR}
                self.assertEqual(len(written), len({offset for offset, _ in written}), written)
                self.assertEqual(self.outputs(), before)
            self.shell(f"qkrm-rack set 201 on; qkrm-ladder {MODES[mode]}")

    def test_a_standby_that_returns_alone_begins_with_the_outputs_of_now(self):
        """Power fails at both. The second time the ACTIVE is a moment ahead, and the other acts."""
        slow = BLOCKS.format(300).replace("macrocycle 200", "macrocycle 5000")
        self.shell("qkrm-blocks download -", slow)
        self.settle()
        pump = []
        for acts in (False, True):
            self.expect("qkrm-rack get 300", ["on"])
            self.shell("qkrm-rack set 200 off")
            self.expect_in_standby("qkrm-blocks read PUMP.OUT_D.VALUE", ["PUMP.OUT_D.VALUE = 0"])
            active, standby = self.module, self.partner_of(self.module)
            if acts:
                active.power_off()
                shows(standby, ACTIVE, "Stand Alone")
            standby.power_off()
            active.power_off()
            trace = Trace(self, wait=False)
            standby.power_on()
            trace.await_outputs_of(standby)
            trace.stop()
            pump.append({value & 1 for value in trace.motor()})
            self.shell("qkrm-rack set 200 on")
            self.join(active)
        self.assertEqual(pump, [{0}, {0}])

    def test_two_modules_that_begin_anew_begin_with_the_outputs_off(self):
        for module in (self.first, self.second):
            module.power_off()
        for module in (self.first, self.second):
            module.start("--factory-start")
        self.expect("qkrm-rack show | head -1", ["Shared rack, fail line up"])
        self.assertFalse(re.search("[1-9]", "".join(self.outputs())), self.outputs())

    def test_a_block_has_its_point_when_the_active_dies_behind_a_download(self):
        """The standby has got the block's new CHANNEL, and the rest of the download not yet."""
        self.settle()
        self.shell("qkrm-rack set 201 off")
        self.shell("qkrm-blocks download -", BLOCKS.format(302))
        read = f"qkrm-blocks --module={self.second.address} read PUMP.CHANNEL"
        wait_for(lambda: "302" in self.try_shell(read).stdout, "the new channel")
        self.first.power_off()
        self.module = self.second
        self.expect("qkrm-rack get 302; qkrm-rack get 300", ["on", "off"])


if __name__ == "__main__":
    unittest.main()
