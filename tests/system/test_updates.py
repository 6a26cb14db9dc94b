"""A module and a pair get a later build by docs/updating.md, and go back.

The builds are the release and the two later ones that ./test makes beside it: qkrm_next lays out
alike what is kept, qkrm_other does not.
"""

import os
import pathlib
import re
import shutil
import signal
import subprocess
import tempfile
import unittest

from examples import PROJECT, ExampleTest, dialogue, section
from module import ModuleTest, wait_for
from pair import ACTIVE, PairTest, history, shows

RELEASE = pathlib.Path(PROJECT, "build/release")
WARM, COLD = "warm start", "cold start: what was kept is of another program"


def examples(heading):
    """The indented blocks of a section of the page, each as its commands with what they print."""
    text = section("docs/updating.md", heading)
    return [dialogue(block) for block in re.findall(r"(?m)(?:^    .*\n)+", text)]


class Updates(ExampleTest):
    """A folder in which the program is built, and a person's shell there."""

    def set_up_shell(self):
        self.folder = tempfile.mkdtemp(prefix="qkrm-test-")
        self.addCleanup(shutil.rmtree, self.folder)
        self.program = f"{self.folder}/build/release/labeling/qkrm"
        os.makedirs(os.path.dirname(self.program))
        os.symlink(RELEASE / "bin", f"{self.folder}/build/release/bin")
        os.symlink(f"{PROJECT}/examples", f"{self.folder}/examples")
        self.build("qkrm")

        own = {name: value for name, value in os.environ.items() if not name.startswith("QKRM")}
        own["PATH"] = f"{self.folder}/build/release/bin:{own['PATH']}"
        self.typed = pathlib.Path(self.folder, "typed")
        with self.typed.open("w") as output:
            self.person = subprocess.Popen(
                "bash", cwd=self.folder, env=own, text=True, start_new_session=True,
                stdin=subprocess.PIPE, stdout=output, stderr=output,
            )  # fmt: skip
        self.addCleanup(self.person.wait)
        self.addCleanup(self.person.stdin.close)
        self.addCleanup(os.killpg, self.person.pid, signal.SIGKILL)

    def build(self, name):
        made = RELEASE / "labeling" / name
        self.assertTrue(made.exists(), f"{made} is missing: ./test builds it")
        shutil.copy(made, f"{self.program}.new")
        os.replace(f"{self.program}.new", self.program)

    def type(self, commands, places):
        """Types them into the shell, and waits for what each must print."""
        for name in ("trial", "saved"):
            places = places | {f"/tmp/{name}": f"{self.folder}/{name}"}

        def here(text):
            return re.sub("|".join(map(re.escape, places)), lambda m: places[m[0]], text)

        for line, rows in commands:
            before = len(self.typed.read_text())
            print(here(line), file=self.person.stdin)
            if not rows:
                print("echo done", file=self.person.stdin)
            self.person.stdin.flush()
            wanted = re.escape(here("\n".join(rows or ["done"]))).replace(re.escape("..."), ".*")
            try:
                wait_for(
                    lambda: re.search(wanted, self.typed.read_text()[before:], re.DOTALL),
                    "its output",
                )
            except AssertionError:
                self.fail(f"{here(line)} printed {self.typed.read_text()[before:]}, not {rows}")

    def try_new_program(self, module, start):
        """Answers when the memory for the change is ready, in which no controller has worked."""
        trial, download, leave = examples("Trying the new program")
        trial = [(line, [row.replace(WARM, start) for row in rows]) for line, rows in trial]
        download += [("until qkrm-blocks read LIC.MODE_BLK.ACTUAL | grep Man; do :; done", ["...Man"])]
        self.type(trial + (download if start == COLD else []) + leave, {"/tmp/plant": module.state})


