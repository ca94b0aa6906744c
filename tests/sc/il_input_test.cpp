// IL programs that can't be, or hardly can: what a compile answers, and that it ends.
#include <ctime>

#include "random_cases.h"
#include "sc/core/pipeline.h"
#include "sc/families.h"
#include "sc/il/layout.h"
#include "sc/il_translation.h"
#include "sc/oldir/passes.h"
#include "sc/random_il.h"
#include "sc/table_client.h"

using namespace sc;

namespace {

bool always(Compiler*) { return true; }
const PipelineStep kOldIrSteps[] = {
    {"expand IL", always, true, ExpandIL}, {"take jumps out of ifs", always, true, LowerJumps},
    {"link values to their definitions", always, true, LinkValues}, {}};

struct IlClient : sctest::TableClient {
  explicit IlClient(uint32_t family = 4) : TableClient(kChipFamilies[family].chipId) {
    Create();
    compiler()->pipeline = kOldIrSteps;
  }
  ~IlClient() { Destroy(); }

  uint32_t Compile(const std::vector<uint32_t>& words) {
    source.il = words.data();
    source.ilSize = uint32_t(4 * words.size());
    return TableClient::Compile();
  }
  uint32_t CompileText(const std::string& text) {
    const IlTranslation translation("il_cs_2_0\n" + text + "\nend\n");
    EXPECT_TRUE(translation.good) << translation.messages << text.substr(0, 500);
    return Compile(translation.words);
  }
};

std::string Repeat(const std::string& text, int count) {
  std::string all;
  while (count--) all += text;
  return all;
}

}  // namespace

TEST(IlInput, Errors) {
  const struct {
    const char* text;
    uint32_t error;
  } cases[] = {
      {"call 7\nendmain", 23},
      {"call 7\nendmain\nfunc 7\nret\nendfunc\nfunc 7\nret\nendfunc", 24},
      {"mcall(5)(r0), (r1)", 25},
      {"mov r0, l9", 22},
      {"dcl_literal l1, 1, 2, 3, 4\ndcl_literal l1, 1, 2, 3, 4", 0},
      {"dcl_literal l1, 1, 2, 3, 4\ndcl_literal l1, 1, 2, 3, 5", 30},
      {"lds_load_id(4) r0.x, r1.x", 31},
      {"gds_load_id(4) r0.x, r1.x", 0},
      {"receivelane r0, r1, r2, r3, r4", 32},
      {"dcl_wavesize 64\nreceivelane r0, r1, r2, r3, r4", 0},
      {"dcl_wavesize 32\nreceivelane r0, r1, r2, r3, r4", 32},
      // Functions that call each other
      {"call 1\nendmain\nfunc 1\ncall 2\nret\nendfunc\nfunc 2\ncall 1\nret\nendfunc", 4},
  };
  for (const auto& c : cases) EXPECT_EQ(c.error, IlClient().CompileText(c.text)) << c.text;
  for (uint32_t family = 1; family <= kFamilyCount; ++family)
    EXPECT_EQ(family == 1 ? 18u : 0u, IlClient(family).CompileText("dcl_lds_id(1) 32776")) << family;
}

// Constructs without their other end, and large numbers
TEST(IlInput, Limits) {
  for (const char* text : {"endif", "else", "endloop", "endswitch", "if_logicalnz r0.x\nendloop", "whileloop\nendif",
                           "if_logicalnz r0.x", "whileloop"})
    EXPECT_EQ(4u, IlClient().CompileText(text)) << text;
  const uint32_t r0 = il::RegisterTypeBits(4);
  for (uint32_t number : {4096u, 0xFFFFu, 0x7FFFFFFFu, 0xFFFFFFFFu})
    for (uint32_t opcode = 1; opcode < il::kOpcodeCount; ++opcode) {
      IlClient().Compile({0, 0x30200, opcode, number, number, number, number, number, il::IL_end});
      IlClient().Compile({0, 0x30200, opcode | number << 16, r0, r0, r0, number, r0, r0, r0, il::IL_end});
    }
}

TEST(IlInput, LargePrograms) {
  const std::clock_t start = std::clock();       // of the processor: the machine may be busy
  const std::string ifs = Repeat("if_logicalnz r0.x\n", 100000) + Repeat("endif\n", 100000);
  const std::string loops = Repeat("whileloop\n", 100000) + Repeat("endloop\n", 100000);
  std::string calls = "call 1\nendmain\n", cases = "iadd r0, r0, r1\n";
  for (int i = 1; i <= 30; ++i) {
    const std::string next = "call " + std::to_string(i + 1) + "\n";
    calls += "func " + std::to_string(i) + "\n" + (i < 30 ? next + next : "") + "ret\nendfunc\n";
    cases = "switch r0.x\ncase 0\n" + cases + "case 1\n" + cases.substr(0, i == 1 ? 20 : 0) + "default\nendswitch\n";
  }
  for (const std::string* text : std::initializer_list<const std::string*>{&ifs, &loops, &calls, &cases}) {
    IlClient client;
    const uint32_t error = client.CompileText(*text);
    EXPECT_TRUE(!error || error == 4) << error << text->substr(0, 50);
    uint64_t bytes = 0;
    for (uint32_t size : client.sizes) bytes += size;
    EXPECT_LT(bytes, 4000u * text->size() + 100000000) << text->substr(0, 50);
  }
  EXPECT_LT(std::clock() - start, 60 * CLOCKS_PER_SEC);
}

// Whatever the stream holds, nothing is read behind its end and all memory returns.
TEST(IlInput, RandomStreams) {
  for (uint32_t seed : RandomCases(1500)) {
    std::mt19937 random(seed);
    const IlTranslation good(random_il::Program(seed % 50).Text(false));
    std::vector<uint32_t> words = good.words;
    if (seed % 3) words.resize(3 + random() % (words.size() - 3));
    for (uint32_t i = seed % 5; i; --i) {
      uint32_t& word = words[2 + random() % (words.size() - 2)];
      switch (random() % 4) {
        case 0: word = random(); break;
        case 1: word ^= 1u << random() % 32; break;
        case 2: word = words[random() % words.size()]; break;
        case 3: word = random() % il::kOpcodeCount; break;
      }
    }
    words.shrink_to_fit();
    const uint32_t error = IlClient(1 + seed % 7).Compile(words);
    EXPECT_LE(error, 34u);
  }
}
