// Accesses to tables become those to constant memory. Where pointers to them and to private memory meet, the run decides:
//
//     x = *p          →          if (p < kFirstTable) x = *p
//                                else x = *(constant int*)(p - kFirstTable)
#include "il_backend/passes/tables.h"

#include <llvm/Analysis/ValueTracking.h>
#include <llvm/CodeGen/MachineModuleInfo.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/InstIterator.h>
#include <llvm/IR/IntrinsicInst.h>
#include <llvm/IR/Module.h>
#include <llvm/Pass.h>
#include <llvm/Transforms/Utils/BasicBlockUtils.h>

#include "il_backend/module_info.h"
#include "il_backend/passes/passes.h"
#include "il_backend/target/zoril.h"

using namespace llvm;

// ---- Where pointers come from

static bool isPrivatePointer(const Value* value) {
  const auto* type = dyn_cast<PointerType>(value->getType());
  return type && type->getAddressSpace() == ZORIL::Private;
}

// Whether an instruction reads or writes where this operand points to.
static bool isAccess(const Use& use) {
  if (isa<StoreInst>(use.getUser())) return use.getOperandNo() == StoreInst::getPointerOperandIndex();
  const auto* call = dyn_cast<MemIntrinsic>(use.getUser());
  return isa<LoadInst>(use.getUser()) || (call && call->isArgOperand(&use));
}
static bool isWrite(const Use& use) {
  if (const auto* load = dyn_cast<LoadInst>(use.getUser())) return load->isVolatile();  // others write
  return !isa<MemTransferInst>(use.getUser()) || use.getOperandNo() == 0;
}

bool llvm::holdsTableAddress(const Constant* constant) {
  if (isa<GlobalVariable>(constant)) return isPrivatePointer(constant);
  return !isa<GlobalValue>(constant) && any_of(constant->operands(), [](const Value* part) {
    return isa<Constant>(part) && holdsTableAddress(cast<Constant>(part));
  });
}

PointerOrigins::PointerOrigins(const Module& module, bool dataHoldAddresses)
    : areRelative(dataHoldAddresses), elsewhere(dataHoldAddresses * Table) {
  for (bool isNew = true; isNew;) {
    isNew = false;
    for (const Function& function : module)
      for (const Instruction& instruction : instructions(function)) isNew |= look(instruction);
  }
}

// True: it tells something new of other pointers.
bool PointerOrigins::look(const Instruction& instruction) {
  const auto* call = dyn_cast<CallBase>(&instruction);
  bool isNew = false;
  const auto note = [&](unsigned& known, unsigned more) {
    isNew |= std::exchange(known, known | more) != (known | more);
  };
  for (const Use& use : instruction.operands()) {
    const auto* constant = dyn_cast<Constant>(&use);
    if (!isPrivatePointer(use)) {
      if (constant && holdsTableAddress(constant)) note(elsewhere, Table);
      continue;
    }
    // What a vector of pointers holds isn't followed.
    const bool isFollowed =
        isa<GetElementPtrInst, BitCastInst, PHINode, SelectInst>(instruction) && isPrivatePointer(&instruction);
    if (isFollowed || isa<ICmpInst>(instruction) || instruction.isLifetimeStartOrEnd() ||
        (call && !call->isArgOperand(&use)))
      continue;
    const auto* callee = call ? dyn_cast<Function>(call->getCalledOperand()->stripPointerCasts()) : nullptr;
    const unsigned origins = of(use);
    if (isAccess(use)) {
      areRelative |= origins == Both;
      areTablesWritten |= origins & Table && isWrite(use);
    } else if (callee && !callee->isDeclaration() && call->getArgOperandNo(&use) < callee->arg_size()) {
      const unsigned number = call->getArgOperandNo(&use);
      const unsigned copy = call->isByValArgument(number) * Private;   // see by_value.cpp
      note(arguments[callee->getArg(number)], origins | copy);
    } else {
      note(elsewhere, origins);
      areTablesWritten |= call && origins & Table;
    }
  }
  return isNew;
}

unsigned PointerOrigins::of(const Value* pointer) const {
  SmallVector<const Value*, 4> objects;
  getUnderlyingObjects(pointer, objects, /*LI=*/nullptr, /*MaxLookup=*/0);
  unsigned origins = 0;
  for (const Value* object : objects) {
    if (isa<GlobalVariable>(object)) origins |= Table;
    else if (isa<AllocaInst>(object)) origins |= Private;
    else if (const auto* argument = dyn_cast<Argument>(object)) origins |= arguments.lookup(argument);
    else if (!isa<ConstantPointerNull, UndefValue>(object)) origins |= elsewhere;
  }
  return origins;
}

