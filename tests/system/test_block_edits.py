"""Ordinary edits of a running plant's block file: a download moves no output that its file does not
ask to move, also when it is broken off and repeated.

EDITS in the environment makes the random tests as long as one likes, and SEED repeats one
(docs/endurance.md).
"""

import itertools
import os
import random
import re
import subprocess
import time
import unittest

import block_file
from examples import ExampleTest
from plant import MOTOR, VALVE, Trace, example
from relay import Relay
from test_broken_downloads import is_write, mode_in

ANNOUNCED = 2  # a download, in RES_STATUS
MAN_AND_CAS = b"\x28"  # the mode in which blocks wait that are in Auto else
SILENCE = "qkrm-rack silence 0.0 on", "qkrm-rack silence 0.0 off"  # of all transmitters
HUNT = 2  # % within which the valves of loops at rest move


def transmitter(tag, channel, start):
    return f"""
block {tag} AI at {start}
  XD_SCALE = 20 4 1211 2
  L_TYPE = 2
  CHANNEL = {channel}
  MODE_BLK.TARGET = Auto"""


def valve(tag, channel, start):
    return f"""
block {tag} AO at {start}
  XD_SCALE = 20 4 1211 2
  CHANNEL = {channel}
  MODE_BLK.TARGET = Cas+Auto"""


def controller(tag, start, setpoint, reset, target="Auto"):
    return f"""
block {tag} PID at {start}
  GAIN = 1
  RESET = {reset}
  SP.VALUE = {setpoint}
  MODE_BLK.TARGET = {target}"""


def block(line, *settings):
    return "\n  ".join([f"\nblock {line}", *settings, "MODE_BLK.TARGET = Auto"])


LOWER = block("LOWER SISEL at 95", "SELECT_TYPE = 2")
DOOR = block("DOOR DI at 35", "CHANNEL = 201", "IO_OPTS = 1")
OVEN = transmitter("OVEN", 7, 36) + "\n  OUT_SCALE = 0 100 1342 2"
SPLIT = block("SPLIT SSPLT at 90", "OUT_ARRAY = 100 0 0 100").replace("Auto", "Cas+Auto")
BLOCKS = "".join(
    [
        block("RACK HC", "IO_TYPE_R0 = 8AI 4AO 16DI 16DO", "IO_TYPE_R1 = 8Temp 8DI"),
        transmitter("LT", 1, 0),  # a level, which LV controls
        controller("LIC", 60, 60, 3),
        valve("LV", 100, 130),
        transmitter("TT", 2, 5),  # a temperature: one controller for two valves
        controller("TIC", 65, 60, 3),
        SPLIT,
        valve("COOLING", 101, 135),
        valve("HEATING", 102, 140),
        transmitter("QT", 5, 10),  # a quality, by way of a flow, unless the pressure is too high
        transmitter("FT", 4, 15),
        transmitter("PT", 3, 20),
        controller("QIC", 55, 50, 5),
        controller("FIC", 70, 50, 2, "Cas+Auto"),
        block("HEAD FMTH at 40", "EXPRESSION_1 = AO1 = AI1 + 5", "OP_CMD_FMTH = 1"),
        block("CURVE SCHAR at 45", "CURVE_X = 0 20 50 80 200", "CURVE_Y = 0 20 50 80 200"),
        controller("PIC", 75, 90, 5),
        LOWER,
        valve("FV", 103, 145),
        block("START DI at 25", "CHANNEL = 200", "PV_FTIME = 0"),  # a motor
        block("TIMER STIME at 80"),
        block("MOTOR DO at 150", "CHANNEL = 300").replace("Auto", "Cas+Auto"),
        block("STOP DI at 26", "CHANNEL = 202", "STATUS_OPTS = 0"),  # a motor that stands
        block("GATE STIME at 82", "COMB_TYPE = 0"),
        block("FAN DO at 152", "CHANNEL = 302").replace("Auto", "Cas+Auto"),
        block("READY DI at 27", "CHANNEL = 204"),
        block("LAMP DO at 154", "CHANNEL = 303").replace("Auto", "Cas+Auto"),
        block("SENSORS TEMP", "CHANNEL = 1009"),
        block("BEARING AI at 30", "CHANNEL = 1002", "XD_SCALE = 150 0 1001 1", "L_TYPE = 1"),
        DOOR,
        OVEN,
        block("BATCH SINTG at 85", "TOTAL_SP = 200", "RESET_IN = Good 0"),
        block("TUNE CTRW at 155", "BLK_TAG_IN_1 = LIC", "INDEX_RELATIVE_IN_1 = 23", "DEAD_BAND_1 = 0.01", "IN_1 = Good 1.5"),
    ]
)
LINKS = """
LT.OUT LIC.IN
LIC.OUT LV.CAS_IN
LV.BKCAL_OUT LIC.BKCAL_IN
TT.OUT TIC.IN
TIC.OUT SPLIT.CAS_IN
SPLIT.BKCAL_OUT TIC.BKCAL_IN
SPLIT.OUT_1 COOLING.CAS_IN
SPLIT.OUT_2 HEATING.CAS_IN
COOLING.BKCAL_OUT SPLIT.BKCAL_IN_1
HEATING.BKCAL_OUT SPLIT.BKCAL_IN_2
QT.OUT QIC.IN
QIC.OUT FIC.CAS_IN
FIC.BKCAL_OUT QIC.BKCAL_IN
FT.OUT FIC.IN
FIC.OUT LOWER.IN_1
PT.OUT HEAD.IN_1
HEAD.OUT_1 CURVE.IN_1
CURVE.OUT_1 PIC.IN
PIC.OUT LOWER.IN_2
LOWER.OUT FV.CAS_IN
FV.BKCAL_OUT FIC.BKCAL_IN
FV.BKCAL_OUT PIC.BKCAL_IN
START.OUT_D TIMER.IN_D1
TIMER.OUT_D MOTOR.CAS_IN_D
READY.OUT_D LAMP.CAS_IN_D
START.OUT_D GATE.IN_D2
STOP.OUT_D GATE.IN_D3
GATE.OUT_D FAN.CAS_IN_D
FT.OUT BATCH.IN_1
"""
PLANT = f"device TANK 7\nmacrocycle 200{BLOCKS}\n" + re.sub(r"(?m)^(?=\w)", "link ", LINKS)
SPLITTER_AT = 0, 5, 45, 50, 55, 60, 95, 100  # where one of its valves or both are at an end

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

