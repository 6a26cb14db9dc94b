"""SNMP managers that others wrote watch the module."""

import itertools
import shlex
import socket
import threading
import unittest

import manager as snmp
from examples import ExampleTest, section
from manager import PRIVATE, READ, SYSTEM, WRITE, Manager, field, message
from module import PATIENCE, ModuleTest, wait_for
from pair import PairTest
from web import fetch

CONTACT, NAME, LOCATION = (f"{SYSTEM}.{number}" for number in (4, 5, 6))


class Agent(ModuleTest):
    def setUp(self):
        super().setUp()
        self.manager = Manager(self.module.address)
        self.peer = self.enterContext(socket.socket(type=socket.SOCK_DGRAM))
        self.peer.bind((self.module.address, 0))
        self.peer.settimeout(PATIENCE)

    def answers_to(self, messages, community):
        """The agent keeps the order, so all answers come before that to a last, sound request."""
        for sent in [*messages, message(snmp.GET, community, number=0x55)]:
            self.peer.sendto(sent, (self.module.address, snmp.PORT))
        answers = []
        while b"\2\1\x55\2\1\0\2\1\0" not in (answer := self.peer.recv(5000)):
            answers.append(answer)
        return answers

    def test_walk_gives_every_variable_with_its_name_and_type(self):
        self.assertRegex(self.module.power_on(), f"SNMP agent .*{self.module.address} 1161")
        rows = self.manager.rows("snmpwalk", PRIVATE, output="-On")
        numbers = [name.removeprefix(f".{PRIVATE}.") for name, _ in rows]
        self.assertEqual((len(numbers), numbers[-1]), (408, "6.23.8.0"))
        groups = [sum(number[0] == group for number in numbers) for group in "123456"]
        self.assertEqual(groups, [6, 13, 23, 4, 297, 65])

        at_b = Manager(self.module.settings["interface_b"], version="1")
        names = [name for name, _ in self.manager.rows("snmpbulkwalk", "qkrm")]
        self.assertEqual(len(set(names)), 408)
        found = {n: f"{name} {row[1].split(':')[0]}" for n, name, row in zip(numbers, names, rows)}
        for number, expected in {
            "1.3.0": "upTime.0 Counter32",
            "2.4.0": "redSecIP.0 IpAddress",
            "2.13.0": "localBadCond.0 INTEGER",
            "3.2.8.0": "noStkBuff1.0 Counter32",
            "3.3.11.0": "ethLinkStatus2.0 INTEGER",
            "4.4.0": "serFCSErr.0 Counter32",
            "5.4.0": "overallWarningStatus2.0 Counter32",
            "5.9.0": "ss3Status.0 INTEGER",
            "5.23.0": "module12Bstatus.0 INTEGER",
            "5.42.11.0": "point0010.0 INTEGER",
            "5.57.16.0": "point3315.0 INTEGER",
            "6.17.0": "rack15.0 INTEGER",
            "6.20.7.0": "ripplePS3.0 INTEGER",
        }.items():
            self.assertEqual(found[number], expected)
        self.assertEqual(at_b.get("overallFailStatus1", "statsSince", "batteryStatus"), [0, "", 2])

    def test_identity_and_addresses_are_those_of_the_start(self):
        self.module.settings["serial_number"] = 70001
        self.module.power_on()
        date = r"\w{3} \w{3} [ \d]\d \d\d:\d\d:\d\d \d{4}"
        self.assertRegex(self.manager.get("deviceDescription")[0], rf"^QKRM, [^,]*\S, {date}\Z")
        shown = "serialNumber", "primarySN", "numRestarts", "ipAddress1", "subnetMask1"
        before = [70001, 70001 % 65536, 1, "192.168.164.100", "255.255.255.0"]
        moved = {"IP_A": "10.1.2.3", "NETMASK_A": "255.255.0.0", "DEFGATE": "10.1.2.1"}
        fetch(self.module.address, "/Forms/setupnetwork", moved)
        self.assertEqual(self.manager.get(*shown), before)
        self.module.power_off()
        self.module.power_on()
        self.assertEqual(self.manager.get(*shown[2:]), [2, "10.1.2.3", "255.255.0.0"])
        others = self.manager.get("ipAddress2", "defaultGateway")
        self.assertEqual(others, ["192.168.165.100", "10.1.2.1"])

    def test_system_texts_are_bounded_and_lost_at_a_restart(self):
        self.module.power_on()
        fixed = self.manager.get(*(f"{SYSTEM}.{number}" for number in (1, 2, 7)), output="-OQn")
        self.assertEqual(fixed, ["Zarn QKRM MIB definitions", ".1.3.6.1.4.1.6972.1.2", 72])
        texts = {CONTACT: "", NAME: "Boiler 2/A", LOCATION: "x" * 255}
        for name, text in texts.items():
            self.assertIsNone(self.manager.set(f"{name}.0", "s", text))
        both = f"{NAME}.0", "s", "Neither", f"{CONTACT}.0", "s", "y" * 256
        self.assertEqual(self.manager.set(*both), "wrongLength")
        self.assertEqual(self.manager.get(*texts), list(texts.values()))
        self.module.power_off()
        self.module.power_on()
        self.assertEqual(self.manager.get(NAME), ["Zarn Process Equipment Ltd"])

    def test_sets_are_refused_with_their_reasons(self):
        self.module.power_on()
        for words, reason in {
            ("ethResetStats2.0", "i", 65536): None,
            ("ethResetStats2.0", "i", 70000): "wrongValue",
            ("redResetStats.0", "i", -1): "wrongValue",
            ("serResetStats.0", "s", "1"): "wrongType",
            ("serResetStats.1", "i", 1): "noCreation",
            ("cpuLoad.0", "i", 1): "notWritable",
            (f"{SYSTEM}.1.0", "s", "Other"): "notWritable",
            (f"{NAME}.0", "i", 1): "wrongType",
        }.items():
            self.assertEqual(self.manager.set(*words), reason, words)
        self.assertEqual(self.manager.set(f"{NAME}.0", "s", "Mine", community=READ), "noAccess")
        self.assertNotEqual(self.manager.get(NAME, community=WRITE), ["Mine"])

    def test_only_the_communities_of_the_settings_get_in(self):
        own = 'two "words"'
        self.module.settings |= {"snmp_read_community": "", "snmp_write_community": own}
        self.module.power_on()
        strangers = "", READ, WRITE, "private", "two", own + " ", "s3cret-1"
        self.assertEqual(self.answers_to([message(snmp.GET, c) for c in strangers], own), [])
        self.assertEqual(len(self.answers_to([message(snmp.GET, own, version=0)], own)), 1)
        self.assertIsNone(self.manager.set(f"{NAME}.0", "s", "Mine", community=own))
        self.assertNotIn("words", self.module.said(""))

    def test_spoilt_packets_harm_nothing_and_are_not_logged(self):
        self.module.power_on()
        said = self.module.said("")
        too_long = message(snmp.GET, READ, value=field(4, bytes(5000)))
        answers = self.answers_to([b"", bytes(60000), too_long], READ)
        self.assertEqual(answers, [])
        sound = message(snmp.SET, WRITE, value=field(4, b"text"))
        for place, noise in itertools.product(range(len(sound)), (b"", b"\0", b"\x84", b"\xff")):
            self.answers_to([sound[:place] + noise + sound[place + 1 :]], READ)
        self.assertEqual(self.module.said(""), said)

    def test_flood_keeps_no_page_away(self):
        def flood():
            long = message(snmp.GET_NEXT, READ, variables=280)
            while not over.is_set():
                self.peer.sendto(long, (self.module.address, snmp.PORT))

        self.module.power_on()
        over, stranger = threading.Event(), threading.Thread(target=flood)
        stranger.start()
        self.addCleanup(stranger.join)
        self.addCleanup(over.set)
        for _ in range(10):
            self.assertEqual(fetch(self.module.address, "/devinfo.html").status, 200)

    def test_start_is_told_by_a_trap(self):
        address, port = self.peer.getsockname()
        self.module.settings |= {"snmp_trap_address": address, "snmp_trap_port": port}
        self.module.power_on()
        enterprise = field(6, bytes([43, 6, 1, 4, 1, 0xB6, 0x3C, 1, 2]))
        cold_start = field(0x40, socket.inet_aton(address)) + field(2, b"\0") * 2
        trap = self.peer.recv(2000)
        self.assertIn(field(2, b"\0") + field(4, READ.encode()) + b"\xa4", trap)
        self.assertIn(enterprise + cold_start, trap)
        self.assertEqual(self.answers_to([message(snmp.GET, "stranger")], READ), [])


