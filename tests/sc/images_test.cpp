// Image accesses of IL: what machine code they and other rare instructions become, and which texels they find.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "sc/families.h"
#include "sc/image_model.h"
#include "sc/isa_asm/tk4.h"
#include "tools/gpu_kernel.h"

using namespace sc;

namespace {

// A tested snippet stands between kHead and kTail and makes a whole program with them. It finds
// the thread's number as floats in r0 and the literal 4, 1, 2, 0 in r1, and may use the resources
// declared here. Their numbers matter: the snippets name them, and the usage masks below have one
// bit for each.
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
// Storing r1 keeps the snippet's result alive; at -O2 an access whose result nobody reads could
// vanish. The address comes from cb1, so that constant buffer counts as read, too.
const char kTail[] = "\nuav_raw_store_id(11) mem0, cb1[0].x, r1\nendmain\nend\n";

// A snippet, the instruction that must appear, the first family that is tried, another text that
// must appear, and one that must not.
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
  // What reaches r1 decides the channel masks: x and y come from resource 0, z from resource 3,
  // and w from resource 2, whose r2.w is added to y, so the masks follow the channels of r2 and r3
  // that are read, not those of r1. Resource 2's bit therefore stands in the mask of w only.
  SCShaderOutputCS record = output(
      "sample_resource(0)_sampler(3) r1.xy, r0\nfetch4_resource(2)_sampler(5) r2, r0\n"
      "load_resource(3) r3, r0\nadd r1._y__, r1.y, r2.w\nadd r1.__z_, r3.z, cb2[1].x");
  EXPECT_EQ(0b1101u, record.texResourceUsage[0]);
  EXPECT_EQ(0b0100u, record.fetch4ResourceUsage[0]);
  EXPECT_EQ(0b0101u, record.resourceKindUsage[1][0]);
  // Samplers 3 and 5. The load needs none.
  EXPECT_EQ(0b101000u, record.texSamplerUsage);
  // cb2 from the snippet and cb1 from kTail.
  EXPECT_EQ(0b110u, record.constBufUsage[0]);
  EXPECT_EQ(1, record.resourceUseCounts[0]);
  const uint32_t channels[] = {0b0001, 0b0001, 0b1000, 0b0100};
  for (uint32_t c = 0; c < 4; ++c) EXPECT_EQ(channels[c], record.channelResourceUsage[c][0]) << c;

  // The mov keeps the answer about resource 4 alive; that about resource 7 is already in r1.
  record = output("sampleinfo_resource(7)_uint r1\nbufinfo_resource(4) r2\nmov r1.y, r2.x");    // questions, too
  EXPECT_EQ(0b10010000u, record.texResourceUsage[0]);

  // Here registers hold the numbers of resource and sampler, so any of them may be read: the masks
  // are full, although l0 is a literal.
  record = output("sample_ext_resourcetype(2d) r1, r0, l0.x, l0.y");
  EXPECT_EQ(~0u, record.texResourceUsage[7]);
  EXPECT_EQ(0xFFFFu, record.texSamplerUsage);

  // The group's size is the driver's to tell: in the buffer that the client has named for it.
  record = GpuKernel(4, "il_cs_2_0\ndcl_max_thread_per_group 64\ndcl_raw_uav_id(0)\nmov r0, vAbsTid\n"
                        "uav_raw_store_id(0) mem.x, r0.x, r0.x\nend\n", "-O2").output();
  // This program stands alone, without kHead and kTail, and names no constant buffer. So bit 18 is
  // the only one.
  EXPECT_EQ(1u << 18, record.constBufUsage[0]);
}

