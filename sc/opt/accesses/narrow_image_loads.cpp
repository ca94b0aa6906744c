// Channels of an image that nobody reads aren't loaded.
//
//     v1:16 = IMAGE_SAMPLE … {channels=1/1/1/1}              v1:8 = IMAGE_SAMPLE … {channels=1/0/1/0}
//     v2 = V_ADD_F32 v1[0:4], v1[8:4]                →       v2 = V_ADD_F32 v1[0:4], v1[4:4]
#include "sc/core/cfg.h"
#include "sc/core/inst_classes.h"
#include "sc/opt/accesses/passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// Bit i stands for dword i of the result: subloc 4 and size 8 give first 1 and end 3, so 8 - 2 =
// 0b110. Partly read dwords count whole.
uint32_t DwordsOf(const SCSource& source) {
  const uint32_t first = source.subloc / 4, end = (source.subloc + source.size + 3) / 4;
  return (1u << end) - (1u << first);
}

void Narrow(SCInstImage* image) {
  SCOperand* result = image->GetDst();
  if (!result || result->kind != kind::VectorTemp) return;
  const bool isPacked = image->imageFlags & SCInstImage::D16 && image->compiler()->targetInfo->HasPackedD16ImageData();
  const uint32_t inDword = isPacked ? 2 : 1;                                                // channels
  const uint32_t status = bool(image->imageFlags & (SCInstImage::Tfe | SCInstImage::Lwe));  // a last dword
  uint32_t channels = 0, used = 0;
  for (uint8_t channel : image->channels) channels += channel;
  const uint32_t count = (channels + inDword - 1) / inDword + status;
  // Only at this size does each bit of the mask match known channels.
  if (result->size != 4 * count || !channels) return;
  for (const SCUse& use : result->uses) used |= DwordsOf(use.inst->src(use.srcIndex));
  if (!used) return;
  const uint32_t last = 1u << (count - 1);
  // The status dword stays even if unread, since its flags stay set; if it alone is read, dword 0
  // is kept too.
  if (status) used |= used == last ? last | 1 : last;  // with a channel at least
  if (used == (1u << count) - 1) return;

  uint32_t place[5], kept = 0;  // by old dword
  for (uint32_t dword = 0; dword < count; ++dword) {
    // For used = 0b0101 the places are 0, 1, 1, 2; those of dropped dwords are never looked up.
    place[dword] = kept;
    kept += used >> dword & 1;
  }
  // Counts enabled channels only. Packed ones share a dword and stay or go in pairs: with four of
  // them, used = 0b10 leaves the last two.
  uint32_t number = 0;
  for (uint8_t& channel : image->channels)
    if (channel) channel = used >> number++ / inDword & 1;
  result->size = 4 * kept;
  // A source over several dwords stays contiguous, as all of them were marked used.
  for (const SCUse& use : result->uses) {
    const uint32_t subloc = use.inst->src(use.srcIndex).subloc;
    use.inst->SetSrcSublocField(use.srcIndex, 4 * place[subloc / 4] + subloc % 4);
  }
}

}  // namespace

// Instructions are changed in place, none added or removed, so the lists can be walked directly.
void NarrowImageLoads(Compiler* compiler) {
  for (SCBlock* block : compiler->cfg->blocks)
    for (SCInst* inst : block->insts)
      if (inst->opcode >= op::IMAGE_LOAD && inst->opcode <= op::IMAGE_SAMPLE_LZ) Narrow(inst->As<SCInstImage>());
}

}  // namespace sc
