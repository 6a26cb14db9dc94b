"""Power losses at random moments of every kind of change: what was confirmed is there afterwards,
and nothing is half there.

Every change carries a number in all its parts. KILLS in the environment makes each test as long as
one likes (docs/endurance.md).
"""

import collections
import contextlib
import http.client
import itertools
import os
import random
import re
import subprocess
import threading
import time
import unittest

import modbus
from examples import ExampleTest
from module import PATIENCE, RUNNING, wait_for
from pair import ACTIVE, STANDBY, PairTest, history
from web import fetch, status_of

BITS = [f"B{10240 + bit}" for bit in range(12)]
SETTINGS = ["LS0", "LS3000", "FS2000"]


def kills(usually):
    return range(1, 1 + int(os.environ.get("KILLS", usually)))


def project(number):
    """The number is in the name, in settings, and in the bools that the end of the program sets."""
    lines = [f"project K{number}", f"{BITS[-1]} = 0"]
    lines += [f"{setting} = {number}" for setting in SETTINGS]
    lines += ["LDM 0; STM 1"] * (300 + 100 * (number % 7))
    lines += [f"LDFF 0; STM {name[1:]}" for bit, name in enumerate(BITS) if number >> bit & 1]
    return "\n".join([*lines, "_END\n"])


def strategy(number):
    """A chain of blocks with the number in their tags and values. The next numbers have other types or
    inputs: the tool would know a block again, and give it its new tag and values."""
    kind = ("PID", "EPID", "APID")[number % 3]
    input = ("IN", "FF_VAL", "TRK_VAL")[number // 3 % 3]
    tags = [f"K{number}_{place}" for place in range(3 + number % 5)]
    lines = ["device KILLED 7", f"macrocycle {500 + number}"]
    for place, tag in enumerate(tags):
        lines += [f"block {tag} {kind} at {20 * place}", f"OUT_SCALE = {100 + number} {number} 1342 1"]
    lines += [f"link {one}.OUT {other}.{input}" for one, other in itertools.pairwise(tags)]
    return "\n".join([*lines, ""])


class Checks:
    """For an ExampleTest."""

    def restart(self, module):
        module.start()
        self.assertIn("(warm start)", module.said("Rack "))

    def assert_unharmed(self, module):
        """It has not restarted by itself, and no soft assertion has failed."""
        self.assertEqual(module.said(RUNNING).count("Memory "), 1, module.said(RUNNING))
        with module.console() as console:
            self.assertNotIn(".cpp", console.command("traceback"))

    def whole_project(self):
        """Answers the number of the project that runs, whose text, name and data must have it."""
        host = f"qkrm-ladder --module={self.module.address}"
        text = self.shell(f"{host} project")
        number = int(re.match(r"project K(\d+)", text)[1])
        self.assertEqual(text, project(number))
        self.assertRegex(self.shell(f"{host} show"), f"runs\nProject +K{number}\n")
        rows = [f"{setting} = {number}" for setting in SETTINGS]
        rows += [f"{name} = {number >> bit & 1}" for bit, name in enumerate(BITS)]
        self.expect(f"qkrm-ladder read {' '.join(SETTINGS + BITS)}", rows)
        return number


class Alone(Checks, ExampleTest):
    settings = {"time": 5}
    tool = None

    def kill_during(self, change, find):
        """`change(number)` makes a change and answers when it is confirmed. `find()` answers the
        numbers of what the module holds, or none where it holds no whole change and need not."""
        numbers = itertools.cycle(range(1, 1 << len(BITS)))
        began = time.monotonic()
        confirmed = asked = next(numbers)
        change(asked)
        duration = time.monotonic() - began
        possible, outcomes = {confirmed}, collections.Counter()

        def keep_changing():
            nonlocal asked, confirmed, possible
            try:
                while not killing.is_set():
                    asked = next(numbers)
                    possible.add(asked)
                    change(asked)
                    confirmed, possible = asked, {asked}
            except (AssertionError, OSError, http.client.HTTPException) as failure:
                if not killing.is_set():
                    failures.append(failure)

        for _ in kills(5):
            killing, failures = threading.Event(), []
            host = threading.Thread(target=keep_changing)
            host.start()
            # A tool sends first and then waits, so early moments are the likely ones.
            time.sleep(2 * duration * random.random() ** 3 + random.random() / 100)
            killing.set()
            self.module.power_off()
            while host.is_alive():
                if self.tool:
                    self.tool.kill()
                host.join(0.01)
            self.assertEqual(failures, [])
            self.restart(self.module)
            self.assert_unharmed(self.module)
            found = find()
            self.assertLessEqual(found, possible)
            self.assertTrue(found or asked != confirmed, f"change {confirmed} is lost")
            outcomes["new" if asked in found else "old" if found else "unfinished"] += 1
            possible = found
        print(f"{self.id()}: {outcomes.total()} kills, after which it was {dict(outcomes)}")

    def download(self, tool, text):
        pipes = dict.fromkeys(("stdin", "stdout", "stderr"), subprocess.PIPE)
        self.tool = subprocess.Popen(f"exec {tool} download -", **pipes, **self.options())
        _, complaint = self.tool.communicate(text, PATIENCE)
        self.assertEqual(self.tool.returncode, 0, complaint)

    def test_ladder_downloads(self):
        def change(number):
            before = self.shell("qkrm-ladder project").split()[1]
            self.download(f"qkrm-ladder --replace={before}", project(number))

        self.shell("qkrm-ladder download - && qkrm-ladder run", project(0))
        self.kill_during(change, lambda: {self.whole_project()})

    def test_block_downloads(self):
        def find():
            """A download is many writes. Each is whole, and a schedule runs only on all its own."""
            self.expect("qkrm-blocks find", ["...KILLED, index 7, operational"])
            shown = self.shell("qkrm-blocks show")
            tags = re.findall(r"(?m)^block (K\d+_\d+) ", shown)
            links = re.findall(r"(?m)^link .*", shown)
            for link in links:
                self.assertRegex(link, r"^link (K\d+)_\d+.OUT \1_\d+.(IN|FF_VAL|TRK_VAL)$")
            names = " ".join(f"{tag}.OUT_SCALE" for tag in tags)
            scales = self.shell(f"qkrm-blocks read {names}").splitlines() if tags else []
            written = re.findall(r"K(\d+)_.* = (\d+) \1 1342\S* 1", "\n".join(scales))
            for number, top in written:
                self.assertEqual(int(top), 100 + int(number))
            self.assertEqual(len(written) + sum(" = 100 0 " in s for s in scales), len(tags), scales)
            if "no schedule runs" in shown:
                return set()
            number = int(re.search(r"macrocycle (\d+) ms", shown)[1]) - 500

            def own(found):  # beside them may be blocks that the next schedule would have had
                return [one for one in found if f"K{number}_" in one]

            self.assertEqual(own(tags), re.findall(r"block (\w+)", strategy(number)))
            self.assertEqual(own(links), re.findall("link .*", strategy(number)))
            self.assertEqual([n for n, _ in written].count(str(number)), len(own(tags)))
            return {number}

        self.kill_during(lambda number: self.download("qkrm-blocks", strategy(number)), find)

    @staticmethod
    def network(first, number):
        """An address and its mask."""
        return f"{first}.{number >> 8}.{number & 255}.1", f"255.255.255.{256 - (4 << number % 7)}"

    def stored_number(self, shown, first):
        address = re.search(rf"address ({first}\.(\d+)\.(\d+)\.1), mask ([\d.]+)", shown)
        number = int(address[2]) << 8 | int(address[3])
        self.assertEqual((address[1], address[4]), self.network(first, number))
        return number

    def test_console_set_up(self):
        def log_in():
            self.user = self.enterContext(self.module.console())

        def change(number):
            address, mask = self.network(10, number)
            self.assertIn(address, self.user.command(f"net a {address} {mask}"))

        def find():
            self.user.socket.close()
            log_in()
            return {self.stored_number(self.user.command("net"), 10)}

        log_in()
        self.kill_during(change, find)

    def test_web_set_up(self):
        def change(number):
            values = *self.network(10, number), *self.network(11, number), self.network(10, number)[0]
            form = dict(zip(("IP_A", "NETMASK_A", "IP_B", "NETMASK_B", "DEFGATE"), values))
            form |= {"DHCP": "on"} if number % 2 else {}
            page = fetch(self.module.address, "/Forms/setupnetwork", form).text
            self.assertIn("</html>", page.lower())
            self.assertEqual(status_of(page), "")

        def find():
            with self.module.console() as console:
                shown = console.command("net")
            number = self.stored_number(shown, 10)
            self.assertEqual(self.stored_number(shown, 11), number, shown)
            self.assertIn(f"Gateway: {self.network(10, number)[0]}\n", shown)
            self.assertIn(f"DHCP: {'on' if number % 2 else 'off'}", shown)
            return {number}

        self.kill_during(change, find)

    def test_modbus_writes(self):
        values = 60
        maps = "".join(f"modbus holding {2 * n} {'LS' if n % 2 else 'LD'}{n}\n" for n in range(values))
        self.shell("qkrm-ladder download - && qkrm-ladder run", maps + "_END\n")
        self.shell("qkrm-blocks download examples/modbus.blocks")

        def read():
            with contextlib.suppress(ConnectionError), modbus.connect(self.module) as master:
                return modbus.read(master, 0, 2 * values)

        def change(number):
            with modbus.connect(self.module) as master:
                self.assertTrue(modbus.write(master, 0, *[number, number + 1] * values))

        def find():
            """The values of a request are stored one after the other, each with both halves."""
            words = wait_for(read, "the slave")
            halves = set(zip(words[::2], words[1::2], strict=True))
            self.assertEqual({high - low for low, high in halves}, {1})
            return {low for low, _ in halves}

        wait_for(read, "the slave")
        self.kill_during(change, find)


class InAPair(Checks, PairTest):
    def agreed(self):
        """Waits until both are synchronised on one project, and turns the tools to the ACTIVE."""
        roles = {(ACTIVE, "Synchronized"), (STANDBY, "Synchronized")}

        def look():
            both = self.first, self.second
            shown = [tuple(history(module)[-1:]) for module in both]
            if {last for one in shown for last in one} != roles:
                return None
            self.module = both[shown.index(((ACTIVE, "Synchronized"),))]
            texts = {self.try_shell(f"qkrm-ladder --module={m.address} project").stdout for m in both}
            return len(texts) == 1 and texts != {""}

        try:
            wait_for(look, "the pair to agree")
        except AssertionError as failure:
            self.fail(f"{failure}: {history(self.first)}, {history(self.second)}")

    def test_synchronisation(self):
        self.start_alone()
        self.shell("qkrm-ladder download - && qkrm-ladder run", project(0))
        self.join(self.second)
        mirrored, outcomes = 0, collections.Counter()
        for number in kills(2):
            active, standby = self.module, self.partner_of(self.module)
            before = history(active)
            line = f"qkrm-ladder --module={active.address} --replace=K{mirrored} download -"
            tool = threading.Thread(target=self.try_shell, args=(line, project(number)))
            tool.start()
            wait_for(lambda: history(active) != before, "the download to be in force")
            # The first kill comes while the STANDBY can take over with the old project.
            early = number == 1
            time.sleep((2 if early else random.random() ** 2 * 60) / self.speed)
            killed = [active] if early else random.choice(([active], [standby], [active, standby]))
            status = history(standby)[-1][1]
            for module in killed:
                module.power_off()
            for module in killed:
                self.restart(module)
                if module is not killed[-1]:  # or a busy machine would decide who is ACTIVE
                    module.said(RUNNING)
            tool.join()
            self.agreed()
            found = self.whole_project()
            took_over = self.module is standby and status != "Upd. Secondary"
            self.assertIn(found, {number, mirrored} if took_over else {number})
            mirrored = found
            for module in active, standby:
                self.assert_unharmed(module)
            outcomes[status, "new" if found == number else "old"] += 1
        print(f"{self.id()}: {outcomes.total()} kills, in and after which it was {dict(outcomes)}")


if __name__ == "__main__":
    unittest.main()
