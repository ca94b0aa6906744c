#include "frontend/overloading/overload.h"

#include <algorithm>
#include <vector>

#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/message_text.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/entity.h"
#include "frontend/il/make_type.h"
#include "frontend/il/text.h"
#include "frontend/operands/conversion.h"
#include "frontend/operands/conversion_test.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

struct candidate_function {
  symbol* function;
  std::vector<arg_match> matches;      // by argument
  bool in_running = true;              // on every argument so far, none was better
  bool best_somewhere = false;
  bool is_tolerated = false;           // C forbids a conversion that the call needs
};

constexpr const char* kMatchLevels[] = {"exact", "promotion", "std conversion", "ellipsis", "error", "none"};

// --db_ocl=-overload tells what was considered.
bool tracing_overloads() {
  return trace.debug_level >= 4 || (trace.debug_tracing && debug_flag_is_set("overload"));
}

void db_candidate_function_list(const char* when, const std::vector<candidate_function>& candidates) {
  if (!tracing_overloads()) return;
  fprintf(diag.debug_output_file, "%s select_best_candidate_functions: Candidate functions list:%s\n", when,
          candidates.empty() ? " NULL" : "");
  for (const candidate_function& candidate : candidates) {
    fprintf(diag.debug_output_file, "%s\n", candidate.function->routine->name);
    for (size_t i = 0; i < candidate.matches.size(); ++i)
      fprintf(diag.debug_output_file, "  arg %zu: match level = %s%s\n", i + 1, kMatchLevels[candidate.matches[i].level],
              candidate.matches[i].adds_qualifiers ? " (type qualifiers added)" : "");
  }
}

// The type that the argument's value has: arrays and functions are pointers.
il_type* value_type(const operand& argument) {
  il_type* type = argument.type;
  if (is_array_type(type)) return make_pointer_type(skip_typerefs(type)->element_type);
  return is_function_type(type) ? make_pointer_type(type) : skip_unqualified_typerefs(type);
}

// Integer promotion, and float to double.
bool is_promotion(const operand& argument, il_type* source, il_type* target) {
  if (is_real_floating_type(source))
    return is_real_floating_type(target) && skip_typerefs(source)->float_kind == fk_float &&
           skip_typerefs(target)->float_kind == fk_double;
  return is_integral_type(source) && is_integral_type(target) &&
         f_identical_types(promoted_type_of_operand(argument), target);
}

bool determine_function_viability(candidate_function& candidate, const arg_operand_list& arguments) {
  const il_routine_type_supplement& prototype =
      *skip_typerefs(candidate.function->routine->type)->routine_supplement;
  const il_param_type* param = prototype.param_types;
  for (const arg_operand* entry = arguments.first; entry; entry = entry->next) {
    if (!param && !prototype.has_ellipsis) return false;
    arg_match match;
    if (tracing_overloads()) {
      fprintf(diag.debug_output_file, "determine_function_viability: arg %zu\n", candidate.matches.size() + 1);
      if (!param) fputs("determine_function_viability: ellipsis match\n", diag.debug_output_file);
    }
    if (param) determine_arg_match_level(entry->operand, param->type, match);
    else match.level = ml_ellipsis;
    if (match.level == ml_none) return false;
    candidate.is_tolerated |= match.is_tolerated;
    candidate.matches.push_back(match);
    if (param) param = param->next;
  }
  return !param;
}

// Leaves in the running who isn't beaten on any argument.
void compare_on_each_argument(std::vector<candidate_function>& candidates, bool& error_involved) {
  std::vector<candidate_function*> best;
  for (size_t i = 0; i < candidates[0].matches.size(); ++i) {
    best.clear();
    for (candidate_function& candidate : candidates) {
      const arg_match& match = candidate.matches[i];
      bool is_beaten = false;
      if (match.level == ml_error) {
        error_involved = true;
      } else {
        size_t kept = 0;
        for (candidate_function* other : best) {
          int order = compare_arg_matches(match, other->matches[i]);
          is_beaten |= order < 0;
          if (order <= 0) best[kept++] = other;
        }
        best.resize(kept);
      }
      if (!is_beaten) best.push_back(&candidate);
    }
    std::vector<bool> is_best(candidates.size());
    for (candidate_function* candidate : best) is_best[candidate - candidates.data()] = true;
    for (size_t c = 0; c < candidates.size(); ++c) {
      candidates[c].best_somewhere |= is_best[c];
      candidates[c].in_running &= is_best[c];
    }
  }
}

bool beats(const candidate_function& a, const candidate_function& b) {
  for (size_t i = 0; i < a.matches.size(); ++i)
    if (a.matches[i].level == ml_error || compare_arg_matches(a.matches[i], b.matches[i]) > 0) return true;
  return false;
}

// The one that is left, or null. Then best_somewhere tells which ones a message should name.
candidate_function* select_best_candidate_functions(std::vector<candidate_function>& candidates, bool& error_involved) {
  if (candidates.size() < 2) return candidates.empty() ? nullptr : &candidates[0];
  compare_on_each_argument(candidates, error_involved);
  candidate_function* survivor = nullptr;
  for (candidate_function& candidate : candidates) {
    if (!candidate.in_running) continue;
    if (survivor) return nullptr;
    survivor = &candidate;
  }
  for (candidate_function& other : candidates)
    if (survivor && &other != survivor && !beats(*survivor, other)) {
      other.best_somewhere = true;
      return nullptr;
    }
  return survivor;
}

