// Which arguments make a pattern the same as a type.
//
//     T *       with int **      T is int *
//     A<T, N>   with A<char, 3>  T is char, N is 3
//     T, T      with int, long   none
#pragma once
#include "frontend/operands/operand.h"
#include "frontend/templates/template_info.h"

namespace fe {

// What is known of the parameters so far.
struct deduced_args {
  explicit deduced_args(const template_params& params) : params(params), values(params.size()) {}

  const template_params& params;
  std::vector<il_template_arg*> values; // by position; null: nothing yet
  std::vector<il_template_arg*> pack;  // of the last parameter
  bool pack_is_known = false;
};

bool matches_template_type(il_type* type, il_type* pattern, deduced_args& deduced);
bool match_template_arg_lists(const il_template_arg* args, const il_template_arg* pattern, deduced_args& deduced);

bool can_deduce_parameters(const template_params& params, const il_template_arg* pattern); // all of them?

// The instance is read from the specialisation that fits its arguments best, or from the template itself.
void select_partial_specialization(template_instance& instance);

// Instances that were made without this new specialisation, though it fits them: each gets a message.
void check_earlier_instances(const template_symbol_supplement& specialization);

// 1: a is more specialised than b, -1: b is, 0: neither.
int compare_partial_specializations(const template_symbol_supplement& a, const template_symbol_supplement& b);

} // namespace fe
