// Types, constants and expressions as text.
#include <cmath>

#include "fixture.h"
#include "frontend/base/settings.h"
#include "frontend/base/job.h"
#include "frontend/il/constant.h"
#include "frontend/il/display.h"
#include "frontend/il/operation.h"
#include "frontend/il/sized_type.h"
#include "frontend/il/text.h"
#include "frontend/opencl/opencl_type.h"
#include "frontend/types/type_test.h"
#include "type_reader.h"

using namespace fe;

namespace {

// Builds types, constants, expressions and statements by hand or through TypeReader and compares
// the text the front end writes for them with the expected string. The static overloads of "of"
// hand a node and a text_output_control to type_to_text, constant_to_text or expr_to_text and
// return the text gathered in that control; the last test drives il_display instead. Flags in the
// control choose the form of the text, while job and opt hold settings that all calls share. A
// test that changes those settings therefore does so after the checks that need the old ones.
struct Text : FrontEnd {
  Text() { job.display_address_spaces = true; }

  // The control is taken by value, so the text gathers in a copy. A caller can set one flag and
  // pass the same control to many calls without text from an earlier call showing up in a later
  // one.
  static std::string of(const il_type* type, text_output_control form = {}) {
    type_to_text(type, form);
    return form.text;
  }
  // need_parens asks for the text as an operand: -5 then comes out as "(-5)", while 5 stays "5".
  static std::string of(const il_constant* constant, text_output_control form = {}, bool need_parens = false) {
    constant_to_text(constant, need_parens, form);
    return form.text;
  }
  static std::string of(const il_expr_node* expr, text_output_control form = {}) {
    expr_to_text(expr, form);
    return form.text;
  }

