// TRDP: the process data that the train networks of vehicles send (IEC 61375-2-3). It only listens.
//
// A message is a header of 40 bytes with a CRC-32 of its own, and a data set padded to a multiple
// of four. The data has no check, so all trust lies in the header.
#include "driverkit/devices/schedule.h"
#include "driverkit/line/frame.h"
#include "driverkit/points/image.h"
#include "driverkit/setup/block.h"
#include "drivers/rail/railport.h"
#include "drivers/rail/trdp/port.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

// Cuts the received bytes into whole messages and hands each one to the data set handler whose
// configured comId it carries. TRDPReadProtocolConfig makes the Port that the other entry points
// work on; without it they do nothing. TRDPRecvData feeds the Port's collector, where LengthOf
// decides whether a message starts here and how long it is, and Dispatch picks the handler.
// TRDPTimer watches for silence and sends what is queued.
const char* const gpStrTRDPConfigInfo[1] = {""};

namespace {

using namespace trdp;
using kit::Bytes;
using kit::Collector;

constexpr BYTE kMark[] = {0x01, 0x00, 'P', 'd'};  // the version, and "process data"
// Places in the header. The CRC stands last and covers the 36 bytes before it.
constexpr std::size_t kMarkAt = 4, kComIdAt = 8, kLengthAt = 20, kCrcAt = 36;
constexpr double kOfflineTime = 30;
constexpr kit::SenderRules kRules{.shortest = 4};

// Needs four bytes from `at` on; the callers first make sure of a whole header.
DWORD NumberAt(Bytes header, std::size_t at) { return ByteReader(header.subspan(at)).u32be(); }
DWORD fcs32(Bytes header) { return rail::Crc32(header.first(kCrcAt)); }
// Low byte first, unlike the other numbers of the header.
DWORD SentCrc(Bytes header) { return ByteReader(header.subspan(kCrcAt)).u32le(); }

bool HasGoodCrc(Bytes header) {
  if (fcs32(header) == SentCrc(header)) return true;
  ConsolePrint("头部校验和(%04X)与报文上送的(%04X)不符\n", fcs32(header), SentCrc(header));
  return false;
}

// A message that has lost its end would take the next one's bytes for its signals.
bool IsCutByAnother(Bytes held, std::size_t length) {
  // Starts at 1, as the message's own header is at 0, and stops before `length`, where the next
  // message may rightly begin. The second condition keeps the CRC from being read past the held
  // bytes.
  for (std::size_t at = 1; at < length && at + kHeader <= held.size(); ++at) {
    if (std::memcmp(held.data() + at + kMarkAt, kMark, sizeof kMark) != 0) continue;
    // The mark alone may turn up by chance among the signals; only a header with a good CRC
    // counts.
    if (fcs32(held.subspan(at)) == SentCrc(held.subspan(at))) return true;
  }
  return false;
}

int LengthOf(Bytes held) {
  // Compares as much of the mark as has come, so that a wrong start is refused early: of 6 held
  // bytes, those at 4 and 5 are checked.
  for (std::size_t i = 0; i < sizeof kMark && kMarkAt + i < held.size(); ++i)
    if (held[kMarkAt + i] != kMark[i]) return Collector::kNoStart;
  if (held.size() < kHeader) return Collector::kMore;
  // From here on the length field can be relied on, since the CRC covers it.
  if (!HasGoodCrc(held)) return Collector::kNoStart;
  const DWORD data = NumberAt(held, kLengthAt);
  // Must come before the rounding: a length of 0xFFFFFFFD plus 3 would wrap to 0 and pass for a
  // message without data.
  if (data > kLongestMessage - kHeader) return Collector::kNoStart;
  // The length field leaves out the padding: 5 bytes of data take 8, which makes a message of 48.
  const std::size_t length = kHeader + (data + 3) / 4 * 4;
  // Asked before waiting for more, or a message without its end would be filled up from the one
  // behind it.
  if (IsCutByAnother(held, length)) return Collector::kNoStart;
  return held.size() < length ? Collector::kMore : static_cast<int>(length);
}

void Dispatch(const Port& port, Bytes message) {
  ConsolePrint("recv sequence count = %d\n", static_cast<int>(NumberAt(message, 0)));
  const auto comId = static_cast<int>(NumberAt(message, kComIdAt));
  // If both comIds are set to the same number, the first handler gets the message.
  if (comId == port.comId)
    TRDPPortDataProcess(message);
  else if (comId == port.comId2)
    TRDPComId2DataProcess(message, comId);
  else
    ConsolePrint("配置的comId(%04X,%04X)与报文上送的comId(%04X)不符\n", port.comId, port.comId2,
                 comId);
}

// As the roll call wants it.
struct Vehicle {
  Port& port;
  // One vehicle to a port, so watch() has no use for its index.
  int devices() const { return 1; }
  kit::DeviceWatch& watch(int) const { return port.vehicle; }
};

void WatchVehicle(int commid, Port& port, double now) {
  const auto silent = [now](double since) { return now - since > kOfflineTime; };
  const int current = SioParam[commid].CurrentPort;
  // In a pair the line in use tells whether anything is heard. IsPort keeps a `current` that is no
  // port from being used as an index; the port's own time serves then.
  if (silent(SioParam[IsPort(current) ? current : commid].dLineCommTime))
    SioParam[commid].Status = 0;
  port.roll.call(commid, now, Vehicle{port});
  // One that was never heard is shown, too.
  if (!port.vehicle.believed && current == commid && !port.roll.standsBy())
    port.roll.status.show(0, false);
}

}  // namespace

