// The use map, single assignment, and the clean-up after it.
#include "random_cases.h"
#include "sc/core/ssa.h"

#include <map>
#include <random>

#include "sc/core/shader_info.h"
#include "sc/core/switch_list.h"
#include "sc/core/text.h"
#include "sc/core/verify.h"
#include "sc/opt/ifs/passes.h"
#include "sc/opt/values/passes.h"
#include "sc/test_client.h"
#include "sc/transform/passes.h"

using namespace sc;

namespace {

struct Ssa : testing::Test {
  sctest::Client client;
  Compiler compiler{client.Info(), 4};
  SCCFG* cfg = nullptr;

  void Read(const std::string& text) {
    std::string error;
    cfg = ReadCFG(&compiler, text, &error);
    ASSERT_EQ("", error);
  }
  // Makes each temporary and each memory state one variable, and restores single assignment.
  std::string Restore(const std::string& text) {
    Read(text);
    return Restore();
  }
  std::string Restore() {
    SCSymbolTable table(&compiler);
    auto add = [&](SCOperand* operand) {
      if (!operand || operand->IsConstant()) return;
      table.Name(operand, table.FindOrCreate(operand->kind, operand->reg, 0));
    };
    for (SCBlock* block : cfg->blocks)
      for (SCInst* inst : block->insts) {
        for (const SCSource& source : inst->srcs()) add(source.opnd);
        for (uint32_t i = 0; i < inst->GetNumDsts(); ++i) add(inst->GetDst(i));
      }
    SCSSABuilder(cfg).RunForSymbols(&table);
    return VerifyCFG(cfg, CodeForm::Ssa) + PrintCFG(cfg);
  }
};

const char kLoop[] = R"(func main b0 b3
loop r1 b1 b3 latch b2 in main

b0 in main:
  v0 = INPUT_REGISTER
  -> b1

b1 in r1 from b0, b2:
  v1 = V_MOV_B32 v5
  -> b2, b3

b2 in r1 from b1:
  v5 = V_ADD_U32 v5, v0
  -> b1

b3 in r1 from b1:
  v2 = V_MOV_B32 v5
)";

// A value that only the loop's body sets gets one phi, and something for the first round.
TEST_F(Ssa, LoopReadsWhatItsBodySets) {
  compiler.switches.ClearSwitch(Switch::UndefinedIsZero);
  EXPECT_EQ(R"(flags 0x20
func main b0 b3
loop r1 b1 b3 latch b2 in main

b0 in main:
  v6 = INPUT_REGISTER
  v7 = UNDEFINED
  -> b1

b1 in r1 from b0, b2:
  v8 = PHI v7, v10
  v9 = V_MOV_B32 v8
  -> b2, b3

b2 in r1 from b1:
  v10 = V_ADD_U32 v8, v6
  -> b1

b3 in r1 from b1:
  v11 = V_MOV_B32 v8
)", Restore(kLoop));
  compiler.switches.SetSwitch(Switch::UndefinedIsZero);
  EXPECT_NE(std::string::npos, Restore(kLoop).find(" = V_MOV_B32 0\n"));
}

// What another pass has left behind in the memory that it used doesn't matter.
TEST_F(Ssa, BehindAnotherPass) {
  const std::string text = std::string(kLoop) + "  p0 = V_CMP_U32 v5, v0 {condition=5}\n  v3 = V_CNDMASK_B32 v5, v2, p0\n";
  std::string expected = Restore(text);
  for (size_t at; (at = expected.find("p1")) != std::string::npos;) expected.replace(at, 2, "vcc");
  compiler.ResetState();
  Read(text);
  AllocateVcc(&compiler);
  compiler.passArena()->ReleaseAll();
  EXPECT_EQ(expected, Restore());
}

// Where no definition reaches, hardware registers are the program's inputs, and memory states keep their
// number.
TEST_F(Ssa, ValuesFromOutside) {
  EXPECT_EQ(R"(flags 0x20
func main b0 b1

b0 in main:
  v[4] = INPUT_REGISTER
  s[4] = INPUT_REGISTER
  %22.0 = UNDEFINED
  %22.0'1 = UNDEFINED
  %22.0'2 = BUFFER_STORE_DWORD 1, 2, 3, s[4], %22.0'1

b1 in main:
  %22.0'3 = BUFFER_STORE_DWORD 1, 2, 3, s[4], %22.0
)", Restore(R"(func main b0 b1

b0 in main:
  v[4] = INPUT_REGISTER
  s[4] = INPUT_REGISTER
  %22.0 = BUFFER_STORE_DWORD 1, 2, 3, s[4], %22.0

b1 in main:
  %22.0 = BUFFER_STORE_DWORD 1, 2, 3, s[4], %22.0
)"));
}

