#!/usr/bin/env python3
"""Collects what the code says of each described class and its members, for `varnholt --describe` and engine.Describe: the
comment above or beside a declaration, and the names of parameters. Writes a C++ file, and only when it changes."""
import pathlib
import re
import sys

ROOT = pathlib.Path(__file__).parent.parent
SCOPE = re.compile(r"^(?:template ?<.*> ?)?(namespace|enum class|enum|class|struct|union)\b ?([\w:]*)([^;(=]*)\{$")
STRINGS = re.compile(r'R"(\w*)\(.*?\)\1"|"(?:\\.|[^"\\])*"|(?<![0-9a-fA-F])\'(?:\\.|[^\'\\])+\'')
MEMBER = re.compile(r'(?:field|readOnly|event|property|method|extension)<(?:Args<(.*?)>::(of)\()?&?([\w:]+).*?>\("(\w+)"\)')


WRITTEN = re.compile(r"(?!const\b)([\w:]+) ?&(?!&)")  # "Hit& hitInfo" is a result, unless it is an object


def without(text, opening, closing):
    """The text without what stands between such brackets."""
    depth, kept = 0, ""
    for c in text:
        depth += c == opening
        if not depth:
            kept += c
        depth -= c == closing and depth > 0
    return kept


def declared(statement):
    """The names that it declares, with the names of a function's parameters."""
    plain = without(re.sub(r"operator\S+", "operator", statement.replace("->", "")), "<", ">").strip()
    if re.match(r"(using|friend|return|typedef|public|private|protected|DESCRIBED|#)\b", plain):
        return []
    head = without(re.split(r"[={]", plain)[0], "[", "]")
    if "(" in head:
        name = re.search(r"([\w:~]+)\s*\($", head[:head.index("(") + 1])
        inner = plain[plain.index("(") + 1:]
        depth = 1
        for i, c in enumerate(inner):
            depth += (c == "(") - (c == ")")
            if not depth:
                inner = inner[:i]
                break
        parts = [re.split("=", part)[0].strip() for part in without(without(inner, "(", ")"), "{", "}").split(",")]
        words = [re.search(r"[\s&*](\w+)$", part) for part in parts]
        names = [(f">{written[1]} " if (written := WRITTEN.match(part)) else "") + (w[1] if w else "") for part, w in zip(parts, words)]
        return [(name[1], names if inner.strip() else [])] if name else []
    parts = [re.split("=", part)[0] for part in without(without(plain, "{", "}"), "(", ")").rstrip(";").split(",")]
    return [(found[1], []) for part in parts if (found := re.search(r"(\w+)\s*$", without(part, "[", "]")))]


class Code:
    def __init__(self):
        self.members, self.bases = {}, {}  # "Hestan::SnapZone", "HeldItem" -> comment, parameters of each overload

    def keep(self, owner, names, remark):
        for name, parameters in names:
            if "::" in name:
                inner, name = name.rsplit("::", 1)  # its body, whose remarks are for whoever changes it
                key, remark = ("::".join(filter(None, [owner, inner])), name), ""
            else:
                key = (owner, name)
            known = self.members.get(key, ("", []))
            others = [overload for overload in known[1] if len(overload) != len(parameters)]  # a body may name them otherwise
            fresh = bool(parameters) and len(others) == len(known[1])
            self.members[key] = (known[0] or remark, known[1] + [parameters] * fresh)

    def read(self, path):
        scopes, statement, above, beside, continued = [], "", [], "", None
        for line in path.read_text().splitlines():
            blank = STRINGS.sub(lambda found: '"' + " " * (len(found[0]) - 2) + '"', line)
            code, mark, _ = blank.partition("//")
            remark = line[len(code) + 2:] if mark else ""
            remark = "" if remark.startswith(" ---") else remark
            code = re.sub(r'" *"', '""', code).strip()
            if not code:
                if remark and continued and line.index("//") > 20:  # a remark that goes on below the first one
                    self.members[continued] = (self.members[continued][0] + " " + remark.strip(), self.members[continued][1])
                    continue
                above = above + [remark.strip()] if remark and not statement else above if statement else []
                continued = None
                continue
            if code[0] == "#":
                continue
            statement = (statement + " " + code).strip()
            beside = remark.strip() if statement == code else ""
            owner = "::".join(filter(None, scopes))
            if scope := SCOPE.match(statement):
                full = "::".join(filter(None, [owner, scope[2]]))
                if scope[1] != "namespace":
                    self.members[full, ""] = (" ".join(above) or beside, [])
                    self.bases[full] = re.findall(r"[A-Za-z_][\w:]+", re.sub(r"public|virtual|private|final", "", without(scope[3], "<", ">")))
                scopes.append(scope[2])
            elif re.match(r"\}[^,)]*;?$", statement) and statement.count("{") == 0:
                scopes = scopes[:-1]
            elif statement.count("{") > statement.count("}") or statement.count("(") > statement.count(")") or code[-1] not in ";}:":
                continue
            else:
                names = declared(statement)
                self.keep(owner, names, " ".join(above) or beside)
                if beside and len(names) == 1 and (owner, names[0][0]) in self.members and not above:
                    continued = (owner, names[0][0])
                if record := re.match(r"(?:struct|class) (\w+)[^{;]*\{(.*)\};?$", statement):  # in one line
                    full = "::".join(filter(None, [owner, record[1]]))
                    self.members[full, ""] = (" ".join(above) or beside, [])
                    for part in record[2].split(";"):
                        self.keep(full, declared(part), "")
                statement, beside = "", ""
                above = []
                continue
            statement, above, beside, continued = "", [], "", None

    def find(self, owner, member):
        """What the class says of it, else what a base does, else the file's own function of that name."""
        said, parameters = self.members.get((owner, member), ("", []))
        scopes = owner.split("::")
        for base in self.bases.get(owner, []):
            for depth in range(len(scopes), -1, -1):
                full = "::".join([*scopes[:depth], base])
                if not said and full != owner and (full, "") in self.members:
                    more, others = self.find(full, member)
                    said, parameters = more, parameters or others
                    break
        return said, parameters


    def is_object(self, name):
        name = name.split("::")[-1]
        return name == "Object" or any(self.is_object(base) for full, bases in self.bases.items() if full.split("::")[-1] == name for base in bases if base.split("::")[-1] != name)

    def told(self, parameter):
        """">Hit hitInfo" as ">hitInfo", a result; ">SceneObject object" as what it is, a parameter."""
        kind, _, name = parameter.rpartition(" ")
        return name if not kind or self.is_object(kind[1:]) else ">" + name


