// Only the path of a request says what it is: a picture's Base64 text may spell any suffix.
#include "drivers/gates/packettypes.h"

#include "base/log.h"
#include "drivers/gates/texts.h"

namespace gates {

const Service* ServiceOf(std::span<const Service> services, std::string_view path,
                         std::string_view interface) {
  for (const Service& service : services)
    if (Names(path, interface, service.suffix)) return &service;
  return nullptr;
}

namespace cpsb {

const Service* ServiceOf(const Port& port, const http::Message& request) {
  static constexpr Service kServices[] = {
      {"/reg", kRegistration}, {"/gsk", kEntryKey},       {"/endu", kEntryRecord},
      {"/exdu", kExitRecord},  {"/viu", kImage},          {"/vpids", kSuppledRecord},
      {"/endx", kPassRecord},  {"/vis", kSuppledPicture}, {"/msgsts", kMessageStatus},
      {"/ugs", kDeviceStatus}};
  return gates::ServiceOf(kServices, request.path, port.m_szInterfaceName);
}

Lane KeyLane(const Gate& gate, const http::Message& request) {
  const auto type = QueryNumber(request, "GateType");
  return type != gate.type[kEntry] && type == gate.type[kExit] ? kExit : kEntry;
}

static int SentType(const Port& port, const Gate& gate, const http::Message& request, bool own) {
  const Service* service = ServiceOf(port, request);
  if (service == nullptr || service->type >= kMessageStatus)
    return own ? kDeviceStatus : kRelayedOther;
  const int lane = service->type == kEntryKey ? KeyLane(gate, request) : 0;
  return service->type + lane + (own ? 0 : kRelayed);
}

}  // namespace cpsb

namespace smzzj {

const Service* ServiceOf(std::string_view path, std::string_view interface) {
  static constexpr Service kServices[] = {
      {"/reg", kRegistration},     {"/gsk", kKey},
      {"/enduV2", kEntryRecordV2}, {"/endu", kEntryRecord},
      {"/exduV2", kExitRecordV2},  {"/exdu", kExitRecord},
      {"/viu", kEntryImage},       {"/artivpids", kManualRecord},
      {"/vpids", kSuppledRecord},  {"/vis", kSuppledPicture},
      {"/endx", kEntryPass}};
  return gates::ServiceOf(kServices, path, interface);
}

const Service* DownlinkServiceOf(const Port& port, std::string_view path) {
  static constexpr Service kServices[] = {
      {"/pic", kFaceData}, {"/uctl", kPersonControl}, {"/dctl", kGateControl}};
  return gates::ServiceOf(kServices, path, port.m_szInterfaceName);
}

std::optional<Lane> LaneOf(const http::Message& request) {
  const int type = QueryNumber(request, "GateType").value_or(-1);
  if (type == 1 || type == 2) return type == 1 ? kEntry : kExit;
  const auto direction = QueryNumber(request, "GateDirection");
  if (!direction || *direction > 2) return std::nullopt;
  return static_cast<Lane>(kPersonEntry + *direction);
}

Topic TopicOf(int type) {
  static constexpr Topic kByType[] = {kIncome,        kIncome,       kOutcome,     kOutcome,
                                      kIncomeImage,   kOutcomeImage, kSuppledData, kSuppledData,
                                      kSuppledImage,  kInPerson,     kOutPerson,   kInPersonImage,
                                      kOutPersonImage};
  return kByType[type - kEntryRecord];
}

void LogType(const char* function, int type) {
  VLOG("%s %d packettype=%d [%s]\n", function, __LINE__, type, dov_cpsb_packagetype(type));
}

// The first of the record's four gates that the query names with its type.
static Lane LaneNamed(const Gate& gate, const http::Message& request) {
  for (const Lane lane : {kEntry, kExit, kPersonEntry, kPersonExit})
    if (QueryText(request, "GateNo") == gate.number[lane] &&
        QueryNumber(request, "GateType") == gate.type[lane])
      return lane;
  return kPersonBoth;
}

static int SentRegistrationOrKey(const Port& port, const Gate& gate, const http::Message& request,
                                 int first) {
  if (port.m_iVersion != 0) {
    const auto lane = LaneOf(request);
    return lane ? first + *lane : kUnknown;
  }
  const int lane = LaneNamed(gate, request);
  return first == kKey || lane <= kExit ? first + lane : kUnknown;
}

// A picture doesn't say what it shows: it belongs to a record that was answered.
static int SentImage(const Gate& gate) {
  for (const auto& [record, image] : {std::pair{kIncome, kEntryImage},
                                      {kOutcome, kExitImage},
                                      {kInPerson, kEntryPhoto},
                                      {kOutPerson, kExitPhoto}})
    if (gate.sent[record].received) return image;
  return kUnsupported;
}

static int SentPass(const Port& port, const Gate& gate, const http::Message& request) {
  const auto record = Get_Smzzj_GateNo_cJson_to_struct(port, request);
  if (!record) return kEntryPass;
  const bool in = record->gateNo == gate.number[kPersonEntry];
  const bool out = record->gateNo == gate.number[kPersonExit];
  return (in != out ? in : record->direction == 0) ? kEntryPass : kExitPass;
}

static int SentOther(const Port& port, std::string_view path) {
  const bool old = port.m_iVersion == 0;
  if (const Service* service = DownlinkServiceOf(port, path)) return service->type;
  if (Names(path, port.m_szInterfaceName, "/iotugs")) return old ? kRelayedStatus : kGatewayStatus;
  if (Names(path, port.m_szInterfaceName, "/ugs")) return kDeviceStatus;
  return old ? kUnsupported : kHttpAnswer;
}

// Of the port's own requests: the others bring their types along.
static int SentType(const Port& port, const Gate& gate, const http::Message& request) {
  const Service* service = ServiceOf(request.path, port.m_szInterfaceName);
  if (service == nullptr) return SentOther(port, request.path);
  switch (service->type) {
    case kRegistration:
    case kKey:
      return SentRegistrationOrKey(port, gate, request, service->type);
    case kEntryImage:
      return SentImage(gate);
    case kEntryPass:
      return SentPass(port, gate, request);
    default:
      return service->type;
  }
}

}  // namespace smzzj

int SentType(const Port& port, const Outgoing& request) {
  if (request.type != 0) return request.type;
  const std::string_view text = request.text;
  const std::size_t headEnd = std::min(text.find("\r\n\r\n"), text.size());
  http::Message message = http::ReadHead(text.substr(0, headEnd));
  message.body = text.substr(headEnd);
  const Gate& gate = port.gates[request.gate];
  if (port.smzzj) return smzzj::SentType(port, gate, message);
  return cpsb::SentType(port, gate, message, request.from == port.commid);
}

}  // namespace gates
