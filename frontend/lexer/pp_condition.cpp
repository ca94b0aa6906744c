// The value of an #if: an integer expression of 64 bits, signed or not. What can't be reached is read but
// says nothing: `defined X && X / 0`.
#include <cstring>

#include "frontend/base/settings.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/lexer/directive.h"
#include "frontend/lexer/literal.h"
#include "frontend/lexer/macro.h"
#include "frontend/nesting.h"
#include "frontend/opencl/extension.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/int_value.h"

namespace fe {
namespace {

// The 64 bits are kept in a signed field whatever the type, and is_unsigned says how to read them:
// 18446744073709551615 is held as -1 with is_unsigned set. Truth needs only the bits, so it
// ignores the flag.
struct pp_value {
  int64_t value;
  bool is_unsigned;
  explicit operator bool() const { return value != 0; }
};

// Carries nothing. It unwinds the whole descent to evaluate_pp_condition(), which then takes the
// condition as false.
struct syntax_error {};                // reported where it was found

// "?" and "," are left at 0 on purpose: binary() stops at them and leaves them to conditional()
// and comma().
int precedence(token_kind kind) {      // of binary operators; 0: none
  switch (kind) {
    case tok_star: case tok_slash: case tok_percent: return 10;
    case tok_plus: case tok_minus: return 9;
    case tok_shl: case tok_shr: return 8;
    case tok_lt: case tok_gt: case tok_le: case tok_ge: return 7;
    case tok_eq: case tok_ne: return 6;
    case tok_amp: return 5;
    case tok_caret: return 4;
    case tok_bar: return 3;
    case tok_and_and: return 2;
    case tok_or_or: return 1;
    default: return 0;
  }
}

// What only a running program can do: a.b, *p, i = 1
message_id refusal_of(token_kind kind) {
  // An empty message_id means no objection. unary() relies on that to leave ")" or ":" to its
  // callers. It asks precedence() first, so "*" and "&" get here only from refusal_of_operand(),
  // where they stand in front of an operand.
  switch (kind) {
    case tok_dot: case tok_arrow: case tok_lbracket: case tok_star: case tok_amp: case tok_and_and: case tok_colon_colon:
    case tok_dot_star: case tok_arrow_star: return msg_bad_preprocessing_operator;
    case tok_assign: case tok_incr: case tok_decr: return msg_bad_constant_operator;
    default: return {};
  }
}

// In front of an operand, "[" begins a closure, and "&&" names a label.
message_id refusal_of_operand(token_kind kind) {
  switch (kind) {
    case tok_lbracket: return opt.lambdas ? msg_lambda_in_constant : msg_exp_primary_expr;
    case tok_and_and: return is_gnu_mode() ? msg_bad_preprocessing_operator : msg_exp_primary_expr;
    case tok_star: case tok_amp: case tok_colon_colon: case tok_incr: case tok_decr: return refusal_of(kind);
    default: return msg_exp_primary_expr;
  }
}

// A recursive descent with one token of lookahead. A parsing method starts with t_ at the first
// token of its construct and returns with t_ at the first token behind it. Values are computed
// while reading; there is no tree.
class condition {
 public:
  // condition: conditional newline
  bool evaluate() {
    next();
    pp_value result = conditional();
    if (!at_end()) report_extra_text(t_);
    return bool(result);
  }

 private:
  pp_token t_;
  // Set for the operand that &&, || or ?: passes over, and put back by the method that set it. A
  // throw may leave it set, which does no harm, as the object ends with the evaluation.
  bool dead_ = false;                  // the value doesn't count

  void next() {
    next_pp_token(t_);
    if (t_.kind == tok_identifier && is_cplusplus())     // and, or, not ...
      for (symbol* s = t_.header->symbols; s; s = s->next_homonym)
        if (s->kind == sk_keyword && s->is_operator_word) t_.kind = token_kind(s->keyword);
  }
  bool at_end() const { return t_.kind == tok_newline || t_.kind == tok_end_of_source; }
  // Moves on only if the kind matches; otherwise t_ stays, so the caller can report at it.
  bool skip(token_kind kind) { return t_.kind == kind ? (next(), true) : false; }
  [[noreturn]] void fail(message_id m) { fail(m, position_of(t_)); }
  // For errors about a token already passed, such as the "/" of a division by zero, whose position
  // the caller saved.
  [[noreturn]] static void fail(message_id m, const source_position& at) {
    error_at(m, at);
    throw syntax_error{};
  }

