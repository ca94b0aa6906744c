// The compile driver: from one kind of content in a program binary to another.
//
// Each binary type stands at a stage, a point between two phases; a compile runs the phases between the
// stages of its two types:
//
//     stage     0           1        2            3                 4           5
//               source      IR                                      assembly    machine code
//     phase       front end   link     optimise     code generation   back end
//
//     OpenCL C -> machine code      0..5: all five phases
//     LLVM IR  -> assembly          1..4: link, optimise, code generation
//
// Every phase stores what it makes in the binary itself; only the module and the assembly text pass from
// one to the next.
//
//     exports.cpp, exports.map    the functions of vtc.h: they check handles and arguments
//     loaders.h                   the tables of functions behind which phases stand; a library may fill them
//     phases/                     the phases that are built in; GPUs' machine code is gpu_backend/'s
//     pipeline.h                  one run of phases over LLVM modules
//     llvm_process.h              what LLVM keeps for the whole process, and so for the host and all threads
//     read_module.h               modules from outside
#include "api/compile.h"

#include <llvm/BinaryFormat/Magic.h>
#include <llvm/IR/Module.h>

#include <algorithm>
#include <memory>
#include <string_view>

#include "api/phases/ir_reader_phase.h"
#include "api/pipeline.h"
#include "api/read_module.h"
#include "api/slots.h"
#include "binary/kinds.h"
#include "common/build_options.h"
#include "common/handles.h"
#include "common/targets.h"
#include "gpu_backend/gpu_back_end_phase.h"
#include "platform/stack.h"
#include "spir/foreign_kernels.h"

