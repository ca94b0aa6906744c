// Machine code written and listed: instructions a second, for programs of a thousand to a million instructions.
#include "sc/core/inst_classes.h"
#include "sc/emit/assembler.h"
#include "sc/isa_asm/tk4.h"
#include "shader_compiler.h"

using namespace sc;

namespace {

// Loads, arithmetic on what they bring, a store; a new block after every hundred instructions.
void fill(Compiler& compiler, uint32_t count) {
  // Both registers come from INPUT_REGISTER instructions that are not appended to a block, so they
  // add nothing to the count.
  SCCFG* cfg = compiler.cfg = new (compiler.compileArena()) SCCFG(&compiler);
  auto reg = [&](uint32_t k, int32_t number, uint32_t size) {
    return SCInst::Create(&compiler, op::INPUT_REGISTER)->SetDstRegSized(0, k, number, size);
  };
  SCOperand* address = reg(kind::Vgpr, 0, 4);
  SCOperand* buffer = reg(kind::Sgpr, 8, 16);
  SCOperand* last = address;
  SCBlock* block = cfg->NewBlock();
  for (uint32_t i = 0; i < count; ++i) {
    // The first block gets 99 instructions, places 0 to 98; from place 99 on, a new block starts
    // after every hundred.
    if (i % 100 == 99) {
      SCBlock* next = cfg->NewBlock();
      block->AddEdge(next);
      block = next;
    }
    // Place 0 of each eight loads and place 7 stores. Between them, multiples of 3 become
    // V_MAD_F32 and the rest V_ADD_F32: 1 and 2 add, 3 is a mad.
    uint32_t which = i % 8;
    SCInst* inst = SCInst::Create(&compiler, which == 0 ? op::BUFFER_LOAD_DWORD : which == 7 ? op::BUFFER_STORE_DWORD
                                             : i % 3 ? op::V_ADD_F32 : op::V_MAD_F32);
    // Results cycle through registers 1 to 60, which leaves register 0 to the address. A store
    // gets no destination, so `last` stays as it was after one.
    if (which != 7) inst->SetDstRegSized(0, kind::Vgpr, 1 + i % 60, 4);
    inst->SetSrc(0, which % 7 ? last : address);
    if (which % 7) inst->SetSrc(1, last);
    else inst->SetSrcImm(1, 0);
    if (which == 7) inst->SetSrc(2, last);
    // The buffer comes last: source 2 of a load, but source 3 of a store, whose source 2 is the
    // value to write.
    if (which % 7 == 0) inst->SetSrc(which ? 3 : 2, buffer);
    if (inst->opcode == op::V_MAD_F32) inst->SetSrc(2, last);
    if (inst->GetDst()) last = inst->GetDst();
    block->Append(inst);
  }
  block->Append(SCInst::Create(&compiler, op::S_ENDPGM));
}

}  // namespace

int main() {
  for (uint32_t count : {1000, 10000, 100000, 1000000}) {
    double emitted = 1e18, listed = 1e18;
    for (int i = 0; i < 3; ++i) {
      BusyCompiler compiler;
      fill(compiler, count);
      auto start = std::chrono::steady_clock::now();
      if (compiler.targetInfo->CreateAssembler()->Run()) return printf("machine code fails\n"), 1;
      emitted = std::min(emitted, since(start));
      start = std::chrono::steady_clock::now();
      tk4_disasm(tk4_context(4), {code.data(), uint32_t(code.size())}, "main", tk4_no_type, nullptr, tk4_linear_sweep);
      listed = std::min(listed, since(start));
    }
    // Instructions per nanosecond times 1e3 are millions a second: 1000 in 50,000 ns give 20.
    printf("machine code of %7u       %6.1f M instructions/s, listed %5.1f M/s\n", count, 1e3 * count / emitted,
           1e3 * count / listed);
  }
}
