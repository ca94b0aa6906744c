#include "sc/core/bitset.h"

namespace sc {
namespace {

// The bits of word w that the range [first, first + count) covers.
uint32_t RangeMask(uint32_t w, uint32_t first, uint32_t count) {
  uint32_t low = first > 32 * w ? first - 32 * w : 0;
  uint64_t end = uint64_t(first) + count - 32 * w;
  uint32_t below = end >= 32 ? ~0u : (1u << end) - 1;
  return below & ~((1u << low) - 1);
}

uint32_t Smaller(uint32_t a, uint32_t b) { return a < b ? a : b; }

}  // namespace

// ---- BitVector ----------------------------------------------------------------------------------------

BitVector* BitVector::Create(uint32_t bitCount, Arena* arena) {
  uint32_t words = (uint64_t(bitCount) + 31) / 32;
  return new (arena->Malloc(sizeof(BitVector) + 4 * words)) BitVector(bitCount);   // arena memory is zero
}

void BitVector::SetRange(uint32_t first, uint32_t count) {
  assert(first + count <= bitCount_);
  for (uint32_t w = first / 32; 32 * w < first + count; ++w) words_[w] |= RangeMask(w, first, count);
}

void BitVector::ClearRange(uint32_t first, uint32_t count) {
  assert(first + count <= bitCount_);
  for (uint32_t w = first / 32; 32 * w < first + count; ++w) words_[w] &= ~RangeMask(w, first, count);
}

bool BitVector::IsRangeClear(uint32_t first, uint32_t count) const {
  assert(first + count <= bitCount_);
  for (uint32_t w = first / 32; 32 * w < first + count; ++w)
    if (words_[w] & RangeMask(w, first, count)) return false;
  return true;
}

void BitVector::Assign(const BitVector& other) {
  uint32_t common = Smaller(wordCount(), other.wordCount());
  memcpy(words_, other.words_, 4 * common);
  if (common && other.bitCount_ > bitCount_) words_[wordCount() - 1] &= LastMask();
  memset(words_ + common, 0, 4 * (wordCount() - common));
}

void BitVector::OrWith(const BitVector& other) {
  uint32_t common = Smaller(wordCount(), other.wordCount());
  for (uint32_t w = 0; w < common; ++w) words_[w] |= other.words_[w];
  if (common && other.bitCount_ > bitCount_) words_[wordCount() - 1] &= LastMask();
}

void BitVector::AndNot(const BitVector& other) {
  for (uint32_t w = 0; w < Smaller(wordCount(), other.wordCount()); ++w) words_[w] &= ~other.words_[w];
}

bool BitVector::OrAndNotInto(BitVector& destination, const BitVector& other) const {
  assert(destination.bitCount_ >= bitCount_);
  uint32_t added = 0;
  for (uint32_t w = 0; w < wordCount(); ++w) {
    uint32_t bits = words_[w] & ~(w < other.wordCount() ? other.words_[w] : 0);
    added |= bits & ~destination.words_[w];
    destination.words_[w] |= bits;
  }
  return added;
}

bool BitVector::OrAndInto(BitVector& destination, const BitVector& other) const {
  assert(destination.bitCount_ >= bitCount_);
  uint32_t added = 0;
  for (uint32_t w = 0; w < Smaller(wordCount(), other.wordCount()); ++w) {
    uint32_t bits = words_[w] & other.words_[w];
    added |= bits & ~destination.words_[w];
    destination.words_[w] |= bits;
  }
  return added;
}

uint32_t BitVector::Count() const {
  uint32_t count = 0;
  for (uint32_t w = 0; w < wordCount(); ++w) count += __builtin_popcount(words_[w]);
  return count;
}

int32_t BitVector::FindNext(uint32_t start) const {
  if (start >= bitCount_) return -1;
  uint32_t w = start / 32;
  uint32_t bits = words_[w] & (~0u << (start % 32));
  while (!bits) {
    if (++w == wordCount()) return -1;
    bits = words_[w];
  }
  return 32 * w + __builtin_ctz(bits);
}

int32_t BitVector::FindClearRange(uint32_t start, uint32_t count, uint32_t alignment) const {
  if (!alignment) alignment = 1;
  auto aligned = [alignment](uint64_t p) { return (p + alignment - 1) / alignment * alignment; };
  for (uint64_t p = aligned(start); p + count <= bitCount_;) {
    if (p < bitCount_ && words_[p / 32] == ~0u) {
      p = aligned((p / 32 + 1) * 32);
      continue;
    }
    if (IsRangeClear(p, count)) return p;
    p += alignment;
  }
  return -1;
}

// ---- SCSparseSet --------------------------------------------------------------------------------------

SCSparseSet::SCSparseSet(uint32_t universe, Arena* arena) : universe_(universe) {
  if (universe >= kMaxListed) {
    bits_ = BitVector::Create(universe, arena);
  } else {
    position_ = arena->MallocArray<uint32_t>(universe);
    members_ = arena->MallocArray<uint32_t>(universe);
  }
}

// ---- SparseBitSet -------------------------------------------------------------------------------------

SparseBitSet::SparseBitSet(uint32_t universe, Arena* arena, bool forceDense, bool forceSparse)
    : arena_(arena), universe_(universe) {
  if (forceDense || (!forceSparse && universe < 256)) {
    dense_ = BitVector::Create(universe, arena);
    return;
  }
  sparse_ = new (arena) Vector<uint32_t>(arena);
  if (forceSparse) {
    threshold_ = universe + 1;
  } else {
    uint32_t t = 8;
    while (t <= universe / 32) t *= 2;
    threshold_ = t / 2 - 1;
  }
}

uint32_t SparseBitSet::LowerBound(uint32_t x) const {
  uint32_t low = 0, high = sparse_->size();
  while (low < high) {
    uint32_t middle = (low + high) / 2;
    if ((*sparse_)[middle] < x) low = middle + 1; else high = middle;
  }
  return low;
}

void SparseBitSet::ConvertToDense(const Vector<uint32_t>* members) {
  if (!members) members = sparse_;
  dense_ = spareDense_;
  spareDense_ = nullptr;
  if (dense_) dense_->ClearAll(); else dense_ = BitVector::Create(universe_, arena_);
  for (uint32_t x : *members) dense_->SetBit(x);
  spareSparse_ = sparse_;
  sparse_ = nullptr;
}

void SparseBitSet::TakeSparse(const Vector<uint32_t>& members) {
  if (members.size() >= threshold_) return ConvertToDense(&members);
  sparse_->Resize(members.size());
  memcpy(sparse_->begin(), members.begin(), 4 * members.size());
}

bool SparseBitSet::Contains(uint32_t x) const {
  if (dense_) return dense_->TestBit(x);
  uint32_t i = LowerBound(x);
  return i < sparse_->size() && (*sparse_)[i] == x;
}

void SparseBitSet::Insert(uint32_t x) {
  assert(x < universe_);
  if (!dense_) {
    uint32_t i = LowerBound(x);
    if (i < sparse_->size() && (*sparse_)[i] == x) return;
    if (sparse_->size() != threshold_) {
      sparse_->Insert(i) = x;
      return;
    }
    ConvertToDense(nullptr);
  }
  dense_->SetBit(x);
}

void SparseBitSet::InsertRange(uint32_t first, uint32_t count) {
  if (dense_) return dense_->SetBitOrRange(first, count);
  for (uint32_t i = 0; i < count; ++i) Insert(first + i);
}

bool SparseBitSet::Remove(uint32_t x) {
  if (!Contains(x)) return false;
  if (dense_) dense_->ClearBit(x); else sparse_->RemoveAt(LowerBound(x));
  return true;
}

void SparseBitSet::Clear() {
  if (spareSparse_) {
    sparse_ = spareSparse_;
    spareSparse_ = nullptr;
    spareDense_ = dense_;
    dense_ = nullptr;
  }
  if (dense_) dense_->ClearAll(); else sparse_->Clear();
}

void SparseBitSet::Assign(const SparseBitSet& other) {
  if (this == &other) return;
  if (other.dense_) {
    if (!dense_) {
      sparse_->Clear();
      ConvertToDense(nullptr);
    }
    dense_->Assign(*other.dense_);
    return;
  }
  Clear();
  for (uint32_t x : *other.sparse_) {
    if (x >= universe_) break;
    if (dense_) dense_->SetBit(x); else sparse_->PushBack(x);
  }
  if (!dense_ && sparse_->size() > threshold_) ConvertToDense(nullptr);
}

void SparseBitSet::InsertAll(const SparseBitSet& other) {
  if (other.dense_) {
    if (!dense_) ConvertToDense(nullptr);
    dense_->OrWith(*other.dense_);
  } else {
    for (uint32_t x : *other.sparse_) Insert(x);
  }
}

void SparseBitSet::UnionWithScratch(const SparseBitSet& other, Vector<uint32_t>* scratch) {
  if (dense_ || other.dense_) return InsertAll(other);
  scratch->Clear();
  const uint32_t *a = sparse_->begin(), *b = other.sparse_->begin();
  const uint32_t *aEnd = sparse_->end(), *bEnd = other.sparse_->end();
  while (a != aEnd || b != bEnd) {
    if (b == bEnd || (a != aEnd && *a <= *b)) {
      if (b != bEnd && *a == *b) ++b;
      scratch->PushBack(*a++);
    } else {
      scratch->PushBack(*b++);
    }
  }
  TakeSparse(*scratch);
}

bool SparseBitSet::Transfer(SparseBitSet& out, const SparseBitSet& kill, BitVector* scratchBits,
                            Vector<uint32_t>* scratch) const {
  if (dense_) {
    const BitVector* killBits = kill.dense_;
    if (!killBits) {
      for (uint32_t x : *kill.sparse_) scratchBits->SetBit(x);
      killBits = scratchBits;
    }
    if (!out.dense_) out.ConvertToDense(nullptr);
    const bool changed = dense_->OrAndNotInto(*out.dense_, *killBits);
    if (!kill.dense_)
      for (uint32_t x : *kill.sparse_) scratchBits->ClearBit(x);
    return changed;
  }
  bool changed = false;
  if (out.dense_ || kill.dense_) {
    for (uint32_t x : *sparse_)
      if (!kill.Contains(x) && !out.Contains(x)) out.Insert(x), changed = true;
    return changed;
  }
  scratch->Clear();
  const uint32_t *o = out.sparse_->begin(), *oEnd = out.sparse_->end();
  for (uint32_t x : *sparse_) {
    while (o != oEnd && *o < x) scratch->PushBack(*o++);
    if (o != oEnd && *o == x) continue;   // copied with the rest
    if (!kill.Contains(x)) scratch->PushBack(x), changed = true;
  }
  if (!changed) return false;
  while (o != oEnd) scratch->PushBack(*o++);
  out.TakeSparse(*scratch);
  return true;
}

bool SparseBitSet::AddIntersection(SparseBitSet& out, const SparseBitSet& other,
                                   Vector<uint32_t>* scratch) const {
  if (dense_ && other.dense_) {
    if (!out.dense_) out.ConvertToDense(nullptr);
    return dense_->OrAndInto(*out.dense_, *other.dense_);
  }
  // The listed one of the two leads.
  const SparseBitSet& listed = dense_ ? other : *this;
  const SparseBitSet& tested = dense_ ? *this : other;
  scratch->Clear();
  for (uint32_t x : *listed.sparse_)
    if (x < tested.universe_ && tested.Contains(x) && !out.Contains(x)) scratch->PushBack(x);
  for (uint32_t x : *scratch) out.Insert(x);
  return !scratch->empty();
}

int32_t SparseBitSet::Iterator::Next() {
  if (set_.dense_) {
    int32_t next = set_.dense_->FindNext(last_ + 1);
    if (next >= 0) last_ = next;
    return next;
  }
  const Vector<uint32_t>& list = *set_.sparse_;
  // index_ is the place behind the last member, unless the list has changed.
  if (last_ >= 0 && (index_ == 0 || index_ > list.size() || list[index_ - 1] != uint32_t(last_)))
    index_ = set_.LowerBound(last_ + 1);
  if (index_ >= list.size()) return -1;
  return last_ = list[index_++];
}

}  // namespace sc
