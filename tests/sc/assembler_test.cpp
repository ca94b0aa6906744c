// Machine-level code as the client gets it: from a graph to words.
#include <random>

#include "random_cases.h"
#include "sc/compute_shader.h"
#include "sc/core/switch_list.h"
#include "sc/isa_asm/tk4.h"
#include "sc/listing_reader.h"
#include "sc/target/target_constants.h"

using namespace sc;

namespace {

using Words = std::vector<uint32_t>;

struct Assembly {
  bool failed = false;
  uint32_t fatal = 0;
  Words words;
  ShaderStats stats;
  std::string graph;
  std::vector<UserDataElement> userData;
};

Assembly Assemble(uint32_t family, const std::string& text) {
  sctest::ComputeShader shader(family);
  SCCFG* cfg = shader.Read(text);
  Assembly result;
  result.failed = !shader.Assemble();
  result.fatal = shader.compiler.errorCode;
  result.words = shader.client.code;
  const std::string listing = tk4_disasm(tk4_context(family), {result.words.data(), uint32_t(result.words.size())}, "",
                                         tk4_no_type, nullptr, tk4_linear_sweep);
  EXPECT_EQ(std::string::npos, listing.find("invalid_")) << listing;
  if (!result.failed && !result.fatal) {
    EXPECT_EQ("", sctest::ThereAndBack(family, result.words)) << family << " " << text;
  }
  result.stats = shader.output.stats;
  result.graph = PrintCFG(cfg);
  for (const UserElementRecord* record : shader.compiler.shaderInfo->userElements)
    result.userData.push_back(record->element);
  return result;
}

std::string Hex(const Words& words) {
  std::string text;
  char word[10];
  for (uint32_t w : words) snprintf(word, sizeof word, "%08X ", w), text += word;
  return text.substr(0, text.size() - !text.empty());
}

TEST(Assembler, OneProgramOnTwoFamilies) {
  const char* text = R"(
  v[1] = BUFFER_LOAD_DWORD v[0], 0, s[8]:16 {immOffset=16}
  v[2] = V_ADD_CO_U32 v[1], v[0]
  TBUFFER_STORE_FORMAT_X v[0], 0, v[2], s[8]:16
  S_ENDPGM)";
  EXPECT_EQ("E0301010 80020100 BF8C0F70 4A040101 EBA41000 80020200 BF810000", Hex(Assemble(1, text).words));
  EXPECT_EQ("E0501010 80020100 BF8C0F70 32040101 EBA21000 80020200 BF810000", Hex(Assemble(4, text).words));
}

