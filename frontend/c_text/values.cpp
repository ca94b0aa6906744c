// Constants and initial values.
//
// Static objects get initialisers. Local ones are initialised where the source does it, by assignments: between the
// declaration at the start of a block and that place there can be a label, and values that must be computed.
//
//     int a[3] = {1, n};        int a[3]; ... memset((char *)&a, 0, sizeof(a)); a[0] = 1; a[1] = n;
#include <algorithm>
#include <cmath>

#include "frontend/base/printable.h"
#include "frontend/c_text/state.h"
#include "frontend/il/constant.h"
#include "frontend/il/entity_query.h"
#include "frontend/il/make_type.h"
#include "frontend/il/text.h"
#include "frontend/nesting.h"
#include "frontend/types/float_value.h"
#include "frontend/types/int_value.h"
#include "frontend/types/target.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

// An aggregate's elements with their places.
struct element_cursor {
  const il_constant *link, *element = nullptr;
  const il_field* field = nullptr;       // of a class
  uint64_t index = 0, repeat = 1;        // of an array or vector
  bool is_designated = false;            // not just behind the last one

  element_cursor(const il_constant* aggregate, const il_type* type) : link(aggregate->first_element) {
    if (is_class_type(type)) field = skip_unnamed_fields(skip_typerefs(type)->first_field);
    settle();
  }
  explicit operator bool() const { return link; }
  void next() {
    link = link->next;
    if (field) field = skip_unnamed_fields(field->next);
    index += repeat;
    settle();
  }

 private:
  void settle() {
    is_designated = false;
    for (; link && link->kind == ck_designator; link = link->next) {
      is_designated = true;
      field = link->designated_field;
      index = link->designated_index;
    }
    const bool is_repeated = link && link->kind == ck_init_repeat;
    repeat = is_repeated ? link->repeat_count : 1;
    element = is_repeated ? link->repeated_constant : link;
  }
};

const il_constant* without_wrapping(const il_constant* constant, const il_type* type) {
  while (constant->kind == ck_dynamic_init && constant->dynamic_init->kind == dik_constant)
    constant = constant->dynamic_init->constant;
  if (constant->kind == ck_aggregate && constant->first_element && !is_array_or_class_type(type) &&
      !is_vector_type(type))
    return without_wrapping(constant->first_element, type);              // {1} for a number
  return constant;
}

}  // namespace

// --- Numbers and strings ---

std::string c_gen_state::integer_text(const il_constant* constant, const il_type* type) {
  const int64_t value = constant->integer_value;
  if (type->kind != tk_integer)              // an address: "->" may follow
    return "(" + cast_text(type) + std::to_string(value) + (value == int32_t(value) ? ")" : "LL)");
  if (type->is_enum && prints_as_enum(type))
    return constant->name && is_enumeration_constant(constant) ? entity_name(constant)
                                                               : cast_text(type) + std::to_string(value);
  static constexpr const char* kSuffixes[] = {"", "", "", "", "", "", "U", "L", "UL", "LL", "ULL"};
  const bool is_signed = int_kind_is_signed(type->integer_kind), is_wide = type->integer_kind >= ik_long;
  const bool is_least = is_signed && value == (is_wide ? INT64_MIN : INT32_MIN);
  const char* suffix = kSuffixes[type->integer_kind];
  if (!is_c && is_wide) suffix = is_signed ? "LL" : "ULL";
  std::string number = is_signed ? std::to_string(value + is_least) : std::to_string(uint64_t(value));
  number += suffix;
  if (is_least) number += "-1";
  if (value < 0 && is_signed) number = "(" + number + ")";
  return type->integer_kind < ik_int || (!is_c && is_wide) ? cast_text(type) + number : number;
}

std::string c_gen_state::float_text(double value, float_kind kind) {
  const char* suffix = kind == fk_float || kind == fk_half ? "F" : "";
  const std::string letter = *suffix ? "f" : "";
  std::string number = std::isnan(value) ? "__builtin_nan" + letter + "(\"\")"
                       : std::isinf(value)
                           ? "__builtin_inf" + letter + "()"
                           : std::string(fp_value_to_text(kind == fk_half ? fk_float : kind, fabs(value))) + suffix;
  if (std::signbit(value)) number = "(-" + number + ")";
  return kind == fk_half ? (is_c ? "(_Float16)" : "(cl_half)") + number : number;
}

