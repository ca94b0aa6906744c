#include "frontend/opencl/kernel_info.h"

#include "frontend/base/settings.h"
#include "frontend/fixture.h"

using namespace fe;

class KernelInfos : public FrontEnd {};

TEST_F(KernelInfos, variablesGetTheirPlaceInTheirMemory) {
  il_routine* f = open_function("f");
  EXPECT_FALSE(functionHasKernelLocals(f));
  EXPECT_EQ(findKernelInfo("f"), nullptr);               // asking notes nothing
  EXPECT_EQ(recordKernelLocalVariable(f, "f_a", 4, 4, false), 0u);
  EXPECT_EQ(recordKernelLocalVariable(f, "f_b", 1, 1, false), 4u);
  EXPECT_EQ(recordKernelLocalVariable(f, "f_r", 32, 16, true), 0u);
  EXPECT_EQ(recordKernelLocalVariable(f, "f_c", 8, 8, false), 8u);
  EXPECT_TRUE(functionHasKernelLocals(f));
  const KernelInfo* info = findKernelInfo("f");
  EXPECT_EQ(info->localMemorySize, 16u);
  EXPECT_EQ(info->regionMemorySize, 32u);
  EXPECT_EQ(info->localVariableNames, (std::vector<std::string>{"f_a", "f_b", "f_c"}));
}

TEST_F(KernelInfos, kernelsAreRenamedAtTheEndAndFoundByTheirSourceName) {
  il_routine* kernel = open_function("k");
  il_routine* other = alloc_routine();
  other->name = "__OpenCL__kernel";
  other->type = kernel->type;
  il.header.primary_scope->routines.append(kernel);
  il.header.primary_scope->routines.append(other);
  kernel->is_kernel = true;
  registerFunction(kernel);
  setReqdWorkGroupSize(kernel, 8, 4, 1);
  kernelInfoEndOfUnit(il.header.primary_scope);
  EXPECT_STREQ(kernel->name, "__OpenCL_k_kernel");
  EXPECT_EQ(kernel->type->routine_supplement->calling_convention, cc_cl_kernel_call);
  std::string name = "unchanged";
  EXPECT_FALSE(isKernelRoutine(other, name));            // nothing between prefix and suffix
  EXPECT_EQ(name, "unchanged");
  ASSERT_TRUE(isKernelRoutine(kernel, name));
  EXPECT_EQ(findKernelInfo(name)->reqdWorkGroupSize[1], 4u);
}