namespace {

const char kVersion[] = "QUILL-LIB-v0.8 (0.0.SC_BUILD_NUMBER)";

// ---- Binary types

enum class Content { Any, Source, LlvmIr, ForeignIr, Spir, SpirV, ZorilIl, HsailIl, X86, CodeGen, Isa };

struct TypeRow {
  Content content;  // types with the same content are forms of it
  uint8_t stage;
  VtcSectionKind section;  // where it stands in a binary
};

// clang-format off
constexpr TypeRow kTypes[VTC_TYPE_COUNT] = {
    {Content::Any,       0, VTC_SEC_COUNT},     // VTC_TYPE_DEFAULT
    {Content::Source,    0, VTC_SEC_SOURCE},    // VTC_TYPE_OPENCL
    {Content::LlvmIr,    1, VTC_SEC_LLVMIR},    // VTC_TYPE_LLVMIR_TEXT
    {Content::LlvmIr,    1, VTC_SEC_LLVMIR},    // VTC_TYPE_LLVMIR_BINARY
    {Content::Spir,      1, VTC_SEC_SPIR},      // VTC_TYPE_SPIR_TEXT
    {Content::Spir,      1, VTC_SEC_SPIR},      // VTC_TYPE_SPIR_BINARY
    {Content::ZorilIl,   0, VTC_SEC_SOURCE},    // VTC_TYPE_ZORIL_TEXT
    {Content::ZorilIl,   6, VTC_SEC_INTERNAL},  // VTC_TYPE_ZORIL_BINARY
    {Content::HsailIl,   0, VTC_SEC_SOURCE},    // VTC_TYPE_HSAIL_TEXT
    {Content::HsailIl,   3, VTC_SEC_SOURCE},    // VTC_TYPE_HSAIL_BINARY
    {Content::X86,       4, VTC_SEC_CG},        // VTC_TYPE_X86_TEXT
    {Content::X86,       4, VTC_SEC_CG},        // VTC_TYPE_X86_BINARY
    {Content::CodeGen,   4, VTC_SEC_CG},        // VTC_TYPE_CG
    {Content::Source,    0, VTC_SEC_SOURCE},    // VTC_TYPE_SOURCE
    {Content::Isa,       5, VTC_SEC_ISA},       // VTC_TYPE_ISA
    {Content::Any,       0, VTC_SEC_COUNT},     // not a type
    {Content::ForeignIr, 1, VTC_SEC_LLVMIR},    // VTC_TYPE_RSLLVMIR_BINARY
    {Content::SpirV,     1, VTC_SEC_SPIRV},     // VTC_TYPE_SPIRV_BINARY
};
// clang-format on

// What a compile from VTC_TYPE_DEFAULT starts with: the furthest content there is.
constexpr VtcBinaryType kFurthestFirst[] = {VTC_TYPE_ISA, VTC_TYPE_CG, VTC_TYPE_LLVMIR_BINARY,
                                            VTC_TYPE_SPIR_BINARY, VTC_TYPE_SOURCE};

bool suits(Content content, const TargetInfo& target) {
  switch (content) {
    case Content::X86: return isX86Target(target);
    case Content::ZorilIl: return isZorilTarget(target);
    case Content::HsailIl: return isHsailTarget(target);
    default: return true;
  }
}

// Whether phases lead from one type to the other, or nothing is to do.
VtcError checkWay(VtcBinaryType from, VtcBinaryType to, const TargetInfo& target) {
  const Content content = kTypes[from].content, wanted = kTypes[to].content;
  const bool toIsa = wanted == Content::Isa;
  switch (content) {
    case Content::SpirV: return VTC_SPIRV_LOAD_FAILURE;
    case Content::HsailIl: return toIsa || wanted == Content::CodeGen ? VTC_SYS_ERROR : VTC_INVALID_ARG;
    case Content::ZorilIl:
      if (from == VTC_TYPE_ZORIL_BINARY) return VTC_INVALID_ARG;
      return toIsa ? VTC_SUCCESS : VTC_UNSUPPORTED;
    case Content::X86: return toIsa ? VTC_SUCCESS : VTC_INVALID_ARG;
    case Content::CodeGen:
      if (isHsailTarget(target)) return VTC_SYS_ERROR;
      if (wanted == Content::X86 && isX86Target(target)) return VTC_SUCCESS;  // that is what it is
      break;
    default: break;
  }
  switch (wanted) {
    case Content::SpirV: return from == VTC_TYPE_OPENCL ? VTC_SPIRV_SAVE_FAILURE : VTC_INVALID_ARG;
    case Content::ForeignIr: return VTC_UNSUPPORTED;
    case Content::HsailIl: return VTC_SYS_ERROR;
    default: break;
  }
  if (!suits(wanted, target)) return VTC_INVALID_BINARY;
  if (content == Content::Isa && wanted == Content::ZorilIl) return VTC_INVALID_ARG;  // IL is made on the way to it
  if (kTypes[to].stage < kTypes[from].stage) return VTC_INVALID_ARG;
  if (content == Content::Spir && wanted == Content::LlvmIr) return VTC_SUCCESS;
  return kTypes[to].stage > kTypes[from].stage || content == wanted ? VTC_SUCCESS : VTC_UNSUPPORTED;
}

// ---- The phases of one compile

// Bitcode of another system's kernels, for the GPU targets that can run them.
llvm::Module* loadForeignIR(CompilerHandle* compiler, BinaryHandle* binary, std::string_view data,
                            llvm::LLVMContext& context, VtcError* err) {
  const llvm::StringRef bytes(data.data(), data.size());
  *err = VTC_INVALID_BINARY;
  if (llvm::identify_magic(bytes) != llvm::file_magic::bitcode) return nullptr;
  std::string problem;
  llvm::Module* module = readModule(data, context, problem);
  appendBuildLog(compiler, problem);
  if (!module) return nullptr;

  *err = VTC_INVALID_ARG;
  const VtcArch arch = binary->target.arch;
  if ((arch != VTC_ARCH_ZORIL && arch != VTC_ARCH_HSAIL) ||
      module->getTargetTriple() != "armv7-none-linux-gnueabi")
    return nullptr;
  module->setTargetTriple(kArchitectures[VTC_ARCH_ZORIL].triple);
  module->setDataLayout(irDataLayout(/*isWide=*/false));
  runOnForeignModule([&] { *err = openclir::transform(*module) ? VTC_SUCCESS : VTC_FRONTEND_FAILURE; });
  return *err ? nullptr : module;
}

// SPIR as the library's own LLVM IR: no phase lies between them.
VtcError loadSpir(PipelineRun& run, bool asText, std::string_view input) {
  run.failure = VTC_FRONTEND_FAILURE;
  IrReaderPhase reader(run.compiler, run.binary, run.log);
  reader.attachContext(&run.context);
  const llvm::Module* module = reader.loadAndPrepare(input);
  reader.flushLog();
  if (!module) return VTC_FRONTEND_FAILURE;
  const std::string ir = writeModule(*module, asText);
  return run.compiler->clLoader.insertSection(run.compiler, run.binary, ir.data(), ir.size(), VTC_SEC_LLVMIR);
}

// The input lies in the binary.
VtcError runPhases(PipelineRun& run, VtcBinaryType from, VtcBinaryType to, std::string_view input) {
  const auto runs = [&](unsigned stage) { return kTypes[from].stage <= stage && kTypes[to].stage > stage; };
  const CompilerHandle& compiler = *run.compiler;
  llvm::LLVMContext* context = &run.context;
  void* module = nullptr;
  std::string output;
  VtcError error = VTC_SUCCESS;

  if (runs(0) || runs(1))
    error = run.phase(compiler.frontEndLoader, VTC_FRONTEND_FAILURE, [&](void* phase, VtcError* err) {
      const FrontEndLoader& loader = compiler.frontEndLoader;
      if (from == VTC_TYPE_RSLLVMIR_BINARY)
        module = loadForeignIR(run.compiler, run.binary, input, *context, err);
      else
        module =
            (runs(0) ? loader.compileSource : loader.loadIR)(phase, input.data(), input.size(), context, err);
    });
  if (!error && runs(1))
    error = run.phase(compiler.linkerLoader, VTC_LINKER_FAILURE, [&](void* phase, VtcError* err) {
      module = compiler.linkerLoader.link(phase, module, 0, nullptr, context, err);
    });
  if (!error && runs(2))
    error = run.phase(compiler.optimizerLoader, VTC_OPTIMIZER_FAILURE, [&](void* phase, VtcError* err) {
      module = compiler.optimizerLoader.optimize(phase, module, context, err);
    });
  if (!error && runs(3)) {
    error = run.phase(compiler.codeGenLoader, VTC_CODEGEN_FAILURE, [&](void* phase, VtcError* err) {
      void* text = compiler.codeGenLoader.codegen(phase, module, context, err);
      if (text) output.swap(*static_cast<std::string*>(text));
      input = output;
    });
    if (!hasFlag(run.binary, VTC_BIF_KEEP_LLVMIR))
      compiler.clLoader.removeSection(run.compiler, run.binary, VTC_SEC_LLVMIR);
  }
  run.binary->buildOptions->madeTargetText = runs(3);
  if (!error && runs(4))
    error = run.phase(compiler.backEndLoader, VTC_CODEGEN_FAILURE, [&](void* phase, VtcError* err) {
      *err = compiler.backEndLoader.assemble(phase, input.data(), input.size());
    });
  return error;
}

// A program given as IL text is one kernel, "main".
VtcError compileIlText(CompilerHandle* compiler, BinaryHandle* binary, VtcLogFunc log,
                       std::string_view text) {
  GpuBackEndPhase phase(compiler, binary, log);
  int failed = 0;
  host::withRoomOnStack([&] { failed = phase.compileKernel(std::string(text)); });
  phase.flushLog();
  if (failed) return VTC_FRONTEND_FAILURE;
  if (!hasFlag(binary, VTC_BIF_KEEP_ZORIL))
    compiler->clLoader.removeSection(compiler, binary, VTC_SEC_SOURCE);
  return VTC_SUCCESS;
}

// ---- Notes in the binary

VtcError storeNote(CompilerHandle* compiler, BinaryHandle* binary, std::string_view text,
                   const std::string& name) {
  const CompilerLibraryLoader& slots = compiler->clLoader;
  size_t size = 0;
  const void* old = slots.extractSymbol(compiler, binary, &size, VTC_SEC_COMMENT, name.c_str(), nullptr);
  if (old && std::string_view(static_cast<const char*>(old), size) == text) return VTC_SUCCESS;
  if (old) slots.removeSymbol(compiler, binary, VTC_SEC_COMMENT, name.c_str());
  return slots.insertSymbol(compiler, binary, text.data(), text.size(), VTC_SEC_COMMENT, name.c_str());
}

// What an earlier compile noted doesn't hold for this one.
void recordBuildOptions(CompilerHandle* compiler, BinaryHandle* binary, const char* text,
                        const std::string& name) {
  if (text && *text && !hasFlag(binary, VTC_BIF_NO_OPTION_RECORD))
    storeNote(compiler, binary, text, name);
  else
    compiler->clLoader.removeSymbol(compiler, binary, VTC_SEC_COMMENT, name.c_str());
}

void setKeepFlags(BinaryHandle* binary) {
  const OptionValues& v = binary->buildOptions->values;
  // clang-format off
  const struct { unsigned flag; bool keep; } flags[] = {
      {VTC_BIF_KEEP_SOURCE, v.binSource}, {VTC_BIF_KEEP_LLVMIR, v.binLlvmir}, {VTC_BIF_KEEP_CG, v.binCg},
      {VTC_BIF_KEEP_EXE, v.binExe},       {VTC_BIF_KEEP_ZORIL, v.binZoril},   {VTC_BIF_KEEP_HSAIL, v.binHsail},
      {VTC_BIF_KEEP_DISASM, v.binDisasm}, {VTC_BIF_KEEP_AS, v.binAs},         {VTC_BIF_KEEP_SPIR, v.binSpir},
  };
  // clang-format on
  const bool executableOnly = flagsOf(binary).executableOnly;
  for (const auto& row : flags)
    setFlag(binary, row.flag, executableOnly ? row.flag == VTC_BIF_KEEP_EXE : row.keep);
  if (executableOnly) setFlag(binary, VTC_BIF_NO_OPTION_RECORD, true);
}

}  // namespace

