// What the shader compiler's benchmarks share.
#pragma once

#include <algorithm>
#include <climits>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include <malloc.h>

#include "sc/core/compiler.h"
#include "sc/core/shader_info.h"
#include "sc/il_translation.h"
#include "sc/target/target_info.h"

inline uint64_t bytes;                // that compilers have asked for
inline std::vector<uint32_t> code;    // the last machine code

// What a run frees stays for the next one, so that we don't measure how the system provides new memory.
inline void keepMemory() {
  mallopt(M_MMAP_MAX, 0);
  mallopt(M_TRIM_THRESHOLD, INT_MAX);
  mallopt(M_TOP_PAD, 1 << 28);
}

inline SCCreateInfo client() {
  SCCreateInfo info = {};
  info.allocate = [](void*, uint32_t size) -> void* { return bytes += size, malloc(size); };
  info.free = [](void*, void* block) { return free(block), 0; };
  info.allocateCode = [](void*, uint32_t size, void*) -> void* { return code.resize(size / 4), code.data(); };
  return info;
}

inline std::vector<uint32_t> translate(const std::string& ilText) {
  const IlTranslation il(ilText);
  if (!il.good) puts(il.messages.c_str()), exit(1);
  return il.words;
}

// Nanoseconds.
inline double since(std::chrono::steady_clock::time_point start) {
  return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count();
}

// A compiler in the middle of a compute program's compile, ready for any step.
struct BusyCompiler : sc::Compiler {
  SCShaderDescription description = {};
  SC_SRCSHADER input = {};
  SCShaderOutputCS output = {};

  explicit BusyCompiler(const std::vector<uint32_t>& il = {}) : Compiler(client(), 4) {
    description.waveSize = 64, description.numVGPRsAvailable = 256, description.numSGPRsAvailable = 104;
    input.description = &description;
    input.il = il.data(), input.ilSize = uint32_t(4 * il.size());
    stageInputs[SCStageCS] = &input;
    stageOutputs[3] = &output;
    switches.currentStage = SCStageCS;
    CreateChip();
    targetInfo = sc::SCTargetInfo::Create(this);
    shaderInfo = sc::SCShaderInfo::Create(this);
  }
};