FILTERS = {
    "SLLAG": "LAG_TIME = 5",
    "TF": "TF_C = 1\n  TF_E = 5\n  TF_F = 1",
    "PRED": "PRED_SELECTOR = 0",
    "SARTH": "ARITH_TYPE = 7\n  GAIN = 1\n  RANGE_HI = 1000\n  RANGE_LO = -1000",
    "SISEL": "SELECT_TYPE = 2",
    "ADT": "MO_CT_OPTS = 0",
}
FIRST_INPUT = {"TF": "IN_1", "PRED": "IN_1", "SISEL": "IN_1", "ADT": "IN_1"}
FIRST_OUTPUT = {"ADT": "OUT_1"}


def between(output, input, type=None):
    """One more block in a link, of any type if none is given."""
    type = type or random.choice(list(FILTERS))
    start = 50 if output.endswith("T.OUT") else 100
    tag = f"AFTER_{output.replace('.OUT', '')}"
    new = block(f"{tag} {type} at {start}", FILTERS[type])
    first = f"link {output} {tag}.{FIRST_INPUT.get(type, 'IN')}"
    second = f"link {tag}.{FIRST_OUTPUT.get(type, 'OUT')} {input}"
    return [(f"link {output} {input}\n", f"{new}\n{first}\n{second}\n")]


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


def other_type(*types):
    """One of these types becomes the other."""
    tag, old = random.choice(re.findall(rf"(?m)^block (\w+) ({'|'.join(types)}) ", PLANT))
    new = random.choice([type for type in types if type != old])
    return [(f"block {tag} {old} ", f"block {tag} {new} ")]


def other_tags(*tags):
    """The tags go round."""
    following = dict(zip(tags, tags[1:] + tags[:1]))
    return [(re.compile(rf"\b({'|'.join(tags)})\b"), lambda found: following[found[0]])]


def without_slave():
    return [
        (controller("FIC", 70, 50, 2, "Cas+Auto"), ""),
        (re.compile(r"link QIC.OUT FIC.CAS_IN\n.*\n.*\nlink FIC.OUT"), "link QIC.OUT"),
        ("FV.BKCAL_OUT FIC", "FV.BKCAL_OUT QIC"),
    ]


def without_override():
    return [
        ("link PIC.OUT LOWER.IN_2\nlink LOWER.OUT FV.CAS_IN\n", ""),
        ("FIC.OUT LOWER.IN_1", "FIC.OUT FV.CAS_IN"),
        ("link FV.BKCAL_OUT PIC.BKCAL_IN\n", ""),
        (LOWER, ""),
    ]


def out_of_service():
    """A setting for which a block has to go out of service: options, or a scale's decimals."""
    tag, type = random.choice(re.findall(r"(?m)^block (\w+) (AI|AO|PID) ", PLANT))
    if type == "PID":
        return [(re.compile(rf"(?m)^(block {tag} .*)$"), r"\1\n  CONTROL_OPTS = 0x0A")]
    return [(re.compile(rf"(?m)^(block {tag} .*\n(?:  .*\n)*?  XD_SCALE = .*) \d$"), r"\1 0")]


