// Floating values. Text is read and written without the host's locale: the host process may use a comma.
#include "frontend/types/float_value.h"

#include <cfloat>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/types/int_value.h"

namespace fe {
namespace {

bool accepts_infinity() { return is_gnu_mode(); } // where others report a range error

template <class Bits, class Value> Bits bits_of(Value value) {
  static_assert(sizeof(Bits) == sizeof(Value));
  Bits bits;
  memcpy(&bits, &value, sizeof bits);
  return bits;
}

// The bytes of a value in its kind's own layout, and how many they are.
uint64_t layout_of(double value, float_kind kind, int& size) {
  size = kind == fk_float ? 4 : 8;
  return kind == fk_float ? bits_of<uint32_t>(float(value)) : bits_of<uint64_t>(value);
}

// std::from_chars won't do: built for a 32-bit host, it computes with 80 bits and rounds some values twice.
const locale_t kPlainLocale = newlocale(LC_ALL_MASK, "C", nullptr);

double finish(float_kind kind, double result, double a, double b, fp_status& status) {
  status = {};
  result = host_double_to_fp(result, kind, status);
  status.not_finite = !std::isfinite(a) || !std::isfinite(b);
  return result;
}

} // namespace

double host_double_to_fp(double value, float_kind kind, fp_status& status) {
  if (kind != fk_float || !std::isfinite(value)) return value;
  float rounded = float(value);
  if (std::isinf(rounded) && !accepts_infinity()) {
    status.overflow = true;
    return 0;
  }
  status.underflow |= rounded == 0 && value != 0;
  return rounded;
}

bool decimal_string_to_float(float_kind kind, const char* text, double& out, fp_status& status) {
  out = kind == fk_float ? strtof_l(text, nullptr, kPlainLocale) : strtod_l(text, nullptr, kPlainLocale);
  char first_digit = text[strspn(text, "0.")];
  status.underflow = out == 0 && first_digit >= '1' && first_digit <= '9';
  status.overflow = std::isinf(out) && !accepts_infinity();
  if (status.overflow) out = 0;
  return !status.overflow;
}

// Shows value * 2^exponent: the 128 bits behind "1.", then the power of two that goes with them.
static void trace_hex_value(double value, int64_t exponent) {
  if (!is_traced("fp_hex_string_to_float")) return;
  int power = 1;
  const double fraction = value != 0 ? std::frexp(value, &power) - 0.5 : 0;
  const uint64_t bits = uint64_t(std::ldexp(fraction, 65));
  fprintf(diag.debug_output_file, "fp hex value: %08x%08x%016x\nexponent=%ld\n", uint32_t(bits >> 32), uint32_t(bits), 0,
          long(exponent + power - 1));
}

// A hexadecimal literal is exact up to the rounding to its kind, so it is rounded once, from all of its
// bits: 64 of them in `mantissa` (the first one set), and `sticky` for any 1 behind them.
bool hex_string_to_float(float_kind kind, const char* text, double& out, bool& inexact) {
  uint64_t mantissa = 0;
  bool sticky = false, point = false;
  int64_t exponent = 0;                // value = mantissa * 2^exponent
  for (text += 2;; ++text) {
    int digit = *text >= '0' && *text <= '9'                 ? *text - '0'
                : (*text | 32) >= 'a' && (*text | 32) <= 'f' ? (*text | 32) - 'a' + 10
                                                             : -1;
    if (*text == '.' && !point) {
      point = true;
    } else if (digit < 0) {
      break;
    } else if (mantissa >> 60) {
      sticky |= digit != 0;
      exponent += point ? 0 : 4;
    } else {
      mantissa = mantissa << 4 | digit;
      exponent -= point ? 4 : 0;
    }
  }
  if (*text == 'p' || *text == 'P') {
    bool negative = *++text == '-';
    if (*text == '-' || *text == '+') ++text;
    int64_t written = 0;
    for (; *text >= '0' && *text <= '9'; ++text)
      if (written < 1'000'000'000) written = written * 10 + (*text - '0');
    exponent += negative ? -written : written;
  }
  inexact = false;
  out = 0;
  if (!mantissa) {
    trace_hex_value(0, 0);
    return true;
  }

  int leading = __builtin_clzll(mantissa);
  mantissa <<= leading;
  exponent -= leading;                 // the value is 1.f * 2^(exponent + 63)
  int width = kind == fk_float ? FLT_MANT_DIG : DBL_MANT_DIG;
  int min_exponent = kind == fk_float ? FLT_MIN_EXP - 1 : DBL_MIN_EXP - 1;
  int max_exponent = kind == fk_float ? FLT_MAX_EXP - 1 : DBL_MAX_EXP - 1;
  int64_t top = exponent + 63;
  bool is_subnormal = top < min_exponent;
  int64_t dropped = 64 - width + (is_subnormal ? min_exponent - top : 0);
  if (dropped > 64) {                  // less than half of the smallest value
    inexact = true;
    return true;
  }
  uint64_t kept = dropped == 64 ? 0 : mantissa >> dropped;
  uint64_t rest = dropped == 64 ? mantissa : mantissa << (64 - dropped);
  constexpr uint64_t kHalf = uint64_t(1) << 63;
  inexact = rest || sticky;
  kept += rest > kHalf || (rest == kHalf && (sticky || (kept & 1)));
  trace_hex_value(double(kept), exponent + dropped);
  double value = std::ldexp(double(kept), int(exponent + dropped));
  if (top > max_exponent || std::isinf(value) || (kind == fk_float && value > FLT_MAX)) {
    out = accepts_infinity() ? HUGE_VAL : 0;
    return accepts_infinity();
  }
  out = value;
  return true;
}

double fp_add(float_kind kind, double a, double b, fp_status& status) { return finish(kind, a + b, a, b, status); }
double fp_subtract(float_kind kind, double a, double b, fp_status& status) { return finish(kind, a - b, a, b, status); }
double fp_multiply(float_kind kind, double a, double b, fp_status& status) { return finish(kind, a * b, a, b, status); }
double fp_negate(float_kind kind, double a, fp_status& status) { return finish(kind, -a, a, a, status); }

double fp_divide(float_kind kind, double a, double b, fp_status& status) {
  double result = finish(kind, a / b, a, b, status);
  status.not_finite |= b == 0;
  return result;
}

double fp_convert(double value, float_kind to, fp_status& status) {
  status = {};
  return host_double_to_fp(value, to, status);
}

int fp_compare(double a, double b, bool& unordered) {
  unordered = std::isnan(a) || std::isnan(b);
  return a < b ? -1 : a > b;
}

double signed_int64_to_fp(float_kind kind, int64_t value) { return kind == fk_float ? float(value) : double(value); }
double unsigned_int64_to_fp(float_kind kind, uint64_t value) { return kind == fk_float ? float(value) : double(value); }

bool fp_to_signed_int64(double value, int64_t& out) {
  bool fits = value >= -0x1p63 && value < 0x1p63;
  out = fits ? int64_t(value) : 0;
  return fits;
}

bool fp_to_unsigned_int64(double value, uint64_t& out) {
  bool fits = value >= 0 && value < 0x1p64;
  out = !fits ? 0 : value >= 0x1p63 ? uint64_t(int64_t(value - 0x1p63)) | uint64_t(1) << 63 : uint64_t(int64_t(value));
  return fits;
}

int64_t fp_to_saturated_integer(double value, integer_kind kind) {
  return value < 0 ? integer_kind_min_value(kind) : integer_kind_max_value(kind);
}

bool fp_is_not_finite(double value) { return !std::isfinite(value); }
bool fp_is_nan(double value) { return std::isnan(value); }
bool fp_is_negative(double value) { return value < 0; }
bool fp_is_zero(double value) { return value == 0; }

bool fp_exponent_field(double value, float_kind kind, int32_t& exponent) {
  exponent =
      kind == fk_float ? bits_of<uint32_t>(float(value)) >> 23 & 0xff : int32_t(bits_of<uint64_t>(value) >> 52 & 0x7ff);
  return true;
}

bool fp_is_normal(double value, float_kind kind) {
  int32_t exponent;
  return std::isfinite(value) && value != 0 && fp_exponent_field(value, kind, exponent) && exponent > 0;
}

double fp_make_nan() { return NAN; }
double fp_make_infinity() { return HUGE_VAL; }
bool fp_values_identical(double a, double b) { return bits_of<uint64_t>(a) == bits_of<uint64_t>(b); }

uint32_t fp_value_hash(double value, float_kind kind) {
  int size;
  uint32_t sum = 0;
  for (uint64_t bits = layout_of(value, kind, size); bits; bits >>= 8) sum += bits & 0xff;
  return sum;
}

fp_text fp_value_to_text(float_kind kind, double value) {
  fp_text result{};
  if (!std::isfinite(value) || (value == 0 && std::signbit(value))) {
    strcpy(result.text, std::isnan(value) ? "NaN" : value == 0 ? "-0.0" : value > 0 ? "+Infinity" : "-Infinity");
    return result;
  }
  int precision = kind == fk_float ? 10 : kind == fk_double ? 19 : 17;
  char* end =
      std::to_chars(result.text, result.text + sizeof result.text - 3, value, std::chars_format::general, precision)
          .ptr;
  *end = 0;
  if (!strpbrk(result.text, ".e")) strcpy(end, ".0");
  return result;
}

fp_text fp_value_to_hex_text(float_kind kind, double value) {
  int size;
  const uint64_t bits = layout_of(value, kind, size);
  fp_text result{};
  snprintf(result.text, sizeof result.text, "%0*llx", 2 * size, static_cast<unsigned long long>(bits));
  return result;
}

} // namespace fe
