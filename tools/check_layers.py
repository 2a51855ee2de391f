#!/usr/bin/env python3
"""Checks the structure of the code. The folders of engine/ and game/ are sorted into layers: a folder may include only
folders of its own layer or of lower ones, and folders of one layer must not include each other in a circle. Also, no type may be defined
twice, classes that are looked up by name must exist, and no `co_await` may trigger a known fault of g++ 12.
Prints each violation, and fails if there are any."""
import pathlib
import re
import sys

ENGINE = ["core", "net", "reflect", "database", "content", "scene",
          "physics animation graphics audio input", "ragdoll graph ui models", "script", "platform headset"]
GAME = ["base", "render save sound states net ads", "scripts", "arrival voice", "controls", "grab", "hands gestica dressup",
        "touch", "player", "mechanisms", "weapons", "patient stage", "props", "sculpt", "ui debug", "app"]
ROOT = pathlib.Path(__file__).parent.parent


def includes(root):
    """Yields each include of engine or game code: its file and line, the including folder, the included root and folder."""
    for path in sorted(ROOT.glob(f"{root}/*/**/*.[hc]*")):
        for number, line in enumerate(path.read_text().splitlines(), 1):
            if found := re.match(r'#include "(engine|game)/(\w+)/', line):
                yield f"{path.relative_to(ROOT)}:{number}", path.relative_to(ROOT).parts[1], *found.groups()


def wrong_includes(root, layers):
    layer_of = {folder: layer for layer, names in enumerate(layers) for folder in names.split()}
    same_layer = {}  # folder -> the folders of its layer that it includes, and where
    for place, own, other_root, other in includes(root):
        if own not in layer_of:
            yield f"{place}: {root}/{own} has no layer: add it in {pathlib.Path(__file__).name}"
        elif other_root != root:
            if root == "engine":
                yield f"{place}: {own} must not use game/{other}"
        elif layer_of.get(other, 99) > layer_of[own]:
            yield f"{place}: {own} must not use {root}/{other}"
        elif other != own and layer_of[other] == layer_of[own]:
            same_layer.setdefault(own, {}).setdefault(other, place)
    for start in same_layer:
        pending, reached = [start], set()
        while pending:
            for other, place in same_layer.get(pending.pop(), {}).items():
                if other == start:
                    yield f"{place}: {start} and {other} include each other in a circle"
                elif other not in reached:
                    reached.add(other)
                    pending.append(other)


TOKEN = re.compile(r"""
    //[^\n]* | /\*.*?\*/ | R"(?P<end>[^(\s]*)\(.*?\)(?P=end)" | "(?:\\.|[^"\\\n])*" | (?<![0-9a-fA-F])'(?:\\.|[^'\\\n])+' |
    ^[ ]*\#(?:\\\n|[^\n])* | (?P<word>[A-Za-z_]\w*(?:::\w+)*) | (?P<mark>[{};()<>:=]) | \n
    """, re.X | re.S | re.M)


def types(text):
    """Yields the full name and the line of each class and enumeration that is visible to other files."""
    scopes, head, line = [], [], 1
    for token in TOKEN.finditer(text):
        word = token["word"] or token["mark"]
        if word == "{":
            words = head
            if "namespace" in words:
                scopes.append(words[-1] if words[-1] != "namespace" else None)
            elif (kind := next((k for k in ("enum", "class", "struct", "union") if k in words), None)) and "(" not in words \
                    and "=" not in words and (name := defined(words, kind)):
                if None not in scopes and "template" not in words:
                    yield "::".join([*scopes, name]), line
                scopes.append(name)
            else:
                scopes.append(None)  # a function body or an unnamed namespace: its types are not visible to other files
            head = []
        elif word == "}":
            if scopes:
                scopes.pop()
            head = []
        elif word == ";":
            head = []
        elif word:
            head.append(word)
        line += token[0].count("\n")


def defined(words, kind):
    names = words[len(words) - words[::-1].index(kind):] if kind != "enum" else words[words.index("enum") + 1:]
    names = [w for w in names if w not in ("class", "struct", "final")]
    return names[0] if names and re.match(r"\w", names[0]) and "<" not in names[1:2] else None


def defined_twice():
    first = {}
    for path in sorted(p for root in ("engine", "game", "main", "tests") for p in ROOT.glob(f"{root}/**/*.[hc]*")):
        for name, line in types(path.read_text()):
            place = f"{path.relative_to(ROOT)}:{line}"
            if name in first:
                yield f"{place}: {name} is also defined in {first[name]}: put types that only one file uses into an unnamed namespace"
            first.setdefault(name, place)


def unknown_classes():
    """Finds lookups of classes that don't exist. At run time a missing class is ignored, so a renamed one would go unnoticed."""
    texts = {path: path.read_text() for root in ("engine", "game", "main") for path in sorted(ROOT.glob(f"{root}/**/*.[hc]*"))}
    described = {name.replace("::", ".") for text in texts.values() for name in re.findall(r"^DESCRIBE\(([\w:]+)", text, re.M)}
    for path, text in texts.items():
        for found in re.finditer(r'\bClass::find\("([\w.]+)"\)', text):
            if found[1] not in described:
                line = text.count("\n", 0, found.start()) + 1
                yield f"{path.relative_to(ROOT)}:{line}: no class is described as {found[1]}"


CAPTURE = re.compile(r"\bco_await [^;{]*[(,] *\[(?!this\]|\])[^\]]*\] *[({]")


def lambdas_in_awaits():
    for path in sorted(p for root in ("engine", "game", "main", "tests") for p in ROOT.glob(f"{root}/**/*.[hc]*")):
        text = path.read_text()
        for found in CAPTURE.finditer(text):
            line = text.count("\n", 0, found.start()) + 1
            yield f"{path.relative_to(ROOT)}:{line}: g++ 12 destroys this lambda's captures twice: store it in a variable before the co_await"


def main():
    wrong = [*wrong_includes("engine", ENGINE), *wrong_includes("game", GAME), *defined_twice(), *unknown_classes(), *lambdas_in_awaits()]
    print("\n".join(wrong), end="\n" if wrong else "")
    return 1 if wrong else 0


if __name__ == "__main__":
    sys.exit(main())
