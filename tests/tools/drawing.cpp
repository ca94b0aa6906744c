/*
 * Plays driver and chip: compiles the IL programs of a pipeline, runs their machine code in
 * sctest::Executor, rasterizes the triangles itself and gives the picture as text. The constructor
 * splits the text and compiles the programs, some of which need the records of others first. Then
 * draw maps memory, descriptors and constants, runs the stages in front, collects their vertices
 * and gathers covered quads into waves of the pixel program. Global memory moves into an executor
 * and must be moved back after its run; local memory, ring places and counters are members that
 * carry results from stage to stage.
 */
#include "tools/drawing.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <set>
#include <stdexcept>

#include "sc/compile_il.h"
#include "sc/compute_shader.h"
#include "sc/core/switch_list.h"
#include "sc/il_translation.h"
#include "sc/il/layout.h"
#include "sc/interface/stage_dumps.h"
#include "sc/image_model.h"
#include "sc/target/target_info.h"
#include "tools/code_listing.h"

namespace {

// The places are 4 GiB apart, so the high word of an address tells what it belongs to, and a slot
// is found as base + number * kRoom. Address 0 is left for the program's own code, see takeMemory.
// The multiples 13 to 16 are taken further below, for groups that reject triangles.
constexpr uint64_t kBuffers = uint64_t(1) << 32, kConstants = uint64_t(2) << 32, kTables = uint64_t(3) << 32,
                   kPrivate = uint64_t(4) << 32, kImages = uint64_t(5) << 32,
                   kStreamOut = uint64_t(6) << 32, kParameters = uint64_t(7) << 32,
                   kVertexRing = uint64_t(8) << 32, kGeometryRing = uint64_t(9) << 32, kFactors = uint64_t(10) << 32,
                   kOffChip = uint64_t(11) << 32, kFurther = uint64_t(12) << 32, kIndices = uint64_t(17) << 32;
// Indices lie this many slots behind their base, so a program that doesn't add IndexFirst reads
// others than those that are meant.
constexpr uint32_t kFirstIndex = 3;              // that is drawn
constexpr uint32_t kRoom = 0x10000;              // of a buffer, a constant buffer or a table
// Both are fixed, so places follow from numbers alone: the wave that begins with lane n writes
// from n * 16384 bytes on, and stream s begins at s * 16 MiB.
constexpr uint32_t kGeometryItem = 1 << 14, kGeometryRoom = 1 << 24;   // bytes of what a lane emits, and of a stream
constexpr uint32_t kPatchBuffer = 22;            // constants that tell where patches lie in local memory
constexpr uint32_t kRingBuffer = 23;             // … and where streams lie in their ring
constexpr uint32_t kVerticesOnChip = 1 << 15;    // bytes of local memory in front of what geometry programs emit
constexpr uint32_t kSampleTable = 24, kSamplePositions = 25;    // constants that tell where samples lie
constexpr uint32_t kExec = 126, kLanes = sctest::Executor::kLanes;
// Targets below 8 are colours. Positions are counted from 12 and parameters from 32: target 33 is
// parameter 1.
constexpr uint32_t kDepthTarget = 8, kFirstPosition = 12, kFirstParameter = 32;      // of exports

// Values of UserDataElement::dataClass. A further class needs a value here and a case in userData,
// which throws for those that it doesn't know.
enum DataClass : uint32_t {
  Resource = 0, Sampler = 1, ConstBuffer = 2, Uav = 4, FetchShader = 16, ResourceTable = 17, SamplerTable = 19,
  ConstBufferTable = 20, VertexBufferTable = 21, StreamOutTable = 22, UavTable = 23, GlobalTable = 24,
  LdsEsGsSize = 30, PointCount = 34, IndexBase = 36, IndexFirst = 37, IndexLog2Size = 38
};

std::string Number(float value) {
  char text[32];
  snprintf(text, sizeof text, "%g", value == 0 ? 0 : value);
  return text;
}
constexpr auto FloatOf = sctest::ImageModel::FloatOf;
uint32_t BitsOf(float value) {
  uint32_t bits;
  memcpy(&bits, &value, 4);
  return bits;
}
float FloatOfHalf(uint32_t bits) {
  // Cuts off the upper half of the word, which may belong to another channel. 0x3C00 gives 1.
  const uint16_t half = bits;
  _Float16 value;
  memcpy(&value, &half, 2);
  return value;
}

}  // namespace

constexpr uint32_t kKernelMode = 6, kMergedRegisters = 32;     // for user data of both halves
// Indexed by the mode that a program is compiled for: 0 in front of a hull program, 2 in front of
// a geometry program or for groups that reject triangles, 4 right in front of the pixels. A domain
// program has mode 2 or 4, so messages call it a vertex program.
constexpr const char* kStages[] = {"vertex", "hull",  "vertex", "geometry",
                                   "vertex", "pixel", "kernel"};  // by the hardware's

// One program as a client has it.
struct Drawing::Program {
  // One compile can ask for two pieces of code. allocateCode compares the slot that it gets with
  // ownCode, the address of the record's own code field, to tell them apart.
  struct Client : sctest::Client {
    std::vector<uint32_t> copyCode;              // of a geometry program's second program
    const void* ownCode = nullptr;
  } client;
  std::vector<SCShaderDescription> description = std::vector<SCShaderDescription>(1);
  // Room for what the compiler lists; cut to the count that it told when the constructor's last
  // compile is over. A layout that is given back is put at the beginning.
  std::vector<UserDataElement> elements = std::vector<UserDataElement>(1024);
  SC_SRCSHADER source = {};
  std::vector<SCInternalConst> fromDriver = std::vector<SCInternalConst>(16);
  std::vector<SCDefinedConst> defined = std::vector<SCDefinedConst>(16);
  // The records have the fields of SCShaderOutput in common, so code below reads these through
  // vertex whatever the program is. size covers the largest member, and everything else starts as
  // zeros.
  union Record {
    SCShaderOutputVS vertex;
    SCShaderOutputPS pixel;
    SCShaderOutputGS geometry;
    SCShaderOutputHS hull;
    SCShaderOutputCS kernel;
    SCShaderOutputEsGs group;                    // of a program that rejects triangles
    Record() {
      memset(this, 0, sizeof *this);
      vertex.size = sizeof *this;
    }
  } record;
  std::shared_ptr<const SCShaderOutput> pair;    // the record that the client got, if it is a pair's

  // The one that copies what a geometry program has emitted.
  explicit Program(const Program& geometry) {
    // Taken from the geometry program's record, so that one must be compiled before. Whoever
    // compiles it again must make this one again, as the constructor of Drawing does after
    // compileTogether.
    record.vertex = geometry.record.geometry.geometry.copyShader;
    client.code = geometry.client.copyCode;
    registers = geometry.copyRegisters;
    description = geometry.description;
    elements.assign(record.vertex.userElements.ptr, record.vertex.userElements.ptr + record.vertex.userElementCount);
  }

  std::vector<uint32_t> words;                   // of its IL
  std::vector<sc::DbgMap::Place> registers, copyRegisters;   // see WatchedSteps

  bool callsClient() const {                     // to fetch vertices
    return std::any_of(elements.begin(), elements.end(),
                       [](const UserDataElement& element) { return element.dataClass == FetchShader; });
  }

  // Turns IL text into words, describes the stage and compiles. With givesBack it compiles a
  // second time if there is room, now with the layout that the first compile told as the client's
  // own; then the second record counts. Throws if the text can't be translated or a compile fails.
  Program(uint32_t family, const std::string& text, uint32_t mode, const Settings& settings,
          const SCTransformShaderDesc* called) {
    IlTranslation il(text);
    if (!il.good) throw std::runtime_error(il.messages);
    words = il.words;
    uint32_t* const end = il.words.data() + il.words.size();
    // Sets additional bits in tokens of the given opcodes; the low 16 bits of a token are its
    // opcode. The walk starts behind the first two words, and stops at the end or when
    // SkipInstruction gives null.
    for (uint32_t* at = il.words.data() + 2; at && at < end;
         at = const_cast<uint32_t*>(sc::il::SkipInstruction(at, end)))
      for (const auto& [opcode, bits] : settings.tokenBits)
        if ((*at & 0xFFFF) == opcode) *at |= bits;
    SCShaderDescription& stage = description[0];
    sctest::DescribeStage(stage, elements, mode);
    stage.word(53) = kSampleTable, stage.word(54) = kSamplePositions;
    stage.stageFlags = settings.stageFlags;
    if (settings.switches.namesRegisters) stage.stageFlags |= SCStageFlagDebugInfo;
    // Compiled alone, the second half of a pair finds its user data in memory, where start puts
    // them. shareLayout and compileTogether take this flag away again, as both halves have the
    // same registers then.
    if (sc::SCTargetConstants(family).SupportsMergedStages() && (mode == 1 || mode == 3))
      stage.launchModeFlags |= SCLaunchHsGsDataInMemory, stage.numUserDataAvailable = 32;
    if ((mode == 4 || mode == 3) && !settings.streamOut.empty()) {
      stage.stageFlags |= SCStageFlagStreamOut;
      stage.streamOutMode = 1;
      stage.streamOutDeclCount = settings.streamOut.size();
      std::copy(settings.streamOut.begin(), settings.streamOut.end(), stage.streamOutDecls);
      std::copy(std::begin(settings.streamOutStrides), std::end(settings.streamOutStrides), stage.streamOutStrides);
    }
    if (called) stage.transform = *called;
    // Mode 0 gets buffer 26, mode 4 buffer 30. No two programs of a pipeline have the same mode,
    // so the constants that draw writes for one don't go over those of another.
    if (mode != 5 && mode != kKernelMode) stage.constantsBufferId = 26 + mode;    // each program has its own
    stage.word(51) = kPatchBuffer, stage.word(52) = kRingBuffer;
    for (uint32_t i = 0; i < 8; ++i) {
      // With patchesLater the program is compiled for format 4, and the constructor of Drawing
      // puts the words for the wanted format into the code afterwards.
      stage.exportFormats[i] = settings.patchesLater ? 4 : settings.format;
      stage.interpolantUsed[i] = 1;
    }
    // Comes after the fields above, so a word that was asked for wins over them. Among equal words
    // the last one wins; wordOf follows the same rule.
    for (const auto& [word, value] : settings.words) stage.word(word) = value;
    source.description = &stage;
    // Points into il, which lives no longer than this constructor. Whoever compiles later must
    // first point it to the member words, as shareLayout and compileTogether do.
    source.il = il.words.data();
    source.ilSize = 4 * il.words.size();
    std::copy(std::begin(settings.switches.options), std::end(settings.switches.options), source.u32SCOptions);
    // The five lowest bits become a single one, whose place is the level: level 2 gives 4, level 0
    // gives 1.
    source.u32SCOptions[0] = (source.u32SCOptions[0] & ~0x1Fu) | 1u << settings.level;
    source.fConstantsAvailable[1] = ~0u;         // float constants 32 to 63
    compile(family, mode, settings);
    if (settings.givesBack) {
      // A geometry program shares the client's layout with its copy program.
      const SCShaderOutput& copy = record.geometry.geometry.copyShader;
      // Begins a layout that a client might have chosen: what the first compile told, with further
      // elements behind the last register in use. end is the first register that is free.
      std::vector<UserDataElement> all(elements.begin(), elements.begin() + record.vertex.userElementCount);
      uint32_t end = 0;
      for (const UserDataElement& element : all) end = std::max(end, element.start + element.count());
      // Leaves out an element whose class and number are there already. Otherwise it goes to the
      // next aligned register: with end at 5 and an alignment of 2 it starts at 6.
      const auto add = [&](UserDataElement element, uint32_t alignment) {
        const auto isSame = [&](const UserDataElement& e) {
          return e.dataClass == element.dataClass && e.id == element.id;
        };
        if (std::any_of(all.begin(), all.end(), isSame)) return;
        element.start = (end + alignment - 1) & -alignment, end = element.start + element.count();
        all.push_back(element);
      };
      // Private memory may be asked for, and then not needed.
      if (end + 2 <= stage.numUserDataAvailable) add({GlobalTable, 0, 0, 2, 0}, 1);
      if (mode == 3 && !settings.forgetsCopies)
        for (uint32_t i = 0; i < copy.userElementCount; ++i) add(copy.userElements.ptr[i], 2);
      if (end <= stage.numUserDataAvailable) {   // else nobody could lay out both
        // The second compile reads the layout from elements, through the pointer that the
        // description has. It starts with an empty record, as the old one is full of the first
        // compile's results.
        std::copy(all.begin(), all.end(), elements.begin());
        stage.launchModeFlags |= SCLaunchExternalInterface;
        stage.userElementCapacity = all.size();
        record = Record();
        compile(family, mode, settings);
      }
    }
    // From here on elements holds just what the compiler told. changeRecord comes after the
    // compiles, so a test can alter what this driver believes without altering the code. A pair's
    // record is taken apart last, so that it is the altered one.
    elements.resize(record.vertex.userElementCount);
    if (settings.changeRecord) settings.changeRecord(&record.vertex);
    if (sc::SCTargetConstants(family).SupportsMergedStages() && mode == 2 && stage.mergedStage) TakeVertexPart();
  }

  // Creates a compiler for the chip, runs it once over source and destroys it. Fills record, the
  // code in client and the places of registers. Any failure throws, and so does memory that the
  // compiler keeps.
  void compile(uint32_t family, uint32_t mode, const Settings& settings) {
    // Bits 8 to 15 name the vertex buffer that an input comes from: input 2 gets 2 << 8 | 6, and
    // fetchCode then reads descriptor 2, which lies 32 bytes into the table.
    for (uint32_t i = 0; i < 32; ++i) record.vertex.inputMapping[i] = mode == 4 || mode == 2 || !mode ? 6 | i << 8 : 0;
    record.vertex.internalConstCapacity[0] = fromDriver.size();
    record.vertex.internalConsts[0] = fromDriver.data();
    record.vertex.definedConstCapacity[0] = defined.size();
    record.vertex.definedConsts[0] = defined.data();

    SCExportTable table;
    SCGetExportFunctions(&table);
    SCCreateInfo info = client.Info();
    info.chipId = sc::kChipFamilies[family].chipId;
    // These callbacks do no work: opening a file gives null, and reading or writing one gives 0.
    info.notify = [](void*) { return 0; };
    info.openFile = [](void*, const char*, int) -> void* { return nullptr; };
    info.closeFile = [](void*, void*) { return true; };
    info.writeFile = [](void*, void*, const void*, uint32_t, uint32_t) { return 0u; };
    info.readFile = [](void*, void*, void*, uint32_t) { return 0u; };
    client.ownCode = &record.vertex.code;
    // The size comes in bytes, the vector holds words. The compiler gets the vector's own storage,
    // so the code is in place when the compile is over and needn't be copied.
    info.allocateCode = [](void* self, uint32_t size, void* slot) -> void* {
      Client* client = static_cast<Client*>(static_cast<sctest::Client*>(self));
      std::vector<uint32_t>& code = slot == client->ownCode ? client->code : client->copyCode;
      code.resize(size / 4);
      return code.data();
    };
    client.failAt = settings.failAt;
    void* handle = table.SCCreate(&info, this, 0);
    // client.live tells of memory that is still held. It is looked at after a failed creation as
    // well as after SCDestroy, and a leak is reported ahead of the failure itself.
    if (!handle && client.live) throw std::runtime_error("memory isn't returned");
    if (!handle) throw std::runtime_error("the shader compiler can't be created");
    sc::Compiler* compiler = static_cast<sc::Compiler*>(handle);
    // Set on the compiler object between SCCreate and SCCompile, because the steps look at them
    // while they run.
    compiler->verifySteps = true;
    compiler->switches.always = settings.switches.switches;
    if (settings.steps) compiler->pipeline = settings.steps;
    sctest::WatchedSteps steps;
    compiler->watcher = &steps;
    const uint32_t error = table.SCCompile(handle, &source, &record.vertex);
    // Copied before SCDestroy, for the message below: afterwards the compiler that holds them is
    // gone.
    const std::string step = compiler->step ? compiler->step : "";
    const uint32_t internal = compiler->errorCode;
    registers = std::move(steps.registers), copyRegisters = std::move(steps.copyRegisters);
    table.SCDestroy(handle);
    if (client.live) throw std::runtime_error("memory isn't returned");
    // With givesBack this is left out, as the same programs are usually compiled without it, too.
    // After an error the text goes into the exception, and comes here as well if a step was to be
    // printed.
    if (!settings.givesBack && (!steps.printAfter.empty() || !error)) fputs(client.printed.c_str(), stderr);
    if (error)
      throw std::runtime_error(client.printed + "the " + kStages[mode] +
                               " program doesn't compile: " + table.SCGetErrorString(error) + " (" +
                               std::to_string(internal) + " in \"" + step + "\")");
  }

  // Its record is that of a pair; the rest of this file knows vertex programs.
  void TakeVertexPart() {
    // Copied first, because record is a union and writing vertex runs over group. pair keeps the
    // whole for records(). The resources of the geometry stage are put where those of a vertex
    // program are looked for, so resourcesOf and runGroups need no case of their own.
    const SCShaderOutputEsGs group = record.group;
    pair = std::make_shared<SCShaderOutputEsGs>(group);
    SCShaderOutputVS& vertex = record.vertex = group.geometry.copyShader;
    static_cast<SCShaderOutput&>(vertex) = group;
    vertex.inputCount = group.inputCount;
    std::copy(std::begin(group.inputMapping), std::end(group.inputMapping), vertex.inputMapping);
    std::copy(std::begin(group.sgpr_mod), std::end(group.sgpr_mod), vertex.sgpr_mod);
    std::copy(std::begin(group.vgpr_mod), std::end(group.vgpr_mod), vertex.vgpr_mod);
    vertex.SPI_SHADER_POS_FORMAT = group.SPI_SHADER_POS_FORMAT;
    vertex.PA_CL_VS_OUT_CNTL = group.PA_CL_VS_OUT_CNTL;
    vertex.SPI_SHADER_PGM_RSRC2_VS = group.geometry.SPI_SHADER_PGM_RSRC2_GS;
  }
};

