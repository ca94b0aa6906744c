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
    if (candidate.function) fprintf(diag.debug_output_file, "%s\n", candidate.function->routine->name);
    else fprintf(diag.debug_output_file, "Built-in %s\n", candidate.signature);
    for (size_t i = 1; i < candidate.matches.size(); ++i)
      fprintf(diag.debug_output_file, "  arg %zu: match level = %s%s\n", i, kMatchLevels[candidate.matches[i].level],
              candidate.matches[i].conversion.standard.adds_qualifiers ? " (type qualifiers added)" : "");
  }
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
  candidate.matches.emplace_back().level = ml_exact;     // it takes no object
  for (const arg_operand* entry = arguments.first; entry; entry = entry->next) {
    if (!param && !prototype.has_ellipsis) return false;
    arg_match& match = candidate.matches.emplace_back();
    if (tracing_overloads()) {
      fprintf(diag.debug_output_file, "determine_function_viability: arg %zu\n", candidate.matches.size() - 1);
      if (!param) fputs("determine_function_viability: ellipsis match\n", diag.debug_output_file);
    }
    if (param) determine_arg_match_level(entry->operand, param->type, match);
    else match.level = ml_ellipsis;
    if (match.level == ml_none) return false;
    candidate.is_tolerated |= match.level == ml_std_conversion && match.conversion.standard.is_tolerated;
    if (param) param = param->next;
  }
  return !param;
}

// Leaves in the running who isn't beaten on any argument.
void compare_on_each_argument(std::vector<candidate_function>& candidates, bool& error_involved) {
  auto takes_object = [](const candidate_function& candidate) { return candidate.matches[0].param_type; };
  size_t first = std::any_of(candidates.begin(), candidates.end(), takes_object) ? 0 : 1;
  std::vector<candidate_function*> best;
  for (size_t i = first; i < candidates[0].matches.size(); ++i) {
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
  match.param_type = param_type;
  if (argument.kind == ok_error || is_error_type(param_type)) return void(match.level = ml_error);
  if (argument.kind == ok_indefinite_function || is_void_type(argument.type)) return;
  il_type *source = type_of_value(argument), *target = skip_unqualified_typerefs(param_type);
  if (source == target || f_types_are_compatible(source, target, cf_accept_error | cf_ignore_qualifiers))
    return void(match.level = ml_exact);
  conversion_result& standard = match.conversion.standard;
  if (is_pointer_type(source) && is_pointer_type(target) &&
      qualification_conversion_possible(source, target, standard.adds_qualifiers))
    return void(match.level = ml_exact);
  if (!find_conversion(argument, target, co_initialization, match.conversion)) return;
  match.level = is_promotion(argument, source, target) ? ml_promotion
                : standard.drops_literal_const         ? ml_exact
                                                       : ml_std_conversion;
  match.fills_vector = is_vector_type(target);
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
  bool a_adds = a.conversion.standard.adds_qualifiers, b_adds = b.conversion.standard.adds_qualifiers;
  if (a_adds != b_adds) return a_adds ? -1 : 1;
  if (!a_adds) return 0;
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
  size_t match_count = 1;
  for (const arg_operand* entry = arguments.first; entry; entry = entry->next) ++match_count;
  std::vector<candidate_function> candidates;
  candidates.reserve(32);              // as most built-in functions have
  for (symbol* function = set->overloads; function; function = function->next_in_scope) {
    if (tracing_overloads())
      fprintf(diag.debug_output_file, "try_overloaded_function_match: considering %s\n", function->routine->name);
    candidates.push_back({function, nullptr, {}});
    candidates.back().matches.reserve(match_count);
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
