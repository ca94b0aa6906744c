// Packs instructions into machine words and appends them to a stream.
//
// An instruction starts with its row of hw_insts.def and gets its fields by name; the emitter knows its number, in the
// format that it is written in, and where the fields lie on this chip:
//
//     emitter->Emit(emitter->Begin(hw::buffer_load_dword)
//                       .Put(fld::MUBUF_offen, 1).Put(fld::MUBUF_vdata, 1).Put(fld::MUBUF_srsrc, 2));
//     emitter->EncodeSOP2(hw::s_add_u32, 5, 4, 3);                 the short scalar and vector formats at once
//     emitter->Emit(emitter->Begin(hw::v_add_f32, HwFormat::VOP3)…)      an instruction in its long form
//
// An instruction that the chip lacks ends the compile. Fields take the low bits of what they are given: whoever
// knows what a value means checks that it fits.
#pragma once

#include "sc/core/compiler.h"
#include "sc/target/hw_tables.h"

namespace sc {

class SCInstScalarOppMisc;
class SCInstVectorAluDPP;

// Hears of emitted instructions: hazards between registers are counted in them.
class SCEmitListener {
 public:
  virtual void AdvanceHazardHistory(uint32_t instructions) = 0;

 protected:
  ~SCEmitListener() = default;
};

class HwCode {
 public:
  HwCode& Put(fld::Field field, uint32_t value) {
    words_ |= HwPut(family_, field, value);
    return *this;
  }
  uint64_t words() const { return words_; }

 private:
  friend class SCEmitter;
  HwCode(uint32_t family, hw::Inst inst, HwFormat format)
      : words_(HwMatch(family, format)), family_(family), inst_(inst), format_(format) {}

  uint64_t words_;
  uint32_t family_;
  hw::Inst inst_;
  HwFormat format_;
};

class SCEmitter {
 public:
  explicit SCEmitter(Compiler* owner, SCEmitListener* hazards = nullptr) : compiler(owner), listener(hazards) {}

  Compiler* compiler;
  SCEmitListener* listener;

  // ---- The stream
  Vector<uint32_t>* words = nullptr;
  uint32_t startIndex = 0, endIndex = 0;   // of the last instruction: its first word, and behind its last
  void SetWords(Vector<uint32_t>* stream) {
    words = stream;
    startIndex = endIndex = stream->size();
  }
  // When set, words go there instead, and the listener isn't told.
  uint32_t* rawOutput = nullptr;
  // Whether the stage's counters see what is emitted.
  bool counting = true;

  // A word that follows the next instruction: a literal, or what more there is to say of its operands.
  void SetLiteral(uint32_t value) { literal_ = value, literalPending_ = true; }
  void ClearLiteral() { literalPending_ = false; }
  bool IsLiteralPending() const { return literalPending_; }
  uint32_t literal() const { return literal_; }

  // ---- Instructions
  HwCode Begin(hw::Inst inst) const { return Begin(inst, kHwInsts[inst].format); }
  HwCode Begin(hw::Inst inst, HwFormat format) const;   // VOP3 for the long form; VOP2 for the short one, if it has one
  void Emit(const HwCode& code);
  // Takes a word that is to be replaced out of the counters.
  void Uncount(uint32_t word) const;

  void EncodeSOP1(hw::Inst inst, uint32_t sdst, uint32_t ssrc0) {
    Emit(Begin(inst).Put(fld::SOP1_sdst, sdst).Put(fld::SOP1_ssrc0, ssrc0));
  }
  void EncodeSOP2(hw::Inst inst, uint32_t sdst, uint32_t ssrc0, uint32_t ssrc1) {
    Emit(Begin(inst).Put(fld::SOP2_sdst, sdst).Put(fld::SOP2_ssrc0, ssrc0).Put(fld::SOP2_ssrc1, ssrc1));
  }
  void EncodeSOPK(hw::Inst inst, uint32_t sdst, uint32_t simm16) {
    Emit(Begin(inst).Put(fld::SOPK_sdst, sdst).Put(fld::SOPK_simm16, simm16));
  }
  void EncodeSOPC(hw::Inst inst, uint32_t ssrc0, uint32_t ssrc1) {
    Emit(Begin(inst).Put(fld::SOPC_ssrc0, ssrc0).Put(fld::SOPC_ssrc1, ssrc1));
  }
  void EncodeSOPP(hw::Inst inst, uint32_t simm16) { Emit(Begin(inst).Put(fld::SOPP_simm16, simm16)); }
  void EncodeVOP1(hw::Inst inst, uint32_t vdst, uint32_t src0) {
    Emit(Begin(inst, HwFormat::VOP1).Put(fld::VOP1_vdst, vdst).Put(fld::VOP1_src0, src0));
  }
  void EncodeVOP2(hw::Inst inst, uint32_t vdst, uint32_t src0, uint32_t vsrc1) {
    Emit(Begin(inst, HwFormat::VOP2).Put(fld::VOP2_vdst, vdst).Put(fld::VOP2_src0, src0).Put(fld::VOP2_vsrc1, vsrc1));
  }
  void EncodeVOPC(hw::Inst inst, uint32_t src0, uint32_t vsrc1) {
    Emit(Begin(inst).Put(fld::VOPC_src0, src0).Put(fld::VOPC_vsrc1, vsrc1));
  }
  // Waits for so many more instructions than the next one.
  void EncodeNops(uint32_t count) { if (count) EncodeSOPP(hw::s_nop, count - 1); }

  // ---- Changes to what is there. A word past the end is made.
  static void SetExportDone(uint32_t* word) { *word |= HwPut(1, fld::EXP_done, 1); }
  // The branch in word `index` goes to word `target`.
  void PatchBranchOffset(uint32_t index, uint32_t target) {
    uint32_t& word = words->At(index);
    word = (word & 0xFFFF0000) | ((target - index - 1) & 0xFFFF);
  }

  // ---- Immediates
  uint32_t GetWaitcntImmediate(uint32_t vectorMemory, uint32_t exports, uint32_t scalarAndLds) const;  // -1: don't wait
  uint32_t GetSendMsgImmediate(const SCInstScalarOppMisc* message) const;
  static int32_t GetDPPControl(const SCInstVectorAluDPP* inst, uint32_t amount);   // -1: no such operation
  // Typed buffers: the hardware's code of a format, 0 when the opcode decides.
  static uint32_t GetBufferDataFormat(uint32_t format, uint32_t opcode);
  static uint32_t GetBufferNumFormat(uint32_t format) { return format == 0 || format > 6 ? 7 : format - 1; }

 private:
  uint32_t family() const { return compiler->family; }
  void Count(hw::Inst inst, HwFormat format, uint32_t word, int32_t times) const;

  bool literalPending_ = false;
  uint32_t literal_ = 0;
};

}  // namespace sc