// Cuts the text into programs, finds out how many inputs and corners there are, and compiles in
// the order in which one record is needed for the next: the pixel program first, then vertex,
// hull, domain and geometry program. The copy program comes out of the geometry program's record.
// A kernel is compiled after the vertex program that it calls.
Drawing::Drawing(uint32_t family, const std::string& ilText, const Settings& settings)
    : family_(family), settings_(settings) {
  // In the order of the pipeline; what is missing is empty.
  enum { Vertex, Hull, Domain, Geometry, Pixel, Count };
  const bool hasKernel = ilText.find("\nil_cs") != ilText.npos;
  const char* const kBegins[] = {"il_vs", "il_hs", "il_ds", "il_gs", hasKernel ? "il_cs" : "il_ps"};
  std::string texts[Count];
  // A program reaches from its il_ to the next one at the beginning of a line. find gives the
  // place of the newline, so one is added, but not to npos, which ends the loop.
  for (size_t at = ilText.find("il_"), next; at != ilText.npos; at = next) {
    next = ilText.find("\nil_", at);
    next += next != ilText.npos;
    // Becomes Count if no beginning fits, and also if this place or a later one is taken already.
    // So a program that comes twice or too late ends in the same error as an unknown one.
    size_t which = 0;
    while (which < Count && ilText.compare(at, 5, kBegins[which])) ++which;
    for (size_t later = which; later < Count; ++later)
      if (!texts[later].empty()) which = Count;
    if (which >= Count) throw std::runtime_error("the programs aren't in the order of the pipeline");
    texts[which] = ilText.substr(at, next == ilText.npos ? next : next - at);
  }
  const bool hasHull = !texts[Hull].empty(), hasGeometry = !texts[Geometry].empty();
  // The last test holds if just one of hull and domain program is there; both or neither are fine.
  if (texts[Vertex].empty() || texts[Pixel].empty() || hasHull == texts[Domain].empty())
    throw std::runtime_error("a vertex and a pixel program are missing, or one of hull and domain program");
  // Numbers of vertex and instance aren't fetched, nor what the hardware knows of them.
  for (const char* declaration : {"\ndcl_input_", "\ndclv_"})
    for (size_t at = 0; (at = texts[Vertex].find(declaration, at)) != ilText.npos; ++at) {
      const size_t reg = texts[Vertex].find(" v", at);
      const std::string usage = texts[Vertex].substr(at + strlen("\ndcl_input_"), 8);
      const bool isKnown = usage == "vertexid" || usage == "instance" || usage == "vertexva" || usage == "primitiv";
      // The highest register gives the count, so v0 and v2 alone make 3, and a buffer is expected
      // for the gap, too. Buffers behind these are UAVs.
      if (!isKnown) inputCount_ = std::max<uint32_t>(inputCount_, atoi(&texts[Vertex][reg + 2]) + 1);
    }
  // line_adj stands in front of line because the shorter name is found in the longer one, too. As
  // long as patchSize_ is 3 the search goes on, so the first hit stays, and triangles without
  // neighbours keep the 3.
  const std::pair<const char*, uint32_t> kPrimitives[] = {{"point", 1}, {"line_adj", 4}, {"line", 2}, {"triangle_adj", 6}};
  const std::string takes = "dcl_input_primitive_", patch = takes + "patch";
  for (const auto& [name, vertices] : kPrimitives)
    if (patchSize_ == 3 && texts[Geometry].find(takes + name) != ilText.npos) patchSize_ = vertices;
  // The number stands right behind the word: dcl_input_primitive_patch4 gives four corners.
  if (const size_t at = texts[Geometry].find(patch); at != ilText.npos) patchSize_ = atoi(&texts[Geometry][at + patch.size()]);
  const uint32_t last = hasGeometry ? Geometry : hasHull ? Domain : Vertex;      // in front of the pixel program
  // Stream-out and the words without a stage belong to the last program in front of the pixels.
  // Behind them go the words for "all", then those of the stage, whose name is cut out of il_vs as
  // vs. Where a word comes twice the later one wins, so the stage has the last say. The result is
  // null where there is no such program.
  auto compile = [&](uint32_t which, uint32_t mode) {
    Settings own = settings_;
    if (which != last) own.streamOut.clear(), own.words.clear();
    for (const std::string& stage : {std::string("all"), texts[which].substr(std::min<size_t>(3, texts[which].size()), 2)})
      if (const auto words = own.wordsOf.find(stage); words != own.wordsOf.end())
        own.words.insert(own.words.end(), words->second.begin(), words->second.end());
    if (hasKernel) own.switches.TurnOn("SCOption_DISPATCH_DRAW");
    SCTransformShaderDesc called = {};
    if (hasKernel && which == Pixel) called = calledProgram();
    return texts[which].empty() ? nullptr : std::make_unique<Program>(family, texts[which], mode, own, &called);
  };
  if (rejectsTriangles()) {                      // what a driver has to say about it, unless a test does
    // Put in front, so words that were asked for come later and win. They make one stream, 4096
    // bytes for positions, 1024 bytes for a stream's triangles, and 16 bytes from one stream's
    // count to the next. mapGroups and takeGroup read them back with wordOf.
    std::vector<std::pair<uint32_t, uint32_t>>& words = settings_.words;
    words.insert(words.begin(), {{1, 1}, {3699, 8}, {3700, 16}, {3701, 16 * 256}, {3702, 4 * 256}, {3703, 16}});
  }
  const bool toGroups = hasGeometry || (sc::SCTargetConstants(family).SupportsMergedStages() && rejectsTriangles());
  if (!hasKernel) {                              // which halves share a parameter: its record tells the program in front
    pixel_ = compile(Pixel, 5);
    const SCShaderOutputPS& record = pixelRecord();
    // The description takes the address in two halves. So the pixel program's record must exist,
    // and stay where it is, while the programs in front are compiled.
    const uint64_t place = reinterpret_cast<uintptr_t>(record.inputMapping);
    std::vector<std::pair<uint32_t, uint32_t>>& words = settings_.words;
    words.insert(words.begin(), {{3683, record.inputCount}, {3684, uint32_t(place)}, {3685, uint32_t(place >> 32)}});
  }
  // The mode says where the results go: 0 to a hull program, 2 to a geometry program or a group
  // that rejects triangles, 4 to the pixels.
  vertex_ = compile(Vertex, hasHull ? 0 : toGroups ? 2 : 4);
  hull_ = compile(Hull, 1);
  // The domain program is told how many bytes of constants a patch has: 16 for each that the hull
  // program's record counts. So the hull program must come first.
  if (hull_) settings_.wordsOf["ds"].push_back({3735, 16 * hullRecord().hull.numPatchConst});
  domain_ = compile(Domain, toGroups ? 2 : 4);
  geometry_ = compile(Geometry, 3);
  // Compiles the halves of a pair again with one layout for both. This comes before the copy
  // program is made, which takes its code and record from the geometry program.
  if (hasPairs() && settings.givesBack && !settings.together && !isOn(sc::Switch::SplitUserData)) {
    if (hull_) shareLayout(*vertex_, *hull_);
    if (geometry_) shareLayout(domain_ ? *domain_ : *vertex_, *geometry_);
  }
  if (geometry_) copy_ = std::make_unique<Program>(*geometry_);
  if (hasKernel) kernel_ = compile(Pixel, kKernelMode);
  // Replaces code and records of both halves. The copy program made above belongs to the old ones,
  // so it is made again.
  if (settings.together && hasPairs()) {
    if (hull_) compileTogether(*vertex_, *hull_);
    if (geometry_) compileTogether(domain_ ? *domain_ : *vertex_, *geometry_);
    if (geometry_) copy_ = std::make_unique<Program>(*geometry_);
  }
  if (!settings.patchesLater) return;
  const SCShaderOutputPS& record = pixelRecord();
  // A position of ~0u marks a patch that isn't there; others count words of the code. The words
  // for the chosen format go over those that were compiled for format 4.
  for (uint32_t table = 0; table < 2; ++table)
    for (const SCExportPatch& patch : record.exportPatch[table])
      if (patch.position != ~0u)
        std::copy_n(patch.words[settings.format], record.exportPatchCount[table],
                    pixel_->client.code.begin() + patch.position);
}
Drawing::~Drawing() = default;

// Both halves of a wave find all data at the same places. Empty: there is no room for that.
std::vector<UserDataElement> Drawing::commonLayout(const Program& first, const Program& second) {
  // The first program's elements stay where they are. Those that just the second one has go behind
  // them, to registers divisible by four: after an end of 6 the next one starts at 8. Class and
  // number tell whether two elements are the same. If more than 32 registers are needed the result
  // is empty, and shareLayout leaves both programs as they were.
  std::vector<UserDataElement> all = first.elements;
  uint32_t end = 0;
  for (const UserDataElement& element : all) end = std::max(end, element.start + element.count());
  for (UserDataElement element : second.elements) {
    const auto isSame = [&](const UserDataElement& e) { return e.dataClass == element.dataClass && e.id == element.id; };
    if (std::any_of(all.begin(), all.end(), isSame)) continue;
    element.start = (end + 3) & ~3u, end = element.start + element.count();
    all.push_back(element);
  }
  if (end > kMergedRegisters) all.clear();
  return all;
}

// The first one must leave the second one's data there.
void Drawing::shareLayout(Program& first, Program& second) {
  const std::vector<UserDataElement> all = commonLayout(first, second);
  if (all.empty()) return;
  for (Program* program : {&first, &second}) {
    program->elements = all;
    SCShaderDescription& stage = program->description[0];
    // Taken after elements was assigned, as that may move its storage and leave an older pointer
    // behind.
    stage.userElements = program->elements.data(), stage.userElementCapacity = all.size();
    stage.launchModeFlags = (stage.launchModeFlags & ~SCLaunchHsGsDataInMemory) | SCLaunchExternalInterface;
    stage.numUserDataAvailable = kMergedRegisters;
    // The IL that the constructor has compiled is gone, so the program's own copy serves here. The
    // record is emptied, since compile fills in capacities and expects no old results.
    program->source.il = program->words.data();
    program->record = Program::Record();
    program->compile(family_, stage.hwStageMode, settings_);
  }
}

// As above, but both at once. Then all code and all user data are the first one's.
void Drawing::compileTogether(Program& first, Program& second) {
  // Keeps each piece of code under the address that the compiler was given. places holds the slots
  // in use: a second request for the same slot gets null until the first piece is released.
  struct Client : sctest::Client {
    std::map<void*, std::vector<uint32_t>> buffers;
    std::set<const void*> places;                // that have one
  } client;
  union Record {
    SCShaderOutputLsHs hull;
    SCShaderOutputEsGs geometry;
    Record() {
      memset(this, 0, sizeof *this);
      hull.size = sizeof *this;
    }
  } record;
  client.failAt = settings_.failGroupAt;
  SCCreateInfo info = client.Info();
  info.chipId = 16;
  info.allocateCode = [](void* self, uint32_t size, void* slot) -> void* {
    Client* client = static_cast<Client*>(static_cast<sctest::Client*>(self));
    if (!client->places.insert(slot).second) return nullptr;
    std::vector<uint32_t> code(size / 4);
    // Taken before the move. A moved vector hands on its storage, so this address still belongs to
    // the buffer that is kept under it.
    void* const place = code.data();
    client->buffers[place] = std::move(code);
    return place;
  };
  info.releaseCode = [](void* self, void* place, void* slot) {
    Client* client = static_cast<Client*>(static_cast<sctest::Client*>(self));
    client->buffers.erase(place), client->places.erase(slot);
  };
  const bool isHull = &second == hull_.get();
  std::vector<UserDataElement> own;              // the client's layout
  // Stays empty unless a layout is to be given back, or if there is no room for a common one; then
  // the compiler chooses.
  if (settings_.givesBack && !isOn(sc::Switch::SplitUserData)) own = commonLayout(first, second);
  // Both halves read the first one's buffer of constants, see constantsBufferId below. An element
  // that names the second one's buffer is renamed to match.
  for (UserDataElement& element : own)           // both have one buffer of constants then
    if (element.dataClass == ConstBuffer && element.id == second.description[0].constantsBufferId)
      element.id = first.description[0].constantsBufferId;
  for (Program* program : {&first, &second}) {
    // The given layout comes first and is filled up to 1024 elements. The capacity set below says
    // how many count: those given, or, without a layout, the whole room for the compiler's own.
    program->elements = own;
    program->elements.resize(1024);
    program->description[0].userElements = program->elements.data();
    uint32_t& flags = program->description[0].launchModeFlags;
    flags &= ~(SCLaunchHsGsDataInMemory | SCLaunchExternalInterface);
    if (!own.empty()) flags |= SCLaunchExternalInterface;
    program->description[0].userElementCapacity = own.empty() ? program->elements.size() : own.size();
    program->description[0].numUserDataAvailable = kMergedRegisters;
    program->description[0].constantsBufferId = first.description[0].constantsBufferId;
    program->source.il = program->words.data();
    program->source.description = program->description.data();
  }
  SCShaderOutput& told = isHull ? static_cast<SCShaderOutput&>(record.hull) : record.geometry;
  // The group has one record, so the constants of both programs come in one list, and that is
  // stored with the first program. second.defined is made a copy of it further below, since draw
  // goes through the programs one by one.
  told.internalConstCapacity[0] = first.fromDriver.size(), told.internalConsts[0] = first.fromDriver.data();
  told.definedConstCapacity[0] = first.defined.size(), told.definedConsts[0] = first.defined.data();
  for (uint32_t i = 0; i < 32; ++i) (isHull ? record.hull.inputMapping : record.geometry.inputMapping)[i] = 6 | i << 8;
  // The place in the array chooses the kind of pair: the first is for a vertex and a hull program,
  // the second for a geometry program with the one in front of it.
  SCShaderOutput* const outputs[4] = {isHull ? &record.hull : nullptr, isHull ? nullptr : &record.geometry, nullptr,
                                      nullptr};
  SC_SRCSHADER* const inputs[2] = {&first.source, &second.source};
  uint32_t error;
  {
    // In a block of its own, so that the compiler is destroyed and has given back its memory
    // before client.live is checked.
    sc::Compiler compiler(info, family_);
    if (!compiler.errorCode) compiler.CreateChip();
    compiler.verifySteps = true;
    compiler.switches.always = settings_.switches.switches;
    if (settings_.steps) compiler.pipeline = settings_.steps;
    sctest::WatchedSteps steps;
    compiler.watcher = &steps;
    error = compiler.errorCode ? compiler.errorCode : compiler.CompileGroup(outputs, inputs, 2);
    first.registers = std::move(steps.registers), second.copyRegisters = std::move(steps.copyRegisters);
  }
  // After an error no code may be left either. After success the buffers stay, because the
  // programs are copied out of them below.
  if (client.live || (error && !client.buffers.empty())) throw std::runtime_error("memory isn't returned");
  if (error) throw std::runtime_error(client.printed + "the group doesn't compile: " + std::to_string(error));
  fputs(client.printed.c_str(), stderr);
  // Comes to 1 if both halves share one piece of code: a geometry pair has two buffers then, and
  // the copy program's is taken off.
  codeBuffers = client.buffers.size() - !isHull;         // the copy program has one, too
  SCShaderOutput& common = isHull ? static_cast<SCShaderOutput&>(record.hull) : record.geometry;
  if (settings_.changeRecord) settings_.changeRecord(&common);
  // The joined code becomes the first program's. The second one's is emptied, so startPair adds
  // nothing behind it.
  first.client.code = client.buffers.at(common.code.ptr);
  second.client.code.clear();
  second.defined = first.defined;
  // Both records get the common part, and both programs point to one pair, by which records()
  // knows that it has been shown. The other fields are copied one by one to where the functions
  // below look for them: inputs and registers in the first program's vertex record, the rest in
  // the second one's.
  SCShaderOutputVS& vertex = first.record.vertex;
  static_cast<SCShaderOutput&>(vertex) = common;
  static_cast<SCShaderOutput&>(second.record.vertex) = common;
  first.elements.resize(common.userElementCount);
  second.elements.clear();
  if (isHull) first.pair = std::make_shared<SCShaderOutputLsHs>(record.hull);
  else first.pair = std::make_shared<SCShaderOutputEsGs>(record.geometry);
  second.pair = first.pair;
  if (isHull) {
    vertex.inputCount = record.hull.inputCount, vertex.lsStride = record.hull.lsStride;
    vertex.vgprCompCnt = record.hull.vgprCompCnt;
    std::copy(std::begin(record.hull.inputMapping), std::end(record.hull.inputMapping), vertex.inputMapping);
    second.record.hull.hull = record.hull.hull;
    return;
  }
  std::copy(std::begin(record.geometry.sgpr_mod), std::end(record.geometry.sgpr_mod), vertex.sgpr_mod);
  std::copy(std::begin(record.geometry.vgpr_mod), std::end(record.geometry.vgpr_mod), vertex.vgpr_mod);
  vertex.inputCount = record.geometry.inputCount, vertex.esGsRingItemSize = record.geometry.esGsRingItemSize;
  // Bits 16 and 17 of this register count the registers that the first half starts with; fill cuts
  // the start values to them.
  vertex.vgprCompCnt = record.geometry.geometry.SPI_SHADER_PGM_RSRC2_GS >> 16 & 3;
  std::copy(std::begin(record.geometry.inputMapping), std::end(record.geometry.inputMapping), vertex.inputMapping);
  second.record.geometry.geometry = record.geometry.geometry;
  second.client.copyCode = client.buffers.at(record.geometry.geometry.copyShader.code.ptr);
}

const SCShaderOutputVS& Drawing::vertexRecord() const {
  // The program that feeds the pixels: the copy program if there is one, else the domain program,
  // else the vertex program. ringRecord leaves the copy program out, because it is asked for what
  // fills the ring in front of a geometry program.
  return (copy_ ? copy_ : domain_ ? domain_ : vertex_)->record.vertex;
}
const SCShaderOutputVS& Drawing::ringRecord() const { return (domain_ ? domain_ : vertex_)->record.vertex; }
const SCShaderOutputHS& Drawing::hullRecord() const { return hull_->record.hull; }
const SCShaderOutputGS& Drawing::geometryRecord() const { return geometry_->record.geometry; }
const SCShaderOutputPS& Drawing::pixelRecord() const { return pixel_->record.pixel; }

// Works out a switch without a compiler at hand, from what is forced, the defaults of the chip and
// the options. The driver's side needs this for switches that change its own work, such as
// LsVgprWorkaround in runPatches.
bool Drawing::isOn(sc::Switch s) const {
  sc::CompilerSwitches switches(family_);
  switches.always = settings_.switches.switches;
  switches.SetupDefaultSwitches();
  switches.SetupStageSwitches(settings_.switches.options);
  return switches.IsSwitchOn(s);
}

std::string Drawing::listing() const {
  std::string text;
  const std::pair<const Program*, const char*> programs[] = {
      {vertex_.get(), "vertex"}, {hull_.get(), "hull"},   {domain_.get(), "domain"}, {geometry_.get(), "geometry"},
      {copy_.get(), "copy"},     {pixel_.get(), "pixel"}, {kernel_.get(), "kernel"}};
  for (const auto& [program, name] : programs) {
    if (!program) continue;
    text += listCode(family_, program->client.code, name, program->registers);
  }
  return text;
}

std::string Drawing::records() const {
  std::string text;
  // Gets the text piece by piece. A piece of more than 255 characters is cut.
  const SCPrintCallback print = [](void* to, const char*, const char* format, va_list arguments) -> uint32_t {
    char line[256];
    vsnprintf(line, sizeof line, format, arguments);
    *static_cast<std::string*>(to) += line;
    return 0;
  };
  const SCShaderOutput* shown = nullptr;
  for (const std::unique_ptr<Program>* program : {&vertex_, &hull_, &domain_, &geometry_, &pixel_, &kernel_}) {
    if (!*program) continue;
    const Program::Record& record = (*program)->record;
    const SCShaderOutput& all = record.vertex;
    const SCShaderOutput* const pair = (*program)->pair.get();
    // Halves that were compiled together have the same pair and follow each other in this list,
    // missing programs aside. So a comparison with the one shown last is enough to print it once.
    if (!pair || pair != shown) sc::SCDumpShaderData(&text, pair ? pair : &all, print);
    shown = pair;
    // What that leaves out
    auto say = [&text](const char* name, uint32_t value) { text += "; " + std::string(name) + " = " + std::to_string(value) + "\n"; };
    say("auxFlag1", all.auxFlag1), say("auxFlag2", all.auxFlag2), say("clampMode", all.clampMode);
    say("modeFlag13", all.modeFlag13), say("hwStageMode", all.hwStageMode), say("firstUserSgpr", all.firstUserSgpr);
    if (all.shaderKind == SCStageVS || all.shaderKind == SCStageDS)
      say("vsFlagA", record.vertex.vsFlagA), say("noExports", record.vertex.noExports);
    if (all.shaderKind == SCStageHS)
      for (uint32_t setting : record.hull.hull.tessSetting) say("tessSetting", setting);
  }
  return text;
}

