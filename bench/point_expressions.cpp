// One pass over 1,000 forwarding expressions, half analog and half digital. It runs every
// 10 ms in the main loop and should take less than one; while no point changes, a tenth of that.
#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "base/bytes.h"
#include "point/expressions/cal_env.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/state.h"

namespace {
// Times provCal() over a forwarding port whose points are all computed by expressions from a
// collecting port. The tables are local vectors that the shared state points to, so it is reset
// before they go. A first call outside the loop compiles the expressions; the loop then times
// passes with a changed input or with none, as the argument says.
constexpr int kOfEach = 500;

void ForwardingPass(benchmark::State& state) {
  ResetSharedState();
  d4init(&g_cal_env);
  std::vector<AI_DEF> ai(kOfEach);
  std::vector<DI_DEF> di(kOfEach);
  std::vector<PROV_AI_PNT> provai(kOfEach);
  std::vector<PROV_DI_PNT> provdi(kOfEach);
  std::vector<PROV_AI_EXP> aiexp(kOfEach);
  std::vector<PROV_DI_EXP> diexp(kOfEach);
  SIO_PARAM_VELOX_DEF device{}, master{};
  device.AiPtr = ai.data(), device.AiNum = kOfEach;
  device.DiPtr = di.data(), device.DiNum = kOfEach;
  master.PortType = PORT_FORWARDING;
  master.AiPtr = provai.data(), master.AiNum = kOfEach;
  master.DiPtr = provdi.data(), master.DiNum = kOfEach;
  master.AiExpPtr = aiexp.data(), master.AiExpNum = kOfEach;
  master.DiExpPtr = diexp.data(), master.DiExpNum = kOfEach;
  for (int i = 0; i < kOfEach; ++i) {
    const std::string point = std::to_string(i + 1);
    // Each expression reads its own point and the first one: for i = 4 it is (1A5 + 1A1) * 1.5. So
    // one write to the first analog point changes all 500 analog results.
    const std::string analog = "(PNTVAL('1A" + point + "') + PNTVAL('1A1')) * 1.5";
    const std::string digital = "PNTVAL('1D" + point + "') = 1 .AND. PNTVAL('1D1') = 0";
    aiexp[i].PortNo = diexp[i].PortNo = 1;
    aiexp[i].PntNo = diexp[i].PntNo = static_cast<WORD>(i);
    SetText(aiexp[i].ProvAi_Original_Exp, analog);
    SetText(diexp[i].ProvDi_Original_Exp, digital);
    // The length is kept apart from the text and must match it.
    aiexp[i].ProvAi_Orig_Exp_Length = static_cast<WORD>(analog.size());
    diexp[i].ProvDi_Orig_Exp_Length = static_cast<WORD>(digital.size());
  }
  MaxPortNum = 2;
  SioParam[0].m_psVelox = &device;
  SioParam[1].m_psVelox = &master;
  SioParam[1].MasterPort = 1;
  SioParam[1].OpenFlag = kPortOpen;
  for (auto& point : ai) point.AiState = 1;
  for (auto& point : di) point.DiState = 1;
  provCal();  // compiles
  float value = 0;
  for (auto _ : state) {
    if (state.range(0) != 0) {
      ai[0].EuValue = ++value;  // every analog result changes
      // The value is written straight into the table, so the count of changes has to be raised by
      // hand.
      ++ImageChanges;
    }
    provCal();
  }
  state.SetItemsProcessed(state.iterations() * 2 * kOfEach);
  ResetSharedState();
}
BENCHMARK(ForwardingPass)->ArgName("changes")->Arg(1)->Arg(0)->Unit(benchmark::kMicrosecond);
}  // namespace
