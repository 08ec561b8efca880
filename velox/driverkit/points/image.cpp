// The point image takes whole records of more than a kilobyte and reads a field or two of
// them. One record a kind and thread is kept, so that a value costs no clearing.
#include "driverkit/points/image.h"

#include <bit>
#include <limits>

#include "driverkit/points/brought.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/state.h"

namespace kit {
namespace {

thread_local AI_DEF ai;
thread_local DI_DEF di;
thread_local PI_DEF pi;
thread_local SAM_DEF sam;

// Calls use(record, its state) for the kinds of points that have values; false for others.
template <class Use>
bool WithRecord(PNT_KIND kind, Use&& use) {
  switch (kind) {
    case PNT_AI:
      return use(ai, &AI_DEF::AiState);
    case PNT_PI:
      return use(pi, &PI_DEF::PiState);
    case PNT_SAM:
      return use(sam, &SAM_DEF::SamState);
    default:
      return false;
  }
}

// What every write of a value ends with.
bool Write(int commid, PNT_KIND kind, int point, void* record, PNT_ATTR attribute) {
  Note(kind, point);
  return SetPntMsg(commid, point, record, kind, attribute) != 0;
}

bool WriteScaled(int commid, PNT_KIND kind, int point, double number) {
  double value = number * static_cast<double>(FactorOf(commid, kind, point));
  if (kind == PNT_AI) {
    if (GetPntMsg(commid, point, &ai, kind, PNT_EU_DELTA))
      value += static_cast<double>(ai.EuValueDelta);
    ai.EuValue = static_cast<float>(value);
    return Write(commid, kind, point, &ai, PNT_EU_VALUE);
  }
  pi.EuValue = static_cast<float>(value);
  return Write(commid, PNT_PI, point, &pi, PNT_EU_VALUE);
}

}  // namespace

bool WriteRaw(int commid, PNT_KIND kind, int point, DWORD raw) {
  return WithRecord(kind, [&](auto& record, auto state) {
    record.*state = 1;
    record.RawValue = raw;
    return Write(commid, kind, point, &record, PNT_RAW_VALUE);
  });
}

bool WriteNumber(int commid, PNT_KIND kind, int point, std::uint64_t number) {
  return number <= std::numeric_limits<DWORD>::max()
             ? WriteRaw(commid, kind, point, static_cast<DWORD>(number))
             : WriteScaled(commid, kind, point, static_cast<double>(number));
}

bool WriteNumber(int commid, PNT_KIND kind, int point, std::int64_t number) {
  return number == static_cast<std::int32_t>(number)
             ? WriteRaw(commid, kind, point, static_cast<DWORD>(number))
             : WriteScaled(commid, kind, point, static_cast<double>(number));
}

bool WriteValue(int commid, PNT_KIND kind, int point, float value) {
  return WithRecord(kind, [&](auto& record, auto state) {
    record.*state = 1;
    record.EuValue = value;
    return Write(commid, kind, point, &record, PNT_SECOND_VALUE);
  });
}

void WriteBadValue(int commid, PNT_KIND kind, int point, float value) {
  const bool stays = WithRecord(kind, [&](auto& record, auto state) {
    return GetPntMsg(commid, point, &record, kind, PNT_ALL) != 0 && record.*state == 0 &&
           record.EuValue == value * record.fSecondFac;
  });
  if (!stays) WriteValue(commid, kind, point, value);
  MarkInvalid(commid, kind, point, 1);
}

bool WriteAnalog(int commid, int point, Bytes registers, ByteOrder order, char type) {
  if (type == 'f')
    return WriteValue(commid, PNT_AI, point, static_cast<float>(Real(registers, order)));
  return IsSigned(commid, point) ? WriteNumber(commid, PNT_AI, point, Signed(registers, order))
                                 : WriteNumber(commid, PNT_AI, point, Unsigned(registers, order));
}

bool WriteBits(int commid, int point, DWORD bits) {
  ai.AiState = 1;
  ai.EuValue = std::bit_cast<float>(bits);
  return Write(commid, PNT_AI, point, &ai, PNT_EU_VALUE);
}

bool WriteState(int commid, int point, BYTE status, const DAY_TIME& time) {
  di.DiState = 1;
  di.Status = status;
  di.DataValueTime = time;
  return Write(commid, PNT_DI, point, &di, PNT_STATUS);
}

bool WriteCounter(int commid, int point, std::int64_t count) {
  pi.PiState = 1;
  pi.actVal = count;
  return Write(commid, PNT_PI, point, &pi, PNT_ACT_VALUE);
}

void MarkInvalid(int commid, PNT_KIND kind, int first, int count) {
  const auto mark = [&](auto& record, auto state) {
    record.*state = 0;
    for (int i = 0; i < count; ++i)
      if (SetPntMsgSilent(commid, first + i, &record, kind, PNT_STATE_NOTIFY) == 0) return false;
    return true;
  };
  kind == PNT_DI ? mark(di, &DI_DEF::DiState) : WithRecord(kind, mark);
}

// Read where it lies: every register that a device answers asks for it.
bool IsSigned(int commid, int point) {
  const int owner = IsVeloxPtr(commid) ? +SioParam[commid].MasterPort : -1;
  if (!IsVeloxPtr(owner)) return false;
  const SIO_PARAM_VELOX_DEF& tables = *SioParam[owner].m_psVelox;
  return tables.PortType == PORT_COLLECTING && tables.AiPtr != nullptr && point >= 0 &&
         point < tables.AiNum && AiTable(tables)[point].Polar != 0;
}

int StateOf(int commid, int point) {
  return GetPntMsg(commid, point, &di, PNT_DI, PNT_STATUS) != 0 ? di.Status : -1;
}

bool IsOn(int commid, int point) {
  const int state = StateOf(commid, point);
  return state > 0 && state % 2 == 1;
}

float FactorOf(int commid, PNT_KIND kind, int point) {
  float factor = 1;
  WithRecord(kind, [&](auto& record, auto) {
    if (GetPntMsg(commid, point, &record, kind, PNT_FACTOR) != 0) factor = record.fFactor;
    return true;
  });
  return factor;
}

bool IsValid(int commid, PNT_KIND kind, int point) {
  const auto valid = [&](auto& record, auto state) {
    return GetPntMsg(commid, point, &record, kind, PNT_STATE) != 0 && record.*state != 0;
  };
  return kind == PNT_DI ? valid(di, &DI_DEF::DiState) : WithRecord(kind, valid);
}

float ValueOf(int commid, PNT_KIND kind, int point) {
  float value = 0;
  WithRecord(kind, [&](auto& record, auto) {
    if (GetPntMsg(commid, point, &record, kind, PNT_SECOND_VALUE) != 0) value = record.EuValue;
    return true;
  });
  return value;
}

DWORD CountOf(int commid, int point) {
  return GetPntMsg(commid, point, &pi, PNT_PI, PNT_RAW_VALUE) != 0 ? pi.RawValue : 0;
}

}  // namespace kit
