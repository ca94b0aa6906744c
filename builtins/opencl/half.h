// Halves as bits, by the functions of common/half.cl.
#pragma once

#include "opencl/opencl.h"

enum { NEAREST, ZERO, UP, DOWN };

CONST float __half_to_f32(ushort h);
CONST ushort __half_rte_f32(float x);
CONST ushort __half_rtz_f32(float x);
CONST ushort __half_rtp_f32(float x);
CONST ushort __half_rtn_f32(float x);
CONST ushort __half_rte_f64(double x);
CONST ushort __half_rtz_f64(double x);
CONST ushort __half_rtp_f64(double x);
CONST ushort __half_rtn_f64(double x);
