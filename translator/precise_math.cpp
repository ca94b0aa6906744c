#include "translator/precise_math.h"

#include "frontend/base/settings.h"
#include "translator/translator.h"

bool usesPreciseFp32(llvm::Type* type) {
  return fe::opt.precise_fp32_divide_sqrt && !fe::opt.cpu_target && !fe::opt.emit_spir && type->getScalarType()->isFloatTy();
}

llvm::Function* preciseFp32Function(T2lTranslator& translator, PreciseFp32 kind, llvm::Type* type) {
  std::string name = kind == PreciseFp32::Divide ? "__precise_fp32_div_" : "__precise_fp32_sqrt_";
  if (auto* vector = llvm::dyn_cast<llvm::FixedVectorType>(type)) name += std::to_string(vector->getNumElements());
  llvm::SmallVector<llvm::Type*, 2> parameters(kind == PreciseFp32::Divide ? 2 : 1, type);
  return translator.declareNamedFunction(llvm::FunctionType::get(type, parameters, false), name + "f32");
}
