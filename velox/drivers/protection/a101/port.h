// What an A101 port knows of its devices, and what the driver's files ask of each other.
//
// A frame is destination, source, function, length, four header bytes, data and a CRC-8. A device
// holds up to four measuring units, and most exchanges go through them one after the other: each
// reply queues the next request.
#pragma once

#include <array>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "driverkit/devices/schedule.h"
#include "driverkit/disturbances/comtrade.h"
#include "driverkit/line/collector.h"
#include "driverkit/line/lineecho.h"
#include "drivers/protection/a101/storage.h"
#include "drivers/protection/errand.h"
#include "drivers/protection/refused.h"
#include "drivers/protection/relayport.h"

namespace a101 {

using kit::Bytes;
using Words = std::vector<WORD>;

inline constexpr BYTE kMaster = 0x80;
inline constexpr BYTE kNoSection = 0xFF;
inline constexpr WORD kNoGroup = 0xFFFF;
inline constexpr int kConfigBytes = 132;
inline constexpr int kConfigPoints = 8;        // the block's first words
inline constexpr int kMostCoefficients = 126;  // in a reply
inline constexpr std::size_t kMostSettings = 301;
inline constexpr std::size_t kNamedAnalogs = 32;
inline constexpr int kInspections = 3;  // in a row, for each period

enum Request : BYTE {
  kInspect = 0x02,
  kSelect = 0x04,
  kExecute = 0x05,
  kSendSettings = 0x07,
  kConfirmSettings = 0x08,
  kReadSettings = 0x09,
  kReadSection = 0x0A,
  kSwitchSection = 0x0B,
  kWriteCoefficients = 0x0C,
  kReadMemory = 0x0D,
  kReadClock = 0x0F,
  kSetClock = 0x10,
  kReadCoefficients = 0x12,
  kReadConfig = 0x15,
  kWriteConfig = 0x16,
  kReadWave = 0x1F,
  kReadGroundInfo = 0x70,
  kReadGroundCounts = 0x71,
  kReadVersion = 0x80,
  kReadOperations = 0x82,
  kReadAbnormals = 0x83,
};
inline constexpr BYTE kReplyOffset = 0x20;  // most replies have their request's code and this

// The server's write operations.
enum Operation {
  kOpSectionTold = 0,  // an answer that nobody asked for
  kOpSendSettings = 1,
  kOpSwitchSection = 2,
  kOpReadSection = 3,
  kOpStoreWord = 4,
  kOpStoreState = 5,
  kOpWriteCoefficients = 6,
  kOpWriteConfig = 7,
  kOpReadSettings = 8,
  kOpReadCoefficients = 9,
  kOpReadConfig = 10,
};

// A device's points of one kind in the port's table.
struct A101DBORIENTATION {
  int m_iStartPntNo = 0;
  int m_iPntNum = 0;
};

// An entry of the ground information.
struct A101DBINFO {
  BYTE m_u8Zuno = 0;
  std::string m_szName;  // UTF-8
  std::string m_szDataType;
  int m_iPntNo = -1;

  bool digital() const { return m_szDataType == "DBYTE"; }
};

struct A101YKPARAM {
  int m_iYkYtPointNo = 0;  // the port's number, from 1; 0: it can't be switched this way
  int m_iYkYtA101PointNo = 0;
};
struct A101YKUNIT {
  A101YKPARAM m_sYkClose, m_sYkOpen;
};

// What a template says, with the points of one device.
struct Layout {
  bool missing = false;  // no such template
  bool placed = false;  // its points and controls stand where it says, not behind the last device's
  A101DBORIENTATION sAiDBOrientation, sGroundFaultNumDBOrientation, sGroundInfoDBOrientation;
  A101DBORIENTATION sDiDBOrientation, sPiDBOrientation, sFixDBOrientation;
  std::vector<A101DBINFO> groundInfo;
  std::vector<A101YKUNIT> sYkConfig;
  std::vector<AICHANNElDISTURBANCE> AiDisTur;
  std::vector<DICHANNElDISTURBANCE> DiDisTur;
};

struct CMDDEF {
  std::int64_t CmdTimerCnt = 0;
  DWORD CmdTimerConst = 0;  // ticks; 0: never
};

// A list that is read item by item, one in each turn of the device.
struct Walk {
  BYTE items;
  BYTE next = 0;
  bool asked = false;                    // and not yet answered
  std::map<int, std::string> told = {};  // the last entry of each item
};

// What a device tells once, when it is back: its coefficients, its configuration and its settings.
// Each answer leads to the next request, so one that a busy device passes over would be the last.
class Introduction {
 public:
  bool asks(Request code) {  // true: it was passed over the last time
    last_ = code;
    underWay_ = true;
    return code == missing_;
  }
  Request last() const { return last_; }
  // On each turn of the device. Its last answer hasn't led on, or something would be on the line.
  bool leavesAgain(double now) {
    if (std::exchange(underWay_, false)) {
      missing_ = last_;
      passedOver_.hears(false, now);
    }
    return underWay_ = passedOver_.leavesAgain(now);
  }

