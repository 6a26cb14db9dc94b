"""Cables break, modules and remote racks lose their power and get it back, and the roles change, in
any order: then one module of the pair writes to the rack, or none does and each that runs says why.
A motor that was stopped stays so, and its buttons work.

STEPS in the environment makes the random tests as long as one likes (docs/endurance.md).
"""

import os
import random
import re
import shutil
import struct
import subprocess
import time
import unittest

from module import PATIENCE, PROGRAM
from pair import ACTIVE, STANDBY, PairTest, has_shown, history, shows
from plant import Trace

# A start alone listens for up to 8 s of its own time, and takes 3 s of the machine's to be sure that
# a cable has failed.
SETTLING = 5
REASONS = {"Sync Cable Fail", "Upd. Sec. Fail", "Role Conflict"}
OLDEST_DATA = 5  # seconds of a module, over the serial line


class Power(PairTest):
    """What a step does is said in a few words: "cut", "mend", "unplug 2", "plug 2", "kill 1",
    "start 1", "reset 1", "racks off", "racks on", "switch-over"."""

    inputs, outputs, coil = "20", "30", 300
    start_button, stop_button, motor = 200, 201, 301
    more_steps = ["switch-over"]

    def setUp(self):
        super().setUp()
        self.history = []

    def start_writing(self, blocks="macrocycle 1000\nblock X PID at 0\n"):
        """A ladder program writes an output in every scan of the ACTIVE, and runs a motor."""
        self.start_alone()
        self.shell("qkrm-blocks download -", f"device MOTOR 1\n{blocks}")
        program = f"""
            inputs {self.inputs}
            outputs {self.outputs}
            LDFF 0
            STC {self.coil}
            LDC {self.start_button}
            ORM 0
            ANDNC {self.stop_button}
            STM 0
            STC {self.motor}
            _END
        """
        self.shell("qkrm-ladder download -; qkrm-ladder run", program)
        self.join(self.second)

    def do(self, step):
        what, _, which = step.partition(" ")
        module = {"1": self.first, "2": self.second}.get(which)
        match what:
            case "cut" | "mend":
                self.shell(f"qkrm-cable {what} {self.cable}")
            case "unplug" | "plug":
                self.shell(f"qkrm-cable {what} {module.state}")
            case "kill":
                module.power_off()
            case "start":
                module.start()
            case "reset":
                module.power_off()
                module.start()
            case "racks":
                fault = "on" if which == "off" else "off"
                self.shell("; ".join(f"qkrm-rack fault link {rack} {fault}" for rack in range(4)))
            case "switch-over":
                for module in (self.first, self.second):
                    if module.process and history(module)[-1:] == [(ACTIVE, "Synchronized")]:
                        self.try_shell(f"qkrm-blocks --module={module.address} switch-over")

    def settled(self):
        """Waits until one module has written alone for some time, or none has for a reason."""
        trace = Trace(self, wait=False)
        try:
            return self.settled_writers(trace)
        finally:
            trace.stop()

    def settled_writers(self, trace):
        end, since, seen = time.monotonic() + PATIENCE, time.monotonic(), None
        while time.monotonic() < end:
            before = len(trace.read())
            time.sleep(0.5)  # holds many scans
            writers = {w.controller for w in trace.read()[before:] if w.module[0] == "0"}
            running = [m for m in (self.first, self.second) if m.process]
            shown = [history(module)[-1:] for module in running]
            now = writers, shown
            if now != seen:
                since, seen = time.monotonic(), now
            silent = all(s and s[0][0] != ACTIVE and s[0][1] in REASONS for s in shown)
            silent = silent and "fail line up" not in self.shell("qkrm-rack show")
            if time.monotonic() - since > SETTLING and (len(writers) == 1 or (not writers and silent)):
                return writers
        raise AssertionError(f"controllers {seen[0]} write; the modules show {seen[1]}")

    def follow(self, *story):
        """Steps, and behind some the controllers that must write then."""
        for one in story:
            if isinstance(one, str):
                self.do(one)
            else:
                self.assertEqual(self.settled(), one, story)

    def live_through_anything(self):
        self.start_writing()
        for _ in range(int(os.environ.get("STEPS", 4))):
            for _ in range(random.randint(1, 3)):
                self.history.append(self.draw())
                self.do(self.history[-1])
                time.sleep(random.choice([0, 0, 1, 3]))
            if "racks on" in self.more_steps:
                self.do("racks on")
            try:
                self.use_motor(self.settled())
            except AssertionError as failure:
                raise AssertionError(f"{failure} after {self.history}") from None

    def use_motor(self, writers):
        """Leaves it stopped, for so long that the STANDBY must know it."""
        self.assertEqual(self.shell(f"qkrm-rack get {self.motor}"), "off\n", "the stopped motor")
        if writers:
            self.press(self.start_button, "on")
            time.sleep(OLDEST_DATA / self.speed)
            self.press(self.stop_button, "off")
            time.sleep(OLDEST_DATA / self.speed)

    def press(self, button, signal):
        """Until the motor obeys."""
        self.shell(f"qkrm-rack set {button} on")
        self.expect(f"qkrm-rack get {self.motor}", [signal])
        self.shell(f"qkrm-rack set {button} off")

    def draw(self):
        """A step that is possible now, and leaves one module on."""
        off = [n for n, module in enumerate((self.first, self.second), 1) if not module.process]
        steps = ["cut", "mend", "unplug 1", "unplug 2", "plug 1", "plug 2", *self.more_steps]
        if off:
            return random.choice([*steps, *3 * [f"start {off[0]}"]])
        return random.choice([*steps, "kill 1", "kill 2", "reset 1", "reset 2"])


