#include "modbus/apq9100.h"

#include <algorithm>
#include <cctype>
#include <filesystem>

#include "base/log.h"
#include "base/paths.h"
#include "base/xtime.h"
#include "modbus/families.h"
#include "modbus/modbus.h"
#include "point/pointimage.h"
#include "records/state.h"
#include "route/commands.h"

namespace {

constexpr int kUrgent = 1;
constexpr std::size_t kSettingBytes = 4;

enum OPERATION { WRITE_SETTINGS = 1, CHOOSE_GROUP = 2, CONFIRM = 3, READ_SETTINGS = 8 };

// The settings of one request: they are floats of two registers each.
struct BLOCK {
  int first = 0;  // setting of the port
  int count = 0;  // 0: behind the meter's share
  bool last = true;
};

int SettingsOf(const MODBUSDEVDEF& meter) { return meter.map->groups[GROUP_PF].points / 2; }

BLOCK BlockOf(int commid, const MODBUSPORTPARAM& port, int device, int index) {
  const kit::RequestList& list = port.devices[device].map->groups[GROUP_PF];
  const kit::Request* request = list.at(index);
  if (request == nullptr) return {};
  int start = 0;
  for (int i = 0; i < device; ++i)
    if (port.devices[i].family == port.devices[device].family) start += SettingsOf(port.devices[i]);
  const int share =
      SioParam[commid].m_psVelox->FixNum / std::max(static_cast<int>(port.devices.size()), 1);
  const int before = request->firstPoint / 2;
  return {start + before, std::clamp(share - before, 0, request->count / 2),
          list.at(index + 1) == nullptr};
}

PROV_WRITEOPERATION_DEF& Operation(int commid) {
  return SioParam[commid].m_psVelox->ProvWriteOperationMsg;
}

void EndOperation(int commid, bool done) {
  const PROV_WRITEOPERATION_DEF& pending = Operation(commid);
  if (pending.m_iWriteOperateCommand == 0) return;
  WRITEOPERATION_PARAM answer{pending.m_iWriteOperateCommand, done ? 1 : 0, pending.OperationValue,
                              1};
  SendWriteOperationCommand(commid, &answer);
}

// Goes on with the next request of the group; behind the last one, the operation is over.
void GoOn(int commid, MODBUSPORTPARAM& port, int device, MODBUSGROUP group) {
  const int next = port.pending.index + 1;
  if (BlockOf(commid, port, device, next).count == 0)
    EndOperation(commid, true);
  else if (!AskModbus(commid, port, device, group, kUrgent, next))
    EndOperation(commid, false);
}

// Stations edit new settings in the group behind the meter's own.
BYTE GroupToWrite(int commid, MODBUSDEVDEF& meter) {
  return Operation(commid).m_iWriteOperateCommand == WRITE_SETTINGS
             ? static_cast<BYTE>(SioParam[commid].m_psVelox->FixGroupNum)
             : meter.own<APQ9100WAVECFG>().Apq9100CurrentFixGroupNo;
}

FIX_DEF& Setting(BYTE group) {
  static thread_local FIX_DEF record;
  record.fixgroupno = group;
  return record;
}

void Report(int commid, int device, const char* what) {
  DAY_TIME t{};
  GetLocalTimeEx(&t);
  ConsolePrint("%04d-%02d-%02d %02d:%2d:%02d.%03d ModbusCommand5: commid = %d, iDevNo = %d, %s\n",
               t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec, t.mSec, commid + 1, device + 1, what);
}

// Only settings that somebody loaded or read: the others are zero because nobody knows them.
bool WriteBlock(int commid, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                ByteWriter& body) {
  const BLOCK block = BlockOf(commid, port, device, request.index);
  if (block.count == 0) return false;
  const BYTE group = GroupToWrite(commid, port.devices[device]);
  const std::string start =
      "start get and write fixdata, fixpntmsg.fixgroupno = " + std::to_string(group);
  Report(commid, device, start.c_str());
  const std::size_t bytes = kSettingBytes * (block.count + (block.last ? 1 : 0));
  request.function = 16;
  body.u16be(request.address).u16be(static_cast<WORD>(bytes / 2)).u8(static_cast<BYTE>(bytes));
  for (int i = 0; i < block.count; ++i) {
    FIX_DEF& setting = Setting(group);
    if (!GetPntMsg(commid, block.first + i, &setting, PNT_FIX, PNT_ALL) || setting.ChangeFlag == 0)
      return false;
    const tagFixDatavalue value = setting.fixdatavalue;
    body.f32be(setting.fixdatatype != 0 ? value.bStatus : value.fValue);
  }
  if (block.last) body.u32be(1);  // the meter takes them over
  Report(commid, device, "stop get and write fixdata");
  return true;
}

bool AskRecord(MODBUSDEVDEF& meter, MODBUSREQUEST& request, ByteWriter& body) {
  auto& record = meter.own<APQ9100WAVECFG>();
  const int step = record.m_uReadStepFlag;
  const int index = step == 1 ? 1 : step == 2 || step == 3 ? record.m_uParamCurrentNo + 2 : 0;
  const kit::Request* entry = meter.map->groups[GROUP_WAVE].at(index);
  if (entry == nullptr || entry->count == 0) {
    record.m_uReadStepFlag = 5;
    return false;
  }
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
      return request.index == 0 && PutPlain(request, body);
    default:
      return PutPlain(request, body);
  }
}

