/*
 * Formats messages into buffers and hands them to the client's print callback as finished text; an
 * error goes out as two of them.
 */
#include "sc/il/messages.h"
#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace sc::il {

int Messages::xlt_print(const char* format, ...) {
  // A format of 10 characters leaves room for 20 and the terminator; vsnprintf cuts the rest.
  const uint32_t size = uint32_t(2 * strlen(format) + 1);
  char* text = client_.allocate ? static_cast<char*>(client_.allocate(client_.client, size)) : nullptr;
  if (!text) return -1;
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(text, size, format, arguments);
  va_end(arguments);
  // Goes through "%s", so that a percent sign in the text isn't read as a format.
  const int result = client_.print ? client_.print(client_.client, "%s", text) : -1;
  if (client_.free) client_.free(client_.client, text);
  return result;
}

void Messages::xlt_report(const Place& place, const char* format, ...) {
  char near[128], message[256];                 // longer than what xlt_print keeps of them
  snprintf(near, sizeof near, "%.*s", int(place.near.size()), place.near.data());
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(message, sizeof message, format, arguments);
  va_end(arguments);
  xlt_print("Error: IL Text Translator(line=%d) near %s:  \n", place.line, near);
  xlt_print("\t%s                                                              \n", message);
}

}  // namespace sc::il
