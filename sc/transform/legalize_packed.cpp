// Arithmetic on both halves of registers.
//
// Each operand is a pair of sources, one a half, from anywhere. The hardware reads one register an operand and picks a
// half of it for either result: so the two values of a pair must lie in one register, in whichever order.
#include "sc/transform/legalizer.h"

namespace sc {

using namespace op;

void SCLegalizer::VisitVectorOp3Packed(SCInstVectorOp3Packed* inst) { compiler->MissingStep("pairs of halves"); }

}  // namespace sc
