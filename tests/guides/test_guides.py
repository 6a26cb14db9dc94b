"""Follows the guides for developers step by step, and runs the tests that they promise.

A step names a file and shows the code that belongs there, which goes to the others of its kind. The
tree stays as it is: changed files are copies in a folder of their own, compiled as the build does.
"""

import json
import os
import pathlib
import re
import shlex
import subprocess
import tempfile
import unittest

PROJECT = pathlib.Path(__file__).parents[2]
BUILD = pathlib.Path(os.environ["BUILD"])
PLACES = {
    "struct": r"(?m)^(?=constexpr Row ROWS)",
    "row<": r"(?s)^.*\n    row<.*?\),\n",
    "&k": r"(?s)^.*\n    &k[^\n]*\n",
    "extern": r"(?s)^.*\nextern[^\n]*\n",
    "PARAMETER_NAME": r"(?s)^.*\nPARAMETER_NAME.*?;\n",
    "    IO_": r"(?s)^.*?\n(?=    IO_TYPES,)",
    "    /*": r"(?s)^.*\n    /\* [^\n]*\n",
}


def output(*command, folder=BUILD):
    result = subprocess.run(command, cwd=folder, capture_output=True, text=True)
    assert result.returncode == 0, result.stdout + result.stderr
    return result.stdout


class Guides(unittest.TestCase):
    def setUp(self):
        self.copy = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))

    def text(self, file):
        changed = self.copy / file
        return changed if changed.exists() else PROJECT / file

    def write(self, file, text):
        (self.copy / file).parent.mkdir(parents=True, exist_ok=True)
        (self.copy / file).write_text(text)

    def follow(self, guide, words=()):
        """Answers the source files that it adds or changes. `words` take the place of others."""
        file = None
        text = (PROJECT / guide).read_text()
        for old, new in words:
            self.assertIn(old, text)
            text = text.replace(old, new)
        paragraphs = r"(?m)((?:^ {7}.*\n|^\n(?= {7}))+)|^(?! {7})(.+)$"
        for code, prose in re.findall(paragraphs, text):
            if code.strip():
                self.insert(file, re.sub(r"(?m)^ {7}", "", code).strip("\n") + "\n")
            for path in re.findall(r"`([\w/]+\.(?:h|cpp))`", prose):
                file = path if "/" in path else file
        for file, old, new in re.findall(r"(?s)`([^`]+)`,\s+where `([^`]+)`\s+becomes\s+`(.*?)`", text):
            before = self.text(file).read_text()
            self.assertIn(old, before)
            self.write(file, before.replace(old, new))
        return [path.relative_to(self.copy) for path in self.copy.rglob("*.cpp")]

    def insert(self, file, code):
        if not self.text(file).exists():
            return self.write(file, code)
        text = self.text(file).read_text()
        place = next(place for start, place in PLACES.items() if code.startswith(start))
        at = re.search(place, text).end()
        self.write(file, text[:at] + code + text[at:])

    def build(self, target, sources):
        """The target with these sources in place of the tree's."""
        commands = {}
        for entry in json.loads((BUILD / "compile_commands.json").read_text()):
            commands[pathlib.Path(entry["file"]).relative_to(PROJECT)] = entry["command"]
        objects, replaced = [], []
        for source in sources:
            like = source if source in commands else next(
                other for other in commands if other.parent == source.parent
            )
            command = shlex.split(commands[like])
            replaced.append(command[command.index("-o") + 1] if source in commands else "")
            command[command.index("-o") + 1] = f"{self.copy}/{source.name}.o"
            command[command.index("-c") + 1] = f"{self.copy}/{source}"
            first = next(i for i, option in enumerate(command) if option.startswith("-I"))
            folders = [*self.copy.glob("*/include"), PROJECT / source.parent]
            command[first:first] = [f"-I{folder}" for folder in folders]
            output(*command)
            objects.append(f"{self.copy}/{source.name}.o")
        link = output(os.environ["NINJA"], "-t", "commands", target).splitlines()[-1]
        link = " ".join(word for word in link.split(" ") if word not in replaced)
        output("sh", "-c", re.sub(r" -o \S+", f" {' '.join(objects)} -o {self.copy}/program", link))

    def run_cases(self, pattern):
        program = self.copy / "program"
        names = re.findall(r"(?m)^(\S+\.)\n((?:  .*\n)+)", output(program, "--gtest_list_tests"))
        cases = [group + line.split()[0] for group, lines in names for line in lines.splitlines()]
        cases = [case for case in cases if re.search(pattern, case)]
        for case in cases:
            output(program, f"--gtest_filter={case}")
        return len(cases)

    def test_adding_a_block(self):
        self.build("registry_blocks_test", self.follow("docs/adding-a-block.md"))
        self.assertGreaterEqual(self.run_cases("/MEAN$"), 7)

    def test_adding_a_module(self):
        self.follow("docs/adding-a-module.md")
        analog = [("4DI", "4AI"), ("17", "18"), ('"8AO_IOR"', '"4DI"'), ("RdDI", "RdAI")]
        analog += [("ksData8DI", "ksData8AI"), ("DISCRETE_INPUTS<1>", "ANALOG_INPUTS")]
        self.follow("docs/adding-a-module.md", analog)
        for folder in ("rackio/source", "blocks/source/channels", "blocks/tests/channels"):
            for path in (PROJECT / folder).rglob("*.cpp"):
                if re.search("IO_TYPES|ksIoServerInfo", path.read_text()):  # the number of types is compiled into these
                    source = path.relative_to(PROJECT)
                    self.write(source, self.text(source).read_text())
        sources = [path.relative_to(self.copy) for path in self.copy.rglob("*.cpp")]
        for table in ("rackio/source/ModuleScan.cpp", "blocks/source/channels/IoTypeInfo.cpp"):
            whole = self.text(table).read_text()
            self.write(table, re.sub(r".*4DI .*\n", "", whole))
            with self.assertRaisesRegex(AssertionError, "could not convert"):  # a row is missing
                self.build("channels_blocks_test", [pathlib.Path(table)])
            self.write(table, whole)
        self.build("channels_blocks_test", sources)
        self.assertEqual(self.run_cases("/4[DA]I$"), 2)

    def test_adding_an_instruction(self):
        self.build("instructions_test", self.follow("docs/adding-an-instruction.md"))
        self.assertEqual(self.run_cases("^Larger"), 1)


if __name__ == "__main__":
    unittest.main()