TEST_F(Ssa, Uses) {
  Read(R"(func main b0 b0

b0 in main:
  v0:8 = V_MOV_B64 5:8
  v1 = V_ADD_U32 v0[4:4], v0[0:4]
  v2 = V_ADD_U32 v1, v0[4:4]
)");
  SCInst* first = cfg->GetMainEntryBlock()->GetFirstInst();
  SCInst *second = first->GetNextInst(), *last = second->GetNextInst();
  SCOperand* value = first->GetDst();
  EXPECT_EQ(3u, value->uses.size());
  EXPECT_TRUE(value->HasMoreOverlappingUsesThan(6, 4, 1));
  EXPECT_FALSE(value->HasMoreOverlappingUsesThan(6, 4, 2));
  EXPECT_FALSE(value->HasMoreOverlappingUsesThan(8, 4, 0));
  EXPECT_TRUE(value->HasMoreOverlappingUsesThan(0, 16, 2));
  EXPECT_FALSE(last->HasReaders());

  second->Remove();   // in no block it reads nothing, whatever its sources become
  ASSERT_EQ(1u, value->uses.size());
  EXPECT_TRUE((value->uses[0] == SCUse{last, 1}));
  second->SetSrc(0, last->GetDst());
  EXPECT_FALSE(last->HasReaders());
  cfg->GetMainEntryBlock()->InsertAfter(last, second);
  EXPECT_TRUE(last->HasReaders());
  second->SwapSrcs();
  second->RemoveSrc(0);
  ASSERT_EQ(1u, last->GetDst()->uses.size());
  EXPECT_TRUE((last->GetDst()->uses[0] == SCUse{second, 0}));
  second->TakeOut();
  EXPECT_FALSE(last->HasReaders());
  EXPECT_EQ(1u, value->uses.size());
}

// A checked compile finds a source that its operand doesn't list, and a reader that is gone.
TEST_F(Ssa, BrokenUses) {
  Read(R"(func main b0 b0

b0 in main:
  v0 = V_MOV_B32 5
  v1 = V_ADD_U32 v0, v0
)");
  SCInst* add = cfg->GetMainEntryBlock()->GetLastInst();
  SCSource& source = const_cast<SCSource&>(add->src(1));
  source.opnd = add->GetDst();
  EXPECT_NE(std::string::npos, VerifyCFG(cfg, CodeForm::Registers).find("isn't listed by its operand"));
  source.opnd = add->GetSrc(0);
  EXPECT_EQ("", VerifyCFG(cfg, CodeForm::Registers));
  add->Unlink();
  EXPECT_NE(std::string::npos, VerifyCFG(cfg, CodeForm::Registers).find("a reader that is in no block"));
}

// ---- Clean-up

struct Clean : Ssa {
  // One block's code after the clean-up.
  std::string Block(const std::string& code) {
    const std::string head = "func main b0 b0\n\nb0 in main:\n  ";
    Read(head + code);
    CleanupPhis(&compiler);
    std::string text = PrintCFG(cfg);
    return VerifyCFG(cfg, CodeForm::Ssa) +
           (text.compare(0, head.size(), head) ? text : text.substr(head.size()));
  }
};

