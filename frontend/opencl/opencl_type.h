// The types that OpenCL adds to C, how they are made before the source begins, and the short codes that
// stand for types in the names of built-in functions: __vload3_cu8 loads three uchar from constant memory.
//
// A member is null until its type is made, and where the OpenCL level doesn't have it.
#pragma once
#include <string>
#include <vector>
#include "frontend/il/type.h"

namespace fe {

struct opencl_type_state {             // of a translation unit
  il_type* size_type = nullptr;        // size_t and its three companions
  il_type* ptrdiff_type = nullptr;
  il_type* intptr_type = nullptr;
  il_type* uintptr_type = nullptr;
  il_type* sampler_type = nullptr;
  il_type *event_type = nullptr, *event_pointer_type = nullptr;
  il_type* reserve_id_type = nullptr;
  il_type* half_type = nullptr;
  il_type *counter32_type = nullptr, *counter64_type = nullptr, *sema_type = nullptr;
  il_type *memory_order_type = nullptr, *memory_scope_type = nullptr, *mem_fence_flags_type = nullptr;
  il_type* image_types[8] = {};        // the plain typedefs, in the order of opencl/image_types.def
  il_type* qualified_image_types[8][2] = {}; // __read_only, __write_only
  // What the program's pipes hold besides scalars and vectors: those without pipe functions yet, and the others.
  std::vector<il_type*> new_packet_types, packet_types;
};
extern thread_local opencl_type_state& opencl_types;

struct opencl_image_row {
  const char *name, *short_name;
  uint8_t dimension_width;             // of the result of get_image_dim
  uint8_t coordinate_width;
  uint8_t minimum_level;
};
extern const opencl_image_row opencl_image_table[8];

// --- Making them ---

void opencl_type_init();
il_type* make_opencl_typedef(const char* name, il_type* type);
il_type* make_opaque_opencl_type(const char* name);      // a pointer to a structure of which nothing is known
void declare_opencl_vector_typedefs_for(il_type* scalar);// float2 to float16

// A pipe parameter is a global pointer to such a type; access: tq_read_only, tq_write_only.
il_type* make_pipe_type(il_type* packet, type_qualifier_set access);
void record_pipe_element_type(il_type* packet);          // packets of it will need functions

// --- Questions ---

uint8_t opencl_image_access_kind(const il_type* type);   // 0 no image type, 1 read-only, 2 write-only, 3 plain
bool is_opencl_image_object(const il_type* type);        // what image types point to, whatever their name is by now
const opencl_image_row* opencl_image_row_of(const il_type* type); // null: no image type
uint8_t opencl_counter_type_kind(const il_type* type);   // 0 no counter, 1 counter32_t, 2 counter64_t
il_type* opencl_vector_type(il_type* element, uint32_t count);   // a count of 1: the element

// --- Names and codes ---

const char* opencl_scalar_type_name(const il_type* type);// "uchar"; null: neither integer nor floating
std::string opencl_value_type_name(const il_type* type); // "uchar4"; "": neither of them, nor a vector
std::string format_opencl_type_code(const il_type* type);// "u8", "4f32"
// Of a pointer, first the letter of each address space: "gu8" for a global uchar*, "lgi32".
std::string format_opencl_pointer_type_code(const il_type* type);
char address_space_letter(uint8_t space);                // p g c l r; 0: none

} // namespace fe
