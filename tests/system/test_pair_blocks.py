"""The function blocks of a pair: they reach the STANDBY by themselves, and go on there."""

import pathlib
import re
import tempfile
import time
import unittest

import hse_peer as hse
from examples import PROJECT
from module import wait_for
from pair import STANDBY, PairTest, history, shows
from plant import example
from plant_edits import block, transmitter

LEVEL = "qkrm-blocks download examples/level.blocks"
# A closed loop never rests: between the converters' steps its valve hunts within so many counts, and
# the mirror may be of any moment of that. An old image would be hundreds away.
HUNT = 5


class Blocks(PairTest):
    def on(self, module, line):
        return f"qkrm-blocks --module={module.address} {line}"

    def settle_at(self, level):
        self.shell(f"qkrm-blocks write LIC.SP.VALUE={level}")
        self.await_steady("qkrm-blocks read LT.OUT.VALUE", level, 0.05)

    def valve_during(self, event):
        """The controller and the converter counts of every write to the valve."""
        with tempfile.NamedTemporaryFile() as output:
            self.background("qkrm-rack trace", output)

            def writes():
                trace = pathlib.Path(output.name).read_text()
                found = re.findall(r"controller (\d)  module 0.1  byte  0 <- 0x(..)\n", trace)
                pairs = zip(found[::2], found[1::2])
                return [(who, int(high + low, 16)) for (who, high), (_, low) in pairs]

            first = wait_for(writes, "a write")[0][0]
            event()
            wait_for(lambda: sum(who != first for who, _ in writes()) > 25, "the other's writes")
            return writes()

    def assert_no_bump(self, event, level):
        writes = self.valve_during(event)
        writers = [who for who, _ in writes]
        self.assertEqual(sum(a != b for a, b in zip(writers, writers[1:])), 1, "one at a time")
        counts = [value for _, value in writes]
        self.assertLessEqual(max(abs(a - b) for a, b in zip(counts, counts[1:])), HUNT, writes)
        self.module = self.partner_of(self.module)
        self.assertEqual(
            self.shell("qkrm-blocks read LIC.MODE_BLK.ACTUAL LV.MODE_BLK.ACTUAL LIC.SP.VALUE"),
            f"LIC.MODE_BLK.ACTUAL = Auto\nLV.MODE_BLK.ACTUAL = Cas\nLIC.SP.VALUE = {level}\n",
        )

    def start_loop(self):
        self.start_alone()
        self.shell(LEVEL)
        self.background("qkrm-rack simulate 100 1 lag=0.2")
        self.join(self.second)

    def test_empty_standby_gets_the_loop_which_goes_on_after_a_kill_there_and_back(self):
        self.start_loop()
        # The setpoint is no static parameter: the STANDBY's image of the rack stays as it was.
        for level in (25, 70):
            active = self.module
            self.settle_at(level)
            self.assert_no_bump(active.power_off, level)
            self.join(active)

    def test_loop_goes_on_after_a_switch_over_there_and_back(self):
        self.start_loop()
        for level in (40, 55):
            self.settle_at(level)
            self.assert_no_bump(lambda: self.shell("qkrm-blocks switch-over"), level)
            self.synchronised(active=self.module)

    def test_alarm_that_waits_at_a_switch_over_is_told_by_the_new_active_alone(self):
        self.start_alone()
        self.shell("qkrm-rack set 1 80% && qkrm-blocks download examples/shared-field.blocks")
        self.expect("qkrm-blocks read LT.HI_ALM.ALARM_STATE", ["... = 4 (active-not-reported)"])
        self.join(self.second)
        self.settle()
        self.shell("qkrm-blocks switch-over")
        self.synchronised(active=self.second)
        with tempfile.NamedTemporaryFile() as output:
            self.background("qkrm-blocks alerts", output)
            self.expect("qkrm-blocks read LT.HI_ALM.ALARM_STATE", ["... = 3 (active-reported)"])
            time.sleep(10 / self.speed)  # for repetitions that were on their way
            told = pathlib.Path(output.name).read_text().count("LT.HI_ALM")
            time.sleep(50 / self.speed)
            self.assertEqual(pathlib.Path(output.name).read_text().count("LT.HI_ALM"), told)

    def test_alarm_window_goes_to_the_module_that_acts(self):
        """It confirms the alarms there, and leaves those of a neighbour alone."""
        field = pathlib.Path(PROJECT, "examples/shared-field.blocks").read_text()
        self.start_alone()
        self.shell("qkrm-blocks download -", field)
        self.join(self.second)
        neighbour = self.third_module()
        self.shell(self.on(neighbour, "download -"), field.replace("TANK 7", "OTHER 20"))
        self.settle()
        with tempfile.NamedTemporaryFile() as output:
            self.background("qkrm-blocks alerts", output)

            def told():
                return re.findall(r"LT.HI_ALM .*(active|clear)", pathlib.Path(output.name).read_text())

            self.shell(f"qkrm-rack --rack={neighbour.state}/rack set 1 80%")
            self.shell("qkrm-blocks switch-over")
            self.synchronised(active=self.second)
            self.shell("qkrm-rack set 1 80%")
            wait_for(lambda: told() == ["active"], "the alarm")
            self.expect("qkrm-blocks read LT.HI_ALM.ALARM_STATE", ["... = 3 (active-reported)"])
            self.settle()
            self.second.power_off()
            self.module = self.first
            self.shell("qkrm-rack set 1 20%")
            wait_for(lambda: told() == ["active", "clear"], "the end of the alarm")
        state = self.shell(self.on(neighbour, "read LT.HI_ALM.ALARM_STATE"))
        self.assertIn("active-not-reported", state)

    def test_subscriber_finds_the_value_of_a_pair_whose_second_module_is_active(self):
        field = "qkrm-blocks download examples/shared-field.blocks"
        self.start_alone()
        self.shell(field)
        self.join(self.second)
        self.settle()
        self.shell("qkrm-blocks switch-over")
        self.synchronised(active=self.second)
        third = self.third_module()
        self.shell(self.on(third, "download examples/shared-control.blocks"))
        for level in 20, 80:
            self.shell(f"qkrm-rack set 1 {level}.5%")
            self.expect(self.on(third, "read LIC.IN"), [f"LIC.IN = Good {level}..."])
            self.shell(field)

    def test_what_the_ladder_gets_from_a_block_moves_in_the_standby_too(self):
        self.start_alone()
        self.shell("qkrm-ladder download -", "project LEVEL\nblock AI FS1\n_END")
        blocks = block("RACK HC", "IO_TYPE_R0 = 8AI") + transmitter("LT", 1, 0) + block("LOGIC 1131 at 60")
        self.shell("qkrm-blocks download -", f"device TANK 7{blocks}\nlink LT.OUT LOGIC.FFB_AI_1")
        self.shell("qkrm-ladder run")
        self.join(self.second)
        self.settle()
        self.shell("qkrm-blocks switch-over")
        self.synchronised(active=self.second)
        for level in 30, 80:
            self.shell(f"qkrm-rack set 1 {level}.5%")
            self.expect_in_standby("qkrm-ladder read FS1", [f"FS1 = {level}..."])

    def test_ladder_that_was_never_run_does_not_keep_the_pair_apart(self):
        self.start_alone()
        self.shell("qkrm-ladder download examples/motor.ladder")
        self.join(self.second)

    def test_download_that_broke_off_before_its_schedule_does_not_keep_the_pair_apart(self):
        self.start_alone()
        self.shell("qkrm-blocks download -", "device T 7")
        self.shell("qkrm-blocks write 500=00000000 fb:1100=01000202AC0000")  # no schedule; an HC block
        self.shell("qkrm-blocks write '1740.IO_TYPE_R0=8AI none none none'")
        self.join(self.second)
        self.assertIn("8AI", self.shell(self.on(self.second, "read 1740.IO_TYPE_R0")))

    def test_download_to_the_active_reaches_the_standby_and_is_kept_there(self):
        self.start_pair()
        self.seen = []
        host = hse.Host(self, self.first)  # by the time that a tool has started, nothing is lacking
        for download, text in (
            ("qkrm-blocks download -", "device TANK 3\nblock A PID at 0\npublish A.OUT"),
            (LEVEL, ""),
        ):
            self.shell(download, text)
            shows(self.second, STANDBY, "Synchronizing")
            switch_over = host.assign(index=host.identify().index, redundancy=10)
            self.assertEqual(switch_over.error, (5, 4, 25))
            refused = self.try_shell(self.on(self.second, "download -"), text or "device TANK 7")
            self.assertIn("it is the STANDBY of its pair", refused.stderr)
            self.assertEqual(refused.stdout, "")
            self.synchronised(active=self.first)
        self.shell("qkrm-blocks write LIC.GAIN=1.25")
        self.expect(self.on(self.second, "read LIC.GAIN"), ["LIC.GAIN = 1.25"])
        self.assertIn("TANK, index 8", self.shell(self.on(self.second, "show")))

        seen = history(self.second)
        time.sleep(90 / self.speed)
        self.assertEqual(history(self.second), seen, "two more cycles find no difference")

        self.second.power_off()
        self.assertIn("there is no partner", self.try_shell("qkrm-blocks switch-over").stderr)
        self.first.power_off()
        self.second.power_on()
        self.module = self.second
        self.expect("qkrm-blocks show", ["...TANK, index ...link LT.OUT LIC.IN...macrocycle 200 ms..."])
        self.background("qkrm-rack simulate 100 1 lag=0.2")
        self.settle_at(35)


if __name__ == "__main__":
    unittest.main()
