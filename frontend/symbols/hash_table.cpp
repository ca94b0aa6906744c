// The hash table behind scopes, classes and caches: chained, with bucket counts from a list of primes.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "frontend/base/trace.h"
#include "frontend/diagnostics/diag_state.h"
#include "frontend/il/region.h"
#include "frontend/il/table_use.h"
#include "frontend/symbols/due_table.h"

namespace fe {

struct hash_entry {
  hash_entry* next;
  void* value;
  uint32_t hash;
};

struct hash_table {
  hash_function hash;
  hash_compare equal;
  int32_t region;                      // -1: general storage
  uint32_t bucket_count;
  uint32_t entry_count;
  hash_entry** buckets;
};

namespace {

constexpr uint32_t kPrimes[] = {        // each about 1.4 times the one before
    1,         5,         11,        17,        29,        41,        59,        83,        127,       179,
    251,       353,       499,       701,       983,       1381,      1949,      2729,      3821,      5351,
    7499,      10499,     14699,     20593,     28837,     40387,     56543,     79181,     110863,    155209,
    217307,    304253,    425959,    596363,    834913,    1168879,   1636457,   2291041,   3207461,   4490459,
    6286661,   8801327,   12321863,  17250641,  24150901,  33811277,  47335793,  66270121,  92778187,  129889477,
    181845299, 254583437, 356416861, 498983623, 698577083, 978007931, 1369211111, 1916895569};

hash_entry** alloc_buckets(int32_t region, uint32_t count) {
  size_t size = count * sizeof(hash_entry*);
  count_records(tr_hash_bucket, sizeof(hash_entry*), count);
  return static_cast<hash_entry**>(memset(alloc_in_region_or_general(region, size), 0, size));
}

uint32_t prime_for(uint32_t request) { return *std::lower_bound(std::begin(kPrimes), std::end(kPrimes) - 1, request); }

void resize(hash_table* table) {
  uint32_t old_count = table->bucket_count, count = prime_for(old_count * 4);
  if (is_traced("hash"))
    fprintf(diag.debug_output_file, "Resizing hash table at %p, old_size=%u, new_size=%u\n", static_cast<void*>(table),
            old_count, count);
  hash_entry** buckets = alloc_buckets(table->region, count);
  for (uint32_t i = 0; i < old_count; ++i)
    while (hash_entry* entry = table->buckets[i]) {
      table->buckets[i] = entry->next;
      hash_entry*& bucket = buckets[entry->hash % count];
      entry->next = bucket;
      bucket = entry;
    }
  if (table->region == -1) free_general(table->buckets, old_count * sizeof(hash_entry*));
  table->buckets = buckets;
  table->bucket_count = count;
}

} // namespace

hash_table* alloc_hash_table(int32_t region, uint32_t size_request, hash_function hash, hash_compare equal) {
  uint32_t count = prime_for(size_request);
  count_records(tr_hash_table, sizeof(hash_table));
  return new (alloc_in_region_or_general(region, sizeof(hash_table)))
      hash_table{hash, equal, region, count, 0, alloc_buckets(region, count)};
}

void** hash_table_lookup(hash_table* table, const void* key, bool enter) {
  uint32_t hash = table->hash(key);
  for (hash_entry* entry = table->buckets[hash % table->bucket_count]; entry; entry = entry->next)
    if (entry->hash == hash && table->equal(entry->value, key)) return &entry->value;
  if (!enter) return nullptr;
  if (++table->entry_count > table->bucket_count) resize(table);
  hash_entry*& bucket = table->buckets[hash % table->bucket_count];
  count_records(tr_hash_entry, sizeof(hash_entry));
  bucket = new (alloc_in_region_or_general(table->region, sizeof(hash_entry))) hash_entry{bucket, nullptr, hash};
  return &bucket->value;
}

static hash_table no_table{};
hash_table* const table_is_due = &no_table;

uint32_t hash_string_33(const char* text) {
  uint32_t hash = 0;
  for (; *text; ++text) hash = hash * 33 + uint32_t(int32_t(static_cast<signed char>(*text)));
  return hash;
}

} // namespace fe
