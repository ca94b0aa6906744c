// State of the diagnostics of a run.
#pragma once
#include <cstdio>
#include <map>
#include <tuple>
#include <vector>
#include "frontend/diagnostics/report.h"

namespace fe {

struct diag_state {
  source_position error_position{};    // of the current token; reached as fe::error_position
  FILE* error_output_file = stderr;
  FILE* debug_output_file = stderr;
  int min_reported_severity = sev_warning;
  uint32_t error_limit = 100;
  uint32_t context_limit = 10;
  int strict_mode_severity = sev_warning;                // of strict-mode violations
  int strict_mode_discretionary_severity = sev_warning;
  int anachronism_severity = sev_error;
  uint32_t remark_count = 0, warning_count = 0, error_count = 0, catastrophe_count = 0;

  struct message_control {
    uint8_t default_severity = 0, current_severity = 0;  // 0: the reporter's holds
    bool once = false;                 // shown the first time only, when it's no error
    bool issued = false;
  } messages[msg_end];

  // The last message that isn't part of another: what later lines of the same message share.
  source_position last_diagnostic_position{};
  int last_diagnostic_severity = 0;
  bool last_diagnostic_is_shown = false;
  bool catastrophe_in_progress = false;

  // The instances that are being read, the outermost first. Without an entity: a template's definition.
  struct context {
    const symbol* entity;
    source_position at;
    bool is_copy = false;              // of a member function, for objects in another memory
    const il_template_arg* args = nullptr;  // of a template itself: those that it has so far
  };
  std::vector<context> contexts;
  bool in_template_declaration = false;  // it is read several times, and by its instances again
  struct repeats { int32_t scope; uint32_t count; };     // since the first time, in the last such scope
  std::map<std::tuple<uint32_t, uint16_t, uint16_t, int>, repeats> said_of_templates; // line, column, message, severity

  // While something is only tried, its errors are noted here and not reported. Null: nothing is.
  bool* trial_has_failed = nullptr;

  // While a function's body may be read again, what was said of each place: it is said once.
  struct said { source_position at; message_id message; };
  std::vector<said>* said_of_body = nullptr;

  diag_state() {
    auto& implicit_function = messages[msg_implicit_function_decl];
    implicit_function.default_severity = implicit_function.current_severity = sev_soft_error;
  }
};

// While it lives, messages tell that they are about this instance, and what needed it.
class instantiation_context {
 public:
  instantiation_context(const symbol* entity, const source_position& at, bool is_copy = false)
      : trial_(diag.trial_has_failed) {
    diag.contexts.push_back({entity, at, is_copy});
    diag.trial_has_failed = nullptr;   // its errors are errors, whoever tries something with it
  }
  ~instantiation_context() {
    diag.contexts.pop_back();
    diag.trial_has_failed = trial_;
  }
  instantiation_context(const instantiation_context&) = delete;

 private:
  bool* trial_;
};

// Is a template read where it's defined, for its errors alone (templates/definition_check.h)?
inline bool reads_for_errors_alone() { return !diag.contexts.empty() && !diag.contexts.back().entity; }

// While it lives, a template's arguments are put into a default argument or an alias. Who tries that tries these, too.
class template_args_context {
 public:
  template_args_context(const symbol* of, const source_position& at, const il_template_arg* args) {
    diag.contexts.push_back({reads_for_errors_alone() ? nullptr : of, at, false, args});
  }
  ~template_args_context() { diag.contexts.pop_back(); }
  template_args_context(const template_args_context&) = delete;
};

} // namespace fe
