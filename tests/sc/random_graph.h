// Random machine-level programs for 64 lanes, grown with the graph's own editing operations. Lanes part in ifs and
// loops, and leave these at different times. Where none does, scalar values change, too; lane masks change anywhere.
// Both meet in phis, as do constants, halves of 64-bit scalars, and vector values of up to 16 dwords, which are also
// read in parts. Some instructions read other lanes.
//
// Each lane has its own kLaneBytes of memory behind s[8]:16, and leaves there what its variables hold in the end.
#pragma once

#include <memory>
#include <random>

#include "sc/any_operation.h"
#include "sc/core/build.h"
#include "sc/core/ssa.h"
#include "sc/judge.h"
#include "sc/opt/values/passes.h"

namespace sctest {

class RandomGraph {
 public:
  struct Options {
    uint32_t constructs = 6;  // ifs and loops
    bool readsOtherLanes = true;
    uint32_t rows = 0;  // wide scalars that the program loads when it begins, and reads anywhere
    bool anyOperations = false;  // of all that the chip has, and accesses of all sizes
  };
  RandomGraph(sc::Compiler* compiler, uint32_t seed, Options options)
      : random_(seed), c_(compiler), options_(options), constructs_(options.constructs) {
    using namespace sc;
    StartGraph();
    SCBlock *entry = cfg_->GetMainEntryBlock(), *body = entry->succs[0], *exit = body->succs[0];
    SCOperand* lane = Place(entry, op::INPUT_REGISTER, Register{kind::Vgpr, 4, 0});
    memory_ = Place(entry, op::INPUT_REGISTER, Register{kind::Sgpr, 16, 8});
    Place(entry, op::INPUT_VALUE, State());
    address_ = Place(entry, op::V_MUL_LO_U32, VectorTemp(), lane, kLaneBytes);
    for (uint32_t i = 0; i < kWideVectors; ++i) wide_[i] = 1u << (1 + Below(4));
    for (uint32_t i = 0; i < kVectors + kInputs; ++i) Place(entry, op::V_XOR_B32, Vector(i), Below(8), lane);
    for (uint32_t i = 0; i < kScalars; ++i)  // numbers that no step knows
      Place(entry, op::S_AND_B32, Scalar(i), Place(entry, op::S_BUFFER_LOAD_DWORD, ScalarTemp(), memory_, 4 * i, 0), 7);
    for (uint32_t i = 0; i < kPairs; ++i) SetPair(entry, i, LoadPair(entry));
    for (uint32_t i = 0; i < kMasks; ++i) Compare(entry, Mask(i));
    for (uint32_t i = 0; i < kWideVectors; ++i) Merge(entry, i, false);
    for (uint32_t i = 0; i < options_.rows; ++i) LoadRow(entry, i);
    if (options_.anyOperations) {
      SetUpLocalMemory(entry, lane);
      const AnyOperation::Sources sources = {[this] { return Below(4) ? Part(AnyVector(), 0, 4) : AnyDword(); },
                                             [this] { return Part(Read(Scalar(Below(kScalars))), 0, 4); },
                                             [this] { return Read(Mask(Below(kMasks))); }};
      any_ = std::make_unique<AnyOperation>(c_, random_, sources);
    }
    Fill(body, {nullptr, true});
    for (Operand row : rows_)  // they are needed until the end
      Place(exit, op::V_XOR_B32, Vector(0), Read(Vector(0)), PartOf(exit, row));
    uint32_t place = 0;
    auto store = [&](const auto& value) { Store(exit, 4 * place++, value); };
    for (uint32_t i = 0; i < kVectors; ++i) store(Read(Vector(i)));
    for (uint32_t i = 0; i < kScalars; ++i) store(Place(exit, op::V_MOV_B32, VectorTemp(), Read(Scalar(i))));
    for (uint32_t i = 0; i < kMasks; ++i) store(Place(exit, op::V_CNDMASK_B32, VectorTemp(), 0, 1, Read(Mask(i))));
    for (uint32_t i = 0; i < kWideVectors; ++i)
      for (uint32_t d = 0; d < wide_[i]; ++d) store(Place(exit, op::V_MOV_B32, VectorTemp(), Dword(i, d)));
    MakeSsa();
  }

