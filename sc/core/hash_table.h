// Hash tables in an arena, walked in an order that depends on keys and insertions only, never on addresses.
// Keys that are addresses have a table of their own, at the end.
//
// A table is a power of two of buckets, each a list in order of insertion. Traits give
//     static uint32_t Hash(const K&);
//     static bool Equal(const K& stored, const K& wanted);
// A set may hold equal keys twice: Insert doesn't look. A map may hold several values for a key: Lookup
// finds the newest.
#pragma once

#include "sc/core/arena.h"

namespace sc {

// A well-mixing hash of one word.
inline uint32_t HashInt(uint32_t x) {
  x = ~x + (x << 15);
  x ^= x >> 12;
  x *= 5;
  x ^= x >> 4;
  x *= 2057;
  return x ^ (x >> 16);
}

struct IntTraits {
  static uint32_t Hash(uint32_t key) { return HashInt(key); }
  static bool Equal(uint32_t a, uint32_t b) { return a == b; }
};

template <class K, class V>
struct HashPair {
  K key;
  V value;
};
template <class K, class V>
const K& HashKey(const HashPair<K, V>& pair) { return pair.key; }
template <class K>
const K& HashKey(const K& key) { return key; }

template <class Entry, class Traits>
class HashBuckets {
 public:
  using Bucket = Vector<Entry>;

  HashBuckets(Arena* arena, uint32_t count) : arena_(arena) {
    while (bucketCount_ < count) bucketCount_ *= 2;
    buckets_ = arena->MallocArray<Bucket*>(bucketCount_);
  }

  uint32_t size() const { return size_; }
  uint32_t bucketCount() const { return bucketCount_; }

  void Clear() {
    for (uint32_t i = 0; i < bucketCount_; ++i)
      if (buckets_[i]) buckets_[i]->Clear();
    size_ = 0;
  }

  // Buckets in order, each from its newest entry to its oldest.
  class Iterator {
   public:
    Iterator(const HashBuckets* table, uint32_t bucket) : table_(table), bucket_(bucket) { Settle(); }
    Entry& operator*() const { return (*table_->buckets_[bucket_])[left_ - 1]; }
    Iterator& operator++() {
      if (--left_ == 0) ++bucket_, Settle();
      return *this;
    }
    bool operator!=(const Iterator& other) const { return bucket_ != other.bucket_ || left_ != other.left_; }

   private:
    void Settle() {
      for (left_ = 0; bucket_ < table_->bucketCount_; ++bucket_)
        if (Bucket* bucket = table_->buckets_[bucket_])
          if ((left_ = bucket->size())) return;
    }
    const HashBuckets* table_;
    uint32_t bucket_;
    uint32_t left_ = 0;
  };
  Iterator begin() const { return Iterator(this, 0); }
  Iterator end() const { return Iterator(this, bucketCount_); }

 protected:
  template <class K>
  Bucket* BucketOf(const K& key) const { return buckets_[Traits::Hash(key) & (bucketCount_ - 1)]; }

  // The bucket that a new entry goes into, with the entry counted.
  template <class K>
  Bucket* Grown(const K& key) {
    Bucket*& bucket = buckets_[Traits::Hash(key) & (bucketCount_ - 1)];
    if (!bucket) bucket = new (arena_) Bucket(arena_);
    return bucket;
  }
  void Added(const Bucket* bucket) {
    if (size_++ > 4 * bucketCount_ || bucket->size() > bucketCount_) Double();
  }

  Arena* arena_;
  uint32_t size_ = 0;

 private:
  void Double() {
    uint32_t old = bucketCount_;
    Bucket** buckets = arena_->MallocArray<Bucket*>(2 * old);
    memcpy(buckets, buckets_, old * sizeof(Bucket*));
    buckets_ = buckets;
    bucketCount_ = 2 * old;
    for (uint32_t i = 0; i < old; ++i) {
      Bucket* bucket = buckets_[i];
      if (!bucket) continue;
      uint32_t kept = 0;
      for (Entry entry : *bucket) {
        if ((Traits::Hash(HashKey(entry)) & (bucketCount_ - 1)) == i) {
          (*bucket)[kept++] = entry;
        } else {
          if (!buckets_[i + old]) buckets_[i + old] = new (arena_) Bucket(arena_);
          buckets_[i + old]->PushBack(entry);
        }
      }
      bucket->Truncate(kept);
    }
  }

  uint32_t bucketCount_ = 1;
  Bucket** buckets_;     // null until the first entry comes
};

// A set of pointers or numbers.
template <class K, class Traits>
class HashTable : public HashBuckets<K, Traits> {
  using Base = HashBuckets<K, Traits>;

 public:
  HashTable(Arena* arena, uint32_t buckets) : Base(arena, buckets) {}

