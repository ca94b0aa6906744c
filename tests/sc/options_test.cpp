// Each option of a client, set alone. Programs compute the same with it, but where it is about results; and some
// program's code changes, or the option stands below with the reason why none does, or in stage_options.py.
#include <gtest/gtest.h>

#include <fstream>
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
    "SCOption_DONT_COMPLAIN_ABOUT_UNDCLD_RESOURCES",
};
const std::map<std::string, std::set<std::string>> kChangeNothing = {
    {"every program here has it",
     {"SCOption_CESTRA_UAV_NONARRAY_FIXUP",
      "SCOption_ESKELFENNIC_VCCZ_CLOBBER_WORKAROUND_BUG457939",
      "SCOption_ESKEL_BARRIER_WORKAROUND_BUG405404",
      "SCOption_ESKEL_BYTE_SHORT_WRITE_WORKAROUND_BUG317611",
      "SCOption_ESKEL_ENABLE_CALL_STACK",
      "SCOption_ESKEL_READLANE_SMRD_WORKAROUND_BUG343479",
      "SCOption_GRA_COALESCE_REG_WAVE_LIMIT",
      "SCOption_SELECTIVE_INLINE"}},
    {"no block of a program here would be joined with one that begins with a barrier",
     {"SCOption_DONT_SCHEDULE_ACROSS_BARRIERS"}},
    {"there are registers enough for every program here", {"SCOption_AGGRESSIVE_REMAT"}},
    {"the constant channels that it leaves are found later in every program here",
     {"SCOption_AMBREL_SCHED_NO_PRESPLIT"}},
    {"it is for clients that lay out user data themselves",
     {"SCOption_ESKEL_ENABLE_DYNAMIC_REFERENCED_CB", "SCOption_USE_GETPC_FOR_HIGH_32_BITS_OF_32_BIT_POINTER"}},
    {"no program here reads an image several times", {"SCOption_CLAUSE_DISREGARDING_COORDS"}},
    {"it has a say beside another option",
     {"SCOption_ESKEL_FETCH4_DX9_NO_OUTPUT_SWIZZLE",
      "SCOption_GALVOR1_KORVE___IMAGE_STORE_D16_WORKAROUND",
      "SCOption_GALVOR_UNSAFE_CONVERT_TO_F16",
      "SCOption_HESTEL_KORVEQ_864_IMAGE_GATHER_H_PCK_WORKAROUND",
      "SCOption_HESTEL_UNSAFE_MAD_MIX",
      "SCOption_REASSOCIATE_AGGRESSIVELY",
      "SCOption_SPLIT_INTO_SCALAR"}},
    {"no program has the instructions or the memory that it is about",
     {"SCOption_ENABLE_REFACTORING",
      "SCOption_ESKEL_IFORK_BACKJUMP_WORKAROUND_BUG368004",
      "SCOption_FENNIC_FLAT_SCRATCH_OOB_WORKAROUND_BUG379895",
      "SCOption_HESTEL_KORVEQ_1641_CACHE_LINE_STRADDLING_BUG",
      "SCOption_HSA_WAITCNT_AFTER_RELEASE",
      "SCOption_USE_F16FMA_FOR_F16MAD"}},
};

// What is about graphics stages has a row there, with a program whose code it changes.
bool IsTriedOnDrawings(const std::string& name) {
  static const std::string rows = [] {
    std::ifstream in(TEST_DATA "/stage_options.py");
    return std::string(std::istreambuf_iterator<char>(in), {});
  }();
  return rows.find("\n" + name.substr(strlen("SCOption_")) + " ") != rows.npos;
}

bool IsKnownToChangeNothing(const std::string& name) {
  for (const auto& [reason, names] : kChangeNothing)
    if (names.count(name)) return true;
  return IsTriedOnDrawings(name);
}

