// What the front end says to a whole program.
//
//     check({{"int f(void) { return x; }", "1:20"}});      line and number of each message; w: a warning, r: a remark
#pragma once
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <regex>

#include "frontend/driver/run.h"

struct Outcome { int code; std::string text, messages; };

// `messages`: line and number of each, "2:20 3:111w".
inline Outcome compile(const std::string& source, std::vector<const char*> options = {}, fe::run_request request = {}) {
  std::string path = "/tmp/fe_decl_" + std::to_string(getpid()) + ".cl";
  std::ofstream(path) << source;
  options.insert(options.begin(), {"fe", "--display_error_number"});
  options.push_back(path.c_str());
  testing::internal::CaptureStderr();
  Outcome result;
  result.code = fe::fe_run_compilation_guarded(int(options.size()), options.data(), request);
  result.text = testing::internal::GetCapturedStderr();
  unlink(path.c_str());
  std::regex message("(?:line (\\d+): (warning|error|remark|catastrophic error)|Error|Warning) #(\\d+)");   // the last two: no place
  for (std::sregex_iterator m(result.text.begin(), result.text.end(), message), end; m != end; ++m)
    result.messages += (result.messages.empty() ? "" : " ") + (*m)[1].str() + ":" + (*m)[3].str() +
                       ((*m)[2] == "warning" ? "w" : (*m)[2] == "remark" ? "r" : "");
  if (result.text.find("Internal error") != std::string::npos) result.messages += "internal error";
  return result;
}

struct Case { const char *source, *messages; std::vector<const char*> options = {}; };

inline void check(const std::vector<Case>& cases) {
  for (const Case& c : cases) {
    Outcome outcome = compile(c.source, c.options);
    EXPECT_EQ(outcome.messages, c.messages) << c.source << "\n" << outcome.text;
  }
}
