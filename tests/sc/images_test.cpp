// Image accesses of IL as machine code, and other instructions that the executor doesn't have: the listing tells what
// became of them.
#include <gtest/gtest.h>

#include "sc/families.h"
#include "sc/isa_asm/tk4.h"
#include "tools/gpu_kernel.h"

using namespace sc;

namespace {

const char kHead[] = R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_cb cb1[4]
dcl_literal l0, 4, 1, 2, 0
dcl_resource_id(0)_type(2d,unnorm)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_resource_id(1)_type(cubemap)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_resource_id(2)_type(2darray)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_resource_id(3)_type(3d)_fmtx(uint)_fmty(uint)_fmtz(uint)_fmtw(uint)
dcl_resource_id(4)_type(buffer)_fmtx(uint)_fmty(uint)_fmtz(uint)_fmtw(uint)
dcl_raw_srv_id(5)
dcl_struct_srv_id(6) 16
dcl_resource_id(7)_type(2dmsaa)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_resource_id(8)_type(cubemaparray)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_uav_id(2)_type(2d)_fmtx(uint)
dcl_uav_id(9)_type(buffer)_fmtx(uint)
dcl_typed_uav_id(10)_type(cubemaparray)_fmt(uint)
dcl_struct_uav_id(12) 16
def c0, 0.5, 0.5, 0.5, 2.0
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
itof r0, vAbsTid
mov r1, l0
)";
const char kTail[] = "\nuav_raw_store_id(11) mem0, cb1[0].x, r1\nendmain\nend\n";

