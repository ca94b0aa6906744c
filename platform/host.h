// Small services of the host: dynamic libraries, time, temporary files.
#pragma once

#include <cstdint>
#include <string>

namespace host {

// A bare name is looked for beside this library, then on the system's library path; a name without
// its extension gets ".so". Never from the current directory. Null when there is none.
void* loadModule(const std::string& name);
void* findSymbol(void* module, const char* name);
void unloadModule(void* module);

uint64_t timerNow();  // nanoseconds

// Where temporary files go: a folder that only this process's user can enter. It is made when somebody asks for it, for
// that takes as long as the disk likes, and goes with the last of these, unless a file is to stay in it.
struct TemporaryPlace {
  TemporaryPlace() = default;
  ~TemporaryPlace();
  TemporaryPlace(const TemporaryPlace&) = delete;
  TemporaryPlace& operator=(const TemporaryPlace&) = delete;

  const std::string& path();  // a fresh one; callers append suffixes. Empty: no folder can be made
  std::string problem;        // why

 private:
  std::string inFolder;
  int process = 0;  // that asked for the folder: a child leaves its parent's alone
};

// What messages call a text that lies in no file: each looks like the path of a temporary file.
std::string nameWithoutFile(const char* suffix);

void removeFile(const std::string& path);  // a missing file is fine

// Removes its file at the end of a scope, or of the process.
struct TemporaryFile {
  explicit TemporaryFile(std::string path);
  ~TemporaryFile();
  TemporaryFile(const TemporaryFile&) = delete;
  TemporaryFile& operator=(const TemporaryFile&) = delete;

  const std::string path;
  bool keep = false;

 private:
  int process;
};

bool readFile(const std::string& path, std::string& content);
bool writeFile(const std::string& path, const void* data, size_t size);  // failed: no file stays
// Readers find the old content or the new one, never a part. Failed: the old one stays, where the file is no link and
// its folder takes new files.
bool replaceFile(const std::string& path, const void* data, size_t size);

}  // namespace host
