"""Objects for random_pairs.py in C++11, as far as the front end reads it: closures, auto, decltype, packs, moves."""
from paired_objects import AROUND, CLASSES, ENDS, GOALS, PART, SOURCES, USE, combined

MOVED = ("struct X { int v; X(int i = 9) : v(i) { made(this, v); } X(const X &o) : v(o.v) { copied(this, &o, v); } "
         "X(X &&o) : v(o.v) { copied(this, &o, v); o.v = 0; } " + ENDS +
         " X &operator=(X &&o) { given(this, &o, v = o.v); o.v = 0; return *this; } int get() const { return v; }" +
         USE + "};")
MODERN = """
template <class T> static T &&moved(T &t) { return static_cast<T &&>(t); }
template <class T> static T &&forwarded(T &&t) { return static_cast<T &&>(t); }
template <class T> static auto itself(T &t) -> decltype((t)) { return t; }
template <class F> static auto asked(const F &f) -> decltype(f()) { return f(); }
template <class T> static T last(T t) { return t; }
template <class T, class... A> static auto last(T, A... a) -> X { return last(a...); }
template <class T, class... A> static const T &first(const T &t, const A &...) { return t; }
template <class T, class... A> static T madeOf(A &&... a) { return T(static_cast<A &&>(a)...); }
template <class T> using Alias = T;
static auto trailing(int i) -> X { return mk(i); }
static X &&giveMoved() { return static_cast<X &&>(x); }
struct CM { operator X &&() const { return static_cast<X &&>(y); } }; static CM convMoved;
static int kind(X &) { return 1; }
static int kind(const X &) { return 2; }
static int kind(X &&) { return 3; }
static int kind(const X &&) { return 4; }
template <class T> static int kindOf(T &&t) { return kind(static_cast<T &&>(t)); }
static void takeMoved(X &&a) { X t(static_cast<X &&>(a)); show(t); }
"""
MODERN_SOURCES = {
    "auto": ("auto l = make();", "l", ""), "auto of x": ("auto l = x;", "l", ""), "auto &": ("auto &l = x;", "l", ""),
    "const auto &": ("const auto &l = make();", "l", ""), "auto &&": ("auto &&l = make();", "l", ""),
    "auto && of x": ("auto &&l = x;", "l", ""), "auto *": ("auto *l = new X(x);", "*l", ""), "new auto": "*new auto(x)",
    "decltype": ("decltype(x) l(x);", "l", ""), "decltype (x)": ("decltype((x)) l = x;", "l", ""),
    "decltype call": ("decltype(make()) l = make();", "l", ""), "decltype member": ("decltype(h.s) l = h.s;", "l", ""),
    "X &&": ("X &&l = make();", "l", ""), "moved local": ("X l(mk(6));", "static_cast<X &&>(l)", ""),
    "moved": "moved(x)", "(X &&)": "(X &&)x", "moved member": "moved(h).s",
    "moved &&": ("X &&l = make();", "moved(l)", ""),
    "const X &&": "static_cast<const X &&>(cx)", "result &&": "giveMoved()", "conversion to &&": "convMoved",
    "closure": "[]() { return mk(3); }()", "kept in closure": ("X k(mk(4)); auto l = [k]() { return k; };", "l()", ""),
    "& in closure": ("X k(mk(4)); auto l = [&k]() -> X & { return k; };", "l()", ""),
    "all kept": ("X k(mk(4));", "[=]() { return k; }()", ""), "all &": ("X k(mk(4));", "[&]() { return k; }()", ""),
    "changed in closure": ("X k(mk(4));", "[k]() mutable { k = mk(5); return k; }()", ""),
    "closure's argument": "[](X t) { return t; }(x)", "closure called by template": "asked([]() { return mk(4); })",
    "closure in closure": "[]() { return []() { return mk(2); }(); }()", "closure -> &": "[]() -> X & { return x; }()",
    "closure -> const &": "[]() -> const X & { return cx; }()",
    "copied closure": ("X k(mk(4)); auto f = [k]() { return k; }; auto l = f;", "l()", ""),
    "trailing result": "trailing(3)", "result of decltype": "itself(x)", "forwarded call": "forwarded(make())",
    "forwarded x": "forwarded(x)", "last of pack": "last(1, x)", "first of pack": "first(x, 2, 3)",
    "from pack": "madeOf<X>(3)", "from pack &": "madeOf<X>(x)", "from pack &&": "madeOf<X>(make())",
    "alias": "Alias<X>(make())",
}
MODERN_GOALS = {
    "auto t = @": "auto t = @; show(t);", "auto t(@)": "auto t(@); show(t);",
    "auto &t = @": "auto &t = @; tick(); show(t);",
    "const auto &t = @": "const auto &t = @; tick(); show(t);", "auto &&t = @": "auto &&t = @; tick(); show(t);",
    "X &&t = @": "X &&t = @; tick(); show(t);", "const X &&t = @": "const X &&t = @; tick(); show(t);",
    "decltype(@)": "decltype(@) t = @; show(t);", "for (auto t = @;)": "for (auto t = @; yes; ) { show(t); break; }",
    "if (auto t = @)": "if (auto t = @) show(t);", "new auto(@)": "auto *t = new auto(@); show(*t); delete t;",
    "argument &&": "takeMoved(@);", "kind": "show(kind(@));", "forwarded kind": "show(kindOf(@));",
    "forwarded argument": "take(forwarded(@));", "pack's argument": "show(last(1, @));",
    "pack constructor": "show(madeOf<Taker>(@, 1).i);", "closure's argument": "[](X t) { show(t); }(@);",
    "closure's argument &": "[](const X &t) { show(t); }(@);", "closure's argument &&": "[](X &&t) { show(t); }(@);",
    "in closure &": "[&]() { show(@); }();", "in closure =": "[=]() { show(@); }();",
    "closure's result": "show([&]() { return @; }());", "closure -> X": "X t = [&]() -> X { return @; }(); show(t);",
    "closure -> const X &": "const X &t = [&]() -> X { return @; }(); tick(); show(t);",
    "kept in closure": "auto t = @; auto f = [t]() { return t.get(); }; show(f());",
    "& in closure": "auto t = @; auto f = [&t]() { t = mk(2); }; f(); show(t);",
    "closure called by template": "show(asked([&]() { return (@).get(); }));",
    "moved X": "X t(mk(1)); t = forwarded(@); show(t);",
    "decltype of call": "decltype((@).get()) t = (@).get(); show(t);",
    "trailing result": "auto g() -> X {{ return @; }} === show(g());",
    "thrown in closure": "try { [&]() { throw @; }(); } catch (X &e) { show(e); }",
    "closure, boom": "try { X t = @; [=]() { show(t); boom(); }(); } catch (int) { tick(); }",
    "returned closure": "template <class T> auto g(T t) -> T {{ return t; }} === show(g([&]() { return @; })());",
}


def programs():
    """The class that moves goes all new ways, and a part of the old ones; the others a part of all."""
    narrowed = ("plain small", "plain floats")
    others = {name: text for name, text in CLASSES.items() if name not in narrowed}
    sources, goals = {**SOURCES, **MODERN_SOURCES}, {**GOALS, **MODERN_GOALS}
    for shift, (name, text) in enumerate({"moved": MOVED, **others}.items()):
        text, make = text if isinstance(text, tuple) else (text, "X t(i); return t;")
        share = 3 * len(others) if shift else 1
        pairs = [*combined(name, MODERN_SOURCES, goals, share, shift),
                 *combined(name, SOURCES, MODERN_GOALS, share, shift),
                 *combined(name, SOURCES, GOALS, 8 if not shift else 6 * share, shift)]
        yield PART + text + AROUND % make + MODERN, pairs, "modern"
