#!/usr/bin/env python3
"""Random C++ classes: do their parts lie where they should, and does copying a base leave all others alone?

    random_layouts.py BUILD/run 1-100      the programs of these seeds; those that differ stay in /tmp
    random_layouts.py SEED                 prints one

No other compiler lays out classes as this one does. But each class has a twin: the structure of plain C that it is in
memory, which clang lays out:

    struct D : B, virtual V {              struct D_own { struct B_own b_B; int m; void *table; void *to_V; };
      int m; virtual void f(); };          struct D { struct D_own own; struct V_own v_V; };

First come the bases, then the fields, the pointer to the virtual functions unless the first base has one (an empty one
doesn't), and a pointer to each virtual base that no other base has one to. Virtual bases follow at the end of the whole
object. Empty bases take no room. The attribute "packed" is for a class's fields, #pragma pack for all of it;
fields that are more than structures of C stay where they are.
"""
import os
import pathlib
import re
import subprocess
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

CLANG = ["clang-14", "-x", "c", "-std=gnu11", "-w", "-mms-bitfields", "-S", "-emit-llvm", "-o", "-", "-"]
OPTIONS = "-w -x vuz++ -Wf,--opencl=0"
NUMBERS = ["char", "unsigned char", "short", "int", "unsigned", "long long", "float", "double"]


class Class:
    def __init__(self, name):
        self.name = name
        self.direct = []                        # (base, is it virtual?), as written
        self.bases, self.virtual = [], []       # direct ones without "virtual"; all virtual ones, in memory's order
        self.fields = []                        # numbers, by name
        self.has_table, self.is_plain = False, True
        self.hosts = {self}                     # classes of which an object lies in this one, but for virtual ones

    def holders(self):
        """The object that has the pointer to a virtual base, where it isn't this one. One that is itself reached through
        another's pointer is no such object."""
        found, ways = {}, {}

        def hold(base, way):
            holder = found.get(way[0]) if way[0] in ways else way[-1]
            if base in found or not holder or holder in found:
                return
            found[base] = holder
            for other, its_way in ways.items():
                if its_way and its_way[0] == base:
                    hold(other, its_way)

        def add(bases, way):
            for base, is_virtual in bases:
                is_known = base in ways
                if is_virtual:
                    ways.setdefault(base, way)
                    if way:
                        hold(base, way)
                if not is_known:
                    add(base.direct, way + [base])

        add(self.direct, [])
        return found

    def all_fields(self, is_whole=True):
        """(name, place in the twin, class) of each."""
        own = "own." if is_whole and self.virtual else ""
        result = [(name, own + name, self) for name in self.fields]
        for base in self.bases:
            result += [(name, f"{own}b_{base.name}.{place}", c) for name, place, c in base.all_fields(False)]
        for base in self.virtual if is_whole else []:
            result += [(name, f"v_{base.name}.{place}", c) for name, place, c in base.all_fields(False)]
        return result


