/*
 * Turns the type codes of the built-in function table into actual types. A code means one fixed
 * type, a list of candidates that each make an overload, or a type worked out from parameters
 * already chosen. Both the listing and the deriving function ask for the fixed type first and go
 * on to their own cases only when that is null. Candidates come from kSets, from the image types,
 * from the recorded pipe packets or from the first parameter, and are appended to the caller's
 * vector in overload order. The types in opencl_types must have been made before, and the language
 * level and table mode in opt change some of the sets.
 */
#include "frontend/opencl/builtin_type.h"

#include <string>
#include <string_view>

#include "frontend/base/settings.h"
#include "frontend/il/make_type.h"
#include "frontend/types/int_value.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// The scalar types, in the order in which overloads are declared.
enum : uint16_t {
  // The position of a bit is what scalar_type takes: s_short = 4 is bit 2. add_set walks the bits
  // upwards, so renumbering them reorders the overloads.
  s_char = 1, s_uchar = 2, s_short = 4, s_ushort = 8, s_int = 16, s_uint = 32, s_long = 64, s_ulong = 128,
  s_float = 256, s_double = 512, s_half = 1024,
  s_signed = s_char | s_short | s_int | s_long, s_small = s_char | s_uchar | s_short | s_ushort | s_int | s_uint,
  // s_half is left out of s_reals and s_all, so only sets that name it have overloads for half.
  s_integers = s_small | s_long | s_ulong, s_reals = s_float | s_double, s_all = s_integers | s_reals,
  s_words = s_int | s_uint | s_long | s_ulong | s_reals
};
// Takes a bit's position, not its mask. Each signed kind stands at an even place with its unsigned
// one right behind it, which integer_of_bytes relies on.
il_type* scalar_type(int bit) {
  static constexpr integer_kind kKinds[] = {ik_char, ik_unsigned_char, ik_short, ik_unsigned_short,
                                            ik_int, ik_unsigned_int, ik_long, ik_unsigned_long};
  return bit < 8 ? integer_type(kKinds[bit]) : float_type(bit == 8 ? fk_float : bit == 9 ? fk_double : fk_half);
}

// Sets refer to these by place, not by width: place 4 means width 8.
constexpr uint8_t kWidths[] = {1, 2, 3, 4, 8, 16};

// Address spaces of pointer sets, one letter each, in the order of the overloads; "" for sets of values.
struct type_set {
  bt::code code;
  uint16_t scalars;
  // Both ends are included, so 2 and 3 stand for widths 3 and 4.
  uint8_t first_width, last_width;     // places in kWidths
  const char* spaces;
  // Has no effect where spaces is empty, since the values themselves are then added unqualified.
  type_qualifier_set qualifiers;       // of what the pointers point to
};
// Used for the pipe row of kSets and for recorded packets alike, so that a pipe of either origin
// gets the same qualifiers.
constexpr type_qualifier_set kPipePacket = tq_read_only | tq_write_only | tq_pipe;
// Rows are found by code, so their order is free. The order of overloads comes from within a row:
// real_3_or_4 gives float3, float4, double3, double4, and a pointer set runs through its spaces
// for each of these.
constexpr type_set kSets[] = {
    {bt::any,                  s_all,                             0, 5, "",     0},
    {bt::const_scalar_pointer, s_all,                             0, 0, "plgc", tq_const},
    {bt::scalar_pointer,       s_all,                             0, 0, "plg",  0},
    {bt::shared_pointer,       s_all,                             0, 5, "lg",   0},
    {bt::pipe,                 s_all,                             0, 5, "g",    kPipePacket},
    {bt::const_global_pointer, s_all,                             0, 5, "g",    tq_const},
    {bt::real_any,             s_reals,                           0, 5, "",     0},
    {bt::real,                 s_reals,                           0, 0, "",     0},
    {bt::real2,                s_reals,                           1, 1, "",     0},
    {bt::real3,                s_reals,                           2, 2, "",     0},
    {bt::real4,                s_reals,                           3, 3, "",     0},
    {bt::real8,                s_reals,                           4, 4, "",     0},
    {bt::real16,               s_reals,                           5, 5, "",     0},
    {bt::real_3_or_4,          s_reals,                           2, 3, "",     0},
    {bt::float_any,            s_float,                           0, 5, "",     0},
    {bt::real_pointer,         s_reals,                           0, 5, "plg",  0},
    {bt::integer_any,          s_integers,                        0, 5, "",     0},
    {bt::small_integer_any,    s_small,                           0, 5, "",     0},
    {bt::int_or_uint_any,      s_int | s_uint,                    0, 5, "",     0},
    {bt::atomic_int_pointer,   s_int | s_uint,                    0, 0, "lg",   tq_volatile},
    {bt::atomic_pointer,       s_int | s_uint | s_float,          0, 0, "lg",   tq_volatile},
    {bt::signed_any,           s_signed,                          0, 5, "",     0},
    {bt::uint_or_ulong,        s_uint | s_ulong,                  0, 5, "",     0},
    {bt::wide_scalar,          s_words,                           0, 0, "",     0},
    {bt::const_half_pointer,   s_half,                            0, 0, "plgc", tq_const},
    {bt::half_pointer,         s_half,                            0, 0, "plg",  0},
    {bt::global_int_pointer,   s_int | s_uint,                    0, 0, "g",    tq_volatile},
    {bt::local_int_pointer,    s_int | s_uint,                    0, 0, "l",    tq_volatile},
    {bt::region_int_pointer,   s_int | s_uint,                    0, 0, "r",    tq_volatile},
    {bt::long_pointer,         s_long | s_ulong,                  0, 0, "glr",  tq_volatile},
    {bt::atomic_number_pointer, s_words, 0, 0, "glpr", tq_volatile},
    {bt::atomic_integer_pointer, s_int | s_uint | s_long | s_ulong, 0, 0, "glpr", tq_volatile},
    {bt::atomic_flag_pointer,  s_int,                             0, 0, "glpr", tq_volatile},
    {bt::atomic_init_pointer,  s_words, 0, 0, "glp",  tq_volatile},
    {bt::uint_any,             s_uint,                            0, 5, "",     0},
    {bt::ulong_any,            s_ulong,                           0, 5, "",     0},
    {bt::word_any,             s_int | s_uint | s_float,          0, 5, "",     0},
};

