// The point image takes whole records of more than a kilobyte and reads a field or two of
// them. One record a kind and thread is kept, so that a value costs no clearing.
#include "driverkit/image.h"

#include <limits>

#include "point/pointimage.h"

namespace kit {
namespace {

thread_local AI_DEF ai;
thread_local DI_DEF di;
thread_local PI_DEF pi;
thread_local SAM_DEF sam;

bool WriteScaled(int commid, PNT_KIND kind, int point, double number) {
  double value = number * static_cast<double>(FactorOf(commid, kind, point));
  if (kind == PNT_AI) {
    if (GetPntMsg(commid, point, &ai, kind, PNT_EU_DELTA))
      value += static_cast<double>(ai.EuValueDelta);
    ai.EuValue = static_cast<float>(value);
    return SetPntMsg(commid, point, &ai, kind, PNT_EU_VALUE) != 0;
  }
  pi.EuValue = static_cast<float>(value);
  return SetPntMsg(commid, point, &pi, PNT_PI, PNT_EU_VALUE) != 0;
}

}  // namespace

bool WriteRaw(int commid, PNT_KIND kind, int point, DWORD raw) {
  switch (kind) {
    case PNT_AI:
      ai.AiState = 1;
      ai.RawValue = raw;
      return SetPntMsg(commid, point, &ai, kind, PNT_RAW_VALUE) != 0;
    case PNT_PI:
      pi.PiState = 1;
      pi.RawValue = raw;
      return SetPntMsg(commid, point, &pi, kind, PNT_RAW_VALUE) != 0;
    case PNT_SAM:
      sam.SamState = 1;
      sam.RawValue = raw;
      return SetPntMsg(commid, point, &sam, kind, PNT_RAW_VALUE) != 0;
    default:
      return false;
  }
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
  switch (kind) {
    case PNT_AI:
      ai.AiState = 1;
      ai.EuValue = value;
      return SetPntMsg(commid, point, &ai, kind, PNT_SECOND_VALUE) != 0;
    case PNT_PI:
      pi.PiState = 1;
      pi.EuValue = value;
      return SetPntMsg(commid, point, &pi, kind, PNT_SECOND_VALUE) != 0;
    case PNT_SAM:
      sam.SamState = 1;
      sam.EuValue = value;
      return SetPntMsg(commid, point, &sam, kind, PNT_SECOND_VALUE) != 0;
    default:
      return false;
  }
}

bool WriteState(int commid, int point, BYTE status) {
  di.DiState = 1;
  di.Status = status;
  return SetPntMsg(commid, point, &di, PNT_DI, PNT_STATUS) != 0;
}

bool WriteCounter(int commid, int point, std::int64_t count) {
  pi.PiState = 1;
  pi.actVal = count;
  return SetPntMsg(commid, point, &pi, PNT_PI, PNT_ACT_VALUE) != 0;
}

BYTE ShownStatus(int commid, int point, BYTE status) {
  static thread_local DI_DEF stored;
  const bool inverted =
      GetPntMsg(commid, point, &stored, PNT_DI, PNT_ALL) != 0 && stored.bInvertFlag != 0;
  return inverted ? status ^ 1 : status;
}

bool WriteEvent(int commid, int point, BYTE status, const DAY_TIME& time) {
  status = ShownStatus(commid, point, status);
  di.DiState = 1;
  di.Status = status;
  di.SoeTime[status != 0] = time;
  return SetPntMsg(commid, point, &di, PNT_DI, PNT_SOE_TIME) != 0;
}

bool IsSigned(int commid, int point) {
  return GetPntMsg(commid, point, &ai, PNT_AI, PNT_POLAR) != 0 && ai.Polar != 0;
}

int StateOf(int commid, int point) {
  return GetPntMsg(commid, point, &di, PNT_DI, PNT_STATUS) != 0 ? di.Status : -1;
}

float FactorOf(int commid, PNT_KIND kind, int point) {
  switch (kind) {
    case PNT_AI:
      return GetPntMsg(commid, point, &ai, kind, PNT_FACTOR) != 0 ? ai.fFactor : 1.0f;
    case PNT_PI:
      return GetPntMsg(commid, point, &pi, kind, PNT_FACTOR) != 0 ? pi.fFactor : 1.0f;
    case PNT_SAM:
      return GetPntMsg(commid, point, &sam, kind, PNT_FACTOR) != 0 ? sam.fFactor : 1.0f;
    default:
      return 1.0f;
  }
}

bool IsValid(int commid, PNT_KIND kind, int point) {
  switch (kind) {
    case PNT_AI:
      return GetPntMsg(commid, point, &ai, kind, PNT_STATE) != 0 && ai.AiState != 0;
    case PNT_DI:
      return GetPntMsg(commid, point, &di, kind, PNT_STATE) != 0 && di.DiState != 0;
    case PNT_PI:
      return GetPntMsg(commid, point, &pi, kind, PNT_STATE) != 0 && pi.PiState != 0;
    default:
      return false;
  }
}

float ValueOf(int commid, PNT_KIND kind, int point) {
  if (kind == PNT_AI)
    return GetPntMsg(commid, point, &ai, kind, PNT_SECOND_VALUE) != 0 ? ai.EuValue : 0;
  if (kind == PNT_PI)
    return GetPntMsg(commid, point, &pi, kind, PNT_SECOND_VALUE) != 0 ? pi.EuValue : 0;
  return 0;
}

DWORD CountOf(int commid, int point) {
  return GetPntMsg(commid, point, &pi, PNT_PI, PNT_RAW_VALUE) != 0 ? pi.RawValue : 0;
}

}  // namespace kit
