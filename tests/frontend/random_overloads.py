#!/usr/bin/env python3
"""Random classes, conversions and sets of functions: does each call mean the function that clang chooses? And does each
object, reference and cast take the values that it takes there?

    random_overloads.py BUILD/fe 1-100 [plain|modern]    the programs of these seeds; those that differ stay in /tmp
    random_overloads.py SEED plain                       prints one

Each call stands in a line of its own, as the size of what it returns: that tells which function it is. Classes and
functions may stand in namespaces, from where using-declarations bring them to others: whole sets, or what there is of
them so far. Where g++ sees it as the front end does, clang may be of another opinion. Modern ones are C++11, with &&.
"""
import os
import pathlib
import re
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

CLANG = ["clang-14", "-x", "c++", "-m32", "-w", "-ferror-limit=0", "-fno-caret-diagnostics"]
GCC = ["g++", "-m32", "-w"]
FRONT_END = ["--opencl=0", "--c++", "--no_code_gen", "--no_warnings", "--no_wrap_diagnostics", "--error_limit=100000"]
DIALECTS = {"plain": (["-std=gnu++98"], []), "modern": (["-std=gnu++11"], ["--c++11", "--gnu_version=40600"])}
NUMBERS = ["bool", "char", "short", "int", "unsigned", "long", "float", "double"]
SPACES = ["", "N", "M"]                # of classes, so that arguments tell where to look
OPERATORS = ["+", "-", "*", "<", "==", "&", "<<", ","]


