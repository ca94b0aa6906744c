// What the shader compiler's listings share: printing to the client, and floats as text.
#pragma once
#include "sc/interface/records.h"

namespace sc {

// Prints through the client's print record, whose first word is its callback; gives the callback's result,
// or 0 without a record. `tag` is the callback's prefix text.
uint32_t ClientPrintf(void* printHandle, const SCPrintCallback* printRecord, const char* tag, const char* format, ...)
    __attribute__((format(printf, 4, 5)));

// For many texts: print("%d registers\n", 5).
struct ClientPrinter {
  void* handle;
  SCPrintCallback callback;

  template <class... Arguments>
  uint32_t operator()(const char* format, Arguments... arguments) const {
    return ClientPrintf(handle, &callback, "", format, arguments...);
  }
};

// Writes a float with so many significant digits (at most 40) to `out`, which it returns. 1 is "1.0", and
// very large and small numbers have an exponent: "1.000000000e10". 128 characters are enough.
char* FloatToText(float value, int digits, char* out);

}  // namespace sc
