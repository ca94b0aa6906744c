// Names of built-in functions: what they mean, and that they can be written again.
#include "ir_passes/lib_func.h"

#include <gtest/gtest.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>
#include <llvm/Support/raw_ostream.h>

namespace {

constexpr LibFuncMangleOptions kGpu = {false, true};

TEST(LibFunc, NamesAreReadAndWritten) {
  const struct {
    const char* name;
    const char* id;         // null: no built-in function
    const char* rewritten;  // null: as it was
    const char* itanium;    // for GPUs
    unsigned arguments;
  } cases[] = {
      {"__sqrt_4f32", "sqrt", nullptr, "_Z4sqrtDv4_f", 1},
      {"__native_sin_f32", "native_sin", nullptr, "_Z10native_sinf", 1},
      {"__sincos_pf32", "sincos", nullptr, "_Z6sincosfPf", 2},
      {"__vload4_gf32", "vload4", nullptr, "_Z6vload4jPKU3AS1f", 2},
      {"__atomic_add_lu32", "atomic_add", nullptr, "_Z10atomic_addPVU3AS3jj", 2},
      {"__abs_s32", "abs", "__abs_i32", "_Z3absi", 1},
      {"__convert_uchar16_sat_rtz_16f32", "convert_uchar16_sat_rtz", nullptr, "_Z23convert_uchar16_sat_rtzDv16_f", 1},
      {"_Z4sinhf", "sinh", nullptr, "_Z4sinhf", 1},
      {"_Z5sinusf", nullptr},
      {"_Z5fractDv4_fPU3AS1S_", "fract", nullptr, "_Z5fractDv4_fPU3AS1S_", 2},
      {"_Z11read_imagef11ocl_image2dDv2_i", "read_imagef", nullptr, "_Z11read_imagef11ocl_image2dDv2_i", 2},
      {"_Z7vstore2Dv2_fjPU3AS1f", "vstore2", nullptr, "_Z7vstore2Dv2_fjPU3AS1f", 3},
      {"_Z5fractfPU3AS1Kf", nullptr},
      {"__sinx", nullptr},
      {"__convert_f32", nullptr},
      {"__convert_half_f32", nullptr},
      {"_Z9sinf", nullptr},
      {"sin", nullptr},
      {"__", nullptr},
      {"_Z", nullptr},
      {"", nullptr},
      {"__sin_f", nullptr},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    LibFuncDescriptor function;
    ASSERT_EQ(function.parse(c.name), c.id != nullptr);
    if (!c.id) continue;
    EXPECT_EQ(function.getName(), c.id);
    EXPECT_EQ(function.mangle(kGpu), c.rewritten ? c.rewritten : c.name);
    EXPECT_EQ(function.getNumArgs(), c.arguments);
    function.encoding = LibFuncDescriptor::Itanium;
    EXPECT_EQ(function.mangle(kGpu), c.itanium);
  }
}

TEST(LibFunc, FunctionsAreDeclaredOnce) {
  llvm::LLVMContext context;
  llvm::Module module("program", context);
  LibFuncDescriptor sine;
  ASSERT_TRUE(sine.parse("__sin_4f32"));
  EXPECT_EQ(getLibFunction(module, sine), nullptr);
  llvm::Function* function = getOrInsertLibFunction(module, sine);
  ASSERT_NE(function, nullptr);
  EXPECT_EQ(getOrInsertLibFunction(module, sine), function);
  std::string type;
  llvm::raw_string_ostream(type) << *function->getFunctionType();
  EXPECT_EQ(type, "<4 x float> (<4 x float>)");
  EXPECT_TRUE(function->onlyReadsMemory());
}

}  // namespace
