// What others know of kernels. SPIR notes it in metadata:
//
//     !opencl.kernels = !{!0}
//     !0 = !{void (float addrspace(1)*)* @k, !1, !2, ...}
//     !1 = !{!"kernel_arg_addr_space", i32 1}
//     !2 = !{!"reqd_work_group_size", i32 64, i32 1, i32 1}
//
// The IL back end reads global variables, @llvm.image.annotations.__OpenCL_k_kernel and others like it. A host finds a
// record and a stub (common/kernel_companions.h); the record ends with the type that vec_type_hint names, if any.
#include <llvm/ADT/DenseMap.h>
#include <llvm/ADT/StringSwitch.h>
#include <llvm/ADT/Triple.h>
#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/raw_ostream.h>

#include <array>
#include <cstdlib>

#include "common/kernel_companions.h"
#include "ir_passes/opencl_module.h"
#include "spir/demangler.h"
#include "spir/kernel_variables.h"
#include "spir/steps.h"

using namespace argument_rows;
using namespace llvm;

namespace {

using Size3 = std::array<uint64_t, 3>;

// ---- What the metadata says

enum QualifierCode : uint32_t { ReadOnly = 1, WriteOnly, ReadWrite, Const = 4, Restrict = 8, Volatile = 16, Pipe = 32 };

struct ArgumentInfo {
  std::string name, type, baseType;
  uint32_t qualifiers = 0;
};

struct KernelInfo {
  Size3 requiredSize = {}, sizeHint = {}, requiredRegion = {};
  Type* vecTypeHint = nullptr;
  bool vecTypeIsSigned = false;
  std::vector<ArgumentInfo> arguments;
};

StringRef textOf(const MDNode* node, unsigned index) {
  const auto* text = node && index < node->getNumOperands() ? dyn_cast_or_null<MDString>(node->getOperand(index)) : nullptr;
  return text ? text->getString() : "";
}

uint32_t numberOf(const MDNode* node, unsigned index, uint32_t otherwise = 0) {
  const auto* number = node && index < node->getNumOperands()
                           ? mdconst::dyn_extract_or_null<ConstantInt>(node->getOperand(index))
                           : nullptr;
  return number ? number->getValue().zextOrTrunc(32).getZExtValue() : otherwise;
}

uint32_t typeQualifierCode(StringRef access, StringRef type) {
  uint32_t code =
      StringSwitch<uint32_t>(access).Case("read_only", ReadOnly).Case("write_only", WriteOnly).Case("read_write", ReadWrite).Default(0);
  SmallVector<StringRef, 4> words;
  type.split(words, ' ');
  for (const StringRef word : words)
    code |= StringSwitch<uint32_t>(word)
                .Case("const", Const)
                .Case("restrict", Restrict)
                .Case("volatile", Volatile)
                .Case("pipe", Pipe)
                .Default(0);
  return code;
}

// Older names: "half", "float4", "uchar16".
std::string openclTypeName(Type* type, bool isSigned) {
  if (auto* vector = dyn_cast<FixedVectorType>(type)) {
    const std::string element = openclTypeName(vector->getElementType(), isSigned);
    return element == "invalid_type" ? element : element + std::to_string(vector->getNumElements());
  }
  if (type->isHalfTy()) return "half";
  if (type->isFloatTy()) return "float";
  if (type->isDoubleTy()) return "double";
  const char* name = !type->isIntegerTy() ? nullptr
                                          : StringSwitch<const char*>(std::to_string(type->getIntegerBitWidth()))
                                                .Case("8", "char")
                                                .Case("16", "short")
                                                .Case("32", "int")
                                                .Case("64", "long")
                                                .Default(nullptr);
  return name ? (isSigned ? "" : "u") + std::string(name) : "invalid_type";
}

bool isImageTypeName(StringRef text) {
  return StringSwitch<bool>(text)
      .Cases("image1d_t", "image1d_array_t", "image1d_buffer_t", "image2d_t", "image2d_array_t", "image3d_t", true)
      .Cases("image2d_depth_t", "image2d_array_depth_t", "image2dd", "image2dad", true)
      .Cases("image1d", "image1da", "image1db", "image2d", "image2da", "image3d", true)
      .Default(false);
}

// "int*" is, "uint", "struct int" and "float4" aren't.
bool isSignedIntegerTypeName(StringRef text) {
  SmallVector<StringRef, 4> words;
  text.split(words, ' ');
  for (const StringRef word : words) {
    if (word == "struct") return false;
    for (const StringRef other : {"unsigned", "uchar", "ushort", "uint", "ulong"})
      if (word.startswith(other)) return false;
    for (const StringRef other : {"char", "short", "int", "long"})
      if (word.startswith(other)) return true;
  }
  return false;
}

// Not three numbers above zero: none.
Size3 sizeOf(const MDNode& node) {
  const Size3 size = {numberOf(&node, 1), numberOf(&node, 2), numberOf(&node, 3)};
  return size[0] && size[1] && size[2] ? size : Size3{};
}

// The nodes of one kernel by their names.
using Nodes = StringMap<const MDNode*>;

Nodes nodesOf(const MDNode& list) {
  Nodes nodes;
  for (unsigned i = 1; i < list.getNumOperands(); ++i)
    if (const auto* node = dyn_cast_or_null<MDNode>(list.getOperand(i)))
      if (const StringRef name = textOf(node, 0); !name.empty()) nodes.try_emplace(name, node);
  return nodes;
}

// Our own compiler's SPIR describes arguments in one node, "cl-kernel-arg-info", with numbers in place of words. Types
// have the names that the program uses; what stands behind a typedef tells the kernel's own name,
// k(image2d_t, sampler_t).
void readOwnArguments(const Nodes& nodes, StringRef signature, KernelInfo& info) {
  SmallVector<StringRef, 8> types;
  signature.split('(').second.split(types, ',');
  static constexpr uint32_t kAccess[] = {ReadOnly, WriteOnly, ReadWrite};  // the last: no qualifier
  for (unsigned i = 0; i < info.arguments.size(); ++i) {
    ArgumentInfo& argument = info.arguments[i];
    argument.type = textOf(nodes.lookup("arg_type_name"), i + 1).str();
    argument.baseType = types.size() == info.arguments.size() ? types[i].trim(" )").str() : argument.type;
    const uint32_t access = numberOf(nodes.lookup("access_qualifier"), i + 1, 3);
    const uint32_t type = numberOf(nodes.lookup("arg_type_qualifier"), i + 1);
    if (access < std::size(kAccess)) argument.qualifiers = kAccess[access];
    argument.qualifiers |= (type & 15) * Const;
    if (argument.name.empty()) argument.name = textOf(nodes.lookup("arg_name"), i + 1).str();
  }
}

KernelInfo infoOf(const Function& kernel, StringRef signature, const MDNode* list) {
  KernelInfo info;
  info.arguments.resize(kernel.arg_size());
  for (const Argument& argument : kernel.args()) info.arguments[argument.getArgNo()].name = argument.getName().str();
  if (!list) return info;

  const Nodes nodes = nodesOf(*list);
  if (const MDNode* node = nodes.lookup("reqd_work_group_size")) info.requiredSize = sizeOf(*node);
  if (const MDNode* node = nodes.lookup("work_group_size_hint")) info.sizeHint = sizeOf(*node);
  if (const MDNode* node = nodes.lookup("reqd_work_region_size")) info.requiredRegion = sizeOf(*node);
  if (const MDNode* node = nodes.lookup("vec_type_hint"); node && node->getNumOperands() > 1)
    if (const auto* value = dyn_cast_or_null<ValueAsMetadata>(node->getOperand(1))) {
      info.vecTypeHint = value->getType();
      info.vecTypeIsSigned = numberOf(node, 2);
    }
  if (const MDNode* own = nodes.lookup("cl-kernel-arg-info")) {
    readOwnArguments(nodesOf(*own), signature, info);
    return info;
  }
  const MDNode* baseTypes = nodes.lookup("kernel_arg_base_type");
  for (unsigned i = 0; i < info.arguments.size(); ++i) {
    ArgumentInfo& argument = info.arguments[i];
    argument.type = textOf(nodes.lookup("kernel_arg_type"), i + 1).str();
    argument.baseType = baseTypes ? textOf(baseTypes, i + 1).str() : argument.type;
    argument.qualifiers = typeQualifierCode(textOf(nodes.lookup("kernel_arg_access_qual"), i + 1),
                                            textOf(nodes.lookup("kernel_arg_type_qual"), i + 1));
    if (argument.name.empty()) argument.name = textOf(nodes.lookup("kernel_arg_name"), i + 1).str();
  }
  return info;
}

// Images are known by their structures, whatever the metadata calls them.
StringRef openclStructName(Type* type) {
  auto* pointer = dyn_cast<PointerType>(type);
  auto* structure = pointer ? dyn_cast<StructType>(pointer->getNonOpaquePointerElementType()) : nullptr;
  StringRef name = structure && structure->hasName() ? structure->getName() : "";
  return name.consume_front("opencl.") ? name.take_front(name.rfind("_t") + 2) : "";
}

// "image2d_array_t" is called "image2da", as programs from source call it.
std::string argumentTypeName(const ArgumentInfo& argument, StringRef structure) {
  const StringRef name = structure.empty() ? StringRef(argument.type) : structure;
  if (!isImageTypeName(name)) return name.str();
  SmallVector<StringRef, 4> words;
  name.split(words, '_');
  std::string text = words[0].str();
  for (const StringRef word : ArrayRef<StringRef>(words).drop_front())
    if (word != "t") text += word[0];
  return text;
}

// ---- What all writers need

class KernelWriter {
 public:
  explicit KernelWriter(Module& module)
      : module(module), context(module.getContext()), layout(module.getDataLayout()),
        i32(Type::getInt32Ty(context)), bytes(Type::getInt8PtrTy(context)) {}