// ---- What the driver puts into registers and tables

std::vector<uint32_t> Drawing::bufferWords(size_t i) const {
  constexpr uint32_t kFormat = 0x74FAC;
  // Buffers that weren't given have 0 bytes. The first inputCount_ hold vertices of 16 bytes, and
  // chips that don't count bytes want the number of records for them: 48 bytes are 3 there and 48
  // elsewhere. UAVs have no stride and are counted in bytes. The stride shares a word with the
  // upper bits of the address.
  const uint64_t address = kBuffers + i * kRoom;
  const uint32_t bytes = i < buffers_.size() ? buffers_[i]->size : 0, stride = i < inputCount_ ? 16 : 0;
  const bool counted = stride && !sc::SCTargetConstants(family_).UsesByteRecordCount();
  return {uint32_t(address), uint32_t(address >> 32) | stride << 16, counted ? bytes / stride : bytes, kFormat};
}

std::vector<uint32_t> Drawing::userData(const Program& program, const UserDataElement& element) const {
  const auto pointer = [](uint64_t address) {
    return std::vector<uint32_t>{uint32_t(address), uint32_t(address >> 32)};
  };
  // Gives the words for one element of a layout; start fills them up with zeros to the element's
  // size. The addresses of tables must agree with where draw, mapRings and mapGroups write: table
  // n begins at kTables + n * kRoom, and number 5 is the global one.
  switch (element.dataClass) {
    case ConstBuffer: {
      const auto buffer = sctest::Executor::BufferDescriptor(family_, kConstants + element.id * kRoom, kRoom, 16);
      return {buffer.begin(), buffer.end()};
    }
    // UAVs follow the vertex inputs among the buffers: with two inputs, UAV 0 is buffers_[2].
    case Uav: return bufferWords(inputCount_ + element.id);
    case Resource: {
      // An image that wasn't given is eight zeros. The words of the others follow
      // sctest::ImageModel, with its flag that marks an image.
      if (element.id >= images_.size()) return std::vector<uint32_t>(8);
      const Argument& a = *images_[element.id];
      const uint64_t address = kImages + element.id * kRoom;
      return {uint32_t(address), uint32_t(address >> 32), uint32_t(a.extent[0]),
              uint32_t(a.extent[1]) | sctest::ImageModel::kIsImage,
              uint32_t(a.extent[2]), a.axes + 8u * a.isArray, a.order, a.channelType};
    }
    case Sampler: return {sctest::ImageModel::Normalized | sctest::ImageModel::Repeat, 0, 0, 0};
    case FetchShader: return pointer(fetchPlace_);
    case VertexBufferTable: return pointer(kTables);
    case ConstBufferTable: return pointer(kTables + kRoom);
    case UavTable: return pointer(kTables + 2 * kRoom);
    case ResourceTable: return pointer(kTables + 3 * kRoom);
    case SamplerTable: return pointer(kTables + 4 * kRoom);
    case GlobalTable: return pointer(kTables + 5 * kRoom);
    case StreamOutTable: return pointer(kTables + 6 * kRoom);
    case LdsEsGsSize: return {kVerticesOnChip};
    case PointCount: return {hullRecord().hull.numInputCP};
    case IndexBase: return pointer(kIndices);
    case IndexFirst: return {kFirstIndex};
    // The width goes over as a power of two: 1, 2 and 4 bytes give 0, 1 and 2.
    case IndexLog2Size: return {uint32_t(__builtin_ctz(settings_.indexBytes))};
  }
  throw std::runtime_error("the program wants user data of class " + std::to_string(element.dataClass));
}

uint32_t Drawing::resourcesOf(const Program& program) const {
  // Which register speaks for a program depends on its stage and on how it was compiled. A first
  // half that was joined with its second one answers with the register of the second one's stage,
  // as there is one program for both then. What is left has a register of the vertex stage.
  if (&program == pixel_.get()) return program.record.pixel.SPI_SHADER_PGM_RSRC2_PS;
  if (&program == kernel_.get()) return program.record.kernel.COMPUTE_PGM_RSRC2;
  const bool isJoined = settings_.together && hasPairs();
  if (&program == hull_.get() || (isJoined && hull_ && &program == vertex_.get()))
    return hullRecord().hull.SPI_SHADER_PGM_RSRC2_HS;
  if (&program == geometry_.get() || (isJoined && geometry_ && &program != copy_.get()))
    return geometryRecord().geometry.SPI_SHADER_PGM_RSRC2_GS;
  return program.record.vertex.SPI_SHADER_PGM_RSRC2_VS;
}

// Sets the modes and the user data of the first wave, and maps private memory if the program wants
// some. Returns how many registers of user data the chip loads. In waves with a single program,
// what the chip adds itself goes right behind them, so callers count on from there.
uint32_t Drawing::start(const Program& program, sctest::Executor& executor) const {
  sctest::Executor::Wave& wave = executor.waves[0];
  const SCShaderOutput& record = program.record.vertex;
  wave.mode = record.FloatMode | record.clampMode << 8 | record.IeeeMode << 9 | record.modeFlag13 << 23;
  // Such a program finds its data in memory at kFurther; startPair puts that address into the
  // first two scalar registers.
  const bool isInMemory =
      program.description[0].launchModeFlags & SCLaunchHsGsDataInMemory && record.firstUserSgpr == 8;
  const uint32_t resources = resourcesOf(program);
  // Five bits of the resources count the registers, and chips with pairs have a sixth one at bit
  // 28. Data for registers beyond the count isn't loaded, so a layout that doesn't agree with the
  // register shows.
  const uint32_t loaded = (resources >> 1 & 31) | (hasPairs() ? (resources >> 28 & 1) << 5 : 0);
  for (const UserDataElement& element : program.elements) {
    const std::vector<uint32_t> data = userData(program, element);
    for (uint32_t i = 0; i < element.count(); ++i) {
      const uint32_t place = element.start + i, value = i < data.size() ? data[i] : 0;
      if (isInMemory) executor.memory.Word(kFurther + 4 * place) = value;
      else if (place < loaded) wave.scalar[record.firstUserSgpr + place] = value;
    }
  }
  // ScratchSize counts dwords of a lane, so this is enough for one wave. startPair maps it again
  // when there are more.
  if (record.ScratchSize) {
    executor.memory.Map(kPrivate, record.ScratchSize * 4 * kLanes);
    executor.privateMemory = kPrivate;
  }
  return loaded;
}

// A lane's first registers: the chip fills them up to the one that the record names, counted from the program's own
// first one.
static void fill(sctest::Executor::Wave& wave, uint32_t lane, uint32_t first, uint32_t last,
                 std::initializer_list<uint32_t> values) {
  // Values beyond last are dropped: with last at 1, just the first two of four are set. So a
  // program that reads more than its record names doesn't find the value there.
  uint32_t i = 0;
  for (uint32_t value : values) {
    if (i <= last) wave.vector[first + i][lane] = value;
    ++i;
  }
}

// Its register names room for one vertex; the driver knows how many a group has.
uint32_t Drawing::roomOf(const Program& program) const {
  // Bytes of local memory for one vertex, out of a field of the resources. Where that lies depends
  // on the stage and on whether the halves were joined. It counts granules: if their log2 were 9,
  // a field of 2 would mean 1024 bytes.
  const sc::SCTargetConstants target(family_);
  const bool isLocal = hull_ && &program == vertex_.get(), isJoined = settings_.together && hasPairs();
  const uint32_t shift = isJoined ? (isLocal ? target.GetLdsSizeShiftMergedLocalHull()
                                             : target.GetLdsSizeShiftMergedExportGeometry())
                                  : (isLocal ? target.GetLdsSizeShiftLocal() : target.GetLdsSizeShiftExport());
  constexpr uint32_t kMost = 3;                    // granules for a vertex: more would have too many registers
  return (resourcesOf(program) >> shift & kMost) << target.GetLdsGranuleLog2();
}

// Local memory of a group, as far as somebody has asked for it. What lies there goes on to the next program.
void Drawing::giveLocalMemory(sctest::Executor* executor, uint32_t bytes) const {
  // Cut to what lds_ has, so that takeLocalMemory can copy everything back without running over
  // its end. What lies behind these bytes stays in lds_ as it was.
  executor->lds.assign(lds_.begin(), lds_.begin() + std::min<size_t>(bytes, lds_.size()));
  executor->AllowUnwrittenLocalMemory();
}
void Drawing::takeLocalMemory(const sctest::Executor& executor) {
  std::copy(executor.lds.begin(), executor.lds.end(), lds_.begin());
}

// The client's own code: reads each vertex's data as the record's mapping says.
std::vector<uint32_t> Drawing::fetchCode(const Program& program) const {
  // Writes the code as text, which sctest::ComputeShader encodes. The pair of registers in which
  // the program gets the address of this code is also the one through which the code returns.
  uint32_t address = 0, table = 0;
  for (const UserDataElement& element : program.elements) {
    if (element.dataClass == FetchShader) address = program.record.vertex.firstUserSgpr + element.start;
    if (element.dataClass == VertexBufferTable) table = program.record.vertex.firstUserSgpr + element.start;
  }
  std::string text;
  const SCShaderOutputVS& record = program.record.vertex;
  // The number lies in v0 when the program has its waves to itself, in v2 as the first half of a
  // hull pair, and in v5 in a geometry pair or a group. runPatches, runGeometryPair and runGroups
  // must fill the registers from the same places.
  const uint32_t vertex = !record.firstUserSgpr ? 0 : hull_ ? 2 : 5;   // the register that has its number
  const std::string number = "v[" + std::to_string(vertex) + "]";
  for (uint32_t i = 0; i < record.inputCount; ++i) {
    // Bits 8 to 15 of a mapping name the buffer, bits 20 to 27 the first of four registers for its
    // data. Descriptors take turns in twelve places from s40 on. Each is loaded right before it is
    // used, so input 12 may take the place of input 0.
    const uint32_t word = record.inputMapping[i], descriptor = 40 + 4 * (i % 12);
    text += "s[" + std::to_string(descriptor) + "]:16 = S_LOAD_DWORD s[" + std::to_string(table) + "]:8, " +
            std::to_string(16 * (word >> 8 & 255)) + "\nv[" + std::to_string(word >> 20 & 255) +
            "]:16 = BUFFER_LOAD_DWORDX4 " + number + ", 0, s[" + std::to_string(descriptor) + "]:16 {idxen=1 offen=0}\n";
  }
  // The record of a pair's first program tells which registers have values already. All others are free.
  if (hasPairs() && record.firstUserSgpr == 8 && !(settings_.together && hull_)) {
    std::set<uint32_t> fetched;
    for (uint32_t i = 0; i < record.inputCount; ++i)
      for (uint32_t c = 0; c < 4; ++c) fetched.insert((record.inputMapping[i] >> 20 & 255) + c);
    // Spoils the registers that the record doesn't name, so a program that still counts on one of
    // them draws a wrong picture. The pair with the return address is left alone, and so are the
    // registers with fetched data in the loop after this.
    for (uint32_t reg = 0; reg < std::min(record.NumSgprs, 40u); ++reg)
      if (!(record.sgpr_mod[reg / 32] >> reg % 32 & 1) && reg / 2 != address / 2)
        text += "s[" + std::to_string(reg) + "] = S_MOV_B32 0xBAD5\n";
    for (uint32_t reg = 0; reg < record.NumVgprs; ++reg)
      if (!(record.vgpr_mod[reg / 32] >> reg % 32 & 1) && !fetched.count(reg))
        text += "v[" + std::to_string(reg) + "] = V_MOV_B32 0xBADF\n";
  }
  // Comes behind the loads, because these need the plain number. What follows gets the number with
  // the additional bits.
  if (settings_.numberBits) text += number + " = V_OR_B32 " + number + ", " + std::to_string(settings_.numberBits) + "\n";
  sctest::ComputeShader shader(family_);
  shader.Read(text + "RETURN s[" + std::to_string(address) + "]:8\n");
  if (!shader.Assemble()) throw std::runtime_error("the code that fetches vertices can't be encoded");
  return shader.client.code;
}

// ---- Vertices that a kernel has transformed

// Its code gets the numbers of all vertices of a batch, then their instance. Their data may go over them.
constexpr uint32_t kFetchScalars = 40, kFetchNumbers = 192;   // registers of its own

SCTransformShaderDesc Drawing::calledProgram() const {
  // The kernel must not keep values where the called code writes. The compiler can't know of the
  // registers that fetchBatch takes for itself, four scalar ones from s40 and 64 vector ones from
  // v192 on, so their bits are added to the masks: s40 is bit 8 of word 1. Without data to fetch
  // there is nothing to add.
  SCTransformShaderDesc called = vertex_->record.vertex.transform;
  if (!called.dataInCount) return called;
  for (uint32_t reg = kFetchScalars; reg < kFetchScalars + 4; ++reg) called.sgprMod[reg / 32] |= 1u << reg % 32;
  for (uint32_t reg = kFetchNumbers; reg < kFetchNumbers + 64; ++reg) called.vgprMod[reg / 32] |= 1u << reg % 32;
  return called;
}

// The low 16 bits are the number of vertices that a lane transforms at once; 0 counts as 1.
uint32_t Drawing::batchSize() const { return std::max(vertex_->description[0].vertexBatchCount & 0xFFFF, 1u); }

std::vector<uint32_t> Drawing::fetchBatch() const {
  // Like fetchCode, but for a whole batch in each lane. The numbers are saved to v192 and above
  // before the first load. The return goes through the registers that the transform description
  // names.
  const SCShaderOutputVS& record = vertex_->record.vertex;
  const uint32_t batch = batchSize();
  uint32_t table = 0;
  for (const UserDataElement& element : vertex_->elements)
    if (element.dataClass == VertexBufferTable) table = element.start;
  auto number = [](uint32_t reg) { return "v[" + std::to_string(reg) + "]"; };
  const std::string descriptor = "s[" + std::to_string(kFetchScalars) + "]:16";
  std::string text;
  for (uint32_t i = 0; i < batch; ++i) text += number(kFetchNumbers + i) + " = V_MOV_B32 " + number(i) + "\n";
  // A program that reads the instance wants it where the hardware has it.
  if (batch < 3 && (record.inputMapping[0] >> 20 & 255) >= 4) text += "v[3] = V_MOV_B32 " + number(batch) + "\n";
  for (uint32_t i = 0; i < record.inputCount; ++i) {
    const uint32_t word = record.inputMapping[i];
    text += descriptor + " = S_LOAD_DWORD s[" + std::to_string(table) + "]:8, " +
            std::to_string(16 * (word >> 8 & 255)) + "\n";
    // A vertex has its inputs side by side, four registers for each, and the next vertex follows:
    // with two inputs, vertex 1 lies eight registers behind vertex 0.
    for (uint32_t k = 0; k < batch; ++k)
      text += number((word >> 20 & 255) + 4 * record.inputCount * k) + ":16 = BUFFER_LOAD_DWORDX4 " +
              number(kFetchNumbers + k) + ", 0, " + descriptor + " {idxen=1 offen=0}\n";
  }
  sctest::ComputeShader shader(family_);
  shader.Read(text + "RETURN s[" + std::to_string(record.transform.returnAddressSgpr) + "]:8\n");
  if (!shader.Assemble()) throw std::runtime_error("the code that fetches vertices can't be encoded");
  return shader.client.code;
}

// What the called program may overwrite, it does.
std::vector<uint32_t> Drawing::overwritingCode() const {
  const SCTransformShaderDesc called = calledProgram();
  const SCShaderOutputVS& record = vertex_->record.vertex;
  // Finds where the registers end that carry something into the vertex program: return address,
  // user data other than tables, the offset of private memory, and vector registers with fetched
  // data. Those above that the masks allow to be overwritten get odd values, so a kernel that
  // keeps something there computes wrong results.
  uint32_t firstScalar = called.returnAddressSgpr + 2u, firstVector = 0;
  for (uint32_t i = 0; i < record.inputCount && called.dataInCount; ++i)
    firstVector = std::max(firstVector, (record.inputMapping[i] >> 20 & 255) + 4 * record.inputCount * batchSize());
  for (const UserDataElement& element : vertex_->elements)
    if (!element.table()) firstScalar = std::max<uint32_t>(firstScalar, element.start + element.count());
  if (called.scratchOffsetSgpr != 0xFFFF) firstScalar = std::max(firstScalar, called.scratchOffsetSgpr + 1u);
  std::string text;
  for (uint32_t reg = firstScalar; reg < 102; ++reg)
    if (called.sgprMod[reg / 32] >> reg % 32 & 1) text += "s[" + std::to_string(reg) + "] = S_MOV_B32 0xBAD5\n";
  for (uint32_t reg = firstVector; reg < 256; ++reg)
    if (called.vgprMod[reg / 32] >> reg % 32 & 1) text += "v[" + std::to_string(reg) + "] = V_MOV_B32 0xBADF\n";
  auto assemble = [this](const std::string& instructions) {
    sctest::ComputeShader shader(family_);
    shader.Read(instructions + "RETURN s[0]:8\n");
    if (!shader.Assemble()) throw std::runtime_error("the code that overwrites registers can't be encoded");
    return shader.client.code;
  };
  std::vector<uint32_t> code = assemble(text);
  // Assembling no instructions shows how long the return alone is. With that cut off, the code
  // runs on into the vertex program that runKernel puts behind it.
  code.resize(code.size() - assemble("").size());        // it runs on into what follows
  return code;
}

