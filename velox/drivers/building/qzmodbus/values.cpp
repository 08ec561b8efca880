// Replies become point values, by their function code and by what was asked.
#include <algorithm>

#include "base/debugtext.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "drivers/building/qzmodbus/site.h"
#include "drivers/building/receive.h"

namespace qzmodbus {
namespace {

using building::kCounters;
using building::kStates;

void SayReal(int commid, const Device& device, int point, double value) {
  UdpSendDebugF(kDebugProtocol, "端口%d devaddr=%d  <PNT=%d>  Value=%f fSecondFac = %f。",
                commid + 1, device.m_u8DevAddr, point, value, 0.0);
}

void WriteAnalog(int commid, const Device& device, int point, Bytes bytes, char type) {
  const kit::ByteOrder order = device.m_iHILOProcess;
  kit::WriteAnalog(commid, point, bytes, order, type);
  if (type == 'f') {
    if (bytes.size() != 8) SayReal(commid, device, point, kit::Real(bytes, order));
    return;
  }
  const int value = kit::IsSigned(commid, point) ? static_cast<int>(kit::Signed(bytes, order))
                                                 : static_cast<int>(kit::Unsigned(bytes, order));
  if (device.map->analogs.empty())
    UdpSendDebugF(kDebugProtocol, "端口%d devaddr=%d  <PNT=%d>  Value=%d  fFactor=%d。", commid + 1,
                  device.m_u8DevAddr, point, value, commid + 1);
  else
    UdpSendDebugF(kDebugProtocol, "端口%d devaddr=%d  <PNT=%d>  Value=%d fFactor=%f。", commid + 1,
                  device.m_u8DevAddr, point, value, 0.0);
}

void WriteCounter(int commid, const Device& device, int point, Bytes bytes, char type) {
  if (type != 'f') {
    kit::WriteNumber(commid, PNT_PI, point, kit::Unsigned(bytes, device.m_iHILOProcess));
    return;
  }
  const double value = kit::Real(bytes, device.m_iHILOProcess);
  SayReal(commid, device, point, value);
  kit::WriteValue(commid, PNT_PI, point, static_cast<float>(value));
}

// Without a layout, an analog value has one register and a counter two.
void ReadValues(int commid, const Device& device, bool counters, const kit::Request& request,
                Bytes data) {
  if (data.size() != std::size_t{2} * request.count) return;
  const auto& formats = counters ? device.map->counters : device.map->analogs;
  const building::Share& points = counters ? device.pi : device.ai;
  const kit::ValueFormat plain{.registers = static_cast<BYTE>(counters ? 2 : 1)};
  int value = formats.empty() ? request.firstPoint / plain.registers : request.firstPoint;
  for (; value < points.count() && (formats.empty() || value < std::ssize(formats)); ++value) {
    const kit::ValueFormat& format = formats.empty() ? plain : formats[value];
    const std::size_t size = std::size_t{2} * format.registers;
    if (size == 0 || size > data.size()) return;
    (counters ? WriteCounter : WriteAnalog)(commid, device, points.at(value), data.first(size),
                                            format.type);
    data = data.subspan(size);
  }
}

void QzModbusStandardDiDataProcess(int commid, building::Share points, const kit::Request& request,
                                   Bytes data) {
  points.limit(request.count);
  building::WriteStates(commid, points, data);
}

// Sixteen states in each register, the lowest bit first.
void QzModbusDiDataStandardProcess(int commid, building::Share points, kit::ByteOrder order,
                                   Bytes data) {
  BYTE bits[256];
  const std::size_t size = data.size() & ~std::size_t{1};
  for (std::size_t i = 0; i < size; ++i)
    bits[i] = data[order == kit::ByteOrder::kLowFirst ? i : i ^ 1];
  building::WriteStates(commid, points, {bits, size});
}

void QzModbusMerlinGerinExceptionProcess(int commid, QZMODBUSPORTPARAM& port, Bytes reply) {
  const DAY_TIME now = LocalNow();
  DebugPrint(Format("TIP_(%04d): %02d:%02d:%02d commid = %d QzModbus Error", ProcessId(), now.Hour,
                    now.Min, now.Sec, commid + 1)
                 .c_str());
  DebugPrint(Format("commid:%d devaddr=%d <func=%d> (code=%d)", commid + 1,
                    port.asked().m_u8DevAddr, reply[1] & 0x7F, reply[2])
                 .c_str());
  building::FrameAnswered(port, false);
}

}  // namespace

void QzModbusStandardDataProcess(int commid, QZMODBUSPORTPARAM& port, Bytes reply) {
  const BYTE function = reply[1];
  if ((function & 0x80) != 0) return QzModbusMerlinGerinExceptionProcess(commid, port, reply);
  if (function == 5 || function == 6 || function == 16) building::FrameAnswered(port);
  const BYTE group = port.pending.group;
  if (function > 4 || group > kCounters) return;
  const Device& device = port.asked();
  const kit::Request* request = device.map->groups[group].at(port.pending.index);
  if (request == nullptr) return;
  const Bytes data = reply.subspan(3);
  const bool bits = function <= 2;
  if (group != kStates) {
    if (!bits && function == request->function)
      ReadValues(commid, device, group == kCounters, *request, data);
    return;
  }
  const building::Share points = building::StatesOf(device, port.pending.index);
  if (bits)
    QzModbusStandardDiDataProcess(commid, points, *request, data);
  else
    QzModbusDiDataStandardProcess(commid, points, device.m_iHILOProcess, data);
}

}  // namespace qzmodbus
