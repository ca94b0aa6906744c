/*
 * Checks the arithmetic on constants: 64-bit integers with explicit signedness, the limits of
 * integer kinds, floating literals and floating operations. Integer values travel as int64_t bits
 * and a flag says how to read them, so one bit pattern appears both as -1 and as the largest
 * unsigned value. Floating values travel as double together with a kind, and the expected results
 * show where they are rounded to that kind. Overflow and similar conditions come back as a return
 * value or in a status, and some tests switch opt.gnu_c_mode first because it decides whether too
 * large a value is an error.
 */
#include <cfloat>
#include <cmath>

#include "frontend/base/settings.h"
#include "frontend/fixture.h"
#include "frontend/il/constant.h"
#include "frontend/types/float_value.h"
#include "frontend/types/int_value.h"

using namespace fe;

constexpr int64_t kMin = INT64_MIN, kMax = INT64_MAX;

TEST_F(FrontEnd, IntegerArithmetic) {
  using operation = bool (*)(int64_t&, int64_t, bool);
  // The operation overwrites its first operand and returns whether it overflowed; the wrapped
  // result is checked even then. Read as unsigned, -1 is 2^64 - 1: adding 1 wraps to 0, dividing
  // by 2 gives kMax, and the remainder by 10 is 5. Signed division truncates toward zero, so -7 /
  // 2 is -3 with remainder -1. A zero divisor gives 0 and reports overflow.
  struct { operation op; int64_t a, b; bool is_signed; int64_t result; bool overflow; } cases[] = {
      {int64_add, kMax, 1, true, kMin, true},   {int64_add, kMax, 1, false, kMin, false}, {int64_add, -1, 1, false, 0, true},
      {int64_sub, kMin, 1, true, kMax, true},   {int64_sub, 0, 1, false, -1, true},       {int64_sub, 5, 7, true, -2, false},
      {int64_mul, kMin, -1, true, kMin, true},  {int64_mul, kMax, 2, true, -2, true},     {int64_mul, int64_t(1) << 32, int64_t(1) << 31, false, kMin, false},
      {int64_mul, -1, 2, false, -2, true},      {int64_mul, -3, 7, true, -21, false},
      {int64_div, kMin, -1, true, kMin, true},  {int64_div, -7, 2, true, -3, false},      {int64_div, 5, 0, true, 0, true},
      {int64_div, -1, 2, false, kMax, false},   {int64_rem, -7, 2, true, -1, false},      {int64_rem, kMin, -1, true, 0, false},
      {int64_rem, 5, 0, false, 0, true},        {int64_rem, -1, 10, false, 5, false},
  };
  for (auto& c : cases) {
    // A copy, since the call overwrites it and the message still has to print the operand.
    int64_t a = c.a;
    EXPECT_EQ(c.op(a, c.b, c.is_signed), c.overflow) << c.a << " " << c.b;
    EXPECT_EQ(a, c.result) << c.a << " " << c.b;
  }
  int64_t a = 1;
  // The single bit moves to the top and nothing is lost; shifting 3 as far pushes one bit out.
  EXPECT_FALSE(int64_shift_left(a, 63));
  a = 3;
  EXPECT_TRUE(int64_shift_left(a, 63));
  a = -8;
  int64_shift_right(a, 2, true, true);
  EXPECT_EQ(a, -2);
  a = -8;
  // In C++ itself a shift by the full width is undefined; here it must leave only copies of the
  // sign.
  int64_shift_right(a, 64, true, true);
  EXPECT_EQ(a, -1);
  a = 10;                                // an unsigned value less a signed one
  EXPECT_FALSE(int64_sub_mixed(a, false, -5, true));
  EXPECT_EQ(a, 15);
  EXPECT_FALSE(int64_add_mixed(a, false, -5, true));
  EXPECT_EQ(a, 10);
  // As an unsigned value this is 2^64 - 1, so adding 5 goes past the top.
  a = -1;
  EXPECT_TRUE(int64_add_mixed(a, false, 5, true));
}

TEST_F(FrontEnd, IntegerKinds) {
  EXPECT_EQ(integer_kind_max_value(ik_int), 0x7fffffff);
  EXPECT_EQ(integer_kind_min_value(ik_signed_char), -128);
  // The limit is returned as a signed 64-bit value with all bits set, so it is cast back before
  // comparing.
  EXPECT_EQ(uint64_t(integer_kind_max_value(ik_unsigned_long)), ~uint64_t(0));
  EXPECT_EQ(integer_kind_min_value(ik_long), kMin);
  EXPECT_EQ(integer_kind_for_size(16, true), ik_short);
  // No integer kind has 24 bits, and ik_none says so.
  EXPECT_EQ(integer_kind_for_size(24, true), ik_none);
  EXPECT_EQ(target.int_kind_of_bits[3][0], ik_long);
  EXPECT_EQ(target.int_kind_of_bits[3][1], ik_unsigned_long);
  il_constant c{};
  // One below the smallest signed char. The constant serves as both ends of the range that is
  // tested.
  set_integer_constant(&c, -129, ik_int);
  EXPECT_FALSE(integer_range_fits_kind(&c, &c, ik_signed_char));
}

