"""The machine loses power at random moments of changes to a module: whatever was confirmed before
its last two writes to the disk is there afterwards, and it goes on as if it had been killed.

CUTS in the environment makes it as long as one likes (docs/endurance.md).
"""

import os
import random
import re
import socket
import subprocess
import threading
import time
import unittest
import unittest.mock

import disk
from examples import ExampleTest
from module import PATIENCE, RUNNING, wait_for, working_memory
from pair import PairTest
from plant import example
from relay import Relay
from test_broken_downloads import LOOP, SCHEDULE_ACTIVATION, WITH_LAG
from test_kills import Checks, project
from test_output import Terminal, start_unread

LOCAL_LINK = b"\x01"  # the service of a link object, before its last seven bytes


def reach_disk(*modules):
    """Waits until the disk has all that the modules have confirmed. A write that is under way may
    lack the last of it, but not the next one. A busy machine takes longer than the usual 2 s."""

    def written():
        with open(working_memory(f"{module.settings['state']}/nvram"), "rb") as memory:
            return memory.read(8)

    for module in 2 * modules:
        before = written()
        wait_for(lambda: written() != before, "a write to the disk")


class Host(threading.Thread):
    """Makes one change after the other, each with a higher number."""

    def __init__(self, change, first):
        super().__init__(daemon=True, name=change.__name__)
        self.change, self.asked, self.confirmed = change, first, first
        self.ended = False
        self.failure = None
        self.start()

    def run(self):
        try:
            while not self.ended:
                self.asked += 1
                self.change(self.asked)
                self.confirmed = self.asked
        except (AssertionError, OSError) as failure:
            if not self.ended:
                self.failure = failure


@disk.needed
class OnDisk(ExampleTest):
    file_system = "ext4"
    may_hold_rack = True

    def another_module(self, **settings):
        self.disk = disk.Disk(self, self.file_system)
        directory = f"{self.disk.place}/plants/1"
        return super().another_module(state=directory, rack=f"{self.disk.directory}/rack", **settings)

    def write_parameter(self, number):
        self.shell(f"qkrm-blocks write LIC.GAIN={number}")

    def load_project(self, number):
        self.shell("qkrm-ladder download -", project(number))

    def set_address(self, number):
        with self.module.console() as console:
            self.assertIn("address", console.command(f"net a 10.0.{number >> 8}.{number & 255} 255.0.0.0"))

    def start_unwatched(self):
        """Half of the times at a terminal that was stopped long ago."""
        if random.random() < 0.5:
            self.assertIn("(warm start)", self.module.power_on())
            return
        terminal = Terminal(self)
        terminal.stop()
        start_unread(self.module, terminal.line)
        wait_for(lambda: self.try_shell("qkrm-blocks read LIC.GAIN").returncode == 0, "the blocks")

    def found(self):
        """What the module holds of the three hosts' changes."""
        text = self.shell("qkrm-ladder project")
        loaded = int(re.match(r"project K(\d+)", text)[1])
        self.assertEqual(text, project(loaded))
        gain = re.search(r"= (\d+)", self.shell("qkrm-blocks read LIC.GAIN"))[1]
        with self.module.console() as console:
            high, low = re.search(r"address 10\.0\.(\d+)\.(\d+)", console.command("net")).groups()
        return [int(gain), loaded, int(high) << 8 | int(low)]

    def refuse_some_writes(self):
        """For a moment, as the disk of a virtual machine does whose host has no room."""
        self.disk.refuse_writes(f"{self.disk.place}/plants/1/nvram")
        time.sleep(random.random() * 2)
        self.disk.work_well()
        reach_disk(self.module)


