"""Operators for random_pairs.py: who declares them, what else the operands become, and where the result goes."""
import random
import re

START = """
template <class T> struct Size { enum { n = sizeof(T) }; };
template <class R> struct Size<R()> { enum { n = 1 }; };
template <class R> struct Size<R(...)> { enum { n = 2 }; };
template <class R, class A> struct Size<R(A)> { enum { n = 3 }; };
template <class R, class A, class B> struct Size<R(A, B)> { enum { n = 4 }; };
static int is(int i) { return i; }
static int is(bool i) { return i + 200; }
static int is(char i) { return i + 300; }
static int is(unsigned i) { return (int)i + 400; }
static int is(long i) { return (int)i + 500; }
static int is(unsigned long i) { return (int)i + 600; }
static int is(float i) { return (int)i + 700; }
static int is(short i) { return i + 900; }
template <class T> int is(T *const &) { return Size<T>::n + 1000; }
template <class T> int is(const T *const &) { return Size<T>::n + 1100; }
template <class T> int is(const T &) { return Size<T>::n + 1300; }
template <class T> int is(const volatile T &) { return Size<T>::n + 1400; }
static int take(int i) { return i; }
"""
PLAIN = """
static int is(double i) { return (int)(i * 2) + 800; }
template <class T, unsigned long n> int is(const T (&)[n]) { return (int)n + 1200; }
static int ints[9], *intp, room[4000], one;
static double half;
static bool yes = true;
static const int *const cintp = ints + 1;
template <class T> T &lasting() { static T t; return t; }
static int function(int i) { return i + 1; }
static int over(int i) { return i + 2; }
static int over(double) { return 3; }
static void begin() { intp = ints + 3; one = 1; half = 2.5; for (int i = 0; i < 9; ++i) ints[i] = i + 1; }
"""
BINARY = "+ - * / % << >> & | ^ == != < > <= >= && || , += -= *= /= %= <<= >>= &= |= ^= = [] () ->*".split()
UNARY = ["", *"+ - * & ! ~ ++ -- p++ p-- () ->".split()]           # "": the object itself
MEMBERS = ["=", "[]", "()", "->"]      # what has to be one
# What an operator takes, and an operand that fits; what X, its base and Y become. Objects in memories of OpenCL have no
# references or pointers of these types, so the second table's functions take values, or are templates.
VALUES = {"int": "one", "long": "4L", "bool": "yes", "char": "'a'", "E": "e", "float": "1.5f", "unsigned": "3u",
          "int X::*": "&X::v", "TX<T>": "t", "X": "o", "B": "d", "Y": "y", "T": "co", "const T &": "r", "T &": "o",
          "...": "1"}
TAKEN = {**VALUES, "double": "half", "const char *": '"ab"', "int *": "intp", "const X &": "co", "X &": "o",
         "const B &": "d", "const Y &": "cy", "T *": "intp", "const T *": "&co", "const int &": "3", "int &": "one",
         "const void *": "cintp", "int (*)(int)": "function", "const TX<T> &": "ct"}
BECOMES = {"int": "3", "bool": "true", "long": "5", "short": "6", "char": "7", "unsigned": "8", "E": "e1",
           "float": "1.5f", "unsigned long": "9", "Y": "Y()", "TX<int>": "TX<int>()", "MP": "&X::v"}
PLAIN_BECOMES = {
    **BECOMES, "int &": "one", "const int &": "one", "double": "2.5", "int *": "ints + 2", "const int *": "ints + 1",
    "double &": "half", "const char *": '"abc"', "E &": "(E &)one", "int *&": "intp", "const Y &": "lasting<Y>()",
    "FP": "function", "void *": "ints", "const volatile int &": "one", "TX<int> *": "&lasting<TX<int> >()"}
MADE = ["X(int) : v(2) { }", "X(const Y &) : v(9) { }", "explicit X(int) : v(4) { }", "X(E) : v(7) { }",
        "X(bool) : v(8) { }", "X(float) : v(5) { }", "explicit X(const Y &) : v(3) { }",
        "template <class T> X(T *) : v(6) { }"]
PLAIN_MADE = [*MADE, "X(double) : v(3) { }", "X(const char *) : v(5) { }"]
OBJECTS = ["o", "co", "X()", "make()", "D()", "d", "*&o", "r", "cr", "(yes ? o : o)", "(yes ? o : X())", "t"]
PLAIN_OBJECTS = [*OBJECTS, "vo", "lasting<X>()", "cmake()", "ct", "tp[0]"]
MEMORY_OBJECTS = [*OBJECTS, "lo", "p[1]", "p->self()"]
NUMBERS = ["1", "0", "one", "'a'", "1.5f", "3u", "4L", "true", "e1", "e", "&X::v", "y", "Y()", "cy", "(short)2",
           "X::k", "0L"]
PLAIN_NUMBERS = [*NUMBERS, "2.5", '"ab"', "ints", "intp", "cintp", "(void *)0", "function", "&function", "over",
                 "&over", "half", "&o", "&co", "&d", "&y", "&X::get", "es"]
