"""What a new user reads, types and gets wrong."""

import os
import pathlib
import random
import re
import shlex
import sys
import textwrap
import unittest

from examples import PROJECT, TOOLS, ExampleTest, GuideTest
from manager import MIB
from module import PROGRAM

MOTOR = "qkrm-ladder download examples/motor.ladder"


def read(guide):
    return pathlib.Path(PROJECT, f"docs/{guide}.md").read_text()


class Reader(GuideTest):
    def test_opens_the_guides_in_any_order(self):
        """None may need what another one has set up, or suffer from it."""
        self.second_module()
        own = pathlib.Path(self.module.state, "horn.ladder")
        program = re.search(r"(?ms)^    project .*?_END\n", read("ladder"))[0]
        own.write_text(textwrap.dedent(program))
        self.places |= {
            "STATE/": f"{self.module.state}/",
            "horn.ladder": str(own),
            "build/release/QKRM-MIB.txt": shlex.quote(MIB),
        }
        guides = ["blocks", "files", "hse", "ladder", "modbus", "rack", "snmp"]
        random.shuffle(guides)
        print(*guides, file=sys.stderr, flush=True)
        for guide in guides:
            self.follow(read(guide).split("## Remote I/O")[0])  # which wants a module of its own


class FirstHour(ExampleTest):
    def test_motor_counts_its_starts_and_never_starts_by_itself(self):
        def start():
            self.shell("qkrm-rack set 200 on")
            self.expect("qkrm-rack get 300", ["on"])
            self.shell("qkrm-rack set 200 off")

        self.shell(f"qkrm-rack set 201 on; {MOTOR}; qkrm-ladder run")
        for _ in range(2):
            start()
            self.shell("qkrm-rack set 201 off")  # STOP is pressed, or its wire breaks
            self.expect("qkrm-rack get 300", ["off"])
            self.shell("qkrm-rack set 201 on")
        self.assertEqual(self.shell("qkrm-rack get 302"), "off\n")
        start()
        self.expect("qkrm-rack get 302", ["on"])
        self.module.power_off()
        self.module.power_on()
        self.expect("qkrm-rack get 302", ["on"])  # the program scans again
        self.assertEqual(self.shell("qkrm-rack get 300"), "off\n")

    def test_help_examples(self):
        self.follow(self.shell("qkrm-rack --help"))
        help = self.shell("qkrm-ladder --help")
        project = textwrap.dedent(re.search(r"(?ms)^  project .*^  _END\n", help)[0])
        self.shell("qkrm-ladder download -; qkrm-ladder run", project)
        self.follow(help)

    def test_help_and_version_come_at_once(self):
        programs = [PROGRAM, f"{PROJECT}/run", f"{PROJECT}/test"]
        programs += [os.path.join(TOOLS, tool) for tool in os.listdir(TOOLS)]
        for program in programs:
            self.assertRegex(self.shell(f"{program} --version"), r"\A.*QKRM \d.*\n\Z")
            self.assertIn("Usage:", self.shell(f"{program} -h"))
            self.assertEqual(self.shell(f"{program} -h"), self.shell(f"{program} --help"))
        self.assertIn("Usage:", self.shell("qkrm-ladder download --help"))

    def test_mistakes_on_the_command_line(self):
        self.shell(f"{MOTOR}; qkrm-ladder run")
        for line, answer in {
            "qkrm-ladder download examples/level.ladder": 'say "--replace=MOTOR"',
            "qkrm-ladder --replace=LEVEL download examples/epid.ladder": "has the project MOTOR, not LEVEL",
            "qkrm-ladder --module 127.0.0.2 show": "qkrm-ladder --module=ADDRESS COMMAND",
            "qkrm-ladder show --module=127.0.0.2": "qkrm-ladder --module=ADDRESS COMMAND",
            "qkrm-rack --rack= show": "qkrm-rack --rack=FILE COMMAND",
            "qkrm-rack --rak=x show": "no option --rak",
            "QKRM_INTERFACE=127.0.0.2 qkrm-blocks show": "write it QKRM_INTERFACE_A",
            "qkrm-ladder download examples": "examples: Is a directory",
            "qkrm-ladder project >/dev/full": "No space left",
            "qkrm-rack show >/dev/full": "No space left",
            "qkrm-rack watch >/dev/full": "No space left",
        }.items():
            result = self.try_shell(line)
            self.assertEqual(result.returncode, 1, line)
            self.assertRegex(result.stderr, rf"\A.*{re.escape(answer)}.*\n\Z")

    def warnings(self, groups, command="qkrm-ladder download -"):
        result = self.try_shell(command, f"{groups}\nLDFF 0\n_END\n")
        self.assertEqual(result.returncode, 0, result.stderr)
        return result.stderr

    def test_points_that_the_rack_lacks_are_told(self):
        self.shell("qkrm-rack plug 1.1 8DI4DO")
        for groups, warning in {
            "inputs 30": "line 1: group 30 is a group of outputs on the 16DO module in slot 0.3",
            "outputs 20": "group 20 is a group of inputs",
            "inputs 100": "slot 1.0, which is empty",
            "inputs 0": "no group of digital points on the 8AI module",
            "tag LOST 310": "the project uses channel 310: name its group 31",
            "inputs 110\noutputs 111\nLDC 1100; STC 1115": "line 3: the module in slot 1.1 has no",
        }.items():
            self.assertIn(warning, self.warnings(groups))

    def test_the_module_tells_of_its_rack(self):
        afar = f"QKRM_INTERFACE_A=127.0.0.9 qkrm-ladder --module={self.module.address}"
        for command in ("download -", "run", "show >/dev/null"):
            told = self.warnings("inputs 20 30 100", f"{afar} {command}")
            self.assertRegex(told, r"\A.*group 30 is a group of outputs.*\n.*group 100 .*empty\n\Z")

    def test_help_fits_a_terminal(self):
        programs = (PROGRAM, f"{PROJECT}/run", f"{PROJECT}/test", "qkrm-ladder", "qkrm-rack")
        for command in [f"{program} --help" for program in programs] + ["qkrm-ladder instructions"]:
            lines = self.shell(command).splitlines()
            self.assertEqual([line for line in lines if len(line) > 80], [], command)

    def test_dropped_outputs_are_told(self):
        self.assertEqual(self.warnings("inputs 20\noutputs 30\noutputs 31"), "")
        self.assertRegex(self.warnings("inputs 20"), "drops output group 30.*\n.*group 31")
        self.assertEqual(self.warnings(""), "")


if __name__ == "__main__":
    unittest.main()
