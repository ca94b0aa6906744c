// Random programs of all stages, one behind the other. The test computes the same picture itself, with doubles:
//
//     vertices ─▶ [hull ─▶ domain] ─▶ [geometry] ─▶ pixels        each: a few additions, products, minima and maxima of
//                                                                 random channels of what the stage in front has, also
//                                                                 over all lanes of a wave; and jumps around them
//
// Whatever way the vertices take, on the chip or through memory, compiled alone or in pairs, it is the same picture.
#include <unistd.h>

#include <array>
#include <cmath>
#include <random>

#include "random_cases.h"
#include "sc/judge.h"
#include "sc/random_il.h"
#include "tools/drawing.h"

namespace {

using Vec = std::array<double, 4>;
using Lanes = std::vector<std::vector<Vec>>;     // what each lane of a wave reads

// Straight code over its inputs. It can say itself as IL, and run.
class Code {
 public:
  Code(std::mt19937& random, uint32_t inputs, uint32_t length) : inputs_(inputs) {
    for (uint32_t i = 0; i < length; ++i) {
      Step step = {uint32_t(random() % Kinds), {}};
      for (Source& source : step.sources) {
        source = {uint32_t(random() % (inputs + i)), {}, random() % 4 == 0};
        const bool isOne = random() % 2;
        for (uint32_t& c : source.channels) c = isOne && &c != source.channels ? source.channels[0] : random() % 4;
      }
      if (i) step.sources[0].reg = inputs + i - 1;         // nothing is for nothing
      steps_.push_back(step);
    }
  }

  // Into the registers from r10 on; the last one has the result.
  std::string text(const std::vector<std::string>& names) const {
    const char* const kNames[] = {"add", "mul", "mad", "min", "max", "wave_fmin", "wave_fmax"};
    std::string text;
    for (uint32_t i = 0; i < steps_.size(); ++i) {
      text += std::string(kNames[steps_[i].kind]) + " " + reg(i);
      for (uint32_t k = 0; k < (steps_[i].kind == Mad ? 3 : steps_[i].kind < WaveMin ? 2 : 1); ++k) {
        const Source& source = steps_[i].sources[k];
        text += ", " + (source.reg < inputs_ ? names[source.reg] : reg(source.reg - inputs_)) + ".";
        for (uint32_t c : source.channels) text += "xyzw"[c];
        if (source.negates) text += "_neg(xyzw)";
      }
      text += "\n";
    }
    return text;
  }
  std::string result() const { return reg(steps_.size() - 1); }

  std::vector<Vec> run(Lanes lanes) const {
    for (const Step& step : steps_) {
      Vec least, most;
      least.fill(INFINITY), most.fill(-INFINITY);
      for (std::vector<Vec>& values : lanes) {
        Vec result;
        for (uint32_t c = 0; c < 4; ++c) {
          double s[3];
          for (uint32_t k = 0; k < 3; ++k) {
            const Source& source = step.sources[k];
            s[k] = values[source.reg][source.channels[c]] * (source.negates ? -1 : 1);
          }
          result[c] = step.kind == Add ? s[0] + s[1] : step.kind == Mul ? s[0] * s[1] : step.kind == Mad ? s[0] * s[1] + s[2]
                      : step.kind == Min ? std::min(s[0], s[1]) : step.kind == Max ? std::max(s[0], s[1]) : s[0];
          least[c] = std::min(least[c], result[c]), most[c] = std::max(most[c], result[c]);
        }
        values.push_back(result);
      }
      for (std::vector<Vec>& values : lanes)
        if (step.kind >= WaveMin) values.back() = step.kind == WaveMin ? least : most;
    }
    std::vector<Vec> results;
    for (const std::vector<Vec>& values : lanes) results.push_back(values.back());
    return results;
  }

