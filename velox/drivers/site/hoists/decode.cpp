// A frame carries one section's values, without saying what they are. That is told by the names
// which a peer port gives the section's points, so each of the two peers reads it by its own. A
// point that it doesn't serve has the collecting port's name for it.
#include <ctime>
#include <optional>

#include "base/text/charset.h"
#include "base/text/format.h"
#include "base/text/json.h"
#include "base/time/xtime.h"
#include "driverkit/messages/packets.h"
#include "driverkit/points/image.h"
#include "driverkit/points/source.h"
#include "drivers/site/hoists/port.h"
#include "point/pointimage.h"
#include "records/offlinedata.h"

namespace hoists {
namespace {

constexpr char kWho[] = "ShengjiangjiAndTajiModbusAiDataStandardProcess";
constexpr std::size_t kShortestFrame = 14, kHead = 25;

enum class Shape { kTime, kStatus, kDirection, kNumber };

struct Value {
  int point;
  std::string name;
  Shape shape;
  kit::Bytes bytes;
};

std::pair<Shape, std::size_t> ShapeOf(std::string_view name) {
  const auto has = [&](std::string_view word) { return name.find(word) != name.npos; };
  if (has("时刻")) return {Shape::kTime, 6};
  if (has("状态") || has("是否")) return {Shape::kStatus, 1};
  return {has("运行方向") ? Shape::kDirection : Shape::kNumber, 2};
}

bool Runs(int port, std::string_view protocol) {
  return IsPort(port) && GetPortProtocolName(SioParam[port].ProtocolIdx) == protocol;
}

// What the peer calls the point, or nothing. The search begins at `next`, behind the point before
// it.
std::string NameAt(int peer, int commid, int point, int& next) {
  const int count = kit::ServedCount(peer, PNT_AI);
  for (int i = 0; i < count; ++i) {
    const int at = (next + i) % count;
    const kit::Source source = kit::SourceOf(peer, PNT_AI, at);
    const bool ours = source.port == commid || source.port == SioParam[commid].MasterPort;
    if (!ours || source.point != point) continue;
    next = at + 1;
    return std::string(source.name);
  }
  return "";
}

std::string OwnName(int commid, int point) {
  static thread_local AI_DEF ai;
  return GetPntMsg(commid, point, &ai, PNT_AI, PNT_ALL) != 0 ? std::string(TextOf(ai.name)) : "";
}

// As many of the section's values as the frame carries. Without a peer to name them (-1), all are
// numbers. `unitMark` ends a name.
std::vector<Value> ValuesOf(int commid, Range section, kit::Bytes frame, int peer, char unitMark) {
  ByteReader in(frame.first(frame.size() - 2));
  in.skip(kHead);
  std::vector<Value> values;
  int next = 0;
  for (int point = section.first; point < section.first + section.count; ++point) {
    std::string name = peer >= 0 ? NameAt(peer, commid, point, next) : "";
    const bool served = peer < 0 || !name.empty();
    name.resize(std::min(name.find(unitMark), name.size()));
    const auto [shape, size] = ShapeOf(served ? name : OwnName(commid, point));
    if (!served) name = Format("ai_%da%d", commid + 1, point + 1);
    const kit::Bytes bytes = in.bytes(size);
    if (!in.ok()) break;
    values.push_back({point, std::move(name), shape, bytes});
  }
  return values;
}

float Scaled(int commid, const Value& value) {
  const WORD raw = ByteReader(value.bytes).u16le();
  const int number = kit::IsSigned(commid, value.point) ? static_cast<std::int16_t>(raw) : raw;
  return static_cast<float>(number) * kit::FactorOf(commid, PNT_AI, value.point);
}

Json Published(int commid, const Value& value) {
  const kit::Bytes b = value.bytes;
  if (value.shape == Shape::kTime)
    return Format("%04d-%02d-%02d %02d:%02d:%02d", 2000 + b[0], b[1], b[2], b[3], b[4], b[5]);
  if (value.shape != Shape::kNumber) return b[0];
  return std::strtod(Format("%9.2f", Scaled(commid, value)).c_str(), nullptr);
}

void Publish(int commid, int peer, const Device& device, Range section, kit::Bytes frame) {
  const bool named = Runs(peer, "MQTTPUBSUB");
  const auto values = ValuesOf(commid, section, frame, named ? peer : -1, '[');
  if (values.empty()) return ConsolePrint("%s: string is NULL\n", kWho);
  const auto text = [&](int at) { return std::string(&frame[at], &frame[at + 8]); };
  Json list = Json::Array();
  for (const Value& value : values) {
    Json entry = Json::Object();
    entry.add("sensor_device_id", frame[0]).add("device_num", kit::Item{text(9), true}.number());
    entry.add("device_version", Format("%x.%x", frame[4] >> 4, frame[4] & 15));
    entry.add("operator_name", FromGb2312(text(17))).add("port_id", value.point - section.first);
    if (named) entry.add("ainame", value.name);
    list.push(std::move(entry).add("sdata", Published(commid, value)));
  }
  constexpr int kKinds[] = {kit::kHoistData, kit::kCraneData, 0};
  const std::string packet = list.compact();
  SetOfflineCpsbSmzzjMqttPacketData(commid, peer, 1, kKinds[static_cast<int>(device.type)],
                                    frame[0], 0, "", packet.data(),
                                    static_cast<int>(packet.size()));
}

// The seconds since 1970 lie in the float bit for bit, so no factor may touch it.
void StoreTime(int commid, const Value& value) {
  const kit::Bytes b = value.bytes;
  std::tm time{.tm_sec = b[5],
               .tm_min = b[4],
               .tm_hour = b[3],
               .tm_mday = b[2],
               .tm_mon = b[1] - 1,
               .tm_year = 100 + b[0],
               .tm_isdst = -1};
  kit::WriteBits(commid, value.point, static_cast<DWORD>(std::mktime(&time)));
}

void StoreStatusBits(int commid, const Device& device, unsigned bits) {
  if (device.type == Type::kOther) return;
  const bool hoist = device.type == Type::kHoist;
  if (hoist) bits = ((bits & 0x3F) ^ 0x04) | ((bits & 0x30) != 0 ? 0x40 : 0);
  const Range& points = device.sections[STATUSCMD];
  for (int b = 0; b < std::min(points.count, hoist ? 7 : 8); ++b)
    kit::WriteState(commid, points.first + b, bits >> b & 1);
}

void Store(int commid, int peer, const Device& device, int section, kit::Bytes frame) {
  std::optional<BYTE> status;  // the last one: bytes of yes or no may stand in front
  for (const Value& value :
       ValuesOf(commid, device.sections[section], frame, Runs(peer, "ZLAQJG") ? peer : -1, 0)) {
    if (value.shape == Shape::kTime) {
      StoreTime(commid, value);
    } else if (value.shape == Shape::kNumber) {
      kit::WriteValue(commid, PNT_AI, value.point, Scaled(commid, value));
    } else {
      kit::WriteRaw(commid, PNT_AI, value.point, value.bytes[0]);
      if (value.shape == Shape::kStatus) status = value.bytes[0];
    }
  }
  // A trip tells what was, not what is.
  if (status && section != OPCYCLCMD) StoreStatusBits(commid, device, *status);
}

}  // namespace

void ShengjiangjiAndTajiPortDataProcess(int commid, Port& port, kit::Bytes frame) {
  const auto device = std::ranges::find(port.devices, frame[0], &Device::bProvDevAddr);
  if (device != port.devices.end()) {
    const int index = static_cast<int>(device - port.devices.begin());
    port.roll.answered(TimeEx2(), index, device->watch);
  }
  const int cloud = port.m_iMqttPeerPortNo, platform = port.m_iZlaqjgPeerPortNo;
  if (frame.size() < kShortestFrame || (cloud < 0 && platform < 0))
    return ConsolePrint(
        "%s: pPortParam->m_iRecvLen = %zu is too small, or mqttpeercommid = %d, "
        "zlaqjgpeercommid = %d\n",
        kWho, frame.size(), cloud, platform);
  if (device == port.devices.end())
    return ConsolePrint("%s: bdevicetype = %d, pDevParam->iDevNum = %d\n", kWho, frame[0],
                        port.count());
  const int section = std::max(frame[3] - 1, 0);
  if (section > OPCYCLCMD) return ConsolePrint("%s: bPollCmdNo = %d\n", kWho, section);
  if (cloud >= 0) Publish(commid, cloud, *device, device->sections[section], frame);
  if (platform < 0) return;
  kit::BroughtPoints& book =
      kit::BroughtBy(commid, static_cast<int>(device - port.devices.begin()));
  // A trip is told when it is over, and there may be none for days.
  const auto storing = section == OPCYCLCMD ? book.changes() : book.told(section);
  Store(commid, platform, *device, section, frame);
}

}  // namespace hoists
