#!/usr/bin/env python3
"""Random programs of GNU C: do they compute what clang and gcc make of them, compiled and as C text?

    random_gnu_c.py BUILD/run 1-100           what differs stays in /tmp
    random_gnu_c.py SEED                      prints one

Their subject is what real C is full of beside arithmetic: members without names and fields of a few bits, attributes in
all places, initial values that name members, literals with addresses, offsets of members, macros within macros that are
statement expressions, variable arguments, vectors, and declarations that tell less than others. Fields of a few bits lie in units of their type here, as with the option -mms-bitfields, and `int` with
one bit has no sign. Where the two compilers differ C leaves it open, and nothing is compared; they don't optimise, for
then clang takes any value for the bytes of a union that its initial value leaves out.
"""
import os
import pathlib
import re
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[1] / "tools"))
import generators  # noqa: E402
import limited  # noqa: E402

HEAD = """
#define offsetof(t, m) __builtin_offsetof(t, m)
#define OLD_OFFSETOF(t, m) ((unsigned long)&((t *)0)->m)
#define MIN(a, b) ({ __typeof__(a) _a = (a); __typeof__(b) _b = (b); _a < _b ? _a : _b; })
#define MAX(a, b) ({ __typeof__((a) + 0) x = (a); __typeof__((b) + 0) y = (b); x > y ? x : y;; })
#define CLAMP(v, low, high) MIN(MAX(v, low), high)
#define SWAP(a, b) do { __typeof__(a) _t = (a); (a) = (b); (b) = _t; } while (0)
#define ABS(x) __extension__ ({ long _x = (x); if (_x < 0) _x = -_x; _x; })
#define COUNT(a) (sizeof(a) / sizeof((a)[0]))
#define SUM(a) ({ long s = 0; for (unsigned i = 0; i < COUNT(a); ++i) s += (a)[i]; s; })
#define container_of(p, t, m) ({ const __typeof__(((t *)0)->m) *_p = (p); (t *)((char *)_p - offsetof(t, m)); })
static unsigned mixed(unsigned h, long x) { return h * 31 + (unsigned)x + (unsigned)(x >> 32); }
static int ends;
static void ended(int *p) { ends = ends * 3 + *p; }
typedef int quad __attribute__((vector_size(16)));
static quad turned(quad v, quad *w) { quad t = {v[1], v[2], v[3], v[0]}; *w += t; return t; }
static long scaled(double x) { return x * 4; }
static long (*vague)() = scaled;
static int (*part)[], (*whole)[5];
static long later(long, long);
"""
LATER = "static long later(long n, long m) { return n * 5 - m; }"
JUDGES = ("clang-14", "gcc")
FUNCTIONS = 12
SCALARS = ("char", "signed char", "unsigned char", "short", "unsigned short", "int", "unsigned", "long",
           "unsigned long", "long long", "_Bool", "float", "double")
WIDTHS = {"char": 8, "signed char": 8, "unsigned char": 8, "short": 16, "unsigned short": 16, "int": 32, "unsigned": 32,
          "long": 64, "unsigned long long": 64}
BESIDE_FUNCTIONS = ("noinline", "always_inline", "unused", "const", "pure", "nothrow", "cold", "hot", "used", "weak",
                    "visibility(\"hidden\")", "flatten", "nonnull", "noinline, unused", "")


class Member:
    def __init__(self, name, type, dims=(), bits=0):
        self.name, self.type, self.dims, self.bits = name, type, dims, bits


class Record:
    """A structure or union. Its text is a tag, or, where it is a member without a name, the whole definition."""

    def __init__(self, tag, is_union, members, words, is_packed):
        self.tag, self.is_union, self.members, self.words, self.is_packed = tag, is_union, members, words, is_packed
        self.key = "union" if is_union else "struct"

    def definition(self):
        text = f"{self.key} {self.tag or ''} {{ "
        for m in self.members:
            type = m.type if isinstance(m.type, str) else f"{m.type.key} {m.type.tag}" if m.type.tag else m.type.definition()
            text += type + " " + (m.name or "") + "".join(f"[{d}]" for d in m.dims) + (f" : {m.bits}" if m.bits else "") + "; "
        return text + "}" + self.words


class Variable:
    def __init__(self, name, type, dims=(), is_const=False):
        self.name, self.type, self.dims, self.is_const = name, type, dims, is_const


