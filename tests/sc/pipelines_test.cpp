// Random programs of all stages, one behind the other. The test computes the same picture itself, with doubles:
//
//     vertices ─▶ [hull ─▶ domain] ─▶ [geometry] ─▶ pixels        each: a few additions, products, minima and maxima of
//                                                                 random channels of what the stage in front has
//
// Whatever way the vertices take, on the chip or through memory, compiled alone or in pairs, it is the same picture.
#include <array>
#include <cmath>
#include <random>

#include "random_cases.h"
#include "sc/random_il.h"
#include "tools/drawing.h"

namespace {

using Vec = std::array<double, 4>;

// Straight code over its inputs. It can say itself as IL, and run.
class Code {
 public:
  Code(std::mt19937& random, uint32_t inputs, uint32_t length) : inputs_(inputs) {
    for (uint32_t i = 0; i < length; ++i) {
      Step step = {random() % 5, {}};
      for (Source& source : step.sources) {
        source = {random() % (inputs + i), {}, random() % 4 == 0};
        const bool isOne = random() % 2;
        for (uint32_t& c : source.channels) c = isOne && &c != source.channels ? source.channels[0] : random() % 4;
      }
      if (i) step.sources[0].reg = inputs + i - 1;         // nothing is for nothing
      steps_.push_back(step);
    }
  }

