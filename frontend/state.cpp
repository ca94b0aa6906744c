// All state of a run and of a translation unit, and the names by which modules reach it.
#include "frontend/state.h"

#include <cstdlib>
#include <memory>
#include <new>

#include "frontend/base/file_name.h"
#include "frontend/base/host_file.h"
#include "frontend/base/job.h"
#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/classes/open_class.h"
#include "frontend/classes/state.h"
#include "frontend/declarations/declarator.h"
#include "frontend/declarations/pack_alignment.h"
#include "frontend/declarations/pending_attributes.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/driver/command_line.h"
#include "frontend/il/constant.h"
#include "frontend/il/il_state.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/il/source_file.h"
#include "frontend/lexer/directive.h"
#include "frontend/lexer/input_stack.h"
#include "frontend/lexer/macro.h"
#include "frontend/lexer/pp_output.h"
#include "frontend/lowering/state.h"
#include "frontend/nesting.h"
#include "frontend/opencl/builtin.h"
#include "frontend/opencl/extension.h"
#include "frontend/opencl/kernel_info.h"
#include "frontend/opencl/kernel_rules.h"
#include "frontend/opencl/opencl_type.h"
#include "frontend/opencl/work_group_size.h"
#include "frontend/operands/expr_stack.h"
#include "frontend/overloading/state.h"
#include "frontend/pch/pch.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/statements/statement.h"
#include "frontend/templates/state.h"
#include "frontend/types/target.h"
#include "platform/numbers.h"
#include "platform/thread_end.h"

namespace fe {
namespace {

// Keeps a thread's whole front-end state in one heap object and gives modules thread-local names
// for its parts. reset_run_state() makes the object on the thread's first run and afterwards
// rebuilds both halves in place, because the names are references, bound once to fixed addresses.
// For the same reason idle_unit changes units by swapping the contents of unit_state. Function
// bodies sit in the run's region table, not in the unit, so an exchange carries them over
// separately.
struct run_state {
  settings opt;
  run_job job;
  command_line_state command_line;
  host_file_state host_files;
  file_name_state file_names;
  trace_state trace;
  diag_state diag;
  region_state regions;
  target_description target;
  work_group_state work_groups;
  KernelInfoRegistry kernelInfos;
  nesting_state nesting;
};

} // namespace

// Outside the unnamed namespace because the header declares it for idle_unit. A new member must
// allow default construction, for renew(), and moving, for std::swap. If its values run on from
// unit to unit, exchange_sources() has to swap them back.
struct unit_state {
  symbol_state symbols;
  lex_state lex;
  scan_state scan;
  input_stack_state input_stack;
  macro_state macros;
  directive_state directives;
  pp_output_state pp_output;
  opencl_extension_state extensions;
  il_state il;
  scope_stack_state scopes;
  expr_stack_state exprs;
  type_cache cached_types;
  constant_table shared_constants;
  source_file_state source_files;
  opencl_type_state opencl_types;
  opencl_builtin_state opencl_builtins;
  attribute_state attributes;
  declarator_state declarators;
  statement_state statements;
  kernel_variable_state kernel_variables;
  pack_state packing;
  overloading_state overloading;
  class_state classes;
  template_state templates;
  lowering_state lowering;
  pch_state pch;

