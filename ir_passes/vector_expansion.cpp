// A program calls __sin_16f32, the library has __sin_f32. Between them stand functions that split their arguments:
//
//     __sin_16f32 -> 2 x __sin_8f32 -> 2 x __sin_4f32 -> 2 x __sin_2f32 -> 2 x __sin_f32        3 is 2 and 1
//
// Three families store a second result through their second argument; a letter in their name tells its address space.
// The halves get it in private memory: __fract_g8f32 -> 2 x __fract_p4f32, whose second results it puts together and
// stores.
#include "ir_passes/vector_expansion.h"

#include <llvm/IR/IRBuilder.h>
#include <llvm/IR/Module.h>

#include "common/rows_by_name.h"

using namespace llvm;

namespace {

// What the names before the types say.
struct Family {
  std::string_view name;
  // Only such families are split: half of the result must depend on nothing but the same half of
  // the arguments.
  bool worksByElement = false;
  bool hasSecondResult = false;
};

// Both are empty so that their uses in the list leave nothing behind in the two tables.
#define FE_BUILTINS(when)
#define FE_EXTENSION_BUILTINS(extension)
enum { each, whole };
constexpr std::string_view familyOf(std::string_view name) { return name.substr(0, name.find_first_of("#@")); }
// This table and kByName come from the same list in the same order, so a row number found in one
// is good for the other.
constexpr Family kFamilies[] = {
#define FE_BUILTIN(name, level, kind, family, way, ...) {familyOf(name), way == each, family == 457},
#include "frontend/opencl/builtins.def"
#undef FE_BUILTIN
};
constexpr RowsByName kByName({
#define FE_BUILTIN(name, ...) familyOf(name),
#include "frontend/opencl/builtins.def"
#undef FE_BUILTIN
});
#undef FE_BUILTINS
#undef FE_EXTENSION_BUILTINS

// "__fract_g8f32": the family "fract", the letter 'g', the width 8, the element "f32".
struct BuiltinName {
  StringRef family;
  char letter = 0;
  unsigned width = 1;
  StringRef element;

  // A name that doesn't fit leaves the family empty and the width 1, at which expand() gives up.
  // In "__fract_g8f32" the last underscore is at 7, so the family is characters 2 to 6, and
  // "g8f32" is taken apart from the front.
  explicit BuiltinName(StringRef name) {
    const size_t end = name.rfind('_');
    if (!name.startswith("__") || end == StringRef::npos || end <= 2) return;
    StringRef suffix = name.drop_front(end + 1);
    if (!suffix.empty() && StringRef("plgr").contains(suffix[0])) letter = suffix[0], suffix = suffix.drop_front();
    // consumeInteger returns true when there are no digits, as in "f32": that is a scalar.
    if (suffix.consumeInteger(10, width)) width = 1;
    element = suffix;
    family = name.slice(2, end);
  }
  std::string text() const {
    return ("__" + family + "_" + (letter ? std::string(1, letter) : "") + (width > 1 ? std::to_string(width) : "") +
            element)
        .str();
  }
};

unsigned spaceOf(char letter) { return letter == 'g' ? 1 : letter == 'l' ? 3 : letter == 'r' ? 4 : 0; }

class CLVectorExpansion {
 public:
  explicit CLVectorExpansion(const Module& first)
      : result(std::make_unique<Module>("__opencllib_vectorexpansion", first.getContext())) {
    result->setTargetTriple(first.getTargetTriple());
    result->setDataLayout(first.getDataLayout());
  }
  void expand(const Function& declaration);
  // Hands the module over, so nothing may be expanded afterwards.
  std::unique_ptr<Module> take() { return result->empty() ? nullptr : std::move(result); }