class AnyFileSystem:
    def test_what_was_confirmed_survives(self):
        self.shell("qkrm-blocks download examples/level.blocks")
        changes = self.write_parameter, self.load_project, self.set_address
        numbers = [1, 1, 1]
        for change, number in zip(changes, numbers):
            change(number)
        reach_disk(self.module)
        for _ in range(int(os.environ.get("CUTS", 3))):
            hosts = [Host(*one) for one in zip(changes, numbers)]
            for _ in range(random.randrange(3)):
                self.refuse_some_writes()
            time.sleep(random.random() * 2)
            safe = [host.confirmed for host in hosts]
            reach_disk(self.module)
            time.sleep(random.random())
            self.disk.cut_power()
            for host in hosts:
                host.ended = True
            self.module.power_off()
            for host in hosts:
                host.join()
                self.assertIsNone(host.failure, host.name)
            self.disk.start_machine()
            self.start_unwatched()
            numbers = self.found()
            for host, first, number in zip(hosts, safe, numbers, strict=True):
                self.assertIn(number, range(first, host.asked + 1), host.name)

    def test_a_full_disk_stops_nothing(self):
        if self.may_hold_rack:
            self.module.power_off()
            self.module.settings["rack"] = f"{self.disk.place}/rack"
            self.shell("qkrm-rack furnish")
            self.module.power_on()
        self.shell("qkrm-blocks download examples/level.blocks")
        self.disk.fill()
        self.write_parameter(3)
        reach_disk(self.module)
        self.module.reset()
        said = self.module.said(RUNNING, times=2)
        self.assertNotIn("cannot be written", said)
        self.write_parameter(4)
        reach_disk(self.module)
        self.disk.cut_power()
        self.module.power_off()
        self.disk.start_machine()
        self.assertIn("(warm start)", self.module.power_on())
        self.expect("qkrm-blocks read LIC.GAIN", ["LIC.GAIN = 4"])

    def test_a_frozen_disk_holds_nothing_up(self):
        self.shell("qkrm-blocks download examples/level.blocks")
        with self.disk.frozen():
            for number in range(2, 5):
                self.write_parameter(number)
                self.load_project(number)
                self.set_address(number)
        reach_disk(self.module)
        self.disk.cut_power()
        self.module.power_off()
        self.disk.start_machine()
        self.module.power_on()
        self.assertEqual(self.found(), [4, 4, 4])


class Ext4(AnyFileSystem, OnDisk):
    pass


class Btrfs(AnyFileSystem, OnDisk):
    file_system = "btrfs"
    may_hold_rack = False  # docs/unattended.md tells why

    def test_a_start_names_the_full_disk_of_its_rack(self):
        self.module.power_off()
        self.module.settings["rack"] = f"{self.disk.place}/rack"
        self.shell("qkrm-rack furnish")
        self.disk.fill()
        self.assertIn("takes no changes; it may be full", self.module.refuses_to_start())
        self.disk.make_room()
        self.module.power_on()


class Xfs(AnyFileSystem, OnDisk):
    file_system = "xfs"


