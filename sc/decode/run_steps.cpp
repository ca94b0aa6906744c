// Runs the lists of steps.def for one IL instruction.
#include "sc/core/switch_list.h"
#include "sc/decode/expansion.h"
#include "sc/decode/steps.h"
#include "sc/target/hw_tables.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace il;

class StepMachine {
 public:
  explicit StepMachine(ExpansionInfo& context) : info(context), inst(context.inst) {}

  void Run(StepList list) {
    const ILOperand named = inst.dst[0];
    // A store's destination is memory. It only chooses channels.
    const uint32_t results = list.written ? inst.words.dsts : 0;
    if (results) inst.dst[0].KeepWritten(list.written);
    for (uint32_t i = 0; i < results; ++i) info.PrepareILDestination(inst.dst[i], 0);
    for (uint32_t i = 0; i < inst.words.srcs; ++i) sources_[i] = info.ExpandSourceOperand(i);
    info.FlushQueuedInsts(false);

    // Later steps must find the sources as they were.
    VRegInfo* target = results ? info.RegisterOf(inst.dst[0]) : nullptr;
    const ILOperand wanted = inst.dst[0];
    bool reads = false;
    for (uint32_t i = 0; i < inst.words.srcs; ++i) reads |= sources_[i].reg == target;
    const bool detour = list.writesEarly && target && reads;
    if (detour) inst.dst[0].BecomeTemporary(info.NewTemp()->regNum);
    if (list.readsOld && (inst.dst[0].type != named.type || inst.dst[0].number != named.number)) {
      const IRSource old = info.ExpandRegister(named);
      info.FlushQueuedInsts(false);
      info.Emit(IrMovFloat, info.RegisterOf(inst.dst[0]), kWriteAll, {old});
    }

    RunList(list.first);
    if (inst.opcode == IL_set_array_slice) info.arraySlice_ = Temp(0);
    if (detour)
      info.Emit(IrMovFloat, target, ExpansionInfo::MaskOf(wanted), {IRSource(info.RegisterOf(inst.dst[0]))});
    info.FlushQueuedInsts(true);
  }

 private:
  void RunList(uint32_t at) {
    for (;; ++at) {
      const Step& step = GetStep(at);
      switch (step.kind) {
        case Step::End: return;
        case Step::Make: Make(step); break;
        case Step::Unless: if (!Holds(step)) at = step.target - 1; break;
        case Step::Goto: at = step.target - 1; break;
        case Step::Use: RunList(step.target); break;
        case Step::UseDestination: destination_ = step.target; break;
      }
    }
  }

  bool Holds(const Step& step) {
    const uint32_t token = inst.token;
    switch (step.condition) {
      case StepCondition::Control: return inst.control() == step.argument;
      case StepCondition::Low2: return (token >> 16 & 3) == step.argument;
      case StepCondition::Relation: return (token >> 16 & 7) == step.argument;
      case StepCondition::All: return token >> 18 & 1;
      case StepCondition::Normalise: return token >> 16 & 1;
      case StepCondition::Switch: return info.compiler->IsSwitchOn(Switch(step.argument));
      case StepCondition::Same: return GivesOneValue(sources_[step.argument]);
      case StepCondition::Writes: return inst.dst[0].writeCode(step.argument);
      case StepCondition::MulLit: return kHwInsts[hw::v_mullit_f32].Number(info.compiler->family) >= 0;
      case StepCondition::Nrm16:
        return info.compiler->IsSwitchOn(Switch::ClampF16Overflow) && info.compiler->limits->Has16BitDataPath();
    }
    return false;
  }

  bool GivesOneValue(const IRSource& source) const {
    const uint32_t count = inst.opcode == IL_dp2 || inst.opcode == IL_f16dp2   ? 2
                           : inst.opcode == IL_dp3 || inst.opcode == IL_f16dp3 ? 3
                                                                               : 4;
    const IRInst* literal = source.reg && source.reg->regType == regtype::K ? source.reg->GetFirstDef() : nullptr;
    for (uint32_t c = 1; c < count; ++c) {
      const uint32_t a = ChannelOf(source.swizzle, 0), b = ChannelOf(source.swizzle, c);
      if (a != b && !(literal && literal->GetLiteral(a).value == literal->GetLiteral(b).value)) return false;
    }
    return !source.literal;
  }

  VRegInfo* Temp(uint32_t i) { return temps_[i] ? temps_[i] : temps_[i] = info.NewTemp(); }

  // `cmp` compares with a value of its own: source 0 less that value is then compared with 0.
  IRSource Compared() {
    static constexpr float kLess[] = {0, -0.5f, -1, 0.5f, 1};
    const uint32_t value = inst.token >> 22 & 7;
    if (value > 4) info.compiler->FatalError(SCFatalProgram);
    if (!value) return sources_[0];
    VRegInfo* difference = info.NewTemp();
    info.Emit(IrAddFloat, difference, kWriteAll, {sources_[0], IRSource::Float(kLess[value])});
    return IRSource(difference);
  }