// Worked out from the formats by hand. On families 1, 4 and 7; empty: as on the one before; 33: the family lacks it.
TEST(Assembler, Words) {
  const struct {
    const char* text;
    const char* words[3];
  } cases[] = {
      {"s[5] = S_MOV_B32 32767", {"B0057FFF"}},
      {"s[5] = S_MOV_B32 32768", {"BE8503FF 00008000", "BE8500FF 00008000"}},
      {"s[5] = S_MOV_B32 0x3E22F983", {"BE8503FF 3E22F983", "BE8500F8"}},
      {"s[5] = S_ADD_I32 s[5], 7", {"B7850007", "B7050007"}},
      {"s[5] = S_ADD_I32 s[4], 7", {"81058704"}},
      {"s[5] = S_MUL_I32 s[4], 65", {"9305FF04 00000041", "9205FF04 00000041"}},
      {"exec = S_MOV_B64 vcc", {"BEFE046A", "BEFE016A"}},
      {"s[4]:8 = S_MOV_B64 s[10]:8", {"BE84040A", "BE84010A"}},
      {"s[5] = S_MOV_B32 s[10]:8[4:4]", {"BE85030B", "BE85000B"}},
      {"s[4]:8 = S_ADD_U64 s[6]:8, 0x100000000:8", {"80848006 80058107"}},
      {"s[4]:8 = S_SUB_U64 s[6]:8, 0x1000000001:8", {"92048106 91059007", "91048106 90059007"}},
      {"s[1] = S_CMPSEL_I32_B32 s[2], s[3], -5, s[1] {condition=3}", {"BF020302 B101FFFB", "BF020302 B081FFFB"}},
      {"s[1] = S_CMPSEL_U32_B32 s[2], s[3], s[4], s[5] {condition=5}", {"BF0A0302 88010504", "BF0A0302 87010504"}},
      // The same compare again: SCC still tells, unless something else has written it.
      {"s[1] = S_CMPSEL_U32_B32 s[2], s[3], s[4], s[5] {condition=5}\ns[6] = S_CMPSEL_U32_B32 s[2], s[3], s[5], s[4] {condition=5}\n"
       "s[7] = S_ADD_U32 s[7], s[7]\ns[8] = S_CMPSEL_U32_B32 s[2], s[3], s[5], s[4] {condition=5}",
       {"BF0A0302 88010504 88060405 80870707 BF0A0302 88080405", "BF0A0302 87010504 87060405 80870707 BF0A0302 87080405"}},
      {"s[1] = S_CMPSEL_U32_B32 s[2], s[3], s[4], s[5] {condition=5}\ns[8]:8 = LABEL_ADDRESS b0\n"
       "s[6] = S_CMPSEL_U32_B32 s[2], s[3], s[5], s[4] {condition=5}",
       {"BF0A0302 88010504 BE881F00 9208FF08 0000000C 91098009 BF0A0302 88060405",
        "BF0A0302 87010504 BE881C00 9108FF08 0000000C 90098009 BF0A0302 87060405"}},
      {"s[7] = S_GETREG_B32 0x203", {"B9070203", "B8870203"}},
      {"S_SETREG_B32 0x203, s[7]", {"B9870203", "B9070203"}},
      {"S_SETREG_IMM32_B32 0x203, 9", {"33", "BA000203 00000009"}},
      {"S_BARRIER", {"BF8A0000"}},
      {"S_ENDPGM", {"BF810000"}},
      {"S_NOP 3", {"BF800003"}},
      {"s[4]:8 = S_LOAD_DWORD s[2]:8, 8", {"C0420302", "C0060101 00000008"}},
      {"s[4] = S_LOAD_DWORD s[2]:8, 1024", {"C00202FF 00000100", "C0020101 00000400"}},
      {"s[4] = S_LOAD_DWORD s[2]:8, s[9]", {"C0020209", "C0000101 00000009"}},
      {"s[4]:16 = S_BUFFER_LOAD_DWORD s[8]:16, 16 {glc=1}", {"C2820904", "C02B0104 00000010"}},
      {"S_DCACHE_INV", {"C3400100", "C0360000 00000000"}},
      {"v[1] = V_MOV_B32 v[2]", {"7E020302"}},
      {"v[1] = V_CVT_F32_F16 v[2]", {"7E020D02"}},
      {"v[1] = V_MOV_B32 -v[2]", {"D3020001 20000102", "D1410001 20000102"}},
      {"v[2] = V_ADD_F32 v[0], v[1]", {"04040300", "06040300"}},
      {"v[2] = V_ADD_F32 s[3], v[1]", {"04040203", "06040203"}},
      {"v[2] = V_ADD_F32 v[1], s[3]", {"D2040002 00000701", "D1030002 00000701"}},
      {"v[2] = V_ADD_F32 -v[0], |v[1]| {clamp=1 outputModifier=-1}", {"D2040A02 38020300", "D1038202 38020300"}},
      {"v[2] = V_ADD_F32 0x40490FDB, v[1]", {"040402FF 40490FDB", "060402FF 40490FDB"}},
      {"v[2] = V_ADD_CO_U32 v[0], s[3]", {"D24A6A02 00000700", "D1196A02 00000700"}},
      {"v[2], vcc = V_ADD_CO_U32 v[0], v[3]", {"4A040700", "32040700"}},
      {"v[2], s[6]:8 = V_ADD_CO_U32 v[0], v[3]", {"D24A0602 00020700", "D1190602 00020700"}},
      {"v[2], vcc = V_ADDC_CO_U32 v[0], v[3], vcc", {"02040700"}},
      {"v[2], s[6]:8 = V_ADDC_CO_U32 v[0], v[3], s[8]:8", {"D2020602 00220700", "D1010602 00220700"}},
      {"v[2] = V_CNDMASK_B32 v[0], v[3], vcc", {"00040700"}},
      {"v[2] = V_CNDMASK_B32 v[0], v[3], s[8]:8", {"D2000002 00220700", "D1000002 00220700"}},
      {"v[2] = V_CNDMASK_B32 0, 1, vcc", {"D2000002 01A90280", "D1000002 01A90280"}},
      {"vcc = V_CMP_U32 v[0], v[1] {condition=5}", {"7D820300", "7D920300"}},
      {"vcc = V_CMP_U32 v[0], s[4] {condition=5}", {"7D880004", "7D980004"}},
      {"s[6]:8 = V_CMP_U32 v[0], v[1] {condition=5}",
       {"D1820006 00020300", "D0C90006 00020300", "7D9202F9 06068600"}},
      {"vcc = V_CMP_F32 -v[0], v[1] {condition=3}", {"D008006A 20020300", "D044006A 20020300"}},
      {"s[3] = V_READFIRSTLANE_B32 v[1]", {"7E065901"}},
      {"s[3] = V_READLANE_B32 v[1], s[2]", {"50060501", "D28F0003 00000501"}},
      {"v[3] = V_WRITELANE_B32 s[1], 5", {"5E070A01", "D2900003 00010A01"}},
      {"v[3] = V_MADAK_F32 v[1], v[2], 0x40490FDB", {"26060501 40490FDB", "1E060501 40490FDB"}},
      {"v[3] = V_MADMK_F32 v[1], 0x40490FDB, v[2]", {"28060501 40490FDB", "22060501 40490FDB"}},
      {"v[3] = V_MAD_F32 v[0], s[1], -v[2]", {"D2B80003 84080300", "D1DC0003 84080300"}},
      {"v[2]:8 = V_FMA_F64 v[0]:8, v[4]:8, v[6]:8", {"D2AE0002 041A0900", "D1D70002 041A0900"}},
      {"v[2]:8 = V_MOV_B64 0x100000000:8", {"D2B40002 00014081", "D28B0002 000102A0"}},
      {"v[2]:8 = V_MOV_B64 0x123456789:8", {"7E0402FF 23456789 7E060281"}},
      {"v[2]:8 = V_MOV_B64 v[4]:8", {"D2B40002 00010104", "D28B0002 00020880"}},
      {"v[2]:8, vcc = V_MAD_U64_U32 v[0], v[1], v[4]:8", {"33", "D1E96A02 04120300"}},
      {"v[2] = V_PK_ADD_F16 v[0][0:2], v[0][2:2], v[1][0:2], v[1][2:2]", {"33", "", "D3840002 1C020300"}},
      {"v[2] = V_DIV_FMAS_F32 v[0], v[1], v[3], s[4]:8",
       {"BEEA0404 D2A40002 040E0300", "BEEA0104 D1D20002 040E0300", "BEEA0104 BF800003 D1D20002 040E0300"}},
      {"v[2] = V_MOVRELS_B32 v[4], s[3]", {"7E047104", "BF110103 7E040304 BF8F0000"}},
      {"v[2] = V_ADD_U32 v[0], v[1][2:2]", {"33", "", "680402F9 05060600"}},
      {"v[2] = V_DPP_OP1_B32 v[0], 15, 15, 1, v[2] {aluOpcode=821 controlKind=2 direction=1 keepOld=1}",
       {"33", "7E0402FA FF011100"}},
      {"v[2] = LANE_ID", {"D2460002 000100C1 480404C1", "D28C0002 000100C1 D28D0002 000204C1"}},
      {"v[2] = ACTIVE_LANE_INDEX", {"D2460002 0001007E 4804047F", "D28C0002 0001007E D28D0002 0002047F"}},
      {"s[2] = ACTIVE_LANE_COUNT", {"BE820B7E", "BE82087E"}},
      {"v[2] = INDEXED_READ_UNIFORM s[3], v[8]", {"BEFC0303 7E047108", "BF110103 7E040308 BF8F0000"}},
      {"v[2] = DS_READ_B32 v[0] {offset0=4096}", {"D8D81000 02000000", "D86C1000 02000000"}},
      {"v[2]:8 = DS_READ2_B32 v[0] {offset0=1 offset1=2}", {"D8DC0201 02000000", "D86E0201 02000000"}},
      {"DS_WRITE2_B32 v[0], v[1], v[2] {offset1=3}", {"D8380300 00020100", "D81C0300 00020100"}},
      {"DS_ATOMIC_U32 v[0], v[1] {atomicKind=3}", {"D8000000 00000100"}},
      {"v[3] = DS_ATOMIC_U32 v[0], v[1] {atomicKind=3 gds=1}", {"D8820000 03000100", "D8410000 03000100"}},
      {"DS_ATOMIC_SRC2_U32 v[0] {atomicKind=3}", {"DA000000 00000000", "D9000000 00000000"}},
      {"v[2] = DS_APPEND {gds=1}", {"D8F60000 02000000", "D87B0000 02000000"}},
      {"v[2]:16 = BUFFER_LOAD_DWORDX4 v[0]:8, s[3], s[4]:16 {idxen=1 glc=1 slc=1}",
       {"E03C7000 03410200", "E05E7000 03010200"}},
      {"v[2] = BUFFER_LOAD_DWORD v[9], 0, s[4]:16 {offen=0 immOffset=4095 tfe=1}",
       {"E0300FFF 80810200", "E0500FFF 80810200"}},
      {"BUFFER_STORE_DWORDX2 v[0], 0, v[2]:8, s[4]:16", {"E0701000 80010200", "E0741000 80010200"}},
      {"BUFFER_ATOMIC_U32 v[0], 0, v[2], s[4]:16 {atomicKind=3}", {"E0C81000 80010200", "E1081000 80010200"}},
      {"v[2] = BUFFER_ATOMIC_U32 v[0], 0, v[2], s[4]:16 {atomicKind=3}", {"E0C85000 80010200", "E1085000 80010200"}},
      {"BUFFER_WRITEBACK_INVALIDATE", {"E1C40000 00000000"}},
      {"v[2]:16 = TBUFFER_LOAD_FORMAT_XYZW v[0], 0, s[4]:16", {"EBF31000 80010200", "EBF19000 80010200"}},
      {"v[2] = FLAT_LOAD_DWORD v[0]:8", {"33", "DC500000 02000000"}},
      {"v[4] = FLAT_ATOMIC_U32 v[0]:8, _, v[2] {atomicKind=3}", {"33", "DD090000 04000200"}},
      {"v[2] = GLOBAL_LOAD_DWORD v[0]:8 {immOffset=-8}", {"33", "", "DC509FF8 027F0000"}},
      {"v[2] = GLOBAL_LOAD_DWORD s[4]:8, v[1] {immOffset=8}", {"33", "", "DC508008 02040001"}},
      {"v[2] = SCRATCH_LOAD_DWORD _, s[6] {immOffset=16}", {"33", "", "DC504010 02060000"}},
      {"v[2]:8 = IMAGE_LOAD v[0]:8, _, s[8]:32 {channels=1/0/1/0 dimension=2}", {"F0000500 00020200"}},
      {"IMAGE_STORE v[0]:8, _, v[4]:16, s[8]:16 {channels=1/1/1/1 dimension=9}",
       {"F008DF00 00020400", "", "F0085F00 00020400"}},
      {"v[4]:16 = IMAGE_SAMPLE v[0]:8, _, s[8]:32, s[16]:16 {channels=1/1/1/1 hasOffsets=1 extraDword2=1}",
       {"F0E00F00 00820400"}},
      {"s[4]:8 = S_MEMTIME", {"C4820000", "C0480100 00000000"}},
      {"S_SENDMSG m0 {mode=1}", {"BF900003"}},
      {"s[4] = S_BUFFER_ATOMIC_U32 s[8]:16, 0, 0, s[4] {atomicKind=3}", {"33", "", "C10B0104 00000000"}},
      {"v[2] = V_INTERP_P1_F32 %41.5, v[1]", {"C8090501", "D4090501"}},
      {"v[2] = V_CVT_F32_F16 v[1][2:2]", {"failed", "7E040CF9 00050601"}},
      {"v[2] = V_MAD_F16 v[0][2:2], v[1][0:2], v[3][0:2]", {"33", "", "D20B0802 040E0300"}},
      {"v[2] = V_MOV_B16 v[1][2:2]", {"D2920002 02412101", "D1C90002 02412101"}},
      {"v[2] = V_MOV_B16 0x12345:2", {"7E0402FF 00002345"}},
      {"S_CMP_I32 s[2], s[3] {condition=6}", {"BF050302"}},
      {"S_CMP_U64 s[2]:8, s[4]:8 {condition=2}", {"33", "BF130402"}},
      {"s[5] = S_BFE_U32 s[4], 0x100008", {"9385FF04 00100008", "9285FF04 00100008"}},
      {"s[6]:8 = S_AND_SAVEEXEC_B64 s[8]:8", {"BE862408", "BE862008"}},
      {"vcc = S_NOT_B64 exec", {"BEEA1E7E", "BEEA1B7E"}},
      {"s[6]:8 = S_LSHL_B64 s[8]:8, s[3]", {"89060308", "88060308"}},
      {"s[4]:8 = S_GETPC_B64", {"BE841F00", "BE841C00"}},
      {"s[5] = S_BITSET1_B32 3", {"BE850E83", "BE850B83"}},
      {"S_SETPRIO 2", {"BF8D0002"}},
      {"s[4]:8 = KILL_NZ s[6]:8, s[4]:8\nS_ENDPGM",
       {"83040604 BF840000 847E047E BF810000", "82040604 BF840000 837E047E BF810000"}},
      {"S_TRAP 5", {"BF930005"}},
      {"S_SENDMSG m0 {mode=2 stream=1}", {"BF900122"}},
      {"s[4], s[5], s[6], s[7] = DIV_STEP s[4], s[5], s[8]",
       {"92060805 88050605 88078180 80840704", "91060805 87050605 87078180 80840704"}},
      {"S_BUFFER_STORE_DWORD s[8]:16, 4, 0, s[4]:8", {"33", "C0660104 00000004"}},
      {"s[4] = S_LOAD_DWORD s[2]:8, -4", {"failed", "", "C0020101 001FFFFC"}},
      {"s[4] = S_LOAD_DWORD s[2]:8, 8, s[9]", {"failed", "", "C0024101 12000008"}},
      {"v[2] = V_LSHLREV_B32 3, v[1]", {"34040283", "24040283"}},
      {"v[2] = V_SUBREV_F32 s[4], v[1]", {"56040204", "58040204"}},
      {"v[2] = V_SUB_CO_U32 v[0], v[3]", {"5A040700", "5E040700"}},
      {"v[2], s[6]:8 = V_SUBB_CO_U32 v[0], v[3], s[8]:8", {"D2580602 00220700", "D12E0602 00220700"}},
      {"v[2], vcc = V_DIV_SCALE_F32 v[0], v[1], v[0]", {"D2A86A02 04020300", "D1E06A02 04020300"}},
      {"v[2] = V_BFE_U32 v[1], 5, 7", {"D2920002 021D0B01", "D1C90002 021D0B01"}},
      {"v[2] = V_ALIGNBIT_B32 v[0], v[1], 8", {"D28A0002 02220300", "D1C50002 02220300"}},
      {"v[2] = V_PERM_B32 v[0], v[1], s[3]", {"33", "D1ED0002 000E0300"}},
      {"v[2]:8 = V_LDEXP_F64 v[0]:8, 3", {"D2B00002 00010700", "D1D80002 00010700"}},
      {"v[2]:8 = V_LSHRREV_B64 4, v[0]:8", {"33", "D28E0002 00020084"}},
      {"v[2] = V_CVT_PKRTZ_F16_F32 v[0], v[1]", {"14040300", "D2850002 00020300"}},
      {"v[2] = V_SCMP_MAD_U32 s[4], s[5], v[0], v[1] {condition=3}",
       {"BF080504 D2BE0002 0405FB00", "BF080504 D1DF0002 0405FB00"}},
      {"v[2], v[3] = V_SWAP_B32 v[3], v[2]", {"33", "", "7E04B503"}},
      {"vcc = V_CMP_CLASS_F32 v[0], v[1]", {"7D100300", "7C200300"}},
      {"vcc = V_CMP_F64 v[0]:8, v[2]:8 {condition=8}", {"7C560500", "7CD60500"}},
      {"vcc = V_CMP_I16 v[0][0:2], v[1][0:2] {condition=3}", {"33", "7D480300"}},
      {"s[6]:8 = V_CMP_U32 s[4], v[1] {condition=5}", {"D1820006 00020204", "D0C90006 00020204", "7D9202F9 06868604"}},
      {"v[2] = V_ADD_F16 v[0][0:2], v[1][0:2], v[2] {write=2/2}", {"33", "040402F9 04041500"}},
      {"v[2] = V_MAX_I32 sext(v[0][1:1]), sext(v[1][2:2])", {"failed", "2C0402F9 0D090600"}},
      {"v[2] = V_DPP_OP2_F32 v[0], 15, 10, 177, v[2], v[1] {aluOpcode=829}", {"33", "420402FA AF08B100"}},
      {"v[2] = V_PK_FMA_F16 v[0][0:2], v[0][2:2], v[1][2:2], v[1][0:2], v[3][0:2], -v[3][2:2]",
       {"33", "", "D3885402 0C0E0300"}},
      {"v[2] = V_MAD_MIX_F32 v[0][2:2], v[1], -v[3]", {"33", "", "D3820802 8C0E0300"}},
      {"v[2] = V_INTERP_P2_F32 %41.5, v[1], m0, v[2]", {"C80A0501", "D40A0501"}},
      {"v[2] = V_INTERP_MOV_F32 %41.6, 2", {"C8080602", "D4080602"}},
      {"v[2] = V_INTERP_P1_F32 %41.5, v[1] {clamp=1}", {"failed", "D2718002 00020241"}},
      {"v[2]:8 = DS_READ_B64 v[0] {offset0=8}", {"D9D80008 02000000", "D8EC0008 02000000"}},
      {"DS_CMPSWAP_B32 v[0], v[1], v[2]", {"D8400000 00020100", "D8200000 00020100"}},
      {"v[2]:8 = DS_ATOMIC_I64 v[0], v[4]:8 {atomicKind=1}", {"D9980000 02000400", "D8CC0000 02000400"}},
      {"v[2] = DS_SWIZZLE_B32 v[1] {offset0=0x80B1}", {"D8FC80B1 02000001", "D87E80B1 02000001"}},
      {"BUFFER_STORE_BYTE v[0], s[3], v[2], s[4]:16 {immOffset=1 slc=1}", {"E0641001 03410200", "E06A1001 03010200"}},
      {"v[2] = BUFFER_LOAD_DWORD v[0]:8, 0, s[4]:16 {offen=0 addr64=1}", {"E0308000 80010200", "failed"}},
      {"v[2] = TBUFFER_LOAD_FORMAT_X v[0], 0, s[4]:16 {dataFormat=10 numFormat=2 offen=0 idxen=1}",
       {"E8D02000 80010200"}},
      {"FLAT_STORE_DWORDX4 v[0]:8, _, v[4]:16 {glc=1}", {"33", "DC7D0000 00000400"}},
      {"GLOBAL_STORE_SHORT s[4]:8, v[1], v[2] {immOffset=-4096}", {"33", "", "DC6C9000 00040201"}},
      {"v[4]:8 = GLOBAL_ATOMIC_U64 v[0]:8, _, v[4]:8 {atomicKind=5}", {"33", "", "DDAD8000 047F0400"}},
      {"SCRATCH_STORE_DWORD _, v[1], v[2] {immOffset=4}", {"33", "", "DC704004 007F0201"}},
      {"v[4]:16 = IMAGE_GATHER4 v[0]:8, _, s[8]:32, s[16]:16 {channels=0/1/0/0 highBank=1}",
       {"33", "", "F1000201 00820400"}},
      {"v[4] = IMAGE_ATOMIC_I32 v[0]:8, _, v[4], s[8]:32 {channels=1/0/0/0 atomicKind=1 dimension=2}",
       {"F0583100 00020400"}},
      {"v[4]:8 = IMAGE_GET_RESINFO v[0], _, s[8]:32 {channels=1/1/0/0}", {"F0100300 00020400"}},
  };
  for (const auto& c : cases) {
    const char* expected = nullptr;
    for (uint32_t i = 0; i < 3; ++i) {
      if (c.words[i] && *c.words[i]) expected = c.words[i];
      Assembly a = Assemble(i * 3 + 1, c.text);
      EXPECT_EQ(expected, a.fatal ? std::to_string(a.fatal) : a.failed ? "failed" : Hex(a.words)) << c.text << " " << i;
    }
  }
}

