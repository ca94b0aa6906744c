// Constants that the front end works out itself.
#include <cmath>

#include "fixture.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/base/settings.h"
#include "frontend/folding/fold.h"
#include "frontend/il/constant.h"
#include "frontend/il/operation.h"
#include "frontend/il/text.h"
#include "frontend/types/float_value.h"
#include "type_reader.h"

using namespace fe;

namespace {

struct Folding : FrontEnd {
  Folding() {
    opt.gnu_c_mode = true;
    opt.display_error_number = true;
    diag.error_output_file = open_memstream(&text, &size);
  }
  ~Folding() override {
    fclose(diag.error_output_file);
    free(text);
  }
  char* text = nullptr;
  size_t size = 0;

  // The number of the message reported since the last call, negative for an error; 0: none.
  int message() {
    fflush(diag.error_output_file);
    std::string report(text + seen, size - seen);
    seen = size;
    size_t number = report.find('#');
    if (number == std::string::npos) return 0;
    return (report.find("rror") < number ? -1 : 1) * atoi(report.c_str() + number + 1);
  }
  size_t seen = 0;

  static il_constant integer(const char* type, int64_t value) {
    il_constant c{};
    init_constant(&c, ck_integer);
    c.type = TypeReader::read(type);
    c.integer_value = value;
    return c;
  }
  static il_constant real(const char* type, double value) {
    il_constant c{};
    init_constant(&c, ck_float);
    c.type = TypeReader::read(type);
    c.float_value = value;
    return c;
  }
};

constexpr int64_t kIntMin = INT32_MIN, kIntMax = INT32_MAX, kMin = INT64_MIN;

} // namespace

TEST_F(Folding, IntegerOperators) {
  struct { const char* type; int64_t a; expr_operator_kind op; int64_t b, result; int message; } cases[] = {
      {"int", kIntMax, eok_add, 1, kIntMin, 61},        {"uint", 0xffffffff, eok_add, 1, 0, 0},
      {"uint", 0, eok_subtract, 1, 0xffffffff, 0},      {"int", 6, eok_multiply, 7, 42, 0},
      {"long", kMin, eok_divide, -1, kMin, 61},         {"long", kMin, eok_remainder, -1, 0, 0},
      {"ulong", -1, eok_divide, 2, INT64_MAX, 0},       {"int", 1, eok_divide, 0, 0, -39},
      {"int", 5, eok_remainder, 0, 0, -182},            {"int", 1, eok_shiftl, 32, 1, 63},
      {"int", 1, eok_shiftl, 31, kIntMin, 0},           {"int", -1, eok_shiftr, 40, -1, 63},
      {"uint", 0x80000000, eok_shiftr, 31, 1, 0},       {"int", 1, eok_shiftl, -1, 0, -62},
      {"long", 1, eok_shiftl, 64, 1, 63},               {"int", -1, eok_and, 0xff, 0xff, 0},
      {"uint", 0x80000000, eok_gt, 0xffffffff, 0, 0},   {"long", 2147483648, eok_gt, -1, 1, 0},
      {"int", 0, eok_land, 5, 0, 0},                    {"int", 2, eok_lor, 0, 1, 0},
  };
  for (auto& c : cases) {
    il_constant a = integer(c.type, c.a), b = integer(c.type, c.b), result;
    folding f;
    f.value_required = true;
    binary_operation(c.op, &a, &b, a.type, &result, f);
    std::string name = std::to_string(c.a) + expr_operator_symbol(c.op) + std::to_string(c.b);
    EXPECT_EQ(message(), c.message) << name;
    EXPECT_FALSE(f.not_folded) << name;
    EXPECT_EQ(result.kind, c.message < 0 ? ck_error : ck_integer) << name;
    if (c.message >= 0) { EXPECT_EQ(result.integer_value, c.result) << name; }
  }
  // Where no value is needed, the division stays for the running program.
  il_constant one = integer("int", 1), zero = integer("int", 0), result;
  folding f;
  binary_operation(eok_divide, &one, &zero, one.type, &result, f);
  EXPECT_TRUE(f.not_folded);
  EXPECT_EQ(message(), 39);
  f.diagnose = false;
  binary_operation(eok_divide, &one, &zero, one.type, &result, f);
  EXPECT_EQ(message(), 0);
  message_id problem{};
  f.diagnose = f.value_required = true;
  f.deferred_message = &problem;
  binary_operation(eok_divide, &one, &zero, one.type, &result, f);
  EXPECT_EQ(message(), 0);
  EXPECT_EQ(problem, msg_division_by_zero);

  struct { const char* type; int64_t a; expr_operator_kind op; int64_t result; int message; } unary[] = {
      {"int", kIntMin, eok_negate, kIntMin, 61}, {"uint", 1, eok_negate, 0xffffffff, 0},
      {"int", 0, eok_complement, -1, 0},         {"uint", 0, eok_complement, 0xffffffff, 0},
      {"int", 5, eok_not, 0, 0},                 {"long", 0, eok_not, 1, 0},
  };
  for (auto& c : unary) {
    il_constant a = integer(c.type, c.a);
    folding f;
    unary_operation(c.op, &a, a.type, &result, f);
    EXPECT_EQ(result.integer_value, c.result) << expr_operator_symbol(c.op) << c.a;
    EXPECT_EQ(message(), c.message) << expr_operator_symbol(c.op) << c.a;
  }
}

