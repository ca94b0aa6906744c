// Vertices that a geometry program emits lie in memory. A vertex program fetches them for the hardware: it runs once
// for each and hands on what it finds, as any other one:
//
//     dclvout_usage(pos)_usageindex(0) o0      dclvout_usage(generic)_usageindex(1)_x(*)_y(*) o1
//     mov o0, v0                               mov o1.xy, v1
//
// Its inputs come from the ring (sc/translate/rings.cpp). The record lies inside that of the geometry program.
#include <initializer_list>
#include <iterator>
#include <utility>

#include "sc/core/shader_info.h"
#include "sc/decode/instruction.h"
#include "sc/il/layout.h"
#include "sc/il/tables.h"
#include "sc/core/pipeline.h"
#include "sc/target/hw_limits.h"

namespace sc {

using namespace il;

namespace {

// Lives in the copy arena, because CompileCopyProgram empties the compile and pass arenas before
// the steps run, and they still need all of this.
struct CopyProgram {
  explicit CopyProgram(Arena* arena) : words(arena) {}
  SCVertexCopy copied;
  SC_SRCSHADER source;
  SCShaderDescription description;
  Vector<uint32_t> words;
};

class CopyWriter {
 public:
  CopyWriter(const SCShaderInfoGS* info, const SCVertexCopy& copied, Vector<uint32_t>& words)
      : info_(info), copied_(copied), words_(words) {}

  void Run() {
    // This bit of the global flags goes in whether or not an entry is d16.
    constexpr uint32_t kMayLackHalves = 1 << 20;
    Say({IL_dcl_global_flags | kMayLackHalves});
    for (uint32_t stream = 0; stream < 4; ++stream) {
      if (!(copied_.streams >> stream & 1)) continue;
      // The drawn stream gets the first block of output registers and the others follow in a
      // circle. With stream 1 drawn, stream 1 starts at 0, stream 2 at kRegisters, stream 3 at
      // twice and stream 0 at three times that.
      const uint32_t first = (stream + 4 - copied_.drawn) % 4 * SCVertexCopy::kRegisters;
      for (uint32_t i = 0; i < info_->streamOutputCount[stream]; ++i) {
        const InterfaceEntry& entry = info_->streamOutputs[stream][i];
        Declare(entry, first + entry.exportIndex);
        Copy(entry, first + entry.exportIndex);
      }
    }
    // The common block comes on top of the blocks of the single streams, and only if drawnMask
    // names a stream.
    if (copied_.drawnMask) ChooseStream();
    Say({IL_end});
  }

 private:
  void Say(std::initializer_list<uint32_t> words) {
    for (uint32_t word : words) words_.PushBack(word);
  }
  // Spreads a component mask to two bits for each component, the form that modifiers take: xy,
  // mask 3, becomes 5, and xyzw, mask 15, becomes 0x55.
  static uint32_t CodesOf(uint32_t mask) { return (mask & 1) | (mask & 2) << 1 | (mask & 4) << 2 | (mask & 8) << 3; }

  // A half output needs two declarations: the first marks the register as half, the second gives
  // usage, index and components. The mask appears twice in the second, once for the declaration
  // and once as the modifier of the register.
  void Declare(const InterfaceEntry& entry, uint32_t number) {
    constexpr uint32_t kIsHalf = 1 << 21;
    const uint32_t codes = CodesOf(entry.mask), output = RegisterTypeBits(reg::o) | number | kHasModifiers;
    if (entry.d16) Say({IL_dcl_output | entry.usage << 16 | kIsHalf, output, codes});
    Say({IL_dclvout | entry.usage << 16 | (entry.usageIndex & 255) << 21 | 1u << 31, codes, output, codes});
  }
  // Only the output number depends on the stream's block; the input is the bare export index. With
  // stream 0 drawn, entry 3 of stream 2 becomes a move from v3 to the output at 2 * kRegisters +
  // 3.
  void Copy(const InterfaceEntry& entry, uint32_t number) {
    Say({IL_mov, RegisterTypeBits(reg::o) | number | kHasModifiers, CodesOf(entry.mask),
         RegisterTypeBits(reg::v) | entry.exportIndex});
  }