const struct {
  const char *il, *machine;
  uint32_t firstFamily = 1;
  const char *format = "", *never = nullptr;
} kAccesses[] = {
    {"sample_resource(0)_sampler(1) r1, r0", "image_sample"},
    {"sample_resource(1)_sampler(1) r1, r0", "image_sample"},
    {"sample_resource(2)_sampler(1) r1, r0", "image_sample"},
    {"sample_resource(8)_sampler(1) r1, r0", "image_sample"},
    {"sample_resource(0)_sampler(1)_aoffimmi(1,-1,0) r1, r0", "image_sample_o"},
    {"sample_po_resource(0)_sampler(1) r1, r0, l0", "image_sample_o"},
    {"sample_po_resource(0)_sampler(1)_aoffimmi(1,-1,0) r1, r0, r0", "image_sample_o", 1, "", "v_and"},
    {"sample_b_resource(0)_sampler(1) r1, r0, r0.x", "image_sample_b"},
    {"sample_l_resource(0)_sampler(1) r1, r0, r0.x", "image_sample_l"},
    {"sample_g_resource(0)_sampler(1) r1, r0, r0, r0", "image_sample_d"},
    {"sample_c_resource(0)_sampler(1) r1, r0, r0.x", "image_sample_c"},
    {"sample_c_l_resource(0)_sampler(1) r1, r0, r0.x, r0.y", "image_sample_l_c"},
    {"fetch4_resource(0)_sampler(1) r1, r0", "image_gather4_lz"},
    {"fetch4po_resource(0)_sampler(1) r1, r0, l0", "image_gather4_lz_o"},
    {"getlod_resource(0)_sampler(1) r1, r0", "image_get_lod"},
    {"getlod_resource(0)_sampler(1)_aoffimmi(1,-1,0) r1, r0", "image_get_lod"},          // the level stays the same
    {"load_resource(3) r1, r0", "image_load_mip"},
    {"load_resource(0)_aoffimmi(1,-1,0) r1, r0", "image_load_mip"},
    {"resinfo_resource(0) r1, l0.w", "image_get_resinfo"},
    {"resinfo_resource(2)_uav r1, l0.w", "image_get_resinfo"},
    {"uav_store_id(2) vAbsTid, r0", "image_store"},
    {"uav_load_id(2) r1, vAbsTid", "image_load"},
    {"uav_add_id(2) vAbsTid, r0.x", "image_atomic_add"},
    {"uav_read_add_id(2) r1.x, vAbsTid, r0.x", "image_atomic_add"},
    {"uav_read_cmp_xchg_id(2)_b64 r1.xy, vAbsTid, l0.yzyz, l0.wwww", "image_atomic_cmpswap"},
    {"uav_read_min_id(2)_b64 r1.xy, vAbsTid, l0.yzyz", "image_atomic_smin", 1, "dmask:0x3"},
    {"uav_umax_id(2)_b64 vAbsTid, l0.yzyz", "image_atomic_umax", 1, "dmask:0x3"},
    {"uav_load_id(10) r1, r0", "image_load", 1, "", "v_mad"},                        // the program knows the layer
    {"sample_resource(0)_sampler(1)_clamp r1, c0", "image_sample_cl", 1, "2.0"},     // the lowest level
    {"set_array_slice r2, c0.x\nsample_resource(8)_sampler(1) r1, r0\nsample_resource(8)_sampler(1)_clamp r2, c0\n"
     "add r1, r1, r2", "image_sample_cl", 1, "", "0x41800000"},                      // c0's w isn't the layer
    {"load_resource(4) r1, r0", "buffer_load_format_xyzw"},
    {"srv_raw_load_id(5) r1, r0.x", "buffer_load_dwordx4"},
    {"srv_struct_load_id(6) r1, r0.xy", "buffer_load_dwordx4"},
    {"uav_read_add_id(12) r1.x, r0.xy, r0.x", "buffer_atomic_add", 1, "offen idxen"},      // an element, a byte of it
    {"uav_store_id(9) vAbsTid, r0", "buffer_store_format_xyzw"},
    {"uav_store_mask_id(9) mem0.x_z_, vAbsTid, r0", "buffer_store_format_xyz", 1, "buffer_load_format_xy"},  // keeps y
    {"uav_load_id(9) r1, vAbsTid", "buffer_load_format_xyzw"},
    {"mov r1, Tmr.xyxy", "s_memtime"},
    {"uav_raw_load_id(11)_buf_dfmt(8)_buf_nfmt(unorm) r1.xyz, r0.x", "tbuffer_load_format_xyz", 1, "8_8_8_8"},
    {"uav_raw_store_id(11)_buf_dfmt(16_16)_buf_nfmt(sint) mem.xy, r0.x, r0", "tbuffer_store_format_xy", 1,
     "16_16,sint"},
    {"uav_raw_load_id(11)_buf_dfmt(10_10_10_2) r1, r0.x", "tbuffer_load_format_xyzw", 1, "10_10_10_2"},
    {"srv_raw_load_id(5)_buf_dfmt(16)_buf_nfmt(float) r1, r0.x", "tbuffer_load_format_xyzw", 1, "16_16_16_16"},
    // halves, and what came back
    {"sample_resource(0)_sampler(1)_a16_d16 r1, r0", "image_sample"},
    {"sample_g_resource(1)_sampler(1)_g16 r1, r0, r0, r0", "image_sample_d"},
    {"sample_resource(0)_sampler(1)_prt r1, r0\nsample_return_code r1.x", "image_sample"},
    {"load_resource(4)_prt r1, r0\nsample_return_code r1.x", "buffer_load_format_xyzw"},
    {"srv_raw_load_id(5)_prt r1.xy, r0.x\nsample_return_code r1.x", "buffer_load_dwordx2"},
    {"uav_load_id(2)_d16 r1, vAbsTid", "image_load"},
    {"uav_load_id(2)_prt r1, vAbsTid\nsample_return_code r1.x", "image_load", 1, " tfe"},
    {"fetch4h_resource(0)_sampler(1) r1, r0", "image_gather4h", 7},
    {"fetch4hpck_resource(0)_sampler(1)_img_dfmt(8_8) r1, r0", "image_gather4h_pck", 7},
    {"fetch8hpck_resource(0)_sampler(1)_img_dfmt(8) r1, r0", "image_gather8h_pck", 7},
    // descriptors
    {"load_descriptor imgDesc1, l0.x\nload_descriptor samDesc2, l0.y\nsample_ext_resourcetype(2d) r1, r0, imgDesc1, "
     "samDesc2",
     "image_sample"},
    {"set_descriptor imgDesc0, r0, r1\nload_ext_resourcetype(2d) r1, r0, imgDesc0, r0", "image_load_mip"},
    {"load_descriptor_non_uniform_res_idx bufDesc1, r0.x\nsrv_raw_load_ext r1, r0.x, bufDesc1", "buffer_load_dwordx4"},
    {"sample_ext_resourcetype(2d)_non_uniform_res_idx r1, r0, r0.x, r0.y", "image_sample"},
    {"uav_load_mip_ext_id(0)_type(2d)_fmt(uint) r1, vAbsTid, l0.x, r0.x", "image_load_mip"},
    {"resinfo_ext_resource(0)_resourcetype(2d)_uav_uint r1, l0.x, r0.x, r0.x", "image_get_resinfo"},
    {"bufinfo_resource(4) r1", "buffer_store_dwordx4"},
    {"bufinfo_ext_resource(0) r1, r0.x, r0.x", "buffer_store_dwordx4"},
    {"sampleinfo_resource(7)_uint r1", "buffer_store_dwordx4"},
    {"sampleinfo_rasterizer r1", "s_buffer_load_dword"},
    {"samplepos_resource(7) r1, r0.x", "buffer_load_dwordx2"},
    {"samplepos_rasterizer r1, r0.x", "buffer_load_dwordx2"},
    {"ordered_count_offset(4)_wvflag(done)_cntop(add) r1, r0, l0", "ds_ordered_count"},
    {"sleep 3", "s_sleep"},
    {"mqsad_u32_u8 r1, r0, r1, r0", "v_mqsad_u32_u8", 2},
};

}  // namespace

