"""Ordinary edits of a running plant's block file, at random, and what a block is known by and keeps
when its tag, its type or its neighbours change. What moves valves and motors has files of its own.

EDITS in the environment makes the random test as long as one likes, and SEED repeats one
(docs/endurance.md).
"""

import os
import random
import re
import time
import unittest

from plant_edits import (
    AT_ONCE,
    DOOR,
    HUNT,
    KNOWN,
    LOWER,
    OVEN,
    PLANT,
    SPLITTER_AT,
    EditTest,
    between,
    block,
    controller,
    edited,
    new_tags,
    transmitter,
    without,
)

def other_type(*types):
    """One of these types becomes the other."""
    tag, old = random.choice(re.findall(rf"(?m)^block (\w+) ({'|'.join(types)}) ", PLANT))
    new = random.choice([type for type in types if type != old])
    return [(f"block {tag} {old} ", f"block {tag} {new} ")]


def other_tags(*tags):
    """The tags go round."""
    following = dict(zip(tags, tags[1:] + tags[:1]))
    return [(re.compile(rf"\b({'|'.join(tags)})\b"), lambda found: following[found[0]])]


def without_slave():
    return [
        (controller("FIC", 70, 50, 2, "Cas+Auto"), ""),
        (re.compile(r"link QIC.OUT FIC.CAS_IN\n.*\n.*\nlink FIC.OUT"), "link QIC.OUT"),
        ("FV.BKCAL_OUT FIC", "FV.BKCAL_OUT QIC"),
    ]


def without_override():
    return [
        ("link PIC.OUT LOWER.IN_2\nlink LOWER.OUT FV.CAS_IN\n", ""),
        ("FIC.OUT LOWER.IN_1", "FIC.OUT FV.CAS_IN"),
        ("link FV.BKCAL_OUT PIC.BKCAL_IN\n", ""),
        (LOWER, ""),
    ]


def out_of_service():
    """A setting for which a block has to go out of service: options, or a scale's decimals."""
    tag, type = random.choice(re.findall(r"(?m)^block (\w+) (AI|AO|PID) ", PLANT))
    if type == "PID":
        return [(re.compile(rf"(?m)^(block {tag} .*)$"), r"\1\n  CONTROL_OPTS = 0x0A")]
    return [(re.compile(rf"(?m)^(block {tag} .*\n(?:  .*\n)*?  XD_SCALE = .*) \d$"), r"\1 0")]


def other_contact():
    """The button of a new pump, at the terminal of the door."""
    button = block("BUTTON DI at 35", "CHANNEL = 201", "IO_OPTS = 0")
    pump = block("PUMP DO at 152", "CHANNEL = 301").replace("Auto", "Cas+Auto")
    return [(DOOR, f"{button}{pump}\nlink BUTTON.OUT_D PUMP.CAS_IN_D")]


def other_transmitter():
    """A dial that limits a valve, at the terminal of the oven."""
    dial, link = transmitter("DIAL", 7, 36) + "\n  OUT_SCALE = 100 0 1342 2", "link LOWER.OUT "
    return [(OVEN, dial), (link, f"link DIAL.OUT LOWER.IN_3\n{link}")]


def moved(tag, terminal, setting, other):
    """An input with another tag and terminal. Its own gets a device with another setting."""

    def both(found):
        old = found[0].replace(f"block {tag} ", f"block OTHER_{tag} ").replace(setting, other)
        new = found[0].replace(f"block {tag} ", f"block {tag}_1 ")
        return old + re.sub("CHANNEL = .*", f"CHANNEL = {terminal}", new)

    return [
        (re.compile(rf"(?m)^block {tag} .*\n(  .*\n)+"), both),
        (f"link {tag}.", f"link {tag}_1."),
    ]


def moved_conditions():
    """Up, and down again with the file after this one. One may rest for a setting meanwhile."""
    up = re.compile(r"(?<=GATE.IN_D)\d"), lambda found: str(int(found[0]) - 1)
    return [up, ("STATUS_OPTS = 0", "STATUS_OPTS = 8")][: random.choice([1, 2])]


