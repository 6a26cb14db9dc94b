"""A pair whose Ethernet ports are devices of the machine, with links that can fail."""

import unittest

import namespace
from namespace import ip
from pair import PairTest


@namespace.needed
class Networks(PairTest):
    def test_active_whose_links_go_down_hands_over(self):
        ip("link set lo up", "link add switch type bridge", "link set switch up")
        for number, module in enumerate((self.first, self.second), 1):
            for network, port in enumerate("ab", 1):
                near, far = f"{port}{number}", f"far-{port}{number}"
                address = f"10.{network}.0.{number}"
                ip(f"link add name {near} type veth peer name {far}", f"link set {far} master switch up")
                ip(f"address add {address}/24 dev {near}", f"link set dev {near} up")
                module.settings[f"interface_{port}"] = address
        self.start_pair()
        ip("link set far-a1 down", "link set far-b1 down")
        self.synchronised(active=self.second)


if __name__ == "__main__":
    namespace.enter()
    unittest.main()
