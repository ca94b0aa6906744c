// Functions that GNU C compilers have without a header: a few small ones, and with the options from --mmmx to --mavx
// the vector functions of the host's processor. x86_builtins.def gives their types as text, "double2(const float2*)":
// there are hundreds, and most programs ask for none.
#include <cstring>

#include "frontend/base/settings.h"
#include "frontend/il/make_type.h"
#include "frontend/il/region.h"
#include "frontend/lexer/macro.h"
#include "frontend/opencl/builtin.h"
#include "frontend/opencl/opencl_type.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// The type that the text begins with; moves behind it and what separates it from the next one. "long" has 64 bits on
// every target, "clong" as many as C's long.
il_type* read_type(const char*& text) {
  const struct { const char* name; integer_kind kind; } kIntegers[] = {
      {"char", ik_char},         {"uchar", ik_unsigned_char}, {"short", ik_short}, {"ushort", ik_unsigned_short},
      {"int", ik_int},           {"uint", ik_unsigned_int},   {"clong", ik_long},  {"culong", ik_unsigned_long},
      {"long", target.int_kind_of_bits[3][0]}, {"ulong", target.int_kind_of_bits[3][1]},
      {"longlong", ik_long_long}, {"ulonglong", ik_unsigned_long_long}, {"size", target.size_t_int_kind}};
  static const struct { const char* name; float_kind kind; } kFloats[] = {
      {"float", fk_float}, {"double", fk_double}, {"ldouble", fk_long_double}};
  const bool is_const = !strncmp(text, "const ", 6);
  if (is_const) text += 6;
  const std::string name(text, strspn(text, "abcdefghijklmnopqrstuvwxyz"));
  text += name.size();
  char* end;
  const auto count = uint32_t(strtoul(text, &end, 10));
  text = end;
  il_type* type = void_type();
  for (const auto& row : kFloats)
    if (name == row.name) type = float_type(row.kind);
  for (const auto& row : kIntegers)
    if (name == row.name) type = integer_type(row.kind);
  if (count) type = vector_type_of(type, count);
  if (*text == '*') {
    type = make_pointer_type(is_const ? make_qualified_type(type, tq_const) : type);
    ++text;
  }
  text += strspn(text, "(, ");
  return type;
}

il_type* routine_type_from(const char* text) {
  il_type* type = make_routine_type(read_type(text));
  while (*text != ')' && *text != '.') append_param_type(type, read_type(text));
  type->routine_supplement->has_ellipsis = *text == '.';
  return type;
}

void declare(const char* name, const char* type, uint16_t kind) {
  enter_opencl_builtin_nonoverloaded(name, routine_type_from(type), kind);
}

struct row_or_group {
  const char *name, *type, *old_type;  // a group: its macros as name
  uint16_t first_kind;                 // of a group, 0 for a row
  uint8_t level;
  enum : uint8_t { from, only, from_or_clang } test;
};

constexpr row_or_group kRows[] = {
#define FE_X86_GROUP(kind, level, test, macros) {macros, "", "", kind, level, row_or_group::test},
#define FE_X86(name, type) {name, type, type, 0, 0, {}},
#define FE_X86_OF_TWO(name, type, old_type) {name, type, old_type, 0, 0, {}},
#define FE_X86_GAP() {"", "", "", 0, 0, {}},
#include "frontend/opencl/x86_builtins.def"
#undef FE_X86_GROUP
#undef FE_X86
#undef FE_X86_OF_TWO
#undef FE_X86_GAP
};

bool is_wanted(const row_or_group& group) {
  const int32_t level = opt.x86_simd_level;
  if (group.test == row_or_group::only) return level == group.level;
  return level >= group.level || (group.test == row_or_group::from_or_clang && opt.clang);
}

void define_macros(const char* names) {
  for (const char* end; *names; names = end + strspn(end, " ")) {
    end = names + strcspn(names, " ");
    define_predefined_macro("", std::string(names, end).c_str(), true);
  }
}

void declare_x86_vector_builtins() {
  bool wanted = false;
  uint16_t kind = 0;
  for (const row_or_group& row : kRows) {
    if (row.first_kind) {
      kind = row.first_kind;
      wanted = is_wanted(row);
      if (wanted) define_macros(row.name);
      continue;
    }
    const char* type = opt.gnu_version >= 40400 ? row.type : row.old_type;
    if (wanted && *type) declare((std::string("__builtin_ia32_") + row.name).c_str(), type, kind);
    ++kind;
  }
}

} // namespace

