// #pragma. A pragma is kept with the text of its line until its time comes: at once, where the parser is, or when
// the declaration or statement behind it is complete.
#pragma once
#include "frontend/lexer/lexer.h"

namespace fe {

enum pragma_kind : uint8_t {
  pk_none,
#define FE_PRAGMA(value, name, binding, severity, marks, when, handler) pk_##name = value,
#include "frontend/lexer/pragmas.def"
#undef FE_PRAGMA
};

struct pending_pragma {
  pending_pragma* next;
  pragma_kind kind;
  bool already_processed : 1;
  source_position position;            // of the "#"
  source_position text_position;
  const char* text;                    // behind the name
  uint16_t argument;                   // VARARGS: number of fixed parameters
};

void pragma_directive(const source_position& at);        // "#pragma" was read
void ident_directive(const source_position& at);         // "#ident" was read: the same as "#pragma ident"
bool scan_pragma_operator(bool has_tokens);              // behind _Pragma or __pragma; false: it can't be done here
void note_lint_comment(const char* text, const source_position& at); // /*ARGSUSED*/ and its like

// The list of pragmas in front of the current token (lex.curr_token_pragmas).
void append_pending_pragmas(pending_pragma* list);
pending_pragma* copy_pragma_list(const pending_pragma* list);
void process_immediate_once_pragmas();
void process_curr_token_pragmas();  // nothing took them: does those that stand alone, reports the others

// For declarations and statements: take the pragmas that bind to a construct at its start, apply them at its end.
bool select_curr_construct_pragmas(bool keep);
void process_curr_construct_pragmas(void* entity, il_entry_kind kind, il_statement* statement);
void cannot_bind_to_curr_construct();                    // reports and drops them
void discard_curr_construct_pragmas();
pending_pragma* extract_specific_pragmas(pragma_kind kind); // from the current construct
void apply_lint_pragmas(const symbol* routine);          // ARGSUSED and VARARGS, in front of its definition
// Of a template: what binds to declarations, for each instance. Others are reported.
pending_pragma* extract_declaration_pragmas();
void apply_pragmas_to_instance(const pending_pragma* list, const symbol* routine);
void process_stdc_pragmas();                             // where they are allowed: file scope, start of a block

} // namespace fe
