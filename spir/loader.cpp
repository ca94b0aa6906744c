// SPIR is LLVM IR with names and metadata that every OpenCL compiler agrees on. Our library, code generators and hosts
// know others. After these steps nobody can tell whether a program came as SPIR or as OpenCL C:
//
//     define spir_kernel void @k(...)        __OpenCL_k_kernel, with what describes it: kernels.cpp
//     call spir_func float @_Z4sqrtf(...)    __sqrt_f32: builtin_names.cpp
//     @k.t, in local memory                  its place in the kernel's local memory: kernel_variables.cpp
//     __spir_opencl_version()                120: helper_calls.cpp
//     samplers, printf, strings              device_fixups.cpp
//
// newer_forms.cpp comes first: it knows how today's clang writes SPIR.
//
// build/spircc k.cl prints clang's SPIR, build/ir --spir --emit=spir k.cl our own. With ZOR_OPENCL_SPIR in the
// environment every program in OpenCL C goes through it. Whether a module keeps to the rules, verifier.h tells.
#include "spir/loader.h"

#include <llvm/IR/Module.h>
#include <llvm/Pass.h>

#include "ir_passes/opencl_module.h"
#include "ir_passes/relational_calls.h"
#include "spir/dumps.h"
#include "spir/passes.h"
#include "spir/steps.h"

using namespace llvm;

void spir::load(Module& module, bool hasImages) {
  const bool isILTarget = isGPUTriple(module.getTargetTriple());
  spir::dumpInput(module);
  spir::adoptNewerForms(module);
  convertRelationalBuiltins(module);
  convertConversionBuiltins(module);
  spir::replaceHelperCalls(module, hasImages);
  spir::replaceSpirFunctions(module);
  spir::reencodeSamplers(module);   // names tell of them
  spir::renameBuiltins(module);
  spir::describeKernels(module);
  spir::resetCallingConventions(module);
  spir::renameOpenclStructTypes(module);
  if (!isILTarget) spir::lowerPrintfCalls(module);
  spir::copyStringsToConstantSpace(module);
  if (NamedMDNode* version = isILTarget ? module.getNamedMetadata("opencl.spir.version") : nullptr)
    module.eraseNamedMetadata(version);
  spir::dumpOutput(module);
}

namespace {

class SPIRLoader : public ModulePass {
 public:
  static char ID;
  SPIRLoader() : ModulePass(ID) { initializeSPIRLoaderPass(*PassRegistry::getPassRegistry()); }
  bool runOnModule(Module& module) override { return spir::load(module, true), true; }
};

}  // namespace

char SPIRLoader::ID = 0;
INITIALIZE_PASS(SPIRLoader, "spirloader", "SPIR Binary Loader", false, false)
