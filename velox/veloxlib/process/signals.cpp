#include "process/signals.h"

#include <execinfo.h>
#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cstring>

#include "base/bytes.h"
#include "base/log.h"
#include "base/paths.h"
#include "process/exceptions.h"

namespace {

std::atomic<DWORD> _exit_notification__;
std::atomic<int> _user_notification__;
std::atomic<int> stop_signal;
char log_path[512];  // a handler can't build it

static_assert(std::atomic<DWORD>::is_always_lock_free);

// Text from inside a handler: nothing here allocates, locks or buffers.
void Put(int fd, const char* text) {
  [[maybe_unused]] const ssize_t written = ::write(fd, text, std::strlen(text));
}
void Put(int fd, int number) {
  char digits[12];
  char* p = digits + sizeof digits - 1;
  *p = '\0';
  do *--p = static_cast<char>('0' + number % 10);
  while (number /= 10);
  Put(fd, p);
}

void WriteCallStack(int sig_no) {
  void* frames[32];
  const int count = backtrace(frames, 32);
  const int log = dbglogfilesize < 1024 ? -1 : ::open(log_path, O_WRONLY | O_APPEND | O_CLOEXEC);
  for (int fd : {STDERR_FILENO, log}) {
    if (fd < 0) continue;
    Put(fd, "Process ");
    Put(fd, ::getpid());
    Put(fd, " got signal ");
    Put(fd, sig_no);
    Put(fd, "\nout_stack: n = ");
    Put(fd, count);
    Put(fd, "\n");
    for (int i = 0; i < count; ++i) {
      Put(fd, "out_stack: ");
      Put(fd, i);
      Put(fd, ": ");
      backtrace_symbols_fd(frames + i, 1, fd);
    }
  }
  if (log >= 0) ::close(log);
}

void _fault_signal_handler(int sig_no, siginfo_t* info, void*) {
  // A fault of the thread itself, and not a signal that somebody sent.
  const bool own = info->si_code > 0 || (sig_no == SIGABRT && info->si_pid == ::getpid());
  const ntyExceptionFrame* frame = ntyExceptionTop();
  WriteCallStack(sig_no);
  if (own && frame)
    ntyExceptionThrow(frame->label, "_exit_notification_signal_handler", __FILE__, __LINE__, "%s",
                      frame->label->name);
  // Ends the process as soon as this handler returns.
  ::signal(sig_no, SIG_DFL);
  ::raise(sig_no);
}

void Install(int sig_no, struct sigaction& action) {
  sigemptyset(&action.sa_mask);
  sigaddset(&action.sa_mask, sig_no);
  ::sigaction(sig_no, &action, nullptr);
}

}  // namespace

BOOL exit_notification() { return _exit_notification__ == kStopPending; }
void set_exit_notification() { _exit_notification__ = kStopPending; }
int StopSignal() { return stop_signal; }
int TakeHeapReportRequest() { return _user_notification__.exchange(0); }

void signal_ignore(int sig) { ::signal(sig, SIG_IGN); }

void _user_notification_signal_handler(int sig_no) {
  if (sig_no == SIGUSR1 || sig_no == SIGUSR2) _user_notification__ = sig_no;
}

void _exit_notification_signal_handler(int sig_no) {
  if (_exit_notification__ == kStopPending) {
    // The orderly stop takes too long for whoever asked for it.
    WriteCallStack(sig_no);
    ::_exit(0);
  }
  stop_signal = sig_no;
  _exit_notification__ = kStopPending;
}

void setup_user_notification_handler() {
  struct sigaction action {};
  action.sa_handler = _user_notification_signal_handler;
  for (int sig_no : {SIGUSR1, SIGUSR2}) Install(sig_no, action);
}

void setup_exit_notification_handler() {
  VLOG("setup_exit_notification_handler: setup_exit_notification_handler\n");
  SetText(log_path, FilePath(paths::kRunningLog));
  void* frame[1];
  backtrace(frame, 1);  // loads what it needs now, since a handler may not
  ntyExceptionInit();

  struct sigaction stop {};
  stop.sa_handler = _exit_notification_signal_handler;
  for (int sig_no : {SIGTERM, SIGQUIT, SIGINT, SIGHUP}) Install(sig_no, stop);
  struct sigaction fault {};
  fault.sa_sigaction = _fault_signal_handler;
  fault.sa_flags = SA_SIGINFO;
  for (int sig_no : {SIGFPE, SIGILL, SIGABRT, SIGSEGV}) Install(sig_no, fault);
}