// What no field can hold.
TEST(Assembler, Failures) {
  const char* const cases[] = {
      "s[4] = S_LOAD_DWORD s[3]:8, 0",
      "s[4] = S_LOAD_DWORD s[2]:8, -4",
      "s[104] = S_MOV_B32 0",
      "s[4] = S_ADD_U32 0x12345, 0x54321",
      "s[4] = S_ADD_U32 s[5][2:2], 1",
      "DS_WRITE_B32 v[0], v[1] {offset0=65536}",
      "v[2] = BUFFER_LOAD_DWORD v[0], 0, s[6]:16",
      "v[2] = BUFFER_LOAD_DWORD v[0], 1000, s[4]:16",
      "v[2] = BUFFER_LOAD_DWORD v[0], 0, s[4]:16 {immOffset=4096}",
      "v[3] = BUFFER_ATOMIC_U32 v[0], 0, v[2], s[4]:16 {atomicKind=3}",
      "v[4]:16 = IMAGE_GATHER4 v[0]:8, _, s[8]:32, s[16]:16 {channels=1/1/0/0}",
      "v[2]:8 = V_ADD_F64 v[0]:8, 0x3FF8000000000000:8",
      "v[2] = V_ADD_F32 v[0], v[1], v[3] {write=2/2}",
      "v[2] = V_DPP_OP1_B32 v[0], 15, 15, 1, v[2] {aluOpcode=821 clamp=1}",
  };
  for (const char* text : cases) EXPECT_TRUE(Assemble(4, text).failed) << text;
  EXPECT_TRUE(Assemble(7, "v[2] = V_PK_ADD_F16 v[0][0:2], v[1][2:2], v[1][0:2], v[1][2:2]").failed);
}

