"""Several hosts change one running module at the same time: its ladder program, its blocks, and
single values, also by Modbus. Some of them die in the middle, and the module restarts. What was
confirmed stays until somebody changes it again, nothing is half there, and no output moves that
nobody has named.

Hosts, moments and changes are drawn at random. ROUNDS in the environment makes the test as long as
one likes (docs/endurance.md). Another kind of host is a class with its changes and facts.
"""

import collections
import contextlib
import itertools
import os
import pathlib
import random
import re
import struct
import subprocess
import tempfile
import threading
import time
import unittest

import ladder_tool as wire
import modbus
from examples import ExampleTest
from ladder_tool import Tool
from module import PATIENCE

BITS = [f"B{10240 + bit}" for bit in range(8)]
PRESETS = ["LS10", "LS11"]  # that no project names
SETTING = "LS14"  # the last one, which only the master names
VALVE_AT_30 = "8.793 mA"
# What the modules of the valve and of the lamp are told all the time, with the byte's number.
AT_REST = {("0.1", "0", "0B"), ("0.1", "0", "84"), ("0.3", "0", "01"), ("0.3", "1", "00")}


class History:
    """What hosts have asked for. `facts` names all that a change gives a value."""

    Change = collections.namedtuple("Change", "facts began ended confirmed")

    def __init__(self):
        self.changes = []

    def possible(self, fact):
        """The values that it may have when nobody changes anything: those that no confirmed change
        has followed. One whose end nobody has seen may have happened."""
        changes = [change for change in self.changes if fact in change.facts]
        latest = max(change.began for change in changes if change.confirmed)
        return {change.facts[fact] for change in changes if change.ended >= latest}


class Host(threading.Thread):
    """Makes one change after the other until it is stopped. Each kind of host has three methods:
    `prepare` makes the first changes, `draw_change` answers a command, its input and the facts that it
    changes, and `find` reads all these facts from the module."""

    def __init__(self, test):
        super().__init__()
        self.test, self.tool, self.stopped, self.complaints = test, None, False, []
        self.start()

    def run(self):
        """A person repeats what a tool that died has left half done, and others wait for."""
        while not self.stopped:
            change = self.draw_change()
            while self.make(*change) < 0:
                pass

    def make(self, line, text, facts):
        began = time.monotonic()
        self.tool = subprocess.Popen(
            f"exec {line}", stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.PIPE,
            **self.test.options(),
        )  # fmt: skip
        _, complaint = self.tool.communicate(text, PATIENCE)
        result = self.tool.returncode
        if result > 0:
            self.complaints.append(f"{line}: {complaint}")
        self.test.history.changes.append(
            History.Change(facts, began, time.monotonic(), result == 0)
        )
        return result

    def die(self):
        if self.tool:
            self.tool.kill()


class LadderHost(Host):
    numbers = iter(range(1, 1 << 30))

    @staticmethod
    def project(number):
        """The number is in a comment, in a setting, and in the bools that the end of the program sets."""
        lines = [f"project PLANT  # {number}", f"LS0 = {number}", "LS12 = 12", "FS0 = 30"]
        lines += ["block AO FS0", f"modbus holding 0 {SETTING}"]
        lines += ["block AO FS1"] * (number % 3)
        lines += ["outputs 30", "LDFF 0; STC 300"]
        lines += ["LDM 0; STM 1"] * random.Random(number).randrange(100, 3000)
        lines += [
            f"{'LDFF' if number >> bit & 1 else 'LDM'} 0; STM {name[1:]}"
            for bit, name in enumerate(BITS)
        ]
        return "\n".join([*lines, "_END\n"])

    @classmethod
    def prepare(cls, test):
        test.shell("qkrm-ladder download - && qkrm-ladder run", cls.project(0))
        return {"project": 0} | dict.fromkeys(PRESETS, 0)

    @classmethod
    def find(cls, test):
        text = test.shell("qkrm-ladder project")
        number = int(re.match(r"project PLANT  # (\d+)", text)[1])
        test.assertEqual(text, cls.project(number))
        rows = [f"LS0 = {number}"]
        rows += [f"{name} = {number >> bit & 1}" for bit, name in enumerate(BITS)]
        test.expect(f"qkrm-ladder read LS0 {' '.join(BITS)}", rows)
        values = re.findall(r"(\w+) = (\d+)", test.shell(f"qkrm-ladder read {' '.join(PRESETS)}"))
        return {"project": number} | {name: int(value) for name, value in values}

    def draw_change(self):
        number = next(self.numbers)
        if random.random() < 0.5:
            return "qkrm-ladder --replace=PLANT download -", self.project(number), {"project": number}
        preset = random.choice(PRESETS)
        return f"qkrm-ladder write {preset}={number}", "", {preset: number}


