"""Two modules with one loop between them, set up as the guide tells."""

import contextlib
import pathlib
import re
import struct
import tempfile
import textwrap
import threading
import time
import unittest

from examples import ExampleTest, GuideTest, section
from hse_peer import FMS_PORT, IDENTIFY, SM_PORT, SMK, Host, Peer, address_field, padded
from module import wait_for
from plant import example
from plant_edits import block, published_pumps, transmitter


class Guide(GuideTest):
    def test_loop_sheds_without_its_publisher_and_alarms_reach_a_host(self):
        second = self.second_module()
        control = f"qkrm-blocks --module={second.address}"
        self.follow(section("docs/blocks.md", "Two modules share a loop"))
        self.await_steady(f"{control} read LIC.IN.VALUE", 60, 0.5)
        self.assertRegex(self.shell("qkrm-blocks find"), "(?s)(TANK.*CONTROL|CONTROL.*TANK)")
        self.assertIn(f"subscribe LIC.IN {self.module.address}/", self.shell(f"{control} show"))
        state = f"{control} read LIC.IN.STATUS LIC.MODE_BLK.ACTUAL"

        self.module.power_off()
        self.expect(state, ["LIC.IN.STATUS = Bad(0x14:no-communication-last-usable)", "LIC.MODE_BLK.ACTUAL = Man"])
        for module in (self.module, second):  # each of them comes back without a host
            module.power_off()
            module.power_on()
            self.expect(state, ["LIC.IN.STATUS = Good", "LIC.MODE_BLK.ACTUAL = Auto"])

        self.follow(section("docs/blocks.md", "Alarms"))
        self.expect("qkrm-blocks read LT.HI_ALM.ALARM_STATE", ["... = 3 (active-reported)"])


