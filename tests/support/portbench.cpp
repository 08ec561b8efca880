/*
 * Runs the gateway's port loop within a test, on a clock that moves only when told and with frames
 * as hex text. The constructor turns the BenchPort records into a config text, packs it into an
 * archive under a temporary root and lets the gateway's own reader load it. After that run()
 * passes time and receive() fills a port's receive buffer, and both move the frames that drivers
 * have queued into sent_, which sent() empties. All this works on global state, so there can be
 * one bench at a time, and the destructor undoes the setup.
 */
#include "support/portbench.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <stdexcept>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/paths.h"
#include "base/text/text.h"
#include "base/time/xtime.h"
#include "config/config.h"
#include "functioncall.h"
#include "point/pointimage.h"
#include "port/iopass.h"
#include "port/portqueue.h"
#include "port/switchover.h"
#include "process/drivercalls.h"
#include "records/offlinedata.h"
#include "records/state.h"
#include "route/askers.h"

namespace {

constexpr double kBenchStart = 1709280000;  // 2024-03-01 08:00:00 UTC

// The living bench, or null. The callback in ToolSink captures nothing and finds its bench through
// this.
PortBench* bench;

constexpr WORD kSiteSerialPorts = 39;

// A count of 0 leaves the whole group out. "1,1,," with 5 gives "1,1,,5,".
std::string Count(const char* items, int count) {
  return count > 0 ? items + std::to_string(count) + "," : "";
}

// One group for each table, everything at its default.
std::string Points(const BenchPort& port) {
  std::string text;
  if (port.forwarding) {
    text = Count("1,1,,", port.analogs) + Count("1,1,0,", port.digitals);
    if (port.digitals > 0) text += Count("1,", port.controls);
    text +=
        Count("1,1,,", port.counters) + Count("1,1,,", port.sams) + Count("1,1,,0,1,,", port.fixes);
  } else {
    text = Count("1,,,,,,,0,,,,,", port.analogs);  // no dead band
    if (port.digitals > 0) text += Count("1,0,", port.controls);
    text += Count(",,,,,,,,,", port.counters) + Count(",,,,,,,,,", port.sams) +
            Count(",0,1,,,,,,", port.fixes);
  }
  // Two set points give "AOCTRL,2,1,0,2,0," or, on a forwarding port, "AOCTRL,2,1,2,".
  if (port.setpoints > 0 && port.analogs > 0) {
    text += "AOCTRL," + std::to_string(port.setpoints) + ",";
    for (int i = 1; i <= port.setpoints; ++i)
      text += std::to_string(i) + (port.forwarding ? "," : ",0,");
  }
  return text;
}

std::string Lines(int commid, const BenchPort& port) {
  std::string text = "portbegin," + std::to_string(commid + 1) + ",";
  text += port.link.empty() ? "9600,N,8,1,0,0,,1,0,0,0" : port.link;
  text += "," + port.protocol + "," + port.pair + ",";
  // Controls count as 0 without digitals, just as Points() then writes no group for them. The two
  // must agree.
  for (int count :
       {port.analogs, port.digitals, port.counters, port.sams,
        port.digitals > 0 ? port.controls : 0, port.fixes, port.fixes > 0 ? 1 : 0, 0, port.retry})
    text += "," + std::to_string(count);
  text += "," + std::to_string(port.retryTime) + "," + std::to_string(port.waitTime) + "," +
          (port.forwarding ? "1" : "0") + "," + std::to_string(port.checkTime) +
          ",,60,0,0,0,0,end\r\n";
  // Points() ends its groups with a comma already; a test's own text gets one here.
  text += "measurebegin," + (port.points.empty() ? Points(port) : port.points + ",") + "end\r\n";
  if (!port.names.empty()) text += "pidnamebegin," + port.names + ",end\r\n";
  if (!port.settings.empty()) text += "protocolbegin," + port.settings + "\r\n";
  return text;
}

void WriteFile(const std::filesystem::path& path, const std::string& content) {
  std::filesystem::create_directories(path.parent_path());
  std::ofstream(path, std::ios::binary) << content;
}

// While the ports close, which takes two lines for each of 128. A failure would drown in them.
class SilentConsole {
 public:
  // The first flush sends earlier output to the real console before the switch. The destructor's
  // flush drops what was buffered in between, which would otherwise show up after the switch back.
  SilentConsole() {
    std::fflush(stdout);
    const int nowhere = ::open("/dev/null", O_WRONLY | O_CLOEXEC);
    ::dup2(nowhere, STDOUT_FILENO);
    ::close(nowhere);
  }
  ~SilentConsole() {
    std::fflush(stdout);
    ::dup2(console_, STDOUT_FILENO);
    ::close(console_);
  }
  SilentConsole(const SilentConsole&) = delete;
  SilentConsole& operator=(const SilentConsole&) = delete;