TEST(Images, BecomeMachineCode) {
  sctest::NamedSwitches switches;
  switches.TurnOn("BufferOpsForRaw");   // also on Deverel, which else takes typed accesses for raw ones
  for (const auto& access : kAccesses)
    for (uint32_t family = access.firstFamily; family <= kFamilyCount; ++family)
      for (const char* level : {"-O0", "-O2"}) {
        const std::string where = std::string(access.il) + " on family " + std::to_string(family) + level;
        // An exception counts as a failure of this one combination, and the loops go on with the
        // next.
        try {
          const GpuKernel kernel(family, std::string(kHead) + access.il + kTail, level, switches);
          const tk4_code code = {kernel.code().data(), uint32_t(kernel.code().size()), 0};
          const std::string text = tk4_disasm(tk4_context(family), code, "main", tk4_no_type, nullptr,
                                              tk4_no_header | tk4_no_words);
          // The space ends the name: "image_sample " isn't found in "image_sample_o ".
          EXPECT_NE(text.npos, text.find(std::string(access.machine) + " ")) << where << "\n" << text;
          EXPECT_NE(text.npos, text.find(access.format)) << where << "\n" << text;
          // never is null in most rows, so it has to be tested before the search.
          EXPECT_FALSE(access.never && text.find(access.never) != text.npos) << where << "\n" << text;
        } catch (const std::exception& problem) {
          ADD_FAILURE() << where << ": " << problem.what();
        }
      }
}

// ---- What they find

namespace {

// The lanes take 4 by 4 places, 0 to 3 along x and y. These also lie within the smaller image,
// which has 8 >> 1 = 4 texels a side.
constexpr int kSide = 8, kLanes = 16;

// type is the name in IL, argument the shape of the kernel's argument. layers is 0 without layers;
// a cube counts six, so more than six in this table means an array of cubes.
struct ImageKind {
  const char *type, *argument;
  int axes, layers;
  bool isCube = false;
  bool hasCubes() const { return layers > 6; }
};
constexpr ImageKind kImageKinds[] = {{"1d", "1d[8]", 1, 0},
                                     {"2d", "2d[8,8]", 2, 0},
                                     {"3d", "3d[8,8,8]", 3, 0},
                                     {"1darray", "1da[8,3]", 1, 3},
                                     {"2darray", "2da[8,8,3]", 2, 3},
                                     {"cubemap", "cube[8,8,6]", 2, 6, true},
                                     {"cubemaparray", "cubea[8,8,12]", 2, 12, true}};

// Sources behind the coordinates: c what texels are compared with, l a level, b a bias, g gradients, o offsets.
constexpr struct {
  // The letters choose the operands that the test appends. Their order in the instruction is fixed
  // there: c, then l or b, g, o.
  const char *name, *sources;
} kReads[] = {
    {"sample", ""},       {"sample_po", "o"},       {"sample_b", "b"},    {"sample_b_po", "bo"},
    {"sample_l", "l"},    {"sample_l_po", "lo"},    {"sample_g", "g"},    {"sample_g_po", "go"},
    {"sample_c", "c"},    {"sample_c_po", "co"},    {"sample_c_lz", "c"}, {"sample_c_lz_po", "co"},
    {"sample_c_l", "cl"}, {"sample_c_l_po", "clo"}, {"sample_c_g", "cg"}, {"sample_c_g_po", "cgo"},
    {"sample_c_b", "cb"}, {"sample_c_b_po", "cbo"}, {"fetch4", ""},       {"fetch4po", "o"},
    {"fetch4c", "c"},     {"fetch4poc", "co"},      {"fetch4_b", "b"},    {"fetch4_po_b", "bo"},
    {"fetch4_l", "l"},    {"fetch4_po_l", "lo"},    {"fetch4_c_lz", "c"}, {"fetch4_po_c_lz", "co"},
    {"load", ""},
};

using Texel = std::array<int, 3>;  // its place; the last number may be a layer

// A texel's value tells its place. In a smaller image it is the first one of those that it stands for.
float ValueAt(const ImageKind& kind, const Texel& texel, const Texel& offset, bool isSmaller, bool isLoad) {
  // Counting starts at 1, which leaves 0 for places outside. In a 2d image, texel (3, 2) has 1 + 3
  // + 2 * 8 = 20; in the smaller one it stands for (6, 4) and has 1 + 6 + 4 * 8 = 39. Layers are
  // 64 apart even in 1d arrays, and the image's contents must follow the same rule.
  int value = 1 + (kind.layers ? texel[2] * kSide * kSide : 0);
  for (int i = 0, step = 1; i < kind.axes; ++i, step *= kSide) {
    // The offset counts in texels of the level that is read, so it is added before the place is
    // scaled up. Samples stop at the edge, as the sampler clamps; loads from outside give 0.
    // Layers don't move.
    const int at = texel[i] + offset[i], inside = std::clamp(at, 0, (kSide >> isSmaller) - 1);
    if (isLoad && at != inside) return 0;
    value += (inside << isSmaller) * step;
  }
  return value;
}

// Of a sample, with the lowest level behind them.
std::array<float, 4> CoordinatesOf(const ImageKind& kind, const Texel& texel, bool isSmaller) {
  std::array<float, 4> c = {0, 0, 0, float(isSmaller)};
  // Three quarters into a texel suit both kinds of reads. The nearest texel to t + 0.75 is t, and
  // a gather starts half a texel earlier, at t + 0.25, which also rounds down to t.
  for (int i = 0; i < kind.axes; ++i) c[i] = (texel[i] + 0.75f) / (kSide >> isSmaller);
  // Layers are rounded to the nearest, so the added quarter must not change them.
  if (kind.layers && !kind.isCube) c[kind.axes] = texel[2] + 0.25f;
  if (!kind.isCube) return c;
  // In an array of cubes the fourth coordinate is the cube's number and leaves no room for a
  // lowest level. The test therefore leaves out _clamp for them.
  if (kind.hasCubes()) c[3] = texel[2] / 6 + 0.25f;
  // The way from the cube's middle to the place on a face
  const int face = texel[2] % 6;
  // From 0 to 1 on the face to -1 to 1 around its middle. Even faces lie on the positive side of
  // their axis. The places used here keep s and t between -0.8125 and 0.875, so major stays the
  // largest part and picks the face.
  const float s = 2 * c[0] - 1, t = 2 * c[1] - 1, major = face % 2 ? -1 : 1;
  if (face < 2) return {major, -t, -s * major, c[3]};
  if (face < 4) return {s, major, t * major, c[3]};
  return {s * major, -t, major, c[3]};
}

}  // namespace

