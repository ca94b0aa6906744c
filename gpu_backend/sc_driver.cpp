#include "gpu_backend/sc_driver.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "gpu_backend/sc_options.h"
#include "platform/large_pages.h"

namespace {

constexpr uint32_t kIlMacroOpcode = 345;  // "mdef": programs with macros start with one
constexpr uint32_t kCodeAlignment = 256;
constexpr uint32_t kConstTableSize = 256;  // entries

// Every address in an output record, and what counts the things behind it.
constexpr struct {
  unsigned addressWord, countWord;
} kAddresses[] = {
    {SC_OUTPUT_WORD(internalConsts[0]), SC_OUTPUT_WORD(internalConstCount[0])},
    {SC_OUTPUT_WORD(internalConsts[1]), SC_OUTPUT_WORD(internalConstCount[1])},
    {SC_OUTPUT_WORD(internalConsts[2]), SC_OUTPUT_WORD(internalConstCount[2])},
    {SC_OUTPUT_WORD(definedConsts[0]), SC_OUTPUT_WORD(definedConstCount[0])},
    {SC_OUTPUT_WORD(definedConsts[1]), SC_OUTPUT_WORD(definedConstCount[1])},
    {SC_OUTPUT_WORD(definedConsts[2]), SC_OUTPUT_WORD(definedConstCount[2])},
    {SC_OUTPUT_WORD(auxiliary), SC_OUTPUT_WORD(auxiliarySize)},
    {SC_OUTPUT_WORD(code), SC_OUTPUT_WORD(codeLenInByte)},
    {SC_OUTPUT_WORD(debugName), SC_OUTPUT_WORD(debugSize)},
    {SC_OUTPUT_WORD(debugText), SC_OUTPUT_WORD(debugSize)},
    {SC_OUTPUT_WORD(scratchName), SC_OUTPUT_WORD(scratchRegsSize)},
    {SC_OUTPUT_WORD(scratchRegs), SC_OUTPUT_WORD(scratchRegsSize)},
    {SC_OUTPUT_WORD(userElements), SC_OUTPUT_WORD(userElementCount)},
    {SC_OUTPUT_WORD(extUserElements), SC_OUTPUT_WORD(extUserElementCount)},
    {SC_OUTPUT_WORD(transform.userElements), SC_OUTPUT_WORD(transform.userElementCount)},
};

bool isBuiltIn(const SCExportTable& sc) {
  SCExportTable builtIn;
  SCGetExportFunctions(&builtIn);
  return sc.SCCreate == builtIn.SCCreate;
}

}  // namespace

// What the shader compiler calls back; the client is the driver.
struct ScDriver::Callbacks {
  static ScDriver& driver(void* client) { return *static_cast<ScDriver*>(client); }

  static void* allocate(void* client, uint32_t size) {
    return driver(client).clearsItself ? driver(client).allocate(size) : driver(client).allocateZeroed(size);
  }
  static int free(void* client, void* block) {
    if (!block) return 1;
    driver(client).release(block);
    return 0;
  }
  static int notify(void*) { return 0; }
  static void* allocateAt(void* client, uint32_t size, void** place) {
    return *place = driver(client).allocateZeroed(size);
  }
  static void* allocateCode(void* client, uint32_t size, void* slot) {
    const uint32_t rounded = (size + kCodeAlignment - 1) / kCodeAlignment * kCodeAlignment;
    void* code = rounded >= size ? aligned_alloc(kCodeAlignment, rounded) : nullptr;
    if (code) memset(code, 0, rounded);
    return *static_cast<void**>(slot) = driver(client).keep(code, ::free);
  }

  static uint32_t print(void* client, const char*, const char* format, va_list arguments) {
    va_list again;
    va_copy(again, arguments);
    const int length = vsnprintf(nullptr, 0, format, again);
    va_end(again);
    if (length <= 0) return 0;
    std::string& text = driver(client).printedText;
    const size_t end = text.size();
    text.resize(end + length + 1);
    vsnprintf(&text[end], length + 1, format, arguments);
    text.pop_back();
    return length;
  }

  static void* openFile(void*, const char* name, int mode) {
    const char* modes[] = {"re", "we", "r+e"};
    return mode >= 1 && mode <= 3 ? fopen(name, modes[mode - 1]) : nullptr;
  }
  static bool closeFile(void*, void* file) { return file && fclose(static_cast<FILE*>(file)) == 0; }
  static uint32_t writeFile(void*, void* file, const void* data, uint32_t size, uint32_t) {
    return file && data ? fwrite(data, 1, size, static_cast<FILE*>(file)) : 0;
  }
  static uint32_t readFile(void*, void* file, void* data, uint32_t size) {
    return file && data ? fread(data, 1, size, static_cast<FILE*>(file)) : 0;
  }
};

