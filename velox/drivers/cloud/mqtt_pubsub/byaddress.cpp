#include "drivers/cloud/mqtt_pubsub/byaddress.h"

#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"

namespace pubsub {
namespace {

bool SetOne(int peer, const Inbound& message, JsonView entry, const Addressing& addressing) {
  const auto where = WholeOf(entry[addressing.where]);
  const auto addr = WholeOf(entry["addr"]);
  const auto value = ValueOf(entry, addressing.fractions);
  if (!where || !addr || !value) {
    message.showFormatError();
    return false;
  }
  const auto number = addressing.find(peer, *where, *addr);
  if (!number || !message.orders.setByNumber(peer, *number, *value)) return false;
  ConsolePrint("yspnt %d addr:%d value:%.*f\n", *number, *addr, addressing.fractions ? 6 : 0,
               *value);
  ConsolePrint("vandor mqtt ys set:ao ctrol yspnt= %d value=%f\n", *number, *value);
  return true;
}

}  // namespace

void PushAddressed(Rows& rows, const Device& device, const Point& point) {
  const double start = point.byKind(device.addrstart_ai, device.addrstart_di, device.addrstart_pi);
  rows.push({{"addr", start + point.place}, {"value", point.number()}, {"state", point.state()}});
}

void SetByAddress(const Port& port, const Inbound& message, const Addressing& addressing) {
  if (!HasPeerPort(port)) return;
  bool done = true;
  for (JsonView entry : message.entries())
    done = SetOne(port.m_iPeerPortNo, message, entry, addressing) && done;
  ReplyResult(port, message, done);
}

void AddressedRefusal(Port& port, Device& device, const Inbound& message) {
  if (message.cameBy(device.opts.topic) && HasPeerPort(port)) ReplyResult(port, message, false);
}

std::optional<float> ValueOf(JsonView entry, bool fractions) {
  if (fractions) return DecimalOf(entry["value"]);
  const auto whole = WholeOf(entry["value"]);
  return whole ? std::optional(static_cast<float>(*whole)) : std::nullopt;
}

}  // namespace pubsub
