/*
 * Turns machine code into text and prints it to the client. Each of the three entry functions
 * makes a Lister for the client's handle and callback, which steps over the object's header where
 * there is one, prints a title line, has tk4_disasm write the text and takes the padding off its
 * end. Null or empty code gives false before anything is printed; EndIf then leaves out the
 * closing line break too and hands the result on to the caller.
 */
#include "sc/isa_asm/listing.h"

#include <string>
#include <string_view>

#include "sc/il/client_print.h"
#include "sc/interface/chip_ids.h"
#include "sc/isa_asm/tk4.h"

namespace sc {

namespace {

enum ShaderType : uint32_t { Pixel = 0, Vertex = 1, Geometry = 2, Hull = 4, Compute = 6 };

// Code buffers are longer than the code, and what follows it is 0: for the listing, more instructions. We take off
// those at the end alone; such an instruction among others is one.
void DropUnusedWords(std::string& listing) {
  constexpr std::string_view kIndent = "  ", kZero = "  v_cndmask_b32  v0, s0, v0, vcc ", kLabel = "label_",
                             kEnd = "end\n";
  // The text must end in kEnd; with fewer than four characters the subtraction would wrap.
  const size_t end = listing.size() - kEnd.size();
  size_t first = end;
  for (size_t line = end; line > 1;) {
    // The line's own line break is at line - 1, so the search begins before it. On the first line
    // rfind finds nothing, and npos + 1 is 0.
    const size_t start = listing.rfind('\n', line - 2) + 1;
    const std::string_view text(&listing[start], line - start);
    if (text.substr(0, kZero.size()) == kZero && text.find_first_not_of(' ', kZero.size()) == text.find("//"))
      first = start + kIndent.size();
    else if (text.substr(0, kLabel.size()) != kLabel)
      break;
    line = start;
  }
  // The indent of the first dropped line stays, and the end mark moves up behind it. Labels
  // between dropped lines go with them; one above the first stays, since only an instruction moves
  // first.
  listing.erase(first, end - first);
}

struct Lister {
  void* handle;
  const SCPrintCallback* printRecord;

  bool Disassemble(const void* code, uint32_t size, uint32_t family, ShaderType type, const char* title) const {
    if (!code || !size) return false;
    if (title) ClientPrintf(handle, printRecord, "", "; -------- Disassembly of %s --------------------\n", title);
    else ClientPrintf(handle, printRecord, "", "; -------- Disassembly --------------------\n");
    std::string text =
        tk4_disasm(tk4_context(family), {code, size / 4}, title ? title : "main", type, nullptr, tk4_linear_sweep);
    if (!text.empty()) DropUnusedWords(text);
    // The listing goes through %s, so that a percent sign in it isn't taken for a format.
    ClientPrintf(handle, printRecord, "", "%s", text.c_str());
    return true;
  }

  // Records may come from outside: what precedes the code must lie within the buffer.
  bool DisassembleObject(const void* code, uint32_t header, uint32_t size, uint32_t family, ShaderType type,
                         const char* title) const {
    // Both are unsigned: without this test size - header would wrap to a huge length. If they are
    // equal, Disassemble gets 0 and returns false.
    if (!code || header > size) return false;
    return Disassemble(static_cast<const char*>(code) + header, size - header, family, type, title);
  }

  bool EndIf(bool listed, const char* tag) const {
    if (listed) ClientPrintf(handle, printRecord, tag, "\n");
    return listed;
  }
};

ShaderType TypeOf(uint32_t shaderKind) {
  switch (shaderKind) {
    case SCStageVS: case SCStageDS: return Vertex;
    case SCStagePS: return Pixel;
    case SCStageCS: return Compute;
    case SCStageHS: return Hull;
    default: return Geometry;
  }
}

}  // namespace

bool ListStage(void* printHandle, const SCShaderOutput* output, const void* code, const SCPrintCallback* printRecord) {
  const Lister lister{printHandle, printRecord};
  return lister.EndIf(lister.DisassembleObject(code, output->objectHeaderByteSize, output->codeLenInByte,
                                               mapChipIdToFamily(output->chipId), TypeOf(output->shaderKind), nullptr),
                      "");
}

bool ListCopyShader(void* printHandle, const SCShaderOutput* output, uint32_t size, const void* code,
                    const SCPrintCallback* printRecord) {
  const Lister lister{printHandle, printRecord};
  return lister.EndIf(lister.DisassembleObject(code, output->objectHeaderByteSize, size,
                                               mapChipIdToFamily(output->chipId), Vertex, "Copy_Shader"),
                      "cs");
}

bool ListFetchShader(void* printHandle, const void* code, uint32_t size, uint32_t family,
                     const SCPrintCallback* printRecord) {
  const Lister lister{printHandle, printRecord};
  return lister.EndIf(lister.Disassemble(code, size, family, Vertex, "FS"), "");
}

}  // namespace sc
