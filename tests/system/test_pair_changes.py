"""Hosts change a pair, and a take-over comes at a random moment. What was confirmed is there
afterwards, unless it is younger than docs/pair.md allows.

Changes, pauses and take-overs are drawn at random. ROUNDS in the environment makes the test as long
as one likes (docs/endurance.md). Another kind of change is a method, with a row in `read`.
"""

import collections
import os
import random
import re
import time
import unittest

import hse_peer as hse
from module import RUNNING, wait_for
from pair import ACTIVE, STANDBY, PairTest, has_shown, history, shows

OLDEST = 70  # seconds: two rounds of the comparison, with what they transfer
ROUNDS = int(os.environ.get("ROUNDS", 2))


class Changes(PairTest):
    KEYED = "HAND", "RACK", "1200", "1380"  # the last two are the resource and DIAG blocks

    # --- changes: each makes one with a new number, and answers the facts that it has changed -----

    def download_ladder(self, number):
        program = f"LDFF 0; STM {number % 9}; _END"
        text = f"project PAIRED\noutputs 30\nLS0 = {number}\nLS2 = 0\n{program}\n"
        self.shell("qkrm-ladder download -", text)
        return {"ladder": number}

    def run_or_stop_ladder(self, number):
        self.shell(f"qkrm-ladder {'run' if number % 2 else 'stop'}")
        return {"runs": number % 2}

    def write_preset(self, number):
        self.shell(f"qkrm-ladder write LS1={number}")
        return {"preset": number}

    def download_blocks(self, number):
        rack = "RACK HC\n IO_TYPE_R0 = 8AI 4AO 16DI 16DO\n MODE_BLK.TARGET = Auto"
        blocks = [rack, f"NOTE PID at 50\n GAIN = {number}", "HAND PID at 51"]
        blocks += [f"X{i} PID" for i in range(number % 3)]
        text = "\n".join(["device PAIR 1", "macrocycle 100", *(f"block {one}" for one in blocks)])
        self.shell("qkrm-blocks download -", text + "\n")
        return {"blocks": number}

    def write_parameter(self, number):
        """Of an ordinary block, or of one that tells of the module."""
        block = random.choice(self.KEYED)
        key = number % 255 + 1
        self.shell(f"qkrm-blocks write {block}.ALERT_KEY={key}")
        return {block: key}

    # --- what is there ----------------------------------------------------------------------------

    def read(self):
        ladder = self.shell("qkrm-ladder read LS0 LS1 && qkrm-ladder show")
        keys = " ".join(f"{block}.ALERT_KEY" for block in self.KEYED)
        blocks = re.findall(r"= (\d+)", self.shell(f"qkrm-blocks read NOTE.GAIN {keys}"))
        number, preset = re.findall(r"LS. = (\d+)", ladder)
        facts = dict(zip(("blocks", *self.KEYED), map(int, blocks), strict=True))
        runs = re.search(r"Program +(\w+)", ladder)[1] == "runs"
        return facts | {"ladder": int(number), "preset": int(preset), "runs": int(runs)}

    # --- take-overs -------------------------------------------------------------------------------

    def pull_plugs(self, module, how="unplug", port=""):
        self.shell(f"qkrm-cable {how} {module.state} {port}")

    def kill(self):
        """The heir acts, or has half an update and leaves the plant to the one that comes back."""
        killed, heir = self.module, self.partner_of(self.module)
        killed.power_off()
        wait_for(lambda: history(heir)[-1][1] in ("Stand Alone", "Upd. Sec. Fail"), "an outcome")
        self.pull_plugs(heir, "plug")
        took_over = history(heir)[-1][0] == ACTIVE
        killed.start()
        self.agree()
        return took_over

    def switch_over(self):
        """Answers whether the pair has obeyed."""
        heir = self.partner_of(self.module)
        if self.try_shell("qkrm-blocks switch-over").returncode != 0:
            return False
        wait_for(lambda: history(heir)[-1][0] == ACTIVE, "the other one to act")
        self.pull_plugs(heir, "plug")
        self.agree()
        return True

    def agree(self):
        """Waits until the pair is synchronised, whoever is ACTIVE."""

        def synchronised():
            shown = {history(m)[-1:][0]: m for m in (self.first, self.second) if history(m)}
            self.module = shown.get((ACTIVE, "Synchronized"), self.module)
            return shown.keys() == {(ACTIVE, "Synchronized"), (STANDBY, "Synchronized")}

        wait_for(synchronised, f"the pair: {history(self.first)}, {history(self.second)}")
        self.module.said(RUNNING)

    def test_what_was_confirmed_outlives_a_take_over(self):
        numbers = iter(range(1, 1 << 20))
        changes = [self.download_ladder, self.run_or_stop_ladder, self.write_preset]
        changes += [self.download_blocks, self.write_parameter]
        self.start_alone()
        for change in changes:
            change(next(numbers))
        self.join(self.second)
        outcomes = collections.Counter()
        for _ in range(ROUNDS):
            settled = self.read()
            made = []
            standby = self.partner_of(self.module)
            if random.random() < 0.5:  # both: the serial line alone is left
                self.pull_plugs(standby, port=random.choice(["", "A", "B"]))
            for change in random.choices(changes, k=random.randrange(1, 5)):
                made.append(change(next(numbers)))
                time.sleep(random.choice([0, random.random() * 4]))
            whole = collections.ChainMap(*reversed(made), settled)
            old = random.random() < 0.5
            if old:
                time.sleep(OLDEST / self.speed)
                self.settle()
            event = random.choice([self.kill, self.switch_over])
            took_over = event()
            self.pull_plugs(standby, "plug")
            found = self.read()
            for fact, value in found.items():
                possible = {whole[fact]}
                if took_over and not old and event == self.kill:
                    possible |= {settled[fact], *(one[fact] for one in made if fact in one)}
                self.assertIn(value, possible, f"{fact} after {event.__name__}: {made}")
            outcomes[event.__name__, "old" if old else "new", took_over] += 1
        print(f"{self.id()}: {dict(outcomes)}")


