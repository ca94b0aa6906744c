#include "frontend/templates/template_declaration.h"

#include "frontend/declarations/declaration.h"

namespace fe {

void template_declaration() {
  not_supported("templates");
  skip_declaration();
}

} // namespace fe
