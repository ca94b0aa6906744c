// new and delete:
//
//     new T(1)           operator new(sizeof(T)), and the object that is made there
//     new (p) T          in memory that is there already: operator new(sizeof(T), p)
//     new T[n], delete[] p
#include "frontend/classes/allocation_function.h"
#include "frontend/classes/object.h"
#include "frontend/declarations/auto_type.h"
#include "frontend/declarations/decl_checks.h"
#include "frontend/declarations/declaration.h"
#include "frontend/declarations/initializer.h"
#include "frontend/declarations/type_name.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/expressions/extension.h"
#include "frontend/expressions/full_expression.h"
#include "frontend/expressions/scan_helpers.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/names/access.h"
#include "frontend/operands/build.h"
#include "frontend/operands/conversion.h"
#include "frontend/overloading/builtin_operator.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/symbols/reference.h"
#include "frontend/templates/pack.h"
#include "frontend/types/int_value.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/target.h"
#include "frontend/types/type_size.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// --- new ---

// new-bounds: ('[' new-bound ']' ('[' constant-expression ']')*)?
// "[n][3]" behind the type. `count`: of the outermost elements, computed when the program runs.
il_type* scan_new_bounds(il_type* type, operand& count) {
  std::vector<uint64_t> bounds;
  for (bool is_first = true; lex.curr_token == tok_lbracket; is_first = false) {
    open_bracket bracket(tok_rbracket);
    if (is_first) {
      scan_new_bound(count);
    } else {
      il_constant bound{};
      const source_position at = lex.curr_token_position;
      scan_integral_constant_expression(bound);
      const bool is_negative = bound.kind == ck_integer && compare_integer_constant_to_int64(&bound, 0) < 0;
      if (is_negative) error_in_expr_at(msg_negative_new_array_size, at);
      bounds.push_back(bound.kind == ck_integer && !is_negative ? uint64_t(bound.integer_value) : 1);
    }
    bracket.close(msg_exp_rbracket);
  }
  for (; !bounds.empty(); bounds.pop_back()) {
    type = make_array_type(type, bounds.back());
    if (bounds.back()) continue;
    type->bound_was_written = true;
    set_type_size(type);
  }
  return type;
}

// "(p)" in front of the type, unless the type itself stands in parentheses.
bool placement_follows() {
  if (lex.curr_token != tok_lparen) return false;
  token_cache parenthesis{};
  cache_curr_token(parenthesis);
  get_token();
  const bool is_type = token_starts_declaration(dp_operand);
  rescan_cached_tokens(parenthesis);
  return !is_type;
}

bool is_too_large(const il_type* type, const operand& count) {
  const uint64_t each = skip_typerefs(type)->size;
  if (count.kind != ok_constant || !each) return false;
  const uint64_t most = std::min<uint64_t>(target.largest_object / each, INT64_MAX);
  return compare_integer_constant_to_int64(&count.constant, int64_t(most)) > 0;
}

void make_size_operand(il_type* type, const operand& count, operand& size) {
  il_constant bytes{};
  uint64_t each = skip_typerefs(type)->size;
  if (!each && count.kind != ok_error) each = innermost_element_count(type);   // of nothing, but the size tells how many
  set_integer_constant(&bytes, int64_t(each), target.size_t_int_kind);
  make_operand_from_constant(&bytes, size);
  if (count.kind == ok_error) return;
  operand n = count, one = size;
  make_folded_binary_operand(eok_multiply, n, one, integer_type(target.size_t_int_kind), count.start_position, size);
}

// new auto(1): one value gives the type.
il_type* type_of_initializer(il_type* type, arg_operand_list& arguments, const source_position& at) {
  il_type* deduced = nullptr;
  if (arguments.first && !arguments.first->next) return deduce_auto_type(type, arguments.first->operand, deduced);
  error_in_expr_at(msg_auto_type_requires_initializer, at);
  return error_type();
}

