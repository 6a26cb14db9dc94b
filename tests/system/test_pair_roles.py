"""Two real modules find their roles over the cable, and keep them."""

import os
import random
import re
import shlex
import signal
import subprocess
import time
import unittest

from examples import PROJECT, TOOLS
from module import PATIENCE, PROGRAM, wait_for
from pair import ACTIVE, STANDBY, PairTest, has_shown, history, shows


class Roles(PairTest):
    speed = 3  # a newcomer is incomplete for 13 s, which must do for a busy machine

    def test_newcomer_is_standby_and_never_acts_while_it_is_incomplete(self):
        self.second.power_on()
        self.first.start()
        shows(self.first, STANDBY, "Synchronizing")
        self.second.power_off()
        shows(self.first, STANDBY, "Upd. Sec. Fail")
        self.assertIn("this module is not the ACTIVE, start the other one", self.shell("qkrm-ladder show"))
        self.assertNotIn("has the bus", self.shell("qkrm-rack show"))
        self.second.power_on()
        self.assertIn("Controller 2: running, has the bus", self.shell("qkrm-rack show"))

    def test_part_of_a_first_copy_never_wins_over_the_plant(self):
        """The newcomer has the blocks, and comes back first."""
        self.start_alone()
        self.shell("qkrm-blocks download -", "device TANK 7\nblock LIC PID at 0\n GAIN = 2\n")
        self.second.start()
        transfer = STANDBY, "Upd. Secondary"
        wait_for(lambda: history(self.second).count(transfer) == 4, "the one after the blocks'")
        self.first.power_off()
        self.second.power_off()
        self.second.power_on()
        self.second.said("cold start: only a part of the partner's plant had arrived")
        self.first.power_on()
        shows(self.first, ACTIVE, "Synchronizing")
        self.expect("qkrm-blocks read LIC.GAIN", ["LIC.GAIN = 2"])

    def test_cable_that_is_connected_late_joins_modules_that_waited_for_it(self):
        self.shell(f"qkrm-cable cut {self.cable}")
        self.first.power_on()
        self.second.start()
        shows(self.second, "no role yet", "Sync Cable Fail")
        shows(self.first, ACTIVE, "Sync Cable Fail")
        self.shell(f"qkrm-cable mend {self.cable}")
        has_shown(self.second, STANDBY, "Synchronizing")

    def test_run_starts_a_pair_and_ends_it(self):
        for n, module in enumerate((self.first, self.second), 1):
            os.makedirs(f"{self.directory}/run/{n}")
            own = module.settings | {
                "rack": f"{self.directory}/run/rack",
                "sync_line": f"{self.directory}/run/cable/{n}",
            }
            with open(f"{self.directory}/run/{n}/qkrm.conf", "w") as file:
                for name in own.keys() - {"state"}:
                    print(name.replace("_", "-"), "=", own[name], file=file)
        output = f"{self.directory}/output"
        options = f"--factory-start --login-user=big\\ boss --state={self.directory}/run"
        script = f"{PROJECT}/tools/pair.sh {PROGRAM} {TOOLS} --pair {options}"
        with open(output, "w") as file:
            run = self.background(script, file)
        self.addCleanup(run.wait)
        self.addCleanup(run.terminate)

        def roles():
            with open(output) as file:
                found = set(re.findall(r"(\d)\| Redundancy +(\w+), Synchronizing", file.read()))
            return len(found) == 2 and found

        def way_to_tools():
            with open(output) as file:
                return re.search("(?m)^export PATH=.*$", file.read())

        self.assertEqual({role for _, role in wait_for(roles, "two roles")}, {ACTIVE, STANDBY})
        way = wait_for(way_to_tools, "what to type next")[0]
        elsewhere = f"cd /; unset QKRM_STATE QKRM_RACK; PATH=/usr/bin; {way}"
        self.assertIn("has the bus", self.shell(f"{elsewhere}; qkrm-rack show"))
        with open(output) as file:
            again = re.findall("Start it again: +(.*)", file.read())
        self.assertEqual([shlex.split(line)[3:] for line in again], [["--login-user=big boss"]] * 2)
        run.send_signal(signal.SIGTERM)
        run.wait(PATIENCE)
        self.expect(
            f"qkrm-rack --rack={self.directory}/run/rack show | grep Controller",
            ["Controller 1: not running", "Controller 2: not running"],
        )

    def test_mistakes_with_the_cables(self):
        for line, answer in {
            f"qkrm-cable lay {self.cable}": "a cable lies there already",
            f"qkrm-cable lay {self.directory}/other fast": "no factor",
            f"qkrm-cable cut {self.directory}": "no cable lies in",
            f"qkrm-cable unplug {self.directory}": "no module has run in",
            f"qkrm-cable unplug {self.directory} C": "the ports are A and B",
        }.items():
            result = self.try_shell(line)
            self.assertEqual(result.returncode, 1, line)
            self.assertIn(answer, result.stderr)

    def test_end_of_a_cable_that_was_killed_is_no_strangers_terminal(self):
        """Its modules go on to look for it, while others get the names of its terminals."""
        cable = self.background(f"qkrm-cable lay {self.directory}/killed", subprocess.PIPE)
        with cable.stdout:
            cable.stdout.readline()
        ends = [f"{self.directory}/killed/{n}" for n in (1, 2)]
        names = []
        for end in ends:
            line = os.open(end, os.O_RDWR | os.O_NOCTTY)
            names.append(os.ttyname(line))
            os.close(line)
        cable.kill()
        cable.wait()
        while not all(map(os.path.exists, names)):
            for terminal in os.openpty():
                self.addCleanup(os.close, terminal)
        for end in ends:
            with self.assertRaises(OSError):
                os.open(end, os.O_RDWR | os.O_NOCTTY)


