// What constructors and destructors do beside their body: bases and members begin in front of it and end behind it.
#pragma once
#include "frontend/fe.h"

namespace fe {

// In the function's scope, at ": a(1), b(x)" or at the body's "{".
void initialize_bases_and_members(il_routine* constructor);
void destroy_bases_and_members(il_routine* destructor);
void assign_bases_and_members(il_routine* assignment);   // at the "}" of one that nobody declared

// A constructor, destructor or assignment that nobody declared (special_member.h) gets its body
// when something calls it.
void need_implicit_body(il_routine* routine);
void need_table_function(il_routine* routine);           // a virtual one: if its class's tables are defined here
bool need_table_functions();                             // at the end, when that is known. True: there were some
void note_table_function(il_routine* routine);           // the same at the end, for one that the program defines
void make_implicit_bodies();                             // behind each declaration: those that were asked for since

} // namespace fe