class SpareIsOff(PairTest):
    """The plant has blocks and no ladder. The ACTIVE dies, a host changes, stops or deletes the plant
    of its heir, and the dead one comes back before or after that, or when power returns to both: then
    both have what the host wanted."""

    def setUp(self):
        super().setUp()
        self.seen = []
        self.gain, self.runs = 0, False

    def download(self, number):
        """In place of all blocks that are there."""
        self.gain, self.runs = number, True
        self.block = f"LIC{number}"
        block = f"block {self.block} PID at 0\n GAIN = {number}\n"
        self.shell("qkrm-blocks download -", f"device TANK 7\nmacrocycle 200\n{block}")

    def write(self, number):
        self.gain = number
        self.shell(f"qkrm-blocks write {self.block}.GAIN={number}")

    def stop(self, number):
        self.write(number)
        self.runs = False
        self.shell("qkrm-blocks clear")

    def delete(self, _):
        """The whole plant, by a file without blocks."""
        self.gain, self.runs = None, True
        self.shell("qkrm-blocks download -", "device TANK 7\n")

    def read(self):
        if "TANK" not in self.shell("qkrm-blocks show"):
            hse.Host(self, self.module).assign().accepted()  # which starts nothing
        plant = self.shell("qkrm-blocks show")
        gain = None
        if " PID " in plant:
            gain = int(self.shell(f"qkrm-blocks read {self.block}.GAIN").split()[-1])
        return gain, "no schedule runs" not in plant

    def test_what_a_host_decides_without_the_spare_holds(self):
        self.start_alone()
        self.download(0)
        self.join(self.second)
        for number in range(1, ROUNDS + 1):
            spare, self.module = self.module, self.partner_of(self.module)
            spare.power_off()
            shows(self.module, ACTIVE, "Stand Alone")
            changes = [self.write, self.stop, self.delete] if self.gain is not None else []
            decide = random.choice([self.download, *changes])
            comes_first = random.random() < 0.5
            if comes_first:
                spare.start()
                time.sleep(random.uniform(0, 2))
            decide(number)
            fails = not comes_first and random.random() < 0.5
            if fails:
                self.module.power_off()
                self.module.start()
                has_shown(self.module, "no role yet", "Not defined")
            if not comes_first:
                spare.start()
            self.synchronised(active=self.module)
            what = f"{decide.__name__}, {'after' if comes_first else 'before'} the spare's start"
            what += ", with a power failure" if fails else ""
            self.assertEqual(self.read(), (self.gain, self.runs), what)


if __name__ == "__main__":
    unittest.main()
