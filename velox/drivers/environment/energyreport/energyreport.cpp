// When reports are made and sent, and what a reply does to them.
#include "drivers/environment/energyreport/energyreport.h"

#include "base/time/systemclock.h"
#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/devices/watch.h"
#include "driverkit/line/frame.h"
#include "drivers/environment/energyreport/port.h"
#include "port/netport.h"
#include "port/portqueue.h"

namespace energyreport {
namespace {

// Seconds
constexpr double kBetweenReports = 61;  // outlasts the minute in which one is due
constexpr int kLatestSecond = 55;       // of that minute
constexpr double kBetweenCalls = 1;
constexpr double kRest = 5;  // behind a new report, a failure, or a look into an empty cache

constexpr WORD kRequestPause = 100;
constexpr std::size_t kLongestReply = 51200;
constexpr std::size_t kMostUnanswered = 16;

// A request may be longer than a poll buffer. It stays with the port, and a token waits in its
// place. One that still waited there is in the cache.
void report_data(int commid, Port& port, const Report& report) {
  port.request = RequestFor(port, report.text);
  port.requestPath = report.path;
  VLOG("energy report\n");
  ClearAllCmdFromPollCmdBuf(commid);
  kit::Queue(commid, kit::kPoll, {}, kit::BytesOf("POST"), kRequestPause);
}

void WriteRequest(int commid, Port& port, ByteWriter& line) {
  if (port.unanswered.size() == kMostUnanswered)
    return CloseNetPort(commid, 0, 0, 0, "energyreport", __LINE__);
  const kit::Bytes request = kit::BytesOf(port.request);
  const std::size_t ahead = request.size() - std::min(request.size(), line.room());
  if (ahead > 0 && SendDataToPort(commid, request.data(), static_cast<int>(ahead)) == 0) return;
  line.bytes(request.subspan(ahead));
  if (IsSendDatatoPort(commid)) port.unanswered.push_back(port.requestPath);
}

void EnergyReportPortDataProcess(int commid, Port& port, const http::Message& reply) {
  const Result result = ResultOf(reply);
  if (result.serverTime && SioParam[commid].m_psVelox->CheckTime == 1)
    SetSystemClock(*result.serverTime);
  if (port.unanswered.empty()) return;
  const std::string path = std::move(port.unanswered.front());
  port.unanswered.pop_front();
  if (path.empty()) return;
  if (result.good) {
    // A reply names no report, and one may have been lost: this may be the reply to a later one.
    if (std::ranges::any_of(port.unanswered, [&](const auto& later) { return later != path; }))
      return;
    RemoveFromCache(path);
    std::ranges::replace(port.unanswered, path, std::string());  // its repeats
  } else {
    VLOG("the platform hasn't taken %s, status %d\n", path.c_str(), reply.status);
    port.passed = path;
    port.rested = TimeEx2();
  }
}

void ProvFindNextEnergyReportCommand(int commid, Port& port, double now) {
  const bool located = !port.lookUp.busy(), heard = port.firstValues.there(commid, now);
  const DAY_TIME local = LocalNow();
  if (local.Min % 30 == 0) {
    if (located && !kit::IsOpen(commid) && kit::Passed(now, port.opened, kBetweenCalls)) {
      port.opened = now;
      OpenNetPort(commid);
    }
    if ((heard || local.Sec >= kLatestSecond) && now - port.reporttime >= kBetweenReports) {
      ENERGY_INFO(" .... \n");
      const std::optional<Report> report = build_report_data(commid, port);
      port.reporttime = now;
      if (report && located && kit::IsOpen(commid)) report_data(commid, port, *report);
    }
  }
  if (!located || !kit::IsOpen(commid) || !CheckPollCmdBufEmpty(commid) ||
      now - port.reporttime <= kRest || !kit::Passed(now, port.rested, kRest))
    return;
  if (const auto report = check_if_offline_data_exists(commid, port.passed)) {
    report_data(commid, port, *report);
  } else {
    port.passed.clear();
    port.rested = now;
  }
}

}  // namespace
}  // namespace energyreport

using energyreport::Port;

void EnergyReportReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  port->line = {commid,
                {.kind = http::Kind::kResponses, .most = energyreport::kLongestReply},
                [commid, port](const http::Message& reply) {
                  energyreport::EnergyReportPortDataProcess(commid, *port, reply);
                }};
  energyreport::ReadSettings(commid, *port, kit::Items::Protocol(configbuf, len));
}

void EnergyReportRecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr || len <= 0) return;
  VLOG("%s %d:%.*s\n", __func__, len, len, reinterpret_cast<const char*>(buf));
  port->line.receive(buf, len);
}

void EnergyReportTimer(int commid) {
  static constexpr kit::SenderRules kRules{.shortest = 4};
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  if (const auto server = port->lookUp.take()) energyreport::UseServer(commid, *server);
  const double now = TimeEx2();
  port->line.tick(now);
  // Not before the next connection: the last reply may be read after its own has closed.
  if (kit::IsOpen(commid) && port->line.takeEnded() && !port->unanswered.empty()) {
    port->unanswered.clear();
    port->rested = now;
  }
  if (kit::Forwards(commid) && GetFendTxdFlag() > 0)
    energyreport::ProvFindNextEnergyReportCommand(commid, *port, now);
  kit::SendNext(commid, TimeEx2(), kRules,
                [&](const kit::Command&, ByteWriter& line) {
                  energyreport::WriteRequest(commid, *port, line);
                },
                {.timedOut = [&](bool last) { port->rested = last ? now : port->rested; }});
}

void EnergyReportYkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}
void EnergyReportSendSystemTime(int) {}
void EnergyReportExit(int commid) { kit::DeleteBlock<Port>(commid); }
