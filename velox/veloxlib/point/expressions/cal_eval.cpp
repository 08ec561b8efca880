// Runs compiled expressions. Compiled code is checked as it runs, so no code, however
// damaged, reads or writes outside its place.
#include <charconv>
#include <cstdio>
#include <cstring>

#include "base/bytes.h"
#include "point/expressions/cal_env.h"
#include "point/expressions/cal_functions.h"

proc_stndef_t g_mem_rtdb;
CCalEnv g_cal_env;

namespace {
constexpr int kSpaceBytes = 524288;
// Behind the last value there is always room for a result that is longer than the
// arguments it is written over, and for a terminator.
constexpr int kReserve = 16;

char gsz_cur_function[16];
char g_szpid[256];

// Cuts the text to len - 1 characters and a terminator; null means that there was no buffer to
// write to.
char* CopyOut(const char* from, char* buf, int len) {
  if (buf == nullptr || len <= 0) return nullptr;
  std::snprintf(buf, static_cast<std::size_t>(len), "%s", from);
  return buf;
}

// A stack machine for one run. The bytes of the values lie one behind the other in the evaluation
// space, and values_ says where each begins. The arguments of an operation are thus the last bytes
// in use, and a result that outgrows the first one spoils only arguments already used.
class Evaluation {
 public:
  Evaluation(CCalEnv& env, ByteReader code, DWORD exec)
      : env_(env),
        code_(code),
        exec_(exec),
        next_(env.v4eval_space.data()),
        limit_(next_ + env.v4eval_space.size() - kReserve) {}

  const e4parm_t* Run() {
    // This number is the tag of the source text and is dropped; the next one is its length, which
    // is skipped over.
    code_.u32le();  // the source stands in front, as a text
    code_.skip(code_.u32le());
    for (;;) {
      const int element = static_cast<int>(code_.u32le());
      if (!code_.ok()) return nullptr;
      if (element == -1) break;
      const bool constant = element == kTextConstant || element == kNumberConstant;
      if (!(constant ? Constant(element) : Operation(element))) return nullptr;
    }
    // Validity is judged only here, at the end: on the way IIF, .AND. or .OR. may still have left
    // an invalid value out.
    if (used_ == 0 || values_[0].invalid) return nullptr;
    values_[0].ptr[values_[0].len] = 0;
    return values_;
  }

 private:
  bool Constant(int element) {
    const std::size_t len = element == kNumberConstant ? sizeof(double) : code_.u32le();
    const std::span<const std::uint8_t> bytes = code_.bytes(len);
    // A short text can grow into the reserve: '1A1' has 3 bytes, the number that PNTVAL makes of
    // it 8. limit_ - next_ may then be negative, and the signed comparison refuses any further
    // constant.
    if (!code_.ok() || used_ == kMaxValues || static_cast<std::ptrdiff_t>(len) > limit_ - next_)
      return false;
    if (len != 0) std::memcpy(next_, bytes.data(), len);
    values_[used_++] = {next_, g_e4function_list[element].return_type, static_cast<int>(len)};
    next_ += len;
    return true;
  }

  bool Operation(int element) {
    if (element < kFirstOperation || element > kLastOperation) return false;
    const e4function_t& entry = g_e4function_list[element];
    if (used_ < entry.num_parms || !(entry.m_dwAttr & exec_)) return false;
    e4parm_t* args = values_ + used_ - entry.num_parms;
    for (int i = 0; i < entry.num_parms; ++i)
      if (args[i].type != entry.type[i]) return false;
    const auto run = entry.function_ptr;
    const bool judges = run == e4iif || run == e4or || run == e4and;  // which arguments it needs
    bool invalid = false;
    // Collected before the call, because e4getval and e4chgval overwrite args[0].invalid.
    for (int i = 0; i < entry.num_parms && !judges; ++i) invalid |= args[i].invalid;
    cal_set_cur_func_name(entry.name.data());
    const bool done = run(env_, args);
    cal_set_cur_func_name(nullptr);
    if (!done) return false;
    args[0].type = entry.return_type;
    args[0].invalid |= invalid;
    // All behind the result is free again: in 2 * 3 the two numbers take 16 bytes, and the product
    // leaves next_ 8 bytes behind the start of the first.
    next_ = args[0].ptr + args[0].len;
    used_ -= entry.num_parms - 1;
    return true;
  }