  void Insert(K key) {
    auto* bucket = this->Grown(key);
    bucket->PushBack(key);
    this->Added(bucket);
  }
  // The newest stored key that equals this one, or null.
  K Find(const K& key) const {
    if (auto* bucket = this->BucketOf(key))
      for (uint32_t i = bucket->size(); i-- > 0;)
        if (Traits::Equal((*bucket)[i], key)) return (*bucket)[i];
    return K();
  }
  bool Remove(const K& key) {
    if (auto* bucket = this->BucketOf(key))
      for (uint32_t i = bucket->size(); i-- > 0;)
        if (Traits::Equal((*bucket)[i], key)) return bucket->RemoveAt(i), --this->size_, true;
    return false;
  }
};

template <class K, class V, class Traits>
class HashMap : public HashBuckets<HashPair<K, V>, Traits> {
  using Pair = HashPair<K, V>;
  using Base = HashBuckets<Pair, Traits>;

 public:
  HashMap(Arena* arena, uint32_t buckets) : Base(arena, buckets) {}

  // Adds the pair unless the very same is there.
  void InsertPair(K key, V value) {
    auto* bucket = this->Grown(key);
    for (const Pair& pair : *bucket)
      if (Traits::Equal(pair.key, key) && pair.value == value) return;
    bucket->PushBack({key, value});
    this->Added(bucket);
  }
  // The newest value of the key, or zero.
  V Lookup(const K& key) const {
    const Pair* pair = Find(key);
    return pair ? pair->value : V();
  }
  bool Contains(const K& key) const { return Find(key); }
  // Gives the key this value alone; answers the previous one, or zero.
  V SetPair(K key, V value) {
    if (Pair* pair = const_cast<Pair*>(Find(key))) {
      V old = pair->value;
      pair->value = value;
      return old;
    }
    auto* bucket = this->Grown(key);
    bucket->PushBack({key, value});
    this->Added(bucket);
    return V();
  }

 private:
  const Pair* Find(const K& key) const {
    if (auto* bucket = this->BucketOf(key))
      for (uint32_t i = bucket->size(); i-- > 0;)
        if (Traits::Equal((*bucket)[i].key, key)) return &(*bucket)[i];
    return nullptr;
  }
};

// A map whose keys are looked up by identity. It can't be walked, for addresses decide in which bucket an entry is. They
// decide nothing else: the entries lie in order of insertion, and room is made by their number, so that a compile takes
// the same memory each time.
struct IdTraits;
template <class K, class V>
class HashMap<K, V, IdTraits> {
 public:
  HashMap(Arena* arena, uint32_t buckets) : entries_(arena) {
    while (bucketCount_ < buckets) bucketCount_ *= 2;
    newest_ = arena->MallocArray<uint32_t>(bucketCount_);
  }

  uint32_t size() const { return entries_.size(); }
  void InsertPair(K key, V value) { SetPair(key, value); }
  // The value of the key, or zero.
  V Lookup(const K& key) const {
    const uint32_t place = Find(key);
    return place ? entries_[place - 1].value : V();
  }
  bool Contains(const K& key) const { return Find(key); }
  // Gives the key this value alone; answers the previous one, or zero.
  V SetPair(K key, V value) {
    if (const uint32_t place = Find(key)) {
      V old = entries_[place - 1].value;
      entries_[place - 1].value = value;
      return old;
    }
    if (entries_.size() == bucketCount_) Double();
    entries_.PushBack({key, value, 0});
    Link(entries_.size());
    return V();
  }
  void Clear() {
    entries_.Clear();
    memset(newest_, 0, bucketCount_ * sizeof *newest_);
  }

 private:
  struct Entry {
    K key;
    V value;
    uint32_t older;     // the one before it in its bucket. Places count from 1 on
  };

  // Neighbours in memory get neighbouring buckets: passes look keys up in about that order.
  uint32_t& Newest(const void* key) const {
    const uint32_t address = uint32_t(uintptr_t(key));
    return newest_[((address >> 6) + (address >> 17)) & (bucketCount_ - 1)];
  }
  uint32_t Find(const K& key) const {
    uint32_t place = Newest(key);
    while (place && entries_[place - 1].key != key) place = entries_[place - 1].older;
    return place;
  }
  void Link(uint32_t place) {
    uint32_t& newest = Newest(entries_[place - 1].key);
    entries_[place - 1].older = newest;
    newest = place;
  }
  void Double() {
    bucketCount_ *= 2;
    newest_ = entries_.arena()->template MallocArray<uint32_t>(bucketCount_);
    for (uint32_t place = 1; place <= entries_.size(); ++place) Link(place);
  }

  Vector<Entry> entries_;
  uint32_t bucketCount_ = 1;
  uint32_t* newest_;
};

}  // namespace sc
