#include "sc/core/arena.h"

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

void Arena::NewChunk(uint32_t size) {
  uint32_t rounded = Aligned(size);
  uint32_t payload = rounded > chunkSize_ ? rounded : chunkSize_;
  if (rounded < size || payload > INT32_MAX) owner_->FatalError(SCFatalMemory);
  uint32_t total = payload + sizeof(Chunk);
  Chunk* chunk = static_cast<Chunk*>(owner_->Alloc(total));
  memset(chunk, 0, total);
  chunk->next = chunks_;
  chunk->size = total;
  chunks_ = chunk;
  current_ = reinterpret_cast<char*>(chunk + 1);
  end_ = reinterpret_cast<char*>(chunk) + total;
}

void Arena::ReleaseAll() {
  while (Chunk* chunk = chunks_) {
    chunks_ = chunk->next;
    owner_->Free(chunk);
  }
  current_ = end_ = nullptr;
  chunkSize_ = kDefaultChunk;
}

void ListTooLong(Arena* arena) { arena->owner()->FatalError(SCFatalTypeTooSmall); }

}  // namespace sc
