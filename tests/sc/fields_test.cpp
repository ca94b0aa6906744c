// Whatever the compiler asks of an instruction or tells in the output record, somebody also sets: in some program, each
// field and flag has another value than its first one. Those that wait for something stand in lists.
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "sc/compile_il.h"
#include "sc/core/cfg.h"
#include "sc/core/inst_fields.h"
#include "sc/core/pipeline.h"
#include "sc/families.h"
#include "sc/gpu_programs.h"
#include "sc/il_translation.h"
#include "sc/random_il.h"

using namespace sc;

namespace {

const char* const kFieldNames[] = {
#define SC_INST_FIELD(class, field, bit) #class "." #field,
#include "sc/core/inst_fields.def"
#undef SC_INST_FIELD
};
const std::set<std::string> kUnsetFields = {
    // graphics stages
    "VectorInterp.upperAttribute",
    "VectorInterp.halving",
    "ScalarOppMisc.mode",
    "ScalarOppMisc.stream",
    "Tbuf.fetch",
    "Export.channels",
    "Export.format",
    "Export.numericKind",
    "Export.src16",
    // other clients
    "VectorOp3Mix.srcDenormMode",
    "VectorOp3ReceiveLane.done",
    "VectorAluDPP.boundControl",
    "VectorAluDPP.laneFlag",
    "ScalarMem.glc",
    "ScalarMemAtomic.atomicKind",
    "ScalarMemAtomic.memoryOrder",
    "ScalarMemAtomic.memoryScope",
    "HsaMem.memoryOrder",
    "HsaMem.memoryScope",
    "DataShareAtomic.laneFlag",
    "DataShareGlobalWaveSync.resourceOffset",
    "MemBuf.rangeCheck",
    "FlatBase.immOffset",
    "FlatBase.glc",
    "FlatBase.tfe",
    "InternalMisc.secondWait",
    "Image.samplerWord3Code",
    "Image.addressCount",
    "Image.highBank",
    "DescriptorInfo.bitOffset",
};
// Redundant moves, and what some clients' options ask for.
constexpr uint32_t kUnsetFlags = SCFlagSelfMove | SCFlagMasked;

std::vector<bool> fieldsSeen(kInstFieldCount);
uint32_t flagsSeen = 0;

void Look(Compiler* c) {
  std::vector<const SCInst*> fresh(uint32_t(SCInstKind::Count));
  for (SCBlock* block : c->cfg->blocks)
    for (SCInst* inst : block->insts) {
      flagsSeen |= inst->flags;
      const SCInst*& first = fresh[uint32_t(inst->kind)];
      if (!first) first = SCInst::Create(c, inst->opcode);
      for (uint32_t i = 0; i < kInstFieldCount; ++i)
        if (!fieldsSeen[i] && kInstFields[i].IsOf(inst) && !kInstFields[i].Equal(inst, first)) fieldsSeen[i] = true;
    }
}

constexpr char kImages[] = R"(il_cs_2_0
dcl_num_thread_per_group 256
dcl_cb cb1[4]
dcl_literal l0, 4, 1, 2, 0
dcl_resource_id(0)_type(2d,unnorm)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_resource_id(3)_type(3d)_fmtx(sint)_fmty(sint)_fmtz(sint)_fmtw(sint)
dcl_resource_id(8)_type(2d)_fmtx(uint)_fmty(uint)_fmtz(uint)_fmtw(uint)
dcl_struct_srv_id(6) 16
dcl_uav_id(2)_type(2d)_fmtx(uint)
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_wavesize 64
itof r0, vAbsTid
sample_resource(0)_sampler(1)_aoffimmi(1,-1,0) r1, r0
sample_b_resource(0)_sampler(1)_prt r2, r0, r0.x
sample_return_code r4.x
sample_c_resource(0)_sampler(1) r3, r0, r0.x
sample_g_resource(0)_sampler(1) r4.yzw, r0, r0, r0
load_resource(3) r5, vAbsTid
fetch4_resource(8)_sampler(1) r6, r0
load_ext_resource(5)_resourcetype(2d) r7, l0, l0.y, l0.y
srv_struct_load_id(6) r8, l0.xy
uav_load_id(2) r9, vAbsTid
uav_read_add_id(2) r9.x, vAbsTid, r0.x
uav_store_id(2) vAbsTid, r9
mad_x2_sat r1, r1, r0, r0
fence_threads_lds
fence_memory
mov r13, Tmr.xyxy
iadd r1, r1, r13
uav_raw_load_id(11)_volatile r12, r9.x
iadd r1, r1, r12
itof r12, r12
dadd r12.xy, r12.xy, r0.xy
mov r1.x, r12.x
wave_scan_iadd_inclusive r10, r9
receivelane_wave r11, r10, r9.x, r10, l0.w
iadd r1, r1, r2
iadd r1, r1, r3
iadd r1, r1, r4
iadd r1, r1, r5
iadd r1, r1, r6
iadd r1, r1, r7
iadd r1, r1, r8
iadd r1, r1, r10
iadd r1, r1, r11
uav_raw_store_id(11) mem0, cb1[0].x, r1
endmain
end
)";

