"""Ladder programs on analog, HART, temperature, pulse and remote modules, through their real bytes."""

import pathlib
import re
import unittest

from examples import PROJECT, ExampleTest, GuideTest, section
from module import wait_for

OUT = ",".join(map(str, range(8)))  # FD0 to FD7


class Guide(GuideTest):
    def test_pid_loop_settles_and_goes_on_after_a_power_loss(self):
        loop, _ = section("docs/ladder.md", "Analog and other modules").split("    $ kill")
        self.follow(loop)
        self.await_steady("qkrm-rack get 3", 13.6, 0.05)
        self.shell("qkrm-ladder write FS0=25")
        self.module.power_off()
        self.module.power_on()
        self.await_steady("qkrm-rack get 3", 8, 0.05)

    def test_an_interlock_trips_when_the_level_is_not_known(self):
        self.follow(section("docs/ladder.md", "An interlock that survives a pulled module"))
        self.shell("qkrm-rack remove 0.0")
        self.assertIn("slot 0.0 holds no 8AI module", self.try_shell("qkrm-ladder show").stderr)
        self.shell("qkrm-rack plug 0.0 8AI && qkrm-rack set 1 12mA")
        self.expect("qkrm-rack get 304", ["on"])
        waves = "for level in 9 11 9 11 9 11; do qkrm-rack set 1 $level%; sleep 0.5; qkrm-rack get 304; done"
        self.assertEqual(self.shell(waves), "off\n" * 6)
        self.expect("qkrm-rack get 304", ["on"])
        text = pathlib.Path(PROJECT, "examples/interlock.ladder").read_text()
        told = self.try_shell("qkrm-ladder download -", text.replace("module 0.0 8AI", "")).stderr
        self.assertIn("_AI has no module: LS20 names slot 0.0", told)
        self.expect("qkrm-rack get 304", ["off"])


