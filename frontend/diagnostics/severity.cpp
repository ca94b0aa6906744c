#include "frontend/diagnostics/severity.h"

#include <cstring>

#include "frontend/diagnostics/report.h"

namespace fe {

// First version: only tells which messages there are.
bool set_diagnostic_severity(int number, int, bool) { return number < 1 || number > 2362; }

bool set_diagnostic_severity_by_tag(const char* tag, int, bool) {
#define TAG true
#define NO_TAG false
#define FE_MESSAGE(number, name, is_tag, text) if (is_tag && strcmp(tag, #name) == 0) return false;
#include "frontend/diagnostics/messages.def"
#undef FE_MESSAGE
  return true;
}

} // namespace fe
