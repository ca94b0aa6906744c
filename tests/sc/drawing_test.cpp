// Vertex and pixel programs: what the client learns about them, and programs that no one has thought of. Pictures are
// text cases, in drawings/.
#include <fstream>
#include <functional>
#include <iterator>
#include <map>
#include <random>

#include "random_cases.h"
#include "sc/core/switch_list.h"
#include "sc/families.h"
#include "sc/il/layout.h"
#include "sc/il_translation.h"
#include "sc/random_il.h"
#include "sc/target/target_constants.h"
#include "tools/drawing.h"

namespace {

// Hands v0 on as the position and v1 as generic output 1. Pixel programs that follow it find the
// latter in their own v1, as the numbers match.
const std::string kVertex =
    "il_vs_2_0\ndcl_input_generic v0\ndcl_input_generic v1\ndcl_output_position o0\ndcl_output_generic o1\n"
    "mov o0, v0\nmov o1, v1\nend\n";
const std::string kPixel = "il_ps_2_0\ndcl_input_generic_interp(linear) v1\ndcl_output_generic o0\nmov o0, v1\nend\n";

// Positions and the generic input of one triangle that is large enough to cover the whole picture.
// The second argument runs from 0 to 16 along both edges, so in a picture four pixels wide the
// centres see x = 1, 3, 5 and 7. Tests whose vertex program has no v1 drop it, as arguments are
// given in order.
std::vector<Argument> Triangle() {
  return {Argument("f32[]:-1,-1,0,1,3,-1,0,1,-1,3,0,1"), Argument("f32[]:0,0,0,1,16,0,0,1,0,16,0,1")};
}

TEST(Drawing, WhatTheClientLearns) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    SCOPED_TRACE(family);
    // Position, point size and clip distances each have an export of their own; pixels may read the last ones, too. v1
    // isn't fetched.
    const Drawing positions(family,
                            "il_vs_2_0\ndcl_input_generic v0\ndcl_input_generic v1\ndcl_input_generic v2\n"
                            "dcl_output_position o0\ndcl_output_generic o1\ndcl_output_pointsize o2\n"
                            "dcl_output_clipdistance o3.xy__\nmov o0, v0\nmov o1, v2\nmov o2.x, v0.x\nmov o3.xy, v2.xy\nend\n" +
                                kPixel, {});
    const SCShaderOutputVS& vertex = positions.vertexRecord();
    EXPECT_EQ(0x01610003u, vertex.PA_CL_VS_OUT_CNTL);
    EXPECT_EQ(0x444u, vertex.SPI_SHADER_POS_FORMAT);
    EXPECT_EQ(2u, vertex.SPI_VS_OUT_CONFIG);
    // Two of the three declared inputs are listed, since no instruction reads v1.
    ASSERT_EQ(2u, vertex.inputCount);
    EXPECT_EQ(0x304F0006u, vertex.inputMapping[0]);
    EXPECT_EQ(0x308F0206u, vertex.inputMapping[1]);

    const Drawing depth(family, kVertex + "il_ps_2_0\ndcl_output_generic o0\ndcl_output_generic o2\n"
                                          "dcl_literal l0, 0, 0, 0, 0\nmov oDepthLE, l0.x\nmov o0, l0\nmov o2, l0\nend\n", {});
    EXPECT_EQ(0x2011u, depth.pixelRecord().DB_SHADER_CONTROL);
    EXPECT_EQ(1u, depth.pixelRecord().SPI_SHADER_Z_FORMAT);
    // The mask has four bits for each target. Targets 0 and 2 are written and 1 isn't, which gives
    // 0xF0F.
    EXPECT_EQ(0xF0Fu, depth.pixelRecord().CB_SHADER_MASK);
  }
}

// Others see what a pixel stores, even if something lies in front of it; unless the program wants the depth test first.
TEST(Drawing, HiddenPixelsThatStore) {
  // The second case adds only the store to the first, and the third only the flags to the second,
  // so each difference between the expected values has one cause.
  const struct {
    const char *flags, *code;
    uint32_t expected;
  } cases[] = {{"", "", 0x10}, {"", "uav_add_id(0) l0.x, l0.y\n", 0x200},
               {"dcl_global_flags forceEarlyDepthStencil\ndcl_global_flags enableDoubleOps\n",
                "uav_add_id(0) l0.x, l0.y\n", 0x1410}};
  for (const auto& c : cases) {
    const Drawing drawing(5, kVertex + "il_ps_2_0\n" + c.flags + "dcl_raw_uav_id(0)\ndcl_output_generic o0\n"
                             "dcl_literal l0, 0, 1, 0, 0\nmov o0, l0\n" + c.code + "end\n", {});
    EXPECT_EQ(c.expected, drawing.pixelRecord().DB_SHADER_CONTROL) << c.flags << c.code;
  }
}

// Two programs that compute the position alike must agree on its bits, whatever they may do to other values.
TEST(Drawing, SamePosition) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    auto run = [&](const char* other) {
      // Each z is -0, which tells whether an addition of 0 took place: -0 + 0 is +0, but a
      // compiler that simplifies x + 0 to x leaves the sign bit set.
      std::vector<Argument> arguments = {Argument("f32[]:-1,-1,-0,1,3,-1,-0,1,-1,3,-0,1")};
      Drawing drawing(family, std::string("il_vs_2_0\ndcl_global_flags refactoringAllowed\ndcl_input_generic v0\n"
                                          "dcl_output_position o0\ndcl_output_generic o1\ndcl_literal l0, 0, 0, 0, 0\n"
                                          "add o0, v0, l0\n") + other + "end\n" + kPixel, {});
      drawing.draw(arguments);
      // Channel 2 of the first lane, from the position and then from the parameter. The exports
      // come in this order.
      return std::make_pair(drawing.vertexExports.at(0).values[2][0], drawing.vertexExports.at(1).values[2][0]);
    };
    const uint32_t kMinusZero = 0x80000000;
    // The position keeps its addition, so its z is +0, though refactoring is allowed. In the
    // parameter -0 survives, here because v0 is copied and in the next two cases because the
    // addition is simplified away.
    EXPECT_EQ(std::make_pair(0u, kMinusZero), run("mov o1, v0\n")) << family;
    EXPECT_EQ(std::make_pair(0u, kMinusZero), run("mul r0, v0, v0\nadd r0.z, v0, l0\nmov o1, r0\n")) << family;
    // Other values only if the program asks for it.
    const std::string sum = "mul_ieee r0, v0, v0.wwww\nadd r0, r0, l0\n";
    EXPECT_EQ(std::make_pair(0u, kMinusZero), run((sum + "mov o1, r0\n").c_str())) << family;
    // The value is the same as in the line before, but invariant_mov makes the program keep the
    // addition, and -0 turns into +0.
    EXPECT_EQ(std::make_pair(0u, 0u), run((sum + "invariant_mov o1, r0\n").c_str())) << family;
  }
}

// The hardware waits for a parameter, unless the client knows better.
TEST(Drawing, PositionAlone) {
  for (bool alone : {false, true}) {
    Drawing::Settings settings;
    if (alone) settings.switches.TurnOn("NoDummyExports");
    std::vector<Argument> arguments = {Triangle()[0]};
    Drawing drawing(5, "il_vs_2_0\ndcl_input_generic v0\ndcl_output_position o0\nmov o0, v0\nend\n"
                       "il_ps_2_0\ndcl_output_generic o0\nmov o0, vWinCoord\nend\n", settings);
    drawing.draw(arguments);
    // The vertex program has no output besides the position. The second export is the parameter
    // that the hardware waits for, and the option leaves it out.
    EXPECT_EQ(alone ? 1u : 2u, drawing.vertexExports.size());
    EXPECT_EQ(alone, drawing.vertexRecord().noExports);
  }
}

// A program without outputs still tells which pixels are left: their depth counts.
TEST(Drawing, DiscardsWithoutOutputs) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    std::vector<Argument> arguments = Triangle();
    Drawing drawing(family, kVertex + "il_ps_2_0\ndcl_input_generic_interp(linear) v1\ndcl_literal l0, 2.0, 0, 0, 0\n"
                                      "lt r0.x, v1.x, l0.x\ndiscard_logicalnz r0.x\nend\n", {});
    drawing.draw(arguments);
    ASSERT_EQ(1u, drawing.pixelExports.size());
    const sctest::Executor::Export& last = drawing.pixelExports[0];
    // The last export must carry the mask of the pixels that are left and the mark that it is the
    // last, even though it enables no channel.
    EXPECT_TRUE(last.done && last.validMask);
    EXPECT_EQ(0u, last.enabled);
    // In the picture of 4 by 4 pixels, v1.x is 1, 3, 5 and 7 by column. The program discards where
    // it is below 2, so one column of 4 goes and 12 pixels stay.
    EXPECT_EQ(12, __builtin_popcountll(last.lanes)) << family;
  }
}

// Some values differ by the sample: then the client must run the program for each.
TEST(Drawing, SampleRate) {
  // The position has a field of its own: 0 for the pixel's centre, 1 for the centroid and 2 for
  // the sample. It stays 0 if another input asks for samples, while bySample is true for any input
  // that differs by the sample.
  const struct {
    const char* text;
    bool bySample;
    uint32_t position;
  } cases[] = {
      {"dcl_input_generic_interp(linear) v1\nmov o0, v1\n", false, 0},
      {"dcl_input_generic_interp(linear_sample) v1\nmov o0, v1\n", true, 0},
      {"dcl_input_generic_interp(linear_noperspective_sample) v1\nmov o0, v1\n", true, 0},
      {"dcl_input_sampleindex v1\nmov o0, v1.x\n", true, 0},
      {"dcl_input_position_interp(linear_noperspective) v1\nmov o0, v1\n", false, 0},
      {"dcl_input_position_interp(linear_noperspective_centroid) v1\nmov o0, v1\n", false, 1},
      {"dcl_input_position_interp(linear_noperspective_sample) v1\nmov o0, v1\n", true, 2},
  };
  for (const auto& c : cases) {
    const Drawing drawing(5, kVertex + "il_ps_2_0\ndcl_output_generic o0\n" + c.text + "end\n", {});
    EXPECT_EQ(c.bySample, drawing.pixelRecord().runAtSampleRate) << c.text;
    EXPECT_EQ(c.position, drawing.pixelRecord().posFloatLocation) << c.text;
  }
}

TEST(Drawing, CubesAreListed) {
  const std::string type = "_type(cubemap)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)\n";
  const Drawing drawing(5, kVertex + "il_ps_2_0\ndcl_input_generic_interp(linear) v1\ndcl_output_generic o0\n"
                           "dcl_resource_id(3)" + type + "dcl_resource_id(4)" + type + "dcl_resource_id(40)" + type +
                           "sample_resource(3)_sampler(0) r0, v1\nresinfo_resource(4) r1, r0.x\n"
                           "sample_resource(40)_sampler(0) r2, v1\nadd r0, r0, r1\nadd o0, r0, r2\nend\n", {});
  // Only bit 3 is set: resource 3 is sampled, while resource 4 is merely asked for its size.
  // Resource 40 is sampled too, but leaves no bit in the mask.
  EXPECT_EQ(0b1000u, drawing.pixelRecord().dx9TexCubeMask);
}

// What IL text has no words for: outputs and inputs of 16 bits, and texels that are scaled by what the driver knows.
TEST(Drawing, HalvesAndScaledTexels) {
  const std::string text =
      "il_vs_2_0\ndcl_global_flags enableDoubleOps\ndcl_input_generic v0\ndcl_input_generic v1\n"
      "dcl_output_position o0\ndcl_output_generic o1\nmov o0, v0\nf2f16 r0, v1\nmov o1, r0\nend\n"
      "il_ps_2_0\ndcl_global_flags enableDoubleOps\ndclpt_type(2d)_coordmode(normalized)_stage(0)\n"
      "dcl_input_generic_interp(linear) v1\ndcl_output_generic o0\ndcl_literal l0, 0.125, 0.25, 0, 0\n"
      "mov o0.xy, v1\ninterp_mov_p1 r1, v1\nmov o0.z, r1.x\n"
      "sample_resource(0)_sampler(0) r2, l0.xy00\nf2f16 r2, r2\nmov o0.w, r2.y\nend\n";
  Drawing::Settings settings;
  // Extra bits for the words of the translated IL, chosen by opcode, for properties that its text
  // can't express.
  settings.tokenBits = {{sc::il::IL_dcl_input, 1 << 24}, {sc::il::IL_dclpt, 1 << 29}};
  // Takes settings by reference: bits and formats that are set further down count in later calls,
  // without another lambda.
  auto draw = [&](uint32_t family) {
    std::vector<Argument> arguments = Triangle();
    arguments.push_back(Argument("f32image2d[4,3]:0,1,2,3,4,5"));
    return Drawing(family, text, settings).draw(arguments);
  };
  EXPECT_THROW(draw(3), std::runtime_error);   // which has none, and the program doesn't expect that
  // With these two bits added, the same program compiles for each family, also for family 3, which
  // has just refused it.
  settings.tokenBits.push_back({sc::il::IL_dcl_output, 1 << 21});
  settings.tokenBits.push_back({sc::il::IL_dcl_global_flags, 1 << 20});
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t format : {4, 9}) {
      settings.format = format;
      // The 43 characters are the title and the first row: 7 and 4 times 9. In each pixel the
      // first two numbers are v1 at its centre, and 16 is x of the triangle's second vertex, which
      // interp_mov_p1 reads without interpolation.
      EXPECT_EQ("color0\n1,7,16,2 3,7,16,2 5,7,16,2 7,7,16,2\n", draw(family).substr(0, 43)) << family;
    }
}

