"""The lines of a block file: one is written when it is new or has changed since the last download,
what was changed in the module meanwhile stays, and what a block confirms without taking it is refused.

EDITS in the environment makes the random test as long as one likes (docs/endurance.md).
"""

import os
import random
import re
import unittest

import block_file
import modbus
import test_broken_downloads as broken
from examples import ExampleTest

PLANT = """device PLANT 1
macrocycle 100
block RACK HC
  IO_TYPE_R0 = 8AI 4AO
  IO_TYPE_R1 = 8Temp
  MODE_BLK.TARGET = Auto
block SENSORS TEMP
  CHANNEL = 1009
  MODE_BLK.TARGET = Auto
block TT AI at 0
  XD_SCALE = 212 32 1002 1
  L_TYPE = 1
  CHANNEL = 1000
  MODE_BLK.TARGET = Auto
block LIC PID at 10
  GAIN = 1
  RESET = 5
  SP.VALUE = 60
  MODE_BLK.TARGET = Auto
block BATCH SINTG at 20
  TOTAL_SP = 200
  MODE_BLK.TARGET = Auto
block VOTE SISEL at 30
  MODE_BLK.TARGET = Auto
block SUM FMTH at 40
  EXPRESSION_1 = AO1 = 1 + 2
  OP_CMD_FMTH = 1
  MODE_BLK.TARGET = Auto
block MODBUS MBCF at 50
  TIME_TO_RESTART = 0
"""
RACK = "device PLANT 1\nmacrocycle 100\nblock RACK HC\n  IO_TYPE_R0 = 8AI 4AO 16DI 16DO"
# What a block confirms, and makes something else of.
NOT_TAKEN = {
    "TIME_TO_RESTART = 0": ("PARITY = 3", "BAUD_RATE = 19200", "MEDIA = 1"),
    "CHANNEL = 1009": ("CHANNEL = 1000",),
    "L_TYPE = 1": ("L_TYPE = 1\n  IO_OPTS = 0x0001",),
}

# Valves, motors and transmitters, with all that says what their values mean.
DEVICES = {
    "V1": "AO at 60\n  IO_OPTS = 0x0020\n  PV_SCALE = 100 0 1342 2\n  SP_HI_LIM = 90",
    "V2": "AO at 60\n  IO_OPTS = 0\n  PV_SCALE = 50 0 1342 1",
    "V3": "AO at 60\n  IO_OPTS = 0\n  PV_SCALE = 100 0 1342 2",
    "M1": "DO at 60\n  IO_OPTS = 0x0001",
    "M2": "DO at 60\n  IO_OPTS = 0",
    "T1": "AI at 50\n  OUT_SCALE.EU_100 = 200\n  L_TYPE = 2\n  HI_LIM = 150",
    "T2": "AI at 50\n  OUT_SCALE.EU_100 = 100\n  L_TYPE = 1",
    "M3": "DO at 60",
    "T3": "AI at 50",
}


def devices(**channels):
    blocks = [f"block {tag} {DEVICES[tag]}\n  CHANNEL = {channel}" for tag, channel in channels.items()]
    return "\n  MODE_BLK.TARGET = Auto\n".join([RACK, *blocks, ""])


