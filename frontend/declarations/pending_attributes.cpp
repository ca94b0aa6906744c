#include "frontend/declarations/pending_attributes.h"

#include "frontend/scopes/scope_stack.h"

namespace fe {

uint8_t visibility_of_name(const std::string& name) {
  return name == "hidden" ? 1 : name == "protected" ? 2 : name == "internal" ? 3 : name == "default" ? 4 : 0;
}

void set_default_visibility(uint8_t& visibility, bool in_class) {
  if (visibility) return;
  if (in_class && scopes.scope_depth >= 0 && scopes.top().kind == sck_class)
    visibility = scopes.top().default_visibility;
  else if (scopes.namespace_scope_index >= 0 && scopes.function_scope_index < 0 &&
           !attributes.ELF_visibility_stack.empty())
    visibility = attributes.ELF_visibility_stack.back() & ~attribute_state::kOfNamespace;
}

} // namespace fe
