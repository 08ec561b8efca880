// Lines of text, out and in. A request runs from ">" to CR, and comes back on a two-wire line; a
// reply runs from LF to LF, over lines that end with "&".
#include "base/debugtext.h"
#include "base/text/format.h"
#include "driverkit/line/collector.h"
#include "drivers/protection/spabusv25/port.h"
#include "drivers/protection/spabusv25/spabusv25.h"

namespace spabus {
namespace {

constexpr std::size_t kLongestFrame = 4095;
constexpr std::size_t kLongestNoise = 200;

kit::Bytes BytesOf(std::string_view text) {
  return {reinterpret_cast<const BYTE*>(text.data()), text.size()};
}

bool IsStart(char c) { return c == '\n' || c == '>'; }

// The text mustn't be empty. A reply that ends with "&", CR, LF goes on, and the "&" is third from
// the end; the test for a length of 2 keeps that index inside the text.
bool IsWhole(std::string_view held) {
  if (held[0] == '>') return held.back() == '\r';
  return held.size() >= 2 && held.back() == '\n' && (held.size() == 2 || held.end()[-3] != '&');
}

// True means that the sum is wrong or the frame too short to hold one. Behind the sum a request
// has CR, a reply CR and LF, hence 3 and 4 characters. Of "<1A:76" the sum covers "<1A:".
bool CheckSpaBusV25SumError(std::string_view frame) {
  const std::size_t tail = frame[0] == '>' ? 3 : 4;
  if (frame[0] != '>') frame.remove_prefix(1);
  if (frame.size() <= tail) return true;
  const std::size_t covered = frame.size() - tail;
  return frame.substr(covered, 2) != SpaBusV25CheckSum(frame.substr(0, covered));
}

void Show(const Port& port, std::string_view text) {
  WatchDataPutDispBuf(port.commid, kWatchReceived, text.data(), static_cast<int>(text.size()));
}

void DropNoise(Port& port) {
  if (port.held.empty()) return;
  Show(port, port.held);
  SioParam[port.commid].ErrMsgNum += port.held.size();
  port.held.clear();
}

void Take(Port& port, std::string_view frame) {
  const bool forwarding = port.m_psVelox->PortType == PORT_FORWARDING;
  const bool bad = CheckSpaBusV25SumError(frame);
  Show(port, frame);
  if (bad && !forwarding) return kit::CountBadFrame(port.commid, static_cast<int>(frame.size()));
  // The closing LF is used up with an accepted frame. After a bad one it stays in `before`, as it
  // may be the LF that opens the next reply.
  port.before = 0;
  if (frame[0] == '>') return;
  kit::CountGoodFrame(port.commid);
  if (forwarding) kit::Answered(port.commid);
  // On a forwarding port a reply with a ">" inside gets this fixed line and isn't processed.
  // Frames with a wrong sum come this far there, too, hence the second test below.
  if (forwarding && frame.find('>') != std::string_view::npos)
    protection::Queue(port.commid, kit::kPoll, {}, BytesOf("\n<1A:76\r\n"));
  else if (!bad)
    SpaBusV25PortDataProcess(port, frame);
}

void Hear(Port& port, char c) {
  std::string& held = port.held;
  // Whatever its LF seemed to belong to, a reply begins here.
  if (std::exchange(port.before, c) == '\n' && c == '<' && held != "\n") {
    // That LF opens the new reply, so it isn't counted among the noise.
    if (held.ends_with('\n')) held.pop_back();
    DropNoise(port);
    held = "\n";
  }
  if (!held.empty() && !IsStart(held[0]) && IsStart(c)) DropNoise(port);
  held += c;
  if (!IsStart(held[0])) {
    if (held.size() > kLongestNoise) DropNoise(port);
  } else if (IsWhole(held)) {
    Take(port, held);
    held.clear();
  } else if (held.size() >= kLongestFrame) {
    // A frame that never ends is given up here, or the buffer would grow without limit.
    kit::CountBadFrame(port.commid, 0);
    held.clear();
  }
}

}  // namespace

// An XOR of the characters: for "<1A:" 3C, 31, 41 and 3A give 76. Line breaks and their "&" are
// left out, so a frame has the same sum however it is broken.
std::string SpaBusV25CheckSum(std::string_view text) {
  int sum = 0;
  for (const char c : text)
    if (c != '\n' && c != '\r' && c != '&') sum ^= c;
  return Format("%02X", sum);
}

// Channel 2, kind V, first 12 and count 3 give "2V12/14". Channel 0 isn't written, and a single
// number has no slash.
std::string Address(const Range& range) {
  std::string text = range.channel > 0 ? std::to_string(range.channel) : "";
  text += range.kind + std::to_string(range.first);
  return range.count > 1 ? text + "/" + std::to_string(range.first + range.count - 1) : text;
}

// Address 1 and "RL" give ">1RL:2B" and CR.
std::string Framed(int address, const std::string& body) {
  const std::string text = ">" + std::to_string(address) + body + ":";
  return text + SpaBusV25CheckSum(text) + "\r";
}

bool Send(const Port& port, int address, const std::string& body, const Errand& errand,
          kit::Buffer buffer, WORD pause) {
  // A template that leaves a letter out leaves a zero in the text.
  if (address < 0 || address > 999 || body.find('\0') != std::string::npos) return false;
  return protection::Queue(port.commid, buffer, errand, BytesOf(Framed(address, body)), pause);
}

}  // namespace spabus

void SpaBusV25RecvData(int commid, unsigned char* buf, int len) {
  auto* port = protection::BlockOf<spabus::Port>(commid);
  if (port == nullptr || !protection::Listens(commid)) return;
  // What is held and the last character stay in the port between calls, so a frame may arrive in
  // pieces.
  for (int i = 0; i < len; ++i) spabus::Hear(*port, static_cast<char>(buf[i]));
}
