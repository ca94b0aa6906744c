// Host services on Linux.
#include "platform/host.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <mutex>

namespace host {
namespace {

std::atomic<uint32_t> temporaryNames{0};

// Where this library lies, with a final slash; empty when unknown. Found out when the library is loaded: its
// path may be relative, and the host may change its directory later.
const std::string ownDirectory = [] {
  Dl_info info;
  std::string directory;
  if (!dladdr(&temporaryNames, &info) || !info.dli_fname) return directory;
  const char* slash = strrchr(info.dli_fname, '/');
  if (!slash) return directory;
  if (char* path = realpath(std::string(info.dli_fname, slash + 1).c_str(), nullptr)) {
    directory = std::string(path) + '/';
    free(path);
  }
  return directory;
}();

// The directory of this process's temporary files. Only its user can enter it, so nobody else can put a
// file or a link in the way of a name that we are about to use. It goes when the library is unloaded.
class TemporaryDirectory {
 public:
  ~TemporaryDirectory() {
    if (owner_ == getpid()) rmdir(path_.c_str());
  }

  // With its final slash; empty when none can be made. Made anew after a fork, and when a clean-up of the
  // machine's temporary files has taken it.
  std::string get() {
    std::lock_guard lock(mutex_);
    struct stat s;
    if (owner_ != getpid() || lstat(path_.c_str(), &s) || !S_ISDIR(s.st_mode) || s.st_uid != geteuid()) {
      const char* parent = secure_getenv("TMPDIR");
      path_ = std::string(parent && *parent == '/' ? parent : "/tmp") + "/vtc-XXXXXX";
      owner_ = mkdtemp(path_.data()) ? getpid() : 0;
    }
    return owner_ ? path_ + '/' : std::string();
  }

 private:
  std::mutex mutex_;
  std::string path_;
  pid_t owner_ = 0;
};

TemporaryDirectory temporaryDirectory;

}  // namespace

void* loadModule(const std::string& name) {
  if (name.empty()) return nullptr;  // would mean the host program itself
  auto open = [](const std::string& path) { return dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL); };
  size_t slash = name.rfind('/'), dot = name.rfind('.');
  bool bare = slash == std::string::npos;
  bool hasExtension = dot != std::string::npos && (bare || dot > slash);
  for (const std::string& file : {name, name.substr(0, hasExtension ? dot : name.size()) + ".so"}) {
    if (bare && !ownDirectory.empty())
      if (void* module = open(ownDirectory + file)) return module;
    if (void* module = open(file)) return module;
  }
  return nullptr;
}

void* findSymbol(void* module, const char* name) {
  void* address = dlsym(module, name);
  if (!address) return nullptr;
  // dlsym also looks into the libraries that the module needs, this one perhaps among them.
  Dl_info info;
  link_map *own = nullptr, *holder = nullptr;
  if (dlinfo(module, RTLD_DI_LINKMAP, &own) ||
      !dladdr1(address, &info, reinterpret_cast<void**>(&holder), RTLD_DL_LINKMAP) || own != holder)
    return nullptr;
  return address;
}

void unloadModule(void* module) {
  if (module) dlclose(module);
}

uint64_t timerNow() {
  using namespace std::chrono;
  return duration_cast<nanoseconds>(steady_clock::now().time_since_epoch()).count();
}

std::string temporaryBasePath() {
  std::string directory = temporaryDirectory.get();
  if (directory.empty()) directory = "/dev/null/";  // opening any file there fails
  return directory + "OCL" + std::to_string(getpid()) + "T" + std::to_string(temporaryNames++);
}

void removeFile(const std::string& path) { unlink(path.c_str()); }

bool readFile(const std::string& path, std::string& content) {
  content.clear();
  int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) return false;
  struct stat s;
  size_t expected = fstat(file, &s) || s.st_size < 0 ? 0 : s.st_size;
  size_t length = 0;
  ssize_t got;
  do {  // the size is a hint: files under /proc and pipes have none
    if (length == content.size()) content.resize(length ? 2 * length : expected + 1);
    got = read(file, content.data() + length, content.size() - length);
    if (got > 0) length += got;
  } while (got > 0 || (got < 0 && errno == EINTR));
  close(file);
  content.resize(length);
  return got == 0;
}

bool writeFile(const std::string& path, const void* data, size_t size) {
  int file = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
  if (file < 0) return false;
  const char* next = static_cast<const char*>(data);
  while (size) {
    ssize_t written = write(file, next, size);
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) break;
    next += written;
    size -= written;
  }
  struct stat s;
  const bool isFile = fstat(file, &s) == 0 && S_ISREG(s.st_mode);
  if (close(file) == 0 && size == 0) return true;
  if (isFile) unlink(path.c_str());  // half a file would be taken for a whole one
  return false;
}

}  // namespace host
