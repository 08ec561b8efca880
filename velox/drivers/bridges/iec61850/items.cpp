#include "drivers/bridges/iec61850/items.h"

#include <algorithm>
#include <cstdlib>
#include <sstream>

#include "base/bytes.h"
#include "device/archive.h"

namespace iec61850 {
namespace {

constexpr std::size_t kName = 64, kAddress = 80, kShort = 16, kTransport = 32, kPath = 4096;
constexpr std::size_t kMostRule = 1022, kMostReference = 200;
constexpr int kUsualHeart = 30;
constexpr std::size_t kLeastPdu = 1024, kMostPdu = 1 << 20;

bool Yes(kit::Items& items) { return items.next().number() != 0; }

void ReadAddress(kit::Items& items, AddressItems& to) {
  to.netaddress = items.next().cut(kAddress);
  to.ap_id = items.next().cut(kShort);
  to.ae_qualifier = static_cast<WORD>(items.next().number());
  to.p_selector = items.next().cut(kShort);
  to.s_selector = items.next().cut(kShort);
  to.t_selector = items.next().cut(kTransport);
}

// From the local side's name on. The two counts of services stand in either order.
void ReadLink(kit::Items& items, LinkItems& to, BYTE& firstCount, BYTE& secondCount) {
  to.local.name = items.next().cut(kName);
  ReadAddress(items, to.local);
  to.connection_type = static_cast<WORD>(items.next().number());
  to.enable_all_rcbs = Yes(items);
  to.poll_all_lists = Yes(items);
  to.view_flat_mapping = Yes(items);
  to.default_data_poll_time = static_cast<WORD>(items.next().number());
  to.max_pdu_size = items.next().number();
  for (BYTE* count : {&firstCount, &secondCount, &to.nesting_level})
    *count = static_cast<BYTE>(items.next().number());
  to.rfc1006_max_tpdu_len = items.next().number();
  to.rfc1006_max_num_conns = items.next().number();
  to.rcb_name_no_index = Yes(items);
}

std::string Or(const std::string& item, const mms::AccessPoint* point, const char* type) {
  if (!kit::Trimmed(item).empty() || point == nullptr) return std::string(kit::Trimmed(item));
  const auto found = point->address.find(type);
  return found != point->address.end() ? found->second : "";
}

mms::Address AddressOf(const AddressItems& items, const mms::AccessPoint* point) {
  mms::Address address{mms::ObjectIdentifier(Or(items.ap_id, point, "OSI-AP-Title")),
                       items.ae_qualifier};
  if (address.qualifier == 0)
    address.qualifier = kit::Item{Or("", point, "OSI-AE-Qualifier"), true}.digits();
  const auto select = [point](mms::Buffer& to, const std::string& item, const char* type) {
    if (mms::Buffer selector = mms::Selector(Or(item, point, type)); !selector.empty())
      to = std::move(selector);
  };
  select(address.presentation, items.p_selector, "OSI-PSEL");
  select(address.session, items.s_selector, "OSI-SSEL");
  select(address.transport, items.t_selector, "OSI-TSEL");
  return address;
}

// Items of 0 leave the stack its own.
Route Begin(const LinkItems& items, const mms::AccessPoint* point, int outstanding) {
  Route route;
  if (const int port = kit::Item{Or("", point, "MMS-Port"), true}.digits();
      port > 0 && port < 65536)
    route.port = static_cast<std::uint16_t>(port);
  mms::Terms& terms = route.terms;
  if (items.max_pdu_size != 0)
    terms.mostPdu = std::clamp<std::size_t>(items.max_pdu_size, kLeastPdu, kMostPdu);
  if (items.rfc1006_max_tpdu_len != 0) terms.tpduSize = items.rfc1006_max_tpdu_len;
  if (items.nesting_level != 0) terms.nesting = std::min<int>(items.nesting_level, 127);
  if (outstanding != 0) terms.outstanding = outstanding;
  return route;
}

// The access points that a caller may mean, the named one first.
const mms::AccessPoint* PointOf(const CallerItems& items, const mms::Model& model,
                                std::size_t which) {
  std::vector<const mms::AccessPoint*> points;
  for (const mms::AccessPoint& point : model.accessPoints) points.push_back(&point);
  std::stable_partition(points.begin(), points.end(),
                        [&](auto* point) { return point->name == items.remote_accesspointname; });
  for (const mms::AccessPoint* point : points)
    if (point->subnetwork == items.remote[which].name) return point;
  return which < points.size() ? points[which] : nullptr;
}

}  // namespace

void ServerItems::read(kit::Items items) {
  remote_servername = items.next().cut(kName);
  for (AddressItems& one : remote) ReadAddress(items, one);
  ReadLink(items, *this, max_services_calling, max_services_called);
  sclparsemode = std::clamp(items.next().number(), 0, 1);
  allow_goose_received = Yes(items);
  hearttime = items.next().number();
}

void CallerItems::read(kit::Items& items) {
  sclfilename = items.next().cut(kName);
  ied_devicename = items.next().cut(kName);
  remote_servername = items.next().cut(kName);
  remote_accesspointname = items.next().cut(kAddress);
  for (AddressItems& one : remote) {
    one.name = items.next().cut(kName);
    ReadAddress(items, one);
  }
  ReadLink(items, *this, max_services_called, max_services_calling);
}

void ClientItems::read(kit::Items items) {
  kit::Items ahead = items;
  ahead.skip(2);
  CallerItems::read(items);
  if (ahead.next().is("")) remote_servername = "TREVA";
  timezone = items.next().number();
  obtaindatavalueoncewhenstart = Yes(items);
  firstgetfilefromdevice = Yes(items);
  timeOut = items.next().number();
  for (bool* flag : {&DynamicRcbFlag, &bufferedreportrefreshdata, &usehealthflag, &usebehflag,
                     &logandreportenabledflag, &reporttrgoptreconfigflag})
    *flag = Yes(items);
  pointenableruler = items.next().cut(kMostRule);
  getNameFlag = Yes(items);
  getfixdataduration = items.next().decimal();
  for (std::string* path : {&comtradepath, &logpath, &comcmddepath})
    *path = items.next().cut(kPath);
  const kit::Item heart = items.next();
  hearttime = heart.empty() ? kUsualHeart : heart.number();
  std::istringstream forbidden{std::string(items.next().text)};
  for (std::string word; forbidden >> word;)
    if (const int number = kit::Item{word, true}.number(); number > 0)
      ForbidlistOfReportControlBlockInstanstList.push_back(number);
}

Route RouteTo(const CallerItems& items, const mms::Model& model, std::size_t which) {
  const mms::AccessPoint* own = PointOf(items, model, which);
  const mms::AccessPoint* point = own != nullptr ? own : PointOf(items, model, 0);
  Route route = Begin(items, point, items.max_services_calling);
  route.address = Or(items.remote[which].netaddress, own, "IP");
  // The second network has another local address, which the system knows.
  if (which == 0) route.from = items.local.netaddress;
  route.terms.remote = AddressOf(items.remote[which], point);
  route.terms.local = AddressOf(items.local, nullptr);
  return route;
}

Route RouteOfServer(const ServerItems& items, const mms::Model& model) {
  const mms::AccessPoint* point = model.accessPoints.empty() ? nullptr : &model.accessPoints[0];
  Route route = Begin(items, point, items.max_services_called);
  route.address = Or(items.local.netaddress, point, "IP");
  if (route.address.empty()) route.address = "0.0.0.0";
  route.terms.local = AddressOf(items.local, point);
  return route;
}

std::unique_ptr<mms::Model> LoadModel(int commid, const std::string& member,
                                      const mms::SclChoice& choice) {
  std::string error = "the archive has no such member";
  if (const DSFILE_PTR file{DSOpenFile(member.c_str())}) {
    const std::string_view text(reinterpret_cast<const char*>(file->m_pContent),
                                file->m_lContentLen);
    if (auto model = mms::ReadScl(text, choice, error)) {
      for (const std::string& why : model->leftOut)
        VLOG("port %d goes without a data set: %s: %s\n", commid + 1, member.c_str(), why.c_str());
      return model;
    }
  }
  VLOG("port %d stays silent: %s: %s\n", commid + 1, member.c_str(), error.c_str());
  return nullptr;
}

std::unique_ptr<mms::Model> LoadModel(int commid, const CallerItems& items) {
  DebugPrint("mmslite_init begin");
  auto model = LoadModel(
      commid, items.sclfilename,
      {items.ied_devicename, items.remote_accesspointname, items.rcb_name_no_index, false});
  DebugPrint("mmslite_init complete");
  return model;
}

Reference::Reference(std::string_view name) {
  for (std::string* part : {&ied, &instance}) {
    const std::size_t end = name.find('$');
    *part = name.substr(0, end);
    name = end == std::string_view::npos ? "" : name.substr(end + 1);
  }
  item = name.substr(0, kMostReference);
  std::ranges::replace(item, '.', '$');
}

mms::Node* Reference::in(const mms::Model& model) const {
  const mms::Node* device = model.device(ied + instance);
  // A logical device may have a name of its own in place of the IED's and the instance's.
  if (const auto own = model.instances.find(instance);
      device == nullptr && ied == model.name && own != model.instances.end())
    device = own->second;
  return device != nullptr ? device->find(item) : nullptr;
}

mms::Node* ControlObjectOf(const mms::Node& attribute) {
  const mms::Node* object = attribute.object();
  return object != nullptr ? object->under("CO") : nullptr;
}

void PrintRoot() {
  const char* root = std::getenv("DEDURIZUVU_ROOT");
  ConsolePrint("DEDURIZUVU_ROOT=%s\n", root != nullptr ? root : "");
}

std::vector<int> PortsOf(std::string_view protocol) {
  std::vector<int> ports;
  for (int i = 0; i < GetValidPortNum(); ++i)
    if (const int port = GetValidPort(i); IsPort(port) && DriverOf(port).ProtocolName == protocol &&
                                          SioParam[port].ExtInfo != nullptr)
      ports.push_back(port);
  return ports;
}

}  // namespace iec61850
