// What waits until something needs it: the bodies of an instance's member functions,
// and the values of its static members.
//
// At the end of the unit all that was named is read, and what that names in turn.
#pragma once
#include "frontend/fe.h"

namespace fe {

struct open_class;

// Is the class made from a template, or a member of one that is?
bool is_part_of_instance(const il_type* class_type);

// Behind the "}" of an instance. False: it's no instance, and its members are to be read now.
bool keep_members_of_instance(open_class& in);

// Of an instance: who makes an object may call them through its table.
void need_virtual_functions(const il_type* class_type, const source_position& at);

void instantiate_needed();             // at the end of the unit

} // namespace fe
