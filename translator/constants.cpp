// Constants of the front end as LLVM constants.
#include <map>

#include <llvm/IR/DataLayout.h>

#include "frontend/il/constant.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/make_type.h"
#include "frontend/nesting.h"
#include "frontend/types/int_value.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"
#include "translator/translator.h"

using namespace fe;

// The constant's kind picks the branch and the type the form. Elements of aggregates come back
// here through the translators below. Arrays and structures may return as packed anonymous structs
// instead of their declared LLVM type, so callers must compare types before they rely on them.
llvm::Constant* T2lTranslator::constantOfType(const il_constant* constant, const il_type* declaredType) {
  const il_type* type = skip_typerefs(declaredType);
  nesting_level guard;
  switch (constant->kind) {
    case ck_integer: return translateIntegerConstant(constant, type);
    case ck_float: case ck_imaginary: return translateFloatConstant(constant->float_value, type);
    case ck_complex: {
      const il_type* part = float_type(type->float_kind);
      return llvm::ConstantVector::get({translateFloatConstant(constant->complex_value->real, part),
                                        translateFloatConstant(constant->complex_value->imag, part)});
    }
    case ck_string: return translateStringConstant(constant, type);
    case ck_address: {
      llvm::Constant* address = translateAddressConstant(constant);
      llvm::Type* wanted = typeConverter.getLLVMType(type);
      // An address has the type of its base, or is a byte pointer if an offset was added, hence
      // the casts. A wanted type that is neither pointer nor integer ends at unexpected below.
      if (address->getType() == wanted) return address;
      if (wanted->isPointerTy()) return llvm::ConstantExpr::getPointerBitCastOrAddrSpaceCast(address, wanted);
      if (wanted->isIntegerTy()) return llvm::ConstantExpr::getPtrToInt(address, wanted);
      break;
    }
    case ck_aggregate:
      if (type->kind == tk_array) return translateArrayConstant(constant, type);
      if (is_class_kind(type->kind)) return translateStructConstant(constant, type);
      if (type->kind == tk_vector) return translateVectorConstant(constant, type);
      if (constant->first_element) return constantOfType(constant->first_element, type);  // {1} for a scalar
      return llvm::Constant::getNullValue(typeConverter.getLLVMType(type));
    case ck_dynamic_init:
      if (constant->dynamic_init->kind == dik_constant) return constantOfType(constant->dynamic_init->constant, type);
      return llvm::Constant::getNullValue(typeConverter.getLLVMType(type));
    // The count is ignored here: for the elements of arrays, vectors and classes AggregateCursor
    // has already unpacked the repetition.
    case ck_init_repeat: return constantOfType(constant->repeated_constant, type);
    case ck_label_difference: {
      llvm::Type* wanted = typeConverter.getLLVMType(type);
      return llvm::ConstantExpr::getSub(labelNumber(constant->label_minuend->address_label, wanted),
                                        labelNumber(constant->label_subtrahend->address_label, wanted));
    }
    default: break;
  }
  unexpected("this constant");
}

// One number for all elements of a vector.
static llvm::Constant* splat(llvm::Constant* element, llvm::Type* type) {
  auto* vector = llvm::dyn_cast<llvm::FixedVectorType>(type);
  return vector ? llvm::ConstantVector::getSplat(vector->getElementCount(), element) : element;
}

llvm::Constant* T2lTranslator::translateIntegerConstant(const il_constant* constant, const il_type* type) {
  llvm::Type* wanted = typeConverter.getLLVMType(type);
  llvm::Type* scalar = wanted->getScalarType();
  if (scalar->isFloatingPointTy()) {
    // The same 64 bits depend on the sign: all ones give -1.0 for a signed constant, about 1.8e19
    // for an unsigned one.
    const bool isSigned = is_signed_integer_constant(constant);
    const double value = isSigned ? double(constant->integer_value) : double(uint64_t(constant->integer_value));
    return translateFloatConstant(value, type);
  }
  if (!scalar->isIntegerTy() && !scalar->isPointerTy()) unexpected("this constant");
  // A null pointer, or an address given as a number.
  if (scalar->isPointerTy()) {
    if (!constant->integer_value) return llvm::Constant::getNullValue(wanted);
    auto* number = llvm::ConstantInt::get(module.getDataLayout().getIntPtrType(wanted), constant->integer_value);
    return llvm::ConstantExpr::getIntToPtr(number, wanted);
  }
  return splat(llvm::ConstantInt::get(scalar, constant->integer_value), wanted);
}

