// The checker of the IL: sound programs pass, and each damage is found and named.
#include <functional>

#include "compiled.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constant.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/il_state.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/il/tree_walk.h"
#include "frontend/il/verify.h"

using namespace fe;

namespace {

// The cases look up s, g, p and f by name, so these names have to stay. The sum in f adds an int
// to a long, which puts a conversion over x.
const char* const kProgram =
    "struct S { int a; struct S *next; } s = {1, &s};\n"
    "int g[2], *p = g;\n"
    "long f(int x, long y) { int i = x; again: if (i++ < 3) goto again; return x + y; }\n";

// What the damage is done to.
struct program {
  // Read from the global il, so a program can be made only while a compilation has its IL ready.
  il_scope* file = il.header.primary_scope;
  il_variable* s = find(file->variables, "s");
  il_variable* g = find(file->variables, "g");
  il_variable* p = find(file->variables, "p");
  il_routine* f = find(file->routines, "f");
  il_scope* body = function_scope_of_routine(f);
  il_expr_node* sum = nullptr;         // x + y

  // Keeps the addition in the body of f; with several, the last one visited would stay. The kind
  // is tested before node is looked into, as entry may be something else.
  program() {
    il_walk_control control;
    control.post_callback = [&](void* entry, il_entry_kind kind) {
      auto* node = static_cast<il_expr_node*>(entry);
      if (kind == iek_expr_node && node->kind == enk_operation && node->op == eok_add) sum = node;
    };
    walk_routine_scope_il(f->body_region, control);
  }
  // The name has to be in the list, as the loop has no other end.
  template <class Entity> static Entity* find(const il_list<Entity>& list, const std::string& name) {
    Entity* entity = list;
    while (entity->name != name) entity = entity->next;
    return entity;
  }
};

// Compiles kProgram anew on each call, so that no damage reaches the next case. The back end gets
// the damage through run.client and leaves the fault in the same request, which lives here until
// compile returns.
std::string fault_after(il_form form, const std::function<void(program&)>& damage) {
  struct request { il_form form; const std::function<void(program&)>& damage; std::string fault; };
  request client{form, damage, ""};
  run_request run;
  run.client = &client;
  run.back_end = [](void* client) {
    auto& r = *static_cast<request*>(client);
    program p;
    r.damage(p);
    r.fault = find_il_fault(r.form).what;
  };
  Outcome outcome = compile(kProgram, {"--opencl=0"}, run);
  EXPECT_EQ(outcome.code, 0) << outcome.text;
  return client.fault;
}

} // namespace

TEST(Verify, FindsWhatIsWrong) {
  // An empty fault stands for a sound program. A reference type is tried in both forms: it is a
  // fault in the lowered one and none in the parsed one.
  struct { const char* fault; std::function<void(program&)> damage; il_form form = il_form::parsed; } cases[] = {
      {"", [](program&) {}, il_form::lowered},
      {"from int, long",
       [](program& p) {                // without the conversion of x
         // The operands are a list, the cast of x and then y. x takes the place of its cast and
         // gets y as its next.
         il_expr_node* cast = p.sum->operands;
         cast->operands->next = cast->next;
         p.sum->operands = cast->operands;
       }},
      {"lasts, but points to a expr-node in a function's body",
       [](program& p) { p.p->initializer->expr = p.sum; }},
      {"should have been lowered", [](program& p) { p.p->type = reference_type(p.p->type); }, il_form::lowered},
      {"", [](program& p) { p.p->type = reference_type(p.p->type); }},
      {"names a variable that is in no list", [](program& p) { p.file->variables.remove(p.g); }},
      {"with a wrong end", [](program& p) { p.file->variables.last = p.s; }},
      {"that is in a list already", [](program& p) { p.p->next = p.s; }},
      {sizeof(void*) == 8 ? "of which fields.def doesn't know" : "",      // 32 bits don't tell a pointer from a number
       [](program& p) { p.s->type->size = reinterpret_cast<uintptr_t>(p.f); }},
      {"has other parameters than its type", [](program& p) { p.body->parameters.remove(p.body->parameters); }},
      {"has the wrong expression or label", [](program& p) { p.body->labels->is_defined = false; }},
  };
  for (auto& c : cases) {
    std::string fault = fault_after(c.form, c.damage);
    // find would match an empty string in any text, so a sound program is checked with empty().
    EXPECT_TRUE(*c.fault ? fault.find(c.fault) != std::string::npos : fault.empty()) << c.fault << "\n" << fault;
  }
}
