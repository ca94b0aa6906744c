// Types as debuggers know them.
#include <llvm/BinaryFormat/Dwarf.h>

#include "frontend/templates/template_info.h"
#include "frontend/types/int_value.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"
#include "translator/debug_info.h"
#include "translator/type_converter.h"

using namespace fe;
namespace dwarf = llvm::dwarf;

// Sizes are in bytes and debug information counts bits, so a 4-byte int gives 32. Typerefs are
// skipped first, because the size is read from the type they lead to.
static uint64_t bitsOf(const il_type* type) { return skip_typerefs(type)->size * 8; }
static uint32_t alignmentBitsOf(const il_type* type) { return alignmentOf(type) * 8; }

// Works as a cache in front of makeDebugType, keyed by the address of the il_type, so a typeref
// and the type it refers to have separate entries. A null result is stored too, which is why the
// lookup uses cast_or_null: a kind without a description is examined once.
llvm::DIType* T2lDebugInfo::debugType(const il_type* type) {
  if (!type) return nullptr;
  if (auto known = types.find(type); known != types.end())
    return llvm::cast_or_null<llvm::DIType>(known->second.get());
  llvm::DIType* result = makeDebugType(type);
  // The map is looked up afresh here, since makeDebugType calls back into debugType and may have
  // added entries. For a complete class the entry already exists from debugClassType, and this
  // puts the returned node in.
  types[type].reset(result);
  return result;
}

llvm::DIType* T2lDebugInfo::makeDebugType(const il_type* type) {
  // integer_kind is the row number, so the rows must keep the order of that enumeration; the first
  // two rows are the same.
  static const struct { const char* name; unsigned encoding; } kIntegers[] = {
      {"char", dwarf::DW_ATE_signed_char},      {"char", dwarf::DW_ATE_signed_char},
      {"unsigned char", dwarf::DW_ATE_unsigned_char}, {"short", dwarf::DW_ATE_signed},
      {"unsigned short", dwarf::DW_ATE_unsigned},     {"int", dwarf::DW_ATE_signed},
      {"unsigned int", dwarf::DW_ATE_unsigned},       {"long", dwarf::DW_ATE_signed},
      {"unsigned long", dwarf::DW_ATE_unsigned},      {"long long", dwarf::DW_ATE_signed},
      {"unsigned long long", dwarf::DW_ATE_unsigned}};
  static const char* const kFloats[] = {"half", "float", "double", "long double"};
  switch (type->kind) {
    case tk_integer:
      if (type->is_enum) return debugEnumeration(type);
      return builder.createBasicType(kIntegers[type->integer_kind].name, bitsOf(type),
                                     kIntegers[type->integer_kind].encoding);
    case tk_float: return builder.createBasicType(kFloats[type->float_kind], bitsOf(type), dwarf::DW_ATE_float);
    case tk_complex:
      return builder.createBasicType("_Complex " + std::string(kFloats[type->float_kind]), bitsOf(type),
                                     dwarf::DW_ATE_complex_float);
    case tk_imaginary:
      return builder.createBasicType("_Imaginary " + std::string(kFloats[type->float_kind]), bitsOf(type),
                                     dwarf::DW_ATE_imaginary_float);
    case tk_pointer: {
      // A pointee that has no description, such as void, gives null here, which is how LLVM
      // expresses a pointer to void.
      llvm::DIType* pointee = debugType(type->pointed_type);
      if (type->is_reference || type->was_reference)
        return builder.createReferenceType(dwarf::DW_TAG_reference_type, pointee, bitsOf(type));
      return builder.createPointerType(pointee, bitsOf(type), alignmentBitsOf(type));
    }
    case tk_routine: return debugRoutineType(type);
    case tk_array: {
      llvm::SmallVector<llvm::Metadata*, 4> ranges;
      const il_type* element = type;
      // Dimensions are gathered into one array type: int a[2][3] gives the ranges 2 and 3 over
      // int. Typerefs are looked through only to test for a further array, so element itself may
      // end as a typeref and its typedef name is kept.
      for (; skip_typerefs(element)->kind == tk_array; element = skip_typerefs(element)->element_type)
        ranges.push_back(builder.getOrCreateSubrange(0, int64_t(skip_typerefs(element)->array_bound)));
      return builder.createArrayType(bitsOf(type), alignmentBitsOf(type), debugType(element),
                                     builder.getOrCreateArray(ranges));
    }
    case tk_class: case tk_struct: case tk_union: return debugClassType(type);
    case tk_typeref: {
      llvm::DIType* base = debugType(type->referenced_type);
      if (type->qualifiers & tq_const) return builder.createQualifiedType(dwarf::DW_TAG_const_type, base);
      if (type->qualifiers & tq_volatile) return builder.createQualifiedType(dwarf::DW_TAG_volatile_type, base);
      if (type->qualifiers & tq_restrict) return builder.createQualifiedType(dwarf::DW_TAG_restrict_type, base);
      // A typeref with other qualifiers, or without a name, has nothing of its own to show and
      // stands for its base.
      if (type->qualifiers || !type->name) return base;
      return builder.createTypedef(base, type->name, placeOf(type->decl_position).file, 0, homeOf(type, unit));
    }
    case tk_vector: return debugVectorType(type);
    default: return nullptr;
  }
}