 private:
  Request last_ = kReadCoefficients;
  std::optional<Request> missing_;
  bool underWay_ = false;
  protection::Refused passedOver_;
};

struct Unit {
  BYTE address = 0;
  Words pDeviceCoefficientValue;
  std::array<WORD, kConfigBytes / 2> szDeviceConfigValue{};
  bool configKnown = false;
  BYTE storedWords = 0;  // bit k: configuration word k was given by a write operation
};

// The settings on their way to a device.
struct Transfer {
  BYTE section = 0;
  std::vector<Words> words;  // of each unit
  std::size_t unit = 0;
  std::size_t from = 0, to = 0;  // the words of the frame that was sent last
  WORD wFixFrameNo = 0;
  bool confirming = false;
};

// A fault wave while it is read.
struct Wave {
  WORD wFaultGroupNo = 0, wFaultId = 0, wAlarmId = 0, wExternSwitch = 0, wFaultPhase = 0;
  WORD year = 0;
  DWORD seconds = 0;
  WORD milliseconds = 0;
  WORD lastFrame = 0;
  std::size_t analogs = 0, states = 0;  // values that have come, of all channels
  kit::comtrade::Record record;
};

struct A101DEVDEF : Layout {
  int index = 0;
  BYTE bDevAddr = 0;
  std::vector<Unit> units;  // at least one
  BYTE askedUnit = 0;       // by the last request that goes from unit to unit
  std::string m_szDeviceType, m_szDeviceProtectVersion, m_szTemplateName;
  bool newGeneration = false;  // protocol version 1.03, not 1.01, which knows no versions
  int m_iDeviceVersionNum = 0;
  bool m_bSoeEqualChangeDi = false;
  std::vector<std::string> strAiName, strAiUnit;  // kNamedAnalogs of each
  int firstVersionPoint = 0;

  kit::DeviceWatch watch;
  bool clockMissed = false;  // the last contact got no answer to the read of its clock
  Introduction introduction;
  std::array<CMDDEF, 7> CmdTime;
  int curCmdIdx = 0;
  int InspectCnt = 0;
  int inspected = 0;  // over UDP: the inspections in a row that it has answered
  Walk waveGroups{16}, operationLog{17}, abnormalLog{17};
  WORD wGroundInfoReqGroupIndex = kNoGroup;

  BYTE bAiFrameNo = 0;
  int ReceivedAiNum = 0;
  float frequency = 50;
  WORD wFaultFrameNo = 0;
  std::optional<Wave> wave;
  bool waveGoesOn = false;    // its next frame is due
  bool wavesInOneGo = false;  // it begins a wave anew behind any other request

  BYTE bCurrentFixSectionNo = 0;
  BYTE bUsingReadFixSectionNo = kNoSection, bUsingWriteFixSectionNo = kNoSection;
  Words m_pFixDataValue;            // of the frames read so far
  std::map<int, int> owedSections;  // reads of each that have left, and are unanswered
  std::optional<Transfer> transfer;
  int iDeviceCoefficientNum = 0;
  int configStride = kConfigBytes;  // points from one unit's configuration to the next one's
  bool awaited = false;             // the pending write operation waits for this device
  double awaitedSince = 0;          // what was queued before is nothing of the operation

