// Messages between relays and the protection host: their records, the one builder that relay
// drivers use, and what these drivers ask of the port that links to the host.
//
// A command of the host reaches the driver's VeloxCmdProcess slot. The driver answers at once,
// and sends what the relay says when it is there:
//
//     const kit::ProtectCommand command(*rtumsg);
//     if (!command) return;
//     MakeInteractionCmd(command.link, commid, PROTECT_TAKEN, &command.head, FALSE);
//
//     kit::ProtectMessage answer(commid, command.link, device.provAddr, PROTECT_SETTINGS);
//     answer.head.cCPUNo = cpu;
//     answer.values(1, 7);        // actual values, from the device's setting 7 on
//     answer.number(7, 0.5f);
//     answer.text(8, "YES");      // a message that is full leaves by itself
//     answer.send();
//     MakeInteractionCmd(command.link, commid, PROTECT_DONE, &answer.head, FALSE);
//
// Numbers in these records have the machine's byte order; the link's port turns them. Main
// thread, or a worker that holds the lock.
#pragma once

#include <array>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/types.h"
#include "driverkit/line/values.h"
#include "records/commands.h"

// MsgType of an RTUMSG.
inline constexpr WORD kProtectToDevice = 202;
inline constexpr WORD kProtectToHost = 203;

inline constexpr DWORD kNoProtectCommand = 0xFFFFFFFF;  // ummid of what nobody asked for

struct __attribute__((packed)) PROTECTMSGHEAD {
  DWORD MsgType;
  DWORD PortNumber;
  DWORD MsgLen;  // of the data that follow
};
static_assert(sizeof(PROTECTMSGHEAD) == 12);

// A message as links build and receive it. Data that drivers hand up may be longer.
struct __attribute__((packed)) PROTECTMSG {
  DWORD MsgType;
  DWORD PortNumber;
  DWORD MsgLen;
  BYTE MsgData[2048];
};
static_assert(sizeof(PROTECTMSG) == 12 + 2048);

enum PROTECT_TYPE : DWORD {
  PROTECT_COMMAND = 1,
  PROTECT_DATA = 2,
  PROTECT_STATUS = 3,
  PROTECT_ALL_ANALOGS = 38,
  PROTECT_ALL_DIGITALS = 39,
  PROTECT_ALIVE = 240,
};

// What the data of types 1 and 2 begin with.
struct __attribute__((packed)) PROTECTCONTENTHEAD {
  DWORD ummid;      // the host's number for its command
  DWORD uAddr;      // the device, as the host calls it
  BYTE cFixNo;      // setting group, 255 = not given
  BYTE cCPUNo;      // 255 = not given
  DWORD uFuncCode;  // what is asked, or what the data are
  DWORD uReserved;
};
static_assert(sizeof(PROTECTCONTENTHEAD) == 18);

// Function codes that more than one driver sends.
enum PROTECT_FUNCTION : DWORD {
  PROTECT_TAKEN = 2,  // the command is under way, its data follow
  PROTECT_SETTINGS = 3,
  PROTECT_DONE = 4,  // the exchange is over: done, refused or not known
  PROTECT_BUSY = 6,
  PROTECT_ANALOGS = 10,
  PROTECT_DIGITALS = 12,
  PROTECT_RECORD = 15,
  PROTECT_EVENT = 19,
  PROTECT_EVENT_TEXT = 20,
  PROTECT_ONE_SETTING = 33,
};

// Answers a command on the link's port `commid` for the device port `sourcommid`. Only
// replies are sent so: 2, 4, 5, 14, 16, 24 and 27.
void MakeInteractionCmd(int commid, int sourcommid, DWORD ResponseFunc,
                        const PROTECTCONTENTHEAD* pSourHead, BOOL bBoardCast);
// The same for the link itself, which answers with the command's own port number.
BOOL SendResponsetoMMI(int commid, DWORD mmid, DWORD ResponseType, const PROTECTMSG* pmsg);
// Sends a message on the link's port. FALSE when it wasn't queued.
BOOL FormatDataAndSend(int commid, const PROTECTMSG* pmsg);

// The order of a message's numbers. One that can't be read has no data afterwards.
void AllNetToHostByteSequence(PROTECTMSG* pmsg);
void AllHostToNetByteSequence(PROTECTMSG* pmsg);

// Whether a device port works on a command of the host.
struct PORTSTATUS {
  BOOL bPortIdle = TRUE;
  DWORD timeOut = 0;  // ticks after which it counts as idle again
  DWORD mmid = kNoProtectCommand;
  BOOL held = FALSE;  // see HoldProtectPort
};
inline constexpr DWORD kProtectCommandTicks = 500;
inline constexpr DWORD kGiveUpCommand = 255;  // the function code

