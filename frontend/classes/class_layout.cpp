#include "frontend/classes/class_layout.h"

#include <algorithm>

#include "frontend/base/settings.h"
#include "frontend/base/trace.h"
#include "frontend/diagnostics/report.h"
#include "frontend/il/display.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/target.h"
#include "frontend/types/type_size.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

constexpr uint64_t kCharBits = 8;

struct place {
  uint64_t offset = 0;                 // bytes
  uint64_t bit_offset = 0;             // 0 to 7, in the byte there
  bool operator<(const place& other) const {
    return offset != other.offset ? offset < other.offset : bit_offset < other.bit_offset;
  }
};

class layout {
 public:
  explicit layout(il_type* class_type) : class_(class_type), is_union_(class_type->kind == tk_union) {}

  void run() {
    uint32_t requested = class_->has_explicit_alignment ? class_->alignment : 0;
    class_->is_empty_class = has_no_storage();
    lay_out_bases();
    lay_out_fields();
    if (requested) apply_requested_alignment(requested);
    align(alignment_);
    class_->size = next_.offset;
    class_->alignment = uint8_t(alignment_);
    if (!class_->size) set_size_of_empty();
    if ((class_->size || !is_gnu_mode()) && class_->size < class_->alignment) class_->size = class_->alignment;
  }

 private:
  bool has_no_storage() const {
    for (const il_base_class* base = class_->class_supplement->base_classes; base; base = base->next)
      if (!base->type->is_empty_class) return false;
    if (!opt.gnu_c_mode) return !class_->first_field;
    for (il_field* field = class_->first_field; field; field = field->next)
      if (field->is_bit_field ? field->bit_size != 0 : skip_typerefs(field->type)->size != 0) return false;
    return true;
  }

  void set_size_of_empty() {
    il_field* first = class_->first_field;
    if (opt.microsoft_mode && first && !first->is_bit_field && !is_error_type(first->type))
      class_->size = target.int_type.size;
    else if (!opt.gnu_c_mode) class_->size = 1;
  }

  // --- Moving on ---

  void advance(uint64_t bytes, uint64_t bits = 0) {
    uint64_t total_bits = next_.bit_offset + bits;
    uint64_t more = bytes + total_bits / kCharBits;
    if (more > target.largest_object || next_.offset > target.largest_object - more) {
      if (!too_large_) error_here(is_cplusplus() ? msg_class_too_large : msg_struct_or_union_too_large);
      too_large_ = true;
      return;
    }
    next_ = {next_.offset + more, total_bits % kCharBits};
  }

  void align(uint32_t alignment) {
    if (next_.bit_offset) advance(0, kCharBits - next_.bit_offset);
    if (uint64_t beyond = next_.offset % alignment) advance(alignment - beyond);
  }

  void raise_alignment(uint32_t alignment) { alignment_ = std::max(alignment_, alignment); }

  // --- Bases: in front of the fields. What they bring with them lies where it lies in them ---

  void lay_out_bases() {
    for (il_base_class* base = class_->class_supplement->base_classes; base; base = base->next) {
      if (!base->is_direct) continue;
      if (base->is_virtual) return not_supported("virtual base classes");
      uint32_t alignment = type_alignment(base->type);
      align(alignment);
      raise_alignment(alignment);
      base->offset = next_.offset;
      if (!base->type->is_empty_class) advance(base->type->size);
    }
    for (il_base_class* base = class_->class_supplement->base_classes; base; base = base->next)
      if (!base->is_direct) base->offset = offset_on_way(base->derivations->path);
  }

  static uint64_t offset_on_way(const il_derivation_step* path) {
    uint64_t offset = path->base_class->offset;
    for (; path->next; path = path->next)
      for (const il_base_class* b = path->base_class->type->class_supplement->base_classes; b; b = b->next)
        if (b->is_direct && b->type == path->next->base_class->type) offset += b->offset;
    return offset;
  }

  // --- Fields ---

