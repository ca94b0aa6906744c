/*
 * Parses whole modules and single metadata or data blocks, and checks the program that comes out:
 * kernels, functions, argument records, data segments, debug blocks and the text printed back. The
 * larger tests share kProgram, and their expected positions and sizes hang on its exact lines.
 * Tests of single metadata lines wrap them with block() and mostly read the record through
 * readBlock(). Unreadable text has to show in parseError, and what was read before it may stay in
 * the program. The test with damaged text asks only that each step gets to its end.
 */
#include "gpu_backend/il_program.h"
#include "random_cases.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <sstream>

namespace {

// Positions count lines from 0, with the comment behind func or endfunc as a line of its own. The
// first macro takes 0 to 2, il_cs_2_0 to endmain 3 to 6, func 1026 with its comment 7 and 8 and
// the label 9, so the code of helper starts at 10. A line added near the top shifts the numbers in
// the first test.
const char kProgram[] = R"(mdef(16383)_out(1)_in(2)
mov r0, in0
mend
il_cs_2_0
dcl_cb cb0[15]
;$$$$$$$$$$
endmain
func 1026 ;helper
;.func_begin:helper
ret
endfunc ;helper
func 1024 ;__OpenCL_add_kernel
	
mov r0, r1 ; a note
call 1026
endfunc ;__OpenCL_add_kernel
func 1025 ;__OpenCL_sub_kernel ;again
call 1026
endfunc ;__OpenCL_sub_kernel
mdef(7)_out(1)_in(1);scale
mul out0, in0, in0
mend;scale
mdef(8)_out(1)_in(1)
mov out0, in0
mend
;ARGSTART:__OpenCL_add_kernel
;version:3:1:111
;device:lunden
;uniqueid:1024
;memory:private:16
;function:2:1026:99
;pointer:out:float:1:1:0:uav:11:4:RW:0:0:0
;value:n:i32:1:1:16
;reflection:0:float*
;reflection:1:unsigned  int
;constarg:1:n
;printf_fmt:5:1:4:9:a:b;%d\n;
;crs:1:2:3
;cws:64:1:1
;ARGEND:__OpenCL_add_kernel
;ARGSTART:helper
;uniqueid:1026
;memory:private:8
;memory:compilerwrite
;ARGEND:helper
;#DATASTART:8
;#x:4:2:255:1
;#DATAEND
;#DATASTART:3:2
;#a b:0:3:7:300:9
;#DATAEND:3
end
)";

std::string block(const std::string& lines) { return ";ARGSTART:k\n" + lines + "\n;ARGEND:k\n"; }

// The text has a metadata block but no function k, so the record is asked of the first block and
// not of a kernel.
KernelMetadata readBlock(const std::string& lines) {
  auto program = parseZorilProgram(block(lines));
  EXPECT_FALSE(program->parseError) << lines;
  return program->getFirstBlockMetadata();
}

// The record's contents depend on the kind of argument; as plain words, all kinds can be compared
// in the same way.
std::vector<uint32_t> words(const KernelArgMetadata& arg) {
  return {std::begin(arg.record.as.words), std::end(arg.record.as.words)};
}

}  // namespace

