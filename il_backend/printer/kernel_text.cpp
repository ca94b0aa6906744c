#include "il_backend/printer/kernel_text.h"
#include "il_backend/passes/tables.h"
#include "il_backend/printer/instruction_text.h"

#include <llvm/IR/DerivedTypes.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/Format.h>
#include <llvm/Support/raw_ostream.h>

using namespace llvm;

namespace {

// Names come from the program. A field between colons holds what readers take for one word.
std::string fieldForText(StringRef name) {
  std::string text = name.str();
  for (char& c : text)
    if (c < '!' || c > 'z' || StringRef("':;<=>?^").contains(c)) c = '_';
  return text;
}

struct Sizes {
  const std::array<uint32_t, 3>& values;
  const char* separator;
};
raw_ostream& operator<<(raw_ostream& out, const Sizes& t) {
  return out << t.values[0] << t.separator << t.values[1] << t.separator << t.values[2];
}

}  // namespace

void llvm::writeGlobalVariable(const GlobalVariable& variable, const ZORILModuleInfo& module, raw_ostream& out) {
  const StringRef name = variable.getName();
  const int32_t array = module.getArrayOffset(name), place = array >= 0 ? array : module.getConstantOffset(name);
  out << ".global@" << fieldForText(name);
  if (place >= 0) out << ':' << place;
}

StringRef llvm::metadataTypeName(const Type* type, ZORILMachineFunctionInfo* info, bool isSigned) {
  for (;;) {
    if (const auto* vector = dyn_cast<VectorType>(type)) type = vector->getElementType();
    else if (const auto* array = dyn_cast<ArrayType>(type)) type = array->getElementType();
    else if (const auto* function = dyn_cast<FunctionType>(type)) type = function->getReturnType();
    else if (type->isPointerTy() && !type->isOpaquePointerTy()) type = type->getNonOpaquePointerElementType();
    else break;
  }
  if (type->isHalfTy()) return "half";
  if (type->isFloatTy()) return "float";
  if (type->isDoubleTy()) return "double";
  if (type->isIntegerTy(8) || type->isIntegerTy(1)) return isSigned ? "i8" : "u8";
  if (type->isIntegerTy(16)) return isSigned ? "i16" : "u16";
  if (type->isIntegerTy(32)) return isSigned ? "i32" : "u32";
  if (type->isIntegerTy(64)) return isSigned ? "i64" : "u64";
  if (const auto* record = dyn_cast<StructType>(type)) {
    if (!record->isOpaque()) return "struct";
    const StringRef object = objectNameOf(type);
    return object.empty() ? "opaque" : object == "sema_t" ? "semaphore" : object.drop_back(2);
  }
  if (info) info->addMessage(message::E006);
  return "unknown";
}

ZORILKernelText::ZORILKernelText(ZORILMachineFunctionInfo& info, raw_ostream& out)
    : info(info),
      subtarget(info.subtarget),
      module(info.moduleInfo),
      out(out),
      fullName(info.function.getName()),
      name(StringRef(fullName).startswith("__OpenCL_") && StringRef(fullName).endswith("_kernel")
               ? kernelBaseName(fullName).str()
               : fullName),
      id(module.getFunctionId(name)) {}

// ---- The wrapper

void ZORILKernelText::writeWrapper() {
  out << "func " << module.getFunctionId(fullName) << " ; " << nameForText(fullName) << '\n';
  writeKernelHeader();
  out << "dcl_wavesize " << subtarget.waveSize << '\n';
  writeKernelPrologue();
  collectArgumentMetadata();
  declareConstantBuffers();
  const std::string stub = kernelStubName(name);
  out << "call " << module.getFunctionId(stub) << " ; " << nameForText(stub) << "\nret\nendfunc ; " << nameForText(fullName)
      << '\n';
  writeMetadataBlock(/*isWrapper=*/true);
}

