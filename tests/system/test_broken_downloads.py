"""A block download over a way that is slow, loses messages or ends: whatever it leaves half done, the
plant goes on as it was, and the same file again completes it."""

import subprocess
import time
import unittest

from examples import ExampleTest
from hse_peer import WRITE, WRITE_ELEMENT
from plant import VALVE, VALVE_AT_60, Trace
from relay import Relay

LOOP = """device TANK 7
macrocycle 200
block RACK HC
  IO_TYPE_R0 = 8AI 4AO
  MODE_BLK.TARGET = Auto
block LT AI at 0
  XD_SCALE = 20 4 1211 2
  L_TYPE = 2
  CHANNEL = 1
  MODE_BLK.TARGET = Auto
block LIC PID at 60
  GAIN = 1
  SP.VALUE = 70
  MODE_BLK.TARGET = Auto
block LV AO at 130
  XD_SCALE = 20 4 1211 2
  CHANNEL = 100
  MODE_BLK.TARGET = Cas+Auto
link LT.OUT LIC.IN
link LV.BKCAL_OUT LIC.BKCAL_IN
link LIC.OUT LV.CAS_IN
"""
LAG = """block LAG SLLAG at 90
  LAG_TIME = 20
  MODE_BLK.TARGET = Auto
link LIC.OUT LAG.IN
link LAG.OUT LV.CAS_IN
"""
WITH_LAG = LOOP.replace("link LIC.OUT LV.CAS_IN\n", LAG)
STEPS = 10  # of the converter, within which a valve at rest moves


def is_write(datagram):
    return int.from_bytes(datagram[2:4], "big") in (WRITE, WRITE_ELEMENT)


class BrokenDownloads(ExampleTest):
    def start_loop(self, file=LOOP):
        """The controller has no integral term, its measurement is away from the setpoint, and the
        valve stands at 60 %."""
        self.shell("qkrm-rack set 1 50%")
        self.shell("qkrm-hse download -", file)
        modes = "qkrm-hse read LIC.MODE_BLK.ACTUAL LV.MODE_BLK.ACTUAL"
        self.expect(modes, ["... = Auto", "... = Cas"])
        self.shell("qkrm-hse write LIC.MODE_BLK.TARGET=Man")
        self.expect(modes, ["... = Man", "... = Cas"])
        self.shell("qkrm-hse write LIC.OUT.VALUE=60")
        self.expect("qkrm-rack get 100", [VALVE_AT_60])
        self.shell("qkrm-hse write LIC.MODE_BLK.TARGET=Auto")
        self.expect(modes, ["... = Auto", "... = Cas"])

    def download(self, relay, text):
        """The tool closes the session that it had at the same address."""
        result = self.try_shell(f"qkrm-hse --module={relay.address} download -", text)
        self.assertEqual(result.returncode, 0, result.stderr)
        return result.stdout

    def assert_rests(self, trace):
        time.sleep(1.5)
        trace.stop()
        written = [write.value for write in trace.writes if write.module == VALVE]
        whole = [high << 8 | low for high, low in zip(written[::2], written[1::2])]
        self.assertGreater(len(whole), 5)
        self.assertLess(max(whole) - min(whole), STEPS)

    def test_new_blocks_of_a_tool_that_died_begin_anew(self):
        self.start_loop()
        tool, left = None, None  # the writes that it may make

        def passes(datagram, to_module):
            nonlocal left
            if left is not None and to_module and is_write(datagram):
                left -= 1
                if left < 0:
                    tool.kill()
            return left is None or left >= 0

        relay = Relay(self, passes=passes)
        for writes in 3, 6, 12, 20, 30:
            with self.subTest(writes=writes):
                trace = Trace(self, wait=False)
                command = f"exec qkrm-hse --module={relay.address} download - >/dev/null 2>&1"
                tool = subprocess.Popen(command, stdin=subprocess.PIPE, **self.options())
                left = writes
                tool.communicate(WITH_LAG)
                left = None
                time.sleep(1)
                self.download(relay, WITH_LAG)
                self.assert_rests(trace)
                self.download(relay, LOOP)


if __name__ == "__main__":
    unittest.main()
