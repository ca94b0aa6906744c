/*
 * Reads images built by makeScImage and converts them into the record of a chosen chip. Parsing
 * fills a ScImageReader with the encodings, and convertLegacyIsaImage then picks the one that fits
 * the target, so a conversion needs a parse that succeeded. The tests check the parts of each
 * encoding, refusal of cut or altered images, and single words of the converted records at their
 * offsets.
 */
#include "gpu_backend/sc_image.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "common/targets.h"
#include "gpu_backend/legacy_isa.h"
#include "gpu_backend/sc_image_maker.h"
#include "random_cases.h"

namespace {

// A ZORIL chip by hardware family and revision.
TargetInfo zorilChip(uint32_t family, uint32_t revision) {
  TargetInfo target{12, 2, 0};
  // Tries the chips in order from 0 and gives up at the first number that is no valid target, so a
  // wrong family or revision ends the test program instead of looping on.
  while (chipHardwareFamily(target) != family || chipRevision(target) != revision)
    if (!isValidTarget({12, 2, ++target.chip})) abort();
  return target;
}

uint32_t wordAt(const std::string& image, size_t offset) {
  uint32_t word;
  memcpy(&word, &image.at(offset), sizeof word);
  return word;
}

}  // namespace

TEST(ScImage, ReadsEachEncodingsOwnParts) {
  const std::string image = makeScImage({{26, 4, {{1, 2}, {3, 4}}, "first"}, {41, 4, {}, "second"}});
  ScImageReader reader;
  ASSERT_TRUE(scImageParse(reader, image));
  ASSERT_EQ(reader.encodings.size(), 2u);
  const ScImageEncoding &a = reader.encodings[0], &b = reader.encodings[1];
  EXPECT_EQ(a.machine, 26u);
  EXPECT_EQ(a.code, "first");
  ASSERT_EQ(a.keyValues().size(), 2u);
  EXPECT_EQ(a.keyValues()[1].value, 4u);
  EXPECT_EQ(b.code, "second");
  EXPECT_TRUE(b.keyValues().empty());
  ASSERT_EQ(b.constants.size(), 2u);  // the float before the boolean, whatever the notes' order
  EXPECT_EQ(b.constants[0].kind, 3u);
  EXPECT_EQ(b.constants[0].values[0], 1u);
  EXPECT_EQ(b.constants[1].kind, 1u);
  EXPECT_EQ(b.constants[1].values[0], (288 + 2) & 0xFFu);
  ASSERT_EQ(b.symbols.size(), 1u);
  EXPECT_EQ(b.symbols[0].name, "main");
  EXPECT_EQ(b.symbols[0].value, 77u);

  // Each change flips the lowest bit of one header byte. The same reader is used again, so a
  // refused image must also clear the encodings of the one before; a and b are no longer valid
  // from here on.
  for (size_t at : {7, 16, 18}) {  // ABI, type and machine are checked
    std::string other = image;
    other[at] ^= 1;
    EXPECT_FALSE(scImageParse(reader, other)) << at;
    EXPECT_TRUE(reader.encodings.empty());
  }
}

TEST(ScImage, DamagedImagesAreRefusedOrReadable) {
  const std::string image = makeScImage({{26, 4, {{0x80001000, 2}}, "first"}, {41, 4, {{0x80001042, 7}}, "second"}});
  const TargetInfo target = zorilChip(110, 1);
  auto tryImage = [&](const std::string& bytes) {
    // A copy of the exact length, so that a memory checker notices a read behind the end.
    const std::vector<char> exact(bytes.begin(), bytes.end());  // ends where the image ends
    ScImageReader reader;
    bool read = scImageParse(reader, {exact.data(), exact.size()});
    // The result is of no interest: converting whatever the parser accepted only has to come to an
    // end.
    if (read) convertLegacyIsaImage(reader, target);
    return read;
  };
  // The segment and section tables stand at the end of the image, so a shortened image has to be
  // refused at any length tried.
  for (size_t size = 0; size < image.size(); size += 7) EXPECT_FALSE(tryImage(image.substr(0, size))) << size;
  for (uint32_t seed : RandomCases(20000)) {
    std::mt19937 random(seed);
    std::string damaged = image;
    for (int changes = 1 + random() % 4; changes; --changes) {
      // Half of the changes hit the first 120 bytes, with the header and the names, the others the
      // last 500, with the dictionary and the tables. Spread evenly, most would fall into the
      // constants.
      size_t at = random() % 2 ? random() % 120 : damaged.size() - 1 - random() % 500;
      damaged[at] = random();
    }
    tryImage(damaged);
  }
}

