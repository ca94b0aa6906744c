#include "frontend/overloading/operator_function.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "frontend/base/settings.h"
#include "frontend/diagnostics/message_text.h"
#include "frontend/expressions/expression.h"
#include "frontend/il/entity.h"
#include "frontend/il/make_type.h"
#include "frontend/operands/conversion.h"
#include "frontend/operands/conversion_test.h"
#include "frontend/overloading/associated_names.h"
#include "frontend/overloading/builtin_operator.h"
#include "frontend/overloading/display.h"
#include "frontend/overloading/overload.h"
#include "frontend/overloading/user_conversion.h"
#include "frontend/scopes/lookup.h"
#include "frontend/scopes/member_lookup.h"
#include "frontend/symbols/reference.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// Without a class or an enumeration among them, the language decides.
bool operand_is_overload_candidate(const operand& op) {
  return op.kind != ok_error && (is_class_type(op.type) || is_enum_type(op.type));
}

// Operators that every class has, whatever it declares.
bool has_meaning_for_classes(token_kind op, bool is_unary) {
  return op == tok_assign || op == tok_comma || op == tok_arrow || (op == tok_amp && is_unary);
}

class operator_call {
 public:
  explicit operator_call(const operator_use& use, uint8_t kind, bool is_postfix) : use_(use), kind_(kind) {
    append_arg_operand(use.left, operands_);
    if (use.right) append_arg_operand(*use.right, operands_);
    else if (is_postfix && (use.op == tok_incr || use.op == tok_decr)) append_postfix_mark();
  }
  ~operator_call() { free_arg_operand_list(operands_); }
  operator_call(const operator_call&) = delete;

  // False: the language's own rule holds, for the operands as they are now.
  bool resolve() {
    traced_resolution t("check_for_operator_overloading");
    trace_overload("Entering check_for_operator_overloading of %s, %p", opname_symbol_header(kind_)->name, use_.at);
    const bool is_done = choose();
    trace_overload("Leaving check_for_operator_overloading");
    return is_done;
  }

 private:
  bool choose() {
    add_members();
    if (ambiguous_member_) return report_inherited(), true;
    add_functions();
    if (candidates_.empty() && take_prefix_function()) {
      add_members();
      add_functions();
      if (candidates_.empty()) append_postfix_mark();
      else warning_in_expr_at(msg_single_arg_postfix_operator, use_.at, token_kind_names[use_.op]);
    }
    if (!use_.right && !is_unary())                        // x++: the 0 only says which functions are meant
      for (candidate_function& c : candidates_) c.matches.pop_back();
    const bool has_meaning =
        has_meaning_for_classes(use_.op, is_unary()) && !(candidates_.empty() && is_impossible_assignment());
    if (!has_meaning) add_builtin_operators();
    drop_tolerated_candidates(candidates_, has_meaning && !is_impossible_assignment() && !needs_declared_assignment());
    if (candidates_.empty() && (!has_class() || has_meaning)) return false;
    bool error_involved = false;
    const candidate_function* best = select_best_candidate_functions(candidates_, error_involved);
    if (!best) {
      if (!error_involved) report();
      convert_operand_to_error(use_.left);
    } else if (best->function) {
      const bool copies = copies_bits(*best->function->routine);
      trace_overload(copies ? "check_for_operator_overloading: bitwise operator="
                            : "check_for_operator_overloading: selected %nfd", best->function);
      if (copies) return false;
      call(best->function);
    } else {
      trace_candidate("check_for_operator_overloading: selected", *best);
      for (size_t i = 0; i < best->matches.size(); ++i) 
        convert_for_builtin_operator(i ? *use_.right : use_.left, *best, i);
      return false;
    }
    return true;
  }

  void append_postfix_mark() {                           // x++: (x, 0)
    operand zero;
    make_int_constant_operand(0, zero);
    zero.has_fixed_type = true;
    append_arg_operand(zero, operands_);
  }

  bool is_unary() const { return !operands_.first->next; }
  bool has_class() const {
    return is_class_type(use_.left.type) || (use_.right && is_class_type(use_.right->type));
  }

