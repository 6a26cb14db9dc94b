"""A block download over a way that is slow, loses messages or ends: whatever it leaves half done, the
plant goes on as it was, and the same file again completes it."""

import itertools
import re
import struct
import subprocess
import time
import unittest

from examples import ExampleTest
from hse_peer import BLOCK_VFD, OPEN_SESSION, WRITE, Host
from module import wait_for
from plant import MOTOR as OUTPUTS
from plant import Trace
from plant_edits import EditTest, published_pumps
from relay import Relay, is_write, mode_in

LOOP = """device TANK 7
macrocycle 200
block RACK HC
  IO_TYPE_R0 = 8AI 4AO
  MODE_BLK.TARGET = Auto
block LT AI at 0
  XD_SCALE = 20 4 1211 2
  L_TYPE = 2
  CHANNEL = 1
  MODE_BLK.TARGET = Auto
block LIC PID at 60
  GAIN = 1
  SP.VALUE = 70
  MODE_BLK.TARGET = Auto
block LV AO at 130
  XD_SCALE = 20 4 1211 2
  CHANNEL = 100
  MODE_BLK.TARGET = Cas+Auto
link LT.OUT LIC.IN
link LV.BKCAL_OUT LIC.BKCAL_IN
link LIC.OUT LV.CAS_IN
"""
LAG = """block LAG SLLAG at 90
  LAG_TIME = 20
  MODE_BLK.TARGET = Auto
link LIC.OUT LAG.IN
link LAG.OUT LV.CAS_IN
"""
SPLIT = """block SPLIT SSPLT at 90
  MODE_BLK.TARGET = Cas+Auto
block SECOND AO at 140
  XD_SCALE = 20 4 1211 2
  CHANNEL = 101
  MODE_BLK.TARGET = Cas+Auto
link LIC.OUT SPLIT.CAS_IN
link SPLIT.BKCAL_OUT LIC.BKCAL_IN
link SPLIT.OUT_1 LV.CAS_IN
link LV.BKCAL_OUT SPLIT.BKCAL_IN_1
link SPLIT.OUT_2 SECOND.CAS_IN
link SECOND.BKCAL_OUT SPLIT.BKCAL_IN_2
"""
WITH_LAG = LOOP.replace("link LIC.OUT LV.CAS_IN\n", LAG)
OTHERS = "".join(f"block OTHER{i} PID at {i // 4}\n  MODE_BLK.TARGET = Auto\n" for i in range(40))
MOTOR = """device TANK 7
macrocycle 200
block RACK HC
  IO_TYPE_R0 = 8AI 4AO 16DI 16DO
  MODE_BLK.TARGET = Auto
block START DI at 0
  CHANNEL = 200
  MODE_BLK.TARGET = Auto
block STOP DI at 5
  CHANNEL = 201
  MODE_BLK.TARGET = Auto
block PUMP DO at 130
  CHANNEL = 300
  MODE_BLK.TARGET = Cas+Auto
block LAMP DO at 140
  CHANNEL = 301
  MODE_BLK.TARGET = Cas+Auto
"""
LATCH = """block LATCH FFET at 60
  MODE_BLK.TARGET = Auto
link STOP.OUT_D LATCH.SET_IN
link STOP.OUT_D LATCH.RESET_IN
link LATCH.OUT_D PUMP.CAS_IN_D
link LATCH.OUT_D LAMP.CAS_IN_D
"""
TIMERS = """block DELAY STIME at 60
  TIMER_TYPE = {0}
  TIMER_SP = 2
  MODE_BLK.TARGET = Auto
block PURGE STIME at 62
  TIMER_TYPE = {0}
  TIMER_SP = 2
  MODE_BLK.TARGET = Auto
link START.OUT_D DELAY.IN_D1
link DELAY.OUT_D PUMP.CAS_IN_D
link START.OUT_D PURGE.IN_D1
link PURGE.OUT_D LAMP.CAS_IN_D
"""
FORMULA = """block GO FMTH at 60
  EXPRESSION_1 = DO1 = DI1
  EXPRESSION_3 = DO1S = GOOD
  {}OP_CMD_FMTH = 1
  MODE_BLK.TARGET = Auto
link START.OUT_D GO.IN_D1
link GO.OUT_D1 PUMP.CAS_IN_D
"""
FILTERS = """block TF TF at 20
  TF_C = 1
  TF_E = 2
  TF_F = 1
  MODE_BLK.TARGET = Auto
block LAG SLLAG at 30
  LAG_TIME = 5
  MODE_BLK.TARGET = Auto
link LT.OUT TF.IN_1
link TF.OUT LAG.IN
link LAG.OUT LIC.IN
"""
RATIO = """block RATIO SARTH at 30
  ARITH_TYPE = 7
  BIAS = 0
  GAIN = 0.9
  RANGE_LO = -1000
  RANGE_HI = 1000
  MODE_BLK.TARGET = Auto
link LT.OUT RATIO.IN
link RATIO.OUT LIC.IN
"""
OTHER_INPUT = LOOP.replace("LT AI", "LT EAI").replace("link LT.OUT LIC.IN\n", FILTERS)
SCHEDULE_ACTIVATION = (500).to_bytes(4, "big")
FIRST_LINK = (19200).to_bytes(4, "big")
MAKE_BLOCK = (1100).to_bytes(4, "big")
RESTART = 1216
RES_STATUS = (1244).to_bytes(4, "big")
ANNOUNCED = 0x40  # a download, in the first byte of RES_STATUS, whose bits begin at the highest
PRIORITIES = [f"{alarm}_PRI" for alarm in ("HI_HI", "HI", "LO", "LO_LO", "DV_HI", "DV_LO")]
DESCRIBED = dict.fromkeys(PRIORITIES, 3) | {
    "ALERT_KEY": 1,
    "ALARM_HYS": 1,
    "BAL_TIME": 1,
    "BKCAL_HYS": 1,
    "DV_HI_LIM": 50,
    "DV_LO_LIM": -50,
    "FF_GAIN": 1,
    "GAIN": 1,
    "HI_HI_LIM": 95,
    "HI_LIM": 90,
    "LO_LIM": 10,
    "LO_LO_LIM": 5,
    "OUT_HI_LIM": 99,
    "OUT_LO_LIM": 1,
    "PV_FTIME": 1,
    "RATE": 1,
    "RESET": 9,
    "SP_HI_LIM": 98,
    "SP_LO_LIM": 2,
    "SP_RATE_DN": 7,
    "SP_RATE_UP": 7,
    "STRATEGY": 4,
    "TAG_DESC": "pump",
}
MAN, CAS_AND_AUTO = b"\x28", b"\x30"  # modes
CHANNEL_OF_INPUT = b"\x00\x01"


