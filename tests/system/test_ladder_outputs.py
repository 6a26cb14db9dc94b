"""What a ladder puts out changes by a finished scan, a save value or a host, and by nothing else.

At random the program runs, stops and freezes, a host sets a point, tools send every kind of order, new
versions use other modules, inputs change before the program runs, modules restart and change their
roles, and the valves' module is exchanged. Every write to the rack is recorded.

STEPS and SEED in the environment say how many such events and which (docs/endurance.md).
"""

import os
import random
import re
import struct
import tempfile
import time
import unittest

import ladder_tool
from examples import ExampleTest
from ladder_tool import Tool, command, commit, numbers, values
from module import wait_for
from pair import STANDBY, PairTest, history, shows
from plant import MOTOR, VALVE, Trace
from plant_edits import controller, transmitter, valve

# Of the points 310 to 312 the first is on at the beginning of a scan, and one of the others at its end.
# Both need a permit, which is always there; each version has it from another module.
# 314 would tell that the program does not drive the valves, as in a scan of which nothing is put out.
# The valves stand at 50 %; a scan that finds its relay off, as the last one does, wants 100 %.
LADDER = """
project PLANT
inputs 20 {permit}
outputs 30 31
module 0.1 4AO scale=0..100
LS0 = 100
FS1 = 20
FS2 = 100
FS3 = 50
LDFF 0
STM 0
STC 310
LDC 201
ANDC {permit}0
STC 311
{contacts}
LDNC 201
ANDC {permit}0
STC 312
LDFF 0
STRC 310
STNC 313
STNC 317
_SEL2 0,8,10,2,3,0
MOVFF 0,4
_MAO 0,7, 1,1,1,1, 4,4,4,4, 0
LDNM 7
STC 314
LDFF 0
STM 10
{blocks}
_END
"""
CONTACTS = {"short": 1, "long": 4000}
BLOCKS = """
device PLANT 7
macrocycle 50
block RACK HC
  IO_TYPE_R0 = 8AI 4AO 16DI 16DO
  MODE_BLK.TARGET = Auto
block LOGIC 1131 at 0
  MODE_BLK.TARGET = Auto
block PUMP DO at 5
  CHANNEL = 300
  MODE_BLK.TARGET = Cas+Auto
block DOSE AO at 10
  XD_SCALE = 20 4 1211 2
  CHANNEL = 103
  MODE_BLK.TARGET = Cas+Auto
block HALF CTRW at 15
  CT_VAL_1 = 50
  MODE_BLK.TARGET = Auto
link LOGIC.FFB_DO_1 PUMP.CAS_IN_D
link LOGIC.FFB_AO_1 DOSE.CAS_IN
link HALF.OUT_1 LOGIC.FFB_AI_1
"""
PUMP = """
block START DI at 0
  CHANNEL = 200
  MODE_BLK.TARGET = Auto
block PUMP DO at 5
  CHANNEL = 300
  MODE_BLK.TARGET = Cas+Auto
link START.OUT_D PUMP.CAS_IN_D
"""
LEVEL = transmitter("LT", 1, 0) + valve("LV", 100, 10) + "\nlink LT.OUT LV.CAS_IN\n"
JOINED = ["block DO B0", "block AO FD0", "block AI FS3", "tag LAMP 313"]
UNUSED = ["DI B{}", "DO B{}", "AI LD{}", "AI FD{}", "AO LS{}", "AO FS{}"]
UNUSED += ["MDI B{}", "MDO B{}", "MAI FD{}", "MAO FS{}"]

SAVE_PATTERN, LAMP = 0x80, 0x08
NAMELESS = 0x20  # no project names 315, so its save value is never put out
FORWARD, REVERSE = 0x02, 0x04
OPEN, HALF, SAFE, CLOSED = 4095, 3276, 2784, 2048  # counts of the valves
NO_SIGNAL = {0, CLOSED}  # the first one is what a start writes
SCANS = 10  # after which the rack has what an event has changed
SAVE_MODES, KEEP_LD, KEEP_FD, KEEP_B = 14, 9, 10, 12