// A driver goes by the records alone: with a wrong field, a picture is another one, or there is none.
TEST(Drawing, FieldsThatMatter) {
  using Record = SCShaderOutput;
  // These casts aren't checked. They hold because a change is applied only to the record whose
  // shaderKind is the case's stage.
  auto vertex = [](Record* r) { return static_cast<SCShaderOutputVS*>(r); };
  auto pixel = [](Record* r) { return static_cast<SCShaderOutputPS*>(r); };
  auto hull = [](Record* r) { return &static_cast<SCShaderOutputHS*>(r)->hull; };
  auto geometry = [](Record* r) { return &static_cast<SCShaderOutputGS*>(r)->geometry; };
  // The small triangle covers half of the picture, so that a second stream has room beside it; the
  // whole one covers all of it.
  const std::string small = "f32[]:-1,-1,0,1,0,-1,0,1,-1,1,0,1", whole = "f32[]:-1,-1,0,1,3,-1,0,1,-1,3,0,1";
  // One row is one field: which program and positions to draw, the stage whose record is changed,
  // and a change that must be noticed. The settings that only a few rows need stand last and have
  // defaults.
  const struct {
    const char *name, *picture;
    std::string positions;
    uint32_t family, stage, stageFlags;
    Drawing::Settings::Words words;
    std::function<void(Record*)> change;
    uint32_t samples = 1;
    bool together = false;
  } cases[] = {
      {"which streams are drawn", "two_streams", small, 3, SCStageGS, 0, {{3681, 2}, {3682, 3}},
       [&](Record* r) { geometry(r)->copyShader.VGT_STRMOUT_CONFIG = 1; }},
      {"what a geometry program gives", "primitives", whole, 3, SCStageGS, 0, {},
       [&](Record* r) { geometry(r)->VGT_GS_OUT_PRIM_TYPE = 2; }},
      {"registers of a geometry program", "patches_into_geometry", "f32[280]:0", 3, SCStageGS, 0, {},
       [&](Record* r) { geometry(r)->vgprCompCnt = 0; }},
      {"local memory in front of a hull program", "channel_of_point", whole, 3, SCStageVS, 0, {},
       [&](Record* r) { vertex(r)->SPI_SHADER_PGM_RSRC2_VS &= 127; }},
      {"local memory in front of a geometry program", "patches_into_geometry", "f32[280]:0", 3, SCStageVS, SCStageFlagGsOnChip, {},
       [&](Record* r) { vertex(r)->SPI_SHADER_PGM_RSRC2_VS &= 127; }},
      {"registers of a vertex program", "valid_vertices", whole, 7, SCStageVS, 0, {},
       [&](Record* r) { vertex(r)->inputMapping[0] += 1 << 20; }},
      {"factors of patches", "channel_of_point", whole, 3, SCStageHS, 0, {}, [&](Record* r) { hull(r)->cpStride = 0; }},
      {"where a pixel's position lies", "pixel_values", whole, 3, SCStagePS, 0, {},
       [&](Record* r) { pixel(r)->SPI_PS_INPUT_ADDR &= ~0x100u; }},
      {"the stencil operation's value", "pixel_values", whole, 3, SCStagePS, 0, {},
       [&](Record* r) { pixel(r)->DB_SHADER_CONTROL &= ~6u; }},
      {"coordinates on a point", "primitives", whole, 3, SCStagePS, 0, {},
       [&](Record* r) { pixel(r)->SPI_PS_IN_CONTROL &= ~64u; }},
      {"parameters that are halves", "halves", whole, 7, SCStageVS, 0, {},
       [&](Record* r) { vertex(r)->outputMapping[0][0] ^= 1 << 24; }},
      {"what the last stream gives", "fourth_stream", small, 3, SCStageGS, 0, {{3681, 2}, {3682, 9}},
       [&](Record* r) { geometry(r)->VGT_GS_OUT_PRIM_TYPE += 3 << 22; }},                    // one, two bits further up
      {"where a pixel's position is taken", "window_position", "f32[]:-1,-1,0,1,0.5,-1,0,1,-1,0.5,0,1", 3, SCStagePS, 0, {},
       [&](Record* r) { pixel(r)->posFloatLocation = 1; }, 4},
      {"weights that the chip always wants", "pixel_values", whole, 3, SCStagePS, 0, {},
       [&](Record* r) { pixel(r)->SPI_PS_INPUT_ADDR &= ~0x7Fu; }},
      {"registers of both halves", "patches_into_geometry", "f32[280]:0", 7, SCStageVS, 0, {},
       [&](Record* r) { static_cast<SCShaderOutputEsGs*>(r)->geometry.SPI_SHADER_PGM_RSRC2_GS &= ~62u; }, 1, true},
      {"user data of both halves", "patches_into_geometry", "f32[280]:0", 7, SCStageVS, 0, {},
       [&](Record* r) { --r->userElementCount; }, 1, true}};
  for (const auto& c : cases) {
    std::ifstream file(TEST_DATA "/drawings/" + std::string(c.picture) + ".test");
    const std::string text{std::istreambuf_iterator<char>(file), {}};
    // Draws the case's program with the record as it is or changed. A drawing that throws becomes
    // text, since a wrong field may as well leave no picture at all.
    auto draw = [&](bool isChanged) -> std::string {
      Drawing::Settings settings;
      settings.width = 14;
      settings.stageFlags = c.stageFlags, settings.words = c.words;
      settings.samples = c.samples, settings.together = c.together;
      settings.changeRecord = [&](Record* r) { if (isChanged && r->shaderKind == c.stage) c.change(r); };
      std::vector<Argument> arguments = {Argument(c.positions), Argument("f32[12]:1")};
      try {
        return Drawing(c.family, text, settings).draw(arguments);
      } catch (const std::exception& problem) {
        return std::string("no picture: ") + problem.what();
      }
    };
    const std::string right = draw(false);
    // The unchanged record must give a real picture. Otherwise two different error messages would
    // pass as a difference.
    EXPECT_EQ("color0", right.substr(0, 6)) << c.name;
    EXPECT_NE(right, draw(true)) << c.name;
  }
}

// What clients may ask for changes a program's code or its record. That pictures stay, pipelines_test.cpp shows.
TEST(Drawing, OptionsHaveAnEffect) {
  const std::string geometry = "il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\n"
                               "dcl_max_output_vertex_count(2)\ndcl_output_position o0\nmov o0, v[0][0]\nemit\nemit\nemit\nend\n",
                    hull = "il_hs_2_0\ndcl_num_icp 3\ndcl_num_ocp 3\ndcl_ts_domain_tri\ndcl_ts_partition_integer\n"
                           "dcl_ts_output_primitive_triangle_cw\nhs_cp_phase\ndcl_output_generic o0\nmov o0, vicp[1][0]\nendphase\n"
                           "hs_fork_phase 1\ndcl_output_edge_tessfactor o0.x\ndcl_literal l9, 1.0, 0, 0, 0\nmov o0.x, l9.x\n"
                           "endphase\nend\nil_ds_2_0\ndcl_output_position o0\nadd o0, vicp[0][0], vpc[0]\nend\n",
                    front = "il_vs_2_0\ndcl_input_generic v0\ndcl_output_position o0\nmov o0, v0\nend\n";
  // Each option is paired with a program that contains what the option acts on, patches or emitted
  // vertices.
  const std::pair<const char*, const std::string*> cases[] = {{"HS_ICP_NUM_BY_USER_DATA", &hull},
                                                              {"HS_REMOVE_TESS_FACTOR_WRITES", &hull},
                                                              {"HS_OFFCHIP_SKIP_DATA_COPYING_FOR_CULLED_PATCHES", &hull},
                                                              {"ESKEL_SPI_NULL_WAVE_WORKAROUND_BUG335260", &hull},
                                                              {"SIMPLIFY_DS_USING_KNOWN_PATCH_INFO", &hull},
                                                              {"ESKEL_GS_MAX_EMIT_VERTEX_CONTROL", &geometry},
                                                              {"AVOID_LDS_BANK_CONFLICT_ONCHIP_GS", &geometry}};
  for (const auto& [name, program] : cases) {
    Drawing::Settings settings;
    // Both flags are set for all cases, because some options matter only when patches go off the
    // chip or when geometry stays on it.
    settings.stageFlags = SCStageFlagOffChipLds2 | SCStageFlagGsOnChip;
    // Reads settings anew at each call, so the second call sees the option. An option may show in
    // the code or in the records alone, so both are joined into one text.
    auto all = [&] {
      const Drawing drawing(5, front + *program + kPixel, settings);
      return drawing.listing() + drawing.records();
    };
    const std::string before = all();
    // Stops at a name that isn't accepted, before the comparison below would blame the option for
    // having no effect.
    ASSERT_TRUE(settings.switches.TurnOn(name)) << name;
    EXPECT_NE(before, all()) << name;
  }
}

// Clients count pixels as old programs do by bits that IL's text doesn't have.
TEST(Drawing, WhereThePositionBegins) {
  const std::string program = "il_vs_2_0\ndcl_input_generic v0\ndcl_output_position o0\nmov o0, v0\nend\n"
                              "il_ps_2_0\ndcl_input_position v0\ndcl_output_generic o0\nmov o0.xy, v0\nend\n";
  // The first pixel as the program sees it under each bit. Without one, it is the pixel's centre,
  // 0.5,0.5; the others move the origin, turn y round or count from whole numbers.
  const std::pair<uint32_t, const char*> cases[] = {{0, "0.5,0.5"}, {1 << 25, "100.5,200.5"}, {1 << 26, "0.5,-0.5"}, {1 << 27, "1,1"}};
  for (const auto& [bits, first] : cases) {
    Drawing::Settings settings;
    settings.tokenBits = {{sc::il::IL_dcl_input, bits}};
    std::vector<Argument> arguments = {Triangle()[0]};
    // The length is 7 for the title, then the expected text and one space. The space ensures that
    // the pixel ends there, so that 0.5 isn't found at the beginning of a longer number.
    EXPECT_EQ(std::string("color0\n") + first + " ", Drawing(5, program, settings).draw(arguments).substr(0, 8 + strlen(first)));
  }
}

// Colours of 16 bits are brought into the client's format behind the last instruction. Two targets may have the same
// ones.
TEST(Drawing, OneValueForTwoTargets) {
  // The program ends without an output and without `end`. The lambda below adds one or two
  // outputs, so that all variants share the same values in r0.
  const std::string program =
      "il_vs_2_0\ndcl_global_flags enableDoubleOps\ndcl_input_generic v0\ndcl_output_position o0\nmov o0, v0\nend\n"
      "il_ps_2_0\ndcl_global_flags enableDoubleOps\ndcl_output_generic o0\ndcl_output_generic o1\n"
      "dcl_literal l0, 0.25, 0.125, 1.0, 0.5\nmul r0, vWinCoord, l0\nadd r0.z, r0.x, r0.y\nf2f16 r0, r0\n";
  Drawing::Settings settings;
  settings.tokenBits = {{sc::il::IL_dcl_output, 1 << 21}, {sc::il::IL_dcl_global_flags, 1 << 20}};
  const std::string first = "mov o0, r0\n";
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t format : {1, 2, 3, 4, 5, 6, 9}) {
      settings.format = format;
      // Compiles anew for each set of outputs, with the format that is set at that moment.
      auto draw = [&](const std::string& outputs) {
        std::vector<Argument> arguments = {Triangle()[0]};
        return Drawing(family, program + outputs + "end\n", settings).draw(arguments);
      };
      // The second target takes the same register, once as it is and once with its channels
      // swapped. Converted values of the first target may be used again only where the order
      // agrees.
      for (const std::string second : {"mov o1, r0\n", "mov o1, r0.yxwz\n"})
        EXPECT_EQ(draw(first) + draw(second), draw(first + second)) << family << " " << format;
    }
}

// A client may choose colours' formats after the compile: it replaces words of the code.
TEST(Drawing, FormatsChosenLater) {
  // Compiles once for a known format and once for a format that is put in afterwards. Both must
  // draw the same, in each family and for each of the seven formats.
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t format : {1, 2, 3, 4, 5, 6, 9}) {
      Drawing::Settings settings;
      settings.format = format;
      std::vector<Argument> arguments = Triangle();
      const std::string expected = Drawing(family, kVertex + kPixel, settings).draw(arguments);
      // From here on the same settings compile without the format, and it is filled in later by
      // replacing words of the code.
      settings.patchesLater = true;
      EXPECT_EQ(expected, Drawing(family, kVertex + kPixel, settings).draw(arguments)) << family << " " << format;
    }
}

