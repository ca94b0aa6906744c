// The file, with numbers as the host has them; a text is its length, with the zero byte at its end, and the text:
//     header text     names the front end's build
//     completion      0 while the file is being written
//     current directory, directory of the primary source, target
//     events          of the command line, then of the source; each list ends with a kind of 0
//     headers         name and time of each; an empty name ends them
//     build           which one wrote the file: the header text only tells when this source was compiled
//     position        the last line read, and the pragmas that wait for a declaration
//     the unit        snapshot.cpp
//     check sum       of all behind the completion word
#include "frontend/pch/pch.h"

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <cstring>

#include "frontend/base/file_name.h"
#include "frontend/base/host_file.h"
#include "frontend/base/job.h"
#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/classes/state.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/file_errors.h"
#include "frontend/il/il_state.h"
#include "frontend/il/region.h"
#include "frontend/il/source_file.h"
#include "frontend/lexer/input_stack.h"
#include "frontend/lexer/macro.h"
#include "frontend/lexer/pp_output.h"
#include "frontend/lexer/pragma.h"
#include "frontend/pch/snapshot.h"
#include "frontend/scopes/scope_stack.h"
#include "platform/build_id.h"

namespace fe {
namespace {

// Lets a primary source start from a saved precompiled header, and writes one when it can't. A
// first pass collects the directives before the first token as events in `pch`; a file fits when
// its options, directives, headers and build agree with those at hand, and restoring it moves the
// input behind the last directive it covers. Where a new file is wanted, a hook that runs before
// lines waits for the end of that directive, and writes at once or leaves it to the call at the
// next declaration. So options must be added as events first, then the processing runs, and the
// continuation comes after it.
constexpr char kSuffix[] = ".pch";

// Indexed by the directive's number, so the order must stay that of the kinds. read_event()
// refuses numbers above dk_not_valid, the last one here, which keeps dump_event() within the table
// for events from a file.
const char* const kDirectiveNames[] = {"if", "ifdef", "ifndef", "elif", "else", "endif", "include", "define", "undef",
                                       "line", "error", "pragma", "null", "linedef", "ident", "assert", "unassert",
                                       "import", "using", "include_next", "warning", "not_valid"};
// Indexed by the kind of event, in the order none, command_line, pp_directive; read_event() lets
// no greater kind through.
const char* const kEventNames[] = {"none", "command_line", "pp_directive"};

// --- Events ---

void dump_event(const pch_event& event) {
  FILE* out = diag.debug_output_file;
  fprintf(out, "Event kind: %s", kEventNames[event.kind]);
  if (event.kind == pch_event::command_line)
    fprintf(out, ", option kind: %u, option value: %s", event.option, event.option_value ? "TRUE" : "FALSE");
  else fprintf(out, ", ppd_kind: %s", kDirectiveNames[event.directive]);
  fprintf(out, ", value: %s, seq: %u, column: %u\n", event.text.c_str(), event.position.seq, event.position.column);
}

void dump_events(const char* title, const std::vector<pch_event>& events) {
  fputs(title, diag.debug_output_file);
  for (const pch_event& event : events) dump_event(event);
}

// "hdrstop" alone or with what other compilers read behind it.
bool is_pragma(const pch_event& event, const std::string& name) {
  // The text is cut at the first blank, parenthesis or quote: `hdrstop("x.h")` gives `hdrstop`,
  // while `hdrstops` stays whole and doesn't match. Without one of these characters the whole text
  // is compared.
  return event.directive == dk_pragma && event.text.substr(0, event.text.find_first_of(" (\"")) == name;
}

// prescan() installs this as the recorder for directives. What it keeps is later compared with the
// events of a file, and the last event kept also tells where reading goes on.
void record_source_event(directive_kind kind, const source_position& at) {
  pch_event event;
  event.kind = pch_event::pp_directive;
  event.directive = kind;
  event.text = rest_of_directive_text();
  event.position = at;                   // nothing else was read: the number of a line is its place in the file
  // These two aren't written to a file: resume_behind() needs the place in the present source,
  // which can differ from that in the source the file was made from.
  event.next_line = input_stack.top().next_line;
  event.lines = input_stack.top().line_number;
  // Nothing behind "hdrstop" is kept, but that there was something is noted:
  // continue_precompiled_header() then refuses to write a file at the first token, since
  // directives lie between it and the header stop.
  if (pch.hdrstop_seen) {
    pch.changes_behind_header_stop = true;
    return;
  }
  if (is_pragma(event, "hdrstop")) {
    pch.hdrstop_seen = true;
    return;
  }
  if (is_pragma(event, "no_pch")) {
    // Not an event either. end_header_before_line() copies the flag, and reason_against_file()
    // then refuses to write; using a file that exists isn't affected.
    directives.cannot_create_pch_file = true;
    return;
  }
  if (is_traced("pch_event", 4))
    fprintf(diag.debug_output_file, "Added PCH event: %s, value=%s, line %u, col %d\n", kEventNames[event.kind],
            event.text.c_str(), event.position.seq, event.position.column);
  pch.source_events.push_back(std::move(event));
}

bool can_be_header_stop(uint32_t directive) {
  switch (directive) {
    case dk_include: case dk_include_next: case dk_import: case dk_using: case dk_define: case dk_pragma: case dk_endif:
      return true;
    default: return false;
  }
}

// The last such directive outside all groups ends what is kept.
void cut_at_header_stop() {
  // With include, if, include, endif, undef, the first include sets `stop` to 1, the one in the
  // group is passed over, and the endif brings the depth back to 0 and sets 4. The undef can't be
  // a stop, so four events stay. An #if that is still open at the first token keeps the depth
  // above 0, and the stop stays in front of it.
  size_t depth = 0, stop = 0;
  for (size_t i = 0; i < pch.source_events.size(); ++i) {
    const uint32_t kind = pch.source_events[i].directive;
    if (kind == dk_if || kind == dk_ifdef || kind == dk_ifndef) ++depth;
    // An #endif without its #if leaves nothing to keep. The depth wraps around here, but the loop
    // ends before it is used again.
    if (kind == dk_endif && depth-- == 0) {
      stop = 0;
      break;
    }
    if (!depth && can_be_header_stop(kind)) stop = i + 1;
  }
  // Added to what record_source_event() may have set already: events that are cut off here count
  // like directives behind "hdrstop".
  pch.changes_behind_header_stop |= stop < pch.source_events.size();
  pch.source_events.resize(stop);
}

// The source's end has the number of the last line, and no column.
source_position place_of_token(token_kind kind, const source_position& at) {
  return kind == tok_end_of_source ? source_position{scan.seq_number_last_read, 0} : at;
}

// Reads the directives before the first token without running them, and goes back to the start.
void prescan() {
  // What the first pass moves is copied here and put back below, so that the real pass reads the
  // same lines again with the same numbers.
  const input_stack_entry file = input_stack.top();
  const scan_state before = scan;
  const uint32_t line = lex.curr_seq_number;
  const bool held = pp_output.on_hold;
  bool failed = false;
  // Stands for the files and macros that the options include before the source. Its text is empty,
  // and its place is the start of the source, so a precompiled header that covers nothing else
  // resumes at the first line. It also gives a source without directives one event, without which
  // no precompiled header is tried.
  if (!job.preincludes.empty() || !job.macro_preincludes.empty()) {   // the options name them
    pch_event preinclude;
    preinclude.kind = pch_event::pp_directive;
    preinclude.directive = dk_include;
    preinclude.next_line = file.next_line;
    preinclude.lines = file.line_number;
    pch.source_events.push_back(std::move(preinclude));
  }
  hold_output(true);
  diag.trial_has_failed = &failed;       // what is wrong is said when it's read in earnest
  directives.recorder = record_source_event;
  pp_token t;
  // One call is enough: the directives in front of the token are handled on the way to it, and go
  // to the recorder.
  next_raw_token(t);
  directives.recorder = nullptr;
  diag.trial_has_failed = nullptr;
  hold_output(held);
  pch.first_token = place_of_token(t.kind, position_of(t));
  // A source with no token is read to its end, which can take its entry off the stack; top() needs
  // one to put the copy into.
  if (input_stack.files.empty()) input_stack.files.push_back(file);
  input_stack.top() = file;
  scan = before;
  lex.curr_seq_number = line;
  cut_at_header_stop();
}

// --- Parts of the file ---

// "" for a source that the library wrote itself: it has another name each time.
std::string primary_source_directory() {
  return job.source ? "" : normalize_file_name(file_names.primary_source_dir);
}

// Types and constants that a unit has from the start follow it, also where the environment chose it, not an option.
std::string target_text() {
  return std::to_string(opt.target_kind) + (opt.emit_spir ? " as SPIR" : "") + (opt.spir_mode ? " for any device" : "");
}

// find_reason() compares this with its zero byte, by the length of its own text, so the completion
// word is looked for right behind it.
std::string header_text() {
  char text[200];
  snprintf(text, sizeof text, "TAV C/C++ version %s (%s %s)\n", "4.4", __DATE__, __TIME__);
  return text;
}

// "abc" becomes the length 4 and four bytes, the empty text just the length 0. append_headers()
// leaves out files without a name, so an empty text can end their list.
void append_text(std::string& bytes, const std::string& text) {
  append_number(bytes, uint32_t(text.empty() ? 0 : text.size() + 1));
  if (!text.empty()) bytes.append(text.c_str(), text.size() + 1);
}

// The zero byte is counted in the length but not in the string that is returned: 4 gives three
// characters, and 0 gives the empty text.
std::string read_text(byte_reader& in) {
  const uint32_t length = in.count();
  const char* text = in.take(length);
  return length ? std::string(text, length - 1) : "";
}

// read_event() takes the fields in just this order. An option has one byte more than a directive,
// its value, so the kind must come first.
void append_event(std::string& bytes, const pch_event& event) {
  append_number(bytes, uint32_t(event.kind));
  const bool is_option = event.kind == pch_event::command_line;
  append_number(bytes, is_option ? event.option : event.directive);
  if (is_option) append_number(bytes, uint8_t(event.option_value));
  append_text(bytes, event.text);
  append_number(bytes, event.position);
}

// False at the kind 0 that ends a list, with nothing more read. Numbers out of range throw, and
// is_applicable() turns that into a reason against the file.
bool read_event(byte_reader& in, pch_event& event) {
  event.kind = pch_event::event_kind(in.number<uint32_t>());
  if (event.kind == pch_event::none) return false;
  if (event.kind > pch_event::pp_directive) throw_damaged();
  const bool is_option = event.kind == pch_event::command_line;
  (is_option ? event.option : event.directive) = in.number<uint32_t>();
  // Holds for an option too, whose directive is still the one a new event starts with.
  if (event.directive > dk_not_valid) throw_damaged();
  if (is_option) event.option_value = in.number<uint8_t>();
  event.text = read_text(in);
  event.position = in.number<source_position>();
  return true;
}

std::vector<pch_event> read_events(byte_reader& in) {
  std::vector<pch_event> events;
  // The event is made new after each round, or an option's value and number would stay in the next
  // one.
  for (pch_event event; read_event(in, event); event = {}) events.push_back(event);
  return events;
}

// Goes through the tree of inclusions: a file, then what it includes, then its neighbour. The
// primary source isn't listed, as it may change behind the header stop, but its headers are
// reached through it.
void append_headers(std::string& bytes, const il_source_file* file) {
  for (; file; file = file->next) {
    if (file->full_name && !file->is_top_level) {
      const int64_t time = file_change_stamp(file->full_name);
      if (trace.debug_level >= 5)
        fprintf(diag.debug_output_file, "Writing file timestamp for %s, time is %" PRId64 "\n", file->full_name, time);
      append_text(bytes, file->full_name);
      append_number(bytes, time);
    }
    append_headers(bytes, file->included_files);
  }
}

// Reads on to the empty name after a difference as well, since find_reason() takes the build's
// text from where this stops.
bool headers_are_unchanged(byte_reader& in) {
  bool same = true;
  for (std::string name; !(name = read_text(in)).empty();)
    same &= in.number<int64_t>() == file_change_stamp(name.c_str());
  return same;
}

// Four sums side by side, as a processor computes them at once.
uint64_t check_sum(const char* bytes, size_t size) {
  constexpr uint64_t kFactor = 0x9e3779b97f4a7c15;
  uint64_t sums[4] = {1, 2, 3, 4};
  size_t at = 0;
  // Of 70 bytes, two rounds take 64, eight bytes for each of the four sums in a round, and the
  // last 6 go into the first sum one by one. memcpy() because the bytes may start at an address
  // that isn't a multiple of 8.
  for (; at + sizeof sums <= size; at += sizeof sums)
    for (int i = 0; i < 4; ++i) {
      uint64_t word;
      memcpy(&word, bytes + at + 8 * i, 8);
      sums[i] = (sums[i] ^ word) * kFactor;
      sums[i] ^= sums[i] >> 32;
    }
  for (; at < size; ++at) sums[0] = (sums[0] ^ uint8_t(bytes[at])) * kFactor ^ sums[0] >> 29;
  // Starting from the size makes the length count too, and mixing the sums in turn makes their
  // order count.
  uint64_t sum = size;
  for (uint64_t s : sums) sum = (sum ^ s) * kFactor ^ sum >> 31;
  return sum;
}

// --- Which file fits ---

bool texts_match(const pch_event& a, const pch_event& b) {
  // A name in quotes or angle brackets. `#include HEADER` names a macro and is compared as it is
  // written, and so are the directives that aren't dk_include.
  const auto names_file = [](const pch_event& event) {    // and no macro
    return event.kind == pch_event::pp_directive && event.directive == dk_include && event.text.size() > 1 &&
           strchr("\"<", event.text[0]);
  };
  if (!names_file(a) || !names_file(b)) return a.text == b.text;
  // "a.h" and <a.h> can lead to different files, as the search begins elsewhere.
  if (!opt.microsoft_bugs && a.text[0] != b.text[0]) return false;
  const auto name = [](const std::string& text) {
    // Takes off the delimiter at both ends: of the five characters of "a.h" with its quotes, three
    // from the second on remain.
    return normalize_file_name(text.substr(1, text.size() - 2).c_str(), true);
  };
  return name(a.text) == name(b.text);
}

// Positions aren't compared, so a directive that moved to another line, say behind a longer
// comment, still matches. `a` comes from the file, `b` from this compilation.
bool events_match(const pch_event& a, const pch_event& b) {
  bool match = a.kind == b.kind && texts_match(a, b);
  if (a.kind == pch_event::command_line) match &= a.option == b.option && a.option_value == b.option_value;
  else match &= a.directive == b.directive;
  if (trace.debug_level >= 5) {
    fputs("Comparing PCH event: ", diag.debug_output_file);
    dump_event(a);
    fputs("  with PCH event: ", diag.debug_output_file);
    dump_event(b);
    fprintf(diag.debug_output_file, "  Equivalent: %s\n", match ? "TRUE" : "FALSE");
  }
  return match;
}

// `MAX(a,b) ...` and `MAX 3` both give `MAX`.
bool define_same_macro(const pch_event& a, const pch_event& b) {
  const auto name = [](const pch_event& event) { return event.text.substr(0, event.text.find_first_of(" (")); };
  return name(a) == name(b);
}

// How many of this source's directives the file covers; 0: it doesn't fit. Definitions that follow each other may come
// in any order, but those of one macro: the last one counts.
size_t compare_event_lists(const std::vector<pch_event>& kept) {
  // Say the file has define A, define B, include x, and the source define B, define A, include x,
  // include y. The two definitions match crosswise and take `at` to 2, the include takes it to 3,
  // and the result is 3: reading goes on at include y.
  const std::vector<pch_event>& ours = pch.source_events;
  size_t at = 0;
  for (size_t i = 0; i < kept.size();) {
    if (kept[i].directive != dk_define) {
      // Outside a run of definitions the order is fixed, and both lists go forward together; a
      // source that ends first doesn't fit.
      if (at == ours.size() || !events_match(kept[i++], ours[at++])) return 0;
      continue;
    }
    std::vector<bool> matched;
    // One mark for each definition in the run that starts at `at`, so that none of them is matched
    // twice.
    for (size_t j = at; j < ours.size() && ours[j].directive == dk_define; ++j) matched.push_back(false);
    for (; i < kept.size() && kept[i].directive == dk_define; ++i) {
      size_t j = 0;
      // Passing over an unmatched definition of the same macro would change which one counts. With
      // `A 1` in the file, and `A 2` then `A 1` in the source, the search stops at `A 2` and the
      // file doesn't fit.
      for (; j < matched.size() && (matched[j] || !events_match(kept[i], ours[at + j])); ++j)
        if (!matched[j] && define_same_macro(kept[i], ours[at + j])) return 0;
      if (j == matched.size()) return 0;
      matched[j] = true;
    }
    // Only the matched ones at the front are covered. If the file has A, B and the source A, C, B,
    // that is 1, and C and B are read from the source. With more events in the file behind this
    // run, a gap would mean that C came too late for them, so the file is refused.
    const size_t covered = std::find(matched.begin(), matched.end(), false) - matched.begin();
    if (covered < matched.size() && i < kept.size()) return 0;
    at += covered;                       // a definition that comes again behind them does no harm
  }
  if (trace.debug_level >= 4 && kept.size() > ours.size())
    fputs("Candidate event list longer than current file\n", diag.debug_output_file);
  return at;
}

struct candidate {
  std::string name;
  byte_reader bytes;                                     // in region 0: what is taken from it stays there
  byte_reader rest;                                      // behind the build
  size_t covered = 0;                                    // source events
  message_id reason = message_id(0);                     // why it can't be used
};

// False when it can't be opened, which is reported here unless files are looked for automatically;
// the reason stays 0, so tell_reason() doesn't report it again. An empty file counts as read, with
// no bytes.
bool read_file(candidate& file) {
  file_open_status status;
  FILE* in = open_input_file(file.name.c_str(), status);
  if (!in) {
    if (!opt.automatic_pch)
      report_file_error(sev_warning, msg_file_precompiled_header, file.name.c_str(), status, null_source_position);
    return false;
  }
  fseek(in, 0, SEEK_END);
  const long size = ftell(in);
  rewind(in);
  char* bytes = size > 0 ? static_cast<char*>(alloc_in_region(0, size_t(size))) : nullptr;
  const size_t count = bytes ? fread(bytes, 1, size_t(size), in) : 0;
  fclose(in);
  file.bytes = byte_reader(bytes, count);
  return true;
}

// The steps go from the outside in: nothing behind the completion word is interpreted before the
// check sum was right. `covered` may be set although a later step finds a reason, so callers must
// go by the reason and not by the count.
message_id find_reason(candidate& file) {
  byte_reader in = file.bytes;
  const std::string head = header_text();
  const bool is_ours = !memcmp(in.take(head.size() + 1), head.c_str(), head.size() + 1);
  if (!in.number<uint32_t>()) return msg_pch_incomplete;
  if (!is_ours || in.left() < sizeof(uint64_t)) return msg_bad_pch_file;
  // The last 8 bytes are the sum itself and stay in `in`; the bytes before them are what was
  // summed.
  const byte_reader summed = in.part(in.left() - sizeof(uint64_t));
  if (in.number<uint64_t>() != check_sum(summed.at(), summed.left())) return msg_bad_pch_file;

  in = summed;
  if (read_text(in) != host_files.current_directory_name) return msg_pch_from_other_directory;
  const std::string directory = read_text(in);
  const std::string made_for = read_text(in);
  if (directory != primary_source_directory() || made_for != target_text()) return msg_pch_options_differ;
  const std::vector<pch_event> options = read_events(in), source = read_events(in);
  const auto& ours = pch.command_line_events;
  // Unlike the definitions in a source, options must agree in number and order.
  if (!std::equal(options.begin(), options.end(), ours.begin(), ours.end(), events_match))
    return msg_pch_options_differ;
  file.covered = compare_event_lists(source);
  if (!file.covered) return msg_pch_directives_differ;
  // The result is held back until the build was compared: a file of another build is reported as
  // bad, and is_applicable() doesn't remove it as outdated.
  const bool are_unchanged = headers_are_unchanged(in);
  if (read_text(in) != buildId()) return msg_bad_pch_file;
  if (!are_unchanged) return msg_pch_headers_changed;
  file.rest = in;
  return message_id(0);
}

bool is_applicable(candidate& file) {
  traced t(3, "pch_is_applicable");
  if (!read_file(file)) return false;
  try {
    // A text or number that reaches beyond the bytes ends up in the handler below, so a truncated
    // file is a reason like others and the compilation goes on.
    file.reason = find_reason(file);
  } catch (const damaged_precompiled_header&) {
    file.reason = msg_bad_pch_file;
  }
  // A file that was asked for by name is left alone; one that was found automatically is removed
  // once its headers have changed.
  if (file.reason == msg_pch_headers_changed && opt.automatic_pch) remove_file(file.name.c_str());
  return !file.reason;
}

// When this file was asked for, else to those who want to know.
void tell_reason(const candidate& file) {
  if (file.reason && (!opt.automatic_pch || opt.pch_verbose || is_traced("pch")))
    warning_at(file.reason, null_source_position, file.name.c_str());
}

std::string in_pch_directory(const std::string& name) {
  return opt.pch_dir && !is_absolute_file_name(name.c_str()) ? compose_file_name(opt.pch_dir, name.c_str()) : name;
}

// A source may be named like one.
bool is_old_file(const std::string& name) {
  return is_regular_file(name.c_str()) && !is_primary_source_file(name.c_str());
}

std::string name_of_own_file() { return in_pch_directory(derive_file_name(opt.primary_source_file_name, kSuffix)); }

std::string place_of(const pch_event& event) {
  return ", seq: " + std::to_string(event.position.seq) + ", column: " + std::to_string(event.position.column);
}

// The file that covers most. The source's own one comes first, and wins when it fits.
bool find_applicable_pch(candidate& best) {
  if (trace.debug_level >= 4) dump_events("Event list of this file:\n", pch.source_events);
  const std::string own = name_of_own_file();
  std::vector<std::string> names;
  // Own file first, and left out of the others below, so it isn't checked twice.
  if (is_regular_file(own.c_str())) names.push_back(own);
  for (const std::string& name : files_in_directory(opt.pch_dir ? opt.pch_dir : ".", kSuffix))
    if (in_pch_directory(name) != own) names.push_back(in_pch_directory(name));
  for (const std::string& name : names) {
    if (trace.debug_level >= 4) fprintf(diag.debug_output_file, "Checking %s for applicability\n", name.c_str());
    candidate file{name};
    const bool applicable = is_applicable(file);
    if (is_traced("pch"))
      fprintf(diag.debug_output_file, "PCH file %s, applicable: %s%s\n", name.c_str(), applicable ? "TRUE" : "FALSE",
              applicable ? place_of(pch.source_events[file.covered - 1]).c_str() : "");
    tell_reason(file);
    // Among files that cover the same number of directives, the one checked last is taken.
    if (!applicable || file.covered < best.covered) continue;
    best = file;
    // Nothing can cover more than all the directives, so the rest needn't be read.
    if (name == own || best.covered == pch.source_events.size()) break;
  }
  return best.covered > 0;
}

void pch_message(message_id m, const std::string& file) {
  if (!opt.pch_messages) return;
  // The message is the format itself: it must take two strings, the source's name and then the
  // file's.
  fprintf(diag.error_output_file, message_text(m), opt.primary_source_file_name, file.c_str());
  fputc('\n', diag.error_output_file);
}

// --- Using one ---

// Goes on behind the last directive that the file covers, as if the lines before it had just been read.
void resume_behind(const pch_event& last, uint32_t last_seq, uint32_t lines_then) {
  input_stack_entry& file = input_stack.top();
  il_source_file* record = file.source_file;
  // The source is still being read, so the last number it will have isn't known.
  record->last_seq = ~0u;
  record->first_line_number += last.lines - lines_then;
  file.next_line = last.next_line;
  file.line_number = last.lines;
  file.guard_state = igs_not_guarded;
  // The files that the options include are in the precompiled header already, and must not be read
  // a second time.
  input_stack.next_preinclude = job.preincludes.size();
  input_stack.has_unread_files = true;
  scan.seq_number_last_read = lex.curr_seq_number = last_seq;
  source_files.cached_file = source_files.primary_source_file = nullptr;
  add_seq_number_lookup_entry(record, last_seq + 1, last.lines + 1);
}

bool restore(const candidate& file, const record_set& of_new_unit) {
  traced t(2, "restore_precompiled_header_information");
  byte_reader in = file.rest;
  const uint32_t last_seq = in.number<uint32_t>(), lines = in.number<uint32_t>();
  il_source_file* source = input_stack.top().source_file;
  // Loading replaces the record of the source, so its names are kept aside.
  const il_source_file names = *source;
  try {
    // False means that the records a unit starts with were different; nothing was changed then,
    // and the source is read as usual.
    if (!load_unit(in, of_new_unit)) {
      if (!opt.automatic_pch || opt.pch_verbose)
        warning_at(msg_pch_memory_conflict, null_source_position, file.name.c_str());
      return false;
    }
  } catch (const damaged_precompiled_header&) {          // half of it is in place
    catastrophe_at(msg_bad_pch_file_contents, null_source_position);
  }
  pch_message(msg_using_pch_file, file.name);
  // The file may have been made from another source in the same directory, so diagnostics need the
  // names of this one.
  source->file_name = names.file_name;
  source->full_name = names.full_name;
  source->display_name = names.display_name;
  source->is_precompiled = true;
  pch.pragmas_before_first_token = std::exchange(lex.curr_token_pragmas, nullptr);
  lex.last_token_pragma = nullptr;
  // find_reason() refuses a file that covers 0 events, so there is a last one. The event is this
  // source's own, as the file doesn't keep where to read on.
  resume_behind(pch.source_events[file.covered - 1], last_seq, lines);
  return true;
}

// --- Making one ---

const char* reason_against_file(bool is_between_declarations) {
  // Null when a file can be written. The first obstacle found is what the trace shows. This one
  // was noted at the header stop, so a "no_pch" that is read later doesn't count.
  if (pch.at_header_stop.cannot_create_file) return "cannot_create_pch_file is set";
  if (!is_between_declarations) return "not between top level declarations";
  if (macros.collects_arguments) return "macro invocation in process";
  if (scopes.scope_depth > 0) return "not at file scope";
  if (!directives.if_stack.empty()) return "in a macro or #if";
  if (diag.error_count) return "there have been errors";
  if (scopes.top().linkage_is_given) return "in a linkage block";
  if (!pch.declarations_seen) return "too few declarations";
  return nullptr;
}

void write_precompiled_header(uint32_t last_seq) {
  const std::string head = header_text();
  std::string bytes(head.c_str(), head.size() + 1), reason;
  const size_t completion = bytes.size();
  // Stays 0 until the rest of the file is written, so a run that is cut short leaves a file that
  // find_reason() calls incomplete.
  append_number(bytes, uint32_t(0));
  const size_t start = bytes.size();
  append_text(bytes, host_files.current_directory_name);
  append_text(bytes, primary_source_directory());
  append_text(bytes, target_text());
  for (const auto* events : {&pch.command_line_events, &pch.source_events}) {
    for (const pch_event& event : *events) append_event(bytes, event);
    append_number(bytes, uint32_t(pch_event::none));
  }
  append_headers(bytes, il.header.source_files);
  append_text(bytes, "");
  append_text(bytes, buildId());
  append_number(bytes, last_seq);
  // restore() gets this as `lines`, to tell how far the directive has moved since. There is an
  // event, because a source without one never gets a pending header stop.
  append_number(bytes, pch.source_events.back().lines);
  // Everything is put together in memory first: when the unit can't be kept, no file has been
  // removed or opened yet.
  if (!save_unit(pch.of_new_unit, bytes, reason)) {
    if (trace.debug_level >= 2)
      fprintf(diag.debug_output_file, "Cannot generate precompiled header: %s\n", reason.c_str());
    return;
  }
  append_number(bytes, check_sum(bytes.data() + start, bytes.size() - start));

  const std::string name = opt.create_pch ? in_pch_directory(opt.pch_file_name) : name_of_own_file();
  if (is_old_file(name)) remove_file(name.c_str());
  FILE* file = open_output_file_or_report(name.c_str(), true, 0, msg_file_precompiled_header);
  pch_message(msg_creating_pch_file, name);
  if (trace.debug_level >= 3) dump_events(("Events to be recorded in " + name + ":\n").c_str(), pch.source_events);
  constexpr uint32_t kComplete = 1;
  // The order matters: the completion word goes in last, and only when the bytes before it were
  // accepted.
  const bool written = fwrite(bytes.data(), bytes.size(), 1, file) && !fseek(file, long(completion), SEEK_SET) &&
                       fwrite(&kComplete, sizeof kComplete, 1, file);
  if (!written) {
    // Taken before fclose(), which can change it.
    const int error = errno;
    fclose(file);
    file_write_error(msg_file_pch, error);
  }
  close_output_file(file, msg_file_pch);
}

// Behind the header stop, whose line has the number `last_seq`.
void generate_precompiled_header(bool is_between_declarations, uint32_t last_seq) {
  traced t(2, "generate_precompiled_header");
  // There is one try for a source, whether it succeeds or not.
  pch.header_stop_pending = false;
  directives.before_line = nullptr;
  if (const char* reason = reason_against_file(is_between_declarations)) {
    if (trace.debug_level >= 2) fprintf(diag.debug_output_file, "Cannot generate precompiled header: %s\n", reason);
  } else {
    // The next token may have been read by now, and its macros may have moved the counter on. The
    // file gets the value from the header stop, and the second exchange gives this compilation its
    // own back.
    std::swap(macros.counter, pch.at_header_stop.counter);
    write_precompiled_header(last_seq);
    std::swap(macros.counter, pch.at_header_stop.counter);
  }
}

// Most declarations are known to be done before the next token is read. Behind the others, "extern "C" int f();" and
// those that call functions which are still to be made, the file is written when the first one of the source begins.
void end_header_before_line() {
  // Waits while a header is open or the line of the last covered directive is still to come.
  if (input_stack.files.size() > 1 || input_stack.top().line_number < pch.source_events.back().lines) return;
  directives.before_line = nullptr;
  pch.at_header_stop = {directives.cannot_create_pch_file, macros.counter};
  // Otherwise the header stop stays pending, and continue_precompiled_header() writes the file or
  // finds a reason against it.
  if (lex.at_declaration_end && !scopes.top().linkage_is_given && classes.implicit_functions.empty() &&
      classes.waiting_copies.empty())
    generate_precompiled_header(true, scan.seq_number_last_read);
}

} // namespace

void add_command_line_pch_event(uint32_t option, bool value, const char* text) {
  pch_event event;
  event.kind = pch_event::command_line;
  event.option = option;
  event.option_value = value;
  // A null text leaves the event's text empty, so it matches an option that was given with an
  // empty one.
  if (text) event.text = text;
  if (trace.debug_level >= 4)
    fprintf(diag.debug_output_file, "Added PCH event: %s, value=%s\n", kEventNames[event.kind], text ? text : "(NULL)");
  pch.command_line_events.push_back(std::move(event));
}

bool precompiled_header_processing() {
  traced t(2, "precompiled_header_processing");
  // Listings show every line, so all must be read; the positions of declarations' parts aren't kept.
  if (!strcmp(opt.primary_source_file_name, "-") || pp_output.is_open || job.xref_file ||
      is_traced("dump_decl_pos_info"))
    return false;
  // Taken before the source is read: load_unit() and save_unit() both get it as what a unit starts
  // with.
  pch.of_new_unit = records_of_new_unit();
  prescan();
  // Without an event there is no place to resume behind, and the code further on counts on a last
  // one.
  if (pch.source_events.empty()) return false;
  candidate file;
  bool in_use = false;
  if (opt.use_pch) {
    file.name = in_pch_directory(opt.pch_file_name);
    in_use = is_applicable(file) && restore(file, pch.of_new_unit);
    tell_reason(file);
  } else if (opt.automatic_pch) {
    in_use = find_applicable_pch(file) && restore(file, pch.of_new_unit);
    const std::string own = name_of_own_file();
    // An own file that wasn't used is out of date or covers too little, and goes even if another
    // file was used. A new one may be written at the header stop.
    if ((!in_use || file.name != own) && is_old_file(own)) {
      if (trace.debug_level >= 3) fprintf(diag.debug_output_file, "Removing PCH file: %s\n", own.c_str());
      remove_file(own.c_str());
    }
  }
  pch.declarations_seen = in_use;
  // With a file that covers 3 of 5 directives, the rest is read on top of it, and a new file is
  // written behind the fifth. If it covers all 5 there is nothing to add, and with a file given by
  // name none is written.
  pch.header_stop_pending = !opt.use_pch && (!in_use || file.covered < pch.source_events.size());
  if (pch.header_stop_pending) directives.before_line = end_header_before_line;
  return in_use;
}

// Counts the events themselves, without the memory of their texts, and returns the total with them
// added.
uint32_t print_pch_event_statistics(uint32_t total) {
  const uint32_t count = uint32_t(pch.command_line_events.size() + pch.source_events.size());
  const uint32_t size = sizeof(pch_event);
  fprintf(diag.debug_output_file, "%25s %8" PRIu32 " %8" PRIu32 " %8" PRIu32 "\n", "PCH events", count, size,
          count * size);
  return total + count * size;
}

void continue_precompiled_header() {
  // Those from the file stood earlier in the text, so they go back in first, and those in front of
  // the present token follow.
  if (pending_pragma* list = std::exchange(pch.pragmas_before_first_token, nullptr)) {
    pending_pragma* later = std::exchange(lex.curr_token_pragmas, nullptr);
    lex.last_token_pragma = nullptr;
    append_pending_pragmas(list);
    if (later) append_pending_pragmas(later);
  }
  if (!pch.header_stop_pending) return;
  // A token from a header shows that there is something worth keeping; the end of the header stop
  // is still ahead.
  if (input_stack.files.size() > 1) {
    pch.declarations_seen = true;
    return;
  }
  // Compares the present token with the one where the first pass stopped. `first.seq` is a line of
  // the source, so the present number is turned into a line first. At the source's end both
  // columns are 0, and that is enough.
  const source_position at = place_of_token(lex.curr_token, lex.curr_token_position), &first = pch.first_token;
  const bool is_first_token =
      at.column == first.column && (!at.column || source_file_for_seq(at.seq, true).line == first.seq);
  generate_precompiled_header(is_first_token && !pch.changes_behind_header_stop,
                              at.seq - (first.seq - pch.source_events.back().lines));
}

} // namespace fe
