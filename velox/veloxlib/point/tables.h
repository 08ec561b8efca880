// A port's point tables with their types.
#pragma once

#include <cstddef>

#include "records/ports.h"

inline AI_DEF* AiTable(const SIO_PARAM_VELOX_DEF& v) { return static_cast<AI_DEF*>(v.AiPtr); }
inline DI_DEF* DiTable(const SIO_PARAM_VELOX_DEF& v) { return static_cast<DI_DEF*>(v.DiPtr); }
inline PI_DEF* PiTable(const SIO_PARAM_VELOX_DEF& v) { return static_cast<PI_DEF*>(v.PiPtr); }
inline SAM_DEF* SamTable(const SIO_PARAM_VELOX_DEF& v) { return static_cast<SAM_DEF*>(v.SamPtr); }
inline FIX_DEF* FixTable(const SIO_PARAM_VELOX_DEF& v) { return static_cast<FIX_DEF*>(v.FixPtr); }

inline PROV_AI_PNT* ProvAiTable(const SIO_PARAM_VELOX_DEF& v) {
  return static_cast<PROV_AI_PNT*>(v.AiPtr);
}
inline PROV_DI_PNT* ProvDiTable(const SIO_PARAM_VELOX_DEF& v) {
  return static_cast<PROV_DI_PNT*>(v.DiPtr);
}
inline PROV_PI_PNT* ProvPiTable(const SIO_PARAM_VELOX_DEF& v) {
  return static_cast<PROV_PI_PNT*>(v.PiPtr);
}
inline PROV_AI_PNT* ProvSamTable(const SIO_PARAM_VELOX_DEF& v) {
  return static_cast<PROV_AI_PNT*>(v.SamPtr);
}
inline PROV_FIX_PNT* ProvFixTable(const SIO_PARAM_VELOX_DEF& v) {
  return static_cast<PROV_FIX_PNT*>(v.FixPtr);
}

// Expressions have one layout, which is read and written in the analog record's names.
static_assert(sizeof(PROV_AI_EXP) == sizeof(PROV_DI_EXP) &&
              offsetof(PROV_AI_EXP, ProvAi_Compiled_Exp) ==
                  offsetof(PROV_DI_EXP, ProvDi_Compiled_Exp) &&
              offsetof(PROV_AI_EXP, ProvAi_Orig_Exp_Length) ==
                  offsetof(PROV_DI_EXP, ProvDi_Orig_Exp_Length));
inline PROV_AI_EXP* AiExpTable(const SIO_PARAM_VELOX_DEF& v) { return v.AiExpPtr; }
inline PROV_AI_EXP* DiExpTable(const SIO_PARAM_VELOX_DEF& v) {
  return reinterpret_cast<PROV_AI_EXP*>(v.DiExpPtr);
}