llvm::Constant* T2lTranslator::translateFloatConstant(double value, const il_type* type) {
  llvm::Type* wanted = typeConverter.getLLVMType(type);
  if (!wanted->getScalarType()->isFloatingPointTy()) unexpected("this constant");
  llvm::APFloat number(value);
  bool losesInfo;
  // ConstantFP::get takes the type from the number's format, so without this step a float would
  // come out as a double. What rounding loses isn't reported: 0.1 simply becomes the nearest
  // float.
  number.convert(wanted->getScalarType()->getFltSemantics(), llvm::APFloat::rmNearestTiesToEven, &losesInfo);
  return splat(llvm::ConstantFP::get(context, number), wanted);
}

// A string has the length of the array that it initialises: it is cut off or filled with zeros.
llvm::Constant* T2lTranslator::translateStringConstant(const il_constant* constant, const il_type* type) {
  if (type->kind != tk_array) unexpected("this constant");
  // Both lengths are in bytes, and without a bound the string sets the size. Three bytes of text
  // in a char[8] are followed by five zeros; in a char[2] two bytes are left.
  const uint64_t bytes = type->array_bound ? type->size : constant->string_length;
  const unsigned width = unsigned(skip_typerefs(type->element_type)->size);
  std::string text(constant->string_text, std::min(bytes, constant->string_length));
  text.resize(bytes);
  return llvm::ConstantDataArray::getRaw(text, bytes / width, llvm::IntegerType::get(context, width * 8));
}

llvm::Constant* T2lTranslator::translateAddressConstant(const il_constant* constant) {
  llvm::Constant* base = nullptr;
  switch (constant->address_base_kind) {
    case abk_routine: base = addressOfRoutine(constant->address_routine); break;
    case abk_variable: base = globalForVariable(constant->address_variable); break;
    case abk_constant: base = constantObject(constant->address_constant, constant->address_constant->type); break;
    case abk_label: {
      llvm::Type* type = llvm::Type::getInt8PtrTy(context);
      base = llvm::ConstantExpr::getIntToPtr(
          labelNumber(constant->address_label, module.getDataLayout().getIntPtrType(type)), type);
      break;
    }
    default: unexpected("the address of a type");
  }
  if (!constant->address_offset) return base;
  llvm::Type* byte = llvm::Type::getInt8Ty(context);
  // The offset counts bytes, but getelementptr counts elements: 8 on a pointer to 4-byte integers
  // would move by 32 bytes. The cast keeps the address space.
  base = llvm::ConstantExpr::getBitCast(base, llvm::PointerType::get(byte, base->getType()->getPointerAddressSpace()));
  auto* offset = llvm::ConstantInt::get(module.getDataLayout().getIndexType(base->getType()), constant->address_offset);
  return llvm::ConstantExpr::getGetElementPtr(byte, base, offset);
}

llvm::Constant* T2lTranslator::labelNumber(const il_label* label, llvm::Type* integer) {
  // A label that is known keeps its number; a new one gets the map's size before the insertion
  // plus one. Numbers begin at 1, so the first label's address isn't null.
  return llvm::ConstantInt::get(integer, labelNumbers.try_emplace(label, labelNumbers.size() + 1).first->second);
}

llvm::Constant* T2lTranslator::constantObject(const il_constant* constant, const il_type* type) {
  llvm::Constant*& known = constantObjects[constant];
  if (known) return known;
  llvm::GlobalVariable* global = makeStringGlobal(constantOfType(constant, type), ".str");
  // Set from the source's type, since a value built as a packed struct would have an alignment of
  // 1 by itself.
  global->setAlignment(llvm::Align(alignmentOf(type)));
  // Looked up again, not assigned through `known`: constantOfType can come back here for an
  // address inside the constant, and a new entry may move the others.
  return constantObjects[constant] = global;
}

