#include "drivers/gates/platform/records.h"

#include <fstream>

#include "base/log.h"
#include "base/paths.h"
#include "base/text/charset.h"
#include "base/text/format.h"
#include "driverkit/messages/packets.h"
#include "drivers/gates/line.h"
#include "drivers/gates/texts.h"
#include "records/state.h"

namespace gates {
namespace {

using std::to_string;

struct Kind {
  const char* suffix;
  const char* maker;
  const char* byHandSuffix = suffix;
  const char* byHandMaker = maker;
};

constexpr Kind kKinds[kTopics] = {
    {"/endu", "IncomeData", "/enduV2", "IncomeDataV2"},
    {"/exdu", "OutcomeData", "/exduV2", "OutcomeDataV2"},
    {"/viu", "IncomeImage"},
    {"/viu", "OutcomeImage"},
    {"/vpids", "SuppledData", "/artivpids", "ArtiVpidsDataV2"},
    {"/vis", "SuppledImage"},
    {"/endx", "IncomeAndOutcomePerson"},
    {"/endx", "IncomeAndOutcomePerson"},
    {"/viu", "InAndOutPersonImage"},
    {"/viu", "InAndOutPersonImage"},
};

constexpr std::size_t kLongestValue = 62, kLongestSigned = 254;

// One message in the making. Every value is a text, numbers too.
struct Draft {
  Port& port;
  Gate& gate;
  Topic topic;
  Lane lane;
  Json base = Json::Object();
  std::string signedText;

  // CPSBANDSMZZJ has its own rules, but for supplementary messages, which are CPSB's.
  bool ownRules() const { return port.smzzj && topic != kSuppledData && topic != kSuppledImage; }
  Draft& add(const char* key, std::string_view value) {
    base.add(key, ownRules() ? value.substr(0, kLongestValue) : value);
    return *this;
  }
  Draft& add(const char* key, int value) { return add(key, to_string(value)); }
  std::string signedRegion() const {
    return to_string(port.m_iRegionType) + ToUtf8(port.m_szRegionNo);
  }
};

void Renew(Passage& passage) {
  passage.recordId = NewRecordId();
  passage.time = LocalSeconds();
}

void VehicleRecord(Draft& d, Form form) {
  Vehicle& vehicle = d.gate.vehicle[d.lane];
  const bool suppled = d.topic == kSuppledData;
  const auto region = [&d] {
    d.add("RegionNo", d.port.m_szRegionNo).add("RegionType", d.port.m_iRegionType);
  };
  Renew(vehicle);
  if (d.topic == kIncome) region();
  d.add("RecordId", vehicle.recordId);
  if (suppled) d.add("Iostate", d.lane + 1);
  d.add("VehicleNo", kit::DocumentText(vehicle.plate, kLongestValue));
  if (!suppled) d.add("PlateColor", vehicle.plateColor);
  d.add("GateNo", d.gate.number[d.lane]).add("LiftType", vehicle.liftType);
  if (form == Form::kByHand) d.add("LiftDescribe", "手动抬杆");
  if (form == Form::kByHand && suppled) d.add("DsDescribe", "补录原因");
  d.add("LiftTime", vehicle.time);
  if (d.topic != kIncome) region();
  // The platform of CPSBANDSMZZJ checks exit records with the entry key.
  d.signedText = ToUtf8(vehicle.plate) + d.signedRegion() + (suppled ? to_string(d.lane + 1) : "") +
                 d.port.key[d.ownRules() ? kEntry : d.lane];
}

void PassRecord(Draft& d) {
  Person& person = d.gate.person;
  const bool out = d.lane == kPersonExit;
  Renew(person);
  d.add("RecordId", person.recordId).add("GateNo", d.gate.number[d.lane]);
  if (d.port.m_iVersion != 0)
    d.add("userId", person.id).add("time", person.time).add("status", out ? 2 : 0);
  else
    d.add("PersonType", person.type)
        .add("PersonID", person.id)
        .add("PersonName", kit::DocumentText(person.name, kLongestValue))
        .add("Direction", out ? 1 : 0)
        .add("PassTime", person.time);
  d.add("RegionType", d.port.m_iRegionType).add("RegionNo", d.port.m_szRegionNo);
  d.signedText = ToUtf8(d.gate.number[d.lane]) + d.signedRegion() + d.port.key[d.lane];
}

std::string PictureFile(const Draft& d, const Passage& passage) {
  if (!d.ownRules()) return d.lane == kEntry ? paths::kVehicleHead : paths::kVehicleBody;
  const std::string folder = paths::kGatePictureFolder;
  if (d.lane >= kPersonEntry) return folder + "/" + passage.imageName;
  if (passage.imageType == 1) return folder + paths::kVehicleHead;
  return folder + (passage.imageType == 2 ? paths::kVehicleBody : paths::kPersonPhotograph);
}

bool Image(Draft& d) {
  Passage& passage =
      d.lane >= kPersonEntry ? static_cast<Passage&>(d.gate.person) : d.gate.vehicle[d.lane];
  const auto picture = ReadPicture(d.port, PictureFile(d, passage));
  d.add("RecordId", passage.recordId).add("ImgType", passage.imageType);
  d.base.add("ImgData", picture.value_or(""));
  d.add("ImgName", passage.imageName).add("TakeTime", passage.time);
  d.signedText =
      passage.recordId + to_string(passage.imageType) + passage.imageName + d.port.key[d.lane];
  if (!d.ownRules()) return picture.has_value();

  d.signedText = d.signedText.substr(0, kLongestSigned);
  // Exit pictures go round the three files.
  if (d.lane == kExit) passage.imageType = (passage.imageType % 4 + 1) % 4;
  if (d.lane <= kExit && passage.imageType == 0) passage.imageType = 1;
  return picture.has_value();
}

}  // namespace

std::optional<std::string> ReadPicture(const Port& port, const std::string& path) {
  std::string text(kLongestText + 1, 0);
  std::ifstream file(FilePath(GetIniFilePath() + path), std::ios::binary);
  text.resize(file.read(text.data(), std::ssize(text)).gcount());
  if (text.size() <= kLongestText) return kPictureHead + text;
  NoteAndPrint(port.commid, "ReadPicture",
               Format("port %d: %s is too large for a request, and is skipped", port.commid + 1,
                      path.c_str()));
  return std::nullopt;
}

void SendPassage(Port& port, int index, Topic topic, Form form, Lane suppled) {
  const Lane lanes[kTopics] = {kEntry,  kExit,        kEntry,      kExit,        suppled,
                               suppled, kPersonEntry, kPersonExit, kPersonEntry, kPersonExit};
  const Kind& kind = kKinds[topic];
  const bool byHand = form == Form::kByHand;
  const std::string maker =
      Format("Make%sProv%sPacket", port.name(), byHand ? kind.byHandMaker : kind.maker);
  Draft draft{port, port.gates[index], topic, lanes[topic]};
  if (port.smzzj && draft.lane == kEntry && draft.ownRules())
    ConsolePrint("\nstart %s\n", maker.c_str());

  if (topic == kIncome || topic == kOutcome || topic == kSuppledData)
    VehicleRecord(draft, form);
  else if (topic == kInPerson || topic == kOutPerson)
    PassRecord(draft);
  else if (!Image(draft))
    return;
  QueueOwn(port,
           PostRequest(port.m_szInterfaceName + (byHand ? kind.byHandSuffix : kind.suffix),
                       HostOf(port, port), Flavour::kPlate,
                       SignedBody(draft.signedText, std::move(draft.base))),
           maker, index);
}

}  // namespace gates
