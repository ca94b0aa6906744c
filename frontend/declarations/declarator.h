// Declarators: what follows the specifiers, `*const p`, `a[10]`, `(*f)(int)`.
//
// A declarator is read from the outside in, but its type is built from the inside out. So the scanner collects
// the derivations by their distance from the name and then wraps the specifiers' type in them, the farthest
// first:
//
//     int *(*p)[3]      p: pointer to, array of 3, pointer to | int
#pragma once
#include "frontend/declarations/decl_state.h"
#include "frontend/diagnostics/report.h"

namespace fe {

enum declarator_options : uint32_t {
  dlo_name = 0x1,                      // there may be a name
  dlo_abstract = 0x2,                  // it may be missing
  dlo_field = 0x10,
  dlo_closure = 0x20,                  // "(int x) mutable -> int", behind what the closure keeps
  dlo_parameter = 0x800,               // the outermost bound may have qualifiers and `static`
  dlo_nonconstant_bound = 0x4000,      // GNU C takes such a field's for 0
};

// Reads one declarator. Leaves the type in state.declared_type and the name in `name` (without a header: there
// is none). `params` gets the parameters when the declarator itself is a function's; null: no body can follow.
void declarator(uint32_t options, decl_parse_state& state, locator* name, declarator_params* params);
void refuse_qualified_name(locator& name);                // of a parameter or a condition: "int A::x"

void refuse_parameter_initializer();                     // at the current token, when there is one
bool check_restrict_allowed(const il_type* type, const source_position& position); // false: reported
bool token_begins_declarator(bool abstract = false);
param_id* find_param_id(const declarator_params& params, const symbol_header* header);
param_id* new_param_id();                                // all zero
void free_param_ids(declarator_params& params);

// A default argument that is read behind its declaration sees the parameters in front of its own while this lives:
//
//     void f(float *p, int size = sizeof *p)
class parameters_in_front {
 public:
  parameters_in_front(const il_type* function, const il_param_type& param);
  ~parameters_in_front();
  parameters_in_front(const parameters_in_front&) = delete;

 private:
  declarator_params params_{};
};

struct declarator_state {              // of a translation unit
  param_id* avail_param_ids = nullptr;
  struct access_check {
    const symbol* named;
    const il_type* object;
    source_position at;
    message_id refusal;
  };
  std::vector<access_check> waiting_access_checks;       // names/access.h
  struct {
    const symbol_header* name;
    const il_type* in_class;           // null: no member
    il_type* type;
  } declared_function{};               // while they are made
  bool names_instance = false;         // names/access.h
  bool looks_for_parameters = false;   // behind the declared name, into a "(" that may begin them or a value
  bool linkage_precedes = false;       // extern "C" int x; doesn't define x
  il_ms_attribute* ms_attributes_of_linkage = nullptr;   // [hidden] extern "C" int x;
};
extern thread_local declarator_state& declarators;

} // namespace fe
