// The protocol lines of the three drivers, and what they make of the SCL file.
#pragma once

#include <array>
#include <new>

#include "base/log.h"
#include "driverkit/setup/items.h"
#include "records/state.h"
#include "stacks/mms/association.h"
#include "stacks/mms/model.h"

namespace iec61850 {

struct AddressItems {
  std::string name;  // of the subnetwork; of the local side, its own
  std::string netaddress, ap_id;
  int ae_qualifier = 0;
  std::string p_selector, s_selector, t_selector;
};

// What all three lines have.
struct LinkItems {
  std::string remote_servername;
  std::array<AddressItems, 2> remote;
  AddressItems local;
  WORD connection_type = 0;
  bool enable_all_rcbs = false, poll_all_lists = false, view_flat_mapping = false;
  WORD default_data_poll_time = 0;  // seconds
  DWORD max_pdu_size = 0;
  BYTE max_services_called = 0, max_services_calling = 0, nesting_level = 0;
  DWORD rfc1006_max_tpdu_len = 0, rfc1006_max_num_conns = 0;
  bool rcb_name_no_index = false;
  int sclparsemode = 0;
  int hearttime = 0;  // seconds
};

struct ServerItems : LinkItems {
  bool allow_goose_received = false;

  void read(kit::Items items);
};

struct CallerItems : LinkItems {
  std::string sclfilename, ied_devicename, remote_accesspointname;

  void read(kit::Items& items);  // the first 37
};

struct ClientItems : CallerItems {
  int timezone = 0;  // hours
  bool obtaindatavalueoncewhenstart = false, firstgetfilefromdevice = false;
  double timeOut = 0;
  bool DynamicRcbFlag = false, bufferedreportrefreshdata = false;
  bool usehealthflag = false, usebehflag = false, logandreportenabledflag = false;
  bool reporttrgoptreconfigflag = false;
  std::string pointenableruler;
  bool getNameFlag = false;
  double getfixdataduration = 0;
  std::string comtradepath, logpath, comcmddepath;
  std::vector<int> ForbidlistOfReportControlBlockInstanstList;

  void read(kit::Items items);
};

// Where a connection goes or is awaited. What the items leave empty comes from the SCL file.
struct Route {
  std::string address;  // empty: there is none
  std::uint16_t port = isotcp::kTcpPort;
  std::string from;
  mms::Terms terms;
};
Route RouteTo(const CallerItems& items, const mms::Model& model, std::size_t which);
Route RouteOfServer(const ServerItems& items, const mms::Model& model);

// Null, after a line in the log, when the archive's member gives none.
std::unique_ptr<mms::Model> LoadModel(int commid, const std::string& member,
                                      const mms::SclChoice& choice);
std::unique_ptr<mms::Model> LoadModel(int commid, const CallerItems& items);

// A point's name is "IED$instance$LN$FC$DO$attribute", with '$' or '.' in the attribute's path.
struct Reference {
  std::string ied, instance, item;

  explicit Reference(std::string_view name);
  mms::Node* in(const mms::Model& model) const;
};
// The data object under CO that commands what this attribute shows, or that it is part of.
mms::Node* ControlObjectOf(const mms::Node& attribute);

void PrintRoot();

template <class Port>
Port* PortOf(int commid) {
  return IsExtInfoPtr(commid) ? static_cast<Port*>(SioParam[commid].ExtInfo) : nullptr;
}

template <class Port>
void DeletePort(int commid) {
  if (!IsPort(commid)) return;
  delete static_cast<Port*>(SioParam[commid].ExtInfo);
  SioParam[commid].ExtInfo = nullptr;
}

template <class Port>
Port* NewPort(int commid) {
  if (!IsVeloxPtr(commid)) return nullptr;
  DeletePort<Port>(commid);
  Port* port = new (std::nothrow) Port;
  SioParam[commid].ExtInfo = port;
  if (port != nullptr)
    port->commid = commid;
  else
    ConsolePrint("WARN(%04d): commid_%02d ExtInfo=malloc(%d) failed.\n", ProcessId(), commid + 1,
                 static_cast<int>(sizeof(Port)));
  return port;
}

// The configured ports of a protocol that have their records.
std::vector<int> PortsOf(std::string_view protocol);

}  // namespace iec61850
