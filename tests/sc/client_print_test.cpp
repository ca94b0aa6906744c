/*
 * Checks how floats become text for a given number of digits, and that a print call reaches the
 * client's callback with its tag, format and arguments.
 */
#include "sc/il/client_print.h"
#include <gtest/gtest.h>
#include <cstdio>
#include <string>

using namespace sc;

TEST(ClientPrint, FloatToText) {
  // Zeros at the end are cut from plain numbers but stay in front of an exponent.
  const struct { float value; int digits; const char* text; } cases[] = {
      {1.0f, 10, "1.0"}, {0.5f, 10, "0.5"}, {100.0f, 10, "100.0"}, {-2.25f, 10, "-2.25"}, {0.0f, 10, "0.0"},
      {0.1f, 10, "0.1000000015"}, {0.00003f, 10, "0.00002999999924"}, {1e9f, 10, "1000000000"},
      {1e10f, 10, "1.000000000e10"}, {1.5e-10f, 10, "0.0000000001499999985"}, {1.5e-20f, 4, "1.500e-20"}, {3.0f, 1, "3"}};
  char out[128];
  for (const auto& c : cases) EXPECT_STREQ(FloatToText(c.value, c.digits, out), c.text);
}

TEST(ClientPrint, HandsEverythingToTheClient) {
  // Without a callback nothing is printed and the length is 0.
  EXPECT_EQ(ClientPrintf(nullptr, nullptr, "", "%d", 1), 0u);
  std::string printed;
  SCPrintCallback print = [](void* handle, const char* tag, const char* format, va_list arguments) -> uint32_t {
    char text[64];
    const int length = vsnprintf(text, sizeof text, format, arguments);
    *static_cast<std::string*>(handle) += std::string(tag) + text;
    return uint32_t(length);
  };
  EXPECT_EQ(ClientPrintf(&printed, &print, "T:", "%s %d", "line", 7), 6u);
  EXPECT_EQ(printed, "T:line 7");
}
