// What a translation unit has so far, as bytes, and back. record.h tells how records are kept, state.def what else.
#pragma once
#include <string>
#include "frontend/pch/byte_reader.h"
#include "frontend/pch/record.h"

namespace fe {

// The records that a unit has before its source is read.
record_set records_of_new_unit();

// Appends it to `bytes`. False: something can't be kept; `reason` tells what.
bool save_unit(const record_set& of_new_unit, std::string& bytes, std::string& reason);

// False: the unit didn't begin with the same records, and nothing was changed. The bytes belong to the unit afterwards:
// most records stay in them.
bool load_unit(byte_reader bytes, const record_set& of_new_unit);

} // namespace fe
