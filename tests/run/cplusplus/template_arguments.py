"""What templates can have as arguments: for each kind of parameter a few that are nearly the same.

A program begins with DECLARATIONS, in C++11 also with MODERN. Then, for a kind and a template X,

    template <{kind.parameters}> struct X { ... };    X<{kind.arguments[i]}>    and inside a template X<{kind.names}>

are how they are used. {kind.value} is what a program can compute of V, an int; it may be the same for several arguments.
Behind declarations_of(kind), {kind.place} is the argument's place in the list, whatever it is.
"""
from typing import NamedTuple

DECLARATIONS = """
template <class T> struct Box { T *x; };
template <class T, class U> struct Two { };
template <class T> T same(T x) { return x + 3; }
template <class T> T other(T x) { return x + 4; }
int v = 1, array[3] = {2};
int f(int x) { return x + 1; }
int f(char x) { return x; }
extern "C" int c(int x) { return x + 2; }
enum Colour { red, green };
struct S { int x; };
typedef struct { int x; } Unnamed;
namespace N {
  int v = 3, array[3] = {4};
  int f(int x) { return x + 5; }
  enum Colour { red, green };
  template <class T> struct Box { T *x, *y; };
  template <class T> T same(T x) { return x + 6; }
  struct S { int x; };
  typedef struct { int x; } Unnamed;
  namespace N { int v = 5; int f(int x) { return x + 7; } struct S { int x; }; }
}
namespace M {
  int v = 6, array[3] = {7};
  int f(int x) { return x + 8; }
  enum Colour { red, green };
  template <class T> struct Box { T *x, *y, *z; };
  struct S { int x; };
}
struct A {
  int a, b;
  union { int u, w; };
  static int s, t;
  static int f(int x) { return x + 9; }
  int m(int x) { return x + 10; }
  int m(int x) const { return x + 11; }
  int n(int x) { return x + 12; }
  int n(int x) const { return x + 13; }
  template <class T> T same(T x) { return x + 14; }
  enum Colour { red, green };
  struct S { int x; };
  template <class T> struct Box { T *x; int y[9]; };
};
int A::s = 8, A::t = 9;
struct B {
  int a, b;
  static int s;
  static int f(int x) { return x + 15; }
  enum Colour { red, green };
  struct S { int x; };
  template <class T> struct Box { T *x; int y[19]; };
};
int B::s = 10;
union U { int x, y; };
struct Virtual { virtual int m(int x) { return x + 1; } virtual int n(int x) { return x + 2; } };
static A an_a = {1, 2, {3}};
static U a_u = {4};
static Virtual a_virtual;
"""
MODERN = """
enum class Scoped { red, green };
namespace N { enum class Scoped { red, green }; }
static int hidden_v = 11;
static int hidden_f(int x) { return x + 16; }
template <class... T> struct List { };
template <int... V> struct Numbers { };
"""


class Kind(NamedTuple):
    name: str
    parameters: str                    # the one that matters is V
    value: str
    arguments: list
    names: str = "V"
    is_modern: bool = False

    @property
    def place(self):
        return f"place_{self.name}((Of_{self.name}<{self.names}> *)0)"


def declarations_of(kind):
    overloads = [f"int place_{kind.name}(Of_{kind.name}<{argument} > *) {{ return {i}; }}\n"
                 for i, argument in enumerate(kind.arguments)]
    return f"template <{kind.parameters}> struct Of_{kind.name} {{ }};\n" + "".join(overloads)


TYPES = """int; unsigned; char; signed char; unsigned char; wchar_t; bool; short; unsigned short; long; unsigned long;
    long long; unsigned long long; float; double; long double;
    const int; volatile int; const volatile int; int *; int *const; const int *; int *__restrict; int **; int &; const int &;
    int[3]; int[4]; int[]; const int[3]; int[3][4]; int[4][3]; int *[3]; int (*)[3]; int (&)[3]; const int (&)[3];
    int (); int (int); int (char); int (int, ...); void (); int (*)(int); int (&)(int); int (*(*)(int))(int);
    int A::*; int B::*; const int A::*; int (A::*)(int); int (A::*)(int) const; int (B::*)(int); int (*A::*)(int);
    S; N::S; N::N::S; M::S; A::S; B::S; Unnamed; N::Unnamed; Colour; N::Colour; M::Colour; A::Colour; B::Colour;
    Box<int>; Box<char>; N::Box<int>; M::Box<int>; A::Box<int>; B::Box<int>; Box<Box<int> >; Box<N::Box<int> >; Box<M::S>;
    Box<N::S>; Two<int, char>; Two<char, int>; Two<Box<int>, int>; Two<int, Box<int> >"""
