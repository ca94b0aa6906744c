#include "frontend/lowering/mangling.h"

#include <vector>

#include "frontend/base/settings.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/entity.h"
#include "frontend/il/il_state.h"
#include "frontend/lowering/cplusplus.h"
#include "frontend/opencl/opencl_type.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// What OpenCL's own types are called.
const char* opencl_type_code(const il_type* type) {
  static constexpr const char* kImages[] = {"u3i1d", "u3i1a", "u3i1b", "u3i2d", "u3i2a", "u3i3d", "u4i2dd", "u4i2ad"};
  const opencl_type_state& t = opencl_types;
  if (!opt.opencl_level || type->kind != tk_typeref) return nullptr;
  if (type == t.size_type || type == t.uintptr_type) return "u2sz";
  if (type == t.ptrdiff_type || type == t.intptr_type) return "u2pd";
  if (type == t.sampler_type) return "u2sa";
  if (type == t.event_type) return "u2ev";
  if (type == t.mem_fence_flags_type) return "j";
  for (int i = 0; i < 8; ++i)
    if (type == t.image_types[i]) return kImages[i];
  return nullptr;
}

class mangler {
 public:
  std::string routine(const il_routine* r) {
    const std::string name = r->has_external_name && r->alt_name ? r->alt_name : r->name;
    text_ = "_Z" + std::to_string(name.size()) + name;
    parameters(skip_typerefs(r->type));
    return std::move(text_);
  }

 private:
  void type(const il_type* given);
  void plain_type(const il_type* type);
  void parameters(const il_type* routine_type);
  void qualifiers(type_qualifier_set set);
  void tag(const il_type* type);
  bool repeats(const il_type* type);
  void remember(const il_type* type) { known_.push_back(type); }

  std::string text_;
  std::vector<const il_type*> known_;  // what S_, S0_ and so on stand for
};

bool mangler::repeats(const il_type* type) {
  for (size_t i = 0; i < known_.size(); ++i) {
    if (!f_identical_types(const_cast<il_type*>(type), const_cast<il_type*>(known_[i])) ||
        opencl_image_access_kind(type) != opencl_image_access_kind(known_[i]))
      continue;
    text_ += 'S';
    if (i) {
      std::string digits;
      for (size_t n = i - 1; n || digits.empty(); n /= 36)
        digits.insert(digits.begin(), "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"[n % 36]);
      text_ += digits;
    }
    text_ += '_';
    return true;
  }
  return false;
}

void mangler::qualifiers(type_qualifier_set set) {
  if (set & tq_restrict) text_ += 'r';
  if (set & tq_volatile) text_ += 'V';
  if (set & tq_const) text_ += 'K';
  text_ += "U2A" + std::to_string(address_space_of(set));
}

void mangler::type(const il_type* given) {
  if (diag.error_count) {              // types may be half made
    text_ += "1?";
    return;
  }
  if (repeats(given)) return;
  const il_type* t = given;
  while (t->kind == tk_typeref && !opencl_type_code(t)) t = t->referenced_type;
  constexpr type_qualifier_set kWritten = tq_const | tq_volatile | tq_restrict | tq_address_space;
  const type_qualifier_set set = t == given ? 0 : own_qualifiers(given) & kWritten;
  if (set) qualifiers(set);
  const uint8_t access = opencl_image_access_kind(given) % 3;  // of a built-in function's images nothing is said
  if (access) text_ += access == 1 ? "U1R" : "U1W";
  const bool is_known = set && repeats(t);
  if (!is_known) plain_type(t);
  if (set || access) remember(given);
}

void mangler::tag(const il_type* type) {
  const std::string name = type->name ? type->name : tag_name(type);
  text_ += std::to_string(name.size()) + name;
}

void mangler::plain_type(const il_type* t) {
  static constexpr const char kIntegers[] = "cahstijlmxy";
  static constexpr const char* kFloats[] = {"Dh", "f", "d", "e"};
  if (const char* code = opencl_type_code(t)) {
    text_ += code;
    return;
  }
  switch (t->kind) {
    case tk_void: text_ += 'v'; return;
    case tk_integer:
      if (t->is_enum) break;
      if (t->is_bool) text_ += 'b';
      else text_ += kIntegers[t->integer_kind];
      return;
    case tk_complex: text_ += 'C'; [[fallthrough]];
    case tk_float: text_ += kFloats[t->float_kind]; return;
    case tk_imaginary: text_ += std::string("G") + kFloats[t->float_kind]; break;
    case tk_vector:
      text_ += (t->element_count < 10 ? "u2v" : "u3v") + std::to_string(t->element_count);
      return type(t->element_type);
    case tk_pointer:
      text_ += 'P';
      type(t->pointed_type);
      break;
    case tk_array:
      text_ += 'A' + std::to_string(t->array_bound) + '_';
      type(t->element_type);
      break;
    case tk_routine:
      text_ += 'F';
      type(t->return_type);
      parameters(t);
      text_ += 'E';
      break;
    case tk_struct: case tk_union: case tk_class: break;
    default: text_ += "1?"; return;
  }
  if (is_class_kind(t->kind) || t->kind == tk_integer) tag(t);
  remember(t);
}

void mangler::parameters(const il_type* routine_type) {
  const il_routine_type_supplement& supplement = *routine_type->routine_supplement;
  for (const il_param_type* p = supplement.param_types; p; p = p->next) type(p->type);
  if (supplement.has_ellipsis) text_ += 'z';
  else if (!supplement.param_types) text_ += 'v';
}

} // namespace

std::string mangled_routine_name(const il_routine* routine) {
  // A name that the source gives in asm("...") stays, and so does that of a function of C++, which tells its type.
  const bool is_given = routine->has_external_name && !routine->builtin_function_kind;
  const bool is_static = routine->storage_class == sc_static;
  if (is_given || routine == il.header.main_routine || !(opt.spir_mode || is_static)) return routine->name;
  return mangler().routine(routine);
}

} // namespace fe
