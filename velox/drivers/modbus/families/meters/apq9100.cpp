/*
 * Moves settings between the point image and apq9100 meters, asks for their wave records and finds
 * the number of the newest record file. A transfer runs block by block: Begin asks for the first,
 * each reply that IsExpected accepts makes GoOn ask for the next, and EndTransfer or EndOperation
 * closes it. Its state is the meter's TRANSFER, and settingsMark tells its replies from those of
 * an earlier one. A station's operation is answered at its end, be it success, failure or timeout;
 * a restore has operation 0 and nobody to answer.
 */
#include "drivers/modbus/families/meters/apq9100.h"

#include <algorithm>
#include <cctype>
#include <filesystem>

#include "base/log.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/modbus.h"
#include "point/pointimage.h"
#include "records/state.h"
#include "route/commands.h"

namespace {

constexpr std::size_t kSettingBytes = 4;

// 0 must stay free: in a TRANSFER it means that no station's operation is under way.
enum OPERATION { WRITE_SETTINGS = 1, CHOOSE_GROUP = 2, CONFIRM = 3, READ_SETTINGS = 8 };

using TRANSFER = APQ9100WAVECFG::TRANSFER;

// Perhaps the twin has changed the meter's settings: they are others than this unit's.
struct TWINSETTINGS {
  // Set by TendApq9100, cleared when a station's transfer succeeds. While it is set,
  // RestoreApq9100Settings writes nothing.
  bool changed = false;
};

TRANSFER& TransferOf(MODBUSDEVDEF& meter) { return meter.own<APQ9100WAVECFG>().transfer; }

// Settings are floats of two registers each. The meters of a port have theirs one after the other.
int SettingsOf(const MODBUSDEVDEF& meter) { return meter.map->groups[GROUP_PF].points / 2; }

// Adds up the settings of the apq9100 meters listed before this one: behind two with 20 each, the
// third starts at 40. Other families don't count, so the order of the devices decides where a
// setting is stored.
int FirstSetting(const MODBUSPORTPARAM& port, int device) {
  int first = 0;
  for (int i = 0; i < device; ++i)
    if (port.devices[i].family->code == kApq9100) first += SettingsOf(port.devices[i]);
  return first;
}

// One record a thread, used again by each call. Only the group is set; the rest is left from the
// last use until GetPntMsg fills it, so a reference mustn't be kept across another call.
FIX_DEF& Setting(BYTE group) {
  static thread_local FIX_DEF record;
  record.fixgroupno = group;
  return record;
}

// Settings that nobody loaded or read are zero. The meter gets all of its own, or none.
bool AreKnown(int commid, const MODBUSPORTPARAM& port, int device, BYTE group) {
  const int first = FirstSetting(port, device);
  for (int i = 0; i < SettingsOf(port.devices[device]); ++i) {
    FIX_DEF& setting = Setting(group);
    // A single setting that is missing or was never changed holds back the whole set.
    if (!GetPntMsg(commid, first + i, &setting, PNT_FIX, PNT_ALL) || setting.ChangeFlag == 0)
      return false;
  }
  return true;
}

PROV_WRITEOPERATION_DEF& Operation(int commid) {
  return SioParam[commid].m_psVelox->ProvWriteOperationMsg;
}

// The port has one operation at a time. What is left of an earlier one isn't written.
void Forget(MODBUSPORTPARAM& port) {
  for (MODBUSDEVDEF& device : port.devices) {
    // A restore has operation 0 and goes on undisturbed.
    if (device.family->code != kApq9100 || TransferOf(device).operation == 0) continue;
    TransferOf(device) = {};
    // Replies still on their way carry the old mark, so IsExpected turns them down.
    ++device.settingsMark;
  }
}

// The transfer is dropped first, whether or not a station waits. Only a pending command is
// answered, with 1 for done and 0 for failed.
void EndOperation(int commid, MODBUSPORTPARAM& port, bool done) {
  Forget(port);
  const PROV_WRITEOPERATION_DEF& pending = Operation(commid);
  if (pending.m_iWriteOperateCommand == 0) return;
  WRITEOPERATION_PARAM answer{pending.m_iWriteOperateCommand, done ? 1 : 0, pending.OperationValue,
                              1};
  SendWriteOperationCommand(commid, &answer);
}

// The meter and this unit have the same settings again.
void EndTransfer(int commid, MODBUSPORTPARAM& port, int device) {
  kit::OfPair<TWINSETTINGS>(commid, device).changed = false;
  EndOperation(commid, port, true);
}

// The mark and the transfer must be in place before the request is made, because WriteBlock takes
// the group and the mark from them. Block 0 is the first. False when the request couldn't be made;
// the caller then ends the operation.
bool Begin(int commid, MODBUSPORTPARAM& port, int device, MODBUSGROUP what, TRANSFER transfer) {
  ++port.devices[device].settingsMark;
  TransferOf(port.devices[device]) = transfer;
  return AskModbus(commid, port, device, what, kit::kCommand, 0);
}

// Whether the reply belongs to the block that the meter works on.
bool IsExpected(const MODBUSPORTPARAM& port, MODBUSDEVDEF& meter) {
  const TRANSFER& transfer = TransferOf(meter);
  // A write carries the mark as its index, put there by WriteBlock, whereas a read keeps the
  // number of its block.
  if (port.pending.group == GROUP_SETTINGS) return port.pending.index == meter.settingsMark;
  return port.pending.group == GROUP_PF && transfer.operation == READ_SETTINGS &&
         port.pending.index == transfer.block;
}

// Asks for the next block. False: that was the last one.
bool GoOn(int commid, MODBUSPORTPARAM& port, int device, MODBUSGROUP what) {
  MODBUSDEVDEF& meter = port.devices[device];
  TRANSFER& transfer = TransferOf(meter);
  if (meter.map->groups[GROUP_PF].at(transfer.block + 1) == nullptr) return false;
  ++transfer.block;
  // A failure here ends the station's operation, yet the result is still true: false would make
  // the caller report success.
  if (!AskModbus(commid, port, device, what, kit::kCommand, transfer.block) &&
      transfer.operation != 0)
    EndOperation(commid, port, false);
  return true;
}

void Report(int commid, int device, const char* what) {
  const DAY_TIME t = LocalNow();
  ConsolePrint("%04d-%02d-%02d %02d:%2d:%02d.%03d ModbusCommand5: commid = %d, iDevNo = %d, %s\n",
               t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec, t.mSec, commid + 1, device + 1, what);
}

// Writes one block of the group's settings as floats. It refuses if any setting of the meter is
// unknown, even one of another block, so that the meter isn't left with half a set.
bool WriteBlock(int commid, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                ByteWriter& body) {
  const kit::RequestList& list = port.devices[device].map->groups[GROUP_PF];
  const BYTE group = TransferOf(port.devices[device]).group;
  // Two registers make a setting.
  const int count = request.count / 2;
  if (count == 0 || !AreKnown(commid, port, device, group)) return false;
  const std::string start =
      "start get and write fixdata, fixpntmsg.fixgroupno = " + std::to_string(group);
  Report(commid, device, start.c_str());
  const bool last = list.at(request.index + 1) == nullptr;
  // The last block has one more value behind its settings: ten settings give 44 bytes, 22
  // registers. The byte count is a single byte, so a block can hold 63 values at most.
  const std::size_t bytes = kSettingBytes * (count + (last ? 1 : 0));
  body.u16be(request.address).u16be(static_cast<WORD>(bytes / 2)).u8(static_cast<BYTE>(bytes));
  const int first = FirstSetting(port, device) + list.requests[request.index].firstPoint / 2;
  for (int i = 0; i < count; ++i) {
    FIX_DEF& setting = Setting(group);
    GetPntMsg(commid, first + i, &setting, PNT_FIX, PNT_ALL);
    const tagFixDatavalue value = setting.fixdatavalue;
    // A status goes out as a float too: 1 becomes 1.0.
    body.f32be(setting.fixdatatype != 0 ? value.bStatus : value.fValue);
  }
  // An integer, unlike the floats before it.
  if (last) body.u32be(1);  // the meter takes them over
  Report(commid, device, "stop get and write fixdata");
  request.function = 16;
  // Comes last, since the index has served as the block's place in the list until here.
  request.index = port.devices[device].settingsMark;
  return true;
}

bool AskRecord(MODBUSDEVDEF& meter, MODBUSREQUEST& request, ByteWriter& body) {
  auto& record = meter.own<APQ9100WAVECFG>();
  const int step = record.m_uReadStepFlag;
  // Steps 2 and 3 use the requests behind the first two, one for each parameter: parameter 3 is
  // request 5. Steps other than 1 to 3 use request 0.
  const int index = step == 1 ? 1 : step == 2 || step == 3 ? record.m_uParamCurrentNo + 2 : 0;
  const kit::Request* entry = meter.map->groups[GROUP_WAVE].at(index);
  if (entry == nullptr || entry->count == 0) {
    // Without a request to send, the reading can't go on: the step becomes 5 and nothing is sent.
    record.m_uReadStepFlag = 5;
    return false;
  }
  // In step 3 the record number is added to the address, so record 4 is read four registers
  // further on. Steps 2 and 3 read one register at a time.
  request.address = static_cast<WORD>(entry->address + (step == 3 ? record.m_uRecordCurrentNo : 0));
  request.count = step == 2 || step == 3 ? WORD{1} : entry->count;
  return PutPlain(request, body);
}

}  // namespace