class Program(generators.Choices):
    def __init__(self, seed):
        super().__init__(f"{seed}gnu c")
        self.lines = [HEAD]
        self.records, self.globals, self.functions, self.pointers, self.variadic = [], [], [], [], []
        self.locals = []
        self.is_static = True          # what is initialised; ranges of elements are for such objects alone
        for _ in range(self.random.randint(2, 5)):
            self.add_record()
        for _ in range(self.random.randint(5, 9)):
            self.add_global()
        for _ in range(self.random.randint(2, 6)):
            self.add_pointer()
        self.is_static = False
        for _ in range(2):
            self.add_variadic_function()
        self.add_switch()
        for number in range(FUNCTIONS):
            self.add_function(number)
        self.lines.append(LATER)
        text = "".join(f"  out[{n}] = (int)t{n}({n}, {self.random.randint(-9, 99)});\n" for n in range(FUNCTIONS))
        state = "".join(f"  h = mixed(h, (long)({self.path(v)}));\n" for v in self.globals * 2)
        self.lines.append(f"void test(int *out) {{ unsigned h = 0;\n{text}{state}  out[{FUNCTIONS}] = (int)h + ends;\n}}")

    def attribute(self, words):
        word = self.pick(words)
        return f"__attribute__(({self.pick(['{}', '__{}__'] if word.isidentifier() else ['{}']).format(word)}))"

    # --- Types ---

    def new_record(self, tag, depth, is_in_union=False):
        is_union, is_packed = self.chance(0.3), self.chance(0.15)
        is_in_union |= is_union
        members = []
        for _ in range(self.random.randint(2, 4)):
            way = self.random.random()
            if way < 0.25 and depth:
                inner = self.new_record("", depth - 1, is_in_union)
                members.append(Member(self.pick(["", "", self.name("m")]), inner))
            elif way < 0.4 and self.records and not is_in_union:
                members.append(Member(self.name("m"), self.pick(self.records), self.pick([(), (), (2,)])))
            elif way < 0.6 and not is_packed:
                type = self.pick(WIDTHS)
                members.append(Member(self.name("b"), type, (), self.random.randint(1 if "unsigned" in type else 2, WIDTHS[type])))
                if self.chance(0.2):
                    members.append(Member("", type, (), self.random.randint(1, WIDTHS[type])))
            else:
                type = self.pick(list(WIDTHS) if is_in_union else SCALARS)       # for _Bool some bits mean nothing
                members.append(Member(self.name("m"), type, self.pick([(), (), (), (3,), (2, 2)])))
        if not any(m.name for m in members):
            members.append(Member(self.name("m"), "int"))
        words = f" {self.attribute(['packed'])}" if is_packed else f" {self.attribute(['aligned(16)', 'unused', 'aligned(8)'])}" \
            if self.chance(0.15) else ""
        return Record(tag, is_union, members, words, is_packed)

    def add_record(self):
        record = self.new_record(self.name("s"), 2)
        self.records.append(record)
        self.lines.append(record.definition() + ";")

    def type_text(self, type):
        return type if isinstance(type, str) else f"{type.key} {type.tag}"

    # --- Members ---

    def member_path(self, record, index=None, want=None):
        """(designators, scalar type, can its address be taken) of a random member. `index` writes the place in an array."""
        while True:
            m = self.pick(m for m in record.members if m.name or not isinstance(m.type, str))
            text = f".{m.name}" if m.name else ""
            for d in m.dims:
                text += f"[{index(d) if index else self.random.randrange(d)}]"
            if isinstance(m.type, str):
                return text, m.type, not m.bits and not record.is_packed
            rest, type, has_address = self.member_path(m.type, index)
            return text + rest, type, has_address and not record.is_packed

    def path(self, v, index=None):
        return self.typed_path(v, index)[0]

    def typed_path(self, v, index=None):
        text = v.name + "".join(f"[{index(d) if index else self.random.randrange(d)}]" for d in v.dims)
        if isinstance(v.type, str):
            return text, v.type, True
        rest, type, has_address = self.member_path(v.type, index)
        return text + rest, type, has_address

    # --- Initial values ---

    def constant(self, type):
        value = self.random.randint(0, 120)
        if type in ("float", "double"):
            return self.pick([f"{value}", f"{value}.5", f"{value}.25f"])
        if type == "_Bool":
            return self.pick("01")
        record = self.pick(self.records)
        member = self.member_path(record)
        name = member[0][1:]
        choices = [str(value), str(value), f"'{chr(value % 26 + 97)}'", f"sizeof(struct {{ char c; {type} x; }})",
                   f"__builtin_choose_expr({value} & 1, {value}, 2.5)", f"COUNT(((int [{value + 1}]){{0}}))"]
        if member[2]:
            choices += [f"(offsetof({self.type_text(record)}, {name}) & 127)"] * 2
            choices += [f"sizeof(((({self.type_text(record)} *)0)->{name}))"]
        return self.pick(choices)

    def initial(self, type, dims, value):
        if dims:
            n = dims[0]
            if self.is_static and self.chance(0.3) and n > 1:
                at = self.random.randrange(n - 1)
                parts = [f"[{at} ... {n - 1}] = {self.initial(type, dims[1:], value)}"]
                parts += [f"[{at}] = {self.initial(type, dims[1:], value)}"] * self.chance(0.3)
            elif self.chance(0.3):
                at = sorted(self.random.sample(range(n), self.random.randint(1, n)))
                parts = [f"[{i}] = {self.initial(type, dims[1:], value)}" for i in at]
            else:
                parts = [self.initial(type, dims[1:], value) for _ in range(self.random.randint(1, n))]
            return "{" + ", ".join(parts) + self.pick(["", ","]) + "}"
        return value(type) if isinstance(type, str) else self.members_initial(type, value)

    def members_initial(self, record, value):
        members = [m for m in record.members if m.name or not isinstance(m.type, str)]
        if record.is_union or self.chance(0.5):
            parts = []
            for m in [self.pick(members)] if record.is_union else sorted(
                    self.random.sample(members, self.random.randint(1, len(members))), key=lambda _: self.random.random()):
                if m.name:
                    parts.append(f".{m.name} = {self.initial(m.type, m.dims, value)}")
                else:                              # by the names of its members: a single one, or each of a structure
                    path = self.member_path(m.type)
                    parts.append(f"{path[0]} = {value(path[1])}")
            return "{" + ", ".join(parts) + "}"
        count = self.random.randint(1, len(members))
        return "{" + ", ".join(self.initial(m.type, m.dims, value) for m in members[:count]) + "}"

    # --- File scope ---

    def add_global(self):
        type = self.pick(self.records) if self.chance(0.7) else self.pick(SCALARS)
        v = Variable(self.name("g"), type, self.pick([(), (), (3,), (2, 2)]), self.chance(0.2))
        start = self.pick(["", "static ", "static "]) + ("const " if v.is_const else "")
        words = " " + self.attribute(["unused", "aligned(32)", "section(\".data.own\")", "used", "visibility(\"default\")"]) \
            if self.chance(0.25) and not v.is_const else ""
        dims = "".join(f"[{d}]" for d in v.dims)
        value = f" = {self.initial(type, v.dims, self.constant)}" if self.chance(0.8) or v.is_const else ""
        place = self.pick([f"{self.type_text(type)} {v.name}{dims}{words}", f"{words} {self.type_text(type)} {v.name}{dims}"])
        self.lines.append(f"{start}{place}{value};")
        self.globals.append(v)

    def address(self, value):
        """(a constant address, the scalar type there)"""
        way = self.pick(["variable", "variable", "offset", "literal", "array", "member", "reference"])
        if way == "literal":
            type = self.pick(SCALARS)
            return self.pick(["&({}){{{}}}", "({}[]){{{}, 1}}", "&*({}[2]){{{}}}"]).format(type, value(type)), type
        if way == "array":
            type = self.pick(SCALARS)
            return self.pick(["({}[3]){{{}, {}}} + 1", "&({}[]){{{}, {}, 3}}[1]"]).format(type, value(type), value(type)), type
        if way == "member":
            r = self.pick(self.records)
            path, type, has_address = self.member_path(r)
            return (f"&({self.type_text(r)}){self.members_initial(r, value)}{path}", type) if has_address else self.address(value)
        v = self.pick(self.globals)
        path, type, has_address = self.typed_path(v)
        if not has_address:
            return self.address(value)
        if way == "offset" and not isinstance(v.type, str) and not v.dims:
            return f"({type} *)((char *)&{v.name} + offsetof({self.type_text(v.type)}, {path[len(v.name) + 1:]}))", type
        return (f"&*&{path}" if way == "reference" else f"&{path}"), type

    def add_pointer(self):
        address, type = self.address(self.constant)
        name = self.name("p")
        self.lines.append(f"static const {type} *{self.pick(['', 'const '])}{name} = {address};")
        self.pointers.append((name, type))

    # --- Expressions ---

    def place(self, d):
        return f"({self.number(0)}) & 1" if d >= 2 else "0"

    def leaf(self):
        way = self.pick(["constant", "parameter", "parameter", "variable", "variable", "pointer", "local", "offset"])
        if way == "pointer" and self.pointers:
            return f"*{self.pick(self.pointers)[0]}"
        if way == "local" and self.locals:
            return self.path(self.pick(self.locals))
        if way == "variable":
            return self.path(self.pick(self.globals))
        if way == "offset":
            r = self.pick(self.records)
            path, _, has_address = self.member_path(r)
            if has_address:
                return self.pick(["offsetof", "OLD_OFFSETOF"]) + f"({self.type_text(r)}, {path[1:]})"
        return str(self.random.randint(0, 99)) if way == "constant" else self.pick("nm")

    def number(self, depth):
        """An expression of type long, without effects on what others read."""
        if depth <= 0:
            return f"(long)({self.leaf()})"
        a, b, c = (self.number(depth - self.random.randint(1, 3)) for _ in range(3))
        way = self.random.randrange(24)
        if way == 20:
            return f"({self.vector(depth - 1)})[{self.random.randrange(4)}]"
        if way == 21:
            f, types = self.pick(self.variadic)
            return f"{f}({', '.join([a, *(f'({type})({self.number(0)})' for type in types)])})"
        if way == 22:
            return f"({a} & 1 ? {self.pick(['vague : scaled', 'scaled : vague'])})({b} & 63)"
        if way == 23:
            return f"(long)sizeof(*({a} & 1 ? {self.pick(['part : whole', 'whole : part'])}))"
        if way < 5:
            return f"({a} {self.pick('+-*&|^')} {b})"
        if way < 10:
            return self.pick([f"MIN({a}, {b})", f"MAX({a}, {b})", f"CLAMP({a}, {b}, {c})", f"ABS({a})"])
        if way == 10:
            return f"({a} {self.pick(['<', '==', '!=', '>='])} {b} ? {c} : {self.number(depth - 2)})"
        if way == 11:
            return f"({a} ?: {b})"
        if way == 12:
            return f"(long)sizeof({self.pick([f'MIN({a}, {b})', f'__typeof__({a})', f'(char)MAX({a}, {b})'])})"
        if way == 13:
            v = self.pick(self.globals + self.locals)
            return f"(long)({self.path(v, self.place)})"
        if way == 14:
            address, _ = self.address(lambda type: f"({type})({self.number(0)})")
            return f"(long)(*({address}))"
        if way == 15:
            r = self.pick(self.records)
            path, type, has_address = self.member_path(r)
            value = self.members_initial(r, lambda t: f"({t})({self.number(0)})")
            return f"(long)(({self.type_text(r)}){value}{path})"
        if way == 16 and self.functions:
            return f"{self.pick(self.functions)}({a}, {b})"
        if way == 17:
            return f"SUM(((int []){{(int){a}, (int){b}, 3}}))"
        if way == 18:
            r = self.pick(r for r in self.records)
            path, type, has_address = self.member_path(r)
            if has_address and not r.is_union:
                q = self.name("q")
                return (f"({{ {self.type_text(r)} {q} = {self.members_initial(r, self.constant)}; "
                        f"long _d = (char *)container_of(&{q}{path}, {self.type_text(r)}, {path[1:]}) - (char *)&{q}; _d + {a}; }})")
        if way == 19:
            return f"({self.pick(['0 && ', '1 || ', '0 & '])}{a})" if self.chance(0.5) else f"({self.pick('01')} ? {a} : {b})"
        return f"({a} >> {self.random.randint(0, 31)})"

    def vector(self, depth):
        a = f"(int)({self.number(depth - 1)})"
        if depth <= 0 or self.chance(0.3):
            return f"(quad){{{', '.join([a, *(str(self.random.randint(-9, 99)) for _ in range(3))])}}}"
        v, w = self.vector(depth - 1), self.vector(depth - 2)
        return self.pick([f"({v} {self.pick('+-*&|^')} {w})", f"({v} {self.pick(['<', '==', '!=', '>='])} {w})", f"(-{v})",
                          f"({v} {self.pick('+-*&|^')} {a})", f"turned({v}, &(quad){{1, 2, 3, 4}})"])

    # --- Statements ---

    def statement(self, depth):
        a = self.number(2)
        way = self.random.randrange(15)
        if way == 12:
            v = self.name("v")
            return (f"{{ quad {v} = {self.vector(1)}; {v}[{self.random.randrange(4)}] += (int){a}; {v} {self.pick('+-*^')}= "
                    f"{self.vector(1)}; r += turned({v}, &{v})[1] + {v}[{self.place(4)}]; }}")
        if way == 13:                              # the same function, whatever else it is called in blocks around
            f = self.pick(["later", "later", *self.functions])
            return f"{{ {self.pick(['extern ', ''])}long {f}(long, long); r += {f}(r & 63, {a}); }}"
        if way == 14:                              # which loop a "continue" there means, compilers see differently
            i, n = self.name("i"), self.name("n")
            return (f"{{ int {n} = 2; for (int {i} = 0; {i} < 2; ++{i}) do {self.block(depth)} "
                    f"while (({{ if ({n}-- > 9) continue; {n} > 0; }})); }}")
        if way < 2 or depth <= 0:
            return f"r += {self.number(3)};"
        if way == 2:
            v = self.pick([v for v in self.globals if not v.is_const] or [None])
            if not v:
                return f"r ^= {a};"
            path, type, _ = self.typed_path(v)
            return f"{path} = ({type})({a} & 1023);"
        if way == 3:
            return f"if ({a} & 1) {self.block(depth)} else {self.block(depth)}"
        if way == 4:
            i = self.name("i")
            return f"for (int {i} = 0; {i} < 3; ++{i}) {self.block(depth)}"
        if way == 5:
            label = self.name("L")
            word = self.pick([" " + self.attribute(["unused"]) + ";", ""])
            return f"if ({a} & 1) goto {label}; r += {self.number(1)}; {label}:{word} r += 2;"
        if way == 6 and not self.has_jumps:
            x = self.name("x")
            return f"{{ int {x} {self.attribute(['cleanup(ended)'])} = (int)({a} & 15); r += {x}; {self.statement(depth - 1)} }}"
        if way == 7:
            return f"{{ long x = {a}, y = {self.number(1)}; SWAP(x, y); r += x - 2 * y; }}"
        if way == 8:
            cases = "".join(f"case {k * 4} ... {k * 4 + 3}: r += {self.number(1)}; {self.pick(['break;', ''])} " for k in range(3))
            return f"switch ({a} & 15) {{ {cases}default: r += 1; }}"
        if way == 9:
            x = self.name("x")
            word = self.attribute(["aligned(64)", "unused", "aligned(32)"])
            return f"{{ {self.pick([f'int {x} {word}', f'int {word} {x}', f'{word} int {x}'])} = (int){a}; r += {x}; }}"
        if way == 6:
            x, y = self.name("L"), self.name("L")
            return (f"{{ const void *const way[] = {{&&{x}, &&{y}}}; goto *way[{a} & 1]; {x}: r += 5; {y}: r += {self.number(1)}; }}")
        f = self.pick(self.functions or [None])
        word = self.attribute(["cdecl", "unused", "nothrow"])
        return f"{{ long ({word} *f)(long, long) = {f}; r += f(r & 63, 3); }}" if f else f"r -= {a};"

    def block(self, depth):
        return "{ " + " ".join(self.statement(depth - 1) for _ in range(self.random.randint(1, 2))) + " }"

    def add_variadic_function(self):
        types = [self.pick(["int", "long", "unsigned", "double", "char *"]) for _ in range(self.random.randint(1, 12))]
        name, list = self.name("v"), self.pick(["l", "m"])
        rest = "".join(f" s = s * 3 + (long)__builtin_va_arg({list}, {type});" for type in types[1:])
        self.lines.append(f"static long {name}_rest(long s, __builtin_va_list {list}) {{{rest} return s; }}")
        self.lines.append(f"static long {name}(long s, ...) {{ __builtin_va_list l, m; __builtin_va_start(l, s); __builtin_va_copy(m, l); "
                          f"s += (long)__builtin_va_arg({list}, {types[0]}); s = {name}_rest(s, {list}); "
                          "__builtin_va_end(m); __builtin_va_end(l); return s; }")
        self.variadic.append((name, types))

    def add_switch(self):
        """Each case returns, and what is behind them is never reached."""
        self.locals = []
        name = self.name("w")
        cases = " ".join(f"case {k}: return {self.number(2)};" for k in range(4))
        self.lines.append(f"static long {name}(long n, long m) {{ switch (n & 3) {{ {cases} }} }}")
        self.functions.append(name)

    def add_function(self, number):
        self.locals = []
        word = self.attribute(BESIDE_FUNCTIONS)
        self.has_jumps = self.chance(0.5) and "always" not in word       # computed ones, which pass no clean-up
        lines = ["  long r = n;"]
        for _ in range(self.random.randint(1, 3)):
            v = Variable(self.name("v"), self.pick(self.records), self.pick([(), (), (2,)]))
            self.is_static = self.chance(0.3)
            value = self.constant if self.is_static else lambda t: f"({t})({self.number(self.pick([0, 0, 1]))})"
            dims = "".join(f"[{d}]" for d in v.dims)
            lines.append(f"  {'static ' * self.is_static}{self.type_text(v.type)} {v.name}{dims} = "
                         f"{self.initial(v.type, v.dims, value)};")
            self.is_static = False
            self.locals.append(v)
        lines += ["  " + self.statement(3) for _ in range(self.random.randint(2, 5))]
        name = f"t{number}"
        if re.search("const|pure", word):          # they change and read variables
            word = ""
        is_weak = "weak" in word or "visib" in word
        start = "" if is_weak else "static "
        inline = "inline " if "always" in word else ""
        if self.chance(0.3):
            self.lines.append(f"{start}{inline}long {name}(long, long {self.attribute(['unused'])}) {word};")
            head = f"{start}{inline}long {name}(long n, long m)"
        elif self.chance(0.2) and "nonnull" not in word:
            head = f"{start}{inline}{word} long {name}(n, m) long n, m;"
        else:
            head = self.pick([f"{start}{inline}{word} long {name}(long n, long m)",
                              f"{start}{inline}long {word} {name}(long n, {self.attribute(['unused'])} long m)"])
        self.lines.append(head + " {\n" + "\n".join(lines) + "\n  return r;\n}")
        self.functions.append(name)


