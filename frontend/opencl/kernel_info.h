// What the translator needs to know about kernels and the IL has no place for: the values of their attributes, and the
// local and region variables that were moved out of their bodies. The parser notes it while it reads; the translator
// asks at the end of the run.
//
// All of it is kept under the routine's name, by which hosts ask for it: in C++, too, that's the plain one. Of several
// kernels with one name all but the first have names that say what they take. Until lowering makes those, numbers tell
// them apart. The end of a run gives kernels the names that code generators expect, but in SPIR mode: "f" becomes
// "__OpenCL_f_kernel", and isKernelRoutine gives "f" back.
#pragma once
#include <map>
#include <set>
#include <string>
#include <vector>
#include "frontend/fe.h"

namespace fe {

struct KernelInfo {
  uint64_t reqdWorkGroupSize[3] = {};
  bool hasReqdWorkGroupSize = false;
  uint64_t workGroupSizeHint[3] = {};
  bool hasWorkGroupSizeHint = false;
  uint64_t reqdWorkRegionSize[3] = {}; // all zero: none given
  uint64_t wavesPerSimdHint = 0xffffffff;
  bool hasWavesPerSimdHint = false;
  il_type* vecTypeHint = nullptr;
  bool vecTypeHintSigned = false;      // a signed integer or a floating type, or a vector of them
  bool hasVecTypeHint = false;
  std::map<std::string, uint32_t> maxConstantSizes; // bytes, by parameter
  std::string coarse;                  // text of the attribute "coarse"
  std::vector<std::string> localVariableNames;  // hidden variables of the kernel's __local ones, in order
  std::vector<std::string> regionVariableNames;
  uint64_t localMemorySize = 0;        // bytes that these take, with alignment
  uint64_t regionMemorySize = 0;
};

struct KernelInfoRegistry {            // of a run
  std::set<std::string> kernelNames;
  std::map<std::string, KernelInfo> infos;
};
extern thread_local KernelInfoRegistry& kernelInfos;

// The parser's side.
void become_kernel(const symbol* s);                                   // has its name from then on
void rename_kernel(const std::string& from, const std::string& to);    // what is noted of it goes along
void registerFunction(const il_routine* kernel);
void register_kernel(const il_routine* kernel, const il_type* declared);
void setReqdWorkGroupSize(const il_routine* routine, uint64_t x, uint64_t y, uint64_t z);
void setWorkGroupSizeHint(const il_routine* routine, uint64_t x, uint64_t y, uint64_t z);
void setReqdWorkRegionSize(const il_routine* routine, uint64_t x, uint64_t y, uint64_t z);
void setVecTypeHint(const il_routine* routine, il_type* type, bool is_signed);
void setWavesPerSimdHint(const il_routine* routine, uint64_t value);
void setMaxConstantSize(const il_routine* routine, const char* parameter, uint32_t size);
void setCoarseAttribute(const il_routine* routine, const char* text);
// Gives a moved variable its place in the kernel's local or region memory; the result is its offset there.
uint64_t recordKernelLocalVariable(const il_routine* kernel, const char* name, uint64_t size, uint64_t alignment,
                                   bool is_region);
bool functionHasKernelLocals(const il_routine* routine);
void kernelInfoEndOfUnit(il_scope* file_scope);          // renames the registered kernels

// The translator's side.
const KernelInfo* findKernelInfo(const std::string& name);             // null when nothing was noted
bool isKernelRoutine(const il_routine* routine, std::string& kernelName); // leaves the name alone when it isn't one

} // namespace fe
