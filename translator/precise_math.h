// Division and square root of floats as exact as --precise_fp32_divide_sqrt asks for: functions of the built-in
// library take the place of the GPU's fast ones.
#pragma once
#include <llvm/IR/Function.h>

struct T2lTranslator;

enum class PreciseFp32 { Divide, SquareRoot };
bool usesPreciseFp32(llvm::Type* type);
llvm::Function* preciseFp32Function(T2lTranslator& translator, PreciseFp32 kind, llvm::Type* type);