class BlockHost(Host):
    """Its files have the same loop, with other blocks around it."""

    numbers = iter(range(1, 1 << 20))

    @staticmethod
    def file(number):
        draw = random.Random(number)
        blocks = [
            "LOGIC 1131 at 0\n MODE_BLK.TARGET = Auto",
            "LV AO at 40\n XD_SCALE = 20 4 1211 2\n CHANNEL = 100\n MODE_BLK.TARGET = Cas+Auto",
            f"NOTE PID at 50\n GAIN = {number}",
            "HAND PID at 51",
            "SLAVE MBCF at 60\n TIME_TO_RESTART = 0",
        ]
        blocks += [f"X{tag} PID" for tag in draw.sample(range(20), draw.randrange(6))]
        draw.shuffle(blocks)
        rack = "RACK HC\n IO_TYPE_R0 = 8AI 4AO 16DI 16DO\n MODE_BLK.TARGET = Auto"
        lines = ["device PLANT 1", "macrocycle 100", *(f"block {one}" for one in (rack, *blocks))]
        return "\n".join([*lines, "link LOGIC.FFB_AO_1 LV.CAS_IN\n"])

    @classmethod
    def prepare(cls, test):
        test.shell("qkrm-blocks download -", cls.file(0))
        test.expect("qkrm-rack get 100", [VALVE_AT_30])
        return {"blocks": 0, "HAND.GAIN": 0}

    @classmethod
    def find(cls, test):
        read = test.shell("qkrm-blocks read NOTE.GAIN HAND.GAIN")
        number, gain = (int(value) for value in re.findall(r"= (\d+)", read))
        return {"blocks": number, "HAND.GAIN": gain}

    def draw_change(self):
        number = next(self.numbers)
        if random.random() < 0.5:
            return "qkrm-blocks download -", self.file(number), {"blocks": number}
        return f"qkrm-blocks write HAND.GAIN={number}", "", {"HAND.GAIN": number}


class Master(Host):
    """Counts up in a setting, as fast as it can."""

    count = 0

    @classmethod
    def prepare(cls, test):
        modbus.await_slave(test.module).close()
        return {SETTING: 0}

    @classmethod
    def find(cls, test):
        return {SETTING: int(test.shell(f"qkrm-ladder read {SETTING}").split()[-1])}

    def run(self):
        with contextlib.suppress(OSError), modbus.connect(self.test.module) as slave:
            while not self.stopped:
                Master.count += 1
                began = time.monotonic()
                answer = None
                with contextlib.suppress(OSError):
                    answer = modbus.write(slave, 0, self.count & 0xFFFF, self.count >> 16)
                self.test.history.changes.append(
                    History.Change({SETTING: self.count}, began, time.monotonic(), bool(answer))
                )
                if answer is None:
                    return

    def die(self):
        self.stopped = True