TEST_F(Folding, FloatingOperators) {
  il_constant a = real("float", 0.1f), b = real("float", 3), zero = real("float", 0), nan = real("float", NAN), result;
  folding f;
  binary_operation(eok_multiply, &a, &b, a.type, &result, f);
  EXPECT_EQ(result.float_value, 0.1f * 3);
  EXPECT_TRUE(result.not_ice);
  binary_operation(eok_divide, &b, &zero, a.type, &result, f);
  EXPECT_TRUE(f.not_folded);
  binary_operation(eok_eq, &nan, &nan, integer_type(ik_int), &result, f);
  EXPECT_TRUE(f.not_folded);
  f.value_required = true;
  binary_operation(eok_divide, &b, &zero, a.type, &result, f);
  EXPECT_TRUE(std::isinf(result.float_value));
  binary_operation(eok_ne, &nan, &nan, integer_type(ik_int), &result, f);
  EXPECT_EQ(result.integer_value, 1);
  EXPECT_EQ(message(), 0);
  opt.gnu_c_mode = false;
  il_constant large = real("float", 3e38f);
  binary_operation(eok_multiply, &large, &b, a.type, &result, f);
  EXPECT_EQ(message(), -225);
}

TEST_F(Folding, Conversions) {
  struct { il_constant from; const char* to; bool implicit; double result; int message; } cases[] = {
      {integer("int", 300), "uchar", true, 44, 69},      {integer("int", 300), "uchar", false, 44, 0},
      {integer("int", -1), "uint", true, 4294967295, 68},{integer("int", -1), "uint", false, 4294967295, 0},
      {integer("int", 200), "char", true, -56, 68},      {integer("int", -200), "char", true, 56, 69},
      {integer("int", 3), "bool", true, 1, 0},           {integer("long", 1) , "float", true, 1, 0},
      {real("double", 2.9), "int", true, 2, 0},          {real("double", 1e10), "int", true, kIntMax, 176},
      {real("double", -1.5), "uint", false, 0, 176},     {real("double", 0.1), "float", true, 0.1f, 0},
      {integer("ulong", -1), "float", true, 18446744073709551616.0, 0},
      {integer("int", 4), "int *", true, 4, 155},        {integer("int", 0), "int *", true, 0, 0},
  };
  for (auto& c : cases) {
    il_constant value = c.from;
    bool not_folded;
    type_change_constant(&value, TypeReader::read(c.to), c.implicit, not_folded, {});
    std::string name = std::string("to ") + c.to;
    EXPECT_EQ(message(), c.message) << name;
    EXPECT_FALSE(not_folded) << name;
    EXPECT_EQ(value.kind == ck_float ? value.float_value : double(value.integer_value), c.result) << name;
  }
  il_constant null = integer("int", 0), pointer = null;
  bool not_folded;
  type_change_constant(&pointer, TypeReader::read("void *"), false, not_folded, {});
  EXPECT_TRUE(is_null_pointer_constant(&null));
  EXPECT_TRUE(is_null_pointer_constant(&pointer));
  type_change_constant(&pointer, TypeReader::read("int *"), false, not_folded, {});
  EXPECT_FALSE(is_null_pointer_constant(&pointer));
  EXPECT_TRUE(is_zero_or_null_constant(&pointer));
  type_change_constant(&null, TypeReader::read("int4"), true, not_folded, {});
  EXPECT_FALSE(not_folded);
  type_change_constant(&null, TypeReader::read("int"), true, not_folded, {});
  EXPECT_TRUE(not_folded);
  EXPECT_EQ(null.kind, ck_aggregate);    // as it was
}

