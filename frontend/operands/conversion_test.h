// May a value of one type become a value of another, and which message does that cost? The tests change
// nothing; who goes ahead reports `diagnostic`.
//
//     int -> float4                     yes: a scalar is widened
//     global int* -> const global int*  yes, adds_qualifiers
//     global int* -> local int*         no, also by a cast
//     long -> int                       yes; msg_implicit_64_bit_conversion (a remark, is_advisory)
#pragma once
#include "frontend/diagnostics/report.h"
#include "frontend/il/expr.h"
#include "frontend/il/type.h"

namespace fe {

struct conversion_result {
  bool adds_qualifiers;                // of the pointee: const, an address space that includes the source's
  bool is_pointer_conversion;          // from a null pointer constant, or to a pointer to void
  bool is_conversion;                  // not an identity
  bool drops_literal_const;            // a string literal becomes a pointer to plain char
  message_id diagnostic;               // to report when the conversion is used; 0: none
  bool is_advisory;                    // it says nothing against the conversion
};

// What is converted: a type, and the constant when the value is known (0 is also a null pointer).
struct conversion_source {
  il_type* type;
  const il_constant* constant = nullptr;
  bool is_expression = false;
  bool is_string_literal = false;
};

// `tolerated`: the message for what C forbids and this dialect accepts.
bool impl_conversion_possible(const conversion_source& source, il_type* destination, message_id tolerated,
                              conversion_result& result);
bool impl_pointer_conversion(const conversion_source& source, il_type* destination, message_id tolerated,
                             conversion_result& result);
bool expl_conversion_possible(const conversion_source& source, il_type* destination, bool& reinterprets,
                              conversion_result& result); // a cast
bool qualification_conversion_possible(il_type* source, il_type* destination, bool& adjusted);
bool cast_qualification_possible(il_type* source, il_type* destination, bool& casts_away_qualifiers);

} // namespace fe