void Drawing::runKernel(uint32_t count) {
  // The code is laid out as kernel, overwriting code, vertex program, fetch code. takeMemory puts
  // it at address 0, so an offset in bytes is an address: behind a kernel of 100 words the call
  // goes to 400, and that is written to cb0[0].xy. The place of the fetch code must be set before
  // start asks for it.
  std::vector<uint32_t> code = kernel_->client.code;
  const uint32_t address[2] = {uint32_t(4 * code.size()), 0};
  memcpy(memory_.At(kConstants, 8), address, 8);
  const std::vector<uint32_t> overwriting = overwritingCode();
  code.insert(code.end(), overwriting.begin(), overwriting.end());
  code.insert(code.end(), vertex_->client.code.begin(), vertex_->client.code.end());
  fetchPlace_ = 4 * code.size();
  if (vertex_->record.vertex.transform.dataInCount) {
    const std::vector<uint32_t> fetch = fetchBatch();
    code.insert(code.end(), fetch.begin(), fetch.end());
  }
  const SCShaderOutputCS& record = kernel_->record.kernel;
  for (uint32_t first = 0; first < count; first += kLanes) {         // a group is a wave
    sctest::Executor executor(family_, code);
    takeMemory(&executor, code);
    // Filled with 0xCD instead of zeros, so that a read of what nobody has written shows in the
    // results.
    executor.lds.assign(record.LDSByteSize, 0xCD);
    uint32_t next = start(*kernel_, executor);
    sctest::Executor::Wave& wave = executor.waves[0];
    // Bit 7 asks for the number of the group. It comes behind the user data and moves the offset
    // of private memory up by one.
    if (record.COMPUTE_PGM_RSRC2 >> 7 & 1) wave.scalar[next++] = first / kLanes;
    wave.scalar[next] = 0;                       // of private memory; copied even if all of that went to registers
    const uint32_t left = std::min(count - first, kLanes);
    // The last wave may be partly filled: 3 lanes give the mask 7. A full wave has a case of its
    // own, since shifting a 64-bit value by 64 is undefined.
    const uint64_t lanes = left == kLanes ? ~uint64_t(0) : (uint64_t(1) << left) - 1;
    wave.scalar[kExec] = uint32_t(lanes), wave.scalar[kExec + 1] = lanes >> 32;
    for (uint32_t lane = 0; lane < left; ++lane) wave.vector[0][lane] = lane;
    const std::string problem = executor.Run(10000000);
    // Taken back ahead of the check, so memory_ is whole again even when this throws. The other
    // functions that run an executor keep the same order.
    memory_ = std::move(executor.memory);
    if (!problem.empty()) throw std::runtime_error("kernel: " + problem);
  }
}

// ---- Vertices

// The position comes first, then what few programs write, then distances to planes: a register says which there are.
void Drawing::takePosition(Vertex* vertex, uint32_t number, const std::array<uint32_t, 4>& values) const {
  const SCShaderOutputVS& record = vertexRecord();
  const uint32_t control = record.PA_CL_VS_OUT_CNTL, hasMisc = control >> 21 & 1;
  const auto take = [&values](double* to) { for (uint32_t c = 0; c < 4; ++c) to[c] = FloatOf(values[c]); };
  // The register has four bits for each position; a program that exports one whose bits are 0
  // contradicts its own record.
  if (!(record.SPI_SHADER_POS_FORMAT >> 4 * number & 15)) throw std::runtime_error("a position that nobody expects");
  if (!number) return take(vertex->position);
  // hasMisc is 0 or 1. If it is 1, export 1 holds size and layer. If it is 0, this can't hold any
  // more, because number 0 has returned already.
  if (number == hasMisc) {
    if (control >> 16 & 1) vertex->size = FloatOf(values[0]);
    if (control >> 18 & 1) vertex->layer = values[2] & 0x7FF;
    return;
  }
  constexpr uint32_t kFirstFour = 22, kLastFour = 23;
  // Distances come in fours, and if the first four are missing the last four move up. With size or
  // layer exported and both fours, export 2 has the first and export 3 the last; without the first
  // four, export 2 has the last.
  const bool isSecond = !(control >> kFirstFour & 1) || number > hasMisc + 1;
  if (control >> (isSecond ? kLastFour : kFirstFour) & 1) take(vertex->distances + 4 * isSecond);
}

// With places, they have been emitted, and lie there.
std::vector<Drawing::Vertex> Drawing::runVertices(const Program& program, uint32_t count,
                                                  const std::vector<uint32_t>& places, uint32_t stream,
                                                  const std::vector<PatchPoint>& points) {
  // Runs count lanes of a vertex, domain or copy program, wave after wave, and gathers what is
  // exported if the pixels come next. Results for a hull program stay in lds_, those for a
  // geometry program in a ring, with their places in ringPlaces_. The vertices returned then have
  // no positions, but draw still needs their number.
  const SCShaderOutputVS& record = program.record.vertex;
  std::vector<uint32_t> code = program.client.code;
  fetchPlace_ = 4 * code.size();
  if (program.callsClient()) {
    const std::vector<uint32_t> fetch = fetchCode(program);
    code.insert(code.end(), fetch.begin(), fetch.end());
  }
  // Whom the results are for decides nearly everything below: which registers are filled, how much
  // local memory there is and whether exports are read.
  const bool isLocal = hull_ && &program == vertex_.get(), isCopy = &program == copy_.get(),
             toRing = geometry_ && !isLocal && !isCopy, isLast = !isLocal && !toRing,
             readsOffChip = &program == domain_.get() && offChipMode();
  std::vector<Vertex> vertices(count);
  for (uint32_t first = 0; first < count; first += kLanes) {
    sctest::Executor executor(family_, code);
    takeMemory(&executor, code);
    // From here to the mask of lanes, the order of the blocks is the order of the scalar
    // registers. next moves on just for those that this program gets, so swapping two blocks would
    // hand it wrong values.
    uint32_t next = start(program, executor);
    sctest::Executor::Wave& wave = executor.waves[0];
    const uint32_t left = std::min(count - first, kLanes), resources = record.SPI_SHADER_PGM_RSRC2_VS;
    const bool writesOut = resources >> 12 & 1;
    if (readsOffChip && toRing) wave.scalar[next++] = patchPlace_;
    if (writesOut || readsOffChip) {
      // The program learns for how many vertices there is room. If the record doesn't write this
      // stream that is 0, so running the program for its picture alone adds nothing to memory.
      const uint32_t room = record.VGT_STRMOUT_CONFIG >> stream & 1 ? left : 0;
      wave.scalar[next++] = room << 16 | stream << 24 | uint32_t(isOffChip_) << 23;
    }
    if (writesOut) {
      // Counts on from the vertices that earlier runs have written to the stream. With it, the
      // offsets of the buffers can be 0 for all waves.
      wave.scalar[next++] = streamed_[stream] + first;
      for (uint32_t buffer = 0; buffer < 4; ++buffer)
        if (resources >> (8 + buffer) & 1) wave.scalar[next++] = 0;
    }
    if (readsOffChip && !toRing) wave.scalar[next++] = patchPlace_;
    if (toRing) {
      // Places count dwords. On the chip a lane's item lies in one piece, so lanes are an item
      // apart. In the ring in memory lanes lie side by side, so they are one dword apart.
      // runGeometry looks corners up by vertex number, so places must be added in the order of the
      // vertices.
      const uint32_t item = record.esGsRingItemSize, start = ringsOnChip() ? ringStart() / 4 : 0,
                     part = start + ringWaves_++ * kLanes * item;                             // dwords
      wave.scalar[next++] = 4 * part;
      for (uint32_t lane = 0; lane < left; ++lane) ringPlaces_.push_back(part + lane * (ringsOnChip() ? item : 1));
    }
    if (resources >> 24 & 1) wave.scalar[next++] = executor.turn = 5;
    // A domain program reads what the hull program has left here. A vertex program in front of a
    // hull program gets room for its own results instead, and the copy program what geometry
    // programs have emitted on the chip.
    const uint32_t patches = hull_ && !isLocal && !isCopy ? patchBytes_ : 0;
    if (isLocal) giveLocalMemory(&executor, count * roomOf(program));
    else if (toRing && ringsOnChip())
      giveLocalMemory(&executor, std::max(patches, ringStart() + ringWaves_ * kLanes * roomOf(program)));
    else giveLocalMemory(&executor, isCopy && ringsOnChip() ? emittedBytes_ : patches);
    // A lane has 512 bytes, enough for 32 parameters of 16 bytes. The counter moves on by whole
    // waves, so no two waves of a draw share a part.
    const uint32_t region = regions_;              // of the wave's parameters, when they go through memory
    regions_ += kLanes * 512;
    if (settings_.stageFlags & SCStageFlagParamSlots) {
      executor.hardwareId = 1 << 13;               // the second engine
      if (sc::SCTargetConstants(family_).HasParameterRegion()) wave.scalar[next++] = region;
    }
    if (record.ScratchSize) wave.scalar[next] = 0;
    const uint64_t lanes = left == kLanes ? ~uint64_t(0) : (uint64_t(1) << left) - 1;
    wave.scalar[kExec] = uint32_t(lanes), wave.scalar[kExec + 1] = lanes >> 32;
    for (uint32_t lane = 0; lane < left; ++lane) {
      const uint32_t number = first + lane;
      vertices[number].region = region + lane * 512;
      if (!points.empty()) {
        // A domain program starts with the place in its patch, then the patch's number in the
        // group and in the draw, where others have a vertex number.
        const PatchPoint& point = points[number];
        fill(wave, lane, 0, record.vgprCompCnt, {BitsOf(point.u), BitsOf(point.v), point.inGroup, point.patch});
        continue;
      }
      // places lead to vertices that have been emitted already; otherwise the lane's own number
      // counts. In front of a hull program the number goes on from firstVertex_, because
      // runPatches lets count start at 0 again for each group, while the buffers hold the vertices
      // of all groups.
      const uint32_t own = places.empty() ? number : places[number];
      fill(wave, lane, 0, record.vgprCompCnt,
           {own + (isLocal ? firstVertex_ : 0), isLocal ? number : executor.hardwareId ? 0xE000 | number : 0, number / 3, instance_});
    }
    const std::string problem = executor.Run(10000000);
    memory_ = std::move(executor.memory);
    takeLocalMemory(executor);
    if (!problem.empty()) throw std::runtime_error("vertices: " + problem);
    vertexWork += executor.Total();
    vertexExports.insert(vertexExports.end(), executor.exports.begin(), executor.exports.end());
    if (!isLast) continue;
    // The field holds one less than the count, so 0 means one parameter. A program without
    // parameters says so with noExports, and the check below is satisfied from the start; any
    // other must export at least one in each wave.
    const uint32_t parameters = record.noExports ? 0 : (record.SPI_VS_OUT_CONFIG >> 1 & 31) + 1;
    bool hasParameter = record.noExports;
    for (const sctest::Executor::Export& out : executor.exports) {
      // Wraps around for positions, whose targets are smaller. So the target itself is tested
      // before this number is used.
      const uint32_t parameter = out.target - kFirstParameter;
      if (out.target >= kFirstParameter && parameter >= parameters)
        throw std::runtime_error("a parameter that nobody expects");
      hasParameter |= out.target >= kFirstParameter;
      for (uint32_t lane = 0; lane < left; ++lane) {
        if (!(out.lanes >> lane & 1)) continue;
        Vertex& vertex = vertices[first + lane];
        std::array<uint32_t, 4> values = {};
        for (uint32_t c = 0; c < 4; ++c) values[c] = out.values[c][lane];
        if (out.target < kFirstParameter) {
          takePosition(&vertex, out.target - kFirstPosition, values);
          continue;
        }
        // Grows to the highest parameter seen. Channels that aren't enabled keep their value,
        // which is 0 at first.
        vertex.parameters.resize(std::max<size_t>(vertex.parameters.size(), parameter + 1));
        for (uint32_t c = 0; c < 4; ++c)
          if (out.enabled >> c & 1) vertex.parameters[parameter][c] = values[c];
      }
    }
    if (!hasParameter) throw std::runtime_error("the chip waits for a parameter");
  }
  // Done after the last wave, since the waves above count from the old value. The next instance
  // then writes behind this one.
  if (isLast && record.VGT_STRMOUT_CONFIG >> stream & 1) streamed_[stream] += count;
  return vertices;
}

// ---- Patches

std::vector<std::array<float, 2>> PartsOfPatch(uint32_t domain, const float* factors) {
  // Gives the corners of what a patch is cut into, as pairs of u and v: two for a line, three for
  // a triangle. factors begin with those of the sides, 3 for a triangle and 4 for a quad; the
  // inside follows. For lines, the first is the number of parts and the second the number of
  // lines.
  enum { Lines, Triangle, Quad };
  const uint32_t sides = 2 + domain;
  uint32_t parts[6];
  // Factors below 1 count as 1, and parts are whole: 2.3 gives 3.
  for (uint32_t i = 0; i < 6; ++i) parts[i] = std::ceil(std::max(factors[i], 1.0f));
  std::vector<std::array<float, 2>> corners;
  if (domain == Lines) {                           // the parts of each, then how many there are
    // Corner i lies (i + 1) / 2 parts along the line: two parts give 0, 1, 1, 2, the segments from
    // 0 to 0.5 and from 0.5 to 1. Lines lie at v = 0, 1 / parts[1] and so on, but none at v = 1.
    for (uint32_t line = 0; line < parts[1]; ++line)
      for (uint32_t i = 0; i < 2 * parts[0]; ++i) corners.push_back({float((i + 1) / 2) / parts[0], float(line) / parts[1]});
    return corners;
  }
  const uint32_t inside[2] = {parts[sides], parts[domain == Quad ? sides + 1 : sides]};        // along u, along v
  bool isEven = true;
  // If the sides are cut just like the inside, one grid covers the patch. Otherwise the grid is
  // shrunk to half its size about the middle, for a quad from 0.25 to 0.75, and the band around it
  // is filled side by side below.
  for (uint32_t side = 0; side < sides; ++side) isEven &= parts[side] == inside[(side + 1) % 2];
  const float middle = domain == Quad ? 0.5f : 1 / 3.0f, width = isEven ? 1 : 0.5f;
  auto within = [&](float u, float v) {
    return isEven ? std::array<float, 2>{u, v} : std::array<float, 2>{middle + (u - middle) * width, middle + (v - middle) * width};
  };
  auto add = [&](uint32_t i, uint32_t j) { corners.push_back(within(float(i) / inside[0], float(j) / inside[1])); };
  // A cell has one triangle at its corner i, j and a second one opposite, if the patch reaches
  // that far. A triangular patch with two parts has three of the first kind and one of the second.
  for (uint32_t i = 0; i < inside[0]; ++i)
    for (uint32_t j = 0; domain == Quad ? j < inside[1] : i + j < inside[0]; ++j) {
      add(i, j), add(i + 1, j), add(i, j + 1);
      if (domain == Quad || i + j + 1 < inside[0]) add(i + 1, j), add(i + 1, j + 1), add(i, j + 1);
    }
  constexpr uint32_t kCorners[4][2] = {{0, 1}, {0, 0}, {1, 0}, {1, 1}};    // each side begins at its own
  for (uint32_t side = 0; side < sides && !isEven; ++side) {
    const uint32_t outer = parts[side], inner = inside[(side + 1) % 2];
    // A point on a side, i of count parts on the way from the side's own corner to the next
    // side's. near is the same point drawn in to the edge of the shrunk grid.
    auto at = [&](uint32_t i, uint32_t count) {
      std::array<float, 2> place;
      for (uint32_t c : {0, 1})
        place[c] = float(kCorners[side][c] * (count - i) + kCorners[(side + 1) % sides][c] * i) / count;
      return place;
    };
    auto near = [&](uint32_t i) { return within(at(i, inner)[0], at(i, inner)[1]); };
    for (uint32_t i = 0, j = 0; i < outer || j < inner;) {
      // Walks along the side and the edge of the grid together, and steps on the one that is
      // behind. With 3 parts outside and 2 inside the steps are outer, inner, outer, outer, inner:
      // five triangles, one for each part on either line. When one line is at its end, the other
      // takes the steps that are left.
      const bool isOuter = j == inner || (i < outer && (i + 1) * inner <= (j + 1) * outer);
      if (isOuter) corners.insert(corners.end(), {at(i, outer), at(i + 1, outer), near(j)}), ++i;
      else corners.insert(corners.end(), {near(j + 1), near(j), at(i, outer)}), ++j;
    }
  }
  return corners;
}

// What programs have among their own words they can also load: constants.
void Drawing::takeMemory(sctest::Executor* executor, const std::vector<uint32_t>& code) {
  // Moves memory_ away, so it can't be used until the caller moves it back after the run. Whatever
  // the program is to find must be written there before. The code lies at address 0, which makes
  // offsets in it addresses.
  executor->memory = std::move(memory_);
  executor->memory.Map(0, 4 * code.size());
  memcpy(executor->memory.At(0, 4 * code.size()), code.data(), 4 * code.size());
}

uint32_t Drawing::offChipMode() const {
  // Says where a hull program's results go: 0 is local memory, 1 and 2 are the two ways off the
  // chip that the flags choose. Chips with pairs take 2 whatever the flags say.
  if (hasPairs()) return 2;
  return settings_.stageFlags & SCStageFlagOffChipLds ? 1 : settings_.stageFlags & SCStageFlagOffChipLds2 ? 2 : 0;
}