def other_contact():
    """The button of a new pump, at the terminal of the door."""
    button = block("BUTTON DI at 35", "CHANNEL = 201", "IO_OPTS = 0")
    pump = block("PUMP DO at 152", "CHANNEL = 301").replace("Auto", "Cas+Auto")
    return [(DOOR, f"{button}{pump}\nlink BUTTON.OUT_D PUMP.CAS_IN_D")]


def other_transmitter():
    """A dial that limits a valve, at the terminal of the oven."""
    dial, link = transmitter("DIAL", 7, 36) + "\n  OUT_SCALE = 100 0 1342 2", "link LOWER.OUT "
    return [(OVEN, dial), (link, f"link DIAL.OUT LOWER.IN_3\n{link}")]


def moved(tag, terminal, setting, other):
    """An input with another tag and terminal. Its own gets a device with another setting."""

    def both(found):
        old = found[0].replace(f"block {tag} ", f"block OTHER_{tag} ").replace(setting, other)
        new = found[0].replace(f"block {tag} ", f"block {tag}_1 ")
        return old + re.sub("CHANNEL = .*", f"CHANNEL = {terminal}", new)

    return [
        (re.compile(rf"(?m)^block {tag} .*\n(  .*\n)+"), both),
        (f"link {tag}.", f"link {tag}_1."),
    ]


def moved_conditions():
    """Up, and down again with the file after this one. One may rest for a setting meanwhile."""
    up = re.compile(r"(?<=GATE.IN_D)\d"), lambda found: str(int(found[0]) - 1)
    return [up, ("STATUS_OPTS = 0", "STATUS_OPTS = 8")][: random.choice([1, 2])]


def latched():
    """Nobody presses a button of the latch. It also resets a total."""
    latch = block("LATCH FFET at 84", "SET_IN = Good 0", "RESET_IN = Good 0")
    links = "\nlink LATCH.OUT_D BATCH.RESET_IN\nlink LATCH.OUT_D MOTOR"
    return [("\n  RESET_IN = Good 0", ""), ("\nlink TIMER.OUT_D MOTOR", latch + links)]


def delayed():
    """A motor that stands, and a lamp that is on, get one timer or two. A pulse would put the lamp off."""
    output, input = random.choice([("GATE.OUT_D", "FAN.CAS_IN_D"), ("READY.OUT_D", "LAMP.CAS_IN_D")])
    tags, timers, links = ["DELAY", "SECOND"][: random.choice([1, 2])], "", ""
    for tag, source in zip(tags, [output, "DELAY.OUT_D"]):
        timers += block(f"{tag} STIME at 100", f"TIMER_TYPE = {random.randrange(6)}", "TIMER_SP = 3")
        links += f"link {source} {tag}.IN_D1\n"
    return [(f"link {output} {input}\n", f"{timers}\n{links}link {tags[-1]}.OUT_D {input}\n")]


def without(*tags):
    """These blocks and their links, which come back with the file after this one."""
    tags = "|".join(tags)
    return [(re.compile(rf"(?m)^block ({tags}) .*\n(  .*\n)+|^link .*\b({tags})\..*\n"), "")]


# Settings and links: by either alone a fan would start, or a lamp go off, but not by both.
TO_STOP = "link STOP.OUT_D LAMP.CAS_IN_D\n"
AT_ONCE = [
    [("COMB_TYPE = 0", "COMB_TYPE = 0\n  INVERT_OPTS = 0x0010"), ("STOP.OUT_D GATE", "READY.OUT_D GATE")],
    [("COMB_TYPE = 0", "COMB_TYPE = 1"), (re.compile(r"link START\w*.OUT_D GATE.*\n"), "")],
    [("CHANNEL = 303", "IO_OPTS = 1\n  CHANNEL = 303"), ("link READY.OUT_D LAMP.CAS_IN_D\n", TO_STOP)],
    [
        ("CHANNEL = 202", "IO_OPTS = 1\n  CHANNEL = 202"),
        ("CHANNEL = 204", "IO_OPTS = 1\n  CHANNEL = 204"),
        ("link READY.OUT_D LAMP.CAS_IN_D\n", f"{TO_STOP}link READY.OUT_D GATE.IN_D4\n"),
    ],
]

