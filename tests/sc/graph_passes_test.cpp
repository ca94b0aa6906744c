// Passes over the whole graph: what each does in small, and random programs that must do the same after all of them.
#include <map>
#include <random>

#include "random_cases.h"
#include "sc/core/bitset.h"
#include "sc/core/dominators.h"
#include "sc/core/verify.h"
#include "sc/judge.h"
#include "sc/opt/halves/passes.h"
#include "sc/opt/ifs/passes.h"
#include "sc/opt/loops/passes.h"
#include "sc/opt/private/passes.h"
#include "sc/opt/values/passes.h"
#include "sc/random_graph.h"
#include "sc/stages/passes.h"
#include "sc/transform/passes.h"

using namespace sc;

namespace {

// What is wrong with a graph; also with the dominators that it has kept while it was edited.
std::string Problems(SCCFG* cfg) {
  std::string problems = VerifyCFG(cfg, CodeForm::Ssa);
  std::map<SCBlock*, SCBlock*> kept;
  for (SCBlock* block : cfg->blocks) kept[block] = block->dom.parent;
  cfg->RebuildDominatorsAndLoops();
  for (SCBlock* block : cfg->blocks)
    if (kept[block] != block->dom.parent) problems += "b" + std::to_string(block->id) + " has another dominator\n";
  return problems;
}

// ---- Small graphs -------------------------------------------------------------------------------------

struct Case {
  const char* name;
  uint32_t family;       // of the chip
  void (*pass)(SCCFG*);
  const char *before, *after;   // an empty `after`: nothing changes
};

template <void (*pass)(Compiler*)>
void run(SCCFG* cfg) {
  pass(cfg->compiler);
}
void loopOverDescriptors(SCCFG* cfg) {
  SCInst* load = cfg->GetMainEntryBlock()->GetFirstInst()->GetNextInst();
  cfg->CreateWaterfallLoop(load, load, 2, false);
}
template <void (*pass)(Compiler*)>
void runWithArray(SCCFG* cfg) {   // of 16 bytes
  cfg->CreateScratchGlobalDescriptorSized(4, 1);
  pass(cfg->compiler);
}
void splitHalves(SCCFG* cfg) {
  for (SCInst* inst : cfg->GetMainEntryBlock()->insts) SplitHalfUsedPacked(inst);
}
void patchDescriptors(SCCFG* cfg) {
  SCInst* load = cfg->GetMainEntryBlock()->GetLastInst();
  load->PatchSourceDword(2, 0, 4, 0xF0, 0xF, nullptr);
  load->PatchSourceDword(2, 3, 4, 0xFF0, 0xF, nullptr);
}

const Case kCases[] = {
{"a value of 8 bytes takes two selects", 7, run<IfConvert>,
 R"(func main b0 b5
if r1 b1 b4 in main

b0 in main:
  v0:8 = INPUT_REGISTER
  p0 = V_CMP_U32 v0, 5 {condition=1}
  -> b1

b1 in r1:
  IF_FALSE p0
  -> b2, b3

b2 in r1:
  v2:8 = V_ADD_CO_U64 v0, 1:8
  -> b4

b3 in r1:
  -> b4

b4 in r1 from b2, b3:
  v3:8 = PHI v2, v0
  -> b5

b5 in main:
  KEEP_ALIVE v3
)", R"(func main b0 b5

b0 in main:
  v0:8 = INPUT_REGISTER
  p0 = V_CMP_U32 v0, 5 {condition=1}
  -> b1

b1 in main from b0:
  v2:8 = V_ADD_CO_U64 v0, 1:8
  v4 = V_CNDMASK_B32 v2[0:4], v0[0:4], p0
  v5 = V_CNDMASK_B32 v2[4:4], v0[4:4], p0
  v3:8 = MERGE v4, v5
  -> b5

b5 in main from b1:
  KEEP_ALIVE v3
)"},
{"lanes that didn't ask must not store", 7, run<IfConvert>,
 R"(func main b0 b5
if r1 b1 b4 in main

b0 in main:
  v0 = INPUT_REGISTER
  p0 = V_CMP_U32 v0, 5 {condition=1}
  -> b1

b1 in r1:
  IF_TRUE p0
  -> b2, b3

b2 in r1:
  BUFFER_STORE_DWORD v0, 0, v0
  -> b4

b3 in r1:
  -> b4

b4 in r1:
  -> b5

b5 in main:
)", ""},
{"lanes that didn't ask must not be counted", 7, run<IfConvert>,
 R"(func main b0 b5
if r1 b1 b4 in main

b0 in main:
  v0 = INPUT_REGISTER
  p0 = V_CMP_U32 v0, 5 {condition=1}
  -> b1

b1 in r1:
  IF_TRUE p0
  -> b2, b3

b2 in r1:
  p1 = V_CMP_U32 v0, 7 {condition=5}
  v1 = V_MBCNT_LO_B32 p1[0:4], 0
  -> b4

b3 in r1:
  -> b4

b4 in r1 from b2, b3:
  v2 = PHI v1, v0
  -> b5

b5 in main:
  KEEP_ALIVE v2
)", ""},
{"the second if reads what the first one has chosen", 7, run<MergeSameConditionIfs>,
 R"(func main b0 b9
if r1 b1 b4 in main
if r2 b5 b8 in main

b0 in main:
  v0 = INPUT_REGISTER
  -> b1

b1 in r1:
  p0 = V_CMP_U32 v0, 5 {condition=1}
  IF_TRUE p0
  -> b2, b3

b2 in r1:
  v1 = V_ADD_U32 v0, 1
  -> b4

b3 in r1:
  -> b4

b4 in r1 from b3, b2:
  v2 = PHI 7, v1
  -> b5

b5 in r2:
  p1 = V_CMP_U32 v0, 5 {condition=1}
  IF_TRUE p1
  -> b6, b7

b6 in r2:
  v3 = V_ADD_U32 v2, 1
  -> b8

b7 in r2:
  v4 = V_XOR_B32 v2, v0
  -> b8

b8 in r2 from b7, b6:
  v5 = PHI v2, v3
  v6 = PHI 0, 1
  -> b9

b9 in main:
  KEEP_ALIVE v2, v5, v6, p1
)", R"(func main b0 b9
if r1 b1 b8 in main

b0 in main:
  v0 = INPUT_REGISTER
  -> b1

b1 in r1 from b0:
  p0 = V_CMP_U32 v0, 5 {condition=1}
  p1 = V_CMP_U32 v0, 5 {condition=1}
  IF_TRUE p0
  -> b2, b3

b2 in r1 from b1:
  v1 = V_ADD_U32 v0, 1
  -> b6

b6 in r1 from b2:
  v3 = V_ADD_U32 v1, 1
  -> b8

b3 in r1 from b1:
  -> b7

b7 in r1 from b3:
  v4 = V_XOR_B32 7, v0
  -> b8

b8 in r1 from b6, b7:
  v2 = PHI v1, 7
  v5 = PHI v3, 7
  v6 = PHI 1, 0
  -> b9

b9 in main from b8:
  KEEP_ALIVE v2, v5, v6, p1
)"},
{"a loop that is left from its body has no other exit", 7, run<RemoveFakeLoopExits>,
 R"(func main b0 b7
loop r1 b1 b6 latch b5 in main
break r2 b2 b4 in r1

b0 in main:
  v0 = INPUT_REGISTER
  p0 = V_CMP_U32 v0, 5 {condition=1}
  -> b1

b1 in r1 from b0, b5:
  v1 = PHI v0, v2
  -> b2, b6

b2 in r2:
  v2 = V_ADD_U32 v1, 1
  IF_TRUE p0
  -> b3, b4

b3 in r2:
  -> b6

b4 in r2:
  -> b5

b5 in r1:
  -> b1

b6 in r1 from b1, b3:
  v3 = PHI v1, v2
  -> b7

b7 in main:
  KEEP_ALIVE v3
)", R"(func main b0 b7
loop r1 b1 b6 latch b5 in main
break r2 b2 b4 in r1

b0 in main:
  v0 = INPUT_REGISTER
  p0 = V_CMP_U32 v0, 5 {condition=1}
  -> b1

b1 in r1 from b0, b5:
  v1 = PHI v0, v2
  -> b2

b2 in r2 from b1:
  v2 = V_ADD_U32 v1, 1
  IF_TRUE p0
  -> b3, b4

b3 in r2 from b2:
  -> b6

b4 in r2 from b2:
  -> b5

b5 in r1 from b4:
  -> b1

b6 in r1 from b3:
  v3 = PHI v2
  -> b7

b7 in main from b6:
  KEEP_ALIVE v3
)"},
{"a loop without anything in it", 7, run<RemoveEmptyLoops>,
 R"(func main b0 b4
loop r1 b1 b3 latch b2 in main

b0 in main:
  v0 = INPUT_REGISTER
  -> b1

b1 in r1 from b0, b2:
  -> b2, b3

b2 in r1:
  -> b1

b3 in r1:
  v1 = V_ADD_U32 v0, 1
  -> b4

b4 in main:
  KEEP_ALIVE v1
)", R"(func main b0 b4

b0 in main:
  v0 = INPUT_REGISTER
  -> b3

b3 in main from b0:
  v1 = V_ADD_U32 v0, 1
  -> b4

b4 in main from b3:
  KEEP_ALIVE v1
)"},
{"a mask between two writes of VCC", 7, run<AllocateVcc>,
 R"(func main b0 b2

b0 in main:
  v0 = INPUT_REGISTER
  v1 = INPUT_REGISTER
  p0 = V_CMP_U32 v0, v1 {condition=1}
  v2 = V_CNDMASK_B32 v0, v1, p0
  p1 = V_CMP_U32 v0, v1 {condition=2}
  v3 = V_CNDMASK_B32 v0[1:2], v1, p1
  p2 = V_CMP_U32 v0, v1 {condition=3}
  vcc = V_CMP_U32 v0, v1 {condition=4}
  v4 = V_CNDMASK_B32 v0, v1, vcc
  v5 = V_CNDMASK_B32 v0, v1, p2
  p3 = V_CMP_U32 v0, v1 {condition=5}
  v6 = V_CNDMASK_B32 v0, v1, p3
  p4 = V_CMP_U32 v0, v1 {condition=6}
  KEEP_ALIVE v2, v3, v4, v5, v6
  S_CBRANCH_SCC1 b1
  -> b1, b2

b1 in main:
  -> b2

b2 in main from b0, b1:
  v7 = V_CNDMASK_B32 v0, v1, p4
)", R"(func main b0 b2

b0 in main:
  v0 = INPUT_REGISTER
  v1 = INPUT_REGISTER
  vcc = V_CMP_U32 v0, v1 {condition=1}
  v2 = V_CNDMASK_B32 v0, v1, vcc
  vcc'1 = V_CMP_U32 v0, v1 {condition=2}
  vcc'2 = S_MOV_B64 vcc'1
  v3 = V_CNDMASK_B32 v0[1:2], v1, vcc'2
  p2 = V_CMP_U32 v0, v1 {condition=3}
  vcc'3 = V_CMP_U32 v0, v1 {condition=4}
  v4 = V_CNDMASK_B32 v0, v1, vcc'3
  v5 = V_CNDMASK_B32 v0, v1, p2
  vcc'4 = V_CMP_U32 v0, v1 {condition=5}
  v6 = V_CNDMASK_B32 v0, v1, vcc'4
  p4 = V_CMP_U32 v0, v1 {condition=6}
  KEEP_ALIVE v2, v3, v4, v5, v6
  S_CBRANCH_SCC1 b1
  -> b1, b2

b1 in main from b0:
  -> b2

b2 in main from b0, b1:
  v7 = V_CNDMASK_B32 v0, v1, p4
)"},
{"carries that nobody reads", 7, run<AllocateVcc>,
 R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  p0 = V_CMP_U32 v0, 5 {condition=1}
  v1, p1 = V_ADD_CO_U32 v0, v0
  v2 = V_CNDMASK_B32 v0, v1, p0
  v3, p2 = V_ADD_CO_U32 v0, v2
  v4, p3 = V_ADDC_CO_U32 v0, v3, p2
  KEEP_ALIVE v4
)", R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  vcc = V_CMP_U32 v0, 5 {condition=1}
  v1, p1 = V_ADD_CO_U32 v0, v0
  v2 = V_CNDMASK_B32 v0, v1, vcc
  v3, vcc'1 = V_ADD_CO_U32 v0, v2
  v4, vcc'2 = V_ADDC_CO_U32 v0, v3, vcc'1
  KEEP_ALIVE v4
)"},
{"denormals are flushed for those who would see them", 1, run<CanonicalizeFloatResults>,
 R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  v1 = V_MAX_F32 v0, 1 {denormMode=1}
  v2 = V_MAX_F32 v0, 2 {denormMode=1}
  v3 = V_MUL_F32 v1, v1 {denormMode=1}
  v4 = V_MOV_B32 v2
  v5 = V_MAX_F32 v0, 3 {denormMode=4}
  KEEP_ALIVE v3, v4, v5
)", R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  v1 = V_MAX_F32 v0, 1
  v6 = V_MAX_F32 v0, 2
  v2 = V_MUL_F32 v6, 0x3f800000
  v3 = V_MUL_F32 v1, v1
  v4 = V_MOV_B32 v2
  v5 = V_MAX_F32 v0, 3 {denormMode=4}
  KEEP_ALIVE v3, v4, v5
)"},
{"a descriptor that differs between lanes", 7, loopOverDescriptors,
 R"(func main b0 b1

b0 in main:
  v0:16 = INPUT_REGISTER
  v1 = BUFFER_LOAD_DWORD v0, 0, v0[4:12]
  KEEP_ALIVE v1
  -> b1

b1 in main:
)", R"(func main b0 b1
loop r1 b3 b6 latch b5 in main
break r2 b7 b9 in r1

b0 in main:
  v0:16 = INPUT_REGISTER
  -> b3

b3 in r1 from b0, b5:
  -> b4

b4 in r1 from b3:
  s1 = V_READFIRSTLANE_B32 v0[4:4]
  s2 = V_READFIRSTLANE_B32 v0[8:4]
  s3 = V_READFIRSTLANE_B32 v0[12:4]
  s0:12 = MERGE s1, s2, s3
  p0 = V_CMP_U64 s0[0:8], v0[4:8] {condition=1}
  p1 = V_CMP_U32 s0[8:4], v0[12:4] {condition=1}
  p2 = LANEMASK_AND p0, p1
  -> b7

b7 in r2 from b4:
  IF_TRUE p2
  -> b8, b9

b8 in r2 from b7:
  v1 = BUFFER_LOAD_DWORD v0, 0, s0 {flags=0x4000}
  -> b6

b9 in r2 from b7:
  -> b5

b5 in r1 from b9:
  -> b3

b6 in r1 from b8:
  -> b2

b2 in main from b6:
  KEEP_ALIVE v1
  -> b1

b1 in main from b2:
)"},
{"accesses behind a private array", 7, runWithArray<CheckScratchGlobalBounds>,
 R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  s0:16 = INPUT_REGISTER
  %24.0 = INPUT_VALUE
  %24.0'1 = BUFFER_STORE_DWORD 12, 0, v0, s0, %24.0
  %24.0'2 = BUFFER_STORE_DWORD 12, 0, v0, s0, %24.0'1 {immOffset=4}
  v1 = BUFFER_LOAD_DWORD 16, 0, s0, %24.0'2
  v2 = BUFFER_LOAD_DWORD v0, 0, s0, %24.0'2 {immOffset=8}
  KEEP_ALIVE v1, v2
)", R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  s0:16 = INPUT_REGISTER
  %24.0 = INPUT_VALUE
  %24.0'1 = BUFFER_STORE_DWORD 12, 0, v0, s0, %24.0
  v1 = V_MOV_B32 0
  v3 = V_ADD_U32 v0, 8
  p0 = V_CMP_U32 v3, 16 {condition=5}
  v2 = BUFFER_LOAD_DWORD v0, 0, s0, %24.0'1, p0 {immOffset=8 masked=1}
  KEEP_ALIVE v1, v2
)"},
{"stores outside of a buffer", 7, run<AddBufferStoreBoundsMasks>,
 R"(func main b0 b0

b0 in main:
  v0:8 = INPUT_REGISTER
  s0:16 = INPUT_REGISTER
  BUFFER_STORE_DWORD v0[0:4], 0, v0[4:4], s0 {idxen=1 offen=0}
  BUFFER_STORE_DWORD v0[0:4], s0[0:4], v0[4:4], s0 {idxen=1 offen=0 immOffset=8}
  BUFFER_STORE_DWORD v0, 0, v0[4:4], s0 {idxen=1}
  BUFFER_STORE_DWORD 5, 0, v0[4:4], s0 {addr64=1}
)", R"(func main b0 b0

b0 in main:
  v0:8 = INPUT_REGISTER
  s0:16 = INPUT_REGISTER
  v1 = V_MOV_B32 v0[0:4]
  p0 = V_CMP_U32 s0[8:4], v1 {condition=3}
  BUFFER_STORE_DWORD v0[0:4], 0, v0[4:4], s0, p0 {idxen=1 offen=0 masked=1}
  v2 = V_MOV_B32 v0[0:4]
  v3 = V_ADD_U32 s0[0:4], v2
  v4 = V_ADD_U32 8, v3
  p1 = V_CMP_U32 s0[8:4], v4 {condition=3}
  BUFFER_STORE_DWORD v0[0:4], s0[0:4], v0[4:4], s0, p1 {immOffset=8 idxen=1 offen=0 masked=1}
  p2 = V_CMP_U32 s0[8:4], v0[0:4] {condition=3}
  BUFFER_STORE_DWORD v0, 0, v0[4:4], s0, p2 {idxen=1 masked=1}
  BUFFER_STORE_DWORD 5, 0, v0[4:4], s0 {addr64=1}
)"},
{"an array of constants", 7, runWithArray<EmbedScratchConstants>,
 R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  s0:16 = INPUT_REGISTER
  v1 = V_MOV_B32 9
  %24.0 = INPUT_VALUE
  %24.0'1 = BUFFER_STORE_DWORD 0, 0, 7, s0, %24.0
  %24.0'2 = BUFFER_STORE_DWORD 8, 0, v1, s0, %24.0'1 {immOffset=4}
  v2 = BUFFER_LOAD_DWORD v0, 0, s0, %24.0'2 {immOffset=4}
  v3 = BUFFER_LOAD_DWORD 12, 0, s0, %24.0'2
  KEEP_ALIVE v2, v3
)", R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  s0:16 = INPUT_REGISTER
  v1 = V_MOV_B32 9
  %24.0 = INPUT_VALUE
  %24.0'1 = BUFFER_STORE_DWORD 0, 0, 7, s0, %24.0
  %24.0'2 = BUFFER_STORE_DWORD 8, 0, v1, s0, %24.0'1 {immOffset=4}
  s1:8 = LABEL_ADDRESS b1
  s2:8 = S_ADD_U64 s1, 4:8
  v4:8 = MERGE v0, 0
  v2 = GLOBAL_LOAD_DWORD s2, v4
  s3:8 = LABEL_ADDRESS b1
  s4:8 = S_ADD_U64 s3, 0:8
  s5 = S_LOAD_DWORD s4, 12, 0
  v3 = V_MOV_B32 s5
  KEEP_ALIVE v2, v3

