"""A pair with a ladder program, and what an HSE host asks of both of its modules."""

import struct
import time
import unittest

import hse_peer as hse
import modbus
from module import PATIENCE, wait_for
from pair import ACTIVE, PairTest, history, shows

BLOCKS = "qkrm-blocks download examples/modbus.blocks"

# A seal-in with two timers: one of hours, whose time LS1 shows, and one of two seconds. FS2 counts the
# scans by way of FD0, which serves for another sum too.
PROJECT = """
project PAIRED
inputs 20
outputs 30
LS0 = 36000000
LS1 = 0
LS2 = 2000
LS3 = {version}
FS1 = 1
FS2 = 0
LDC 200; ORM 0; ANDNC 201; STM 0; STC 300
_TONr 0,1,0,0
MOVLL 0,1
_TONr 0,2,2,2
LDM 2; STC {lamp}
LDFF 0; STM 3
_ADDr 3,4, 2,1, 0; MOVFF 0,2
_ADDr 3,4, 1,1, 0
_END
"""


class LadderInAPair(PairTest):
    def read(self, module, name):
        line = f"qkrm-ladder --module={module.address} read {name}"
        return int(float(self.shell(line).split()[-1]))

    def download(self, version, lamp):
        self.shell("qkrm-ladder download - && qkrm-ladder run", PROJECT.format(**locals()))

    def await_mirror(self, standby, version):
        """The STANDBY's own moves show the timer once it has program and data."""
        line = f"qkrm-ladder --module={standby.address} read LS3"
        self.await_rows(line, [f"LS3 = {version}"], lambda: self.try_shell(line).stdout)
        elapsed = self.read(self.module, "LS1")
        wait_for(lambda: self.read(standby, "LS1") > elapsed, "the timer in the STANDBY")
        self.settle()

    def kill_active(self, lamp):
        killed, heir = self.module, self.partner_of(self.module)
        self.shell("qkrm-ladder write FS2=50000")
        wait_for(lambda: self.read(heir, "FS2") >= 50000, "the count in the STANDBY")
        elapsed = self.read(heir, "LS1")
        killed.power_off()
        shows(heir, ACTIVE, "Stand Alone")
        self.module = heir
        self.assertGreaterEqual(self.read(heir, "LS1"), elapsed)
        self.assertGreaterEqual(self.read(heir, "FS2"), 50000)
        wait_for(lambda: self.read(heir, "LS1") > elapsed + 3000, "the timer to go on")
        self.assertEqual(self.shell(f"qkrm-rack get 300 && qkrm-rack get {lamp}"), "on\non\n")
        return killed

    def test_a_download_timers_and_latches_go_there_and_back(self):
        self.start_alone()
        self.join(self.second)
        self.download(version=1, lamp=301)
        self.shell("qkrm-rack set 200 on")
        self.expect("qkrm-rack get 301", ["on"])
        self.shell("qkrm-rack set 200 off")
        self.await_mirror(self.second, version=1)
        refused = self.try_shell(f"qkrm-ladder --module={self.second.address} download -", "_END")
        self.assertIn("it is the STANDBY of its pair", refused.stderr)

        killed = self.kill_active(lamp=301)
        self.download(version=2, lamp=302)
        self.join(killed)
        self.await_mirror(killed, version=2)
        self.kill_active(lamp=302)

        self.shell("qkrm-ladder write LS3=3")
        self.expect("qkrm-rack get 302", ["on"])
        self.shell("qkrm-rack set 201 on")
        self.expect("qkrm-rack get 300 && qkrm-rack get 302", ["off", "off"])


