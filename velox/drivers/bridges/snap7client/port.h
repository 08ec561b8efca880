// The driver's records, and what its files call of each other.
#pragma once

#include <array>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

#include "driverkit/controls/controls.h"
#include "driverkit/devices/watch.h"
#include "driverkit/jobs/worker.h"
#include "stacks/s7/client.h"

// A command list: the areas that are read in turn for one kind of points.
struct SNAP7_CLIENTCODE {
  static constexpr std::size_t kMost = 256;
  struct Entry {
    WORD wFuncCode = 0;  // the data block
    WORD wRegisterAddr = 0;
    WORD wDataNum = 0;   // bytes
    WORD wDataType = 0;  // the area
    int wStartNo = 0;    // its first point; twice that in the list of digitals
    int refusal = 0;     // the PLC's last word on it; 0: it gave the bytes
  };
  std::vector<Entry> entries;
  std::size_t bCurAddrIdx = 0;
  int wTotalData = 0;
};

// How a point lies in the bytes. One that no register section reaches is read as a byte.
struct SNAP7REGCFG {
  enum Type : BYTE { kNone = 0, kByte = 2, kWord, kDword, kInt, kDint, kReal };
  Type m_chRegCfgType = kNone;
  BYTE m_u8RegCfgArray = 1;  // bytes
};

// A step's address is the byte, its code the bit, and its pause the area.
struct SNAP7_CLIENTYKUNIT : kit::ControlUnit {
  WORD m_wFuncCode = 0;  // the data block
};

struct SNAP7_CLIENTYSUNIT {
  int iDevNo = 0;  // from 1; 0: not usable
  WORD wFuncode = 0, regAddr = 0, wDataType = 0;
};

struct SNAP7_CLIENTDEVDEF {
  enum Kind { kAnalog = 0, kDigital = 1, kCounter = 2, kClock = 8 };

  int m_iRack = 0, m_iSlot = 0;
  WORD m_iConType = 0, m_iLoaclTASP = 0, m_iRemoteTASP = 0;  // of a "CP243"
  bool m_bPasswordFlag = false;
  std::string m_u8Password;
  int m_iRegBitNum = 0;  // nothing depends on it
  std::string m_szDeviceType, m_szTemplateName;

  std::array<SNAP7_CLIENTCODE, 10> m_sCommandConfig;  // by Kind
  std::vector<SNAP7REGCFG> pAiRegCfg, pPiRegCfg;

  kit::DeviceWatch watch;  // untried: not connected; silent: connected, but no read has succeeded
  std::size_t m_iSendQuenceIdx = 0;
};

namespace snap7client {

// What the Timer asks of the reading thread, and what has come of it.
struct Read {
  int kind = 0, index = 0;
  SNAP7_CLIENTCODE::Entry entry;
  bool connect = false;  // first

  bool finished = false;
  bool connected = false;  // `connect` has succeeded
  bool lost = false;       // there is no connection now
  int result = s7::kNotConnected;
  s7::Buffer data;
};

// What waits for the writing thread.
struct Order {
  enum What { kConnect, kBit, kSetPoint, kClock };
  What what = kConnect;
  int number = 0;      // of the control or the set point
  unsigned given = 0;  // which control it is
  s7::TS7DataItem item;
  std::array<BYTE, 4> data{};
  int aipnt = -1, aoType = 0;  // the analog point that shows a set point
  std::chrono::steady_clock::time_point since = std::chrono::steady_clock::now();
};

}  // namespace snap7client

struct SNAP7_CLIENTPORTPARAM {
  int commid = 0;
  kit::StatusPoints status;
  std::string m_achSendQuence;
  double m_dRetryConstTimeOffline = 0, dofflinetime = 0;
  double m_dSendNextCmdTime = 0;  // nothing depends on these two
  bool m_bSendBroadCast = false;
  std::vector<SNAP7_CLIENTDEVDEF> m_psDevices;  // the first one is the PLC
  std::vector<SNAP7_CLIENTYKUNIT> m_sYkConfig;
  std::vector<SNAP7_CLIENTYSUNIT> m_sYsConfig;

  std::optional<double> calledInVain;  // when a connect failed last
  int lastCall = -1;                   // what the reader's last connect has come to
  bool lost = false;                   // the last read left no connection
  std::atomic<int> ok = 0, ko = 0;

  // Shared with the threads, under the lock.
  std::optional<snap7client::Read> read;
  std::deque<snap7client::Order> orders;
  bool closeReader = false, closeWriter = false;
  bool writerStale = false;  // the reader has lost the PLC: so has the writer, unknowingly

  s7::S7Object S7Client, S7Client_write;                         // each its thread's own
  std::mutex reading;                                            // held while S7Client is used
  std::optional<std::chrono::steady_clock::time_point> refused;  // the writer's, beside the reader
  kit::Worker reader, writer;
};

namespace snap7client {

using Port = SNAP7_CLIENTPORTPARAM;
using Device = SNAP7_CLIENTDEVDEF;

Port* PortOf(int commid);  // null without a driver block

// template.cpp
bool SNAP7_CLIENTGetDevParamFromTemplateFile(Port& port, const std::string& ptrTemplate,
                                             int iDevIdx);

// connection.cpp: the first five on the threads
bool CliConnect(Port& port);
bool CliConnect_writer(Port& port);
void CliDisconnect(s7::Client& client);
bool Check(Port& port, int result);
bool Check_write(int result);
void Snap7CloseConnect(Port& port);
void Say(const std::string& text);  // as a protocol's and as a general debug text

// polling.cpp
bool OnlyWrites(const Port& port);
void FindNextSnap7_ClientCommand(Port& port, double now);
void RunReader(Port& port, kit::Stop& stop);

// values.cpp
void ProcessValues(const Port& port, const Read& read);
DWORD RawOfInt(int commid, int point, WORD value);  // of an analog point
void MarkPointsInvalid(const Port& port);
void MarkPointsInvalid(const Port& port, const Read& read);  // those that it would have brought
void OfferAddresses(const Port& port);

// commands.cpp
void RunWriter(Port& port, kit::Stop& stop);

}  // namespace snap7client
