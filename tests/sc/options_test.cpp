// Each option of a client, set alone. Programs compute the same with it, but where it is about results; and some
// program's code changes, or the option stands below with the reason why none does.
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "sc/gpu_programs.h"
#include "sc/random_il.h"
#include "tools/gpu_kernel.h"

using sctest::Program;

namespace {

const struct {
  const char* name;
  bool changesSwitches;
} kOptions[] = {
#define SC_OPTION(number, name, effect) {#name, std::string_view(#effect) != "none"},
#include "sc/interface/options.def"
#undef SC_OPTION
};

const std::set<std::string> kAboutResults = {
    "SCOption_KEEP_F32_DENORMS", "SCOption_IGNORE_UNBOUND_RESOURCE", "SCOption_HESTEL_EXPERIMENTAL_USE_MORE_D16",
    "SCOption_DISPATCH_DRAW",  // makes another kind of program, which isn't built yet
};
const std::map<std::string, std::set<std::string>> kChangeNothing = {
    {"every program here has it",
     {"SCOption_CESTRA_UAV_NONARRAY_FIXUP", "SCOption_ESKELFENNIC_VCCZ_CLOBBER_WORKAROUND_BUG457939",
      "SCOption_ESKEL_BARRIER_WORKAROUND_BUG405404", "SCOption_ESKEL_BYTE_SHORT_WRITE_WORKAROUND_BUG317611",
      "SCOption_ESKEL_ENABLE_CALL_STACK", "SCOption_ESKEL_READLANE_SMRD_WORKAROUND_BUG343479"}},
    {"no chip has it", {"SCOption_CESTRA_UAV_EXTENDED_CACHING", "SCOption_VS_PRESERVE_VERTEX_INPUTS"}},
    {"it is for graphics stages",
     {"SCOption_ALLOW_RE_Z",
      "SCOption_AMBREL_ERROR_ON_DOUBLE_MEMEXP",
      "SCOption_AVOID_LDS_BANK_CONFLICT_ONCHIP_GS",
      "SCOption_AVOID_LDS_BANK_CONFLICT_ONCHIP_TESS",
      "SCOption_ESKEL_GS_MAX_EMIT_VERTEX_CONTROL",
      "SCOption_ESKEL_SPI_NULL_WAVE_WORKAROUND_BUG335260",
      "SCOption_ESKEL_ZEXP_BUG337892",
      "SCOption_GALVOR_DISABLE_INPUTOUTPUT_D16_PACKING",
      "SCOption_GALVOR_EXPORT_D16",
      "SCOption_HESTEL_LS_VGPR_RESTORE_WORKAROUND_BUGKORVEQ_1415",
      "SCOption_HESTEL_SET_OUT_OF_BOUND_VIEWPORT_INDEX_ZERO",
      "SCOption_HESTEL_TRANSFORM_FOR_POPS",
      "SCOption_HS_ICP_NUM_BY_USER_DATA",
      "SCOption_HS_IDENTIFY_PASS_THROUGH",
      "SCOption_HS_NO_PASS_THROUGH_OGL",
      "SCOption_HS_OFFCHIP_COPY_ALL_AT_END",
      "SCOption_HS_OFFCHIP_COPY_BY_ELEMENT",
      "SCOption_HS_OFFCHIP_COPY_BY_MULTI_ELEMENTS",
      "SCOption_HS_OFFCHIP_COPY_FULL_WAVE",
      "SCOption_HS_OFFCHIP_COPY_INTERLEAVE",
      "SCOption_HS_OFFCHIP_SKIP_DATA_COPYING_FOR_CULLED_PATCHES",
      "SCOption_HS_REMOVE_TESS_FACTOR_WRITES",
      "SCOption_IGNORE_CONSERVATIVE_DEPTH_CLAMP",
      "SCOption_LATE_POSITION_EXPORT",
      "SCOption_QTRK484126_VINTERP_READLANE_DEPENDENCY",
      "SCOption_REPACK_FETCH_INPUTS_BY_FOUR",
      "SCOption_SCHEDULE_EXPORTS",
      "SCOption_SIMPLIFY_DS_USING_KNOWN_PATCH_INFO",
      "SCOption_SUPPRESS_DUMMY_PARAMETER_EXPORT",
      "SCOption_UNPATCHABLE_EXPORTS",
      "SCOption_USE_ID_INPUTS_FROM_FETCH_SHADER"}},
    {"its step isn't built",
     {"SCOption_AGGRESSIVE_REMAT",
      "SCOption_DISABLE_SCRATCH_TO_ARRAY", "SCOption_GALVOR_DISABLE_PACKED_MATH",
      "SCOption_GALVOR_DISABLE_REGISTER_PACKING", "SCOption_IGNORE_FETCH_IN_CF",
      "SCOption_MEMORY_FOR_QUORLAN", "SCOption_POST_RA_INSTRUCTION_SCHEDULING",
      "SCOption_USE_GROUPS_FOR_LATENCY_SCHEDULING", "SCOption_WAVE_PRIO_ON_STARTUP"}},
    {"nobody asks for its switch yet",
     {"SCOption_AGGRESSIVE_HOIST",
      "SCOption_CAN_REMOVE_F32_F16_F32",
      "SCOption_CLAUSE_DISREGARDING_COORDS",
      "SCOption_COMBINE_BUFFER_AND_CVT",
      "SCOption_DGPU_SYSTEM_ATOMICS",
      "SCOption_DISABLE_IMAGE_MIP_ZERO_OPTIMIZATION",
      "SCOption_DISABLE_PEEPHOLE_ON_SMALL_SHADERS",
      "SCOption_ESKEL_ENABLE_DYNAMIC_REFERENCED_CB",
      "SCOption_FENNIC_FORCE_FLAT_64",
      "SCOption_FRACT_CESTRADOVRINESKEL_BUG301460_WORKAROUND",
      "SCOption_GALVOR_RELAXED_MULTIPLY_ZERO",
      "SCOption_GRA_COALESCE_REG_WAVE_LIMIT",
      "SCOption_HESTEL_DS_OPTIMIZE_DATA_FETCH",
      "SCOption_HESTEL_UNSAFE_MAD_MIX",
      "SCOption_IF_CONVERSION_ALWAYS",
      "SCOption_IF_CONVERSION_GUARANTEE",
      "SCOption_IF_CONVERSION_HEURISTIC",
      "SCOption_IF_CONVERSION_HEURISTIC_OGL",
      "SCOption_NO_IF_CONVERSION",
      "SCOption_PBQP_REGISTER_ALLOCATION",
      "SCOption_RELEASE_PATTERNS_MEMORY",
      "SCOption_REMAP_INT_REG",
      "SCOption_SPLIT_INTO_SCALAR",
      "SCOption_USE_BUFFER_FOR_HSA_GLOBAL",
      "SCOption_USE_GETPC_FOR_HIGH_32_BITS_OF_32_BIT_POINTER",
      "SCOption_USE_LEGACY_LOG_EXP",
      "SCOption_VGPR_FORWARDING_FOR_POWER"}},
    {"it needs other programs, or another option",
     {"SCOption_GALVOR_QTRK502672_SGPR_WRAP",
      "SCOption_ADD_S_CBRANCH_EXECZ_AT_SHADER_START_TO_SUPPORT_ICACHE_PREFETCH",
      "SCOption_AMBREL_ARRAY_SAMPLE_FIXUP",
      "SCOption_AMBREL_SAMPLEG_CUBEMAP_GRAD",
      "SCOption_COMPUTE_MIN_MAX_EXECUTION_PATHS",
      "SCOption_DONT_COMPLAIN_ABOUT_UNDCLD_RESOURCES",
      "SCOption_DONT_SCHEDULE_ACROSS_BARRIERS",
      "SCOption_EMBED_IMMEDIATE_CONST_ARRAYS",
      "SCOption_ENABLE_REFACTORING",
      "SCOption_ESKEL_ANISO_CONTROL_FILTERING",
      "SCOption_ESKEL_DS_OFFSET_FOLDING",
      "SCOption_ESKEL_FETCH4_DX9_NO_OUTPUT_SWIZZLE",
      "SCOption_ESKEL_IFORK_BACKJUMP_WORKAROUND_BUG368004",
      "SCOption_FENNIC_FLAT_SCRATCH_OOB_WORKAROUND_BUG379895",
      "SCOption_FETCH4_USE_DX9_RULE",
      "SCOption_FORCE_FRACT_RTZ",
      "SCOption_GALVOR1_KORVE___IMAGE_STORE_D16_WORKAROUND",
      "SCOption_GALVOR_FLUSH_F16_DENORMS",
      "SCOption_GALVOR_UNSAFE_CONVERT_TO_F16",
      "SCOption_HESTEL_DISABLE_D16_HI",
      "SCOption_HESTEL_KORVEQ_1441_1D_DEPTH_TEXTURES",
      "SCOption_HESTEL_KORVEQ_1641_CACHE_LINE_STRADDLING_BUG",
      "SCOption_HESTEL_KORVEQ_864_IMAGE_GATHER_H_PCK_WORKAROUND",
      "SCOption_HESTEL_SPLIT_USER_DATA_SGPRS",
      "SCOption_HSA_WAITCNT_AFTER_RELEASE",
      "SCOption_QTRK460287_FILL_SIMD_WITH_VGPRS",
      "SCOption_QTRK463071_RANGE_CHECK_FOR_SMRD",
      "SCOption_REASSOCIATE_AGGRESSIVELY",
      "SCOption_SAMPLEC_FULL_DMASK",
      "SCOption_SELECTIVE_INLINE",
      "SCOption_SKIP_BOUNDS_CHECK_FOR_IDIV_AND_F16LN",
      "SCOption_SUPPRESS_PIREDUCE_F16",
      "SCOption_SUPPRESS_PIREDUCE_F32",
      "SCOption_UNDEF_ZERO",
      "SCOption_USE_F16FMA_FOR_F16MAD"}},
};

bool IsKnownToChangeNothing(const std::string& name) {
  for (const auto& [reason, names] : kChangeNothing)
    if (names.count(name)) return true;
  return false;
}

// Besides, some with images, local memory, halves and numbers of 64 bits.
const std::vector<Program>& Programs() {
  static const std::vector<Program> programs = [] {
    std::vector<Program> all;
    for (const Program& program : sctest::ReadPrograms(TEST_DATA "/../run/gpu"))
      if (program.isComplete) all.push_back(program);
    for (uint32_t seed : {3, 4}) {
      const random_il::Program mixed(seed);
      all.push_back({"mixed " + std::to_string(seed), random_il::Program(seed).Text(true, 0x1000)});
      all.back().arguments = {"u32[" + std::to_string(mixed.result()) + "]:0", "u32x4:16,5,2654435769,64"};
    }
    all.push_back({"images", R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_raw_uav_id(0)
dcl_uav_id(2)_type(2d)_fmtx(uint)
dcl_literal l0, 0, 1, 2, 4
iand r1, vAbsTidFlat.x, l0.y
mov r2, l0.x
load_ext_resource(5)_resourcetype(2d)_non_uniform_res_idx r3, r2, r1, r1
uav_load_id(2) r4, r2
iadd r3, r3, r4
uav_store_id(2) r2, r3
imul r0.x, vAbsTidFlat.x, l0.w
iadd r0.x, r0.x, cb1[0].x
uav_raw_store_id(0) mem0.x, r0.x, r3.x
endmain
end
)"});
    all.back().global = all.back().local = {4, 1, 1};
    all.back().arguments = {"u32[4]:0", "u32image2d[2,1]:7,0", "u32image2d[3,1]:9,0", "u32image2d[2,1]:5,0"};
    return all;
  }();
  return programs;
}

struct Outcome {
  std::vector<uint32_t> code;
  std::string results;
};
Outcome Compute(const Program& program, uint32_t family, const sctest::NamedSwitches& switches) {
  Outcome outcome;
  std::vector<Argument> arguments;
  for (const std::string& argument : program.arguments) arguments.emplace_back(argument);
  try {
    GpuKernel kernel(family, program.il, program.options + " -limit-scalar-registers=96", switches);
    outcome.code = kernel.code();
    if (program.name == "images") kernel.layout.images = {{1, {false, 5}}, {2, {false, 6}}, {3, {true, 2}}};
    kernel.run(arguments, program.global, program.local);
    for (const Argument& a : arguments) outcome.results.append(reinterpret_cast<const char*>(a.data.get()), a.size);
  } catch (const std::exception& problem) {
    outcome.results = problem.what();
  }
  return outcome;
}
const Outcome& Usual(size_t program, uint32_t family) {
  static std::map<std::pair<size_t, uint32_t>, Outcome> known;
  const auto found = known.find({program, family});
  if (found != known.end()) return found->second;
  return known[{program, family}] = Compute(Programs()[program], family, {});
}

class Options : public testing::TestWithParam<uint32_t> {};

}  // namespace

TEST_P(Options, ChangeCodeAndNotResults) {
  const uint32_t option = GetParam();
  const std::string name = kOptions[option].name;
  if (!kOptions[option].changesSwitches) return;
  const bool changesNothing = IsKnownToChangeNothing(name);
  sctest::NamedSwitches switches;
  switches.options[option / 32] |= 1u << option % 32;
  bool changes = false;
  for (uint32_t turn = 0; turn < (changesNothing ? 1 : 7) && (!turn || !changes); ++turn)
    for (size_t p = 0; p < Programs().size(); ++p) {
      const uint32_t family = 1 + (option + p + turn) % 7;
      const Outcome &usual = Usual(p, family), outcome = Compute(Programs()[p], family, switches);
      changes |= outcome.code != usual.code;
      EXPECT_TRUE(kAboutResults.count(name) || outcome.results == usual.results)
          << name << ": " << Programs()[p].name << " on family " << family;
    }
  EXPECT_EQ(!changesNothing, changes) << name;
}
INSTANTIATE_TEST_SUITE_P(All, Options, testing::Range(5u, uint32_t(SCOptionCount)));
