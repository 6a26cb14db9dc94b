"""The rack in a person's hands, with a module plugged into it."""

import os
import subprocess
import unittest

from module import PATIENCE, ModuleTest

TOOL = os.environ["RACK_TOOL"]


class Rack(ModuleTest):
    def test_tool_and_module_find_the_same_rack(self):
        with open(os.path.join(self.module.state, "qkrm.conf"), "w") as settings:
            settings.write(f"rack = {self.module.state}/plant\n")
        plug = [TOOL, "plug", "0.0", "8DI"]
        subprocess.run(plug, env=self.module.environment(), check=True, timeout=PATIENCE)
        self.module.power_on()
        with self.module.console() as console:
            self.assertIn("0x0C", console.command("imbget 0 0 63"))  # an 8DI module


if __name__ == "__main__":
    unittest.main()
