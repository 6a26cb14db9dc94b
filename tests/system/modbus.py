"""A Modbus master's side of a TCP connection, for tests that must know what became of a request."""

import contextlib
import socket
import struct

from module import PATIENCE, wait_for

PORT = 1502
READ_HOLDING, WRITE_REGISTERS = 3, 16


def connect(module):
    return socket.create_connection((module.address, PORT), PATIENCE)


def await_slave(module):
    """Connects as soon as the slave listens."""

    def attempt():
        with contextlib.suppress(ConnectionRefusedError):
            return connect(module)

    return wait_for(attempt, "the Modbus slave")


def ask(master, pdu):
    """The answer of slave 1, from its function code on; empty when it has closed the connection."""
    master.sendall(struct.pack(">HHHB", 1, 0, len(pdu) + 1, 1) + pdu)
    return master.recv(300)[7:]


def read(master, first, count):
    """Holding registers; none when the slave refuses or has gone."""
    data = ask(master, struct.pack(">BHH", READ_HOLDING, first, count))[2:]
    return struct.unpack(f">{len(data) // 2}H", data)


def write(master, first, *words):
    """Whether the slave confirms these holding registers; None when it has closed the connection."""
    head = struct.pack(">BHH", WRITE_REGISTERS, first, len(words))
    answer = ask(master, head + struct.pack(f">B{len(words)}H", 2 * len(words), *words))
    return answer == head if answer else None