class EqualNumbers(PairTest):
    def test_the_tool_tells_why_the_pair_does_not_synchronise(self):
        self.second.settings["serial_number"] = self.first.settings["serial_number"]
        self.start_alone()
        self.shell("qkrm-blocks download -", "device TANK 7\nblock X PID at 0\n")
        self.second.start()
        self.expect("qkrm-blocks show", ["...both have serial number 1002 and cannot synchronise..."])


class Stranger(PairTest):
    """A module with another plant in it takes the STANDBY's place."""

    def download(self, device, gain):
        self.shell("qkrm-blocks download -", f"device {device}\nblock LIC PID at 0\n GAIN = {gain}\n")

    def stranger(self):
        self.module = stranger = self.third_module()
        self.download("SILO 9", 9)
        stranger.power_off()
        places = "rack", "controller", "sync_line"
        stranger.settings |= {place: self.second.settings[place] for place in places}
        stranger.settings["serial_number"] = 5000
        return stranger

    def test_conflict_keeps_the_plant_through_power_cuts_until_a_factory_start(self):
        self.start_alone()
        self.download("TANK 7", 2)
        self.join(self.second)
        self.second.power_off()
        stranger = self.stranger()
        stranger.start()
        modules = [self.first, stranger]
        for cuts in range(int(os.environ.get("CUTS", 2)) + 1):
            for module in modules if cuts else []:
                module.power_off()
            for module in random.sample(modules, 2) if cuts else []:
                module.start()
                time.sleep(random.choice([0, random.random() * 2]))  # up to 20 s for the module
            for module in modules:
                wait_for(lambda m=module: "Role Conflict" in str(history(m)[-1:]), "a conflict")
        stranger.power_off()
        shows(self.first, ACTIVE, "Stand Alone")
        stranger.start("--factory-start")
        shows(stranger, STANDBY, "Synchronized")
        self.module = self.first
        self.expect("qkrm-blocks read LIC.GAIN", ["LIC.GAIN = 2"])


class RemoteIo(PairTest):
    kind_of_rack = "remote"

    def test_standby_on_remote_io_hears_that_the_active_is_killed(self):
        self.start_pair()
        self.first.power_off()
        shows(self.second, ACTIVE, "Stand Alone")


class BusyMachine(PairTest):
    def test_pair_outlasts_a_module_that_is_held_up(self):
        self.start_pair()
        for held in self.first, self.second, self.first:
            held.process.send_signal(signal.SIGSTOP)
            time.sleep(0.8)  # 8 s for the partner
            held.process.send_signal(signal.SIGCONT)
            time.sleep(0.5)
        for module in self.first, self.second:
            self.assertNotIn("Sync Cable Fail", [status for _, status in history(module)])
        self.synchronised(active=self.first)

    def test_reset_active_is_replaced_though_it_is_in_the_rack_and_silent(self):
        self.start_alone()
        self.shell("qkrm-blocks download -", "device TANK 7\nblock BASE RES\n  FEATURE_SEL = 0x0004\n")
        self.join(self.second)
        self.shell(f"qkrm-cable cut {self.cable}")  # the slowest of starts
        self.first.reset()
        shows(self.second, ACTIVE, "Stand Alone")
        self.assertIn("Controller 2: running, has the bus", self.shell("qkrm-rack show"))
        self.shell(f"qkrm-cable mend {self.cable}")
        wait_for(lambda: history(self.first)[-1][0] == STANDBY, "its new role")


if __name__ == "__main__":
    unittest.main()
