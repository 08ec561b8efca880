// A port that collects from one IED. It keeps an association to each of the IED's two addresses;
// values and controls use one of them until it is lost.
#pragma once

#include <deque>
#include <set>
#include <unordered_map>

#include "driverkit/controls/controls.h"
#include "drivers/bridges/iec61850/wire.h"

namespace iec61850 {

// One attribute of the IED and the point that it feeds. Its value is in the model.
struct ALLDATAVALUE {
  std::string strLogicNodeName, strParamName;  // named as points are; its description
  mms::Node* leaf = nullptr;
  bool boolPointEnable = true, boolBufferedReport = false;
  bool intPointValid = false;
  int AiPointNo = -1, DiPointNo = -1, PiPointNo = -1, SamPointNo = -1, FixPointNo = -1;
  bool YkYtEnableFlag = false;
  int YkYtPointNo = -1;  // from 1

  bool configures = false;    // the point's unit or control model, not its value
  bool heard = false;         // the leaf has the IED's value
  bool exists = false;        // the IED has given it once
  bool refused = false;       // for now, when it was last read
  bool reported = false;      // a report control block tells of every change
  bool interrogated = false;  // and begins with all that it tells
  int status = kUnknown;      // a digital point's last valid one
  bool onlyRead = false;      // which was read, and nobody has told how it came
  double firstAt = 0;         // the time of a state that was there before any change was told
  bool changed = false;       // the report that is taken tells a change, not only what stands
  bool kept = false;          // and it may be older than what was read

  static constexpr int kUnknown = -1, kNoPosition = -2;  // the IED has said that it has none yet

  bool isSetting() const { return FixPointNo >= 0 && !configures; }
  bool isMissing() const { return refused && !exists; }
  // What the IED gave once, or gives as invalid, and nobody would tell when it has it.
  bool isLost() const {
    if (heard) return !intPointValid && !reported && isLive();
    return refused && exists && !(reported && interrogated);
  }
  bool isLive() const { return !configures && !isSetting() && leaf->constraint() != "CO"; }
  // With its data object, so that quality and time are its own.
  mms::Node* readAs() const { return leaf->beside("q") != nullptr ? leaf->object() : leaf; }
};

struct REPORTDEF {
  int portno = 0;
  std::string strDeviceName;
  std::vector<std::string> dblUnBufferedReportName, dblBufferedReportName;
};

struct YKYTPARAM_INFO {
  enum Type { kSelect, kOperate, kCancel };

  int ykytselidx;
  kit::Control order;
  mms::Node* object;  // under CO; null when the model has none
  Type ykyttype;
  int operationtype;  // the control model
  int write_val;
  double since;
};

// Where the reading of settings stands.
enum FIX_FLAG : BYTE {
  FIX_IDLE = 0,
  FIX_READ_VALUES = 1,
  FIX_READ_GROUP = 2,
  FIX_OTHER_REQUEST = 3,
  FIX_SEND_NAMES = 4,
  FIX_FAILED = 253,
  FIX_GROUP_IS_READ = 254,
  FIX_VALUES_ARE_READ = 255,
};
inline constexpr BYTE kUnknownGroup = 255;

// One of the two connections.
struct IEC61850DEVICEDEF {
  Route route;
  Link link;
  bool up = false;
  double calledAt = 0;
  std::string lastFailure;
  bool shared = false;  // another port has its points from there, too, and the log says so

  BYTE bReadFixDataFlag = FIX_SEND_NAMES;
  BYTE bCurrFixGroupNo = kUnknownGroup, bReadFixGroupNo = 0;
  DWORD dwReadFixDataPoint = 0;
  bool readingForHost = false;
};

struct Subscription {
  const mms::Node* block;
  std::string id, dataSet;
  std::vector<mms::Node*> members;  // null: not in our model
  double integrity = 0;             // seconds between the reports that come anyway; 0: none do
  double heardAt = 0;
  double enabledAt = 0;
  bool fresh = false;         // it had kept nothing by then
  double* heardTo = nullptr;  // in the port, of a buffered one
  bool begins = false;        // perhaps with what masters have heard
  bool repeats = false;       // so it does
  double ahead = 0;           // its reports' times then, of ours
  double aheadSince = 0;      // by so much
};

// What lasts as long as one connection is in use.
struct Session {
  bool begun = false;
  bool busy = false, askingAgain = false, readingSettings = false, controlling = false;
  double polledAt = 0, askedAgainAt = 0, QueryFixDataTime = 0;
  std::vector<Subscription> subscriptions;
  std::vector<const mms::ReportControl*> occupied;  // or refused; tried again now and then
  std::map<const mms::Node*, double> readAt;        // of blocks that repeat what they have kept

