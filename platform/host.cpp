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
#include <optional>
#include <set>

#include "platform/fork.h"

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
// file or a link in the way of a name that we are about to use.
class TemporaryDirectory {
 public:
  // With its final slash; empty when none can be made. Made anew after a fork, and when a clean-up of the
  // machine's temporary files has taken it.
  std::string enter(std::string& problem) {
    const Sharing lock;
    forgetParent();
    struct stat s;
    if (ended_) return {};
    if (path_.empty() || lstat(path_.c_str(), &s) || !S_ISDIR(s.st_mode) || s.st_uid != geteuid()) {
      const char* wanted = secure_getenv("TMPDIR");
      const bool wasMade = (wanted && *wanted == '/' && makeIn(wanted, problem)) || makeIn("/tmp", problem);
      if (!wasMade) return {};
      problem.clear();
    }
    ++users_;
    return path_ + '/';
  }
  void leave() {
    const Sharing lock;
    if (!--users_ && !ended_ && rmdir(path_.c_str()) == 0) path_.clear();
  }

  void add(const TemporaryFile& file) {
    const Sharing lock;
    forgetParent();
    files_.insert(&file);
  }
  void remove(const TemporaryFile& file) {
    const Sharing lock;
    files_.erase(&file);
  }

  // With the files of threads that still compile. They get no new ones.
  void end() {
    const Sharing lock;
    if (process_ != getpid()) return;
    ended_ = true;
    for (int tries = 0; tries < 10; ++tries) {
      for (const TemporaryFile* file : files_)
        if (!file->keep) removeFile(file->path);
      if (path_.empty() || rmdir(path_.c_str()) == 0) return;
    }
  }

 private:
  void forgetParent() {
    if (process_ == getpid()) return;
    process_ = getpid();
    path_.clear();
    files_.clear();
    users_ = 0;
  }
  bool makeIn(const std::string& parent, std::string& problem) {
    path_ = parent + "/vtc-XXXXXX";
    if (mkdtemp(path_.data())) return true;
    path_.clear();
    problem += (problem.empty() ? "" : "; ") + parent + ": " + strerror(errno);
    return false;
  }

  pid_t process_ = 0;
  std::string path_;
  unsigned users_ = 0;
  std::set<const TemporaryFile*> files_;
  bool ended_ = false;
};

// Never destroyed: threads may use it until the process is gone.
TemporaryDirectory& temporaryDirectory = *new TemporaryDirectory;

__attribute__((destructor)) void endTemporaryDirectory() { temporaryDirectory.end(); }

// Half a file would be taken for a whole one: one that can't be written whole is left empty.
bool writeAndClose(int file, const void* data, size_t size) {
  const char* next = static_cast<const char*>(data);
  while (size) {
    const ssize_t written = write(file, next, size);
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) break;
    next += written;
    size -= written;
  }
  if (size) (void)!ftruncate(file, 0);
  return close(file) == 0 && size == 0;
}

// A file beside the old one, which takes its place when it is whole. Nothing: the old one must be written in place, for
// it is a link or no file, or what replaces it would belong to somebody else.
std::optional<bool> writeNewFile(const std::string& path, const void* data, size_t size) {
  struct stat old, created;
  const bool replaces = lstat(path.c_str(), &old) == 0;
  if (replaces && (!S_ISREG(old.st_mode) || old.st_nlink > 1)) return {};
  if (replaces && faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS)) return false;  // renaming wouldn't ask

  const std::string start = path.substr(0, path.rfind('/') + 1) + ".vtc-" + std::to_string(getpid()) + "-";
  std::string name;
  int file;
  do {
    name = start + std::to_string(temporaryNames++);
    file = open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  } while (file < 0 && errno == EEXIST);
  if (file < 0 && (errno == ENOSPC || errno == EDQUOT)) return false;
  if (file < 0) return {};  // the folder takes no new ones

  const TemporaryFile removed(name);  // has another name when all went well
  const bool hasRights = !replaces || (fstat(file, &created) == 0 &&
                                       ((created.st_uid == old.st_uid && created.st_gid == old.st_gid) ||
                                        fchown(file, old.st_uid, old.st_gid) == 0) &&
                                       fchmod(file, old.st_mode & 07777) == 0);
  if (!writeAndClose(file, data, size)) return false;
  if (!hasRights || rename(name.c_str(), path.c_str())) return {};
  return true;
}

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

static std::string freshName() { return "OCL" + std::to_string(getpid()) + "T" + std::to_string(temporaryNames++); }

std::string nameWithoutFile(const char* suffix) { return "/tmp/vtc-memory/" + freshName() + suffix; }

const std::string& TemporaryPlace::path() {
  if (process) return inFolder;
  process = getpid();
  const std::string directory = temporaryDirectory.enter(problem);
  if (!directory.empty()) inFolder = directory + freshName();
  return inFolder;
}

TemporaryPlace::~TemporaryPlace() {
  if (!inFolder.empty() && process == getpid()) temporaryDirectory.leave();
}

TemporaryFile::TemporaryFile(std::string path) : path(std::move(path)), process(getpid()) {
  temporaryDirectory.add(*this);
}

TemporaryFile::~TemporaryFile() {
  if (process != getpid()) return;
  temporaryDirectory.remove(*this);
  if (!keep) removeFile(this->path);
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
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
  if (file < 0) return false;
  if (writeAndClose(file, data, size)) return true;
  struct stat s;
  if (lstat(path.c_str(), &s) == 0 && S_ISREG(s.st_mode)) unlink(path.c_str());
  return false;
}

bool replaceFile(const std::string& path, const void* data, size_t size) {
  const std::optional<bool> written = writeNewFile(path, data, size);
  return written ? *written : writeFile(path, data, size);
}

}  // namespace host
