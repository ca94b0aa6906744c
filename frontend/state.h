// The front end's state in one place: what outlives a run, what a run has, what a translation unit has.
//
// A module that needs state declares a struct with default values in its own header, with the name it
// is used by. state.cpp gets a member of run_state or unit_state, and the name:
//     struct lex_state { token_kind curr_token = tok_error; ... };   extern thread_local lex_state& lex;
//     struct unit_state { lex_state lex; ... };                      thread_local lex_state& lex = state->unit.lex;
// Each thread has a state of its own, from its first reset_run_state() until it ends; before that, the names lead
// nowhere.
// Each name takes 8 of the 1,600 or so bytes that the C library keeps for such variables of all libraries that a
// program loads while it runs. So there is one for a module, not one for a variable.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "frontend/fe.h"

namespace fe {

struct process_state {                 // kept from run to run, shared by all threads
  std::atomic<bool> db_ocl_predef{false};        // trace the declaration of built-ins too
  std::atomic<bool> warnings_as_errors_announced{false};
};
extern process_state process;

// What the caller of a run decides before the command line is read.
struct run_request {
  bool spir_mode = false;
  bool force_disable_spir = false;
  const std::string* source = nullptr; // as run_job has it
  uint32_t emit_kind = 1;              // as settings::emit_kind
  // Gets the finished program, inside the run, when the source had no error; its IL is gone afterwards.
  void (*back_end)(void* client) = nullptr;
  // With no_code_gen: sees the program as it was read, without what nobody needs.
  void (*parsed)(void* client) = nullptr;
  void* client = nullptr;
  // Further sources, which lend the program what it needs of them (joining/join.h).
  std::vector<std::string> other_sources;
};

// The start of a run: every member of the run and of the unit gets its default value, then the request's.
void reset_run_state(const run_request& request = {});

// All that a translation unit owns, while it isn't the current one. A run's first unit is current from the start;
// another one becomes current by changing places with it:
//     idle_unit other;                  // fresh
//     other.exchange_with_current();    // now `lex`, `il` and their like are those of the other unit
//     ...
//     other.exchange_with_current();
class idle_unit {
 public:
  idle_unit();
  idle_unit(idle_unit&&) noexcept;
  ~idle_unit();
  void exchange_with_current();
  std::vector<int32_t> give_bodies();  // to the current unit: the regions of its functions

 private:
  std::unique_ptr<struct unit_state> state_;
};

} // namespace fe
