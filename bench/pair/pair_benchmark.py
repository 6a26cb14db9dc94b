"""A pair in real time: the worst of 20 take-overs of each kind, with a small plant and a large one.

A pair needs three minutes to synchronise, so there are 20 of each plant, side by side and each in a
process of its own; only one at a time is struck. The first argument is another number of pairs;
those behind it choose among Large, Small, FaultState and Idle. docs/pair.md explains the figures.
"""

import collections
import contextlib
import multiprocessing
import os
import queue
import signal
import sys
import time

import hse_peer
import modbus
import module
from pair import ACTIVE, history
from plant import MOTOR, VALVE, Master, PlantTest, Trace

LIMIT = module.PATIENCE = 465  # s, after which the run ends with what it has
MACROCYCLE = 0.2  # s
CLOCK = 100  # the register that shows a timer of hours
SWITCH_OVER = 10  # the redundancy state that asks for one

Figure = collections.namedtuple("Figure", "what value unit target")

processes = multiprocessing.get_context("fork")
news = processes.Queue()  # of (kind, Figure), and (kind, None) when a pair is gone
one_at_a_time = processes.Lock()


def until(condition, pause=0.001):
    """The moment at which the condition comes true."""
    while not condition():
        time.sleep(pause)
    return time.time()


class Idle(PlantTest):
    title = "Nothing configured"
    most_pairs = 2
    speed = 1
    seen = []

    def note(self, what, value, unit, target=None):
        news.put((type(self), Figure(what, value, unit, target)))

    def measure(self, number):
        self.start_alone()
        self.synchronise()
        self.rest(target=5)

    def synchronise(self):
        start = time.time()
        self.join(self.second)
        self.note("an empty STANDBY is synchronised", time.time() - start, "s")

    def rest(self, target=None, seconds=10):
        before = self.first.processor_time() + self.second.processor_time()
        time.sleep(seconds)
        used = self.first.processor_time() + self.second.processor_time() - before
        self.note("the pair without hosts takes of a core", used / seconds, "%", target)


class Plant(Idle):
    most_pairs = None
    scan = 0.04  # s

    @contextlib.contextmanager
    def writing_masters(self):
        self.synchronised(active=self.module)
        masters = [Master(self.module, number, pause=0.1) for number in range(self.masters)]
        yield masters
        for master in masters:
            master.stop()

    def take_over(self, what, strike, unit, target, turn=one_at_a_time):
        old, new = self.module, self.partner_of(self.module)
        trace = Trace(self)
        with self.writing_masters(), turn:
            struck = time.time()
            strike(old)
            active = until(lambda: history(new)[-1][0] == ACTIVE)
        trace.await_outputs_of(new)
        trace.stop()
        self.module = new
        own = [write for write in trace.writes if write.controller == new.settings["controller"]]
        driven = max(next(w.time for w in own if w.module == output) for output in (VALVE, MOTOR))
        self.note(f"{what}: the partner is ACTIVE", active - struck, unit, target)
        two_cycles = 2000 * max(MACROCYCLE, self.scan)
        self.note(f"{what}: its outputs are driven after", driven - active, "ms", two_cycles)

    def kill(self, target, turn=one_at_a_time):
        self.take_over("killed", lambda old: old.process.kill(), "ms", target, turn)
        self.note("the fail line has fallen", "Falls" in self.shell("qkrm-rack show"), "times", 0)


class FaultState(Plant):
    title = "A level loop and a motor, with the fault-state feature"
    more_blocks = "block RESOURCE RES\n  FEATURE_SEL = 0x0004\n"

    def measure(self, number):
        self.start_plant()
        self.synchronise()
        self.rest()
        self.kill(1700, turn=contextlib.nullcontext())


