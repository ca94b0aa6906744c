/*
 * Chooses the one typed instance that a call of a generic OpenCL builtin means, and puts it in
 * place of the callee. is_generic_builtin_call has to say yes first; then
 * resolve_opencl_generic_builtin builds a generic_call, which narrows the list of instances by
 * argument count, by the argument that decides for the family and by the remaining arguments in
 * turn. Arguments are converted in place, so the caller's list changes even when no instance is
 * found. The check of shufflevector arguments stands apart and chooses nothing.
 */
#include "frontend/overloading/generic_call.h"

#include <algorithm>
#include <vector>

#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/message_text.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/make_type.h"
#include "frontend/opencl/builtin.h"
#include "frontend/opencl/opencl_type.h"
#include "frontend/operands/check.h"
#include "frontend/operands/conversion.h"
#include "frontend/operands/conversion_test.h"
#include "frontend/operands/expr_stack.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

enum class scalar_becomes : uint8_t { nothing, a_float, a_uint, a_ulong };   // what fits the family by itself

struct family {
  uint16_t first_kind, last_kind;
  int8_t decisive;                     // the argument that decides; -1: the last one
  scalar_becomes scalar;               // when the decisive argument is another number
  message_id misfit;                   // of the decisive argument
};

// The first row that contains a kind wins, so the single kinds must stay above the range that
// encloses them: 462 takes its own row, while 461 and 464 fall through to 460-468.
const family kFamilies[] = {
    {450, 451, 0, scalar_becomes::nothing, msg_opencl_builtin_convert_bad_type},
    {452, 459, 0, scalar_becomes::a_float, msg_opencl_builtin_floatonly},
    {462, 462, 0, scalar_becomes::a_uint, msg_opencl_builtin_uintonly},
    {463, 463, 0, scalar_becomes::nothing, msg_opencl_builtin_signedonly},
    {466, 466, 0, scalar_becomes::nothing, msg_opencl_builtin_suintsmaller},
    {467, 467, 0, scalar_becomes::nothing, msg_opencl_builtin_suintonly},
    {469, 469, 0, scalar_becomes::nothing, msg_opencl_builtin_suintonly},
    {460, 468, 0, scalar_becomes::nothing, msg_opencl_builtin_sulongsmaller},
    {470, 471, -1, scalar_becomes::a_float, msg_opencl_builtin_floatonly},
    {472, 477, 0, scalar_becomes::nothing, msg_opencl_builtin_bad_arg},
    {478, 479, 0, scalar_becomes::a_uint, msg_opencl_builtin_uintonly},
    {480, 480, 0, scalar_becomes::a_ulong, msg_opencl_builtin_uintonly},
    {481, 487, 0, scalar_becomes::nothing, msg_opencl_builtin_atomic_bad_type},
    {488, 490, 0, scalar_becomes::nothing, msg_opencl_builtin_image_expectimage},
    {491, 492, 0, scalar_becomes::nothing, msg_opencl_builtin_expect_global_local},
    {493, 493, 0, scalar_becomes::nothing, msg_opencl_builtin_expect_constglobal},
    {494, 494, 1, scalar_becomes::nothing, msg_opencl_builtin_ldst_bad_type},
    {495, 495, 1, scalar_becomes::nothing, msg_opencl_builtin_halfldst_bad_type},
    {496, 496, 2, scalar_becomes::nothing, msg_opencl_builtin_ldst_bad_type},
    {497, 497, 2, scalar_becomes::nothing, msg_opencl_builtin_halfldst_bad_type},
};

const family& family_of(uint16_t kind) {
  for (const family& f : kFamilies)
    if (kind >= f.first_kind && kind <= f.last_kind) return f;
  // A kind outside all rows, such as 498, is treated like the first row: argument 0 decides and no
  // scalar is converted.
  return kFamilies[0];
}