  static constexpr uint32_t kLaneBytes = kJudgedBytes / 64;
  std::vector<sc::SCBlock*> neverRun;  // they and what they dominate

 private:
  // Variables are numbered from 0 in their kind; behind the vectors that change come some that don't. Values that are
  // written once have higher numbers.
  static constexpr int32_t kVectors = 4, kInputs = 2, kScalars = 2, kPairs = 2, kMasks = 2, kWideVectors = 2,
                           kMostVariables = 500;
  static constexpr uint32_t kSlots = kLaneBytes * 3 / 4;  // of a lane's memory: what the program stores and loads there
  using Operand = sc::SCOperand*;

  struct Where {
    sc::WhileLoop* loop;  // that may be left there
    bool uniform;         // all lanes that the program has come there together, or none
    sc::Register number = {sc::kind::VectorTemp, 4, 0};  // that each round of the loop changes
  };

  uint32_t Below(uint32_t n) { return random_() % n; }

  // ---- Variables

  sc::Register Vector(int32_t i) const { return {sc::kind::VectorTemp, 4, i}; }
  sc::Register Wide(int32_t i) const { return {sc::kind::VectorTemp, int32_t(4 * wide_[i]), kMostVariables - 1 - i}; }
  sc::Register Scalar(int32_t i) const { return {sc::kind::ScalarTemp, 4, i}; }
  sc::Register Mask(int32_t i) const { return {sc::kind::MaskTemp, 8, i}; }
  sc::Register State() const { return {sc::kind::BufferState, 4, 0}; }
  sc::Register LocalState() const { return {sc::kind::LdsState, 4, 0}; }

  Operand Read(const sc::Register& variable) {
    Operand operand = new (c_->compileArena()) sc::SCOperand();
    operand->kind = variable.kind, operand->reg = variable.number, operand->size = variable.size;
    return operand;
  }
  Operand AnyVector() { return Read(Vector(Below(kVectors))); }
  sc::Part Dword(int32_t wide, uint32_t d) { return {Read(Wide(wide)), 4 * d, 4}; }
  sc::Part AnyDword() {
    const uint32_t i = Below(kWideVectors);
    return Dword(i, Below(wide_[i]));
  }

  // ---- Rows lie where no lane stores anything

  void LoadRow(sc::SCBlock* block, uint32_t i) {
    using namespace sc;
    const uint32_t place = kLaneBytes * (i % 64) + kSlots + 16;
    const Register row = ScalarTemp(4 << Below(2));
    if (Below(4)) rows_.push_back(Place(block, op::S_BUFFER_LOAD_DWORD, row, memory_, place, 0));
    else
      rows_.push_back(
          Place(block, op::S_BUFFER_LOAD_DWORD, row, memory_, Place(block, op::S_MOV_B32, ScalarTemp(), place), 0));
  }
  Operand PartOf(sc::SCBlock* block, Operand row) {
    const uint32_t dwords = 1 << Below(3), first = dwords * Below(row->size / 4 / dwords);
    Operand part = Place(block, sc::op::MERGE, sc::ScalarTemp(dwords), sc::Part(row, 4 * first, 4 * dwords));
    return Place(block, sc::op::V_MOV_B32, sc::VectorTemp(), sc::Part(part, 4 * Below(dwords), 4));
  }

  // ---- Scalars of 64 bits, each in two variables: that is how loops carry them

