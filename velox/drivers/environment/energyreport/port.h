// A port of the energy-report uploader, and what its sources ask of each other.
//
// Every report is written to the port's cache before it leaves, and stays there until the platform
// has given a good result for it. So one that the platform missed follows when it is back.
#pragma once

#include <ctime>
#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/jobs/worker.h"
#include "driverkit/line/httpline.h"
#include "driverkit/points/firstvalues.h"
#include "driverkit/setup/items.h"

namespace energyreport {

// Its points follow those of the device before it.
struct EnergyReportDEVDEF {
  int ai_num = 0, di_num = 0, pi_num = 0;
};

struct Report {
  std::string path;  // in the cache; empty when it couldn't be saved
  std::string text;  // encrypted, as Base64
};

struct Server {
  std::string name;
  std::optional<DWORD> address;
};

struct EnergyReportPORTPARAM {
  std::string building_id, building_meter_id, building_report_type;
  std::string urlpath;
  std::string aes_key;  // of 16, 24 or 32 bytes; empty: no reports
  std::string aes_iv;
  std::vector<EnergyReportDEVDEF> devices;

  kit::FirstValues firstValues;
  double reporttime = 0;
  double opened = 0;   // when the connection was last called for
  double rested = 0;   // since when the cache is left alone
  std::string passed;  // the report that was refused last: those behind it have their turn

  std::string request;      // the one that is queued
  std::string requestPath;  // its report
  // The reports that have left on this connection and have no reply yet. Replies keep their order.
  std::deque<std::string> unanswered;
  kit::HttpLine line;
  kit::Job<Server> lookUp;
};
using Port = EnergyReportPORTPARAM;

// config.cpp
void ReadSettings(int commid, Port& port, kit::Items items);
void UseServer(int commid, const Server& server);

// cache.cpp
void MakeCacheFolders(int commid);
std::string NextSequence();
std::string put_energy_offline_data(int commid, const std::string& text);  // gives the path
// The oldest report behind `passed`, or the oldest of all.
std::optional<Report> check_if_offline_data_exists(int commid, const std::string& passed);
void RemoveFromCache(const std::string& path);

// messages.cpp
std::optional<Report> build_report_data(int commid, const Port& port);
std::string RequestFor(const Port& port, const std::string& report);
struct Result {
  bool good = false;
  std::optional<std::time_t> serverTime;
};
Result ResultOf(const http::Message& reply);

}  // namespace energyreport

// A console line behind its time and its place in the source.
#define ENERGY_INFO(format, ...)                                                     \
  do {                                                                               \
    char time_[32];                                                                  \
    ConsolePrint("%s,,,info@[%s, %d]: " format, cur_tm_string(time_), __FILE_NAME__, \
                 __LINE__ __VA_OPT__(, ) __VA_ARGS__);                               \
  } while (false)
