// Private objects, and the calling interface of functions.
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
  SCCallValue* Value(SCCallValue::State state, uint32_t size) {
    return new (compiler.compileArena()) SCCallValue{0, state, 0, size, nullptr};
  }
};

TEST_F(Objects, LieInEachOther) {
  ObjectDescriptor *a = Make(4, 4), *b = Make(8, 8), *parent = Make(0, 4), *root = Make(32, 4);
  Vector<ObjectDescriptor*> list(compiler.passArena());
  list.PushBack(a);
  list.PushBack(b);
  ObjectDescriptor::LayOutFromStart(list, 0, parent);
  EXPECT_EQ(16u, parent->size);
  EXPECT_EQ(8u, parent->alignment);
  EXPECT_EQ(8u, b->GetOffsetInParent());
  EXPECT_EQ(12u, a->GetEndDistanceFromRoot());
  a->Detach(), b->Detach();
  parent->size = 0;
  ObjectDescriptor::LayOutFromEnd(list, 0, parent);
  EXPECT_EQ(16u, parent->size);
  EXPECT_EQ(12u, a->GetOffsetInParent());
  EXPECT_EQ(0u, b->GetOffsetInParent());
  EXPECT_EQ(b, parent->children[0]);
  root->AddChild(parent, 4);
  EXPECT_EQ(16u, a->GetAbsoluteOffset());
  EXPECT_EQ(12u, a->GetEndDistanceFromRoot());
  EXPECT_EQ(0u, root->GetAbsoluteOffset() + root->GetEndDistanceFromRoot());

  b->paired = a;
  ObjectMap copies(compiler.passArena(), 16);
  ObjectDescriptor* copy = parent->Clone(cfg, nullptr, copies);
  EXPECT_EQ(nullptr, copy->parent);
  EXPECT_EQ(12u, copies.Lookup(a)->GetAbsoluteOffset());
  EXPECT_EQ(copies.Lookup(a), copies.Lookup(b)->paired);
  ScratchGlobalObjectDescriptor* shared = cfg->CreateScratchGlobalDescriptor();
  EXPECT_EQ(nullptr, shared->Clone(cfg, nullptr, copies));
  shared->isGlobal = true;
  EXPECT_EQ(shared, shared->Clone(cfg, nullptr, copies));
}

TEST_F(Objects, CallsTakeRegisters) {
  SCCallFrame* frame = cfg->CreateDescriptorSlot();
  frame->returnAddress = Value(SCCallValue::WantsScalar, 8);
  frame->parameters.PushBack(Value(SCCallValue::WantsScalar, 12));
  frame->parameters.PushBack(Value(SCCallValue::WantsVector, 12));
  frame->results.PushBack(Value(SCCallValue::WantsScalar, 4));
  frame->results.PushBack(Value(SCCallValue::WantsVector, 4));
  auto set = [&](uint32_t size) { return BitVector::Create(size, compiler.passArena()); };
  EXPECT_TRUE(frame->AssignRegisters(SCCallValue::InScalar, set(104), set(104)));
  EXPECT_TRUE(
      frame->AssignRegisters(SCCallValue::InVector, &set(256)->SetBit(0).SetBit(2).SetBit(4), set(256)));
  EXPECT_EQ(0u, frame->returnAddress->firstRegister);
  EXPECT_EQ(4u, frame->parameters[0]->firstRegister);   // three scalars go where four may
  EXPECT_EQ(5u, frame->parameters[1]->firstRegister);
  EXPECT_EQ(2u, frame->results[0]->firstRegister);      // not where the return address is
  EXPECT_EQ(0u, frame->results[1]->firstRegister);

  frame->CompleteRegisterUsage(10, 10);
  EXPECT_EQ(10u, frame->used.scalar->Count());
  EXPECT_EQ(10u, frame->used.vector->Count());
  EXPECT_EQ(94u, frame->preserved.scalar->Count());
  EXPECT_FALSE(frame->preserved.vector->TestBit(7));

  SCCallFrame* copy = frame->Clone(cfg);
  EXPECT_NE(frame->id, copy->id);
  EXPECT_FALSE(copy->used.scalar->Differs(*frame->used.scalar));
  EXPECT_EQ(4u, copy->parameters[0]->firstRegister);

  frame->locals->size = 20;
  frame->locals->alignment = 32;
  frame->spillTop = 3;
  frame->spillTopBytes = 65;
  EXPECT_EQ(64u, frame->GetStackSize(16, 64));   // 20 and 16 to realign, 12, 2 lanes' words
  SCCallValue* tooLarge = Value(SCCallValue::WantsVector, 1028);
  EXPECT_FALSE(tooLarge->AssignRegisters(SCCallValue::InVector, set(256)));
}

}  // namespace
