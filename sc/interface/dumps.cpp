#include "sc/interface/dumps.h"

#include <cstring>
#include <iterator>

#include "sc/il/client_print.h"
#include "sc/interface/export_table.h"
#include "sc/isa_asm/listing.h"

namespace sc {

namespace {

constexpr const char* kOptionNames[] = {
#define SC_OPTION(number, name, effect) #name,
#include "sc/interface/options.def"
#undef SC_OPTION
};

constexpr const char* kScheduleStrategies[] = {"default",   "identical", "group", "latency1", "latency2",
                                               "wavebased", "list1",     "list2", "list3",    "list4",
                                               "list5",     "list6",     "list7", "listuser"};

constexpr const char* kStages[] = {"VS", "PS", "GS"};

// A kind of constants: the counts, then the tables of those stages that have one.
template <class Record, class PrintRecord>
void DumpConstants(const ClientPrinter& print, const char* shortName, const char* name, const uint32_t (&counts)[4],
                   const SCWidePointer<const Record> (&tables)[4], PrintRecord printRecord) {
  for (int i = 0; i < 3; i++)
    print("SC_SHADERSTATE: u32Num%s%sConst = %d\n", shortName, kStages[i], counts[i]);
  for (int i = 0; i < 3; i++) {
    if (!counts[i] || !tables[i]) continue;
    print("\nSC_SHADERSTATE: *** %s %s Constants", name, kStages[i]);
    for (uint32_t n = 0; n < counts[i]; n++) printRecord(n, tables[i].ptr[n]);
  }
}

void DumpRegisterMask(const ClientPrinter& print, const char* name, const uint32_t (&mask)[8]) {
  bool isFirst = true;
  for (int i = 0; i < 256; i++) {
    if (!(mask[i / 32] >> i % 32 & 1)) continue;
    if (isFirst)
      print("%s = [%d", name, i);
    else
      print(", %d", i);
    isFirst = false;
  }
  if (!isFirst) print("]\n");
}

void DumpScheduling(const ClientPrinter& print, const SCShaderDescription& d) {
  const uint32_t strategy = d.scheduleStrategy;
  const auto& w = d.scheduleWindows;
  if (strategy == SCScheduleListUser)
    print("ScheduleStrategy = %d(%s), vmem=(%d,%d), smem=(%d,%d), lds=(%d,%d)\n", strategy,
          kScheduleStrategies[strategy], w[0][0], w[1][0], w[0][1], w[1][1], w[0][2], w[1][2]);
  else if (strategy)
    print("ScheduleStrategy: %d(%s)\n", strategy,
          strategy < SCScheduleListUser ? kScheduleStrategies[strategy] : "unknown");
  if (d.minVgprStrategy) print("MinVGPR strategy = 0x%x\n", d.minVgprStrategy);
}

}  // namespace

void SCDumpSourceShader(void* printHandle, const SC_SRCSHADER* source, SCPrintCallback callback) {
  if (!source || !callback) return;
  const ClientPrinter print{printHandle, callback};
  print("; ------------- SC_SRCSHADER Dump ------------------\n");
  DumpConstants(print, "Int", "Integer", source->u32NumIntConst, source->intConsts,
                [&](uint32_t n, const SCIntConst& c) {
                  print("SC_SHADERSTATE: i%d = Count(%d), LoopStart(%d), LoopStep(%d)\n", n, c.count,
                        c.loopStart, c.loopStep);
                });
  DumpConstants(
      print, "Bool", "Bool", source->u32NumBoolConst, source->boolConsts,
      [&](uint32_t n, uint32_t value) { print("SC_SHADERSTATE: b%d = %s\n", n, value ? "TRUE" : "FALSE"); });
  DumpConstants(print, "Float", "Float", source->u32NumFloatConst, source->floatConsts,
                [&](uint32_t n, const SCFloatConst& c) {
                  char texts[4][128];
                  for (int i = 0; i < 4; i++) {
                    float value;
                    memcpy(&value, &c.xyzw[i], 4);
                    FloatToText(value, 10, texts[i]);
                  }
                  print("SC_SHADERSTATE: c%d = (%s,%s,%s,%s)\n", n, texts[0], texts[1], texts[2], texts[3]);
                });

  DumpRegisterMask(print, "fConstantsAvailable", source->fConstantsAvailable);
  DumpRegisterMask(print, "iConstantsAvailable", source->iConstantsAvailable);
  DumpRegisterMask(print, "bConstantsAvailable", source->bConstantsAvailable);

  const uint32_t(&options)[7] = source->u32SCOptions;
  print("u32SCOptions[0] = 0x%08X", options[0]);
  for (int i = 1; i < 7; i++) print(",0x%08X", options[i]);
  const char* separator = "\n";
  for (uint32_t i = 0; i < std::size(kOptionNames); i++) {
    if (!(options[i / 32] >> i % 32 & 1)) continue;
    print("%s%s", separator, i == SCOption_Unused195 ? "<Invalid>" : kOptionNames[i]);
    separator = ",";
  }
  print("\n");
  if (source->description) DumpScheduling(print, *source->description.ptr);
}

void SCDumpHwState(void* printHandle, const SCShaderOutput* output, const void* code, const void* copyShaderCode,
                   SCPrintCallback callback) {
  if (!output || !callback) return;
  if (code) ListStage(printHandle, output, code, &callback);
  const SCGeometryPart* geometry = nullptr;
  if (output->size == sizeof(SCShaderOutputEsGs)) geometry = &static_cast<const SCShaderOutputEsGs*>(output)->geometry;
  else if (output->shaderKind == SCStageGS && output->size >= sizeof(SCShaderOutputGS))
    geometry = &static_cast<const SCShaderOutputGS*>(output)->geometry;
  if (copyShaderCode && geometry)
    ListCopyShader(printHandle, output, geometry->copyShader.codeLenInByte, copyShaderCode, &callback);
}

}  // namespace sc
