// All state of a run and of a translation unit, and the names by which modules reach it.
#include "frontend/state.h"

#include <cstdlib>
#include <new>

#include "frontend/base/file_name.h"
#include "frontend/base/host_file.h"
#include "frontend/base/job.h"
#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/classes/state.h"
#include "frontend/declarations/declarator.h"
#include "frontend/declarations/pack_alignment.h"
#include "frontend/declarations/pending_attributes.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/driver/command_line.h"
#include "frontend/expressions/state.h"
#include "frontend/folding/state.h"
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
#include "frontend/scopes/scope_stack.h"
#include "frontend/statements/statement.h"
#include "frontend/templates/state.h"
#include "frontend/types/target.h"
#include "platform/numbers.h"

namespace fe {
namespace {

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
  symbol_state symbols;
  work_group_state work_groups;
  KernelInfoRegistry kernelInfos;
  nesting_state nesting;
} run;

struct unit_state {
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
  expression_state expressions;
  folding_state folds;
  overloading_state overloading;
  class_state classes;
  template_state templates;
  lowering_state lowering;
} unit;

template <class T> void renew(T& object) {
  object.~T();
  new (&object) T();
}

} // namespace

process_state process;

region_state& regions = run.regions;
settings& opt = run.opt;
run_job& job = run.job;
command_line_state& command_line = run.command_line;
host_file_state& host_files = run.host_files;
file_name_state& file_names = run.file_names;
work_group_state& work_groups = run.work_groups;
KernelInfoRegistry& kernelInfos = run.kernelInfos;
nesting_state& nesting = run.nesting;
trace_state& trace = run.trace;
target_description& target = run.target;
diag_state& diag = run.diag;
source_position& error_position = run.diag.error_position;
symbol_state& symbols = run.symbols;

lex_state& lex = unit.lex;
scan_state& scan = unit.scan;
input_stack_state& input_stack = unit.input_stack;
macro_state& macros = unit.macros;
directive_state& directives = unit.directives;
pp_output_state& pp_output = unit.pp_output;
opencl_extension_state& extensions = unit.extensions;
il_state& il = unit.il;
scope_stack_state& scopes = unit.scopes;
expr_stack_state& exprs = unit.exprs;
type_cache& cached_types = unit.cached_types;
constant_table& shared_constants = unit.shared_constants;
source_file_state& source_files = unit.source_files;
opencl_type_state& opencl_types = unit.opencl_types;
opencl_builtin_state& opencl_builtins = unit.opencl_builtins;
attribute_state& attributes = unit.attributes;
declarator_state& declarators = unit.declarators;
statement_state& statements = unit.statements;
kernel_variable_state& kernel_variables = unit.kernel_variables;
pack_state& packing = unit.packing;
expression_state& expressions = unit.expressions;
folding_state& folds = unit.folds;
overloading_state& overloading = unit.overloading;
class_state& classes = unit.classes;
template_state& templates = unit.templates;
lowering_state& lowering = unit.lowering;

void reset_run_state(const run_request& request) {
  renew(unit);
  renew(run);
  nesting.stack_start = static_cast<const char*>(__builtin_frame_address(0));
  opt.spir_mode = request.spir_mode;
  opt.force_disable_spir = request.force_disable_spir;
  opt.emit_kind = request.emit_kind;
  opt.emit_spir = request.emit_kind >= 3;
  opt.spir_size_t_bits = request.spir_size_t_bits;
  if (const char* level = getenv("ZOR_TAV_DEBUG_LEVEL")) opt.initial_debug_level = readInt32(level, nullptr, 10);
  init_memory_management();
}

} // namespace fe
