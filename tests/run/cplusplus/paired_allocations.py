"""Operators new and delete for random_pairs.py: which ones make and end an object, also where the constructor throws?"""
import random

START = """
static void begin() { }
enum Place { here, there };
static char room[4000] __attribute__((aligned(16)));
static void *take(unsigned long n, int i) { note(i); ++count; return room + i * 16 + n * 0; }
static void give(void *p, int i) { note(i + (p ? 100 : 200)); --count; }
inline void *operator new(unsigned long n, Place p) { return take(n, 1 + p); }
inline void *operator new[](unsigned long n, Place p) { return take(n, 3 + p); }
inline void operator delete(void *o, Place p) { give(o, 5 + p); }
inline void *operator new(unsigned long n, const char *) { return take(n, 7); }
inline void operator delete(void *o, const char *) { give(o, 8); }
inline void *operator new(unsigned long, void *p) throw() { note(9); ++count; return p; }
inline void operator delete(void *o, void *) throw() { give(o, 10); }
"""
# Behind the size, and behind the pointer.
TAKEN = ["", ", int", ", Place", ", double", ", const char *", ", void *", ", T", ", int, int = 3", ", const T *",
         ", ..."]
GIVEN = ["", "", ", unsigned long", ", int", ", Place", ", double", ", const char *", ", void *", ", T", ", int, int"]
CLASSES = {
    "plain": "int v; void set() { v = 1; }",
    "made": "int v; X() : v(1) { may_fail(); } ~X() { note(300); } void set() { }",
    "virtual": "int v; X() : v(1) { may_fail(); } virtual ~X() { note(301); } void set() { }",
    "taking": "int v; X(int i = 2) : v(i) { may_fail(); } void set() { }",
}
USES = (                               # q is some place
    "X *p = new X; p->set(); delete p;|X *p = new X(); ::delete p;|X *p = ::new X; ::delete p;|delete (X *)0;|"
    "X *p = new (1) X; p->set();|X *p = new ('a') X; note(p != 0);|X *p = new (1.5f) X; note(p != 0);|"
    "X *p = new (there) X; note(p != 0);|X *p = ::new (there) X; note(p != 0);|X *p = new (\"a\") X; note(p != 0);|"
    "X *p = new (1, 2) X; note(p != 0);|X *p = new (room) X; note(p != 0);|X *p = new (q) X; note(p != 0);|"
    "X *p = new X[2]; p->set(); delete[] p;|X *p = new (here) X[2]; note(p != 0);|delete[] (X *)0;|"
    "typedef X XA[2]; X *p = new XA; delete[] p;|X **p = new X *; delete p;|const X *p = new const X(); delete p;|"
    "D *p = new D; p->set(); delete p;|D *p = new (1) D; p->set();|X *p = new D; delete p;|"
    "D *p = new D[1]; delete[] p;|"
    "H *p = new H; delete p;|void *p = X::operator new(8); X::operator delete(p);|"
    "void *p = X::operator new(8, 1); note(p != 0);|void *p = D::operator new[](8); D::operator delete[](p);"
).split("|")
USERS = {
    "function": "void run() { USE }",
    "template": "template <class X, class D> void in() { USE } void run() { in<cX, cD>(); }",
    "member": "struct U : X { void in() { USE } }; void run() { static U u; u.in(); }",
    "class template": "template <class X> struct U { struct D : X { }; struct H { X x; }; void in() { USE } }; "
        "void run() { U<cX>().in(); }",
}


def functions(chance, number):
    """A class's own, which show their numbers."""
    for _ in range(chance.choice([0, 1, 1, 2, 2, 3])):
        number += 1
        array, is_new = chance.choice(["", "", "[]"]), chance.random() < 0.55
        more = chance.choice(TAKEN if is_new else GIVEN)
        head = "template <class T> " * ("T" in more) + chance.choice(["", "static "])
        if is_new:
            yield f"{head}void *operator new{array}(unsigned long n{more}) {{ return take(n, {number}); }}"
        else:
            yield f"{head}void operator delete{array}(void *p{more}) {{ give(p, {number}); }}"


def cases(count, dialect, seed=1):
    chance = random.Random(seed)
    for _ in range(count):
        kind, members = chance.choice(list(CLASSES.items()))
        base, own, derived = (" ".join(functions(chance, number)) for number in (20, 30, 40))
        derived *= chance.random() < 0.3
        if chance.random() < 0.2:
            own += chance.choice([" using B::operator new;", " using B::operator delete;"])
        use, (user, function) = chance.choice(USES), chance.choice(list(USERS.items()))
        text = (f"struct B {{ {base} }}; struct X : B {{ {members} {own} }}; struct D : X {{ {derived} }}; "
                "struct H { X x; }; typedef X cX; typedef D cD; ")
        yield f"{kind} | {user} | {use}", text + function.replace("USE", "X *q = (X *)room; " + use)


def programs():
    yield START, list(cases(1200, "")), ""
