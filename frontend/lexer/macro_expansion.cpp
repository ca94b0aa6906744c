// Expanding macros.
//
// The arguments of an invocation are collected as text, then expanded by themselves where the replacement
// needs that, and the replacement is put together as a new layer of text. Reading it expands what it holds.
//
//     #define f(a) a*g          f(2)(9):  f's text is 2*g; g takes its argument from behind it, so f's layer
//     #define g(a) f(a)                   is done and f may be expanded again: 2*9*g
#include <algorithm>
#include <cstring>
#include <utility>

#include "frontend/base/host_file.h"
#include "frontend/base/job.h"
#include "frontend/base/printable.h"
#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/table_use.h"
#include "frontend/lexer/directive.h"
#include "frontend/lexer/input_stack.h"
#include "frontend/lexer/macro.h"
#include "frontend/lexer/pp_output.h"
#include "frontend/lexer/pragma.h"
#include "frontend/symbols/reference.h"
#include "frontend/symbols/symbol_entry.h"

namespace fe {
namespace {

constexpr uint32_t kMaxArgumentDepth = 1000;
constexpr uint32_t kMaxOldStyleRecursion = 300;
constexpr size_t kMaxProducedText = 64 << 20;            // by one invocation in the source

struct macro_argument {
  std::string raw;                     // both end with mark_end
  std::string expanded;
  struct macro_place { size_t at; uint32_t seq; };
  std::vector<macro_place> macros;     // those that it names, and their lines
  bool is_missing = false;             // f()
};

size_t text_length(const std::string& text) { return text.size() - 2; }

// Appends a token so that it stays one.
void append_token(std::string& text, const pp_token& t, const char*& previous_end) {
  const bool is_first = text.empty();  // a ## before it can make it longer: 0x1##x with E+1
  if (!is_first) {
    if (t.blank_before) text += ' ';
    else if (t.start != previous_end && !opt.old_style_preprocessing) append_mark(text, mark_sep);
  }
  if (t.is_inert && !t.is_held) append_mark(text, mark_inert);
  text.append(t.start, t.end);
  previous_end = is_first ? nullptr : t.end;
}

void count_text(size_t bytes) {
  scan.produced_text += bytes;
  if (scan.produced_text > kMaxProducedText) catastrophe_here(msg_internal_buffer_too_large);
}

bool names_macro(const pp_token& t) { return t.kind == tok_identifier && find_macro_symbol(t.header); }

// The line for a __LINE__ that the macro's name becomes. Arguments may go over several.
uint32_t line_of(const pp_token& name) {
  if (!name.from_macro) return position_of(name).seq;
  const std::vector<line_change>& lines = scan.layers[scan.depth - 1].lines;
  auto found = std::lower_bound(lines.begin(), lines.end(), name.start,
                                [](const line_change& change, const char* place) { return change.at < place; });
  return found != lines.end() && found->at == name.start ? found->seq : scan.line_seq;
}

// arguments: '(' token* (',' token*)* ')'
// Reads "(...)" behind a function-like macro's name. False: Microsoft's compilers leave the invocation as it is where
// an argument ends in it, for the ")" may come when that one is in its place.
bool collect_arguments(symbol* macro, std::vector<macro_argument>& arguments) {
  const macro_def& def = *macro->macro;
  source_position start = scan.invocation_position;
  const bool swallows_commas = opt.microsoft_mode && opt.microsoft_bugs && opt.microsoft_version < 1310;     // f(,a)
  pp_token t;
  next_raw_token(t);                   // "("
  bool closed = false;
  while (!closed) {
    arguments.emplace_back();
    macro_argument& argument = arguments.back();
    bool takes_commas = def.is_variadic && arguments.size() == def.param_count;
    const char* previous_end = nullptr;
    for (int nesting = 0;;) {
      next_raw_token(t);
      if (t.kind == tok_end_of_source || t.kind == tok_newline) {
        if (scan.argument_depth && opt.microsoft_bugs && t.kind == tok_end_of_source)
          return append_mark(argument.raw, mark_end), false;
        error_at(msg_exp_rparen, position_of(t));
        error_at(msg_unterminated_macro_call, start);
        closed = true;
        break;
      }
      if (t.kind == tok_rparen && nesting-- == 0) {
        closed = true;
        break;
      }
      if (t.kind == tok_lparen) ++nesting;
      if (t.kind == tok_comma) {
        if (nesting == 0 && !takes_commas && !t.is_inert && !(swallows_commas && argument.raw.empty())) break;
        if (nesting == 0 && !takes_commas && !t.is_inert) continue;
        t.is_inert = false;
      }
      const bool is_macro = names_macro(t);
      if (is_macro) t.is_inert |= find_macro_symbol(t.header)->macro->active != 0 && !opt.old_style_preprocessing;
      append_token(argument.raw, t, previous_end);
      remark_bad_token(t);
      if (is_macro) argument.macros.push_back({argument.raw.size() - (t.end - t.start), line_of(t)});
    }
    if (argument.raw.empty() && def.param_count > 0 && opt.strict_mode && !opt.c99_mode && !opt.cplusplus11_mode &&
        t.kind != tok_end_of_source)
      warning_at(msg_empty_macro_arg, start);
    count_text(argument.raw.size());
    append_mark(argument.raw, mark_end);
  }
  if (!t.from_macro) scan.line_seq = position_of(t).seq;

  // f() has one empty argument, or none.
  if (def.param_count == 0 && arguments.size() == 1 && text_length(arguments[0].raw) == 0) arguments.clear();
  bool lenient = opt.source_dialect == dialect_old_c || opt.svr4_mode || opt.microsoft_mode;
  const auto is_ignored = [](const macro_argument& a) { return opt.microsoft_bugs && !text_length(a.raw); };
  if (arguments.size() > def.param_count &&
      !std::all_of(arguments.begin() + def.param_count, arguments.end(), is_ignored))
    diag_at(lenient ? sev_warning : sev_soft_error, msg_too_many_macro_args, start, macro);
  bool only_rest_missing = def.is_variadic && arguments.size() + 1 == def.param_count &&
                           (opt.extended_variadic_macros || opt.microsoft_mode);
  if (arguments.size() < def.param_count && !only_rest_missing)
    diag_at(lenient ? sev_warning : sev_soft_error, msg_too_few_macro_args, start, macro);
  if (arguments.size() == 1) arguments[0].is_missing = text_length(arguments[0].raw) == 0;
  while (arguments.size() < def.param_count) {
    arguments.emplace_back();
    append_mark(arguments.back().raw, mark_end);
    arguments.back().is_missing = true;
  }
  count_records(tr_macro_arg, sizeof(macro_argument), arguments.size());
  return true;
}

// "f(1, 2", and f isn't expanded before it is read again.
void put_back_invocation(const symbol* macro, const std::vector<macro_argument>& arguments) {
  std::string text;
  append_mark(text, mark_held);
  text += macro->header->name;
  for (const macro_argument& argument : arguments)
    text.append(&argument == &arguments[0] ? "(" : ",").append(argument.raw, 0, text_length(argument.raw));
  count_text(text.size());
  insert_text(text);
}

// Goes on in a text that is read again. In an #if, `defined X` asks for X itself.
void next_token_behind(pp_token& t) {
  const bool is_operator = t.kind == tok_identifier ? !strcmp(t.header->name, "defined")
                                                    : t.kind == tok_lparen && !scan.macro_expansion_enabled;
  scan.macro_expansion_enabled = !scan.newline_is_token || !is_operator;
  next_pp_token(t);
  scan.macro_expansion_enabled |= t.kind == tok_end_of_source;
}

// argument: token*
// In Microsoft's compilers an argument stays one when it's handed on: its commas separate no others.
void expand_argument(macro_argument& argument) {
  const bool keeps_commas = opt.microsoft_mode && argument.raw.find(',') != std::string::npos;
  if (argument.macros.empty() && !keeps_commas) {
    argument.expanded = argument.raw;
    return;
  }
  if (++scan.argument_depth > kMaxArgumentDepth) catastrophe_here(msg_program_too_complicated);
  text_layer& layer = push_layer(nullptr);
  layer.stops = true;
  for (const auto& macro : argument.macros) layer.lines.push_back({argument.raw.c_str() + macro.at, macro.seq, 0});
  start_layer(layer, argument.raw.c_str());
  const uint32_t last_line = scan.line_seq;
  const char* previous_end = nullptr;
  int nesting = 0;
  pp_token t;
  for (next_pp_token(t); t.kind != tok_end_of_source; next_token_behind(t)) {
    nesting += (t.kind == tok_lparen) - (t.kind == tok_rparen);
    if (t.kind == tok_comma) t.is_inert = opt.microsoft_mode && !nesting;
    append_token(argument.expanded, t, previous_end);
  }
  pop_layer();
  scan.line_seq = last_line;
  --scan.argument_depth;
  count_text(argument.expanded.size());
  append_mark(argument.expanded, mark_end);
}

// "a \"b\"" from the argument a "b".
void append_stringized(std::string& text, const std::string& raw, char quote) {
  text += quote;
  char literal = 0;                    // the quote that opened the literal we are in
  for (size_t i = 0; i < text_length(raw); ++i) {
    char c = raw[i];
    if (c == 0) {
      ++i;
      continue;
    }
    if (literal ? c == '\\' || c == quote : c == quote) text += '\\';
    text += c;
    if (literal && c == '\\') {
      char escaped = raw[++i];
      if (escaped == '\\' || escaped == quote) text += '\\';
      text += escaped;
    } else if (literal) {
      if (c == literal) literal = 0;
    } else if (c == '"' || c == '\'') {
      literal = c;
    }
  }
  text += quote;
}

// Pasting takes the mark off the last identifier, as it becomes part of another.
void append_left_operand(std::string& text, const std::string& raw) {
  size_t start = text.size();
  text.append(raw, 0, text_length(raw));
  size_t name = text.size();
  while (name > start && is_identifier_char(text[name - 1])) --name;
  if (name >= start + 2 && text[name - 2] == 0 && text[name - 1] == mark_inert) text[name - 1] = mark_sep;
}

// Drops "," and what follows it at the end of the text.
void delete_comma(std::string& text, size_t start) {
  size_t end = text.size();
  while (end > start && (strchr(" \t", text[end - 1]) || text[end - 1] == mark_sep)) --end;
  if (end > start && text[end - 1] == ',') text.resize(end - 1);
}

// L ## __FUNCTION__, which isn't known before it's parsed, becomes an operator in Microsoft's dialect. Gives the name's
// length, or 0.
size_t length_of_wide_name(const std::string& text, const std::string& raw) {
  const size_t size = text.size();
  if (!opt.microsoft_mode || opt.microsoft_version < 1300 || !size || text.back() != 'L' ||
      (size > 1 && is_identifier_char(text[size - 2])))
    return 0;
  const std::string name(raw.begin(), std::find_if_not(raw.begin(), raw.end(), is_identifier_char));
  return name == "__FUNCTION__" || name == "__FUNCDNAME__" || name == "__FUNCSIG__" ? name.size() : 0;
}

void build_replacement(const macro_def& def, std::vector<macro_argument>& arguments, text_layer& layer) {
  std::string& text = layer.text;
  std::vector<size_t> pastes;
  for (uint32_t i = 0; i < def.item_count; ++i) {
    const replacement_item& item = def.items[i];
    size_t start = text.size();
    bool after_paste = i > 0 && def.items[i - 1].kind == rk_paste;
    bool before_paste = i + 1 < def.item_count && def.items[i + 1].kind == rk_paste;
    switch (item.kind) {
      case rk_text: {
        text.append(item.text, item.length);
        // GNU: in `, ## args` the comma goes when there are no more arguments. Microsoft: in `, args`, too.
        const uint32_t next = i + 1 + before_paste;
        const replacement_item* rest =
            (before_paste || expands_variadic_arguments()) && next < def.item_count ? &def.items[next] : nullptr;
        if (rest && (opt.extended_variadic_macros || opt.microsoft_mode) && def.is_variadic &&
            (rest->kind == rk_raw_argument || (rest->kind == rk_expanded_argument && opt.microsoft_mode)) &&
            rest->param + 1 == def.param_count) {
          const macro_argument& argument = arguments[rest->param];
          if (!text_length(argument.raw) || (rest->kind == rk_expanded_argument && !text_length(argument.expanded)))
            delete_comma(text, start);
        }
        break;
      }
      case rk_paste: continue;
      case rk_raw_argument: {
        const std::string& raw = arguments[item.param].raw;
        if (const size_t name = after_paste ? length_of_wide_name(text, raw) : 0) {
          text.pop_back();
          text += "__LPREFIX(" + raw.substr(0, name) + ")";
          text.append(raw, name, text_length(raw) - name);
          break;
        }
        size_t skipped = after_paste && raw[0] == 0 && raw[1] == mark_inert ? 2 : 0;
        if (before_paste) append_left_operand(text, skipped ? raw.substr(skipped) : raw);
        else text.append(raw, skipped, text_length(raw) - skipped);
        break;
      }
      case rk_stringized: case rk_charized:
        if (!opt.microsoft_mode || !arguments[item.param].is_missing)
          append_stringized(text, arguments[item.param].raw, item.kind == rk_stringized ? '"' : '\'');
        break;
      case rk_expanded_argument: {
        const std::string& expanded = arguments[item.param].expanded;
        text.append(expanded, 0, text_length(expanded));
      }
    }
    const bool is_rest = def.is_variadic && item.kind == rk_raw_argument && item.param + 1 == def.param_count;
    if (after_paste && opt.check_concatenations && start > 0 && text.size() > start && !(is_gnu_mode() && is_rest))
      pastes.push_back(start);
  }
  count_text(text.size());
  append_mark(text, mark_end);
  for (size_t at : pastes) layer.pastes.push_back(text.c_str() + at);
}

std::string quoted(const char* text) { return '"' + printable_string(text, escape_unprintable | escape_quotes) + '"'; }

// special-text: pragma-operator?
// The text of a macro that is computed. False: it stays an identifier.
bool special_text(const macro_def& def, std::string& text) {
  const char *file, *full_name;
  uint32_t line;
  bool at_end;
  switch (def.special) {
    case sm_line:
      conv_seq_to_file_and_line(scan.line_seq, file, full_name, line, at_end);
      text = std::to_string(line);
      return true;
    case sm_file:
      conv_seq_to_file_and_line(scan.invocation_position.seq, file, full_name, line, at_end);
      text = quoted(file ? file : "");
      return true;
    case sm_base_file: text = quoted(opt.primary_source_file_name); return true;
    case sm_counter: text = std::to_string(macros.counter++); return true;
    case sm_timestamp: {
      std::string time = input_stack.files.empty() ? "" : file_modification_time_text(input_stack.top().full_name);
      if (time.empty() && job.source) time = time_text(job.start_time);
      text = '"' + (time.empty() ? "<unknown>" : time) + '"';
      return true;
    }
    case sm_date: case sm_time: {        // "Wed Jun 30 21:49:08 1993"; a day below 10 has a blank in front
      const std::string now = time_text(job.start_time);
      text = '"' + (def.special == sm_time ? now.substr(11, 8) : now.substr(4, 7) + now.substr(20, 4)) + '"';
      return true;
    }
    case sm_stdc:
      text = !input_stack.files.empty() && input_stack.top().is_system ? "0" : std::to_string(macros.stdc_value);
      return true;
    case sm_microsoft_pragma: case sm_pragma:
      return scan.argument_depth == 0 && scan_pragma_operator(def.special == sm_microsoft_pragma);
    default: return false;
  }
}

// Old preprocessors worked on text: what a macro becomes and what follows it in the line may be one token.
void join_expansion_with_line() {
  scan.layers[scan.depth - 1].stops = true;
  const bool outer_hold = pp_output.on_hold;
  hold_output(true);
  std::string text;
  const char* previous_end = nullptr;
  pp_token t;
  for (next_pp_token(t); t.kind != tok_end_of_source; next_token_behind(t)) append_token(text, t, previous_end);
  pop_layer();
  hold_output(outer_hold);
  auto is_operator = [](char c) { return c && strchr("+-*&|<>=!%^#", c); };
  char last = text.empty() ? ' ' : text.back();
  const size_t expansion = text.size();
  if (is_identifier_char(last)) while (is_identifier_char(*scan.cursor)) text += *scan.cursor++;
  else if (is_operator(last)) while (is_operator(*scan.cursor)) text += *scan.cursor++;
  if (trace.debug_level >= 3)
    fprintf(diag.debug_output_file, "Tacking rest of containing line onto macro expansion:%s\n",
            text.c_str() + expansion);
  insert_text(text);
}

void trace_expansion(const char* step, const symbol* macro) {
  if (trace.debug_level >= 4) fprintf(diag.debug_output_file, "%s of macro %s:\n", step, macro->header->name);
}

void trace_arguments(const char* what, const macro_def& def, const std::vector<macro_argument>& arguments,
                     std::string macro_argument::*text) {
  if (trace.debug_level < 4) return;
  for (size_t i = 0; i < arguments.size(); ++i) {
    const std::string& value = arguments[i].*text;
    if (value.empty()) continue;  // the replacement doesn't need it
    fprintf(diag.debug_output_file, "%s argument %s: \"%s\"\n", what,
            i < def.param_count ? def.params[i].name : "<extra>", without_marks(value.data(), value.size()).c_str());
  }
}

} // namespace

bool is_defined_macro(const symbol_header* header, const source_position& at) {
  symbol* macro = find_macro_symbol(header);
  if (!macro) return false;
  if (job.xref_file) record_symbol_reference(su_reference, macro, at, false);
  special_macro special = macro->macro->special;
  return special != sm_defined && special != sm_pragma && special != sm_microsoft_pragma;
}

// invocation: arguments?
bool expand_macro(symbol* macro, pp_token& name) {
  traced t(4, "macro_invocation");
  const macro_def& def = *macro->macro;
  if (def.active && (!opt.old_style_preprocessing || def.is_predefined)) {         // va_start stands for itself
    if (trace.debug_level >= 4) fputs("Macro is inert, left as identifier.\n", diag.debug_output_file);
    name.is_inert = true;
    return false;
  }
  if (def.active >= kMaxOldStyleRecursion || (def.active && scan.recursion_reported)) {
    if (!scan.recursion_reported) error_at(msg_macro_recursion, scan.invocation_position);
    scan.recursion_reported = true;    // what is still to be expanded of it becomes nothing
    insert_text("");
    return true;
  }
  if (def.special == sm_defined) return false;            // #if reads it itself
  if (!def.is_object_like && !next_is_paren()) {
    if (trace.debug_level >= 3)
      fputs("Potential macro not followed by \"(\", left as identifier.\n", diag.debug_output_file);
    return false;
  }
  trace_expansion("About to expand invocation", macro);
  directives.cannot_create_pch_file |= def.no_pch || def.special == sm_base_file;
  bool from_source = !scan.depth;
  scan.line_seq = line_of(name);
  if (from_source) {
    scan.invocation_position = position_of(name);
    scan.produced_text = 0;
    scan.recursion_reported = false;
    output_until(name.start, false);
  }
  if (job.xref_file) record_symbol_reference(su_reference, macro, scan.invocation_position, false);
  if (def.special) {
    std::string text;
    if (!special_text(def, text)) {
      if (from_source) resume_output_at(name.start);
      return false;
    }
    insert_text(text);
    return true;
  }

  std::vector<macro_argument> arguments;
  if (!def.is_object_like) {
    const bool outer_hold = pp_output.on_hold;
    hold_output(true);
    const bool outer_collects = std::exchange(macros.collects_arguments, true);
    const bool is_whole = collect_arguments(macro, arguments);
    macros.collects_arguments = outer_collects;
    hold_output(outer_hold);
    if (!is_whole) return put_back_invocation(macro, arguments), true;
    trace_arguments("raw", def, arguments, &macro_argument::raw);
    for (uint32_t i = 0; i < def.param_count; ++i)
      if (def.params[i].needs_expansion) expand_argument(arguments[i]);
    trace_arguments("expanded", def, arguments, &macro_argument::expanded);
  }
  trace_expansion("Arguments scanned, about to do replacement", macro);
  text_layer& layer = push_layer(macro);
  build_replacement(def, arguments, layer);
  start_layer(layer, layer.text.c_str());
  if (trace.debug_level >= 4)
    fprintf(diag.debug_output_file,
            "Remaining source after expansion of macro %s (*rescan = TRUE):\n%s\nmacro_buffer size = %zu\n",
            macro->header->name, without_marks(layer.text.data(), layer.text.size()).c_str(), layer.text.size());
  if (from_source && opt.old_style_preprocessing) join_expansion_with_line();
  return true;
}

} // namespace fe
