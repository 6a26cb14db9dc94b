"""Ladder and blocks share modules of every local type, while at random the ladder freezes or stops or
is downloaded anew, the module starts again, blocks move to points of the ladder or are deleted, and
signals change. Neither may harm the other: the wires, and what both read, are as a model of the rack
says. A valve that nobody drives keeps its signal, and has none after a start or in another module.

STEPS and SEED in the environment say how many such changes and which (docs/endurance.md).
"""

import os
import random
import re
import subprocess
import time
import unittest

from examples import ExampleTest

BLOCKS = """
device PLANT 7
macrocycle 100
block RACK HC
  IO_TYPE_R0 = 8AI 4AO 16DI 16DO
  IO_TYPE_R1 = 8DI4DO 8DO 8Temp 16Pul
  MODE_BLK.TARGET = Auto
block LT AI at 0
  XD_SCALE = 20 4 1211 2
  L_TYPE = 2
  CHANNEL = 1
  MODE_BLK.TARGET = Auto
block LV AO at 10
  XD_SCALE = 20 4 1211 2
  CHANNEL = {valve}
  MODE_BLK.TARGET = Cas+Auto
block PERMIT DI at 20
  CHANNEL = 200
  MODE_BLK.TARGET = Auto
block FAN DO at 35
  CHANNEL = 1010
  MODE_BLK.TARGET = Cas+Auto
block LAMP DO at 40
  CHANNEL = 1100
  MODE_BLK.TARGET = Cas+Auto
block OVEN TEMP
  CHANNEL = 1209
  MODE_BLK.TARGET = Auto
block FT PUL at 45
  CHANNEL = 1300
  PULSE_VAL = 1
  MODE_BLK.TARGET = Auto
link LT.OUT LV.CAS_IN
link PERMIT.OUT_D FAN.CAS_IN_D
link PERMIT.OUT_D LAMP.CAS_IN_D
"""
PUMP = """
block PUMP DO at 30
  CHANNEL = {}
  MODE_BLK.TARGET = Cas+Auto
link PERMIT.OUT_D PUMP.CAS_IN_D
"""
OF_BLOCKS, OF_LADDER = (300, 1010, 1100), (301, 311, 1011, 1101)
VALVES = (100, 101, 102)  # the second one is never a block's
CLOSED = -25  # per cent, without a signal
LADDER = """
inputs 20 21 100
outputs 30 31 101{group}
module 0.0 8AI scale=0..100
module 0.1 4AO scale=0..100
module 1.2 8Temp sensor=4 burnout=high
module 1.3 16Pul
LS1 = 100
LS2 = 1200
LS3 = 1300
FS0 = 0
LDFF 0
STM 0
LDC 201
STC 301; STC 311; STC 1011{lamp}
_MAI 0,1,0,1,2,3,4,5,6,7,0
MOVFF 2,1
_MAO 0,1,0,0,0,0,0,1,0,0,1
_TEMP 0,1,8,9,10,11,12,13,14,15,2,6
MOVFF 10,2
_ACC 0,1,1,2,2,3,3,3,4,5
MOVLF 4,3
_END
"""


class Model:
    """What the rack and both clients show."""

    def __init__(self):
        self.modes = dict.fromkeys(("freeze-inputs", "freeze-outputs", "save"), False)
        self.runs = self.has_lamp = True  # the program has an output in the module 1.1
        self.drives_valves = True
        self.freezes_at_run = False  # its inputs, as the order came while it was stopped
        self.pump = 300  # the channel of that block, None without it
        self.valve = 100
        self.left = {}  # what valves have that nobody has driven since
        self.permitted = self.started = self.level = self.speed = 0
        self.temperature, self.pulses, self.pulses_at_stop = 20, 0, 0
        self.seen = (0, 0)
        self.read = (20, 0)  # by the program: temperature and pulses
        self.wires = dict.fromkeys((*OF_BLOCKS, *OF_LADDER, *VALVES), 0)

    def settle(self):
        """The program has run for some scans, if it does."""
        if self.runs and not self.modes["freeze-inputs"]:
            self.begin()
        if not (self.runs and self.modes["freeze-outputs"]):
            on, speed = self.seen if self.runs and not self.modes["save"] else (0, 0)
            self.left = {} if self.runs and self.drives_valves else self.left
            self.wires = dict.fromkeys(self.wires, 0) | dict.fromkeys(OF_LADDER, on) | {101: speed}
            self.wires |= self.left
        if not self.has_lamp:
            self.wires[1101] = 0
        self.wires |= dict.fromkeys(OF_BLOCKS[1:], self.permitted) | {self.valve: self.level}
        if self.pump:
            self.wires[self.pump] = self.permitted

    def begin(self):
        """The program reads its inputs."""
        self.seen = (self.started, self.speed)
        self.read = (self.temperature, self.pulses - self.pulses_at_stop)

    def stop(self):
        """The last scan takes all pulses, also of frozen inputs. The total then begins anew. The
        valves that the program drives take their safe values."""
        self.left = {} if self.drives_valves else self.left
        self.read = (self.read[0], self.pulses - self.pulses_at_stop)
        self.pulses_at_stop = self.pulses

    def may_start(self):
        """A program that is stopped would begin without its frozen inputs."""
        return self.runs or not self.modes["freeze-inputs"]

    def shown(self):
        return [*self.wires.values(), *self.read, self.temperature, self.pulses]