// A few of them share a group, and its local memory.
std::vector<Drawing::Vertex> Drawing::runPatches(uint32_t vertices) {
  // Runs vertex and hull program for some patches at a time, reads the factors that they leave,
  // cuts the patches into parts, and runs whatever comes next at the new corners. Vertices of the
  // groups are returned one behind the other.
  const SCHullPart& record = hullRecord().hull;
  const uint32_t in = record.numInputCP, out = record.numOutputCP, stride = vertex_->record.vertex.lsStride;
  if (!in || !out) throw std::runtime_error("patches without control points");
  // As many as there are lanes for, and room: in local memory, and behind what comes first in the buffer off the chip.
  const uint32_t patches = vertices / in, room = kRoom - 1024,
                 bytes = in * std::max(stride, roomOf(*vertex_)) + out * record.cpStride + 16 * record.numPatchConst,
                 lanes = hasPairs() ? 4 * kLanes / std::max(in, out) : std::min(3u, kLanes / std::max(in, out)),
                 together = std::max(std::min(lanes, room / std::max(bytes, 1u)), 1u);
  // Local memory of a group holds the points that come in, then those that go out, then constants.
  // For 2 patches of 3 points, with 32 bytes for a point coming in and 16 for one going out, the
  // second part begins at 192 and the third at 288.
  const uint32_t points = together * in * stride, constants = points + together * out * record.cpStride;
  // Control points that the hull program passes on are where the vertex program has put them.
  const bool passes = !record.cpStride;
  const uint32_t pointStride = passes ? stride : record.cpStride;
  // What programs read from kPatchBuffer to find their way in a patch. Entry 2, the number of
  // patches, is set anew for each group. Entry 7 is a float among integers, so its bits are
  // copied.
  uint32_t rows[9] = {stride,    pointStride,       0, passes ? 0 : points, 16 * record.numPatchConst,
                      constants, out * pointStride, 0, record.tessSetting[3]};
  memcpy(&rows[7], &settings_.factorLimit, 4);
  memory_.Map(kFactors, kRoom);
  // Descriptors for the factors and for results off the chip, at dwords 36 and 40 of the global
  // table.
  const auto factors = sctest::Executor::BufferDescriptor(family_, kFactors, kRoom);
  memcpy(memory_.At(kTables + 5 * kRoom + 4 * 36, 16), factors.data(), 16);
  const uint32_t mode = offChipMode();
  memory_.Map(kOffChip, kRoom);
  const auto offChip = sctest::Executor::BufferDescriptor(family_, kOffChip, kRoom);
  memcpy(memory_.At(kTables + 5 * kRoom + 4 * 40, 16), offChip.data(), 16);
  groupsOffChip = 0;
  constexpr uint32_t kSum = 4;                     // of factors
  const uint32_t results = constants - points + together * 16 * record.numPatchConst + kSum;
  std::vector<Vertex> result;
  for (uint32_t first = 0; first < patches; first += together) {
    const uint32_t count = std::min(together, patches - first);
    patchBytes_ = together * in * roomOf(*vertex_) + results;
    // Covers up what an earlier group has left, so that it can't pass for results of this one.
    // With rings on the chip, the part from ringStart() on is kept, as vertices for the geometry
    // program lie there.
    std::fill_n(lds_.begin(), std::min<size_t>(patchBytes_, ringsOnChip() ? ringStart() : lds_.size()), 0xCD);
    firstVertex_ = first * in;
    rows[2] = count;
    memcpy(memory_.At(kConstants + kPatchBuffer * kRoom, sizeof rows), rows, sizeof rows);
    constexpr uint32_t kStart = 256;
    patchPlace_ = 512;
    // With 3 points a patch, lane 4 is point 1 of patch 1: v0 gets first + 1 and v1 gets 1 | 1 <<
    // 8.
    auto setPoint = [&](sctest::Executor::Wave& wave, uint32_t lane, uint32_t i) {
      wave.vector[0][lane] = first + i / out, wave.vector[1][lane] = i / out | (i % out) << 8;
    };
    if (hasPairs()) {
      const std::unique_ptr<sctest::Executor> pair = startPair(*vertex_, hull_.get(), count * in, count * out);
      sctest::Executor& executor = *pair;
      giveLocalMemory(&executor, patchBytes_);           // whole registers leave the chip, whatever has been written
      const bool beginsEarly = isOn(sc::Switch::LsVgprWorkaround);
      // One loop starts both halves: a lane below count * out is a control point for the hull
      // program, one below count * in is a vertex, and many are both. The hull program's two
      // registers come first, so the vertex's begin at v2.
      for (uint32_t i = 0; i < kLanes * executor.waves.size(); ++i) {
        sctest::Executor::Wave& wave = executor.waves[i / kLanes];
        wave.scalar[2] = patchPlace_, wave.scalar[4] = kStart;
        if (i < count * out) setPoint(wave, i % kLanes, i);
        if (i >= count * in) continue;
        // Some chips begin in front when the second half has no lanes.
        const bool isEarly = beginsEarly && i / kLanes * kLanes >= count * out;
        fill(wave, i % kLanes, isEarly ? 0 : 2, vertex_->record.vertex.vgprCompCnt, {firstVertex_ + i, i, 0, instance_});
      }
      runPair(executor, "patches");
    } else {
      // Without pairs the vertex program runs in waves of its own and leaves its results in lds_,
      // from where the hull program gets them next.
      runVertices(*vertex_, count * in);
      sctest::Executor executor(family_, hull_->client.code);
      takeMemory(&executor, hull_->client.code);
      giveLocalMemory(&executor, patchBytes_);
      uint32_t next = start(*hull_, executor);
      sctest::Executor::Wave& wave = executor.waves[0];
      if (mode) wave.scalar[next++] = patchPlace_;
      wave.scalar[next++] = kStart;
      if (hullRecord().ScratchSize) wave.scalar[next] = 0;
      const uint64_t lanes = count * out == kLanes ? ~uint64_t(0) : (uint64_t(1) << count * out) - 1;
      wave.scalar[kExec] = uint32_t(lanes), wave.scalar[kExec + 1] = lanes >> 32;
      for (uint32_t lane = 0; lane < count * out; ++lane) setPoint(wave, lane, lane);
      const std::string problem = executor.Run(10000000);
      memory_ = std::move(executor.memory), takeLocalMemory(executor);
      if (!problem.empty()) throw std::runtime_error("patches: " + problem);
    }

    // The factors begin with a word that says where the results are. Then nobody may look for them elsewhere.
    const bool hasHeader = mode && !hasPairs();
    // Without pairs, a hull program that can send results off the chip begins with a word of its
    // own, in which bit 31 says that it did. The factors then lie four bytes further on. Pairs
    // have no such word and count as off the chip.
    const uint32_t header = hasHeader ? memory_.Word(kFactors + kStart) : 0, firstFactor = kStart + 4 * hasHeader;
    if (header & ~(1u << 31)) throw std::runtime_error("the factors begin with a wrong word");
    isOffChip_ = header || hasPairs();
    groupsOffChip += isOffChip_;
    // Spoils the place where the domain program must not look, local memory or the buffer off the
    // chip. If it reads the wrong one, the picture shows it.
    if (isOffChip_) std::fill_n(lds_.begin(), std::min<size_t>(patchBytes_, lds_.size()), 0xCD);
    else if (mode) memset(memory_.At(kOffChip + patchPlace_ + rows[3], 4), 0xCD, kRoom - patchPlace_ - rows[3]);

    std::vector<PatchPoint> places;
    for (uint32_t patch = 0; patch < count; ++patch) {
      float factor[6] = {};
      memcpy(factor, memory_.At(kFactors + firstFactor + patch * record.tessFactorStride, record.tessFactorStride),
             record.tessFactorStride);
      // Looks at the sides' factors: two for lines, three for triangles, four for quads. A single
      // one that is 0, negative or NaN drops the patch.
      if (!std::all_of(factor, factor + 2 + record.tsDomain, [](float f) { return f > 0; })) continue;   // nobody sees it
      for (const auto& [u, v] : PartsOfPatch(record.tsDomain, factor)) places.push_back({u, v, patch, first + patch});
    }
    if (places.empty()) continue;
    // The corners go to whatever follows: a pair with the geometry program, groups that reject
    // triangles, or the domain program in waves of its own.
    const std::vector<Vertex> more = geometry_ && hasPairs() ? runGeometryPair(places.size(), places)
                                     : hasPairs() && rejectsTriangles()
                                         ? runGroups(places.size(), places)
                                         : runVertices(*domain_, places.size(), {}, 0, places);
    result.insert(result.end(), more.begin(), more.end());
  }
  return result;
}

// ---- Primitives that a geometry program makes of others

std::vector<Drawing::Vertex> Drawing::runGeometry(uint32_t triangles) {
  // If bit 0 turns instances on, a primitive runs once for each: with two of them, lane 5 is
  // instance 1 of primitive 2. The corners come from ringPlaces_, so the vertices must have run
  // before.
  const SCGeometryPart& record = geometryRecord().geometry;
  const uint32_t instances = record.VGT_GS_INSTANCE_CNT & 1 ? record.VGT_GS_INSTANCE_CNT >> 2 & 127 : 1;
  Places places;
  for (uint32_t first = 0; first < triangles * instances; first += kLanes) {
    sctest::Executor executor(family_, geometry_->client.code);
    takeMemory(&executor, geometry_->client.code);
    uint32_t next = start(*geometry_, executor);
    sctest::Executor::Wave& wave = executor.waves[0];
    const uint32_t left = std::min(triangles * instances - first, kLanes);
    // Each wave has its part of the rings; here, as much of each.
    const uint32_t part = first * (ringsOnChip() ? 4 * record.gsVsRingItemSize : kGeometryItem);
    if (ringsOnChip()) giveLocalMemory(&executor, emittedBytes_ = kVerticesOnChip + part + left * 4 * record.gsVsRingItemSize);
    wave.scalar[next++] = part;
    wave.scalar[next++] = executor.messageWord = 77 + first;
    if (geometryRecord().ScratchSize) wave.scalar[next] = 0;
    const uint64_t lanes = left == kLanes ? ~uint64_t(0) : (uint64_t(1) << left) - 1;
    wave.scalar[kExec] = uint32_t(lanes), wave.scalar[kExec + 1] = lanes >> 32;
    for (uint32_t lane = 0; lane < left; ++lane) {
      const uint32_t triangle = (first + lane) / instances;
      // A primitive with fewer than six corners repeats its last one, so that the lookup stays in
      // range. fill drops the registers that the record doesn't count.
      auto corner = [&](uint32_t i) { return ringPlaces_.at(patchSize_ * triangle + std::min(i, patchSize_ - 1)); };
      fill(wave, lane, 0, record.vgprCompCnt,
           {corner(0), corner(1), triangle, corner(2), corner(3), corner(4), corner(5), (first + lane) % instances});
    }
    const std::string problem = executor.Run(10000000);
    memory_ = std::move(executor.memory);
    if (ringsOnChip()) takeLocalMemory(executor);
    if (!problem.empty()) throw std::runtime_error("primitives: " + problem);
    takeEmitted(executor, 0, left, part, places);
  }
  return copyEmitted(places);
}

// What a wave has told of its vertices.
void Drawing::takeEmitted(const sctest::Executor& executor, uint32_t wave, uint32_t lanes, uint32_t part,
                          Places& places) const {
  // Goes through the wave's messages again for each lane, in the order in which they came, and
  // turns strips into the places of single corners, apart for each stream. The wave's last message
  // must have operation 0, which says that it is done.
  const SCGeometryPart& record = geometryRecord().geometry;
  const uint32_t most = record.maxOutputVertexCount;
  const sctest::Executor::Message* last = nullptr;
  for (const sctest::Executor::Message& message : executor.messages)
    if (message.wave == wave) last = &message;
  if (!last || last->operation) throw std::runtime_error("the wave doesn't say that it's done");
  for (uint32_t lane = 0; lane < lanes; ++lane) {
    std::vector<uint32_t> strip[4];
    uint32_t emitted[4] = {}, all = 0;
    for (const sctest::Executor::Message& message : executor.messages) {
      constexpr uint32_t kCuts = 1, kEmits = 2;
      if (message.wave != wave || !(message.lanes >> lane & 1)) continue;
      std::vector<uint32_t>& own = strip[message.stream];
      // One message can emit and cut; the vertex comes first and still belongs to the old strip.
      // Vertices beyond the declared maximum are dropped, counted over all streams together.
      if (message.operation & kEmits && all < most) {
        ++all;
        const uint32_t size = record.streamVertexSize[message.stream], stride = size * most;
        // On the chip a lane's item has its streams one behind the other, each with room for the
        // maximum of vertices. In memory 16 lanes lie side by side: with a stride of 24 dwords,
        // vertex 1 of lane 18 lies 1 * 16 * 24 + 16 + 2 = 402 dwords behind the beginning of the
        // wave's part.
        uint32_t onChip = part / 4 + lane * record.gsVsRingItemSize;
        for (uint32_t stream = 0; stream < message.stream; ++stream) onChip += record.streamVertexSize[stream] * most;
        const uint32_t vertex = emitted[message.stream]++;
        own.push_back(ringsOnChip() ? onChip + vertex * size
                                    : part / 4 + lane / 16 * 16 * stride + 16 * vertex + lane % 16);
        const size_t n = own.size(), corners = cornersOf(message.stream);
        // Every second triangle goes round the other way.
        const size_t order[3] = {n - corners, corners == 3 && n % 2 ? n - 2 : n - 1, n % 2 ? n - 1 : n - 2};
        for (size_t i = 0; i < corners && n >= corners; ++i) places[message.stream].push_back(own[order[i]]);
      }
      if (message.operation & kCuts) own.clear();
    }
  }
}

// Points have one corner, lines two.
uint32_t Drawing::cornersOf(uint32_t stream) const {
  constexpr uint32_t kPlaces[4] = {0, 8, 16, 22}, kPoints = 0, kLines = 1;
  // Bit 31 says that streams have types of their own; otherwise the lowest six bits count for all.
  // What is neither points nor lines is taken as triangles.
  const uint32_t types = geometryRecord().geometry.VGT_GS_OUT_PRIM_TYPE,
                 type = types >> (types >> 31 ? kPlaces[stream] : 0) & 63;
  return type == kPoints ? 1 : type == kLines ? 2 : 3;
}

// The chip fetches what it draws or writes to memory, stream by stream.
std::vector<Drawing::Vertex> Drawing::copyEmitted(Places& places) {
  const uint32_t streams = vertexRecord().VGT_STRMOUT_CONFIG;
  std::vector<Vertex> drawn;
  for (uint32_t stream = 0; stream < 4; ++stream) {
    // Off the chip, places are moved to the stream's own part of the ring: stream 1 begins 4194304
    // dwords on. This changes the caller's lists, so they can go through here once.
    for (uint32_t& place : places[stream]) place += ringsOnChip() ? 0 : stream * uint32_t(kGeometryRoom / 4);
    // With bit 31 set, bits 8 to 11 are a mask of the streams that are drawn; otherwise bits 4 to
    // 6 hold the number of one. A stream that just goes to memory is run as well, but its vertices
    // aren't returned.
    const bool isDrawn = streams >> 31 ? streams >> (8 + stream) & 1 : (streams >> 4 & 7) == stream;
    if (places[stream].empty() || !(isDrawn || streams >> stream & 1)) continue;
    const std::vector<Vertex> vertices = runVertices(*copy_, places[stream].size(), places[stream], stream);
    if (!isDrawn) continue;
    const std::vector<Vertex> triangles = widen(vertices, cornersOf(stream));
    drawn.insert(drawn.end(), triangles.begin(), triangles.end());
  }
  return drawn;
}

// Points become squares, and lines are a pixel wide.
std::vector<Drawing::Vertex> Drawing::widen(const std::vector<Vertex>& vertices, uint32_t corners) const {
  if (corners == 3) return vertices;
  // A pixel's size in clip space, which reaches from -1 to 1: in a picture four pixels wide it is
  // 0.5.
  const double pixel[2] = {2.0 / settings_.width, 2.0 / settings_.height};
  std::vector<Vertex> triangles;
  for (size_t i = 0; i + corners <= vertices.size(); i += corners) {
    const Vertex &first = vertices[i], &last = vertices[i + corners - 1];
    double along[2] = {first.size / 2, 0};              // pixels: half a point, or as much to the side of a line
    if (corners == 2) {
      // The way from one end to the other in pixels, after the division by w. along becomes half a
      // pixel in that direction. A line without length gets zeros, so its triangles have no area
      // and cover nothing.
      double way[2], length = 0;
      for (uint32_t c : {0, 1})
        way[c] = (last.position[c] / last.position[3] - first.position[c] / first.position[3]) / pixel[c], length += way[c] * way[c];
      for (uint32_t c : {0, 1}) along[c] = length ? way[c] / sqrt(length) / 2 : 0;
    }
    const double aside[2] = {-along[1], along[0]};
    // Adds a corner, moved by so many steps along and aside. The division by w comes later, so the
    // step is multiplied by it here. Corners of a point also learn on which side of the square
    // they are, as 0 or 1; the pixel program can ask for that.
    auto corner = [&](const Vertex& vertex, double forward, double side) {
      triangles.push_back(vertex);
      triangles.back().corners = corners;
      if (corners == 1) triangles.back().place[0] = forward > 0, triangles.back().place[1] = side < 0;
      for (uint32_t c : {0, 1})
        triangles.back().position[c] += (forward * along[c] + side * aside[c]) * pixel[c] * vertex.position[3];
    };
    // 1 for points, which reach to both sides of their middle, and 0 for lines, which end at their
    // vertices. Both give two triangles.
    const double reach = corners == 1;
    corner(first, -reach, -1), corner(last, reach, -1), corner(last, reach, 1);
    corner(first, -reach, -1), corner(last, reach, 1), corner(first, -reach, 1);
  }
  return triangles;
}

// ---- Two programs in the same waves

// The driver puts one behind the other. Where the second one's user data has no registers, it lies in memory.
std::unique_ptr<sctest::Executor> Drawing::startPair(const Program& first, const Program* second, uint32_t firstLanes,
                                                     uint32_t secondLanes) {
  // The code is laid out as first program, second program, fetch code. The first one can't know
  // how long it is with its client's code around it, so s6 tells it where the second begins.
  std::vector<uint32_t> code = first.client.code;
  const uint32_t secondPlace = 4 * code.size();
  if (second) code.insert(code.end(), second->client.code.begin(), second->client.code.end());
  fetchPlace_ = 4 * code.size();
  if (first.callsClient()) {
    const std::vector<uint32_t> fetch = fetchCode(first);
    code.insert(code.end(), fetch.begin(), fetch.end());
  }
  // Rounded up to whole waves, for whichever half has more lanes.
  const uint32_t waves = (std::max(firstLanes, secondLanes) + kLanes - 1) / kLanes;
  auto made = std::make_unique<sctest::Executor>(family_, code, waves);
  sctest::Executor& executor = *made;
  takeMemory(&executor, code);
  // Both write to wave 0, from which the others are copied. The second one's data lies in memory,
  // or, with a common layout, in the same registers with the same values.
  start(first, executor);
  if (second) start(*second, executor);
  // start has mapped private memory for a single wave. Here each wave gets the larger of both
  // needs, and its own offset in s5.
  const uint32_t scratch =
      std::max(first.record.vertex.ScratchSize, second ? second->record.vertex.ScratchSize : 0) * 4 * kLanes;
  if (scratch) executor.memory.Map(kPrivate, scratch * waves), executor.privateMemory = kPrivate;
  sctest::Executor::Wave& wave = executor.waves[0];
  wave.scalar[0] = uint32_t(kFurther), wave.scalar[1] = kFurther >> 32;
  wave.scalar[6] = secondPlace, wave.scalar[7] = 0;
  executor.messageWord = 77;
  // Counts down, so that wave 0 is still unchanged when the others are copied from it.
  for (uint32_t w = waves; w--;) {
    if (w) executor.waves[w] = wave;
    auto lanesOf = [w](uint32_t all) { return std::min(all > kLanes * w ? all - kLanes * w : 0, kLanes); };
    // Tells how many lanes each half has in this wave: 100 vertices in waves of 64 give 64 and 36.
    // The mask itself is full, so the programs have to go by these counts. The upper half holds
    // the message word and the wave's number.
    executor.waves[w].scalar[3] =
        lanesOf(firstLanes) | lanesOf(secondLanes) << 8 | executor.messageWord << 16 | w << 24;
    executor.waves[w].scalar[5] = w * scratch;
    executor.waves[w].scalar[kExec] = executor.waves[w].scalar[kExec + 1] = ~0u;
  }
  return made;
}

void Drawing::runPair(sctest::Executor& executor, const char* what) {
  const std::string problem = executor.Run(10000000);
  memory_ = std::move(executor.memory);
  if (!problem.empty()) throw std::runtime_error(std::string(what) + ": " + problem);
}