TEST(ILProgram, LinksKernelsFunctionsAndMetadata) {
  auto program = parseZorilProgram(kProgram);
  ASSERT_FALSE(program->parseError) << program->parseErrorMessage;
  ASSERT_EQ(program->kernelCount(), 2u);
  // Kernels are counted apart from functions: helper is functions[0], so kernel 0 is functions[1].
  EXPECT_EQ(program->getKernelName(0), "__OpenCL_add_kernel");
  EXPECT_EQ(program->main->codeStart, 6u);
  EXPECT_EQ(program->functions[0]->codeStart, 10u);
  EXPECT_EQ(program->functions[0]->labels.at(";.func_begin"), 12u);
  EXPECT_EQ(program->functions[1]->codeStart, 16u);
  ASSERT_EQ(program->functions.size(), 4u);  // the named macro is a function
  EXPECT_EQ(program->functions[3]->number, 7u);
  EXPECT_EQ(program->macros.size(), 1u);

  // The kernel's record takes in that of helper: the private size is 16 + 8 = 24, and
  // compilerWrite is set in helper's block alone. The ;function line also lists 99, which no
  // function here has, and that must do no harm.
  KernelMetadata md = program->getKernelMetadata(0);
  EXPECT_EQ(md.kernelName, "__OpenCL_add_kernel");
  EXPECT_EQ(md.uniqueId, 1024u);
  EXPECT_EQ(md.privateSize, 24u);  // with the callee's
  EXPECT_EQ(md.compilerWrite, 1u);
  ASSERT_EQ(md.args.size(), 2u);
  EXPECT_EQ(md.args[0].typeName, "float*");
  EXPECT_EQ(md.args[1].typeName, "unsigned int");
  EXPECT_EQ(md.args[1].record.isConst, 1);
  ASSERT_EQ(md.printfs.size(), 1u);
  // The format may hold colons and semicolons itself; only the semicolon at its end is dropped.
  EXPECT_EQ(md.printfs[0].format, "a:b;%d\\n");
  EXPECT_EQ(md.printfs[0].argSizes, (std::vector<uint32_t>{4, 9}));

  auto segments = program->getDataSegments();
  ASSERT_EQ(segments.size(), 2u);
  // ;#x:4:2:255:1 puts two values at offset 4 of eight bytes, and the rest stays zero. In the next
  // segment 300 becomes 300 - 256 = 44, octal 54.
  EXPECT_EQ(segments[0].bytes, std::string("\0\0\0\0\377\1\0\0", 8));
  EXPECT_EQ(segments[1].id, 3u);
  EXPECT_EQ(segments[1].bytes, "\7\54");  // cut to bytes; the third lies outside
}

TEST(ILProgram, PrintsOneKernelAlone) {
  auto program = parseZorilProgram(kProgram);
  // The marker line of dollar signs gives way to a call of the kernel. Only what the kernel calls
  // comes along, so the other kernel and the named macro are gone, while the unnamed mdef(8)
  // stays. Metadata and data are left out, and comments move to lines of their own.
  EXPECT_EQ(program->getKernelStr(0), R"(mdef(16383)_out(1)_in(2)
mov r0, in0
mend
il_cs_2_0
dcl_cb cb0[15]
call 1024
endmain
func 1024
;__OpenCL_add_kernel
mov r0, r1 
; a note
call 1026
endfunc 
;__OpenCL_add_kernel
func 1026
;helper
;.func_begin:helper
ret
endfunc 
;helper
mdef(8)_out(1)_in(1)
mov out0, in0
mend
end
)");
  const std::string whole = program->getProgramText();
  // The text of the whole program keeps the marker and the functions in their order, with no
  // kernel chosen.
  EXPECT_NE(whole.find("\n;$$$$$$$$$$\nendmain\nfunc 1026\n"), whole.npos);
}