TEST_F(Clean, StraightCode) {
  // Each last instruction must stay; the others go when it doesn't read them any longer.
  const char* const cases[][2] = {
      {"v0 = V_MOV_B32 v[1]\n v1 = V_MOV_B32 v0\n v2 = V_ADD_F32 v1, v0 {keep=1}",
       "v2 = V_ADD_F32 v[1], v[1]"},
      {"v0 = V_MOV_B32 1\n v1 = V_ADD_U32 v[1], v[2]\n v2 = V_MOV_B32 3 {keep=1}", "v2 = V_MOV_B32 3"},
      // Signs
      {"v0 = V_MOV_B32 -v[1]\n v2 = V_ADD_F32 -v0, v0 {keep=1}", "v2 = V_ADD_F32 v[1], -v[1]"},
      {"v0 = V_MOV_B32 -v[1]\n v2 = V_ADD_F32 |v0|, -|v0| {keep=1}", "v2 = V_ADD_F32 |v[1]|, -|v[1]|"},
      {"v0 = V_MOV_B32 |v[1]|\n v2 = V_ADD_F32 -v0, 1 {keep=1}", "v2 = V_ADD_F32 -|v[1]|, 1"},
      {"v0 = V_MOV_B32 -v[1]\n v2 = V_ADD_U32 v0, 1 {keep=1}",
       "v0 = V_MOV_B32 -v[1]\n  v2 = V_ADD_U32 v0, 1"},
      {"v0 = V_MOV_B32 0x3f800000\n v2 = V_ADD_F32 -|v0|, 1 {keep=1}", "v2 = V_ADD_F32 0xbf800000, 1"},
      {"v0 = V_MOV_B32 v[1] {clamp=1}\n v2 = V_ADD_F32 v0, 1 {keep=1}",
       "v0 = V_MOV_B32 v[1] {clamp=1}\n  v2 = V_ADD_F32 v0, 1"},
      // Parts
      {"v0:8 = MERGE v[1], v[2]\n v2 = V_ADD_U32 v0[4:4], v0[0:4] {keep=1}", "v2 = V_ADD_U32 v[2], v[1]"},
      {"v0:8 = MERGE v[1], v[2]\n v2 = V_ADD_F16 v0[6:2], v0[2:2] {keep=1}",
       "v2 = V_ADD_F16 v[2][2:2], v[1][2:2]"},
      {"v0:8 = MERGE v[1]:12[4:4], v[1]:12[8:4]\n v2:8 = V_MOV_B64 v0 {keep=1}",
       "v2:8 = V_MOV_B64 v[1]:12[4:8]"},
      {"v0:8 = MERGE 1, 2\n v2:8 = V_MOV_B64 v0 {keep=1}", "v2:8 = V_MOV_B64 0x200000001:8"},
      {"v0:8 = MERGE 1, 2 {keep=1}", "v0:8 = MERGE 0x200000001:8"},
      {"v0 = V_MOV_B32 zext(v[1][0:2])\n v2 = V_ADD_U32 v0, 1 {keep=1}", "v2 = V_ADD_U32 zext(v[1][0:2]), 1"},
      {"v0 = V_MOV_B32 zext(v[1][0:2])\n s2 = V_READLANE_B32 v0, 3 {keep=1}",      // takes whole registers
       "v0 = V_MOV_B32 zext(v[1][0:2])\n  s2 = V_READLANE_B32 v0, 3"},
      {"s0 = S_MOV_B32 7\n s1 = S_MOV_B32 s0\n v2 = V_MOV_B32 s1 {keep=1}", "v2 = V_MOV_B32 7"},
      {"v0 = V_MOV_B32 0x12345678\n v2 = V_ADD_F16 v0[2:2], v0[0:2] {keep=1}",
       "v2 = V_ADD_F16 0x1234, 0x5678"},
      // Half registers
      {"v0 = V_AND_B32 0xffff, v[1]\n v2 = V_ADD_F16 v0[0:2], v[2][0:2] {keep=1}",
       "v2 = V_ADD_F16 v[1][0:2], v[2][0:2]"},
      {"v0 = V_AND_B32 0x7fffffff, v[1]\n v2 = V_ADD_F16 v0[0:2], v0[2:2] {keep=1}",
       "v2 = V_ADD_F16 v[1][0:2], |v[1][2:2]|"},
      {"v0 = V_XOR_B32 0x8000, v[1]\n v2 = V_ADD_F16 v0[0:2], v0[2:2] {keep=1}",
       "v2 = V_ADD_F16 -v[1][0:2], v[1][2:2]"},
      {"v0 = V_OR_B32 0x8000, v[1]\n v2 = V_ADD_F16 v0[0:2], v0[2:2] {keep=1}",
       "v2 = V_ADD_F16 -|v[1][0:2]|, v[1][2:2]"},
      {"v0 = V_PERM_B32 v[1], v[2], 0x5040100\n v2 = V_ADD_F16 v0[0:2], v0[2:2] {keep=1}",
       "v2 = V_ADD_F16 v[2][0:2], v[1][0:2]"},
      // Sums with zero
      {"v0 = V_ADD_I32 0, v[1]\n v2 = V_ADD_F32 v0, 1 {keep=1}", "v2 = V_ADD_F32 v[1], 1"},
      {"v0 = V_ADD_I32 v[1], 0 {clamp=1}\n v2 = V_ADD_F32 v0, 1 {keep=1}",
       "v0 = V_ADD_I32 v[1], 0 {clamp=1}\n  v2 = V_ADD_F32 v0, 1"},
      // One lane's value is a copy of a scalar only.
      {"s0 = V_READFIRSTLANE_B32 v[1]\n v2 = V_ADD_U32 s0, 1 {keep=1}",
       "s0 = V_READFIRSTLANE_B32 v[1]\n  v2 = V_ADD_U32 s0, 1"},
  };
  for (auto& c : cases) {
    std::string expected = c[1];
    size_t end = expected.back() == '}' ? expected.size() - 1 : std::string::npos;
    expected += end == std::string::npos ? " {keep=1}\n" : " keep=1}\n";
    EXPECT_EQ(expected, Block(c[0])) << c[0];
  }
}

