// Tokens. The lexer hands out one token at a time: `lex` holds the current one. get_token replaces it.
#pragma once
#include <string>
#include <vector>
#include "frontend/diagnostics/report.h"
#include "frontend/il/expr.h"
#include "frontend/symbols/symbol.h"

namespace fe {

enum token_kind : uint16_t {
#define FE_TOKEN(value, name, text) tok_##name = value,
#include "frontend/lexer/tokens.def"
#undef FE_TOKEN
  tok_last
};
extern const char* const token_kind_names[tok_last + 1]; // display texts
bool token_kind_is_word(token_kind kind);                // a keyword that may stand for a name
inline bool has_constant(token_kind kind) {
  return (kind >= tok_float_constant && kind <= tok_string_literal) || kind == tok_uuid || kind == tok_true ||
         kind == tok_false;
}
inline bool opens_bracket(token_kind kind) { return kind == tok_lparen || kind == tok_lbracket || kind == tok_lbrace; }
inline bool closes_bracket(token_kind kind) { return kind == tok_rparen || kind == tok_rbracket || kind == tok_rbrace; }

enum cached_token_variant : uint8_t {
  ctv_none, ctv_identifier, ctv_constant, ctv_pragma, ctv_pp_token, ctv_asm_string
};

struct cached_constant { il_constant constant; cached_constant* next_free; };

// A token kept for later: in a token cache or on the list of tokens to read again.
struct cached_token {
  cached_token* next;
  source_position position, end_position;
  token_kind kind;
  cached_token_variant variant;
  uint32_t sequence_number, origin_sequence_number;
  cached_token* cached_entry;        // itself in a counted cache, else where the token came from
  const char* spelling;              // as lex.curr_token_start, and a text that stays
  uint32_t spelling_length;
  bool is_inert : 1, comment_before : 1, blank_before : 1;
  union {
    fe::locator locator;             // identifier
    cached_constant* constant;
    pending_pragma* pragmas;  // that preceded the token
    const char* asm_text;
  };
};

// Tokens kept for later. Read by one rescan (rescan_cached_tokens) or many (token_replay).
struct token_cache {
  cached_token *first, *last;
};

struct reusable_cache_entry {          // a cache being read that stays
  cached_token *first, *cursor;
};

// Where error recovery stops: kinds whose counter is positive.
struct stop_token_set { uint8_t counts[tok_last]; };

// The token that the parser is at. It is a part of `lex`, so that whoever reads other tokens in between can keep it.
struct current_token {
  token_kind curr_token = tok_error;
  source_position curr_token_position{};
  source_position curr_token_end_position{};             // of the last character
  source_position last_token_end_position{};             // of the token before it
  const char* curr_token_start = nullptr;                // first character of its text; null: it has none of its own
  const char* curr_token_end = nullptr;                  // last character
  uint32_t curr_token_length = 0;                        // set when curr_token_start is
  bool curr_token_text_stays = false;                    // until the end of the run
  locator curr_token_locator{};                          // identifiers
  il_constant curr_token_constant{};                     // literals
  const char* curr_token_asm_text = nullptr;
  bool curr_token_is_inert = false;                      // met while its macro was being expanded
  uint32_t curr_token_sequence_number = 0;               // grows by 2 a source token, so that ">>" can be split
  uint32_t curr_token_origin_sequence_number = 0;
  cached_token* curr_token_cached_entry = nullptr;
  bool comment_before_token = false;
  bool blank_before_token = false;
  pending_pragma* curr_token_pragmas = nullptr;          // read before it and not yet dealt with
  pending_pragma* last_token_pragma = nullptr;           // the last of them
};

struct lex_state : current_token {  // of a translation unit
  uint32_t last_token_sequence_number_used = 0;
  uint32_t curr_seq_number = 0;                          // of the current line
  bool double_is_keyword = false;                        // from the start, not by an extension

  // How tokens are read.
  bool pp_token_mode = false;                            // texts stay as they are: no constants, no messages
  bool keywords_disabled = false;
  bool in_token_cache_scan = false;
  bool at_declaration_end = false;                       // by declaration_end

