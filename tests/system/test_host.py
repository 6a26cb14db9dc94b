"""The command-line host: what a person without a configuration tool does with a module."""

import os
import subprocess
import unittest

from module import PATIENCE, ModuleTest, wait_for

HOST = os.environ["LADDER_TOOL"]
TIMER = """
project DEMO
LS0 = 0500     # preset, ms
FS1 = 2.5
LDFF 0
STM 10240
_TONr 10240,10241,0,0
_END
"""


class Host(ModuleTest):
    def setUp(self):
        super().setUp()
        self.module.power_on()

    def run_host(self, *arguments, text=""):
        return subprocess.run(
            [HOST, f"--module={self.module.address}", *arguments],
            input=text, capture_output=True, text=True, timeout=PATIENCE,
        )  # fmt: skip

    def host(self, *arguments, text=""):
        result = self.run_host(*arguments, text=text)
        self.assertEqual((result.returncode, result.stderr), (0, ""))
        return result.stdout

    def refused(self, *arguments, text=""):
        result = self.run_host(*arguments, text=text)
        self.assertEqual(result.returncode, 1)
        return result.stderr

    def test_module_is_found(self):
        wait_for(lambda: self.module.address in self.host("find"), "the module's answer")

    def test_project_lives_in_the_module(self):
        self.host("download", "-", text="\ufeff" + TIMER)  # some editors begin a file so
        self.assertRegex(self.host("show"), r"stopped\nProject +DEMO\n")
        self.assertEqual(self.host("read", "B10240"), "B10240 = 0\n")
        self.host("run")
        wait_for(lambda: self.host("read", "B10241") == "B10241 = 1\n", "the timer")

        self.module.power_off()
        self.module.power_on()
        self.assertRegex(self.host("show"), r"runs\nProject +DEMO\n")
        self.assertEqual(self.host("project"), TIMER)
        self.assertEqual(self.host("read", "LS0", "FS1"), "LS0 = 500\nFS1 = 2.5\n")

    def test_values_change_while_the_program_goes_on(self):
        self.host("download", "-", text=TIMER)
        self.host("run")
        wait_for(lambda: self.host("read", "B10241") == "B10241 = 1\n", "the timer")
        self.host("write", "LS0=3600000", "FS0=-2.2", "FS1=3e5", "LS1=0800")
        self.assertEqual(self.host("read", "LS0", "LS1"), "LS0 = 3600000\nLS1 = 800\n")
        self.assertEqual(self.host("read", "FS0", "FS1"), "FS0 = -2.2\nFS1 = 300000\n")
        self.assertEqual(self.host("read", "B10240"), "B10240 = 1\n", "it goes on")

    def test_modes(self):
        for mode in ("freeze-inputs", "freeze-outputs", "save", "force"):
            self.host("mode", mode, "on")
            self.assertIn(f"{mode} on", self.host("show"))
            self.host("mode", mode, "off")
            self.assertIn(f"{mode} off", self.host("show"))

    def test_mistakes_are_explained(self):
        for text, reason in {
            "\nLXX 0": "line 2: there is no instruction LXX",
            "LS0 = many": "line 1: ",
            "LS12288 = 1": "line 1: ",
            "inputs 0 70000": "line 1: ",
            "LDFF 0\nSTM 50000\n_END": "line 2: an operand",
            "inputs 0\nLDC 3\nSTC 105\n_END": "group 10 ",
            "LDFF 0": "no end",
            "inputs 20\noutputs 20": "line 2: group 20 cannot be both",
            "outputs 31\n_END": "line 1: group 31 is a module's second",
            "inputs 20\nLDFF 0\nSTC 200\n_END": "line 3: STC sets an output",
            "LDFF 0\n_END\nSTM 0": "line 3: this never runs",
        }.items():
            self.assertIn(reason, self.refused("download", "-", text=text))
        self.assertIn("no program", self.refused("run"))
        self.assertIn("no project", self.refused("write", "LS0=1"))
        self.assertIn("does not use LS7", self.refused("read", "LS7"))
        self.host("download", "-", text="MOVFF 0,21\n_END")
        self.assertEqual(self.host("read", "FS21"), "FS21 = 0\n")
        self.module.power_off()
        self.assertIn("no module answers", self.refused("show"))


if __name__ == "__main__":
    unittest.main()