// Random chains of copies: whatever the clean-up makes of them, the last instructions read the same values.
struct Copies {
  std::mt19937 random;
  std::map<const SCOperand*, uint64_t> values;

  uint32_t Pick(uint32_t count) { return random() % count; }
  static uint64_t Low(uint64_t value, uint32_t bytes) {
    return bytes < 8 ? value & ((uint64_t(1) << 8 * bytes) - 1) : value;
  }

  uint64_t Read(const SCInst* inst, uint32_t i) {
    const SCSource& source = inst->src(i);
    uint32_t limit = inst->GetSrcSizeLimit(i);
    if (!limit || inst->MixesFloats()) limit = source.size;
    uint64_t value = Low(
        (source.opnd->IsImm() ? source.opnd->imm : values.at(source.opnd)) >> 8 * source.subloc, source.size);
    uint32_t unused = 64 - 8 * source.size;
    if (inst->GetSrcExtend(i) == 2) value = int64_t(value << unused) >> unused;
    const uint64_t sign = uint64_t(1) << (8 * limit - 1);
    if (inst->GetSrcAbs(i)) value &= ~sign;
    if (inst->GetSrcNeg(i)) value ^= sign;
    return Low(value, limit);
  }
  void Run(const SCInst* inst) {
    uint64_t a = Read(inst, 0), b = inst->GetSrcCount() > 1 ? Read(inst, 1) : 0, result = a;
    if (inst->opcode == op::MERGE) result = a | b << 8 * inst->src(0).size;
    if (inst->opcode == op::V_AND_B32) result = a & b;
    if (inst->opcode == op::V_OR_B32) result = a | b;
    if (inst->opcode == op::V_XOR_B32) result = a ^ b;
    if (inst->opcode == op::V_ADD_I32) result = a + b;
    if (inst->opcode == op::V_PERM_B32) {
      result = 0;
      for (uint32_t byte = 0; byte < 4; ++byte)
        result |= ((b | a << 32) >> 8 * (Read(inst, 2) >> 8 * byte & 7) & 0xFF) << 8 * byte;
    }
    values[inst->GetDst()] = Low(result, inst->GetDst()->size);
  }
  void Source(SCInst* inst, uint32_t i, const std::vector<SCOperand*>& from) {
    uint32_t limit = inst->opcode == op::MERGE ? 4 : inst->GetSrcSizeLimit(i);
    SCOperand* operand = from[Pick(from.size())];
    bool scalar = inst->IsScalar();
    bool whole = scalar || limit == 8;   // only vector instructions extend, and to 4 bytes at most
    if (Pick(4) == 0 || (scalar && !operand->IsScalarRegister()) || (whole && operand->size < limit))
      return inst->SetSrcImmSized(i, limit == 8 ? random() * 0x100000001ull : Low(random(), limit),
                                  limit == 8 ? 8 : 4);
    uint32_t size = std::min<uint32_t>(limit, operand->size);
    if (inst->MixesFloats()) size = limit = Pick(2) ? size : 2;
    else if (inst->IsVectorAlu() && !whole && size > 1 && Pick(3) == 0) size /= 2;
    uint32_t subloc = Pick(operand->size / size) * size;
    inst->SetSrcFull(i, operand, subloc, size, size < limit && inst->IsVectorAlu() ? 1 + Pick(2) : 0);
    if (inst->row().srcType != SCTypeFloat && inst->opcode != op::V_MOV_B32 && inst->opcode != op::V_MOV_B64) return;
    if (inst->IsVectorAlu() && inst->GetSrcExtend(i) == 0) {
      inst->SetSrcNeg(i, Pick(4) == 0);
      inst->SetSrcAbs(i, Pick(4) == 0);
    }
  }
};

