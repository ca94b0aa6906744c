// The bases of a class.
#pragma once
#include "frontend/fe.h"

namespace fe {

void scan_base_specifiers();           // from ":" to the "{" of the class

} // namespace fe
