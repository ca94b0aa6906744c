// What single flags print, and what a level prints.
// RUN: %fe --db_ocl=-seq_number_lookup,-needed_flags,-normal_id_lookup,-fp_hex_string_to_float %s 2>&1 | FileCheck %s
// RUN: %fe --db_ocl=4 %s 2>&1 | FileCheck --check-prefix=LEVEL %s
// RUN: %fe --db_ocl=-dump_control_flow %s 2>&1 | FileCheck --check-prefix=FLOW %s
// RUN: %fe --db_ocl=-dump_decl_pos_info %s 2>&1 | FileCheck --check-prefix=PLACES %s
// RUN: echo 'namespace n { int f() { return 1; } }' >%t; %fe --opencl=0 --c++ --db_ocl=-needed_flags %t 2>&1 | \
// RUN:   FileCheck --check-prefix=SPACE --implicit-check-not='type <error type>' %s
// SPACE:     Setting needed on rout f
// CHECK:     Created seq lookup 0 for file {{.*}}traces.cl seq 1 line 1
// CHECK:     fp hex value: 80000000000000000000000000000000
// CHECK:     exponent=3
// CHECK:     Setting defined on rout k
// CHECK:     Normal lookup of o
// CHECK:     Start of set_needed_flags_at_end_of_file_scope
// CHECK:     Setting needed on rout __OpenCL_k_kernel
// CHECK:     Setting keep_in_il on rout __OpenCL_k_kernel
// CHECK:     Setting definition_needed on rout __OpenCL_k_kernel
// LEVEL:     {{^ *}}push, pp_if_stack_depth = 0
// LEVEL:     {{^ *}}Definition of macro twice:
// LEVEL:     {{^ *}}(1) x (need expanded form)
// LEVEL:     {{^ *}}raw text: ") + ("
// LEVEL:     {{^ *}}endif, pp_if_stack_depth = 0
// LEVEL:     {{^ *}}Linkage for i is none
// LEVEL:     {{^ *}}About to expand invocation of macro twice:
// LEVEL:     {{^ *}}expanded argument x: "0x10"
// LEVEL:     {{^ *}}Arguments scanned, about to do replacement of macro twice:
// LEVEL:     {{^ *}}Remaining source after expansion of macro twice (*rescan = TRUE):
// LEVEL-NEXT: {{^}}(0x10) + (0x10)
// LEVEL:     {{^ *}}Numeric token = "0x10", kind = hex
// LEVEL:     {{^ *}}precedence level = 13
// LEVEL:     {{^ *}}[1] Entering select_overloaded_function with max
// LEVEL:     {{^ *}}[1] determine_arg_match_level: match level = exact
// LEVEL:     {{^ *}}finished scanning body for k
// LEVEL:     {{^ *}}Removing function body for unused
// PLACES:    decl-pos info for function scope
// PLACES:    i <variable>, decl_position: {{[0-9]+}}/40
// PLACES-NEXT: specifiers range:  {{.*}}/36  --
// FLOW:      CF-0000    initialization of i (#2, line [[@LINE+8]]), parent #1
// FLOW:      CF-0001      goto end (#4, line [[@LINE+7]]), parent #3
// FLOW:      CF-0000    EOB (#5, line [[@LINE+6]]) for block #3, parent #1
// FLOW:      CF-0000    label "end" (#6, line [[@LINE+5]]), parent #1
#if 1
#define twice(x) (x) + (x)
#endif
static int unused(void) { return 1; }
kernel void jumps(global int* o) { int i = o[0]; if (i) goto end; o[1] = 0x1.8p3f; end:; }
kernel void k(global int* o) { o[0] = max(twice(0x10), o[0]); }
