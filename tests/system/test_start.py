"""Power on, power loss and restarts: what is kept, what is told, what is refused."""

import os
import pathlib
import pty
import random
import re
import signal
import socket
import subprocess
import time
import unittest
import unittest.mock

from module import PATIENCE, PROGRAM, RUNNING, Console, ModuleTest, wait_for


def memory_in(file):
    """Behind it lies the journal, to which a start adds."""
    size = int.from_bytes(file[16:24], "little")
    return file[4096 : 4096 + size]


class Start(ModuleTest):
    def test_second_start_is_warm_and_keeps_the_set_up(self):
        self.assertIn("cold start", self.module.power_on())
        with self.module.console() as console:
            console.command("net a 10.1.2.3 255.255.0.0")
        self.module.power_off()
        said = self.module.power_on()
        self.assertIn("warm start", said)
        self.assertIn(self.module.state, said)
        with self.module.console() as console:
            self.assertIn("Interface A: address 10.1.2.3", console.command("net"))
            self.assertIn("Restarts: 2", console.command("traceback"))

    def test_interrupt_ends_the_program(self):
        self.module.power_on()
        self.module.process.send_signal(signal.SIGINT)
        self.assertEqual(self.module.process.wait(PATIENCE), 0)

    def test_reset_command_restarts_over_the_kept_memory(self):
        self.module.power_on()
        with self.module.console() as console:
            console.type("reset")
            self.assertIn("restarts", console.closed())
        self.assertIn("warm start", self.module.said(RUNNING, times=2))
        with self.module.console() as console:
            self.assertRegex(console.command("traceback"), r"30 .* RST REQ\n.* POWER ON\n")

    def test_module_goes_on_when_nobody_reads_what_it_says(self):
        self.module.process = subprocess.Popen(
            [PROGRAM],
            env=self.module.environment(),
            stdout=subprocess.PIPE,
            text=True,
            process_group=0,
        )
        with self.module.process.stdout as output:
            while RUNNING not in output.readline():
                pass
        self.module.process.send_signal(signal.SIGTSTP)  # Ctrl-Z
        with self.module.console() as console:
            console.type("reset")
            console.closed()

        def reached():
            try:
                return self.module.console()
            except (ConnectionError, AssertionError):  # the old one, which ends
                return None

        wait_for(reached, "the console after the restart").socket.close()

    def test_factory_start_erases_all_but_set_up_and_login(self):
        self.module.power_on()
        with self.module.console() as console:
            console.command("net a 10.1.2.3 255.255.0.0")
            console.type("factory")
            console.expect("to go on: ")
            self.assertIn("Nothing was erased", console.command("no"))
            console.type("factory")
            console.expect("to go on: ")
            console.type("yes")
            console.closed()
        said = self.module.said(RUNNING, times=2)
        self.assertIn("cold start: factory start", said)
        self.assertEqual(list(self.kept_files()), ["nvram"])
        with self.module.console() as console:
            self.assertIn("Restarts: 1,", console.command("traceback"))
            self.assertIn("Interface A: address 10.1.2.3", console.command("net"))

    def test_push_button_counts_for_one_start(self):
        self.module.power_on()
        self.module.power_off()
        self.assertIn("cold start", self.module.power_on("--factory-start"))
        with self.module.console() as console:
            console.type("reset")
        self.assertIn("warm start", self.module.said(RUNNING, times=2))

    def test_second_module_on_one_state_directory_is_refused(self):
        self.module.power_on()
        second = self.another_module(state=self.module.state)
        self.assertIn('"state"', second.refuses_to_start())

    def test_address_or_port_that_cannot_be_had_is_named_with_its_setting(self):
        with socket.create_server((self.module.address, 2323)):
            self.assertRegex(self.module.refuses_to_start(), "2323 .*in use.*--telnet-port")
        self.module.settings["telnet_port"] = 2324
        self.module.power_on()
        Console(self.module.address, 2324).expect("User: ")

        elsewhere = self.another_module(interface_b="192.0.2.1")
        self.assertRegex(elsewhere.refuses_to_start(), "192.0.2.1 .*--interface-b")

    def kept_files(self):
        state = pathlib.Path(self.module.state)
        return {file.name: file.read_bytes() for file in state.glob("nvram*")}

    def spoil_memory(self, old, new):
        """Changes a text in the memory of a module that has run, and answers all of it."""
        if self.module.process:
            self.module.stop()
        spoilt = self.kept_files()["nvram"].replace(old, new, 1)
        pathlib.Path(self.module.state, "nvram").write_bytes(spoilt)
        return spoilt

    def test_memory_that_cannot_be_used_is_put_aside_and_never_overwritten(self):
        self.module.power_on()
        other = self.spoil_memory(b"QKRM NV", b"?KRM NV")
        other_program = "of another program.*\n.* nvram.1, .* another build\nTo go back .* nvram to nvram.2 "
        self.assertRegex(self.module.power_on(), other_program)
        damaged = self.spoil_memory(b"FIRMWARE_OK", b"FIRMWARE_?K")
        self.assertRegex(self.module.power_on(), "damaged.*\n.* nvram.2, ")
        self.module.stop()
        kept = self.kept_files()
        self.assertTrue(kept["nvram.1"] == other)
        self.assertTrue(memory_in(kept["nvram.2"]) == memory_in(damaged))

        os.rename(f"{self.module.state}/nvram.1", f"{self.module.state}/nvram")
        self.spoil_memory(b"?KRM NV", b"QKRM NV")
        self.assertIn("warm start", self.module.power_on())

    def test_memory_put_aside_by_a_start_that_was_cut_short_is_told_by_the_next(self):
        state = pathlib.Path(self.module.state)
        for unfinished in ("nvram.new", "nvram"):
            self.module.power_on()
            self.module.power_off()
            memory = self.kept_files()["nvram"]
            aside = f"nvram.{len(self.kept_files())}".encode()
            os.rename(state / "nvram", state / aside.decode())
            new = (memory[:24] + aside).ljust(len(memory), b"\0")
            (state / unfinished).write_bytes(new)
            self.assertRegex(self.module.power_on(), f"cold start.*\n.* {aside.decode()}, ")
            self.module.power_off()
        self.assertNotIn("What was kept", self.module.power_on())

    def test_memory_that_the_module_fails_with_is_put_aside_and_taken_back_if_it_was_not_why(self):
        self.module.power_on()
        self.module.power_off()
        older = pathlib.Path(self.module.state, "nvram.of-last-year")
        older.write_bytes(self.kept_files()["nvram"])
        os.utime(older, (2**31, 2**31))  # the clock was ahead
        told = {
            "05": "cold start: the module failed again .*\n(.*\n)*What .* nvram.1, ",
            "07": "taken back, .* nvram.1\n.*warm start",
        }
        for faults, start in told.items():  # what the last of the resets would hand on
            with unittest.mock.patch.dict(os.environ, FAILED_STARTS=faults):
                self.assertRegex(self.module.power_on(), start)
            self.module.power_off()
        self.assertEqual(sorted(self.kept_files()), ["nvram", "nvram.1", older.name])
        self.module.power_on()
        with self.module.console() as console:
            self.assertIn("Restarts: 3,", console.command("traceback"))

    def test_a_cold_start_that_is_cut_short_anywhere_is_no_factory_start(self):
        self.module.power_on()
        self.spoil_memory(b"QKRM NV", b"?KRM NV")
        for _ in range(8):
            self.module.start()
            said = self.module.said("Rack ")
            if "warm start" in said:  # the one before had come far enough
                break
            self.assertRegex(said, "cold start: (what was kept|the one before).*\nWhat.* nvram.1, ")
            time.sleep(random.random())
            self.module.power_off()
        self.module.power_off()
        self.assertEqual(sorted(self.kept_files()), ["nvram", "nvram.1"])

    def test_who_goes_back_is_told_which_memory_is_his(self):
        version = subprocess.run([PROGRAM, "--version"], capture_output=True, text=True).stdout
        build = version.removeprefix("qkrm ").strip()
        self.module.power_on()
        mine = self.spoil_memory(b"QKRM NV", b"?KRM NV")
        self.module.power_on()
        self.spoil_memory(b"QKRM NV", b"?KRM NV")  # a later program's
        pathlib.Path(self.module.state, "nvram.1").write_bytes(mine.replace(b"?KRM", b"QKRM", 1))
        said = self.module.power_on()
        self.assertRegex(said, "What was kept +nvram.2, ")
        self.assertRegex(said, f"This program reads +nvram.1, .* by {re.escape(build)}\n")
        self.assertRegex(said, "rename nvram to nvram.3 ")

    def test_a_restored_state_directory_has_no_holes(self):
        self.module.power_on()
        self.module.stop()
        for name in ("nvram", "eeprom", "clock"):
            file = os.path.join(self.module.state, name)
            subprocess.run(["cp", "--sparse=always", file, f"{file}.copy"], check=True)
            os.rename(f"{file}.copy", file)
        self.assertIn("warm start", self.module.power_on())
        status = os.stat(os.path.join(self.module.state, "nvram"))
        self.assertGreaterEqual(status.st_blocks * 512, status.st_size)

    def test_what_it_says_never_gets_into_its_files(self):
        closed = ["sh", "-c", 'exec "$0" <&- >&- 2>&-', PROGRAM]
        self.module.process = subprocess.Popen(closed, env=self.module.environment())

        def reached():
            try:
                return self.module.console()
            except ConnectionError:
                return None

        wait_for(reached, "the console").socket.close()
        for file in filter(pathlib.Path.is_file, pathlib.Path(self.module.state).iterdir()):
            self.assertNotIn(b"Maintenance console", file.read_bytes(), file)

    def test_refused_start_changes_nothing(self):
        self.module.power_on()
        self.spoil_memory(b"QKRM NV", b"?KRM NV")
        before = self.kept_files()
        for wrong in {"interface_b": "192.0.2.1"}, {"controller": 3}, {"login_user": "bad:name"}:
            self.another_module(state=self.module.state, **wrong).refuses_to_start()
            self.assertTrue(self.kept_files() == before, wrong)
        os.rename(f"{self.module.state}/nvram", f"{self.module.state}/elsewhere")
        os.mkdir(f"{self.module.state}/nvram")
        self.assertIn("/nvram cannot be opened: Is a directory", self.module.refuses_to_start())

    def test_damaged_record_is_told(self):
        self.module.power_on()
        self.module.stop()
        record = os.path.join(self.module.state, "eeprom")
        size = os.path.getsize(record)
        for damaged, told in ((range(0, 8), "repaired"), (range(0, size), "factory defaults")):
            with open(record, "r+b") as file:
                content = bytearray(file.read())
                for place in damaged:
                    content[place] ^= 0x55
                file.seek(0)
                file.write(content)
            self.assertIn(told, self.module.power_on())
            self.module.stop()


class FirstLogin(ModuleTest):
    settings = {"login_password": "", "login_user": "admin"}

    def start_at_terminal(self):
        """Starts the module at a terminal of its own and answers what that shows."""
        terminal, far_end = pty.openpty()
        self.addCleanup(os.close, terminal)
        self.module.process = subprocess.Popen(
            [PROGRAM], env=self.module.environment(), stdin=far_end, stdout=far_end, stderr=far_end
        )
        os.close(far_end)
        shown = ""
        while RUNNING not in shown:
            shown += os.read(terminal, 4096).decode()
        return shown

    def test_password_is_made_up_and_shown_once_at_the_terminal(self):
        said = self.module.power_on()
        self.assertIn("QKRM_LOGIN_PASSWORD", said)
        self.assertNotIn("password ", said.replace("a password", ""))
        self.module.power_off()

        shown = rf"user admin, password (\w{{8}}) at {self.module.address} "
        password = re.search(shown, self.start_at_terminal())[1]
        with self.module.console("admin", password):
            pass
        self.module.power_off()
        self.assertNotIn("password", self.start_at_terminal())
        with self.module.console("admin", password):
            pass


if __name__ == "__main__":
    unittest.main()