class Program(generators.Choices):
    def __init__(self, seed):
        super().__init__(seed)
        self.lines, self.twins = ["#define WHOLE(type)"], ["#define WHOLE(type) __attribute__((aligned(_Alignof(type))))"]
        self.constants, self.values = [], []    # pairs: C++, and the same of the twins
        self.classes = []
        self.packs, self.alignments = self.pick([([0, 0, 0, 1, 2, 4, 8], [2, 4, 8]), ([0], [2, 8, 16, 64])])
        for number in range(self.random.randint(3, 9)):
            self.add_class(Class(f"C{number}"))
        tests = [f"  out[{i}] = (int)({here});" for i, (here, _) in enumerate(self.constants + self.values)]
        self.lines += ['extern "C" void test(int *out) {', *tests, "}"]

    def attribute(self, share, words):
        words = words + [f"aligned({n})" for n in self.alignments]
        return f" __attribute__(({self.pick(words)}))" if self.chance(share) else ""

    def add_class(self, c):
        pack = self.pick(self.packs)
        mark = self.attribute(0.2, ["packed"] * (not pack))
        is_packed = "packed" in mark
        written, parts = [], []
        for base in self.random.sample(self.classes, min(len(self.classes), self.pick([0, 0, 1, 1, 2, 3]))):
            is_virtual = self.chance(0.3)
            virtual = c.virtual + [b for b in base.virtual + [base] * is_virtual if b not in c.virtual]
            objects = [one for b in c.bases + [base] * (not is_virtual) + virtual for one in b.hosts]
            if len(objects) != len(set(objects)):
                continue                        # one would be there twice
            c.virtual = virtual
            c.direct.append((base, is_virtual))
            written.append("virtual " * is_virtual + base.name)
            if not is_virtual:
                c.bases.append(base)
                c.hosts |= base.hosts
                align = f" __attribute__((aligned(_Alignof({base.name}_own))))" if is_packed else ""
                parts.append(f"{base.name}_own b_{base.name}{align};")
        for _ in range(self.pick([0, 0, 0, 1, 2])):
            self.lines.append(f"struct {self.name('Empty')} {{ }};")
            written.insert(self.random.randint(0, len(written)), f"Empty{self.names}")
        text = []
        for _ in range(self.random.randint(0 if c.bases else 1, 4)):
            self.add_field(c, text, pack, is_packed)
        parts += text
        table = self.chance(0.3)
        c.has_table = table or any(b.has_table for b in c.bases + c.virtual)
        c.is_plain &= not written and not table
        pointer = "void *%s" + " __attribute__((aligned(sizeof(void *))))" * is_packed + ";"
        first = next((word for word in written if "virtual" not in word), "")
        if c.has_table and not (c.bases and c.bases[0].has_table and first == c.bases[0].name):
            parts.append(pointer % "table")
        parts += [pointer % f"to_{b.name}" for b in c.virtual if b not in c.holders()]
        pragma, end = (f"#pragma pack({pack})\n", "\n#pragma pack()") if pack else ("", "")
        function = "virtual void f() { } " if table else ""
        bases = " : " + ", ".join(written) if written else ""
        self.lines.append(f"{pragma}struct{mark} {c.name}{bases} {{ {' '.join(text)} {function}}};{end}")
        self.twins.append(f"{pragma}typedef struct{mark} {{ {' '.join(parts)} }} {c.name}_own;")
        virtual = "".join(f" {b.name}_own v_{b.name};" for b in c.virtual)
        whole = f"struct{'' if is_packed else mark} {{ {c.name}_own own;{virtual} }}" if c.virtual else f"{c.name}_own"
        self.twins.append(f"typedef {whole} {c.name};{end}")
        self.classes.append(c)
        self.add_tests(c)

    def add_field(self, c, text, pack, is_packed):
        name = self.name("m")
        members = [other for other in self.classes if other.is_plain or not pack]  # packing leaves the others alone
        if members and self.chance(0.15):
            member = self.pick(members)
            c.is_plain &= member.is_plain
            whole = f" WHOLE({member.name})" if is_packed and not member.is_plain else ""
            text.append(f"{member.name} {name}{self.pick(['', '[2]'])}{whole};")
        elif not is_packed and self.chance(0.2):
            size, kind = self.pick([(8, "unsigned char"), (16, "unsigned short"), (32, "unsigned"), (64, "unsigned long long")])
            text.append(f"{kind} {name} : {self.random.randint(1, size)};")
        else:
            text.append(f"{self.pick(NUMBERS)} {name}{self.attribute(0.1, ['packed'])};")
            c.fields.append(name)

    def add_tests(self, c):
        self.constants += [(f"sizeof({c.name})", f"sizeof({c.name})"), (f"__alignof__({c.name})", f"_Alignof({c.name})")]
        for name, place, owner in c.all_fields():
            constant = owner in c.hosts
            here = f"__builtin_offsetof({c.name}, {name})" if constant else f"(char *)&object.{name} - (char *)&object"
            there = f"__builtin_offsetof({c.name}, {place})"
            if constant:
                self.constants.append((here, there))
            else:
                self.values.append((f"({{ {c.name} object; {here}; }})", there))
        for base in c.bases + c.virtual:        # through the base's own pointers, too
            for name, _, _ in base.all_fields():
                there = next(place for other, place, _ in c.all_fields() if other == name)
                self.values.append((f"({{ {c.name} object; (char *)&(({base.name} &)object).{name} - (char *)&object; }})",
                                    f"__builtin_offsetof({c.name}, {there})"))
        for base in c.bases + c.virtual:        # a copy of one brings its own fields, all others stay
            fields = [name for name, _, _ in c.all_fields()]
            copied = {name for name, _, _ in base.all_fields()}
            if not copied:
                continue
            fill = " ".join(f"object.{name} = {i + 1};" for i, name in enumerate(fields))
            clear = " ".join(f"other.{name} = 0;" for name in copied)
            total = " + ".join(f"(int)object.{name} * {i + 3}" for i, name in enumerate(fields))
            left = sum((i + 1) * (i + 3) for i, name in enumerate(fields) if name not in copied)
            self.values.append((f"({{ {c.name} object; {base.name} other; {fill} {clear} ({base.name} &)object = other; {total}; }})",
                                str(left)))


def numbers(program, tests, width):
    """What clang has for the twins."""
    text = "\n".join(program.twins) + f"\nconst unsigned r[] = {{ {', '.join(there for _, there in tests)}, 1 }};\n"
    done = subprocess.run([*CLANG, width], input=text, capture_output=True, text=True)
    if done.returncode:
        sys.exit(f"{text}\n{done.stderr}")
    return re.findall(r"i32 (\d+)", re.search("^@r = .*", done.stdout, re.M)[0])[:-1]


def differences(run, seed):
    path = pathlib.Path(f"/tmp/random_layouts_{seed}_{os.getpid()}.cl")
    program = Program(seed)
    path.write_text(program.text())
    tests = program.constants + program.values
    messages = []
    is_narrow = pathlib.Path(run.split()[-1]).read_bytes()[4] == 1       # an ELF program of 32 bits
    expected = numbers(program, tests, "-m32" if is_narrow else "-m64")
    for level in ("-O0", "-O3"):
        done = limited.run([*run.split(), "-k", "test", "-o", f"{OPTIONS} {level}", str(path), f"i32[{len(tests)}]:0"])
        found = re.findall(r"i32\[\]:(.*)", done.stdout)
        if not found:
            return [f"{path} {level}: {(done.stdout + done.stderr)[:600]}"]
        messages += [f"{path} {level}: {here} is {value}, not {right}"
                     for (here, _), value, right in zip(tests, found[0].split(","), expected) if value != right]
    checks = [f"typedef char t{i}[{here} == {right} ? 1 : -1];"
              for i, ((here, _), right) in enumerate(zip(program.constants, numbers(program, program.constants, "-m32")))]
    narrow = path.with_suffix(".cc")
    narrow.write_text("\n".join(program.lines[:program.lines.index('extern "C" void test(int *out) {')] + checks) + "\n")
    fe = re.sub(r"run$", "fe", run.strip()).split()
    done = limited.run([*fe, "--opencl=0", "--c++", "--no_code_gen", "--no_warnings", "--no_wrap_diagnostics", str(narrow)])
    messages += [f"{narrow}: 32 bits: {text}" for text in re.findall(r"line \d+: error.*\n.*", done.stderr + done.stdout)]
    if not messages:
        path.unlink()
        narrow.unlink()
    return messages


if __name__ == "__main__":
    generators.main(differences, Program)
