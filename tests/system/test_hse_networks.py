"""The module on two real networks: virtual cables in a network namespace of the test's own."""

import socket
import struct
import unittest

import hse_peer as hse
import namespace
from module import wait_for
from namespace import ip

MODULE = "10.1.0.1", "10.2.0.1"  # on A and on B
FAR_END = "10.1.0.2", "10.2.0.2"


@namespace.needed
class NetworksTest(hse.HseTest):
    settings = {"interface_a": MODULE[0], "interface_b": MODULE[1]}

    def setUp(self):
        # Both ends of a cable are this namespace's, so every sender looks like a forged one.
        with open("/proc/sys/net/ipv4/conf/all/accept_local", "w") as setting:
            setting.write("1")
        ip("link set lo up")
        for cable, addresses in enumerate(zip(MODULE, FAR_END)):
            ip(f"link add near{cable} type veth peer name far{cable}")
            for end, address in zip(("near", "far"), addresses):
                ip(f"address add {address}/24 dev {end}{cable}", f"link set {end}{cable} up")
        super().setUp()
        self.module.address = MODULE[0]

    def test_tells_crossed_cables_and_leaves_one_that_is_pulled(self):
        annunciations = hse.Peer(self, self.group, hse.ANNUNCIATION_PORT, FAR_END[1])
        self.module.power_on()
        self.host.assign(repeat_time=1000).accepted()
        ends = [hse.Peer(self, address=address) for address in FAR_END]
        numbers = iter(range(1, 1 << 32))

        def crossed_devices():
            number = struct.pack(">I", next(numbers))
            for claimed, end in zip((1, 0), ends):
                parameters = struct.pack(">HBBI32s4x", 9, 2, claimed, 1000, hse.padded("OTHER"))
                head = struct.pack(">BBHII", 1, 0x80, 0x1001, 0, 60)
                end.send(head + parameters + number, self.group, hse.LAN_PORT)
            return self.host.ask(hse.LAN_PORT, hse.LAN_STATISTICS).accepted()[28:32]

        wait_for(lambda: crossed_devices() == bytes.fromhex("00400000"), "device 9")

        ip("link set far0 down")
        moved = annunciations.receive(lambda message: message.sender[0] == MODULE[1])
        self.assertEqual(moved.device().address[12:], socket.inet_aton(MODULE[0]))
        ip("link set far0 up")
        annunciations = hse.Peer(self, self.group, hse.ANNUNCIATION_PORT, FAR_END[0])
        annunciations.receive(lambda message: message.sender[0] == MODULE[0])


if __name__ == "__main__":
    namespace.enter()
    unittest.main()
