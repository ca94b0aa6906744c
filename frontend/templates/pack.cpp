#include "frontend/templates/pack.h"

#include <algorithm>
#include <utility>

#include "frontend/base/trace.h"
#include "frontend/declarations/decl_specifiers.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/scopes/lookup.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/templates/pattern.h"
#include "frontend/templates/state.h"

namespace fe {

symbol_header* pack_element_name(const symbol_header* pack, uint32_t index) {
  const std::string name = pack->name + ('#' + std::to_string(index));
  symbol_header* header;
  find_symbol(name.c_str(), uint32_t(name.size()), header);
  header->names_template = pack->names_template;
  return header;
}

uint32_t pack_length(const symbol_header* pack) {
  uint32_t length = 0;
  while (visible_symbol(pack_element_name(pack, length))) ++length;
  return length;
}

namespace {

// "T (&... a)[2]", "T (C::*(... a))()" and "T (... a)", at "(": the "...", which expands what stands in front of the
// "(", too. Null: there is none.
const cached_token* pack_in_declarator(const cached_token* t) {
  const cached_token* const first = t->next;
  const auto is_pointer_part = [](const cached_token* part) {
    return part->kind == tok_star || part->kind == tok_amp || part->kind == tok_and_and || part->kind == tok_const ||
           part->kind == tok_volatile || part->kind == tok_lparen || part->kind == tok_colon_colon ||
           (part->variant == ctv_identifier && part->next && part->next->kind == tok_colon_colon);
  };
  for (t = first; t && is_pointer_part(t);) t = t->next;
  const bool is_pack = t && t->kind == tok_ellipsis && t->next &&
                       (t->next->variant == ctv_identifier || (t != first && t->next->kind == tok_rparen));
  return is_pack ? t : nullptr;
}

// x.f and N::f name no pack f, but x.T::f names T.
bool names_member(const cached_token* previous, const cached_token& t) {
  if (!previous) return false;
  const bool is_qualifier = t.next && t.next->kind == tok_colon_colon;
  return previous->kind == tok_colon_colon ||
         ((previous->kind == tok_dot || previous->kind == tok_arrow) && !is_qualifier);
}

// Which packs wait for a "...", in each list that is open: f(g(t)...) has t in the list of g, then in that of f.
class pack_checker {
 public:
  explicit pack_checker(const std::vector<template_params>& headers) {
    for (const template_params& params : headers)
      for (const template_param& param : params)
        if (param.is_pack) packs_.push_back({param.name.header, -1, false, false, param.kind == sk_constant});
  }

  void read(cached_token* first) {
    for (cached_token* t = first; t; before_previous_ = previous_, previous_ = t, t = t->next) {
      const token_kind qualifier = before_previous_ ? before_previous_->kind : tok_error;
      const size_t depth = lists_.size();
      const bool opens_list =
          t->kind == tok_lt && (follows(tok_template) || opens_template_arguments(previous_, qualifier));
      if (t->kind == tok_sizeof && t->next && t->next->kind == tok_ellipsis) t = skip_sizeof(t);
      else if (t->kind == tok_case || t->kind == tok_colon) is_case_ = t->kind == tok_case;
      else if (t->kind == tok_ellipsis && !is_case_) expand(*t);             // case 1 ... 3:
      else if (t->variant == ctv_identifier) name(*t);
      else if (t->kind == tok_lbrace)
        lists_.push_back({false, true, follows(tok_assign) || lists_.back().is_value}), ++blocks_;
      else if (opens_list || opens_bracket(t->kind))
        lists_.push_back({opens_list, false, true, follows(tok_template), pack_in_declarator(t) != nullptr,
                          t->kind == tok_lparen});
      else if (t->kind == tok_gt || t->kind == tok_shr) close_argument_lists(t->kind == tok_shr ? 2 : 1);
      else if (closes_bracket(t->kind)) close_bracket();
      else if (t->kind == tok_comma) end_element();
      else if (t->kind == tok_semicolon) report();
      const bool ends_list = lists_.size() < depth && (t->kind == tok_gt || t->kind == tok_shr || t->kind == tok_rbrace);
      const bool goes_on = t->kind == tok_star || t->kind == tok_amp || t->kind == tok_and_and ||
                           t->variant == ctv_identifier ||           // int C::*t, but not A<int>::n * t
                           (t->kind == tok_colon_colon && previous_ && previous_->variant == ctv_identifier);
      is_behind_type_ = begins_type(t->kind) || t->kind == tok_const || t->kind == tok_auto || ends_list ||
                        (t->kind == tok_comma && lists_.back().declares) || (goes_on && is_behind_type_);
    }
    report();
  }

