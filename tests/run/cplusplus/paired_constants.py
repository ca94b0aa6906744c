"""Constants for random_pairs.py: what a compiler has to know, where, and in what templates."""
from paired_declarations import USERS

AROUND = USERS + """
template <int V> struct Int { enum { n = V }; static const int k = V; typedef char type[V > 0 && V < 100 ? V : 1]; };
template <int V> const int Int<V>::k;
template <class U, U V> struct Of { static const U k = V; static int get() { return (int)V; } };
template <class U, U V> const U Of<U, V>::k;
template <class U> struct Is { static const bool k = sizeof(U) == 4; }; template <class U> const bool Is<U>::k;
template <int V> struct Product { enum { n = V * Product<V - 1>::n }; };
template <> struct Product<0> { enum { n = 1 }; };
enum E { e0, e1, e5 = 5, em = -3 };
struct Plain { char c; int a[4]; struct { short s; long l; } n; };
struct S { static const int k = 6; static const unsigned char b = 250; enum F { f2 = 2, f7 = 7 }; typedef short type; };
const int S::k; const unsigned char S::b;
static const int ki = 5, kj = ki * 2; static const double kd = 2.5; static const E ke = e5; static const bool kb = true;
static const unsigned char kc = 255; static const long kl = 1L << 35; const short ks = -2; static int arr[10];
"""
# T is int, N is 4.
SOURCES = (
    "3|N|N + 1|-N|N * N - 1|N ? 5 : 6|(N > 2)|!N|~N & 7|N % 3|(N >> 1)|N && 1|N / 2 ? N : 1 / 0|T(3)|T()|(T)3.7|(T)e5|"
    "static_cast<T>(N)|sizeof(T)|sizeof(T[N])|sizeof(T *) + N|sizeof T()|__alignof__(T)|Int<N>::n|Int<N>::k|"
    "Int<(N > 1)>::k|sizeof(typename Int<N>::type)|Is<T>::k|Is<T *>::k + 1|Product<N>::n|Of<T, N>::k|Of<bool, N != "
    "0>::k|Of<E, e5>::k|Of<unsigned char, N>::k|ki|kj + 1|ke|kb|kc|kl >> 33|ks + 5|S::k|S::b|S::f7|S::f2 + N|S::F(7)|"
    "S::type(3)|em|(E)N|E(N) == e0|true|'a'|5u - 6|~0u >> 28|int(3.5 * 2)|int(kd * 2)|(unsigned char)300|bool(N)|-17 / 5 "
    "+ 9|__builtin_offsetof(Plain, n.l)|__builtin_offsetof(Plain, a[N - 2])|__is_class(T) + 1|sizeof(arr) / "
    "sizeof(arr[0])|sizeof(((Plain *)0)->a)|sizeof(\"abc\")|N == ki - 1 ? S::k : S::b|0|__builtin_popcount(N)").split("|")
GOALS = {
    "type's bound": "typedef char A[@]; === show(sizeof(A));",
    "static const int": "static const int v = @; === show(v); show(Int<v>::n);",
    "static const unsigned char": "static const unsigned char v = @; typedef char A[v + 1]; === show(sizeof(A));",
    "static const T": "static const T v = @; enum { w = v + 1 }; === show(w);",
    "enumerators": "enum V { u = 3, v = u + (@), w }; === show(w); show(over(v + 0));",
    "width": "struct M { unsigned x : ((@) & 7) + 1; }; === M m; m.x = -1; show(m.x);",
    "member's bound": "struct M { char x[((@) & 7) + 1]; }; === show(sizeof(M));",
    "default argument": "static int g(int a = @) { return a; } === show(g());",
    "default template argument": "template <int V = (@)> struct M { enum { n = V }; }; === show(M<>::n);",
    "specialisation":
        "template <int V, int = 0> struct M { enum { n = V }; }; template <int V> struct M<V, (@)> { enum { n = V + 2 }; "
        "}; === show(M<3, (@)>::n);",
    "aligned": "struct M { char x __attribute__((aligned(((@) & 0) + 16))); }; === show(sizeof(M));",
    "array's reference":
        "static int g(char (&a)[((@) & 7) + 1]) { return sizeof a; } === char a[((@) & 7) + 1]; show(g(a));",
    "Int<>": "=== show(Int<(@)>::n);", "Of<T>": "=== show(Of<T, (@)>::get());",
    "Of<E>": "=== show(Of<E, E(@)>::get());",
    "Of<typeof>": "=== show(Of<__typeof__(@), (@)>::get());",
    "cases": "=== switch (N + 1) { case (@): show(1); break; case (@) + 1: show(3); break; default: show(2); }",
    "static array": "=== static int v[] = { 1, @, (@) + 1 }; show(v[1]); show(v[2]); show(sizeof v);",
    "static bits": "=== static struct { int a : 5; unsigned b : 9, : 2, c : 1; } v = { @, @, @ }; show(v.a + v.b + v.c);",
    "const": "=== const int v = @; struct L { enum { n = v }; }; char a[(v & 7) + 1]; show(sizeof a); show(L::n);",
    "const long &": "=== const long &v = @; show((int)v);",
    "address": "=== static int *v = &arr[(@) & 7]; show(v - arr);",
    "member template": "template <class U> struct M { U a[((@) & 3) + 1]; }; === show(sizeof(M<char>));",
    "base": "struct M : Int<(@)> { }; === show(M::n);",
}
PLACES = {
    "namespace": "typedef int T; enum { N = 4 }; DECLARED void run() { BODY }",
    "function": "void run() { typedef int T; const int N = 4; DECLARED BODY }",
    "class":
        "struct K { typedef int T; static const int N = 4; DECLARED static void r() { BODY } }; void run() { K::r(); }",
    "class template":
        "template <class T, int N> struct K { DECLARED static void r() { BODY } }; void run() { K<int, 4>::r(); }",
    "outside":
        "template <class T, int N> struct K { DECLARED static void r(); }; template <class T, int N> void K<T, N>::r() { "
        "BODY } void run() { K<int, 4>::r(); }",
    "function template": "template <class T, int N> void r() { DECLARED BODY } void run() { r<int, 4>(); }",
    "member template":
        "template <class T> struct K { template <int N> struct L { DECLARED void r() { BODY } }; }; void run() { "
        "K<int>::L<4>().r(); }",
}


def pairs():
    places = list(PLACES.items())
    for s, source in enumerate(SOURCES):
        for g, (goal, text) in enumerate(GOALS.items()):
            place, frame = places[(s + 2 * g) % len(places)]
            declared, _, body = text.partition("===")
            text = frame.replace("DECLARED", declared).replace("BODY", body).replace("@", source)
            if "template <" not in frame:
                text = text.replace("typename ", "")
            yield f"constants | {source} | {goal} | {place}", text


def programs():
    yield AROUND, list(pairs()), ""