  [[noreturn]] void refuse_type() {
    fail(opt.enum_types_are_integral ? msg_expr_not_integral : msg_expr_not_integral_or_enum);
  }

  // comma: conditional (',' conditional)*
  // 0 && (1, 2): C99 has it where no value is wanted.
  pp_value comma() {
    pp_value value = conditional();
    // The value behind the last comma wins. next() in the body passes the comma, then the loop's
    // step reads the following operand.
    for (; t_.kind == tok_comma; value = conditional()) {
      if (!dead_ || !(opt.c99_mode || is_gnu_mode())) fail(msg_bad_constant_operator);
      next();
    }
    return value;
  }

  // conditional: binary ('?' comma ':' conditional)?
  pp_value conditional() {
    // Recursion without a fixed limit goes through here or through unary(), so both hold a guard.
    // binary() calling itself needs none, because its level rises with each call and precedence()
    // ends at 10.
    nesting_level guard;
    pp_value test = binary(1);
    if (skip(tok_question)) {
      bool dead = dead_;
      // With 1 ? 2 : 1 / 0 the test is true, so the third operand is read dead, its division
      // quietly gives 0, and the result is 2.
      dead_ |= !test;
      pp_value yes = comma();
      if (!skip(tok_colon)) fail(msg_exp_colon);
      // Starts again from the saved state: dead_ may still hold the !test meant for the second
      // operand.
      dead_ = dead || test;
      pp_value no = conditional();
      dead_ = dead;
      // The operand not chosen still has a say in the type: (1 ? -1 : 0u) > 0 is true, since -1
      // becomes the largest unsigned value.
      bool is_unsigned = yes.is_unsigned || no.is_unsigned;
      test = {test ? yes.value : no.value, is_unsigned};
    }
    return test;
  }

  // binary: unary (operator binary)*
  pp_value binary(int lowest) {
    pp_value left = unary();
    while (int level = precedence(t_.kind)) {
      if (level < lowest) break;
      token_kind op = t_.kind;
      // Copied before next() overwrites t_, so that apply() can report at the operator.
      const source_position at = position_of(t_);
      next();
      bool dead = dead_;
      // Has to be set before the right operand is read, because division, shifts and overflow
      // report during reading.
      dead_ |= (op == tok_and_and && !left) || (op == tok_or_or && left);
      // Asking for a higher level makes operators group to the left. In 8 - 3 - 2 the inner call
      // takes 3 and stops at the second "-", whose level 9 is below 10; this gives 5, and the loop
      // goes on to 3.
      pp_value right = binary(level + 1);
      dead_ = dead;
      left = apply(op, left, right, at);
    }
    return left;
  }

  // The same rules as for the constants of programs.
  void check_shift_count(pp_value count, const source_position& at) const {
    if (dead_ || (count.value >= 0 && count.value <= 63)) return;
    // An unsigned count with its top bit set also looks negative here, but it is a huge count and
    // gets the other message.
    if (!count.is_unsigned && count.value < 0) fail(msg_negative_shift_count, at);
    if (!is_gnu_mode() && !opt.microsoft_mode) fail(msg_shift_count_too_large, at);
    // In these modes evaluation goes on, and apply() must cope with the count.
    warning_at(msg_shift_count_too_large, at);
  }

  void report_overflow(const source_position& at) const {
    if (!dead_) diag_at(opt.strict_mode ? diag.strict_mode_severity : int(sev_warning), msg_integer_overflow, at);
  }

