// Member templates that expand a pack of the class around them beside their own one; conversions defined outside; aliases
// that get a whole pack where templates are deduced; a pack in front of others; packs of pointers in parentheses; names
// that hide a pack.
// RUN: %run -k test -o "-x vuz++ -w -Wf,--opencl=0 -Wf,--c++11" %s i32[22]:0 | FileCheck %s
// CHECK: i32[]:2,2,2,4,21,32,42,2,2,2,7,1,2,1,12,0,7,1,12,11,106,9
template <class... T> struct List { typedef int type; };
template <class T> struct Same { typedef T type; };
template <int... n> struct Numbers { };
template <class... T> struct Types {
  template <class... U> int pairs(List<T, U>...) { return sizeof...(U); }
  template <class... U> int functions(T (*... f)(U)) { return sizeof...(U); }
  template <class... U> int in_list(List<List<typename Same<T>::type, U>...>) { return sizeof...(U); }
  template <class U> int known(U, typename List<T...>::type) { return sizeof(U); }
  template <class... U> int outside(List<T, U>...);
  template <class... U> int outside(List<typename Same<T>::type, U> *...);
};
template <class... T> template <class... U> int Types<T...>::outside(List<T, U>...) { return 20 + sizeof...(U); }
template <class... T> template <class... U> int Types<T...>::outside(List<typename Same<T>::type, U> *...) { return 40 + sizeof...(U); }
template <int... n> struct Values {
  template <int... m> static int pairs(Numbers<n, m>...) { return sizeof...(m); }
  template <int... m> static int bounds(int (&... x)[n + m]) { return sizeof...(m); }
};
template <template <class> class... T> struct Templates { template <class... U> static int pairs(T<U>...) { return sizeof...(U); } };

template <class T> struct Converts { template <class U> operator U(); template <class U> operator U *(); };
template <class T> template <class U> Converts<T>::operator U() { return U(7); }
template <class T> template <class U> Converts<T>::operator U *() { return 0; }

template <class... T> using Alias = List<int, T...>;
struct Heir : Alias<char, Alias<>> { } heir;                 // nothing else has this alias
template <class R, class... P> using Function = R (*)(P...);
template <class... T> int aliased(Alias<T...>) { return sizeof...(T); }
template <class... T> int pointers(Alias<T *...>) { return sizeof...(T); }
template <class R, class... P> int call(Function<R, P...> f, P... p) { return f(p...); }
template <class T> struct Count { enum { n = 0 }; };
template <class... T> struct Count<Alias<T...>> { enum { n = 10 + sizeof...(T) }; };
int sum(int a, int b) { return a + b; }
template <class... T> int in_front(List<T..., int>, T...) { return sizeof...(T); }
template <class C, class... T> int members(C &c, T (C::*... f)()) { return sum((c.*f)()...); }
template <class... T> int nested(T (*(... f))(T)) { return sum(f(4)...); }
template <class... T> int hidden(T... t) {
  int r = 0;
  for (int t = 0; t < 3; ++t) r += t;
  for (Same<int> *t = 0; t; t = 0) ++r;
  for (int n = 0, *const &&t = &r; n; n = 0) ++*t;
  auto f = [](int t) { return t + 1; };
  const auto in_range = [](int i) { return i; }(({ switch (sizeof...(t)) { case 1 ... 3: r += 100; } r; }));
  return in_range + f(sizeof...(t)) + sum(t...);
}
template <class... T> struct Taker { static int take(const T &... t) { return sum(t...); } };
struct Two { int i; int a() { return i; } char b() { return i + 2; } };

int of_char(char), of_short(short);
char next(char c) { return c + 1; }
short next(short s) { return s + 2; }
extern "C" void test(int *o) {
  Types<int, int> t;
  Types<> none;
  int three[3], one[1];
  List<int, char> c;
  List<int, short> s;
  Converts<int> converts;
  Two two = {5};
  const int all[] = {t.pairs(c, s), t.functions(of_char, of_short), t.in_list(List<List<int, char>, List<int, short>>()),
                     none.known(1, 2), Types<int>().outside(c), t.outside(c, s) + 10, t.outside(&c, &s),
                     Values<1, 2>::pairs(Numbers<1, 5>(), Numbers<2, 6>()), Values<1, 2>::bounds<2, -1>(three, one),
                     Templates<Same, Same>::pairs(Same<int>(), Same<char>()), (char)converts, (char *)converts == 0,
                     aliased(List<int, char, short>()), pointers(List<int, char *>()), Count<List<int, char, char>>::n,
                     Count<List<char, int>>::n, call(sum, 3, 4),
                     in_front(List<char, int>(), 'a'), members(two, &Two::a, &Two::b), nested<char, short>(next, next),
                     hidden(-1, 1), Taker<int, char>::take(4, 5)};
  for (int i = 0; i < 22; ++i) o[i] = all[i];
}
