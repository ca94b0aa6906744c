#include "translator/cpu_kernel.h"

#include <cstdlib>

#include <llvm/Support/raw_ostream.h>

#include "common/argument_rows.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/target.h"
#include "frontend/types/type_test.h"
#include "translator/function_translator.h"
#include "translator/kernel_annotations.h"

using namespace argument_rows;
using namespace fe;

namespace {

// --- Metadata: packed {size, bytes of local memory, required work-group size[3], hint[3], rows}. A parameter has the
// rows of its type, then one with the type's name; {0, 0, 0, null} comes last. Readers stop there.

class MetadataWriter {
 public:
  explicit MetadataWriter(T2lTranslator& t)
      : t(t), sizeType(llvm::IntegerType::get(t.context, target.pointer.size * 8)),
        i32(llvm::Type::getInt32Ty(t.context)), name(llvm::Type::getInt8PtrTy(t.context, as_constant)),
        rowType(llvm::StructType::get(t.context, {i32, i32, i32, name}, true)),
        dumps(getenv("ZOR_OCL_DUMP_CPUMETA")) {}

  void addParameter(const il_variable* parameter);
  void write(const il_routine* routine, const std::string& kernelName, const KernelInfo& info);

 private:
  void addRow(uint32_t typeCode, uint32_t space, uint32_t qualifiers, llvm::Constant* text);
  void addRowsOf(const il_type* type, llvm::Constant* text);
  llvm::Constant* text(llvm::StringRef s);
  llvm::Constant* size(uint64_t value) { return llvm::ConstantInt::get(sizeType, value); }
  llvm::Constant* size3(const uint64_t (&v)[3]) {
    return llvm::ConstantStruct::getAnon(t.context, {size(v[0]), size(v[1]), size(v[2])}, true);
  }

  T2lTranslator& t;
  llvm::IntegerType* sizeType;
  llvm::Type *i32, *name;
  llvm::StructType* rowType;
  const bool dumps;
  std::vector<llvm::Constant*> rows;
};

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
llvm::Constant* MetadataWriter::text(llvm::StringRef s) {
  llvm::Constant*& known = t.kernelTexts[s];
  if (!known) known = llvm::ConstantExpr::getBitCast(t.makeStringGlobalFromText(s, ".str"), name);
  return known;
}

void MetadataWriter::addRow(uint32_t typeCode, uint32_t space, uint32_t qualifiers, llvm::Constant* text) {
  if (dumps)
    llvm::errs() << "[CPU llvmmeta arg]  typeCode=" << typeCode << " addrSpaceCode=" << space
                 << " typeQualifierCode=" << qualifiers << " name=" << *text << "\n";
  const auto number = [&](uint32_t value) { return llvm::ConstantInt::get(i32, value); };
  rows.push_back(llvm::ConstantStruct::get(rowType, {number(typeCode), number(space), number(qualifiers), text}));
}

void MetadataWriter::addRowsOf(const il_type* type, llvm::Constant* text) {
  llvm::Type* passed = t.typeConverter.getLLVMType(type);
  if (auto* structure = llvm::dyn_cast<llvm::StructType>(passed)) {
    const il_type* own = skip_typerefs(type);
    const auto description = describeStructure(structure, t.module.getDataLayout(), own->size, alignmentOf(own));
    for (const uint32_t row : description.rows) addRow(row, 0, 0, text);
    return;
  }
  const uint32_t code = typeCode(passed);
  if (!code && passed->isVectorTy()) t.unexpected("kernel parameters of this vector type on this target");
  addRow(code, addressSpaceCode(type), qualifierCode(type), text);
}

void MetadataWriter::addParameter(const il_variable* parameter) {
  const il_type* type = parameter->type;
  const llvm::StringRef parameterName = variableName(parameter);
  llvm::Constant* label = parameterName.empty() ? llvm::Constant::getNullValue(name) : text(parameterName);
  if (is_sampler_typedef_type(type)) addRow(Sampler, 0, 0, label);
  else addRowsOf(type, label);
  addRow(Nothing, 0, 0, text(kernelArgTypeName(type)));
}

void MetadataWriter::write(const il_routine* routine, const std::string& kernelName, const KernelInfo& info) {
  addRow(Nothing, 0, 0, llvm::Constant::getNullValue(name));
  auto* rowsType = llvm::ArrayType::get(rowType, rows.size());
  // Counts 64 bits and a pointer for each row, though a row has more.
  const uint64_t bits = rows.size() * (target.pointer.size * 8 + 64) + 8 * uint64_t(sizeType->getBitWidth());
  const int64_t localMemory = int32_t(info.localMemorySize);
  llvm::Constant* value = llvm::ConstantStruct::getAnon(
      t.context,
      {size(bits / 8), size(uint64_t(localMemory)), size3(info.reqdWorkGroupSize), size3(info.workGroupSizeHint),
       llvm::ConstantArray::get(rowsType, rows)},
      true);
  auto* global = new llvm::GlobalVariable(
      t.module, value->getType(), false,
      routine->is_weak ? llvm::GlobalValue::WeakAnyLinkage : llvm::GlobalValue::ExternalLinkage, value,
      "__OpenCL_" + kernelName + "_metadata");
  global->setAlignment(llvm::Align(target.pointer.alignment));
  if (dumps) {
    const auto three = [](const uint64_t (&v)[3]) {
      return std::to_string(v[0]) + " " + std::to_string(v[1]) + " " + std::to_string(v[2]);
    };
    llvm::errs() << "[CPU llvmmeta] size=" << bits / 8 << " AutoLocalArraySize=" << localMemory
                 << " WorkGroupSize=" << three(info.reqdWorkGroupSize)
                 << " WorkGroupHint=" << three(info.workGroupSizeHint) << "\n";
  }
}

}  // namespace

