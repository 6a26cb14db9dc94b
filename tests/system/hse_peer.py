"""An HSE host for the tests, written from the protocol and sharing nothing with the module.

Every datagram that a peer of an HseTest receives is kept, and at the end of the test tshark must
decode them all without a complaint.
"""

import collections
import os
import select
import socket
import struct
import subprocess
import tempfile
import time

from module import PATIENCE, ModuleTest, loopback_addresses

ANNUNCIATION_PORT, FMS_PORT, SM_PORT, LAN_PORT = 1089, 1090, 1091, 3622

OPEN_SESSION, IDLE = 0x0481, 0x0483
FIND_TAG, IDENTIFY, SET_ASSIGNMENT, CLEAR_ASSIGNMENT = 0x0801, 0x0883, 0x088E, 0x088F
INITIATE, READ, WRITE, READ_ELEMENT, WRITE_ELEMENT = 0x0CE0, 0x0C82, 0x0C83, 0x0CD2, 0x0CD3
LAN_GET, LAN_PUT, LAN_STATISTICS = 0x1081, 0x1082, 0x1083

SMK = 2  # its FDA address
MANAGEMENT_VFD, BLOCK_VFD = 0, 1
INVOKE_ID = 7
COMPLAINTS = "!ff || ff.unknown_data || ff.unknown_service || _ws.malformed"

Device = collections.namedtuple(
    "Device",
    "state type redundancy duplicates index maximum address device_id tag repeat_time lan_port "
    "check_bits state_counter version links",
)


def padded(text):
    return text.encode().ljust(32)


def address_field(address):
    return bytes(12) + socket.inet_aton(address)


def request(service, parameters=b"", fda_address=0):
    """A message with an invoke id."""
    head = struct.pack(">BBHII", 1, 0x40, service, fda_address, 16 + len(parameters))
    return head + parameters + struct.pack(">I", INVOKE_ID)


class Message:
    """A datagram that came, and the parts of its first message."""

    def __init__(self, datagram, sender):
        self.datagram, self.sender = datagram, sender
        _, options, self.service, self.fda_address, length = struct.unpack_from(">BBHII", datagram)
        fields = {0x80: 4, 0x40: 4, 0x20: 8, 0x08: 4}
        end = length - sum(size for bit, size in fields.items() if options & bit)
        self.parameters, self.trailer = datagram[12:end], datagram[end:length]
        failed = self.service & 0x0300 == 0x0200
        self.error = struct.unpack_from(">BBH", self.parameters) if failed else None

    def accepted(self):
        """The parameters of an answer that must not be an error."""
        if self.error:
            raise AssertionError(f"refused with {self.error} {self.parameters[4:]}")
        return self.parameters

    def device(self):
        """What an annunciation or the answer to Identify tells."""
        return Device(*struct.unpack(">BBBBHH16s32s32sIHHIII", self.accepted()))


class Peer:
    """A socket at an address, by default a loopback address of its own; or in a group there."""

    def __init__(self, test, group=None, port=0, address=None):
        self.seen = test.seen
        self.address = address or loopback_addresses()[0]
        self.socket = socket.socket(type=socket.SOCK_DGRAM)
        test.addCleanup(self.socket.close)
        if group:
            self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
            membership = socket.inet_aton(group) + socket.inet_aton(self.address)
            self.socket.setsockopt(socket.IPPROTO_IP, socket.IP_ADD_MEMBERSHIP, membership)
        self.socket.bind((group or self.address, port))

    def send(self, datagram, address, port):
        self.socket.sendto(datagram, (address, port))

    def is_answered(self, datagram, address, port):
        """Whether one that may find nobody is answered at once."""
        self.send(datagram, address, port)
        return bool(select.select([self.socket], [], [], 0.2)[0])

    def receive(self, wanted=lambda message: True):
        """The next message that is wanted."""
        end = time.monotonic() + PATIENCE
        while True:
            self.socket.settimeout(max(end - time.monotonic(), 0.001))
            message = Message(*self.socket.recvfrom(65535))
            self.seen.append(message.datagram)
            if wanted(message):
                return message


