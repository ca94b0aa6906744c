#include "frontend/classes/base_class.h"

#include "frontend/declarations/decl_checks.h"
#include "frontend/il/alloc.h"
#include "frontend/lexer/token.h"
#include "frontend/names/qualified_name.h"
#include "frontend/scopes/lookup.h"
#include "frontend/symbols/reference.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

constexpr uint32_t kMaxBases = 65535;                    // each way to one counted

class base_scanner {
 public:
  explicit base_scanner(il_type* class_type) : class_(class_type) {}

  void scan() {
    if (class_->kind == tk_union) error_here(msg_union_with_base_class);
    ++stop_count(tok_lbrace);
    ++stop_count(tok_comma);
    do {
      get_token();
      scan_specifier();
    } while (lex.curr_token == tok_comma);
    --stop_count(tok_comma);
    --stop_count(tok_lbrace);
  }

 private:
  struct specifier { access_kind access; bool has_access, is_virtual; source_position position; };

  specifier scan_prefix() {
    specifier s{class_->kind == tk_class ? ak_private : ak_public, false, false, lex.curr_token_position};
    for (;; get_token()) {
      switch (lex.curr_token) {
        case tok_public: set_access(s, ak_public); break;
        case tok_protected: set_access(s, ak_protected); break;
        case tok_private: set_access(s, ak_private); break;
        case tok_virtual:
          if (opt.opencl_level) error_here(msg_virtual_not_allowed);
          else if (s.is_virtual) error_here(msg_dupl_decl_specifier);
          else s.is_virtual = true;
          break;
        default: return s;
      }
    }
  }

  static void set_access(specifier& s, access_kind access) {
    if (s.has_access) return error_here(msg_multiple_access_specifiers);
    s.access = access;
    s.has_access = true;
  }

  void scan_specifier() {
    specifier s = scan_prefix();
    join_name();
    if (lex.curr_token != tok_identifier) return error_here_and_flush_tokens(msg_exp_identifier);
    locator name = lex.curr_token_locator;
    symbol* found = normal_id_lookup(name, lo_qualifier);
    ++number_;
    if (name.is_error) {
    } else if (!found || !is_type_name_kind(found->kind) || !is_class_type(found->type)) {
      error_here(msg_not_a_class_or_struct_name);
    } else if (class_->kind != tk_union) {
      record_symbol_reference(su_reference, found, lex.curr_token_position, false);
      if (!s.has_access) remark_here(msg_access_not_specified, s.access == ak_private ? "private" : "public");
      if (may_be_base(found->type)) add_direct(found->type, s);
    }
    get_token();
  }

  bool may_be_base(const il_type* written) {
    const il_type* base = skip_typerefs(written);
    if (base->kind == tk_union || base->has_flexible_array_member) error_here(msg_bad_base_class);
    else if (base->is_incomplete) error_here(msg_incomplete_type_not_allowed);
    else return true;
    return false;
  }

  void add_direct(il_type* written, const specifier& s) {
    il_type* type = skip_typerefs(written);
    il_base_class* same = nullptr;
    for (il_base_class* b = list(); b; b = b->next) {
      if (b->type != type) continue;
      if (b->is_direct) return error_here(msg_dupl_base_class);
      same = b;
      if (b->is_virtual && s.is_virtual) break;
    }
    if (same && same->is_virtual && s.is_virtual) {      // so far only other bases brought it
      same->is_direct = true;
      same->type_as_written = written;
      same->base_number = number_;
      same->position = s.position;
      return add_derivation(same, nullptr, s.access);
    }
    il_base_class* base = make_record(type, s.position, s.is_virtual);
    base->type_as_written = written;
    base->is_direct = true;
    base->base_number = number_;
    base->is_ambiguous = same;
    if (same) same->is_ambiguous = true;
    add_derivation(base, nullptr, s.access);
    add_bases_of(type, base);
    append(base);
    class_->has_virtual_bases |= s.is_virtual || type->has_virtual_bases;
    class_->has_const_member |= type->has_const_member;
    class_->has_volatile_member |= type->has_volatile_member;
    class_->has_mutable_member |= type->has_mutable_member;
  }

  // What `near`, a base of the class, brings with it.
  void add_bases_of(const il_type* type, il_base_class* near) {
    for (const il_base_class* far = type->class_supplement->base_classes; far && !too_many_; far = far->next) {
      if (!far->is_direct) continue;
      il_base_class* same = list();
      while (same && !(same->type == far->type && (same->is_virtual || !far->is_virtual))) same = same->next;
      if (same && same->is_virtual && far->is_virtual) {
        add_derivation(same, near, far->derivations->access);
        continue;
      }
      il_base_class* base = make_record(far->type, near->position, far->is_virtual);
      base->is_ambiguous = same;
      if (same) same->is_ambiguous = true;
      add_derivation(base, near, far->derivations->access);
      add_bases_of(far->type, base);
      append(base);
    }
  }

  il_base_class* list() const { return class_->class_supplement->base_classes; }

  void append(il_base_class* base) {
    (last_ ? last_->next : class_->class_supplement->base_classes) = base;
    last_ = base;
  }

  il_base_class* make_record(il_type* type, const source_position& position, bool is_virtual) {
    il_base_class* base = alloc_base_class();
    base->type = base->type_as_written = type;
    base->derived_class = class_;
    base->position = position;
    base->is_virtual = is_virtual;
    return base;
  }

  // `near` null: named in the class itself. Else the way goes through that base.
  void add_derivation(il_base_class* base, const il_base_class* near, access_kind access) {
    if (++ways_ > kMaxBases && !too_many_) {
      error_here(msg_class_too_large);
      too_many_ = true;
    }
    il_base_class_derivation* derivation = alloc_base_class_derivation();
    il_derivation_step** link = &derivation->path;
    for (const il_derivation_step* step = near ? near->derivations->path : nullptr; step; step = step->next)
      link = add_step(link, step->base_class);
    add_step(link, base);
    derivation->access = access;
    derivation->is_direct = !near;
    derivation->is_preferred = !base->is_virtual;
    il_base_class_derivation** end = &base->derivations;
    while (*end) end = &(*end)->next;
    *end = derivation;
  }

  static il_derivation_step** add_step(il_derivation_step** link, il_base_class* base) {
    *link = alloc_derivation_step();
    (*link)->base_class = base;
    return &(*link)->next;
  }

  il_type* class_;
  il_base_class* last_ = nullptr;
  uint16_t number_ = 0;                // of the specifier
  uint32_t ways_ = 0;
  bool too_many_ = false;
};

} // namespace

void scan_base_specifiers(il_type* class_type) { base_scanner(class_type).scan(); }

} // namespace fe