  // Not even the assignment that every class has takes the value. Of objects of the class, or of one derived from it,
  // the language's own rule can say more.
  bool is_impossible_assignment() const {
    if (use_.op != tok_assign || !is_class_type(use_.left.type) || is_incomplete_type(use_.left.type)) return false;
    il_type* object = skip_typerefs(use_.left.type);
    if (skip_typerefs(use_.right->type) == object || base_class_of_type(use_.right->type, object)) return false;
    user_conversion_info found;
    il_type* parameter = reference_type(make_qualified_type(object, tq_const));
    return !find_conversion(*use_.right, parameter, co_initialization, found) && !found.refusal && !found.is_ambiguous;
  }

  // A class that declares its assignment has none by itself, and that one takes no volatile objects.
  bool needs_declared_assignment() const {
    if (use_.op != tok_assign || !is_class_type(use_.left.type)) return false;
    return skip_typerefs(use_.left.type)->symbol->class_supplement->has_own_copy_assignment ||
           (is_class_type(use_.right->type) && own_qualifiers(use_.right->type) & tq_volatile);
  }

  // The assignment that the object's class has by itself, and nothing in it does more.
  bool copies_bits(const il_routine& function) const {
    if (function.special_kind != sfk_operator || !function.is_compiler_generated) return false;
    const il_type* class_type = skip_typerefs(use_.left.type);
    return !function.is_defaulted && !function.is_deleted &&
           class_type == skip_typerefs(function.type)->routine_supplement->this_class &&
           !class_type->symbol->class_supplement->needs_copy_assignment;
  }

  // Long ago x++ called what ++x does.
  bool take_prefix_function() {
    const bool is_postfix = !use_.right && operands_.first->next;
    if (!is_postfix || !(opt.anachronisms || opt.microsoft_mode)) return false;
    free_arg_operand_list(operands_);
    append_arg_operand(use_.left, operands_);
    return true;
  }

  void add_members() {
    if (!is_class_type(use_.left.type)) return;
    is_incomplete_type(use_.left.type);                  // an instance of a template gets its members
    il_type* object = skip_typerefs(use_.left.type);
    const symbol_header* name = opname_symbol_header(kind_);
    // Each class has an assignment, so none is inherited.
    symbol* members = use_.op == tok_assign ? own_class_member(object, name)
                                            : find_class_member(object, name, lookup_state(0));
    if (!members) return;
    if (members->is_ambiguous) return void(ambiguous_member_ = members);
    arg_operand_list behind_object = operands_;          // the same records, without the first one
    behind_object.first = operands_.first->next;
    if (!behind_object.first) behind_object = {};
    add_candidate_functions(members, {use_.left.type, behind_object}, candidates_);
  }

  // Their matches begin with the object, which these have none of. Some operators are members alone.
  void add_functions() {
    if (use_.op == tok_assign || use_.op == tok_lbracket || use_.op == tok_arrow) return;
    const size_t members = candidates_.size();
    const symbol_header* name = opname_symbol_header(kind_);
    std::vector<symbol*> associated;
    add_associated_functions(name, operands_, associated);
    add_functions_named(visible_operator(name), {nullptr, operands_, &associated}, use_.at, candidates_);
    if (!has_class())
      candidates_.erase(std::remove_if(candidates_.begin(), candidates_.end(),
                                       [&](const candidate_function& c) { return !takes_enumeration(c); }),
                        candidates_.end());
    for (size_t i = members; i < candidates_.size(); ++i)
      candidates_[i].matches.erase(candidates_[i].matches.begin());
  }

  // Where no operand is an object, a function must ask for the enumeration itself: what only converts to its
  // parameters, as in "red + 1", is left to the language.
  bool takes_enumeration(const candidate_function& candidate) const {
    const il_param_type* param = skip_typerefs(candidate.function->routine->type)->routine_supplement->param_types;
    for (const arg_operand* entry = operands_.first; entry && param; entry = entry->next, param = param->next) {
      const il_type* type = is_reference_type(param->type) ? skip_typerefs(param->type)->pointed_type : param->type;
      if (is_enum_type(entry->operand.type) && skip_typerefs(type) == skip_typerefs(entry->operand.type)) return true;
    }
    return false;
  }

