// The frame of a listing. Two things are to find out before the first line can be printed: which words are
// instructions, and which of them branches go to.
//
// The linear sweep takes the code as it comes. Words that belong to the instruction before them are looked at as well,
// so what looks like a branch there also makes a label: data in the code does no harm, and no branch is missed.
// Otherwise the listing follows the code from its entry points, and shows what can be reached.
#include <algorithm>
#include <cstdio>

#include "sc/isa_asm/header.h"
#include "sc/isa_asm/print_inst.h"

namespace sc {

namespace {

void ReportError(const char* code, const std::string& message) {
  fflush(stdout);
  fprintf(stderr, "*E,%s: %s\n", code, message.c_str());
}

// Offsets from the code's first word; those before it are large.
using Offset = uint64_t;

class Disassembler {
 public:
  Disassembler(const tk4_context& context, const tk4_code& code, uint32_t flags)
      : context_(context), code_(code), flags_(flags), family_(context.asic->family), printer_(*context.asic, out_) {}

  std::string List(const char* name, uint32_t shaderType, const char* extra) {
    FindInstructions();
    std::sort(labels_.begin(), labels_.end(), [this](Offset a, Offset b) { return code_.base + a < code_.base + b; });
    labels_.erase(std::unique(labels_.begin(), labels_.end()), labels_.end());

    out_.Reserve(64 * size_t(code_.count));
    out_ << "shader " << name;
    out_.EndLine();
    if (!(flags_ & tk4_no_header)) tk4_print_header(context_, shaderType, flags_, out_);
    if (extra) out_ << extra;
    out_.EndLine();
    PrintCode();
    out_ << "end";
    out_.EndLine();
    return out_.Take();
  }

  std::string ListOne(uint32_t offset) {
    if (DecodeHwInst(family_, code_[offset]).format != HwFormat::Count) {
      PrintLine(offset);
    } else if (!Has(tk4_asic::RefusesUnknownWords)) {
      out_ << "  invalid_" << hex{code_[offset], 8} << ' ';
      EndLine(offset, Has(tk4_asic::UnknownWordsInPairs) ? 2 : 1);
    } else {
      tk4_out message;
      message << "No encoding found for instruction pattern 0x" << hex{code_[offset], 8};
      ReportError("ENCODE", message.Take());
    }
    return out_.Take();
  }

 private:
  const tk4_context& context_;
  const tk4_code& code_;
  const uint32_t flags_, family_;
  tk4_out out_;
  tk4_inst_printer printer_;
  std::vector<Offset> labels_;
  std::vector<bool> starts_;     // instructions that can be reached; empty after a linear sweep

  bool Has(tk4_asic::Trait trait) const { return context_.asic->Has(trait); }
  bool IsInside(Offset offset) const { return offset < code_.count; }

  bool FindTarget(const HwDecoded& code, Offset offset, Offset& target) const {
    if (!kHwInsts[code.inst].branch) return false;
    target = offset + 1 + int64_t(int16_t(HwGet(family_, fld::SOPP_simm16, code_[uint32_t(offset)])));
    return true;
  }

  void FindInstructions() {
    Offset target;
    if (flags_ & tk4_linear_sweep) {
      for (uint32_t i = 0; i < code_.count; ++i)
        if (FindTarget(DecodeHwInst(family_, code_[i]), i, target)) labels_.push_back(target);
      return;
    }
    starts_.resize(code_.count);
    std::vector<Offset> entries{0};
    for (uint64_t entry : context_.entries) entries.push_back(entry - code_.base);
    while (!entries.empty()) {
      Offset at = entries.back();
      entries.pop_back();
      while (IsInside(at) && !starts_[at]) {
        const HwDecoded code = DecodeHwInst(family_, code_[at]);
        if (code.format == HwFormat::Count) {
          if (!Has(tk4_asic::MixedWords)) break;
          ++at;
          continue;
        }
        starts_[at] = true;
        if (FindTarget(code, at, target)) labels_.push_back(target), entries.push_back(target);
        if (EndsWalk(code)) break;
        at += code.words;
      }
    }
  }

  bool EndsWalk(const HwDecoded& code) const {
    if (Has(tk4_asic::CallsByJumps) && (code.inst == hw::s_setpc_b64 || code.inst == hw::s_swappc_b64)) return false;
    return kHwInsts[code.inst].endsWalk;
  }

  // Labels stand in the order of addresses, also those outside of the code.
  void PrintCode() {
    auto label = labels_.begin();
    auto print = [this](Offset offset) {
      out_ << "label_" << HEX{offset, 4} << ':';
      out_.EndLine();
    };
    while (label != labels_.end() && !IsInside(*label) && code_.base + *label < code_.base) print(*label++);
    for (uint32_t i = 0; i < code_.count;) {
      while (label != labels_.end() && *label < i) ++label;   // into the middle of an instruction
      if (label != labels_.end() && *label == i) print(*label++);
      i += starts_.empty() || starts_[i] ? PrintLine(i) : 1;
    }
    for (; label != labels_.end(); ++label)
      if (!IsInside(*label)) print(*label);
  }

  // Prints the instruction at the offset, and gives the number of its words. Words that no format has are passed over.
  uint32_t PrintLine(uint32_t offset) {
    const HwDecoded code = DecodeHwInst(family_, code_[offset]);
    if (code.format == HwFormat::Count) return 1;
    const uint64_t address = code_.base + offset;
    if (flags_ & tk4_annotate && context_.before) Annotate(context_.before(address), "  // ");
    printer_.Print(code, code_[offset] | uint64_t(code_[offset + 1]) << 32, offset + 1);
    if (flags_ & tk4_annotate && context_.after) Annotate(context_.after(address), "    // ");
    EndLine(offset, code.words);
    return code.words;
  }

  void EndLine(uint32_t offset, uint32_t words) {
    if (!(flags_ & tk4_no_words)) {
      const uint64_t address = 4 * (code_.base + offset);
      if (Has(tk4_asic::ShortAddresses)) out_.Pad(60) << "// " << HEX{uint32_t(address), 8};
      else out_.Pad(56) << "// " << HEX{address, 12};
      out_ << ": " << HEX{code_[offset], 8};
      if (words > 1) out_ << ' ' << HEX{code_[offset + 1], 8};
    }
    out_.EndLine();
  }

  void Annotate(const std::string& text, const char* furtherLines) {
    if (text.empty()) return;
    out_ << "  // ";
    for (char c : text) {
      if (c != '\n') out_ << c;
      else out_.EndLine(), out_ << furtherLines;
    }
    out_.EndLine();
  }
};

}  // namespace

tk4_context::tk4_context(uint32_t family) : asic(tk4_asics) {
  if (chip::IsKnown(family)) asic += IsaOf(family);
}

std::string tk4_disasm(const tk4_context& context, const tk4_code& code, const char* name, uint32_t shaderType,
                       const char* extra, uint32_t flags) {
  return code.count ? Disassembler(context, code, flags).List(name, shaderType, extra) : std::string();
}

std::string tk4_disasm_inst(const tk4_context& context, const tk4_code& code, uint32_t offset, uint32_t flags) {
  return Disassembler(context, code, flags).ListOne(offset);
}

}  // namespace sc
