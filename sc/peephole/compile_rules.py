#!/usr/bin/env python3
"""compile_rules.py SC-FOLDER OUT.cpp: makes constant data (rule.h) of rules.txt. What doesn't exist stops it.

What rules say in C++, behind `when` and `then` and in braces, becomes functions. There the compiler finds what is wrong,
and names the line of rules.txt.
"""
import glob
import os
import re
import sys

SC, OUT = sys.argv[1:]
RULES = f"{SC}/peephole/rules.txt"


def read(path):
    with open(f"{SC}/{path}") as file:
        return file.read()


class Names:
    """What rules may name."""
    rows = re.findall(r"^SC_OPCODE\( *(\d+), *(\w+), *(\w+),.*? s\((.*?)\)", read("core/opcodes.def"), re.M)
    opcodes = {name: int(number) for number, name, *_ in rows}
    classes = {name: kind for _, name, kind, _ in rows}
    source_sizes = {name: re.findall(r"\w+", sizes) for *_, name, _, sizes in rows}
    twins = dict(re.findall(r"^SC_OPCODE\( *\d+, *(\w+),.*?\.scalar\((\w+)\)", read("core/opcodes.def"), re.M))
    arithmetic = set(re.findall(r"^SC_INST_KIND\( *\d+, *(\w+),.*\b(?:Scalar|Vector)Alu\b", read("core/inst_kinds.def"), re.M))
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


def fail(what, line=None):
    sys.exit(f"{RULES}:{line or number}: {what}")


def split(text):
    """At the commas outside brackets."""
    parts, depth = [""], 0
    for letter in text:
        depth += (letter in "([{") - (letter in ")]}")
        if letter == "," and not depth:
            parts.append("")
        else:
            parts[-1] += letter
    return [part.strip() for part in parts] if text.strip() else []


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
patterns, lists, index, names = [], {}, {}, set()


class Functions:
    """What rules say in C++: one function for each text."""
    def __init__(self, namespace, result):
        self.namespace, self.result, self.known = namespace, result, {}
        self.written = []   # the longer ones, in files of their own
        for path in sorted(glob.glob(f"{SC}/peephole/rules_*.cpp")):
            with open(path) as file:
                part = re.search(rf"^namespace {namespace} {{$(.*?)^}}  // namespace {namespace}$", file.read(), re.M | re.S)
            if part:
                self.written += re.findall(r"^(?!static )(\w+ \w+\([^{;]*?\)) {", part[1], re.M)

    def add(self, rule, parts):
        """The parts of the rule, each with what stands in front of it and behind."""
        if not parts:
            return "nullptr"
        declarations = set()
        parts = [(front, line, " " * column + rule.resolve(text, line, declarations) + behind)
                 for front, (line, column, text), behind in parts]
        key = str((sorted(declarations), [(front, text.strip()) for front, _, text in parts]))
        name = f"rule{len(self.known)}"
        name, _ = self.known.setdefault(key, (name, f"static {self.result} {name}(const Match& match) {{\n" +
            "".join(f"  {declaration};\n" for declaration in sorted(declarations)) +
            "".join(f"  {front}\n#line {line} \"{RULES}\"\n{text}\n" for front, line, text in parts) + "}\n"))
        return f"{self.namespace}::{name}"

    def __str__(self):
        return (f"namespace {self.namespace} {{\n" + "".join(f"{function};\n" for function in self.written) +
                "".join(text for _, text in self.known.values()) + f"}}  // namespace {self.namespace}\n\n")


conditions, completions = Functions("check", "bool"), Functions("fix", "void")


