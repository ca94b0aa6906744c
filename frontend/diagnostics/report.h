// Reporting problems. A message is named by its row in messages.def:
//
//   error_at(msg_bad_return_value_type, position, type, wanted);  %t1 and %t2 in the text become the types
//   warning_here(msg_useless_type_qualifiers);                    at the current token
//   diag_at(diag.strict_mode_severity, msg_useless_decl, position);  with a severity that modes decide
//
// An insert goes where its kind is named in the text: %s takes a text, %t a type, %n a symbol, %p a
// position. Severities from sev_catastrophe upward end the run.
#pragma once
#include <initializer_list>
#include "frontend/fe.h"

namespace fe {

enum message_id : uint16_t {
#define FE_MESSAGE(number, name, tag, text) msg_##name = number,
#include "frontend/diagnostics/messages.def"
#undef FE_MESSAGE
  msg_end                            // behind the last row's number
};

enum severity : int {
  sev_none = 2,                      // never shown
  sev_remark, sev_warning,
  sev_soft_error,                    // an error that options may lower
  sev_error, sev_catastrophe, sev_command_line, sev_internal
};

// What a message's insert shows: a text, a type, an entity or a position.
struct diag_insert {
  enum insert_kind : uint8_t { string, type, entity, position, template_args } kind;
  const void* value;
  diag_insert(const char* s) : kind(string), value(s) {}
  diag_insert(const il_type* t) : kind(type), value(t) {}
  diag_insert(const symbol* n) : kind(entity), value(n) {}
  diag_insert(const source_position& p) : kind(position), value(&p) {}
  diag_insert(const il_template_arg* a) : kind(template_args), value(a) {}  // of the first entity
};

enum report_mode : int {
  rm_complete,                       // one whole message
  rm_first_line, rm_supplement, rm_end   // a message of several lines
};

// Behind all of the calls below. `at` null: where the message that this one continues was. Each kind of
// insert is numbered on its own, in the order given.
void report(int sev, message_id m, const source_position* at, int mode,
            std::initializer_list<diag_insert> inserts = {});
const char* message_text(message_id m);  // "": none is known
bool diag_would_be_error(message_id m, int sev);
[[noreturn]] void unreachable_after_fatal();

struct diag_state;                       // diagnostics/diag_state.h
extern thread_local diag_state& diag;
extern thread_local source_position& error_position;  // of the current token: where the _here calls report
inline constexpr source_position command_line_position{0, 1}; // of what has no place in the source

// A whole message at a place, or at the current token. What it inserts follows in any order: texts, types,
// symbols, positions.
template <class... Inserts>
void diag_at(int sev, message_id m, const source_position& at, const Inserts&... inserts) {
  report(sev, m, &at, rm_complete, {diag_insert(inserts)...});
}
template <class... Inserts>
void diag_here(int sev, message_id m, const Inserts&... inserts) { diag_at(sev, m, error_position, inserts...); }

#define FE_REPORTING_CALLS(severity)                                                   \
  template <class... Inserts>                                                          \
  void severity##_at(message_id m, const source_position& at, const Inserts&... inserts) { \
    diag_at(sev_##severity, m, at, inserts...);                                        \
  }                                                                                    \
  template <class... Inserts>                                                          \
  void severity##_here(message_id m, const Inserts&... inserts) { diag_here(sev_##severity, m, inserts...); }
FE_REPORTING_CALLS(remark)
FE_REPORTING_CALLS(warning)
FE_REPORTING_CALLS(soft_error)
FE_REPORTING_CALLS(error)
#undef FE_REPORTING_CALLS

template <class... Inserts>
[[noreturn]] void catastrophe_at(message_id m, const source_position& at, const Inserts&... inserts) {
  diag_at(sev_catastrophe, m, at, inserts...);
  unreachable_after_fatal();
}
template <class... Inserts>
[[noreturn]] void catastrophe_here(message_id m, const Inserts&... inserts) {
  catastrophe_at(m, error_position, inserts...);
}

// A message of several lines: the first, then further ones, then its end.
template <class... Inserts>
void diag_first_line(int sev, message_id m, const source_position& at, const Inserts&... inserts) {
  report(sev, m, &at, rm_first_line, {diag_insert(inserts)...});
}
template <class... Inserts>
void diag_supplement(message_id m, const Inserts&... inserts) {
  report(sev_none, m, nullptr, rm_supplement, {diag_insert(inserts)...});
}
inline void end_diagnostic() { report(sev_none, message_id(0), nullptr, rm_end); }

void error_here_and_flush_tokens(message_id m);

// Command line: no file and no line. The text is appended to the message's own.
[[noreturn]] void command_line_error(message_id m, const char* text = "");
void command_line_warning(message_id m, const char* text = "");

// A state that no input should reach.
[[noreturn]] void internal_error(const char* what);

} // namespace fe
