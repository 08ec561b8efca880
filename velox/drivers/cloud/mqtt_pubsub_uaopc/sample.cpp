// The five kinds of points differ in these few lines; all else about them is written once.
#include "drivers/cloud/mqtt_pubsub_uaopc/sample.h"

#include "base/bytes.h"
#include "point/pointimage.h"
#include "point/tables.h"

namespace uapubsub {
namespace {

void Take(Sample& sample, const AI_DEF& point) {
  const bool invalid = point.AiState == 0;
  if (sample.CdcType == "INS")
    sample.reading = {kIntegerEvent, invalid, static_cast<std::int32_t>(point.RawValue)};
  else if (sample.CdcType == "BCR")
    sample.reading = {kCounterValue, invalid, point.RawValue, point.fFactor};
  else
    sample.reading = {kMeasuredValue, invalid, 0, point.EuValue};
}

void Take(Sample& sample, const DI_DEF& point) {
  const std::string& type = sample.CdcType;
  const bool single = type == "SPS" || type == "SPC" || type == "ACD" || type == "ACT";
  sample.reading = {single ? kSPSEvent : kDPSEvent, point.DiState == 0};
  sample.setState(point.Status);
}

void Take(Sample& sample, const PI_DEF& point) {
  sample.reading = {kCounterValue, point.PiState == 0, point.actVal, point.fFactor};
}

void Take(Sample& sample, const SAM_DEF& point) {
  sample.reading = {kMeasuredValue, point.SamState == 0, 0, point.EuValue};
}

void Take(Sample& sample, const FIX_DEF& point) {
  if (point.fixdatatype == 0)
    sample.reading = {kMeasuredValue, false, 0, point.fixdatavalue.fValue};
  else if (point.fixdatatype == 1)
    sample.reading = {kSPSEvent, false, point.fixdatavalue.bStatus != 0};
  else
    sample.reading = {kDPSEvent, false, point.fixdatavalue.bStatus};
  sample.updated = point.fixdatatype <= 2;
}

template <class Record>
std::optional<Sample> Read(const Link& link, PNT_KIND kind, BYTE group = 0) {
  Record record{};
  if constexpr (requires { record.fixgroupno; }) record.fixgroupno = group;
  if (GetPntMsg(link.port, link.point, &record, kind, PNT_ALL) == 0) return std::nullopt;
  Sample sample{.link = link};
  TextOf(record.name).copy(sample.name, sizeof record.name);
  sample.CdcType = TextOf(record.CdcType);
  if constexpr (requires { record.Unit; }) {
    sample.Multiplier = TextOf(record.Multiplier);
    sample.Unit = TextOf(record.Unit);
  }
  if constexpr (requires { record.DataValueTime; }) sample.time = record.DataValueTime;
  Take(sample, record);
  return sample;
}

}  // namespace

// As kit::IsOn: a double point is off with 2. On the wire a double one is 1 for off and 2 for on.
void Sample::setState(BYTE state) {
  status = state;
  reading.whole = state % 2 + (reading.kind == kDPSEvent ? 1 : 0);
}

std::optional<Sample> SampleOf(const Port& port, PNT_KIND kind, int entry) {
  const Link link = LinkOf(port, kind, entry);
  if (link.state != Link::kUsable) return std::nullopt;
  switch (kind) {
    case PNT_AI:
      return Read<AI_DEF>(link, kind);
    case PNT_DI:
      return Read<DI_DEF>(link, kind);
    case PNT_PI:
      return Read<PI_DEF>(link, kind);
    case PNT_SAM:
      return Read<SAM_DEF>(link, kind);
    default:
      return Read<FIX_DEF>(link, kind, ProvFixTable(*port.m_psVelox)[entry].FixGroupNo);
  }
}

}  // namespace uapubsub