// A group of primitives, and the vertices that they are made of. Those of patches come from a domain program.
std::vector<Drawing::Vertex> Drawing::runGeometryPair(uint32_t vertices, const std::vector<PatchPoint>& points) {
  // Does the work of runVertices and runGeometry in one: vertices and primitives are lanes of the
  // same waves, and local memory carries the one's results to the other.
  const SCGeometryPart& record = geometryRecord().geometry;
  const Program& before = domain_ ? *domain_ : *vertex_;
  const uint32_t item = before.record.vertex.esGsRingItemSize,
                 instances = record.VGT_GS_INSTANCE_CNT & 1 ? record.VGT_GS_INSTANCE_CNT >> 2 & 127 : 1;
  // How many primitives go into a group: no more than local memory has room for with all their
  // vertices, and no more than there are lanes for, in one wave if the rings are on the chip and
  // in four otherwise. A primitive without room asked for counts as one byte, to avoid a division
  // by 0.
  const uint32_t corners = patchSize_, room = std::max(corners * roomOf(before), 1u),
                 fit = std::max<uint32_t>(lds_.size() / room, 1),
                 together = std::min((ringsOnChip() ? 1 : 4) * kLanes / std::max(corners, instances), fit);
  Places places;
  std::vector<Vertex> drawn;
  for (uint32_t first = 0; first < vertices / corners; first += together) {
    const uint32_t count = std::min(vertices / corners - first, together);
    const std::unique_ptr<sctest::Executor> pair = startPair(before, geometry_.get(), corners * count, instances * count);
    sctest::Executor& executor = *pair;
    auto partOf = [&](uint32_t wave) {
      return ringsOnChip() ? 0 : (first * instances + kLanes * wave) * kGeometryItem;
    };
    for (uint32_t i = 0; i < kLanes * executor.waves.size(); ++i) {
      sctest::Executor::Wave& wave = executor.waves[i / kLanes];
      const uint32_t lane = i % kLanes, triangle = i / instances;
      wave.scalar[2] = partOf(i / kLanes), wave.scalar[4] = patchPlace_;
      // Two corners share a register, 16 bits each, as dwords in local memory. For triangles with
      // items of 4 dwords, corner 0 of triangle 1 lies at 12 and corner 1 at 16.
      auto pair = [&](uint32_t corner) { return (corners * triangle + corner) * item | (corners * triangle + corner + 1) * item << 16; };
      constexpr uint32_t kMost = 3;                  // of the count's field: then all five are there
      if (i < instances * count)
        fill(wave, lane, 0, record.vgprCompCnt + (record.vgprCompCnt == kMost),
             {pair(0), pair(2), first + triangle, i % instances, pair(4)});
      constexpr uint32_t kOwn = 5;
      if (i < corners * count && points.empty())
        fill(wave, lane, kOwn, before.record.vertex.vgprCompCnt, {corners * first + i, 0, 0, instance_});
      if (i >= corners * count || points.empty()) continue;
      const PatchPoint& point = points[corners * first + i];
      fill(wave, lane, kOwn, before.record.vertex.vgprCompCnt,
           {BitsOf(point.u), BitsOf(point.v), point.inGroup, point.patch});
    }
    emittedBytes_ = kVerticesOnChip + instances * count * 4 * record.gsVsRingItemSize;
    giveLocalMemory(&executor, ringsOnChip() ? emittedBytes_ : corners * count * roomOf(before));
    runPair(executor, "primitives");
    if (ringsOnChip()) takeLocalMemory(executor);
    for (uint32_t w = 0; w < executor.waves.size(); ++w)
      takeEmitted(executor, w, std::min(instances * count - std::min(instances * count, kLanes * w), kLanes), partOf(w),
                  places);
    // What has been emitted on the chip must be copied before the next group writes over it. In
    // memory partOf keeps waves apart, so one copy after the last group is enough.
    if (!ringsOnChip()) continue;
    const std::vector<Vertex> more = copyEmitted(places);
    drawn.insert(drawn.end(), more.begin(), more.end());
    for (std::vector<uint32_t>& stream : places) stream.clear();
  }
  return ringsOnChip() ? drawn : copyEmitted(places);
}

// ---- Groups that reject triangles themselves

namespace {
// Four more places on the grid from the beginning of the file. Groups write to the first three,
// takeGroup reads them, and the fourth holds constants that groups read.
constexpr uint64_t kGroupPositions = uint64_t(13) << 32, kGroupTriangles = uint64_t(14) << 32,
                   kGroupCounts = uint64_t(15) << 32, kGroupConstants = uint64_t(16) << 32;
constexpr uint32_t kCountsPlace = 64;
}  // namespace

// Of the description; 0 unless somebody has set it.
uint32_t Drawing::wordOf(uint32_t number) const {
  // The last pair counts, as it does where a description is filled from the same list.
  uint32_t found = 0;
  for (const auto& [word, value] : settings_.words)
    if (word == number) found = value;
  return found;
}

// What they write, and constants that tell where on the picture positions lie and which triangles aren't drawn.
void Drawing::mapGroups() {
  // Starts anew for each draw. Counters and buffers must be reset together, because takeGroup goes
  // on reading each ring where it stopped. The sizes come from the same words that the program was
  // compiled with, so both sides agree on where a ring begins again.
  gds_.assign(65536, 0);
  streamOf_.clear(), groupCounts.clear();
  std::fill(std::begin(taken_), std::end(taken_), 0);
  given_[0] = given_[1] = 0;
  constexpr uint32_t kFirst = 52;
  const uint32_t streams = wordOf(1);
  const struct {
    uint64_t place;
    uint32_t stride, bytes;
  } buffers[] = {
      {kGroupPositions, 16, wordOf(3701)}, {kGroupTriangles, 4, streams * wordOf(3702)}, {kGroupCounts, 0, 256}};
  // Writes three descriptors, from dword 52 of the global table on. The one for triangles covers a
  // ring for each stream.
  for (uint32_t i = 0; i < 3; ++i) {
    const auto& [place, stride, bytes] = buffers[i];
    memory_.Map(place, bytes);
    const uint32_t words[4] = {uint32_t(place), uint32_t(place >> 32) | stride << 16, bytes, 0x24FAC};
    memcpy(memory_.At(kTables + 5 * kRoom + 4 * (kFirst + 4 * i), 16), words, 16);
  }
  memory_.Map(kIndices, kRoom);
  // Four bytes are written whatever the width, and the next index goes over those that were too
  // many: with 2 bytes the first one lies at 6 and the next at 8. This needs ascending order and a
  // little-endian host.
  for (uint32_t i = 0; i < settings_.indices.size(); ++i)
    memcpy(memory_.At(kIndices + (kFirstIndex + i) * settings_.indexBytes, 4), &settings_.indices[i], 4);
  // Four tables, or the addresses of four.
  memory_.Map(kGroupConstants, 1024);
  // The tables lie one behind the other, and 640 bytes on there is a list of their four addresses.
  // runGroups hands over one place or the other, depending on word 3688.
  constexpr uint32_t kPlaces[4] = {0, 52, 436, 564}, kAddresses = 640, kBoth = 2, kDropBack = 2, kCenters = 5;
  auto put = [&](uint32_t place, auto value) {
    memcpy(memory_.At(kGroupConstants + place, sizeof value), &value, sizeof value);
  };
  put(8, 0x40F), put(12, kCenters), put(16, 1 << 19), put(28, kDropBack), put(40, 1.0f), put(44, 1.0f);
  // Scale and offset from clip space to pixels, first for x, then for y. The scale of y is
  // negative, so y = 1 becomes row 0.
  const float width = settings_.width, height = settings_.height,
              scales[4] = {width / kBoth, width / kBoth, -height / kBoth, height / kBoth};
  for (uint32_t i = 0; i < 4; ++i) put(kPlaces[1] + 4 * i, scales[i]);
  for (uint32_t i = 0; i < 4; ++i) put(kAddresses + 8 * i, kGroupConstants + kPlaces[i]);
}

std::vector<uint32_t> Drawing::cornersOfTriangles() const {
  const std::vector<uint32_t>& all = settings_.indices;
  // Without a strip the indices are the corners already. In a strip, triangle 0 takes the indices
  // at 0, 1, 2 and triangle 1 those at 1, 3, 2, so they go round the same way. Fewer than three
  // give no triangle.
  if (!wordOf(3689)) return all;
  std::vector<uint32_t> corners;
  for (uint32_t i = 0; i + 2 < all.size(); ++i)
    for (uint32_t at : {i, i + 1 + i % 2, i + 2 - i % 2}) corners.push_back(all[at]);
  return corners;
}

// A chip draws a stream's triangles in its own tiles alone.
bool Drawing::isInStream(uint32_t triangle, uint32_t x, uint32_t y, double depth) const {
  if (depth < 0 || depth > 1) return false;
  // Tiles are 32 pixels wide and high and take turns. With two streams, the pixel at 40, 0 lies in
  // tile 1, which belongs to stream 0. With a single stream there is nothing to choose. On chips
  // without pairs the triangles come from no stream, so streamOf_ isn't asked.
  const uint32_t streams = hasPairs() ? wordOf(1) : 1, tile = x / 32 ^ y / 32;
  return streams < 2 || streamOf_.at(triangle) == (streams == 2 ? ~tile & 1 : tile & 3);
}

std::vector<Drawing::Vertex> Drawing::runGroups(uint32_t vertices, const std::vector<PatchPoint>& points) {
  // Gives groups of triangles to a program that drops some of them itself, and collects what is
  // left after each group. Lanes serve as vertices and as triangles at the same time, in up to
  // four waves.
  const Program& program = domain_ ? *domain_ : *vertex_;
  const std::vector<uint32_t> corners = cornersOfTriangles();
  if (!corners.empty()) vertices = corners.size();
  // It may read the indices itself. Then it gets the place of its first one, and the number of its first triangle.
  const bool reads = wordOf(3696), isStrip = reads && wordOf(3689);
  // A strip of n triangles has n + 2 vertices, a list has 3 * n. Either must fit into the lanes of
  // four waves.
  const uint32_t together = isStrip ? 4 * kLanes - 2 : 4 * kLanes / 3;
  const sc::SCTargetConstants target(family_);
  constexpr uint32_t kOwn = 5;
  const uint32_t resources = program.record.vertex.SPI_SHADER_PGM_RSRC2_VS, inputs = resources >> 16 & 3;
  std::vector<Vertex> drawn;
  for (uint32_t first = 0; first < vertices / 3; first += together) {
    const uint32_t count = std::min(vertices / 3 - first, together), lanes = isStrip ? count + 2 : 3 * count;
    const std::unique_ptr<sctest::Executor> started = startPair(program, nullptr, lanes, count);
    sctest::Executor& executor = *started;
    executor.gds = std::move(gds_);
    // groupCounts has a word for each stream of each earlier group, so this is the number of the
    // group, cut to 12 bits. gds_ moves into the executor and back just as memory_ does.
    executor.turn = groupCounts.size() / wordOf(1) & 0xFFF;
    const uint64_t constants = kGroupConstants + (wordOf(3688) ? 0 : 640);
    // The first register behind the user data. If parameters go through memory, the program finds
    // the place of its wave's there.
    uint32_t behind = program.record.vertex.firstUserSgpr;           // the user data
    for (const UserDataElement& element : program.elements)
      behind = std::max(behind, program.record.vertex.firstUserSgpr + element.start + element.count());
    for (uint32_t i = 0; i < kLanes * executor.waves.size(); ++i) {
      sctest::Executor::Wave& wave = executor.waves[i / kLanes];
      const uint32_t lane = i % kLanes;
      wave.scalar[2] = executor.turn | kCountsPlace << 14;
      wave.scalar[4] = patchPlace_;
      if (settings_.stageFlags & SCStageFlagParamSlots) wave.scalar[behind] = regions_ + i / kLanes * kLanes * 512;
      if (reads) {
        const uint64_t indices = settings_.indices.empty() || wordOf(3698) ? 0 : kIndices;
        wave.scalar[0] = uint32_t(indices), wave.scalar[1] = indices >> 32;
      }
      wave.scalar[6] = uint32_t(constants), wave.scalar[7] = constants >> 32;
      if (i < count) {
        // The places of the triangle's corners, 4 bytes each: triangle 2 has 24, 28 and 32. Two of
        // them share a register.
        wave.vector[0][lane] = 12 * i | (12 * i + 4) << 16, wave.vector[1][lane] = 12 * i + 8;
        wave.vector[2][lane] = first + i, wave.vector[3][lane] = 0;
      }
      if (reads) {
        wave.vector[2][lane] = first;
        fill(wave, lane, kOwn, inputs, {isStrip ? first : 3 * first, 0, 0, instance_});
        continue;
      }
      // Lanes without a vertex get number 0 and the wave's other values, so the loads that the
      // fetch code does for them find a buffer entry.
      if (points.empty() || i >= 3 * count) {      // the client's code fetches for all lanes
        const uint32_t number = i >= 3 * count ? 0 : corners.empty() ? 3 * first + i : corners[3 * first + i];
        fill(wave, lane, kOwn, inputs, {number, 0, 0, instance_});
        continue;
      }
      const PatchPoint& point = points[3 * first + i];
      fill(wave, lane, kOwn, inputs, {BitsOf(point.u), BitsOf(point.v), point.inGroup, point.patch});
    }
    // As much local memory as the register asks for, in granules. It belongs to this group alone;
    // lds_ isn't touched.
    executor.lds.resize((resources >> target.GetLdsSizeShiftMergedExportGeometry() & 511) << target.GetLdsGranuleLog2());
    runPair(executor, "a group");
    gds_ = std::move(executor.gds);
    vertexWork += executor.Total();
    vertexExports.insert(vertexExports.end(), executor.exports.begin(), executor.exports.end());
    given_[0] += count, given_[1] += lanes;
    takeGroup(executor, &drawn);
  }
  return drawn;
}

// Reads what a group has left, before the next one may write over it.
void Drawing::takeGroup(const sctest::Executor& executor, std::vector<Vertex>* drawn) {
  // Counts the position exports of a vertex: the register has four bits for each, and bit 2 of
  // them is looked at. 0x44 makes two.
  const uint32_t streams = wordOf(1), positions = __builtin_popcount(vertexRecord().SPI_SHADER_POS_FORMAT & 0x1111 * 4);
  std::vector<Vertex> vertices;
  uint64_t told = 0;
  for (uint32_t stream = 0; stream < streams; ++stream) {
    uint32_t& word = memory_.Word(kGroupCounts + kCountsPlace + wordOf(3703) * stream);
    // Bit 0 says that the word has been written, bits 1 to 11 count vertices, and the rest counts
    // triangles: 0x3007 means 3 of each. The word is set to 0 after reading, so a later group that
    // doesn't write it is noticed.
    const uint32_t count = word >> 12, most = wordOf(3702) / 4;
    if (!(word & 1)) throw std::runtime_error("a group hasn't told what it has left");
    groupCounts.push_back(word);
    vertices.resize(word >> 1 & 0x7FF);
    word = 0;
    told |= uint64_t(count) << 12 * stream;
    for (uint32_t i = 0; i < count; ++i) {
      // Each stream's triangles lie in a ring of most words. taken_ just goes on counting, and the
      // remainder finds the place. A word holds three vertex numbers of 10 bits.
      const uint32_t corners =
          memory_.Word(kGroupTriangles + wordOf(3702) * stream + 4 * ((taken_[1 + stream] + i) % most));
      for (uint32_t c = 0; c < 3; ++c) corners_.push_back(corners >> 10 * c & 1023);
      streamOf_.push_back(stream);
    }
    taken_[1 + stream] += count;
  }
  // Nobody waits for the room of parameters that there aren't.
  decltype(executor.groupMessages) expected = {{9, vertices.size()},
                                               {8, told | uint64_t(vertices.size()) << 12 * streams}};
  if (vertexRecord().noExports) expected.erase(expected.begin());
  // The messages must repeat the counts: first the number of vertices, then a value with 12 bits
  // for each stream's triangles and the vertices above them. One stream with 3 triangles and 5
  // vertices gives 3 | 5 << 12.
  if (executor.groupMessages != expected)
    throw std::runtime_error("a group's messages tell something else than its counts");
  // The positions of a vertex lie side by side, 16 bytes each, in a ring like that of the
  // triangles. With two for a vertex, entry 5 is the second one of vertex 2.
  for (uint32_t i = 0; i < positions * vertices.size(); ++i) {
    std::array<uint32_t, 4> values;
    for (uint32_t c = 0; c < 4; ++c)
      values[c] = memory_.Word(kGroupPositions + (taken_[0] + i) % (wordOf(3701) / 16) * 16 + 4 * c);
    takePosition(&vertices[i / positions], i % positions, values);
  }
  taken_[0] += positions * vertices.size();
  // The same places that runGroups has given to the waves. Then four waves are passed over,
  // however many the group had.
  for (uint32_t i = 0; i < vertices.size(); ++i) vertices[i].region = regions_ + i * 512;
  regions_ += 4 * kLanes * 512;
  for (const sctest::Executor::Export& out : executor.exports)
    for (uint32_t lane = 0; lane < kLanes; ++lane) {
      if (!(out.lanes >> lane & 1)) continue;
      constexpr uint32_t kParameters = 32;
      const uint32_t parameter = out.target - kParameters;
      // The vertices that are left have no gaps in their numbers, and vertex n exports its
      // parameters from lane n, counted over the waves. A lane beyond them must not export.
      if (out.target < kParameters || out.wave * kLanes + lane >= vertices.size())
        throw std::runtime_error("a group exports what nobody waits for");
      std::vector<std::array<uint32_t, 4>>& parameters = vertices[out.wave * kLanes + lane].parameters;
      parameters.resize(std::max<size_t>(parameters.size(), parameter + 1));
      for (uint32_t c = 0; c < 4; ++c)
        if (out.enabled >> c & 1) parameters[parameter][c] = out.values[c][lane];
    }
  // Turns vertex numbers into corners, three for a triangle; at throws for a vertex that isn't
  // left. corners_ is emptied for the next group, but streamOf_ goes on, in step with the
  // triangles drawn, as isInStream looks them up there.
  for (uint32_t corner : corners_) drawn->push_back(vertices.at(corner));
  corners_.clear();
}

// Where several streams have a triangle, each has it.
std::string Drawing::whatIsLeft() const {
  const uint32_t streams = std::max(wordOf(1), 1u);
  // groupCounts holds the streams' words of a group side by side. Vertices are taken from the
  // first of them, so they count once, and not at all if no stream has a triangle of the group.
  std::vector<uint32_t> triangles(streams);
  uint32_t vertices = 0;
  for (uint32_t i = 0; i < groupCounts.size(); i += streams) {
    bool isEmpty = true;
    for (uint32_t j = 0; j < streams; ++j)
      triangles[j] += groupCounts[i + j] >> 12, isEmpty &= !(groupCounts[i + j] >> 12);
    vertices += isEmpty ? 0 : groupCounts[i] >> 1 & 0x7FF;
  }
  std::string text = "triangles ";
  for (uint32_t j = 0; j < streams; ++j) text += (j ? "+" : "") + std::to_string(triangles[j]);
  return text + " of " + std::to_string(given_[0]) + ", vertices " + std::to_string(vertices) + " of " +
         std::to_string(given_[1]);
}

// ---- Pixels

namespace {

// Weights of a triangle's corners, as planes over the picture: divided by w, they are even there.
struct Planes {
  // Plane i gives the weight of corner i, divided by w, at a place in clip space.
  double of[3][3];                               // a · x + b · y + c
  bool valid, isFront;                           // its corners go round against the clock

