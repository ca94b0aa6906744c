// What the host's run time needs to call a kernel k on a processor:
//
//   __OpenCL_k_metadata   size of the record, bytes of local memory, required size of a group, wished size, rows
//   __OpenCL_k_stub       takes the arguments out of one block of memory and calls the kernel
//
// A parameter has the rows of its type (argument_rows.h), then one with the type's name; {0, 0, 0, null} comes last.
// Readers stop there.
//
// In the block, each argument lies behind the one before it, at the next multiple of its alignment or of 16, whichever
// is less.
#pragma once

#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/raw_ostream.h>

#include <cstdlib>

#include "common/argument_rows.h"

class KernelRecord {
 public:
  // `title`: of its lines in a dump.
  KernelRecord(llvm::Module& module, const char* title)
      : module(module), sizeType(module.getDataLayout().getIntPtrType(module.getContext())),
        i32(llvm::Type::getInt32Ty(module.getContext())), name(llvm::Type::getInt8PtrTy(module.getContext(), 2)),
        rowType(llvm::StructType::get(module.getContext(), {i32, i32, i32, name}, true)), title(title) {}

  const bool dumps = getenv("ZOR_OCL_DUMP_CPUMETA");

  // `text`: an array of characters. Null: none.
  void addRow(uint32_t typeCode, uint32_t space = 0, uint32_t qualifiers = 0, llvm::Constant* text = nullptr) {
    text = text ? llvm::ConstantExpr::getBitCast(text, name) : llvm::Constant::getNullValue(name);
    if (dumps)
      llvm::errs() << title << "  typeCode=" << int32_t(typeCode) << " addrSpaceCode=" << int32_t(space)
                   << " typeQualifierCode=" << qualifiers << " name=" << *text << "\n";
    const auto number = [&](uint32_t value) { return llvm::ConstantInt::get(i32, value); };
    rows.push_back(llvm::ConstantStruct::get(rowType, {number(typeCode), number(space), number(qualifiers), text}));
  }
  void addStructure(llvm::StructType* type, uint64_t size, uint64_t alignment, llvm::Constant* text) {
    for (const uint32_t row : argument_rows::describeStructure(type, module.getDataLayout(), size, alignment).rows)
      addRow(row, 0, 0, text);
  }

  // Returns the size that the record tells, for which a row counts `rowSize` bytes beside its text.
  uint64_t write(const llvm::Function& kernel, uint64_t rowSize, uint64_t localMemory,
                 llvm::ArrayRef<uint64_t> requiredSize, llvm::ArrayRef<uint64_t> wishedSize,
                 llvm::Constant* vecTypeHint = nullptr);

 private:
  llvm::Module& module;
  llvm::IntegerType* const sizeType;
  llvm::Type *const i32, *const name;
  llvm::StructType* const rowType;
  const char* const title;
  std::vector<llvm::Constant*> rows;
};

// __OpenCL_k_kernel: __OpenCL_k_stub
inline std::string companionName(const llvm::Function& kernel, const char* end) {
  return (kernel.getName().rsplit('_').first + end).str();
}

inline llvm::GlobalValue::LinkageTypes companionLinkage(const llvm::Function& kernel) {
  return kernel.hasWeakLinkage() ? llvm::GlobalValue::WeakAnyLinkage : llvm::GlobalValue::ExternalLinkage;
}

inline uint64_t KernelRecord::write(const llvm::Function& kernel, uint64_t rowSize, uint64_t localMemory,
                                    llvm::ArrayRef<uint64_t> requiredSize, llvm::ArrayRef<uint64_t> wishedSize,
                                    llvm::Constant* vecTypeHint) {
  addRow(argument_rows::Nothing);
  const auto number = [&](uint64_t value) { return llvm::ConstantInt::get(sizeType, value); };
  const auto size3 = [&](llvm::ArrayRef<uint64_t> v) {
    return llvm::ConstantStruct::getAnon({number(v[0]), number(v[1]), number(v[2])}, true);
  };
  const uint64_t pointerSize = sizeType->getBitWidth() / 8;
  const uint64_t size = 8 * pointerSize + rows.size() * (rowSize + pointerSize) + (vecTypeHint ? pointerSize : 0);
  llvm::SmallVector<llvm::Constant*, 6> fields = {
      number(size), number(localMemory), size3(requiredSize), size3(wishedSize),
      llvm::ConstantArray::get(llvm::ArrayType::get(rowType, rows.size()), rows)};
  if (vecTypeHint) fields.push_back(llvm::ConstantExpr::getBitCast(vecTypeHint, name));
  llvm::Constant* value = llvm::ConstantStruct::getAnon(fields, true);
  auto* record = new llvm::GlobalVariable(module, value->getType(), false, companionLinkage(kernel), value,
                                          companionName(kernel, "_metadata"));
  record->setAlignment(module.getDataLayout().getPointerABIAlignment(0));
  return size;
}

// The frame of a stub. Its maker loads the arguments in between.
class KernelStub {
 public:
  explicit KernelStub(llvm::Function& kernel) : kernel(kernel) {
    llvm::LLVMContext& context = kernel.getContext();
    auto* type = llvm::FunctionType::get(llvm::Type::getVoidTy(context), {llvm::Type::getInt8PtrTy(context)}, false);
    function = llvm::Function::Create(type, companionLinkage(kernel), companionName(kernel, "_stub"), kernel.getParent());
    function->addFnAttr(llvm::Attribute::NoUnwind);
    block()->setName("_stubArgs");
    llvm::BasicBlock::Create(context, "entry", function);
  }

  llvm::Function* function;
  llvm::Argument* block() const { return function->getArg(0); }

  // Where in the block the next argument lies.
  uint64_t place(uint64_t size, uint64_t alignment) {
    const uint64_t offset = llvm::alignTo(end, alignment);
    end = offset + size;
    return offset;
  }

  void callKernel(llvm::IRBuilder<>& builder, llvm::ArrayRef<llvm::Value*> arguments, llvm::AttributeList attributes) {
    llvm::CallInst* call = builder.CreateCall(&kernel, arguments);
    call->setAttributes(attributes);
    call->setCallingConv(kernel.getCallingConv());
    builder.CreateRetVoid();
  }

 private:
  llvm::Function& kernel;
  uint64_t end = 0;
};