void ModbusAPQ9100Settings(int commid, MODBUSPORTPARAM& port, int device) {
  const BLOCK block = BlockOf(commid, port, device, port.pending.index);
  const BYTE group = port.devices[device].own<APQ9100WAVECFG>().Apq9100CurrentFixGroupNo;
  ByteReader data(ReplyData(port));
  for (int i = 0; i < block.count && data.left() >= kSettingBytes; ++i) {
    const float value = data.f32be();
    FIX_DEF& setting = Setting(group);
    if (!GetPntMsg(commid, block.first + i, &setting, PNT_FIX, PNT_SECOND_VALUE)) break;
    if (setting.fixdatatype != 0)
      setting.fixdatavalue.bStatus = SaturatedTo<BYTE>(value);
    else
      setting.fixdatavalue.fValue = value;
    SetPntMsg(commid, block.first + i, &setting, PNT_FIX, PNT_SECOND_VALUE);
  }
  GoOn(commid, port, device, GROUP_PF);
}

void ModbusAPQ9100Written(int commid, MODBUSPORTPARAM& port, int device) {
  if (port.pending.group != GROUP_SETTINGS) return;
  // What was edited is what the meter has now.
  const BYTE from = GroupToWrite(commid, port.devices[device]);
  const BYTE to = port.devices[device].own<APQ9100WAVECFG>().Apq9100CurrentFixGroupNo;
  const BLOCK block = BlockOf(commid, port, device, port.pending.index);
  for (int i = 0; from != to && i < block.count; ++i) {
    FIX_DEF& setting = Setting(from);
    if (!GetPntMsg(commid, block.first + i, &setting, PNT_FIX, PNT_SECOND_VALUE)) break;
    setting.fixgroupno = to;
    SetPntMsg(commid, block.first + i, &setting, PNT_FIX, PNT_SECOND_VALUE);
  }
  GoOn(commid, port, device, GROUP_SETTINGS);
}

void ModbusAPQ9100Refused(int commid, MODBUSPORTPARAM& port, int device) {
  ModbusMerlinGerinExceptionProcess(commid, port, device);
  if (port.pending.group == GROUP_SETTINGS || port.pending.group == GROUP_PF)
    EndOperation(commid, false);
}

