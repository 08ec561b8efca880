// Access to the parameter store's file. What stands where in it is in paramsettings.cpp.
#include "device/paramstore.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "base/log.h"
#include "base/paths.h"
#include "device/semaphores.h"
#include "device/storefile.h"

namespace {

constexpr int kStoreKey = 11111;
constexpr int kGuidBytes = 16;

std::atomic<int> semaphore{-1};
// A store that is missing or cut is told once, not at every access.
std::atomic<bool> missingTold{false};
std::atomic<bool> shortTold{false};
// The main loop makes several accesses in a row. Once one has waited in vain for a program
// that hangs with the lock, the next ones only try it, until it can be had again.
std::atomic<bool> stuck{false};

bool Acquire(int semid) { return stuck ? semop_try(semid) : ds_acquire_semaphore(semid) == 0; }

}  // namespace

int eeprom_initialize() {
  if (semaphore >= 0) return 0;
  semaphore = ds_get_semaphore(kStoreKey);
  if (semaphore >= 0) return 0;
  ConsolePrint("ds_get_semaphore failed, errno: %d!\n", errno);
  return -1;
}

void eeprom_uninitialize() {}

StoreFile::StoreFile(const char* mode) {
  if (eeprom_initialize() != 0) {
    errno = ENOTSUP;
    return;
  }
  semid_ = semaphore;
  held_ = Acquire(semid_);
  if (!held_ && (errno == EIDRM || errno == EINVAL)) {  // another program has removed it
    semaphore = -1;
    if (eeprom_initialize() == 0) held_ = Acquire(semid_ = semaphore);
  }
  const int error = errno;
  const bool told = stuck.exchange(!held_);
  if (!held_) {
    if (!told)
      VLOG("The parameter store is locked by another program (%s).\n", std::strerror(error));
    errno = error;
    return;
  }
  const std::string path = FilePath(paths::kParameterStore);
  file_ = std::fopen(path.c_str(), mode);
  if (file_ == nullptr) {
    if (!missingTold.exchange(true))
      VLOG("The parameter store %s can't be opened (%s): its settings have their defaults.\n",
           path.c_str(), std::strerror(errno));
    errno = EINVAL;
  } else {
    missingTold = false;
  }
}

StoreFile::~StoreFile() {
  const int error = errno;
  if (file_ != nullptr) std::fclose(file_);
  if (held_) ds_release_semaphore(semid_);
  errno = error;
}

bool StoreFile::Read(int addr, int len, void* dest) {
  if (!At(addr, len, dest)) return false;
  if (std::fread(dest, static_cast<std::size_t>(len), 1, file_) == 1) return true;
  if (!shortTold.exchange(true))
    VLOG("The parameter store ends before address %d: its further settings have their defaults.\n",
         addr + len);
  return false;
}

bool StoreFile::Write(int addr, int len, const void* source) {
  return At(addr, len, source) &&
         std::fwrite(source, static_cast<std::size_t>(len), 1, file_) == 1 &&
         std::fflush(file_) == 0;
}

bool StoreFile::At(int addr, int len, const void* bytes) {
  return file_ != nullptr && bytes != nullptr && addr >= 0 && len > 0 &&
         std::fseek(file_, addr, SEEK_SET) == 0;
}

int eeprom_read(int addr, int len, void* dest) {
  return StoreFile("rbe").Read(addr, len, dest) ? 0 : -1;
}

int eeprom_write(int addr, int len, const void* source) {
  return StoreFile("r+be").Write(addr, len, source) ? 0 : -1;
}

void read_from_eeprom(int addr, void* dest, int len) { eeprom_read(addr, len, dest); }

void save_to_eeprom(int addr, const void* source, int len) {
  if (addr >= kGuidBytes) eeprom_write(addr, len, source);
}

void read_equipment_guid(void* guid16) { eeprom_read(0, kGuidBytes, guid16); }
void save_equipment_guid(const void* guid16) { eeprom_write(0, kGuidBytes, guid16); }

void read_equipment_sn(char* buf, int len) {
  if (buf == nullptr || len <= 0) return;
  const std::size_t room = static_cast<std::size_t>(len);
  std::memset(buf, 0, room);
  BYTE guid[kGuidBytes] = {};
  read_equipment_guid(guid);
  int text = 0;
  while (text < kGuidBytes && guid[text] >= 0x20 && guid[text] <= 0x7E) ++text;
  int end = text;
  while (end < kGuidBytes && guid[end] == 0) ++end;
  if (end == kGuidBytes) {
    std::memcpy(buf, guid, std::min<std::size_t>(static_cast<std::size_t>(text), room - 1));
    return;
  }
  char digits[2 * kGuidBytes + 1];
  for (int i = 0; i < kGuidBytes; ++i) std::snprintf(digits + 2 * i, 3, "%02x", guid[i]);
  std::snprintf(buf, room, "%s", digits);
}