class Outputs:
    """The last byte of the ladder's points, and the last counts of each valve."""

    def __init__(self, test):
        self.trace = Trace(test, wait=False)
        self.read, self.half = 0, None

    def news(self):
        """What has been written since: (output, value) pairs."""
        writes = self.trace.read()
        new, self.read = writes[self.read :], len(writes)
        for write in new:
            if write.module == MOTOR:
                yield ("pump", "points")[write.offset], write.value
            elif write.module == VALVE and write.offset == 0:
                if self.half is None:
                    self.half = write.value
                    continue
                high, self.half = self.half, None
                yield f"valve {high >> 4}", (high & 15) << 8 | write.value

    def forget_half(self):
        self.half = None


class LadderOutputs(ExampleTest):
    has_blocks = False
    permit = None  # the group of the module in use
    lists_valves = True

    # --- the plant -------------------------------------------------------------------------------

    def project(self):
        contacts = "LDC 201\n" * CONTACTS[self.length]
        blocks = "\n".join(self.joined)
        text = LADDER.format(contacts=contacts, permit=self.permit, blocks=blocks)
        return text if self.lists_valves else re.sub("(?m)^(module|_MAO|STC 314).*\n", "", text)

    def load(self):
        self.length = random.choice(list(CONTACTS))
        self.permit = random.choice([group for group in (100, 110, 120) if group != self.permit])
        self.shell(f"qkrm-rack plug 1.{self.permit % 100 // 10} 16DI; qkrm-rack set {self.permit}0 on")
        result = self.try_shell("qkrm-ladder --replace=PLANT download -", self.project())
        self.assertEqual(result.returncode, 0, result.stderr)

    def start_plant(self):
        self.history = ["start"]
        self.tool = Tool(self.module)
        self.addCleanup(self.tool.close)
        self.joined = JOINED if self.has_blocks else []
        self.modes = dict.fromkeys(("freeze-inputs", "freeze-outputs", "save"), False)
        self.load()
        if self.has_blocks:
            self.shell("qkrm-blocks download -", BLOCKS)
        self.order(command(SAVE_MODES, struct.pack("<HB", 310, SAVE_PATTERN | NAMELESS)))
        self.shell("qkrm-ladder run")
        self.runs, self.lamp, self.forward = True, 0, False
        self.resting_valves = {SAFE}  # what they have while the program is stopped
        self.rest = None  # what outputs show that nothing moves
        self.outputs = Outputs(self)
        self.shown = {}
        time.sleep(2)

    # --- what may be put out ---------------------------------------------------------------------

    def legal(self):
        """By output: what a finished scan, the save values or a host give it now."""
        if self.runs and self.modes["freeze-outputs"]:
            return {name: {value} for name, value in self.shown.items()}
        saved = self.modes["save"] or not self.runs
        seen = {FORWARD if self.forward else REVERSE}
        if self.modes["freeze-inputs"]:
            seen = {FORWARD, REVERSE}
        points = {SAVE_PATTERN | self.lamp} if saved else seen
        driven = {SAFE if saved else HALF}
        valves = {f"valve {i}": driven if self.runs else self.resting_valves for i in range(4)}
        linked = {"pump": {1}, "valve 3": {HALF}} if self.has_blocks else {"pump": {0}}
        return {"points": points} | valves | linked

    def watch(self, allowed, seconds):
        """No other value is written, and the last ones are those of now. A busy machine may hold
        the module up for longer than that."""
        end = time.monotonic() + seconds
        legal = self.legal()
        scans = SCANS if self.runs and self.modes["freeze-outputs"] else 0  # it writes nothing then

        def is_over():
            nonlocal scans
            for name, value in self.outputs.news():
                self.shown[name] = value
                self.assertIn(value, allowed[name] | legal[name], (name, allowed, self.history))
                scans += name == "points"
            return time.monotonic() > end and scans >= SCANS

        wait_for(is_over, f"{SCANS} scans")
        for name, value in self.shown.items():
            self.assertIn(value, legal[name], (name, self.history))

    # --- events ----------------------------------------------------------------------------------
    # Each answers what may be put out beside what was before and is after it.

    def order(self, *requests):
        for request in requests:
            result, *_ = self.tool.ask(request)
            self.assertEqual(result, ladder_tool.DONE, request)

    def change_input(self):
        self.forward = random.choice([True, False])
        self.shell(f"qkrm-rack set 201 {'on' if self.forward else 'off'}")

    def change_mode(self):
        mode = random.choice(list(self.modes))
        self.modes[mode] = not self.modes[mode]
        self.history[-1] += f" {mode} {self.modes[mode]}"
        self.shell(f"qkrm-ladder mode {mode} {'on' if self.modes[mode] else 'off'}")

    def stop_or_run(self):
        if not self.runs:
            self.change_input()
        self.runs = not self.runs
        self.resting_valves = {SAFE}
        self.lamp = 0
        self.history[-1] += f" {self.runs}"
        self.shell(f"qkrm-ladder {'run' if self.runs else 'stop'}")
        return {OPEN} if self.runs else set()

    def set_lamp(self):
        if self.has_blocks and not self.runs:
            self.lamp ^= LAMP
            self.shell(f"qkrm-ladder write LAMP={int(self.lamp != 0)}")

    def send_orders(self):
        """Some kinds alone, as a download without a session."""
        orders = [
            command(ladder_tool.IMAGE, numbers(0xFFFF) + b"image"),
            command(SAVE_MODES, struct.pack("<HB", 300, 0)),
            command(KEEP_LD, numbers(5)),
            command(KEEP_FD, numbers(7)),
            command(KEEP_B, numbers(0, 7, 8, 10, 11000)),
            values({random.randrange(1000, 2000): 7}),
        ]
        some = random.sample(orders, random.randint(1, 3))
        self.history[-1] += f" {[orders.index(order) for order in some]}"
        self.order(*some, commit(1))

    def download(self):
        self.load()
        self.history[-1] += f" {self.length}"

    def restart(self):
        self.module.power_off()
        list(self.outputs.news())
        self.outputs.forget_half()
        self.lamp = 0
        self.module.power_on()
        waking = range(0, 0x40, 0x10)  # while the modules hold their outputs off
        return {OPEN, SAVE_PATTERN, *waking}

    def leave_valves(self, close):
        """Nobody has them when they close, as that version does not list their module. The next one
        does, and they stay closed until a scan drives them."""
        self.lists_valves = False
        self.load()
        more = close() or set()
        self.lists_valves = True
        self.load()
        self.resting_valves = NO_SIGNAL
        self.shown |= {f"valve {i}": 0 for i in range(3 if self.has_blocks else 4)}
        return more | NO_SIGNAL

    def restart_between_downloads(self):
        return self.leave_valves(self.restart)

    def exchange_valves(self):
        def exchange():
            self.shell("qkrm-rack remove 0.1")
            if self.has_blocks:
                self.expect("qkrm-blocks read RACK.MODULE_STATUS_R0_3", ["... = 0x0002"])
            self.shell("qkrm-rack plug 0.1 4AO")

        return self.leave_valves(exchange)

    events = {change_input: 3, change_mode: 4, stop_or_run: 3, set_lamp: 2, send_orders: 4}
    events |= {download: 1, restart: 1, restart_between_downloads: 1, exchange_valves: 1}

    def test_outputs_have_a_reason(self):
        self.start_plant()
        steps = int(os.environ.get("STEPS", 6))
        self.watch(self.legal(), 2)
        for event in random.choices(list(self.events), self.events.values(), k=steps):
            self.history.append(event.__name__)
            allowed = self.legal()
            more = event(self) or set()
            self.watch({name: some | more for name, some in allowed.items()}, 1.5)


