// What an image gives, if it is the same in all lanes, goes to scalar registers when someone can compute with it there.
//
//     v1:8 = IMAGE_LOAD …                              v1:8 = IMAGE_LOAD … {singleLane=1}
//     v2 = V_ADD_U32 v1[4:4], s0             →         s1 = V_READFIRSTLANE_B32 v1[0:4]
//                                                      s2 = V_READFIRSTLANE_B32 v1[4:4]
//                                                      s3:8 = MERGE s1, s2
//                                                      v2 = V_ADD_U32 s3[4:4], s0
//
// One lane is enough to load it. Samples need their neighbours, by which they choose a level.
#include "sc/analysis/uniformity.h"
#include "sc/core/build.h"
#include "sc/opt/accesses/passes.h"

namespace sc {
namespace {

bool HasScalarReader(const SCOperand* value) {
  for (const SCUse& use : value->uses)
    if (use.inst->row().scalarEquivalent != op::NONE) return true;
  return false;
}

}  // namespace

void CopyImageResults(Compiler* compiler) {
  Vector<SCInst*> images(compiler->passArena());
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts)
      if (inst->IsImage() && !inst->IsStore() && !inst->IsAtomic() && inst->GetNumDsts() == 1 &&
          inst->GetDst()->kind == kind::VectorTemp && inst->GetDst()->size % 4 == 0 && HasScalarReader(inst->GetDst()))
        images.PushBack(inst);
  if (images.empty()) return;
  SCDivergenceAnalysis uniform(compiler);
  uniform.Compute();
  for (SCInst* image : images) {
    if (!uniform.IsUniform(image)) continue;
    SCOperand* result = image->GetDst();
    if (image->kind == SCInstKind::ImageLoad) image->As<SCInstImage>()->singleLane = 1;
    Vector<SCUse> readers(compiler->passArena());
    for (const SCUse& use : result->uses) readers.PushBack(use);
    SCInst* all = Build(compiler, op::MERGE, ScalarTemp(result->size / 4));
    SCInst* last = image;
    for (uint32_t byte = 0; byte < result->size; byte += 4) {
      SCInst* read = Build(compiler, op::V_READFIRSTLANE_B32, ScalarTemp(), Part(image, byte, 4));
      image->block->InsertAfter(last, read);
      build::Add(all, read);
      last = read;
    }
    image->block->InsertAfter(last, all);
    for (const SCUse& use : readers) use.inst->ReplaceSrcOperand(use.srcIndex, all->GetDst());
  }
}

}  // namespace sc
