"""Hosts have sessions with the module, and configure its sessions and VCRs."""

import concurrent.futures
import re
import struct
import time
import unittest

import hse_peer as hse
from module import RUNNING, wait_for

ABORT, FMS_IDENTIFY = 0x0C70, 0x0C81
SESSION_LIST, HOST_SESSIONS, VCR_LIST = 700, 900, 1300
CURRENT_CONFIGURATOR, PREVIOUS_CONFIGURATOR = 2001, 2002
SUBSCRIBER_SESSION, SUBSCRIBER_VCR = 6, 11


class SessionsTest(hse.HseTest):
    def setUp(self):
        super().setUp()
        self.module.power_on()
        self.host.assign().accepted()

    def counter(self, name):
        with self.module.console() as console:
            return int(re.search(rf"{name} +(\d+)", console.command("hsestat"))[1])

    def test_negotiates_a_session_and_aborts_a_silent_vcr(self):
        def open_session(*values):
            parameters = struct.pack(">IIIxxHI", 0, *values) + hse.padded("TANK")
            return self.host.ask(hse.FMS_PORT, hse.OPEN_SESSION, parameters)

        self.assertEqual(
            open_session(2000, 200, 4000, 40000).datagram,
            bytes.fromhex("01400581 00000000 00000044 00000385 000005B4 000000C8 00000E10 00007530")
            + hse.padded("TANK")
            + bytes.fromhex("00000007"),
        )
        initiate = b"\x01" + bytes(7) + hse.padded("TANK")
        self.assertEqual(
            self.host.ask(hse.FMS_PORT, hse.INITIATE, initiate, 1).datagram,
            bytes.fromhex("01400DE0 000005DD 00000014 00015356 00000007"),
        )
        self.assertEqual(
            self.host.ask(hse.FMS_PORT, hse.IDLE, b"", 1501).datagram,
            bytes.fromhex("01400583 000005DD 00000010 00000007"),
        )
        self.assertEqual(self.host.open_session().parameters[:16], b"Session Closed. ")
        self.assertEqual(self.host.receive().error, (5, 1, 10))

        open_session(1460, 200, 5, 0).accepted()
        self.host.initiate(hse.BLOCK_VFD)
        time.sleep(2)  # then a request that keeps the session alive, but not the VCR
        self.host.send(hse.request(hse.IDLE), self.module.address, hse.FMS_PORT)
        self.assertEqual(
            self.host.receive(lambda message: message.service == ABORT).datagram,
            bytes.fromhex("01400C70 000005DD 00000024") + b"VCR ICT Expired.\x01" + bytes(7),
        )

    def test_serves_five_hosts_at_once(self):
        hosts = [self.another_host() for _ in range(5)]
        for host in hosts:
            host.open_session().accepted()
            host.initiate(hse.MANAGEMENT_VFD)
        self.assertEqual(self.host.open_session().error[:2], (4, 3))
        self.assertEqual(hosts[0].fms(FMS_IDENTIFY).accepted()[32:42], b"HOST STACK")

        def own_entries(number):
            return {hosts[number].read(HOST_SESSIONS + 1 + number).accepted() for _ in range(200)}

        with concurrent.futures.ThreadPoolExecutor(5) as threads:
            for host, entries in zip(hosts, threads.map(own_entries, range(5))):
                addresses = [entry[48:64] for entry in entries]
                self.assertEqual(addresses, [hse.address_field(host.address)])

        hosts[1].socket.close()  # a host that has gone disturbs nobody
        self.assertEqual(hosts[2].open_session().service, ABORT)
        self.host.connect(hse.MANAGEMENT_VFD)
        self.host.write(HOST_SESSIONS, bytes(20)).accepted()
        self.assertEqual(hosts[0].receive().parameters[:16], b"SES LH Cleared. ")
        self.assertEqual(self.host.read(HOST_SESSIONS).accepted()[16:], struct.pack(">I", 1))
        self.assertEqual(self.counter("transactionsInUse"), 0)

    def test_only_the_configurator_changes_management(self):
        other = self.another_host()
        other.open_session().accepted()
        other.initiate(hse.MANAGEMENT_VFD)
        self.assertEqual(other.write(VCR_LIST, bytes(20)).error, (6, 3, 1))

        self.host.connect(hse.MANAGEMENT_VFD)
        self.host.write(VCR_LIST, bytes(20)).accepted()
        self.assertEqual(self.another_host().open_session(configurator=True).error, (6, 11, 4))
        record = bytes(4) + hse.address_field(self.host.address)
        self.assertEqual(other.read(CURRENT_CONFIGURATOR).accepted(), record)
        self.host.open_session()
        self.assertEqual(other.read(PREVIOUS_CONFIGURATOR).accepted(), record)

        self.another_host().clear().accepted()
        self.assertEqual(other.receive().parameters[:16], b"Restore Defaults")

    def test_a_subscription_outlives_a_restart(self):
        publisher = hse.Peer(self)
        session = hse.padded("") + bytes(16) + hse.address_field(self.group)
        session += struct.pack(">BB4xH", SUBSCRIBER_SESSION, 0x80, hse.FMS_PORT)
        session += struct.pack(">5I", 1000, 0, 0, 200, 0)
        vcr = struct.pack(">IIII", SUBSCRIBER_VCR, 0x12345, SESSION_LIST + 2, hse.BLOCK_VFD)
        vcr += hse.address_field(publisher.address) + bytes(12)

        self.host.connect(hse.MANAGEMENT_VFD)
        self.host.write(SESSION_LIST + 2, session).accepted()
        self.host.write(VCR_LIST + 5, vcr).accepted()
        indexes = (SESSION_LIST, SESSION_LIST + 2, VCR_LIST, VCR_LIST + 5)
        stored = [self.host.read(index).accepted() for index in indexes]
        self.assertEqual(stored[0].hex(), "00010001000002be000002bd0000003f00000001")
        with self.module.console() as console:
            console.type("reset")
            self.module.said(RUNNING, times=2)

        self.host.connect(hse.MANAGEMENT_VFD)
        self.assertEqual([self.host.read(index).accepted() for index in indexes], stored)
        self.assertEqual(self.counter("numOfOpenStates"), 2)
        with self.module.console() as console:
            console.command("hsetrack 12345")
        report = bytes.fromhex("01800C00 00012345 00000019 000004D2 8042280000 00000001")
        publisher.send(report, self.group, hse.FMS_PORT)
        wait_for(lambda: self.counter("numOfInfoRepSentToApShell") == 1, "the report")


if __name__ == "__main__":
    unittest.main()