EDITS = {
    "a block behind a transmitter": lambda: between("LT.OUT", "LIC.IN"),
    "a block before a valve": lambda: between("LIC.OUT", "LV.CAS_IN"),
    "a block before a splitter": lambda: between("TIC.OUT", "SPLIT.CAS_IN"),
    "a block behind a splitter": lambda: between("SPLIT.OUT_1", "COOLING.CAS_IN"),
    "another block behind a splitter": lambda: between("SPLIT.OUT_2", "HEATING.CAS_IN"),
    "a block before a slave": lambda: between("QIC.OUT", "FIC.CAS_IN"),
    "another controller": lambda: other_type("PID", "EPID"),
    "another input block": lambda: other_type("AI", "EAI"),
    "another logic block": lambda: [("TIMER STIME", "TIMER DDT"), ("TIMER.OUT_D", "TIMER.OUT_D1")],
    "conditions at other inputs": moved_conditions,
    "a latch before a motor": latched,
    "a timer before a motor": delayed,
    "no slave": without_slave,
    "no override": without_override,
    "another contact": other_contact,
    "another transmitter": other_transmitter,
    "a contact at another terminal": lambda: moved("START", 203, "PV_FTIME = 0", "PV_FTIME = 1"),
    "a transmitter at another terminal": lambda: moved("PT", 6, "L_TYPE = 2", "L_TYPE = 2\n  LOW_CUT = 1"),
    "no loop": lambda: without(*"QT FT PT HEAD CURVE QIC FIC PIC LOWER FV".split()),
    "a shorter curve": lambda: [(" 80 200", " 200")],
    "a module less": lambda: [("8Temp 8DI", "8Temp")],
    "other tags for valves": lambda: other_tags("LV", "COOLING", "HEATING", "FV"),
    "other tags for a loop": lambda: [(re.compile(r"\bL(T|IC|V)\b"), r"M\1")],
    "a setting out of service": out_of_service,
    "a scale and a filter": lambda: [("CHANNEL = 1002", "OUT_SCALE = 300 0 1001 1\n  PV_FTIME = 1\n  CHANNEL = 1002")],
}

# A level with a program, a cascade with a lag and two totals, and a motor with two buttons.
KNOWN = "".join(
    [
        "device TANK 7\nmacrocycle 200",
        block("RACK HC", "IO_TYPE_R0 = 8AI 4AO 16DI 16DO"),
        transmitter("LT", 1, 0),
        block("PROGRAM SSPG at 50"),
        controller("LIC", 60, 60, 3, "Cas+Auto"),
        valve("LV", 100, 130),
        transmitter("QT", 5, 10),
        block("LAG SLLAG at 52", "LAG_TIME = 5"),
        transmitter("FT", 4, 15),
        controller("QIC", 55, 50, 5),
        controller("FIC", 70, 50, 2, "Cas+Auto"),
        valve("FV", 103, 145),
        block("HIGHER SISEL at 54", "SELECT_TYPE = 1"),
        block("BATCH SINTG at 85"),
        block("SHIFT SINTG at 86"),
        block("START DI at 25", "CHANNEL = 200"),
        block("STOP DI at 26", "CHANNEL = 201"),
        block("LATCH FFET at 80"),
        block("MOTOR DO at 150", "CHANNEL = 300").replace("Auto", "Cas+Auto"),
        """
link LT.OUT LIC.IN
link PROGRAM.OUT LIC.CAS_IN
link LIC.BKCAL_OUT PROGRAM.BKCAL_IN
link LIC.OUT LV.CAS_IN
link LV.BKCAL_OUT LIC.BKCAL_IN
link QT.OUT LAG.IN
link LAG.OUT QIC.IN
link QIC.OUT FIC.CAS_IN
link FIC.BKCAL_OUT QIC.BKCAL_IN
link FT.OUT FIC.IN
link FIC.OUT FV.CAS_IN
link FV.BKCAL_OUT FIC.BKCAL_IN
link FT.OUT BATCH.IN_1
link FT.OUT SHIFT.IN_1
link LT.OUT HIGHER.IN_1
link QT.OUT HIGHER.IN_2
link START.OUT_D LATCH.SET_IN
link STOP.OUT_D LATCH.RESET_IN
link LATCH.OUT_D MOTOR.CAS_IN_D
publish LT.OUT
publish FT.OUT
""",
    ]
)

# With another type and another tag at once it is a new one, which has the file's setpoint.
NEW_CONTROLLER = {"another controller", "other tags for a loop"}


def tags_of(text):
    return re.findall(r"(?m)^block (\w+)", text)


def new_tags(*tags):
    return [(re.compile(rf"\b({'|'.join(tags)})\b"), r"NEW_\1")]


def edited(text, changes):
    """None where another edit has taken away what this one changes."""
    for old, new in changes:
        changed = old.sub(new, text) if isinstance(old, re.Pattern) else text.replace(old, new)
        if changed == text:
            return None
        text = changed
    return text