  explicit Planes(const double (&p)[3][4]) {
    auto m = [&](uint32_t row, uint32_t column) { return p[row % 3][column == 2 ? 3 : column]; };
    // Inverts the matrix of the corners' x, y and w; z is left out. Plane i is 1 at corner i,
    // taken with its w, and 0 at the others, so on the picture the three add up to 1 / w. A
    // determinant of 0 means no area: valid is false, and Covers gives false whatever the
    // divisions have made.
    double determinant = 0;
    for (uint32_t i = 0; i < 3; ++i) {
      for (uint32_t c = 0; c < 3; ++c) {
        const uint32_t c1 = (c + 1) % 3, c2 = (c + 2) % 3;
        of[i][c] = m(i + 1, c1) * m(i + 2, c2) - m(i + 1, c2) * m(i + 2, c1);
      }
      determinant += i ? 0 : of[0][0] * m(0, 0) + of[0][1] * m(0, 1) + of[0][2] * m(0, 2);
    }
    valid = determinant != 0, isFront = determinant > 0;
    for (double(&plane)[3] : of)
      for (double& value : plane) value /= determinant;
  }
  double At(uint32_t i, double x, double y) const { return of[i][0] * x + of[i][1] * y + of[i][2]; }
  double DepthAt(const double (&corners)[3][4], double x, double y) const {
    // The weights are divided by w already, so this is z / w, without a division of its own.
    return At(0, x, y) * corners[0][2] + At(1, x, y) * corners[1][2] + At(2, x, y) * corners[2][2];
  }
  // What lies on an edge of two triangles belongs to one.
  bool Covers(double x, double y) const {
    for (uint32_t i = 0; i < 3; ++i) {
      // On an edge the value is 0. It counts if the plane rises with x, or, where x changes
      // nothing, with y. For the neighbour across the edge the plane falls there, so the point is
      // drawn once.
      const double value = At(i, x, y);
      if (value < 0 || (value == 0 && !(of[i][0] > 0 || (of[i][0] == 0 && of[i][1] > 0)))) return false;
    }
    return valid;
  }
};

}  // namespace

const double (*Drawing::samplePositions() const)[2] {
  // Offsets from the middle of a pixel, in pixels, with y downwards. The order is that of the
  // sample numbers, and draw gives the same values to the programs as constants. A number of
  // samples without a table throws.
  static constexpr double kOne[1][2] = {}, kTwo[2][2] = {{0.25, 0.25}, {-0.25, -0.25}},
                          kFour[4][2] = {{-0.125, -0.375}, {0.375, -0.125}, {-0.375, 0.125}, {0.125, 0.375}},
                          kEight[8][2] = {{0.0625, -0.1875}, {-0.0625, 0.1875}, {0.3125, 0.0625}, {-0.1875, -0.3125},
                                          {-0.3125, 0.3125}, {-0.4375, -0.0625}, {0.1875, 0.4375}, {0.4375, -0.4375}};
  switch (settings_.samples) {
    case 1: return kOne;
    case 2: return kTwo;
    case 4: return kFour;
    case 8: return kEight;
  }
  throw std::runtime_error("a pixel has 1, 2, 4 or 8 samples");
}

// Runs the pixel program for the given waves at once, then writes their exports to the picture. On
// the way it throws for what the record doesn't announce, such as discarded pixels, and for a wave
// whose last export isn't marked.
void Drawing::runPixels(const std::vector<Vertex>& vertices, const std::vector<std::vector<Quad>>& waves) {
  sctest::Executor executor(family_, pixel_->client.code, waves.size());
  takeMemory(&executor, pixel_->client.code);
  const uint32_t next = start(*pixel_, executor);
  executor.lds.resize((pixelRecord().SPI_SHADER_PGM_RSRC2_PS >> 8 & 255) << sc::SCTargetConstants(family_).GetLdsGranuleLog2());
  executor.pixels = true;
  executor.attributeCount = attributeCount() + madeByChip();
  executor.turn = hasTurn() ? 5 : 0;
  // Wave 0 is the pattern that start has filled, so it must be the last one to change.
  for (uint32_t w = waves.size(); w--;) {
    if (w) executor.waves[w] = executor.waves[0];
    startPixels(executor.waves[w], next, vertices, waves[w]);
  }
  if (isOrdered()) orderWaves(executor, waves);
  const std::string problem = executor.Run(100000000);
  memory_ = std::move(executor.memory);
  if (!problem.empty()) throw std::runtime_error("pixels: " + problem);
  // Waves may finish in any order, but later ones must go over earlier ones in the picture. The
  // sort is stable, so a wave's own exports stay in their order.
  std::stable_sort(executor.exports.begin(), executor.exports.end(),
                   [](const auto& a, const auto& b) { return a.wave < b.wave; });
  pixelExports.insert(pixelExports.end(), executor.exports.begin(), executor.exports.end());
  std::vector<bool> isDone(waves.size());
  constexpr uint32_t kMask = 2;                          // the channel of the depth's export that leaves samples out
  // The samples that the program leaves are collected from all exports first, because they count
  // for colours, too, whichever of the two comes first. Without such an export all bits stay set.
  std::vector<std::array<uint32_t, kLanes>> left(waves.size());
  for (auto& lanes : left) lanes.fill(~0u);
  for (const sctest::Executor::Export& out : executor.exports)
    if (out.target == kDepthTarget && out.enabled >> kMask & 1 && settings_.samples > 1)
      std::copy_n(out.values[kMask], kLanes, left[out.wave].begin());
  for (const sctest::Executor::Export& out : executor.exports) {
    const std::vector<Quad>& quads = waves[out.wave];
    for (uint32_t lane = 0; lane < 4 * quads.size(); ++lane) {
      const Quad& quad = quads[lane / 4];
      // At sample rate a lane stands for one sample and may write that one alone.
      const uint32_t own = pixelRecord().runAtSampleRate ? 1u << quad.sample : ~0u;
      constexpr uint32_t kDiscards = 6;
      const bool isLeft = out.lanes >> lane & 1;
      // A covered lane that is missing from the export has been discarded. That is allowed if bit
      // 6 of the register announces it.
      if (!isLeft && quad.samples[lane % 4] && !(pixelRecord().DB_SHADER_CONTROL >> kDiscards & 1))
        throw std::runtime_error("a pixel is discarded that the chip counts already");
      if (isLeft)
        writePixel(out, lane, quad.x + lane % 2, quad.y + lane / 2 % 2,
                   quad.samples[lane % 4] & own & left[out.wave][lane]);
    }
    // Each export replaces the flag, so the last one of a wave decides. A wave that exports
    // nothing stays false and throws, too.
    isDone[out.wave] = out.done;
  }
  if (std::count(isDone.begin(), isDone.end(), false)) throw std::runtime_error("the last export isn't marked");
}

// Waves that write the same pixels wait for each other; so do the quads of one.
bool Drawing::hasTurn() const { return pixelRecord().SPI_SHADER_PGM_RSRC2_PS >> 7 & 1; }
bool Drawing::isOrdered() const {
  return sc::SCTargetConstants(family_).SupportsPops() && pixelRecord().SPI_SHADER_PGM_RSRC2_PS >> 25 & 1;
}

// Tells each wave which earlier one it has to wait for, and which of its own quads have to wait
// for others in it. Quads are compared by their places, whatever triangle they belong to.
void Drawing::orderWaves(sctest::Executor& executor, const std::vector<std::vector<Quad>>& waves) const {
  // Numbers have 10 bits, so from 1020 on the fifth wave has number 0. A few waves are enough to
  // try a program where they wrap.
  constexpr uint32_t kFirst = 1020, kCounter = 1;      // numbers start again soon
  std::map<std::pair<uint32_t, uint32_t>, uint32_t> lastOf;   // the wave that has covered a quad
  const uint32_t word = executor.waves[0].orderingAt;
  for (uint32_t w = 0; w < waves.size(); ++w) {
    sctest::Executor::Wave& wave = executor.waves[w];
    uint32_t last = 0, parts = 0;
    bool overlaps = false;
    std::set<std::pair<uint32_t, uint32_t>> part;
    for (uint32_t q = 0; q < waves[w].size(); ++q) {
      const std::pair<uint32_t, uint32_t> place = {waves[w][q].x, waves[w][q].y};
      // A place that comes twice in a wave begins a new part, marked by the bit of its quad. The
      // set starts again, since just the current part must be free of repetitions.
      if (part.count(place)) part.clear(), parts |= 1u << q;
      part.insert(place);
      if (const auto before = lastOf.find(place); before != lastOf.end() && before->second != w)
        last = overlaps ? std::max(last, before->second) : before->second, overlaps = true;
      lastOf[place] = w;
    }
    wave.number = (kFirst + w) & 1023, wave.counter = kCounter;
    // Bits 0 to 9 are the wave's own number, bits 16 to 25 that of the one to wait for, and bit 31
    // says that there is something to wait for. If waves 0 and 1 cover the same quad, wave 1 has
    // 1021 and waits for 1020. Without an overlap the number just before its own stands there.
    wave.scalar[word] =
        wave.number | ((kFirst + last) & 1023) << 16 | kCounter << 28 | uint32_t(overlaps || parts) << 31;
    if (!overlaps) wave.scalar[word] = (wave.scalar[word] & ~(1023u << 16)) | ((wave.number - 1) & 1023) << 16;
    wave.scalar[word + 1] = parts;
  }
}

// Fills the attributes, then the scalar and vector registers of one wave. next is a copy, so each
// wave counts from the same register.
void Drawing::startPixels(sctest::Executor::Wave& wave, uint32_t next, const std::vector<Vertex>& vertices,
                          const std::vector<Quad>& quads) {
  const SCShaderOutputPS& record = pixelRecord();
  const SCShaderOutputVS& from = vertexRecord();
  // What the corners hand on: by the names that both programs give it.
  const bool inMemory = settings_.stageFlags & SCStageFlagParamSlots;
  const uint32_t all = (1u << settings_.samples) - 1;
  bool isWhole = true;                           // all that it covers: centroids are centers
  for (const Quad& quad : quads)
    for (uint32_t samples : quad.samples) isWhole &= !samples || samples == all;
  wave.parametersWord = uint32_t(isWhole) << 31 | 5 << 2;
  uint32_t last = ~0u;
  for (uint32_t q = 0; q < quads.size(); ++q) {
    // Quads of a triangle follow each other, so a new number starts a new set of attributes. Bit
    // 15 + q marks the quad with which it begins; the first one needs no mark.
    if (quads[q].triangle == last) continue;
    last = quads[q].triangle;
    if (q) wave.parametersWord |= 1u << (15 + q);
    const size_t base = wave.attributes.size();
    wave.attributes.resize(base + 4 * (attributeCount() + madeByChip()));
    // Behind the attributes that the program in front has filled comes the one that the chip makes
    // itself: the place on a point's square, from its third channel on.
    for (uint32_t c = 0; c < 2 * madeByChip(); ++c)
      for (uint32_t corner = 0; corner < 3; ++corner)
        wave.attributes[base + 4 * attributeCount() + 2 + c][corner] = BitsOf(vertices[3 * last + corner].place[c]);
    // This chip has no register for the region of parameters. Their addresses come as an attribute
    // instead, which the vertices have exported as parameter 0.
    if (inMemory && !sc::SCTargetConstants(family_).HasParameterRegion() &&
        attributeCount())  // one attribute: where they lie
      for (uint32_t corner = 0; corner < 3; ++corner)
        wave.attributes.at(base)[corner] = vertices[3 * last + corner].parameters.at(0)[0];
    else for (uint32_t i = 0; i < record.inputCount; ++i) {
      const uint32_t word = record.inputMapping[i][0], attribute = word >> 20 & 255;
      if (attribute >= attributeCount()) throw std::runtime_error("an attribute that the chip doesn't hand on");
      // Looks for the output with the same name, the low 16 bits. The numbers needn't agree: the
      // attribute is the pixel program's, the parameter comes from bits 16 to 23 of the output's
      // mapping. An input that nobody writes keeps what resize has put there.
      for (uint32_t k = 0; k < from.outputMappingCount; ++k) {
        constexpr uint32_t kPrimitive = 9;             // there is one number of it
        const uint32_t name = from.outputMapping[k][0] & 0xFFFF;
        if (name != (word & 0xFFFF) && ((name & 255) != kPrimitive || (word & 255) != kPrimitive)) continue;
        // Halves, two of them, and the other one's name
        const uint32_t halves = from.outputMapping[k][0] >> 24 & 3, other = from.outputMapping[k][1] & 255;
        if (halves != (record.inputMapping[i][1] >> 1 & 3) || (halves > 1 && other != (record.inputMapping[i][1] >> 3 & 255)))
          throw std::runtime_error("a parameter has halves for one of the programs alone");
        const uint32_t parameter = from.outputMapping[k][0] >> 16 & 255;
        for (uint32_t c = 0; c < 4; ++c)
          for (uint32_t corner = 0; corner < 3; ++corner) {
            const Vertex& vertex = vertices[3 * last + corner];
            uint32_t& value = wave.attributes[base + 4 * attribute + c][corner];
            // With parameters in memory the attribute is an address: parameter 2 of a vertex whose
            // region begins at 1024 lies at 1056. The four channels get the same one.
            if (inMemory) value = vertex.region + 16 * parameter;
            else if (parameter < vertex.parameters.size())
              value = vertex.parameters[parameter][c];
          }
      }
    }
  }
  // These follow the user data in this order: the word about parameters, the turn, two words about
  // ordering, private memory. Those that the program doesn't ask for are left out, and the rest
  // moves up.
  wave.scalar[next++] = wave.parametersWord;
  if (hasTurn()) wave.scalar[next++] = 0x7005;
  if (isOrdered()) wave.orderingAt = next, next += 2;
  if (record.ScratchSize) wave.scalar[next] = 0;

  uint64_t lanes = 0;
  for (uint32_t lane = 0; lane < 4 * quads.size(); ++lane) {
    const Quad& quad = quads[lane / 4];
    const uint32_t samples = quad.samples[lane % 4];
    // Lanes that aren't covered are off in the mask, but their registers are filled like the
    // others: a quad needs its neighbours for differences between pixels.
    lanes |= uint64_t(samples != 0) << lane;
    double corners[3][4];
    for (uint32_t i = 0; i < 3; ++i) std::copy_n(vertices[3 * quad.triangle + i].position, 4, corners[i]);
    const Planes planes(corners);
    const uint32_t px = quad.x + lane % 2, py = quad.y + lane / 2 % 2;
    // At the middle, at the sample, at the first sample that is covered, unless all are
    const double (*const positions)[2] = samplePositions();
    struct Place {
      double x, y, weights[3], inverse = 0, z = 0;
    } places[3];
    for (uint32_t p = 0; p < 3; ++p) {
      Place& place = places[p];
      // __builtin_ctz must not get 0, so a lane without samples names the first position; isMiddle
      // then has it use the middle instead.
      const double* from = p == 1 ? positions[quad.sample] : positions[samples ? __builtin_ctz(samples) : 0];
      const bool isMiddle = !p || (p == 2 && (samples == all || !samples));
      place.x = px + 0.5 + (isMiddle ? 0 : from[0]), place.y = py + 0.5 + (isMiddle ? 0 : from[1]);
      for (uint32_t i = 0; i < 3; ++i) {
        // Goes from pixels to clip space, with y turned round: in a picture four pixels wide, x =
        // 0.5 becomes -0.75. The sum of the weights is 1 / w there, and with z it gives the depth.
        place.weights[i] = planes.At(i, 2 * place.x / settings_.width - 1, 1 - 2 * place.y / settings_.height);
        place.inverse += place.weights[i], place.z += place.weights[i] * corners[i][2];
      }
    }
    uint32_t reg = 0;
    auto put = [&](double value) {
      const float single = value;
      memcpy(&wave.vector[reg++][lane], &single, 4);
    };
    // Bits ask for inputs, and the registers follow in the order of the bits, without gaps. So the
    // loop must go upwards, and each case must move reg by what its input takes, even where it
    // writes nothing.
    const uint32_t wanted = record.SPI_PS_INPUT_ADDR;
    constexpr uint32_t kWeights = 0x7F, kInPerspective = 0xF, kPositionW = 1 << 11;
    if (!(wanted & (wanted & kPositionW ? kInPerspective : kWeights))) throw std::runtime_error("the chip can't start without weights");
    for (uint32_t bit = 0; bit < 15; ++bit) {
      if (!(wanted >> bit & 1)) continue;
      const bool centroid = bit == 2 || bit == 6;
      if (bit == 3) {
        put(places[0].weights[1]), put(places[0].weights[2]), put(places[0].inverse);
      } else if (bit < 7) {
        // All samples are covered: the center serves for both, if the program reads both.
        if (centroid && isWhole && wanted >> (bit - 1) & 1) { reg += 2; continue; }
        const bool linear = bit > 3;
        const Place& place = places[centroid ? 2 : bit == 0 || bit == 4];
        // Two weights are enough, as the three add up to 1. Divided by 1 / w they are right in
        // perspective; multiplied by the corner's own w they are even on the picture.
        for (uint32_t i : {1, 2}) put(linear ? place.weights[i] * corners[i][3] : place.weights[i] / place.inverse);
      } else if (bit >= 8 && bit < 12) {
        constexpr uint32_t kPlaces[3] = {0, 2, 1};     // center, centroid, sample
        const Place& place = places[kPlaces[record.posFloatLocation]];
        put(bit == 8 ? place.x : bit == 9 ? place.y : bit == 10 ? place.z : place.inverse);
      } else if (bit == 12) {
        put(planes.isFront ? 1 : -1);
      } else {
        constexpr uint32_t kSampleNumber = 8, kLayer = 16;      // their first bits
        const Vertex& corner = vertices[3 * quad.triangle];
        // One register holds several numbers: the corners less one in its lowest bits, the sample
        // from bit 8 on, the layer from bit 16 on.
        const uint32_t numbers = (corner.corners - 1) | quad.sample << kSampleNumber | corner.layer << kLayer;
        wave.vector[reg++][lane] = bit == 14 ? samples : bit == 13 ? numbers : 0;
      }
    }
  }
  wave.scalar[kExec] = uint32_t(lanes), wave.scalar[kExec + 1] = lanes >> 32;
}

void Drawing::writePixel(const sctest::Executor::Export& out, uint32_t lane, uint32_t x, uint32_t y,
                         uint32_t samples) {
  if (x >= settings_.width || y >= settings_.height || out.target > kDepthTarget) return;
  uint32_t target = out.target;
  // Export n belongs to the nth target whose four bits in the mask aren't all 0, counted from 0:
  // with the mask 0xF0F, export 1 writes target 2.
  if (target < kDepthTarget) {  // exports have no gaps, targets may: those in the mask are meant, in order
    const uint32_t mask = pixelRecord().CB_SHADER_MASK;
    uint32_t place = target;
    for (target = 0; target < 8; ++target)
      if (mask >> 4 * target & 15 && !place--) break;
    if (target == 8) throw std::runtime_error("an export to a target that the mask leaves out");
  }
  std::string text;
  auto add = [&text](const std::string& value) { text += (text.empty() ? "" : ",") + value; };
  for (uint32_t c = 0; c < 4; ++c) {
    if (!(out.enabled >> c & 1)) continue;
    // Depth, stencil values, samples: each has a bit of its own, and a place in the format.
    constexpr uint32_t kControls[4] = {1 << 0, 1 << 1 | 1 << 2, 1 << 8, 0}, kFormats[4] = {1 << 1 | 1 << 2 | 1 << 3 | 1 << 9, 1 << 2 | 1 << 9, 1 << 9, 1 << 3 | 1 << 9};
    const SCShaderOutputPS& record = pixelRecord();
    if (target == kDepthTarget && !(record.DB_SHADER_CONTROL & kControls[c] && kFormats[c] >> record.SPI_SHADER_Z_FORMAT & 1))
      continue;
    if (target == kDepthTarget && c == 2 && settings_.samples > 1) continue;   // which samples: that shows
    if (!out.compressed) {
      add(Number(FloatOf(out.values[c][lane])));
      continue;
    }
    // Two channels share a word: channel 3 is the upper half of word 1. The format says how to
    // read a half. As a signed fraction, -32768 would come out a little below -1, so it is cut
    // there.
    const uint32_t half = out.values[c / 2][lane] >> 16 * (c % 2) & 0xFFFF;
    switch (settings_.format) {
      case 5: add(Number(half / 65535.0f)); break;
      case 6: add(Number(std::max(int16_t(half) / 32767.0f, -1.0f))); break;
      case 7: add(std::to_string(half)); break;
      case 8: add(std::to_string(int16_t(half))); break;
      default: add(Number(FloatOfHalf(half)));
    }
  }
  for (uint32_t i = 0; i < settings_.samples; ++i) {
    // Samples are kept apart, one behind the other for each pixel, and those in the mask get the
    // same text. A later write replaces an earlier one: there is neither blending nor a depth
    // test.
    std::vector<std::string>& values = picture_[(y * settings_.width + x) * settings_.samples + i].values;
    values.resize(kDepthTarget + 1);
    if (samples >> i & 1) values[target] = text;
  }
}

