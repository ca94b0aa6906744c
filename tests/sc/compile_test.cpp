// The frame around all steps of a compile: handles, memory, attempts, programs, and the list of steps itself.
#include <array>
#include <set>
#include <string>

#include "random_cases.h"
#include "sc/compute_shader.h"
#include "sc/core/retry.h"
#include "sc/core/switch_list.h"
#include "sc/core/verify.h"
#include "sc/core/pipeline.h"
#include "sc/il_translation.h"
#include "sc/random_graph.h"
#include "sc/table_client.h"

using namespace sc;
using sctest::TableClient;

namespace {

// The condition of steps that run in every compile.
bool always(Compiler*) { return true; }

// Even unknown chips get a handle; the compile then answers 12. The second round shows that the
// handle still works after the first, whether or not that one succeeded.
TEST(Compile, EveryChipHasHandles) {
  for (uint32_t chipId : {11, 12, 13, 14, 15, 16, 17, 0, 10}) {
    TableClient client(chipId);
    const bool known = chipId >= 11;
    ASSERT_TRUE(client.Create()) << chipId;
    for (int i = 0; i < 2; ++i) EXPECT_EQ(!known, client.Compile() == 12) << chipId << client.printed;
    EXPECT_EQ(0u, client.table.SCReleaseCompileState(client.handle));
    client.Destroy();
  }
}

// Wrong calls must come back with an error or a null handle instead of crashing.
TEST(Compile, BadArgumentsAreAnswered) {
  TableClient client(14);
  // There is no handle yet, as Create hasn't been called.
  EXPECT_EQ(3u, client.Compile());
  EXPECT_EQ(3u, client.table.SCDestroy(nullptr));
  EXPECT_EQ(nullptr, client.table.SCCreate(&client.info, nullptr, 0));
  // A client that lacks one of its callbacks gets no handle.
  client.info.readFile = nullptr;
  EXPECT_EQ(nullptr, client.Create());

  TableClient other(14);
  ASSERT_TRUE(other.Create());
  EXPECT_EQ(4u, other.table.SCCompile(other.handle, nullptr, &other.output));
  // The stage is in the bits from 16 on, so this asks for stage 6.
  other.il[1] = 0x60200;   // no such stage
  EXPECT_EQ(4u, other.Compile());
  // The size is in bytes, so the program ends before its second word, which names the stage.
  other.source.ilSize = 4;
  EXPECT_EQ(4u, other.Compile());
  other.Destroy();
}

// A client has room for the stage that it counts on. Its record says how much; the IL may be of another stage.
TEST(Compile, RecordsHaveTheSizeThatTheirClientSays) {
  for (uint32_t chipId : {14, 16})
    for (const auto& [stage, needed] : std::initializer_list<std::pair<uint32_t, uint32_t>>{
             {SCStageVS, sizeof(SCShaderOutputVS)}, {SCStagePS, sizeof(SCShaderOutputPS)},
             {SCStageGS, sizeof(SCShaderOutputGS)}, {SCStageCS, sizeof(SCShaderOutputCS)},
             {SCStageHS, sizeof(SCShaderOutputHS)}, {SCStageDS, sizeof(SCShaderOutputVS)}})
      for (uint32_t size : {uint32_t(sizeof(SCShaderOutput)), needed - 4, needed}) {
        TableClient client(chipId);
        ASSERT_TRUE(client.Create());
        client.il[1] = stage << 16 | 0x200;
        // The record is exactly as large as it claims, so a write past its end would leave the
        // allocation.
        std::vector<uint32_t> record(size / 4);
        record[0] = size;
        auto* output = reinterpret_cast<SCShaderOutput*>(record.data());
        // Error 26 says that the record is too small. Other errors don't matter here, as the IL is
        // hardly a program.
        EXPECT_EQ(size < needed, client.table.SCCompile(client.handle, &client.source, output) == 26)
            << stage << " " << size;
        // A size given by the client isn't overwritten, not even on failure.
        EXPECT_EQ(record[0], size);
        client.Destroy();
      }
}

// Builds a graph in the compile arena and scratch data beside it.
void build(Compiler* c) {
  // Reading the graph needs the target objects and the shader info, so they are made first.
  c->CreateTargetObjects();
  c->CreateShaderInfo();
  std::string error;
  const char* text = "func main b0 b0\n\nb0 in main:\n  v0 = INPUT_REGISTER\n  v1 = V_MOV_B32 v0\n";
  ASSERT_TRUE(ReadCFG(c, text, &error)) << error;
  // A large block in a second arena, so that failures also strike while scratch data is being
  // made.
  c->passArena()->Malloc(100000);
}

// Whichever allocation fails: the client gets everything back and is told why.
TEST(Compile, RunsOutOfMemoryAnywhere) {
  // The empty step at the end marks the end of the list, as in the other lists here.
  const PipelineStep steps[] = {{"build", always, true, build}, {}};
  int failed = 0;
  // Lets the first allocation fail, then the second, and so on, until a compile gets through
  // without meeting the failure.
  for (int failAt = 0;; ++failAt) {
    TableClient client(16);
    client.failAt = failAt;
    if (client.Create()) {
      client.compiler()->pipeline = steps;
      const uint32_t error = client.Compile();
      // The failure is still waiting, so every allocation was made and the search is over.
      if (client.failAt >= 0) {
        EXPECT_EQ(0u, error);
        client.Destroy();
        break;
      }
      EXPECT_STREQ("Shader compiler had memory allocation problem", client.table.SCGetErrorString(error));
      // The handle must survive a failed compile and be usable again.
      EXPECT_EQ(0u, client.Compile()) << "the next compile has memory";
    }
    client.Destroy();
    ++failed;
  }
  // Guards the test itself: with few failures it would have tried hardly anything.
  EXPECT_GE(failed, 10);
}

// ---- Attempts

std::vector<std::string> notes;   // of the steps below

// Records what an attempt finds at its start. As it runs before the build step, a graph or
// instruction numbers left by an earlier attempt would show up in the text.
void note(Compiler* c) {
  notes.push_back("error " + std::to_string(c->errorCode) + " flags " + std::to_string(c->retry->flags) + " stage " +
                  std::to_string(c->stage()) + " inst " + std::to_string(c->nextInstId) + (c->cfg ? " graph" : ""));
}
// In the first attempt the flag is new, so the call restarts the compile and doesn't return. In
// the second it is set already, so the last line is reached and clears the error.
void askForScratch(Compiler* c) {
  c->SetError(SCFatalRegisters, 0);
  c->retry->SetFlagAndRestart(CompileRetryState::ScratchPrepared, true);
  c->SetError(SCFatalNone, 0);
}
void fail(Compiler* c) { c->FatalError(SCFatalRegisters); }
// Turns the flag over in each attempt, so the compile never settles and has to be stopped with an
// error.
void changeMind(Compiler* c) {
  c->retry->SetFlagAndRestart(CompileRetryState::InlineCalls, !c->retry->Has(CompileRetryState::InlineCalls));
}
// Throws a standard exception, which mustn't get past the compile to the client.
void overflow(Compiler*) { std::vector<int>().at(1); }

// One client goes through all cases in turn, so whatever one compile leaves behind would change
// the notes of the next.
TEST(Compile, AttemptsAndWhatTheyLeave) {
  const PipelineStep restart[] = {{"note", always, false, note}, {"build", always, true, build},
                                  {"ask", always, false, askForScratch}, {}};
  const PipelineStep failing[] = {{"note", always, false, note}, {"build", always, true, build},
                                  {"fail", always, false, fail}, {}};
  const PipelineStep throwing[] = {{"overflow", always, false, overflow}, {}};
  const PipelineStep circling[] = {{"change mind", always, false, changeMind}, {}};
  TableClient client(11);
  ASSERT_TRUE(client.Create());
  const struct {
    const PipelineStep* steps;
    uint32_t error;
    std::vector<std::string> notes;
  } cases[] = {
      {restart, 0, {"error 0 flags 3 stage 3 inst 0", "error 0 flags 11 stage 3 inst 0"}},
      {failing, 20, {"error 0 flags 3 stage 3 inst 0"}},   // the last compile's flag is gone
      {throwing, 1, {}},
      {circling, 4, {}},
      {restart, 0, {"error 0 flags 3 stage 3 inst 0", "error 0 flags 11 stage 3 inst 0"}},
  };
  for (const auto& c : cases) {
    notes.clear();
    client.compiler()->pipeline = c.steps;
    EXPECT_EQ(c.error, client.Compile());
    EXPECT_EQ(c.notes, notes);
    // Success, failure and exception alike must give back every arena and the graph.
    for (Arena* arena : client.compiler()->arenas) EXPECT_EQ(nullptr, arena);
    EXPECT_EQ(nullptr, client.compiler()->cfg);
  }
  // The record comes from the last case, which repeats the first after three failures.
  EXPECT_EQ(3u, client.output.shaderKind);
  EXPECT_EQ(11u, client.output.chipId);
  client.Destroy();
}

// A wave size of 0 is refused before any step runs.
TEST(Compile, NeedsAWaveSize) {
  TableClient client(11);
  client.Create();
  client.compiler()->pipeline = FindStep("merge blocks in a row");   // any list that doesn't run
  client.description.waveSize = 0;
  EXPECT_EQ(4u, client.Compile());
  client.Destroy();
}

// Init derives the first attempt's flags from the switches, so it comes after both changes to
// them.
TEST(Compile, RetryFlags) {
  const struct { int on, off; uint32_t flags; } cases[] = {{63, 64, 3}, {64, 0, 2}, {180, 64, 1}};
  for (const auto& c : cases) {
    sctest::ComputeShader shader(4);
    shader.compiler.switches.SetupStageSwitches(shader.input.u32SCOptions);
    shader.compiler.switches.SetSwitch(Switch(c.on));
    shader.compiler.switches.ClearSwitch(Switch(c.off));
    shader.compiler.retry->Init(&shader.compiler);
    EXPECT_EQ(c.flags, shader.compiler.retry->flags) << c.on;
  }
}

// A program with branches goes back at the first one, once; the next one begins directly again.
TEST(Compile, LeavesTheDirectRoute) {
  // The loop branch is the first one that the direct route meets, and the message names it.
  const IlTranslation branches("il_cs_2_0\ndcl_num_thread_per_group 64\nlabel 1\nbranch_logicalnz r0.x, 1\n"
                               "branch_logicalz r0.x, 2\nlabel 2\nendmain\nend\n");
  ASSERT_TRUE(branches.good) << branches.messages;
  TableClient client(16);
  ASSERT_TRUE(client.Create());
  // These switches last beyond one compile, so both rounds start on the direct route.
  client.compiler()->switches.always.Set(Switch::DirectRoute);
  client.source.il = branches.words.data();
  client.source.ilSize = uint32_t(4 * branches.words.size());
  client.description.numVGPRsAvailable = client.description.numSGPRsAvailable = 64;
  client.output.size = 0;
  // The second round must print the same message and count one change again: giving up the route
  // isn't remembered from compile to compile.
  for (uint32_t i = 0; i < 2; ++i) {
    client.printed.clear();
    EXPECT_EQ(0u, client.Compile());
    EXPECT_EQ("The direct route ends at branch_logicalnz\n", client.printed);
    EXPECT_EQ(1u, client.compiler()->retry->changeCount);
  }
  EXPECT_EQ(sizeof client.output, client.output.size);  // told, where the client doesn't
  client.Destroy();
}

// The second half of a merged stage is compiled first, and adds to what the first one left.
TEST(Compile, GroupsOfStages) {
  // Steps are plain functions and their lambdas can't capture, so what they see goes into static
  // variables.
  static std::vector<std::string> order;
  static const SCShaderOutput* last;
  const PipelineStep steps[] = {{"note", always, false, [](Compiler* c) {
    last = c->GetStageOutputRecord();
    // The code field holds the number of the client's record, put there below, so it can be read
    // even from a copy.
    order.push_back(std::to_string(c->stage()) + ":" +
                    std::to_string(reinterpret_cast<uintptr_t>(c->GetStageOutputRecord()->code.ptr)));
  }}, {}};
  const struct {
    uint32_t chipId;
    std::vector<std::pair<int, int>> programs;   // stage, hardware stage mode
    // On chip 16, stages 4 and 0 share record 0 and stages 2 and 5 share record 1, second half
    // first. On chip 14 each stage has the record of its own hardware mode.
    std::vector<std::string> order;              // stage:output record
    bool rejects = false;                        // triangles: it fills the client's record itself
  } cases[] = {
      {16, {{0, 0}, {4, 1}}, {"4:0", "0:0"}},
      {16, {{5, 2}, {2, 3}}, {"2:1", "5:1"}},
      {14, {{5, 2}, {2, 3}, {1, 5}}, {"5:2", "2:3", "1:5"}},
      {14, {{0, 4}, {1, 5}}, {"1:5", "0:4"}},
      {16, {{0, 0}, {4, 1}, {5, 2}, {2, 3}, {1, 5}}, {"4:0", "2:1", "1:3", "0:0", "5:1"}},
      {16, {{0, 2}, {1, 5}}, {"1:3", "0:1"}, true},
  };
  for (const auto& c : cases) {
    TableClient client(c.chipId);
    ASSERT_TRUE(client.Create());
    client.compiler()->pipeline = steps;
    std::vector<SCShaderOutputEsGs> records(6);          // the largest that any stage has
    SCShaderOutput* outputs[6];
    // No code is read through these pointers; they only carry the number of the record.
    for (uintptr_t i = 0; i < 6; ++i) outputs[i] = &records[i], records[i].code = reinterpret_cast<uint32_t*>(i);
    std::vector<SCShaderDescription> descriptions(c.programs.size());
    std::vector<SC_SRCSHADER> sources(c.programs.size());
    std::vector<std::array<uint32_t, 2>> il(c.programs.size());
    std::vector<SC_SRCSHADER*> inputs;
    for (size_t i = 0; i < c.programs.size(); ++i) {
      // Two words suffice, as the step looks at no more of the IL than the stage.
      il[i][1] = c.programs[i].first << 16;
      descriptions[i].hwStageMode = c.programs[i].second;
      descriptions[i].mergedStage = c.rejects;
      sources[i].description = &descriptions[i];
      descriptions[i].waveSize = 64;
      sources[i].il = il[i].data();
      sources[i].ilSize = 8;
      inputs.push_back(&sources[i]);
    }
    order.clear();
    EXPECT_EQ(0u, client.compiler()->CompileGroup(outputs, inputs.data(), inputs.size()));
    EXPECT_EQ(c.order, order);
    // Compares addresses, where the list above compares contents. A merged stage that reports
    // record 1 still works on a record other than the client's; only in the last case is it the
    // client's own.
    EXPECT_EQ(c.rejects, last == outputs[1]);
    EXPECT_FALSE(client.compiler()->groupCompile);
    client.Destroy();
  }
}

// Where the client lays out the data of both halves, the record has what either needs. Generic elements give way.
TEST(Compile, LayoutsOfBothHalves) {
  // The step only copies each stage's layout into the record, so any merging seen at the end was
  // done by the group compile.
  const PipelineStep steps[] = {{"note", always, false, [](Compiler* c) {
    SCShaderOutput* record = c->GetStageOutputRecord();
    const SCShaderDescription* stage = c->description();
    record->userElements = stage->userElements, record->userElementCount = stage->userElementCapacity;
    record->launchModeFlags = stage->launchModeFlags, record->hwStageMode = stage->hwStageMode;
  }}, {}};
  // The table's number stands above the count, from bit 24 on, so this marks table 1 and a plain
  // count means registers.
  constexpr uint32_t kTable = 17, kGeneric = 32, kInMemory = 1 << 24;
  // The tables in registers cover 6 to 8 in one half and 5 to 6 in the other, together 5 to 8. The
  // generic element at 6 and 7 vanishes below them, and the one from 8 to 11 keeps 9 to 11. The
  // generic element in memory stays whole, although the first half has a table there.
  UserDataElement first[] = {{kTable, 0, 6, 3, 0}, {kTable, 0, 0, 9 | kInMemory, 0}},
                  second[] = {{kGeneric, 0, 0, 4, 0},
                              {kGeneric, 0, 6, 2, 0},
                              {kTable, 0, 5, 2, 0},
                              {kGeneric, 0, 8, 4, 0},
                              {kGeneric, 0, 0, 4 | kInMemory, 0}};
  TableClient client(16);
  ASSERT_TRUE(client.Create());
  client.compiler()->pipeline = steps;
  std::vector<SCShaderDescription> descriptions(2);
  descriptions[0].userElements = first, descriptions[0].userElementCapacity = std::size(first);
  descriptions[1].userElements = second, descriptions[1].userElementCapacity = std::size(second);
  SC_SRCSHADER sources[2] = {};
  const uint32_t il[2][2] = {{0, SCStageVS << 16}, {0, SCStageHS << 16}};
  for (uint32_t i = 0; i < 2; ++i) {
    descriptions[i].hwStageMode = i, descriptions[i].waveSize = 64;
    descriptions[i].launchModeFlags = SCLaunchExternalInterface;
    sources[i].description = &descriptions[i];
    sources[i].il = il[i], sources[i].ilSize = sizeof il[i];
  }
  SC_SRCSHADER* const inputs[] = {&sources[0], &sources[1]};
  SCShaderOutputLsHs record = {};
  // Only the record for the merged stage is given; the other five are null.
  SCShaderOutput* const outputs[6] = {&record};
  EXPECT_EQ(0u, client.compiler()->CompileGroup(outputs, inputs, 2));
  std::vector<std::array<uint32_t, 3>> places;
  for (uint32_t i = 0; i < record.userElementCount; ++i)
    places.push_back({second[i].dataClass, second[i].start, second[i].countAndTable});
  EXPECT_EQ((std::vector<std::array<uint32_t, 3>>{
                {kGeneric, 0, 4}, {kTable, 5, 4}, {kGeneric, 9, 3}, {kGeneric, 0, 4 | kInMemory}}), places);
  // The merged list is written into the second half's array, which is why places is read from
  // there, and its capacity is lowered to the four elements left.
  EXPECT_EQ(second, record.userElements.ptr);
  EXPECT_EQ(places.size(), descriptions[1].userElementCapacity);
  EXPECT_EQ(uint32_t(SCModeHull), record.hwStageMode);
  client.Destroy();
}

// ---- The list

std::vector<PipelineStep> From(const std::string& name) {
  // Copies the steps from the named one to the end of the list. An unknown name fails the test and
  // gives an empty list.
  std::vector<PipelineStep> steps;
  for (const PipelineStep* step = kPipeline; step->name; ++step)
    if (!steps.empty() || step->name == name) steps.push_back(*step);
  EXPECT_FALSE(steps.empty()) << name;
  // RunSteps has no count to go by, so the copy needs an end mark of its own.
  steps.push_back({});
  return steps;
}

// Steps are looked up by name here and in FindStep, so a second one of the same name could not be
// reached.
TEST(Pipeline, NamesAreUnique) {
  std::set<std::string> names;
  for (const PipelineStep* step = kPipeline; step->name; ++step)
    EXPECT_TRUE(names.insert(step->name).second) << step->name;
}

// Code that has hardware registers goes on to machine code.
TEST(Pipeline, RunsOnGraphs) {
  // Registers are fixed in this graph, so it can enter the list at scheduling. The two words
  // encode the move of 5 to v1 and the end of the program.
  sctest::ComputeShader shader(4);
  shader.compiler.verifySteps = true;
  shader.Read("  v[1] = V_MOV_B32 5\n  S_ENDPGM");
  RunSteps(&shader.compiler, From("schedule again").data());
  EXPECT_EQ((std::vector<uint32_t>{0x7E020285, 0xBF810000}), shader.client.code);
  EXPECT_STREQ("fill the output record", shader.compiler.step);
}

TEST(Pipeline, BrokenGraphsAreFoundAfterTheirStep) {
  // The instruction stays in its block's list but no longer points back to it.
  auto breakIt = [](Compiler* c) { c->cfg->GetMainEntryBlock()->GetLastInst()->block = nullptr; };
  const PipelineStep steps[] = {{"break it", always, false, breakIt}, {}};
  sctest::ComputeShader shader(4);
  shader.Read("  S_ENDPGM");
  // Without verification the broken graph goes unnoticed, so the exception below comes from the
  // check alone.
  shader.compiler.verifySteps = false;
  RunSteps(&shader.compiler, steps);
  shader.compiler.verifySteps = true;
  EXPECT_THROW(RunSteps(&shader.compiler, steps), CompileAborted);
  // The message must come first and name the step that did the damage.
  EXPECT_EQ(0u, shader.client.printed.find("Error: \"break it\" left a broken graph\n")) << shader.client.printed;

  const PipelineStep drops[] = {
      {"drop it", always, false, [](Compiler* c) { c->cfg->GetMainEntryBlock()->GetFirstInst()->Remove(); }}, {}};
  // Stores, fences and atomics have effects beyond their result, so losing one counts as damage,
  // even if the atomic's result isn't used.
  for (const char* kept : {"DS_WRITE_B32 v[0], v[0]", "FENCE %19.0 {waits=1}", "v[1] = DS_ATOMIC_U32 v[0], v[0]"}) {
    shader.Read(kept + std::string("\n  S_ENDPGM"));
    EXPECT_THROW(RunSteps(&shader.compiler, drops), CompileAborted) << kept;
  }
  // A plain read whose result nobody uses may go.
  shader.Read("v[1] = DS_READ_B32 v[0]\n  S_ENDPGM");
  RunSteps(&shader.compiler, drops);
}

// In front of "legalise operands" any constant may stand anywhere, behind it not.
TEST(Pipeline, IllegalOperandsAreFoundAfterTheirStep) {
  // A copy, so that it can be put in front of or behind the step that spoils.
  const PipelineStep legalise = *FindStep("legalise operands");
  // 1000 is too large for an inline constant, so it needs a literal as the second source.
  const PipelineStep spoil = {"spoil it", always, false, [](Compiler* c) {
                                c->cfg->GetMainEntryBlock()->GetFirstInst()->SetSrcImm(1, 1000);
                              }};
  // Each line breaks another rule once 1000 is in place: the scalar add then has the literals 2000
  // and 1000, but room for one.
  for (const auto& [code, why] : {std::array{"v[1] = V_ADD_U32 s[0], v[0]", "it reads too many scalar values"},
                                  {"v[1] = V_MED3_F32 v[0], v[0], v[0]", "there is no room for a literal"},
                                  {"s[1] = S_ADD_I32 2000, s[0]", "there is room for one literal"},
                                  {"DS_WRITE_B32 v[0], v[0]", "address and data must be in vector registers"}}) {
    sctest::ComputeShader shader(4);
    shader.compiler.verifySteps = true;
    shader.Read(code + std::string("\n  S_ENDPGM"));
    // Spoiled first, the operand is repaired by the legalising step and verification finds
    // nothing.
    RunSteps(&shader.compiler, std::array{spoil, legalise, PipelineStep()}.data());
    // Reads the code anew, as the first run has changed the graph.
    shader.Read(code + std::string("\n  S_ENDPGM"));
    EXPECT_THROW(RunSteps(&shader.compiler, std::array{legalise, spoil, PipelineStep()}.data()), CompileAborted);
    EXPECT_EQ(0u, shader.client.printed.find("Error: \"spoil it\" left a broken graph\n")) << code;
    EXPECT_NE(std::string::npos, shader.client.printed.find(why)) << shader.client.printed;
  }
}

// Whoever cuts blocks that never run drops the stores in them.
TEST(Pipeline, SomeStepsMayRemoveStores) {
  // Looks for a store at the head of a block with predecessors, which in the graph below is b2.
  const auto cut = [](Compiler* c) {
    for (SCBlock* block : c->cfg->blocks)
      if (!block->preds.empty() && block->GetFirstInst()->IsStore()) block->GetFirstInst()->Remove();
  };
  for (bool saysSo : {false, true}) {
    sctest::ComputeShader shader(4);
    shader.compiler.verifySteps = true;
    shader.Read(R"(func main b0 b3
if r1 b1 b3 in main

b0 in main:
  -> b1

b1 in r1:
  SIF_CMP_U32 1, 2 {condition=1}
  -> b2, b3

b2 in r1:
  DS_WRITE_B32 v[0], v[0]
  -> b3

b3 in r1:
  S_ENDPGM
)");
    // The trait is the only difference between the two rounds: the same cut passes with it and
    // throws without it.
    const PipelineStep inner[] = {{"cut", always, false, cut, uint8_t(saysSo ? RemovesStores : 0)}, {}};
    // The outer step's lambda can't capture the list, so it finds it through a static pointer.
    static const PipelineStep* list;
    list = inner;
    // The outer step has no traits itself, only its inner list. With the trait set inside, it must
    // not be blamed for the stores either.
    const PipelineStep steps[] = {{"around it", always, false, [](Compiler* c) { RunSteps(c, list); }, 0, inner}, {}};
    if (saysSo) RunSteps(&shader.compiler, steps);
    else EXPECT_THROW(RunSteps(&shader.compiler, steps), CompileAborted);
    EXPECT_EQ(saysSo, shader.client.printed.empty()) << shader.client.printed;
  }
}

TEST(Pipeline, FactsLastUntilTheirLastReader) {
  static std::vector<std::string> seen;
  seen.clear();
  // The graph has one instruction, so 1 as the next number means that the numbers are dense.
  const auto look = [](Compiler* c) {
    seen.push_back(std::string(c->step) + (c->facts ? " knows" : "") + (c->nextInstId == 1 ? "" : ", with gaps"));
    // Uses up a number without adding to the graph, so the next step finds a gap unless the
    // instructions are numbered again.
    SCInst::Create(c, op::S_ENDPGM);
  };
  const auto make = [](Compiler* c) { c->EnsureFacts(), c->factsArena()->Malloc(100000); };
  const PipelineStep steps[] = {{"make", always, true, make, DenseNumbers},
                                {"read", always, true, look, DenseNumbers},
                                {"read again", always, true, look, DenseNumbers},
                                {"leave it out", [](Compiler*) { return false; }, true, look, ForgetsFacts},
                                {"behind", always, true, look, DenseNumbers},
                                {}};
  sctest::ComputeShader shader(4);
  shader.Read("  S_ENDPGM");
  RunSteps(&shader.compiler, steps);
  // While facts are alive, "read again" isn't renumbered although it asks for it. Once they are
  // dropped, "behind" gets dense numbers again.
  EXPECT_EQ((std::vector<std::string>{"read knows", "read again knows, with gaps", "behind"}), seen);
}

// What code becomes doesn't depend on numbers.
TEST(Pipeline, NumbersMeanNothing) {
  // The same random graph goes through the same steps twice, once with every step asking for dense
  // numbers. A difference in the code means that some choice hangs on instruction numbers.
  for (uint32_t seed : RandomCases(100)) {
    const auto make = [seed](Compiler* c) { sctest::RandomGraph(c, seed, {1 + seed % 8}); };
    sctest::Steps steps = sctest::StepsWith({"turn short ifs to selects", "number values"}), dense = steps;
    for (PipelineStep& step : dense) step.traits |= DenseNumbers;
    const sctest::Judged plain(1 + seed % 7, make, steps), renumbered(1 + seed % 7, make, dense);
    ASSERT_EQ(plain.shader.client.code, renumbered.shader.client.code) << "seed " << seed;
  }
}

TEST(Pipeline, SpillAddress) {
  sctest::ComputeShader shader(4);
  SCCFG* cfg = shader.Read(R"(func main b0 b1

b0 in main:
  v0 = INPUT_REGISTER
  v1 = V_MOV_B32 v0
  -> b1

b1 in main:
  S_ENDPGM
known flatThreadId = v0
)");
  std::vector<PipelineStep> steps = From("add the spill address");
  // Keeps the one step alone and closes the list again.
  steps.resize(1), steps.push_back({});
  // Running the step a second time must leave a valid graph too.
  for (int i = 0; i < 2; ++i) RunSteps(&shader.compiler, steps.data());
  EXPECT_EQ("", VerifyCFG(cfg, CodeForm::Ssa));
  // The address is the thread's number times 4 bytes, so thread 3 gets 12.
  EXPECT_NE(std::string::npos, PrintCFG(cfg).find("  v2 = V_LSHL_B32 v0, 2\n")) << PrintCFG(cfg);
  EXPECT_NE(std::string::npos, PrintCFG(cfg).find("  KEEP_ALIVE v3\n  -> b1")) << PrintCFG(cfg);
  // Nothing reads the address yet, so it would look dead without this mark.
  EXPECT_TRUE(cfg->known.ldsSpillAddress->MustStay());
}

// ---- Notes for the client

TEST(OutputRecord, UserDataRequests) {
  sctest::ComputeShader shader(4);
  // Seventeen requests meet room for sixteen; the last one, with id 16, is dropped without an
  // error.
  for (uint32_t id = 0; id < 17; ++id) shader.compiler.AddStageUserDataRequest(3, id, 2, 5);
  EXPECT_EQ(16u, shader.output.userDataRequestCount);
  // The class is in the lowest byte, the id from bit 8 on and the last argument from bit 24 on: 3,
  // 15 and 5.
  EXPECT_EQ(0x05800F03u, shader.output.userDataRequests[15]);
  shader.compiler.AddStageUserDataRequest(3, 15, 2, 7);   // stays as it is
  EXPECT_EQ(0x05800F03u, shader.output.userDataRequests[15]);
  // A request for the same class and id changes the entry in place: 7 left the 5 alone, 0 replaces
  // it.
  shader.compiler.AddStageUserDataRequest(3, 15, 2, 0);
  EXPECT_EQ(0x00800F03u, shader.output.userDataRequests[15]);
}

}  // namespace
