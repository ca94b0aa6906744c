// The toolkit for machine code: it lists that of any chip, and writes it from programs (program.h).
//
//     tk4_context context(chip::Orbeck);
//     tk4_disasm(context, {words, 1}, "main", 6, nullptr, tk4_linear_sweep)
//
//     shader main
//       asic(GV)
//       type(CS)
//
//       v_cmp_gt_u32  vcc, s4, v0                             // 000000000000: 7D980004
//     end
//
// One printer serves all chips: what an instruction is called, and what stands in its fields, it finds in the tables
// of sc/target/hw_tables.h, as the emitter does. A context holds no tables of its own, so whoever lists code makes
// one and drops it; threads share nothing.
//
//     disasm.cpp    the frame: header, which words are instructions, labels, the words at the end of each line
//     header.cpp    the shader's settings
//     print_inst.*  one instruction: its name, operands and modifiers
#pragma once

#include <stdint.h>
#include <string.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "sc/interface/chip_ids.h"

namespace sc {

// Chips with the same machine code, and what is special about their listings and programs.
struct tk4_asic {
  enum Trait : uint32_t {
    ShortAddresses = 1,        // of 8 digits; labels have all of theirs
    RefusesUnknownWords = 2,
    CallsByJumps = 4,          // code goes on behind jumps to registers
    MixedWords = 8,            // code begins with a preamble, ends with fillers, and may have other words between
    UnknownWordsInPairs = 16,
    NamesFormats = 32,         // in messages about modifiers
    ListsAllModifiers = 64,    // also of sources that the instruction hasn't
    ShortLiteralsOnly = 128,   // none for operands of 64 bits
    SpacedSelectors = 256,     // src0_sel: BYTE_0
    LiteralsBySize = 512,      // listed as wide as the instruction calculates
    BoundControlOn = 1024,     // bound_ctrl:1 sets the bit; elsewhere bound_ctrl:0
    KnowsOthers = 2048,        // messages tell instructions of other chips from those that none has
    Late = NamesFormats | ListsAllModifiers | ShortLiteralsOnly | KnowsOthers
  };
  const char* name;
  uint32_t family;             // the first one
  uint32_t traits;

  bool Has(Trait trait) const { return traits & trait; }
};
inline constexpr tk4_asic tk4_asics[] = {          // by isa::…
    {"EK", chip::Deverel, tk4_asic::ShortAddresses | tk4_asic::RefusesUnknownWords | tk4_asic::CallsByJumps |
                              tk4_asic::UnknownWordsInPairs},
    {"FN", chip::Ilkmar, tk4_asic::MixedWords | tk4_asic::UnknownWordsInPairs},
    {"GV", chip::Orbeck, tk4_asic::Late},
    {"GALVOR1", chip::Galvor1, tk4_asic::Late | tk4_asic::SpacedSelectors},
    {"HESTEL", chip::Hestel, tk4_asic::Late | tk4_asic::SpacedSelectors | tk4_asic::LiteralsBySize |
                                 tk4_asic::BoundControlOn}};
static_assert(sizeof tk4_asics / sizeof tk4_asics[0] == isa::Count);

constexpr uint32_t tk4_no_type = ~0u;

// Settings of the shader, as the header lists them; 0 isn't listed. Those named s_… are scalar registers, where the
// chip puts what the setting before them asks for.
struct tk4_shader {
  uint32_t sgpr_count = 0, vgpr_count = 0;
  uint32_t trap_present = 0, user_sgpr_count = 0;
  uint32_t wave_cnt_en = 0, s_wave_cnt = 0;
  uint32_t scratch_en = 0, s_scratch = 0;
  uint32_t dispatch_draw_en = 0, s_global_wave_id = 0;
  uint32_t pc_base_en = 0, s_pc_base = 0;
  uint32_t so_en = 0, s_vs_state = 0, s_so_write_index = 0;       // s_vs_state: s_ps_state in a pixel shader
  uint32_t so_base_en[4] = {}, s_so_base_offset[4] = {};
  uint32_t oc_lds_en = 0, s_offchip_lds = 0;
  uint32_t tg_size_en = 0, s_tg_size = 0;
  uint32_t tidig_comp_cnt = 0;
  uint32_t tgid_en[3] = {}, s_tgid[3] = {};
  uint32_t s_tf_base = 0;
  uint32_t group_size[3] = {};
  uint32_t alloc_lds = 0;
  uint32_t ring_itemsize = 0, scratch_itemsize = 0;
  uint32_t vertex_size[4] = {};

  // What only programs set and use.
  uint32_t type = tk4_no_type;
  bool sgprs_given = false, vgprs_given = false, svgprs_given = false;   // the program says how many: no more then
  uint32_t svgpr_count = 0, wave_size = 0, primgen_en = 0;
  uint32_t s_second_offchip_lds = 0, s_ring_offset = 0, s_gs_input = 0;
  uint32_t load_collision_waveid = 0, load_intrawave_collision = 0, pops_en = 0, pops_num_samples = 0;
  uint32_t z_export_en = 0, stencil_test_export_en = 0, stencil_op_export_en = 0, mask_export_en = 0;
  uint32_t covmask_export_en = 0, kill_used = 0, mrtz_export_format = 0, gs_marker = 0;
  // Noted from the exports in the code: the highest number + 1, and the channels of each colour.
  uint32_t mrt_export_count = 0, pos_export_count = 0, param_export_count = 0;
  uint32_t mrt_channel_masks[8] = {};
  uint32_t code_checksum = 0;    // where the chip is told: as registers have it, both halves in one
};

struct tk4_language;
struct tk4_close_language {
  void operator()(tk4_language* language) const;
};

// What one use of the toolkit knows.
struct tk4_context {
  const tk4_asic* asic;
  tk4_shader shader;
  std::vector<uint64_t> entries;   // word addresses where the chip may also begin; read without tk4_linear_sweep

  // With tk4_annotate: texts around the instruction at a word address; empty ones aren't printed.
  std::function<std::string(uint64_t)> before, after;

  explicit tk4_context(uint32_t family = 1);   // chips that nobody knows are taken for the oldest
  tk4_context(const tk4_context&) = delete;
  bool set_asic(const char* name);             // in capital or small letters. False, and a message: not possible

  // What programs need beyond that; made when it is first asked for.
  tk4_language& language();

 private:
  std::unique_ptr<tk4_language, tk4_close_language> language_;
};

// Code words, wherever they lie in memory. What is beyond the end reads as 0.
struct tk4_code {
  const void* words = nullptr;
  uint32_t count = 0;
  uint64_t base = 0;           // word address of the first

  uint32_t operator[](uint32_t index) const {
    uint32_t word = 0;
    if (index < count) memcpy(&word, static_cast<const char*>(words) + 4 * size_t(index), 4);
    return word;
  }
};

enum tk4_flags : uint32_t {
  tk4_no_header = 1,
  tk4_no_words = 2,            // lines end with the operands
  tk4_annotate = 4,
  tk4_no_register_counts = 8,
  tk4_linear_sweep = 16,       // all words are code; else only what can be reached is listed
  tk4_no_asic = 32,
};

// The listing; empty without code. The shader type is an index into "PVGEHLC?F". `extra` may be null: lines after
// the header.
std::string tk4_disasm(const tk4_context& context, const tk4_code& code, const char* name, uint32_t shaderType,
                       const char* extra, uint32_t flags);

// One line of it: the instruction so many words from the code's begin.
std::string tk4_disasm_inst(const tk4_context& context, const tk4_code& code, uint32_t offset, uint32_t flags);

}  // namespace sc
