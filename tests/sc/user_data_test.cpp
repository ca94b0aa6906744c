// Where user data lies: in registers as long as they suffice, in tables, or where the client wants it.
#include "sc/compute_shader.h"
#include "sc/target/shader_interface.h"

using namespace sc;

namespace {

struct UserData {
  sctest::ComputeShader shader{4};
  std::vector<UserDataElement> elements = std::vector<UserDataElement>(8);
  SCInterface* interface;
  SCBlock* entry;

  explicit UserData(uint32_t flags = SCLaunchImmediateSupport | SCLaunchSrdTableSupport) {
    shader.description[0].launchModeFlags = flags;
    shader.description[0].userElements = elements.data();
    shader.description[0].userElementCapacity = elements.size();
    shader.compiler.cfg = shader.Read("S_ENDPGM");
    entry = shader.compiler.cfg->NewBlock();
    interface = new (shader.compiler.compileArena()) SCInterface(&shader.compiler);
  }
  std::string Code() const {
    std::string text;
    for (SCInst* inst : entry->insts) text += PrintInst(inst) + "\n";
    return text;
  }
};

TEST(UserData, AFewElementsLieInRegisters) {
  UserData data;
  data.interface->Need(SCElementKind::GwsBase, 0, 1);
  data.interface->Need(SCElementKind::ConstBuffer, 1, 4);
  data.interface->Need(SCElementKind::Uav, 11, 4);
  EXPECT_EQ(9u, data.interface->LayOut(data.entry));
  EXPECT_EQ(data.interface->Load(SCElementKind::Uav, 11, 4, data.entry)->GetDst()->reg, 0);
  EXPECT_EQ("s[0]:16 = INPUT_VALUE {markerKind=5 markerValue=11}\n"
            "s[4]:16 = INPUT_VALUE {markerKind=3 markerValue=1}\n"
            "s[8] = INPUT_VALUE {markerKind=10}\n",
            data.Code());
}

TEST(UserData, ManyComeThroughATable) {
  UserData data;
  data.interface->Need(SCElementKind::ConstBuffer, 1, 4);
  for (uint32_t i = 0; i < 40; ++i) data.interface->Need(SCElementKind::Uav, i, 4);
  EXPECT_EQ(6u, data.interface->LayOut(data.entry));
  data.interface->Load(SCElementKind::Uav, 39, 4, data.entry);
  EXPECT_EQ("s[4]:8 = INPUT_VALUE {markerKind=18}\n"
            "s[0]:16 = INPUT_VALUE {markerKind=3 markerValue=1}\n"
            "s0:16 = S_LOAD_DWORD s[4], 1248, 0\n",
            data.Code());
}

TEST(UserData, AClientsOwnLayoutIsFollowed) {
  UserData data(SCLaunchExternalInterface);
  data.elements[0] = {2, 1, 8, 4, 0};    // IMM_CONST_BUFFER 1 in registers 8 to 11
  data.elements[1] = {23, 0, 2, 2, 0};   // PTR_UAV_TABLE in 2 and 3
  EXPECT_EQ(12u, data.interface->LayOut(data.entry));
  EXPECT_EQ(8, data.interface->Load(SCElementKind::ConstBuffer, 1, 4, data.entry)->GetDst()->reg);
  EXPECT_EQ(96u, data.interface->Load(SCElementKind::Uav, 3, 4, data.entry)->GetSrc(1)->immLow);
  EXPECT_THROW(data.interface->Load(SCElementKind::Sampler, 0, 4, data.entry), CompileAborted);
  EXPECT_EQ(uint32_t(SCFatalUserDataElement), data.shader.compiler.errorCode);
}

}  // namespace