class Small(Plant):
    title = "A level loop and a motor, 10 KB of ladder data, a master"
    blocks = 8  # with the three of every module
    more_rungs = f"modbus holding {CLOCK} LD2479\nLS5 = 36000000\n_TONr 30,7,5,2479\n"

    def measure(self, number):
        self.start_plant()
        self.synchronise()
        self.rest()
        with self.writing_masters() as masters:
            self.watch_ladder()
        answers = [seconds for master in masters for seconds in master.answer_times]
        self.note("a forwarded write is answered", max(answers), "ms", 100)
        if number % 2:
            self.watch_block("a static parameter", "LIC.GAIN", self.blocks / 2 + 20)
        else:
            self.watch_block("a block's value", "LIC.SP.VALUE", self.blocks / 2)
        self.lose_links()
        self.switch_over()
        self.kill(60)

    def watch_ladder(self, seconds=8):
        """By how much the STANDBY's timer is behind the ACTIVE's, whose steps are the scans."""

        def clock(master):
            low, high = modbus.read(master, CLOCK, 2)
            return (high << 16 | low) / 1000

        readings, end = [], time.time() + seconds
        partner = self.partner_of(self.module)
        with modbus.connect(self.module) as active, modbus.connect(partner) as standby:
            while time.time() < end:
                readings.append((clock(standby), clock(active)))
                time.sleep(0.02)
        shown = sorted({own for _, own in readings})
        self.scan = (shown[-1] - shown[0]) / (len(shown) - 1)
        self.note("a scan of the ladder takes", self.scan, "ms")
        age = max(own - mirrored for mirrored, own in readings)
        self.note("the mirror's age: ladder data", age, "ms", 600)

    def watch_block(self, what, name, target):
        """The worst moment for a write is when the block has just travelled."""
        standby = self.partner_of(self.module).address

        def travel(parameter, value):
            self.shell(f"qkrm-blocks write {parameter}={value}")
            written, read = time.time(), f"qkrm-blocks --module={standby} read {parameter}"
            return until(lambda: self.value(read) == value, pause=target / 100) - written

        travel("LIC.SP.VALUE", 59)
        self.note(f"the mirror's age: {what}", travel(name, 61), "s", target)

    def lose_links(self):
        def unplug(old):
            self.shell(f"qkrm-cable unplug {old.state}")

        self.take_over("both links lost", unplug, "s", 11.5, turn=contextlib.nullcontext())
        self.shell(f"qkrm-cable plug {self.partner_of(self.module).state}")

    def switch_over(self):
        time.sleep(7)  # the hold-off
        host = hse_peer.Host(self, self.module)
        device = host.identify().device_id

        def ask(_):
            host.assign(device_id=device, redundancy=SWITCH_OVER).accepted()

        self.take_over("asked to switch over", ask, "ms", 500 + 3000 * self.scan)


class Large(Small):
    title = "100 blocks, 60,000 ladder words, 10 KB of ladder data, 10 masters"
    masters = 10
    blocks = 100
    more_blocks = "".join(f"block B{n} SARTH at 80\n" for n in range(blocks - Small.blocks))
    more_rungs = Small.more_rungs + "LDM 0\nSTM 9\n" * 14990


def run_pair(kind, number, delay):
    signal.signal(signal.SIGTERM, lambda *_: sys.exit(1))
    pair = kind()
    try:
        time.sleep(delay)
        pair.setUp()
        pair.measure(number)
    finally:
        signal.signal(signal.SIGTERM, signal.SIG_IGN)
        pair.doCleanups()
        news.put((kind, None))


def collect(running):
    """The figures of each kind, by what they tell."""
    figures = collections.defaultdict(lambda: collections.defaultdict(list))
    end = time.time() + LIMIT
    with contextlib.suppress(queue.Empty):
        while running:
            kind, figure = news.get(timeout=max(end - time.time(), 0))
            if figure:
                figures[kind][figure.what].append(figure)
            else:
                running -= 1
    return figures


def report(samples):
    what, value, unit, target = max(samples, key=lambda figure: figure.value)
    value *= {"ms": 1000, "%": 100}.get(unit, 1)
    line = f"  {what:52} {value:7.1f} {unit:5} worst of {len(samples):2}"
    if target is not None:
        line += f"  at most {target:4g}  {'MISSED' if value > target else 'ok'}"
    print(line)


def main(count=20, *names):
    kinds = [k for k in (Large, Small, FaultState, Idle) if k.__name__ in names or not names]
    pairs = [(kind, number) for kind in kinds for number in range(int(count))[: kind.most_pairs]]
    print(f"{len(pairs)} pairs, for 7 minutes; load {os.getloadavg()[0]:.1f}", flush=True)
    runs = [
        processes.Process(target=run_pair, args=(*pair, place / 2))
        for place, pair in enumerate(pairs)
    ]
    for run in runs:
        run.start()
    figures = collect(len(runs))
    for run in runs:
        run.join(0.1)
        run.terminate()
    for kind in kinds:
        print(kind.title)
        for samples in figures[kind].values():
            report(samples)
    for run in runs:
        run.join()
    if failed := sum(run.exitcode != 0 for run in runs):
        sys.exit(f"{failed} pairs did not get through")


main(*sys.argv[1:])
