// The largest work-group that kernel attributes may ask for.
#pragma once
#include "frontend/fe.h"

namespace fe {

enum device_class { device_cpu, device_gpu, device_small_gpu };

struct work_group_state { int32_t max_work_group_size = 256; };
extern thread_local work_group_state& work_groups;

// The device's limit, or the one that CPU_MAX_WORKGROUP_SIZE or GPU_MAX_WORKGROUP_SIZE sets.
void set_max_work_group_size(device_class device);

} // namespace fe
