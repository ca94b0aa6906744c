#!/usr/bin/env python3
"""compile_rules.py SC-FOLDER OUT.cpp: makes constant data (rule.h) of rules.txt. What doesn't exist stops it."""
import re
import sys

SC, OUT = sys.argv[1:]


def read(path):
    with open(f"{SC}/{path}") as file:
        return file.read()


class Names:
    """What rules may name."""
    rows = re.findall(r"^SC_OPCODE\( *(\d+), *(\w+), *(\w+)", read("core/opcodes.def"), re.M)
    opcodes = {name: int(number) for number, name, _ in rows}
    classes = {name: kind for _, name, kind in rows}
    kinds = {name: int(number) for name, number in re.findall(r"^  (\w+) = (\d+),", read("core/operand.h"), re.M)}
    fields = [(kind, name, int(bit))
              for kind, name, bit in re.findall(r"^SC_INST_FIELD\((\w+), *(\w+), *(-?\d+)\)", read("core/inst_fields.def"), re.M)]
    base = dict(re.findall(r"^(?:class |SC_PLAIN_CLASS\()SCInst(\w+)(?: : public |, *)SCInst(\w*)",
                           read("core/inst_classes.h"), re.M))

    @classmethod
    def field(cls, opcode, name):
        """The row of that field in the class of the opcode's instructions."""
        kind = cls.classes[opcode]
        while kind:
            for row, (owner, field, _) in enumerate(cls.fields):
                if (owner, field) == (kind, name):
                    return row
            kind = cls.base.get(kind)
        fail(f"{opcode} has no field {name}")


def fail(what):
    sys.exit(f"{SC}/peephole/rules.txt:{number}: {what}")


def split(text):
    """At the commas outside brackets."""
    return [part.strip() for part in re.split(r",(?![^(\[]*[)\]])", text)] if text.strip() else []


class Table:
    """Rows of one table; the same rows in a row are kept once."""
    def __init__(self, type_, name):
        self.type, self.name, self.rows, self.known = type_, name, [], {}

    def add(self, rows):
        key = tuple(rows)
        if key and key not in self.known:
            self.known[key] = len(self.rows)
            self.rows += rows
        return self.known.get(key, 0)

    def __str__(self):
        return f"const {self.type} {self.name}[] = {{\n" + "".join(f"  {row},\n" for row in self.rows or ["{}"]) + "};\n"


opcodes = Table("uint16_t", "kPeepholeOpcodes")
immediates = Table("uint64_t", "kPeepholeImmediates")
operands = Table("PeepholeOperand", "kPeepholeOperands")
results = Table("PeepholeResult", "kPeepholeResults")
fields = Table("PeepholeField", "kPeepholeFields")
insts = Table("PeepholeInst", "kPeepholeInsts")
patterns, lists, index = [], {}, {}