// written-initializer: compound-literal | call-arguments
source_position scan_written_initializer(il_type* type, arg_operand_list& arguments) {
  const bool may_have_members =
      is_beyond_judgement(type) ||
      (is_class_type(type) && !skip_typerefs(type)->symbol->class_supplement->is_no_aggregate);
  const bool has_members = lex.curr_token == tok_lbrace && next_token() != tok_rbrace && may_have_members;
  if (!has_members) return scan_call_arguments(arguments);
  operand object;
  scan_compound_literal(rvalue_type_of(type), lex.curr_token_position, object);
  append_arg_operand(object, arguments);
  return error_position;
}

// new-initializer: written-initializer?
il_dynamic_init* scan_new_initializer(il_type*& type, bool is_array, const source_range& range) {
  const bool is_written = lex.curr_token == tok_lparen || (lex.curr_token == tok_lbrace && opt.cplusplus11_mode);
  if (!is_written && !contains_auto(type) && !constructed_class(type))
    return check_for_missing_initializer(range.start, type), nullptr;
  arg_operand_list arguments{};
  source_range all = range;
  if (is_written && !is_array && !contains_auto(type) && !constructed_class(type)) expand_pack_to_one();
  if (is_written) all.end = scan_written_initializer(type, arguments);
  if (contains_auto(type)) type = type_of_initializer(type, arguments, range.start);
  il_dynamic_init* init = nullptr;
  if (is_error_type(type)) {             // perhaps a class
    drop_arg_operand_list(arguments);
  } else if (is_array && arguments.first) {
    error_in_expr_at(msg_new_initializer_on_array, arguments.first->operand.start_position);
    drop_arg_operand_list(arguments);
  } else if (constructed_class(type)) {
    const bool is_empty = is_written && !arguments;
    if (!is_written) check_for_missing_initializer(range.start, type);
    init = construct_object(type, arguments, all, is_array ? or_whole : or_allocated);
    if (init && is_empty) begin_with_zeros(init);
  } else if (!arguments) {
    check_zero_value(range.start, type);
    init = alloc_dynamic_init(dik_zero);
  } else {
    operand value = arguments.first->operand;
    if (arguments.first->next) error_in_expr_at(msg_exp_rparen, arguments.first->next->operand.start_position);
    free_arg_operand_list(arguments);
    if (prep_initializer_operand(value, type, msg_bad_initializer_type, co_direct)) init = take_temporary(value);
  }
  if (init) leave_end_to_whole(init);                    // "delete" ends it
  return init;
}

// What gives the memory back when the object's constructor fails. Null: nobody, as for places that the program has
// chosen. `may_fail`: else it only has to be there for the program to use.
il_dynamic_init* choose_cleanup(allocation_kind kind, il_type* type, bool is_global, const il_routine* allocates,
                                bool may_fail, const source_position& at) {
  const il_routine_type_supplement& taken = *skip_typerefs(allocates->type)->routine_supplement;
  const bool is_placement = taken.param_types->next || taken.has_ellipsis;
  symbol* set = allocation_functions(kind == alk_new ? alk_delete : alk_delete_array, type, is_global);
  bool is_ambiguous = false;
  symbol* chosen = is_placement ? corresponding_deallocation_function(allocates, set)
                                : usual_deallocation_function(set, as_none, is_ambiguous);
  if (is_ambiguous) error_in_expr_at(msg_ambiguous_name, at, set);
  if (chosen && chosen->is_class_member) check_function_access(set, chosen, nullptr, at);
  if (!may_fail) return nullptr;
  if (!chosen && is_placement && constructed_class(type))
    warning_in_expr_at(msg_no_matching_delete, at, allocates->symbol, kind == alk_new ? "" : "[]");
  if (!chosen || takes_given_place(allocates)) return nullptr;
  record_symbol_reference(su_reference, chosen, at, true);
  il_dynamic_init* cleanup = alloc_dynamic_init(dik_none);
  cleanup->destructor = chosen->routine;
  cleanup->destroys_on_exception_only = true;
  return cleanup;
}