class SeveralHosts(ExampleTest):
    settings = {"time": 5}
    hosts = [LadderHost, LadderHost, BlockHost, BlockHost, Master]

    def change_together(self, event):
        """Answers what the output module has been told meanwhile."""
        with tempfile.NamedTemporaryFile() as output:
            trace = self.background("qkrm-rack trace", output)
            hosts = [host(self) for host in random.sample(self.hosts, 3)]
            time.sleep(random.uniform(0.2, 4))
            if event == "a host dies":
                random.choice(hosts).die()
                time.sleep(random.random())
            if event == "the module restarts":
                self.module.power_off()
                time.sleep(random.random())
                self.module.power_on()
            for host in hosts:
                host.stopped = True
            for host in hosts:
                host.join()
                if event != "the module restarts":
                    self.assertEqual(host.complaints, [])
            trace.terminate()
            trace.wait()
            written = pathlib.Path(output.name).read_text()
            return set(re.findall(r"module (0.[13])  byte  (\d) <- 0x(..)", written))

    def test_nothing_confirmed_is_lost(self):
        self.history = History()
        kinds = dict.fromkeys(self.hosts)
        for kind in kinds:
            self.history.changes.append(History.Change(kind.prepare(self), 0, 0, True))
        outcomes = collections.Counter()
        for _ in range(int(os.environ.get("ROUNDS", 6))):
            event = random.choice(["a host dies", "the module restarts", "nothing"])
            outputs = self.change_together(event)
            if event != "the module restarts":
                self.assertEqual(outputs, AT_REST, event)
            for kind in kinds:
                for fact, value in kind.find(self).items():
                    self.assertIn(value, self.history.possible(fact), (event, fact))
            outcomes[event] += 1
        confirmed = sum(change.confirmed for change in self.history.changes)
        print(f"{self.id()}: {dict(outcomes)}, {confirmed} of {len(self.history.changes)} confirmed")


class ToolOfItsOwn(threading.Thread):
    """Downloads projects and writes values as the wire formats say, in spite of all troubles."""

    numbers = iter(range(1, 4096))
    VALUE = 5  # of LS, which no project names
    PAUSE = 4  # seconds; longer ones may end a download

    def __init__(self, test, alone):
        super().__init__()
        self.test, self.alone, self.stopped, self.complaints = test, alone, False, []
        self.tool = Tool(test.module)
        self.start()

    @staticmethod
    def image(number):
        return [
            wire.command(wire.IMAGE, wire.numbers(0) + b"IMAGE ", 0),
            wire.command(wire.IMAGE, wire.numbers(0xFFFF) + b"%d" % number),
        ]

    @classmethod
    def project(cls, number, complete=False):
        """Copies an analog input to an output, and sets bools by the number's bits. What has not
        changed may be left out."""
        words = [*(115, 0, 29, 0), *(121, 0, 1, *range(8), 0), *(119, 1, 10)]
        words += [120, 0, 1, 9, 9, 9, 9, 10, 9, 9, 9, 1]
        for bit in range(12):
            words += [115 if number >> bit & 1 else 35, 2, 29, 10240 + bit]
        cuts = [0, *sorted(random.sample(range(1, len(words)), 3)), len(words)]
        parts = [wire.numbers(*words[a:b]) for a, b in itertools.pairwise(cuts)]
        blocks = [*enumerate(parts), (wire.LAST, wire.numbers(2))]
        program = [
            (wire.PROGRAM, bytes([block]) + wire.counted(part) + bytes(2)) for block, part in blocks
        ]
        settings = [wire.values({0: 0, 1: 100, 2: number, 6: number})]
        bools = [wire.command(wire.KEEP_BOOLS, wire.numbers(*range(10240, 10252)))]
        scale = struct.pack("<2f", 0, 100)
        analog = [
            wire.command(
                wire.ANALOG,
                struct.pack("<BHBHH", 1, 0, 1, 100, 0) + 8 * scale + bytes(1) + 4 * scale,
            )
        ]
        image = cls.image(number)
        lists = [program, settings, bools]
        lists += [one for one in (analog, image) if complete or random.random() < 0.5]
        random.shuffle(lists)
        facts = {"project": number, "stamp": number} | ({"image": number} if image in lists else {})
        session = wire.SESSION, wire.counted(b"PLANT") + bytes(4)
        return [session, *itertools.chain(*lists), wire.commit(number)], facts

    def draw_change(self):
        number = next(self.numbers)
        kind = random.random()
        if kind < 0.6:
            return self.project(number)
        if kind < 0.7:  # needs no commit
            return self.image(number), {"image": number}
        stamp = self.tool.read(wire.STAMP)
        facts = {"value": number, "stamp": int.from_bytes(stamp, "little")}
        return [wire.values({self.VALUE: number}), wire.commit(facts["stamp"])], facts

    def run(self):
        try:
            while not self.stopped:
                self.change(*self.draw_change())
        except AssertionError as failure:
            self.complaints.append(failure)
        self.tool.close()

    def change(self, requests, facts):
        """Goes on when a block is refused, as that may only mean that the module has it."""
        ends = random.random() < 0.8
        latest = time.monotonic()  # of what is no part of the image
        for request in requests:
            self.tool.pause()
            if self.stopped and not ends:
                return
            began = time.monotonic()
            result, _, sent = self.tool.ask(request, troubled=True)
            if self.code_of(request) != wire.IMAGE:
                latest = time.monotonic()
            elif time.monotonic() - latest > self.PAUSE / self.tool.speed:
                # It may count as one that has come alone.
                image = {"image": facts["image"]}
                self.test.history.changes.append(
                    History.Change(image, began, time.monotonic(), False)
                )
            if result != wire.DONE and not (sent > 1 and self.tells_of_repetition(request)):
                if self.alone:
                    self.complaints.append(f"{request} was refused, and nobody else is there")
                if request[0] == wire.SESSION:
                    return
        if result == wire.DONE or sent > 1:
            self.test.history.changes.append(
                History.Change(facts, began, time.monotonic(), result == wire.DONE)
            )

    @staticmethod
    def code_of(request):
        return request[1][3] if request[0] == wire.COMMAND else None

    def tells_of_repetition(self, request):
        return self.code_of(request) == wire.ANALOG


