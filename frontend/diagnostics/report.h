// Reporting problems. A message is named by its row in messages.def:
//
//   error_at_type(msg_bad_type_for_thing, position, type);      %t in the text becomes the type
//   warning_here(msg_useless_type_qualifiers);                  at the current token
//
// The letters behind a name say what it inserts (_str %s, _type %t, _entity %n, _pos %p), _no_context
// opens a message of several lines, diag_supplement adds one, end_diagnostic closes it. Severities from
// sev_catastrophe upward end the run.
#pragma once
#include <initializer_list>
#include "frontend/fe.h"

namespace fe {

enum message_id : uint16_t {
#define FE_MESSAGE(number, name, tag, text) msg_##name = number,
#include "frontend/diagnostics/messages.def"
#undef FE_MESSAGE
};

enum severity : int {
  sev_none = 2,                      // never shown
  sev_remark, sev_warning,
  sev_soft_error,                    // an error that options may lower
  sev_error, sev_catastrophe, sev_command_line, sev_internal
};

// What a message's insert shows: a text, a type, an entity or a position.
struct diag_insert {
  enum insert_kind : uint8_t { string, type, entity, position } kind;
  const void* value;
  diag_insert(const char* s) : kind(string), value(s) {}
  diag_insert(const il_type* t) : kind(type), value(t) {}
  diag_insert(const symbol* n) : kind(entity), value(n) {}
  diag_insert(const source_position* p) : kind(position), value(p) {}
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
bool message_has_inserts(message_id m);
bool diag_would_be_error(message_id m, int sev);
[[noreturn]] void unreachable_after_fatal();

struct diag_state;                       // diagnostics/diag_state.h
extern diag_state& diag;
extern source_position& error_position;  // of the current token: where the _here calls report
inline constexpr source_position command_line_position{0, 1}; // of what has no place in the source

inline void diag_at(int sev, message_id m, const source_position& at) { report(sev, m, &at, 0); }
inline void diag_at_entity(int sev, message_id m, const source_position& at, symbol* n1) {
  report(sev, m, &at, 0, {n1});
}
inline void diag_at_entity2(int sev, message_id m, const source_position& at, symbol* n1, symbol* n2) {
  report(sev, m, &at, 0, {n1, n2});
}
inline void diag_at_entity_no_context(int sev, message_id m, const source_position& at, symbol* n1) {
  report(sev, m, &at, 1, {n1});
}
inline void diag_at_entity_type(int sev, message_id m, const source_position& at, symbol* n1, il_type* t1) {
  report(sev, m, &at, 0, {n1, t1});
}
inline void diag_at_no_context(int sev, message_id m, const source_position& at) { report(sev, m, &at, 1); }
inline void diag_at_pos(int sev, message_id m, const source_position& at, const source_position& p1) {
  report(sev, m, &at, 0, {&p1});
}
inline void diag_at_pos_entity(int sev, message_id m, const source_position& at, const source_position& p1,
                               symbol* n1) {
  report(sev, m, &at, 0, {&p1, n1});
}
inline void diag_at_pos_type(int sev, message_id m, const source_position& at, const source_position& p1, il_type* t1) {
  report(sev, m, &at, 0, {&p1, t1});
}
inline void diag_at_str(int sev, message_id m, const source_position& at, const char* s1) {
  report(sev, m, &at, 0, {s1});
}
inline void diag_at_str_entity(int sev, message_id m, const source_position& at, const char* s1, symbol* n1) {
  report(sev, m, &at, 0, {s1, n1});
}
inline void diag_at_type(int sev, message_id m, const source_position& at, il_type* t1) {
  report(sev, m, &at, 0, {t1});
}
inline void diag_at_type2(int sev, message_id m, const source_position& at, il_type* t1, il_type* t2) {
  report(sev, m, &at, 0, {t1, t2});
}
inline void diag_at_type_no_context(int sev, message_id m, const source_position& at, il_type* t1) {
  report(sev, m, &at, 1, {t1});
}
inline void diag_here(int sev, message_id m) { report(sev, m, &error_position, 0); }
inline void diag_here_entity(int sev, message_id m, symbol* n1) { report(sev, m, &error_position, 0, {n1}); }
inline void diag_here_type(int sev, message_id m, il_type* t1) { report(sev, m, &error_position, 0, {t1}); }

inline void error_at(message_id m, const source_position& at) { report(sev_error, m, &at, 0); }
inline void error_at_entity(message_id m, const source_position& at, symbol* n1) { report(sev_error, m, &at, 0, {n1}); }
inline void error_at_entity2(message_id m, const source_position& at, symbol* n1, symbol* n2) {
  report(sev_error, m, &at, 0, {n1, n2});
}
inline void error_at_entity_no_context(message_id m, const source_position& at, symbol* n1) {
  report(sev_error, m, &at, 1, {n1});
}
inline void error_at_entity_type(message_id m, const source_position& at, symbol* n1, il_type* t1) {
  report(sev_error, m, &at, 0, {n1, t1});
}
inline void error_at_no_context(message_id m, const source_position& at) { report(sev_error, m, &at, 1); }
inline void error_at_str(message_id m, const source_position& at, const char* s1) {
  report(sev_error, m, &at, 0, {s1});
}
inline void error_at_str2(message_id m, const source_position& at, const char* s1, const char* s2) {
  report(sev_error, m, &at, 0, {s1, s2});
}
inline void error_at_str_entity(message_id m, const source_position& at, const char* s1, symbol* n1) {
  report(sev_error, m, &at, 0, {s1, n1});
}
inline void error_at_str_entity_no_context(message_id m, const source_position& at, const char* s1, symbol* n1) {
  report(sev_error, m, &at, 1, {s1, n1});
}
inline void error_at_str_no_context(message_id m, const source_position& at, const char* s1) {
  report(sev_error, m, &at, 1, {s1});
}
inline void error_at_str_type(message_id m, const source_position& at, const char* s1, il_type* t1) {
  report(sev_error, m, &at, 0, {s1, t1});
}
inline void error_at_type(message_id m, const source_position& at, il_type* t1) { report(sev_error, m, &at, 0, {t1}); }
inline void error_at_type2(message_id m, const source_position& at, il_type* t1, il_type* t2) {
  report(sev_error, m, &at, 0, {t1, t2});
}
inline void error_at_type2_if_used(message_id m, const source_position& at, il_type* t1, il_type* t2) {
  if (message_has_inserts(m)) report(sev_error, m, &at, 0, {t1, t2}); else report(sev_error, m, &at, 0);
}
inline void error_at_type2_no_context(message_id m, const source_position& at, il_type* t1, il_type* t2) {
  report(sev_error, m, &at, 1, {t1, t2});
}
inline void error_at_type3(message_id m, const source_position& at, il_type* t1, il_type* t2, il_type* t3) {
  report(sev_error, m, &at, 0, {t1, t2, t3});
}
inline void error_at_type_no_context(message_id m, const source_position& at, il_type* t1) {
  report(sev_error, m, &at, 1, {t1});
}
inline void error_here(message_id m) { report(sev_error, m, &error_position, 0); }
inline void error_here_entity(message_id m, symbol* n1) { report(sev_error, m, &error_position, 0, {n1}); }
inline void error_here_str(message_id m, const char* s1) { report(sev_error, m, &error_position, 0, {s1}); }
inline void error_here_type(message_id m, il_type* t1) { report(sev_error, m, &error_position, 0, {t1}); }

inline void soft_error_at(const source_position& at, message_id m) { report(sev_soft_error, m, &at, 0); }

inline void warning_at(message_id m, const source_position& at) { report(sev_warning, m, &at, 0); }
inline void warning_at_entity(message_id m, const source_position& at, symbol* n1) {
  report(sev_warning, m, &at, 0, {n1});
}
inline void warning_at_entity2(message_id m, const source_position& at, symbol* n1, symbol* n2) {
  report(sev_warning, m, &at, 0, {n1, n2});
}
inline void warning_at_entity_no_context(message_id m, const source_position& at, symbol* n1) {
  report(sev_warning, m, &at, 1, {n1});
}
inline void warning_at_entity_type(message_id m, const source_position& at, symbol* n1, il_type* t1) {
  report(sev_warning, m, &at, 0, {n1, t1});
}
inline void warning_at_str(message_id m, const source_position& at, const char* s1) {
  report(sev_warning, m, &at, 0, {s1});
}
inline void warning_at_str2(message_id m, const source_position& at, const char* s1, const char* s2) {
  report(sev_warning, m, &at, 0, {s1, s2});
}
inline void warning_at_str_entity(message_id m, const source_position& at, const char* s1, symbol* n1) {
  report(sev_warning, m, &at, 0, {s1, n1});
}
inline void warning_at_str_type(message_id m, const source_position& at, const char* s1, il_type* t1) {
  report(sev_warning, m, &at, 0, {s1, t1});
}
inline void warning_at_type(message_id m, const source_position& at, il_type* t1) {
  report(sev_warning, m, &at, 0, {t1});
}
inline void warning_at_type2(message_id m, const source_position& at, il_type* t1, il_type* t2) {
  report(sev_warning, m, &at, 0, {t1, t2});
}
inline void warning_at_type2_if_used(message_id m, const source_position& at, il_type* t1, il_type* t2) {
  if (message_has_inserts(m)) report(sev_warning, m, &at, 0, {t1, t2}); else report(sev_warning, m, &at, 0);
}
inline void warning_here(message_id m) { report(sev_warning, m, &error_position, 0); }
inline void warning_here_entity(message_id m, symbol* n1) { report(sev_warning, m, &error_position, 0, {n1}); }
inline void warning_here_str(message_id m, const char* s1) { report(sev_warning, m, &error_position, 0, {s1}); }
inline void warning_here_type(message_id m, il_type* t1) { report(sev_warning, m, &error_position, 0, {t1}); }

inline void remark_at(message_id m, const source_position& at) { report(sev_remark, m, &at, 0); }
inline void remark_at_entity(message_id m, const source_position& at, symbol* n1) {
  report(sev_remark, m, &at, 0, {n1});
}
inline void remark_at_str(message_id m, const source_position& at, const char* s1) {
  report(sev_remark, m, &at, 0, {s1});
}
inline void remark_at_str_entity(message_id m, const source_position& at, const char* s1, symbol* n1) {
  report(sev_remark, m, &at, 0, {s1, n1});
}
inline void remark_at_type(message_id m, const source_position& at, il_type* t1) {
  report(sev_remark, m, &at, 0, {t1});
}
inline void remark_here(message_id m) { report(sev_remark, m, &error_position, 0); }
inline void remark_here_entity(message_id m, symbol* n1) { report(sev_remark, m, &error_position, 0, {n1}); }

[[noreturn]] inline void catastrophe_at_str(message_id m, const source_position& at, const char* s1) {
  report(sev_catastrophe, m, &at, 0, {s1}); unreachable_after_fatal();
}
[[noreturn]] inline void catastrophe_at_str2(message_id m, const char* s1, const char* s2, const source_position& at) {
  report(sev_catastrophe, m, &at, 0, {s1, s2}); unreachable_after_fatal();
}

inline void diag_supplement(message_id m) { report(sev_none, m, nullptr, 2); }
inline void diag_supplement_entity(message_id m, symbol* n1) { report(sev_none, m, nullptr, 2, {n1}); }
inline void diag_supplement_pos(message_id m, const source_position& p1) { report(sev_none, m, nullptr, 2, {&p1}); }
inline void diag_supplement_str(message_id m, const char* s1) { report(sev_none, m, nullptr, 2, {s1}); }
inline void diag_supplement_type(message_id m, il_type* t1) { report(sev_none, m, nullptr, 2, {t1}); }
inline void end_diagnostic() { report(sev_none, message_id(0), nullptr, 3); }

[[noreturn]] inline void catastrophe_here(message_id m) { catastrophe_at_str(m, error_position, ""); }
[[noreturn]] inline void catastrophe_here_str(message_id m, const char* s1) {
  catastrophe_at_str(m, error_position, s1);
}
[[noreturn]] void catastrophe_here_file_errno(message_id m, const char* s1, int error_number);
void error_here_and_flush_tokens(message_id m);

// Command line: no file and no line. The _text forms append any text to the message's own.
[[noreturn]] void command_line_error(message_id m);
inline void command_line_error_str(message_id m, const char* s1) {  // further lines follow; end_diagnostic ends the run
  error_position = command_line_position;
  report(sev_command_line, m, &error_position, rm_first_line, {s1});
}
[[noreturn]] void command_line_error_text(message_id m, const char* text);
void command_line_warning_text(message_id m, const char* text);

// A state that no input should reach.
[[noreturn]] void internal_error(const char* what);

} // namespace fe
