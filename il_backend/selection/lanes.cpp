// Vectors of bytes and shorts. In registers each lane has 32 bits, in memory and in casts to other types they lie side
// by side:
//
//     load <4 x i8>     ->    one word, from which four lanes are taken
//
// LLVM by itself would load byte by byte, and cast through private memory.
#include "il_backend/selection/lowering.h"
#include "il_backend/target/intrinsic_info.h"

using namespace llvm;

namespace {

EVT wordsOf(unsigned count) { return count == 1 ? EVT(MVT::i32) : EVT(MVT::getVectorVT(MVT::i32, count)); }

SDValue wordOf(SelectionDAG& dag, const SDLoc& at, SDValue words, unsigned which) {
  if (!words.getValueType().isVector()) return words;
  return dag.getNode(ISD::EXTRACT_VECTOR_ELT, at, MVT::i32, words, dag.getConstant(which, at, MVT::i32));
}

}  // namespace

// i32 or a vector of them. What lies above a lane's bits counts only where the extension says so.
SDValue ZORILTargetLowering::unpackLanes(SelectionDAG& dag, const SDLoc& at, EVT type, unsigned bits, SDValue words,
                                         ISD::LoadExtType extension) {
  SmallVector<SDValue, 16> lanes;
  for (unsigned i = 0; i < type.getVectorNumElements(); ++i) {
    SDValue lane = wordOf(dag, at, words, i * bits / 32);
    const unsigned offset = i * bits % 32;
    if (offset) lane = dag.getNode(ISD::SRL, at, MVT::i32, lane, dag.getConstant(offset, at, MVT::i32));
    const EVT narrow = EVT::getIntegerVT(*dag.getContext(), bits);
    if (extension == ISD::ZEXTLOAD) lane = dag.getZeroExtendInReg(lane, at, narrow);
    if (extension == ISD::SEXTLOAD)
      lane = dag.getNode(ISD::SIGN_EXTEND_INREG, at, MVT::i32, lane, dag.getValueType(narrow));
    lanes.push_back(lane);
  }
  return dag.getBuildVector(type, at, lanes);
}

SDValue ZORILTargetLowering::packLanes(SelectionDAG& dag, const SDLoc& at, SDValue vector, unsigned bits) {
  // Four floats become bytes at once. What doesn't fit into one has no meaning.
  if (bits == 8 && vector.getOpcode() == ISD::AssertZext && vector.getOperand(0).getOpcode() == ISD::FP_TO_UINT &&
      cast<VTSDNode>(vector.getOperand(1))->getVT().getScalarSizeInBits() == 8) {
    const SDValue floats = vector.getOperand(0).getOperand(0);
    const SDValue number = dag.getTargetConstant(ZORILIntrinsicInfo::idOf("media.convert.f2v4u8"), at, MVT::i32);
    if (floats.getValueType() == MVT::v4f32) return dag.getNode(ISD::INTRINSIC_WO_CHAIN, at, MVT::i32, number, floats);
  }
  const unsigned count = vector.getValueType().getVectorNumElements(), perWord = std::min(32 / bits, count);
  SmallVector<SDValue, 4> words;
  for (unsigned i = 0; i < count; ++i) {
    SDValue lane =
        dag.getNode(ISD::EXTRACT_VECTOR_ELT, at, MVT::i32, vector, dag.getConstant(i, at, MVT::i32));
    const unsigned offset = i % perWord * bits;
    if (offset + bits < 32) lane = dag.getZeroExtendInReg(lane, at, EVT::getIntegerVT(*dag.getContext(), bits));
    if (offset) lane = dag.getNode(ISD::SHL, at, MVT::i32, lane, dag.getConstant(offset, at, MVT::i32));
    if (offset) words.back() = dag.getNode(ISD::OR, at, MVT::i32, words.back(), lane);
    else words.push_back(lane);
  }
  return words.size() == 1 ? words[0] : dag.getBuildVector(wordsOf(words.size()), at, words);
}

// One of the types is a vector of bytes or shorts.
SDValue ZORILTargetLowering::lowerBitcast(SDValue op, SelectionDAG& dag) const {
  const SDLoc at(op);
  const SDValue source = op.getOperand(0);
  const EVT from = source.getValueType(), to = op.getValueType();
  const unsigned total = to.getSizeInBits();
  const auto isNarrow = [](EVT type) { return type.isVector() && type.isInteger() && type.getScalarSizeInBits() < 32; };
  if ((total != 16 && total % 32) || total > 128 || total == 96) return SDValue();
  SDValue words;
  if (isNarrow(from)) words = packLanes(dag, at, source, from.getScalarSizeInBits());
  else if (total == 16) words = dag.getNode(ISD::ANY_EXTEND, at, MVT::i32, dag.getBitcast(MVT::i16, source));
  else words = dag.getBitcast(wordsOf(total / 32), source);
  if (isNarrow(to)) return unpackLanes(dag, at, to, to.getScalarSizeInBits(), words, ISD::EXTLOAD);
  if (total == 16) words = dag.getNode(ISD::TRUNCATE, at, MVT::i16, words);
  return dag.getBitcast(to, words);
}
