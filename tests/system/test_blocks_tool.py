"""Function blocks from text files: what a person does with qkrm-blocks."""

import datetime
import pathlib
import random
import re
import signal
import socket
import subprocess
import tempfile
import textwrap
import time
import unittest

from examples import PROJECT, ExampleTest, section
from hse_peer import SM_PORT
from module import PATIENCE, loopback_addresses, wait_for

LEVEL = "qkrm-blocks download examples/level.blocks"


class BlocksTool(ExampleTest):
    def refusal(self, line, text=""):
        result = self.try_shell(line, text)
        self.assertEqual(result.returncode, 1, (line, text))
        self.assertEqual(result.stderr.count("\n"), 1, result.stderr)
        return result.stderr

    def test_readme_loop_settles_and_goes_on_after_power_losses(self):
        loop, _ = section("README.md", "A first control loop").split("    $ kill")
        self.follow(loop)
        self.await_steady("qkrm-blocks read LT.OUT.VALUE", 60, 0.5)
        self.shell("qkrm-blocks write LIC.SP.VALUE=25")
        for _ in range(5):
            self.module.power_off()
            self.module.power_on()
            time.sleep(random.random() / 2)
        # No host has spoken since. 25 % are 8 mA.
        self.await_steady("qkrm-rack get 1", 8, 0.05)
        self.expect("qkrm-blocks read LIC.MODE_BLK.ACTUAL", ["LIC.MODE_BLK.ACTUAL = Auto"])

    def test_download_is_stored_when_the_tool_ends_and_replaces_the_one_before(self):
        self.shell("qkrm-blocks download -", "device TANK 3\nblock A PID at 0\nblock B PID\nlink A.OUT B.IN")
        self.shell(LEVEL)
        self.module.power_off()
        self.module.power_on()
        self.expect("qkrm-blocks show", ["...TANK, index 7, operational", "...ms"])
        shown = self.shell("qkrm-blocks show")
        self.assertEqual(re.findall(r"block (\w+) +(?:HC|AI|PID|AO) ", shown), ["RACK", "LT", "LIC", "LV"])
        self.assertEqual(len(re.findall("(?m)^link ", shown)), 3)
        self.assertIn("link LT.OUT LIC.IN\n", shown)
        self.assertIn("macrocycle 200 ms", shown)
        self.expect("qkrm-blocks find", [f"Module {self.module.address}: TANK, index 7, operational"])

        refusal = self.refusal("qkrm-blocks download -", "device OTHER 7")
        self.shell(re.search('"(.*)"', refusal)[1])  # takes the tag away
        self.assertIn("no tag", self.shell("qkrm-blocks show"))
        self.assertIn("no tag yet", self.refusal("qkrm-blocks read LIC.GAIN"))

    def test_download_leaves_an_input_one_source(self):
        """Another host has given it a second one, from the next output."""
        file = "device TANK 7\nblock A ADT at 0\nblock B ADT at 20\nlink A.OUT_1 B.IN_1\n"
        self.shell("qkrm-blocks download -", file)
        links = self.shell(f"qkrm-blocks read {' '.join(f'fb:{19200 + i}' for i in range(9))}")
        output, ends = re.search(r"= (0000(?!0000)\w{4})(\w{8}0000(?!0000)\w{4}01\w{6})\n", links).groups()
        self.shell(f"qkrm-blocks write fb:19300={int(output, 16) + 1:08X}{ends}")
        self.assertIn("link A.OUT_2 B.IN_1\n", self.shell("qkrm-blocks show"))
        self.assertIn("B.IN_1 loses its second source\n", self.shell("qkrm-blocks download -", file))
        self.assertEqual(re.findall("(?m)^link .*", self.shell("qkrm-blocks show")), ["link A.OUT_1 B.IN_1"])

    def test_blocks_reckon_with_the_macrocycle(self):
        self.shell(LEVEL)
        for tag in "LT", "LIC", "LV":
            name = f"{tag}.BLOCK.PERIOD_OF_EXECUTION"
            self.assertEqual(self.shell(f"qkrm-blocks read {name}"), f"{name} = {200 * 32}\n")

    def test_a_vcr_that_the_module_has_closed_is_opened_again(self):
        self.shell(LEVEL)
        watch = self.background("qkrm-blocks watch LIC.GAIN", subprocess.PIPE)
        with watch.stdout as lines:
            self.assertEqual(lines.readline(), "LIC.GAIN = 2\n")
            self.shell(f"qkrm-blocks write 1500={'00' * 20}")  # clears the list of the hosts' VCRs
            self.shell("qkrm-blocks write LIC.GAIN=3")
            self.assertIn("LIC.GAIN = 3\n", lines)

    def test_a_watch_never_tells_the_value_of_another_block(self):
        def download(tag, gain):
            self.shell("qkrm-blocks download -", f"device T 1\nblock {tag} PID\nGAIN = {gain}")

        download("A", 1)
        watch = self.background("qkrm-blocks watch A.GAIN", subprocess.PIPE)
        with watch.stdout as lines:
            self.assertEqual(lines.readline(), "A.GAIN = 1\n")
            watch.send_signal(signal.SIGSTOP)
            download("B", 2)
            download("C", 3)  # in the place that A has had
            watch.send_signal(signal.SIGCONT)
            self.assertEqual(next((line for line in lines if line != "A.GAIN = 1\n"), ""), "")

    def test_bit_n_of_64_bits_is_the_nth_bool(self):
        ladder = "block MDI B10300\nblock MDO B10400\nLDM 10300; STM 10400\nLDM 10309; STM 10409\n_END"
        self.shell("qkrm-ladder download - && qkrm-ladder run", ladder)
        blocks = "device T 1\nmacrocycle 100\nblock LOGIC 1131 at 0\nMODE_BLK.TARGET = Auto"
        self.shell("qkrm-blocks download -", blocks)
        self.shell("qkrm-blocks write LOGIC.FFB_MDI_1.3=0x201")
        self.expect("qkrm-ladder read B10300 B10307 B10309", ["... = 1", "... = 0", "... = 1"])
        self.expect("qkrm-blocks read LOGIC.FFB_MDO_1.3", ["... = 0x0000000000000201"])

    def test_a_module_that_misses_the_first_question_gets_another(self):
        with socket.socket(type=socket.SOCK_DGRAM) as starting:
            starting.bind((loopback_addresses()[0], SM_PORT))
            starting.settimeout(PATIENCE)
            self.background(f"qkrm-blocks --module={starting.getsockname()[0]} show")
            first, asked = starting.recvfrom(1500), time.monotonic()
            again = starting.recvfrom(1500)
            self.assertEqual(first[1], again[1])
            self.assertLess(time.monotonic() - asked, 9, "one tool asks for 10 s")

    def test_help_example(self):
        help = self.shell("qkrm-blocks --help")
        example = re.search(r"(?ms)^  device .*?\n\n", help)[0]
        self.shell("qkrm-blocks download -", textwrap.dedent(example))
        self.follow(help)
        types = re.findall(r"(?m)^\w+", self.shell("qkrm-blocks blocks"))
        listed = self.shell("qkrm-blocks blocks; qkrm-blocks blocks " + "; qkrm-blocks blocks ".join(types))
        for line in (help + listed).splitlines():
            self.assertLessEqual(len(line), 80, line)

    def test_every_type_is_made_executed_and_read_by_name(self):
        types = [line.split()[0] for line in self.shell("qkrm-blocks blocks").splitlines()]
        blocks = "".join(f"block X{type} {type} at 0\nMODE_BLK.TARGET = Auto\n" for type in types)
        self.shell("qkrm-blocks download -", f"device ALL 9\n{blocks}")
        never_executed = re.compile("actual OOS +errors 0x0000")
        wait_for(lambda: not never_executed.search(self.shell("qkrm-blocks show")), "the executions")
        for type in types:
            listed = self.shell(f"qkrm-blocks blocks {type}")
            names = [f"X{type}.{name}" for name in re.findall(r"(?m)^[ \d]{3} ([A-Z]\w*)", listed)]
            values = self.shell(f"qkrm-blocks read {' '.join(names)}").splitlines()
            self.assertEqual([line.split()[0] for line in values], names)
            self.assertIn(f'= "X{type}" ', values[0])
            self.assertNotRegex("\n".join(values), r" -0(?!\.)")  # not measured yet

    def test_a_type_lists_the_option_bits_that_it_keeps(self):
        self.shell("qkrm-blocks download -", "device T 1\nblock A AI\nblock C PID\nblock S OSDL")
        for name in "A.IO_OPTS", "A.STATUS_OPTS", "A.ACK_OPTION", "C.CONTROL_OPTS", "S.OSDL_OPTS":
            tag, parameter = name.split(".")
            type = {"A": "AI", "C": "PID", "S": "OSDL"}[tag]
            row = rf"(?m)^ *\d+ {parameter} .*\n((?: {{6}}.*\n)+)"
            listed = re.findall(r"0x\w+ [\w-]+", re.search(row, self.shell(f"qkrm-blocks blocks {type}"))[1])
            # The last two of OSDL exclude each other.
            taken = 0x7FFF if type == "OSDL" else 0xFFFF
            self.shell(f"qkrm-blocks write {name}={taken}")
            words = self.shell(f"qkrm-blocks read {name}").split("(")[1].rstrip(")\n").split("+")
            self.assertEqual([text.split()[1] for text in listed if int(text.split()[0], 16) & taken], words)

    def test_a_type_lists_what_the_module_takes_and_when(self):
        """The ends of the listed ranges are taken, their neighbours are not."""
        types = "APID", "EAI", "PID", "LCF", "DI"
        self.shell("qkrm-blocks download -", "device T 1\n" + "".join(f"block X{type} {type}\n" for type in types))
        for name, facts, taken, refused in [
            ("APID.GAIN_BAND", "number 0 to 10, at first 0", (0, 10), (-0.01, 10.01)),
            ("EAI.OUT_ALM_SUM", "number 0 to 4, 6, 8 to 9, 12, 15, at first 0, written in Man or OOS", (6, 15), (5,)),
            ("PID.SP_HI_LIM", "number up to 10 % beyond PV_SCALE, at first 100", (-10, 110), (-11, 111)),
            ("PID.HI_LIM", "number within PV_SCALE, at first inf", (0, 100), (-1, 101)),
            ("PID.DV_LO_LIM", "number 0 to minus the span of PV_SCALE, at first -inf", (0, -100), (1, -101)),
            ("LCF.MF", "number 0.8 to below 1.2, at first 1", (0.8, 1.19999), (0.79999, 1.2)),
            ("PID.ALERT_KEY", "number from 1, at first 0", (1, 255), (0,)),
            ("DI.CHANNEL", "number, at first 0, written in OOS", (0,), ()),
        ]:
            with self.subTest(name):
                type, parameter = name.split(".")
                row = rf"(?m)^ *\d+ {parameter} (?:.*,\n)*.*"
                listed = re.search(row, self.shell(f"qkrm-blocks blocks {type}"))[0]
                self.assertTrue(" ".join(listed.split()).endswith(facts), listed)
                self.shell("qkrm-blocks write " + " ".join(f"X{name}={value}" for value in taken))
                for value in refused:
                    self.refusal(f"qkrm-blocks write X{name}={value}")

        self.shell("qkrm-blocks download -", "device T 1\nblock A SAALM at 0\nMODE_BLK.TARGET = Auto\n")
        listed = self.shell("qkrm-blocks blocks SAALM")
        self.assertRegex(listed, "OUT_ALM_SUM .*\n.*written in Man or OOS\n")
        self.assertRegex(listed, "STATUS_OPTS .*written in OOS\n")
        for mode in "Auto", "Man", "OOS":
            self.shell(f"qkrm-blocks write A.MODE_BLK.TARGET={mode}")
            wait_for(lambda: mode in self.shell("qkrm-blocks read A.MODE_BLK.ACTUAL"), "the mode")
            for parameter, modes in ("OUT_ALM_SUM", ("Man", "OOS")), ("STATUS_OPTS", ("OOS",)):
                write = self.shell if mode in modes else self.refusal
                write(f"qkrm-blocks write A.{parameter}=4")

    def test_a_comment_begins_outside_quotes(self):
        self.shell("qkrm-blocks download -", r"""device T 1  # the "first
            block C PID
            TAG_DESC = "pump \"#2\""  # 2" pipe""")
        self.expect("qkrm-blocks read C.TAG_DESC", [r'C.TAG_DESC = "pump \"#2\""'])

    def test_values_come_back_as_they_were_written(self):
        self.shell("qkrm-blocks download -", "device T 1\nblock C PID\nblock R HC\n")
        for name, value in {
            "C.GAIN": "-0.125",
            "C.HI_LIM": "inf",
            "C.OUT_SCALE": "250 -50 1001(degC) -1",
            "C.TAG_DESC": '"a \\"level\\""',
            "C.MODE_BLK.NORMAL": "Cas+Auto",
            "C.IN": "Uncertain(0x44) 3.5",
            "C.CAS_IN": "Bad(0x1D:out-of-service+low-limited) 0",
            "C.ACK_OPTION": "0x0082 (hi-hi-alarm+block-alarm)",
            "C.ALARM_SUM.DISABLED": "0x0000",
            "C.SHED_OPT": "3 (to-auto-and-return)",
            "R.IO_TYPE_R1": "16DI none 8AI none",
        }.items():
            self.shell(f"qkrm-blocks write '{name}={value}'")
            self.assertEqual(self.shell(f"qkrm-blocks read {name}"), f"{name} = {value}\n")
        self.follow(section("docs/hse.md", "Time"))
        self.module.power_off()
        self.module.power_on()
        with self.module.console() as console:
            starts = re.findall(r"(?m)^(\S+ \S+) .* POWER ON$", console.command("traceback"))
            for local in (console.command("clock").strip(), starts[-1]):
                local = datetime.datetime.fromisoformat(local + "+01:00")
                self.assertLess(abs(local.timestamp() - time.time()), 60)

    def test_mistakes_in_a_file_name_their_line_and_change_nothing(self):
        self.shell(LEVEL)
        for text, reason in {
            "block C PIDD": "line 2: there is no block type",
            "block C PID\nGAINN = 1": "line 3: the type PID has no parameter GAINN",
            "block C PID\nSP = 60": "line 3: SP is STATUS, VALUE: give all with blanks between, or one",
            "block C PID\nGAIN = 2,5": '"2,5" does not fit: number of 4 bytes, such as 2.5, without a unit',
            "block C PID\nSP.VALUE = 50 %": '"50 %" does not fit: number of 4 bytes, such as 2.5, without',
            "block C PID\nALERT_KEY = 256": 'line 3: "256" does not fit',
            "block C PID\nCONTROL_OPTS = direct-acting": "bits of 2 bytes, here 0x0020",
            "block C HC\nIO_TYPE_R0 = 4A0": "module type, one of none NoIO 8DI",
            "block C PID\nMODE_BLK.TARGET = Automatic": "the modes are ROut+RCas+Cas+Auto+Man+OOS",
            "block C PID\nIN = Fine 40": "a status is Good, Uncertain, Bad",
            "block C PID\nPV.VALUE = 1": "line 3: PV.VALUE can only be read",
            "block C PID at 1000": "line 2: the macrocycle is over",
            "block A TF at 999\nblock B TF at 999": "line 3: the blocks before this one fill",
            "\n".join(f"block C{i} AI" for i in range(98)): "line 99: a module has no room",
            "block C PID on 10": "line 2: write it so: block TAG TYPE [at MS]",
            "block C PID\nblock C AI": "line 3: there is a block C already",
            "link C.IN C.OUT\nblock C PID": "line 2: C.IN is no output",
            "block C PID\nlink C.OUT C.TRK_IN_D": "line 3: OUT and TRK_IN_D carry different",
            "block C PID\nlink C.OUT C.IN\nlink C.OUT C.IN": "line 4: C.IN has a source already",
            "block C PID\nsubscribe C.IN NONE/A.OUT": "line 3: no module has the tag NONE",
        }.items():
            self.assertIn(reason, self.refusal("qkrm-blocks download -", f"device TANK 7\n{text}"))
        self.assertRegex(self.shell("qkrm-blocks show"), "(?s)TANK.*LIC.*schedule 1 runs")

    def test_a_file_that_was_cut_off_removes_nothing(self):
        """Several editors leave the last line without its end, too: that alone is no reason."""

        def shown():
            return re.findall(r"(?m)^(?:block \S+|link .*)", self.shell("qkrm-blocks show"))

        plant = "device T 1\nblock A ADT at 0\nblock B ADT at 20\nlink A.OUT_1 B.IN_1\nlink A.OUT_2 B.IN_2\n"
        self.shell("qkrm-blocks download -", plant)
        whole = shown()
        self.shell(f"printf '{plant[:-1]}' | qkrm-blocks download -")
        for end in "\nlink A.OUT_2", " at 20", "\nblock B":
            line = f"printf '{plant[: plant.index(end)]}' | qkrm-blocks download -"
            self.assertIn("the last line has no end", self.refusal(line))
            self.assertEqual(shown(), whole)
        self.shell("qkrm-blocks download -", plant[: plant.index("link A.OUT_2")])
        self.assertEqual(shown(), whole[:-1])

    def test_a_refused_value_says_why(self):
        self.shell("qkrm-blocks download -", """
            device T 1
            block R HC
            IO_TYPE_R0 = 8AI 4AO none 8Temp
            IO_TYPE_R1 = 8HartOut
            block VALVE TBH
            RRSGP = 1019
            block OTHER TBH
            block A AI
            CHANNEL = 1
            block B AI
            block C AO
            block D PID
            block SENSORS TEMP
            CHANNEL = 309
            block E AI
            CHANNEL = 302
            link A.OUT D.IN""")
        for value, reason in {
            "C.MODE_BLK.TARGET=Cas": "write it as Cas+Auto",
            "A.MODE_BLK.TARGET=Cas+Auto": "the block's modes are Auto+Man+OOS",
            "D.IN.VALUE=1": "a link feeds the input",
            "B.CHANNEL=200": "no HC block declares a module in slot 0.2",
            "B.CHANNEL=100": "the 4AO module in slot 0.1 has only outputs",
            "B.CHANNEL=1": "the channel belongs to A",
            "OTHER.RRSGP=1019": "the channel belongs to VALVE",
            "'A.XD_SCALE=100 0 1342 1'": "its units are those of the signal",
            "'E.XD_SCALE=1000 0 1001 1'": "the sensor's scale is 850 -200 1001(degC)",
        }.items():
            self.assertIn(f"refuses it: {reason}", self.refusal(f"qkrm-blocks write {value}"))
        self.assertIn(
            "line 6: the module refuses it: the channel belongs to A",
            self.refusal(
                "qkrm-blocks download -",
                "device T 1\nblock R HC\nIO_TYPE_R0 = 8AI 4AO\nblock A AI\nblock B AI\nCHANNEL = 1",
            ),
        )

    def test_new_blocks_that_stay_out_of_service_are_named(self):
        *named, _ = self.shell("qkrm-blocks download -", """
            device T 1
            block R HC
            IO_TYPE_R0 = 8AI
            MODE_BLK.TARGET = Auto
            block A AI at 0
            CHANNEL = 0
            MODE_BLK.TARGET = Auto
            block B PID at 5
            block C PID
            MODE_BLK.TARGET = Auto
            block D PID at 10
            MODE_BLK.TARGET = OOS
            block E SMAI at 15
            CHANNEL = 9
            MODE_BLK.TARGET = Auto""").splitlines()
        reasons = ["CHANNEL = 0 is no terminal", "it has no line for MODE_BLK.TARGET", "it is in no schedule"]
        self.assertEqual(named, [f"{tag} stays out of service: {why}" for tag, why in zip("ABC", reasons)])
        empty = "device T 1\nmacrocycle 2000"
        self.shell("qkrm-blocks download -", empty)
        late = "\nblock D PID at 0\nMODE_BLK.TARGET = Auto\nblock M MBCF at 1500"  # which begins by itself
        self.assertNotIn("out of service", self.shell("qkrm-blocks download -", empty + late))

    def test_blocks_that_what_drives_them_awaits_in_vain_are_named(self):
        """Also when the one that drove them before gets their answer. But not those in Auto, nor behind a
        block that awaits nobody, such as a filter or a timer."""
        blocks = {"Auto": "LIC PID, TIC PID, OLD PID, HAND PID, LOWER SISEL, LAG SLLAG, PUMP DO, TIMER STIME, SPEED FMTH"}
        blocks["Cas+Auto"] = "ALONE PID, FIRST PID, SECOND PID, BEHIND PID, MOVED PID, CROSSED PID, FILTERED PID, FAN DO, LAMP DO, DRIVE PID"
        links = """
            LIC.OUT ALONE.CAS_IN, LIC.OUT HAND.CAS_IN, LIC.OUT LAG.IN, LAG.OUT FILTERED.CAS_IN,
            TIC.OUT FIRST.CAS_IN, FIRST.BKCAL_OUT TIC.BKCAL_IN, TIC.OUT SECOND.CAS_IN,
            LIC.OUT LOWER.IN_1, LOWER.OUT BEHIND.CAS_IN, LIC.OUT MOVED.CAS_IN, MOVED.BKCAL_OUT OLD.BKCAL_IN,
            OLD.OUT CROSSED.CAS_IN, CROSSED.BKCAL_OUT LIC.BKCAL_IN, PUMP.OUT_D SPEED.IN_D1, SPEED.OUT_1 DRIVE.CAS_IN,
            PUMP.OUT_D FAN.CAS_IN_D, PUMP.OUT_D TIMER.IN_D1, TIMER.OUT_D LAMP.CAS_IN_D"""
        rack = "macrocycle 200\nblock RACK HC\nIO_TYPE_R0 = 8AI 4AO 16DI 16DO\nMODE_BLK.TARGET = Auto\n"
        file = rack
        for target, those in blocks.items():
            for block in those.split(", "):
                more = f"CHANNEL = {300 + file.count('CHANNEL')}\n" if block.endswith("DO") else ""
                more += "EXPRESSION_1 = AO1 = DI1\nOP_CMD_FMTH = 1\n" if block.endswith("FMTH") else ""
                file += f"block {block} at 10\n{more}MODE_BLK.TARGET = {target}\n"
        file += "".join(f"link {link.strip()}\n" for link in links.split(","))
        *named, _ = self.shell("qkrm-blocks download -", f"device T 1\n{file}publish LIC.OUT").splitlines()
        answer = "link {0}.BKCAL_OUT to its controller's BKCAL_IN, or for two blocks to their splitter's (SSPLT)"
        helping = {tag: answer.format(tag) for tag in ("ALONE", "SECOND", "BEHIND", "MOVED", "CROSSED")}
        helping |= {"FAN": "put an STIME in front of it", "DRIVE": "put an STIME behind PUMP"}
        self.assertEqual(named, [f"{tag} cannot go from Man to Cas: {what}" for tag, what in helping.items()])
        download = f"qkrm-blocks --module={self.second_module().address} download -"
        other = f"device O 2\n{rack}block ALONE AO at 0\nCHANNEL = 100\nMODE_BLK.TARGET = Cas+Auto\n"
        other += "subscribe ALONE.CAS_IN T/LIC.OUT\n"
        self.assertIn(f"to Cas: {helping['ALONE']}", self.shell(download, other))
        self.assertNotIn("to Cas", self.shell(download, other + "publish ALONE.BKCAL_OUT"))

    def test_a_written_value_that_a_block_makes_another_is_named(self):
        """One that is rounded, an order, and what changes by itself are none. A setpoint beyond the scale
        is named, too: no limit holds it."""
        beyond = "C: the setpoint is beyond PV_SCALE\n"
        blocks = "device T 1\nblock C PID at 0\nblock M MBCF"
        bar = blocks.replace("at 0", "at 0\nSP.VALUE = 80\nPV_SCALE = 16 0 1137 2")
        self.assertTrue(self.shell("qkrm-blocks download -", bar).startswith(beyond))
        self.shell("qkrm-blocks write C.SP.VALUE=8")
        self.assertEqual(self.shell("qkrm-blocks write C.SP.VALUE=80"), beyond)
        self.assertNotIn(beyond, self.shell("qkrm-blocks download -", blocks))
        for value, said in {
            "C.SP.VALUE=500": "C.SP.VALUE: the block makes 100 of 500\n",
            "'C.SP=Good 100'": "",  # at its limit the status is another
            "C.STATUS_OPTS=8": "C.STATUS_OPTS: the block makes 0x0000 of 0x0008 (propagate-fault-forward)\n",
            "C.GAIN=0.123456789": "",
            "'C.MODE_BLK=Auto Auto OOS+Auto Auto'": "",
            "M.ON_APPLY=1": "",
            "1200.CLR_FSTATE=2": "",
        }.items():
            with self.subTest(value):
                self.assertEqual(self.shell(f"qkrm-blocks write {value}"), said)

    def test_show_names_a_block_without_a_schedule_and_a_pulled_module(self):
        self.shell("qkrm-blocks download -", "device TANK 7\nblock C PID\nMODE_BLK.TARGET = Man")
        self.assertRegex(self.shell("qkrm-blocks show"), r"(?m)^block C .*\n  it has not run yet")
        self.shell(LEVEL)
        self.assertNotIn("missing", self.shell("qkrm-blocks show"))
        self.shell("qkrm-rack remove 0.1")
        pulled = "slot 0.1: there is no working 4AO module"
        wait_for(lambda: pulled in self.shell("qkrm-blocks show"), "the pulled module")
        self.expect("qkrm-blocks read LV.BLOCK_ERR", ["... = 0x0100 (output-failure)"])

    def test_alerts_begin_with_active_alarms_and_go_on_over_restarts_and_downloads(self):
        field = pathlib.Path(PROJECT, "examples/shared-field.blocks").read_text()
        self.shell("qkrm-rack set 1 80%")
        self.shell("qkrm-blocks download -", field)
        alarm = "...  LT.HI_ALM  priority 5  active, value 79.975"
        self.expect_in_time("qkrm-blocks alerts", [alarm + "..."])  # which confirms it
        with tempfile.NamedTemporaryFile() as output:
            def told(text):
                wait_for(lambda: text in pathlib.Path(output.name).read_text(), text)

            self.background("qkrm-blocks alerts", output)
            told(alarm[3:])
            self.shell("qkrm-blocks write RESOURCE.RESTART=4")
            self.shell("qkrm-rack set 1 20%")
            told("LT.HI_ALM  priority 5  clear")
            new = "block NEW AI at 0\nXD_SCALE = 20 4 1211 2\nL_TYPE = 2\nCHANNEL = 2\nHI_LIM = 70"
            new += "\nHI_PRI = 3\nALARM_SUM.DISABLED = 0\nMODE_BLK.TARGET = Auto\n"
            self.shell("qkrm-blocks download -", field + new)
            self.shell("qkrm-rack set 2 90%")
            told("NEW.HI_ALM  priority 3  active, value 90")

    def test_a_window_goes_on_when_its_module_is_replaced(self):
        """The new module gets its tag from the old file, and its blocks one after the other."""
        field = pathlib.Path(PROJECT, "examples/shared-field.blocks").read_text()
        self.shell("qkrm-rack set 1 20%")
        self.shell("qkrm-blocks download -", field)
        with tempfile.NamedTemporaryFile() as alarms, tempfile.NamedTemporaryFile() as values:

            def told(text, output):
                wait_for(lambda: text in pathlib.Path(output.name).read_text(), text)

            self.background("qkrm-blocks alerts", alarms)
            self.background("qkrm-blocks watch LT.OUT", values)
            told("LT.BLOCK_ALM", alarms)
            told("LT.OUT = Good 19.975", values)
            self.module.power_off()
            self.module.power_on("--factory-start")
            time.sleep(2)  # the windows ask a module without a tag
            self.shell("qkrm-blocks download -", field)
            self.shell("qkrm-rack set 1 80%")
            told("LT.HI_ALM  priority 5  active", alarms)
            told("LT.OUT = Good 79.975", values)

    def test_a_motor_stops_by_hand_while_its_source_fails(self):
        """Its block leaves LO when it next executes. One that never does takes no output."""

        def run_in_override():
            self.shell("qkrm-blocks write M.MODE_BLK.TARGET=Auto M.SP_D.VALUE=1")
            self.shell("qkrm-blocks write M.MODE_BLK.TARGET=Cas+Auto 'M.CAS_IN_D=0xE0 0'")
            self.expect("qkrm-blocks read M.MODE_BLK.ACTUAL M.OUT_D.VALUE", ["... = LO", "... = 1"])

        stop = "qkrm-blocks write M.MODE_BLK.TARGET=Man M.OUT_D.VALUE=0"
        file = "device T 1\nmacrocycle 1000\nblock R HC\nIO_TYPE_R0 = 8AI 4AO 16DI 16DO\n"
        file += "MODE_BLK.TARGET = Auto\nblock M DO at 0\nCHANNEL = 300"
        self.shell("qkrm-blocks download -", file)
        run_in_override()
        self.shell(stop)
        self.assertEqual(self.shell("qkrm-blocks read M.OUT_D.VALUE"), "M.OUT_D.VALUE = 0\n")
        run_in_override()
        self.shell("qkrm-blocks write 500=00000000")  # stops the schedule
        self.assertIn("M.OUT_D.VALUE=0: the module refuses it: not in the block's", self.refusal(stop))

    def test_a_module_gets_no_tag_or_index_of_another_one(self):
        """But it keeps them where the other one comes back, and both then bear a mark until the next
        download."""

        def is_marked():
            return "ANOTHER HAS ITS TAG" in self.shell("qkrm-blocks find")

        rival = self.second_module()
        download = f"qkrm-blocks --module={rival.address} download -"
        field = "device T 1\nblock A PID at 0\npublish A.OUT"
        self.shell("qkrm-blocks download -", field.replace("T 1", "T 3"))
        by_the_other_address = f"qkrm-blocks --module={self.module.settings['interface_b']} download -"
        self.shell(by_the_other_address, field)
        for file, what in {"device T 2": "tag T", "device U 1": "index 1"}.items():
            taken = f"the module at {self.module.address} has the {what}: give this one another"
            self.assertIn(taken, self.refusal(download, file))
        self.module.power_off()
        self.shell(download, "device T 2")  # in place of the first one
        self.module.power_on()
        told = self.try_shell(download, "device T 2")
        self.assertIn(f"warning: the module at {self.module.address} has the tag T too", told.stderr)
        wait_for(is_marked, "the mark")
        own = "device U 2\nblock C PID at 0\nsubscribe C.IN T/A.OUT"  # its file, not the other's
        clear = f"qkrm-blocks --module={rival.address} clear"
        self.assertIn("all blocks stand still until the next file", self.shell(clear))
        self.assertEqual(self.shell(clear), "")
        self.assertIn("T: the module has no block B", self.refusal(download, own.replace("A.OUT", "B.OUT")))
        self.shell(download, own)
        rival.power_off()
        self.assertTrue(is_marked())
        self.shell("qkrm-blocks download -", field)
        self.assertFalse(is_marked())

    def test_refusals_name_their_cause_and_leave_no_session_behind(self):
        for _ in range(7):  # more than there are sessions
            told = self.refusal("qkrm-blocks download -", "device X 1\nblock A AI\nL_TYPE = 9")
            self.assertIn("line 3: the module refuses it: out of range", told)
        self.shell(LEVEL)
        for _ in range(7):
            self.try_shell("qkrm-blocks watch LIC.SP | head -1")
        self.assertIn("present mode", self.refusal("qkrm-blocks write LT.CHANNEL=2"))
        self.assertIn("no block LX", self.refusal("qkrm-blocks write LIC.GAIN=7 LX.GAIN=1"))
        self.assertEqual(self.shell("qkrm-blocks read LIC.GAIN"), "LIC.GAIN = 2\n")
        self.module.power_off()
        self.assertIn("no module answers", self.refusal("qkrm-blocks show"))


if __name__ == "__main__":
    unittest.main()
