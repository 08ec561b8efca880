/*
 * Writes the bodies of requests that some protection relays want in a form of their own, and works
 * out which events to ask for next. The request functions fill the body and return true, or return
 * false when there is nothing to ask. How far the events were read is kept with the relay, or for
 * gel90 with the pair, so a call goes on where the last one stopped.
 */
#include "drivers/modbus/families/relays/relayrequests.h"

#include <algorithm>
#include <cstring>

#include "driverkit/setup/pairmemory.h"

namespace {

constexpr int kLpsEventRegisters = 6;
constexpr int kLpsEventsAtOnce = 10;
constexpr BYTE kL90WriteGroup = 10;

}  // namespace

// "EVT12.TXT" has 9 characters, which makes 5 registers, a byte count of 10 and one filling zero.
void PutName(ByteWriter& body, WORD address, std::string_view name) {
  const std::size_t registers = (name.size() + 1) / 2;
  body.u16be(address)
      .u16be(static_cast<WORD>(registers))
      .u8(static_cast<BYTE>(2 * registers))
      .bytes(name.data(), name.size())
      .fill(0, name.size() % 2);
}

bool ModbusLowFirstRequest(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request, ByteWriter& body) {
  body.u16le(request.address).u16le(request.count);
  return true;
}

bool ModbusL90FirstRequest(int commid, MODBUSPORTPARAM&, int device, MODBUSREQUEST& request,
                           ByteWriter& body) {
  if (request.function > kLastGeFunction) return false;
  auto& log = kit::OfPair<L90COUNTS>(commid, device);
  if (request.group == GROUP_GEEVENT) {
    // With 100 events in total, 90 read and 5 still held, 10 are unread; the read count jumps to
    // 95 and EVT96.TXT is asked for. Reading on doesn't move the count here, only skipping does.
    const std::int64_t unread = log.m_iTotalEventNum - log.m_iAlreadyReadEventNum;
    if (unread == 0) return false;
    // Events that the relay no longer holds are skipped.
    if (log.m_iEventNum < unread)
      log.m_iAlreadyReadEventNum = log.m_iTotalEventNum - log.m_iEventNum;
    PutName(body, request.address, "EVT" + std::to_string(log.m_iAlreadyReadEventNum + 1) + ".TXT");
  } else if (request.group == GROUP_PECLS) {
    body.u16be(0x0005).u16be(0xFF00);
  } else {
    PutPlain(request, body);
  }
  return true;
}

bool ModbusLPSRequest(int, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                      ByteWriter& body) {
  if (request.function > kLastGeFunction) return false;
  if (request.group == GROUP_PE) {
    MODBUSDEVDEF& relay = port.devices[device];
    auto& log = relay.own<DEVLPSCFG>();
    const kit::Request* first = relay.map->groups[GROUP_PE].at(relay.cursor[GROUP_PE]);
    if (first == nullptr) first = relay.map->groups[GROUP_PE].at(0);
    if (first == nullptr) return false;
    if (log.m_iLPSEventStartRegAddr < 0) log.m_iLPSEventStartRegAddr = first->address;
    // Events are counted by the registers already asked for. For 25 events the requests are for
    // 60, 60 and 30 registers; then 150 / 6 is 25 and the reading ends.
    const int done = (log.m_iLPSEventStartRegAddr - first->address) / kLpsEventRegisters;
    // All events are asked for: the new code becomes the last one, and its place is emptied for
    // the next round.
    if (done >= log.m_iEventCount) {
      std::memcpy(log.m_bLastEventCode, log.m_bNewEventCode, sizeof log.m_bLastEventCode);
      std::memset(log.m_bNewEventCode, 0, sizeof log.m_bNewEventCode);
      return false;
    }
    request.address = static_cast<WORD>(log.m_iLPSEventStartRegAddr);
    request.count = static_cast<WORD>(std::min(log.m_iEventCount - done, kLpsEventsAtOnce) *
                                      kLpsEventRegisters);
    log.m_iLPSEventStartRegAddr += request.count;
  }
  body.u16be(request.address).u16be(request.count);
  return true;
}

bool ModbusEPM5800MFirstRequest(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request,
                                ByteWriter& body) {
  body.u16be(request.address)
      .u16be(request.count)
      .u8(static_cast<BYTE>(request.count * 2))
      .u16be(1);
  return true;
}

bool ModbusL90Bytes(BYTE group, kit::Bytes data, ByteWriter& frame) {
  if (group != kL90WriteGroup || data.size() < 4) return false;
  // Four bytes are an address and the value of one register, which function 6 writes.
  if (data.size() == 4) {
    frame.u8(6).bytes(data);
    return true;
  }
  // Behind the address come the values. Seven bytes of data leave five, which are sent as three
  // registers, six bytes with the filling zero.
  const kit::Bytes values = data.subspan(2);
  frame.u8(0x16)
      .bytes(data.first(2))
      .u16be(static_cast<WORD>((data.size() - 1) / 2))
      .u8(static_cast<BYTE>(values.size() + values.size() % 2))
      .bytes(values)
      .fill(0, values.size() % 2);
  return true;
}

bool ModbusNoBytes(BYTE, kit::Bytes, ByteWriter&) { return false; }
