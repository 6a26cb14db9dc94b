"""The rack in a person's hands, with a module plugged into it."""

import os
import subprocess
import unittest

from examples import ExampleTest, section
from module import PATIENCE, ModuleTest
from pair import PairTest

TOOL = os.environ["RACK_TOOL"]


class Rack(ModuleTest):
    def test_tool_and_module_find_the_same_rack(self):
        with open(os.path.join(self.module.state, "qkrm.conf"), "w") as settings:
            settings.write(f"rack = {self.module.state}/plant\n")
        plug = [TOOL, "plug", "0.0", "8DI"]
        subprocess.run(plug, env=self.module.environment(), check=True, timeout=PATIENCE)
        self.module.power_on()
        with self.module.console() as console:
            self.assertIn("0x0C", console.command("imbget 0 0 63"))  # an 8DI module


class Modules(ExampleTest):
    def test_blocks_read_them_also_after_a_power_loss(self):
        self.follow(section("docs/rack.md", "Temperature, HART and pulses"))
        self.await_steady("qkrm-hse read FT.OUT.VALUE", 100, 20)
        self.module.power_off()
        self.shell("qkrm-rack fault sensor 1002 off && qkrm-rack set 1002 300C")
        self.shell("qkrm-rack variable 1118 3 7")
        self.module.power_on()
        self.expect("qkrm-hse read OVEN.VALUE_2 PT.HART_PV", ["... = Good... 300", "... = Good... 7"])

    def test_the_second_card_of_a_remote_pair_goes_on(self):
        self.module.power_off()
        self.shell("qkrm-rack new remote")
        self.module.power_on()
        self.follow(section("docs/rack.md", "Remote I/O"))
        self.shell("qkrm-host download -", "outputs 20 21\nLDFF 0\nSTC 206\n_END")
        self.expect("qkrm-rack get 206", ["on"])


class ModulesOfAPair(PairTest):
    def test_transducers_go_on_in_the_partner(self):
        self.start_alone()
        self.shell("qkrm-rack plug 1.0 8Temp && qkrm-rack plug 1.1 8HartIn")
        self.shell("qkrm-rack attach 1118 PT-1 && qkrm-hse download examples/field.blocks")
        self.join(self.second)
        self.first.power_off()
        self.module = self.second
        self.shell("qkrm-rack set 1002 300C && qkrm-rack variable 1118 3 7")
        self.expect("qkrm-hse read OVEN.VALUE_2 PT.HART_PV", ["... = Good... 300", "... = Good... 7"])


class RemoteModulesOfAPair(PairTest):
    kind_of_rack = "remote"

    def test_the_partners_scanner_takes_over(self):
        self.shell("qkrm-rack plug 0.1 16DI_IOR && qkrm-rack plug 0.2 16DO_IOR")
        self.start_alone()
        project = "inputs 10 11\noutputs 20 21\nLDC 103\nSTC 205\n_END"
        self.shell("qkrm-host download - && qkrm-host run", project)
        self.join(self.second)
        for signal, event in (("on", lambda: None), ("off", self.first.power_off), ("on", lambda: None)):
            event()
            self.shell(f"qkrm-rack set 103 {signal}")
            self.expect("qkrm-rack get 205", [signal])
        self.second.power_off()
        self.expect("qkrm-rack get 205", ["off"])


if __name__ == "__main__":
    unittest.main()
