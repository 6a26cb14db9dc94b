"""A disk of a machine that loses power, refuses writes, is full or frozen.

It is an image in a file, which disk_server.py shows to the machine. The power loss is the disk's
own: from that moment nothing more reaches it, and the next mount finds what was there.
"""

import contextlib
import os
import pathlib
import re
import shutil
import subprocess
import sys
import tempfile
import unittest
import uuid

from module import wait_for

INSIDE = "INSIDE_OWN_MOUNTS"
BOOT_ID = "/proc/sys/kernel/random/boot_id"
MEMORY = "/dev/shm"  # which the machine loses with its power
SERVER = pathlib.Path(__file__).with_name("disk_server.py")
SIZES = {"ext4": "64M", "btrfs": "256M", "xfs": "300M"}  # about the smallest that each one takes
BLOCKS = {"ext4": ["-b", "4096"]}
SECTOR = 512

needed = unittest.skipUnless(INSIDE in os.environ, "this machine refuses to mount a disk image")


def run(*command):
    return subprocess.run(command, check=True, capture_output=True, text=True).stdout


def enter():
    """Starts the program again with mounts of its own, where the machine allows them."""
    if INSIDE in os.environ:
        return
    own_mounts = ["unshare", "--mount"]
    with tempfile.TemporaryDirectory(prefix="qkrm-test-") as directory:
        trial = f"mkfs.ext4 -q {directory}/image 8M && mount -o loop {directory}/image {directory}"
        if subprocess.run([*own_mounts, "sh", "-c", trial], capture_output=True).returncode == 0:
            os.environ[INSIDE] = "1"
    if INSIDE in os.environ:
        os.execvp(own_mounts[0], [*own_mounts, sys.executable, *sys.argv])


class Disk:
    """It is mounted at `place`."""

    def __init__(self, test, file_system="ext4"):
        self.file_system = file_system
        self.directory = tempfile.mkdtemp(prefix="qkrm-test-")
        test.addCleanup(shutil.rmtree, self.directory)
        names = "image", "orders", "device", "disk", "id"
        self.image, self.orders, self.device, self.place, self.boot = (
            pathlib.Path(self.directory, name) for name in names
        )
        self.place.mkdir()
        self.device.touch()
        self.work_well()
        run("truncate", f"--size={SIZES[file_system]}", self.image)
        run(f"mkfs.{file_system}", "-q", *BLOCKS.get(file_system, []), self.image)
        self._name_start_of_machine()
        run("mount", "--bind", self.boot, BOOT_ID)
        test.addCleanup(run, "umount", BOOT_ID)
        run("mount", "-t", "tmpfs", "memory", MEMORY)
        test.addCleanup(run, "umount", MEMORY)
        try:
            self._mount()
        except subprocess.CalledProcessError:
            self._take_out()
            test.skipTest(f"this machine mounts no {file_system}")
        test.addCleanup(self._unmount)

    def cut_power(self):
        """Everything that uses the disk must be ended before the machine starts again."""
        self.orders.write_text("off")

    def start_machine(self):
        run("umount", MEMORY)
        run("mount", "-t", "tmpfs", "memory", MEMORY)
        self._unmount()
        self._name_start_of_machine()
        self._mount()

    def go_away_and_return(self):
        """The machine runs on, and whoever used the disk has ended or lets it go."""
        self._unmount()
        self._mount()

    def refuse_writes(self, file):
        """Every second one into the file's present room."""
        subprocess.run(["sync", "--file-system", self.place], capture_output=True)  # tells old errors
        extent = r"(?m)^ +\d+: +\d+\.\. +\d+: +(\d+)\.\. +\d+: +(\d+):"
        orders = []
        for first, length in re.findall(extent, run("filefrag", "-v", f"-b{SECTOR}", file)):
            begin = self._on_device(int(first) * SECTOR)
            orders += [begin, begin + int(length) * SECTOR]
        self._order(" ".join(map(str, orders)))

    def work_well(self):
        self._order("")

    def fill(self):
        """To the last byte."""
        for unit in "1M", "4K":
            for command in f"dd if=/dev/zero bs={unit} of=filling-{unit}", "sync --file-system .":
                subprocess.run(command.split(), cwd=self.place, capture_output=True)

    def make_room(self):
        for filling in self.place.glob("filling-*"):
            filling.unlink()

    @contextlib.contextmanager
    def frozen(self):
        """As a backup does it."""
        run("fsfreeze", "--freeze", self.place)
        try:
            yield
        finally:
            run("fsfreeze", "--unfreeze", self.place)

    def _order(self, text):
        """As a whole: it is read at any moment."""
        new = self.orders.with_suffix(".new")
        new.write_text(text)
        new.replace(self.orders)

    def _on_device(self, place):
        if self.file_system != "btrfs":
            return place
        tree = run("btrfs", "inspect-internal", "dump-tree", "-t", "chunk", self.image)
        chunk = r"(?s)CHUNK_ITEM (\d+)\).*?length (\d+).*?stripe 0 devid 1 offset (\d+)"
        for logical, length, physical in (map(int, found) for found in re.findall(chunk, tree)):
            if logical <= place < logical + length:
                return place - logical + physical
        raise AssertionError(f"{place} lies in no chunk")

    def _name_start_of_machine(self):
        self.boot.write_text(f"{uuid.uuid4()}\n")

    def _mount(self):
        self.work_well()
        below = [sys.executable, SERVER, self.image, self.orders]
        self.server = subprocess.Popen(
            ["setpriv", "--pdeathsig", "TERM", "nbdfuse", self.device, "--command", *below],
            stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True,
        )  # fmt: skip
        wait_for(lambda: self.device.stat().st_size > 0, "the disk")
        run("mount", "-o", "loop", self.device, self.place)
        # The loop takes a write for done of which it could hand on the first piece only. So each is
        # one piece: no longer than this, and on the borders of whole pages.
        loop = run("findmnt", "--noheadings", "--output=SOURCE", self.place).strip()
        pathlib.Path("/sys/block", os.path.basename(loop), "queue/max_sectors_kb").write_text("64")

    def _unmount(self):
        def is_done():
            return subprocess.run(["umount", self.place], capture_output=True).returncode == 0

        wait_for(is_done, "the disk to be let go")
        self._take_out()

    def _take_out(self):
        def is_done():
            return subprocess.run(["umount", self.device], capture_output=True).returncode == 0

        wait_for(is_done, "the disk to be taken out")
        self.server.wait()
