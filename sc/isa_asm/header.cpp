// The settings of the shader at the head of a listing: one line each, with the register where the chip puts what was
// asked for.
//
//       tgid_x_en(1)                                              // s_tgid_x in s4
#include "sc/isa_asm/header.h"

#include "sc/target/target_constants.h"

namespace sc {

namespace {

constexpr uint32_t kComment = 60;

// The values are positions in the string of letters in tk4_print_header: Hull = 4 finds the H,
// Compute = 6 the C. They have to change together.
enum ShaderType { Pixel = 0, Vertex = 1, Hull = 4, Local = 5, Compute = 6 };

struct Header {
  tk4_out& out;

  // Programs can set negative numbers, too.
  void Line(const char* name, int32_t value) {
    // Zero counts as not set, so a missing line in the listing means zero.
    if (!value) return;
    out << "  " << name << '(' << value << ')';
    out.EndLine();
  }
  void Line(const char* name, int32_t value, const char* where, uint32_t reg) {
    // The register is left out along with the setting: it is of no use when nothing was asked for.
    if (!value) return;
    out << "  " << name << '(' << value << ')';
    Comment(where, reg);
  }
  void Comment(const char* where, uint32_t reg) {
    out.Pad(kComment) << "// " << where << reg;
    out.EndLine();
  }
};

}  // namespace

void tk4_print_header(const tk4_context& context, uint32_t shaderType, uint32_t flags, tk4_out& out) {
  const tk4_shader& s = context.shader;
  const SCTargetConstants target(context.asic->family);
  Header header{out};
  if (!(flags & tk4_no_asic)) {
    out << "  asic(" << context.asic->name << ')';
    out.EndLine();
  }
  if (shaderType != tk4_no_type) {
    // Nine letters cover the types 0 to 8. So 6 gives type(CS), 7 gives type(?S) by its own
    // letter, and from 9 on the question mark comes from the check, which keeps the index inside
    // the string.
    out << "  type(" << (shaderType < 9 ? "PVGEHLC?F"[shaderType] : '?') << "S)";
    out.EndLine();
  }
  if (!(flags & tk4_no_register_counts)) {
    header.Line("sgpr_count", s.sgpr_count);
    header.Line("vgpr_count", s.vgpr_count);
  }
  header.Line("trap_present", s.trap_present);
  header.Line("user_sgpr_count", s.user_sgpr_count);
  header.Line("wave_cnt_en", s.wave_cnt_en, "s_wave_cnt in s", s.s_wave_cnt);
  header.Line("scratch_en", s.scratch_en, "s_scratch in s", s.s_scratch);
  if (target.HasDispatchDraw())
    header.Line("dispatch_draw_en", s.dispatch_draw_en, "s_global_wave_id in s", s.s_global_wave_id);
  if (target.HasParameterRegion()) header.Line("pc_base_en", s.pc_base_en, "s_pc_base loaded in ", s.s_pc_base);
  // This goes in front of another register's text: with s_vs_state 2 and s_so_write_index 3 the
  // so_en line ends in "// s_vs_state in s2, s_so_write_index in s3".
  const std::string state = "s_vs_state in s" + std::to_string(s.s_vs_state) + ", ";
  // The joined string is a temporary that lives until the call ends, so Line must not keep the
  // pointer.
  header.Line("so_en", s.so_en, (state + "s_so_write_index in s").c_str(), s.s_so_write_index);
  constexpr const char* kBases[4][2] = {{"so_base0_en", "s_so_base_offset0 in s"},
                                        {"so_base1_en", "s_so_base_offset1 in s"},
                                        {"so_base2_en", "s_so_base_offset2 in s"},
                                        {"so_base3_en", "s_so_base_offset3 in s"}};
  for (int i = 0; i < 4; ++i) header.Line(kBases[i][0], s.so_base_en[i], kBases[i][1], s.s_so_base_offset[i]);
  // Only a vertex shader has the state register named here as well; for the others the prefix is
  // empty.
  header.Line("oc_lds_en", s.oc_lds_en, ((shaderType == Vertex ? state : "") + "s_offchip_lds in s").c_str(),
              s.s_offchip_lds);
  header.Line("tg_size_en", s.tg_size_en, "s_tg_size in s", s.s_tg_size);
  header.Line("tidig_comp_cnt", s.tidig_comp_cnt);
  constexpr const char* kGroupIds[3][2] = {
      {"tgid_x_en", "s_tgid_x in s"}, {"tgid_y_en", "s_tgid_y in s"}, {"tgid_z_en", "s_tgid_z in s"}};
  for (int i = 0; i < 3; ++i) header.Line(kGroupIds[i][0], s.tgid_en[i], kGroupIds[i][1], s.s_tgid[i]);

  // Pixel shaders show the field s_vs_state under another name. This line and the next have no
  // setting to depend on, so they appear even if the register is 0.
  if (shaderType == Pixel) header.Comment("s_ps_state in s", s.s_vs_state);
  if (shaderType == Hull) header.Comment("s_tf_base in s", s.s_tf_base);
  // The first size alone decides whether there is a line.
  if (shaderType == Compute && s.group_size[0]) {
    out << "  group_size3d(" << int32_t(s.group_size[0]) << ", " << int32_t(s.group_size[1]) << ", "
        << int32_t(s.group_size[2]) << ')';
    out.EndLine();
  }
  if (shaderType == Pixel || shaderType == Local || shaderType == Compute) header.Line("alloc_lds", s.alloc_lds);
  header.Line("ring_itemsize", s.ring_itemsize);
  header.Line("scratch_itemsize", s.scratch_itemsize);
  // Sizes of zero are skipped but keep their number: {4, 0, 0, 2} gives vertex_size(0, 4) and
  // vertex_size(3, 2).
  for (uint32_t i = 0; i < 4; ++i) {
    if (!s.vertex_size[i]) continue;
    out << "  vertex_size(" << i << ", " << int32_t(s.vertex_size[i]) << ')';
    out.EndLine();
  }
}

}  // namespace sc
