// Instructions and their operands.
#include "sc/core/cfg.h"
#include "sc/core/inst_visitor.h"
#include "sc/core/object_descriptor.h"
#include "sc/test_client.h"

using namespace sc;
using sctest::Client;

namespace {

// Builds single instructions through a Compiler, with no graph around them, and checks how
// operands, modifiers and definitions behave when they are set, shared, moved or copied. Make asks
// for an instruction by opcode, and Define puts a new register into an UNDEFINED one, so that
// others have a definition to read. Tests then hand what GetDst returns to a reader's SetSrc and
// look at the link from both ends. The client must stay declared before the compiler, which is
// constructed from its Info().
struct Insts : testing::Test {
  Client client;
  Compiler compiler{client.Info(), 4};
  SCInst* Make(uint32_t opcode) { return SCInst::Create(&compiler, opcode); }
  SCInst* Define(uint32_t k) {
    SCInst* inst = Make(op::UNDEFINED);
    inst->SetDstReg(0, k, compiler.NewRegister(k));
    return inst;
  }
};

// Tells in which visit an instruction of a class arrives.
struct ClassOf : SCInstVisitor {
  // Stays empty if none of the visits overridden below is reached.
  const char* name = "";
// One overload for each class in inst_kinds.def. The parameter type of the visit picks it, so the
// name tells which visit ran, not which class the instruction itself has.
#define SC_INST_KIND(number, class_, ...) \
  void Take(SCInst##class_*) { name = #class_; }
#include "sc/core/inst_kinds.def"
#undef SC_INST_KIND
  void VisitUbufLoad(SCInstUbufLoad* inst) override { Take(inst); }
  void VisitVectorOp2(SCInstVectorOp2* inst) override { Take(inst); }
  void VisitScalarOpp(SCInstScalarOpp* inst) override { Take(inst); }
};

TEST_F(Insts, EveryOpcodeMakesItsClass) {
  for (uint32_t opcode = 0; opcode < kOpcodeCount; ++opcode) {
    // Must be read before Make, as the new instruction is expected to carry the value that the
    // counter had until then.
    uint32_t id = compiler.nextInstId;
    SCInst* inst = Make(opcode);
    if (SCOpcodeTable::Get(opcode).kind == SCInstKind::None) {
      EXPECT_EQ(nullptr, inst);
      continue;
    }
    ASSERT_NE(nullptr, inst) << opcode;
    EXPECT_EQ(opcode, inst->opcode);
    EXPECT_EQ(id, inst->id);
    // Stays false for a kind that inst_kinds.def doesn't list, so such an opcode fails below.
    bool isClass = false;
    switch (SCOpcodeTable::Get(opcode).kind) {
#define SC_INST_KIND(number, name, ...) \
  case SCInstKind::name: isClass = inst->Is<SCInst##name>(); break;
#include "sc/core/inst_kinds.def"
#undef SC_INST_KIND
      default: break;
    }
    EXPECT_TRUE(isClass) << opcode;
    EXPECT_EQ(-1, inst->GetTiedSrcIndex());
    EXPECT_TRUE(inst->IsLive());
    // The count itself isn't compared here; the call only has to get through for every opcode that
    // makes an instruction.
    inst->GetNumSrcOperands();
  }
  EXPECT_EQ(nullptr, Make(op::V_ADD_U32)->As<SCInstMemBuf>());
  EXPECT_NE(nullptr, Make(op::BUFFER_LOAD_DWORD)->As<SCInstMemBuf>());
}

TEST_F(Insts, VisitsFallToTheGroup) {
  const struct { uint32_t opcode; const char* visit;
  } cases[] = {{op::V_READLANE_B32, "VectorOp2"},
               {op::S_CBRANCH_SCC0, "ScalarOpp"},
               {op::BUFFER_LOAD_DWORD, "UbufLoad"},
               {op::V_MOV_B16, ""}};
  for (const auto& c : cases) {
    ClassOf visitor;
    Make(c.opcode)->Accept(&visitor);
    EXPECT_STREQ(c.visit, visitor.name) << c.opcode;
  }
}

TEST_F(Insts, RegistersAreSharedAndConstantsCopied) {
  SCInst* def = Define(kind::VectorTemp);
  SCInst* user = Make(op::V_ADD_U32);
  user->SetSrc(0, def->GetDst());
  user->SetSrcImm(1, 5);
  // The same pointer, not an equal operand: a reader holds the very operand of the definition.
  // That is why register 7 shows up in the reader further down without another SetSrc.
  EXPECT_EQ(def->GetDst(), user->GetSrc(0));
  SCInst* other = Make(op::V_ADD_U32);
  other->SetSrc(1, user->GetSrc(1));
  // A constant gets an operand of its own for each reader, so changing one can't reach the other.
  EXPECT_NE(user->GetSrc(1), other->GetSrc(1));
  EXPECT_EQ(5u, other->GetSrc(1)->immLow);

  // A new register for the definition reaches its readers; an operand taken over leaves its old definition.
  def->SetDstReg(0, kind::Vgpr, 7);
  EXPECT_EQ(7, user->GetSrc(0)->reg);
  SCInst* now = Make(op::V_MOV_B32);
  now->SetDst(0, def->GetDst());
  // SetDst moves the operand: its def now names the new instruction, and the old one is left with
  // an empty slot.
  EXPECT_EQ(now, user->GetSrc(0)->def);
  EXPECT_EQ(nullptr, def->GetDst());

  // Setting destination 2 while only 0 exists raises the count to 3 and leaves a null at 1, so
  // loops over destinations have to expect null.
  now->SetDstReg(2, kind::Vcc, 0);
  EXPECT_EQ(3u, now->GetNumDsts());
  EXPECT_EQ(nullptr, now->GetDst(1));
  EXPECT_TRUE(now->WritesVcc());
}

TEST_F(Insts, NarrowedImmediates) {
  const uint64_t value = 0x8765'4321'0FED'CBA9;
  // The subloc counts bytes from the lowest, and read is how many are taken. Bytes 6 and 7 of the
  // value are 0x8765: extend 2 repeats the sign and gives 0xFFFF8765, extend 1 fills with zeros
  // and gives 0x00008765.
  const struct { uint32_t size, subloc, read, extend, result; } cases[] = {
      {8, 4, 2, 2, 0x00004321}, {8, 6, 2, 2, 0xFFFF8765}, {8, 6, 2, 1, 0x00008765}, {8, 0, 4, 0, 0x0FEDCBA9},
      {8, 4, 4, 2, 0x87654321}, {4, 0, 1, 2, 0xFFFFFFA9}, {4, 1, 1, 1, 0x000000CB}, {4, 2, 2, 0, 0x00000FED},
  };
  for (const auto& c : cases) {
    SCInst* from = Make(op::MERGE);
    from->SetSrcImmSized(0, c.size == 8 ? value : uint32_t(value), c.size);
    SCInst* inst = Make(op::V_ADD_U32);
    inst->SetSrcSubloc(0, from->GetSrc(0), c.subloc, c.read, c.extend);
    EXPECT_EQ(c.result, inst->GetSrc(0)->immLow)
        << c.size << " " << c.subloc << " " << c.read << " " << c.extend;
    // However few bytes were read, the constant that results is a full 4 bytes.
    EXPECT_EQ(4, inst->src(0).size);
  }
}

TEST_F(Insts, ModifiersFollowTheirSources) {
  SCInst* inst = Make(op::V_MAD_F32);
  for (uint32_t i = 0; i < 3; ++i) inst->SetSrc(i, Define(kind::VectorTemp)->GetDst());
  inst->SetSrcNeg(1, true);
  inst->SetSrcNeg(2, true);
  inst->SetSrcExtend(2, 2);
  // Source 2 moves down to 1 and takes its negation and extension along; the slot it leaves must
  // not stay negated.
  inst->RemoveSrc(1);
  EXPECT_TRUE(!inst->GetSrcNeg(0) && inst->GetSrcNeg(1) && !inst->GetSrcNeg(2));
  EXPECT_EQ(2u, inst->GetSrcExtend(1));
  // An index this far out is ignored when set and reads back as false.
  inst->SetSrcNeg(8, true);
  EXPECT_FALSE(inst->GetSrcNeg(8));

  SCInst* copy = Make(op::V_ADD_F32);
  copy->CopySrcFrom(0, 1, inst);
  EXPECT_TRUE(copy->GetSrcNeg(0));
  EXPECT_EQ(2u, copy->GetSrcExtend(0));
}

TEST_F(Insts, Clones) {
  SCInst* load = Make(op::BUFFER_LOAD_DWORD);
  load->As<SCInstUbufLoad>()->immOffset = 16;
  load->As<SCInstUbufLoad>()->lds = 1;
  load->SetDstReg(0, kind::VectorTemp, compiler.NewRegister(kind::VectorTemp));
  load->SetDstReg(1, kind::Vcc, 3);
  for (uint32_t i = 0; i < 4; ++i) load->SetSrc(i, Define(kind::ScalarTemp)->GetDst());
  load->SetSrcSize(3, 2);

  // A plain clone keeps the fields of its class, such as the offset, but has neither destinations
  // nor sources.
  SCInst* bare = load->Clone(compiler.compileArena());
  EXPECT_EQ(0u, bare->GetNumDsts() + bare->GetSrcCount());
  EXPECT_EQ(16u, bare->As<SCInstUbufLoad>()->immOffset);
  EXPECT_EQ(1, bare->As<SCInstUbufLoad>()->lds);
  SCInst* copy = load->CloneWithNewRegisters(compiler.compileArena());
  // Only the temporary gets a new number. The VCC destination keeps its 3, and sources are still
  // the same shared operands, with their sizes.
  EXPECT_NE(load->GetDst(0)->reg, copy->GetDst(0)->reg);
  EXPECT_EQ(3, copy->GetDst(1)->reg);
  EXPECT_EQ(load->GetSrc(3), copy->GetSrc(3));
  EXPECT_EQ(2, copy->src(3).size);
}

TEST_F(Insts, DestinationsMoveToAnotherInstruction) {
  SCInst *single = Define(kind::VectorTemp), *pair = Make(op::V_ADD_CO_U32), *heir = Make(op::V_MOV_B32);
  pair->SetDstReg(0, kind::VectorTemp, 7);
  pair->SetDstReg(1, kind::MaskTemp, 7);
  SCInst* reader = Make(op::V_MOV_B32);
  reader->SetSrc(0, pair->GetDst(1));
  EXPECT_EQ(1u, reader->GetSrcDefDstIndex(0));

  heir->SetDst(0, single->GetDst());
  // Losing its only destination brings the count to 0, while the pair below keeps a count of 2
  // with a null in the place of the one taken.
  EXPECT_EQ(0u, single->GetNumDsts());
  heir->SetDst(0, pair->GetDst(1));
  EXPECT_EQ(2u, pair->GetNumDsts());
  EXPECT_EQ(nullptr, pair->GetDst(1));
  EXPECT_EQ(heir, reader->GetSrcDefInst(0));
  // The index follows the operand: it was 1 in the pair and is 0 in the heir.
  EXPECT_EQ(0u, reader->GetSrcDefDstIndex(0));
  reader->SetSrcImm(0, 1);
  // A constant has no definition and gives 0 as well, so 0 alone doesn't prove that there is one.
  EXPECT_EQ(0u, reader->GetSrcDefDstIndex(0));
}

TEST_F(Insts, SourceSizes) {
  const struct { uint32_t opcode, source, bytes; } cases[] = {
      {op::V_ADD_U32, 1, 4}, {op::V_ASHR_I32, 1, 1},     {op::V_CNDMASK_B32, 2, 8}, {op::V_FMA_F64, 2, 8},
      {op::MERGE, 0, 0},     {op::BUFFER_LOAD_DWORD, 2, 0}, {op::V_ADD_F32, 8, 4},     {op::S_NOT_B64, 0, 8}};
  for (const auto& c : cases) EXPECT_EQ(c.bytes, Make(c.opcode)->GetSrcSizeLimit(c.source)) << c.opcode;
  SCInst* load = Make(op::BUFFER_LOAD_DWORD);
  EXPECT_EQ(4u, load->GetSrcSizeLimit(0));
  // The limit depends on fields of the instruction, not just on its opcode: with idxen the same
  // source may have 8 bytes instead of 4.
  load->As<SCInstMemBuf>()->idxen = 1;
  EXPECT_EQ(8u, load->GetSrcSizeLimit(0));
  EXPECT_EQ(5u, Make(op::V_DPP_OP1_B32)->GetNumSrcOperands());
}

TEST_F(Insts, DenormModes) {
  EXPECT_TRUE(DenormModeAllows(1, 5) && DenormModeAllows(4, 9) && !DenormModeAllows(4, 8) &&
              !DenormModeAllows(0, 5));
}

}  // namespace
