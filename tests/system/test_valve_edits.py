"""A valve stays where it is when the blocks of its loop come, go, or get other types, links or units.

EDITS in the environment makes the random test as long as one likes, and SEED repeats one
(docs/endurance.md).
"""

import itertools
import os
import random
import re
import subprocess
import time
import unittest

from plant import Trace, example
from plant_edits import (
    FILTERS,
    FIRST_INPUT,
    HUNT,
    LOWER,
    OVEN,
    PLANT,
    SPLIT,
    SPLITTER_AT,
    EditTest,
    between,
    block,
    controller,
    edited,
    transmitter,
    valve,
    without,
)
from relay import Relay, is_write, mode_in

MAN_AND_CAS = b"\x28"  # the mode in which blocks wait that are in Auto else
SILENCE = "qkrm-rack silence 0.0 on", "qkrm-rack silence 0.0 off"  # of all transmitters

# Two controllers, the splitter and its valves.
CASCADE = "".join(
    [
        "device TANK 7\nmacrocycle 200",
        block("RACK HC", "IO_TYPE_R0 = 8AI 4AO 16DI 16DO"),
        transmitter("QT", 5, 0),
        transmitter("FT", 4, 5),
        controller("QIC", 55, 50, 0),
        controller("FIC", 70, 50, 0, "Cas+Auto"),
        SPLIT,
        valve("COOLING", 101, 135),
        valve("HEATING", 102, 140),
        "\nlink FIC.OUT SPLIT.CAS_IN\nlink SPLIT.BKCAL_OUT FIC.BKCAL_IN\n",
        *re.findall(r"(?m)^link (?:QT|FT.OUT F|QIC|FIC.B|SPLIT.O|COOLING|HEATING).*\n", PLANT),
    ]
).replace("GAIN", "CONTROL_OPTS = 0\n  GAIN")


def between_curves(type):
    """Three new blocks behind a transmitter."""
    blocks = block(f"LAG {type} at 62", FILTERS[type])
    for tag, start in ("FIRST", 50), ("LAST", 62):
        blocks += block(f"{tag} SCHAR at {start}", "CURVE_X = -100 200", "CURVE_Y = -100 200")
    links = f"link LT.OUT FIRST.IN_1\nlink FIRST.OUT_1 LAG.{FIRST_INPUT.get(type, 'IN')}\n"
    links += "link LAG.OUT LAST.IN_1\nlink LAST.OUT_1 LIC.IN\n"
    return [("link LT.OUT LIC.IN\n", f"{blocks}\n{links}")]


def with_options(tag, value):
    """Of a controller in CASCADE."""
    return [(re.compile(rf"(?<=block {tag} PID at ..\n  CONTROL_OPTS = )0"), value)]


