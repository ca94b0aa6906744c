// What attributes of a function say about its calls.
#include "compiled.h"

namespace {

TEST(Calls, Formats) {
  const std::string declarations =
      "int f(int n, constant char *s, int x, ...) __attribute__((format(printf, 2, 4)));\n"
      "constant char *tr(constant char *s) __attribute__((format_arg(1)));\n"
      "void g(int *p, const int *q) { ";
  const struct { const char *call, *messages; } cases[] = {
      {"f(1, \"%d %p\", 2, 1, q);", ""},
      {"f(1, \"%d\", 2, 1.0f);", "3:184w"},
      {"f(1, \"%d\", 2);", "3:227w"},
      {"f(1, \"%d\", 2, 1, 2);", "3:228w"},
      {"f(1, \"%q\", 2, 1);", "3:229w"},
      {"f(1, \"%1$d\", 2, 1);", "3:229w"},
      {"f(1, (constant char *)tr(\"%d\"), 2, 1.0f);", "3:184w"},
      {"f(1, \"%n\", 2, p);", ""},
      {"f(1, \"%n\", 2, q);", "3:184w"},
      {"printf(\"%v4f %*d\", (float4)(1), 1, 2);", ""},
      {"printf(\"%v4f\", 1.0f);", "3:184w"},
  };
  for (const auto& c : cases) check({{(declarations + c.call + " }").c_str(), c.messages}});
  check({
      {"#pragma __scanf_args\nint f(const char *, ...);\nvoid g(void *p) {\n f(\"%p\", &p);\n f(\"%p\", p);\n f(\"%I64d\"\n, p); }",
       "5:184w 7:229w", {"--opencl=0"}},
      {"#pragma __printf_args\nint f(const char *, ...);\nvoid g(int *p) {\n"
       " f(\"%I64d %I32d %Iu %In\", 1LL, 1, sizeof 1, p);\n f(\"%I64d\", 1);\n f(\"%Id\", p, 1); }",
       "5:184w 6:228w", {"--opencl=0", "--microsoft"}},
      {"struct S {\n S(const char *, ...) __attribute__((format(printf, 2, 3)));\n"
       " const char *tr(const char *) __attribute__((format_arg(2))); } s(\"%d\", 1);\n"
       "void f(const char *, ...) __attribute__((format(printf, 1, 2)));\nvoid g() {\n S x(\"%d\", 1.0);\n"
       " new S(\"%d\"\n);\n f(s.tr(\"%d\"), 1.0); }", "6:184w 7:227w 9:184w", {"--opencl=0", "--c++"}},
  });
}

// Each function that a template makes has them, too.
TEST(Calls, Pragmas) {
  const std::vector<const char*> cplusplus = {"--opencl=0", "--c++", "--remarks"};
  check({
      {"#pragma __printf_args\ntemplate<class T> void f(T, const char *, ...);\n#pragma __scanf_args\n"
       "template<> void f(char, const char *, ...);\nvoid g(int *p) {\n f(1, \"%s\", 2);\n f('1', \"%d\", 2);\n f('1', \"%d\", p); }",
       "6:184w 7:184w", cplusplus},
      {"struct S {\n/*ARGSUSED*/\nint f(int x) { return 1; }\nint g(int x); };\n/*ARGSUSED*/\nint S::g(int x) { return 1; }\n"
       "/*ARGSUSED*/\ntemplate<class T> int h(T x) { return 1; }\nint i = h(1);\n// ARGSUSED\nint k(int x) { return 1; }\nint j(int x) { return 1; }", "12:829r",
       cplusplus},
      {"struct S { void f(); };\n#pragma unroll\nvoid S::f() { }\n#pragma unroll\ntemplate<class T> void g();", "2:610w 4:610w",
       cplusplus},
      {"/*VARARGS1*/\nint f(a, b) int a, b; { return a; }\nvoid g(void) { f(1); f(1, \"\"); f(1, 2, 3);\n f();\n f(\"\"); }",
       "4:168w 5:183w", {"--opencl=0"}},
  });
}

TEST(Calls, NullPointers) {
  check({
      {"void f(int *p, int i) __attribute__((nonnull));\n"
       "void f(int *p, int i) { }\n"                     // keeps the attribute
       "void g(int *p, int *q) __attribute__((nonnull(2)));\n"
       "void k(int *p) {\n f(p, 0);\n f(0, 1);\n g(0, p);\n g(p, (void *)0); }", "6:1625w 8:1625w"},
      {"void f(int a, ...) __attribute__((sentinel));\n"
       "void g(int a, ...) __attribute__((sentinel(1)));\n"
       "void k(void) {\n f(1, 2, (char *)0);\n f(1, 2, 3);\n f(1);\n f(0);\n g(1, (void *)0, 5);\n g(1, 0, 3, 4); }",
       "5:1549w 6:1550w 7:1551w 9:1549w"},
  });
}

TEST(Calls, IncompleteResults) {
  check({{"struct s f(void);\nvoid g(void) { f(); }", "2:412"}, {"struct s; void g(struct s (*f)(void)) { f(); }", "1:865"}});
}

TEST(Calls, TransparentUnions) {
  check({
      {"typedef union { int *i; long *l; } U __attribute__((transparent_union));\n"
       "int f(U u); int g(union { int a; uint u; } p __attribute__((transparent_union)));\n"
       "void k(int *p, long *q, float *r, U u) {\n f(p); f(q); f(0); f(u); g(1); g(1u);\n f(r);\n u = p; }", "5:170 6:516"},
      {"typedef union { const int *i; float *f; } U __attribute__((transparent_union));\nvoid f(U u);\n"
       "void k(int *p, volatile int *q) {\n f(p);\n f(q); }", "5:170w", {"--opencl=0", "--gcc"}},
      {"union __attribute__((transparent_union)) W { float f; int a; };\n"
       "union __attribute__((transparent_union)) X { int a; long f; };\n"
       "struct __attribute__((transparent_union)) Y { int a; };", "1:1893 2:1112w 3:1110"},
  });
}

// What a faulty call names counts as used: one message is enough.
TEST(Calls, OfBuiltinFunctionsThatDoNotFit) {
  check({
      {"kernel void k(global float *p) { float f = p[0]; p[0] = max(f, 0); }", "1:311"},
      // Any memory is further away than one's own.
      {"struct B { }; struct C : B { }; char (&f(global void *))[1]; char (&f(void *))[2]; char (&g(global B *))[1]; "
       "char (&g(B *))[2];\nvoid h(global C *p, C *q) { (void)sizeof(char[sizeof f(p) == 1 && sizeof f(q) == 2 && "
       "sizeof g(p) == 1 && sizeof g(q) == 2 ? 1 : -1]); }",
       "", {"--c++", "--opencl=2.0"}},
      {"kernel void k(global float4 *p, int4 i) {\n float4 v = (float4)(1);\n v = (float4)(1, 2);\n"
       " v = (float4)(1, 2, 3, 4, 5);\n p[0] = v ? v : v;\n p[1] = i ? v : v;\n}", "3:149 4:148 5:2301"},
      {"kernel void k(global float4 *p, write_only image2d_t w, read_only image2d_t r, sampler_t s) {\n"
       " p[0] = read_imagef(w, s, (float2)(1));\n write_imagef(r, (int2)(1), p[1]);\n}", "2:2304 3:2305",
       {"-D__IMAGE_SUPPORT__=1"}},
      {"kernel void k(global float4 *p, write_only image2d_t w, read_only image2d_t r, sampler_t s) {\n"
       " p[0] = read_imagef(w, s, (float2)(1));\n write_imagef(r, (int2)(1), p[1]);\n"
       " p[2] = read_imagef(r, 1.0f, (float2)(1));\n p[3] = read_imagef(r, 1, 1);\n}", "2:2304 3:2305 4:2307 5:2308",
       {"-D__IMAGE_SUPPORT__=1", "--no_table_builtin", "--no_overload_builtin"}},
      {"#pragma OPENCL EXTENSION cl_zor_region_address_space : enable\nkernel void k(global int *g, local int *l) {\n"
       " event_t e = async_work_group_copy(l, g, 1, 0);\n wait_group_events(1, &e);\n}", "",
       {"-Dcl_zor_region_address_space=1", "--no_overload_builtin"}},
      {"kernel void k(global int4 *p) {\n int4 v = p[0];\n v = __builtin_shufflevector(v, v, 0, 5, 2, 7);\n"
       " v = __builtin_shufflevector(v, v, 0, 5);\n v = __builtin_shufflevector(v, (float4)(1), 0, 5, 2, 7);\n"
       " v = __builtin_shufflevector(v, v, 0, 5, 2, v.x);\n p[0] = v;\n v = __builtin_shufflevector(v, v, -1, 0, 0, 8);\n"
       " v = __builtin_shufflevector(v, v, -1, 0, 0, 7);\n}", "4:2320 5:2319 6:2319 8:2319", {"--msse2"}},
      {"kernel void k(global int4 *p) {\n const int c = 1;\n int d = 1;\n __builtin_prefetch(0, c - 1, c);\n"
       " __builtin_prefetch(0, d);\n *p = __builtin_shufflevector(*p, *p, c, c + 1, 2, 7);\n}", "5:160", {"--c++", "--msse2"}},
      {"kernel void k(global int *p) {\n p[0] = __builtin_popcountl(p[1]);\n p[1] = __builtin_popcounts(p[1]);\n}",
       "3:226"},
      {"int f(int x) { return later(x) + later(x); }\nint later(int x) { return x; }\nfloat g(void) { return newer(); }\n"
       "float newer(void) { return 1; }", "1:226w 3:226w 4:162", {"--opencl=0", "--diag_warning=226"}},
      {"char3 c;", "1:20", {"--opencl=1.0"}},
  });
}

TEST(Calls, AddressesAsNumbers) {
  check({
      {"typedef int a[__INTADDR__(4) == 4 ? 1 : -1];\nvoid f(int y) {\n int z = __INTADDR__(y);\n z = __INTADDR__(&y);\n"
       " z = __INTADDR__(y + 1);\n}", "3:160 4:160 5:160", {"--opencl=1.2", "--no_warnings"}},
      {"struct s { int a, b[3]; };\ntypedef int a[__INTADDR__(&((struct s *)0)->b[1]) == 8 ? 1 : -1];", "",
       {"--opencl=0"}},
      {"template <class T> struct s { char c[__INTADDR__(&((T *)0)->b)]; };\nstruct t { int a, b; };\n"
       "typedef int a[sizeof(s<t>) == 4 ? 1 : -1];\nint n = __INTADDR__(nullptr);", "4:160", {"--opencl=0", "--c++11"}},
  });
}

} // namespace