// Gives null once the index is past the last parameter; param_count relies on that to find the
// end.
il_param_type* param_at(const symbol* function, size_t index) {
  il_param_type* param = skip_typerefs(function->routine->type)->routine_supplement->param_types;
  for (; param && index; --index) param = param->next;
  return param;
}

size_t param_count(const symbol* function) {
  size_t count = 0;
  while (param_at(function, count)) ++count;
  return count;
}

// Between two pointers, a conversion that only changes qualifiers still counts as exact. Any other
// pair must have compatible types, with qualifiers ignored.
bool fits_exactly(const operand& argument, il_type* param) {
  il_type *source = skip_unqualified_typerefs(argument.type), *target = skip_unqualified_typerefs(param);
  bool adjusted;
  if (is_pointer_type(source) && is_pointer_type(target)) return qualification_conversion_possible(source, target, adjusted);
  return f_types_are_compatible(source, target, cf_ignore_qualifiers);
}

bool is_as_wide(const operand& argument, il_type* param) { return width_of(argument.type) == width_of(param); }

// Looser than fits_exactly: whatever could initialize the parameter will do, except a conversion
// that is merely tolerated.
bool fits(const operand& argument, il_type* param) {
  user_conversion_info found;
  return find_conversion(argument, param, co_initialization, found) && !found.standard.is_tolerated;
}

class generic_call {
 public:
  // arguments_ points into the caller's list, which must outlive this object. The callee must name
  // a routine, since routine_ is dereferenced at once.
  generic_call(operand& callee, arg_operand_list& arguments, const source_position& end)
      : routine_(routine_of_operand(callee)), kind_(routine_->builtin_function_kind), end_(end) {
    for (arg_operand* a = arguments; a; a = a->next) arguments_.push_back(&a->operand);
  }

  // The function that is meant, or null.
  symbol* resolve() {
    // Values are converted before any type is compared. An argument already in error ends the
    // search without another message.
    for (operand* argument : arguments_) {
      convert_operand_value(*argument);
      if (argument->kind == ok_error) return nullptr;
    }
    candidates_ = opencl_builtins.generic_instances[routine_->symbol->header];
    // From here on each candidate has as many parameters as there are arguments, so param_at in
    // keep and report finds one for every argument.
    if (!check_count()) return nullptr;
    if (kind_ == bfk_shuffle || kind_ == bfk_shuffle2) {    // the mask tells how wide the result is
      const size_t mask = arguments_.size() - 1;
      // Only the first argument and the mask are tested here: of three arguments, 0 and 2. The one
      // between is left to the last loop.
      for (const size_t i : {size_t(0), mask})
        if (!is_vector_type(arguments_[i]->type)) return report(msg_opencl_builtin_bad_arg, i);
      // The result is ignored on purpose: if no candidate has the mask's width, the list stays
      // whole and the later tests decide.
      keep(mask, is_as_wide);
    }
    const family& rules = family_of(kind_);
    const size_t decisive = rules.decisive < 0 ? arguments_.size() - 1 : size_t(rules.decisive);
    if (trace.debug_level >= 4)
      fprintf(diag.debug_output_file, "func_arg_number = %zu, arg_type = %s\n", decisive,
              type_to_diagnostic_string(arguments_[decisive]->type).c_str());
    // An exact match is tried first, so a number is converted only when no instance takes it as it
    // is. For kind 452, an int that no candidate takes becomes a float, and the same list is
    // searched again.
    if (!keep(decisive, fits_exactly) && !(widen(*arguments_[decisive], rules.scalar) && keep(decisive, fits_exactly)))
      return report(misfit_of(rules, decisive), decisive);
    // Each argument narrows the list for those after it, so earlier arguments weigh more. Exact
    // matches again come before conversions: one candidate that fits exactly removes those that
    // would need a conversion.
    for (size_t i = 0; i < arguments_.size(); ++i)
      if (i != decisive && !keep(i, fits_exactly) && !(converts(i) && keep(i, fits))) return report(misfit_beside(i), i);
    // The list cannot be empty here, as keep never leaves it so. If several candidates remain, the
    // first in table order is taken and no ambiguity is reported.
    return candidates_[0];
  }

