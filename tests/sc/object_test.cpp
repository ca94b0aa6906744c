// Private objects.
#include "sc/core/object_descriptor.h"

#include "sc/core/cfg.h"
#include "sc/test_client.h"

using namespace sc;

namespace {

struct Objects : testing::Test {
  sctest::Client client;
  Compiler compiler{client.Info(), 4};
  SCCFG* cfg = compiler.cfg = new (compiler.compileArena()) SCCFG(&compiler);

  ObjectDescriptor* Make(uint64_t size, uint32_t alignment) {
    ObjectDescriptor* object = cfg->CreateObjectDescriptor();
    object->size = size;
    object->alignment = alignment;
    return object;
  }
};

TEST_F(Objects, LieInEachOther) {
  ObjectDescriptor *a = Make(4, 4), *b = Make(8, 8), *parent = Make(16, 8), *root = Make(32, 4);
  parent->AddChild(b, 8);
  parent->AddChild(a, 0);
  // Children are ordered by offset, not by when they were added: a came last but lies at 0.
  EXPECT_EQ(a, parent->children[0]);
  root->AddChild(parent, 4);
  // Offsets add up through the parents: 8 in parent and 4 in root.
  EXPECT_EQ(12u, b->GetAbsoluteOffset());
  b->Detach();
  // Once detached, b has no parent whose offset counts, and parent keeps only a.
  EXPECT_EQ(0u, b->GetAbsoluteOffset());
  EXPECT_EQ(1u, parent->children.size());
}

}  // namespace
