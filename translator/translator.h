// The translator: the program that the front end has read becomes an LLVM module.
//
//   compile.h                 the way in: a command line, one run of the front end, the module's text or bitcode
//   translator.h              one module: its globals and routines, its constants, what can't be translated
//   type_converter.h          types, and where members lie
//   function_translator.h     one routine: its frame, slots and labels; on it
//     statement_translator.h  statements and declarations
//     expr_translator.h       expressions; calls and built-in functions
//     assembly.cpp            asm
//     builder.h               instructions: loads and stores, conversions, operators
//   kernel_annotations.h      what the GPU's back end is told of kernels
//   cpu_kernel.h              what the host's run time is told of them, and the stub that it calls
//   debug_info.h              -g
//   operators.def             which instruction an operator is
//   x86_builtins.def          __builtin_ia32_...; their types stand in frontend/opencl/x86_builtins.def
//   type_reflection.h         the types that kernels take, as a table for hosts
//
// What can't be translated ends the run as an error at its place in the source: refuse(msg_...).
// build/ir k.cl prints the module.
#pragma once
#include <string>
#include <vector>

#include <llvm/ADT/DenseMap.h>
#include <llvm/ADT/StringMap.h>
#include <llvm/IR/GlobalVariable.h>
#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>

#include "frontend/diagnostics/report.h"
#include "frontend/il/entity.h"
#include "frontend/il/expr.h"
#include "frontend/il/stmt.h"
#include "translator/debug_info.h"
#include "translator/type_converter.h"
#include "translator/type_reflection.h"

// Thrown by refuse and caught by the module generator. No frame of LLVM lies between them.
struct TranslationStopped {};

// Whether values get names. Bitcode has only those of parameters: annotations name them, and so do host programs. A
// function can keep names only if it is made while values get them, and frees them only then.
class ValueNames {
 public:
  ValueNames(llvm::LLVMContext& context, bool wanted) : context_(context), before_(context.shouldDiscardValueNames()) {
    context.setDiscardValueNames(!wanted);
  }
  ~ValueNames() { context_.setDiscardValueNames(before_); }

 private:
  llvm::LLVMContext& context_;
  const bool before_;
};

struct T2lTranslator {
  explicit T2lTranslator(llvm::Module& module);
  T2lTranslator(const T2lTranslator&) = delete;

  llvm::Module& module;
  llvm::LLVMContext& context;
  T2lTypeConverter typeConverter;
  T2lDebugInfo debugInfo;
  T2lTypeReflection typeReflection;
  fe::il_scope* currentScope = nullptr;        // the file scope, while it is walked
  fe::source_position position{};              // what is being translated
  std::vector<llvm::Constant*> globalAnnotations, coarseAnnotations;  // of the kernels, in their order
  llvm::DenseMap<const llvm::Function*, fe::il_routine*> functionRoutines;  // whose bodies were translated
  llvm::StringMap<llvm::Constant*> kernelTexts;  // what the host's run time reads of kernels, each text once

  // The whole program.
  void translateScope(fe::il_scope* scope);

  // Reports an error at the current position and ends the translation.
  template <class... Inserts> [[noreturn]] void refuse(fe::message_id message, const Inserts&... inserts) {
    fe::error_at(message, position ? position : fe::error_position, inserts...);
    throw TranslationStopped();
  }
  // What the front end never makes.
  [[noreturn]] void unexpected(const char* what) {
    if (position) fe::error_position = position;
    fe::internal_error(what);
  }

  // --- Variables of static storage duration

  void translateGlobalVariable(fe::il_variable* variable, bool force);
  void translateAsmEntry(const fe::il_asm_entry* entry);  // assembly at file scope (assembly.cpp)
  llvm::Constant* globalForVariable(fe::il_variable* variable);  // made when first used
  llvm::GlobalVariable* makeStringGlobal(llvm::Constant* value, const llvm::Twine& name);
  llvm::GlobalVariable* makeStringGlobalFromText(llvm::StringRef text, const llvm::Twine& name);
  // A text as i8*, for annotations.
  llvm::Constant* annotationString(llvm::StringRef text, const llvm::Twine& name = ".str");

  // --- Routines

  std::string nameOf(const fe::il_routine* routine);  // in the module
  void translateRoutine(fe::il_routine* routine);
  llvm::Constant* functionForRoutine(fe::il_routine* routine);   // declared when first used
  llvm::Constant* addressOfRoutine(fe::il_routine* routine);     // as a value
  llvm::AttributeList attributeListForRoutineType(const fe::il_type* routineType, bool isKernel);
  llvm::Function* declareNamedFunction(llvm::FunctionType* type, llvm::StringRef name);
  void tagFunction(llvm::Function* function, llvm::StringRef metadataName, uint32_t value);

  // --- Constants. What can only be computed at run time counts as zero: whoever initialises an object stores those
  // parts afterwards. A structure or array may get an LLVM type that differs from the declared one, but has its
  // layout.
  llvm::Constant* constantOfType(const fe::il_constant* constant, const fe::il_type* type);
  // The constant as an object in constant memory.
  llvm::Constant* constantObject(const fe::il_constant* constant, const fe::il_type* type);
  // What stands for the address of a label: labels of a function count from 1.
  llvm::Constant* labelNumber(const fe::il_label* label, llvm::Type* integer);
  llvm::DenseMap<const fe::il_label*, unsigned> labelNumbers;  // of the routine that is being translated

 private:
  llvm::Function* declareFunction(fe::il_routine* routine, bool isKernel);
  void setFunctionAttributes(const fe::il_routine* routine, llvm::Function* function, bool isKernel);

  llvm::Constant* translateIntegerConstant(const fe::il_constant* constant, const fe::il_type* type);
  llvm::Constant* translateFloatConstant(double value, const fe::il_type* type);
  llvm::Constant* translateAddressConstant(const fe::il_constant* constant);
  llvm::Constant* translateStringConstant(const fe::il_constant* constant, const fe::il_type* type);
  llvm::Constant* translateArrayConstant(const fe::il_constant* constant, const fe::il_type* type);
  llvm::Constant* translateStructConstant(const fe::il_constant* constant, const fe::il_type* type);
  llvm::Constant* translateVectorConstant(const fe::il_constant* constant, const fe::il_type* type);

  llvm::AttributeList makeAttributeList(const fe::il_type* routineType, bool isKernel);

  llvm::DenseMap<const fe::il_routine*, std::string> spirNames;
  std::vector<llvm::GlobalValue*> kept;  // plain C's own things that nobody names: asm texts and linker scripts may
  llvm::DenseMap<const fe::il_type*, llvm::AttributeList> attributeLists[2];  // of kernels: 1
  llvm::DenseMap<const fe::il_variable*, llvm::Constant*> globals;
  llvm::DenseMap<const fe::il_constant*, llvm::Constant*> constantObjects;
};

// Goes through the elements of an aggregate constant with the place of each: designators move it, repetitions stay
// one element.
struct AggregateCursor {
  AggregateCursor(const fe::il_constant* aggregate, const fe::il_type* type);
  void next();
  explicit operator bool() const { return element; }

  const fe::il_constant* element;     // the value
  uint64_t repeat = 1;                // so many times, from `index` on
  uint64_t index = 0;                 // arrays and vectors
  const fe::il_field* field = nullptr;  // structures and unions

 private:
  void settle();
  const fe::il_constant* link;
  bool isClass;
};