bool ModbusAPQ9100Request(int commid, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                          ByteWriter& body) {
  switch (request.group) {
    case GROUP_SETTINGS:
      return WriteBlock(commid, port, device, request, body);
    case GROUP_WAVE:
      return AskRecord(port.devices[device], request, body);
    case GROUP_SOE:
    case GROUP_PECLS:
      // Only the first request of these groups is sent; others are turned down.
      return request.index == 0 && PutPlain(request, body);
    default:
      return PutPlain(request, body);
  }
}

// Stores the floats of a reply as second values of the meter's current group. Regular replies are
// stored as well, but only an expected one moves a station's transfer on.
void ModbusAPQ9100Settings(int commid, MODBUSPORTPARAM& port, int device) {
  MODBUSDEVDEF& meter = port.devices[device];
  const bool expected = IsExpected(port, meter);
  const kit::Request* request = AnsweredRequest(port, device, GROUP_PF);
  ByteReader data(ReplyData(port));
  // A register is two bytes, so a reply of any other length is dropped whole.
  if (request == nullptr || data.left() != 2U * request->count) {
    // A bad reply to a regular request must not end a station's operation.
    if (expected) EndOperation(commid, port, false);
    return;
  }
  const BYTE group = meter.own<APQ9100WAVECFG>().Apq9100CurrentFixGroupNo;
  int point = FirstSetting(port, device) + request->firstPoint / 2;
  for (; data.left() >= kSettingBytes; ++point) {
    const float value = data.f32be();
    FIX_DEF& setting = Setting(group);
    if (!GetPntMsg(commid, point, &setting, PNT_FIX, PNT_SECOND_VALUE)) break;
    // A status has only a byte, so the float is limited to its range.
    if (setting.fixdatatype != 0)
      setting.fixdatavalue.bStatus = SaturatedTo<BYTE>(value);
    else
      setting.fixdatavalue.fValue = value;
    SetPntMsg(commid, point, &setting, PNT_FIX, PNT_SECOND_VALUE);
  }
  // The station gets its answer when the last block has been stored.
  if (expected && !GoOn(commid, port, device, GROUP_PF)) EndTransfer(commid, port, device);
}

