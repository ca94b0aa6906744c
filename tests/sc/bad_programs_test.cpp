// Damaged IL, instructions that no compute program has, and memory that runs out: an error, and everything is given
// back.
#include <random>

#include "random_cases.h"
#include "sc/compile_il.h"
#include "sc/decode/instruction.h"
#include "sc/core/pipeline.h"
#include "sc/il/layout.h"
#include "sc/il_translation.h"
#include "sc/oldir/verify.h"
#include "sc/random_il.h"
#include "sc/table_client.h"

using namespace sctest;

namespace {

// The undamaged program that MemoryRunsOut, DamagedWords, ChangedOldIr and CutPrograms start from.
// It mixes a constant buffer, a UAV, a sampled texture, LDS, an indexed array, nested control
// flow, a branch out of the loop to label 7 and a call, so that one compile passes through many
// parts of the compiler. Taking something out narrows all four tests.
const char kProgram[] = R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_resource_id(0)_type(2d,unnorm)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_lds_id(1) 400
dcl_indexed_temp_array x0[4]
dcl_literal l0, 4, 1, 2, 3
dcl_literal l1, 0, 5, 10, 7
dcl_literal l2, 3000, 0, 0, 0
imad r0.x___, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
mov x0[0], r1.x
mov r3, l1.x
whileloop
  ige r2.x, r3.x, r1.x
  break_logicalnz r2.x
  iadd r3.x, r3.x, l0.y
  if_logicalnz r2.x
     udiv r4.x, r4.x, r3.x
     continue
  endif
  switch r3.x
    case 1
      dadd r5.xy, r5.xy, r3.xy
    case 2
      branch_logicalnz r3.x, 7
      break
    default
      call 3
  endswitch
  iand r2.x, r3.x, l0.y
  mov x0[r2.x].x, r4.x
endloop
mov r7, l1.x
whileloop
  ieq r8.x, r7.x, l2.x
  break_logicalnz r8.x
  imul r8._y, r7.x, r1.x
  iand r8.__z, r7.x, l0.w
  i16mad r7._y, r7.y, r8.y, r8.z
  iadd r7.x, r7.x, l0.y
endloop
iadd r4.x, r4.x, r7.y
label 7
imul r2.x___, vTidInGrpFlat.x, l0.x
lds_store_id(1) r2.x, r5.x
fence_threads_lds
lds_load_id(1) r4.x___, r2.x
iadd r2._y, r2.x, l0.x
lds_load_id(1) r4._y, r2.y
sample_resource(0)_sampler(1) r6, r4
uav_read_add_id(11) r4.x, r0.x, r6.x
uav_raw_store_id(11) mem0.x___, r0.x, r4.x
iadd r0.x, r0.x, l0.x
uav_raw_store_id(11) mem0.x___, r0.x, r4.y
endmain
func 3
iadd r4.x, r4.x, l0.x
ret_logicalnz r4.x
imul r4.x, r4.x, l0.x
ret
endfunc
end
)";

// A failed translation is reported but doesn't stop the caller, since ASSERT can't stand in a
// function that returns a value.
std::vector<uint32_t> Words() {
  const IlTranslation il(kProgram);
  EXPECT_TRUE(il.good) << il.messages;
  return il.words;
}

}  // namespace

