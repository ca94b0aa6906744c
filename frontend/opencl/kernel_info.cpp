/*
 * Collects what is known about each kernel, and gives kernels their external names. The attributes
 * and local variables of a kernel are stored in kernelInfos under the routine's current name, so a
 * change of name has to move them along. become_kernel settles the name in C++, register_kernel
 * records it, and at the end of the unit the name is wrapped in a prefix and suffix, which
 * isKernelRoutine later strips to find the kernel's name again.
 */
#include "frontend/opencl/kernel_info.h"

#include "frontend/base/settings.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_query.h"
#include "frontend/opencl/kernel_rules.h"
#include "frontend/symbols/symbol.h"
#include "frontend/types/type_test.h"

namespace fe {
namespace {

constexpr const char kPrefix[] = "__OpenCL_", kSuffix[] = "_kernel";

// Creates an empty entry when the routine has none yet; findKernelInfo is the way to ask without
// creating one.
KernelInfo& info_of(const il_routine* routine) { return kernelInfos.infos[routine->name]; }

void set_sizes(uint64_t (&sizes)[3], uint64_t x, uint64_t y, uint64_t z) { sizes[0] = x, sizes[1] = y, sizes[2] = z; }

} // namespace

// With other functions of the program. The built-in ones have names of their own.
static bool shares_its_name(const symbol* kernel) {
  if (!kernel->is_overload_member) return false;
  // Looks at the overload sets among the symbols of the same name, and only at those in the
  // kernel's own scope.
  for (const symbol* set = kernel->header->symbols; set; set = set->next_homonym) {
    if (set->kind != sk_overloaded_function || set->scope_number != kernel->scope_number) continue;
    for (const symbol* s : overloads_of(set))
      if (s != kernel && !(s->kind == sk_routine && s->routine && is_builtin_routine(s->routine))) return true;
  }
  return false;
}

void become_kernel(const symbol* s) {
  il_routine* kernel = s->routine;
  if (kernel->is_kernel) return;
  kernel->is_kernel = true;
  // In C, with C linkage or with an external name already given, the name stays as it is.
  if (!is_cplusplus() || kernel->linkage == lk_c || kernel->has_external_name) return;
  // With minimal mangling a kernel gets its plain name through C linkage, but only while nobody
  // else has it: no overload in the program and no kernel registered before.
  if (opt.mangle_minimum && !shares_its_name(s) && !kernelInfos.kernelNames.count(kernel->name)) {
    kernel->linkage = lk_c;
    return;
  }
  kernel->alt_name = kernel->name;
  kernel->has_external_name = true;
  // The number is the count of kernels registered so far: with two of them, blur becomes blur__2.
  // It goes up only when a kernel is registered. The name from the source is kept in alt_name.
  const std::string name = kernel->name + ("__" + std::to_string(kernelInfos.kernelNames.size()));
  kernel->name = copy_string_to_il(true, name.c_str());
}

void rename_kernel(const std::string& from, const std::string& to) {
  // Takes the entry out and puts it back under its new key, without copying the data. A name
  // without an entry is no error.
  if (auto info = kernelInfos.infos.extract(from)) {
    info.key() = to;
    kernelInfos.infos.insert(std::move(info));
  }
  if (kernelInfos.kernelNames.erase(from)) kernelInfos.kernelNames.insert(to);
}

void registerFunction(const il_routine* kernel) { kernelInfos.kernelNames.insert(kernel->name); }

void register_kernel(const il_routine* kernel, const il_type* declared) {
  registerFunction(kernel);
  // The sizes of constant array parameters are stored by parameter name, so one without a name is
  // passed over, as is one of size 0.
  for (const il_param_type* p = skip_typerefs(declared)->routine_supplement->param_types; p; p = p->next)
    if (const uint32_t size = constant_array_param_size(p->alt_type); size && p->name)
      setMaxConstantSize(kernel, p->name, size);
}

void setReqdWorkGroupSize(const il_routine* routine, uint64_t x, uint64_t y, uint64_t z) {
  KernelInfo& info = info_of(routine);
  set_sizes(info.reqdWorkGroupSize, x, y, z);
  // The flag tells a size that was given from one that was never set.
  info.hasReqdWorkGroupSize = true;
}

void setWorkGroupSizeHint(const il_routine* routine, uint64_t x, uint64_t y, uint64_t z) {
  KernelInfo& info = info_of(routine);
  set_sizes(info.workGroupSizeHint, x, y, z);
  info.hasWorkGroupSizeHint = true;
}

void setReqdWorkRegionSize(const il_routine* routine, uint64_t x, uint64_t y, uint64_t z) {
  set_sizes(info_of(routine).reqdWorkRegionSize, x, y, z);
}

void setVecTypeHint(const il_routine* routine, il_type* type, bool is_signed) {
  KernelInfo& info = info_of(routine);
  info.vecTypeHint = type;
  info.vecTypeHintSigned = is_signed;
  info.hasVecTypeHint = true;
}

void setWavesPerSimdHint(const il_routine* routine, uint64_t value) {
  KernelInfo& info = info_of(routine);
  info.wavesPerSimdHint = value;
  info.hasWavesPerSimdHint = true;
}

void setMaxConstantSize(const il_routine* routine, const char* parameter, uint32_t size) {
  // A later call for the same parameter replaces the size, also one from register_kernel.
  info_of(routine).maxConstantSizes[parameter] = size;
}

void setCoarseAttribute(const il_routine* routine, const char* text) { info_of(routine).coarse = text; }

uint64_t recordKernelLocalVariable(const il_routine* kernel, const char* name, uint64_t size, uint64_t alignment,
                                   bool is_region) {
  KernelInfo& info = info_of(kernel);
  is_region &= !opt.cpu_target;        // hosts have one memory for both
  (is_region ? info.regionVariableNames : info.localVariableNames).push_back(name);
  uint64_t& used = is_region ? info.regionMemorySize : info.localMemorySize;
  // Rounds up to the alignment, which must be a power of two: with 5 bytes used and an alignment
  // of 8, (5 + 7) & ~7 gives offset 8, and a size of 4 makes 12 bytes used.
  uint64_t offset = (used + alignment - 1) & ~(alignment - 1);
  used = offset + size;
  return offset;
}

bool functionHasKernelLocals(const il_routine* routine) {
  const KernelInfo* info = findKernelInfo(routine->name);
  return info && (!info->localVariableNames.empty() || !info->regionVariableNames.empty());
}

// Turns blur into __OpenCL_blur_kernel. The entries in kernelInfos keep the bare name, so from
// here on they are found by the name that isKernelRoutine returns and no longer by routine->name.
void kernelInfoEndOfUnit(il_scope* file_scope) {
  for (il_routine* routine = file_scope->routines; routine; routine = routine->next) {
    if (!routine->name || !routine->is_kernel) continue;
    routine->name = copy_string_to_il(false, (kPrefix + std::string(routine->name) + kSuffix).c_str());
    skip_typerefs(routine->type)->routine_supplement->calling_convention = cc_cl_kernel_call;
  }
}

const KernelInfo* findKernelInfo(const std::string& name) {
  auto found = kernelInfos.infos.find(name);
  return found == kernelInfos.infos.end() ? nullptr : &found->second;
}

bool isKernelRoutine(const il_routine* routine, std::string& kernelName) {
  if (!routine->name) return false;
  std::string name = routine->name;
  // In SPIR mode the routine's flag decides; otherwise the name alone does. kernelName is written
  // only when the answer is true.
  if (opt.spir_mode) {
    if (routine->is_kernel) kernelName = name;
    return routine->is_kernel;
  }
  constexpr size_t prefix = sizeof kPrefix - 1, suffix = sizeof kSuffix - 1;
  // At least one character must be left between the 9 of the prefix and the 7 of the suffix.
  // __OpenCL_blur_kernel has 20, which leaves the 4 of "blur".
  if (name.size() <= prefix + suffix || name.compare(0, prefix, kPrefix) != 0 ||
      name.compare(name.size() - suffix, suffix, kSuffix) != 0)
    return false;
  kernelName = name.substr(prefix, name.size() - prefix - suffix);
  return true;
}

} // namespace fe
