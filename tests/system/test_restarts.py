"""Power losses at random moments of a running plant whose signals change while the module is dead.

What the rack gets then follows from the new signals, or is what an output begins with; and no pulse
is lost. KILLS in the environment makes it as long as one likes (docs/endurance.md).
"""

import random
import time
import unittest

from examples import ExampleTest
from plant import MOTOR, VALVE, Trace, example
from test_kills import kills

FAULT_VALUE_AT_RESTART = 0x80  # of IO_OPTS
CLOSED = 2457  # the valve's converter counts at 4 mA
OPENED = {25: 2866, 50: 3275, 75: 3685}  # %

BLOCKS = f"""
device PLANT 7
macrocycle 100
block RACK HC
  IO_TYPE_R0 = 8AI 4AO 16DI 16DO
  IO_TYPE_R1 = 16Pul none none none
  MODE_BLK.TARGET = Auto
block LT AI at 0
  XD_SCALE = 20 4 1211 2
  L_TYPE = 2
  CHANNEL = 1
  MODE_BLK.TARGET = Auto
block LV AO at 10
  XD_SCALE = 20 4 1211 2
  CHANNEL = 100
  IO_OPTS = {FAULT_VALUE_AT_RESTART}
  MODE_BLK.TARGET = Cas+Auto
block PERMIT DI at 20
  CHANNEL = 200
  MODE_BLK.TARGET = Auto
block PUMP DO at 30
  CHANNEL = 300
  IO_OPTS = {FAULT_VALUE_AT_RESTART}
  MODE_BLK.TARGET = Cas+Auto
block FT PUL at 40
  CHANNEL = 1000
  PULSE_VAL = 1
  MODE_BLK.TARGET = Auto
block LOGIC 1131 at 50
  MODE_BLK.TARGET = Auto
link LT.OUT LV.CAS_IN
link PERMIT.OUT_D PUMP.CAS_IN_D
link PERMIT.OUT_D LOGIC.FFB_DI_1
"""
LADDER = """
inputs 20 21
outputs 30 31
block DI B0  # the permit, from the blocks
LDC 201
STC 301
STC 310
LDM 0
STC 302
_END
"""


def forget_waking(trace):
    """The module begins by waking all others, from 0.0 to 15.3, while outputs are off."""
    awake = max(i for i, write in enumerate(trace.writes) if write.module == "15.3") + 1
    trace.writes = trace.writes[awake:]


class Restarts(ExampleTest):
    settings = {"controller": 1}

    def change_signals(self):
        self.permitted, self.started = random.choices([0, 1], k=2)
        self.level = random.choice(list(OPENED))
        pulses = random.randrange(1, 1000)
        self.pulses += pulses
        switch = ["off", "on"]
        self.shell(
            f"qkrm-rack set 1 {self.level}%; qkrm-rack set 200 {switch[self.permitted]}; "
            f"qkrm-rack set 201 {switch[self.started]}; qkrm-rack set 1000 {pulses}p"
        )

    def assert_explained(self, trace):
        """Each byte is that of the new signals, or off."""
        motors = {0: self.permitted * 0b101 | self.started << 1, 1: self.started}
        for write in trace.writes:
            if write.module == MOTOR:
                self.assertEqual(write.value & ~motors[write.offset], 0, write)
        for counts in trace.valve():
            self.assertIn(counts, (CLOSED, OPENED[self.level]))

    def test_the_plant_gets_nothing_old(self):
        self.pulses = 0
        self.shell("qkrm-rack plug 1.0 16Pul; qkrm-ladder download -", LADDER)
        self.shell("qkrm-blocks download -", BLOCKS)  # the ladder declares the inputs of LOGIC
        self.expect("qkrm-blocks read FT.MODE_BLK.ACTUAL", ["... = Auto"])
        for _ in kills(3):
            ladder_runs = random.choice([True, False])
            self.shell(f"qkrm-ladder {'run' if ladder_runs else 'stop'}")
            self.change_signals()
            trace = Trace(self)
            time.sleep(random.random())
            self.module.power_off()
            self.change_signals()
            trace.read()
            trace.writes.clear()
            self.module.power_on()
            on = ["on" if point else "off" for point in (self.permitted, self.started)]
            self.expect("qkrm-rack get 300", on[:1])
            self.expect("qkrm-rack get 310", on[1:] if ladder_runs else ["off"])
            trace.await_outputs_of(self.module)
            trace.stop()
            forget_waking(trace)
            self.assert_explained(trace)
            self.assertIn(OPENED[self.level], trace.valve())
            total = self.pulses % 1000000
            self.expect("qkrm-blocks read FT.OUT_ACCUM.VALUE", [f"... = {total}"])


class MotorBehindTheLadder(ExampleTest):
    """The ladder lets go of it at a restart, and waits for an input of the 1131 block."""

    settings = {"controller": 1}
    ladder = "inputs 20\nblock DO B1\nblock DI B2\nLDC 201\nORM 1\nANDM 2\nSTM 1\n_END"
    blocks = BLOCKS.replace("link PERMIT.OUT_D PUMP", "link LOGIC.FFB_DO_1 PUMP")

    def test_the_motor_stands_until_it_is_started(self):
        self.shell("qkrm-ladder download -; qkrm-ladder run", self.ladder)
        self.shell("qkrm-blocks download -", self.blocks)
        for _ in kills(3):
            self.shell("qkrm-rack set 200 on; qkrm-rack set 201 on")
            self.expect("qkrm-rack get 300", ["on"])
            self.shell("qkrm-rack set 201 off")
            self.module.power_off()
            trace = Trace(self, wait=False)
            self.module.power_on()
            trace.await_outputs_of(self.module)
            trace.stop()
            forget_waking(trace)
            self.assertEqual(set(trace.motor()), {0})


class ControllerAfterAPause(ExampleTest):
    """What the process did while nobody controlled it was no single step."""

    def resumes(self, output):
        self.await_steady("qkrm-blocks read LIC.OUT.VALUE", output, 0.5)

    def control(self, mode):
        self.shell(f"qkrm-blocks write LIC.MODE_BLK.TARGET={mode}")
        self.expect("qkrm-blocks read LIC.MODE_BLK.ACTUAL", [f"... = {mode}"])

    def test_the_valve_goes_only_where_the_gain_asks(self):
        blocks = example("level.blocks").replace("RESET = 2.5 ", "RESET = 0\n  RATE = 5 ")
        self.shell("qkrm-rack set 1 50%; qkrm-blocks download -", blocks)
        self.control("Man")
        self.shell("qkrm-blocks write LIC.OUT.VALUE=50")
        self.expect("qkrm-blocks read LIC.BKCAL_IN.VALUE", ["... = 50"])  # Auto begins there
        self.control("Auto")
        trace = Trace(self, wait=False)
        self.module.power_off()
        self.shell("qkrm-rack set 1 55%")
        self.module.power_on()
        self.resumes(40)
        self.shell("qkrm-blocks write 500=00000000")
        time.sleep(1)
        self.shell("qkrm-rack set 1 50%; qkrm-blocks write 500=00000001")
        self.resumes(50)
        trace.stop()
        octets = [w.value for w in trace.writes if (w.module, w.offset) == (VALVE, 0)]
        counts = [high << 8 | low for high, low in zip(octets[::2], octets[1::2])]
        counts = [count for count in counts if 0 < count < 1 << 12]  # else the module is woken
        self.assertGreater(min(counts), OPENED[25])
        self.assertLess(max(counts), OPENED[75])


if __name__ == "__main__":
    unittest.main()
