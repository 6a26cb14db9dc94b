"""The module as an HSE device: system management, LAN redundancy, time, and what it keeps."""

import re
import socket
import struct
import time
import unittest

import hse_peer as hse
from module import PATIENCE, RUNNING, loopback_addresses, wait_for


class DeviceTest(hse.HseTest):
    def neighbour(self):
        """Another module in the same group, powered on, and a host for it."""
        module = self.another_module(hse_group=self.group)
        module.power_on()
        return self.another_host(module)

    def test_tshark_would_complain(self):
        too_long = hse.request(0x0A8E, bytes(21), hse.SMK)
        self.assertNotEqual(hse.complaints_of_tshark([too_long]), "")

    def test_announces_itself_and_takes_a_tag(self):
        group = self.in_group(hse.ANNUNCIATION_PORT)
        self.assertRegex(self.module.power_on(), f"management +UDP at {self.module.address} 1091")
        first = group.receive()
        self.assertEqual(
            first.datagram[:20], bytes.fromhex("01000810 00000002 00000078 02420600 00000200")
        )
        self.assertEqual(first.device().address, hse.address_field(self.module.address))

        refusal = self.host.assign(device_id=hse.padded("another device"))
        self.assertEqual(refusal.parameters[:13], bytes.fromhex("050C000A") + b"Device Id")
        self.assertEqual(
            self.host.assign().datagram,
            bytes.fromhex("0140098E 00000002 00000018 00000100 00001388 00000007"),
        )
        device = group.receive(lambda message: message.device().state == 4).device()
        self.assertEqual((device.tag.strip(), device.index, device.state_counter), (b"TANK", 7, 6))

        for kind, tag, selectors in ((0, "TANK", 0), (4, "TANK", 1), (2, "NO SUCH BLOCK", 0)):
            query = struct.pack(">B3xI", kind, hse.BLOCK_VFD) + hse.padded(tag) + hse.padded("")
            self.host.send(hse.request(hse.FIND_TAG, query, hse.SMK), self.group, hse.SM_PORT)
            reply = self.host.receive().parameters
            self.assertEqual((reply[64:96], reply[99]), (hse.padded("TANK"), selectors))

        with self.module.console() as console:
            self.assertRegex(console.command("hse"), "Tag: +TANK")
            self.assertRegex(console.command("hsestat"), r"numOfAnnunciationRequests +[1-9]")
        self.host.clear().accepted()
        group.receive(lambda message: message.device().tag == hse.padded(""))

    def test_keeps_its_assignment_over_a_reset_and_a_power_loss(self):
        self.module.power_on()
        with self.module.console() as console:
            self.host.assign(repeat_time=2000).accepted()
            console.type("reset")
            self.module.said(RUNNING, times=2)
        device = self.host.identify()
        self.assertEqual((device.state, device.index, device.repeat_time), (4, 7, 2000))

        with self.module.console() as console:
            self.assertIn("48 53 45 20 30 32 2E 30 30 4E 4D 43 48", console.command("hsefile"))

            def saves():
                return int(re.search(r"ConfigurationSaves +(\d+)", console.command("hsestat"))[1])

            before = wait_for(saves, "the save of the start")
            self.host.assign(index=8, repeat_time=3000).accepted()
            wait_for(lambda: saves() > before, "the save")
        self.module.power_off()
        self.module.power_on()
        device = self.host.identify()
        self.assertEqual((device.index, device.maximum, device.repeat_time), (8, 256, 3000))
        self.assertEqual(self.in_group(hse.LAN_PORT).receive().parameters[:2], b"\x00\x08")

        self.module.power_off()
        self.module.power_on("--factory-start")
        self.assertEqual(self.host.identify().state, 2)

    def test_waits_for_an_assigned_port_that_another_program_holds(self):
        self.module.power_on()
        self.host.assign(port=4000).accepted()
        self.module.reset()
        self.module.said(RUNNING, times=2)
        self.module.power_off()
        with socket.socket(type=socket.SOCK_DGRAM) as rival:
            rival.bind((self.module.address, 4000))
            self.module.power_on()
            self.assertEqual(self.host.identify().index, 7)
        question = self.module.address, 4000
        wait_for(lambda: self.host.is_answered(hse.request(hse.LAN_GET), *question), "port 4000")

    def test_two_modules_diagnose_their_networks_and_find_the_same_tag(self):
        diagnostics = self.in_group(hse.LAN_PORT)
        self.module.power_on()
        other = self.neighbour()
        self.host.assign("TANK", 7).accepted()
        other.assign("TANK", 33).accepted()
        for host in (self.host, other):
            record = bytearray(host.ask(hse.LAN_PORT, hse.LAN_GET).accepted())
            record[8:12] = struct.pack(">I", 100)  # the interval
            self.assertEqual(host.ask(hse.LAN_PORT, hse.LAN_PUT, record).accepted()[4:], record[4:])
        for host in (self.host, other):
            wait_for(lambda: host.identify().duplicates == 2, "the duplicate")

        def statistics():
            answer = self.host.ask(hse.LAN_PORT, hse.LAN_STATISTICS)
            return struct.unpack_from(">7I", answer.accepted())

        wait_for(lambda: min(statistics()[0], statistics()[3]) > 0, "messages on both networks")
        other.module.power_off()
        fault = bytes(4) + b"\x40" + bytes(27)  # of device 33
        diagnostics.receive(lambda message: message.parameters[44:] == fault + bytes(64) + fault)

    def test_follows_the_second_time_server_when_the_first_is_silent(self):
        silent, answering = loopback_addresses()
        with socket.socket(type=socket.SOCK_DGRAM) as server:
            server.bind((answering, 0))
            server.settimeout(PATIENCE)
            self.module.settings["sntp_port"] = server.getsockname()[1]
            self.module.power_on()
            self.host.assign().accepted()
            self.host.connect(hse.MANAGEMENT_VFD)
            record = bytearray(self.host.read(350).accepted())
            record[12:44] = hse.address_field(silent) + hse.address_field(answering)
            record[44:52] = struct.pack(">II", 32 * 1000, 32 * 3000)
            self.host.write(350, record).accepted()

            def answer():
                question, client = server.recvfrom(100)
                stamp = struct.pack(">II", 2208988800 + 1893456000, 0)  # 2030-01-01
                server.sendto(b"\x24\x02" + bytes(22) + question[40:48] + stamp + stamp, client)
                time.sleep(0.1)
                return self.host.identify().state == 5

            wait_for(answer, "the synchronisation")
        with self.module.console() as console:
            self.assertIn("2030-01-01", console.command("clock"))
        wait_for(lambda: self.host.identify().state == 4, "the loss of the synchronisation")


if __name__ == "__main__":
    unittest.main()
