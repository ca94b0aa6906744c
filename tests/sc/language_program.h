// Programs of the assembler language as tests write them: trees with short names.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "sc/isa_asm/language.h"
#include "sc/listing_reader.h"

namespace sctest {

using namespace sc;

using Node = tk4_node*;
using Nodes = std::vector<tk4_item>;

inline std::string Hex(const std::vector<uint32_t>& words) {
  std::string text;
  char word[10];
  for (uint32_t w : words) snprintf(word, sizeof word, "%08X ", w), text += word;
  return text.substr(0, text.size() - !text.empty());
}

// Short names for what tests write.
struct LanguageProgram {
  tk4_context context;
  tk4_language& tk;

  explicit LanguageProgram(uint32_t family = 4) : context(family), tk(context.language()) {}

  Node New(uint32_t kind, Nodes items) { return tk4_new_node(tk, kind, items); }
  Node Int(int32_t value) { return tk4_int(tk, value); }
  Node Ints(const std::vector<int32_t>& values) { return New(tk4::Integer, Nodes(values.begin(), values.end())); }
  Node Float(float value) { return tk4_float(tk, value); }
  Node Var(uint32_t slot) { return tk4_variable(tk, slot); }
  Node Set(uint32_t slot, Node value) { return New(tk4::Assign, {Var(slot), value}); }
  Node Call(const char* function, Nodes arguments = {}) {
    arguments.insert(arguments.begin(), tk4_function_named(tk, function));
    return New(tk4::Call, arguments);
  }
  // An instruction as listings have it.
  Node Line(const char* line) { return sctest::ListingReader(tk).Instruction(line, 1); }
  Node Code(Node body, uint32_t variables = 0) { return tk4_new_function(tk, tk4_code_clause, variables, body); }

  // What goes wrong, or nothing.
  std::string error;
  template <class Run>
  bool Try(Run run) {
    testing::internal::CaptureStderr();
    const bool done = run();
    error = testing::internal::GetCapturedStderr();
    EXPECT_EQ(0u, tk.depth);
    return done;
  }
  const tk4_finished_shader* Make(Node body) {
    Node shader = nullptr;
    Try([&] { return (shader = tk4_make_shader(context, Code(body, 1))) != nullptr; });
    return tk4_code_of(shader);
  }
  std::string Words(Node body) {
    const tk4_finished_shader* shader = Make(body);
    return shader ? Hex(shader->code) : error;
  }

  // What the expression gives, as programs print it, or what goes wrong.
  std::string Value(Node expression) {
    Node value = nullptr;
    std::string text;
    if (!Try([&] { return tk4_run(context, New(tk4::Return, {expression}), &value); })) return error;
    if (!value) return "nothing";
    tk4_print_value(tk, value, text);
    return text.substr(0, text.find_last_not_of(' ') + 1);
  }
  // Of a function's last variable, when the statements have run; 0 to 7 are theirs.
  std::string Result(uint32_t slot, Nodes statements) {
    statements.push_back(New(tk4::Return, {Var(slot)}));
    return Value(New(tk4::Call, {tk4_new_function(tk, tk4_no_clause, 8, New(tk4::Block, statements))}));
  }
};

}  // namespace sctest
