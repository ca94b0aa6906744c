#include "frontend/names/namespace.h"

#include "frontend/declarations/declaration.h"

namespace fe {

void namespace_declaration() {
  not_supported("namespaces");
  skip_declaration();
}

void using_declaration() {
  not_supported("using-declarations");
  skip_declaration();
}

} // namespace fe
