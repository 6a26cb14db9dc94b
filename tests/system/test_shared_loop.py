"""Two modules with one loop between them, set up as the guide tells."""

import unittest

from examples import ExampleTest, section


class SharedLoop(ExampleTest):
    def test_loop_sheds_without_its_publisher_and_alarms_reach_a_host(self):
        second = self.second_module()
        control = f"qkrm-hse --module={second.address}"
        self.follow(section("docs/blocks.md", "Two modules share a loop"))
        self.await_steady(f"{control} read LIC.IN.VALUE", 60, 0.5)
        self.assertRegex(self.shell("qkrm-hse find"), "(?s)(FIELD.*CONTROL|CONTROL.*FIELD)")
        self.assertIn(f"subscribe LIC.IN {self.module.address}/", self.shell(f"{control} show"))
        state = f"{control} read LIC.IN.STATUS LIC.MODE_BLK.ACTUAL"

        self.module.power_off()
        self.expect(state, ["LIC.IN.STATUS = Bad(0x14:no-communication-last-usable)", "LIC.MODE_BLK.ACTUAL = Man"])
        for module in (self.module, second):  # each of them comes back without a host
            module.power_off()
            module.power_on()
            self.expect(state, ["LIC.IN.STATUS = Good", "LIC.MODE_BLK.ACTUAL = Auto"])

        self.follow(section("docs/blocks.md", "Alarms"))
        self.expect("qkrm-hse read LT.HI_ALM.ALARM_STATE", ["... = 3 (active-reported)"])


if __name__ == "__main__":
    unittest.main()