b1 in main:
  LITERAL_WORD 7 {flags=0x2}
  LITERAL_WORD 0 {flags=0x2}
  LITERAL_WORD 0 {flags=0x2}
  LITERAL_WORD 9 {flags=0x2}
)"},
{"an array that holds one value after the other", 7, runWithArray<EmbedScratchConstants>,
 R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  s0:16 = INPUT_REGISTER
  %24.0 = INPUT_VALUE
  %24.0'1 = BUFFER_STORE_DWORD 0, 0, 7, s0, %24.0
  v2 = BUFFER_LOAD_DWORD v0, 0, s0, %24.0'1
  %24.0'2 = BUFFER_STORE_DWORD 0, 0, 8, s0, %24.0'1
  KEEP_ALIVE v2
)", ""},
{"one half of a packed result", 7, splitHalves,
 R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  v1 = V_PK_ADD_F16 v0[0:2], v0[2:2], 3:2, v0[0:2]
  v2 = V_PK_ADD_F16 v0[0:2], v0[2:2], v0[2:2], v0[0:2]
  v3 = V_MUL_F16 v1[2:2], v2[0:2]
  v4 = V_MUL_F16 v3, v2[2:2]
  KEEP_ALIVE v4
)", R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  v5 = V_ADD_F16 v0[2:2], v0[0:2]
  v2 = V_PK_ADD_F16 v0[0:2], v0[2:2], v0[2:2], v0[0:2]
  v3 = V_MUL_F16 v5[0:2], v2[0:2]
  v4 = V_MUL_F16 v3, v2[2:2]
  KEEP_ALIVE v4
)"},
{"fields of a descriptor", 7, patchDescriptors,
 R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  s0:16 = INPUT_REGISTER
  v1 = BUFFER_LOAD_DWORD v0, 0, s0
)", R"(func main b0 b0

b0 in main:
  v0 = INPUT_REGISTER
  s0:16 = INPUT_REGISTER
  s1 = S_OR_B32 s0[0:4], 240
  s2:16 = MERGE s1, s0[4:12]
  s3 = S_ANDN2_B32 s2[12:4], 4080
  s4 = S_OR_B32 s3, 240
  s5:16 = MERGE s2[0:12], s4
  v1 = BUFFER_LOAD_DWORD v0, 0, s5
)"},
{"all that decides about a position", 7, run<MarkOutputDependencies>,
 R"(func main b0 b9
if r1 b1 b8 in main
loop r2 b2 b7 latch b5 in r1
break r3 b3 b4 in r2

b0 in main:
  v0 = INPUT_REGISTER
  v1 = V_ADD_U32 v0, 1
  p0 = V_CMP_U32 v0, 5 {condition=1}
  p1 = V_CMP_U32 v1, 5 {condition=1}
  v2 = V_ADD_U32 v0, 2
  -> b1

b1 in r1:
  IF_TRUE p0
  -> b2, b6

b2 in r2 from b1, b5:
  -> b3

b3 in r3:
  IF_TRUE p1
  -> b7, b4

b4 in r3:
  -> b5

b5 in r2:
  -> b2

b7 in r2 from b3:
  %15.0 = EXPORT v2, v2, v2, v2
  -> b8

b6 in r1:
  v3 = V_ADD_U32 v0, 3
  -> b8

b8 in r1 from b7, b6:
  v4 = V_ADD_U32 v0, 4
  -> b9

b9 in main:
)", R"(func main b0 b9
if r1 b1 b8 in main
loop r2 b2 b7 latch b5 in r1
break r3 b3 b4 in r2

b0 in main flags 0x4:
  v0 = INPUT_REGISTER {flags=0x8}
  v1 = V_ADD_U32 v0, 1 {flags=0x8}
  p0 = V_CMP_U32 v0, 5 {condition=1 flags=0x8}
  p1 = V_CMP_U32 v1, 5 {condition=1 flags=0x8}
  v2 = V_ADD_U32 v0, 2 {flags=0x8}
  -> b1

b1 in r1 from b0 flags 0x4:
  IF_TRUE p0 {flags=0x8}
  -> b2, b6

b2 in r2 from b1, b5 flags 0x4:
  -> b3

b3 in r3 from b2 flags 0x4:
  IF_TRUE p1 {flags=0x8}
  -> b7, b4

b4 in r3 from b3 flags 0x4:
  -> b5

b5 in r2 from b4:
  -> b2

b7 in r2 from b3 flags 0x4:
  %15.0 = EXPORT v2, v2, v2, v2 {flags=0x8}
  -> b8

b6 in r1 from b1:
  v3 = V_ADD_U32 v0, 3
  -> b8

b8 in r1 from b7, b6:
  v4 = V_ADD_U32 v0, 4
  -> b9

b9 in main from b8:
)"},
{"four texels of a cube of integers", 4, run<RewriteGather4Formats>,
 R"(func main b0 b0

b0 in main:
  v0:8 = INPUT_REGISTER
  s0:32 = INPUT_REGISTER
  s1:16 = INPUT_REGISTER
  v1 = V_MAD_F32 v0[0:4], 0xBF000000, v0[0:4]
  v2 = V_MAD_F32 v0[4:4], 0xBF000000, v0[4:4]
  v3:16 = MERGE 0, v1, v2, 1
  v4:16 = IMAGE_GATHER4 v3, 0, s0, s1 {dimension=4 hasOffsets=1 signedTexels=1}
  v5:16 = IMAGE_GATHER4 v3, 0, s0, s1 {dimension=4 hasOffsets=1}
  KEEP_ALIVE v4, v5
)", R"(func main b0 b0

b0 in main:
  v0:8 = INPUT_REGISTER
  s0:32 = INPUT_REGISTER
  s1:16 = INPUT_REGISTER
  v1 = V_MAD_F32 v0[0:4], 0xbf000000, v0[0:4]
  v2 = V_MAD_F32 v0[4:4], 0xbf000000, v0[4:4]
  v3:16 = MERGE 0, v1, v2, 1
  s2 = DESCRIPTOR_BFE s0 {descriptorSize=32 dwordIndex=1 bitOffset=20 bitWidth=6}
  s3 = S_CMPSEL_U32_B32 4, s2, 0x14000000, 0xc000000 {condition=1}
  s4 = S_CMPSEL_U32_B32 11, s2, 0x14000000, s3 {condition=1}
  s5 = S_CMPSEL_U32_B32 13, s2, 0x14000000, s4 {condition=1}
  s6 = S_CMPSEL_U32_B32 14, s2, 0x14000000, s5 {condition=1}
  s7 = S_ANDN2_B32 s0[4:4], 0x3c000000
  s8 = S_OR_B32 s7, s6
  s9:32 = MERGE s0[0:4], s8, s0[8:24]
  p0 = V_CMP_U32 s6, 0x14000000 {condition=1}
  v6 = V_CNDMASK_B32 v0[0:4], v1, p0
  v7 = V_CNDMASK_B32 v0[4:4], v2, p0
  v8:16 = MERGE 0, v6, v7, 1
  v9:16 = IMAGE_GATHER4 v8, 0, s9, s1 {dimension=4 hasOffsets=1}
  v10 = V_CVT_I32_F32 v9[0:4]
  v11 = V_CNDMASK_B32 v10, v9[0:4], p0
  v12 = V_CVT_I32_F32 v9[4:4]
  v13 = V_CNDMASK_B32 v12, v9[4:4], p0
  v14 = V_CVT_I32_F32 v9[8:4]
  v15 = V_CNDMASK_B32 v14, v9[8:4], p0
  v16 = V_CVT_I32_F32 v9[12:4]
  v17 = V_CNDMASK_B32 v16, v9[12:4], p0
  v4:16 = MERGE v11, v13, v15, v17
  v5:16 = IMAGE_GATHER4 v3, 0, s0, s1 {dimension=4 hasOffsets=1}
  KEEP_ALIVE v4, v5
)"},
};