// Halves that share a register leave as they are, if the client wants that, whatever format it chooses later.
TEST(Drawing, HalvesThatShareARegister) {
  const std::string program =
      "il_vs_2_0\ndcl_global_flags enableDoubleOps\ndcl_input_generic v0\ndcl_output_position o0\nmov o0, v0\nend\n"
      "il_ps_2_0\ndcl_global_flags enableDoubleOps\ndcl_output_generic o0\ndcl_output_generic o1\n"
      "dcl_literal l0, 0.125, 0.0625, 1.0, 0.5\nmul r0, vWinCoord, l0\nf2f16 r0, r0\nf16add r1, r0, r0\nf16mul r2, r0, r1\n"
      "mov o0, r1\n";
  Drawing::Settings settings;
  settings.width = 8;
  settings.tokenBits = {{sc::il::IL_dcl_output, 1 << 21}, {sc::il::IL_dcl_global_flags, 1 << 20}};
  settings.patchesLater = true;
  // A copy taken after all common settings are made, so that the two differ in nothing but the
  // option.
  Drawing::Settings shared = settings;
  shared.switches.TurnOn("GALVOR_EXPORT_D16");
  // The variants cover an output in order, one that swaps halves between registers, one that takes
  // only the upper pair, and one whose channels come from two values with a gap in between.
  for (const char* second : {"mov o1, r2\n", "mov o1, r2.zyxw\n", "mov o1.xy, r2.zw\n", "mov o1.x, r2.w\nmov o1.zw, r1.xyxy\n"}) {
    const std::string text = program + second + "end\n";
    // The option must change the code, or the comparison of pictures would prove nothing. This is
    // asked of family 7 only, while the pictures must agree in all families.
    EXPECT_NE(Drawing(7, text, settings).listing(), Drawing(7, text, shared).listing()) << second;
    for (uint32_t family = 1; family <= kFamilyCount; ++family)
      for (uint32_t format = 0; format < 10; ++format) {
        if (format == 7 || format == 8) continue;          // integers
        // Both settings get the format, as the copy no longer follows the first one.
        settings.format = shared.format = format;
        std::vector<Argument> arguments = {Triangle()[0]};
        EXPECT_EQ(Drawing(family, text, settings).draw(arguments), Drawing(family, text, shared).draw(arguments))
            << family << " " << format << second;
      }
  }
}

TEST(Drawing, OutputsInMemory) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    Drawing::Settings settings;
    std::vector<Argument> arguments = Triangle();
    // Draws the triangle and returns what arrived in buffer 0. The strides are in dwords: two
    // channels of three vertices with stride 2 give six floats. Settings are captured by
    // reference, so the declarations of the last call also hold for the drawings behind it.
    auto write = [&](std::vector<SCStreamOutDecl> declared, uint32_t stride) {
      settings.streamOut = declared, settings.streamOutStrides[0] = stride;
      Drawing drawing(family, kVertex + kPixel, settings);
      drawing.draw(arguments);
      return drawing.streamOut[0];
    };
    // Mask 3 picks x and y of generic output 1 for each of the three vertices. In the second
    // check, mask 9 picks x and w, which are packed into dwords 0 and 1, and x of the position
    // goes to dword 2: the first vertex gives 0, 1, -1.
    EXPECT_EQ((std::vector<float>{0, 0, 16, 0, 0, 16}), write({{1, 0, 0, 0, 3, 0, 0}}, 2)) << family;
    // Channels with a gap between them, and the position.
    EXPECT_EQ((std::vector<float>{0, 1, -1, 16, 1, 3, 0, 1, -1}), write({{1, 0, 0, 0, 9, 0, 0}, {0, 2, 0, 0, 1, 0, 0}}, 3));
    // Halves share a dword: 16.0 is 0x4C00.
    EXPECT_EQ((std::vector<float>{0, 0x4C00 * 0x1p-149f, 0x1p25f}), write({{1, 0, 0, 0, 3, 0, 1}}, 1)) << family;
    // Where the offset alone may lead behind the buffer's end, the program looks itself.
    settings.switches.TurnOn("RangeCheckVectorMemory");
    // The option changes how the program guards the buffer's end and not what is stored, so this
    // is the first check again.
    EXPECT_EQ((std::vector<float>{0, 0, 16, 0, 0, 16}), write({{1, 0, 0, 0, 3, 0, 0}}, 2)) << family;
    // Looks for the instruction that skips the stores, to show that the guard is really part of
    // the code.
    EXPECT_NE(std::string::npos, Drawing(family, kVertex + kPixel, settings).listing().find("s_setvskip")) << family;
    // Nothing is drawn, if the client doesn't say what.
    settings.words = {{3681, 0}};
    Drawing drawing(family, kVertex + kPixel, settings);
    EXPECT_EQ("no pixel", drawing.draw(arguments).substr(0, 8)) << family;
    // Three vertices with two floats each reach the buffer, although no pixel is drawn: storing
    // doesn't depend on the stream that is drawn.
    EXPECT_EQ(6u, drawing.streamOut[0].size());
  }
}

// How much is loaded before a position is known, and for the rest.
TEST(Drawing, WhatVerticesLoad) {
  // Two loads of different size, of which r1 goes into the position and r2.x into a parameter, so
  // that neither can be counted in the wrong place.
  const Drawing drawing(5, "il_vs_2_0\ndcl_raw_uav_id(0)\ndcl_input_generic v0\ndcl_input_vertexid v1\n"
                           "dcl_output_position o0\ndcl_output_generic o1\ndcl_literal l0, 4, 64, 0, 0\n"
                           "ishl r0.x, v1.x, l0.x\niadd r0.y, r0.x, l0.y\nuav_raw_load_id(0) r1, r0.x\n"
                           "uav_raw_load_id(0) r2.x, r0.y\nadd o0, v0, r1\nmov o1.x, r2.x\nend\n" + kPixel, {});
  // Four channels of 4 bytes are loaded for the position, and one channel for the parameter. The
  // fetched input v0 isn't part of the sum.
  EXPECT_EQ(16u, drawing.vertexRecord().stats.uNumPosFetchBytes);
  EXPECT_EQ(4u, drawing.vertexRecord().stats.uNumParamFetchBytes);
}

// Whether a geometry program sends all of its vertices to one viewport.
TEST(Drawing, ViewportsOfEmittedVertices) {
  // Copies one input vertex per round while r0.x counts from 0 to 2, as l0.y is 3. The cases put
  // the viewport between the two halves of the loop, in front of the emit.
  const std::string loop = "whileloop\nige r0.y, r0.x, l0.y\nbreak_logicalnz r0.y\nmov o0, v[r0.x][0]\n",
                    next = "emit\niadd r0.x, r0.x, l0.x\nendloop\n";
  // A viewport set once, or set to the same constant in each round, is one for all vertices.
  // Setting it anew between two emits, or from the counter, makes it differ.
  const struct { std::string body; bool isOne; } cases[] = {
      {"mov o1.x, vPrimIndex.x\nmov o0, v[0][0]\nemit\nmov o0, v[1][0]\nemit\n", true},
      {"mov o1.x, vPrimIndex.x\nmov o0, v[0][0]\nemit\nmov o1.x, l0.x\nemit\n", false},
      {loop + "mov o1.x, l0.x\n" + next, true},
      {loop + "mov o1.x, r0.x\n" + next, false},
  };
  for (const auto& c : cases) {
    const Drawing drawing(5, kVertex + "il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\n"
                             "dcl_max_output_vertex_count(3)\ndcl_output_position o0\n"
                             "dcl_output_viewport_array_index o1\ndcl_literal l0, 1, 3, 0, 0\nmov r0, l0.zzzz\n" +
                             c.body + "end\n" + kPixel, {});
    EXPECT_EQ(c.isOne, drawing.geometryRecord().geometry.keepReuseWithVPAI) << c.body;
  }
}

// The last family has one channel for layer and viewport. A client may want viewports that aren't there to be the
// first.
TEST(Drawing, ViewportInOneChannel) {
  // The viewport lies above the layer from bit 16 on: 3 gives 3 << 16 | 5 = 0x30005. Of 20, which
  // is 0x14, only the low four bits stay, and 4 gives 0x40005; with the option, 20 becomes
  // viewport 0 and only the layer 5 is left.
  const struct {
    const char *viewport, *option;
    uint32_t expected;
  } cases[] = {{"3", nullptr, 0x30005}, {"20", nullptr, 0x40005}, {"20", "ViewportIndexZero", 5}, {"3", "ViewportIndexZero", 0x30005}};
  for (const auto& c : cases) {
    Drawing::Settings settings;
    if (c.option) settings.switches.TurnOn(c.option);
    std::vector<Argument> arguments = Triangle();
    Drawing drawing(7, "il_vs_2_0\ndcl_input_generic v0\ndcl_output_position o0\ndcl_output_rendertarget_array_index o1\n"
                       "dcl_output_viewport_array_index o2\ndcl_literal l0, 5, " + std::string(c.viewport) +
                       ", 0, 0\nmov o0, v0\nmov o1.x, l0.x\nmov o2.x, l0.y\nend\n" + kPixel, settings);
    drawing.draw(arguments);
    // Target 12 holds the position and 13 the second export of that kind, whose channel z carries
    // both numbers.
    ASSERT_EQ(13u, drawing.vertexExports.at(1).target);
    EXPECT_EQ(c.expected, drawing.vertexExports[1].values[2][0]) << c.viewport;
  }
}

// ---- Geometry programs

const std::string kOneInput = "il_vs_2_0\ndcl_input_generic v0\ndcl_output_position o0\nmov o0, v0\nend\n";
// Puts a geometry program between the vertex program with one output and kPixel. The body declares
// its own outputs, and `most` is the number of vertices that it declares as its maximum. As
// kOneInput passes only a position, v[i][0] is the input with data.
std::string Geometry(const std::string& body, uint32_t most) {
  return kOneInput + "il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\n"
                     "dcl_max_output_vertex_count(" + std::to_string(most) + ")\n" + body + "end\n" + kPixel;
}

TEST(Drawing, WhatTheClientLearnsOfGeometry) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    const Drawing drawing(family, Geometry("dcl_output_position o0\ndcl_output_generic o1\nmov o0, v[1][3]\nmov o1, v[1][3]\n"
                                           "emit\n", 8), {});
    const SCGeometryPart& record = drawing.geometryRecord().geometry;
    EXPECT_EQ(0x00820202u, record.VGT_GS_OUT_PRIM_TYPE);
    // Two outputs of four channels make 8 dwords per vertex, and the declared maximum of 8
    // vertices makes 64, although the program emits just one.
    EXPECT_EQ(64u, record.gsVsRingItemSize);
    EXPECT_EQ(8u, record.streamVertexSize[0]);
    // Both instructions read the same input, so it is listed once: vertex 1 in the lowest byte,
    // register 3 in the next, and the mask F of all four channels above.
    ASSERT_EQ(1u, record.inputs.count);
    EXPECT_EQ(0x000F0301u, record.inputs.entries[0]);
  }
}

// Six vertices where there is room for four: the last ones cost nothing.
TEST(Drawing, EmitsBeyondTheMaximum) {
  std::string body = "dcl_output_position o0\n";
  // Six emits with the vertices 0, 1, 2, 0, 1, 2, while the program declares a maximum of 4.
  for (int i = 0; i < 6; ++i) body += "mov o0, v[" + std::to_string(i % 3) + "][0]\nemit\n";
  for (const char* option : {"", "AnalyseEmits"}) {
    Drawing::Settings settings;
    // Without the option, level 2 has to find the emits that are too many; with it, level 0 must
    // do so. Both are held to the same counts.
    settings.level = *option ? 0 : 2;
    if (*option) settings.switches.TurnOn(option);
    const std::string text = Drawing(5, Geometry(body, 4), settings).listing();
    uint32_t emits = 0, stores = 0;
    for (size_t at = 0; (at = text.find("gs, emit", at)) != text.npos; ++at) ++emits;
    // Begins at the title of the geometry program, so that stores of the vertex program in front
    // aren't counted. Four vertices with four channels make 16 stores.
    for (size_t at = text.find("shader geometry"); (at = text.find("buffer_store", at)) != text.npos; ++at) ++stores;
    EXPECT_EQ(4u, emits) << option;
    EXPECT_EQ(16u, stores) << option;
  }
}

// The second stream goes to memory while the first one is drawn.
TEST(Drawing, Streams) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t flag : {0, int(SCStageFlagGsRingDescriptors), int(SCStageFlagGsOnChip)}) {
      Drawing::Settings settings;
      // Mixes this setting and the level with family and flag, which covers more combinations
      // without more runs.
      settings.givesBack = family % 2;
      settings.level = flag ? 2 : 0;
      settings.stageFlags = flag;
      // Takes x and y of output 2 from stream 1. The sixth number is the stream.
      settings.streamOut = {{2, 0, 0, 0, 3, 1, 0}};
      settings.streamOutStrides[0] = 2;
      std::vector<Argument> arguments = Triangle();
      // The vertex program has only v0, so the second argument of Triangle() is dropped.
      arguments.pop_back();
      Drawing drawing(family, Geometry("dcl_stream 0\ndcl_output_position o0\ndcl_output_generic o1\ndcl_stream 1\n"
                                       "dcl_output_generic o2\ndcl_literal l0, 1.0, 2.0, 3.0, 4.0\n"
                                       "mov o0, v[0][0]\nmov o1, l0\nemit_stream 0\nmov o2, l0\nemit_stream 1\n"
                                       "mov o0, v[1][0]\nmov o1, l0\nemit_stream 0\nmov o2, l0.yzwx\nemit_stream 1\n"
                                       "mov o0, v[2][0]\nmov o1, l0\nemit_stream 0\nmov o2, l0.zwxy\nemit_stream 1\n", 6), settings);
      EXPECT_EQ("color0\n1,2,3,4 1,2,3,4", drawing.draw(arguments).substr(0, 22)) << family;
      // The three vertices of stream 1 give l0.xy, then xy of l0.yzwx and of l0.zwxy: 1,2 and 2,3
      // and 3,4.
      EXPECT_EQ((std::vector<float>{1, 2, 2, 3, 3, 4}), drawing.streamOut[0]) << family;
    }
}

