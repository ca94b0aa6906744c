// IL text to binary tokens.
#pragma once
#include "sc/interface/export_table.h"

namespace sc::il {

// Translates the whole text and hands the tokens to the client's deliver_output, also when the text had
// errors: what was written before and after them. True when it had none.
//   flagA  1: the text declares inputs or outputs or defines macros, is no vertex or pixel shader, or asks
//          for IEEE rules
//   flagB  1: the text reads the fog register
bool SCTranslateIlText(const xlt_source* source, const xlt_client_callbacks* callbacks, uint8_t* flagA, uint8_t* flagB);

}  // namespace sc::il
