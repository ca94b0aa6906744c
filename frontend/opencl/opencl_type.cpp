#include "frontend/opencl/opencl_type.h"

#include <algorithm>

#include "frontend/base/settings.h"
#include "frontend/il/make_type.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {

const opencl_image_row opencl_image_table[8] = {
#define FE_IMAGE_TYPE(name, short_name, dimension_width, coordinate_width, level) \
  {name, short_name, dimension_width, coordinate_width, level},
#include "frontend/opencl/image_types.def"
#undef FE_IMAGE_TYPE
};

namespace {

bool is_type(const il_type* type, il_type* recorded) {
  return recorded && (type == recorded || f_identical_types(const_cast<il_type*>(type), recorded));
}

} // namespace

il_type* make_pipe_type(il_type* packet, type_qualifier_set access) {
  return make_pointer_type(make_qualified_type(skip_unqualified_typerefs(packet),
                                               address_space_qualifier(as_global) | tq_pipe | access));
}

void record_pipe_element_type(il_type* packet) {
  packet = skip_typerefs(packet);
  if (packet->kind == tk_vector || (opencl_scalar_type_name(packet) && packet != opencl_types.half_type)) return;
  for (const auto* known : {&opencl_types.new_packet_types, &opencl_types.packet_types})
    if (std::find(known->begin(), known->end(), packet) != known->end()) return;
  opencl_types.new_packet_types.push_back(packet);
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

bool is_opencl_image_object(const il_type* type) {
  return is_class_type(type) && std::any_of(std::begin(opencl_types.image_types), std::end(opencl_types.image_types),
                                            [&](const il_type* image) {
                                              return image && skip_typerefs(image)->pointed_type == type;
                                            });
}

uint8_t opencl_counter_type_kind(const il_type* type) {
  if (!opt.opencl_level || type->kind != tk_typeref) return 0;
  type = skip_to_opencl_type_name(type);
  return type == opencl_types.counter32_type ? 1 : type == opencl_types.counter64_type ? 2 : 0;
}

const opencl_image_row* opencl_image_row_of(const il_type* type) {
  type = skip_to_opencl_type_name(type);
  if (type->kind != tk_typeref) return nullptr;
  if (type->is_access_qualified_image) type = type->referenced_type;
  for (int i = 0; i < 8; ++i)
    if (is_type(type, opencl_types.image_types[i])) return &opencl_image_table[i];
  return nullptr;
}

il_type* opencl_vector_type(il_type* element, uint32_t count) {
  return count < 2 ? element : vector_type_of(element, count);
}

// --- Names and codes ---

namespace {

struct scalar_names { const char *name, *code; };

scalar_names names_of(const il_type* type) {
  static constexpr scalar_names kIntegers[] = {{"char", "i8"}, {"char", "i8"}, {"uchar", "u8"}, {"short", "i16"},
                                               {"ushort", "u16"}, {"int", "i32"}, {"uint", "u32"}, {"long", "i64"},
                                               {"ulong", "u64"}};
  static constexpr scalar_names kFloats[] = {{"half", nullptr}, {"float", "f32"}, {"double", "f64"}};
  type = skip_typerefs(type);
  if (type->kind == tk_integer && type->integer_kind <= ik_unsigned_long) return kIntegers[type->integer_kind];
  if (type->kind == tk_float && type->float_kind <= fk_double) return kFloats[type->float_kind];
  return {};
}

} // namespace

const char* opencl_scalar_type_name(const il_type* type) { return names_of(type).name; }

std::string opencl_value_type_name(const il_type* type) {
  const il_type* value = skip_typerefs(type);
  const bool is_vector = value->kind == tk_vector;
  const char* scalar = opencl_scalar_type_name(is_vector ? value->element_type : value);
  return scalar ? scalar + (is_vector ? std::to_string(value->element_count) : "") : "";
}

std::string format_opencl_type_code(const il_type* type) {
  type = skip_typerefs(type);
  std::string count;
  if (type->kind == tk_vector) {
    count = std::to_string(type->element_count);
    type = type->element_type;
  }
  const char* code = names_of(type).code;
  return code ? count + code : "";
}

char address_space_letter(uint8_t space) { return space < 5 ? "pgclr"[space] : 0; }

std::string format_opencl_pointer_type_code(const il_type* type) {
  std::string text;
  if (uint8_t counter = opencl_counter_type_kind(type)) return counter == 1 ? "counter32" : "counter64";
  for (;;) {
    if (const opencl_image_row* image = opencl_image_row_of(type)) return text + image->short_name;
    const il_type* plain = skip_typerefs(type);
    if (plain->kind != tk_pointer) break;
    if (char letter = address_space_letter(pointee_address_space(plain))) text += letter;
    type = plain->pointed_type;
  }
  if (has_kind(type, tk_float) && skip_typerefs(type)->float_kind == fk_half) return text + "f16";
  if (is_class_type(type) && opt.opencl_level >= opencl_2_0) return text + "struct";
  return text + format_opencl_type_code(type);
}

} // namespace fe
