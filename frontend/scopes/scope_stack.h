// The scope stack: one entry for every open scope, from the file scope at the bottom to the innermost
// block. Declarations go into scopes.decl_scope_index, unqualified lookup starts at lookup_scope_index
// and follows previous_lookup_scope. Entries refer to one another by index, since the array moves.
#pragma once
#include <vector>
#include "frontend/il/stmt.h"
#include "frontend/symbols/symbol.h"

namespace fe {

struct using_directive;
struct access_error_descr;
struct pack_expansion_stack_entry;
struct restored_symbol_flags;
struct collision_table;

struct scope_stack_entry {
  int32_t number;                    // that symbols declared here carry
  scope_kind kind;

  unsigned : 5;
  bool sees_inactive_symbols : 1;    // 0x20     a reopened file scope and the like
  bool is_local_class : 1;           // 0x40
  bool is_template_arg_context : 1;  // 0x80
  unsigned : 2;
  bool is_dependent_context : 1;     // 0x400    lookup takes the slow road
  unsigned : 1;
  uint8_t template_context : 5;      // 0x1f000
  bool class_flag : 1;               // 0x20000
  bool record_rescan_info : 1;       // 0x40000
  bool template_context_19 : 1;      // 0x80000
  bool template_decl_context : 1;    // 0x100000
  unsigned : 1;
  bool instantiation_in_use : 1;     // 0x400000
  unsigned : 1;
  bool inherited_by_blocks : 1;      // 0x1000000
  unsigned : 1;
  bool namespace_flag : 1;           // 0x4000000
  bool class_is_incomplete : 1;      // 0x8000000
  bool is_for_init : 1;              // 0x10000000
  bool reactivated_namespaces_below : 1; // 0x20000000
  bool is_instantiation : 1;         // 0x40000000
  bool is_reactivated_class : 1;     // 0x80000000

  unsigned : 2;
  linkage_kind default_linkage : 2;  // 0xc
  bool in_linkage_specification : 1; // 0x10
  unsigned : 1;
  bool push_flag_1 : 1;              // 0x40
  bool is_outermost_instantiation : 1; // 0x80
  unsigned : 1;
  bool is_reopened_file_scope : 1;   // 0x200    not wrapped up at its end
  bool keep_function_body : 1;       // 0x400
  uint8_t saved_fp_contract : 2;     // 0x1800
  uint8_t saved_fenv_access : 2;     // 0x6000
  uint8_t saved_cx_limited_range : 2;// 0x18000
  unsigned : 2;
  bool skip_in_lookup : 1;           // 0x80000
  bool push_flag_400 : 1;            // 0x100000
  unsigned : 1;
  bool no_statement_expressions : 1; // 0x400000
  bool option_flag_23 : 1;           // 0x800000
  bool context_flag_24 : 1;          // 0x1000000
  bool push_flag_1000 : 1;           // 0x2000000
  unsigned : 0;