WAYS = ["note(is(@));", "if (@) note(1);", "int i = @; note(i);", "bool i = @; note(i);", "float i = @; note(is(i));",
        "switch (@) { case 3: note(2); case 12: note(4); }", "note(is(yes ? @ : 3));", "note(@ ? 1 : 2);", "@;",
        "(void)(@);", "note(take(@));", "note(is(!(@)));", "note(is((@) && yes));", "note(is((int)(@)));",
        "while (@) { note(3); break; }", "const int &i = @; note(is(i));", "note(is((@) + 1));", "X i(@); note(i.v);",
        "X i = @; note(i.v);", "note(is(bool(@)));"]
PLAIN_WAYS = [*WAYS, "const X &i = @; note(i.v);", "note(is(*new int(@)));", "note((room + 2000)[@]);",
              "double i = @; note(is(i));", "note(sizeof(@));", "note(is(sizeof(@ + 0)));"]
DECLARED = ("X o; const X co = X(); volatile X vo; D d; X &r = o; const X &cr = o; Y y; const Y cy = Y(); E e = e1; "
            "E es[2] = { e0, e1 }; TX<int> t; const TX<int> ct = TX<int>(); TX<int> tp[2];")
USERS = {
    "function": "void run() { USE }",
    "member": "struct U { int operator+(int) { return 70; } int operator!() { return 71; } void in() { USE } }; "
              "void run() { U().in(); }",
    "own member": "struct U : X { void in() { USE } }; void run() { U().in(); }",
    "template": "template <class X> void in() { USE } void run() { in<cX>(); }",
    "template of Y": "template <class Y, class E> void in() { USE } void run() { in<cY, cE>(); }",
    "other namespace": "namespace U { int operator+(int, X) { return 72; } void operator-(D *, D); void in() { USE } } "
                       "void run() { U::in(); }",
    "class template": "template <class X> struct U { static void in() { USE } }; void run() { U<cX>::in(); }",
}
MEMORY_DECLARED = (
    "int one = 1, r_ = 0; MEM X &o = *new (w) X; const MEM X &co = *new (w + 2) X; MEM D &d = *new (w + 4) D; "
    "MEM X &r = o; const MEM X &cr = o; MEM Y &y = *new (w + 6) Y; const MEM Y &cy = y; MEM E &e = *(MEM E *)(w + 9); "
    "e = e1; MEM TX<int> &t = *new (w + 10) TX<int>; MEM X *p = new (w + 11) X; new (w + 13) X; X lo; ")
MEMORY_USERS = {
    "function": "static int run(global int *g, local int *l, int n) { bool yes = n == 3; WORDS USE return r_; }",
    "template": "template <class T> static int in(T *w, bool yes) { USE return r_; } "
                "static int run(global int *g, local int *l, int n) { WORDS return in(w, n == 3); }",
}
MEMORIES = {"global": "global int *w = g;", "local": "local int *w = l + 2;", "": "int words[24]; int *w = words;"}
FRAME = """
enum E { e0, e1 = 4 }; struct X; template <class T> struct TX { T v; TX() : v(1) { } };
typedef int (*FP)(int); typedef int X::*MP;
struct B { int b; B() : b(0) { } BASE };
struct Y { int y[3]; OTHER };
struct X : B { enum { k = 1 }; int v; int get() { return v; } X &self() { return *this; } X() : v(1) { } MEMBERS };
struct D : X { }; typedef X cX; typedef Y cY; typedef E cE;
inline X make() { return X(); } inline const X cmake() { return X(); }
HIDDEN OUTSIDE
"""


