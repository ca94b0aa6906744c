// Tokens that are read again.
//
// Two sources come before the text: the rescan list, whose tokens are used up, and caches that stay, innermost
// last. A cache that stays keeps the rescan list aside until it is done:
//
//     token_replay replay(body)        body's tokens, then ends of source; afterwards what was current
#include <cstring>
#include <functional>

#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/constant.h"
#include "frontend/il/table_use.h"
#include "frontend/il/text.h"
#include "frontend/lexer/input_stack.h"
#include "frontend/lexer/lexer.h"
#include "frontend/lexer/pragma.h"

namespace fe {
namespace {

cached_token* alloc_cached_token() {
  cached_token* token = lex.avail_cached_tokens;
  if (token) lex.avail_cached_tokens = token->next;
  else token = static_cast<cached_token*>(alloc_record(tr_cached_token, sizeof(cached_token)));
  memset(static_cast<void*>(token), 0, sizeof *token);
  return token;
}

cached_constant* alloc_cached_constant(const il_constant& constant) {
  cached_constant* copy = lex.avail_cached_constants;
  if (copy) lex.avail_cached_constants = copy->next_free;
  else copy = static_cast<cached_constant*>(alloc_record(tr_cached_constant, sizeof(cached_constant)));
  return new (copy) cached_constant{constant, nullptr};
}

void free_cached_token(cached_token* token) {
  if (token->variant == ctv_constant) {
    token->constant->next_free = lex.avail_cached_constants;
    lex.avail_cached_constants = token->constant;
  }
  token->next = lex.avail_cached_tokens;
  lex.avail_cached_tokens = token;
}

void append(token_cache& cache, cached_token* token) {
  (cache.last ? cache.last->next : cache.first) = token;
  cache.last = token;
}

// A file's own text stays until the end of the run; expansions and lines put together don't.
const char* lasting_text(const char* start, uint32_t length) {
  if (lex.curr_token_text_stays || !length) return start;
  if (!input_stack.files.empty()) {
    const std::string& file = input_stack.top().text->content;
    if (std::less_equal<>()(file.data(), start) && std::less<>()(start, file.data() + file.size())) return start;
  }
  return static_cast<char*>(memcpy(alloc_record(tr_cached_text, 1, length), start, length));
}

// The current token, without pragmas.
cached_token* copy_of_curr_token() {
  cached_token* token = alloc_cached_token();
  token->position = lex.curr_token_position;
  token->end_position = lex.curr_token_end_position;
  token->kind = lex.curr_token;
  token->sequence_number = lex.curr_token_sequence_number;
  token->origin_sequence_number = lex.curr_token_origin_sequence_number;
  token->cached_entry = lex.curr_token_cached_entry;
  token->is_inert = lex.curr_token_is_inert;
  token->comment_before = lex.comment_before_token;
  token->blank_before = lex.blank_before_token;
  if (lex.curr_token_start) {
    token->spelling = lasting_text(lex.curr_token_start, lex.curr_token_length);
    token->spelling_length = lex.curr_token_length;
  }
  if (lex.pp_token_mode && lex.curr_token_start) {
    token->variant = ctv_pp_token;
  } else if (lex.curr_token == tok_identifier) {
    token->variant = ctv_identifier;
    token->locator = lex.curr_token_locator;
  } else if (lex.curr_token == tok_ptr_to_member) {
    token->locator = lex.curr_token_locator;             // S of "S::*"
  } else if (lex.curr_token == tok_asm_ext) {
    token->variant = ctv_asm_string;
    token->asm_text = lex.curr_token_asm_text;
  } else if (has_constant(lex.curr_token)) {
    token->variant = ctv_constant;
    token->constant = alloc_cached_constant(lex.curr_token_constant);
  }
  return token;
}

void make_current(const cached_token& token) {
  lex.curr_token = token.kind;
  lex.curr_token_position = error_position = token.position;
  lex.curr_token_end_position = token.end_position;
  lex.curr_token_sequence_number = token.sequence_number;
  lex.curr_token_origin_sequence_number = token.origin_sequence_number;
  lex.curr_token_cached_entry = token.cached_entry;
  lex.curr_token_start = token.spelling;
  lex.curr_token_end = token.spelling ? token.spelling + token.spelling_length - 1 : nullptr;
  lex.curr_token_length = token.spelling_length;
  lex.curr_token_text_stays = true;
  lex.curr_token_is_inert = token.is_inert;
  lex.comment_before_token = token.comment_before;
  lex.blank_before_token = token.blank_before;
  if (token.variant == ctv_identifier || token.kind == tok_ptr_to_member) lex.curr_token_locator = token.locator;
  if (token.variant == ctv_constant) lex.curr_token_constant = token.constant->constant;
  if (token.variant == ctv_asm_string) lex.curr_token_asm_text = token.asm_text;
}

void prepend_to_rescan_list(token_cache& cache) {
  if (!cache.first) return;
  cache.last->next = lex.rescan_list;
  lex.rescan_list = cache.first;
  cache = {};
  lex.token_sources_pending = true;
}

// --db_ocl=-atcts: bodies, template declarations and other tokens that are kept.
void db_token_cache(const token_cache& cache) {
  static constexpr const char* kVariants[] = {"none",     "identifier",     "constant",   "pragma",
                                              "pp_token", "extracted_body", "asm_string", "sentinel"};
  FILE* out = diag.debug_output_file;
  uint32_t tokens = 0, pragmas = 0;
  for (const cached_token* t = cache.first; t; t = t->next) ++(t->variant == ctv_pragma ? pragmas : tokens);
  fprintf(out, "token cache\ntoken_count: %u\npragma_count: %u\n", tokens, pragmas);
  uint32_t number = 0;
  for (const cached_token* t = cache.first; t; t = t->next) {
    fprintf(out, "Token %u:\n  kind: %s%s%s\n  sequence_number: %u\n  extra_info_kind: %s\n", number++,
            token_kind_names[t->kind], t->variant == ctv_identifier ? " " : "",
            t->variant == ctv_identifier ? t->locator.header->name : "", t->sequence_number, kVariants[t->variant]);
    for (const pending_pragma* p = t->variant == ctv_pragma ? t->pragmas : nullptr; p; p = p->next)
      fprintf(out, "  Pragma: %s\n", p->text);
  }
}

} // namespace

bool get_token_from_caches() {
  for (;;) {
    if (cached_token* token = lex.rescan_list) {
      lex.rescan_list = token->next;
      if (token->variant == ctv_pragma) append_pending_pragmas(token->pragmas);
      else make_current(*token);
      bool is_pragma = token->variant == ctv_pragma;
      free_cached_token(token);
      if (is_pragma) continue;
      return true;
    }
    if (lex.reusable_caches.empty()) {
      lex.token_sources_pending = false;
      return false;
    }
    reusable_cache_entry& entry = lex.reusable_caches.back();
    cached_token* token = entry.cursor;
    if (!token) {                                        // the source ended before the cache did
      lex.curr_token = tok_end_of_source;
      lex.curr_token_position = error_position = lex.curr_token_end_position;
      lex.curr_token_start = nullptr;
      return true;
    }
    if (token->kind == tok_end_of_source) {              // stays
      make_current(*token);
      return true;
    }
    entry.cursor = token->next;
    if (token->variant == ctv_pragma) {
      append_pending_pragmas(copy_pragma_list(token->pragmas));
      continue;
    }
    make_current(*token);
    return true;
  }
}

void cache_curr_token(token_cache& cache) {
  if (lex.curr_token_pragmas && !lex.pp_token_mode && !scan.newline_is_token) {
    cached_token* pragmas = alloc_cached_token();
    pragmas->variant = ctv_pragma;
    pragmas->pragmas = lex.curr_token_pragmas;
    lex.curr_token_pragmas = lex.last_token_pragma = nullptr;
    append(cache, pragmas);
  }
  append(cache, copy_of_curr_token());
}

void terminate_token_cache(token_cache& cache) {
  cached_token* end = alloc_cached_token();
  end->kind = tok_end_of_source;
  end->position = end->end_position = lex.curr_token_position;
  if (cache.last) end->sequence_number = end->origin_sequence_number = cache.last->sequence_number;
  append(cache, end);
  if (is_traced("atcts")) db_token_cache(cache);
}

void discard_token_cache(token_cache& cache) {
  for (const reusable_cache_entry& entry : lex.reusable_caches)
    if (cache.first && entry.first == cache.first) {     // still being read
      cache = {};
      return;
    }
  while (cached_token* token = cache.first) {
    cache.first = token->next;
    free_cached_token(token);
  }
  cache = {};
}

token_cache copy_of_token_cache(const token_cache& cache, const cached_token* end) {
  token_cache result{};
  for (const cached_token* token = cache.first; token != end; token = token->next) {
    cached_token* copy = alloc_cached_token();
    *copy = *token;
    copy->next = nullptr;
    if (token->variant == ctv_constant) copy->constant = alloc_cached_constant(token->constant->constant);
    if (token->variant == ctv_pragma) copy->pragmas = copy_pragma_list(token->pragmas);
    append(result, copy);
  }
  return result;
}

void rescan_cached_tokens(token_cache& cache) {
  if (!cache.first) return;
  cache_curr_token(cache);
  prepend_to_rescan_list(cache);
  get_token();
}

token_replay::token_replay(const token_cache& cache)
    : error_position_(error_position), rescan_list_(lex.rescan_list), caches_(lex.reusable_caches.size()) {
  lex.curr_token_pragmas = lex.last_token_pragma = nullptr;
  lex.rescan_list = nullptr;
  lex.reusable_caches.push_back({cache.first, cache.first});
  lex.token_sources_pending = true;
  push_stop_token_set();
  get_token();
}

token_replay::~token_replay() {
  pop_stop_token_set();
  lex.reusable_caches.resize(caches_);
  while (cached_token* token = lex.rescan_list) {
    lex.rescan_list = token->next;
    free_cached_token(token);
  }
  lex.rescan_list = rescan_list_;
  lex.token_sources_pending = true;
  static_cast<current_token&>(lex) = token_;
  error_position = error_position_;
}

void split_right_shift() {
  lex.curr_token = tok_gt;
  ++lex.curr_token_sequence_number;
  unget_token();
  --lex.curr_token_sequence_number;
}

void check_end_of_template_list() {
  const bool is_second_half = lex.curr_token == tok_gt && lex.curr_token_sequence_number % 2;
  if (is_second_half && !opt.cplusplus11_mode) error_at(msg_space_needed_between_greater_thans, lex.curr_token_position);
}

// --- Looking ahead ---

void unget_token() {
  token_cache current{};
  cache_curr_token(current);
  prepend_to_rescan_list(current);
}

token_kind next_token(symbol_header*& name) {
  if (const cached_token* next = lex.rescan_list; next && next->variant != ctv_pragma) {
    name = next->variant == ctv_identifier ? next->locator.header : nullptr;
    return next->kind;
  }
  source_position saved = error_position;
  token_cache current{};
  cache_curr_token(current);
  token_kind next = get_token();
  name = next == tok_identifier ? lex.curr_token_locator.header : nullptr;
  rescan_cached_tokens(current);
  error_position = saved;
  return next;
}

token_kind next_token() {
  symbol_header* name;
  return next_token(name);
}

token_kind next_two_tokens(token_kind kind, token_kind& second) {
  source_position saved = error_position;
  token_cache cache{};
  cache_curr_token(cache);
  token_kind next = get_token();
  second = next == kind ? next_token() : tok_error;
  rescan_cached_tokens(cache);
  error_position = saved;
  return next;
}

bool curr_token_is_identifier_named(const char* text) {
  return lex.curr_token == tok_identifier && !strcmp(lex.curr_token_locator.header->name, text);
}

// --- Caching streams ---

void cache_token_stream_until_matching_token(token_cache& cache) {
  const cache_scan scan_of_cache;
  const bool is_block = lex.curr_token == tok_lbrace;      // which ends where it does, whatever is open in it
  int nesting = 0;
  do {
    if (is_block ? lex.curr_token == tok_lbrace : opens_bracket(lex.curr_token)) ++nesting;
    if ((is_block ? lex.curr_token == tok_rbrace : closes_bracket(lex.curr_token)) && --nesting == 0) break;
    cache_curr_token(cache);
    get_token();
  } while (lex.curr_token != tok_end_of_source);
}

// False: these tokens are new.
static bool skip_replayed_group() {
  if (lex.rescan_list || lex.reusable_caches.empty()) return false;
  cached_token*& cursor = lex.reusable_caches.back().cursor;
  int nesting = 1;
  for (cached_token* t = cursor; t && t->kind != tok_end_of_source; t = t->next) {
    if (t->variant == ctv_pragma) continue;
    nesting += opens_bracket(t->kind) - closes_bracket(t->kind);
    if (nesting) continue;
    cursor = t;
    get_token();
    return true;
  }
  return false;
}

void skip_group() {
  if (!opens_bracket(lex.curr_token) || skip_replayed_group()) return;
  token_cache skipped{};
  cache_token_stream_until_matching_token(skipped);
  discard_token_cache(skipped);
}

void cache_token_stream(token_cache& cache, const stop_token_set& stop) {
  const cache_scan scan_of_cache;
  while (lex.curr_token != tok_end_of_source && !stop.counts[lex.curr_token]) {
    if (opens_bracket(lex.curr_token)) cache_token_stream_until_matching_token(cache);
    if (lex.curr_token == tok_end_of_source) break;
    cache_curr_token(cache);
    get_token();
  }
  error_position = lex.curr_token_position;
}

// --- Text ---

std::string cached_token_text(const cached_token& token) {
  switch (token.variant) {
    case ctv_pp_token: return std::string(token.spelling, token.spelling_length);
    case ctv_identifier: return token.locator.header->name;
    case ctv_pragma: return "";
    case ctv_asm_string: return std::string("__asm {") + token.asm_text + "}";
    case ctv_constant: {
      if (token.kind == tok_true || token.kind == tok_false) return token_kind_names[token.kind];
      text_output_control out;
      out.c_source_form = true;
      constant_to_text(&token.constant->constant, false, out);
      return std::move(out.text);
    }
    default: return token_kind_names[token.kind];
  }
}

std::string curr_token_text() {
  if (lex.curr_token == tok_identifier) return lex.curr_token_locator.header->name;
  if (lex.curr_token == tok_error) return "<placeholder error token>";
  if (lex.curr_token_start) return std::string(lex.curr_token_start, lex.curr_token_length);
  cached_token* token = copy_of_curr_token();
  std::string text = cached_token_text(*token);
  free_cached_token(token);
  return text;
}

std::string token_cache_text(const token_cache& cache) {
  std::string text;
  for (const cached_token* token = cache.first; token; token = token->next) {
    if (token->kind == tok_end_of_source) break;
    if (!text.empty() && token->kind != tok_comma && token->kind != tok_semicolon) text += ' ';
    text += cached_token_text(*token);
  }
  return text;
}

} // namespace fe
