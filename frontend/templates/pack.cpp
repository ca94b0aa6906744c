#include "frontend/templates/pack.h"

#include <algorithm>
#include <utility>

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

// The tokens of one element of a list.
class list_element {
 public:
  explicit list_element(const token_cache& tokens) {
    for (cached_token* t = tokens.first; t; t = t->next) tokens_.push_back(t);
    is_own_.assign(tokens_.size(), true);
    find_expansions();
  }

  bool is_expansion() const { return ellipsis_ && ellipsis_ < tokens_.size(); } // "..." alone takes any arguments

  uint32_t length() {
    uint32_t length = 0;
    const symbol_header* known = nullptr;
    for (size_t i = 0; i < tokens_.size(); ++i) {
      if (!is_own_[i] || tokens_[i]->variant != ctv_identifier) continue;
      const symbol_header* name = tokens_[i]->locator.header;
      const bool is_declared = i && i - 1 == ellipsis_;  // T... t
      const bool is_member = i && (tokens_[i - 1]->kind == tok_dot || tokens_[i - 1]->kind == tok_arrow ||
                                   tokens_[i - 1]->kind == tok_colon_colon);
      const uint32_t own = is_declared || is_member ? 0 : pack_length(name);
      if (is_declared || own) names_.push_back(i);
      if (!own || own == length) continue;
      if (known) error_at(msg_pack_lengths_differ, tokens_[i]->position, known->name, name->name);
      length = known ? std::min(length, own) : own;
      known = name;
    }
    return length;
  }

  // The element `index` of the expansion.
  void append_to(token_cache& result, uint32_t index) const {
    for (size_t i = 0; i < tokens_.size(); ++i) {
      if (i == ellipsis_) continue;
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
    ellipsis_ = tokens_.size();
    for (size_t i = 0; i < tokens_.size(); ++i) {
      const token_kind kind = tokens_[i]->kind;
      if (kind == tok_ellipsis && i && tokens_[i - 1]->kind == tok_sizeof) {
        std::fill(is_own_.begin() + i, is_own_.begin() + std::min(i + 4, is_own_.size()), false);
      } else if (kind == tok_ellipsis && starts.size() == 1) {
        ellipsis_ = i;
      } else if (kind == tok_ellipsis) {
        std::fill(is_own_.begin() + starts.back(), is_own_.begin() + i, false);
      } else if (opens_bracket(kind) || (kind == tok_lt && i && opens_template_arguments(tokens_[i - 1]))) {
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

bool expand_packs(token_kind end) {
  if (!templates.has_packs || scopes.instantiation_context < 0 || in_pattern()) return true;
  stop_token_set stop{};
  stop.counts[tok_comma] = stop.counts[end] = 1;
  for (;;) {
    token_cache tokens{}, expanded{};
    cache_tokens_with_template_ids(tokens, stop);
    list_element element(tokens);
    if (!element.is_expansion()) return rescan_cached_tokens(tokens), true;
    const uint32_t length = element.length();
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