// --- Aggregates

AggregateCursor::AggregateCursor(const il_constant* aggregate, const il_type* type)
    : link(aggregate->first_element), isClass(is_class_kind(skip_typerefs(type)->kind)) {
  if (isClass) field = skip_unnamed_fields(skip_typerefs(type)->first_field);
  settle();
}

// In an array the position moves on by the whole repetition, which must happen before settle()
// sets `repeat` anew. In {[2] = 5, 6} the second value lands at 3. In a class `field` becomes null
// behind the last one.
void AggregateCursor::next() {
  link = link->next;
  if (isClass) field = field ? skip_unnamed_fields(field->next) : nullptr;
  else index += repeat;
  settle();
}

// Designators are links of their own in the list: each sets the position and is passed over. A
// repetition is replaced by its value, with the count in `repeat`. At the end of the list
// `element` is null.
void AggregateCursor::settle() {
  for (; link && link->kind == ck_designator; link = link->next) {
    if (isClass) field = link->designated_field;
    else index = link->designated_index;
  }
  const bool isRepeated = link && link->kind == ck_init_repeat;
  repeat = isRepeated ? link->repeat_count : 1;
  element = isRepeated ? link->repeated_constant : link;
}

namespace {

// A constant put together from pieces at given places, with the layout of `size` bytes: when the pieces have other
// types than the declared ones.
class PieceList {
 public:
  PieceList(const llvm::DataLayout& layout, llvm::LLVMContext& context) : layout(layout), context(context) {}

  void add(uint64_t offset, llvm::Constant* piece) { pieces[offset] = piece; }  // the last one counts

  // The map yields the pieces by offset, and gaps become zero bytes. The struct is packed, so LLVM
  // adds no padding: an i8 at 0 and an i32 at 4 in 8 bytes give {i8, [3 x i8], i32}. Pieces
  // mustn't overlap, as one that starts before `end` would land behind it.
  llvm::Constant* finish(uint64_t size) {
    std::vector<llvm::Constant*> elements;
    uint64_t end = 0;
    const auto fillTo = [&](uint64_t offset) {
      if (offset > end)
        elements.push_back(llvm::Constant::getNullValue(
            llvm::ArrayType::get(llvm::Type::getInt8Ty(context), offset - end)));
    };
    for (const auto& [offset, piece] : pieces) {
      fillTo(offset);
      elements.push_back(piece);
      end = offset + layout.getTypeAllocSize(piece->getType());
    }
    fillTo(size);
    return llvm::ConstantStruct::getAnon(context, elements, true);
  }

 private:
  const llvm::DataLayout& layout;
  llvm::LLVMContext& context;
  std::map<uint64_t, llvm::Constant*> pieces;
};

}  // namespace

llvm::Constant* T2lTranslator::translateArrayConstant(const il_constant* constant, const il_type* type) {
  auto* arrayType = llvm::cast<llvm::ArrayType>(typeConverter.getLLVMType(type));
  llvm::Type* elementType = arrayType->getElementType();
  uint64_t count = arrayType->getNumElements(), given = 0;
  // The maximum is needed because designators may go back: {[5] = 1, [0] = 2} takes 6 elements,
  // though its last value is for place 0.
  for (AggregateCursor c(constant, type); c; c.next()) given = std::max(given, c.index + c.repeat);
  count = std::max(count, given);  // a flexible array member
  constexpr uint64_t kMostListed = 1 << 24;  // int a[] = {[2000000000] = 1} would take the host's memory
  // Tests the places up to the last given one, not the declared size, so int a[1 << 30] = {1}
  // passes. It must precede the vector below, which allocates that many.
  if (given > kMostListed) refuse(msg_too_many_initializer_values);

  std::vector<llvm::Constant*> elements(given, llvm::Constant::getNullValue(elementType));
  bool asDeclared = true;
  for (AggregateCursor c(constant, type); c; c.next()) {
    llvm::Constant* element = constantOfType(c.element, type->element_type);
    // A class with bit-fields, for one, comes back as a packed struct, while ConstantArray needs
    // all elements to have its own element type.
    asDeclared &= element->getType() == elementType;
    std::fill_n(elements.begin() + c.index, c.repeat, element);
  }
  constexpr uint64_t kLongTail = 4096;  // zeros that aren't worth listing
  if (asDeclared && count - given < kLongTail) {
    elements.resize(count, llvm::Constant::getNullValue(elementType));
    return llvm::ConstantArray::get(llvm::ArrayType::get(elementType, count), elements);
  }
  // int a[5000] = {1} becomes {[1 x i32], [4999 x i32]}: the same bytes, with the tail as a single
  // zero constant.
  if (asDeclared) {
    llvm::Constant* head = llvm::ConstantArray::get(llvm::ArrayType::get(elementType, given), elements);
    llvm::Constant* tail = llvm::Constant::getNullValue(llvm::ArrayType::get(elementType, count - given));
    return llvm::ConstantStruct::getAnon(context, {head, tail}, true);
  }
  elements.resize(count, llvm::Constant::getNullValue(elementType));
  return llvm::ConstantStruct::getAnon(context, elements, true);
}

