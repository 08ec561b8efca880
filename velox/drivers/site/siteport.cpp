#include "drivers/site/siteport.h"

#include <vector>

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "crypt/md5c.h"
#include "driverkit/setup/template.h"

namespace site {

std::string Hex(kit::Bytes bytes, const char* format) {
  std::string text;
  for (const BYTE byte : bytes) text += Format(format, byte);
  return text;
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

std::optional<std::vector<std::string>> TemplateLines(int commid, const std::string& name,
                                                      const char* reader) {
  auto lines = kit::TemplateLines(commid, name, 512);
  if (!lines) ConsolePrint("port%d(%s) open<%s> is failed.\n", commid + 1, reader, name.c_str());
  return lines;
}

std::string PreciseTimeText(const DAY_TIME& time) {
  return TimeText(time) + Format(".%03d", time.mSec);
}

std::array<BYTE, 16> Md5(kit::Bytes bytes) {
  MD5_CTX context;
  MD5Init(&context);
  MD5Update(&context, bytes.data(), static_cast<unsigned>(bytes.size()));
  std::array<BYTE, 16> digest;
  MD5Final(&context, digest.data());
  return digest;
}

}  // namespace site
