// The target object itself, and the objects that passes get from it. They know the target, it doesn't know them.
#include "sc/emit/assembler.h"
#include "sc/opt/order/scheduler.h"
#include "sc/target/target_info.h"
#include "sc/transform/legalizer.h"

namespace sc {

SCTargetInfo::SCTargetInfo(Compiler* compiler)
    : SCTargetConstants(compiler->family), compiler_(compiler), signatures_(compiler->compileArena(), 64) {
  FillCompareTable();
  BuildSignatureMap();
}

SCTargetInfo* SCTargetInfo::Create(Compiler* compiler) {
  if (!chip::IsKnown(compiler->family)) compiler->FatalError(SCFatalChip);
  return new (compiler->compileArena()) SCTargetInfo(compiler);
}

SCScheduler* SCTargetInfo::CreateRegisterLimits() {
  return new (compiler_->compileArena()) SCScheduler(compiler_);
}

SCEmitter* SCTargetInfo::CreateEmitter(SCEmitListener* listener) {
  return new (compiler_->compileArena()) SCEmitter(compiler_, listener);
}

SCAssembler* SCTargetInfo::CreateAssembler() { return new (compiler_->compileArena()) SCAssembler(compiler_); }
SCLegalizer* SCTargetInfo::CreateLegalizer() { return new (compiler_->passArena()) SCLegalizer(compiler_); }

}  // namespace sc
