// Whether a message is shown, and how it looks:
//
//     "k.cl", line 2: error: identifier "x" is undefined
//         p[0] = x;
//                ^
//
// A message is built as a whole and written at once. Lines break at 79 columns, before a quoted name rather
// than in it, and go on indented by 10. Further lines of the same message stand 12 columns to the right.
//
// A message about a template's instance tells how the program came to need it. What was said of a place in a template
// or one instance isn't repeated for others.
#include "frontend/diagnostics/report.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "frontend/base/exit.h"
#include "frontend/base/job.h"
#include "frontend/base/printable.h"
#include "frontend/base/settings.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/message_text.h"
#include "frontend/il/il_state.h"
#include "frontend/il/source_file.h"
#include "frontend/lexer/input_stack.h"
#include "frontend/lexer/macro.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/state.h"
#include "frontend/types/type_walk.h"

namespace fe {
namespace {

constexpr size_t kLineWidth = 79, kContinuationIndent = 10, kSupplementIndent = 12;
constexpr uint32_t kLongestShownLine = 1000;

// Text in lines of limited width.
class wrapped_text {
 public:
  // The indent counts as part of the first line, so the width includes it.
  wrapped_text(size_t indent, bool wraps) : indent_(indent), wraps_(wraps) { append_raw(std::string(indent, ' ')); }

  void append_raw(const std::string& text) {
    text_ += text;
    column_ += text.size();
  }

  // Adds a piece and breaks lines until the rest fits. At column 70 with one blank held, the 13
  // characters of "is not a type" would end at 84. The room is 79 - 71 = 8, the last blank within
  // it gives cut 7, so "is not" stays and "a type" starts the next line at column 10.
  void append(const char* text, size_t length, bool keep_together) {
    if (!wraps_) return append_raw(std::string(text, length));
    while (column_ + held_blanks_ + length > kLineWidth) {
      size_t start_of_line = indent_ + kContinuationIndent;
      // The sizes are unsigned: without the test, a line that is already full would give an
      // enormous room.
      size_t room = column_ + held_blanks_ < kLineWidth ? kLineWidth - column_ - held_blanks_ : 0;
      size_t cut = 0;                  // length of what still goes on this line
      // A piece to be kept together moves to the next line as a whole, but only if it fits there:
      // up to 69 characters when the indent is 0. A longer one is broken at blanks like other
      // text.
      if (!keep_together || length > kLineWidth - start_of_line) {
        for (cut = room; cut > 0 && text[cut - 1] != ' ';) --cut;
        // A word without a blank that already starts its line is cut at the edge. Otherwise
        // nothing would ever be used up and the loop would add lines without end.
        if (!cut && column_ <= start_of_line) cut = room;
      }
      // Blanks on either side of the break are dropped, so no line ends in blanks and the next one
      // starts exactly at its indent.
      size_t shown = cut;
      while (shown > 0 && text[shown - 1] == ' ') --shown;
      if (shown) append_raw(std::string(held_blanks_, ' ') + std::string(text, shown));
      while (cut < length && text[cut] == ' ') ++cut;
      text += cut;
      length -= cut;
      // Blanks held from earlier pieces were either written just above or stood at the end of the
      // line, where they vanish.
      held_blanks_ = 0;
      text_ += '\n';
      column_ = 0;
      append_raw(std::string(start_of_line, ' '));
    }
    size_t blanks = 0;                 // at the end they are held back: the line may break there
    while (blanks < length && text[length - 1 - blanks] == ' ') ++blanks;
    if (blanks < length) {
      append_raw(std::string(held_blanks_, ' ') + std::string(text, length - blanks));
      held_blanks_ = 0;
    }
    held_blanks_ += blanks;
  }

  // Blanks still held at this point are not written. The text is moved out, so this is meant to be
  // called once.
  std::string take() { return std::move(text_); }

