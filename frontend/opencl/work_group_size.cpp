#include "frontend/opencl/work_group_size.h"

#include <algorithm>
#include <cstdlib>

namespace fe {

void set_max_work_group_size(device_class device) {
  constexpr long kLargest = 1024;
  const char* text = getenv(device == device_cpu ? "CPU_MAX_WORKGROUP_SIZE" : "GPU_MAX_WORKGROUP_SIZE");
  long limit = device == device_cpu ? kLargest : device == device_gpu ? 256 : 128;
  const long chosen = text ? strtol(text, nullptr, 10) : 0;
  if (chosen > 0) limit = std::min(chosen, kLargest);                    // "" or a word would refuse every kernel
  work_groups.max_work_group_size = int32_t(limit);
}

} // namespace fe
