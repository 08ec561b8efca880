// The devices behind one port, as the management link reports them.
#include <cstddef>
#include <cstdlib>

#include "base/bytes.h"
#include "base/log.h"
#include "config/config.h"
#include "config/items.h"
#include "records/state.h"

namespace {

constexpr int kTexts = 4;  // a device's name, and three items that nothing reads
constexpr std::size_t kNameText = 254;

constexpr std::size_t kCounts[] = {
    offsetof(RTUMEASUREDEF, rtu_ainum),  offsetof(RTUMEASUREDEF, rtu_dinum),
    offsetof(RTUMEASUREDEF, rtu_pinum),  offsetof(RTUMEASUREDEF, rtu_samnum),
    offsetof(RTUMEASUREDEF, rtu_fixnum), offsetof(RTUMEASUREDEF, rtu_fixGroupnum),
};
constexpr int kCountsEach = std::size(kCounts);

// A new list of devices; a port without a protocol block has none.
void AllocateDevices(int commid, int number) {
  if (!IsVeloxPtr(commid)) return;
  SIO_PARAM_VELOX_DEF& port = *SioParam[commid].m_psVelox;
  std::free(port.rtumeasurePtr);
  port.rtumeasurePtr = static_cast<RTUMEASUREDEF*>(
      std::calloc(static_cast<std::size_t>(number), sizeof(RTUMEASUREDEF)));
  port.rtu_num = port.rtumeasurePtr != nullptr ? number : 0;
  VLOG("rtu number:%d\n", port.rtu_num);
}

// Items are numbered from 0 behind the number of devices: all counts first, then all texts.
void StoreItem(int commid, int index, const char* item) {
  if (!IsVeloxPtr(commid) || *item == 0) return;
  const SIO_PARAM_VELOX_DEF& port = *SioParam[commid].m_psVelox;
  const int counts = port.rtu_num * kCountsEach;
  if (index < counts) {
    const int value = ATOI(item);
    auto* device = reinterpret_cast<BYTE*>(port.rtumeasurePtr + index / kCountsEach);
    std::memcpy(device + kCounts[index % kCountsEach], &value, sizeof value);
    return;
  }
  index -= counts;
  if (index % kTexts != 0 || index / kTexts >= port.rtu_num) return;
  RTUMEASUREDEF& device = port.rtumeasurePtr[index / kTexts];
  SetText(device.rtu_name, item, kNameText);
  VLOG("rtu_name:%s\n", device.rtu_name);
}

// Clouds count through the units, so behind a wrong one each value is taken for its neighbour's. A
// collecting port has points of its own between those of its devices.
void LogUnlikeCounts(int commid) {
  if (!IsVeloxPtr(commid)) return;
  const SIO_PARAM_VELOX_DEF& port = *SioParam[commid].m_psVelox;
  if (port.PortType != PORT_FORWARDING || port.rtu_num == 0) return;
  std::int64_t analogs = 0, digitals = 0, counters = 0;
  for (int i = 0; i < port.rtu_num; ++i) {
    analogs += port.rtumeasurePtr[i].rtu_ainum;
    digitals += port.rtumeasurePtr[i].rtu_dinum;
    counters += port.rtumeasurePtr[i].rtu_pinum;
  }
  const auto compare = [&](const char* kind, std::int64_t units, int line) {
    if (units != line)
      VLOG("config.ini: commid=%d, its line has %d %s, the units of rtubegin %lld\n", commid + 1,
           line, kind, static_cast<long long>(units));
  };
  compare("analogs", analogs, port.AiNum);
  compare("digitals", digitals, port.DiNum);
  compare("counters", counters, port.PiNum);
}

}  // namespace

void ReadRtuConfig(int commid, char* ptrSour, int* infcnt, int* fieldflag) {
  VLOG("ReadRtuConfig begin: commid = %d\n", commid + 1);
  const std::size_t length = ptrSour != nullptr ? std::strlen(ptrSour) : 0;
  ItemWalk items(ptrSour);
  while (const char* item = items.Next()) {
    if (IsEnd(item)) {
      *fieldflag = *infcnt = 0;
      LogUnlikeCounts(commid);
      VLOG("ReadRtuConfig(NOCONFIG) end: commid = %d\n", commid + 1);
      return;
    }
    const int index = (*infcnt)++;
    if (index > 0) {
      StoreItem(commid, index - 1, item);
      continue;
    }
    // Each device has items of its own, so a number beyond the line's length is garbled.
    const int number = ATOI(item);
    if (number <= 0 || static_cast<std::size_t>(number) > length) {
      VLOG("ReadRtuConfig(case0) end: commid = %d\n", commid + 1);
      return;
    }
    AllocateDevices(commid, number);
  }
  VLOG("ReadRtuConfig end: commid = %d\n", commid + 1);
}
