// Which build runs: bytes that the linker computed from all of the program or library that this code is in. Empty when
// it was told not to.
#pragma once

#include <string>

std::string buildId();
