// Closures: functions without a name, which keep what they need of the function around them.
//
//     int a, b;
//     auto f = [=, &b](int x) { b = 2; return x + a; };
//
// That is an object of a class made on the spot:
//
//     struct { int &b; int a; int operator()(int x) const { b = 2; return x + a; } } f = { b, a };
//
// Variables that the brackets don't name become members as soon as the body names them.
#pragma once
#include "frontend/operands/operand.h"

namespace fe {

bool is_read_from_function_around(const il_variable* variable);

// An automatic variable may belong to a function around the open one. Then the operand is what the closure keeps of it,
// or an error, and the result is true.
bool make_captured_operand(il_variable* variable, const source_range& range, ref_entry* references, operand& op);

// Has the open closure a copy of it that its body can't change, or would it get one by naming it?
bool is_kept_as_constant(const il_variable* variable);

// `{ ... }` as a closure that sees all variables as they are. Who ends the object runs it: what comes back can stand
// for a destructor. Null: an error.
il_routine* scan_closure_for_end(operand& op);
bool is_in_closure_for_end();                            // no jump leaves it

bool is_in_closure();                                    // the open function is a closure's body
bool make_captured_this(operand& op);                    // there, `this` of the function around it. False: it has none
const il_field* captured_this();                         // where the closure keeps it; null: it doesn't
bool lacks_captured_this();                              // it has one, and the closure doesn't keep it
type_qualifier_set object_qualifiers_around_closure();   // of *this there, where the open closure is declared

} // namespace fe
