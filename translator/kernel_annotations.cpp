#include "translator/kernel_annotations.h"

#include "frontend/opencl/opencl_type.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"
#include "translator/function_translator.h"

using namespace fe;

namespace {

using ConstantList = std::vector<llvm::Constant*>;

llvm::Constant* i32(T2lTranslator& t, uint32_t value) {
  return llvm::ConstantInt::get(llvm::Type::getInt32Ty(t.context), value);
}

llvm::GlobalVariable* metadataArray(T2lTranslator& t, const ConstantList& elements, const llvm::Twine& name,
                                    llvm::GlobalValue::LinkageTypes linkage) {
  auto* type = llvm::ArrayType::get(elements.front()->getType(), elements.size());
  auto* global =
      new llvm::GlobalVariable(t.module, type, false, linkage, llvm::ConstantArray::get(type, elements), name);
  global->setSection("llvm.metadata");
  return global;
}

}  // namespace

void writeKernelAnnotations(T2lTranslator& t, const llvm::Function* kernel, const KernelInfo* info,
                            const il_variable* firstParameter) {
  enum { Image, Sampler, ConstPointer, ReadOnly, Signed, Restrict, Volatile, TypeName, TypeConst, Count };
  static const char* const kProperties[Count] = {
      "image",           "sampler",         "constpointer", "readonlypointer", "signedOrSignedpointee",
      "restrictpointer", "volatilepointer", "argtypename",  "argtypeconst"};
  ConstantList lists[Count];

  for (const il_variable* p = firstParameter; p; p = p->next) {
    const il_type* type = p->type;
    const llvm::StringRef name = variableName(p);
    const auto add = [&](int property, bool holds) {
      if (holds) lists[property].push_back(t.annotationString(name));
    };
    const auto addNumber = [&](int property, uint32_t number) {
      lists[property].push_back(
          llvm::ConstantStruct::getAnon(t.context, {t.annotationString(name), i32(t, number)}, true));
    };
    const bool isPointer = is_pointer_type(type);
    const il_type* pointee = isPointer ? skip_typerefs_base_type(type) : nullptr;
    const bool isRestrict = isPointer && (type_qualifiers(type, true) & tq_restrict);
    const bool pointsToConst = isPointer && (type_qualifiers(pointee, true) & tq_const);

    if (const uint8_t access = opencl_image_access_kind(type)) addNumber(Image, access);
    add(Sampler, is_sampler_typedef_type(type));
    if (info)
      if (auto size = info->maxConstantSizes.find(name.str());
          size != info->maxConstantSizes.end() && int32_t(size->second) > 0)
        addNumber(ConstPointer, size->second);
    add(ReadOnly, isRestrict && pointsToConst);
    add(Signed, isSignedIntegerType(type) || (isPointer && isSignedIntegerType(pointee)));
    add(Restrict, isRestrict);
    add(Volatile, isPointerToVolatile(type));
    lists[TypeName].push_back(t.annotationString(kernelArgTypeName(type)));
    add(TypeConst, pointsToConst);
  }
  const auto linkage = kernel->isWeakForLinker() ? llvm::GlobalValue::WeakAnyLinkage : llvm::GlobalValue::ExternalLinkage;
  for (int i = 0; i < Count; ++i)
    if (!lists[i].empty())
      metadataArray(t, lists[i], llvm::Twine("llvm.") + kProperties[i] + ".annotations." + kernel->getName(), linkage);
}

// --- The arrays with an entry for each kernel

static std::string workGroupText(const KernelInfo& info) {
  std::string text;
  const auto add = [&](const char* key, const uint64_t (&size)[3]) {
    if (size[0] || size[1] || size[2])
      text += key + std::to_string(size[0]) + "," + std::to_string(size[1]) + "," + std::to_string(size[2]);
  };
  add("RWG", info.reqdWorkGroupSize);
  add("HWG", info.workGroupSizeHint);
  add("RWR", info.reqdWorkRegionSize);
  if (info.hasVecTypeHint) text += "VTH" + opencl_value_type_name(info.vecTypeHint);
  return text;
}

