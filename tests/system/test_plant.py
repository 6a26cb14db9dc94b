"""Every subsystem at once: the plant of docs/plant.md loses its ACTIVE while all its peers work."""

import re
import unittest

from pair import ACTIVE, shows
from plant import Trace
from whole_plant import WholePlantTest

PUMP_WITHOUT_LAMP = 0b01
SOFT_ASSERTION = 27
SERVED = {
    "write": "Written 1",
    "watch": r"= Cas +TT.OUT = Good.* 85 +PT.OUT = Good 4.5 +LOGIC.FFB_AI_4 = Good (40|39\.9)",
    "walk": r"(?s)role.0 = primary.*rack15.0",
    "browse": "TRANSMITTER",
}


class WholePlant(WholePlantTest):
    def assert_serves_all(self, module):
        for peer, pattern in SERVED.items():
            self.peers[peer].hears(module, pattern)

    def assert_nothing_failed(self, module):
        """A tag that is assigned while the STANDBY takes a download is on record, and harmless."""
        with module.console() as console:
            events = console.command("traceback")
        failed = re.findall(rf"(?m)^\S+ \S+ +{SOFT_ASSERTION} .* (\S+)$", events)
        self.assertIn(failed, ([], ["Transitions.cpp"]), events)
        self.assertIn("Restarts: 1,", events)

    def test_the_plant_runs_on_and_every_peer_finds_the_new_active(self):
        self.start_plant()
        self.start_peers()
        self.guide("Its peers")
        self.shell("qkrm-rack set 1002 85C")  # an alarm, but no interlock
        self.peers["confirm"].hears(self.first, "TT.HI_ALM .* active, value 85")
        self.expect("qkrm-blocks read TT.HI_ALM.ALARM_STATE", ["... = 3 (active-reported)"])
        self.await_steady("qkrm-blocks read LT.OUT.VALUE", 70.5, 0.05)
        self.settle()
        self.assert_serves_all(self.first)
        self.assert_nothing_failed(self.first)

        trace = Trace(self)
        self.first.power_off()
        shows(self.second, ACTIVE, "Stand Alone")
        self.module = self.second
        self.assert_serves_all(self.second)
        trace.await_outputs_of(self.second)
        trace.stop()
        self.assertEqual(trace.turns(), [1, 2])
        self.assertEqual(set(trace.motor()), {PUMP_WITHOUT_LAMP})
        self.assertLess(max(trace.valve()) - min(trace.valve()), 20)

        self.shell("qkrm-rack set 1002 45C")
        self.peers["confirm"].hears(self.second, "TT.HI_ALM .* clear")
        self.guide("Losing the ACTIVE")
        self.stop_peers()
        self.guide("The interlock")
        for module in self.second, self.third:
            self.assert_nothing_failed(module)


if __name__ == "__main__":
    unittest.main()
