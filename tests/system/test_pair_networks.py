"""A pair whose Ethernet ports are devices of the machine, with links that can fail."""

import time
import unittest

import namespace
from namespace import ip
from pair import ACTIVE, PairTest, shows


@namespace.needed
class Networks(PairTest):
    def setUp(self):
        namespace.begin()
        super().setUp()

    def start_pair(self):
        ip("link add switch type bridge", "link set switch up")
        for number, module in enumerate((self.first, self.second), 1):
            for network, port in enumerate("ab", 1):
                near, far = f"{port}{number}", f"far-{port}{number}"
                address = f"10.{network}.0.{number}"
                ip(f"link add name {near} type veth peer name {far}", f"link set {far} master switch up")
                ip(f"address add {address}/24 dev {near}", f"link set dev {near} up")
                module.settings[f"interface_{port}"] = address
        super().start_pair()

    def test_active_whose_links_go_down_hands_over(self):
        self.start_pair()
        ip("link set far-a1 down", "link set far-b1 down")
        self.synchronised(active=self.second)

    def test_port_that_loses_its_address_costs_no_other_medium(self):
        """As many network services have it when the carrier goes. The serial cable is broken too."""
        self.start_pair()
        self.shell("qkrm-ladder download -", "LS0 = 0\n_END\n")
        self.settle()
        self.shell(f"qkrm-cable cut {self.cable}")
        ip("link set far-b1 down", "address del 10.2.0.1/24 dev b1")
        time.sleep(60 / self.speed)
        self.shell("qkrm-ladder write LS0=7")
        self.expect_in_standby("qkrm-ladder read LS0", ["LS0 = 7"])
        self.first.power_off()
        shows(self.second, ACTIVE, "Stand Alone")
        self.module = self.second
        self.expect("qkrm-ladder read LS0", ["LS0 = 7"])


if __name__ == "__main__":
    namespace.enter()
    unittest.main()
