#include "frontend/templates/early_names.h"

#include <cstring>

#include "frontend/declarations/decl_specifiers.h"
#include "frontend/diagnostics/report.h"
#include "frontend/scopes/lookup.h"
#include "frontend/scopes/member_lookup.h"
#include "frontend/scopes/using_directive.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

class name_checker {
 public:
  explicit name_checker(const template_params& params) {
    for (const template_param& p : params) declared_.insert(p.name.header);
  }

  void read(const cached_token* first) {
    for (const cached_token* t = first; t; previous_ = t, t = t->next) {
      switch (t->kind) {
        case tok_lparen:
          is_in_for_ |= previous_ && previous_->kind == tok_for;
          ++parentheses_;
          break;
        case tok_rparen: is_in_for_ &= --parentheses_ > 0; break;
        case tok_lbrace: ++braces_; break;
        case tok_rbrace: --braces_, is_in_enum_ = false; break;
        case tok_enum: is_in_enum_ = true; break;
        case tok_semicolon: is_in_using_ = is_in_typedef_ = false; break;
        case tok_typedef: is_in_typedef_ = true; break;
        case tok_using: is_in_using_ = true; break;
        case tok_namespace: has_using_directive_ |= is_in_using_; break;
        case tok_attribute: has_using_directive_ = true; break;  // its words are no names
        case tok_identifier: add(*t); break;
        default: break;
      }
    }
  }

  void report() {
    if (has_using_directive_) return;
    for (const cached_token* t : uses_) {
      const symbol_header* name = t->locator.header;
      if (visible_symbol(name) || is_member_of_named_class(name) || !declared_.insert(name).second) continue;
      error_at(msg_undefined_identifier, t->position, name->name);
    }
  }

 private:
  void add(const cached_token& t) {
    const symbol_header* name = t.locator.header;
    const token_kind before = previous_ ? previous_->kind : tok_error, after = t.next ? t.next->kind : tok_error;
    const symbol* s = before == tok_colon_colon && qualifier_ ? member_of(*qualifier_, name) : visible_symbol(name);
    qualifier_ = after == tok_colon_colon ? s : nullptr;
    if (s && is_type_name_kind(s->kind) && is_class_type(s->type)) classes_.push_back(skip_typerefs(s->type));
    if (may_declare(before, after)) declared_.insert(name);
    else if (braces_ && !is_member_name(before) && after != tok_colon_colon && after != tok_lt && !is_call(t) &&
             strncmp(name->name, "__", 2))
      uses_.push_back(&t);
  }

  static const symbol* member_of(const symbol& of, const symbol_header* name) {
    const symbol* s = nullptr;
    if (of.kind == sk_namespace) s = find_in_namespace(of.assoc_namespace, name, lookup_state(0));
    else if (is_type_name_kind(of.kind) && is_class_type(of.type) && !is_incomplete_type(of.type))
      s = find_class_member(skip_typerefs(of.type), name, lookup_state(0));
    return s ? underlying_symbol(const_cast<symbol*>(s)) : nullptr;
  }

  bool may_declare(token_kind before, token_kind after) const {
    switch (before) {
      case tok_identifier:
      case tok_gt:
      case tok_star:
      case tok_amp:
      case tok_and_and:
      case tok_tilde:
      case tok_ellipsis:
      case tok_class:
      case tok_struct:
      case tok_union:
      case tok_enum:
      case tok_typename:
      case tok_goto:
      case tok_auto:
      case tok_const:
      case tok_volatile:
      case tok_operator: return true;
      case tok_comma: return !parentheses_ || is_in_for_ || is_in_enum_;
      case tok_rbrace:
        if (after == tok_semicolon) return true;
        [[fallthrough]];  // struct { ... } x;
      case tok_semicolon:
      case tok_lbrace: return after == tok_colon || is_in_enum_;
      case tok_rparen: return is_in_typedef_ && after == tok_semicolon;  // typedef decltype(x) T;
      default: return is_in_using_ || begins_type(before);
    }
  }

  static bool is_member_name(token_kind before) {
    return before == tok_dot || before == tok_arrow || before == tok_colon_colon;
  }

  // f(x) may find an f by its argument; f() doesn't.
  static bool is_call(const cached_token& t) {
    return t.next && t.next->kind == tok_lparen && !(t.next->next && t.next->next->kind == tok_rparen);
  }

  bool is_member_of_named_class(const symbol_header* name) const {
    for (il_type* c : classes_)
      if (!is_incomplete_type(c) && find_class_member(c, name, lookup_state(0))) return true;
    return false;
  }

  std::unordered_set<const symbol_header*> declared_;
  std::vector<const cached_token*> uses_;
  std::vector<il_type*> classes_;
  const cached_token* previous_ = nullptr;
  const symbol* qualifier_ = nullptr;  // in front of "::"
  int parentheses_ = 0, braces_ = 0;
  bool is_in_for_ = false, is_in_enum_ = false, is_in_using_ = false, is_in_typedef_ = false,
       has_using_directive_ = false;
};

}  // namespace

void check_names_of_template(const template_params& params, const token_cache& tokens) {
  name_checker checker(params);
  checker.read(tokens.first);
  checker.report();
}

}  // namespace fe
