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

void Arena::NewChunk(uint32_t size, bool fill) {
  uint32_t rounded = Aligned(size);
  uint32_t payload = rounded > chunkSize_ ? rounded : chunkSize_;
  if (rounded < size || payload > INT32_MAX) owner_->FatalError(SCFatalMemory);
  uint32_t total = payload + sizeof(Chunk);
  Chunk* chunk = TakeSpare(total);
  if (!chunk) {
    chunk = static_cast<Chunk*>(owner_->Alloc(total));
    chunk->size = total;
  }
  if (fill || rounded <= chunkSize_) memset(chunk + 1, 0, total - sizeof(Chunk));
  chunk->next = chunks_;
  chunks_ = chunk;
  current_ = reinterpret_cast<char*>(chunk + 1);
  end_ = reinterpret_cast<char*>(chunk) + total;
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
