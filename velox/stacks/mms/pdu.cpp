/*
 * Encodes and reads what surrounds the MMS services: names of variables and lists, invoke ids,
 * error replies and the requests of a client. The functions keep no state. `Reply::Read` takes
 * apart what `Numbered` puts together, so the two must agree on the tag of the id.
 */
#include "stacks/mms/pdu.h"

namespace mms {

Buffer ResultOf(Access access) {
  return access == Access::kDone ? Wrap(0x81) : Number(kFailure, static_cast<int>(access));
}

Name Name::Read(const Element& name) {
  if (name.tag == kDomain) return {kDomain, name.at(0).text(), name.at(1).text()};
  if (name.tag == kVmd || name.tag == kAssociation) return {Scope{name.tag}, "", name.text()};
  return {};
}

Name Name::OfReference(std::string_view reference) {
  if (reference.starts_with('@')) return {kAssociation, "", std::string(reference.substr(1))};
  const std::size_t slash = reference.find('/');
  if (slash == std::string_view::npos) return {kVmd, "", std::string(reference)};
  // "/item" belongs to the VMD, for `reference` writes an empty domain that way.
  return {slash == 0 ? kVmd : kDomain, std::string(reference.substr(0, slash)),
          std::string(reference.substr(slash + 1))};
}

std::string Name::reference() const {
  return scope == kAssociation ? '@' + item : domain + '/' + item;
}

Buffer Name::encoded() const {
  if (scope != kDomain) return Text(scope, item);
  return Wrap(kDomain, {Text(kVisibleTag, domain), Text(kVisibleTag, item)});
}

Element AccessOf(const Element& service) {
  // A Read keeps its access inside A1, a Write has it in front.
  return service.tag == kRead ? service.child(0xA1).at(0) : service.at(0);
}

Reply Reply::Error(Tag errorClass, int code) {
  return {kError, Wrap(0xA2, {Wrap(0xA0, {Number(errorClass, code)})})};
}

std::optional<std::pair<std::uint32_t, Reply>> Reply::Read(const Element& message) {
  const Element number = message.at(0);
  // The id is a plain integer in responses but tagged 0x80 in errors and rejects. A reject without
  // one answers no request.
  const bool answers = (message.tag == kResponse && number.tag == kIntegerTag) ||
                       ((message.tag == kError || message.tag == kReject) && number.tag == 0x80);
  if (!answers) return std::nullopt;
  // What follows the id is copied, so the reply may outlive the message.
  return std::pair(static_cast<std::uint32_t>(number.integer()),
                   Reply{message.tag, Copy(message.body.subspan(number.whole.size()))});
}

Buffer Numbered(Tag pdu, std::uint32_t invokeId, Bytes rest) {
  return Wrap(pdu,
              {Number(pdu == kRequest || pdu == kResponse ? kIntegerTag : 0x80, invokeId), rest});
}

Buffer ReadRequest(Bytes variables) {
  return Wrap(kRead, {Wrap(0xA1, {Wrap(kVariables, {variables})})});
}

Buffer WriteRequest(Bytes variables, Bytes values) {
  return Wrap(kWrite, {Wrap(kVariables, {variables}), Wrap(0xA0, {values})});
}

Buffer InformationReport(Bytes access, Bytes values) {
  return Wrap(kUnconfirmed, {Wrap(0xA0, {access, Wrap(0xA0, {values})})});
}

}  // namespace mms