void add_argument_types_supplement(const arg_operand_list& arguments) {
  text_output_control types;
  for (const arg_operand* entry = arguments.first; entry; entry = entry->next) {
    if (entry != arguments.first) types.text += ", ";
    type_to_text(entry->operand.type, types);
  }
  diag_supplement(msg_arg_types_are, types.text.c_str());
  end_diagnostic();
}

} // namespace

static void find_arg_match_level(const operand& argument, il_type* param_type, arg_match& match) {
  match = {};
  match.param_type = param_type;
  if (argument.kind == ok_error || is_error_type(param_type)) return void(match.level = ml_error);
  if (argument.kind == ok_indefinite_function || is_void_type(argument.type)) return;
  il_type *source = value_type(argument), *target = skip_unqualified_typerefs(param_type);
  if (source == target || f_types_are_compatible(source, target, cf_accept_error | cf_ignore_qualifiers))
    return void(match.level = ml_exact);
  if (is_pointer_type(source) && is_pointer_type(target) &&
      qualification_conversion_possible(source, target, match.adds_qualifiers))
    return void(match.level = ml_exact);

  conversion_source from{source, argument.kind == ok_constant ? &argument.constant : nullptr, is_string_literal(argument)};
  conversion_result result{};
  if (!impl_conversion_possible(from, target, msg_arg_incompatible_with_param, result)) return;
  match.level = is_promotion(argument, source, target) ? ml_promotion
                : result.drops_literal_const           ? ml_exact
                                                       : ml_std_conversion;
  match.fills_vector = is_vector_type(target);
  match.is_tolerated = match.level == ml_std_conversion && result.diagnostic && !result.is_advisory;
}

void determine_arg_match_level(const operand& argument, il_type* param_type, arg_match& match) {
  traced t(4, "determine_arg_match_level");
  const bool is_shown = tracing_overloads();
  if (is_shown)
    fprintf(diag.debug_output_file, "Entering determine_arg_match_level, param_type = %s\n",
            type_to_diagnostic_string(param_type).c_str());
  find_arg_match_level(argument, param_type, match);
  if (!is_shown) return;
  if (match.level == ml_none) fputs("determine_arg_match_level: no match\n", diag.debug_output_file);
  else fprintf(diag.debug_output_file, "determine_arg_match_level: match level = %s\n", kMatchLevels[match.level]);
}

int compare_arg_matches(const arg_match& a, const arg_match& b) {
  if (a.level != b.level) return a.level < b.level ? 1 : -1;
  if (a.fills_vector != b.fills_vector) return a.fills_vector ? -1 : 1;
  if (!a.param_type || !b.param_type) return 0;
  if (a.adds_qualifiers != b.adds_qualifiers) return a.adds_qualifiers ? -1 : 1;
  if (!a.adds_qualifiers) return 0;
  // Both point to more than was given: the less qualified one is nearer.
  bool adjusted;
  bool a_to_b = qualification_conversion_possible(a.param_type, b.param_type, adjusted);
  bool b_to_a = qualification_conversion_possible(b.param_type, a.param_type, adjusted);
  return a_to_b - b_to_a;
}

symbol* select_overloaded_function(symbol* set, const arg_operand_list& arguments, const source_position& position) {
  traced t(4, "select_overloaded_function");
  if (tracing_overloads())
    fprintf(diag.debug_output_file, "Entering select_overloaded_function with %s\n", set->header->name);
  std::vector<candidate_function> candidates;
  for (symbol* function = set->overloads; function; function = function->next_in_scope) {
    if (tracing_overloads())
      fprintf(diag.debug_output_file, "try_overloaded_function_match: considering %s\n", function->routine->name);
    candidates.push_back({function, {}});
    if (!determine_function_viability(candidates.back(), arguments)) candidates.pop_back();
    else if (tracing_overloads()) fputs("add_function_to_candidate_functions_list: added\n", diag.debug_output_file);
  }
  auto is_tolerated = [](const candidate_function& candidate) { return candidate.is_tolerated; };
  if (!std::all_of(candidates.begin(), candidates.end(), is_tolerated))
    candidates.erase(std::remove_if(candidates.begin(), candidates.end(), is_tolerated), candidates.end());
  bool error_involved = false;
  db_candidate_function_list("Entry to", candidates);
  candidate_function* best = select_best_candidate_functions(candidates, error_involved);
  db_candidate_function_list("Return from", candidates);
  if (tracing_overloads() && best)
    fprintf(diag.debug_output_file, "select_overloaded_function: selected %s\n", best->function->routine->name);
  if (tracing_overloads())
    fprintf(diag.debug_output_file, "Leaving select_overloaded_function, function_symbol = %s\n",
            best ? best->function->routine->name : "NULL");
  if (best) return best->function;
  for (const arg_operand* entry = arguments.first; entry; entry = entry->next)
    if (entry->operand.kind == ok_error) error_involved = true;
  if (error_involved) return nullptr;            // something else is wrong, and said

  diag_first_line(sev_error, candidates.empty() ? msg_no_matching_function : msg_ambiguous_function_call, position, set);
  for (const candidate_function& candidate : candidates)
    if (candidate.best_somewhere) diag_supplement(msg_entity_with_type_item, candidate.function);
  add_argument_types_supplement(arguments);
  return nullptr;
}

} // namespace fe
