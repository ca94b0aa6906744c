// Which declaration a name denotes. In C the innermost visible symbol of the right name space is the first
// in the name's own list, so a look-up rarely touches the scope stack. In C++ it asks the open classes on its way,
// whose bases have members, too (scopes/member_lookup.h).
#pragma once
#include "frontend/scopes/scope_stack.h"

namespace fe {

enum lookup_option : uint32_t {
  lo_qualifier = 0x1,                  // what may stand before "::"
  lo_tag = 0x2,                        // struct, union and enum names
  lo_type = 0x4,                       // types by any name, and class templates
  lo_no_fallback = 0x8,                // not what a closed block declared extern
  lo_no_member = 0x10,                 // nothing that a class declares
  lo_namespace = 0x20,                 // namespaces alone
  lo_invisible = 0x40,                 // invisible symbols too; no fallback either
  lo_scope = 0x80,                     // classes and namespaces alone
  lo_hidden = 0x100                    // with lo_tag: not past a namespace that has the name for something else
};

// Null: not declared. The result is also in name.symbol, and a symbol already there is taken as found.
symbol* normal_id_lookup(locator& name, uint32_t options = 0);
symbol* file_scope_id_lookup(locator& name); // only what the file scope declares

// What normal_id_lookup would find of the ordinary names declared here, without completing or reporting anything.
symbol* visible_symbol(const symbol_header* header);
symbol* visible_symbol(const locator& name);             // which may be qualified
symbol* visible_operator(const symbol_header* header);   // what stands for a + b: members hide nothing there
symbol* visible_declaration(const locator& name, uint32_t options = 0);        // the same, perhaps a projection

// --cfront_3.0: the type is only found because old programs name it without its class.
void report_nested_type(const symbol* named, const source_position& at);

} // namespace fe
