#include "link/pointaccess/answers.h"

#include <cctype>
#include <cfloat>
#include <cmath>
#include <cstdlib>

#include "base/bytes.h"
#include "base/log.h"
#include "point/pointimage.h"
#include "records/state.h"
#include "scadata.pb.h"

namespace pointaccess {
namespace {

using namespace scadata;

struct Group {
  const char* name;
  char letter;
  LocationNode::VariableIECType type;
  int PortConfig::*count;
};

constexpr Group pnttype_desc[] = {{"遥测点", 'A', LocationNode::REAL, &PortConfig::aiNum},
                                  {"遥信点", 'D', LocationNode::BOOL, &PortConfig::diNum},
                                  {"电度点", 'Y', LocationNode::REAL, &PortConfig::piNum}};

struct Point {
  int port, number;  // from 0
  BYTE kind;         // 'A', 'D' or 'P'
};

// Nothing for a key that names no point that there is.
std::optional<Point> strkeytopid(const std::string& key) {
  const std::size_t letter = key.find_first_not_of("0123456789 ");
  if (letter == key.npos || !std::isdigit(key.front())) return std::nullopt;
  const long port = std::strtol(key.c_str(), nullptr, 10);
  const long number = std::strtol(key.c_str() + letter + 1, nullptr, 10);
  if (!IsPort(port - 1) || !IsVeloxPtr(static_cast<int>(port - 1))) return std::nullopt;
  const SIO_PARAM_VELOX_DEF& tables = *SioParam[port - 1].m_psVelox;
  int kind = std::toupper(key[letter]);
  if (kind == 'Y') kind = 'P';
  const int count = kind == 'A'   ? +tables.AiNum
                    : kind == 'D' ? +tables.DiNum
                    : kind == 'P' ? +tables.PiNum
                                  : 0;
  if (number < 1 || number > count) return std::nullopt;
  return Point{static_cast<int>(port - 1), static_cast<int>(number - 1), static_cast<BYTE>(kind)};
}

void add_location_node(LocationNode* node, LocationNode::NodeType nodeType,
                       LocationNode::VariableIECType type, const std::string& key,
                       const LocationContainer& children) {
  node->set_node_type(nodeType);
  node->set_var_iec_type(type);
  node->set_key(key);
  node->set_text(key);
  node->set_desc("");
  node->set_child_count(children.nodes_size());
  if (children.nodes_size() > 0) node->set_children(children.SerializeAsString());
}

LocationResponse handle_getlocation_request(const std::vector<PortConfig>& ports) {
  LocationResponse response;
  LocationResponse::Result* root = response.add_result();
  root->set_key("ROOT");
  for (const PortConfig& port : ports) {
    const std::string number = std::to_string(port.commid);
    ConsolePrint("numstr2:%s- \n", number.c_str());
    LocationContainer groups;
    for (const Group& group : pnttype_desc) {
      LocationContainer points;
      for (int i = 1; i <= port.*group.count; ++i)
        add_location_node(points.add_nodes(), LocationNode::VARIABLE, group.type,
                          number + group.letter + std::to_string(i), {});
      add_location_node(groups.add_nodes(), LocationNode::DIR, LocationNode::STRING, group.name,
                        points);
    }
    add_location_node(root->add_nodes(), LocationNode::DIR, LocationNode::STRING,
                      "厂站" + number + "-" + port.protocol, groups);
  }
  return response;
}

// An invalid key ends the list.
GetValueResponse handle_getvalue_request(const GetValueRequest& request) {
  GetValueResponse response;
  for (const std::string& key : request.keys()) {
    const auto point = strkeytopid(key);
    if (!point) break;
    const float value = plc_get_pntmsg(point->port, point->number, point->kind);
    GetValueResponse::Result* result = response.add_result();
    result->set_key(key);
    result->set_val_type(point->kind == 'D' ? SINT64 : DOUBLE);
    if (point->kind == 'D')
      result->set_l(value != 0);
    else
      result->set_f(value);
  }
  return response;
}

// A forwarding port only shows the points of others.
bool Write(const Point& point, const SetValueRequest::Variable& variable) {
  const bool real = variable.val_type() == DOUBLE && std::fabs(variable.f()) <= FLT_MAX;
  if ((!real && variable.val_type() != SINT64) ||
      SioParam[point.port].m_psVelox->PortType != PORT_COLLECTING)
    return false;
  plc_set_pntmsg(point.port, point.number, point.kind,
                 static_cast<float>(real ? variable.f() : variable.l() == 1));
  return true;
}

// Nothing is written behind an invalid key.
SetValueResponse handle_setvalue_request(const SetValueRequest& request) {
  SetValueResponse response;
  bool valid = true;
  for (const SetValueRequest::Variable& variable : request.variable()) {
    const auto point = strkeytopid(variable.key());
    valid = valid && point;
    SetValueResponse::Result* result = response.add_result();
    result->set_key(variable.key());
    result->set_status(point && valid && Write(*point, variable));
  }
  return response;
}

// Quietly: the runtime's own check writes a line for each message that lacks a field.
bool Parse(google::protobuf::MessageLite& message, std::string_view bytes) {
  return message.ParsePartialFromArray(bytes.data(), static_cast<int>(bytes.size())) &&
         message.IsInitialized();
}

template <class Request, class Handler>
std::string Answer(const NetFrame& asked, NetFrame::NetFrameType type, Handler&& handle) {
  Request request;
  if (!Parse(request, asked.binary())) return "";
  auto response = handle(request);
  response.set_seq(request.seq());
  NetFrame frame;
  frame.set_frame_type(type);
  frame.set_binary(response.SerializeAsString());
  return frame.SerializeAsString();
}

}  // namespace

std::vector<PortConfig> init_portconfig() {
  std::vector<PortConfig> ports;
  for (int i = 0; i < GetValidPortNum(); ++i) {
    const int commid = GetValidPort(i);
    if (!IsVeloxPtr(commid)) continue;
    const SIO_PARAM_VELOX_DEF& tables = *SioParam[commid].m_psVelox;
    if (tables.PortType != PORT_COLLECTING) continue;
    ports.push_back({commid + 1, std::string(TextOf(SioParam[commid].ProtocolName)), tables.AiNum,
                     tables.DiNum, tables.PiNum});
  }
  DebugPrint("init_portconfig end");
  return ports;
}

std::optional<std::string> AnswerTo(std::string_view frame, const std::vector<PortConfig>& ports) {
  NetFrame asked;
  if (!Parse(asked, frame)) return std::nullopt;
  switch (asked.frame_type()) {
    case NetFrame::LOCATION_REQUEST:
      return Answer<LocationRequest>(asked, NetFrame::LOCATION_RESPONSE, [&ports](const auto&) {
        return handle_getlocation_request(ports);
      });
    case NetFrame::GETVALUE_REQUEST:
      return Answer<GetValueRequest>(asked, NetFrame::GETVALUE_RESPONSE, handle_getvalue_request);
    case NetFrame::SETVALUE_REQUEST:
      return Answer<SetValueRequest>(asked, NetFrame::SETVALUE_RESPONSE, handle_setvalue_request);
    default:
      return "";
  }
}

}  // namespace pointaccess
