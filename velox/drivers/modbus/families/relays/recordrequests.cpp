/*
 * Works out, for each family of relays, what the next request asks for and writes its body. The
 * caller hands in a request from the template; the group and the step kept with the relay decide
 * whether it goes out as it is, takes register and count from another template entry, or is built
 * from values of earlier replies. A result of false means that no request came about. The steps
 * are mostly just read here, so a request that is repeated at the same step asks for the same
 * thing again.
 */
#include "drivers/modbus/families/relays/recordrequests.h"

#include "drivers/modbus/families/relays/micom/micom.h"
#include "drivers/modbus/families/relays/relayrequests.h"
#include "route/protection.h"

namespace {

// Function codes that are a whole request by themselves. A relay never answers another one
// without its register, and the line would wait for it.
bool Bare(const MODBUSREQUEST& request) {
  // In Modbus these read the exception status, the event counter, the event log and the identity
  // of a device. They carry no data, so nothing is put into the body.
  const BYTE function = request.function;
  return function == 7 || function == 11 || function == 12 || function == 17;
}

// Takes register and count of another request of the template.
bool TakeRequest(const MODBUSDEVDEF& relay, MODBUSGROUP group, int index, MODBUSREQUEST& request) {
  const kit::Request* other = relay.map->groups[group].at(index);
  if (other == nullptr) return false;
  request.address = other->address;
  request.count = other->count;
  return true;
}

// Request 0 of a group stands for the whole: its own number and function code are sent.
bool First(const MODBUSDEVDEF& relay, MODBUSGROUP group, MODBUSREQUEST& request, ByteWriter& body) {
  const kit::Request* first = relay.map->groups[group].at(0);
  if (first == nullptr) return false;
  request.group = group;
  request.index = 0;
  request.function = first->function;
  request.address = first->address;
  request.count = first->count;
  return PutPlain(request, body);
}

// The relay offers the file of a record when its name is written.
bool NameRecord(const MODBUSDEVDEF& relay, const GEWAVECFG& record, MODBUSREQUEST& request,
                ByteWriter& body) {
  if (!TakeRequest(relay, GROUP_WAVE, 1, request)) return false;
  request.function = 16;
  // Record 12 with the type "CFG" is asked for as "OSC12.CFG".
  PutName(body, request.address,
          "OSC" + std::to_string(record.m_iReadingRecNo) + "." + record.m_szFileType);
  return true;
}

bool GeRecord(MODBUSDEVDEF& relay, MODBUSREQUEST& request, ByteWriter& body) {
  const auto& record = relay.own<GEWAVECFG>();
  // The list of records is read through the first entry of the wave group, whatever step a
  // transfer has reached.
  if (request.group == GROUP_RECORD)
    return TakeRequest(relay, GROUP_WAVE, 0, request) && request.count != 0 &&
           PutPlain(request, body);
  if (record.m_uReadStepFlag == 2) return NameRecord(relay, record, request, body);
  // At step 3 the blocks come from the entry for file data; at the remaining steps the polled
  // request goes out unchanged.
  if (record.m_uReadStepFlag == 3 && !TakeRequest(relay, GROUP_WAVE, 2, request)) return false;
  return PutPlain(request, body);
}

bool IsRecord(const MODBUSREQUEST& request) {
  return request.group == GROUP_WAVE || request.group == GROUP_RECORD;
}

// Writes a value to the register of a record request.
bool WriteToRequest(const MODBUSDEVDEF& relay, int index, WORD value, MODBUSREQUEST& request,
                    ByteWriter& body) {
  if (!TakeRequest(relay, GROUP_WAVE, index, request)) return false;
  request.function = 6;
  // A write of a single register has its value where a read has its count, so the value travels in
  // that field.
  request.count = value;
  return PutPlain(request, body);
}

bool RecordOfP14x(MODBUSDEVDEF& relay, MODBUSREQUEST& request, ByteWriter& body) {
  const auto& record = relay.own<ALSTOMpx4xWAVECFG>();
  const bool compressed = IsCompressed(relay);
  const int step = record.m_uReadStepFlag;
  // Records are read for the protection host alone.
  const bool forHost = step >= 1 && (compressed ? step <= 3 || step == 5 : step <= 4);
  if (forHost && !bLinkLrworksprotect()) return Bare(request);
  const int pages = compressed ? 3 : 4;  // the request that reads a page
  if (step == pages) {
    if (!TakeRequest(relay, GROUP_WAVE, pages, request)) return false;
    // Pages differ in size, so the count comes from the record and not from the template.
    request.count = record.m_uCurReadDataNum;
    return PutPlain(request, body);
  }
  if (step == 5) {
    constexpr WORD kDone = 8, kNextPage = 16, kNextFile = 32;
    // A compressed record ends with a page below 254: 254 asks for the next page, 120 reports the
    // end. An uncompressed one goes by the relay's status: 4 ends it, 3 moves to the next file,
    // and other values ask for the next page.
    const bool done = compressed ? record.m_uCurReadDataNum < 254 : record.m_uDataStatus == 4;
    const WORD next = !compressed && record.m_uDataStatus == 3 ? kNextFile : kNextPage;
    return WriteToRequest(relay, 5, done ? kDone : next, request, body);
  }
  if (step >= 0 && step < pages && !TakeRequest(relay, GROUP_WAVE, step, request)) return false;
  // Step 1 is a write, with the count of the template entry as its value.
  if (step == 1) request.function = 6;
  return PutPlain(request, body);
}

bool RecordOfP12x(MODBUSDEVDEF& relay, MODBUSREQUEST& request, ByteWriter& body) {
  auto& record = relay.own<ALSTOMpx2xWAVECFG>();
  const int step = record.m_uReadStepFlag;
  bool complete = step != 0;
  if (step >= 1 && step <= 3) {
    if (!bLinkLrworksprotect()) return Bare(request);
    complete = TakeRequest(relay, GROUP_WAVE, step, request);
    // Set even if the entry is missing: the request then falls through to Bare, which refuses
    // function 3.
    request.function = 3;
    const std::size_t current = record.m_uCurrentRecordNo;
    // Record numbers start at 1 and lie 256 registers apart, with the channels side by side:
    // record 3, channel 2 is 2 + 256 * 2 = 514 registers past the template's address.
    if (step == 2 && current < std::size(record.m_uFaultRecordNo))
      request.address = static_cast<WORD>(request.address + record.m_uChannelNo +
                                          256 * (record.m_uFaultRecordNo[current] - 1));
    if (step == 3) {
      // A page spans 256 registers but one Modbus read returns at most 125, so it is read in
      // parts: page 2, part 1 starts 125 + 512 = 637 registers in.
      request.address = static_cast<WORD>(request.address + 125 * record.m_uCurPageDataNo +
                                          256 * record.m_uCurPageNo);
      request.count = record.m_uCurPageDataNum;
    }
  }
  if (complete && request.address != 0 && request.count != 0) return PutPlain(request, body);
  // A step whose request cannot be formed would come up again at each poll, so the record is given
  // up.
  if (step != 0) AbandonP12xRecord(relay);
  return Bare(request);
}

}  // namespace