 private:
  struct list {
    bool has_template_arguments, is_block;
    bool is_value = false;             // or in one. What a closure there names can be expanded with the value around it
    bool is_header = false, is_declarator = false, is_in_parentheses = false;
    bool is_expanded = false;          // the element: int (*... f)(T)
    bool declares = false;             // "int t" of "int t, u"
    std::vector<const cached_token*> waiting, of_earlier_elements;
  };

  bool follows(token_kind kind) const { return previous_ && previous_->kind == kind; }

  bool in_expanded_element() const {
    return std::any_of(lists_.begin(), lists_.end(), [](const list& l) { return l.is_expanded; });
  }

  cached_token* skip_sizeof(cached_token* t) const {           // to the ")"
    for (; t->next && t->kind != tok_rparen; t = t->next) {
      const auto names_it = [t](const pack& p) { return p.name == t->locator.header; };
      if (t->variant == ctv_identifier && std::none_of(packs_.begin(), packs_.end(), names_it))
        error_at(packs_.empty() ? msg_sizeof_pack_outside_variadic_template : msg_sizeof_pack_operand, t->position);
    }
    return t;
  }

  // "int t" in a block, or for a closure, hides the pack t.
  bool hides_pack(const cached_token& t) const {
    if (!blocks_ || !previous_ || !t.next || t.next->kind == tok_colon_colon) return false;
    return previous_->variant == ctv_identifier || is_behind_type_;
  }

  void name(const cached_token& t) {
    lists_.back().declares |= hides_pack(t);
    if (names_member(previous_, t) || in_expanded_element() || follows(tok_ellipsis)) return;
    // S(T... t) : t(t...) { }: the member t
    const bool may_be_initialized = (follows(tok_colon) || follows(tok_comma)) && t.next && t.next->kind == tok_lparen &&
                                    (lists_.size() == 1 || lists_.back().is_block);
    const bool is_qualifier = t.next && t.next->kind == tok_colon_colon;   // of a value's name it's another's: N::f
    const auto is_it = [&](const pack& p) {
      return p.name == t.locator.header && !(may_be_initialized && p.blocks >= 0) && !(is_qualifier && p.is_value);
    };
    const auto found = std::find_if(packs_.rbegin(), packs_.rend(), is_it);
    if (found == packs_.rend() || found->is_hidden) return;
    if (found->is_parameter && hides_pack(t))
      packs_.push_back({t.locator.header, lists_.back().is_block ? blocks_ - 1 : blocks_, false, true});
    else lists_.back().waiting.push_back(&t);
  }

  // "T... t" makes t a pack. "int..." are any arguments: "int, ..." tells it to all who read on.
  void expand(cached_token& t) {
    list& in = lists_.back();
    const bool declares = t.next && t.next->variant == ctv_identifier;
    if (declares) packs_.push_back({t.next->locator.header, blocks_, !in.is_header});
    const bool is_value = previous_ && (previous_->kind == tok_rparen || previous_->kind == tok_int_constant);
    const bool is_list = in.is_in_parentheses || (in.is_block && in.is_value);
    const bool is_parameter = declares && in.is_in_parentheses && !in.is_declarator &&  // int (*... f)(T)
                              t.next->next && !opens_bracket(t.next->next->kind);       // int... a[N]
    const bool is_base = !declares && (in.is_block || lists_.size() == 1) && t.next &&  // or its initializer
                         (t.next->kind == tok_lbrace || t.next->kind == tok_comma);
    const bool is_pattern = !in.is_header && (in.has_template_arguments || (is_value && is_list) || is_base);
    const bool is_behind_type = previous_ && previous_->kind != tok_lparen && previous_->kind != tok_comma && t.next &&
                                t.next->kind == tok_rparen && in.is_in_parentheses && !in.is_declarator &&
                                !in_expanded_element();
    if (in.waiting.empty() && (declares ? is_parameter : is_pattern)) {
      error_at(msg_expansion_without_packs, t.position);
      if (is_parameter) previous_->next = t.next;  // and read as "T t"
    } else if (in.waiting.empty() && is_behind_type) {
      cached_token* comma = copy_of_token_cache({&t, &t}, t.next).first;
      comma->kind = tok_comma;
      comma->next = &t;
      previous_->next = comma;
    }
    in.waiting.clear();
    in.is_expanded = declares;
    if (!in.is_declarator) return;
    if (!declares && t.next) error_at(msg_abstract_declarator_pack_is_nested, t.next->position);
    for (size_t i = lists_.size() - 1; lists_[i].is_declarator; --i) {
      lists_[i - 1].waiting.clear();
      lists_[i - 1].is_expanded = true;
    }
  }

