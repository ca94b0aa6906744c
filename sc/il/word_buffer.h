// The token stream while it is written: a byte buffer that grows by doubling, in pages, and lives in
// the client's memory.
#pragma once
#include <cstdint>
#include <cstring>
#include "sc/interface/export_table.h"

namespace sc::il {

class tk4_word_buffer {
 public:
  explicit tk4_word_buffer(const xlt_client_callbacks& client) : client_(client) {}
  ~tk4_word_buffer() { reset(); }
  tk4_word_buffer(const tk4_word_buffer&) = delete;
  tk4_word_buffer& operator=(const tk4_word_buffer&) = delete;

  bool open();                                  // drops the contents and starts with one page
  void reset();                                 // gives the storage back
  bool grow(uint32_t bytes);                    // makes room for at least so many more
  uint32_t put_bytes(const void* bytes, uint32_t count);   // how many fitted

  void put_word(uint32_t word) {
    if (capacity_ - size_ < sizeof word && !grow(sizeof word)) return;
    memcpy(data_ + size_, &word, sizeof word);
    size_ += sizeof word;
  }

  const uint8_t* data() const { return data_; }
  uint32_t size() const { return size_; }
  bool failed() const { return failed_; }       // some words are missing: no memory

  uint32_t* words() { return reinterpret_cast<uint32_t*>(data_); }
  uint32_t wordCount() const { return size_ / sizeof(uint32_t); }

 private:
  const xlt_client_callbacks& client_;
  uint8_t* data_ = nullptr;
  uint32_t size_ = 0;
  uint32_t capacity_ = 0;
  bool failed_ = false;
};

}  // namespace sc::il
