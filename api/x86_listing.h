// x86 machine code as assembly text, one instruction a line.
#pragma once

#include <string>
#include <string_view>

std::string listX86Code(std::string_view code);
