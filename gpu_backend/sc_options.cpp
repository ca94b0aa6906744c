/*
 * Turns build options into two lists of shader compiler options: a general one, which may end in
 * an optimization level, and one that QelScDriver sets itself.
 */
#include "gpu_backend/sc_options.h"

#include <algorithm>
#include <iterator>

std::vector<ScOptionValue> scOptionsOf(const OptionValues& values) {
  std::vector<ScOptionValue> options = {
      {SCOption_FLOAT_DO_NOT_REASSOC, true},
      {SCOption_FLOAT_DO_NOT_DIST, true},
      {SCOption_DISABLE_LOOP_UNROLLING, values.scDisableLoopUnroll || values.unrollCount},
      {SCOption_BIAS_SCHEDULE_TO_MINIMIZE_REGS, values.scBiasScheduleToMinimizeRegs},
      {SCOption_BIAS_SCHEDULE_TO_MINIMIZE_INSTS, values.scBiasScheduleToMinimizeInsts},
      {SCOption_SCHEDULE_NO_REORDER, values.scScheduleNoReorder},
      {SCOption_DISABLE_MERGE_MEMORY, values.scDisableMergeMemory},
      {SCOption_LIVENESS_BASED_INSTRUCTION_SCHEDULING, values.scLiveSched},
      {SCOption_POST_RA_INSTRUCTION_SCHEDULING, values.scPostRaSched},
  };
  // The level: 3, the default, is the shader compiler's own.
  if (values.clInternalKernel) return options;
  // The position of the character is the level. An `O` that isn't listed gives 5, for which no
  // option is added.
  const char levels[] = {'0', '1', '2', '3', '4'};
  int level = values.scopt;
  if (level < 0) level = values.O == 'g' ? 2 : std::find(levels, std::end(levels), values.O) - levels;
  // The options from SCOption_C0 on must be consecutive. Level 3 is passed on only if scopt names
  // it: `O` = '3' adds nothing, scopt = 3 adds SCOption_C0 + 3.
  if (level <= 4 && (level != 3 || values.scopt == 3)) options.push_back({SCOption(SCOption_C0 + level), true});
  return options;
}

std::vector<ScOptionValue> qelScOptionsOf(const OptionValues& values) {
  // Internal kernels and builds with useDebugil get both call options turned off, whatever was
  // asked for.
  const bool keepsCalls = !values.clInternalKernel && !values.useDebugil;
  return {
      {SCOption_ESKEL_BARRIER_WORKAROUND_BUG405404, true},
      {SCOption_ESKEL_READLANE_SMRD_WORKAROUND_BUG343479, true},
      {SCOption_ESKELFENNIC_VCCZ_CLOBBER_WORKAROUND_BUG457939, true},
      {SCOption_GALVOR_ENABLE_XNACK, values.scXnackIommu},
      {SCOption_CESTRA_UAV_NONARRAY_FIXUP, true},
      {SCOption_ESKEL_BYTE_SHORT_WRITE_WORKAROUND_BUG317611, true},
      {SCOption_KEEP_CALLS, values.scKeepCalls && keepsCalls},
      {SCOption_SELECTIVE_INLINE, values.scSelectiveInline && keepsCalls},
      {SCOption_ESKEL_USE_MUBUF_FOR_RAW_BUFFERS, values.scUseMubuf},
      {SCOption_ESKEL_ENABLE_CALL_STACK, true},
  };
}
