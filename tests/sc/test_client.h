// What tests of the shader compiler start from: a client, and a compiler for it.
#pragma once

#include <gtest/gtest.h>
#include <stdio.h>
#include <stdlib.h>

#include <string>
#include <vector>

#include "sc/core/compiler.h"

namespace sctest {

// A client that counts what it gives, can run out of memory at a chosen allocation, and keeps machine code and
// messages.
struct Client {
  std::vector<uint32_t> sizes;
  int live = 0;
  int failAt = -1;
  std::vector<uint32_t> code;
  std::string printed;

  SCCreateInfo Info() {
    SCCreateInfo info = {};
    info.client = this;
    info.allocate = [](void* client, uint32_t size) -> void* {
      Client* self = static_cast<Client*>(client);
      if (self->failAt-- == 0) return nullptr;
      self->sizes.push_back(size);
      ++self->live;
      return malloc(size);
    };
    info.free = [](void* client, void* block) {
      --static_cast<Client*>(client)->live;
      free(block);
      return 0;
    };
    info.allocateCode = [](void* client, uint32_t size, void*) -> void* {
      Client* self = static_cast<Client*>(client);
      self->code.resize(size / 4);
      return self->code.data();
    };
    info.print = [](void* client, const char*, const char* format, va_list arguments) -> uint32_t {
      va_list again;
      va_copy(again, arguments);
      std::string text(vsnprintf(nullptr, 0, format, again) + 1, '\0');
      va_end(again);
      vsnprintf(&text[0], text.size(), format, arguments);
      static_cast<Client*>(client)->printed += text.c_str();
      return 0;
    };
    return info;
  }
};

}  // namespace sctest