VtcError prepareOptions(CompilerHandle* compiler, const char* text, BinaryHandle* binary, OptionsFor use) {
  const bool isLink = use == OptionsFor::Link;
  const TargetInfo& target = binary->target;
  BuildOptions& options = buildOptionsOf(binary);

  const bool parsed = parseBuildOptions(text, options, isLink);
  appendBuildLog(compiler, options.messages);
  if (!parsed) return VTC_INVALID_OPTION;

  options.setDumpBase(target.chip ? chipInfoOf(target).chip : kArchitectures[target.arch].name);
  options.targetFamilyId = chipTargetFamily(target);
  options.binaryOptionWord = binary->options.optionWord;
  if (!isLink) setKeepFlags(binary);
  return compiler->clLoader.setupPhaseDefaults(compiler);
}

void removeCodeBehind(CompilerHandle* compiler, BinaryHandle* binary, VtcBinaryType type) {
  for (const VtcBinaryType code : {VTC_TYPE_CG, VTC_TYPE_ISA})
    if (kTypes[code].stage > kTypes[type].stage)
      compiler->clLoader.removeSection(compiler, binary, kTypes[code].section);
  if (isZorilTarget(binary->target) && kTypes[type].stage < kTypes[VTC_TYPE_ISA].stage) dropKernels(compiler, binary);
}