 private:
  enum Kind : uint32_t { Add, Mul, Mad, Min, Max, WaveMin, WaveMax, Kinds };
  struct Source {
    uint32_t reg, channels[4];
    bool negates;
  };
  struct Step {
    uint32_t kind;
    Source sources[3];
  };
  static std::string reg(uint32_t i) { return "r" + std::to_string(10 + i); }
  uint32_t inputs_;
  std::vector<Step> steps_;
};

// One code or the other, as each lane's condition says. Lanes that go the same way run it together.
class Choice {
 public:
  Choice(std::mt19937& random, uint32_t inputs, uint32_t length)
      : form_(Form(random() % Forms)), first_(random, inputs, length), second_(random, inputs, length) {}

  // From the condition in r9.x to r8, with two labels. Results stay small, for stages may square them.
  std::string text(const std::vector<std::string>& names, uint32_t label = 1) const {
    return ways(names, label) + "min r8, r8, l8\nmax r8, r8, l8_neg(xyzw)\n";
  }
  static constexpr double kMost = 8;             // in l8

  std::vector<Vec> run(const Lanes& lanes, const std::vector<bool>& conditions) const {
    std::vector<Vec> results(lanes.size());
    for (bool way : {false, true}) {
      Lanes own;
      std::vector<uint32_t> places;
      for (uint32_t i = 0; i < lanes.size(); ++i)
        if (form_ == Plain ? way : conditions[i] == way || (form_ == Overwrites && !way))
          own.push_back(lanes[i]), places.push_back(i);
      const std::vector<Vec> made = (way ? first_ : second_).run(own);
      for (uint32_t i = 0; i < places.size(); ++i) results[places[i]] = made[i];
    }
    for (Vec& result : results)
      for (double& value : result) value = std::max(std::min(value, kMost), -kMost);
    return results;
  }

 private:
  std::string ways(const std::vector<std::string>& names, uint32_t label) const {
    const auto way = [&names](const Code& code) { return code.text(names) + "mov r8, " + code.result() + "\n"; };
    const std::string first = way(first_), second = way(second_), one = std::to_string(label), other = std::to_string(label + 1);
    switch (form_) {
      case Plain: return first;
      case Else: return "if_logicalnz r9.x\n" + first + "else\n" + second + "endif\n";
      case Overwrites: return second + "if_logicalnz r9.x\n" + first + "endif\n";
      case Loop: return "whileloop\nif_logicalnz r9.x\n" + first + "break\nendif\n" + second + "break\nendloop\n";
      case Switch: return "switch r9.x\ncase 0\n" + second + "break\ndefault\n" + first + "break\nendswitch\n";
      default:
        return "branch_logicalnz r9.x, " + one + "\n" + second + "branch " + other + "\nlabel " + one + "\n" + first +
               "label " + other + "\n";
    }
  }

