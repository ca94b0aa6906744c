// Symbols for people who look into the front end: one with all that is known of it, and how much memory they take.
#pragma once
#include <string>
#include <vector>
#include "frontend/il/text.h"
#include "frontend/symbols/symbol.h"

namespace fe {

//     symbol created: <class or struct> "S" #2 (3/8) file k.cl line 3 scope 5 local number 1
void db_symbol(const symbol* s, const char* label, int indent);
std::string symbol_name_text(const symbol* s, text_output_control out = {});         // N::S<int>::f
void db_decl_positions(const symbol* s);                 // where the parts of its declaration stand
std::vector<const symbol*> defined_instances(const symbol* of);          // (templates/) as they were needed
std::vector<const char*> template_parameter_names(const symbol* of);     // (templates/)
uint32_t print_symbol_table_statistics();                // gives the bytes

} // namespace fe
