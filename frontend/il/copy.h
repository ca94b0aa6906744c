// Copies of IL trees: new records in the current region, down to the constants and initialisations inside.
//
// A tree can refer to itself: one node makes a temporary (enk_temp_init), another reads it (enk_reuse_value). So the
// second node of a copy reads the copy's temporary, not the one that it was copied from.
#pragma once
#include <functional>
#include <utility>
#include <vector>
#include "frontend/il/expr.h"

namespace fe {

struct il_copy_control {
  // The copy goes into another function's body: what lies in the body that it comes from must not be shared.
  bool leaves_body = false;
  // Called for each copied node, after what lies below it. May overwrite the node.
  std::function<void(il_expr_node*)> fix_up;

  // The copy's own: initialisations met so far, and what became of them.
  std::vector<std::pair<const il_dynamic_init*, il_dynamic_init*>> remapped_inits;
  std::vector<std::pair<const il_expr_node*, il_expr_node*>> spine;
};

il_expr_node* copy_il_subtree_with_remap(const il_expr_node* expr, il_copy_control& control);
il_expr_node* copy_expr_list_with_remap(const il_expr_node* first, il_copy_control& control);  // linked by next
il_dynamic_init* copy_dynamic_init_with_remap(const il_dynamic_init* init, il_copy_control& control);
il_constant* copy_constant_with_remap(const il_constant* constant, il_copy_control& control);

il_expr_node* copy_expr_node(const il_expr_node* expr);  // the node alone: it shares its operands

} // namespace fe
