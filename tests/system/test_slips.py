"""An engineer's slips in a block file that he downloads to a running plant, which operators have
tuned: the plant is as it was afterwards, or as the file says, and the tool tells which.

SLIPS in the environment makes the random test as long as one likes (docs/endurance.md), and SLIP
names the only one to make.
"""

import fcntl
import os
import random
import re
import signal
import subprocess
import time
import unittest

from examples import ExampleTest
from module import wait_for
from plant import Trace, example
from relay import Relay

HUNT = 10  # converter counts within which the valve of a loop at rest moves
SPARE = """
block SPARE PID at 100
  GAIN = 3
  SP.VALUE = 10
  OUT.VALUE = 10
  MODE_BLK.TARGET = Auto
block HAND AO at 120
  XD_SCALE = 20 4 1211 2
  CHANNEL = 101
  SP.VALUE = 50
  MODE_BLK.TARGET = Auto
link SPARE.OUT HAND.CAS_IN
"""
MOTOR = """device PLANT 7
macrocycle 200
block RACK HC
  IO_TYPE_R0 = 8AI 4AO 16DI 16DO
  MODE_BLK.TARGET = Auto
block START DI at 0
  CHANNEL = 200
  MODE_BLK.TARGET = Auto
block M1 DO at 20
  CHANNEL = 300
  MODE_BLK.TARGET = Auto
link START.OUT_D M1.CAS_IN_D
"""
PLANT = re.sub(" *#.*", "", example("level.blocks")) + SPARE
NO_SPARE = (SPARE, "")
# What the tool or the module refuses, each with the lines that replace others.
REFUSED = {
    "a value out of range": [("RESET = 2.5", "RESET = -5")],
    "a value of a block that drives the valve": [("CHANNEL = 100", "CHANNEL = 104")],
    "a mode that does not stand alone": [("Cas+Auto", "Cas")],
    "the same without the spare blocks": [NO_SPARE, ("Cas+Auto", "Cas")],
    "another block for the valve": [("LV AO", "LV DO"), ("XD_SCALE = 20 4 1211 2\n  CHANNEL = 100", "CHANNEL = 100")],
    "modules in the wrong order": [("8AI 4AO", "4AO 8AI")],
    "no declaration of the modules": [
        ("block RACK HC\n  IO_TYPE_R0 = 8AI 4AO\n  MODE_BLK.TARGET = Auto\n", "")
    ],
    "a module too few": [("8AI 4AO", "8AI none")],
    "a module more, with a mistake": [("8AI 4AO", "8AI 4AO 16DI"), ("L_TYPE = 2", "L_TYPE = 9")],
    "another module for the transmitter": [("8AI 4AO", "8HartIn 4AO")],
    "a new block with a mistake": [("block SPARE", "block NEW AI at 140\n  L_TYPE = 9\nblock SPARE")],
    "a new block on a channel in use": [("block SPARE", "block NEW AI at 140\n  CHANNEL = 1\nblock SPARE")],
    "a loop under another tag, with a mistake": [("LIC", "LC"), ("L_TYPE = 2", "L_TYPE = 9")],
    "another index, with a mistake": [("TANK 7", "TANK 9"), ("L_TYPE = 2", "L_TYPE = 9")],
    "another module's file": [("TANK 7", "FEED 7")],
    "no number": [("GAIN = 2", "GAIN = nan")],
    "a line twice": [("GAIN = 2", "GAIN = 2\n  GAIN = 20")],
    "a link lost, with a mistake": [("link LT.OUT LIC.IN\n", ""), ("GAIN = 3", "SP_RATE_UP = -1")],
}
# What they take, with a word that names the change.
TAKEN = {
    "another tag": ([("LIC", "LC")], "LIC is now called LC"),
    "other tags for a loop": (
        [("LT", "FT"), ("LIC", "FIC"), ("LV", "FV")],
        "LT is now called FT\nLIC is now called FIC\nLV is now called FV\n",
    ),
    "another tag and value": ([("LIC", "LC"), ("RESET = 2.5", "RESET = 3")], "LIC is now called LC"),
    "another index": ([("TANK 7", "TANK 9")], ""),
    "no spare blocks": ([NO_SPARE], "SPARE is removed"),
    "another macrocycle": ([("macrocycle 200", "macrocycle 500")], "200 ms becomes 500 ms"),
    "a value for others": ([("link SPARE.OUT", "publish SPARE.OUT\nlink SPARE.OUT")], ""),
    "another start": ([("PID at 20", "PID at 25")], "LIC: at 20 becomes at 25"),
    "a block out of the schedule": (  # the module needs up to twenty macrocycles to see it
        [("SPARE PID at 100", "SPARE PID"), ("macrocycle 200", "macrocycle 1000")],
        "SPARE is in no schedule",
    ),
    "exchanged channels": (
        [("CHANNEL = 100", "CHANNEL = X"), ("CHANNEL = 101", "CHANNEL = 100"), ("= X", "= 101")],
        "LV is now called HAND",
    ),
    "another block on a channel": (
        [("HAND", "HAND2"), ("= 50", "= 40"), ("link SPARE.OUT HAND2.CAS_IN\n", "")],
        "HAND is now called HAND2",
    ),
    "a byte order mark": ([("\n\n\ndevice", "\ufeffdevice")], ""),
    "a new line beside a setpoint": ([("SP.VALUE = 60", "SP.VALUE = 60\n  FF_VAL.VALUE = 1")], ""),
}