  std::vector<il_scope*> bodies;       // while the unit isn't current: those of its functions, by memory region
};

namespace {

// Members are destroyed in reverse order, the unit before the run; reset_run_state() renews them
// in that order too, so the run's state is still there while a unit is torn down.
struct thread_state {
  run_state run;
  unit_state unit;
};

// On the heap: with so much static thread-local memory a program couldn't load the library while it runs. Where there
// is no room for it, the thread's next run tries again; all other names of this file are set once, when it is there.
thread_local thread_state* state;

// Without memory for a new object there is none at all, and the next run would destroy it again: so some is kept back.
template <class T> void renew(T& object) {
  // Taken before the old object is destroyed: if this fails already, the exception leaves the
  // object whole.
  std::unique_ptr<char[]> reserve(new char[0x10000]);
  object.~T();
  try {
    new (&object) T();
  } catch (const std::bad_alloc&) {
    // The 64 KiB go back to the heap for the second attempt. The caller still gets the exception,
    // but an object exists again for the next run to destroy.
    reserve.reset();
    new (&object) T();
    throw;
  }
}

} // namespace

// reset_run_state() leaves it alone, so a flag set in one run is still set in the next.
process_state process;

// Bound through `state` when a thread first uses them, so nothing may touch them before
// reset_run_state() has set that pointer.
thread_local region_state& regions = state->run.regions;
thread_local settings& opt = state->run.opt;
thread_local run_job& job = state->run.job;
thread_local command_line_state& command_line = state->run.command_line;
thread_local host_file_state& host_files = state->run.host_files;
thread_local file_name_state& file_names = state->run.file_names;
thread_local work_group_state& work_groups = state->run.work_groups;
thread_local KernelInfoRegistry& kernelInfos = state->run.kernelInfos;
thread_local nesting_state& nesting = state->run.nesting;
thread_local trace_state& trace = state->run.trace;
thread_local target_description& target = state->run.target;
thread_local diag_state& diag = state->run.diag;
thread_local source_position& error_position = state->run.diag.error_position;

thread_local symbol_state& symbols = state->unit.symbols;
thread_local lex_state& lex = state->unit.lex;
thread_local scan_state& scan = state->unit.scan;
thread_local input_stack_state& input_stack = state->unit.input_stack;
thread_local macro_state& macros = state->unit.macros;
thread_local directive_state& directives = state->unit.directives;
thread_local pp_output_state& pp_output = state->unit.pp_output;
thread_local opencl_extension_state& extensions = state->unit.extensions;
thread_local il_state& il = state->unit.il;
thread_local scope_stack_state& scopes = state->unit.scopes;
thread_local expr_stack_state& exprs = state->unit.exprs;
thread_local type_cache& cached_types = state->unit.cached_types;
thread_local constant_table& shared_constants = state->unit.shared_constants;
thread_local source_file_state& source_files = state->unit.source_files;
thread_local opencl_type_state& opencl_types = state->unit.opencl_types;
thread_local opencl_builtin_state& opencl_builtins = state->unit.opencl_builtins;
thread_local attribute_state& attributes = state->unit.attributes;
thread_local declarator_state& declarators = state->unit.declarators;
thread_local statement_state& statements = state->unit.statements;
thread_local kernel_variable_state& kernel_variables = state->unit.kernel_variables;
thread_local pack_state& packing = state->unit.packing;
thread_local overloading_state& overloading = state->unit.overloading;
thread_local class_state& classes = state->unit.classes;
thread_local template_state& templates = state->unit.templates;
thread_local lowering_state& lowering = state->unit.lowering;
thread_local pch_state& pch = state->unit.pch;

void reset_run_state(const run_request& request) {
  if (state) {
    renew(state->unit);
    renew(state->run);
  } else {
    state = new thread_state;
    // Registered only where the state is allocated, so a thread deletes it once, however many runs
    // it had.
    host::atThreadEnd([] { delete state; });
  }
  // The request's values come after the renewal, which would put the defaults back over them.
  nesting.stack_start = static_cast<const char*>(__builtin_frame_address(0));
  job.source = request.source;
  opt.spir_mode = request.spir_mode;
  opt.force_disable_spir = request.force_disable_spir;
  opt.emit_kind = request.emit_kind;
  // On from kind 3; the request's default of 1 leaves it off.
  opt.emit_spir = request.emit_kind >= 3;
  if (const char* level = getenv("ZOR_TAV_DEBUG_LEVEL")) opt.initial_debug_level = readInt32(level, nullptr, 10);
  init_memory_management();
}

// --- Several units ---

idle_unit::idle_unit() : state_(new unit_state) {}
// Defined here because the unique_ptr's deleter needs the complete unit_state. A unit that was
// moved from holds no state, so it can't be exchanged or give bodies.
idle_unit::idle_unit(idle_unit&&) noexcept = default;
idle_unit::~idle_unit() = default;

// Lines and scopes are numbered over the whole run, and messages show lines of every unit.
static void exchange_sources(unit_state& a, unit_state& b) {
  // The units have already been swapped whole, so swapping again puts a value back: if the current
  // number was 40 and a fresh unit has 1, the whole swap makes 1 current and this one 40 again,
  // and the new unit counts on from there.
  std::swap(a.symbols.next_scope_number, b.symbols.next_scope_number);
  std::swap(a.scan.seq_number_last_read, b.scan.seq_number_last_read);
  std::swap(a.source_files, b.source_files);
  // Swapped once more than the rest of source_files, so the primary file does go with its unit.
  std::swap(a.source_files.primary_source_file, b.source_files.primary_source_file);
  std::swap(a.input_stack.texts, b.input_stack.texts);
  std::swap(a.input_stack.last_shown_line, b.input_stack.last_shown_line);
  std::swap(a.il.header.source_files, b.il.header.source_files);
  std::swap(a.il.header.seq_number_lookup_entries, b.il.header.seq_number_lookup_entries);
  std::swap(a.il.header.seq_number_lookup_count, b.il.header.seq_number_lookup_count);
}

void idle_unit::exchange_with_current() {
  unit_state& current = state->unit;
  read_all_bodies();                   // each unit has its own
  // Trades the bodies in the table for those in the vector, region by region. The table may have
  // grown since the vector was filled; resize() adds null for the newer regions.
  const auto exchange_bodies = [&](std::vector<il_scope*>& bodies) {
    bodies.resize(regions.table.size());
    for (size_t region = 0; region < bodies.size(); ++region) std::swap(bodies[region], regions.table[region].scope);
  };
  exchange_bodies(current.bodies);     // they leave the table
  std::swap(current, *state_);
  exchange_sources(current, *state_);
  // `current` is now the incoming unit, and its bodies enter the table. A fresh one brings none,
  // so the table gets null for every region.
  exchange_bodies(current.bodies);
}

std::vector<int32_t> idle_unit::give_bodies() {
  std::vector<int32_t> given;
  // Clears each entry that it hands over, so a second call gives nothing. From bodies {null, x,
  // null, y} the table gets x at 1 and y at 3, and the answer is {1, 3}.
  for (size_t region = 0; region < state_->bodies.size(); ++region)
    if (il_scope* body = std::exchange(state_->bodies[region], nullptr)) {
      regions.table[region].scope = body;
      given.push_back(int32_t(region));
    }
  return given;
}

} // namespace fe
