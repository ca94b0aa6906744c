// Declarations: what a program says about itself before it begins. Most of it is kept where the steps behind the
// expansion look for it.
#include "sc/decode/expansion.h"

namespace sc {

using namespace il;

namespace {

// Works only when `to` is a power of two, since `-to` is then the mask that drops the low bits: 13
// to 8 is 20 & ~7 = 16. A value near the top of the range would wrap to 0, so callers bound it
// first.
uint32_t AlignUp(uint32_t value, uint32_t to) { return (value + to - 1) & -to; }

// The product is taken in 64 bits, so a result past INT32_MAX is seen before it is cut to 32.
uint32_t Multiplied(Compiler* compiler, uint32_t a, uint32_t b) {
  const uint64_t product = uint64_t(a) * b;
  if (product > INT32_MAX) compiler->FatalError(SCFatalProgram);
  return uint32_t(product);
}

}  // namespace

// Sizes of a group or of the whole grid: up to three, 1 where none is given.
void ExpansionInfo::ReadSizes(uint32_t (&sizes)[3]) {
  // This product isn't handed back. It is checked at each step so that callers can multiply the
  // three sizes again in plain 32 bits.
  uint32_t product = 1;
  for (uint32_t i = 0; i < 3; ++i) {
    sizes[i] = i < inst.words.data ? inst.data[i] : 1;
    if (!sizes[i]) compiler->FatalError(SCFatalProgram);
    product = Multiplied(compiler, product, sizes[i]);
  }
}

// The first declaration of an id stands, and a later one changes nothing. Sizes are kept rounded
// up to 8 bytes, so the sum over the regions is what they really take.
void ExpansionInfo::DeclareRegion(Vector<Region>& regions, uint32_t id, uint32_t size, uint32_t stride, uint32_t error) {
  for (const Region& region : regions)
    if (region.id == id) return;
  uint32_t total = 0;
  for (const Region& region : regions) total += region.size;
  const uint32_t most = 4 * compiler->limits->GetLdsDwords();
  // `size` is tested alone first, which keeps AlignUp from wrapping. `most - total` can't go below
  // 0, because each region had to pass this test. With 16 bytes left, a size of 9 takes all 16 and
  // 17 fails.
  if (size > most || AlignUp(size, 8) > most - total) compiler->FatalError(error);
  regions.PushBack({id, AlignUp(size, 8), stride});
  (&regions == &ldsDecls_ ? cfg->ldsBytes : cfg->gdsBytes) = total + AlignUp(size, 8);
}

// Local memory of which each thread has so many bytes is region 0, of one element a thread.
void ExpansionInfo::DeclareThreadMemory() {
  // The two facts may be declared in either order. Each of their declarations calls here, and
  // nothing happens until both are known. 64 threads of 16 bytes give a region of 1024 bytes with
  // stride 16.
  if (!ldsBytesPerThread_ || !cfg->threadsPerGroup) return;
  DeclareRegion(ldsDecls_, 0, Multiplied(compiler, cfg->threadsPerGroup, ldsBytesPerThread_), ldsBytesPerThread_,
                SCFatalLocalMemory);
}

ILResource& ExpansionInfo::DeclareUav(uint32_t id, ILResource::Kind kind) {
  if (id >= IRCFG::kMostUavs) compiler->FatalError(SCFatalProgram);
  ILResource& uav = cfg->uavs.At(id);
  // Read before the assignment below replaces the whole entry. Callers fill in stride, dimension
  // or format through the reference, after that reset.
  const uint32_t size = uav.size;
  uav = {kind};
  if (kind != ILResource::Typed) uav.size = size;    // the largest that is declared
  return uav;
}

// True means that the instruction is dealt with here; false leaves it to the caller.
bool ExpansionInfo::ExpandDeclaration() {
  const uint32_t control = inst.control(), value = inst.words.data ? inst.data[0] : 0;
  switch (inst.opcode) {
    // ---- The program's threads
    case IL_dcl_num_thread_per_group:
      ReadSizes(cfg->groupSize);
      // Can't overflow: ReadSizes has checked this product. It isn't 0 either, which
      // DeclareThreadMemory would take for "not known yet".
      cfg->threadsPerGroup = cfg->groupSize[0] * cfg->groupSize[1] * cfg->groupSize[2];
      return DeclareThreadMemory(), true;
    case IL_dcl_total_num_thread_group: return ReadSizes(cfg->gridSize), true;
    case IL_dcl_max_thread_per_group:
      // 0 also stands for a missing data word. The upper bound keeps the rounding below from
      // wrapping.
      if (!value || value > 1 << 20) compiler->FatalError(SCFatalProgram);
      // Counts whole waves: with a wave size of 64, 100 threads become 128.
      cfg->threadsPerGroup = AlignUp(value, waveSize_);
      return DeclareThreadMemory(), true;
    case IL_dcl_wavesize:
      if (control != waveSize_) compiler->FatalError(SCFatalWaveSize);
      return waveSizeDeclared_ = true;
    case IL_dcl_global_flags:
      // Flags add up over several declarations; a later one can't clear what an earlier one set.
      cfg->allowsRefactoring |= control & 1;
      cfg->testsDepthFirst |= control >> 1 & 1;
      convertsHalves_ |= control >> 4 & 1;
      return true;

    // ---- Memory that threads share
    case IL_dcl_lds: return DeclareRegion(ldsDecls_, control, value, 1, SCFatalLocalMemory), true;
    case IL_dcl_gds: return DeclareRegion(gdsDecls_, control, value, 1, SCFatalGlobalShare), true;
    case IL_dcl_struct_lds:
      // The first word is the stride, the second the number of elements: 16 and 100 make 1600
      // bytes.
      DeclareRegion(ldsDecls_, control, Multiplied(compiler, value, inst.data[1]), value, SCFatalLocalMemory);
      return true;
    case IL_dcl_struct_gds:
      DeclareRegion(gdsDecls_, control, Multiplied(compiler, value, inst.data[1]), value, SCFatalGlobalShare);
      return true;
    case IL_dcl_lds_size_per_thread: ldsBytesPerThread_ = 4 * control; return DeclareThreadMemory(), true;

    // ---- Buffers and images
    case IL_dcl_raw_uav: return DeclareUav(control, ILResource::Raw), true;
    // The word is in bytes, the stride is kept in dwords: 16 becomes 4.
    case IL_dcl_struct_uav: return DeclareUav(control, ILResource::Structured).stride = value / 4, true;
    case IL_dcl_uav: {
      ILResource& uav = DeclareUav(inst.token >> 16 & 15, ILResource::Typed);
      uav.dimension = inst.token >> 24 & 63, uav.format = inst.token >> 20 & 15;
      return true;
    }
    case IL_dcl_typed_uav: {
      // The id has ten bits here, not four as in the form above, and dimension and format come
      // from the data word: 0x25 is dimension 2, format 5.
      ILResource& uav = DeclareUav(inst.token >> 16 & 1023, ILResource::Typed);
      uav.dimension = value >> 4 & 63, uav.format = value & 15;
      return true;
    }
    case IL_dcl_typeless_uav: {
      // Only a stride above 4 bytes makes it structured; 0 and 4 are raw.
      ILResource& uav =
          DeclareUav(inst.token >> 16 & 1023, value > 4 ? ILResource::Structured : ILResource::Raw);
      uav.stride = value / 4;
      uav.mode = inst.token >> 26 & 3;
      // DeclareUav has carried over the earlier size, so this keeps the larger of the two.
      uav.size = std::max(uav.size, inst.data[1]);
      return true;
    }
    case IL_dcl_arena_uav: case IL_dcl_raw_srv: case IL_dcl_struct_srv: case IL_dcl_resource: case IL_dclpt:
      return ExpandResourceDeclaration(), true;

    // ---- Constants and arrays
    case IL_dcl_cb:
      // With a source operand it is a buffer. Without one, the constants follow in the instruction
      // itself, a count and then the values; `immediates` points at those words, so they must
      // outlive its use.
      if (inst.words.srcs) return DeclareMemory(inst.src[0]), true;
      immediateCount = inst.data[0], immediates = inst.data + 1;
      return true;
    case IL_dcl_indexed_temp_array: return DeclareMemory(inst.src[0]), true;
    case IL_dcl_literal: return DeclareLiteral(), true;
    case IL_def: case IL_defb: return DefineConstant(), true;

    case IL_dcl_wv: return EmitAtEntry(BuildInst(IrMemInit, RegisterOf(inst.dst[0]), kWriteAll, {})), true;
    case IL_dcl_user_data: {
      // Dwords that the client gives, side by side: one for each channel written.
      if (!inst.words.extended || inst.dst[0].type != reg::r) compiler->FatalError(SCFatalProgram);
      const uint32_t mask = MaskOf(inst.dst[0]);
      if (mask != kWriteNone)
        Emit(IrMovFloat, RegisterOf(inst.dst[0]), mask, {IRSource(UserData(inst.extended() & 0xFFFFFF, mask))});
      return true;
    }
    case IL_dcldef:                                  // what unwritten channels hold; outputs are of no concern here
      if (inst.dst[0].type != reg::r) return true;
      // Two bits a channel, from bit 16 up. Code 3 leaves a channel as it was: 0xE4 there sets x,
      // y and z to 0, 1 and 2 and doesn't touch w.
      for (uint32_t c = 0; c < 4; ++c)
        if (const uint32_t code = inst.token >> (16 + 2 * c) & 3; code < 3) cfg->unwritten[c] = code;
      return true;
    case IL_precise: return false;
  }
  return false;
}

// A constant buffer or a private array, with its size in registers.
void ExpansionInfo::DeclareMemory(const ILOperand& operand) {
  const int32_t number = operand.number;
  // The cast turns a negative number into a huge one, so one comparison covers both ends.
  if (uint32_t(number) >= kMostArrays) compiler->FatalError(SCFatalProgram);
  const uint32_t size = operand.offset();
  if (operand.type == reg::x) {
    if (size > 1 << 20) compiler->FatalError(SCFatalProgram);
    // A repeated array only grows: 8 registers, then 4, stay 8. Returning here also skips the
    // marking and the definition at entry, which the first declaration made.
    if (uint32_t(number) < cfg->tempIndexUsed.size() && cfg->tempIndexUsed[number]) {
      uint32_t& known = cfg->tempIndexSizes[number];       // the largest that is declared
      known = std::max(known, size);
      return;
    }
    cfg->MarkTempIndex(number);
    cfg->tempIndexSizes[number] = size;
  } else if (operand.type == reg::cbr) {                // a range of constant buffers: the client has it
    return;
  } else if (operand.type != reg::cb) {
    compiler->FatalError(SCFatalProgram);
  }
  VRegInfo* memory = RegisterOf(operand);
  // A buffer may be declared again, but gets only one definition.
  if (memory->defs.empty()) EmitAtEntry(BuildInst(IrMemInit, memory, kWriteAll, {}));
}

void ExpansionInfo::DeclareLiteral() {
  const int32_t number = inst.src[0].number;
  IRLiteral channels[4];
  for (uint32_t c = 0; c < 4; ++c) channels[c] = {IRLiteral::Integer, c < inst.words.data ? inst.data[c] : 0};
  // A number may be declared again if it has the same bits in all four channels; words that aren't
  // given count as 0.
  if (!cfg->HasDeclaredLiteral(number)) return cfg->DeclareLiteral(number, channels);
  uint32_t swizzle;
  // The known literal may hold its channels in another order, so the comparison goes through the
  // swizzle.
  const IRInst* known = cfg->GetDeclaredLiteral(number, &swizzle)->GetFirstDef();
  for (uint32_t c = 0; c < 4; ++c)
    if (known->GetLiteral(ChannelOf(swizzle, c)).value != channels[c].value)
      compiler->FatalError(SCFatalSecondLiteral, number);
}

// c, i and b registers with a value of the program's own.
void ExpansionInfo::DefineConstant() {
  const ILOperand& operand = inst.dst[0];
  if (operand.type != reg::c && operand.type != reg::i && operand.type != reg::b) compiler->FatalError(SCFatalProgram);
  // Asked before RegisterOf, which may make the register and so hide that it is new.
  const bool isNew = !cfg->vregs->Find(CheckRegisterType(operand.type), operand.number);
  IRInst* definition = RegisterOf(operand)->GetFirstDef();
  for (uint32_t c = 0; c < 4; ++c) {
    // A b register has one word, which goes to all four channels.
    const uint32_t value = inst.data[operand.type == reg::b ? 0 : c];
    // Defining a register twice is accepted only with the same bits.
    if (!isNew && definition->GetLiteral(c).value != value) compiler->FatalError(SCFatalProgram);
    definition->SetLiteral(c, {operand.type == reg::c ? IRLiteral::Float : IRLiteral::Integer, value});
  }
}

}  // namespace sc
