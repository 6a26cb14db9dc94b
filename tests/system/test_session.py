"""A configuration tool's session, byte by byte: link, download, run, read."""

import socket
import struct
import time
import unittest
import zlib

from module import PATIENCE, RUNNING, ModuleTest, loopback_addresses, wait_for

# LDFF 0; STM 10240; _TONr 10240,10241,0,0; _END with a preset of 1000 ms
DOWNLOAD = {
    "project DEMO": "1e0000000000000001000000000b0701040044454d4f00000000d3caae09",
    "program": "2d0000000000000002000000000c0701"
    "ff1400730000001d0000286a000028012800000000020000001eadac07",
    "preset": "1f0000000000000003000000000d0701ff01000000e8030000000084ce6dee",
    "bools that keep their values": "1c0000000000000004000000000f0701ff05000c0028012824eabc7e",
    "counts": "400000000000000005000000000f0701ff290007" + 40 * "00" + "99b62cb8",
    "commit": "1c0000000000000006000000000f0701ff05000f01000000115cf01c",
}
RUN = "150000000000000007000000000a070101b31e9f4a"
READ = "1c0000000000000008000000000f07010005002b02000000768acd3c"
READ_AGAIN = "1c0000000000000009000000000f07010005002b02000000e71ba592"

RESET = 5004
MONITOR_COMMAND = 5013

ACKNOWLEDGE = 6
RESET_DONE = 5007
MONITOR_COMMAND_DONE = 5015
FUNCTION_BOOLS = 5509


def frame(handle, service, data=b""):
    """A request without a CRC."""
    return struct.pack("<HHIIBHB", 16 + len(data), 0, 0, handle, 0, service, 0) + data


class Session(ModuleTest):
    def link(self):
        """Asks the module for a link, and answers the connection that it makes."""
        self.tool, _ = loopback_addresses()
        with socket.create_server((self.tool, 4988)) as server:
            server.settimeout(PATIENCE)
            with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as datagrams:
                datagrams.bind((self.tool, 0))
                datagrams.sendto(bytes.fromhex("00eb0301"), (self.module.address, 4987))
            connection, peer = server.accept()
        self.addCleanup(connection.close)
        self.assertEqual(peer[0], self.module.address)
        connection.settimeout(PATIENCE)
        return connection

    def ask(self, connection, request, kind=ACKNOWLEDGE, records=0):
        """Sends a frame, checks every byte of the reply but its data, and answers these."""
        connection.sendall(request)
        reply = connection.recv(2, socket.MSG_WAITALL)
        reply += connection.recv(struct.unpack("<H", reply)[0] - 2, socket.MSG_WAITALL)
        handle, data = request[8:12], reply[37:-4]
        head = struct.pack("<HH4s4sBHB", len(reply), 0, socket.inet_aton(self.tool), handle, 0, 1, 1)
        head += struct.pack("<II4sIBI", 21 + len(data), kind, handle, 0, 0, records)
        crc = struct.pack("<I", zlib.crc32(head + data))
        self.assertEqual(reply.hex(), (head + data + crc).hex())
        return data.hex()

    def test_program_is_downloaded_and_runs(self):
        speed = 0.25  # of the module's time: its second leaves a busy machine enough of its own
        self.module.settings["time"] = speed
        self.module.power_on()
        tool = self.link()
        for step, request in DOWNLOAD.items():
            with self.subTest(step):
                self.assertEqual(self.ask(tool, bytes.fromhex(request)), "")
        self.assertEqual(self.ask(tool, bytes.fromhex(RUN)), "")
        time.sleep(0.2 / speed)
        for request, before, after in (READ, "0000", "ff00"), (READ_AGAIN, "ff00", "ffff"):

            def change():
                bools = self.ask(tool, bytes.fromhex(request), FUNCTION_BOOLS, 2)
                return bools != before and bools

            self.assertEqual(wait_for(change, "the timer"), after)

    def test_tool_restarts_the_module(self):
        self.module.power_on()
        self.assertEqual(self.ask(self.link(), frame(7, RESET), RESET_DONE, 1), "00")
        self.assertIn("warm start", self.module.said(RUNNING, times=2))
        factory = frame(8, MONITOR_COMMAND, b"\x11\0\0")
        self.assertEqual(self.ask(self.link(), factory, MONITOR_COMMAND_DONE, 1), "00110000")
        self.assertEqual(self.module.said(RUNNING, times=3).count("cold start"), 2)


if __name__ == "__main__":
    unittest.main()
