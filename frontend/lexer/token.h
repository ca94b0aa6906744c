// Tokens. The lexer hands out one token at a time: `lex` holds the current one. get_token replaces it.
#pragma once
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

enum cached_token_variant : uint8_t {
  ctv_none, ctv_identifier, ctv_constant, ctv_pragma, ctv_pp_token, ctv_extracted_body, ctv_asm_string,
  ctv_rescan_sentinel
};

struct cached_constant { il_constant constant; };        // free ones are linked by constant.next

// A token kept for later: in a token cache or on the list of tokens to read again.
struct cached_token {
  cached_token* next;
  source_position position, end_position;
  token_kind kind;
  cached_token_variant variant;
  uint32_t sequence_number, origin_sequence_number;
  cached_token* cached_entry;        // itself in a counted cache, else where the token came from
  union {
    fe::locator locator;             // identifier
    cached_constant* constant;
    pending_pragma* pragmas;         // that preceded the token
    struct { const char *text_start, *text_end; };       // pp_token: first and last character of a copy
    struct { void* extracted_entity; cached_token* replacement; };
    const char* asm_text;
  };
};

struct lex_state {                   // of a translation unit
  token_kind curr_token = tok_error;
  source_position curr_token_position{};
  source_position curr_token_end_position{};             // of the last character
  const char* curr_token_start = nullptr;                // first character in the line buffer; null from a cache
  const char* curr_token_end = nullptr;                  // last character
  uint32_t curr_token_length = 0;                        // set when curr_token_start is
  locator curr_token_locator{};                          // identifiers
  il_constant curr_token_constant{};                     // literals
  const char* curr_token_asm_text = nullptr;
  bool curr_token_is_inert = false;                      // never macro-expanded again
  bool curr_token_is_temporarily_inert = false;          // not in the expansion that made it
  uint32_t curr_token_sequence_number = 0;               // grows by 2 a source token, so that ">>" can be split
  uint32_t curr_token_origin_sequence_number = 0;
  cached_token* curr_token_cached_entry = nullptr;
  bool comment_before_token = false;
  bool blank_before_token = false;
  pending_pragma* curr_token_pragmas = nullptr;
  uint32_t last_token_sequence_number_used = 0;
  uint32_t curr_seq_number = 0;                          // of the current line
  bool double_is_keyword = false;                        // from the start, not by an extension
};
extern lex_state& lex;

void keyword_init();                                     // enters the keywords of the run's dialect

token_kind get_token();                                  // reads the next token into lex

} // namespace fe
