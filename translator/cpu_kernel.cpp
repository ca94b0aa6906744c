/*
 * Describes a kernel's parameters in rows of a table and builds a stub that unpacks the arguments
 * from one block of memory and calls the kernel. writeCpuKernelMetadata turns each parameter's
 * type into codes, collects the rows in a KernelRecord and writes them out at the end.
 * writeKernelStub goes through the same list of parameters, reads each from its place in the block
 * and passes them on in that order. Texts for the rows are shared through the translator's
 * kernelTexts.
 */
#include "translator/cpu_kernel.h"

#include "common/kernel_companions.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/target.h"
#include "frontend/types/type_test.h"
#include "translator/function_translator.h"
#include "translator/kernel_annotations.h"

using namespace argument_rows;
using namespace fe;

namespace {

// Looks at what the pointer points to, not at where the pointer itself lies: a `global int*` gives
// 3. Values that are neither pointers nor arrays give 0, as do pointers to other address spaces.
uint32_t addressSpaceCode(const il_type* type) {
  if (!is_pointer_type(type) && !is_array_type(type)) return 0;
  switch (address_space_of(pointeeQualifiers(type))) {
    case as_global: return 3;
    case as_constant: return 2;
    case as_local: return 1;
    case as_region: return 4;
    default: return 0;
  }
}

// An image's access kind is returned alone. Otherwise the flags add up, restrict from the pointer
// itself and the rest from its target: `const float* restrict` gives 4 + 8 = 12, a pipe 33, or 34
// if it is write-only.
uint32_t qualifierCode(const il_type* type) {
  if (const uint32_t access = opencl_image_access_kind(type)) return access;
  if (!is_pointer_type(type)) return 0;
  const type_qualifier_set own = type_qualifiers(type, true);
  const type_qualifier_set pointee = type_qualifiers(skip_typerefs_base_type(type), true);
  uint32_t code = 0;
  if (own & tq_restrict) code |= 8;
  if (pointee & tq_const) code |= 4;
  if (pointee & tq_volatile) code |= 16;
  if (pointee & tq_pipe) code |= 32 + (pointee & tq_write_only ? 2 : 1);
  return code;
}

// Kernels share their texts: a program with many of them says "int" and "float*" all the time.
llvm::Constant* sharedText(T2lTranslator& t, llvm::StringRef text) {
  llvm::Constant*& known = t.kernelTexts[text];
  if (!known) known = t.makeStringGlobalFromText(text, ".str");
  return known;
}

void addRowsOf(const il_type* type, llvm::Constant* label, KernelRecord& record, T2lTranslator& t) {
  if (is_sampler_typedef_type(type)) return record.addRow(Sampler, 0, 0, label);
  llvm::Type* passed = t.typeConverter.getLLVMType(type);
  if (auto* structure = llvm::dyn_cast<llvm::StructType>(passed))
    return record.addStructure(structure, skip_typerefs(type)->size, alignmentOf(skip_typerefs(type)), label);
  const uint32_t code = typeCode(passed);
  // Without a code only vectors are turned away; other types still get their row, with code 0.
  if (!code && passed->isVectorTy()) t.unexpected("kernel parameters of this vector type on this target");
  record.addRow(code, addressSpaceCode(type), qualifierCode(type), label);
}

}  // namespace

void writeCpuKernelMetadata(T2lTranslator& t, const llvm::Function& kernel, const KernelInfo* noted,
                            const il_variable* firstParameter) {
  KernelRecord record(t.module, "[CPU llvmmeta arg]");
  for (const il_variable* p = firstParameter; p; p = p->next) {
    const llvm::StringRef name = variableName(p);
    addRowsOf(p->type, name.empty() ? nullptr : sharedText(t, name), record, t);
    // The type's name follows the parameter's own rows at once, so the order of these two calls is
    // part of the table's layout.
    record.addRow(Nothing, 0, 0, sharedText(t, kernelArgTypeName(p->type)));
  }
  const KernelInfo info = noted ? *noted : KernelInfo();
  const uint64_t localMemory = info.localMemorySize;
  // The size counts 8 bytes and a pointer for each row, though a row has more.
  const uint64_t size = record.write(kernel, 8, localMemory, info.reqdWorkGroupSize, info.workGroupSizeHint);
  if (!record.dumps) return;
  const auto three = [](const uint64_t (&v)[3]) {
    return std::to_string(v[0]) + " " + std::to_string(v[1]) + " " + std::to_string(v[2]);
  };
  llvm::errs() << "[CPU llvmmeta] size=" << size << " AutoLocalArraySize=" << localMemory
               << " WorkGroupSize=" << three(info.reqdWorkGroupSize)
               << " WorkGroupHint=" << three(info.workGroupSizeHint) << "\n";
}

void writeKernelStub(T2lTranslator& t, const il_routine* routine, llvm::Function& kernel,
                     const il_variable* firstParameter) {
  KernelStub stub(kernel);
  T2lBuilder builder(t, stub.function);
  builder.setInsertPoint(&stub.function->getEntryBlock());
  llvm::SmallVector<llvm::Value*, 8> arguments;
  for (const il_variable* p = firstParameter; p; p = p->next) {
    const unsigned alignment = std::min<unsigned>(alignmentOf(skip_typerefs(p->type)), kMostAlignment);
    const uint64_t size = skip_typerefs(p->type)->size;
    llvm::Type* type = t.typeConverter.getLLVMType(p->type);
    llvm::Value* address = builder.pointerTo(type, builder.bytePointer(stub.block(), stub.place(size, alignment)));
    if (isPassedDirectly(p->type)) {
      arguments.push_back(builder.loadValue({address, alignment, false}, p->type));
    } else {
      // The block aligns to kMostAlignment at most, which can be less than the type needs. The
      // kernel therefore gets the address of a copy with full alignment, and its writes don't
      // reach the block.
      llvm::AllocaInst* copy = builder.irBuilder.CreateAlloca(type, nullptr, "tmp");
      copy->setAlignment(llvm::Align(alignmentOf(p->type)));
      builder.copyObject(copy, alignmentOf(p->type), address, alignment, size, false);
      arguments.push_back(copy);
    }
  }
  stub.callKernel(builder.irBuilder, arguments, t.attributeListForRoutineType(routine->type, true));
}