il_type* pointer_to(il_type* type, char space, type_qualifier_set qualifiers) {
  // The place of a letter is its address space code, so this must keep the order of
  // address_space_code.
  constexpr const char* kLetters = "pgclr";
  // The space must be one of the five letters, as the search has no other end.
  int code = 0;
  while (kLetters[code] != space) ++code;
  // The address space belongs to what is pointed to, not to the pointer itself.
  qualifiers |= address_space_qualifier(address_space_code(code));
  return make_pointer_type(qualifiers ? make_qualified_type(type, qualifiers) : type);
}

// Appends scalar by scalar, within that width by width, within that space by space. Nothing
// already in the vector is removed.
void add_set(const type_set& set, std::vector<il_type*>& out) {
  // OpenCL 1.0 has no volatile in the signatures of its atomics.
  const type_qualifier_set qualifiers = opt.opencl_level >= opencl_1_1 ? set.qualifiers : set.qualifiers & ~tq_volatile;
  // A copy, because region memory may be added to it below.
  std::string spaces = set.spaces;
  // The table has no atomics on region memory.
  if (!opt.table_builtin_mode && (set.code == bt::atomic_int_pointer || set.code == bt::atomic_pointer)) spaces += 'r';
  // Eleven bits, from s_char to s_half; a further scalar needs a higher limit here.
  for (int bit = 0; bit < 11; ++bit) {
    if (!(set.scalars >> bit & 1)) continue;
    for (int i = set.first_width; i <= set.last_width; ++i) {
      il_type* type = opencl_vector_type(scalar_type(bit), kWidths[i]);
      // A set gives either values or pointers, never both: with no spaces the loop below does
      // nothing.
      if (spaces.empty()) out.push_back(type);
      for (const char space : spaces) out.push_back(pointer_to(type, space, qualifiers));
    }
  }
}

// The table of images and the array of their types run in parallel, so one index serves both.
void add_images(bt::code code, std::vector<il_type*>& out) {
  for (int i = 0; i < 8; ++i) {
    std::string_view name = opencl_image_table[i].name;
    // A name can be both, in which case the type belongs to image_array and to image_depth.
    bool is_depth = name.find("depth") != name.npos, is_array = name.find("array") != name.npos;
    const auto is_wanted = [&] {
      switch (code) {
        case bt::image_any: return true;
        // In a name such as image1d_t, place 5 holds the digit of the dimension.
        case bt::image_with_height: return name[5] != '1';
        case bt::image_array: return is_array;
        case bt::image_color: return !is_depth;
        case bt::image_depth: return is_depth;
        default: return false;
      }
    };
    // An image type that is null is passed over and so gets no overload.
    if (is_wanted() && opencl_types.image_types[i]) out.push_back(opencl_types.image_types[i]);
  }
}

