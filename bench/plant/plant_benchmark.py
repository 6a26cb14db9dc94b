"""What the three modules of docs/plant.md take of the machine, and how late their blocks start, in
real time and while all peers work. The pair needs some minutes to synchronise first. An argument is
another number of macrocycles to watch.
"""

import os
import re
import sys
import time

import module
from whole_plant import WholePlantTest

module.PATIENCE = 600
CYCLES = int(sys.argv[1]) if len(sys.argv) > 1 else 400
LATE = "blocks late"


class Plant(WholePlantTest):
    speed = 1

    def setUp(self):
        super().setUp()
        self.trigger = os.environ["LATENESS_CYCLES"] = f"{self.directory}/cycles"


def most_megabytes(one):
    with open(f"/proc/{one.process.pid}/status") as file:
        return int(re.search(r"VmHWM:\s*(\d+)", file.read())[1]) / 1024


def report(what, figure, unit, limit):
    """In the columns of Figure.h."""
    verdict = "ok" if figure < limit else "MISSED"
    print(f"{what:52} {figure:7.2f} {unit:5} under {limit:<7} {verdict}")


def measure(plant):
    modules = {"ACTIVE": plant.first, "STANDBY": plant.second, "third": plant.third}
    for peer in plant.peers.values():
        peer.heard.clear()
    start, before = time.monotonic(), [one.processor_time() for one in modules.values()]
    with open(plant.trigger, "w") as file:
        file.write(f"{CYCLES}\n")
    lateness = [re.search(f"{LATE}.*", one.said(LATE))[0] for one in modules.values()]
    seconds = time.monotonic() - start
    for (name, one), used, late in zip(modules.items(), before, lateness):
        report(f"{name}, of a core", 100 * (one.processor_time() - used) / seconds, "%", 10)
        report("  its memory", most_megabytes(one), "MB", 100)
        print(late)
    rounds = (f"{name} {len(peer.heard[plant.first])}" for name, peer in plant.peers.items())
    print(f"In {seconds:.0f} s the ACTIVE has served its peers so often:", ", ".join(rounds))


whole = Plant()
try:
    whole.setUp()
    whole.start_plant()
    whole.settle()
    whole.start_peers()
    whole.shell("qkrm-rack set 1002 85C")
    measure(whole)
finally:
    whole.doCleanups()
