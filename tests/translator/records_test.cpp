// The translator without the parser: programs whose records are made by hand.
#include "frontend/fixture.h"

#include "frontend/base/settings.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/operation.h"
#include "frontend/opencl/kernel_info.h"
#include "frontend/types/qualifiers.h"
#include "translator/module_generator.h"

using namespace fe;

// kernel void k(global int* p) { p[0] = 5; }
TEST_F(FrontEnd, AKernelWithOneStore) {
  for (uint32_t targetKind : {1, 4}) {
    start();
    opt.target_kind = targetKind;
    opt.cpu_target = targetKind == 4;
    il_type* pointer = make_pointer_type(make_qualified_type(integer_type(ik_int), address_space_qualifier(as_global)));
    il_routine* kernel = open_function("k");
    kernel->type = make_routine_type(void_type(), {pointer});
    kernel->is_kernel = kernel->is_defined = true;
    kernel->storage_class = sc_unspecified;
    il_scope* scope = function_scope_of_routine(kernel);
    il_variable* p = alloc_variable(sc_auto);
    p->name = "p";
    p->type = pointer;
    scope->parameters.append(p);
    il_expr_node* zero = make_integer_operand(0, ik_int);
    il_expr_node* address = make_variable_operand(p);
    address->next = zero;
    il_expr_node* element = make_lvalue_operation(eok_subscript, integer_type(ik_int), address);
    scope->statement = alloc_statement(stmk_block);
    scope->statement->body = make_assignment_statement(element, make_integer_operand(5, ik_int));
    close_function();
    il.header.primary_scope->routines.append(kernel);
    registerFunction(kernel);
    kernelInfoEndOfUnit(il.header.primary_scope);

    std::string text;
    tav2llvmGenerateModule({text});
    EXPECT_NE(text.find("define void @__OpenCL_k_kernel(i32 addrspace(1)* %p)"), std::string::npos) << text;
    EXPECT_NE(text.find("store i32 5, i32 addrspace(1)* %arrayidx, align 4"), std::string::npos) << text;
  }
}

// What the front end inserts to clear an object: __memzero(p, 24)
TEST_F(FrontEnd, ClearingMemoryIsNoCall) {
  il_type* pointer = make_pointer_type(void_type());
  il_routine* memzero = alloc_routine();
  memzero->name = "__memzero";
  memzero->type = make_routine_type(void_type(), {pointer, integer_type(ik_unsigned_int)});
  memzero->storage_class = sc_extern;
  memzero->is_compiler_generated = true;
  il_routine* function = open_function("f");
  function->type = make_routine_type(void_type(), {pointer});
  function->is_defined = true;
  function->storage_class = sc_unspecified;
  il_scope* scope = function_scope_of_routine(function);
  il_variable* p = alloc_variable(sc_auto);
  p->name = "p";
  p->type = pointer;
  scope->parameters.append(p);
  il_expr_node* callee = make_routine_lvalue_operand(memzero);
  callee->next = make_variable_operand(p);
  callee->next->next = make_integer_operand(24, ik_unsigned_int);
  scope->statement = alloc_statement(stmk_block);
  scope->statement->body = alloc_statement(stmk_expr);
  scope->statement->body->expr = make_operation(eok_call, void_type(), callee);
  close_function();
  il.header.primary_scope->routines.append(function);

  std::string text;
  tav2llvmGenerateModule({text});
  EXPECT_NE(text.find("call void @llvm.memset.p0i8.i32(i8* %tmp, i8 0, i32 24,"), std::string::npos) << text;
}
