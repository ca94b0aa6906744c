// Each option of a client, set alone or beside those that it needs; what every client sets is left out. Programs
// compute the same, but where it is about results; and some program's code changes, here or in stage_options.py.
#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <set>

#include "gpu_backend/sc_options.h"
#include "sc/gpu_programs.h"
#include "sc/compile_il.h"
#include "sc/compute_shader.h"
#include "sc/il_translation.h"
#include "sc/judge.h"
#include "sc/random_il.h"
#include "tools/gpu_kernel.h"

using sctest::Program;

namespace {

// The test uses the number of an option as an index here, so options.def has to list them in order
// and without gaps. The macro itself ignores the number.
const struct {
  const char* name;
  // False for an option whose effect is given as none; the test passes over those.
  bool changesSwitches;
} kScOptions[] = {
#define SC_OPTION(number, name, effect) {#name, std::string_view(#effect) != "none"},
#include "sc/interface/options.def"
#undef SC_OPTION
};

// For these, results may differ in any program. Their code still has to change somewhere.
const std::set<std::string> kAboutResults = {
    "SCOption_KEEP_F32_DENORMS", "SCOption_IGNORE_UNBOUND_RESOURCE", "SCOption_HESTEL_EXPERIMENTAL_USE_MORE_D16",
    "SCOption_DONT_COMPLAIN_ABOUT_UNDCLD_RESOURCES", "SCOption_USE_F16FMA_FOR_F16MAD",
    "SCOption_ESKEL_ENABLE_DYNAMIC_REFERENCED_CB", "SCOption_GALVOR_FLUSH_F16_DENORMS",
};
// What may compute something else in one program: of what is no number, or of denormals.
const std::map<std::string, std::string> kAboutRareNumbers = {
    {"SCOption_USE_NONIEEE_OP", "limits.il"},
    {"SCOption_ENABLE_REFACTORING", "limits.il"},
    {"SCOption_SEPARATE_LDS_INSTRUCTIONS", "least_denormal.il"},
    {"SCOption_MIN_MAX_DENORM_WORKAROUND", "least_denormal.il"},
};
// What has a say beside others: options or switches.
const std::map<std::string, std::vector<std::string>> kBeside = {
    {"SCOption_ESKEL_FETCH4_DX9_NO_OUTPUT_SWIZZLE", {"FETCH4_USE_DX9_RULE"}},
    {"SCOption_GALVOR_UNSAFE_CONVERT_TO_F16", {"HESTEL_EXPERIMENTAL_USE_MORE_D16"}},
    {"SCOption_GRA_COALESCE_REG_WAVE_LIMIT", {"C1", "SparseInterference"}},
    {"SCOption_ENABLE_REFACTORING", {"REASSOCIATE_AGGRESSIVELY"}},
    {"SCOption_USE_GETPC_FOR_HIGH_32_BITS_OF_32_BIT_POINTER", {"ESKEL_ENABLE_DYNAMIC_REFERENCED_CB"}},
    {"SCOption_HESTEL_KORVEQ_864_IMAGE_GATHER_H_PCK_WORKAROUND",
     {"HESTEL_EXPERIMENTAL_USE_MORE_D16", "GALVOR_UNSAFE_CONVERT_TO_F16"}},
    {"SCOption_REASSOCIATE_AGGRESSIVELY", {"ENABLE_REFACTORING"}},
    {"SCOption_USE_F16FMA_FOR_F16MAD", {"ENABLE_REFACTORING"}},
    {"SCOption_SPLIT_INTO_SCALAR", {"AMBREL_SCHED_NO_PRESPLIT"}},
};

// What is about graphics stages has a row there, with a program whose code it changes.
bool IsTriedOnDrawings(const std::string& name) {
  // The file is read once and kept. If it can't be opened the text is empty, and then no option
  // counts as tried there.
  static const std::string rows = [] {
    std::ifstream in(TEST_DATA "/stage_options.py");
    return std::string(std::istreambuf_iterator<char>(in), {});
  }();
  // The line break before and the blank after make the whole name match at the start of a line, so
  // an option isn't taken for a longer one that begins alike.
  return rows.find("\n" + name.substr(strlen("SCOption_")) + " ") != rows.npos;
}

// These are compiled but not run, so they may use samplers and resources that nobody provides.
// What is compared is their code and the figures that the compiler reports with it.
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
)",
R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_cb cb1[4]
dcl_resource_id(0)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_literal l0, 0, 16, 2, 0
imul r0.x, vTidInGrpFlat.x, l0.y
uav_raw_load_id(0) r1, r0.x
load_resource(0) r2, r1
load_resource(0) r3, r1.zwzw
load_resource(0) r4, r1.ywyw
add r2, r2, r3
add r2, r2, r4
uav_raw_store_id(0) mem0, r0.x, r2
endmain
end
)",
R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_cb cb1[4]
dcl_uav_id(2)_type(2d)_fmtx(float)
dcl_literal l0, 0, 16, 2, 0
imul r0.x, vTidInGrpFlat.x, l0.y
uav_raw_load_id(0) r1, r0.x
uav_store_id(2)_d16 r1, r1
mov r2, l0
uav_raw_store_id(0) mem0, r0.x, r2
endmain
end
)",
R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_literal l0, 0, 16, 2, 0
imul r0.x, vTidInGrpFlat.x, l0.y
uav_raw_load_id(0) r1, r0.x
f162f r2.x, r1.x
mad r2.x, r2.x, r1.y, r1.z
f162f r2.y, r1.w
add r2.y, r2.y, r1.y
mov r2.zw, r1
uav_raw_store_id(0) mem0, r0.x, r2
endmain
end
)",
R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_literal l0, 0, 16, 2, 0
imul r0.x, vTidInGrpFlat.x, l0.y
uav_raw_load_id(0) r1, r0.x
mul_ieee r2.x, r1.x, r1.y
mad_ieee r2.x, r1.x, r1.z, r2.x
f16mul r2.y, r1.x, r1.y
f16add r2.y, r2.y, r1.z
mul_ieee r2.z, r1.x, r1.y
add r2.z, r2.z, r1.w
uav_raw_store_id(0) mem0.xyz, r0.x, r2.xyz
endmain
end
)",
R"(il_cs_2_0
dcl_num_thread_per_group 512
dcl_raw_uav_id(0)
dcl_lds_id(1) 8192
dcl_literal l0, 0, 4, 2, 1
imul r0.x, vTidInGrpFlat.x, l0.y
uav_raw_load_id(0) r1, r0.x
lds_store_id(1) r0.x, r1.x
mov r5, l0.x
mov r2, l0.x
whileloop
fence_threads_lds
lds_load_id(1) r3.x, r1.y
imul r2, r2, r1.yzwx
iadd r2.x, r2.x, r3.x
iadd r4.x, r0.x, r5.x
lds_load_id(1) r4.x, r4.x
ixor r5.y, r5.y, r4.x
imul r5.y, r5.y, r1.x
iadd r5.x, r5.x, l0.w
ige r6.x, r5.x, l0.z
break_logicalnz r6.x
endloop
iadd r2.y, r2.y, r5.y
uav_raw_store_id(0) mem0, r0.x, r2
endmain
end
)",
R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_raw_uav_id(0)
dcl_literal l0, 0, 16, 2, 0
dcl_literal l1, 5, 3, 4, 7
imul r0.x, vTidInGrpFlat.x, l0.y
uav_raw_load_id(0) r1, r0.x
mov r3, l1
mov r3.x, r1.x
round_nearest r3, r3
uav_raw_store_id(0) mem0, r0.x, r3
endmain
end
)",
R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_resource_id(0)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_raw_uav_id(0)
dcl_literal l0, 0, 16, 2, 0
imul r0.x, vTidInGrpFlat.x, l0.y
uav_raw_load_id(0) r2, r0.x
imul r4.x, r2.x, r2.y
fetch4hpck_resource(0)_sampler(1)_img_dfmt(8_8)_d16 r1, r2
uav_raw_store_id(0) mem0, r0.x, r2
uav_raw_store_id(0) mem0.x, r0.x, r4.x
uav_raw_store_id(0) mem0.x, r0.x, r1.x
endmain
end
)"};