void writeCpuKernelMetadata(T2lTranslator& t, const il_routine* routine, const std::string& kernelName,
                            const KernelInfo* info, const il_variable* firstParameter) {
  MetadataWriter writer(t);
  for (const il_variable* p = firstParameter; p; p = p->next) writer.addParameter(p);
  writer.write(routine, kernelName, info ? *info : KernelInfo());
}

// --- The stub

void writeKernelStub(T2lTranslator& t, il_routine* routine, llvm::Function* kernel, const il_variable* firstParameter) {
  const std::string name = llvm::StringRef(kernel->getName()).rsplit('_').first.str() + "_stub";
  llvm::Type* bytes = llvm::Type::getInt8PtrTy(t.context);
  auto* type = llvm::FunctionType::get(llvm::Type::getVoidTy(t.context), {bytes}, false);
  auto* stub = llvm::Function::Create(
      type, routine->is_weak ? llvm::GlobalValue::WeakAnyLinkage : llvm::GlobalValue::ExternalLinkage, name, t.module);
  stub->addFnAttr(llvm::Attribute::NoUnwind);
  stub->getArg(0)->setName("_stubArgs");

  T2lBuilder builder(t, stub);
  builder.setInsertPoint(builder.createBasicBlock("entry"));
  llvm::SmallVector<llvm::Value*, 8> arguments;
  uint64_t offset = 0;
  for (const il_variable* p = firstParameter; p; p = p->next) {
    const unsigned alignment = std::min<unsigned>(alignmentOf(skip_typerefs(p->type)), kMostAlignment);
    offset = llvm::alignTo(offset, alignment);
    llvm::Value* address = builder.bytePointer(stub->getArg(0), offset);
    address = builder.pointerTo(t.typeConverter.getLLVMType(p->type), address);
    const uint64_t size = skip_typerefs(p->type)->size;
    if (isPassedDirectly(p->type)) {
      arguments.push_back(builder.loadValue({address, alignment, false}, p->type));
    } else {
      llvm::AllocaInst* copy = builder.irBuilder.CreateAlloca(t.typeConverter.getLLVMType(p->type), nullptr, "tmp");
      copy->setAlignment(llvm::Align(alignmentOf(p->type)));
      builder.copyObject(copy, alignmentOf(p->type), address, alignment, size, false);
      arguments.push_back(copy);
    }
    offset += size;
  }
  llvm::CallInst* call = builder.irBuilder.CreateCall(kernel, arguments);
  call->setAttributes(t.attributeListForRoutineType(routine->type, true));
  call->setCallingConv(kernel->getCallingConv());
  builder.irBuilder.CreateRetVoid();
}
