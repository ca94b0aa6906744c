#include "frontend/declarations/pack_alignment.h"

#include "frontend/base/settings.h"

namespace fe {

bool is_valid_pack_alignment(int64_t value) { return value >= 1 && value <= 128 && (value & (value - 1)) == 0; }

uint8_t effective_pack_alignment() {
  return packing.alignment ? packing.alignment : uint8_t(opt.default_pack_alignment);
}

local_packing::local_packing(uint8_t alignment) : saved_(std::move(packing)) { packing = {alignment, {}}; }

local_packing::~local_packing() { packing = std::move(saved_); }

} // namespace fe