class Rule:
    def __init__(self, line):
        words = line.split()
        self.id, self.name, self.line = len(patterns), words[1], number
        if self.name in names:
            fail(f"there is another {self.name}")
        names.add(self.name)
        self.options = dict((word.split("=") + [""])[:2] for word in words[2:])
        unknown = set(self.options) - {"benefit", "phase", "inexact", "requeue", "never"}
        if unknown:
            fail(f"unknown: {', '.join(unknown)}")
        for name in {"benefit", "phase"} & set(self.options):
            if not self.options[name].isdigit():
                fail(f"{name} is no number")
        self.letters, self.places, self.read = {}, {}, {}
        self.insts = {"s": [], "t": []}
        self.clauses = {"when": [], "inexact if": [], "then": []}
        self.constants = []   # of targets
        self.optional = set()   # letters of operands that may be missing

    def resolve(self, text, line, declarations):
        """That C++ text, in which the rule's own names are variables; it stays as long as it is."""
        def inst(match):
            name, side, at = match[0], match[1], int(match[2])
            if at >= len(self.insts[side]):
                fail(f"there is no {name}", line)
            declarations.add(f"const SCInst* {name} = match.GetMatchedInst({at})" if side == "s" else
                             f"SCInst* {name} = match.GetReplacementInst({at})")
            return name

        def place(name, at, position):
            if at >= len(self.insts["s"]) or position >= len(self.insts["s"][at]["operands"]):
                fail(f"there is no {name}", line)
            name = name.replace(".", "_")
            declarations.add(f"const PeepholePlace {name}(match, {at}, {position})")
            return name

        def letter(match):
            name = match[0]
            if "#" + name in self.places:
                at, position = self.places["#" + name]
                sizes = [Names.source_sizes[opcode] for opcode in self.insts["s"][at]["opcodes"]]
                bits = 64 if any(size[position:position + 1] == ["8"] for size in sizes) else 32
                declarations.add(f"const uint{bits}_t {name} = match.GetMatchedImm({at}, {position})")
            elif name in self.places:
                place(name, *self.places[name])
            else:
                fail(f"{name} isn't in the sources", line)
            return name

        text = re.sub(r"\bs(\d+)\.(\d+)\b", lambda match: place(match[0], int(match[1]), int(match[2])), text)
        text = re.sub(r"(?<!->)(?<![\w.:])([st])(\d+)\b", inst, text)
        text = re.sub(r"(?<!->)(?<![\w.:'])[a-z]\b", letter, text)
        if re.search(r"\btarget\b", text):
            declarations.add("const SCTargetInfo* target = match.compiler->targetInfo")
        if re.search(r"\buniformity\b", text):
            declarations.add("const SCDivergenceAnalysis* uniformity = match.uniformity")
        return text

    def condition(self, kind, first):
        """All lines of that kind hold."""
        return [("&& (" if i else first, part, ");" if i + 1 == len(self.clauses[kind]) else ")")
                for i, part in enumerate(self.clauses[kind])]

    def operand(self, text, side, place):
        """The record of one operand at `place`, an instruction and a position."""
        if not text:
            fail("an operand is missing")
        if text[0] == "{" and side == "t":
            self.constants.append((place, (number, line.index(text) + 1, text[1:-1])))
            text = "0"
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
        if match := re.fullmatch(r" +(when|inexact if|then) +(.*)", line):
            return self.clauses[match[1]].append((number, match.start(2), match[2]))
        match = re.fullmatch(r" +([st])(\d+)(!?)([^=]*?) = ([\w|]+)\((.*?)\)(?:  (.*))?", line)
        if not match:
            fail("no instruction, nor a line that begins with when, inexact if or then")
        side, at, none, destinations, names, sources, notes = match.groups()
        if int(at) != len(self.insts[side]):
            fail(f"the next one is {side}{len(self.insts[side])}")
        names = lists.get(names, names.split("|"))
        for name in names:
            if name not in Names.opcodes:
                fail(f"there is no opcode {name}")
        inst = {"opcodes": names, "exact": False, "any": False, "free": 0, "sources": 0, "flags": 0, "fields": [], "uses": None, "same": set()}
        for note in re.findall(r"\w+\([^)]*\)|\S+", notes or ""):
            self.note(inst, note)
        sources = split(sources)
        self.check_count(names, sources)
        inst["operands"] = [self.operand(text, side, (int(at), place)).replace("EXACT", str(int(place in inst["same"])))
                            for place, text in enumerate(sources)]
        inst["results"] = [] if none else [self.result(text) for text in destinations.split(",")]
        self.insts[side].append(inst)

    def check_count(self, names, sources):
        """Opcodes read what their rows have sizes for. Resources and states of memory may stand behind that, but in no
        arithmetic. Rules that are never applied may have instructions that don't exist."""
        self.optional |= {re.split("[:?]", text)[0] for text in sources if text.endswith(("?", "?^"))}
        needed = sum(re.split("[:?]", text)[0] not in self.optional for text in sources)
        for name in names if "never" not in self.options else []:
            reads = len(Names.source_sizes[name])
            if len(sources) < reads:
                fail(f"too few operands: {name} reads {reads}, not {len(sources)}")
            if needed > reads and Names.classes[name] in Names.arithmetic:
                fail(f"too many operands: {name} reads {reads}, not {needed}")

    def result(self, text):
        match = re.fullmatch(r"(?: d\d)?(>s(\d+)(?:\.d(\d))?)?(?::(\w+))?(?:\[(\d+)\])?(\??)", text)
        if not match:
            fail(f"no destination: {text}")
        takes, inst, dst, kind, size, optional = match.groups()
        if takes and int(inst) >= len(self.insts["s"]):
            fail(f"there is no s{inst}")
        return {"kind": self.kind(kind) if kind else 0, "size": int(size or 0), "optional": bool(optional),
                "takesOver": bool(takes), "index": int(inst or 0), "position": int(dst or 0), "uses": 0}

    def note(self, inst, note):
        first = inst["opcodes"][0]
        if note in ("exact", "any"):
            inst[note] = True
        elif match := re.fullmatch(r"uses=(\d+)", note):
            inst["uses"] = int(match[1])
        elif match := re.fullmatch(r"(\w+)=(\w+)", note):
            if match[2] not in Names.opcodes and not re.fullmatch(r"\d+|0x[0-9a-f]+", match[2]):
                fail(f"no number: {match[2]}")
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
        if not sources or not targets:
            fail("it needs something to look for and something in its place", self.line)
        sources[-1]["exact"] = True
        taken = {(result["index"], result["position"]) for inst in targets for result in inst["results"] if result["takesOver"]}
        if sources[-1]["results"] and (len(sources) - 1, 0) not in taken:
            fail(f"nothing takes over the result of s{len(sources) - 1}", self.line)
        for at, inst in enumerate(sources[:-1]):
            if not any(place == at for place, _ in self.read):
                fail(f"no other source reads s{at}", self.line)
        for at, inst in enumerate(sources):
            for position, result in enumerate(inst["results"]):
                result["uses"] = int((at, position) in self.read)
            if inst["uses"] is not None:
                inst["results"][0]["uses"] = inst["uses"]
        for inst in sources + targets:
            if len(inst["opcodes"]) > 1 and inst in targets and not any(len(s["opcodes"]) == len(inst["opcodes"]) for s in sources):
                fail("no source's list is as long as a target's", self.line)
        count = len(insts.rows)
        for inst in sources + targets:
            rows = ["{" + ", ".join(str(int(result[name])) for name in
                                    ("kind", "size", "uses", "optional", "takesOver", "index", "position")) + "}"
                    for result in inst["results"]]
            insts.rows.append(
                f"{{{opcodes.add([Names.opcodes[name] for name in inst['opcodes']])}, {len(inst['opcodes'])}, "
                f"{int(inst['exact'])}, {int(inst['any'])}, {operands.add(inst['operands'])}, {results.add(rows)}, {fields.add(inst['fields'])}, "
                f"{len(inst['operands'])}, {len(rows)}, {len(inst['fields'])}, "
                f"{{{inst['free']:#x}, {inst['sources']:#x}, {inst['flags']:#x}}}}}")
        hooks = [
            conditions.add(self, self.condition("when", "return (")),
            conditions.add(self, self.condition("inexact if", "return !(")),
            completions.add(self, [(f"SetConstant(match.GetReplacementInst({inst}), {position},", part, ");")
                                   for (inst, position), part in self.constants] +
                            [("", part, ";") for part in self.clauses["then"]])]
        patterns.append(
            f"{{\"{self.name}\", {self.id}, {self.options.get('benefit', 'PeepholePattern::kComputed')}, "
            f"{self.options.get('phase', 0)}, {int('inexact' in self.options or bool(self.clauses['inexact if']))}, "
            f"{int('requeue' in self.options)}, {int('never' in self.options)}, {count}, {len(sources)}, {len(targets)}, {len(self.letters)}, {', '.join(hooks)}}}")
        entry = f"{{{self.id}, {self.constants_read()}, {int(self.reads_no_vectors())}, {self.definitions():#x}}}"
        for opcode in sources[-1]["opcodes"]:
            entries = index.setdefault(Names.opcodes[opcode], [])
            if entry not in entries:
                entries.append(entry)

    # What a root's sources must be, for PeepholeRootRule. Rules of later sweeps are noted for them before they are tried.
    def constants_read(self):
        constant = re.compile(r"\{PeepholeOperand::(Any)?Immediate, \d+, \d+, 0,")
        return 0 if "phase" in self.options else sum(map(bool, map(constant.match, self.insts["s"][-1]["operands"])))

    def reads_no_vectors(self):
        condition = f"HasNoVectorSources(s{len(self.insts['s']) - 1})"
        return "phase" not in self.options and any(text.strip() == condition for *_, text in self.clauses["when"])

    def definitions(self):
        root = self.insts["s"][-1]
        read = [int(match[1]) for operand in root["operands"]
                if (match := re.match(r"\{PeepholeOperand::SourceResult, (\d+), \d+, 0,", operand))]
        if "phase" in self.options or not read:
            return 1 << 31
        masks = []
        for names in (self.insts["s"][at]["opcodes"] for at in read):
            bits = {Names.opcodes[opcode] % 31 for name in names for opcode in (name, Names.twins.get(name, name))}
            masks.append(sum(1 << bit for bit in bits))
        return min(masks, key=lambda mask: bin(mask).count("1"))


