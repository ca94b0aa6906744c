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
    symbols.file_scope_number = alloc_scope_number();
    il.header.primary_scope = alloc_scope(sck_file, symbols.file_scope_number, nullptr);
    push_file_scope();
  }

  // Opens the body of a function `void name(void)`.
  fe::il_routine* open_function(const char* name) {
    using namespace fe;
    il_routine* routine = alloc_routine();
    routine->name = name;
    routine->type = make_routine_type(void_type());
    scope_opening opening{sck_function};
    opening.routine = routine;
    push_scope(opening);
    return routine;
  }

  void close_function() { fe::pop_scope(); }
};
