// The master's controls. Generic ones are passed on as they come, the others at the next poll. They
// are answered when their device has spoken.
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/passdown.h"
#include "drivers/protection/buban103/slave/slave.h"
#include "records/state.h"
#include "route/commands.h"

namespace buban103 {
namespace {

using kit::Control;

struct Order {
  Control::Phase phase = Control::kNone;
  int operation = 0;  // 1 on, 2 off
};

// The number of the control that the ASDU names, or -1.
int ControlOf(const Served& served, const Asdu& asdu) {
  const std::vector<DBINFO>& controls = served.model().controls;
  const auto unit = std::ranges::find_if(controls, [&](const DBINFO& one) {
    if (one.u8Asdu != asdu.type()) return false;
    return one.generic() ? one.isEntry(asdu.firstGroup(), asdu.firstEntry())
                         : one.u8Fun == asdu.fun() && one.u8Inf == asdu.inf();
  });
  if (unit == controls.end()) return -1;
  return served.device.firstControl + static_cast<int>(unit - controls.begin());
}

Order GenericOrder(const Asdu& asdu) {
  using iec103::Value;
  iec103::SetWalk sets{asdu, kDialect};
  iec103::DataSet set, second;
  // A second one would stay behind while the answer says yes.
  if (!sets.next(set) || sets.next(second) || set.type == iec103::kBitString) return {};
  const auto value = GetOneValueOfASDU10(set);
  if (!value || value->iDataType == Value::kText || value->iDataType == Value::kFloat) return {};
  const int operation = (value->iBinaryNum != 0 ? value->on() : FloatOf(*value) != 0) ? 1 : 2;
  if (asdu.inf() == iec103::kWritePrepare) return {Control::kSelect, operation};
  return asdu.inf() == iec103::kWriteExecute ? Order{Control::kExecute, operation} : Order{};
}

Order PlainOrder(const Asdu& asdu) {
  const BYTE order = asdu[6];
  if (asdu.size() < 8 || (order & 3) == 0 || (order & 3) == 3) return {};
  const int operation = (order & 3) == 2 ? 1 : 2;
  if (asdu.type() == iec103::kGeneralCommand) return {Control::kExecute, operation};
  if ((order & kCancelBit) != 0) return {Control::kCancel, operation};
  return {(order & kSelectBit) != 0 ? Control::kSelect : Control::kExecute, operation};
}

const char* WhyNoWay(int commid, int number) {
  const int point = FindProvPntFromYkYtPnt(commid, number);
  if (point < 0) return "控点错误.";
  const int port = kit::SourceOf(commid, PNT_DI, point).port;
  if (!IsVeloxPtr(port) || SioParam[port].m_psVelox->DiPtr == nullptr)
    return "没有控点m_psVelox->DiPtr=NULL.";
  return "对应点没有控点或者控点不相等.";
}

void Settle(const Served& served, std::vector<PassedControl>::iterator control, bool good) {
  if (PROV_MASTERPARAM* request = served.store(control->asdu, 1)) request->verdict = good;
  served.device.passed.erase(control);
}

// The request gets its verdict. One that has left frees its slot instead, and is stored again with
// its device's verdict, which may be before this returns.
void Pass(const Served& served, PROV_MASTERPARAM& request) {
  const int commid = served.port.commid;
  const Asdu asdu{request.TransitorilyBuf};
  const int number = ControlOf(served, asdu);
  const Order order = asdu.type() == iec103::kGenericData ? GenericOrder(asdu) : PlainOrder(asdu);
  const bool select = order.phase == Control::kSelect;
  request.verdict = false;
  if (number < 0 || order.phase == Control::kNone ||
      kit::Passed(TimeEx2(), request.since, kit::kLongestWait))
    return;
  const auto way = kit::FindWay(commid, number);
  if (!way)
    request.warning = WhyNoWay(commid, number);
  else if (select && way->selecting())
    request.warning = "超时 failed.";
  if (!way || request.warning != nullptr || !way->open()) return;

  std::vector<PassedControl>& passed = served.device.passed;
  std::erase_if(passed, [&](const PassedControl& one) {
    return one.number == number && one.phase == Control::kSelect;
  });
  if (order.phase == Control::kCancel) {
    request.verdict = way->pass(commid, order.phase, order.operation);
    return;
  }
  passed.push_back({std::exchange(request, {}).TransitorilyBuf, number, order.phase, TimeEx2()});
  way->pass(commid, order.phase, order.operation);
}

void ProvMakeASDU20Responsion(const Served& served, const Asdu& command, bool good) {
  Octets asdu =
      served.head(kTimeTagged, command.vsq(), good ? command.cot() : BYTE{kCommandRefused},
                  command.fun(), command.inf());
  asdu.push_back(command[6]);
  AppendTime(asdu, LocalNow());
  asdu.push_back(command[7]);
  served.answer(asdu);
}

void ProvMakeASDU64Responsion(const Served& served, Octets command, bool good) {
  command[2] = good ? kCommand : kCommandRefused;
  served.answer(std::move(command));
}

}  // namespace

void ProvJudgeAsdu10Ykyt(const Served& served, const Asdu& asdu) {
  Pass(served, *served.store(asdu.bytes(), 1));
}

bool IsOrder(const PROV_MASTERPARAM& request) {
  const BYTE type = Asdu{request.TransitorilyBuf}.type();
  return request.verdict || type == iec103::kGeneralCommand || type == kBreakerControl ||
         type == kTapControl;
}

bool HasVerdict(const Served& served, PROV_MASTERPARAM& request) {
  if (!request.verdict) Pass(served, request);
  return request.verdict.has_value();
}

void ProvGRCprocess(const Served& served, PROV_MASTERPARAM& request) {
  ProvMakeASDU20Responsion(served, Asdu{request.TransitorilyBuf}, *request.verdict);
  request = {};
}

void ProvDCprocess(const Served& served, PROV_MASTERPARAM& request) {
  ProvMakeASDU64Responsion(served, request.TransitorilyBuf, *request.verdict);
  request = {};
}

void ProvControlResult(Port& port, const Control& result) {
  if (!result.confirmation && result.phase() == Control::kCancel) return;
  const Control::Phase phase = result.confirmation ? Control::kSelect : Control::kExecute;
  for (PROVDEVDEF& device : port.m_psProvDev) {
    const auto control = std::ranges::find_if(device.passed, [&](const PassedControl& one) {
      return one.number == result.point && one.phase == phase;
    });
    if (control != device.passed.end())
      return Settle({port, device}, control, result.operation <= 2);
  }
}

void ExpireControls(const Served& served, double now) {
  std::vector<PassedControl>& passed = served.device.passed;
  if (!passed.empty() &&
      kit::Passed(now, passed.front().since, served.port.m_iRetryConstTimeOffline2))
    Settle(served, passed.begin(), false);
}

}  // namespace buban103