rule = None
for number, line in enumerate(read("peephole/rules.txt").split("\n"), 1):
    if line.startswith("#") or not line.strip():
        continue
    if line.startswith("list "):
        name, opcode_names = line[5:].split(" = ")
        lists[name] = opcode_names.split("|")
    elif line.startswith("rule "):
        if rule:
            rule.finish()
        rule = Rule(line)
    elif rule:
        rule.inst(line)
    else:
        fail("no rule begins here")
rule.finish()

starts, rules = [], []
for opcode in range(max(Names.opcodes.values()) + 2):
    starts.append(len(rules))
    rules += index.get(opcode, [])
tables = "\n".join(str(table) for table in (opcodes, immediates, operands, results, fields, insts))
rows = "".join(f"  {row},\n" for row in patterns)
text = f"""// Made from rules.txt by compile_rules.py.
#include "sc/analysis/uniformity.h"
#include "sc/core/cfg.h"
#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/peephole/operations.h"
#include "sc/target/target_info.h"

namespace sc {{

using namespace op;
using Match = PeepholeMatchContext;

{conditions}namespace fix {{
using namespace check;
}}
{completions}{tables}
const uint32_t kPeepholeInstCount = {len(insts.rows)};

const PeepholePattern kPeepholePatterns[] = {{
{rows}}};
const uint32_t kPeepholePatternCount = {len(patterns)};

static const uint16_t kStarts[] = {{{', '.join(map(str, starts))}}};
static const PeepholeRootRule kRootRules[] = {{{', '.join(rules)}}};

PeepholePatternRange FindPeepholePatterns(uint32_t opcode) {{
  return {{kRootRules + kStarts[opcode], kRootRules + kStarts[opcode + 1]}};
}}

}}  // namespace sc
"""
if not os.path.exists(OUT) or open(OUT).read() != text:   # what is the same isn't compiled again
    with open(OUT, "w") as out:
        out.write(text)