def edited(changes):
    text = PLANT
    for old, new in changes:
        assert old in text, old
        text = text.replace(old, new)
    return text


class Slips(ExampleTest):
    way = ""  # to the module

    def start_plant(self):
        self.download(PLANT)
        self.background("qkrm-rack simulate 100 1")
        self.shell("qkrm-blocks write LIC.SP.VALUE=45 HAND.SP.VALUE=31")  # the file says otherwise
        self.await_steady("qkrm-blocks read LT.OUT.VALUE", 45, 0.1)
        lists = {type: self.shell(f"qkrm-blocks blocks {type}") for type in ("HC", "AI", "PID", "AO")}
        everything = [
            f"{tag}.{name}"
            for tag, type in re.findall(r"(?m)^block (\w+) (\w+)", PLANT)
            for name, use in re.findall(r"(?m)^ *\d+ (\w+) +(read only|output|input|)", lists[type])
            if not use and not re.search("ALM|EVT|ALARM_SUM|BLOCK|SIMULATE|RCAS|ROUT", name)
        ]
        self.names = [name for name in everything if name != "LV.SP"]  # the controller's

    def download(self, text):
        """Answers exit code, what the tool says, and its last line."""
        result = self.try_shell(f"qkrm-blocks {self.way} download -", text)
        said = result.stdout + result.stderr
        return result.returncode, said, said.splitlines()[-1]

    def state(self):
        """All that a host can set, the links, and what runs."""
        shown = re.sub(r"schedule \d+", "schedule", self.shell("qkrm-blocks show"))
        return shown.splitlines() + self.shell(f"qkrm-blocks read {' '.join(self.names)}").splitlines()

    def await_state(self, state):
        differing = []

        def is_reached():
            differing[:] = set(state) ^ set(self.state())
            return not differing

        try:
            wait_for(is_reached, "the plant's state")
        except AssertionError:
            self.assertEqual(differing, [])

    def whole_scans(self, trace):
        """Each writes two bytes for each of the two valves."""
        scans, last = [], 0.0
        for write in trace.read():
            if write.time - last > 0.02:
                scans.append([])
            scans[-1].append(write.value)
            last = write.time
        return [scan for scan in scans if len(scan) == 4]

    def assert_rest(self, trace):
        """The valves have stayed where they were."""
        whole = self.whole_scans(trace)
        for high, low in (0, 1), (2, 3):
            counts = [scan[high] << 8 | scan[low] for scan in whole]
            self.assertLess(max(counts) - min(counts), HUNT)

    def assert_is_as_it_was(self, text):
        before = self.state()
        trace = Trace(self, wait=False)
        code, said, last = self.download(text)
        self.assertEqual(code, 1, said)
        self.assertRegex(last, "goes on as before|line|the file is for FEED")
        self.await_state(before)
        wait_for(lambda: len(self.whole_scans(trace)) > 5, "some scans")
        trace.stop()
        self.assert_rest(trace)

    def assert_is_as_the_file_says(self, text, named):
        code, said, last = self.download(text)
        self.assertEqual(code, 0, said)
        self.assertIn(named, said)
        self.assertIn("the schedule runs", last)
        shown = self.shell("qkrm-blocks show")
        blocks = re.findall(r"(?m)^block (\w+) +(?:HC|AI|PID|AO) ", shown)
        self.assertEqual(set(blocks), set(re.findall(r"(?m)^block (\w+)", text)))
        self.assertEqual(set(re.findall("(?m)^link.*", shown)), set(re.findall("(?m)^link.*", text)))
        self.assertIn(re.search("macrocycle .*", text)[0], shown)
        again = [row for row in self.download(text)[1].splitlines() if " stays " not in row]
        self.assertEqual(len(again), 1, f"there is nothing left to do: {again}")

    def test_the_plant_is_as_it_was_or_as_the_file_says(self):
        self.start_plant()
        for _ in range(int(os.environ.get("SLIPS", 3))):
            self.shell(f"qkrm-blocks write LIC.GAIN={random.choice([1.5, 1.7])}")  # the file says 2
            slip = os.environ.get("SLIP") or random.choice([*REFUSED, *TAKEN])
            with self.subTest(slip=slip):
                if slip in REFUSED:
                    self.assert_is_as_it_was(edited(REFUSED[slip]))
                else:
                    changes, named = TAKEN[slip]
                    self.assert_is_as_the_file_says(edited(changes), named)
                self.assert_is_as_the_file_says(PLANT, "")
                read = self.shell("qkrm-blocks read LIC.SP.VALUE HAND.SP.VALUE").split()
                isNew = slip in ("no spare blocks", "another block on a channel")
                self.assertEqual(read[2], "45", "the operators' setpoints stay")
                # LIC may have had that valve meanwhile.
                self.assertAlmostEqual(float(read[5]), 50 if isNew else 31, delta=1)
                self.shell("qkrm-blocks write HAND.SP.VALUE=31")
                self.await_steady("qkrm-blocks read LT.OUT.VALUE", 45, 0.1)

    def test_a_refused_file_moves_no_valve(self):
        """By a value that the plant follows at once and that it takes. The way there is slow."""
        self.start_plant()
        self.way = f"--module={Relay(self, delay=0.005).address}"
        limits = [("RESET = 2.5", "RESET = 2.5\n  OUT_HI_LIM = 7"), ("= 50", "= 50\n  SP_HI_LIM = 7")]
        for target, value in ("Auto", "SP.VALUE = 20"), ("Man", "OUT.VALUE = 20"):
            self.shell(f"qkrm-blocks write LIC.MODE_BLK.TARGET={target}")
            for mistake in ("Cas+Auto", "Cas"), ("CHANNEL = 100", "CHANNEL = 104"):
                with self.subTest(target=target, mistake=mistake):
                    changes = [("SP.VALUE = 60", value), *limits, mistake]
                    self.assert_is_as_it_was(edited(changes))

    def test_no_motor_starts_that_nobody_has_started(self):
        """By a file that is refused, or in the place of one that runs."""
        self.shell("qkrm-blocks download -", MOTOR)
        self.way = f"--module={Relay(self, delay=0.01).address}"
        trace = Trace(self, wait=False)
        wait_for(trace.read, "the motor's output")
        order = MOTOR + "block LAMP DO at 40\n  MODE_BLK.TARGET = Cas\n"
        order = order.replace("CHANNEL = 300", "CHANNEL = 300\n  SP_D.VALUE = 1")
        self.assertEqual(self.download(order)[0], 1)
        time.sleep(0.5)
        trace.stop()
        self.assertEqual(set(trace.motor()), {0})

        self.shell("qkrm-blocks write M1.SP_D.VALUE=1")
        self.expect("qkrm-rack get 300", ["on"])
        said = self.shell("qkrm-blocks download -", MOTOR.replace("M1", "M2").replace("300", "301"))
        self.assertIn("M1 is removed", said)
        self.expect("qkrm-blocks read M2.MODE_BLK.ACTUAL M2.SP_D.VALUE", ["... = Auto", "... = 0"])
        self.expect("qkrm-rack get 300; qkrm-rack get 301", ["off", "off"])

    def test_another_loop_does_not_begin_with_what_the_one_in_its_place_had(self):
        """Its blocks are linked to each other as those before."""
        loop = example("ratio.blocks")
        self.shell("qkrm-blocks download -", loop)
        self.shell("qkrm-blocks write FIC.OUT_HI_LIM=55 RATIO.GAIN=2")
        other = re.sub(r"\b(WILD|FT|RATIO|FIC|FV)\b", r"NEXT_\1", loop)
        other = re.sub(r"CHANNEL = (.*)(\d)", lambda found: f"CHANNEL = {found[1]}{int(found[2]) + 2}", other)
        self.assertIn("FIC is removed", self.shell("qkrm-blocks download -", other))
        values = "NEXT_FIC.OUT_HI_LIM NEXT_RATIO.GAIN"
        self.expect(f"qkrm-blocks read {values}", ["... = 100", "... = 0.2"])

    def test_a_first_download_with_a_mistake_bars_nothing(self):
        module_forgotten = ("8AI 4AO", "8AI")
        for slip in ("RESET = 2.5", "RESET = -5"), ("CHANNEL = 100", "CHANNEL = 104"), module_forgotten:
            code, said, last = self.download(edited([slip, ("TANK 7", "SLIP 8")]))
            self.assertEqual(code, 1, said)
            self.assertRegex(last, "goes on as before|no HC block declares")
        for _ in range(3):
            broken = subprocess.Popen("exec qkrm-blocks download -", stdin=subprocess.PIPE, **self.options())
            broken.stdin.write(PLANT)
            broken.stdin.close()
            time.sleep(random.random())
            broken.kill()
            broken.wait()
        self.assert_is_as_the_file_says(PLANT, "")
        self.expect("qkrm-blocks read LV.MODE_BLK.ACTUAL HAND.MODE_BLK.ACTUAL", ["... = Cas", "... = Auto"])
        self.expect("qkrm-rack get 101", ["11.9..."])

    def test_another_tag_is_given_on_purpose(self):
        self.start_plant()
        other = edited([("TANK 7", "FEED 3")])
        self.assert_is_as_it_was(other)
        self.shell("qkrm-blocks clear")
        self.assert_is_as_the_file_says(other, "")
        self.assertEqual(self.shell("qkrm-blocks read HAND.SP.VALUE"), "HAND.SP.VALUE = 31\n")

    def test_a_lost_output_does_not_hide_what_was_done(self):
        self.download(PLANT)
        result = self.try_shell("qkrm-blocks download - >/dev/full", edited([("GAIN = 2", "GAIN = 4")]))
        self.assertEqual(result.returncode, 2)
        self.assertIn("the module is as the file says, but the output is lost", result.stderr)
        self.expect("qkrm-blocks read LIC.GAIN", ["... = 4"])

    def test_the_ladder_gets_an_output_back_that_a_block_has_taken(self):
        blocks = """
            device PLANT 7
            macrocycle 200
            block RACK HC
            IO_TYPE_R0 = 8AI 4AO 16DI 16DO
            MODE_BLK.TARGET = Auto
            block BUTTON DI at 0
            CHANNEL = 210
            MODE_BLK.TARGET = Auto
            block LAMP DO at 20
            CHANNEL = 310
            MODE_BLK.TARGET = Cas+Auto
            link BUTTON.OUT_D LAMP.CAS_IN_D"""
        self.shell("qkrm-blocks download -", blocks)
        self.shell("qkrm-ladder download examples/motor.ladder && qkrm-ladder run")
        self.shell("qkrm-rack set 201 on; qkrm-rack set 200 on")
        self.expect("qkrm-rack get 300", ["on"])
        self.shell("qkrm-blocks download -", blocks.replace("310", "300"))
        self.expect("qkrm-rack get 300", ["off"])
        self.shell("qkrm-blocks download -", blocks)
        self.expect("qkrm-rack get 300", ["on"])

    def change_out_of_service(self, **options):
        """A download under way, up to where all blocks wait."""
        tool = subprocess.Popen(
            "exec qkrm-blocks download -",
            stdin=subprocess.PIPE,
            stderr=subprocess.STDOUT,
            **options,
            **self.options(),
        )
        self.addCleanup(tool.wait)
        self.addCleanup(tool.kill)
        tool.stdin.write(edited([("GAIN = 2", f"CONTROL_OPTS = 1\n  TAG_DESC = {'X' * 32}")]))
        tool.stdin.close()
        return tool

    def test_a_module_that_falls_silent_is_not_left_standing(self):
        self.start_plant()
        before = self.state()
        tool = self.change_out_of_service(stdout=subprocess.PIPE)
        with tool.stdout as lines:
            next(line for line in lines if "all blocks wait" in line)
            self.module.process.send_signal(signal.SIGSTOP)
            next(line for line in lines if "the module is silent" in line)
            self.module.process.send_signal(signal.SIGCONT)
            time.sleep(0.01)  # it answers, and falls silent again
            self.module.process.send_signal(signal.SIGSTOP)
            time.sleep(12)
            self.module.process.send_signal(signal.SIGCONT)
            self.assertIn("goes on as before", lines.read().splitlines()[-1])
        self.assertEqual(tool.wait(), 1)
        self.await_state(before)

        tool = self.change_out_of_service(stdout=subprocess.PIPE)
        with tool.stdout as lines:
            next(line for line in lines if "all blocks wait" in line)
            self.module.power_off()
            next(line for line in lines if "the module is silent" in line)
            tool.send_signal(signal.SIGINT)
            last = lines.read().splitlines()[-1]
            self.assertRegex(last, "may stand still: download|STAND STILL until a file")
        self.assertEqual(tool.wait(), 2)
        self.module.power_on()
        self.assert_is_as_the_file_says(PLANT, "")
        self.await_steady("qkrm-blocks read LT.OUT.VALUE", 45, 0.1)

    def test_an_operators_mode_outlives_the_change_of_a_block(self):
        """The tool waits in the middle, where its output has no room for another line."""
        self.download(PLANT)
        reading, writing = os.pipe()
        room = fcntl.fcntl(writing, fcntl.F_SETPIPE_SZ, 4096)
        os.write(writing, b"." * (room - 150))
        tool = self.change_out_of_service(stdout=writing)
        os.close(writing)
        self.expect("qkrm-blocks read LIC.MODE_BLK.TARGET", ["... = OOS"])
        self.shell("qkrm-blocks write LIC.MODE_BLK.TARGET=Man")
        with open(reading) as lines:
            self.assertIn("the schedule runs", lines.read())
        self.assertEqual(tool.wait(), 0)
        self.assertEqual(self.shell("qkrm-blocks read LIC.MODE_BLK.TARGET"), "LIC.MODE_BLK.TARGET = Man\n")


if __name__ == "__main__":
    unittest.main()
