// Makes the types that OpenCL adds to C, once for each translation unit, before its first token.
#include <cstring>

#include "frontend/base/settings.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_list.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/opencl/opencl_type.h"
#include "frontend/scopes/scope_stack.h"
#include "frontend/symbols/predeclared.h"
#include "frontend/symbols/symbol_entry.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/target.h"
#include "frontend/types/type_size.h"

namespace fe {
namespace {

// Makes the tag's symbol at file scope and ties type and symbol to each other. The type goes on
// the file scope's type list too, so it stays there even after opaque_struct has taken the symbol
// away again.
symbol* enter_tag(symbol_kind kind, const char* tag, il_type* type) {
  symbol* s = full_enter_symbol(tag, strlen(tag), kind, file_scope_index);
  s->type = type;
  link_entity_to_symbol(type, s);
  add_to_type_list(type, file_scope_index);
  return s;
}

// Of the type image2d_t: "struct _image2d_t", or as SPIR calls it. A program doesn't find it: its own structures can have
// that name.
il_type* opaque_struct(const char* name) {
  // The structure gets no fields and no size, unlike the enumerations below, so it only serves
  // behind a pointer.
  il_type* type = alloc_type(tk_struct);
  remove_symbol(enter_tag(sk_class_or_struct, ((opt.emit_spir ? "opencl." : "_") + std::string(name)).c_str(), type));
  return type;
}

// The values count up from `value`: memory_order begins at 0, which makes memory_order_relaxed 0
// and memory_order_seq_cst 4. The order of the names in the list is therefore part of their
// meaning.
il_type* enumeration(const char* tag, int64_t value, std::initializer_list<const char*> enumerators) {
  il_type* type = alloc_type(tk_integer);
  type->integer_kind = ik_int;
  type->is_enum = true;
  set_type_size(type);
  enter_tag(sk_enum, tag, type);
  // `link` is the place where the next constant's address goes, first the head of the list and
  // then the last constant's `next`. So the list keeps the order of the names, and an empty one
  // needs no special case.
  il_constant** link = &type->enumerators;
  for (const char* name : enumerators) {
    il_constant* constant = alloc_file_scope_constant(ck_integer);
    // As in C, an enumerator has type int and not the type of its enumeration.
    constant->type = integer_type(ik_int);
    constant->integer_value = value++;
    symbol* s = full_enter_symbol(name, strlen(name), sk_constant, file_scope_index);
    s->constant = constant;
    link_entity_to_symbol(constant, s);
    *link = constant;
    link = &constant->next;
  }
  return type;
}

// The name has a space in it, as in "__read_only image2d_t", so no single identifier of a program
// can match it. The access is carried by the flag and the code, 1 for reading and 2 for writing.
il_type* access_qualified_image(il_type* image, const char* keyword, uint8_t access_code) {
  std::string name = std::string(keyword) + " " + image->name;
  il_type* type = make_opencl_typedef(name.c_str(), image);
  type->is_access_qualified_image = true;
  type->image_access_code = access_code;
  return type;
}

void declare_image_types() {
  for (int i = 0; i < 8; ++i) {
    const opencl_image_row& row = opencl_image_table[i];
    // An image type that is newer than the program's level is passed over without closing the gap:
    // i stays the index both in opencl_image_table and in opencl_types.
    if (opt.opencl_level < row.minimum_level) continue;
    // The qualifier belongs to the structure and not to the pointer: an image is a pointer to
    // something in global memory, wherever the pointer itself is kept.
    il_type* object = make_qualified_type(opaque_struct(row.name),
                                          address_space_qualifier(as_global));
    il_type* image = make_opencl_typedef(row.name, make_pointer_type(object));
    opencl_types.image_types[i] = image;
    opencl_types.qualified_image_types[i][0] = access_qualified_image(image, "__read_only", 1);
    opencl_types.qualified_image_types[i][1] = access_qualified_image(image, "__write_only", 2);
  }
}

} // namespace

// The mark is put on the type that the typedef's symbol has, and that type is returned, so callers
// keep the named type rather than the one they passed in.
il_type* make_opencl_typedef(const char* name, il_type* type) {
  il_type* named = declare_predeclared_typedef(type, name)->type;
  named->is_opencl_type_name = true;
  return named;
}

// Forms the names from the scalar's name and the width: float gives float2, float4, float8,
// float16 and, from OpenCL 1.1 on, float3. It is called again for double, when that is first
// enabled.
void declare_opencl_vector_typedefs_for(il_type* scalar) {
  const char* name = opencl_scalar_type_name(scalar);
  for (uint32_t width : {2, 4, 8, 16, 3})
    if (width != 3 || opt.opencl_level >= opencl_1_1)
      make_opencl_typedef((name + std::to_string(width)).c_str(), opencl_vector_type(scalar, width));
}

// Unlike the images, the structure behind the pointer has no address space.
il_type* make_opaque_opencl_type(const char* name) {
  return make_opencl_typedef(name, make_pointer_type(opaque_struct(name)));
}

// Everything is allocated in the file scope's region, since the types must last as long as the
// file scope does. The caller's region is put back at the end, so a return in between would have
// to restore it as well.
void opencl_type_init() {
  int32_t saved;
  switch_to_file_scope_il_region(saved);
  opencl_type_state& t = opencl_types;
  declare_predeclared_typedef(integer_type(ik_unsigned_char), "uchar");
  declare_predeclared_typedef(integer_type(ik_unsigned_short), "ushort");
  declare_predeclared_typedef(integer_type(ik_unsigned_int), "uint");
  declare_predeclared_typedef(integer_type(ik_unsigned_long), "ulong");
  for (integer_kind kind : {ik_char, ik_unsigned_char, ik_short, ik_unsigned_short, ik_int, ik_unsigned_int, ik_long,
                            ik_unsigned_long})
    declare_opencl_vector_typedefs_for(integer_type(kind));
  declare_opencl_vector_typedefs_for(float_type(fk_float));

  // The target decides how wide these are: size_t and uintptr_t share one integer kind, ptrdiff_t
  // and intptr_t the other.
  t.size_type = make_opencl_typedef("size_t", integer_type(target.size_t_int_kind));
  t.uintptr_type = make_opencl_typedef("uintptr_t", integer_type(target.size_t_int_kind));
  t.ptrdiff_type = make_opencl_typedef("ptrdiff_t", integer_type(target.ptrdiff_t_int_kind));
  t.intptr_type = make_opencl_typedef("intptr_t", integer_type(target.ptrdiff_t_int_kind));
  t.sampler_type = make_opencl_typedef("sampler_t", integer_type(ik_unsigned_int));
  t.event_type = make_opaque_opencl_type("event_t");
  t.reserve_id_type = make_opencl_typedef(
      "reserve_id_t", make_pointer_type(make_qualified_type(void_type(), address_space_qualifier(as_global))));
  declare_image_types();
  // This needs event_type, which has to be made before it.
  t.event_pointer_type = make_pointer_type(t.event_type);
  t.memory_order_type = make_opencl_typedef(
      "memory_order", enumeration("_memory_order", 0, {"memory_order_relaxed", "memory_order_acquire",
                                                       "memory_order_release", "memory_order_acq_rel",
                                                       "memory_order_seq_cst"}));
  t.memory_scope_type = make_opencl_typedef(
      "memory_scope", enumeration("_memory_scope", 0, {"memory_scope_all_svm_devices", "memory_scope_device",
                                                       "memory_scope_work_group"}));
  t.mem_fence_flags_type = make_opencl_typedef(
      "cl_mem_fence_flags", enumeration("_cl_mem_fence_flags", 1, {"CLK_LOCAL_MEM_FENCE", "CLK_GLOBAL_MEM_FENCE",
                                                                   "CLK_IMAGE_MEM_FENCE"}));
  t.counter32_type = make_opaque_opencl_type("counter32_t");
  t.counter64_type = make_opaque_opencl_type("counter64_t");
  // Only the type is recorded here; no name is declared for it.
  t.half_type = float_type(fk_half);
  switch_to_il_region(saved);
}

} // namespace fe
