// OpenCL in C++. The header that the text includes has classes for vectors, and the built-in functions in a table:
//
//     v.hi = max(v.lo, w.yx)      (v.hi4()) = ((*__CLK_BUILTINS()->max_2i32)((v.vlo4()), (w.vswizzle2("yx"))))
//
// Behind the program stand tables of what its kernels take, for who calls them:
//
//     kernel void k(global float4 *x, int n)      __CL_EXPORT clk::parameter_descriptor __OpenCL_k_metadata[] = {
//                                                 {clk::T_POINTER, clk::A_GLOBAL, "x"}, ...
#include "frontend/c_text/state.h"
#include "frontend/nesting.h"
#include "frontend/opencl/builtin.h"
#include "frontend/opencl/vector_selector.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_test.h"

namespace fe {

static const char* const kBeginExternC = "#ifdef __cplusplus\nextern \"C\" \n{\n#endif\n";
static const char* const kEndExternC = "\n#ifdef __cplusplus\n}\n#endif\n";

void c_gen_state::put_guard(bool begins) {
  if (column && begins) text += '\n';
  text += begins ? kBeginExternC : kEndExternC;
  column = 0;
  line_directive_active = false;         // the lines aren't the source's
}

// --- Built-in functions ---

bool c_gen_state::is_builtin_of_opencl(const il_routine* routine) {
  return routine->special_kind == sfk_none && routine->builtin_function_kind >= bfk_first &&
         routine->builtin_function_kind <= bfk_last;
}

std::string c_gen_state::builtin_name(const il_routine* routine) {
  const std::string name = routine->name;
  const std::string bare = name.compare(0, 2, "__") ? name : name.substr(2);
  switch (routine->builtin_function_kind) {
    case bfk_as: case bfk_convert: return name;
    case 481: case 482: case 483: return "cl_" + bare.substr(0, bare.rfind('_'));       // atomic operations
    case 493: case 494: case 496: return "cl_" + bare;                                  // prefetch, vload, vstore
    case bfk_other: return "cl_" + name;
    case bfk_printf: case 499: case bfk_misc: return "(*__CLK_BUILTINS()->" + name + ")";
    default: return "(*__CLK_BUILTINS()->" + bare + ")";
  }
}

// --- Vectors ---

std::string c_gen_state::swizzle_text(const il_expr_node* projection) {
  const std::string selector = projection->vector_selector;
  const uint32_t size = uint32_t(vector_type_element_count(projection->operands->type));
  vector_selector selection;
  decode_vector_selector(size, selector, selection);
  std::string text = selection.count > 1 && !projection->is_lvalue ? "v" : "";
  static constexpr const char* kHalves[][2] = {{"hi", "hi"}, {"lo", "lo"}, {"odd", "odd"}, {"o", "odd"},
                                               {"even", "even"}, {"e", "even"}};
  for (const auto& [written, half] : kHalves)
    if (selector == written) return text + half + std::to_string(size) + "()";
  const bool is_numeric = selector[0] == 's' || selector[0] == 'S';
  return text + "swizzle" + std::to_string(selection.count) + (is_numeric ? "Numeric" : "") + "(\"" +
         selector.substr(is_numeric) + "\")";
}

// GNU C reaches single elements alone.
std::string c_gen_state::element_text(const il_expr_node* projection) {
  vector_selector selection;
  decode_vector_selector(uint32_t(vector_type_element_count(projection->operands->type)), projection->vector_selector,
                         selection);
  if (selection.count != 1) internal_error("several elements of a vector as C text");
  return "[" + std::to_string(selection.indices[0]) + "]";
}

// --- What kernels take ---

static std::string descriptor_name(const il_type* type) {
  switch (type->kind) {
    case tk_integer:
      if (type->is_enum) return "";
      return type->integer_kind <= ik_unsigned_char    ? "clk::T_CHAR"
             : type->integer_kind <= ik_unsigned_short ? "clk::T_SHORT"
             : type->integer_kind <= ik_unsigned_int   ? "clk::T_INT"
                                                       : "clk::T_LONG";
    case tk_float:
      return type->float_kind == fk_float ? "clk::T_FLOAT" : type->float_kind == fk_double ? "clk::T_DOUBLE" : "";
    case tk_pointer: return "clk::T_POINTER";
    default: return "";
  }
}

static void add_descriptors(const il_type* type, const std::string& rest, std::string& rows) {
  nesting_level guard;
  type = skip_typerefs(type);
  if (type->kind == tk_class || type->kind == tk_struct) {
    for (const il_field* field = type->first_field; field; field = field->next)
      add_descriptors(field->type, rest, rows);
    return;
  }
  const bool is_vector = type->kind == tk_vector;
  const std::string name = descriptor_name(is_vector ? skip_typerefs(type->element_type) : type);
  if (!name.empty()) rows += "{" + name + (is_vector ? std::to_string(type->element_count) : "") + rest;
}

void c_gen_state::add_kernel_metadata(const std::string& kernel, const il_scope* body) {
  std::string rows;
  for (const il_variable* p = body->parameters; p; p = p->next) {
    if (p != body->parameters) rows += ",";
    static constexpr const char* kSpaces[] = {"clk::A_GLOBAL", "clk::A_GLOBAL", "clk::A_CONSTANT", "clk::A_LOCAL",
                                              "clk::A_REGION"};
    const il_type* type = skip_typerefs(p->type);
    const address_space_code space = type->kind == tk_pointer ? pointee_address_space(type) : as_none;
    const std::string name = p->is_this ? "this" : p->name ? p->name : "";
    rows += "\n";
    add_descriptors(type, std::string(", ") + kSpaces[space < std::size(kSpaces) ? space : 0] + ", \"" + name + "\"},",
                    rows);
    rows += " {clk::T_VOID, clk::A_PRIVATE, NULL}";
  }
  if (body->parameters) rows += ",";
  metadata += std::string(kBeginExternC) + "__CL_EXPORT clk::parameter_descriptor __OpenCL_" + kernel +
              "_metadata[] = {" + rows + "\n{clk::T_VOID, clk::A_PRIVATE, NULL}\n};" + kEndExternC;
}

} // namespace fe
