"""Values by name, and the 1131 block between a ladder program and a host of the function blocks."""

import pathlib
import re
import struct
import subprocess
import tempfile
import time
import unittest

from examples import ExampleTest, GuideTest, section
from hse_peer import BLOCK_VFD, HseTest
from relay import Relay, is_write
from test_broken_downloads import RES_STATUS

ACTION, INSTANTIATE, LADDER_BLOCK = 1100, 1, 0x00020695

PROJECT = """
project TAGGED
inputs 20
block tag LOGIC
block DI B5 B6
block AO LS1
block MAI FD16 B100
block MDO B200
tag START 200
tag PRESET LS0
tag ELAPSED LD0
tag DONE B1
tag LAST_OF_SIXTEEN_ FD31
tag LOST B6
LS0 = 300
LS1 = 7
LDC 200; STM 0
_TONr 0,1,0,0
LDM 5; STM 263
_END
"""


class Guide(GuideTest):
    def test_values_pass_between_ladder_and_blocks_also_after_a_power_loss(self):
        early = self.try_shell("qkrm-blocks download examples/joined.blocks")
        self.assertIn("gives the 1131 block 0 FFB_AO", early.stderr)
        self.follow(section("docs/ladder.md", "The 1131 block"))
        self.module.power_off()
        self.module.power_on()
        self.shell("qkrm-ladder write LEVEL=12")
        self.expect("qkrm-blocks read LIC.IN", ["LIC.IN = Good 12"])
        self.assertIn("link LIC.OUT LOGIC.FFB_AI_1\n", self.shell("qkrm-blocks show"))
        project = self.shell("qkrm-ladder project").replace("block AO", "block AO FS9\nblock AO", 1)
        download = "qkrm-ladder --replace=JOINED download -"
        told = self.try_shell(download, project).stderr
        self.assertIn(": FFB_AO_1 is now FFB_AO_2, FFB_AO_2 is now FFB_AO_3\n", told)
        self.assertIn("link LOGIC.FFB_AO_2 LIC.IN\n", self.shell("qkrm-blocks show"))
        told = self.try_shell(download, project.replace("FS9", "FS8")).stderr
        self.assertRegex(told, r"\A.* carry other data now: FFB_AO_1\n\Z")
        told = self.try_shell(download, project.replace("block AO FS80 B80", "")).stderr
        self.assertIn("with their links: FFB_AO_2\n", told)
        self.expect("qkrm-blocks read LIC.IN", ["LIC.IN = Bad..."])


