#include <algorithm>
#include <cassert>
#include <cstring>
#include <string>
#include <utility>

#include "frontend/il/alloc.h"
#include "frontend/il/il_state.h"
#include "frontend/il/make_type.h"
#include "frontend/lowering/cplusplus.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/base_classes.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_size.h"
#include "frontend/types/type_test.h"

namespace fe {

bool is_passed_by_address(const il_type* type) {
  type = skip_typerefs(type);
  if (!is_class_kind(type->kind) || !type->symbol || !type->symbol->class_supplement) return false;
  const class_symbol_supplement& marks = *type->symbol->class_supplement;
  return marks.needs_copy_constructor || marks.needs_destruction;
}

static il_field* insert_field_by_offset(const std::string& name, il_type* type, uint64_t offset, il_type* class_type,
                                        il_field*& fields) {
  il_field* field = alloc_field();
  field->name = copy_string_to_il(true, name.c_str());
  field->type = type;
  field->offset = offset;
  field->is_class_member = true;
  field->parent_scope = class_type->class_supplement->class_scope;
  il_field** link = &fields;
  while (*link && (*link)->offset <= offset) link = &(*link)->next;
  field->next = *link;
  *link = field;
  return field;
}

static std::string prefixed(const char* prefix, const il_type* base) {
  return std::string(prefix) + (base->name ? base->name : "");
}

void make_class_generated_fields(il_type* class_type) {
  il_class_type_supplement& supplement = *class_type->class_supplement;
  if (supplement.has_generated_fields) return;
  supplement.has_generated_fields = true;
  for (il_base_class* base = supplement.base_classes; base; base = base->next) {
    make_class_generated_fields(base->type);
    if (base->is_direct && !base->is_virtual && !base->is_optimized_empty) {
      // What has virtual bases is shorter as a base. Its place stays without a name, and debuggers alone know of it.
      const bool is_shorter = base->type->has_virtual_bases;
      il_field*& fields = is_shorter ? supplement.nameless_bases : class_type->first_field;
      il_field* field = insert_field_by_offset(prefixed("__b_", base->type), base->type, base->offset, class_type, fields);
      field->is_base_object = true;
      field->access = access_on_way(preferred_path(base));
      if (!is_shorter) base->field = field;
    }
    if (base->is_virtual && !base->vbase_pointer_holder) {
      il_field* field = insert_field_by_offset(prefixed("__p_", base->type), make_pointer_type(base->type),
                                               base->vbase_pointer_offset, class_type, class_type->first_field);
      field->is_base_object = true;                        // or rather, leads there
      field->access = access_on_way(preferred_path(base));
    }
  }
  if (class_type->has_virtual_functions && !supplement.primary_base)
    insert_field_by_offset("__vptr", make_pointer_type(make_qualified_type(table_entry_type(), tq_const)),
                           supplement.vtbl_pointer_offset, class_type, class_type->first_field);
}

il_type* make_generated_class(std::initializer_list<generated_field> fields, type_kind kind) {
  int32_t region;
  switch_to_file_scope_il_region(region);
  il_type* type = alloc_type(kind);
  il_scope* members = alloc_scope(sck_class, 0, type);
  type->class_supplement->class_scope = members;
  members->parent = type->parent_scope = il.header.primary_scope;
  uint64_t offset = 0, end = 0;
  for (const generated_field& f : fields) {
    const uint64_t alignment = type_alignment(f.type);
    if (kind == tk_union) end = std::max(end, std::exchange(offset, 0));
    offset = (offset + alignment - 1) / alignment * alignment;
    insert_field_by_offset(f.name, f.type, offset, type, type->first_field);
    offset += skip_typerefs(f.type)->size;
    type->alignment = std::max(type->alignment, uint8_t(alignment));
  }
  offset = std::max(offset, end);
  type->size = (offset + type->alignment - 1) / type->alignment * type->alignment;
  type->is_incomplete = false;
  type->class_supplement->has_generated_fields = true;
  il.header.primary_scope->types.push_front(type);
  switch_to_il_region(region);
  return type;
}

il_field* base_field(const il_base_class* base) {
  make_class_generated_fields(base->derived_class);
  return base->field;
}

} // namespace fe
