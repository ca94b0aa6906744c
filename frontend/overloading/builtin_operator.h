// The language's own operators, when an operand is an object: its conversion functions may give what they take.
//
//     struct I { operator int(); } i;      i + 1 is an int: "+" takes two numbers
#pragma once
#include <string>

#include "frontend/overloading/overload.h"

namespace fe {

// Candidates without a function. `right`: null for one operand.
void add_builtin_operator_candidates(uint8_t operator_kind, const operand& left, const operand* right,
                                     std::vector<candidate_function>& candidates);

std::string builtin_operator_text(const candidate_function& candidate);  // "arithmetic + integer"

// The object behind the operand becomes what the chosen one takes there.
void convert_for_builtin_operator(operand& op, const candidate_function& chosen, size_t index);

// Where the language takes any integer ('I') or pointer ('P'): an object converts to the only one that it can become.
void convert_object_to_builtin(operand& op, char category);

} // namespace fe