  // Returns the entity with its own static type, so allocating and naming fit into one expression
  // for types, fields and variables alike.
  template <class T> static T* named(T* entity, const char* name) {
    entity->name = name;
    return entity;
  }
  // Makes a tk_typeref node that points at the given type. Qualifiers added to the result sit
  // above the name, and those of the referenced type stay hidden below it.
  il_type* typedef_of(il_type* type, const char* name) {
    il_type* result = named(alloc_type(tk_typeref), name);
    result->referenced_type = type;
    return result;
  }
  il_variable* variable(il_type* type, const char* name) {
    il_variable* result = named(alloc_variable(sc_extern), name);
    result->type = type;
    return result;
  }
  il_variable* variable(const char* type, const char* name) { return variable(TypeReader::read(type), name); }
};

TEST_F(Text, TypesReadAsTheyAreWritten) {
  // Each string is both the input and the expected output, so it must already be in the printer's
  // own spelling: const before volatile, both before the address space, and a blank before the
  // first star but none after it.
  const char* const written[] = {
    "void", "bool", "char", "uchar", "short", "ushort", "int", "uint", "long", "ulong", "half", "float", "double",
    "char2", "uchar3", "short4", "ushort8", "int16", "uint2", "long3", "ulong4", "half8", "float16", "double2",
    "const int", "volatile int", "const volatile float4", "__global int", "const __global float4", "__constant char",
    "int *", "int **", "int *const", "int *const *", "int *restrict", "const int *", "const int *const volatile",
    "__global int *", "__constant float4 *", "__local half *", "__region uint *", "__private long *", "__autothis int *",
    "const __global uchar16 *restrict", "__global int *__local *", "__global int *__private", "const __constant half *const",
    "int [10]", "int [2][3]", "int *[2]", "int (*)[10]", "int (*)[2][3]", "int (**)[2]", "__local float4 (*)[16]", "const char [4]", "int []",
    "__global int *(*)[4]", "int *const [2]",
    "void (void)", "int (int)", "int ()", "int (char, ...)", "float4 (float4, const __global float4 *)", "int *(int)", "int (*)(int)",
    "void (*)(void)", "int (*[2])(int)", "int (*(*)(char))[3]", "void (*(*)(int, void (*)(int)))(int)", "int (*(*)(void))(float)",
    "struct S", "union U", "enum E", "const struct S *", "__global struct S *", "__local union U *", "__constant enum E *", "struct S [4]",
  };
  for (const char* type : written) EXPECT_EQ(of(TypeReader::read(type)), type);

  // Spellings that the reader accepts and the printer may change. Words are put into the fixed
  // order and the OpenCL short names are used, so "volatile const int" turns into "const volatile
  // int" and "unsigned" into "uint".
  const struct { const char *type, *text; } others[] = {
    {"unsigned char", "uchar"}, {"unsigned", "uint"}, {"signed char", "char"}, {"int const", "const int"}, {"volatile const int", "const volatile int"},
    {"int (*)[]", "int (*)[]"}, {"__global const int*", "const __global int *"}, {"unsigned long (*)(unsigned short)", "ulong (*)(ushort)"},
  };
  for (const auto& c : others) EXPECT_EQ(of(TypeReader::read(c.type)), c.text);
  // The cast picks an overload; a bare nullptr would fit the type, constant and expression
  // versions equally well and not compile.
  EXPECT_EQ(of(static_cast<il_type*>(nullptr)), "<null-type>");
  EXPECT_EQ(of(error_type()), "<error-type>");
  EXPECT_EQ(of(complex_type(fk_float)), "float _Complex");
  EXPECT_EQ(of(float_type(fk_long_double)), "ldouble");
  EXPECT_EQ(of(alloc_type(tk_struct)), "struct <unnamed>");
  // far is written after what it qualifies, unlike an address space, which comes before the type
  // name. The pointee thus gives "const int far" and the pointer "*far".
  il_type* far_int = make_qualified_type(integer_type(ik_int), tq_const | tq_far);
  EXPECT_EQ(of(make_qualified_type(make_pointer_type(far_int), tq_far)), "const int far *far");
  EXPECT_EQ(of(sized_integer_type(ik_signed_char)), "__int8");
}

TEST_F(Text, NamesOfTypes) {
  il_type* character = typedef_of(TypeReader::read("char"), "T");
  // Two const qualifiers at different levels: the inner one belongs to the named character, the
  // outer one to the pointer. Expanding the typedef must replace T alone and leave both where they
  // are.
  il_type* pointer = make_qualified_type(make_pointer_type(make_qualified_type(character, tq_const)), tq_const);
  EXPECT_EQ(of(pointer), "const T *const");
  text_output_control expanded;
  expanded.expand_typedefs = true;
  EXPECT_EQ(of(pointer, expanded), "const char *const");
  // A name for a vector says less than the vector.
  EXPECT_EQ(of(make_pointer_type(typedef_of(TypeReader::read("float4"), "color"))), "float4 *");
  // This typedef of the same vector type keeps its name. It differs from the one above in its
  // leading underscore and in having no pointer around it.
  EXPECT_EQ(of(typedef_of(TypeReader::read("float4"), "_color")), "_color");
  EXPECT_EQ(of(typedef_of(TypeReader::read("int (*)(int)"), "F")), "F");
  // const sits on the array below the name and volatile on the name itself. By name just volatile
  // is visible, and the pointer needs no parentheses because the array is hidden; expanded, both
  // qualifiers are merged into "const volatile int [4]".
  il_type* table = make_qualified_type(typedef_of(TypeReader::read("const int [4]"), "table"), tq_volatile);
  EXPECT_EQ(of(make_pointer_type(table)), "volatile table *");
  EXPECT_EQ(of(table, expanded), "const volatile int [4]");

  text_output_control old;
  // In this form const is left out of the text.
  old.kr_c_form = true;
  EXPECT_EQ(of(TypeReader::read("const char *"), old), "char *");
  text_output_control c99;
  c99.c99_form = true;
  EXPECT_EQ(of(bool_type(), c99), "_Bool");

  EXPECT_EQ(of(integer_type(ik_unsigned_long_long)), "ulong");
  // From here on the settings differ from those the fixture began with, so checks that need
  // address spaces or OpenCL names belong above. Without address spaces "__global int *" loses its
  // first word, and at level 0 the unsigned long long that was "ulong" gets its C name.
  job.display_address_spaces = false;
  EXPECT_EQ(of(TypeReader::read("__global int *")), "int *");
  opt.opencl_level = 0;
  EXPECT_EQ(of(integer_type(ik_unsigned_long_long)), "unsigned long long");
}

// An image is a pointer to a structure that nobody sees.
TEST_F(Text, ImagesAreWrittenByName) {
  il_type* plain = typedef_of(TypeReader::read("__global struct _image2d *"), "image2d_t");
  // The access-qualified name is a typedef of the plain image typedef, so two names lie above the
  // pointer.
  il_type* read_only = typedef_of(plain, "__read_only image2d_t");
  plain->is_opencl_type_name = read_only->is_opencl_type_name = read_only->is_access_qualified_image = true;
  // The plain type is entered in the table of image types before the first text is asked for. The
  // next checks then expect its name even through a further typedef or a const, neither of which
  // appears in the text.
  opencl_types.image_types[0] = plain;
  EXPECT_EQ(of(plain), "image2d_t");
  EXPECT_EQ(of(typedef_of(plain, "picture")), "image2d_t");
  EXPECT_EQ(of(make_qualified_type(plain, tq_const)), "image2d_t");
  read_only->image_access_code = 1;
  EXPECT_EQ(of(read_only), "__read_only image2d_t");
}

TEST_F(Text, NumbersAndStrings) {
  // The last column is the text with need_parens set. short and char have no literal suffix, so a
  // cast carries the type, and a negative value inside it gets its own parentheses: "(short)(-1)".
  // As an operand the whole cast is wrapped once more. The value -1 of an unsigned long is written
  // as its 64 bits read without a sign, 18446744073709551615.
  const struct { integer_kind kind; int64_t value; const char *text, *in_operand; } integers[] = {
    {ik_int, 5, "5", "5"}, {ik_int, -5, "-5", "(-5)"}, {ik_unsigned_int, 5, "5U", "5U"}, {ik_long, 5, "5LL", "5LL"},
    {ik_unsigned_long, -1, "18446744073709551615ULL", "18446744073709551615ULL"}, {ik_short, -1, "(short)(-1)", "((short)(-1))"}, {ik_char, 10, "(char)10", "((char)10)"},
  };
  for (const auto& c : integers) {
    il_constant constant{};
    set_integer_constant(&constant, c.value, c.kind);
    EXPECT_EQ(of(&constant), c.text);
    EXPECT_EQ(of(&constant, {}, true), c.in_operand);
  }
  // Floating values have parentheses even when none are asked for. 1 gets a ".0" to stay a
  // floating constant, and 0.1f shows the float nearest to 0.1, widened to double and cut to ten
  // significant digits.
  const struct { float_kind kind; double value; const char* text; } floats[] = {
    {fk_float, 1.5, "(1.5F)"}, {fk_double, 1, "(1.0)"}, {fk_float, double(0.1f), "(0.1000000015F)"}, {fk_double, -0.0, "(-0.0)"},
    {fk_float, std::numeric_limits<double>::infinity(), "(+InfinityF)"},
  };
  for (const auto& c : floats) {
    il_constant constant{};
    constant.kind = ck_float;
    constant.type = float_type(c.kind);
    constant.float_value = c.value;
    EXPECT_EQ(of(&constant), c.text);
  }
  // Bytes outside printable ASCII become three octal digits: 0xe9 is 3*64 + 5*8 + 1, hence \351.
  // The question mark is left alone in this form. 24 characters still fit whole; with 25 the text
  // is cut and ends in dots.
  const struct { std::string value; const char* text; } strings[] = {
    {"a\n\"\x01\xe9\\?", R"("a\n\"\001\351\\?")"}, {std::string(24, 'x'), "\"xxxxxxxxxxxxxxxxxxxxxxxx\""}, {std::string(25, 'x'), "\"xxxxxxxxxxxxxxxxxxxxx...\""},
  };
  for (const auto& c : strings) {
    il_constant constant{};
    constant.kind = ck_string;
    constant.type = string_literal_type(c.value.size() + 1);
    constant.string_text = c.value.c_str();
    // The length counts the terminating null, just as the array type made above does. The text
    // itself stays in the table, which outlives the constant.
    constant.string_length = c.value.size() + 1;
    EXPECT_EQ(of(&constant), c.text);
  }
  il_constant null{};
  set_integer_constant(&null, 0, ik_int);
  // The type is replaced after set_integer_constant, which was given the int kind. With show_type
  // the pointer type then appears as a cast in front of the zero.
  null.type = TypeReader::read("__global int *");
  null.show_type = true;
  EXPECT_EQ(of(&null), "(__global int *)0");
}