TEST(GraphPasses, SmallGraphs) {
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    sctest::ComputeShader shader(c.family);
    SCCFG* cfg = shader.Read(c.before);
    ASSERT_TRUE(cfg);
    cfg->RebuildDominatorsAndLoops();
    ASSERT_EQ("", Problems(cfg));
    auto print = [cfg] {   // without the private arrays in front
      const std::string text = PrintCFG(cfg);
      return text.substr(text.find("func"));
    };
    const std::string before = print();
    c.pass(cfg);
    EXPECT_EQ("", Problems(cfg));
    EXPECT_EQ(*c.after ? c.after : before, print());
  }
}

// A new pass that needs nothing beside the graph: add it here.
const struct {
  const char* name;
  void (*run)(Compiler*);
} kPasses[] = {
    {"IfConvert", IfConvert},     {"MergeSameConditionIfs", MergeSameConditionIfs},
    {"MergeBlocks", MergeBlocks}, {"RemoveFakeLoopExits", RemoveFakeLoopExits},
    {"CleanupPhis", CleanupPhis},
};

// What is left when the sides that never run go.
void RemoveWhatNeverRuns(const sctest::RandomGraph& graph, SCCFG* cfg) {
  BitVector* reachable = BitVector::Create(cfg->blockCount, cfg->compiler->passArena());
  for (SCBlock* block : cfg->blocks) {
    const SCBlock* at = block;
    while (at && std::find(graph.neverRun.begin(), graph.neverRun.end(), at) == graph.neverRun.end()) at = at->dom.parent;
    if (!at) reachable->SetBit(block->id);
  }
  cfg->RemoveUnreachableBlocks(reachable);
}

