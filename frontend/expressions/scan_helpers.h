// What several scanners of expressions use.
#pragma once
#include <optional>

#include "frontend/declarations/initializer.h"
#include "frontend/expressions/build_operator.h"
#include "frontend/expressions/expression.h"
#include "frontend/operands/check.h"

namespace fe {

// A bracket that is being read: errors inside it are skipped up to its partner.
class open_bracket {
 public:
  // opening-bracket: '(' | '['
  explicit open_bracket(token_kind partner) : partner_(partner) { // at the opening one
    get_token();
    ++stop_count(partner_);
  }
  ~open_bracket() { if (is_open_) --stop_count(partner_); }
  open_bracket(const open_bracket&) = delete;

  // closing-bracket: ')' | ']'
  // Behind the content. Gives the partner's end.
  source_position close(message_id missing) {
    source_position end = lex.curr_token_end_position;
    --stop_count(partner_);
    is_open_ = false;
    required_token(partner_, missing);
    return end;
  }

 private:
  token_kind partner_;
  bool is_open_ = true;
};

bool may_change_enumeration(operand& op);  // by += or ++; false: C++ asks for an operator function

// An operand that is evaluated only sometimes, or never: then nothing is said of its value.
class conditional_evaluation {
 public:
  explicit conditional_evaluation(bool may_happen) {
    context_.value_used &= may_happen;
    context_.conditionally_evaluated = true;
  }
  ~conditional_evaluation() {
    context_.value_used = value_used_;
    context_.conditionally_evaluated = conditionally_evaluated_;
  }
  conditional_evaluation(const conditional_evaluation&) = delete;

 private:
  expr_stack_entry& context_ = *exprs.expr_stack_top;
  bool value_used_ = context_.value_used, conditionally_evaluated_ = context_.conditionally_evaluated;
};

// While the operand of a cast is read. In an integral constant expression, floating constants may stand there:
// (int)(2.5 * 4).
class cast_context {
 public:
  explicit cast_context(const il_type* type);
  void finish(operand& op) const;  // behind the operand

 private:
  std::optional<expr_context> context_;
};

// What "(T)x" means in C++ beside conversions: x as an object of another type, and the object around a base.
void cast_to_reference(operand& op, il_type* type, const source_position& type_position);
bool take_function_of_object(operand& op, il_type* type);        // (int (*)(A *))(a.*f); false: it's another cast
il_type* pointer_to_part(il_type* pointer, const il_type* from);         // (Base *)this: it lies where the object does
bool forgets_address_space(const il_type* from, const il_type* to);       // a cast between pointers: none leads back
bool cast_to_derived_class(operand& op, il_type* type);  // false: the pointers don't lead there

// Converts the arms of "?:" towards each other. What comes back is the type that they have now; null: C's rules are to
// find it. `is_object`: both are objects, and so is the result.
il_type* prepare_cplusplus_arms(operand& a, operand& b, const source_position& at, bool& is_object);

// A function, and not yet its address: in C++ it stays one in (a, f) and b ? f : g.
inline bool names_function(const operand& op) {
  return is_cplusplus() && op.state == os_function && op.kind == ok_expression && !op.object;
}

// 0 && x, 1 || x
inline bool decides(token_kind op, truth left) { return left == (op == tok_and_and ? truth::no : truth::yes); }

// The message for an operator that only the running program can apply, such as "*" or "->"; 0: it's allowed here.
inline message_id message_for_runtime_operator() {
  switch (exprs.expr_stack_top->expr_kind) {
    case ek_pp_expression: return msg_bad_preprocessing_operator;
    case ek_integral_constant: return msg_bad_integral_constant_operator;
    case ek_template_argument: return msg_bad_template_arg_operator;
    default: return {};
  }
}

void select_field(operand& op, il_field* field, bool through_pointer, bool is_of_value = false);
// The member that was found, of an object or (through_pointer) of what a pointer points to.
// `is_own_base`: the object is a part of `this`, whose protected members may be used.
void select_found_member(operand& op, symbol* named, bool through_pointer, const source_range& name, bool is_qualified,
                         bool is_own_base = false);
// S::~S() of the object, whose class is S or derives from it.
void select_destructor_of(operand& op, const il_type* class_type, bool through_pointer, const source_range& name);
// Of several functions with the name, one is meant now: the object, or the pointer to it, that it's called for. Null:
// an error, which is reported.
il_expr_node* object_for_function(il_expr_node* object, const symbol* named, const symbol* function,
                                  const source_position& at);

// True: it's refused here, and the operand is an error.
inline bool refuse_runtime_operator(const operator_use& use) {
  message_id m = message_for_runtime_operator();
  if (!m) return false;
  if (use.left.kind != ok_error) error_in_expr_at(m, use.at);
  convert_operand_to_error(use.left);
  return true;
}

// ".name" and "->name" at the operator, behind an object or a pointer that was read. `check` may refuse the field.
using field_check = message_id(const il_field* field);
void select_member(operand& op, bool through_pointer, field_check* check);
void subscript_operand(operand& op, operand& index, const source_position& at);

// Values made of several (union_value.cpp). A constant stays one, unless it becomes an object that has an address.
void make_initialized_operand(const scanned_initializer& value, il_type* type, bool is_object, operand& op);
void make_union_operand(operand& op, il_type* type, il_field* member); // of the member's value, converted already
bool convert_to_transparent_union(operand& op, il_type* type);        // false: `op` fits no member, or is such a union

// "S::x" behind "&": a pointer to member. False: it names none.
bool scan_address_of_member(operand& op);
void scan_postfix_operators(operand& op);                // those that follow a whole operand
bool is_this_object(const il_expr_node* object);         // *this, or a base of it

// "__builtin_constant_p(x)" and its like, at the name, which isn't declared. False: it's none of them.
bool scan_gnu_builtin(const symbol_header* name, operand& op);

} // namespace fe
