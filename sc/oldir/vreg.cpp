/*
 * Maps IL register types to those of the IR, and finds or creates registers in a table. Creating
 * one can add code: a constant's load, or the arithmetic for a thread or group id, goes into the
 * entry block. Ids build on other ids, which they request from the same table, so one request may
 * create several registers.
 */
#include "sc/oldir/vreg.h"

#include "sc/core/shader_info.h"
#include "sc/il/layout.h"
#include "sc/oldir/ircfg.h"

namespace sc {

// ---- The types

int32_t ILRegTypeTable::FromILType(uint32_t ilType, uint32_t stage) {
  struct Maps {
    int16_t types[128][4] = {};
    constexpr Maps() {
      using namespace regtype;
      constexpr int None = -1;
      for (auto& row : types)
        for (int16_t& type : row) type = None;
// The columns must agree with the numbers that the stage chooses in the return below. Types that
// the list leaves out keep -1.
#define IR_IL_REG_TYPE(il, pixel, vertex, geometry, hull) \
  types[reg::il][0] = pixel, types[reg::il][1] = vertex, types[reg::il][2] = geometry, types[reg::il][3] = hull;
#include "sc/oldir/il_reg_types.def"
#undef IR_IL_REG_TYPE
    }
  };
  static constexpr Maps kMaps;
  if (ilType >= 128) return -1;
  // Stages other than pixel, geometry and hull share the vertex column.
  return kMaps.types[ilType][stage == SCStagePS ? 0 : stage == SCStageGS ? 2 : stage == SCStageHS ? 3 : 1];
}

// ---- Registers

bool VRegInfo::IsTempValue() const {
  switch (kind) {
    case VRegKind::TempValue:
    case VRegKind::ThreadOrBlockInfo:
    case VRegKind::StandardIndex:
    case VRegKind::PrimitiveIndex:
    case VRegKind::GsInstanceId:
    case VRegKind::DomainLocation:
    case VRegKind::OutputCPID: return true;
    default: return false;
  }
}

bool VRegInfo::IsState() const {
  switch (regType) {
    case regtype::SLOT:
    case regtype::KN:
    case regtype::MEM:
    case regtype::SMB:
    case regtype::G:
    case regtype::LDS:
    case regtype::GDS:
    case regtype::UAV:
    case regtype::ENTITY_ID: return true;
    default: return false;
  }
}

// A channel selected as 4 or more sets no bit: selecting 2, 2, 0, 4 adds the mask 5, for x and z.
void VRegInfo::AddUse(uint32_t i, const IRInst* inst) {
  isRead = true;
  for (uint32_t c = 0; c < 4; ++c)
    if (const uint32_t selected = ChannelOf(inst->GetOperand(i)->swizzle, c); selected < 4) readMask |= 1 << selected;
}

void VRegInfo::RemoveDef(IRInst* inst) {
  const int32_t place = defs.IndexOf(inst);
  if (place >= 0) defs.RemoveAt(place);
}

VRegTable::VRegTable(IRCFG* cfg) : cfg_(cfg), all_(cfg->arena), byKey_(cfg->arena, 16), own_(cfg->arena) {}

VRegInfo* VRegTable::Find(uint32_t type, int32_t number, uint32_t index) const {
  if (!IsOwn(type, number)) return byKey_.Lookup({type, number, index});
  // The complement turns the compiler's own numbers into places: -1 becomes 0, -3 becomes 2. The
  // index plays no part for them.
  return uint32_t(~number) < own_.size() ? own_[~number] : nullptr;
}

VRegInfo* VRegTable::FindOrCreate(uint32_t type, int32_t number, uint32_t index) {
  VRegInfo* reg = Find(type, number, index);
  return reg ? reg : Create(type, number, index);
}

// ---- What a register's first use brings with it

namespace {

// The id of a thread in its group or of the group, or of a thread in the grid; flat ones count through x, y and z.
class IdBuilder {
 public:
  IdBuilder(IRCFG* cfg, VRegInfo* result) : cfg_(cfg), result_(result) {}

  void Build() {
    switch (result_->regType) {
      case regtype::I_TID: return Direct(0, IrResultLocalId);
      case regtype::T_BID: return Direct(1, IrResultGroupId);
      case regtype::I_TIDF: return Flat(regtype::I_TID, cfg_->groupSize);
      case regtype::T_BIDF: return Flat(regtype::T_BID, cfg_->gridSize);
      case regtype::A_TID: return Absolute();
      default: return AbsoluteFlat();
    }
  }