class SharedRack(Power):
    def test_power_returns_to_both_and_the_cable_is_broken(self):
        self.start_writing()
        self.follow("cut", "kill 2", "kill 1", "start 1", "start 2", {1}, "kill 1", {2})

    def test_standby_restarts_without_the_cable_and_then_the_active_dies(self):
        self.start_writing()
        self.follow("cut", "reset 2", {1}, "kill 1", {2})

    def test_active_restarts_without_any_cable(self):
        self.start_writing()
        self.follow("cut", "unplug 1")
        shows(self.second, STANDBY, "Sync Cable Fail")  # before that it would take over
        self.follow({1}, "reset 1", {1}, "mend", "plug 1", {1})

    def test_a_change_of_roles_over_the_serial_line_starts_and_stops_no_motor(self):
        """First on request; the new ACTIVE has no Ethernet link, and hands over by itself."""
        self.start_writing()
        self.press(self.start_button, "on")
        time.sleep(60 / self.speed)
        self.do("unplug 2")
        time.sleep(60 / self.speed)
        self.press(self.stop_button, "off")
        self.shell("qkrm-blocks switch-over")
        has_shown(self.second, ACTIVE, "Synchronized")
        time.sleep(0.5)
        self.assertEqual(self.shell(f"qkrm-rack get {self.motor}"), "off\n")
        self.press(self.start_button, "on")
        shows(self.first, ACTIVE, "Synchronized")
        time.sleep(0.5)
        self.assertEqual(self.shell(f"qkrm-rack get {self.motor}"), "on\n")

    def test_stop_button_waits_for_no_block_after_a_take_over(self):
        """The lamp is in the motor's module, and its block runs every ten minutes."""
        self.start_writing("""macrocycle 600000
            block RACK HC
              IO_TYPE_R0 = 8AI 4AO 16DI 16DO
              MODE_BLK.TARGET = Auto
            block LAMP DO at 50
              CHANNEL = 310
              MODE_BLK.TARGET = Auto
        """)
        self.press(self.start_button, "on")
        time.sleep(OLDEST_DATA / self.speed)
        self.do("kill 1")
        shows(self.second, ACTIVE, "Stand Alone")
        start = time.monotonic()
        self.press(self.stop_button, "off")
        self.assertLess(time.monotonic() - start, 600 / self.speed)

    def test_a_change_of_roles_starts_and_stops_no_pump_of_blocks(self):
        """So many blocks go round in 17 s. Before the change they all go once more."""
        self.start_writing("""macrocycle 200
            block RACK HC
              IO_TYPE_R0 = 8AI 4AO 16DI 16DO
              MODE_BLK.TARGET = Auto
            block START DI at 0
              CHANNEL = 210
              MODE_BLK.TARGET = Auto
            block STOP DI at 0
              CHANNEL = 211
              MODE_BLK.TARGET = Auto
            block LATCH FFET at 10
              DISC_OP = 1
              MODE_BLK.TARGET = Auto
            block PUMP DO at 20
              CHANNEL = 310
              MODE_BLK.TARGET = Cas+Auto
            link START.OUT_D LATCH.SET_IN
            link STOP.OUT_D LATCH.RESET_IN
            link LATCH.OUT_D PUMP.CAS_IN_D
        """ + "".join(f"block X{i} PID at 30\n" for i in range(25)))
        self.motor = 310
        for button, signal in ((210, "on"), (211, "off"), (210, "on")):
            time.sleep(60 / self.speed)
            self.press(button, signal)
            active = self.module
            self.shell("qkrm-blocks switch-over")
            self.synchronised(active=self.partner_of(active))
            time.sleep(0.5)
            self.assertEqual(self.shell(f"qkrm-rack get {self.motor}"), f"{signal}\n")

    def test_shared_rack_in_any_order(self):
        self.live_through_anything()