class Plant(ExampleTest):
    def test_the_guide(self):
        self.places["build/release/QKRM-MIB.txt"] = shlex.quote(snmp.MIB)
        self.follow(section("docs/snmp.md", "A first manager"))

    def test_modbus_line_is_counted_and_reset(self):
        manager, counters = Manager(self.module.address), ("serBytSent", "serBytRecv", "serFCSErr")
        self.shell("qkrm-blocks download examples/modbus.blocks")
        poll = f"mbpoll -m rtu -b 9600 -o 5 -0 -r 0 -c 2 -1 {self.module.state}/com1"
        wait_for(lambda: self.try_shell(poll).returncode == 0, "the slave")
        self.assertIsNone(manager.set("serResetStats.0", "i", 0))
        self.assertEqual(manager.get(*counters), [0, 0, 0])
        self.shell(poll)
        self.assertEqual(manager.get(*counters), [9, 6, 0])


class Pair(PairTest):
    def test_both_modules_show_the_pair_and_the_shared_rack(self):
        self.start_pair()
        for role, module in enumerate((self.first, self.second), start=1):
            manager = Manager(module.address)
            pair = manager.get("role", "status", "primarySN", "secondarySN", "redPriIP", "redSecIP")
            self.assertEqual(pair, [role, 4, 1002, 1001, self.first.address, self.second.address])
            places = (f"{PRIVATE}.6.{place}" for place in ("18.1", "19.2", "20.1", "20.3"))
            self.assertEqual(manager.get(*places), [16, 1, 17, 0])


if __name__ == "__main__":
    unittest.main()