// The client learns which resources, samplers and constant buffers are read, and which of their channels.
TEST(Images, ReadsAreListed) {
  auto output = [](const char* code) { return GpuKernel(4, std::string(kHead) + code + kTail, "-O2").output(); };
  SCShaderOutputCS record = output(
      "sample_resource(0)_sampler(3) r1.xy, r0\nfetch4_resource(2)_sampler(5) r2, r0\n"
      "load_resource(3) r3, r0\nadd r1._y__, r1.y, r2.w\nadd r1.__z_, r3.z, cb2[1].x");
  EXPECT_EQ(0b1101u, record.texResourceUsage[0]);
  EXPECT_EQ(0b0100u, record.fetch4ResourceUsage[0]);
  EXPECT_EQ(0b0101u, record.resourceKindUsage[1][0]);
  EXPECT_EQ(0b101000u, record.texSamplerUsage);
  EXPECT_EQ(0b110u, record.constBufUsage[0]);
  EXPECT_EQ(1, record.resourceUseCounts[0]);
  const uint32_t channels[] = {0b0001, 0b0001, 0b1000, 0b0100};
  for (uint32_t c = 0; c < 4; ++c) EXPECT_EQ(channels[c], record.channelResourceUsage[c][0]) << c;

  record = output("sampleinfo_resource(7)_uint r1\nbufinfo_resource(4) r2\nmov r1.y, r2.x");    // questions, too
  EXPECT_EQ(0b10010000u, record.texResourceUsage[0]);

  record = output("sample_ext_resourcetype(2d) r1, r0, l0.x, l0.y");
  EXPECT_EQ(~0u, record.texResourceUsage[7]);
  EXPECT_EQ(0xFFFFu, record.texSamplerUsage);

  // The group's size is the driver's to tell: in the buffer that the client has named for it.
  record = GpuKernel(4, "il_cs_2_0\ndcl_max_thread_per_group 64\ndcl_raw_uav_id(0)\nmov r0, vAbsTid\n"
                        "uav_raw_store_id(0) mem.x, r0.x, r0.x\nend\n", "-O2").output();
  EXPECT_EQ(1u << 18, record.constBufUsage[0]);
}

TEST(Images, BecomeMachineCode) {
  sctest::NamedSwitches switches;
  switches.TurnOn("BufferOpsForRaw");   // also on Deverel, which else takes typed accesses for raw ones
  for (const auto& access : kAccesses)
    for (uint32_t family = access.firstFamily; family <= kFamilyCount; ++family)
      for (const char* level : {"-O0", "-O2"}) {
        const std::string where = std::string(access.il) + " on family " + std::to_string(family) + level;
        try {
          const GpuKernel kernel(family, std::string(kHead) + access.il + kTail, level, switches);
          const tk4_code code = {kernel.code().data(), uint32_t(kernel.code().size()), 0};
          const std::string text = tk4_disasm(tk4_context(family), code, "main", tk4_no_type, nullptr,
                                              tk4_no_header | tk4_no_words);
          EXPECT_NE(text.npos, text.find(std::string(access.machine) + " ")) << where << "\n" << text;
          EXPECT_NE(text.npos, text.find(access.format)) << where << "\n" << text;
          EXPECT_FALSE(access.never && text.find(access.never) != text.npos) << where << "\n" << text;
        } catch (const std::exception& problem) {
          ADD_FAILURE() << where << ": " << problem.what();
        }
      }
}