void LoopOverAddresses(SCCFG* cfg, std::mt19937& random) {
  SCInst* store = nullptr;
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts)
      if (inst->opcode == op::BUFFER_STORE_DWORD && random() % 4 == 0) store = inst;
  if (store) cfg->CreateWaterfallLoop(store, store, 0, false);
}

// In any order, again and again.
TEST(GraphPasses, RandomProgramsDoTheSame) {
  constexpr uint32_t kRuns = 10;
  std::map<std::string, uint32_t> changes;
  const RandomCases cases(400);
  for (uint32_t seed : cases) {
    std::string last;
    auto outcomeOf = [&](uint32_t runs) {
      auto make = [&](Compiler* c) {
        const sctest::RandomGraph graph(c, seed, {1 + seed % 8});
        ASSERT_EQ("", Problems(c->cfg)) << "program " << seed;
        std::mt19937 random(seed);
        for (uint32_t i = 0; i < runs; ++i) {
          const std::string before = PrintCFG(c->cfg);
          const uint32_t choice = random() % (std::size(kPasses) + 1);
          if (!i) RemoveWhatNeverRuns(graph, c->cfg), last = "RemoveUnreachableBlocks";   // later, passes have moved it
          else if (choice < std::size(kPasses)) kPasses[choice].run(c), last = kPasses[choice].name;
          else LoopOverAddresses(c->cfg, random), last = "CreateWaterfallLoop";
          const std::string after = PrintCFG(c->cfg);
          changes[last] += runs == kRuns && before != after;
          ASSERT_EQ("", Problems(c->cfg)) << "program " << seed << ", " << last << "\n" << before << "\n-----\n" << after;
          c->passArena()->ReleaseAll();
        }
      };
      return sctest::Judged(1 + seed % 7, make, sctest::StepsWith({})).Run();
    };
    const sctest::Outcome expected = outcomeOf(0);
    ASSERT_EQ("", expected.problem) << seed;
    if (outcomeOf(kRuns).DifferenceTo(expected).empty()) continue;
    for (uint32_t runs = 1; runs <= kRuns; ++runs)
      ASSERT_EQ("", outcomeOf(runs).DifferenceTo(expected)) << "program " << seed << ", " << last;
  }
  for (auto& [pass, count] : changes) EXPECT_TRUE(!cases.areMany() || count > 20) << pass;
}

}  // namespace
