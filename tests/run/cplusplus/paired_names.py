"""Names for random_pairs.py: one name means several things, in scopes around each other. Which one is meant?"""
import random
import re

import paired_operators

PART = """
template <int k> struct Wide { char v[k]; Wide(int = 0) { } operator int() const { return k; } enum In { in = k }; };
struct Called {
  int k;
  Called(int i = 99) : k(i) { }
  int operator()(int) const { return k; }
  int operator()(double) const { return k + 1; }
};
template <int k> int called(int) { return k; }
"""
# K is the declaration's number.
KINDS = {
    "function": "inline int n$(int) { return K; }",
    "function of double": "inline int n$(double) { return K; }",
    "function of A": "inline int n$(const M::A &) { return K; }",
    "function of base": "inline int n$(const M::Base &, int = 1) { return K; }",
    "function of anything": "inline int n$(...) { return K; }",
    "function declared": "int n$(int); int n$(int) { return K; }",
    "function template": "template <class V> int n$(V) { return K; }",
    "function template of pointer": "template <class V> int n$(V *) { return K; }",
    "function template of two": "template <class V, class W> int n$(V, W) { return K; }",
    "function template without argument": "template <class V> int n$() { return K; }",
    "function and class": "struct n$ { enum In { in = K }; }; inline int n$(int) { return K + 1; }",
    "called object": "::Called n$(K);",
    "called pointer": "int (*n$)(int) = called<K>;",
    "enumerator": "enum kind$ { n$ = K };",
    "enum": "enum n$ { first$ = K };",
    "variable": "int n$ = K;",
    "class":
        "struct n$ { int v; n$(int i = K) : v(i) { } operator int() const { return v + K; } enum In { in = K }; };",
    "class declared": "struct n$;",
    "class made of A": "struct n$ { int v; n$(const M::A &) : v(K) { } operator int() const { return v; } };",
    "class template":
        "template <class V> struct n$ { int v; n$(V = V()) : v(K) { } operator int() const { return v; } "
        "enum In { in = K }; };",
    "typedef": "typedef ::Wide<K> n$;",
    "typedef and class": "typedef struct n$ { enum In { in = K }; } n$;",
    "namespace": "namespace n$ { enum In { in = K }; inline int n$(int) { return K + 1; } }",
    "anonymous union": "static union { int n$; char part$; };",
}
CALLED = [kind for kind in KINDS if "function" in kind or "called" in kind]
# What differs there. Functions declared in a block are defined behind all, and take no A: whether its namespace is
# asked as well, GNU's compilers see in their own ways.
IN_CLASS = {
    "function declared": "static int n$(int) { return K; }", "variable": "static int n$() { return K; } ",
    "called object": "::Called n$;", "called pointer": "::Wide<K> n$;",
    "anonymous union": "union { char n$[K], part$; };"}
IN_BLOCK = {
    "function": "extern int n$(int);", "function of double": "extern int n$(double);",
    "function of A": "extern int n$(const M::A &);",
    "function of base": "extern int n$(const M::Base &, int = 1);", "function of anything": "extern int n$(...);",
    "function and class": "struct n$ { enum In { in = K }; }; extern int n$(int);",
    "anonymous union": "union { int n$; char part$; }; n$ = K;"}
# The scopes stand in brackets, round ones in classes, braces in blocks. All but some are empty.
FRAME = """
} [file] namespace c$ { namespace M { struct A; struct Base; }
[outside]
namespace M { struct Base { int b; }; struct A : Base { A() { b = 1; } FRIEND }; [associated] }
static M::A a;
namespace D { [directive] INLINE namespace I { [inner directive] } using namespace I; }
namespace U { [declared] }
namespace { [unnamed] }
USING
inline int m(int = 1) { return 5; }
struct B { (base) };
template <class T> struct TB { (template base) };
HOLDER
[later]
namespace M { [associated later] }
BEHIND
void run() { RUN } } namespace c$ {
"""
SCOPES = [*re.findall(r"[\[(][a-z ]+[\])]", FRAME), "(class)", "(class later)", "(nested)", "[own]", "{block}",
          "{inner block}"]
# Where the name is used: IN is a block. T is A.
PLACES = {
    "function": ("void in() { IN }", "", "in();"),
    "member": ("struct C : B { (class) void in() { IN } (class later) };", "", "C().in();"),
    "member outside": ("struct C : B { (class) void in(); (class later) };", "void C::in() { IN }", "C().in();"),
    "static member": ("struct C : B { (class) static void in() { IN } (class later) };", "", "C::in();"),
    "nested class":
        ("struct C : B { (class) struct L { (nested) void in() { IN } }; (class later) };", "", "C::L().in();"),
    "friend": ("struct C : B { (class) friend void in(C) { IN } (class later) };", "", "in(C());"),
    "local class": ("void in() { {block} struct L : B { (class) void in() { IN } }; L().in(); }", "", "in();"),
    "namespace": ("namespace K { [own] void in() { IN } }", "", "K::in();"),
    "namespace's function outside": ("namespace K { [own] void in(); }", "void K::in() { IN }", "K::in();"),
    "template": ("template <class T> void in(T t) { IN }", "", "in(a);"),
    "member template":
        ("struct C : B { (class) template <class T> void in(T t) { IN } (class later) };", "", "C().in(a);"),
    "template's member":
        ("template <class T> struct C : B { (class) void in() { T t; IN } (class later) };", "", "C<M::A>().in();"),
    "template's base":
        ("template <class T> struct C : TB<T> { (class) void in() { T t; IN } (class later) };", "", "C<M::A>().in();"),
    "template's member outside":
        ("template <class T> struct C : TB<T> { (class) void in(); (class later) };",
         "template <class T> void C<T>::in() { T t; IN }", "C<M::A>().in();"),
    "derived of T": ("template <class T> struct C : T { (class) void in() { T t; IN } };", "", "C<M::A>().in();"),
}
BLOCKS = [
    "USE", "USE", "{block} USE", "{block} { {inner block} USE }", "{ {block} } USE", "using namespace D; USE",
    "using U::n$; USE", "{block} { using U::n$; USE }", "n$: USE goto n$end; n$end:;", "struct n$ *p = 0; USE",
    "for (int i = 0; i < 1; ++i) { {block} USE }", "if (int n$ = 6) { USE }", "try { USE } catch (int n$) { }"]
