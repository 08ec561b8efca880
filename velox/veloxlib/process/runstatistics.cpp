#include "process/runstatistics.h"

#include <sys/statvfs.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "base/bytes.h"
#include "base/file.h"
#include "base/log.h"
#include "base/paths.h"
#include "link/tool/transfer/upgrade.h"
#include "records/state.h"

namespace {

constexpr double kGiB = 1073741824.0;
constexpr double kHighestLogLimit = 400 * 1048576.0;
constexpr int kLeastLogLimit = 1024;  // below it nothing is logged

File Open(const char* path) { return File(std::fopen(FilePath(path).c_str(), "r")); }

// A log file never takes the last room of its disk, and gets its own back when there is more.
void FollowFreeSpace() {
  struct statvfs fs;
  if (::statvfs(FilePath(paths::kAppFolder).c_str(), &fs) != 0) return;
  const double total = static_cast<double>(fs.f_frsize) * static_cast<double>(fs.f_blocks);
  const double free = static_cast<double>(fs.f_frsize) * static_cast<double>(fs.f_bfree);
  const int before = dbglogfilesize;
  const int fitting = free > 1024 ? static_cast<int>(std::min(free * 0.5, kHighestLogLimit)) : 0;
  if (free >= before && fitting <= before) return;
  dbglogfilesize = fitting;
  // It may rise a little every second: only the end of a silence is worth a line.
  if (fitting > before && (before >= kLeastLogLimit || fitting < kLeastLogLimit)) return;
  char text[200];
  std::snprintf(text, sizeof text,
                "vtruninfo_stastics: dbglogfilesize = %d, disk_total = %f, disk_used = %f, "
                "disk_available = %f\n",
                dbglogfilesize.load(), total, total - free, free);
  VLOG("%s", text);
  ConsolePrint("%s", text);
}

}  // namespace

void get_cpuoccupy(CPU_OCCUPY* cpust) {
  const File file = Open(paths::kCpuStat);
  if (!file) {
    DebugPrint("can't open /proc/stat.");
    return;
  }
  CPU_OCCUPY sample{};
  unsigned user, nice, system, idle;
  if (std::fscanf(file.get(), "%19s %u %u %u %u", sample.name, &user, &nice, &system, &idle) != 5)
    return;
  sample.user = user;
  sample.nice = nice;
  sample.system = system;
  sample.idle = idle;
  *cpust = sample;
}

int cal_cpuoccupy(const CPU_OCCUPY* o, const CPU_OCCUPY* n) {
  const DWORD total =
      (n->user + n->nice + n->system + n->idle) - (o->user + o->nice + o->system + o->idle);
  if (total == 0) return 0;
  // The counters wrap, so their difference counts; a hundredfold of it needs more room.
  const DWORD busy = n->user + n->system - o->user - o->system;
  const std::uint64_t use = std::uint64_t{busy} * 100 / total;
  if (use > 100) {
    VLOG("got wierd cpu_use %d\n", static_cast<int>(use));
    return 0;
  }
  return static_cast<int>(use);
}

MEM_PACK get_memocupy() {
  MEM_PACK memory = DsDedurizuvu.memory;
  const File file = Open(paths::kMemInfo);
  if (!file) return memory;
  unsigned long kb[4] = {};
  char name[4][64] = {};
  for (int i = 0; i < 4; ++i)
    if (std::fscanf(file.get(), "%63s %lu %*[^\n]", name[i], &kb[i]) != 2) return memory;
  const double total = static_cast<double>(kb[0]);
  if (total <= 0) return memory;
  // Old kernels have buffers and cache in the place of the available memory.
  const double available = std::strcmp(name[2], "MemAvailable:") == 0
                               ? static_cast<double>(kb[2])
                               : static_cast<double>(kb[1] + kb[2] + kb[3]);
  memory.total = total / 1048576.0;
  memory.freed = available / 1048576.0;
  memory.used_rate = (1 - available / total) * 100;
  return memory;
}

void get_current_gateway_route(char* route) {
  const File file = Open(paths::kRoute);
  if (!file || std::fscanf(file.get(), "%31s", route) != 1) std::strcpy(route, "none");
}

void vtruninfo_stastics() {
  double uptime = 0;
  get_system_run_time(&uptime);
  const long minutes = static_cast<long>(uptime) / 60;
  char text[sizeof DsDedurizuvu.uptimestr];
  std::snprintf(text, sizeof text, "%ld days,%ld:%ld", minutes / 1440, minutes / 60 % 24,
                minutes % 60);
  SetText(DsDedurizuvu.uptimestr, text);

  CPU_OCCUPY now = DsDedurizuvu.cpu_stat0;
  get_cpuoccupy(&now);
  DsDedurizuvu.cpu_use = cal_cpuoccupy(&DsDedurizuvu.cpu_stat0, &now);
  DsDedurizuvu.cpu_stat0 = now;
  DsDedurizuvu.memory = get_memocupy();

  struct statvfs fs;
  if (::statvfs("/", &fs) == 0) {
    const double block = static_cast<double>(fs.f_frsize);
    const double total = block * static_cast<double>(fs.f_blocks) / kGiB;
    const double free = block * static_cast<double>(fs.f_bfree) / kGiB;
    DsDedurizuvu.disk_total = total;
    DsDedurizuvu.disk_available = free;
    DsDedurizuvu.disk_used = total - free;
    DsDedurizuvu.disk_use_rate = total > 0 ? (total - free) / total * 100 : 0;
  }
  FollowFreeSpace();
  get_current_gateway_route(DsDedurizuvu.route);
}