std::string c_gen_state::string_text(const il_constant* constant) {
  text_output_control out;
  out.c_source_form = true;
  uint64_t length = constant->string_length;
  if (length && !constant->string_text[length - 1]) --length;
  out.text = '"';
  for (uint64_t i = 0; i < length; ++i) {
    if (i && i % 128 == 0) out.text += "\" \"";
    char_to_text(constant->string_text[i], out);
  }
  return out.text + '"';
}

// The host's wide characters may have another size: the array that the string stands for.
std::string c_gen_state::wide_string_array(const il_constant* constant) {
  const std::string name = generated_name(constant);
  if (!declared_strings.insert(constant).second) return name;
  const uint64_t size = character_type(constant->char_kind)->size;
  std::string list;
  for (uint64_t i = 0; i < constant->string_length; i += size)
    list += (i ? "," : "") + std::to_string(bytes_to_target_int(constant->string_text + i, int(size)));
  needed_declarations +=
      "static " + declaration(character_type(constant->char_kind), name + "[]") + " = {" + list + "};";
  return name;
}

// --- Addresses ---

std::string c_gen_state::address_text(const il_constant* address) {
  const il_type* type = skip_typerefs(address->type);
  const il_type* pointed = type->kind == tk_pointer ? type->pointed_type : nullptr;
  const il_type* object = nullptr;
  std::string base;
  bool is_element = false;                 // `base` is an array, which gives the address of its first element
  switch (address->address_base_kind) {
    case abk_routine:
      base = entity_name(address->address_routine);
      object = address->address_routine->type;
      break;
    case abk_variable: {
      const std::string name = entity_name(address->address_variable);
      object = skip_typerefs(address->address_variable->type);
      is_element = pointed && object->kind == tk_array &&
                   f_identical_types(skip_typerefs(object->element_type), skip_typerefs(pointed));
      if (is_element) object = object->element_type;
      base = is_element ? name : "&" + name;
      break;
    }
    case abk_constant: {
      const il_constant* value = address->address_constant;
      if (value->kind != ck_string) internal_error("the address of this constant as C text");
      base = value->char_kind == chk_plain ? string_text(value) : wide_string_array(value);
      object = character_type(value->char_kind);
      break;
    }
    case abk_label: base = "&&" + label_name(address->address_label); break;
    default: internal_error("the address of a type as C text");
  }
  if (address->address_offset) {
    const int64_t size = is_element ? int64_t(skip_typerefs(object)->size) : 0;
    const bool is_whole = size && address->address_offset % size == 0;
    const int64_t offset = is_whole ? address->address_offset / size : address->address_offset;
    base = (is_whole ? "" : "(char *)") + base + (offset < 0 ? " - " : " + ") + std::to_string(std::abs(offset));
    if (!is_whole) object = nullptr;
  }
  if (pointed && object && f_identical_types(skip_typerefs(object), skip_typerefs(pointed))) return "(" + base + ")";
  const bool is_narrow = type->kind == tk_integer && type->size < target.pointer.size;
  return "(" + cast_text(address->type) + (is_narrow ? "(unsigned long)" : "") + "(" + base + "))";
}

std::string c_gen_state::constant_text(const il_constant* constant) {
  nesting_level guard;
  const il_type* type = skip_typerefs(constant->type);
  constant = without_wrapping(constant, type);
  switch (constant->kind) {
    case ck_integer: return integer_text(constant, type);
    case ck_float:
      return type->kind == tk_float ? float_text(constant->float_value, type->float_kind)
                                    : cast_text(type) + float_text(constant->float_value, fk_double);
    case ck_imaginary: return float_text(constant->float_value, type->float_kind);
    case ck_complex:
      return "__builtin_complex(" + float_text(constant->complex_value->real, type->float_kind) + ", " +
             float_text(constant->complex_value->imag, type->float_kind) + ")";
    case ck_string: return constant->char_kind == chk_plain ? string_text(constant) : wide_string_array(constant);
    case ck_address: return address_text(constant);
    case ck_label_difference:
      return "(" + cast_text(constant->type) + "((char *)" + address_text(constant->label_minuend) + " - (char *)" +
             address_text(constant->label_subtrahend) + "))";
    default: internal_error("this constant as C text");
  }
}