class BesideBlocks(LadderOutputs):
    has_blocks = True

    def draw_block_lines(self):
        """The pump, the dose and the valves stay bound to the same data, between others."""
        places = random.sample(range(3000, 6000, 64), random.randrange(8))
        self.joined = JOINED + [f"block {random.choice(UNUSED).format(place)}" for place in places]
        random.shuffle(self.joined)
        self.history[-1] += f" {self.joined}"

    def change_block_lines(self):
        self.draw_block_lines()
        self.load()

    def die_in_change(self):
        """Then the module has the lines of before, or the new ones."""
        self.draw_block_lines()
        with tempfile.NamedTemporaryFile("w") as file:
            print(self.project(), file=file, flush=True)
            tool = self.background(f"qkrm-ladder --replace=PLANT download {file.name}")
            time.sleep(random.random() / 2)
            self.module.power_off()
            tool.kill()
        return self.restart()

    events = LadderOutputs.events | {change_block_lines: 4, die_in_change: 3}


class DroppedOutputs(ExampleTest):
    """What nobody drives any more is off, and the ladder has what the blocks have left."""

    outlives_module = False  # a remote rack does
    valves = "module 0.1 4AO scale=0..100\nLS0 = 100\nFS0 = 50\nFS1 = 25\n"

    def load(self, program, project="P"):
        text = f"project {project}\noutputs 30 31\n{self.valves}{program}\n_END"
        result = self.try_shell("qkrm-ladder --replace=P download -", text)
        self.assertEqual(result.returncode, 0)
        return result.stdout + result.stderr

    def test_a_dropped_coil_has_no_save_value(self):
        self.load("LDM 5\nSTC 301\nSTC 302")
        tool = Tool(self.module)
        self.addCleanup(tool.close)
        tool.ask(command(SAVE_MODES, struct.pack("<HB", 300, 0x06)))
        self.shell("qkrm-ladder run")
        self.load("LDC 301\nSTM 6\nLDFF 0\nSTC 303\nSTNC 302")
        outputs = "qkrm-rack get 301; qkrm-rack get 302; qkrm-rack get 303"
        computed, saved = ["off", "off", "on"], ["off", "on", "off"]
        self.expect(outputs, computed)
        self.shell("qkrm-ladder stop")
        self.expect(outputs, saved)
        self.module.power_off()
        if self.outlives_module:
            time.sleep(4)
            self.expect(outputs, saved)
        self.module.power_on()
        self.expect(outputs, saved)
        self.shell("qkrm-ladder run")
        self.expect(outputs, computed)

    def test_an_output_stays_on_without_its_coil_only_where_others_can_switch_it(self):
        told = r"(?m)^(No coil|Nothing) .*: 301$"
        for line, can_switch in {
            "LDC 301\nSTM 5": False,
            "modbus discrete 0 301": False,
            "modbus coil 0 301": True,
            "tag MOTOR 301": True,
            "block DI 301": True,
        }.items():
            with self.subTest(line):
                self.load(f"{line}\nLDFF 0\nSTC 301")
                self.shell("qkrm-ladder run")
                self.expect("qkrm-rack get 301", ["on"])
                said = self.load(f"{line}\nLDFF 0\nSTC 302")
                self.expect("qkrm-rack get 302; qkrm-rack get 301", ["on", "on" if can_switch else "off"])
                self.assertEqual(re.findall(told, said), ["No coil"] * can_switch)
                said = self.load("LDC 301\nSTC 303")
                self.expect("qkrm-rack get 302; qkrm-rack get 301", ["off", "off"])
                self.assertEqual(re.findall(told, said), ["Nothing"] * can_switch)

    def test_a_relay_goes_off_with_its_last_coil_unless_others_can_switch_it(self):
        """Who reads it holds it no more than a contact does. Bools 8 and 9 are off."""
        lines = {20: "", 21: "modbus discrete 1024 B21", 22: "block DO B22 B22", 23: "_TONr 23,9,9,9"}
        lines |= {24: "_OR2 24,9,9", 25: "SRFFr 25,9,8", 26: "_VALO 26,9,9,9,9,9,9, 9,9,9,9,9, 9,9"}
        lines |= {27: "_SEL1 8,7,27,7,9,9", 8200: ""}
        others = {30: "tag RUN B30", 31: "modbus coil 1025 B31", 32: "block DI B32", 33: "block AI FS9 B33"}
        others |= {40: "block MDI B40", 10300: ""}
        relays = lines | others | {110: "SRFFr 8,110,8"}
        channels = [*range(300, 308), *range(310, 318)][: len(relays)]
        contacts = [f"LDM {relay}; STC {channel}" for relay, channel in zip(relays, channels)]
        program = "\n".join([*relays.values(), *contacts])
        outputs = "; ".join(f"qkrm-rack get {channel}" for channel in channels)
        self.load("LDFF 0\n" + "\n".join(f"STM {relay}" for relay in relays) + f"\n{program}")
        self.shell("qkrm-ladder run")
        self.expect(outputs, ["on"] * len(relays))
        told = self.load(program)
        self.expect(outputs, ["off" if relay in lines else "on" for relay in relays])
        self.assertIn(f"switches them:{''.join(f' B{relay}' for relay in others)}\n", told)

    def test_a_new_program_sees_what_a_block_has_on(self):
        self.shell("qkrm-rack set 200 on")
        self.shell("qkrm-blocks download -", BLOCKS.split("block LOGIC")[0] + PUMP)
        self.expect("qkrm-rack get 300", ["on"])
        for project in ("P", "P", "ANOTHER"):
            self.load("LDNC 300\nSTSM 10400\nLDFF 0\nSTM 10401", project)
            self.shell("qkrm-ladder run")
            self.expect("qkrm-ladder read B10401 B10400", ["... = 1", "... = 0"])
            self.shell("qkrm-ladder write B10401=0")

    def test_what_the_next_program_leaves(self):
        outputs = "qkrm-rack get 301; qkrm-rack get 101"
        for project in ("P", "ANOTHER"):
            with self.subTest(project):
                self.load("LDFF 0\nSTC 301\nSTM 0\n_MAO 0,1, 1,1,1,1, 0,0,0,0, 0")
                self.shell("qkrm-ladder run")
                self.expect(outputs, ["on", "11.998 mA"])
                told = self.load("LDFF 0\nSTM 0", project)
                self.assertIn("no instruction drives the module in slot 0.1 any more", told)
                self.expect(outputs, ["off", "11.998 mA"])

    def test_what_the_next_blocks_leave(self):
        self.shell("qkrm-rack set 200 on")
        for ladder in ("absent", "run", "stop", "only reads"):
            with self.subTest(ladder):
                if ladder != "absent":
                    self.load("LDC 300\nSTM 5" if ladder == "only reads" else "LDM 5\nSTC 300")
                    self.shell("qkrm-ladder run")
                self.shell("qkrm-blocks download -", BLOCKS.split("block LOGIC")[0] + PUMP)
                self.expect("qkrm-rack get 300", ["on"])
                self.shell("qkrm-ladder stop" if ladder == "stop" else "")
                self.shell("qkrm-blocks download -", "device PLANT 7\n")
                self.expect("qkrm-rack get 300", ["off"])

    def test_who_gets_an_output_goes_on_from_there(self):
        """The motor and the valve never move, as ladder and blocks want the same."""
        self.shell("qkrm-rack set 200 on; qkrm-rack set 1 50%")
        module, self.valves = self.valves, "inputs 20\n"
        motor = "LDPEC 200\nORC 300\nSTC 300\n"
        self.load(motor)
        self.shell("qkrm-ladder run")
        self.expect("qkrm-rack get 300", ["on"])
        outputs = Outputs(self)
        rack = BLOCKS.split("block LOGIC")[0].replace("macrocycle 50", "macrocycle 200")
        self.shell("qkrm-blocks download -", rack + PUMP + LEVEL)
        self.expect("qkrm-rack get 100", ["11.988 mA"])
        self.assertNotIn(("pump", 0), outputs.news())

        self.shell("qkrm-blocks download -", rack + PUMP)  # the valve is nobody's
        self.valves += module
        self.load(motor)
        self.shell("qkrm-blocks download -", rack + PUMP + LEVEL)
        self.shell("qkrm-blocks download -", rack)
        time.sleep(1)
        news = list(outputs.news())
        self.assertEqual({value for name, value in news if name == "valve 0"}, {HALF - 1})
        self.assertEqual({value for name, value in news if name == "pump"}, {1})

    def test_a_ladder_that_lists_a_module_opens_no_valve(self):
        """One block drives nothing, as it has no link. The other one has left its valve open, and a
        restart has closed it."""
        self.shell("qkrm-rack set 1 50%")
        rack = BLOCKS.split("block LOGIC")[0]
        alone = valve("LV", 100, 10).replace("Cas+Auto", "Auto\n  SP.VALUE = 50")
        module = self.valves
        for blocks, is_left in (alone, False), (LEVEL, True):
            with self.subTest(is_left=is_left):
                self.valves = ""
                self.load("LDFF 0\nSTM 0")
                self.shell("qkrm-blocks download -", rack + blocks)
                self.expect("qkrm-blocks read LV.READBACK.VALUE", ["... = 1..."])
                if is_left:
                    self.shell("qkrm-blocks download -", rack)
                    self.module.power_off()
                    self.module.power_on()
                outputs = Outputs(self)
                self.valves = module
                self.load("LDFF 0\nSTM 0")
                time.sleep(2)
                self.assertEqual({value for name, value in outputs.news() if name == "valve 0"}, {CLOSED})

    def test_a_controller_takes_its_valve_from_the_ladder_where_it_is(self):
        self.load("LDFF 0\nSTM 0\n_MAO 0,1, 1,1,1,1, 0,0,0,0, 0")
        self.shell("qkrm-ladder run; qkrm-rack set 1 50%")
        self.expect("qkrm-rack get 100", ["11.998 mA"])
        outputs = Outputs(self)
        loop = transmitter("LT", 1, 0) + controller("LIC", 5, 50, 3) + valve("LV", 100, 10)
        links = "\nlink LT.OUT LIC.IN\nlink LIC.OUT LV.CAS_IN\nlink LV.BKCAL_OUT LIC.BKCAL_IN\n"
        self.shell("qkrm-blocks download -", BLOCKS.split("block LOGIC")[0] + loop + links)
        self.expect("qkrm-blocks read LV.MODE_BLK.ACTUAL", ["... = Cas"])
        time.sleep(1)
        values = [value for name, value in outputs.news() if name == "valve 0"]
        self.assertLess(max(values) - min(values), 20)