 private:
  template <class Test>
  bool keep(size_t index, Test test) {         // the candidates that pass; none: all stay
    std::vector<symbol*> kept;
    for (symbol* c : candidates_)
      if (test(*arguments_[index], param_at(c, index)->type)) kept.push_back(c);
    // Leaving the list alone on failure lets the caller try a looser test on it, and gives report
    // a candidate whose parameter type it can show.
    if (kept.empty()) return false;
    candidates_ = std::move(kept);
    return true;
  }

  bool check_count() {
    size_t most = 0;
    std::vector<symbol*> kept;
    for (symbol* c : candidates_) {
      const size_t count = param_count(c);
      most = std::max(most, count);
      if (count == arguments_.size()) kept.push_back(c);
    }
    candidates_ = std::move(kept);
    if (!candidates_.empty()) return true;
    // Too many arguments are reported at the first surplus one: if the longest candidate takes 2
    // and the call has 4, that is arguments_[2]. Otherwise the end of the call is marked, also
    // when the count falls between two candidates.
    error_in_expr_at(msg_opencl_builtin_bad_num_arg, arguments_.size() > most ? arguments_[most]->start_position : end_);
    return false;
  }

  // True means that the argument has been changed and is worth another search. A type that is not
  // arithmetic is left untouched.
  static bool widen(operand& argument, scalar_becomes what) {
    if (what == scalar_becomes::nothing || !is_arithmetic_type(argument.type)) return false;
    // The last branch takes whatever is not named before it, so a new scalar_becomes value needs
    // its own branch here.
    convert_operand_to_type(argument, what == scalar_becomes::a_float  ? float_type(fk_float)
                                      : what == scalar_becomes::a_uint ? integer_type(ik_unsigned_int)
                                                                       : integer_type(ik_unsigned_long));
    return true;
  }

  message_id misfit_of(const family& rules, size_t index) const {
    const uint8_t counter = opencl_counter_type_kind(arguments_[index]->type);
    // For kinds 481 to 487 a counter type gets a message of its own; a counter kind other than 1
    // is reported as the 64-bit one.
    if (rules.first_kind == 481 && counter)
      return counter == 1 ? msg_opencl_builtin_atomic_counter32 : msg_opencl_builtin_atomic_counter64;
    return rules.misfit;
  }

  // Reads of images only take whole numbers for samplers.
  bool converts(size_t index) const {
    const operand& argument = *arguments_[index];
    // For kind 488 only an integer constant at index 1 may be converted; an argument elsewhere
    // must match exactly or is reported. For other kinds every argument may convert.
    return kind_ != 488 || (index == 1 && argument.kind == ok_constant && is_integral_type(argument.type));
  }

  message_id misfit_beside(size_t index) const {
    switch (kind_) {
      case 472: return index == 2 ? msg_opencl_builtin_select_badcond : msg_opencl_builtin_bad_type;
      // The last argument is tested first, so in a call with two arguments index 1 is reported as
      // the coordinate, and with three as the sampler.
      case 488: return index + 1 == arguments_.size() ? msg_opencl_builtin_image_coord : msg_opencl_builtin_image_expectsampler;
      case 491: case 492: {
        if (index != 1) return msg_opencl_builtin_bad_type;
        // Argument 0 decided and has already matched, so its address space tells which spaces the
        // other pointer may have.
        const bool to_global = pointee_address_space(arguments_[0]->type) == as_global;
        return to_global ? msg_opencl_builtin_expect_constlocal_withpointee : msg_opencl_builtin_expect_constglobal_withpointee;
      }
      default: return msg_opencl_builtin_bad_type;
    }
  }

