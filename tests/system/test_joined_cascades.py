"""Formulas and the ladder make setpoints and move valves, and read what controllers put out. A download
leaves each block in its cascade, and holds none longer than it has to."""

import re
import unittest

import test_broken_downloads as broken
from examples import ExampleTest
from plant import Trace
from relay import Relay, is_write

LADDER = """inputs 20
FS0 = 60
block AO FS0
block AI FD0
block AI FD1
{}_END
"""
LOGIC = "block LOGIC 1131 at 100\n  MODE_BLK.TARGET = Auto\n"
SENSOR = broken.LOOP[broken.LOOP.index("block LT") : broken.LOOP.index("block LIC")]
SENSOR = SENSOR.replace("LT", "QT").replace("CHANNEL = 1", "CHANNEL = 2")
FOLLOWER = broken.LOOP.replace("SP.VALUE = 70\n  MODE_BLK.TARGET = ", "MODE_BLK.TARGET = Cas+")
FORMULA = """block NIGHT FMTH at 40
  EXPRESSION_1 = AO1 = 70
  EXPRESSION_2 = AO2 = AI2
  EXPRESSION_3 = AO1S = GOOD
  EXPRESSION_4 = AO2S = AI2S
  OP_CMD_FMTH = 1
  MODE_BLK.TARGET = Auto
link NIGHT.OUT_1 LIC.CAS_IN
link LIC.OUT NIGHT.IN_3
"""
LINK_BACK = "link LV.BKCAL_OUT LIC.BKCAL_IN\n"
LINKS_BACK = "link LV.BKCAL_OUT NIGHT.IN_2\nlink NIGHT.OUT_2 LIC.BKCAL_IN\nlink LIC.BKCAL_OUT NIGHT.IN_4\n"
MODES = "qkrm-blocks read LIC.MODE_BLK.TARGET LIC.MODE_BLK.ACTUAL LV.MODE_BLK.ACTUAL"
PLACES = "RESOURCE", "DIAGNOSTICS", "IDENTITY", "RACK", "LT", "LIC", "LV"


