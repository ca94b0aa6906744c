// Floating values of the target, held as double and rounded to their kind: a float constant holds what
// a float can hold. Kinds other than float are computed as double. Results come back through `out`,
// troubles through fp_status; the callers turn them into messages.
#pragma once
#include "frontend/il/type.h"

namespace fe {

struct fp_status {
  bool overflow = false;
  bool underflow = false;              // to zero
  bool not_finite = false;             // an operand was, or a division by zero
};

double host_double_to_fp(double value, float_kind kind, fp_status& status); // rounds; leaves 0 on overflow

// Literals. `text` has no suffix; false: too large.
bool decimal_string_to_float(float_kind kind, const char* text, double& out, fp_status& status);
bool hex_string_to_float(float_kind kind, const char* text, double& out, bool& inexact);

double fp_add(float_kind kind, double a, double b, fp_status& status);
double fp_subtract(float_kind kind, double a, double b, fp_status& status);
double fp_multiply(float_kind kind, double a, double b, fp_status& status);
double fp_divide(float_kind kind, double a, double b, fp_status& status);
double fp_negate(float_kind kind, double a, fp_status& status);
double fp_convert(double value, float_kind to, fp_status& status);
int fp_compare(double a, double b, bool& unordered);     // -1, 0, 1

double signed_int64_to_fp(float_kind kind, int64_t value); // always in range
double unsigned_int64_to_fp(float_kind kind, uint64_t value);
bool fp_to_signed_int64(double value, int64_t& out);     // truncates; false: not representable
bool fp_to_unsigned_int64(double value, uint64_t& out);
int64_t fp_to_saturated_integer(double value, integer_kind kind);

bool fp_is_not_finite(double value);
bool fp_is_nan(double value);
bool fp_is_negative(double value);                       // not for -0.0
bool fp_is_zero(double value);
bool fp_is_normal(double value, float_kind kind);
bool fp_exponent_field(double value, float_kind kind, int32_t& exponent); // biased
double fp_make_nan();
double fp_make_infinity();
bool fp_values_identical(double a, double b);            // the same bits: 0.0 and -0.0 differ
uint32_t fp_value_hash(double value, float_kind kind);

struct fp_text { char text[48]; operator const char*() const { return text; } };
fp_text fp_value_to_text(float_kind kind, double value);     // "0.1000000015", "-0.0", "+Infinity", "NaN"
fp_text fp_value_to_hex_text(float_kind kind, double value); // its bytes, the highest first: "3fc00000"

} // namespace fe
