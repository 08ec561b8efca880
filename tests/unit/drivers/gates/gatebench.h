// Gate ports on the bench, and their conversations as texts.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "base/paths.h"
#include "drivers/gates/port.h"
#include "drivers/gates/terminal/registry.h"
#include "records/state.h"
#include "support/portbench.h"

using Texts = std::vector<std::string>;
inline const std::string kApi = "/api/ElectronicCouplet";

// Its conversion to BenchPort writes the settings line, so a test names just what differs.
// GateLine{2, false, 0} at port 0 has port 1 as its peer, since ports count from 0 and peers from
// 1.
struct GateLine {
  int peer = 0;  // from 1
  bool forwarding = false;
  int version = -1;                   // none: CPSB
  std::string periods = "0,0,0,0,0";  // key, heartbeat, entry, exit, and persons if it has them
  int gates = 1;

  operator BenchPort() const {
    const bool smzzj = version >= 0;
    // CPSB has no period for persons, so the last one is cut off: "0,0,0,0,0" goes in as
    // "0,0,0,0". The version field is left out there too.
    std::string text = "0,0,,," + std::to_string(peer) + ",h,1," +
                       (smzzj ? periods : periods.substr(0, periods.rfind(','))) + ",R1,x,1," +
                       kApi + (smzzj ? "," + std::to_string(version) : "") + "," +
                       std::to_string(gates);
    for (int i = 1; i <= gates; ++i) {
      const std::string n = std::to_string(i);
      // The literal is split before A1 because a hex escape swallows every hex digit after it. PI
      // and PO carry no index, so two gates of one line share these names, unlike I1 and I2.
      text += ",I" + n + ",0,O" + n + ",1" + (smzzj ? ",PI,0,PO,1" : "") +
              ",r,\xBE\xA9"
              "A1,3,0,t,0,in.jpg,r,end,0,1,t,0,out.jpg" +
              (smzzj ? ",r,5,u1,\xD5\xC5,0,t,0,p.jpg" : "");
    }
    return {.protocol = smzzj ? "CPSBANDSMZZJ" : "CPSB",
            .settings = text + ",end",
            .forwarding = forwarding,
            .link = forwarding ? "80,10.0.0.9,3,0,0.0.0.0,0" : "81,10.0.0.1,2,0,0.0.0.0,0",
            .retry = 2};
  }
};

class GateBench : public PortBench {
 public:
  explicit GateBench(std::vector<BenchPort> ports) : PortBench(std::move(ports)) {}

  static gates::Port& port(int commid = 0) { return *gates::PortOf(commid); }
  void say(const std::string& text, int commid = 0) {
    receive(std::vector<BYTE>(text.begin(), text.end()), commid);
  }
  void get(const std::string& target) { say("GET " + kApi + target + " HTTP/1.1\r\n\r\n"); }
  void post(const std::string& target, const std::string& body) {
    say("POST " + kApi + target + " HTTP/1.1\r\n" + Sized(body));
  }
  void reply(const std::string& body, int commid, int status = 200) {
    say("HTTP/1.1 " + std::to_string(status) + " X\r\n" + Sized(body), commid);
  }
  // As most platforms do it. The port calls again.
  void replyAndClose(const std::string& body, int commid) {
    say("HTTP/1.1 200 OK\r\nConnection: close\r\n" + Sized(body), commid);
    hangUp(commid);
  }
  // The 60 ms let the port notice the loss before the new connection is there.
  void hangUp(int commid) {
    close(commid);
    run(60ms);
    open(commid);
  }

  // The next thing that the port sends within that time; a new id and a time are masked.
  std::string next(int commid = 0, std::chrono::milliseconds within = 90ms) {
    // Looks once before any time passes, then after each 10 ms: 90 ms give up to nine steps.
    // Silence gives an empty text.
    std::string hex = sent(commid);
    for (; hex.empty() && within > 0ms; within -= 10ms, hex = sent(commid)) run(10ms);
    const std::vector<BYTE> bytes = FromHex(hex);
    std::string text(bytes.begin(), bytes.end());
    // The key with its quotes and colon has 11 characters, and the id is masked only if exactly 32
    // upper-case hex digits follow.
    const std::size_t id = text.find("RecordId\":\"");
    if (id != text.npos && text.find_first_not_of("0123456789ABCDEF", id + 11) == id + 43)
      text.replace(id + 11, 32, "ID");
    // The time stands behind the day and is replaced first, so that the day's position still
    // holds. It starts two characters before the first colon.
    if (const std::size_t day = text.find("2024-03-01"); day != text.npos)
      text.replace(text.find(':', day) - 2, 8, "TIME").replace(day, 10, "DAY");
    return text;
  }
  // Silence gives "nothing", so that a test can tell it from an answer whose body is empty.
  std::string nextBody(int commid = 0, std::chrono::milliseconds within = 90ms) {
    const std::string text = next(commid, within);
    return text.empty() ? "nothing" : text.substr(text.find("\r\n\r\n") + 4);
  }

  static std::string file(const std::string& path) {
    return (std::ostringstream() << std::ifstream(FilePath(path)).rdbuf()).str();
  }
  // Of the registered gates.
  static std::string list(const std::string& path) {
    // The lists are written in the background, after the terminal has its answer. Without this
    // wait a test could read the old file.
    gates::FinishGateLists();
    return file(path);
  }
  static void write(const std::string& path, const std::string& text) {
    std::filesystem::create_directories(std::filesystem::path(FilePath(path)).parent_path());
    std::ofstream(FilePath(path)) << text;
  }

 private:
  // Counts bytes, not characters, as HTTP wants it for the Chinese texts.
  static std::string Sized(const std::string& body) {
    return "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
  }
};

// "GET /api/ElectronicCouplet/gsk?a=1 HTTP/1.1 ..." gives "/gsk?a=1".
inline std::string Target(const std::string& request) {
  const std::size_t start = request.find(kApi);
  if (start == request.npos) return "nothing";
  return request.substr(start + kApi.size(), request.find(" HTTP/") - start - kApi.size());
}

// Has 45 bytes. Its Content is what a port keeps as the key after a /gsk, so tests look for "K"
// there.
inline const std::string kAccepted = R"({"Code":"00000","Message":null,"Content":"K"})";
