// Class templates, and how their instances get members.
#pragma once
#include "frontend/templates/template_info.h"

namespace fe {

// "struct A { ... }", "friend class A" or "struct A<T *> { ... }" behind "template <...>". `outer_params` of a
// member template: those of the class template around it.
void class_template_declaration(template_params&& params, token_cache tokens,
                                const std::vector<template_params>& outer_params = {},
                                il_ms_attribute* ms_attributes = nullptr);

// Makes the record of a template, which `s` declares.
template_symbol_supplement& new_template(symbol* s, template_params&& params);
il_template* unknown_template(const template_param& param);                // one that this parameter takes

// Does the header of a later declaration fit the template's? False after a message. Older dialects only warn of a
// constant of another type.
bool fits_template_params(const template_symbol_supplement& of, const template_params& given, bool is_of_member,
                          const source_position& at);

// Packs stand last, and behind a default each parameter has one.
void check_param_list_order(const template_params& params);

void read_class_instance(template_instance& instance);   // gives it the members that its source has

// Is `instance` inside too many others of the template? Each may need several, so the first such one ends all.
//
//     template <class T> struct A { int x[sizeof(A<T *>) + sizeof(A<T &>)]; };
bool is_too_deep(const template_symbol_supplement& of, const symbol* instance);

// The definition of an instance's member class, from its ":" or "{" on: it waits until something needs it, since it may
// use the whole class around it. False: it is read now.
//
//     template <class T> struct A { T x; struct B : A { }; };
bool keep_member_class(il_type* class_type);

void read_attributes_of_declaration(il_type* class_type);  // of an instance whose template isn't defined so far
bool is_failed_instance(const il_type* class_type);      // it stays incomplete, and that is reported

// Entered behind "{": inside an instance the template's own name is the instance's.
void enter_own_name(il_type* class_type);

} // namespace fe
