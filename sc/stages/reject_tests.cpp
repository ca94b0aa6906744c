// Which triangles can be seen, and where. No test may drop one that covers a pixel: where rounding could matter, it
// stays, or is looked at again. Corners are as the program gives them: x, y, z and w. One at or behind the eye means
// that divided positions tell nothing, so such a triangle passes all tests.
#include "sc/stages/merged_stage.h"

namespace sc {
namespace {

constexpr uint32_t kOne = 0x3F800000, kHalf = 0x3F000000, kInfinity = 0x7F800000, kMinus = 1u << 31;

// Changes the instruction it is given and hands the same one back, so a call can be wrapped around
// an Emit and nothing more is emitted.
SCInst* Minus(SCInst* inst, uint32_t source) {
  inst->SetSrcNeg(source, true);
  return inst;
}

}  // namespace

// A bit of what the client wants done to positions: 0 to 3 scale and offset of x, then of y; 8 they are divided
// already; 10 w isn't its reciprocal.
SCInst* SCMergedStageSetup::Choice(uint32_t bit, const Part& set, uint32_t clear) {
  // Nothing is branched on: both values are at hand and the bit picks one. FindPixels passes 1 for
  // a missing scale and 0 for a missing offset, which leave a position as it is.
  SCInst* isSet = Emit(op::S_AND_B32, ScalarTemp(), Control(0), 1 << bit);
  return Emit(op::S_CMPSEL_U32_B32, ScalarTemp(), isSet, 0, set, clear, CondNotEqual);
}

SCInst* SCMergedStageSetup::Control(uint32_t which) {
  // Where the control words are known while compiling, they become plain numbers; else they are
  // read at run time, word 0 from byte 8 and word 1 from byte 12.
  if (stage_->knowsPositionControl) return Emit(op::S_MOV_B32, ScalarTemp(), stage_->positionControl[which]);
  return Constant(0, 8 + 4 * which);
}

// By what the others are to be divided.
SCInst* SCMergedStageSetup::Divisor(SCInst* w) {
  SCInst *isDivided = Emit(op::S_AND_B32, ScalarTemp(), Control(0), 1 << 8),
         *isW = Emit(op::S_AND_B32, ScalarTemp(), Control(0), 1 << 10);
  // If bit 10 is clear, the program gave a reciprocal, so it is inverted back: 0.25 gives a
  // divisor of 4. With bit 10 set, w is taken as it came.
  SCInst* inverse = Emit(op::V_RCP_F32, VectorTemp(), w);
  w = Emit(op::V_CNDMASK_B32, VectorTemp(), inverse, w, Emit(op::V_CMP_U32, MaskTemp(), isW, 0, CondNotEqual));
  // This choice comes last because it overrides the other: divided positions get the divisor 1,
  // whatever w holds.
  return Emit(op::V_CNDMASK_B32, VectorTemp(), w, kOne, Emit(op::V_CMP_U32, MaskTemp(), isDivided, 0, CondNotEqual));
}

// More than one stream is reason enough to look at the corners, even with no test switched on, as
// FindTiles needs them to choose among the streams.
bool SCMergedStageSetup::LooksAtTriangles() const {
  const bool tests = stage_->cullSampleSpan || stage_->cullOutcodes || stage_->cullBounds || stage_->cullClosestPoint || !stage_->keepBackFaces;
  return !positions_.empty() && (tests || streams_ > 1);
}

// The result has one bit for each stream that is to get the triangle, and 0 means that it is
// dropped. Without positions there is nothing to send, so that case gives 0 before anything is
// loaded.
SCInst* SCMergedStageSetup::FindStreams() {
  if (positions_.empty()) return Emit(op::V_MOV_B32, VectorTemp(), 0);
  const uint32_t all = (1 << streams_) - 1;
  const bool hasOneView = !info_->writesViewportIndex;   // the constants describe the first viewport alone
  // Both need the viewport's scale: facing for its signs, pixels for the places themselves. If the
  // program picks a viewport, they are left out, while the tests on bounds and on the closest
  // point, which use no viewport, still run.
  const bool testsFacing = !stage_->keepBackFaces && hasOneView, findsPixels = (stage_->cullSampleSpan || streams_ > 1) && hasOneView;
  if (!LooksAtTriangles()) return Emit(op::V_MOV_B32, VectorTemp(), all);
  Triangle t = {};
  for (uint32_t i = 0; i < 3; ++i) {
    // A corner takes 16 bytes in shared memory, so its index is shifted by 4: corner 5 starts at
    // byte 80, with its w at byte 92.
    SCInst* position = Load(op::DS_READ_B128, Emit(op::V_LSHL_B32, VectorTemp(), Corner(i), 4), Shared, 4);
    for (uint32_t c = 0; c < 4; ++c) t.corner[c][i] = Emit(op::V_MOV_B32, VectorTemp(), Part(position, 4 * c, 4));
  }
  // The smallest w speaks for all three corners. The comparison is strict, so a corner with w of
  // exactly 0 already keeps the triangle.
  SCInst* least = Emit(op::V_MIN3_F32, VectorTemp(), t.corner[3][0], t.corner[3][1], t.corner[3][2]);
  SCInst* isInFront = Emit(op::V_CMP_F32, MaskTemp(), least, 0, CondGreater);
  // TestBounds works on undivided corners and can do without this. Another test that reads
  // t.divided must be added to the condition, or it finds null pointers there.
  if (findsPixels || stage_->cullClosestPoint || testsFacing)
    for (uint32_t i = 0; i < 3; ++i) {
      // A w of 0 or less makes these quotients meaningless, yet they are computed all the same.
      // The results drawn from them are masked with isInFront further down.
      SCInst* inverse = Emit(op::V_RCP_F32, VectorTemp(), t.corner[3][i]);
      for (uint32_t c = 0; c < 3; ++c) t.divided[c][i] = Emit(op::V_MUL_F32, VectorTemp(), t.corner[c][i], inverse);
    }

  SCInst* rejected = nullptr;
  // The first test's lanes are taken as they are, so rejected stays null if no test ran, and the
  // last step can then be left out.
  auto drop = [&](SCInst* lanes) { rejected = rejected ? Emit(op::LANEMASK_OR, MaskTemp(), rejected, lanes) : lanes; };
  if (stage_->cullOutcodes || stage_->cullBounds) drop(TestBounds(t));   // both ask whether all corners lie beyond one side
  if (testsFacing) drop(TestFacing(t));
  if (stage_->cullClosestPoint) drop(TestClosestPoint(t));
  SCInst* streams = Emit(op::V_MOV_B32, VectorTemp(), all);
  if (findsPixels) {
    // This fills in t.first and t.last, which TestSampleSpan and FindTiles read, so it has to come
    // before both.
    FindPixels(&t);
    if (stage_->cullSampleSpan) drop(TestSampleSpan(t));
    if (streams_ > 1)
      streams = Emit(op::V_CNDMASK_B32, VectorTemp(), all, FindTiles(t), isInFront);
  }
  if (!rejected) return streams;
  // One mask with isInFront here serves all the tests, which therefore need not look at the sign
  // of w themselves.
  return Emit(op::V_CNDMASK_B32, VectorTemp(), streams, 0, Emit(op::LANEMASK_AND, MaskTemp(), rejected, isInFront));
}

// Outside: x > bound · w for all corners, or so for another side.
SCInst* SCMergedStageSetup::TestBounds(const Triangle& t) {
  // Bit 19 tells where depth begins: if set, the near side is z < 0, else z < -w. The far side is
  // z > w in both cases.
  SCInst* fromZero = Emit(op::S_AND_B32, ScalarTemp(), Constant(0, 16), 1 << 19);
  SCInst* bounds[3][2] = {};                     // below, above
  for (uint32_t c : {0, 1}) bounds[c][0] = bounds[c][1] = Constant(0, 40 + 4 * c);
  bounds[2][0] = Emit(op::S_CMPSEL_U32_B32, ScalarTemp(), fromZero, 0, 0, kOne, CondNotEqual);
  bounds[2][1] = Emit(op::S_MOV_B32, ScalarTemp(), kOne);
  SCInst* outside = nullptr;
  for (uint32_t c = 0; c < 3; ++c)
    for (uint32_t isAbove : {0, 1}) {
      SCInst* far[3];
      for (uint32_t i = 0; i < 3; ++i) {
        // This gives x + w · bound for the lower side and, with w negated, x - w · bound for the
        // upper one. Multiplying by w instead of dividing x by it avoids the rounding of a
        // reciprocal.
        far[i] = Emit(op::V_FMA_F32, VectorTemp(), t.corner[3][i], bounds[c][isAbove], t.corner[c][i]);
        if (isAbove) Minus(far[i], 0);
      }
      // The corner least far outside decides. With x of 3, 4 and 5, w of 1 and a bound of 2, the
      // differences above are 1, 2 and 3; the least is over 0, so all are outside. An x of 1 in
      // place of 3 gives -1, and the triangle stays.
      SCInst* nearest = Emit(isAbove ? op::V_MIN3_F32 : op::V_MAX3_F32, VectorTemp(), far[0], far[1], far[2]);
      SCInst* is = Emit(op::V_CMP_F32, MaskTemp(), nearest, 0, isAbove ? CondGreater : CondLess);
      outside = outside ? Emit(op::LANEMASK_OR, MaskTemp(), outside, is) : is;
    }
  return outside;
}

// Twice the area, positive against the clock. Where its sign could be due to rounding, it is computed exactly enough.
SCInst* SCMergedStageSetup::Area(const Triangle& t) {
  // Sides run from corner 0 to corners 1 and 2. For (0, 0), (1, 0) and (0, 1) the area comes out
  // as 1 · 1 - 0 · 0 = 1, which is positive.
  SCInst *d[2][2], *most[2], *sums[2];
  for (uint32_t c : {0, 1}) {
    for (uint32_t i : {0, 1}) d[c][i] = Emit(op::V_SUB_F32, VectorTemp(), t.divided[c][1 + i], t.divided[c][0]);
    most[c] = Emit(op::V_MAX3_F32, VectorTemp(), t.divided[c][0], t.divided[c][1], t.divided[c][2]);
    for (uint32_t i = 0; i < 3; ++i) most[c]->SetSrcAbs(i, true);
    sums[c] = Emit(op::V_ADD_F32, VectorTemp(), d[c][0], d[c][1]);
    for (uint32_t i : {0, 1}) sums[c]->SetSrcAbs(i, true);
  }
  SCInst* area = Emit(op::V_SUB_F32, VectorTemp(), Emit(op::V_MUL_F32, VectorTemp(), d[0][0], d[1][1]),
                      Emit(op::V_MUL_F32, VectorTemp(), d[0][1], d[1][0]));
  constexpr uint32_t kError = 0x35800000;        // 2^-20
  // The doubt grows with the size of the coordinates as well as with the length of the sides,
  // since small differences of large numbers lose the most. For the corners (0, 0), (1, 0) and (0,
  // 1) it is (1 · 1 + 1 · 1) · 2^-20, far below their area of 1.
  SCInst* error = Emit(op::V_MUL_F32, VectorTemp(), most[0], sums[1]);
  error = Emit(op::V_FMA_F32, VectorTemp(), most[1], sums[0], error);
  error = Emit(op::V_MUL_F32, VectorTemp(), error, kError);
  // "Not greater" is also true where the area isn't a number, so those lanes take the exact way as
  // well.
  SCInst* isUnsure = Emit(op::V_CMP_F32, MaskTemp(), area, error, CondNotGreater);
  isUnsure->SetSrcAbs(0, true);
  IfThenElse* again = Begin(isUnsure);
  // The second computation starts from the undivided corners, as the rounding of the division
  // would otherwise be carried along.
  auto wide = [&](uint32_t c, uint32_t i) { return Emit(op::V_CVT_F64_F32, VectorTemp(2), t.corner[c][i]); };
  SCInst* sum = nullptr;
  constexpr uint32_t kColumns[3] = {0, 1, 3};
  // This is the determinant of the rows (x, y, w). It equals twice the area times the product of
  // the three w, so its sign is the area's as long as all w are positive; other triangles are kept
  // by isInFront anyway.
  for (uint32_t c = 0; c < 3; ++c) {
    const uint32_t c1 = kColumns[(c + 1) % 3], c2 = kColumns[(c + 2) % 3];
    // A product of two floats fits a double without rounding, so in each minor just the
    // subtraction rounds.
    SCInst* other = Emit(op::V_MUL_F64, VectorTemp(2), wide(c2, 1), wide(c1, 2));
    SCInst* minor = Minus(Emit(op::V_FMA_F64, VectorTemp(2), wide(c1, 1), wide(c2, 2), other), 2);
    SCInst* part = Emit(op::V_MUL_F64, VectorTemp(2), minor, wide(kColumns[c], 0));
    sum = sum ? Emit(op::V_ADD_F64, VectorTemp(2), sum, part) : part;
  }
  auto is = [&](SCCondition condition) { return Emit(op::V_CMP_F64, MaskTemp(), sum, uint64_t(0), condition); };
  // Only the sign is of use to TestFacing, so 1, -1 or 0 stands in for the area in these lanes.
  SCInst* sign = Emit(op::V_CNDMASK_B32, VectorTemp(), 0, kOne, is(CondGreater));
  sign = Emit(op::V_CNDMASK_B32, VectorTemp(), sign, kOne | kMinus, is(CondLess));
  End(again);
  return Join(again, sign, area);
}

// The client may have front or back faces dropped. Those without an area always are.
SCInst* SCMergedStageSetup::TestFacing(const Triangle& t) {
  SCInst* area = Area(t);
  SCInst* mode = Constant(0, 28);
  // A negative scale on one axis turns the triangle's direction around, and on both axes it turns
  // it back. So the sign bits are combined by exclusive or.
  SCInst* mirrored = Emit(op::S_XOR_B32, ScalarTemp(), Constant(1, 0), Constant(1, 8));
  mirrored = Emit(op::S_LSHR_B32, ScalarTemp(), mirrored, 31);
  SCInst* clockwise = Emit(op::S_BFE_U32, ScalarTemp(), mode, 2 | 1 << 16);
  // This says which side a positive area shows: 1 for the back, if mirrored and clockwise are
  // equal, else 0 for the front. It also serves as the bit's place in mode, where bit 0 drops
  // front faces and bit 1 back faces.
  SCInst* isBack = Emit(op::S_XOR_B32, ScalarTemp(), Emit(op::S_XOR_B32, ScalarTemp(), mirrored, clockwise), 1);
  auto limit = [&](SCInst* bit, uint32_t infinity) {       // 0 where that side is dropped
    SCInst* drops = Emit(op::S_AND_B32, ScalarTemp(), Emit(op::S_LSHR_B32, ScalarTemp(), mode, bit), 1);
    // A side that is kept is compared with infinity, which no area exceeds, so one comparison for
    // each sign does for all modes.
    return Emit(op::S_CMPSEL_U32_B32, ScalarTemp(), drops, 0, 0, infinity, CondNotEqual);
  };
  SCInst* above = Emit(op::V_CMP_F32, MaskTemp(), area, limit(isBack, kInfinity), CondGreater);
  SCInst* below = Emit(op::V_CMP_F32, MaskTemp(), area,
                       limit(Emit(op::S_XOR_B32, ScalarTemp(), isBack, 1), kInfinity | kMinus), CondLess);
  SCInst* none = Emit(op::V_CMP_F32, MaskTemp(), area, 0, CondEqual);
  return Emit(op::LANEMASK_OR, MaskTemp(), Emit(op::LANEMASK_OR, MaskTemp(), above, below), none);
}

// The first and the last column and row whose pixels' centres the triangle may cover.
void SCMergedStageSetup::FindPixels(Triangle* t) {
  constexpr uint32_t kMargin = 0x3C800000;       // 1/64, more than rounding moves a corner
  // Taking the centre's offset off the places lets whole numbers stand for centres in both
  // conventions, so that rounding up and down finds pixels directly.
  SCInst* center = Emit(op::S_AND_B32, ScalarTemp(), Control(1), 1);       // else centres have whole numbers
  center = Emit(op::S_CMPSEL_U32_B32, ScalarTemp(), center, 0, kHalf, 0, CondNotEqual);
  for (uint32_t c : {0, 1}) {
    SCInst *scale = Choice(2 * c, Part(Constant(1, 8 * c), 0, 4), kOne),
           *offset = Choice(2 * c + 1, Part(Constant(1, 8 * c + 4), 0, 4), 0), *place[3];
    for (uint32_t i = 0; i < 3; ++i) {
      place[i] = Emit(op::V_FMA_F32, VectorTemp(), t->divided[c][i], scale, offset);
      place[i] = Emit(op::V_SUB_F32, VectorTemp(), place[i], center);
    }
    SCInst* first = Emit(op::V_MIN3_F32, VectorTemp(), place[0], place[1], place[2]);
    SCInst* last = Emit(op::V_MAX3_F32, VectorTemp(), place[0], place[1], place[2]);
    // The margin widens the span on both ends, so doubt adds pixels and takes none away. With
    // corners from 3.6 to 4.4 and centres at halves, the places run from 3.1 to 3.9; first becomes
    // 4 and last 3, so no centre lies between.
    t->first[c] = Emit(op::V_CEIL_F32, VectorTemp(), Emit(op::V_SUB_F32, VectorTemp(), first, kMargin));
    t->last[c] = Emit(op::V_FLOOR_F32, VectorTemp(), Emit(op::V_ADD_F32, VectorTemp(), last, kMargin));
  }
}

SCInst* SCMergedStageSetup::TestSampleSpan(const Triangle& t) {
  SCInst* between[2];
  // First beyond last means an empty span. One empty direction is enough, since a covered centre
  // needs both a column and a row.
  for (uint32_t c : {0, 1}) between[c] = Emit(op::V_CMP_F32, MaskTemp(), t.first[c], t.last[c], CondGreater);
  return Emit(op::LANEMASK_OR, MaskTemp(), between[0], between[1]);
}

// Streams take turns in tiles of 32 by 32 pixels.
SCInst* SCMergedStageSetup::FindTiles(const Triangle& t) {
  SCInst *first[2], *last[2], *isWide = nullptr;
  auto tile = [this](SCInst* place) {
    // Places left of or above the origin count as 0, which also keeps the logical shift below from
    // seeing a negative number.
    SCInst* whole = Emit(op::V_CVT_I32_F32, VectorTemp(), Emit(op::V_MAX_F32, VectorTemp(), place, 0));
    return Emit(op::V_LSHR_B32, VectorTemp(), whole, 5);
  };
  for (uint32_t c : {0, 1}) {
    first[c] = tile(t.first[c]), last[c] = tile(t.last[c]);
    // For two streams the box must lie within one tile, for four it may touch three in each
    // direction. What is wider goes to all streams.
    SCInst* limit = Emit(op::V_ADD_U32, VectorTemp(), first[c], streams_ - 2);
    SCInst* is = Emit(op::V_CMP_U32, MaskTemp(), last[c], limit, CondGreater);
    isWide = isWide ? Emit(op::LANEMASK_OR, MaskTemp(), isWide, is) : is;
  }
  SCInst* streams;
  if (streams_ == 2) {                           // even tiles belong to the second one
    SCInst* odd = Emit(op::V_AND_B32, VectorTemp(), Emit(op::V_XOR_B32, VectorTemp(), first[0], first[1]), 1);
    // The result is a mask, not an index: an odd sum of column and row gives 1, the first stream's
    // bit, and an even one gives 2. Tile (3, 2) is odd and goes to the first.
    streams = Emit(op::V_SUB_U32, VectorTemp(), 2, odd);
  } else {
    SCInst* box = nullptr;
    for (SCInst* side : {first[0], first[1], last[0], last[1]}) {
      // Two bits of each tile number are kept, with the first column on top. A box from tile (5,
      // 2) to (6, 3) packs 1, 2, 2, 3 into 107. Tiles 1 and 5 would look alike here, which is why
      // wide boxes are sorted out by isWide.
      side = Emit(op::V_AND_B32, VectorTemp(), side, 3);
      box = box ? Emit(op::V_LSHL_OR_B32, VectorTemp(), box, 2, side) : side;
    }
    streams = Emit(op::V_SCREEN_MASK_B32, VectorTemp(), box);
  }
  return Emit(op::V_CNDMASK_B32, VectorTemp(), streams, (1 << streams_) - 1, isWide);
}

// With the view as a cube around the origin, nothing beyond a ball around that can be seen. The nearest point gives a
// plane; if all corners lie behind it, so does the triangle, however exact the point is.
SCInst* SCMergedStageSetup::TestClosestPoint(const Triangle& t) {
  using Point = Vec3;
  auto f = [this](uint32_t opcode, SCInst* a, SCInst* b) { return Emit(opcode, VectorTemp(), a, b); };
  auto dot = [&](const Point& a, const Point& b) {
    return Emit(op::V_FMA_F32, VectorTemp(), a.c[2], b.c[2],
                Emit(op::V_FMA_F32, VectorTemp(), a.c[1], b.c[1], f(op::V_MUL_F32, a.c[0], b.c[0])));
  };
  auto minus = [&](const Point& a, const Point& b) {
    Point d;
    for (uint32_t c = 0; c < 3; ++c) d.c[c] = f(op::V_SUB_F32, a.c[c], b.c[c]);
    return d;
  };
  auto along = [&](const Point& a, SCInst* s, const Point& d) {
    Point p;
    for (uint32_t c = 0; c < 3; ++c) p.c[c] = Emit(op::V_FMA_F32, VectorTemp(), s, d.c[c], a.c[c]);
    return p;
  };
  auto choose = [&](const Point& a, const Point& b, SCInst* takesB) {
    Point p;
    for (uint32_t c = 0; c < 3; ++c) p.c[c] = Emit(op::V_CNDMASK_B32, VectorTemp(), a.c[c], b.c[c], takesB);
    return p;
  };

  SCInst* fromZero = Emit(op::S_AND_B32, ScalarTemp(), Constant(0, 16), 1 << 19);
  constexpr uint32_t kTwo = 0x40000000;
  // Depth from 0 to 1 is stretched to -1 to 1 by z · 2 - 1; depth that has this range already gets
  // a scale of 1 and no offset. The ball's radius below counts on all three axes having this
  // range.
  SCInst* zScale = Emit(op::S_CMPSEL_U32_B32, ScalarTemp(), fromZero, 0, kTwo, kOne, CondNotEqual);
  SCInst* zOffset = Emit(op::S_CMPSEL_U32_B32, ScalarTemp(), fromZero, 0, kOne | kMinus, 0, CondNotEqual);
  Point corner[3];
  for (uint32_t c : {0, 1}) {
    SCInst* inverse = Emit(op::V_RCP_F32, VectorTemp(), Constant(0, 40 + 4 * c));
    for (uint32_t i = 0; i < 3; ++i) corner[i].c[c] = f(op::V_MUL_F32, t.divided[c][i], inverse);
  }
  for (uint32_t i = 0; i < 3; ++i) corner[i].c[2] = Emit(op::V_FMA_F32, VectorTemp(), t.divided[2][i], zScale, zOffset);

  // On each side, then inside.
  Point nearest;
  SCInst* distance = nullptr;
  // The best point so far is kept along with its squared distance. A call with isIt needs an
  // earlier one, as there is no isNearer to combine it with before; the three sides see to that.
  auto consider = [&](const Point& p, SCInst* isIt) {
    SCInst* own = dot(p, p);
    SCInst* isNearer = distance ? Emit(op::V_CMP_F32, MaskTemp(), own, distance, CondLess) : nullptr;
    if (isIt) isNearer = Emit(op::LANEMASK_AND, MaskTemp(), isNearer, isIt);
    nearest = isNearer ? choose(nearest, p, isNearer) : p;
    distance = isNearer ? Emit(op::V_CNDMASK_B32, VectorTemp(), distance, own, isNearer) : own;
  };
  Point sides[3];
  for (uint32_t i = 0; i < 3; ++i) {
    sides[i] = minus(corner[(i + 1) % 3], corner[i]);
    SCInst* length = Emit(op::V_RCP_F32, VectorTemp(), dot(sides[i], sides[i]));
    // Without a limit this would be the nearest point of the endless line. The clamp to 0 to 1
    // moves it onto the side, to a corner if need be.
    SCInst* s = Minus(f(op::V_MUL_F32, dot(corner[i], sides[i]), length), 0);
    s->AsVectorAlu()->clamp = 1;
    consider(along(corner[i], s, sides[i]), nullptr);
  }
  // A + s · AB + t · AC, where AC is the third side backwards.
  SCInst *aa = dot(sides[0], sides[0]), *ab = dot(sides[0], sides[2]), *bb = dot(sides[2], sides[2]),
         *a = dot(sides[0], corner[0]), *b = dot(sides[2], corner[0]);
  auto cross = [&](SCInst* p, SCInst* q, SCInst* r, SCInst* s) {          // p · q - r · s
    return Minus(Emit(op::V_FMA_F32, VectorTemp(), p, q, f(op::V_MUL_F32, r, s)), 2);
  };
  // This solves the two equations that make the point's vector perpendicular to both sides. As
  // sides[2] runs from C to A, its factor u is the negative of t.
  SCInst* inverse = Emit(op::V_RCP_F32, VectorTemp(), cross(aa, bb, ab, ab));
  SCInst *s = f(op::V_MUL_F32, cross(ab, b, bb, a), inverse), *u = f(op::V_MUL_F32, cross(ab, a, aa, b), inverse);
  SCInst* third = Emit(op::V_SUB_F32, VectorTemp(), kOne, Minus(f(op::V_ADD_F32, s, u), 1));
  // The point is inside if s, t and 1 - s - t are all positive, t being -u. Otherwise the nearest
  // point lies on a side and was considered there.
  SCInst *back = Emit(op::V_MUL_F32, VectorTemp(), u, kOne | kMinus),
         *least = Emit(op::V_MIN3_F32, VectorTemp(), s, back, third);
  consider(along(along(corner[0], s, sides[0]), u, sides[2]), Emit(op::V_CMP_F32, MaskTemp(), least, 0, CondGreater));

  constexpr uint32_t kRadius = 0x3FE28F5C;       // 1.77, a little more than the root of 3
  constexpr uint32_t kFar = 0x46800000;          // 16384: from there on, rounding is too rough
  SCInst* length = Emit(op::V_SQRT_F32, VectorTemp(), distance);
  SCInst* behind[3];
  SCInst* most = nullptr;
  for (uint32_t i = 0; i < 3; ++i) {
    // The plane stands at right angles to the vector towards nearest. These products are distances
    // along it times its length, so the radius is multiplied by length below instead of dividing
    // here.
    behind[i] = dot(corner[i], nearest);
    SCInst* largest = Emit(op::V_MAX3_F32, VectorTemp(), corner[i].c[0], corner[i].c[1], corner[i].c[2]);
    for (uint32_t c = 0; c < 3; ++c) largest->SetSrcAbs(c, true);
    most = most ? f(op::V_MAX_F32, most, largest) : largest;
  }
  // Corners at 3.6 on each of the three axes lie beyond no common side of the cube. Their nearest
  // point is (1.2, 1.2, 1.2) with length 2.08; each product is 4.32, more than 2.08 · 1.77 = 3.68,
  // so the triangle is dropped.
  SCInst* all = Emit(op::V_MIN3_F32, VectorTemp(), behind[0], behind[1], behind[2]);
  SCInst* isBehind =
      Emit(op::V_CMP_F32, MaskTemp(), all, Emit(op::V_MUL_F32, VectorTemp(), length, kRadius), CondGreater);
  return Emit(op::LANEMASK_AND, MaskTemp(), isBehind, Emit(op::V_CMP_F32, MaskTemp(), most, kFar, CondLess));
}

}  // namespace sc
