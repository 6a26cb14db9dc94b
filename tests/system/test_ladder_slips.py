"""Slips of an engineer in the next version of a ladder program that runs and that an operator has
tuned. The plant is as it was or as the file says, nothing in between; the tool's exit code and its
last line tell which; and the right file always goes through afterwards.

ROUNDS in the environment makes the test as long as one likes (docs/endurance.md).
"""

import collections
import os
import pathlib
import random
import re
import struct
import subprocess
import tempfile
import threading
import unittest

import ladder_tool as wire
from examples import ExampleTest, GuideTest, section
from module import PATIENCE, wait_for

FILE = """
project PLANT
inputs 20      # 200 starts the motor, 201 stops it
outputs 30     # 300 is the motor
module 0.1 4AO
LS1 = 100
LS6 = 3        # a preset
FS20 = 50      # the valve, %
tag SPEED FS20
LDC 200
ORM 0
ANDNC 201
STM 0
STC 300
_TONr 0,1,6,0
LDFF 0; STM 2
_MAO 2,3, 9,9,9,9, 20,9,9,9, 1
_END
"""
SETTINGS = ["LS6", "FS20"]

# What stands in the file, what is typed instead, and how the tool complains where it refuses that.
SLIPS = [
    ("", "", None),
    ("FS20 = 50", "FS20 = 5", None),
    ("LS6 = 3 ", "LS6 = 30 ", None),
    ("LS6 = 3 ", "", None),
    ("project PLANT", "project PLANET", 'say "--replace=PLANT"'),
    ("module 0.1 4AO", "", None),
    ("project PLANT", "", 'Say "project PLANT"'),
    ("FS20 = 50", "FS20 = 50\nFS20 = 5", "FS20 has a value from a line before"),
    ("FS20 = 50", "FS20 = nan", "not a floating-point number"),
    ("ANDNC 201", "ANDNC 230", "no point has the channel 230; those of slot 0.2 are 200 to 207"),
    ("ANDNC 201", "ANDNC 20", "no point has the channel 20;"),
    ("ANDNC 201", "ANDNC 101", "name its group 10"),
    ("inputs 20", "inputs 2", "no group of points"),
    ("outputs 30", "inputs 30", "STC sets an output"),
    ("STC 300", "STX 300", "no instruction STX"),
    ("_END", "", "no end"),
    ("_END", "LDC 202; STC 300\n_END", "output 300 has a coil already in line 14"),
    ("module 0.1 4AO", "module 0.1 4AO\nmodule 1.0 8Temp scale=0..5000", "the module refuses it"),
]


SETTING = re.compile(r"(?m)^([LF]S\d+) = (\d+)")


class Guide(GuideTest):
    def test_the_next_version(self):
        self.follow(section("docs/ladder.md", "The next version"))
        told = self.shell("sed 's/= 60 /= 65 /' examples/level.ladder | qkrm-ladder download -")
        self.assertEqual(told.splitlines()[:2], ["FS0: 70 becomes 65", "FS3: 3 becomes 2"])


