// A template is read once where it is defined, so that it needn't be used for its errors to show.
//
//     template <class T> struct A { T x; strnig name; };      "strnig" is undefined, whatever T is
//
// For this reading each parameter stands for an error that was reported before. Nothing is said of what depends on it,
// as nothing is said of what follows from other errors.
#pragma once
#include "frontend/templates/template_info.h"

namespace fe {

void check_definition(template_symbol_supplement& class_template);

bool reads_for_errors_alone(const il_type* class_type);  // it, or the class around it


// Is something in the type an error, or a class that is read for its errors alone?
bool depends_on_error(il_type* type);

} // namespace fe
