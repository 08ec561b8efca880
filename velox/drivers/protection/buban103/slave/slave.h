// The forwarding side, and what its files call of each other.
//
// The gateway is a secondary station: it speaks only when asked, one frame for each of the
// master's. A request is acknowledged and kept in a slot of its device; a later poll answers it.
#pragma once

#include "driverkit/points/source.h"
#include "drivers/protection/buban103/port.h"

namespace buban103 {

// A frame that has grown to this length takes no more points.
inline constexpr std::size_t kFullFrame = 230;

// A served device on its port.
struct Served {
  Port& port;
  PROVDEVDEF& device;

  const Model& model() const { return *device.model; }
  Octets head(BYTE type, BYTE vsq, BYTE cause, BYTE fun, BYTE inf) const {
    return {type, vsq, cause, device.m_u8DevAddr, fun, inf};
  }
  Octets genericHead(BYTE cause, BYTE inf = iec103::kReadEntry, BYTE rii = 0) const;
  std::size_t frameLength(const Octets& asdu) const;  // so far
  bool hasRoom(const Octets& asdu, const DBINFO& entry) const;
  void answer(Octets asdu) const;
  void noData() const;

  // Its digital, analog or counter points, as far as the port has them.
  std::span<const DBINFO> points(PNT_KIND kind) const;
  kit::Source source(PNT_KIND kind, int index) const;
  bool changed(PNT_KIND kind, int index) const;
  bool takeChange(PNT_KIND kind, int index) const;  // the mark, which is cleared
  void markChange(int digital) const;

  // Keeps a request for a poll of this class. Null when all slots are taken.
  PROV_MASTERPARAM* store(Bytes asdu, BYTE pollClass) const;
  bool canStore() const;
  PROV_MASTERPARAM* stored(BYTE pollClass) const;
};

// link.cpp
void ProvReceive(Port& port, const BYTE* buf, int len);
void ProvTick(Port& port, double now);
void ProvMakeFrame(Port& port, BYTE address, BYTE function, Bytes asdu = {});

// served.cpp
int TablePort(const Port& port);  // of a pair: the master port
SIO_PARAM_VELOX_DEF& TablesOf(const Port& port);
// A measurand as ASDU 50 has it.
DWORD MeasurandOf(const kit::Source& source);
void AppendTime(Octets& asdu, const DAY_TIME& time);

// polls.cpp
bool ProvHaveClassOne(Port& port, const Station& station);
// The master has got the last answer of this line, or never will: then its event is told again.
void EndTold(const Port& port, const Station& station);
void TakeToldBack(const Port& port, const Station& station, bool eitherLine);
void ProvPL1process(Port& port, Station& station);
void ProvPL2process(Port& port, const Station& station);

// states.cpp. An index is a digital's place in its device.
void NoteTold(const Served& served, int index, bool on, bool event = false);
void ForgetTold(const Served& served);
void NoteLeftOut(const Served& served, int index, BYTE scan);  // of an interrogation
// The source's, or that of an event which the master has heard and whose state is still to follow.
bool StandingState(const Served& served, int index);
void WatchStates(const Served& served, double now);
int UntoldState(const Served& served);  // -1: the master knows them all
void TellState(const Served& served, int index);

// interrogation.cpp
inline constexpr BYTE kFirstStep = 1;
void ProvTGIprocess(const Served& served, PROV_MASTERPARAM& request);
void ProvCIprocess(const Served& served, PROV_MASTERPARAM& request);

// generic.cpp
void ProvGCprocess(const Served& served, PROV_MASTERPARAM& request);

// controls.cpp
void ProvJudgeAsdu10Ykyt(const Served& served, const Asdu& asdu);  // there is room to store it
void ProvGRCprocess(const Served& served, PROV_MASTERPARAM& request);
void ProvDCprocess(const Served& served, PROV_MASTERPARAM& request);
bool IsOrder(const PROV_MASTERPARAM& request);  // to be passed on or answered
// Passes it on, unless it was. False while its device hasn't spoken.
bool HasVerdict(const Served& served, PROV_MASTERPARAM& request);
void ProvControlResult(Port& port, const kit::Control& result);
void ExpireControls(const Served& served, double now);

// writes.cpp
ft12::Answer ProvJudgeGDprocess(const Served& served, const Asdu& asdu);
void ProvGDprocess(const Served& served, PROV_MASTERPARAM& request);
PROV_FIXPARAM* WriteToReport(const Served& served);
void ProvWriteFixPl1Data(const Served& served);
void Buban103WriteFixIsOverTime(const Served& served);
void Buban103ProvMakeVeloxCmd(Port& port, const PROTECTCONTENTHEAD& result);

}  // namespace buban103