// --- Static objects ---

void c_gen_state::put_initializer(const il_type* declared_type, const il_constant* constant) {
  nesting_level guard;
  const il_type* type = skip_typerefs(declared_type);
  constant = without_wrapping(constant, type);
  if (type->kind == tk_vector) return put_vector(type, constant, true);
  if (constant->kind == ck_dynamic_init) return put_dynamic_value(constant->dynamic_init);
  if (!is_array_or_class_type(type)) {
    // A number can have the type that it was written with.
    il_constant converted = *constant;
    if (constant->kind == ck_integer && type->kind == tk_integer) converted.type = const_cast<il_type*>(type);
    // C++ makes no other pointer of a void *.
    if (!is_c && type->kind == tk_pointer &&
        !f_identical_types(skip_typerefs(constant->type), const_cast<il_type*>(type)))
      put_str(cast_text(type));
    return put_str(constant_text(&converted));
  }
  if (constant->kind == ck_string) {
    const bool has_end = constant->string_length && !constant->string_text[constant->string_length - 1];
    const bool fits = is_c || (has_end && constant->string_length <= type->size);
    if (constant->char_kind == chk_plain && fits) return put_str(string_text(constant));
    const uint64_t size = character_type(constant->char_kind)->size;
    put_char('{');
    for (uint64_t i = 0; i < constant->string_length && (i < type->size || !type->size); i += size)
      put_str(std::to_string(bytes_to_target_int(constant->string_text + i, int(size))) + ",");
    return put_char('}');
  }
  if (constant->kind != ck_aggregate) return put_str(constant_text(constant));
  if (!is_c) return put_elements_in_order(type, constant);
  put_char('{');
  if (!constant->first_element) put_char('0');
  bool is_first = true;
  for (element_cursor c(constant, type); c; c.next(), is_first = false) {
    if (!is_first) put_char(',');
    const bool is_class = is_class_kind(type->kind);
    const il_type* part = is_class ? c.field->type : type->element_type;
    if (is_class && c.is_designated) put_str("." + member_name(c.field) + " = ");
    if (!is_class && c.repeat > 1) {
      put_str("[" + std::to_string(c.index) + " ... " + std::to_string(c.index + c.repeat - 1) + "] = ");
      put_note(std::to_string(c.repeat) + " repetitions:");
    } else if (!is_class && c.is_designated) {
      put_str("[" + std::to_string(c.index) + "] = ");
    } else if (!is_class && annotates) {
      put_note("[" + std::to_string(c.index) + "]:");
    }
    put_initializer(part, c.element);
  }
  put_char('}');
}

// C++ knows no designators but those of members.
void c_gen_state::put_elements_in_order(const il_type* type, const il_constant* constant) {
  put_char('{');
  if (type->kind == tk_array) {
    std::vector<const il_constant*> elements;
    for (element_cursor c(constant, type); c; c.next()) {
      elements.resize(std::max<size_t>(elements.size(), c.index + c.repeat));
      std::fill_n(elements.begin() + c.index, c.repeat, c.element);
    }
    for (const il_constant* element : elements) {
      element ? put_initializer(type->element_type, element) : put_str("{}");
      put_char(',');
    }
  } else if (type->kind == tk_union) {
    if (const element_cursor c(constant, type); c) {
      put_str("." + member_name(c.field) + " = ");
      put_initializer(c.field->type, c.element);
    }
  } else {
    std::unordered_map<const il_field*, const il_constant*> values;
    for (element_cursor c(constant, type); c; c.next()) values[c.field] = c.element;
    for (il_field* field = skip_unnamed_fields(type->first_field); field; field = skip_unnamed_fields(field->next)) {
      auto value = values.find(field);
      value != values.end() ? put_initializer(field->type, value->second) : put_str("{}");
      put_char(',');
    }
  }
  put_char('}');
}

