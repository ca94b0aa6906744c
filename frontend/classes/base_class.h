// The bases of a class. Its list has a record for each object of a base that an object of the class holds, however far
// up, and each record the ways to it:
//
//     struct A { }; struct B : A { }; struct C : A, B { };        C: A, A behind B, B. The two A are ambiguous
//
// A base that brings others stands behind them.
#pragma once
#include "frontend/il/entity.h"
#include "frontend/il/type.h"

namespace fe {

void scan_base_specifiers(il_type* class_type);          // from ":" to what should be the "{" of the class

// Microsoft's IUnknown and IDispatch, and structures that derive from these alone.
// A member other than a function ends it.
void recognise_com_interface(il_type* class_type);

void db_base_class_list(const il_type* class_type);      // for the debug flag "base_specifiers"
void db_base_class(const char* label, const il_base_class& base);

} // namespace fe
