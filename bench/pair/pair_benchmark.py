"""Take-overs in real time: the worst of 20, with a small plant and with a large one.

A pair needs a minute to synchronise, so each take-over has a pair of its own. They synchronise side
by side, and are then struck one after the other. The first argument is another number of pairs;
those behind it choose among the plants Small, Large and FaultState.
"""

import concurrent.futures
import os
import re
import socket
import struct
import sys
import time

import module
from pair import ACTIVE, history
from plant import MODBUS_PORT, MOTOR, VALVE, Master, PlantTest, Trace

module.PATIENCE = 600
PAIRS = int(sys.argv[1]) if len(sys.argv) > 1 else 20
HOLD_OFF = 31  # s after a change of roles, before the links count
CLOCK = 100  # the register that shows a timer of hours


class Small(PlantTest):
    speed = 1
    title = "A level loop and a motor"
    blocks = 6
    more_rungs = f"modbus holding {CLOCK} LD5\nLS5 = 36000000\nLDM 0\nSTM 6\n_TONr 6,7,5,5\n"


class Large(Small):
    title = "98 blocks, 60,000 ladder words, 10 masters"
    masters = 10
    blocks = 98
    more_blocks = "".join(f"block B{n} SARTH at 80\n" for n in range(blocks - Small.blocks))
    more_rungs = Small.more_rungs + "LDM 0\nSTM 9\n" * 14980


class FaultState(Small):
    title = "The level loop and the motor, with the fault-state feature"
    more_blocks = "block RESOURCE RES\n  FEATURE_SEL = 0x0004\n"


def until(condition, pause=0.001):
    """The moment at which the condition comes true."""
    end = time.time() + module.PATIENCE
    while not condition() and time.time() < end:
        time.sleep(pause)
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
    return plant.first.processor_time() + plant.second.processor_time()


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


def age_of_ladder(plant):
    """The most seconds by which the STANDBY's timer is behind the ACTIVE's, and the longest step
    of that one, which is a scan."""

    def clock(master):
        master.sendall(struct.pack(">HHHBBHH", 1, 0, 6, 1, 3, CLOCK, 2))
        low, high = struct.unpack(">HH", master.recv(256)[9:])
        return (high << 16 | low) / 1000

    def connect(one):
        return socket.create_connection((one.address, MODBUS_PORT))

    readings = []
    with connect(plant.module) as active, connect(plant.partner_of(plant.module)) as standby:
        for _ in range(200):
            readings.append((clock(standby), clock(active)))
            time.sleep(0.02)
    steps = [after - before for (_, before), (_, after) in zip(readings, readings[1:])]
    return max(own - mirrored for mirrored, own in readings), max(steps)


def age_of_block(plant, name, value):
    """Seconds until the STANDBY has what a host has written."""
    read = f"qkrm-hse --module={plant.partner_of(plant.module).address} read {name}"
    plant.shell(f"qkrm-hse write {name}={value}")
    written = time.time()
    return until(lambda: plant.value(read) == value, pause=0.2) - written


def report(what, values, unit, target):
    scale = 1000 if unit == "ms" else 1
    print(f"  {what:52} {scale * max(values):7.1f} {unit:2} ({target})", flush=True)


def report_take_overs(what, times, unit, target):
    report(what, [active for active, _ in times], unit, target)
    outputs = [driven for _, driven in times]
    report("  and its outputs are driven after", outputs, "ms", "400, or two scans")


def report_ages(plants, pool):
    ages, scans = zip(*pool.map(age_of_ladder, plants))
    report("the ladder's timer advances in steps of", scans, "ms", "no target")
    report("the mirror's age: ladder data", ages, "ms", "600")
    for what, name, value, delay in [
        ("  a block's value", "LIC.SP.VALUE", 61, 0),
        ("  a static parameter", "LIC.GAIN", 3, 20),
    ]:
        ages = pool.map(lambda plant: age_of_block(plant, name, value), plants)
        report(what, ages, "s", plants[0].blocks / 2 + delay)


def at_rest(plants, pool):
    list(pool.map(lambda plant: plant.synchronised(active=plant.module), plants))
    time.sleep(HOLD_OFF)


def measure_running_pairs(plants, pool):
    before = sum(map(processor_time, plants))
    time.sleep(HOLD_OFF)
    share = 100 * (sum(map(processor_time, plants)) - before) / HOLD_OFF / len(plants)
    report("a pair without hosts takes of a core", [share], "%", "5, when idle")
    report("a forwarded write is answered", pool.map(answer_time, plants), "ms", "100")
    report_ages(plants, pool)

    lost = list(pool.map(lambda plant: take_over(plant, pull_plugs), plants))
    report_take_overs("both links lost: the partner is ACTIVE", lost, "s", "5")
    for plant in plants:
        plant.shell(f"qkrm-cable plug {plant.partner_of(plant.module).state}")
    at_rest(plants, pool)
    asked = [take_over(plant, ask_to_switch_over) for plant in plants]
    report_take_overs("asked, with the tool's start: the partner is ACTIVE", asked, "ms", "150")


def measure(plants, pool):
    report("an empty STANDBY is synchronised", pool.map(synchronise, plants), "s", "no target")
    fault_state = isinstance(plants[0], FaultState)
    if not fault_state:
        measure_running_pairs(plants, pool)
    at_rest(plants, pool)
    killed = [take_over(plant, kill) for plant in plants]
    report_take_overs("killed: the partner is ACTIVE", killed, "ms", 1700 if fault_state else 60)
    falls = [re.search("Falls", plant.shell("qkrm-rack show")) is not None for plant in plants]
    report("racks whose fail line has fallen", [sum(falls)], "", "0")


for kind in Small, Large, FaultState:
    if sys.argv[2:] and kind.__name__ not in sys.argv[2:]:
        continue
    print(f"{kind.title}; the worst of {PAIRS}; load {os.getloadavg()[0]:.1f}", flush=True)
    all_plants = [kind() for _ in range(PAIRS)]
    try:
        with concurrent.futures.ThreadPoolExecutor(PAIRS) as threads:
            measure(all_plants, threads)
    finally:
        for each in all_plants:
            each.doCleanups()
