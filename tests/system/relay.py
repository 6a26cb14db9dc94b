"""A host's way to a module on which messages are slow, lost, doubled or the last ones."""

import selectors
import socket
import threading
import time

from hse_peer import FMS_PORT, SM_PORT, WRITE, WRITE_ELEMENT
from module import loopback_addresses


def is_write(datagram):
    return int.from_bytes(datagram[2:4], "big") in (WRITE, WRITE_ELEMENT)


def mode_in(datagram):
    """The target mode that is written, or nothing. The tool's random signature may look like it."""
    TARGET = (1).to_bytes(4, "big")
    return datagram[20:21] if datagram[16:20] == TARGET else b""


class Relay(threading.Thread):
    """Has an address of its own, at which a host finds the module. `passes` tells of each message
    whether it does, or how often."""

    def __init__(self, test, delay=0, passes=lambda datagram, to_module: True):
        super().__init__(daemon=True)
        self.module, self.delay, self.passes = test.module, delay, passes
        self.address = loopback_addresses()[0]
        self.selector = selectors.DefaultSelector()
        self.hosts = {}  # the sockets toward the module, by port and host
        for port in FMS_PORT, SM_PORT:
            self.listen(self.address, port, lambda entry, port=port: self.take_request(entry, port))
        self.is_open = True
        test.addCleanup(self.close)
        self.start()

    def listen(self, address, port, take):
        entry = socket.socket(type=socket.SOCK_DGRAM)
        entry.bind((address, port))
        self.selector.register(entry, selectors.EVENT_READ, take)
        return entry

    def take_request(self, entry, port):
        datagram, host = entry.recvfrom(65535)
        if (port, host) not in self.hosts:
            self.hosts[port, host] = self.listen(
                self.address, 0, lambda way: self.take_answer(way, entry, host)
            )
        time.sleep(self.delay)
        for _ in range(self.passes(datagram, True)):
            self.hosts[port, host].sendto(datagram, (self.module.address, port))

    def take_answer(self, way, entry, host):
        datagram = way.recv(65535)
        for _ in range(self.passes(datagram, False)):
            entry.sendto(datagram, host)

    def run(self):
        while self.is_open:
            for key, _ in self.selector.select(0.1):
                key.data(key.fileobj)

    def close(self):
        self.is_open = False
        self.join()
        for key in list(self.selector.get_map().values()):
            key.fileobj.close()
        self.selector.close()