// A client that lays out the user data must think of the program that copies the vertices: it alone writes to memory.
TEST(Drawing, NoPlaceForStreams) {
  Drawing::Settings settings;
  settings.stageFlags = SCStageFlagGsOnChip;
  settings.streamOut = {{1, 0, 0, 0, 3, 0, 0}};
  settings.streamOutStrides[0] = 2;
  settings.givesBack = settings.forgetsCopies = true;
  const std::string text = Geometry("dcl_output_position o0\ndcl_output_generic o1\nmov o0, v[0][0]\nmov o1, v[0][0]\nemit\n", 3);
  // The drawing has to throw. A compile that succeeds is reported with its listing, and a message
  // without the expected count fails as well.
  try {
    Drawing drawing(4, text, settings);
    ADD_FAILURE() << drawing.listing();
  } catch (const std::exception& problem) {
    EXPECT_NE(std::string::npos, std::string(problem.what()).find("(30 in ")) << problem.what();
  }
}

// Or both are drawn, each in its colour, and fill a buffer each.
TEST(Drawing, StreamsInOneDraw) {
  std::ifstream file(TEST_DATA "/drawings/two_streams.test");
  const std::string text{std::istreambuf_iterator<char>(file), {}};
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (uint32_t flag : {0, int(SCStageFlagGsRingDescriptors), int(SCStageFlagGsOnChip)}) {
      Drawing::Settings settings;
      settings.givesBack = family % 2;
      settings.level = flag ? 2 : 0;
      settings.stageFlags = flag;
      settings.words = {{3681, 2}, {3682, 3}};
      // Stream 0 puts x and y of its colour into buffer 0, and stream 1 puts those of its position
      // into buffer 2. Leaving out buffer 1 shows that buffers aren't simply numbered in turn.
      settings.streamOut = {{1, 0, 0, 0, 3, 0, 0}, {0, 0, 0, 2, 3, 1, 0}};
      settings.streamOutStrides[0] = settings.streamOutStrides[2] = 2;
      std::vector<Argument> arguments = {Argument("f32[]:-1,-1,0,1,0,-1,0,1,-1,1,0,1")};
      Drawing drawing(family, text, settings);
      // The 39 characters are the title and the first row: two pixels in the colour of one stream
      // and two in that of the other.
      EXPECT_EQ("color0\n1,0,0,1 1,0,0,1 0,1,0,1 0,1,0,1\n", drawing.draw(arguments).substr(0, 39)) << family << " " << flag;
      EXPECT_EQ((std::vector<float>{1, 0, 1, 0, 1, 0, 1, 0, 1, 0, 1, 0}), drawing.streamOut[0]) << family << " " << flag;
      // Six vertices, two triangles, with x and y each. The ones of this stream lie beside those
      // of the triangle that went in.
      EXPECT_EQ((std::vector<float>{0, -1, 1, -1, 0, 1, 1, -1, 1, 1, 0, 1}), drawing.streamOut[2]) << family << " " << flag;
    }
}

// The program that copies its vertices has no private memory, though it is compiled with it.
TEST(Drawing, GeometryThatSpills) {
  constexpr uint32_t kCount = 75;
  // Each register is the sum of the one before and an input vertex, and all of them are added up
  // again afterwards. So all 75 stay in use until the end of the first part, more than fit into
  // registers.
  std::string body = "dcl_output_position o0\ndcl_output_generic o1\nmov r0, v[0][0]\n";
  for (uint32_t i = 1; i <= kCount; ++i)
    body += "add r" + std::to_string(i) + ", r" + std::to_string(i - 1) + ", v[" + std::to_string(i % 3) + "][0]\n";
  body += "mov r0, r" + std::to_string(kCount) + "\n";
  // Runs from 74 down to 1; r75 is in r0 already.
  for (uint32_t i = kCount; --i;) body += "add r0, r0, r" + std::to_string(i) + "\n";
  for (const char* i : {"0", "1", "2"}) body = body + "mov o0, v[" + i + "][0]\nmov o1, r0\nemit\n";
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (bool together : {false, true}) {
      Drawing::Settings settings;
      // Families that can't run two stages in one wave are compiled separately in both rounds.
      settings.together = together && sc::SCTargetConstants(family).SupportsMergedStages();
      std::vector<Argument> arguments = {Triangle()[0]};
      Drawing drawing(family, Geometry(body, 3), settings);
      // The program must really need private memory, or the test wouldn't show what it is for.
      EXPECT_LT(0, drawing.geometryRecord().ScratchSize);
      // Channel w counts the additions, as each vertex has w = 1: register i holds i + 1, and the
      // sum for 1 to 75 is 75 * 76 / 2 + 75 = 2925.
      EXPECT_EQ("color0\n975,875,0,2925 ", drawing.draw(arguments).substr(0, 22)) << family;
    }
}

TEST(Drawing, GeometryWithoutOutputs) {
  std::vector<Argument> arguments = Triangle();
  arguments.pop_back();
  Drawing drawing(4, Geometry("emit\nemit\nemit\n", 3), {});
  drawing.draw(arguments);
  ASSERT_EQ(2u, drawing.vertexExports.size());
  // Even without declared outputs, the copying program exports a position, whose w is 1.0, and one
  // parameter, which is target 32.
  EXPECT_EQ(12u, drawing.vertexExports[0].target);
  EXPECT_EQ(0x3F800000u, drawing.vertexExports[0].values[3][0]);
  EXPECT_EQ(32u, drawing.vertexExports[1].target);
}

// ---- Tessellation

const std::string kHullHead = "il_hs_2_0\ndcl_num_icp 3\ndcl_num_ocp 3\ndcl_ts_domain_tri\ndcl_ts_partition_integer\n"
                              "dcl_ts_output_primitive_triangle_cw\n";
// Sets all edges and the inside to 1, so that a patch becomes a single triangle. Tests that need
// more triangles replace the text "l9, 1.0", so its spelling matters.
const std::string kFactors =
    "hs_fork_phase 1\ndcl_output_edge_tessfactor o0.x\ndcl_output_edge_tessfactor o1.x\ndcl_output_edge_tessfactor o2.x\n"
    "dcl_output_inside_tessfactor o3.x\ndcl_literal l9, 1.0, 0, 0, 0\nmov o0.x, l9.x\nmov o1.x, l9.x\nmov o2.x, l9.x\n"
    "mov o3.x, l9.x\nendphase\n";
// Output 0 is the control point as it came. The other two are there to be stored as well: three
// outputs of 16 bytes give the 48 bytes per point that WhatTheClientLearnsOfPatches expects.
const std::string kPoints = "hs_cp_phase\ndcl_output_generic o0\ndcl_output_generic o1\ndcl_output_generic o2\n"
                            "mov r0.x, vOutputControlPointID.x\nmov o0, vicp[r0.x][0]\nadd o1, vicp[0][0], vicp[1][0]\n"
                            "mov o2, vicp[2][0]\nendphase\n";
// Jumps over an if, out of a loop and to labels, and returns from inside an if, a loop and a
// switch, in phases that run several times. DamagedPrograms takes it as the starting point for
// half of its programs with patches.
const std::string kPhasesThatJump =
    "dcl_literal l9, 1.0, 1, 2, 3\nhs_cp_phase\ndcl_output_generic o0\nmov r0.x, vOutputControlPointID.x\n"
    "branch_logicalz r0.x, 1\nif_logicalnz r0.x\nret_dyn\nendif\nlabel 1\nmov o0, vicp[r0.x][0]\nendphase\n"
    "hs_fork_phase 2\ndcl_output_edge_tessfactor o0.x\ndcl_output_edge_tessfactor o1.x\nmov o0.x, l9.x\nwhileloop\n"
    "branch_logicalnz r0.x, 2\nret_dyn\nendloop\nlabel 2\nmov o1.x, l9.x\nret_dyn\nendphase\n"
    "hs_join_phase 5\ndcl_output_edge_tessfactor o2.x\ndcl_output_inside_tessfactor o3.x\nswitch vInstanceID.x\ncase 1\n"
    "mov o2.x, l9.x\nret_dyn\ncase 2\nmov o3.x, l9.x\nbreak\nendswitch\nendphase\n";
// Places each vertex on control point 0, so the triangles have no area and nothing is drawn. It
// suits tests that look at records or exports; those that compare pictures bring a domain program
// of their own.
const std::string kDomain = "il_ds_2_0\ndcl_output_position o0\nmov o0, vicp[0][0]\nend\n";

// Whether all vertices of an instance or patch have one viewport.
TEST(Drawing, ViewportsOfVertices) {
  const std::string vertex = "il_vs_2_0\ndcl_cb cb0[1]\ndcl_input_generic v0\ndcl_input_vertexid v1\n"
                             "dcl_input_instanceid v2\ndcl_output_position o0\ndcl_output_viewport_array_index o2\n"
                             "mov o0, v0\nmov o2.x, ",
                    domain = kOneInput + kHullHead + kPoints + kFactors + "end\nil_ds_2_0\ndcl_output_position o0\n"
                             "dcl_output_viewport_array_index o2\nmov o0, vicp[0][0]\nmov o2.x, ";
  // A constant, the instance's number and the patch's number are the same for all vertices of a
  // draw, instance or patch. The vertex's number, a fetched input and the place on the patch
  // differ within it.
  const struct {
    std::string program;
    bool isOne;
  } cases[] = {{vertex + "cb0[0].x", true}, {vertex + "v1.x", false},          {vertex + "v2.x", true},
               {vertex + "v0.x", false},    {domain + "vPrimIndex.x", true}, {domain + "vDomain.x", false}};
  for (const auto& c : cases)
    for (uint32_t family : {1, 5, 7})
      EXPECT_EQ(c.isOne, Drawing(family, c.program + "\nend\n" + kPixel, {}).vertexRecord().keepReuseWithVPAI)
          << c.program << family;
}

TEST(Drawing, WhatTheClientLearnsOfPatches) {
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    const SCHullPart record =
        Drawing(family, kOneInput + kHullHead + kPoints + kFactors + "end\n" + kDomain + kPixel, {}).hullRecord().hull;
    EXPECT_EQ(48u, record.cpStride);
    EXPECT_EQ(16u, record.tessFactorStride);
    // With this option each control point takes 4 bytes more, 52 instead of 48.
    Drawing::Settings spread;
    spread.switches.TurnOn("SpreadLdsBanksTess");
    EXPECT_EQ(52u, Drawing(family, kOneInput + kHullHead + kPoints + kFactors + "end\n" + kDomain + kPixel, spread)
                       .hullRecord().hull.cpStride);
  }
}

// By these lists a driver drops what the program in front needn't write.
TEST(Drawing, WhatProgramsReadOfPatches) {
  // Reads vertices and registers by fixed numbers, so that the lists can be complete. kPoints is
  // the counterpart at the end: it reads the vertex that a register chooses.
  const std::string hull = kHullHead + "hs_cp_phase\ndcl_output_generic o0\ndcl_output_generic o1\n"
                                       "mov o0, vicp[1][0]\nmov o1.x, vicp[2][3].w\nendphase\n",
                    last = "hs_join_phase 1\ndcl_output_generic o5\nmov o5, vocp[2][1]\nendphase\nend\n",
                    domain = "il_ds_2_0\ndcl_output_position o0\nadd o0, vicp[1][0], vpc[5]\nend\n";
  // The lists of different records have the same two members, a count and entries, so one lambda
  // serves them all.
  const auto entries = [](const auto& list) { return std::vector<uint32_t>(list.entries, list.entries + list.count); };
  for (uint32_t family : {1, 5, 7})
    for (uint32_t flags : {0u, uint32_t(SCStageFlagOffChipLds2)}) {
      Drawing::Settings settings;
      settings.stageFlags = flags;
      const Drawing drawing(family, kOneInput + hull + kFactors + last + domain + kPixel, settings);
      const SCHullPart& record = drawing.hullRecord().hull;
      // An entry has the vertex in its lowest byte, then the register, then a mask of channels:
      // vicp[2][3].w is 0x80302. Entries for data of the whole patch, further down, have only the
      // register and the mask, as in 0xF05 for vpc[5].
      EXPECT_EQ((std::vector<uint32_t>{0xF0001, 0x80302}), entries(record.inputs));
      EXPECT_EQ((std::vector<uint32_t>{0xF0102}), entries(record.controlPoints));
      // The domain program runs as the vertex stage, so the lists of what it reads stand in the
      // vertex record.
      EXPECT_EQ((std::vector<uint32_t>{0xF0001}), entries(drawing.vertexRecord().controlPoints));
      EXPECT_EQ((std::vector<uint32_t>{0xF05}), entries(drawing.vertexRecord().patchConstants));
      EXPECT_FALSE(record.inputs.unknown || record.controlPoints.unknown || drawing.vertexRecord().controlPoints.unknown);
      EXPECT_TRUE(Drawing(family, kOneInput + kHullHead + kPoints + kFactors + "end\n" + kDomain + kPixel, settings)
                      .hullRecord().hull.inputs.unknown);
    }
}

// Whose numbers the hardware is to count.
TEST(Drawing, NumbersThatAreRead) {
  const std::string plain = kOneInput + kPixel;
  const struct {
    std::string program;
    bool primitives, vertices;
  } cases[] = {{plain, false, false},
               {"il_vs_2_0\ndcl_input_vertexid v0\ndcl_output_position o0\nmov o0, v0\nend\n" + kPixel, false, true},
               {"il_vs_2_0\ndcl_input_instanceid v0\ndcl_output_position o0\nmov o0, v0\nend\n" + kPixel, false, false}};
  for (const auto& c : cases) {
    const Drawing drawing(7, c.program, {});
    // auxFlag1 tells that primitives' numbers are needed, vsFlagA that vertices' numbers are. The
    // instance's number sets neither.
    EXPECT_EQ(c.primitives, drawing.vertexRecord().auxFlag1) << c.program;
    EXPECT_EQ(c.vertices, drawing.vertexRecord().vsFlagA) << c.program;
  }
  Drawing::Settings asked;
  // A client can ask for primitives' numbers even if no program reads them.
  asked.stageFlags = SCStageFlagPrimitiveId;
  EXPECT_TRUE(Drawing(7, plain, asked).vertexRecord().auxFlag1);
}