class SharedLoop(ExampleTest):
    def test_two_modules_that_need_each_other_go_by_nothing_that_has_failed(self):
        """With the lines of the guide, and its commands for the first download."""
        house = self.second_module()
        guide = section("docs/blocks.md", "Modules that need each other")
        commands, *recipes = re.findall(r"(?m)((?:^    .*\n)+)", guide)
        boiler = "device BOILER 3\nmacrocycle 200\nblock CURVE SISEL at 0\n IN_1 = Good 40\n MODE_BLK.TARGET = Auto\n"
        boiler += "publish CURVE.OUT\nblock HEAT PID at 20\nsubscribe HEAT.IN HOUSE/ROOM.OUT_1\n"
        boiler += "subscribe HEAT.TRK_IN_D HOUSE/READY.OUT_D1\n"
        loop = example("level.blocks").replace("device TANK 7", "device HOUSE 4").replace("LT", "TT")
        loop = re.sub(r"(block LIC (?:.*\n)+?.*TARGET = )Auto", r"\1Cas+Auto", loop).replace("LIC", "TIC")
        loop += "block LOGIC 1131 at 0\n MODE_BLK.TARGET = Auto\n"
        texts = {"boiler.blocks": boiler, "house.blocks": loop + textwrap.dedent("".join(recipes))}
        for name, text in texts.items():
            file = pathlib.Path(house.state, name)
            file.write_text(text)
            commands = commands.replace(name, str(file))
        rack = f"qkrm-rack --rack={house.state}/rack"
        self.shell(f"{rack} set 1 50%")
        ladder = f"qkrm-ladder --module={house.address}"
        program = "project HOUSE\nB10241 = 1\nblock DO B10241\n_END"
        self.shell(f"{ladder} download -", program)
        self.shell("set -e\n" + commands.replace("127.0.0.2", house.address))

        setpoint = f"qkrm-blocks --module={house.address} read TIC.MODE_BLK.ACTUAL TIC.SP.VALUE"
        self.expect(setpoint, ["... = Cas", "... = 40"])
        self.module.power_off()
        self.expect(setpoint, ["... = Cas", "... = 70"])
        self.module.power_on()
        self.expect(setpoint, ["... = Cas", "... = 40"])
        for change, status in ("set 1 0mA", "Bad"), ("set 1 50%", "Good"), ("remove 0.0", "Bad"):
            self.shell(f"{rack} {change}")
            self.expect("qkrm-blocks read HEAT.IN.STATUS", [f"... = {status}..."])

        self.shell(f"{ladder} run")
        self.expect("qkrm-blocks read HEAT.TRK_IN_D", ["... = Good 1"])
        self.try_shell(f"{ladder} download -", program.replace("_END", "block DI B5\n_END"))
        self.shell(f"{ladder} write B10241=0")
        self.expect("qkrm-blocks read HEAT.TRK_IN_D", ["... = Good 0"])

    def test_a_device_that_gives_no_session_holds_no_download_up(self):
        """It knows no pairs. So with the module's tag it is no partner, but a rival."""
        self.seen = []
        file = "device TANK 7\nblock LT ADT at 0\npublish LT.OUT_1\n"
        self.shell("qkrm-blocks download -", file)
        group = Peer(self, self.module.settings["hse_group"], SM_PORT)
        device = Peer(self, address=group.address)
        Peer(self, port=FMS_PORT, address=group.address)  # which hears, and says nothing
        known = Host(self, self.module).identify()._replace(
            redundancy=2, index=9, address=address_field(group.address), tag=padded("PLC")
        )

        def answer():
            with contextlib.suppress(OSError):  # until the test closes the socket
                while True:
                    asked, host = group.socket.recvfrom(65535)
                    identity = struct.pack(">BBBBHH16s32s32sIHHIII", *known)
                    head = struct.pack(">BBHII", 1, asked[1], IDENTIFY & ~0x0300 | 0x0100, SMK, len(asked) + len(identity))
                    device.send(head + identity + asked[12:], *host)

        def duration():
            begin = time.monotonic()
            self.shell("qkrm-blocks download -", file)
            return time.monotonic() - begin

        usual = duration()
        threading.Thread(target=answer, daemon=True).start()
        self.assertLess(duration(), usual + 8)  # a host's patience is 10 s
        known = known._replace(tag=padded("TANK"))
        self.assertIn("has the tag TANK too", self.try_shell("qkrm-blocks download -", file).stderr)

    def test_values_find_their_way_after_each_download_behind_a_clear(self):
        """The links keep the numbers of VCRs that have gone, in another order than the file's."""
        control = f"qkrm-blocks --module={self.second_module().address}"
        field = "device TANK 7\nmacrocycle 100\nblock RACK HC\n IO_TYPE_R0 = 8AI\n MODE_BLK.TARGET = Auto\n"
        plant = "device CONTROL 2\nmacrocycle 100\n"
        for n in 1, 2, 3:
            field += f"block LT{n} AI at {n}\n XD_SCALE = 20 4 1211 2\n L_TYPE = 2\n CHANNEL = {n}\n"
            field += " MODE_BLK.TARGET = Auto\n"
            plant += f"block LIC{n} PID at {n}\nsubscribe LIC{n}.IN TANK/LT{n}.OUT\n"
        for published in (3,), (2, 3), (1, 2, 3):
            file = field + "".join(f"publish LT{n}.OUT\n" for n in published)
            self.shell("qkrm-blocks download -", file)
        steps = ["true", "qkrm-blocks clear", "true", f"{control} clear", "true", "true"]
        for level, step in enumerate(steps, 3):
            self.shell(f"{step}; qkrm-blocks download -", file)
            self.shell(f"{control} download -", plant)
            self.shell("; ".join(f"qkrm-rack set {n} {level}{n}.1%" for n in (1, 2, 3)))
            rows = [f"LIC{n}.IN = Good {level}{n}..." for n in (1, 2, 3)]
            self.expect(f"{control} read LIC1.IN LIC2.IN LIC3.IN", rows)

    def test_another_index_ends_a_value_and_no_alarm(self):
        """The index goes to a module with a copy of the file, as trains of equal tanks have."""
        second, third = self.second_module(), self.second_module()
        control = f"qkrm-blocks --module={second.address}"
        field = example("shared-field.blocks")
        self.shell("qkrm-rack set 1 60%")
        self.shell("qkrm-blocks download -", field)
        self.shell(f"{control} download examples/shared-control.blocks")
        self.expect(f"{control} read LIC.IN", ["... = Good 60..."])
        alerts = tempfile.NamedTemporaryFile()
        self.addCleanup(alerts.close)
        self.background("qkrm-blocks alerts", alerts)

        def told(text):
            wait_for(lambda: re.search(text, pathlib.Path(alerts.name).read_text()), text)

        self.shell("qkrm-rack set 1 80%")
        told("LT.HI_ALM .* active")
        lost = "CONTROL/LIC.IN no longer finds its value here"
        moved = re.sub(r"(?m)^device TANK \d+", "device TANK 9", field)
        for _ in "also", "again":
            self.assertIn(lost, self.shell("qkrm-blocks download -", moved))
        self.shell("qkrm-rack set 1 20%")
        told("LT.HI_ALM .* clear")

        copy = field.replace("device TANK ", "device TANK2 ")
        self.shell(f"qkrm-rack --rack={third.state}/rack set 1 40%")
        self.assertIn(lost, self.shell(f"qkrm-blocks --module={third.address} download -", copy))
        self.assertIn(lost, self.shell(f"qkrm-blocks --module={third.address} download -", copy))
        self.expect(f"qkrm-blocks --module={third.address} read LT.OUT.STATUS", ["... = Good"])
        time.sleep(1)
        self.assertIn("= Bad", self.shell(f"{control} read LIC.IN.STATUS"))

    def test_a_replaced_module_is_heard_when_its_blocks_have_computed(self):
        """Until then a selector has a good 0. A latch in the other module would keep it."""
        station = f"qkrm-blocks --module={self.second_module().address}"
        hill = "device FIELD 3\nmacrocycle 200" + block("RACK HC", "IO_TYPE_R0 = 8AI")
        hill += transmitter("LT1", 1, 1) + transmitter("LT2", 2, 2) + block("LEVEL SISEL at 60", "SELECT_TYPE = 5")
        hill += "\nlink LT1.OUT LEVEL.IN_1\nlink LT2.OUT LEVEL.IN_2\npublish LEVEL.OUT\n"
        low = "block LOW FMTH at 60\n EXPRESSION_1 = DO1 = and(AI1 < 40; good(AI1S))\n OP_CMD_FMTH = 1\n"
        low += " MODE_BLK.TARGET = Auto\nblock PUMP FFET at 90\n RESET_IN = Good 0\n MODE_BLK.TARGET = Auto\n"
        low += "subscribe LOW.IN_1 FIELD/LEVEL.OUT stale 10\nlink LOW.OUT_D1 PUMP.SET_IN\n"
        self.shell("qkrm-rack set 1 60%; qkrm-rack set 2 60%")
        self.shell("qkrm-blocks download -", hill)
        self.shell(f"{station} download -", "device STATION 2\nmacrocycle 200\n" + low)
        state = f"{station} read LOW.IN_1 PUMP.OUT_D.VALUE"
        for options in [], ["--factory-start"]:
            self.expect(state, ["LOW.IN_1 = Good 60...", "... = 0"])
            self.module.power_off()
            self.expect(state, ["LOW.IN_1 = Bad...", "... = 0"])
            self.module.power_on(*options)
            self.shell("qkrm-blocks download -", hill)
        self.expect(state, ["LOW.IN_1 = Good 60...", "... = 0"])

    def test_a_value_goes_by_its_name(self):
        """The file of the module that subscribes is due when another block has got the name, and only
        then. Of two pumps, the one at 300 runs."""
        control = f"qkrm-blocks --module={self.second_module().address}"
        show = "device CONTROL 2\nmacrocycle 100\nblock SHOW FMTH at 0\n MODE_BLK.TARGET = Auto\n"
        show += "subscribe SHOW.IN_D1 FIELD/P.OUT_D\nsubscribe SHOW.IN_D2 FIELD/Q.OUT_D\n"

        def behind(first, second):
            """How many inputs the tool names, and what P and Q are for the other module."""
            said = self.shell("qkrm-blocks download -", published_pumps(**{first: 300, second: 301}))
            time.sleep(2)
            values = self.shell(f"{control} read SHOW.IN_D1 SHOW.IN_D2")
            return said.count("no longer finds its value here"), *re.findall(r"= (Bad|Good.* \d)", values)

        runs, stands = "Good(0xC0:cascade) 1", "Good(0xC0:cascade) 0"
        self.shell("qkrm-rack set 200 on")
        self.shell("qkrm-blocks download -", published_pumps(P=300, Q=301))
        self.shell(f"{control} download -", show)
        for names in "P9 Q9", "P8 Q8", "P Q", "P9 Q9":
            self.assertEqual(behind(*names.split()), (0, runs, stands))
        self.assertEqual(behind("Q", "P"), (2, "Bad", "Bad"))
        self.shell(f"{control} download -", show)
        self.assertEqual(behind("Q", "P"), (0, stands, runs))

        # Other hosts leave the addresses as they are.
        self.shell("qkrm-blocks write P.BLOCK.TAG=X Q.BLOCK.TAG=P")
        self.shell("qkrm-blocks write X.BLOCK.TAG=Q")
        self.shell(f"{control} download -", show)
        self.assertEqual(behind("P", "Q"), (0, runs, stands))
        self.assertEqual(behind("Q", "P"), (2, "Bad", "Bad"))

    def test_a_renamed_value_in_other_units_is_another_one(self):
        """A pressure in the place of a level ends what the other module gets of that, also by way of a
        formula. What gets only another name, another range or other units goes on."""
        control = f"qkrm-blocks --module={self.second_module().address}"
        field = "device FIELD 3\nmacrocycle 100" + block("RACK HC", "IO_TYPE_R0 = 8AI") + transmitter("LT", 1, 0)
        field += block("ROOM FMTH at 20", "EXPRESSION_1 = AO1 = AI1", "OP_CMD_FMTH = 1")
        field += "\nlink LT.OUT ROOM.IN_1\npublish LT.OUT\npublish ROOM.OUT_1\n"
        show = "device CONTROL 2\nmacrocycle 100\nblock SHOW FMTH at 0\n MODE_BLK.TARGET = Auto\n"
        show += "subscribe SHOW.IN_1 FIELD/LT.OUT\nsubscribe SHOW.IN_2 FIELD/ROOM.OUT_1\n"

        def named(text, first, second):
            for old, new in ("LT", first), ("ROOM", second):
                text = re.sub(rf"\b{old}\b", new, text)
            return text

        self.shell("qkrm-rack set 1 50%")
        self.shell("qkrm-blocks download -", field)
        self.shell(f"{control} download -", show)
        percent, bar = "OUT_SCALE = 200 0 1342 1", "OUT_SCALE = 16 0 1137 2"
        for first, second, scale, missing, value in (
            ("LEVEL", "OFFICE", percent, 0, "Good"),
            ("LEVEL", "OFFICE", bar, 0, "Good"),
            ("LEVEL", "OFFICE", percent, 0, "Good"),
            ("PT", "HALL", bar, 2, "Bad"),
        ):
            with self.subTest(first=first, scale=scale):
                after = named(field, first, second).replace("L_TYPE", f"{scale}\n  L_TYPE")
                said = self.shell("qkrm-blocks download -", after)
                self.assertEqual(said.count("no longer finds its value here"), missing)
                self.expect(f"{control} read SHOW.IN_1 SHOW.IN_2", [f"... = {value}..."] * 2)
        self.shell(f"{control} download -", named(show, "PT", "HALL"))
        self.expect(f"{control} read SHOW.IN_1 SHOW.IN_2", ["... = Good 7.9..."] * 2)
        self.assertNotIn("no longer finds", self.shell("qkrm-blocks download -", after))

    def test_a_new_value_in_the_place_of_one_that_was_renamed_is_named(self):
        control = f"qkrm-blocks --module={self.second_module().address}"
        show = "device CONTROL 2\nmacrocycle 100\nblock SHOW FMTH at 0\nsubscribe SHOW.IN_D1 FIELD/OLD.OUT_D\n"
        for pumps in {"P": 300}, {"OLD": 300}:
            self.shell("qkrm-blocks download -", published_pumps(**pumps))
        self.shell(f"{control} download -", show)
        for pumps in {"Q": 301}, {"Q": 301, "P": 302}:
            said = self.shell("qkrm-blocks download -", published_pumps(**pumps))
            self.assertIn("CONTROL/SHOW.IN_D1 no longer finds its value here", said)

    def test_a_module_gets_its_file_while_its_publisher_is_silent(self):
        control = f"qkrm-blocks --module={self.second_module().address}"
        third = f"qkrm-blocks --module={self.second_module().address}"
        text, field = example("shared-control.blocks"), example("shared-field.blocks")
        other = text.replace("GAIN = 2", "GAIN = 3")
        self.shell("qkrm-rack set 1 60%; qkrm-blocks download examples/shared-field.blocks")
        self.shell(f"{control} download -", text)
        self.module.power_off()
        self.assertIn("TANK is silent: ", self.shell(f"{control} download -", other))
        self.assertEqual(self.shell(f"{control} read LIC.GAIN"), "LIC.GAIN = 3\n")
        for line, wrong in {
            "LIC.IN TANK/": "LIC.IN TNAK/",
            "TANK/LT.OUT": "TANK/LT2.OUT",
            "subscribe LIC.IN": "subscribe LIC.FF_VAL",
        }.items():
            refused = self.try_shell(f"{control} download -", text.replace(line, wrong))
            self.assertIn("line 22: no module has the tag T", refused.stderr)
        self.module.power_on()
        self.expect(f"{control} read LIC.IN LIC.GAIN", ["LIC.IN = Good 60...", "LIC.GAIN = 3"])

        renamed = text.replace("TANK/LT.", "TANK/LEVEL.")
        self.shell("qkrm-blocks download -", re.sub(r"\bLT\b", "LEVEL", field))
        self.shell(f"{control} download -", renamed)
        self.module.power_off()
        self.assertIn("TANK is silent: ", self.shell(f"{control} download -", renamed))
        self.assertIn("no module has the tag TANK", self.try_shell(f"{control} download -", text).stderr)
        self.shell(f"{third} download -", field.replace("device TANK", "device POND"))
        self.assertIn("no module has the tag TANK", self.try_shell(f"{control} download -", text).stderr)


if __name__ == "__main__":
    unittest.main()
