// IL programs as machine code of the GPU families, where a text case would be too long.
#include <gtest/gtest.h>

#include "tools/gpu_kernel.h"

namespace {

std::string RunLong(uint32_t family, const std::string& body, const char* argument) {
  const std::string text = R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_cb cb1[1]
dcl_typeless_uav_id(11)_stride(4)_length(4)_access(read_write)
dcl_literal l0, 0, 1, 3, 4
imad r0.x___, vAbsTidFlat.x, l0.w, cb1[0].x
uav_raw_load_id(11) r1.x___, r0.x
)" + body + R"(
uav_raw_store_id(11) mem0.x___, r0.x, r1.x
endmain
end
)";
  std::vector<Argument> memory = {Argument(argument)};
  GpuKernel kernel(family, text, "-O0");
  EXPECT_GT(kernel.code().size(), 40000u);
  kernel.run(memory, {4, 1, 1}, {4, 1, 1});
  return memory[0].text();
}

constexpr uint32_t kSteps = 16000;

std::string LongBody() {
  std::string text;
  for (uint32_t i = 0; i < kSteps; ++i) text += "imul r1.x___, r1.x, l0.z\niadd r1.x___, r1.x, l0.y\n";
  return text;
}

}  // namespace

// A branch reaches 32,767 words.
TEST(GpuPrograms, BranchesOverMuchCode) {
  uint32_t expected[2] = {1, 0};
  for (uint32_t i = 0; i < kSteps; ++i) expected[0] = 3 * expected[0] + 1;
  for (uint32_t i = 0; i < 2 * kSteps; ++i) expected[1] = 3 * expected[1] + 1;
  const std::string once = std::to_string(expected[0]), twice = std::to_string(expected[1]);
  for (uint32_t family : {1, 7}) {
    EXPECT_EQ("u32[]:" + once + ",5," + once + ",7",
              RunLong(family, "ilt r2.x___, r1.x, l0.z\nif_logicalnz r2.x\n" + LongBody() + "endif", "u32[]:1,5,1,7"));
    EXPECT_EQ("u32[]:0," + twice + ",0,0",
              RunLong(family, "mov r3, r1\nmov r1, l0.x\nwhileloop\nige r2.x___, l0.x, r3.x\nbreak_logicalnz r2.x\n" + LongBody() +
                              "isub r3.x___, r3.x, l0.y\nendloop", "u32[]:0,2,0,0"));
  }
}

// Neighbouring lanes take different images, counted from the number in the instruction.
TEST(GpuPrograms, LanesChooseImages) {
  const std::string head = R"(il_cs_2_0
dcl_num_thread_per_group 4
dcl_cb cb1[4]
dcl_raw_uav_id(0)
dcl_uav_id(2)_type(2d)_fmtx(uint)
dcl_uav_id(3)_type(2d)_fmtx(uint)
dcl_literal l0, 0, 1, 2, 4
iand r1, vAbsTidFlat.x, l0.y
mov r2, l0.x
)", tail = "\nimul r0.x, vAbsTidFlat.x, l0.w\niadd r0.x, r0.x, cb1[0].x\nuav_raw_store_id(0) mem0.x, r0.x, r3.x\nendmain\nend\n";
  const struct {
    const char *il, *result;
  } cases[] = {
      {"resinfo_ext_resource(5)_uint_resourcetype(2d)_non_uniform_res_idx r3, r2, r1, r1", "u32[]:2,3,2,3"},
      {"load_ext_resource(5)_resourcetype(2d)_non_uniform_res_idx r3, r2, r1, r1", "u32[]:7,9,7,9"},
      {"uav_load_ext_id(2)_type(2d)_fmt(uint)_non_uniform_res_idx r3, r2, r1", "u32[]:5,6,5,6"},
      {"load_descriptor_non_uniform_res_idx imgDesc0, r1\nload_ext_resourcetype(2d)_non_uniform_res_idx r3, r2, imgDesc0, r1",
       "u32[]:1,3,1,3"},
  };
  for (const auto& c : cases)
    for (uint32_t family = 1; family <= 7; ++family)
      for (const char* level : {"-O0", "-O2"}) {
        const std::string where = std::string(c.il) + " on family " + std::to_string(family) + level;
        std::vector<Argument> arguments;
        for (const char* argument : {"u32[4]:0", "u32image2d[2,1]:7,0", "u32image2d[3,1]:9,0", "u32image2d[2,1]:5,0",
                                     "u32image2d[2,1]:6,0", "u32image2d[2,1]:1,0", "u32image2d[2,1]:3,0"})
          arguments.emplace_back(argument);
        try {
          GpuKernel kernel(family, head + c.il + tail, level);
          kernel.layout.images = {{1, {false, 5}}, {2, {false, 6}}, {3, {true, 2}}, {4, {true, 3}}, {5, {false, 0}}, {6, {false, 1}}};
          kernel.run(arguments, {4, 1, 1}, {4, 1, 1});
        } catch (const std::exception& problem) {
          ADD_FAILURE() << where << ": " << problem.what();
          continue;
        }
        EXPECT_EQ(c.result, arguments[0].text()) << where;
      }
}