// Any instruction that reads up to three values of 1, 2, 4 or 8 bytes and isn't about other lanes.
uint32_t PickReader(Copies& copies) {
  for (;;) {
    const uint32_t opcode = copies.Pick(kOpcodeCount);
    const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
    const bool isStore = row.kind == SCInstKind::UbufStore || row.kind == SCInstKind::DataShareStore;
    const bool isArithmetic = row.kind >= SCInstKind::VectorMove && row.kind <= SCInstKind::VectorOpc &&
                              row.kind != SCInstKind::VectorOp2Readlane && row.kind != SCInstKind::VectorOp3ReceiveLane;
    bool fits = (isStore || isArithmetic) && opcode != op::V_READFIRSTLANE_B32 && row.sizedSources;
    for (uint32_t i = 0; i < row.sizedSources && i < 3; ++i)
      fits &= row.srcSize[i] <= 8 && !(row.srcSize[i] & (row.srcSize[i] - 1));
    if (fits) return opcode;
  }
}

TEST_F(Clean, RandomCopies) {
  Copies copies;
  for (uint32_t seed : RandomCases(5000)) {
    if (HasFailure()) break;
    copies.random.seed(seed);
    cfg = compiler.cfg = new (compiler.compileArena()) SCCFG(&compiler);
    SCBlock* block = cfg->NewBlock();
    FuncRegion* function = new (compiler.compileArena()) FuncRegion(cfg, block, block);
    function->isMain = true;
    cfg->functions.Append(function);
    block->region = function;
    compiler.nextInstId = 0;
    copies.values.clear();
    std::vector<SCOperand*> operands;
    auto add = [&](uint32_t opcode, uint32_t k, uint32_t size) {
      SCInst* inst = SCInst::Create(&compiler, opcode);
      inst->SetDstRegSized(0, k, compiler.NewRegister(k), size);
      block->Append(inst);
      return inst;
    };
    for (uint32_t i = 0; i < 4; ++i) {
      operands.push_back(
          add(op::INPUT_REGISTER, i < 3 ? kind::VectorTemp : kind::ScalarTemp, i & 1 ? 4 : 8)->GetDst());
      copies.values[operands.back()] = Copies::Low(copies.random() * 0x123456789ull, operands.back()->size);
    }
    for (uint32_t i = 0; i < 6; ++i) {
      const uint16_t opcodes[] = {op::V_MOV_B32, op::V_MOV_B64,  op::V_MOV_B16, op::S_MOV_B32,
                                  op::MERGE,     op::MERGE,      op::V_AND_B32, op::V_OR_B32,
                                  op::V_XOR_B32, op::V_PERM_B32, op::V_ADD_I32};
      uint32_t opcode = opcodes[copies.Pick(11)];
      bool wide = opcode == op::MERGE || opcode == op::V_MOV_B64;
      SCInst* inst = add(opcode, opcode == op::S_MOV_B32 ? kind::ScalarTemp : kind::VectorTemp,
                         wide ? 8 : opcode == op::V_MOV_B16 ? 2 : 4);
      if (opcode == op::V_AND_B32 || opcode == op::V_OR_B32 || opcode == op::V_XOR_B32) {
        const uint32_t halves[] = {0, 0xFFFF, 0x7FFF, 0x8000, 0x1234};
        inst->SetSrcImm(0, halves[copies.Pick(5)] | halves[copies.Pick(5)] << 16);
        copies.Source(inst, 1, operands);
      } else if (opcode == op::V_ADD_I32) {
        const uint32_t zero = copies.Pick(2);
        inst->SetSrcImm(zero, 0);
        copies.Source(inst, 1 - zero, operands);
      } else {
        copies.Source(inst, 0, operands);
        if (opcode == op::MERGE || opcode == op::V_PERM_B32) copies.Source(inst, 1, operands);
        const uint32_t selectors[] = {0x0504, 0x0100, 0x0706, 0x0302};
        if (opcode == op::V_PERM_B32)
          inst->SetSrcImm(2, selectors[copies.Pick(4)] | selectors[copies.Pick(4)] << 16);
      }
      if (opcode == op::MERGE)   // both halves whole
        for (uint32_t h = 0; h < 2; ++h)
          if (inst->src(h).size != 4) inst->SetSrcImm(h, copies.random());
      copies.Run(inst);
      operands.push_back(inst->GetDst());
    }
    std::vector<uint64_t> before, after;
    std::vector<SCInst*> readers;
    for (uint32_t opcode : {uint32_t(op::MERGE), uint32_t(op::V_MAD_MIX_F32), PickReader(copies), PickReader(copies),
                            PickReader(copies), PickReader(copies), PickReader(copies), PickReader(copies)}) {
      SCInst* inst = add(opcode, kind::VectorTemp, 8);
      for (uint32_t i = 0; i < (opcode == op::MERGE ? 2 : std::min<uint32_t>(3, inst->row().sizedSources)); ++i) {
        copies.Source(inst, i, {operands.end() - 4, operands.end()});
        before.push_back(copies.Read(inst, i));
      }
      inst->flags |= SCFlagKeep;
      readers.push_back(inst);
    }
    std::string text = PrintCFG(cfg);
    for (SCInst* inst : readers)                     // a phi turns out to be a constant
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) {
        const SCOperand* read = inst->GetSrc(i);
        if (inst->opcode == op::MERGE || read->IsImm() || read->size < 4 || copies.Pick(4)) continue;
        SCOperand* constant = new (compiler.compileArena()) SCOperand();
        constant->kind = kind::Imm, constant->size = read->size, constant->imm = copies.values.at(read);
        inst->ReplaceSrcPhi(i, {constant, constant->size, 0});
      }
    CleanupPhis(&compiler);
    EXPECT_EQ("", VerifyCFG(cfg, CodeForm::Ssa));
    for (SCInst* inst : block->insts)
      if (inst->opcode != op::INPUT_REGISTER && !inst->MustStay()) copies.Run(inst);
    for (SCInst* inst : readers) {
      if (inst->opcode == op::MERGE && inst->GetSrcCount() == 1) {
        after.push_back(uint32_t(inst->GetSrc(0)->imm));
        after.push_back(inst->GetSrc(0)->imm >> 32);
        continue;
      }
      for (uint32_t i = 0; i < inst->GetSrcCount(); ++i) after.push_back(copies.Read(inst, i));
    }
    EXPECT_EQ(before, after) << text << PrintCFG(cfg);
    if (seed % 1000 == 999) compiler.passArena()->ReleaseAll();
  }
}

