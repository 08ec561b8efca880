#include "link/pointaccess/session.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/file.h"
#include "base/time/xtime.h"

namespace pointaccess {
namespace {

constexpr std::size_t kLengthField = 4;
constexpr std::size_t kLongestFrame = 1114112;  // with its length field
// While this much waits for a client that doesn't read, its requests wait too, until they fill
// their buffer.
constexpr std::size_t kMostUnsent = 1048576;
constexpr int kWaitMilliseconds = 1;
constexpr std::uint32_t kMostIdleRuns = 20000 / kWaitMilliseconds;

// In the working directory.
void LogFailedWait(int line) {
  const char* why = sock_errstring();
  char now[32];
  if (const File log{std::fopen("scadata_qm7310b.log", "a+e")})
    std::fprintf(log.get(), "%s: tid-- [%s, %d] sock_select failed, serr: '%s'!\n",
                 cur_tm_string(now) + 8, "session", line, why);
}

}  // namespace

Readiness Wait(sock_t socket, bool forWriting, int milliseconds) {
  fd_set readable{};
  FD_SET(socket, &readable);
  fd_set exceptional = readable, writable = forWriting ? readable : fd_set{};
  const timeval limit{0, milliseconds * 1000};
  const int events = sock_select(socket + 1, &readable, &writable, &exceptional, &limit);
  if (events <= 0) return {events};
  return {events, FD_ISSET(socket, &readable) != 0, FD_ISSET(socket, &writable) != 0,
          FD_ISSET(socket, &exceptional) != 0};
}

bool QM7310bSession::run() {
  if (_rbuf.size() >= kLongestFrame) return false;
  const Readiness ready = Wait(_sk, !_wbuf.empty(), kWaitMilliseconds);
  if (ready.events < 0) LogFailedWait(__LINE__);
  if (ready.events < 0 || ready.exception) return false;
  if (ready.events == 0) return ++_idle_runs < kMostIdleRuns;
  return (!ready.readable || receive()) && (!ready.writable || send()) && handle_recved_bytes();
}

bool QM7310bSession::receive() {
  char bytes[65536];
  const ssize_t got =
      sock_recv(_sk, bytes, std::min(sizeof bytes, kLongestFrame - _rbuf.size()), 0);
  if (got <= 0) return got < 0 && sock_err() == eEAGAIN;
  _rbuf.append(bytes, got);
  _idle_runs = 0;
  return true;
}

bool QM7310bSession::send() {
  const ssize_t sent = sock_send(_sk, _wbuf.data(), _wbuf.size(), MSG_NOSIGNAL);
  if (sent < 0) return sock_err() == eEAGAIN;
  _wbuf.erase(0, sent);
  return true;
}

bool QM7310bSession::handle_recved_bytes() {
  std::string_view unread = _rbuf;
  while (unread.size() >= kLengthField && _wbuf.size() < kMostUnsent) {
    const auto length = static_cast<std::int32_t>(ByteReader(unread.data(), kLengthField).u32be());
    if (length < 0) return false;
    if (unread.size() < kLengthField + length) break;
    const auto answer = AnswerTo(unread.substr(kLengthField, length), _ports);
    if (!answer) return false;
    unread.remove_prefix(kLengthField + length);
    if (answer->empty()) continue;
    char field[kLengthField];
    ByteWriter(field, sizeof field).u32be(static_cast<std::uint32_t>(answer->size()));
    _wbuf.append(field, sizeof field).append(*answer);
  }
  _rbuf.erase(0, _rbuf.size() - unread.size());
  return true;
}

}  // namespace pointaccess
