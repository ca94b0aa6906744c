#!/usr/bin/env python3
"""Fields of the front end's records that nobody sets, or that nobody reads: what one of them is for doesn't happen.

    unused_fields.py [-v]       -v: also those that may stay

To allocate, copy, compare, display and store a record tells nothing of what a field is for, so these don't count.
Fields of one name count as one. Those that may stay stand in KEPT, with the reason.
"""
import pathlib
import re
import sys

VLA = "of variable-length arrays, which the parser refuses as yet"
FLAGS = "a copy of what source_file_flags says"
DISPLAY = "the source as written, for the IL's display"
KEPT = {
    "bound_is_expr": VLA, "is_vla": VLA, "vla_decl_is_variable": VLA, "vla_dimension": VLA, "vla_used": VLA,
    "is_never_primary": FLAGS, "is_pseudo_file": FLAGS, "is_system_header": FLAGS,
    "identifier": DISPLAY, "is_static_param": DISPLAY, "is_unreachable": DISPLAY,
    "constant_or_expr": "copies `constant` and `expr`, which share its place",
}

root = pathlib.Path(__file__).resolve().parents[2]
RECORDS = ["frontend/il", "frontend/symbols"]
USERS = ["frontend", "translator"]
NO_RECORD = r"\w*_(state|cache|table|control|flags|line|entry_prefix)$|il_pointer$|il_fault$|iterator$"
NO_USE = r"/(display|base_class_display|tree_walk)\.cpp$|/frontend/pch/(?!pch\.cpp)"
DEFAULT = r"(false|nullptr|0|\{\})"
CHANGES = r"(\[[^\]]*\])*(\.(append|push_\w+|insert\w*|emplace\w*|assign|resize|splice|swap|add)\(|\+\+|--)"
REFERENCE = r"^(?!.*\bconst\b).*\w[*&>]*& ?\w+ ?= ?([^=]|==)*$"         # il_type*& place = wanted ? a->field
KEYWORDS = r"(if|while|for|switch|return|sizeof)$"


def without_comments(text):
    return re.sub(r'//[^\n]*|"(\\.|[^"\n\\])*"', '""', text)


def fields_of(path):
    """Pairs: a field, its record."""
    text = re.sub(r"^#.*(\\\n.*)*", "", without_comments(path.read_text()), flags=re.M)
    found, open_braces = [], []                      # of each brace the record's name; None: no record
    for piece in re.finditer(r"([^{};]*)([{};])", text):
        head, end = piece[1].strip().replace('""', ""), piece[2]
        record = open_braces[-1] if open_braces else None
        if end == "{":
            opened = re.search(r"\b(struct|union)\b *(\w*)[^()]*$", head)
            open_braces.append((opened[2] or record) if opened else None)
        elif end == "}":
            open_braces.pop()
        elif record and head and "(" not in head and not re.match(r"using|static|friend|(enum|struct|union) \w+$", head):
            for part in re.sub(r"<[^;]*>", "", head).split(","):
                name = re.sub(r"\s*(:\s*\w+|=.*|\[.*)\s*$", "", part, flags=re.S).split()
                if name and re.fullmatch(r"[*&]*\w+", name[-1]):
                    found.append((name[-1].lstrip("*&"), record))
    return found


def note(text, allocates, names, is_set, is_read):
    for statement in re.split(r"[;{}]", text):
        for use in re.finditer(r"(?<=[.>])([a-z]\w*)\b(?!\()", statement):
            name, behind = use[1], statement[use.end():].lstrip()
            if name not in names:
                continue
            assigned = re.match(r"(\[[^\]]*\]\s*)*(: [\w>.\-]+)?\)?\s*([|+\-&^]|<<|>>)?=(?!=)", behind)
            if assigned:
                value = re.split(r"(?<![=!<>])=(?!=)", behind)[-1].strip()
                if not re.fullmatch(rf"{DEFAULT}|[\w.>\-]*[.>]{name}", value):
                    is_set.add(name)
                continue
            if re.match(CHANGES, behind):
                is_set.add(name)
                continue
            before = re.sub(r"[\w.>\-\[\]*]*$", "", statement[:use.start()]).rstrip()    # the record's own expression
            if re.search(r"(\+\+|--|(?<!&)&)$", before) or re.search(REFERENCE, before, re.S):
                is_set.add(name)
            called = re.search(r"(\w+)\((?:[^()]|\([^()]*\))*$", before + " ")
            if called and names[name] and not re.match(KEYWORDS, called[1]) and re.match(r"[,)]", behind):
                is_set.add(name)                     # or by a function that takes a reference
            is_copied = re.search(rf"[.>]{name}\s*[!=]?=$", before) or re.match(rf"[!=]=\s*[\w.>\-]*[.>]{name}\b", behind)
            if not is_copied and not allocates:
                is_read.add(name)


def main():
    records, names = {}, {}                          # names: can a reference lead to it?
    for folder in RECORDS:
        for path in sorted((root / folder).glob("*.h")):
            for name, record in fields_of(path):
                if not re.fullmatch(NO_RECORD, record):
                    records.setdefault(name, {})[record] = True
            for name in records:
                names.setdefault(name, not re.search(rf"\b{name} : \d", path.read_text()))
    is_set, is_read = set(), set()
    for folder in USERS:
        for path in sorted((root / folder).rglob("*")):
            if path.suffix in (".cpp", ".h", ".def") and not re.search(NO_USE, str(path)):
                note(without_comments(path.read_text()), path.name == "alloc.cpp", names, is_set, is_read)
    found = {name: " and ".join(["never set"] * (name not in is_set) + ["never read"] * (name not in is_read))
             for name in sorted(records)}
    wrong = {name: what for name, what in found.items() if what and ("-v" in sys.argv or name not in KEPT)}
    wrong.update({name: "used: no longer one of KEPT" for name in KEPT if not found.get(name)})
    for name, what in wrong.items():
        print(f"{name} ({', '.join(records.get(name, []))}): {what}")
    sys.exit(bool(wrong))


main()
