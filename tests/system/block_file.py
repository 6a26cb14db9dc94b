"""What a block file says of settings, held against the module."""

import ast
import re


def settings(text):
    """The values in the file by their names, without modes and orders."""
    found, tag = {}, ""
    for line in text.splitlines():
        if block := re.match(r"block (\w+) ", line):
            tag = block[1]
        elif setting := re.match(r" *([A-Z][\w.]*) = (.*)", line):
            found[f"{tag}.{setting[1]}"] = setting[2]
    return {name: found[name] for name in found if not re.search("MODE_BLK|OP_CMD", name)}


def plain(value):
    """Without what the tool explains, and with one form for all numbers."""
    words = re.sub(r" ?\([^)]*\)", "", value).replace('"', "").split()
    number = r"-?\d+(\.\d+)?|0x[0-9A-F]+"
    return [ast.literal_eval(word) if re.fullmatch(number, word) else word for word in words]


def differing(test, text):
    """Which lines of the file the module reads otherwise, with what it reads. The file may give the
    first elements of an array."""
    wanted = settings(text)
    rows = test.shell(f"qkrm-blocks read {' '.join(wanted)}").splitlines() if wanted else []
    read = dict(row.split(" = ", 1) for row in rows)
    return {
        name: read[name]
        for name, value in wanted.items()
        if plain(read[name])[: len(plain(value))] != plain(value)
    }