struct LRWORKSPROVDEVDEF {
  int m_iRealCommid;  // the device's port
  int m_iProvAddr;    // the device, as the host calls it
};

// What a port that runs the link keeps for others to see; its ExtInfo.
struct PROTECTLINK {
  std::vector<LRWORKSPROVDEVDEF> m_psProvDev;
  std::array<PORTSTATUS, kMaxPorts> m_pPrtPortStatus;
};
PROTECTLINK* GetProtectLink(int commid);  // null for any other port

BOOL IsProtectPortIdle(int commid, const PROTECTLINK* param);
BOOL GetProtectPortIdle(int commid, const PROTECTLINK* param, PORTSTATUS* status);
BOOL SetProtectPortIdle(int commid, PROTECTLINK* param, const PORTSTATUS* status);
// A driver that has finished a command says so here: {} is idle.
BOOL SetProtectPortIdleEx(int commid, int iVeloxCommid, const PORTSTATUS* pStatus);
// The first data of a command make the port idle, unless its driver holds it: then only the driver
// knows when the exchange is over. It hears of a host that gives up or has left, by the command
// kGiveUpCommand.
void HoldProtectPort(int commid, int link);
void ReleaseProtectPort(int commid, int link);
void ReduceTimeOut(PROTECTLINK* param);
void DispPrtPortStatus(int commid, const PROTECTLINK* param);

namespace kit {

// A host's command as the driver's slot gets it. False when the message is none.
struct ProtectCommand {
  explicit ProtectCommand(const RTUMSG& message);
  explicit operator bool() const { return link >= 0; }

  int link = -1;  // the port to answer
  PROTECTCONTENTHEAD head{};
  Bytes data;  // behind the head, inside the message
};

// One value of a command that writes settings.
struct ProtectValue {
  BYTE type;  // 0 number, 1 switch, 3 text
  float value;
  std::string_view text;
};
bool ReadValue(ByteReader& data, ProtectValue& value);  // false at the end

// Data for the host. What has been sent stays in the message, so that it can go once more
// with another function code.
class ProtectMessage {
 public:
  static constexpr int kEveryLink = -1;
  static constexpr std::size_t kMostData = 16380;  // the head included

  ProtectMessage(int commid, int link, DWORD address, DWORD function);
  ProtectMessage(const ProtectMessage&) = delete;
  ProtectMessage& operator=(const ProtectMessage&) = delete;
  virtual ~ProtectMessage() = default;

  PROTECTCONTENTHEAD head;
  // A list with more data than this leaves before its next setting. No setting needs the
  // room that is left.
  std::size_t full = kMostData - 1100;

  // Anything behind the head.
  ByteWriter& body() { return body_; }
  void clear();

  // A list of settings or of protection values: the kind of their description, then items
  // that name their setting, numbered from 1.
  void values(BYTE kind, DWORD first);
  void number(DWORD setting, float value);
  void state(DWORD setting, bool on);
  void text(DWORD setting, std::string_view text);  // up to 255 bytes

  // Disturbance records: which there are, and a file of one of them, frame by frame.
  enum Place : BYTE { kMiddle = 0, kLast = 0x40, kFirst = 0x80, kOnly = 0xC0 };
  void recordNames(std::span<const std::string> names);
  void recordFrame(Place place, BYTE number, std::string_view name, Bytes data);  // sends it

  virtual void send();

 private:
  void item(DWORD setting, Bytes bytes);

  RTUMSG message_;
  ByteWriter body_;
  int commid_;
  int link_;
  BYTE kind_ = 0;
  DWORD setting_ = 0;  // of the last item
};

// A record's text file. Frames carry whole lines.
class ProtectTextFile {
 public:
  ProtectTextFile(ProtectMessage& message, std::string_view name)
      : message_(message), name_(name) {}
  void line(std::string_view text);
  void end();

 private:
  void send(ProtectMessage::Place place);

  ProtectMessage& message_;
  std::string name_;
  std::string text_;
  BYTE frames_ = 0;
  bool first_ = true;
};

// Sends a message of header and data on a link's port; false when it wasn't queued.
bool SendProtectMessage(int commid, Bytes message);
std::vector<BYTE> ProtectFrame(int commid, Bytes message);  // as it leaves; empty when it can't
// Turns the numbers of such a message; false when it can't be read.
bool ProtectToNet(std::span<BYTE> message);
bool ProtectToHost(std::span<BYTE> message);

}  // namespace kit
