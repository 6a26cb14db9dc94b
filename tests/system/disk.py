"""A disk whose machine loses power.

The disk is an ext4 image in a file. The power loss is the file system's own: from that moment
nothing more reaches the disk, and the next mount finds what was there.
"""

import fcntl
import os
import shutil
import struct
import subprocess
import sys
import tempfile
import unittest
import uuid

from module import wait_for

INSIDE = "INSIDE_OWN_MOUNTS"
BOOT_ID = "/proc/sys/kernel/random/boot_id"
SHUT_DOWN, WITHOUT_WRITING = 0x8004587D, 2  # as the kernel's tests of file systems do it

needed = unittest.skipUnless(INSIDE in os.environ, "this machine refuses to mount a disk image")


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

    def __init__(self, test):
        self.directory = tempfile.mkdtemp(prefix="qkrm-test-")
        test.addCleanup(shutil.rmtree, self.directory)
        self.image, self.place, self.boot = (f"{self.directory}/{n}" for n in ("image", "disk", "id"))
        os.mkdir(self.place)
        with open(self.image, "w") as image:
            image.truncate(64 << 20)
        subprocess.run(["mkfs.ext4", "-q", self.image], check=True)
        self._name_start_of_machine()
        subprocess.run(["mount", "--bind", self.boot, BOOT_ID], check=True)
        test.addCleanup(subprocess.run, ["umount", BOOT_ID], check=True)
        self._mount()
        test.addCleanup(self._unmount)

    def cut_power(self):
        """Everything that uses the disk must be ended before the machine starts again."""
        directory = os.open(self.place, os.O_RDONLY)
        fcntl.ioctl(directory, SHUT_DOWN, struct.pack("I", WITHOUT_WRITING))
        os.close(directory)

    def start_machine(self):
        self._unmount()
        self._name_start_of_machine()
        self._mount()

    def go_away_and_return(self):
        """The machine runs on, and whoever used the disk has ended or lets it go."""
        self.cut_power()
        self._unmount()
        self._mount()

    def _name_start_of_machine(self):
        with open(self.boot, "w") as file:
            print(uuid.uuid4(), file=file)

    def _mount(self):
        subprocess.run(["mount", "-o", "loop", self.image, self.place], check=True)

    def _unmount(self):
        def is_done():
            return subprocess.run(["umount", self.place], capture_output=True).returncode == 0

        wait_for(is_done, "the disk to be let go")
