// The values of the port's forwarding points, in packets of points that follow one another.
// A packet leaves without the sync head, and its length field counts 4 bytes more than its
// data: the host expects both.
#include "driverkit/line/sender.h"
#include "driverkit/points/source.h"
#include "drivers/protection/lrworksprotect/protectport.h"
#include "point/tables.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace {

constexpr std::size_t kPacketFull = 1024;  // one value more ends it
constexpr std::size_t kFirstPointAt = 32;

class Packet {
 public:
  explicit Packet(DWORD function) : out_(bytes_, sizeof bytes_) {
    out_.u32be(PROTECT_DATA).u32be(0).u32be(0);
    out_.fill(0, 10).u32be(function).u32be(0).u16be(0).u16be(0).u16be(0);
  }
  bool full() const { return out_.size() > kPacketFull; }
  bool empty() const { return count_ == 0; }
  bool continues(int point) const { return empty() || point == first_ + count_; }
  ByteWriter& add(int point) {
    if (empty()) first_ = point;
    ++count_;
    return out_;
  }
  void queue(int commid) {
    if (empty()) return;
    out_.patch16be(10, static_cast<WORD>(out_.size() - 8));
    out_.patch16be(kFirstPointAt, static_cast<WORD>(first_ + 1));
    out_.patch16be(kFirstPointAt + 2, static_cast<WORD>(count_));
    PutPollCmdToBuf(commid, kit::kAtOnce, 0, bytes_, static_cast<int>(out_.size()), commid);
  }

 private:
  BYTE bytes_[kPacketFull + 8];
  ByteWriter out_;
  int first_ = 0;
  int count_ = 0;
};

struct Digitals {
  static constexpr DWORD kFunction = PROTECT_ALL_DIGITALS;
  static PROV_DI_PNT* table(SIO_PARAM_VELOX_DEF& velox) { return ProvDiTable(velox); }
  static int count(const SIO_PARAM_VELOX_DEF& velox) { return velox.DiNum; }
  static BYTE& changed(SIO_PARAM_VELOX_DEF& velox) { return velox.DiChange; }
  static void put(ByteWriter& out, const SIO_PARAM_VELOX_DEF& velox, int point) {
    out.u8(kit::SourceOf(velox, PNT_DI, point).status);
  }
};

struct Analogs {
  static constexpr DWORD kFunction = PROTECT_ALL_ANALOGS;
  static PROV_AI_PNT* table(SIO_PARAM_VELOX_DEF& velox) { return ProvAiTable(velox); }
  static int count(const SIO_PARAM_VELOX_DEF& velox) { return velox.AiNum; }
  static BYTE& changed(SIO_PARAM_VELOX_DEF& velox) { return velox.AiChange; }
  static void put(ByteWriter& out, const SIO_PARAM_VELOX_DEF& velox, int point) {
    out.f32be(kit::SourceOf(velox, PNT_AI, point).value);
  }
};

// The next run of changed points, from `next` on. False when there is none up to the end, and the
// search begins anew.
template <class Kind>
bool SendChanged(int commid, SIO_PARAM_VELOX_DEF& velox, int& next) {
  auto* table = Kind::table(velox);
  if (Kind::changed(velox) == 0 || table == nullptr) return false;
  Packet packet(Kind::kFunction);
  int i = next;
  for (; i < Kind::count(velox) && !packet.full(); ++i) {
    if (table[i].ChangeFlag == 0) continue;
    if (!packet.continues(i)) break;
    table[i].ChangeFlag = 0;
    Kind::put(packet.add(i), velox, i);
  }
  if (packet.empty() && next == 0) Kind::changed(velox) = 0;
  packet.queue(commid);
  next = packet.empty() ? 0 : i;
  return !packet.empty();
}

// Digitals go first. But when all have been looked at, it is the analogs' turn: one contact that
// never rests would hold them back.
void SendNextChange(int commid, LRWORKSPROTECTPORTPARAM& param) {
  SIO_PARAM_VELOX_DEF& velox = param.tables();
  for (int pass = 0; pass < 2; ++pass)
    if (SendChanged<Digitals>(commid, velox, param.changedDi) ||
        SendChanged<Analogs>(commid, velox, param.changedAi))
      return;
}

// The next packet of all points, from `point` on. True when it was the last.
template <class Kind>
bool SendAll(int commid, SIO_PARAM_VELOX_DEF& velox, int& point) {
  auto* table = Kind::table(velox);
  const int count = Kind::count(velox);
  Packet packet(Kind::kFunction);
  for (; table != nullptr && point < count && !packet.full(); ++point) {
    table[point].ChangeFlag = 0;
    Kind::put(packet.add(point), velox, point);
  }
  packet.queue(commid);
  if (table != nullptr && point < count) return false;
  Kind::changed(velox) = 0;
  point = 0;
  return true;
}

}  // namespace

void LrworksProtectFindNextProvCmd(int commid, LRWORKSPROTECTPORTPARAM& param) {
  SIO_PARAM_VELOX_DEF& velox = param.tables();
  if (SioParam[commid].OpenFlag != kPortOpen || !CheckPollCmdBufEmpty(commid)) return;
  if (!param.m_bAllDi && !param.m_bAllAi) {
    if (param.inUse) SendNextChange(commid, param);
    return;
  }
  if (param.m_bAllDi) param.m_bAllDi = !SendAll<Digitals>(commid, velox, param.dipnt);
  if (param.m_bAllAi && CheckPollCmdBufEmpty(commid))
    param.m_bAllAi = !SendAll<Analogs>(commid, velox, param.aipnt);
}
