/*
 * Writes candidates and the conversions they need as trace text. A caller hands over one candidate
 * or a list; if overloads are being traced, a heading with the nesting depth goes out, then the
 * function, the template it was made from and its matches. Only the heading carries the depth, so
 * the lines below it belong to the depth printed last.
 */
#include "frontend/overloading/display.h"

#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/entity.h"
#include "frontend/overloading/builtin_operator.h"

namespace fe {

void write_overload_trace(const char* format, std::initializer_list<diag_insert> inserts) {
  fprintf(diag.debug_output_file, "[%u] ", overloading.nesting_depth);
  write_trace_line(format, inserts);
}

// The level is used as an index without a range check, so the names must keep the order of the
// enumerators in match_level.
const char* match_level_name(match_level level) {
  constexpr const char* kNames[] = {"exact", "promotion", "std conversion", "user conversion", "ellipsis", "error", "none"};
  return kNames[level];
}

static void db_arg_match(const std::string& label, const arg_match& match) {
  std::string text = label + "match level = " + match_level_name(match.level);
  if (match.conversion.standard.is_tolerated) text += " (anachronism used)";
  if (match.conversion.standard_level == ml_promotion) text += " (plus promotion)";
  if (match.conversion.standard_level == ml_std_conversion) text += " (plus conversion)";
  if (match.conversion.standard.adds_qualifiers) text += " (type qualifiers added)";
  if (match.conversion.standard.drops_literal_const) text += " (const string conv anachronism)";
  if (match.conversion.function) write_trace_line("%s by %nfd", {text.c_str(), match.conversion.function});
  else if (match.conversion.base) write_trace_line("%s, base class %t", {text.c_str(), match.conversion.base->type});
  else write_trace_line("%s", {text.c_str()});
}

static void db_candidate_function(const candidate_function& candidate) {
  // The built-in text is for a candidate with neither a function nor a conversion, so it has to
  // come last.
  if (candidate.function) write_trace_line("%nfd", {candidate.function});
  else if (candidate.conversion) write_trace_line("surrogate function, conv = %nfd", {candidate.conversion});
  else write_trace_line("Built-in %s", {builtin_operator_text(candidate).c_str()});
  if (candidate.made_from) write_trace_line("  (function template) %nfd", {candidate.made_from});
  // Operators have no object in front: their operands are all arguments.
  const bool has_object = !candidate.signature && candidate.matches.size() > candidate.argument_count;
  // Numbers start at 1 either way: without an object matches[0] is "arg 1", with one matches[1]
  // is. An object match without a param_type prints nothing.
  for (size_t i = 0; i < candidate.matches.size(); ++i)
    if (i || !has_object) db_arg_match("  arg " + std::to_string(i + !has_object) + ": ", candidate.matches[i]);
    else if (candidate.matches[0].param_type) db_arg_match("  this:  ", candidate.matches[0]);
}

void trace_candidate(const char* what, const candidate_function& candidate) {
  // Asked here as well as in trace_overload, because db_candidate_function writes without asking.
  if (!traces_overloads()) return;
  trace_overload(what);
  db_candidate_function(candidate);
}

void trace_candidates(const char* what, const std::vector<candidate_function>& candidates) {
  if (!traces_overloads()) return;
  trace_overload("%s Candidate functions list:%s2", what, candidates.empty() ? " NULL" : "");
  for (const candidate_function& candidate : candidates) db_candidate_function(candidate);
}

}  // namespace fe