KINDS = [
    Kind("int", "int V", "V", ["0", "3", "-3", "30", "2147483647", "-2147483647 - 1", "sizeof(char)", "N::green + 1"]),
    Kind("bool", "bool V", "V", ["false", "true"]),
    Kind("char", "char V", "V", ["'a'", "'b'", "'\\0'", "-1"]),
    Kind("unsigned", "unsigned V", "int(V)", ["0", "1", "4294967295u"]),
    Kind("long_long", "long long V", "int(V >> 31)", ["1", "4294967297LL", "-4294967297LL"]),
    Kind("unsigned_long_long", "unsigned long long V", "int(V >> 33)", ["1", "18446744073709551615ULL", "9223372036854775807ULL"]),
    Kind("enumerator", "N::Colour V", "V", ["N::red", "N::green", "N::Colour(7)"]),
    Kind("typed_value", "class T, T V", "int(V) + int(sizeof(T))",
         ["int, 1", "unsigned, 1", "char, 1", "bool, true", "Colour, green", "N::Colour, N::green", "M::Colour, M::green",
          "A::Colour, A::green"], "T, V"),
    Kind("typed_place", "class T, T V", "int(sizeof(T))",
         ["int *, &v", "const int *, &v", "int *, &N::v", "int A::*, &A::a", "int B::*, &B::a"], "T, V"),
    Kind("pointer", "int *V", "*V", ["&v", "&N::v", "&N::N::v", "&M::v", "&A::s", "&A::t", "&B::s", "array", "N::array", "M::array"]),
    Kind("reference", "int &V", "V", ["v", "N::v", "N::N::v", "M::v", "A::s", "A::t", "B::s"]),
    Kind("reference_to_array", "int (&V)[3]", "V[0]", ["array", "N::array", "M::array"]),
    Kind("function", "int (*V)(int)", "V(20)",
         ["f", "&N::f", "N::N::f", "M::f", "c", "A::f", "&B::f", "same<int>", "other<int>", "N::same<int>"]),
    Kind("reference_to_function", "int (&V)(int)", "V(20)", ["f", "N::f", "M::f", "c", "A::f", "B::f"]),
    Kind("member", "int A::*V", "an_a.*V", ["&A::a", "&A::b", "&A::u", "&A::w"]),
    Kind("member_of_union", "int U::*V", "a_u.*V", ["&U::x", "&U::y"]),
    Kind("member_function", "int (A::*V)(int)", "(an_a.*V)(20)", ["&A::m", "&A::n", "&A::same<int>"]),
    Kind("const_member_function", "int (A::*V)(int) const", "(an_a.*V)(20)", ["&A::m", "&A::n"]),
    Kind("virtual_function", "int (Virtual::*V)(int)", "(a_virtual.*V)(20)", ["&Virtual::m", "&Virtual::n"]),
    Kind("template", "template <class> class V", "int(sizeof(V<int>))", ["Box", "N::Box", "M::Box", "A::Box", "B::Box"]),
    Kind("type", "class V", "int(sizeof(Box<V *>))", [" ".join(t.split()) for t in TYPES.split(";")]),
    Kind("two_types", "class T, class V", "int(sizeof(T) * 8 + sizeof(V))", ["int, char", "char, int", "int, int"], "T, V"),
    Kind("modern_type", "class V", "int(sizeof(Box<V> *))",
         ["int &&", "int &", "char16_t", "char32_t", "decltype(nullptr)", "Scoped", "N::Scoped", "List<>", "List<int>",
          "List<int, int>", "List<List<int> >", "List<List<>, int>", "Numbers<>", "Numbers<1>", "Numbers<1, 1>", "Numbers<11>",
          "Numbers<1, -1>"], is_modern=True),
    Kind("scoped_enumerator", "N::Scoped V", "int(V)", ["N::Scoped::red", "N::Scoped::green"], is_modern=True),
    Kind("hidden_pointer", "int *V", "*V", ["&hidden_v", "&v"], is_modern=True),
    Kind("hidden_function", "int (*V)(int)", "V(20)", ["hidden_f", "N::f"], is_modern=True),
    Kind("pack", "class... V", "int(sizeof...(V))", ["", "int", "char", "int, int", "int, char", "char, int", "List<int, int>"],
         "V...", True),
    Kind("pack_behind_type", "class T, class... V", "int(sizeof(T) + sizeof...(V))", ["int", "int, int", "char, int", "List<int>"],
         "T, V...", True),
    Kind("pack_of_values", "int... V", "int(sizeof...(V))", ["", "1", "11", "1, 1", "1, -1", "-1, 1"], "V...", True),
]
