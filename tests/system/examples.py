"""Runs the examples of documents and help texts as they stand there.

A line that begins with "$ " is typed into a shell in the project's folder; the lines behind it are
what it prints, with "..." for any text. A line that ends with "&" runs until "kill $!" or the test's
end. A plant needs time, so a command is repeated until it prints what the text says; one with the
comment "until Ctrl-C" is interrupted when it has. A download is typed once: it tells what it changes.
"""

import os
import pathlib
import re
import signal
import subprocess
import tempfile
import time

from module import PATIENCE, ModuleTest, wait_for

PROJECT = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
TOOLS = os.path.dirname(os.environ["LADDER_TOOL"])


def section(document, heading):
    """The text under a heading of a document of the project."""
    with open(os.path.join(PROJECT, document)) as file:
        return re.search(rf"(?ms)^#+ {re.escape(heading)}\n(.*?)(?=^#|\Z)", file.read())[1]


def dialogue(text):
    """The commands of a text, each with the lines that it prints."""
    found = re.findall(r"(?m)^( +)\$ (.*)\n((?:\1(?!\$ ).*\S.*\n)*)", text)
    assert found, f"no example in {text}"
    return [(line, [row.strip() for row in rows.splitlines()]) for _, line, rows in found]


def agrees(output, rows):
    """Whether a command has printed these lines."""
    pattern = re.escape("\n".join(rows)).replace(re.escape("..."), ".*")
    return re.fullmatch(pattern, "\n".join(row.strip() for row in output.splitlines()), re.DOTALL)


class ExampleTest(ModuleTest):
    """A module on the rack that ./run furnishes, and a person's shell beside it."""

    def setUp(self):
        super().setUp()
        self.places = {"127.0.0.1": self.module.address}  # in the texts, and in this test
        self.shell("qkrm-rack furnish")
        self.module.power_on()

    def second_module(self):
        """The one that the texts start with a directory and addresses of its own."""
        second = self.another_module(hse_group=self.module.settings["hse_group"])
        self.places |= {"127.0.0.2": second.address, "/tmp/second": second.state}
        self.shell(f"qkrm-rack --rack={second.state}/rack furnish")
        second.power_on()
        return second

    def options(self):
        environment = self.module.environment() | {"PATH": TOOLS + os.pathsep + os.environ["PATH"]}
        return {"shell": True, "cwd": PROJECT, "env": environment, "text": True}

    def try_shell(self, line, text=""):
        """For commands that end soon: to look for leaks then would take half of their time. A person
        ends the last line of a text, too."""
        text += "\n" * (text != "" and not text.endswith("\n"))
        options = self.options()
        options["env"].setdefault("ASAN_OPTIONS", "detect_leaks=0")
        return subprocess.run(line, input=text, capture_output=True, timeout=PATIENCE, **options)

    def shell(self, line, text=""):
        """Answers what a command prints, which must succeed without a complaint."""
        result = self.try_shell(line, text)
        self.assertEqual((result.returncode, result.stderr), (0, ""), line)
        return result.stdout

    def background(self, line, stdout=subprocess.DEVNULL):
        process = subprocess.Popen(f"exec {line}", stdout=stdout, **self.options())
        self.addCleanup(process.wait)
        self.addCleanup(process.kill)
        return process

    def await_rows(self, line, rows, output):
        """Waits until `output` answers these lines."""
        printed = ""

        def as_expected():
            nonlocal printed
            printed = output()
            return agrees(printed, rows)

        try:
            wait_for(as_expected, "its output")
        except AssertionError as failure:
            raise AssertionError(f"{line} printed {printed!r}, not {rows}: {failure}") from None

    def expect(self, line, rows):
        """Repeats a command until it prints these lines. Modbus masters and SNMP managers fail while
        their module is not ready for them."""
        may_fail = line.startswith(("mbpoll", "snmp"))
        self.await_rows(line, rows, lambda: self.try_shell(line).stdout if may_fail else self.shell(line))

    def await_steady(self, line, value, tolerance):
        """Waits until the last number that a command prints has stayed at a value for a while."""
        last_away = time.monotonic()

        def steady():
            nonlocal last_away
            if abs(float(re.findall(r"-?\d[\d.]*", self.shell(line))[-1]) - value) > tolerance:
                last_away = time.monotonic()
            return time.monotonic() - last_away > 3

        wait_for(steady, f"{line} to stay at {value}")

    def expect_in_time(self, line, rows):
        """Lets a command run until it has printed these lines, and interrupts it."""
        with tempfile.NamedTemporaryFile() as output:
            process = self.background(line, output)
            self.await_rows(line, rows, pathlib.Path(output.name).read_text)
            process.send_signal(signal.SIGINT)
            self.assertEqual(process.wait(PATIENCE), 0)

    def follow(self, text):
        text = re.sub("|".join(map(re.escape, self.places)), lambda m: self.places[m[0]], text)
        for line, rows in dialogue(text):
            line, _, comment = (part.strip() for part in line.partition("  #"))
            if line.endswith("&"):
                self.started = self.background(line[:-1])
            elif line == "kill $!":
                self.started.kill()
                self.started.wait()
            elif " download " in line:
                done = self.try_shell(f"exec 2>&1; {line}")
                self.assertEqual(done.returncode, 0, done.stdout)
                self.assertTrue(agrees(done.stdout, rows), f"{line} printed {done.stdout}, not {rows}")
            elif "until Ctrl-C" in comment:
                self.expect_in_time(line, rows)
            else:
                self.expect(line, rows)


class GuideTest(ExampleTest):
    """Who opens a guide comes from the README: its loop and its ladder program run."""

    def setUp(self):
        super().setUp()
        self.follow(section("README.md", "A first control loop"))
        self.follow(section("README.md", "A first ladder program"))