void declare_gnu_builtins() {
  int32_t saved;
  switch_to_file_scope_il_region(saved);
  declare("__builtin_expect", "clong(clong, clong)", 162);       // an int would lose the upper half of what is asked
  if (opt.x86_simd_level == 7 || opt.x86_simd_level == 9) declare("__builtin_popcount", "int(uint)", 332);
  declare("__builtin_popcountl", "int(culong)", 333);
  declare("__builtin_popcountll", "int(ulonglong)", 334);
  enter_opencl_builtin_ellipsis("__builtin_prefetch", routine_type_from("void(const void*)"), bfk_prefetch);
  declare_x86_vector_builtins();
  declare("__builtin_llvm_memory_barrier", "void(int, int, int, int, int)", 1291);
  switch_to_il_region(saved);
}

// Those that are declared when a program names them, behind "__builtin_".
static constexpr struct { const char *name, *type; uint16_t kind; } kGnuRows[] = {
    {"abs", "int(int)", bfk_gnu}, {"clz", "int(uint)", 93}, {"clzl", "int(culong)", 94}, {"clzll", "int(ulonglong)", 95},
    {"ctz", "int(uint)", 133}, {"ctzl", "int(culong)", 134}, {"ctzll", "int(ulonglong)", 135}, {"ffs", "int(int)", 175},
    {"ffsl", "int(clong)", 176}, {"ffsll", "int(longlong)", 177}, {"parity", "int(uint)", 329},
    {"parityl", "int(culong)", 330}, {"parityll", "int(ulonglong)", 331}, {"popcount", "int(uint)", 332},
    {"popcountl", "int(culong)", 333}, {"popcountll", "int(ulonglong)", 334}, {"pow", "double(double, double)", 335},
    {"powf", "float(float, float)", 339}, {"powl", "ldouble(ldouble, ldouble)", 343}, {"huge_val", "double()", bfk_gnu},
    {"huge_valf", "float()", bfk_gnu}, {"huge_vall", "ldouble()", bfk_gnu}, {"inf", "double()", bfk_gnu},
    {"inff", "float()", bfk_gnu}, {"infl", "ldouble()", bfk_gnu}, {"nan", "double(...)", bfk_gnu_text},
    {"nanf", "float(...)", bfk_gnu_text}, {"nanl", "ldouble(...)", bfk_gnu_text},
    {"strlen", "size(...)", bfk_gnu_text}, {"isnan", "int(...)", bfk_isnan}, {"isinf", "int(...)", bfk_isinf},
    {"isfinite", "int(...)", bfk_isfinite}, {"isnormal", "int(...)", bfk_isnormal},
    {"fpclassify", "int(...)", bfk_fpclassify},
};

symbol* gnu_builtin_named(const symbol_header* name) {
  constexpr size_t kPrefix = sizeof "__builtin_" - 1;
  if (!is_gnu_mode() || strncmp(name->name, "__builtin_", kPrefix)) return nullptr;
  for (const auto& row : kGnuRows) {
    if (strcmp(name->name + kPrefix, row.name)) continue;
    int32_t saved;
    switch_to_file_scope_il_region(saved);
    symbol* s = enter_opencl_builtin_nonoverloaded(name->name, routine_type_from(row.type), row.kind);
    switch_to_il_region(saved);
    return s;
  }
  return nullptr;
}

// Two vectors and as many numbers of elements as the result has.
void declare_opencl_shufflevector() {
  if (!opt.x86_simd_level && !opt.clang) return;
  int32_t saved;
  switch_to_file_scope_il_region(saved);
  for (il_type* scalar : {integer_type(ik_char), integer_type(ik_unsigned_char), integer_type(ik_short),
                          integer_type(ik_unsigned_short), integer_type(ik_int), integer_type(ik_unsigned_int),
                          integer_type(ik_long), integer_type(ik_unsigned_long), float_type(fk_float),
                          float_type(fk_double)})
    for (uint32_t width : {2, 4, 8, 16}) {
      il_type* vector = vector_type_of(scalar, width);
      il_type* type = make_routine_type(vector, {vector, vector});
      for (uint32_t i = 0; i < width; ++i) append_param_type(type, integer_type(ik_int));
      const std::string name = "__builtin_shufflevector_v" + format_opencl_type_code(vector);
      opencl_make_predefine_builtin("__builtin_shufflevector", name.c_str(), type, bfk_shufflevector);
    }
  switch_to_il_region(saved);
}

} // namespace fe
