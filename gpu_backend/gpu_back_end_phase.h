// The back end of the two GPU architectures: a program's IL text in, device code into the binary.
//
//     IL text ─▶ ILProgram ─▶ per kernel: metadata record, IL text ─▶ IL binary ─▶ macros expanded
//                                         ─▶ shader compiler ─▶ ISA image and its metadata
//
// One phase object serves one call. Its messages are in `log`.
#pragma once

#include <string>
#include <string_view>

#include "common/phase.h"

// Bytes from the compiler's allocation callback.
struct IlBlob {
  uint8_t* data;
  uint32_t size;
};

class GpuBackEndPhase : public BackEndPhase {
 public:
  using BackEndPhase::BackEndPhase;

  // These return 0 on success, 1 on failure.
  int assemble(std::string_view programText) override;
  virtual int compileKernel(const std::string& ilText, const std::string& kernel);
  virtual int compileIlBinaryKernel(const IlBlob& il, const std::string& kernel);

  // These return a null `data` on failure; else the bytes are the caller's. A NUL follows a text.
  virtual IlBlob ilTextToBinary(std::string_view text);
  virtual IlBlob ilBinaryToText(const void* il, uint32_t size);

  virtual std::string disassembleIsa(const void* isa, uint32_t size);
};
