// The built-in functions of OpenCL C: their overloads and the names by which the built-in library is called.
#include <unistd.h>
#include <cstdlib>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "frontend/driver/run.h"
#include "frontend/opencl/builtin.h"
#include "gtest/gtest.h"

namespace {

// The lines of list_opencl_builtins: source name, external name, type.
std::string builtins(std::vector<const char*> options, const std::string& source = "") {
  char name[] = "/tmp/builtins-XXXXXX";
  int file = mkstemp(name);
  EXPECT_EQ(ssize_t(source.size()), write(file, source.data(), source.size()));
  close(file);
  options.insert(options.begin(), {"fe", "--no_remove_unneeded_entities"});
  options.push_back(name);
  char* text = nullptr;
  size_t size = 0;
  FILE* out = open_memstream(&text, &size);
  fe::run_request request;
  request.back_end = [](void* client) { fe::list_opencl_builtins(static_cast<FILE*>(client)); };
  request.client = out;
  fe::fe_run_compilation_guarded(int(options.size()), options.data(), request);
  fclose(out);
  unlink(name);
  std::string result(text, size);
  free(text);
  return result;
}

std::map<std::string, int> overload_counts(const std::string& text) {
  std::map<std::string, int> counts;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) ++counts[line.substr(0, line.find(' '))];
  return counts;
}

TEST(Builtins, ExternalNames) {
  std::string text = builtins({});
  for (const char* line : {
           "get_global_id get_global_id size_t (uint)",
           "sqrt __sqrt_3f64 double3 (double3)",
           "select __select_4f32_4i32 float4 (float4, float4, int4)",
           "vstore4 __vstore4_gf32 void (float4, size_t, __global float *)",
           "vload3 __vload3_cu8 uchar3 (size_t, const __constant uchar *)",
           "vstore_half4_rte __vstore_half4_rte_gf16_4f32 void (float4, size_t, __global half *)",
           "async_work_group_copy __async_work_group_copy_l4f32 event_t (__local float4 *, const __global float4 *, "
           "size_t, event_t)",
           "read_imagef __read_imagef_image2d_2f32 float4 (image2d_t, sampler_t, float2)",
           "convert_int4_sat __convert_int4_sat_4f32 int4 (float4)",
           "frexp __frexp_4f32_g4i32 float4 (float4, __global int4 *)",
           "fract __fract_p4f32 float4 (float4, float4 *)",
           "upsample __upsample_2i16 int2 (short2, ushort2)",
           "isequal __isequal_2f64 long2 (double2, double2)",
       })
    EXPECT_NE(text.find("\n" + std::string(line) + "\n"), text.npos) << line;
}

TEST(Builtins, EveryOverloadExistsAtOnceOrLater) {
  std::string late = builtins({}), at_once = builtins({"--no_lazy_builtin"});
  std::map<std::string, int> counts = overload_counts(late);
  std::map<std::string, int> expected{{"max", 60}, {"select", 120}, {"vload4", 40}, {"frexp", 36}, {"sqrt", 12},
                                      {"convert_int4", 10}};
  for (auto& [name, count] : expected) EXPECT_EQ(counts[name], count) << name;
  EXPECT_EQ(counts, overload_counts(at_once));
}