void ZORILKernelText::writeKernelHeader() {
  const ZORILKernelAttributes* attributes = info.kernel->attributes;
  if (!attributes) {
    out << "dcl_max_thread_per_group " << subtarget.waveSize << '\n';
  } else {
    const auto& size = attributes->reqdGroupSize;
    if (attributes->hasReqdGroupSize) out << "dcl_num_thread_per_group " << Sizes{size, ", "} << '\n';
    else out << "dcl_max_thread_per_group " << size[0] * size[1] * size[2] << '\n';
  }

  for (const Argument& argument : info.function.getFunction().args())
    if (const auto* pointer = dyn_cast<PointerType>(argument.getType())) {
      if (pointer->getAddressSpace() == ZORIL::Local) info.usesLocal = info.localArgument = true;
      if (pointer->getAddressSpace() == ZORIL::Region) info.usesRegion = info.regionArgument = true;
    }
  if (info.usesLocal || info.kernel->localSize) {
    if (alignTo(uint64_t(info.kernel->localSize), 4) > subtarget.localSize) info.addMessage(message::E012);
    uint64_t size = info.kernel->localSize;
    for (const auto& own : enumerate(info.kernel->ownLocalSizes)) {
      out << "dcl_lds_id(" << own.index() + 2 << ") " << own.value() << '\n';
      size -= own.value();
    }
    // Arguments point to what the arrays leave.
    size = info.localArgument ? subtarget.localSize : alignTo(size, 4);
    if (size) out << "dcl_lds_id(1) " << size << '\n';
  }
  if (info.usesRegion || info.kernel->regionSize) {
    const uint64_t size = alignTo(uint64_t(info.kernel->regionSize), 4);
    if (size > subtarget.regionSize) info.addMessage(message::E019);
    out << "dcl_gds_id(1) " << (info.regionArgument || !size ? subtarget.regionSize : size) << '\n';
  }
}

// Leaves the work-item's ids in x0[1] and x0[2], the address of the constant data in x0[6] and an empty stack in x0[0].
void ZORILKernelText::writeKernelPrologue() {
  out << "dcl_indexed_temp_array x0[10]\n"
      << "mov x0[6], cb0[8]." << (subtarget.Is64BitPtr ? "xyxy" : "x") << '\n'
      << "mov x0[0], l0.0000\nmov x0[9], l0.0000\n"
      << "mov r0.__z_, vThreadGrpIdFlat0.x\n"
      << "mov r1022.xyz0, vTidInGrp0.xyz\nmov r1023.xyz0, vThreadGrpId0.xyz\n";
  const ZORILKernelAttributes* attributes = info.kernel->attributes;
  const bool isFixed = attributes && attributes->hasReqdGroupSize;
  out << "dcl_literal l9, " << Sizes{isFixed ? attributes->reqdGroupSize : subtarget.maxGroupSize, ", "}
      << ", 0xFFFFFFFF\n";
  if (isFixed) out << "imad r1021.xyz0, r1023.xyzz, l9.xyzz, r1022.xyzz\n";
  else
    out << "umin r1023.xyz0, r1023.xyzz, l9.w\numin r1021.xyz0, cb0[1].xyzz, l1.x\n"
        << "imad r1021.xyz0, r1023.xyzz, r1021.xyzz, r1022.xyzz\n";
  out << "umin r1024.xyz0, cb0[6].xyzz, l9.w\niadd r1021.xyz0, r1021.xyz0, r1024.xyz0\n"
      << "umin r1024.xyz0, cb0[7].xyzz, l9.w\niadd r1023.xyz0, r1023.xyz0, r1024.xyz0\n"
      << "mov r1023.___w, r0.z\nishl r1023.___w, r1023.w, l0.z\n"
      << "mov r1.x___, l0.0000\nmov x0[7], r1\n"
      << "udiv r1024.xyz_, r1021.xyzz, cb0[10].xyzz\n";
  if (attributes && attributes->hasReqdRegionSize)
    out << "dcl_literal l10," << Sizes{attributes->reqdRegionSize, ", "}
        << ", 0\nimad r1025.xyz0, r1023.xyzz, l10.xyzz, r1022.xyzz\n";
  else out << "imad r1025.xyz0, r1023.xyzz, cb0[10].xyzz, r1022.xyzz\n";
  if (!info.printfs.empty()) out << "mov x0[5].x, l0.y\nmov x0[4], r1\n";
  out << "mov x0[1], r1021\nmov x0[2], r1023\n";
}

void ZORILKernelText::declareConstantBuffers() {
  if (const uint32_t size = info.getArgumentBufferSize()) out << "dcl_cb cb1[" << size / 16 << "]\n";
}

// ---- Arguments

namespace {

// Images by the names of their types: as metadata and as declarations call them.
struct ImageKind {
  const char *type, *metadata, *declaration;
};
constexpr ImageKind kImages[] = {
    {"image1d_t", "1D", "1d"},
    {"image1d_array_t", "1DA", "1darray"},
    {"image1d_buffer_t", "1DB", "buffer"},
    {"image2d_t", "2D", "2d"},
    {"image2d_array_t", "2DA", "2darray"},
    {"image3d_t", "3D", "3d"},
};

}  // namespace