// For each kind of image and type, one program makes all the reads that fit and stores four words
// per read and lane. The expected list grows in the same order while the text is built, so an
// index into it is also one into the results. The program then runs on each family with two images
// whose texels tell image, channel and place.
TEST(Images, ReadsFindTexels) {
  for (const ImageKind& kind : kImageKinds)
    for (const std::string type : {"f32", "f32 of two", "u32", "i16"}) {
      const bool chooses = type.size() > 3, isInteger = type[0] != 'f';  // lanes choose one of two images
      const std::string format = type[0] == 'f' ? "(float)" : type[0] == 'u' ? "(uint)" : "(sint)";
      // l2.x is the level or bias 1. The gradients l3 and l4 lead to the same level: in a 2d image
      // 0.25 * 8 = 2 texels lie between neighbours, and log2(2) = 1. l1 holds the offsets and, in
      // w, the 80 bytes of a lane's input.
      std::string il =
          "il_cs_2_0\ndcl_num_thread_per_group 16\ndcl_cb cb1[4]\ndcl_raw_uav_id(0)\n"
          "dcl_literal l0, 0, 1, 16, 256\ndcl_literal l1, 1, -1, 1, 80\ndcl_literal l2, 1.0, 0, 0, 0\n"
          "dcl_literal l3, 0.25, 0, 0, 0\ndcl_literal l4, 0, 0.125, 0, 0\n";
      for (const char* id : {"0", "1"})
        il += std::string("dcl_resource_id(") + id + ")_type(" + kind.type + ")_fmtx" + format + "_fmty" + format +
              "_fmtz" + format + "_fmtw" + format + "\n";
      // r0.x is where the lane's input starts, r7.x where its first result goes, 16 bytes after
      // that of the lane before. r8 is 0 for even and 1 for odd lanes and chooses the image; r9 is
      // the number of the sampler.
      il +=
          "imad r0.x, vAbsTidFlat.x, l1.w, cb1[1].x\nimad r7.x, vAbsTidFlat.x, l0.z, cb1[0].x\n"
          "iand r8, vAbsTidFlat.x, l0.y\nmov r9, l0.x\n";
      for (const char* r : {"r1", "r2", "r3", "r4", "r5"})
        il += std::string("uav_raw_load_id(0) ") + r + ", r0.x\niadd r0.x, r0.x, l0.z\n";

      // r1 to r5: coordinates in the image and in the one of half its size, those of their texels, and what to compare
      // with
      Texel texels[kLanes];
      // Five rows of 16 bytes per lane, in the order in which r1 to r5 are loaded; 16 * 5 * 4
      // values fill the argument f32[320] below.
      float given[kLanes][5][4] = {};
      for (int lane = 0; lane < kLanes; ++lane) {
        // Sixteen lanes are enough to meet each of up to twelve faces. Other kinds use layer or
        // depth 1 and 2.
        const Texel& t = texels[lane] = {lane % 4, lane / 4, kind.isCube ? lane % kind.layers : lane % 2 + 1};
        for (const bool isSmaller : {false, true}) {
          memcpy(given[lane][isSmaller], CoordinatesOf(kind, t, isSmaller).data(), 16);
          // Loads take integers, copied as bits into the float array. A 1d array has its layer
          // second; an array of cubes has face and cube where others have layer and level.
          const int whole[4] = {t[0], t[kind.axes == 1 ? 2 : 1], kind.hasCubes() ? t[2] % 6 : t[2],
                                kind.hasCubes() ? t[2] / 6 : isSmaller};
          memcpy(given[lane][2 + isSmaller], whole, 16);
        }
        // The comparison is "reference <= texel". Even lanes just pass at their own texel, odd
        // ones just fail by 0.5, unless they read the second image, whose values are 5000 higher.
        given[lane][4][0] = ValueAt(kind, t, {}, false, false) + 0.5f * (lane % 2);
      }

      std::vector<float> expected;
      std::vector<std::string> reads;
      for (const auto& [read, sources] : kReads)
        for (const std::string modifier : {"", "_aoffimmi(1,-1,1)", "_clamp"}) {
          const std::string name = read, letters = sources;
          const auto has = [&letters](char source) { return letters.find(source) != letters.npos; };
          const bool gathers = name[0] == 'f', isLoad = name == "load", clamps = modifier == "_clamp",
                     moves = has('o') || modifier[1] == 'a';
          // An instruction takes its offsets from one place only, and comparisons are tried with
          // floats alone.
          if ((modifier[1] == 'a' && has('o')) || (has('c') && isInteger)) continue;
          if (clamps && (isLoad || has('l') || name.find("lz") != name.npos || kind.hasCubes())) continue;
          // Those that ask for level 1 in some way. A load has its level in the fourth coordinate,
          // which an array of cubes needs for the cube.
          const bool isSmaller = clamps || has('l') || has('b') || has('g') || (isLoad && !moves && !kind.hasCubes());
          // Gathers take turns with the channel they select; other reads ignore it.
          const uint32_t channel = reads.size() % 4;
          std::string text = name + (chooses ? "_ext" : "") + "_resource(0)" + (isLoad ? "" : "_sampler(0)") + modifier;
          if (chooses) text += std::string("_resourcetype(") + kind.type + ")_non_uniform_res_idx";
          if (gathers) text += std::string("_compselect(") + "xyzw"[channel] + ")";
          // r1 or r2 for samples, r3 or r4 for loads: a load from the smaller image gets 1 + 1 + 2
          // = 4.
          text += " r6, r" + std::to_string(1 + isSmaller + 2 * isLoad);
          if (has('c')) text += ", r5.x";
          if (has('l') || has('b')) text += ", l2.x";
          if (has('g')) text += ", l3, l4";
          // The same 1, -1, 1 as in _aoffimmi, so one expected offset serves both.
          if (has('o')) text += ", l1";
          if (chooses) text += ", r8.x, r9.x";
          // 256 bytes are the results of 16 lanes, so the next read writes behind them.
          il += text + "\nuav_raw_store_id(0) mem0, r7.x, r6\niadd r7.x, r7.x, l0.w\n";
          reads.push_back(text);
          for (int lane = 0; lane < kLanes; ++lane)
            for (int i = 0; i < 4; ++i) {  // a gather goes round, from the lower left texel on
              // With y growing downwards, the four texels are (0, 1), (1, 1), (1, 0) and (0, 0)
              // from the place on, all moved by the offset.
              const Texel offset = {moves + (gathers && (i == 1 || i == 2)), -moves + (gathers && i < 2), moves};
              // Places give at most 768, so thousands can tell the channel and five thousands the
              // image. A load from outside gives 0 in all channels, without these additions; a
              // comparison gives 1 or 0.
              const float value = ValueAt(kind, texels[lane], offset, isSmaller, isLoad),
                          added = 5000 * (chooses && lane % 2) + 1000 * (has('c')  ? 0
                                                                         : gathers ? channel
                                                                                   : i);
              expected.push_back(has('c') ? given[lane][4][0] <= value + added : value ? value + added : 0);
            }
        }
      il += "endmain\nend\n";

      const std::string image = type.substr(0, 3) + "image" + kind.argument + ":0";
      for (uint32_t family = 1; family <= kFamilyCount; ++family) {
        const std::string where = std::string(" ") + kind.type + " of " + type + " on family " + std::to_string(family);
        std::vector<Argument> arguments = {Argument("f32[" + std::to_string(expected.size()) + "]:0"),
                                           Argument("f32[320]:0"), Argument(image), Argument(image)};
        memcpy(arguments[1].data.get(), given, sizeof given);
        for (int which : {0, 1}) {
          const Argument& a = arguments[2 + which];
          // In 1d arrays the next eight texels are the next layer, whose values start 64 higher.
          const int row = kind.axes == 1 ? kSide * kSide : kSide;
          for (size_t i = 0; i < a.size / a.width; ++i) {
            // Element 77 is channel 1 of texel 19, which is (3, 2) in a 2d image: 1 + 2 * 8 + 3 +
            // 1000 = 1020, ValueAt's 20 and the channel's 1000.
            const int value = 1 + i / 4 / kSide * row + i / 4 % kSide + i % 4 * 1000 + which * 5000;
            const float number = value;
            memcpy(a.data.get() + i * a.width, isInteger ? static_cast<const void*>(&value) : &number, a.width);
          }
        }
        try {
          sctest::NamedSwitches switches;
          if (family % 3 == 0) switches.TurnOn("DirectRoute");
          // "f32" and "f32 of two" get different levels on the same family, so both levels are run
          // on each.
          GpuKernel kernel(family, il, (family + chooses) % 2 ? "-O0" : "-O2", switches);
          kernel.layout.images = {{2, {false, 0}}, {3, {false, 1}}};
          // Without Linear the nearest texel comes back unmixed, which allows exact comparison.
          // ClampToEdge matches the clamping in ValueAt.
          kernel.layout.samplers = {{0, sctest::ImageModel::Normalized | sctest::ImageModel::ClampToEdge}};
          kernel.run(arguments, {kLanes, 1, 1}, {kLanes, 1, 1});
        } catch (const std::exception& problem) {
          ADD_FAILURE() << where << ": " << problem.what();
          // After a failed run the results mean nothing, so they aren't compared.
          continue;
        }
        for (size_t i = 0; i < expected.size(); ++i) {
          float found;
          int32_t whole;
          // The result buffer is declared as floats but holds whatever bits were stored, so
          // integer reads are taken from the same four bytes.
          memcpy(&found, arguments[0].data.get() + 4 * i, 4), memcpy(&whole, &found, 4);
          EXPECT_EQ(expected[i], isInteger ? whole : found)
              << reads[i / 4 / kLanes] << ", lane " << i / 4 % kLanes << ", channel " << i % 4 << where;
        }
      }
    }
}
