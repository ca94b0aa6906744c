#include "sc/core/arena.h"

#include <initializer_list>

#include "sc/core/compiler.h"
#include "sc/core/inline_vector.h"

namespace sc {

Arena* Arena::Create(Compiler* owner) { return new (owner->Alloc(sizeof(Arena))) Arena(owner); }

void Arena::Destroy(Compiler* owner, Arena*& slot) {
  if (!slot) return;
  slot->~Arena();
  owner->Free(slot);
  slot = nullptr;
}

// Most programs are small, and so is what most passes need: a chunk is cleared bit by bit, as far as it is used. `end_` is
// where that ends, and so where allocations come here.
void Arena::NewChunk(uint32_t size, bool fill) {
  constexpr uint32_t kStep = 2048;
  const uint32_t rounded = Aligned(size);
  const auto left = [&] { return uint32_t(reinterpret_cast<char*>(chunks_) + chunks_->size - current_); };
  if (!chunks_ || rounded < size || rounded > left()) {
    uint32_t payload = rounded > chunkSize_ ? rounded : chunkSize_;
    if (rounded < size || payload > INT32_MAX) owner_->FatalError(SCFatalMemory);
    uint32_t total = payload + sizeof(Chunk);
    Chunk* chunk = TakeSpare(total);
    if (!chunk) {
      chunk = static_cast<Chunk*>(owner_->Alloc(total));
      chunk->size = total;
    }
    chunk->next = chunks_;
    chunks_ = chunk;
    current_ = end_ = reinterpret_cast<char*>(chunk + 1);
    if (!fill && rounded > chunkSize_) return void(end_ += rounded);
  }
  char* const cleared = current_ + (left() - rounded > kStep ? rounded + kStep : left());
  memset(end_, 0, cleared - end_);
  end_ = cleared;
}

// Large ones are few: what grows with the program and is made once a pass. The smallest that suffices is taken.
Arena::Chunk* Arena::TakeSpare(uint32_t total) {
  Chunk** place = &spare_;
  if (total > kDefaultChunk + sizeof(Chunk)) {
    place = nullptr;
    for (Chunk** at = &spareLarge_; *at; at = &(*at)->next)
      if ((*at)->size >= total && (!place || (*at)->size < (*place)->size)) place = at;
  }
  if (!place || !*place) return nullptr;
  Chunk* chunk = *place;
  *place = chunk->next;
  return chunk;
}

void Arena::Recycle() {
  while (Chunk* chunk = chunks_) {
    chunks_ = chunk->next;
    Chunk*& list = chunk->size > kDefaultChunk + sizeof(Chunk) ? spareLarge_ : spare_;
    chunk->next = list;
    list = chunk;
  }
  current_ = end_ = nullptr;
  chunkSize_ = kDefaultChunk;
}

void Arena::ReleaseAll() {
  Recycle();
  for (Chunk** list : {&spare_, &spareLarge_})
    while (Chunk* chunk = *list) {
      *list = chunk->next;
      owner_->Free(chunk);
    }
  current_ = end_ = nullptr;
  chunkSize_ = kDefaultChunk;
}

void ListTooLong(Arena* arena) { arena->owner()->FatalError(SCFatalTypeTooSmall); }

}  // namespace sc
