// The decoder: which instructions the expansions get for a program's text.
#include "sc/decode/function_state.h"

#include "sc/compute_shader.h"
#include "sc/core/retry.h"
#include "sc/il_translation.h"

using namespace sc;

namespace {

// If decoding is aborted, text still holds the instructions that came before the abort, while
// error and detail take the compiler's values. Both stay 0 after a complete run.
struct Decoded {
  std::string text;
  uint32_t error = 0;
  int32_t detail = 0;
};

// The instructions' names, with what they name: registers of literals (compared with a l) and labels.
Decoded Decode(const std::vector<uint32_t>& words, bool inlineCalls = true) {
  sctest::ComputeShader shader(4);
  Compiler& compiler = shader.compiler;
  // Bit 0 decides whether calls are replaced by the bodies of their functions; bit 1 is set either
  // way.
  compiler.retry->flags = inlineCalls ? 3 : 2;
  Decoded decoded;
  try {
    ILFunctionState state(words.data(), uint32_t(words.size()), &compiler);
    while (state.NextInstruction()) {
      const uint32_t opcode = state.inst.opcode;
      if (!decoded.text.empty()) decoded.text += ' ';
      // These two codes come from the decoder itself and not from the il:: opcodes, so their names
      // are spelled out here before the table is asked for the others.
      if (opcode == kLeaveSwitch) decoded.text += "leave_switch";
      else if (opcode == kEndCase) decoded.text += "end_case";
      else decoded.text += il::GetOpcodeRow(opcode).name;
      if (opcode == il::IL_case || opcode == il::IL_call || opcode == il::IL_func || opcode == il::IL_ret_dyn ||
          opcode == il::IL_endfunc)
        decoded.text += std::to_string(state.inst.data[0]);
    }
  } catch (const CompileAborted&) {
    // An abort carries no details that are used here: code and detail are read from the compiler,
    // which outlives the state that was being decoded. Any other exception passes through and
    // fails the test.
    decoded.error = compiler.errorCode;
    decoded.detail = compiler.errorDetail;
  }
  return decoded;
}

// Puts the header line of a compute program in front, so cases give only the body. A text that
// doesn't translate is reported, but its words are still returned and decoded.
std::vector<uint32_t> Words(const std::string& text) {
  const IlTranslation il("il_cs_2_0\n" + text);
  EXPECT_TRUE(il.good) << il.messages << text;
  return il.words;
}

}  // namespace

TEST(Decoder, SimplifiesControlFlow) {
  // In the case with a `default` in the middle, case 1 falls through `default` into case 2: it
  // gets mov, then copies of add and sub, then end_case. Case 2 keeps its own sub, and the body of
  // `default` follows once more behind case 3, again with the copied sub. A switch with nothing
  // but `default` gets a case 0 with a copy of the body.
  const struct {
    const char *text, *decoded;
  } cases[] = {
      {"mov r0, r1\nendmain\nend", "mov endmain"},
      {"mov r0, r1\nend", "mov endmain"},
      // Jumps: conditional ones are ifs, and nothing follows one.
      {"whileloop\nbreakc_relop(eq) r0, r1\nadd r0, r0, r1\nendloop\nend",
       "whileloop ifc break endif add endloop endmain"},
      {"whileloop\nif_logicalz r0\nbreak\nadd r0, r0, r1\nelse\ncontinue\nendif\nmov r0, r1\nbreak\nmov r1, r0\nendloop\nend",
       "whileloop if_logicalz break else continue endif endloop endmain"},
      {"if_logicalnz r0\nret_dyn\nmov r0, r1\nendif\nmov r2, r1\nret\nmov r3, r1\nend",
       "if_logicalnz ret_dyn0 endif mov endmain"},
      // What an if compares is known.
      {"def c0, 1.0, 0.0, 0.0, 0.0\nifc_relop(eq) c0, c0\nmov r0, r1\nelse\nadd r0, r0, r1\nendif\nsub r0, r0, r1\nend",
       "def mov sub endmain"},
      {"def c0, 1.0, 0.0, 0.0, 0.0\nifc_relop(ne) c0, c0\nmov r0, r1\nelse\nadd r0, r0, r1\nendif\nsub r0, r0, r1\nend",
       "def add sub endmain"},
      {"defb b1, 1\nwhileloop\nifnz b1\nbreak\nendif\nmov r0, r1\nendloop\nend",
       "defb whileloop break endloop endmain"},
      // Cases that fall through get a copy of the next; `default` comes last.
      {"switch r0\ncase 1\nmov r1, r0\ndefault\nadd r1, r1, r0\ncase 2\nsub r1, r1, r0\nbreak\ncase 3\nbreak\nendswitch\nend",
       "switch case1 mov add sub end_case case2 sub end_case case3 end_case add sub endswitch endmain"},
      {"switch r0\ncase 1\nif_logicalz r1\nbreak\nendif\nmov r1, r0\nbreak\nendswitch\nend",
       "switch case1 if_logicalz leave_switch endif mov end_case endswitch endmain"},
      {"switch r0\ndefault\nmov r1, r0\nendswitch\nend", "switch case0 mov end_case mov endswitch endmain"},
      {"whileloop\nswitch r0\ncase 1\ncontinue\ndefault\nbreak\nendswitch\nmov r1, r0\nbreak\nendloop\nend",
       "whileloop switch case1 continue end_case endswitch mov break endloop endmain"},
  };
  for (const auto& c : cases) EXPECT_EQ(c.decoded, Decode(Words(c.text)).text) << c.text;
}

