#include "frontend/templates/explicit_specialization.h"

#include "frontend/declarations/declaration.h"
#include "frontend/diagnostics/report.h"

namespace fe {

void explicit_specialization(token_cache tokens) {
  not_supported("explicit specialisations");
}

void explicit_instantiation(token_kind, const source_position&) {
  not_supported("explicit instantiations");
  skip_declaration();
}

} // namespace fe