  CCalEnv& env_;
  ByteReader code_;
  DWORD exec_;
  BYTE* next_;
  BYTE* limit_;
  e4parm_t values_[kMaxValues];
  int used_ = 0;
};

DWORD ParseModeFor(DWORD dwExec) {
  // The shift comes before the &, so exec bit 0x10 gives parse bit 0x1 and 0x40 gives 0x4. The
  // lowest bit set wins; 0 makes eval_exp fail.
  for (const DWORD mode : {0x1, 0x2, 0x4})
    if (dwExec & mode << 4) return mode;
  return 0;
}
}  // namespace

bool d4init(CCalEnv* env) {
  *env = CCalEnv{};
  // The assignment above has also emptied the space and prtdb_handle, so the handle must be set
  // after this call.
  env->m_blInitialized = d4initialize(env, kSpaceBytes) != 0;
  return env->m_blInitialized;
}

int d4initialize(CCalEnv* env, int eval_len) {
  if (!env->v4eval_space.empty()) return 1;
  if (eval_len <= kReserve) return 0;
  env->v4eval_space.resize(static_cast<std::size_t>(eval_len));
  return 1;
}

const BYTE* e4exec(CCalEnv* env, const void* compiled, int len, DWORD dwExec) {
  // Cleared first, so that a failure leaves null; v4type and v4length then keep their former
  // values.
  env->pexp_result = nullptr;
  if (!env->m_blInitialized || len <= 0) return nullptr;
  Evaluation evaluation(*env, ByteReader(compiled, static_cast<std::size_t>(len)), dwExec);
  const e4parm_t* result = evaluation.Run();
  if (result == nullptr) return nullptr;
  env->v4type = result->type;
  env->v4length = result->len;
  // Points into the shared space: the next parse or evaluation overwrites the result.
  env->pexp_result = result->ptr;
  return env->pexp_result;
}

int eval_compiled_exp(CCalEnv* env, const void* compiled, int len, DWORD dwExec) {
  if (e4exec(env, compiled, len, dwExec) == nullptr) return E4_FAILED;
  switch (env->v4type) {
    case E4_TEXT:
      return E4_RESULT_TEXT;
    case E4_NUMBER:
      return E4_RESULT_NUMBER;
    case E4_LOGICAL:
      return E4_RESULT_LOGICAL;
    default:
      return E4_FAILED;
  }
}

const BYTE* e4eval(CCalEnv* env, std::string_view text, DWORD dwExec) {
  return eval_exp(env, text, dwExec) == E4_FAILED ? nullptr : env->pexp_result;
}

int eval_exp(CCalEnv* env, std::string_view text, DWORD dwExec) {
  env->pexp_result = nullptr;
  // The code needs a buffer of its own, because e4exec writes its values from the start of the
  // same space in which e4parse built it.
  std::vector<BYTE> compiled;
  const DWORD mode = ParseModeFor(dwExec);
  const int len = mode == 0 ? -1 : e4parse(env, text, &compiled, mode);
  return len < 0 ? E4_FAILED : eval_compiled_exp(env, compiled.data(), len, dwExec);
}

int e4type(const CCalEnv* env) { return env->v4type; }

void cal_set_cur_func_name(const char* name) { SetText(gsz_cur_function, name ? name : ""); }
char* cal_get_cur_func_name(char* buf, int len) { return CopyOut(gsz_cur_function, buf, len); }

void cal_set_cur_exec_pid(int port, int point, int kind) {
  if (port < 0 || port > 254 || point < 0 || kind < 0 || kind > 4) return;
  // Numbers are 0-based inside and 1-based in the text: port 1, point 4, kind 0 give 2A5, the form
  // that PNTVAL takes.
  char* at = std::to_chars(g_szpid, g_szpid + 16, port + 1).ptr;
  *at++ = "ADNYX"[kind];
  *std::to_chars(at, at + 16, point + 1).ptr = '\0';
}

void cal_set_cur_exec_pid_null(const char* text) { SetText(g_szpid, text ? text : ""); }
char* cal_get_cur_exec_pid(char* buf, int len) { return CopyOut(g_szpid, buf, len); }
