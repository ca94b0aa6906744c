// Constants and expressions as text.
//
// The hard part is addresses. The IL has an entity and a number of bytes; a reader wants the subobject:
//     v + 8 bytes     ->  &v.position.x,  a + 2,  or, when nothing lies there, (int *)(((char *)(&v)) + 3)
#include <cmath>
#include <cstdio>
#include <cstring>
#include <vector>

#include "frontend/base/printable.h"
#include "frontend/base/settings.h"
#include "frontend/il/constant.h"
#include "frontend/il/entity.h"
#include "frontend/il/make_type.h"
#include "frontend/il/operation.h"
#include "frontend/il/stmt.h"
#include "frontend/il/text.h"
#include "frontend/nesting.h"
#include "frontend/types/float_value.h"
#include "frontend/types/int_value.h"
#include "frontend/types/qualifiers.h"
#include "frontend/types/target.h"
#include "frontend/types/type_compare.h"
#include "frontend/types/type_test.h"
#include "frontend/types/type_walk.h"

namespace fe {
namespace {

// Parentheses that are open: closed together at the end.
class open_parens {
 public:
  explicit open_parens(text_output_control& out) : out_(out) {}
  // The closing parentheses are written when the object goes out of scope. Text that belongs
  // inside must be written before that, and text that belongs outside, such as the " + 3" after a
  // base address, must wait until the scope has ended.
  ~open_parens() { out_.text.append(count_, ')'); }
  // Once a cast or an operator is written, what follows it needs parentheses of its own.
  void open_if_needed(bool& need_parens) {
    // The flag is the caller's own. The first prefix in a context that needs no parentheses opens
    // none but sets the flag, so the next prefix opens one: "(int *)" stays bare and the sum after
    // it gets its "(".
    if (need_parens) open();
    need_parens = true;
  }
  void open() {
    out_.text += '(';
    ++count_;
  }