// What a compiler can read back.
TEST_F(Text, ConstantsAsSourceText) {
  text_output_control source;
  source.c_source_form = true;
  // The smallest value of a signed type can't be written as a minus and a literal, since
  // 2147483648 alone does not fit an int. It is therefore built as -2147483647-1, and likewise for
  // 64 bits. All four are printed as operands, yet 7U needs no parentheses.
  const struct { integer_kind kind; int64_t value; const char* text; } integers[] = {
    {ik_int, INT32_MIN, "(-2147483647-1)"}, {ik_long_long, INT64_MIN, "(-9223372036854775807i64-1)"}, {ik_int, -5, "(-5)"}, {ik_unsigned_int, 7, "7U"},
  };
  for (const auto& c : integers) {
    il_constant constant{};
    set_integer_constant(&constant, c.value, c.kind);
    EXPECT_EQ(of(&constant, source, true), c.text);
  }
  const double infinity = std::numeric_limits<double>::infinity();
  // C has no literal for infinity or NaN, so they are written as a division by zero whose
  // numerator is 1.0, -1.0 or 0.0. The F suffix follows the kind, and a finite value such as 2
  // keeps its usual form.
  const struct { float_kind kind; double value; const char* text; } floats[] = {
    {fk_float, infinity, "((1.0F/(0,0.0F)))"}, {fk_double, -infinity, "((-1.0/(0,0.0)))"}, {fk_double, std::nan(""), "((0.0/(0,0.0)))"}, {fk_float, 2, "(2.0F)"},
  };
  for (const auto& c : floats) {
    il_constant constant{};
    constant.kind = ck_float;
    constant.type = float_type(c.kind);
    constant.float_value = c.value;
    EXPECT_EQ(of(&constant, source), c.text);
  }
  const std::string piece(128, 'x');
  const struct { std::string value, text; } strings[] = {
    {"what??", R"("what\?\?")"}, {piece + piece, '"' + piece + "\" \"" + piece + '"'}, {piece + piece + "y", '"' + piece + "\" \"" + piece + "\" \"y\""},
  };
  for (const auto& c : strings) {
    il_constant constant{};
    constant.kind = ck_string;
    constant.type = string_literal_type(c.value.size() + 1);
    constant.string_text = c.value.c_str();
    constant.string_length = c.value.size() + 1;
    EXPECT_EQ(of(&constant, source), c.text);
  }
}

