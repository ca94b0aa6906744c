// Operators with one operand, casts, selections and what looks like them.
#include "expression_reader.h"

using namespace fe;

namespace {

struct OperatorCase { const char *source, *type, *text, *messages; };

void declare_all(ExpressionReader& reader) {
  const struct { const char *type, *name; } variables[] = {
      {"int", "i"}, {"uint", "u"}, {"uchar", "uc"}, {"float", "f"}, {"bool", "b"}, {"int*", "q"}, {"const int*", "cq"},
      {"__global int*", "p"}, {"__local int*", "l"}, {"__constant int*", "c"}, {"void*", "vp"}, {"int [4]", "a"},
      {"float4", "v"}, {"const float4", "cv"}, {"int3", "i3"}, {"float8", "v8"}, {"int4", "i4"}, {"uchar4", "uc4"}};
  for (const auto& v : variables) reader.declare(v.type, v.name);
}

void check(ExpressionReader& reader, const std::vector<OperatorCase>& cases) {
  for (const auto& c : cases) {
    reader.read(c.source);
    EXPECT_EQ(reader.type, c.type) << c.source << "\n" << reader.output;
    if (reader.type != "error" && *c.text) { EXPECT_EQ(reader.text, c.text) << c.source; }
    EXPECT_EQ(reader.messages, c.messages) << c.source << "\n" << reader.output;
    EXPECT_EQ(reader.rest, "") << c.source;
  }
}

TEST(Operators, Vectors) {
  ExpressionReader reader;
  declare_all(reader);
  check(reader, {
      {"i3.hi", "int2", "i3.hi", ""}, {"v.xyzw", "float4", "v.xyzw", ""}, {"v.S30", "float2", "v.s30", ""}, {"v8.s7", "float", "v8.s7", ""},
      {"v8.odd.x", "float", "v8.odd.x", ""}, {"(v + v).y", "float", "(v + v).y", ""}, {"v.xx", "float2", "v.xx", ""},
      {"v8.x", "error", "", "error 137"}, {"v.xyzwx", "error", "", "error 137"}, {"v.s4", "error", "", "error 137"},
      {"v.xyzwxyzwxyzwxyzwxyzwxyzwxyzwxyzwxyzw", "error", "", "error 137"},
      {"v.xy = v.zw", "float2", "(v.xy = v.zw)", ""}, {"v.xx = v.zw", "error", "", "error 138"}, {"v8.odd = v", "float4", "(v8.odd = v)", ""},
      {"v8.even = v", "float4", "(v8.even = v)", ""}, {"cv.x = 1", "float", "(cv.x = (1.0F))", "error 139"},
      {"&v.z", "error", "", "error 2340"}, {"v[1]", "error", "", "error 2321"}, {"!v", "int4", "(! v)", ""},
      {"(float4)i", "float4", "((float4)((float)i))", ""}, {"(int4)v", "error", "", "error 174"}, {"i ? v : f", "float4", "(i ? v : ((float4)f))", ""},
      {"i4++", "int4", "(post ++ i4)", ""}, {"v++", "error", "", "error 31"}, {"sizeof(i3)", "uint", "16U", ""}, {"vec_step(i3)", "int", "4", ""},
      {"vec_step(float)", "int", "1", ""}, {"vec_step(int16)", "int", "16", ""},
  });
  ExpressionReader subscripts({"--vecsubscript"});
  declare_all(subscripts);
  check(subscripts, {{"v[1]", "float", "v.s1", ""}, {"v[4]", "error", "", "error 178"}, {"v[i]", "float", "v[i]", ""}, {"v[i] = 1", "float", "(v[i] = (1.0F))", ""}});
  ExpressionReader objects({"--c++"});
  declare_all(objects);
  check(objects, {{"&(v.x = 1)", "error", "", "error 2340"}, {"&(i ? v.x : f)", "error", "", "error 2340"}});
}

TEST(Operators, Casts) {
  ExpressionReader reader;
  declare_all(reader);
  check(reader, {
      {"(uchar)1 + (uchar)1", "int", "2", ""}, {"(i)", "int", "i", ""}, {"(float)i", "float", "((float)i)", ""}, {"(int)2.9f", "int", "2", ""},
      {"(const int)f", "int", "((int)f)", "warning 194"}, {"(void)i", "void", "((void)i)", ""}, {"(int[2])i", "error", "", "error 119"},
      {"(struct nothing)i", "error", "", "error 70"}, {"(int*)i", "int *", "(reinterpret_cast<int *>(i))", ""}, {"(short)q", "short", "(reinterpret_cast<short>(q))", "warning 770, warning 69"},
      {"(uint)q", "uint", "(reinterpret_cast<uint>(q))", ""}, {"-(int)f", "int", "(- ((int)f))", ""}, {"(float)i + f", "float", "(((float)i) + f)", ""},
      {"sizeof(int)", "uint", "4U", ""}, {"sizeof i", "uint", "4U", ""}, {"sizeof(a)", "uint", "16U", ""}, {"sizeof(a)[1]", "uint", "4U", ""}, {"sizeof \"abc\"", "uint", "4U", ""},
      {"sizeof(i) * 2", "uint", "8U", ""}, {"sizeof(void)", "uint", "1U", ""}, {"sizeof(i++)", "uint", "4U", ""}, {"__alignof__(float4)", "uint", "16U", ""},
      {"__builtin_types_compatible_p(int, const int)", "int", "1", ""}, {"__builtin_types_compatible_p(int, float)", "int", "0", ""},
  });
  struct { const char *source, *value, *messages; } constants[] = {
      {"(int)3.7f", "3", ""}, {"(int)(1.5f * 4)", "6", ""}, {"sizeof(int) * 2", "8U", ""}, {"0 ? 1/0 : 2", "2", ""}, {"1 ? 2 : i", "2", ""}, {"i ? 1 : 2", "", "error 28"}};
  for (const auto& c : constants) {
    reader.read_constant(c.source);
    EXPECT_EQ(reader.messages, c.messages) << c.source << reader.output;
    if (!*c.messages) { EXPECT_EQ(reader.text, c.value) << c.source; }
  }
}

TEST(Operators, PointersAndConditions) {
  ExpressionReader reader;
  declare_all(reader);
  check(reader, {
      {"*p", "int", "(* p)", ""}, {"&*p", "__global int *", "p", ""}, {"&i", "int *", "(& i)", ""}, {"&a", "int (*)[4]", "(& a)", ""}, {"&1", "error", "", "error 161"},
      {"*i", "error", "", "error 75"}, {"&p[1]", "__global int *", "(& p[1])", ""}, {"2[a]", "int", "(array-decay a)[2]", ""}, {"a[4]", "int", "(array-decay a)[4]", "warning 178"},
      {"&a[4]", "int *", "(& (array-decay a)[4])", ""}, {"i[i]", "error", "", "error 144"}, {"*c = 1", "int", "((* c) = 1)", "error 139"}, {"p++", "__global int *", "(post ++ p)", ""},
      {"--f", "float", "(pre -- f)", ""}, {"1++", "error", "", "error 139"}, {"vp++", "void *", "(post ++ vp)", "warning 1146"}, {"a++", "error", "", "error 139"},
      {"i ? p : 0", "__global int *", "(i ? p : ((__global int *)0))", ""}, {"1 ? (char)1 : 2.0f", "float", "(1.0F)", ""}, {"i ? q : vp", "void *", "(i ? ((void *)q) : vp)", ""},
      {"i ? p : l", "error", "", "error 42"}, {"i ?: 3", "int", "(i ? i : 3)", ""}, {"i ? i : f ? 1 : 2", "int", "(i ? i : (f ? 1 : 2))", ""}, {"i ? i", "error", "", "error 53"},
      {"i.x", "error", "", "error 157"}, {"q->x", "error", "", "error 132"}, {"i->x", "error", "", "error 44"}, {"__real i", "int", "i", "warning 1446"}, {"__imag i", "int", "0", "warning 1446"},
      {"({ i; })", "error", "", "error 1169"}, {"q - vp", "int", "", "warning 996"}, {"p - l", "error", "", "error 42"},
  });
}

TEST(Operators, ImaginaryNumbers) {
  ExpressionReader reader({"--no_gcc"});
  declare_all(reader);
  check(reader, {
      {"__I__ * __I__", "float", "(-1.0F)", ""}, {"f * __I__", "float _Imaginary", "", ""}, {"f / __I__", "float _Imaginary", "(f j/ (1.0F*__I__))", ""},
      {"f + __I__", "float _Complex", "(f fj+ (1.0F*__I__))", ""}, {"__I__ - f", "float _Complex", "((1.0F*__I__) jf- f)", ""},
      {"i + __I__", "float _Complex", "", ""}, {"__I__ < f", "error", "", "error 1047"}, {"__I__ == f", "int", "", ""},
      {"2 / __I__", "float _Imaginary", "(-2.0F*__I__)", ""}, {"i / __I__", "float _Imaginary", "(((float)i) j/ (1.0F*__I__))", ""},
  });
}

TEST(Operators, CommaOrdersUses) {
  ExpressionReader reader;
  auto declare_unset = [&](const char* name) {
    il_variable* variable = reader.declare("int", name);
    variable->is_local = true;
    variable->symbol->value_set = false;
  };
  declare_unset("x");
  reader.read("x = 1, x");
  EXPECT_EQ(reader.messages, "");
  declare_unset("y");
  reader.read("y + 1, y = 1");
  EXPECT_EQ(reader.messages, "warning 552, warning 177");
}

} // namespace
