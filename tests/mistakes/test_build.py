"""What the build refuses and what not, and which changes of battery-backed memory make another layout."""

import os
import pathlib
import shutil
import subprocess
import tempfile
import unittest

PROJECT = pathlib.Path(__file__).parents[2]


class Build(unittest.TestCase):
    def setUp(self):
        self.folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory()))

    def write(self, name, text):
        (self.folder / name).parent.mkdir(parents=True, exist_ok=True)
        (self.folder / name).write_text(text)
        return name

    def objection(self, *commands):
        """What the first command that fails says; empty when none does."""
        for command in commands:
            result = subprocess.run(command, cwd=self.folder, capture_output=True, text=True)
            if result.returncode != 0:
                return " ".join((result.stdout + result.stderr).split())
        return ""


class KeptMemory(Build):
    HEAD = "#include <bsp/KeptMemory.h>\ntemplate <class T> struct HeapXRef { int address; };\n"
    MAIN = """
        #include <cstdio>
        extern "C" { long kept_layout = -1, copied_layout = -1; }
        int main() { std::printf("%lx", copied_layout); }"""
    KEPT = """
        #include <Platform/OneOf.h>
        enum Mode { OFF, ON };
        struct Inner { short low; short high; };
        struct Area { int common; };
        struct Pid : Area { float gain; float reset; } pid;
        struct Outer { Inner inner[2]; Mode mode; int count; unsigned flag : 1; };
        NV_COLDZ Outer outer;
        NV_COLDZ HeapXRef<Area> area;
        struct Points { char inputs; char faults; };
        NV_COLDZ records::OneOf<8, Inner, Points> image;
        struct Plain { int first; int second; } plain;"""

    def build(self, kept, order=1):
        sources = [self.write("a.cpp", self.HEAD + kept)]
        sources += [self.write("b.cpp", self.HEAD + "NV_COLDZ int other;\n" + self.MAIN)]
        compiler = [os.environ["CXX"], "-std=c++20", "-g2"]
        compiler += [f"-I{PROJECT}/{library}/include" for library in ("bsp", "platform")]
        script = f"-Wl,-T,{PROJECT}/bsp/source/KeptMemory.ld"
        return self.objection(
            [*compiler, "-c", *sources],
            [*compiler, script, *["a.o", "b.o"][::order], "-o", "program"],
            [os.environ["KEPT_LAYOUT"], "program"],
        )

    def layout(self, kept, order=1):
        self.assertEqual(self.build(kept, order), "")
        return (self.folder / "program.layout").read_text()

    def copied(self, kept):
        """The fingerprint of what the partner of a pair copies."""
        self.assertEqual(self.build(kept), "")
        return subprocess.run([self.folder / "program"], capture_output=True, text=True).stdout

    def test_modules_make_a_pair_while_what_they_copy_is_laid_out_alike(self):
        before = self.copied(self.KEPT)
        elsewhere = "NV_TRACEBACK int more;" + self.KEPT.replace("flag", "F")
        self.assertEqual(self.copied(elsewhere), before)
        for old, new in ("common", "other"), ("reset", "rest"), ("area;", "area; NV_1131 int more;"):
            self.assertNotEqual(self.copied(self.KEPT.replace(old, new)), before, new)

    def test_change_inside_anything_kept_is_another_layout(self):
        before = self.layout(self.KEPT)
        for old, new in (
            ("short low; short high;", "short high; short low;"),
            ("float gain; float reset;", "float reset; float gain;"),
            ("int count", "float count"),
            ("OFF, ON", "ON, OFF"),
            ("flag : 1", "flag : 2"),
            ("char inputs; char faults;", "char faults; char inputs;"),
        ):
            self.assertNotEqual(self.layout(self.KEPT.replace(old, new)), before, new)

    def test_order_of_linking_and_what_is_not_kept_do_not_count(self):
        other = self.KEPT.replace("int first; int second;", "char* first;")
        self.assertEqual(self.layout(other, order=-1), self.layout(self.KEPT))

    def test_initialisers_and_pointers_do_not_build(self):
        for kept, named in (
            ("NV_COLDZ int level = 3;", "only zero initializers"),
            ("struct S { int level = 3; }; NV_1131 S s;", "only zero initializers"),
            ("int now(); NV_COLDZ int since = now();", "constant initializer"),
            ("NV_COLDZ const char* name;", "pointer .* name"),
            (self.KEPT.replace("float gain", "float* gain"), "pointer .* Pid::gain"),
        ):
            self.assertRegex(self.build(kept), named)


class Subsystems(Build):
    def build(self, low="", high="", more=""):
        self.write("low.cpp", "int low() { return 0; }\n" + low)
        self.write("high.cpp", "int low(); int high() { return low(); }\n" + high)
        self.write("tests/CMakeLists.txt", "")
        self.write(
            "CMakeLists.txt",
            f"""cmake_minimum_required(VERSION 3.25)
            project(small CXX)
            include({PROJECT}/cmake/Subsystems.cmake)
            include({PROJECT}/cmake/Checks.cmake)
            qkrm_subsystem(low SOURCES low.cpp)
            qkrm_subsystem(high SOURCES high.cpp USES low)
            add_subdirectory(tests)
            {more}
            qkrm_check_layers()
            qkrm_check_test_files()""",
        )
        cmake = os.environ["CMAKE"]
        return self.objection([cmake, "-GNinja", "-Bbuild"], [cmake, "--build", "build"])

    def test_circles_double_definitions_and_forgotten_tests_do_not_build(self):
        self.assertEqual(self.build(), "")
        for mistake, named in (
            ({"more": "target_link_libraries(low PUBLIC high)"}, "low -> high -> low"),
            ({"low": "int high(); int up() { return high(); }"}, "low uses high() of high"),
            ({"low": "int high() { return 1; }"}, "high() is defined in low and again in high"),
        ):
            self.assertIn(named, self.build(**mistake))
        self.write("tests/LowTest.cpp", "")
        self.assertRegex(self.build(), "in no target: .*LowTest.cpp")


class Checkout(Build):
    def test_copied_and_moved_checkouts_build_and_others_keep_their_cache(self):
        self.write("one/tools/prepare.sh", (PROJECT / "tools/prepare.sh").read_text())
        self.write(
            "one/CMakePresets.json",
            """{"version": 6, "configurePresets": [
                {"name": "small", "generator": "Ninja", "binaryDir": "${sourceDir}/build/small"}]}""",
        )
        self.write(
            "one/CMakeLists.txt",
            """cmake_minimum_required(VERSION 3.25)
            project(small NONE)
            set(CHOICE none CACHE STRING "a person's")
            file(GENERATE OUTPUT place CONTENT "${PROJECT_SOURCE_DIR} ${CHOICE}")""",
        )

        def place(checkout):
            script = f"set -euo pipefail; source '{checkout}/tools/prepare.sh'; build small all"
            self.assertEqual(self.objection(["bash", "-c", script]), "")
            return (self.folder / checkout / "build/small/place").read_text()

        cmake = os.environ["CMAKE"]
        self.assertEqual(place("one"), f"{self.folder}/one none")
        self.assertEqual(self.objection([cmake, "-DCHOICE=mine", "one/build/small"]), "")
        self.assertEqual(place("one"), f"{self.folder}/one mine")
        shutil.copytree(self.folder / "one", self.folder / "a copy")
        self.assertEqual(place("a copy"), f"{self.folder}/a copy none")
        (self.folder / "one").rename(self.folder / "moved")
        self.assertEqual(place("moved"), f"{self.folder}/moved none")


if __name__ == "__main__":
    unittest.main()