  sc::Register Half(int32_t pair, uint32_t half) const { return Scalar(kScalars + 2 * pair + half); }
  void SetPair(sc::SCBlock* block, int32_t i, const sc::Part& low, const sc::Part& high) {
    Place(block, sc::op::MERGE, Half(i, 0), low);
    Place(block, sc::op::MERGE, Half(i, 1), high);
  }
  void SetPair(sc::SCBlock* block, int32_t i, Operand value) {
    SetPair(block, i, sc::Part(value, 0, 4), sc::Part(value, 4, 4));
  }
  Operand LoadPair(sc::SCBlock* block) {
    if (options_.anyOperations)  // lanes store anywhere
      return Place(block, sc::op::MERGE, sc::ScalarTemp(2), Read(Scalar(0)), Read(Scalar(1)));
    return Place(block, sc::op::S_BUFFER_LOAD_DWORD, sc::ScalarTemp(2), memory_, kSlots + 16 + 8 * Below(4), 0);
  }
  Operand AnyPair(sc::SCBlock* block) {
    const int32_t i = Below(kPairs);
    return Place(block, sc::op::MERGE, sc::ScalarTemp(2), Read(Half(i, 0)), Read(Half(i, 1)));
  }
  void ChangePair(sc::SCBlock* block) {
    using namespace sc;
    const int32_t i = Below(kPairs);
    if (!Below(3)) {
      Place(block, op::S_MOV_B32, Half(i, 0), Below(100));
      Place(block, op::S_MOV_B32, Half(i, 1), -Below(2));
      return;
    }
    Operand old = Place(block, op::MERGE, ScalarTemp(2), Read(Half(i, 0)), Read(Half(i, 1)));
    for (uint32_t sums = Below(3); sums-- > 0;) {
      Operand sum = Place(block, op::S_ADD_U64, ScalarTemp(2), Below(2) ? AnyPair(block) : LoadPair(block), old);
      Place(block, op::V_XOR_B32, Vector(Below(kVectors)), Part(sum, 4 * Below(2), 4), AnyVector());
    }
    const uint64_t step = uint64_t(Below(9)) << 4 * Below(9);
    if (Below(2)) SetPair(block, i, Place(block, op::S_ADD_U64, ScalarTemp(2), old, step));
    else SetPair(block, i, Place(block, op::S_ADD_U64, ScalarTemp(2), old, AnyPair(block)));
  }

  // ---- Instructions

  template <class... Parts>
  Operand Place(sc::SCBlock* block, uint32_t opcode, const Parts&... parts) {
    sc::SCInst* inst = sc::Build(c_, opcode, parts...);
    block->InsertBeforeBranch(inst);
    return inst->GetDst();
  }
  Operand TurnSign(sc::SCBlock* block, Operand value) {  // as if it were a float
    sc::SCInst* move = sc::Build(c_, sc::op::V_MOV_B32, sc::VectorTemp(), value);
    move->SetSrcNeg(0, true);
    block->InsertBeforeBranch(move);
    return move->GetDst();
  }
  Operand Compare(sc::SCBlock* block, const sc::Register& mask) {
    return Place(block, sc::op::V_CMP_U32, mask, Below(12), AnyVector(), AnyCondition());
  }
  sc::SCCondition AnyCondition() { return sc::SCCondition(1 + Below(6)); }
  void Store(sc::SCBlock* block, uint32_t offset, Operand value) {
    Place(block, sc::op::BUFFER_STORE_DWORD, State(), address_, 0, value, memory_, Read(State()),
          sc::Set(&sc::SCInstMemBuf::immOffset, offset));
  }
  // A wide variable from parts of others and, when it has a value, of itself.
  void Merge(sc::SCBlock* block, int32_t i, bool defined) {
    sc::SCInst* merge = sc::Build(c_, sc::op::MERGE, Wide(i));
    for (uint32_t d = 0; d < wide_[i]; ++d) {
      if (Below(4) == 0) sc::build::Add(merge, Below(100));
      else if (defined && Below(2)) sc::build::Add(merge, AnyDword());
      else sc::build::Add(merge, AnyVector());
    }
    block->InsertBeforeBranch(merge);
  }

