"""Plants of the guide to the blocks with something missing: its pump, and its level loop."""

import re
import time
import unittest

import test_broken_downloads as broken
from examples import ExampleTest, section
from plant import MOTOR, VALVE, Trace, example
from plant_edits import block, edited, without
from relay import Relay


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

PUMP = example("pump.blocks")
PRESSURE = """block PT AI at 2
  XD_SCALE = 20 4 1211 2
  OUT_SCALE = 4 0 1010 2
  L_TYPE = 2
  CHANNEL = 2
  MODE_BLK.TARGET = Auto
"""
FILLED = """block FILLED FMTH at 60
  EXPRESSION_1 = AO2 = 9
  OP_CMD_FMTH = 1
  MODE_BLK.TARGET = Auto
link FILLED.OUT_1 INTERLOCK.IN_2
"""


def with_condition(condition, file=PUMP):
    """The pump's file with one more line in its formula."""
    return file.replace("  OP_CMD", f"  EXPRESSION_7 = DO1 = and(DO1; {condition})\n  OP_CMD", 1)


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

    def test_a_pump_runs_on_when_its_formula_gets_lines_and_sources_at_once(self):
        """And with the file of before. The tool's way is slow."""
        self.shell("for level in 1 2 3; do qkrm-rack set $level 50%; done; qkrm-rack set 201 on; qkrm-rack set 202 on")
        relay = Relay(self, delay=0.002)
        in_metres, pressure = PUMP.replace("AI1 > 10", "AI1 > 1"), PRESSURE + "link PT.OUT INTERLOCK.IN_2\n"
        scale = "L_TYPE", "OUT_SCALE = 4 0 1010 2\n  L_TYPE"
        moved = PUMP.replace("CHANNEL = 1\n", "CHANNEL = 3\n")  # all blocks rest for that
        for name, before, after in (
            ("a condition", PUMP, with_condition("AI2 < 3; good(AI2S)") + pressure),
            ("another source", PUMP, in_metres.replace("LT.OUT", "PT.OUT") + PRESSURE),
            ("a scale", PUMP, in_metres.replace(*scale)),
            ("a scale and a condition", PUMP, with_condition("AI2 < 3", in_metres).replace(*scale) + pressure),
            ("two formulas", PUMP + FILLED, with_condition("AI2 > 7") + FILLED.replace("AO2", "AO1")),
            (
                "one formula behind the other, and a transmitter moves",
                PUMP + FILLED,
                moved.replace("LT.OUT INTERLOCK", "LT.OUT FILLED").replace("AI1", "AI2") + FILLED.replace("AO2 = 9", "AO1 = AI1"),
            ),
        ):
            with self.subTest(name):
                broken.BrokenDownloads.download(self, relay, before)
                self.shell("qkrm-rack set 200 on")
                self.expect("qkrm-rack get 300", ["on"])
                self.shell("qkrm-rack set 200 off")
                self.expect("qkrm-blocks read INTERLOCK.IN_D1 INTERLOCK.IN_D4.VALUE", ["... = Good 0", "... = 1"])
                trace = Trace(self, wait=False)
                for file in after, before:
                    broken.BrokenDownloads.download(self, relay, file)
                time.sleep(0.7)  # three macrocycles
                trace.stop()
                outputs = {write.value & 1 for write in trace.writes if (write.module, write.offset) == (MOTOR, 0)}
                self.assertEqual(outputs, {1})

    def test_more_conditions_than_one_formula_takes(self):
        recipe = re.search(r"(?m)^ +block SAFE (?:.*\n)+?\n", section("docs/blocks.md", "A pump and its interlock"))[0]
        file = PUMP.replace("link TEMP_OK.OUT_D INTERLOCK.IN_D3\n", block("GUARD DI at 16", "CHANNEL = 204") + "\n" + recipe)
        self.shell("qkrm-rack set 1 50%; qkrm-rack set 201 on; qkrm-rack set 202 on; qkrm-rack set 204 on")
        self.shell("qkrm-blocks download -", file)
        for failure, end in (("qkrm-rack set 204 off", "qkrm-rack set 204 on"), *out_of_service("GUARD", "SAFE")):
            self.start_pump()
            self.shell(failure)
            self.expect("qkrm-rack get 300", ["off"])
            self.shell(end)

    def test_a_formula_drives_a_latch_by_its_new_lines_alone(self):
        """The latch would keep what those of before say."""
        self.shell("qkrm-rack set 203 on")
        blocks = block("RUN DI at 2", "CHANNEL = 203") + block("READY DI at 4", "CHANNEL = 204")
        blocks += block("LATCH FFET at 40", "RESET_IN = Good 0") + block("GO FMTH at 20", "EXPRESSION_1 = DO1 = DI1", "OP_CMD_FMTH = 1")
        before = "device TANK 7\nmacrocycle 200" + block("RACK HC", "IO_TYPE_R0 = 8AI 4AO 16DI 16DO") + blocks + "\nlink RUN.OUT_D GO.IN_D1\nlink READY.OUT_D LATCH.SET_IN\n"
        after = before.replace("= DI1", "= and(DI1; DI2)").replace("LATCH.SET_IN", "GO.IN_D2") + "link GO.OUT_D1 LATCH.SET_IN\n"
        for file in before, after:
            self.shell("qkrm-blocks download -", file)
            self.expect("qkrm-blocks read GO.OUT_D1.VALUE LATCH.OUT_D.VALUE", ["... = 1" if file == before else "... = 0", "... = 0"])

        both = after.replace("link READY.OUT_D LATCH.SET_IN\n", "")
        gate = block("GATE STIME at 30", "COMB_TYPE = 0") + "\nlink GO.OUT_D1 GATE.IN_D1\nlink READY.OUT_D GATE.IN_D2\n"
        moved = both.replace("and(DI1; DI2)", "DI1").replace("link READY.OUT_D GO.IN_D2\n", "").replace("GO.OUT_D1 L", "GATE.OUT_D L")
        for file in both, moved + gate, both:  # a condition goes from the formula to a new gate, and back
            self.shell("qkrm-blocks download -", file)
            time.sleep(0.6)
            self.expect("qkrm-blocks read LATCH.SET_IN.VALUE LATCH.OUT_D.VALUE", ["... = 0", "... = 0"])

    def test_a_formula_turns_with_its_motor(self):
        """Though it, or another one, also gets a source, for which it would wait else."""
        self.shell("qkrm-rack set 203 on")
        before = "device TANK 7\nmacrocycle 200" + block("RACK HC", "IO_TYPE_R0 = 8AI 4AO 16DI 16DO") + block("RUN DI at 2", "CHANNEL = 203")
        before += block("GO FMTH at 20", "EXPRESSION_1 = DO1 = DI1", "OP_CMD_FMTH = 1") + block("MOTOR DO at 40", "CHANNEL = 300").replace("Auto", "Cas+Auto")
        before += block("OTHER FMTH at 22", "EXPRESSION_1 = AO1 = 5", "OP_CMD_FMTH = 1") + "\nlink RUN.OUT_D GO.IN_D1\n" + PRESSURE
        direct = "link GO.OUT_D1 MOTOR.CAS_IN_D\n"
        gate = block("GATE STIME at 30", "COMB_TYPE = 0") + "\nlink GO.OUT_D1 GATE.IN_D1\nlink GATE.OUT_D MOTOR.CAS_IN_D\n"
        for way, turned, other, link in (
            (direct, "or(DI1 = 0; AI1 > 3)", "5", "GO.IN_1"),
            (gate, "if(DI1; 0; 1)", "AI1", "OTHER.IN_1"),
        ):
            with self.subTest(link):
                self.shell("qkrm-blocks download -", "device TANK 7")
                self.shell("qkrm-blocks download -", before + way)
                time.sleep(0.6)
                self.expect("qkrm-rack get 300", ["on"])
                trace = Trace(self, wait=False)
                after = before.replace("DO1 = DI1", f"DO1 = {turned}").replace("AO1 = 5", f"AO1 = {other}").replace("= 300", "= 300\n  IO_OPTS = 1")
                self.shell("qkrm-blocks download -", after + way + f"link PT.OUT {link}\n")
                time.sleep(0.7)  # three macrocycles
                trace.stop()
                self.assertEqual(set(trace.motor()), {1})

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

    def test_only_a_wire_that_stays_broken_closes_the_valve(self):
        """By the lines of the plant's file that the guide names, in a loop without them."""
        plant, file = example("plant/tank.blocks"), example("level.blocks")
        tracking = "".join(re.findall(r"(?m)^  (?:CONTROL_OPTS|TRK_VAL).*\n", plant))
        links = "".join(re.findall(r"(?m)^link .*WIRE.*\n", plant))
        file = file.replace("  GAIN", f"{tracking}  GAIN").replace("link LT.OUT LIC.IN", f"{links}#")
        file += re.search(r"(?m)^block WIRE (?:.*\n)+?\n", plant)[0].replace("at 30", "at 10")
        state = "qkrm-blocks read LIC.MODE_BLK.ACTUAL LIC.OUT.VALUE"

        self.shell("qkrm-rack set 1 4mA")
        self.shell("qkrm-blocks download -", file)
        self.expect(state, ["... = Auto", "... = 100"])  # an empty tank fills
        self.shell("qkrm-blocks write LIC.MODE_BLK.TARGET=Man; qkrm-blocks write LIC.OUT.VALUE=40")
        self.shell("qkrm-rack set 1 60%; qkrm-blocks write LIC.SP.VALUE=60")
        self.expect("qkrm-rack get 100", ["10.396 mA"])
        trace = Trace(self, wait=False)
        self.shell("qkrm-rack set 1 0mA; sleep 7; qkrm-rack set 1 60%; sleep 1")
        self.shell("qkrm-blocks write LIC.MODE_BLK.TARGET=Auto")
        self.expect(state, ["... = Auto", "... = 40"])
        self.shell("qkrm-rack set 1 0mA; sleep 1; qkrm-rack set 1 60%; sleep 1")
        self.shell("qkrm-rack remove 0.0; sleep 7; qkrm-rack plug 0.0 8AI; sleep 1; qkrm-rack set 1 60%")
        self.expect(state, ["... = Auto", "... = 40"])
        trace.stop()
        valve = {(write.offset, write.value) for write in trace.writes if write.module == VALVE}
        self.assertEqual(len(valve), 2)  # a value for each of its bytes

        self.shell("qkrm-rack set 1 0mA")
        self.expect("qkrm-rack get 100", ["3.996 mA"])
        self.module.power_off()
        self.module.power_on()
        self.expect(state, ["... = LO", "... = 0"])
        self.shell("qkrm-rack set 1 50%")
        self.expect(state, ["... = Auto", "... = 100"])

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