// With few registers, what doesn't fit is spilled; with kept calls, functions get registers of their own.
TEST(BadPrograms, MemoryRunsOut) {
  std::string unbranched = kProgram;                       // what has branches leaves the direct route
  // The search finds the opcode and the length takes its operands along, so the second text must
  // match the instruction in kProgram to the letter. Label 7 stays and is then reached from above.
  unbranched.erase(unbranched.find("branch_logicalnz"), strlen("branch_logicalnz r3.x, 7"));
  const std::vector<uint32_t> byValues = Words(), directly = IlTranslation(unbranched).words;
  const struct {
    uint32_t level, registers;
    bool keepsCalls, isDirect;
  } cases[] = {{0, 256, false, false}, {2, 256, false, false}, {2, 8, false, false}, {2, 8, true, false},
               {0, 256, false, true}, {2, 8, true, true}};
  for (const auto& c : cases) {
    // Runs one compile from scratch and returns its error with the number of allocations it asked
    // for. The compile comes as a temporary, so nothing carries over from the run before.
    auto run = [&](int failAt, IlCompile&& compile) {
      compile.client.failAt = failAt;
      compile.description[0].numVGPRsAvailable = c.registers;
      if (c.keepsCalls) compile.SetOption(SCOption_KEEP_CALLS), compile.SetOption(SCOption_SELECTIVE_INLINE);
      if (c.isDirect) compile.named.TurnOn("DirectRoute");
      const uint32_t error = compile.Run(4, c.isDirect ? directly : byValues, c.level);
      // Counted while compile still exists, so Run itself must have given everything back, not a
      // destructor.
      EXPECT_EQ(0, compile.client.live) << failAt;
      return std::make_pair(error, int(compile.client.sizes.size()));
    };
    // The first run lets no allocation fail and counts them; then the same compile is repeated
    // with each one failing in turn. With n allocations a case takes n + 1 compiles. The ASSERT is
    // needed because a compile that broke off would give too small a count and leave later
    // allocations untried.
    const auto [error, allocations] = run(-1, {});
    ASSERT_EQ(0u, error);
    for (int i = 0; i < allocations; ++i) {
      const auto [ended, made] = run(i, {});
      // Exactly the memory error is wanted: success would mean that a failed allocation went
      // unnoticed, another code that it was taken for something else.
      EXPECT_EQ(uint32_t(sc::SCFatalMemory), ended) << "allocation " << i << " of " << allocations << ", this time of " << made
                                                    << ", level " << c.level << ", " << c.registers << " registers";
    }
  }
}

TEST(BadPrograms, DamagedWords) {
  std::vector<std::vector<uint32_t>> programs = {Words()};
  for (uint32_t seed = 1; seed < 8; ++seed) programs.push_back(IlTranslation(random_il::Program(seed, 20, false, true, seed % 2).Text(true)).words);
  const RandomCases cases(3000);
  uint32_t compiled = 0;
  for (uint32_t i : cases) {
    // Seeded with the case number, so a failing case can be repeated from the number it prints.
    std::mt19937 random(i);
    // A copy, since the damage must not reach the next case. Half of the draws take kProgram
    // outright and the other half picks among all eight programs, so it gets about 9 cases in 16.
    std::vector<uint32_t> damaged = programs[random() % 2 ? 0 : random() % programs.size()];
    for (uint32_t k = 1 + random() % 2; k; --k) {
      // The first two words stay whole, and programs must be longer than that.
      uint32_t& word = damaged[2 + random() % (damaged.size() - 2)];
      // The damage is any value at all, one flipped bit, a word from elsewhere in the program, or
      // a number at most 15 higher. The last three tend to stay closer to valid IL than noise does
      // and so can get further into the compiler.
      switch (random() % 4) {
        case 0: word = random(); break;
        case 1: word ^= 1u << random() % 32; break;
        case 2: word = damaged[2 + random() % (damaged.size() - 2)]; break;
        case 3: word += random() % 16; break;
      }
    }
    IlCompile compile;
    compile.verifies = false;
    // The settings come from different parts of the case number, so that they vary independently.
    // Case 9 keeps calls and passes 3 to ChooseRoute, with family 3 and level 2; case 10 doesn't
    // keep calls and passes 3 too, with family 4 and level 0.
    if (i % 3 == 0) compile.SetOption(SCOption_KEEP_CALLS);
    ChooseRoute(compile.named, i / 3);
    compiled += compile.Run(1 + i % 7, damaged, i % 2 * 2) == 0;
    EXPECT_EQ(0, compile.client.live) << i;
  }
  // Keeps the test from passing when nearly all programs are refused early. Few cases can't show
  // such a share, so the check is left out for them.
  if (cases.areMany()) { EXPECT_GT(compiled, cases.count() / 10); }
}