 protected:
  GlobalVariable* variable(Constant* value, const Twine& name, GlobalValue::LinkageTypes linkage, bool isConstant = false,
                           unsigned space = 0) {
    return new GlobalVariable(module, value->getType(), isConstant, linkage, value, name, nullptr,
                              GlobalValue::NotThreadLocal, space);
  }
  GlobalVariable* metadata(ArrayRef<Constant*> elements, const Twine& name, GlobalValue::LinkageTypes linkage) {
    GlobalVariable* list = variable(array(elements), name, linkage);
    list->setSection("llvm.metadata");
    return list;
  }
  Constant* array(ArrayRef<Constant*> elements) {
    return ConstantArray::get(ArrayType::get(elements[0]->getType(), elements.size()), elements);
  }
  GlobalVariable* text(StringRef content, const Twine& name = ".str") {
    return variable(ConstantDataArray::getString(context, content), name, GlobalValue::InternalLinkage, true, 2);
  }
  GlobalVariable* sharedText(StringRef content) {
    GlobalVariable*& known = texts[content];
    if (!known) known = text(content);
    return known;
  }
  Constant* number(uint32_t value) { return ConstantInt::get(i32, value); }

  Module& module;
  LLVMContext& context;
  const DataLayout& layout;
  Type *i32, *bytes;