 private:
  std::string text_;
  size_t indent_, column_ = 0, held_blanks_ = 0;
  bool wraps_;
};

// --- The parts of a message ---

const char* severity_word(int sev, bool capital) {
  // One row for each severity, counted from sev_remark, with soft and hard errors sharing their
  // words. The rows must stay in the order of the severity numbers, as must the letters in
  // write_raw_diagnostic_line.
  static constexpr message_id kWords[][2] = {{msg_word_remark, msg_word_remark_capital},
                                             {msg_word_warning, msg_word_warning_capital},
                                             {msg_word_error, msg_word_error_capital},
                                             {msg_word_error, msg_word_error_capital},
                                             {msg_word_catastrophic_error, msg_word_catastrophic_error_capital},
                                             {msg_word_command_line_error, msg_word_command_line_error_capital},
                                             {msg_word_internal_error, msg_word_internal_error_capital}};
  return message_text(kWords[sev - sev_remark][capital]);
}

// Tested from the top down, so command-line and internal errors count as catastrophes. The error
// limit is later checked against these counts.
void count_message(int sev) {
  ++(sev >= sev_catastrophe  ? diag.catastrophe_count
     : sev >= sev_soft_error ? diag.error_count
     : sev == sev_warning    ? diag.warning_count
                             : diag.remark_count);
}

std::string place_text(const source_position& at) {
  source_line place = source_file_for_seq(at.seq);
  if (place.at_end_of_source || !place.file) return "At end of source";
  std::string text;
  if (strcmp(place.file->file_name, "-") == 0) text = "Line " + std::to_string(place.line);
  else
    text = '"' + printable_string(place.file->file_name) + '"' +
           (place.line ? ", line " + std::to_string(place.line) : "");
  uint32_t length;
  // The column is told as a number only where no source line with a caret will show it.
  bool shows_column = opt.brief_diagnostics || !source_line_text(at.seq, length);
  return shows_column && at.column ? text + " (col. " + std::to_string(at.column) + ")" : text;
}

std::string header_text(int sev, message_id m, const source_position& at) {
  std::string text = at ? place_text(at) + ": " : "";
  // Without a place the severity word opens the line, hence the capital.
  text += severity_word(sev, !at);
  if (opt.display_error_number && m) text += " #" + std::to_string(m) + (sev < sev_error ? message_text(msg_discretionary_suffix) : "");
  return text + ": ";
}

// The source line, and a caret under the column. Of an endless line, as programs write them, only what is
// around the column.
std::string source_text(const source_position& at, size_t indent) {
  uint32_t length, column = at.column;
  const char* line = at ? source_line_text(at.seq, length) : nullptr;
  if (!line) return "";
  if (length > kLongestShownLine) {
    // Chooses a window of 1000 characters with the column near its middle. With length 5000,
    // column 3000 skips 2500 and becomes 500. Column 4900 would skip 4400 but is held to 4000, so
    // the window ends with the line, and the column becomes 900. The test against 500 keeps the
    // unsigned difference from wrapping around for small columns.
    uint32_t skipped =
        std::min(column > kLongestShownLine / 2 ? column - kLongestShownLine / 2 : 0, length - kLongestShownLine);
    line += skipped;
    column -= skipped;
    length = kLongestShownLine;
  }
  std::string margin(2 + indent, ' '), shown(line, length), caret;
  // A carriage return would send a terminal back to the start of the line, and a zero byte would
  // go out as it is, since the output is written by length.
  for (char& c : shown)
    if (c == '\r' || c == 0) c = ' ';
  if (column) {
    // Columns count from 1: column 4 gets three fill characters before the caret. Tabs are copied
    // so that both lines advance alike, and a column beyond the line puts the caret right behind
    // the text.
    for (uint32_t i = 0; i + 1 < column && i < length; ++i) caret += line[i] == '\t' ? '\t' : ' ';
    caret += '^';
  }
  return margin + shown + '\n' + margin + caret + '\n';
}

// One line for each message, for programs: E "k.cl" 2 9 identifier "x" is undefined
void write_raw_diagnostic_line(int sev, const source_position& at, int mode, const std::string& text) {
  if (!job.raw_listing_file) return;
  char letter = "RWEECCC"[sev - sev_remark];
  // Setting this bit turns an ASCII capital into its small letter: further lines of an error start
  // with e instead of E.
  if (mode == rm_supplement) letter = char(letter | 0x20);
  source_line place = source_file_for_seq(at.seq);
  fprintf(job.raw_listing_file, "%c \"%s\" %u %d %s%s\n", letter,
          place.file ? printable_string(place.file->file_name).c_str() : "", place.line, at ? at.column : 0,
          sev == sev_internal ? "(internal error) " : "", text.c_str());
}

// --- "detected during instantiation of ..." ---

std::string context_line(int sev, message_id m, size_t indent, const diag_state::context& context, const char* count,
                         const source_position& at) {
  // The text is built twice: wrapped for the user, and in plain for the raw listing, which needs
  // each message on one line.
  wrapped_text text(indent, opt.wrap_diagnostics && !opt.brief_diagnostics);
  std::string plain;
  for (const message_piece& piece :
       expand_message(message_text(m), {context.entity, context.at, count, context.args}, at)) {
    text.append(piece.text.data(), piece.text.size(), piece.keep_together);
    plain += piece.text;
  }
  write_raw_diagnostic_line(sev, at, rm_supplement, plain);
  return text.take() + '\n';
}

// A function that nobody wrote has no template.
bool is_implicit(const diag_state::context& context) {
  return context.entity && context.entity->kind == sk_member_function && context.entity->routine->is_compiler_generated;
}

// The only context has "detected during" in its own line.
message_id context_message(const diag_state::context& context, bool is_only) {
  // The order matters: a copy is recognized first, then an implicit function, and only then does
  // the kind decide. The switch follows the entity without a test, so contexts without one must be
  // filtered out before, as contexts_text does.
  if (context.is_copy) return is_only ? msg_single_implicit_generation : msg_context_implicit_generation;
  if (is_implicit(context)) return is_only ? msg_single_implicit_definition : msg_context_implicit_definition;
  switch (context.entity->kind) {      // of a template itself, the arguments are being read
    case sk_class_template: return is_only ? msg_single_template_arg_list : msg_context_template_arg_list;
    case sk_function_template:
      return is_only ? msg_single_function_template_instantiation : msg_context_instantiation_of_args;
    default: return is_only ? msg_detected_during_instantiation : msg_context_instantiation;
  }
}

// The source of a unit that is read besides the primary one; null: it's that one.
const char* name_of_other_unit(uint32_t seq) {
  if (il.is_primary_trans_unit) return nullptr;
  // Both ends of the range belong to the file; the first one in the list that covers the number is
  // taken.
  for (const il_source_file* file = il.header.source_files; file; file = file->next)
    if (file->first_seq <= seq && seq <= file->last_seq) return file->file_name;
  return nullptr;
}

// From the inside out; of a long way its two ends.
std::string contexts_text(int sev, const source_position& at) {
  // Describes the instances around a message. A single one, in the primary unit, gets one line;
  // otherwise a heading comes first and then a line for each, with the middle left out when there
  // are too many.
  std::vector<diag_state::context> all;
  for (const diag_state::context& c : diag.contexts)
    if (c.entity) all.push_back(c);    // else a template itself, no instance
  const char* name = name_of_other_unit(at.seq);
  const std::string unit = name ? printable_string(name) : "";
  if (all.empty())
    return name ? context_line(sev, msg_detected_in_secondary_unit, kContinuationIndent, {}, unit.c_str(), at) : "";
  if (all.size() == 1 && !name) return context_line(sev, context_message(all[0], true), kContinuationIndent, all[0], "", at);
  std::string text = context_line(sev, msg_detected_during, kContinuationIndent, all[0], "", at);
  const size_t half = diag.context_limit / 2;
  // With limit 10, twelve contexts show five, a line that says 2 are hidden, and five more. Eleven
  // are shown in full, because the line about a hidden one would take as much space as the context
  // itself. A limit of 0 means no cut.
  const bool is_cut = diag.context_limit && all.size() > diag.context_limit + 1;
  for (size_t i = 0; i < all.size(); ++i) {
    if (is_cut && i == half) {
      const std::string hidden = std::to_string(all.size() - 2 * half);
      text += context_line(sev, msg_contexts_not_shown, kSupplementIndent, all[0], hidden.c_str(), at);
      i = all.size() - half;
      // With limit 1 half is 0, so no outer end remains. Going on would make the index below wrap
      // around.
      if (i == all.size()) break;
    }
    // The innermost context is the last in the vector, so the index runs backwards.
    const diag_state::context& context = all[all.size() - 1 - i];
    text += context_line(sev, context_message(context, false), kSupplementIndent, context, "", at);
  }
  if (name) text += context_line(sev, msg_secondary_unit_item, kSupplementIndent, {}, unit.c_str(), at);
  return text;
}

// Writes one line of a message, and whatever ends the message when this was its last.
void write_diagnostic(int sev, message_id m, const source_position& at, int mode,
                      const std::vector<message_piece>& pieces) {
  // A complete message is its own first line and its own end. The header is written and counted
  // with the first line, while the source line and the contexts wait for the end.
  bool is_whole = mode == rm_complete || mode == rm_end, has_header = mode == rm_complete || mode == rm_first_line;
  if (sev >= diag.min_reported_severity) {
    size_t indent = mode == rm_supplement ? kSupplementIndent : 0;
    wrapped_text text(indent, opt.wrap_diagnostics && !opt.brief_diagnostics);
    if (has_header) {
      text.append_raw(header_text(sev, m, at));
      count_message(sev);
    }
    std::string plain;
    for (const message_piece& piece : pieces) {
      text.append(piece.text.data(), piece.text.size(), piece.keep_together);
      plain += piece.text;
    }
    std::string output = text.take();
    // The end mode brings no text of its own, so it must add neither an empty line nor an entry in
    // the raw listing.
    if (mode != rm_end) {
      output += '\n';
      write_raw_diagnostic_line(sev, at, mode, plain);
    }
    if (is_whole) {
      if (!opt.brief_diagnostics) output += source_text(at, indent);
      output += contexts_text(sev, at);
      if (!opt.brief_diagnostics) output += '\n';
    }
    // Everything goes out in one write and is flushed, so the message is out before the exits
    // below.
    fwrite(output.data(), 1, output.size(), diag.error_output_file);
    fflush(diag.error_output_file);
  }
  // A message with further lines may end the run only after its last one; leaving at the first
  // line would lose the rest.
  if (!is_whole) return;
  if (sev >= sev_catastrophe) exit_front_end_with_summary(sev);
  // Warnings and remarks don't count towards the limit. With limit 100, the hundredth error is
  // still written in full before the run ends.
  if (diag.error_count + diag.catastrophe_count >= diag.error_limit) {
    fprintf(diag.error_output_file, "%s\n", message_text(msg_error_limit_reached));
    if (job.raw_listing_file) fprintf(job.raw_listing_file, "C \"\" 0 0 error limit reached\n");
    exit_front_end_with_summary(sev_catastrophe);
  }
}

// --- Which messages are shown ---

int effective_severity(message_id m, int sev) {
  // A setting replaces severities up to the soft error; anything harder keeps its own. A
  // current_severity of 0 means there is no setting.
  int wanted = diag.messages[m].current_severity;
  return sev <= sev_soft_error && wanted ? wanted : sev;
}

// Within one scope, a macro that says the same again and again is heard at last.
bool was_said_of_template(message_id m, const source_position& at, int sev) {
  // The insertion is also the lookup: a new key is recorded and the message may be shown, an
  // existing one is left as it was and returned.
  const auto [place, is_new] = diag.said_of_templates.insert({{at.seq, at.column, m, sev}, {}});
  if (is_new) return false;
  diag_state::repeats& known = place->second;
  const int32_t scope = scopes.top().number;
  // A repeat in another scope starts counting from 0 again. In the same scope the count grows
  // until it exceeds the error limit, and from then on the message is shown each time. With errors
  // that finally makes the limit end the run, where silence could go on forever.
  if (known.scope != scope) known = {scope, 0};
  else ++known.count;
  return known.count <= diag.error_limit;
}

// Asking also records the message as said, so this must be called only when nothing else holds the
// message back.
bool was_said(message_id m, const source_position& at, int sev) {
  const bool is_of_template = diag.in_template_declaration || !diag.contexts.empty();
  if (is_of_template && was_said_of_template(m, at, sev)) return true;
  if (!diag.said_of_body) return false;
  for (const diag_state::said& s : *diag.said_of_body)
    if (s.message == m && s.at == at) return true;
  diag.said_of_body->push_back({at, m});
  return false;
}

// Changes sev to the severity that holds in the end, which the caller goes on to use for was_said
// and for the output.
bool passes_filters(message_id m, const source_position& at, int& sev) {
  sev = effective_severity(m, sev);
  // Applied after the settings for single messages, so a remark that a setting raised to a warning
  // becomes an error too. The exchange lets the announcement appear once per process.
  if (opt.warnings_are_errors && sev == sev_warning) {
    sev = sev_soft_error;
    if (!process.warnings_as_errors_announced.exchange(true))
      fputs("Warnings being treated as errors\n", diag.error_output_file);
  }
  // In a system header only hard errors are shown. A warning that has just become a soft error is
  // still below that and stays hidden. While a command-line macro is read, soft errors pass as
  // well.
  int lowest = diag.min_reported_severity;
  if (sev >= lowest) {
    if (seq_is_in_system_header(at.seq)) lowest = sev_error;
    else if (macros.command_line_text) lowest = sev_soft_error;
  }
  if (sev < lowest) return false;
  diag_state::message_control& message = diag.messages[m];
  // The severity is the effective one: raised to an error, such a message is repeated each time.
  if (sev <= sev_warning && message.once && message.issued) return false;
  return message.issued = true;
}

// Another type may be right where this one is wrong.
bool depends_on_parameters(std::initializer_list<diag_insert> inserts) {
  return reads_for_errors_alone() && std::any_of(inserts.begin(), inserts.end(), [](const diag_insert& i) {
           return i.kind == diag_insert::type &&
                  depends_on_error(const_cast<il_type*>(static_cast<const il_type*>(i.value)));
         });
}

} // namespace

void report(int sev, message_id m, const source_position* at, int mode, std::initializer_list<diag_insert> inserts) {
  // During a trial, errors only set the flag and nothing is written or recorded as said. The
  // effective severity decides, so an error that a setting has lowered to a warning doesn't make
  // the trial fail. Catastrophes are reported all the same.
  if (diag.trial_has_failed && sev < sev_catastrophe) {
    *diag.trial_has_failed |= diag_would_be_error(m, sev);
    return;
  }
  if (mode == rm_supplement || mode == rm_end) {
    // Later lines share the fate of their first line, and its severity and position replace the
    // caller's. A complete message in between leaves that state alone.
    if (!diag.last_diagnostic_is_shown) return;
    sev = diag.last_diagnostic_severity;
    at = &diag.last_diagnostic_position;
  } else {
    // The order of the tests matters: passes_filters settles the severity that was_said uses in
    // its key, and was_said comes last because it remembers what it is asked about.
    bool is_shown = passes_filters(m, *at, sev) && !depends_on_parameters(inserts) && !was_said(m, *at, sev);
    if (mode == rm_first_line) {
      diag.last_diagnostic_position = *at;
      diag.last_diagnostic_severity = sev;
      diag.last_diagnostic_is_shown = is_shown;
    }
    if (!is_shown) return;
    // Only soft errors and worse get this far while a command-line macro is read. The user is
    // shown the text of the definition instead, and the call doesn't return.
    if (macros.command_line_text) command_line_error(msg_bad_macro_definition_text, macros.command_line_text);
    if (sev == sev_catastrophe) {
      // The flag is set before the text is expanded, so a second catastrophe raised while the
      // first is being written ends the run with a fixed message instead of recursing.
      if (diag.catastrophe_in_progress) {
        fprintf(diag.error_output_file, "%s\n", message_text(msg_catastrophe_loop));
        exit_front_end_with_summary(sev_catastrophe);
      }
      diag.catastrophe_in_progress = true;
    }
  }
  std::vector<message_piece> pieces;
  // A message without a text is shown as its number. The temporary string lives until the end of
  // this statement, and the pieces hold copies.
  if (mode != rm_end)
    pieces = expand_message(*message_text(m) ? message_text(m) : std::to_string(m).c_str(), inserts, *at);
  write_diagnostic(sev, m, *at, mode, pieces);
}

// The cases come from messages.def, so a number used twice there doesn't compile. An unknown
// number gives an empty text, never null, which lets callers test the first character.
const char* message_text(message_id m) {
  switch (int(m)) {
#define FE_MESSAGE(number, name, tag, text) case number: return text;
#include "frontend/diagnostics/messages.def"
#undef FE_MESSAGE
  }
  return "";
}

bool diag_would_be_error(message_id m, int sev) { return effective_severity(m, sev) >= sev_soft_error; }

// --- Messages that no setting holds back ---

static void write_command_line_message(int sev, message_id m, const char* text) {
  error_position = command_line_position;
  std::string message = *message_text(m) ? message_text(m) : std::to_string(m);
  // Goes straight to write_diagnostic, past passes_filters and was_said. The text isn't expanded
  // either, so a percent sign in what the user typed stays as it is.
  write_diagnostic(sev, m, error_position, rm_complete, {{message, false}, {text, false}});
}

void command_line_error(message_id m, const char* text) {
  write_command_line_message(sev_command_line, m, text);
  // A complete message of this severity has already ended the run in write_diagnostic; this guards
  // the promise not to return.
  unreachable_after_fatal();
}

void command_line_warning(message_id m, const char* text) { write_command_line_message(sev_warning, m, text); }

// Uses the current error_position and takes the text literally, without inserts.
void internal_error(const char* what) {
  write_diagnostic(sev_internal, msg_unknown_error, error_position, rm_complete, {{what, false}});
  unreachable_after_fatal();
}

void unreachable_after_fatal() { exit_front_end(sev_catastrophe); }

} // namespace fe