// Old IR that no IL gives, but that is well-formed: other opcodes, sources, channels, literals, resources.
std::mt19937 oldIrRandom;
// Runs as a pipeline step and makes one to four random changes to the old IR in place. A change
// that doesn't fit the instruction drawn is skipped, so a draw may have no effect. Whether the
// whole is still well-formed is settled at the end.
void ChangeOldIr(sc::Compiler* compiler) {
  using namespace sc;
  IRCFG* cfg = compiler->oldIr;
  std::vector<IRInst*> insts;
  // Gathered once: the changes below alter instructions but add and remove none. The list must not
  // be empty, as any(0) would divide by zero.
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts) insts.push_back(inst);
  const auto any = [&](uint32_t count) { return uint32_t(oldIrRandom() % count); };
  const auto isPlain = [](const IRInst* inst) {
    return inst->opInfo->isAlu() && inst->WritesDst() && inst->DstType() == regtype::R && !inst->HasPrevValueOperand();
  };
  for (uint32_t left = 1 + any(4); left; --left) {
    IRInst* inst = insts[any(insts.size())];
    // Sources count from 1, and 0 stands for none. An operand for the previous value is left out
    // by lowering the count: with srcCount 3 and such an operand, source is 1 or 2.
    const uint32_t sources = inst->srcCount - inst->HasPrevValueOperand(), source = sources ? 1 + any(sources) : 0;
    switch (any(5)) {
      case 0:
        if (source && inst->opcode() != IrPhi) {
          // Makes one channel of the source read what another one already reads: xyzw with to 0
          // and from 2 becomes zyzw. Selectors from 4 up name none of the four channels and are
          // left alone. As no new channel is read, the source needs nothing that it didn't need
          // before.
          const uint32_t swizzle = inst->GetOperand(source)->swizzle, to = any(4), from = any(4);
          if (ChannelOf(swizzle, to) < 4 && ChannelOf(swizzle, from) < 4)
            inst->SetSrcSwizzle(source, WithChannel(swizzle, to, ChannelOf(swizzle, from)));
        }
        break;
      case 1: {
        IRInst *const old = source ? inst->GetParm(source) : nullptr, *const other = insts[any(insts.size())];
        if (!old || !isPlain(old) || !isPlain(other) || old->GetDstMask() != other->GetDstMask()) break;
        inst->SetParm(source, other);
        // Equal masks don't tell whether the other result can be used at this place, so the change
        // is made, checked and taken back if the verifier objects. The verifier looks at the whole
        // program, so damage from an earlier change undoes this one too.
        if (!VerifyOldIr(cfg).empty()) inst->SetParm(source, old);
        break;
      }
      case 2:
        if (inst->IsLiteralDefinition()) inst->SetLiteral(any(4), {IRLiteral::Integer, uint32_t(oldIrRandom())});
        break;
      case 3:
        // Half of the values stay below 2000 and the rest can be any 32 bits, so fields come out
        // slightly as well as wildly wrong.
        if (inst->IsUavOp() || inst->opInfo->isTextureUnit() || inst->opInfo->isLds())
          inst->opData[any(4)] = any(2) ? any(2000) : oldIrRandom();
        break;
      case 4: {
        const uint32_t opcode = any(kIrOpcodeCount);
        const OpcodeInfo* info = GetOpcodeInfo(compiler, opcode);
        // A pixel's inputs and registers of whole waves have been counted by now.
        const bool isCounted = (opcode >= IrInterpXY && opcode <= IrInterpLoadP0) || opcode == IrInterpCustom ||
                               opcode == IrInitWV || opcode == IrSetWV || opcode == IrGetWV;
        // The operands stay as they are, so the new opcode must take as many sources as the old
        // one. Kills and exports are left out because they do more than give a result.
        if (!isCounted && isPlain(inst) && info && info->isAlu() && !info->isKill() && !info->isExport() &&
            int32_t(info->NumSrcOperands(inst)) == inst->srcCount)
          inst->ChangeOpcode(opcode);
        for (int32_t i = 1; i <= inst->srcCount; ++i)
          if (!inst->GetParm(i)) compiler->FatalError(SCFatalProgram);   // it needs more than the old one
        break;
      }
    }
  }
  // IR that isn't well-formed could make a later step fail through no fault of its own. It ends as
  // SCFatalProgram here, which ChangedOldIr accepts, so that SCFatalInternal can be held against
  // the compiler.
  if (!VerifyOldIr(cfg).empty()) compiler->FatalError(SCFatalProgram);
}