 private:
  text_output_control& out_;
  // Parentheses opened so far and not yet closed.
  size_t count_ = 0;
};

void cast_to_text(const il_type* type, text_output_control& out) {
  out.text += '(';
  type_to_text(type, out);
  out.text += ')';
}

// The cast that made a constant what it is.
void conversion_to_text(const il_constant* constant, open_parens& parens, text_output_control& out) {
  // A C cast needs no parenthesis of its own; whatever operator follows opens one through the
  // flag. The syntax of reinterpret_cast demands one around its operand, so that branch opens it
  // unconditionally and leaves the closing to `parens`.
  if (!constant->is_reinterpret_conversion) return cast_to_text(constant->type, out);
  out.text += "reinterpret_cast<";
  type_to_text(constant->type, out);
  out.text += '>';
  parens.open();
}

void hex_escape_to_text(uint32_t character, text_output_control& out) {
  // Room enough: a 32-bit value has at most 8 hex digits, which makes 11 bytes with the "\x" and
  // the terminating null.
  char text[16];
  snprintf(text, sizeof text, "\\x%x", character);
  out.text += text;
}

void float_value_to_text(double value, float_kind kind, text_output_control& out) {
  // K&R C has no suffixes on floating literals, so in that form a float is marked by a cast in
  // front and a long double by nothing.
  const char* suffix = out.kr_c_form ? "" : kind == fk_float ? "F" : kind == fk_long_double ? "L" : "";
  if (out.kr_c_form && kind == fk_float) out.text += "(float)";
  if (out.c_source_form && !std::isfinite(value)) { // the comma keeps compilers from reporting a division by zero
    // An infinity or a NaN has no literal, so source text computes it. A positive infinity of type
    // float becomes "(1.0F/(0,0.0F))", a negative one starts with -1.0, and a NaN is zero divided
    // by zero. The suffix goes on both operands to keep the division in the right type.
    const char* numerator = std::isnan(value) ? "0.0" : value > 0 ? "1.0" : "-1.0";
    (((((out.text += '(') += numerator) += suffix) += "/(0,0.0") += suffix) += "))";
    return;
  }
  out.text += fp_value_to_text(kind, value);
  out.text += suffix;
}

// Messages show the beginning of a long string, source text all of it, in pieces: "..." "..."
void string_to_text(const il_constant* constant, text_output_control& out) {
  // The first two count characters of the string, kPiece counts characters of output. A string of
  // 25 is shown whole and one of 26 is cut after 21, so "..." stands for at least five characters.
  constexpr uint64_t kShown = 21, kLongest = 25, kPiece = 128;
  static constexpr const char* kPrefix[] = {"\"", "L\"", "u\"", "U\""};
  if (constant->is_braced) out.text += '{';
  out.text += kPrefix[constant->char_kind];
  // string_length is in bytes, so it is divided by the width of one character. char_kind also
  // indexes kPrefix, whose order must follow the enumerators.
  uint64_t size = constant->char_kind == chk_plain ? 1 : character_type(constant->char_kind)->size;
  uint64_t count = constant->string_length / size;
  size_t start = out.text.size();
  for (uint64_t i = 0; i < count; ++i) {
    if (i >= kShown && count > kLongest && !out.c_source_form) {
      out.text += "...";
      break;
    }
    uint32_t character = bytes_to_target_int(constant->string_text + i * size, int(size));
    // A null in last place is the terminator, which the quotes imply. A null further inside is
    // written as an escape, and an array that has no terminator loses nothing.
    if (i + 1 == count && !character) break;
    // The length is tested before a character is added, so an escape is not split and a piece can
    // run slightly past kPiece. Each new piece repeats the prefix. K&R C doesn't join adjacent
    // literals, so there the string stays in one piece.
    if (out.c_source_form && !out.kr_c_form && out.text.size() - start >= kPiece) {
      (out.text += "\" ") += kPrefix[constant->char_kind];
      start = out.text.size();
    }
    // Wide characters are written in hex even when they are letters: L"ab" gives L"\x61\x62". A
    // hex escape has no fixed length and would swallow a following hex digit, but here the next
    // thing is another backslash or the closing quote.
    if (size == 1) char_to_text(char(character), out);
    else hex_escape_to_text(character, out);
  }
  out.text += '"';
  if (constant->is_braced) out.text += '}';
}

// --- Addresses ---

bool designator_types_match(const il_type* a, const il_type* b) {
  // Typerefs are dropped again at each level of the recursion. Apart from pointers and arrays, two
  // types match when they are the same node.
  a = skip_typerefs(a);
  b = skip_typerefs(b);
  if (a == b) return true;
  if (a->kind != b->kind) return false;
  if (a->kind == tk_pointer)
    return a->is_reference == b->is_reference &&
           designator_types_match(a->pointed_type, b->pointed_type);
  // In C two array types match only as the same node. In C++ the bounds must agree too, and a
  // variable length array has no constant bound to compare.
  if (a->kind == tk_array && is_cplusplus())
    return !a->is_vla && !b->is_vla && a->array_bound == b->array_bound &&
           designator_types_match(a->element_type, b->element_type);
  return false;
}

// The member of a union that a pointer to `type` points to: one of that type, else one that is no struct.
const il_field* union_member_for(const il_type* union_type, const il_type* type) {
  const il_field *best = nullptr, *simple = nullptr;
  for (const il_field* field = union_type->first_field; field; field = field->next) {
    // An array member also counts as a match if its elements have the wanted type, because its
    // name decays to a pointer to them. Among several matches the lowest access value wins, and
    // among equals the first declared.
    const il_type* t = skip_typerefs(field->type);
    bool matches = designator_types_match(t, type) ||
                   (t->kind == tk_array && designator_types_match(t->element_type, type));
    if (matches && (!best || field->access < best->access)) best = field;
    if (!simple && !is_struct_or_class_type(t)) simple = field;
  }
  return best ? best : simple ? simple : union_type->first_field;
}

// What the search in address_designator_to_text found. If it wasn't exact, type and offset
// describe the whole base object and the full distance from it, as if no step had been taken.
struct designated_object {
  // For an array that decays this is the element type, so that the offset can be counted in
  // elements.
  const il_type* type;
  int64_t offset;                      // bytes left over
  bool is_exact;                       // `type` is what the pointer points to
  bool is_decayed;                     // an array, or a function, that is written by its name alone
};

// The type of what `address` starts from. With `print` writes its name.
const il_type* address_base_to_text(const il_constant* address, const il_type* wanted, bool print,
                                    text_output_control& out) {
  const il_type* object;
  // Set by the bases that are named entities, whose name is written once after the switch. The
  // other bases write their own text and leave it null.
  const source_corresp* entity = nullptr;
  il_entry_kind entity_kind = iek_variable;
  switch (address->address_base_kind) {
    case abk_routine:
      object = address->address_routine->type;
      entity = address->address_routine;
      entity_kind = iek_routine;
      break;
    case abk_variable:
      object = address->address_variable->type;
      entity = address->address_variable;
      // The union's storage is reached through its members' names, so a member stands in for the
      // variable, in type as well as in name. The choice depends on `wanted`: a silent pass and a
      // printing pass must be given the same one to name the same member.
      if (address->address_variable->is_anon_parent_object && is_union_type(object)) {
        const il_field* member = union_member_for(skip_typerefs(object), wanted ? wanted : object);
        object = member->type;
        entity = member;
        entity_kind = iek_field;
      }
      break;
    case abk_constant:
      object = address->address_constant->type;
      if (print) constant_to_text(address->address_constant, false, out);
      break;
    case abk_label:
      // An address that was converted to an integer has no pointed-to type left, so void stands
      // in.
      object =
          skip_typerefs(address->type)->kind == tk_pointer ? skip_typerefs(address->type)->pointed_type : void_type();
      entity = address->address_label;
      entity_kind = iek_label;
      break;
    case abk_typeid:
      object = skip_typerefs(address->type)->pointed_type;
      if (!print) break;
      out.text += "typeid(";
      type_to_text(address->address_type, out);
      out.text += ')';
      break;
    default:
      object = skip_typerefs(address->type)->pointed_type;
      if (!print) break;
      out.text += "__uuidof(";
      if (!is_void_type(address->address_type)) type_to_text(address->address_type, out);
      else out.text += '0';
      out.text += ')';
  }
  if (entity && print) entity_name_to_text(entity, entity_kind, out);
  return object;
}

// The member that has this byte; where a pointer to `wanted` can point to several, the one of that type. Null: none.
const il_field* field_at(const il_type* class_type, int64_t offset, const il_type* wanted) {
  // The members of a union all start at byte 0, so a byte further in doesn't select one here; the
  // caller then keeps the whole object.
  if (class_type->kind == tk_union) return offset == 0 ? union_member_for(class_type, wanted) : nullptr;
  if (offset < 0 || offset >= int64_t(class_type->size)) return nullptr;
  // Bit-fields are passed over since they have no address. A byte in padding yields null: with a
  // char at 0 and a 4-byte int at 4, bytes 1 to 3 belong to no member.
  for (const il_field* member = class_type->first_field; member; member = member->next)
    if (!member->is_bit_field && int64_t(member->offset) <= offset &&
        offset < int64_t(member->offset + member->type->size))
      return member;
  return nullptr;
}

// Finds the subobject that `address` points to, as a pointer to `wanted` (null: any type) sees it, and with
// `print` writes its name: "v.position.x".
designated_object address_designator_to_text(const il_constant* address, const il_type* wanted, bool walk, bool print,
                                             text_output_control& out) {
  // With `print` the text is written while walking and can't be taken back. A caller therefore
  // runs a silent pass first and allows the walk in the printing pass only if the silent one ended
  // exactly.
  const il_type* object = address_base_to_text(address, wanted, print, out);
  bool decayed = address->address_base_kind == abk_routine;
  // With no wanted type the base's own type matches at once, and the walk ends at the first
  // subobject that starts at the byte.
  if (!wanted) wanted = object;

  // The result if the walk fails, saved before type and offset are changed.
  designated_object whole{object, address->address_offset, false, decayed};
  const il_type* type = object;
  int64_t offset = address->address_offset;
  // Besides answering, this sets `decayed` when the current type is an array of the wanted type.
  auto matches = [&] {
    if (designator_types_match(type, wanted)) return true;
    const il_type* t = skip_typerefs(type);
    if (t->kind != tk_array || !designator_types_match(t->element_type, wanted)) return false;
    return decayed = true;
  };
  bool matched = !address->show_type || matches();
  bool exact = matched && offset == 0;
  // Each turn goes down one level, into an array element or a member, and takes that level's
  // distance off the offset. It ends when a match has been seen and no bytes are left, or when
  // there is no way further down.
  while (!exact && walk) {
    const il_type* t = skip_typerefs(type);
    if (t->kind == tk_array) {
      // An array of the wanted type is left as a name with the offset still to add, which gives "a
      // + 2" and not "&a[2]". For int m[3][4], 4-byte ints and byte 20, the first turn writes
      // "[1]" and leaves 4 bytes, and this one stops: "m[1] + 1".
      if (matched) {
        exact = decayed = true;
        break;
      }
      // An element of size zero counts as one byte, to avoid dividing by zero.
      int64_t size = t->element_type->size ? int64_t(t->element_type->size) : 1, index = offset / size;
      if (print) out.text += '[' + std::to_string(index) + ']';
      offset -= index * size;
      type = t->element_type;
    } else if (is_class_kind(t->kind)) {
      const il_field* member = field_at(t, offset, wanted);
      if (!member) break;
      // A member without a name adds nothing to the text, but the walk still goes through it to
      // the members inside.
      if (print && member->name) {
        out.text += '.';
        entry_name_to_text(member, iek_field, out);
      }
      offset -= int64_t(member->offset);
      type = member->type;
    } else {
      break;
    }
    // matches() comes first because it may set `decayed`; the other order would skip the call once
    // `matched` is true. An earlier match stays valid, so a smaller subobject at the right byte is
    // accepted even if its type differs, and the caller adds the cast.
    matched = matches() || matched;
    exact = matched && offset == 0;
  }
  if (!exact) return whole;
  // `type` is still the array here. A routine is decayed as well, but its type has no elements.
  if (decayed && address->address_base_kind != abk_routine) type = skip_typerefs(type)->element_type;
  return {type, offset, true, decayed};
}

// `names_object`: the argument of a template for a reference, "x" where others say "reference to x".
void address_constant_to_text(const il_constant* address, bool need_parens, text_output_control& out,
                              bool names_object = false) {
  const il_type* type = skip_typerefs(address->type);
  const il_variable* variable = address->address_base_kind == abk_variable ? address->address_variable : nullptr;
  // The address was converted to something other than a pointer, so the text needs a cast whatever
  // the walk finds.
  bool converted_to_integer = address->show_type && type->kind != tk_pointer;
  const il_type* wanted = nullptr;
  if (type->kind == tk_pointer) {
    const il_type* pointed = type->pointed_type;
    const il_type* object = variable ? skip_typerefs(variable->type) : nullptr;
    // A variable that is an array, or a class of another type than the one pointed to, has to be
    // searched for the right subobject. When `wanted` stays null, the type of the base is taken as
    // it is and a difference in type causes no cast.
    bool converted_object =
        object &&
        (object->kind == tk_array ||
         (is_class_kind(object->kind) && !f_identical_types(const_cast<il_type*>(object), skip_typerefs(pointed))));
    if (out.debug_form || !address->show_type || address->is_braced || converted_object) wanted = pointed;
  }

  // The silent pass: casts and parentheses come before the name in the text, so what the walk
  // finds must be known before anything is written.
  designated_object found = address_designator_to_text(address, wanted, true, false, out);
  bool need_cast = converted_to_integer;
  const il_type* reached = skip_typerefs(found.type);
  // Adding to "&a" would step over whole arrays. The name alone steps over elements, but then it
  // has the wrong pointer type, which the cast puts right.
  if (!found.is_decayed && reached->kind == tk_array && (out.kr_c_form || found.offset)) {
    found.is_decayed = need_cast = true;
    found.type = reached->element_type;
  }
  int64_t offset = found.offset;
  bool in_bytes = false;
  if (offset) {
    // Pointer arithmetic counts in objects, so 8 bytes over 4-byte ints become 2. A remainder, as
    // with 6 bytes, or a type without a size leaves the offset in bytes, which takes a (char *)
    // and a cast back.
    int64_t size = int64_t(skip_typerefs(found.type)->size);
    if (size && offset % size == 0) offset /= size;
    else in_bytes = need_cast = true;
  }
  // This comparison keeps the qualifiers, which the walk ignored: an object found as int but
  // wanted as const int still gets its cast.
  bool same = !wanted || f_identical_types(skip_to_qualified_typeref(wanted), skip_to_qualified_typeref(found.type));
  bool has_cast = need_cast, is_cast_to_vla = false;
  if (!same) {
    has_cast = has_cast || address->show_type || address->address_base_kind != abk_routine;
    is_cast_to_vla = has_cast && !is_cplusplus() && type_contains_vla(const_cast<il_type*>(wanted));
  } else if (variable) {
    const il_type* array = skip_typerefs(found.type);
    // An array whose innermost elements are const gets a cast even though the types agree.
    if (array->kind == tk_array && array->array_bound)
      has_cast = has_cast || (own_qualifiers(innermost_array_element_type(array)) & tq_const);
  }

  // Holds what encloses the whole address including " + n"; it closes at the end of the function.
  open_parens outer(out);
  if (has_cast) {
    outer.open_if_needed(need_parens);
    if (is_cast_to_vla) out.text += "(void *)";          // its bound means nothing here
    else conversion_to_text(address, outer, out);
    // An integer narrower than a pointer, or a type that isn't integral, is reached by way of
    // unsigned long: the address of v as a char is "(char)(unsigned long)(&v)".
    if (converted_to_integer && !(is_integral_type(type) && type->size >= target.pointer.size))
      out.text += "(unsigned long)";
  }
  // A cast binds tighter than "+", so after a cast the sum needs parentheses, or the cast would
  // apply to the base alone.
  if (offset) outer.open_if_needed(need_parens);
  {
    // A scope of its own, so that the parentheses around the base close before the offset is
    // added.
    open_parens base(out);
    if (in_bytes) {
      base.open_if_needed(need_parens);
      out.text += "(char *)";
    }
    if (names_object) {
    } else if (type->kind == tk_pointer && type->is_reference) {
      out.text += type->is_rvalue_reference ? "rvalue reference to " : "reference to ";
    } else if (!found.is_decayed) {
      base.open_if_needed(need_parens);
      out.text += address->address_base_kind == abk_label ? "&&" : "&";
    }
    // The printing pass repeats the silent one with the same `wanted`. If that one wasn't exact
    // the walk is off and the base's name stands alone, with the full offset to follow.
    address_designator_to_text(address, wanted, found.is_exact, true, out);
  }
  // A negative number brings its own minus sign: "a -2".
  if (offset) out.text += (offset > 0 ? " + " : " ") + std::to_string(offset);
}

} // namespace

// --- Constants ---

void char_to_text(char c, text_output_control& out) {
  static constexpr const char kEscaped[] = "\a\b\t\n\v\f\r", kLetters[] = "abtnvfr";
  // strchr also finds the terminating null of its string, so a zero character is kept away from it
  // and ends up as "\000". The two tables run in parallel: the position in kEscaped picks the
  // letter.
  const char* escaped = c ? strchr(kEscaped, c) : nullptr;
  // Both kinds of quote are escaped because string literals and character constants share this
  // function.
  if (c == '"' || c == '\'' || c == '\\' ||
      (c == '?' && out.c_source_form && !out.kr_c_form)) {  // "??" may begin a trigraph
    (out.text += '\\') += c;
  } else if (c >= ' ' && c <= '~') {
    out.text += c;
  } else if (escaped && !(c == '\a' && out.kr_c_form)) {
    (out.text += '\\') += kLetters[escaped - kEscaped];
  } else {
    char octal[8];
    // Going through uint8_t keeps a negative char within three digits, such as "\377". Three
    // digits are the most an octal escape takes, so a digit that follows in the string isn't drawn
    // into it.
    snprintf(octal, sizeof octal, "\\%03o", uint8_t(c));
    out.text += octal;
  }
}

void integer_constant_to_text(const il_constant* constant, bool cast_done, bool need_parens, text_output_control& out) {
  const il_type* type = skip_typerefs(constant->type);
  int64_t value = constant->integer_value;
  bool is_integer = type->kind == tk_integer;
  // A value whose type isn't an integer, such as a pointer, is written as unsigned, except for
  // zero, which stays a plain "0".
  bool is_signed = is_integer ? int_kind_is_signed(type->integer_kind) : value == 0;
  open_parens parens(out);
  // Enumerations and types narrower than int have no literals of their own, and K&R C has no U
  // suffix, so the type is given by a cast unless the caller has written one.
  if (!cast_done && ((is_integer && (type->is_enum || type->integer_kind < ik_int)) || (!is_signed && out.kr_c_form))) {
    parens.open_if_needed(need_parens);
    cast_to_text(constant->type, out);
  }
  // After a cast, or next to another operator, a minus sign needs parentheses: the short -5
  // becomes "(short)(-5)".
  if (is_signed && value < 0 && need_parens) parens.open();
  // The least value has no literal: its negation doesn't fit.
  bool is_least = out.c_source_form && is_integer && is_signed && value == integer_kind_min_value(type->integer_kind);
  // Moved up by one here and back by the "-1" at the end: the least 32-bit int becomes
  // "-2147483647-1". The value is negative, so the step can't overflow.
  value += is_least;
  out.text += is_signed && is_integer ? std::to_string(value) : std::to_string(uint64_t(value));
  if (!is_signed && !out.kr_c_form) out.text += 'U';
  // Relies on the integer kinds being ordered by rank. The U of an unsigned value is already
  // there, which gives "ULL" or "Ui64".
  if (is_integer && type->integer_kind >= ik_long)
    out.text += type->integer_kind >= ik_long_long && (out.c_source_form || opt.microsoft_mode) ? "i64" : "LL";
  // Comes after the suffix, which belongs to the literal.
  if (is_least) out.text += "-1";
}

static void integer_to_text(const il_constant* constant, bool cast_done, bool need_parens, text_output_control& out) {
  const il_type* type = skip_typerefs(constant->type);
  const il_constant* enumerator = is_enumeration_constant(constant) && constant->name ? constant : nullptr;
  // In C++ a bare value of an enumeration type is looked up among the enumerators, and the first
  // with that value gives the name. A value that none of them has, such as two flags combined,
  // goes on to be written as a number with a cast.
  if (!enumerator && is_cplusplus() && !out.debug_form && is_enum_type(type))
    for (enumerator = type->enumerators; enumerator && enumerator->integer_value != constant->integer_value;)
      enumerator = enumerator->next;
  if (enumerator) return entity_name_to_text(enumerator, iek_constant, out);
  if (constant->is_gnu_null) {
    out.text += "__null";
  } else if (type->kind == tk_nullptr) {
    out.text += "nullptr";
  } else if (is_cplusplus() && is_bool_type(type)) {
    out.text += constant->integer_value ? "true" : "false";
  } else if (is_cplusplus() && is_char_type(type)) {
    open_parens parens(out);
    // A character literal has type char, so signed and unsigned char need a cast to keep theirs.
    if (type->integer_kind != ik_char) {
      parens.open_if_needed(need_parens);
      cast_to_text(constant->type, out);
    }
    out.text += '\'';
    char_to_text(char(constant->integer_value), out);
    out.text += '\'';
  } else if (type->kind == tk_integer && constant->char_kind != chk_plain) {
    (out.text += " LuU"[constant->char_kind]) += '\'';
    hex_escape_to_text(uint32_t(constant->integer_value), out);
    out.text += '\'';
  } else {
    integer_constant_to_text(constant, cast_done, need_parens, out);
  }
}

void template_constant_to_text(const il_constant* argument, text_output_control& out) {
  // A template argument for a reference parameter is the object itself, so it is shown as "x"
  // without "&" or "reference to".
  const bool names_object = argument->kind == ck_address && is_reference_type(argument->type);
  if (names_object) address_constant_to_text(argument, false, out, true);
  else constant_to_text(argument, false, out);
}

static void aggregate_to_text(const il_constant* constant, text_output_control& out) {
  nesting_level guard;
  bool is_vector = is_vector_type(constant->type);
  out.text += "{{";
  if (is_vector) type_to_text(constant->type, out);
  out.text += is_vector ? '(' : '{';
  for (const il_constant* element = constant->first_element; element; element = element->next) {
    constant_to_text(element, false, out);
    // A designator is an element of its own in front of the value it applies to, and it ends in "
    // = ". Without this test a comma would come between them; with it the list reads ".x = 1, .y =
    // 2".
    if (element->next && element->kind != ck_designator) out.text += ", ";
  }
  out.text += is_vector ? ")}}" : "}}}";
}

void constant_to_text(const il_constant* constant, bool need_parens, text_output_control& out) {
  const il_type* type = constant->type ? skip_typerefs(constant->type) : nullptr;
  open_parens parens(out);
  bool has_cast = false;
  // Addresses and pointers to members decide about their own casts, and a constant may have no
  // type at all.
  if (type && constant->kind != ck_address && constant->kind != ck_ptr_to_member) {
    // A null pointer is stored as the integer 0 and would read as a plain "0", so it is given its
    // pointer type.
    bool is_null_pointer = constant->kind == ck_integer && constant->integer_value == 0 && type->kind == tk_pointer;
    has_cast = constant->is_reinterpret_conversion || constant->is_braced ||
               (constant->show_type && ((out.debug_form && type->kind != tk_nullptr) || is_null_pointer));
    if (has_cast) {
      // From here on need_parens is true, so a negative number below the cast is put in
      // parentheses.
      parens.open_if_needed(need_parens);
      conversion_to_text(constant, parens, out);
    }
  }
  switch (constant->kind) {
    case ck_error: out.text += "<error-constant>"; break;
    case ck_integer: integer_to_text(constant, has_cast, need_parens, out); break;
    case ck_string: string_to_text(constant, out); break;
    case ck_float:
    case ck_imaginary:
      // Floating constants are put in parentheses whatever need_parens says, so a sign, a cast or
      // a product inside can't combine with what is around them.
      out.text += '(';
      float_value_to_text(constant->float_value, type->float_kind, out);
      out.text += constant->kind == ck_float ? ")" : "*__I__)";
      break;
    case ck_complex:
      out.text += '(';
      float_value_to_text(constant->complex_value->real, type->float_kind, out);
      out.text += " + ";
      float_value_to_text(constant->complex_value->imag, type->float_kind, out);
      out.text += out.c_source_form ? "*__I__)" : "i)";
      break;
    case ck_address: address_constant_to_text(constant, need_parens, out); break;
    case ck_label_difference:
      if (need_parens) parens.open();
      constant_to_text(constant->label_minuend, false, out);
      out.text += " - ";
      constant_to_text(constant->label_subtrahend, false, out);
      break;
    case ck_dynamic_init:
      out.text += "dynamic-init: ";
      dynamic_init_to_text(constant->dynamic_init, out);
      break;
    case ck_aggregate: aggregate_to_text(constant, out); break;
    case ck_init_repeat:
      out.text += '<' + std::to_string(constant->repeat_count) + " repetitions of ";
      constant_to_text(constant->repeated_constant, false, out);
      out.text += '>';
      break;
    case ck_designator:
      if (constant->designated_field) {
        out.text += '.';
        entry_name_to_text(constant->designated_field, iek_field, out);
      } else {
        out.text += '[' + std::to_string(constant->designated_index) + ']';
      }
      out.text += " = ";
      break;
    case ck_ptr_to_member: {
      // The cast gives both branches a common type; ptm_is_routine tells which of the two pointers
      // holds the member.
      const source_corresp* member =
          constant->ptm_is_routine ? static_cast<const source_corresp*>(constant->ptm_routine) : constant->ptm_field;
      if (need_parens) parens.open();
      // A null pointer to member has nothing to name and becomes a 0 cast to its type.
      if (!member) cast_to_text(constant->type, out);
      if (!member) out.text += '0';
      else out.text += '&', entity_name_to_text(member, constant->ptm_is_routine ? iek_routine : iek_field, out);
      break;
    }
    case ck_template_param:
      if (constant->template_param_constant_kind == tpck_expression) pattern_to_text(constant->name, out);
      else out.text += constant->name ? constant->name : "<unnamed>";
      break;
    default: if (out.debug_form) out.text += "**BAD-CONSTANT-KIND**";
  }
}

// --- Expressions ---

const char* expr_operator_symbol(expr_operator_kind op) {
  static constexpr const char* kSymbols[] = {
#define FE_OPERATOR(value, name, symbol, operands, language) symbol,
#include "frontend/il/operators.def"
#undef FE_OPERATOR
  };
  // The table is indexed by the enumerator, so operators.def must list the operators in the order
  // of the enumeration.
  return kSymbols[op];
}

static void operands_to_text(const il_expr_node* operand, text_output_control& out) {
  out.text += '(';
  for (; operand; operand = operand->next) {
    expr_to_text(operand, out);
    if (operand->next) out.text += ", ";
  }
  out.text += ')';
}

// f(x), a[i], s.m, p->m, v.xy: they bind tighter than anything around them.
static bool postfix_operation_to_text(const il_expr_node* expr, text_output_control& out) {
  // Returns false without having written anything, so the caller can go on with other forms. In a
  // call the first operand is what is called and the others are its arguments.
  const il_expr_node* first = expr->operands;
  if (is_call_operator(expr->op)) {
    expr_to_text(first, out);
    operands_to_text(first->next, out);
    return true;
  }
  switch (expr->op) {
    case eok_subscript: case eok_vector_subscript:
      expr_to_text(first, out);
      out.text += '[';
      expr_to_text(first->next, out);
      out.text += ']';
      return true;
    case eok_dot_field: case eok_points_to_field:
      expr_to_text(first, out);
      out.text += expr_operator_symbol(expr->op);
      expr_to_text(first->next, out);
      return true;
    case eok_vector_proj:
      expr_to_text(first, out);
      (out.text += '.') += expr->vector_selector;
      return true;
    // These add nothing to the text. Real parentheses would be doubled, since operators write
    // their own.
    case eok_parens: case eok_class_rvalue_adjust: case eok_unbox_lvalue: expr_to_text(first, out); return true;
    default: return false;
  }
}

static bool is_infix_operation(const il_expr_node* expr) {
  // Calls, subscripts and member accesses can have two operands as well, so they are ruled out
  // before the operands are counted.
  if (expr->kind != enk_operation || is_call_operator(expr->op)) return false;
  if (expr->op == eok_subscript || expr->op == eok_vector_subscript) return false;
  if (expr->op == eok_dot_field || expr->op == eok_points_to_field) return false;
  return expr->operands && expr->operands->next && !expr->operands->next->next;
}

// A long sum nests in its first operands: those are followed in a loop.
static void infix_operation_to_text(const il_expr_node* expr, text_output_control& out) {
  // For a + b + c the loop collects the outer sum, then the inner one, and stops at a. Then "(("
  // and "a" are written, and taking the nodes from the back adds " + b)" and " + c)", giving "((a
  // + b) + c)". Right operands still go through recursion.
  std::vector<const il_expr_node*> spine;
  for (; is_infix_operation(expr); expr = expr->operands) spine.push_back(expr);
  out.text.append(spine.size(), '(');
  expr_to_text(expr, out);
  for (; !spine.empty(); spine.pop_back()) {
    ((out.text += ' ') += expr_operator_symbol(spine.back()->op)) += ' ';
    expr_to_text(spine.back()->operands->next, out);
    out.text += ')';
  }
}

static void cast_to_text(const il_expr_node* expr, text_output_control& out) {
  // The named casts require parentheses around the operand. The C form leaves them out, because an
  // operand that is itself an infix, prefix or cast operation comes with its own.
  const char* keyword = expr->is_static_cast        ? "static_cast<"
                        : expr->is_const_cast       ? "const_cast<"
                        : expr->is_reinterpret_cast ? "reinterpret_cast<"
                                                    : nullptr;
  out.text += keyword ? keyword : "(";
  type_to_text(expr->type, out);
  out.text += keyword ? ">(" : ")";
  expr_to_text(expr->operands, out);
  if (keyword) out.text += ')';
}

static void operation_to_text(const il_expr_node* expr, text_output_control& out) {
  if (is_infix_operation(expr)) return infix_operation_to_text(expr, out);
  if (postfix_operation_to_text(expr, out)) return;
  const il_expr_node* first = expr->operands;
  const char* symbol = expr_operator_symbol(expr->op);
  out.text += '(';
  if (is_cast_operation(expr)) {
    cast_to_text(expr, out);
  } else if (expr->op == eok_question) {
    expr_to_text(first, out);
    out.text += " ? ";
    expr_to_text(first->next, out);
    out.text += " : ";
    expr_to_text(first->next->next, out);
  } else if (first && !first->next) {
    out.text.append(symbol) += ' ';
    expr_to_text(first, out);
  } else {
    // An operator with no operands or with more than two, apart from the conditional, is written
    // like a function call.
    out.text += symbol;
    operands_to_text(first, out);
  }
  out.text += ')';
}

const char* builtin_operation_name(builtin_operation_kind kind) {
  static constexpr const char* kNames[] = {
#define FE_BUILTIN_OPERATION(value, name, text) text,
#include "frontend/il/builtin_operations.def"
#undef FE_BUILTIN_OPERATION
  };
  // Indexed by the enumerator, which ties the order of builtin_operations.def to that of the
  // enumeration.
  return kNames[kind];
}

void expr_to_text(const il_expr_node* expr, text_output_control& out) {
  nesting_level guard;
  switch (expr->kind) {
    case enk_error: out.text += "<error>"; break;
    // The constant may stand next to an operator, so it is told to wrap itself: a negative number
    // becomes "(-5)".
    case enk_constant: constant_to_text(expr->constant, true, out); break;
    case enk_variable: entity_name_to_text(expr->variable, iek_variable, out); break;
    case enk_field: entity_name_to_text(expr->field, iek_field, out); break;
    case enk_routine:
      if (out.debug_form && expr->routine->has_external_name) out.text += expr->routine->name; // says which overload
      else entity_name_to_text(expr->routine, iek_routine, out);
      break;
    case enk_operation:
      // The structure of an operation is spelled out in the debug form; other text gets a
      // placeholder.
      if (out.debug_form) operation_to_text(expr, out);
      else out.text += "<expression>";
      break;
    case enk_builtin_operation:
      if (out.debug_form) {
        out.text += builtin_operation_name(expr->builtin_operation_kind);
        operands_to_text(expr->builtin_operands, out);
      } else {
        out.text += "<expression>";
      }
      break;
    case enk_typeid:
      out.text += "typeid(";
      if (out.debug_form) expr_to_text(expr->expr_operand, out);
      else type_to_text(expr->type_operand, out);
      out.text += ')';
      break;
    case enk_temp_init: {
      // Both kinds can be written as "T()", but that form needs a type with a name; the others get
      // the placeholder.
      bool is_value_init = expr->dynamic_init->kind == dik_none || expr->dynamic_init->kind == dik_zero;
      if (out.debug_form) {
        out.text += "temp(";
        type_to_text(expr->type, out);
        out.text += "):(";
        dynamic_init_to_text(expr->dynamic_init, out);
        out.text += ')';
      } else if (is_value_init && expr->type->name && !expr->type->prints_as_unnamed) {
        type_to_text(expr->type, out);
        out.text += "()";
      } else {
        out.text += "<expression>";
      }
      break;
    }
    default: out.text += "<expression>";
  }
  // The dots follow whatever was written for the expression, placeholders included.
  if (expr->is_pack_expansion) out.text += "...";
}

void dynamic_init_to_text(const il_dynamic_init* init, text_output_control& out) {
  switch (init->kind) {
    case dik_none: out.text += "<no-init>"; break;
    case dik_zero: out.text += "<zero-init>"; break;
    case dik_constructor: out.text += "<constructor-call>"; break;
    case dik_bitwise_copy: out.text += "<bitwise-copy>"; break;
    case dik_constant: case dik_nonconstant_aggregate: constant_to_text(init->constant, true, out); break;
    // Goes on to write the call itself from the same `expr` as an ordinary expression.
    case dik_call_returning_class_via_cctor: out.text += "call returning class: "; [[fallthrough]];
    case dik_expression: expr_to_text(init->expr, out); break;
  }
}

} // namespace fe