class Plant(ExampleTest):
    settings = {"time": 5}

    def start_motor(self):
        self.shell("qkrm-rack set 200 on")
        self.expect("qkrm-rack get 300", ["on"])
        self.shell("qkrm-rack set 200 off")

    def tune(self):
        for name in random.sample(SETTINGS, random.randrange(3)):
            self.values[name] = random.randrange(10, 90)
            self.shell(f"qkrm-ladder write {name}={self.values[name]}")
        current = 4 + 0.16 * self.values["FS20"]
        wait_for(
            lambda: abs(float(self.shell("qkrm-rack get 100").split()[0]) - current) < 0.02,
            f"{current} mA at the valve",
        )

    def commands_during(self, work):
        """What valve and motor are told meanwhile. Every scan tells them."""
        with tempfile.NamedTemporaryFile() as output:
            trace = self.background("qkrm-rack trace", output)

            def await_scans():
                end = pathlib.Path(output.name).stat().st_size + 2000
                wait_for(lambda: pathlib.Path(output.name).stat().st_size > end, "scans")

            await_scans()
            work()
            await_scans()
            trace.terminate()
            trace.wait()
            written = pathlib.Path(output.name).read_text()
        return set(re.findall(r"module (0.[13])  byte  (\d) <- 0x(..)", written))

    def download(self, text, patience=PATIENCE):
        """Answers the exit code and the last line."""
        tool = subprocess.Popen(
            "exec qkrm-ladder download - 2>&1", stdin=subprocess.PIPE, stdout=subprocess.PIPE,
            **self.options(),
        )  # fmt: skip
        try:
            told, _ = tool.communicate(text, patience)
        except subprocess.TimeoutExpired:
            tool.kill()
            told, _ = tool.communicate()
        return tool.returncode, (told.splitlines() or [""])[-1]

    def expect_file(self, text):
        """The module must have taken that file over."""
        before, after = (dict(SETTING.findall(one)) for one in (self.text, text))
        changed = {name: int(value) for name, value in after.items() if before.get(name) != value}
        self.text, self.values = text, self.values | changed

    def assert_as_expected(self):
        self.assertEqual(self.shell("qkrm-ladder project"), self.text)
        rows = [f"{name} = {self.values[name]}" for name in SETTINGS]
        self.assertEqual(self.shell(f"qkrm-ladder read {' '.join(SETTINGS)}").splitlines(), rows)
        self.expect("qkrm-rack get 300", [self.motor])

    def make_slip(self, text, complaint, patience):
        code, last = self.download(text, patience)
        if code < 0:  # killed
            if self.shell("qkrm-ladder project") != self.text:
                self.expect_file(text)
        elif complaint:
            self.assertEqual(code, 1, last)
            self.assertRegex(last, f"^qkrm-ladder: .*{re.escape(complaint)}")
        else:
            self.assertEqual(code, 0, last)
            self.assertRegex(last, "^Module .*, project PLANT: runs$")
            self.expect_file(text)
        self.assert_as_expected()
        return "killed" if code < 0 else "refused" if code else "taken"

    def test_a_slip_leaves_the_plant_as_it_was_or_as_the_file_says(self):
        self.shell("qkrm-ladder download - && qkrm-ladder run", FILE)
        self.text, self.values = FILE, {"LS6": 3, "FS20": 50}
        outcomes = collections.Counter()
        for _ in range(int(os.environ.get("ROUNDS", 6))):
            self.motor = "on"
            self.start_motor()
            self.tune()
            at_rest = self.commands_during(lambda: None)
            right, typed, complaint = random.choice(SLIPS)
            patience = random.choice([PATIENCE, random.uniform(0, 1)])
            with self.subTest(right=right, typed=typed, tuned=self.values, patience=patience):
                valve = self.values["FS20"]
                commands = self.commands_during(
                    lambda: outcomes.update(
                        [self.make_slip(FILE.replace(right, typed, 1), complaint, patience)]
                    )
                )
                if (self.values["FS20"], self.motor) == (valve, "on"):
                    self.assertLessEqual(commands, at_rest)
                self.assertEqual(self.download(FILE)[0], 0)
                self.expect_file(FILE)
                self.assert_as_expected()
        print(f"{self.id()}: {dict(outcomes)}")

    def test_own_memory_that_another_instruction_changes_is_named(self):
        """Anyone may look at what an instruction remembers, and one may stand twice to be enabled twice. A
        copy for another measurement needs its own."""
        program = "LDFF 0; STM 0\n_TOT 0,1,2,3, 1,8,1,4,9; _TOFFr 5,6,2,0,7\n%s\n_END\n"
        for line, named in {
            "_TOT 5,1,2,3, 1,8,1,4,9": "",
            "_TOT 0,1,2,3, 1,8,1,5,9": "FD9 in lines 2 3",
            "MOVFF 9,6; LDM 7; STM 12": "",
            "_TOT 0,1,2,3, 1,10,1,5,9": "FD9 in lines 2 3",
            "_TOFFr 10,11,2,1,7": "bool 7 in lines 2 3",
            "_TONr 10,11,3,0": "LD0 in lines 2 3",
            "_CUPr 10,11,12,3,1,13,14; _CUPr 15,16,17,3,1,18,19": "",  # both count into one number
            "_ADDr 0,1, 3,3,9; STM 7\nSTM 7": "FD9 in lines 2 3; bool 7 in lines 2 3 4",
        }.items():
            with self.subTest(line=line):
                told = self.try_shell("qkrm-ladder download -", program % line).stderr
                self.assertEqual(told.strip().rpartition("changed by another one: ")[2], named)

    def test_the_outputs_of_a_module_have_one_instruction(self):
        """As long as the file tells which module a setting names."""
        valves = "_MAO 0,1, 9,9,9,9, 9,9,9,9, 1\n_MAO 2,1, 9,9,9,9, 9,9,9,9, %s\n_END"
        for settings, number, refused in (
            ("LS1 = 100", 1, True),
            ("LS1 = 100\nLS2 = 100", 2, True),
            ("LS1 = 100\nLS2 = 1100", 2, False),
            ("", 1, True),
            ("", 2, False),  # hosts say which
        ):
            with self.subTest(settings=settings, number=number):
                told = self.try_shell("qkrm-ladder download -", f"project P\n{settings}\n{valves % number}")
                self.assertEqual(f"LS{number} names what the _MAO in line" in told.stderr, refused, told.stderr)
                self.assertEqual(told.returncode, refused)

    def test_a_queue_is_carried_over_and_what_is_dropped_is_told(self):
        queue = """
            project QUEUE
            outputs 30
            LS1 = 1        # values only
            LS2 = 3        # its capacity
            LS4 = 100      # the first FD of its storage
            tag HORN 305
            LDFF 0; STM 0
            LDPEM 10300; STM 6
            LDPEM 10301; STM 7
            _FIFO 0,1, 0,1,2,3,4, 0,1, 20,21,22,23,24,25, 6,2,7,3,8,4, 0
            MOVFF 100,10
            LDM 10300; ORM 10301; STM 10304  # both buttons, as the last scan has seen them
            LDM 10302; STM 9
            _END"""
        self.shell("qkrm-ladder download - && qkrm-ladder run", queue)

        def pulse(button, first):
            for value in 1, 0:
                self.shell(f"qkrm-ladder write {button}={value}")
                self.expect("qkrm-ladder read B10304", [f"B10304 = {value}"])
            self.expect("qkrm-ladder read FS10", [f"FS10 = {first}"])

        for value in 33, 44, 55:
            self.shell(f"qkrm-ladder write FS0={value}")
            pulse("B10300", 33)
        self.shell("qkrm-ladder write B10302=1")
        self.assertEqual(len(self.shell("qkrm-ladder download -", queue).splitlines()), 1)
        for value in 44, 55:
            pulse("B10301", value)
        told = self.shell("qkrm-ladder download -", queue.replace("LDM 10302; ", "").replace("tag", "#"))
        self.assertIn("values are lost: B10302=1\n", told)
        self.assertIn("so they are off: 305\n", told)

    def test_an_older_version_tells_which_changed_settings_it_takes(self):
        """LS2 has its line's value, and LS3, which has no line, is there again with the next version. A bool
        that is on goes off, also if its line has put it on."""
        older = "project P\nFS4 = 2\ntag LIMIT FS4\n_END\n"
        newer = older + "LS1 = 5000\nLS2 = 7\ntag SPEED LS3\nB10300 = 1\nB10301 = 0\nB10302 = 1\n"
        self.shell("qkrm-ladder download -", newer)
        self.shell("qkrm-ladder write LS1=9000 LS3=5 B10300=0 FS4=3")
        told = self.shell("qkrm-ladder download -", older).splitlines()
        self.assertEqual(len(told), 2)
        self.assertIn("their values are lost: LS1=9000 B10300=0 B10302=1", told[0])
        self.assertEqual(len(self.shell("qkrm-ladder download -", newer).splitlines()), 1)
        rows = ["LS1 = 5000", "LS2 = 7", "LS3 = 5", "B10300 = 1", "FS4 = 3"]
        self.assertEqual(self.shell("qkrm-ladder read LS1 LS2 LS3 B10300 FS4").splitlines(), rows)

    def test_the_next_version_is_that_of_what_another_host_has_downloaded_meanwhile(self):
        self.shell("qkrm-ladder download -", FILE)
        other = wire.Tool(self.module)
        groups = wire.numbers(1, 20, 1, 30)
        tuned = wire.numbers(1, 20) + struct.pack("<f", 75)
        for request in (
            (wire.SESSION, wire.counted(b"PLANT") + groups),
            wire.command(wire.FLOATS, tuned),
        ):
            self.assertEqual(other.ask(request)[0], wire.DONE)
        end = threading.Timer(1, other.ask, [wire.commit(7)])
        end.start()
        told = self.shell("qkrm-ladder download -", FILE.replace("LS6 = 3 ", "LS6 = 4 "))
        end.join()
        other.close()
        self.assertNotIn("FS20", told)
        self.assertEqual(self.shell("qkrm-ladder read FS20 LS6"), "FS20 = 75\nLS6 = 4\n")


class WaitingDownload(ExampleTest):
    """At normal speed, as the module takes a download of its blocks for ended after two minutes."""

    def test_it_is_not_called_done(self):
        self.shell("qkrm-ladder download -", FILE)
        self.shell("qkrm-blocks download -", "device PLANT 7")
        self.shell("qkrm-blocks write 1200.RES_STATUS=2")  # the blocks are being downloaded
        result = self.try_shell("qkrm-ladder download -", FILE.replace("FS20 = 50", "FS20 = 5"))
        self.assertEqual(result.returncode, 1, result.stderr)
        self.assertIn("goes on as before, and takes this over by itself", result.stderr)
        self.assertEqual(self.shell("qkrm-ladder read FS20"), "FS20 = 50\n")
        self.shell("qkrm-blocks write 1200.RES_STATUS=0")
        self.expect("qkrm-ladder read FS20", ["FS20 = 5"])


if __name__ == "__main__":
    unittest.main()
