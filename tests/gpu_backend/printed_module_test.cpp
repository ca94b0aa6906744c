// A module as the code generator prints it, from its text to the tokens that the shader compiler gets. A
// kernel is three pieces there: a wrapper, which the main block calls, a stub, and the body, an outlined
// macro.
#include <gtest/gtest.h>

#include "gpu_backend/il_program.h"
#include "sc/compute_shader.h"
#include "sc/core/retry.h"
#include "sc/decode/expansion.h"
#include "sc/il_translation.h"

namespace {

// The calls go from func 1024 over func 1025 to the macro 1026, which itself uses the macros 16383
// and 10. The macro with the outline mark has to become a function, and the two others are
// expanded in place. The main block calls nothing yet; the call of the kernel comes in when one
// kernel is printed.
const char kModule[] = R"(mdef(16383)_out(1)_in(2)
mov r0, in0
mov r1, in1
div_zeroop(infinity) r0.x___, r0.x, r1.x
mov out0, r0
mend
il_cs_2_0
dcl_cb cb0[15] ; Constant buffer that holds ABI data
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
;$$$$$$$$$$
endmain
;DEBUGSTART
.section	.debug_abbrev
;.align	4
;DEBUGEND
func 1024 ; __OpenCL_scale_kernel
dcl_max_thread_per_group 256
dcl_indexed_temp_array x0[10]
mov x0[6], cb0[8].x
mov r0.__z_, vThreadGrpIdFlat0.x
mov r1022.xyz0, vTidInGrp0.xyz
dcl_literal l9, 256, 1, 1, 0xFFFFFFFF
umin r1023.xyz0, r1022.xyzz, l9.w
dcl_cb cb1[2]
call 1025 ; __OpenCL_scale_stub
ret
endfunc ; __OpenCL_scale_kernel
;ARGSTART:__OpenCL_scale_kernel
;version:3:1:111
;device:lunden
;uniqueid:1024
;memory:uavprivate:0
;cws:256:1:1
;crs:1:2:3
;pointer:data:float:1:1:0:uav:11:4:RW:0:0
;function:1:1025
;memory:64bitABI
;reflection:0:float*
;ARGEND:__OpenCL_scale_kernel
mdef(1026)_out(0)_in(1)_outline ; scale
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l11, 0x3F800000, 0x00000000, 0x00000000, 0x00000000; f128:i128 10653532160
	uav_raw_load_id(11)_cached r33.x___, in0.x
	mcall(16383)(r33.x___), (r33.x, l11.x)
	mcall(10)(r33.x),(r33.x, r33.y) ;__umod_i32
	uav_raw_store_id(11) mem0.x___, in0.x, r33.x
	ret
mend ; scale
;ARGSTART:scale
;uniqueid:1026
;memory:compilerwrite
;printf_fmt:0:1:4:8:a:b %d;\n;
;warning:W002:Recoverable BE Error Detected!  
;ARGEND:scale
;DEBUGSTART
;DEBUGEND
func 1025 ; __OpenCL_scale_stub
	mcall(1026) (), (r1) ; scale
	ret
ret
endfunc ; __OpenCL_scale_stub
;ARGSTART:__OpenCL_scale_stub
;uniqueid:1025
;function:1:1026
;ARGEND:__OpenCL_scale_stub
;DEBUGSTART
.global@table:0
;DEBUGEND
mdef(10)_out(1)_in(2)
mov r0, in0
mov r1, in1
udiv r2.x, r0.x, r1.x
mov out0, r0
mend
;#DATASTART:16
;#i32:0:4:1:2:3:4294967295
;#DATAEND

end
)";

// Without comments: where those stand is of no interest here.
const char kExpanded[] = R"(il_cs_2_0
dcl_cb cb0[15]
dcl_literal l0, 0x00000004, 0x00000001, 0x00000002, 0x00000003
WRAPPERmov r1024, r1
call 1026
endmain
func 1024
WRAPPERmov r1024, r1
call 1026
ret
endfunc
func 1025
mov r1024, r1
call 1026
ret
ret
endfunc
func 1026
dcl_typeless_uav_id(11)_access(read_write)_stride(4)_length(4)
dcl_literal l10, 0x3F800000, 0x00000000, 0x00000000, 0x00000000
uav_raw_load_id(11)_cached r1025.x___, r1024.x
mov r1026, r1025.x
mov r1027, l10.x
mov r1029, r1026
mov r1030, r1027
div_zeroop(infinity) r1029.x___, r1029.x, r1030.x
mov r1028, r1029
mov r1025.x___, r1028
mov r1031, r1025.x
mov r1032, r1025.y
mov r1034, r1031
mov r1035, r1032
udiv r1036.x___, r1034.x, r1035.x
mov r1033, r1034
mov r1025.x___, r1033
uav_raw_store_id(11) mem0.x___, r1024.x, r1025.x
ret
ret_dyn
endfunc
end
)";

