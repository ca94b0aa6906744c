// Which arguments make a pattern the same as a type.
//
//     T *       with int **      T is int *
//     A<T, N>   with A<char, 3>  T is char, N is 3
//     T, T      with int, long   none
#pragma once
#include <cstddef>
#include <vector>
#include "frontend/operands/operand.h"
#include "frontend/templates/template_info.h"

namespace fe {

// What is known of the parameters so far.
struct deduced_pack {
  uint32_t position;
  std::vector<il_template_arg*> elements;
  bool is_known = false;               // all of them; else those that are given explicitly, and perhaps more
  bool is_being_read = false;          // some element of the list at hand was its own
};
struct deduced_args {
  explicit deduced_args(const template_params& params);

  const template_params* params;
  std::vector<il_template_arg*> values; // by position; null: nothing yet. Of a pack: for the element at hand
  std::vector<deduced_pack> packs;
  uint32_t given_count = 0;            // the first ones, written in the call: f<int>(x)
  std::vector<bool> are_bounds;        // of arrays, by position: numbers of any integral type. Empty: none is
  bool has_wrong_template = false;     // a template that its parameter doesn't take: no base is tried then
  bool is_of_call = false;             // or of another use of a function template
  bool is_of_declaration = false;      // next comes a function's own type, not one within it
  bool is_ordering = false;            // two patterns are compared: what is known by its text alone takes nothing else

  void begin_element();
  bool end_element(size_t i, bool is_expansion);           // false: it was another one
  deduced_pack* pack_at(size_t position);                  // null: that one is no pack
  template_args list(size_t end = SIZE_MAX) const;         // of the parameters in front of this one
};

bool matches_template_type(il_type* type, il_type* pattern, deduced_args& deduced);
bool match_template_arg_lists(const il_template_arg* args, const il_template_arg* pattern, deduced_args& deduced,
                              bool may_be_more = false);           // arguments than the pattern has

bool has_inner_pack(const il_template_arg* args);          // A<T..., int>: nothing tells T there

bool can_deduce_parameters(const template_params& params, const il_template_arg* pattern); // all of them?

// The instance is read from the specialisation that fits its arguments best, or from the template itself.
void select_partial_specialization(template_instance& instance);

// Instances that were made without this new specialisation, though it fits them: each gets a message.
void check_earlier_instances(const template_symbol_supplement& specialization);

// 1: a is more specialised than b, -1: b is, 0: neither.
int compare_partial_specializations(const template_symbol_supplement& a, const template_symbol_supplement& b);

} // namespace fe