class ValveEdits(EditTest):
    def start_cascade(self, position, change=0):
        """The measurements stand still away from the setpoints. The slave puts out the position,
        and its master changes that then."""
        modes = "qkrm-blocks read QIC.MODE_BLK.ACTUAL FIC.MODE_BLK.ACTUAL SPLIT.MODE_BLK.ACTUAL"
        self.expect(modes, ["... = Auto", "... = Cas", "... = Cas"])
        self.shell("qkrm-blocks write FIC.MODE_BLK.TARGET=Man")
        self.expect(modes, ["... = IMan", "... = Man", "... = Cas"])
        self.shell(f"qkrm-blocks write FIC.OUT.VALUE={position}")
        self.expect("qkrm-blocks read FIC.BKCAL_IN.VALUE", [f"... = {position}"])
        self.shell("qkrm-blocks write FIC.MODE_BLK.TARGET=Cas+Auto")
        self.expect(modes, ["... = Auto", "... = Cas", "... = Cas"])
        setpoint = float(self.shell("qkrm-blocks read QIC.SP.VALUE").split()[-1])
        self.shell(f"qkrm-blocks write QIC.SP.VALUE={setpoint + change}")
        time.sleep(1)  # until the valves have followed

    def test_valves_stay_where_they_are_when_lags_and_options_come_at_once(self):
        self.shell("qkrm-rack set 5 50%; qkrm-rack set 4 40%")
        self.shell("qkrm-blocks download -", CASCADE)
        links = re.findall(r"(?m)^link (\S+) (\S+CAS_IN)$", CASCADE)
        lags = {input.split(".")[0]: between(output, input, "SLLAG") for output, input in links}
        old = edited(CASCADE, lags["SPLIT"])
        for start, *files in (
            ((45,), old, edited(old, lags["COOLING"] + with_options("FIC", "0x0A")), CASCADE),
            ((45,), edited(CASCADE, lags["SPLIT"] + lags["COOLING"]), CASCADE),
            ((100,), edited(CASCADE, lags["COOLING"] + lags["HEATING"]), CASCADE),
            ((30, 15), edited(CASCADE, lags["FIC"] + with_options("FIC", "0x0A")), CASCADE),
        ):
            self.start_cascade(*start)
            for file in files:
                with self.subTest(start=start, text=file):
                    self.download(file)

    def test_a_lag_goes_on_though_the_tool_dies_while_it_takes_a_value(self):
        """The slave's setpoint follows the measured value while it waits: so has the lag to."""
        self.shell("qkrm-rack set 5 50%; qkrm-rack set 4 40%")
        lag = between("QIC.OUT", "FIC.CAS_IN", "SLLAG")
        file = edited(CASCADE, lag + with_options("FIC", "0x0A"))
        self.shell("qkrm-blocks download -", file)
        self.start_cascade(30, 15)
        self.await_steady("qkrm-blocks read FIC.SP.VALUE", 55, 1)
        tool = None

        def passes(datagram, to_module):
            if to_module and is_write(datagram) and mode_in(datagram) == MAN_AND_CAS:
                tool.kill()
            return True

        relay = Relay(self, passes=passes)
        file = file.replace("0x0A", "0x0B")
        command = f"exec qkrm-blocks --module={relay.address} download - >/dev/null"
        tool = subprocess.Popen(command, stdin=subprocess.PIPE, **self.options())
        tool.communicate(file)
        modes = "qkrm-blocks read AFTER_QIC.MODE_BLK.TARGET FIC.MODE_BLK.ACTUAL"
        self.expect(modes, ["... = Cas+Man", "... = Auto"])
        self.download(file)
        self.expect(modes, ["... = Auto", "... = Cas"])

    def test_no_valve_moves_when_filters_and_options_come_at_once(self):
        self.shell("qkrm-rack set 5 50%; qkrm-rack set 4 40%")
        self.shell("qkrm-blocks download -", CASCADE)
        links = re.findall(r"(?m)^link (\S+) (\S+CAS_IN)$", CASCADE)
        edits = int(os.environ.get("EDITS", 4))
        for step in itertools.count():
            if edits <= 0:
                break
            if step % 4 == 0:
                with self.subTest(step=step):
                    self.download(CASCADE)
                self.start_cascade(random.choice(SPLITTER_AT), random.choice([-15, 0, 15]))
                filters = [between(*link) for link in links]
            number = random.randint(1, len(filters))
            edits -= number
            changes = sum(random.sample(filters, number), [])
            for tag in "QIC", "FIC":
                if value := random.choice([None, "0x0A", "0x0B"]):
                    changes += with_options(tag, value)
            file = edited(CASCADE, changes)
            with self.subTest(step=step, text=file):
                self.download(file)

    def test_valves_stay_where_they_are_when_a_lag_goes_to_another_loop(self):
        file = self.start_loops()
        lag = block("LAG SLLAG at 100", "LAG_TIME = 20")
        for loop in "FLF":
            links = f"link {loop}IC.OUT LAG.IN\nlink LAG.OUT {loop}V.CAS_IN\n"
            said = self.download(file.replace(f"link {loop}IC.OUT {loop}V.CAS_IN\n", f"{lag}\n{links}"))
        self.assertIn("LAG is another SLLAG now\n", said)

    def test_exchanged_valves_stay_where_they_are(self):
        """Their measurements stand still: no controller has its own valve's process any more."""
        file = self.start_loops()
        other = {"LV": "FV", "FV": "LV"}
        exchange = re.compile(r"(?m)(?<=^link )(.*)\b(LV|FV)\b")
        self.download(exchange.sub(lambda at: at[1] + other[at[2]], file))
        self.download(file)

    def test_valves_stay_where_they_are_when_controllers_change_places_and_a_lag_comes(self):
        """Each is known by its type, and has had the other loop's measurement."""
        file = self.start_loops().replace("LIC PID", "LIC EPID")
        self.download(file)
        [(old, lag)] = between("LT.OUT", "LIC.IN", "SLLAG")
        file = file.replace("LIC EPID", "LIC PID").replace("FIC PID", "FIC EPID")
        self.download(file.replace(old, lag))

    def test_valves_stay_where_they_are_when_transmitters_change_types_and_followers(self):
        """No running one goes to the other's channel: its valve would have that measurement."""
        file = self.start_loops()
        for loop, other in ("LF", "FL"):
            [(old, passing)] = between(f"{loop}T.OUT", f"{loop}IC.IN", "ADT")
            self.download(file.replace(f"{other}T AI", f"{other}T EAI").replace(old, passing))

    def test_a_valve_stays_where_it_is_when_its_loop_comes_back(self):
        """Also one that closes with more current, and one whose controller follows what it reads back.
        Its block may come back alone."""
        file = self.start_loop()
        loop = "LT", "LIC", "LV"
        for options, gone in ("0", loop), ("0x0020", loop), ("0x0200", loop), ("0x0200", ["LV"]):
            with self.subTest(options=options, gone=gone):
                self.download(edited(file, without(*gone)))
                self.download(file.replace("CHANNEL = 100", f"IO_OPTS = {options}\n  CHANNEL = 100"))
                current = float(self.shell("qkrm-rack get 100").split()[0])
                self.assertAlmostEqual(current, 13.6, delta=HUNT * 0.16)
        file = self.start_loop(500)
        self.download(edited(file, without("LV")))
        self.download(file)

    def test_a_new_controller_without_a_setpoint_begins_at_its_measured_value(self):
        """Also one that another new one drives. Until it has measured, it waits."""
        file = self.start_loop().replace("SP.VALUE = 70", "RESET = 3")
        rack = file[: file.index("\nblock LT")] + "\n"
        cascade = re.sub("(?<=RESET = 3\n  MODE_BLK.TARGET = )", "Cas+", file)
        cascade += block("MASTER PID at 55", "GAIN = 1", "RESET = 3") + "\nlink LT.OUT MASTER.IN\n"
        cascade += "link MASTER.OUT LIC.CAS_IN\nlink LIC.BKCAL_OUT MASTER.BKCAL_IN\n"
        following = file.replace("GAIN", "CONTROL_OPTS = 0x0A\n  GAIN")
        for new in following.replace("PID", "EPID"), file.replace("PID", "APID"), cascade:
            with self.subTest(text=new):
                self.shell("qkrm-blocks download -", rack)
                self.download(new)
                self.expect("qkrm-blocks read LIC.SP.VALUE", ["... = 49.9..."])
        for first in "OOS", "Man":
            with self.subTest(first=first):
                self.shell("qkrm-blocks download -", rack)
                self.download(re.sub("(?<=RESET = 3\n  MODE_BLK.TARGET = )Auto", first, file))
                self.download(file)
                self.expect("qkrm-blocks read LIC.SP.VALUE", ["... = 49.9..."])
        for person, mode, setpoint in (
            ("LIC.ALERT_KEY=1", "Auto", "49.9..."),
            ("LIC.SP.VALUE=50", "Auto", "50"),
            ("LIC.MODE_BLK.TARGET=Man", "Man", "0"),
        ):
            with self.subTest("the measurement fails", person=person):
                self.shell("qkrm-blocks download -", rack)
                self.shell(SILENCE[0])
                said = self.shell("qkrm-blocks download -", file)
                self.assertIn("LIC has no measured value to begin at", said)
                self.shell(f"{SILENCE[1]}; qkrm-blocks write {person}")
                self.expect("qkrm-blocks read LIC.IN.STATUS", ["... = Good"])
                option = file.replace("GAIN", "CONTROL_OPTS = 0x20\n  GAIN")
                self.download(option)
                state = "qkrm-blocks read LIC.MODE_BLK.ACTUAL LIC.SP.VALUE"
                self.expect(state, [f"... = {mode}", f"... = {setpoint}"])

    def test_a_valve_stays_where_it_is_when_filters_come_behind_a_new_transmitter(self):
        """They compute before the transmitter's block has its first value."""
        file = self.start_loop()
        [(old, first)] = between("LT.OUT", "LIC.IN", "TF")
        [(link, second)] = between("AFTER_LT.OUT", "LIC.IN", "SLLAG")
        for filters in first, first.replace(link, second):
            self.download(file.replace("LT AI", "LT EAI").replace(old, filters))
            self.download(file)

    def test_a_valve_stays_where_it_is_when_filters_come_while_the_measurement_fails(self):
        """They go on from the last one when it returns. Some hold it as good till then."""
        file = self.start_loop()
        for type in "SLLAG", "TF", "PRED":
            [(old, first)] = between("LT.OUT", "LIC.IN", type)
            [(link, second)] = between("AFTER_LT.OUT", "LIC.IN", type)
            for input, filters in ("AI", first), ("EAI", first.replace(link, second)):
                with self.subTest(type=type, input=input):
                    self.shell("qkrm-rack silence 0.0 on")
                    self.expect("qkrm-blocks read LIC.IN.STATUS", ["... = Bad..."])
                    self.download(file.replace("LT AI", f"LT {input}").replace(old, filters))
                    self.shell("qkrm-rack silence 0.0 off")
                    state = "qkrm-blocks read LT.OUT.STATUS LIC.IN.STATUS LIC.MODE_BLK.ACTUAL"
                    self.expect(state, ["... = Good", "... = Good", "... = Auto"])
                    time.sleep(1)
                    position = float(self.shell("qkrm-blocks read LV.SP.VALUE").split()[-1])
                    self.assertAlmostEqual(position, 60, delta=HUNT)
                    self.download(file)

    def test_a_valve_stays_where_it_is_when_a_lag_comes_between_curves(self):
        """Nobody knows where the lag begins, and the curve behind it runs behind the controller."""
        file = self.start_loop()
        self.download(edited(file, between_curves("SLLAG")))
        for type in "SLLAG", "PRED":
            with self.subTest("the measurement fails", type=type):
                for input in "AI", "EAI":
                    self.download(file)
                    new = edited(file, between_curves(type)).replace("LT AI", f"LT {input}")
                    self.fail_and_change(*SILENCE, new)

    def test_a_valve_stays_where_it_is_when_an_operator_has_given_its_transmitter_a_filter(self):
        file = self.start_loop()
        self.shell("qkrm-blocks write LT.PV_FTIME=20")
        self.download(file.replace("LT AI", "LT EAI"))

    def fail_and_change(self, cause, end, file):
        """The measurement returns when the file is in force."""
        trace = Trace(self, wait=False)
        self.shell(cause)
        self.expect("qkrm-blocks read LIC.IN.STATUS", ["... = Bad..."])
        self.shell("qkrm-blocks download -", file)
        self.shell(end)
        state = "qkrm-blocks read LIC.IN.STATUS LIC.MODE_BLK.ACTUAL LV.MODE_BLK.ACTUAL"
        self.expect(state, ["... = Good", "... = Auto", "... = Cas"])
        time.sleep(2)
        trace.stop()
        for name, values in self.outputs(trace).items():
            self.assertLessEqual(max(values) - min(values), HUNT, f"{name}: {values}")

    def test_a_valve_stays_where_it_is_when_its_loop_is_new_while_the_measurement_fails(self):
        file = self.start_loop()
        mode = "qkrm-blocks write LT.MODE_BLK.TARGET="
        new = file.replace("LT AI", "LT EAI").replace("LIC PID", "LIC EPID")
        with self.subTest("lag"):
            self.fail_and_change(*SILENCE, edited(new, between("LT.OUT", "LIC.IN", "SLLAG")))
        self.download(file)
        with self.subTest("out of service"):  # the operator's mode stays
            self.fail_and_change(f"{mode}OOS", f"{mode}Auto", new)

    def test_a_valve_stays_where_it_is_when_its_dead_time_goes_to_the_measurement(self):
        """While that fails, it would go on with what the valve was sent."""
        file = self.start_loop()
        self.download(edited(file, between("LIC.OUT", "LV.CAS_IN", "PRED")))
        self.fail_and_change(*SILENCE, edited(file, between("LT.OUT", "LIC.IN", "PRED")))

    def test_a_lag_goes_on_from_what_the_controller_has_measured(self):
        """An arithmetic block puts out another value while its input fails."""
        file = self.start_loop()
        old = edited(file, between("LT.OUT", "LIC.IN", "SARTH"))
        self.download(old)
        lag = edited(file, between("LT.OUT", "LIC.IN", "SLLAG"))
        self.fail_and_change(*SILENCE, lag)

    def test_a_controller_continues_where_it_was_when_it_acts_the_other_way(self):
        self.download(self.start_loop().replace("GAIN", "CONTROL_OPTS = 0x20\n  GAIN"))

    def test_a_valve_stays_where_it_is_though_its_limits_in_auto_are_narrower(self):
        """In Cas it has none, but it passes Auto when its cascade or itself is changed."""

        def with_valve(*lines):
            return [("CHANNEL = 100", "\n  ".join(["CHANNEL = 100", *lines]))]

        file = self.start_loop()
        self.shell("qkrm-blocks write LV.SP_HI_LIM=50")
        trace = Trace(self, wait=False)
        options, lag = "IO_OPTS = 0x40", between("LIC.OUT", "LV.CAS_IN", "SLLAG")
        other_driver = [("GAIN", "CONTROL_OPTS = 0x0200\n  GAIN")]
        for changes in lag, with_valve(options), other_driver:
            with self.subTest(changes=changes):
                result = self.try_shell("qkrm-blocks download -", edited(file, changes))
                self.assertEqual(result.returncode, 1, result.stdout)
                moved = "LV would move from 60 to its SP_HI_LIM of 50"
                self.assertRegex(result.stderr, f"{moved}.*the module goes on as before")
        self.shell("qkrm-blocks download -", edited(file, lag + with_valve(options, "SP_HI_LIM = 70")))
        self.assert_rests(trace)

        self.shell("qkrm-blocks write LV.MODE_BLK.TARGET=Auto")
        trace = Trace(self, wait=False)
        scale = "PV_SCALE = {0} 0 1349 1".format
        result = self.try_shell("qkrm-blocks download -", edited(file, with_valve(scale(200))))
        self.assertIn("LV would move from 120 to its SP_HI_LIM", result.stderr)
        for lines in [scale(10)], [scale(200), "SP_HI_LIM = 200"]:  # the limit was off the scale
            self.shell("qkrm-blocks download -", edited(file, with_valve(*lines)))
        self.assert_rests(trace)
        self.expect("qkrm-blocks read LV.SP.VALUE", ["... = 120"])

    def test_a_valve_stays_where_it_is_in_other_units(self):
        file = self.start_loop().replace("GAIN", "OUT_SCALE = 50 0 1349 1\n  GAIN")
        self.download(file.replace("CHANNEL = 100", "CHANNEL = 100\n  PV_SCALE = 50 0 1349 1"))
        self.expect("qkrm-blocks read LV.SP.VALUE", ["... = 30"])

    def test_no_controller_goes_on_with_its_number_in_other_units(self):
        """Also one that gets another type, and one that another controller drives."""
        file, metres = self.start_loop(), "4 0 1010 2"

        def with_scale(scale, tag="LIC", type="PID", file=file):
            return re.sub(f"(?<=block {tag} )PID( at .*)", rf"{type}\1\n  PV_SCALE = {scale}", file)

        def refuse(tag, text):
            result = self.try_shell("qkrm-blocks download -", text)
            reason = f"{tag} would go on at .* in other units.*the module goes on as before"
            self.assertRegex(result.stderr, reason)

        refuse("LIC", with_scale(metres))
        refuse("LIC", with_scale(metres, type="EPID"))
        in_metres = with_scale(metres).replace("SP.VALUE = 70", "SP.VALUE = 2.8")
        for text in with_scale("100 0 1349 1"), with_scale("200 0 1349 1"), in_metres:
            self.download(text)
        self.shell("qkrm-blocks write LIC.MODE_BLK.TARGET=Man")
        self.download(in_metres.replace(metres, "400 0 1012 0"))

        self.shell("qkrm-rack set 5 50%; qkrm-rack set 4 40%")
        self.shell("qkrm-blocks download -", CASCADE)
        self.start_cascade(45)
        flow = "10 0 1349 1"
        refuse("FIC", with_scale(flow, "FIC", file=CASCADE))
        ratio = example("ratio.blocks")  # its setpoint is computed all the time, and 0 at first
        self.shell("qkrm-blocks download -", ratio)
        for flow_of_other, setpoint in ("0%", "0"), ("50%", "9.9..."):
            self.shell(f"qkrm-rack set 2 {flow_of_other}")
            state = "qkrm-blocks read FIC.MODE_BLK.ACTUAL FIC.SP.VALUE"
            self.expect(state, ["... = Cas", f"... = {setpoint}"])
            refuse("FIC", with_scale(flow, "FIC", file=ratio))

    def test_a_valve_stays_where_it_is_when_its_controller_gets_a_slave(self):
        """What the controller has sent to the valve is no setpoint for a flow."""
        self.shell("qkrm-rack set 4 40%")
        file = self.start_loop()
        links = "link FT.OUT FIC.IN\nlink LIC.OUT FIC.CAS_IN\nlink FIC.BKCAL_OUT LIC.BKCAL_IN\n"
        file = re.sub("LIC(.OUT LV)|(LV.BKCAL_OUT )LIC", r"\2FIC\1", file)
        slave = transmitter("FT", 4, 5) + controller("FIC", 70, 50, 3, "Cas+Auto")
        self.download(f"{file}{slave}\n{links}")

    def test_a_valve_stays_where_it_is_when_its_curve_comes_with_a_lag(self):
        """The lag is not where the valve is, but where the curve takes it from."""
        points = "CURVE_X = 0 80 100", "CURVE_Y = 0 20 100"
        curve = block("CURVE SCHAR at 110", "SWAP_2 = 2", *points)
        [(old, lag)] = between("LIC.OUT", "LV.CAS_IN", "SLLAG")
        file = self.start_loop().replace(old, lag.replace("LV.CAS_IN", "CURVE.IN_1"))
        file = file.replace("LV.BKCAL_OUT LIC.BKCAL_IN", "LV.BKCAL_OUT CURVE.IN_2")
        links = "link CURVE.OUT_1 LV.CAS_IN\nlink CURVE.OUT_2 LIC.BKCAL_IN\n"
        self.download(f"{file}{curve}\n{links}")

    def test_a_valve_stays_where_it_is_when_a_lag_comes_behind_a_block_out_of_service(self):
        """The lag goes on from the last good input, and has had none."""
        file = self.start_loop()
        lag = block("LAG SLLAG at 50", "LAG_TIME = 5") + "\n"
        for source, input in ("LIC.OUT", "LV.CAS_IN"), ("LT.OUT", "LIC.IN"):
            with self.subTest(source):
                target = f"{source.split('.')[0]}.MODE_BLK.TARGET"
                self.shell(f"qkrm-blocks write {target}=OOS")
                self.expect(f"qkrm-blocks read {input}.STATUS", ["... = Bad..."])
                links = f"link {source} LAG.IN\nlink LAG.OUT {input}\n"
                self.download(file.replace(f"link {source} {input}\n", lag + links))
                self.download(file)
                self.shell(f"qkrm-blocks write {target}=Auto")
                state = "qkrm-blocks read LIC.MODE_BLK.ACTUAL LIC.IN.STATUS"
                self.expect(state, ["... = Auto", "... = Good"])

    def test_a_valve_stays_where_it_is_when_a_dial_that_limits_it_becomes_another_transmitter(self):
        """Its number has another scale before a new lag has its first value."""
        self.shell("qkrm-rack set 7 90%")
        links = "link LIC.OUT LOWER.IN_1\nlink LOWER.OUT LV.CAS_IN\n"
        file = self.start_loop().replace("link LIC.OUT LV.CAS_IN\n", f"{LOWER}\n{links}")
        dial = transmitter("DIAL", 7, 36) + "\n  OUT_SCALE = 100 0 1342 2\nlink DIAL.OUT LOWER.IN_3\n"
        self.download(file + dial)
        self.download(edited(file + OVEN + "\n", between("LT.OUT", "LIC.IN", "SLLAG")))

    def test_a_valve_stays_where_it_is_when_its_loop_gets_another_transmitter_and_other_tags(self):
        """The controller is a new one, and the file leaves its setpoint to operators."""
        file = self.start_loop().replace("SP.VALUE = 70", "RESET = 3")
        self.shell("qkrm-rack set 2 50%")
        file = re.sub(r"\bL(T|IC|V)\b", r"M\1", file).replace("CHANNEL = 1\n", "CHANNEL = 2\n")
        self.download(file)

    def test_a_valve_stays_where_it_is_when_a_second_one_shall_take_turns_with_it(self):
        """The selector has no measured value at which it could begin."""
        options = "OUT_TYPE = 1", "OP_SELECT = Good 0", "OSDL_OPTS = 0x4000"
        selector = block("TURNS OSDL at 100", *options).replace("Auto", "Cas+Auto")
        links = "LIC.OUT TURNS.CAS_IN", "TURNS.BKCAL_OUT LIC.BKCAL_IN", "TURNS.OUT LV.CAS_IN"
        links = "".join(f"link {link}\n" for link in (*links, "LV.BKCAL_OUT TURNS.BKCAL_IN"))
        file = re.sub("(?m)^link LIC.OUT .*\n|^link LV.BKCAL_OUT .*\n", "", self.start_loop())
        self.download(f"{file}{selector}\n{links}")


if __name__ == "__main__":
    unittest.main()