// Where waits are put, and what each leaves: vector memory, scalar memory and LDS, exports; -: any number.
std::string WaitsIn(const std::string& graph) {
  std::string waits;
  for (size_t at = 0; (at = graph.find("S_WAITCNT ", at)) != std::string::npos;) {
    at += 10;
    size_t end = graph.find('\n', at), next = graph.find('\n', end + 1);
    std::string counts = graph.substr(at, end - at), behind = graph.substr(end + 3, next - end - 3);
    for (size_t any; (any = counts.find("0xffffffff")) != std::string::npos;) counts.replace(any, 10, "-");
    if (size_t equals = behind.find(" = "); equals != std::string::npos) behind = behind.substr(equals + 3);
    waits += (waits.empty() ? "" : "; ") + counts + " " + behind.substr(0, behind.find(' '));
  }
  return waits;
}

const char kLoad1[] = "v[1] = BUFFER_LOAD_DWORD v[0], 0, s[8]:16\n";
const char kLoad2[] = "v[2] = BUFFER_LOAD_DWORD v[0], 0, s[8]:16\n";
const char kUse1[] = "v[3] = V_ADD_F32 v[1], v[0]\n";
const char kUse2[] = "v[4] = V_MUL_F32 v[2], v[0]\n";

TEST(Assembler, Waits) {
  std::string sixteen;
  for (uint32_t i = 1; i <= 16; ++i) sixteen += "v[" + std::to_string(i) + "] = BUFFER_LOAD_DWORD v[0], 0, s[8]:16\n";
  sixteen += "v[20] = V_ADD_F32 v[1], v[0]\n";
  auto loop = [](std::string before, std::string header, std::string latch) {
    return "func main b0 b3\nloop r1 b1 b3 latch b2 in main\n\nb0 in main:\n" + before +
           "-> b1\nb1 in r1 from b0, b2:\n" + header + "S_CBRANCH_SCC1 b3\n-> b3, b2\nb2 in r1 from b1:\n" + latch +
           "S_BRANCH b1\n-> b1\nb3 in main from b1:\nS_ENDPGM\n";
  };
  const std::string load1 = kLoad1, load2 = kLoad2, use1 = kUse1, use2 = kUse2;
  const struct {
    uint32_t family;
    std::string text;
    const char* waits;
  } cases[] = {
      {4, load1 + use1, "0, -, - V_ADD_F32"},
      {4, load1 + load2 + use1 + use2, "1, -, - V_ADD_F32; 0, -, - V_MUL_F32"},
      {4, load1 + load2 + use2 + use1, "0, -, - V_MUL_F32"},
      {6, sixteen, ""},
      {7, sixteen, "15, -, - V_ADD_F32"},
      // A result that comes late must not fall on a newer one.
      {4, load1 + "v[1] = V_MOV_B32 0\n", "0, -, - V_MOV_B32"},
      {4, "v[1] = DS_READ_B32 v[0]\nv[2] = DS_READ_B32 v[0]\n" + use1, "-, 1, - V_ADD_F32"},
      // Scalar loads come back in any order.
      {4, "v[1] = DS_READ_B32 v[0]\ns[4] = S_LOAD_DWORD s[2]:8, 0\n" + use1, "-, 0, - V_ADD_F32"},
      {4, "s[4] = S_LOAD_DWORD s[2]:8, 0\ns[6] = S_LOAD_DWORD s[2]:8, 0\ns[5] = S_MOV_B32 s[4]", "-, 0, - S_MOV_B32"},
      {4, "vcc = S_LOAD_DWORD s[2]:8, 0\ns[4]:8 = S_MOV_B64 vcc", "-, 0, - S_MOV_B64"},
      // The oldest chips read what they store late.
      {1, "BUFFER_STORE_DWORD v[0], 0, v[1], s[8]:16\nv[1] = V_MOV_B32 0\n", "-, -, 0 V_MOV_B32"},
      {2, "BUFFER_STORE_DWORD v[0], 0, v[1], s[8]:16\nv[1] = V_MOV_B32 0\n", ""},
      {4, "S_WAITCNT 0, 0, 0\n" + use1, ""},
      {4, load1 + "S_WAITCNT 0, 0, 0\n" + use1, "0, -, - V_ADD_F32"},
      {4, load1 + "FENCE %22.0 {waits=1}\n", "0, -, - FENCE"},
      {7, load1 + "FENCE %22.0 {waits=1}\n" + use1, ""},
      {4, load1 + "S_SENDMSG m0 {mode=1}", "0, -, - S_SENDMSG"},
      {4, "S_SENDMSG m0 {mode=1}", ""},
      // Orders of memory
      {4, load2 + "v[1] = BUFFER_LOAD_DWORD v[0], 0, s[8]:16 {memoryOrder=2 memoryScope=3}\n" + use1,
       "0, -, - BUFFER_LOAD_DWORD; 0, -, - BUFFER_WRITEBACK_INVALIDATE"},
      {4, load2 + "BUFFER_STORE_DWORD v[0], 0, v[1], s[8]:16 {memoryOrder=3 memoryScope=4}\n", "0, -, - BUFFER_STORE_DWORD"},
      {4, load2 + "BUFFER_STORE_DWORD v[0], 0, v[1], s[8]:16 {memoryOrder=2 memoryScope=4}\n", ""},
      {7, load2 + "S_BUFFER_ATOMIC_U32 s[8]:16, 0, 0, s[4] {atomicKind=3 memoryOrder=3 memoryScope=3}\n", "0, -, - S_BUFFER_ATOMIC_U32"},
      {7, load2 + "S_BUFFER_ATOMIC_U32 s[8]:16, 0, 0, s[4] {atomicKind=3 memoryOrder=2 memoryScope=3}\n", ""},
      // Loops: what is under way at the latch is so at the header, too.
      {4, loop(load1, use1, use2), "0, -, - V_ADD_F32"},
      {4, loop("", use1, load1 + load2), "1, -, - V_ADD_F32; 1, -, - BUFFER_LOAD_DWORD"},
      {4, loop(load1 + load2, use1, load1 + "v[5] = DS_READ_B32 v[0]\n"), "0, -, - V_ADD_F32; -, 0, - DS_READ_B32"},
  };
  for (const auto& c : cases) {
    Assembly a = Assemble(c.family, c.text);
    EXPECT_FALSE(a.failed || a.fatal) << c.text;
    EXPECT_EQ(c.waits, WaitsIn(a.graph)) << c.family << "\n" << a.graph;
  }
}