void ZORILKernelText::collectArgumentMetadata() {
  unsigned row = 0, index = 0, readImages = 0, writtenImages = 0, counters = 0, semaphores = 1;
  const DataLayout& layout = info.function.getDataLayout();
  for (const Argument& argument : info.function.getFunction().args()) {
    const Type* type = argument.getType();
    const StringRef object = type->isPointerTy() ? objectNameOf(type->getNonOpaquePointerElementType()) : "";
    const std::string argumentName = fieldForText(argument.getName());
    const std::string place = ":1:" + std::to_string(row * 16);
    const auto add = [&](const Twine& text) { info.addMetadata(text.str(), /*wrapperOnly=*/true); };
    const auto* image = find_if(kImages, [&](const ImageKind& kind) { return object == kind.type; });
    if (argument.hasStructRetAttr()) continue;

    if (image != std::end(kImages)) {
      if (!subtarget.Images) {
        info.addMessage(message::E007);
        continue;
      }
      const unsigned number = readImages + writtenImages;
      const auto addImage = [&](const char* access, unsigned id) {
        add(";image:" + argumentName + ":" + image->metadata + ":" + access + ":" + Twine(id) + place);
      };
      if (module.isReadOnlyImage(fullName, number)) {
        addImage("RO", readImages);
        out << "dcl_resource_id(" << readImages++ << ")_type(" << image->declaration
            << ")_fmtx(unknown)_fmty(unknown)_fmtz(unknown)_fmtw(unknown)\n";
      } else if (module.isWriteOnlyImage(fullName, number)) {
        const unsigned id = ZORILSubtarget::writtenImageId(writtenImages++);
        addImage("WO", id);
        out << "dcl_typed_uav_id(" << id << ")_type(" << image->declaration << ")_fmtx(uint)\n";
      } else {
        addImage("RW", number);
      }
    } else if (object.startswith("counter")) {
      add(";counter:" + argumentName + (object == "counter64_t" ? ":64:" : ":32:") + Twine(counters++) +
          place);
    } else if (object == "sema_t") {
      add(";sema:" + argumentName + ":" + Twine(semaphores++) + place);
      info.addMessage(message::E026);
    } else if (isPassedByValue(argument)) {
      add(";value:" + argumentName +
          ":struct:" + Twine(layout.getTypeAllocSize(type->getPointerElementType()).getFixedSize()) + place);
    } else if (type->isPointerTy()) {
      collectPointerMetadata(argument, row);
    } else {
      const auto* vector = dyn_cast<FixedVectorType>(type);
      add(";value:" + argumentName + ":" + metadataTypeName(type, &info, info.isSignedOrSignedPointee(argument)) + ":" +
          Twine(vector ? vector->getNumElements() : 1) + place);
    }
    if (info.isArgTypeConst(argument)) add(";constarg:" + Twine(index) + ":" + argumentName);
    row += argumentSlots(argument, layout);
    ++index;
  }
}

void ZORILKernelText::collectPointerMetadata(const Argument& argument, unsigned row) {
  Type* pointee = argument.getType()->getPointerElementType();
  const uint64_t alignment =
      pointee->isSized()
          ? PowerOf2Ceil(std::max<uint64_t>(1, info.function.getDataLayout().getTypeAllocSize(pointee).getFixedSize()))
          : 4;
  uint32_t resource = info.getUavIdForPointer(&argument);
  const char* memory = "uav";
  switch (argument.getType()->getPointerAddressSpace()) {
    case ZORIL::Global: info.usedUavIds.insert(resource); break;
    case ZORIL::Constant:
      memory = "c";
      info.usedUavIds.insert(resource);
      break;
    case ZORIL::Local:
      memory = "hl", resource = 1;
      break;
    case ZORIL::Region: memory = "hr", resource = 0; break;
    case ZORIL::Flat:
      memory = "flat", resource = 0;
      info.addMessage(message::E028);
      break;
    case 8: info.addMessage(message::E002); break;  // memory that no GPU has
    default: memory = "up";
  }
  info.addMetadata((";pointer:" + Twine(fieldForText(argument.getName())) + ":" +
                    metadataTypeName(argument.getType(), &info, info.isSignedOrSignedPointee(argument)) + ":1:1:" +
                    Twine(row * 16) + ":" + memory + ":" + Twine(resource) + ":" + Twine(alignment) + ":" +
                    (info.readOnlyPointers.count(&argument) ? "RO" : "RW") + ":" +
                    Twine(info.isVolatilePointer(argument)) + ":" + Twine(info.isRestrictPointer(argument)))
                       .str(),
                   /*wrapperOnly=*/true);
}

