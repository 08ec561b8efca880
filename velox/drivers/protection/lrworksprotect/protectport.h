// What a port of the protection link keeps, and the parts of its work.
#pragma once

#include <array>
#include <vector>

#include "base/lists/singlelist.h"
#include "driverkit/messages/protectmsg.h"
#include "drivers/protection/lrworksprotect/recordskept.h"
#include "link/syncframes.h"
#include "point/untold.h"
#include "records/events.h"
#include "records/state.h"

struct LRWORKSPROTECTPORTPARAM : PROTECTLINK {
  explicit LRWORKSPROTECTPORTPARAM(int commid);
  ~LRWORKSPROTECTPORTPARAM() { SingleListDelAllData(&m_sVeloxData); }
  LRWORKSPROTECTPORTPARAM(const LRWORKSPROTECTPORTPARAM&) = delete;
  LRWORKSPROTECTPORTPARAM& operator=(const LRWORKSPROTECTPORTPARAM&) = delete;

  SyncFrames m_achRecvBuf;
  bool inUse = false;  // in the last tick; of a pair one line is
  int m_iActiveTimeCnt = 0;
  int m_iStatusTimeCnt = 0;
  int eventsInRow = 0;  // that have left, one in a tick
  // The host asked for all values; an answer goes on at the point where the last packet ended.
  bool m_bAllDi = false;
  bool m_bAllAi = false;
  int dipnt = 0;
  int aipnt = 0;
  // Where the search for changes goes on.
  int changedDi = 0;
  int changedAi = 0;
  SINGLELIST m_sVeloxData;                            // from the relays' drivers, on its way up
  RecordsKept records;                                // on their way up, too
  Untold<std::vector<BYTE>> untold;                   // while the twin tells, and behind that
  std::array<PROTECTCONTENTHEAD, kMaxPorts> given{};  // the last command for each port
  unsigned ended = 0;  // connections, when the port was last looked at
  // When a connection ended with a command under way: what the port still answers isn't for the
  // next one. 0: it didn't.
  std::array<double, kMaxPorts> leftAt{};

  // The points that it serves: of a pair, the main port's.
  int tablePort() const;
  SIO_PARAM_VELOX_DEF& tables() const { return *SioParam[tablePort()].m_psVelox; }

 private:
  int commid_;
};

// Host to relay.
void LrworksProtectByPassData(int commid, LRWORKSPROTECTPORTPARAM& param, const PROTECTMSG& msg);

// One event as a message; FALSE when none of the devices has its point.
BOOL MakeSoeDataPacket(const LRWORKSPROTECTPORTPARAM& param, const SOE_DEF& event, PROTECTMSG& msg);
int FindProtectDevFromPntNoScada(const LRWORKSPROTECTPORTPARAM& param, int iPntNo, int itype);

// Queues the next packet of values: changed ones, or what the host asked for.
void LrworksProtectFindNextProvCmd(int commid, LRWORKSPROTECTPORTPARAM& param);
