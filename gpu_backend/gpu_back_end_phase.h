// The back end of the two GPU architectures: a program's IL text in, device code into the binary.
//
//     IL text ─▶ ILProgram ─▶ per kernel: metadata record, IL text ─▶ IL tokens ─▶ macros expanded
//                                         ─▶ shader compiler ─▶ ISA image and its options
//
//     il_program.h                     the program's text, taken apart: il_parser.cpp, il_metadata.cpp, il_link.cpp
//     sc_driver.h                      what is asked of the shader compiler
//     sc_generations.cpp               … for each generation of chips: limits, options and records
//     sc_options.h                     … because of build options
//     legacy_isa.h, sc_image.h         machine code in older binaries
//     debug_sections.h                 DWARF
//
// One phase object serves one call. Its messages are in `log`.
#pragma once

#include <string>
#include <string_view>

#include "common/phase.h"
#include "gpu_backend/sc_driver.h"

class ILProgram;
struct KernelMetadata;

// What a binary tells of its kernels. The next program may have others, and less to say of them.
void dropKernels(CompilerHandle* compiler, BinaryHandle* binary);

class GpuBackEndPhase final : public BackEndPhase {
 public:
  using BackEndPhase::BackEndPhase;

  // These return 0 on success, 1 on failure. What a failed one has stored stays in the binary.
  int assemble(std::string_view programText) override;
  int compileKernel(const std::string& ilText);  // IL text that came as input

  // False: the log says why.
  bool ilTextToBinary(const std::string& text, IlTokens& il);
  bool ilBinaryToText(const IlTokens& il, std::string& text);

  std::string disassembleIsa(const void* isa, size_t size);  // empty: no image of this chip's

 private:
  bool storeProgram(ILProgram& program);
  void dumpIl(const std::string& ilText, const std::string& kernel);
  bool assembleKernel(IlTokens& il, const std::string& kernel, ScDriver& driver);
  bool compileIlBinary(const IlTokens& il, const std::string& kernel, ScDriver& driver);
  bool storeMetadata(const KernelMetadata& metadata, const std::string& kernel);
  bool storeSymbol(VtcSymbolKind kind, const std::string& kernel, std::string_view data);
  void dump(DumpFlag flag, const std::string& suffix, std::string_view content);
  bool fail(const std::string& message) {
    log += message;
    return false;
  }
};