il_routine* choose_function(symbol* set, arg_operand_list& arguments, const source_position& at,
                            overload_messages messages) {
  symbol* chosen = select_overloaded_function(set, {nullptr, arguments}, at, messages);
  if (!chosen) return drop_arg_operand_list(arguments), nullptr;
  if (chosen->is_class_member) check_function_access(set, chosen, nullptr, at);
  record_symbol_reference(su_reference, chosen, at, true);
  convert_arguments(arguments, chosen->routine->type, chosen->routine, at);
  return chosen->routine;
}

bool takes(symbol* set, const arg_operand_list& arguments) {
  std::vector<candidate_function> fitting;
  add_candidate_functions(set, {nullptr, arguments}, fitting);
  return !fitting.empty();
}

bool refuse_in_constant(const source_position& at) {
  if (!in_constant_context()) return false;
  error_in_expr_at(msg_bad_constant_operator, at);
  return true;
}

// For the destructor, or for an operator delete[] that is told the size.
bool keeps_count(il_type* type, bool is_global) {
  if (destructor_of(type)) return true;
  if (is_global || !is_class_type(innermost_array_element_type(type)) ||
      !(opt.opencl_level || opt.array_new_and_delete))
    return false;
  bool is_ambiguous;
  symbol* frees =
      usual_deallocation_function(allocation_functions(alk_delete_array, type, false), as_none, is_ambiguous);
  return frees && skip_typerefs(frees->routine->type)->routine_supplement->param_types->next;
}

void finish(il_expr_node* node, const source_range& range, operand& op) {
  make_operand_from_expr(node, op);
  mark_runtime_value(op);
  set_operand_positions(op, range.start, range.end, &range.start);
}

} // namespace

// new-bound: expression
void scan_new_bound(operand& count) {
  scan_expr(count);
  convert_object_to_builtin(count, 'D');
  convert_operand_value(count);
  if (!require_integral_operand(count)) return;
  if (count.kind == ok_constant && compare_integer_constant_to_int64(&count.constant, 0) < 0)
    error_on_operand(msg_negative_new_array_size, count);
  else convert_operand_to_type(count, integer_type(target.size_t_int_kind));
}

// new-placement: call-arguments?
// The first argument is the size, which shows later.
static void scan_new_placement(arg_operand_list& arguments) {
  operand size;
  init_error_operand(size);
  append_arg_operand(size, arguments);
  if (placement_follows()) {
    arg_operand_list places{};
    scan_call_arguments(places);
    if (!places) error_in_expr_at(msg_exp_primary_expr, error_position);
    arguments.first->next = places.first;
    if (places.last) arguments.last = places.last;
  }
}

struct new_object {
  il_type* type;                       // of an array, its element
  bool is_array;
  operand count;                       // of elements; an error's: none is written
};

// new-type: ('(' type-name ')' | conversion-type-name) new-bounds
static new_object scan_new_type(const source_position& at) {
  new_object object{};
  il_type*& type = object.type;
  operand& count = object.count;
  init_error_operand(count);
  if (lex.curr_token == tok_lparen) {
    open_bracket bracket(tok_rparen);
    type = type_name(&count);
    if (count.kind != ok_error && is_array_type(type)) type = skip_typerefs(type)->element_type;
    bracket.close(msg_exp_rparen);
  } else {
    type = conversion_type_name(true);
  }
  object.is_array = count.kind != ok_error || lex.curr_token == tok_lbracket;
  if (is_reference_type(type)) {
    error_in_expr_at(msg_default_init_of_reference, at);
    type = error_type();
  }
  if (refuse_abstract_class(msg_abstract_class_object_not_allowed, type, at)) type = error_type();
  type = scan_new_bounds(type, count);
  if (!object.is_array && is_array_type(type) && !is_incomplete_type(type)) {   // new T, and T is int[3]
    object.is_array = true;
    make_int_constant_operand(int64_t(skip_typerefs(type)->array_bound), count);
    convert_operand_to_type(count, integer_type(target.size_t_int_kind));
    type = skip_typerefs(type)->element_type;
  }
  return object;
}