llvm::Constant* T2lTranslator::translateVectorConstant(const il_constant* constant, const il_type* type) {
  auto* vectorType = llvm::cast<llvm::FixedVectorType>(typeConverter.getLLVMType(type));
  llvm::SmallVector<llvm::Constant*, 16> elements(vectorType->getNumElements(),
                                                  llvm::Constant::getNullValue(vectorType->getElementType()));
  // Places beyond the vector's end are dropped, and those without a value keep the zero they start
  // with.
  for (AggregateCursor c(constant, type); c; c.next())
    for (uint64_t i = c.index; i < c.index + c.repeat && i < elements.size(); ++i)
      elements[i] = constantOfType(c.element, type->element_type);
  return llvm::ConstantVector::get(elements);
}

// Builds the value in two ways at once, as elements of the declared type and as pieces by offset,
// and takes the first if each value fitted its element. Members without an initialiser stay zero
// either way.
llvm::Constant* T2lTranslator::translateStructConstant(const il_constant* constant, const il_type* type) {
  auto* structType = llvm::cast<llvm::StructType>(typeConverter.getLLVMType(type));
  std::vector<llvm::Constant*> elements;
  for (llvm::Type* element : structType->elements()) elements.push_back(llvm::Constant::getNullValue(element));
  PieceList pieces(module.getDataLayout(), context);
  std::map<uint64_t, uint8_t> bitFieldBytes;
  bool asDeclared = true;
  for (AggregateCursor c(constant, type); c && c.field; c.next()) {
    llvm::Constant* value = constantOfType(c.element, c.field->type);
    if (c.field->is_bit_field) {
      asDeclared = false;
      const uint64_t bits = llvm::cast<llvm::ConstantInt>(value)->getZExtValue();
      // Goes bit by bit, as a field may cross bytes: value 5 in 3 bits at offset 4 and bit_offset
      // 6 sets bit 6 of byte 4 and bit 0 of byte 5. The |= keeps neighbours in the same byte.
      for (unsigned i = 0; i < c.field->bit_size; ++i) {
        const unsigned bit = c.field->bit_offset + i;
        bitFieldBytes[c.field->offset + bit / 8] |= uint8_t((bits >> i & 1) << bit % 8);
      }
      continue;
    }
    pieces.add(c.field->offset, value);
    const unsigned index = typeConverter.fieldIndex(c.field);
    // A field without an element of its own, or a value of another type, rules out the declared
    // struct; the piece added above then carries the value.
    if (index != T2lTypeConverter::kNoElement && elements[index]->getType() == value->getType())
      elements[index] = value;
    else
      asDeclared = false;
  }
  if (asDeclared) return llvm::ConstantStruct::get(structType, elements);
  for (const auto& [offset, byte] : bitFieldBytes)
    pieces.add(offset, llvm::ConstantInt::get(llvm::Type::getInt8Ty(context), byte));
  return pieces.finish(type->size);
}