class Modules(ExampleTest):
    def run_project(self, text):
        self.shell("qkrm-ladder download - && qkrm-ladder run", f"LDFF 0; STM 0\n{text}\n_END")

    def await_number(self, line, value, tolerance=0.05):
        def agrees():
            return abs(float(re.findall(r"-?\d[\d.]*", self.shell(line))[-1]) - value) < tolerance

        wait_for(agrees, f"{line} to give {value}")

    def test_a_current_is_scaled_on_its_way_through(self):
        self.shell("qkrm-rack set 2 12mA")
        self.run_project(f"""
            module 0.0 8AI
            channel 2 scale=-50..150
            module 0.1 4AO signal=0-20mA scale=0..200
            LS1 = 100
            _MAI 0,1,{OUT},0; MOVFF 2,1; _MAO 0,1,0,0,0,0,0,1,0,0,1""")
        self.await_number("qkrm-rack get 101", 5)
        self.module.power_off()
        self.shell("qkrm-rack set 2 16mA")
        self.module.power_on()
        self.await_number("qkrm-rack get 101", 10)
        self.assertIn("drops the module in slot 0.1", self.try_shell("qkrm-ladder download -", "_END").stderr)

    def test_what_a_dropped_module_has_on_goes_off(self):
        """It stays off when the module comes back. Frozen outputs wait for their release."""
        latch = "project LATCH\ninputs 20\noutputs 30\nLDC 200; STSC 300\n_END"
        for frozen in ("off", "on"):
            self.shell("qkrm-ladder download - && qkrm-ladder run", latch)
            self.assertEqual(self.shell("sleep 1; qkrm-rack get 300"), "off\n")
            self.shell("qkrm-rack set 200 on")
            self.expect("qkrm-rack get 300", ["on"])
            self.shell(f"qkrm-rack set 200 off; qkrm-ladder mode freeze-outputs {frozen}")
            told = self.try_shell("qkrm-ladder download -", "project LATCH\ninputs 20\n_END").stderr
            self.assertIn("its outputs from 300 on go off", told)
            self.assertEqual(self.shell("sleep 1; qkrm-rack get 300"), f"{frozen}\n")
            self.shell("qkrm-ladder mode freeze-outputs off")
            self.expect("qkrm-rack get 300", ["off"])

    def test_temperature_pulse_and_hart_modules(self):
        for slot, type in enumerate(("8Temp", "16Pul", "8HartIn", "8HartOut")):
            self.shell(f"qkrm-rack plug 1.{slot} {type}")
        self.shell("qkrm-rack set 1001 100C && qkrm-rack set 1218 12mA")
        self.run_project(f"""
            module 1.0 8Temp
            channel 1 sensor=154 unit=F scale=0..1000
            channel 2 burnout=low
            module 1.1 16Pul
            module 1.2 8HartIn scale=0..500 variables=0
            module 1.3 8HartOut scale=0..1000
            channel 2 behaviour=2
            LS0 = 1000
            LS1 = 1112
            LS2 = 1210
            LS3 = 1320
            FS3 = 0
            _TEMP 0,1,{OUT},0,0; MOVFF 1,0; MOVFF 2,4
            _ACC 0,1,1,2,2,3,1,3,4,5; MOVLF 4,1
            _AIh 0,1,{OUT},2,8; MOVFF 8,2; _AOh 0,1,{OUT},3,2,3""")
        self.await_number("qkrm-ladder read FS0", 212)
        self.await_number("qkrm-rack get 1328", 8)
        self.shell("qkrm-rack attach 1328 VALVE")  # a module without devices gets no settings
        for loop, behaviour in ((1318, 1), (1328, 2)):
            self.await_number(f"qkrm-rack show | grep -o '{loop} .*behaviour [0-9]*'", behaviour)
        self.shell("qkrm-rack set 1112 7p")
        self.shell("qkrm-rack fault sensor 1001 on && qkrm-rack fault sensor 1002 on")
        self.await_number("qkrm-ladder read FS1", 7)
        self.await_number("qkrm-ladder read FS0", 2250)
        self.await_number("qkrm-ladder read FS4", -450)
        told = self.try_shell("qkrm-ladder download -", "module 1.3 8HartOut scale=0..1000\n_END").stderr
        self.assertIn("no instruction drives the module in slot 1.3 any more", told)

    def test_a_slot_is_faulty_without_the_module_that_the_project_expects(self):
        """That is the one of its line; of digital points, the one that was there and has them."""
        self.shell("qkrm-rack plug 1.0 8DI && qkrm-rack plug 1.3 16DO")
        places = [(0, 0), (0, 1), (0, 2), (0, 3), (1, 0), (1, 1), (1, 2), (1, 3)]
        bools = [f"B{10300 + i}" for i in range(8)]
        text = f"""
            project PLACES
            module 0.0 8AI
            inputs 20 100 110 120 130
            outputs 30 121
            LS1 = 1
            LS2 = 2
            LS3 = 3
            LDFF 0; STM 0
            _STATUS 0,1, {",".join(name[1:] for name in bools)}, {",".join(f"{r},{s}" for r, s in places)}
            _END"""
        self.try_shell("qkrm-ladder download - && qkrm-ladder run", text)

        def expect(faults):
            rows = [f"{name} = {fault}" for name, fault in zip(bools, faults)]
            self.expect(f"qkrm-ladder read {' '.join(bools)}", rows)

        expect("01000111")  # 0.1 has no line, 1.1 and 1.2 are empty, and 1.3 has outputs
        for place, type in {"1.1": "16DI", "1.2": "8DI4DO", "1.3": "16DI"}.items():
            self.shell(f"qkrm-rack plug {place} {type}")
        expect("01000000")
        for place, type in {"0.0": "4AO", "0.2": "8DI", "1.0": "16DI"}.items():
            self.shell(f"qkrm-rack plug {place} {type}")
        expect("11101000")
        self.shell("qkrm-rack remove 0.3 && qkrm-rack remove 1.2")
        expect("11111010")
        self.try_shell("qkrm-ladder download -", text)
        expect("11010010")
        self.shell("qkrm-rack plug 0.3 16DO && qkrm-rack plug 1.2 8DI4DO")
        expect("11000000")
        self.shell("qkrm-rack supply 1 failed")
        expect("11001111")

    def test_blocks_on_the_same_digital_modules(self):
        """The tool asks the module what it has: this machine's rack file may be another's."""

        def load_ladder():
            self.shell("QKRM_RACK=/elsewhere qkrm-ladder download examples/motor.ladder && qkrm-ladder run")

        def load_blocks():
            self.shell(
                "qkrm-blocks download -",
                """
                device SHARED 7
                macrocycle 200
                block RACK HC
                  IO_TYPE_R0 = 8AI 4AO 16DI 16DO
                  MODE_BLK.TARGET = Auto
                block LAMP DO at 50
                  CHANNEL = 312
                """,
            )

        for first, second in ((load_blocks, load_ladder), (load_ladder, load_blocks)):
            first()
            second()
            self.shell("qkrm-rack set 201 on; qkrm-rack set 200 on")
            self.expect("qkrm-rack get 300", ["on"])
            self.shell("qkrm-rack set 200 off && qkrm-rack set 201 off")
            self.expect("qkrm-rack get 300", ["off"])
            self.module.power_off()
            self.module.power_on("--factory-start")

    def test_remote_modules(self):
        self.module.power_off()
        self.shell("qkrm-rack new remote")
        for slot, type in enumerate(("8AI_IOR", "8AO_IOR", "16DO_IOR", "16DI_IOR")):
            self.shell(f"qkrm-rack plug 0.{slot} {type}")
        self.shell("qkrm-rack set 3 12mA")
        self.module.power_on()
        self.run_project(f"""
            module 0.0 8AI_IOR
            module 0.1 8AO_IOR scale=0..200 safe=low
            outputs 20 21
            inputs 30
            LS1 = 100
            STC 205
            LDC 225; STM 9  # the state of that point
            LDC 320; STM 10300
            _MAIx 0,1,{OUT},0,0; MOVFF 3,1; _MAOx 0,1,1,0,0,0,1,0,0,0,0,1""")
        self.await_number("qkrm-rack get 100", 8)
        self.expect("qkrm-rack get 205", ["on"])
        self.expect("qkrm-ladder read B10300", ["B10300 = 0"])
        self.shell("qkrm-rack remove 0.3")
        self.expect("qkrm-ladder read B10300", ["B10300 = 1"])

    def test_long_lists_take_several_commands(self):
        types = ["8AI"] * 13 + ["4AO"] * 15 + ["8Temp"] * 9 + ["16Pul"] * 5 + ["8HartOut"] * 15
        lines = [f"module {n // 4}.{n % 4} {type}\n" for n, type in enumerate(types)]
        result = self.try_shell("qkrm-ladder download -", "".join(lines) + "_END")
        self.assertEqual(result.returncode, 0, result.stderr)
        self.assertIn("line 2: slot 0.1 holds no 8AI module", result.stderr)

    def test_mistakes_are_explained(self):
        for text, reason in {
            "module 0.0 8DI": "line 1: say",
            "module 0.4 8AI": "no such module in that slot",
            "module 0.0 8AI scale=5..5": "scale=5..5: a range must rise",
            "module 0.0 8AI safe=low": "no setting of such a module",
            "module 0.1 4AO\nchannel 4": "line 2: the module's channels are 0 to 3",
            "module 0.2 8AI\ninputs 20": "line 1: slot 0.2 has group 20 already",
            "module 1.0 8Temp scale=0..5000": "the 8Temp modules: the module refuses it",
            "outputs 30\nSTC 300\nSTRC 300; LDC 300; STC 300\nLDFF 0; STC 300": "line 4: output 300 has a coil already in line 2",
            2 * f"_AOh 0,1,{OUT},3,2,3\n": "line 2: LS3 names what the _AOh in line 1 drives already",
        }.items():
            self.assertIn(reason, self.try_shell("qkrm-ladder download -", text + "\n_END").stderr)


if __name__ == "__main__":
    unittest.main()