// A literal, its kind, the bits it gives and how it prints. Null bits: out of range.
struct LiteralCase { const char* text; float_kind kind; const char *bits, *printed; };
// Floats print with up to 10 significant digits, doubles with up to 19. Underflow isn't out of
// range: 1e-50 is accepted as zero. Half a float step above 1 is 2^-24, which is what
// 0x1.0000010p0 adds, so that literal is an exact tie and any nonzero digit behind it tips it
// upward. 3.4028235e38 still rounds down to the largest float, while 3.4028236e38 lies past the
// halfway point.
static const LiteralCase kLiterals[] = {
    {"0.1", fk_float, "3dcccccd", "0.1000000015"},
    {"0.1", fk_double, "3fb999999999999a", "0.1000000000000000056"},
    {"1", fk_float, "3f800000", "1.0"},
    {"1.", fk_double, "3ff0000000000000", "1.0"},
    {".5e1", fk_double, "4014000000000000", "5.0"},
    {"1.e3", fk_float, "447a0000", "1000.0"},
    {"1e10", fk_float, "501502f9", "1e+10"},
    {"16777217", fk_float, "4b800000", "16777216.0"},                   // a tie goes to the even neighbour
    {"16777219", fk_float, "4b800002", "16777220.0"},
    {"9007199254740993", fk_double, "4340000000000000", "9007199254740992.0"},
    {"359.59921e24", fk_double, "4572974183c3cda9", "3.595992099999999657e+26"},    // rounded once, not by way of 80 bits
    {"3.4028235e38", fk_float, "7f7fffff", "3.402823466e+38"},
    {"3.4028236e38", fk_float, nullptr, nullptr},
    {"1e39", fk_float, nullptr, nullptr},
    {"1e-45", fk_float, "00000001", "1.401298464e-45"},                 // the smallest float
    {"1e-50", fk_float, "00000000", "0.0"},
    {"1.00000017881393432617187499", fk_float, "3f800001", "1.000000119"}, // a double would lie on the tie
    {"1.1754942e-38", fk_float, "007fffff", "1.175494211e-38"},         // the largest subnormal
    {"1.7976931348623157e308", fk_double, "7fefffffffffffff", "1.797693134862315708e+308"},
    {"1e309", fk_double, nullptr, nullptr},
    {"4.9406564584124654e-324", fk_double, "0000000000000001", "4.940656458412465442e-324"},
    {"1e-400", fk_double, "0000000000000000", "0.0"},
    {"0.0e-400", fk_double, "0000000000000000", "0.0"},
    {"0e999999999999", fk_double, "0000000000000000", "0.0"},
    {"0x1p0", fk_double, "3ff0000000000000", "1.0"},
    {"0x1.8p1", fk_float, "40400000", "3.0"},
    {"0x.8p1", fk_double, "3ff0000000000000", "1.0"},
    {"0x1.0000010p0", fk_float, "3f800000", "1.0"},                     // ties to even, from the literal's own bits
    {"0x1.00000100000000001p0", fk_float, "3f800001", "1.000000119"},   // above the tie by the last digit
    {"0x1.00000100000000000p0", fk_float, "3f800000", "1.0"},           // zeros behind the tie don't count
    {"0x1.0000030p0", fk_float, "3f800002", "1.000000238"},
    {"0x1p-1074", fk_double, "0000000000000001", "4.940656458412465442e-324"},
    {"0x1p-149", fk_float, "00000001", "1.401298464e-45"},
    {"0x1.fffffffffffff8p1023", fk_double, nullptr, nullptr},           // rounds up past the top
    {"0x1.fffffffffffff7p1023", fk_double, "7fefffffffffffff", "1.797693134862315708e+308"},
    {"0x1p1024", fk_double, nullptr, nullptr},
    {"0x1.fffffep127", fk_float, "7f7fffff", "3.402823466e+38"},
    {"0x0p99999999999999999999", fk_float, "00000000", "0.0"},
};

static std::string bits_of(double value, float_kind kind) {
  char text[17];
  const float narrow = float(value);
  // Narrowed first, so that a float is shown by its own 4 bytes. They fill the low half of the
  // zeroed bits on a little-endian host and print as 8 digits.
  uint64_t bits = 0;
  if (kind == fk_float) memcpy(&bits, &narrow, sizeof narrow);
  else memcpy(&bits, &value, sizeof value);
  snprintf(text, sizeof text, "%0*llx", kind == fk_float ? 8 : 16, (unsigned long long)bits);
  return text;
}