def differences(run, seed):
    path = pathlib.Path(f"/tmp/random_gnu_c_{seed}_{os.getpid()}.cl")
    text = path.with_suffix(".text.c")
    path.write_text(Program(seed).text())

    def outside(compiler, text, *options):
        words = ["-fno-strict-aliasing", "-O0", *options, "-x", "c", text]
        return generators.results_of_c(compiler, words, text.with_suffix(""), FUNCTIONS + 1)

    judged = [outside(compiler, path, "-mms-bitfields") for compiler in JUDGES]
    if None in (judged[0][0], judged[1][0]):
        return [f"{path}: no program of C: {judged[0][1]}{judged[1][1]}"]
    found = {}
    for level in ("-O0", "-O3"):
        done = limited.run([*run.split(), "-k", "test", "-o", f"-w -Wf,--opencl=0 {level}", str(path), f"i32[{FUNCTIONS + 1}]:0"])
        values = [line[6:].split(",") for line in done.stdout.splitlines() if line.startswith("i32[]:")]
        found[level] = values[0] if values else None, (done.stdout + done.stderr)[:400]
    fe = re.sub(r"run$", "fe", run.strip()).split()
    done = limited.run([*fe, "--no_warnings", "--opencl=0", "--march=x86-64", "--c-text", "-o", str(text), str(path)])
    headers = pathlib.Path(__file__).resolve().parents[1] / "include"
    for compiler in JUDGES:
        found[f"text, {compiler}"] = (None, (done.stdout + done.stderr)[:400]) if done.returncode else outside(
            compiler, text, "-fms-extensions", f"-I{headers}")
    messages = []
    for way, (values, errors) in found.items():
        wrong = [str(i) for i, (a, b, c) in enumerate(zip(judged[0][0], judged[1][0], values or [])) if a == b != c]
        if wrong or not values:
            messages.append(f"{path} {way}: " + (f"results {' '.join(wrong)} differ" if values else errors))
    if not messages:
        path.unlink()
        text.unlink()
    return messages


if __name__ == "__main__":
    generators.main(differences, Program)
