#include "platform/thread_end.h"

#include <limits.h>
#include <pthread.h>

#include <algorithm>
#include <cassert>
#include <iterator>

namespace host {
namespace {

thread_local void (*releases[4])();
thread_local int count;
thread_local int rounds;

// The host may have keys, too, whose destructors compile. The system asks all keys several times, as long as some have a
// value: ours waits for the last time.
void endThread(void* key) {
  if (++rounds < PTHREAD_DESTRUCTOR_ITERATIONS) {
    pthread_setspecific(*static_cast<pthread_key_t*>(key), key);
    return;
  }
  while (count) releases[--count]();  // one may need another again
}

pthread_key_t key;
const bool hasKey = pthread_key_create(&key, endThread) == 0;

}  // namespace

void atThreadEnd(void (*release)()) {
  if (!hasKey || std::find(releases, releases + count, release) != releases + count) return;
  assert(count < int(std::size(releases)));
  releases[count++] = release;
  pthread_setspecific(key, &key);
}

}  // namespace host
