"""Function block files that change a little between downloads: at a running plant, nothing changes
but what the edit names, whatever breaks off in the middle.

EDITS in the environment makes the random test as long as one likes (docs/endurance.md).
"""

import os
import pathlib
import random
import re
import subprocess
import tempfile
import time
import unittest

import hse_peer
from examples import ExampleTest
from module import wait_for
from plant import example

FIRST_INDEX, ROOM, SLOTS = 1200, 180, 40
ANNOUNCED = 2  # a download, in RES_STATUS
HUNT = 10  # converter counts within which the valve of a loop at rest moves
VALVES = """
block RACK HC
  IO_TYPE_R0 = 8AI 4AO
  MODE_BLK.TARGET = Auto
block FIXED AO at 40
  XD_SCALE = 20 4 1211 2
  CHANNEL = 100
  SP.VALUE = 50
  MODE_BLK.TARGET = Auto
block HAND PID at 41
  MODE_BLK.TARGET = Man
block LED AO at 42
  XD_SCALE = 20 4 1211 2
  CHANNEL = 101
  MODE_BLK.TARGET = Cas+Auto
link HAND.OUT LED.CAS_IN
link HAND.OUT FIXED.CAS_IN
link LED.BKCAL_OUT HAND.BKCAL_IN
"""


class File:
    """Blocks of which each puts out a number that no other one has ever had, and links at random."""

    def __init__(self):
        self.macrocycle, self.made = 100, 0
        self.blocks = {}  # by their tags; a block is its settings, and when it runs
        self.links = {}  # outputs by inputs
        self.published = set()
        self.place = 0  # of the valves among the blocks

    def text(self):
        lines = [f"device FIELD 1\nmacrocycle {self.macrocycle}"]
        for place, (tag, block) in enumerate(self.blocks.items()):
            lines += [VALVES] * (place == self.place)
            lines += [f"block {tag} PID at {block['at']}"]
            lines += [f"  {name} = {value}" for name, value in block.items() if name != "at"]
        lines += [VALVES] * (self.place >= len(self.blocks))
        lines += [f"link {output}.OUT {input}.IN" for input, output in self.links.items()]
        return "\n".join([*lines, *(f"publish {tag}.OUT" for tag in self.published), ""])

    def any_tag(self):
        return random.choice(list(self.blocks))

    # --- edits, which answer the tags that they name ---------------------------------------------

    def add(self):
        self.made += 1
        tag = f"B{self.made}"
        number = f"{self.made / 100:g}"
        new = {"at": random.randrange(40), "OUT.VALUE": number}
        new |= {"BKCAL_IN.STATUS": "Good", "MODE_BLK.TARGET": "Man"}
        order = list(self.blocks.items())
        order.insert(random.randrange(len(order) + 1), (tag, new))
        self.blocks = dict(order)
        if random.random() < 0.5:
            self.published.add(tag)
        return {tag}

    def remove(self):
        tag = self.any_tag()
        del self.blocks[tag]
        fed = {input for input, output in self.links.items() if output == tag}
        self.links = {i: o for i, o in self.links.items() if tag not in (i, o)}
        self.published.discard(tag)
        return {tag} | fed

    def rename(self):
        old = self.any_tag()
        self.made += 1
        new = f"B{self.made}"
        swap = {old: new}
        self.blocks = {swap.get(tag, tag): block for tag, block in self.blocks.items()}
        self.links = {swap.get(i, i): swap.get(o, o) for i, o in self.links.items()}
        self.published = {swap.get(tag, tag) for tag in self.published}
        return {old, new} | {i for i, o in self.links.items() if o == new}

    def set_value(self):
        tag = self.any_tag()
        name, value = random.choice(
            [
                ("GAIN", random.randrange(1, 50)),
                ("HI_LIM", random.randrange(50, 90)),
                ("CONTROL_OPTS", random.choice(["0x0001", "0x0002"])),  # only out of service
            ]
        )
        self.blocks[tag] = self.blocks[tag] | {name: value}
        return {tag}

    def link(self):
        output, input = self.any_tag(), self.any_tag()
        if self.links.pop(input, None) != output:
            self.links[input] = output
        return {input}

    def publish(self):
        tag = self.any_tag()
        self.published ^= {tag}
        return {tag}

    def reschedule(self):
        self.macrocycle = random.choice([100, 150, 200])
        return set()

    def move(self):
        self.place = random.randrange(len(self.blocks) + 1)
        return set()


EDITS = [File.add, File.remove, File.rename, File.set_value, File.link, File.publish]
EDITS += [File.add, File.reschedule, File.move]


