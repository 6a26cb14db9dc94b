"""A pair has two device indexes, the assigned one and the next. Whatever becomes of its modules and
of an assignment, each has one of them when the pair has settled.

STEPS in the environment makes the random test as long as one likes (docs/endurance.md).
"""

import contextlib
import os
import random
import select
import signal
import time
import unittest

import hse_peer as hse
from module import wait_for
from pair import ACTIVE, STANDBY, PairTest, history, shows

TAG = hse.padded("TANK")


class Index(PairTest):
    def setUp(self):
        super().setUp()
        self.seen = []
        self.hosts = {module: hse.Host(self, module) for module in (self.first, self.second)}

    def assign(self, index):
        self.hosts[self.module].assign(index=index).accepted()

    def indexes(self):
        """The ACTIVE's, and the STANDBY's."""
        modules = self.module, self.partner_of(self.module)
        return tuple(self.hosts[module].identify().index for module in modules)


class Assignments(Index):
    def test_each_keeps_its_own_only_while_the_assigned_one_stays(self):
        self.start_alone()
        self.assign(7)
        self.join(self.second)
        found = [self.indexes()]
        before = history(self.first)
        for index in 6, 7:
            self.assign(index)
            found.append(self.indexes())
        time.sleep(70 / self.speed)  # two rounds of the comparison
        self.assertEqual(history(self.first), before, "an assignment costs no readiness")
        self.shell("qkrm-blocks switch-over")
        self.synchronised(active=self.second)
        for index in 7, 8, 9:
            self.assign(index)
            found.append(self.indexes())
        self.assertEqual(found, [(7, 8), (6, 7), (7, 8), (8, 7), (8, 7), (9, 10)])

    def test_module_that_comes_back_finds_its_index_taken(self):
        self.start_pair()
        self.assign(7)
        self.first.power_off()
        shows(self.second, ACTIVE, "Stand Alone")
        self.module = self.second
        self.assign(7)
        self.assertEqual(self.hosts[self.second].identify().index, 7)
        self.join(self.first)
        self.assertEqual(self.indexes(), (7, 8))

    def test_new_module_that_acted_before_the_plants_lets_hosts_in(self):
        self.start_alone()
        self.shell("qkrm-blocks download -", "device TANK 7\nblock X PID at 0\n")
        self.first.power_off()
        self.second.power_on()
        self.first.start()
        self.synchronised(active=self.first)
        show = f"qkrm-blocks --module={self.second.address} show | head -1"
        self.expect(show, ["... TANK, index 8, operational, standby"])

    def test_publications_go_on_while_the_partner_does_not_answer(self):
        self.start_alone()
        self.shell("qkrm-blocks download examples/shared-field.blocks")
        self.join(self.second)
        host = self.hosts[self.first]
        request = hse.request(hse.SET_ASSIGNMENT, host.assignment("TANK", 3), hse.SMK)
        self.second.process.send_signal(signal.SIGSTOP)
        published = hse.Peer(self, self.first.settings["hse_group"], hse.FMS_PORT)
        host.send(request, self.first.address, hse.SM_PORT)
        count = 0
        while not select.select([host.socket], [], [], 0)[0]:
            published.receive()
            count += 1
        self.assertGreater(count, 5)
        host.receive().accepted()


class AnyMoment(Index):
    """`possible` are the indexes that the pair may have been assigned, 0 for none. While the module
    `alone` is the only one to know of the last assignment, the `former` ones may come back."""

    def setUp(self):
        super().setUp()
        self.possible, self.former = {0}, set()
        self.whole, self.alone = False, None
        self.history = []

    def test_settled_pair_has_the_assigned_index_and_the_next(self):
        self.start_pair()
        for _ in range(int(os.environ.get("STEPS", 4))):
            self.settle()
            for _ in range(random.randint(1, 3)):
                self.history.append(self.draw())
                self.do(*self.history[-1].split())
                time.sleep(random.choice([0, 0, 0.3, 2]))
        self.settle()

    def acting(self):
        """The module that hosts talk to, if there is one."""
        running = [module for module in self.hosts if module.process]
        active = [module for module in running if ACTIVE in (history(module) or [""])[-1]]
        return active[0] if len(active) == 1 else None

    def draw(self):
        """A step that is possible now, and leaves one module on."""
        index = random.choice([*self.possible]) + random.choice([-1, 0, 1, 2, 20])
        off = [str(n) for n, module in enumerate(self.hosts) if not module.process]
        steps = [f"start {n}" for n in 2 * off] or ["kill 0", "kill 1"]
        if self.acting():
            index = random.choice([0, *3 * [max(index, 1)]])
            steps += 3 * [f"assign {index}"]
            steps += [] if off else [f"interrupt {index}", "switch-over", "update"]
        return random.choice(steps)

    def do(self, what, number=0):
        module = [*self.hosts][int(number)] if what in ("start", "kill") else self.acting()
        match what:
            case "start":
                module.start()
            case "kill":
                self.kill(module)
            case "update":  # of the STANDBY
                self.whole, self.module = False, module
                self.try_shell("qkrm-ladder download -", f"LS1 = {random.randint(1, 9999)}\n_END")
            case "switch-over":
                self.try_shell(f"qkrm-blocks --module={module.address} switch-over")
            case "assign":
                self.tell(module, int(number))
            case "interrupt":
                self.interrupt(module, int(number))

    def kill(self, module):
        if module is self.alone:
            self.possible |= self.former
        self.whole = False
        module.power_off()

    def tell(self, module, index):
        """0 takes the assignment away, and the module's own index changes nothing."""
        host = self.hosts[module]
        own = host.identify().index
        answer = host.assign(index=index) if index else host.clear()
        if index == own != 0:
            self.possible &= {own - 1, own}
        elif not answer.error:
            self.former, self.possible = self.former | self.possible, {index}
            self.alone = None if self.whole else module

    def interrupt(self, module, index):
        """Kills the module in the middle of an assignment."""
        told = self.hosts[module]
        request = hse.SET_ASSIGNMENT, told.assignment(index=index)
        if index == 0:
            request = hse.CLEAR_ASSIGNMENT, told.clearance()
        with contextlib.closing(hse.Peer(self).socket) as host:
            host.sendto(hse.request(*request, hse.SMK), (module.address, hse.SM_PORT))
            time.sleep(random.uniform(0, 0.05))
            self.possible |= {index}
            self.kill(module)

    def settle(self):
        for module in self.hosts:
            if not module.process:
                module.start()
        shown = {(ACTIVE, "Synchronized"), (STANDBY, "Synchronized")}
        try:
            wait_for(lambda: {(history(m) or [""])[-1] for m in self.hosts} == shown, "the pair")
            wait_for(self.agree, f"one of the indexes {self.possible}")
        except AssertionError as failure:
            devices = [host.identify() for host in self.hosts.values()]
            shown = [history(module)[-1:] for module in self.hosts]
            raise AssertionError(f"{failure} after {self.history}: {shown} {devices}") from None

    def agree(self):
        """Whether both have the same tag, and the indexes that belong to one assignment."""
        devices = [host.identify() for host in self.hosts.values()]
        first, second = sorted(device.index for device in devices)
        expected = (TAG, first + 1, 0) if first else (hse.padded(""), 0, 0)
        found = {(device.tag, second, device.duplicates) for device in devices}
        if found != {expected} or first not in self.possible:
            return False
        self.possible, self.former = {first}, set()
        self.whole, self.alone = True, None
        return True


if __name__ == "__main__":
    unittest.main()
