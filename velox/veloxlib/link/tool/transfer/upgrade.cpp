#include "link/tool/transfer/upgrade.h"

#include <unistd.h>

#include <cstdio>

#include "base/paths.h"
#include "base/time/xtime.h"

double downloadTime;
int lastIdx = -1;
void (*FreeTransferBuffers)();

void get_system_run_time(double* PRunTime) {
  std::FILE* file = std::fopen(FilePath(paths::kUptime).c_str(), "r");
  if (file == nullptr) return;
  double seconds = 0;
  if (std::fscanf(file, "%lf", &seconds) == 1) *PRunTime = seconds;
  std::fclose(file);
}

void heap_free_update_backup_resource() {
  if (FreeTransferBuffers) FreeTransferBuffers();
  ::unlink(FilePath(paths::kImageTemp).c_str());
  // The lock may be another program's by now. One that an earlier run of this process left
  // behind goes with the first release.
  if (lastIdx >= 0 || downloadTime == 0) clear_shm_update_flag();
  lastIdx = -1;
  // The clock lies above any uptime: nothing is released again before the next
  // transfer stamps this with the uptime.
  downloadTime = TimeEx2();
}
