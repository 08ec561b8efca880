// Points for neighbours that count by letters: the point-access service, and the table
// of writes that the gateway's read process leaves in the shared memory.
#include <algorithm>

#include "base/bytes.h"
#include "base/time/xtime.h"
#include "device/semaphores.h"
#include "device/shmmem.h"
#include "point/pointimage.h"
#include "records/state.h"

namespace {

// Each pass of PLCExchange marks this port as alive, whatever ports the entries name.
constexpr int kPlcPort = 5;

// A port outside the table is ignored, and so is a CurrentPort that can't serve as an index.
void MarkCommunicating(int port) {
  if (port < 0 || port >= kMaxPorts) return;
  const double now = TimeEx2();
  if (SioParam[port].CurrentPort < kMaxPorts)
    SioParam[SioParam[port].CurrentPort].dLineCommTime = now;
  SioParam[port].dLineCommTime = now;
  SioParam[port].Status = 1;
}

// Makes the point valid first and then writes its value. Any letter but D and P counts as analog.
// A number passes through a whole one, signed for a counter and unsigned for an analog point, so
// its fraction is lost.
void WriteEntry(const SHM_DATA_MAP& entry) {
  const int port = entry.commid;
  const int point = entry.pointid;
  if (entry.datatype == 'D') {
    DI_DEF di{};
    di.DiState = 1;
    di.Status = entry.datavalue.bStatus;
    SetPntMsg(port, point, &di, PNT_DI, PNT_STATE);
    SetPntMsg(port, point, &di, PNT_DI, PNT_STATUS);
  } else if (entry.datatype == 'P') {
    PI_DEF pi{};
    pi.PiState = 1;
    pi.EuValue = static_cast<float>(SaturatedTo<std::int32_t>(float{entry.datavalue.fValue}));
    SetPntMsg(port, point, &pi, PNT_PI, PNT_STATE);
    SetPntMsg(port, point, &pi, PNT_PI, PNT_SECOND_VALUE);
  } else {
    AI_DEF ai{};
    ai.AiState = 1;
    ai.EuValue = static_cast<float>(SaturatedTo<DWORD>(float{entry.datavalue.fValue}));
    SetPntMsg(port, point, &ai, PNT_AI, PNT_STATE);
    SetPntMsg(port, point, &ai, PNT_AI, PNT_SECOND_VALUE);
  }
}

}  // namespace

// A refused read and an unknown letter give 0, which can't be told from a real 0. Of a digital
// point's states just 1 gives 1.0; 2 and 3 read as 0.
float plc_get_pntmsg(int port, int point, BYTE type) {
  MarkCommunicating(port);
  if (type == 'A') {
    AI_DEF ai{};
    return GetPntMsg(port, point, &ai, PNT_AI, PNT_SECOND_VALUE) ? ai.EuValue : 0.0f;
  }
  if (type == 'D') {
    DI_DEF di{};
    return GetPntMsg(port, point, &di, PNT_DI, PNT_STATUS) && di.Status == 1 ? 1.0f : 0.0f;
  }
  if (type == 'P') {
    PI_DEF pi{};
    return GetPntMsg(port, point, &pi, PNT_PI, PNT_SECOND_VALUE) ? pi.EuValue : 0.0f;
  }
  return 0.0f;
}

void plc_set_pntmsg(int port, int point, BYTE type, float value) {
  MarkCommunicating(port);
  if (type == 'A') {
    AI_DEF ai{};
    ai.AiState = 1;
    // PNT_SECOND_VALUE multiplies by the point's second factor: with 0.5, writing 10 leaves 5, and
    // plc_get_pntmsg returns 5.
    ai.EuValue = value;
    SetPntMsg(port, point, &ai, PNT_AI, PNT_SECOND_VALUE);
  } else if (type == 'D') {
    DI_DEF di{};
    di.DiState = 1;
    di.Status = value != 0;
    SetPntMsg(port, point, &di, PNT_DI, PNT_STATUS);
  } else if (type == 'P') {
    PI_DEF pi{};
    pi.PiState = 1;
    pi.EuValue = value;
    SetPntMsg(port, point, &pi, PNT_PI, PNT_SECOND_VALUE);
  }
}

void PLCExchange() {
  MarkCommunicating(kPlcPort);
  if (!semop_p(sem_read)) return;
  const int entries = std::min<int>(+g_share_mem->sdata_map_num, MAX_DATA_MAP_NUM);
  for (int i = 0; i < entries; ++i) {
    // Copied while the semaphore is held, as WriteEntry runs without it.
    const SHM_DATA_MAP entry = g_share_mem->sdata_map[i];
    if (!entry.datachanged || entry.datatype == 'a' || entry.datatype == 'd' ||
        entry.datatype == 'p')
      continue;
    // The read process isn't kept waiting while a point spreads its change; what it writes
    // meanwhile is marked anew.
    g_share_mem->sdata_map[i].datachanged = 0;
    semop_v(sem_read);
    WriteEntry(entry);
    // Without the semaphore the pass ends; entries not yet reached keep their mark for a later
    // one.
    if (!semop_p(sem_read)) return;
  }
  semop_v(sem_read);
}
