#include "drivers/site/siteport.h"

#include <algorithm>
#include <random>
#include <vector>

#include "base/xtime.h"
#include "crypt/md5c.h"
#include "driverkit/checksum.h"
#include "driverkit/format.h"
#include "driverkit/template.h"
#include "port/portqueue.h"

namespace site {

Frame& Frame::seal(kit::Order order) {
  kit::PutNumber(*this, kit::ModbusCRC(all()), 2, order);
  return *this;
}

bool IsSealed(Bytes frame, kit::Order order) {
  return frame.size() > 2 &&
         kit::ModbusCRC(frame.first(frame.size() - 2)) == kit::Unsigned(frame.last(2), order);
}

std::string Hex(Bytes bytes, const char* format) {
  std::string text;
  for (const BYTE byte : bytes) text += kit::Format(format, byte);
  return text;
}

bool Queue(int commid, kit::Buffer buffer, std::initializer_list<int> tag, Bytes frame,
           WORD pause) {
  std::vector<BYTE> entry(tag.size() + frame.size());
  std::ranges::copy(frame, std::ranges::copy(tag, entry.begin()).out);
  return PutPollCmdToBuf(commid, buffer, pause, entry.data(), static_cast<int>(entry.size()),
                         commid) != 0;
}

bool Listens(int commid) {
  if (GetFendTxdFlag() > 0) return true;
  SioParam[commid].Status = 0;
  return false;
}

const SIO_PARAM_VELOX_DEF& TablesOf(int commid) {
  const int master = SioParam[commid].MasterPort;
  return *SioParam[IsVeloxPtr(master) ? master : commid].m_psVelox;
}

int DeviceCount(int commid, kit::Item item) {
  if (item.number() > kMostDevices)
    ConsolePrint("WARN(%04d): commid_%02d serves the first %d of %d devices.\n", ProcessId(),
                 commid + 1, kMostDevices, item.number());
  return std::clamp(item.number(), 0, kMostDevices);
}

double OfflineTime(kit::Item item, double whenEmpty) {
  const double seconds = item.decimal(whenEmpty);
  return seconds >= 5 ? seconds : 30;
}

std::optional<std::vector<std::string>> TemplateLines(int commid, const std::string& name,
                                                      const char* reader) {
  auto lines = kit::TemplateLines(commid, name, 512);
  if (!lines) ConsolePrint("port%d(%s) open<%s> is failed.\n", commid + 1, reader, name.c_str());
  return lines;
}

DAY_TIME LocalNow() {
  DAY_TIME time{};
  GetLocalTimeEx(&time);
  return time;
}

std::string TimeText(const DAY_TIME& time) {
  return kit::Format("%04d-%02d-%02d %02d:%02d:%02d", time.Year, time.Month, time.Day, time.Hour,
                     time.Min, time.Sec);
}

std::string PreciseTimeText(const DAY_TIME& time) {
  return TimeText(time) + kit::Format(".%03d", time.mSec);
}

std::array<BYTE, 16> Md5(Bytes bytes) {
  MD5_CTX context;
  MD5Init(&context);
  MD5Update(&context, bytes.data(), static_cast<unsigned>(bytes.size()));
  std::array<BYTE, 16> digest;
  MD5Final(&context, digest.data());
  return digest;
}

unsigned Random(unsigned below) {
  static std::random_device source;
  return std::uniform_int_distribution<unsigned>(0, below - 1)(source);
}

}  // namespace site
