// What the settings of a shader mean for the hardware: in which scalar registers the chip puts the system values that
// were asked for, and the writes of hardware registers that load the shader.
#include <algorithm>

#include "sc/isa_asm/language.h"
#include "sc/target/target_constants.h"

namespace sc {

namespace {

// The order matters: these values index kPrograms, kLocalMemory and the bit list of each row in
// kFields. Types is their count, and a type from there on has no registers to load.
enum Type : uint32_t { PS, VS, GS, ES, HS, LS, CS, Types };

// ---- Registers by shader type

constexpr uint32_t kNoRegister = 0, kCodeChecksum = 0x2E25;
struct ProgramRegisters {
  uint32_t address;              // low and high half: two registers
  uint32_t resources;            // likewise
};
constexpr ProgramRegisters kPrograms[Types] = {{0x2C08, 0x2C0A}, {0x2C48, 0x2C4A}, {0x2C88, 0x2C8A}, {0x2CC8, 0x2CCA},
                                               {0x2D08, 0x2D0A}, {0x2D48, 0x2D4A}, {0x2E0C, 0x2E12}};
// With merged stages ES keeps only an address pair and LS has no registers of its own. Callers
// must test a member against kNoRegister before they use it or the register after it.
ProgramRegisters ProgramOf(uint32_t family, uint32_t type) {
  const bool merges = SCTargetConstants(family).SupportsMergedStages();
  if (merges && type == ES) return {0x2C84, kNoRegister};
  if (merges && type == LS) return {kNoRegister, kNoRegister};
  return kPrograms[type];
}

// ---- Settings in the second resource register

constexpr uint8_t kNowhere = 0xFF;       // not for this type
// Packing accepts such a setting and writes no bit for it. Both markers are above 31, so unpacking
// skips them with the one test for a bit below 32.
constexpr uint8_t kNoBit = 0xFE;         // accepted, but the chip needn't be told
constexpr uint8_t no = kNowhere;

// One setting and the machine code kinds, first to last inclusive, that a row is valid for. A
// setting whose bits differ between kinds has several rows, as oc_lds_en does, and their ranges
// must not overlap.
struct Field {
  const char* name;
  // Gives a reference, so that the same row serves to read the setting when packing and to store
  // it when unpacking.
  uint32_t& (*of)(tk4_shader&);
  uint8_t first, last;                   // kinds of machine code
  // Also decides how many bits unpacking reads: two if this is above 1, otherwise one. A setting
  // that can exceed 3 would need a wider mask there.
  uint8_t most;                          // its highest value
  const char* code;                      // of the message when it is higher
  const char* types;                     // that have it; null: all
  uint8_t bit[Types];                    // PS VS GS ES HS LS CS
};
#define FIELD(name) #name, [](tk4_shader& s) -> uint32_t& { return s.name; }
#define FIELD_OF(name, member) #name, [](tk4_shader& s) -> uint32_t& { return s.member; }
using isa::Deverel, isa::Orbeck, isa::Galvor1, isa::Hestel, isa::Newest;
constexpr Field kFields[] = {
    {FIELD(trap_present),              Deverel, Newest,  1, "SPIINP", nullptr, {6, 6, 6, 6, 6, 6, 6}},
    {FIELD(wave_cnt_en),               Deverel, Newest,  1, "SPIINT", "non-PS", {7, no, no, no, no, no, no}},
    {FIELD(load_collision_waveid),     Hestel,  Newest,  1, "SPIINT", "non-PS", {25, no, no, no, no, no, no}},
    {FIELD(load_intrawave_collision),  Hestel,  Newest,  1, "SPIINT", "non-PS", {26, no, no, no, no, no, no}},
    {FIELD(scratch_en),                Deverel, Newest,  1, "SPIINP", nullptr, {0, 0, 0, 0, 0, 0, 0}},
    {FIELD(dispatch_draw_en),          Orbeck,  Newest,  1, "SPIINP", "non-VS", {no, 24, no, no, no, no, no}},
    {FIELD(pc_base_en),                Hestel,  Newest,  1, "SPIINP", "non-VS", {no, 22, no, no, no, no, no}},
    {FIELD(so_en),                     Deverel, Newest,  1, "SPIINP", "non-VS", {no, 12, no, no, no, no, no}},
    {FIELD_OF(so_base0_en, so_base_en[0]), Deverel, Newest,  1, "SPIINP", "non-VS", {no, 8, no, no, no, no, no}},
    {FIELD_OF(so_base1_en, so_base_en[1]), Deverel, Newest,  1, "SPIINP", "non-VS", {no, 9, no, no, no, no, no}},
    {FIELD_OF(so_base2_en, so_base_en[2]), Deverel, Newest,  1, "SPIINP", "non-VS", {no, 10, no, no, no, no, no}},
    {FIELD_OF(so_base3_en, so_base_en[3]), Deverel, Newest,  1, "SPIINP", "non-VS", {no, 11, no, no, no, no, no}},
    {FIELD(oc_lds_en),                 Deverel, Galvor1, 1, "SPIINP", "non-{VS,ES,HS}", {no, 7, no, 7, 7, no, no}},
    {FIELD(oc_lds_en),                 Hestel,  Newest,  1, "SPIINP", ":non-{VS,ES,GS,HS}", {no, 7, 18, 7, 7, no, no}},
    {FIELD(tg_size_en),                Deverel, Galvor1, 1, "SPIINT", "non-{HS,CS}", {no, no, no, no, 8, no, 10}},
    {FIELD(tg_size_en),                Hestel,  Newest,  1, "SPIINT", "non-{HS,CS}", {no, no, no, no, kNoBit, no, 10}},
    {FIELD(tidig_comp_cnt),            Deverel, Newest,  2, "SPIINT", "non-CS", {no, no, no, no, no, no, 11}},
    {FIELD_OF(tgid_x_en, tgid_en[0]),  Deverel, Newest,  1, "SPIINT", "non-CS", {no, no, no, no, no, no, 7}},
    {FIELD_OF(tgid_y_en, tgid_en[1]),  Deverel, Newest,  1, "SPIINT", "non-CS", {no, no, no, no, no, no, 8}},
    {FIELD_OF(tgid_z_en, tgid_en[2]),  Deverel, Newest,  1, "SPIINT", "non-CS", {no, no, no, no, no, no, 9}},
};
#undef FIELD
#undef FIELD_OF

// The count of user registers sits in bits 1 to 5, between scratch_en at bit 0 and trap_present at
// bit 6. The mask applies after the shift.
constexpr uint32_t kFirstUserBit = 1, kUserMask = 31;

// Local memory, in blocks of 64 bytes.
struct LocalMemory {
  // Where the block count starts in the second resource register, and how many bits it has. A
  // width of 0 marks a type that cannot allocate any.
  uint8_t bit, width;
};
constexpr LocalMemory kLocalMemory[Types] = {{8, 8}, {}, {}, {}, {}, {7, 9}, {15, 9}};

// Checks what a shader exports against the type it is to be loaded as. Depth and color belong to
// PS, positions to VS, and parameters to VS or, with merged stages, also to GS.
void CheckExports(tk4_language& tk, uint32_t type, const tk4_shader& s) {
  const bool merges = SCTargetConstants(tk.context.asic->family).SupportsMergedStages();
  if (type != PS && (s.z_export_en || s.stencil_test_export_en || s.stencil_op_export_en || s.mask_export_en ||
                     s.covmask_export_en || s.mrt_export_count))
    tk4_error(tk, "EXTYPE", "non-PS shaders don't support Z/color exports");
  if (type == VS) return;
  if (!merges && (s.pos_export_count || s.param_export_count))
    tk4_error(tk, "EXTYPE", "non-VS shaders don't support position/param exports");
  if (s.pos_export_count) tk4_error(tk, "EXTYPE", "non-VS shaders don't support position exports");
  if (s.param_export_count && type != GS)
    tk4_error(tk, "EXTYPE", "non-VS/PrimShader(GS) shaders don't support param exports");
}

// Vector registers are counted in fours and scalar ones in eights, each stored as the number of
// groups less one. 5 vector registers make 2 groups, stored as 1; 256 make 64, stored as 63, which
// just fills the six bits below the scalar count. Zero is tested apart because subtracting one
// from no groups would wrap.
uint32_t PackCounts(tk4_language& tk, const tk4_shader& s) {
  if (s.vgpr_count > 256 || s.sgpr_count > 104)
    tk4_error(tk, "SPIINP", "shader requests %d VGPRs and %d SGPRs, more than there are", int32_t(s.vgpr_count),
              int32_t(s.sgpr_count));
  // The special registers the chip counts are added before rounding up: 10 scalars and 2 special
  // ones take 2 groups, stored as 1.
  const uint32_t scalars = (s.sgpr_count + 7 + SCTargetConstants(tk.context.asic->family).GetCountedSpecialSgprs()) / 8;
  return (s.vgpr_count ? (s.vgpr_count + 3) / 4 - 1 : 0) | (s.sgpr_count ? scalars - 1 : 0) << 6;
}

uint32_t PackSettings(tk4_language& tk, uint32_t type, tk4_shader& s) {
  const uint32_t kind = IsaOf(tk.context.asic->family);
  const bool merges = SCTargetConstants(tk.context.asic->family).SupportsMergedStages();
  // 31 is the most that five bits hold; a higher count would run into the bit of trap_present.
  const uint32_t mostUser = merges ? 31 : 16;
  if (s.user_sgpr_count > mostUser)
    tk4_error(tk, "SPIINP", "shader requests %d user SGPRs, too many for SPI to load",
              int32_t(s.user_sgpr_count));
  uint32_t word = s.user_sgpr_count << kFirstUserBit;
  for (const Field& field : kFields) {
    const uint32_t value = field.of(s);
    // A setting left at zero is passed over before the checks, so it is no error for a type that
    // lacks it.
    if (kind < field.first || kind > field.last || !value) continue;
    if (value > field.most) tk4_error(tk, field.code, "shader %s cannot be %d", field.name, int32_t(value));
    if (field.bit[type] == kNowhere) tk4_error(tk, "SPIINP", "%s shaders cannot set %s", field.types, field.name);
    if (field.bit[type] != kNoBit) word |= value << field.bit[type];
  }
  if (!s.alloc_lds) return word;
  const LocalMemory local = kLocalMemory[type];
  // Rounds up to whole blocks, in 64 bits so that adding 63 cannot wrap. 100 bytes are 2 blocks,
  // which for CS become 2 << 15.
  const uint64_t blocks = (uint64_t(s.alloc_lds) + 63) / 64;
  if (!local.width) tk4_error(tk, "SPIINP", "non-{PS,LS,CS} shaders cannot set lds_size");
  // Anything left above the field's width means too many blocks. PS has 8 bits: 16320 bytes are
  // 255 blocks and pass, one byte more makes 256 and is refused.
  if (blocks >> local.width) tk4_error(tk, "SPIINP", "shader alloc_lds cannot be %d", int32_t(s.alloc_lds));
  // A merged LS has no resource register to carry the size, but the size has been checked all the
  // same.
  return merges && type == LS ? word : word | uint32_t(blocks) << local.bit;
}

}  // namespace

// System values follow the user data, each only if the program has asked for it.
void tk4_update_sgpr_names(tk4_context& context) {
  // Works out register numbers from the type and settings alone, so it has to run again whenever
  // one of them changes. The order of the statements is the order of the registers.
  tk4_shader& s = context.shader;
  const uint32_t type = s.type;
  const bool merges = SCTargetConstants(context.asic->family).SupportsMergedStages(), off = s.oc_lds_en;
  constexpr uint32_t kBehindAll = 256;                  // no register has this number, nor those behind it
  // The cap keeps the additions below from wrapping when the count is huge.
  uint32_t next = std::min(s.user_sgpr_count, kBehindAll);
  // Returns the number before advancing. A value not asked for takes 0 registers and so shares its
  // number with whatever comes next. PS with 4 user registers and only scratch_en: register 4 is
  // skipped, s_wave_cnt is 5 without using it up, s_scratch is 5 and next ends at 6.
  auto take = [&next](uint32_t registers) { return next += registers, next - registers; };

  s.s_vs_state = next;
  if (merges && type == HS) {
    // Off-chip memory uses two registers here and the name goes to the second: after 8 user
    // registers it is 9, and s_tg_size follows at 10.
    s.s_offchip_lds = next + off;
    next += 2 * off;
    s.s_tg_size = take(s.tg_size_en);
    s.s_tf_base = take(1);
    s.s_scratch = take(s.scratch_en);
  } else if (merges && type == GS) {
    // Each number builds on the one before, so here an absent value shares the number of its
    // predecessor, not of its successor. From 8 with nothing enabled, s_ring_offset is 8, the next
    // three are all 9, and next becomes 10.
    s.s_ring_offset = next + s.primgen_en;
    s.s_gs_input = s.s_ring_offset + 1;
    s.s_offchip_lds = s.s_gs_input + off;
    s.s_scratch = s.s_offchip_lds + s.scratch_en;
    next = s.s_scratch + 1;
  } else {
    // This register gets no name of its own in this branch, but it must be counted or all later
    // numbers would be one too low.
    take(type == PS || (type == VS && (off || s.so_en)));
    s.s_wave_cnt = take(s.wave_cnt_en);
    s.s_so_write_index = take(s.so_en);
    for (int i = 0; i < 4; ++i) s.s_so_base_offset[i] = take(s.so_base_en[i]);
    s.s_offchip_lds = take(off);
    s.s_second_offchip_lds = take(off && type == ES);
    s.s_ring_offset = take(type == ES || (type == GS && !merges));
    s.s_gs_input = take(type == GS);
    // Set one past next without advancing, which leaves the register in between for s_scratch.
    // From 6 with both enabled, s_pc_base is 7 and s_scratch 6.
    s.s_pc_base = next + (merges && type == VS && s.pc_base_en);
    for (int i = 0; i < 3; ++i) s.s_tgid[i] = take(s.tgid_en[i]);
    s.s_tg_size = take(s.tg_size_en);
    s.s_tf_base = take(type == HS);
    s.s_scratch = take(s.scratch_en);
    // Moves next behind s_pc_base whether or not s_scratch filled the gap, so that
    // s_global_wave_id does not land on it.
    if (merges && type == VS && s.pc_base_en) next = std::max(next, s.s_pc_base + 1);
  }
  s.s_global_wave_id = next;
}

// The first match wins: a shader that exports both color and positions is guessed as PS, and
// CheckExports then refuses it when it is packed as such.
uint32_t tk4_guess_shader_type(const tk4_shader& s) {
  if (s.z_export_en || s.stencil_test_export_en || s.stencil_op_export_en || s.mask_export_en || s.covmask_export_en ||
      s.mrt_export_count)
    return PS;
  if (s.pos_export_count || s.param_export_count) return VS;
  return s.gs_marker ? uint32_t(GS) : tk4_no_type;
}

void tk4_pack_reg_stream(tk4_language& tk, uint32_t type, tk4_finished_shader& shader) {
  tk4_shader& s = shader.settings;
  // A shader is mapped once. Asking again for the same type changes nothing, and another type is
  // an error.
  if (s.type != tk4_no_type) {
    if (s.type != type) tk4_error(tk, "SHTYPE", "this shader has been already mapped to a different type");
    return;
  }
  std::vector<tk4_register_write> writes;
  auto write = [&](uint32_t address, uint32_t value) {
    if (address != kNoRegister) writes.push_back({address, value});
  };
  if (type >= Types) {                   // nothing loads those
    s.type = type;
    return;
  }

  const bool merges = SCTargetConstants(tk.context.asic->family).SupportsMergedStages();
  CheckExports(tk, type, s);
  const ProgramRegisters program = ProgramOf(tk.context.asic->family, type);
  if (program.address) write(program.address, 0), write(program.address + 1, 0);
  // Called even when the type has no resource registers, since both also check the settings.
  const uint32_t counts = PackCounts(tk, s), settings = PackSettings(tk, type, s);
  if (merges && s.primgen_en > 1) tk4_error(tk, "SPIINT", "shader primgen_en cannot be %d", int32_t(s.primgen_en));
  if (merges && s.primgen_en) write(0xA2D5, 0x2000);
  if (program.resources) write(program.resources, counts), write(program.resources + 1, settings);

  if (s.ring_itemsize && type != ES && type != GS) tk4_error(tk, "RINGEG", "only ES & GS can set ring sizes");
  for (uint32_t size : s.vertex_size)
    if (size && type != GS) tk4_error(tk, "RINGEG", "only GS can set vertex sizes");
  if (type == PS) {
    uint32_t depth = (s.z_export_en & 1) | (s.stencil_test_export_en & 1) << 1 | (s.stencil_op_export_en & 1) << 2 |
                     (s.kill_used & 1) << 6 | (s.covmask_export_en & 1) << 7 | (s.mask_export_en & 1) << 8;
    if (merges) depth |= (s.pops_en & 1) << 16 | (s.pops_num_samples & 7) << 20;
    uint32_t channels = 0;
    // Four bits for each of eight targets fill the word; a mask of 15 for target 2 gives 0xF00.
    for (int i = 0; i < 8; ++i) channels |= (s.mrt_channel_masks[i] & 15) << 4 * i;
    write(0xA203, depth), write(0xA08F, channels), write(0xA1C4, s.mrtz_export_format & 15);
  }
  if (type == VS) {
    if (!merges && !s.pos_export_count) tk4_error(tk, "VSPARM", "VS has to export position");
    if (!merges && !s.param_export_count) tk4_error(tk, "VSPARM", "VS has to export at least one parameter");
    // The first register holds the count less one from bit 1, the second the count itself: 3
    // parameters give 4 and 3.
    write(0xA1B1, ((s.param_export_count - 1) & 31) << 1), write(0xA1B6, s.param_export_count & 63);
  }
  // Stored after the checks, because the type is also the mark that the shader has been mapped.
  s.type = type;
  shader.registers = std::move(writes);
}

// The reverse of packing, into the context's settings. Counts come back rounded up to whole
// groups: 5 vector registers return as 8. Writes to other addresses are ignored.
void tk4_unpack_reg_stream(tk4_context& context, const std::vector<tk4_register_write>& writes, uint32_t type) {
  if (type >= Types) return;
  tk4_shader& s = context.shader;
  const SCTargetConstants target(context.asic->family);
  const uint32_t kind = IsaOf(target.family());
  // Cleared first, so that a setting no write mentions ends as zero and not as its former value.
  s.sgpr_count = s.vgpr_count = s.user_sgpr_count = s.alloc_lds = s.primgen_en = 0;
  for (const Field& field : kFields)
    if (kind >= field.first) field.of(s) = 0;
  s.type = type;

  const ProgramRegisters program = ProgramOf(target.family(), type);
  for (const auto& [address, value] : writes) {
    if (program.resources && address == program.resources) {
      // Undoes PackCounts: a stored 1 with 2 special registers gives 16 - 2 = 14.
      s.sgpr_count = (value >> 6 & 15) * 8 + 8 - target.GetCountedSpecialSgprs();
      s.vgpr_count = (value & 63) * 4 + 4;
    } else if (program.resources && address == program.resources + 1) {
      s.user_sgpr_count = value >> kFirstUserBit & kUserMask;
      for (const Field& field : kFields)
        if (kind >= field.first && kind <= field.last && field.bit[type] < 32)
          field.of(s) = value >> field.bit[type] & (field.most > 1 ? 3 : 1);
      const LocalMemory local = kLocalMemory[type];
      if (local.width && !(target.SupportsMergedStages() && type == LS))
        s.alloc_lds = (value >> local.bit & ((1u << local.width) - 1)) * 64;
    } else if (target.HasCodeChecksum() && type == CS && address == kCodeChecksum) {
      s.code_checksum = value;
    }
  }
  // Has to come last, since the numbers depend on the type, the user count and the settings just
  // read.
  tk4_update_sgpr_names(context);
}

}  // namespace sc