 private:
  // Initialized before the constructor's body runs, so it still refers to the real console.
  int console_ = ::dup(STDOUT_FILENO);
};

}  // namespace

PortBench::PortBench(std::string protocol, std::string settings, Files files)
    : PortBench({BenchPort{.protocol = std::move(protocol), .settings = std::move(settings)}},
                std::move(files)) {}

PortBench::PortBench(std::vector<BenchPort> ports, Files files)
    : table_(FunctionCall, FunctionCall + kDriverRows) {
  if (bench) throw std::logic_error("one bench at a time");
  bench = this;
  char folder[] = "/tmp/bench-XXXXXX";
  if (!::mkdtemp(folder)) throw std::runtime_error("no folder for the bench");
  root_ = folder;
  SetPathRoot(folder);
  SetTestClock(kBenchStart);

  ResetSharedState();
  ForgetControls();
  FunCallPtr = table_.data();
  std::string config = "configbegin,128" + std::string(24, ',') + "V2.07,0,end\r\n";
  for (std::size_t i = 0; i < ports.size(); ++i) {
    if (ports[i].driver) {
      FUNCTION_CALL& row = table_[GetPortProtocolIdx(ports[i].protocol.c_str())];
      // The row keeps its own name whatever the test's driver carries, because the config refers
      // to the protocol by it.
      const char* name = row.ProtocolName;
      row = *ports[i].driver;
      row.ProtocolName = name;
    }
    // Serial ports come first.
    if (ports[i].link.empty()) MaxSerialPortNum = static_cast<WORD>(i + 1);
    config += Lines(static_cast<int>(i), ports[i]);
  }
  if (ports.empty()) MaxSerialPortNum = kSiteSerialPorts;
  // A config.ini among the test's files wins over the generated one.
  files.try_emplace("config.ini", config);
  WriteFile(FilePath(paths::kArchive), PackArchive(files));
  std::filesystem::create_directories(FilePath(paths::kAppFolder));

  // Needs the path root, the driver table and the archive in place. The ports can be opened only
  // afterwards, when ValidPort is filled.
  ReadPortConfigInfoInVelox(128);
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = DsDedurizuvu.FendMsg.SendTxdDataFlag[1] = 1;
  ToolSink.Message = [](BYTE port, WORD command, const void* data, int len, int session, int) {
    const BYTE* bytes = static_cast<const BYTE*>(data);
    // Messages without data or for another session are dropped. The bytes are copied, so the
    // record doesn't depend on the sender's buffer.
    if (session == 0 && len > 0)
      bench->toolMessages.push_back({port, command, {bytes, bytes + len}});
  };
  for (int i = 0; i < iValidPortNum; ++i) open(ValidPort[i]);
}

PortBench::~PortBench() {
  {
    // The ports close first, while the driver table, the clock and the folder are still there.
    const SilentConsole silent;
    CloseAllPort();
  }
  ReleaseOfflineData();
  ToolSink = {};
  LeaveIoPasses();
  ResetSharedState();
  // table_ goes away with the bench, so nothing may point to it any longer.
  FunCallPtr = nullptr;
  SetTestClock(-1);
  SetPathRoot("");
  std::error_code ignored;
  // With an error code this doesn't throw, which in a destructor would end the program.
  std::filesystem::remove_all(root_, ignored);
  bench = nullptr;
}

void PortBench::run(std::chrono::milliseconds time) {
  // A part of a turn counts as a whole one: 25 ms make three turns.
  for (auto done = 0ms; done < time; done += 10ms) {
    AdvanceTestClock(0.01);
    PortRecvDataProcess();
    provCal();
    // turn_ lives on between calls, so three runs of 10 ms reach the timers once, just as one run
    // of 30 ms does.
    if (++turn_ % 3 == 0) {
      TimerProc();
      AlterPortSel();
    }
    if (GetGiCheckTimeOk()) SystemRtuTime();
    collect();
  }
}

void PortBench::collect() {
  for (int i = 0; i < iValidPortNum; ++i) {
    const int commid = ValidPort[i];
    // The head is read anew each time, because DelNode ends the life of the frame just copied.
    while (const WR_DATA* frame = SioParam[commid].WriteData) {
      sent_[commid].push_back(ToHex(frame->MsgData, frame->MsgLen));
      DelNode(commid);
    }
  }
}

std::string PortBench::sent(int commid) {
  // Picks up frames that were queued outside run() and receive() too.
  collect();
  std::string text;
  for (const std::string& frame : sent_[commid]) text += (text.empty() ? "" : " | ") + frame;
  sent_[commid].clear();
  return text;
}