def quoted(text):
    return '"' + text.replace("\\", "\\\\").replace('"', '\\"').replace("\n", "\\n") + '"'


def expanded(text):
    """The file's text with its own macros for descriptions written out: classes that are alike share one."""
    for name, parameter, body in re.findall(r"^#define (\w+)\((\w+)\)((?:.*\\\n)*.*)", text, re.M):
        if "DESCRIBE(" in body:
            body = re.sub(r" *\\\n(    )?", "\n", body).strip()
            text = re.sub(rf"^{name}\(([\w:]+)\)$", lambda call: re.sub(rf"\b{parameter}\b", call[1], body), text, flags=re.M)
    return text


def main():
    files = sorted(p for house in ("engine", "game", "main") for p in ROOT.glob(f"{house}/**/*.[hc]*"))
    code = Code()
    for path in sorted(files, key=lambda p: p.suffix != ".h"):
        code.read(path)
    rows = {}
    for path in files:
        own = Code()  # functions that the file keeps to itself
        if path.suffix == ".cpp":
            own.read(path)
        for block in re.finditer(r"^DESCRIBE\(([\w:]+), [^\n]*?\) \{(.*?)(?:^\}|\}$)", expanded(path.read_text()), re.M | re.S):
            owner, name = block[1], block[1].replace("::", ".")
            rows[name, ""] = (code.find(owner, "")[0] if (owner, "") in code.members else "", [str(path.relative_to(ROOT))])
            for arguments, is_picked, target, member in MEMBER.findall(block[2]):
                said, parameters = code.find(owner, target.split("::")[-1])
                if is_picked:  # one of several, by its arguments
                    count = without(arguments, "<", ">").count(",") + 1 if arguments else 0
                    parameters = [overload for overload in parameters if len(overload) == count]
                found = [] if target.startswith("Self::") else [v for (scope, function), v in own.members.items() if function == target.split("::")[-1]]
                is_extension = f"extension<{target}" in block[2] or f"extension<&{target}" in block[2]
                if found and (is_extension or not said and not parameters):
                    said, parameters = found[0][0] or said, [overload[is_extension:] for overload in found[0][1]]
                known = rows.get((name, member), ("", []))
                told = [",".join(map(code.told, overload)) for overload in parameters if any(overload)]
                if (name, member) in rows:  # an overload: a line each, the former's where it has no remark of its own
                    said = known[0] + "\n" + (said or known[0].split("\n")[-1])
                if said or told or known[1]:
                    rows[name, member] = (said, known[1] + [names for names in told if names not in known[1]])
    rows = {key: (re.sub(r"(?m)^(.*)(\n\1)+\Z", r"\1", said), more) for key, (said, more) in rows.items()}
    lines = "".join(f"    {{{', '.join(map(quoted, (*key, said, ';'.join(more))))}}},\n" for key, (said, more) in sorted(rows.items()))
    made = f'#include "engine/reflect/reference.h"\n\nstatic const engine::Remark remarks[] = {{\n{lines}}};\nstatic const engine::Remarks collected(remarks);\n'
    target = pathlib.Path(sys.argv[1])
    if not target.exists() or target.read_text() != made:
        target.write_text(made)


if __name__ == "__main__":
    main()