// The integer of a size in bytes; char for sizes that no integer has never occurs.
il_type* integer_of_bytes(uint64_t bytes, bool is_signed) {
  // Two bytes unsigned give 2 + 1 = 3, unsigned short; four bytes signed give 4, int.
  int bit = (bytes == 1 ? 0 : bytes == 2 ? 2 : bytes == 4 ? 4 : 6) + !is_signed;
  return scalar_type(bit);
}

// Floating types count as not signed here.
bool is_signed_element(il_type* type) {
  type = skip_typerefs(type);
  return type->kind == tk_integer && int_kind_is_signed(type->integer_kind);
}

// Also accepts a first parameter that is no pointer and then uses its element. The width is the
// caller's: a pointer to float and 8 give float8.
il_type* vector_of_pointee(il_type* pointer, uint32_t width) {
  pointer = skip_typerefs(pointer);
  il_type* target = pointer->kind == tk_pointer ? pointer->pointed_type : element_of(pointer);
  return opencl_vector_type(skip_unqualified_typerefs(target), width);
}

// A local pointer gives a const global one and any other gives a const local one, for copies
// between the two memories.
il_type* other_side_pointer_type(il_type* pointer) {
  char space = pointee_address_space(pointer) == as_local ? 'g' : 'l';
  return pointer_to(vector_of_pointee(pointer, 1), space, tq_const);
}

// The two widths are kept apart because they can differ: a 2D image array is read with an int4
// coordinate, but its dimensions are an int2. A type that is no image gives width 1.
il_type* coordinate_type(il_type* element, il_type* image, bool dimensions = false) {
  const opencl_image_row* row = opencl_image_row_of(image);
  return opencl_vector_type(element, !row ? 1 : dimensions ? row->dimension_width : row->coordinate_width);
}

} // namespace

// Null tells the callers that the code isn't fixed. A type in opencl_types that isn't made yet
// would look the same to them.
il_type* opencl_builtin_type_for_code(bt::code code) {
  opencl_type_state& t = opencl_types;
  switch (code) {
    case bt::size: return t.size_type;
    case bt::event: return t.event_type;
    case bt::event_pointer: return t.event_pointer_type;
    case bt::sampler: return t.sampler_type;
    // A place in the order of opencl_image_table, so the two must change together.
    case bt::image3d: return t.image_types[5];
    case bt::memory_order: return t.memory_order_type;
    case bt::memory_scope: return t.memory_scope_type;
    case bt::fence_flags: return t.mem_fence_flags_type;
    case bt::counter32: return t.counter32_type;
    case bt::counter64: return t.counter64_type;
    case bt::sema: return t.sema_type;
    case bt::f32: return float_type(fk_float);
    case bt::f32x2: return float_vector_type(fk_float, 2);
    case bt::f32x3: return float_vector_type(fk_float, 3);
    case bt::f32x4: return float_vector_type(fk_float, 4);
    case bt::f32x8: return float_vector_type(fk_float, 8);
    case bt::f32x16: return float_vector_type(fk_float, 16);
    case bt::i32: return integer_type(ik_int);
    case bt::i32x4: return integer_vector_type(ik_int, 4);
    case bt::u32: return integer_type(ik_unsigned_int);
    case bt::u32x4: return integer_vector_type(ik_unsigned_int, 4);
    case bt::boolean: return bool_type();
    case bt::reserve_id: return t.reserve_id_type;
    case bt::nothing: return void_type();
    default: return nullptr;
  }
}

