"""Take-overs in real time: the worst of 20, with a small plant and with a large one.

A pair needs a minute to synchronise, so each take-over has a pair of its own. They synchronise side
by side, and are then struck one after the other. An argument is another number of pairs.
"""

import concurrent.futures
import os
import re
import sys
import time

import module
from pair import ACTIVE, history
from plant import MOTOR, VALVE, Master, PlantTest, Trace

module.PATIENCE = 600
PAIRS = int(sys.argv[1]) if len(sys.argv) > 1 else 20
HOLD_OFF = 31  # s after a change of roles, before the links count


class Small(PlantTest):
    speed = 1
    title = "A level loop and a motor"


class Large(Small):
    title = "100 blocks, 60,000 ladder words, 10 masters"
    masters = 10
    more_blocks = "".join(f"block B{n} SARTH at 80\n" for n in range(92))
    more_rungs = "LDM 0\nSTM 9\n" * 14990


def until(condition):
    """The moment at which the condition comes true, to the millisecond."""
    end = time.time() + module.PATIENCE
    while not condition() and time.time() < end:
        time.sleep(0.001)
    return time.time()


def take_over(plant, strike):
    """Seconds until the partner is ACTIVE, and from then until it has driven both outputs."""
    old, new = plant.module, plant.partner_of(plant.module)
    plant.synchronised(active=old)
    trace = Trace(plant)
    struck = time.time()
    strike(plant, old)
    active = until(lambda: history(new)[-1][0] == ACTIVE)
    trace.await_outputs_of(new)
    trace.stop()
    plant.module = new
    own = [write for write in trace.writes if write.controller == new.settings["controller"]]
    driven = max(next(w.time for w in own if w.module == output) for output in (VALVE, MOTOR))
    return active - struck, driven - active


def ask_to_switch_over(plant, _):
    plant.background("qkrm-hse switch-over")


def pull_plugs(plant, old):
    plant.shell(f"qkrm-cable unplug {old.state}")


def kill(_, old):
    old.process.kill()


def processor_time(plant):
    ticks = 0
    for one in plant.first, plant.second:
        with open(f"/proc/{one.process.pid}/stat") as file:
            ticks += sum(map(int, file.read().split()[13:15]))
    return ticks / os.sysconf("SC_CLK_TCK")


def synchronise(plant):
    """Seconds for an empty STANDBY."""
    plant.setUp()
    plant.start_plant()
    start = time.time()
    plant.join(plant.second)
    return time.time() - start


def answer_time(plant):
    plant.synchronised(active=plant.module)
    masters = [Master(plant.module, number, pause=0.1) for number in range(plant.masters)]
    time.sleep(3)
    for master in masters:
        master.stop()
    return max(seconds for master in masters for seconds in master.answer_times)


def report(what, values, unit, target):
    scale = 1000 if unit == "ms" else 1
    print(f"  {what:52} {scale * max(values):7.1f} {unit:2} ({target})", flush=True)


def report_take_overs(what, times, unit, target):
    report(what, [active for active, _ in times], unit, target)
    report("  and its outputs are driven after", [driven for _, driven in times], "ms", "400")


def measure(plants, pool):
    def at_rest():
        list(pool.map(lambda plant: plant.synchronised(active=plant.module), plants))
        time.sleep(HOLD_OFF)

    waited = list(pool.map(synchronise, plants))
    report("an empty STANDBY is synchronised", waited, "s", "no target")
    before = sum(map(processor_time, plants))
    time.sleep(HOLD_OFF)
    share = 100 * (sum(map(processor_time, plants)) - before) / HOLD_OFF / len(plants)
    report("a pair without hosts takes of a core", [share], "%", "5")
    report("a forwarded write is answered", list(pool.map(answer_time, plants)), "ms", "100")

    lost = list(pool.map(lambda plant: take_over(plant, pull_plugs), plants))
    report_take_overs("both links lost: the partner is ACTIVE", lost, "s", "5")
    for plant in plants:
        plant.shell(f"qkrm-cable plug {plant.partner_of(plant.module).state}")
    at_rest()
    asked = [take_over(plant, ask_to_switch_over) for plant in plants]
    report_take_overs("asked, with the tool's start: the partner is ACTIVE", asked, "ms", "150")
    at_rest()
    killed = [take_over(plant, kill) for plant in plants]
    report_take_overs("killed: the partner is ACTIVE", killed, "ms", "60")
    falls = [re.search("Falls", plant.shell("qkrm-rack show")) is not None for plant in plants]
    report("racks whose fail line has fallen", [sum(falls)], "", "0")


for kind in Small, Large:
    print(f"{kind.title}; the worst of {PAIRS}; load {os.getloadavg()[0]:.1f}", flush=True)
    all_plants = [kind() for _ in range(PAIRS)]
    try:
        with concurrent.futures.ThreadPoolExecutor(PAIRS) as threads:
            measure(all_plants, threads)
    finally:
        for each in all_plants:
            each.doCleanups()