  // Several streams are drawn. Pixel programs learn which one it is: from the first parameter.
  void ChooseStream() {
    constexpr uint32_t kStreamUsage = 25, kReg = 0, kIsIt = 1;
    const auto temporary = [](uint32_t i) { return RegisterTypeBits(reg::r) | i; };
    const auto literal = [](uint32_t i) { return RegisterTypeBits(reg::l) | i; };
    // Literal i holds the number i in all four components, so that a stream number serves directly
    // as the number of its literal.
    for (uint32_t i = 0; i < 4; ++i) Say({IL_dcl_literal, literal(i), i, i, i, i});
    InterfaceEntry id = {};
    id.usage = kStreamUsage, id.mask = 15;
    Declare(id, SCVertexCopy::kCommon);
    // With one stream the answer is known now and comes from a literal; with several the program
    // has to ask for it as it runs.
    if (copied_.hasSeveral()) Say({IL_stream_id, temporary(kReg)});
    else Say({IL_mov, temporary(kReg), literal(copied_.drawn)});
    Say({IL_mov, RegisterTypeBits(reg::o) | SCVertexCopy::kCommon, temporary(kReg)});
    // Outputs of the same name share a register.
    InterfaceEntry names[SCVertexCopy::kRegisters];
    // Place 0 belongs to the stream's number, declared above at kCommon. Counting from 1 keeps a
    // place in names equal to the register's distance from kCommon.
    uint32_t count = 1;
    // Gives the place of the entry with the same usage and index, or count if there is none yet.
    // Mask and d16 play no part in the search; the caller compares or unites them.
    auto find = [&](const InterfaceEntry& entry) {
      uint32_t i = 1;
      while (i < count && (names[i].usage != entry.usage || names[i].usageIndex != entry.usageIndex)) ++i;
      return i;
    };
    for (uint32_t stream = 0; stream < 4; ++stream)
      for (uint32_t i = 0; i < info_->streamOutputCount[stream] && copied_.drawnMask >> stream & 1; ++i) {
        const InterfaceEntry& entry = info_->streamOutputs[stream][i];
        const uint32_t place = find(entry);
        // This test must come before the next one: when the table is full, place equals count as
        // well, and the entry would be written behind its end.
        if (place == std::size(names)) info_->compiler->FatalError(SCFatalProgram);
        // One declaration serves all streams that share the name, so they must agree on d16, while
        // their masks are united: xy from one and xyz from another are declared as xyz.
        if (place == count) names[count++] = entry;
        else if (names[place].d16 != entry.d16) info_->compiler->FatalError(SCFatalProgram);
        else names[place].mask |= entry.mask;
      }
    // Declared only after all drawn streams were seen, since a later one may still widen a mask.
    for (uint32_t i = 1; i < count; ++i) Declare(names[i], SCVertexCopy::kCommon + i);
    for (uint32_t stream = 0; stream < 4; ++stream) {
      if (!(copied_.drawnMask >> stream & 1)) continue;
      // One block for each drawn stream, of which the stream's number lets one run. If only one is
      // drawn, its moves stand without a condition.
      if (copied_.hasSeveral())
        Say({IL_ieq, temporary(kIsIt), temporary(kReg), literal(stream), IL_if_logicalnz, temporary(kIsIt)});
      for (uint32_t i = 0; i < info_->streamOutputCount[stream]; ++i) {
        const InterfaceEntry& entry = info_->streamOutputs[stream][i];
        // The move has the mask of this stream's own entry, not the united one: it writes no
        // component that only another stream has.
        Copy(entry, SCVertexCopy::kCommon + find(entry));
      }
      if (copied_.hasSeveral()) Say({IL_endif});
    }
  }

