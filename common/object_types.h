// Images, events and the like are pointers to structures that nobody defines: "struct._image2d_t". A program's own
// structures can be called much like them.
#pragma once

#include <string_view>

// "image2d_t" of "struct._image2d_t" and of SPIR's "opencl.image2d_t"; "" of other names. A second structure of a name
// has a number behind it: "struct._image2d_t.12".
std::string_view objectTypeName(std::string_view structure);
