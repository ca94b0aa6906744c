#include "frontend/lexer/pragma.h"

#include <cstring>

#include "frontend/base/settings.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/alloc.h"
#include "frontend/il/region.h"
#include "frontend/lexer/directive.h"
#include "frontend/lexer/macro.h"
#include "frontend/lexer/pp_output.h"
#include "frontend/lexer/pragma_handlers.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/symbols/symbol_entry.h"

namespace fe {
namespace {

enum pragma_binding : uint8_t { declaration, statement, either, here, at_once, preprocessor };
enum pragma_mark : uint8_t { EXPANDS = 1, NO_OPERATOR = 2 };

struct pragma_row {
  pragma_kind kind;
  const char* name;
  pragma_binding binding;
  int severity;
  uint8_t marks;
  enum condition : uint8_t { always, c99, gnu, microsoft } when;
  pragma_handlers::function* handler;

  bool is_known() const {
    switch (when) {
      case c99: return opt.c99_mode;
      case gnu: return is_gnu_mode() && opt.gnu_version >= 40200;
      case microsoft: return opt.microsoft_mode;
      default: return true;
    }
  }
};

const pragma_row kPragmas[] = {
#define FE_PRAGMA(value, name, binding, severity, marks, when, handler) \
  {pk_##name, #name, binding, sev_##severity, marks, pragma_row::when, [] { using namespace pragma_handlers; return static_cast<function*>(handler); }()},
#include "frontend/lexer/pragmas.def"
#undef FE_PRAGMA
};

const pragma_row* find_pragma(const std::string& name) {
  for (const pragma_row& row : kPragmas)
    if (name == row.name) return row.is_known() ? &row : nullptr;
  return nullptr;
}

const pragma_row& row_of(const pending_pragma& pragma) {
  for (const pragma_row& row : kPragmas)
    if (row.kind == pragma.kind) return row;
  return kPragmas[0];
}

pending_pragma* make_pending_pragma(pragma_kind kind, const source_position& at, const std::string& text,
                                    const source_position& text_at) {
  auto* pragma = static_cast<pending_pragma*>(alloc_in_region(0, sizeof(pending_pragma)));
  return new (pragma) pending_pragma{nullptr, kind, false, at, text_at, copy_string_to_il(false, text.c_str()), 0};
}

void run(const pragma_row& row, const pending_pragma& pragma, const pragma_target& target) {
  if (row.handler) row.handler(pragma, target);
}

// The rest of the line, with blanks for comments. Places in it are places in the line.
std::string text_of_line(bool expand) {
  std::string text(scan.cursor, scan.line_end);
  char quote = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    if (quote ? text[i] == quote : text[i] == '"' || text[i] == '\'') quote = quote ? 0 : text[i];
    else if (quote && text[i] == '\\') ++i;
    if (quote || text[i] != '/') continue;
    size_t end = i;
    if (text[i + 1] == '*') end = std::min(text.find("*/", i + 2), text.size() - 2) + 2;
    if (text[i + 1] == '/' && scan.line_comments) end = text.size();
    for (; i < end; ++i) text[i] = ' ';
  }
  if (!expand) return text;
  source_position at = position_of(scan.cursor);
  text_layer& layer = push_layer(nullptr);
  layer.stops = true;
  layer.text = text;
  layer.origin = at;
  append_mark(layer.text, mark_end);
  start_layer(layer, layer.text.c_str());
  bool names_macro = false;
  pp_token t;
  for (next_raw_token(t); t.kind != tok_end_of_source; next_raw_token(t))
    names_macro |= t.kind == tok_identifier && find_macro_symbol(t.header);
  std::string expanded;
  if (names_macro) {
    scan.cursor = layer.text.c_str();
    scan.macro_expansion_enabled = true;
    for (next_pp_token(t); t.kind != tok_end_of_source; next_pp_token(t)) expanded += ' ' + spelling(t);
    scan.macro_expansion_enabled = false;
  }
  pop_layer();
  if (!names_macro) return text;
  return expanded;
}

bool writes_text() { return opt.preprocessing_only && opt.write_preprocessed_text; }

void take(const pragma_row& row, const pending_pragma& pragma) {
  if (row.binding == preprocessor) {
    run(row, pragma, {});
  } else if (!opt.preprocessing_only) {
    append_pending_pragmas(copy_pragma_list(&pragma));
    if (row.binding == at_once) process_immediate_once_pragmas();
  }
}

void take_directive(const pragma_row& row, const source_position& at) {
  source_position text_at = position_of(scan.cursor);
  take(row, *make_pending_pragma(row.kind, at, text_of_line(row.marks & EXPANDS), text_at));
}

} // namespace

void pragma_directive(const source_position& at) {
  pp_token t;
  next_raw_token(t);
  const pragma_row* row = t.kind == tok_identifier ? find_pragma(t.header->name) : nullptr;
  if (writes_text()) resume_output_at(scan.line_start);
  if (row && (!writes_text() || row->binding == preprocessor)) {
    take_directive(*row, at);
  } else if (!row && !writes_text()) {
    warning_at(msg_unknown_pragma, at);
  }
  skip_rest_of_directive();
}

void ident_directive(const source_position& at) {
  if (writes_text()) resume_output_at(scan.line_start);
  else take_directive(row_of({nullptr, pk_ident}), at);
  skip_rest_of_directive();
}

bool scan_pragma_operator() {
  if (writes_text()) return false;                        // the output's reader does it
  source_position at = scan.invocation_position;
  pp_token t;
  auto fail = [&](message_id m) {
    error_at(m, at);
    return true;
  };
  next_raw_token(t);
  if (t.kind != tok_lparen) return fail(msg_exp_lparen);
  next_raw_token(t);
  if (t.kind != tok_string_literal) return fail(msg_exp_string_literal);
  std::string text;
  for (const char* p = strchr(t.start, '"') + 1; p < t.end - 1; ++p)
    text += *p == '\\' && (p[1] == '"' || p[1] == '\\') ? *++p : *p;
  next_raw_token(t);
  if (t.kind != tok_rparen) return fail(msg_exp_rparen);
  size_t start = text.find_first_not_of(" \t"), end = start;
  while (end < text.size() && is_identifier_char(text[end])) ++end;
  const pragma_row* row = start < text.size() ? find_pragma(text.substr(start, end - start)) : nullptr;
  if (!row) {
    warning_at(msg_unknown_pragma, at);
    return true;
  }
  if (row->marks & NO_OPERATOR) return fail(msg_pragma_not_in_pragma_operator);
  take(*row, *make_pending_pragma(row->kind, at, text.substr(end), null_source_position));
  return true;
}

void note_lint_comment(const char* text, const source_position& at) {
  static constexpr pragma_kind kKinds[] = {pk_NOTREACHED, pk_ARGSUSED, pk_VARARGS};
  while (*text == ' ' || *text == '\t') ++text;
  for (pragma_kind kind : kKinds) {
    const char* name = row_of({nullptr, kind}).name;
    size_t length = strlen(name);
    if (strncmp(text, name, length) || (text[length] >= 'A' && text[length] <= 'Z') ||
        (text[length] >= 'a' && text[length] <= 'z'))
      continue;
    pending_pragma* pragma = make_pending_pragma(kind, at, "", null_source_position);
    unsigned long count = kind == pk_VARARGS ? strtoul(text + length, nullptr, 10) : 0;
    pragma->argument = count <= 0x7fff ? uint16_t(count) : 0;
    append_pending_pragmas(pragma);
  }
}

// --- Lists ---

void append_pending_pragmas(pending_pragma* list) {
  pending_pragma** end = lex.last_token_pragma ? &lex.last_token_pragma->next : &lex.curr_token_pragmas;
  for (*end = list; *end; end = &(*end)->next) lex.last_token_pragma = *end;
}

static pending_pragma* take_token_pragmas() {
  pending_pragma* list = lex.curr_token_pragmas;
  lex.curr_token_pragmas = lex.last_token_pragma = nullptr;
  return list;
}

pending_pragma* copy_pragma_list(const pending_pragma* list) {
  pending_pragma *first = nullptr, **end = &first;
  for (; list; list = list->next, end = &(*end)->next) {
    *end = new (alloc_in_region(0, sizeof(pending_pragma))) pending_pragma(*list);
    (*end)->next = nullptr;
  }
  return first;
}

void process_immediate_once_pragmas() {
  for (pending_pragma* pragma = lex.curr_token_pragmas; pragma; pragma = pragma->next) {
    const pragma_row& row = row_of(*pragma);
    if (row.binding != at_once || pragma->already_processed) continue;
    pragma->already_processed = true;
    run(row, *pragma, {});
  }
}

static void report_misplaced(const pragma_row& row, const pending_pragma& pragma) {
  if (row.severity > sev_none)
    diag_at(row.severity,
            row.binding == declaration ? msg_pragma_must_precede_declaration
            : row.binding == statement ? msg_pragma_must_precede_statement
                                       : msg_pragma_must_precede_decl_or_stmt,
            pragma.position);
}

void process_curr_token_pragmas() {
  for (pending_pragma* list = take_token_pragmas(); list; list = list->next) {
    const pragma_row& row = row_of(*list);
    if (row.binding <= either) report_misplaced(row, *list);
    else if (!list->already_processed) run(row, *list, {});
  }
}

static pending_pragma*& construct_pragmas() { return scopes.top().construct_pragmas; }

bool select_curr_construct_pragmas(bool keep) {
  pending_pragma*& selected = construct_pragmas();
  if (!keep) selected = nullptr;
  pending_pragma** end = &selected;
  while (*end) end = &(*end)->next;
  for (pending_pragma *next, *pragma = take_token_pragmas(); pragma; pragma = next) {
    next = pragma->next;
    pragma->next = nullptr;
    if (row_of(*pragma).binding > either) {
      append_pending_pragmas(pragma);
    } else {
      *end = pragma;
      end = &pragma->next;
    }
  }
  if (lex.curr_token_pragmas) process_curr_token_pragmas();
  return construct_pragmas() != nullptr;
}

void process_curr_construct_pragmas(void* entity, il_entry_kind kind, il_statement* target) {
  pending_pragma* list = construct_pragmas();
  construct_pragmas() = nullptr;
  for (; list; list = list->next) {
    const pragma_row& row = row_of(*list);
    bool binds = (row.binding != statement && entity) || (row.binding != declaration && target);
    if (binds) run(row, *list, {entity, kind, target});
    else report_misplaced(row, *list);
  }
}

void cannot_bind_to_curr_construct() {
  for (pending_pragma* list = construct_pragmas(); list; list = list->next)
    if (int sev = row_of(*list).severity; sev > sev_none) diag_at(sev, msg_pragma_may_not_be_used_here, list->position);
  construct_pragmas() = nullptr;
}

void discard_curr_construct_pragmas() { construct_pragmas() = nullptr; }

pending_pragma* extract_specific_pragmas(pragma_kind kind) {
  pending_pragma *taken = nullptr, **end = &taken;
  for (pending_pragma** link = &construct_pragmas(); *link;) {
    pending_pragma* pragma = *link;
    if (pragma->kind != kind) {
      link = &pragma->next;
      continue;
    }
    *link = pragma->next;
    pragma->next = nullptr;
    *end = pragma;
    end = &pragma->next;
  }
  return taken;
}

void apply_lint_pragmas(const symbol* routine) {
  il_routine_type_supplement& type = *routine_type_of_symbol(routine)->routine_supplement;
  if (extract_specific_pragmas(pk_ARGSUSED)) type.args_are_used = true;
  if (type.is_prototyped) return;
  if (const pending_pragma* varargs = extract_specific_pragmas(pk_VARARGS))
    type.fixed_arg_count = int16_t(varargs->argument);
}

void process_stdc_pragmas() {
  for (pending_pragma *next, *pragma = take_token_pragmas(); pragma; pragma = next) {
    next = pragma->next;
    pragma->next = nullptr;
    if (pragma->kind == pk_STDC) pragma_handlers::stdc_state(*pragma, {});
    else append_pending_pragmas(pragma);
  }
}

} // namespace fe