// Control points that go on as they came aren't stored, if the client wants to know.
TEST(Drawing, ControlPointsAsTheyCame) {
  // A stride of 0 means that no control point is stored. It needs a plain copy of the point with
  // the program's own number into the same register; copies of the number and a mask with gaps
  // don't disturb that. Another index, an offset, another register, swapped channels, a sign or
  // saturation each make the copy a different value.
  const struct {
    const char* phase;
    uint32_t stride;
  } cases[] = {{"mov r0.x, vOutputControlPointID.x\nmov r1.y, r0.x\nmov o1, vicp[r1.y][1]\n", 0},
               {"mov r0.y, vOutputControlPointID.x\nmov o1.xz, vicp[r0.y][1]\n", 0},
               {"mov r0.x, vOutputControlPointID.x\nmov r0.x, vicp[0][0].x\nmov o1, vicp[r0.x][1]\n", 32},
               {"mov r0.x, vOutputControlPointID.x\nmov o1, vicp[r0.x+1][1]\n", 32},
               {"mov r0.x, vOutputControlPointID.x\nmov o1, vicp[r0.x][0]\n", 32},
               {"mov r0.x, vOutputControlPointID.x\nmov o1, vicp[r0.x][1].yxzw\n", 32},
               {"mov r0.x, vOutputControlPointID.x\nmov o1, vicp[r0.x][1]_neg(x)\n", 32},
               {"mov r0.x, vOutputControlPointID.x\nmov_sat o1, vicp[r0.x][1]\n", 32}};
  Drawing::Settings settings;
  settings.switches.TurnOn("HsFindPassThrough");
  for (const auto& c : cases) {
    const Drawing drawing(5, kOneInput + kHullHead + "hs_cp_phase\ndcl_output_generic o1\n" + c.phase + "endphase\n" + kFactors +
                                 "end\n" + kDomain + kPixel, settings);
    EXPECT_EQ(c.stride, drawing.hullRecord().hull.cpStride) << c.phase;
  }
}

// Whatever else happens to a control point, it isn't taken for a copy.
TEST(Drawing, AnyOpcodeBehindPassedPoints) {
  // The program first copies the whole point and then overwrites its x with the opcode under test,
  // so the point must no longer count as a copy.
  const std::string front = kOneInput + kHullHead + "dcl_literal l1, 0.5, 2.0, 3, 0\nhs_cp_phase\ndcl_output_generic o0\n"
                            "mov r0.x, vOutputControlPointID.x\nmov o0, vicp[r0.x][0]\n",
                    behind = "endphase\n" + kFactors + "end\nil_ds_2_0\ndcl_output_position o0\ndcl_output_generic o1\n"
                             "dcl_literal l0, 4.0, 4.0, 0, 0\ndcl_literal l1, -1.0, -1.0, 0, 1.0\nmad o0, vDomain.xyxx, l0, l1\n"
                             "mov o1, vicp[0][0]\nend\n" + kPixel;
  Drawing::Settings plain, asking;
  plain.level = asking.level = 0;
  asking.switches.TurnOn("HsFindPassThrough");
  for (uint32_t opcode = 1; opcode < sc::il::kOpcodeCount; ++opcode) {
    const sc::il::OpcodeRow& row = sc::il::GetOpcodeRow(opcode);
    // Takes opcodes with one result, no words of data and the plain form, for which the line can
    // be written without knowing the opcode.
    if (row.layout != sc::il::Layout::Plain || row.dsts != 1 || row.data || sc::il::HasProperty(opcode, sc::il::DECLARATION)) continue;
    std::string text = front + row.name.data() + " o0.x___";
    // The operands are l1.x, l1.y and so on: different numbers, so that swapped operands would
    // show.
    for (uint32_t i = 0; i < row.srcs; ++i) text += std::string(", l1.") + "xyzw"[i];
    text += "\n" + behind;
    try {
      Drawing drawing(5, text, asking);
      // The point is stored, as it is without the option, so there is nothing to compare. Only
      // where the option claims a copy must the picture prove it.
      if (drawing.hullRecord().hull.cpStride) continue;          // as without the option
      // Two equal sets of arguments, one for each drawing, so that neither sees what the other may
      // have written.
      std::vector<Argument> arguments = {Argument("f32[12]:7")}, again = {Argument("f32[12]:7")};
      EXPECT_EQ(Drawing(5, text, plain).draw(again), drawing.draw(arguments)) << row.name;
    } catch (const std::exception&) {
      // An opcode that doesn't compile here is no failure of this test, as only pairs of finished
      // pictures count.
      continue;                                  // it isn't for hull programs, or wants other operands
    }
  }
}

// A client may leave it to the program whether a group's patches leave the chip: when their factors are more than its
// limit.
TEST(Drawing, PatchesThatLeaveTheChip) {
  // Three patches with four factors of 1 add up to 12. That is more than 11.9, so the group leaves
  // the chip, but not more than 12.0, where it stays.
  for (uint32_t family : {1, 4, 6})
    for (const auto& [limit, groups] : {std::pair{11.9f, 1u}, {12.0f, 0u}}) {
      Drawing::Settings settings;
      settings.stageFlags = SCStageFlagOffChipLds;
      settings.factorLimit = limit;
      // 36 floats are nine vertices, three for each patch.
      std::vector<Argument> arguments = {Argument("f32[36]:1")};      // three patches, each with four factors of 1
      Drawing drawing(family, kOneInput + kHullHead + kPoints + kFactors + "end\n" + kDomain + kPixel, settings);
      drawing.draw(arguments);
      EXPECT_EQ(groups, drawing.groupsOffChip) << limit;
    }
}

// Two programs in the same waves: where each finds what is its own.
TEST(Drawing, HalvesOfAWave) {
  const std::string numbered = "il_vs_2_0\ndcl_input_vertexid v0\ndcl_output_position o0\nmov o0, v0\nend\n",
                    hull = kHullHead + kPoints + kFactors + "end\n" + kDomain,
                    geometry = "il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\n"
                               "dcl_max_output_vertex_count(3)\ndcl_output_position o0\nmov o0, v[0][0]\nemit\nend\n";
  // Compiles for family 7 and cuts the listing at its first end, so that only the vertex program
  // is searched.
  const auto vertexOf = [&](const std::string& others) {
    const std::string text = Drawing(7, numbered + others + kPixel, {}).listing();
    return text.substr(0, text.find("\nend"));
  };
  // The register with the vertex's number depends on what shares the wave: v2 in front of a hull
  // program, v5 in front of a geometry program and v0 for a vertex program alone.
  EXPECT_NE(std::string::npos, vertexOf(hull).find("v2"));
  EXPECT_EQ(std::string::npos, vertexOf(geometry).find("v2"));
  EXPECT_NE(std::string::npos, vertexOf(geometry).find("v5"));
  EXPECT_NE(std::string::npos, vertexOf("").find("v0"));

  // A vertex program alone finds its user data from s0 on. In a shared wave, it begins behind
  // eight registers.
  EXPECT_EQ(0u, Drawing(7, kVertex + kPixel, {}).vertexRecord().firstUserSgpr);
  for (const char* option : {"", "SplitUserData"}) {
    Drawing::Settings settings;
    if (*option) settings.switches.TurnOn(option);
    const Drawing patches(7, kOneInput + hull + kPixel, settings), emits(7, kOneInput + geometry + kPixel, settings);
    EXPECT_EQ(8u, emits.ringRecord().firstUserSgpr);
    // With the option, the two halves have separate user data, and the second one's begins 16
    // registers further up, at 24 instead of 8. The first half stays at 8.
    EXPECT_EQ(*option ? 24u : 8u, patches.hullRecord().firstUserSgpr);
    EXPECT_EQ(*option ? 24u : 8u, emits.geometryRecord().firstUserSgpr);
    EXPECT_NE(std::string::npos, emits.listing().find("s_cbranch_execz")) << "waves without primitives run all";
  }
}

// Compiled together, two programs are one piece of code. Constants of the first one stand in between.
TEST(Drawing, HalvesTogether) {
  const std::string vertex = "il_vs_2_0\ndcl_input_generic v0\ndcl_output_position o0\ndcl_output_generic o1\n"
                             "dcl_indexed_temp_array x0[4]\ndcl_literal l0, 1.0, 2.0, 3.0, 4.0\ndcl_literal l1, 0, 1, 2, 3\n"
                             "mov x0[0], l0\nmov x0[1], l0.yzwx\nmov x0[2], l0.zwxy\nmov x0[3], l0.wxyz\n"
                             "ftoi r0.x, v0.w\nmov o0, v0\nmov o1, x0[r0.x]\nend\n",
                    geometry = "il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\n"
                               "dcl_max_output_vertex_count(3)\ndcl_output_position o0\ndcl_output_generic o1\n"
                               "mov o0, v[0][0]\nmov o1, v[0][1]\nemit\nmov o0, v[1][0]\nemit\nmov o0, v[2][0]\nemit\nend\n";
  for (const char* option : {"", "EmbedConstantArrays", "SplitUserData"}) {
    // The option with an empty name stands for the plain compile; the other two move the constant
    // array or the user data, which mustn't change the picture.
    Drawing::Settings settings;
    settings.together = true;
    if (*option) settings.switches.TurnOn(option);
    std::vector<Argument> arguments = {Triangle()[0]};
    Drawing drawing(7, vertex + geometry + kPixel, settings);
    // The input's w is 1, so the vertex program picks x0[1], which is l0.yzwx: 2,3,4,1. The
    // geometry program hands it on from the second input register.
    EXPECT_EQ("color0\n2,3,4,1 2,3,4,1", drawing.draw(arguments).substr(0, 22)) << option;
    // Both programs, with the array between them, must lie in a single buffer of code.
    EXPECT_EQ(1u, drawing.codeBuffers);
  }
}

// The second half's user data lies in memory when there are no registers for it.
TEST(Drawing, UserDataInMemory) {
  std::string text = "il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\n"
                     "dcl_max_output_vertex_count(3)\ndcl_output_position o0\ndcl_output_generic o1\n";
  // Four constant buffers need more user data than the second half has registers for.
  for (const char* buffer : {"0", "1", "2", "3"}) text += std::string("dcl_cb cb") + buffer + "[2]\n";
  text += "add r0, cb0[0], cb1[0]\nadd r0, r0, cb2[0]\nadd r0, r0, cb3[0]\n";
  for (const char* vertex : {"0", "1", "2"}) text += std::string("mov o0, v[") + vertex + "][0]\nmov o1, r0\nemit\n";
  std::vector<Argument> arguments = {Triangle()[0], Argument("f32x4:5,6,7,8")};
  Drawing drawing(7, kOneInput + text + "end\n" + kPixel, {});
  // The colour is the sum of all four buffers. One argument is given, so the result also shows
  // that the other three add nothing.
  EXPECT_EQ("color0\n5,6,7,8 5,6,7,8", drawing.draw(arguments).substr(0, 22));
  const std::string code = drawing.listing();
  // The first 16 dwords go to s[8:23]. The remaining two begin 16 * 4 = 0x40 bytes further and go
  // to the registers right behind.
  EXPECT_NE(std::string::npos, code.find("s_load_dwordx16  s[8:23], s[0:1], 0x00"));
  EXPECT_NE(std::string::npos, code.find("s_load_dwordx2  s[24:25], s[0:1], 0x40"));
  // Cuts the program before its outputs and buffers. It then has no use for the data in memory,
  // and the address in s[0:1] mustn't appear.
  const Drawing nothing(7, kOneInput + text.substr(0, text.find("dcl_output")) + "end\n" + kPixel, {});
  EXPECT_EQ(std::string::npos, nothing.listing().find("s[0:1]")) << "loads what nobody reads";
}

// Waves with 64 lanes of one patch read its points by scalar loads; but not those that each lane chooses itself, and
// others only once their number is read.
TEST(Drawing, PatchesReadAtOnce) {
  // Places the vertices by their share of the three control points: x and y of the domain for the
  // first two, and 1 - x - y for the last one.
  const std::string begin = "il_ds_2_0\ndcl_output_position o0\ndcl_output_generic o1\ndcl_literal l0, 1.0, 2.0, 0, 0\n"
                            "mul r0, vicp[0][0], vDomain.xxxx\nmad r0, vicp[1][0], vDomain.yyyy, r0\n"
                            "add r1.x, vDomain.x, vDomain.y\nsub r1.x, l0.x, r1.x\nmad o0, vicp[2][0], r1.xxxx, r0\n";
  const struct {
    const char* code;
    // The second case takes its index from the patch's own data, the same for all lanes, so
    // nothing is left to load. In the third, the index comes from vDomain and one load per wave
    // stays.
    uint64_t loads;                                      // that each wave still has
  } cases[] = {{"mov o1, vpc[0]\n", 0},
               {"ftoi r2.x, vicp[0][0].w\nadd r3, vicp[r2.x][0], vicp[r2.x][1]\nmov o1, r3\n", 0},
               {"mul r2.x, vDomain.x, l0.y\nftoi r2.x, r2.x\nmov o1, vicp[r2.x][0]\n", 1}};
  std::string factors = kFactors;
  // Raises the factors from 1 to 8, which makes 64 triangles of the patch and so waves with all
  // lanes from one patch. The search ends because the replaced text no longer matches.
  for (size_t at = 0; (at = factors.find("l9, 1.0", at)) != factors.npos;) factors.replace(at, 7, "l9, 8.0");
  for (const auto& c : cases) {
    std::string pictures[2];
    for (bool atOnce : {false, true}) {
      Drawing::Settings settings;
      if (atOnce) settings.switches.TurnOn("LdsDataFetch");
      std::vector<Argument> arguments = {Triangle()[0]};
      Drawing drawing(7, kOneInput + kHullHead + kPoints + factors + "end\n" + begin + c.code + "end\n" + kPixel, settings);
      pictures[atOnce] = drawing.draw(arguments);
      constexpr uint32_t kWaves = 3;                     // 64 triangles
      // Only the run with the option has its loads counted; the other one just provides the
      // picture to compare with.
      if (!atOnce) continue;
      EXPECT_EQ(kWaves * c.loads, drawing.vertexWork.memory) << c.code;
    }
    EXPECT_EQ(pictures[0], pictures[1]) << c.code;
  }
}