 private:
  StringMap<GlobalVariable*> texts;
};

// ---- For GPUs

class AnnotationWriter : public KernelWriter {
 public:
  using KernelWriter::KernelWriter;
  void add(Function& kernel, const KernelInfo& info, ArrayRef<GlobalVariable*> locals, ArrayRef<GlobalVariable*> regions);
  void finish();

 private:
  Constant* address(GlobalValue* value) { return ConstantExpr::getPointerBitCastOrAddrSpaceCast(value, bytes); }
  void addList(StringRef property, const Function& kernel, ArrayRef<Constant*> elements);
  Constant* variableList(ArrayRef<GlobalVariable*> variables, const char* name);

  SmallVector<Constant*, 16> entries;
};

std::string formatKernelAttributeString(const KernelInfo& info) {
  std::string text;
  raw_string_ostream stream(text);
  const auto add = [&](const char* word, const Size3& size) {
    if (size[0] || size[1] || size[2]) stream << word << size[0] << ',' << size[1] << ',' << size[2];
  };
  add("RWG", info.requiredSize);
  add("WGH", info.sizeHint);
  add("RWR", info.requiredRegion);
  if (info.vecTypeHint) stream << "VTH" << openclTypeName(info.vecTypeHint, info.vecTypeIsSigned);
  return stream.str();
}

void AnnotationWriter::addList(StringRef property, const Function& kernel, ArrayRef<Constant*> elements) {
  if (!elements.empty())
    metadata(elements, "llvm." + property + ".annotations." + kernel.getName(),
             kernel.isWeakForLinker() ? GlobalValue::WeakAnyLinkage : GlobalValue::ExternalLinkage);
}

Constant* AnnotationWriter::variableList(ArrayRef<GlobalVariable*> variables, const char* name) {
  SmallVector<Constant*, 8> addresses;
  for (GlobalVariable* variable : variables) addresses.push_back(address(variable));
  Constant* list = ConstantArray::get(ArrayType::get(bytes, addresses.size()), addresses);
  return address(variable(list, name, GlobalValue::InternalLinkage, true));
}

void AnnotationWriter::add(Function& kernel, const KernelInfo& info, ArrayRef<GlobalVariable*> locals,
                           ArrayRef<GlobalVariable*> regions) {
  using List = SmallVector<Constant*, 8>;
  List images, samplers, constPointers, readOnlyPointers, signedArguments, restrictPointers, volatilePointers, typeNames,
      constArguments;
  for (Argument& argument : kernel.args()) {
    const ArgumentInfo& a = info.arguments[argument.getArgNo()];
    // The code generator tells arguments by their names.
    if (!argument.hasName()) argument.setName(a.name.empty() ? "arg" + std::to_string(argument.getArgNo()) : a.name);
    Constant* name = address(sharedText(argument.getName()));
    const auto pair = [&](uint32_t value) { return ConstantStruct::getAnon(context, {name, number(value)}, true); };
    const auto addIf = [&](List& list, bool holds) {
      if (holds) list.push_back(name);
    };
    const StringRef structure = openclStructName(argument.getType());
    const std::string type = argumentTypeName(a, structure);
    const bool isImage = isImageTypeName(a.baseType) || isImageTypeName(structure);
    if (isImage) images.push_back(pair(a.qualifiers & 3 ? a.qualifiers & 3 : ReadOnly));
    if (a.qualifiers & Const && argument.getType()->isArrayTy())
      constPointers.push_back(pair(layout.getTypeSizeInBits(argument.getType())));
    addIf(samplers, a.baseType == "sampler_t");
    addIf(readOnlyPointers, a.qualifiers & Const && a.qualifiers & Restrict);
    addIf(signedArguments, getenv("ZOR_SPIR_INFER") ? argument.hasSExtAttr() : isSignedIntegerTypeName(a.baseType));
    addIf(restrictPointers, a.qualifiers & Restrict);
    addIf(volatilePointers, a.qualifiers & Volatile);
    if (!type.empty()) typeNames.push_back(address(sharedText(type)));
    addIf(constArguments, a.qualifiers & Const);
  }
  addList("image", kernel, images);
  addList("sampler", kernel, samplers);
  addList("constpointer", kernel, constPointers);
  addList("readonlypointer", kernel, readOnlyPointers);
  addList("signedOrSignedpointee", kernel, signedArguments);
  addList("restrictpointer", kernel, restrictPointers);
  addList("volatilepointer", kernel, volatilePointers);
  addList("argtypename", kernel, typeNames);
  addList("argtypeconst", kernel, constArguments);

  entries.push_back(ConstantStruct::getAnon(
      context, {address(&kernel), address(text(formatKernelAttributeString(info), "sgv")), address(text("", "fgv")),
                variableList(locals, "lvgv"), variableList(regions, "rvgv"), number(0)}));
}

void AnnotationWriter::finish() {
  if (!entries.empty()) metadata(entries, "llvm.global.annotations", GlobalValue::AppendingLinkage);
}

// ---- For hosts

constexpr uint64_t kMostBytes = 1 << 20;  // of a struct. Damaged modules have larger ones

class RecordWriter : public KernelWriter {
 public:
  using KernelWriter::KernelWriter;
  void add(const Function& kernel, const KernelInfo& info, uint64_t localMemory);
};

// What a host's block holds for an argument, and its alignment there. A struct is passed by its address.
struct StoredArgument {
  Type* type;
  Align alignment;
  bool isStructure;

