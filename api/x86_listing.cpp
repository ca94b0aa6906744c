/*
 * Turns raw x86 machine code into text with LLVM's disassembler and instruction printer. It looks
 * up the target for this process's pointer size, builds the descriptions that LLVM needs, then
 * walks the bytes from front to back. Each step adds one line, for a decoded instruction or for a
 * single byte that couldn't be decoded. The x86 target must be registered before the call, or the
 * text is empty.
 */
#include "api/x86_listing.h"

#include <llvm/MC/MCAsmInfo.h>
#include <llvm/MC/MCContext.h>
#include <llvm/MC/MCDisassembler/MCDisassembler.h>
#include <llvm/MC/MCInst.h>
#include <llvm/MC/MCInstPrinter.h>
#include <llvm/MC/MCInstrInfo.h>
#include <llvm/MC/MCRegisterInfo.h>
#include <llvm/MC/MCSubtargetInfo.h>
#include <llvm/MC/MCTargetOptions.h>
#include <llvm/MC/TargetRegistry.h>
#include <llvm/Support/raw_ostream.h>

namespace {

constexpr const char* kTriple =  // that of this process
    sizeof(void*) == 8 ? "x86_64-pc-mingw32-zoropencl" : "i686-pc-mingw32-zoropencl";

}  // namespace

std::string listX86Code(std::string_view code) {
  std::string error;
  const llvm::Target* target =
      llvm::TargetRegistry::lookupTarget(kTriple, error);  // registered with the library
  if (!target) return {};
  const std::unique_ptr<llvm::MCRegisterInfo> registers(target->createMCRegInfo(kTriple));
  const std::unique_ptr<llvm::MCAsmInfo> syntax(target->createMCAsmInfo(*registers, kTriple, {}));
  const std::unique_ptr<llvm::MCInstrInfo> instructions(target->createMCInstrInfo());
  const std::unique_ptr<llvm::MCSubtargetInfo> subtarget(
      target->createMCSubtargetInfo(kTriple, "corei7-avx", ""));
  // The context, disassembler and printer refer to the objects above without owning them, so those
  // are declared first and destroyed last.
  llvm::MCContext context(llvm::Triple(kTriple), syntax.get(), registers.get(), subtarget.get());
  const std::unique_ptr<llvm::MCDisassembler> disassembler(target->createMCDisassembler(*subtarget, context));
  const std::unique_ptr<llvm::MCInstPrinter> printer(
      target->createMCInstPrinter(llvm::Triple(kTriple), 0, *syntax, *instructions, *registers));

  std::string text;
  llvm::raw_string_ostream stream(text);
  const llvm::ArrayRef<uint8_t> bytes(reinterpret_cast<const uint8_t*>(code.data()), code.size());
  // getInstruction sets size to the instruction's length, which leads to the next one.
  for (uint64_t at = 0, size; at < bytes.size(); at += size) {
    llvm::MCInst instruction;
    if (disassembler->getInstruction(instruction, size, bytes.slice(at), at, llvm::nulls()) ==
        llvm::MCDisassembler::Success) {
      printer->printInst(&instruction, at, "", *subtarget, stream);
    } else {
      // Replaces the size that the failed decoding left, so the next try starts one byte on. A
      // lone 0x06 that can't be decoded becomes ".byte 6"; without the cast it would print as a
      // character.
      size = 1;
      stream << "\t.byte\t" << unsigned(bytes[at]);
    }
    stream << '\n';
  }
  return text;
}