class ToolsOfTheirOwn(ExampleTest):
    settings = {"time": 10}

    def find(self):
        """Answers the facts, each from all places that have it."""
        tool = Tool(self.module)
        tool.connect()
        settings = struct.unpack("<7I", tool.read(wire.LS_READ, 28))
        bools = tool.read(wire.BOOLS_READ, 12)
        image = tool.read(wire.IMAGE_READ, int.from_bytes(tool.read(wire.IMAGE_SIZE), "little"))
        stamp = int.from_bytes(tool.read(wire.STAMP), "little")
        tool.close()
        number = sum(1 << bit for bit, value in enumerate(bools) if value)
        self.assertEqual(settings[:3] + settings[6:], (0, 100, number, number))
        self.assertTrue(image.startswith(b"IMAGE "), image)
        facts = {"project": number, "stamp": stamp, "image": int(image[6:])}
        return facts | {"value": settings[ToolOfItsOwn.VALUE]}

    def test_the_module_does_what_the_last_commit_answered(self):
        self.history = History()
        tool = Tool(self.module)
        requests, facts = ToolOfItsOwn.project(0, complete=True)
        for request in [*requests, (1802, b"\1")]:
            self.assertEqual(tool.ask(request)[0], wire.DONE)
        tool.close()
        self.history.changes.append(History.Change(facts | {"value": 0}, 0, 0, True))
        outcomes = collections.Counter()
        for number in range(int(os.environ.get("ROUNDS", 3))):
            event = random.choice(["one tool", "three tools", "the module restarts"])
            count = 3 if event == "three tools" else 1
            tools = [ToolOfItsOwn(self, alone=event == "one tool") for _ in range(count)]
            time.sleep(random.uniform(1, 5))
            if event == "the module restarts":
                self.module.power_off()
            for one in tools:
                one.stopped = True  # after this change, whose first part may be gone
            if event == "the module restarts":
                self.module.power_on()
            for one in tools:
                one.join()
                self.assertEqual(one.complaints, [])
            signal = 8 + number % 8
            self.shell(f"qkrm-rack set 1 {signal}mA")
            for fact, value in self.find().items():
                self.assertIn(value, self.history.possible(fact), (event, fact))
            self.await_steady("qkrm-rack get 100", signal, 0.1)
            outcomes[event] += 1
        confirmed = sum(change.confirmed for change in self.history.changes)
        print(f"{self.id()}: {dict(outcomes)}, {confirmed} of {len(self.history.changes)} confirmed")


if __name__ == "__main__":
    unittest.main()