void ModbusWriteOperationProcess(int commid, int writeoperation, int datavalue, int) {
  MODBUSPORTPARAM* port = nullptr;
  if (!GetModbusPortParamPtr(commid, &port) || !IsVeloxPtr(commid)) return;
  if (SioParam[commid].m_psVelox->PortType != PORT_COLLECTING) return;
  constexpr int kApq9100 = 140;
  const int device =
      FindModbusDevIdxByLDeviceName(commid, *port, TextOf(Operation(commid).m_strLDevicename));
  if (device < 0 || port->devices[device].family->code != kApq9100) return;
  BYTE& group = port->devices[device].own<APQ9100WAVECFG>().Apq9100CurrentFixGroupNo;
  const auto ask = [&](MODBUSGROUP what) {
    if (!AskModbus(commid, *port, device, what, kUrgent, 0)) EndOperation(commid, false);
  };
  switch (writeoperation) {
    case WRITE_SETTINGS:
      if (datavalue == group + 1) ask(GROUP_SETTINGS);
      break;
    case CHOOSE_GROUP:
      group = static_cast<BYTE>(std::clamp(datavalue - 1, 0, 255));
      ask(GROUP_SETTINGS);
      break;
    case CONFIRM:
      break;
    case READ_SETTINGS:
      ask(GROUP_PF);
      break;
    default:
      ConsolePrint("Modbus WriteFixProcess: Unknown operation = %d\n", writeoperation);
  }
}

// --- records ----------------------------------------------------------------------------

int GetAndJudgeFaultWaveNoFromFaultWaveFileName(const std::string& iec61850ldevicename) {
  namespace fs = std::filesystem;
  constexpr int kMostFiles = 2000;
  constexpr std::size_t kDigits = 3;
  struct FILE_OF_RECORD {
    fs::file_time_type time;
    fs::path path;
  } newest, oldest;
  const std::string mark = iec61850ldevicename + '_';  // "PQM1" isn't "PQM12"
  int files = 0;
  std::error_code error;
  for (const fs::directory_entry& entry :
       fs::directory_iterator(FilePath(paths::kMeterRecordFolder), error)) {
    const std::string name = entry.path().filename();
    if (!entry.is_regular_file(error) || name.find(mark) == std::string::npos) continue;
    const FILE_OF_RECORD file{entry.last_write_time(error), entry.path()};
    if (files == 0 || file.time > newest.time) newest = file;
    if (files == 0 || file.time < oldest.time) oldest = file;
    ++files;
  }
  if (files > kMostFiles) {
    for (const char* kind : {".cfg", ".dat"})
      fs::remove(oldest.path.replace_extension(kind), error);
    ConsolePrint("deleted file: %s\n", oldest.path.stem().c_str());
  }
  const std::string name = newest.path.filename();
  const std::size_t number = name.find(mark) + mark.size();
  if (files == 0 || number + kDigits > name.size()) return 0;
  return kit::Item{std::string_view(name).substr(number, kDigits), true}.digits();
}

void ModbusAPQ9100Prepare(int commid, MODBUSPORTPARAM& port, int device) {
  // The port's names stand in the order of its devices; a single one is everybody's.
  std::string_view names = GetIec61850LDeviceName(commid);
  const std::string_view first = names.substr(0, names.find('#'));
  for (int i = 0; i < device && !names.empty(); ++i) {
    const std::size_t end = names.find('#');
    names = end == std::string_view::npos ? std::string_view{} : names.substr(end + 1);
  }
  std::string name(names.empty() ? first : names.substr(0, names.find('#')));
  if (name.empty()) name = "PQMonitor_PQM" + std::to_string(device + 1);
  int& number = port.devices[device].own<APQ9100WAVECFG>().m_uFaultWaveNo;
  number = GetAndJudgeFaultWaveNoFromFaultWaveFileName(name);
  ConsolePrint("((APQ9100WAVECFG*)pPortParam->m_psDevices[i].m_pWaveCfg)->m_uFaultWaveNo = %d\n",
               number);
}