ScDriver::ScDriver(const CompilerPhase& phase, uint32_t outputSize, const std::vector<Block>& blocks)
    : compiler(phase.compiler),
      values(phase.options->values),
      chip(chipInfoOf(phase.binary->target)),
      sc(*phase.compiler->scLoader.exports),
      clearsItself(isBuiltIn(sc)),
      outputWords(outputSize / 4),
      output(*reinterpret_cast<SCShaderOutput*>(outputWords.data())),
      blocks(blocks) {
  output.size = outputSize;
  output.shaderKind = SCStageCS;
  output.chipId = sc.SCMapChipId(chip.hwFamily, chip.revision, 0);
  output.code = reinterpret_cast<uint32_t*>(&output.code);  // no buffer yet

  for (const ScOptionValue& row : scOptionsOf(values)) setOption(row.option, row.value);
}

ScDriver::~ScDriver() {
  if (handle) sc.SCDestroy(handle);
  for (const auto& [block, freeBlock] : memory) giveBack(block, freeBlock);
  freePieces();
  for (void* page : pages) host::freeLargePages(page, host::kLargePage);
}

void ScDriver::createCompiler() {
  source.description = reinterpret_cast<SCShaderDescription*>(description.data());
  SCCreateInfo info{};
  info.hwFamily = chip.hwFamily;
  info.hwRevision = chip.revision;
  info.chipId = output.chipId;
  info.one = 1;
  info.client = this;
  info.allocate = Callbacks::allocate;
  info.free = Callbacks::free;
  info.notify = Callbacks::notify;
  info.print = Callbacks::print;
  info.openFile = Callbacks::openFile;
  info.closeFile = Callbacks::closeFile;
  info.writeFile = Callbacks::writeFile;
  info.readFile = Callbacks::readFile;
  info.allocateCode = Callbacks::allocateCode;
  info.allocateZeroed = Callbacks::allocateAt;
  uint32_t spare = 0;
  handle = sc.SCCreate(&info, &spare, 0);
}

// ---- Memory

// Most blocks that the shader compiler asks for are hardly smaller than a piece: thousands for a large kernel. Behind each
// kernel it gives them back, and they wait here for the next one: memory that is new to the process costs more than what
// is done with it. For the same reason they lie in large pages, unless a client has an allocator of its own.
void* ScDriver::allocate(uint32_t size) {
  if (size <= kPiece && size > kPiece / 2)
    if (void* piece = takePiece()) return keep(piece, nullptr);
  void* block = allocFuncOf(compiler)(size);
  if (!block && pieces) freePieces(), block = allocFuncOf(compiler)(size);
  return keep(block, freeFuncOf(compiler));
}

void* ScDriver::allocateZeroed(uint32_t size) {
  void* block = allocate(size);
  return block ? memset(block, 0, size) : nullptr;
}

void* ScDriver::takePiece() {
  if (pieces) return std::exchange(pieces, pieces->next);
  if (allocFuncOf(compiler) != malloc) return allocFuncOf(compiler)(kPiece);
  if (!pageRest) {
    pages.reserve(pages.size() + 1);
    void* page = host::allocateLargePages(host::kLargePage);
    if (!page) return nullptr;
    pages.push_back(page);
    pageRest = host::kLargePage;
  }
  return static_cast<char*>(pages.back()) + (pageRest -= kPiece);
}

void ScDriver::giveBack(void* block, VtcFreeFunc freeBlock) {
  if (freeBlock) freeBlock(block);
  else pieces = new (block) Piece{pieces};
}

void ScDriver::freePieces() {
  if (allocFuncOf(compiler) == malloc) return;
  while (pieces) freeFuncOf(compiler)(std::exchange(pieces, pieces->next));
}

void* ScDriver::keep(void* block, VtcFreeFunc freeBlock) {
  if (!block) return nullptr;
  try {
    memory.emplace(block, freeBlock);
  } catch (...) {
    giveBack(block, freeBlock);
    throw;
  }
  return block;
}

void* ScDriver::allocateOrFail(uint32_t size) {
  void* block = allocateZeroed(size);
  if (!block) throw std::bad_alloc();
  return block;
}

void ScDriver::release(void* block) {
  auto owned = memory.find(block);
  if (owned == memory.end()) return;
  giveBack(block, owned->second);
  memory.erase(owned);
}

// What the last kernel left in the output record.
void ScDriver::releaseResults() {
  release(output.auxiliary);
  output.auxiliary = nullptr;
  output.auxiliarySize = 0;
  release(output.code);
  output.code = reinterpret_cast<uint32_t*>(&output.code);
  output.codeLenInByte = 0;
  release(output.extUserElements);
  output.extUserElements = nullptr;
  output.extUserElementCount = 0;
}

// ---- IL

