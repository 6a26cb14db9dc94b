"""A configuration tool of the ladder that knows the wire formats and nothing of the module.

It pauses, loses answers and links, and then repeats what was not answered.
"""

import random
import socket
import struct
import time

from module import PATIENCE, loopback_addresses

DONE = 0
SESSION, PROGRAM, PARAMETERS, COMMAND = 1803, 1804, 1805, 1807
ANALOG, FLOATS, IMAGE, KEEP_BOOLS, COMMIT = 2, 3, 4, 12, 15
IMAGE_SIZE, IMAGE_READ, STAMP, LS_READ, BOOLS_READ = 5, 6, 16, 27, 43
LAST = 255


def numbers(*values):
    return struct.pack(f"<{len(values)}H", *values)


def counted(data, size=1):
    return numbers(len(data) // size) + data


def command(code, data=b"", block=LAST):
    return COMMAND, bytes([block]) + counted(bytes([code]) + data)


def values(given):
    """Elements of LS."""
    data = numbers(len(given), *given) + struct.pack(f"<{len(given)}I", *given.values())
    return PARAMETERS, bytes([LAST]) + data + bytes(2)


def commit(stamp):
    return command(COMMIT, struct.pack("<I", stamp))


class Tool:
    def __init__(self, module):
        self.module, self.speed = module.address, module.settings.get("time", 1)
        self.address, _ = loopback_addresses()
        self.link, self.handle = None, 0

    def datagram(self, code):
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as datagrams:
            datagrams.bind((self.address, 0))
            datagrams.sendto(struct.pack("<BHB", 0, code, 1), (self.module, 4987))

    def connect(self):
        """Asks for a link until the module makes one; it may be off."""
        self.close()
        with socket.create_server((self.address, 4988)) as server:
            server.settimeout(1)
            end = time.monotonic() + PATIENCE
            while not self.link:
                self.datagram(1003)
                try:
                    self.link, _ = server.accept()
                except TimeoutError:
                    if time.monotonic() > end:
                        raise
        self.link.settimeout(PATIENCE)

    def close(self):
        if self.link:
            self.link.close()
        self.link = None

    def receive(self, size):
        data = self.link.recv(size, socket.MSG_WAITALL)
        if len(data) < size:
            raise ConnectionError
        return data

    def answer(self):
        """The result and the data of the reply to the last request. Those to requests over the link
        before may still come."""
        data, handle = b"", None
        while handle != self.handle:
            head = self.receive(16)
            length, handle, number = struct.unpack("<H6xIB", head[:13])
            data += self.receive(length - 16)[:-4]
            if number & 0x80:
                handle = None
            elif handle != self.handle:
                data = b""
        return struct.unpack("<I", data[12:16])[0], data[21:]

    def send(self, service, data):
        self.handle = self.handle % 0xFFFF + 1
        head = struct.pack("<HHIIBHB", 16 + len(data), 0, 0, self.handle, 0, service, 0)
        self.link.sendall(head + data)

    def ask(self, request, troubled=False):
        """Repeats a request until it is answered. Answers the result, the data, and how often it
        was sent."""
        for sent in range(1, 100):
            try:
                if not self.link or (troubled and random.random() < 0.05):
                    self.connect()
                self.send(*request)
                if troubled and random.random() < 0.1:
                    time.sleep(random.choice((0, 0.1)))
                    raise ConnectionError
                return *self.answer(), sent
            except OSError:
                self.close()
        raise AssertionError(f"the module does not answer {request}")

    def read(self, code, size=None):
        result, data, _ = self.ask(command(code, b"" if size is None else struct.pack("<I", size)))
        assert result == DONE, (code, size)
        return data

    def pause(self):
        """Mostly short, up to a minute of the module's time. Not every tool keeps its link alive."""
        lives = random.random() < 0.5
        end = time.monotonic() + 60 * random.random() ** 30 / self.speed
        while (left := end - time.monotonic()) > 0:
            if lives:
                self.datagram(1004)
            time.sleep(min(left, 10 / self.speed))
