// The far end of a DNP3 line: it speaks and hears user data, and checks the frames around it
// by itself.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "base/bytes.h"
#include "support/portbench.h"

// Bit by bit, as the protocol defines it.
inline WORD Crc(const BYTE* bytes, std::size_t count) {
  WORD crc = 0;
  for (std::size_t i = 0; i < count; ++i) {
    crc ^= bytes[i];
    for (int bit = 0; bit < 8; ++bit) crc = static_cast<WORD>(crc >> 1 ^ (crc & 1 ? 0xA6BC : 0));
  }
  return static_cast<WORD>(~crc);
}

inline std::vector<BYTE> LinkFrame(BYTE control, WORD to, WORD from,
                                   const std::vector<BYTE>& data) {
  std::vector<BYTE> frame(400);
  ByteWriter out(frame);
  out.u8(5).u8(0x64).u8(static_cast<BYTE>(5 + data.size())).u8(control).u16le(to).u16le(from);
  out.u16le(Crc(frame.data(), 8));
  for (std::size_t at = 0; at < data.size(); at += 16) {
    const std::size_t part = std::min<std::size_t>(16, data.size() - at);
    out.bytes(data.data() + at, part).u16le(Crc(data.data() + at, part));
  }
  frame.resize(out.size());
  return frame;
}

class Dnp3Line {
 public:
  // `user`: the control byte of its user data, C4 for a master and 44 for an outstation.
  Dnp3Line(PortBench& bench, int commid, WORD own, WORD peer, BYTE user)
      : bench_(bench), commid_(commid), own_(own), peer_(peer), user_(user) {}

  void link(BYTE control) {
    bench_.receive(LinkFrame(control, peer_, own_, {}), commid_);
    if (control == kReset) heard_ = 0;
  }
  // User data as it stands, with its transport byte.
  void piece(const std::vector<BYTE>& data) {
    bench_.receive(LinkFrame(user_, peer_, own_, data), commid_);
  }
  void piece(std::string_view hex) { piece(FromHex(hex)); }
  // A fragment, in as many pieces as it needs.
  void say(const std::vector<BYTE>& fragment) {
    for (std::size_t at = 0; at < fragment.size(); at += 249) {
      const std::size_t end = std::min(at + 249, fragment.size());
      std::vector<BYTE> data{static_cast<BYTE>((at == 0 ? 0x40 : 0) |
                                               (end == fragment.size() ? 0x80 : 0) | transport_)};
      transport_ = (transport_ + 1) & 0x3F;
      data.insert(data.end(), fragment.begin() + at, fragment.begin() + end);
      piece(data);
    }
  }
  void say(std::string_view hex) { say(FromHex(hex)); }

  // What was sent since the last call: fragments in hex, and the control bytes of frames
  // without data, as "C0 01 3C 02 06 | link 00".
  std::string heard() {
    std::string text;
    for (const std::vector<BYTE>& fragment : fragments())
      text += (text.empty() ? "" : " | ") + (fragment[0] == kLink ? "link " : std::string()) +
              ToHex(fragment.data() + 1, fragment.size() - 1);
    return text;
  }
  // The same as bytes, each behind a byte that tells kLink from kData.
  enum : BYTE { kData, kLink };
  std::vector<std::vector<BYTE>> fragments() {
    std::vector<std::vector<BYTE>> all;
    const std::string sent = bench_.sent(commid_);
    for (std::size_t at = 0; at < sent.size();) {
      const std::size_t end = std::min(sent.find('|', at), sent.size());
      add(all, FromHex(sent.substr(at, end - at)));
      at = end + 1;
    }
    return all;
  }

 private:
  void add(std::vector<std::vector<BYTE>>& all, const std::vector<BYTE>& frame) {
    std::vector<BYTE> data;
    for (std::size_t at = 10; at < frame.size(); at += 18)
      data.insert(data.end(), frame.begin() + at,
                  frame.begin() + std::min(at + 16, frame.size() - 2));
    EXPECT_EQ(frame, LinkFrame(frame.at(3), own_, peer_, data))
        << "a frame that is wrong in itself";
    if (frame[3] == kReset) heard_ = 0;
    if (data.empty()) return all.push_back({kLink, frame[3]});
    EXPECT_EQ(data[0] & 0x3F, heard_) << "transport sequence";
    heard_ = (data[0] + 1) & 0x3F;
    if (data[0] & 0x40) all.push_back({kData});
    all.back().insert(all.back().end(), data.begin() + 1, data.end());
  }

  static constexpr BYTE kReset = 0xC0;  // both sides count anew

  PortBench& bench_;
  int commid_;
  WORD own_, peer_;
  BYTE user_;
  int transport_ = 0;
  int heard_ = 0;
};

// The items of a peer on the port's line, and what may differ.
struct PeerItems {
  int address = 1;
  int pulseCounters = 0;                     // freeze them before reading
  std::string control = "12,1,1,0,2,0,0,0";  // group, variation, mode, delay, relay, pulses, order
  int eventsSetStates = 1;
  int eightHours = 0;
  double askTime = 0;
  std::string starts = "1,1,1,1";
  int version = 0;
  std::string polls = "0,0,0,0";  // how many, then group, variation, seconds

  std::string text() const {
    return std::to_string(address) + "," + std::to_string(pulseCounters) + ",0," + control + "," +
           std::to_string(eventsSetStates) + "," + std::to_string(eightHours) + "," +
           std::to_string(askTime) + ",1,0," + starts + "," + std::to_string(version) + "," + polls;
  }
};

// Port items: status port and point, own address, seconds of rest, peers.
inline std::string Settings(int own, const std::vector<PeerItems>& peers,
                            const std::string& status = "0,0", double rest = 30) {
  std::string text = status + "," + std::to_string(own) + "," + std::to_string(rest) + "," +
                     std::to_string(peers.size());
  for (const PeerItems& peer : peers) text += "," + peer.text();
  return text + ",end";
}
