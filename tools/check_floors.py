#!/usr/bin/env python3
"""Each room may use only those below it. Prints every include that looks up, and fails if there is one."""
import pathlib
import re
import sys

ENGINE = ["core", "net", "reflect", "database", "content", "scene",
          ("physics", "animation", "graphics", "audio", "input"), ("ragdoll", "graph", "ui", "models"), "script", "platform"]
GAME = [("app", "save", "render", "net", "ads", "dressup"), "interaction", "player", "mechanisms", "props", "patient",
        "sculpt", "ui"]


def floors(rooms):
    return {room: floor for floor, names in enumerate(rooms) for room in ([names] if isinstance(names, str) else names)}


def main():
    root = pathlib.Path(__file__).parent.parent
    houses = {"engine": floors(ENGINE), "game": floors(GAME)}
    wrong = []
    for house, rooms in houses.items():
        for path in sorted(root.glob(f"{house}/**/*.[hc]*")):
            own = path.relative_to(root).parts[1]
            for number, line in enumerate(path.read_text().splitlines(), 1):
                include = re.match(r'#include "(engine|game)/(\w+)/', line)
                if not include:
                    continue
                other_house, other = include.groups()
                up = house == "engine" and other_house == "game"
                if house == other_house and other != own:
                    up = rooms.get(other, 99) > rooms.get(own, -1)
                if up:
                    wrong.append(f"{path.relative_to(root)}:{number}: {own} must not use {other_house}/{other}")
    print("\n".join(wrong))
    return 1 if wrong else 0


if __name__ == "__main__":
    sys.exit(main())
