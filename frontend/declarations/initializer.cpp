#include "frontend/declarations/initializer.h"

#include "frontend/expressions/full_expression.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/lexer/token.h"
#include "frontend/statements/statement.h"
#include "frontend/types/type_test.h"

namespace fe {

void initializer(decl_parse_state& state, const source_position& position, bool) {
  il_variable* variable = state.symbol->variable;
  if (lex.curr_token == tok_lbrace || is_array_type(variable->type)) {
    not_supported("initialisers of arrays and structures");
    if (lex.curr_token == tok_lbrace) flush_until_matching_token();
    get_token();
    return;
  }
  operand value;
  bool is_automatic = variable->storage_class == sc_auto || variable->storage_class == sc_register;
  scan_initializer_expression(variable->type, !is_automatic, value);
  if (value.kind == ok_error || state.symbol->is_error) return;
  if (!is_automatic) {
    if (value.kind != ok_constant) return;
    int32_t saved;
    switch_to_file_scope_il_region(saved);
    variable->initializer = copy_constant(&value.constant);
    switch_to_il_region(saved);
    variable->init_kind = initk_static;
    return;
  }
  il_dynamic_init* init = alloc_dynamic_init(dik_expression);
  init->variable = variable;
  init->expr = make_node_from_operand(value);
  variable->init_kind = initk_dynamic;
  variable->dynamic_initializer = init;
  add_statement_at_stmt_pos(stmk_init, position)->dynamic_init = init;
  note_initialization(variable);
}

void check_for_missing_initializer(symbol*, il_type*) {}

} // namespace fe
