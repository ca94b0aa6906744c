#include "frontend/lexer/pragma.h"

#include <cstring>
#include <exception>

#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/severity.h"
#include "frontend/driver/command_line.h"
#include "frontend/driver/trace.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/il_state.h"
#include "frontend/il/region.h"
#include "frontend/lexer/directive.h"
#include "frontend/lexer/input_stack.h"
#include "frontend/lexer/macro.h"
#include "frontend/lexer/pp_output.h"
#include "frontend/opencl/extension.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/int_value.h"

namespace fe {
namespace {

enum pragma_binding : uint8_t { declaration, statement, either, here, at_once, preprocessor };
enum pragma_mark : uint8_t { IL = 1, IN_FILE = 2, EXPANDS = 4, NO_OPERATOR = 8 };

// A pragma's own tokens are the input while this lives. Everything else about the lexer stays as it was.
class pragma_token_scan {
 public:
  explicit pragma_token_scan(const pending_pragma& pragma) : lex_(lex), unread_(scan.unread), has_unread_(scan.has_unread),
        newline_(scan.newline_is_token), expansion_(scan.macro_expansion_enabled), held_(pp_output.on_hold) {
    hold_output(true);
    scan.has_unread = scan.newline_is_token = scan.macro_expansion_enabled = false;
    lex.token_sources_pending = false;
    text_layer& layer = push_layer(nullptr);
    layer.stops = true;
    layer.text = pragma.text;
    layer.origin = pragma.text_position;
    append_mark(layer.text, mark_end);
    start_layer(layer, layer.text.c_str());
    get_token();
  }
  // The message may be one too many and end the run; it isn't given when the run is ending already.
  ~pragma_token_scan() noexcept(false) {
    if (!quiet && lex.curr_token != tok_end_of_source && !std::uncaught_exceptions()) error_here(msg_extra_text_after_expected_end);
    while (scan.depth && !scan.layers[scan.depth - 1].stops) pop_layer();
    pop_layer();
    uint32_t sequence = lex.last_token_sequence_number_used;
    lex = lex_;
    lex.last_token_sequence_number_used = sequence;
    scan.unread = unread_;
    scan.has_unread = has_unread_;
    scan.newline_is_token = newline_;
    scan.macro_expansion_enabled = expansion_;
    hold_output(held_);
    error_position = lex.curr_token_position;
  }
  bool quiet = false;                  // say nothing of tokens left over

  bool require(token_kind kind, message_id missing, int sev = sev_error) {
    if (lex.curr_token == kind) return get_token(), true;
    diag_here(sev, missing);
    return quiet = true, false;
  }
  bool require_name(std::string& name, message_id missing = msg_exp_identifier, int sev = sev_error) {
    if (lex.curr_token == tok_end_of_source || !lex.curr_token_start) return require(tok_identifier, missing, sev);
    if (!is_identifier_char(*lex.curr_token_start)) return require(tok_identifier, missing, sev);
    name.assign(lex.curr_token_start, lex.curr_token_length);          // keywords count as names here
    return get_token(), true;
  }

