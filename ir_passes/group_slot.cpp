// The slot lies in front of the kernels' own variables:
//
//     __zor_get_local_mem_addr(n)    the group's memory + __zor_own_local_memory() + n
//     the library's slot             n is __zor_group_slot()
#include "ir_passes/group_slot.h"

#include <llvm/IR/Constants.h>
#include <llvm/IR/Module.h>

#include "ir_passes/library_link.h"

using namespace llvm;

namespace {

constexpr uint32_t kSize = 128;  // variables of every alignment stay aligned behind it

}  // namespace

void placeGroupSlot(Module& program) {
  const bool isUsed = program.getFunction("__zor_group_slot");
  if (program.getFunction("__zor_own_local_memory"))
    defineConstantFunction("__zor_own_local_memory", isUsed ? kSize : 0, program);
  if (!isUsed) return;
  defineConstantFunction("__zor_group_slot", -kSize, program);
  for (GlobalVariable& record : program.globals()) {
    if (!record.getName().startswith("__OpenCL_") || !record.getName().endswith("_metadata")) continue;
    auto* fields = record.hasInitializer() ? dyn_cast<ConstantStruct>(record.getInitializer()) : nullptr;
    auto* size = fields ? dyn_cast_or_null<ConstantInt>(fields->getAggregateElement(1)) : nullptr;
    if (!size) continue;
    SmallVector<Constant*, 6> changed;
    for (const Use& field : fields->operands()) changed.push_back(cast<Constant>(field));
    changed[1] = ConstantInt::get(size->getType(), size->getZExtValue() + kSize);
    record.setInitializer(ConstantStruct::get(fields->getType(), changed));
  }
}
