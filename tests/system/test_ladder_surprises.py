"""What a restart, a stop and a new version do to ladder programs, and the guide's recipes for it.

Beside each recipe runs what one would write without it: there the surprise must come.
"""

import datetime
import re
import time
import unittest

from examples import ExampleTest, section
from module import wait_for
from plant import example

NAIVE = """
LDPEC 200
STM 1
_CUPr 2,3,4,0,0,20,21
LDC 201
STM 5
_TONr 5,6,1,1
_TPr 2,8,2,2
_TOFFr 10,22,3,3,23
LDM 22
STM 10303
"""
FRAME = """
project {name}
inputs 20
outputs 30
LS0 = 100
LS1 = 7200000  # no timer ends during the test
LS2 = 7200000
LS3 = 7200000
{new_lines}
LDC 200
STM 2          # for the counter
LDC 202
STM 10         # for the after-run
{lines}
LDM 1
STSM 10400     # an edge
MOVLL 0,100    # the count
LDM 8
STM 10402      # the dose
LDFF 0
STM 100
MOVLF 1,100
_EQr 100,101, 101,102,100,101
LDM 102
STSM 10401     # the purge was at its beginning
{alive}
{last_lines}
_END
"""
ALIVE = "LDFF 0; STC 307; STM 10403"


def recipes():
    """The program lines of the guide; those under the first heading belong to the end."""
    last_lines, *lines = (
        "\n".join(re.findall(r"(?m)^    (.*)", section("docs/ladder.md", heading)))
        for heading in (
            "Restarts, stops and new versions",
            "An input that is on counts as a rising edge",
            "Timers go on from where they were",
        )
    )
    return "\n".join(lines), last_lines


class Surprises(ExampleTest):
    def read(self, names):
        return [float(value) for value in re.findall("= (.*)", self.shell(f"qkrm-host read {names}"))]

    def switch(self, state, *points):
        self.shell("; ".join(f"qkrm-rack set {point} {state}" for point in points))

    def load(self, text):
        result = self.try_shell("qkrm-host download - && qkrm-host run", text)
        self.assertEqual(result.returncode, 0, result.stderr)

    def restart(self, pause=0):
        self.module.power_off()
        time.sleep(pause)
        self.module.power_on()

    def stop_and_run(self):
        self.shell("qkrm-host stop")
        self.expect("qkrm-rack get 307", ["off"])
        self.shell("qkrm-host run")

    def after(self, event, names):
        """The values after the event, and a whole scan."""
        event()
        self.shell("qkrm-host write B10403=0")
        return wait_for(lambda: (seen := self.read(f"B10403 {names}"))[0] and seen[1:], "a scan")

    def surprises(self, name, lines, last_lines=""):
        def download(new_lines=""):
            self.load(FRAME.format(**texts, new_lines=new_lines))

        def after(event):
            self.shell("qkrm-host write B10400=0 B10401=0")
            return self.after(event, "B10400 B10401 B10402 B10303 LS100")

        texts = {"name": name, "lines": lines, "last_lines": last_lines, "alive": ALIVE}
        self.switch("off", 200, 201)
        self.switch("on", 202)
        download()
        self.expect("qkrm-host read B10303", ["... = 1"])
        self.switch("off", 202)
        self.switch("on", 200, 201)
        self.expect("qkrm-host read B10402 LS100", ["... = 1", "... = 1"])

        edge, began_anew, _, runs_after, count = after(self.restart)
        yield "an input that is on is an edge after a restart", edge == 1
        yield "a counter counts it", count == 2
        yield "a purge is cut short", began_anew == 0
        yield "an after-run ends", runs_after == 0
        self.switch("off", 200)
        yield "a dose goes on without its input", after(self.restart)[2] == 1
        self.switch("on", 200)
        self.expect("qkrm-host read B10402", ["... = 1"])
        edge, _, dose, *_ = after(self.stop_and_run)
        yield "an input that is on is an edge after a stop", edge == 1
        yield "a dose comes again", dose == 1
        edge = after(lambda: download("LDPEM 30\nSTM 31"))[0]
        yield "an input that is on is an edge in a new version", edge == 1

    def test_inputs_and_timers(self):
        naive = dict(self.surprises("NAIVE", NAIVE))
        self.assertEqual(naive, dict.fromkeys(naive, True))
        self.assertEqual(dict(self.surprises("RECIPES", *recipes())), dict.fromkeys(naive, False))

    def test_a_controller_goes_on_from_where_it_was(self):
        for name in ("level.ladder", "epid.ladder"):
            text = "outputs 30\n" + example(name).replace("_END", f"{ALIVE}\n_END")
            self.shell("qkrm-rack set 1 50%")
            self.load(text)
            wait_for(lambda: self.read("FS10")[0] > 40, "the output")
            self.shell("qkrm-rack set 1 60%")
            for event in (self.restart, self.stop_and_run):
                before = self.read("FS10")[0]
                self.assertAlmostEqual(self.after(event, "FS10")[0], before, delta=1)
            self.shell("qkrm-host write B10240=1 && qkrm-host write FS10=30")
            self.assertEqual(self.after(self.restart, "FS10"), [30])
            self.shell("qkrm-host write B10240=0")
            self.load(text.replace("STM 4\n", ""))
            self.assertAlmostEqual(self.after(self.restart, "FS10")[0], 0, delta=1)

    def test_totals_go_on_and_no_day_is_missed(self):
        """Beside the example's day an alarm clock is set to its beginning."""
        begin = datetime.datetime(2026, 5, 7, 6, tzinfo=datetime.timezone.utc)
        alarm = f"LS9 = {begin.timestamp():.0f}\n_RTA 0,1,2,30,0,0,1,9,30\nLDM 30\nSTSM 10404\n"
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
        with self.module.console() as console:
            console.command(f"clock {begin - datetime.timedelta(seconds=5):%Y-%m-%d %H:%M:%S}")
        new_day, *_, yesterday, alarm = self.after(lambda: self.restart(pause=10), names)
        self.assertGreater(yesterday, today)
        self.assertLess(new_day, yesterday)
        self.assertEqual(alarm, 0, "the alarm clock has skipped the time")


if __name__ == "__main__":
    unittest.main()