  // Into the registers from r10 on; the last one has the result.
  std::string text(const std::vector<std::string>& names) const {
    const char* const kNames[] = {"add", "mul", "mad", "min", "max"};
    std::string text;
    for (uint32_t i = 0; i < steps_.size(); ++i) {
      text += std::string(kNames[steps_[i].kind]) + " " + reg(i);
      for (uint32_t k = 0; k < (steps_[i].kind == Mad ? 3 : 2); ++k) {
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

  Vec run(std::vector<Vec> values) const {
    for (const Step& step : steps_) {
      Vec result;
      for (uint32_t c = 0; c < 4; ++c) {
        double s[3];
        for (uint32_t k = 0; k < 3; ++k) {
          const Source& source = step.sources[k];
          s[k] = values[source.reg][source.channels[c]] * (source.negates ? -1 : 1);
        }
        result[c] = step.kind == Add ? s[0] + s[1] : step.kind == Mul ? s[0] * s[1] : step.kind == Mad ? s[0] * s[1] + s[2]
                    : step.kind == Min ? std::min(s[0], s[1]) : std::max(s[0], s[1]);
      }
      values.push_back(result);
    }
    return values.back();
  }

 private:
  enum Kind : uint32_t { Add, Mul, Mad, Min, Max };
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

constexpr const char* kOutputs = "dcl_output_position o0\ndcl_output_generic o1\ndcl_output_generic o2\n";

std::string VertexStage(std::mt19937& random, std::vector<Triangle>& triangles) {
  const Code first(random, 2, 3), second(random, 2, 4);
  for (Triangle& triangle : triangles)
    for (Corner& corner : triangle) {
      const std::vector<Vec> inputs = {corner.position, corner.first};
      corner.first = first.run(inputs), corner.second = second.run(inputs);
    }
  const std::vector<std::string> names = {"v0", "v1"};
  return "il_vs_2_0\ndcl_input_generic v0\ndcl_input_generic v1\n" + std::string(kOutputs) + "mov o0, v0\n" + first.text(names) +
         "mov o1, " + first.result() + "\n" + second.text(names) + "mov o2, " + second.result() + "\nend\n";
}

// The control point that returns early keeps what came in.
std::string PatchStages(std::mt19937& random, std::vector<Triangle>& triangles) {
  const Code point(random, 2, 3), constant(random, 2, 2), last(random, 3, 3);
  const uint32_t early = random() % 4, parts = 1 + random() % 2;
  std::vector<Triangle> made;
  for (const Triangle& patch : triangles) {
    Triangle points = patch;
    for (uint32_t i = 0; i < 3; ++i)
      if (i != early) points[i].second = point.run({patch[i].first, patch[i].second});
    const Vec own = constant.run({points[1].first, points[2].second});
    auto vertex = [&](uint32_t i, uint32_t j) {
      const double u = double(i) / parts, v = double(j) / parts, weights[3] = {u, v, 1 - u - v};
      Corner corner;
      corner.position = Mix(points[0].position, points[1].position, points[2].position, weights);
      corner.first = Mix(points[0].first, points[1].first, points[2].first, weights);
      corner.second = last.run({corner.first, own, points[1].second});
      return corner;
    };
    for (uint32_t i = 0; i < parts; ++i)
      for (uint32_t j = 0; i + j < parts; ++j) {
        made.push_back({vertex(i, j), vertex(i + 1, j), vertex(i, j + 1)});
        if (i + j + 1 < parts) made.push_back({vertex(i + 1, j), vertex(i + 1, j + 1), vertex(i, j + 1)});
      }
  }
  triangles = made;
  std::string text = "il_hs_2_0\ndcl_num_icp 3\ndcl_num_ocp 3\ndcl_ts_domain_tri\ndcl_ts_partition_integer\n"
                     "dcl_ts_output_primitive_triangle_cw\ndcl_literal l0, " + std::to_string(parts) + ".0, 0, 0, 0\n"
                     "dcl_literal l1, " + std::to_string(early) + ", 0, 0, 0\nhs_cp_phase\ndcl_output_generic o0\n"
                     "dcl_output_generic o1\ndcl_output_generic o2\nmov r0.x, vOutputControlPointID.x\nmov o0, vicp[r0.x][0]\n"
                     "mov o1, vicp[r0.x][1]\nmov o2, vicp[r0.x][2]\nieq r1.x, r0.x, l1.x\nif_logicalnz r1.x\nret_dyn\nendif\n" +
                     point.text({"vicp[r0.x][1]", "vicp[r0.x][2]"}) + "mov o2, " + point.result() + "\nendphase\nhs_fork_phase 1\n"
                     "dcl_output_edge_tessfactor o0.x\ndcl_output_edge_tessfactor o1.x\ndcl_output_edge_tessfactor o2.x\n"
                     "dcl_output_inside_tessfactor o3.x\n";
  for (const char* output : {"o0.x", "o1.x", "o2.x", "o3.x"}) text += std::string("mov ") + output + ", l0.x\n";
  text += "endphase\nhs_join_phase 1\ndcl_output_generic o5\n" + constant.text({"vocp[1][1]", "vocp[2][2]"}) + "mov o5, " +
          constant.result() + "\nendphase\nend\nil_ds_2_0\n" + kOutputs + "mov r0, vDomain\n";
  for (uint32_t i : {0, 1}) {
    const std::string to = "r" + std::to_string(1 + i), element = "][" + std::to_string(i) + "]";
    text += "mul " + to + ", vicp[0" + element + ", r0.xxxx\nmad " + to + ", vicp[1" + element + ", r0.yyyy, " + to + "\nmad " +
            to + ", vicp[2" + element + ", r0.zzzz, " + to + "\n";
  }
  return text + "mov o0, r1\nmov o1, r2\n" + last.text({"r2", "vpc[5]", "vicp[1][2]"}) + "mov o2, " + last.result() + "\nend\n";
}

// Each triangle, and a smaller one.
std::string GeometryStage(std::mt19937& random, std::vector<Triangle>& triangles) {
  const Code code(random, 3, 3);
  std::vector<Triangle> made;
  std::string text = "il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\n"
                     "dcl_max_output_vertex_count(6)\n" + std::string(kOutputs) + "dcl_literal l0, 0.5, 0.5, 1.0, 1.0\n";
  for (uint32_t i = 0; i < 6; ++i) {
    auto name = [&](uint32_t corner, uint32_t element) {
      return "v[" + std::to_string(corner % 3) + "][" + std::to_string(element) + "]";
    };
    if (i == 3) text += "cut\n";
    text += (i < 3 ? "mov o0, " + name(i, 0) : "mul o0, " + name(i, 0) + ", l0") + "\n" +
            code.text({name(i, 1), name(i + 1, 2), name(i + 2, 1)}) + "mov o1, " + code.result() + "\nmov o2, " + name(i + 1, 1) +
            "\nemit\n";
  }
  for (const Triangle& own : triangles)
    for (const double scale : {1.0, 0.5}) {
      Triangle next = own;
      for (uint32_t i = 0; i < 3; ++i) {
        next[i].first = code.run({own[i].first, own[(i + 1) % 3].second, own[(i + 2) % 3].first});
        next[i].second = own[(i + 1) % 3].first;
        for (uint32_t c : {0, 1}) next[i].position[c] *= scale;
      }
      made.push_back(next);
    }
  triangles = made;
  return text + "end\n";
}

constexpr uint32_t kSize = 6;
struct Pixel {
  bool isDrawn;
  Vec color;
};

std::string PixelStage(std::mt19937& random, const std::vector<Triangle>& triangles, std::vector<Pixel>& picture) {
  const char* const kModes[] = {"linear", "constant", "linear_noperspective"};
  const Code code(random, 2, 3);
  const uint32_t modes[2] = {random() % 3, random() % 3}, column = random() % 8;      // that is left out
  picture.assign(kSize * kSize, {});
  for (const Triangle& t : triangles)
    for (uint32_t i = 0; i < kSize * kSize; ++i) {
      const double x = 2 * (i % kSize + 0.5) / kSize - 1, y = 1 - 2 * (i / kSize + 0.5) / kSize;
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
      if (!isInside || i % kSize == column) continue;
      for (double& weight : bent) weight /= sum;
      const double ways[3][3] = {{bent[0], bent[1], bent[2]}, {1, 0, 0}, {weights[0], weights[1], weights[2]}};
      picture[i] = {true, code.run({Mix(t[0].first, t[1].first, t[2].first, ways[modes[0]]),
                                    Mix(t[0].second, t[1].second, t[2].second, ways[modes[1]])})};
    }
  std::string text = "il_ps_2_0\n";
  for (uint32_t i : {0, 1})
    text += std::string("dcl_input_generic_interp(") + kModes[modes[i]] + ") v" + std::to_string(1 + i) + "\n";
  return text + "dcl_output_generic o0\ndcl_literal l0, " + std::to_string(column) + ".5, 0, 0, 0\neq r0.x, vWinCoord.x, l0.x\n"
                "discard_logicalnz r0.x\n" + code.text({"v1", "v2"}) + "mov o0, " + code.result() + "\nend\n";
}

}  // namespace

TEST(Pipelines, Random) {
  for (uint32_t seed : RandomCases(40)) {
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
    settings.width = settings.height = kSize;
    settings.level = random() % 2 * 2;
    constexpr uint32_t kPatches[3] = {0, SCStageFlagOffChipLds, SCStageFlagOffChipLds2};
    settings.stageFlags = kPatches[random() % 3] | (random() % 2 ? SCStageFlagGsOnChip : 0);
    settings.together = random() % 2;
    const uint32_t family = 1 + random() % 7;
    if (random() % 3 == 0) settings.switches.TurnOn("DirectRoute");
    std::string asked;
    for (const char* name : {"HsFindPassThrough", "HsPointCountFromUserData", "HsRemoveTessFactorWrites", "HsSkipCulledPatches",
                             "MaxEmitControl", "SpreadLdsBanksGs", "SpreadLdsBanksTess"})
      if (random() % 4 == 0) settings.switches.TurnOn(name), asked += std::string(" ") + name;
    const std::string where = "seed " + std::to_string(seed) + ", family " + std::to_string(family) + ", level " +
                              std::to_string(settings.level) + ", flags " + std::to_string(settings.stageFlags) + asked;
    std::string picture;
    try {
      std::vector<Argument> arguments = {Argument(buffers[0]), Argument(buffers[1])};
      picture = Drawing(family, text, settings).draw(arguments);
    } catch (const std::exception& problem) {
      ADD_FAILURE() << where << ": " << problem.what() << "\n" << text;
      continue;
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
}