void PortBench::receive(std::string_view hex, int commid) { receive(FromHex(hex), commid); }

void PortBench::receive(const std::vector<BYTE>& bytes, int commid) {
  // Longer input goes in pieces of at most kRingBytes, each processed before the next overwrites
  // the buffer. The clock stands still and no timers run meanwhile.
  for (std::size_t at = 0; at < bytes.size(); at += kRingBytes) {
    const std::size_t part = std::min<std::size_t>(bytes.size() - at, kRingBytes);
    SIO_PARAM_DEF& port = SioParam[commid];
    port.RecvBuf.MsgCnt = static_cast<int>(part);
    std::memcpy(port.RecvBuf.MsgData, bytes.data() + at, part);
    PortRecvDataProcess();
    collect();
  }
}

void PortBench::close(int commid) { SioParam[commid].OpenFlag = 0; }
void PortBench::open(int commid) { SioParam[commid].OpenFlag = kPortOpen; }

namespace {

template <class Point>
Point Read(int commid, int point, PNT_KIND kind) {
  Point record{};
  // Throws, so that a mistyped point number doesn't pass for a point that reads 0.
  if (!GetPntMsg(commid, point, &record, kind, PNT_ALL))
    throw std::out_of_range("no point " + std::to_string(point) + " on port " +
                            std::to_string(commid));
  return record;
}

template <class Point>
void Write(int commid, int point, Point record, PNT_KIND kind, PNT_ATTR value) {
  // Each call names one attribute, so the state and the value take two.
  SetPntMsg(commid, point, &record, kind, PNT_STATE);
  SetPntMsg(commid, point, &record, kind, value);
}

}  // namespace

AI_DEF PortBench::ai(int point, int commid) const { return Read<AI_DEF>(commid, point, PNT_AI); }
DI_DEF PortBench::di(int point, int commid) const { return Read<DI_DEF>(commid, point, PNT_DI); }
PI_DEF PortBench::pi(int point, int commid) const { return Read<PI_DEF>(commid, point, PNT_PI); }

void PortBench::setAnalog(int point, float value, int commid) {
  AI_DEF record{};
  record.AiState = 1;
  record.EuValue = value;
  Write(commid, point, record, PNT_AI, PNT_EU_VALUE);
}
void PortBench::setDigital(int point, int status, int commid) {
  DI_DEF record{};
  record.DiState = 1;
  record.Status = static_cast<BYTE>(status);
  Write(commid, point, record, PNT_DI, PNT_STATUS);
}
void PortBench::setCounter(int point, float value, int commid) {
  PI_DEF record{};
  record.PiState = 1;
  record.EuValue = value;
  Write(commid, point, record, PNT_PI, PNT_EU_VALUE);
}

std::vector<BYTE> FromHex(std::string_view hex) {
  const auto digit = [](char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    return -1;
  };
  std::vector<BYTE> bytes;
  int high = -1;
  for (char c : hex) {
    const int value = digit(c);
    // Skipping doesn't end a byte: "6 8" is still 0x68. But "0x68" has three digits, gives 06 and
    // then fails for the 8 left over.
    if (value < 0) continue;  // blanks and separators
    if (high < 0) {
      high = value;
    } else {
      bytes.push_back(static_cast<BYTE>(high << 4 | value));
      high = -1;
    }
  }
  if (high >= 0) throw std::invalid_argument("half a byte in: " + std::string(hex));
  return bytes;
}

std::string ToHex(const BYTE* bytes, std::size_t count) {
  static constexpr char digits[] = "0123456789ABCDEF";
  std::string text;
  for (std::size_t i = 0; i < count; ++i) {
    if (i) text += ' ';
    text += digits[bytes[i] >> 4];
    text += digits[bytes[i] & 15];
  }
  return text;
}

std::string PackArchive(const PortBench::Files& files) {
  std::string archive;
  // Four bytes, highest first: 300 becomes 00 00 01 2C.
  const auto number = [&archive](std::size_t value) {
    for (int shift : {24, 16, 8, 0}) archive += static_cast<char>(value >> shift);
  };
  number(files.size());
  number(8);
  for (const auto& [name, content] : files) {
    // For "config.ini" with 100 bytes of content the three numbers are 111, 23 and 11. The first
    // counts name, closing zero and content; the second is where the content begins, counted from
    // the start of the entry, whose numbers take 12 bytes; the third is the name with its zero.
    number(name.size() + 1 + content.size());
    number(12 + name.size() + 1);
    number(name.size() + 1);
    archive += name + '\0' + content;
  }
  return archive;
}
