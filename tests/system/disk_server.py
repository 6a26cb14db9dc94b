"""What lies below a test's disk: it can refuse single writes and lose power.

Started as `disk_server.py IMAGE ORDERS` with the machine at its standard input and output, which
speaks the protocol of network block devices. The file ORDERS names what the disk does now: "off", or
ranges of bytes in which every second write fails, of which some part may be there all the same.
"""

import errno
import os
import random
import struct
import sys

SECTOR = 512
OPTION_REPLY, REQUEST, REPLY = 0x3E889045565A9, 0x25609513, 0x67446698
GO, ACKNOWLEDGED, EXPORT, UNKNOWN = 7, 1, 3, (1 << 31) + 1
READ, WRITE, DISCONNECT = 0, 1, 2
CAN_FLUSH = 1 | 4

image = os.open(sys.argv[1], os.O_RDWR)


def receive(layout):
    return struct.unpack(layout, sys.stdin.buffer.read(struct.calcsize(layout)))


def send(layout, *values, data=b""):
    sys.stdout.buffer.write(struct.pack(layout, *values) + data)
    sys.stdout.buffer.flush()


def agree():
    """On what the disk is."""
    send(">8s8sH", b"NBDMAGIC", b"IHAVEOPT", 1)
    receive(">I")
    while True:
        _, option, length = receive(">8sII")
        sys.stdin.buffer.read(length)
        if option == GO:
            size = struct.pack(">HQH", 0, os.fstat(image).st_size, CAN_FLUSH)
            send(">QIII", OPTION_REPLY, option, EXPORT, len(size), data=size)
            send(">QIII", OPTION_REPLY, option, ACKNOWLEDGED, 0)
            return
        send(">QIII", OPTION_REPLY, option, UNKNOWN, 0)


def write(data, offset):
    """Answers 0 or the error."""
    with open(sys.argv[2]) as file:
        orders = file.read().split()
    if orders == ["off"]:
        return errno.EIO
    ranges = zip(map(int, orders[::2]), map(int, orders[1::2]))
    if random.random() < 0.5 and any(a < offset + len(data) and offset < b for a, b in ranges):
        for place in range(0, len(data), SECTOR):
            if random.random() < 0.5:
                os.pwrite(image, data[place : place + SECTOR], offset + place)
        return errno.EIO
    os.pwrite(image, data, offset)
    return 0


agree()
while True:
    _, _, kind, handle, offset, length = receive(">IHHQQI")
    if kind == DISCONNECT:
        break
    error = write(sys.stdin.buffer.read(length), offset) if kind == WRITE else 0
    found = os.pread(image, length, offset) if kind == READ else b""
    send(">IIQ", REPLY, error, handle, data=found)
