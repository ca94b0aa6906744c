/*
 * Splits source text into preprocessing tokens, read from the current line or from a stack of text
 * layers above it. next_pp_token() takes tokens from next_raw_token() and offers identifiers to
 * the macro expander until one stays. next_raw_token() moves scan.cursor by character class: a
 * newline calls next_line(), an end mark pops a layer, and a '#' that opens a line goes to
 * pp_directive(). next_line() points the shared scan state at the file's own bytes, or at
 * scan.joined_line when the line had to be rewritten. lexical_analysis_init() must fill the
 * character table before any of this.
 */
#include <algorithm>
#include <cstring>
#include <utility>

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/table_use.h"
#include "frontend/lexer/directive.h"
#include "frontend/lexer/input_stack.h"
#include "frontend/lexer/lexer.h"
#include "frontend/lexer/literal.h"
#include "frontend/lexer/macro.h"
#include "frontend/lexer/pp_output.h"
#include "frontend/lexer/pragma.h"
#include "frontend/symbols/symbol_entry.h"

namespace fe {
namespace {

// next_raw_token() switches on these. cc_mark is the zero byte, which introduces a mark in a
// layer's text. cc_other has no case of its own: such a byte begins a universal character name or
// becomes tok_error.
enum char_class_code : uint8_t {
  cc_other,
  cc_blank,
  cc_newline,
  cc_mark,
  cc_letter,
  cc_digit,
  cc_quote,
  cc_slash,
  cc_hash,
  cc_dot,
  cc_return,
  cc_punctuator
};

constexpr uint32_t kMaxLayers = 1000;
constexpr char kTrigraphs[] = "=(/)'<!>-", kMeant[] = "#[\\]^{|}~";

// Must name the same characters as cc_blank in the table, since next_raw_token() enters on the
// class and goes on with this test. The carriage return is left out because it has a class and a
// message of its own.
bool is_blank(char c) { return c == ' ' || c == '\t' || c == '\v' || c == '\f'; }

} // namespace

void lexical_analysis_init() {
  for (const char* c = " \t\v\f"; *c; ++c) scan.char_class[uint8_t(*c)] = cc_blank;
  for (const char* c = "!%&()*+,-:;<=>?[]^{|}~"; *c; ++c) scan.char_class[uint8_t(*c)] = cc_punctuator;
  for (int c = 'a'; c <= 'z'; ++c) scan.char_class[c] = scan.char_class[c - 'a' + 'A'] = cc_letter;
  for (int c = '0'; c <= '9'; ++c) scan.char_class[c] = cc_digit;
  scan.char_class['_'] = cc_letter;
  if (opt.dollar) scan.char_class['$'] = cc_letter;
  scan.char_class['\n'] = cc_newline;
  scan.char_class['\r'] = cc_return;
  scan.char_class[0] = cc_mark;
  scan.char_class['"'] = scan.char_class['\''] = cc_quote;
  scan.char_class['/'] = cc_slash;
  scan.char_class['#'] = cc_hash;
  scan.char_class['.'] = cc_dot;
  // Derived from the classes, so it has to come after every letter and digit is set, '$' included.
  for (int c = 0; c < 256; ++c)
    scan.is_identifier_char[c] = scan.char_class[c] == cc_letter || scan.char_class[c] == cc_digit;
  if (opt.variadic_macros) find_symbol("__VA_ARGS__", 11, scan.va_args);
  scan.universal_characters = is_cplusplus() || opt.c99_mode;
  scan.line_comments = is_cplusplus() || opt.c99_mode || opt.gnu_c_mode || opt.microsoft_mode;
}

// --- Positions and text ---

source_position position_of(const char* p) {
  uint32_t seq = lex.curr_seq_number;
  size_t column = p - scan.line_start + 1;
  const auto& changes = scan.line_changes;
  // The binary search relies on line_changes being in the order of the text, which holds because
  // they are appended from left to right.
  auto after = std::upper_bound(changes.begin(), changes.end(), p,
                                [](const char* place, const line_change& change) { return place < change.at; });
  if (after != changes.begin()) {
    seq = after[-1].seq;
    column = p - after[-1].at + after[-1].columns + 1;
  }
  // A column too large for 16 bits stays at 65535 instead of wrapping round.
  return {seq, uint16_t(column < 0xffff ? column : 0xffff)};
}

source_position position_of(const pp_token& t) {
  if (!t.from_macro) return position_of(t.start);
  // Looks at the layer on top now, so ask for the position before reading on: the next token may
  // pop the layer that t.start points into.
  if (scan.depth && scan.layers[scan.depth - 1].origin) {
    const text_layer& layer = scan.layers[scan.depth - 1];
    return {layer.origin.seq, uint16_t(layer.origin.column + (t.start - layer.text.c_str()))};
  }
  return scan.invocation_position;
}

std::string spelling(const pp_token& t) { return std::string(t.start, t.end); }

message_id problem_of(const pp_token& t) {
  // Outside skipped groups an error token is one character long, or two when a prefix stands
  // before a lone quote. The length alone is therefore enough to tell the prefixed quote from a
  // bad character.
  const bool is_quote = *t.start == '"' || *t.start == '\'' || t.end - t.start == 2;      // L"
  return is_quote ? msg_missing_closing_quote : msg_bad_token;
}

void remark_bad_token(const pp_token& t) {
  if (t.kind == tok_error) remark_at(problem_of(t), position_of(t));
}

// --- Layers ---

text_layer& push_layer(symbol* macro) {
  // Only prepares the layer. The depth grows in start_layer(), which leaves the caller time to
  // fill in the text while scan.cursor still reads the old one.
  if (scan.depth == kMaxLayers) catastrophe_here(msg_program_too_complicated);
  // Popped layers stay in scan.layers and are used again, so what an earlier use left behind is
  // cleared below.
  if (scan.depth == scan.layers.size()) scan.layers.emplace_back();
  text_layer& layer = scan.layers[scan.depth];
  layer.macro = macro;
  layer.definition = macro ? macro->macro : nullptr;
  layer.stops = false;
  layer.origin = null_source_position;
  layer.text.clear();
  layer.pastes.clear();
  layer.lines.clear();
  layer.next_paste = 0;
  return layer;
}

// The text must end with an end mark and must not move while the layer is open, because the cursor
// points into it.
void start_layer(text_layer& layer, const char* text) {
  layer.resume = scan.cursor;
  scan.cursor = text;
  // Counts the layers now open for this definition. pop_layer() takes the count off through
  // layer.definition and not through the symbol, so both touch the same definition even if the
  // symbol gets another one meanwhile.
  if (layer.definition) ++layer.definition->active;
  ++scan.depth;
}

void pop_layer() {
  text_layer& layer = scan.layers[--scan.depth];
  if (layer.definition) --layer.definition->active;
  scan.cursor = layer.resume;
}

void insert_text(const std::string& text) {
  text_layer& layer = push_layer(nullptr);
  layer.text = text;
  // The mark is appended before c_str() is taken, since appending can move the buffer.
  append_mark(layer.text, mark_end);
  start_layer(layer, layer.text.c_str());
}

// Tells whether the next character that is neither blank nor in a comment is a '('. It only looks:
// p and depth are local, and no layer is popped and no line read.
bool next_is_paren() {
  const char* p = scan.cursor;
  for (uint32_t depth = scan.depth; depth > 0;) {
    if (is_blank(*p)) ++p;
    else if (*p == 0 && p[1] == mark_sep) p += 2;
    else if (*p == 0 && p[1] == mark_end) {
      const text_layer& layer = scan.layers[--depth];
      // A layer that stops is a closed piece of text, so a '(' below it doesn't count.
      if (layer.stops) return false;
      p = layer.resume;
    } else {
      return *p == '(';
    }
  }
  // While newlines are tokens the look ends with the line; a null file_end stands for that.
  const char* file_end = scan.newline_is_token ? nullptr : input_stack.end_of_current_text();
  for (;;) {
    if (is_blank(*p) || *p == '\r') {
      ++p;
    } else if (*p == '\n') {
      if (!file_end) return false;
      // After the current line the look goes on in the file's unread bytes. Those aren't joined
      // yet, which is why a backslash before a newline has to be skipped here as well.
      if (p == scan.line_end) p = input_stack.top().next_line;
      else ++p;
      if (p >= file_end) return false;
    } else if (*p == '\\' && p[1] == '\n') {
      p += 2;
    } else if (*p == '/' && p[1] == '*') {
      const char* end = strstr(p + 2, "*/");
      // A comment that a copied line doesn't end goes on in the file.
      if (!end && file_end && scan.line_start == scan.joined_line.c_str())
        end = strstr(input_stack.top().next_line, "*/");
      if (!end) return false;
      p = end + 2;
    } else if (*p == '/' && p[1] == '/' && scan.line_comments) {
      while (*p != '\n' || (p[-1] == '\\' && p + 1 < file_end)) ++p;
    } else {
      return *p == '(';
    }
  }
}

// --- Lines ---

// These dialects take zero bytes: join_line() writes the line without them.
static bool accepts_nulls() { return is_gnu_mode() || opt.microsoft_mode; }

// A zero byte would be taken for a mark. The line is the last one read.
static void replace_nulls(char* start, const char* newline) {
  if (!input_stack.top().text->has_nulls || accepts_nulls()) return;
  bool reported = false;
  // The blank is written into the file's own text in the loop's step, so memchr() moves on to the
  // next zero byte. Only the first one of a line is reported.
  for (char* p = start; (p = static_cast<char*>(memchr(p, 0, newline - p))); *p = ' ') {
    if (!reported) error_at(msg_bad_source_char, {scan.seq_number_last_read, uint16_t(p - start + 1)});
    reported = true;
  }
}

// Follows a line from its start, to tell which zero bytes stand in literals.
struct literal_finder {
  char quote = 0;                      // '*': in a comment
  bool is_escaped = false;
  const bool is_include;