  void add_builtin_operators() {
    if (has_class() || !candidates_.empty()) add_builtin_operator_candidates(kind_, use_.left, use_.right, candidates_);
  }

  void call(symbol* function) {
    arg_operand_list arguments = operands_;
    operands_ = {};
    source_position end = (use_.right ? *use_.right : use_.left).end_position;
    if (function->kind == sk_member_function) {
      operand object = arguments.first->operand;
      drop_first(arguments);
      call_member_function(object, function, arguments, end);
      use_.left = object;
    } else {
      source_range range{use_.at, use_.at};
      make_routine_operand(function, range, reference_symbol_in_expr(function, use_.at), use_.left);
      use_.left.is_exact_name = true;                 // it's this one, whatever else the arguments find
      build_call(use_.left, arguments, end);
    }
  }

  static void drop_first(arg_operand_list& list) {
    arg_operand_list first{list.first, list.first};
    list.first = list.first->next;
    if (!list.first) list.last = nullptr;
    first.first->next = nullptr;
    free_arg_operand_list(first);
  }

  // Two bases have the operator.
  void report_inherited() {
    if (diag_in_expr_enabled(sev_error, msg_ambiguous_operator)) report();
    convert_operand_to_error(use_.left);
  }

  void report() {
    const bool is_missing = candidates_.empty() && !ambiguous_member_;
    const char* name = opname_symbol_header(kind_)->name + strlen("operator");
    diag_first_line(sev_error, is_missing ? msg_no_matching_operator : msg_ambiguous_operator, use_.at, name);
    if (ambiguous_member_) diag_supplement(msg_ambiguous_by_inheritance_item, ambiguous_member_);
    list_candidate_functions(candidates_);
    std::string types = is_unary() ? std::string(name) + " " : "";
    types += type_to_diagnostic_string(use_.left.type);
    if (use_.right) {
      types += kind_ == operator_kind_of_text("[]") ? std::string(" [ ") : std::string(" ") + name + " ";
      types += type_to_diagnostic_string(use_.right->type);
      if (kind_ == operator_kind_of_text("[]")) types += " ]";
    } else if (!is_unary()) {
      types += std::string(" ") + name;                    // a++
    }
    diag_supplement(msg_operand_types_are, types.c_str());
    end_diagnostic();
  }

  const operator_use& use_;
  uint8_t kind_;
  arg_operand_list operands_{};
  std::vector<candidate_function> candidates_;
  const symbol* ambiguous_member_ = nullptr;
};

} // namespace

static bool call_one_operator_function(const operator_use& use, bool is_postfix) {
  if (is_beyond_judgement(use.left) || (use.right && is_beyond_judgement(*use.right)))
    return convert_operand_to_error(use.left), true;
  if (!operand_is_overload_candidate(use.left) && !(use.right && operand_is_overload_candidate(*use.right)))
    return false;
  if (in_constant_context() || use.left.kind == ok_error || (use.right && use.right->kind == ok_error)) return false;
  const uint8_t kind = operator_kind_of_text(use.op == tok_lbracket ? "[]" : token_kind_names[use.op]);
  return kind && operator_call(use, kind, is_postfix).resolve();
}

bool call_operator_function(const operator_use& use, bool is_postfix) {
  const il_type* first = skip_typerefs(use.left.type);
  if (!call_one_operator_function(use, is_postfix)) return false;
  // a->b asks what operator-> gives for its own.
  constexpr size_t kMostInChain = 1000;
  std::vector<const il_type*> asked{first};
  while (use.op == tok_arrow && use.left.kind != ok_error && is_class_type(use.left.type)) {
    const il_type* next = skip_typerefs(use.left.type);
    if (std::find(asked.begin(), asked.end(), next) != asked.end() || asked.size() == kMostInChain) {
      error_on_operand(msg_operator_arrow_loop, use.left, first);
    } else {
      asked.push_back(next);
      if (!call_one_operator_function(use, is_postfix)) break;
    }
  }
  return true;
}

} // namespace fe
