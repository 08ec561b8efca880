// What a changed analog value costs with one forwarding link. The cost must not depend
// on the size of the tables.
#include <benchmark/benchmark.h>

#include <vector>

#include "point/arrival.h"
#include "point/pointimage.h"
#include "records/state.h"

namespace {

constexpr int kDevice = 1;
constexpr int kMaster = 2;

void AddPort(int port, PORT_TYPE type, int points, std::size_t size) {
  auto* velox = new SIO_PARAM_VELOX_DEF{};
  velox->PortType = type;
  velox->AiNum = points;
  velox->AiPtr = new BYTE[points * size]();
  SioParam[port].m_psVelox = velox;
  SioParam[port].MasterPort = SioParam[port].SlavePort = SioParam[port].CurrentPort = port;
}

void DropPort(int port) {
  delete[] static_cast<BYTE*>(SioParam[port].m_psVelox->AiPtr);
  delete SioParam[port].m_psVelox;
  SioParam[port].m_psVelox = nullptr;
  ForgetPointLinks(port);
}

void ChangedAnalogValue(benchmark::State& state) {
  const int points = static_cast<int>(state.range(0));
  const int written = static_cast<int>(state.range(1));
  MaxPortNum = kMaxPorts;
  AddPort(kDevice, PORT_COLLECTING, points, sizeof(AI_DEF));
  AddPort(kMaster, PORT_FORWARDING, points, sizeof(PROV_AI_PNT));
  for (int i = 0; i < points; ++i) {
    PROV_AI_PNT link{};
    link.PortNo = kDevice;
    link.PntNo = i;
    SetPorvPntMsg(kMaster, i, &link, PNT_AI, PNT_PROV_LINK);
  }

  AI_DEF record{};
  const Arrival arrival;  // drivers read the clock once for each block that they receive
  float value = 0;
  int point = points - written;
  for (auto _ : state) {
    record.EuValue = value = value < 1e6f ? value + 1 : 0;
    benchmark::DoNotOptimize(SetPntMsg(kDevice, point, &record, PNT_AI, PNT_EU_VALUE));
    if (++point == points) point = points - written;
  }
  state.SetItemsProcessed(state.iterations());
  DropPort(kDevice);
  DropPort(kMaster);
}
// The last 100 points in turn, and every point of the larger table, which no longer fits
// the processor's near caches.
BENCHMARK(ChangedAnalogValue)
    ->ArgNames({"table", "written"})
    ->Args({100, 100})
    ->Args({16000, 100})
    ->Args({16000, 16000});

}  // namespace