TEST_F(Text, Addresses) {
  il_type* structure = named(alloc_type(tk_struct), "S");
  // The structure is laid out by hand: a char at offset 0, then an array of two ints at offset 4,
  // which ends at 12, the size set below.
  il_field* fields[2];
  for (int i = 0; i < 2; ++i) {
    fields[i] = named(alloc_field(), i ? "b" : "a");
    fields[i]->type = TypeReader::read(i ? "int [2]" : "char");
    fields[i]->offset = 4 * i;
  }
  structure->first_field = fields[0];
  fields[0]->next = fields[1];
  structure->size = 12;
  il_variable* s = variable(structure, "s");

  // Offsets are in bytes and are turned into subscripts, members and element counts. In m a row
  // takes 3 * 4 = 12 bytes, so 16 is row 1 plus one int. In s, 8 lies 4 bytes into b, one int
  // further on. An offset of 3 is no multiple of an int, so the sum is done on a char pointer. A
  // short is narrower than an address, and the conversion goes through unsigned long first.
  const struct {
    il_variable* variable;
    const char* type;
    int64_t offset;
    bool converted;
    const char* text;
  } cases[] = {
      {variable("int", "x"), "int *", 0, false, "&x"},
      {variable("int", "x"), "int *", 3, true, "(int *)(((char *)(&x)) + 3)"},
      {variable("int [5]", "a"), "int *", 0, true, "a"},
      {variable("int [5]", "a"), "int *", 8, true, "a + 2"},
      {variable("int [5]", "a"), "int *", -4, true, "a -1"},
      {variable("int [2][3]", "m"), "int *", 16, true, "m[1] + 1"},
      {variable("int", "x"), "char *", 0, true, "&x"},
      {variable("int", "x"), "ulong", 0, true, "(ulong)(&x)"},
      {variable("int", "x"), "short", 0, true, "(short)(unsigned long)(&x)"},
      {s, "int *", 8, true, "s.b + 1"},
      {s, "char *", 0, true, "&s.a"},
  };
  for (const auto& c : cases) {
    il_constant address{};
    make_variable_address_constant(c.variable, &address, false);
    // Type, offset and show_type are set after the call that makes the address, so the values from
    // the table are the ones printed.
    address.type = TypeReader::read(c.type);
    address.address_offset = c.offset;
    address.show_type = c.converted;
    EXPECT_EQ(of(&address), c.text) << c.text;
  }
}

