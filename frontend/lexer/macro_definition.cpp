#include <cstring>
#include <utility>

#include "frontend/base/job.h"
#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/table_use.h"
#include "frontend/lexer/directive.h"
#include "frontend/lexer/macro.h"
#include "frontend/lexer/pp_output.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/symbols/reference.h"
#include "frontend/symbols/symbol_entry.h"

namespace fe {
namespace {

template <class T> T* alloc_array(table_record record, size_t count) {
  return static_cast<T*>(alloc_record(record, sizeof(T), count));
}

const char* copy_text(const char* text, size_t length) {
  auto* copy = alloc_array<char>(tr_macro_text, length + 1);
  memcpy(copy, text, length);
  copy[length] = 0;
  return copy;
}

// parameters: '(' ((identifier ',')* (identifier '...'? | '...'))? ')'
// Reads "(a, b, ...)". False: not closed by ")".
bool read_parameters(macro_def& def, std::vector<macro_param>& params) {
  auto add = [&](const char* name) {
    params.push_back({name, false});
    if (trace.debug_level >= 3) fprintf(diag.debug_output_file, "macro parameter %zu: %s\n", params.size(), name);
  };
  pp_token t;
  next_raw_token(t);                   // "("
  next_raw_token(t);
  if (t.kind == tok_rparen) return true;
  for (;; next_raw_token(t)) {
    if (t.kind == tok_ellipsis && opt.variadic_macros) {
      add(scan.va_args->name);
      def.is_variadic = true;
      next_raw_token(t);
      break;
    }
    if (t.kind == tok_identifier) {
      bool duplicate = false;
      for (const macro_param& p : params) duplicate |= p.name == t.header->name;
      if (duplicate) error_at(msg_dupl_macro_param, position_of(t));
      else add(t.header->name);
      if (is_va_args(t)) error_at(msg_va_args_outside_variadic_macro, position_of(t));
      next_raw_token(t);
      if (t.kind == tok_ellipsis && opt.extended_variadic_macros) {
        def.is_variadic = true;
        next_raw_token(t);
        break;
      }
    } else {
      error_at(msg_exp_identifier, position_of(t));
      if (t.kind == tok_newline || t.kind == tok_rparen) break;
      next_raw_token(t);
    }
    if (t.kind != tok_comma) break;
  }
  if (t.kind == tok_rparen) return true;
  error_at(msg_exp_rparen, position_of(t));
  return false;
}

struct item_list {
  std::vector<replacement_item> items;
  std::string text;                    // of all rk_text items; they hold offsets until the end
  std::vector<size_t> offsets;