class BlockEdits(ExampleTest):
    def start_plant(self):
        self.shell("qkrm-rack plug 1.0 8Temp; qkrm-rack set 1002 45C; qkrm-rack plug 1.1 8DI")
        self.shell("qkrm-rack set 200 on; qkrm-rack set 3 50%")
        self.shell("qkrm-rack set 203 on; qkrm-rack set 204 on")
        self.shell("qkrm-rack set 6 50%; qkrm-rack set 7 90%")
        self.shell("qkrm-blocks download -", PLANT)
        for process in "100 1", "102 2", "103 4 lag=1", "103 5 lag=4":
            self.background(f"qkrm-rack simulate {process}")
        self.await_steady("qkrm-blocks read QT.OUT.VALUE", 50, 0.1)
        self.await_steady("qkrm-blocks read TT.OUT.VALUE", 60, 0.1)
        # The file says otherwise.
        self.shell("qkrm-blocks write LIC.SP.VALUE=45 TIC.MODE_BLK.TARGET=Man")
        self.await_steady("qkrm-blocks read LT.OUT.VALUE", 45, 0.1)

    def tear(self, text):
        """A download whose tool dies at any moment. Answers what it has named until then."""
        pipes = dict.fromkeys(["stdin", "stdout"], subprocess.PIPE)
        tool = subprocess.Popen("exec qkrm-blocks download - 2>&1", **pipes, **self.options())
        tool.stdin.write(text)
        tool.stdin.close()
        time.sleep(3 * random.random())
        tool.kill()
        tool.wait()
        time.sleep(3 * random.random() ** 3)
        with tool.stdout:
            return tool.stdout.read()

    def outputs(self, trace):
        """What has been written to each valve, in %, and to the motors."""
        values, high = {}, None
        writes = trace.read()
        # The trace may begin within a scan.
        gaps = (b.time - a.time > 0.02 for a, b in itertools.pairwise(writes))
        for write in writes[next((i for i, is_gap in enumerate(gaps, 1) if is_gap), 0) :]:
            if write.module == MOTOR:
                values.setdefault(f"motors {write.offset}", []).append(write.value)
            elif write.module == VALVE and high is None:
                high = write.value
            elif write.module == VALVE:
                word, high = high << 8 | write.value, None
                milliampere = (word & 0x7FF) / 0x7FF * 20
                values.setdefault(f"valve {word >> 12}", []).append((milliampere - 4) / 0.16)
        return values

    def download(self, text):
        trace = Trace(self, wait=False)
        time.sleep(0.5)
        torn = self.tear(text) if random.random() < 0.3 else ""
        said = self.shell("qkrm-blocks download -", text)
        status = self.shell("qkrm-blocks read 1200.RES_STATUS").split()[2]
        self.assertFalse(int(status, 16) & ANNOUNCED, "the download has ended")
        time.sleep(2)
        trace.stop()
        outputs = self.outputs(trace)
        self.assertTrue(outputs, said)
        for name, values in outputs.items():
            limit = 0 if name.startswith("motors") else HUNT
            self.assertLessEqual(max(values) - min(values), limit, f"{name}: {values}\n{said}")
        self.assert_says_all(text, said)
        return torn + said

    def assert_says_all(self, text, said):
        """Every line is in force or named, and the same file again changes nothing."""
        differing = block_file.differing(self, text)
        differing.pop("FIC.SP.VALUE", None)  # it is in a cascade
        differing.pop("TIC.SP.VALUE", None)  # it is in Man, and may follow PV there
        for tag in re.findall(r"(?m)^(\w+)\.BKCAL_IN loses its source", said):
            differing.pop(f"{tag}.SP.VALUE", None)  # an earlier edit may let it follow PV without a valve
        self.assertLessEqual(differing.keys(), set(re.findall("(?m)^(.*) stays ", said)), said)
        self.assert_lists_end(text)
        tags = re.findall(r"(?m)^block (\w+)", text)
        revisions = f"qkrm-blocks read 302 {' '.join(f'{tag}.ST_REV' for tag in tags)}"
        before = self.shell(revisions)
        again = self.shell("qkrm-blocks download -", text).splitlines()
        self.assertEqual([row for row in again[:-1] if " stays " not in row], [])
        self.assertEqual(self.shell(revisions), before)

    def assert_lists_end(self, text):
        """Where the file's do."""
        settings = block_file.settings(text)
        lists = [name for name in settings if re.search("CURVE_|IO_TYPE", name)]
        read = self.shell(f"qkrm-blocks read {' '.join(lists)}")
        for name in lists:
            self.assertRegex(read, f"(?m)^{name} = {settings[name]}( inf| none)*$")

    def all_settings(self):
        """Of all blocks in the plant, but for those that the blocks or operators change."""
        names, changing = [], r"MODE_BLK|OP_CMD|SP$|OUT|SIMULATE"
        for tag, type in re.findall(r"(?m)^block (\w+) (\w+)", PLANT):
            rows = re.split(r"(?m)^(?= {0,2}\d+ )", self.shell(f"qkrm-blocks blocks {type}"))
            names += [f"{tag}.{row.split()[1]}" for row in rows if "at first" in row]
        read = self.shell(f"qkrm-blocks read {' '.join(names)}").splitlines()
        return dict(row.split(" = ", 1) for row in read if not re.search(changing, row.split(" = ")[0]))

    def positions(self):
        """Of all valves, in %, also while no block has them."""
        read = self.shell("for valve in 100 101 102 103; do qkrm-rack get $valve; done")
        return [(float(current) - 4) / 0.16 for current in re.findall("(.*) mA", read)]

    def test_moves_no_output_that_the_file_does_not_ask_for(self):
        """The second and third edit of a file may come with the first one, or after it."""
        self.start_plant()
        edits, said = int(os.environ.get("EDITS", 4)), ""
        while edits > 0:
            names, files = random.sample(list(EDITS), random.choice([1, 1, 2, 3])), [PLANT]
            edits -= len(names)
            if NEW_CONTROLLER <= set(names):
                names.remove(min(NEW_CONTROLLER))
            for name in sorted(names, key=list(EDITS).index):  # other tags come last
                files.append(edited(files[-1], EDITS[name]()) or files[-1])
                if random.random() < 0.7:
                    del files[1:-1]
            self.shell(f"qkrm-blocks write TIC.OUT.VALUE={random.choice(SPLITTER_AT)}")
            time.sleep(1)  # until the valves are there
            settings = self.all_settings()
            if random.random() < 0.3 and (file := edited(files[-1], random.choice(AT_ONCE))):
                files += [file, files[-1]]  # settings and links at once, and back
            for step, file in enumerate([*files[1:], PLANT]):
                with self.subTest(names, step=step, text=file):
                    before = self.positions()
                    said += self.download(file)
                    for old, new in zip(before, self.positions()):
                        self.assertAlmostEqual(old, new, delta=HUNT)
            with self.subTest(names, files=files):  # the file of before brings the settings of before
                changed = {name for name, value in self.all_settings().items() if value != settings[name]}
                self.assertLessEqual(changed, set(re.findall("(?m)^(.*) stays .* its line has gone$", said)))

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

    def start_loop(self, flow=100):
        """A controller without an integral term, its measurement away from the setpoint and its
        valve, which lets up to that flow through, at 60 %. Answers its file."""
        file = "device TANK 7\nmacrocycle 200" + block("RACK HC", "IO_TYPE_R0 = 8AI 4AO 16DI 16DO")
        file += transmitter("LT", 1, 0) + valve("LV", 100, 130) + "\n"
        file += re.search("(?m)(^link L.*\n){3}", PLANT)[0]
        file += block("LIC PID at 60", "GAIN = 1", "SP.VALUE = 70") + "\n"
        if flow != 100:
            lines = f"_SCALE = {flow} 0 1342 2", f"_HI_LIM = {flow}"
            file = file.replace("CHANNEL = 100", "CHANNEL = 100\n  PV{}\n  SP{}".format(*lines))
            file = file.replace("GAIN", "OUT{}\n  OUT{}\n  GAIN".format(*lines))
        self.shell("qkrm-rack set 1 50%")
        self.shell("qkrm-blocks download -", file)
        self.expect("qkrm-blocks read LIC.MODE_BLK.ACTUAL", ["... = Auto"])
        self.shell("qkrm-blocks write LIC.MODE_BLK.TARGET=Man")
        modes = "qkrm-blocks read LIC.MODE_BLK.ACTUAL LV.MODE_BLK.ACTUAL"
        self.expect(modes, ["... = Man", "... = Cas"])
        self.shell(f"qkrm-blocks write LIC.OUT.VALUE={0.6 * flow}")
        self.expect("qkrm-blocks read LIC.BKCAL_IN.VALUE", [f"... = {0.6 * flow:g}"])  # it has executed in Man
        self.shell("qkrm-blocks write LIC.MODE_BLK.TARGET=Auto")
        self.expect("qkrm-blocks read LIC.MODE_BLK.ACTUAL", ["... = Auto"])
        return file

    def start_loops(self):
        """The second one is new."""
        file = self.start_loop()
        file += transmitter("FT", 2, 5) + valve("FV", 101, 135)
        file += block("FIC PID at 65", "GAIN = 1", "SP.VALUE = 70") + "\n"
        file += re.sub(r"\bL(T|IC|V)\b", r"F\1", re.search("(?m)(^link L.*\n){3}", PLANT)[0])
        self.download(file)
        return file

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
            ("LIC.SP.VALUE=51", "Auto", "51"),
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

    def test_what_stays_in_a_block_of_another_type_is_named_once(self):
        file = self.start_loop().replace("LIC PID", "LIC EPID")
        self.shell("qkrm-blocks write LIC.GAIN=2")
        self.assertEqual(self.shell("qkrm-blocks download -", file).count("LIC.GAIN stays 2"), 1)

    def test_a_controller_of_another_type_keeps_what_the_file_leaves_to_operators(self):
        file = re.sub(r"\n  (GAIN|SP.VALUE) = .*", "", self.start_loop())
        values = "qkrm-blocks read LIC.GAIN LIC.RESET LIC.SP.VALUE LIC.SP_HI_LIM LIC.MODE_BLK.TARGET"
        self.shell("qkrm-blocks write LIC.RESET=70000 LIC.SP_HI_LIM=95")
        before = self.shell(values)
        for options in "0", "0x0A":  # with these its setpoint follows the measured value in Man
            for type in "PID", "EPID":
                with self.subTest(options=options, type=type):
                    line = f"block LIC {type} at 60\n  CONTROL_OPTS = {options}"
                    self.download(file.replace("block LIC PID at 60", line))
                    self.assertEqual(self.shell(values), before)

    def test_a_transmitter_of_another_type_has_that_types_alarms_unless_a_person_has_set_them(self):
        """An EAI tells an interlock of its limits, which an AI begins without."""
        file = self.start_loop()
        lamp = block("LAMP DO at 140", "CHANNEL = 300").replace("Auto", "Cas+Auto")
        lamp += "\nlink LT.OUT_ALM LAMP.CAS_IN_D\n"  # an output that only an EAI has
        for type, disabled, more in ("EAI", "0x0000", lamp), ("AI", "0x009E", ""):
            self.download(file.replace("LT AI", f"LT {type}") + more)
            self.expect("qkrm-blocks read LT.ALARM_SUM.DISABLED", [f"... = {disabled}..."])
        self.shell("qkrm-blocks write LT.ALARM_SUM.DISABLED=0x0002")
        self.download(file.replace("LT AI", "LT EAI"))
        self.expect("qkrm-blocks read LT.ALARM_SUM.DISABLED", ["... = 0x0002..."])

    def test_what_an_operator_has_set_stays_where_it_depends_on_more_of_that(self):
        """The setpoint lies beyond the limit of a new block, an input has no link, and BIAS is at
        another place in the other type."""
        file = self.start_loop()
        lines = r"EPID\1\n  PV_SCALE = 500 0 1342 1\n  BIAS = 5"
        file = re.sub("(?<=LIC )PID( at .*)", lines, file)
        self.shell("qkrm-blocks download -", file)
        self.shell("qkrm-blocks write LIC.SP_HI_LIM=500 LIC.SP.VALUE=300 LIC.BIAS=7")
        self.shell("qkrm-blocks write 'LIC.TRK_VAL=Good 40'")
        values = "qkrm-blocks read LIC.SP.VALUE LIC.SP_HI_LIM LIC.BIAS LIC.TRK_VAL"
        before = self.shell(values)
        said = self.shell("qkrm-blocks download -", file.replace("EPID", "APID"))
        self.assertEqual(self.shell(values), before)
        self.assertIn("LIC.SP.VALUE stays 300, the file has 70\n", said)
        self.assertIn("LIC is an APID now\n", said)
        self.assertIn("LIC.BIAS stays 7, the file has 5\n", said)

    def test_two_controllers_that_exchange_their_types_keep_their_gains(self):
        """Their lines are the same: the file leaves the gains to operators."""
        file = re.sub(r"\n  (GAIN|SP.VALUE) = .*", "", self.start_loops())
        file = file.replace("FIC PID", "FIC EPID")
        self.shell("qkrm-blocks download -", file)
        self.shell("qkrm-blocks write LIC.GAIN=2 FIC.GAIN=5")
        types = {"LIC PID": "LIC EPID", "FIC EPID": "FIC PID"}
        self.download(re.sub("|".join(types), lambda found: types[found[0]], file))
        self.expect("qkrm-blocks read LIC.GAIN FIC.GAIN", ["... = 2", "... = 5"])

    def test_a_controller_continues_where_it_was_when_it_acts_the_other_way(self):
        self.download(self.start_loop().replace("GAIN", "CONTROL_OPTS = 0x20\n  GAIN"))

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
        ratio = example("ratio.blocks")  # its setpoint is computed all the time
        self.shell("qkrm-rack set 2 50%; qkrm-blocks download -", ratio)
        self.expect("qkrm-blocks read FIC.MODE_BLK.ACTUAL FIC.SP.VALUE", ["... = Cas", "... = 9.9..."])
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

    def assert_are_known(self, changes, *new):
        """Each block of the edited file is the one that has had the tag without NEW_, or a new one.
        An operator's ALERT_KEY tells which it has been."""
        keys = {tag: str(key) for key, tag in enumerate(tags_of(KNOWN), 1)}
        self.shell("qkrm-blocks download -", KNOWN)
        self.shell("qkrm-blocks write " + " ".join(f"{tag}.ALERT_KEY={key}" for tag, key in keys.items()))
        file = edited(KNOWN, changes)
        said = self.shell("qkrm-blocks download -", file)
        rows = self.shell("qkrm-blocks read " + " ".join(f"{tag}.ALERT_KEY" for tag in tags_of(file)))
        read = dict(re.findall(r"(\w+)\.ALERT_KEY = (\d+)", rows))
        expected = {tag: keys.get(tag.removeprefix("NEW_"), "0") for tag in read}
        self.assertEqual(read, expected | dict.fromkeys(new, "0"), said)

    def test_a_block_is_known_by_what_it_measures_and_moves(self):
        """Whatever its tag is, and though its neighbours come, go or get other types."""
        inputs, controllers = re.compile("(?<=T )AI"), re.compile("(?<=block [LQ]IC )PID")
        second = block("MEAN SISEL at 30", "SELECT_TYPE = 5") + "\nlink LT.OUT MEAN.IN_1\n"
        second += "link QT.OUT MEAN.IN_2\nlink MEAN.OUT LIC.IN\nlink LT.OUT QIC.FF_VAL\n"
        for changes, *tags in (
            ([], *tags_of(KNOWN)),
            ([(inputs, "EAI")], "PROGRAM", "LIC", "LV", "LAG", "QIC", "FIC", "FV", "BATCH"),
            ([(controllers, "EPID")], "LT", "PROGRAM", "LV", "QT", "LAG", "FT", "FIC", "FV"),
            ([("link LT.OUT LIC.IN\n", second)], *tags_of(KNOWN)),
            ([("link LT.OUT LIC.IN\n", second), ("publish FT.OUT\n", "")], "LT", "QT", "FT"),
            ([("CHANNEL = 100\n", "CHANNEL = 101\n")], "LT", "PROGRAM", "LIC"),
            ([("link LT.OUT LIC.IN\n", transmitter("SPARE", 2, 20) + "\nlink SPARE.OUT LIC.IN\n")], "LT"),
            ([("LT.OUT HIGHER.IN_1", "LT.OUT HIGHER.IN_3")], "LT", "QT"),
            ([("HIGHER.IN_1\nlink QT", "HIGHER.IN_2\nlink QT"), ("QT.OUT HIGHER.IN_2", "QT.OUT HIGHER.IN_1")], "LT", "QT"),
            ([("LIC.OUT LV", "LIC.OUT FV"), ("FIC.OUT FV", "FIC.OUT LV")], "LT", "QT", "FT"),
            (without_slave(), "QT", "LAG", "QIC", "FV"),
            ([(block("BATCH SINTG at 85"), ""), ("link FT.OUT BATCH.IN_1\n", "")], "SHIFT"),
        ):
            with self.subTest(changes=changes, tags=tags):
                self.assert_are_known(changes + new_tags(*tags))

    def test_a_transmitter_that_the_ladder_reads_may_get_another_tag(self):
        self.shell("qkrm-ladder download - && qkrm-ladder run", "block AI FS1 B1\n_END")
        file = KNOWN + block("LOGIC 1131 at 90") + "\nlink LT.OUT LOGIC.FFB_AI_1\n"
        self.shell("qkrm-blocks download -", file)
        said = self.shell("qkrm-blocks download -", edited(file, new_tags("LT")))
        self.assertIn("LT is now called NEW_LT\n", said)

    def test_another_device_or_loop_has_nothing_of_the_one_before(self):
        """Though it has the same valve, transmitter or buttons."""
        motor = [("CHANNEL = 300", "CHANNEL = 301"), *new_tags("LATCH", "MOTOR")]
        loop = new_tags("LT", "LIC", "LV")
        self.shell("qkrm-blocks download -", KNOWN)
        self.shell("qkrm-rack set 200 on")
        self.expect("qkrm-rack get 300", ["on"])
        self.shell("qkrm-rack set 200 off")
        transmitter = ("CHANNEL = 1\n", "CHANNEL = 2\n")
        new = "NEW_LATCH", "NEW_MOTOR", "NEW_LT", "NEW_LIC"
        self.assert_are_known([transmitter, *motor, *loop], *new)
        self.expect("qkrm-blocks read NEW_LATCH.MODE_BLK.ACTUAL", ["... = Auto"])
        self.expect("qkrm-rack get 300; qkrm-rack get 301", ["off", "off"])
        self.assert_are_known([("CHANNEL = 100\n", "CHANNEL = 101\n"), *loop], "NEW_LIC", "NEW_LV")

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

    def test_a_valve_stays_where_it_is_when_a_dial_that_limits_it_becomes_another_transmitter(self):
        """Its number has another scale before a new lag has its first value."""
        self.shell("qkrm-rack set 7 90%")
        links = "link LIC.OUT LOWER.IN_1\nlink LOWER.OUT LV.CAS_IN\n"
        file = self.start_loop().replace("link LIC.OUT LV.CAS_IN\n", f"{LOWER}\n{links}")
        dial = transmitter("DIAL", 7, 36) + "\n  OUT_SCALE = 100 0 1342 2\nlink DIAL.OUT LOWER.IN_3\n"
        self.download(file + dial)
        self.download(edited(file + OVEN + "\n", between("LT.OUT", "LIC.IN", "SLLAG")))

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