class ModbusMasterOfAPair(PairTest):
    # Enough results for images of several segments, which writes then meet on their way.
    PROJECT = "project WRITTEN\nmodbus holding 0 LS0\nmodbus holding 2 LD900\n_END\n"

    def connect(self, module):
        """The slave closes a connection that is idle for long."""
        master = modbus.await_slave(module)
        self.addCleanup(master.close)
        return master

    def write(self, master, value):
        """Into LS0 and LD900; whether it is confirmed."""
        confirmed = modbus.write(master, 0, value, 0, value, 0)
        self.assertIsNotNone(confirmed, "the slave has closed the connection")
        return confirmed

    def values(self, master):
        setting, _, result, _ = modbus.read(master, 0, 4)
        return setting, result

    def test_no_confirmed_write_is_lost(self):
        self.start_alone()
        self.shell("qkrm-ladder download - && qkrm-ladder run", self.PROJECT)
        self.shell(BLOCKS)
        active = self.connect(self.first)
        self.second.start()
        value = 0
        while history(self.first)[-1] != (ACTIVE, "Synchronized"):
            value += 1
            self.assertLess(value, 60 * PATIENCE, "a busy master keeps the pair apart")
            self.write(active, value)
            time.sleep(0.05)
        self.settle()
        active, standby = self.connect(self.first), self.connect(self.second)
        wait_for(lambda: self.values(standby) == (value, value), "the writes made meanwhile")

        confirmed = 0
        for value in range(value + 1, value + 300):
            before = history(self.first)
            # What was refused as the partner was slow may still be done, but not behind its repetition.
            master = standby if value % 3 == 0 else active
            wait_for(lambda: self.write(master, value), "a confirmed write")
            seen = {self.values(standby) for _ in range(10)}
            if before[-1][1] == "Synchronized" and history(self.first) == before:
                confirmed += 1
                self.assertEqual(seen, {(value, value)})
        self.assertGreater(confirmed, 100)
        self.synchronised(active=self.first)
        wait_for(lambda: self.write(self.connect(self.first), 60000), "a confirmed write")
        self.first.power_off()
        shows(self.second, ACTIVE, "Stand Alone")
        self.assertEqual(self.values(self.connect(self.second)), (60000, 60000))

        # Power fails and returns: the ACTIVE serves at once, and the other one when it has the data.
        self.second.power_off()
        self.second.start()
        self.first.start()
        active = self.connect(self.second)
        self.assertNotIn((ACTIVE, "Synchronized"), history(self.second))
        wait_for(lambda: self.write(active, 50000), "a confirmed write")
        self.synchronised(active=self.second)
        for module in self.second, self.first:
            master = self.connect(module)
            wait_for(lambda: self.values(master) == (50000, 50000), "the write made meanwhile")

    def test_both_lines_write_and_the_standby_follows_new_settings(self):
        def poll(module, values=""):
            line = f"{module.state}/com1"
            return self.try_shell(f"mbpoll -m rtu -b 9600 -a 9 -o 5 -0 -r 0 -1 {line} {values}")

        self.start_alone()
        self.shell("qkrm-ladder download - && qkrm-ladder run", self.PROJECT)
        self.shell(BLOCKS)
        self.join(self.second)
        self.settle()
        settings = "DEVICE_ADDRESS=9", "CHECK_COMM_STAND_BY=10", "ON_APPLY=1"
        self.shell("qkrm-blocks write " + " ".join(f"MODBUS.{setting}" for setting in settings))
        for value, module in enumerate((self.second, self.first), start=71):
            wait_for(lambda: poll(module, f"{value} 0").returncode == 0, "a confirmed write")
            wait_for(lambda: f"\t{value}\n" in poll(self.partner_of(module)).stdout, "its value")


class HseHostOfAPair(PairTest):
    def test_the_line_is_tried_and_an_assignment_reaches_both_modules(self):
        self.seen, self.group = [], self.first.settings["hse_group"]
        self.start_pair()
        active, standby = hse.Host(self, self.first), hse.Host(self, self.second)

        def told(host):
            device = host.identify()
            return device.tag.strip(), device.redundancy, device.index

        with self.first.console() as sender, self.second.console() as receiver:
            receiver.type("rxsync 3")
            self.assertIn("30 messages", sender.command("txsync 30"))
            receiver.expect("bytes/s")
            self.assertIn("OPTION", sender.command("dred"))

        self.assertEqual(standby.assign().error, (5, 4, 25))
        active.assign().accepted()
        self.assertEqual((told(active), told(standby)), ((b"TANK", 6, 7), (b"TANK", 10, 8)))
        self.synchronised(active=self.first)
        record = bytearray(active.ask(hse.LAN_PORT, hse.LAN_GET).accepted())
        record[8:12] = struct.pack(">I", 7000)  # the interval of the diagnostic messages
        active.ask(hse.LAN_PORT, hse.LAN_PUT, record).accepted()
        self.assertEqual(standby.ask(hse.LAN_PORT, hse.LAN_GET).accepted()[8:12], record[8:12])
        active.clear().accepted()
        self.assertEqual((told(active)[0], told(standby)[0]), (b"", b""))


if __name__ == "__main__":
    unittest.main()