  void Change(sc::SCBlock* block, Where where) {
    using namespace sc;
    const Register to = Vector(Below(kVectors));
    if (const uint32_t choice = any_ ? Below(10) : 9; choice < 8) {
      if (choice == 0) AnyStore(block);
      else if (choice == 1) Place(block, op::V_XOR_B32, to, AnyLoad(block), AnyVector());
      else if (choice == 2 && where.uniform)
        Place(block, op::S_XOR_B32, Scalar(Below(kScalars)), any_->AddScalar(block), Read(Scalar(Below(kScalars))));
      else Place(block, op::V_XOR_B32, to, any_->AddVector(block), AnyVector());
      return;
    }
    if (!rows_.empty() && Below(2))
      Place(block, op::V_XOR_B32, to, PartOf(block, rows_[Below(rows_.size())]), AnyVector());
    switch (Below(options_.readsOtherLanes ? 22 : 17)) {
      case 0: Merge(block, Below(kWideVectors), true); break;
      case 1: Place(block, op::V_XOR_B32, to, AnyDword(), AnyVector()); break;
      case 2: Place(block, op::V_XOR_B32, to, Read(Scalar(Below(kScalars))), AnyVector()); break;
      case 3:
        if (where.uniform)
          Place(block, op::S_ADD_U32, Scalar(Below(kScalars)), Read(Scalar(Below(kScalars))), Below(9));
        break;
      case 4: Compare(block, Mask(Below(kMasks))); break;
      case 5:
        Place(block, Below(2) ? op::LANEMASK_AND : op::LANEMASK_XOR, Mask(Below(kMasks)), Read(Mask(Below(kMasks))),
              Compare(block, MaskTemp()));
        break;
      case 6: {  // some masks at once, which can't all be in VCC
        Operand masks[] = {Compare(block, MaskTemp()), Compare(block, MaskTemp()), Read(Mask(Below(kMasks)))};
        for (Operand mask : masks)
          Place(block, op::V_CNDMASK_B32, Vector(Below(kVectors)), AnyVector(), AnyVector(), mask);
        break;
      }
      case 7: {  // half a register
        SCInst* sum = Build(c_, op::V_ADD_U32, to, AnyVector(), AnyVector());
        sum->SetSrcSubloc(Below(2), AnyVector(), 2 * Below(2), 2, 1 + Below(2));
        block->InsertBeforeBranch(sum);
        break;
      }
      case 8: Store(block, kSlots + 4 * Below(4), AnyVector()); break;
      case 9:
        Place(block, op::BUFFER_LOAD_DWORD, to, address_, 0, memory_, Read(State()),
              Set(&SCInstMemBuf::immOffset, kSlots + 4 * Below(4)));
        break;
      case 13:
        if (Below(2)) Place(block, op::V_MOV_B32, to, Below(9));
        else Place(block, op::V_MOV_B32, to, TurnSign(block, AnyVector()));
        break;
      case 14: {  // what a loop counts, as places in memory are computed
        Operand number = Below(3) ? Read(where.number) : AnyVector();
        const uint32_t opcode = Below(3) ? op::V_MUL_LO_I32 : op::V_AND_B32;
        if (Below(2)) Place(block, opcode, to, number, Read(Vector(kVectors + Below(kInputs))));
        else Place(block, opcode, to, number, Below(16));
        break;
      }
      case 15:
      case 16:
        if (where.uniform) ChangePair(block);
        break;
      case 17:
      case 18: {
        Operand first = Place(block, op::V_READFIRSTLANE_B32, ScalarTemp(), AnyVector());
        Place(block, op::V_XOR_B32, to, first, AnyVector());
        break;
      }
      case 19:
      case 20: {  // how many lanes below agree
        Operand agree = Compare(block, MaskTemp());
        Operand low = Place(block, op::V_MBCNT_LO_B32, VectorTemp(), Part(agree, 0, 4), 0);
        Place(block, op::V_MBCNT_HI_B32, to, Part(agree, 4, 4), low);
        break;
      }
      case 21:
        if (where.uniform) Place(block, op::V_WAVE_REDUCE_U32, to, AnyVector());
        break;
      default: Place(block, Below(2) ? op::V_ADD_U32 : op::V_XOR_B32, to, 1 + Below(9), AnyVector());
    }
  }

  // ---- Accesses of all sizes to what is the lane's own, in the buffer and in local memory

