#include "common/object_types.h"

std::string_view objectTypeName(std::string_view structure) {
  constexpr std::string_view kNames[] = {"event_t",         "sema_t",          "counter32_t",           "counter64_t",
                                         "image1d_t",       "image1d_array_t", "image1d_buffer_t",      "image2d_t",
                                         "image2d_array_t", "image2d_depth_t", "image2d_array_depth_t", "image3d_t"};
  const size_t number = structure.find_last_not_of("0123456789");
  if (number + 1 < structure.size() && number && structure[number] == '.')
    structure.remove_suffix(structure.size() - number);
  for (const std::string_view prefix : {"struct._", "opencl."}) {
    if (structure.substr(0, prefix.size()) != prefix) continue;
    for (const std::string_view name : kNames)
      if (structure.substr(prefix.size()) == name) return name;
  }
  return {};
}
