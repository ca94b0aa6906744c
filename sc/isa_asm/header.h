/*
 * Declares what writes a shader's settings as text into a listing.
 */
#pragma once

#include "sc/isa_asm/out.h"
#include "sc/isa_asm/tk4.h"

namespace sc {

void tk4_print_header(const tk4_context& context, uint32_t shaderType, uint32_t flags, tk4_out& out);

}  // namespace sc