// The functions that can give memory for a type. Null: there are none, or no object can be made; it's reported.
static symbol* functions_for_new(allocation_kind kind, il_type* type, bool is_global, const source_position& at) {
  symbol* set = is_error_type(type) ? nullptr : allocation_functions(kind, type, is_global);
  if (!set && !is_error_type(type)) error_in_expr_at(msg_no_array_new_delete_operator, at);
  if (set && set->is_ambiguous) {  // several bases have one
    error_in_expr_at(msg_ambiguous_name, at, set);
    set = nullptr;
  }
  if ((is_incomplete_type(type) || is_function_type(innermost_array_element_type(type))) && !is_error_type(type)) {
    error_in_expr_at(msg_incomplete_type_not_allowed, at, type);
    set = nullptr;
  }
  return set;
}

// new-operator: '::'? 'new' new-placement new-type new-initializer
void scan_new_operator(operand& op, uint32_t) {
  source_range range{lex.curr_token_position, lex.curr_token_end_position};
  const bool is_global = match_token(tok_colon_colon);
  get_token();
  arg_operand_list arguments{};
  scan_new_placement(arguments);
  auto [type, is_array, count] = scan_new_type(range.start);
  if (const arg_operand* place = arguments.first->next; place && place->operand.kind != ok_error)
    if (address_space_code space = pointee_address_space(place->operand.type))
      type = make_qualified_type(type, address_space_qualifier(space));
  read_for_value value;
  il_dynamic_init* init = scan_new_initializer(type, is_array, range);
  range.end = error_position;
  const allocation_kind kind = is_array && (opt.opencl_level || opt.array_new_and_delete) ? alk_new_array : alk_new;
  symbol* set = functions_for_new(kind, type, is_global, range.start);
  if (set && is_too_large(type, count)) {
    error_on_operand(msg_array_size_too_large, count);
    set = nullptr;
  }
  if (set) make_size_operand(type, count, arguments.first->operand);
  if (set && kind == alk_new_array && opt.microsoft_mode && opt.microsoft_version >= 1300 && !takes(set, arguments))
    set = allocation_functions(alk_new, type, is_global);
  il_routine* routine =
      set && !refuse_in_constant(range.start)
          ? choose_function(set, arguments, range.start, {msg_no_matching_overload, msg_ambiguous_function_call})
          : nullptr;
  if (!routine) {
    init_error_operand(op);
    return set_operand_positions(op, range.start, range.end);
  }
  il_expr_node* node = alloc_expr_node(enk_new_delete);
  node->type = make_pointer_type(type);
  node->new_delete->type = is_array ? make_array_type(type, 0) : type;
  node->new_delete->has_count = is_array && keeps_count(type, is_global);
  node->new_delete->routine = routine;
  node->new_delete->args = make_node_list_from_arg_operands(arguments);
  node->new_delete->dynamic_init = init;
  if (opt.strict_mode && infix_precedence(lex.curr_token) == prec_postfix)
    diag_here(diag.strict_mode_severity, msg_operator_needs_parentheses);
  const bool may_fail = opt.exceptions && init;
  if (may_fail || is_class_type(type))
    node->new_delete->cleanup_init = choose_cleanup(kind, type, is_global, routine, may_fail, range.start);
  const il_routine* destructor = is_array && may_fail ? destructor_of(type) : nullptr;
  if (destructor && !destructor->is_deleted) check_destructor(type, range.start);
  free_arg_operand_list(arguments);
  finish(node, range, op);
}