// The kernel's variables of one memory, as far as the program uses them.
static llvm::Constant* variableList(T2lTranslator& t, const std::vector<std::string>& names, const char* listName) {
  llvm::Type* pointer = llvm::Type::getInt8PtrTy(t.context);
  ConstantList variables;
  for (const std::string& name : names)
    if (llvm::GlobalVariable* variable = t.module.getGlobalVariable(name, true))
      variables.push_back(llvm::ConstantExpr::getPointerBitCastOrAddrSpaceCast(variable, pointer));
  auto* type = llvm::ArrayType::get(pointer, variables.size());
  auto* list = new llvm::GlobalVariable(t.module, type, true, llvm::GlobalValue::InternalLinkage,
                                        llvm::ConstantArray::get(type, variables), listName);
  return llvm::ConstantExpr::getBitCast(list, pointer);
}

void collectGlobalAnnotations(T2lTranslator& t, llvm::Function* kernel, const KernelInfo* info) {
  const KernelInfo nothingNoted;
  if (!info) info = &nothingNoted;
  llvm::Constant* address = llvm::ConstantExpr::getBitCast(kernel, llvm::Type::getInt8PtrTy(t.context));
  llvm::Constant* entry[] = {address,
                             t.annotationString(workGroupText(*info), "sgv"),
                             t.annotationString("", "fgv"),
                             variableList(t, info->localVariableNames, "lvgv"),
                             variableList(t, info->regionVariableNames, "rvgv"),
                             i32(t, 0)};
  t.globalAnnotations.push_back(llvm::ConstantStruct::getAnon(t.context, entry));
  if (!info->coarse.empty())
    t.coarseAnnotations.push_back(
        llvm::ConstantStruct::getAnon(t.context, {address, t.annotationString(info->coarse, "coarse")}));
}

void writeGlobalAnnotations(T2lTranslator& t) {
  const auto linkage = llvm::GlobalValue::AppendingLinkage;
  if (!t.globalAnnotations.empty()) metadataArray(t, t.globalAnnotations, "llvm.global.annotations", linkage);
  if (!t.coarseAnnotations.empty()) metadataArray(t, t.coarseAnnotations, "llvm.coarse.annotations", linkage);
}

void addWavesPerSimdHints(T2lTranslator& t) {
  for (llvm::Function& function : t.module) {
    const il_routine* routine = t.functionRoutines.lookup(&function);
    std::string name;
    if (!routine || !isKernelRoutine(routine, name)) continue;
    if (const KernelInfo* info = findKernelInfo(name); info && info->hasWavesPerSimdHint)
      t.tagFunction(&function, "zor.opencl.waves_per_simd_hint", uint32_t(info->wavesPerSimdHint));
  }
}

std::string kernelArgTypeName(const il_type* type) {
  if (const opencl_image_row* image = opencl_image_row_of(type)) return image->short_name;
  const il_type* named = skip_unnamed_typerefs(type);
  if (named->kind == tk_typeref) return named->name;
  const std::string name = sourceNameOf(*named);
  switch (named->kind) {
    case tk_void: return "void";
    case tk_class: return "class " + name;
    case tk_struct: return "struct " + name;
    case tk_union: return "union " + name;
    case tk_array: return kernelArgTypeName(named->element_type) + "[]";
    case tk_pointer: return kernelArgTypeName(named->pointed_type) + "*";
    case tk_vector: return kernelArgTypeName(named->element_type) + std::to_string(named->element_count);
    case tk_integer:
      if (named->is_enum) return "enum " + name;
      [[fallthrough]];
    case tk_float: {
      const char* scalar = opencl_scalar_type_name(named);
      return scalar ? scalar : "";
    }
    default: return "";
  }
}
