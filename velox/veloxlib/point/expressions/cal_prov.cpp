// The passes over the forwarding expressions, every 10 ms.
#include <algorithm>
#include <cmath>

#include "base/bytes.h"
#include "base/log.h"
#include "point/expressions/cal_env.h"
#include "point/expressions/cal_points.h"
#include "point/known.h"
#include "point/pointimage.h"
#include "point/pointimage_writes.h"
#include "point/tables.h"
#include "records/state.h"

namespace {
constexpr WORD kNoExpression = 0xFFFF;  // compiled length of a text that doesn't compile
constexpr double kNoNewStatus = 1000;
constexpr int kSkipped = 0;
constexpr int kRestingPasses = 10;

bool holdsStatus = false;  // some point's status ends by itself

bool Serves(const SIO_PARAM_DEF& port) {
  return port.m_psVelox && port.m_psVelox->PortType == PORT_FORWARDING;
}

// While the image stands still, now and then is enough. Directly behind a change the next pass
// counts too: PNTCHG finds none any more.
bool IsDue() {
  static unsigned seen = 0;
  static int still = 0;
  still = seen == ImageChanges ? still + 1 : 0;
  seen = ImageChanges;
  return still <= 1 || holdsStatus || still % kRestingPasses == 0;
}

// One record of either expression table.
struct EXPRESSION {
  int port, index;
  PNT_KIND kind;
  PROV_AI_EXP& record;
};

// In front of the code stands its source, as a text.
void LookAtSources(CCalEnv* env, const EXPRESSION& expression, const std::vector<BYTE>& compiled) {
  ByteReader code(compiled.data(), compiled.size());
  code.u32le();
  code.skip(code.u32le());
  for (int element; (element = static_cast<int>(code.u32le())) != -1 && code.ok();) {
    if (element == kNumberConstant) code.skip(sizeof(double));
    if (element != kTextConstant) continue;
    const auto bytes = code.bytes(code.u32le());
    const std::string_view point(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    int source = 0;
    if (rtdb_check_pid_2(env->prtdb_handle, point, &source, nullptr, nullptr) == RTDB_OK)
      NoteComputedFrom(expression.record.PortNo, source);
    else
      VLOG("forwarding expression %d of port %d needs point %.*s, which doesn't exist\n",
           expression.index + 1, expression.port + 1, static_cast<int>(point.size()), point.data());
  }
}

void Compile(CCalEnv* env, const EXPRESSION& expression) {
  PROV_AI_EXP& record = expression.record;
  const std::string_view text = TextOf(record.ProvAi_Original_Exp);
  std::vector<BYTE> compiled;
  const int len = e4parse(env, text, &compiled, kForwardingParse);
  if (expression.kind == PNT_DI) ConsolePrint("length_of_parse_provdi=%d\n", len);
  if (len < 0 || len > static_cast<int>(sizeof record.ProvAi_Compiled_Exp)) {
    record.ProvAi_Compiled_Exp_Length = kNoExpression;
    VLOG("forwarding expression %d of port %d can't be used: %.*s\n", expression.index + 1,
         expression.port + 1, static_cast<int>(text.size()), text.data());
    return;
  }
  LookAtSources(env, expression, compiled);
  std::copy(compiled.begin(), compiled.end(), record.ProvAi_Compiled_Exp);
  record.ProvAi_Compiled_Exp_Length = static_cast<WORD>(len);
}

// An E4_RESULT, or kSkipped when there is nothing to evaluate.
int Evaluate(CCalEnv* env, const EXPRESSION& expression) {
  const PROV_AI_EXP& record = expression.record;
  if (record.ProvAi_Orig_Exp_Length == 0 ||
      record.ProvAi_Orig_Exp_Length >= sizeof record.ProvAi_Original_Exp)
    return kSkipped;
  if (record.ProvAi_Compiled_Exp_Length == 0) Compile(env, expression);
  if (record.ProvAi_Compiled_Exp_Length == kNoExpression) return kSkipped;
  cal_set_cur_exec_pid(expression.port, expression.index, expression.kind);
  const int result = eval_compiled_exp(env, record.ProvAi_Compiled_Exp,
                                       record.ProvAi_Compiled_Exp_Length, kForwardingExec);
  cal_set_cur_exec_pid_null(nullptr);
  return result;
}

template <class Value>
Value ResultOf(const CCalEnv& env) {
  Value value;
  std::memcpy(&value, env.pexp_result, sizeof value);
  return value;
}

template <class Walk>
void EachForwardingPort(CCalEnv* env, Walk walk) {
  if (!env->m_blInitialized || !env->prtdb_handle || !env->prtdb_handle->calAllPortParam) return;
  for (int port = 0; port < kMaxPorts; ++port) {
    const SIO_PARAM_DEF& record = env->prtdb_handle->calAllPortParam[port];
    if (!Serves(record)) continue;
    env->prtdb_handle->calPacketData = record.m_psVelox;
    walk(port, *record.m_psVelox);
  }
}

// The protocol block of the forwarding port that an expression writes to.
SIO_PARAM_VELOX_DEF* Target(const CCalEnv* env, int port) {
  if (port >= kMaxPorts) return nullptr;
  SIO_PARAM_VELOX_DEF* velox = env->prtdb_handle->calAllPortParam[port].m_psVelox;
  return velox && velox->PortType == PORT_FORWARDING ? velox : nullptr;
}

// A computed point whose expression fails keeps its value, which isn't valid any more.
void SetValidity(const PROV_AI_EXP& record, PNT_KIND kind, bool valid) {
  const POINT_KIND& table = *KindOf(kind);
  BYTE* stored = StoredPoint(table, record.PortNo, record.PntNo, 0);
  if (stored == nullptr) return;
  BYTE& state = stored[offsetof(PROV_AI_PNT, AiState)];  // DiState lies there too
  if ((state != 0) == valid) return;
  state = valid;
  stored[table.provChangeAt] = 1;
  RaiseChange(table, record.PortNo);
}

void WriteStatus(int port, int point, BYTE status, BYTE attr, double hold = 0) {
  PROV_DI_PNT record{};
  record.Status = status;
  record.exp_timeconst = hold;
  SetPorvPntMsg(port, point, &record, PNT_DI, attr);
}

// A number is a status, a time in seconds for which status 1 is held, or "no new status".
void WriteDigital(const CCalEnv& env, int result, const PROV_AI_EXP& record, BYTE hold) {
  const int port = record.PortNo, point = record.PntNo;
  if (result == E4_FAILED) {
    // A pulse ends all the same, but nobody knows whether what stood until now does.
    if (hold != kStands) WriteStatus(port, point, 0, PNT_PROV_HOLD_CHECK);
    return SetValidity(record, PNT_DI, false);
  }
  if (result == E4_RESULT_LOGICAL) {
    SetValidity(record, PNT_DI, true);
    return WriteStatus(port, point, ResultOf<std::int32_t>(env) != 0, PNT_PROV_VALUE);
  }
  const double value = result == E4_RESULT_NUMBER ? ResultOf<double>(env) : NAN;
  if (std::isnan(value)) return WriteStatus(port, point, 0, PNT_PROV_VALUE);
  SetValidity(record, PNT_DI, true);
  if (value == kNoNewStatus) return WriteStatus(port, point, 0, PNT_PROV_HOLD_CHECK);
  if (value > 1) return WriteStatus(port, point, 1, PNT_PROV_HOLD, value);
  WriteStatus(port, point, value != 0, PNT_PROV_VALUE);
}
}  // namespace

void cal_provai(CCalEnv* env) {
  EachForwardingPort(env, [&](int port, const SIO_PARAM_VELOX_DEF& velox) {
    for (int i = 0; AiExpTable(velox) && i < velox.AiExpNum; ++i) {
      PROV_AI_EXP& record = AiExpTable(velox)[i];
      const int result = Evaluate(env, {port, i, PNT_AI, record});
      const SIO_PARAM_VELOX_DEF* target = Target(env, record.PortNo);
      if (!target || !target->AiPtr || record.PntNo >= target->AiNum) continue;
      // The difference of two infinite values is no number.
      const double number = result == E4_RESULT_NUMBER ? ResultOf<double>(*env) : 0;
      const bool failed = result == E4_FAILED || std::isnan(number);
      if (failed) SetValidity(record, PNT_AI, false);
      if (failed || result != E4_RESULT_NUMBER) continue;
      SetValidity(record, PNT_AI, true);
      PROV_AI_PNT value{};
      value.EuValue = static_cast<float>(number);
      SetPorvPntMsg(record.PortNo, record.PntNo, &value, PNT_AI, PNT_PROV_VALUE);
    }
  });
}

void cal_provdi(CCalEnv* env) {
  holdsStatus = false;
  EachForwardingPort(env, [&](int port, const SIO_PARAM_VELOX_DEF& velox) {
    for (int i = 0; DiExpTable(velox) && i < velox.DiExpNum; ++i) {
      PROV_AI_EXP& record = DiExpTable(velox)[i];
      const int result = Evaluate(env, {port, i, PNT_DI, record});
      if (result == kSkipped) continue;
      const SIO_PARAM_VELOX_DEF* target = Target(env, record.PortNo);
      if (!target || !target->DiPtr) {
        ConsolePrint("cp_of_provdipnt is NULL\n");
        record.ProvAi_Compiled_Exp_Length = kNoExpression;  // said once, not every 10 ms
        continue;
      }
      if (record.PntNo >= target->DiNum) continue;
      const PROV_DI_PNT& point = ProvDiTable(*target)[record.PntNo];
      WriteDigital(*env, result, record, point.exp_timestart);
      holdsStatus |= point.exp_timestart != kNotHeld;
    }
  });
}

void provCal() {
  if (!IsDue()) return;
  g_mem_rtdb.calAllPortParam = SioParam;
  g_cal_env.prtdb_handle = &g_mem_rtdb;
  cal_provai(&g_cal_env);
  cal_provdi(&g_cal_env);
  // That a point has been 1 is told first, and in the next pass what it is since then.
  for (DI_DEF* point : g_cal_env.told)
    point->Alter = point->Alter == kWasOn && point->Status != 1 ? kChanged : kUnchanged;
  g_cal_env.told.clear();
}