  pp_value apply(token_kind op, pp_value a, pp_value b, const source_position& at) {
    bool is_unsigned = a.is_unsigned || b.is_unsigned;
    // One unsigned operand makes the comparison unsigned: -1 < 0u compares 18446744073709551615
    // with 0, so order is 1 and the result is 0.
    int order = is_unsigned ? (uint64_t(a.value) > uint64_t(b.value)) - (uint64_t(a.value) < uint64_t(b.value))
                            : (a.value > b.value) - (a.value < b.value);
    bool overflow = false;
    int64_t value = a.value;
    if (op == tok_shl || op == tok_shr) check_shift_count(b, at);
    switch (op) {
      // The int64 helpers leave the result in value and return whether it overflowed; their last
      // argument asks for signed arithmetic.
      case tok_star: overflow = int64_mul(value, b.value, !is_unsigned); break;
      case tok_slash: case tok_percent:
        if (b.value == 0) {
          if (!dead_) fail(op == tok_slash ? msg_division_by_zero : msg_modulo_by_zero, at);
          // An operand that doesn't count still needs some value, so 0 && 1 / 0 goes on with 0.
          return {0, is_unsigned};
        }
        overflow = op == tok_slash ? int64_div(value, b.value, !is_unsigned) : int64_rem(value, b.value, !is_unsigned);
        break;
      case tok_plus: overflow = int64_add(value, b.value, !is_unsigned); break;
      case tok_minus: overflow = int64_sub(value, b.value, !is_unsigned); break;
      // A shift by 64 or more, or by a negative count, is undefined in C++, so such counts are
      // answered without shifting. The result takes its type from the left operand alone.
      case tok_shl: return {b.value < 0 || b.value > 63 ? 0 : int64_t(uint64_t(value) << b.value), a.is_unsigned};
      case tok_shr:
        // As if the bits had gone out one by one: -1 >> 64 stays -1, 5 >> 64 is 0.
        if (b.value < 0 || b.value > 63) return {a.is_unsigned || value >= 0 ? 0 : -1, a.is_unsigned};
        return {a.is_unsigned ? int64_t(uint64_t(value) >> b.value) : value >> b.value, a.is_unsigned};
      case tok_lt: return {order < 0, false};
      case tok_gt: return {order > 0, false};
      case tok_le: return {order <= 0, false};
      case tok_ge: return {order >= 0, false};
      case tok_eq: return {order == 0, false};
      case tok_ne: return {order != 0, false};
      case tok_amp: return {value & b.value, is_unsigned};
      case tok_caret: return {value ^ b.value, is_unsigned};
      case tok_bar: return {value | b.value, is_unsigned};
      case tok_and_and: return {a && b, false};
      default: return {a || b, false};
    }
    // Unsigned arithmetic wraps by definition, so only signed overflow is worth a message.
    if (overflow && !is_unsigned) report_overflow(at);
    return {value, is_unsigned};
  }

  // unary: operand
  pp_value unary() {
    nesting_level guard;
    // The error below belongs to the name, but by then t_ is at the "(".
    const source_position start = position_of(t_);
    const pp_value value = operand();
    if (t_.kind == tok_lparen) {         // has_feature(x): no such macro
      error_at(msg_bad_constant_call, start);
      throw syntax_error{};
    }
    // Binary operators are let through to the loop in binary(); 1 = 1 is refused here.
    if (message_id m = precedence(t_.kind) ? message_id{} : refusal_of(t_.kind)) fail(m);
    return value;
  }

  // operand: ('+' | '-' | '~' | '!') unary | '(' comma ')' | number | character | 'defined' defined-operator |
  //          identifier ('(' ')')? | assertion
  pp_value operand() {
    switch (t_.kind) {
      case tok_plus: next(); return unary();
      case tok_minus: {
        const source_position at = position_of(t_);
        next();
        pp_value v = unary();
        if (!v.is_unsigned && v.value == INT64_MIN) report_overflow(at);
        // Subtracted as unsigned, because negating INT64_MIN as a signed number is undefined. The
        // wrapped result is INT64_MIN again, and -1u becomes 18446744073709551615.
        return {int64_t(0 - uint64_t(v.value)), v.is_unsigned};
      }
      case tok_tilde: {
        next();
        pp_value v = unary();
        return {~v.value, v.is_unsigned};
      }
      case tok_not: next(); return {!unary(), false};
      case tok_lparen: {
        next();
        pp_value v = comma();
        if (!skip(tok_rparen)) fail(msg_exp_rparen);
        return v;
      }
      case tok_pp_number: case tok_char_constant: {
        il_constant constant{};
        if (t_.kind == tok_char_constant) convert_character_constant(t_, constant);
        else make_number_constant(t_, true, constant);
        // Puts the cursor right behind the constant, so that next() reads on from there.
        scan.cursor = t_.end;
        if (constant.kind == ck_error) throw syntax_error{};
        if (constant.kind != ck_integer) refuse_type();
        next();
        return {constant.integer_value, !is_signed_integer_constant(&constant)};
      }
      case tok_identifier: {
        const char* name = t_.header->name;
        source_position at = position_of(t_);
        bool is_defined = !strcmp(name, "defined"),
             is_word = is_cplusplus() && (!strcmp(name, "true") || !strcmp(name, "false"));
        // The token behind `defined` must be seen as written: with X defined as 1, `defined X`
        // would otherwise meet the 1. Expansion is off for just this one token.
        if (is_defined) scan.macro_expansion_enabled = false;
        next();
        scan.macro_expansion_enabled = true;
        if (is_defined && (t_.kind == tok_lparen || t_.kind == tok_identifier)) return scan_defined_operator();
        // -1 stands for no query. The name then counts as 0, and unary() complains about the "("
        // that follows.
        if (const int value = opt.spir_mode && t_.kind == tok_lparen ? spir_query_value(name) : -1; value >= 0) {
          next();
          if (!skip(tok_rparen)) fail(msg_exp_rparen);
          return {value, false};
        }
        // A name still here after expansion is worth 0, which deserves a remark only where the
        // value counts.
        if (!is_word && !dead_) remark_at(msg_undefined_preprocessing_id, at, name);
        return {is_word && *name == 't', false};
      }
      case tok_string_literal: refuse_type();
      case tok_hash: return assertion();
      default: fail(t_.kind == tok_error ? problem_of(t_) : refusal_of_operand(t_.kind));
    }
  }