bool translateIlText(const std::string& text, IlTokens& il) {
  SCExportTable builtIn;
  if (SCCheckCompatibility(kSCVersion, sizeof builtIn) != 0) return false;
  SCGetExportFunctions(&builtIn);

  xlt_client_callbacks callbacks{};
  callbacks.client = &il;
  callbacks.allocate = [](void*, uint32_t size) { return malloc(size); };
  callbacks.free = [](void*, void* block) { ::free(block); };
  callbacks.deliver_output = [](void* client, const void* data, uint32_t size) {
    auto* words = static_cast<const uint32_t*>(data);
    static_cast<IlTokens*>(client)->assign(words, words + size / 4);
    return 0;
  };
  il.clear();
  const xlt_source source{text.c_str(), uint32_t(text.size() + 1)};
  uint8_t flagA = 0, flagB = 0;
  return builtIn.SCTranslateIlText(&source, &callbacks, &flagA, &flagB) && !il.empty();
}

bool ScDriver::ilBinaryToText(const IlTokens& il, std::string& text) {
  printedText.clear();
  if (sc.SCDisassembleIl) sc.SCDisassembleIl(this, il.data(), 4 * il.size(), Callbacks::print);
  text.swap(printedText);
  printedText.clear();
  return !text.empty();
}

bool ScDriver::expandMacros(IlTokens& il) {
  if (il.empty() || (il[0] & 0xFFFF) != kIlMacroOpcode) return true;
  if (!sc.SCExpandIlMacros) return false;
  SCExpandResult result{-1, 0, nullptr, 0};
  sc.SCExpandIlMacros(this, il.data(), il.size(), Callbacks::allocate, 0, &result);
  const bool expanded = (result.status == 0 || result.status == 1) && result.il;
  if (expanded) il.assign(result.il, result.il + result.size / 4);
  release(result.il);
  return expanded;
}

bool ScDriver::compile(const IlTokens& il) {
  releaseResults();
  source.il = il.data();
  source.ilSize = 4 * il.size();
  const uint32_t error = sc.SCCompile(handle, &source, &output);
  problem = error && sc.SCGetErrorString ? sc.SCGetErrorString(error) + std::string("\n") : "";
  return error == SCErrorNone;
}

// ---- Results

std::string ScDriver::isaText() {
  printedText.clear();
  if (sc.SCDumpSourceShader) sc.SCDumpSourceShader(this, &source, Callbacks::print);
  if (sc.SCDumpHwState) sc.SCDumpHwState(this, &output, output.code, nullptr, Callbacks::print);
  if (sc.SCDumpShaderData) sc.SCDumpShaderData(this, &output, Callbacks::print);
  std::string text =
      "ShaderType = IL_SHADER_COMPUTE\nTargetChip = " + std::string(chipTag) + "\n" + printedText;
  printedText.clear();
  return text;
}

// Addresses mean nothing outside the process; only those of blocks that go along have a place in an image.
void ScDriver::dropAddresses(std::vector<uint32_t>& record) const {
  for (const auto& [address, count] : kAddresses)
    if (std::none_of(blocks.begin(), blocks.end(), [&](const Block& b) { return b.addressWord == address; }))
      record[address] = record[address + 1] = record[count] = 0;
}

// The record, then its blocks; the record's addresses become offsets in the image.
std::string ScDriver::isaBinary() const {
  std::vector<uint32_t> record = outputWords;
  std::string image(output.size, '\0');
  for (const Block& block : blocks) {
    record[block.addressWord] = image.size();
    record[block.addressWord + 1] = 0;
    const uint32_t size = block.unit * (block.countWord ? outputWords[block.countWord] : 1);
    if (const auto* data = static_cast<const char*>(addressAt(block.addressWord)); data && size)
      image.append(data, size);
    else
      image.append(size, '\0');
  }
  dropAddresses(record);
  memcpy(image.data(), record.data(), output.size);
  return image;
}

bool ScDriver::loadIsa(std::string_view image) {
  releaseResults();
  uint32_t recordSize = 0;
  if (image.size() < output.size) return false;
  memcpy(&recordSize, image.data(), 4);
  if (recordSize != output.size) return false;

  memcpy(outputWords.data(), image.data(), recordSize);
  dropAddresses(outputWords);
  for (const Block& block : blocks) setAddress(block.addressWord, nullptr);
  for (int i = 0; i < 3; i++)
    if (output.internalConstCount[i] > kConstTableSize || output.definedConstCount[i] > kConstTableSize)
      return false;
  image.remove_prefix(recordSize);
  for (const Block& block : blocks) {
    const uint32_t count = block.countWord ? outputWords[block.countWord] : 1;
    if (count > image.size() / block.unit || (block.capacity && count * block.unit > block.capacity))
      return false;
    const uint32_t size = count * block.unit;
    void* copy = allocateZeroed(std::max({size, block.capacity, 1u}));
    if (!copy) return false;
    memcpy(copy, image.data(), size);
    setAddress(block.addressWord, copy);
    image.remove_prefix(size);
  }
  return true;
}
