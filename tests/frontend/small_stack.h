#pragma once
#include <pthread.h>

#include "frontend/compiled.h"
#include "frontend/il/display.h"
#include "frontend/il/il_state.h"

// Compiles and prints the program on the 2 MB of stack that a thread may have.
inline std::string display_on_small_stack(const std::string& source, std::vector<const char*> options = {}) {
  struct {
    const std::string& source;
    std::vector<const char*> options;
    std::string messages;
  } job{source, options, ""};
  job.options.push_back("--no_warnings");
  auto run = [](void* argument) -> void* {
    fe::run_request request;
    request.back_end = [](void*) { fe::il_display().program(fe::il.header); };
    auto& [source, options, messages] = *static_cast<decltype(job)*>(argument);
    messages = compile(source, options, request).messages;
    return nullptr;
  };
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
#ifndef __SANITIZE_ADDRESS__
  pthread_attr_setstacksize(&attributes, 2 << 20);
#endif
  pthread_t thread;
  EXPECT_EQ(pthread_create(&thread, &attributes, run, &job), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
  return job.messages;
}