TEST(ILProgram, ReadsEveryKindOfArgument) {
  const struct {
    const char* line;
    // Words don't follow the order of the line: a value's type comes last, and the 0 or 1 of a
    // sampler is stored inverted. The flags behind a pointer's access take one byte each and
    // become 0 or 1, so 0:1:7 gives 0x010100.
    std::vector<uint32_t> expected;  // the kind, then its words
  } cases[] = {
      {";sampler:s:3:0:16", {1, 3, 1, 16}},
      {";sampler:s:3:1:16", {1, 3, 0, 16}},
      {";image:i:2D:RO:5:1:32", {2, 5, 1, 32, 1, 0x00000001}},
      {";image:i:1DA:WO:5:1:32", {2, 5, 1, 32, 2, 0x00010001}},
      {";image:i:1D:RW:5:1:32", {2, 5, 1, 32, 3, 0x00000100}},
      {";image:i:1DB:RW:5:1:32", {2, 5, 1, 32, 3, 0x01000001}},
      {";image:i:3D:RW:5:1:32", {2, 5, 1, 32, 3, 0}},
      {";counter:c:32:7:1:48", {3, 1, 7, 1, 48}},
      {";value:v:i64:2:1:16", {4, 2, 1, 16, 5}},
      {";pointer:p:i8x:4:1:0:g:9:16", {5, 1, 1, 0, 9, 16, 2, 1, 3}},
      {";pointer:p:struct:4:1:0:flat:9:16:RO", {5, 1, 1, 0, 9, 16, 15, 13, 1}},
      {";pointer:p:i1:4:1:0:uc:9:16:WO:1:0", {5, 1, 1, 0, 9, 16, 1, 12, 2, 0x000001}},
      {";pointer:p:i1:4:1:0:l:9:16:RW:0:1:7", {5, 1, 1, 0, 9, 16, 1, 3, 3, 0x010100}},
      {";sema:s:2:1:16", {6, 2, 1, 16}},
      {";queue:q:queue_t:1:1:16:g", {7, 1, 1, 16, 18, 1}},
  };
  for (const auto& c : cases) {
    KernelMetadata md = readBlock(c.line);
    ASSERT_EQ(md.args.size(), 1u) << c.line;
    std::vector<uint32_t> expected(c.expected.begin() + 1, c.expected.end());
    // Filled up with zeros, so that words which a kind doesn't use are checked to be zero too.
    expected.resize(9);
    EXPECT_EQ(md.args[0].record.argKind, c.expected[0]) << c.line;
    EXPECT_EQ(words(md.args[0]), expected) << c.line;
  }
}

TEST(ILProgram, FoldsLinesIntoOneRecord) {
  // A uniqueid of 0 counts as none, and once 9 is set, 7 doesn't replace it.
  EXPECT_EQ(readBlock(";uniqueid:0\n;uniqueid:9\n;uniqueid:7").uniqueId, 9u);
  // Held at the greatest signed 32-bit number instead of turning negative.
  EXPECT_EQ(readBlock(";uavid:4294967295").uavId, 2147483647u);
  // Repeated sizes add up: local 16 + 16 = 32, and uavprivate 8 with hwprivate 4 makes 12. A hint
  // with two numbers leaves the third at 0.
  KernelMetadata md = readBlock(
      ";memory:local:16\n;memory:local:16\n;memory:uavprivate:8\n;memory:hwprivate:4\n;memory:hwlocal:64\n"
      ";memory:64bitABI\n;wsh:8:4\n;version:2\n;error:E006:Kernel  Arg 007\n;warning:W1:w\n;vth:float 4\n"
      ";enqueue_kernel:2\n;reflection:5:int\n;printf_fmt:1:0:3:123;\n;printf_fmt:2:0:0:;");
  EXPECT_EQ(md.localSize, 32u);
  EXPECT_EQ(md.hwPrivateSize, 12u);
  EXPECT_EQ(md.hwLocalSize, 64u);
  EXPECT_EQ(md.otherFlag, 1u);
  EXPECT_FALSE(md.hasReqdWorkGroupSize);
  EXPECT_TRUE(md.hasWorkGroupSizeHint);
  EXPECT_EQ(md.workGroupSizeHint[1], 4u);
  EXPECT_EQ(md.workGroupSizeHint[2], 0u);
  // Messages are put together again from their tokens: two blanks become one, and 007 is read as a
  // number and comes out as 7.
  EXPECT_EQ(md.errors, std::vector<std::string>{"E006:Kernel Arg 7"});
  EXPECT_EQ(md.warnings, std::vector<std::string>{"W1:w"});
  EXPECT_EQ(md.vecTypeHint, "float4");
  EXPECT_TRUE(md.enqueuesKernel);
  ASSERT_EQ(md.printfs.size(), 2u);
  EXPECT_EQ(md.printfs[0].format, "123");
  EXPECT_EQ(md.printfs[1].format, "");
}