class JoinedCascades(ExampleTest):
    start_loop = broken.BrokenDownloads.start_loop
    assert_rests = broken.BrokenDownloads.assert_rests
    download = broken.BrokenDownloads.download

    def relay_that_notes(self, tag, question):
        """A way to the module, and what a command prints whenever the block gets a mode."""
        mode, seen = (1205 + 180 * PLACES.index(tag)).to_bytes(4, "big"), []

        def passes(datagram, to_module):
            if to_module and is_write(datagram) and datagram[12:16] == mode:
                seen.append(self.shell(question).split()[-1])
            return True

        return Relay(self, passes=passes), seen

    def test_a_controller_returns_to_the_formula_that_gives_its_setpoint_and_reads_its_output(self):
        """The formula gets a sensor. It may also have the links back, so that the controller hears itself."""
        self.shell("qkrm-rack set 1 50%; qkrm-rack set 2 30%")
        loop = FOLLOWER + SENSOR + FORMULA
        for file in loop, loop.replace(LINK_BACK, LINKS_BACK):
            with self.subTest(file):
                self.shell("qkrm-blocks download -", file)
                self.expect(MODES, ["... = Cas+Auto", "... = Cas", "... = Cas"])
                self.shell("qkrm-blocks download -", file + "link QT.OUT NIGHT.IN_1\n")
                self.expect(MODES, ["... = Cas+Auto", "... = Cas", "... = Cas"])

    def test_a_cascade_returns_from_its_valve_up_though_its_master_has_a_setpoint_from_below(self):
        """A formula gives it, and reads what the slave puts out."""
        self.shell("qkrm-rack set 1 50%; qkrm-rack set 2 30%")
        slave = FOLLOWER[FOLLOWER.index("block LIC") : FOLLOWER.index("block LV")].replace("LIC", "FIC")
        file = FOLLOWER + SENSOR + slave + FORMULA.replace("link LIC", "link FIC")
        file = re.sub("LIC(.OUT LV)|(LV.BKCAL_OUT )LIC", r"\2FIC\1", file)
        file += "link QT.OUT FIC.IN\nlink LIC.OUT FIC.CAS_IN\nlink FIC.BKCAL_OUT LIC.BKCAL_IN\n"
        self.shell("qkrm-blocks download -", file)
        modes = "qkrm-blocks read LIC.MODE_BLK.ACTUAL FIC.MODE_BLK.ACTUAL"
        self.expect(modes, ["... = Cas", "... = Cas"])
        relay, seen = self.relay_that_notes("LIC", modes)
        lag = broken.LAG.replace("LIC", "FIC") + "link QT.OUT NIGHT.IN_1\n"
        self.download(relay, file.replace("link FIC.OUT LV.CAS_IN\n", lag))
        self.assertEqual(seen[1:], ["Cas"])
        self.expect(modes, ["... = Cas", "... = Cas"])

    def test_a_new_controller_begins_at_its_measured_value_until_the_ladder_runs(self):
        self.shell("qkrm-rack set 1 50%; qkrm-ladder download -", LADDER.format(""))
        file = FOLLOWER + LOGIC + "link LOGIC.FFB_AO_1 LIC.CAS_IN\n"
        self.shell("qkrm-blocks download -", file)
        self.await_steady("qkrm-blocks read LIC.SP.VALUE", 50, 0.5)
        self.shell("qkrm-ladder run")
        self.expect("qkrm-blocks read LIC.MODE_BLK.ACTUAL LIC.SP.VALUE", ["... = Cas", "... = 60"])

    def test_a_valve_obeys_the_ladder_while_that_gets_a_sensor(self):
        self.shell("qkrm-rack set 2 30%; qkrm-ladder download - && qkrm-ladder run", LADDER.format(""))
        file = broken.LOOP.replace("link LIC.OUT LV", "link LOGIC.FFB_AO_1 LV") + SENSOR + LOGIC
        self.shell("qkrm-blocks download -", file)
        self.expect("qkrm-blocks read LV.MODE_BLK.ACTUAL LV.SP.VALUE", ["... = Cas", "... = 60"])
        relay, seen = self.relay_that_notes("LV", "qkrm-blocks read LV.MODE_BLK.TARGET")
        self.download(relay, file + "link QT.OUT LOGIC.FFB_AI_1\n")
        self.assertEqual(seen, [])

    def test_valves_stay_where_they_are_when_their_controller_acts_the_other_way(self):
        """Or gets another type, and a lag. It moves one by way of the ladder. The other one follows a
        formula, and answers nobody."""
        self.shell("qkrm-ladder download - && qkrm-ladder run", LADDER.format("LDFF 0\nSTM 0\nMOVFF 0,0\n"))
        second = broken.LOOP[broken.LOOP.index("block LV") : broken.LOOP.index("link")]
        second = second.replace("LV", "SECOND").replace("100", "101")
        second += FORMULA.replace("AO1 = 70", "AO1 = AI3").replace("LIC.CAS", "SECOND.CAS")
        file = broken.LOOP + LOGIC + "link LIC.OUT LOGIC.FFB_AI_1\n" + second
        self.start_loop(file)
        self.expect("qkrm-blocks read SECOND.SP.VALUE", ["... = 60"])
        file = file.replace("link LIC.OUT LV", "link LOGIC.FFB_AO_1 LV")
        trace = Trace(self, wait=False)
        alone = file.replace(second, "")
        lag = broken.LAG.replace("LV.CAS_IN", "LOGIC.FFB_AI_1").replace("= 20", "= 1")
        new = alone.replace("LIC PID", "LIC EPID").replace("link LIC.OUT LOGIC.FFB_AI_1\n", lag)
        for text in file, file.replace("GAIN", "CONTROL_OPTS = 0x20\n  GAIN"), alone, new:
            self.shell("qkrm-blocks download -", text)
        self.assert_rests(trace)

    def test_a_valve_waits_when_the_new_block_before_it_runs(self):
        """It follows its controller until then."""
        self.start_loop()
        relay, seen = self.relay_that_notes("LV", "qkrm-blocks read LAG.MODE_BLK.ACTUAL")
        self.download(relay, broken.WITH_LAG)
        self.assertEqual((len(seen), seen.count("OOS")), (2, 0))  # it begins to wait, and returns

    def test_a_valve_stays_where_it_is_when_its_loop_comes_back_while_others_run(self):
        """The controller has no setpoint yet when it is first executed."""
        file = broken.LOOP.replace("SP.VALUE = 70", "RESET = 3")
        self.start_loop(file)
        trace = Trace(self, wait=False)
        for text in file[: file.index("block LIC")], file:
            self.shell("qkrm-blocks download -", text)
        self.assert_rests(trace)


if __name__ == "__main__":
    unittest.main()