  void lay_out_fields() {
    place end;
    for (il_field* field = class_->first_field; field; field = field->next) {
      if (is_union_) next_ = {};
      lay_out(field);
      end = std::max(end, next_);
    }
    close_unit();
    if (is_union_) next_ = end;
  }

  void lay_out(il_field* field) {
    il_type* type = skip_typerefs(field->type);
    if (type->kind == tk_error) return;
    set_type_size(type);
    if (!field->is_bit_field) {
      close_unit();
      uint32_t alignment = field_alignment(field, class_, false);
      align(alignment);
      raise_alignment(alignment);
    } else if (!(field->is_packed || class_->is_packed) || field->declared_alignment) {
      open_unit_for(field, type);
    }
    place here = next_;
    if (field->is_bit_field) advance(0, field->declared_bit_size);
    else advance(type->size);
    if (unit_type_) {
      unit_bits_left_ -= field->bit_size;
      if (is_union_) close_unit();
    }
    if (too_large_) return;
    field->offset = here.offset;
    field->bit_offset = uint8_t(here.bit_offset);
  }

  // --- Bit fields: as many as fit share a unit of their type ---

  void open_unit_for(il_field* field, il_type* type) {
    uint32_t alignment = field_alignment(field, class_, false);
    if (class_->pack_alignment) alignment = std::min<uint32_t>(alignment, class_->pack_alignment);
    if (!field->bit_size) {            // `int : 0;` ends the unit
      if (!unit_type_) alignment = 1;
      close_unit();
      align(alignment);
    } else if (!unit_type_ || !integer_types_same_size(unit_type_, type) || unit_bits_left_ < field->bit_size) {
      close_unit();
      align(alignment);
      unit_type_ = type;
      unit_bits_left_ = kCharBits * type->size;
    }
    if (!is_union_) raise_alignment(alignment);
  }

  void close_unit() {
    if (unit_type_) advance(0, unit_bits_left_);
    unit_type_ = nullptr;
    unit_bits_left_ = 0;
  }

  // --- The attribute "aligned" of the class ---

  void apply_requested_alignment(uint32_t requested) {
    if (requested >= alignment_) alignment_ = requested;
    else if (is_gnu_mode()) warning_here(msg_alignment_reduction_ignored);
    else error_here(msg_invalid_alignment_reducing_attr);
  }

  il_type* class_;
  bool is_union_;
  place next_;
  uint32_t alignment_ = 1;
  bool too_large_ = false;
  il_type* unit_type_ = nullptr;       // of the open unit of bit fields
  uint64_t unit_bits_left_ = 0;
};

} // namespace

uint32_t field_alignment(il_field* field, const il_type* class_type, bool for_alignof) {
  uint32_t natural = type_alignment(field->type), alignment = natural;
  bool is_packed = field->is_packed || class_type->is_packed;
  if (for_alignof && is_packed && opt.gnu_version < 30400) return 1;
  if (is_packed) alignment = 1;
  else if (field->declared_alignment && field->declared_alignment < natural)
    warning_at(msg_alignment_reduction_ignored, field->symbol ? field->symbol->position : error_position);
  alignment = std::max<uint32_t>(alignment, field->declared_alignment);
  return class_type->pack_alignment ? std::min<uint32_t>(alignment, class_type->pack_alignment) : alignment;
}

static void dump_type(const char* before, const il_type* type, bool abbreviated) {
  il_display display;
  display.text = before;
  display.type(type, abbreviated);
  display.text += '\n';
  db_write(display);
}

void do_class_layout(il_type* class_type) {
  traced t(4, "do_class_layout");
  bool is_dumped = trace.debug_tracing && debug_flag_is_set_for_entity("dump_layout", class_type, iek_type);
  if (is_dumped) dump_type("Computing layout for ", class_type, true);
  layout(class_type).run();
  class_type->is_incomplete = false;
  if (is_dumped) dump_type("", class_type, false);
}

bool is_empty_class_type(const il_type* type) {
  type = skip_typerefs(type);
  return is_class_kind(type->kind) && type->is_empty_class && type->size == 1;
}

} // namespace fe
