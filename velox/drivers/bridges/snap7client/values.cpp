// The bytes of a read become points. The PLC stores the high byte first.
#include "base/debugtext.h"
#include "base/log.h"
#include "driverkit/points/addresses.h"
#include "driverkit/points/image.h"
#include "drivers/bridges/snap7client/port.h"
#include "records/state.h"

namespace snap7client {
namespace {

using Entry = SNAP7_CLIENTCODE::Entry;

// What the tool is told of a value, by its type: a word, and what stands behind the port.
constexpr struct {
  const char *word, *gap;
  bool index = false;
} kTexts[] = {{"默认", "  "},        {"", ""},       {"Byte", " "},  {"word", "  ", true},
              {"dword", "  ", true}, {"int", "   "}, {"dint", "  "}, {"real", " "}};

// Calls use(point, format, offset) for each value that the table knows and the entry holds whole.
template <class Use>
void ForEachValue(const Entry& entry, const std::vector<SNAP7REGCFG>& table, Use&& use) {
  int offset = 0;
  for (int point = entry.wStartNo; point < std::ssize(table); ++point) {
    const SNAP7REGCFG format = table[point];
    if (offset + format.m_u8RegCfgArray > entry.wDataNum) break;
    use(point, format, offset);
    offset += format.m_u8RegCfgArray;
  }
}

void SayValue(int commid, const Read& read, SNAP7REGCFG::Type type, int point, double value) {
  const auto& text = kTexts[type];
  const char* counter = type == SNAP7REGCFG::kByte ? "Pi Process  " : "Pi Process ";
  const char* kind = read.kind == Device::kCounter ? counter : "";
  char index[32] = "";
  if (text.index) std::snprintf(index, sizeof index, " bSendAddrIdx=%d", read.index);
  const int decimals = type == SNAP7REGCFG::kReal || type == SNAP7REGCFG::kNone ? 6 : 0;
  UdpSendDebugF(kDebugProtocol, "Snap7 %s%s 端口%d%s%s<PNT=%d>  Value=%.*f 。", kind, text.word,
                commid + 1, index, text.gap, point, decimals, value);
}

void WriteValues(int commid, const Read& read, PNT_KIND kind,
                 const std::vector<SNAP7REGCFG>& table) {
  ForEachValue(read.entry, table, [&](int point, SNAP7REGCFG format, int offset) {
    const SNAP7REGCFG::Type type = format.m_chRegCfgType;
    const kit::Bytes bytes = kit::Bytes(read.data).subspan(offset, format.m_u8RegCfgArray);
    if (type == SNAP7REGCFG::kReal) {
      const double value = kit::Real(bytes, kit::ByteOrder::kHighFirst);
      kit::WriteValue(commid, kind, point, static_cast<float>(value));
      return SayValue(commid, read, type, point, value);
    }
    auto raw = static_cast<DWORD>(kit::Unsigned(bytes, kit::ByteOrder::kHighFirst));
    if (type == SNAP7REGCFG::kInt && kind == PNT_AI) raw = RawOfInt(commid, point, raw);
    kit::WriteRaw(commid, kind, point, raw);
    SayValue(commid, read, type, point, static_cast<std::int32_t>(raw));
  });
}

void SNAP7_CLIENTAiDataStandardProcess(const Port& port, const Read& read) {
  UdpSendDebugF(kDebugProtocol,
                "Ai Process...commid=%d,iDevNo=%d,bSendAddrIdx=%d  bfun=%d  wnum=%d wStartNo=%d \n",
                port.commid + 1, 0, read.index, read.entry.wFuncCode, read.entry.wDataNum,
                read.entry.wStartNo);
  WriteValues(port.commid, read, PNT_AI, port.m_psDevices[0].pAiRegCfg);
}

void SNAP7_CLIENTPiDataStandardProcess(const Port& port, const Read& read) {
  ConsolePrint("Pi Process...commid=%d,iDevNo=%d,bSendAddrIdx=%d  wfun=%d  wnum=%d wStartNo=%d \n",
               port.commid + 1, 0, read.index, read.entry.wFuncCode, read.entry.wDataNum,
               read.entry.wStartNo);
  WriteValues(port.commid, read, PNT_PI, port.m_psDevices[0].pPiRegCfg);
}

void SNAP7_CLIENTDiDataStandardProcess(const Port& port, const Read& read) {
  int point = read.entry.wStartNo / 2;
  UdpSendDebugF(kDebugProtocol, "Snap7 bSendAddrIdx :%d wStartNo:%d  pnt: %d wnum:%d\n ",
                read.index, read.entry.wStartNo, point, read.entry.wDataNum);
  for (const BYTE byte : read.data) {
    for (int bit = 0; bit < 8; ++bit, ++point) {
      const BYTE status = byte >> bit & 1;
      kit::WriteState(port.commid, point, status);
      UdpSendDebugF(kDebugProtocol, "Snap7 Port = %d<PNT=%d>  Status=%d 。", port.commid + 1, point,
                    status);
    }
  }
}

void Place(const SNAP7_CLIENTCODE& list, const std::vector<SNAP7REGCFG>& table,
           std::map<int, kit::FieldAddress>& places) {
  for (const Entry& entry : list.entries)
    ForEachValue(entry, table, [&](int point, SNAP7REGCFG, int offset) {
      places.insert({point, {0, 0, entry.wFuncCode, entry.wRegisterAddr + offset}});
    });
}

}  // namespace

DWORD RawOfInt(int commid, int point, WORD value) {
  return kit::IsSigned(commid, point) ? static_cast<std::int16_t>(value) : value;
}

void ProcessValues(const Port& port, const Read& read) {
  constexpr void (*kByKind[])(const Port&, const Read&) = {SNAP7_CLIENTAiDataStandardProcess,
                                                           SNAP7_CLIENTDiDataStandardProcess,
                                                           SNAP7_CLIENTPiDataStandardProcess};
  kByKind[read.kind](port, read);
}

void MarkPointsInvalid(const Port& port) {
  const Device& device = port.m_psDevices[0];
  kit::MarkInvalid(port.commid, PNT_AI, 0, std::ssize(device.pAiRegCfg));
  kit::MarkInvalid(port.commid, PNT_PI, 0, std::ssize(device.pPiRegCfg));
  kit::MarkInvalid(port.commid, PNT_DI, 0,
                   device.m_sCommandConfig[Device::kDigital].wTotalData / 2);
}

void MarkPointsInvalid(const Port& port, const Read& read) {
  const Device& device = port.m_psDevices[0];
  if (read.kind == Device::kDigital)
    return kit::MarkInvalid(port.commid, PNT_DI, read.entry.wStartNo / 2, 8 * read.entry.wDataNum);
  const bool analogs = read.kind == Device::kAnalog;
  ForEachValue(read.entry, analogs ? device.pAiRegCfg : device.pPiRegCfg,
               [&](int point, SNAP7REGCFG, int) {
                 kit::MarkInvalid(port.commid, analogs ? PNT_AI : PNT_PI, point, 1);
               });
}

// For clouds that know a point by its data block and byte.
void OfferAddresses(const Port& port) {
  const Device& device = port.m_psDevices[0];
  kit::PortAddresses all{.system = kit::AddressSystem::kS7};
  Place(device.m_sCommandConfig[Device::kAnalog], device.pAiRegCfg, all.analogs);
  Place(device.m_sCommandConfig[Device::kCounter], device.pPiRegCfg, all.counters);
  const int digitals = SioParam[port.commid].m_psVelox->DiNum;
  for (const Entry& entry : device.m_sCommandConfig[Device::kDigital].entries)
    for (int bit = 0; bit < entry.wDataNum * 8 && entry.wStartNo / 2 + bit < digitals; ++bit)
      all.digitals[entry.wStartNo / 2 + bit] = {0, 0, entry.wFuncCode,
                                                entry.wRegisterAddr + bit / 8};
  for (const SNAP7_CLIENTYSUNIT& unit : port.m_sYsConfig)
    all.setPoints.push_back({unit.iDevNo - 1, 0, unit.wFuncode, unit.regAddr});
  kit::OfferAddresses(port.commid, std::move(all));
}

}  // namespace snap7client
