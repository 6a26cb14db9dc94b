"""A ladder program begins with readings that were made since then, whatever it was that began.

The motor seals itself in. So one scan on inputs of before, or on a module that nobody has read, starts or
stops it for good.
"""

import time
import unittest

from examples import ExampleTest

# Bool 4 lets the motor run, and bool 5 is its relay.
LADDER = """
project PLANT
inputs {inputs}
outputs {outputs}
{modules}
LS0 = {module}
FS9 = 80
LDFF 0
STM 0
STM 4
{condition}
LDC {start}
ORM 5
ANDM 4
STM 5
STC {motor}
_END
"""
BELOW_80 = "MOVFF 0,8\n_LTr 0,1,4,8,9"
ABOVE_80 = BELOW_80.replace("LT", "GT")
INTO_FD0 = "0,1,2,3,4,5,6,7"
HOT = "\nMOVFF 0,8\n_GTr 0,1,6,8,9\nLDM 6\nORM 10300\nSTM 10300"  # a latch
TEMPERATURE = f"_TEMP 0,1,{INTO_FD0},0,0\nMOVFF 0,8\n"

PRESSURE = {
    "8HartIn": f"_AIh 0,1,{INTO_FD0},0,8\nMOVFF 0,8\n",
    "8HartOut": f"_AOh 0,1,{INTO_FD0},20,20,0\nMOVFF 0,8\n",
}


class FirstScans(ExampleTest):
    blocks = None
    rack, start, motor = "furnish", 200, 300
    inputs, outputs = "20 21", "30 31"
    fresh = {"contact": "16DI", "level": "8AI"}  # modules that a later version uses
    reading = f"_MAI 0,1,{INTO_FD0},0\n"

    def setUp(self):
        super().setUp()
        if self.rack != "furnish":
            self.module.power_off()
            self.shell(f"qkrm-rack {self.rack}")
            self.furnish()
            self.module.power_on()
        if self.blocks:
            self.shell("qkrm-blocks download -", self.blocks)

    def load(self, condition="", modules="", module=0, inputs=""):
        text = LADDER.format(
            inputs=self.inputs + inputs, outputs=self.outputs, start=self.start, motor=self.motor,
            condition=condition, modules=modules, module=module,
        )  # fmt: skip
        result = self.try_shell("qkrm-ladder download -", text)
        self.assertEqual(result.returncode, 0, result.stderr)

    def press(self, button=None):
        self.shell(f"qkrm-rack set {button or self.start} on")
        self.expect(f"qkrm-rack get {self.motor}", ["on"])
        self.release()

    def release(self):
        self.shell(f"qkrm-rack set {self.start} off")

    def shows(self, state):
        time.sleep(1)
        self.assertEqual(self.shell(f"qkrm-rack get {self.motor}"), state + "\n")

    def test_a_button_that_was_released_meanwhile(self):
        self.load()
        self.shell("qkrm-ladder run")
        for mode in ("stop", "mode freeze-inputs on"):
            with self.subTest(mode=mode):
                self.shell(f"qkrm-rack set {self.start} on")
                self.expect(f"qkrm-rack get {self.motor}", ["on"])
                self.shell("qkrm-ladder stop")
                self.expect(f"qkrm-rack get {self.motor}", ["off"])
                if mode != "stop":
                    self.shell("qkrm-ladder mode freeze-inputs on")
                self.release()
                time.sleep(0.5)
                if mode != "stop":
                    self.shell("qkrm-ladder mode freeze-inputs off")
                self.shell("qkrm-ladder run")
                self.shows("off")

    def test_inputs_that_are_frozen_during_a_stop(self):
        """They are those of then, and not of before the stop."""
        self.load()
        self.shell("qkrm-ladder run")
        self.shell(f"qkrm-rack set {self.start} on")
        self.expect(f"qkrm-rack get {self.motor}", ["on"])
        self.shell("qkrm-ladder stop")
        self.expect(f"qkrm-rack get {self.motor}", ["off"])
        self.release()
        self.shell("qkrm-ladder mode freeze-inputs on")
        self.module.power_off()
        self.module.power_on()
        self.shell("qkrm-ladder run")
        self.shows("off")
        self.shell(f"qkrm-rack set {self.start} on")
        for _ in range(3):
            self.shell("qkrm-ladder stop; qkrm-ladder run")
            self.shows("off")

    def runs_first_on_a_closed_contact(self, orders):
        """A scan that takes it for open would set the latch."""
        self.shell(f"qkrm-rack set {self.start} on")
        self.load(f"LDNC {self.start}\nORM 10300\nSTM 10300")
        self.shell(orders)
        self.expect(f"qkrm-rack get {self.motor}", ["on"])
        self.assertEqual(self.shell("qkrm-ladder read B10300"), "B10300 = 0\n")

    def test_a_stop_before_the_very_first_run(self):
        self.runs_first_on_a_closed_contact("qkrm-ladder stop; qkrm-ladder run")

    def test_a_button_that_was_released_during_a_download(self):
        self.load()
        self.shell("qkrm-ladder run")
        self.shell(f"qkrm-rack set {self.start} on")
        self.expect(f"qkrm-rack get {self.motor}", ["on"])
        self.shell("qkrm-ladder stop")
        self.release()
        self.load("LDFF 0\nSTM 4")
        self.shell("qkrm-ladder run")
        self.shows("off")

    def new_versions(self):
        """By name: condition, modules, their number, groups of inputs, and how it is let go."""
        contact, level = self.fresh["contact"], self.fresh["level"]
        return {
            contact: ("LDC 1100\nSTM 4", "", 0, " 110 111"),
            level: (self.reading + BELOW_80, f"module 1.2 {level} scale=0..100", 1200),
        }

    def plug_new_modules(self):
        self.shell(f"qkrm-rack plug 1.1 {self.fresh['contact']}; qkrm-rack plug 1.2 {self.fresh['level']}")
        self.shell("qkrm-rack set 1100 on; qkrm-rack set 1200 12mA")

    def test_a_new_version_with_a_new_module(self):
        self.plug_new_modules()
        for name, version in self.new_versions().items():
            with self.subTest(name):
                self.load()
                self.shell("qkrm-ladder run")
                self.press()
                self.load(*version)
                self.shows("on")

    def test_a_new_module_while_inputs_are_frozen(self):
        """It is read once."""
        self.plug_new_modules()
        for name, version in self.new_versions().items():
            with self.subTest(name):
                self.shell("qkrm-ladder mode freeze-inputs off")
                self.load()
                self.shell("qkrm-ladder run")
                self.press()
                self.shell("qkrm-ladder mode freeze-inputs on")
                self.load(*version)
                self.shows("on")

    def test_a_new_module_while_the_program_is_stopped_too(self):
        """It is read at once: a restart does not know that it is new."""
        self.plug_new_modules()
        self.load()
        self.shell("qkrm-ladder run")
        self.shell("qkrm-ladder mode freeze-inputs on; qkrm-ladder stop")
        self.load("LDC 1100\nSTM 10300", inputs=" 110 111")
        time.sleep(2)
        self.module.power_off()
        self.module.power_on()
        self.shell("qkrm-ladder run")
        self.expect("qkrm-ladder read B10300", ["B10300 = 1"])