class RemoteRack(Power):
    kind_of_rack = "remote"
    inputs, outputs, coil = "10 11", "20 21", 205
    start_button, stop_button, motor = 100, 101, 206
    more_steps = ["switch-over", "racks off", "racks on"]

    def setUp(self):
        super().setUp()
        self.shell("qkrm-rack plug 0.1 16DI_IOR; qkrm-rack plug 0.2 16DO_IOR")

    def test_standby_of_remote_io_restarts_without_the_cable(self):
        self.start_writing()
        self.follow("cut", "reset 2", {1}, "kill 1", {2})

    def test_power_returns_to_both_on_remote_io_and_the_cable_is_broken(self):
        self.start_writing()
        self.follow("cut", "kill 2", "kill 1", "start 1", "start 2", set(), "kill 1", {2})

    def test_racks_come_later_than_the_modules(self):
        self.start_writing()
        self.follow("cut", "kill 2", "kill 1", "racks off", "start 1", "start 2")
        for module in (self.first, self.second):
            shows(module, "no role yet", "Sync Cable Fail")
        self.follow("racks on", set(), "racks off", "kill 1", "racks on", {2})

    def test_remote_io_in_any_order(self):
        self.live_through_anything()


def build(path, layouts):
    """Makes a copy of the program into which the build has written those fingerprints."""
    shutil.copy(PROGRAM, path)
    segments = subprocess.run(["readelf", "-lW", path], capture_output=True, text=True).stdout
    symbols = subprocess.run(["nm", path], capture_output=True, text=True).stdout
    with open(path, "r+b") as file:
        for name, value in layouts.items():
            address = int(re.search(rf"(\w+) . {name}\n", symbols)[1], 16)
            for offset, start, size in re.findall(r"LOAD +(\w+) (\w+) \w+ (\w+)", segments):
                if 0 <= address - int(start, 16) < int(size, 16):
                    file.seek(address - int(start, 16) + int(offset, 16))
                    file.write(struct.pack("<Q", value))
    return path


class TwoBuilds(Power):
    def take_build(self, module, copied):
        """From its next start on."""
        layouts = {"kept_layout": 5, "copied_layout": copied}
        module.program = build(f"{module.state}/program-{copied}", layouts)

    def test_one_module_acts_beside_a_build_that_it_cannot_mirror(self):
        self.take_build(self.first, 7)
        self.take_build(self.second, 7)
        self.start_writing()
        self.take_build(self.second, 8)
        self.follow("reset 2", {1}, "kill 1", {2}, "start 1", {2}, "kill 2", "kill 1")
        self.follow("start 1", "start 2", {1}, "kill 1", {2})


if __name__ == "__main__":
    unittest.main()