TEST(LegacyIsa, TakesTheTargetsEncodingIntoItsRecord) {
  ScImageReader reader;
  const std::string image = makeScImage({{26, 4, {{0x80001000, 1}}, "old"},
                                         {41,
                                          4,
                                          {{0x80001005, 0x11},
                                           {0x80001006, 0xFF000022},
                                           {0x80001007, 0x33},
                                           {0x80001008, 0x44},
                                           {0x80001000, 2},
                                           {0x80001042, 40},
                                           {0x2E13, 99},
                                           {0x12345678, 1}},
                                          "code"},
                                         {15, 4, {{0xA1BB, 5}, {0x8000001C, 6}, {0x80000011, 0x1234}}, "older"},
                                         {14, 1, {}, "pixels"}});
  ASSERT_TRUE(scImageParse(reader, image));

  const std::string qel = convertLegacyIsaImage(reader, zorilChip(130, 1));
  // The record is followed by the four bytes of code and two elements of 20 bytes. The key
  // 0x12345678 adds nothing and doesn't stop the conversion.
  ASSERT_EQ(qel.size(), 2936u + 4 + 2 * 20);
  EXPECT_EQ(wordAt(qel, 0), 2936u);
  EXPECT_EQ(wordAt(qel, 516), 3u);
  EXPECT_EQ(wordAt(qel, 520), 14u);
  EXPECT_EQ(wordAt(qel, 2644), 4u);
  EXPECT_EQ(wordAt(qel, 2676), 40u);
  EXPECT_EQ(wordAt(qel, 2912), 99u);
  EXPECT_EQ(qel.substr(2936, 4), "code");
  // Two elements of five words. The first is zero, the second holds the values of the keys
  // 0x80001005 to 0x80001008; of 0xFF000022 only 0x22 is left.
  const uint32_t elements[10] = {0, 0, 0, 0, 0, 0x11, 0x22, 0x33, 0x44, 0};
  EXPECT_EQ(memcmp(&qel[2940], elements, sizeof elements), 0);

  const std::string older = convertLegacyIsaImage(reader, zorilChip(90, 60));
  // This chip takes the encoding of machine 15. Its record is larger, and the code follows it
  // directly with no elements behind.
  ASSERT_EQ(older.size(), 52088u + 5);
  EXPECT_EQ(wordAt(older, 12), 128u);
  EXPECT_EQ(wordAt(older, 248), 256u);
  EXPECT_EQ(wordAt(older, 304), 256u);
  // Both 0xA1BB and 0x8000001C write this word, so the order of the pairs decides.
  EXPECT_EQ(wordAt(older, 2912), 6u);  // the later pair
  // Only the low byte of 0x1234 is kept.
  EXPECT_EQ(wordAt(older, 2824), 0x34u);
  EXPECT_EQ(older.substr(52088), "older");

  const std::string pixels = convertLegacyIsaImage(reader, zorilChip(90, 40));
  ASSERT_EQ(pixels.size(), 52088u + 6);
  // This encoding has no pairs, so the words are there by default, eight bytes apart, with the
  // number of the input in the second byte: input 31 gives 0xFFFF1F00.
  for (uint32_t input : {0, 31}) EXPECT_EQ(wordAt(pixels, 2700 + 8 * input), 0xFFFF0000 + (input << 8));

  EXPECT_EQ(convertLegacyIsaImage(reader, zorilChip(130, 20)), "");  // no encoding for it
  EXPECT_EQ(convertLegacyIsaImage(reader, {12, 1, 1}), "");
}
