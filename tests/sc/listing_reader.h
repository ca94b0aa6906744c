// Reads listings: each line becomes an instruction of the assembler language, with calls of `abs` and the like. So what
// the compiler writes and the toolkit prints can be written again, and must be the same.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "sc/isa_asm/program.h"
#include "sc/target/hw_tables.h"

namespace sctest {

class ListingReader {
 public:
  // `first`: words that the assembler writes before the first line.
  explicit ListingReader(sc::tk4_language& tk, uint32_t first = 0) : tk_(tk), first_(first) {}

  // Of the instruction that ends before a word of the code. Null: nobody could have meant this line.
  sc::tk4_node* Instruction(const std::string& line, uint32_t next) {
    next_ = next;
    at_ = line.c_str();
    failed_ = false;
    const std::string name = Word();
    std::vector<sc::tk4_item> operands;
    std::vector<sc::tk4_mod> modifiers;
    while (*at_ && !failed_) {
      operands.push_back(Sum());
      if (!Take(", ")) break;
    }
    // A flag alone was taken for an operand.
    names_.clear();
    if (operands.size() == 1 && !operands[0].node) operands.clear(), failed_ = false;
    while (*at_ && !failed_) modifiers.push_back(Modifier());
    return failed_ ? nullptr : sc::tk4_instruction(tk_, name.c_str(), operands, modifiers);
  }

 private:
  bool Take(const char* text) {
    if (strncmp(at_, text, strlen(text))) return false;
    at_ += strlen(text);
    return true;
  }
  std::string Word() {
    while (*at_ == ' ') ++at_;
    const char* begin = at_;
    while (isalnum(*at_) || *at_ == '_') ++at_;
    const std::string word(begin, at_);
    while (*at_ == ' ') ++at_;
    return word;
  }
  sc::tk4_node* Fail() { return failed_ = true, nullptr; }
  sc::tk4_node* Call(const char* function, std::vector<sc::tk4_item> arguments) {
    arguments.insert(arguments.begin(), sc::tk4_function_named(tk_, function));
    return sc::tk4_new_node(tk_, sc::tk4::Call, arguments);
  }

  // vmcnt(0) & lgkmcnt(0)
  sc::tk4_node* Sum() {
    sc::tk4_node* value = Operand();
    while (value && Take(" & ")) value = sc::tk4_new_node(tk_, sc::tk4::And, {value, Operand()});
    return value;
  }
  // Signs belong to an operand, not to the constant in it: those are named then. Only −1 to −16 are constants.
  sc::tk4_node* Operand(bool isModified = false) {
    const bool negative = *at_ == '-';
    if (isdigit(at_[negative])) {
      const char* begin = at_;
      sc::tk4_node* number = Number();
      if (isModified) return sc::tk4_named(tk_, std::string(begin, at_).c_str());
      const int32_t integer = number->items()[0].integer();
      if (!negative || number->kind != sc::tk4::Integer || (integer >= -16 && integer < 0)) return number;
      at_ = begin;
    }
    if (negative) return ++at_, sc::tk4_new_node(tk_, sc::tk4::Negate, {Operand(true)});
    if (Take("[")) {                                    // [trap0,trap1]
      std::vector<sc::tk4_item> parts;
      do parts.push_back(Operand()); while (Take(","));
      return Take("]") && !failed_ ? sc::tk4_new_node(tk_, sc::tk4::Concat, parts) : Fail();
    }
    const char* begin = at_;
    while (isalnum(*at_) || *at_ == '_') ++at_;
    const std::string name(begin, at_);
    if (Take("(")) {
      std::vector<sc::tk4_item> arguments;
      do arguments.push_back(Operand(name == "abs")); while (Take(", "));
      return Take(")") && !failed_ ? Call(name.c_str(), arguments) : Fail();
    }
    if (!name.compare(0, 6, "label_")) {                // 16 bits of the place are enough to find it
      const uint32_t to = strtoul(&name[6], nullptr, 16);
      return sc::tk4_int(tk_, int32_t(next_) + int16_t(to - next_) + first_);
    }
    if (Take("[")) {                                    // v[2:3]
      const uint32_t from = strtoul(at_, const_cast<char**>(&at_), 10);
      const uint32_t to = Take(":") ? strtoul(at_, const_cast<char**>(&at_), 10) : from;
      const auto file = name == "v" ? sc::tk4_reg::Vector : sc::tk4_reg::Scalar;
      return Take("]") ? sc::tk4_register(tk_, sc::tk4_reg(file, from), to - from + 1) : Fail();
    }
    sc::tk4_node* value = sc::tk4_named(tk_, name.c_str());
    if (!value) return at_ = begin, Fail();
    if (!Take(".")) return value;
    const char* channel = strchr("xyzw", *at_++);
    return sc::tk4_new_node(tk_, sc::tk4::SelectComponent, {value, sc::tk4_int(tk_, int32_t(channel - "xyzw"))});
  }
  sc::tk4_node* Number() {
    char *end, *endOfInteger;
    const float number = strtof(at_, &end);
    const int64_t integer = strtoll(at_, &endOfInteger, 0);
    const bool isFloat = end > endOfInteger;
    const bool isLiteral = !strncmp(at_, "0x", 2) && endOfInteger - at_ == 10;
    at_ = isFloat ? end : endOfInteger;
    if (isFloat) return sc::tk4_float(tk_, number);
    return sc::tk4_new_node(tk_, sc::tk4::Integer, {sc::tk4_item(uint32_t(integer), isLiteral)});
  }

  // dst_sel:WORD_1, op_sel:[1,0,0], format:[32,float]
  sc::tk4_mod Modifier() {
    names_.push_back(std::make_unique<std::string>(Word()));
    const char* name = names_.back()->c_str();
    if (!*name) return Fail(), sc::tk4_mod{""};
    if (!Take(":")) return {name};
    Take(" ");
    if (Take("[")) {
      std::vector<sc::tk4_item> list;
      do {
        const std::string item = Word();
        const sc::tk4_node* format = strcmp(name, "format") ? nullptr : sc::tk4_format_named(tk_, item.c_str());
        list.push_back(format ? format->items()[0].a : uint32_t(atoi(item.c_str())));
      } while (Take(","));
      Take("]");
      while (*at_ == ' ') ++at_;
      return {name, sc::tk4_new_node(tk_, sc::tk4::List, list)};
    }
    constexpr struct {
      const char* name;
      int32_t value;
    } kNamed[] = {{"BYTE_0", 0}, {"BYTE_1", 1}, {"BYTE_2", 2}, {"BYTE_3", 3}, {"WORD_0", 4}, {"WORD_1", 5},
                  {"UNUSED_SEXT", 1}, {"UNUSED_PRESERVE", 2}};
    for (const auto& named : kNamed)
      if (!strncmp(at_, named.name, strlen(named.name)))
        return Word(), sc::tk4_mod{name, sc::tk4_int(tk_, named.value)};
    const bool isSigned = !strcmp(name, "offset") && !strncmp(at_, "0x", 2);       // 21 bits
    sc::tk4_node* value = Number();
    uint32_t& number = (*value)[0].a;
    if (isSigned && number >> 20 == 1) number -= 1 << 21;
    while (*at_ == ' ') ++at_;
    return {name, value};
  }

  sc::tk4_language& tk_;
  const int32_t first_;
  uint32_t next_ = 0;
  const char* at_ = nullptr;
  bool failed_ = false;
  std::vector<std::unique_ptr<std::string>> names_;
};

// Lists code, writes it again from its lines, and tells what differs.
std::string ThereAndBack(uint32_t family, std::vector<uint32_t> code);

}  // namespace sctest
