#include "sc/il/word_buffer.h"
#include <algorithm>

namespace sc::il {

constexpr uint32_t kPage = 4096;

void tk4_word_buffer::reset() {
  if (data_ && client_.free) client_.free(client_.client, data_);
  data_ = nullptr;
  size_ = capacity_ = 0;
}

bool tk4_word_buffer::open() {
  reset();
  failed_ = false;
  return grow(1);
}

bool tk4_word_buffer::grow(uint32_t bytes) {
  const uint64_t wanted = (uint64_t(bytes) + kPage - 1 + 2 * uint64_t(capacity_)) / kPage * kPage;
  void* block = client_.allocate && wanted <= UINT32_MAX ? client_.allocate(client_.client, uint32_t(wanted)) : nullptr;
  if (!block) {
    failed_ = true;
    return false;
  }
  if (data_) {
    memcpy(block, data_, size_);
    if (client_.free) client_.free(client_.client, data_);
  }
  data_ = static_cast<uint8_t*>(block);
  capacity_ = uint32_t(wanted);
  return true;
}

uint32_t tk4_word_buffer::put_bytes(const void* bytes, uint32_t count) {
  if (capacity_ - size_ < count) grow(count);
  count = std::min(count, capacity_ - size_);
  if (count) memcpy(data_ + size_, bytes, count);
  size_ += count;
  return count;
}

}  // namespace sc::il