  // Tokens that come before the source's.
  bool token_sources_pending = false;                    // there may be some
  cached_token* rescan_list = nullptr;
  std::vector<reusable_cache_entry> reusable_caches;
  cached_token* avail_cached_tokens = nullptr;
  cached_constant* avail_cached_constants = nullptr;
  std::vector<stop_token_set> stop_tokens{1};            // the innermost last
};
extern thread_local lex_state& lex;

void keyword_init();                                     // enters the keywords of the run's dialect

token_kind get_token();                                  // reads the next token into lex
void get_guid_token();                                   // in uuid(...): a GUID without quotes is a string, too
void keep_or_drop_tokens();                              // (names/) at __if_exists, and leads behind it

// While this is there, a declaration reads on behind its last token: a precompiled header can end here.
class declaration_end {
 public:
  explicit declaration_end(bool is_file_scope) { lex.at_declaration_end = is_file_scope; }
  ~declaration_end() { lex.at_declaration_end = false; }
};

// Looking ahead. The current token stays.
token_kind next_token();
token_kind next_token(symbol_header*& name);             // name: of an identifier, else null
token_kind next_two_tokens(token_kind kind, token_kind& second); // second: only when the next is `kind`, else tok_error
void unget_token();                                      // get_token delivers the current one again

bool match_token(token_kind kind);                       // skips it when it is there
bool required_token(token_kind kind,
                    message_id missing);  // or else reports it, recovers, and is true when it came after all
bool required_token_no_advance(token_kind kind, message_id missing);
bool required_name(locator& name, message_id missing);   // false: none stood here; it's reported, the next one skipped

// Skipping after an error.
inline uint8_t& stop_count(token_kind kind) { return lex.stop_tokens.back().counts[kind]; }
inline void push_stop_token_set() { lex.stop_tokens.emplace_back(); }
inline void pop_stop_token_set() { lex.stop_tokens.pop_back(); }
void flush_tokens(bool warn = true);
void flush_tokens_with_stop_tokens(const stop_token_set& stop, bool warn);
void required_rparen_behind_value();                    // skips more values: int i(1, 2); if (a b) { }
void flush_until_matching_token();                       // from an opening bracket to its partner, if that isn't far

// Token caches.
class cache_scan {  // While tokens are kept, __if_exists stays one of them: what exists is known when they are read.
 public:
  cache_scan() { lex.in_token_cache_scan = true; }
  ~cache_scan() { lex.in_token_cache_scan = outer_; }
  cache_scan(const cache_scan&) = delete;

 private:
  const bool outer_ = lex.in_token_cache_scan;
};
void cache_curr_token(token_cache& cache);
void terminate_token_cache(token_cache& cache);          // an end of source behind its tokens
void discard_token_cache(token_cache& cache);
token_cache copy_of_token_cache(const token_cache& cache, const cached_token* end = nullptr);       // up to that one
void rescan_cached_tokens(token_cache& cache);           // its tokens come first, then the current one; empties it
void cache_token_stream(token_cache& cache, const stop_token_set& stop); // up to a stop token outside brackets

// Reads a cache that stays as if there were nothing else: behind its last token comes an end of source, however often
// it's read. At the end all is as before, wherever the reader stopped.
class token_replay {
 public:
  explicit token_replay(const token_cache& cache);       // terminated
  ~token_replay();
  token_replay(const token_replay&) = delete;

 private:
  current_token token_ = lex;
  source_position error_position_;
  cached_token* rescan_list_;
  size_t caches_;
};

void split_right_shift();                                // ">>" becomes ">", and another one comes next
void check_end_of_template_list();                       // C++98: at ">" that isn't that other one
void cache_token_stream_until_matching_token(token_cache& cache);
void skip_group();                                       // from an opening bracket to its partner, wherever that is
bool curr_token_is_identifier_named(const char* text);

std::string curr_token_text();                           // for messages
std::string token_cache_text(const token_cache& cache);
std::string cached_token_text(const cached_token& token);

} // namespace fe
