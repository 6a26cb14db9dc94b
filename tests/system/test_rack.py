"""The rack in a person's hands, with a module plugged into it."""

import os
import subprocess
import time
import unittest

from examples import ExampleTest, GuideTest, section
from module import PATIENCE, RUNNING, ModuleTest, wait_for
from pair import ACTIVE, PairTest, shows
from plant import Trace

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


class Guide(GuideTest):
    def test_blocks_read_them_also_after_a_power_loss(self):
        self.follow(section("docs/rack.md", "Temperature, HART and pulses"))
        self.await_steady("qkrm-blocks read FT.OUT.VALUE", 100, 20)
        self.module.power_off()
        self.shell("qkrm-rack fault sensor 1002 off && qkrm-rack set 1002 300C")
        self.shell("qkrm-rack variable 1118 3 7")
        self.module.power_on()
        self.expect("qkrm-blocks read OVEN.VALUE_2 PT.HART_PV", ["... = Good... 300", "... = Good... 7"])


class RemotePair(ExampleTest):
    def test_the_second_card_of_a_remote_pair_goes_on(self):
        self.module.power_off()
        self.shell("qkrm-rack new remote")
        self.module.power_on()
        self.follow(section("docs/rack.md", "Remote I/O"))
        self.shell("qkrm-ladder download -", "project LAMP\noutputs 20 21\nLDFF 0\nSTC 206\n_END")
        self.expect("qkrm-rack get 206", ["on"])


class RemoteOutputsAtAStart(ExampleTest):
    """Scanner and cards go on by themselves: nothing of the module's former life may come back."""

    def setUp(self):
        super().setUp()
        self.module.power_off()
        self.shell("qkrm-rack new remote; qkrm-rack plug 0.0 16DI_IOR; qkrm-rack plug 0.2 16DO_IOR")
        self.module.power_on()
        project = "inputs 0 1\noutputs 20 21\nLDC 3\nSTC 205\n_END"
        self.shell("qkrm-ladder download - && qkrm-ladder run; qkrm-rack set 3 on", project)
        self.expect("qkrm-rack get 205", ["on"])
        self.module.power_off()
        self.expect("qkrm-rack get 205", ["off"])

    def stays_off(self, *arguments):
        end = None
        self.module.start(*arguments)
        while end is None or time.monotonic() < end:
            self.assertEqual(self.shell("qkrm-rack get 205"), "off\n")
            with open(self.module.output) as output:
                if end is None and RUNNING in output.read():
                    end = time.monotonic() + 2

    def test_a_motor_that_is_not_wanted_does_not_start(self):
        self.shell("qkrm-rack set 3 off")
        self.stays_off()
        self.shell("qkrm-rack set 3 on")
        self.expect("qkrm-rack get 205", ["on"])

    def test_nor_does_one_without_a_program(self):
        self.stays_off("--factory-start")


class ModulesOfAPair(PairTest):
    def test_transducers_go_on_in_the_partner(self):
        self.start_alone()
        self.shell("qkrm-rack plug 1.0 8Temp && qkrm-rack plug 1.1 8HartIn")
        self.shell("qkrm-rack attach 1118 PT-1 && qkrm-blocks download examples/field.blocks")
        self.join(self.second)
        self.first.power_off()
        self.module = self.second
        self.shell("qkrm-rack set 1002 300C && qkrm-rack variable 1118 3 7")
        self.expect("qkrm-blocks read OVEN.VALUE_2 PT.HART_PV", ["... = Good... 300", "... = Good... 7"])


class RemoteModulesOfAPair(PairTest):
    kind_of_rack = "remote"

    def test_the_partners_scanner_takes_over(self):
        self.shell("qkrm-rack plug 0.1 16DI_IOR && qkrm-rack plug 0.2 16DO_IOR")
        self.start_alone()
        project = "inputs 10 11\noutputs 20 21\nLDC 103\nSTC 205\n_END"
        self.shell("qkrm-ladder download - && qkrm-ladder run", project)
        self.join(self.second)
        for signal, event in (("on", lambda: None), ("off", self.first.power_off), ("on", lambda: None)):
            event()
            self.shell(f"qkrm-rack set 103 {signal}")
            self.expect("qkrm-rack get 205", [signal])
        self.second.power_off()
        self.expect("qkrm-rack get 205", ["off"])

    def test_an_output_stays_on_whatever_the_pair_does(self):
        self.shell("qkrm-rack plug 0.2 16DO_IOR")
        self.start_alone()
        self.shell("qkrm-blocks download -", "device TANK 7\n")
        project = "outputs 20 21\nLDFF 0\nSTC 205\n_END"
        self.shell("qkrm-ladder download - && qkrm-ladder run", project)
        self.expect("qkrm-rack get 205", ["on"])
        trace = Trace(self, wait=False)

        def window():
            return [w for w in trace.read() if (w.module, w.offset) == ("0.3", 0)]

        self.join(self.second)
        self.second.reset()
        self.second.said(RUNNING, times=2)
        self.synchronised(active=self.first)
        self.shell("qkrm-blocks switch-over")
        self.synchronised(active=self.second)
        wait_for(lambda: 2 in {w.controller for w in window()}, "an output of the new ACTIVE")
        self.second.power_off()
        shows(self.first, ACTIVE, "Stand Alone")
        self.expect("qkrm-rack get 205", ["on"])
        trace.stop()
        self.assertEqual({w.controller for w in window()}, {1, 2})
        self.assertEqual([w for w in window() if w.value != 1 << 5], [])


if __name__ == "__main__":
    unittest.main()
