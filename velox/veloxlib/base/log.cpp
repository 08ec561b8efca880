// One logger for the whole process: it opens, appends, and turns the file over when
// it has outgrown its limit. Every line is written with a single call, so a crash
// leaves whole lines behind.
#include "base/log.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <string>

#include "base/file.h"
#include "base/lock.h"
#include "base/paths.h"
#include "base/time/xtime.h"

std::atomic<int> dbglogfilesize{419430400};

namespace {
// The log outlives the process mutex: the orderly stop destroys it and still has
// something to say. Then the logger makes itself a new one.
class LogLock {
 public:
  LogLock() {
    int result = pthread_mutex_lock(GetVeloxMutexPtr());
    if (result == EINVAL && Recreate()) result = pthread_mutex_lock(GetVeloxMutexPtr());
    held_ = result == 0;
  }
  ~LogLock() {
    if (held_) pthread_mutex_unlock(GetVeloxMutexPtr());
  }
  LogLock(const LogLock&) = delete;
  LogLock& operator=(const LogLock&) = delete;
  bool held() const { return held_; }

 private:
  static bool Recreate() {
    pthread_mutexattr_t attr;
    if (pthread_mutexattr_init(&attr) != 0) {
      DebugPrint("mylog1: pthread_mutexattr_init for velox_mutex failed!");
      return false;
    }
    pthread_mutexattr_settype(&attr, PTHREAD_MUTEX_RECURSIVE);
    const bool ok = pthread_mutex_init(GetVeloxMutexPtr(), &attr) == 0;
    pthread_mutexattr_destroy(&attr);
    return ok;
  }
  bool held_ = false;
};

std::string Line(const char* format, va_list args) {
  char time[32];
  std::string line = cur_tm_string(time);
  line += ": ";
  char message[1024];
  va_list again;
  va_copy(again, args);
  const int length = std::vsnprintf(message, sizeof message, format, args);
  if (length >= static_cast<int>(sizeof message)) {
    const std::size_t head = line.size();
    line.resize(head + static_cast<std::size_t>(length) + 1);
    std::vsnprintf(line.data() + head, static_cast<std::size_t>(length) + 1, format, again);
    line.pop_back();
  } else if (length > 0) {
    line.append(message, static_cast<std::size_t>(length));
  }
  va_end(again);
  return line;
}

void Append(const char* log, const char* format, va_list args) {
  const std::string path = FilePath(log);
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0644);
  if (file < 0) {
    mkdir(FilePath(paths::kAppFolder).c_str(), 0755);  // for the next message
    return;
  }
  const std::string line = Line(format, args);
  WriteAll(file, line.data(), line.size());
  struct stat info {};
  const bool known = fstat(file, &info) == 0;
  close(file);
  if (!known || info.st_size <= dbglogfilesize) return;
  const std::string previous = path + ".1";
  if (rename(path.c_str(), previous.c_str()) != 0)
    ConsolePrint("can not rename log file (%s.1), buffer.st_size = %d\n", log,
                 static_cast<int>(info.st_size));
}

bool Silent() { return dbglogfilesize < 1024; }

void AppendLocked(const char* log, const char* format, va_list args) {
  if (Silent()) return;
  const LogLock lock;
  if (lock.held()) Append(log, format, args);
}
}  // namespace

void mylog1(const char* format, ...) {
  va_list args;
  va_start(args, format);
  AppendLocked(paths::kRunningLog, format, args);
  va_end(args);
}

void mylog2(const char* format, ...) {
  va_list args;
  va_start(args, format);
  AppendLocked(paths::kSemaphoreLog, format, args);
  va_end(args);
}

void mylocklog2(const char* format, ...) {
  if (Silent()) return;
  va_list args;
  va_start(args, format);
  Append(paths::kSemaphoreLog, format, args);
  va_end(args);
}

void DebugPrint(const char* szDebug) {
  if (szDebug != nullptr) std::puts(szDebug);
}

void ConsolePrint(const char* format, ...) {
  va_list args;
  va_start(args, format);
  std::vprintf(format, args);
  va_end(args);
}

int ProcessId() { return getpid(); }

int ThreadId() {
  thread_local const int id = static_cast<int>(syscall(SYS_gettid));
  return id;
}
