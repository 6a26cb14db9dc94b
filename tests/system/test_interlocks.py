"""Plants of the guide to the blocks with something missing: its pump, and its level loop."""

import re
import time
import unittest

from examples import ExampleTest, section
from plant import Trace, example
from test_block_edits import edited, without


def out_of_service(*tags):
    return [[f"qkrm-blocks write {tag}.MODE_BLK.TARGET={mode}" for mode in ("OOS", "Auto")] for tag in tags]


# For each row of the guide's table what causes the failure, and what ends it.
FAILURES = {
    "STOP is pressed": [("qkrm-rack set 201 off", "qkrm-rack set 201 on")],
    "the level is low": [("qkrm-rack set 1 9%", "qkrm-rack set 1 50%")],
    "it is too hot": [("qkrm-rack set 202 off", "qkrm-rack set 202 on")],
    "the level's wire breaks": [("qkrm-rack set 1 0mA", "qkrm-rack set 1 50%")],
    "the 8AI is pulled": [("qkrm-rack remove 0.0", "qkrm-rack plug 0.0 8AI; qkrm-rack set 1 50%")],
    "the 16DI is pulled": [
        ("qkrm-rack remove 0.2", "qkrm-rack plug 0.2 16DI; qkrm-rack set 201 on; qkrm-rack set 202 on")
    ],
    "the block of a sensor or of STOP goes out of service": out_of_service("LT", "STOP", "TEMP_OK"),
    "the 16DO is pulled, and put back": [("qkrm-rack remove 0.3; sleep 1; qkrm-rack plug 0.3 16DO", "")],
}
RESTART = "the module is killed, and starts again"


class Interlocks(ExampleTest):
    def inputs(self, start, rows=("Good 1", "Good 1", "Good 49.975")):
        """Waits until the formula has these."""
        names = " ".join(f"INTERLOCK.{name}" for name in ("IN_D1", "IN_D2", "IN_D3", "IN_1"))
        self.expect(f"qkrm-blocks read {names}", [f"... = {value}" for value in (start, *rows)])

    def stays(self, state):
        time.sleep(0.7)  # three macrocycles
        self.assertEqual(self.shell("qkrm-rack get 300"), f"{state}\n")

    def start_pump(self):
        self.inputs("Good 0")
        self.shell("qkrm-rack set 200 on")
        self.expect("qkrm-rack get 300", ["on"])
        self.shell("qkrm-rack set 200 off")
        self.inputs("Good 0")
        self.stays("on")

    def test_a_pump_is_off_whatever_fails(self):
        text = section("docs/blocks.md", "A pump and its interlock")
        self.follow(text)
        self.shell("qkrm-rack set 1 50%")
        rows = dict(re.findall(r"(?m)^\| (.+?) \| (on|off) \|", text))
        self.assertEqual(rows.keys(), FAILURES.keys() | {RESTART})
        for row, failures in FAILURES.items():
            for failure, end in failures:
                with self.subTest(row, failure=failure):
                    self.start_pump()
                    self.shell(failure)
                    self.expect("qkrm-rack get 300", [rows[row]])
                    self.shell(end)
                    self.inputs("Good 0")
                    self.stays(rows[row])

        self.shell("qkrm-rack set 200 on")  # and START is stuck
        self.expect("qkrm-rack get 300", ["on"])
        self.shell("qkrm-rack set 1 9%")
        self.expect("qkrm-rack get 300", ["off"])
        self.shell("qkrm-rack set 1 50%")
        self.inputs("Good 1")
        self.stays("off")
        self.shell("qkrm-rack set 200 off")

        self.start_pump()
        self.module.power_off()
        self.module.power_on()
        self.expect("qkrm-rack get 300", [rows[RESTART]])
        self.inputs("Good 0")
        self.stays(rows[RESTART])

    def test_a_pump_that_comes_back_waits_for_start(self):
        file = example("pump.blocks")
        self.shell("qkrm-rack set 1 50%; qkrm-rack set 201 on; qkrm-rack set 202 on")
        self.shell("qkrm-blocks download -", file)
        for tag in "PUMP", "INTERLOCK":
            with self.subTest(tag):
                self.start_pump()
                self.shell("qkrm-blocks download -", edited(file, without(tag)))
                self.expect("qkrm-rack get 300", ["off"])
                trace = Trace(self, wait=False)
                self.shell("qkrm-blocks download -", file)
                self.inputs("Good 0")
                self.stays("off")
                trace.stop()
                self.assertEqual(set(trace.motor()), {0})

    def test_a_broken_wire_closes_the_valve_and_an_empty_tank_fills(self):
        file = example("level.blocks")
        guide = section("docs/blocks.md", "Function blocks")
        for line, tag, settings in re.findall(r"(?m)^    (block (\w+) .*)\n((?: {6}.*\n)+)", guide):
            old = re.search(rf"(?m)^block {tag} .*\n((?:  .*\n)+)", file)
            names = re.findall(r"(?m)^ +(\S+) =", settings)
            kept = re.sub(rf"(?m)^  (?:{'|'.join(names)}) =.*\n", "", old[1])
            file = file.replace(old[0], f"{line}\n{settings}{kept}")
        file += re.search(r"(?m)^    (link .*\n)", guide)[1]

        self.shell("qkrm-rack set 1 4mA")
        self.shell("qkrm-blocks download -", file)
        values = "qkrm-blocks read LT.OUT LIC.MODE_BLK.ACTUAL LIC.OUT.VALUE"
        self.expect(values, ["... = Good 0", "... = Auto", "... = 100"])
        self.shell("qkrm-rack set 1 0mA")
        self.expect(values, ["... = Good -25", "... = LO", "... = 0"])
        self.expect("qkrm-rack get 100", ["3.996 mA"])
        self.shell("qkrm-rack set 1 50%")
        self.expect(values, ["... = Good 49.975", "... = Auto", "... = 100"])
        self.shell("qkrm-rack remove 0.0")
        self.expect(values, ["... = Bad...", "... = Man", "... = 100"])

    def test_a_controller_does_not_wind_up_while_the_4ao_is_missing(self):
        self.shell("qkrm-rack set 1 60%")
        self.shell("qkrm-blocks download examples/level.blocks")
        self.expect("qkrm-blocks read LIC.MODE_BLK.ACTUAL LT.OUT.VALUE", ["... = Auto", "... = 60"])
        self.shell("qkrm-rack remove 0.1")
        self.expect("qkrm-blocks read LIC.MODE_BLK.ACTUAL", ["... = IMan"])
        before = self.shell("qkrm-blocks read LIC.OUT.VALUE")
        self.shell("qkrm-rack set 1 20%")
        self.expect("qkrm-blocks read LT.OUT.VALUE", ["... = 19.975"])
        self.assertEqual(self.shell("sleep 2; qkrm-blocks read LIC.OUT.VALUE"), before)


if __name__ == "__main__":
    unittest.main()
