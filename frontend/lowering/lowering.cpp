#include "frontend/lowering/lowering.h"

#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/display.h"
#include "frontend/il/il_state.h"
#include "frontend/il/needed.h"
#include "frontend/il/region.h"
#include "frontend/lowering/body_lowering.h"
#include "frontend/lowering/linkage.h"

namespace fe {

void lower_cplusplus(il_scope* file_scope) {
  traced t(1, "lower_il_memory_region");
  const int32_t region = il.curr_il_region;
  const stdc_pragma_state fenv_access = il.curr_fenv_access_state;
  il.new_entries_are_lowered = true;
  name_entities(file_scope);
  std::vector<il_scope*> bodies;       // lowering adds functions of its own
  for_each_body([&](il_scope* body) {
    if (!is_marked_as_needed(body->assoc_routine)) return;
    share_static_variables(body, body->assoc_routine);
    bodies.push_back(body);
  });
  find_idle_routines();
  for (il_scope* body : bodies) {
    set_curr_il_region(body->assoc_routine->body_region);
    if (trace.debug_level >= 1 || is_traced("dump_type_lists") || is_traced("dump_lifetimes")) {
      fprintf(diag.debug_output_file, "Lowering IL in memory region %d\n", il.curr_il_region);
      db_scope_lists(body);
    }
    prune_ctor_dtor_lifetimes(body);
    body_lowering(body).run();
    check_for_done_with_memory_region(il.curr_il_region);
  }
  define_virtual_tables(file_scope);
  make_static_init_routine();
  set_curr_il_region(region);
  lower_types();                       // their codes say where they belong
  promote_members(file_scope);
  il.new_entries_are_lowered = false;
  il.curr_fenv_access_state = fenv_access;
}

} // namespace fe
