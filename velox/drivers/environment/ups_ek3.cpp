// UPS_EK3: one uninterruptible power supply that answers four queries with a line each.
//
// Four queries go round, one at a time. A reply doesn't say which it answers: it is read as the
// answer to the last one, unless it comes too late. The plain set has its values in fixed columns,
// the prefixed set between commas, behind five characters and before two of a check.
//
//     QBV       (026.5 02 01 068 255
//     ^P004QBV  ^D0202405,2398,068,255xx
#include <algorithm>
#include <cmath>
#include <vector>

#include "base/debugtext.h"
#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/devices/exchange.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/line/collector.h"
#include "driverkit/line/frame.h"
#include "driverkit/line/lineecho.h"
#include "driverkit/points/image.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

const char* const gpStrUPS_EK3ConfigInfo[4] = {
    "*******UPS_EK3规约开始*******", " 装置型号(最多30个字节)=", "*******UPS_EK3规约结束*******",
    ""};

namespace {

constexpr std::size_t kLongestLine = 300, kShortestLine = 11;  // with the CR
constexpr std::size_t kPrefix = 5, kSuffix = 2;

struct Field {
  std::size_t first, last;  // columns
  bool integer = false;
};
// clang-format off
constexpr Field kStatusFields[] = {{1, 5}, {7, 10}, {12, 16}, {18, 21, true}, {23, 27}, {29, 31},
                                   {33, 37}, {39, 43}, {45, 49}, {51, 55}, {57, 61}};
constexpr Field kBatteryFields[] = {{1, 5}, {7, 8}, {10, 11}, {13, 15, true}, {17, 19}};
constexpr Field kPhaseFields[] = {{1, 5}, {7, 11}, {13, 17}, {19, 23, true}, {25, 29}, {31, 33}};
// clang-format on

// The reply to the first query ends with the flags.
constexpr std::size_t kFlagsColumn = 63, kPlainFlags = 12;
constexpr std::size_t kFlagsItem = 19, kPrefixedFlags = 11;

struct Query {
  std::string_view text;
  int firstPoint;
  std::span<const Field> fields = {};
};
constexpr int kQueries = 4;
constexpr Query kPlain[kQueries] = {{"QGS\r", 0, kStatusFields},
                                    {"QBV\r", 11, kBatteryFields},
                                    {"Q3PV\r", 16, kPhaseFields},
                                    {"Q3OV\r", 22, kPhaseFields}};
constexpr Query kPrefixed[kQueries] = {
    {"^P005Q3GS\r", 0}, {"^P004QBV\r", 19}, {"^P004Q3Y\r", 27}, {"^P005Q3LD\r", 34}};

struct UPS_EK3PORTDEF {
  kit::RollCall roll;
  bool prefixed = false;

  kit::DeviceWatch watch;
  kit::Exchange exchange{true};
  kit::LineEcho echo;
  int m_iSendCmdIdx = 0;
  int m_iSendQuence = 0;
  std::string line;       // without its CR; empty between lines
  bool skipping = false;  // the last byte was noise