TEST_F(Text, Expressions) {
  open_function("f");
  text_output_control dump;
  dump.debug_form = true;
  auto operand = [&](const char* name) { return make_variable_operand(variable("int", name)); };
  il_expr_node *a = operand("a"), *b = operand("b"), *one = make_integer_operand(1, ik_int);
  EXPECT_EQ(of(a), "a");
  EXPECT_EQ(of(one), "1");
  // Operands form a list through next, and the operation gets its head. Both leaves are printed
  // before this, while they stand alone.
  a->next = b;
  il_expr_node* sum = make_operation(eok_add, integer_type(ik_int), a);
  // Without debug_form an operation is not spelled out, though a variable or constant is, as the
  // two checks above show.
  EXPECT_EQ(of(sum), "<expression>");
  EXPECT_EQ(of(sum, dump), "(a + b)");
  EXPECT_EQ(of(make_operation(eok_negate, integer_type(ik_int), sum), dump), "(- (a + b))");
  EXPECT_EQ(of(make_cast_operation(operand("c"), TypeReader::read("float")), dump), "((float)c)");

  il_type* vector = TypeReader::read("int2");
  il_constant* aggregate = alloc_constant(ck_aggregate);
  aggregate->type = vector;
  // The elements are chained through next, so two equal elements need two copies; linking one
  // constant twice would make the list point at itself.
  aggregate->first_element = copy_constant(one->constant);
  aggregate->first_element->next = copy_constant(one->constant);
  EXPECT_EQ(of(aggregate), "{{int2(1, 1)}}");
  // Same elements, different type: a vector is written with its type name as in a constructor
  // call, an array as a plain braced list.
  aggregate->type = TypeReader::read("int [2]");
  EXPECT_EQ(of(aggregate), "{{{1, 1}}}");
  close_function();
}

} // namespace

TEST_F(Text, DisplayShowsEveryConversion) {
  il_variable *p = variable("__global int *", "p"), *s = variable("short", "s");
  // Chains two operands and returns the first. It overwrites next in the left node, so a node
  // can't be an operand in two places; that is why s gets a new operand node for each use.
  auto pair = [](il_expr_node* left, il_expr_node* right) { left->next = right; return left; };
  il_type* type = TypeReader::read("int");
  il_expr_node* element = make_lvalue_operation(eok_subscript, TypeReader::read("__global int"),
                                                pair(make_variable_operand(p), make_integer_operand(0, ik_int)));
  il_expr_node* assignment =
      make_operation(eok_assign, type, pair(element, make_cast_operation(make_variable_operand(s), type)));
  il_statement* statement = make_expression_statement(assignment);
  il_display lines, trees;
  // One statement is shown in both forms. The conversion of s from short to int must be visible as
  // a cast in either, and the tree also marks which operations yield an lvalue.
  lines.statements(statement, 0);
  EXPECT_EQ(lines.text, "expr (p[0] = ((int)s))\n");
  trees.show_trees = true;
  trees.statements(statement, 0);
  EXPECT_EQ(trees.text, R"(expr
    operator: =, result type: int
      [lvalue] operator: [], result type: __global int
        variable: name = p, node type: __global int *
        constant: value = 0, type: int
      operator: cast, result type: int
        variable: name = s, node type: short
)");
  il_expr_node* sum = make_variable_operand(s);
  // The sum grows to the left and ends up 50000 operations deep, so the display has to cope with
  // depth as well as length.
  for (int i = 0; i < 50000; ++i) sum = make_operation(eok_add, type, pair(sum, make_variable_operand(s)));
  lines.text.clear();
  lines.statements(make_expression_statement(sum), 0);
  // "expr " takes 5 characters and each addition 6, namely two parentheses, " + " and one s. The
  // innermost s and the newline make the last 2.
  EXPECT_EQ(lines.text.size(), 5u + 50000 * 6 + 2);

  il_type* record = TypeReader::read("struct S");
  // The reader was given just a name, so the body is added by hand: the incomplete mark is cleared
  // and two fields are linked in.
  record->is_incomplete = false;
  for (const char* name : {"a", "b"}) {
    il_field* field = named(alloc_field(), name);
    field->type = TypeReader::read("float4");
    // The offset is taken before the size grows, which puts the fields at 0 and 16 and leaves a
    // size of 32. The link below has room for two fields; a third would replace the second.
    field->offset = record->size;
    record->size += 16;
    (record->first_field ? record->first_field->next : record->first_field) = field;
  }
  // The display appends to text, so what the previous statement left has to go first.
  lines.text.clear();
  lines.type(record);
  EXPECT_EQ(lines.text, "struct S {\n  field \"a\", type = vector of float (size = 4), offset = 0\n"
                        "  field \"b\", type = vector of float (size = 4), offset = 16\n} : size = 32, alignment = 1");
}