class Program(generators.Choices):
    def __init__(self, seed, dialect):
        super().__init__(seed)
        self.is_modern = dialect == "modern"
        self.classes = []
        self.picky = set()             # classes that copy nothing const: whether S(T) takes one, all see in their own ways
        self.has_two_bases = False     # some class
        self.conversions = {}          # how many conversion functions each class has, with those of its base
        self.ancestors = {}
        self.lines = []
        self.calls = []
        self.sizes = 0
        self.lines.append("struct Last;")
        for _ in range(self.random.randint(2, 5)):
            self.add_class()
        for name in self.classes:
            self.lines.append(f"extern {name} v{name}; extern const {name} c{name}; {name} r{name}();")
            if self.is_modern:
                self.lines.append(f"{name} &&x{name}(); const {name} &&d{name}();")
        for kind in NUMBERS:
            self.lines.append(f"extern {kind} v{kind}; extern {kind} *p{kind}; extern {kind} a{kind}[2];")
            if self.is_modern:
                self.lines.append(f"{kind} &&x{kind}();")
        sets = []
        for number in range(self.random.randint(2, 5)):
            sets.append(self.add_set(f"f{number}"))
        self.add_operators()
        for _ in range(60):
            if self.random.random() < 0.3:
                self.calls.append(f"void t{len(self.calls)}() {{ {self.conversion()} }}")
                continue
            shape = self.random.random()
            if shape < 0.1:
                call = self.by_address(sets)
            elif shape < 0.25:
                owner = self.pick(self.classes)
                owner = self.pick([f"v{owner}.", f"c{owner}.", f"r{owner}().", f"(&v{owner})->", f"v{owner}.{self.pick(self.classes)}::"])
                call = f"{owner}m({self.value()})"
            elif shape < 0.35:
                name, count = self.pick(sets)
                arguments = ", ".join(self.chosen_value() for _ in range(count))
                call = f"{name}({arguments})"
            elif shape < 0.7 or min(self.conversions.values()) > 1:
                name, count = self.pick(sets)
                arguments = ", ".join(self.value() for _ in range(count))
                call = f"{name}({arguments})"
            else:
                call = f"({self.value(True, True)} {self.pick(OPERATORS)} {self.value(False, True)})"
            self.calls.append(f"int t{len(self.calls)} = sizeof {call};")

    def conversion(self):
        wanted, value = self.pick([kind for kind in self.parameter_types() if "(&)" not in kind]), self.value()
        cast = self.pick(["static_cast<%s>(%s)", "(%s)%s"])
        if wanted in ("char", "short"):          # pointers are larger, which costs a warning here
            cast = "static_cast<%s>(%s)"
        forms = [f"{wanted} x = {value};"]
        if wanted not in self.classes:           # whether there are two ways to a copy, all see in their own ways
            forms += [f"{wanted} x({value});", f"struct L {{ {wanted} x; L() : x({value}) {{ }} }};"]
            forms += [cast % (wanted, value) + ";"] * 2
        if min(self.conversions.values()) < 2:
            forms.append(f"{self.value(True, True)}[{self.value(False, True)}];")
        return self.pick(forms)

    def result(self):
        self.sizes += 1
        return f"[{self.sizes + 20}]"

    @staticmethod
    def within(space, text):
        return f"namespace {space} {{ {text} }}" if space else text

    def bring(self, home, name):
        """A using-declaration of what the namespace has by now."""
        space = self.pick([space for space in SPACES if space != home])
        self.lines.append(self.within(space, f"using {home}::{name};"))

    def add_class(self):
        name = "ABCDEF"[len(self.classes)]
        bases = self.random.sample(self.classes, min(len(self.classes), self.pick([0, 0, 0, 1, 1, 2])))
        base = " : " * bool(bases) + ", ".join(bases)
        self.has_two_bases |= len(bases) > 1
        members = []
        taken = [kind for kind in self.parameter_types() if kind not in self.picky]
        if self.is_modern:             # nothing moves by itself here, so a base isn't taken by its own class first
            taken = [kind for kind in taken if not re.search("[A-F] &&", kind)]
        for kind in self.random.sample(taken, self.random.randint(0, 2)):
            explicit = "explicit " if self.random.random() < 0.2 else ""
            members.append(f"{explicit}{name}({kind});")
        members.append(f"{name}();")
        if not self.is_modern and self.random.random() < 0.15:     # else clang moves it
            members.append(f"{name}({name} &);")
            self.picky.add(name)
        if self.picky.intersection(bases):
            self.picky.add(name)
        conversions = self.random.sample(NUMBERS + self.classes + ["int *", "char *"], self.random.randint(0, 2))
        self.conversions[name] = len(conversions) + sum(self.conversions[b] for b in bases)
        for kind in conversions:
            reference = self.pick(["", "", "&"] if not self.is_modern else ["", "&&"] if kind in self.classes else [""])
            members.append(f"operator {kind} {reference}(){self.pick(['', ' const'])};")
        self.ancestors[name] = set(bases).union(*(self.ancestors[b] for b in bases))
        members += self.functions(bases)
        space = self.pick(SPACES)
        self.lines.append(self.within(space, f"struct {name}{base} {{ {' '.join(members)} }};") + f" using {space}::{name};" * bool(space))
        self.classes.append(name)

    # The functions m of a class; perhaps those of a base, too.
    def functions(self, bases):
        for kind in self.random.sample(self.parameter_types(), self.pick([0, 1, 2, 4])):
            for quality in self.pick([["static"], [""], [""], [" const"], ["", " const"], [" const", " volatile"]]):
                head, tail = ("static ", "") if quality == "static" else ("", quality)
                yield f"{head}char (&m({kind}){tail}){self.result()};"
        yield f"char (&m(Last *)){self.result()};"
        if bases and self.chance(0.4):
            brought = self.pick(bases)
            if not any(brought in self.ancestors[b] for b in bases):     # else clang doesn't mind which object it means
                yield f"using {brought}::m;"

    def parameter_types(self):
        types = list(NUMBERS) + ["int *", "const char *", "void *", "int *const &", "const int (&)[2]", "int &", "const int &",
                                 "const double &", "volatile int &"]
        if self.is_modern:
            types += ["int &&", "const int &&", "double &&", "int *&&", "const char (&&)[2]"]
        for name in self.classes:
            types += [name, f"const {name} &", f"{name} &", f"{name} *", f"volatile {name} &"]
            # Of pointers to two bases the front end prefers the one that isn't const.
            types += [] if self.has_two_bases else [f"const {name} *"]
            types += [f"{name} &&", f"const {name} &&"] * self.is_modern
        return types

    def add_set(self, name):
        count = self.pick([1, 1, 1, 2])
        home = self.pick(["", "H", "H", "N"])
        seen = set()
        for _ in range(self.random.randint(1, 6)):
            patterns = ["T", "T &", "const T &", "T *", "const T *", "T (&)[2]", "volatile T &"]
            patterns += ["T &&", "const T &&", "T (&&)[2]"] * self.is_modern
            kinds = [self.pick(patterns if self.chance(0.25) else self.parameter_types()) for _ in range(count)]
            parameters = ", ".join(kinds) if self.chance(0.9) else "..."
            key = re.sub(r"\s", "", parameters)
            if key in seen:
                continue
            seen.add(key)
            space = self.pick([home] * 5 + SPACES)
            template = "template <class T> " * bool(re.search(r"\bT\b", parameters))
            self.lines.append(self.within(space, f"{template}char (&{name}({parameters})){self.result()};"))
            if home and space == home and self.random.random() < 0.3:
                self.bring(home, name)
        self.lines.append(f"char (&{name}(Last &)){self.result()};")       # so that the name is always known
        if home:
            self.lines.append(self.within(home, f"char (&{name}(Last *)){self.result()};"))
            self.lines.append(f"using {home}::{name};")
        return name, count

    def add_operators(self):
        seen = set()
        for _ in range(self.random.randint(0, 4)):
            operator, left, right = self.pick(OPERATORS[:-1]), self.pick(self.classes), self.pick(self.parameter_types())
            if (operator, left, right) in seen or (operator, right, left) in seen:
                continue
            seen.add((operator, left, right))
            left = self.pick([left, f"const {left} &"])
            home = self.pick(["", "H", "N"])
            self.lines.append(self.within(home, f"char (&operator{operator}({left}, {right})){self.result()};"))
            for _ in range(self.random.randint(1, 3) if home else 0):
                self.bring(home, f"operator{operator}")

    # Beside an operator, an object with several conversions isn't ambiguous to the front end as it is to clang.
    def value(self, is_object=False, is_operand=False):
        classes = [name for name in self.classes if not is_operand or self.conversions[name] < 2]
        if classes and (is_object or self.random.random() < 0.5):
            name = self.pick(classes)
            objects = [f"v{name}", f"c{name}", f"r{name}()"] + [f"x{name}()", f"d{name}()"] * self.is_modern
            return self.pick(objects + ([] if is_object else [f"&v{name}", f"&c{name}"]))
        kind = self.pick(NUMBERS)
        values = [f"v{kind}", f"v{kind}", f"p{kind}", f"a{kind}", "1" if is_operand else "0", "1", "'a'", "1.5", "1u", "2L"]
        return self.pick(values + ([f"x{kind}()", f"x{kind}()"] if self.is_modern else ['"x"']))     # once a char *, too

    # "?:" gives both arms one type. Whether a literal beside an object is a pointer first, clang and g++ see in their own
    # ways.
    def chosen_value(self):
        first = self.value()
        arms = [first, self.pick([first, self.value(), self.value()])]
        if any(re.match("[vcrxd][A-F]", arm) and arm[1] in self.picky for arm in arms):
            arms = [first, first]
        if any(re.match("[vcrxd][A-F]", arm) for arm in arms):
            arms = [arm.replace('"x"', '(const char *)"x"') for arm in arms]
        return f"(vbool ? {arms[0]} : {arms[1]})"

    # The parameter says which function of the set is meant.
    def by_address(self, sets):
        name, count = self.pick(sets)
        parameters = ", ".join(self.pick(self.parameter_types()) for _ in range(count))
        declared = [re.search(rf"char \(&{name}\((.*)\)\)(\[\d+\])", line) for line in self.lines if "template" not in line]
        declared = [match for match in declared if match]
        function = self.pick(declared)
        if self.random.random() < 0.8:
            parameters = function[1]
        return f"((char (&(*)({parameters})){function[2]}){self.pick(['', '&'])}{name})({', '.join(self.value() for _ in range(count))})"

    def text(self, without=()):
        calls = [call for number, call in enumerate(self.calls) if number not in without]
        return "\n".join(self.lines + calls) + "\n"


