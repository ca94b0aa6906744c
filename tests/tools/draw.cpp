// build/draw draws triangles with a vertex and a pixel program, both in IL text in one file. There may be more programs
// between them, in the order of the pipeline: hull, domain, geometry. A kernel in place of the pixel program can have
// vertices transformed: it runs once for each, and cb0[0].xy is the address of the vertex program.
//
//     build/draw picture.il f32[]:-1,-1,0,1,3,-1,0,1,-1,3,0,1
//     color0
//     1,0,0,1 1,0,0,1 …
//
// It prints each target that was written, the top row first. Channels have commas between them, pixels blanks; `-`
// stands where nobody wrote.
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <iterator>

#include "sc/families.h"
#include "sc/target/target_constants.h"
#include "tools/drawing.h"

namespace {

// Goes out as the text of an exception: run throws it for an unknown option or a missing FILE, and
// main prints it and returns 1.
constexpr const char* kUsage =
    "usage: draw [-t CHIP] [-v] [-p] [-x NAME]... [-d [STAGE:]WORD=VALUE,...] [-r] [-i BYTES:INDEX,...] "
    "[-n INSTANCES] [-o REGISTER:CHANNELS:BUFFER:PLACE:STREAM,...] [-s WIDTH,HEIGHT] [-m SAMPLES] [-f FORMAT] FILE "
    "ARG...\n"
    "  -t  a GPU family of sc/target/target_constants.def in small letters; gpus, the default: all of them, without and "
    "with optimisation\n"
    "  -v  lists the machine code first, and beside its results the registers that the IL has for them\n"
    "  -p  prints each program's record first: all that its driver learns\n"
    "  -x  turns on an option of sc/interface/options.def, a switch of sc/core/switches.def or a flag of all stages:\n"
    "      ParamSlots, GsRingDescriptors, GsOnChip, OffChipLds, OffChipLds2\n"
    "  -d  sets words of the client's description of a program: vs, hs, ds, gs, ps; all; or, unless one is named, of "
    "that in front of the last one\n"
    "  -r  tells what was left where that program rejects triangles itself: word 3687\n"
    "  -i  indices of 1, 2 or 4 bytes: three a triangle, or a strip if word 3689 is 1\n"
    "  -n  draws all so many times: dcl_input_instanceid tells which time it is\n"
    "  -o  outputs that go to memory, too: channels are bits, places dwords of a vertex there\n"
    "  -m  samples of a pixel: 1, 2, 4 or 8; where they differ, all are printed\n"
    "  -s  the picture's size, 4,4 unless given;  -f  the format of colours, 0 to 9\n"
    "  ARG: buffers are the inputs v0, v1, ... with four numbers a vertex, vectors the rows of cb0, images the "
    "resources\n";

uint32_t stageFlag(const std::string& name) {
  const std::pair<const char*, uint32_t> kFlags[] = {
      {"ParamSlots", SCStageFlagParamSlots},   {"GsRingDescriptors", SCStageFlagGsRingDescriptors},
      {"GsOnChip", SCStageFlagGsOnChip},       {"OffChipLds", SCStageFlagOffChipLds},
      {"OffChipLds2", SCStageFlagOffChipLds2}};
  // A result of 0 tells the caller that the name is no flag of a stage; it then tries the name as
  // a switch.
  for (const auto& [flag, bit] : kFlags)
    if (name == flag) return bit;
  return 0;
}

// Reads the options, then draws the file's programs on the chips asked for, in up to three ways.
// All pictures must agree as text, also those of a second compile with the layout given back and
// of programs compiled together; the first difference throws. So the one picture that is printed
// speaks for all.
int run(int argc, char** argv) {
  Drawing::Settings settings;
  std::string chip = "gpus";
  bool lists = false, printsRecords = false, tells = false;
  // The plus has GNU getopt stop at the first word that is no option. Without it, arguments behind
  // FILE that begin with a minus, such as "-1,0", could be taken for options.
  for (int option; (option = getopt(argc, argv, "+t:vpx:d:ri:n:o:s:m:f:")) != -1;) switch (option) {
      case 't': chip = optarg; break;
      case 'v': lists = settings.switches.namesRegisters = true; break;
      case 'p': printsRecords = true; break;
      case 'x':
        if (const uint32_t flag = stageFlag(optarg)) settings.stageFlags |= flag;
        else if (!settings.switches.TurnOn(optarg))
          throw std::runtime_error("there is no option or switch " + std::string(optarg));
        break;
      case 'd':
        // Entries are taken one at a time, and a stage counts for its own entry alone:
        // "ps:5=1,6=0x10" puts {5, 1} into wordsOf["ps"] and {6, 16} into words. %i is what lets
        // values be hexadecimal.
        for (const char* at = optarg; at; at = strchr(at, ',')) {
          unsigned word, value;
          char stage[4] = "";
          if (*at == ',') ++at;
          if (sscanf(at, "%3[a-z]:", stage) == 1) at = strchr(at, ':') ? strchr(at, ':') + 1 : at;
          if (sscanf(at, "%u=%i", &word, reinterpret_cast<int*>(&value)) != 2 ||
              word >= sizeof(SCShaderDescription) / 4)
            throw std::runtime_error("wrong word " + std::string(at));
          (*stage ? settings.wordsOf[stage] : settings.words).push_back({word, value});
        }
        break;
      case 'r': tells = true; break;
      case 'i':
        // atoi stops at the colon: "2:0,1,2" gives two bytes for an index and the indices 0, 1 and
        // 2.
        settings.indexBytes = atoi(optarg);
        for (const char* at = strchr(optarg, ':'); at; at = strchr(at + 1, ','))
          settings.indices.push_back(atoi(at + 1));
        break;
      case 'n': settings.instances = atoi(optarg); break;
      case 'o':
        for (const char* at = optarg; at; at = strchr(at, ',')) {
          SCStreamOutDecl own = {};
          if (*at == ',') ++at;
          if (sscanf(at, "%u:%u:%u:%u:%u", &own.outputIndex, &own.componentMask, &own.buffer, &own.dwordOffset,
                     &own.stream) != 5 || own.buffer > 3)
            throw std::runtime_error("wrong output " + std::string(at));
          // A buffer's stride is the furthest end of its outputs. "0:15:0:0:0,1:3:0:4:0" has four
          // channels at dword 0 and two at dword 4, so the stride of buffer 0 becomes 4, then 6.
          uint32_t& stride = settings.streamOutStrides[own.buffer];
          stride = std::max<uint32_t>(stride, own.dwordOffset + __builtin_popcount(own.componentMask & 15));
          settings.streamOut.push_back(own);
        }
        break;
      case 's':
        if (sscanf(optarg, "%u,%u", &settings.width, &settings.height) != 2 || !settings.width || !settings.height ||
            settings.width > 4096 || settings.height > 4096)
          throw std::runtime_error("wrong size " + std::string(optarg));
        break;
      case 'm': settings.samples = atoi(optarg); break;
      case 'f': settings.format = std::min(atoi(optarg), 9); break;
      default: throw std::runtime_error(kUsage);
    }
  if (optind == argc) throw std::runtime_error(kUsage);
  std::ifstream file(argv[optind], std::ios::binary);
  if (!file) throw std::runtime_error("can't read " + std::string(argv[optind]));
  const std::string text{std::istreambuf_iterator<char>(file), {}};

  std::string expected, left;
  bool drawn = false;
  const bool transforms = text.find("transform_vert") != text.npos;
  // Each way changes settings and starts from this copy; a switch turned on for one would
  // otherwise stay on for the next.
  const Drawing::Settings asked = settings;
  for (uint32_t family = 1; family <= kFamilyCount; ++family) {
    if (chip != "gpus" && chip != kFamilies[family - 1]) continue;
    if (chip == "gpus" && transforms && !sc::SCTargetConstants(family).HasTransformStage()) continue;
    for (const char* way : {"level 0", "level 2", "directly"}) {
      const bool directly = way[0] == 'd';
      // A chip named with -t is drawn at level 2 alone; the other two ways are for the run over
      // all chips.
      if (chip != "gpus" && way != std::string("level 2")) continue;
      if (directly && family % 3 != 1) continue;           // three of them will do
      settings = asked;
      settings.level = way == std::string("level 0") ? 0 : 2;
      if (directly) settings.switches.TurnOn("DirectRoute");
      // Drawing writes buffers back into the arguments, so each drawing needs them parsed anew.
      std::vector<Argument> arguments;
      for (int i = optind + 1; i < argc; ++i) arguments.emplace_back(argv[i]);
      const std::string where = std::string(kFamilies[family - 1]) + ", " + way + ": ";
      std::string picture;
      try {
        Drawing drawing(family, text, settings);
        if (lists) fputs(drawing.listing().c_str(), stdout);
        if (printsRecords) fputs(drawing.records().c_str(), stdout);
        picture = drawing.draw(arguments);
        left = drawing.whatIsLeft();
        // Compiles again with the user data layout that the first compile told, now as the
        // client's own. The picture must stay the same.
        if (way == std::string("level 2")) {
          Drawing::Settings back = settings;
          back.givesBack = true;
          std::vector<Argument> again;
          for (int i = optind + 1; i < argc; ++i) again.emplace_back(argv[i]);
          const std::string other = Drawing(family, text, back).draw(again);
          if (other != picture)
            throw std::runtime_error("in the layout that it told, it draws\n" + other + "instead of\n" + picture);
        }
        // Where the chip can join two stages in a wave, the programs are also compiled as one
        // group, once with a layout of the compiler's choice and once with one given to it.
        if (sc::SCTargetConstants(family).SupportsMergedStages() &&
            (text.find("il_gs") != text.npos || text.find("il_hs") != text.npos)) {
          for (const bool givesBack : {false, true}) {
            Drawing::Settings together = settings;
            together.together = true, together.givesBack = givesBack;
            std::vector<Argument> again;
            for (int i = optind + 1; i < argc; ++i) again.emplace_back(argv[i]);
            const std::string other = Drawing(family, text, together).draw(again);
            if (other != picture)
              throw std::runtime_error("compiled together, it draws\n" + other + "instead of\n" + picture);
          }
        }
      } catch (const std::exception& problem) {
        throw std::runtime_error(where + problem.what());
      }
      // Compared with the drawing before; as that one agreed with its own predecessor, all agree
      // with the first.
      if (drawn && picture != expected) throw std::runtime_error(where + "\n" + picture + "instead of\n" + expected);
      expected = picture, drawn = true;
    }
  }
  // Still false if the loop has skipped every family, as it does for a name that isn't in
  // kFamilies.
  if (!drawn) throw std::runtime_error("there is no chip " + chip);
  fputs(expected.c_str(), stdout);
  // This comes from the last drawing, while the picture above is the same for all of them.
  if (tells) puts(left.c_str());
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  try {
    return run(argc, argv);
  } catch (const std::exception& problem) {
    fprintf(stderr, "%s\n", problem.what());
    return 1;
  }
}