// What an argument is called is the front end's business.
TEST(ILProgram, NamesMayBeAnything) {
  const KernelMetadata md = readBlock(
      ";pointer::struct:1:1:0:uav:11:4:RW:0:0\n;value:n:i32:1:1:16\n"
      ";reflection:0:ns::A<'x', {}>  *;\n;reflection:1:");
  // An empty name still makes an argument. The reflection lines find theirs by index, so they work
  // without one.
  ASSERT_EQ(md.args.size(), 2u);
  EXPECT_EQ(md.args[0].name, "");
  EXPECT_EQ(md.args[0].typeName, "ns::A<'x', {}> *");
  EXPECT_EQ(md.args[1].typeName, "");
}

// A value takes as many bytes as its type has.
TEST(ILProgram, DataHasTheSizeOfItsType) {
  using namespace std::string_literals;
  // A line gives type, offset, count and values. The bits of a half are given as those of a float:
  // 1065353216 is 1.0 and becomes 0x3c00, 864026624 is the smallest half above zero and becomes 1.
  // The double at offset 4 would end at 12 of 8 bytes, so nothing of it is written. Values may go
  // on in the next line, one that is no number counts as 0, and those not given stay 0.
  const struct {
    const char* line;
    // Needs the s suffix, since a plain literal would end at its first zero byte.
    std::string bytes;
  } cases[] = {
      {"float:0:2:1065353216:3212836864", "\0\0\x80\x3f\0\0\x80\xbf"s},
      {"i16:2:3:258:65535:7", "\0\0\2\1\xff\xff\7\0"s},
      {"i64:0:1:18446744073709551614", "\xfe\xff\xff\xff\xff\xff\xff\xff"s},
      {"double:4:1:4607182418800017408", "\0\0\0\0\0\0\0\0"s},  // the announced size holds
      {"half:0:4:1065353216:3347046400:864026624:2139095040", "\0\x3c\xff\xfb\1\0\0\x7c"s},
      {"i8:6:1:255", "\0\0\0\0\0\0\xff\0"s},
      {"struct:0:8:1:0:0:0:2:0:0:0", "\1\0\0\0\2\0\0\0"s},
      {"i8 : 0:8:1:2: 3 :x\n:5:6", "\1\2\3\0\5\6\0\0"s},
      {"i32:0:1 <uninitalized constant>", "\0\0\0\0\0\0\0\0"s},
  };
  for (const auto& c : cases) {
    auto program = parseZorilProgram(";#DATASTART:8\n;#"s + c.line + "\n;#DATAEND\n");
    ASSERT_FALSE(program->parseError) << c.line;
    EXPECT_EQ(program->getDataSegments().at(0).bytes, c.bytes) << c.line;
  }
}

TEST(ILProgram, RefusesWhatItCannotRead) {
  const std::string function = "func 1 ;f\nret\nendfunc ;f\n";
  // A run of functions is kept or dropped as a whole. Text that can neither continue nor end the
  // run leaves 0 functions, even if the first one was complete; an error in a later block leaves
  // the 1 already read. So parseError doesn't mean an empty program.
  const struct {
    std::string text;
    size_t functions;  // that stay
  } cases[] = {
      {"", 0},
      {" \n end \n", 0},
      {"il_cs_3_0\nret\nendmain\n", 0},
      {"il_cs_2_0\nret\nendmain \n", 0},
      {"il_cs_2_0\n;\nendmain\n", 0},
      {function + "!", 0},                        // the run is not over
      {function + "il_cs_2_0\nret\n", 1},         // it is
      {function + "func 2 ;g\nendfunc ;g\n", 0},  // no body
      {function + block(";memoryx:1"), 1},
      {function + block(";nothing:1"), 1},
      {function + block(";error:E1:a:b"), 1},
      {function + block(";pointer:p:i8:1:1:0:g:9:4:RW:1"), 1},  // volatile without restrict
      {function + block(";uniqueid:x"), 1},
      {function + block(";value:n:i32:1:1"), 1},
      {function + block(";printf_fmt:1"), 1},
      {function + block(";crs:1:1:1"), 1},
      {function + ";#DATASTART:8\n;#x:4:-1\n;#DATAEND\n", 1},
      {function + ";#DATASTART:8\n;#DATAEND\n", 1},
  };
  for (const auto& c : cases) {
    auto program = parseZorilProgram(c.text);
    EXPECT_TRUE(program->parseError) << c.text;
    EXPECT_EQ(program->functions.size(), c.functions) << c.text;
  }
}

