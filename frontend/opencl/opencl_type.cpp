#include "frontend/opencl/opencl_type.h"

#include "frontend/driver/settings.h"
#include "frontend/il/make_type.h"
#include "frontend/state.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

bool is_type(const il_type* type, il_type* recorded) {
  return recorded && (type == recorded || f_identical_types(const_cast<il_type*>(type), recorded));
}

} // namespace

bool is_size_t_or_ptrdiff_t_type(const il_type* type) {
  return is_type(type, opencl_types.size_type) || is_type(type, opencl_types.ptrdiff_type);
}

uint8_t opencl_image_access_kind(const il_type* type) {
  if (!opt.opencl_level) return 0;
  type = skip_to_opencl_type_name(type);
  if (type->kind != tk_typeref) return 0;
  const il_type* plain = type->is_access_qualified_image ? type->referenced_type : type;
  for (il_type* image : opencl_types.image_types)
    if (is_type(plain, image)) return type->is_access_qualified_image ? type->image_access_code : 3;
  return 0;
}

uint8_t opencl_counter_type_kind(const il_type* type) {
  if (!opt.opencl_level || type->kind != tk_typeref) return 0;
  type = skip_to_opencl_type_name(type);
  return type == opencl_types.counter32_type ? 1 : type == opencl_types.counter64_type ? 2 : 0;
}

bool is_opencl_opaque_type(const il_type* type) {
  if (process.spir_sizet_mode && is_size_t_or_ptrdiff_t_type(type)) return true;
  if (is_type(type, opencl_types.event_type)) return true;
  il_type* structure = skip_typerefs(type);
  if (!is_class_kind(structure->kind)) return false;
  for (il_type* image : opencl_types.image_types)
    if (image && is_type(structure, skip_typerefs(skip_typerefs(image)->pointed_type))) return true;
  return false;
}

il_type* opencl_vector_type(il_type* element, uint32_t count) { return vector_type_of(element, count); }

} // namespace fe