class BlockLines(ExampleTest):
    dying_tool = broken.BrokenDownloads.dying_tool

    def setUp(self):
        super().setUp()
        self.shell("qkrm-rack plug 1.0 8Temp; qkrm-rack set 1000 100C")
        self.download(PLANT)

    def download(self, text):
        """Answers what the tool names before its last line."""
        *named, last = self.shell("qkrm-blocks download -", text).splitlines()
        self.assertIn("the schedule runs", last)
        return named

    def refuse(self, text, reason):
        result = self.try_shell("qkrm-blocks download -", text)
        self.assertEqual(result.returncode, 1, result.stdout + result.stderr)
        self.assertRegex(result.stderr, f"{reason}.*the module goes on as before")

    def read(self, names):
        rows = self.shell(f"qkrm-blocks read {names}").splitlines()
        return [re.sub(r" \(.*", "", row.split(" = ", 1)[1]) for row in rows]

    def test_what_was_changed_in_the_module_stays_until_its_line_changes(self):
        changed = "LIC.GAIN=5 LIC.SP.VALUE=40 BATCH.TOTAL_SP=100000 SUM.OP_CMD_FMTH=0"
        self.shell(f"qkrm-blocks write {changed} LIC.MODE_BLK.TARGET=Man")
        named = [
            "LIC.GAIN stays 5, the file has 1",
            "LIC.SP.VALUE stays 40, the file has 60",
            "LIC.MODE_BLK.TARGET stays Man, the file has Auto",
            "BATCH.TOTAL_SP stays 100000, the file has 200",
            "SUM.OP_CMD_FMTH stays 0 (stop), the file has 1 (activate)",
        ]
        self.assertCountEqual(self.download(PLANT), named)
        edited = PLANT.replace("RESET = 5", "RESET = 9").replace("TOTAL_SP = 200", "TOTAL_SP = 300")
        named[3:4] = ["BATCH.TOTAL_SP: 100000 becomes 300", "LIC.RESET: 5 becomes 9"]
        self.assertCountEqual(self.download(edited), named)
        self.assertEqual(self.read("LIC.GAIN LIC.SP.VALUE BATCH.TOTAL_SP"), ["5", "40", "300"])

    def test_a_list_is_as_long_as_the_file_has_it(self):
        """But for a formula's locals, which are no settings."""
        lists = "CURVE_X = 0 20 50 80 100\n  CURVE_Y = 0 10 50 90 100"
        curve = f"block CURVE SCHAR at 60\n  {lists}\n  MODE_BLK.TARGET = Auto\nlink SUM.OUT_1 CURVE.IN_1\n"
        self.download(PLANT + curve)
        self.shell("qkrm-blocks write 'SUM.FAUX=1 2'")
        shorter = re.sub("80 |90 ", "", PLANT + curve).replace("8AI 4AO", "8AI")
        shorter = shorter.replace("OP_CMD_FMTH", "FAUX = 5\n  OP_CMD_FMTH")
        self.download(shorter)
        values = "CURVE.CURVE_X CURVE.MODE_BLK.ACTUAL RACK.IO_TYPE_R0 SUM.FAUX"
        rest = ["... = Auto", "... = 8AI none none none", "... = 5 2 0..."]
        self.expect(f"qkrm-blocks read {values}", ["... = 0 20 50 100 inf...", *rest])
        self.shell("qkrm-blocks write 'CURVE.CURVE_X=0 20 50 100 120'")
        self.assertRegex("\n".join(self.download(shorter)), "^CURVE.CURVE_X stays 0 20 50 100 120 inf.*$")
        self.expect(f"qkrm-blocks read {values}", ["... = 0 20 50 100 120 inf...", *rest])

    def test_all_lines_are_written_again_after_a_return_to_defaults(self):
        values = "LIC.GAIN LIC.SP.VALUE LIC.MODE_BLK.TARGET SUM.OUT_1.VALUE TT.OUT.VALUE"
        expected = ["1", "60", "Auto", "3", "212"]
        self.expect(f"qkrm-blocks read {values}", [f"... = {value}" for value in expected])
        self.shell("qkrm-blocks write 1200.RESTART=3 LIC.MODE_BLK.TARGET=Man")
        self.download(PLANT)
        self.expect(f"qkrm-blocks read {values}", [f"... = {value}" for value in expected])

    def test_a_value_that_a_block_does_not_take_is_refused(self):
        for line, slips in NOT_TAKEN.items():
            for slip in slips:
                with self.subTest(slip=slip):
                    self.refuse(PLANT.replace(line, slip), "the block makes")
        self.assertEqual(self.download(PLANT), [])

    def test_a_limit_may_stand_above_its_scale(self):
        scales = "PV_SCALE = 500 0 1342 1\n  OUT_SCALE = 500 0 1342 1"
        lines = f"HI_LIM = 450\n  OUT_HI_LIM = 450\n  {scales}"
        new = f"block NEW PID\n  {lines}\n"
        self.download(PLANT.replace("GAIN = 1", f"GAIN = 1\n  {lines}") + new)
        limits = " ".join(f"{tag}.{name}" for tag in ("LIC", "NEW") for name in ("HI_LIM", "OUT_HI_LIM"))
        self.assertEqual(self.read(limits), 4 * ["450"])
        wrong = lines.replace("450", "600", 1)
        self.refuse(PLANT.replace("GAIN = 1", f"GAIN = 1\n  {wrong}") + new, "line 17: .*out of range")
        wrong = lines.replace("PV_SCALE = 500", "PV_SCALE = 400")
        self.refuse(PLANT.replace("GAIN = 1", f"GAIN = 1\n  {wrong}") + new, "line 17: .*beyond the new scale")
        wrong = new.replace("NEW", "NEWER").replace("450", "90").replace("PV_SCALE = 500", "PV_SCALE = 50")
        self.refuse(PLANT + wrong, "line 32: .*beyond the new scale")

    def test_a_constant_comes_when_its_input_has_lost_its_source(self):
        links = "link TT.OUT VOTE.IN_1\nlink SUM.OUT_D1 BATCH.RESET_IN\n"
        constant = PLANT.replace("at 30\n", "at 30\n  IN_1 = Good 40\n")
        self.download(PLANT + links)
        wrong = constant.replace("TOTAL_SP = 200", "TOTAL_SP = 200\n  RESET_IN = Good 7")
        self.refuse(wrong, "line 22: .*out of range")
        for linked, named in (PLANT, []), (constant, ["VOTE.IN_1 stays: the block gets it elsewhere now"]):
            with self.subTest(linked=linked):
                self.assertEqual(self.download(linked + links), named)
                self.assertEqual(self.download(linked + links), [])
                self.download(constant)
                self.expect("qkrm-blocks read VOTE.IN_1 VOTE.OUT", ["... = Good 40", "... = Good 40"])
                self.download(PLANT + links)

    def test_a_line_goes_with_its_tag_when_blocks_exchange_their_channels(self):
        """The tool exchanges their tags, also when it dies and begins again."""
        first = devices(V1=100, V2=101, V3=102, M1=300, M2=301)
        exchanged = devices(V1=102, V2=101, V3=100, M1=301, M2=300)
        turned = devices(V1=102, V2=100, V3=101, M1=301, M2=300)
        names = "V2.IO_OPTS V2.PV_SCALE V3.IO_OPTS V3.PV_SCALE M2.IO_OPTS"
        relay, download_and_die = self.dying_tool()

        def assert_has_all(file):
            self.assertEqual(self.read(names), values)
            self.assertEqual(block_file.differing(self, file), {})
            self.assertEqual(self.download(file), [])

        self.download(first)
        values = self.read(names)
        for file, writes in (turned, 12), (first, 20), (turned, 28):
            with self.subTest(file=file, writes=writes):
                self.assertTrue(download_and_die(file, writes))
                broken.BrokenDownloads.download(self, relay, file)
                assert_has_all(file)
        self.download(first)
        self.refuse(exchanged + "  SHED_OPT = 99", "out of range")
        for file in first, exchanged, devices(V2=101, V3=102, M2=301):
            with self.subTest(file=file):
                self.download(file)
                assert_has_all(file)

    def test_the_file_says_what_the_values_of_another_device_at_a_terminal_mean(self):
        """What an operator has changed of that does not hold for it, but limits stay. So it is when the
        tool has died with the file, or with the one before."""
        before, file = devices(V1=100, M1=300, T1=1), devices(V3=100, M2=300, T2=1)
        names = "V3.IO_OPTS M2.IO_OPTS T2.OUT_SCALE.EU_100 T2.L_TYPE"
        values = ["0x0000", "0x0000", "100", "1"]
        self.download(before)
        self.shell("qkrm-blocks write V1.MODE_BLK.TARGET=OOS T1.MODE_BLK.TARGET=OOS")
        self.shell("qkrm-blocks write V1.XD_SCALE.EU_100=20 T1.IO_OPTS=0x0400")
        unnamed = r"V3.XD_SCALE = 20 .* \(a new block has 100 .*\), T2.IO_OPTS = 0x0400"
        self.refuse(file, unnamed)
        self.shell("qkrm-blocks write V1.XD_SCALE.EU_100=100 T1.IO_OPTS=0")
        self.shell("qkrm-blocks write V1.MODE_BLK.TARGET=Auto T1.MODE_BLK.TARGET=Auto")
        self.shell("qkrm-blocks write V1.SP_RATE_UP=5 T1.HI_LIM=180")
        self.download(file)
        self.assertEqual(self.read(f"{names} V3.SP_HI_LIM V3.SP_RATE_UP T2.HI_LIM"), [*values, "90", "5", "180"])
        self.shell("qkrm-blocks write M2.MODE_BLK.TARGET=OOS")
        self.shell("qkrm-blocks write M2.IO_OPTS=1")
        self.download(file.replace("M2", "M3"))
        self.assertEqual(self.read("M3.IO_OPTS"), ["0x0000"])
        relay, download_and_die = self.dying_tool()
        for first, second, writes in (before, file, 3), (before, file, 8), (devices(V2=101), before, 26):
            with self.subTest(writes=writes):
                self.download(first)
                self.assertTrue(download_and_die(second, writes))
                broken.BrokenDownloads.download(self, relay, file)
                self.assertEqual(self.read(names), values)

    def test_the_file_of_before_brings_back_what_a_block_takes_only_out_of_service(self):
        """Also when it had another type, or a tool has died with either file. A limit goes with its scale.
        All else stays, and is named."""
        plain = devices(M3=300, T3=1)
        lines = "\n  OUT_SCALE = 20 0 1010 2\n  L_TYPE = 2\n  HI_LIM = 9\n  PV_FTIME = 5"
        changed = plain.replace("AI at 50", f"AI at 50{lines}").replace("DO at 60", "DO at 60\n  IO_OPTS = 1")
        names = "T3.OUT_SCALE T3.L_TYPE T3.HI_LIM M3.IO_OPTS"
        self.download(plain)
        values = self.read(names)
        for file in changed, changed.replace("T3 AI", "T3 EAI"):
            with self.subTest(file=file):
                self.download(file)
                self.shell("qkrm-blocks write T3.HI_LIM=8")
                self.assertIn("T3.PV_FTIME stays 5, though its line has gone", self.download(plain))
                self.assertEqual(self.read(names), values)
        relay, download_and_die = self.dying_tool()
        for writes in range(1, 26, 4):
            for first, second in (changed, plain), (plain, changed):
                with self.subTest(first=first, writes=writes):
                    self.download(first)
                    if first == changed:
                        self.shell("qkrm-blocks write T3.HI_LIM=8")
                    self.assertTrue(download_and_die(second, writes))
                    broken.BrokenDownloads.download(self, relay, plain)
                    self.assertEqual(self.read(names), values)

    def test_a_limit_goes_with_its_own_scale(self):
        """One that a person has set goes when that gets other units, and for nothing else. It is the
        file's then, or as in a new block."""
        percent, metres = "OUT_SCALE = 100 0 1342 2\n  LO_LIM = 0", "OUT_SCALE = 4 0 1010 2\n  LO_LIM = 0"
        current = f"{percent}\n  XD_SCALE = 20 4 1211 2"
        for tag, before, written, file, limits in (
            ("T3", f"{metres}\n  HI_LIM = 3.6", "HI_LIM=3.5 T3.LO_LIM=2", percent, ["inf", "0"]),
            ("T3", f"{metres}\n  HI_LIM = 3.6", "HI_LIM=3.5 T3.LO_LIM=2", metres.replace("4", "5"), ["3.5", "2"]),
            ("T3", f"{percent}\n  HI_LIM = 90", "OUT_SCALE.EU_100=99", percent, ["90", "0"]),
            ("T3", f"{current}\n  HI_LIM = 90", "XD_SCALE.EU_100=19", current, ["90", "0"]),
            ("V2", "PV_SCALE = 10 0 1137 2", "SP_HI_LIM=3 V2.SP_LO_LIM=1", "PV_SCALE = 4 0 1010 2", ["4", "0"]),
        ):
            with self.subTest(written=written, file=file):
                plant = devices(V2=100, T3=1).replace("\n  PV_SCALE = 50 0 1342 1", "")
                first, second = (re.sub(f"(block {tag} .*)", rf"\1\n  {lines}", plant) for lines in (before, file))
                self.download(first)
                self.shell(f"qkrm-blocks write {tag}.MODE_BLK.TARGET=OOS && qkrm-blocks write {tag}.{written}")
                self.shell(f"qkrm-blocks write {tag}.MODE_BLK.TARGET=Auto")
                self.download(second)
                names = "T3.HI_LIM T3.LO_LIM" if tag == "T3" else "V2.SP_HI_LIM V2.SP_LO_LIM"
                self.assertEqual(self.read(names), limits)

    def test_a_list_of_modules_stays_when_its_line_has_gone(self):
        """It goes by a line, which is refused while blocks use the modules, also without their lines."""
        file = devices(M3=1300).replace("16DO", "16DO\n  IO_TYPE_R1 = none none none 16DO")
        self.download(file)
        file = file.replace("\n  CHANNEL = 1300", "")
        stays = "RACK.IO_TYPE_R1 stays none none none 16DO, though its line has gone: none none none none clears it"
        self.assertIn(stays, self.download(re.sub(".*IO_TYPE_R1.*\n", "", file)))
        cleared = file.replace("none 16DO", "none none")
        self.refuse(cleared, "M3: no HC block declares a module")
        self.assertEqual(self.read("RACK.IO_TYPE_R1 M3.CHANNEL"), ["none none none 16DO", "1300"])
        self.download(re.sub("block M3(.*\n)+", "", cleared))
        self.assertEqual(self.read("RACK.IO_TYPE_R1"), ["none none none none"])

    def test_what_an_operator_has_changed_stays_when_only_tags_are_exchanged(self):
        file = devices(V1=100, V3=101)
        self.download(file)
        self.shell("qkrm-blocks write V3.SP_HI_LIM=95")
        self.download(re.sub("V[13]", lambda tag: {"V1": "V3", "V3": "V1"}[tag[0]], file))
        self.assertEqual(self.read("V1.SP_HI_LIM V1.IO_OPTS"), ["95", "0x0000"])

    def test_a_formula_goes_on_until_the_next_one_is_right(self):
        formula = "AO1 = 1 + 2"
        value = "qkrm-blocks read SUM.OUT_1.VALUE"
        for error, place in ("AO1 = AI11 * sqr(AI1)", '6, "sqr"'), ("AO1 = 1 + + 2", "6"):
            refusal = f"line 26: the formula has an error at word {place}: "
            self.refuse(PLANT.replace(formula, error), refusal)
            self.expect(f"{value} SUM.OP_CMD_FMTH", ["... = 3", "... = 3 (running)"])
        divided = PLANT.replace(formula, "AO1 = 1 / AI1")
        self.download(divided)
        self.expect("qkrm-blocks read SUM.ERROR_CODE", ["... = 3..."])
        divided = divided.replace("SUM FMTH at 40", "SUM FMTH at 40\n  ALERT_KEY = 50")
        self.download(divided)
        self.expect(f"{value} SUM.OP_CMD_FMTH", ["... = 0", "... = 3 (running)"])
        longer = PLANT.replace(formula, f"{formula}\n  EXPRESSION_2 = AO1 = 7")
        for file, sum in (longer, "7"), (PLANT, "3"):
            self.download(file)
            self.expect(f"{value} SUM.OP_CMD_FMTH", [f"... = {sum}", "... = 3 (running)"])

    def test_a_temperature_has_the_units_of_the_block_that_reads_it(self):
        value = "qkrm-blocks read TT.OUT"
        self.expect(value, ["TT.OUT = Good 212"])
        other = PLANT.replace("CHANNEL = 1009", "CHANNEL = 1009\n  SENSOR_TYPE_0 = 154")
        self.refuse(other.replace("L_TYPE = 1", "L_TYPE = 9"), "out of range")
        self.assertEqual(self.download(PLANT), [])
        self.expect(value, ["TT.OUT = Good 212"])
        self.download(other)
        self.expect(value, ["TT.OUT = Good 212"])
        self.shell("qkrm-rack plug 1.0 8AI; qkrm-rack set 1000 12mA")
        current = re.sub(r"block SENSORS.*\n.*\n.*\n", "", PLANT).replace("8Temp", "8AI")
        self.download(current.replace("212 32 1002 1", "20 4 1211 2"))
        self.expect(value, ["TT.OUT = Good 11.9..."])

    def test_a_measurement_may_stand_before_the_block_that_has_its_loop(self):
        """Also when both get another loop, and a new one measures there too."""
        self.shell("qkrm-rack plug 1.1 8HartIn; qkrm-rack attach 1118 P1; qkrm-rack attach 1128 P2")
        self.shell("qkrm-rack variable 1118 3 5; qkrm-rack variable 1128 3 7")
        measurement = "block P AI at 60\n  L_TYPE = 1\n  CHANNEL = 1110\n  MODE_BLK.TARGET = Auto\n"
        device = "block PT TBH\n  RRSGP = 1119\n  HART_VAR_CODES8 = 3\n  MODE_BLK.TARGET = Auto\n"
        file = PLANT.replace("8Temp", "8Temp 8HartIn") + measurement + device
        another = "block Q AI at 70\n  L_TYPE = 1\n  CHANNEL = 1118\n  MODE_BLK.TARGET = Auto\n"
        for loop, value, text in (1, 5, file), (2, 7, file + another):
            with self.subTest(loop=loop):
                self.download(text.replace("= 111", f"= 11{loop}"))
                self.expect("qkrm-blocks read P.OUT PT.HART_PV", 2 * [f"... = Good {value}"])

    def test_a_refused_file_leaves_nothing_that_cannot_be_taken_back(self):
        key = PLANT.replace("block VOTE SISEL at 30", "block VOTE SISEL at 30\n  MIN_GOOD = 2\n  ALERT_KEY = 7")
        address = key.replace("TIME_TO_RESTART", "DEVICE_ADDRESS = 9\n  TIME_TO_RESTART")
        with modbus.await_slave(self.module) as master:
            self.refuse(address.replace("L_TYPE = 1", "L_TYPE = 9"), "out of range")
            self.assertEqual(self.read("VOTE.MIN_GOOD VOTE.ALERT_KEY"), ["0", "0"])
            self.download(key.replace("TIME_TO_RESTART", "TAG_DESC = slave\n  TIME_TO_RESTART"))
            self.assertTrue(modbus.write(master, 0, 1, 0), "the connection stays")
        self.assertEqual(self.read("VOTE.MIN_GOOD VOTE.ALERT_KEY"), ["2", "7"])

    def any_edit(self):
        """A line for any parameter of any type, with a value that it may take or not."""
        block = random.choice([block for block in self.lines if self.forms[block]])
        name, form = random.choice(list(self.forms[block].items()))
        if form.startswith("EU_100"):
            value = random.choice(["10 0 1342 1", "500 -500 1001 1", "212 32 1002 1"])
        elif form.startswith("bits"):
            value = f"0x{random.choice([1, 2, 4, 32, 256, 65535]):04X}"
        else:
            value = str(random.choice([0, 1, 2, 3, 5, 10, 50, 99, 150]))
        self.lines[block] = self.lines[block] | {name: value}

    def read_all(self):
        names = " ".join(f"{block}.{name}" for block in self.forms for name in self.forms[block])
        return dict(row.split(" = ", 1) for row in self.shell(f"qkrm-blocks read {names}").splitlines())

    def test_what_a_file_says_is_so_or_refused_or_named(self):
        blocks = re.findall(r"(?m)^(\w+) ", self.shell("qkrm-blocks blocks"))
        permanent, changing = {"RES", "DIAG", "IDSH", "HC", "1131"}, {"TF", "MBSS", "MBCF"}  # by themselves
        blocks = [type for type in blocks if type not in permanent | changing]
        simple = r"(?m)^[ \d]{3} ([A-Z]\w+) {3,}(text|bits|(?:whole )?number|EU_100)\b"
        self.forms = {type: dict(re.findall(simple, self.shell(f"qkrm-blocks blocks {type}"))) for type in blocks}
        self.lines = {type: {} for type in blocks}

        def text():
            rows = ["device PLANT 1", "macrocycle 200"]
            for place, (type, lines) in enumerate(self.lines.items()):
                rows += [f"block {type} {type} at {4 * place}", "MODE_BLK.TARGET = Auto"]
                rows += [f"{name} = {value}" for name, value in lines.items()]
            return "\n".join(rows)

        self.shell("qkrm-blocks clear")
        self.download(text())
        for _ in range(int(os.environ.get("EDITS", 4))):
            settings, lines = self.read_all(), dict(self.lines)
            for _ in range(random.randint(1, 3)):
                self.any_edit()
            with self.subTest(text=text()):
                result = self.try_shell("qkrm-blocks download -", text())
                if result.returncode != 0:
                    self.assertEqual(result.returncode, 1, result.stderr)
                    self.assertEqual(self.read_all(), settings)
                    self.lines = lines
                    continue
                settings, differing = self.read_all(), block_file.differing(self, text())
                named = set(re.findall("(?m)^(.*?)(?: stays |: the block makes )", result.stdout))
                self.assertLessEqual(differing.keys(), named, differing)
                self.assertEqual([row for row in self.download(text()) if " stays " not in row], [])
                self.assertEqual(self.read_all(), settings)

    def test_a_locked_module_goes_on(self):
        self.shell("qkrm-blocks write 1200.FEATURE_SEL=0x810A 1200.WRITE_LOCK=2")
        self.refuse(PLANT + "block NEW PID at 60\n", "writing is locked")
        self.assertEqual(self.download(PLANT), [])


if __name__ == "__main__":
    unittest.main()