USES = (
    "n$(1)|n$(a)|n$(2.5)|n$|n$ + 0|n$::in|n$<int>(1)|(n$)(1)|(n$)(a)|::c$::n$(1)|::n$(1)|::c$::n$(a)|C::n$(1)|"
    "this->n$(1)|B::n$(1)|M::n$(a)|D::n$(1)|U::n$(1)|n$(a, 1)|n$(&a)|n$<int>()|n$<M::A>(a)|n$(m(1))|(*n$)(1)|"
    "(int (*)(int))n$ != 0|n$<int>::in|-n$(1)|n$(n$(1))|(n$) + 1|(int)n$()|sizeof(struct n$)|sizeof(enum n$)|"
    "sizeof(n$(1))").split("|")
DEPENDENT = ("n$(t)|n$(&t)|n$(T())|this->n$(t)|(n$)(t)|n$((int)sizeof(t))|n$<T>(t)|n$(t, 1)|TB<T>::n$(1)|"
             "T::n$(1)").split("|")
FRIENDS = [
    "friend int n$(A) { return 60; }", "friend int n$(A, int) { return 61; }", "friend int n$(int);",
    "friend struct n$;", "template <class T> friend int n$(T *) { return 62; }",
    "friend int n$(const Base &) { return 63; }", "static int n$(int) { return 64; }"]
USING = ["", "", "using namespace D;", "using U::n$;", "using namespace D; using U::n$;",
         "using namespace U; using namespace D;", "using M::n$;", "using ::n$;"]
# Where a qualified name has to be declared.
QUALIFIED = {
    r"\bM::n": ["[associated]"], r"\bD::n": ["[directive]", "[inner directive]"], r"\bU::n": ["[declared]"],
    r"\bB::n": ["(base)"], r"\bC::n": ["(class)", "(class later)"], "this->": ["(class)", "(base)"],
    r"(?<!\w)::n\$": ["[file]"], r"::c\$::n": ["[outside]"], "TB<T>::n": ["(template base)"]}


def case(chance, is_modern):
    pick = lambda choices: chance.choice(list(choices))
    may = lambda share: chance.random() < share
    place, (holder, behind, run) = pick(PLACES.items())
    use = pick(USES + DEPENDENT * (3 if re.search(r"\bT t\b", holder + behind) else 0))
    text = " ".join(FRAME.split())
    for word, inserted in {
            "FRIEND": pick(FRIENDS) if may(0.25) else "", "INLINE": "inline" if is_modern and may(0.5) else "",
            "USING": pick(USING), "HOLDER": holder, "BEHIND": behind + " DEFINED", "RUN": run, "IN": pick(BLOCKS),
            "USE": f"note((int)is({use}));"}.items():
        text = re.sub(rf"\b{word}\b", lambda _: inserted, text)
    scopes = [scope for scope in SCOPES if scope in text]
    chosen = set(chance.sample(scopes, pick([1, 1, 2, 2, 3])))
    chosen.update(pick(wanted) for name, wanted in QUALIFIED.items() if re.search(name, text))
    if may(0.1 if "::n$;" in text else 0.5):
        chosen.add("[outside]")
    names = []
    for number, scope in enumerate(scopes):
        kind = pick(CALLED if re.search(r"n\$\)?\(", use) and may(0.9) else KINDS) if scope in chosen else ""
        declared = KINDS.get(kind, "")
        if scope[0] == "(":
            declared = re.sub("(inline |(?<=> ))int", "static int", IN_CLASS.get(kind, declared))
        elif scope[0] == "{" and "namespace K" not in text and not re.search(r"[(&](a|t|T\(\))[,)]", use):
            declared = IN_BLOCK.get(kind, declared)
        elif scope == "[file]" and "M::" in declared:
            declared = KINDS["function"]
        names += [f"{scope} {kind}"] * bool(kind)
        text = text.replace(scope, re.sub(r"\bK\b", str(70 + number), declared))
    open_one = re.search(r"extern int n\$(\([^)]*\));", text)
    text = text.replace("DEFINED", f"int n${open_one[1].replace(' = 1', '')} {{ return 91; }}" if open_one else "")
    return f"{place} | {', '.join(names)} | {use}", text


def cases(count, dialect, seed=1):
    chance = random.Random(seed)
    return [case(chance, dialect == "modern") for _ in range(count)]


def start(dialect):
    return paired_operators.start(dialect) + PART


def programs():
    for dialect in ("", "modern"):
        yield start(dialect), cases(2400, dialect), dialect
