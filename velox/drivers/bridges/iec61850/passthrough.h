// How the server hands a client's request to the pass-through port of another IED: as a write
// operation, whose m_pParamter points to an Indication. For the two operations that begin and end
// an association it points to the client's mms::Peer, which lives until the second.
#pragma once

#include "stacks/mms/plant.h"

namespace iec61850 {

struct Indication {
  mms::Peer* upstream;
  mms::Bytes service;
  mms::OnReply answer;  // called later, and only when the operation was answered with 1
};

struct RelayedService {
  int code;
  mms::Service service;
};
// clang-format off
inline constexpr RelayedService kRelayedServices[] = {
    {13, mms::kGetDomainAttributes}, {14, mms::kFileOpen}, {15, mms::kFileRead},
    {16, mms::kFileClose}, {17, mms::kFileDirectory}, {18, mms::kFileDelete},
    {19, mms::kFileRename}, {20, mms::kObtainFile}, {21, mms::kGetListAttributes},
    {22, mms::kGetVariableAttributes}, {23, mms::kGetNameList}, {24, mms::kDefineList},
    {25, mms::kDeleteList}, {26, mms::kInitializeJournal}, {27, mms::kJournalStatus},
    {28, mms::kReadJournal}, {31, mms::kRead}, {32, mms::kWrite}};
// clang-format on
inline constexpr int kFirstRelayed = 13, kInitiate = 33, kRelease = 34;

void WakeServer();  // something waits to leave for one of its clients

}  // namespace iec61850