def latched():
    """Nobody presses a button of the latch. It also resets a total."""
    latch = block("LATCH FFET at 84", "SET_IN = Good 0", "RESET_IN = Good 0")
    links = "\nlink LATCH.OUT_D BATCH.RESET_IN\nlink LATCH.OUT_D MOTOR"
    return [("\n  RESET_IN = Good 0", ""), ("\nlink TIMER.OUT_D MOTOR", latch + links)]


def delayed():
    """A motor that stands, and a lamp that is on, get one timer or two. A pulse would put the lamp off."""
    output, input = random.choice([("GATE.OUT_D", "FAN.CAS_IN_D"), ("READY.OUT_D", "LAMP.CAS_IN_D")])
    tags, timers, links = ["DELAY", "SECOND"][: random.choice([1, 2])], "", ""
    for tag, source in zip(tags, [output, "DELAY.OUT_D"]):
        timers += block(f"{tag} STIME at 100", f"TIMER_TYPE = {random.randrange(6)}", "TIMER_SP = 3")
        links += f"link {source} {tag}.IN_D1\n"
    return [(f"link {output} {input}\n", f"{timers}\n{links}link {tags[-1]}.OUT_D {input}\n")]


EDITS = {
    "a block behind a transmitter": lambda: between("LT.OUT", "LIC.IN"),
    "a block before a valve": lambda: between("LIC.OUT", "LV.CAS_IN"),
    "a block before a splitter": lambda: between("TIC.OUT", "SPLIT.CAS_IN"),
    "a block behind a splitter": lambda: between("SPLIT.OUT_1", "COOLING.CAS_IN"),
    "another block behind a splitter": lambda: between("SPLIT.OUT_2", "HEATING.CAS_IN"),
    "a block before a slave": lambda: between("QIC.OUT", "FIC.CAS_IN"),
    "another controller": lambda: other_type("PID", "EPID"),
    "another input block": lambda: other_type("AI", "EAI"),
    "another logic block": lambda: [("TIMER STIME", "TIMER DDT"), ("TIMER.OUT_D", "TIMER.OUT_D1")],
    "conditions at other inputs": moved_conditions,
    "a latch before a motor": latched,
    "a timer before a motor": delayed,
    "no slave": without_slave,
    "no override": without_override,
    "another contact": other_contact,
    "another transmitter": other_transmitter,
    "a contact at another terminal": lambda: moved("START", 203, "PV_FTIME = 0", "PV_FTIME = 1"),
    "a transmitter at another terminal": lambda: moved("PT", 6, "L_TYPE = 2", "L_TYPE = 2\n  LOW_CUT = 1"),
    "no loop": lambda: without(*"QT FT PT HEAD CURVE QIC FIC PIC LOWER FV".split()),
    "a shorter curve": lambda: [(" 80 200", " 200")],
    "a module less": lambda: [("8Temp 8DI", "8Temp")],
    "other tags for valves": lambda: other_tags("LV", "COOLING", "HEATING", "FV"),
    "other tags for a loop": lambda: [(re.compile(r"\bL(T|IC|V)\b"), r"M\1")],
    "a setting out of service": out_of_service,
    "a scale and a filter": lambda: [("CHANNEL = 1002", "OUT_SCALE = 300 0 1001 1\n  PV_FTIME = 1\n  CHANNEL = 1002")],
}

# With another type and another tag at once it is a new one, which has the file's setpoint.
NEW_CONTROLLER = {"another controller", "other tags for a loop"}


def tags_of(text):
    return re.findall(r"(?m)^block (\w+)", text)