  struct Access {
    uint16_t load, store;
    uint32_t bytes;
  };
  const Access& AnyAccess() {
    using namespace sc::op;
    static constexpr Access kBuffer[] = {
        {BUFFER_LOAD_UBYTE, BUFFER_STORE_BYTE, 1},      {BUFFER_LOAD_SBYTE, BUFFER_STORE_BYTE, 1},
        {BUFFER_LOAD_USHORT, BUFFER_STORE_SHORT, 2},    {BUFFER_LOAD_SSHORT, BUFFER_STORE_SHORT, 2},
        {BUFFER_LOAD_DWORD, BUFFER_STORE_DWORD, 4},     {BUFFER_LOAD_DWORDX2, BUFFER_STORE_DWORDX2, 8},
        {BUFFER_LOAD_DWORDX4, BUFFER_STORE_DWORDX4, 16}};
    static constexpr Access kLocal[] = {{DS_READ_U8, DS_WRITE_B8, 1},   {DS_READ_I8, DS_WRITE_B8, 1},
                                        {DS_READ_U16, DS_WRITE_B16, 2}, {DS_READ_I16, DS_WRITE_B16, 2},
                                        {DS_READ_B32, DS_WRITE_B32, 4}, {DS_READ_B64, DS_WRITE_B64, 8}};
    static constexpr Access kGlobal[] = {
        {GLOBAL_LOAD_UBYTE, GLOBAL_STORE_BYTE, 1},   {GLOBAL_LOAD_SBYTE, GLOBAL_STORE_BYTE, 1},
        {GLOBAL_LOAD_USHORT, GLOBAL_STORE_SHORT, 2}, {GLOBAL_LOAD_SSHORT, GLOBAL_STORE_SHORT, 2},
        {GLOBAL_LOAD_DWORD, GLOBAL_STORE_DWORD, 4},  {GLOBAL_LOAD_DWORDX2, GLOBAL_STORE_DWORDX2, 8}};
    const bool hasGlobal = c_->targetInfo->IsOpcodeAvailable(GLOBAL_LOAD_DWORD);
    switch (Below(hasGlobal ? 4 : 3)) {
      case 0: return kLocal[Below(std::size(kLocal))];
      case 3: return kGlobal[Below(std::size(kGlobal))];
      default: return kBuffer[Below(std::size(kBuffer))];
    }
  }
  // The sources in front of the data, and the place.
  void AddAddress(sc::SCBlock* block, sc::SCInst* inst, uint32_t bytes) {
    using namespace sc;
    const uint32_t space = kLaneBytes - kSlots, last = (space - bytes) / bytes;
    const bool isLocal = inst->IsDataShare(), isGlobal = inst->IsFlatBase();
    Operand address = isLocal ? localAddress_ : address_;
    uint32_t offset = bytes * Below(last + 1);
    if (!Below(3)) {  // somewhere in an aligned half
      const uint32_t half = space / 2 / bytes - 1;
      offset = Below(2) ? space / 2 : 0;
      Operand index = Place(block, op::V_AND_B32, VectorTemp(), AnyVector(), half);
      if (Below(2)) address = Place(block, op::V_MAD_U32_U24, VectorTemp(), index, bytes, address);
      else
        address = Place(block, op::V_ADD_U32, VectorTemp(),
                        Place(block, op::V_LSHL_B32, VectorTemp(), index, __builtin_ctz(bytes)), address);
    }
    if (!isLocal) offset += kSlots;
    if (isGlobal) {
      address = Place(block, op::V_ADD_U32, VectorTemp(), address, kJudgedAddress + offset);
      address = Place(block, op::MERGE, VectorTemp(2), address, 0);
    } else if (Below(3)) {  // added here, or a part of it
      const uint32_t now = Below(2) ? offset : offset & ~15u;
      address = Place(block, op::V_ADD_U32, VectorTemp(), address, now);
      offset -= now;
    }
    inst->SetSrc(0, address);
    if (isLocal) inst->As<SCInstDataShare>()->offset0 = offset;
    else inst->SetSrcImm(1, 0);
    if (!isLocal && !isGlobal) inst->As<SCInstMemBuf>()->immOffset = offset;
  }
  Operand AnyLoad(sc::SCBlock* block) {
    using namespace sc;
    const Access& access = AnyAccess();
    SCInst* load = SCInst::Create(c_, access.load);
    load->SetDstReg(0, kind::VectorTemp, c_->NewRegister(kind::VectorTemp));
    AddAddress(block, load, access.bytes);
    AddStates(load);
    block->InsertBeforeBranch(load);
    Operand all = load->GetDst();
    return all->size == 4 ? all
                          : Place(block, op::V_XOR_B32, VectorTemp(), Part(all, 0, 4), Part(all, all->size - 4, 4));
  }
  void AnyStore(sc::SCBlock* block) {
    using namespace sc;
    const Access& access = AnyAccess();
    SCInst* store = SCInst::Create(c_, access.store);
    Operand data = AnyVector();
    if (access.bytes > 4) {
      SCInst* merge = Build(c_, op::MERGE, VectorTemp(access.bytes / 4));
      for (uint32_t d = 0; d < access.bytes / 4; ++d) {
        if (Below(3)) build::Add(merge, AnyVector());
        else build::Add(merge, Below(9));
      }
      block->InsertBeforeBranch(merge);
      data = merge->GetDst();
    }
    const Register state = store->IsDataShare() ? LocalState() : State();
    store->SetDstRegSized(0, state.kind, state.number, state.size);
    AddAddress(block, store, access.bytes);
    const uint32_t size = std::min<uint32_t>(access.bytes, data->size);
    store->SetSrcFull(store->IsDataShare() ? 1 : 2, data, size < 4 ? size * Below(4 / size) : 0, size);
    AddStates(store);
    block->InsertBeforeBranch(store);
  }
  void AddStates(sc::SCInst* inst) {
    using namespace sc;
    if (inst->IsBuffer()) build::Add(inst, memory_);
    build::Add(inst, Read(inst->IsDataShare() ? LocalState() : State()));
    if (inst->IsDataShare() && localLimit_) build::Add(inst, localLimit_);
  }
  void SetUpLocalMemory(sc::SCBlock* entry, Operand lane) {
    using namespace sc;
    constexpr uint32_t kBytes = kLaneBytes - kSlots;
    c_->shaderInfo->ldsByteSize = 64 * kBytes;
    Place(entry, op::INPUT_VALUE, LocalState());
    localAddress_ = Place(entry, op::V_MUL_LO_U32, VectorTemp(), lane, kBytes);
    if (c_->targetInfo->NeedsLdsLimitInit())
      localLimit_ = Place(entry, op::S_MOV_B32, Register{kind::M0Temp}, c_->targetInfo->GetLdsBytesPerCU());
    for (uint32_t place = 0; place < kBytes; place += 4) {
      SCInst* store = Build(c_, op::DS_WRITE_B32, LocalState(), localAddress_, lane);
      store->As<SCInstDataShare>()->offset0 = place;
      AddStates(store);
      entry->InsertBeforeBranch(store);
    }
  }

