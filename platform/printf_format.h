// OpenCL's formats for the printf of C, which knows no vectors and has other sizes:
//
//     "%v4hlf|%d"     "%f,%f,%f,%f|%d"        a long has 64 bits on every host: "%ld" is "%lld"
#pragma once

#include <string>
#include <string_view>

namespace host {

std::string printfFormat(std::string_view opencl);

}  // namespace host
