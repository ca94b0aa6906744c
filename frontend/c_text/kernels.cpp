// OpenCL in C++. The header that the text includes has classes for vectors, and the built-in functions in a table.
#include "frontend/c_text/state.h"
#include "frontend/opencl/builtin.h"

namespace fe {

void c_gen_state::begin_extern_c() { put_directive("#ifdef __cplusplus\nextern \"C\" \n{\n#endif"); }
void c_gen_state::end_extern_c() { put_directive("#ifdef __cplusplus\n}\n#endif"); }

bool c_gen_state::is_builtin_of_opencl(const il_routine* routine) {
  return routine->special_kind == sfk_none && routine->builtin_function_kind >= bfk_first &&
         routine->builtin_function_kind <= bfk_last;
}

std::string c_gen_state::builtin_name(const il_routine* routine) { return routine->name; }
std::string c_gen_state::vector_text(const il_constant*, const il_type*) { return ""; }
std::string c_gen_state::swizzle_text(const il_expr_node*) { return ""; }
void c_gen_state::add_kernel_metadata(const std::string&, const il_scope*) {}

} // namespace fe
