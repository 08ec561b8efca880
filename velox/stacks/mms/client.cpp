#include "stacks/mms/client.h"

#include <algorithm>

namespace mms {

Client::Client(Terms terms, double timeOut, double heartbeat, double now)
    : association(isotcp::Role::kCalling, std::move(terms)),
      timeOut_(timeOut),
      heartbeat_(heartbeat),
      now_(now),
      heard_(now) {}

void Client::ask(Buffer service, OnReply done, std::optional<double> patience) {
  queued_.push_back({std::move(service), std::move(done), now_, patience});
}

// A device that asks is at work on what it was asked, however long that takes.
void Client::takeRequest(const Element& pdu) {
  const auto id = static_cast<std::uint32_t>(pdu.at(0).integer());
  if (onRequest && onRequest(id, pdu.at(1)))
    for (auto& [own, request] : sent_) request.since = now_;
  else
    association.send(Numbered(kReject, id, Reply::Reject(1).rest));
}

void Client::take(const Element& pdu) {
  if (pdu.tag == kUnconfirmed && onUnconfirmed) onUnconfirmed(pdu);
  if (pdu.tag == kRequest) takeRequest(pdu);
  const auto answer = Reply::Read(pdu);
  if (!answer) return;
  if (const auto request = sent_.extract(answer->first)) request.mapped().done(answer->second);
}

bool Client::couldSend() const {
  return association.open() && !queued_.empty() &&
         std::ssize(sent_) < association.terms().outstanding;
}

void Client::sendQueued() {
  while (couldSend()) {
    Request request = std::move(queued_.front());
    queued_.pop_front();
    lastId_ = lastId_ % 0x7FFFFFFF + 1;
    const bool late = request.patience && HasPassed(*request.patience, request.since, now_);
    if (late || !association.send(Numbered(kRequest, lastId_, request.service))) {
      request.done({});
      continue;
    }
    request.since = now_;
    sent_.emplace(lastId_, std::move(request));
  }
}

void Client::serve(double now) {
  now_ = now;
  while (const Element pdu = association.next()) {
    heard_ = now;
    take(pdu);
  }
  const auto late = [&](const auto& one) { return HasPassed(timeOut_, one.second.since, now); };
  if (association.open() ? std::ranges::any_of(sent_, late) : HasPassed(timeOut_, heard_, now))
    association.abort("no answer in time");
  if (association.open() && heartbeat_ > 0 && waiting() == 0 && HasPassed(heartbeat_, heard_, now))
    ask(Wrap(kIdentify), [](const Reply&) {});
  sendQueued();
  if (!association.closed()) return;
  for (const auto& [id, request] : std::exchange(sent_, {})) request.done({});
  while (!queued_.empty())
    for (const Request& request : std::exchange(queued_, {})) request.done({});
}

std::optional<Report> Report::Read(const Element& pdu) {
  const Element access = pdu.child(0xA0).at(0);
  if (access.tag != kListName || Name::Read(access.at(0)).item != "RPT") return std::nullopt;
  const std::vector<Element> values = pdu.child(0xA0).at(1).children();
  if (values.size() < 3 || values[0].tag != kVisible) return std::nullopt;
  const std::uint32_t options = MaskOf(values[1]);
  std::size_t at = 2;
  const auto next = [&] { return at < values.size() ? values[at++] : Element{}; };
  const auto optional = [&](Option option) { return (options & option) != 0 ? next() : Element{}; };

  Report report{.id = values[0].text()};
  optional(kSequenceNumber);
  report.time = TimeOf(optional(kTimeStamp));
  report.dataSet = optional(kDataSetName).text();
  report.overflow = optional(kOverflow).boolean();
  report.entryId = optional(kEntryId).body;
  optional(kRevision);
  optional(kSegments);
  optional(kSegments);
  const std::vector<bool> included = BitsOf(next());
  const auto count = static_cast<std::size_t>(std::ranges::count(included, true));
  if ((options & kReferences) != 0) at += count;
  const std::size_t reasons = (options & kReasons) != 0 ? count : 0;
  if (included.empty() || at + count + reasons != values.size()) return std::nullopt;
  report.members = included.size();
  for (std::size_t place = 0; place < included.size(); ++place)
    if (included[place]) report.items.push_back({place, next()});
  for (Report::Item& item : report.items) item.reasons = MaskOf(optional(kReasons));
  return report;
}

std::optional<ControlNews> ControlNews::Read(const Element& pdu) {
  const Element access = pdu.child(0xA0).at(0), values = pdu.child(0xA0).at(1);
  if (access.tag != kVariables) return std::nullopt;
  ControlNews news;
  for (std::size_t i = 0; i < 2; ++i) {
    const Name name = Name::OfVariable(access.at(i));
    if (name.item == "LastApplError") {
      news.cause = static_cast<int>(values.at(i).at(4).integer() & 0xFF);
      if (!news.terminated) news.reference = values.at(i).at(0).text();
    } else if (name.item.ends_with("$Oper")) {
      news.terminated = true;
      news.reference = name.reference();
    }
  }
  if (news.reference.empty()) return std::nullopt;
  return news;
}

}  // namespace mms