// What is fetched doesn't go over the numbers of vertex and instance, in front of whatever program.
TEST(Drawing, NumbersBesideData) {
  // Uses a fetched input together with both numbers, so that the fetched data and the numbers are
  // in registers at the same time.
  const std::string vertex = "il_vs_2_0\ndcl_input_generic v0\ndcl_input_vertexid v1\ndcl_input_instanceid v2\n"
                             "dcl_output_position o0\ndcl_output_generic o1\nmov o0, v0\nitof r0.x, v1.x\nitof r0.y, v2.x\n"
                             "mov o1, r0.xyxy\nend\n";
  for (const std::string& text :
       {Geometry("dcl_output_position o0\ndcl_output_generic o1\nmov o1, v[2][1]\nmov o0, v[0][0]\nemit\nmov o1, v[2][1]\n"
                 "mov o0, v[1][0]\nemit\nmov o1, v[2][1]\nmov o0, v[2][0]\nemit\n", 3),
        kOneInput + kHullHead + "hs_cp_phase\ndcl_output_generic o0\ndcl_output_generic o1\nmov r0.x, vOutputControlPointID.x\n"
                    "mov o0, vicp[r0.x][0]\nmov o1, vicp[2][1]\nendphase\n" + kFactors + "end\nil_ds_2_0\n"
                    "dcl_output_position o0\ndcl_output_generic o1\ndcl_literal l0, 1.0, 0, 0, 0\nmov o1, vicp[1][1]\n"
                    "mul r0, vicp[0][0], vDomain.xxxx\nmad r0, vicp[1][0], vDomain.yyyy, r0\nadd r1.x, vDomain.x, vDomain.y\n"
                    "sub r1.x, l0.x, r1.x\nmad o0, vicp[2][0], r1.xxxx, r0\nend\n" + kPixel})
    for (uint32_t family = 1; family <= kFamilyCount; ++family) {
      std::vector<Argument> arguments = {Triangle()[0]};
      // The texts begin with kOneInput, which is cut off so that this vertex program can take its
      // place.
      Drawing drawing(family, vertex + text.substr(kOneInput.size()), {});
      // Both programs pass on what vertex 2 computed: its number 2 and the instance 0, repeated by
      // the swizzle xyxy.
      EXPECT_EQ("color0\n2,0,2,0", drawing.draw(arguments).substr(0, 14)) << family << text;
    }
}

// A client's own code may have the last word on the numbers of vertices, also where it fetches nothing else.
TEST(Drawing, NumbersThatTheClientGives) {
  const std::string text = "il_vs_2_0\ndcl_input_vertexid v0\ndcl_output_position o0\nitof o0, v0.x\nend\n" + kHullHead +
                           kPoints + kFactors + "end\nil_ds_2_0\ndcl_output_position o0\ndcl_output_generic o1\n"
                           "mov o0, vicp[0][0]\nmov o1, vicp[2][0]\nend\n" + kPixel;
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    for (bool asks : {false, true}) {
      Drawing::Settings settings;
      // The client's code sets this bit in the numbers it hands over. The number read from vertex
      // 2 is then 66 if the program takes the client's, and 2 if it takes the hardware's.
      settings.numberBits = 64;
      if (asks) settings.switches.TurnOn("USE_ID_INPUTS_FROM_FETCH_SHADER");
      std::vector<Argument> arguments = {Argument("f32[12]:0")};
      Drawing drawing(family, text, settings);
      drawing.draw(arguments);
      EXPECT_EQ(asks ? 0x42840000u : 0x40000000u, drawing.vertexExports.back().values[0][0]) << family;   // 66 or 2
    }
}

// Of eight patches with 32 points each, the hull program hands on one point: three of the four waves have no lane for
// it.
TEST(Drawing, WavesWithoutASecondHalf) {
  // Eight patches of 32 points with four floats make 1024 numbers, or 256 vertices: four waves of
  // 64 for the first half. The second half needs one lane per patch, which fits into a single
  // wave.
  std::string points = "f32[1024]:";
  // The first three points of a patch form the triangle that covers the picture; the other 29 are
  // never read by the hull program.
  for (int patch = 0; patch < 8; ++patch)
    for (int i = 0; i < 32; ++i) points += i == 0 ? "-1,-1,0,1," : i == 1 ? "3,-1,0,1," : i == 2 ? "-1,3,0,1," : "0,0,0,1,";
  // Takes off the comma behind the last number.
  points.pop_back();
  for (const char* option : {"", "SplitUserData", "HESTEL_LS_VGPR_RESTORE_WORKAROUND_BUGKORVEQ_1415"}) {
    Drawing::Settings settings;
    if (*option) settings.switches.TurnOn(option);
    std::vector<Argument> arguments = {Argument(points)};
    Drawing drawing(7, kOneInput + "il_hs_2_0\ndcl_num_icp 32\ndcl_num_ocp 1\ndcl_ts_domain_tri\ndcl_ts_partition_integer\n"
                       "dcl_ts_output_primitive_triangle_cw\nhs_cp_phase\ndcl_output_generic o0\ndcl_output_generic o1\n"
                       "dcl_output_generic o2\nmov o0, vicp[0][0]\nmov o1, vicp[1][0]\nmov o2, vicp[2][0]\nendphase\n" +
                       kFactors + "end\nil_ds_2_0\ndcl_output_position o0\ndcl_output_generic o1\ndcl_literal l0, 1.0, 0, 0, 0\n"
                       "mul r0, vicp[0][0], vDomain.xxxx\nmad r0, vicp[0][1], vDomain.yyyy, r0\nadd r1.x, vDomain.x, vDomain.y\n"
                       "sub r1.x, l0.x, r1.x\nmad o0, vicp[0][2], r1.xxxx, r0\nmov o1, l0.xxxx\nend\n" + kPixel, settings);
    // All of the first row is covered only if the points reached the second half, whose waves
    // mostly begin without any lane of their own.
    EXPECT_EQ("color0\n1,1,1,1 1,1,1,1 1,1,1,1 1,1,1,1\n", drawing.draw(arguments).substr(0, 39)) << option;
  }
}

// Waves count in turn, where there is one: 0 and 3 is what a counter held before 3 and 4 were added.
TEST(Drawing, CountsInTurn) {
  const std::string counts = "dcl_literal l8, 3, 4, 8, 0\n"
                             "ordered_count_offset(4)_wvflag(release)_cntop(add) r4, l8.x, l8.z\n"
                             "ordered_count_offset(4)_wvflag(done)_cntop(add) r5, l8.y, l8.z\n"
                             "mov r4.y, r5.x\nitof r4, r4.xyxy\n",
                    point = "hs_cp_phase\ndcl_output_generic o0\ndcl_output_generic o1\n"
                            "mov r0.x, vOutputControlPointID.x\nmov o0, vicp[r0.x][0]\n",
                    onPatch = "il_ds_2_0\ndcl_output_position o0\ndcl_output_generic o1\ndcl_literal l0, 1.0, 0, 0, 0\n"
                              "mul r0, vicp[0][0], vDomain.xxxx\nmad r0, vicp[1][0], vDomain.yyyy, r0\n"
                              "add r1.x, vDomain.x, vDomain.y\nsub r1.x, l0.x, r1.x\n"
                              "mad o0, vicp[2][0], r1.xxxx, r0\n";
  std::string emits = "dcl_output_position o0\ndcl_output_generic o1\n" + counts;
  for (const char* i : {"0", "1", "2"}) emits += "mov o0, v[" + std::string(i) + "][0]\nmov o1, r4\nemit\n";
  // The same counts are placed in a pixel, a vertex, a geometry, a hull and a domain program.
  // Except in the first one, the result travels to the pixels as a generic output.
  const std::string programs[] = {
      kOneInput + "il_ps_2_0\ndcl_output_generic o0\n" + counts + "mov o0, r4\nend\n",
      "il_vs_2_0\ndcl_input_generic v0\ndcl_output_position o0\ndcl_output_generic o1\n" + counts +
          "mov o0, v0\nmov o1, r4\nend\n" + kPixel,
      Geometry(emits, 3),
      kOneInput + kHullHead + point + counts + "mov o1, r4\nendphase\n" + kFactors + "end\n" + onPatch +
          "mov o1, vicp[1][1]\nend\n" + kPixel,
      kOneInput + kHullHead + point + "endphase\n" + kFactors + "end\n" + onPatch + counts + "mov o1, r4\nend\n" +
          kPixel};
  for (const std::string& text : programs)
    for (uint32_t family = 1; family <= kFamilyCount; ++family) {
      Drawing::Settings settings;
      // Odd families compile by the other route, so both are covered without twice the runs.
      if (family % 2) settings.switches.TurnOn("DirectRoute");
      std::vector<Argument> arguments = {Triangle()[0]};
      const std::string picture = Drawing(family, text, settings).draw(arguments);
      EXPECT_EQ("color0\n0,3,0,3 0,3,0,3", picture.substr(0, 22)) << family << text;
    }
}