// Braces keep the order in which elements are computed.
void c_gen_state::put_vector(const il_type* type, const il_constant* constant, bool is_initializer) {
  const il_type* element = skip_typerefs(type->element_type);
  if (constant->kind == ck_dynamic_init) return put_dynamic_value(constant->dynamic_init);
  const std::string name = !is_c ? base_type_name(type) : is_initializer ? "" : cast_text(type);
  if (constant->kind != ck_aggregate) {                                  // one number for all
    il_constant number = *constant;
    number.type = const_cast<il_type*>(element);
    const std::string text = constant_text(&number);
    if (!is_c) return put_str(name + "(" + text + ")");
    put_str(name + "{" + text);
    for (uint32_t i = 1; i < type->element_count; ++i) put_str(", " + text);
    return put_char('}');
  }
  put_str(name + "{");
  for (element_cursor c(constant, type); c; c.next())
    for (uint64_t i = 0; i < c.repeat; ++i) {
      if (c.index + i) put_char(',');
      put_initializer(element, c.element);
    }
  put_char('}');
}

void c_gen_state::put_dynamic_value(const il_dynamic_init* init) {
  if (init->kind == dik_expression) return put_expression(init->expr, true);
  internal_error("this initialization as C text");
}

// --- Others ---

void c_gen_state::put_zero_fill(const std::string& object, const char* end) {
  put_str("memset((char *)&" + object + ", 0, sizeof(" + object + "))");
  put_str(end);
}

void c_gen_state::put_assignments(const std::string& object, const il_type* type, const il_dynamic_init* init,
                                  const char* end) {
  switch (init->kind) {
    case dik_none: return;
    case dik_zero: return put_zero_fill(object, end);
    case dik_constant: case dik_nonconstant_aggregate: return put_assignments(object, type, init->constant, end);
    case dik_expression: {
      const bool is_list = is_va_list(type), is_array = !is_list && is_array_type(type);  // [a] { a[1]; }
      put_str(is_list    ? "va_copy(" + object + ", "
              : is_array ? "memcpy((char *)&" + object + ", (char *)"
                         : object + " = ");
      put_expression(init->expr, true);
      if (is_array) put_str(", sizeof(" + object + ")");
      if (is_list || is_array) put_char(')');
      return put_str(end);
    }
    default: internal_error("this initialization as C text");
  }
}

void c_gen_state::put_assignments(const std::string& object, const il_type* declared_type, const il_constant* constant,
                                  const char* end, bool is_clear) {
  nesting_level guard;
  const il_type* type = skip_typerefs(declared_type);
  constant = without_wrapping(constant, type);
  if (constant->kind == ck_dynamic_init) return put_assignments(object, type, constant->dynamic_init, end);
  if (!is_array_or_class_type(type)) {
    put_str(object + " = ");
    type->kind == tk_vector ? put_vector(type, constant) : put_initializer(type, constant);
    return put_str(end);
  }
  if (!is_clear) put_zero_fill(object, end);
  if (constant->kind == ck_string) {
    const uint64_t length = type->size ? std::min(type->size, constant->string_length) : constant->string_length;
    put_str("memcpy((char *)&" + object + ", (char *)");
    put_str(constant_text(constant));
    put_str(", " + std::to_string(length) + ")");
    return put_str(end);
  }
  for (element_cursor c(constant, type); c; c.next()) {
    if (is_class_kind(type->kind)) {
      put_assignments(object + "." + member_name(c.field), c.field->type, c.element, end, true);
      continue;
    }
    const std::string element = object + "[" + std::to_string(c.index) + "]";
    put_assignments(element, type->element_type, c.element, end, true);
    if (c.repeat == 1) continue;
    const std::string last = std::to_string(c.index + c.repeat - 1);
    put_str("({ unsigned long __i; for (__i = " + std::to_string(c.index) + "; __i < " + last +
            "; ++__i) memcpy((char *)&" + object + "[__i + 1], (char *)&" + element + ", sizeof(" + element + ")); })");
    put_str(end);
  }
}

} // namespace fe
