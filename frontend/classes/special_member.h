// Constructors, the copy assignment and the destructor that a class has although nobody declares them.
//
// Most classes are just memory: their objects are made by nothing, and copied bit by bit. The marks of a class
// (class_symbol_supplement) say where that ends:
//
//     struct A { int x; };                  no mark
//     struct B { ~B(); };                   needs_destruction
//     struct C { B b; virtual void f(); };  needs_construction, needs_destruction, needs_copy_constructor, ...
//
// A class with such a mark gets the function that belongs to it. Its body is made when something calls it.
#pragma once
#include "frontend/fe.h"

namespace fe {

struct open_class;

// operator=(S), (S &) or (const S &). `qualifiers`: of the parameter.
bool is_copy_assignment(const il_routine* routine, const il_type* class_type, type_qualifier_set& qualifiers);
bool is_move_assignment(const il_routine* routine, const il_type* class_type);      // operator=(S &&)

void finish_special_members(open_class& in);             // behind the last member

// "= default" or "= delete" behind a function's declarator: the body that it would have without a declaration, or none
// at all. False: something else follows, and stays.
bool scan_default_or_delete(symbol* function, bool in_class, bool is_first_declaration);
bool default_follows();                                  // at "= default"

} // namespace fe