// As the source has it: the result that lowering turned into a parameter, and none of those that it added.
llvm::DISubroutineType* T2lDebugInfo::debugRoutineType(const il_type* type) {
  llvm::SmallVector<llvm::Metadata*, 8> elements{debugType(type->return_type)};
  for (const il_param_type* p = type->routine_supplement->param_types; p; p = p->next) {
    // A function that returns S by way of an added S* parameter shows S again: element 0 is
    // overwritten with the pointee. An added parameter without holds_address leaves no trace. A
    // source parameter passed by address is shown as what the address points to, so f(S, int)
    // lists S and int.
    if (p->is_added && p->holds_address) elements[0] = debugType(skip_typerefs(p->type)->pointed_type);
    if (!p->is_added) elements.push_back(debugType(p->holds_address ? skip_typerefs(p->type)->pointed_type : p->type));
  }
  return builder.createSubroutineType(builder.getOrCreateTypeArray(elements));
}

// The arguments of an instance. Values that aren't numbers have a type alone.
llvm::DINodeArray T2lDebugInfo::debugTemplateArguments(const il_type* type) {
  const template_instance* instance =
      type->symbol && type->symbol->class_supplement ? type->symbol->class_supplement->instance : nullptr;
  if (!instance) return {};
  const auto describe = [&](const char* name, const il_template_arg& arg) -> llvm::Metadata* {
    if (arg.kind == tak_type) return builder.createTemplateTypeParameter(unit, name, debugType(arg.type), false);
    if (arg.kind == tak_template)
      return builder.createTemplateTemplateParameter(unit, name, nullptr, sourceNameOf(*arg.assoc_template));
    llvm::Constant* value = nullptr;
    // Only integers carry a value. It is cut to the width of the argument's own type, so -1 as an
    // int becomes 32 one bits.
    if (arg.constant->kind == ck_integer)
      value = llvm::ConstantInt::get(
          unit->getContext(), llvm::APInt(unsigned(bitsOf(arg.constant->type)), uint64_t(arg.constant->integer_value)));
    return builder.createTemplateValueParameter(unit, name, debugType(arg.constant->type), false, value);
  };
  llvm::SmallVector<llvm::Metadata*, 4> all;
  for_each_parameter(
      instance->of->params, instance->args, [&](const template_param& param, template_args arg, template_args end) {
        const char* name = param.name.header ? param.name.header->name : "";
        if (!param.is_pack) return all.push_back(describe(name, *arg));
        // A pack becomes one node that holds its arguments without names: with <class T, class...
        // R> and <int, char, long>, R holds char and long. An empty pack still gets its node, with
        // no elements.
        llvm::SmallVector<llvm::Metadata*, 4> elements;
        for (; arg != end; arg = arg->next) elements.push_back(describe("", *arg));
        all.push_back(builder.createTemplateParameterPack(unit, name, nullptr, builder.getOrCreateArray(elements)));
      });
  return builder.getOrCreateArray(all);
}