const char* const kSamples[] = {
R"(il_cs_2_0
dcl_num_thread_per_group 512
dcl_cb cb1[4]
dcl_literal l0, 4, 1, 2, 0
dcl_literal l1, 0.3, 0.5, 2.0, 0
dcl_resource_id(0)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_resource_id(1)_type(cubemap)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_resource_id(2)_type(2darray)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_resource_id(3)_type(1d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_uav_id(2)_type(2d)_fmtx(float)
dcl_raw_uav_id(0)
dcl_lds_id(1) 8192
itof r0, vAbsTid
sample_g_resource(1)_sampler(1) r1, r0, r0, r0
fetch4_resource(0)_sampler(1) r2, r0
add r1, r1, r2
f16ln r2, r0
add r1, r1, r2
sample_c_resource(0)_sampler(1) r2, r0, r0.x
add r1, r1, r2
sample_c_resource(3)_sampler(1) r2, r0, r0.x
add r1, r1, r2
load_resource(2) r2, vAbsTid
add r1, r1, r2
uav_store_id(2)_d16 vAbsTid, r1
frc r2, r0
add r1, r1, r2
sin_vec r2, r0
add r1, r1, r2
f16sin_vec r2, r0
add r1, r1, r2
f16mad r2, r0, r1, r2
add r1, r1, r2
cos r2.x, cb1[0].y
idiv r2.y, cb1[0].x, cb1[0].y
iadd r1, r1, r2
imul r3.x, vTidInGrpFlat.x, l0.x
iadd r3.y, r3.x, l0.x
lds_store_id(1) r3.y, r1.x
fence_threads_lds
lds_load_id(1) r2.x, r3.x
iadd r1.x, r1.x, r2.x
if_logicalnz r1.x
mov r7.x, l0.x
endif
iadd r1.x, r1.x, r7.x
call 1
uav_raw_store_id(0) mem0, r3.x, r1
endmain
func 1
iadd r1.x, r1.x, r1.y
ret
endfunc
end
)",
R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_raw_uav_id(0)
dcl_typeless_uav_id(5)_stride(4)_length(64)_access(read_only)
dcl_indexed_temp_array x0[4]
dcl_lds_id(1) 1024
dcl_literal l0, 0, 1, 2, 3
dcl_literal l1, 4, 5, 6, 512
mov x0[0], l0
mov x0[1], l1
mov x0[2], l0
mov x0[3], l1
iand r0.x, vTidInGrpFlat.x, l0.w
mov r1, x0[r0.x]
uav_raw_load_id(5) r2, l0.x
iadd r1, r1, r2
iadd r1, r1, r9
if_logicalnz r0.x
iadd r1.x, r1.x, r0.x
endif
if_logicalnz l0.y
fence_threads_lds
endif
iadd r3, r1, l0
call 1
call 1
iadd r0.y, r0.x, l1.w
lds_store_id(1) r0.y, r1.x
; much between
lds_load_id(1) r2.x, r0.y
iadd r1.x, r1.x, r2.x
iadd r1, r1, r3
uav_raw_store_id(0) mem0, l0.x, r1
endmain
func 1
iadd r1, r1, r1.yzwx
ret
endfunc
end
)",
R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_raw_uav_id(0)
dcl_literal l0, 0, 0, 0, 0
sample_resource(0)_sampler(0) r1, l0
uav_raw_store_id(0) mem0, l0.x, r1
endmain
end
)",
R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_resource_id(0)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_raw_uav_id(0)
dcl_literal l0, 0, 0, 0, 0
fetch4hpck_resource(0)_sampler(1)_img_dfmt(8_8)_d16 r1, l0
uav_raw_store_id(0) mem0, l0.x, r1
endmain
end
)",
R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_raw_uav_id(0)
dcl_literal l0, 0, 0, 0, 0
uav_raw_load_id(0) r1, l0.x
mad r1.x, r1.y, r1.z, r1.x
mad r1.x, r1.y, r1.w, r1.x
uav_raw_store_id(0) mem0, l0.x, r1
endmain
end
)"};

// Besides, some with images, local memory, halves and numbers of 64 bits.
const std::vector<Program>& Programs() {
  static const std::vector<Program> programs = [] {
    std::vector<Program> all;
    for (const Program& program : sctest::ReadPrograms(TEST_DATA "/../run/gpu"))
      if (program.isComplete) all.push_back(program);
    for (uint32_t seed : {3, 4, 5}) {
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
    std::string invariants;  // more than five waves have registers for
    for (uint32_t i = 10; i < 70; ++i) {
      const std::string literal = "l" + std::to_string(i);
      invariants += "dcl_literal " + literal + ", " + std::to_string(4567 * i) + ", 0, 0, 0\n";
      invariants += "imul r4.x, vAbsTidFlat.x, " + literal + ".x\n";
      invariants += "ixor r2.x, r2.x, r4.x\nimad r2.x, r2.x, l10.x, r2.y\n";
    }
    all.push_back({"invariants", R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_raw_uav_id(0)
dcl_literal l0, 4, 1, 0, 0
mov r2, l0.z
whileloop
uge r3.x, r2.y, vAbsTidFlat.x
break_logicalnz r3.x
)" + invariants + R"(iadd r2.y, r2.y, l0.y
endloop
imad r0.x, vAbsTidFlat.x, l0.x, cb1[0].x
uav_raw_store_id(0) mem0.x, r0.x, r2.x
endmain
end
)"});
    all.back().global = all.back().local = {4, 1, 1};
    all.back().arguments = {"u32[4]:0"};
    // What the executor doesn't run is compiled alone.
    std::string much;
    for (uint32_t i = 0; i < 80; ++i) much += "imad r3, r3, r3.yzwx, r0.x\n";
    for (std::string text : kSamples) {
      constexpr std::string_view kMark = "; much between\n";
      if (const size_t at = text.find(kMark); at != text.npos) text.replace(at, kMark.size(), much);
      all.push_back({"samples", text});
    }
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
    const SCShaderOutputCS& told = kernel.output();
    for (uint32_t number : {told.NumVgprs, told.NumSgprs, told.ScratchSize}) outcome.code.push_back(number);
    const uint32_t* stats = reinterpret_cast<const uint32_t*>(&told.stats);
    outcome.code.insert(outcome.code.end(), stats, stats + sizeof told.stats / 4);
    if (program.name == "samples") return outcome;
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
  EXPECT_EQ(!changesNothing, changes)
      << name << (changes ? " changes code, against kChangeNothing"
                          : " changes no program here: add one, or the reason to kChangeNothing");
}
INSTANTIATE_TEST_SUITE_P(All, Options, testing::Range(5u, uint32_t(SCOptionCount)));