TEST_F(Folding, Addresses) {
  il_variable* array = alloc_variable(sc_static);
  array->type = TypeReader::read("int [4]");
  il_variable* other = alloc_variable(sc_extern);
  other->type = array->type;
  auto decayed = [&](il_variable* variable) {
    il_constant address{};
    init_constant(&address, ck_error);
    make_variable_address_constant(variable, &address, false);
    change_constant_type(&address, make_pointer_type(integer_type(ik_int)));
    return address;
  };
  il_constant a = decayed(array), b = decayed(other), end, result;
  struct { int64_t index; int message; } cases[] = {{4, 0}, {5, 173}, {-1, 173}, {0, 0}};
  for (auto& c : cases) {
    il_constant index = integer("int", c.index);
    folding f;
    binary_operation(eok_padd, &a, &index, a.type, &result, f);
    EXPECT_EQ(message(), c.message) << c.index;
    EXPECT_EQ(result.address_offset, c.index * 4);
    if (c.index == 4) end = result;
  }
  folding f;
  binary_operation(eok_pdiff, &end, &a, integer_type(ik_int), &result, f);
  EXPECT_EQ(result.integer_value, 4);
  binary_operation(eok_gt, &end, &a, integer_type(ik_int), &result, f);
  EXPECT_EQ(result.integer_value, 1);
  binary_operation(eok_pdiff, &b, &a, integer_type(ik_int), &result, f);
  EXPECT_TRUE(f.not_folded);
  il_constant no_size = a;                // a distance counted in objects of no size
  change_constant_type(&no_size, make_pointer_type(TypeReader::read("struct S")));
  binary_operation(eok_pdiff, &no_size, &no_size, integer_type(ik_int), &result, f);
  EXPECT_TRUE(f.not_folded);
  unary_operation(eok_not, &a, integer_type(ik_int), &result, f);
  EXPECT_EQ(result.integer_value, 0);
  unary_operation(eok_not, &b, integer_type(ik_int), &result, f);
  EXPECT_TRUE(f.not_folded);             // an external object may be missing

  // &array[1], as an expression
  il_expr_node* pointer = make_operation(eok_array_to_pointer, a.type, make_variable_lvalue_operand(array));
  pointer->next = make_integer_operand(1, ik_int);
  il_expr_node* element = make_lvalue_operation(eok_subscript, integer_type(ik_int), pointer);
  ASSERT_TRUE(fold_lvalue_address_constant(element, &result));
  EXPECT_EQ(result.address_variable, array);
  EXPECT_EQ(result.address_offset, 4);
  array->storage_class = sc_auto;
  EXPECT_FALSE(fold_lvalue_address_constant(element, &result));
}