  void end_element() {
    list& in = lists_.back();
    in.of_earlier_elements.insert(in.of_earlier_elements.end(), in.waiting.begin(), in.waiting.end());
    in.waiting.clear();
    in.is_expanded = false;
  }

  void close() {                       // what waits may be expanded with the whole list
    end_element();
    const std::vector<const cached_token*> left = std::move(lists_.back().of_earlier_elements);
    lists_.pop_back();
    lists_.back().waiting.insert(lists_.back().waiting.end(), left.begin(), left.end());
  }

  void close_argument_lists(int count) {
    while (count-- && lists_.back().has_template_arguments) close();
  }

  void close_bracket() {
    while (lists_.back().has_template_arguments) close();
    if (lists_.back().is_block) {
      report();
      --blocks_;
      const bool is_closure = lists_.size() > 1 && lists_[lists_.size() - 2].is_in_parentheses;
      if (!is_closure) forget_packs(); // A(T... t) : a([] { return 1; }(), t...)
    }
    if (lists_.size() > 1) close();
  }

  void report() {                      // a declaration or statement ends
    while (lists_.back().has_template_arguments) close();
    end_element();
    lists_.back().declares = false;
    if (!lists_.back().is_in_parentheses) forget_packs();          // for (int t = 0; ...)
    if (lists_.back().is_value) return;
    for (const cached_token* t : lists_.back().of_earlier_elements)
      error_at(msg_param_pack_not_expanded, t->position, t->locator.header->name);
    lists_.back().of_earlier_elements.clear();
  }

  // A function's parameters, and those of a member template, end with their declaration.
  void forget_packs() {
    while (!packs_.empty() && packs_.back().blocks >= blocks_) packs_.pop_back();
  }

  struct pack {
    const symbol_header* name;
    int blocks;                        // around its declaration
    bool is_parameter = false, is_hidden = false;        // is_parameter: of a function
    bool is_value = false;             // template <int... N>
  };
  std::vector<pack> packs_;
  int blocks_ = 0;
  bool is_case_ = false;               // the label of one
  std::vector<list> lists_{{}};
  cached_token *previous_ = nullptr, *before_previous_ = nullptr;
  bool is_behind_type_ = false;        // or behind "T *" and "T t,"
};

// Where the parameter is bound, or stands for itself; sck_file: it's no pack of a template.
scope_kind scope_of_pack(const symbol_header* name) {
  for (int32_t depth = scopes.scope_depth; depth > scopes.instantiation_context; --depth)
    if (const template_params* params = scopes.stack[depth].template_params)
      for (const template_param& param : *params)
        if (param.name.header == name) return param.is_pack ? scopes.stack[depth].kind : sck_file;
  return sck_file;
}

// template <class... T> using P = A<T...>;    In f(P<U...>) T has one element, which stands for all of U.
bool is_expansion(const symbol_header* pack, uint32_t index) {
  for (int32_t depth = scopes.scope_depth; depth > scopes.instantiation_context; --depth) {
    const scope_stack_entry& scope = scopes.stack[depth];
    if (!scope.template_params) continue;
    bool is_found = false, is_expansion = false;
    const auto look = [&](const template_param& param, template_args element, template_args end) {
      if (param.name.header != pack) return;
      for (uint32_t i = 0; element != end && i < index; ++i) element = element->next;
      is_found = true;
      is_expansion = element != end && element->is_pack_expansion;
    };
    for_each_parameter(*scope.template_params, scope.template_args, look);
    if (is_found) return is_expansion;
  }
  return false;
}

// The tokens of one element of a list.
class list_element {
 public:
  explicit list_element(const token_cache& tokens) {
    for (cached_token* t = tokens.first; t; t = t->next) tokens_.push_back(t);
    is_own_.assign(tokens_.size(), true);
    find_expansions();
  }

