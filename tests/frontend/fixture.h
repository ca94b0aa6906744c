// A front end ready to make records: fresh state, a file scope, and an open function body on request.
#pragma once
#include <gtest/gtest.h>

#include "frontend/il/alloc.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/il_state.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/state.h"
#include "frontend/types/target.h"

class FrontEnd : public ::testing::Test {
 protected:
  FrontEnd() { start(); }
  ~FrontEnd() override { fe::reset_run_state(); }

  // Also in the middle of a test, to see a fresh run.
  void start() {
    using namespace fe;
    reset_run_state();
    derive_target_configuration();
    il.header.primary_scope = alloc_scope(sck_file, 0, nullptr);
    push(sck_file, il.header.primary_scope);
    scopes.namespace_scope_index = 0;
  }

  void push(fe::scope_kind kind, fe::il_scope* scope) {
    using namespace fe;
    scopes.stack.push_back({});
    ++scopes.scope_depth;
    scopes.top().number = scopes.scope_depth;
    scopes.top().kind = kind;
    scopes.top().il_scope = scope;
    scopes.top().il_region = il.curr_il_region;
    if (scope) scope->scope_stack_index = scopes.scope_depth;
    scopes.decl_scope_index = scopes.scope_depth;
  }

  // Opens the body of a function `void name(void)`.
  fe::il_routine* open_function(const char* name) {
    using namespace fe;
    il_routine* routine = alloc_routine();
    routine->name = name;
    routine->type = make_routine_type(void_type());
    il_scope* body = new_il_scope_in_region(true, sck_function, routine);
    routine->body_region = il.curr_il_region;
    push(sck_function, body);
    scopes.function_scope_index = scopes.scope_depth;
    scopes.curr_function_il_scope = body;
    return routine;
  }

  void close_function() {
    using namespace fe;
    scopes.stack.pop_back();
    scopes.decl_scope_index = --scopes.scope_depth;
    scopes.function_scope_index = -1;
    scopes.curr_function_il_scope = nullptr;
    set_curr_il_region(il.file_scope_region_number);
  }
};