class Rule:
    def __init__(self, line):
        words = line.split()
        self.id, self.name = int(words[1]), words[2]
        if self.id != len(patterns):
            fail(f"the next rule is {len(patterns)}")
        self.options = dict((word.split("=") + [word.split("=")[0]])[:2] for word in words[3:])
        unknown = set(self.options) - {"benefit", "phase", "inexact", "requeue", "check", "fix", "never"}
        if unknown:
            fail(f"unknown: {unknown}")
        self.letters, self.places, self.read = {}, {}, {}
        self.insts = {"s": [], "t": []}

    def operand(self, text, side, place):
        """The record of one operand at `place`, an instruction and a position."""
        record = {"optional": text.endswith("?") or text.endswith("?^"), "travels": text.endswith("^")}
        text = text.rstrip("?^")
        if match := re.fullmatch(r"([sz])ext\((.*)\)", text):
            record["extend"], text = {"z": 1, "s": 2}[match[1]], match[2]
        if text[0] == "-" and not text[1:].isdigit():
            record["negate"], text = True, text[1:]
        if text[0] == "|":
            record["absolute"], text = True, text.strip("|")
        if match := re.search(r"\[(\d+)\+(\d+)\]$", text):
            record["subloc"], record["size"], text = int(match[1]), int(match[2]), text[:match.start()]
        if match := re.search(r":([\w|]+)$", text):
            record["kinds"], text = [self.kind(name) for name in match[1].split("|")], text[:match.start()]
        what, first, second = self.value(text, side, place)
        if what == "Immediate":
            record["value"] = immediates.add([f"{first:#x}"])
            first = 0
        flags = ", ".join(str(int(record.get(name, 0))) for name in ("optional", "travels", "negate", "absolute", "extend"))
        kinds = ", ".join(str(kind) for kind in record.get("kinds", []))
        return (f"{{PeepholeOperand::{what}, {first}, {second}, {flags}, EXACT, {record.get('subloc', 0)}, "
                f"{record.get('size', 0)}, {record.get('value', 0)}, {{{kinds}}}}}")

    def value(self, text, side, place):
        if match := re.fullmatch(r"([st])(\d+)(?:\.d(\d))?", text):
            if int(match[2]) >= len(self.insts[match[1]]):
                fail(f"{text} isn't there yet")
            inst, dst = int(match[2]), int(match[3] or 0)
            if match[1] == "t":
                return "TargetResult", inst, dst
            if side == "t":
                fail(f"targets say where {text} stood")
            self.read.setdefault((inst, dst), place)
            return "SourceResult", inst, dst
        if match := re.fullmatch(r"s(\d+)\.(\d+)", text):
            return "Matched", match[1], match[2]
        if re.fullmatch(r"#?[a-z]", text):
            if side == "t":
                if text not in self.places:
                    fail(f"{text} isn't in the sources")
                return "Matched", *self.places[text]
            self.places.setdefault(text, place)
            return "AnyImmediate" if text[0] == "#" else "Variable", self.letters.setdefault(text, len(self.letters)), 0
        if text == "true":
            return "Immediate", 2**64 - 1, 0
        if re.fullmatch(r"(-?\d+|0x[0-9a-f]+)L?", text):
            wide = text.endswith("L")
            return "Immediate", int(text.rstrip("L"), 0) & (2**64 - 1 if wide else 2**32 - 1), 0
        fail(f"no operand: {text}")

    @staticmethod
    def kind(name):
        if name not in Names.kinds:
            fail(f"there is no operand kind {name}")
        return Names.kinds[name]

    def inst(self, line):
        match = re.fullmatch(r" +([st])(\d+)(!?)([^=]*?) = ([\w|]+)\((.*?)\)(?:  (.*))?", line)
        if not match:
            fail("no instruction")
        side, at, none, destinations, names, sources, notes = match.groups()
        if int(at) != len(self.insts[side]):
            fail(f"the next one is {side}{len(self.insts[side])}")
        names = lists.get(names, names.split("|"))
        for name in names:
            if name not in Names.opcodes:
                fail(f"there is no opcode {name}")
        inst = {"opcodes": names, "exact": False, "free": 0, "sources": 0, "flags": 0, "fields": [], "uses": None, "same": set()}
        for note in re.findall(r"\w+\([^)]*\)|\S+", notes or ""):
            self.note(inst, note)
        inst["operands"] = [self.operand(text, side, (int(at), place)).replace("EXACT", str(int(place in inst["same"])))
                            for place, text in enumerate(split(sources))]
        inst["results"] = [] if none else [self.result(text) for text in destinations.split(",")]
        self.insts[side].append(inst)

    def result(self, text):
        match = re.fullmatch(r"(?: d\d)?(>s(\d+)(?:\.d(\d))?)?(?::(\w+))?(?:\[(\d+)\])?(\??)", text)
        if not match:
            fail(f"no destination: {text}")
        takes, inst, dst, kind, size, optional = match.groups()
        return {"kind": self.kind(kind) if kind else 0, "size": int(size or 0), "optional": bool(optional),
                "takesOver": bool(takes), "index": int(inst or 0), "position": int(dst or 0), "uses": 0}

    def note(self, inst, note):
        first = inst["opcodes"][0]
        if note == "exact":
            inst["exact"] = True
        elif match := re.fullmatch(r"uses=(\d+)", note):
            inst["uses"] = int(match[1])
        elif match := re.fullmatch(r"(\w+)=(\w+)", note):
            value = Names.opcodes[match[2]] if match[2] in Names.opcodes else int(match[2], 0)
            inst["fields"].append(f"{{{Names.field(first, match[1])}, {value}}}")
        elif match := re.fullmatch(r"same\((.*)\)", note):
            for place in re.findall(r"src(\d)", match[1]):
                inst["same"].add(int(place))
        elif match := re.fullmatch(r"free\((.*)\)", note):
            for name in split(match[1]):
                if source := re.fullmatch(r"src(\d)(?:\.(neg|abs|ext))?", name):
                    for bit, modifier in ((1, "neg"), (2, "abs"), (3, "ext")):
                        if source[2] in (None, modifier):
                            inst["sources"] |= 1 << (7 * int(source[1]) + bit)
                elif name in ("replacement", "setUp"):
                    inst["flags"] |= {"replacement": 1 << 3, "setUp": 1 << 4}[name]
                else:
                    bit = Names.fields[Names.field(first, name)][2]
                    inst["free"] |= 3 << 12 if bit == 12 else 1 << bit   # one offset, or the first of two
        else:
            fail(f"unknown: {note}")

    def finish(self):
        sources, targets = self.insts["s"], self.insts["t"]
        sources[-1]["exact"] = True
        for at, inst in enumerate(sources):
            for position, result in enumerate(inst["results"]):
                result["uses"] = int((at, position) in self.read)
            if inst["uses"] is not None:
                inst["results"][0]["uses"] = inst["uses"]
        for inst in sources + targets:
            if len(inst["opcodes"]) > 1 and inst in targets and not any(len(s["opcodes"]) == len(inst["opcodes"]) for s in sources):
                fail(f"{self.name}: no source's list is as long as a target's")
        count = len(insts.rows)
        for inst in sources + targets:
            rows = ["{" + ", ".join(str(int(result[name])) for name in
                                    ("kind", "size", "uses", "optional", "takesOver", "index", "position")) + "}"
                    for result in inst["results"]]
            insts.rows.append(
                f"{{{opcodes.add([Names.opcodes[name] for name in inst['opcodes']])}, {len(inst['opcodes'])}, "
                f"{int(inst['exact'])}, {operands.add(inst['operands'])}, {results.add(rows)}, {fields.add(inst['fields'])}, "
                f"{len(inst['operands'])}, {len(rows)}, {len(inst['fields'])}, "
                f"{{{inst['free']:#x}, {inst['sources']:#x}, {inst['flags']:#x}}}}}")
        hooks = [f"{kind}::{self.options[kind] if self.options[kind] != kind else self.name}"
                 if kind in self.options and "never" not in self.options else "nullptr" for kind in ("check", "fix")]
        exact = self.options.get("inexact", "inexact")
        hooks.insert(1, f"check::{exact}" if exact != "inexact" else "nullptr")
        functions.update(hook for hook in hooks if hook != "nullptr")
        patterns.append(
            f"{{\"{self.name}\", {self.id}, {self.options.get('benefit', 'PeepholePattern::kComputed')}, "
            f"{self.options.get('phase', 0)}, {int('inexact' in self.options)}, {int('requeue' in self.options)}, "
            f"{int('never' in self.options)}, {count}, {len(sources)}, {len(targets)}, {len(self.letters)}, {', '.join(hooks)}}}")
        for opcode in sources[-1]["opcodes"]:
            entry = index.setdefault(Names.opcodes[opcode], [])
            if self.id not in entry:
                entry.append(self.id)