  explicit literal_finder(const char* line) : is_include(begins_include(line)) {}
  static bool begins_include(const char* line) {
    const char* word = line + strspn(line, " \t");
    if (*word != '#') return false;
    word += 1 + strspn(word + 1, " \t");
    // Compares beginnings only, so "include_next" counts too.
    return !strncmp(word, "include", 7) || !strncmp(word, "import", 6);
  }

  // The order of the tests matters: a backslash in a header name is no escape, and a quote in a
  // comment opens nothing.
  void pass(const char* p) {
    if (is_include && (quote == '>' || (!quote && *p == '<'))) quote = *p == '>' ? 0 : '>';
    else if (quote == '*') quote = p[0] == '/' && p[-1] == '*' ? 0 : quote;
    else if (is_escaped) is_escaped = false;
    else if (quote) is_escaped = *p == '\\', quote = *p == quote ? 0 : quote;
    else if (*p == '"' || *p == '\'') quote = *p;
    else if (*p == '/' && (p[1] == '*' || p[1] == '/')) quote = '*';
  }
  bool in_literal() const { return quote && quote != '*'; }
};

// What stands for the zero byte at `at`: in a literal its escape, elsewhere a blank.
static const char* text_for_null(literal_finder& finder, const source_position& at, bool& reported) {
  // GNU mode keeps a zero byte in a literal; Microsoft mode drops it there. Zero bytes in comments
  // aren't reported.
  const bool is_kept = finder.in_literal() && !opt.microsoft_mode;
  if (finder.quote != '*' && !reported) {
    const auto in_text = finder.is_include ? msg_null_char_in_header_name : msg_null_char_in_string;
    warning_at(is_kept ? in_text : msg_null_char_ignored, at);
    reported = true;
  }
  if (!is_kept) return finder.in_literal() ? "" : " ";
  // A backslash just before the zero byte is already in the line, so only the digits are added.
  // There are three because an octal escape takes no more: a digit that follows in the source
  // stays a character of its own.
  return std::exchange(finder.is_escaped, false) ? "000" : "\\000";
}

// Copies the physical lines of a continued line together, and replaces trigraphs and zero bytes.
static const char* join_line(const char* start, const char* newline, const char* file_end) {
  bool trigraphs = input_stack.top().text->may_have_trigraphs;
  const bool nulls = input_stack.top().text->has_nulls && accepts_nulls();
  literal_finder finder(start);
  std::string& line = scan.joined_line;
  // Places are kept as offsets while the line grows, because growth can move its buffer. They
  // become pointers once the last newline is in.
  struct change { size_t at; uint32_t seq; uint16_t columns; };
  std::vector<change> changes;
  line.clear();
  for (;;) {
    const char* from = start;
    // Where this physical line begins in the joined one. The search for a final backslash mustn't
    // run back into the line before.
    const size_t first = line.size();
    bool reported = false;
    for (const char* p = start; (trigraphs || nulls) && p < newline; ++p) {
      if (!*p) {
        line.append(from, p);
        line += text_for_null(finder, {scan.seq_number_last_read, uint16_t(p - start + 1)}, reported);
        from = p + 1;
        changes.push_back({line.size(), scan.seq_number_last_read, uint16_t(from - start)});
        continue;
      }
      if (nulls) finder.pass(p);
      // The test of p[2] for zero is needed because strchr() would find the string's own ending
      // zero and call it a match.
      const bool may_be_one = trigraphs && p + 2 < newline && p[0] == '?' && p[1] == '?' && p[2];
      const char* meant = may_be_one ? strchr(kTrigraphs, p[2]) : nullptr;
      if (!meant) continue;
      if (!opt.trigraphs) {
        if (!input_stack.warned_of_trigraphs)
          warning_at(msg_trigraphs_disabled, {scan.seq_number_last_read, uint16_t(p - start + 1)});
        input_stack.warned_of_trigraphs = true;
        // One look is enough when trigraphs are off: the rest of the logical line is searched for
        // zero bytes only.
        trigraphs = false;
        continue;
      }
      line.append(from, p);
      line += kMeant[meant - kTrigraphs];
      from = p + 3;
      changes.push_back({line.size(), scan.seq_number_last_read, uint16_t(from - start)});
      // Together with the loop's own step this passes all three characters.
      p += 2;
    }
    line.append(from, newline);
    size_t end = line.size();
    while (end > first && is_blank(line[end - 1])) --end;
    if (end == first || line[end - 1] != '\\') break;
    if (end < line.size()) {
      // Counts back from the newline to the backslash in the source, for its column. With "a\" and
      // two blanks, line.size() - end is 2, so the backslash is 3 before the newline, in column 2.
      const char* backslash = newline - (line.size() - end) - 1;
      if (*backslash == '/') backslash -= 2;              // of a trigraph
      source_position at{scan.seq_number_last_read, uint16_t(std::min<size_t>(backslash - start + 1, 0xffff))};
      // GNU mode splices in spite of the blanks. Elsewhere the backslash stays in the text and the
      // line ends here.
      if (!is_gnu_mode()) {
        warning_at(msg_backslash_space_is_no_splice, at);
        break;
      }
      warning_at(msg_space_in_line_splice_ignored, at);
    }
    line.resize(end - 1);
    start = newline + 1;
    if (start >= file_end) {
      bool lenient = is_gnu_mode() || opt.microsoft_mode;
      diag_at(lenient ? sev_warning : sev_error, msg_backslash_at_end_of_file, {scan.seq_number_last_read, 1});
      break;
    }
    newline = static_cast<const char*>(memchr(start, '\n', file_end - start));
    // Joined lines still count as lines of the file, while lex.curr_seq_number stays on the first
    // of them.
    ++scan.seq_number_last_read;
    ++input_stack.top().line_number;
    replace_nulls(const_cast<char*>(start), newline);
    // Zero columns mark a splice: for "ab\" followed by "cd" the change stands at offset 2, and
    // the 'c' gets column 1 of the next line.
    changes.push_back({line.size(), scan.seq_number_last_read, 0});
  }
  line += '\n';
  for (const change& c : changes) scan.line_changes.push_back({line.c_str() + c.at, c.seq, c.columns});
  count_records(tr_line_change, sizeof(line_change), changes.size());
  scan.line_start = line.c_str();
  scan.line_end = line.c_str() + line.size() - 1;
  return newline + 1 < file_end ? newline + 1 : file_end;
}

static void db_line() {
  FILE* out = diag.debug_output_file;
  fprintf(out, "Returning from read_logical_source_line, return value = 0, seq = %u\n%.*s\n", lex.curr_seq_number,
          int(scan.line_end - scan.line_start), scan.line_start);
  if (trace.debug_level < 4) return;
  for (const line_change& change : scan.line_changes) {
    fprintf(out, "%*s^\n", int(change.at - scan.line_start), "");
    // A change with columns follows a replaced character. If the character before it is one that a
    // trigraph can mean, it is shown as a trigraph, otherwise as a zero byte.
    const char* meant = change.columns ? strchr(kMeant, change.at[-1]) : nullptr;
    if (meant) fprintf(out, "trigraph: ?\?%c\n", kTrigraphs[meant - kMeant]);
    else if (change.columns) fprintf(out, "null\n");
    else fprintf(out, "line splice: seq = %u\n", change.seq);
  }
}

bool next_line() {
  if (scan.after_end_of_all_source || input_stack.files.empty()) return false;
  end_output_line();
  // Must come before the flag is cleared for the new line.
  if (scan.token_seen_on_line) note_text_outside_directives();
  for (;;) {
    if (directives.before_line) directives.before_line();
    input_stack_entry& file = input_stack.top();
    const char* end = file.text->end();
    if (file.next_line == end) {
      // At the end of an included file, reading goes on in the file below it; at the end of the
      // source there is no further line.
      if (file.ends_source || !pop_input_stack()) return false;
      continue;
    }
    const char* start = file.next_line;
    auto* newline = static_cast<const char*>(memchr(start, '\n', end - start));
    // Taken before join_line(), which raises seq_number_last_read further for each line it adds.
    lex.curr_seq_number = ++scan.seq_number_last_read;
    ++file.line_number;
    scan.line_changes.clear();
    scan.token_seen_on_line = false;
    scan.line_start = start;
    scan.line_end = newline;
    file.next_line = newline + 1;
    replace_nulls(const_cast<char*>(start), newline);
    const char* last = newline;
    while (last > start && is_blank(last[-1])) --last;
    // Other lines are scanned where they lie in the file's text, without a copy.
    if ((last > start && last[-1] == '\\') || file.text->may_have_trigraphs || file.text->has_nulls)
      file.next_line = join_line(start, newline, end);
    scan.cursor = scan.line_start;
    if (trace.debug_level >= 1) db_line();
    // next_line is final only after join_line(), so the output gets the whole range of physical
    // lines.
    begin_output_line(start, file.next_line);
    return true;
  }
}

// --- Comments ---

static void look_for_lint(const char* comment) {
  // Not asked for in directives, skipped groups or plain preprocessing.
  if (!scan.newline_is_token && !scan.skipping_conditional_group && !opt.preprocessing_only)
    note_lint_comment(comment + 2, position_of(comment));
}

void skip_block_comment() {
  source_position start = position_of(scan.cursor);
  look_for_lint(scan.cursor);
  bool is_dropped = !opt.comments || !pp_output.copied;
  if (is_dropped) output_until(scan.cursor, false);
  // Each way out puts the saved value back, since output may have been on hold already.
  bool saved_hold = pp_output.on_hold;
  hold_output(saved_hold || (is_dropped && pp_output.shows_directive));  // a directive stays in one line
  const char *p = scan.cursor + 2, *text = p;
  for (;;) {
    while (*p != '*' && *p != '\n') ++p;
    if (*p == '*') {
      if (p > text && p[-1] == '/' && !scan.skipping_conditional_group)
        warning_at(msg_nested_comment, position_of(p - 1));
      if (*++p != '/') continue;
      scan.cursor = p + 1;
      hold_output(saved_hold);
      return is_dropped ? resume_output(true) : void();
    }
    scan.cursor = scan.line_end;
    // next_line() clears the flag. Without putting it back, a '#' after a comment of several lines
    // would start a directive even if a token stood before the comment.
    bool seen = scan.token_seen_on_line;
    // A comment must end in the file it began in, so the file's end is tested before next_line()
    // could go on in the including file.
    if (input_stack.is_at_end_of_file() || !next_line()) {
      error_at(msg_unclosed_comment, start);
      hold_output(saved_hold);
      return resume_output(false);
    }
    scan.token_seen_on_line = seen;
    if (is_dropped) output_until(scan.cursor, false);
    p = text = scan.cursor;
  }
}

// --- Tokens ---

static const char* end_of_quoted(const char* p, char quote) {      // null: the text ends first
  // Starts after the opening quote and returns the place after the closing one.
  for (;; ++p) {
    if (*p == quote) return p + 1;
    if (*p == '\n' || *p == 0) return nullptr;
    // A backslash takes the next character with it, so \" doesn't end the text. A newline or a
    // zero byte isn't skipped, because it must end the search.
    if (*p == '\\' && p[1] != '\n' && p[1] != 0) ++p;
  }
}

// Before gcc 3.3 a string could go on in the next lines. They become a part of this one; gives where `p` is then, or null.
static const char* join_lines_of_string(const char* p) {
  const bool may_go_on = is_gnu_mode() && opt.gnu_version < 30300 && !scan.depth && !scan.newline_is_token &&
                         !scan.skipping_conditional_group;
  if (!may_go_on || input_stack.files.empty()) return nullptr;
  input_stack_entry& file = input_stack.top();
  const char *next = file.next_line, *file_end = file.text->end(), *quote = next;
  // Looks for the closing quote first, passing over escaped characters. Nothing has been changed
  // if there is none.
  for (; quote < file_end && *quote != '"'; ++quote) quote += *quote == '\\';
  if (quote >= file_end) return nullptr;

  std::string line(scan.line_start, scan.line_end);
  std::vector<size_t> joints;
  while (next <= quote) {
    // A final backslash splices the lines; otherwise the newline belongs to the string and becomes
    // its escape. A line "a without its closing quote, followed by b", turns into "a\nb".
    if (line.back() == '\\') line.pop_back();
    else line += "\\n";
    joints.push_back(line.size());
    auto* newline = static_cast<const char*>(memchr(next, '\n', file_end - next));
    line.append(next, newline);
    next = newline + 1;
  }
  line += '\n';
  file.next_line = next;
  file.line_number += uint32_t(joints.size());
  if (pp_output.listed_line) pp_output.listed_line_end = next;

  const std::string old_line = std::exchange(scan.joined_line, std::move(line));         // p may be in it
  const char *old_start = scan.line_start, *start = scan.joined_line.c_str();
  // The text before the first joint is the old line, so each old pointer keeps its offset from the
  // start. The joints come behind these places and keep line_changes in order.
  for (line_change& change : scan.line_changes) change.at = start + (change.at - old_start);
  for (const size_t joint : joints) scan.line_changes.push_back({start + joint, ++scan.seq_number_last_read, 0});
  if (pp_output.copied) pp_output.copied = start + (pp_output.copied - old_start);
  scan.line_start = start;
  scan.line_end = start + scan.joined_line.size() - 1;
  return start + (p - old_start);
}

// A preprocessing number takes in more than valid numbers do: letters, dots, and a sign after an
// exponent letter. "1e+5" is one token, and so is "0xe+1".
static const char* end_of_number(const char* p) {
  for (; is_identifier_char(*p) || *p == '.'; ++p)
    if ((*p == 'e' || *p == 'E' || *p == 'p' || *p == 'P') && (p[1] == '+' || p[1] == '-')) ++p;
  return p;
}

static token_kind punctuator(const char*& p) {
  char c = *p++;
  // Moves p when it matches, so the longer spellings have to be tried before the shorter ones.
  auto follows = [&](char next) { return *p == next ? (++p, true) : false; };
  switch (c) {
    case '!': return follows('=') ? tok_ne : tok_not;
    case '%':
      if (opt.alternative_tokens) {
        if (follows('>')) return tok_rbrace;
        // Tried before "%:", or "%:%:" would be read as two '#' tokens.
        if (p[0] == ':' && p[1] == '%' && p[2] == ':') return p += 3, tok_hash_hash;
        if (is_cplusplus() && p[0] == ':' && p[1] == ':' && p[2] != ':')
          warning_at(msg_unintended_hash_digraph, position_of(p - 1));
        if (follows(':')) return tok_hash;
      }
      return follows('=') ? tok_percent_assign : tok_percent;
    case '&': return follows('&') ? tok_and_and : follows('=') ? tok_amp_assign : tok_amp;
    case '(': return tok_lparen;
    case ')': return tok_rparen;
    case '*': return follows('=') ? tok_star_assign : tok_star;
    case '+': return follows('+') ? tok_incr : follows('=') ? tok_plus_assign : tok_plus;
    case ',': return tok_comma;
    case '-':
      // C has no "->*": there it is "->" followed by '*'.
      if (follows('>')) return is_cplusplus() && follows('*') ? tok_arrow_star : tok_arrow;
      return follows('-') ? tok_decr : follows('=') ? tok_minus_assign : tok_minus;
    case ':':
      if (opt.alternative_tokens && follows('>')) return tok_rbracket;
      return is_cplusplus() && follows(':') ? tok_colon_colon : tok_colon;
    case ';': return tok_semicolon;
    case '<':
      if (opt.alternative_tokens && follows('%')) return tok_lbrace;
      if (opt.alternative_tokens && *p == ':') {
        if (is_cplusplus() && p[1] == ':' && p[2] != ':' && p[2] != '>') {                     // A<::B>
          // C++11 reads "<::" as '<' and "::" unless a ':' or '>' follows. Older modes warn and
          // still take "<:" for '['.
          if (opt.cplusplus11_mode) return tok_lt;
          warning_at(msg_unintended_bracket_digraph, position_of(p - 1));
        }
        return ++p, tok_lbracket;
      }
      if (opt.gnu_cplusplus_mode && follows('?')) return tok_gnu_min;
      if (follows('<')) return follows('=') ? tok_shl_assign : tok_shl;
      return follows('=') ? tok_le : tok_lt;
    case '=': return follows('=') ? tok_eq : tok_assign;
    case '>':
      if (opt.gnu_cplusplus_mode && follows('?')) return tok_gnu_max;
      if (follows('>')) return follows('=') ? tok_shr_assign : tok_shr;
      return follows('=') ? tok_ge : tok_gt;
    case '?': return tok_question;
    case '[': return tok_lbracket;
    case ']': return tok_rbracket;
    case '^': return follows('=') ? tok_caret_assign : tok_caret;
    case '{': return tok_lbrace;
    case '|': return follows('|') ? tok_or_or : follows('=') ? tok_bar_assign : tok_bar;
    case '}': return tok_rbrace;
    // Of the characters classed as cc_punctuator only '~' is left here. A new one in the table
    // needs a case of its own, or it would be read as '~'.
    default: return tok_tilde;
  }
}

static void check_pastes(const pp_token& t) {
  text_layer& layer = scan.layers[scan.depth - 1];
  // A paste that worked lies inside a token. If a token starts just at the place, the two operands
  // stayed apart: '+' pasted to x still gives two tokens. next_paste only moves forward, so a
  // place is reported once.
  while (layer.next_paste < layer.pastes.size() && layer.pastes[layer.next_paste] < t.end)
    if (layer.pastes[layer.next_paste++] == t.start)
      report(sev_warning, msg_bad_paste_result, &scan.invocation_position, rm_complete,
             {spelling(t).c_str(), layer.macro});
}

// A '#' from a macro, after another token, or inside a directive starts none. Old-style
// preprocessing also wants it in the first column.
static bool starts_directive(const char* hash) {
  return !scan.depth && !scan.token_seen_on_line && !scan.newline_is_token &&
         (hash == scan.line_start || !opt.old_style_preprocessing);
}

static const char* spelled_identifier(pp_token& t, const char* p) {
  std::string name;
  p = read_spelled_identifier(t.start, p, name);
  // The symbol is looked up by the name read here and not by the raw spelling; next_raw_token()
  // then finds the header set and skips its own lookup.
  find_symbol(name.c_str(), name.size(), t.header);
  return p;
}

// Microsoft's compilers take "//" for a comment even when a macro made it, with #define REM /##/: the rest of the line
// is gone, or of the argument that holds it.
static const char* skip_comment_of_macro(const char* p) {
  while (scan.depth && !scan.layers[scan.depth - 1].stops) {
    pop_layer();
    // The place in the popped layer has no meaning any more; if a layer that stops is reached,
    // reading goes on from its cursor.
    p = nullptr;
  }
  // Back in the file, the comment takes the rest of the line. Otherwise it runs up to the end mark
  // of the layer that stops.
  if (!scan.depth) {
    scan.cursor = scan.line_end;
    resume_output(false);
    return scan.line_end;
  }
  if (!p) p = scan.cursor;
  while (*p || p[1] != mark_end) ++p;
  return p;
}

// Macros of old compilers could make a comment: #define REM(x) /x words */
static const char* end_of_comment_in_macro(const char* p) {
  for (; *p || p[1] != mark_end; ++p)
    if (p[0] == '*' && p[1] == '/') return p + 2;
  return nullptr;
}

// Reads one token without expanding it. In the switch, "continue" reads on from p, while "break"
// leaves with p behind the token for the common end below. Cases that call other methods must
// store p in scan.cursor first and fetch it again afterwards.
void next_raw_token(pp_token& t) {
  const char* p = scan.cursor;
  t.blank_before = t.comment_before = t.is_inert = t.is_held = false;
  t.header = nullptr;
  for (;;) {
    switch (scan.char_class[uint8_t(*p)]) {
      case cc_blank:
        t.blank_before = true;
        do ++p; while (is_blank(*p));
        continue;
      case cc_return:                                     // the one before a newline was dropped
        if (!scan.depth)
          diag_at(opt.strict_mode ? diag.strict_mode_severity : sev_remark, msg_carriage_return_in_line,
                  position_of(p));
        t.blank_before = true;
        ++p;
        continue;
      case cc_newline:
        scan.cursor = t.start = t.end = p;
        t.from_macro = false;
        t.kind = tok_newline;
        // The cursor stays on the newline, so asking again gives the same token until someone
        // moves on.
        if (scan.newline_is_token) return;
        t.blank_before = true;
        t.kind = tok_end_of_source;
        if (!next_line()) return;
        p = scan.cursor;
        continue;
      case cc_mark:
        if (p[1] == mark_end) {
          scan.cursor = t.start = t.end = p;
          t.from_macro = true;
          t.kind = tok_end_of_source;
          // The layer isn't popped here, so reading again gives the end once more; whoever set
          // "stops" has to pop it.
          if (scan.layers[scan.depth - 1].stops) return;
          pop_layer();
          if (!scan.depth) resume_output(false);
          p = scan.cursor;
          continue;
        }
        // A mark stands before the token it describes, and a held token is inert too. The
        // separating mark sets neither flag and is merely passed.
        t.is_held = p[1] == mark_held;
        t.is_inert = p[1] == mark_inert || t.is_held;
        p += 2;
        continue;
      case cc_slash:
        if (!scan.depth && p[1] == '*') {
          scan.cursor = p;
          skip_block_comment();
          p = scan.cursor;
          t.comment_before = true;
          // In old-style preprocessing a comment leaves no blank between its neighbours.
          t.blank_before |= !opt.old_style_preprocessing;
          continue;
        }
        if (!scan.depth && p[1] == '/' && scan.line_comments) {
          look_for_lint(p);
          if (!opt.comments) output_until(p, true);
          p = scan.line_end;
          t.comment_before = true;
          continue;
        }
        if (scan.depth && p[1] == '/' && opt.microsoft_mode) {
          p = skip_comment_of_macro(p);
          continue;
        }
        if (scan.depth && p[1] == '*' && opt.old_style_preprocessing) {
          if (const char* end = end_of_comment_in_macro(p + 2)) {
            p = end;
            t.comment_before = true;
            continue;
          }
        }
        t.start = p++;
        t.kind = *p == '=' ? (++p, tok_slash_assign) : tok_slash;
        break;
      case cc_hash:
        t.start = p++;
        // "##" is an operator even at the start of a line.
        if (*p != '#' && starts_directive(t.start)) {
      directive:
          scan.cursor = p;
          pp_directive(position_of(t.start));
          p = scan.cursor;
          continue;
        }
        t.kind = *p == '#' ? (++p, tok_hash_hash) : tok_hash;
        break;
      case cc_letter:
        t.start = p;
        if ((p[1] == '"' || p[1] == '\'') && (*p == 'L' || (opt.uliterals && (*p == 'u' || *p == 'U')))) {
          ++p;
          goto quoted;
        }
        do ++p; while (is_identifier_char(*p));
        t.kind = tok_identifier;
        // Plain names end here without a copy; only a backslash that begins a universal character
        // name needs the slower way.
        if (*p == '\\' && starts_universal_character(p)) p = spelled_identifier(t, p);
        break;
      case cc_digit:
        t.start = p;
        p = end_of_number(p + 1);
        t.kind = tok_pp_number;
        break;
      case cc_dot:
        t.start = p++;
        if (*p >= '0' && *p <= '9') {
          p = end_of_number(p);
          t.kind = tok_pp_number;
        } else if (p[0] == '.' && p[1] == '.') {
          p += 2;
          t.kind = tok_ellipsis;
        } else {
          t.kind = is_cplusplus() && *p == '*' ? (++p, tok_dot_star) : tok_dot;
        }
        break;
      case cc_quote:
        t.start = p;
      quoted: {
        const char* end = end_of_quoted(p + 1, *p);
        if (const char* place = !end && *p == '"' ? join_lines_of_string(p) : nullptr) {
          // The line may have moved, so the start is found again from the quote, with the length
          // of any prefix kept.
          t.start = place - (p - t.start);
          p = place;
          end = end_of_quoted(p + 1, *p);
        }
        if (end) {
          t.kind = *p == '"' ? tok_string_literal : tok_char_constant;
          p = end;
        } else {
          ++p;                                            // a lone quote
          if (scan.skipping_conditional_group) p = scan.line_end;        // prose: don't read src/*.c
          t.kind = tok_error;
        }
        break;
      }
      case cc_punctuator:
        t.start = p;
        t.kind = punctuator(p);
        if (t.kind == tok_hash && starts_directive(t.start)) goto directive; // "%:"
        break;
      default:
        t.start = p;
        if (starts_universal_character(p)) {
          t.kind = tok_identifier;
          p = spelled_identifier(t, p);
          break;
        }
        ++p;
        t.kind = tok_error;
    }
    break;
  }
  t.end = scan.cursor = p;
  t.from_macro = scan.depth != 0;
  // Set for every token that gets here, so a later '#' on the same line starts no directive.
  scan.token_seen_on_line = true;
  if (t.kind == tok_identifier && !t.header) find_symbol(t.start, t.end - t.start, t.header);
  if (t.from_macro && !scan.layers[scan.depth - 1].pastes.empty()) check_pastes(t);
}

void next_pp_token(pp_token& t) {
  // An unread token is handed out as it was: it isn't expanded again and isn't written to the
  // output again.
  if (scan.has_unread) {
    scan.has_unread = false;
    t = scan.unread;
    return;
  }
  bool blank = false, comment = false;
  for (;;) {
    next_raw_token(t);
    // Blanks add up over macros that vanish: in "a EMPTY b", with EMPTY expanding to nothing, b
    // still counts as having a blank before it.
    t.blank_before = blank |= t.blank_before;
    t.comment_before = comment |= t.comment_before;
    if (t.kind != tok_identifier || t.is_inert || !scan.macro_expansion_enabled) break;
    symbol* macro = find_macro_symbol(t.header);
    // When the expander declines, the name itself is the token.
    if (!macro || !expand_macro(macro, t)) break;
  }
  if (is_va_args(t) && !scan.argument_depth) error_at(msg_va_args_outside_variadic_macro, position_of(t));
  // Only tokens read from layers are put out here.
  if (t.from_macro && pp_output.is_open) output_token(t);
}

} // namespace fe