  const SCShaderInfoGS* info_;
  const SCVertexCopy& copied_;
  Vector<uint32_t>& words_;
};

// The copy program in the place of the vertex program, whose turn comes later: also in another attempt, if this one
// ends here.
class VertexPlace {
 public:
  // Both constructor and destructor work on the slots of SCStageVS and HwVertex. The constructor
  // leaves the switches alone; CompileCopyProgram sets them afterwards.
  VertexPlace(Compiler* compiler, SC_SRCSHADER* input, SCShaderOutput* record)
      : compiler_(compiler),
        input_(std::exchange(compiler->stageInputs[SCStageVS], input)),
        record_(std::exchange(compiler->stageOutputs[HwVertex], record)) {}
  // Runs also when a step throws. RunAttempts sets up the switches once, before the first attempt,
  // so those of the real vertex program must be brought back here; without such a program there is
  // nothing to set up.
  ~VertexPlace() {
    compiler_->stageInputs[SCStageVS] = input_, compiler_->stageOutputs[HwVertex] = record_;
    if (!input_) return;
    compiler_->switches.currentStage = SCStageVS;
    compiler_->switches.SetupStageSwitches(input_->u32SCOptions);
  }
  VertexPlace(const VertexPlace&) = delete;

 private:
  Compiler* compiler_;
  SC_SRCSHADER* input_;
  SCShaderOutput* record_;
};

}  // namespace

void Compiler::CompileCopyProgram() {
  const SCShaderInfoGS* info = static_cast<SCShaderInfoGS*>(shaderInfo);
  const SC_SRCSHADER* geometry = GetStageInput();
  SCShaderOutputGS* record = static_cast<SCShaderOutputGS*>(GetStageOutputRecord());
  CopyProgram* program = new (EnsureArena(kCopyArena)) CopyProgram(EnsureArena(kCopyArena));
  // In mask mode rasterStream is a set of streams, otherwise the number of one. A set of 6 with
  // streams 7 gives mask 6 and draws stream 1, its lowest. The lowest bit is asked for only if the
  // mask isn't zero, as the builtin has no result for zero.
  const uint32_t mask = limits->IsStreamMaskMode() ? info->rasterStream & info->streamMask : 0;
  const uint32_t drawn = mask ? __builtin_ctz(mask) : info->rasterStream < 0 ? 0 : info->rasterStream & 3;
  program->copied = {info->maxOutputVertexCount, drawn, info->streamMask, mask};
  // The two words in front of a program come from the geometry program; in the second, bits 16 to
  // 23 now say that this is a vertex program.
  program->words.PushBack(geometry->il.ptr[0]);
  program->words.PushBack((geometry->il.ptr[1] & ~0xFF0000u) | SCStageVS << 16);
  CopyWriter(info, program->copied, program->words).Run();
  program->description = *geometry->description;
  SCShaderDescription& stage = program->description;
  stage.hwStageMode = SCModeVertex;
  // The copy program's elements go into the same list as the geometry program's, so its part
  // starts behind them and has only the remaining room. With an external layout the list stays as
  // it is.
  if (!(stage.launchModeFlags & (SCLaunchExternalInterface | SCLaunchExternalLogicalBinding))) {
    stage.userElements.ptr += record->userElementCount;          // behind those of the geometry program
    stage.userElementCapacity -= record->userElementCount;
  }
  program->source = *geometry;
  program->source.description = &stage;
  // Taken once the last word is written, so that address and size are final. The size counts
  // bytes, four to a word.
  program->source.il = program->words.begin();
  program->source.ilSize = 4 * program->words.size();
  SCShaderOutput* copyRecord = &record->geometry.copyShader;
  copyRecord->size = sizeof *copyRecord;
  copyRecord->shaderKind = SCStageVS, copyRecord->chipId = record->chipId;

  // What the geometry program's steps built in these arenas ends here. Everything needed from info
  // must have been taken over before, and info must not be used below.
  compileArena()->ReleaseAll();
  passArena()->ReleaseAll();
  ResetState();
  // Must stand before the switches are set and live until the steps are through: they find the
  // copy program as the vertex stage's input, and its record as that stage's output.
  const VertexPlace place(this, &program->source, copyRecord);
  switches.currentStage = SCStageVS;
  switches.SetupStageSwitches(program->source.u32SCOptions);
  limits->ResetForCompile();
  copied = &program->copied;
  RunSteps(this, pipeline);
  copied = nullptr;
}

}  // namespace sc