  // False: it only takes a place.
  bool Operand(const StepOperand& operand, bool projects, IRSource* source) {
    switch (operand.what) {
      case StepOperand::Float: *source = IRSource::Float(operand.number); return true;
      case StepOperand::Integer: *source = IRSource::Int(operand.integer); return true;
      case StepOperand::Source0: case StepOperand::Source1: case StepOperand::Source2: case StepOperand::Source3:
        *source = sources_[operand.what - StepOperand::Source0];
        break;
      case StepOperand::Compared: *source = Compared(); break;
      case StepOperand::Destination: *source = IRSource(info.RegisterOf(inst.dst[destination_])); break;
      case StepOperand::Lds: case StepOperand::Gds:
        *source = IRSource(Memory(operand.what));
        return projects;                               // others get their memory's state later
      case StepOperand::LdsAddress: {
        const bool vector = inst.opcode == IL_lds_load_vec || inst.opcode == IL_lds_store_vec;
        *source = IRSource(info.BuildSharedAddress(info.ldsDecls_, sources_[0], vector ? &sources_[1] : nullptr, true));
        break;
      }
      case StepOperand::GdsAddress:
        *source = IRSource(info.BuildSharedAddress(info.gdsDecls_, sources_[0], nullptr, false));
        break;
      default: *source = IRSource(Temp(operand.what - StepOperand::Temp0)); break;
    }
    *source = source->Swizzled(operand.swizzle);
    if (operand.what == StepOperand::LdsAddress || operand.what == StepOperand::GdsAddress) *source = (*source)[0];
    if (operand.absolute) *source = source->Abs();
    if (operand.negate) *source = -*source;
    return true;
  }

  VRegInfo* Memory(StepOperand::What what) {
    return info.GetILRegister(what == StepOperand::Lds ? regtype::LDS : regtype::GDS, 0);
  }

  void Make(const Step& step) {
    uint32_t opcode = step.opcode;
    if (inst.control() && !(inst.opcode == IL_nrm && opcode == IrMulFloat)) opcode = info.MapIEEEOpcode(opcode);
    const bool projects = opcode == IrProjection;
    IRSource sources[4];
    bool bound[4] = {};
    for (uint32_t i = 0; i < step.sources; ++i) bound[i] = Operand(step.src[i], projects, &sources[i]);

    if (step.dst.what == StepOperand::LaneMask) return info.KillPixels(sources[0], opcode == IrKillEInt);
    IRInst* made = info.cfg->NewInst(opcode);
    bool scalar = false;
    switch (step.dst.what) {
      case StepOperand::Destination:
        info.ApplyIlDst(made, inst.dst[destination_], step.dst.swizzle);
        scalar = made->opInfo->HasHw(IrHwScalar) && made->CountDstChannels() > 1;
        break;
      case StepOperand::Lds:
      case StepOperand::Gds: made->SetDst(Memory(step.dst.what), kWriteAll); break;
      default: made->SetDst(Temp(step.dst.what - StepOperand::Temp0), step.dst.swizzle); break;
    }
    if (made->GetDstMask() == kWriteNone && step.dst.what == StepOperand::Destination) return;
    for (uint32_t i = 0; i < step.sources; ++i)
      if (bound[i]) info.SetSource(made, i + 1, sources[i]);
    Mark(made, step);
    if (!scalar) return info.EmitPrecise(made);

    // One value for all channels: it is computed once.
    VRegInfo* target = made->dst().reg();
    const uint32_t mask = made->GetDstMask();
    made->SetDst(info.NewTemp(), kWriteX);
    info.EmitPrecise(made);
    info.Emit(IrMovFloat, target, mask, {IRSource(made->dst().reg(), kSwizzleX)});
  }

  void Mark(IRInst* made, const Step& step) {
    if (step.marks & StepRtz && info.compiler->IsSwitchOn(Switch::FractRoundsTowardZero)) made->resultModifiers[0] = 4;
    if (step.marks & StepFnone) made->resultModifiers[1] = 4;
    if (step.marks & StepFine) made->isFine() = inst.token >> 23 & 1;
    if (step.marks & StepScan) made->inclusive() = inst.token >> 16 & 1;
    if (step.marks & StepInvariant) made->flags |= IrFlagEssential;
    if (step.marks & StepCounter) made->flags |= IrFlagPinned;
    if (step.marks & StepOffset) {  // the counter's number; or a source has its distance from there
      const uint32_t number = inst.token >> 16 & 1023;
      if (inst.token & kIndexed) {
        VRegInfo* counter = info.NewTemp();
        info.Emit(IrAddInt, counter, kWriteX, {sources_[inst.words.srcs - 1][0], IRSource::Int(number)});
        info.SetSource(made, 1, IRSource(counter, kSwizzleX));
      } else {
        made->SetSrcIntConst(1, number);
      }
    }
    if (step.marks & StepLane) {
      if (!info.waveSizeDeclared_) info.compiler->FatalError(SCFatalWaveSize);
      made->noLaneTest() = inst.token >> 16 & 1;
    }
    if (step.atomic) made->atomicKind() |= step.atomic;
  }

  ExpansionInfo& info;
  ILInstruction& inst;
  IRSource sources_[8];
  VRegInfo* temps_[10] = {};
  uint32_t destination_ = 0;
};

bool ExpansionInfo::ExpandSteps() {
  const StepList list = FindSteps(inst.opcode);
  if (!list.first) return false;
  StepMachine(*this).Run(list);
  return true;
}

}  // namespace sc