  // ---- Ifs and loops

  struct Test {
    sc::Register value;  // a scalar, a lane's own, or a mask
    uint32_t number;
    sc::SCCondition condition;
    uint32_t opcode;
    bool NeverHolds() const {  // nothing is less than 0
      return value.kind != sc::kind::MaskTemp && condition == sc::CondLess && !number && opcode == sc::op::IF_TRUE;
    }
  };
  Test AnyTest(bool uniform) {
    const bool scalar = uniform || Below(5) == 0;
    const sc::Register value = scalar ? Scalar(Below(kScalars)) : Vector(Below(kVectors + kInputs));
    if (Below(12) == 0) return {value, 0, sc::CondLess, sc::op::IF_TRUE};
    return {scalar || Below(5) ? value : Mask(Below(kMasks)), Below(12), AnyCondition(),
            Below(2) ? sc::op::IF_TRUE : sc::op::IF_FALSE};
  }
  void Branch(sc::SCBlock* header, const Test& test) {
    using namespace sc;
    Operand value = Read(test.value);
    if (test.value.kind == kind::ScalarTemp) {
      const uint32_t compare = test.condition == CondEqual && Below(2) ? op::SIF_CMP_I32 : op::SIF_CMP_U32;
      header->Append(Build(c_, compare, value, test.number, test.condition));
      return;
    }
    if (test.value.kind == kind::VectorTemp)
      value = Place(header, op::V_CMP_U32, MaskTemp(), value, test.number, test.condition);
    header->Append(Build(c_, test.opcode, value));
  }