// Judges the header alone. 0: good and with a configured comId; 1: no port, or fewer than 40
// bytes; 2: wrong CRC; 3: another comId, and the collected bytes are dropped.
int trdp::checkIfWholePackage(int commid, const BYTE* buf, int len) {
  Port* port = PortOf(commid);
  if (port == nullptr) return 1;
  if (len < kHeader) {
    ConsolePrint("接收字节数%d不够头部字节40\n", len);
    return 1;
  }
  const Bytes header(buf, kHeader);
  if (!HasGoodCrc(header)) return 2;
  ConsolePrint("头部校验和(%04X)与报文上送的(%04X)\n", fcs32(header), SentCrc(header));
  const auto comId = static_cast<int>(NumberAt(header, kComIdAt));
  if (comId == port->comId || comId == port->comId2) return 0;
  ConsolePrint("配置的comId(%04X)与报文上送的comId(%04X)不符\n", comId, port->comId);
  port->bytes.reset();
  return 3;
}

void trdp::MakeTRDPPollCommand(int commid, int, int cmdType) {
  PutPollCmdToBuf(commid, cmdType, 0, "", 0, commid);
}

void trdp::TRDPDiDataProcess(int commid, Port&, int) { kit::WriteRaw(commid, PNT_AI, 0, 0); }

void trdp::TRDPYkYtProcess(int, unsigned char*, int) {}
void trdp::ProvTRDPRecvData(int, unsigned char*, int) {}
void trdp::ProvTRDPYkYtProcess(int, Port&) {}

void TRDPReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  DebugPrint("Read Trdp param config");
  // The items are known only by their order, so the reads below must keep it, the skipped one
  // included.
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->roll.listens = true;
  port->roll.offline = kOfflineTime;
  port->roll.status = kit::StatusPoints::Read(items);
  port->comId = items.next().number();
  port->comId2 = items.next().number();
  items.skip(1);  // the vehicle's period
  port->vihicleId = items.next().number();
  port->use_city = items.next().number() != 0;
}

void TRDPRecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  port->connection.forgetEnded(commid, port->bytes);
  port->bytes.feed(
      buf, len,
      [&](Bytes held) {
        const int length = LengthOf(held);
        // Each refusal raises the error number by one; waiting for more bytes doesn't.
        if (length == Collector::kNoStart)
          SioParam[commid].ErrMsgNum = SioParam[commid].ErrMsgNum + 1;
        return length;
      },
      [&](Bytes message) {
        Dispatch(*port, message);
        // A message with a comId that isn't configured counts as an answer too, since Dispatch
        // reports nothing back.
        kit::Answered(commid);
        return Collector::kGood;
      });
}

void TRDPTimer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  WatchVehicle(commid, *port, now);
  kit::SendNext(commid, now, kRules, [&](kit::Command& command, ByteWriter& line) {
    // A command that goes out drops any half message collected so far.
    port->bytes.reset();
    line.bytes(command.frame);
  });
}

void TRDPExit(int commid) { kit::DeleteBlock<Port>(commid); }

// `extern` is needed here: a const object at namespace scope would otherwise be invisible to other
// source files.
extern constinit const FUNCTION_CALL TRDPDriver = {
    .Account = "TRDP Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrTRDPConfigInfo,
    .ReadProtocolConfig = TRDPReadProtocolConfig,
    .RecvData = TRDPRecvData,
    .Timer = TRDPTimer,
    .ProtocolExit = TRDPExit,
    .Listens = true,
    .TakesAnySender = true,
};