  // "..." alone takes any arguments. In a pattern its own packs stay what they are.
  bool is_expansion() const { return ellipsis_ && ellipsis_ < tokens_.size() && (!in_pattern() || has_known_packs()); }

  uint32_t length() {
    uint32_t length = 0;
    const symbol_header* known = nullptr;
    for (size_t i = 0; i < tokens_.size(); ++i) {
      if (!is_own_[i] || tokens_[i]->variant != ctv_identifier) continue;
      const symbol_header* name = tokens_[i]->locator.header;
      const bool is_declared = i && i - 1 == ellipsis_;  // T... t
      const bool is_member = names_member(i ? tokens_[i - 1] : nullptr, *tokens_[i]);
      const uint32_t own = is_declared || is_member ? 0 : pack_length(name);
      if (is_declared || own) names_.push_back(i);
      if (!own || own == length) continue;
      if (known) error_at(msg_pack_lengths_differ, tokens_[i]->position, known->name, name->name);
      length = known ? std::min(length, own) : own;
      known = name;
    }
    return length;
  }

  void trace_expansion(uint32_t length) const {          // --db_ocl=-packs
    if (!is_traced("packs", 5)) return;
    fprintf(diag.debug_output_file, "Found pack expansion from %u to %u: %u elements\nExtracting references for:",
            tokens_[0]->sequence_number, tokens_.back()->sequence_number, length);
    for (size_t i : names_) fprintf(diag.debug_output_file, " %s", tokens_[i]->locator.header->name);
    fputc('\n', diag.debug_output_file);
  }

  // The element `index` of the expansion.
  void append_to(token_cache& result, uint32_t index) const {
    const bool stays_expansion = in_pattern() && std::any_of(names_.begin(), names_.end(), [&](size_t i) {
      return fe::is_expansion(tokens_[i]->locator.header, index);
    });
    for (size_t i = 0; i < tokens_.size(); ++i) {
      if (i == ellipsis_ && !stays_expansion) continue;
      token_cache one{tokens_[i], tokens_[i]};
      cached_token* next = std::exchange(tokens_[i]->next, nullptr);
      token_cache copy = copy_of_token_cache(one);
      tokens_[i]->next = next;
      if (std::binary_search(names_.begin(), names_.end(), i)) {
        copy.first->locator = null_locator;
        copy.first->locator.header = pack_element_name(tokens_[i]->locator.header, index);
        copy.first->locator.position = tokens_[i]->position;
      }
      (result.last ? result.last->next : result.first) = copy.first;
      result.last = copy.last;
    }
  }

 private:
  // Its own "...", and those inside it, whose packs aren't its own.
  void find_expansions() {
    std::vector<size_t> starts{0};     // of the elements around the token
    std::vector<const cached_token*> in_declarators;     // a "..." for each "(" that it is in
    ellipsis_ = tokens_.size();
    for (size_t i = 0; i < tokens_.size(); ++i) {
      const token_kind kind = tokens_[i]->kind;
      if (kind == tok_ellipsis && i && tokens_[i - 1]->kind == tok_sizeof) {
        std::fill(is_own_.begin() + i, is_own_.begin() + std::min(i + 4, is_own_.size()), false);
      } else if (kind == tok_ellipsis) {
        const size_t depth = starts.size() - std::count(in_declarators.begin(), in_declarators.end(), tokens_[i]);
        if (depth == 1) ellipsis_ = i;
        else std::fill(is_own_.begin() + starts[depth - 1], is_own_.begin() + i, false);
      } else if (opens_bracket(kind) ||
                 (kind == tok_lt && i &&
                  opens_template_arguments(tokens_[i - 1], i > 1 ? tokens_[i - 2]->kind : tok_error))) {
        if (const cached_token* pack = pack_in_declarator(tokens_[i])) in_declarators.push_back(pack);
        starts.push_back(i + 1);
        is_list_.push_back(kind == tok_lt);
      } else if (closes_bracket(kind)) {
        while (!is_list_.empty() && is_list_.back()) close();
        close();
      } else if (kind == tok_gt || kind == tok_shr) {
        for (int count = kind == tok_shr ? 2 : 1; count && !is_list_.empty() && is_list_.back(); --count) close();
      } else if (kind == tok_comma) {
        starts.back() = i + 1;
      }
      while (starts.size() > is_list_.size() + 1) starts.pop_back();
    }
  }

