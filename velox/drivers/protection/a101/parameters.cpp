// Each unit's measuring coefficients and its configuration block. They are shown as analog points,
// and a write is answered with what the unit has afterwards.
#include <algorithm>

#include "base/text/format.h"
#include "driverkit/points/image.h"
#include "drivers/protection/a101/port.h"

namespace a101 {
namespace {

constexpr const char* kConfigWords[kConfigPoints] = {
    "wBaoLiuData1",      "wBaoLiuData2",       "wXieZhenMenxian17",  "wXieZhenMenxian25",
    "wXieZhenMenxian50", "wXieZhenMenxian150", "wXieZhenMenxian250", "wBaoLiuData3"};

Request RequestOf(const Reply& reply) { return static_cast<Request>(reply.code() - kReplyOffset); }

// The data before the trailer. They are used whatever its check says.
Bytes Content(const Reply& reply) {
  const Bytes content = reply.data().first(reply.data().size() - 2);
  const BYTE check = reply.data()[content.size()];
  if (check != A101CalBch(content))
    ConsolePrint("%s%s: funcode = 0x%x, bchflag = 0x%02x, A101CalBch = 0x%02x\nDont Check\n",
                 reply.handler, RequestOf(reply) == kWriteConfig ? "" : " Failed", reply.code(),
                 check, A101CalBch(content));
  return content;
}

// The same request goes to the next unit. True after the last one.
bool NextUnitOrDone(const Reply& reply) {
  const Device& device = reply.device;
  const Request request = RequestOf(reply);
  // Only the unit itself says that it has taken what was written.
  if ((request == kWriteCoefficients || request == kWriteConfig) &&
      device.units[*reply.unit()].address != device.askedUnit)
    return false;
  return !reply.askNextUnit([&](BYTE next) {
    if (MakeA101GeneralCommand(reply.port, reply.device, next, request)) return;
    const Pending pending = PendingOf(reply.port, reply.device);
    Finish(reply.port, reply.device, pending.command, false, pending.value);
  });
}

}  // namespace

bool StoreWord(Device& device, int point, WORD value) {
  for (std::size_t place = 0; place < device.units.size(); ++place) {
    Unit& unit = device.units[place];
    const std::int64_t coefficient = std::int64_t{point} - device.coefficientPoint(place);
    const std::int64_t word = std::int64_t{point} - device.configPoint(place);
    if (coefficient >= 0 && coefficient < std::ssize(unit.pDeviceCoefficientValue)) {
      unit.pDeviceCoefficientValue[coefficient] = value;
      return true;
    }
    if (word >= 0 && word < kConfigPoints) {
      unit.szDeviceConfigValue[word] = value;
      unit.storedWords |= static_cast<BYTE>(1 << word);
      return true;
    }
  }
  return false;
}

void A101CoEfficientResponseProcess(const Reply& reply) {
  Port& port = reply.port;
  Device& device = reply.device;
  ByteReader data(Content(reply));
  const auto unit = reply.unit();
  if (!unit) return;
  Words& words = device.units[*unit].pDeviceCoefficientValue;
  words.resize(std::max(words.size(), data.left() / 2));
  device.iDeviceCoefficientNum =
      std::max(device.iDeviceCoefficientNum, static_cast<int>(words.size()));
  for (int k = 0; data.left() >= 2; ++k) {
    words[k] = data.u16be();
    kit::WriteRaw(port.commid, PNT_AI, device.coefficientPoint(*unit) + k, words[k]);
  }
  if (!NextUnitOrDone(reply)) return;
  const auto [command, value] = PendingOf(port, device);
  if (RequestOf(reply) == kWriteCoefficients) {
    if (command == kOpWriteCoefficients || command == kOpWriteConfig)
      Finish(port, device, kOpWriteCoefficients, true, value);
  } else if (command == kOpReadCoefficients) {
    Finish(port, device, command, true, value);
  } else if (command == 0) {
    MakeA101GeneralCommand(port, device, device.units[0].address, kReadConfig);
  }
}

void A101ConfigResponseProcess(const Reply& reply) {
  Port& port = reply.port;
  Device& device = reply.device;
  const Bytes content = Content(reply);
  const auto place = reply.unit();
  if (!place) return;
  device.newGeneration = true;  // as one that tells its versions
  const int size = static_cast<int>(content.size());
  if (size != kConfigBytes)
    DebugPrint(Format("commid = %d, deviceidx = %d, DeviceConfigStructLen[%d] is differ with "
                      "packet data len[%d]\n",
                      port.commid + 1, device.index, kConfigBytes, size)
                   .c_str());
  const bool write = RequestOf(reply) == kWriteConfig;
  Unit& unit = device.units[*place];
  auto& words = unit.szDeviceConfigValue;
  const auto sent = words;
  ByteReader data(content);
  for (std::size_t k = 0; k < words.size() && data.left() >= 2; ++k) words[k] = data.u16be();
  if (!write) device.configStride = std::min(size, kConfigBytes);
  unit.configKnown = true;
  unit.storedWords = 0;

  bool kept = true;
  for (int k = 0; k < kConfigPoints; ++k) {
    kit::WriteRaw(port.commid, PNT_AI, device.configPoint(*place) + k, words[k]);
    if (!write || words[k] == sent[k]) continue;
    kept = false;
    ConsolePrint(
        "A101WriteConfigResponseProcess failed: aipntmsg.RawValue = %d, "
        "pPortParam->m_psDevice[%d].szDeviceConfigValue.%s\n",
        sent[k], device.index, kConfigWords[k]);
  }
  if (kept && !NextUnitOrDone(reply)) return;
  const auto [command, value] = PendingOf(port, device);
  if (command == (write ? kOpWriteConfig : kOpReadConfig))
    Finish(port, device, command, kept, value);
  else if (command == 0 && !write)
    MakeA101FixOperationCommand(port, device, device.units.back().address, kReadSection,
                                kNoSection);
}

}  // namespace a101