def with_valve(*lines, file=LOOP):
    """The file with these lines for its valve too."""
    return file.replace("CHANNEL = 100", "\n  ".join(["CHANNEL = 100", *lines]))


class BrokenDownloads(ExampleTest):
    assert_rests = EditTest.assert_rests

    def start_loop(self, file=LOOP):
        """The controller has no integral term, its measurement is away from the setpoint, and the
        valve stands at 60 %."""
        self.shell("qkrm-rack set 1 50%")
        self.shell("qkrm-blocks download -", file)
        modes = "qkrm-blocks read LIC.MODE_BLK.ACTUAL LV.MODE_BLK.ACTUAL"
        self.expect(modes, ["... = Auto", "... = Cas"])
        self.shell("qkrm-blocks write LIC.MODE_BLK.TARGET=Man")
        self.expect(modes, ["... = Man", "... = Cas"])
        self.shell("qkrm-blocks write LIC.OUT.VALUE=60")
        self.expect("qkrm-blocks read LIC.BKCAL_IN.VALUE", ["... = 60"])  # it has executed in Man
        self.shell("qkrm-blocks write LIC.MODE_BLK.TARGET=Auto")
        self.expect(modes, ["... = Auto", "... = Cas"])

    def download(self, relay, text):
        """The tool closes the session that it had at the same address."""
        result = self.try_shell(f"qkrm-blocks --module={relay.address} download -", text)
        self.assertEqual(result.returncode, 0, result.stderr)
        return result.stdout

    def dying_tool(self):
        """A way to the module, and a download on it that dies after so many writes: it answers whether
        it did."""
        tool, left = None, None  # the writes that it may make

        def passes(datagram, to_module):
            nonlocal left
            if left is not None and to_module and is_write(datagram):
                left -= 1
                if left < 0:
                    tool.kill()
            return left is None or left >= 0

        def download(text, writes):
            nonlocal tool, left
            command = f"exec qkrm-blocks --module={relay.address} download - >/dev/null 2>&1"
            tool = subprocess.Popen(command, stdin=subprocess.PIPE, **self.options())
            left = writes
            tool.communicate(text + "\n")
            left = None
            return tool.returncode != 0

        relay = Relay(self, passes=passes)
        return relay, download

    def test_new_blocks_of_a_tool_that_died_begin_anew(self):
        self.start_loop()
        relay, download_and_die = self.dying_tool()
        cases = [(WITH_LAG, writes) for writes in (3, 6, 12, 20, 30)]
        for file, writes in *cases, (OTHER_INPUT, 40):
            with self.subTest(file=file, writes=writes):
                trace = Trace(self, wait=False)
                download_and_die(file, writes)
                time.sleep(1)
                if file == OTHER_INPUT:  # the old one has given up its channel
                    self.expect("qkrm-blocks read LIC.IN.STATUS", ["... = Bad..."])
                self.download(relay, file)
                self.assert_rests(trace)
                self.download(relay, LOOP)

    def test_a_motor_runs_on_when_a_latch_comes_though_a_tool_has_died_while_it_rested(self):
        """It has to count for more than a lamp without a source, which is off."""
        self.shell("qkrm-rack set 200 on")
        relay, download_and_die = self.dying_tool()
        file = MOTOR + "link START.OUT_D PUMP.CAS_IN_D\n"
        self.download(relay, file)
        self.expect("qkrm-rack get 300", ["on"])
        resting = file.replace("CHANNEL = 300", "CHANNEL = 300\n  IO_OPTS = 0x40")
        for writes in itertools.count(3):
            self.assertTrue(download_and_die(resting, writes))
            if "OOS" in self.shell("qkrm-blocks read PUMP.MODE_BLK.TARGET"):
                break
        self.download(relay, MOTOR + LATCH)
        self.expect("qkrm-blocks read PUMP.MODE_BLK.ACTUAL", ["... = Cas"])
        self.assertEqual(self.shell("qkrm-rack get 300"), "on\n")

    def test_a_formula_runs_again_though_a_tool_has_died_while_it_had_stopped_it(self):
        """With the same file, and with the one before."""
        self.shell("qkrm-rack set 200 on; qkrm-rack set 201 on")
        relay, download_and_die = self.dying_tool()
        before = MOTOR + FORMULA.format("")
        after = MOTOR + FORMULA.format("EXPRESSION_2 = DO1 = and(DO1; DI2)\n  ") + "link STOP.OUT_D GO.IN_D2\n"
        for next in before, after:
            with self.subTest(next=next):
                for writes in itertools.count(3):
                    self.download(relay, before)
                    self.expect("qkrm-rack get 300", ["on"])
                    self.assertTrue(download_and_die(after, writes))
                    if "stop" in self.shell("qkrm-blocks read GO.OP_CMD_FMTH"):
                        break
                self.download(relay, next)
                self.assertEqual(self.shell("sleep 1; qkrm-rack get 300"), "on\n")
                self.shell("qkrm-rack set 200 off")
                self.expect("qkrm-rack get 300", ["off"])
                self.shell("qkrm-rack set 200 on")

    def test_a_timer_neither_starts_nor_stops_the_motor_in_whose_link_it_comes(self):
        """Also when the tool dies before the timer has its time. What is wholly new has its delay."""
        relay, download_and_die = self.dying_tool()
        for contact, type, *writes in ("on", 3, 20, 1000), ("off", 4, 23, 1000):
            self.shell(f"qkrm-rack set 200 {contact}")
            file = MOTOR + TIMERS.format(type)
            for number in writes:
                with self.subTest(contact=contact, writes=number):
                    self.download(relay, MOTOR + "link START.OUT_D PUMP.CAS_IN_D\n")
                    self.expect("qkrm-rack get 300; qkrm-rack get 301", [contact, "off"])
                    trace = Trace(self, wait=False)
                    self.assertEqual(download_and_die(file, number), number < 1000)
                    self.download(relay, file)
                    time.sleep(3)
                    trace.stop()
                    outputs = [write.value for write in trace.writes if (write.module, write.offset) == (OUTPUTS, 0)]
                    self.assertEqual({value & 1 for value in outputs}, {contact == "on"})
                    self.assertEqual({value & 2 for value in outputs}, {0, 2})
                    self.expect("qkrm-blocks read DELAY.TIMER_SP", ["... = 2"])

    def test_a_valve_stays_where_it_is_though_the_tool_dies_behind_its_new_scale(self):
        self.start_loop()
        relay, download_and_die = self.dying_tool()
        for units, writes in enumerate((8, 9, 10, 11), 1):
            with self.subTest(writes=writes):
                file = with_valve(f"PV_SCALE = {100 / (units + 1)} 0 1349 1")
                trace = Trace(self, wait=False)
                self.assertTrue(download_and_die(file, writes))
                self.download(relay, file)
                self.assert_rests(trace)

    def test_a_factor_of_a_refused_file_moves_no_valve(self):
        """A controller's or a ratio's, though the way there is slow."""
        file = LOOP.replace("link LT.OUT LIC.IN\n", RATIO)
        self.start_loop(file)
        relay, trace = Relay(self, delay=0.005), Trace(self, wait=False)
        for old, new in ("GAIN = 1", "GAIN = 2"), ("GAIN = 0.9", "GAIN = 0.5"), ("BIAS = 0", "BIAS = 20"):
            refused = file.replace(old, new).replace("Cas+Auto", "Cas")
            result = self.try_shell(f"qkrm-blocks --module={relay.address} download -", refused)
            self.assertIn("the module goes on as before", result.stderr)
        self.assert_rests(trace)

    def test_a_setpoint_of_the_file_is_one_on_the_files_scale(self):
        """Wherever its line stands, and within the file's limits."""
        self.start_loop()
        self.shell("qkrm-blocks write LV.MODE_BLK.TARGET=Auto")
        self.expect("qkrm-blocks read LV.MODE_BLK.ACTUAL", ["... = Auto"])
        for setpoint, scale, *limit in (5, 10), (150, 200, 200), (20, 100, 90):
            with self.subTest(scale=scale):
                lines = [f"SP.VALUE = {setpoint}", f"PV_SCALE = {scale} 0 1349 1"]
                lines += [f"SP_HI_LIM = {value}" for value in limit]
                self.shell("qkrm-blocks download -", with_valve(*lines))
                self.expect("qkrm-blocks read LV.SP.VALUE", [f"... = {setpoint}"])

    def test_a_valve_has_the_last_setpoint_that_it_was_given_though_the_tool_dies(self):
        """By the file, with a new scale within which it would else keep its place, or by an operator
        while it is still out of service."""
        self.start_loop()
        self.shell("qkrm-blocks write LV.MODE_BLK.TARGET=Auto")
        self.expect("qkrm-blocks read LV.MODE_BLK.ACTUAL", ["... = Auto"])
        relay, download_and_die = self.dying_tool()
        for units, writes in enumerate(range(8, 14), 1):
            with self.subTest(writes=writes):
                scale = f"PV_SCALE = {100 / (units + 1)} 0 1349 1"
                file = with_valve(scale, f"SP.VALUE = {units}")
                self.assertTrue(download_and_die(file, writes))
                self.download(relay, file)
                self.expect("qkrm-blocks read LV.SP.VALUE", [f"... = {units}"])

        before, after = with_valve("IO_OPTS = 0"), with_valve("IO_OPTS = 0x40")
        for writes in 8, 9:
            with self.subTest(operator=writes):
                self.download(relay, before)
                self.assertTrue(download_and_die(after, writes))
                self.shell(f"qkrm-blocks write LV.SP.VALUE={writes}")
                self.download(relay, after)
                self.expect("qkrm-blocks read LV.SP.VALUE", [f"... = {writes}"])

    def test_a_setpoint_of_the_file_is_no_order_for_a_valve_that_follows_its_controller(self):
        """Out of service for another line, it would take it, also where the tool dies then."""
        self.start_loop()
        relay, download_and_die = self.dying_tool()
        for writes in 8, 9, 10, 11, 12, 99:
            with self.subTest(writes=writes):
                file = with_valve(f"IO_OPTS = {0x40 * (1 - writes % 2)}", f"SP.VALUE = {writes}")
                trace = Trace(self, wait=False)
                self.assertEqual(download_and_die(file, writes), writes < 99)
                self.download(relay, file)
                self.assert_rests(trace)

    def test_another_host_gets_in_when_one_has_died(self):
        self.start_loop()
        _, download_and_die = self.dying_tool()
        download_and_die(WITH_LAG, 14)
        self.shell("qkrm-blocks download -", WITH_LAG)

    def test_a_repeated_download_announces_itself_anew(self):
        """The module ends an announcement after two minutes. That of the tool that died is as old as
        that is ago."""
        self.start_loop()
        self.shell("qkrm-blocks write 1200.RES_STATUS=2")
        status = int(self.shell("qkrm-blocks read 1200.RES_STATUS").split()[2], 16)
        self.assertTrue(status & 2)  # a busy machine may have set others
        written = []

        def passes(datagram, to_module):
            if to_module and is_write(datagram):
                written.append(datagram[12:16])
            return True

        self.download(Relay(self, passes=passes), WITH_LAG)
        self.assertIn(RES_STATUS, written[:2])  # behind the signature
        self.assertEqual(written.count(RES_STATUS), 2)

    def test_a_download_leaves_what_another_host_has_made_meanwhile(self):
        """The module restarts, and the other one gets in first: while all could be taken back, and
        when nothing could any more."""
        self.start_loop()
        other = LOOP.replace("GAIN = 1", "GAIN = 64").replace("block LV", "block NEW PID\nblock LV")
        for service in RES_STATUS, SCHEDULE_ACTIVATION:
            with self.subTest(service):
                self.shell("qkrm-blocks download -", LOOP)
                is_due = True

                def passes(datagram, to_module):
                    nonlocal is_due
                    is_meant = to_module and is_write(datagram) and datagram[12:16] == service
                    if not (is_due and is_meant):
                        return True
                    is_due = False
                    self.module.power_off()
                    self.module.power_on()
                    self.shell("qkrm-blocks download -", other)
                    return False

                command = f"qkrm-blocks --module={Relay(self, passes=passes).address} download -"
                result = self.try_shell(command, WITH_LAG.replace("GAIN = 1", "GAIN = 2"))
                self.assertEqual(result.returncode, 2, result.stderr)
                self.assertIn("another host has configured the module meanwhile", result.stderr)
                said = self.shell("qkrm-blocks download -", other)
                self.assertRegex(said, r"\AModule .*\n\Z")  # no change

    def test_a_download_names_what_it_cannot_read(self):
        """Another host deletes the valve's block meanwhile."""
        self.start_loop()
        delete = "qkrm-blocks write LV.MODE_BLK.TARGET=OOS fb:1100=02800201F00001"
        is_due = True

        def passes(datagram, to_module):
            nonlocal is_due
            if is_due and to_module and datagram[12:16] == FIRST_LINK:  # it knows the blocks by then
                is_due = False
                self.shell(delete)
            return True

        command = f"qkrm-blocks --module={Relay(self, passes=passes).address} download -"
        result = self.try_shell(command, WITH_LAG)
        self.assertRegex(result.stderr, r"LV\.\w+: the module refuses it")

    def test_a_download_tells_when_the_module_returns_to_its_defaults(self):
        """Another host orders that when the blocks are made."""
        self.start_loop()
        self.seen = []
        host = Host(self, self.module).connect(BLOCK_VFD)
        is_due = True

        def passes(datagram, to_module):
            nonlocal is_due
            is_meant = to_module and is_write(datagram) and datagram[12:16] == SCHEDULE_ACTIVATION
            if is_due and is_meant:
                is_due = False
                host.write(RESTART, b"\3").accepted()
            return True

        relay = Relay(self, passes=passes)
        result = self.try_shell(f"qkrm-blocks --module={relay.address} download -", WITH_LAG)
        self.assertEqual(result.returncode, 2, result.stderr)
        self.assertIn("has returned to its defaults meanwhile", result.stderr)
        self.download(relay, WITH_LAG)
        self.expect("qkrm-blocks read LV.CHANNEL LAG.LAG_TIME", ["... = 100", "... = 20"])

    def test_the_file_before_comes_back_wherever_a_download_has_died(self):
        """With what an operator had changed of it."""
        file = """
            device PLANT 1
            macrocycle 100
            block RACK HC
              IO_TYPE_R0 = 8AI
              MODE_BLK.TARGET = Auto
            block LT AI at 0
              CHANNEL = 1
              MODE_BLK.TARGET = Auto
            block FT AI at 5
              CHANNEL = 2
              MODE_BLK.TARGET = Auto
            block LIC PID at 10
              GAIN = 1
              RESET = 5
              BAL_TIME = 4
              RATE = 6
              ALERT_KEY = 3
              SP.VALUE = 60
              MODE_BLK.TARGET = Auto"""
        relay, download_and_die = self.dying_tool()
        self.download(relay, file)
        self.shell("qkrm-blocks write LIC.RESET=7 LIC.RATE=8 FT.MODE_BLK.TARGET=OOS")
        writes = 0
        other = file.replace("GAIN = 1", "GAIN = 3").replace("T AI", "T EAI")
        while download_and_die(other, writes):
            self.download(relay, file)
            names = "LIC.GAIN LIC.RESET LIC.RATE LT.CHANNEL FT.CHANNEL"
            values = re.findall("= (.*)", self.shell(f"qkrm-blocks read {names}"))
            self.assertEqual(values, ["1", "7", "8", "1", "2"], f"{writes} writes")
            writes += 1
        self.assertGreater(writes, 5)

    def test_a_block_of_another_type_keeps_its_settings_wherever_a_download_has_died(self):
        """Nothing follows it. The same file comes next."""
        file = """
            device PLANT 1
            macrocycle 100
            block LIC PID at 10
              GAIN = 1
              MODE_BLK.TARGET = Auto"""
        relay, download_and_die = self.dying_tool()
        for writes in itertools.count(0, 3):
            self.download(relay, file)
            self.shell("qkrm-blocks write LIC.GAIN=3 LIC.RATE=8 LIC.PV_FTIME=2 LIC.SP.VALUE=33")
            has_died = download_and_die(file.replace("PID", "EPID"), writes)
            self.download(relay, file.replace("PID", "EPID"))
            names = "LIC.GAIN LIC.RATE LIC.PV_FTIME LIC.SP.VALUE"
            values = re.findall("= (.*)", self.shell(f"qkrm-blocks read {names}"))
            self.assertEqual(values, ["3", "8", "2", "33"], f"{writes} writes")
            if not has_died:
                break
        self.assertGreater(writes, 15)

    def test_another_module_takes_no_pump_for_another_wherever_a_download_has_died(self):
        """It exchanges a pump that runs and one that stands. A latch in the other module tells whether
        that one has ever seemed to run."""
        control = f"qkrm-blocks --module={self.second_module().address}"
        before, after = published_pumps(RUNS=300, STANDS=301), published_pumps(RUNS=301, STANDS=300)
        watch = "device CONTROL 2\nmacrocycle 100\nblock SEEN FFET at 0\n RESET_IN = Good 0\n MODE_BLK.TARGET = Auto\n"
        watch += "subscribe SEEN.SET_IN FIELD/STANDS.OUT_D stale 9\n"
        self.shell("qkrm-rack set 200 on")
        relay, download_and_die = self.dying_tool()
        self.download(relay, before)
        self.shell(f"{control} download -", watch)
        writes, has_died = 0, True
        while has_died:
            has_died = download_and_die(after, writes)
            for file in (after, before) if writes % 8 == 0 else (before,):
                self.download(relay, file)
                time.sleep(1)
                self.shell(f"{control} download -", watch)
                self.expect(f"{control} read SEEN.SET_IN", ["... = Good... 0"])
                seen = self.shell(f"{control} read SEEN.OUT_D.VALUE")
                self.assertEqual(seen, "SEEN.OUT_D.VALUE = 0\n", f"{writes} writes")
            writes += 4
        self.assertGreater(writes, 12)

    def test_all_blocks_stand_still_only_for_the_option_of_one(self):
        """Each message may take 10 ms. They run on when another value changes."""
        self.start_loop(LOOP.replace("link", OTHERS + "link", 1))
        activations, count = [], 0

        def passes(datagram, to_module):
            nonlocal count
            count += to_module
            if to_module and datagram[2:4] == struct.pack(">H", WRITE):
                if datagram[12:16] == SCHEDULE_ACTIVATION:
                    activations.append((int.from_bytes(datagram[16:20], "big"), count))
            return True

        changed = LOOP.replace("GAIN = 1", "GAIN = 1\n  CONTROL_OPTS = 0x20").replace("link", OTHERS + "link", 1)
        trace = Trace(self, wait=False)
        relay = Relay(self, passes=passes)
        self.download(relay, changed)
        self.assert_rests(trace)
        self.download(relay, changed.replace("GAIN = 1", "GAIN = 2"))
        (stop, before), (run, behind) = activations
        self.assertEqual((stop, run > 0), (0, True))
        self.assertLess(behind - before, 40)

    def test_all_blocks_run_though_the_network_doubles_messages(self):
        """The schedule of so many comes in several segments. Two requests count each time: an Open
        Session closes the one before, and an order makes another block."""

        def passes(datagram, to_module):
            is_open = int.from_bytes(datagram[2:4], "big") == OPEN_SESSION
            is_order = is_write(datagram) and datagram[12:16] == MAKE_BLOCK
            return 1 if to_module and (is_open or is_order) else 2

        self.download(Relay(self, passes=passes), LOOP.replace("link", OTHERS + "link", 1))
        tags = re.findall("block (.*?) ", LOOP + OTHERS)
        modes = "qkrm-blocks read " + " ".join(f"{tag}.MODE_BLK.ACTUAL" for tag in tags)
        wait_for(lambda: "OOS" not in self.shell(modes), "all blocks to run")

    def test_a_new_block_works_though_an_answer_is_lost_on_its_way(self):
        """It takes its first value in Man."""
        self.start_loop()
        silent_until = None

        def passes(datagram, to_module):
            nonlocal silent_until
            if to_module and is_write(datagram) and mode_in(datagram) == MAN and not silent_until:
                silent_until = time.monotonic() + 11
                return True
            return not silent_until or time.monotonic() > silent_until

        trace = Trace(self, wait=False)
        said = self.download(Relay(self, passes=passes), WITH_LAG)
        self.assertIn("the module is silent", said)
        self.assert_rests(trace)
        self.expect("qkrm-blocks read LAG.MODE_BLK.TARGET LV.MODE_BLK.ACTUAL", ["... = Auto", "... = Cas"])

    def test_a_refused_file_leaves_each_block_in_its_mode(self):
        """Two inputs exchange their points out of service, before a mode is refused."""
        second = "block FT AI at 10\n  CHANNEL = 2\n  MODE_BLK.TARGET = Auto\nblock LIC"
        loop = LOOP.replace("block LIC", second)
        self.start_loop(loop)
        tags = "LT", "FT", "LIC", "LV"
        values = "qkrm-blocks read LT.CHANNEL FT.CHANNEL LIC.CONTROL_OPTS "
        values += " ".join(f"{tag}.MODE_BLK.TARGET" for tag in tags)
        before = self.shell(values)
        points = {"= 1\n": "= 2\n", "= 2\n": "= 1\n"}
        other = re.sub(r"(?<=CHANNEL )= [12]\n", lambda found: points[found[0]], loop)
        for slip in ("SP.VALUE = 70\n  MODE_BLK.TARGET = Auto", "CONTROL_OPTS = 1\n  MODE_BLK.TARGET = Cas"), ("Cas+Auto", "Cas"):
            with self.subTest(slip):
                trace = Trace(self, wait=False)
                result = self.try_shell("qkrm-blocks download -", other.replace(*slip))
                self.assertIn("write it as Cas+Auto (error 8/1); the module goes on as before", result.stderr)
                self.assertEqual(self.shell(values), before)
                self.assert_rests(trace)

    def test_a_refused_file_leaves_a_limit_that_lies_outside_the_scale_of_today(self):
        """The block would not take it back."""
        self.start_loop()
        file = LOOP.replace("GAIN = 1", "OUT_SCALE = 10 0 1342 1\n  GAIN = 1")
        self.shell("qkrm-blocks download -", file)
        trace = Trace(self, wait=False)
        for scale, limit in (10, 8), (20, 15):
            with self.subTest(scale=scale):
                other = file.replace("SCALE = 10", f"SCALE = {scale}")
                other = other.replace("GAIN = 1", f"OUT_HI_LIM = {limit}\n  RESET = -5")
                result = self.try_shell("qkrm-blocks download -", other)
                self.assertIn("the module goes on as before", result.stderr)
                self.expect("qkrm-blocks read LIC.OUT_HI_LIM", ["... = 100"])
        self.assert_rests(trace)
        self.shell("qkrm-blocks download -", other.replace("-5", "5"))
        self.expect("qkrm-blocks read LIC.OUT_HI_LIM", ["... = 15"])

    def test_an_input_is_back_in_service_though_a_message_is_lost(self):
        """The file has another module in its slot. The fourth write of its channel gives it back out
        of service: this one is refused in Auto first, as the file's own has been."""
        self.start_loop()
        times = 0

        def passes(datagram, to_module):
            nonlocal times
            is_channel = to_module and is_write(datagram) and datagram[16:-4] == CHANNEL_OF_INPUT
            times += is_channel
            return not (is_channel and times == 4)

        relay = Relay(self, passes=passes)
        command = f"qkrm-blocks --module={relay.address} download -"
        result = self.try_shell(command, LOOP.replace("8AI", "16DI"))
        self.assertIn("the module is silent", result.stdout)
        self.assertIn("the module goes on as before", result.stderr)
        self.expect("qkrm-blocks read LT.MODE_BLK.ACTUAL LT.CHANNEL", ["... = Auto", "... = 1"])

    def test_locked_blocks_keep_what_the_file_does_not_name(self):
        """A block less, and another source for a valve, are the last steps of a download."""
        self.start_loop()
        self.shell("qkrm-blocks download -", WITH_LAG)
        self.shell("qkrm-blocks write 1200.FEATURE_SEL=8")  # the lock
        self.shell("qkrm-blocks write 1200.WRITE_LOCK=2")
        for file in LOOP, WITH_LAG[: WITH_LAG.index("block LV")]:
            result = self.try_shell("qkrm-blocks download -", file)
            self.assertIn("writing is locked", result.stderr)
            self.assertIn("the module goes on as before", result.stderr)
        self.shell("qkrm-blocks read LAG.OUT LV.OUT")

    def test_only_a_controller_that_had_to_wait_gets_its_setpoint_back(self):
        """Its options let the setpoint follow the measured value in all other modes."""
        self.start_loop()
        setpoint = "qkrm-blocks read LIC.SP.VALUE"
        loop = LOOP.replace("GAIN = 1", "GAIN = 0\n  CONTROL_OPTS = 0x0A")
        self.shell("qkrm-blocks download -", loop)
        self.expect(setpoint, ["... = 70"])
        loop = loop.replace("0x0A", "0x0B").replace("SP.VALUE = 70", "SP.VALUE = 65")
        self.shell("qkrm-blocks download -", loop)
        self.expect(setpoint, ["... = 65"])
        self.shell("qkrm-blocks write LIC.SP.VALUE=70")
        self.expect(setpoint, ["... = 70"])
        with_lag = loop.replace("link LIC.OUT LV.CAS_IN\n", LAG)
        self.shell("qkrm-blocks download -", with_lag)
        self.expect(setpoint, ["... = 70"])

        unlinked = "block NEW AI at 150\n  PV_FTIME = 1\n  MODE_BLK.TARGET = Auto\n"
        self.shell("qkrm-blocks write LIC.SP_RATE_UP=5 LIC.SP.VALUE=90")  # in 4 s
        self.shell("qkrm-blocks download -", with_lag + unlinked)
        self.expect(setpoint, ["... = 90"])

        def passes(datagram, to_module):
            if datagram[2:4] == struct.pack(">H", WRITE) and datagram[12:16] == SCHEDULE_ACTIVATION:
                self.shell("qkrm-blocks write LIC.SP.VALUE=45")
            return True

        self.download(Relay(self, passes=passes), with_lag)
        self.expect(setpoint, ["... = 45"])

    def test_a_second_valve_moves_neither(self):
        """The one that there was is at 60 %, where a splitter leaves the other one closed."""
        self.start_loop()
        trace = Trace(self, wait=False)
        file = LOOP[: LOOP.index("link LV")] + SPLIT
        self.shell("qkrm-blocks download -", file)
        modes = "qkrm-blocks read LV.MODE_BLK.ACTUAL SECOND.MODE_BLK.ACTUAL LIC.MODE_BLK.ACTUAL"
        self.expect(modes, ["... = Cas", "... = Cas", "... = Auto"])
        self.assert_rests(trace)

        def passes(datagram, to_module):
            if to_module and is_write(datagram) and mode_in(datagram) == CAS_AND_AUTO:
                time.sleep(1)  # meanwhile the block that has returned before begins
            return True

        lags = [("LIC.OUT", "SPLIT.CAS_IN", 80), ("SPLIT.OUT_1", "LV.CAS_IN", 100)]
        for i, (output, input, start) in enumerate(lags):
            lag = f"block LAG{i} SLLAG at {start}\n  LAG_TIME = 0.1\n  MODE_BLK.TARGET = Auto\n"
            lag += f"link {output} LAG{i}.IN\nlink LAG{i}.OUT {input}\n"
            file = file.replace(f"link {output} {input}\n", lag)
        trace = Trace(self, wait=False)
        self.download(Relay(self, passes=passes), file)
        self.expect(modes, ["... = Cas", "... = Cas", "... = Auto"])
        self.assert_rests(trace)

    def test_a_full_module_loses_nothing(self):
        """The notes about so many lines have no room beside the links."""
        lists = self.shell("qkrm-blocks blocks PID")
        described = "".join(f"  {name} = {value}\n" for name, value in DESCRIBED.items())
        self.assertLessEqual(DESCRIBED.keys(), set(re.findall(r"(?m)^ *\d+ (\w+)", lists)))
        others = "".join(f"block OTHER{i} PID\n{described}" for i in range(70))
        file = LOOP.replace("macrocycle 200\n", "macrocycle 200\n" + others)
        self.start_loop(file)
        self.shell("qkrm-blocks write LIC.SP.VALUE=45 OTHER69.GAIN=2")
        trace = Trace(self, wait=False)
        said = self.shell("qkrm-blocks download -", file.replace("link LIC.OUT LV.CAS_IN\n", LAG))
        self.assertIn("OTHER69.GAIN stays 2, the file has 1\n", said)
        self.assertIn("LIC.SP.VALUE stays 45, the file has 70\n", said)
        self.expect("qkrm-blocks read LV.MODE_BLK.ACTUAL LIC.MODE_BLK.ACTUAL", ["... = Cas", "... = Auto"])
        trace.stop()

    def test_a_block_of_another_type_keeps_its_values_in_a_full_module(self):
        """It has a place beside the old one only when another block goes."""
        others = "".join(f"block OTHER{i} PID\n" for i in range(93))
        file = LOOP.replace("link", others + "link", 1)
        self.start_loop(file)
        self.shell("qkrm-blocks write LIC.BAL_TIME=4 LIC.SP_HI_LIM=95")
        trace = Trace(self, wait=False)
        file = file.replace("LIC PID", "LIC EPID")
        result = self.try_shell("qkrm-blocks download -", file)
        self.assertEqual(result.returncode, 1)
        self.assertRegex(result.stderr, "leave out a block first.*; the module goes on as before")
        self.shell("qkrm-blocks download -", file.replace("block OTHER0 PID\n", ""))
        self.expect("qkrm-blocks read LIC.BAL_TIME LIC.SP_HI_LIM", ["... = 4", "... = 95"])
        self.assert_rests(trace)


class LongDownloads(ExampleTest):
    settings = {"time": 5}

    def test_the_module_knows_of_a_download_until_its_end(self):
        """It ends an announcement by itself after two minutes."""
        states, pauses = [], 54

        def passes(datagram, to_module):
            nonlocal pauses
            if to_module and is_write(datagram) and datagram[12:16] == RES_STATUS:
                status = host.read(int.from_bytes(RES_STATUS, "big")).accepted()
                states.append(status[0] & ANNOUNCED)  # a busy machine may have set others
            elif to_module and states and pauses > 0:
                time.sleep(0.5)
                pauses -= 1
            return True

        self.shell("qkrm-blocks download -", "device TANK 7\nmacrocycle 200\n")
        self.seen = []
        host = Host(self, self.module).connect(BLOCK_VFD)
        relay = Relay(self, passes=passes)
        result = self.try_shell(f"qkrm-blocks --module={relay.address} download -", LOOP)
        self.assertEqual(result.returncode, 0, result.stderr)
        self.assertEqual((states[0], set(states[1:])), (0, {ANNOUNCED}))


if __name__ == "__main__":
    unittest.main()
