// Memory of a compile: an arena gives out pieces of large chunks and takes them all back at once.
//
// Everything that the shader compiler builds lives in one of the Compiler's arenas. Nothing is freed alone
// and no destructor runs, so objects in an arena own nothing outside it.
//
//     SCBlock* block = new (compiler->compileArena()) SCBlock(cfg);     // lives as long as the program
//     Vector<SCBlock*> stack(compiler->passArena());                    // gone when the pass is over
#pragma once

#include <assert.h>
#include <stddef.h>
#include <stdint.h>
#include <string.h>

#include <new>
#include <type_traits>

namespace sc {

class Compiler;

class Arena {
 public:
  static constexpr uint32_t kDefaultChunk = 16128;   // payload bytes; two words more hold the chunk's header

  explicit Arena(Compiler* owner) : owner_(owner) {}
  ~Arena() { ReleaseAll(); }
  Arena(const Arena&) = delete;
  Arena& operator=(const Arena&) = delete;

  // The arena object itself comes from the client, too.
  static Arena* Create(Compiler* owner);
  static void Destroy(Compiler* owner, Arena*& slot);   // leaves null in the slot

  // Zero-filled, aligned for pointers, never null: a client without memory ends the compile. Without `fill`, what is so
  // large that it has a chunk for itself is as the client gave it.
  void* Malloc(uint32_t size, bool fill = true) {
    uint32_t rounded = Aligned(size);
    if (rounded < size || rounded > uint32_t(end_ - current_)) NewChunk(size, fill);
    void* block = current_;
    current_ += rounded;
    return block;
  }

  template <class T>
  T* MallocArray(uint32_t count, bool fill = true) {
    return static_cast<T*>(Malloc(count <= UINT32_MAX / sizeof(T) ? count * sizeof(T) : UINT32_MAX, fill));
  }

  // Gives all chunks back. The arena stays usable.
  void ReleaseAll();
  // Forgets what lies in the chunks, and uses them again: new memory costs more than all that a pass does with it.
  void Recycle();

  // Raises the payload of later chunks. A release sets it back.
  void SetChunkSize(int32_t size) { chunkSize_ = size > int32_t(kDefaultChunk) ? size : kDefaultChunk; }

  Compiler* owner() const { return owner_; }

 private:
  struct Chunk {
    Chunk* next;      // the chunk obtained before this one
    uint32_t size;    // bytes, with this header
  };

  Chunk* TakeSpare(uint32_t total);
  static uint32_t Aligned(uint32_t size) { return (size + alignof(void*) - 1) & -uint32_t(alignof(void*)); }
  void NewChunk(uint32_t size, bool fill);

  Compiler* owner_;
  Chunk* chunks_ = nullptr;
  Chunk *spare_ = nullptr, *spareLarge_ = nullptr;  // recycled: of the default size, and others
  char* current_ = nullptr;    // next free byte of the newest chunk
  char* end_ = nullptr;
  uint32_t chunkSize_ = kDefaultChunk;
};

}  // namespace sc

inline void* operator new(size_t size, sc::Arena* arena) { return arena->Malloc(size); }
inline void operator delete(void*, sc::Arena*) {}

namespace sc {

// A growable array of plain values. It starts with room for two and doubles.
template <class T>
class Vector {
  static_assert(std::is_trivially_copyable<T>::value, "elements are moved as bytes");

 public:
  explicit Vector(Arena* arena) : data_(arena->MallocArray<T>(2)), arena_(arena) {}

  uint32_t size() const { return size_; }
  uint32_t capacity() const { return capacity_; }
  bool empty() const { return size_ == 0; }
  Arena* arena() const { return arena_; }
  T* begin() { return data_; }
  T* end() { return data_ + size_; }
  const T* begin() const { return data_; }
  const T* end() const { return data_ + size_; }

  T& operator[](uint32_t i) { return assert(i < size_), data_[i]; }
  const T& operator[](uint32_t i) const { return assert(i < size_), data_[i]; }
  T& back() { return (*this)[size_ - 1]; }

  // Element i, whatever i is: an index past the end extends the array with zeros.
  T& At(uint32_t i) {
    if (i >= size_) Resize(i + 1);
    return data_[i];
  }

  void PushBack(T value) {
    if (size_ == capacity_) Grow(size_ + 1);
    data_[size_++] = value;
  }

  T PopBack() { return assert(size_ > 0), data_[--size_]; }

  // Puts a zero element at i and returns it; from there on, elements move up by one.
  T& Insert(uint32_t i) {
    uint32_t old = size_;
    Resize((i > old ? i : old) + 1);
    if (i < old) memmove(data_ + i + 1, data_ + i, (old - i) * sizeof(T));
    memset(static_cast<void*>(data_ + i), 0, sizeof(T));
    return data_[i];
  }

  void RemoveAt(uint32_t i) {
    assert(i < size_);
    memmove(data_ + i, data_ + i + 1, (--size_ - i) * sizeof(T));
  }

  // Index of the first element equal to `value`, or -1.
  int32_t IndexOf(const T& value) const {
    for (uint32_t i = 0; i < size_; ++i)
      if (data_[i] == value) return i;
    return -1;
  }

  void Clear() { size_ = 0; }
  void Truncate(uint32_t size) { assert(size <= size_), size_ = size; }

  // New elements are zero.
  void Resize(uint32_t size) {
    if (size > capacity_) Grow(size);
    if (size > size_) memset(static_cast<void*>(data_ + size_), 0, (size - size_) * sizeof(T));
    size_ = size;
  }

  // Room for exactly so many, for who knows their number.
  void Reserve(uint32_t count) {
    if (count <= capacity_) return;
    T* data = arena_->MallocArray<T>(count, false);
    memcpy(static_cast<void*>(data), data_, size_ * sizeof(T));
    data_ = data;
    capacity_ = count;
  }

 private:
  void Grow(uint32_t count) {
    uint32_t capacity = capacity_;
    while (capacity < count) capacity = capacity > UINT32_MAX / 2 ? UINT32_MAX : capacity * 2;
    Reserve(capacity);
  }

  uint32_t capacity_ = 2;
  uint32_t size_ = 0;
  T* data_;
  Arena* arena_;
};

// Lets the standard containers draw from an arena: std::unordered_map<K, V, H, E, ArenaAllocator<…>>.
template <class T>
struct ArenaAllocator {
  using value_type = T;
  Arena* arena;

  ArenaAllocator(Arena* a) : arena(a) {}
  template <class U>
  ArenaAllocator(const ArenaAllocator<U>& other) : arena(other.arena) {}
  T* allocate(size_t n) { return arena->MallocArray<T>(n); }
  void deallocate(T*, size_t) {}
  template <class U>
  bool operator==(const ArenaAllocator<U>& other) const { return arena == other.arena; }
  template <class U>
  bool operator!=(const ArenaAllocator<U>& other) const { return arena != other.arena; }
};

}  // namespace sc
