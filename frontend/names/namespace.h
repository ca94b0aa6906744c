// Namespaces, and what brings their names into other scopes.
#pragma once

namespace fe {

void namespace_declaration();          // namespace N { ... }, namespace M = N;
void using_declaration();              // using N::f; using namespace N;
void linkage_declaration();          // extern "C" { ... }

} // namespace fe