// Members may refer to the type itself: until it is done, it is a temporary.
llvm::DIType* T2lDebugInfo::debugClassType(const il_type* type) {
  const Place place = placeOf(type->decl_position);
  // Finding the home may describe the enclosing class, and through its members this type too. That
  // must happen before the lookup that follows, or the type would get a second node.
  llvm::DIScope* home = homeOf(type, place.file);
  if (auto known = types.find(type); known != types.end())  // its home has it as a member
    return llvm::cast<llvm::DIType>(known->second.get());
  const unsigned tag = type->kind == tk_union                                ? dwarf::DW_TAG_union_type
                       : type->class_supplement->original_kind == tk_class ? dwarf::DW_TAG_class_type
                                                                             : dwarf::DW_TAG_structure_type;
  if (type->is_incomplete) return builder.createForwardDecl(tag, sourceNameOf(*type), home, place.file, place.line);
  llvm::DICompositeType* result =
      builder.createReplaceableCompositeType(tag, sourceNameOf(*type), home, place.file, place.line, 0, bitsOf(type),
                                             alignmentBitsOf(type), llvm::DINode::FlagZero);
  // Entered before the members are described: in struct Node { Node* next; } the member asks for
  // Node again and must find this node, or the recursion would not end.
  types[type].reset(result);

  llvm::SmallVector<llvm::Metadata*, 16> members;
  const auto describe = [&](const il_field* field) {
    const Place at = placeOf(field->decl_position);
    const char* fieldName = field->name ? field->name : "";
    const llvm::DINode::DIFlags access = accessOf(field, result);
    // A base whose field is a pointer is a virtual one: the pointee is described as the base, and
    // the offset is passed on as it stands, while elsewhere bytes are turned into bits. A
    // bit-field gives its own position and that of its storage: offset 4 with bit_offset 3 makes
    // 35 and 32.
    const bool isPointer = skip_typerefs(field->type)->kind == tk_pointer;
    if (field->is_base_object && !isPointer)
      members.push_back(builder.createInheritance(result, debugType(field->type), field->offset * 8, 0, access));
    else if (field->is_base_object)                        // virtual; api/phases/back_end.cpp tells the place
      members.push_back(builder.createInheritance(result, debugType(skip_typerefs(field->type)->pointed_type),
                                                  field->offset, 0, access | llvm::DINode::FlagVirtual));
    else if (field->is_bit_field)
      members.push_back(builder.createBitFieldMemberType(result, fieldName, at.file, at.line, field->bit_size,
                                                         field->offset * 8 + field->bit_offset, field->offset * 8,
                                                         access, debugType(field->type)));
    else
      members.push_back(builder.createMemberType(result, fieldName, at.file, at.line, bitsOf(field->type),
                                                 alignmentBitsOf(field->type), field->offset * 8, access,
                                                 debugType(field->type)));
  };
  for (const il_field* base = type->class_supplement->nameless_bases; base; base = base->next) describe(base);
  for (const il_field* field = type->first_field; field; field = field->next) describe(field);
  for (const il_class_list_entry* f = type->class_supplement->friend_classes; f; f = f->next)
    members.push_back(builder.createFriend(result, debugType(f->class_type)));
  builder.replaceArrays(result, builder.getOrCreateArray(members), debugTemplateArguments(type));
  // The temporary must not outlive this call. Its uses move to the permanent node, which may be
  // another object, so the returned pointer counts and not result.
  return llvm::MDNode::replaceWithPermanent(llvm::TempDICompositeType(result));
}

// A structure of the elements s0, s1 ... sf.
llvm::DIType* T2lDebugInfo::debugVectorType(const il_type* type) {
  llvm::DIFile* file = unit->getFile();
  // The members need a scope before the structure that lists them can exist, so a temporary stands
  // in and replaceTemporary redirects them at the end.
  llvm::DICompositeType* temporary =
      builder.createReplaceableCompositeType(dwarf::DW_TAG_structure_type, "", file, file, 0);
  const il_type* element = type->element_type;
  llvm::SmallVector<llvm::Metadata*, 16> members;
  for (uint32_t i = 0; i < type->element_count; ++i) {
    // Element 3 is s3 and element 10 is sa; the mask keeps the index inside the sixteen digits.
    const char name[] = {'s', "0123456789abcdef"[i & 15], 0};
    members.push_back(builder.createMemberType(temporary, name, file, 0, bitsOf(element), alignmentBitsOf(element),
                                               i * bitsOf(element), llvm::DINode::FlagZero, debugType(element)));
  }
  llvm::DICompositeType* result =
      builder.createStructType(file, "", file, 0, bitsOf(type), alignmentBitsOf(type), llvm::DINode::FlagZero, nullptr,
                               builder.getOrCreateArray(members));
  return builder.replaceTemporary(llvm::TempDICompositeType(temporary), result);
}

llvm::DIType* T2lDebugInfo::debugEnumeration(const il_type* type) {
  const Place place = placeOf(type->decl_position);
  llvm::SmallVector<llvm::Metadata*, 16> enumerators;
  // The signedness is taken from each constant, so that a large unsigned value is not shown as
  // negative.
  for (const il_constant* c = type->enumerators; c; c = c->next)
    enumerators.push_back(
        builder.createEnumerator(c->name ? c->name : "", c->integer_value, !is_signed_integer_constant(c)));
  return builder.createEnumerationType(homeOf(type, place.file), sourceNameOf(*type), place.file, place.line,
                                       bitsOf(type), alignmentBitsOf(type), builder.getOrCreateArray(enumerators),
                                       nullptr);
}