// A template that says nothing about it counts as compressed, and so does one that writes the word
// in mixed case.
bool IsCompressed(const MODBUSDEVDEF& relay) {
  return relay.m_szTemplateName.find("noncompress") == std::string::npos &&
         relay.m_szTemplateName.find("NONCOMPRESS") == std::string::npos;
}

bool ModbusL90Request(int, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                      ByteWriter& body) {
  MODBUSDEVDEF& relay = port.devices[device];
  if (request.function > kLastGeFunction) return false;
  if (IsRecord(request)) return GeRecord(relay, request, body);
  if (request.group == GROUP_SOE) {
    // While an event file is being read, its next block is asked for instead.
    const int transfer = relay.own<DEVL90CFG>().m_iL90FileTransferFlag;
    if (transfer == 1) return First(relay, GROUP_PE, request, body);
    // At any other stage of the transfer the event poll is left out.
    if (transfer != 0) return false;
  }
  return PutPlain(request, body);
}

bool ModbusF650Request(int, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                       ByteWriter& body) {
  MODBUSDEVDEF& relay = port.devices[device];
  if (request.function > kLastGeFunction) return false;
  if (IsRecord(request)) return GeRecord(relay, request, body);
  return request.group == GROUP_PE ? First(relay, GROUP_PE, request, body)
                                   : PutPlain(request, body);
}

bool ModbusMerlinGerinRequest(int, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                              ByteWriter& body) {
  MODBUSDEVDEF& relay = port.devices[device];
  if (IsRecord(request)) {
    const auto& record = relay.own<MERLINGERINWAVECFG>();
    // Only step 3 reads blocks of a record; a request for the list keeps to entry 0 even then.
    const bool data = request.group == GROUP_WAVE && record.m_uReadStepFlag == 3;
    if (!TakeRequest(relay, GROUP_WAVE, data ? 2 : 0, request) || request.count == 0) return false;
    // The relay's own list length, once known, takes the place of the template's.
    if (!data && record.listRegisters != 0) request.count = record.listRegisters;
  }
  return PutPlain(request, body);
}

