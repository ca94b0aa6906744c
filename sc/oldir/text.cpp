/*
 * Writes the old IR as text, with a header line for a block and a line for an instruction, and
 * reads such text back into a graph. Printer and Reader share the tables kFields and kPartners, so
 * an entry added there serves both directions. Printer goes from Graph through Inst to Source and
 * writes constants where they are used. Reader makes the blocks in a first pass, fills them in a
 * second, then links uses to values and completes the predecessors. It builds into the caller's
 * graph, whose entry and exit blocks must exist already. Errors travel as TextError to ReadOldIr.
 */
#include "sc/oldir/text.h"

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include <map>
#include <vector>

#include "sc/core/text.h"
#include "sc/core/text_reader.h"

namespace sc {
namespace {

// The index is the channel's number: 0 to 3 are x to w, and 4 is a place that selects or writes
// nothing. Reader::Channel turns a letter back into the same index.
constexpr char kChannels[] = "xyzw_";

// Fields of an instruction beside its operands; both directions use this table.
struct Field {
  const char* name;
  long long (*get)(const IRInst*);
  void (*set)(IRInst*, long long);
};
// The data is shown signed, so 0xFFFFFFFF in opData[0] becomes d0=-1; the cast in set brings back
// the same 32 bits.
#define OPDATA(n) \
  {"d" #n, [](const IRInst* i) { return (long long)int32_t(i->opData[n]); }, \
   [](IRInst* i, long long v) { i->opData[n] = uint32_t(v); }}
// The word "prev" before a source already tells IrFlagPrevValue, so "flags" leaves it out. Its set
// must keep that bit, because the braces are read after the sources. Fields are printed in this
// order but found by name, so a text may have them in another.
const Field kFields[] = {
    OPDATA(0), OPDATA(1), OPDATA(2), OPDATA(3), OPDATA(4), OPDATA(5), OPDATA(6), OPDATA(7), OPDATA(8), OPDATA(9),
    OPDATA(10),
    {"shift", [](const IRInst* i) { return (long long)i->outputShift; },
     [](IRInst* i, long long v) { i->outputShift = int8_t(v); }},
    {"index", [](const IRInst* i) { return (long long)i->dstIndexBase; },
     [](IRInst* i, long long v) { i->dstIndexBase = uint32_t(v); }},
    {"flags", [](const IRInst* i) { return (long long)(i->flags & ~IrFlagPrevValue); },
     [](IRInst* i, long long v) { i->flags = uint32_t(v) | (i->flags & IrFlagPrevValue); }},
    {"result", [](const IRInst* i) { return (long long)i->resultFlags; },
     [](IRInst* i, long long v) { i->resultFlags = uint32_t(v); }},
};
#undef OPDATA

// Partners of a block, by the word before them.
struct Partner {
  // Not unique: "footer" and "of" stand for several kinds, and only together with the kind does a
  // word pick one field.
  const char* word;
  BlockKind kind;
  Block* (*get)(const Block*);
  void (*set)(Block*, Block*);
};
// Kind serves twice: as the name in BlockKind and, with Class behind it, as one of the aliases
// below. They are needed since some classes are called otherwise: the one for BlockKind::Break is
// BreakBlock.
#define PARTNER(word, Kind, field, Type) \
  {word, BlockKind::Kind, [](const Block* b) -> Block* { return b->As<Kind##Class>()->field; }, \
   [](Block* b, Block* p) { b->As<Kind##Class>()->field = static_cast<Type*>(p); }}
using IfHeaderClass = IfHeader;
using IfFooterClass = IfFooter;
using LoopHeaderClass = LoopHeader;
using LoopFooterClass = LoopFooter;
using PostLoopFooterClass = PostLoopFooter;
using BreakClass = BreakBlock;
using ContinueClass = ContinueBlock;
// Header tries the words in this order and Graph prints them in it. A text that has "footer"
// before "then" stops at the check for the colon.
const Partner kPartners[] = {
    PARTNER("then", IfHeader, thenBlock, Block),
    PARTNER("else", IfHeader, elseBlock, Block),
    PARTNER("footer", IfHeader, footer, IfFooter),
    PARTNER("of", IfFooter, header, IfHeader),
    PARTNER("footer", LoopHeader, footer, LoopFooter),
    PARTNER("post", LoopHeader, postFooter, PostLoopFooter),
    PARTNER("of", LoopFooter, header, LoopHeader),
    PARTNER("of", PostLoopFooter, header, LoopHeader),
    PARTNER("of", Break, loop, LoopHeader),
    PARTNER("of", Continue, loop, LoopHeader),
};
#undef PARTNER

// ---- Printing -----------------------------------------------------------------------------------------

class Printer {
 public:
  std::string Inst(const IRInst* inst) {
    std::string out;
    if (inst->WritesDst()) {
      const IRInstOperand& dst = inst->dst();
      if (inst->compiler()->oldIr->IsValueForm()) {
        AddText(out, "%%%u", inst->id);
        // An R needs no mention, as ValueName takes the value's own number for it. Other registers
        // are fixed places that the number can't tell, so they follow a colon.
        if (dst.regType() != regtype::R) out += ":" + Register(dst);
      } else {
        out += Register(dst);
      }
      if (dst.swizzle != kWriteAll) {
        out += ".";
        for (uint32_t c = 0; c < 4; ++c)
          if (inst->WritesChannel(c)) out += kChannels[c];
        // No dot at all means that all four channels are written, so an empty mask needs its own
        // mark: "%4._" writes none.
        if (dst.swizzle == kWriteNone) out += "_";
      }
      out += " = ";
    }
    out += inst->opInfo->name();
    for (int32_t i = 1; i <= inst->srcCount; ++i) {
      out += i > 1 ? ", " : " ";
      out += Source(inst, i);
    }
    std::string fields = Fields(inst);
    // Each field comes with a blank before it; substr drops the first one.
    if (!fields.empty()) out += " {" + fields.substr(1) + "}";
    return out;
  }

  // Lines of constants are left out here because Source writes their numbers at each use.
  std::string Graph(const IRCFG* cfg) {
    std::string out;
    if (cfg->groupSize[0]) AddText(out, "group %u %u %u\n", cfg->groupSize[0], cfg->groupSize[1], cfg->groupSize[2]);
    for (const Block* block : cfg->blocks) {
      AddText(out, "\nb%u %s", block->id, block->GetKindName());
      for (const Partner& partner : kPartners)
        if (partner.kind == block->kind && partner.get(block))
          AddText(out, " %s b%u", partner.word, partner.get(block)->id);
      // Order matters with several predecessors: source i of a phi belongs to predecessor i,
      // counted from 1. A single one needs no mention, since Read finds it from the other block's
      // successors.
      if (block->preds.size() > 1) List(out, " from ", block->preds);
      out += ":\n";
      for (const IRInst* inst : block->insts)
        if (!IsWrittenInPlace(inst)) out += "  " + Inst(inst) + "\n";
      if (!block->succs.empty()) List(out, "  -> ", block->succs), out += "\n";
    }
    return out;
  }

 private:
  static std::string Register(const IRInstOperand& operand) {
    std::string out;
    if (operand.regType() >= regtype::Count) return "_";
    AddText(out, "%s%d", ILRegTypeTable::Get(operand.regType()).name, operand.regNum());
    return out;
  }
  static void List(std::string& out, const char* before, const BlockList<Block>& list) {
    for (const Block* block : list) AddText(out, "%sb%u", before, block->id), before = ", ";
  }
  // Graph and Source must agree on this test. If only Graph used it, a use would name a definition
  // that the text doesn't have.
  static bool IsWrittenInPlace(const IRInst* inst) {
    return inst->IsLiteralDefinition() && inst->DstType() == regtype::K;
  }

  static std::string Literal(const IRLiteral& literal) {
    std::string out;
    if (literal.kind == IRLiteral::Symbolic) AddText(out, "sym%u", literal.value);
    else if (literal.kind != IRLiteral::Float) AddText(out, "%d", int32_t(literal.value));
    else {
      float value;
      memcpy(&value, &literal.value, 4);
      // Nine significant digits are enough to get the same bits back from any finite float.
      AddText(out, "%.9g", value);
      // A whole number gets a fraction: 2 becomes "2", then "2.0", then "2.0f". The letters e and
      // n spare exponents, NaN and infinity from it.
      if (out.find_first_of(".en") == std::string::npos) out += ".0";
      // Only a NaN differs from itself. Its text is dropped and its bits are written instead, as
      // in 0x7fc00000f, so that sign and payload survive.
      out = value == value ? out + "f" : "";
      if (out.empty()) AddText(out, "0x%08xf", literal.value);
    }
    return out;
  }

  std::string Source(const IRInst* inst, uint32_t i) {
    const IRInstOperand& source = *inst->GetOperand(i);
    // In value form the operand points to its definition; in register form the register's first
    // definition stands in, which is how a constant is found there.
    const IRInst* definition = source.parm() ? source.parm() : source.reg() ? source.reg()->GetFirstDef() : nullptr;
    std::string out;
    uint32_t swizzle = source.swizzle;
    if (definition && IsWrittenInPlace(definition)) {
      // One number is enough when all channels select the same one. Otherwise the swizzle is
      // applied here: constants 1, 2, 3, 4 read as yx_w give (2, 1, _, 4).
      if (IsReplicatedSwizzle(swizzle) && swizzle == Replicate(ChannelOf(swizzle, 0)) && swizzle != kUnusedSwizzle) {
        out = Literal(definition->GetLiteral(ChannelOf(swizzle, 0)));
      } else {
        for (uint32_t c = 0; c < 4; ++c) {
          const uint32_t selected = ChannelOf(swizzle, c);
          out += (c ? ", " : "(") + (selected < 4 ? Literal(definition->GetLiteral(selected)) : std::string("_"));
        }
        out += ")";
      }
      // The numbers are already in the order of the swizzle; printing it as well would apply it
      // twice.
      swizzle = kIdentitySwizzle;
    } else if (source.parm()) {
      AddText(out, "%%%u", source.parm()->id);
    } else {
      out = Register(source);
    }
    if (swizzle != kIdentitySwizzle) {
      out += ".";
      const bool same = swizzle == Replicate(ChannelOf(swizzle, 0));
      for (uint32_t c = 0; c < (same ? 1 : 4); ++c) out += kChannels[ChannelOf(swizzle, c) & 7];
    }
    if (source.flags & IRInstOperand::Absolute) out = "|" + out + "|";
    // The parentheses keep a negated 5, "-(5)", apart from the constant -5. A negated -5 becomes
    // "--5", which Source in Reader takes as a sign and then a number.
    if (source.flags & IRInstOperand::Negate) out = isdigit((unsigned char)out[0]) ? "-(" + out + ")" : "-" + out;
    if (inst->HasPrevValueOperand() && int32_t(i) == inst->srcCount) out = "prev " + out;
    return out;
  }

  // What an instruction has and a new one of its opcode hasn't.
  std::string Fields(const IRInst* inst) {
    // One untouched instruction per opcode serves for comparison and is kept as long as the
    // Printer, so a whole graph makes each only once.
    const IRInst*& fresh = fresh_[inst->opcode()];
    if (!fresh) {
      const uint32_t id = inst->compiler()->nextInstId;   // looking at code must not change what is made later
      fresh = IRInst::Create(inst->compiler(), inst->opcode());
      inst->compiler()->nextInstId = id;
    }
    std::string out;
    for (const Field& field : kFields)
      if (field.get(inst) != field.get(fresh)) AddText(out, " %s=%lld", field.name, field.get(inst));
    return out;
  }

  std::map<uint32_t, const IRInst*> fresh_;
};

// ---- Reading ------------------------------------------------------------------------------------------

class Reader : TextReader {
 public:
  Reader(IRCFG* cfg, const std::string& text) : TextReader(text), cfg_(cfg) {}

  // Blocks first, since lines name blocks that come later; then what they hold.
  void Read() {
    // Both passes start here and count lines from 1 again. The first looks only at headers, so
    // mistakes in other lines come up in the second.
    const char* start = at_;
    for (line = 1; *at_; NextLine())
      if (IsHeader()) MakeBlock();
    at_ = start;
    for (line = 1; *at_; NextLine()) {
      SkipBlanks();
      if (AtEnd()) continue;
      if (IsHeader()) Header();
      else if (Take("->")) Successors();
      else if (Take("group")) for (uint32_t& size : cfg_->groupSize) size = Integer();
      else Instruction();
      if (!AtEnd()) Fail("more on the line than it can hold");
    }
    // A phi in a loop may use a value that is defined further down, so uses wait until all lines
    // are read. The line is set back so that an error names the use, not the end of the text.
    for (const Pending& use : pending_) {
      line = use.line;
      IRInst* definition = values_[use.value];
      if (!definition) Fail("no value %" + std::to_string(use.value));
      use.inst->SetParm(use.source, definition);
    }
    if (!values_.empty()) cfg_->flags |= IRCFG::ValueForm;
    // Headers with "from" have fixed the order of their predecessors by now. What is added here
    // comes behind those, by ascending block number in the text.
    for (auto& entry : blocks_)
      for (Block* succ : entry.second->succs)   // predecessors that no header names
        if (!succ->HasPredecessor(entry.second)) succ->preds.PushBack(entry.second);
  }

  // Where reading stands; ReadOldIr puts it before the error's message.
  int line = 0;

 private:
  struct Pending {
    IRInst* inst;
    uint32_t source, value;
    int line;
  };

  void NextLine() {
    while (*at_ && *at_ != '\n') ++at_;
    if (*at_) ++at_, ++line;
  }

  // ---- Blocks
  bool IsHeader() {
    // Any line that begins with b and a digit counts as a header, before it is tried as an
    // instruction.
    SkipBlanks();
    return *at_ == 'b' && isdigit((unsigned char)at_[1]);
  }
  Block* BlockRef() {
    if (!IsHeader()) Fail("expected a block");
    ++at_;
    const auto found = blocks_.find(Integer());
    if (found == blocks_.end()) Fail("no such block");
    return found->second;
  }
  void MakeBlock() {
    ++at_;
    const uint32_t id = Integer();
    // The number only finds the block again within this text; it isn't given to the block as its
    // id.
    Block*& block = blocks_[id];
    if (block) Fail("a second block of that number");
    std::string name = Word();
    Compiler* c = cfg_->compiler;
    if (name == "ENTRY") block = cfg_->entryBlock;
    else if (name == "EXIT") block = cfg_->exitBlock;
    else if (name == "SIMPLE") block = new (cfg_->blockArena) Block(c);
    else if (name == "IF_HEADER") {
      // The constructor wants a condition, so it gets a placeholder that is taken out again at
      // once. Instruction sets the real one when it meets the comparison, and the successors come
      // from the "->" line.
      IfHeader* header = new (cfg_->blockArena) IfHeader(c, cfg_->NewInst(IrCmp1D));
      header->condition->Remove();
      header->succs.Clear();
      block = header;
    } else if (name == "IF_FOOTER") block = new (cfg_->blockArena) IfFooter(c, nullptr);
    else if (name == "LOOP_HEADER") {
      LoopHeader* header = new (cfg_->blockArena) LoopHeader(c);
      // Taken out because the text has its own start instruction, which Instruction puts in its
      // place.
      header->start->Remove();
      block = header;
    } else if (name == "LOOP_FOOTER") block = new (cfg_->blockArena) LoopFooter(c, nullptr);
    else if (name == "POST_LOOP_FOOTER") block = new (cfg_->blockArena) PostLoopFooter(c, nullptr);
    else if (name == "BREAK") block = new (cfg_->blockArena) BreakBlock(c, nullptr);
    else if (name == "CONTINUE") block = new (cfg_->blockArena) ContinueBlock(c, nullptr);
    else Fail("no block kind " + name);
    // Each block goes directly before the exit, so blocks stand in the graph in the order of their
    // headers.
    if (block != cfg_->entryBlock && block != cfg_->exitBlock) cfg_->InsertBlockBefore(cfg_->exitBlock, block);
  }
  void Header() {
    block_ = BlockRef();
    // Skips the kind, which MakeBlock has checked in the first pass.
    Word();
    for (const Partner& partner : kPartners)
      if (partner.kind == block_->kind && Take(partner.word)) partner.set(block_, BlockRef());
    if (Take("from"))
      do block_->preds.PushBack(BlockRef()); while (Take(","));
    Expect(":");
  }
  void Successors() {
    if (!block_) Fail("no block yet");
    do block_->succs.PushBack(BlockRef()); while (Take(","));
  }

  // ---- Instructions
  struct Name {
    uint32_t type = kUnsetRegType;
    int32_t number = -1;
    // Stays -1 for a plain register; that is how callers tell the two forms apart.
    int64_t value = -1;             // %value
  };
  // Splits a word at its trailing digits: for a type called T, T12 gives number 12. Word
  // characters end at a minus, so T-1 is let through without digits and Integer reads the -1. When
  // it returns false, nothing but blanks has been passed.
  bool RegisterName(Name* name) {
    SkipBlanks();
    const char* start = at_;
    const char* end = at_;
    while (IsWordCharacter(*end)) ++end;
    const bool negative = *end == '-';
    const char* digits = end;
    while (digits > at_ && isdigit((unsigned char)digits[-1])) --digits;
    if (digits == at_ || (digits == end && !negative)) return false;
    const std::string type(start, digits);
    for (uint32_t t = 0; t < regtype::Count; ++t)
      if (type == ILRegTypeTable::Get(t).name) {
        at_ = digits;
        name->type = t;
        name->number = Integer();
        return true;
      }
    return false;
  }
  Name ValueName() {
    Name name;
    if (Take("%")) {
      name.value = Integer();
      name.type = regtype::R;
      name.number = name.value;
      if (*at_ == ':' && (++at_, !RegisterName(&name))) Fail("expected a register");
    } else if (!RegisterName(&name)) {
      Fail("expected a value");
    }
    return name;
  }
  uint32_t Channel() {
    // strchr also finds the terminating zero, so without the first test the end of the text would
    // pass as channel 5.
    const char* found = *at_ ? strchr(kChannels, *at_) : nullptr;
    if (!found) Fail("expected a channel");
    ++at_;
    return uint32_t(found - kChannels);
  }

  void Instruction() {
    if (!block_) Fail("no block yet");
    const char* start = at_;
    // The search ends at a brace, since the = of a field in braces doesn't make a destination.
    const char* equals = at_;
    while (*equals && *equals != '\n' && *equals != '=' && *equals != '{') ++equals;
    Name dst;
    uint32_t mask = kWriteAll;
    const bool writes = *equals == '=';
    if (writes) {
      dst = ValueName();
      if (*at_ == '.') {
        mask = kWriteNone;
        for (++at_; IsWordCharacter(*at_);)
          if (const uint32_t c = Channel(); c < 4) mask = WithChannel(mask, c, 'w');
      }
      Expect("=");
    }
    const std::string opcode = Word();
    const int32_t number = FindIrOpcode(opcode.c_str());
    if (number < 0) Fail("no opcode " + opcode);
    IRInst* inst = cfg_->NewInst(number);
    if (writes != inst->WritesDst()) Fail(opcode + (writes ? " has no destination" : " needs a destination"));
    inst->SetDebugLoc(-2, 0);
    if (writes) {
      inst->SetOperandRegNumType(0, dst.number, dst.type);
      inst->SetDstMask(mask);
    }
    uint32_t sources = 0;
    if (!AtEnd() && *at_ != '{')
      do Source(inst, ++sources); while (Take(","));
    // The text decides how many sources there are, whatever number a new instruction of this
    // opcode starts with.
    inst->srcCount = sources;
    if (Take("{")) {
      while (!Take("}")) FieldOf(inst);
    }
    if (IfHeader* header = block_->As<IfHeader>(); header && inst->opInfo->isCmp1D()) header->condition = inst;
    if (LoopHeader* loop = block_->As<LoopHeader>(); loop && inst->opInfo->isWhileStart()) loop->start = inst;
    // A line without a destination can't tell which form the text has, so the first %value decides
    // for the lines after it, too.
    if (dst.value >= 0) {
      values_[dst.value] = inst;
      block_->Append(inst);
    } else if (!values_.empty()) {
      block_->Append(inst);
    } else {
      cfg_->AppendInst(inst, block_);
    }
    (void)start;
  }

  IRLiteral LiteralValue() {
    if (Take("_")) return {IRLiteral::Integer, 0};
    SkipBlanks();
    const char* end = at_;
    // A sign belongs to the number only at its start or behind an e: 1e-05f is one literal.
    while (IsWordCharacter(*end) || *end == '.' || ((*end == '-' || *end == '+') && (end == at_ || end[-1] == 'e')))
      ++end;
    std::string text(at_, end);
    at_ = end;
    const bool isHex = text.compare(0, 2, "0x") == 0, isFloat = !text.empty() && text.back() == 'f' && !isHex;
    // The form for NaN: 0x, eight digits and an f, 11 characters. The f is a hex digit as well, so
    // strtoul takes it in and the shift drops it: 0x7fc00000f becomes 0x7fc00000. Shorter hex
    // numbers are integers even if they end in f.
    if (isHex && text.size() == 11) return {IRLiteral::Float, uint32_t(strtoul(text.c_str(), nullptr, 16) >> 4)};
    if (!isFloat) return {IRLiteral::Integer, uint32_t(strtoll(text.c_str(), nullptr, 0))};
    const float value = strtof(text.c_str(), nullptr);
    uint32_t bits;
    memcpy(&bits, &value, 4);
    return {IRLiteral::Float, bits};
  }

  void Source(IRInst* inst, uint32_t i) {
    inst->operand(i) = IRInstOperand();
    if (Take("prev")) inst->flags |= IrFlagPrevValue;
    uint32_t modifiers = 0;
    SkipBlanks();
    // A minus directly before a digit is part of the constant; any other one is the modifier.
    const bool negativeNumber = *at_ == '-' && isdigit((unsigned char)at_[1]);
    bool parenthesis = false;
    if (!negativeNumber && Take("-")) {
      modifiers |= IRInstOperand::Negate;
      parenthesis = Take("(");
    }
    const bool bars = Take("|");
    if (bars) modifiers |= IRInstOperand::Absolute;
    SkipBlanks();
    if (isdigit((unsigned char)*at_) || *at_ == '(' || *at_ == '-') {
      IRLiteral channels[4];
      uint32_t swizzle = kIdentitySwizzle;
      if (Take("(")) {
        for (uint32_t c = 0; c < 4; ++c) {
          if (c) Expect(",");
          SkipBlanks();
          // Channel 4 keeps the gap in the swizzle; the constant itself gets a 0 there.
          if (*at_ == '_') swizzle = WithChannel(swizzle, c, 4);
          channels[c] = LiteralValue();
        }
        Expect(")");
      } else {
        channels[0] = channels[1] = channels[2] = channels[3] = LiteralValue();
      }
      inst->SetSrcSwizzle(i, swizzle);
      // The graph gets ValueForm only at the end of Read, but a constant has to be made in the
      // form that the text has, so the flag is on just for this call.
      const uint32_t form = cfg_->flags;
      if (!values_.empty()) cfg_->flags |= IRCFG::ValueForm;
      inst->SetSrcConstant(i, channels);
      cfg_->flags = form;
    } else if (!Take("_")) {
      const Name name = ValueName();
      if (name.value >= 0) pending_.push_back({inst, i, uint32_t(name.value), line});
      else inst->SetOperandRegNumType(i, name.number, name.type);
      if (*at_ == '.') {
        ++at_;
        // One letter stands for all channels. With fewer than four, the rest repeat the first: .xy
        // is read as xyxx.
        uint32_t swizzle = Replicate(Channel());
        for (uint32_t c = 1; c < 4 && IsWordCharacter(*at_); ++c) swizzle = WithChannel(swizzle, c, Channel());
        inst->SetSrcSwizzle(i, swizzle);
      }
    }
    if (bars) Expect("|");
    if (parenthesis) Expect(")");
    // Set last, replacing whatever flags the operand got on the way.
    inst->operand(i).flags = modifiers;
  }

  void FieldOf(IRInst* inst) {
    const std::string name = Word();
    Expect("=");
    const long long value = Integer();
    for (const Field& field : kFields)
      if (name == field.name) return field.set(inst, value);
    Fail("no field " + name);
  }

  IRCFG* cfg_;
  Block* block_ = nullptr;
  std::map<uint32_t, Block*> blocks_;
  std::map<uint32_t, IRInst*> values_;
  std::vector<Pending> pending_;
};

}  // namespace

std::string PrintInst(const IRInst* inst) { return Printer().Inst(inst); }

std::string PrintOldIr(const IRCFG* cfg) { return Printer().Graph(cfg); }

// Returns false and fills error at the first mistake. Blocks and instructions made until then stay
// in cfg, and nothing that cfg held before is cleared.
bool ReadOldIr(IRCFG* cfg, const std::string& text, std::string* error) {
  Reader reader(cfg, text);
  try {
    reader.Read();
    return true;
  } catch (const TextError& e) {
    *error = "line " + std::to_string(reader.line) + ": " + e.message;
    return false;
  }
}

}  // namespace sc
