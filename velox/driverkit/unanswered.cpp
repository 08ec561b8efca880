/*
 * Grades a reply against each remembered request and the pending one, by function code, then by
 * byte count or address. claims() compares the grades, and heard() drops by them what the reply
 * has settled or overtaken.
 */
#include "driverkit/unanswered.h"

#include <algorithm>

namespace kit {
namespace {

constexpr std::size_t kMostRequests = 16;

enum class Fit { kNone, kFunction, kWhole };

Fit FitOf(const MODBUSASKED& request, Bytes reply) {
  // An exception reply sets the top bit of its function code, so it passes here and ends as
  // kFunction below.
  if (reply.size() < 3 || (reply[1] & 0x7F) != (request.function & 0x7F)) return Fit::kNone;
  const auto wholeIf = [](bool same) { return same ? Fit::kWhole : Fit::kFunction; };
  switch (reply[1]) {
    case 1:
    case 2:
      // Ten bits fill (10 + 7) / 8 = 2 bytes.
      return wholeIf(reply[2] == (request.count + 7) / 8);
    case 3:
    case 4:
      return wholeIf(reply[2] == 2 * request.count);
    case 5:
    case 6:
    case 15:
    case 16:
      return wholeIf(reply.size() > 3 && (reply[2] << 8 | reply[3]) == request.address);
    default:
      return Fit::kFunction;
  }
}

// The oldest of those that the reply fits best.
auto Closest(const std::vector<MODBUSASKED>& requests, Bytes reply) {
  // Of equal fits max_element gives the first; an empty list would give end(), so callers check
  // before.
  return std::ranges::max_element(
      requests, {}, [&](const MODBUSASKED& request) { return FitOf(request, reply); });
}

}  // namespace

void UnansweredRequests::add(const MODBUSASKED& request) {
  if (requests_.size() == kMostRequests) requests_.erase(requests_.begin());
  requests_.push_back(request);
}

bool UnansweredRequests::claims(const MODBUSASKED& pending, Bytes reply) const {
  return !requests_.empty() && FitOf(*Closest(requests_, reply), reply) > FitOf(pending, reply);
}

void UnansweredRequests::heard(const MODBUSASKED& pending, Bytes reply) {
  if (requests_.empty()) return;
  const auto closest = Closest(requests_, reply);
  const Fit earlier = FitOf(*closest, reply), now = FitOf(pending, reply);
  // Replies come in order, so one that fits the pending request better means that the earlier ones
  // were passed over.
  if (earlier < now) return clear();
  requests_.erase(requests_.begin(), closest + 1);
  // It may answer either of them, so the other's reply may still come.
  if (earlier == now) add(pending);
}

}  // namespace kit