// Instructions that come too soon behind a write. The words of interest: pauses, and what they stand before.
TEST(Assembler, Hazards) {
  const std::string write = "v[5] = V_ADD_F32 v[0], v[1]\n", other = "v[9] = V_ADD_F32 v[0], v[1]\n";
  const std::string lanes = "v[6] = V_DPP_OP1_B32 v[5], 15, 15, 1, v[6] {aluOpcode=821}\n";
  const std::string store = "BUFFER_STORE_DWORDX4 v[0], 0, v[4]:16, s[8]:16\n",
                    load = "v[1] = BUFFER_LOAD_DWORD v[0], s[3], s[8]:16\n";
  const struct {
    uint32_t family;
    std::string text;
    uint32_t pause;      // in instructions
  } cases[] = {
      {4, write + lanes, 2},
      {4, write + other + lanes, 1},
      {4, write + other + other + lanes, 0},
      {4, other + lanes, 0},
      {4, "v[5] = INDEXED_READ_UNIFORM s[3], v[8]\n" + lanes, 1},
      {4, "vcc, exec = V_CMPX_I32 v[0], v[1] {condition=1}\n" + lanes, 5},
      {4, "s[3] = V_READFIRSTLANE_B32 v[0]\n" + load, 5},
      {3, "s[3] = V_READFIRSTLANE_B32 v[0]\n" + load, 0},
      {7, "s[5] = V_READFIRSTLANE_B32 v[0]\nv[2] = GLOBAL_LOAD_DWORD s[4]:8, v[1]\n", 5},
      {4, "m0 = S_MOV_B32 s[1]\nS_SENDMSG m0 {mode=5}\n", 1},
      {3, "m0 = S_MOV_B32 s[1]\nS_SENDMSG m0 {mode=5}\n", 0},
      {4, store + "v[6] = V_MOV_B32 0\n", 1},
      {4, store + "v[8] = V_MOV_B32 0\n", 0},
      {4, "BUFFER_STORE_DWORDX2 v[0], 0, v[4]:8, s[8]:16\nv[5] = V_MOV_B32 0\n", 0},
  };
  for (const auto& c : cases) {
    uint32_t pause = 0;
    for (uint32_t word : Assemble(c.family, c.text).words)
      if (word >> 16 == 0xBF80) pause += (word & 15) + 1;
    EXPECT_EQ(c.pause, pause) << c.family << "\n" << c.text;
  }
  // The block behind knows what the one before has written.
  EXPECT_EQ(
      "060A0300 BF800001 7E0C02FA FF080105",
      Hex(Assemble(4, "func main b0 b1\n\nb0 in main:\n" + write + "-> b1\nb1 in main from b0:\n" + lanes).words));
}

// Some chips want an instruction between two barriers. Markers are none.
TEST(Assembler, BarriersInARow) {
  sctest::ComputeShader shader(1);
  shader.compiler.switches.SetSwitch(Switch::BarrierWorkaround);
  shader.Read("func main b0 b1\nb0 in main:\nS_BARRIER\nKEEP_ALIVE\nS_BARRIER\n-> b1\nb1 in main from b0:\nS_BARRIER\n"
              "S_SLEEP 1\nS_BARRIER\nS_ENDPGM\n");
  EXPECT_TRUE(shader.Assemble());
  EXPECT_EQ("BF8A0000 BF800000 BF8A0000 BF800000 BF8A0000 BF920001 BF8A0000 BF810000", Hex(shader.client.code));
}

// The instructions of a block that jumps over `words` words.
std::string Jump(uint32_t words, bool back) {
  std::string fill;
  for (uint32_t i = 0; i < words; ++i) fill += "S_SLEEP 1\n";
  std::string branch = "s[4]:8 = S_CBRANCH_SCC1 " + std::string(back ? "b0" : "b2") + "\n";
  return back ? "func main b0 b2\nloop r1 b0 b2 latch b1 in main\nb0 in r1 from b1:\n" + fill +
                    "-> b1\nb1 in r1 from b0:\n" + branch + "-> b0, b2\nb2 in main from b1:\nS_ENDPGM\n"
              : "func main b0 b2\nb0 in main:\n" + branch + "-> b2, b1\nb1 in main from b0:\n" + fill +
                    "-> b2\nb2 in main from b0, b1:\nS_ENDPGM\n";
}

TEST(Assembler, Branches) {
  EXPECT_EQ("BF850002 BF920001 BF920001 BF810000", Hex(Assemble(1, Jump(2, false)).words));
  EXPECT_EQ("BF920001 BF920001 BF85FFFD BF810000", Hex(Assemble(1, Jump(2, true)).words));
  const struct {
    uint32_t words;
    bool back;
    uint32_t size;
  } cases[] = {{32767, false, 1}, {32768, false, 7}, {32767, true, 1}, {32768, true, 7}};
  for (const auto& c : cases) {
    Words words = Assemble(4, Jump(c.words, c.back)).words;
    ASSERT_EQ(c.words + c.size + 1, words.size());
    if (c.size == 1) continue;
    Words jump(words.begin() + (c.back ? c.words : 0), words.begin() + (c.back ? c.words : 0) + 7);
    EXPECT_EQ(c.back ? "BF840006 BF800000 BE841C00 9104FF04 0002000C 90058005 BE801D04"
                     : "BF840006 BF800000 BE841C00 8084FF04 00020010 80058005 BE801D04", Hex(jump));
  }
}

TEST(Assembler, AlignsLoops) {
  auto loop = [](uint32_t before, uint32_t body) {
    std::string text = "func main b0 b2\nloop r1 b1 b2 latch b1 in main\nb0 in main:\n";
    for (uint32_t i = 0; i < before; ++i) text += "S_SLEEP 1\n";
    text += "-> b1\nb1 in r1 from b0, b1:\n";
    for (uint32_t i = 0; i < body; ++i) text += "S_SLEEP 2\n";
    text += "S_CBRANCH_SCC1 b1\n-> b1, b2\nb2 in main from b1:\nS_ENDPGM\n";
    Words words = Assemble(4, text).words;
    return std::find(words.begin(), words.end(), 0xBF920002) - words.begin();
  };
  EXPECT_EQ(8, loop(1, 5));
  EXPECT_EQ(8, loop(8, 5));
  EXPECT_EQ(1, loop(1, 40));
  EXPECT_EQ(8, loop(5, 40));
}

TEST(Assembler, ChecksRanges) {
  sctest::ComputeShader shader(4);
  shader.compiler.switches.SetSwitch(Switch::RangeCheckVectorMemory);
  SCCFG* cfg = shader.Read(R"(
  v[1] = BUFFER_LOAD_DWORD v[0], s[3], s[8]:16 {rangeCheck=1}
  v[2]:8 = BUFFER_LOAD_DWORDX2 v[0], s[3], s[8]:16
  BUFFER_STORE_DWORD v[0], s[3], v[1], s[8]:16 {rangeCheck=1}
  S_ENDPGM)");
  EXPECT_TRUE(shader.Assemble());
  std::string order;
  for (const SCInst* inst : cfg->blocks.First()->insts) order += inst->row().name + std::string(" ");
  EXPECT_EQ(
      "S_CMP_U32 S_SETVSKIP BUFFER_LOAD_DWORD BUFFER_LOAD_DWORDX2 S_CMP_U32 S_SETVSKIP V_MOV_B32 V_MOV_B32 V_MOV_B32 "
      "S_SETVSKIP S_WAITCNT S_CMP_U32 S_SETVSKIP BUFFER_STORE_DWORD S_SETVSKIP S_ENDPGM ",
      order);
  EXPECT_EQ(0xBF090A03u, shader.client.code[0]);
}

TEST(Assembler, LaneLoop) {
  const char* text = "v[2]:16, s[20], s[22]:8, s[24]:8, s[26]:8 = INDEXED_READ_DIVERGENT v[0], v[8]:16";
  EXPECT_EQ(
      "BF89000F BE9A017E 7E285900 BE96017E D0D20018 00020014 82161816 BF110114 7E040308 7E060309 7E08030A 7E0A030B "
      "BF8F0000 BEFE0116 BF88FFF3 BEFE011A",
      Hex(Assemble(4, text).words));
  EXPECT_EQ(15u, Assemble(1, text).words.size());
}

TEST(Assembler, CountsPaths) {
  auto paths = [](const std::string& text, uint32_t flags = 0) {
    sctest::ComputeShader shader(4);
    shader.compiler.switches.SetSwitch(Switch::CountPaths);
    shader.Read(text)->pipelineFlags |= flags;
    EXPECT_TRUE(shader.Assemble());
    const ShaderStats& n = shader.output.stats;
    return Words{n.longestPath[0],  n.longestPath[1],  n.longestPath[2],
                 n.shortestPath[0], n.shortestPath[1], n.shortestPath[2]};
  };
  const std::string fork =
      "func main b0 b2\nif r1 b0 b2 in main\nb0 in r1:\ns[1] = S_ADD_U32 s[1], 1\nS_CBRANCH_SCC1 b2\n-> b2, b1\n"
      "b1 in r1 from b0:\nv[1] = V_ADD_F32 v[1], v[1]\nv[1] = BUFFER_LOAD_DWORD v[0], 0, s[8]:16\n-> b2\n"
      "b2 in main from b0, b1:\nS_ENDPGM\n";
  EXPECT_EQ((Words{3, 2, 1, 1, 1, 0}), paths(fork));
  constexpr uint32_t kEndless = 0x3FFFFFFF;
  EXPECT_EQ((Words{kEndless, kEndless, kEndless, 0, 0, 0}), paths(fork, SCCFG::HasCalls));
  EXPECT_EQ(2 * kEndless, paths(Jump(1, true))[3]);                     // a loop
}