 private:
  VRegInfo* Reg(uint32_t type) { return cfg_->vregs->FindOrCreate(type, 0); }
  // Code runs in the order in which it is appended, so whatever an instruction reads must be
  // requested before the instruction is added.
  IRInst* Add(IRInst* inst) {
    cfg_->AppendInst(inst, cfg_->entryBlock);
    return inst;
  }
  IRInst* Add(uint32_t opcode, VRegInfo* dst, uint32_t mask, VRegInfo* a, uint32_t swizzleA, VRegInfo* b = nullptr,
              uint32_t swizzleB = kIdentitySwizzle) {
    return Add(cfg_->NewInst(opcode, dst, mask, a, swizzleA, b, swizzleB));
  }

  void Direct(uint32_t slot, uint32_t mark) {
    // Asked before LoadInput, which fills this slot; the load is marked only when this request
    // made it.
    const bool first = !cfg_->inputLoads[slot];
    VRegInfo* input = cfg_->LoadInput(slot);
    if (first) cfg_->inputLoads[slot]->resultFlags |= mark;
    Add(IrMovFloat, result_, kWriteAll, input, kIdentitySwizzle);
    if (slot) return;
    // These moves must follow the full one, since they replace some of its channels. With a group
    // of 8, 8, 1 only z is set to 0.
    for (uint32_t c = 0; c < 3; ++c) {           // in groups of one thread in a direction, all ids there are 0
      if (cfg_->groupSize[c] != 1) continue;
      IRInst* zero = cfg_->NewInst(IrMovFloat, result_, SingleChannelMask(c));
      zero->SetSrcIntConst(1, 0);
      Add(zero);
    }
  }

  static bool IsKnown(const uint32_t (&size)[3]) { return size[0] && size[1] && size[2]; }

  // The group's size, from row 1 of the driver's constants. w is the product.
  VRegInfo* Size() {
    // A reference into the graph: the load and the products are made once, and later ids reuse the
    // register.
    VRegInfo*& size = cfg_->sizeReg;
    if (size) return size;
    size = cfg_->NewTemp();
    IRInst* load = cfg_->NewInst(IrCbLoad, size, kWriteXYZ, Reg(regtype::cb, HwLimits::GetInternalConstBufferId), kSwizzleX);
    load->SetSrcIntConst(2, 1);
    Add(load);
    // First x · y, then z times that, both in w. For 8, 4, 2 it holds 32, then 64.
    Add(IrMulLowUInt, size, kWriteW, size, kSwizzleX, size, kSwizzleY);
    Add(IrMulLowUInt, size, kWriteW, size, kSwizzleZ, size, kSwizzleW);
    return size;
  }
  VRegInfo* Reg(uint32_t type, int32_t number) { return cfg_->vregs->FindOrCreate(type, number); }

  // x + y · sizeX + z · sizeX · sizeY
  void Flat(uint32_t idType, const uint32_t (&size)[3]) {
    VRegInfo *id = Reg(idType), *t = cfg_->NewTemp();
    // For thread 3, 2, 1 in a group of 8, 4, 2: z gives 1 · 32, y gives 2 · 8, their sum is 48,
    // and adding x makes 51. The result stands in all four channels.
    if (IsKnown(size)) {
      IRInst* z = cfg_->NewInst(IrMulLowUInt, t, kWriteZ, id, kSwizzleZ);
      z->SetSrcIntConst(2, size[0] * size[1]);
      Add(z);
      IRInst* y = cfg_->NewInst(IrMulLowUInt, t, kWriteY, id, kSwizzleY);
      y->SetSrcIntConst(2, size[0]);
      Add(y);
    } else {
      VRegInfo* known = Size();
      Add(IrMulLowUInt, t, kWriteZ, id, kSwizzleZ, known, kSwizzleX);
      Add(IrMulLowUInt, t, kWriteZ, t, kSwizzleZ, known, kSwizzleY);
      Add(IrMulLowUInt, t, kWriteY, id, kSwizzleY, known, kSwizzleX);
    }
    Add(IrAddInt, t, kWriteX, t, kSwizzleY, t, kSwizzleZ);
    Add(IrAddInt, result_, kWriteAll, id, kSwizzleX, t, kSwizzleX);
  }