  void Fill(sc::SCBlock* block, Where where) {
    using namespace sc;
    for (uint32_t i = 1 + Below(3); i-- > 0;) {
      for (uint32_t changes = 1 + Below(4); changes-- > 0;) Change(block, where);
      if (!constructs_) continue;
      --constructs_;
      const uint32_t what = Below(9);
      if (where.loop && what < 3) block = Leave(block, where);
      else if (what < 5) block = Loop(block, where.uniform);
      else block = If(block, where);
    }
    Change(block, where);
  }

  // Leaves the loop, or this round of it.
  sc::SCBlock* Leave(sc::SCBlock* block, Where where) {
    using namespace sc;
    IfWithBreak* leave = cfg_->CreateIfWithBreak(where.loop, block);
    const SCBlock* behind = leave->exit->succs[0];
    leave->parent = behind->region->entry == behind ? behind->region->parent : behind->region;
    Branch(leave->entry, AnyTest(where.uniform));
    SCBlock* then = leave->entry->succs[0];
    Change(then, where);
    if (Below(2)) {
      then->RemoveEdge(where.loop->exit);
      then->AddEdge(where.loop->latch);
    }
    return leave->exit;
  }

  // Up to four rounds. A loop that lanes leave one by one has a counter in each of them.
  sc::SCBlock* Loop(sc::SCBlock* block, bool mayBeUniform) {
    using namespace sc;
    const bool uniform = mayBeUniform && Below(2);
    const bool hasScalar = Below(2);  // behind ways out that no lane takes, it would be a phi of scalars
    WhileLoop* loop = cfg_->CreateWhileLoop(block, nullptr, (uniform || !hasScalar) && Below(2));
    SCBlock *before = loop->entry->preds[0], *body = loop->entry->succs[0];
    const Register counter = uniform ? Scalar(scalars_++) : Vector(vectors_++);
    // Upwards or downwards, to a number that it meets or passes.
    const uint32_t rounds = 2 + Below(3), step = 1 + Below(3), span = rounds * step;
    const bool falls = Below(3) == 0;
    const uint32_t start = Below(3) ? falls ? span : 0 : 1000 * (1 + Below(2)),
                   limit = falls ? start - span : start + span;
    constexpr SCCondition kPassed[] = {CondGreater, CondGreaterEqual, CondEqual},
                          kBelow[] = {CondLess, CondLessEqual, CondEqual};
    SCCondition condition = (falls ? kBelow : kPassed)[Below(3)];
    if (falls && !limit && condition == CondLess) condition = CondLessEqual;  // nothing is less
    Place(before, uniform ? op::S_MOV_B32 : op::V_MOV_B32, counter, start);
    const uint32_t add = uniform ? op::S_ADD_U32 : op::V_ADD_U32, subtract = uniform ? op::S_SUB_U32 : op::V_SUB_U32;
    if (falls && Below(2)) Place(body, subtract, counter, Read(counter), step);
    else Place(body, add, counter, Read(counter), falls ? -step : step);
    // What else each round changes: a scalar, too, for all lanes that are still there have done as many. Behind the
    // loop, each lane wants its own.
    const Register number = hasScalar ? Scalar(scalars_++) : Vector(vectors_++), last = Vector(vectors_++);
    Place(before, hasScalar ? op::S_MOV_B32 : op::V_MOV_B32, number, Below(3));
    if (Below(2)) Change(body, {nullptr, uniform, number});
    Operand old = Read(number);
    if (!hasScalar && Below(2)) old = TurnSign(body, old);
    Place(body, hasScalar ? op::S_ADD_U32 : op::V_ADD_U32, number, old, 1 + Below(3));
    Place(body, op::V_MOV_B32, last, Read(number));
    IfWithBreak* end = cfg_->CreateIfWithBreak(loop, body);
    loop->unrollSetting = Below(5) - 1;
    const bool inverts = !uniform && Below(3) == 0;
    Branch(end->entry, {counter, limit, inverts ? SCCondition(InvertCondition(condition)) : condition,
                        inverts ? op::IF_FALSE : op::IF_TRUE});
    Fill(end->exit, {loop, uniform, number});
    if (Below(2))  // how often a lane was there
      Place(loop->exit, op::V_XOR_B32, Vector(Below(kVectors)), Read(Below(2) ? counter : last), AnyVector());
    return loop->exit;
  }