class SharedModules(ExampleTest):
    def plug_second_rack(self):
        for slot, module in enumerate(("8DI4DO", "8DO", "8Temp", "16Pul")):
            self.shell(f"qkrm-rack plug 1.{slot} {module}")

    def shown(self):
        text = self.shell(
            "qkrm-rack show; qkrm-ladder read FS2 FS3;"
            "qkrm-blocks read OVEN.VALUE_2.VALUE FT.OUT_ACCUM.VALUE"
        )
        groups = {int(group): row.split() for group, row in re.findall(r" (\d{4})  out(.*)", text)}
        signals = [float(groups[channel // 10 * 10][channel % 10]) for channel in self.model.wires]
        valves = [round((current - 4) / 0.16) for current in signals[-3:]]
        values = [round(float(value)) for value in re.findall(r" = (.*)", text)]
        return [*map(int, signals[:-3]), *valves, *values]

    def change_signals(self):
        model = self.model
        model.permitted, model.started = random.choices([0, 1], k=2)
        model.level, model.speed = random.choices([0, 25, 50, 75], k=2)
        model.temperature = random.choice([20, 100, 300])
        more = random.randrange(500)
        model.pulses += more
        switch = ["off", "on"]
        self.shell(
            f"qkrm-rack set 200 {switch[model.permitted]}; qkrm-rack set 201 {switch[model.started]};"
            f"qkrm-rack set 1 {model.level}%; qkrm-rack set 2 {model.speed}%;"
            f"qkrm-rack set 1202 {model.temperature}C; qkrm-rack set 1300 {more}p"
        )

    def change_mode(self):
        mode = random.choice(list(self.model.modes))
        self.model.modes[mode] = on = not self.model.modes[mode]
        if mode == "freeze-inputs":
            self.model.freezes_at_run = on and not self.model.runs
        self.shell(f"qkrm-ladder mode {mode} {'on' if on else 'off'}")
        return f"{mode} {on}"

    def stop_or_run(self):
        self.model.runs = not self.model.runs
        if not self.model.runs:
            self.model.stop()
        elif self.model.freezes_at_run:
            self.model.freezes_at_run = False
            self.model.begin()
        else:  # also with frozen inputs the total begins anew
            frozen = self.model.modes["freeze-inputs"]
            self.model.read = (self.model.read[0] if frozen else self.model.temperature, 0)
        self.shell(f"qkrm-ladder {'run' if self.model.runs else 'stop'}")
        return f"runs: {self.model.runs}"

    def start_again(self, with_signals=True):
        if not self.model.may_start():
            return self.change_signals() if with_signals else None
        self.module.power_off()
        if random.random() < 0.5 and with_signals:
            self.change_signals()
        self.module.power_on()

    def blocks(self):
        pump = PUMP.format(self.model.pump) if self.model.pump else ""
        return BLOCKS.format(valve=self.model.valve) + pump

    def move_blocks(self):
        """To other points, or away; perhaps at the second attempt, as the module fails meanwhile. A
        block that it still has then follows its signal, until the second one takes it away."""
        before, level = (self.model.pump, self.model.valve), self.model.level
        self.model.pump = random.choice([300, 301, None])
        self.model.valve = random.choice([100, 102])
        blocks = self.blocks()
        if random.random() < 0.5:
            quiet = {"stdout": subprocess.DEVNULL, "stderr": subprocess.DEVNULL}
            line = "qkrm-blocks download -"
            with subprocess.Popen(line, stdin=subprocess.PIPE, **quiet, **self.options()) as attempt:
                attempt.stdin.write(blocks)
                attempt.stdin.close()
                time.sleep(random.uniform(0, 2))
                # The blocks that are still there follow their signals, and a frozen ladder keeps that.
                self.start_again(with_signals=not self.model.modes["freeze-outputs"])
        self.shell("qkrm-blocks download -", blocks)
        wires = dict(zip(self.model.wires, self.shown()))
        for channel, signal in zip(before, (self.model.permitted, self.model.level)):
            if channel and wires[channel] == signal:
                self.model.wires[channel] = signal
        if before[1] != self.model.valve:  # perhaps before its signal has changed
            was_left_first = wires[before[1]] == level
            self.model.left[before[1]] = level if was_left_first else self.model.level
        return f"pump: {self.model.pump}, valve: {self.model.valve}"

    def load_ladder(self, without="nothing"):
        has = self.model.has_lamp
        text = LADDER.format(group=" 110" if has else "", lamp="; STC 1101" if has else "")
        text = re.sub(f"(?m)^({without}).*\n", "", text.replace("; ", "\n"))
        result = self.try_shell("qkrm-ladder download -", text)
        self.assertEqual(result.returncode, 0, result.stderr)

    def download_ladder(self):
        """With the same modules, or one more or less."""
        self.model.has_lamp = random.random() < 0.5
        self.model.drives_valves = True
        self.load_ladder()
        return f"lamp: {self.model.has_lamp}"

    def leave_valves(self, close):
        """The ladder's next version has no valves, and the one behind it lists them and may drive
        them. In between they close, and before or after that a block may leave its own."""
        model = self.model

        def move_valve():
            model.left[model.valve] = model.level
            model.valve = random.choice([100, 102])
            self.shell("qkrm-blocks download -", self.blocks())

        def close_valves():
            close()
            model.left = dict.fromkeys(VALVES, CLOSED)

        self.load_ladder(without="module 0.1|LS1|_MAO")
        events = random.sample([move_valve, close_valves], k=2)
        for event in events:
            event()
        model.drives_valves = random.random() < 0.5
        self.load_ladder(without="nothing" if model.drives_valves else "_MAO")
        model.wires |= model.left  # also while outputs are frozen
        return f"{events[0].__name__}, valve: {model.valve}, driven: {model.drives_valves}"

    def start_between_downloads(self):
        return self.model.may_start() and self.leave_valves(self.start_again)

    def exchange_valves(self):
        def exchange():
            self.shell("qkrm-rack remove 0.1")
            self.expect("qkrm-blocks read RACK.MODULE_STATUS_R0_3", ["... = 0x0002"])
            self.shell("qkrm-rack plug 0.1 4AO")

        return self.leave_valves(exchange)

    def agrees(self, history):
        """Soon, and then it stays."""
        self.model.settle()
        expected = self.model.shown()
        self.await_rows("\n".join(history), [str(expected)], lambda: str(self.shown()))
        self.assertEqual(self.shown(), expected, history)

    def test_neither_harms_the_other(self):
        self.model = Model()
        self.plug_second_rack()
        self.shell("qkrm-blocks download -", self.blocks())
        self.download_ladder()
        self.shell("qkrm-ladder run")
        history = []
        self.change_signals()
        self.agrees(history)
        steps = {
            self.change_signals: 4,
            self.change_mode: 4,
            self.stop_or_run: 1,
            self.start_again: 1,
            self.move_blocks: 2,
            self.download_ladder: 1,
            self.start_between_downloads: 1,
            self.exchange_valves: 1,
        }
        for step in random.choices(list(steps), steps.values(), k=int(os.environ.get("STEPS", 4))):
            history.append(f"{step.__name__} {step() or ''}")
            self.agrees(history)

    def test_a_stop_takes_the_pulses_of_frozen_inputs(self):
        self.plug_second_rack()
        self.shell("qkrm-blocks download -", BLOCKS.format(valve=100))
        self.shell("qkrm-ladder download -", LADDER.format(group="", lamp="").replace("; ", "\n"))
        self.shell("qkrm-ladder run; qkrm-rack set 1300 50p; qkrm-rack set 1202 100C")
        self.expect("qkrm-ladder read FS2 FS3", ["FS2 = 100", "FS3 = 50"])
        self.shell("qkrm-ladder mode freeze-inputs on; qkrm-rack set 1300 30p; qkrm-rack set 1202 200C")
        self.expect("qkrm-blocks read FT.OUT_ACCUM.VALUE", ["FT.OUT_ACCUM.VALUE = 80"])
        self.shell("qkrm-ladder stop")
        self.expect("qkrm-ladder read FS2 FS3", ["FS2 = 100", "FS3 = 80"])

    def test_a_refused_group_leaves_the_points_to_their_blocks(self):
        blocks = BLOCKS.format(valve=100)
        self.shell("qkrm-blocks download -", blocks + PUMP.format(301))
        group = "block ALL SMDO at 50\n  CHANNEL = 309\nlink PERMIT.OUT_D ALL.IN_D1\n"
        result = self.try_shell("qkrm-blocks download -", blocks + PUMP.format(302) + group)
        self.assertEqual(result.returncode, 1, result.stderr)
        self.assertEqual(self.shell("qkrm-blocks read PUMP.CHANNEL"), "PUMP.CHANNEL = 301\n")


if __name__ == "__main__":
    unittest.main()