TEST(BadPrograms, ChangedOldIr) {
  std::vector<std::vector<uint32_t>> programs = {Words()};
  for (uint32_t seed = 1; seed < 8; ++seed) programs.push_back(IlTranslation(random_il::Program(seed, 20, false, true, seed % 2).Text(true)).words);
  const RandomCases cases(500);
  uint32_t compiled = 0;
  // The change is made right before the step of this name. The names must match kPipeline to the
  // letter: without a match no step is added and the IR stays as it was.
  for (const char* place : {"drop what nobody reads", "translate"}) {
    std::vector<sc::PipelineStep> steps;
    for (const sc::PipelineStep* step = sc::kPipeline; step->name; ++step) {
      if (!strcmp(step->name, place)) steps.push_back({"change the old IR", [](sc::Compiler*) { return true; }, false, ChangeOldIr});
      steps.push_back(*step);
    }
    // The copy needs a last entry without a name, as the loop above expects of kPipeline, since it
    // is handed over as a bare pointer without a length.
    steps.push_back({});
    for (uint32_t i : cases) {
      // The step gets only the compiler, so its random numbers come from a global generator.
      // Seeding it for each case makes the changes independent of the cases that ran before.
      oldIrRandom.seed(i);
      IlCompile compile;
      compile.pipeline = steps.data();
      // Case 15 runs family 2 with program 2 at level 2. In 56 cases in a row, each of the seven
      // families meets each of the eight programs.
      const uint32_t error = compile.Run(1 + i % 7, programs[i / 7 % programs.size()], i % 2 * 2);
      compiled += !error;
      EXPECT_NE(uint32_t(sc::SCFatalInternal), error) << place << " " << i << ", " << compile.step << ": " << compile.client.printed;
      EXPECT_EQ(0, compile.client.live) << i;
    }
  }
  // Both places add to compiled, so more than half of the runs must compile.
  if (cases.areMany()) { EXPECT_GT(compiled, cases.count()); }
}