TEST(Builtins, ExtensionsAddFunctions) {
  std::string text = builtins({"--support_all_extensions"});
  EXPECT_EQ(text.find("atom_add"), text.npos);
  const struct { const char *extension, *line; } cases[] = {
      {"cl_khr_global_int32_base_atomics", "atom_add __atom_add_gi32 int (volatile __global int *, int)"},
      {"cl_khr_local_int32_extended_atomics", "atom_xor __atom_xor_lu32 uint (volatile __local uint *, uint)"},
      {"cl_khr_int64_base_atomics", "atom_cmpxchg __atom_cmpxchg_gi64 long (volatile __global long *, long, long)"},
      {"cl_ext_atomic_counters_32", "atomic_inc __atomic_inc_counter32 uint (counter32_t)"},
      {"cl_zor_media_ops", "zor_unpack0 __zor_unpack0_4u32 float4 (uint4)"},
      {"cl_zor_media_ops2", "zor_bfe __zor_bfe_2i32 int2 (int2, uint2, uint2)"},
      {"cl_zor_semaphore", "semaphore_wait semaphore_wait void (sema_t)"},
      {"cl_zor_region_address_space", "atom_min __atom_min_ri32 int (volatile __region int *, int)"},
      {"cl_zor_region_address_space", "async_work_group_copy __async_work_group_copy_gr4f32 event_t (__global float4 *, "
                                      "const __region float4 *, size_t, event_t)"},
  };
  for (const auto& c : cases) {
    std::string pragma = "#pragma OPENCL EXTENSION " + std::string(c.extension) + " : enable\n";
    text = builtins({("-D" + std::string(c.extension)).c_str()}, pragma);
    EXPECT_NE(text.find("\n" + std::string(c.line) + "\n"), text.npos) << c.line;
  }
}

TEST(Builtins, LevelsAddFunctions) {
  auto has = [](const char* level, const char* name) { return overload_counts(builtins({level})).count(name) > 0; };
  EXPECT_FALSE(has("--opencl=1.0", "shuffle"));
  EXPECT_TRUE(has("--opencl=1.1", "shuffle"));
  EXPECT_FALSE(has("--opencl=1.1", "popcount"));
  EXPECT_TRUE(has("--opencl=1.2", "popcount"));
  EXPECT_FALSE(has("--opencl=1.2", "work_group_all"));
}

// Volatile came to the atomics with OpenCL 1.1.
TEST(Builtins, AtomicsOfTheFirstLevel) {
  const std::string pragma = "#pragma OPENCL EXTENSION cl_khr_global_int32_base_atomics : enable\n";
  std::string text = builtins({"--opencl=1.0", "-Dcl_khr_global_int32_base_atomics"}, pragma);
  EXPECT_NE(text.find("\natom_add __atom_add_gi32 int (__global int *, int)\n"), text.npos);
}

TEST(Builtins, RegionMemoryHasAtomicsWithoutTheTable) {
  const char* line = "\natomic_xchg __atomic_xchg_rf32 float (volatile __region float *, float)\n";
  EXPECT_NE(builtins({"--no_table_builtin"}).find(line), std::string::npos);
}

TEST(Builtins, OpenCL2) {
  std::string text = builtins({"--opencl=2.0", "-Dcl_khr_subgroups"},
                              "#pragma OPENCL EXTENSION cl_khr_subgroups : enable\n"
                              "struct S { int x[3]; };\n"
                              "kernel void k(read_only pipe struct S p) { struct S s; read_pipe(p, &s); }\n");
  for (const char* line : {
           "atomic_load __atomic_load_gf32 float (volatile __global float *)",
           "atomic_load_explicit __atomic_load_explicit_no_mem_scope_lu64 ulong (volatile __local ulong *, memory_order)",
           "atomic_load_explicit __atomic_load_explicit_pi32 int (volatile int *, memory_order, memory_scope)",
           "atomic_compare_exchange_weak __atomic_compare_exchange_weak_gi32 bool (volatile __global int *, int *, int)",
           "atomic_work_item_fence __atomic_work_item_fence void (cl_mem_fence_flags, memory_order, memory_scope)",
           "sub_group_reduce_max __sub_group_reduce_max_f64 double (double)",
       })
    EXPECT_NE(text.find("\n" + std::string(line) + "\n"), text.npos) << line;
  std::map<std::string, int> counts = overload_counts(text);
  for (auto& [name, count] : std::map<std::string, int>{{"atomic_init", 18}, {"atomic_exchange_explicit", 48},
                                                        {"atomic_fetch_or", 16}, {"read_pipe", 366},
                                                        {"sub_group_commit_read_pipe", 61}})
    EXPECT_EQ(counts[name], count) << name;
}

} // namespace
