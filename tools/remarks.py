#!/usr/bin/env python3
"""Collects the help for `varnholt --describe` and engine.Describe: the comments above or beside the declarations of described
classes and members, and the names of parameters. Writes a C++ file if its content has changed."""
import pathlib
import re
import sys

ROOT = pathlib.Path(__file__).parent.parent
GENERAL_BASES = {"Object", "Counted", "Asset", "StoredAsset", "Component"}  # their comments don't explain the classes that derive from them
SCOPE = re.compile(r"^(?:template ?<.*> ?)?(namespace|enum class|enum|class|struct|union)\b ?([\w:]*)([^;(=]*)\{$")
STRINGS = re.compile(r'R"(\w*)\(.*?\)\1"|"(?:\\.|[^"\\])*"|(?<![0-9a-fA-F])\'(?:\\.|[^\'\\])+\'')
MEMBER = re.compile(r'(?:field|readOnly|event|property|method|extension)<(?:Args<(.*?)>::(of)\()?&?([\w:]+).*?>\("(\w+)"\)')


OUTPUT = re.compile(r"(?!const\b)([\w:]+) ?&(?!&)")  # "Hit& hitInfo" is an output parameter, unless Hit derives from Object


def without(text, opening, closing):
    """Removes these brackets and the text between them."""
    depth, kept = 0, ""
    for c in text:
        depth += c == opening
        if not depth:
            kept += c
        depth -= c == closing and depth > 0
    return kept


def declared(statement):
    """Returns the declared names, each with the names of its parameters if it is a function."""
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
        names = [(f">{output[1]} " if (output := OUTPUT.match(part)) else "") + (w[1] if w else "") for part, w in zip(parts, words)]
        return [(name[1], names if inner.strip() else [])] if name else []
    parts = [re.split("=", part)[0] for part in without(without(plain, "{", "}"), "(", ")").rstrip(";").split(",")]
    return [(found[1], []) for part in parts if (found := re.search(r"(\w+)\s*$", without(part, "[", "]")))]


class Code:
    def __init__(self):
        self.members, self.bases = {}, {}  # "Hestan::SnapZone", "HeldItem" -> comment, parameters of each overload

    def add(self, owner, names, remark):
        for name, parameters in names:
            if "::" in name:
                inner, name = name.rsplit("::", 1)  # a definition outside of its class, whose comment is not meant as help
                key, remark = ("::".join(filter(None, [owner, inner])), name), ""
            else:
                key = (owner, name)
            known = self.members.get(key, ("", []))
            others = [overload for overload in known[1] if len(overload) != len(parameters)]  # a definition may have other names for the same parameters
            fresh = bool(parameters) and len(others) == len(known[1])
            self.members[key] = (known[0] or remark, known[1] + [parameters] * fresh)

    def read(self, path, unnamed=""):
        """`unnamed` is the scope for the file's unnamed namespaces."""
        scopes, statement, above, beside, continued, in_enumeration = [], "", [], "", None, False
        for line in path.read_text().splitlines():
            blank = STRINGS.sub(lambda found: '"' + " " * (len(found[0]) - 2) + '"', line)
            code, mark, _ = blank.partition("//")
            remark = line[len(code) + 2:] if mark else ""
            remark = "" if remark.startswith(" ---") else remark
            code = re.sub(r'" *"', '""', code).strip()
            if line.strip() == "//":  # a blank line in a comment
                continue
            if not code:
                if remark and continued and line.index("//") > 20:  # a trailing comment that continues in the next line
                    self.members[continued] = (self.members[continued][0] + " " + remark.strip(), self.members[continued][1])
                    continue
                above = above + [remark.strip()] if remark and not statement else above if statement else []
                continued = None
                continue
            if code[0] == "#":
                continue
            if in_enumeration:  # its values have no help
                above, in_enumeration = [], "}" not in code
                continue
            statement = (statement + " " + code).strip()
            beside = remark.strip() if statement == code else ""
            owner = "::".join(filter(None, scopes))
            if scope := SCOPE.match(statement):
                full = "::".join(filter(None, [owner, scope[2]]))
                if scope[1] != "namespace":
                    self.members[full, ""] = (" ".join(above) or beside, [])
                    self.bases[full] = re.findall(r"[A-Za-z_][\w:]+", re.sub(r"public|virtual|private|final", "", without(scope[3], "<", ">")))
                in_enumeration = scope[1].startswith("enum")
                if not in_enumeration:
                    scopes.append(scope[2] or (unnamed if scope[1] == "namespace" else ""))
            elif re.match(r"\}[^,)]*;?$", statement) and statement.count("{") == 0:
                scopes = scopes[:-1]
            elif statement.count("{") > statement.count("}") or statement.count("(") > statement.count(")") or code[-1] not in ";}:":
                continue
            else:
                names = declared(statement)
                self.add(owner, names, " ".join(above) or beside)
                if beside and len(names) == 1 and (owner, names[0][0]) in self.members and not above:
                    continued = (owner, names[0][0])
                if record := re.match(r"(?:struct|class) (\w+)[^{;]*\{(.*)\};?$", statement):  # a class in one line
                    full = "::".join(filter(None, [owner, record[1]]))
                    self.members[full, ""] = (" ".join(above) or beside, [])
                    for part in record[2].split(";"):
                        self.add(full, declared(part), "")
                statement, beside = "", ""
                above = []
                continue
            statement, above, beside, continued = "", [], "", None

    def full_name(self, name, path):
        """The class of this name that the file sees: one in its unnamed namespace hides others."""
        parts = name.split("::")
        hidden = ["::".join([*parts[:i], str(path), *parts[i:]]) for i in range(len(parts))]
        return next((full for full in hidden if (full, "") in self.members), name)

    def find(self, owner, member):
        """Returns the comment on a member and its parameters, from its class or else from a base class."""
        said, parameters = self.members.get((owner, member), ("", []))
        scopes = owner.split("::")
        for base in self.bases.get(owner, []):
            if not member and base.split("::")[-1] in GENERAL_BASES:
                continue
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

    def parameter_name(self, parameter):
        """Returns ">hitInfo" for the output parameter ">Hit hitInfo", but "object" for ">SceneObject object"."""
        kind, _, name = parameter.rpartition(" ")
        return name if not kind or self.is_object(kind[1:]) else ">" + name


