// What OpenCL C demands of kernels and of the variables in them.
//
// A __local variable of a kernel is one object for each work-group, so it isn't on any work-item's stack. It moves to
// the file scope, and the kernel keeps a reference to it:
//
//     kernel void k() { local float buf[64]; }
//
//     static __local float k_cllocal_buf[64];        in the file scope
//     __local float (&buf)[64] = k_cllocal_buf;      in the kernel
//
// On x86 targets the runtime tells where the work-group's memory lies, and buf is bound when the kernel begins.
#pragma once
#include <string>
#include <unordered_set>
#include "frontend/il/entity.h"
#include "frontend/symbols/symbol.h"

namespace fe {

// --- Signatures ---

void check_kernel_signature(const il_type* routine_type, const source_position& name_position);
void check_no_image_returned(const il_type* routine_type, const source_position& name_position);
uint32_t constant_array_param_size(const il_type* type); // bytes of an array in constant memory; else 0
// `variable`: a parameter of the open kernel that points to this address space?
bool is_kernel_pointer_param_in_address_space(const il_variable* variable, uint8_t address_space);

// --- Variables ---

// Nobody may have an image, and what the file declares lies in constant memory. May qualify the type; makes an error
// locator of the name of what can't be declared.
void check_program_scope_variable(locator& name, il_type*& type, storage_class storage);

// Variables with automatic storage that name an address space. For one that moves out of its kernel, `type` becomes
// that of the reference, and the result is the type of the object.
il_type* move_kernel_variable(locator& name, il_type*& type, storage_class& storage);
void bind_kernel_variable(il_variable* variable, il_type* object_type); // makes the object, once the variable exists

struct kernel_variable_state { std::unordered_set<std::string> names; };  // of the objects of a translation unit
extern thread_local kernel_variable_state& kernel_variables;

} // namespace fe
