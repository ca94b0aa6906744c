#include "translator/spir_metadata.h"

#include <llvm/IR/Constants.h>
#include <llvm/IR/Metadata.h>

#include <set>

#include "frontend/il/entity_query.h"
#include "frontend/opencl/extension.h"
#include "frontend/opencl/kernel_info.h"
#include "frontend/opencl/opencl_type.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"
#include "translator/compile.h"
#include "translator/function_translator.h"
#include "translator/kernel_annotations.h"

using namespace fe;

namespace {

constexpr llvm::StringLiteral kExtensions[] = {
#define SPIR_EXTENSION(name) name,
#include "common/spir.def"
};

class T2lSpirMeta {
 public:
  T2lSpirMeta(T2lTranslator& t, const tav2llvm::OclOption& options) : t(t), context(t.context), options(options) {}
  void write();

 private:
  using Operands = llvm::SmallVector<llvm::Metadata*, 8>;

  llvm::Metadata* string(llvm::StringRef text) { return llvm::MDString::get(context, text); }
  llvm::Metadata* number(uint32_t value) {
    return llvm::ConstantAsMetadata::get(llvm::ConstantInt::get(llvm::Type::getInt32Ty(context), value));
  }
  void add(const char* name, llvm::ArrayRef<llvm::Metadata*> operands) {
    t.module.getOrInsertNamedMetadata(name)->addOperand(llvm::MDNode::get(context, operands));
  }
  llvm::MDNode* makeKernelNode(llvm::Function* function, il_routine* routine);
  llvm::MDNode* makeArgInfoNode(llvm::Function* function, const il_routine* routine);

  T2lTranslator& t;
  llvm::LLVMContext& context;
  const tav2llvm::OclOption& options;
};

// const 1, restrict 2, volatile 4, pipe 8: what a pointer points to may be const and volatile, itself it may be
// restrict. A structure with a volatile member is volatile, as for programs that don't go by way of SPIR.
uint32_t typeQualifierOf(const il_type* type) {
  if (!is_pointer_type(type)) return 0;
  const type_qualifier_set pointee = type_qualifiers(skip_typerefs_base_type(type), true);
  return (pointee & tq_const ? 1 : 0) | (type_qualifiers(type, true) & tq_restrict ? 2 : 0) |
         (isPointerToVolatile(type) ? 4 : 0) | (pointee & tq_pipe ? 8 : 0);
}

// read-only 0, write-only 1, both 2; 3 for all but images and pipes.
uint32_t accessOf(const il_type* type) {
  static constexpr uint32_t kOfImages[] = {3, 0, 1, 2};  // by what the front end says: none, read-only, write-only, plain
  if (!(typeQualifierOf(type) & 8)) return kOfImages[opencl_image_access_kind(type)];
  return type_qualifiers(skip_typerefs_base_type(type), true) & tq_write_only ? 1 : 0;
}

llvm::MDNode* T2lSpirMeta::makeArgInfoNode(llvm::Function* function, const il_routine* routine) {
  Operands spaces = {string("address_qualifier")}, accesses = {string("access_qualifier")},
           types = {string("arg_type_name")}, qualifiers = {string("arg_type_qualifier")}, names = {string("arg_name")};
  const il_type* type = skip_typerefs(routine->type);
  const llvm::Argument* argument = function->arg_begin();
  if (isPassedIndirectly(type->return_type)) ++argument;
  for (const il_param_type* p = type->routine_supplement->param_types; p; p = p->next, ++argument) {
    spaces.push_back(number(pointerAddressSpace(p->type)));
    accesses.push_back(number(accessOf(p->type)));
    types.push_back(string(kernelArgTypeName(p->type)));
    qualifiers.push_back(number(typeQualifierOf(p->type)));
    names.push_back(string(argument->getName()));
  }
  Operands info = {string("cl-kernel-arg-info")};
  for (const Operands* list : {&spaces, &accesses, &types, &qualifiers}) info.push_back(llvm::MDNode::get(context, *list));
  if (options.kernelArgInfo) info.push_back(llvm::MDNode::get(context, names));
  return llvm::MDNode::get(context, info);
}

llvm::MDNode* T2lSpirMeta::makeKernelNode(llvm::Function* function, il_routine* routine) {
  Operands operands = {llvm::ValueAsMetadata::get(function)};
  std::string name = routine->name;
  isKernelRoutine(routine, name);
  if (const KernelInfo* info = findKernelInfo(name)) {
    const auto size = [&](const char* key, const uint64_t (&v)[3]) {
      llvm::Metadata* parts[] = {string(key), number(v[0]), number(v[1]), number(v[2])};
      operands.push_back(llvm::MDNode::get(context, parts));
    };
    if (info->hasWorkGroupSizeHint) size("work_group_size_hint", info->workGroupSizeHint);
    if (info->hasReqdWorkGroupSize) size("reqd_work_group_size", info->reqdWorkGroupSize);
    if (info->hasVecTypeHint) {
      llvm::Constant* isSigned = llvm::ConstantInt::get(llvm::Type::getInt1Ty(context), info->vecTypeHintSigned);
      llvm::Metadata* parts[] = {
          string("vec_type_hint"),
          llvm::ValueAsMetadata::get(llvm::UndefValue::get(t.typeConverter.getLLVMType(info->vecTypeHint))),
          llvm::ValueAsMetadata::get(isSigned)};
      operands.push_back(llvm::MDNode::get(context, parts));
    }
  }
  operands.push_back(makeArgInfoNode(function, routine));
  return llvm::MDNode::get(context, operands);
}

void T2lSpirMeta::write() {
  llvm::NamedMDNode* kernels = t.module.getOrInsertNamedMetadata("opencl.kernels");
  for (llvm::Function& function : t.module)
    if (il_routine* routine = t.functionRoutines.lookup(&function)) kernels->addOperand(makeKernelNode(&function, routine));

  Operands given;
  for (const std::string& option : options.openclOptionList) given.push_back(string(option));
  add("spir.compiler.options", given);
  add("spir.version", {number(1), number(0)});
  add("spir.ocl.version", {number(1), number(2)});
  if (!extensions.spir_fp_contract) t.module.getOrInsertNamedMetadata("spir.disable.FP_CONTRACT");

  std::set<std::string> used;
  for (int e = 1; e < ext_count; ++e) {
    const char* name = opencl_extension_name(opencl_extension(e));
    if (extension_is_enabled(opencl_extension(e)) && llvm::is_contained(kExtensions, name)) used.insert(name);
  }
  const bool usesImages = used.count("cl_khr_3d_image_writes") ||
                          llvm::any_of(t.module.getIdentifiedStructTypes(), [](const llvm::StructType* type) {
                            return type->hasName() && type->getName().startswith("opencl.image");
                          });
  Operands features, names;
  if (usesImages) features.push_back(string("cl_images"));
  if (t.typeConverter.usesDoubles) features.push_back(string("cl_doubles"));
  if (!features.empty()) add("spir.used.optional.core.features", features);
  for (const std::string& name : used) names.push_back(string(name));
  if (!names.empty()) add("spir.used.extensions", names);
}

}  // namespace

void writeSpirMetadata(T2lTranslator& t, const tav2llvm::OclOption& options) { T2lSpirMeta(t, options).write(); }
