"""What a block file says of settings, held against the module."""

import re


def settings(text):
    """The values in the file by their names; the modes are the blocks' business."""
    found, tag = {}, ""
    for line in text.splitlines():
        if block := re.match(r"block (\w+) ", line):
            tag = block[1]
        elif setting := re.match(r" *([A-Z][\w.]*) = (.*)", line):
            found[f"{tag}.{setting[1]}"] = setting[2]
    return {name: value for name, value in found.items() if "MODE_BLK" not in name}


def plain(value):
    """Without what the tool explains, and with one form for all bit strings."""
    words = re.sub(r" ?\([^)]*\)", "", value).replace('"', "").split()
    return [int(word, 16) if word.startswith("0x") else word for word in words]


def differing(test, text):
    """Which lines of the file the module reads otherwise, with what it reads. The file may give the
    first elements of an array."""
    wanted = settings(text)
    rows = test.shell(f"qkrm-hse read {' '.join(wanted)}").splitlines() if wanted else []
    read = dict(row.split(" = ", 1) for row in rows)
    return {
        name: read[name]
        for name, value in wanted.items()
        if plain(read[name])[: len(plain(value))] != plain(value)
    }
