// The front end: OpenCL C, C and C++ source text becomes a graph of intermediate-language records
// (the IL), which the translator walks inside the same run.
//
// This header is the map, and the only one that every file needs: names of all records, the source
// position, and how to refuse what programs may say. It is cheap to include. Everything is in
// namespace fe.
//
//   A run:   fe_run_compilation_guarded(argc, argv)
//            -> settings from the command line -> file -> tokens -> parser -> IL -> translator
//
//   module          header                      holds
//   driver/         run.h                       the entry: one run from start to end
//                   command_line.h              the options
//                   trans_unit.h                the translation unit: its start, its tokens, its end
//   base/           settings.h job.h            every option and language switch (`opt`); what else a run is to do
//                   trace.h exit.h              the trace; leaving early
//                   host_file.h file_name.h     files, and the directories that are searched
//                   printable.h                 escaped and encoded text
//   diagnostics/    messages.def report.h       message texts; error_at, warning_here and their like
//   lexer/          token.h                     the current token; reading on, recovery, token caches
//                   lexer.h                     how source text becomes tokens
//                   input_stack.h macro.h       open source files; macros, their definition and expansion
//                   directive.h pragma.h        # lines; pragmas, which wait for the construct they belong to
//                   literal.h keywords.def      constants and strings; which names are keywords
//                   pp_output.h                 preprocessed text and dependencies
//   il/             entry.h                     what all IL records share: prefix, names, the IL header
//                   type.h expr.h stmt.h        the records: types; constants and expressions; statements
//                   entity.h                    and scopes; variables, routines and the small ones
//                   region.h alloc.h            memory regions; one allocator for each record
//                   make_type.h constant.h      making types, sharing constants, building expressions
//                   operation.h
//                   lifetime.h                  when objects of C++ end
//                   entity_list.h               appending entities to their scope; questions about them
//                   entity_query.h
//                   source_file.h               from a source position to file and line
//                   text.h display.h            types, names, constants and expressions as text; the whole IL
//                   walk.h copy.h needed.h      traversing expressions, copying them; removing what nobody needs
//                   fields.def tree_walk.h      the pointers in all records; traversing the whole IL by them
//                   verify.h                    is the IL sound? All tests ask
//   types/          type_test.h                 is it an integer, a pointer to ...
//                   type_compare.h              identical, compatible, composite
//                   qualifiers.h                const, address spaces
//                   type_size.h target.h        sizes, and the target they come from
//                   type_walk.h promotion.h     what a type is built from
//                   base_classes.h              the bases of a class
//                   int_value.h float_value.h   the target's arithmetic
//   symbols/        symbol.h                    symbols, their headers (one for each spelling), locators
//                   symbol_entry.h predeclared.h  entering and removing symbols; those no source declares
//                   reference.h                 recording declarations and uses
//                   display.h                   symbols in traces, and the memory that they take
//   scopes/         scope_stack.h               the open scopes, innermost on top
//                   lookup.h scope_wrapup.h     finding a name's declaration; what closing a scope reports
//                   member_lookup.h             names in classes, their bases and namespaces
//                   using_directive.h           names that "using namespace" brings
//   operands/       operand.h expr_stack.h      values while an expression is being read, and its context
//                   conversion.h check.h        reading and converting them; what operators ask of them
//                   conversion_test.h build.h   how an operand can become a type; operations from operands
//   folding/        fold.h                      computing what is constant
//   expressions/    expression.h operators.def  the parser: one scanner for each operator
//                   build_operator.h            operators applied to operands that are read
//                   full_expression.h           expressions as statements and declarations ask for them
//   names/          qualified_name.h            names of several tokens: A::B, operator+
//                   namespace.h access.h        (C++); who may use a member
//   overloading/    overload.h                  which of several functions a call means
//                   associated_names.h          functions that a call finds by its arguments
//                   user_conversion.h           conversions that classes define
//                   builtin_operator.h          the language's own operators on objects
//                   operator_function.h         operators that the program defines
//   declarations/   decl_state.h                specifiers, declarators, variables, functions, attributes and
//                   pending_attributes.h        initialisers; what is known while a declaration is being read
//                   pack_alignment.h
//                   attributes.def              every attribute: its arguments, what it may stand on, what it does
//                   initializer.h               values in braces, of vectors and of literals
//                   exception_spec.h ms_attribute.h  throw(int); [uuid("...")]
//   statements/                                 blocks, loops, jumps
//   classes/        class_definition.h          the members of structures and unions
//                   object.h                    objects with constructors and destructors
//                   class_layout.h              where they lie
//                   base_class.h                the bases of a class, and the ways to them
//                   open_class.h                what a class knows while it is read, and what waits for its end
//                   member_function.h static_member.h  members that are no fields
//                   member_using.h constructor.h friend.h
//                   virtual_function.h          which function replaces which one of a base
//                   special_member.h            constructors, assignments and destructors that nobody declares
//                   closure.h                   [=](int x) { ... }: an object that keeps what it needs
//                   object_space.h              one member function for objects in several address spaces
//   templates/      template_info.h             what is kept of a template, and how an instance is made from it
//                   template_declaration.h      "template <...>", and what may follow
//                   class_template.h function_template.h alias_template.h
//                   pattern.h deduction.h       types with parameters in them, and which arguments make them fit
//                   pattern_tree.h              what patterns say in words, for SPIR's names
//                   instantiation_scope.h pack.h  what names mean in an instance
//                   explicit_specialization.h outside_member.h default_argument.h
//                   definition_check.h          what a template alone shows to be wrong
//   opencl/         opencl_type.h extension.h   the types that OpenCL adds; its extensions
//                   work_group_size.h           the sizes that options demand of kernels
//                   kernel_info.h               what the translator needs to know about kernels beside the IL
//   joining/        join.h                      several translation units as one program
//   pch/            pch.h                       precompiled headers: writing them, and going on from one
//                   state.def fields.def        what they keep besides the records of the IL
//                   record.h                    all records that they keep, and the pointers in them
//                   packed_records.h            function bodies, which stay packed until somebody needs them
//   lowering/       lowering.h                  C++ becomes C
//                   body_lowering.h             how a function body goes through the steps
//                   linkage.h                   which functions and variables several sources may define
//                   inlining.h                  rewrites the finished program: calls of small inline functions
//                   mangling.h                  names with types in them, for SPIR
//                   source_view.h               what debuggers are told of a program in C++
//   c_text/         c_gen.h                     the finished program as C text; state.h is its map
//
// frontend/CMakeLists.txt says which folder may include which. What outlives a function call is in state.h.
//
// Records. Plain structs, reached by pointer and linked by `next`. A new record is all zero but for
// what its allocator sets, so local ones are written `operand op{};`. Flags are bit-fields.
// Fields that only some kinds of a record use lie in a union under their own names (type->pointed_type).
//
// Where a record lives. Memory comes from numbered regions and is freed a region at a time: region 0
// until the end of the run, region 1 holds the file scope, and each function body has its own, which
// can go when the body is done. So nothing in the file scope may point into a body. alloc_type and its
// kind know the right region; code inside a body that makes something lasting switches first:
//     int32_t saved; switch_to_file_scope_il_region(saved); ...; switch_to_il_region(saved);
//
// State. Three lifetimes, never mixed (state.h):
//   process   constant tables, and the three values that outlive a run (`process`)
//   run       one struct a module with default values: `opt`, `diag`, `regions`, `symbols`, ...
//             They are members of one run_state; every run begins with a fresh one.
//   unit      what belongs to the translation unit being read: `lex`, `scopes`, `il`, ...
//             Members of one unit_state, which is switched whole.
// Run and unit belong to the thread that compiles, so threads compile side by side.
// A module's header declares its struct and the name under which it is used (`lex.curr_token`).
// No function-local statics, no file-scope pointers: they would dangle in the next run. A fatal error
// leaves the run by an exception that only the run's guard catches, so destructors run.
#pragma once
#include <cassert>
#include <cstddef>
#include <cstdint>

