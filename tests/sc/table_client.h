// Compiles through the export table, as a client does.
#pragma once

#include "sc/test_client.h"

namespace sctest {

// A client of the export table, with a program of one stage.
struct TableClient : Client {
  SCExportTable table;
  SCCreateInfo info = Info();
  SCShaderDescription description = {};
  uint32_t il[2] = {0, 0x30200};
  SC_SRCSHADER source = {};
  SCShaderOutputCS output = {};
  void* handle = nullptr;

  explicit TableClient(uint32_t chipId) {
    SCGetExportFunctions(&table);
    info.client = this;
    info.chipId = chipId;
    info.notify = [](void*) { return 0; };
    info.openFile = [](void*, const char*, int) -> void* { return nullptr; };
    info.closeFile = [](void*, void*) { return true; };
    info.writeFile = [](void*, void*, const void*, uint32_t, uint32_t) { return 0u; };
    info.readFile = [](void*, void*, void*, uint32_t) { return 0u; };
    source.description = &description;
    description.waveSize = 64;
    source.il = il;
    source.ilSize = sizeof il;
    output.size = sizeof output;
  }
  void* Create() { return handle = table.SCCreate(&info, this, 0); }
  sc::Compiler* compiler() { return static_cast<sc::Compiler*>(handle); }
  uint32_t Compile() { return table.SCCompile(handle, &source, &output); }
  void Destroy() {
    EXPECT_EQ(handle ? 0u : 3u, table.SCDestroy(handle));
    handle = nullptr;
    EXPECT_EQ(0, live);
  }
};

}  // namespace sctest
