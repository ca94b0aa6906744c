// The types that OpenCL adds to C, as the OpenCL module declared them. All null until then, and where
// the OpenCL level doesn't have them.
#pragma once
#include "frontend/il/type.h"

namespace fe {

struct opencl_type_state {             // of a translation unit
  il_type* size_type = nullptr;        // size_t and its three companions
  il_type* ptrdiff_type = nullptr;
  il_type* intptr_type = nullptr;
  il_type* uintptr_type = nullptr;
  il_type* sampler_type = nullptr;
  il_type* event_type = nullptr;
  il_type* half_type = nullptr;
  il_type *counter32_type = nullptr, *counter64_type = nullptr;
  il_type* image_types[8] = {};        // the plain typedefs, in the order of opencl/image_types.def
};
extern opencl_type_state& opencl_types;

// In SPIR mode these two may be opaque types, which no test of the type kind recognises.
bool is_size_t_or_ptrdiff_t_type(const il_type* type);
bool is_opencl_opaque_type(const il_type* type);
uint8_t opencl_image_access_kind(const il_type* type);   // 0 no image type, 1 read-only, 2 write-only, 3 plain
uint8_t opencl_counter_type_kind(const il_type* type);   // 0 no counter, 1 counter32_t, 2 counter64_t
il_type* opencl_vector_type(il_type* element, uint32_t count);

} // namespace fe
