// The DWARF sections of a program, assembled from the directive lines of its debug blocks.
//
//     .section .debug_info
//     ;.info_begin:
//     .long   ;.Lcu_end-;.Lcu_begin      a difference of labels, known at the end
//     .ascii  "kernel.cl"
//
// One pass appends bytes and notes where label values belong; they are filled in at the end. Labels of code
// have the line numbers of the printed program, which the link gave to its functions.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

struct DBGBlock;
struct ILFunction;

class DebugSectionAssembler {
 public:
  // The order of the section kinds from VTC_SEC_DEBUG_INFO on; the last three have no kind.
  static constexpr unsigned kSectionCount = 14;

  // Also completes the functions' labels.
  DebugSectionAssembler(const std::vector<DBGBlock*>& blocks, const std::vector<ILFunction*>& functions);

  const std::string& section(unsigned index) const { return sections[index]; }

 private:
  struct Line;
  struct Site {
    unsigned section;
    size_t offset;
  };
  using References = std::map<std::string, std::vector<Site>, std::less<>>;

  bool assemble(const Line& line);  // false: the reading of directives ends
  void selectSection(std::string_view operand);
  void defineLabel(const Line& line);
  void defineGlobal(std::string_view operand);
  void appendValue(std::string_view operand, unsigned size);
  void appendNumber(uint64_t value, unsigned size);
  void appendText(std::string_view literal);
  void appendLeb128(int64_t value);
  void appendLeb128(uint64_t value);
  void resolve();
  void write(const std::vector<Site>& sites, uint32_t value);
  const uint32_t* findLabel(std::string_view label) const;
  std::string withValues(std::string_view expression) const;

  std::string& current() { return sections[currentSection]; }
  uint32_t position() { return current().size(); }

  std::string sections[kSectionCount];
  unsigned currentSection = 0;
  const std::vector<ILFunction*>& functions;
  std::unordered_map<std::string_view, size_t> functionIndex;  // by name
  ILFunction* function = nullptr;                              // of the last begin marker
  const ILFunction* body = nullptr;  // the code that it stands for: a kernel's wrapper is followed by it
  std::unordered_map<std::string, uint32_t> labels;
  References labelReferences, expressionReferences;
};
