/*
 * Puts the cleanup steps of variables and of __finally blocks on the ways out of their constructs.
 * Each pending cleanup is recorded twice: on a stack that add_cleanup_calls() reads while
 * statements are parsed and forget_cleanups() pops, and in a list linked outwards that stays until
 * the gotos are resolved. A guarded block takes part as a cleanup whose variable holds the number
 * of the way out. add_cleanup_calls_of_gotos() has to come last, when labels and exits are known.
 */
#include "frontend/statements/cleanup.h"

#include <algorithm>
#include <utility>

#include "frontend/diagnostics/report.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/lexer/token.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/statements/construct.h"
#include "frontend/types/type_test.h"

namespace fe {

static void add_cleanup(il_variable* variable) {
  goto_checks& gotos = statements.gotos;
  // The index of the innermost open construct, so one must be open. Indices never fall towards the
  // top of this stack, which lets the loops below stop at the first smaller one.
  statements.cleanups.push_back({variable, statements.stack.size() - 1});
  gotos.cleanups.push_back({variable, gotos.innermost_cleanup});
  gotos.innermost_cleanup = int32_t(gotos.cleanups.size()) - 1;
}

void note_cleanup(il_variable* variable) {
  if (variable->cleanup_routine) add_cleanup(variable);
}

static il_expr_node* cleanup_call(il_variable* variable) {
  il_routine* routine = variable->cleanup_routine;
  const il_type* type = skip_typerefs(routine->type);
  // Without a parameter type to convert to, the address is passed as it is.
  const il_param_type* param = type->routine_supplement->param_types;
  il_expr_node *callee = make_routine_address_operand(routine), *address = make_variable_address_operand(variable);
  callee->next = param ? make_cast_if_needed(address, param->type) : address;
  return make_operation(eok_call, type->return_type, callee);
}

// --- C's "__try { A } __finally { B }" ---
//
// A jump out of A tells B where to go on:
//
//     way = 0;  { ... way = 1; goto start; exit1: return 5; ... }  start: { B }  if (way == 1) goto exit1;

size_t open_guard(const source_position& at) {
  il_variable* way = make_variable(integer_type(ik_int), sc_auto, scopes.decl_scope_index);
  way->decl_position = at;
  // 0 means that no jump led to the second block: exits count from 1, so no test behind it
  // matches.
  add_statement_list(make_assignment_statement(make_variable_lvalue_operand(way), make_integer_operand(0, ik_int)));
  statements.gotos.guards.push_back({way, make_label(at), {}, nullptr});
  add_cleanup(way);
  // An index, since a nested guard may move the vector's elements.
  return statements.gotos.guards.size() - 1;
}

// finally-block: compound-statement
void scan_finally_block(size_t guard) {
  // Jumps may reach the second block even when the first never runs to its end, so it's read with
  // the reachability from the construct's start.
  const reachability behind_guarded = std::exchange(statements.reach, curr_construct().at_start);
  define_label(statements.gotos.guards[guard].start);
  compound_statement(cs_nested);
  // Stays empty until add_ways_on(), because gotos add exits as late as the function's end.
  statements.gotos.guards[guard].ways_on = add_statement_at_stmt_pos(stmk_block, lex.curr_token_position);
  // After `__try { return 1; } __finally { b(); }` nothing is reached by falling through, however
  // b() ends.
  if (!behind_guarded.reachable) statements.reach = behind_guarded;
}

static void add_ways_on() {
  for (const goto_checks::guard& guard : statements.gotos.guards)
    for (size_t i = guard.exits.size(); i-- > 0 && guard.ways_on;) {
      // Goes from the last exit to the first and puts each test in front, so they stand in the
      // order way == 1, way == 2 and so on.
      il_expr_node* way = make_variable_operand(guard.way);
      way->next = make_integer_operand(int64_t(i + 1), ik_int);
      il_statement *test = alloc_statement(stmk_if), *jump = alloc_statement(stmk_goto);
      test->position = test->end_position = jump->position = jump->end_position = guard.ways_on->position;
      test->expr = make_operation(eok_eq, integer_type(ik_int), way);
      test->body = jump;
      jump->label = guard.exits[i];
      test->next = guard.ways_on->body;
      guard.ways_on->body = test;
    }
}

// What a jump does for a variable that it leaves.
static il_list<il_statement> steps_at_end_of(il_variable* variable, const source_position& at) {
  il_list<il_statement> steps{};
  const auto add = [&](il_statement* s) {
    s->position = s->end_position = at;
    steps.append(s);
    return s;
  };
  std::vector<goto_checks::guard>& guards = statements.gotos.guards;
  const auto guard = std::find_if(guards.begin(), guards.end(), [=](auto& g) { return g.way == variable; });
  if (guard == guards.end()) {
    add(make_expression_statement(cleanup_call(variable)));
    return steps;
  }
  // Each jump gets an exit of its own. It's added before the size is read, so the first is number
  // 1.
  guard->exits.push_back(make_label(at));
  add(make_assignment_statement(make_variable_lvalue_operand(variable),
                                make_integer_operand(int64_t(guard->exits.size()), ik_int)));
  add(alloc_statement(stmk_goto))->label = guard->start;
  add(alloc_statement(stmk_label))->label = guard->exits.back();
  guard->exits.back()->is_defined = true;
  return steps;
}

void add_cleanup_calls(size_t outermost, const source_position& at) {
  // The entries stay on the stack, as other ways out of the same constructs need them too.
  if (!statements.reach.reachable) return;
  for (size_t i = statements.cleanups.size(); i-- > 0 && statements.cleanups[i].construct >= outermost;)
    add_statement_list(steps_at_end_of(statements.cleanups[i].variable, at));
}

void forget_cleanups(size_t outermost) {
  goto_checks& gotos = statements.gotos;
  // Each pop moves innermost_cleanup one step outwards, which keeps both records in step. The
  // linked entries remain for jumps and labels that refer to them.
  for (; !statements.cleanups.empty() && statements.cleanups.back().construct >= outermost;
       statements.cleanups.pop_back())
    gotos.innermost_cleanup = gotos.cleanups[gotos.innermost_cleanup].outer;
}

// The calls for the variables that a jump leaves, in front of the statement.
static il_statement* calls_before(il_statement* s, const goto_checks::place& from, const goto_checks::place& to) {
  const std::vector<goto_checks::cleanup>& cleanups = statements.gotos.cleanups;
  std::vector<il_variable*> left;
  // Both ends walk outwards until they meet, and only what the jump's side passes is left. From 3
  // to 2, both inside 1: 3 is noted and leads to 1, then 2 leads to 1, so only 3 is cleaned up.
  int32_t target = to.cleanup;
  for (int32_t i = from.cleanup; i != target;) {         // an outer one has the smaller number
    if (i < target) {
      target = cleanups[target].outer;
    } else {
      left.push_back(cleanups[i].variable);
      i = cleanups[i].outer;
    }
  }
  // Begins with the outermost and puts each in front of the last, so the innermost runs first.
  for (; !left.empty(); left.pop_back()) {
    const il_list<il_statement> steps = steps_at_end_of(left.back(), s->position);
    steps.last->next = s;
    s = steps;
  }
  return s;
}

// goto *p becomes { if (p == &&a) { close(&f); goto a; } ... goto *p; } for all labels that leave something.
static il_statement* tests_before(il_statement* jump, const goto_checks::place& from) {
  std::vector<std::pair<il_label*, goto_checks::place>> labels(statements.gotos.labels.begin(),
                                                               statements.gotos.labels.end());
  // Descending, because each test is put in front: they end up in ascending order, whatever order
  // the container has.
  std::sort(labels.begin(), labels.end(), [](auto& a, auto& b) { return a.second.number > b.second.number; });
  il_statement* first = jump;
  if (jump->expr->kind == enk_error) return first;
  for (const auto& [label, place] : labels) {
    if (!label->is_address_taken) continue;
    il_statement *direct = alloc_statement(stmk_goto), *block = alloc_statement(stmk_block);
    direct->position = direct->end_position = block->position = block->end_position = jump->position;
    direct->label = label;
    block->body = calls_before(direct, from, place);
    // Nothing is left on the way to this label, so the final `goto *p` serves it.
    if (block->body == direct) continue;
    il_constant address{};
    init_constant(&address, ck_error);
    make_label_address_constant(label, &address);
    // Each test needs its own node, as `next` links the operands. The jump's operand must already
    // be a constant or a variable, which can be read repeatedly.
    il_expr_node* value = jump->expr->kind == enk_constant ? make_constant_operand(jump->expr->constant)
                                                           : make_variable_operand(jump->expr->variable);
    value->next = make_cast_if_needed(make_constant_operand(shareable_constant(&address)), value->type);
    il_statement* test = alloc_statement(stmk_if);
    test->position = test->end_position = jump->position;
    test->expr = make_operation(eok_eq, integer_type(ik_int), value);
    test->body = block;
    test->next = first;
    first = test;
  }
  return first;
}

void add_cleanup_calls_of_gotos() {
  for (const goto_checks::jump& jump : statements.gotos.jumps) {
    if (!jump.block) continue;
    // Points at the link that holds the last statement, so the new statements can take the jump's
    // place there.
    il_statement** place = &jump.block->body;            // of the jump, which may stand behind its value
    while ((*place)->next) place = &(*place)->next;
    if (!jump.label) *place = tests_before(*place, jump.at);
    else if (const auto to = statements.gotos.labels.find(jump.label); to != statements.gotos.labels.end())
      *place = calls_before(*place, jump.at, to->second);
  }
  // After the loop, which may still have added exits to guards.
  add_ways_on();
}

il_expr_node* value_before_cleanup(il_expr_node* value, const source_position& at) {
  // A cleanup can't change a constant, and with none pending the value needs no copy. Otherwise
  // this has to come before add_cleanup_calls(), so that the copy is made first.
  if (!value || statements.cleanups.empty() || value->kind == enk_constant || value->kind == enk_error) return value;
  il_variable* kept = make_variable(value->type, sc_auto, scopes.decl_scope_index);
  kept->decl_position = at;
  il_dynamic_init* init = alloc_dynamic_init(dik_expression);
  init->variable = kept;
  init->expr = value;
  kept->init_kind = initk_dynamic;
  kept->dynamic_initializer = init;
  add_statement_at_stmt_pos(stmk_init, at)->dynamic_init = init;
  return make_variable_operand(kept);
}

} // namespace fe