TEST(Decoder, Functions) {
  // Function 9 calls 10, which isn't defined. As nothing calls 9, neither of the expected texts
  // contains it.
  const std::vector<uint32_t> words = Words(R"(call 7
callnz b0, 7
call_logicalz r0, 8
endmain
func 7
mov r0, r1
call 8
ret
endfunc
func 8
if_logicalz r0
ret
endif
add r0, r0, r1
ret
endfunc
func 9
call 10
ret
endfunc
end
)");
  // The number behind ret_dyn and endfunc is how many inlined calls lie around it: 8 called
  // through 7 stands at depth 2, and called from the main program at depth 1. Function 7 returns
  // only at its end, so it leaves no ret_dyn or endfunc of its own.
  const std::string eight = "if_logicalz ret_dyn2 endif add endfunc2 ", eightAbove = "if_logicalz ret_dyn1 endif add endfunc1 ";
  EXPECT_EQ("mov " + eight + "ifnz mov " + eight + "endif if_logicalz " + eightAbove + "endif endmain",
            Decode(words).text);
  // With calls kept, each function is decoded once, and the early return in 8 has depth 0, since
  // no inlined call surrounds it.
  EXPECT_EQ("call7 ifnz call7 endif if_logicalz call8 endif endmain func7 mov call8 ret "
            "func8 if_logicalz ret_dyn0 endif add ret",
            Decode(words, false).text);
}

TEST(Decoder, RefusesPrograms) {
  std::string doubling, deep;
  // Each function calls the next one twice, so inlining would need 2 copies of function 2, 4 of
  // function 3 and 2^30 of function 31. The last case expects this to decode without an error.
  for (int i = 1; i <= 30; ++i)
    doubling += "func " + std::to_string(i) + "\ncall " + std::to_string(i + 1) + "\ncall " + std::to_string(i + 1) +
                "\nret\nendfunc\n";
  // Detail is the label or macro number that the error is about; two functions that call each
  // other give -1 instead.
  const struct {
    std::string text;
    uint32_t error;
    int32_t detail;
  } cases[] = {
      {"call 3\nendmain\nend", SCFatalUndefinedLabel, 3},
      {"endmain\nfunc 3\nret\nendfunc\nfunc 3\nret\nendfunc\nend", SCFatalSecondFunction, 3},
      {"mcall(5) (), ()\nendmain\nend", SCFatalMacroCall, 5},
      {"call 1\nendmain\nfunc 1\ncall 2\nret\nendfunc\nfunc 2\ncall 1\nret\nendfunc\nend", SCFatalProgram, -1},
      {"call 1\nendmain\n" + doubling + "func 31\nret\nendfunc\nend", 0, 0},       // keeps its calls
  };
  for (const auto& c : cases) {
    const Decoded decoded = Decode(Words(c.text));
    EXPECT_EQ(c.error, decoded.error) << c.text;
    EXPECT_EQ(c.detail, decoded.detail) << c.text;
  }
  // Streams put together by hand: ends and an else without a beginning, a loop that isn't closed
  // or is closed by the wrong end, and a case outside of a switch.
  for (std::vector<uint32_t> body : {std::vector<uint32_t>{il::IL_endif}, {il::IL_else}, {il::IL_endloop}, {il::IL_endswitch},
                                     {il::IL_whileloop}, {il::IL_whileloop, il::IL_endswitch}, {il::IL_case, 1}}) {
    // Two words take the place of the program's header, so body[2] is the first instruction, which
    // the message below prints.
    body.insert(body.begin(), {0, 0x30200});
    EXPECT_EQ(uint32_t(SCFatalProgram), Decode(body).error) << body[2];
  }
}

// Wherever a stream ends, and whatever a word is: instructions or an error.
TEST(Decoder, StreamsFromOutside) {
  const std::vector<uint32_t> words = Words(R"(dcl_literal l0, 1, 2, 3, 4
switch r0
case 1
whileloop
mov r0, cb0[r1.x + 2]
breakc_relop(eq) r0, r1
endloop
default
call 1
endswitch
endmain
func 1
uav_raw_load_id(11)_cached r0, r1
ret
endfunc
end
)");
  // Tries each length from an empty stream to the whole one. The results don't matter: the test
  // holds as long as Decode comes back, with or without an error.
  for (uint32_t size = 0; size <= words.size(); ++size) Decode({words.begin(), words.begin() + size});
  // A fixed start and arithmetic that wraps at 32 bits give the same 20000 streams in each run, so
  // a failure can be repeated.
  uint32_t random = 1;
  for (int i = 0; i < 20000; ++i) {
    std::vector<uint32_t> changed = words;
    for (int k = 0; k < 2; ++k) {
      random = random * 1664525 + 1013904223;
      // The first two words, the header, stay as they are, so that the changes fall on
      // instructions and their operands.
      uint32_t& word = changed[2 + (random >> 8) % (words.size() - 2)];
      random = random * 1664525 + 1013904223;
      word = random & 1 ? word ^ 1u << (random >> 8) % 32 : changed[2 + (random >> 8) % (words.size() - 2)];
    }
    Decode(changed);
  }
}
