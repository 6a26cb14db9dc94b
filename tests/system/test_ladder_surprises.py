"""What a restart, a stop and a new version do to ladder programs, and the guide's recipes for it.

Beside a recipe runs what one would write without it: there the surprise must come.
"""

import datetime
import itertools
import re
import time
import unittest

from examples import ExampleTest, section
from module import wait_for
from plant import Trace, example

NAIVE = """
LDPEC 200
STM 31
_CUPr 2,33,34,0,30,50,51
LDC 201
STM 35
_TONr 35,36,1,31
_TPr 2,38,2,32
_TOFFr 10,39,3,33,53
"""
FRAME = """
inputs 20
outputs 30
LS0 = 100
LS1 = 7200000  # no timer ends during the test
LS2 = 7200000
LS3 = 7200000
LDC 200
STM 2          # for the counters
LDC 202
STM 10         # for the after-runs
"""
WATCH = """
LDM {edge}
STSM {report}0
LDFF 0
STM 100
MOVLF {purge},100
_EQr 100,101, 101,102,100,101
LDM 102
STSM {report}1 # the purge was at its beginning
LDM {dose}
STM {report}2
LDM {after_run}
STM {report}3
MOVLL {count},{report}
"""
WATCHES = WATCH.format(report=1040, edge=31, count=30, purge=31, dose=38, after_run=39)
WATCHES += WATCH.format(report=1041, edge=1, count=0, purge=1, dose=8, after_run=10303)
ALIVE = "LDFF 0; STC 307; STM 10499"


def recipe(heading):
    """The program lines there in the guide; those under the first heading belong to the end."""
    return "\n".join(re.findall(r"(?m)^    (.*)", section("docs/ladder.md", heading)))


def recipes():
    last_lines, *lines = map(
        recipe,
        (
            "Restarts, stops and new versions",
            "An input that is on counts as a rising edge",
            "Timers go on from where they were",
        ),
    )
    return "\n".join(lines), last_lines


