// Who gives an object its memory and who takes it back: a class's own operator new and delete, or everybody's.
#pragma once
#include "frontend/fe.h"
#include "frontend/types/qualifiers.h"

namespace fe {

enum allocation_kind : uint8_t { alk_new = 1, alk_delete, alk_new_array, alk_delete_array }; // operator kinds

// The functions for objects of this type. `is_global`: "::new", which passes by what the class has.
symbol* allocation_functions(allocation_kind kind, il_type* type, bool is_global);

// What "delete" calls: operator delete(void *), or in a class also the one that is told the size. Null: none, or
// several are as good.
symbol* usual_deallocation_function(symbol* set, address_space_code space, bool& is_ambiguous);

// operator new(size_t, A, B) and operator delete(void *, A, B) belong together: when the object's constructor fails,
// that one gives the memory back. Null: none, or several.
symbol* corresponding_deallocation_function(const il_routine* allocates, symbol* set);

bool is_predeclared(const symbol* function);             // every program has it, declared or not

// operator new(size_t, void *) of everybody: the memory is the program's own, and stays so.
bool takes_given_place(const il_routine* allocates);

// "delete" by a pointer to a base calls the destructor of the object's class, and that one gives the memory back by
// what its class has. So a virtual destructor chooses it.
void choose_operator_delete(const il_routine* destructor);

} // namespace fe