// Clients that describe a stage in ways that make no sense, or lay out the user data so.
TEST(BadPrograms, OddClients) {
  std::vector<std::vector<uint32_t>> programs;
  for (uint32_t seed = 1; seed < 8; ++seed)
    programs.push_back(IlTranslation(random_il::Program(seed, 20, false, true, seed % 2).Text(true)).words);
  const RandomCases cases(300);
  uint32_t compiled = 0;
  for (uint32_t i : cases) {
    std::mt19937 random(i);
    const auto any = [&](uint32_t n) { return uint32_t(random() % n); };
    IlCompile compile;
    SCShaderDescription& stage = compile.description[0];
    // One to three changes; the break in a case leaves the switch, not the loop.
    for (uint32_t k = 1 + any(3); k; --k) switch (any(12)) {
        // Three of four draws give 32 and the rest 0 to 199, so that a bad value here doesn't too
        // often hide what the other fields do.
        case 0: stage.waveSize = any(4) ? 32 : any(200); break;
        case 1: stage.numVGPRsAvailable = any(300); break;
        case 2: stage.numVGPRsReserved = any(3) ? any(16) : any(300); break;
        case 3: stage.numSGPRsAvailable = any(120); break;
        case 4: stage.numSGPRsReserved = any(3) ? any(16) : any(300); break;
        case 5: stage.launchModeFlags = any(1 << 13); break;
        case 6: stage.userElementCapacity = any(10); break;
        // Writes by word number, 10 to 59, whatever field lies there.
        case 7: stage.word(10 + any(50)) = any(2) ? any(64) : random(); break;
        case 8:
          for (uint32_t& options : compile.source.u32SCOptions) options ^= 1u << any(32);
          break;
        case 9: stage.scheduleStrategy = any(16); break;
        case 10: stage.minVgprStrategy = any(512); break;
        case 11: stage.stageFlags = any(1 << 14); break;
      }
    // With one of these flags the elements of the user data are filled in as well. The capacity is
    // drawn again, whatever was chosen above, so that it agrees with the number of elements
    // written. For the bounded fields, three of four values stay below the bound and the fourth
    // can be any 32 bits.
    if (stage.launchModeFlags & (SCLaunchExternalInterface | SCLaunchExternalLogicalBinding)) {
      const auto mostlyBelow = [&](uint32_t n) { return any(4) ? any(n) : uint32_t(random()); };
      stage.userElementCapacity = any(20);
      for (uint32_t k = 0; k < stage.userElementCapacity; ++k)
        compile.elements[k] = {any(42), mostlyBelow(12), mostlyBelow(24), mostlyBelow(9), int32_t(any(3))};
    }
    const uint32_t error = compile.Run(1 + any(7), programs[any(programs.size())], any(3));
    compiled += !error;
    // A description may be refused with another error, but SCFatalInternal would mean that the
    // compiler stumbled over it.
    EXPECT_NE(uint32_t(sc::SCFatalInternal), error)
        << i << ", " << compile.step << ": " << compile.client.printed;
    EXPECT_EQ(0, compile.client.live) << i;
  }
  if (cases.areMany()) { EXPECT_GT(compiled, cases.count() / 3); }
}

// Wherever a program ends, it ends in an error or compiles.
TEST(BadPrograms, CutPrograms) {
  const std::vector<uint32_t> words = Words();
  // Starts with no words at all and stops one word short of the whole program.
  for (uint32_t size = 0; size < words.size(); ++size) {
    // A copy of its own, so that a read behind it is found.
    const std::vector<uint32_t> cut(words.begin(), words.begin() + size);
    IlCompile compile;
    const uint32_t error = compile.Run(4, cut, 0);
    EXPECT_NE(sc::SCFatalInternal, error) << size << ", " << compile.step << ": " << compile.client.printed;
    EXPECT_EQ(0, compile.client.live) << size;
  }
}

