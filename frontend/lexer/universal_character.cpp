// Characters written as \u and \U with their code point.
#include <algorithm>
#include <iterator>

#include "frontend/base/settings.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/il_state.h"
#include "frontend/lexer/literal.h"

namespace fe {
namespace {

struct identifier_range { uint16_t first, last; bool cannot_begin; };
constexpr identifier_range kIdentifierRanges[] = {
#include "frontend/lexer/identifier_ranges.inc"
};

message_id problem_in_identifier(uint32_t code, bool at_start) {
  auto range = std::lower_bound(std::begin(kIdentifierRanges), std::end(kIdentifierRanges), code,
                                [](const identifier_range& r, uint32_t c) { return r.last < c; });
  if (range == std::end(kIdentifierRanges) || code < range->first) return msg_universal_char_not_allowed_in_id;
  return range->cannot_begin && at_start ? msg_universal_char_cannot_begin_id : message_id(0);
}

bool is_basic(uint32_t code) {
  return (code >= ' ' && code < 0x7f && code != '$' && code != '@' && code != '`') || (code >= '\t' && code <= '\f');
}

message_id problem(uint32_t code, universal_character_place place) {
  bool in_identifier = place != in_literal;
  bool cplusplus = is_cplusplus(), old_cplusplus = cplusplus && !opt.cplusplus11_mode && !opt.uliterals;
  if (old_cplusplus) {
    if (!is_basic(code) && (code < 0x20 || (code >= 0x7f && code < 0xa0)))
      return msg_universal_char_value_invalid;
  } else {
    if (code >= 0xd800 && code < 0xe000) return msg_universal_char_is_surrogate;
    if (code > 0x10ffff) return msg_universal_char_not_code_point;
  }
  bool is_reserved = cplusplus ? (in_identifier || old_cplusplus) && is_basic(code)
                   : code == '$' ? in_identifier && opt.dollar
                                 : code < 0xa0 && code != '@' && code != '`';
  if (is_reserved) return msg_universal_char_in_basic_set;
  return in_identifier ? problem_in_identifier(code, place == at_identifier_start) : message_id(0);
}

} // namespace

uint32_t read_universal_character_name(const char*& p, universal_character_place place, const source_position* at) {
  uint32_t code = 0;
  const char* start = p - 1;
  int digits = *p++ == 'u' ? 4 : 8;
  for (; digits && hex_digit(*p) >= 0; --digits) code = code * 16 + hex_digit(*p++);
  if (!at) return code;
  if (digits) error_at(msg_bad_universal_char, {at->seq, uint16_t(at->column + (p - start))});
  else if (message_id m = problem(code, place)) diag_at(diag.strict_mode_severity, m, *at);
  return code;
}

const char* read_spelled_identifier(const char* start, const char* p, std::string& name) {
  il.header.universal_char_names_used = true;
  name.assign(start, p);
  bool reports = !scan.skipping_conditional_group && !scan.depth;      // a macro's text was seen before
  while (is_identifier_char(*p) || starts_universal_character(p)) {
    if (*p != '\\') {
      name += *p++;
      continue;
    }
    source_position at = position_of(p);
    universal_character_place place = p == start ? at_identifier_start : in_identifier;
    uint32_t code = read_universal_character_name(++p, place, reports ? &at : nullptr);
    char canonical[11];
    snprintf(canonical, sizeof canonical, code > 0xffff ? "\\U%08x" : "\\u%04x", code);
    name += canonical;
  }
  return p;
}

} // namespace fe
