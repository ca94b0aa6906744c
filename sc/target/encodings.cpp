// Small values as instructions hold them: constants, offsets, fields of hardware registers; and the
// instructions that the target writes itself.
#include "sc/core/cfg.h"
#include "sc/core/inst_classes.h"
#include "sc/core/switch_list.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// Codes of source operands that stand for constants: 128 to 192 are 0 to 64, 193 to 208 are -1 to -16, then come
// the floats 0.5, -0.5, 1, -1, 2, -2, 4, -4 and, on later chips, 1 / 2 pi.
constexpr uint32_t kNoCode = 255;

uint32_t IntegerCode(int64_t value) {
  return value >= 0 && value <= 64 ? 128 + value : value < 0 && value >= -16 ? 192 - value : kNoCode;
}

// Matches bit patterns, not values, so each caller passes a table of its own width with 1 / 2 pi
// last. Where hasInverse2Pi is false the loop stops before that ninth entry. Index 2, the float 1,
// gives 242. Negative zero is in no table and gets kNoCode.
template <class Bits>
uint32_t FloatCode(Bits bits, const Bits (&floats)[9], bool hasInverse2Pi) {
  for (uint32_t i = 0; i < (hasInverse2Pi ? 9 : 8); ++i)
    if (floats[i] == bits) return 240 + i;
  return kNoCode;
}

}  // namespace

// Expects the value in the low half with the upper half zero. 0xFFFF is read as -1 and gives 193,
// while the sign-extended 0xFFFFFFFF is refused.
uint32_t SCTargetInfo::InlineConstantCode16(uint32_t bits) const {
  static constexpr uint16_t kFloats[9] = {0x3800, 0xB800, 0x3C00, 0xBC00, 0x4000, 0xC000, 0x4400, 0xC400, 0x3118};
  if (Lacks16BitSupport() || bits > 0xFFFF) return kNoCode;
  // Integers are tried first, which also settles 0.0: its bits are those of integer 0, code 128.
  // The same order holds for the wider forms below.
  uint32_t code = IntegerCode(int16_t(bits));
  return code != kNoCode ? code : FloatCode(uint16_t(bits), kFloats, true);
}

// Takes the family alone, so that it also serves callers without an SCTargetInfo. As an example,
// 0x3F800000 is far too large for an integer code but is entry 2 of the floats, so the result is
// 242.
uint32_t HwConstantCode(uint32_t family, uint32_t bits) {
  static constexpr uint32_t kFloats[9] = {0x3F000000, 0xBF000000, 0x3F800000, 0xBF800000, 0x40000000,
                                          0xC0000000, 0x40800000, 0xC0800000, 0x3E22F983};
  uint32_t code = IntegerCode(int32_t(bits));
  return code != kNoCode ? code : FloatCode(bits, kFloats, SCTargetConstants(family).HasInverse2Pi());
}
uint32_t SCTargetInfo::InlineConstantCode32(uint32_t bits) const { return HwConstantCode(family(), bits); }

uint32_t SCTargetInfo::InlineConstantCode64(uint32_t low, uint32_t high) const {
  static constexpr uint64_t kFloats[9] = {0x3FE0000000000000, 0xBFE0000000000000, 0x3FF0000000000000,
                                          0xBFF0000000000000, 0x4000000000000000, 0xC000000000000000,
                                          0x4010000000000000, 0xC010000000000000, 0x3FC45F306DC9C882};
  // The cast has to come before the shift, because shifting a 32-bit value by 32 is undefined.
  // Both halves count: low 0xFFFFFFFF with high 0 is 4294967295, not -1, and has no code.
  uint64_t bits = uint64_t(high) << 32 | low;
  uint32_t code = IntegerCode(int64_t(bits));
  return code != kNoCode ? code : FloatCode(bits, kFloats, HasInverse2Pi());
}

// Finds the one 32-bit word from which a 64-bit operand of this type can be rebuilt; 0 means there
// is none. The value 0 gives 0 too, but it has an inline code of its own.
uint32_t SCTargetInfo::GetLiteral32Of64(uint32_t type, uint32_t low, uint32_t high) {
  switch (type) {
    // A float keeps its high word, so its low word must be zero: 1.5 is 0x3FF80000 and 0, and
    // gives 0x3FF80000.
    case SCTypeFloat: return low == 0 ? high : 0;
    case SCTypeUnsigned: return high == 0 ? low : 0;
    // The high word must repeat the sign of the low one. For -100 the words are 0xFFFFFF9C and
    // 0xFFFFFFFF, which fit; with a high word of 0 they would not.
    case SCTypeSigned: return high == uint32_t(int32_t(low) >> 31) ? low : 0;
  }
  return 0;
}

