// What LLVM has to know about the IL, for llvm-tblgen: the build makes tables of it.
include "llvm/Target/Target.td"

include "registers.td"
include "instructions.def"
include "processors.td"

def ZORILInstrInfo : InstrInfo { let guessInstructionProperties = false; }
def ZORIL : Target { let InstructionSet = ZORILInstrInfo; }