class OneModule(Updates):
    def setUp(self):
        ModuleTest.setUp(self)
        self.places = {"127.0.0.1": self.module.address}
        self.set_up_shell()
        self.module.program = self.program
        self.plant = {"/tmp/plant": self.module.state}
        self.shell("qkrm-rack furnish")
        self.module.power_on()
        self.shell("qkrm-blocks download examples/level.blocks")
        self.shell("qkrm-ladder download examples/motor.ladder; qkrm-ladder run")
        self.shell("qkrm-blocks write LIC.SP.VALUE=55")

    def change(self, build, start):
        """By the page."""
        self.build(build)
        self.try_new_program(self.module, start)
        self.module.stop()
        self.type(examples("One module")[0][: 2 if start == COLD else 1], self.plant)
        self.assertIn(WARM, self.module.power_on())

    def go_back(self, commands, program):
        self.module.stop()
        self.type(commands, self.plant)
        self.module.program = program
        self.assertIn(WARM, self.module.power_on())

    def runs_with(self, setpoint):
        self.expect("qkrm-blocks read LIC.SP.VALUE", [f"LIC.SP.VALUE = {setpoint}"])
        self.expect("qkrm-blocks read LV.MODE_BLK.ACTUAL", ["LV.MODE_BLK.ACTUAL = Cas"])
        self.expect("qkrm-ladder show", ["...runs", "...MOTOR", "..."])

    def test_module_goes_on_warm_or_with_what_was_made_ready_and_back(self):
        self.type(examples("Updating a module")[0], {})
        self.change("qkrm_next", WARM)
        self.runs_with(setpoint=55)

        read, write = examples("What the files do not have")
        for line, rows in read:
            self.expect(line, rows)
        shutil.rmtree(f"{self.folder}/saved")
        self.change("qkrm_other", COLD)
        self.runs_with(setpoint=60)
        self.shell(f"{write[0][0]}; {write[1][0]}")
        self.runs_with(setpoint=55)

        self.module.power_off()
        self.module.program = f"{self.folder}/old"
        self.assertIn("This program reads   nvram.~1~", self.module.power_on())
        self.go_back(examples("Going back")[0], self.module.program)
        self.addCleanup(shutil.rmtree, f"{self.module.state}.new")
        self.runs_with(setpoint=55)

    def test_memory_given_to_a_module_that_still_runs_costs_it_nothing(self):
        self.type(examples("Trying the new program")[0][:1], self.plant)
        self.type(examples("One module")[0][1:], self.plant)
        self.shell("qkrm-blocks write LIC.SP.VALUE=56")
        self.go_back([("mv /tmp/plant/nvram.~1~ /tmp/plant/nvram", [])], self.program)
        self.runs_with(setpoint=56)

    def test_memory_put_aside_by_a_cold_start_is_told_with_its_build(self):
        build = self.shell(f"{self.program} --version").removeprefix("qkrm ").strip()
        self.module.power_off()
        self.module.program = str(RELEASE / "labeling/qkrm_other")
        said = self.module.power_on()
        self.assertRegex(said, f"{COLD}.*\nWhat was kept +nvram.1, .* by {re.escape(build)}\n")
        self.go_back(examples("Going back")[1], self.program)
        self.runs_with(setpoint=55)

    def test_restored_copy_beside_its_original(self):
        self.module.stop()
        self.type(examples("One module")[0][:1], self.plant)
        self.module.power_on()
        copy = self.another_module(hse_group=self.module.settings["hse_group"], serial_number=7)
        self.shell(f"cp -a {self.folder}/saved/. {copy.state}")
        copy.program = self.program
        self.assertIn(WARM, copy.power_on())
        self.places["127.0.0.2"] = copy.address
        self.follow(section("docs/updating.md", "Saving and restoring a configuration"))
        self.expect(f"qkrm-blocks --module={copy.address} show | head -1", ["...no tag"])
        # It may have heard its copy, and then bears a mark.
        self.expect("qkrm-blocks show | head -1", ["...TANK, index 7, operational..."])


class Pair(Updates, PairTest):
    def setUp(self):
        PairTest.setUp(self)
        self.set_up_shell()
        self.first.program = self.second.program = self.program
        self.start_alone()
        self.shell("qkrm-blocks download examples/level.blocks; qkrm-blocks write LIC.SP.VALUE=55")
        self.join(self.second)

    def restart(self, module):
        module.power_off()
        module.start()

    def test_programs_that_make_a_pair_change_one_after_the_other(self):
        self.build("qkrm_next")
        self.restart(self.second)
        self.synchronised(active=self.first)
        self.expect(examples("A pair")[0][0][0], [])
        self.synchronised(active=self.second)
        self.restart(self.first)
        self.synchronised(active=self.second)
        self.expect("qkrm-blocks read LIC.SP.VALUE", ["LIC.SP.VALUE = 55"])
        self.assertNotIn("Falls of the fail line", self.shell("qkrm-rack show"))

    def test_another_program_takes_over_with_what_was_made_ready(self):
        self.build("qkrm_other")
        self.try_new_program(self.second, COLD)
        self.restart(self.second)
        shows(self.second, "no role yet", "Not defined")
        self.second.power_off()
        self.type(examples("A pair")[1], {"/tmp/pair/2": self.second.state})
        self.second.start()
        shows(self.second, "no role yet", "Not defined")
        self.assertEqual(history(self.first)[-1][0], ACTIVE)
        self.first.power_off()
        shows(self.second, ACTIVE, "Stand Alone")
        self.join(self.first)
        self.expect("qkrm-blocks read LIC.SP.VALUE", ["LIC.SP.VALUE = 60"])


if __name__ == "__main__":
    unittest.main()