 private:
  lex_state lex_;
  pp_token unread_;
  bool has_unread_, newline_, expansion_, held_;
};

il_pragma* add_to_il(const pending_pragma& pragma, void* entity, il_entry_kind kind, bool at_file_scope) {
  int32_t depth = at_file_scope ? 0 : scopes.scope_depth;
  source_corresp* names = entity && kind != iek_statement ? source_corresp_of_entry(entity, kind) : nullptr;
  while (!at_file_scope && depth > 0 && (scopes.stack[depth].kind == sck_pragma || scopes.stack[depth].kind == sck_condition ||
                                         scopes.stack[depth].kind == sck_function_prototype)) --depth;
  il_pragma* entry = alloc_pragma(pragma.kind, entity);
  entry->position = pragma.position;
  entry->text = copy_string_to_il(true, pragma.text);
  entry->entity_kind = kind;
  entry->entity = entity;
  add_to_pragma_list(entry, depth, names);
  return entry;
}

struct construct { void* entity; il_entry_kind kind; il_statement* statement; };

// --- What each pragma does ---

namespace handlers {

using function = void(const pending_pragma&, const construct&);

void format_arguments(const pending_pragma&, const construct&) {}      // the IL entry says it

void pack(const pending_pragma&, const construct&) { not_supported("#pragma pack"); }

void ident(const pending_pragma& pragma, const construct&) {
  pragma_token_scan tokens(pragma);
  if (lex.curr_token != tok_string_literal || lex.curr_token_constant.char_kind != chk_plain) {
    error_here(msg_invalid_source_file_identifier_string);
    tokens.quiet = true;
    return;
  }
  get_token();
}

void once(const pending_pragma&, const construct&) {
  if (input_stack.files.empty() || !input_stack.top().is_include) return;
  input_stack.top().guard_state = igs_once;
  input_stack.top().history->is_once = true;
}

void stdc(const pending_pragma& pragma, const construct&) { diag_at(diag.strict_mode_severity, msg_stdc_pragma_may_only_appear, pragma.position); }

void opencl_extension_pragma(pragma_token_scan& tokens) {
  std::string name, state;
  if (!tokens.require_name(name)) return;
  opencl_extension extension = find_opencl_extension(name.c_str());
  if (extension != ext_count && opencl_extension_core_level(extension) && opt.opencl_level >= opencl_extension_core_level(extension)) {
    warning_here(msg_opencl_extension_enabled_in_core);
    tokens.quiet = true;
    return;
  }
  source_position at = lex.curr_token_position;
  if (!tokens.require(tok_colon, msg_exp_colon) || !tokens.require_name(state)) return;
  if (state == "enable") {
    error_position = at;
    if (extension != ext_count) enable_opencl_extension_by_pragma(extension);
    else error_at(name == "cl_khr_f16" ? msg_opencl_extension_cl_khr_f16_not_supported : msg_opencl_unrecognized_extension_enable, at);
  } else if (state == "disable") {
    if (extension != ext_count) disable_opencl_extension(extension);
    else diag_at(diag.strict_mode_severity, msg_opencl_unrecognized_extension_ignore, at);
  } else {
    error_at(msg_unrecognized_token, at);
  }
}

void opencl(const pending_pragma& pragma, const construct&) {
  pragma_token_scan tokens(pragma);
  if (lex.curr_token != tok_identifier) {
    tokens.quiet = true;
    return;
  }
  std::string name, state;
  tokens.require_name(name);
  if (name == "EXTENSION") return opencl_extension_pragma(tokens);
  if (name == "FP_CONTRACT") {
    if (!tokens.require_name(state)) return;
    if (state == "ON" || state == "OFF" || state == "DEFAULT") {
      if (opt.spir_mode) extensions.spir_fp_contract = state != "OFF";
      return;
    }
  }
  error_at(msg_unrecognized_token, pragma.text_position);
  tokens.quiet = true;
}

void unroll(const pending_pragma& pragma, const construct& target) {
  if (!target.statement || target.statement->kind != stmk_for) return error_at(msg_pragma_must_precede_forloop, pragma.position);
  pragma_token_scan tokens(pragma);
  uint32_t factor = 0;
  if (lex.curr_token == tok_int_constant) {
    bool too_large;
    int64_t value = integer_constant_value_as_signed(&lex.curr_token_constant, too_large);
    if (!too_large && value >= 1 && value < 0x7fffffff) factor = uint32_t(value);
    else error_here(msg_invalid_unrollfactor);
    get_token();
  } else if (lex.curr_token != tok_end_of_source) {
    error_here(msg_invalid_unrollfactor);
  }
  tokens.quiet = diag.error_count != 0;
  target.statement->for_loop->unroll_factor = int32_t(factor);
}

void gcc(const pending_pragma& pragma, const construct&) {
  pragma_token_scan tokens(pragma);
  std::string name, action, kind;
  tokens.quiet = true;
  if (!tokens.require_name(name, msg_unrecognized_gcc_pragma, sev_warning)) return;
  if (name != "visibility") return warning_at(msg_unrecognized_gcc_pragma, pragma.position);
  if (!tokens.require_name(action, msg_unrecognized_gcc_visibility_pragma_directive, sev_warning) || action == "pop") return;
  if (action != "push") return warning_at(msg_unrecognized_gcc_visibility_pragma_directive, pragma.position);
  if (!tokens.require(tok_lparen, msg_exp_lparen, sev_warning) || !tokens.require_name(kind, msg_unrecognized_visibility, sev_warning)) return;
  if (kind != "default" && kind != "hidden" && kind != "protected" && kind != "internal") warning_at(msg_unrecognized_visibility, pragma.position);
  else tokens.require(tok_rparen, msg_exp_rparen, sev_warning);        // symbols of kernels have no visibility
}

void diagnostics(const pending_pragma& pragma, const construct&) {
  static constexpr int kRequests[] = {sev_none, sev_remark, sev_warning, sev_soft_error, 1, 0}; // once, default
  int request = kRequests[pragma.kind - pk_diag_suppress];
  pragma_token_scan tokens(pragma);
  match_token(tok_assign);
  do {
    if (lex.curr_token == tok_int_constant) {
      bool too_large;
      int64_t number = integer_constant_value_as_signed(&lex.curr_token_constant, too_large);
      if (too_large || number < 1 || number > 0xffff || set_diagnostic_severity(int(number), request, false)) warning_here(msg_invalid_error_number);
    } else if (lex.curr_token == tok_identifier) {
      if (set_diagnostic_severity_by_tag(lex.curr_token_locator.header->name, request, false)) warning_here(msg_invalid_error_tag);
    } else {
      warning_here(msg_expected_error_number_or_error);
    }
    if (lex.curr_token != tok_end_of_source) get_token();
  } while (match_token(tok_comma));
  if (lex.curr_token != tok_end_of_source) warning_here(msg_exp_comma);
  tokens.quiet = true;
}

void debug(const pending_pragma& pragma, const construct&) {
  if (!trace.debug_tracing) return error_at(msg_debug_option_must_specified, pragma.position);
  if (!*pragma.text) return;
  if (pragma.kind == pk_db_opt) proc_debug_option(pragma.text);
  else add_debug_entity_request(pragma.text);
}

void macro_stack(const pending_pragma& pragma, const construct&) {
  pragma_token_scan tokens(pragma);
  if (!tokens.require(tok_lparen, msg_exp_lparen)) return;
  if (lex.curr_token != tok_string_literal) {
    tokens.require(tok_string_literal, msg_exp_string_literal);
    return;
  }
  if (lex.curr_token_constant.char_kind != chk_plain) {
    error_here(msg_wide_string_not_allowed);
    tokens.quiet = true;
    return;
  }
  const char* name = lex.curr_token_constant.string_text;
  symbol_header* header;
  find_symbol(name, strlen(name), header);
  get_token();
  if (!tokens.require(tok_rparen, msg_exp_rparen)) return;
  if (pragma.kind == pk_push_macro) push_macro(header);
  else if (!pop_macro(header)) warning_at_str(msg_no_prior_push_macro, pragma.position, name);
}

void map_region(const pending_pragma& pragma, const construct&) {
  bool start = pragma.kind == pk_start_map_region;
  if (start == directives.in_map_region) warning_at(start ? msg_pragma_start_map_region_already_active_pragma : msg_no_pragma_start_map_region_currently_active, pragma.position);
  directives.in_map_region = start;
}

void comment(const pending_pragma& pragma, const construct&) {
  pragma_token_scan tokens(pragma);
  std::string kind;
  if (!tokens.require(tok_lparen, msg_exp_lparen) || !tokens.require_name(kind)) return;
  if (kind != "compiler" && kind != "exestr" && kind != "lib" && kind != "linker" && kind != "user") {
    error_at_str(msg_unrecognized_pragma_comment_type, pragma.position, kind.c_str());
    tokens.quiet = true;
    return;
  }
  if (match_token(tok_comma) && !tokens.require(tok_string_literal, msg_exp_string_literal)) return;
  tokens.require(tok_rparen, msg_exp_rparen);
}

void conform(const pending_pragma&, const construct&) {}               // a matter of C++

void include_alias(const pending_pragma& pragma, const construct&) {
  const char* p = pragma.text;
  auto name = [&](std::string& text) {
    while (*p == ' ' || *p == '\t') ++p;
    char close = *p == '<' ? '>' : *p == '"' ? '"' : 0;
    const char* end = close ? strchr(p + 1, close) : nullptr;
    if (!end) return error_at(msg_expected_file_name, pragma.position), false;
    text.assign(p, end + 1);
    for (p = end + 1; *p == ' ' || *p == '\t';) ++p;
    return true;
  };
  auto require = [&](char c, message_id missing) { return *p == c ? (++p, true) : (error_at(missing, pragma.position), false); };
  std::string from, to;
  while (*p == ' ' || *p == '\t') ++p;
  if (!require('(', msg_exp_lparen) || !name(from) || !require(',', msg_exp_comma) || !name(to) || !require(')', msg_exp_rparen)) return;
  if (from[0] != to[0]) return error_at(msg_both_file_names_in_include_alias, pragma.position);
  directives.include_aliases[from] = to.substr(1, to.size() - 2);
}

} // namespace handlers

struct pragma_row {
  pragma_kind kind;
  const char* name;
  pragma_binding binding;
  int severity;
  uint8_t marks;
  enum condition : uint8_t { always, c99, gnu, microsoft } when;
  handlers::function* handler;

