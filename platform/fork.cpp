#include "platform/fork.h"

#include <pthread.h>
#include <unistd.h>

#include <mutex>
#include <new>

namespace host {
namespace {

constexpr int kLongestWait = 20000;  // milliseconds: busy machines take that long for a first compile

std::mutex sharing;
thread_local unsigned held;  // by this thread: how often

unsigned beginners;                      // threads at something new, and how often
thread_local unsigned ownBeginnings;

const InChild* inChild;  // the last one made

void waitForOthers() {
  for (int waited = 0;; ++waited) {
    if (!held++) sharing.lock();
    if (beginners == ownBeginnings || waited == kLongestWait) return;
    if (!--held) sharing.unlock();
    usleep(1000);
  }
}

void goOn() {
  if (!--held) sharing.unlock();
}

void beginChild() {
  beginners = ownBeginnings;
  for (const InChild* each = inChild; each; each = each->next) each->putInOrder();
  goOn();
}

[[maybe_unused]] const int registered = pthread_atfork(waitForOthers, goOn, beginChild);

}  // namespace

Sharing::Sharing() {
  if (!held++) sharing.lock();
}

Sharing::~Sharing() { goOn(); }

FirstTime::FirstTime(std::atomic<bool>& done) : done(done ? nullptr : &done) {
  if (!this->done) return;
  const Sharing lock;
  ++beginners, ++ownBeginnings;
}

FirstTime::~FirstTime() {
  if (!done) return;
  *done = true;
  const Sharing lock;
  --beginners, --ownBeginnings;
}

InChild::InChild(void (*putInOrder)()) : putInOrder(putInOrder), next(inChild) { inChild = this; }

}  // namespace host
