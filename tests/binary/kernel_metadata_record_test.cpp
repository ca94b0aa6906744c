#include "binary/kernel_metadata_record.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

const TargetInfo kLunden{sizeof(TargetInfo), VTC_ARCH_ZORIL, 58};

std::string encode(const KernelMetadata& md) {
  uint32_t size = 0, again = 0;
  encodeKernelMetadata(&kLunden, md, nullptr, &size);
  std::string bytes(size + 1, '\x5a');  // the byte behind must stay
  encodeKernelMetadata(&kLunden, md, bytes.data(), &again);
  EXPECT_EQ(size, again);
  EXPECT_EQ(bytes.back(), '\x5a');
  bytes.pop_back();
  return bytes;
}

template <class Record>
Record recordAt(const std::string& bytes, size_t offset) {
  Record record;
  memcpy(&record, bytes.data() + offset, sizeof record);
  return record;
}

KernelMetadata sample() {
  KernelMetadata md;
  md.kernelName = "k";
  md.deviceName = "dev";
  KernelArgMetadata arg{"a", "float"};
  arg.record.argKind = VTC_ARG_SEMAPHORE;
  arg.record.as.semaphore = {2, 1, 16};
  md.args.push_back(arg);
  return md;
}

}  // namespace

TEST(KernelMetadataRecord, EmptyRecordHoldsOnlyTerminators) {
  std::string bytes = encode({});
  ASSERT_EQ(bytes.size(), 255u);
  auto fixed = recordAt<KernelMetadataRecord>(bytes, 0);
  EXPECT_EQ(fixed.flags & ~uint32_t(KERNEL_OLD_HARDWARE), 0u);
  EXPECT_EQ(fixed.wavesPerSimdHint, ~0u);
  EXPECT_EQ(bytes.substr(sizeof fixed), std::string(255 - sizeof fixed, '\0'));
}

TEST(KernelMetadataRecord, PartsFollowWithoutPadding) {
  std::string bytes = encode(sample());
  ASSERT_EQ(bytes.size(), 331u);
  EXPECT_EQ(bytes.substr(164, 7), std::string("k\0dev\0\0", 7));
  auto arg = recordAt<StoredArgRecord>(bytes, 171);
  EXPECT_EQ(arg.argKind, VTC_ARG_SEMAPHORE);
  EXPECT_EQ(std::vector<uint32_t>(arg.as.words, arg.as.words + 4), (std::vector<uint32_t>{2, 1, 16, 0}));
  EXPECT_EQ(bytes.substr(235, 72), std::string(64, '\0') + std::string("a\0float\0", 8));
  EXPECT_EQ(bytes.substr(307), std::string(24, '\0'));
}

TEST(KernelMetadataRecord, ReadsWhatWasEncodedAndNothingDamaged) {
  KernelMetadata md = sample();
  md.printfs = {{5, {4, 8}, "%d %f"}, {6, {}, ""}};
  std::string bytes = encode(md);
  StoredKernelMetadata stored;
  ASSERT_TRUE(stored.read(bytes));
  EXPECT_EQ(stored.kernelName, "k");
  EXPECT_EQ(stored.args[0].typeName, "float");
  EXPECT_EQ(stored.argPart.size(), 2 * 64 + 8u);
  ASSERT_EQ(stored.printfs.size(), 2u);
  EXPECT_EQ(stored.printfs[0].argSizes, std::string_view("\4\0\0\0\10\0\0\0", 8));
  EXPECT_EQ(stored.printfs[0].format, "%d %f");

  for (size_t size = 0; size < bytes.size(); size++) {
    std::string cut(bytes, 0, size);
    if (size >= 8) memcpy(&cut[4], &size, 4);  // a total size that agrees
    EXPECT_FALSE(stored.read(cut)) << size;
  }
  // Every count and length, far too large or off by one.
  const size_t counts[] = {0,    0x48, 0x4c,    0x68,    0x6c,
                           0x9c, 171,  171 + 4, 171 + 8, bytes.size() - stored.printfPart.size() + 8};
  for (size_t offset : counts) {
    for (uint32_t wrong : {0xffffffffu, 0x40000001u, 1000u}) {
      std::string damaged = bytes;
      memcpy(&damaged[offset], &wrong, 4);
      EXPECT_FALSE(stored.read(damaged)) << offset << " " << wrong;
    }
  }
}