  bool is_known() const {
    switch (when) {
      case c99: return opt.c99_mode;
      case gnu: return (opt.gnu_c_mode || opt.gnu_cplusplus_mode) && opt.gnu_version >= 40200;
      case microsoft: return opt.microsoft_mode;
      default: return true;
    }
  }
};

const pragma_row kPragmas[] = {
#define FE_PRAGMA(value, name, binding, severity, marks, when, handler) \
  {pk_##name, #name, binding, sev_##severity, marks, pragma_row::when, [] { using namespace handlers; return static_cast<function*>(handler); }()},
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

pending_pragma* make_pending_pragma(pragma_kind kind, const source_position& at, const std::string& text, const source_position& text_at) {
  auto* pragma = static_cast<pending_pragma*>(alloc_in_region(0, sizeof(pending_pragma)));
  return new (pragma) pending_pragma{nullptr, kind, false, at, text_at, copy_string_to_il(false, text.c_str()), 0};
}

void run(const pragma_row& row, const pending_pragma& pragma, const construct& target) {
  if (row.marks & (IL | IN_FILE)) add_to_il(pragma, target.statement ? target.statement : target.entity, target.statement ? iek_statement : target.kind, row.marks & IN_FILE);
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
  for (next_raw_token(t); t.kind != tok_end_of_source; next_raw_token(t)) names_macro |= t.kind == tok_identifier && find_macro_symbol(t.header);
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
    if (row.handler) row.handler(pragma, {});
  } else if (!opt.preprocessing_only) {
    append_pending_pragmas(copy_pragma_list(&pragma));
    if (row.binding == at_once) process_immediate_once_pragmas();
  }
}

} // namespace

void pragma_directive(const source_position& at) {
  pp_token t;
  next_raw_token(t);
  const pragma_row* row = t.kind == tok_identifier ? find_pragma(t.header->name) : nullptr;
  if (writes_text()) resume_output_at(scan.line_start);
  if (row && (!writes_text() || row->binding == preprocessor)) {
    source_position text_at = position_of(scan.cursor);
    take(*row, *make_pending_pragma(row->kind, at, text_of_line(row->marks & EXPANDS), text_at));
  } else if (!row && !writes_text()) {
    warning_at(msg_unrecognized_pragma, at);
  }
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
  for (const char* p = strchr(t.start, '"') + 1; p < t.end - 1; ++p) text += *p == '\\' && (p[1] == '"' || p[1] == '\\') ? *++p : *p;
  next_raw_token(t);
  if (t.kind != tok_rparen) return fail(msg_exp_rparen);
  size_t start = text.find_first_not_of(" \t"), end = start;
  while (end < text.size() && is_identifier_char(text[end])) ++end;
  const pragma_row* row = start < text.size() ? find_pragma(text.substr(start, end - start)) : nullptr;
  if (!row) {
    warning_at(msg_unrecognized_pragma, at);
    return true;
  }
  if (row->marks & NO_OPERATOR) return fail(msg_this_pragma_cannot_used);
  take(*row, *make_pending_pragma(row->kind, at, text.substr(end), null_source_position));
  return true;
}

void note_lint_comment(const char* text, const source_position& at) {
  static constexpr pragma_kind kKinds[] = {pk_NOTREACHED, pk_ARGSUSED, pk_VARARGS};
  while (*text == ' ' || *text == '\t') ++text;
  for (pragma_kind kind : kKinds) {
    const char* name = row_of({nullptr, kind}).name;
    size_t length = strlen(name);
    if (strncmp(text, name, length) || (text[length] >= 'A' && text[length] <= 'Z') || (text[length] >= 'a' && text[length] <= 'z')) continue;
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
    diag_at(row.severity, row.binding == declaration ? msg_pragma_must_precede_declaration
                          : row.binding == statement ? msg_pragma_must_precede_statement : msg_pragma_must_precede_decl_or_stmt, pragma.position);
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

void process_stdc_pragmas() {
  for (pending_pragma *next, *taken = take_token_pragmas(); taken; taken = next) {
    pending_pragma& pragma = *taken;
    next = pragma.next;
    pragma.next = nullptr;
    if (pragma.kind != pk_STDC) {
      append_pending_pragmas(&pragma);
      continue;
    }
    pragma_token_scan tokens(pragma);
    tokens.quiet = true;
    std::string name, state;
    tokens.require_name(name, msg_unrecognized_stdc_pragma, diag.strict_mode_severity);
    stdc_pragma_state* variable = name == "FP_CONTRACT" ? &il.curr_fp_contract_state : name == "FENV_ACCESS" ? &il.curr_fenv_access_state
                                : name == "CX_LIMITED_RANGE" ? &il.curr_cx_limited_range_state : nullptr;
    if (!variable) {
      if (!name.empty()) diag_at(diag.strict_mode_severity, msg_unrecognized_stdc_pragma, pragma.position);
      continue;
    }
    if (!tokens.require_name(state, msg_stdc_state_expected, diag.strict_mode_severity)) continue;
    if (state == "ON") *variable = stdc_on;
    else if (state == "OFF") *variable = stdc_off;
    else if (state == "DEFAULT") *variable = stdc_default;
    else {
      diag_at(diag.strict_mode_severity, msg_stdc_state_expected, pragma.position);
      continue;
    }
    add_to_il(pragma, nullptr, iek_none, false)->byte_value = *variable;
  }
}

} // namespace fe
