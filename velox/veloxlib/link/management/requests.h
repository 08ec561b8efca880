// What the platform asks of the management link. Numbers may come as texts; ports and points count
// from 1. A request that is incomplete or out of range does nothing, and the running log says so.
#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/text/json.h"

// "msgType" of a request.
enum MANAGEMENT_REQUEST {
  ASK_WATCH = 2003,
  ASK_RANGE = 2004,
  ASK_LIST = 2005,
  ASK_STATUS = 2006,
  ASK_MANUAL_SET = 2007,
  ASK_SET_POINT = 2008,
  ASK_CONTROL = 2009,
  ASK_CONFIGURATION = 3000,
  ASK_RESTART = 50000,
};

void process_watchport(JsonView message);
bool IsWatched(int port);  // from 0; a watch lasts ten seconds

// The answer, or none.
Json process_port_data(JsonView message);

// The answer to a list of points is written piece by piece, as the documents of the ports are.
struct PointList {
  explicit PointList(Json message) : request(std::move(message)), asked(request["list"].items()) {}
  Json request;
  std::vector<JsonView> asked;
  std::size_t next = 0;
  std::string values;
};
// Goes on while there is `room`, of which each point takes one. The answer, once it is whole.
std::optional<std::string> process_port_custom_data(PointList& list, int& room);

void process_manualset(JsonView message);
void process_all_write_set(JsonView message, int msgType);

void setRestartFlag();
void setRebootFlag();
void scada_quit();  // does nothing: the main loop ends the process