  scope_symbol_list* symbol_list;    // the unit's, namespace's or class's own list; null: inline_symbols
  scope_symbol_list inline_symbols;
  fe::il_scope* il_scope;            // null when made on demand
  int32_t il_region;                 // where the scope's IL is allocated
  int32_t region_at_push;
  il_type* assoc_type;               // class or enum
  il_routine* routine;               // function scope
  il_namespace* assoc_namespace;
  restored_symbol_flags* restore_list; // flags to set back at the end
  il_list<fe::il_scope> pending_child_scopes; // made while there was no il_scope
  il_entity_list_entry *entities, *last_entity; // created in the scope; cut back after an unevaluated operand
  int32_t saved_decl_scope_index;
  int32_t template_decl_scope_index; // in effect
  int32_t saved_instantiation_scope_index;
  symbol *instance_symbol, *template_symbol;
  il_template_arg* template_args;
  source_position position_at_push;
  int32_t function_scope_index;      // in effect after the push
  fe::template_info* template_info;
  pending_pragma* construct_pragmas; // for the declaration or statement being read
  int32_t saved_access_context_scope_index;
  access_error_descr *access_errors, *last_access_error; // checks that wait for the scope's end
  int32_t saved_access_error_scope_index;
  il_object_lifetime* object_lifetime;
  il_object_lifetime* saved_object_lifetime;
  il_object_lifetime* avail_object_lifetimes; // free records, of function scopes and the file scope
  int32_t namespace_scope_index;     // in effect
  int32_t namespace_reentries;       // further openings on top of this entry
  using_directive *using_directives, *active_using_directives;
  int32_t previous_lookup_scope;     // lookup goes on there; -1: nowhere
  int32_t saved_lookup_scope_index;
  int32_t reactivation_depth, reactivation_access_context;
  pack_expansion_stack_entry* saved_pack_expansion_stack;
  void* pack_references;
  void* names_hidden_by_old_for_init;
  uint32_t unnamed_classes, unnamed_enums; // numbers given so far in a namespace
  il_constant** function_constants;  // shared within this function: il/constant.cpp
  collision_table* collisions;       // function scopes: local entities of one name are numbered
  param_id* params;                  // prototype scopes
  uint8_t default_visibility;        // class scopes: of members that give none
};

struct scope_stack_state {           // of a translation unit
  std::vector<scope_stack_entry> stack;
  int32_t scope_depth = -1;                  // index of the top entry
  int32_t decl_scope_index = -1;             // receives new declarations
  int32_t lookup_scope_index = -1;           // unqualified lookup starts here
  int32_t function_scope_index = -1;         // innermost function scope
  int32_t namespace_scope_index = -1;        // innermost file or namespace scope
  int32_t template_decl_scope_index = -1;
  int32_t instantiation_scope_index = -1;
  int32_t access_context_scope_index = -1;
  int32_t access_error_scope_index = -1;
  bool local_class_flag = false;             // a class is open inside a function
  int32_t num_classes_on_scope_stack = 0;
  il_scope* curr_function_il_scope = nullptr;
  pack_expansion_stack_entry* pack_expansion_stack = nullptr;

  scope_symbol_list file_scope_symbols{};

  // References inside C99 inline definitions that are errors if the function stays one.
  struct inline_reference { il_routine* routine; source_position position; bool is_static_variable; };
  std::vector<inline_reference> inline_references;

  scope_stack_entry& top() { return stack[scope_depth]; }
};
extern scope_stack_state& scopes;

// Opening a scope. Its number is fresh unless the scope is opened again. The IL scope that is made or used
// for it comes back, null when the kind makes one on demand.
struct scope_opening {
  scope_kind kind;
  int32_t number = -1;
  il_type* type = nullptr;             // class, enum; the routine type of a prototype
  il_routine* routine = nullptr;       // function scope
  fe::il_scope* block = nullptr;       // an existing block's
  scope_symbol_list* symbol_list = nullptr; // null: the kind's own
  bool is_reopened_file_scope = false;
  bool is_for_init = false;            // holds what a for statement declares
};
fe::il_scope* push_scope(const scope_opening& opening);
void push_file_scope(bool reopened = false);
void push_existing_block_scope(fe::il_scope* block, symbol* symbols_to_reenter);

// Closing the top scope: its symbols are checked and leave the look-up, its IL goes to the parent's, and
// what it saved comes back.
void pop_scope(bool check_symbols = true);

scope_stack_entry* scope_stack_entry_of_number(int32_t number);     // null: not open
int32_t depth_of_il_scope(const fe::il_scope* scope);               // -1: not open
scope_symbol_list* symbol_list_of_il_scope(const fe::il_scope* scope); // null: not open
void scope_stack_dump();

inline scope_symbol_list& symbol_list_of(scope_stack_entry& entry) {
  return entry.symbol_list ? *entry.symbol_list : entry.inline_symbols;
}

} // namespace fe
