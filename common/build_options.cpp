#include "common/build_options.h"

#include <cassert>
#include <cstddef>
#include <cstring>
#include <new>

#include "common/handles.h"

namespace {

// The words of options.def.
constexpr uint32_t VALUE = OPT_VALUE, NOVALUE = OPT_NOVALUE, F_FORM = OPT_F_FORM, M_FORM = OPT_M_FORM,
                   STORED = OPT_STORED, TO_FRONTEND = OPT_TO_FRONTEND, LINK = OPT_LINK,
                   LIBRARY_LINK = OPT_LIBRARY_LINK, JOINED = OPT_JOINED, EQUALS = OPT_EQUALS,
                   SPACED = OPT_SPACED, INTERNAL = OPT_INTERNAL, RETIRED = OPT_RETIRED, ALIAS = OPT_ALIAS;
constexpr OptionType bool_ = OptionType::Bool, int_ = OptionType::Int, uint_ = OptionType::Uint,
                     string_ = OptionType::String, char_ = OptionType::Char;

}  // namespace

const OptionDescriptor kOptions[unsigned(Option::count)] = {
#define VTC_OPTION(field, name, alternate, type, flags, value, minimum, maximum, text, help) \
  {name, alternate, type##_, flags, value, minimum, maximum, text, help, offsetof(OptionValues, field)},
#define VTC_IGNORED(field, name, alternate, type, flags, value, minimum, maximum, text, help) \
  {name, alternate, type##_, flags, value, minimum, maximum, text, help, kNoField},
#include "common/options.def"
};

BuildOptions& buildOptionsOf(BinaryHandle* binary) {
  if (!binary->buildOptions) {
    void* memory = allocFuncOf(binary)(sizeof(BuildOptions));
    if (!memory) throw std::bad_alloc();
    binary->buildOptions = new (memory) BuildOptions;
    binary->buildOptions->buildId = nextBuildId();
    parseBuildOptions("", *binary->buildOptions, false);
  }
  return *binary->buildOptions;
}

void freeBuildOptions(BinaryHandle* binary) {
  if (!binary->buildOptions) return;
  binary->buildOptions->~BuildOptions();
  freeFuncOf(binary)(binary->buildOptions);
  binary->buildOptions = nullptr;
}

void ParsedOptions::setGiven(Option option) {
  givenOptions[unsigned(option) / 32] |= 1u << unsigned(option) % 32;
}

void BuildOptions::setDumpBase(const char* targetName) {
  const std::string path = values.dumpPrefix + ("_" + std::to_string(buildId)) + "_" + targetName;
  const size_t nameStart = path.find_last_of("/\\") + 1;  // 0 when there is no directory
  dumpDirectory = path.substr(0, nameStart);
  dumpBaseName = path.substr(nameStart);
}

// A name that is too long keeps its start and its extension; the middle becomes a hash:
//
//     aaaa…(256)aaaa + ".isa"  ->  aaaa…(246)aaaa + "1897526410" + ".isa"
std::string BuildOptions::dumpFileName(const char* suffix) const {
  std::string name = dumpBaseName + suffix;
  if (name.size() >= maxPathLength) {
    const char* dot = std::strrchr(suffix, '.');
    const std::string extension = dot ? dot : suffix;
    assert(extension.size() < maxPathLength - 10);
    const size_t stemLength = name.size() - extension.size();
    const size_t kept = maxPathLength - 10 - extension.size();
    uint32_t hash = 0;
    for (size_t i = kept; i < stemLength; ++i) hash = hash * 33 + uint8_t(name[i]);
    name = name.substr(0, kept) + std::to_string(hash) + extension;
  }
  return dumpDirectory + name;
}
