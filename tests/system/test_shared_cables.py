"""A loop that two modules share over two real networks, of which cables are pulled: virtual ones, in
a network namespace of the test's own."""

import time
import unittest

import namespace
from examples import ExampleTest
from namespace import ip

FIELD, CONTROL, THIRD = range(3)
SPEED = 0.25  # of the modules' time: a publication that a busy machine holds up is not lost
ADDRESSES = [[f"10.{network}.0.{module}" for network in (1, 2)] for module in (1, 2, 3)]


def settings(number, **others):
    a, b = ADDRESSES[number]
    return {"interface_a": a, "interface_b": b, "snmp_trap_address": a, "time": SPEED} | others


def lay_networks():
    """Two switches, and from each module a cable to both."""
    namespace.begin()
    for place in "all", "default":  # all of them are this namespace's own
        for setting, value in {"accept_local": 1, "rp_filter": 0}.items():
            with open(f"/proc/sys/net/ipv4/conf/{place}/{setting}", "w") as file:
                file.write(str(value))
    for network in range(2):
        ip(f"link add switch{network} type bridge", f"link set switch{network} up")
        for module, addresses in enumerate(ADDRESSES):
            ip(
                f"link add port{module}{network} type veth peer name plug{module}{network}",
                f"link set plug{module}{network} master switch{network} up",
                f"address add {addresses[network]}/24 dev port{module}{network}",
                f"link set port{module}{network} up",
            )


@namespace.needed
class SharedCables(ExampleTest):
    settings = settings(FIELD)

    def setUp(self):
        lay_networks()
        super().setUp()
        self.start(CONTROL)
        self.shell("qkrm-blocks download examples/shared-field.blocks")
        self.control = f"qkrm-blocks --module={ADDRESSES[CONTROL][0]}"
        self.shell(f"{self.control} download examples/shared-control.blocks")

    def start(self, number, **others):
        group = self.module.settings["hse_group"]
        module = self.another_module(**settings(number, hse_group=group, **others))
        self.shell(f"qkrm-rack --rack={module.state}/rack furnish")
        module.power_on()

    def assert_shares(self, level):
        self.shell(f"qkrm-rack set 1 {level}.5%")
        self.expect(f"{self.control} read LIC.IN", [f"LIC.IN = Good {level}..."])

    def test_publisher_without_its_cable_to_a_is_heard_on_b(self):
        self.assert_shares(50)
        ip(f"link set plug{FIELD}0 down")
        self.assert_shares(60)
        ip(f"link set plug{FIELD}0 up")
        self.assert_shares(70)

    def test_subscriber_without_its_cable_to_a_is_reached_on_b(self):
        """The third one has A alone, as on a machine with one network."""
        self.start(THIRD, interface_b="127.0.0.3")
        third = f"qkrm-blocks --module={ADDRESSES[THIRD][0]}"
        self.shell(f"sed 's/CONTROL 2/THIRD 3/' examples/shared-control.blocks | {third} download -")
        self.assert_shares(50)
        ip(f"link set plug{CONTROL}0 down")
        self.assert_shares(60)
        self.expect(f"{third} read LIC.IN", ["LIC.IN = Good 60..."])

    def test_joined_switches_make_any_cable_dispensable(self):
        self.start(THIRD)
        self.shell(f"qkrm-blocks --module={ADDRESSES[THIRD][0]} download -", "device THIRD 3")
        ip("link add join0 type veth peer name join1")
        ip("link set join0 master switch0 up", "link set join1 master switch1 up")
        for cable in f"{CONTROL}0", f"{CONTROL}1", f"{FIELD}0", f"{FIELD}1":
            self.assert_shares(50)
            self.expect(f"{self.control} read LIC.MODE_BLK.ACTUAL", ["... = Auto"])
            ip(f"link set plug{cable} down")
            end = time.monotonic() + 1.5 / SPEED
            while time.monotonic() < end:
                seen = self.shell(f"{self.control} read LIC.IN.STATUS LIC.MODE_BLK.ACTUAL")
                self.assertEqual(seen, "LIC.IN.STATUS = Good\nLIC.MODE_BLK.ACTUAL = Auto\n", cable)
            self.assert_shares(60)
            ip(f"link set plug{cable} up")


if __name__ == "__main__":
    namespace.enter()
    unittest.main()
