#include "sc/target/target_info.h"

namespace sc {

bool SCTargetInfo::HasHardwareOpcode(uint32_t opcode, bool longForm) const {
  int32_t number = kHwInsts[SCOpcodeTable::Get(opcode).hwInst].Number(family());
  if (number < 0 || !longForm) return number >= 0;
  // Long-only numbers of the three-operand encoding. From 256 on lie those that have a short form, too.
  return family() >= 4 ? number >= 448 : number >= 512 || (number >= 320 && number < 384);
}

bool SCTargetInfo::IsSpecialFlagOpcode(uint32_t opcode) const {
  return SCOpcodeTable::Get(opcode).usesDenormMode ||
         (HasF16DenormControl() && (opcode == 619 || opcode == 622 || opcode == 648));
}

}  // namespace sc