TEST(ILProgram, ReadsDebugBlocksByLine) {
  auto program =
      parseZorilProgram(";DEBUGSTART first\n  .byte 1\n \n  \n;DEBUGEND x\n;DEBUGSTART\n;DEBUGEND\n");
  ASSERT_FALSE(program->parseError);
  ASSERT_EQ(program->debugBlocks.size(), 2u);
  // The rest of the DEBUGSTART line is the first statement, and what follows DEBUGEND is dropped.
  // A line of a single blank is dropped as well, while one of two blanks stays.
  EXPECT_EQ(program->debugBlocks[0]->statements,
            (std::vector<std::string_view>{" first", "  .byte 1", "  "}));
  EXPECT_TRUE(program->debugBlocks[1]->statements.empty());
}

// The input is its own expected output, below a header line. Both samplers are needed: the record
// holds their flag inverted, and the dump has to turn it back.
TEST(ILProgram, DumpsMetadataAsItWasWritten) {
  const std::string lines =
      ";version:3:1:111\n;device:lunden\n;error:E1:two "
      "words\n;memory:local:64\n;memory:gws\n;limitgroupsize\n"
      ";sampler:s:3:0:16\n;sampler:s:3:1:16\n;image:i:2D:RO:5:1:32\n;reflection:0:unsigned "
      "int\n;constarg:0:a\n"
      ";pointer:out:float:1:1:0:uav:11:4:RW:0:0:0\n;printf_fmt:5:1:4:2:%d";
  std::ostringstream out;
  parseZorilProgram(block(lines))->dump(out);
  EXPECT_EQ(out.str(), "MD Block: k\n" + lines + "\n");
}

// There is nothing to compare: the test passes if parsing, printing and reading the records come
// to an end on each text. Messages go to the captured stream so that they don't fill the log.
TEST(ILProgram, SurvivesDamagedText) {
  testing::internal::CaptureStderr();
  const std::string text = kProgram;
  for (uint32_t seed : RandomCases(3000)) {
    std::mt19937 random(seed);
    // Cuts the text at a random place, the whole length included, and then makes up to three
    // changes: a random byte, or a piece replaced by another piece of the module, which keeps many
    // words readable and so gets deeper into the parser.
    std::string damaged = text.substr(0, random() % (text.size() + 1));
    for (int i = random() % 4; i-- && !damaged.empty();) {
      const size_t at = random() % damaged.size(), length = random() % 20;
      if (random() % 2)
        damaged[at] = char(random());
      else
        damaged.replace(at, length, text, random() % text.size(), random() % 20);
    }
    auto program = parseZorilProgram(damaged);
    for (uint32_t i = 0; i < program->kernelCount(); i++)
      program->getKernelStr(i), program->getKernelMetadata(i);
    program->getProgramText();
    // A large block isn't wrong, only slow.
    if (std::all_of(program->dataBlocks.begin(), program->dataBlocks.end(),
                    [](auto* b) { return b->number < 1000; }))
      program->getDataSegments();
  }
  testing::internal::GetCapturedStderr();
}

// The announced size is memory that the text doesn't have to fill.
TEST(ILProgram, RefusesHugeData) {
  const auto isRefused = [](std::initializer_list<const char*> sizes) {
    std::string text;
    for (const std::string size : sizes) text += ";#DATASTART:3:" + size + "\n;#a b:0:3:7:300:9\n;#DATAEND:3\n";
    return parseZorilProgram(text + "end\n")->parseError;
  };
  // The sizes of all blocks count together: 200000000 bytes pass alone, but two such blocks are
  // refused.
  EXPECT_FALSE(isRefused({"200000000"}));
  EXPECT_TRUE(isRefused({"4000000000"}));
  EXPECT_TRUE(isRefused({"200000000", "200000000"}));
}