  // Always null, so that resolve can return it directly. The inserts depend on the message: a bad
  // type shows the parameter of the first candidate left beside the argument's type, and index 1
  // of kinds 491 and 492 shows what argument 0 points to.
  symbol* report(message_id message, size_t index) {
    const operand& argument = *arguments_[index];
    if (message == msg_opencl_builtin_bad_type)
      error_in_expr_at(message, argument.start_position, param_at(candidates_[0], index)->type, argument.type);
    else if (index == 1 && (kind_ == 491 || kind_ == 492))
      error_in_expr_at(message, argument.start_position, rvalue_type_of(skip_typerefs(arguments_[0]->type)->pointed_type));
    else
      error_in_expr_at(message, argument.start_position);
    return nullptr;
  }

  // Must stay declared before kind_: members are initialized in this order, and kind_ is read
  // through routine_.
  const il_routine* routine_;
  uint16_t kind_;
  source_position end_;
  std::vector<operand*> arguments_;
  std::vector<symbol*> candidates_;
};

} // namespace

bool is_generic_builtin_call(const operand& callee) {
  // An operand in error is turned away before its routine is asked for.
  if (opt.overload_builtin_mode || callee.kind == ok_error) return false;
  const il_routine* routine = routine_of_operand(callee);
  // The lookup in generic_instances matters to resolve, which uses the same header as its key.
  return routine && is_builtin_routine(routine) && skip_typerefs(routine->type)->routine_supplement->has_ellipsis &&
         opencl_builtins.generic_instances.count(routine->symbol->header);
}

bool check_shufflevector_arguments(const symbol* overloads, const arg_operand_list& arguments,
                                   const source_position& end) {
  const symbol* first = overloads->overloads;
  // True also means that there is nothing to check, because the name is another function.
  if (!first || first->kind != sk_routine || first->routine->builtin_function_kind != bfk_shufflevector) return true;
  auto fail = [](message_id message, const source_position& at) { return error_in_expr_at(message, at), false; };
  uint32_t index = 0, width = 0;
  il_type* element = nullptr;
  for (const arg_operand* a = arguments; a; a = a->next, ++index) {
    const operand& argument = a->operand;
    if (argument.kind == ok_error) return false;
    // There must be as many indices as the vector has elements: with width 4, arguments 2 to 5 are
    // indices and argument 6 is one too many.
    if (index >= 2 && index == width + 2) return fail(msg_zor_builtin_shufflevector_bad_num_arg, argument.start_position);
    il_constant number{};
    // With width 4, -1 to 7 pass. The cast makes any other negative number huge, so the one
    // comparison rejects it too.
    bool fits = operand_constant_value(argument, number) && number.kind == ck_integer &&
                (number.integer_value == -1 || uint64_t(number.integer_value) < 2 * width);        // -1: any value
    if (index < 2) {
      il_type* type = skip_typerefs(argument.type);
      // For the two vectors this replaces the test for a constant. The first sets width and
      // element, and the second must agree with both.
      fits = type->kind == tk_vector &&
             (!index || (type->element_count == width && f_types_are_compatible(type->element_type, element)));
      if (fits) width = type->element_count, element = type->element_type;
    }
    if (!fits) return fail(msg_zor_builtin_shufflevector_bad_type, argument.start_position);
  }
  // After the loop index is the number of arguments, so width 4 needs 6. Too few are reported at
  // the end of the call, as no argument marks the place.
  return index >= 2 && index == width + 2 ? true : fail(msg_zor_builtin_shufflevector_bad_num_arg, end);
}

bool resolve_opencl_generic_builtin(operand& callee, arg_operand_list& arguments, const source_position& end) {
  symbol* instance = generic_call(callee, arguments, end).resolve();
  // The callee becomes an error operand, so code that looks at it later can tell that the call has
  // failed.
  if (!instance) return convert_operand_to_error(callee), false;
  // The range is copied first, because make_routine_operand writes its result over the callee.
  source_range range{callee.start_position, callee.end_position};
  make_routine_operand(instance, range, reference_symbol_in_expr(instance, range.start), callee);
  return true;
}

} // namespace fe
