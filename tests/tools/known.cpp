#include "tools/known.h"

#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>

namespace {

bool hasOneOf(const std::string& text, std::initializer_list<const char*> words) {
  for (const char* word : words)
    if (text.find(word) != text.npos) return true;
  return false;
}

// The variables that change what the library makes. With others it prints things, or writes files: `isUsual` is false.
std::string settings(bool& isUsual) {
  std::string all;
  for (char** variable = environ; *variable; ++variable) {
    const std::string text = std::string(*variable) + '\0';
    if (hasOneOf(text, {"ZOR_OPENCL_SPIR=", "_MAX_WORKGROUP_SIZE="})) all += text;
    else if (hasOneOf(text, {"ZOR_", "PRINT_AFTER=", "TIME_STEPS="})) isUsual = false;
  }
  return all;
}

std::string imageOf(BinaryHandle* binary) {
  void* image;
  size_t size;
  if (vtcWriteToMem(binary, &image, &size)) return {};
  const std::string bytes(static_cast<const char*>(image), size);
  free(image);
  return bytes;
}

// The compile that runs now. What is known ends it before the front end or behind it.
struct Compile {
  CompilerHandle* compiler;
  BinaryHandle* binary;
  std::string request;
  bool isForDevice, readsFiles;
  FrontEndLoader frontEnd;
  LinkerLoader linker;
  KnownResult source, module;

  std::string state() const { return request + vtcGetCompilerLog(compiler) + '\0' + imageOf(binary); }
}* now;

void* compileSource(void* phase, const void* text, size_t size, void* context, VtcError* error) {
  if (!now->isForDevice && !now->readsFiles && !hasOneOf({static_cast<const char*>(text), size}, {"include", "import"}))
    now->source = {"source", now->state() + std::string(static_cast<const char*>(text), size)};
  if (!now->source.isThere()) return now->frontEnd.compileSource(phase, text, size, context, error);
  *error = VTC_FRONTEND_FAILURE;
  return nullptr;
}

void* linkModules(void* phase, void* module, uint32_t count, void** modules, void* context, VtcError* error) {
  now->module = {now->isForDevice ? "device" : "module", now->state()};
  if (!now->module.isThere()) return now->linker.link(phase, module, count, modules, context, error);
  *error = VTC_LINKER_FAILURE;
  return nullptr;
}

}  // namespace

// Two hashes, with 64 bits each on hosts of 64 bits, stand for all of `from`.
KnownResult::KnownResult(const char* kind, const std::string& from) {
  bool isUsual = true;
  const std::string all = settings(isUsual) + from;
  const auto digits = [](const std::string& text) { return std::to_string(std::hash<std::string>()(text)); };
  const char* const folder = getenv("KNOWN");
  if (folder && isUsual) file_ = std::string(folder) + "/" + kind + "/" + digits(all) + "-" + digits("again " + all);
}

bool KnownResult::isThere() const { return !file_.empty() && std::filesystem::exists(file_); }

std::string KnownResult::read() const {
  std::ifstream file(file_, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Others may read it, or keep the same, at any time.
void KnownResult::keep(const std::string& result) const {
  if (file_.empty()) return;
  const std::string written = file_ + "." + std::to_string(getpid());
  std::ofstream(written, std::ios::binary) << result;
  std::filesystem::rename(written, file_);
}

VtcError compileUnlessKnown(CompilerHandle* compiler, OwnedBinary& binary, const std::string& options,
                            VtcBinaryType from, VtcBinaryType to, std::string& log) {
  const TargetInfo& target = binary->target;
  // Some compiles also write files, or the time, or ask other programs, or have LLVM print what it does.
  const bool mayBeKnown =
      getenv("KNOWN") && !hasOneOf(" " + options, {"-Wb,", "dump", "save-temps", "time", "use-jit", " -g"});
  Compile compile = {compiler, binary.get()};
  if (mayBeKnown) {
    compiler->clLoader.setupPhaseDefaults(compiler);
    compile.request = options + '\0' + vtcGetArchitecture(&target) + ' ' + vtcGetChip(&target) + ' ' +
                      std::to_string(from) + ' ' + std::to_string(to) + '\0';
    compile.isForDevice = to != VTC_TYPE_CG && target.arch != VTC_ARCH_X86 && target.arch != VTC_ARCH_X86_64;
    compile.readsFiles = hasOneOf(options, {"-I", "include", "pch", "/"});
    compile.frontEnd = compiler->frontEndLoader, compile.linker = compiler->linkerLoader;
    compiler->frontEndLoader.compileSource = compileSource, compiler->linkerLoader.link = linkModules;
    now = &compile;
  }
  const VtcError error = vtcCompile(compiler, binary.get(), options.c_str(), from, to, nullptr);
  if (mayBeKnown) compiler->frontEndLoader = compile.frontEnd, compiler->linkerLoader = compile.linker;

  const KnownResult& known = compile.source.isThere() ? compile.source : compile.module;
  if (known.isThere()) {
    const std::string result = known.read();
    const size_t end = result.find('\0');
    log = result.substr(0, end);
    binary.reset(vtcReadFromMem(&result[end + 1], result.size() - end - 1, nullptr));
    if (!compile.source.isThere()) compile.source.keep(result);
    return VTC_SUCCESS;
  }
  log = vtcGetCompilerLog(compiler);
  if (!error && mayBeKnown) {
    const std::string result = log + '\0' + imageOf(binary.get());
    compile.source.keep(result), compile.module.keep(result);
  }
  return error;
}
