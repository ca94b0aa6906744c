// Instructions of one function body, and what an expression designates.
//
// A scalar, vector or pointer value is an llvm::Value. The value of a structure or array is the address of memory that
// holds it until its user has copied it: nothing ever handles an aggregate as one LLVM value, which LLVM can't do in
// reasonable time when they are large.
#pragma once
#include <llvm/ADT/DenseSet.h>
#include <llvm/IR/IRBuilder.h>

#include "frontend/il/expr.h"
#include "frontend/il/type.h"

struct T2lTranslator;
class T2lDebugInfo;

// An object, and how it is read and written.
struct ExprValue {
  enum Kind : uint8_t {
    None,
    Plain,          // an object at `value`
    BitField,       // `field` of the structure at `value`
    Swizzle,        // `components` of the vector at `value`
    VectorElement,  // element `elementIndex` of the vector at `value`
  };

  llvm::Value* value = nullptr;
  const fe::il_field* field = nullptr;
  llvm::Value* elementIndex = nullptr;
  unsigned alignment = 0;  // bytes
  Kind kind = None;
  bool isVolatile = false;
  uint8_t componentCount = 0;
  uint8_t components[16] = {};

  ExprValue() = default;
  ExprValue(llvm::Value* address, unsigned alignment, bool isVolatile)
      : value(address), alignment(alignment), kind(Plain), isVolatile(isVolatile) {}
};

// What is known of the place that an aggregate is copied from.
struct AggregateSource {
  unsigned alignment = 0;  // 0: as the type asks
  bool isVolatile = false;
};

class T2lBuilder {
 public:
  T2lBuilder(T2lTranslator& translator, llvm::Function* function);

  llvm::LLVMContext& context;
  llvm::IRBuilder<> irBuilder;
  llvm::Function* const function;
  T2lTranslator& translator;

  // --- Blocks

  // At the function's end, in the order in which they are made, wherever they are entered.
  llvm::BasicBlock* createBasicBlock(const llvm::Twine& name);
  void setInsertPoint(llvm::BasicBlock* block);
  // Falls through to the target, unless the current block has ended. A block that nobody enters disappears.
  void emitBranch(llvm::BasicBlock* target);
  void emitBlock(llvm::BasicBlock* block) {
    emitBranch(block);
    setInsertPoint(block);
  }
  void startDeadBlock();  // for code behind a jump
  // The current one, for a phi to name: it stays, even if nobody branches to it.
  llvm::BasicBlock* blockOfValue() {
    if (irBuilder.GetInsertBlock() == deadBlock) deadBlock = nullptr;
    return irBuilder.GetInsertBlock();
  }

  // --- Memory. `type` is the type of the object, as the front end has it.

  llvm::Value* loadValue(const ExprValue& object, const fe::il_type* type);
  // The value that the object has then.
  llvm::Value* assign(const ExprValue& object, llvm::Value* value, const fe::il_type* type,
                      AggregateSource source = {});
  unsigned alignmentOfAccess(llvm::Type* type, unsigned alignment) const;
  llvm::Value* loadScalar(llvm::Value* address, llvm::Type* type, unsigned alignment, bool isVolatile);
  void storeAligned(llvm::Value* value, llvm::Value* address, unsigned alignment, bool isVolatile);
  void copyObject(llvm::Value* target, unsigned targetAlignment, llvm::Value* source, unsigned sourceAlignment,
                  uint64_t size, bool isVolatile);
  void clearObject(llvm::Value* target, unsigned alignment, uint64_t size, bool isVolatile);
  llvm::Value* fieldAddress(llvm::Value* object, const fe::il_type* classType, const fe::il_field* field);

  // --- Conversions

  llvm::Value* castPointer(llvm::Value* pointer, llvm::Type* type);      // between address spaces, too
  llvm::Value* pointerTo(llvm::Type* type, llvm::Value* pointer);        // the same address as an address of a `type`
  llvm::Value* bytePointer(llvm::Value* pointer, uint64_t offset);       // i8*, so many bytes behind it
  llvm::Value* fitPointer(llvm::Value* value, llvm::Type* type);         // other values pass unchanged
  llvm::Value* createIntCast(llvm::Value* value, llvm::Type* type, bool isSigned);
  llvm::Value* indexToPointerWidth(llvm::Value* index, const fe::il_type* type);
  llvm::Value* splatToVector(llvm::Value* value, llvm::Type* vectorType);
  // The cast operator and all implicit conversions.
  llvm::Value* convertValue(llvm::Value* value, const fe::il_type* from, const fe::il_type* to);
  // Element by element, as the convert_ functions do.
  llvm::Value* convertVectorValue(llvm::Value* value, const fe::il_type* from, const fe::il_type* to);

  // To, from and between complex and imaginary numbers (complex.cpp).
  llvm::Value* convertComplex(llvm::Value* value, const fe::il_type* from, const fe::il_type* to);
  llvm::Value* makeComplex(llvm::Value* real, llvm::Value* imaginary);
  llvm::Value* splitComplex(llvm::Value* value);       // as calls pass it: isPassedInParts
  llvm::Value* joinComplex(llvm::Value* parts);

  // --- Operators. `type` is that of the operands (of a shift, of the left one).

  llvm::Value* binary(fe::expr_operator_kind op, llvm::Value* left, llvm::Value* right, const fe::il_type* type);
  llvm::Value* complexProduct(fe::expr_operator_kind op, llvm::Value* left, llvm::Value* right);  // or plain quotient
  llvm::Value* floatQuotient(llvm::Value* left, llvm::Value* right);  // as exact as the options ask for
  llvm::Value* complexQuotient(llvm::Value* left, llvm::Value* right);
  // Operators of an imaginary and a real number. Null: `op` is none of them.
  llvm::Value* imaginaryOperation(fe::expr_operator_kind op, llvm::Value* left, llvm::Value* right);
  llvm::Value* negate(llvm::Value* value);
  llvm::Value* compare(fe::expr_operator_kind op, llvm::Value* left, llvm::Value* right, const fe::il_type* type,
                       const char* name);
  // i1 as OpenCL has it: int 0 or 1; in vectors 0 or -1.
  llvm::Value* extendComparison(llvm::Value* comparison, llvm::Type* type, const char* name);
  llvm::Value* toBool(llvm::Value* value, const fe::il_type* type);      // i1: is it not zero?
  llvm::Value* addToPointer(llvm::Value* pointer, llvm::Value* index, const fe::il_type* indexType, bool negative);
  llvm::Value* pointerDifference(llvm::Value* left, llvm::Value* right, const fe::il_type* pointerType);

  // Values that later expressions use again: toBool removes a conversion that nobody uses, but not these.
  llvm::DenseSet<const llvm::Value*> reusedValues;

  llvm::Value* readSwizzle(llvm::Value* vector, const uint8_t* components, unsigned count);

 private:
  llvm::Value* shift(fe::expr_operator_kind op, llvm::Value* value, llvm::Value* count, const fe::il_type* type);
  llvm::Value* loadBitField(const ExprValue& object, llvm::Type* type);
  void storeBitField(const ExprValue& object, llvm::Value* value);
  llvm::Value* bitFieldUnit(const ExprValue& object, llvm::Type*& unitType);

  llvm::BasicBlock* deadBlock = nullptr;  // made by startDeadBlock: nobody branches to it
};
