#include "drivers/gates/terminal/learning.h"

#include <algorithm>
#include <iterator>

#include "base/text/format.h"
#include "device/localio.h"
#include "drivers/gates/texts.h"

namespace gates {
namespace {

constexpr std::size_t kLongestRegion = 63, kLongestGate = 31;
constexpr char kNote[] = "CPSBSMZZJPortDataProcess";

struct Lesson {
  Lane field;
  const char* when;
  const char* what;
};

// By Lane. Plate gates teach nothing by registering.
constexpr Lesson kOfRegistration[] = {
    {kPersonEntry, "注册进入实名制闸机号时", "进场闸机号"},
    {kPersonExit, "注册外出实名制闸机号时", "出场闸机号"},
    {kPersonEntry, "注册进场/出场实名制闸机号时", "进场/出场闸机号"}};
constexpr Lesson kOfKeyRequest[] = {{kEntry, "鉴权车牌识别进场闸机号时", "进场闸机号"},
                                    {kExit, "鉴权车牌识别出场闸机号时", "出场闸机号"},
                                    {kPersonEntry, "鉴权实名制进场人员时", "进场闸机号"},
                                    {kPersonExit, "鉴权实名制出场人员时", "出场闸机号"},
                                    {kPersonExit, "鉴权实名制出场人员时", "出场闸机号"}};

// A field of `owner`, which is the port or its peer.
void Replace(const Port& port, const Port& owner, std::string& field, const std::string& value,
             std::size_t most, const char* when, const char* what) {
  if (field == value) return;
  const std::string text =
      Format("%s, 原有的%s=%s, 新接收的报文的%s=%s, 两者不一致, 采用新接收的%s替换原有的%s", when,
             what, field.c_str(), what, value.c_str(), what, what);
  const bool own = &owner == &port;
  if (port.smzzj)
    Note(port.commid, kNote, own ? text : Format("对端端口%d", owner.commid + 1) + text);
  else
    WriteCpsbSmzzjLogDataToFile(owner.commid, own ? port.m_iPeerPortNo : port.commid, own ? 0 : 1,
                                "CPSBPortDataProcess", text.c_str(), static_cast<int>(text.size()));
  field = value.substr(0, most);
}

std::optional<std::string> NumberIn(const http::Message& request, const char* key) {
  const auto text = QueryText(request, key);
  if (!text || !IsFitNumber(*text)) return std::nullopt;
  return text->substr(0, 254);
}

}  // namespace

void Learn(Port& port, Port* peer, const http::Message& request, Occasion occasion, Lane lane) {
  const bool registers = occasion == Occasion::kRegistration;
  const Lesson& lesson = registers ? kOfRegistration[lane - kPersonEntry] : kOfKeyRequest[lane];
  const auto checkCloud = [&] {
    if (peer == nullptr && !RunsMqtt(port.m_iPeerPortNo))
      Note(port.commid, kNote, "对端端口没有配置为期望的MQTTPUBSUB规约");
  };

  std::vector<Port*> owners{&port};
  if (peer != nullptr) std::ranges::copy(LinesOf(*peer), std::back_inserter(owners));

  const auto region = NumberIn(request, "RegionNo");
  if (!region) return;
  for (Port* owner : owners)
    Replace(port, *owner, owner->m_szRegionNo, *region, kLongestRegion, lesson.when, "区域号");
  checkCloud();

  const auto number = NumberIn(request, "GateNo");
  if (!number) return;
  for (Port* owner : owners) {
    if (owner->gates.empty()) continue;
    // This one text has a doubled character, unless the number ends the line.
    const bool doubled = registers && lane == kPersonBoth && owner == &port &&
                         !request.firstLine().ends_with("GateNo=" + *number);
    Replace(port, *owner, owner->gates.front().number[lesson.field], *number, kLongestGate,
            doubled ? "注册进进场/出场实名制闸机号时" : lesson.when, lesson.what);
  }
  checkCloud();
}

void CheckPersonDirection(Port& port, const http::Message& request) {
  const auto record = Get_Smzzj_GateNo_cJson_to_struct(port, request);
  if (!record || !IsFitNumber(record->gateNo)) return;
  std::string &in = port.gates.front().number[kPersonEntry],
              &out = port.gates.front().number[kPersonExit];
  if (record->direction == 0)
    Replace(port, port, in, record->gateNo, kLongestGate, "上推实名制进场人员考勤数据时",
            "进场闸机号");
  if (record->direction != 1 || record->gateNo != in || in == out) return;
  std::swap(in, out);
  Note(port.commid, kNote,
       Format("上推实名制进场人员考勤数据时, 闸机方向搞反了, 已进行互换, "
              "互换后的进场闸机号=%s, 出场闸机号=%s",
              in.c_str(), out.c_str()));
}

}  // namespace gates