  // Once, or twice in a row on the same condition.
  sc::SCBlock* If(sc::SCBlock* block, Where where) {
    using namespace sc;
    Where inner = where;
    inner.uniform &= Below(2);
    if (where.uniform && !inner.uniform) inner.loop = nullptr;  // all lanes leave a uniform loop at once
    const bool leaves = inner.loop && Below(2);
    if (!leaves) inner.loop = nullptr;
    const Test test = AnyTest(inner.uniform);
    for (uint32_t i = 1 + (Below(3) == 0); i-- > 0;) {
      CFRegion* region = cfg_->CreateIfThenElse(block, nullptr);
      if (leaves) {  // ifs around what leaves a loop are of another kind
        CFRegion* around = region->parent;
        SCBlock *header = region->entry, *join = region->exit;
        region = new (c_->compileArena()) IfWithBreak(header, join);
        region->parent = around;
        header->region = join->region = header->succs[0]->region = header->succs[1]->region = region;
      }
      Branch(region->entry, test);
      SCBlock *then = region->entry->succs[0], *other = region->entry->succs[1];
      block = region->exit;
      if (test.NeverHolds()) neverRun.push_back(then);
      for (SCBlock* side : {then, other}) {
        if (Below(3) == 0) Fill(side, inner);
        else
          for (uint32_t changes = Below(4); changes-- > 0;) Change(side, inner);  // short enough for a select
      }
    }
    return block;
  }

  // ---- The frame

  // A main program of three blocks; the middle one is the entry's only successor.
  void StartGraph() {
    using namespace sc;
    cfg_ = c_->cfg = new (c_->compileArena()) SCCFG(c_);
    SCBlock *entry = cfg_->NewBlock(), *exit = cfg_->NewBlock();
    entry->AddEdge(exit);
    FuncRegion* main = new (c_->compileArena()) FuncRegion(cfg_, entry, exit);
    main->isMain = true;
    cfg_->functions.Append(main);
    entry->region = exit->region = main;
    cfg_->RebuildDominatorsAndLoops();
    SCBlock::SplitEdge(entry, exit, true)->region = main;
    for (uint32_t k : {kind::VectorTemp, kind::ScalarTemp, kind::MaskTemp}) c_->nextRegister[k] = kMostVariables;
  }

  // Variables have been written again and again: each write gets a value of its own.
  void MakeSsa() {
    using namespace sc;
    SCSymbolTable table(c_);
    auto add = [&](SCOperand* operand) {
      if (!operand || operand->IsConstant() || operand->reg >= kMostVariables) return;
      if (operand->kind == kind::VectorTemp || operand->kind == kind::ScalarTemp || operand->kind == kind::MaskTemp ||
          operand->kind == kind::BufferState || operand->kind == kind::LdsState)
        table.Name(operand, table.FindOrCreate(operand->kind, operand->reg, 0));
    };
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts) {
        for (const SCSource& source : inst->srcs()) add(source.opnd);
        add(inst->GetDst());
      }
    SCSSABuilder(cfg_).RunForSymbols(&table);
    // Phis have constants and parts of values, too.
    for (SCBlock* block : cfg_->blocks)
      for (SCInst* inst : block->insts)
        for (uint32_t i = 0; inst->IsPhi() && i < inst->GetSrcCount(); ++i)
          if (Below(4)) inst->PropagateSource(i);
    CleanupPhis(c_);
  }

  std::mt19937 random_;
  sc::Compiler* c_;
  sc::SCCFG* cfg_;
  Options options_;
  uint32_t constructs_;  // still to make
  Operand memory_, address_, localAddress_ = nullptr, localLimit_ = nullptr;
  std::vector<Operand> rows_;
  std::unique_ptr<AnyOperation> any_;
  uint32_t wide_[kWideVectors];                                // dwords
  int32_t vectors_ = kVectors + kInputs, scalars_ = kScalars + 2 * kPairs;  // those behind count rounds
};

}  // namespace sctest