def quoted(text):
    return '"' + text.replace("\\", "\\\\").replace('"', '\\"').replace("\n", "\\n") + '"'


def expanded(text):
    """Returns the file's text and expands FIELDS and the like, and its own macros for descriptions, which similar classes share."""
    for name, parameter, body in re.findall(r"^#define (\w+)\((\w+)\)((?:.*\\\n)*.*)", text, re.M):
        if "DESCRIBE(" in body:
            body = re.sub(r" *\\\n(    )?", "\n", body).strip()
            text = re.sub(rf"^{name}\(([\w:]+)\)$", lambda call: re.sub(rf"\b{parameter}\b", call[1], body), text, flags=re.M)
    return re.sub(r"\b(?:FIELDS|METHODS|EVENTS|PROPERTIES)\(([\w\s,]+)\)", lambda call: re.sub(r"\w+", r'field<&Self::\g<0>>("\g<0>")', call[1]), text)


def main():
    files = sorted(p for house in ("engine", "game", "main") for p in ROOT.glob(f"{house}/**/*.[hc]*"))
    code = Code()
    for path in sorted(files, key=lambda p: p.suffix != ".h"):
        code.read(path, unnamed=str(path))
    rows = {}
    for path in files:
        own = Code()  # for functions that only this file uses
        if path.suffix == ".cpp":
            own.read(path)
        for block in re.finditer(r"^DESCRIBE\(([\w:]+), [^\n]*?\) \{(.*?)(?:^\}|\}$)", expanded(path.read_text()), re.M | re.S):
            owner, name = code.full_name(block[1], path), block[1].replace("::", ".")
            rows[name, ""] = (code.find(owner, "")[0] if (owner, "") in code.members else "", [str(path.relative_to(ROOT))])
            for arguments, is_picked, target, member in MEMBER.findall(block[2]):
                said, parameters = code.find(owner, target.split("::")[-1])
                if is_picked:  # the overload with these parameters
                    count = without(arguments, "<", ">").count(",") + 1 if arguments else 0
                    parameters = [overload for overload in parameters if len(overload) == count]
                found = [] if target.startswith("Self::") else [v for (scope, function), v in own.members.items() if function == target.split("::")[-1]]
                is_extension = f"extension<{target}" in block[2] or f"extension<&{target}" in block[2]
                if found and (is_extension or not said and not parameters):
                    said, parameters = found[0][0] or said, [overload[is_extension:] for overload in found[0][1]]
                known = rows.get((name, member), ("", []))
                names = [",".join(map(code.parameter_name, overload)) for overload in parameters if any(overload)]
                if (name, member) in rows:  # a further overload: adds its comment as a line, or repeats the previous comment
                    said = known[0] + "\n" + (said or known[0].split("\n")[-1])
                if said or names or known[1]:
                    rows[name, member] = (said, known[1] + [overload for overload in names if overload not in known[1]])
    rows = {key: (re.sub(r"(?m)^(.*)(\n\1)+\Z", r"\1", said), more) for key, (said, more) in rows.items()}
    lines = "".join(f"    {{{', '.join(map(quoted, (*key, said, ';'.join(more))))}}},\n" for key, (said, more) in sorted(rows.items()))
    made = f'#include "engine/reflect/help.h"\n\nstatic const engine::Remark remarks[] = {{\n{lines}}};\nstatic const engine::Remarks collected(remarks);\n'
    target = pathlib.Path(sys.argv[1])
    if not target.exists() or target.read_text() != made:
        target.write_text(made)


if __name__ == "__main__":
    main()
