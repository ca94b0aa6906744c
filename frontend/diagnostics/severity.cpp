/*
 * Sets a message's current severity, and on request its default too, in the diagnostic state,
 * where a tag is first looked up in the message table and then handled as its number.
 */
#include "frontend/diagnostics/severity.h"

#include <cstring>

#include "frontend/diagnostics/diag_state.h"

namespace fe {

// Programs name numbers up to this one, also where no message has them.
constexpr int kLastOldNumber = 2362;

bool set_diagnostic_severity(int number, int request, bool also_default) {
  if (number < 1 || number >= msg_end) return true;
  // A number without a text counts as unknown only above 2362: 2363 would give true here, while
  // 2362 goes on and has its severity stored.
  if (number > kLastOldNumber && !*message_text(message_id(number))) return true;
  diag_state::message_control& message = diag.messages[number];
  if (request == 0) {
    message.current_severity = message.default_severity;
  } else if (request == 1) {
    message.once = true;
  } else {
    message.current_severity = uint8_t(request);
    // With the default changed as well, a later request 0 comes back to this severity and not to
    // the one the message started with.
    if (also_default) message.default_severity = uint8_t(request);
  }
  return false;
}

bool set_diagnostic_severity_by_tag(const char* tag, int request, bool also_default) {
  static constexpr struct { const char* tag; int number; } kTags[] = {
#define TAG(name) #name
#define NO_TAG(name) nullptr
#define FE_MESSAGE(number, name, tag, text) {tag(name), number},
#include "frontend/diagnostics/messages.def"
#undef FE_MESSAGE
#undef NO_TAG
#undef TAG
  };
  for (const auto& row : kTags)
    if (row.tag && strcmp(tag, row.tag) == 0) return set_diagnostic_severity(row.number, request, also_default);
  return true;
}

} // namespace fe