def errors(output, first, count):
    lines = {int(m[1]) for m in re.finditer(r"(?:line |cpp:)(\d+)(?::\d+)?: (?:fatal |catastrophic )?error", output)}
    outside = {line for line in lines if not first < line <= first + count}
    return {line - first - 1 for line in lines - outside}, outside


def differences(front_end, seed, dialect):
    program = Program(seed, dialect)
    path = pathlib.Path(f"/tmp/overloads_{seed}_{dialect}_{os.getpid()}.cpp")  # other runs may be at the same seed
    judges, options = DIALECTS[dialect]
    path.write_text(program.text())
    first, count = len(program.lines), len(program.calls)
    run = lambda command: limited.run(command + [str(path)])
    theirs = run(CLANG + judges + ["-fsyntax-only"])
    ours = run(front_end.split() + FRONT_END + options)
    if ours.returncode not in (0, 2):
        return [f"{path} ends with {ours.returncode}: {ours.stderr[-300:]}"]
    their_errors, outside = errors(theirs.stderr, first, count)
    if outside:
        path.unlink()
        return []                      # the declarations are no C++
    our_errors, outside = errors(ours.stderr, first, count)
    if outside:
        return [f"{path}:{min(outside)}: this declaration is refused"]
    differing = our_errors ^ their_errors
    if differing:
        differing &= our_errors ^ errors(run(GCC + judges + ["-fsyntax-only"]).stderr, first, count)[0]
    wrong = [f"{program.calls[n]} {'refused' if n in our_errors else 'accepted'}" for n in sorted(differing)]
    path.write_text(program.text(our_errors | their_errors))
    values = dict(re.findall(r"@(t\d+) = .*global i32 (\d+)", run(CLANG + judges + ["-S", "-emit-llvm", "-o", "-"]).stdout))
    ours = run(front_end.split() + FRONT_END + options + ["--il-read"])
    if ours.returncode:
        return [f"{path} ends with {ours.returncode}: {ours.stderr[-300:]}"]
    sizes = dict(re.findall(r"variable (t\d+): int, .*static init: (\d+)", ours.stdout))
    others = {int(name[1:]) for name, value in values.items() if sizes.get(name) != value}
    if others:
        path.write_text(program.text(set(range(count)) - others))
        seen = dict(re.findall(r"\bt(\d+):\s+\.long\s+(\d+)", run(GCC + judges + ["-S", "-o", "-"]).stdout))
        others = {n for n in others if seen.get(str(n)) != sizes.get(f"t{n}")}
    wrong += [f"{program.calls[n]} is {sizes.get(f't{n}')}, not {values[f't{n}']}" for n in sorted(others)]
    path.write_text(program.text())
    if not wrong:
        path.unlink()
    return [f"{path}: {text}" for text in wrong]


if __name__ == "__main__":
    generators.main(differences, Program, DIALECTS)
