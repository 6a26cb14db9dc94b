"""Modbus masters that others wrote, and the maps of a project."""

import re
import socket
import unittest

from examples import ExampleTest, GuideTest, section
from module import wait_for

POLL = "mbpoll -q -p 1502 -0 -1"
BLOCKS = "qkrm-blocks download examples/modbus.blocks"


class Guide(GuideTest):
    def test_the_guide_also_after_a_kill(self):
        self.places["STATE"] = self.module.state
        first = section("docs/modbus.md", "A first master")
        self.follow(first)
        self.expect("qkrm-blocks read MODBUS.ON_APPLY", ["MODBUS.ON_APPLY = 0"])
        self.module.power_off()
        said = self.module.power_on()
        for place in (f"{self.module.address} 1502", f"{self.module.state}/com1"):
            self.assertRegex(said, f"Modbus .*{place}.*waits for an MBCF block")
        self.follow(first[first.index("    $ mbpoll") :])
        self.follow(section("docs/modbus.md", "Writing"))


class Modbus(ExampleTest):
    def test_a_program_that_has_never_run_is_served(self):
        self.shell("qkrm-ladder download examples/counter.ladder")
        self.shell("qkrm-blocks download examples/modbus.blocks")
        self.expect(f"{POLL} -r 0 -t 4:int {self.module.address}", ["...[0]: ...100000..."])

    def test_what_is_mapped_is_kept_and_a_download_replaces_the_maps(self):
        def download(*lines):
            self.shell("qkrm-ladder download -", "\n".join(["project P", *lines, "_END\n"]))

        maps = ["modbus holding 0 FS7", "modbus holding 4996 LD3", "modbus coil 5998 B10300"]
        written = {"-r 0 -t 4:float": "2.5", "-r 4996 -t 4:int": "77", "-r 5998 -t 0": "1"}
        download(*maps)
        self.shell(BLOCKS)
        for place, value in written.items():
            self.expect(f"{POLL} {place} {self.module.address} {value}", ["...Written 1..."])
        download(*maps)
        self.assertEqual(self.shell("qkrm-ladder read FS7"), "FS7 = 2.5\n")
        for place, value in written.items():
            self.expect(f"{POLL} {place} {self.module.address}", [f"...\t{value}..."])
        self.try_shell("qkrm-ladder download -", "project P\nFS7 = 2.5\n_END\n")
        self.expect(f"{POLL} -r 0 -t 4:float {self.module.address}", ["...\t0..."])

    def test_a_download_names_the_addresses_that_masters_miss(self):
        first = "coil 0 300,coil 1 301,coil 1024 B10240,holding 0 LS0,holding 2 LS1,holding 8 LS2"
        more = first + ",holding 4 LS0,discrete 0 300"
        for project, lines, missed in (
            ("P", first, ""),
            ("P", more, ""),
            ("P", more.replace("coil 1 301,", ""), "coil 1"),
            ("P", first.replace("LS1", "FS1"), "discrete 0, holding 2 to 4"),
            ("Q", first.replace("LS", "FS"), "holding 0, holding 8"),
            ("Q", "coil 1 301", "coil 0, coil 1024, holding 0 to 2, holding 8"),
        ):
            with self.subTest(lines):
                maps = "\nmodbus ".join(["outputs 30", *lines.split(",")])
                text = f"project {project}\n{maps}\n_END"
                told = self.try_shell("qkrm-ladder download -", text).stderr
                self.assertEqual(re.findall("Modbus .*: (.*)", told), [missed] * bool(missed))

    def test_mistakes_in_a_map(self):
        for line, answer in {
            "modbus register 0 LS0": "say holding, input, coil or discrete",
            "modbus holding 1 LS0": "an even number from 0 to 4996",
            "modbus discrete 2999 B1": "from 0 to 2998",
            "modbus holding 0 B1": "an LS, FS, LD or FD",
            "modbus input 0 LS0": "an LD or FD",
            "modbus coil 1023 B1": "below 1024 show a point",
            "modbus coil 1024 200": "below 1024 show a point",
            "modbus coil 0 200\nmodbus coil 0 201": "mapped already",
        }.items():
            result = self.try_shell("qkrm-ladder download -", f"{line}\n_END\n")
            self.assertEqual(result.returncode, 1, line)
            self.assertIn(answer, result.stderr)

    def test_a_taken_port_keeps_no_module_from_starting(self):
        self.shell(BLOCKS)
        self.module.power_off()
        with socket.create_server((self.module.address, 1502)):
            self.module.power_on()
            self.expect(f"{POLL} -r 0 {self.module.settings['interface_b']}", ["...[0]:..."])
        self.expect(f"{POLL} -r 0 {self.module.address}", ["...[0]:..."])

    def test_a_sign_of_life_ends_with_the_program(self):
        project = re.search(r"(?m)(?:^    .*\n)+", section("docs/modbus.md", "The maps"))[0]
        soon_anew = project.replace("10000", "900")
        self.shell("qkrm-ladder download - && qkrm-ladder run", f"{soon_anew}_END\n")
        self.shell(BLOCKS)

        def lives():
            line = f"sleep 1; {POLL} -r 2 -t 3:int {self.module.address}"
            first, second = (self.try_shell(line) for _ in range(2))
            return first.returncode == second.returncode == 0 and first.stdout != second.stdout

        wait_for(lives, "a sign of life")
        self.shell("qkrm-ladder stop")
        self.assertFalse(lives())


if __name__ == "__main__":
    unittest.main()
