// Tables of types that were damaged on their way.
#include "translator/type_reflection.h"

#include <gtest/gtest.h>

TEST(TypeReflection, DamagedStreamsAreRefusedOrStillATable) {
  TypeTable table;
  for (const char* name : {"int", "node", "node*"}) table.typeNames.intern(name);
  table.kernelNames.intern("k");
  table.records = {{1, 21, 32, 32}, {3, 2, 64, 64, 0, 0, 3}, {2, 0, 64, 32, 0, 0, 0, 1, 2}};
  table.fields = {{table.fieldNames.intern("a"), 1, 0}, {table.fieldNames.intern("b"), 1, 4}};
  table.kernelArgTypes[1] = {2, 1};
  const std::string stream = table.write();
  TypeTable same;
  ASSERT_EQ(same.read(stream), "");
  EXPECT_EQ(same.text(), table.text());

  int refused = 0;
  const auto read = [&](const std::string& damaged) {
    TypeTable found;
    const bool isSound = found.read(damaged).empty();
    if (isSound) found.text();
    refused += !isSound;
  };
  for (size_t i = 0; i < stream.size(); ++i) {
    read(stream.substr(0, i));
    for (int bit = 0; bit < 8; ++bit) {
      std::string damaged = stream;
      damaged[i] ^= char(1 << bit);
      read(damaged);
    }
  }
  EXPECT_GT(refused, int(stream.size()) * 2);
}

TEST(TypeReflection, ManyTypesNeedWiderNumbers) {
  TypeTable table;
  table.kernelNames.intern("k");
  for (unsigned i = 1; i <= 300; ++i) {
    table.records.push_back({table.typeNames.intern("t" + std::to_string(i)), 21, 32, 32});
    table.kernelArgTypes[1].push_back(i);
  }
  TypeTable same;
  ASSERT_EQ(same.read(table.write()), "");
  EXPECT_EQ(same.kernelArgTypes, table.kernelArgTypes);
}
