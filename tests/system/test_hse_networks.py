"""The module on two real networks: virtual cables in a network namespace of the test's own."""

import socket
import struct
import unittest

import hse_peer as hse
import namespace
from manager import Manager
from module import PATIENCE, RUNNING, wait_for
from namespace import ip

MODULE = "10.1.0.1", "10.2.0.1"  # on A and on B
FAR_END = "10.1.0.2", "10.2.0.2"


def plug(cable):
    ip(f"link add near{cable} type veth peer name far{cable}")
    for end, addresses in ("near", MODULE), ("far", FAR_END):
        ip(f"address add {addresses[cable]}/24 dev {end}{cable}", f"link set {end}{cable} up")


@namespace.needed
class NetworksTest(hse.HseTest):
    settings = {
        "interface_a": MODULE[0],
        "interface_b": MODULE[1],
        "snmp_trap_address": FAR_END[0],
    }

    def setUp(self):
        namespace.begin()
        # Both ends of a cable are this namespace's, so every sender looks like a forged one.
        with open("/proc/sys/net/ipv4/conf/all/accept_local", "w") as setting:
            setting.write("1")
        plug(0)
        plug(1)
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

    def test_a_reset_waits_for_an_address_that_is_gone(self):
        self.module.power_on()
        self.host.assign(repeat_time=1000).accepted()
        ip(f"address delete {MODULE[0]}/24 dev near0")
        self.module.address = MODULE[1]
        self.module.reset()
        said = self.module.said(RUNNING, times=2)
        self.assertIn(f"{MODULE[0]} is no address of this machine now", said)
        with self.module.console() as console:
            self.assertIn("running for", console.command("cpuload"))

        ip(f"address add {MODULE[0]}/24 dev near0")
        self.module.address = MODULE[0]
        with self.module.console():
            self.assertEqual(self.host.identify().state, 4)
        self.await_group()
        ip("link delete near0")  # as an adapter that is pulled out of its socket
        plug(0)
        self.await_group()

    def await_group(self):
        far_end = hse.Peer(self, address=FAR_END[0])
        query = struct.pack(">B3xI", 0, hse.BLOCK_VFD) + hse.padded("TANK") + hse.padded("")
        question = hse.request(hse.FIND_TAG, query, hse.SMK)
        wait_for(
            lambda: far_end.is_answered(question, self.group, hse.SM_PORT),
            "the module to join its group",
        )

    def test_snmp_counts_each_port_for_itself(self):
        def send_on(cable, frames):
            with socket.socket(socket.AF_PACKET, socket.SOCK_RAW) as end:
                for _ in range(frames):
                    end.sendto(b"\xff" * 6 + bytes(54), (f"far{cable}", 0))

        def hundreds():  # the machine and the module have a few words of their own
            return [count // 100 for count in manager.get("ethPktRecv1", "ethPktRecv2")]

        manager = Manager(MODULE[0])
        send_on(0, 500)
        self.module.power_on()
        send_on(0, 100)
        send_on(1, 200)
        wait_for(lambda: hundreds() == [1, 2], "the frames since the start")
        self.assertIsNone(manager.set("ethResetStats2.0", "i", 7))
        self.assertEqual(hundreds() + manager.get("ethResetStats2"), [1, 0, 0])
        self.assertIsNone(manager.set("ethResetStats1.0", "i", 0))
        self.assertEqual(hundreds(), [0, 0])
        ip("link set far1 down")
        wait_for(lambda: manager.get("ethLinkStatus1", "ethLinkStatus2") == [1, 0], "the link")

    def test_snmp_trap_leaves_the_loopback_only_from_a_real_interface(self):
        receiver = self.enterContext(socket.socket(type=socket.SOCK_DGRAM))
        receiver.bind((FAR_END[0], 162))
        receiver.settimeout(PATIENCE)
        on_loopback = self.another_module(snmp_trap_address=FAR_END[0])
        on_loopback.power_on()
        Manager(on_loopback.address).get("upTime")  # the trap comes before any answer
        self.module.power_on()
        self.assertEqual(receiver.recvfrom(2000)[1][0], MODULE[0])


if __name__ == "__main__":
    namespace.enter()
    unittest.main()