  void Absolute() {
    VRegInfo *group = Reg(regtype::T_BID), *thread = Reg(regtype::I_TID), *t = cfg_->NewTemp();
    const uint32_t(&size)[3] = cfg_->groupSize;
    if (IsKnown(size)) {
      IRInst* start = cfg_->NewInst(IrMulLowUInt, t, kWriteXYZ, group, kIdentitySwizzle);
      start->SetSrcIntConst(2, size[0], size[1], size[2], 0);
      Add(start);
    } else {
      Add(IrMulLowUInt, t, kWriteXYZ, group, kIdentitySwizzle, Size(), kIdentitySwizzle);
    }
    // The product t has no w, so the sum reads z there again. Each channel is counted by itself:
    // thread 5 of group 2, with 8 threads in that direction, gets 2 · 8 + 5 = 21.
    constexpr uint32_t kXYZZ = 0x02020100;
    Add(IrAddInt, result_, kWriteAll, t, kXYZZ, thread, kXYZZ);
  }

  void AbsoluteFlat() {
    // Requesting both flat ids first puts their code ahead of what reads them. With 64 threads a
    // group, thread 51 of group 3 gets 3 · 64 + 51 = 243.
    VRegInfo *group = Reg(regtype::T_BIDF), *thread = Reg(regtype::I_TIDF), *t = cfg_->NewTemp();
    const uint32_t(&size)[3] = cfg_->groupSize;
    if (IsKnown(size)) {
      IRInst* start = cfg_->NewInst(IrMulLowUInt, t, kWriteX, group, kSwizzleX);
      start->SetSrcIntConst(2, size[0] * size[1] * size[2]);
      Add(start);
    } else {
      Add(IrMulLowUInt, t, kWriteX, group, kSwizzleX, Size(), kSwizzleW);
    }
    Add(IrAddInt, result_, kWriteAll, t, kSwizzleX, thread, kSwizzleX);
  }

  IRCFG* cfg_;
  VRegInfo* result_;
};

}  // namespace

VRegInfo* VRegTable::Create(uint32_t type, int32_t number, uint32_t index) {
  Compiler* compiler = cfg_->compiler;
  if (type >= regtype::REGTYPE_UNSET) compiler->FatalError(SCFatalProgram);
  VRegInfo* reg = new (cfg_->arena) VRegInfo(cfg_->arena, type, number);
  // The register is numbered and entered in the tables before the switch below, because IdBuilder
  // creates further registers there. Were it entered later, they would get the same serial.
  reg->serial = all_.size();
  if (IsOwn(type, number)) own_.At(~number) = reg;
  else byKey_.SetPair({type, number, index}, reg);
  all_.PushBack(reg);
  if (reg->IsTempValue()) reg->tempNum = ++cfg_->tempCount;

  switch (reg->kind) {
    case VRegKind::ThreadOrBlockInfo: IdBuilder(cfg_, reg).Build(); break;
    case VRegKind::FixedValue: {
      const bool isFloat = type == regtype::C, isBool = type == regtype::B;
      const bool isInt = type == regtype::I || type == regtype::KI;
      // The limits are compared unsigned, so a negative number fails as well.
      if (isFloat && uint32_t(number) >= HwLimits::floatConstLimit) compiler->FatalError(8);
      if (isBool && uint32_t(number) >= HwLimits::boolConstLimit) compiler->FatalError(7);
      if (isInt && uint32_t(number) >= HwLimits::intConstLimit) compiler->FatalError(9);
      IRInst* load = cfg_->NewInst(IrLoadConst);
      load->SetDst(reg, kWriteAll);
      cfg_->entryBlock->AddEntryInst(load);
      // Lets GetFirstDef lead from the constant to its load.
      reg->defs.PushBack(load);
      break;
    }
    // Registers of these kinds can't be made by naming them: the request is a fatal error. The
    // remaining kinds start without a definition.
    case VRegKind::ExportValue:
    case VRegKind::Interpolator:
    case VRegKind::StandardIndex:
    case VRegKind::PrimitiveIndex:
    case VRegKind::GsInstanceId:
    case VRegKind::DomainLocation:
    case VRegKind::OutputCPID: compiler->FatalError(SCFatalProgram);
    default: break;
  }
  return reg;
}

}  // namespace sc
