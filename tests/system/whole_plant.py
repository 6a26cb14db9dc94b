"""The plant of docs/plant.md with peers that never rest, for its test and its benchmark."""

import collections
import contextlib
import http.client
import itertools
import re
import subprocess
import threading

from examples import section
from manager import MIB
from module import wait_for
from pair import PairTest
from web import fetch

PAGES = "/redun.html", "/blk_list.html", "/pwr.html", "/tasks.html", "/devinfo.html"


class Peer(threading.Thread):
    """Knows the two addresses of the pair, and turns to the other when one does not serve it.

    `visit` yields what a module tells, for as long as it serves.
    """

    def __init__(self, plant, visit):
        super().__init__(daemon=True, name=visit.__name__)
        self.plant, self.visit = plant, visit
        self.heard = collections.defaultdict(list)  # by module
        self.start()

    def run(self):
        for module in itertools.cycle((self.plant.first, self.plant.second)):
            with contextlib.suppress(OSError, http.client.HTTPException):
                for told in self.visit(module.address):
                    self.heard[module].append(told)
                    if self.plant.closing.wait(self.plant.pause):
                        return
            if self.plant.closing.wait(self.plant.pause):
                return

    def hears(self, module, pattern):
        """Waits until that module has told it, and forgets what it has told."""
        heard = self.heard[module]
        try:
            wait_for(lambda: any(re.search(pattern, told) for told in heard), pattern)
        except AssertionError as failure:
            raise AssertionError(f"{self.name}: {failure}; it has heard {heard[-3:]}") from None
        heard.clear()


class WholePlantTest(PairTest):
    pause = 0.2  # s between two requests of a peer

    def start_plant(self):
        self.start_pair()
        self.third = self.third_module()
        self.places |= {
            "127.0.0.3": self.third.address,
            "/tmp/feed": self.third.state,
            "build/release/QKRM-MIB.txt": MIB,
        }
        self.guide("Setting it up")

    def guide(self, heading):
        self.follow(section("docs/plant.md", heading))

    def start_peers(self):
        self.closing, self.hosts = threading.Event(), []
        self.count = itertools.count(1)
        visits = self.write, self.watch, self.confirm, self.walk, self.browse
        self.peers = {visit.__name__: Peer(self, visit) for visit in visits}
        self.addCleanup(self.stop_peers)

    def stop_peers(self):
        self.closing.set()
        for peer in self.peers.values():
            while peer.is_alive():
                for host in self.hosts:
                    host.terminate()
                peer.join(0.1)

    def repeated(self, line, wanted):
        while wanted in (printed := self.try_shell(line()).stdout):
            yield printed

    def as_hse_host(self, address, command):
        found = self.try_shell(f"qkrm-blocks --module={self.third.address} find").stdout
        if not re.search(rf"(?m)^Module {address}: TANK(?!.*standby)", found):
            return
        line = f"exec qkrm-blocks --module={address} {command}"
        pipes = {"stdout": subprocess.PIPE, "stderr": subprocess.STDOUT}
        with subprocess.Popen(line, **pipes, **self.options()) as host:
            self.hosts.append(host)
            try:
                for told in host.stdout:
                    if "goes on when it is back" in told:
                        return  # to the other module
                    yield told
            finally:
                host.terminate()

    def write(self, address):
        line = f"mbpoll -p 1502 -0 -r 6 -t 4:int {address}"
        return self.repeated(lambda: f"{line} {next(self.count)}", "Written 1")

    def watch(self, address):
        return self.as_hse_host(address, "watch LIC.MODE_BLK.ACTUAL TT.OUT PT.OUT LOGIC.FFB_AI_4")

    def confirm(self, address):
        return self.as_hse_host(address, "alerts")

    def walk(self, address):
        line = f"snmpwalk -v2c -c public -m {MIB} -OQs -r1 {address}:1161 qkrm"
        return self.repeated(lambda: line, "role.0 = primary")

    def browse(self, address):
        while "Primary</td>" in (pages := "".join(fetch(address, page).text for page in PAGES)):
            yield pages