  const Query& query(int index) const { return (prefixed ? kPrefixed : kPlain)[index]; }
};
using Port = UPS_EK3PORTDEF;

void StoreValue(int commid, int point, std::string_view text, bool integer = false) {
  // The supply shows ---.- where it has nothing to tell.
  if (text.find_first_of("0123456789") == text.npos)
    return kit::MarkInvalid(commid, PNT_AI, point, 1);
  const kit::Item item{text, true};
  const auto value = static_cast<float>(integer ? item.number() : item.decimal());
  if (std::isfinite(value)) kit::WriteValue(commid, PNT_AI, point, value);
}

void StoreFlags(int commid, std::string_view flags) {
  const int count = static_cast<int>(flags.size());
  for (int i = 0; i < count; ++i) kit::WriteState(commid, i, flags[i] >= '1' && flags[i] <= '9');
}

void StoreColumns(int commid, const Port& port, std::string_view line) {
  const Query& query = port.query(port.m_iSendCmdIdx);
  int point = query.firstPoint;
  for (const Field& field : query.fields) {
    if (field.first >= line.size()) return;
    StoreValue(commid, point++, line.substr(field.first, field.last - field.first + 1),
               field.integer);
  }
  if (port.m_iSendCmdIdx == 0 && line.size() > kFlagsColumn)
    StoreFlags(commid, line.substr(kFlagsColumn, kPlainFlags));
}

// An empty item has no place: the next one moves up.
void StoreItems(int commid, const Port& port, std::string_view line) {
  kit::Items items(line.substr(kPrefix, line.size() - kPrefix - kSuffix));
  const int first = port.query(port.m_iSendCmdIdx).firstPoint;
  int place = 0;
  while (const kit::Item item = items.next()) {
    if (item.empty()) continue;
    if (port.m_iSendCmdIdx == 0 && place == kFlagsItem)
      return StoreFlags(commid, item.cut(kPrefixedFlags));
    StoreValue(commid, first + place++, item.text);
  }
}

void UPS_EK3PortDataProcess(int commid, Port& port, std::string_view line) {
  // Noise may have looked like a start, and would shift every column. A check may look so too.
  if (line.size() > kSuffix)
    if (const auto start = line.find_last_of("(^", line.size() - kSuffix - 1); start != line.npos)
      line.remove_prefix(start);
  if (line.size() + 1 < kShortestLine) return DebugPrint("UPS response error");
  port.roll.answered(TimeEx2(), 0, port.watch);
  port.prefixed ? StoreItems(commid, port, line) : StoreColumns(commid, port, line);
}

void Take(int commid, Port& port, char c) {
  std::string& line = port.line;
  if (line.empty()) {
    const bool starts = c == '(' || c == '^' || (c == '#' && !port.skipping);
    port.skipping = !starts && !port.skipping;
    if (starts) line = c;
    return;
  }
  line += c;
  if (c == '\r') {
    WatchDataPutDispBuf(commid, kWatchReceived, line.data(), static_cast<int>(line.size()));
    const auto use = [&] {
      const auto storing = kit::BroughtBy(commid, 0).by(port.m_iSendCmdIdx);
      UPS_EK3PortDataProcess(commid, port, {line.data(), line.size() - 1});
      kit::Answered(commid);
    };
    // A prefixed query looks like a line, and so does its copy when it is spoilt.
    const bool own = port.echo.isOwn(kit::BytesOf(line)) || port.echo.isSpoilt();
    if (!own && !port.exchange.hears(commid, {}, TimeEx2(), use)) use();
    line.clear();
  } else if (line.size() == kLongestLine) {
    kit::CountBadFrame(commid, kLongestLine);
    line.clear();
  }
}

// The supply as the roll call wants it.
struct Supply {
  Port& port;

  int devices() const { return 1; }
  kit::DeviceWatch& watch(int) const { return port.watch; }
};

void FindNextUPS_EK3Command(int commid, Port& port, double now) {
  const bool asks = port.roll.call(commid, now, Supply{port});
  if (!asks || !CheckPollCmdBufEmpty(commid)) return;
  kit::Queue(commid, kit::kPoll, {port.m_iSendQuence},
             kit::BytesOf(port.query(port.m_iSendQuence).text));
  port.m_iSendQuence = (port.m_iSendQuence + 1) % kQueries;
  port.roll.asked(now, 0, port.watch);
}

}  // namespace

void UPS_EK3ReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->roll.status = kit::StatusPoints::Read(items);
  port->roll.offline = items.next().decimal(180);
  items.skip(1);  // the off time: not used
  port->prefixed = items.next().number() != 0;
}

void UPS_EK3RecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  if (GetFendTxdFlag() <= 0) {
    SioParam[commid].Status = 0;
    port->exchange.drop();  // the twin asks now
    return;
  }
  for (int i = 0; i < len; ++i) Take(commid, *port, static_cast<char>(buf[i]));
}

void UPS_EK3Timer(int commid) {
  static constexpr kit::SenderRules kRules{.tag = 1, .shortest = 2, .countTimeouts = true};
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  if (!kit::Forwards(commid)) FindNextUPS_EK3Command(commid, *port, now);
  kit::SendNext(commid, now, kRules, [&](kit::Command& command, ByteWriter& line) {
    if (command.tag[0] >= kQueries) return;
    port->m_iSendCmdIdx = command.tag[0];
    port->exchange.leaves(commid, command,
                          {.device = 0, .request = port->m_iSendCmdIdx, .reads = true}, now,
                          port->roll.offline);
    if (command.quiet == 0) port->echo.left(command.frame, true);
    port->line.clear();
    port->skipping = false;
    line.bytes(command.frame);
  });
}

void UPS_EK3YkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}
void UPS_EK3Exit(int commid) { kit::DeleteBlock<Port>(commid); }

extern constinit const FUNCTION_CALL UPS_EK3Driver = {
    .Account = "UPS_EK3 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrUPS_EK3ConfigInfo,
    .ReadProtocolConfig = UPS_EK3ReadProtocolConfig,
    .RecvData = UPS_EK3RecvData,
    .Timer = UPS_EK3Timer,
    .YkYtProcess = UPS_EK3YkYtProcess,
    .ProtocolExit = UPS_EK3Exit,
};