// Each instruction of the IL alone. What is still missing for compute programs stands here by name.
TEST(BadPrograms, AllInstructions) {
  using namespace sc;
  // These are beginnings of names: an instruction that starts with one of them is skipped, a newly
  // added one too.
  const std::string open[] = {"cut",         "emit",      "eval_",
                              "interp_",     "hs_",       "endphase",
                              "ps_ordered_", "stream_id",  // graphics
                              "kill",        "discard_", "opcode_79"};
  // Declares UAV 0, LDS 1 and l0 and fills r0 to r3, so that sources up to r3 have a value.
  const IlTranslation head("il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_lds_id(1) 1024\n"
                           "dcl_literal l0, 4096, 1, 2, 3\nmov r0, vTidInGrp\nmov r1, r0\nmov r2, r0\nmov r3, r0\nend\n");
  const uint32_t r = il::RegisterTypeBits(reg::r), l = il::RegisterTypeBits(reg::l), memory = il::RegisterTypeBits(47);
  for (uint32_t opcode = 1; opcode < il::kOpcodeCount; ++opcode) {
    const std::string name(il::GetOpcodeRow(opcode).name);
    const auto begins = [&](const std::string& start) { return name.compare(0, start.size(), start) == 0; };
    if (il::HasProperty(opcode, il::DECLARATION) || std::any_of(std::begin(open), std::end(open), begins)) continue;
    // Leaves out the last word, the end of the program, so that more can follow.
    std::vector<uint32_t> words(head.words.begin(), head.words.end() - 1);
    const il::OperandCounts counts = il::CountOperands(opcode);
    words.push_back(opcode | (begins("lds") ? 1 << 16 : 0));
    // Operands follow in the order destinations, sources, data. Two destinations and three sources
    // give r5, r6, r0, r1, r2. Destinations begin at 5 to stay clear of the registers that head
    // fills.
    for (uint32_t i = 0; i < counts.dsts; ++i) words.push_back(r | (5 + i));
    for (uint32_t i = 0; i < counts.srcs; ++i) words.push_back(r | i);
    for (uint32_t i = 0; i < counts.data; ++i) words.push_back(1);
    // Stores r5, so that a result is used and the instruction isn't dropped as one that nobody
    // reads.
    words.insert(words.end(), {il::IL_uav_raw_store, memory, l, r | 5, il::IL_end});
    for (uint32_t family : {1, 4, 7}) {
      IlCompile compile;
      EXPECT_NE(SCFatalInternal, compile.Run(family, words, 0)) << name << ", " << compile.step << ": " << compile.client.printed;
    }
  }
}

// What a client is told, through the export table.
TEST(BadPrograms, ErrorsSayWhatIsWrong) {
  const std::string sum = "iadd r0.x, r1.x, r2.x\n", end = "endmain\nend\n";
  const struct {
    std::string text;
    uint32_t code;
    const char* message;
    // The LDS rows name a chip because the limit depends on it: 32768 passes on 11 and 32776
    // doesn't, while 12 and 17 take 32776 and 17 refuses 65544.
    uint32_t chip = 14;
  } cases[] = {
      {"call 3\n" + end, 23, "There is a call to an undefined label"},
      {"call 3\nendmain\nfunc 3\nret\nendfunc\nfunc 3\nret\nendfunc\nend\n", 24, "Func name appears more than once"},
      {"mcall(5) (), ()\n" + end, 25, "Macro call should have been expanded"},
      {"mdef(5)_out(1)_in(1)\nmov out0, in0\nmend\n" + end, 25, "Macro call should have been expanded"},
      {"mov r0, l9\n" + end, 22, "Shader refers to undefined literal"},
      {"dcl_literal l1, 1, 2, 3, 4\ndcl_literal l1, 1, 2, 3, 5\n" + end, 30,
       "2 different literals defined with the same name and different values"},
      {"lds_load_id(4) r0.x, r1.x\n" + end, 31, "Shader refers to undefined lds id"},
      {"gds_load_id(4) r0.x, r1.x\n" + end, 0, ""},
      {"dcl_typeless_uav_id(1)_stride(4)_length(4)_access(read_only)\nuav_raw_store_id(1) mem.x, r0.x, r0.x\n" + end, 4,
       "Likely a problem in input program, however cannot be more specific"},
      {"receivelane r0, r1, r2, r3, r4\n" + end, 32, "Shader uses receivelane but dooesn't declare correct wave size"},
      {"dcl_wavesize 32\n" + end, 32, "Shader uses receivelane but dooesn't declare correct wave size"},
      {"dcl_lds_id(1) 32776\n" + end, 18, "GPGPU, exceed the local data storage limit", 11},
      {"dcl_lds_id(1) 32768\n" + end, 0, "", 11},
      {"dcl_lds_id(1) 32776\n" + end, 0, "", 12},
      {"dcl_lds_id(1) 32776\n" + end, 0, "", 17},
      {"dcl_lds_id(1) 65544\n" + end, 18, "GPGPU, exceed the local data storage limit", 17},
      {"dcl_resource_id(178)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)\n" + end, 6,
       "More texture stages than hw allows"},
      {"uav_raw_store_ext_access(private)_id(0) mem0.x, r2.x, r1.x, r0.xyyy\n" + end, 4,
       "Likely a problem in input program, however cannot be more specific"},
      {"mov r0, x0[a0.x]\n" + end, 14, "Use loop relative indexing on something hw cannot supports"},
  };
  for (const auto& c : cases) {
    TableClient client(c.chip);
    ASSERT_TRUE(client.Create());
    IlCompile like;  // the same description
    client.description = like.description[0];
    const IlTranslation il("il_cs_2_0\ndcl_num_thread_per_group 64\n" + c.text);
    // The text itself must be accepted: the error wanted is the compiler's, not the translation's.
    EXPECT_TRUE(il.good) << il.messages << c.text;
    // This is a bare pointer, so il must live until Compile is done. The size below is in bytes,
    // four per word.
    client.source.il = il.words.data();
    client.source.ilSize = 4 * il.words.size();
    const uint32_t error = client.Compile();
    EXPECT_EQ(c.code, error) << c.text << client.printed;
    EXPECT_STREQ(c.message, client.table.SCGetErrorString(error)) << c.text;
    client.Destroy();
  }
}

