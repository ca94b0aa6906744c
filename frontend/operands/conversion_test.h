// May a value of one type become a value of another, and which message does that cost? The tests change
// nothing; who goes ahead reports `diagnostic`.
//
//     int -> float4                     yes: a scalar is widened
//     global int* -> const global int*  yes, adds_qualifiers
//     global int* -> local int*         only by a cast
//     const int* -> int*                in GNU mode yes, and it costs the caller's message
#pragma once
#include "frontend/diagnostics/report.h"
#include "frontend/il/expr.h"
#include "frontend/il/type.h"

namespace fe {

struct conversion_result {
  bool is_identity;
  bool adds_qualifiers;                // to what a pointer points to
  bool drops_literal_const;            // a string literal becomes a pointer to plain char
  message_id diagnostic;               // to report when the conversion is used; 0: none
  bool is_advisory;                    // it says nothing against the conversion
};

// What is converted: a type, and the constant when the value is known (0 is also a null pointer).
struct conversion_source {
  il_type* type;
  const il_constant* constant = nullptr;
  bool is_string_literal = false;
};

// `tolerated`: the message for what C forbids and the dialect accepts all the same.
bool impl_conversion_possible(const conversion_source& source, il_type* destination, message_id tolerated,
                              conversion_result& result);
bool impl_pointer_conversion(const conversion_source& source, il_type* destination, message_id tolerated,
                             conversion_result& result);
bool expl_conversion_possible(const conversion_source& source, il_type* destination, bool& reinterprets,
                              conversion_result& result); // by a cast

// int** -> const int* const*: what is pointed to may gain const as long as every level above it is const.
bool qualification_conversion_possible(il_type* source, il_type* destination, bool& adjusted);

// Do pointers to such types convert into each other? Without an address space, and __private, are the same.
bool address_space_converts(const il_type* source_pointee, const il_type* destination_pointee);

} // namespace fe
