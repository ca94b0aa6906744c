// Memory and containers of the shader compiler's core.
#include <gtest/gtest.h>
#include <stdlib.h>

#include <vector>

#include "sc/core/bitset.h"
#include "sc/core/dominators.h"
#include "sc/core/inst_visitor.h"
#include "sc/core/retry.h"
#include "sc/core/object_descriptor.h"
#include "sc/core/shader_info.h"
#include "sc/core/ssa.h"
#include "sc/core/use_map.h"
#include "sc/target/hw_limits.h"
#include "sc/target/shader_interface.h"
#include "sc/target/target_info.h"

using namespace sc;

namespace {

// A client that counts what it gives, and can run out of memory at a chosen allocation.
struct Client {
  std::vector<uint32_t> sizes;
  int live = 0;
  int failAt = -1;

  SCCreateInfo Info() {
    SCCreateInfo info = {};
    info.client = this;
    info.allocate = [](void* client, uint32_t size) -> void* {
      Client* self = static_cast<Client*>(client);
      if (self->failAt-- == 0) return nullptr;
      self->sizes.push_back(size);
      ++self->live;
      return malloc(size);
    };
    info.free = [](void* client, void* block) {
      --static_cast<Client*>(client)->live;
      free(block);
      return 0;
    };
    return info;
  }
};

TEST(Arena, ChunksComeFromTheClient) {
  Client client;
  {
    Compiler compiler(client.Info(), 4);
    Arena* arena = compiler.compileArena();
    client.sizes.clear();
    arena->Malloc(4);
    memset(arena->Malloc(20000), 0xFF, 20000);
    char* last = static_cast<char*>(arena->Malloc(4));
    EXPECT_EQ((std::vector<uint32_t>{16136, 20008, 16136}), client.sizes);

    EXPECT_EQ(last + 4, arena->Malloc(1));
    EXPECT_EQ(last + 8, arena->Malloc(3));
    arena->ReleaseAll();
    arena->SetChunkSize(1000);
    const char* again = static_cast<char*>(arena->Malloc(16128));
    for (int i = 0; i < 16128; ++i) ASSERT_EQ(0, again[i]);
    arena->SetChunkSize(65536);
    arena->Malloc(4);
    EXPECT_EQ(16136u, client.sizes[3]);
    EXPECT_EQ(65544u, client.sizes[4]);
  }
  EXPECT_EQ(0, client.live);
}

TEST(Arena, NoMemoryEndsTheCompile) {
  for (int failAt = 0; failAt < 4; ++failAt) {
    Client client;
    client.failAt = failAt;
    {
      Compiler compiler(client.Info(), 4);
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
  v.At(5) = 6;
  EXPECT_EQ(8u, v.capacity());
  EXPECT_EQ((std::vector<int>{1, 2, 0, 0, 0, 6}), std::vector<int>(v.begin(), v.end()));
  EXPECT_EQ(6, v.PopBack());
  EXPECT_EQ(0, v.At(5));
  v.Truncate(3);
  v.Insert(1) = 9;
  EXPECT_EQ((std::vector<int>{1, 9, 2, 0}), std::vector<int>(v.begin(), v.end()));
  v.Insert(5);
  EXPECT_EQ(6u, v.size());
  v.RemoveAt(0);
  EXPECT_EQ(9, v[0]);
}

TEST(ShaderInterface, SortedByKey) {
  Client client;
  Compiler compiler(client.Info(), 4);
  SCInterface interface(&compiler);
  EXPECT_EQ(nullptr, interface.GetIdDescriptor(SCElementKind::ConstBuffer, 1));
  EXPECT_EQ(nullptr, interface.GetKindDescriptor(SCElementKind::ConstBuffer));
  for (uint32_t id : {5, 1, 3, 5}) interface.GetOrCreateIdDescriptor(SCElementKind::ConstBuffer, id);
  SCInterfaceKindDescriptor* kind = interface.GetKindDescriptor(SCElementKind::ConstBuffer);
  ASSERT_EQ(3u, kind->ids.size());
  for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(2 * i + 1, kind->ids[i]->key);
  kind->elementCode = 15;
  EXPECT_EQ(15u, interface.GetOrCreateOffsetDescriptor(SCElementKind::ConstBuffer, 3, 8)->GetElementCode());
}

TEST(OpcodeTable, TellingRows) {
  EXPECT_STREQ("V_ADD_U32", SCOpcodeTable::Get(543).name);
  EXPECT_EQ(52, kHwInsts[SCOpcodeTable::Get(543).hwInst].Number(7));
  EXPECT_EQ(-1, kHwInsts[SCOpcodeTable::Get(543).hwInst].Number(1));
  const SCOpcodeTable::Row& add = SCOpcodeTable::Get(535);
  EXPECT_EQ(SCInstKind::VectorOp3WithTwoOperands, add.kind);
  EXPECT_EQ(330, add.scalarEquivalent);
  EXPECT_TRUE(add.commutative && add.writesCarry);
  EXPECT_EQ(6, SCOpcodeTable::Get(849).unavailableOn);
  EXPECT_EQ(243, SCOpcodeTable::Get(235).scratchForm);
  EXPECT_EQ(10, SCOpcodeTable::Get(235).bufferForm);
  EXPECT_EQ(SCOpcodeTable::kMaskSize, SCOpcodeTable::Get(607).srcSize[2]);
  EXPECT_EQ(2u, SCOpcodeTable::GetElementSize(882));
  EXPECT_EQ(995u, SCOpcodeTable::Find("V_XOR_B32", 9));
  EXPECT_EQ(uint32_t(op::Absent), SCOpcodeTable::Find("V_XOR_B3", 8));
}

}  // namespace