// Random programs, in each stage, export their registers. What these hold is known, also where each lane begins with
// other values: then it exports its number, too.
TEST(Drawing, RandomPrograms) {
  // kParameters is the target of the first generic output. kNumbers is how many different starting
  // values are computed in advance, so numbers of lanes must stay below it.
  constexpr uint32_t kParameters = 32, kNumbers = 16;
  enum { Plain, InGeometry, InHull, InDomain, Ways };
  for (uint32_t seed : RandomCases(60)) {
    random_il::Program program(seed, random_il::kRegisters, false, false);
    // Family, way and this choice are taken from different digits of the seed, so 7 * 4 * 2 = 56
    // seeds in a row give each combination once.
    const bool differ = seed / 28 % 2;
    std::vector<uint32_t> expected[kNumbers];
    bool ends = true;
    // Computes the expected registers for the starting values, one set if all lanes begin alike. A
    // program that doesn't come to an end for one of them is left out.
    for (uint32_t i = 0; i < (differ ? kNumbers : 1) && ends; ++i) expected[i] = program.Compute(&ends, i);
    if (!ends) continue;
    // When lanes differ, one more output carries the lane's number, behind those for the
    // registers.
    const uint32_t way = seed / 7 % Ways, family = 1 + seed % 7, outputs = random_il::kRegisters + differ;
    // Wraps the random program for a stage. If lanes differ, it adds the constants for that and
    // the code which puts the lane's number into r40.x.
    const auto stage = [&](const std::string& head, const char* begin, const char* number, uint32_t firstOutput) {
      return program.StageText(differ ? head + "\ndcl_cb cb0[1]" : head, differ ? std::string(begin) + number : begin,
                               firstOutput, differ);
    };
    std::string text, pixel = kPixel;
    // Inserts in front of the last endmain, because what a stage must do at its end comes behind
    // the random code and its exports.
    auto atEnd = [&text](const std::string& more) { text.insert(text.rfind("endmain"), more); };
    if (way == Plain) {
      text = stage("il_vs_2_0\ndcl_input_generic v0\ndcl_input_vertexid v1\ndcl_output_position o0", "mov o0, v0\n",
                   "mov r40.x, v1.x\n", 1);
      pixel = stage("il_ps_2_0", "", "ftoi r40.xy, vWinCoord.xy\nimad r40.x, r40.y, l1.x, r40.x\n", 0);
    } else if (way == InGeometry) {
      text = stage("il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\n"
                   "dcl_max_output_vertex_count(3)\ndcl_output_position o0",
                   "mov o0, v[0][0]\n", "mov r40.x, vPrimIndex.x\n", 1);
      atEnd("emit\nemit\nemit\n");
      text = kOneInput + text;
    } else if (way == InDomain) {
      // The corner's number is x + 2y of the domain: 1, 2 and 0 for the three corners of a patch
      // with factors of 1. The patch's number, times l0.w, is added so that patches differ as
      // well.
      text = kOneInput + kHullHead + kPoints + kFactors + "end\n" +
             stage("il_ds_2_0\ndcl_output_position o0", "mov o0, vicp[0][0]\n",
                   "add r40.x, vDomain.y, vDomain.y\nadd r40.x, r40.x, vDomain.x\nftoi r40.x, r40.x\n"
                   "imad r40.x, vPrimIndex.x, l0.w, r40.x\n", 1);
    } else {
      // Here the hull program's control points hold the random program's registers. They can't be
      // exported from there, so a plain domain program copies those of point 2 to its outputs.
      text = stage(kHullHead + "hs_cp_phase", "", "mov r40.x, vOutputControlPointID.x\n", 0);
      atEnd("endphase\n" + kFactors);
      text = kOneInput + text + "il_ds_2_0\ndcl_output_position o0\n";
      for (uint32_t i = 0; i < outputs; ++i) text += "dcl_output_generic o" + std::to_string(1 + i) + "\n";
      text += "mov o0, vicp[0][0]\n";
      for (uint32_t i = 0; i < outputs; ++i)
        text += "mov o" + std::to_string(1 + i) + ", vicp[2][" + std::to_string(i) + "]\n";
      text += "end\n";
    }
    Drawing::Settings settings;
    if (seed % 2) settings.switches.TurnOn("LdsDataFetch");
    sctest::ChooseRoute(settings.switches, seed);
    std::string chosen;
    if (seed / 3 % 2) chosen = sctest::ChooseSwitches(settings.switches, seed);
    settings.switches.switches.Clear(sc::Switch::BatchOfVertices);          // for kernels that transform vertices
    SCOPED_TRACE("switches" + chosen);
    if (seed % 3 && (way == Plain || way == InDomain)) settings.words = {{3687, 1}, {3692, 1}, {3695, 1}};
    for (uint32_t level : {0, 2}) {
      settings.level = level;
      std::vector<Argument> arguments = Triangle();
      arguments.pop_back();
      if (differ) {
        // Three triangles instead of one, so that more numbers of vertices and primitives occur.
        arguments[0] = Argument("f32[]:-1,-1,0,1,3,-1,0,1,-1,3,0,1,-1,-1,0,1,3,-1,0,1,-1,3,0,1,-1,-1,0,1,3,-1,0,1,-1,3,0,1");
        arguments.push_back(Argument("u32x4:16,5,2654435769,64"));
      }
      try {
        Drawing drawing(family, text + pixel, settings);
        drawing.draw(arguments);
        // Compares a stage's exports with the computed registers. Exports are first sorted into
        // groups by wave and by how often the wave has exported to that target, since a geometry
        // program may export each target more than once.
        auto check = [&](const std::vector<sctest::Executor::Export>& exports, uint32_t first, const char* stage) {
          // What each wave exports together.
          std::map<std::pair<uint32_t, uint32_t>, std::vector<const sctest::Executor::Export*>> groups;
          std::map<std::pair<uint32_t, uint32_t>, uint32_t> counts;
          for (const sctest::Executor::Export& out : exports)
            if (out.target - first < outputs) groups[{out.wave, counts[{out.wave, out.target}]++}].push_back(&out);
          // An empty list would pass all comparisons below without having tested anything.
          EXPECT_FALSE(groups.empty());
          for (const auto& [wave, group] : groups) {
            EXPECT_EQ(outputs, group.size()) << "seed " << seed << " " << stage << way;
            // The number is looked up for the whole group first, as the exports may come in any
            // order. It stays null when lanes don't differ and isn't read then.
            const uint32_t* numbers = nullptr;
            for (const auto* out : group)
              if (out->target - first == random_il::kRegisters) numbers = out->values[0];
            for (const auto* out : group)
              for (uint64_t lanes = out->lanes; lanes; lanes &= lanes - 1) {
                // Takes the lowest lane that is left; the loop's last part clears its bit.
                const uint32_t lane = __builtin_ctzll(lanes), i = out->target - first, number = differ ? numbers[lane] : 0;
                // A wrong number would otherwise index behind the expected sets.
                ASSERT_GT(kNumbers, number) << "seed " << seed << " level " << level << " " << stage << way;
                // Runs over the registers only; the export with the number itself has nothing to
                // compare.
                for (uint32_t c = 0; c < 4 && i < random_il::kRegisters; ++c)
                  ASSERT_EQ(expected[number][random_il::kWords + 4 * i + c], out->values[c][lane])
                      << "seed " << seed << " level " << level << " " << stage << way << " number " << number
                      << " register " << i << " channel " << c;
              }
          }
        };
        check(drawing.vertexExports, kParameters, "vertex");
        // In the other ways the pixel program is the plain one, whose output says nothing about
        // the registers.
        if (way == Plain) check(drawing.pixelExports, 0, "pixel");
      } catch (const std::exception& problem) {
        ADD_FAILURE() << "seed " << seed << " level " << level << " way " << way << ": " << problem.what();
      }
    }
  }
}

// Texels that only some pixels need, in ifs that part quads. Whoever reads them there sees what was there on top.
TEST(Drawing, RandomSamples) {
  for (uint32_t seed : RandomCases(60)) {
    // The generator makes the whole program, so a seed that is reported leads back to the same
    // text.
    std::mt19937 random(seed);
    const auto any = [&random](uint32_t count) { return std::to_string(random() % count); };
    const auto channels = [&random](const char* of) {
      std::string swizzle = ".";
      for (int i = 0; i < 4; ++i) swizzle += of[random() % 4];
      return swizzle;
    };
    std::string text = kVertex + "il_ps_2_0\n"
        "dcl_resource_id(0)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)\ndcl_cb cb0[1]\n"
        "dcl_input_generic_interp(linear) v1\ndcl_output_generic o0\ndcl_output_generic o1\n"
        "dcl_literal l0, 0.0625, 0.03125, 0.0625, 0.015625\ndcl_literal l1, 0.25, 0, 0.5, 0.125\n"
        "dcl_literal l2, 1.0, 3.0, 6.0, 9.0\ndcl_literal l3, 1000.0, 1000.0, 1000.0, 1000.0\n";
    // All twelve texels are sampled at the start, into r10 to r21, while most are read inside of
    // ifs. This invites a compiler to move samples to where they are needed.
    constexpr uint32_t kTexels = 12;
    for (int i = 0; i < 4; ++i) text += "mov r" + std::to_string(i) + ", l2" + channels("xyzw") + "\n";
    for (uint32_t i = 0; i < kTexels; ++i)
      text += "mad r9, v1" + channels("xyxy") + ", l0" + channels("xyzw") + ", l1" + channels("xyzw") +
              "\nsample_resource(0)_sampler(0) r" + std::to_string(10 + i) + ", r9.xy00\n";
    // Appends a random block to text and calls itself for what lies in an if or else. The depth
    // ends at 4, which bounds the recursion, and each block has at least one statement.
    const std::function<void(uint32_t)> write = [&](uint32_t depth) {
      for (uint32_t left = random() % (depth ? 4 : 3) + 1; left; --left) {
        const std::string result = "r" + any(4), mask = random() % 3 ? "" : ".x_z_",
                          value = "r" + any(4) + channels("xyzw"),
                          texel = "r" + std::to_string(10 + random() % kTexels) + channels("xyzw");
        if (depth < 4 && random() % 2) {
          text += random() % 3 ? "lt r8.x, v1" + channels("xyxy") + ", " + (random() % 2 ? "l2" : value) + "\n"
                               : "lt r8.x, " + value + ", " + (random() % 4 ? "l2" : texel) + "\n";
          // One if in five depends on a constant and goes the same way for all pixels: cb0 holds
          // 0,1,0,0, so x skips the block and y enters it.
          text +=
              random() % 5 ? "if_logicalnz r8.x\n" : "if_logicalnz cb0[0]." + std::string(1, "xy"[random() % 2]) + "\n";
          write(depth + 1);
          if (random() % 3) text += "else\n", write(depth + 1);
          text += "endif\n";
        } else if (random() % 8 == 0) {
          // Some pixels end here. The derivatives of those that go on still need what their
          // neighbours hold.
          text += "lt r8.x, v1" + channels("xyxy") + ", l2" + channels("xyzw") + "\ndiscard_logicalnz r8.x\n";
        } else if (random() % 8 == 0) {
          text += "dsx r7, v1" + channels("xyxy") + "\nadd " + result + ", " + value + ", r7\n";
        } else if (depth) {
          // The upper bound of 1000 keeps the sums small, so that they don't grow from one
          // statement to the next.
          text += "add " + result + mask + ", " + value + ", " + texel + "\nmin " + result + ", " + result + ", l3\n";
        } else {
          text += "add " + result + mask + ", " + value + ", l2" + channels("xyzw") + "\n";
        }
      }
    };
    write(0);
    // The two outputs add up all four registers, so a wrong value in one of them reaches the
    // picture.
    text += "add o0, r0, r1\nadd o1, r2, r3\nend\n";
    const auto draw = [&](uint32_t level, bool directly) {
      Drawing::Settings settings;
      settings.level = level;
      if (directly) settings.switches.TurnOn("DirectRoute");
      std::vector<Argument> arguments = Triangle();
      // Odd seeds draw a triangle with its long edge across the picture, where quads have lanes
      // that belong to no pixel.
      if (seed % 2) arguments[0] = Argument("f32[]:-1,-1,0,1,1,-1,0,1,-1,1,0,1");   // some quads aren't whole
      arguments.push_back(Argument("u32x4:0,1,0,0"));
      arguments.push_back(Argument("f32image2d[16,16]:0,7,14,20,3,55,60,1,40,33,21"));
      try {
        return Drawing(1 + seed % 7, text, settings).draw(arguments);
      } catch (const std::exception& problem) {
        return std::string(problem.what());
      }
    };
    // The reference is level 0 without the direct route; each direct compile is compared with
    // this.
    const std::string expected = draw(0, false);
    // A position of 0 counts as found, hence the negations: the text must begin with one of the
    // two. A message from an exception begins otherwise and is reported here, instead of being
    // compared with an equal one.
    EXPECT_TRUE(!expected.find("no pixel") || !expected.find("color0")) << expected << text;   // none may be left
    for (uint32_t level : {0, 2})
      EXPECT_EQ(expected, draw(level, true)) << "seed " << seed << " level " << level << "\n" << text;
  }
}

// A part of them runs while others that overlap wait, wherever it begins and ends.
TEST(Drawing, RandomOrderedSections) {
  for (uint32_t seed : RandomCases(40)) {
    std::mt19937 random(seed);
    random_il::Program program(seed, random_il::kRegisters, false, false);
    bool ends;
    const std::vector<uint32_t> words = program.Compute(&ends);
    // A program that doesn't come to an end has no known result, so the seed is skipped.
    if (!ends) continue;
    std::string text = program.StageText("il_ps_2_0", "", 0);
    std::vector<size_t> places;                          // behind declarations, and not where a switch begins
    // Collects the beginnings of lines up to endmain. Nothing may be inserted before a case or
    // default, as the line would then stand directly behind its switch or behind the previous
    // case's end.
    for (size_t at = text.find("mov x0[7]"), end = text.find("endmain"); (at = text.find('\n', at) + 1) <= end;)
      if (text.compare(at, 4, "case") && text.compare(at, 7, "default")) places.push_back(at);
    size_t first = places[random() % places.size()], last = places[random() % places.size()];
    // The end goes in first: inserting at the later place leaves the earlier one valid. If both
    // places are the same, begin still lands in front of end and the section is empty.
    text.insert(std::max(first, last), "ps_ordered_end\n"), text.insert(std::min(first, last), "ps_ordered_begin\n");
    Drawing::Settings settings;
    settings.switches.TurnOn("OrderedPixels");
    sctest::ChooseRoute(settings.switches, seed);
    for (uint32_t level : {0, 2}) {
      settings.level = level;
      // Two triangles over the same pixels, so that some pixels overlap and have to wait for each
      // other.
      std::vector<Argument> arguments = {Argument("f32[]:-1,-1,0,1,3,-1,0,1,-1,3,0,1,-1,-1,0,1,3,-1,0,1,-1,3,0,1")};
      try {
        Drawing drawing(7, kOneInput + text, settings);
        drawing.draw(arguments);
        for (const sctest::Executor::Export& out : drawing.pixelExports)
          for (uint32_t c = 0; c < 4 && out.target < random_il::kRegisters; ++c)
            ASSERT_EQ(words[random_il::kWords + 4 * out.target + c], out.values[c][0]) << "seed " << seed << " level " << level;
      } catch (const std::exception& problem) {
        ADD_FAILURE() << "seed " << seed << " level " << level << ": " << problem.what();
      }
    }
  }
}

// A vertex program that overwrites every register leaves the kernel all that it needs behind the call, in a loop.
TEST(Drawing, TransformTakesAllRegisters) {
  constexpr uint32_t kCount = 60;
  // Register i holds i + 1 times the input, and the sum afterwards needs them all, so that the
  // vertex program takes as many registers as it can.
  std::string text = "il_vs_2_0\ndcl_input_generic v0\ndcl_output_position o0\nmov r0, v0\n";
  for (uint32_t i = 1; i <= kCount; ++i)
    text += "add r" + std::to_string(i) + ", r" + std::to_string(i - 1) + ", v0\n";
  text += "mov r0, r" + std::to_string(kCount) + "\n";
  for (uint32_t i = kCount; --i;) text += "add r0, r0, r" + std::to_string(i) + "\n";
  text += "mov o0, r0\nend\n"
          "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_cb cb0[1]\ndcl_literal l0, 0, 1, 2, 4\n"
          "mov r0.x, vTidInGrp.x\nmov r0.y, l0.x\nishl r1.x, r0.x, l0.w\nuav_raw_load_id(0) r4, r1.x\nmov r3.x, l0.x\n"
          "whileloop\nige r3.y, r3.x, l0.z\nbreak_logicalnz r3.y\ntransform_vertex r2, r0, cb0[0].xy\nadd r4, r4, r2\n"
          "iadd r3.x, r3.x, l0.y\nendloop\nuav_raw_store_id(0) mem0, r1.x, r4\nend\n";
  // For 60 registers this is 2 * (1830 + 60) = 3780. The kernel adds both calls to the value that
  // it loaded, so each result is 3781 times its input.
  const float factor = 2 * (kCount * (kCount + 1) / 2 + kCount);    // two calls, each of 2 + 3 + … times the input
  for (uint32_t family = 2; family <= kFamilyCount; ++family)
    for (uint32_t level : {0, 2}) {
      Drawing::Settings settings;
      settings.level = level;
      // The first argument feeds the vertex program and the second is the kernel's buffer. They
      // start alike, so one factor describes the result; they hold the data of two lanes.
      std::vector<Argument> arguments = {Argument("f32[]:1,2,3,4,5,6,7,8"), Argument("f32[]:1,2,3,4,5,6,7,8")};
      Drawing(family, text, settings).draw(arguments);
      const float* results = reinterpret_cast<const float*>(arguments[1].data.get());
      for (uint32_t i = 0; i < 8; ++i) EXPECT_EQ((i + 1) * (factor + 1), results[i]) << family << level;
    }
}