class DroppedRemoteOutputs(ExampleTest):
    valves = ""
    load = DroppedOutputs.load
    outlives_module = True
    test_a_dropped_coil = DroppedOutputs.test_a_dropped_coil_has_no_save_value

    def setUp(self):
        super().setUp()
        self.module.power_off()
        self.shell("qkrm-rack new remote; qkrm-rack plug 0.3 16DO_IOR")
        self.module.power_on()


class InAPair(PairTest, LadderOutputs):
    def start_plant(self):
        self.start_alone()
        self.shell("qkrm-blocks download -", "device PLANT 7")  # only a device changes its role
        super().start_plant()
        self.join(self.second)

    def follow_active(self, active):
        self.module = active
        self.tool.close()
        self.tool = Tool(active)
        self.outputs.forget_half()

    def switch_over(self):
        self.settle()
        wait_for(lambda: self.try_shell("qkrm-blocks switch-over").returncode == 0, "a change of roles")
        self.follow_active(self.partner_of(self.module))

    def lose_active(self):
        self.settle()
        self.module.power_off()
        self.follow_active(self.partner_of(self.module))

    def watch(self, allowed, seconds):
        super().watch(allowed, seconds)
        if not (partner := self.partner_of(self.module)).process:
            self.join(partner)
            super().watch(allowed, seconds)

    def test_a_stop_is_not_undone(self):
        self.start_plant()
        allowed = self.legal()
        self.stop_or_run()
        self.shell("qkrm-ladder mode force on")  # forces nothing, and travels with the stop
        self.expect_in_standby("qkrm-ladder show", ["...force on"])
        self.module.power_off()
        self.follow_active(self.partner_of(self.module))
        self.watch(allowed, 5)

    events = LadderOutputs.events | {switch_over: 4, lose_active: 3}
    del events[LadderOutputs.restart], events[LadderOutputs.restart_between_downloads]


class InAPairBesideBlocks(InAPair):
    has_blocks = True
    draw_block_lines = BesideBlocks.draw_block_lines
    change_block_lines = BesideBlocks.change_block_lines

    def lose_active_behind_change(self):
        """As soon as the STANDBY can take over again, which may have been away."""
        standby = self.partner_of(self.module)
        was_away = random.random() < 0.5
        self.history[-1] += f" {was_away}"
        if was_away:
            standby.power_off()
        seen = len(history(standby))
        self.change_block_lines()
        if was_away:
            self.join(standby)
        else:
            wait_for(lambda: len(history(standby)) > seen, "the pair to notice the download")
            shows(standby, STANDBY, "Synchronized")
        self.module.power_off()
        self.follow_active(standby)
        self.expect("qkrm-blocks read LOGIC.MODE_BLK.ACTUAL", ["... = Auto"])

    events = InAPair.events | {change_block_lines: 4, lose_active_behind_change: 4}


if __name__ == "__main__":
    unittest.main()