// ---- A drawing

// Writers see rings whose lanes lie side by side, readers plain memory.
void Drawing::mapRings(uint32_t vertices) {
  // Maps the rings between vertex, geometry and copy program, and writes their descriptors into
  // the global table. The memory of a ring is described more than once: the vertex ring at dword 8
  // for writers with lanes side by side, and at dword 12 as plain memory for readers.
  const SCGeometryPart& record = geometryRecord().geometry;
  // Counted in whole waves with some to spare, because a wave takes its full part of the ring even
  // if few of its lanes are on.
  const uint32_t itemBytes = 4 * ringRecord().esGsRingItemSize, room = (vertices / kLanes + 2) * kLanes * itemBytes;
  memory_.Map(kVertexRing, room);
  if (!hull_) memory_.Word(kConstants + kPatchBuffer * kRoom) = itemBytes;     // for patches
  constexpr uint32_t kSideBySide = 1u << 31, k64Lanes = 7u << 21, k16Lanes = 5u << 21;
  auto describe = [&](uint32_t dword, uint64_t base, uint32_t stride, uint32_t size, uint32_t lanes) {
    const uint32_t words[4] = {uint32_t(base), uint32_t(base >> 32) | stride << 16 | (lanes ? kSideBySide : 0), size,
                               0x24FAC | lanes};
    memcpy(memory_.At(kTables + 5 * kRoom + 4 * dword, 16), words, 16);
  };
  describe(8, kVertexRing, itemBytes, room, k64Lanes);
  describe(12, kVertexRing, 0, room, 0);
  // To get more than the lanes need from the system would take longer than to run them.
  const uint32_t lanes = vertices * std::max(record.VGT_GS_INSTANCE_CNT >> 2 & 127, 1u),
                 emitted = std::min((lanes + kLanes) * kGeometryItem, kGeometryRoom);
  for (uint32_t stream = 0; stream < 4; ++stream) memory_.Map(kGeometryRing + stream * kGeometryRoom, emitted);
  for (uint32_t stream = 0; stream < 4; ++stream) {
    const uint32_t stride = 4 * record.streamVertexSize[stream] * record.maxOutputVertexCount,
                   offset = stream * kGeometryRoom;
    // With this flag the descriptor has the base of the whole ring and a stride that fits no
    // stream. A program that doesn't take both from the constants above writes to the wrong place.
    const bool isApart = settings_.stageFlags & SCStageFlagGsRingDescriptors;
    const uint32_t own[2] = {stride, offset}, other = 0x2AAA;       // its descriptor's own stride doesn't count
    memcpy(memory_.At(kConstants + kRingBuffer * kRoom + 8 * stream, 8), own, 8);
    describe(16 + 4 * stream, kGeometryRing + (isApart ? 0 : offset), isApart ? other : stride, kGeometryRoom, k16Lanes);
  }
  describe(32, kGeometryRing, 0, 4 * kGeometryRoom, 0);
}

// Makes one picture, and resets memory, counters and lists for it first. It keeps pointers to the
// arguments, and buffers that programs may write are copied back into them at the end, so the
// caller finds results there as well as in the text.
std::string Drawing::draw(std::vector<Argument>& arguments) {
  memory_ = {};
  buffers_.clear(), images_.clear(), vertexExports.clear(), pixelExports.clear();
  memory_.Map(kTables, 8 * kRoom);
  memory_.Map(kConstants, 64 * kRoom);
  memory_.Map(kFurther, kRoom);
  uint32_t row = 0;
  // Buffers and images are numbered apart, in the order in which they are given. Anything else
  // fills the next row of cb0, with 16 bytes at most. A buffer that is larger than its slot would
  // reach into the next one, so it is refused.
  for (Argument& a : arguments) {
    if (a.kind == Argument::Buffer || a.kind == Argument::Image) {
      std::vector<const Argument*>& list = a.kind == Argument::Buffer ? buffers_ : images_;
      const uint64_t address = (a.kind == Argument::Buffer ? kBuffers : kImages) + list.size() * kRoom;
      if (a.size > kRoom) throw std::runtime_error("a buffer is too large");
      memory_.Map(address, a.size);
      if (a.size) memcpy(memory_.At(address, a.size), a.data.get(), a.size);
      list.push_back(&a);
    } else {
      memcpy(memory_.At(kConstants + 16 * row++, 16), a.data.get(), std::min<size_t>(a.size, 16));
    }
  }
  for (const Program* program : {vertex_.get(), hull_.get(), domain_.get(), geometry_.get(), pixel_.get(), kernel_.get()}) {
    if (!program) continue;
    // A program may have asked for constants when it was compiled: values that it defines itself,
    // and some that a driver knows. They go to the program's own buffer, at the rows that its
    // record names.
    const uint64_t buffer = kConstants + program->description[0].constantsBufferId * kRoom;
    for (uint32_t i = 0; i < program->record.vertex.definedConstCount[0]; ++i)
      memcpy(memory_.At(buffer + 16 * program->defined[i].index, 16), program->defined[i].values, 16);
    for (uint32_t i = 0; i < program->record.vertex.internalConstCount[0]; ++i) {
      // Where the picture begins in the window; a factor of texels.
      const SCInternalConst& wanted = program->fromDriver[i];
      const float value = wanted.sourceKind == 11   ? 100
                          : wanted.sourceKind == 12 ? 200
                          : wanted.sourceKind == 22 ? 2
                                                    : 0;
      if (!value) continue;
      memcpy(memory_.At(buffer + 16 * wanted.index + 4 * wanted.component, 4), &value, 4);
    }
  }
  // How many samples the target has, and the row in which their positions begin.
  const uint32_t samplePlace[2] = {settings_.samples, 7};
  memcpy(memory_.At(kConstants + kSampleTable * kRoom + 16 * 128, 8), samplePlace, 8);
  for (uint32_t i = 0; i < settings_.samples; ++i) {
    const float position[2] = {float(samplePositions()[i][0]), float(samplePositions()[i][1])};
    memcpy(memory_.At(kConstants + kSamplePositions * kRoom + 16 * (samplePlace[1] + i), 8), position, 8);
  }
  const struct {
    uint32_t dataClass, dwords;
  } tables[] = {{ConstBuffer, 4}, {Uav, 8}, {Resource, 8}, {Sampler, 4}};
  // Fills 64 descriptors in each table, whether an argument is there or not. The order of tables
  // must agree with the places in userData: vertex inputs, constant buffers, UAVs, resources,
  // samplers. For these classes userData doesn't look at the program, so the vertex program serves
  // for all.
  for (uint32_t id = 0; id < 64; ++id) {
    const std::vector<uint32_t> input = bufferWords(id);
    memcpy(memory_.At(kTables + 16 * id, 16), input.data(), 16);
    for (uint32_t t = 0; t < std::size(tables); ++t) {
      std::vector<uint32_t> words = userData(*vertex_, {tables[t].dataClass, id, 0, tables[t].dwords, 0});
      words.resize(tables[t].dwords);
      memcpy(memory_.At(kTables + (1 + t) * kRoom + 4 * words.size() * id, 4 * words.size()), words.data(),
             4 * words.size());
    }
  }
  const uint32_t scratch[4] = {uint32_t(kPrivate), uint32_t(kPrivate >> 32), ~0u, 0x24FAC};
  memcpy(memory_.At(kTables + 5 * kRoom + 16, 16), scratch, 16);

  constexpr uint32_t kRegion = 1 << 25;
  if (settings_.stageFlags & SCStageFlagParamSlots) memory_.Map(kParameters, kRegion);
  const uint32_t parameters[4] = {uint32_t(kParameters), uint32_t(kParameters >> 32), kRegion, 0x24FAC};
  memcpy(memory_.At(kTables + 5 * kRoom + 176, 16), parameters, 16);

  if (buffers_.empty()) throw std::runtime_error("there are no vertices");
  // The first buffer tells how many vertices there are, one for each 16 bytes.
  const uint32_t count = buffers_[0]->size / 16;
  const Program& front = geometry_ ? *geometry_ : domain_ ? *domain_ : *vertex_;
  // Chips that can add the lane's number to the index themselves; the last one lets the program do it.
  const uint32_t addsLane = sc::SCTargetConstants(family_).SupportsBufferAddThreadId() ? 1u << 23 : 0;
  for (uint32_t i = 0; i < 4; ++i) {
    const uint64_t place = kStreamOut + i * kRoom;
    // Cut to whole vertices: with a stride of 24 bytes, 65520 of the 65536 can be used. A buffer
    // without outputs has a stride of 0 and gets no room.
    const uint32_t stride = 4 * front.description[0].streamOutStrides[i], bytes = stride ? kRoom / stride * stride : 0;
    memory_.Map(place, kRoom);
    const uint32_t records = sc::SCTargetConstants(family_).UsesByteRecordCount() ? bytes : stride ? bytes / stride : 0;
    const uint32_t written[4] = {uint32_t(place), uint32_t(place >> 32) | stride << 16, records, 0x74FAC | addsLane};
    memcpy(memory_.At(kTables + 6 * kRoom + 16 * i, 16), written, 16);
  }
  constexpr uint32_t kMostNew = 64;                // triangles for one
  // Instances write behind each other, so these are reset here and not in the loop below.
  std::fill(std::begin(streamed_), std::end(streamed_), 0);
  regions_ = 0;
  lds_.assign(65536, 0xCD);
  // How many vertices patches turn into isn't known before their factors are, so the ring gets
  // room for 64 from each one.
  if (geometry_) mapRings(hull_ ? kMostNew * count : count);
  // With a kernel there is nothing to rasterize; the buffers that it has written are the whole
  // result.
  if (kernel_) return runKernel(count), storedBuffers();
  if (hasPairs() && rejectsTriangles()) mapGroups();
  std::vector<Vertex> vertices;
  for (instance_ = 0; instance_ < settings_.instances; ++instance_) {
    // Places in the ring belong to one instance: its geometry program reads them before the next
    // instance writes there.
    ringPlaces_.clear(), ringWaves_ = 0;
    std::vector<Vertex> own = hull_                     ? runPatches(count)
                              : geometry_ && hasPairs() ? runGeometryPair(count)
                              : hasPairs() && rejectsTriangles() ? runGroups(count)
                              : !settings_.indices.empty()
                                  ? runVertices(*vertex_, cornersOfTriangles().size(), cornersOfTriangles())
                                  : runVertices(*vertex_, count);
    // Without pairs, the vertices that have just run lie in the ring. Their number gives that of
    // the primitives, and what the geometry program makes of them takes their place.
    if (geometry_ && !hasPairs()) own = runGeometry(own.size() / patchSize_);
    // Patches in the domain of lines give two corners for each piece. Everything below expects
    // three, so the lines are made into triangles here.
    if (hull_ && !geometry_ && !hullRecord().hull.tsDomain) own = widen(own, 2);
    vertices.insert(vertices.end(), own.begin(), own.end());
  }
  const uint32_t control = vertexRecord().PA_CL_VS_OUT_CNTL;
  if (!geometry_ && vertexRecord().VGT_STRMOUT_CONFIG >> 4 & 7) vertices.clear();    // it draws another stream
  for (uint32_t i = 0; i < 4; ++i) {
    const SCShaderDescription& stage = front.description[0];
    // Vertices that went to this buffer, taken from the counter of the stream that writes it. A
    // buffer that no output names stays empty.
    uint32_t written = 0;
    for (uint32_t k = 0; k < stage.streamOutDeclCount; ++k)
      if (stage.streamOutDecls[k].buffer == i) written = streamed_[stage.streamOutDecls[k].stream & 3];
    streamOut[i].resize(written * stage.streamOutStrides[i]);
    if (!streamOut[i].empty()) memcpy(streamOut[i].data(), memory_.At(kStreamOut + i * kRoom, 4 * streamOut[i].size()), 4 * streamOut[i].size());
  }
  picture_.assign(settings_.width * settings_.height * settings_.samples, {});
  // The last wave in the list is the one that takes further quads. flush closes it and opens an
  // empty one; unless waves are ordered, those closed run at once and are forgotten. At the end
  // the open one is empty and is taken off.
  std::vector<std::vector<Quad>> waves(1);
  auto flush = [&] {                                     // those that wait for each other run together
    if (waves.back().empty()) return;
    if (!isOrdered()) runPixels(vertices, waves), waves.clear();
    waves.emplace_back();
  };
  for (uint32_t triangle = 0; triangle < vertices.size() / 3; ++triangle) {
    double corners[3][4];
    for (uint32_t i = 0; i < 3; ++i) std::copy_n(vertices[3 * triangle + i].position, 4, corners[i]);
    const Planes planes(corners);
    // A first corner whose x is NaN drops the triangle. A program that rejects triangles drops
    // those seen from behind; skipping them here as well keeps the picture the same on chips that
    // leave this to the fixed hardware.
    if (std::isnan(corners[0][0]) || (rejectsTriangles() && !planes.isFront)) continue;
    // Behind a plane: nothing is drawn where a distance is negative, or where it is at all corners.
    const Vertex* const vertex = &vertices[3 * triangle];
    bool isCulled = false;
    // Bits 8 to 15 of the register choose the distances that can drop a whole triangle, bits 0 to
    // 7 those that cut parts off it.
    for (uint32_t i = 0; i < 8; ++i)
      isCulled |= control >> (8 + i) & 1 && vertex[0].distances[i] < 0 && vertex[1].distances[i] < 0 && vertex[2].distances[i] < 0;
    if (isCulled) continue;
    auto isClipped = [&](double x, double y) {
      for (uint32_t i = 0; i < 8; ++i) {
        // The weights are divided by w, so this isn't the distance itself, but it has the same
        // sign where w is positive, and just the sign is looked at.
        double distance = 0;
        for (uint32_t c = 0; c < 3; ++c) distance += planes.At(c, x, y) * vertex[c].distances[i];
        if (control >> i & 1 && distance < 0) return true;
      }
      return false;
    };
    // Pixels are taken in squares of two by two, because programs run on whole quads. If the
    // picture has an odd size, those outside stay uncovered.
    for (uint32_t y = 0; y < settings_.height; y += 2)
      for (uint32_t x = 0; x < settings_.width; x += 2) {
        Quad quad = {x, y, triangle};
        uint32_t covered = 0;
        for (uint32_t i = 0; i < 4; ++i) {
          const uint32_t px = x + i % 2, py = y + i / 2;
          if (px >= settings_.width || py >= settings_.height) continue;
          for (uint32_t s = 0; s < settings_.samples; ++s) {
            const double* offset = samplePositions()[s];
            const double at[2] = {2 * (px + 0.5 + offset[0]) / settings_.width - 1,
                                  1 - 2 * (py + 0.5 + offset[1]) / settings_.height};
            if (!planes.Covers(at[0], at[1]) || isClipped(at[0], at[1])) continue;
            if (rejectsTriangles() && !isInStream(triangle, px, py, planes.DepthAt(corners, at[0], at[1]))) continue;
            quad.samples[i] |= 1u << s;
          }
          covered |= quad.samples[i];
        }
        // Some programs run for each sample.
        const Quad whole = quad;
        // At sample rate the quad goes in once for each sample, with the bit of that sample alone;
        // samples that no pixel covers are left out. Otherwise it goes in once with all its
        // samples, if there are any.
        for (const uint32_t runs = pixelRecord().runAtSampleRate ? settings_.samples : 1; quad.sample < runs;
             ++quad.sample) {
          if (runs > 1)
            for (uint32_t i = 0; i < 4; ++i) quad.samples[i] = whole.samples[i] & 1u << quad.sample;
          if (!(runs > 1 ? covered >> quad.sample & 1 : covered)) continue;
          waves.back().push_back(quad);
          if (waves.back().size() == kLanes / 4) flush();
        }
      }
  }
  flush();
  waves.pop_back();
  // Ordered waves have been kept until now and run together, since they wait for each other. In
  // all other cases the list is empty here.
  if (!waves.empty()) runPixels(vertices, waves);

  std::string text;
  for (uint32_t target = 0; target <= kDepthTarget; ++target) {
    std::string rows;
    bool written = false;
    for (uint32_t i = 0; i < settings_.width * settings_.height; ++i) {
      std::string pixel, first;
      bool differ = false;
      // Samples that agree are printed once; otherwise all of them stand in the pixel with bars
      // between them, like 1|1|0|1. A target that no sample has written is left out of the text.
      for (uint32_t s = 0; s < settings_.samples; ++s) {
        const std::vector<std::string>& values = picture_[i * settings_.samples + s].values;
        const bool has = target < values.size() && !values[target].empty();
        const std::string sample = has ? values[target] : "-";
        written |= has, differ |= s && sample != first;
        if (!s) first = sample;
        pixel += (s ? "|" : "") + sample;
      }
      rows += (differ ? pixel : first) + ((i + 1) % settings_.width ? " " : "\n");
    }
    if (written) text += (target == kDepthTarget ? "depth" : "color" + std::to_string(target)) + "\n" + rows;
  }
  if (text.empty()) text = "no pixel\n";
  for (uint32_t i = 0; i < 4; ++i) {
    const uint32_t stride = front.description[0].streamOutStrides[i];
    if (!streamOut[i].empty()) text += "stream-out " + std::to_string(i) + "\n";
    // Commas stand within a vertex and blanks between vertices: with a stride of 2, four values
    // are printed as 1,2 3,4.
    for (uint32_t k = 0; k < streamOut[i].size(); ++k)
      text += Number(streamOut[i][k]) + ((k + 1) % stride ? "," : k + 1 < streamOut[i].size() ? " " : "\n");
  }
  return text + storedBuffers();
}

// The UAVs of the last program.
std::string Drawing::storedBuffers() {
  std::string text;
  // Buffers behind the vertex inputs count as UAVs. Their contents go back into the arguments
  // before they are printed, so a second draw with the same arguments would begin with these
  // results.
  for (size_t i = inputCount_; i < buffers_.size(); ++i) {
    const Argument& a = *buffers_[i];
    if (a.size) memcpy(a.data.get(), memory_.At(kBuffers + i * kRoom, a.size), a.size);
    text += a.text() + "\n";
  }
  return text;
}