TEST_F(Clean, Phis) {
  Read(R"(func main b0 b3
func f1 b4 b4 callers b3
loop r2 b1 b3 latch b2 in main

b0 in main:
  s0 = S_MOV_B32 s[0]
  v0:8 = INPUT_REGISTER
  -> b1

b1 in r2 from b0, b2:
  v1:8 = PHI v0, v1
  v2 = PHI 5, 5
  v3 = PHI 5, 6
  s1 = PHI s0, s2
  p0 = V_CMP_U32 v1[4:4], v2
  IF_TRUE p0
  -> b2, b3

b2 in r2 from b1:
  s2 = S_ADD_U32 s1, 1
  -> b1

b3 in r2 from b1:
  v4 = PHI s1
  v5 = V_ADD_U32 v4, v3 {keep=1}
  CALL

b4 in f1:
  v6 = PHI v5
  v7 = V_MOV_B32 v6 {keep=1}
)");
  CleanupPhis(&compiler);
  EXPECT_EQ("", VerifyCFG(cfg, CodeForm::Ssa));
  EXPECT_EQ(R"(func main b0 b3
func f1 b4 b4 callers b3
loop r2 b1 b3 latch b2 in main

b0 in main:
  s0 = S_MOV_B32 s[0]
  v0:8 = INPUT_REGISTER
  -> b1

b1 in r2 from b0, b2:
  v3 = PHI 5, 6
  s1 = PHI s0, s2
  p0 = V_CMP_U32 v0[4:4], 5
  v4 = V_MOV_B32 s1 {flags=0x4000}
  IF_TRUE p0
  -> b2, b3

b2 in r2 from b1:
  s2 = S_ADD_U32 s1, 1
  -> b1

b3 in r2 from b1:
  v5 = V_ADD_U32 v4, v3 {keep=1}
  CALL

b4 in f1:
  v6 = PHI v5
  v7 = V_MOV_B32 v6 {keep=1}
)", PrintCFG(cfg));
}