// ---- The body

void ZORILKernelText::writeOpening() {
  if (isMacro())
    out << "mdef(" << id << ")_out(" << info.outputCount << ")_in(" << info.inputCount << ")_outline ; "
        << fieldForText(name) << '\n';
  else out << "func " << id << " ; " << fieldForText(name) << '\n';
}

void ZORILKernelText::declareResources() {
  std::set<uint32_t> readOnly;
  if (!module.pointerOrigins || !module.pointerOrigins->areTablesWritten) readOnly.insert(ResourceId::Constant);
  for (const Value* pointer : info.readOnlyPointers) readOnly.insert(info.getUavIdForPointer(pointer));
  // Other pointers share them.
  readOnly.erase(readOnly.lower_bound(ResourceId::Global), readOnly.upper_bound(module.lastClassUavId));
  for (const uint32_t uav : info.usedUavIds)
    out << "dcl_typeless_uav_id(" << uav << ")_stride(4)_length(4)_access("
        << (readOnly.count(uav) ? "read_only" : "read_write") << ")\n";
  declarePrivateMemory();
}

// Frames lie behind each other, and each declaration covers those of the functions that are called from here.
void ZORILKernelText::declarePrivateMemory() {
  uint32_t called = 0;
  for (const MachineBasicBlock& block : info.function)
    for (const MachineInstr& instruction : block)
      if (instruction.isCall() && instruction.getOperand(0).isGlobal())
        called = std::max(called, module.privateSizes.lookup(instruction.getOperand(0).getGlobal()));
  const uint32_t size = module.privateSizes[&info.function.getFunction()] =
      std::min(info.getPrivateSize() + called, kMostPrivateSize);
  if (size / 16 > 4096) info.addMessage(message::E013);
  if (size)
    out << "dcl_typeless_uav_id(" << ResourceId::Private << ")_stride(4)_length(" << kFirstPrivateByte + size
        << ")_access(private)\n";
}

void ZORILKernelText::writeLiteralDeclarations() {
  for (const auto& [key, number] : info.literals)
    out << "dcl_literal l" << number
        << format(", 0x%08X, 0x%08X, 0x%08X, 0x%08X; f128:i128 ", key.x, key.y, key.z, key.w)
        << (uint64_t(key.y) << 32 | key.x) << (uint64_t(key.w) << 32 | key.z) << '\n';
}

void ZORILKernelText::writeClosing() {
  if (isMacro()) out << "mend ; " << fieldForText(name) << '\n';
  else out << "ret\nendfunc ; " << fieldForText(name) << '\n';
  writeMetadataBlock(/*isWrapper=*/false);
}

// ---- Metadata

// The node of a list in the module's metadata that begins with this function; null: it has none.
static const MDNode* hintFor(const Function& function, StringRef list) {
  if (const NamedMDNode* nodes = function.getParent()->getNamedMetadata(list))
    for (const MDNode* node : nodes->operands())
      if (node->getNumOperands() && mdconst::dyn_extract_or_null<Function>(node->getOperand(0)) == &function) return node;
  return nullptr;
}

