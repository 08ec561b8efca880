/*
 * Keeps one table of field addresses per port, to be looked up by system, kind and point.
 */
#include "driverkit/points/addresses.h"

namespace kit {
namespace {

std::map<int, PortAddresses>& Offered() {
  static std::map<int, PortAddresses> offered;
  return offered;
}

}  // namespace

void OfferAddresses(int commid, PortAddresses addresses) {
  Offered()[commid] = std::move(addresses);
}

void WithdrawAddresses(int commid) { Offered().erase(commid); }

// The pointer leads into the stored table itself: don't keep it past a withdrawal or a new offer
// for that port, which replaces the table whole.
const PortAddresses* AddressesOf(int commid, AddressSystem system) {
  const auto port = Offered().find(commid);
  return port != Offered().end() && port->second.system == system ? &port->second : nullptr;
}

const FieldAddress* AddressOf(int commid, AddressSystem system, PNT_KIND kind, int point) {
  const PortAddresses* port = AddressesOf(commid, system);
  // Other kinds must end here, or the choice below would take them for counters.
  if (port == nullptr || (kind != PNT_AI && kind != PNT_DI && kind != PNT_PI)) return nullptr;
  const auto& points = kind == PNT_AI   ? port->analogs
                       : kind == PNT_DI ? port->digitals
                                        : port->counters;
  const auto found = points.find(point);
  return found != points.end() ? &found->second : nullptr;
}

}  // namespace kit