  enum Form : uint32_t { Plain, Else, Overwrites, Loop, Switch, Labels, Forms };
  Form form_;
  Code first_, second_;
};

struct Corner {
  Vec position, first, second;                   // o0, o1, o2 of each stage
};
using Triangle = std::array<Corner, 3>;

Vec Mix(const Vec& a, const Vec& b, const Vec& c, const double (&weights)[3]) {
  Vec sum;
  for (uint32_t i = 0; i < 4; ++i) sum[i] = a[i] * weights[0] + b[i] * weights[1] + c[i] * weights[2];
  return sum;
}

// ---- Stages: each writes its program, and does what it says.

#define LIMIT "dcl_literal l8, 8.0, 8.0, 8.0, 8.0\n"
constexpr const char* kOutputs = LIMIT "dcl_output_position o0\ndcl_output_generic o1\ndcl_output_generic o2\n";

std::string Literal(uint32_t number, double value) {
  return "dcl_literal l" + std::to_string(number) + ", " + std::to_string(value) + ", 0, 0, 0\n";
}

std::string VertexStage(std::mt19937& random, std::vector<Triangle>& triangles) {
  const Choice first(random, 2, 3), second(random, 2, 4);
  const double limit = (random() % 16) / 8.0 - 0.9375;
  Lanes lanes;
  std::vector<bool> conditions;
  for (const Triangle& triangle : triangles)
    for (const Corner& corner : triangle) lanes.push_back({corner.position, corner.first}), conditions.push_back(corner.first[0] < limit);
  const std::vector<Vec> made[2] = {first.run(lanes, conditions), second.run(lanes, conditions)};
  for (uint32_t i = 0; i < lanes.size(); ++i) {
    Corner& corner = triangles[i / 3][i % 3];
    corner.first = made[0][i], corner.second = made[1][i];
  }
  const std::vector<std::string> names = {"v0", "v1"};
  return "il_vs_2_0\ndcl_input_generic v0\ndcl_input_generic v1\n" + std::string(kOutputs) + Literal(9, limit) +
         "lt r9.x, v1.x, l9.x\nmov o0, v0\n" + first.text(names) + "mov o1, r8\n" + second.text(names, 3) + "mov o2, r8\nend\n";
}

// The control point that returns early keeps what came in.
std::string PatchStages(std::mt19937& random, std::vector<Triangle>& triangles) {
  const Choice point(random, 2, 3), constant(random, 2, 2), last(random, 3, 3);
  const uint32_t early = random() % 4, parts = 1 + random() % 2, chosen = random() % 3, first = random() % 4;
  const double limit = random() % 2 ? 0.25 : 0.75;
  Lanes lanes;
  std::vector<bool> conditions;
  std::vector<Triangle> points = triangles;
  for (const Triangle& patch : triangles)
    for (uint32_t i = 0; i < 3; ++i)
      if (i != early) lanes.push_back({patch[i].first, patch[i].second}), conditions.push_back(i == chosen);
  std::vector<Vec> made = point.run(lanes, conditions);
  for (uint32_t i = 0, next = 0; i < 3 * points.size(); ++i)
    if (i % 3 != early) points[i / 3][i % 3].second = made[next++];
  lanes.clear(), conditions.clear();
  for (uint32_t i = 0; i < points.size(); ++i)
    lanes.push_back({points[i][1].first, points[i][2].second}), conditions.push_back(i < first);
  const std::vector<Vec> constants = constant.run(lanes, conditions);
  lanes.clear(), conditions.clear();
  std::vector<Triangle> more;
  for (uint32_t patch = 0; patch < points.size(); ++patch) {
    const Triangle& own = points[patch];
    auto vertex = [&](uint32_t i, uint32_t j) {
      const double u = double(i) / parts, v = double(j) / parts, weights[3] = {u, v, 1 - u - v};
      Corner corner;
      corner.position = Mix(own[0].position, own[1].position, own[2].position, weights);
      corner.first = Mix(own[0].first, own[1].first, own[2].first, weights);
      lanes.push_back({corner.first, constants[patch], own[1].second}), conditions.push_back(u < limit);
      return corner;
    };
    auto add = [&](uint32_t i, uint32_t j, uint32_t side) {
      Triangle next;
      next[0] = vertex(i + side, j), next[1] = vertex(i + 1, j + side), next[2] = vertex(i, j + 1);
      more.push_back(next);
    };
    for (uint32_t i = 0; i < parts; ++i)
      for (uint32_t j = 0; i + j < parts; ++j) {
        add(i, j, 0);
        if (i + j + 1 < parts) add(i, j, 1);
      }
  }
  made = last.run(lanes, conditions);
  for (uint32_t i = 0; i < made.size(); ++i) more[i / 3][i % 3].second = made[i];
  triangles = more;
  std::string text = "il_hs_2_0\n" LIMIT "dcl_num_icp 3\ndcl_num_ocp 3\ndcl_ts_domain_tri\ndcl_ts_partition_integer\n"
                     "dcl_ts_output_primitive_triangle_cw\ndcl_literal l0, " + std::to_string(parts) + ".0, 0, 0, 0\n"
                     "dcl_literal l1, " + std::to_string(early) + ", " + std::to_string(chosen) + ", " + std::to_string(first) +
                     ", 0\nhs_cp_phase\ndcl_output_generic o0\n"
                     "dcl_output_generic o1\ndcl_output_generic o2\nmov r0.x, vOutputControlPointID.x\nmov o0, vicp[r0.x][0]\n"
                     "mov o1, vicp[r0.x][1]\nmov o2, vicp[r0.x][2]\nieq r1.x, r0.x, l1.x\nif_logicalnz r1.x\nret_dyn\nendif\n"
                     "ieq r9.x, r0.x, l1.y\n" + point.text({"vicp[r0.x][1]", "vicp[r0.x][2]"}) +
                     "mov o2, r8\nendphase\nhs_fork_phase 1\n"
                     "dcl_output_edge_tessfactor o0.x\ndcl_output_edge_tessfactor o1.x\ndcl_output_edge_tessfactor o2.x\n"
                     "dcl_output_inside_tessfactor o3.x\n";
  for (const char* output : {"o0.x", "o1.x", "o2.x", "o3.x"}) text += std::string("mov ") + output + ", l0.x\n";
  text += "endphase\nhs_join_phase 1\ndcl_output_generic o5\nilt r9.x, vPrimIndex.x, l1.z\n" +
          constant.text({"vocp[1][1]", "vocp[2][2]"}, 3) + "mov o5, r8\nendphase\nend\nil_ds_2_0\n" + kOutputs + Literal(9, limit) +
          "mov r0, vDomain\n";
  for (uint32_t i : {0, 1}) {
    const std::string to = "r" + std::to_string(1 + i), element = "][" + std::to_string(i) + "]";
    text += "mul " + to + ", vicp[0" + element + ", r0.xxxx\nmad " + to + ", vicp[1" + element + ", r0.yyyy, " + to + "\nmad " +
            to + ", vicp[2" + element + ", r0.zzzz, " + to + "\n";
  }
  return text + "mov o0, r1\nmov o1, r2\nlt r9.x, r0.x, l9.x\n" + last.text({"r2", "vpc[5]", "vicp[1][2]"}) + "mov o2, r8\nend\n";
}

// Each triangle, and a smaller one.
std::string GeometryStage(std::mt19937& random, std::vector<Triangle>& triangles) {
  const Choice code(random, 3, 3);
  std::vector<bool> isOdd;
  for (uint32_t i = 0; i < triangles.size(); ++i) isOdd.push_back(i & 1);
  std::vector<Triangle> made(2 * triangles.size());
  std::string text = "il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\n"
                     "dcl_max_output_vertex_count(6)\n" + std::string(kOutputs) +
                     "dcl_literal l0, 0.5, 0.5, 1.0, 1.0\ndcl_literal l1, 1, 0, 0, 0\niand r9.x, vPrimIndex.x, l1.x\n";
  for (uint32_t i = 0; i < 6; ++i) {
    auto name = [&](uint32_t corner, uint32_t element) {
      return "v[" + std::to_string(corner % 3) + "][" + std::to_string(element) + "]";
    };
    if (i == 3) text += "cut\n";
    text += (i < 3 ? "mov o0, " + name(i, 0) : "mul o0, " + name(i, 0) + ", l0") + "\n" +
            code.text({name(i, 1), name(i + 1, 2), name(i + 2, 1)}, 1 + 2 * i) + "mov o1, r8\nmov o2, " + name(i + 1, 1) +
            "\nemit\n";
    Lanes lanes;
    for (const Triangle& own : triangles)
      lanes.push_back({own[i % 3].first, own[(i + 1) % 3].second, own[(i + 2) % 3].first});
    const std::vector<Vec> results = code.run(lanes, isOdd);
    for (uint32_t k = 0; k < triangles.size(); ++k) {
      Corner& next = made[2 * k + i / 3][i % 3];
      next = triangles[k][i % 3];
      next.first = results[k], next.second = triangles[k][(i + 1) % 3].first;
      for (uint32_t c = 0; c < 2 && i >= 3; ++c) next.position[c] /= 2;
    }
  }
  triangles = made;
  return text + "end\n";
}

constexpr uint32_t kSize = 6;
struct Pixel {
  bool isDrawn;
  Vec color;
};

// Sixteen quads share a wave, as they come.
std::string PixelStage(std::mt19937& random, const std::vector<Triangle>& triangles, std::vector<Pixel>& picture) {
  const char* const kModes[] = {"linear", "constant", "linear_noperspective"};
  const Choice code(random, 2, 3);
  const uint32_t modes[2] = {uint32_t(random() % 3), uint32_t(random() % 3)}, column = random() % 8,      // that is left out
                 limit = random() % kSize;
  picture.assign(kSize * kSize, {});
  Lanes lanes;
  std::vector<bool> conditions;
  std::vector<uint32_t> places;
  uint32_t quads = 0;
  auto flush = [&] {
    const std::vector<Vec> colors = code.run(lanes, conditions);
    for (uint32_t i = 0; i < places.size(); ++i) picture[places[i]] = {true, colors[i]};
    lanes.clear(), conditions.clear(), places.clear(), quads = 0;
  };
  for (const Triangle& t : triangles)
    for (uint32_t quad = 0; quad < kSize * kSize / 4; ++quad) {
      bool isThere = false;
      for (uint32_t lane = 0; lane < 4; ++lane) {
        const uint32_t own = quad % (kSize / 2) * 2 + lane % 2, row = quad / (kSize / 2) * 2 + lane / 2;
        const double x = 2 * (own + 0.5) / kSize - 1, y = 1 - 2 * (row + 0.5) / kSize;
        double at[3][2], weights[3], bent[3], sum = 0;
        for (uint32_t k = 0; k < 3; ++k)
          for (uint32_t c : {0, 1}) at[k][c] = t[k].position[c] / t[k].position[3];
        const auto area = [](const double (&a)[2], const double (&b)[2], double px, double py) {
          return (b[0] - a[0]) * (py - a[1]) - (b[1] - a[1]) * (px - a[0]);
        };
        const double all = area(at[0], at[1], at[2][0], at[2][1]);
        bool isInside = all != 0;
        for (uint32_t k = 0; k < 3; ++k) {
          weights[k] = area(at[(k + 1) % 3], at[(k + 2) % 3], x, y) / all;
          isInside &= weights[k] > 0;
          sum += bent[k] = weights[k] / t[k].position[3];
        }
        isThere |= isInside;
        if (!isInside || own == column) continue;
        for (double& weight : bent) weight /= sum;
        const double ways[3][3] = {{bent[0], bent[1], bent[2]}, {1, 0, 0}, {weights[0], weights[1], weights[2]}};
        lanes.push_back({Mix(t[0].first, t[1].first, t[2].first, ways[modes[0]]),
                         Mix(t[0].second, t[1].second, t[2].second, ways[modes[1]])});
        conditions.push_back(own < limit), places.push_back(row * kSize + own);
      }
      quads += isThere;
      if (quads == 16) flush();
    }
  flush();
  std::string text = "il_ps_2_0\n" LIMIT;
  for (uint32_t i : {0, 1})
    text += std::string("dcl_input_generic_interp(") + kModes[modes[i]] + ") v" + std::to_string(1 + i) + "\n";
  return text + "dcl_output_generic o0\ndcl_literal l0, " + std::to_string(column) + ".5, " + std::to_string(limit) +
         ".0, 0, 0\neq r0.x, vWinCoord.x, l0.x\ndiscard_logicalnz r0.x\nlt r9.x, vWinCoord.x, l0.y\n" + code.text({"v1", "v2"}) +
         "mov o0, r8\nend\n";
}

void DrawAndCompare(uint32_t seed, const sc::PipelineStep* steps = nullptr, const std::string& moved = "") {
  std::mt19937 random(seed);
  std::vector<Triangle> triangles(1 + random() % 3);
  std::string buffers[2] = {"f32[]:", "f32[]:"};
  for (Triangle& triangle : triangles)
    for (Corner& corner : triangle) {
      const double w = 1 + random() % 3 * 0.5;
      corner = {{(random() % 4001 / 1000.0 - 2) * w, (random() % 4001 / 1000.0 - 2) * w, 0.5 * w, w}, {}, {}};
      for (double& value : corner.first) value = random() % 17 / 8.0 - 1;
      for (uint32_t c = 0; c < 4; ++c) {
        buffers[0] += std::to_string(corner.position[c]) + ",", buffers[1] += std::to_string(corner.first[c]) + ",";
      }
    }
  for (std::string& buffer : buffers) buffer.pop_back();
  const bool hasHull = random() % 2, hasGeometry = random() % 2;
  std::string text = VertexStage(random, triangles);
  if (hasHull) text += PatchStages(random, triangles);
  if (hasGeometry) text += GeometryStage(random, triangles);
  std::vector<Pixel> expected;
  text += PixelStage(random, triangles, expected);

  Drawing::Settings settings;
  settings.steps = steps;
  settings.width = settings.height = kSize;
  settings.level = random() % 2 * 2;
  constexpr uint32_t kPatches[3] = {0, SCStageFlagOffChipLds, SCStageFlagOffChipLds2};
  settings.stageFlags = kPatches[random() % 3] | random() % 2 * SCStageFlagGsOnChip;
  settings.together = random() % 2;
  const uint32_t family = 1 + random() % 7;
  if (random() % 3 == 0)  // few registers, perhaps with local memory for what doesn't fit
    settings.wordsOf["ps"] = {{2, 12 + random() % 24}, {7, random() % 2 * (64u << random() % 8)}};
  if (text.find("\nbranch") == text.npos && random() % 3) settings.switches.TurnOn("DirectRoute");   // which has none
  std::string asked;
  for (const char* name : {"HsFindPassThrough", "HsPointCountFromUserData", "HsRemoveTessFactorWrites",
                           "HsSkipCulledPatches", "IdsFromFetchShader", "KnownPatchInfo", "MaxEmitControl",
                           "MINIMIZE_VGPRS", "NullWaveWorkaround", "SpreadLdsBanksGs", "SpreadLdsBanksTess"})
    if (random() % 4 == 0) settings.switches.TurnOn(name), asked += std::string(" ") + name;
  const std::string where = "seed " + std::to_string(seed) + ", family " + std::to_string(family) + ", level " +
                            std::to_string(settings.level) + ", flags " + std::to_string(settings.stageFlags) + asked + moved;
  std::string picture;
  try {
    std::vector<Argument> arguments = {Argument(buffers[0]), Argument(buffers[1])};
    picture = Drawing(family, text, settings).draw(arguments);
  } catch (const std::exception& problem) {
    ADD_FAILURE() << where << ": " << problem.what() << "\n" << text;
    return;
  }
  const char* at = strchr(picture.c_str(), '\n') + 1;
  const bool isEmpty = picture == "no pixel\n";
  for (uint32_t i = 0; i < kSize * kSize; ++i) {
    const bool isDrawn = !isEmpty && *at != '-' ? true : !isEmpty && at[1] != ' ' && at[1] != '\n';
    ASSERT_EQ(expected[i].isDrawn, isDrawn) << where << ", pixel " << i << "\n" << picture << text;
    for (uint32_t c = 0; c < 4 && isDrawn; ++c) {
      char* end;
      const double value = strtod(at, &end), right = expected[i].color[c];
      ASSERT_NEAR(right, value, 1e-3 * (1 + fabs(right))) << where << ", pixel " << i << "\n" << picture << text;
      at = end + 1;
    }
    if (!isDrawn && !isEmpty) at += 2;
  }
}

}  // namespace

TEST(Pipelines, Random) {
  for (uint32_t seed : RandomCases(40)) DrawAndCompare(seed);
}

TEST(Pipelines, RandomWithMovedSteps) {
  for (uint32_t seed : RandomCases(30)) {
    const sctest::MovedStep moved(seed);
    DrawAndCompare(seed, moved.steps.data(), ", MOVE=\"" + moved.what + '"');
  }
}

// Of two programs that run as one, the first goes on to the second only by a step of its own.
TEST(Pipelines, NeedTheStepBetweenTheHalves) {
  constexpr uint32_t kMerged = 11;
  const sctest::Steps without = sctest::StepsWithout({"go on to the second half"});
  DrawAndCompare(kMerged);
  EXPECT_EXIT((DrawAndCompare(kMerged, without.data()), _exit(HasFailure())), [](int status) { return status != 0; }, "");
}
