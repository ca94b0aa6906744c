// What the work-items of a GPU kernel printed. Their program leaves the host the numbers of the formats and the arguments:
// vtc.h says how.
#pragma once

#include <string>
#include <vector>

#include "vtc.h"

// The text, work-item after work-item. `partBytes` is the size of each one's part of the buffer.
std::string textOfPrintfBuffer(const std::string& buffer, size_t partBytes, const std::vector<PrintfRecord>& formats);
