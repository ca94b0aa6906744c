// Objects of classes that have constructors or a destructor: which constructor makes one, and what ends it.
//
//     S a(1);              S(int) makes a; ~S runs when the block ends
//     f(S(1));             likewise a temporary, until the expression ends
//     S b = S(2);          the constructor makes b itself: nothing is copied
#pragma once
#include "frontend/diagnostics/report.h"
#include "frontend/il/type.h"
#include "frontend/operands/conversion_test.h"
#include "frontend/operands/operand.h"

namespace fe {

// The class of an object, or of an array's elements, when its constructors and its destructor count; null: they don't.
il_type* constructed_class(il_type* type);
bool lacks_constructor(il_type* type);                   // of a class: "S s;" gives it no value, whatever ends it
il_routine* destructor_of(il_type* type);                // null: nothing is to be done
// An object ends here: may its destructor be used? `is_base`: of an object of a class derived from this one.
void check_destructor(il_type* type, const source_position& at, bool is_base = false);
bool begins_with_work(il_type* type);                    // `S s;` is more than memory; false where nobody knows yet

enum object_role : uint8_t {
  or_whole,                            // or a member
  or_base,
  or_allocated                         // by "new": what ends it needn't be known here
};

// The initialisation of an object by the constructor that the arguments choose. Null: an error, which is reported.
il_dynamic_init* construct_object(il_type* type, arg_operand_list& arguments, const source_range& range,
                                  object_role role = or_whole);
// By this one, which takes the arguments.
il_dynamic_init* construct_object_by(symbol* constructor, il_type* type, arg_operand_list& arguments,
                                     const source_range& range, object_role role = or_whole);

// "S()" instead of "S s;": what no constructor of the source begins is zero.
void begin_with_zeros(il_dynamic_init* init);

// A part of an object ends with it. Its own destructor is for an exception before the whole object is there.
void leave_end_to_whole(il_dynamic_init* part);

// What an expression would make an object of. True: there are none, as the message says.
bool refuse_abstract_class(message_id m, il_type* type, const source_position& at);

// A new object, which lives as long as the expression. `is_object`: it is to have an address.
void make_temporary_operand(il_type* type, il_dynamic_init* init, bool is_object, operand& op);
void materialize_class_rvalue(operand& op);              // an object without an address gets one
bool designate_part_of_temporary(operand& op);           // f().a.b: the part itself, when the whole becomes an object
void extend_temporary(operand& op);                      // that a variable's reference is bound to: it lives as long

// `S s = 1;` makes s itself. All the same S must have a constructor that could copy the temporary of which nothing is
// left. co_nested: nothing converts it again, for a conversion gave it, or a reference is to get the copy.
void check_elided_copy(const operand& value, il_type* type, conversion_occasion occasion);

// The object that a temporary would be is another one: a variable, or what a function returns.
il_dynamic_init* take_temporary(operand& op);

// What a variable of such a class begins with, at the token behind its declarator: "(1, 2)", "= x" or nothing. Also of
// a variable whose type is `auto`: its value gives the type.
void initialize_variable(il_variable* variable, const source_position& position, il_type*& deduced);
void begin_with(il_variable* variable, il_dynamic_init* init, const source_position& position);  // what it computes

} // namespace fe
