"""A controller whose setpoint follows the measured value in all modes but Auto: it keeps the one of
its operator or file, however a download that takes it out of Auto goes on or ends."""

import signal
import subprocess
import time
import unittest

import test_broken_downloads as broken
from examples import ExampleTest
from plant import Trace
from relay import Relay, is_write, mode_in

LOOP = broken.LOOP.replace("GAIN = 1", "GAIN = 1\n  CONTROL_OPTS = 0x0A")
WITH_LAG = LOOP.replace("link LIC.OUT LV.CAS_IN\n", broken.LAG)
OTHER_OPTION = LOOP.replace("0x0A", "0x0B")
OTHER_TYPE = WITH_LAG.replace("LIC PID", "LIC EPID")
REFUSED = broken.with_valve("IO_OPTS = 0x10", file=LOOP).replace("Cas+Auto", "Cas")
OPTION_REFUSED = OTHER_OPTION.replace("MODE_BLK.TARGET = Auto\nblock LV", "MODE_BLK.TARGET = Cas\nblock LV")
IN_AUTO = "SP.VALUE = 70\n  MODE_BLK.TARGET = Auto"  # the controller
STATE = "qkrm-blocks read LIC.SP.VALUE LIC.MODE_BLK.ACTUAL LV.MODE_BLK.ACTUAL"
MODE, SETPOINT, RESET = ((2100 + i).to_bytes(4, "big") for i in (5, 8, 24))  # in the sixth slot
AUTO, CAS, MAN_AND_CAS = b"\x10", b"\x20", b"\x28"


