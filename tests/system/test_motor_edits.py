"""A motor neither starts nor stops when its latches, gates and contacts, or their links, change."""

import re
import time
import unittest

from plant import Trace
from plant_edits import (
    AT_ONCE,
    KNOWN,
    PLANT,
    EditTest,
    block,
    edited,
    new_tags,
    transmitter,
    without,
)
from relay import Relay, is_write


class MotorEdits(EditTest):
    def test_a_motor_stays_off_when_the_terminal_of_its_button_changes_hands(self):
        """Its latch would keep the first value that is another device's."""
        start = block("START DI at 25", "CHANNEL = 200")
        door = block("DOOR DI at 199", "IO_OPTS = 1", "CHANNEL = 200")
        changes = [(start, door + start.replace("START", "START_1").replace("200", "202"))]
        file = edited(KNOWN, [*changes, ("link START.", "link START_1.")])
        self.shell("qkrm-blocks download -", KNOWN)
        result = self.try_shell("qkrm-blocks download -", file)
        reason = "LATCH.SET_IN would get another source, and DOOR other settings for which it rests: "
        self.assertIn(f"{reason}put the outputs behind them in Man", result.stderr)
        button = [("block DOOR", "block START_2"), ("IO_OPTS = 1", "IO_OPTS = 0\n  PV_FTIME = 1")]
        button.append(("link START_1", "link START_2"))  # which rests, and runs last
        for text in file.replace("IO_OPTS = 1", "IO_OPTS = 0"), file, edited(file, button):
            self.shell("qkrm-blocks download -", text)
            self.assertEqual(self.shell("qkrm-rack get 300"), "off\n")

    def test_a_motor_stays_off_when_it_gets_the_terminal_of_an_inverted_one(self):
        """Its own latch is new, and may be bad. What the one before was sent means the opposite."""
        self.shell("qkrm-rack set 200 on")
        pump = block("PUMP DO at 155", "IO_OPTS = 0", "CHANNEL = 301").replace("Auto", "Cas+Auto")
        vent = KNOWN + pump.replace("PUMP", "VENT").replace("= 0", "= 1") + "\n"
        latch = block("IDLE FFET at 81") + pump + "\nlink IDLE.OUT_D PUMP.CAS_IN_D\n"
        buttons = "link STOP.OUT_D IDLE.SET_IN\nlink STOP.OUT_D IDLE.RESET_IN\n"
        for file in KNOWN + latch, KNOWN + latch + buttons:
            for text in KNOWN, f"{vent}link START.OUT_D VENT.CAS_IN_D\n":
                self.shell("qkrm-blocks download -", text)
            trace = Trace(self, wait=False)
            result = self.try_shell("qkrm-blocks download -", file)
            self.assertIn("VENT.CAS_IN_D would get another source, and PUMP other settings", result.stderr)
            for text in vent, file:
                self.shell("qkrm-blocks download -", text)
            time.sleep(1)
            trace.stop()
            self.assertEqual(len(set(self.outputs(trace)["motors 0"])), 1)

    def test_settings_and_links_change_at_once(self):
        """So the file of before is the way back. What comes with its block has no value yet: a contact
        that is inverted has to wait for that, but no other type of the gate."""
        self.shell("qkrm-rack set 200 on; qkrm-rack set 204 on")
        tags = "RACK|START|STOP|READY|GATE|FAN|LAMP"
        parts = re.findall(rf"(?m)^block (?:{tags}) .*\n(?:  .*\n)+|^link (?:START.* G|STOP|READY|GATE).*\n", PLANT)
        file = "device TANK 7\nmacrocycle 200\n" + "".join(parts)
        self.shell("qkrm-blocks download -", file)
        self.expect("qkrm-rack get 302; qkrm-rack get 303", ["off", "on"])
        for changes in AT_ONCE:
            for text in edited(file, changes), file:
                with self.subTest(text=text):
                    self.download(text)
        new = block("NEW DI at 30", "CHANNEL = 205") + "\nlink NEW.OUT_D GATE.IN_D1\n"
        self.download(file.replace("COMB_TYPE = 0", "COMB_TYPE = 2") + new)
        self.download(file)
        for channel, tag in ("202", "STOP"), ("302", "FAN"):  # before the gate and behind it
            inverted = file.replace(f"= {channel}", f"= {channel}\n  IO_OPTS = 1")
            said = self.try_shell("qkrm-blocks download -", inverted + new).stderr
            self.assertIn(f"GATE.IN_D1 would get another source, and {tag} other settings for which it rests", said)

    def test_what_a_value_means_changes_before_or_after_its_way(self):
        """Where its reader is a running one, and the setting turns or scales it."""
        self.shell("qkrm-blocks download -", KNOWN)
        inverted = [("CHANNEL = 200", "IO_OPTS = 1\n  STATUS_OPTS = 0\n  CHANNEL = 200")]
        latch = block("LATCH FFET at 80"), "link START.OUT_D LATCH.SET_IN\nlink STOP.OUT_D LATCH.RESET_IN\n"
        without_latch = [*((text, "") for text in latch), ("LATCH.OUT_D", "STOP.OUT_D")]
        oven = transmitter("LT", 2, 0) + transmitter("OVEN", 1, 0) + "\n  OUT_SCALE = 0 100 1342 2"
        new = [(transmitter("LT", 1, 0), oven.replace("LT", "LT_2")), ("LT.OUT", "LT_2.OUT")]
        contact = new_tags("START") + inverted + without("LATCH", "MOTOR")
        valves = [("CHANNEL = 100", "IO_OPTS = 0\n  CHANNEL = 9"), ("CHANNEL = 103", "IO_OPTS = 2\n  CHANNEL = 100")]
        valves.append(("CHANNEL = 9\n", "CHANNEL = 103\n"))
        gate = block("GATE STIME at 90") + "\nlink LATCH.OUT_D GATE.IN_D1\nlink GATE.OUT_D MOTOR"
        off_after_restart = [("CHANNEL = 300", "IO_OPTS = 0x0080\n  CHANNEL = 300"), ("link LATCH.OUT_D MOTOR", gate)]
        lamp = block("LAMP DO at 155", "CHANNEL = 301") + "\nlink STOP.OUT_D LAMP.CAS_IN_D\n"
        for changes, refusal in (
            (inverted + without_latch + [("publish LT.OUT\n", lamp)], "LATCH.SET_IN would lose its source, and START other settings"),
            (new, "LIC.IN would get another source, and OVEN other settings"),
            (inverted + without_latch, ""),
            (off_after_restart, ""),
            ([("CHANNEL = 200", "STATUS_OPTS = 8\n  CHANNEL = 200"), ("START.OUT_D", "STOP.OUT_D")], ""),
            (contact, ""),
            (contact + valves, ""),
        ):
            with self.subTest(changes=changes):
                result = self.try_shell("qkrm-blocks download -", edited(KNOWN, changes))
                self.assertIn(refusal, result.stderr)
                self.assertEqual(result.returncode, 1 if refusal else 0, result.stderr)

    def test_a_gate_misses_no_condition_that_moves(self):
        """Up or down, into a gate before it or out of that, though each link takes its time, and while
        the one that is off rests. None is there twice where they are counted."""

        def passes(datagram, to_module):
            LOCAL, LINKS = 1, range(19200, 19968)
            if to_module and is_write(datagram) and int.from_bytes(datagram[12:16], "big") in LINKS:
                time.sleep(0.3 * (datagram[28] == LOCAL or not any(datagram[16:32])))
            return True

        def gate(tags, options, count):
            file = "device TANK 7\nmacrocycle 200" + block("RACK HC", "IO_TYPE_R0 = 8AI 4AO 16DI 16DO")
            for number, tag in enumerate("ABCD"):
                file += block(f"{tag} DI at 0", f"CHANNEL = 20{number}", f"STATUS_OPTS = {options}")
            if "N" in tags:
                file += block("N STIME at 10", "COMB_TYPE = 0") + "\nlink A.OUT_D N.IN_D1\nlink B.OUT_D N.IN_D2"
            file += block("GATE STIME at 20", f"COMB_TYPE = {count}") + "\nlink GATE.OUT_D MOTOR.CAS_IN_D\n"
            file += block("MOTOR DO at 40", "CHANNEL = 300").replace("Auto", "Cas+Auto") + "\n"
            places = ((i, tag) for i, tag in enumerate(tags, 1) if tag != " ")
            return file + "".join(f"link {tag}.OUT_D GATE.IN_D{i}\n" for i, tag in places)

        relay = Relay(self, passes=passes)
        for on, before, after, options, count in (
            ("AC", "BC", "ABC", 0, 0),
            ("AB", "ABC", "BC", 0, 0),
            ("AB", "ABC", "BC", 8, 0),
            ("BC", "A C", "B DC", 0, 0),
            ("AC", "NC", "ABC", 0, 0),
            ("ACD", "A BC", "ND", 0, 0),
            ("B", "BC", "ABC", 0, 2),
            ("C", "ABC", "BC", 0, 2),
        ):
            with self.subTest(after=after, options=options, count=count):
                switches = (f"qkrm-rack set 20{i} {'on' if tag in on else 'off'}" for i, tag in enumerate("ABCD"))
                self.shell("; ".join(switches))
                self.shell("qkrm-blocks clear; qkrm-blocks download -", gate(before, 0, count))
                self.expect("qkrm-blocks read MOTOR.CAS_IN_D MOTOR.MODE_BLK.ACTUAL", ["... = Good... 0", "... = Cas"])
                trace = Trace(self, wait=False)
                self.try_shell(f"qkrm-blocks --module={relay.address} download -", gate(after, options, count))
                trace.stop()
                self.assertEqual(set(self.outputs(trace)["motors 0"]), {0})

    def test_a_motor_stands_though_a_new_timer_has_more_to_do_than_to_delay(self):
        """One that inverts starts it in its time. What a new latch keeps must not come from a new timer."""
        file = KNOWN + block("PUMP DO at 155", "CHANNEL = 301").replace("Auto", "Cas+Auto")
        to_latch = block("IDLE FFET at 92") + "\nlink DELAY.OUT_D IDLE.SET_IN\nlink STOP.OUT_D IDLE.RESET_IN"
        for settings, links in (
            (["TIMER_TYPE = 3", "INVERT_OPTS = 1"], "\nlink DELAY.OUT_D PUMP.CAS_IN_D\n"),
            (["TIMER_TYPE = 4"], to_latch + "\nlink IDLE.OUT_D PUMP.CAS_IN_D\n"),
        ):
            with self.subTest(settings):
                self.shell("qkrm-blocks download -", file + "\nlink START.OUT_D PUMP.CAS_IN_D\n")
                self.expect("qkrm-blocks read PUMP.CAS_IN_D", ["... = Good... 0"])
                timer = block("DELAY STIME at 90", "TIMER_SP = 60", *settings)
                self.shell("qkrm-blocks download -", f"{file}{timer}\nlink START.OUT_D DELAY.IN_D1{links}")
                self.assertEqual(self.shell("sleep 1; qkrm-rack get 301"), "off\n")

    def test_a_new_latch_starts_no_motor_that_stands(self):
        """Though another one behind it runs. The one that stands may belong to a group."""
        self.shell("qkrm-rack set 200 on")
        runs = KNOWN + block("RUNS DO at 155", "CHANNEL = 301").replace("Auto", "Cas+Auto")
        single = block("STANDS DO at 160", "CHANNEL = 302").replace("Auto", "Cas+Auto")
        group = block("STANDS SMDO at 160", "CHANNEL = 319")
        for motor, input, point in (single, "CAS_IN_D", 302), (group, "IN_D3", 312):
            with self.subTest(input):
                links = f"\nlink START.OUT_D RUNS.CAS_IN_D\nlink STOP.OUT_D STANDS.{input}\n"
                self.shell("qkrm-blocks download -", runs + motor + links)
                self.expect(f"qkrm-rack get 301; qkrm-rack get {point}", ["on", "off"])
                latch = block("LATCH_2 FFET at 81") + re.sub("START|STOP", "LATCH_2", links)
                latch += "link STOP.OUT_D LATCH_2.SET_IN\nlink STOP.OUT_D LATCH_2.RESET_IN\n"
                self.shell("qkrm-blocks download -", runs + motor + latch)
                self.assertEqual(self.shell(f"qkrm-rack get {point}"), "off\n")

    def test_a_new_latch_starts_no_motor_that_has_lost_its_source(self):
        """Its block still shows on, and so does the reset of a total that hangs on the latch, too."""
        self.shell("qkrm-rack set 200 on")
        single = block("PUMP DO at 155", "CHANNEL = 301").replace("Auto", "Cas+Auto")
        group = block("PUMP SMDO at 155", "CHANNEL = 319")
        reset = "\nlink START.OUT_D BATCH.RESET_IN"
        inverted = single.replace("CHANNEL", "IO_OPTS = 1\n  CHANNEL")
        for pump, source, input, point, begins in (
            (single, "START", "CAS_IN_D", 301, 0),
            (group, "START", "IN_D3", 312, 0),
            (inverted, "STOP", "CAS_IN_D", 301, 1),
        ):
            with self.subTest(pump):
                motor = f"\nlink {source}.OUT_D PUMP.{input}"
                for links, state in (reset + motor, "on"), (reset, "off"):
                    self.shell("qkrm-blocks download -", KNOWN + pump + links)
                    self.expect(f"qkrm-rack get {point}", [state])
                latch = block("LATCH_2 FFET at 81") + re.sub("START|STOP", "LATCH_2", reset + motor)
                latch += "\nlink STOP.OUT_D LATCH_2.SET_IN\nlink STOP.OUT_D LATCH_2.RESET_IN"
                self.shell("qkrm-blocks download -", KNOWN + pump + latch)
                self.expect("qkrm-blocks read LATCH_2.OUT_D", [f"... = Good {begins}"])
                self.assertEqual(self.shell(f"qkrm-rack get {point}"), "off\n")

    def test_a_new_latch_stops_no_motor_that_runs(self):
        """Though a lamp without a source hangs on it, and the reset of a total, which is off."""
        self.shell("qkrm-rack set 200 on")
        motors = block("LAMP DO at 155", "CHANNEL = 301") + block("RUNS DO at 160", "CHANNEL = 302")
        file = KNOWN + motors.replace("Auto", "Cas+Auto")
        links = "\nlink STOP.OUT_D BATCH.RESET_IN\nlink START.OUT_D RUNS.CAS_IN_D\n"
        self.shell("qkrm-blocks download -", file + links)
        self.expect("qkrm-rack get 302", ["on"])
        latch = block("LATCH_2 FFET at 81") + "\nlink LATCH_2.OUT_D LAMP.CAS_IN_D"
        latch += re.sub("START|STOP", "LATCH_2", links)
        latch += "link STOP.OUT_D LATCH_2.SET_IN\nlink STOP.OUT_D LATCH_2.RESET_IN\n"
        self.shell("qkrm-blocks download -", file + latch)
        self.assertEqual(self.shell("qkrm-rack get 302"), "on\n")


if __name__ == "__main__":
    unittest.main()