// The first parameter's type matters only to the codes in the switch below. A code that nothing
// here knows adds nothing.
void opencl_builtin_types_for_code(bt::code code, il_type* first, std::vector<il_type*>& out) {
  if (il_type* fixed = opencl_builtin_type_for_code(code)) return out.push_back(fixed);
  // Needs the image codes to stay together in the enumeration, from image_any to image_depth.
  if (code >= bt::image_any && code <= bt::image_depth) return add_images(code, out);
  // While there are new packets, a pipe stands for these alone. Otherwise the built-in packets and
  // all recorded ones would be listed again, and their overloads declared twice.
  const bool wants_new_packets = code == bt::pipe && !opencl_types.new_packet_types.empty();
  for (const type_set& set : kSets)
    if (set.code == code && !wants_new_packets) add_set(set, out);
  if (code == bt::pipe)
    for (il_type* packet : wants_new_packets ? opencl_types.new_packet_types : opencl_types.packet_types)
      out.push_back(pointer_to(packet, 'g', kPipePacket));
  switch (code) {
    // A first parameter of float4 gives pointers to int4 in private, local and global memory.
    case bt::int_pointer_like: {
      il_type* integer = opencl_vector_type(integer_type(ik_int), width_of(first));
      for (char space : {'p', 'l', 'g'}) out.push_back(pointer_to(integer, space, 0));
      break;
    }
    // Signed comes first: float4 gives int4 and uint4, double2 gives long2 and ulong2.
    case bt::integer_of_size:
      for (bool is_signed : {true, false})
        out.push_back(opencl_vector_type(integer_of_bytes(element_of(first)->size, is_signed), width_of(first)));
      break;
    // The mask has elements as large as those of the first parameter, but any vector width: short8
    // gives ushort2 to ushort16. If the first isn't a vector, the elements are uint.
    case bt::mask_vector: {
      uint64_t bytes = is_vector_type(first) ? element_of(first)->size : 4;
      for (uint32_t width : {2, 3, 4, 8, 16}) out.push_back(opencl_vector_type(integer_of_bytes(bytes, false), width));
      break;
    }
    case bt::image_coordinate:
      out.push_back(coordinate_type(integer_type(ik_int), first));
      out.push_back(coordinate_type(float_type(fk_float), first));
      break;
    case bt::packet_pointer:
      for (char space : {'p', 'l', 'g'}) out.push_back(pointer_to(vector_of_pointee(first, 1), space, 0));
      break;
    default: break;
  }
}

// Gives exactly one type, so it adds no overloads. The second type is read only for
// element_like_second, while the first is taken apart for every code that isn't fixed.
il_type* opencl_builtin_derived_type(bt::code code, il_type* first, il_type* second) {
  if (il_type* fixed = opencl_builtin_type_for_code(code)) return fixed;
  il_type* element = element_of(first);
  uint32_t width = width_of(first);
  switch (code) {
    case bt::same: return first;
    case bt::unsigned_like: return opencl_vector_type(integer_of_bytes(element->size, false), width);
    // Keeps the sign: short4 gives int4, uchar2 gives ushort2. Elements may have at most 4 bytes,
    // as no integer here has 16.
    case bt::wider_like:
      return opencl_vector_type(integer_of_bytes(2 * element->size, is_signed_element(element)), width);
    case bt::int_like: return opencl_vector_type(integer_type(ik_int), width);
    case bt::uint_like: return opencl_vector_type(integer_type(ik_unsigned_int), width);
    case bt::float_like: return opencl_vector_type(float_type(fk_float), width);
    // Comparing scalars gives int even for double, but double2 gives long2, as the elements of a
    // vector result must match in size.
    case bt::relation:
      return opencl_vector_type(integer_type(width > 1 && element->size == 8 ? ik_long : ik_int), width);
    // The argument holds the bits of the NaN, so the size decides: uint4 gives float4, ulong2
    // gives double2.
    case bt::nan_result: return opencl_vector_type(float_type(element->size == 4 ? fk_float : fk_double), width);
    case bt::element: return element;
    case bt::pointee: return vector_of_pointee(first, 1);
    // The code sets the width, whatever the first parameter's is: pointee4 of a pointer to float
    // is float4.
    case bt::pointee2: return vector_of_pointee(first, 2);
    case bt::pointee3: return vector_of_pointee(first, 3);
    case bt::pointee4: return vector_of_pointee(first, 4);
    case bt::pointee8: return vector_of_pointee(first, 8);
    case bt::pointee16: return vector_of_pointee(first, 16);
    case bt::other_side_pointer: return other_side_pointer_type(first);
    case bt::image_dimensions: return coordinate_type(integer_type(ik_int), first, true);
    case bt::image_int_coordinate: return coordinate_type(integer_type(ik_int), first);
    case bt::pointer_to_pointee: return make_pointer_type(vector_of_pointee(first, 1));
    // These point to the whole first type, vector width included: int4 gives a global pointer to
    // int4.
    case bt::to_global: return pointer_to(first, 'g', 0);
    case bt::to_local: return pointer_to(first, 'l', 0);
    case bt::to_region: return pointer_to(first, 'r', 0);
    case bt::to_const_global: return pointer_to(first, 'g', tq_const);
    case bt::to_const_local: return pointer_to(first, 'l', tq_const);
    case bt::to_const_region: return pointer_to(first, 'r', tq_const);
    // As when a mask sets the length of the result: float2 with uint4 gives float4.
    case bt::element_like_second: return opencl_vector_type(element, width_of(second));
    // Reached by codes that stand for a list, which have no single type.
    default: return nullptr;
  }
}

} // namespace fe