// The instructions of func 1024 before its call, as they come back from the disassembler: .xyz is
// filled up to .xyzz and 256 is written 0x00000100. They are expected twice, in func 1024 and in
// the main block, where the call of the kernel is expanded.
const char kWrapper[] = R"(dcl_max_thread_per_group 256
dcl_indexed_temp_array x0[10]
mov x0[6], cb0[8].x
mov r0.__z_, vThreadGrpIdFlat0.x
mov r1022.xyz0, vTidInGrp0.xyzz
dcl_literal l9, 0x00000100, 0x00000001, 0x00000001, 0xFFFFFFFF
umin r1023.xyz0, r1022.xyzz, l9.w
dcl_cb cb1[2]
)";

// The stream as text, without comments and indentation.
std::string listing(const SCExportTable& sc, const SCExpandResult& il) {
  std::string text;
  // The callback captures nothing, so the text reaches it through the handle. The line itself is
  // the first of the variable arguments.
  sc.SCDisassembleIl(&text, il.il, il.size, [](void* handle, const char*, const char*, va_list arguments) {
    std::string_view line = va_arg(arguments, const char*);
    line.remove_prefix(line.find_first_not_of(' '));
    if (line[0] != ';') static_cast<std::string*>(handle)->append(line);
    return uint32_t();
  });
  return text;
}

}  // namespace

TEST(PrintedModule, ReachesTheShaderCompiler) {
  auto program = parseZorilProgram(kModule);
  ASSERT_FALSE(program->parseError) << program->parseErrorMessage;
  ASSERT_EQ(program->kernelCount(), 1u);

  // Has to outlive the expansion, which reads its words through a pointer.
  const IlTranslation translation(program->getKernelStr(0));
  ASSERT_TRUE(translation.good) << translation.messages;
  SCExportTable exports;
  SCGetExportFunctions(&exports);
  SCExpandResult result{};
  // The expansion gets the memory for its result here, so the result is released with free at the
  // end, after the compiler state that reads it has done its work.
  const auto allocate = [](void*, uint32_t size) { return calloc(1, size); };
  exports.SCExpandIlMacros(nullptr, translation.words.data(), translation.words.size(), allocate, 0, &result);
  EXPECT_EQ(result.status, 0);
  // Each use of a macro gets registers of its own. For mcall(16383) the inputs r33.x and l11.x are
  // copied to r1026 and r1027, the body works on r1029 and r1030, and the output goes through
  // r1028 back to r1025, the new number of r33. The next call goes on at r1031.
  std::string expected = kExpanded;
  // Ends because kWrapper doesn't contain the word that it replaces.
  for (size_t at; (at = expected.find("WRAPPER")) != expected.npos;) expected.replace(at, 7, kWrapper);
  EXPECT_EQ(listing(exports, result), expected);

  sctest::ComputeShader shader(4);
  sc::Compiler& compiler = shader.compiler;
  // The chip, the retry state and the graph have to be there before the program is expanded into
  // them. The graph lies in the compiler's arena, so nothing here deletes it.
  compiler.CreateChip();
  compiler.retry->Init(&compiler);
  new (sc::OldIrArena(&compiler)) sc::IRCFG(&compiler);
  // The size is in bytes, and the state wants the number of 32-bit words.
  sc::ILFunctionState state(result.il, result.size / 4, &compiler);
  sc::ExpandILProgram(&state, &compiler);
  // UAV 11 is declared in the outlined macro alone, so finding it shows that the expansion got
  // through the calls to the body.
  EXPECT_TRUE(compiler.oldIr->uavs.At(11).kind);
  free(result.il);

  // The records are joined over two steps: 1024 lists 1025, which lists 1026. The compilerwrite,
  // the printf and the warning stand only in the last block, and still belong to the kernel. The
  // blanks at the end of the warning are dropped.
  const KernelMetadata md = program->getKernelMetadata(0);
  EXPECT_EQ(md.uniqueId, 1024u);
  EXPECT_EQ(md.compilerWrite, 1u);
  ASSERT_EQ(md.args.size(), 1u);
  EXPECT_EQ(md.args[0].typeName, "float*");
  ASSERT_EQ(md.printfs.size(), 1u);
  EXPECT_EQ(md.printfs[0].format, "a:b %d;\\n");
  EXPECT_EQ(md.warnings, std::vector<std::string>{"W002:Recoverable BE Error Detected!"});
  const uint32_t table[] = {1, 2, 3, ~0u};
  // 4294967295 has to keep all its 32 bits, as the last word of the table.
  EXPECT_EQ(program->getDataSegments().at(0).bytes, std::string((const char*)table, sizeof table));
}