namespace fe {

// A place in the source: the number of a logical line, counted over the whole run (il/source_file.h
// maps it to file and line), and the column in bytes from 1. All zero means "nowhere".
struct source_position {
  uint32_t seq;
  uint16_t column;
  uint16_t unused;  // 0; as padding it would carry what lay there before into every record

  explicit operator bool() const { return seq != 0; }
  friend bool operator==(const source_position& a, const source_position& b) {
    return a.seq == b.seq && a.column == b.column;
  }
  friend bool operator!=(const source_position& a, const source_position& b) { return !(a == b); }
  friend bool operator>(const source_position& a, const source_position& b) {
    return a.seq != b.seq ? a.seq > b.seq : a.column > b.column;
  }
};
inline constexpr source_position null_source_position{}, last_source_position{~0u, 0xFFFF, 0};

struct source_range { source_position start, end; };

// Qualifiers of a type; the address-space code sits in bits 6-8 (types/qualifiers.h).
using type_qualifier_set = uint16_t;

// Every IL record is an il_ and the name of its kind.
#define FE_ENTRY(value, name, text) struct il_##name;
#include "frontend/il/entry_kinds.def"
#undef FE_ENTRY
struct source_corresp;

struct symbol;
struct symbol_header;
struct locator;
struct scope_symbol_list;
struct scope_stack_entry;
struct hash_table;
struct operand;
struct arg_operand;
struct ref_entry;
struct expr_stack_entry;
struct expr_rescan_info;
struct cached_token;
struct pending_pragma;
struct decl_parse_state;
struct trans_unit;
struct template_instance;
struct deferred_default_arg;
struct pattern_node;

} // namespace fe
