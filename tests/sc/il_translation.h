// Translates IL text through the export table, as a client does.
#pragma once
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>
#include "sc/interface/export_table.h"

// The constructor does the whole translation: the callbacks get this object back as their client
// and leave words, messages and counts in it, to be read once construction is done. If blocks is
// above zero then, memory is still held.
struct IlTranslation {
  bool good = false;
  std::vector<uint32_t> words;
  std::string messages;
  // 2 is neither false nor true, so a test can see whether the call wrote a flag.
  uint8_t flagA = 2, flagB = 2;
  int deliveries = 0;
  int blocks = 0;                 // allocated and not freed
  int allocationsLeft = -1;       // the next ones fail; negative: none does

  explicit IlTranslation(const std::string& text, int allocations = -1) : allocationsLeft(allocations) {
    SCExportTable table;
    SCGetExportFunctions(&table);
    // The size counts the closing zero.
    const xlt_source source = {text.c_str(), uint32_t(text.size() + 1)};
    const xlt_client_callbacks callbacks = {0, this, allocate, release, print, deliver, 0};
    good = table.SCTranslateIlText(&source, &callbacks, &flagA, &flagB);
  }

 private:
  static IlTranslation& self(void* client) { return *static_cast<IlTranslation*>(client); }
  static void* allocate(void* client, uint32_t size) {
    // With 2 allocations given, two requests succeed and the third is refused. The count stays at
    // 0, so later ones are refused as well.
    if (self(client).allocationsLeft == 0) return nullptr;
    if (self(client).allocationsLeft > 0) --self(client).allocationsLeft;
    ++self(client).blocks;
    return malloc(size);
  }
  static void release(void* client, void* block) {
    --self(client).blocks;
    free(block);
  }
  static int print(void* client, const char* format, ...) {
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    self(client).messages += text;
    return 0;
  }
  static int deliver(void* client, const void* data, uint32_t size) {
    ++self(client).deliveries;
    // A later delivery replaces the words of an earlier one.
    self(client).words.resize(size / 4);
    if (size) memcpy(self(client).words.data(), data, size);
    return 0;
  }
};

// {31, 0} becomes "1F 0": capital digits without leading zeros.
inline std::string hexWords(const std::vector<uint32_t>& words) {
  std::string text;
  char word[16];
  for (uint32_t w : words) {
    snprintf(word, sizeof word, "%s%X", text.empty() ? "" : " ", w);
    text += word;
  }
  return text;
}