// Events are records of a file: byte count, reference type, file, record, length.
bool ModbusABBRequest(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request, ByteWriter& body) {
  // The leading 7 counts the bytes behind it: one for the type and two each for file, record and
  // length. The function code stays the template's.
  if (request.group == GROUP_SOE)
    body.u8(7).u8(6).u16be(2).u16be(0).u16be(1);
  else if (request.group == GROUP_PE)
    body.u8(7).u8(6).u16be(0x000C).u16be(3).u16be(0x000B);
  else
    return PutPlain(request, body);
  return true;
}

bool ModbusALSTOMRequest(int, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                         ByteWriter& body) {
  constexpr WORD kMode = 0x0400;
  MODBUSDEVDEF& relay = port.devices[device];
  const auto ask = [&](BYTE function, int address, int count) {
    request.function = function;
    request.address = static_cast<WORD>(address);
    request.count = static_cast<WORD>(count);
    // A zero register or count turns into a plain refusal for functions 3 and 6, since Bare does
    // not let them pass.
    return address != 0 && count != 0 ? PutPlain(request, body) : Bare(request);
  };
  // The mode register is read until the event mode is known; after that only requests without a
  // register go out in this group.
  if (request.group == GROUP_SOE)
    return relay.own<DEVALSTOMCFG>().m_iEventFlag == 0 ? ask(3, kMode, 1) : Bare(request);
  if (request.group != GROUP_WAVE) return PutPlain(request, body);
  const auto& record = relay.own<ALSTOMpx3xWAVECFG>();
  // The cases are the values of STEP, from kStatus as 0 to kConfirm as 5.
  switch (record.m_uReadStepFlag) {
    case 0:
      return Bare(request);
    case 1:
      return TakeRequest(relay, GROUP_WAVE, 1, request) && ask(3, request.address, request.count);
    case 2:
      // The register comes from the list reply, moved on by the channel number: channel 3 is asked
      // for 3 registers behind the first.
      return ask(3, record.m_uChannel1RegAddr + record.m_uChannelNo, 14);
    case 3:
      return ask(3, record.m_uCurPageRegAddr, record.m_uCurPageDataNum);
    case 4:
      return ask(3, record.m_uChannel1RegAddr + 128, 9);
    case 5:
      // A write, so the last argument is the value for the mode register and not a count.
      return ask(6, kMode, 0x1000);
    default:
      return ask(request.function, request.address, request.count);
  }
}

bool ModbusALSTOM143Request(int, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                            ByteWriter& body) {
  MODBUSDEVDEF& relay = port.devices[device];
  if (request.group == GROUP_WAVE) return RecordOfP14x(relay, request, body);
  if (request.group == GROUP_PE) {
    // An event is selected by a write, then read.
    relay.own<DEVALSTOMCFG>().m_iEventStep = request.index;
    // The step is noted before this check. Index 0 is the write that selects, index 1 the read
    // that fetches, so their order in the template matters.
    if (request.index > 1) return false;
    if (request.index == 0) request.function = 6;
  }
  return PutPlain(request, body);
}

bool ModbusALSTOM127Request(int, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                            ByteWriter& body) {
  if (request.group == GROUP_WAVE) return RecordOfP12x(port.devices[device], request, body);
  if (request.group == GROUP_SOE) {
    // Function 7 needs no body. Other requests of this group are sent as ones of GROUP_PE, and
    // their replies belong to that group.
    if (request.function == 7) return true;
    request.group = GROUP_PE;
  }
  return PutPlain(request, body);
}

bool ModbusGE469Request(int, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                        ByteWriter& body) {
  if (request.function > kLastGeFunction) return false;
  const auto group = static_cast<MODBUSGROUP>(request.group);
  return group == GROUP_SOE || group == GROUP_GEEVENT
             ? First(port.devices[device], group, request, body)
             : PutPlain(request, body);
}

bool ModbusPR500URequest(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request, ByteWriter& body) {
  // Requests of GROUP_PE go out with an empty body.
  return request.group == GROUP_PE || PutPlain(request, body);
}

bool ModbusEPM5800MRequest(int, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                           ByteWriter& body) {
  if (request.group == GROUP_PE) {
    const FOLLOWUPS& log = port.devices[device].followUps;
    // Where to read and how much is kept with the device, so each request follows the state of its
    // event log and not the template.
    request.address = static_cast<WORD>(log.m_iEPM5800MReadSoeAddr);
    request.count = static_cast<WORD>(log.m_iEPM5800MReadSoeNum);
  }
  return PutPlain(request, body);
}