class Host(Peer):
    """Talks to one module."""

    def __init__(self, test, module):
        super().__init__(test)
        self.module = module
        self.vcr = 0

    def ask(self, port, service, parameters=b"", fda_address=0):
        self.send(request(service, parameters, fda_address), self.module.address, port)
        return self.receive()

    def identify(self):
        return self.ask(SM_PORT, IDENTIFY, b"", SMK).device()

    def assignment(
        self, tag="TANK", index=7, repeat_time=5000, device_id=None, redundancy=2, port=LAN_PORT
    ):
        """Set Assignment Info, with maximum index 256. Redundancy state 10 is a switch-over."""
        parameters = (device_id or self.identify().device_id) + padded(tag)
        parameters += struct.pack(">BBHIHH", 0, redundancy, port, repeat_time, index, 256)
        return parameters + address_field(self.module.address) + bytes(4)

    def assign(self, *values, **named):
        return self.ask(SM_PORT, SET_ASSIGNMENT, self.assignment(*values, **named), SMK)

    def clearance(self):
        """Clear Assignment Info."""
        device = self.identify()
        return device.device_id + device.tag

    def clear(self):
        return self.ask(SM_PORT, CLEAR_ASSIGNMENT, self.clearance(), SMK)

    def open_session(self, tag="TANK", configurator=False):
        parameters = struct.pack(">IIIBBHI", 0, 1460, 200, 0, configurator, 3600, 0) + padded(tag)
        return self.ask(FMS_PORT, OPEN_SESSION, parameters)

    def initiate(self, vfd, tag="TANK"):
        """Opens a VCR, which the requests use from now on."""
        option = 2 if vfd == MANAGEMENT_VFD else 1
        answer = self.ask(FMS_PORT, INITIATE, struct.pack(">B7x", option) + padded(tag), vfd)
        answer.accepted()
        self.vcr = answer.fda_address

    def connect(self, vfd, tag="TANK"):
        """A session, as the configurator for the management VFD, and a VCR."""
        self.open_session(tag, configurator=vfd == MANAGEMENT_VFD).accepted()
        self.initiate(vfd, tag)
        return self

    def fms(self, service, parameters=b""):
        return self.ask(FMS_PORT, service, parameters, self.vcr)

    def read(self, index, element=None):
        if element is None:
            return self.fms(READ, struct.pack(">I", index))
        return self.fms(READ_ELEMENT, struct.pack(">II", index, element))

    def write(self, index, value, element=None):
        if element is None:
            return self.fms(WRITE, struct.pack(">I", index) + value)
        return self.fms(WRITE_ELEMENT, struct.pack(">II", index, element) + value)


def complaints_of_tshark(datagrams):
    """Its lines about those of the datagrams that it does not understand."""
    capture = struct.pack("<IHHiIII", 0xA1B2C3D4, 2, 4, 0, 0, 65535, 228)  # of IPv4 packets
    for datagram in datagrams:
        udp = struct.pack(">HHHH", FMS_PORT, FMS_PORT, 8 + len(datagram), 0) + datagram
        packet = struct.pack(">BBHIBBH", 0x45, 0, 20 + len(udp), 0, 1, socket.IPPROTO_UDP, 0)
        packet += bytes([127, 0, 0, 1, 127, 0, 0, 2]) + udp
        capture += struct.pack("<IIII", 0, 0, len(packet), len(packet)) + packet
    with tempfile.TemporaryDirectory() as home:
        return subprocess.run(
            ["tshark", "-n", "-r", "-", "-Y", COMPLAINTS, "-x", "-P"],
            input=capture,
            env=os.environ | {"HOME": home},
            capture_output=True,
            timeout=PATIENCE,
            check=True,
        ).stdout.decode()


class HseTest(ModuleTest):
    """A test with a module and a host for it."""

    def setUp(self):
        super().setUp()
        self.seen = []
        self.group = self.module.settings["hse_group"]
        self.host = self.another_host()

    def tearDown(self):
        self.assertEqual(complaints_of_tshark(dict.fromkeys(self.seen)), "")

    def another_host(self, module=None):
        return Host(self, module or self.module)

    def in_group(self, port):
        return Peer(self, self.group, port)
