// The words and numbers that graphs as text consist of. A ";" begins a comment.
#pragma once

#include <ctype.h>
#include <stdlib.h>
#include <string.h>

#include <string>

namespace sc {

struct TextError {                     // thrown wherever a text can't be read on, caught where reading began
  std::string message;
};

class TextReader {
 protected:
  explicit TextReader(const std::string& text) : at_(text.c_str()) {}

  [[noreturn]] static void Fail(const std::string& message) { throw TextError{message}; }

  static bool IsWordCharacter(char c) { return isalnum((unsigned char)c) || c == '_'; }
  void SkipBlanks() {
    while (*at_ == ' ' || *at_ == '\t' || *at_ == '\r') ++at_;
    if (*at_ == ';') while (*at_ && *at_ != '\n') ++at_;
  }
  bool AtEnd() { return SkipBlanks(), !*at_ || *at_ == '\n'; }   // of the line
  bool Take(const char* token) {
    SkipBlanks();
    const size_t length = strlen(token);
    if (strncmp(at_, token, length)) return false;
    if (IsWordCharacter(token[length - 1]) && IsWordCharacter(at_[length])) return false;
    at_ += length;
    return true;
  }
  void Expect(const char* token) {
    if (!Take(token)) Fail(std::string("expected \"") + token + "\"");
  }
  std::string Word() {
    SkipBlanks();
    const char* start = at_;
    while (IsWordCharacter(*at_)) ++at_;
    if (at_ == start) Fail("expected a name");
    return std::string(start, at_);
  }
  long long Integer() {
    SkipBlanks();
    char* end;
    const long long value = *at_ == '-' ? strtoll(at_, &end, 0) : (long long)strtoull(at_, &end, 0);
    if (end == at_) Fail("expected a number");
    at_ = end;
    return value;
  }

  const char* at_;
};

}  // namespace sc
