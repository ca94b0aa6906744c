// Overload resolution: which function of a set a call means.
//
// Each argument is matched against the parameter of each function. A function that some argument doesn't fit is out.
// Of the others the call means the one that no other beats on any argument, and that beats each other on some:
//
//     sin(float), sin(double), …     sin(f) of a float:   exact, promotion, …         the first
//                                    sin(1):              conversion, conversion, …   ambiguous
#pragma once
#include <vector>
#include "frontend/operands/conversion_test.h"

namespace fe {

enum match_level : uint8_t { ml_exact, ml_promotion, ml_std_conversion, ml_ellipsis, ml_error, ml_none };

struct arg_match {
  match_level level = ml_none;
  bool fills_vector = false;           // with a scalar: worse than any other conversion
  il_type* param_type = nullptr;       // null behind the last parameter
  user_conversion_info conversion{};   // to be applied when the function is chosen
};

struct candidate_function {
  symbol* function;                    // null: a built-in operator
  const char* signature;               // which one that is, by the kinds of its operands: "AA" takes two numbers
  std::vector<arg_match> matches;      // of the object whose member it is, then of each argument
  bool in_running = true;              // on every argument so far, none was better
  bool best_somewhere = false;
  bool is_tolerated = false;           // C forbids a conversion that the call needs
};

void determine_arg_match_level(const operand& argument, il_type* param_type, arg_match& match); // `match` is a new one
int compare_arg_matches(const arg_match& a, const arg_match& b); // 1: a is better, -1: b is, 0: neither

// The function of the set that the arguments select. Null: none or several, which is reported at `position`.
symbol* select_overloaded_function(symbol* set, const arg_operand_list& arguments, const source_position& position);

} // namespace fe