// Programs that would grow without end, or that are deeper than anything of use.
TEST(BadPrograms, ProgramsThatGrow) {
  using namespace sc;
  const uint32_t r = il::RegisterTypeBits(reg::r);
  const std::vector<uint32_t> head = {0, 0x30200, il::IL_dcl_num_thread_per_group | 1 << 16, 64};
  // All openings come first, then as many closing words: depth 2 with an if gives if, r, if, r,
  // endif, endif. No end word follows.
  auto nested = [&](uint32_t depth, std::vector<uint32_t> open, uint32_t close) {
    std::vector<uint32_t> words = head;
    for (uint32_t i = 0; i < depth; ++i) words.insert(words.end(), open.begin(), open.end());
    words.insert(words.end(), depth, close);
    return words;
  };
  // Each function calls the next one twice; the last one calls `last`, if there is such a one.
  auto calling = [&](uint32_t functions, uint32_t last) {
    std::vector<uint32_t> words = head;
    words.insert(words.end(), {il::IL_call, 1, il::IL_endmain});
    // Functions count from 1, so 0 can mean that the last one calls nothing. calling(3, 1) closes
    // the circle 1, 2, 3, 1. In calling(30, 0) function k runs 2^(k-1) times, the last one 2^29
    // times, so copying a body for each call would blow up, and yet it must compile.
    for (uint32_t i = 1; i <= functions; ++i) {
      const uint32_t next = i < functions ? i + 1 : last;
      words.insert(words.end(), {il::IL_func, i, il::IL_iadd, r, r, r | 1});
      if (next) words.insert(words.end(), {il::IL_call, next, il::IL_call, next});
      words.insert(words.end(), {il::IL_ret, il::IL_endfunc});
    }
    return words;
  };
  // In each switch, cases fall through to the next switch: three ways, each time.
  std::vector<uint32_t> falling = head;
  // Each further switch opens inside case 2 of the one in front, so all thirty are open at once
  // and their ends stand together behind the last addition. Three ways at each give up to 3^30
  // paths, about 2 * 10^14.
  for (uint32_t i = 0; i < 30; ++i)
    falling.insert(falling.end(),
                   {il::IL_switch, r | i, il::IL_case, 0, il::IL_case, 1, il::IL_iadd, r, r, r, il::IL_case, 2});
  falling.insert(falling.end(), {il::IL_iadd, r, r, r});
  falling.insert(falling.end(), 30, il::IL_endswitch);

  const std::string start = "il_cs_2_0\ndcl_num_thread_per_group 64\n";
  std::string uavs = start, arrays = start, functions;
  // An entry per fence and UAV would make 2000 * 1000, two million.
  for (uint32_t i = 0; i < 1000; ++i) uavs += "dcl_raw_uav_id(" + std::to_string(i) + ")\n";
  for (uint32_t i = 0; i < 2000; ++i) uavs += "fence_threads_memory\n";
  // A chain of 3000 calls, each function with an array of its own. Declarations and functions are
  // gathered apart because the main program stands between them.
  for (uint32_t i = 0; i < 3000; ++i) {
    const std::string number = std::to_string(i), next = std::to_string(i + 1);
    arrays += "dcl_indexed_temp_array x" + number + "[2]\n";
    functions += "func " + number + "\niadd x" + number + "[r0.x], x" + number + "[r0.x], r0\n";
    functions += (i < 2999 ? "call " + next : "mov r0, r1") + "\nret\nendfunc\n";
  }

  const struct {
    const char* name;
    std::vector<uint32_t> words;
    // True means that it must compile, not just that it may; false asks for SCFatalProgram and no
    // other error.
    bool mayCompile;
    bool keepsCalls = false;
  } cases[] = {
      {"ifs", nested(100000, {il::IL_if_logicalnz, r}, il::IL_endif), false},
      {"loops", nested(100000, {il::IL_whileloop}, il::IL_endloop), false},
      {"switches", nested(100000, {il::IL_switch, r, il::IL_case, 1}, il::IL_endswitch), false},
      {"ifs that are still allowed", nested(500, {il::IL_if_logicalnz, r}, il::IL_endif), true},
      {"a function that calls itself", calling(1, 1), false},
      {"a circle of functions", calling(3, 1), false},
      {"a circle of functions, with calls", calling(3, 1), false, true},
      {"thirty functions", calling(30, 0), true},
      {"thirty functions, with calls", calling(30, 0), true, true},
      {"thirty switches", falling, false},
      {"a label that stands there twice", IlTranslation(start + "label 3\nlabel 3\nendmain\nend\n").words, false},
      {"one label in each function",
       IlTranslation(start + "label 3\ncall 1\nendmain\nfunc 1\nlabel 3\nret\nendfunc\nend\n").words, true},
      {"an else in a switch",
       IlTranslation(start + "branch 7\nlabel 7\nswitch r0.x\ncase 1\nelse\nendswitch\nendmain\nend\n").words, false},
      {"the compiler's own table as a constant buffer", IlTranslation(start + "mov r0, cb4096[1]\nend\n").words, false},
      {"the last constant buffer", IlTranslation(start + "mov r0, cb4095[1]\nend\n").words, true},
      {"fences of a thousand UAVs", IlTranslation(uavs + "endmain\nend\n").words, true},
      {"functions with arrays", IlTranslation(arrays + "call 0\nendmain\n" + functions + "end\n").words, true, true},
  };
  for (const auto& c : cases) {
    IlCompile compile;
    compile.verifies = false;
    if (c.keepsCalls) compile.SetOption(SCOption_KEEP_CALLS), compile.SetOption(SCOption_SELECTIVE_INLINE);
    const uint32_t error = compile.Run(4, c.words, 0);
    // Adds up all that was asked for, including what was given back meanwhile, in 64 bits so that
    // the sum can't wrap. The limit of 2^30 catches programs that end as expected but grow far too
    // much on the way.
    uint64_t asked = 0;
    for (uint32_t size : compile.client.sizes) asked += size;
    EXPECT_EQ(c.mayCompile ? 0u : uint32_t(SCFatalProgram), error) << c.name << ", in " << compile.step;
    EXPECT_EQ(0, compile.client.live) << c.name;
    EXPECT_LT(asked, 1u << 30) << c.name;
  }
}
