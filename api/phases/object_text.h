// Object images on their way through the phases, which pass texts: an encoding without zero bytes.
//
//     00 -> AA 55      AA -> AA AA      any other byte -> itself
#pragma once

#include <string>
#include <string_view>

std::string encodeObjectImage(std::string_view image);
std::string decodeObjectImage(std::string_view text);  // drops AA and what follows it when it is neither pair