class BlockSetpoints(ExampleTest):
    start_loop = broken.BrokenDownloads.start_loop
    assert_rests = broken.BrokenDownloads.assert_rests
    download = broken.BrokenDownloads.download
    dying_tool = broken.BrokenDownloads.dying_tool

    def set_point(self, value=70):
        self.shell(f"qkrm-blocks write LIC.SP.VALUE={value}")
        self.assert_goes_on(value)

    def assert_goes_on(self, setpoint=70):
        self.expect(STATE, [f"... = {setpoint}", "... = Auto", "... = Cas"])

    def test_a_new_controller_begins_with_that_of_the_file(self):
        """The rack has no values before the download has ended."""
        self.shell("qkrm-rack set 1 50%")
        self.shell("qkrm-blocks download -", LOOP)
        self.assert_goes_on()

    def test_what_leaves_man_has_that_of_the_file(self):
        """It follows the measured value there, and a controller until its valve follows it."""
        self.shell("qkrm-rack set 1 50%")
        relay, download_and_die = self.dying_tool()
        for controller, valve, writes in ("Man", "Cas+Auto", 6), ("Man", "Auto", 9), ("OOS", "Cas+Auto", 99):
            with self.subTest(controller=controller, valve=valve, writes=writes):
                before = IN_AUTO.replace("70", "40").replace("Auto", controller)
                self.download(relay, LOOP.replace("Cas+Auto", valve).replace(IN_AUTO, before))
                for setpoint in "70", "40":
                    refused = REFUSED.replace("70", setpoint)
                    self.assertEqual(self.try_shell("qkrm-blocks download -", refused).returncode, 1)
                    self.expect("qkrm-blocks read LIC.MODE_BLK.TARGET", [f"... = {controller}"])
                self.assertEqual(download_and_die(LOOP, writes), writes < 99)
                time.sleep(0.5)  # until it has executed
                self.download(relay, LOOP)
                self.assert_goes_on()

        relay.delay = 0.005
        for mode, setpoint in ("Man", 40), ("Auto", 70):  # the valve stands at the other end
            lines = "IO_OPTS = 0x02", f"SP.VALUE = {setpoint}"
            self.download(relay, broken.with_valve(*lines).replace("Cas+Auto", mode))
            self.expect("qkrm-blocks read LV.MODE_BLK.ACTUAL", [f"... = {mode}"])
        self.expect("qkrm-blocks read LV.SP.VALUE", ["... = 70"])

    def test_a_controller_that_goes_to_cas_has_the_files_constant_there(self):
        """And not the one before, though it executes as soon as it has the mode."""
        self.start_loop(LOOP)
        self.set_point()
        self.shell("qkrm-blocks write LIC.CAS_IN.STATUS=Good LIC.CAS_IN.VALUE=50")
        time.sleep(1)  # until the valve has followed
        is_answer = False

        def passes(datagram, to_module):
            """The answer to the mode is late."""
            nonlocal is_answer
            time.sleep(0.5 * is_answer)
            is_answer = to_module and is_write(datagram) and datagram[12:16] == MODE
            return True

        trace = Trace(self, wait=False)
        in_cas = IN_AUTO.replace("Auto", "Cas+Auto") + "\n  CAS_IN = Good 70"
        self.download(Relay(self, passes=passes), LOOP.replace(IN_AUTO, in_cas))
        self.expect(STATE, ["... = 70", "... = Cas", "... = Cas"])
        self.assert_rests(trace)

    def test_it_outlives_a_refused_file_and_a_tool_that_dies(self):
        self.start_loop(LOOP)
        self.set_point()
        other_type = REFUSED.replace("LIC PID", "LIC EPID")
        bypassed = REFUSED.replace("0x0A", "0x0B\n  BYPASS = 2")
        without_link = REFUSED.replace("link LV.BKCAL_OUT LIC.BKCAL_IN\n", "")
        for file in REFUSED, other_type, bypassed, without_link:
            with self.subTest(file=file):
                result = self.try_shell("qkrm-blocks download -", file)
                self.assertIn("the module goes on as before", result.stderr)
                self.assert_goes_on()

        relay, download_and_die = self.dying_tool()
        cases = [
            (WITH_LAG, None, WITH_LAG),
            (OTHER_OPTION, None, OTHER_OPTION),
            (WITH_LAG, None, OTHER_OPTION),
            (WITH_LAG, REFUSED, WITH_LAG),
            (WITH_LAG, OPTION_REFUSED, WITH_LAG),
            (OTHER_TYPE, None, OTHER_TYPE),
            (OTHER_TYPE, None, LOOP),
        ]
        for torn, refused, file in cases:
            for writes in (28, 34) if torn == OTHER_TYPE else (9, 14, 19):
                with self.subTest(torn=torn, refused=refused, file=file, writes=writes):
                    download_and_die(torn, writes)
                    time.sleep(1)
                    if refused:
                        command = f"qkrm-blocks --module={relay.address} download -"
                        self.assertIn("goes on as before", self.try_shell(command, refused).stderr)
                    self.download(relay, file)
                    self.assert_goes_on()
                    self.download(relay, LOOP)
                    self.assert_goes_on()

    def test_a_new_controller_keeps_it_though_its_place_is_scheduled_already(self):
        """By the download that was broken off. The next one is slow."""
        self.start_loop(LOOP)
        self.set_point()
        relay, download_and_die = self.dying_tool()
        download_and_die(OTHER_TYPE, 34)
        relay.delay = 0.02
        self.download(relay, OTHER_TYPE)
        self.assert_goes_on()

    def test_an_operator_changes_it_as_soon_as_the_controller_is_back(self):
        self.start_loop(LOOP)
        self.set_point()
        waits = returns = is_changed = False

        def passes(datagram, to_module):
            nonlocal waits, returns, is_changed
            if to_module and is_write(datagram):
                returns |= waits and mode_in(datagram) == AUTO
                waits |= mode_in(datagram) == broken.CAS_AND_AUTO
            elif to_module and returns and not is_changed and datagram[12:16] != SETPOINT:
                is_changed = True
                self.expect("qkrm-blocks read LIC.MODE_BLK.ACTUAL", ["... = Auto"])
                self.shell("qkrm-blocks write LIC.SP.VALUE=45")
            return True

        self.download(Relay(self, passes=passes), WITH_LAG)
        self.assertTrue(is_changed)
        self.assert_goes_on(45)

    def test_an_operator_changes_it_before_old_blocks_are_removed(self):
        """That may take long. The last schedule is the one without them."""
        self.start_loop(LOOP)
        self.shell("qkrm-blocks download -", WITH_LAG)
        self.set_point()
        activations = 0

        def passes(datagram, to_module):
            nonlocal activations
            if to_module and is_write(datagram) and datagram[12:16] == broken.SCHEDULE_ACTIVATION:
                activations += 1
                if activations == 2:
                    self.shell("qkrm-blocks write LIC.SP.VALUE=45")
            return True

        self.download(Relay(self, passes=passes), LOOP)
        self.assertEqual(activations, 2)
        self.assert_goes_on(45)

    def test_no_valve_moves_though_the_controller_executes_between_two_writes(self):
        """Its setpoint is the measured value again when Auto comes so late, once or always."""
        self.start_loop(LOOP)
        self.set_point()
        time.sleep(1)  # until the valve has followed
        waits, times, is_late = False, 0, False

        def passes(datagram, to_module):
            nonlocal waits, times, is_late
            if to_module and is_write(datagram):
                is_return = waits and datagram[12:16] == MODE and mode_in(datagram) == AUTO
                waits |= mode_in(datagram) == MAN_AND_CAS
                if (is_return and times > 0) or is_late:
                    time.sleep(0.5)
                times -= is_return
                is_late = is_return and times >= 0  # also the write behind it
            return True

        relay = Relay(self, passes=passes)
        for file, late, setpoint in (WITH_LAG, 1, "70"), (LOOP, 9, "49.9..."):
            with self.subTest(late=late):
                waits, times, trace = False, late, Trace(self, wait=False)
                said = self.download(relay, file)
                self.assertEqual("LIC begins at the measured value" in said, late > 1)
                self.assert_goes_on(setpoint)
                self.assert_rests(trace)

    def test_an_operator_takes_the_controller_while_it_waits(self):
        """For its valve, or as it has lost its setpoint on its return: Auto came too late."""
        self.start_loop(LOOP)
        for file, time_to_take in (WITH_LAG, 1), (LOOP, 2):
            with self.subTest(time_to_take=time_to_take):
                self.set_point()
                times, is_taken = 0, False

                def passes(datagram, to_module):
                    nonlocal times, is_taken
                    if to_module and times == time_to_take and not is_taken:
                        is_taken = True
                        self.shell("qkrm-blocks write LIC.MODE_BLK.TARGET=Man")
                    if to_module and is_write(datagram) and datagram[12:16] == MODE:
                        times += mode_in(datagram) == MAN_AND_CAS
                        if mode_in(datagram) == AUTO:
                            time.sleep(0.5)
                    return True

                self.download(Relay(self, passes=passes), file)
                self.assertTrue(is_taken)
                modes = "qkrm-blocks read LIC.MODE_BLK.TARGET LV.MODE_BLK.ACTUAL"
                self.expect(modes, ["... = Man", "... = Cas"])
                self.shell("qkrm-blocks write LIC.MODE_BLK.TARGET=Auto")
                self.expect("qkrm-blocks read LIC.MODE_BLK.ACTUAL", ["... = Auto"])

    def test_it_outlives_a_refused_file_that_wants_its_valve_for_another_channel(self):
        """The valve has given up its channel by then, and the file has another block in its place."""
        second = "block SECOND AO at 140\n  CHANNEL = 101\n  MODE_BLK.TARGET = Cas+Auto\n"
        file = LOOP.replace("link", second + "link", 1)
        self.start_loop(file)
        self.set_point()
        result = self.try_shell("qkrm-blocks download -", file.replace("CHANNEL = 100", "CHANNEL = 101"))
        self.assertIn("the module goes on as before", result.stderr)
        self.assert_goes_on()

    def test_a_controller_that_may_not_be_in_man_is_named(self):
        self.start_loop(LOOP)
        self.set_point()
        self.shell("qkrm-blocks write LIC.MODE_BLK.PERMITTED=OOS+Auto")
        said = self.shell("qkrm-blocks download -", WITH_LAG)
        self.assertIn("LIC may not wait in Man: its setpoint follows the measured value", said)

    def test_no_download_waits_for_a_controller_that_loses_its_valve(self):
        """It stays in IMan, and would never begin."""
        self.start_loop(LOOP)
        file = WITH_LAG.replace("link LV.BKCAL_OUT LIC.BKCAL_IN\n", "")
        said = self.shell("qkrm-blocks download -", file)
        self.assertIn("LIC.BKCAL_IN loses its source", said)
        self.assertNotIn("cannot begin", said)

    def test_no_valve_sees_its_controller_out_of_service(self):
        """It would go to its fault state. Blocks that stop complete the macrocycle."""
        file = broken.with_valve("IO_OPTS = 0x40")
        file = file.replace("at 60", "at 160").replace("at 130", "at 180")
        self.start_loop(file)
        relay, trace = Relay(self, delay=0.01), Trace(self, wait=False)
        for options in 1, 2, 1, 2:
            self.download(relay, file.replace("GAIN", f"CONTROL_OPTS = {options}\n  GAIN"))
        self.assert_rests(trace)

    def test_what_another_host_has_written_outlives_a_silence(self):
        self.start_loop()
        silent_until = None

        def passes(datagram, to_module):
            """The module refuses the valve's mode, and falls silent while all is taken back."""
            nonlocal silent_until
            if to_module and is_write(datagram) and mode_in(datagram) == CAS:
                self.shell("qkrm-blocks write LIC.RESET=77")
                silent_until = 0
            elif silent_until == 0 and to_module and datagram[12:16] == RESET:
                silent_until = time.monotonic() + 11
            return not silent_until or time.monotonic() > silent_until

        relay = Relay(self, passes=passes)
        changed = broken.LOOP.replace("GAIN = 1", "GAIN = 2").replace("Cas+Auto", "Cas")
        result = self.try_shell(f"qkrm-blocks --module={relay.address} download -", changed)
        self.assertIn("the module is silent", result.stdout)
        self.assertIn("the module goes on as before", result.stderr)
        self.expect("qkrm-blocks read LIC.GAIN LIC.RESET", ["... = 1", "... = 77"])

    def test_of_a_module_that_stays_silent_nothing_is_claimed(self):
        self.start_loop()
        tool, is_dead = None, False

        def passes(datagram, to_module):
            nonlocal is_dead
            if is_write(datagram) and datagram[12:16] == broken.SCHEDULE_ACTIVATION:
                is_dead = True
                tool.send_signal(signal.SIGINT)  # it would wait for longer
            return not is_dead

        relay = Relay(self, passes=passes)
        command = f"qkrm-blocks --module={relay.address} download - 2>&1 <<END\n{broken.WITH_LAG}END"
        tool = self.background(command, subprocess.PIPE)
        self.addCleanup(tool.stdout.close)
        self.assertIn("the blocks may stand still", tool.stdout.read())
        self.assertEqual(tool.wait(), 2)


if __name__ == "__main__":
    unittest.main()