TEST(Assembler, WhatTheDriverLearns) {
  Assembly a = Assemble(4, R"(
  s[2]:8 = INPUT_VALUE {markerKind=12 markerValue=3}
  s[4] = INPUT_VALUE {markerKind=6 markerValue=16}
  v[0] = INPUT_VALUE
  S_ENDPGM)");
  EXPECT_FALSE(a.failed);
  ASSERT_EQ(2u, a.userData.size());
  EXPECT_EQ(17u, a.userData[0].dataClass);
  EXPECT_EQ(2u, a.userData[0].start);
  EXPECT_EQ(2u, a.userData[0].countAndTable);
  EXPECT_EQ(64u, a.userData[1].id);
  EXPECT_TRUE(Assemble(4, "s[15]:8 = INPUT_VALUE {markerKind=1}\nS_ENDPGM").failed);
  EXPECT_EQ(1u, a.stats.uNumCFlowInst);
  // An opcode that the family lacks ends the compile, by the opcode's row or when it is to be encoded.
  EXPECT_EQ(SCFatalUnsupportedInst, Assemble(1, "v[0] = V_XAD_U32 v[0], v[1], v[2]").fatal);
  EXPECT_EQ(SCFatalUnsupportedInst, Assemble(1, "v[0] = V_ADD_U32 v[0], v[1]").fatal);
}

template <class Info, class Output, uint32_t stage>
struct StageShader : sctest::ComputeShader {
  Output stageOutput = {};
  explicit StageShader(uint32_t family) : ComputeShader(family) {
    compiler.switches.currentStage = stage;
    compiler.stageInputs[stage] = &input;
    for (SCShaderOutput*& record : compiler.stageOutputs) record = &stageOutput;
    compiler.shaderInfo = SCShaderInfo::Create(&compiler);
  }
  Info* info() { return static_cast<Info*>(compiler.shaderInfo); }
};
using PixelShader = StageShader<SCShaderInfoPS, SCShaderOutputPS, SCStagePS>;
using VertexShader = StageShader<SCShaderInfoVS, SCShaderOutputVS, SCStageVS>;
using GeometryShader = StageShader<SCShaderInfoGS, SCShaderOutputGS, SCStageGS>;

// The counters that aren't zero, with their names shortened.
std::string Counters(const ShaderStats& stats) {
  const struct {
    const char* name;
    uint32_t value;
  } counters[] = {
      {"Inst", stats.NumInst}, {"VALU", stats.uNumVALUInst}, {"VMem", stats.uNumVMemInst}, {"DS", stats.uNumDSInst},
      {"Export", stats.uNumExportInst}, {"CFlow", stats.uNumCFlowInst}, {"Branch", stats.uNumBranchInst},
      {"SALU", stats.uNumSALUInst}, {"SMem", stats.uNumSMemInst}, {"Atomic", stats.uNumAtomicOper},
      {"LocalAtomic", stats.uNumLocalAtomicOper}, {"GlobalAtomic", stats.uNumGlobalAtomicOper},
      {"LocalLoads", stats.uNumLocalLoads}, {"GlobalLoads", stats.uNumGlobalLoads},
      {"LocalStores", stats.uNumLocalStores}, {"GlobalStores", stats.uNumGlobalStores}, {"Wait", stats.uNumWait},
      {"TexReads", stats.uNumTexReads}, {"TexWrites", stats.uNumTexWrites}, {"F16", stats.uNumF16Inst},
      {"F32", stats.uNumF32Inst}, {"Int16", stats.uNumInt16Inst}, {"Int32", stats.uNumInt32Inst}, {"Int", stats.uNumIntInst},
      {"Fp", stats.uNumFpInst}, {"SMov", stats.uNumSMovInst}, {"VMov", stats.uNumVMovInst}, {"Mov", stats.uNumMovInst}};
  std::string text;
  for (const auto& c : counters)
    if (c.value)
      text += (text.empty() ? "" : " ") + std::string(c.name) + (c.value == 1 ? "" : "=" + std::to_string(c.value));
  return text;
}

// On families 1, 4 and 7; empty: as on the one before.
TEST(Assembler, Counters) {
  const struct {
    const char* text;
    const char* counters[3];
  } cases[] = {
      {"s[5] = S_MOV_B32 s[1]", {"Inst SALU SMov Mov"}},
      {"s[5] = S_MOV_B32 7", {"Inst SALU", "Inst SALU SMov Mov", "Inst SALU"}},
      {"s[1] = S_CMPSEL_I32_B32 s[2], s[3], -5, s[1] {condition=3}", {"Inst=2 SALU=2", "Inst=2 SALU=2 SMov Mov", "Inst=2 SALU=2"}},
      {"s[5] = S_ADD_I32 s[4], 7", {"Inst SALU Int32 Int"}},
      {"s[5] = S_ADD_U32 s[4], 7", {"Inst SALU"}},
      {"s[4]:8 = S_GETPC_B64", {"Inst CFlow Branch"}},
      {"S_NOP 3", {"Inst CFlow"}},
      {"v[2] = V_ADD_F32 v[0], v[1]", {"Inst VALU F32 Fp"}},
      {"v[2]:8 = V_FMA_F64 v[0]:8, v[4]:8, v[6]:8", {"Inst VALU F32 Fp"}},
      {"v[2] = V_CVT_F32_F16 v[1]", {"Inst VALU F16 Fp"}},
      {"v[2] = V_ADD_CO_U32 v[0], v[1]", {"Inst VALU Int32 Int"}},
      {"v[2] = V_CVT_PKRTZ_F16_F32 v[0], v[1]", {"Inst VALU", "Inst VALU F32 Fp"}},
      {"v[2], vcc = V_DIV_SCALE_F32 v[0], v[1], v[0]", {"Inst VALU"}},
      {"vcc = V_CMP_U32 v[0], v[1] {condition=5}", {"Inst VALU"}},
      {"v[2]:8 = V_MOV_B64 0x123456789:8", {"Inst=2 VALU=2 VMov=2 Mov=2"}},
      {"v[2] = V_INTERP_MOV_F32 %41.6, 2", {"Inst VALU VMov Mov"}},
      {"v[2] = V_INTERP_P1_F32 %41.5, v[1]", {"Inst VALU"}},
      {"v[3] = V_MADAK_F32 v[1], v[2], 0x40490FDB", {"Inst VALU"}},
      {"s[3] = V_READLANE_B32 v[1], s[2]", {"Inst VALU"}},
      {"v[1] = BUFFER_LOAD_DWORD v[0], 0, s[8]:16\nBUFFER_STORE_DWORD v[0], 0, v[1], s[8]:16",
       {"Inst=3 VMem=2 CFlow GlobalLoads GlobalStores Wait"}},
      {"BUFFER_ATOMIC_U32 v[0], 0, v[2], s[4]:16 {atomicKind=3}", {"Inst VMem Atomic GlobalAtomic"}},
      {"v[2] = DS_READ_B32 v[0]", {"Inst DS LocalLoads"}},
      {"v[2] = DS_READ_B32 v[0] {gds=1}", {"Inst DS GlobalLoads"}},
      {"DS_ATOMIC_U32 v[0], v[1] {atomicKind=3}", {"Inst DS"}},
      {"DS_CMPSWAP_B32 v[0], v[1], v[2]", {"Inst DS Atomic LocalAtomic"}},
      {"v[2]:8 = IMAGE_LOAD v[0]:8, _, s[8]:32 {channels=1/0/1/0 dimension=2}", {"Inst VMem TexReads"}},
      {"v[4]:16 = IMAGE_SAMPLE v[0]:8, _, s[8]:32, s[16]:16 {channels=1/1/1/1}", {"Inst VMem"}},
      {"s[4] = S_LOAD_DWORD s[2]:8, 0", {"Inst SMem GlobalLoads"}},
      {"s[4]:8 = S_MEMTIME", {"Inst SMem"}},
  };
  for (const auto& c : cases) {
    const char* expected = nullptr;
    for (uint32_t i = 0; i < 3; ++i) {
      if (c.counters[i]) expected = c.counters[i];
      EXPECT_EQ(expected, Counters(Assemble(i * 3 + 1, c.text).stats)) << c.text << " " << i;
    }
  }
  // A branch that doesn't reach its target is counted as what takes its place.
  EXPECT_EQ("Inst=32775 CFlow=32773 Branch=3 SALU=2", Counters(Assemble(4, Jump(32768, false)).stats));

  // Neither the pauses in an export's block are counted nor its variants for other formats.
  PixelShader shader(4);
  shader.Read("%16.0 = EXPORT v[7], v[1], v[2], v[3] {channels=1/0/0/0}\n"
              "%17.2, v[8], v[9], v[10] = EXPORT v[0], v[1], v[2], v[3] {channels=1/1/1/1}\nS_ENDPGM");
  EXPECT_TRUE(shader.Assemble());
  EXPECT_EQ("Inst=5 VALU=2 Export=2 CFlow", Counters(shader.stageOutput.stats));
}

