"""For tests with virtual cables: their program runs in a network namespace of its own."""

import ctypes
import os
import subprocess
import sys
import unittest

INSIDE = "INSIDE_OWN_NETWORKS"
NAMESPACE = ["unshare", "--map-root-user", "--net"]
CLONE_NEWNET = 0x40000000

needed = unittest.skipUnless(INSIDE in os.environ, "this machine refuses network namespaces")


def ip(*commands):
    subprocess.run(["ip", "-batch", "-"], input="\n".join(commands), text=True, check=True)


def begin():
    """Each test begins with this: it has the loopback and none of the cables of the test before."""
    if ctypes.CDLL(None).unshare(CLONE_NEWNET) != 0:
        raise OSError("no further network namespace")
    ip("link set lo up")


def enter():
    """Starts the program again inside, where the machine allows it."""
    if INSIDE not in os.environ and subprocess.run([*NAMESPACE, "true"]).returncode == 0:
        os.environ[INSIDE] = "1"
        os.execvp(NAMESPACE[0], [*NAMESPACE, sys.executable, *sys.argv])
