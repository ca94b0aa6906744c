// The translator's way to the client's print callback.
#pragma once
#include <string_view>
#include "sc/interface/export_table.h"

namespace sc::il {

// Where a message points to: the line, and the token last scanned.
struct Place {
  int line;
  std::string_view near;
};

class Messages {
 public:
  explicit Messages(const xlt_client_callbacks& client) : client_(client) {}

  // One message, cut at twice the length of its format. The result of the client's callback, or -1.
  int xlt_print(const char* format, ...) __attribute__((format(printf, 2, 3)));

  // An error: a line that says where, and one that says what.
  void xlt_report(const Place& place, const char* format, ...) __attribute__((format(printf, 3, 4)));

 private:
  const xlt_client_callbacks& client_;
};

}  // namespace sc::il