TEST_F(Clean, RemovedPixelInputs) {
  SCShaderDescription description = {};
  SC_SRCSHADER input = {};
  input.description = &description;
  compiler.stageInputs[SCStagePS] = &input;
  compiler.switches.currentStage = SCStagePS;
  SCShaderInfoPS info(&compiler);
  compiler.shaderInfo = &info;
  Block("v0 = INPUT_REGISTER {markerKind=40}\n v1 = INPUT_REGISTER {markerKind=38 markerValue=8 keep=1}\n");
  EXPECT_TRUE(cfg->GetMainEntryBlock()->HasOneInst());
  EXPECT_EQ(SCBlockLostAttribute, cfg->GetMainEntryBlock()->flags);

  info.positionMask = 0xF;
  info.interpolationMask = 0x9;
  info.sampleInterpolation = info.frontFace = true;
  for (uint32_t slot : {2, 11}) info.ClearInputUsage(slot);
  EXPECT_EQ(0xBu, info.positionMask);
  EXPECT_EQ(1u, info.interpolationMask);
  EXPECT_TRUE(info.sampleInterpolation && info.frontFace);

  int32_t registers[15];
  info.interpolationMask = 0x48;
  EXPECT_EQ(9u, info.AssignInputSlots(registers));
  const int32_t expected[15] = {5, 6, -1, 7, -1, -1, 8, -1, -1, -1, -1, 3, -1, -1, 0};
  EXPECT_TRUE(std::equal(expected, expected + 15, registers));
}

TEST_F(Clean, BranchesTestTheConditionItself) {
  Read(R"(func main b0 b3
if r1 b1 b3 in main

b0 in main:
  p0 = V_CMP_F32 1, 2
  v0 = V_CNDMASK_B32 0, 0xffffffff, p0
  p1 = V_CMP_I32 v0, 0 {condition=2}
  -> b1

b1 in r1:
  IF_TRUE p1
  -> b2, b3

b2 in r1:
  -> b3

b3 in r1:
)");
  FoldIfBranchConditions(&compiler);
  EXPECT_NE(std::string::npos, PrintCFG(cfg).find("IF_TRUE p0"));
}

// ---- Code around an instruction

TEST_F(Clean, Builders) {
  struct {
    const char* code;
    void (*build)(SCInst* last);
    const char* expected;
  } const cases[] = {
      {"s0:12 = S_LOAD_DWORD s[0]:8, 16\n s1 = S_MOV_B32 s0[8:4]",
       [](SCInst* inst) { inst->GetPrevInst()->SplitThreeDwordScalarLoad(); },
       "s2:8 = S_LOAD_DWORD s[0]:8, 16\n  s3 = S_LOAD_DWORD s[0]:8, 24\n  s0:12 = MERGE s2, s3\n  s1 = "
       "S_MOV_B32 s0[8:4]\n"},
      {"s0:12 = S_LOAD_DWORD s[0]:8, s[2]", [](SCInst* inst) { inst->SplitThreeDwordScalarLoad(); },
       "s1:8 = S_LOAD_DWORD s[0]:8, s[2]\n  s3 = S_ADD_U32 s[2], 8\n  s2 = S_LOAD_DWORD s[0]:8, s3\n  s0:12 "
       "= MERGE s1, s2\n"},
  };
  for (auto& c : cases) {
    sctest::Client own;
    Compiler one(own.Info(), 4);
    one.switches.SetSwitch(Switch::SplitScalarLoads);
    std::string error, head = "func main b0 b0\n\nb0 in main:\n  ";
    SCCFG* graph = ReadCFG(&one, head + c.code, &error);
    ASSERT_EQ("", error);
    c.build(graph->GetMainEntryBlock()->GetLastInst());
    EXPECT_EQ(head + c.expected, PrintCFG(graph));
    EXPECT_EQ("", VerifyCFG(graph, CodeForm::Ssa));
  }
}

}  // namespace
