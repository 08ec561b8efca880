// The words of MMS (ISO 9506) that client, server and pass-through share: its messages, its
// services, names, and the requests that a client builds.
#pragma once

#include <functional>

#include "stacks/mms/data.h"

namespace mms {

enum Pdu : Tag {
  kRequest = 0xA0,
  kResponse = 0xA1,
  kError = 0xA2,
  kUnconfirmed = 0xA3,
  kReject = 0xA4,
};

// As requests are tagged.
enum Service : Tag {
  kStatus = 0x80,
  kGetNameList = 0xA1,
  kIdentify = 0x82,
  kRead = 0xA4,
  kWrite = 0xA5,
  kGetVariableAttributes = 0xA6,
  kDefineList = 0xAB,
  kGetListAttributes = 0xAC,
  kDeleteList = 0xAD,
  kGetDomainAttributes = 0x9F25,
  kObtainFile = 0xBF2E,
  kReadJournal = 0xBF41,
  kInitializeJournal = 0xBF43,
  kJournalStatus = 0xBF44,
  kFileOpen = 0xBF48,
  kFileRead = 0x9F49,
  kFileClose = 0x9F4A,
  kFileRename = 0xBF4B,
  kFileDelete = 0xBF4C,
  kFileDirectory = 0xBF4D,
};

// What became of one variable.
enum class Access {
  kDone = -1,
  kHardwareFault = 1,
  kUnavailable = 2,
  kDenied = 3,
  kWrongType = 7,
  kNoSuchObject = 10,
  kWrongValue = 11,
};
Buffer ResultOf(Access access);  // as it stands in a response

struct Name {
  enum Scope : Tag { kNone = 0, kVmd = 0x80, kDomain = 0xA1, kAssociation = 0x82 };
  Scope scope = kNone;
  std::string domain, item;

  static Name Read(const Element& name);
  static Name OfVariable(const Element& variable) { return Read(variable.child(0xA0).at(0)); }
  static Name OfReference(std::string_view reference);  // "domain/item" or "@item"
  std::string reference() const;
  Buffer encoded() const;
  Buffer variable() const { return Wrap(kSequence, {Wrap(0xA0, {encoded()})}); }
};

// What a Read or Write is about: a row of variables (A0) or a list's name (A1).
inline constexpr Tag kVariables = 0xA0, kListName = 0xA1;
Element AccessOf(const Element& service);

// An answer without its invoke id.
struct Reply {
  Tag pdu = 0;  // 0: none came
  Buffer rest;

  static Reply Answer(Buffer service) { return {kResponse, std::move(service)}; }
  static Reply Error(Tag errorClass, int code);
  static Reply Reject(int reason) { return {kReject, Number(0x81, reason)}; }
  // With the invoke id; empty for a message that answers no request.
  static std::optional<std::pair<std::uint32_t, Reply>> Read(const Element& message);
  Element service() const { return pdu == kResponse ? Parse(rest) : Element{}; }
  std::vector<Element> values() const { return service().child(0xA1).children(); }  // of a Read
  bool written(std::size_t index = 0) const { return service().at(index).tag == 0x81; }
};
using OnReply = std::function<void(const Reply&)>;

// Classes of errors.
inline constexpr Tag kDefinitionError = 0x82, kResourceError = 0x83, kServiceError = 0x84,
                     kAccessError = 0x87, kFileError = 0x8B;

Buffer Numbered(Tag pdu, std::uint32_t invokeId, Bytes rest);

// Variables and values are encoded, one behind the other.
Buffer ReadRequest(Bytes variables);
Buffer WriteRequest(Bytes variables, Bytes values);
Buffer InformationReport(Bytes access, Bytes values);

}  // namespace mms
