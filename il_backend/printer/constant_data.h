// The program's constant data as they stand at the end of its text:
//
//     ;#DATASTART:16
//     ;#float:0:4:1065353216:1073741824:1077936128:1082130432      type, offset, number of values, values
//     ;#DATAEND
#pragma once

#include "il_backend/module_info.h"

namespace llvm {
void writeConstantData(const ZORILModuleInfo&, const DataLayout&, std::string& text);
}