// What few programs ask for.
constexpr char kSeldom[] = R"(il_cs_2_0
dcl_num_thread_per_group 64
dcl_uav_id(9)_type(buffer)_fmtx(uint)
dcl_raw_uav_id(0)
dcl_cb cb1[1]
dcl_literal l0, 4, 1, 2, 0
dcl_literal l1, 0.5, 0.25, 3.0, 0
dcl_resource_id(0)_type(2d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
dcl_resource_id(1)_type(1d)_fmtx(float)_fmty(float)_fmtz(float)_fmtw(float)
itof r0, vAbsTid
add_prec(xyzw) r1, r0, l1
mad_prec(xyzw) r1, r1, r0, l1
mul_rtz r2, r0, l1
add r1, r1, r2
f16add r2, r0, l1
add r1, r1, r2
f2f16_rtz_ovflclamp r2, r1
add r1, r1, r2
sample_resource(0)_sampler(0)_clamp r2, r0
add r1, r1, r2
sample_l_resource(0)_sampler(0)_nomerge r2, r0, l1.x
add r1, r1, r2
resinfo_resource(1) r2, l0.w
add r1, r1, r2
idiv r2.x, cb1[0].x, cb1[0].y
iadd r1.x, r1.x, r2.x
mov r3.xy, l0.xw
uav_raw_load_id(0)_addr(64) r2, r3
add r1, r1, r2
uav_raw_store_id(0)_addr(64)_volatile mem0, r3, r1
uav_read_add_id(0)_addr(64) r2.x, r3, r1.x
add r1.x, r1.x, r2.x
uav_raw_store_id(0) mem0, l0.x, r1
uav_store_id(9) vAbsTid, r1
endmain
end
)";

}  // namespace

TEST(Fields, AreSetSomewhere) {
  std::vector<PipelineStep> steps;
  for (const PipelineStep* step = kPipeline; step->name; ++step) {
    steps.push_back(*step);
    steps.push_back({"look", [](Compiler* c) { return c->cfg != nullptr; }, false, Look});
  }
  steps.push_back({});

  std::vector<std::string> programs = {kImages, kSeldom, random_il::Program(5, 6, true).Text(true)};
  for (const sctest::Program& program : sctest::ReadPrograms(TEST_DATA "/../run/gpu"))
    if (program.il.find("mdef(") == std::string::npos) programs.push_back(program.il);
  programs.push_back(
      "il_cs_2_0\ndcl_num_thread_per_group 1\ndcl_raw_uav_id(0)\nmov r0, c3\nuav_raw_store_id(0) mem0, r0.x, "
      "r0\nend\n");
  SCShaderOutputCS all = {};
  for (const std::string& program : programs)
    for (uint32_t family = 1; family <= kFamilyCount; ++family) {
      sctest::IlCompile compile;
      compile.pipeline = steps.data();
      const IlTranslation il(program);
      ASSERT_TRUE(il.good) << il.messages;
      const uint32_t error = compile.Run(family, il.words, 2);
      if (error == SCFatalUnsupportedInst) continue;       // the first chips don't know all instructions
      EXPECT_EQ(0u, error) << compile.step << " " << family << program.substr(0, 300);
      const uint8_t* own = reinterpret_cast<const uint8_t*>(&compile.output);
      for (size_t i = 0; i < sizeof all; ++i) reinterpret_cast<uint8_t*>(&all)[i] |= own[i];
    }

  for (uint32_t i = 0; i < kInstFieldCount; ++i)
    EXPECT_EQ(!kUnsetFields.count(kFieldNames[i]), fieldsSeen[i]) << kFieldNames[i];
  EXPECT_EQ(0u, flagsSeen & kUnsetFlags);
  for (uint32_t flag : {SCFlagSelfMove, SCFlagMaySkip, SCFlagLegaliserCopy, SCFlagCrossLane, SCFlagKeep, SCFlagMasked})
    EXPECT_TRUE((kUnsetFlags | flagsSeen) & flag) << std::hex << flag;

#define IS_SET(field)                                                                 \
  EXPECT_TRUE([&] {                                                                   \
    const uint8_t* bytes = reinterpret_cast<const uint8_t*>(&all.field);              \
    return std::any_of(bytes, bytes + sizeof all.field, [](uint8_t b) { return b; }); \
  }()) << #field
  IS_SET(stats.NumInst);
  IS_SET(stats.vectorRegisters);
  IS_SET(stats.scalarRegisters);
  IS_SET(stats.uNumVALUInst);
  IS_SET(stats.uNumSALUInst);
  IS_SET(stats.uNumSMemInst);
  IS_SET(stats.uNumVMemInst);
  IS_SET(stats.uNumDSInst);
  IS_SET(stats.uNumCFlowInst);
  IS_SET(stats.uNumAtomicOper);
  IS_SET(stats.uNumGlobalLoads);
  IS_SET(stats.uNumLocalStores);
  IS_SET(stats.uNumTexReads);
  IS_SET(stats.uNumTexWrites);
  IS_SET(stats.MemSizePerThread);
  IS_SET(fConstantUsage);
  IS_SET(constBufUsage);
  IS_SET(uavResourceUsage);
  IS_SET(texResourceUsage);
  IS_SET(texSamplerUsage);
  IS_SET(fetch4ResourceUsage);
  IS_SET(channelResourceUsage);
  IS_SET(resourceUseCounts);
  IS_SET(NumVgprs);
  IS_SET(NumSgprs);
  IS_SET(ScratchSize);
  IS_SET(LDSByteSize);
  IS_SET(NumThreadX);
  IS_SET(NumGDSBytes);
#undef IS_SET
}
