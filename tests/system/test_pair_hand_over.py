"""Hosts ask for changes of roles while others write settings, press buttons, stop the program and
pull cables. What was confirmed or switched is so afterwards, in both modules, one of them acts, and
the host that has asked was told the truth.

ROUNDS and SEED in the environment make the tests as long as one likes (docs/endurance.md).
"""

import collections
import os
import random
import re
import time
import unittest

from module import wait_for
from pair import ACTIVE, STANDBY, PairTest, history

ROUNDS = int(os.environ.get("ROUNDS", 4))
SETTINGS = 300
CABLES = {"all": "", "Ethernet": "cut", "serial": "unplug"}


class HandOver(PairTest):
    """With a shared rack."""

    inputs, outputs, start_button, stop_button, motor = "20", "30", 200, 201, 301
    blocks = """device PLANT 7
        macrocycle 200
        block HAND PID at 0
          MODE_BLK.TARGET = Man
    """ + "".join(f"block X{n} PID at {n % 100 + 1}\n" for n in range(30))

    def setUp(self):
        super().setUp()
        self.story = []
        self.outcomes = collections.Counter()

    def start_plant(self):
        self.start_alone()
        self.shell("qkrm-blocks download -", self.blocks)
        settings = "".join(f"LS{n} = 0\n" for n in range(SETTINGS))
        program = f"""
            inputs {self.inputs}
            outputs {self.outputs}
            {settings}
            LDC {self.start_button}
            ORM 0
            ANDNC {self.stop_button}
            STM 0
            STC {self.motor}
            _END
        """
        self.shell("qkrm-ladder download -; qkrm-ladder run", program)
        self.facts = {"settings": 0, "gain": 0.0, "motor": "off", "runs": True}
        self.join(self.second)

    def tell(self, tool, command):
        """Until it is confirmed, by whichever module is ACTIVE."""

        def is_done():
            self.asked = self.partner_of(self.asked)
            return self.try_shell(f"{tool} --module={self.asked.address} {command}").returncode == 0

        wait_for(is_done, command[:40])

    # --- what happens meanwhile: each leaves a fact -----------------------------------------------

    def write_settings(self, number):
        count = random.choice([1, 20, SETTINGS])
        values = (f"LS{n}={number}" for n in range(SETTINGS - count, SETTINGS))
        self.tell("qkrm-ladder", f"write {' '.join(values)}")
        self.facts["settings"] = number

    def write_block(self, number):
        self.tell("qkrm-blocks", f"write HAND.GAIN={number}")
        self.facts["gain"] = float(number)

    def press_button(self, _):
        """Until the motor obeys."""
        if not self.facts["runs"]:
            return
        on = self.facts["motor"] == "off"
        button = self.start_button if on else self.stop_button
        self.shell(f"qkrm-rack set {button} on")
        self.facts["motor"] = "on" if on else "off"
        self.expect(f"qkrm-rack get {self.motor}", [self.facts["motor"]])
        self.shell(f"qkrm-rack set {button} off")

    def stop_or_run(self, _):
        runs = not self.facts["runs"]
        self.tell("qkrm-ladder", "run" if runs else "stop")
        self.facts |= {"runs": runs, "motor": "off"}

    def pull_everything(self, _):
        self.cables("cut", "unplug")

    # --- the round --------------------------------------------------------------------------------

    def cables(self, *steps):
        standby = self.partner_of(self.module)
        for step in steps:
            place = self.cable if step in ("cut", "mend") else standby.state
            self.shell(f"qkrm-cable {step} {place}")

    def agree(self):
        """Waits until the pair is synchronised, whoever is ACTIVE."""

        def synchronised():
            shown = {history(m)[-1]: m for m in (self.first, self.second)}
            self.module = shown.get((ACTIVE, "Synchronized"), self.module)
            return shown.keys() == {(ACTIVE, "Synchronized"), (STANDBY, "Synchronized")}

        wait_for(synchronised, f"the pair: {history(self.first)}, {history(self.second)}")

    def read(self, module):
        at = f"--module={module.address}"
        text = self.shell(f"qkrm-ladder {at} read LS0 LS{SETTINGS - 1}; qkrm-ladder {at} show")
        gain = self.shell(f"qkrm-blocks {at} read HAND.GAIN")
        runs = re.search(r"Program +(\w+)", text)[1] == "runs"
        return {
            "settings": int(re.search(rf"LS{SETTINGS - 1} = (\d+)", text)[1]),
            "gain": float(gain.split()[-1]),
            "runs": runs if module is self.module else self.facts["runs"],  # a STANDBY waits
            "motor": self.shell(f"qkrm-rack get {self.motor}").strip(),
        }

    def live_through(self, number):
        old = self.module
        self.asked = self.partner_of(old)
        medium = random.choice(list(CABLES))
        self.story.append(f"{medium} cables")
        if CABLES[medium]:
            self.cables(CABLES[medium])
        self.let_pass(random.choice([0, 40, 40]))
        changes = [self.write_settings, self.write_block, self.press_button, self.stop_or_run]
        drawn = random.choices(changes, k=random.randrange(1, 4))
        if random.random() < 0.2:
            drawn.append(self.pull_everything)
        asked = random.randrange(len(drawn) + 1)
        request = None
        for place, change in enumerate([*drawn, None]):
            if place == asked:
                self.story.append("switch-over")
                before = len(history(old))
                request = self.background(f"qkrm-blocks --module={old.address} switch-over")
                self.let_pass(random.choice([0, 0, 1, 3]))
            if change:
                self.story.append(change.__name__)
                change(number)
        obeyed = request.wait(60) == 0
        self.story.append("obeyed" if obeyed else "refused")
        self.outcomes[medium, self.story[-1]] += 1

        def stepped_down():
            return STANDBY in [role for role, _ in history(old)[before:]]

        if obeyed:  # the module answers first, and then shows its role
            wait_for(stepped_down, "the change of which the host was told")
        self.shell(f"qkrm-cable mend {self.cable}")
        for module in (self.first, self.second):
            self.shell(f"qkrm-cable plug {module.state}")
        self.agree()
        self.assertEqual(stepped_down(), obeyed, "what the host was told")
        self.assertEqual(self.read(self.module), self.facts)
        standby = self.partner_of(self.module)
        wait_for(lambda: self.read(standby) == self.facts, f"{self.facts} in the STANDBY too")
        self.let_pass(random.choice([0, 7]))  # the hold-off

    def let_pass(self, seconds):
        """Of the modules' time."""
        time.sleep(seconds / self.speed)

    def live(self):
        self.start_plant()
        for number in range(1, ROUNDS + 1):
            self.story.append(f"\n{number}:")
            try:
                self.live_through(number)
            except AssertionError as failure:
                raise AssertionError(f"{failure}\nafter {', '.join(self.story)}") from None
        print(f"{self.id()}: {dict(self.outcomes)}")

    def test_what_is_told_and_switched_outlives_the_change(self):
        self.live()


class RemoteRack(HandOver):
    kind_of_rack = "remote"
    inputs, outputs, start_button, stop_button, motor = "10 11", "20 21", 100, 101, 206

    def setUp(self):
        super().setUp()
        self.shell("qkrm-rack plug 0.1 16DI_IOR; qkrm-rack plug 0.2 16DO_IOR")


if __name__ == "__main__":
    unittest.main()