void ZORILKernelText::writeMetadataBlock(bool isWrapper) {
  const std::string title = isWrapper ? nameForText(fullName) : fieldForText(name);
  out << ";ARGSTART:" << title << '\n';
  if (isWrapper)
    out << ";version:" << (subtarget.Metadata30 ? "3:1:111" : "2:1:88") << "\n;device:" << subtarget.processor << '\n';
  out << ";uniqueid:" << (isWrapper ? module.getFunctionId(fullName) : id) << '\n';
  if (isWrapper || !info.kernel) out << ";memory:uavprivate:" << info.getPrivateSize() << '\n';
  if (isWrapper) {
    out << ";memory:hwlocal:" << alignTo(uint64_t(info.kernel->localSize), 4)
        << "\n;memory:hwregion:" << alignTo(uint64_t(info.kernel->regionSize), 4) << '\n';
    if (const ZORILKernelAttributes* attributes = info.kernel->attributes) {
      if (attributes->hasReqdGroupSize) out << ";cws:" << Sizes{attributes->reqdGroupSize, ":"} << '\n';
      if (attributes->hasReqdRegionSize) out << ";crs:" << Sizes{attributes->reqdRegionSize, ":"} << '\n';
      if (attributes->hasGroupSizeHint) out << ";wsh:" << Sizes{attributes->groupSizeHint, ":"} << '\n';
      if (attributes->hasVecTypeHint) out << ";vth:" << nameForText(attributes->vecTypeHint) << '\n';
    }
    const Function& function = info.function.getFunction();
    if (hintFor(function, "zor.opencl.memory_bound_kernels")) out << ";membound:1\n";
    if (const MDNode* hint = hintFor(function, "zor.opencl.waves_per_simd_hint"); hint && hint->getNumOperands() > 1)
      if (const auto* waves = mdconst::dyn_extract_or_null<ConstantInt>(hint->getOperand(1)))
        out << ";WavesPerSimdHint:" << waves->getValue().zextOrTrunc(64).getZExtValue() << '\n';
    for (const std::string& line : info.kernelMetadata) out << line << '\n';
  }
  for (const std::string& line : info.functionMetadata) out << line << '\n';
  if (isWrapper) {
    out << ";function:1:" << module.getFunctionId(kernelStubName(name)) << '\n';
  } else if (!info.calledFunctionIds.empty()) {
    out << ";function:" << info.calledFunctionIds.size();
    for (const uint32_t called : info.calledFunctionIds) out << ':' << called;
    out << '\n';
  }
  if (!isWrapper && !info.usedIntrinsicIds.empty()) {
    out << ";intrinsic:" << info.usedIntrinsicIds.size();
    for (const uint32_t macro : info.usedIntrinsicIds) out << ':' << macro;
    out << '\n';
  }
  if (isWrapper) {
    for (const auto& [samplerName, sampler] : info.samplers) {
      const bool isKnown = sampler.value != -1;
      out << ";sampler:" << fieldForText(samplerName) << ':' << sampler.index << ':' << isKnown << ':'
          << (isKnown ? uint32_t(sampler.value) : 0) << '\n';
    }
  } else {
    writePrintfLines();
  }
  if (subtarget.Is64BitPtr) out << ";memory:64bitABI\n";
  for (const StringRef text : info.messages) out << (text[0] == 'E' ? ";error:" : ";warning:") << text << '\n';
  if (isWrapper)
    out << ";uavid:" << ResourceId::Global << "\n;printfid:" << ResourceId::Printf << "\n;cbid:" << ResourceId::Constant
        << "\n;privateid:" << ResourceId::Private << '\n';
  if (isWrapper) writeReflection();
  out << ";ARGEND:" << title << '\n';
}

// The types of the arguments as the program names them.
void ZORILKernelText::writeReflection() {
  const Module& program = *info.function.getFunction().getParent();
  const GlobalVariable* list = program.getGlobalVariable("llvm.argtypename.annotations." + fullName);
  const auto* rows = list && list->hasInitializer() ? dyn_cast<ConstantArray>(list->getInitializer()) : nullptr;
  for (unsigned i = 0; rows && i < rows->getNumOperands(); ++i) {
    const auto* string = dyn_cast_or_null<GlobalVariable>(annotatedGlobal(rows->getOperand(i)));
    const auto* text =
        string && string->hasInitializer() ? dyn_cast<ConstantDataArray>(string->getInitializer()) : nullptr;
    if (text && text->isCString()) out << ";reflection:" << i << ':' << nameForText(text->getAsCString()) << '\n';
  }
}

// ";printf_fmt:0:1:4:5:x=%d\\n;" is format 0 with one argument of 4 bytes, and its 5 characters.
void ZORILKernelText::writePrintfLines() {
  for (const ZORILPrintfFormat& format : info.printfs) {
    out << ";printf_fmt:" << format.id << ':' << format.argSizes.size();
    for (const uint32_t size : format.argSizes) out << ':' << size / 8;
    out << ':' << format.text.size() - 1 << ':';
    for (const char c : StringRef(format.text).drop_back()) switch (c) {
        case '\r': out << "\\r"; break;
        case '\n': out << "\\n"; break;
        case '\a': out << "\\a"; break;
        case '\b': out << "\\b"; break;
        case '\f': out << "\\f"; break;
        case '\v': out << "\\v"; break;
        case '\\': out << "\\\\"; break;
        default: out << c;
      }
    out << ";\n";
  }
}