// Machine-level code as no IL program asks for it: orders of memory, barriers in a row, loads of 12 bytes, forks.
const char* const kGraphs[] = {
    R"(func main b0 b0

b0 in main:
BUFFER_STORE_DWORD v[0], 0, v[1], s[8]:16 {memoryOrder=3 memoryScope=4}
v[1] = BUFFER_LOAD_DWORD v[0], 0, s[8]:16 {memoryOrder=2 memoryScope=3}
S_BARRIER
S_BARRIER
s0:12 = S_LOAD_DWORD s[2]:8, 16
s[4] = S_MOV_B32 s0[8:4]
S_ENDPGM
)",
    R"(func main b0 b4
loop r1 b1 b3 latch b2 in main
b0 in main:
-> b1
b1 in r1 from b0, b2:
S_SLEEP 1
-> b2
b2 in r1 from b1:
s[4]:8 = S_CBRANCH_FORK s[2]:8, b1
-> b1, b3
b3 in r1 from b2:
-> b4
b4 in main from b3:
S_ENDPGM
)"};

// Besides, some with images, local memory, halves and numbers of 64 bits.
const std::vector<Program>& Programs() {
  // Built on first use and never changed afterwards. Usual remembers outcomes by the index in this
  // list, so the order must hold for the whole run.
  static const std::vector<Program> programs = [] {
    std::vector<Program> all;
    // Programs that aren't complete are passed over, as they couldn't be run.
    for (const Program& program : sctest::ReadPrograms(TEST_DATA "/../run/gpu"))
      if (program.isComplete) all.push_back(program);
    // Fixed seeds, so that the programs are the same in every run.
    for (uint32_t seed : {3, 4, 5}) {
      const random_il::Program mixed(seed);
      all.push_back({"mixed " + std::to_string(seed), random_il::Program(seed).Text(true, 0x1000)});
      // The first argument is a buffer of zeros as long as the program says its result is.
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
    // One group of four threads, to match the dcl_num_thread_per_group of the text.
    all.back().global = all.back().local = {4, 1, 1};
    // After the buffer come two images to read and one that is read and written. Compute ties
    // arguments 1 to 3 to resources 5 and 6 and to UAV 2. The program picks between the first two
    // by the lowest bit of the thread's number.
    all.back().arguments = {"u32[4]:0", "u32image2d[2,1]:7,0", "u32image2d[3,1]:9,0", "u32image2d[2,1]:5,0"};
    std::string invariants;  // more than five waves have registers for
    // Each product depends on the thread but not on the turn of the loop, so it could be computed
    // once before it. The literals start at 10 to stay clear of l0, and the last line of each
    // group uses l10, the first one made here.
    for (uint32_t i = 10; i < 70; ++i) {
      const std::string literal = "l" + std::to_string(i);
      invariants += "dcl_literal " + literal + ", " + std::to_string(4567 * i) + ", 0, 0, 0\n";
      invariants += "imul r4.x, vAbsTidFlat.x, " + literal + ".x\n";
      invariants += "ixor r2.x, r2.x, r4.x\nimad r2.x, r2.x, l10.x, r2.y\n";
    }
    // Threads leave the loop at different times: thread 0 at once, and thread 3 after three turns,
    // when r2.y has reached its number.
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
    // Eighty dependent instructions go where a sample has its mark, which puts a store and the
    // load of the same address far apart.
    for (uint32_t i = 0; i < 80; ++i) much += "imad r3, r3, r3.yzwx, r0.x\n";
    // Taken by value, since the mark is replaced in the copy.
    for (std::string text : kSamples) {
      constexpr std::string_view kMark = "; much between\n";
      if (const size_t at = text.find(kMark); at != text.npos) text.replace(at, kMark.size(), much);
      // The name is more than a label: Compute goes by it to decide how a program is compiled and
      // whether it runs.
      all.push_back({"samples", text});
    }
    // Indexes the constants by a value that differs between threads, and is compiled by
    // CompileForOwnLayout with user data placed by the client.
    all.push_back({"user data", R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_raw_uav_id(0)
dcl_literal l0, 4, 1, 0, 0
imul r0.x, vTidInGrpFlat.x, l0.x
iand r1.x, vTidInGrpFlat.x, l0.y
mov r2, cb1[r1.x+1]
uav_raw_store_id(0) mem0.x, r0.x, r2.x
endmain
end
)"});
    for (const char* text : kGraphs) all.push_back({"graph", text});
    return all;
  }();
  return programs;
}

struct Outcome {
  // For programs that GpuKernel compiles, this also holds register counts, scratch size and
  // statistics, so an option that moves just those counts as changing the code.
  std::vector<uint32_t> code;
  // The bytes of all arguments after the run, or the message of what went wrong. It stays empty
  // for programs that aren't run.
  std::string results;
};

// Those that each client sets are tried by leaving them out.
bool IsUsual(uint32_t option) {
  // Parses an empty option string, which leaves the defaults, and looks in both lists made from
  // them. Being set in either is enough.
  ParsedOptions parsed;
  parseBuildOptions("", parsed, false);
  for (const auto& list : {scOptionsOf(parsed.values), qelScOptionsOf(parsed.values)})
    for (const ScOptionValue& row : list)
      if (uint32_t(row.option) == option && row.value) return true;
  return false;
}

// The client says where user data lies: here in a table, whose address has 32 bits.
Outcome CompileForOwnLayout(const Program& program, uint32_t family, const sctest::NamedSwitches& switches) {
  const IlTranslation il(program.il);
  // An EXPECT and not an ASSERT, because the latter can't be used in a function that returns a
  // value.
  EXPECT_TRUE(il.good) << il.messages;
  constexpr uint32_t kUav = 4, kConstants = 5, kTable = 25, kInTable = 1 << 24;
  const UserDataElement elements[] = {
      {kUav, 0, 0, 4, 0}, {kConstants, 1 << 20 | 1 << 2, 20, 4 | kInTable, 0}, {kTable, 1, 4, 1, 0}};
  // The elements and their count have to be in place before Run, which compiles with them.
  sctest::IlCompile compile;
  compile.named = switches;
  compile.description[0].launchModeFlags = SCLaunchExternalLogicalBinding | SCLaunchUserDataDwordPtr;
  std::copy(std::begin(elements), std::end(elements), compile.elements.begin());
  compile.description[0].userElementCapacity = std::size(elements);
  const uint32_t error = compile.Run(family, il.words, 2);
  // The failure goes into the results, so an option that breaks the compile on one side shows up
  // as a difference.
  return {compile.client.code, error ? "it doesn't compile" : ""};
}

std::vector<uint32_t> AssembleGraph(const Program& program, uint32_t family, sctest::NamedSwitches switches) {
  // Nobody sets the usual options for a graph, so they are added here, except those that the test
  // has unset. Otherwise leaving out a usual option would change nothing. Option n is bit n % 32
  // of word n / 32.
  for (uint32_t option = 0; option < SCOptionCount; ++option)
    if (const uint32_t bit = 1u << option % 32; IsUsual(option) && !(switches.unset[option / 32] & bit))
      switches.options[option / 32] |= bit;
  sctest::ComputeShader shader(family);
  // The same limit that Compute gives to the other programs with -limit-scalar-registers=96.
  shader.description[0].numSGPRsAvailable = 96;
  shader.SetLevel(2, switches);
  shader.Read(program.il);
  try {
    sc::RunSteps(&shader.compiler, sctest::StepsWith({}, "legalise operands").data());
  } catch (const sc::CompileAborted&) {
    // An abort fails the test but doesn't end it; the code so far is returned.
    ADD_FAILURE() << shader.compiler.step << program.il << shader.client.printed;
  }
  return shader.client.code;
}

Outcome Compute(const Program& program, uint32_t family, const sctest::NamedSwitches& switches) {
  Outcome outcome;
  // These two kinds take a path of their own and are never run, so just their code, or a failed
  // compile, can tell outcomes apart.
  if (program.name == "user data") return CompileForOwnLayout(program, family, switches);
  if (program.name == "graph") {
    outcome.code = AssembleGraph(program, family, switches);
    return outcome;
  }
  std::vector<Argument> arguments;
  for (const std::string& argument : program.arguments) arguments.emplace_back(argument);
  try {
    // The C1 switch goes with a lower optimisation level, which has to be asked for in the text of
    // the options as well.
    const char* level = switches.options[0] >> SCOption_C1 & 1 ? " -O1" : "";
    GpuKernel kernel(family, program.il, program.options + " -limit-scalar-registers=96" + level, switches);
    outcome.code = kernel.code();
    const SCShaderOutputCS& told = kernel.output();
    // Appended to the code so that the comparison sees them too.
    for (uint32_t number : {told.NumVgprs, told.NumSgprs, told.ScratchSize}) outcome.code.push_back(number);
    const uint32_t* stats = reinterpret_cast<const uint32_t*>(&told.stats);
    outcome.code.insert(outcome.code.end(), stats, stats + sizeof told.stats / 4);
    // Has to come before the run, since samples have no arguments.
    if (program.name == "samples") return outcome;
    if (program.name == "images") kernel.layout.images = {{1, {false, 5}}, {2, {false, 6}}, {3, {true, 2}}};
    kernel.run(arguments, program.global, program.local);
    // Takes in every argument, inputs too, so a write to an image counts as much as one to the
    // buffer.
    for (const Argument& a : arguments) outcome.results.append(reinterpret_cast<const char*>(a.data.get()), a.size);
  } catch (const std::exception& problem) {
    // Two runs that fail with the same message have equal results. Code that was made before the
    // failure is kept and still compared.
    outcome.results = problem.what();
  }
  return outcome;
}
// Almost every option needs the outcome without it, so each program is computed once per family
// and kept. A reference into a std::map stays good while others are added.
const Outcome& Usual(size_t program, uint32_t family) {
  static std::map<std::pair<size_t, uint32_t>, Outcome> known;
  const auto found = known.find({program, family});
  if (found != known.end()) return found->second;
  return known[{program, family}] = Compute(Programs()[program], family, {});
}

// The parameter is the number of the option.
class Options : public testing::TestWithParam<uint32_t> {};

}  // namespace

TEST_P(Options, ChangeCodeAndNotResults) {
  const uint32_t option = GetParam();
  const std::string name = kScOptions[option].name;
  // Passes without a try if there is nothing to change, or if stage_options.py has a row for the
  // option.
  if (!kScOptions[option].changesSwitches || IsTriedOnDrawings(name)) return;
  sctest::NamedSwitches without, with;
  if (const auto beside = kBeside.find(name); beside != kBeside.end()) {
    // What the option needs is on in both sets, so they differ by this one option. A name that
    // isn't known ends the test.
    for (const std::string& other : beside->second) ASSERT_TRUE(without.TurnOn(other)) << other;
  }
  // A usual option is tried by taking it away, any other by adding it.
  with = without;
  (IsUsual(option) ? with.unset : with.options)[option / 32] |= 1u << option % 32;
  const auto rare = kAboutRareNumbers.find(name);
  bool changes = false;
  // The first turn goes through all programs, so results are always compared there. More turns
  // follow only while no code has changed.
  for (uint32_t turn = 0; turn < 7 && !changes; ++turn)
    for (size_t p = 0; p < Programs().size(); ++p) {
      // Each turn moves every program to the next family, so seven turns cover all pairs. For
      // option 10 and program 3 the first turn takes 13 % 7 = 6, family 7, and the second wraps to
      // family 1.
      const uint32_t family = 1 + (option + p + turn) % 7;
      // The kept outcomes are those with no switches, so they don't serve an option that has
      // others beside it.
      const Outcome usual = kBeside.count(name) ? Compute(Programs()[p], family, without) : Usual(p, family);
      const Outcome outcome = Compute(Programs()[p], family, with);
      changes |= outcome.code != usual.code;
      // Leniency for rare numbers holds for the one program named there; elsewhere the option must
      // keep results as they are.
      const bool mayDiffer =
          kAboutResults.count(name) || (rare != kAboutRareNumbers.end() && rare->second == Programs()[p].name);
      EXPECT_TRUE(mayDiffer || outcome.results == usual.results)
          << name << ": " << Programs()[p].name << " on family " << family;
    }
  EXPECT_TRUE(changes) << name << " changes no program here: add one, or the options that it needs to kBeside";
}
// The upper end isn't included, and options 0 to 4 get no test of their own.
INSTANTIATE_TEST_SUITE_P(All, Options, testing::Range(5u, uint32_t(SCOptionCount)));