VtcError insertVersionString(CompilerHandle* compiler, BinaryHandle* binary) {
  if (!binary || !binary->container || !binary->buildOptions) return VTC_INVALID_ARG;
  return compiler ? storeNote(compiler, binary, kVersion, "vtc_version_string") : VtcError(VTC_SUCCESS);
}

VtcError builtin::compile(CompilerHandle* compiler, BinaryHandle* binary, const char* options,
                          VtcBinaryType from, VtcBinaryType to, VtcLogFunc log) {
  if (!compiler || !binary || !binary->buildOptions || from >= VTC_TYPE_COUNT || to >= VTC_TYPE_COUNT)
    return VTC_INVALID_ARG;
  const CompilerLibraryLoader& slots = compiler->clLoader;
  const OptionValues& values = binary->buildOptions->values;

  if (!suits(kTypes[from].content, binary->target)) return VTC_INVALID_BINARY;
  if (isZorilTarget(binary->target) && std::string_view(values.clStd).substr(0, 3) == "CL2") {
    const std::string_view message = "Error: ZORIL doesn't support OpenCL version >= 2.0.";
    if (log) log(message.data(), message.size());
    return VTC_INVALID_OPTION;
  }
  if (to == VTC_TYPE_DEFAULT) to = VTC_TYPE_ISA;
  if (from != to && kTypes[from].content == kTypes[to].content && kTypes[from].content != Content::Source)
    return slots.convertType(compiler, binary, values.kernel, from);

  size_t size = 0;
  VtcError error = VTC_SUCCESS;
  if (from == VTC_TYPE_DEFAULT) {
    const auto found =
        std::find_if(std::begin(kFurthestFirst), std::end(kFurthestFirst), [&](VtcBinaryType type) {
          return slots.extractSection(compiler, binary, &size, kTypes[type].section, &error) && size;
        });
    if (found == std::end(kFurthestFirst)) return VTC_ELF_ERROR;
    from = *found;
  }
  error = checkWay(from, to, binary->target);
  if (error == VTC_SPIRV_LOAD_FAILURE)
    appendBuildLog(compiler, "SPIR-V not supported on legacy compiler lib");
  if (error) return error;

  const void* data = slots.extractSection(compiler, binary, &size, kTypes[from].section, &error);
  const bool loadsSpir = kTypes[from].content == Content::Spir && kTypes[to].content == Content::LlvmIr;
  if (error || (kTypes[from].stage == kTypes[to].stage && !loadsSpir)) return error;
  const std::string_view input(static_cast<const char*>(data), size);  // stays in the binary
  binary->buildOptions->storesIlBinary = to == VTC_TYPE_ZORIL_BINARY;
  binary->buildOptions->readsSpir = kTypes[from].content == Content::Spir;
  binary->buildOptions->spirForm = to == VTC_TYPE_SPIR_TEXT ? "spir" : to == VTC_TYPE_SPIR_BINARY ? "spirbc" : nullptr;

  if (kTypes[from].content == Content::ZorilIl) {
    const char* kernel = values.kernel ? values.kernel : "main";
    recordBuildOptions(compiler, binary, options, symbolName(VTC_SYM_ZORIL_COMPILER_OPTIONS, kernel));
    error = compileIlText(compiler, binary, log, input);
  } else if (loadsSpir) {
    error = runPipeline(compiler, binary, log,
                        [&](PipelineRun& run) { return loadSpir(run, to == VTC_TYPE_LLVMIR_TEXT, input); });
  } else {
    if (kTypes[from].content == Content::Source)
      recordBuildOptions(compiler, binary, options, symbolName(VTC_SYM_COMPILER_OPTIONS));
    error =
        runPipeline(compiler, binary, log, [&](PipelineRun& run) { return runPhases(run, from, to, input); });
  }
  if (error) return error;
  const Content content = kTypes[from].content;
  if ((content == Content::Source || content == Content::Spir) && kTypes[to].content != Content::Spir)
    removeCodeBehind(compiler, binary, to);
  return insertVersionString(compiler, binary);
}