functions = set()
rule = None
for number, line in enumerate(read("peephole/rules.txt").split("\n"), 1):
    if line.startswith("#") or not line.strip():
        continue
    if line.startswith("list "):
        name, names = line[5:].split(" = ")
        lists[name] = names.split("|")
    elif line.startswith("rule "):
        if rule:
            rule.finish()
        rule = Rule(line)
    else:
        rule.inst(line)
rule.finish()

with open(OUT, "w") as out:
    out.write("// Made from rules.txt by compile_rules.py.\n#include \"sc/peephole/rule.h\"\n\nnamespace sc {\n\n")
    for kind, result in (("check", "bool"), ("fix", "void")):
        out.write(f"namespace {kind} {{\n")
        for function in sorted(functions):
            if function.startswith(kind + "::"):
                out.write(f"{result} {function[len(kind) + 2:]}(const PeepholeMatchContext&);\n")
        out.write(f"}}  // namespace {kind}\n\n")
    for table in (opcodes, immediates, operands, results, fields, insts):
        out.write(f"{table}\n")
    out.write(f"const uint32_t kPeepholeInstCount = {len(insts.rows)};\n\n")
    out.write("const PeepholePattern kPeepholePatterns[] = {\n" + "".join(f"  {row},\n" for row in patterns) + "};\n")
    out.write(f"const uint32_t kPeepholePatternCount = {len(patterns)};\n\n")
    starts, ids = [], []
    for opcode in range(max(Names.opcodes.values()) + 2):
        starts.append(len(ids))
        ids += index.get(opcode, [])
    out.write(f"static const uint16_t kStarts[] = {{{', '.join(map(str, starts))}}};\n")
    out.write(f"static const uint16_t kIds[] = {{{', '.join(map(str, ids))}}};\n\n")
    out.write("PeepholePatternRange FindPeepholePatterns(uint32_t opcode) {\n"
              "  return {kIds + kStarts[opcode], kIds + kStarts[opcode + 1]};\n}\n\n}  // namespace sc\n")