TEST(Assembler, Exports) {
  const struct {
    uint32_t family;
    const char* text;
    const char* words;
  } cases[] = {
      // Position 5 is the second of four; the last one is marked.
      {4, "%15.5 = EXPORT v[0], v[1], v[2], v[3] {channels=1/1/1/1}\nS_ENDPGM", "C40018DF 03020100 BF810000"},
      {1, "%18.40 = EXPORT v[0], v[1], v[2], v[3] {channels=1/0/0/0}\nS_NOP 0\nS_ENDPGM", "F8000281 00000000 BF800000 BF810000"},
      // Format 3 takes x and w.
      {4, "%17.0 = EXPORT v[0], v[1], v[2], v[3] {channels=1/0/0/1 format=3}\nS_ENDPGM", "C4001803 00000300 BF810000"},
      {4, "%17.1 = EXPORT v[0], v[1], v[2], v[3] {channels=1/1/1/1 format=5}\nS_ENDPGM", "C4001C1F 00000200 BF810000"},
      // Depth: a block of six words.
      {4, "%16.0 = EXPORT v[7], v[1], v[2], v[3] {channels=1/0/0/0}\nS_ENDPGM",
       "BF800000 BF800000 BF800000 BF800000 C4001881 00000007 BF810000"},
  };
  for (const auto& c : cases) {
    PixelShader shader(c.family);
    shader.Read(c.text);
    EXPECT_TRUE(shader.Assemble()) << c.text;
    EXPECT_EQ(c.words, Hex(shader.client.code)) << c.text;
  }

  // The format comes later: a block in the code, and ten for the client.
  PixelShader shader(4);
  shader.Read(
      "s[0] = S_MOV_B32 0\n%17.2, v[8], v[9], v[10] = EXPORT v[0], v[1], v[2], v[3] {channels=1/1/1/1}\nS_ENDPGM");
  EXPECT_TRUE(shader.Assemble());
  const SCExportPatch& patch = shader.info()->exportPatch[0][2];
  EXPECT_EQ("B0000000 D2850008 00020300 D2850009 00020702 C400142F 00000908 BF810000", Hex(shader.client.code));
  EXPECT_EQ("D2850008 00020300 D2850009 00020702 C4001C2F 00000908", Hex({patch.words[4], patch.words[4] + 6}));
  EXPECT_EQ("BF800000 BF800000 BF800000 BF800000 C400182F 03020100", Hex({patch.words[9], patch.words[9] + 6}));
  EXPECT_EQ(1u, patch.position);
  EXPECT_EQ(0xFFFFFFFF, shader.info()->exportPatch[0][0].position);
  EXPECT_EQ(6u, shader.info()->exportPatchCount[0]);

  // Halves that the hardware can't pack are widened first, each register once, and not where others may still read them.
  PixelShader halves(4);
  halves.Read("%17.2, v[8], v[9], v[10] = EXPORT v[0], v[0], v[1], v[0] {channels=1/1/1/1 src16=1}\nS_ENDPGM");
  EXPECT_TRUE(halves.Assemble());
  const auto& words = halves.info()->exportPatch[0][2].words[5];
  EXPECT_EQ("7E100D00 7E120D01 D284000A 00021108 D2840008 00021109 C400142F 0000080A", Hex({words, words + 8}));

  // Two in a row: first the conversions of both, then the exports.
  PixelShader two(4);
  two.compiler.switches.SetSwitch(Switch::ScheduleExports);
  two.Read("%17.0, v[8], v[9], v[10] = EXPORT v[0], v[1], v[2], v[3] {channels=1/1/1/1}\n"
           "%17.1, v[11], v[12], v[13] = EXPORT v[0], v[1], v[2], v[3] {channels=1/1/1/1}\nS_ENDPGM");
  EXPECT_TRUE(two.Assemble());
  EXPECT_EQ("D2850008 00020300 D2850009 00020702 D285000B 00020300 D285000C 00020702 "
            "C400140F 00000908 C4001C1F 00000C0B BF810000", Hex(two.client.code));
  EXPECT_EQ(4u, two.info()->exportPatch[0][1].position);
  EXPECT_EQ(10u, two.info()->exportPatch[1][1].position);
}

// Behind a kill, lanes go on that only help their neighbours; but not where a branch has switched lanes off.
TEST(Assembler, WholeQuadsAfterKill) {
  auto code = [](bool needsThem, const std::string& join) {
    PixelShader shader(4);
    shader.info()->needsWholeQuads = needsThem;
    shader.Read("func main b0 b2\nif r1 b0 b2 in main\nb0 in r1:\nS_CBRANCH_SCC1 b2\n-> b2, b1\nb1 in r1 from b0:\n"
                "s[4]:8 = KILL_NZ s[6]:8, s[4]:8\nS_NOP 1\n-> b2\nb2 in main from b0, b1:\n" + join + "S_ENDPGM\n");
    EXPECT_TRUE(shader.Assemble());
    return Hex(shader.client.code);
  };
  EXPECT_EQ("BF850004 82040604 BF840002 837E047E BF800001 BF810000", code(false, ""));
  EXPECT_EQ("BF850005 82040604 BF840003 837E047E BEFE287E BF800001 BF810000", code(true, ""));
  EXPECT_EQ("BF850004 82040604 BF840002 837E047E BF800001 BEFE0108 BF810000", code(true, "exec = S_MOV_B64 s[8]:8\n"));
}

TEST(Assembler, WhatStagesBeginWith) {
  // The client's code that fetches vertices is called first.
  const char* text = "v[2] = INPUT_VALUE\nv[7] = INPUT_VALUE\nS_NOP 1\ns[4]:8 = INPUT_VALUE {markerKind=16}\n"
                     "s[2]:8 = INPUT_VALUE {markerKind=11}\nS_ENDPGM";
  for (bool fetches : {false, true}) {
    VertexShader shader(4);
    shader.info()->usesFetchShader = fetches;
    shader.info()->inputCount = fetches;
    shader.Read(text);
    EXPECT_TRUE(shader.Assemble());
    EXPECT_EQ(fetches ? "BE821E02 BF800001 BF810000" : "BF800001 BF810000", Hex(shader.client.code));
    EXPECT_EQ(2u, shader.info()->vgprCompCnt);           // the hardware fills four at most
  }
  const struct {
    uint32_t instances;
    bool triangles, adjacency;
    uint32_t registers;
  } cases[] = {{0, false, false, 0}, {0, false, true, 0}, {0, true, false, 5}, {0, true, true, 7}, {2, true, false, 8}};
  for (const auto& c : cases) {
    GeometryShader shader(4);
    shader.info()->instanceCount = c.instances;
    shader.info()->takesTriangles = c.triangles;
    shader.info()->takesAdjacency = c.adjacency;
    shader.Read(text);
    EXPECT_TRUE(shader.Assemble());
    EXPECT_EQ(7u, shader.info()->gsVgprCompCnt);
    EXPECT_EQ(c.registers, shader.info()->numVgprs);
  }
}

// Random instructions that no test can run: images, exports, interpolation, messages and waits for other waves. The
// words must list well, and decode to the registers and settings that went in.
class RandomOthers {
 public:
  RandomOthers(uint32_t family, uint32_t seed) : family_(family), random_(seed) {}

  void Test(uint32_t opcode) {
    fields_.clear();
    const std::string text = Make(opcode);
    PixelShader shader(family_);
    shader.Read(text + "\nS_ENDPGM");
    ASSERT_TRUE(shader.Assemble()) << family_ << " " << text << " " << shader.compiler.errorCode;
    const Words& code = shader.client.code;
    const std::string listing = tk4_disasm(tk4_context(family_), {code.data(), uint32_t(code.size())}, "", tk4_no_type,
                                           nullptr, tk4_linear_sweep);
    EXPECT_EQ(std::string::npos, listing.find("invalid")) << text << "\n" << listing;
    EXPECT_EQ("", sctest::ThereAndBack(family_, code)) << family_ << " " << text;

    bool found = false;
    uint32_t at = 0;
    for (HwDecoded inst; at < code.size(); at += inst.words) {
      inst = DecodeHwInst(family_, code[at]);
      if (inst.inst == hw::none || kHwInsts[inst.inst].opcode != opcode) continue;
      found = true;
      const uint64_t words = code[at] | uint64_t(code[at + 1]) << 32;
      for (const auto& [field, value] : fields_)
        EXPECT_EQ(value, HwGet(family_, field, words)) << family_ << " " << text << " field " << field << "\n"
                                                       << listing;
    }
    EXPECT_TRUE(found && at == code.size()) << family_ << " " << text << "\n" << listing;
  }