TEST_F(FrontEnd, FloatingLiterals) {
  // Makes a literal that is too large fail, as the rows with null bits expect.
  opt.gnu_c_mode = false;
  for (const LiteralCase& c : kLiterals) {
    double value = 0;
    bool inexact;
    fp_status status;
    bool is_hex = c.text[0] == '0' && c.text[1] == 'x';
    bool fits = is_hex ? hex_string_to_float(c.kind, c.text, value, inexact)
                       : decimal_string_to_float(c.kind, c.text, value, status);
    EXPECT_EQ(fits, c.bits != nullptr) << c.text;
    // A rejected literal has no value to compare.
    if (!c.bits || !fits) continue;
    EXPECT_EQ(bits_of(value, c.kind), c.bits) << c.text;
    EXPECT_STREQ(fp_value_to_text(c.kind, value), c.printed) << c.text;
  }
  opt.gnu_c_mode = true;                 // there, too large is infinite
  double value;
  fp_status status;
  EXPECT_TRUE(decimal_string_to_float(fk_float, "1e39", value, status));
  EXPECT_STREQ(fp_value_to_text(fk_float, value), "+Infinity");
  // Too small is no failure in either kind: the value is 0 and only the status tells of the
  // underflow.
  for (float_kind kind : {fk_double, fk_float}) {
    EXPECT_TRUE(decimal_string_to_float(kind, "1e-400", value, status));
    EXPECT_EQ(value, 0);
    EXPECT_TRUE(status.underflow);
  }
}

TEST_F(FrontEnd, FloatingArithmetic) {
  fp_status status;
  // The operands are narrowed before the sum, since 0.1 as a double is another number. Their sum
  // is exact in double, so the outer cast is the one rounding.
  EXPECT_EQ(fp_add(fk_float, float(0.1), float(0.2), status), float(double(float(0.1)) + float(0.2)));
  EXPECT_TRUE(std::isinf(fp_divide(fk_double, 1, 0, status)));
  EXPECT_TRUE(status.not_finite);
  EXPECT_TRUE(std::isnan(fp_divide(fk_double, 0, 0, status)));
  opt.gnu_c_mode = false;
  fp_multiply(fk_float, FLT_MAX, 2, status);
  EXPECT_TRUE(status.overflow);
  // Twice FLT_MAX fits easily in a double. The status still holds the overflow of the call before,
  // so this also checks that it gets cleared.
  fp_multiply(fk_double, FLT_MAX, 2, status);
  EXPECT_FALSE(status.overflow);
  bool unordered;
  // With a NaN the result is 0, so unordered has to be looked at as well.
  EXPECT_EQ(fp_compare(fp_make_nan(), 1, unordered), 0);
  EXPECT_TRUE(unordered);
  // The two zeros compare equal in C++, but as constants they must stay apart.
  EXPECT_FALSE(fp_values_identical(0.0, -0.0));
  EXPECT_STREQ(fp_value_to_text(fk_double, -0.0), "-0.0");
  EXPECT_STREQ(fp_value_to_text(fk_double, fp_make_nan()), "NaN");
  // 1e-40 is below the smallest normal float, about 1.2e-38, but far above that of double.
  EXPECT_TRUE(fp_is_normal(1e-40, fk_double));
  EXPECT_FALSE(fp_is_normal(1e-40, fk_float));

  int64_t i;
  uint64_t u;
  // 2^63 is one more than kMax, while -2^63 is exactly kMin and fits.
  EXPECT_FALSE(fp_to_signed_int64(0x1p63, i));
  EXPECT_TRUE(fp_to_signed_int64(-0x1p63, i));
  EXPECT_EQ(i, kMin);
  EXPECT_FALSE(fp_to_signed_int64(-0x1p63 - 4096, i));
  EXPECT_TRUE(fp_to_signed_int64(-1.9, i));
  EXPECT_EQ(i, -1);
  // Doubles just below 2^64 are 2048 apart, so this is the largest one that fits.
  EXPECT_TRUE(fp_to_unsigned_int64(0x1p64 - 2048, u));
  EXPECT_EQ(u, ~uint64_t(0) - 2047);
  EXPECT_FALSE(fp_to_unsigned_int64(-1.0, u));
  EXPECT_FALSE(fp_to_unsigned_int64(0x1p64, u));
  EXPECT_FALSE(fp_to_unsigned_int64(fp_make_nan(), u));
  // Saturating clamps to the limit of the kind where the conversions above would refuse.
  EXPECT_EQ(fp_to_saturated_integer(1e30, ik_int), 0x7fffffff);
}
