// A constant of C++ belongs to its file, unless "extern" or a linkage stands in front.
// RUN: %fe --il --opencl=0 --c++ %s | FileCheck %s
const int own = 1, *p = &own;
extern "C" const int shared = 2;
extern "C" { const int listed = 3, *q = &listed; }
// CHECK: variable own: const int, static, static init: 1
// CHECK: variable shared: const int, unspecified, static init: 2
// CHECK: variable listed: const int, static, static init: 3