 private:
  Function* at(const Function& like, BuiltinName name);
  void define(Function& function, const BuiltinName& name, bool hasPointer);
  std::unique_ptr<Module> result;
};

// A type of `width` elements; for a pointer, to such a type in the space of `letter`.
Type* resize(Type* type, unsigned width, char letter) {
  // Needs pointers that know their element type; an opaque one has none to resize.
  if (type->isPointerTy())
    return PointerType::get(resize(type->getNonOpaquePointerElementType(), width, letter), spaceOf(letter));
  Type* element = type->getScalarType();
  return width > 1 ? FixedVectorType::get(element, width) : element;
}

// The function of that name, declared like another width of it.
Function* CLVectorExpansion::at(const Function& like, BuiltinName name) {
  const std::string text = name.text();
  // There is one function for a name, whoever asks first: a half of __sin_8f32 and a program's own
  // __sin_4f32 meet here.
  if (Function* function = result->getFunction(text)) return function;
  std::vector<Type*> parameters;
  for (const Argument& a : like.args()) parameters.push_back(resize(a.getType(), name.width, name.letter));
  Type* value = resize(like.getReturnType(), name.width, 0);
  Function* function =
      Function::Create(FunctionType::get(value, parameters, false), Function::ExternalLinkage, text, *result);
  function->setCallingConv(like.getCallingConv());
  // An attribute of the result may not suit the new type, and LLVM's verifier would refuse it
  // there. The others are kept.
  function->setAttributes(
      like.getAttributes().removeRetAttributes(like.getContext(), AttributeFuncs::typeIncompatible(value)));
  return function;
}

void CLVectorExpansion::define(Function& function, const BuiltinName& name, bool hasPointer) {
  // A width can be reached twice, from a wider one and from its own declaration. The second time
  // its body is there already.
  if (!function.isDeclaration()) return;
  // 16 gives 8 and 8; 3 gives 2 and 1, so its second half starts at element 2.
  const unsigned low = name.width == 3 ? 2 : name.width / 2, widths[] = {low, name.width - low};
  IRBuilder<> builder(BasicBlock::Create(function.getContext(), "entry", &function));
  Value *first = UndefValue::get(function.getReturnType()), *second = nullptr;
  if (hasPointer) second = UndefValue::get(resize(function.getReturnType(), name.width, 0));

  // Halves of equal width share one slot, since what the low call stored is loaded before the high
  // call overwrites it. For width 3 the slots differ in type, so there are two.
  AllocaInst* slots[2] = {};
  for (int half = 0; half < 2 && hasPointer; ++half)
    slots[half] = half && widths[1] == low ? slots[0]
                                           : builder.CreateAlloca(resize(function.getReturnType(), widths[half], 0),
                                                                  nullptr, half ? "ptrres2" : "ptrres");

  for (unsigned half = 0, from = 0; half < 2; from += widths[half++]) {
    BuiltinName part = name;
    part.width = widths[half];
    if (part.letter) part.letter = 'p';
    // Only declared here if it is new. The next turn of the loop in expand() gives it a body,
    // unless it is the scalar, which stays a declaration for the library to fill.
    Function* callee = at(function, part);
    // Elements from..from+count-1, which for one element is that element alone.
    const auto slice = [&](Value* vector) -> Value* {
      if (widths[half] == 1) return builder.CreateExtractElement(vector, from, "tmp");
      std::vector<int> mask;
      for (unsigned i = 0; i < widths[half]; ++i) mask.push_back(from + i);
      return builder.CreateShuffleVector(vector, mask, "tmp");
    };
    const auto join = [&](Value* whole, Value* value) {
      for (unsigned i = 0; i < widths[half]; ++i)
        whole = builder.CreateInsertElement(
            whole, widths[half] == 1 ? value : builder.CreateExtractElement(value, i, "tmp"), from + i, "tmp");
      return whole;
    };
    std::vector<Value*> arguments;
    for (Argument& a : function.args()) arguments.push_back(a.getType()->isPointerTy() ? slots[half] : slice(&a));
    CallInst* call = builder.CreateCall(callee, arguments, half ? "hi.call" : "lo.call");
    // A call whose convention differs from its callee's is undefined behaviour in LLVM, so it is
    // copied.
    call->setCallingConv(callee->getCallingConv());
    call->setAttributes(callee->getAttributes());
    first = join(first, call);
    if (hasPointer) second = join(second, builder.CreateLoad(slots[half]->getAllocatedType(), slots[half], "tmp"));
  }
  if (hasPointer) builder.CreateStore(second, function.getArg(1));
  builder.CreateRet(first);
  // Weak, so that linking two modules with this function keeps one of them instead of failing. It
  // is set once there is a body, because a mere declaration can't have this linkage.
  function.setLinkage(Function::WeakAnyLinkage);
}

void CLVectorExpansion::expand(const Function& declaration) {
  BuiltinName name(declaration.getName());
  const size_t family = kByName.find(name.family, [](size_t row) { return StringRef(kFamilies[row].name); });
  if (name.width < 2 || family == std::size(kFamilies) || !kFamilies[family].worksByElement) return;
  const bool hasPointer = kFamilies[family].hasSecondResult;
  auto* const value = dyn_cast<FixedVectorType>(declaration.getReturnType());
  // Looks into `value`, so the test below asks whether that is null before it calls this.
  const auto fits = [&](const Argument& a) {
    if (hasPointer && a.getArgNo() == 1) return a.getType() == value->getPointerTo(spaceOf(name.letter));
    const auto* vector = dyn_cast<FixedVectorType>(a.getType());
    return vector && vector->getNumElements() == name.width;
  };
  if (!value || value->getNumElements() != name.width || declaration.arg_size() < (hasPointer ? 2u : 1u) ||
      !all_of(declaration.args(), fits))
    return;  // declared wrongly
  // __sin_16f32 takes the turns 16, 8, 4 and 2; a width of 3 takes 3 and 2. A turn defines what
  // the one before it called.
  for (const Function* like = &declaration; name.width > 1; name.width = name.width == 3 ? 2 : name.width / 2) {
    Function* function = at(*like, name);
    define(*function, name, hasPointer);
    // The halves of __fract_g8f32 are __fract_p4f32, not __fract_g4f32. So the private variant
    // needs a body at the narrower widths too.
    if (hasPointer && name.letter != 'p') {
      BuiltinName inPrivate = name;
      inPrivate.letter = 'p';
      define(*at(*like, inPrivate), inPrivate, true);
    }
    like = function;
  }
}

}  // namespace

std::unique_ptr<Module> expandVectorCalls(const std::vector<Module*>& modules, std::string& error) {
  if (modules.empty()) {
    error = "no input module";
    return nullptr;
  }
  const Module& first = *modules.front();
  // Types belong to a context, so modules of different contexts couldn't share the new functions.
  for (const Module* module : modules)
    if (module->getDataLayoutStr() != first.getDataLayoutStr() ||
        module->getTargetTriple() != first.getTargetTriple() ||
        module->getModuleInlineAsm() != first.getModuleInlineAsm() || &module->getContext() != &first.getContext()) {
      error = "inconsistent modules";
      return nullptr;
    }
  CLVectorExpansion expansion(first);
  for (const Module* module : modules)
    for (const Function& function : *module)
      if (function.isDeclaration() && !function.use_empty()) expansion.expand(function);
  return expansion.take();
}