class Surprises(ExampleTest):
    def read(self, names):
        return [float(value) for value in re.findall("= (.*)", self.shell(f"qkrm-ladder read {names}"))]

    def switch(self, state, *points):
        self.shell("; ".join(f"qkrm-rack set {point} {state}" for point in points))

    def load(self, text):
        result = self.try_shell("qkrm-ladder download - && qkrm-ladder run", text)
        self.assertEqual(result.returncode, 0, result.stderr)

    def restart(self, pause=0):
        self.module.power_off()
        time.sleep(pause)
        self.module.power_on()

    def stop_and_run(self):
        self.shell("qkrm-ladder stop")
        self.expect("qkrm-rack get 307", ["off"])
        self.shell("qkrm-ladder run")

    def after(self, event, names):
        """The values after the event, and a whole scan."""
        event()
        self.shell("qkrm-ladder write B10499=0")
        return wait_for(lambda: (seen := self.read(f"B10499 {names}"))[0] and seen[1:], "a scan")

    def test_inputs_and_timers(self):
        lines, last_lines = recipes()
        program = "\n".join([FRAME, NAIVE, lines, WATCHES, ALIVE, last_lines, "_END"])

        def after(event):
            """What was seen of the naive lines, and of the recipes."""
            self.shell("qkrm-ladder write B10400=0 B10401=0 B10410=0 B10411=0")
            reports = [f"B{n}0 B{n}1 B{n}2 B{n}3 LS{n}" for n in (1040, 1041)]
            values = self.after(event, " ".join(reports))
            names = ("edge", "purge begins anew", "dose", "after-run", "count")
            return dict(zip(names, zip(values[:5], values[5:])))

        def doses_run():
            self.expect("qkrm-ladder read B10402 B10412", ["... = 1", "... = 1"])

        self.switch("on", 202)
        self.load(program)
        self.expect("qkrm-ladder read B10403 B10413", ["... = 1", "... = 1"])
        self.switch("off", 202)
        self.switch("on", 200, 201)
        doses_run()

        seen = after(self.restart)
        self.assertEqual(seen["edge"], (1, 0))
        self.assertEqual(seen["count"], (2, 1))
        self.assertEqual(seen["purge begins anew"], (0, 1))
        self.assertEqual(seen["after-run"], (0, 1))
        self.switch("off", 200)
        self.assertEqual(after(self.restart)["dose"], (1, 0))
        self.switch("on", 200)
        doses_run()
        seen = after(self.stop_and_run)
        self.assertEqual(seen["edge"], (1, 0))
        self.assertEqual(seen["dose"], (1, 0))
        seen = after(lambda: self.load(program.replace(NAIVE, "LDPEM 60\nSTM 61" + NAIVE)))
        self.assertEqual(seen["edge"], (0, 0))

    def test_a_start_that_waits_and_a_filter_that_begins(self):
        start, filter, last_lines = map(
            recipe,
            (
                "A START from the control room waits for the program",
                "Filters begin at 0",
                "Restarts, stops and new versions",
            ),
        )
        naive = "LDM 10241; ORM 42; STM 42; STC 301\n_AI 0,43,45, 4, 19,9,19, 5,9, 47, 5, 48"
        begin = "project P\nmodule 0.0 8AI\noutputs 30\nLS4 = 1\nFS5 = 60\nLDFF 0\nSTM 0"
        seen = "LDM 12; ORM 41; STM 41; STC 300\nMOVFF 18,20\nMOVFF 48,21\n" + ALIVE
        program = "\n".join([begin, start, filter, naive, seen, last_lines, "_END"])

        def expect_level():
            level, low = self.after(lambda: None, "FS20 FS21")
            self.assertAlmostEqual(level, 50, delta=0.1)
            self.assertLess(low, 40)

        self.shell("qkrm-rack set 1 50%")
        self.load(f"{begin}\n_END")
        self.load(program)
        expect_level()
        self.shell("qkrm-ladder stop; qkrm-ladder write B10240=1 B10241=1; qkrm-ladder run")
        expect_level()
        self.expect("qkrm-rack get 301; qkrm-rack get 300", ["on", "off"])
        self.shell("qkrm-ladder write B10240=1")
        self.expect("qkrm-rack get 300", ["on"])

    def test_a_setpoint_program_goes_on(self):
        """Over 600 s to 600; beside it one that a button starts."""
        lines = recipe("A setpoint program stands still")
        profile = "1,2,3,3,3,3,3,3,3,3,3, 5,6,7,7,7,7,7,7,7,7"
        naive = f"_SPG 0,40,30,41,42,43,44, 14,10,11, {profile}, 9,9,12, 45,7,7,7,9, 15,0,13,0, 46,47,48"
        begin = "project P\ninputs 20\noutputs 30\nFS2 = 600\nFS3 = 600\nLS5 = 600\nLS8 = 1\nLDFF 0\nSTM 0"
        seen = "MOVFF 2,20\nMOVFF 12,21\n" + ALIVE
        self.load("\n".join([begin, lines, "LDC 200\nSTM 30", naive, seen, "_END"]))
        self.switch("on", 200)
        wait_for(lambda: min(self.read("FS20 FS21")) > 2, "both programs")
        self.switch("off", 200)
        for event in (self.restart, self.stop_and_run):
            before = self.read("FS20 FS21")
            after = self.after(lambda: (event(), time.sleep(1)), "FS20 FS21")
            self.assertGreater(after[0], before[0] + 0.5)
            self.assertLess(after[1], before[1] + 0.5)
        self.switch("on", 201)
        wait_for(lambda: self.read("FS20 FS4") == [0, 0], "the reset")

    def test_a_motor_stops_when_its_buttons_are_missing(self):
        text = recipe("A stop button on a missing module does nothing")
        naive = "LDC 200; ORM 13; ANDC 201; ANDC 202; STM 13; STC 301"

        def expect(*motors):
            self.expect("sleep 0.5; qkrm-rack get 300; qkrm-rack get 301", motors)

        self.switch("on", 201, 202)
        self.load(text.replace("_END", f"{naive}\n_END"))
        for _ in range(2):
            self.switch("on", 200)
            expect("on", "on")
            self.switch("off", 200)
            self.shell("qkrm-rack silence 0.2 on")
            expect("off", "on")
            self.switch("off", 201)
            expect("off", "on")
            self.switch("on", 201)
            self.shell("qkrm-rack silence 0.2 off")
            expect("off", "on")

    def test_a_motor_with_two_directions_waits_for_a_button(self):
        """Both are pressed in one scan, and come loose long after the event."""
        events = (
            lambda: self.shell("qkrm-rack set 201 off; sleep 0.2; qkrm-rack set 201 on"),
            lambda: self.shell("qkrm-rack silence 0.2 on; sleep 0.2; qkrm-rack silence 0.2 off"),
            lambda: self.shell("qkrm-rack silence 0.3 on; sleep 0.2; qkrm-rack silence 0.3 off"),
            self.restart,
        )
        self.switch("on", 201)
        self.load(example("reversing.ladder").replace("LS60 = 3000", "LS60 = 1000"))
        trace = Trace(self, wait=False)
        wait_for(trace.read, "a scan")
        loose = []
        for event in events:
            self.expect("qkrm-rack get 302", ["on"])
            self.shell("qkrm-ladder mode freeze-inputs on")
            self.switch("on", 200, 202)
            self.shell("qkrm-ladder mode freeze-inputs off")
            self.expect("qkrm-rack get 300", ["on"])
            event()
            time.sleep(1.5)
            loose.append(time.time())
            self.switch("off", 200, 202)
        self.expect("qkrm-rack get 302; sleep 0.5", ["on"])
        trace.stop()
        states = itertools.groupby(trace.motor_writes(), lambda write: write.value & 3 or write.value & 4)
        steps = [(state, next(same).time) for state, same in states]
        forward, ready = 1, 4
        expected = [ready, forward, 0] * len(events) + [ready]
        steps = steps[-len(expected) :]
        self.assertEqual([state for state, _ in steps], expected)
        for since, (_, rested) in zip(loose, steps[3::3]):
            self.assertGreater(rested - since, 0.9)

    def test_two_pumps_fail_by_what_lasts(self):
        """Not by a dip, nor by what a silent module has said last; but a welded contactor is noticed. A
        pump that has a fault while it stands is not started."""
        self.switch("on", 204, 205)
        self.load(example("two-pumps.ladder"))
        self.switch("on", 200, 202)
        self.expect("qkrm-rack get 300", ["on"])
        self.shell("qkrm-rack set 204 off; sleep 0.2; qkrm-rack set 204 on")
        self.shell("qkrm-rack silence 0.2 on; sleep 4; qkrm-rack set 200 off")
        self.assertEqual(self.shell("qkrm-rack get 300; qkrm-rack get 302"), "off\noff\n")
        self.shell("qkrm-rack silence 0.2 off")
        self.expect("qkrm-rack get 300; qkrm-rack get 302", ["off", "on"])
        self.switch("off", 205)
        trace = Trace(self, wait=False)
        self.switch("on", 200)
        self.expect("qkrm-rack get 303", ["on"])
        trace.stop()
        self.assertFalse(any(value & 2 for value in trace.motor()))

    def test_examples_in_one_program_share_no_data(self):
        """All of them, on terminals of their own. The pumps' contactors answer, unless 206 or 207 is on,
        and without a 1131 block the values for tank.ladder stay."""
        texts = [
            (example("two-pumps.ladder").replace("C 202", "M 200").replace("C 203", "M 201"), 200, 300),
            (example("motor.ladder"), 210, 304),
            (recipe("A stop button on a missing module does nothing"), 213, 307),
            (example("totals.ladder"), 216, None),
            (example("reversing.ladder"), 1000, 310),
            (example("counter.ladder"), 1003, 313),
            (example("interlock.ladder").replace("LS20 = 1 ", "LS20 = 2 "), None, 310),
            (example("plant/tank.ladder"), 1004, 315),
            (example("level.ladder"), None, None),
            (example("epid.ladder").replace("LS91 = 100 ", "LS91 = 1100 ").replace("MOVFF 93", "MOVFF 94"), None, None),
            (example("joined.ladder"), None, None),
            (re.search(r"(?m)(?:^    .*\n)+", section("docs/modbus.md", "The maps"))[0], None, None),
        ]
        program = "project P\nmodule 0.0 8AI\nmodule 0.1 4AO\nmodule 1.1 4AO\ninputs 20 21 100\noutputs 30 31\n"
        program += "LDC 300; ANDNC 206; STM 200\nLDC 301; ANDNC 207; STM 201\n"
        for text, *first in texts:
            text = re.sub("(?m)^(project|module|inputs|outputs|_END).*", "", text)
            point = r"(?<=C )([23])0(\d)|(?<=(?:rete|coil) [01] )([23])0(\d)"
            program += re.sub(point, lambda m: str(first[int(m[1] or m[3]) - 2] + int(m[2] or m[4])), text)

        def expect(*on):
            points = [*range(300, 308), *range(310, 317)]
            states = ["on" if point in on else "off" for point in points]
            self.expect(f"sleep 0.5; for p in {' '.join(map(str, points))}; do qkrm-rack get $p; done", states)

        self.shell("qkrm-rack plug 1.0 16DI; qkrm-rack plug 1.1 4AO")
        self.shell("for level in 1 3 4; do qkrm-rack set $level 50%; done; qkrm-rack set 2 5%")
        self.switch("on", 204, 205, 211, 214, 215, 1001, 1005)
        self.load(program + "_END")
        expect(312, 316)
        self.shell("qkrm-ladder write FS121=50 FS122=45 FS123=4 FS124=40 LS110=1; qkrm-rack set 2 50%")
        expect(312, 314)
        self.expect("qkrm-rack get 103; qkrm-rack get 1103", ["20... mA"] * 2)
        self.switch("on", 200, 213, 216, 1003, 1004)
        expect(300, 307, 312, 314, 315)
        self.switch("off", 1005)  # the pump's STOP is pressed, or its wire breaks
        expect(300, 307, 312, 314)
        self.switch("on", 1005)
        loose = self.shell("qkrm-rack set 3 0mA; sleep 1; qkrm-rack get 103")
        self.assertEqual(loose, "20.000 mA\n")
        self.shell("qkrm-rack set 2 5%; qkrm-ladder write FS121=5")
        self.switch("on", 1002)
        expect(300, 307, 311, 316)
        self.expect("qkrm-rack get 103; qkrm-rack get 1103", ["3.9... mA", "20... mA"])
        self.switch("off", 200, 213, 1001)
        expect(307, 316)
        self.switch("on", 200)
        expect(301, 307, 316)
        self.switch("on", 207)
        expect(300, 303, 307, 316)
        self.shell("qkrm-ladder write FS90=50")  # the level: a valve that begins anew closes
        self.restart()
        expect(300, 303, 316)
        self.expect("qkrm-rack get 1103", ["1... mA"])
        self.switch("off", 204)  # the fault contact
        expect(302, 303, 316)
        self.switch("off", 207)
        self.switch("on", 204, 210)
        expect(302, 303, 304, 305, 316)
        self.switch("on", 201)  # the reset button
        expect(300, 304, 305, 316)
        self.assertEqual(self.read("FS23 B10251 FS80"), [1, 1, 40])  # a box, a pulse, a level

    def goes_on_from_where_it_was(self, name, first, by_hand):
        """`first` is the first number of the example's own."""
        text = "outputs 30\n" + example(name).replace("_END", f"{ALIVE}\n_END")
        output, level = f"FS{first + 10}", f"FS{first + 1}"
        self.shell("qkrm-rack set 3 50%")
        self.load(text)
        wait_for(lambda: self.read(output)[0] > 40, "the output")
        self.shell("qkrm-rack set 3 60%")  # the setpoint
        wait_for(lambda: self.read(level)[0] > 59, "the level")
        for event in (self.restart, self.stop_and_run):
            before = self.read(output)[0]
            self.assertAlmostEqual(self.after(event, output)[0], before, delta=1)
        self.shell(f"qkrm-ladder write {by_hand}=1 && qkrm-ladder write {output}=30")
        self.assertEqual(self.after(self.restart, output), [30])
        self.shell(f"qkrm-ladder write {by_hand}=0")
        self.load(text.replace(f"STM {first + 4}\n", ""))
        self.assertAlmostEqual(self.after(self.restart, output)[0], 0, delta=1)

    def test_pid_goes_on_from_where_it_was(self):
        self.goes_on_from_where_it_was("level.ladder", 0, "B10240")

    def test_epid_goes_on_from_where_it_was(self):
        self.goes_on_from_where_it_was("epid.ladder", 90, "B10290")

    def test_totals_go_on_and_no_day_is_missed(self):
        """Beside the example's day an alarm clock is set to its beginning."""
        begin = datetime.datetime(2026, 5, 7, 6, tzinfo=datetime.timezone.utc)
        alarm = f"LS9 = {begin.timestamp():.0f}\n_RTA 0,1,2,30,0,0,11,9,30\nLDM 30\nSTSM 10404\n"
        text = "outputs 30\n" + example("totals.ladder").replace("_END", f"{alarm}{ALIVE}\n_END")
        with self.module.console() as console:
            console.command(f"clock {begin - datetime.timedelta(hours=1):%Y-%m-%d %H:%M:%S}")
        self.shell("qkrm-rack set 1 100%; qkrm-rack set 200 on; qkrm-rack set 201 on")
        self.load(text)
        names = "FS20 FS22 FS23 FS21 B10404"  # today, hours, boxes, yesterday, the alarm
        for event in (self.stop_and_run, self.restart):
            before = self.after(lambda: time.sleep(1), names)
            today, hours, boxes, *_ = self.after(event, names)
            self.assertGreater(today, before[0])
            self.assertGreater(hours, before[1])
            self.assertEqual(boxes, 1)
        flows = {"set 1 20.5mA": True, "set 1 21mA": False, "set 1 3.95mA": False, "set 1 0mA": False,
                 "silence 0.0 on": False}
        for input, counts in flows.items():
            self.shell(f"qkrm-rack {input}; sleep 0.5")
            before = self.read("FS20")
            time.sleep(0.5)
            self.assertEqual(self.read("FS20") != before, counts, input)
        self.shell("qkrm-rack silence 0.0 off; qkrm-rack set 1 100%")
        with self.module.console() as console:
            console.command(f"clock {begin - datetime.timedelta(seconds=8):%Y-%m-%d %H:%M:%S}")
        new_day, *_, yesterday, alarm = self.after(lambda: self.restart(pause=12), names)
        self.assertGreater(yesterday, today)
        self.assertLess(new_day, yesterday)
        self.assertEqual(alarm, 0, "the alarm clock has skipped the time")


if __name__ == "__main__":
    unittest.main()