 private:
  uint32_t Any(uint32_t n) { return random_() % n; }
  void Expect(fld::Field field, uint32_t value) { fields_.push_back({field, value}); }
  // A register, whose number the field then has.
  std::string Vector(fld::Field field, uint32_t dwords = 1) {
    const uint32_t reg = Any(200);
    Expect(field, reg);
    return Named("v", reg, dwords);
  }
  std::string Quad(fld::Field field, uint32_t dwords) {
    const uint32_t quad = Any(20);
    Expect(field, quad);
    return Named("s", 4 * quad, dwords);
  }
  static std::string Named(const char* file, uint32_t reg, uint32_t dwords) {
    return file + ("[" + std::to_string(reg) + "]") + (dwords > 1 ? ":" + std::to_string(4 * dwords) : "");
  }
  std::string Setting(const char* name, uint32_t value) {
    return " " + std::string(name) + "=" + std::to_string(value);
  }
  std::string Channels(uint32_t mask) {
    std::string text = " channels=";
    for (uint32_t i = 0; i < 4; ++i) text += (i ? "/" : "") + std::to_string(mask >> i & 1);
    return text;
  }

  std::string Make(uint32_t opcode) {
    const std::string name = SCOpcodeTable::Get(opcode).name;
    switch (SCOpcodeTable::Get(opcode).kind) {
      case SCInstKind::Export: return Export(name);
      case SCInstKind::VectorInterp: return Interpolation(opcode, name);
      case SCInstKind::DataShareGlobalWaveSync: {
        const uint32_t resource = Any(256);
        Expect(fld::DS_gds, 1), Expect(fld::DS_offset0, resource);
        return "s[20] = " + name + " " + (SCOpcodeTable::Get(opcode).srcSize[0] ? Vector(fld::DS_data0) : "") +
               " {gds=1" + Setting("resourceOffset", resource) + "}";
      }
      case SCInstKind::ScalarOppMisc: {
        constexpr uint32_t kMessages[9] = {0, 3, 2, 2, 2, 1, 7, 8, 9};
        const uint32_t mode = 1 + Any(SCTargetConstants(family_).HasGroupMessages() ? 8 : 5);
        Expect(fld::MESSAGE_id, kMessages[mode]);
        return name + " m0 {" + Setting("mode", mode) + Setting("stream", Any(4)) + "}";
      }
      default: return Image(opcode, name);
    }
  }

  std::string Image(uint32_t opcode, const std::string& name) {
    const SCInstKind kind = SCOpcodeTable::Get(opcode).kind;
    const bool gathers = kind == SCInstKind::ImageGather4 || kind == SCInstKind::ImageGather8;
    const bool samples = gathers || kind == SCInstKind::ImageSample, stores = kind == SCInstKind::ImageStore;
    const bool atomic = kind == SCInstKind::ImageAtomic, variants = samples && kind != SCInstKind::ImageGather8 &&
        opcode != op::IMAGE_GET_LOD && opcode != op::IMAGE_GATHER4H && opcode != op::IMAGE_GATHER4H_PCK;
    const uint32_t channels = gathers ? 1 << Any(4) : atomic ? 3 : 1 + Any(15), dimension = Any(2) ? 2 : 9;
    const std::string data = Vector(fld::MIMG_vdata, atomic ? 2 : 4), address = Vector(fld::MIMG_vaddr, 4);
    std::string text =
        (stores ? "" : data + " = ") + name + " " + address + ", _, " + (stores || atomic ? data + ", " : "");
    text += Quad(fld::MIMG_srsrc, 8) + (samples ? ", " + Quad(fld::MIMG_ssamp, 4) : "") + " {" + Channels(channels);
    text += Setting("dimension", dimension);
    Expect(fld::MIMG_dmask, channels), Expect(fld::MIMG_da, dimension == 9);
    if (variants) {
      // Gathers have fewer variants.
      const bool level = name.find("_L") != std::string::npos;
      const bool slopes = opcode == op::IMAGE_SAMPLE_D || opcode == op::IMAGE_SAMPLE_CD;
      const uint32_t compares = opcode == op::IMAGE_GATHER4_L ? 0 : Any(2);
      text += Setting("hasOffsets", Any(2)) + Setting("extraDword2", compares);
      if (!level && !slopes && !(gathers && compares)) text += Setting("extraDword1", Any(2));
      if (!level) text += Setting("extraValue", Any(2));
    }
    if (!atomic) {
      const uint32_t slc = Any(2);
      text += Setting("imageFlags", slc * SCInstImage::Slc);
      if (kind != SCInstKind::ImageMisc) Expect(fld::MIMG_slc, slc);
    }
    return text + "}";
  }

  std::string Export(const std::string& name) {
    constexpr uint32_t kPosition = 15, kDepth = 16, kColor = 17, kParameter = 18;
    const uint32_t to = kPosition + Any(4), index = to == kDepth ? 0 : Any(4), channels = 1 + Any(15);
    const uint32_t first = to == kPosition ? 12 : to == kDepth ? 8 : to == kColor ? 0 : 32;
    const bool plain = to == kPosition || to == kParameter;
    std::string sources;
    constexpr fld::Field kSources[4] = {fld::EXP_vsrc0, fld::EXP_vsrc1, fld::EXP_vsrc2, fld::EXP_vsrc3};
    for (uint32_t i = 0; i < 4; ++i) {
      const uint32_t reg = Any(200);
      if (plain) Expect(kSources[i], channels >> i & 1 ? reg : 0);
      sources += (i ? ", " : " ") + Named("v", reg, 1);
    }
    Expect(fld::EXP_target, first + index);
    if (plain) Expect(fld::EXP_en, channels);
    return "%" + std::to_string(to) + "." + std::to_string(index) + (plain ? "" : ", v[210], v[211], v[212]") + " = " +
           name + sources + " {" + Channels(channels) + (to == kColor ? Setting("format", 1 + Any(10)) : "") + "}";
  }

  std::string Interpolation(uint32_t opcode, const std::string& name) {
    const uint32_t attribute = Any(32), channel = Any(4);
    const std::string from = " %41." + std::to_string(4 * attribute + channel) + ", ";
    const bool isShort =
        opcode == op::V_INTERP_MOV_F32 || opcode == op::V_INTERP_P1_F32 || opcode == op::V_INTERP_P2_F32;
    if (!isShort) {
      const std::string result = Vector(fld::VOP3_vdst);
      const uint32_t weight = Any(200);
      Expect(fld::VOP3_src1, 256 + weight), Expect(fld::VOP3_src0, attribute | channel << 6);
      return result + " = " + name + from + Named("v", weight, 1) + ", v[7]";
    }
    Expect(fld::VINTRP_attr, attribute), Expect(fld::VINTRP_attrchan, channel);
    const std::string result = Vector(fld::VINTRP_vdst);
    if (opcode == op::V_INTERP_MOV_F32) return result + " = " + name + from + std::to_string(Any(3));
    return result + " = " + name + from + Vector(fld::VINTRP_vsrc) + ", m0, " + result;
  }

  const uint32_t family_;
  std::mt19937 random_;
  std::vector<std::pair<fld::Field, uint32_t>> fields_;
};

TEST(Assembler, RandomOthers) {
  for (uint32_t seed : RandomCases(140)) {
    const uint32_t family = 1 + seed % 7;
    RandomOthers insts(family, seed);
    for (uint32_t opcode = 0; opcode < kOpcodeCount; ++opcode) {
      const SCOpcodeTable::Row& row = SCOpcodeTable::Get(opcode);
      const bool wanted = opcode == op::S_SENDMSG || row.kind == SCInstKind::Export ||
                          row.kind == SCInstKind::VectorInterp || row.kind == SCInstKind::DataShareGlobalWaveSync ||
                          (row.kind >= SCInstKind::ImageAtomic && row.kind <= SCInstKind::ImageStore);
      if (wanted && row.hwInst != hw::none && kHwInsts[row.hwInst].Number(family) >= 0) insts.Test(opcode);
    }
  }
}

}  // namespace
