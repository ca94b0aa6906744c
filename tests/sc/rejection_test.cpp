// Groups that reject triangles themselves: no pixel may be missing. Which triangles each test finds is in drawings/.
#include <cmath>
#include <random>

#include "random_cases.h"
#include "sc/judge.h"
#include "tools/drawing.h"

namespace {

// Draws the same triangles with one pair of shaders on family 5, which rejects nothing, and on
// family 7 under various settings, and asks for equal pictures. The picture of family 5 is always
// the measure, so a pixel that a wrongly rejected triangle leaves out shows as a difference. The
// later tests use the same shaders to see that vertices run once each, that settings which can't
// work are refused, and that failing allocations give their memory back.
const std::string kPrograms =
    "il_vs_2_0\ndcl_input_generic v0\ndcl_input_generic v1\ndcl_output_position o0\ndcl_output_generic o1\n"
    "mov o0, v0\nadd o1, v1, v1\nend\n"
    "il_ps_2_0\ndcl_input_generic_interp(linear) v1\ndcl_output_generic o0\nmov o0, v1\nend\n";

using Words = std::vector<std::pair<uint32_t, uint32_t>>;

// Nine significant digits are enough to get exactly the same float back from the text. There must
// be at least one value, because the last character is removed as its comma.
std::string BufferOf(const std::vector<float>& values) {
  std::string text = "f32[]:";
  char number[32];
  for (float value : values) snprintf(number, sizeof number, "%.9g,", value), text += number;
  text.pop_back();
  return text;
}

// Some are smaller than a pixel, some much larger than the view; some go through the eye's plane.
void AddTriangle(std::mt19937& random, std::vector<float>* positions) {
  auto between = [&random](float low, float high) { return std::uniform_real_distribution<float>(low, high)(random); };
  constexpr float kSizes[] = {0.1f, 0.5f, 1, 3, 30};
  const float size = kSizes[random() % 5], x = between(-1.5f, 1.5f), y = between(-1.5f, 1.5f);
  // One triangle in eight has its corners rounded to quarters, 0.3 to 0.25 for example, so that
  // edges fall on exact places and corners coincide.
  const uint32_t depth = random() % 3, grid = random() % 8;
  for (uint32_t corner = 0; corner < 3; ++corner) {
    float place[2] = {x + between(-size, size), y + between(-size, size)};
    if (!grid)
      for (float& c : place) c = std::round(4 * c) / 4;
    // A third of the triangles have w = 1, a third a positive w, and the rest may have corners
    // with a negative one.
    const float w = depth == 0 ? 1 : depth == 1 ? between(0.1f, 4) : between(-1, 3);
    // Multiplied by w, because the division by w later gives the place back: 0.5 with w = 2 is
    // stored as 1. Depth goes beyond 0 to 1 on both sides.
    for (float value : {place[0] * w, place[1] * w, between(-0.5f, 1.5f) * w, w}) positions->push_back(value);
  }
}

TEST(Rejection, KeepsAllPixels) {
  const Words kChoices[] = {{{3695, 1}}, {{3695, 1}, {3691, 1}}, {{3695, 1}, {3692, 1}}, {{3695, 1}, {3694, 1}}, {},
                            {{3691, 1}, {3692, 1}, {3693, 1}, {3694, 1}, {1, 2}}, {{3691, 1}, {3694, 1}, {1, 4}}};
  const std::pair<uint32_t, uint32_t> kSizes[] = {{4, 4}, {5, 3}, {33, 2}};
  for (uint32_t seed : RandomCases(3)) {
    std::mt19937 random(seed);
    std::vector<float> positions, colours;
    for (uint32_t t = 0; t < 150; ++t) {
      AddTriangle(random, &positions);
      // Three corners times four components, all with the triangle's number, so the picture tells
      // which triangle won each pixel.
      for (uint32_t k = 0; k < 12; ++k) colours.push_back(t);
    }
    const std::string arguments[] = {BufferOf(positions), BufferOf(colours)};
    std::string expected;
    for (const Words& choice : kChoices) {
      Drawing::Settings settings;
      std::tie(settings.width, settings.height) = kSizes[seed % 3];
      settings.words = choice;
      settings.words.emplace_back(3687, 1);
      if ((&choice - kChoices) % 2) settings.stageFlags = SCStageFlagParamSlots;
      std::vector<Argument> own(std::begin(arguments), std::end(arguments));
      // Drawn once for each seed, with the first choice; all choices on family 7 are compared with
      // that one picture.
      if (expected.empty()) expected = Drawing(5, kPrograms, settings).draw(own);   // a chip that rejects nothing
      EXPECT_EQ(expected, Drawing(7, kPrograms, settings).draw(own)) << &choice - kChoices;
    }
  }
}

// The counts of all groups go on, whatever size the rings have.
TEST(Rejection, RingsGoRound) {
  std::mt19937 random(1);
  std::vector<float> positions, colours;
  for (uint32_t i = 0; i < 100; ++i) AddTriangle(random, &positions);
  // Each group of four floats is one vertex, so its colour is its own number.
  for (uint32_t i = 0; i < positions.size(); ++i) colours.push_back(i / 4);
  Drawing::Settings settings;
  // 5000 triangles from just 300 vertices, so vertices come back again and again in random order.
  for (uint32_t i = 0; i < 15000; ++i) settings.indices.push_back(random() % 300);
  std::vector<Argument> arguments = {Argument(BufferOf(positions)), Argument(BufferOf(colours))};
  settings.words = {{3687, 1}};
  const std::string expected = Drawing(5, kPrograms, settings).draw(arguments);
  EXPECT_EQ(expected, Drawing(7, kPrograms, settings).draw(arguments));
  settings.words = {{3687, 1}, {3692, 1}, {3701, 16 * 300}, {3702, 4 * 270}, {3696, 1}, {3697, 1}};
  EXPECT_EQ(expected, Drawing(7, kPrograms, settings).draw(arguments));
}

// Indices that a table of vertices puts into the same place are still different vertices, and run once each.
TEST(Rejection, VerticesRunOnce) {
  constexpr uint32_t kApart = 1024;
  std::vector<float> positions;
  // Vertices 0, 1024 and 2048 lie at (-1, -1), (3, -1) and (-1, 3), a triangle that covers the
  // whole view. It is drawn 20 times, which makes 60 indices but 3 different vertices.
  for (uint32_t i = 0; i <= 2 * kApart; ++i)
    for (float c : {i / kApart == 1 ? 3.f : -1.f, i / kApart == 2 ? 3.f : -1.f, 0.f, 1.f}) positions.push_back(c);
  Drawing::Settings settings;
  for (uint32_t i = 0; i < 60; ++i) settings.indices.push_back(i % 3 * kApart);
  settings.words = {{3687, 1}, {3696, 1}, {3697, 1}};
  std::vector<Argument> arguments = {Argument(BufferOf(positions)), Argument(BufferOf(positions))};
  Drawing drawing(7, kPrograms, settings);
  drawing.draw(arguments);
  EXPECT_EQ("triangles 20 of 20, vertices 3 of 60", drawing.whatIsLeft());

  // The settings keep only a pointer, so this list has to outlive the drawing.
  const sctest::Steps without = sctest::StepsWithout({"set up the threads of merged stages"});
  settings.steps = without.data();
  EXPECT_THROW(Drawing(7, kPrograms, settings).draw(arguments), std::runtime_error);
}

TEST(Rejection, Damaged) {
  const Words kWrong[] = {{{1, 3}}, {{1, 0}}, {{0, 32}}, {{3701, 8}}, {{3701, 16}}, {{3702, 6}}, {{3702, 512}}, {{9, 4}},
                          {{3699, ~0u}, {3700, 1}}, {{3696, 1}, {3689, 2}}, {{1, 2}, {3703, 0}}};
  for (const Words& wrong : kWrong) {
    Drawing::Settings settings;
    settings.words = wrong;
    // Added to each entry, so that the entry alone is the reason for the exception.
    settings.words.emplace_back(3687, 1);
    EXPECT_THROW(Drawing(7, kPrograms, settings), std::runtime_error) << wrong[0].first;
  }
  // Two exports of a position take twice the room.
  for (uint32_t bytes : {16 * 511, 16 * 512}) {
    Drawing::Settings settings;
    settings.words = {{3687, 1}, {3701, bytes}};
    std::string text = kPrograms;
    // The first `mov o0` is in the vertex shader, which gets a point size as its second export of
    // this kind. Then 512 times 16 bytes are just enough, and 511 times are refused.
    text.insert(text.find("mov o0"), "dcl_output_pointsize o2\nmov o2.x, v0.w\n");
    if (bytes == 16 * 512) Drawing(7, text, settings);
    else EXPECT_THROW(Drawing(7, text, settings), std::runtime_error);
  }
  // Whenever memory runs out, all of it comes back.
  Drawing::Settings settings;
  settings.words = {{3687, 1}, {3691, 1}, {3692, 1}, {3694, 1}, {3696, 1}, {3697, 1}, {1, 4}};
  // One more allocation succeeds in each round, until the drawing can be constructed and the loop
  // is left.
  for (settings.failAt = 0;; ++settings.failAt) try {
      Drawing(7, kPrograms, settings);
      break;
    } catch (const std::runtime_error& problem) {
      EXPECT_EQ(std::string::npos, std::string(problem.what()).find("isn't returned")) << settings.failAt;
    }
  // At least six rounds must have failed, otherwise the loop tested hardly anything.
  EXPECT_LT(5, settings.failAt);
}

}  // namespace