class PowerCuts(OnDisk):
    def write_and_kill(self, number):
        """Before the module has brought the number to the disk, mostly."""
        self.write_parameter(number)
        self.module.power_off()

    def test_a_start_that_fails_has_brought_all_to_the_disk(self):
        self.shell("qkrm-blocks download examples/level.blocks")
        for number in range(1, 5):
            self.write_and_kill(number)
            with socket.create_server((self.module.address, 2323)):
                self.assertIn("is in use", self.module.refuses_to_start())
            self.disk.cut_power()
            self.disk.start_machine()
            self.assertIn("(warm start)", self.module.power_on())
            self.expect("qkrm-blocks read LIC.GAIN", [f"LIC.GAIN = {number}"])

    def test_a_disk_that_goes_away_and_returns_has_one_state(self):
        self.shell("qkrm-blocks download examples/level.blocks")
        self.write_parameter(3)
        reach_disk(self.module)
        self.disk.cut_power()
        self.module.power_off()
        self.disk.go_away_and_return()
        self.assertIn("(warm start)", self.module.power_on())
        self.expect("qkrm-blocks read LIC.GAIN", ["LIC.GAIN = 3"])

    def test_a_download_makes_again_the_link_that_was_lost(self):
        """The module has confirmed it, and loses nothing else."""
        self.shell("qkrm-blocks download -", LOOP)
        self.expect("qkrm-blocks read LV.MODE_BLK.ACTUAL", ["... = Cas"])
        runs, is_cut, is_answered = False, False, threading.Event()

        def passes(datagram, to_module):
            nonlocal runs, is_cut
            if is_cut:
                is_answered.set()
            runs |= datagram[12:16] == SCHEDULE_ACTIVATION
            if runs and not is_cut and datagram[28:-7] == LOCAL_LINK:
                reach_disk(self.module)
                self.disk.cut_power()
                is_cut = True
            return True

        command = f"qkrm-blocks --module={Relay(self, passes=passes).address} download -"
        tool = self.background(f"{command} <<END\n{WITH_LAG}END", subprocess.PIPE)
        self.assertTrue(is_answered.wait(PATIENCE))
        self.module.power_off()
        self.disk.start_machine()
        self.module.power_on()
        self.assertIn("the module is silent", tool.communicate()[0])
        self.assertIn("link LAG.OUT LV.CAS_IN", self.shell("qkrm-blocks show"))

    def test_a_machine_without_room_for_its_memory_runs_it(self):
        self.shell("qkrm-blocks download examples/level.blocks")
        self.write_parameter(3)
        self.module.stop()
        disk.run("mount", "-o", "remount,size=1M", disk.MEMORY)
        self.assertRegex(self.module.power_on(), "/dev/shm/.* cannot be used: No space left on device")
        self.expect("qkrm-blocks read LIC.GAIN", ["LIC.GAIN = 3"])

    def test_suspected_memory_stays_while_the_disk_is_full(self):
        self.shell("qkrm-blocks download examples/level.blocks")
        self.write_and_kill(3)
        filling = f"{self.disk.place}/filling"
        self.try_shell(f"cat /dev/zero >{filling}")
        with unittest.mock.patch.dict(os.environ, FAILED_STARTS="05"):
            self.assertIn("stays in use, though the module fails with it", self.module.power_on())
        self.expect("qkrm-blocks read LIC.GAIN", ["LIC.GAIN = 3"])


@disk.needed
class PairOnOneMachine(Checks, PairTest):
    def another_module(self, **settings):
        if "disk" not in vars(self):
            self.disk = disk.Disk(self)
        state = f"{self.disk.place}/{settings['controller']}"
        return super().another_module(state=state, **settings)

    def test_it_goes_on_with_what_was_confirmed(self):
        self.start_pair()
        self.shell("qkrm-ladder download - && qkrm-ladder run", project(1))
        self.shell("qkrm-ladder write LS5=7")
        reach_disk(self.first, self.second)
        self.disk.cut_power()
        for module in self.first, self.second:
            module.said("Memory               cannot be written to the disk")
        for module in self.first, self.second:
            module.power_off()
        self.disk.start_machine()
        self.restart(self.first)
        self.join(self.second)
        self.assertEqual(self.whole_project(), 1)
        self.expect("qkrm-ladder read LS5", ["LS5 = 7"])

    def test_it_outlives_a_freeze_of_its_rack(self):
        """No module could drive the outputs meanwhile, so a reset would only stop the plant."""
        for module in self.first, self.second:
            module.settings["rack"] = f"{self.disk.place}/rack"
        self.shell(f"qkrm-rack new {self.kind_of_rack}; qkrm-rack furnish")
        self.start_pair()
        self.shell("qkrm-ladder download - && qkrm-ladder run", example("motor.ladder"))
        self.shell("qkrm-rack set 201 on; qkrm-rack set 200 on")
        self.expect("qkrm-rack get 301", ["on"])
        self.shell("qkrm-rack set 200 off")
        with self.disk.frozen():
            time.sleep(6)
        self.shell("qkrm-ladder read LS0")
        self.expect("qkrm-rack get 300", ["on"])
        self.assertNotIn("Falls", self.shell("qkrm-rack show"))
        for module in self.first, self.second:
            self.assertNotIn("warm start", module.said(RUNNING))


if __name__ == "__main__":
    disk.enter()
    unittest.main()
