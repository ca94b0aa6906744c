#include "sc/opt/ifs/passes.h"

namespace sc {

void MergeBlocks(Compiler* compiler) {
  for (SCBlock* block : compiler->cfg->blocks)
    while (block->MergeNextBlock()) continue;
}

}  // namespace sc
