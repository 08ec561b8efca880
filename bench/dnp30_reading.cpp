// What a master's read of everything costs the main loop: every point of the table is looked
// up at its source and encoded, in fragments of 2 KB. What follows waits for the line.
#include <benchmark/benchmark.h>

#include <vector>

#include "drivers/dnp30/dnp30.h"
#include "drivers/dnp30/link/frame.h"
#include "point/pointimage.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace {

// Measures how long a slave port takes to answer one read request for all its points. It builds a
// collecting port and a forwarding port whose points each link to one of the first, then hands the
// same packed request to the receiving function again and again. The links need both ports in
// place, and the protocol's exit comes before the ports are dropped.
constexpr int kDevice = 1;
constexpr int kMaster = 2;

// The shared state keeps the address of velox, so a Port must stay where it was built and not be
// copied.
struct Port {
  Port(int port, PORT_TYPE type, int points, std::size_t size) : number(port) {
    table.resize(points * size);
    velox.PortType = type;
    velox.AiNum = static_cast<WORD>(points);
    velox.AiPtr = table.data();
    SioParam[port].m_psVelox = &velox;
    SioParam[port].OpenFlag = kPortOpen;
    SioParam[port].MasterPort = SioParam[port].SlavePort = SioParam[port].CurrentPort = port;
  }
  ~Port() {
    SioParam[number].m_psVelox = nullptr;
    ForgetPointLinks(number);
  }
  int number;
  SIO_PARAM_VELOX_DEF velox{};
  std::vector<BYTE> table;
};

void ReadClass0(benchmark::State& state) {
  const int points = static_cast<int>(state.range(0));
  MaxPortNum = kMaxPorts;
  Port device(kDevice, PORT_COLLECTING, points, sizeof(AI_DEF));
  Port master(kMaster, PORT_FORWARDING, points, sizeof(PROV_AI_PNT));
  for (int i = 0; i < points; ++i) {
    PROV_AI_PNT link{.PortNo = kDevice, .PntNo = static_cast<WORD>(i), .fFactor = 1};
    SetPorvPntMsg(kMaster, i, &link, PNT_AI, PNT_PROV_LINK);
  }
  char settings[] = "protocolbegin,0,0,1,30,1,1024,end";
  Dnp30ReadProtocolConfig(kMaster, settings, sizeof settings);

  const BYTE request[] = {0xC0, 0xC0, 0x01, 60, 1, 0x06};
  BYTE room[dnp3::kLongestFrame];
  ByteWriter frame(room, sizeof room);
  dnp3::Packed(frame, {.control = 0xC4, .destination = 1, .source = 1024, .data = request});
  for (auto _ : state) {
    Dnp30RecvData(kMaster, room, static_cast<int>(frame.size()));
    benchmark::DoNotOptimize(GetPollCmdBufDataLen(kMaster));
    // Removes the queued reply, so that each round starts with an empty queue.
    ClearAllCmdFromPollCmdBuf(kMaster);
  }
  // The rate is in points, not in requests.
  state.SetItemsProcessed(state.iterations() * points);
  Dnp30Exit(kMaster);
}
BENCHMARK(ReadClass0)->ArgName("points")->Arg(1000)->Arg(10000)->Unit(benchmark::kMicrosecond);

}  // namespace