  void add(replacement_kind kind, uint32_t param = 0) {
    items.push_back({kind, param, nullptr, 0});
    offsets.push_back(text.size());
  }
  void add_text(const char* bytes, size_t count) {
    if (items.empty() || items.back().kind != rk_text) add(rk_text);
    text.append(bytes, count);
    items.back().length += uint32_t(count);
  }
  void paste(uint32_t rest) {          // its operands aren't expanded, but for Microsoft's last argument
    replacement_item& left = items.back();
    if (left.kind == rk_expanded_argument && left.param != rest) left.kind = rk_raw_argument;
    add(rk_paste);
  }
  bool ends_in_paste() const { return !items.empty() && items.back().kind == rk_paste; }
};

int parameter_number(const std::vector<macro_param>& params, const pp_token& t) {
  if (t.kind == tok_identifier)
    for (size_t i = 0; i < params.size(); ++i)
      if (params[i].name == t.header->name) {
        if (trace.debug_level >= 3) fprintf(diag.debug_output_file, "*param_num = %d\n", int(i) + 1);
        return int(i);
      }
  return -1;
}

// replacement-token: '/**/' | token
// System V compilers paste around an empty comment.
void next_replacement_token(pp_token& t) {
  const char* p = scan.cursor;
  while (*p == ' ' || *p == '\t') ++p;
  if (!opt.svr4_mode || strncmp(p, "/**/", 4) || strchr(" \t\v\f\n", p[4])) return next_raw_token(t);
  warning_at(msg_comment_as_paste_operator, position_of(p));
  t = {};
  t.kind = tok_hash_hash;
  t.start = p;
  scan.cursor = t.end = p + 4;
}

// Old preprocessors replace parameters inside quotes, too.
void add_old_style_literal(const std::vector<macro_param>& params, item_list& list, const pp_token& literal) {
  for (const char* p = literal.start; p < literal.end;) {
    const char* start = p;
    do ++p; while (p < literal.end && is_identifier_char(*start) && is_identifier_char(*p));
    size_t param = 0;
    while (param < params.size() && std::string_view(params[param].name) != std::string_view(start, p - start)) ++param;
    if (param < params.size()) list.add(rk_raw_argument, uint32_t(param));
    else list.add_text(start, p - start);
  }
}

// replacement: ('##' | ('#' | '#@') identifier | replacement-token)* newline
void read_replacement(const macro_def& def, std::vector<macro_param>& params, item_list& list, pp_token& t) {
  static constexpr char kSeparator[] = {0, mark_sep};
  const bool expands_rest = def.is_variadic && expands_variadic_arguments();
  const uint32_t rest = expands_rest ? uint32_t(params.size() - 1) : UINT32_MAX;
  const char* previous_end = nullptr;  // of the text token before this one
  bool is_after_L = false;
  for (;; next_replacement_token(t)) {
    if (t.kind == tok_newline || t.kind == tok_end_of_source) break;
    if (t.kind == tok_hash_hash) {
      if (list.items.empty()) error_at(msg_paste_at_macro_start, position_of(t));
      else if (!list.ends_in_paste()) list.paste(rest);
      continue;
    }
    // Tokens that don't follow each other directly in the source must not grow together here, and neither must one
    // and an argument behind it: in -x, x may be -1. Only Microsoft's L#x is one token.
    const bool after_paste = list.ends_in_paste(), is_stringizer = t.kind == tok_hash && !def.is_object_like;
    int param = parameter_number(params, t);
    if (!list.items.empty() && !after_paste) {
      const bool follows = is_stringizer ? is_after_L && opt.microsoft_mode : param < 0;
      if (t.blank_before) list.add_text(" ", 1);
      else if (!(follows && t.start == previous_end) && !opt.old_style_preprocessing) list.add_text(kSeparator, 2);
    }
    previous_end = nullptr;
    is_after_L = t.kind == tok_identifier && t.end == t.start + 1 && *t.start == 'L';
    bool charize = opt.microsoft_mode && t.kind == tok_hash && *t.end == '@';
    if (is_stringizer) {
      source_position hash = position_of(t);
      if (charize) ++scan.cursor;
      next_raw_token(t);
      param = parameter_number(params, t);
      if (param >= 0) {
        list.add(charize ? rk_charized : rk_stringized, param);
        continue;
      }
      error_at(msg_exp_macro_param, hash);
      if (t.kind == tok_newline || t.kind == tok_end_of_source) break;
    }
    if (param >= 0) {
      const bool is_raw = (after_paste && uint32_t(param) != rest) || opt.old_style_preprocessing;
      list.add(is_raw ? rk_raw_argument : rk_expanded_argument, param);
      continue;
    }
    if (is_va_args(t)) error_at(msg_va_args_outside_variadic_macro, position_of(t));
    remark_bad_token(t);
    if (opt.old_style_preprocessing && (*t.start == '"' || *t.start == '\''))           // not in L"x"
      add_old_style_literal(params, list, t);
    else list.add_text(t.start, t.end - t.start);
    previous_end = after_paste ? nullptr : t.end;         // x##E+1: 0x1E, then a plus
  }
  if (list.ends_in_paste()) {
    error_at(msg_paste_at_macro_end, position_of(t));
    list.items.pop_back();
  }
  for (const replacement_item& item : list.items)
    if (item.kind == rk_expanded_argument) params[item.param].needs_expansion = true;
}

void store(macro_def& def, const std::vector<macro_param>& params, const item_list& list) {
  def.param_count = uint32_t(params.size());
  def.params = alloc_array<macro_param>(tr_macro_param, params.size());
  std::copy(params.begin(), params.end(), def.params);
  const char* text = copy_text(list.text.data(), list.text.size());
  def.item_count = uint32_t(list.items.size());
  def.items = alloc_array<replacement_item>(tr_macro_item, list.items.size());
  for (uint32_t i = 0; i < def.item_count; ++i) {
    def.items[i] = list.items[i];
    if (def.items[i].kind == rk_text) def.items[i].text = text + list.offsets[i];
  }
}

bool same_definition(const macro_def& a, const macro_def& b) {
  if (a.special || b.special || a.is_object_like != b.is_object_like || a.is_variadic != b.is_variadic ||
      a.param_count != b.param_count || a.item_count != b.item_count)
    return false;
  for (uint32_t i = 0; i < a.param_count; ++i)
    if (strcmp(a.params[i].name, b.params[i].name)) return false;
  for (uint32_t i = 0; i < a.item_count; ++i) {
    const replacement_item &x = a.items[i], &y = b.items[i];
    if (x.kind != y.kind || x.param != y.param || x.length != y.length ||
        (x.length && memcmp(x.text, y.text, x.length)))
      return false;
  }
  return true;
}

// Reports a redefinition. True: the new definition counts.
bool replaces(symbol* macro, const macro_def& added, const source_position& at) {
  const macro_def& old = *macro->macro;
  bool command_line = macros.command_line_text, same = same_definition(old, added);
  const char* text = macros.command_line_text;
  if (!old.is_protected) {
    if (command_line) return true;
    if (!same)
      diag_at(opt.strict_mode ? diag.strict_mode_severity : sev_warning, msg_incompatible_macro_redefinition,
                     at, macro);
    return !same;
  }
  bool gnu = is_gnu_mode();
  if (same && (command_line || (gnu && !opt.microsoft_mode))) return false;         // #define true 1
  macros.command_line_text = nullptr;  // these are warnings there too
  if (!same && gnu && !opt.microsoft_mode) {
    warning_at(msg_predefined_meaning_discarded, at, macro);
  } else {
    int sev = opt.microsoft_mode ? sev_warning : command_line ? sev_error : sev_soft_error;
    diag_at(sev, msg_redefinition_of_predefined_name, at, macro);
  }
  macros.command_line_text = text;
  return !same && !opt.microsoft_mode && (gnu || command_line);
}

// -DB+1 makes B "+1 1".
void warn_of_missing_equals(const pp_token& name, const source_position& at) {
  const char* text = std::exchange(macros.command_line_text, nullptr);   // else only errors are shown
  warning_at(msg_equals_assumed_in_macro_definition, at, name.header->name);
  macros.command_line_text = text;
}

symbol* enter_macro(const char* name, uint32_t length) {
  return full_enter_symbol(name, length, sk_macro, scopes.scope_depth >= 0 ? 0 : -1);
}

void db_macro_definition(const char* name, const macro_def& def) {
  constexpr const char* kItems[] = {
      "raw text", "##", "raw argument", "stringized raw argument", "charized raw argument", "expanded argument"};
  FILE* out = diag.debug_output_file;
  fprintf(out, "Definition of macro %s:\n%s\n", name,
          def.is_object_like ? "object-like" : "function-like, parameter list:");
  for (uint32_t i = 0; i < def.param_count; ++i)
    fprintf(out, "  (%u) %s%s\n", i + 1, def.params[i].name,
            def.params[i].needs_expansion ? " (need expanded form)" : "");
  fputs("replacement text:\n", out);
  for (uint32_t i = 0; i < def.item_count; ++i) {
    const replacement_item& item = def.items[i];
    fprintf(out, "  %s", kItems[item.kind]);
    if (item.kind == rk_text) fprintf(out, ": \"%s\"", without_marks(item.text, item.length).c_str());
    else if (item.kind != rk_paste) fprintf(out, " %u", item.param + 1);
    fputc('\n', out);
  }
  fputs("  end\n", out);
}

} // namespace

// define: identifier parameters? '='? replacement
void proc_define() {
  traced t(3, "proc_define");
  pp_token name;
  next_raw_token(name);
  source_position at = position_of(name);
  if (name.kind != tok_identifier) {
    error_at(msg_exp_identifier, at);
    return skip_rest_of_directive();
  }
  if (is_va_args(name)) error_at(msg_va_args_outside_variadic_macro, at);

  macro_def def{};
  std::vector<macro_param> params;
  def.is_object_like = *name.end != '(';
  if (!def.is_object_like && !read_parameters(def, params)) return skip_rest_of_directive();
  if (macros.command_line_text) {
    if (*scan.cursor == '=' || (*scan.cursor == ' ' && is_gnu_mode())) ++scan.cursor;
    else if (is_gnu_mode()) warn_of_missing_equals(name, at);
    else command_line_error(msg_bad_macro_definition_text, macros.command_line_text);
  }

  pp_token token;
  next_raw_token(token);
  if (opt.strict_mode && !is_cplusplus() && def.is_object_like && !macros.command_line_text && strchr("$@`", *name.end))
    error_at(msg_nonstd_macro_start, position_of(name.end));
  if (def.is_object_like && token.kind != tok_newline && !token.blank_before && !token.comment_before &&
      !macros.command_line_text)
    diag_at(opt.strict_mode && (opt.c99_mode || opt.cplusplus11_mode) ? diag.strict_mode_discretionary_severity
                                                                      : sev_warning,
            msg_space_needed_after_macro_name, position_of(token), name.header->name);
  item_list list;
  read_replacement(def, params, list, token);
  store(def, params, list);
  if (trace.debug_level >= 3) db_macro_definition(name.header->name, def);

  symbol* macro = find_macro_symbol(name.header);
  const bool counts = !macro || replaces(macro, def, at);
  if (!macro) macro = enter_macro(name.header->name, name.header->length);
  if (counts) {                        // an old record stays for those who saved it or are expanding it
    macro->macro = new (alloc_record(tr_macro_def, sizeof def)) macro_def(def);
    macro->position = at;
  }
  if (job.xref_file) record_symbol_declaration(su_definition, macro, at);
}

symbol* define_predefined_macro(const char* value, const char* name, bool is_protected, bool no_pch) {
  macro_def def{};
  def.is_object_like = def.is_predefined = true;
  def.is_protected = is_protected;
  def.no_pch = no_pch;
  if (value && *value) {
    def.item_count = 1;
    def.items = alloc_array<replacement_item>(tr_macro_item, 1);
    uint32_t length = strlen(value);
    def.items[0] = {rk_text, 0, copy_text(value, length), length};
  }
  symbol_header* header;
  uint32_t length = strlen(name);
  find_symbol(name, length, header);
  if (symbol* macro = find_macro_symbol(header)) {
    if (!same_definition(*macro->macro, def))
      catastrophe_here(msg_incompatible_predefined_macro_redefinition, name);
    return macro;
  }
  symbol* macro = enter_macro(name, length);
  macro->macro = new (alloc_record(tr_macro_def, sizeof def)) macro_def(def);
  return macro;
}

std::string without_marks(const char* text, size_t length) {
  std::string plain;
  for (size_t i = 0; i < length; ++i)
    if (text[i]) plain += text[i];
    else ++i;
  return plain;
}

bool is_macro_defined(const char* name) {
  symbol_header* header;
  find_symbol(name, strlen(name), header);
  if (find_macro_symbol(header)) return true;
  define_predefined_macro("", name, false);
  return false;
}

// --- Listing ---

static std::string format_macro_definition(const symbol* macro) {
  const macro_def& def = *macro->macro;
  std::string line = std::string("#define ") + macro->header->name;
  if (!def.is_object_like) {
    line += '(';
    for (uint32_t i = 0; i < def.param_count; ++i) {
      bool rest = def.is_variadic && i + 1 == def.param_count, named = strcmp(def.params[i].name, "__VA_ARGS__") != 0;
      line += std::string(i ? "," : "") + (rest && !named ? "" : def.params[i].name) + (rest ? "..." : "");
    }
    line += ')';
  }
  line += ' ';
  for (uint32_t i = 0; i < def.item_count; ++i) {
    const replacement_item& item = def.items[i];
    switch (item.kind) {
      case rk_text: line += without_marks(item.text, item.length); break;
      case rk_paste: line += "##"; break;
      case rk_stringized: line += '#'; line += def.params[item.param].name; break;
      case rk_charized: line += "#@"; line += def.params[item.param].name; break;
      default: line += def.params[item.param].name;
    }
  }
  return line + '\n';
}

void list_macro_definitions() {
  auto list = [](const symbol* s) {
    for (; s; s = s->next_in_scope)
      if (s->kind == sk_macro && !s->macro->special && !s->macro->no_pch)
        write_preprocessed_text(format_macro_definition(s));
  };
  list(symbols.symbols_with_no_scope);
  list(scopes.file_scope_symbols.first);
}

} // namespace fe