// Outside the Fennic generation the answer hangs on the generation alone, and neither opcode nor
// flag is looked at. Within it, the ST64 pairs are refused whatever the flag says.
bool SCTargetInfo::AllowsDsOffsetFold(uint32_t opcode, bool flag) const {
  if (!IsFennicGeneration()) return !IsEskelGeneration();
  switch (opcode) {
    case op::DS_READ2ST64_B32: case op::DS_READ2ST64_B64: case op::DS_WRITE2ST64_B32: case op::DS_WRITE2ST64_B64:
    case op::DS_WRXCHG2ST64_RTN_B32: case op::DS_WRXCHG2ST64_RTN_B64: return false;
  }
  return !flag;
}

// ---- Fields of hardware registers

bool SCTargetInfo::EmitFloatModeChange(SCInst* before, FloatMode now, FloatMode old, bool skipEqual, bool half) const {
  // Each new instruction goes directly before the same one, so they end up in the order of the
  // calls.
  auto insert = [&](uint32_t opcode) {
    SCInst* inst = SCInst::Create(compiler_, opcode);
    inst->origin = before->origin;
    before->block->InsertBefore(before, inst);
    return inst;
  };
  // Writes one field of the mode register. Where the form with an immediate is missing, the value
  // first goes through a new scalar register, and that move must be inserted before the write that
  // reads it.
  auto writeMode = [&](uint32_t size, uint32_t offset, uint32_t value) {
    SCInst* constant = nullptr;
    if (!IsOpcodeAvailable(op::S_SETREG_IMM32_B32)) {
      constant = insert(op::S_MOV_B32);
      constant->SetDstReg(0, kind::ScalarTemp, compiler_->NewRegister(kind::ScalarTemp));
      constant->SetSrcImm(0, value);
    }
    SCInst* write = insert(constant ? op::S_SETREG_B32 : op::S_SETREG_IMM32_B32);
    write->SetDstReg(0, kind::HwRegister, GetModeRegisterId());
    write->SetSrcImm(0, EncodeModeField(size, offset));
    if (constant) write->SetSrc(1, constant->GetDst(0)); else write->SetSrcImm(1, value);
  };

  constexpr uint32_t kModeBits = 0x3FF;
  bool wrote = !skipEqual || ((now.low ^ old.low) & kModeBits);
  // With half, the field is 8 bits wide, and bits 8 and 9 of the register keep what they had.
  if (wrote) writeMode(half ? 8 : 10, 0, now.low & kModeBits);

  constexpr uint32_t kOverflowBit = 1 << 13;   // 16-bit results that overflow are clamped
  if (Has16BitDataPath() && (!skipEqual || ((now.high ^ old.high) & kOverflowBit))) {
    // The two writes go to the same register, so a wait is put between them, but only if the first
    // was really made.
    if (wrote) insert(op::S_NOP)->SetSrcImm(0, 0);
    // The value is 1 or 0, not the mask 0x2000, since the encoded field already holds the position
    // of the bit.
    writeMode(GetExtraModeBitSize(), GetExtraModeBitOffset(), now.high & kOverflowBit ? 1 : 0);
    wrote = true;
  }
  return wrote;
}

// ---- Private memory: a buffer with a part for each wave

uint32_t SCTargetInfo::GetScratchLoadOpcode(uint32_t dataKind, bool isSigned) const {
  // The sign matters only for bytes and shorts, which are widened to a full register. Any other
  // kind is loaded as a dword, whatever isSigned says.
  switch (dataKind) {
    case 1: return isSigned ? op::BUFFER_LOAD_SBYTE : op::BUFFER_LOAD_UBYTE;
    case 2: return isSigned ? op::BUFFER_LOAD_SSHORT : op::BUFFER_LOAD_USHORT;
  }
  return op::BUFFER_LOAD_DWORD;
}

uint32_t SCTargetInfo::GetScratchStoreOpcode(uint32_t dataKind) const {
  return dataKind == 1 ? op::BUFFER_STORE_BYTE : dataKind == 2 ? op::BUFFER_STORE_SHORT : op::BUFFER_STORE_DWORD;
}

// An access whose address stands in source 0 gets the rest of what it needs.
void SCTargetInfo::SetupScratchAccess(SCInst* access, uint32_t resourceSrc) {
  // Source 0 must be set before the call, because offen depends on it, and the CFG must already
  // hold its scratch offset and resource.
  SCInstMemBuf* buffer = access->As<SCInstMemBuf>();
  buffer->addTid = 1;
  buffer->idxen = 0;
  const SCOperand* address = buffer->GetSrc(0);
  // Only a constant zero address can do without the offset operand; any other constant still
  // counts as an address.
  buffer->offen = !(address->IsImm() && address->imm == 0);
  buffer->SetSrc(1, compiler_->cfg->known.scratchOffset->GetDst(0));
  buffer->SetSrc(resourceSrc, compiler_->cfg->known.scratchResource->GetDst(0));
  if (compiler_->IsSwitchOn(Switch::RangeCheckVectorMemory)) buffer->rangeCheck = 1;
  if (compiler_->IsSwitchOn(Switch::ByteStoreWorkaround) &&
      (access->opcode == op::BUFFER_STORE_BYTE || access->opcode == op::BUFFER_STORE_SHORT))
    buffer->glc = 1;
}

}  // namespace sc