void ModbusAPQ9100Written(int commid, MODBUSPORTPARAM& port, int device) {
  MODBUSDEVDEF& meter = port.devices[device];
  if (port.pending.group != GROUP_SETTINGS || !IsExpected(port, meter)) return;
  const TRANSFER transfer = TransferOf(meter);
  // A restore ends here without EndTransfer, as no station waits for an answer.
  if (GoOn(commid, port, device, GROUP_SETTINGS) || transfer.operation == 0) return;

  BYTE& current = meter.own<APQ9100WAVECFG>().Apq9100CurrentFixGroupNo;
  // Must precede the loop: the chosen group is now the current one, so nothing is copied.
  if (transfer.operation == CHOOSE_GROUP) current = transfer.group;
  // What was edited is what the meter has now.
  const int first = FirstSetting(port, device);
  for (int i = 0; transfer.group != current && i < SettingsOf(meter); ++i) {
    FIX_DEF& setting = Setting(transfer.group);
    if (!GetPntMsg(commid, first + i, &setting, PNT_FIX, PNT_SECOND_VALUE)) break;
    // Only the group number changes before the record is stored again, which copies the edited
    // value to the meter's current group.
    setting.fixgroupno = current;
    SetPntMsg(commid, first + i, &setting, PNT_FIX, PNT_SECOND_VALUE);
  }
  EndTransfer(commid, port, device);
}

