// All state of a run and of a translation unit, and the names by which modules reach it.
#include "frontend/state.h"

#include <new>

#include "frontend/diagnostics/diag_state.h"
#include "frontend/driver/settings.h"
#include "frontend/il/il_state.h"
#include "frontend/il/region.h"
#include "frontend/lexer/token.h"
#include "frontend/operands/expr_stack.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

struct run_state {
  region_state regions;                // first: goes last, since others may lie in it
  settings opt;
  target_description target;
  diag_state diag;
  symbol_state symbols;
} run;

struct unit_state {
  lex_state lex;
  il_state il;
  scope_stack_state scopes;
  expr_stack_state exprs;
} unit;

template <class T> void renew(T& object) {
  object.~T();
  new (&object) T();
}

} // namespace

process_state process;

region_state& regions = run.regions;
settings& opt = run.opt;
target_description& target = run.target;
diag_state& diag = run.diag;
source_position& error_position = run.diag.error_position;
symbol_state& symbols = run.symbols;

lex_state& lex = unit.lex;
il_state& il = unit.il;
scope_stack_state& scopes = unit.scopes;
expr_stack_state& exprs = unit.exprs;

void reset_run_state() {
  renew(unit);
  renew(run);
}

} // namespace fe