class BlockEdits(EditTest):
    def start_plant(self):
        self.shell("qkrm-rack plug 1.0 8Temp; qkrm-rack set 1002 45C; qkrm-rack plug 1.1 8DI")
        self.shell("qkrm-rack set 200 on; qkrm-rack set 3 50%")
        self.shell("qkrm-rack set 203 on; qkrm-rack set 204 on")
        self.shell("qkrm-rack set 6 50%; qkrm-rack set 7 90%")
        self.shell("qkrm-blocks download -", PLANT)
        for process in "100 1", "102 2", "103 4 lag=1", "103 5 lag=4":
            self.background(f"qkrm-rack simulate {process}")
        self.await_steady("qkrm-blocks read QT.OUT.VALUE", 50, 0.1)
        self.await_steady("qkrm-blocks read TT.OUT.VALUE", 60, 0.1)
        # The file says otherwise.
        self.shell("qkrm-blocks write LIC.SP.VALUE=45 TIC.MODE_BLK.TARGET=Man")
        self.await_steady("qkrm-blocks read LT.OUT.VALUE", 45, 0.1)

    def all_settings(self):
        """Of all blocks in the plant, but for those that the blocks or operators change."""
        names, changing = [], r"MODE_BLK|OP_CMD|SP$|OUT|SIMULATE"
        for tag, type in re.findall(r"(?m)^block (\w+) (\w+)", PLANT):
            rows = re.split(r"(?m)^(?= {0,2}\d+ )", self.shell(f"qkrm-blocks blocks {type}"))
            names += [f"{tag}.{row.split()[1]}" for row in rows if "at first" in row]
        read = self.shell(f"qkrm-blocks read {' '.join(names)}").splitlines()
        return dict(row.split(" = ", 1) for row in read if not re.search(changing, row.split(" = ")[0]))

    def positions(self):
        """Of all valves, in %, also while no block has them."""
        read = self.shell("for valve in 100 101 102 103; do qkrm-rack get $valve; done")
        return [(float(current) - 4) / 0.16 for current in re.findall("(.*) mA", read)]

    def test_moves_no_output_that_the_file_does_not_ask_for(self):
        """The second and third edit of a file may come with the first one, or after it."""
        self.start_plant()
        edits, said = int(os.environ.get("EDITS", 4)), ""
        while edits > 0:
            names, files = random.sample(list(EDITS), random.choice([1, 1, 2, 3])), [PLANT]
            edits -= len(names)
            if NEW_CONTROLLER <= set(names):
                names.remove(min(NEW_CONTROLLER))
            for name in sorted(names, key=list(EDITS).index):  # other tags come last
                files.append(edited(files[-1], EDITS[name]()) or files[-1])
                if random.random() < 0.7:
                    del files[1:-1]
            self.shell(f"qkrm-blocks write TIC.OUT.VALUE={random.choice(SPLITTER_AT)}")
            time.sleep(1)  # until the valves are there
            settings = self.all_settings()
            if random.random() < 0.3 and (file := edited(files[-1], random.choice(AT_ONCE))):
                files += [file, files[-1]]  # settings and links at once, and back
            for step, file in enumerate([*files[1:], PLANT]):
                with self.subTest(names, step=step, text=file):
                    before = self.positions()
                    said += self.download(file)
                    for old, new in zip(before, self.positions()):
                        self.assertAlmostEqual(old, new, delta=HUNT)
            with self.subTest(names, files=files):  # the file of before brings the settings of before
                changed = {name for name, value in self.all_settings().items() if value != settings[name]}
                self.assertLessEqual(changed, set(re.findall("(?m)^(.*) stays .* its line has gone$", said)))

    def assert_are_known(self, changes, *new):
        """Each block of the edited file is the one that has had the tag without NEW_, or a new one.
        An operator's ALERT_KEY tells which it has been."""
        keys = {tag: str(key) for key, tag in enumerate(tags_of(KNOWN), 1)}
        self.shell("qkrm-blocks download -", KNOWN)
        self.shell("qkrm-blocks write " + " ".join(f"{tag}.ALERT_KEY={key}" for tag, key in keys.items()))
        file = edited(KNOWN, changes)
        said = self.shell("qkrm-blocks download -", file)
        rows = self.shell("qkrm-blocks read " + " ".join(f"{tag}.ALERT_KEY" for tag in tags_of(file)))
        read = dict(re.findall(r"(\w+)\.ALERT_KEY = (\d+)", rows))
        expected = {tag: keys.get(tag.removeprefix("NEW_"), "0") for tag in read}
        self.assertEqual(read, expected | dict.fromkeys(new, "0"), said)

    def test_a_block_is_known_by_what_it_measures_and_moves(self):
        """Whatever its tag is, and though its neighbours come, go or get other types."""
        inputs, controllers = re.compile("(?<=T )AI"), re.compile("(?<=block [LQ]IC )PID")
        second = block("MEAN SISEL at 30", "SELECT_TYPE = 5") + "\nlink LT.OUT MEAN.IN_1\n"
        second += "link QT.OUT MEAN.IN_2\nlink MEAN.OUT LIC.IN\nlink LT.OUT QIC.FF_VAL\n"
        for changes, *tags in (
            ([], *tags_of(KNOWN)),
            ([(inputs, "EAI")], "PROGRAM", "LIC", "LV", "LAG", "QIC", "FIC", "FV", "BATCH"),
            ([(controllers, "EPID")], "LT", "PROGRAM", "LV", "QT", "LAG", "FT", "FIC", "FV"),
            ([("link LT.OUT LIC.IN\n", second)], *tags_of(KNOWN)),
            ([("link LT.OUT LIC.IN\n", second), ("publish FT.OUT\n", "")], "LT", "QT", "FT"),
            ([("CHANNEL = 100\n", "CHANNEL = 101\n")], "LT", "PROGRAM", "LIC"),
            ([("link LT.OUT LIC.IN\n", transmitter("SPARE", 2, 20) + "\nlink SPARE.OUT LIC.IN\n")], "LT"),
            ([("LT.OUT HIGHER.IN_1", "LT.OUT HIGHER.IN_3")], "LT", "QT"),
            ([("HIGHER.IN_1\nlink QT", "HIGHER.IN_2\nlink QT"), ("QT.OUT HIGHER.IN_2", "QT.OUT HIGHER.IN_1")], "LT", "QT"),
            ([("LIC.OUT LV", "LIC.OUT FV"), ("FIC.OUT FV", "FIC.OUT LV")], "LT", "QT", "FT"),
            (without_slave(), "QT", "LAG", "QIC", "FV"),
            ([(block("BATCH SINTG at 85"), ""), ("link FT.OUT BATCH.IN_1\n", "")], "SHIFT"),
        ):
            with self.subTest(changes=changes, tags=tags):
                self.assert_are_known(changes + new_tags(*tags))

    def test_a_transmitter_that_the_ladder_reads_may_get_another_tag(self):
        self.shell("qkrm-ladder download - && qkrm-ladder run", "block AI FS1 B1\n_END")
        file = KNOWN + block("LOGIC 1131 at 90") + "\nlink LT.OUT LOGIC.FFB_AI_1\n"
        self.shell("qkrm-blocks download -", file)
        said = self.shell("qkrm-blocks download -", edited(file, new_tags("LT")))
        self.assertIn("LT is now called NEW_LT\n", said)

    def test_another_device_or_loop_has_nothing_of_the_one_before(self):
        """Though it has the same valve, transmitter or buttons."""
        motor = [("CHANNEL = 300", "CHANNEL = 301"), *new_tags("LATCH", "MOTOR")]
        loop = new_tags("LT", "LIC", "LV")
        self.shell("qkrm-blocks download -", KNOWN)
        self.shell("qkrm-rack set 200 on")
        self.expect("qkrm-rack get 300", ["on"])
        self.shell("qkrm-rack set 200 off")
        transmitter = ("CHANNEL = 1\n", "CHANNEL = 2\n")
        new = "NEW_LATCH", "NEW_MOTOR", "NEW_LT", "NEW_LIC"
        self.assert_are_known([transmitter, *motor, *loop], *new)
        self.expect("qkrm-blocks read NEW_LATCH.MODE_BLK.ACTUAL", ["... = Auto"])
        self.expect("qkrm-rack get 300; qkrm-rack get 301", ["off", "off"])
        self.assert_are_known([("CHANNEL = 100\n", "CHANNEL = 101\n"), *loop], "NEW_LIC", "NEW_LV")

    def test_what_stays_in_a_block_of_another_type_is_named_once(self):
        file = self.start_loop().replace("LIC PID", "LIC EPID")
        self.shell("qkrm-blocks write LIC.GAIN=2")
        self.assertEqual(self.shell("qkrm-blocks download -", file).count("LIC.GAIN stays 2"), 1)

    def test_a_controller_of_another_type_keeps_what_the_file_leaves_to_operators(self):
        file = re.sub(r"\n  (GAIN|SP.VALUE) = .*", "", self.start_loop())
        values = "qkrm-blocks read LIC.GAIN LIC.RESET LIC.SP.VALUE LIC.SP_HI_LIM LIC.MODE_BLK.TARGET"
        self.shell("qkrm-blocks write LIC.RESET=70000 LIC.SP_HI_LIM=95")
        before = self.shell(values)
        for options in "0", "0x0A":  # with these its setpoint follows the measured value in Man
            for type in "PID", "EPID":
                with self.subTest(options=options, type=type):
                    line = f"block LIC {type} at 60\n  CONTROL_OPTS = {options}"
                    self.download(file.replace("block LIC PID at 60", line))
                    self.assertEqual(self.shell(values), before)

    def test_a_transmitter_of_another_type_has_that_types_alarms_unless_a_person_has_set_them(self):
        """An EAI tells an interlock of its limits, which an AI begins without."""
        file = self.start_loop()
        lamp = block("LAMP DO at 140", "CHANNEL = 300").replace("Auto", "Cas+Auto")
        lamp += "\nlink LT.OUT_ALM LAMP.CAS_IN_D\n"  # an output that only an EAI has
        for type, disabled, more in ("EAI", "0x0000", lamp), ("AI", "0x009E", ""):
            self.download(file.replace("LT AI", f"LT {type}") + more)
            self.expect("qkrm-blocks read LT.ALARM_SUM.DISABLED", [f"... = {disabled}..."])
        self.shell("qkrm-blocks write LT.ALARM_SUM.DISABLED=0x0002")
        self.download(file.replace("LT AI", "LT EAI"))
        self.expect("qkrm-blocks read LT.ALARM_SUM.DISABLED", ["... = 0x0002..."])

    def test_what_an_operator_has_set_stays_where_it_depends_on_more_of_that(self):
        """The setpoint lies beyond the limit of a new block, an input has no link, and BIAS is at
        another place in the other type."""
        file = self.start_loop()
        lines = r"EPID\1\n  PV_SCALE = 500 0 1342 1\n  BIAS = 5"
        file = re.sub("(?<=LIC )PID( at .*)", lines, file)
        self.shell("qkrm-blocks download -", file)
        self.shell("qkrm-blocks write LIC.SP_HI_LIM=500 LIC.SP.VALUE=300 LIC.BIAS=7")
        self.shell("qkrm-blocks write 'LIC.TRK_VAL=Good 40'")
        values = "qkrm-blocks read LIC.SP.VALUE LIC.SP_HI_LIM LIC.BIAS LIC.TRK_VAL"
        before = self.shell(values)
        said = self.shell("qkrm-blocks download -", file.replace("EPID", "APID"))
        self.assertEqual(self.shell(values), before)
        self.assertIn("LIC.SP.VALUE stays 300, the file has 70\n", said)
        self.assertIn("LIC is an APID now\n", said)
        self.assertIn("LIC.BIAS stays 7, the file has 5\n", said)

    def test_two_controllers_that_exchange_their_types_keep_their_gains(self):
        """Their lines are the same: the file leaves the gains to operators."""
        file = re.sub(r"\n  (GAIN|SP.VALUE) = .*", "", self.start_loops())
        file = file.replace("FIC PID", "FIC EPID")
        self.shell("qkrm-blocks download -", file)
        self.shell("qkrm-blocks write LIC.GAIN=2 FIC.GAIN=5")
        types = {"LIC PID": "LIC EPID", "FIC EPID": "FIC PID"}
        self.download(re.sub("|".join(types), lambda found: types[found[0]], file))
        self.expect("qkrm-blocks read LIC.GAIN FIC.GAIN", ["... = 2", "... = 5"])


if __name__ == "__main__":
    unittest.main()