// Random kernels have vertices transformed by random vertex programs, and lose nothing.
TEST(Drawing, RandomTransforms) {
  for (uint32_t seed : RandomCases(60)) {
    // Two different random programs: one becomes the vertex program, the other the kernel that
    // calls it.
    random_il::Program called(seed, random_il::kRegisters, false, false), kernel(seed + 1);
    bool ends[2];
    const std::vector<uint32_t> position = called.Compute(&ends[0]), stored = kernel.Compute(&ends[1]);
    if (!ends[0] || !ends[1]) continue;
    // The call transforms one to three vertices, and the register that becomes the position varies
    // with the seed.
    const uint32_t batch = 1 + seed % 3, reg = seed / 3 % random_il::kRegisters;
    std::string vertex = called.StageText("il_vs_2_0\ndcl_input_generic v0", "", 0), text = kernel.Text(false);
    const std::string output = "dcl_output_generic o" + std::to_string(reg);
    // The 18 characters are the length of "dcl_output_generic"; the register's number behind it
    // stays. This turns one of the outputs into the position, which is what the call returns.
    vertex.replace(vertex.find(output), 18, "dcl_output_position");
    std::string results, numbers, stores = "dcl_raw_uav_id(1)\ndcl_cb cb0[1]\n";
    // Builds the operands of one call for the whole batch: a result register from r70 on for each
    // vertex, and a pair of numbers for each, followed by the constant's pair.
    for (uint32_t i = 0; i < batch; ++i) {
      results += (i ? ", r" : "r") + std::to_string(70 + i), numbers += "l0.xx, ";
      stores += "mov r80.x, l0.x\n";
    }
    stores += "transform_vertices_num(" + std::to_string(batch) + ") (" + results + "), (" + numbers + "cb0[0].xy)\n";
    // Stores the results one behind the other. The next address is kept in r80.y and made from the
    // previous one, so it has to survive in registers across the stores.
    for (uint32_t i = 0; i < batch; ++i)
      stores += "mov r80.x, " + std::string(i ? "r80.y" : "l0.x") + "\nuav_raw_store_id(1) mem0, r80.x, r" +
                std::to_string(70 + i) + "\niadd r80.y, r80.x, l2.x\n";
    // Puts the call behind the last line of this form, so that the kernel's random values exist
    // before the call and are stored after it.
    text.insert(text.find('\n', text.rfind("lds_store_id(1) r20.x, l0.x")) + 1, stores);
    Drawing::Settings settings;
    settings.words = {{3734, batch}};
    // Most registers may change in the call, so that the kernel has to keep much in memory.
    if (seed % 4 == 1)
      settings.changeRecord = [seed](SCShaderOutput* record) {
        // The hook sees the records of both programs, and the cast below is right only for the
        // vertex program's.
        if (record->shaderKind != SCStageVS) return;
        SCTransformShaderDesc& program = static_cast<SCShaderOutputVS*>(record)->transform;
        // Marks s16 to s63 as changed by the call, one bit each, 32 in a word: s40 is bit 8 of
        // word 1. The next line does the same for all vector registers but the last few, from none
        // to 15 by the seed.
        for (uint32_t reg = 16; reg < 64; ++reg) program.sgprMod[reg / 32] |= 1u << reg % 32;
        for (uint32_t reg = 0; reg < 256 - seed / 4 % 16; ++reg) program.vgprMod[reg / 32] |= 1u << reg % 32;
      };
    sctest::ChooseRoute(settings.switches, seed);
    std::string chosen;
    if (seed / 3 % 2) chosen = sctest::ChooseSwitches(settings.switches, seed);
    SCOPED_TRACE("switches" + chosen);
    for (uint32_t level : {0, 2}) {
      settings.level = level;
      std::vector<Argument> arguments = {Argument("f32[]:0,0,0,1"), Argument("u32[" + std::to_string(kernel.result()) + "]:0"),
                                         Argument("u32[" + std::to_string(4 * batch) + "]:0")};
      try {
        Drawing(2 + seed % 6, vertex + text, settings).draw(arguments);
        const uint32_t* words = reinterpret_cast<const uint32_t*>(arguments[1].data.get());
        // The kernel's own results must be those that it has without a call: nothing that it kept
        // across the call may be lost.
        EXPECT_EQ(stored, std::vector<uint32_t>(words, words + kernel.result())) << "seed " << seed << " level " << level;
        words = reinterpret_cast<const uint32_t*>(arguments[2].data.get());
        // All vertices of a batch must return the same position, the four words of the chosen
        // register in the computed state.
        for (uint32_t i = 0; i < 4 * batch; ++i)
          ASSERT_EQ(position[random_il::kWords + 4 * reg + i % 4], words[i]) << "seed " << seed << " level " << level << ", " << i;
      } catch (const std::exception& problem) {
        ADD_FAILURE() << "seed " << seed << " level " << level << ": " << problem.what();
      }
    }
  }
}

// Damaged programs are refused or compiled, and everything is returned; also when memory runs out.
TEST(Drawing, DamagedPrograms) {
  for (uint32_t seed : RandomCases(500)) {
    std::mt19937 random(seed);
    std::string text = kVertex + "il_ps_2_0\ndcl_input_generic_interp(linear) v1\ndcl_output_generic o0\n"
                                 "dcl_literal l0, 0, 1, 2, 3\neval_snapped r0, v1, l0\nlt r0.x, v1.x, l0.x\n"
                                 "discard_logicalnz r0.x\ndsx r1, v1\nmov o[l0.x], r1\nmov oDepth, v[l0.y].x\nend\n";
    // The seed's remainder by 3 picks the kind of program: vertex and pixel, geometry with two
    // streams, or patches.
    if (seed % 3 == 1)
      text = Geometry("dcl_output_position o0\ndcl_output_generic o1\ndcl_stream 1\ndcl_output_generic o2\ndcl_literal l0, 0, 1, 2, 3\n"
                      "mov r0, l0\nmov o0, v[r0.x][0]\nmov o1, v[1][0]\nemit_stream 0\nmov o2, vPrim\nemit_stream 1\ncut_stream 0\n", 8);
    if (seed % 3 == 2)
      text = kOneInput + kHullHead + (random() % 2 ? kPoints + kFactors : kPhasesThatJump) + "end\n" + kDomain + kPixel;
    const uint32_t families = seed % 3 ? 6 : 7;
    for (uint32_t k = 1 + random() % 3; k; --k) {        // another digit, or a line that is missing or stands there twice
      // Skips the first 10 characters, the line "il_vs_2_0" with its end, so that the text still
      // begins as a vertex program.
      size_t at = 10 + random() % (text.size() - 10);
      if (const uint32_t kind = random() % 4; kind < 2) {
        const size_t line = text.rfind('\n', at) + 1, behind = text.find('\n', at) + 1;
        const std::string own = text.substr(line, behind - line);
        // Leaves alone the last line if it has no end, and the lines that begin a program, since
        // without these the stages would run into one another.
        if (!line || !behind || !own.compare(0, 3, "il_")) continue;
        if (kind) text.erase(line, own.size());
        else text.insert(line, own);
        continue;
      }
      while (at < text.size() && !isdigit(text[at])) ++at;
      if (at < text.size()) text[at] = '0' + random() % 10;
    }
    Drawing::Settings settings;
    settings.together = true;
    sctest::ChooseRoute(settings.switches, seed / 3);
    try {
      Drawing(seed % 2 ? 7 : 1 + seed / 3 % families, text, settings);
    } catch (const std::exception& problem) {
      // Being refused is fine. What isn't is a message that something allocated wasn't returned,
      // or that the compiler's own graph was broken.
      EXPECT_EQ(nullptr, strstr(problem.what(), "isn't returned")) << text;
      EXPECT_EQ(nullptr, strstr(problem.what(), "broken graph")) << text << problem.what();
    }
  }
  const std::string samples =
      "il_ps_2_0\ndcl_resource_id(0)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)\n"
      "dcl_input_generic_interp(linear) v1\ndcl_output_generic o0\nsample_resource(0)_sampler(0) r1, v1\nmov r0, v1\n"
      "if_logicalnz v1.x\nadd r0, r0, r1\nelse\nmul r0, r0, r0\nendif\nmov o0, r0\nend\n";
  for (const std::string& text : {kVertex + kPixel, kVertex + samples,
                                  Geometry("dcl_output_position o0\nmov o0, v[1][0]\nemit\n", 3),
                                  kOneInput + kHullHead + kPoints + kFactors + "end\n" + kDomain + kPixel}) {
    for (bool directly : {false, true}) {
      Drawing::Settings settings;
      if (directly) settings.switches.TurnOn("DirectRoute");
      // Makes one allocation after the other fail, until the compile gets through without reaching
      // the one that fails. The family changes along with it.
      for (settings.failAt = 0;; ++settings.failAt) {
        try {
          Drawing(1 + settings.failAt % 7, text, settings);
          break;
        } catch (const std::exception& problem) {
          ASSERT_EQ(nullptr, strstr(problem.what(), "isn't returned")) << settings.failAt;
        }
      }
      // Shows that failures did occur, and that the loop didn't end at its first round because the
      // setting had no effect.
      EXPECT_GT(settings.failAt, 3);
    }
    const bool isGroup = text.find("il_gs") != text.npos || text.find("il_hs") != text.npos;
    // The same for compiles of two stages together, in programs that have a hull or geometry
    // stage. The counter begins at its default, and the check below passes over negative values,
    // which stand for no failure.
    for (Drawing::Settings settings; isGroup; ++settings.failGroupAt) {
      settings.together = true;
      try {
        if (settings.failGroupAt < 0) continue;
        Drawing(7, text, settings);
        EXPECT_GT(settings.failGroupAt, 3);
        break;
      } catch (const std::exception& problem) {
        ASSERT_EQ(nullptr, strstr(problem.what(), "isn't returned")) << settings.failGroupAt;
      }
    }
  }
}

// A damaged pair of a kernel and the vertex program that it calls
TEST(Drawing, DamagedTransforms) {
  // A small pair that uses what can go wrong between the two: an indexed array, constants of both,
  // the vertex's number and a batch of two.
  const std::string text = "il_vs_2_0\ndcl_input_generic v0\ndcl_input_vertexid v1\ndcl_output_position o0\ndcl_cb cb0[2]\n"
                           "dcl_indexed_temp_array x0[3]\nmov x0[1], v0\nadd o0, x0[1], cb0[1]\nmov o1.x, v1.x\nend\n"
                           "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_cb cb0[1]\n"
                           "dcl_literal l0, 4, 0, 1, 2\ntransform_vertices_num(2) (r1, r2), (l0.yy, l0.zy, cb0[0].xy)\n"
                           "uav_raw_store_id(0) mem0, l0.y, r1\nuav_raw_store_id(0) mem0, l0.x, r2\nend\n";
  Drawing::Settings settings;
  for (uint32_t seed : RandomCases(200)) {
    std::mt19937 random(seed);
    std::string damaged = text;
    for (uint32_t k = 1 + random() % 3; k; --k) {
      // Looks for digits in the undamaged text. Replacing a digit keeps the length, so the places
      // are the same in both.
      size_t at = 10 + random() % (text.size() - 10);
      while (at < text.size() && !isdigit(text[at])) ++at;
      if (at < text.size()) damaged[at] = '0' + random() % 10;
    }
    // Odd seeds compile for the batch of two that the kernel asks for, even ones for any number
    // whatever.
    settings.words = {{3734, seed % 2 ? 2 : uint32_t(random())}};
    try {
      Drawing(1 + seed % 7, damaged, settings);
    } catch (const std::exception& problem) {
      EXPECT_EQ(nullptr, strstr(problem.what(), "isn't returned")) << damaged;
      EXPECT_EQ(nullptr, strstr(problem.what(), "broken graph")) << damaged << problem.what();
      // An error must also have a name of its own: the message for unknown ones means that a code
      // came out which nobody describes.
      EXPECT_EQ(nullptr, strstr(problem.what(), "Unknown shader compiler error")) << damaged << problem.what();
    }
  }
  // Removes the random number that the last seed left, so that the runs with failing memory start
  // from the plain settings.
  settings.words.clear();
  // As for single programs, the failing allocation moves on by one until the compile succeeds.
  // Here the families go from 2 to 7.
  for (settings.failAt = 0;; ++settings.failAt) {
    try {
      Drawing(2 + settings.failAt % 6, text, settings);
      break;
    } catch (const std::exception& problem) {
      ASSERT_EQ(nullptr, strstr(problem.what(), "isn't returned")) << settings.failAt;
    }
  }
  EXPECT_GT(settings.failAt, 3);
}

}  // namespace