class Tags(ExampleTest, HseTest):
    def make_block(self):
        self.host.assign().accepted()
        self.host.connect(BLOCK_VFD)
        self.host.write(ACTION, struct.pack(">BIH", INSTANTIATE, LADDER_BLOCK, 0)).accepted()

    def test_two_tools_read_write_and_watch(self):
        self.assertIn("no 1131 block", self.try_shell("qkrm-ladder download -", PROJECT).stderr)
        self.assertIn("needs a 1131 block", self.try_shell("qkrm-ladder read DONE").stderr)
        self.make_block()
        self.shell("qkrm-ladder download - && qkrm-ladder run", PROJECT)
        watcher = self.background("qkrm-ladder watch ELAPSED", subprocess.PIPE)
        self.addCleanup(watcher.stdout.close)
        self.assertEqual(watcher.stdout.readline(), "ELAPSED = 0\n")

        self.shell("qkrm-rack set 200 on && qkrm-ladder write PRESET=1 LAST_OF_SIXTEEN_=-2.5")
        self.expect(
            "qkrm-ladder read START DONE LS0 LAST_OF_SIXTEEN_",
            ["START = 1", "DONE = 1", "LS0 = 1", "LAST_OF_SIXTEEN_ = -2.5"],
        )
        self.assertIn("DONE: ", self.try_shell("qkrm-ladder write PRESET=5 DONE=2").stderr)
        self.assertEqual(self.shell("qkrm-ladder read PRESET"), "PRESET = 1\n")
        for command in "read LD0", "write LD0=5":
            told = self.try_shell(f"qkrm-ladder {command}").stderr
            self.assertIn('"tag NAME LD0" in the project gives one', told)

        self.shell("qkrm-ladder download -", PROJECT.replace("ELAPSED LD0", "ELAPSED LS1"))
        self.assertIn("ELAPSED = 7\n", watcher.stdout, "the name is asked for again")

    def test_a_datum_of_the_block_keeps_its_name(self):
        """Another version is refused, while the ladder runs and while it stands, unless it is meant. What
        the refusal advises goes through."""
        lines = ["block DO B10240\n", "block DO B10241\n", "block AI FS3\n"]
        project = "project P\nB10240 = 1\nB10241 = 1\nB10299 = 1\n" + "".join(lines) + "_END\n"
        first, last, only = lines
        before = project.replace(first, "block DO B10242\n" + first)
        self.shell("qkrm-ladder download -", before)
        self.shell("qkrm-ladder download - && qkrm-ladder run", project)  # there is no block yet
        file = "device P 7\nblock LOGIC 1131 at 0\n  MODE_BLK.TARGET = Auto\n"
        self.shell("qkrm-blocks download -", file)
        values = "qkrm-blocks read LOGIC.FFB_DO_1 LOGIC.FFB_DO_2"
        self.expect(values, ["... = Good 1", "... = Good 1"])
        for state in "run", "stop":
            self.shell(f"qkrm-ladder {state}")
            for old, new, lost in (
                (first, "block DO B10242\n" + first, "FFB_DO_1 of the 1131 block would be B10242, no longer B10240"),
                (first, "", "FFB_DO_1 of the 1131 block would be B10241, no longer B10240"),
                (last, "", "FFB_DO_2 of the 1131 block would be gone"),
                (only, "block AI FS4\n", "FFB_AI_1 of the 1131 block would be FS4, no longer FS3"),
                (only, "", "FFB_AI_1 of the 1131 block would be gone"),
            ):
                with self.subTest(state=state, old=old, new=new):
                    refused = self.try_shell("qkrm-ladder download -", project.replace(old, new))
                    self.assertEqual(refused.returncode, 1)
                    self.assertIn(lost, refused.stderr)
                    self.assertIn('say "--replace=P" before', refused.stderr)
        gone = project.replace(first, "block DO B10240 B10299\n").replace(last, last + "block DO B10242\n")
        self.shell("qkrm-ladder download - && qkrm-ladder run", gone)
        self.expect(values, ["... = Bad(0x00) 1", "... = Good 1"])
        told = self.try_shell("qkrm-ladder --replace=P download -", before)
        self.assertEqual((told.returncode, "FFB_DO_1 is now FFB_DO_2" in told.stderr), (0, True))
        self.shell("qkrm-ladder stop")
        told = self.try_shell("qkrm-ladder download -", project.replace("project P", "project Q"))
        self.assertEqual(told.returncode, 0, told.stderr)
        told = self.try_shell("qkrm-ladder download -", "project R\n_END")
        self.assertIn('no "block" line, so the motors and valves that the 1131 block drives stay', told.stderr)

    def test_an_interlock_holds_while_the_block_gets_an_input(self):
        """The ladder holds the valve closed, by links from outputs that get other indexes."""
        project = "project P\nblock DO B10240\nblock AO FS0\nB10240 = 1\n_END"
        plant = """
            device P 7
            macrocycle 200
            block RACK HC
              IO_TYPE_R0 = 8AI 4AO 16DI 16DO
              MODE_BLK.TARGET = Auto
            block LOGIC 1131 at 0
              MODE_BLK.TARGET = Auto
            block LT AI at 5
              CHANNEL = 1
              XD_SCALE = 20 4 1211 2
              L_TYPE = 1
              MODE_BLK.TARGET = Auto
            block LIC PID at 30
              CONTROL_OPTS = 0x0080  # follows TRK_VAL while TRK_IN_D is on
              RESET = 5
              SP.VALUE = 90
              MODE_BLK.TARGET = Auto
            block LV AO at 50
              XD_SCALE = 20 4 1211 2
              CHANNEL = 100
              MODE_BLK.TARGET = Cas+Auto
            link LOGIC.FFB_DO_1 LIC.TRK_IN_D
            link LOGIC.FFB_AO_1 LIC.TRK_VAL
            link LT.OUT LIC.IN
            link LIC.OUT LV.CAS_IN
            link LV.BKCAL_OUT LIC.BKCAL_IN"""
        self.shell("qkrm-ladder download - && qkrm-ladder run", project)
        self.shell("qkrm-blocks download -", plant)
        self.await_steady("qkrm-rack get 100", 4, 0.1)
        with tempfile.NamedTemporaryFile() as output:
            trace = self.background("qkrm-rack trace", output)
            project = project.replace("block DO", "block DI B5\nblock DO")
            told = self.try_shell("qkrm-ladder download -", project).stderr
            self.assertRegex(told, r"\A.* subscribe to these again, .*: FFB_DO_1, FFB_AO_1\n\Z")
            time.sleep(1)
            self.assertEqual(self.shell("qkrm-blocks download -", plant).count("\n"), 1, "no change")
            self.expect("qkrm-blocks read LIC.MODE_BLK.ACTUAL", ["LIC.MODE_BLK.ACTUAL = LO"])
            trace.terminate()
            trace.wait()
            written = pathlib.Path(output.name).read_text()
        self.assertLessEqual(len(set(re.findall(r"module 0.1  byte  . <- 0x..", written))), 2)

    def test_a_download_links_no_output_that_the_ladder_has_just_exchanged(self):
        """It knows the links of before, and holds the ladder's downloads back from then on: a second
        one has to wait."""
        lines, rest = "block AO FS0\nblock AO FS1\n", "FS0 = 10\nFS1 = 20\n_END"
        file = """
            device P 7
            macrocycle 200
            block LOGIC 1131 at 0
              MODE_BLK.TARGET = Auto
            block A ADT at 20
              MODE_BLK.TARGET = Auto
            link LOGIC.FFB_AO_1 A.IN_1
            link LOGIC.FFB_AO_2 A.IN_2"""
        self.shell("qkrm-ladder download - && qkrm-ladder run", lines + rest)
        self.shell("qkrm-blocks download -", file)
        values = "qkrm-blocks read A.OUT_1 A.OUT_2"
        self.expect(values, ["... = Good 10", "... = Good 20"])
        exchanged = "block AO FS1\nblock AO FS0\n"
        projects = [lines + rest, exchanged + rest]

        def passes(datagram, to_module):
            if is_write(datagram) and datagram[12:16] == RES_STATUS and projects:
                self.try_shell("timeout -s KILL 3 qkrm-ladder --replace=- download -", projects.pop())
            return True

        command = f"qkrm-blocks --module={Relay(self, passes=passes).address} download -"
        said = self.try_shell(command, file.replace("FFB_AO_1", "FFB_AO_2")).stdout
        self.assertEqual(said.count("other block lines: the download begins anew\n"), 1)
        self.expect(values, ["... = Good 10", "... = Good 10"])

    def test_a_download_of_blocks_ends_though_the_ladder_takes_a_published_value_away(self):
        """What carried the value is left to the blocks' next download, and all that it changes."""
        lines, rest = ["block AO FS0\n", "block AO FS1\n"], "_END"
        file = "device P 7\nmacrocycle 200\nblock LOGIC 1131 at 0\n  MODE_BLK.TARGET = Auto\n"
        self.shell("qkrm-ladder download -", "".join(lines) + rest)
        self.shell("qkrm-blocks download -", file + "publish LOGIC.FFB_AO_1\n")
        told = self.try_shell("qkrm-ladder --replace=- download -", lines[1] + rest).stderr
        self.assertIn("with their links: FFB_AO_1", told)
        projects = ["".join(lines) + rest]

        def passes(datagram, to_module):
            if is_write(datagram) and datagram[12:16] == RES_STATUS and projects:
                self.try_shell("qkrm-ladder --replace=- download -", projects.pop())
            return True

        relay = Relay(self, passes=passes)
        result = self.try_shell(f"qkrm-blocks --module={relay.address} download -", file)
        self.assertEqual((result.returncode, projects), (0, []), result.stderr)

    def test_mistakes_are_explained(self):
        for line, reason in {
            "tag LS5 LD0": "no name of a tag",
            "tag A LD12288": "no datum",
            "tag A B1\ntag A B2": "line 2: there is a tag A already",
            "block AI B1": "AI takes an LS",
            "block MAO FS12280": "pass the end",
            "block AI FS9 B9\nblock AI FS9 B8": "line 2: the 1131 block writes FS9 already",
            "block AI FS9 B9\nblock DI B8 B9": "the 1131 block writes B9 already",
            "block DO B1\n" * 257: "line 257: the 1131 block has no room",
        }.items():
            self.assertIn(reason, self.try_shell("qkrm-ladder download -", line + "\n_END").stderr)


if __name__ == "__main__":
    unittest.main()