class LocalModules(FirstScans):
    def plug_new_modules(self):
        super().plug_new_modules()
        self.shell("qkrm-rack plug 1.0 8Temp; qkrm-rack plug 1.3 8HartOut; qkrm-rack attach 1308 PT")
        self.shell("qkrm-rack variable 1308 3 95")

    def new_versions(self):
        oven = "module 1.0 8Temp sensor=4 burnout=high"
        return super().new_versions() | {
            "8Temp": (TEMPERATURE + BELOW_80, oven, 1000),
            "8HartOut": (PRESSURE["8HartOut"] + ABOVE_80, "module 1.3 8HartOut variables=3", 1300),
        }

    def test_a_bearing_that_has_cooled_down(self):
        self.shell("qkrm-rack plug 1.0 8Temp; qkrm-rack set 1000 95C")
        self.load(TEMPERATURE, "module 1.0 8Temp sensor=4 burnout=high", 1000)
        self.shell("qkrm-ladder run")
        self.expect("qkrm-ladder read FS8", ["FS8 = 95"])
        self.shell("qkrm-ladder stop; qkrm-rack set 1000 20C")
        self.load(TEMPERATURE + HOT, "module 1.0 8Temp sensor=4 burnout=high", 1000)
        self.shell("qkrm-ladder run")
        time.sleep(1)
        self.assertEqual(self.shell("qkrm-ladder read B10300"), "B10300 = 0\n")

    def test_a_pressure_that_has_gone(self):
        for hart, pressure in PRESSURE.items():
            with self.subTest(hart):
                self.shell(f"qkrm-rack plug 1.3 {hart}; qkrm-rack attach 1308 PT; qkrm-rack variable 1308 3 95")
                module = f"module 1.3 {hart} variables=3"
                self.load(pressure, module, 1300)
                self.shell("qkrm-ladder run")
                self.expect("qkrm-ladder read FS8", ["FS8 = 95"])
                self.shell("qkrm-ladder stop")
                self.load(pressure + HOT, module, 1300)
                self.module.power_off()
                self.shell("qkrm-rack variable 1308 3 20")
                self.module.power_on()
                self.shell("qkrm-ladder run")
                time.sleep(2)
                self.assertEqual(self.shell("qkrm-ladder read B10300"), "B10300 = 0\n")


class LocalModulesBesideBlocks(LocalModules):
    blocks = """
device PLANT 7
macrocycle 500
block RACK HC
  IO_TYPE_R0 = 8AI 4AO 16DI 16DO
  MODE_BLK.TARGET = Auto
"""


class LocalModulesBesideFasterBlocks(LocalModulesBesideBlocks):
    """They drive the module scan, so that the ladder does not read by itself."""

    blocks = LocalModulesBesideBlocks.blocks.replace("500", "20")
    test_a_new_version_with_a_new_module = None


class RemoteModules(FirstScans):
    rack, start, motor = "new remote", 3, 205
    inputs, outputs = "0 1", "20 21"
    fresh = {"contact": "16DI_IOR", "level": "8AI_IOR"}
    reading = f"_MAIx 0,1,{INTO_FD0},0,0\n"

    def furnish(self):
        self.shell("qkrm-rack plug 0.0 16DI_IOR; qkrm-rack plug 0.2 16DO_IOR")

    def test_the_very_first_run(self):
        self.runs_first_on_a_closed_contact("qkrm-ladder run")


class RemoteModulesBesideBlocks(RemoteModules):
    blocks = """
device PLANT 7
macrocycle 500
block RACK HC
  MODE_BLK.TARGET = Auto
"""


del FirstScans  # has no rack of its own

if __name__ == "__main__":
    unittest.main()