  struct Selection {
    int write_val;
    BYTE ctlNum;
    double since;
  };
  std::map<const mms::Node*, Selection> selections;
  std::map<const mms::Node*, YKYTPARAM_INFO> unterminated;
  std::set<const mms::Node*> operated;  // their last control has gone too far to be cancelled
};

struct IEC61850CLIENTPORTDEF : ClientItems {
  int commid = 0;
  std::unique_ptr<mms::Model> remote_vmd_ctrl;
  std::vector<ALLDATAVALUE> szAllDataValue;
  std::unordered_multimap<const mms::Node*, std::size_t> rowsOf;  // by leaf, and by quality
  REPORTDEF szReportDef;
  std::array<IEC61850DEVICEDEF, 2> m_psDevices;
  std::size_t CurrentSelidx = 0;
  Session session;
  bool everRead = false;
  std::map<const mms::Node*, mms::Buffer> dblEntryId;  // the last entry of each buffered block
  std::string lastEntries, keptEntries;                // the same, as entries.cpp writes them
  double keptAt = 0;
  // Up to which entry masters have heard the blocks of a data set, by the IED's clock. Of those
  // that this unit has never taken they have heard from its twin.
  std::map<std::vector<mms::Node*>, double> heardTo;
  double heardFromTwin = 0;
  std::deque<YKYTPARAM_INFO> dblYkYtParam;
  BYTE ctlNum = 0;
  int m_iVeloxCommid = 0;
  double now = 0;

  IEC61850DEVICEDEF& current() { return m_psDevices[CurrentSelidx]; }
  // `done` isn't called once the connection is lost: whatever waited for it is given up.
  static void Ask(IEC61850DEVICEDEF& device, mms::Buffer service, mms::OnReply done);
  void ask(mms::Buffer service, mms::OnReply done) {
    Ask(current(), std::move(service), std::move(done));
  }
};
using ClientPort = IEC61850CLIENTPORTDEF;
using Then = std::function<void()>;

void WakeClient();
void Serve(ClientPort& port, double now);  // in each pass

// rows.cpp
void RefreshDataValueParam(int commid, ClientPort* port, bool enableflag);
void GetAllReportList(int commid, ClientPort* port);
const mms::ReportControl* GetFirstRcbPoint(const ClientPort& port);
void RefreshValidDataValueNo(int commid, ClientPort* port);

// values.cpp
// Gives the leaves their values, and the points theirs.
enum class From { kReport, kRead, kGlance };  // the last one tells no events
void Deliver(ClientPort& port, const std::vector<mms::Change>& leaves, From from,
             std::optional<double> time = std::nullopt);  // of the report
// What masters know already. A state that is read or told without a reason has changed if it
// differs from that.
void NoteKnown(ClientPort& port, const std::vector<mms::Change>& leaves);
void ShowRow(ClientPort& port, ALLDATAVALUE& row, double time, From from = From::kReport);
void StoreSetting(int commid, int point, int group, double value);
void InvalidateAll(ClientPort& port);
// Whether the IED may give later what it refuses now: it doesn't say that it has no such thing.
bool IsRefusedForNow(const mms::Reply& reply, std::size_t index = 0);
// Reads in as many requests as it takes. `each` gets what a node's leaves hold: none on failure.
using OnRead = std::function<void(mms::Node&, const std::vector<mms::Change>&, bool refusedForNow)>;
void ReadNodes(IEC61850DEVICEDEF& device, std::vector<mms::Node*> nodes, OnRead each, Then then);
void Poll(ClientPort& port, bool everything, Then then);
void PollMissing(ClientPort& port, Then then);
void PollLost(ClientPort& port, From from, Then then);

// subscribe.cpp
void Subscribe(ClientPort& port, std::vector<const mms::ReportControl*> controls, Then then);
std::vector<const mms::ReportControl*> AllReportControls(const ClientPort& port);
void TakeReport(ClientPort& port, const mms::Report& report);
// A block may stop without a word. What it told is polled then.
void WatchReports(ClientPort& port);
void GiveUpReports(ClientPort& port);
void LeaveToTwin(ClientPort& port);  // masters hear from there what the blocks tell

// entries.cpp
void RecallEntries(ClientPort& port);
void KeepEntries(ClientPort& port);

// controls.cpp
void WorkOffControls(ClientPort& port);
void TakeControlNews(ClientPort& port, const mms::ControlNews& news);
void GiveUpControls(ClientPort& port);

// settings.cpp
inline constexpr DWORD kAllSettings = 0xFFFFFFFF, kRefusedSettings = kAllSettings - 1;
void RefreshSettings(ClientPort& port, DWORD which = kAllSettings);
void WorkOffSettingReads(ClientPort& port, std::size_t index);
void GiveUpSettingRead(ClientPort& port, std::size_t index);
void Iec61850FixDataToMps(int commid, std::size_t index);

}  // namespace iec61850