  void close() {
    if (!is_list_.empty()) is_list_.pop_back();
  }

  bool has_known_packs() const {
    bool has_some = false;
    for (size_t i = 0; i < tokens_.size(); ++i) {
      if (!is_own_[i] || tokens_[i]->variant != ctv_identifier) continue;
      const scope_kind kind = scope_of_pack(tokens_[i]->locator.header);
      if (kind == sck_template_declaration) return false;
      has_some |= kind == sck_template_instantiation;
    }
    return has_some;
  }

  std::vector<cached_token*> tokens_;
  std::vector<bool> is_own_, is_list_; // is_list_: of template arguments, for each list around the token
  std::vector<size_t> names_;          // of packs
  size_t ellipsis_ = 0;
};

void append_comma(token_cache& tokens) {
  const current_token saved = lex;
  lex.curr_token = tok_comma;
  lex.curr_token_pragmas = lex.last_token_pragma = nullptr;
  cache_curr_token(tokens);
  static_cast<current_token&>(lex) = saved;
}

} // namespace

bool expand_pack_to_one() {
  if (!expands_packs() || lex.curr_token != tok_lparen)
    return true;
  token_cache bracket{}, value{}, element{};
  cache_curr_token(bracket);
  get_token();
  const source_position at = lex.curr_token_position;
  stop_token_set stop{};
  stop.counts[tok_comma] = stop.counts[tok_rparen] = 1;
  cache_tokens_with_template_ids(value, stop);
  list_element written(value);
  const uint32_t length = written.is_expansion() ? written.length() : 1;
  if (length > 1) error_at(msg_expansion_with_several_exprs, at);
  if (!written.is_expansion()) {
    if (value.first) rescan_cached_tokens(value);
  } else {
    if (length) written.append_to(element, 0);
    discard_token_cache(value);
    if (length) rescan_cached_tokens(element);
  }
  rescan_cached_tokens(bracket);
  return length;
}

// template <class... T> struct A { int f() { return g(A<int, T...>::n); } };      A<...> is a list before A is declared
static void note_template_names(const cached_token* t) {
  bool declares = true;
  for (; t && t->next; t = t->next) {
    declares |= t->kind == tok_template;
    const token_kind next = t->next->kind;
    const bool is_name = next == tok_lparen || next == tok_lbrace || next == tok_colon || next == tok_semicolon;
    if (!declares || t->variant != ctv_identifier || !is_name) continue;
    t->locator.header->names_template = true;
    declares = false;
  }
}

void check_packs(const std::vector<template_params>& headers, const token_cache& tokens) {
  if (!opt.variadic_templates || scopes.instantiation_context >= 0) return;
  note_template_names(tokens.first);
  pack_checker(headers).read(tokens.first);
}

bool expands_packs() { return templates.has_packs && scopes.instantiation_context >= 0; }

bool expand_packs(token_kind end) {
  if (!expands_packs()) return true;
  stop_token_set stop{};
  stop.counts[tok_comma] = stop.counts[end] = 1;
  for (;;) {
    token_cache tokens{}, expanded{};
    cache_tokens_with_template_ids(tokens, stop);
    list_element element(tokens);
    if (!element.is_expansion()) return rescan_cached_tokens(tokens), true;
    const uint32_t length = element.length();
    element.trace_expansion(length);
    for (uint32_t i = 0; i < length; ++i) {
      if (i) append_comma(expanded);
      element.append_to(expanded, i);
    }
    discard_token_cache(tokens);
    if (length) return rescan_cached_tokens(expanded), true;
    if (lex.curr_token != tok_comma) return false;
    get_token();
  }
}

} // namespace fe