// delete-operator: '::'? 'delete' ('[' expression? ']')? unary-expression
void scan_delete_operator(operand& op, uint32_t) {
  const source_position start = lex.curr_token_position;
  const bool is_global = match_token(tok_colon_colon);
  get_token();
  bool is_array = lex.curr_token == tok_lbracket;
  if (is_array) {
    open_bracket bracket(tok_rbracket);
    if (lex.curr_token != tok_rbracket) {                // the size, which long ago nobody kept
      diag_here(opt.microsoft_mode ? int(sev_warning) : diag.anachronism_severity, msg_delete_array_size);
      operand unused;
      scan_expr(unused);
    }
    bracket.close(msg_exp_rbracket);
  }
  scan_expr(op, prec_unary);
  const source_range range{start, op.end_position};
  convert_object_to_builtin(op, 'P');
  convert_operand_value(op);
  if (refuse_in_constant(start)) convert_operand_to_error(op);
  if (op.kind == ok_error || !require_pointer_operand(op, msg_expr_not_pointer)) return;
  il_type* type = skip_typerefs(op.type)->pointed_type;
  if (is_function_type(type)) return error_on_operand(msg_delete_of_function_pointer, op);
  if (is_array_type(type) && !is_array) {
    const message_id m =
        opt.strict_mode ? msg_nonstd_delete_treated_as_array_delete : msg_delete_treated_as_array_delete;
    diag_at(strict_or(sev_warning), m, start);
    is_array = true;
  }
  while (is_array_type(type)) {
    dereference_operand(op);
    convert_array_to_pointer(op, true);
    type = skip_typerefs(op.type)->pointed_type;
  }
  if (is_class_type(type) && is_incomplete_type(type)) warning_in_expr_at(msg_delete_of_incomplete_class, start);
  const allocation_kind kind =
      is_array && (opt.opencl_level || opt.array_new_and_delete) ? alk_delete_array : alk_delete;
  symbol* set = allocation_functions(kind, type, is_global);
  if (!set) return error_on_operand(msg_no_array_new_delete_operator, op);
  const address_space_code space = pointee_address_space(op.type);
  bool is_ambiguous;
  symbol* chosen = usual_deallocation_function(set, space == as_private ? as_none : space, is_ambiguous);
  // In Microsoft's dialect a class's function that only a failing `new` calls hides nothing. Once none of several did.
  constexpr uint32_t kFirstThatChooses = 1300;
  const bool gives_way = chosen ? opt.microsoft_version < kFirstThatChooses && chosen->is_class_member &&
                                      underlying_symbol(set)->kind == sk_overloaded_function
                                : !is_ambiguous;
  if (gives_way && opt.microsoft_mode && !is_global) {
    set = allocation_functions(kind, type, true);
    chosen = usual_deallocation_function(set, as_none, is_ambiguous);
  }
  if (!chosen) {
    if (is_ambiguous) error_in_expr_at(msg_ambiguous_name, start, set);
    else error_in_expr_at(msg_no_visible_delete, start);
    return convert_operand_to_error(op);
  }
  if (chosen->is_class_member) check_function_access(set, chosen, nullptr, start);
  record_symbol_reference(su_reference, chosen, start, true);
  il_routine* routine = chosen->routine;
  il_expr_node* pointer = make_node_from_operand(op);
  il_expr_node* node = alloc_expr_node(enk_new_delete);
  node->type = void_type();
  node->new_delete->is_new = false;
  node->new_delete->type = is_array ? make_array_type(type, 0) : type;
  node->new_delete->has_count = is_array && keeps_count(type, is_global);
  const bool is_freed_by_destructor =
      !is_array && !is_global && destructor_of(type) && destructor_of(type)->is_virtual;
  node->new_delete->routine = is_freed_by_destructor ? nullptr : routine;
  node->new_delete->args = pointer;
  check_destructor(type, start);
  if (il_routine* destructor = destructor_of(type)) {
    node->new_delete->dynamic_init = alloc_dynamic_init(dik_none);
    node->new_delete->dynamic_init->destructor = destructor;
  }
  finish(node, range, op);
}

} // namespace fe