  // Behind the template's analog points: versions, memory, coefficients, configuration.
  int memoryPoint() const { return firstVersionPoint + m_iDeviceVersionNum; }
  int coefficientPoint(std::size_t unit) const {
    return memoryPoint() + 1 + iDeviceCoefficientNum * static_cast<int>(unit);
  }
  int configPoint(std::size_t unit) const {
    return coefficientPoint(units.size()) + configStride * static_cast<int>(unit);
  }
};
using Device = A101DEVDEF;

// Over UDP devices may report by themselves, and then silence means nothing. One whose answers have
// come for a whole period owes them from then on.
inline bool AnswersInspections(const Device& device) { return device.inspected >= kInspections; }

struct A101PORTDEF {
  int commid = 0;
  SIO_PARAM_VELOX_DEF* m_psVelox = nullptr;
  std::vector<Device> m_psDevice;
  kit::PollCycle cycle;
  bool resetWhileClosed = false;
  int turnsSinceWave = 0;  // of all devices, behind the last frame of one
  kit::Collector collector{1254};
  kit::LineEcho echo;
  protection::Errand asked;      // kind: the function code; item: the first byte of the data
  std::vector<BYTE> clockFrame;  // that left last
  kit::ControlsUnderWay controls{protection::kErrand};
  Storage storage;
};
using Port = A101PORTDEF;

// A good frame of a known device.
struct Reply {
  Port& port;
  Device& device;
  const char* handler;  // for the console
  Bytes frame;
  protection::Errand asked;  // device -1: it wasn't asked

  BYTE code() const { return frame[2]; }
  BYTE unitAddress() const { return frame[5]; }
  bool more() const { return frame[6] != 0; }
  BYTE number() const { return frame[7]; }
  Bytes data() const { return frame.subspan(8, frame.size() - 9); }
  int devices() const { return static_cast<int>(port.m_psDevice.size()); }
  // The unit's place in its device; none for an address that the device doesn't have.
  std::optional<std::size_t> unit() const;
  // Lets `ask` queue the request for the next unit. False after the last one, and when another unit
  // has answered than was asked: it would do so for ever.
  bool askNextUnit(const std::function<void(BYTE address)>& ask) const;
};
using Handler = void(const Reply&);

// template.cpp
void ReadTemplates(Port& port);

// requests.cpp. False: nothing was queued.
BYTE A101CalBch(Bytes bytes);
BYTE CheckOfWords(std::span<const WORD> words);
// A clock setting, as it leaves.
std::vector<BYTE> WithTimeOfNow(Bytes frame);
using Header = std::array<BYTE, 4>;
bool QueueFrame(Port& port, const Device& device, Request code, Header header, Bytes data,
                kit::Buffer buffer = kit::kCommand, protection::Errand errand = {});
bool MakeA101GeneralCommand(Port& port, Device& device, BYTE unit, Request code,
                            kit::Buffer buffer = kit::kCommand);
bool MakeA101FixOperationCommand(Port& port, Device& device, BYTE unit, Request code, BYTE section);

// polling.cpp
void InitA101CommandBuffer(Port& port);

// values.cpp
DAY_TIME TimeOf(int year, DWORD seconds, int milliseconds);
float RealOf(Bytes four);
Handler A101VersionResponseProcess, A101MemoryResponseProcess, A101TimeResponseProcess,
    A101AiResponseProcess, A101ChangeAiResponseProcess, A101DiResponseProcess,
    A101SoeResponseProcess, A101PiResponseProcess;

// waves.cpp, logs.cpp
Handler A101FaultWaveResponseProcess, A101OperationLogResponseProcess,
    A101AbnormalLogResponseProcess, A101FaultReportResponseProcess, A101GroundInfoResponseProcess,
    A101GroundFaultStaticsResponseProcess;

// settings.cpp
bool BeginTransfer(Port& port, Device& device, BYTE section);
// A slow device answers a frame and its repeat: the second answer isn't the next frame's.
bool IsRepeated(const Device& device, Bytes frame);
Handler A101ReadFixResponseProcess, A101TranslateFixResponseProcess, A101ConfirmFixResponseProcess,
    A101FixSectionResponseProcess;

// parameters.cpp
bool StoreWord(Device& device, int point, WORD value);
Handler A101CoEfficientResponseProcess, A101ConfigResponseProcess;

// commands.cpp
Device* FindA101DevFromYkYtPnt(Port& port, int point);  // null: nobody has that control
Handler A101YkYtAck;
struct Pending {
  int command = 0;  // 0: the server doesn't wait for this device
  int value = 0;
};
Pending PendingOf(const Port& port, const Device& device);
// The server hears of a failure at once, and of success when the last of its devices is done.
void Finish(Port& port, Device& device, int command, bool done, int value);
void AnswerOperation(const Port& port, int command, bool done, int value);

}  // namespace a101
