// Decisions in the trace (base/trace.h): a line each, where the decision falls, written like a message. The inserts are
// those of message_text.cpp:
//
//     trace_line("instantiations", 3, "instantiating: %nt based on %n2", s, of.symbol);
//
// It shows with --db_ocl=3, and with --db_ocl=-instantiations.
#pragma once
#include "frontend/base/trace.h"
#include "frontend/diagnostics/report.h"

namespace fe {

void write_trace_line(const char* format, std::initializer_list<diag_insert> inserts);

template <class... Inserts>
void trace_line(const char* flag, int32_t level, const char* format, const Inserts&... inserts) {
  if (is_traced(flag, level)) write_trace_line(format, {diag_insert(inserts)...});
}

// What is told of one entity: with --db_ocl_name=NAME of that one alone.
template <class... Inserts>
void trace_entity(const char* flag, int32_t level, const char* format, const symbol* s, const Inserts&... inserts) {
  if (trace.debug_tracing && (trace.debug_level >= level || debug_flag_is_set_for_symbol(flag, s)))
    write_trace_line(format, {diag_insert(s), diag_insert(inserts)...});
}

}  // namespace fe