void ModbusAPQ9100Refused(int commid, MODBUSPORTPARAM& port, int device) {
  ModbusMerlinGerinExceptionProcess(commid, port, device);
  MODBUSDEVDEF& meter = port.devices[device];
  // A refused restore or regular request has no operation to end.
  if (TransferOf(meter).operation != 0 && IsExpected(port, meter))
    EndOperation(commid, port, false);
}

// The mark outlasts the moment: it stays when the twin stops sending, until a station's transfer
// succeeds.
void TendApq9100(int commid, MODBUSPORTPARAM&, int device) {
  if (GetFendTxdFlag() <= 0 && TwinSends())
    kit::OfPair<TWINSETTINGS>(commid, device).changed = true;
}

void RestoreApq9100Settings(int commid, MODBUSPORTPARAM& port, int device) {
  MODBUSDEVDEF& meter = port.devices[device];
  if (TransferOf(meter).operation != 0) return;  // a station is at it
  // This unit's settings may be outdated by now, and writing them would undo what the twin has
  // set.
  if (kit::OfPair<TWINSETTINGS>(commid, device).changed) return;
  // The operation stays 0, and a failure has nobody to be told.
  Begin(commid, port, device, GROUP_SETTINGS,
        {.group = meter.own<APQ9100WAVECFG>().Apq9100CurrentFixGroupNo});
}

// Answers a station with failure when its time is up, so that a meter that stays silent doesn't
// hold the operation forever.
void EndLateWriteOperation(int commid, MODBUSPORTPARAM& port) {
  PROV_WRITEOPERATION_DEF& pending = Operation(commid);
  if (pending.m_iWriteOperateCommand != 0 && ProvPortWriteOperationIsTimeOut(commid, &pending))
    EndOperation(commid, port, false);
}

// Starts what a station asked for, on the meter named in the pending operation. Ports that don't
// collect, and devices of other families, are left alone.
void ModbusWriteOperationProcess(int commid, int writeoperation, int datavalue, int) {
  MODBUSPORTPARAM* port = nullptr;
  if (!GetModbusPortParamPtr(commid, &port) || !IsVeloxPtr(commid)) return;
  if (SioParam[commid].m_psVelox->PortType != PORT_COLLECTING) return;
  const int device =
      FindModbusDevIdxByLDeviceName(commid, *port, TextOf(Operation(commid).m_strLDevicename));
  if (device < 0 || port->devices[device].family->code != kApq9100) return;
  // Stops the blocks of an earlier operation before a new one uses the same state.
  Forget(*port);
  const int current = port->devices[device].own<APQ9100WAVECFG>().Apq9100CurrentFixGroupNo;
  // Stations edit new settings in the group behind the meter's own.
  const int edited = SioParam[commid].m_psVelox->FixGroupNum;
  const auto begin = [&](MODBUSGROUP what, int group) {
    if (!Begin(commid, *port, device, what, {writeoperation, static_cast<BYTE>(group), 0}))
      EndOperation(commid, *port, false);
  };
  switch (writeoperation) {
    case WRITE_SETTINGS:
      // Stations count groups from 1, the meter's current group from 0: with current 0, only 1 is
      // taken.
      if (datavalue == current + 1) begin(GROUP_SETTINGS, edited);
      break;
    case CHOOSE_GROUP:
      // With FixGroupNum 4, the values 1 to 4 choose groups 0 to 3, and 5 fails at once because
      // group 4 is the one for editing.
      if (datavalue <= edited)
        begin(GROUP_SETTINGS, std::max(datavalue - 1, 0));
      else
        EndOperation(commid, *port, false);
      break;
    case CONFIRM:
      break;
    case READ_SETTINGS:
      begin(GROUP_PF, current);
      break;
    default:
      ConsolePrint("Modbus WriteFixProcess: Unknown operation = %d\n", writeoperation);
  }
}