  // defined-operator: identifier | '(' identifier ')'
  pp_value scan_defined_operator() {  // at its operand
    // Without parentheses t_ is already the name, which operand() read unexpanded. With them, the
    // name is only read by this skip(), so expansion must be off once more.
    scan.macro_expansion_enabled = false;
    bool in_parentheses = skip(tok_lparen);
    scan.macro_expansion_enabled = true;
    if (t_.kind != tok_identifier) fail(msg_exp_identifier);
    // Looked up before next(), which replaces t_.
    bool value = is_defined_macro(t_.header, position_of(t_));
    next();
    if (in_parentheses && !skip(tok_rparen)) {
      // The old Microsoft versions may omit the ")", but only at the end of the line.
      if (!opt.microsoft_mode || opt.microsoft_version > 1300 || !at_end()) fail(msg_exp_rparen);
      remark_at(msg_exp_rparen, position_of(t_));
    }
    return {value, false};
  }

  // assertion: '#' identifier '(' token* ')'
  // #machine(x86)
  pp_value assertion() {
    // Stays off through the whole answer, or a macro x86 would change what is compared.
    scan.macro_expansion_enabled = false;
    next();
    if (t_.kind != tok_identifier) fail(msg_exp_identifier);
    auto found = directives.assertions.find(t_.header->name);
    next();
    if (!skip(tok_lparen)) fail(msg_exp_lparen);
    std::string answer;
    // Inner parentheses belong to the answer: only a ")" at nesting 0 ends it.
    for (int nesting = 0; !at_end() && !(t_.kind == tok_rparen && nesting == 0); next()) {
      nesting += t_.kind == tok_lparen ? 1 : t_.kind == tok_rparen ? -1 : 0;
      // A blank follows each token, so #machine(x86) looks for "x86 ". The stored answers must be
      // spelled the same way to be found.
      answer += spelling(t_) + ' ';
    }
    // Before the ")" is passed, since that already reads the next token of the condition.
    scan.macro_expansion_enabled = true;
    if (!skip(tok_rparen)) fail(msg_exp_rparen);
    if (found == directives.assertions.end()) return {0, false};
    for (const std::string& known : found->second)
      if (known == answer) return {1, false};
    return {0, false};
  }
};

} // namespace

// pp-condition: condition
bool evaluate_pp_condition() {
  // A throw can come while `defined` or an assertion has expansion switched off, so the caller's
  // setting is restored here on both ways out.
  bool expansion = scan.macro_expansion_enabled, result = false;
  scan.macro_expansion_enabled = true;
  try {
    result = condition().evaluate();
  } catch (const syntax_error&) {
  }
  directives.rest_was_reported = true;
  scan.macro_expansion_enabled = expansion;
  while (scan.depth) pop_layer();                        // the rest of a macro behind an error
  return result;
}

} // namespace fe
