// Memory and containers of the shader compiler's core.
#include "sc/core/bitset.h"
#include "sc/core/hash_table.h"
#include "sc/core/opcode_table.h"
#include "sc/target/hw_tables.h"
#include "sc/target/shader_interface.h"
#include "sc/test_client.h"

using namespace sc;
using sctest::Client;

namespace {

TEST(Arena, ChunksComeFromTheClient) {
  Client client;
  {
    Compiler compiler(client.Info(), 4);
    Arena* arena = compiler.compileArena();
    // Constructing the compiler may already have asked for memory, so the record starts afresh and
    // the indices below count from here.
    client.sizes.clear();
    constexpr uint32_t header = 2 * sizeof(void*);
    arena->Malloc(4);
    // 20000 bytes don't fit a chunk of 16128 and get one of their own size with no room left over,
    // so the next 4 bytes open a third. The 0xFF bytes would show up below if memory were handed
    // out again uncleared.
    memset(arena->Malloc(20000), 0xFF, 20000);
    char* last = static_cast<char*>(arena->Malloc(4));
    EXPECT_EQ((std::vector<uint32_t>{16128 + header, 20000 + header, 16128 + header}), client.sizes);

    EXPECT_EQ(last + sizeof(void*), arena->Malloc(1));
    EXPECT_EQ(last + 2 * sizeof(void*), arena->Malloc(3));
    arena->ReleaseAll();
    arena->SetChunkSize(1000);
    // Larger than the chunk size of 1000, the request still gets one piece and fills it, so the 4
    // bytes after it open a chunk of the size set by then.
    const char* again = static_cast<char*>(arena->Malloc(16128));
    for (int i = 0; i < 16128; ++i) ASSERT_EQ(0, again[i]);
    arena->SetChunkSize(65536);
    arena->Malloc(4);
    EXPECT_EQ(16128 + header, client.sizes[3]);
    EXPECT_EQ(65536 + header, client.sizes[4]);
  }
  EXPECT_EQ(0, client.live);
}

TEST(Arena, NoMemoryEndsTheCompile) {
  for (int failAt = 0; failAt < 4; ++failAt) {
    Client client;
    client.failAt = failAt;
    {
      Compiler compiler(client.Info(), 4);
      // With failAt at 0 it is the constructor that runs out. Nothing here would catch an
      // exception, so it has to record the error and return.
      if (failAt > 0) {
        EXPECT_EQ(0u, compiler.errorCode);
        EXPECT_THROW(
            {
              compiler.compileArena()->Malloc(4);
              compiler.compileArena()->Malloc(20000);
            },
            CompileAborted);
      }
      EXPECT_EQ(2u, compiler.errorCode) << failAt;
    }
    EXPECT_EQ(0, client.live) << failAt;
  }
}

TEST(Vector, GrowsAndFillsWithZeros) {
  Client client;
  Compiler compiler(client.Info(), 4);
  Vector<int> v(compiler.passArena());
  v.PushBack(1);
  v.PushBack(2);
  // At grows the vector to reach its index: the size goes from 2 to 6, and the gap at 2 to 4 reads
  // as zero.
  v.At(5) = 6;
  EXPECT_EQ(8u, v.capacity());
  EXPECT_EQ((std::vector<int>{1, 2, 0, 0, 0, 6}), std::vector<int>(v.begin(), v.end()));
  EXPECT_EQ(6, v.PopBack());
  // Index 5 is past the end again after the pop, so At grows once more and must give 0, not the
  // old 6.
  EXPECT_EQ(0, v.At(5));
  v.Truncate(3);
  v.Insert(1) = 9;
  EXPECT_EQ((std::vector<int>{1, 9, 2, 0}), std::vector<int>(v.begin(), v.end()));
  v.Insert(5);
  EXPECT_EQ(6u, v.size());
  v.RemoveAt(0);
  EXPECT_EQ(9, v[0]);
}

std::vector<uint32_t> Members(const SparseBitSet& set) {
  std::vector<uint32_t> members;
  SparseBitSet::Iterator it(set);
  for (int32_t x = it.Next(); x >= 0; x = it.Next()) members.push_back(x);
  return members;
}

SparseBitSet SetOf(Arena* arena, uint32_t universe, std::vector<uint32_t> members) {
  SparseBitSet set(universe, arena);
  for (uint32_t x : members) set.Insert(x);
  return set;
}

TEST(BitVector, Ranges) {
  Client client;
  Compiler compiler(client.Info(), 4);
  Arena* arena = compiler.passArena();
  BitVector* bits = BitVector::Create(100, arena);
  for (uint32_t b : {0, 1, 3}) bits->SetBit(b);
  // Bits 0, 1 and 3 are set. Steps of 2 try 0, 2 and 4, and the pair at 4 is the first one free.
  EXPECT_EQ(4, bits->FindClearRange(0, 2, 2));
  EXPECT_EQ(2, bits->FindClearRange(0, 1));
  // The second argument is a length: bits 30 to 69 are set. The range of 27 from bit 4 ends on bit
  // 30 and so isn't clear.
  bits->SetRange(30, 40);
  EXPECT_EQ(43u, bits->Count());
  EXPECT_FALSE(bits->IsRangeClear(4, 27));
  EXPECT_TRUE(bits->IsRangeClear(70, 30));
  // From 28 on, only 70 to 99 has 30 clear bits in a row; 31 would run past the 100 bits.
  EXPECT_EQ(70, bits->FindClearRange(28, 30, 1));
  EXPECT_EQ(-1, bits->FindClearRange(28, 31, 1));
  bits->ClearRange(31, 38);
  EXPECT_EQ(30, bits->FindNext(4));
  EXPECT_EQ(69, bits->FindNext(31));
  EXPECT_EQ(-1, bits->FindNext(70));

  BitVector* small = BitVector::Create(10, arena);
  bits->SetRange(0, 100);
  EXPECT_EQ(100u, bits->Count());
  // The source is longer than the target; what lies beyond the target's 10 bits must not be
  // counted.
  small->Assign(*bits);
  EXPECT_EQ(10u, small->Count());
}

TEST(SparseBitSet, TurnsDenseAndBack) {
  Client client;
  Compiler compiler(client.Info(), 4);
  Arena* arena = compiler.passArena();
  SparseBitSet set(300, arena);
  // Adds 290, 280 and so on down to 230, then 5, so each new member belongs in front of those
  // already there.
  for (uint32_t x = 0; x < 8; ++x) {       // the last one is too many for a list
    set.Insert(x < 7 ? 290 - 10 * x : 5);
    EXPECT_EQ(x + 1, set.Count());
  }
  EXPECT_EQ((std::vector<uint32_t>{5, 230, 240, 250, 260, 270, 280, 290}), Members(set));
  set.Clear();
  EXPECT_TRUE(Members(set).empty());
  set.Insert(7);
  EXPECT_EQ((std::vector<uint32_t>{7}), Members(set));
  SparseBitSet never(50, arena, false, true);
  never.InsertRange(0, 50);
  EXPECT_EQ(50u, never.Count());

  // A walk survives what happens behind it.
  SparseBitSet walked = SetOf(arena, 300, {10, 20, 30});
  SparseBitSet::Iterator it(walked);
  it.Next();
  EXPECT_EQ(20, it.Next());
  // Both changes lie below 20, the last member given. The walk must neither repeat 20 nor go back
  // for 5.
  walked.Insert(5);
  walked.Remove(10);
  EXPECT_EQ(30, it.Next());
  EXPECT_EQ(-1, it.Next());
}

// out |= in - kill, whatever the three look like inside.
TEST(SparseBitSet, Transfer) {
  Client client;
  Compiler compiler(client.Info(), 4);
  Arena* arena = compiler.passArena();
  Vector<uint32_t> scratch(arena);
  // The three low bits choose, for in, kill and out in turn, whether the set starts as bits: eight
  // mixtures.
  for (int dense = 0; dense < 8; ++dense) {
    auto make = [arena](bool asBits, std::vector<uint32_t> members) {
      SparseBitSet set(300, arena, asBits);
      for (uint32_t x : members) set.Insert(x);
      return set;
    };
    SparseBitSet in = make(dense & 1, {1, 5, 9}), kill = make(dense & 2, {5}), out = make(dense & 4, {2});
    // in less kill is {1, 9}, which joins the 2 in out. The result tells whether out changed, so
    // repeating the call gives false.
    EXPECT_TRUE(in.Transfer(out, kill, BitVector::Create(300, arena), &scratch)) << dense;
    EXPECT_EQ((std::vector<uint32_t>{1, 2, 9}), Members(out)) << dense;
    EXPECT_FALSE(in.Transfer(out, kill, BitVector::Create(300, arena), &scratch)) << dense;
    EXPECT_TRUE(in.AddIntersection(out, kill, &scratch)) << dense;
    EXPECT_TRUE(out.Contains(5)) << dense;
    EXPECT_EQ((std::vector<uint32_t>{1, 2, 5, 9}), Members(out)) << dense;
  }
}

TEST(HashTable, GrowsInAFixedOrder) {
  Client client;
  Compiler compiler(client.Info(), 4);
  // The extra parentheses keep the macro from splitting its arguments at the comma of the
  // template.
  EXPECT_EQ(128u, (HashTable<uint32_t, IntTraits>(compiler.passArena(), 100).bucketCount()));
  struct ModuloTraits : IntTraits {
    static uint32_t Hash(uint32_t key) { return key; }
  };
  HashTable<uint32_t, ModuloTraits> table(compiler.passArena(), 4);
  for (uint32_t key : {4, 8, 12, 16}) table.Insert(key);
  EXPECT_EQ(4u, table.bucketCount());
  // Four entries fit four buckets without growth, though all of them share bucket 0; the fifth
  // doubles the count.
  table.Insert(20);
  EXPECT_EQ(8u, table.bucketCount());
  std::vector<uint32_t> order;
  for (uint32_t key : table) order.push_back(key);
  // With 8 buckets, 16 and 8 fall in bucket 0, and 20, 12 and 4 in bucket 4. Within a bucket the
  // newest comes first, also after growing.
  EXPECT_EQ((std::vector<uint32_t>{16, 8, 20, 12, 4}), order);
  EXPECT_TRUE(table.Remove(8) && !table.Remove(8) && !table.Find(8));

  HashMap<uint32_t, int, IntTraits> map(compiler.passArena(), 4);
  for (uint32_t key = 0; key < 1000; ++key) map.InsertPair(key, key + 1);
  for (uint32_t key = 0; key < 1000; ++key) ASSERT_EQ(int(key + 1), map.Lookup(key));
  // Key 7 already maps to 8, so the size stays. Inserting 9 then replaces the value, which SetPair
  // hands back as the old one.
  map.InsertPair(7, 8);
  EXPECT_EQ(1000u, map.size());
  map.InsertPair(7, 9);
  EXPECT_EQ(9, map.SetPair(7, 10));

  EXPECT_EQ(0xcaa3caa3u, HashInt(0));
}

TEST(ShaderInterface, SortedByKey) {
  Client client;
  Compiler compiler(client.Info(), 4);
  SCInterface interface(&compiler);
  // Looking up must not create: after the failed search for an id, its kind is still absent too.
  EXPECT_EQ(nullptr, interface.GetIdDescriptor(SCElementKind::ConstBuffer, 1));
  EXPECT_EQ(nullptr, interface.GetKindDescriptor(SCElementKind::ConstBuffer));
  for (uint32_t id : {5, 1, 3, 5}) interface.GetOrCreateIdDescriptor(SCElementKind::ConstBuffer, id);
  SCInterfaceKindDescriptor* kind = interface.GetKindDescriptor(SCElementKind::ConstBuffer);
  ASSERT_EQ(3u, kind->ids.size());
  for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(2 * i + 1, kind->ids[i]->key);
}

TEST(OpcodeTable, TellingRows) {
  EXPECT_STREQ("V_ADD_U32", SCOpcodeTable::Get(op::V_ADD_U32).name);
  EXPECT_EQ(52, kHwInsts[SCOpcodeTable::Get(op::V_ADD_U32).hwInst].Number(7));
  EXPECT_EQ(-1, kHwInsts[SCOpcodeTable::Get(op::V_ADD_U32).hwInst].Number(1));
  const SCOpcodeTable::Row& add = SCOpcodeTable::Get(op::V_ADD_CO_U32);
  EXPECT_EQ(SCInstKind::VectorOp3WithTwoOperands, add.kind);
  EXPECT_EQ(op::S_ADD_U32, add.scalarEquivalent);
  EXPECT_TRUE(add.commutative && add.writesCarry);
  EXPECT_EQ(1 << isa::Deverel | 1 << isa::Ilkmar, SCOpcodeTable::Get(op::S_DCACHE_WB).unavailableOn);
  EXPECT_EQ(SCOpcodeTable::kMaskSize, SCOpcodeTable::Get(op::V_CNDMASK_B32).srcSize[2]);
  EXPECT_EQ(2u, SCOpcodeTable::GetElementSize(op::V_PK_MAX_F16));
  EXPECT_EQ(op::V_XOR_B32, SCOpcodeTable::Find("V_XOR_B32", 9));
  // Eight characters are only the beginning of V_XOR_B32, and a beginning is no match.
  EXPECT_EQ(uint32_t(op::Absent), SCOpcodeTable::Find("V_XOR_B3", 8));
}

}  // namespace
