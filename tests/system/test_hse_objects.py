"""The objects of both dictionaries, and what blocks publish and report, as another host gets them."""

import re
import socket
import struct
import unittest

from hse_peer import BLOCK_VFD, MANAGEMENT_VFD, HseTest, Peer, address_field, padded
from module import wait_for

GET_OD, ACKNOWLEDGE = 0x0C84, 0x0C99
INITIATE_DOWNLOAD, SEGMENT, TERMINATE_DOWNLOAD = 0x0C9F, 0x0CA0, 0x0CA1
REPORT, NOTIFICATION = 0x0C00, 0x0C02
PUBLISHER, REPORT_SOURCE = (2, 9), (4, 13)  # kinds of a session and of its VCR

SCHEDULE = bytes.fromhex("FE0001000000000000000000000000007D00000100000C80000006CC0000000100000000")


def words(*values):
    return struct.pack(f">{len(values)}I", *values)


class ObjectsTest(HseTest):
    def setUp(self):
        super().setUp()
        self.module.power_on()
        self.host.assign().accepted()
        self.connect()

    def connect(self):
        self.management = self.another_host().connect(MANAGEMENT_VFD)
        self.blocks = self.another_host().connect(BLOCK_VFD)

    def run_a_pid(self):
        self.blocks.write(1100, bytes.fromhex("01800202B00000")).accepted()
        self.management.fms(INITIATE_DOWNLOAD, words(505)).accepted()
        self.management.fms(SEGMENT, words(505, 0) + SCHEDULE).accepted()
        self.management.fms(TERMINATE_DOWNLOAD, words(505)).accepted()
        self.management.write(500, words(1)).accepted()

    def listen(self, kinds):
        """A peer to which session 701 and VCR 1301 send."""
        peer = Peer(self)
        session = padded("") + bytes(16) + address_field(peer.address)
        session += struct.pack(">BB4xH", kinds[0], 0x80, peer.socket.getsockname()[1])
        self.management.write(701, session + words(1000, 0, 30, 200, 0)).accepted()
        vcr = words(kinds[1], 0x12345, 701, BLOCK_VFD) + address_field(peer.address) + bytes(12)
        self.management.write(1301, vcr).accepted()
        return peer

    def await_save(self):
        """Waits until the stack's file has all lists. Their own save may be over already: another
        change brings the next one."""
        with self.module.console() as console:

            def saves():
                return int(re.search(r"ConfigurationSaves +(\d+)", console.command("hsestat"))[1])

            before = saves()
            self.host.assign(repeat_time=3000).accepted()
            wait_for(lambda: saves() > before, "the save")

    def test_every_kind_of_object_is_described_and_read(self):
        samples = (
            (self.management, (0, 21, 90, 130, 256, 300, 350, 500, 505, 700, 1301, 2006)),
            (self.blocks, (0, 170, 1024, 1100, 1200, 1380, 1560, 19200, 19968, 19972, 20047)),
        )
        for host, indexes in samples:
            for index in indexes:
                for long_form in 0, 1:
                    answer = host.fms(GET_OD, struct.pack(">BBHI", long_form, 1, 0, index))
                    self.assertEqual(answer.accepted()[12:16], words(index))
                host.read(index)
        self.assertEqual(self.blocks.read(1024).accepted()[-20:], words(27, 1, 29, 2, 0))

    def test_a_scheduled_block_publishes_again_after_a_kill(self):
        self.run_a_pid()
        peer = self.listen(PUBLISHER)
        self.blocks.write(19200, bytes.fromhex("000006D5000005150000000002000000")).accepted()
        report = peer.receive()
        self.assertEqual((report.service, report.fda_address), (REPORT, 0x12345))
        self.assertEqual(report.parameters, words(0x6D5) + self.blocks.read(0x6D5).accepted())
        self.await_save()

        self.module.power_off()
        peer.socket.setblocking(False)
        with self.assertRaises(BlockingIOError):
            while True:
                peer.socket.recv(1, socket.MSG_TRUNC)
        self.module.power_on()
        self.assertEqual(peer.receive().parameters, report.parameters)
        self.connect()
        self.assertEqual(self.management.read(501).accepted().hex(), "00010001000001f9")

    def test_an_alert_is_confirmed(self):
        self.run_a_pid()
        peer = self.listen(REPORT_SOURCE)
        self.blocks.write(19200, bytes.fromhex("00004E01000005150000000006000000")).accepted()
        feature_sel, write_lock, alarm_sum, write_pri = 1218, 1234, 1237, 1239
        self.blocks.write(feature_sel, b"\xff\xff").accepted()
        self.blocks.write(alarm_sum, b"\x01\x00", 4).accepted()
        self.blocks.write(write_pri, b"\x03").accepted()
        self.blocks.write(write_lock, b"\x01").accepted()
        alert = peer.receive(lambda message: message.parameters[13] == 10)
        self.assertEqual((alert.service, alert.parameters[:4]), (NOTIFICATION, words(19969)))
        self.blocks.fms(ACKNOWLEDGE, alert.parameters[:8]).accepted()
        self.assertEqual(self.blocks.fms(ACKNOWLEDGE, alert.parameters[:8]).error, (6, 5, 16))


if __name__ == "__main__":
    unittest.main()