class Case:
    def __init__(self, chance, dialect):
        self.pick = lambda choices: chance.choice(list(choices))
        self.may = lambda share: chance.random() < share
        self.is_modern, self.is_kernel = dialect == "modern", dialect == "kernel"
        self.code = 10
        self.parts = {name: [] for name in ("BASE", "OTHER", "MEMBERS", "HIDDEN", "OUTSIDE")}
        self.fitting = []

    def add(self, part, text):
        """Once: what differs in the body alone is the same function."""
        if text.split("{")[0] not in [other.split("{")[0] for other in self.parts[part]]:
            self.parts[part].append(text)

    def operator(self, name, is_unary):
        taken = VALUES if self.is_kernel else TAKEN
        if not name:
            return
        types = ["int"] if name in ("p++", "p--") else [] if is_unary else [self.pick(taken)]
        if "..." in types and name != "()":
            return
        self.fitting += [taken[kind] for kind in types]
        name, self.code = name.lstrip("p"), self.code + 1
        others = {"bool": "return true;", "float": "return 2.5f;", "X": f"X x; x.v = {self.code}; return x;"}
        result, body = self.pick([("int", f"return {self.code};")] * 8 + list(others.items()))
        if name == "->":
            result, body = "X *", "return &lasting<X>();"
        if name in MEMBERS or self.may(0.45):
            part = self.pick(["MEMBERS"] * 4 + ["BASE", "OTHER"])
            if part != "MEMBERS" and (result[0] == "X" or types and types[0] in ("X", "Y", "B", "int X::*")):
                return
            behind = self.pick(["", " const", " const", " volatile" if self.may(0.2) and not self.is_kernel else ""])
            if part == "BASE" and self.may(0.3):
                self.add("MEMBERS", f"using B::operator{name};")
            friend = ""
        else:
            owner = self.pick(["X"] * 4 + ["B", "Y", "TX<T>"])
            forms = ["{}", "const {} &", "const {} &", "{} &"] + ["{} &&"] * self.is_modern
            types.insert(0, self.pick(["{}", "{}", "T", "const T &", "T &"] if self.is_kernel else forms).format(owner))
            if len(types) == 2 and name not in ("++", "--") and self.may(0.35):
                types.reverse()
            part, behind = self.pick(["OUTSIDE"] * 4 + ["MEMBERS", "HIDDEN"]), ""
            friend = "friend " * (part == "MEMBERS")
        if self.is_kernel:                                       # one T can't be in two memories
            types[1:] = [re.sub(r"\bT\b", "U", kind) for kind in types[1:]]
        names = [f"class {letter}" for letter in "TU" if re.search(rf"\b{letter}\b", " ".join(types))]
        template = f"template <{', '.join(names)}> " * bool(names)
        self.add(part, f"{template}{friend}{result} operator{name}({', '.join(types)}){behind} {{ {body} }}")

    def conversion(self, part):
        becomes = BECOMES if self.is_kernel else PLAIN_BECOMES
        kind = self.pick(becomes)
        if part == "MEMBERS" or "Y" not in kind and kind != "MP":
            explicit = "explicit " * (self.is_modern and self.may(0.2))
            const = self.pick(["", "const ", "const "])
            self.add(part, f"{explicit}operator {kind}() {const}{{ return {becomes[kind]}; }}")

    def expression(self, name, is_unary):
        left = self.pick(MEMORY_OBJECTS if self.is_kernel else PLAIN_OBJECTS)
        others = MEMORY_OBJECTS + NUMBERS if self.is_kernel else PLAIN_OBJECTS + PLAIN_NUMBERS
        right = self.pick([self.pick(others), *self.fitting])
        if name in ("/", "%", "/=", "%="):                       # nothing is divided by 0
            right = {"0": "7", "0L": "7L"}.get(right, right)
        if is_unary:
            behind = {"()": "()", "->": "->v", "p++": "++", "p--": "--"}
            return left + behind[name] if name in behind else name + left
        if name in ("[]", "()"):
            return f"{left}{name[0]}{right}{name[1]}"
        return f" {name} ".join([right, left] if self.may(0.25) else [left, right])

    def text(self):
        is_unary = self.may(0.3)
        operators = UNARY if is_unary else BINARY
        name = self.pick([o for o in operators if not self.is_kernel or o != "->"])
        for _ in range(self.pick([0, 1, 1, 2, 2, 3, 4])):
            self.operator(name if self.may(0.9) else self.pick(operators), is_unary)
        if not self.is_kernel:
            self.add("MEMBERS", "X(const X &x) : B(x), v(x.v) { }")
        for part, counts in {"MEMBERS": [0, 0, 1, 1, 2], "BASE": [0, 0, 0, 1], "OTHER": [0, 0, 1]}.items():
            for _ in range(self.pick(counts)):
                self.conversion(part)
        for _ in range(self.pick([0, 0, 1, 1, 2])):
            self.add("MEMBERS", self.pick(MADE if self.is_kernel else PLAIN_MADE))
        expression = self.expression(name, is_unary)
        way = self.pick(WAYS if self.is_kernel else PLAIN_WAYS)
        user, function = self.pick((MEMORY_USERS if self.is_kernel else USERS).items())
        hidden = self.parts["HIDDEN"]
        if hidden:
            names = dict.fromkeys(re.findall(r"operator\W+(?=\()", " ".join(hidden)))
            brought = self.pick(["using namespace H;", " ".join(f"using H::{name};" for name in names)])
            hidden[:] = ["namespace H {", *hidden, "}", brought]
        text = re.sub(r"[A-Z]{4,}", lambda m: " ".join(self.parts[m[0]]), FRAME)
        if self.is_kernel:
            memory, words = self.pick(MEMORIES.items())
            use = f"{MEMORY_DECLARED} {{ {way} }}".replace("note(", "NOTE(")
            use, function = re.sub(r"\bMEM\b", memory, use), function.replace("WORDS", words)
            user = f"{user} | {memory or 'private'}"
        else:
            use = f"{DECLARED} {{ {way} }}"
        use = use.replace("@", expression if way == "@;" else f"({expression})")
        return f"{way} | {user} | {expression}", text + function.replace("USE", use)


def cases(count, dialect, seed=1):
    chance = random.Random(seed)
    for _ in range(count):
        yield Case(chance, dialect).text()


def start(dialect):
    return START + ("#define NOTE(i) r_ = r_ * 31 + (i)\n" if dialect == "kernel" else PLAIN)


def programs():
    for dialect in ("", "modern", "kernel"):
        yield start(dialect), list(cases(2400, dialect)), dialect