class BlockDownloads(ExampleTest):
    def setUp(self):
        super().setUp()
        self.seen = []

    def slots(self):
        """Where the blocks are, by their tags. The tool has no part in it."""
        host = hse_peer.Host(self, self.module)
        host.connect(hse_peer.BLOCK_VFD, "FIELD")
        found = {}
        for slot in range(SLOTS):
            header = host.read(FIRST_INDEX + ROOM * slot)
            if not header.error:
                found[header.parameters[:32].decode().strip()] = slot
        host.open_session("FIELD")  # the second one closes it
        return found

    def counters(self, tags):
        """What counts every change of a module's configuration."""
        revisions = " ".join(f"{tag}.ST_REV" for tag in tags)
        return self.shell(f"qkrm-blocks read 302 {revisions}")

    def values(self, tags):
        """What no line of the file says."""
        names = [f"{tag}.{name}" for tag in tags for name in ("RESET", "OUT.VALUE", "MODE_BLK.TARGET")]
        return self.shell(f"qkrm-blocks read {' '.join(names)}").splitlines() if names else []

    def assert_equals(self, file):
        shown = self.shell("qkrm-blocks show")
        tags = set(re.findall(r"(?m)^block (\w+) +(?:PID|AO|HC) ", shown))
        self.assertEqual(tags, {*file.blocks, "RACK", "FIXED", "HAND", "LED"})
        links = {f"link {o}.OUT {i}.IN" for i, o in file.links.items()}
        links |= set(re.findall("link .*", VALVES))
        links |= {f"publish {tag}.OUT" for tag in file.published}
        self.assertEqual(set(re.findall("(?m)^(?:link|publish) .*", shown)), links)
        self.assertIn(f"macrocycle {file.macrocycle} ms", shown)
        status = self.shell("qkrm-blocks read 1200.RES_STATUS").split()[-1]
        self.assertFalse(int(status, 16) & ANNOUNCED)
        rows = [
            f"{tag}.{name} = {value}"
            for tag, block in file.blocks.items()
            for name, value in block.items()
            if name != "at"
        ]
        read = self.shell(f"qkrm-blocks read {' '.join(row.split()[0] for row in rows)}")
        self.assertEqual(re.sub(r" \(.*\)", "", read).splitlines(), rows)

    def watch_valves(self):
        """From now on. A module that starts writes more than their values at first."""
        self.expect("qkrm-rack get 100; qkrm-rack get 101", ["8.9...", "13.9..."])
        time.sleep(0.5)
        self.trace = tempfile.NamedTemporaryFile()
        self.addCleanup(self.trace.close)
        self.tracer = self.background("qkrm-rack trace", self.trace)

    def assert_valves_rest(self):
        def written():
            return re.findall("module 0.1 .* <- (.*)", pathlib.Path(self.trace.name).read_text())

        wait_for(lambda: len(written()) >= 4, "the valves' values")
        self.tracer.kill()
        first = set(written()[:4])
        self.assertEqual(len(first), 4, "two values of two bytes each")
        self.assertEqual(set(written()), first)

    def tear(self, text):
        """A download whose tool dies at any moment, and sometimes the module with it."""
        tool = subprocess.Popen(
            "exec qkrm-blocks download - >/dev/null 2>&1", stdin=subprocess.PIPE, **self.options()
        )
        tool.stdin.write(text)
        tool.stdin.close()
        time.sleep(self.duration * random.random() ** 3)
        tool.kill()
        tool.wait()
        if random.random() < 0.2:
            self.assert_valves_rest()
            self.module.power_off()
            self.module.power_on()
            self.watch_valves()

    def subscribe(self, file):
        """The reader gets all values; answers them by its blocks."""
        tags = sorted(file.published)
        blocks = "".join(f"block R{tag} PID at 0\nsubscribe R{tag}.IN FIELD/{tag}.OUT\n" for tag in tags)
        self.shell(f"{self.reader} download -", f"device READER 2\nmacrocycle 100\n{blocks}")
        return {f"R{tag}": file.blocks[tag]["OUT.VALUE"] for tag in tags}

    def read_values(self, subscribed):
        names = " ".join(f"{tag}.IN" for tag in subscribed)
        rows = self.shell(f"{self.reader} read {names}") if names else ""
        return dict(re.findall(r"(\w+)\.IN = Good\S* (\S+)", rows))

    def assert_reads(self, subscribed, unnamed):
        """A value is that of its block, or not good. It is good unless an edit has named the block."""
        time.sleep(0.5)  # until a lost value is stale
        values = self.read_values(subscribed)
        self.assertLessEqual(values.items(), subscribed.items())
        wait_for(lambda: unnamed <= self.read_values(subscribed).keys(), f"the values of {unnamed}")

    def test_changes_nothing_but_what_each_edit_names(self):
        second = self.second_module()
        self.reader = f"qkrm-blocks --module={second.address}"
        file = File()
        for _ in range(5):
            file.add()
        began = time.monotonic()
        self.shell("qkrm-blocks download -", file.text())
        self.duration = time.monotonic() - began
        self.expect("qkrm-blocks read LED.MODE_BLK.ACTUAL", ["... = Cas"])
        self.shell("qkrm-blocks write HAND.OUT.VALUE=62 FIXED.SP.VALUE=31")  # the file says otherwise
        self.expect("qkrm-rack get 100; qkrm-rack get 101", ["8.9...", "13.9..."])
        self.watch_valves()
        subscribed, unnamed = self.subscribe(file), set(file.published)
        for _ in range(int(os.environ.get("EDITS", 4))):
            slots, values = self.slots(), self.values(file.blocks)
            edit = random.choice(EDITS if len(file.blocks) > 2 else [File.add])
            named = edit(file)
            with self.subTest(edit=edit.__name__, named=named, text=file.text()):
                if random.random() < 0.5:
                    self.tear(file.text())
                self.shell("qkrm-blocks download -", file.text())
                self.assert_equals(file)
                for tag, slot in self.slots().items():
                    if tag not in named:
                        self.assertEqual(slot, slots[tag], tag)
                kept = [value for value in values if value.split(".")[0] not in named]
                self.assertLessEqual(set(kept), set(self.values(file.blocks)))

                counted = self.counters(file.blocks)
                self.shell("qkrm-blocks download -", file.text())
                self.assertEqual(self.counters(file.blocks), counted, "the same file changes nothing")

                unnamed -= named
                self.assert_reads(subscribed, {f"R{tag}" for tag in unnamed})
                if random.random() < 0.3:
                    subscribed, unnamed = self.subscribe(file), set(file.published)
        self.assert_valves_rest()

    def test_a_loop_at_work_feels_no_change_around_it(self):
        file = example("level.blocks") + "link LT.OUT LIC.FF_VAL\n"
        self.shell("qkrm-blocks download -", file)
        self.background("qkrm-rack simulate 100 1")
        self.await_steady("qkrm-blocks read LT.OUT.VALUE", 60, 0.1)
        filter = """
            block FILTER SARTH at 10
              ARITH_TYPE = 7
              GAIN = 1
              RANGE_HI = 1000
              RANGE_LO = -1000
              OUT_RANGE = 100 0 1342 2
              MODE_BLK.TARGET = Auto
            link LT.OUT FILTER.IN
            link FILTER.OUT LIC.IN"""
        loop = file[file.index("block LIC") :]
        tuned = loop.replace("RESET = 2.5", "RESET = 3").replace("LIC", "LC")
        linked = tuned.replace("LC.FF_VAL", "LC.TRK_VAL").replace("LC", "LIC")
        for old, new, told in (
            ("block LT", "block NEW PID at 60\nblock LT", ""),
            ("LIC", "LC", "LIC is now called LC\n"),
            ("LC", "LIC", "LC is now called LIC\n"),
            (loop, tuned, "LIC is now called LC\n"),
            (tuned, linked, "LC is now called LIC\n"),
            ("L_TYPE = 2", "L_TYPE = 2\nIO_OPTS = 0x0400", "LT goes out of service"),
            ("8AI 4AO", "8AI 4AO 16DI", "RACK goes out of service"),
            ("link LT.OUT LIC.IN", filter, "LIC.IN gets another source\n"),
            (filter, "link LT.OUT LIC.IN", "FILTER is removed\n"),
            ("block NEW PID at 60\n", "", "NEW is removed\n"),
        ):
            file = file.replace(old, new)
            with self.subTest(new=new), tempfile.NamedTemporaryFile() as trace:
                tracer = self.background("qkrm-rack trace", trace)
                self.assertIn(told, self.shell("qkrm-blocks download -", file))
                tracer.kill()
                written = re.findall("module 0.1 .* <- (.*)", pathlib.Path(trace.name).read_text())
                counts = [int(a + b[2:], 16) for a, b in zip(written[::2], written[1::2])]
                self.assertLess(max(counts) - min(counts), HUNT)

    def test_blocks_take_changed_settings_into_use(self):
        file = """device T 1
            macrocycle 100
            block SUM FMTH at 0
              EXPRESSION_1 = AO1 = 1 + 2
              OP_CMD_FMTH = 1
              MODE_BLK.TARGET = Auto
            block MODBUS MBCF at 10
              DEVICE_ADDRESS = 1
              TIME_TO_RESTART = 0"""
        self.shell("qkrm-blocks download -", file)
        values = "qkrm-blocks read SUM.OUT_1.VALUE MODBUS.ON_APPLY"
        self.expect(values, ["... = 3", "... = 0"])
        changed = file.replace("1 + 2", "2 + 2").replace("ADDRESS = 1", "ADDRESS = 9")
        self.shell("qkrm-blocks download -", changed)
        self.expect(values, ["... = 4", "... = 1"])


if __name__ == "__main__":
    unittest.main()
