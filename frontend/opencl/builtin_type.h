// The types in the table of built-in functions (opencl/builtins.def). A code is one type, a set of types, or a
// type that follows from the member of a set that an overload is being made for:
//
//     real_any   {float, float2, ..., double16}     int_like of float4   int4
#pragma once
#include <vector>
#include "frontend/opencl/opencl_type.h"

namespace fe {

namespace bt {
enum code : uint8_t {
  end,                                 // behind a row's last parameter

  // One type.
  size, event, event_pointer, sampler, image3d, memory_order, memory_scope, fence_flags, counter32, counter64, sema,
  f32, f32x2, f32x3, f32x4, f32x8, f32x16, i32, i32x4, u32, u32x4, boolean, reserve_id, nothing,

  // Sets. "any" are scalars and their vectors; the rows of kSets in builtin_type.cpp tell what each holds.
  any, const_scalar_pointer, scalar_pointer, shared_pointer, pipe, const_global_pointer,
  real_any, real, real2, real3, real4, real8, real16, real_3_or_4, float_any, real_pointer,
  integer_any, small_integer_any, int_or_uint_any, atomic_int_pointer, atomic_pointer, signed_any, uint_or_ulong,
  wide_scalar, const_half_pointer, half_pointer,
  // … of extensions
  global_int_pointer, local_int_pointer, region_int_pointer, long_pointer, uint_any, ulong_any, word_any,
  atomic_number_pointer, atomic_integer_pointer, atomic_flag_pointer, atomic_init_pointer,
  image_any, image_with_height, image_array, image_color, image_depth,

  // Sets that depend on T, the member of the first set.
  int_pointer_like,                    // int*, as wide as T, in the private, local and global space
  integer_of_size,                     // signed and unsigned, of the size of T's elements, as wide as T
  mask_vector,                         // unsigned, of the size of T's elements, 2 to 16 of them
  image_coordinate,                    // int and float, as many as the image T takes
  packet_pointer,                      // to a packet of the pipe T, in the private, local and global space

  // What follows from T.
  same, unsigned_like, wider_like, int_like, uint_like, float_like, relation, nan_result, element,
  pointee, pointee2, pointee3, pointee4, pointee8, pointee16, // what T points to, and vectors of it
  other_side_pointer,                  // to a constant on the other side of a copy between local and global
  image_dimensions, image_int_coordinate,
  pointer_to_pointee,                  // in the private space
  to_global, to_local, to_region, to_const_global, to_const_local, to_const_region, // pointers to T

  // What follows from U, the member of the second set.
  element_like_second,                 // T's element, as wide as U
};
} // namespace bt

il_type* opencl_builtin_type_for_code(bt::code code); // null: not one type, or this program doesn't have it

// The members of a set, or the one type that the code stands for. `first`: T, for sets that depend on it.
void opencl_builtin_types_for_code(bt::code code, il_type* first, std::vector<il_type*>& out);
il_type* opencl_builtin_derived_type(bt::code code, il_type* first, il_type* second); // null: no such type

} // namespace fe