  StoredArgument(const Argument& argument, const DataLayout& layout) : type(argument.getType()) {
    auto* pointer = dyn_cast<PointerType>(type);
    Type* pointee = pointer && !pointer->getAddressSpace() ? pointer->getNonOpaquePointerElementType() : nullptr;
    isStructure = pointee && pointee->isStructTy() && pointee->isSized();
    if (isStructure) type = pointee;
    alignment = layout.getABITypeAlign(type);
    // "packed" and "aligned" stand beside the type. A typedef may want more than divides the size: no row tells that.
    if (isStructure && argument.getParamAlign())
      alignment = commonAlignment(*argument.getParamAlign(), layout.getTypeAllocSize(type));
    alignment = std::min(alignment, Align(kMostAlignment));
  }
};

void addRowsOf(const Argument& argument, uint32_t space, uint32_t qualifiers, Constant* label, KernelRecord& record) {
  const DataLayout& layout = argument.getParent()->getParent()->getDataLayout();
  const StoredArgument stored(argument, layout);
  if (auto* structure = dyn_cast<StructType>(stored.type)) {
    const uint64_t size = layout.getTypeAllocSize(structure);
    if (size <= kMostBytes) record.addStructure(structure, size, stored.alignment.value(), label);
  } else {
    const uint32_t code = typeCode(stored.type);
    record.addRow(code || stored.type->isIntegerTy() ? code : -1, space, qualifiers, label);
  }
}

void RecordWriter::add(const Function& kernel, const KernelInfo& info, uint64_t localMemory) {
  static constexpr uint32_t kSpaces[] = {0, 3, 2, 1};
  KernelRecord record(module, "[ArgToConstForCPU]");
  for (const Argument& argument : kernel.args()) {
    const ArgumentInfo& a = info.arguments[argument.getArgNo()];
    const unsigned space = argument.getType()->isPointerTy() ? argument.getType()->getPointerAddressSpace() : 0;
    const uint32_t spaceCode = space < std::size(kSpaces) ? kSpaces[space] : uint32_t(-1);
    Constant* label = sharedText(a.name.empty() ? "arg" + std::to_string(argument.getArgNo() + 1) : a.name);
    if (a.baseType == "sampler_t") record.addRow(Sampler, spaceCode, a.qualifiers, label);
    else addRowsOf(argument, spaceCode, a.qualifiers, label, record);
    record.addRow(Nothing, 0, 0, sharedText(argumentTypeName(a, openclStructName(argument.getType()))));
  }
  Constant* vecTypeHint =
      info.vecTypeHint ? text(openclTypeName(info.vecTypeHint, info.vecTypeIsSigned)) : nullptr;
  const uint64_t size = record.write(kernel, 12, localMemory, info.requiredSize, info.sizeHint, vecTypeHint);
  if (record.dumps) errs() << "[CPU llvmmeta] size=" << size << "\n";
}

// Structures are passed by their addresses. One that wants to lie at more than the block's alignment is copied.
void createKernelStub(Function& kernel) {
  const DataLayout& layout = kernel.getParent()->getDataLayout();
  KernelStub stub(kernel);
  IRBuilder<> builder(&stub.function->getEntryBlock());
  SmallVector<Value*, 8> arguments;
  for (const Argument& parameter : kernel.args()) {
    const auto [stored, alignment, isStructure] = StoredArgument(parameter, layout);
    const uint64_t offset = stub.place(layout.getTypeAllocSize(stored), alignment.value());
    Value* address = builder.CreateConstGEP1_64(builder.getInt8Ty(), stub.block(), offset, "ptr");
    address = builder.CreateBitCast(address, stored->getPointerTo(), "conv");
    const Align wanted = std::max(layout.getABITypeAlign(stored), parameter.getParamAlign().valueOrOne());
    if (isStructure && wanted > alignment) {
      AllocaInst* copy = builder.CreateAlloca(stored);
      copy->setAlignment(wanted);
      builder.CreateMemCpy(copy, wanted, address, alignment, layout.getTypeAllocSize(stored));
      address = copy;
    }
    arguments.push_back(isStructure ? address : builder.CreateAlignedLoad(stored, address, alignment, "tmp"));
  }
  stub.callKernel(builder, arguments, kernel.getAttributes());
  if (!kernel.hasFnAttribute(Attribute::NoInline)) kernel.addFnAttr(Attribute::AlwaysInline);
}

}  // namespace

