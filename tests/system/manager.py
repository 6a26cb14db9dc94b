"""An SNMP manager: Debian's tools, and a few messages made by hand."""

import os
import subprocess

from module import PATIENCE

MIB = os.environ["MIB_FILE"]
PORT = 1161
READ, WRITE = "public", "k5t8v6x9"
SYSTEM = "1.3.6.1.2.1.1"
PRIVATE = "1.3.6.1.4.1.59713.1.3"
GET, GET_NEXT, SET, GET_BULK = 0xA0, 0xA1, 0xA3, 0xA5


class Manager:
    """Knows the module's variables by their names, from the file that the build has written."""

    def __init__(self, address, version="2c"):
        self.address, self.version = address, version

    def run(self, tool, *words, community=READ, output="-OQse"):
        options = [f"-v{self.version}", "-c", community, "-m", MIB, "-Ir", output, "-r0"]
        command = [tool, *options, f"-t{PATIENCE}", f"{self.address}:{PORT}", *map(str, words)]
        return subprocess.run(command, capture_output=True, text=True, errors="replace")

    def rows(self, tool, *words, **options):
        result = self.run(tool, *words, **options)
        assert result.returncode == 0, result
        pairs = (line.split(" = ", 1) for line in result.stdout.splitlines())
        return [(name, value) for name, value in pairs if "No more variables" not in value]

    def get(self, *names, **options):
        rows = self.rows("snmpget", *(f"{name}.0" for name in names), **options)
        return [int(value) if value.isdigit() else value.strip('"') for _, value in rows]

    def set(self, *words, community=WRITE):
        """Answers the agent's reason for a refusal, or None."""
        result = self.run("snmpset", *words, community=community)
        if result.returncode == 0:
            return None
        return result.stderr.partition("Reason: ")[2].split()[0].strip("()")


def field(tag, content=b""):
    size = len(content)
    return bytes([tag, size] if size < 128 else [tag, 0x82, size >> 8, size & 255]) + content


def message(kind, community, number=1, value=field(5), version=1, variables=1):
    """A request for sysName; a bulk request asks for nine."""
    binding = field(0x30, field(6, bytes([43, 6, 1, 2, 1, 1, 5, 0])) + value)
    head = b"".join(field(2, bytes([n])) for n in (number, 0, 9 * (kind == GET_BULK)))
    request = field(kind, head + field(0x30, variables * binding))
    return field(0x30, field(2, bytes([version])) + field(4, community.encode()) + request)