// --- records ----------------------------------------------------------------------------

int GetAndJudgeFaultWaveNoFromFaultWaveFileName(const std::string& iec61850ldevicename) {
  namespace fs = std::filesystem;
  // Counts single files, so a record with a .cfg and a .dat counts twice.
  constexpr int kMostFiles = 2000;
  constexpr std::size_t kDigits = 3;
  struct FILE_OF_RECORD {
    fs::file_time_type time;
    fs::path path;
  } newest, oldest;
  const std::string mark = iec61850ldevicename + '_';  // "PQM1" isn't "PQM12"
  int files = 0;
  // Takes the place of an exception: if the folder can't be opened, the loop has no entries and
  // the result is 0.
  std::error_code error;
  for (const fs::directory_entry& entry :
       fs::directory_iterator(FilePath(paths::kMeterRecordFolder), error)) {
    const std::string name = entry.path().filename();
    if (!entry.is_regular_file(error) || name.find(mark) == std::string::npos) continue;
    const FILE_OF_RECORD file{entry.last_write_time(error), entry.path()};
    // The first match is both newest and oldest, as there is nothing to compare it with yet.
    if (files == 0 || file.time > newest.time) newest = file;
    if (files == 0 || file.time < oldest.time) oldest = file;
    ++files;
  }
  // Removes one record a call, both of its files, so the folder shrinks slowly if it is far over
  // the limit.
  if (files > kMostFiles) {
    for (const char* kind : {".cfg", ".dat"})
      fs::remove(oldest.path.replace_extension(kind), error);
    ConsolePrint("deleted file: %s\n", oldest.path.stem().c_str());
  }
  const std::string name = newest.path.filename();
  const std::size_t number = name.find(mark) + mark.size();
  // Without a file the name is empty and find gives npos, so number means nothing and files is
  // tested first. A name that ends too early also gives 0.
  if (files == 0 || number + kDigits > name.size()) return 0;
  // In PQM1_042.cfg the three characters behind the mark are 042.
  return kit::Item{std::string_view(name).substr(number, kDigits), true}.digits();
}

void ModbusAPQ9100Prepare(int commid, MODBUSPORTPARAM& port, int device) {
  const auto names = LogicalDeviceNames(commid);
  const std::size_t own = static_cast<std::size_t>(device);
  std::string name;
  if (!names.empty()) name = names[own < names.size() ? own : 0];  // a single one is everybody's
  // Device 2 without a name becomes PQMonitor_PQM3.
  if (name.empty()) name = "PQMonitor_PQM" + std::to_string(device + 1);
  // A reference, so the number found on disk is stored in the meter's own state.
  int& number = port.devices[device].own<APQ9100WAVECFG>().m_uFaultWaveNo;
  number = GetAndJudgeFaultWaveNoFromFaultWaveFileName(name);
  ConsolePrint("((APQ9100WAVECFG*)pPortParam->m_psDevices[i].m_pWaveCfg)->m_uFaultWaveNo = %d\n",
               number);
}
