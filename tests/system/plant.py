"""A plant on a pair, for the tests of its take-overs and for their benchmark: a level loop, a motor
with a seal-in and a timer, Modbus masters that write, and a watch on the rack."""

import collections
import contextlib
import datetime
import itertools
import re
import signal
import tempfile
import threading
import time

import modbus
from examples import PROJECT
from module import wait_for
from pair import PairTest

FIRST_SETTING = 10  # the masters write LS10 and those behind it
VALVE, MOTOR = "0.1", "0.3"  # their modules
VALVE_AT_60 = "13.591 mA"  # the converter's step below 13.6

Write = collections.namedtuple("Write", "time controller module offset value")


def example(name):
    with open(f"{PROJECT}/examples/{name}") as file:
        return file.read()


class Master(threading.Thread):
    """Counts up in a setting of the ladder, until it is stopped or loses its connection."""

    def __init__(self, module, number=0, pause=0.01):
        super().__init__(daemon=True)
        self.number, self.pause = number, pause
        self.setting = f"LS{FIRST_SETTING + number}"
        self.confirmed = None
        self.answer_times = []
        self.stopping = threading.Event()
        self.socket = modbus.await_slave(module)
        self.start()
        wait_for(lambda: self.confirmed, "a confirmed write")

    def run(self):
        with self.socket, contextlib.suppress(OSError):
            for count in itertools.count(time.monotonic_ns() // 1000000 % (1 << 30)):
                asked = time.monotonic()
                confirmed = modbus.write(self.socket, 2 * self.number, count & 0xFFFF, count >> 16)
                self.answer_times.append(time.monotonic() - asked)
                if confirmed:
                    self.confirmed = count
                if confirmed is None or self.stopping.wait(self.pause):
                    return

    def stop(self):
        """Answers the last count that was confirmed."""
        self.stopping.set()
        self.join()
        return self.confirmed


class Trace:
    """What the controllers write to the rack, from now on."""

    def __init__(self, test, wait=True):
        with tempfile.NamedTemporaryFile() as output:
            self.process = test.background("qkrm-rack trace", output)
            self.file = open(output.name)
        test.addCleanup(self.file.close)
        self.writes, self.unread = [], ""
        if wait:
            self.await_outputs_of(test.module)

    def read(self):
        *lines, self.unread = (self.unread + self.file.read()).split("\n")
        for line in lines:
            clock, controller, module, offset, value = re.match(
                r"(\S+) +controller (\d) +module (\S+) +byte +(\d+) <- (\S+)", line
            ).groups()
            when = datetime.datetime.combine(
                datetime.date.today(), datetime.time.fromisoformat(clock)
            )
            self.writes.append(
                Write(when.timestamp(), int(controller), module, int(offset), int(value, 16))
            )
        return self.writes

    def await_outputs_of(self, controller):
        """Waits until that module has written valve and motor some more times."""
        start, position = len(self.read()), controller.settings["controller"]

        def written():
            new = [write.module for write in self.read()[start:] if write.controller == position]
            return new.count(VALVE) >= 40 and new.count(MOTOR) >= 10

        wait_for(written, f"outputs of controller {position}")

    def stop(self):
        self.process.send_signal(signal.SIGINT)
        self.process.wait()
        self.read()

    def turns(self):
        """The controllers, each once for as long as it was the only writer."""
        return [position for position, _ in itertools.groupby(w.controller for w in self.writes)]

    def motor_writes(self):
        return [w for w in self.writes if (w.module, w.offset) == (MOTOR, 0)]

    def motor(self):
        return [w.value for w in self.motor_writes()]

    def valve(self):
        """Its converter counts. A scan writes their two bytes, and then the motor's."""
        scans = zip(self.writes, self.writes[1:], self.writes[2:])
        return [
            high.value << 8 | low.value
            for high, low, last in scans
            if (high.module, low.module, last.module) == (VALVE, VALVE, MOTOR)
            and high.controller == last.controller
        ]


class PlantTest(PairTest):
    masters = 1
    more_blocks = more_rungs = ""

    def start_plant(self):
        """On the first module alone: the motor has run up, and the valve stands at 60 %."""
        self.start_alone()
        slave = "block MODBUS MBCF at 60\n  TIME_TO_RESTART = 0\n"
        self.shell("qkrm-blocks download -", example("level.blocks") + slave + self.more_blocks)
        registers = "".join(
            f"modbus holding {2 * n} LS{FIRST_SETTING + n}\n" for n in range(self.masters)
        )
        rungs = example("motor.ladder").replace("_END", self.more_rungs + "_END")
        self.shell("qkrm-ladder download -; qkrm-ladder run", registers + rungs)
        self.shell("qkrm-rack set 1 60%; qkrm-rack set 201 on; qkrm-rack set 200 on")
        self.expect("qkrm-rack get 301", ["on"])
        self.shell("qkrm-rack set 200 off")
        self.expect("qkrm-blocks read LIC.MODE_BLK.ACTUAL", ["... = Auto"])
        level = self.value("qkrm-blocks read LT.OUT.VALUE")
        self.shell(f"qkrm-blocks write LIC.SP.VALUE={level} LIC.MODE_BLK.TARGET=Man")
        self.expect("qkrm-blocks read LIC.MODE_BLK.ACTUAL", ["... = Man"])
        self.shell("qkrm-blocks write LIC.OUT.VALUE=60")
        self.expect("qkrm-blocks read LIC.BKCAL_IN.VALUE", ["... = 60"])  # it has executed in Man
        self.shell("qkrm-blocks write LIC.MODE_BLK.TARGET=Auto")

    def value(self, line):
        return float(self.shell(line).split()[-1])