bool spir::isKernel(const Function& function) {
  return !function.isDeclaration() &&
         (function.getCallingConv() == CallingConv::SPIR_KERNEL ||
          (function.getName().startswith("__OpenCL_") && function.getName().endswith("_kernel")));
}

std::string spir::kernelBaseName(const Function& kernel) {
  StringRef name = kernel.getName();
  if (name.endswith("_kernel") && name.consume_front("__OpenCL_")) {
    name.consume_back("_kernel");  // of "__OpenCL_kernel" both share the "_"
    return name.str();
  }
  if (!name.startswith("_Z")) return name.str();
  const std::string demangled = spirDemangle(name);
  return demangled.empty() ? name.str() : StringRef(demangled).split('(').first.str();
}

void spir::describeKernels(Module& module) {
  const bool isILTarget = isGPUTriple(module.getTargetTriple());
  VariablesOfKernels kernels = collectKernelVariables(module);
  if (!isILTarget) placeLocalVariables(module, kernels);

  DenseMap<const Value*, const MDNode*> nodes;
  if (const NamedMDNode* list = module.getNamedMetadata("opencl.kernels"))
    for (const MDNode* node : list->operands())
      if (node->getNumOperands())
        if (const auto* kernel = mdconst::dyn_extract_or_null<Constant>(node->getOperand(0)))
          nodes.try_emplace(kernel->stripPointerCasts(), node);  // a cast, if adoptNewerForms has changed its type

  const auto symbolOf = [](StringRef name) { return ("__OpenCL_" + name + "_kernel").str(); };
  for (Function& function : module)   // kernels of other modules, which those here call
    if (function.isDeclaration() && function.getCallingConv() == CallingConv::SPIR_KERNEL)
      function.setName(symbolOf(kernelBaseName(function)));

  AnnotationWriter annotations(module);
  RecordWriter records(module);
  for (auto& [kernel, variables] : kernels) {
    const std::string name = kernelBaseName(*kernel), signature = spirDemangle(kernel->getName());
    if (isILTarget)
      for (const auto& [list, kind] : {std::pair{&variables.locals, "_cllocal_"}, std::pair{&variables.regions, "_clregion_"}})
        for (GlobalVariable* variable : *list) variable->setName(name + kind + variable->getName().split('.').second);
    kernel->setName(symbolOf(name));
    const KernelInfo info = infoOf(*kernel, signature, nodes.lookup(kernel));
    if (isILTarget) annotations.add(*kernel, info, variables.locals, variables.regions);
    else records.add(*kernel, info, variables.localSize), createKernelStub(*kernel);
  }
  annotations.finish();
}