// ---- Accesses

namespace {

class ZORILTables final : public FunctionPass {
 public:
  static char ID;
  ZORILTables() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Find tables behind private pointers"; }
  void getAnalysisUsage(AnalysisUsage& usage) const override { usage.addRequired<MachineModuleInfoWrapperPass>(); }
  bool runOnFunction(Function&) override;

 private:
  void readData(Instruction& access, unsigned operand);
  void resolve(Instruction& access, ArrayRef<unsigned> operands);

  const PointerOrigins* origins;
  bool isRelative;
};
char ZORILTables::ID;

// A pointer to constant memory takes the place of one to private memory.
void ZORILTables::readData(Instruction& access, unsigned operand) {
  IRBuilder<> builder(&access);
  Value* const pointer = access.getOperand(operand);
  Type* const number = access.getModule()->getDataLayout().getIntPtrType(pointer->getType());
  Value* place = builder.CreatePtrToInt(pointer, number);
  if (isRelative) place = builder.CreateSub(place, ConstantInt::get(number, PointerOrigins::kFirstTable));
  Type* const type = pointer->getType()->getPointerElementType()->getPointerTo(ZORIL::Constant);
  access.setOperand(operand, builder.CreateIntToPtr(place, type));
  auto* call = dyn_cast<MemIntrinsic>(&access);
  if (!call) return;
  SmallVector<Type*, 3> types = {call->getRawDest()->getType()};
  if (auto* transfer = dyn_cast<MemTransferInst>(call)) types.push_back(transfer->getRawSource()->getType());
  types.push_back(call->getLength()->getType());
  call->setCalledFunction(Intrinsic::getDeclaration(access.getModule(), call->getIntrinsicID(), types));
}

void ZORILTables::resolve(Instruction& access, ArrayRef<unsigned> operands) {
  if (operands.empty()) return;
  const unsigned operand = operands.front();
  Value* const pointer = access.getOperand(operand);
  const unsigned found = origins->of(pointer);
  if (found == PointerOrigins::Both) {
    IRBuilder<> builder(&access);
    Type* const number = access.getModule()->getDataLayout().getIntPtrType(pointer->getType());
    Value* const isPrivate = builder.CreateICmpULT(builder.CreatePtrToInt(pointer, number),
                                                   ConstantInt::get(number, PointerOrigins::kFirstTable));
    Instruction *inPrivate, *inData;
    SplitBlockAndInsertIfThenElse(isPrivate, &access, &inPrivate, &inData);
    Instruction* const other = access.clone();
    other->insertBefore(inData);
    if (!access.getType()->isVoidTy()) {
      PHINode* const result = PHINode::Create(access.getType(), 2, "", &access);
      access.replaceAllUsesWith(result);
      result->addIncoming(&access, inPrivate->getParent());
      result->addIncoming(other, inData->getParent());
    }
    access.moveBefore(inPrivate);
    readData(*other, operand);
    resolve(*other, operands.drop_front());
  } else if (found == PointerOrigins::Table) {
    readData(access, operand);
  }
  resolve(access, operands.drop_front());
}

bool ZORILTables::runOnFunction(Function& function) {
  const auto& module = ZORILModuleInfo::of(getAnalysis<MachineModuleInfoWrapperPass>().getMMI());
  origins = module.pointerOrigins.get();
  isRelative = module.hasRelativeConstants;
  if (!origins) return false;
  SmallVector<std::pair<Instruction*, SmallVector<unsigned, 2>>, 16> accesses;
  for (Instruction& instruction : instructions(function)) {
    SmallVector<unsigned, 2> operands;
    for (const Use& use : instruction.operands())
      if (isPrivatePointer(use) && isAccess(use) && origins->of(use) & PointerOrigins::Table)
        operands.push_back(use.getOperandNo());
    if (!operands.empty()) accesses.push_back({&instruction, operands});
  }
  for (const auto& [access, operands] : accesses) resolve(*access, operands);
  return !accesses.empty();
}

}  // namespace

FunctionPass* llvm::createZORILTables() { return new ZORILTables; }
