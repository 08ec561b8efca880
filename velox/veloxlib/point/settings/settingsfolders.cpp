// Which devices and folders the setting tables belong to.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <string>

#include "base/bytes.h"
#include "point/pointimage_kinds.h"
#include "point/pointimage_writes.h"
#include "point/settings/settingsfiles.h"
#include "records/state.h"

namespace {

constexpr std::int64_t kFolderBytes = 20'000'000;

// A device's share of its port's tables: its points follow those of the devices before it.
struct DEVICE_SHARE {
  PNT_KIND kind;
  std::size_t countAt;
};
constexpr DEVICE_SHARE kShares[] = {
    {PNT_AI, offsetof(RTUMEASUREDEF, rtu_ainum)},   {PNT_DI, offsetof(RTUMEASUREDEF, rtu_dinum)},
    {PNT_PI, offsetof(RTUMEASUREDEF, rtu_pinum)},   {PNT_SAM, offsetof(RTUMEASUREDEF, rtu_samnum)},
    {PNT_FIX, offsetof(RTUMEASUREDEF, rtu_fixnum)},
};

// The device that holds a point, or -1.
int DeviceOf(const SIO_PARAM_VELOX_DEF& velox, const DEVICE_SHARE& share, int point) {
  int next = 0;
  for (int d = 0; velox.rtumeasurePtr && d < velox.rtu_num; ++d) {
    next += LoadAt<std::int32_t>(&velox.rtumeasurePtr[d], share.countAt);
    if (point < next) return d;
  }
  return -1;
}

// The first forwarding point whose source lies in the device's share, or -1.
int FirstForwarded(int provport, int port, int device, const DEVICE_SHARE& share) {
  const POINT_KIND& kind = *KindOf(share.kind);
  const SIO_PARAM_VELOX_DEF& source = *SioParam[port].m_psVelox;
  const int count = LoadAt<WORD>(SioParam[provport].m_psVelox, kind.countAt);
  for (int i = 0; i < count; ++i) {
    const BYTE* record = StoredPoint(kind, provport, i, 0);
    if (!record) return -1;
    const int point = LoadAt<WORD>(record, kSourcePointAt);
    const WORD named = LoadAt<WORD>(record, kSourcePortAt);
    if (record[kProvEnableAt] && IsCollecting(named) && MasterOf(named) == MasterOf(port) &&
        point < LoadAt<WORD>(&source, kind.countAt) && DeviceOf(source, share, point) == device)
      return i;
  }
  return -1;
}

}  // namespace

int findMqttPubSubUaOpcProvPortNo(int commid, int port, int destdevidx) {
  if (!IsForwarding(commid) || !IsCollecting(port) || destdevidx < 0) return -1;
  const SIO_PARAM_VELOX_DEF& source = *SioParam[port].m_psVelox;
  const SIO_PARAM_VELOX_DEF& served = *SioParam[commid].m_psVelox;
  const int device = std::min<int>(destdevidx, source.rtu_num - 1);
  if (device < 0) return -1;
  for (const DEVICE_SHARE& share : kShares) {
    const int point = FirstForwarded(commid, port, device, share);
    if (point < 0) continue;
    if (!served.rtumeasurePtr) return 0;
    if (const int found = DeviceOf(served, share, point); found >= 0) return found;
  }
  return -1;
}

const char* get_provport_devicename(int port, int point, int pnt_type) {
  if (!IsExtInfoPtr(port) || !IsVeloxPtr(port) || point < 0) return nullptr;
  const SIO_PARAM_VELOX_DEF& velox = *SioParam[port].m_psVelox;
  for (const DEVICE_SHARE& share : kShares) {
    if (share.kind != pnt_type || pnt_type > PNT_PI) continue;
    const int device = DeviceOf(velox, share, point);
    return device < 0 ? nullptr : velox.rtumeasurePtr[device].rtu_name;
  }
  return nullptr;
}

int CompareFileCreateTime(const char* filepath1, const char* filepath2) {
  struct stat first {};
  struct stat second {};
  if (!filepath1 || stat(filepath1, &first) != 0) return 1;
  if (!filepath2 || stat(filepath2, &second) != 0) return -1;
  const auto time = [](const struct stat& file) {
    return std::pair{file.st_ctim.tv_sec, file.st_ctim.tv_nsec};
  };
  return time(first) > time(second) ? 1 : -1;
}

std::int64_t ManageDirectorySize(const char* dir) {
  namespace fs = std::filesystem;
  std::error_code failure;
  struct stat own {};
  fs::directory_iterator entries(dir ? dir : "", failure);
  if (!dir || failure || lstat(dir, &own) != 0) {
    std::fprintf(stderr, "Cannot open dir: %s\n", dir ? dir : "");
    return -1;
  }
  std::int64_t total = own.st_size;
  std::string oldest;
  timespec oldestTime{};
  for (; entries != fs::directory_iterator(); entries.increment(failure)) {
    const std::string path = entries->path();
    struct stat entry {};
    if (lstat(path.c_str(), &entry) != 0) continue;
    if (S_ISDIR(entry.st_mode)) {
      total += std::max<std::int64_t>(ManageDirectorySize(path.c_str()), 0);
      continue;
    }
    total += entry.st_size;
    const timespec time = entry.st_mtim;
    if (oldest.empty() ||
        std::pair{time.tv_sec, time.tv_nsec} < std::pair{oldestTime.tv_sec, oldestTime.tv_nsec}) {
      oldest = path;
      oldestTime = time;
    }
  }
  if (total > kFolderBytes && !oldest.empty()) unlink(oldest.c_str());
  return total;
}
