"""Running plants for the tests that edit their block files, and what these tests share: a download
moves no output that its file does not ask to move, also when it is broken off and repeated."""

import itertools
import random
import re
import subprocess
import time

import block_file
from examples import ExampleTest
from plant import MOTOR, VALVE, Trace

ANNOUNCED = 2  # a download, in RES_STATUS
HUNT = 2  # % within which the valves of loops at rest move
STEPS = 10  # of the converter, within which a valve at rest moves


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


def published_pumps(**channels):
    """A file with these pumps. The inputs from 200 on run them, in their order."""
    file = "device FIELD 3\nmacrocycle 100" + block("RACK HC", "IO_TYPE_R0 = 8AI 4AO 16DI 16DO")
    for start, (tag, channel) in enumerate(channels.items(), 200):
        file += block(f"RUN{start} DI at 0", f"CHANNEL = {start}")
        file += block(f"{tag} DO at 50", f"CHANNEL = {channel}").replace("Auto", "Cas+Auto")
        file += f"\nlink RUN{start}.OUT_D {tag}.CAS_IN_D\npublish {tag}.OUT_D"
    return file + "\n"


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


class EditTest(ExampleTest):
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

    def assert_rests(self, trace):
        """The valves, each of which has a number in what its converter gets."""
        time.sleep(1.5)
        trace.stop()
        written = [write.value for write in trace.writes if write.module == VALVE]
        words = [high << 8 | low for high, low in zip(written[::2], written[1::2])]
        self.assertGreater(len(words), 5)
        for valve in {word >> 12 for word in words}:
            values = [word & 0xFFF for word in words if word >> 12 == valve]
            self.assertLess(max(values) - min(values), STEPS, f"valve {valve}: {values}")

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
