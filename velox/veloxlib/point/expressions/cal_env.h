// Forwarding expressions: a forwarding point can be computed from collecting points, for
// example PNTVAL('2A5') * 1.5 or IIF(PNTCHG('1D1') = 1 : 5 : 1000).
//
// A text is compiled once into postfix code: a number is the int 7 and a double, a text
// the int 6, its length and its bytes, an operation its index in the function table; -1
// ends the code. In front stands the source itself, as a text. The evaluator runs the code
// on a stack of values that live in one space, allocated once and used for every parse and
// every evaluation, so only one may be in progress: the main loop's, under velox_mutex.
#pragma once

#include <set>
#include <string_view>
#include <utility>
#include <vector>

#include "base/types.h"
#include "records/ports.h"

enum E4_TYPE {
  E4_TEXT = 67,
  E4_LOGICAL = 76,  // 32-bit, 0 or 1
  E4_NUMBER = 78,   // double
  E4_DATE = 100,    // double; reserved, nothing yields one yet
};

// What an evaluation yields. One that needs a point that isn't valid fails; IIF needs only the
// branch that it chooses, so an expression may fall back on another device.
enum E4_RESULT { E4_RESULT_TEXT = 1, E4_RESULT_NUMBER = 2, E4_RESULT_LOGICAL = 6, E4_FAILED = 7 };

// Which part of the process parses (low digit) and executes (high digit).
inline constexpr DWORD kForwardingParse = 0x01;
inline constexpr DWORD kForwardingExec = 0x10;

// A value on the stack.
struct e4parm_t {
  BYTE* ptr;  // into the evaluation space, unaligned
  int type;
  int len;
  bool invalid = false;  // it comes of a point that isn't valid
};

struct proc_stndef_t {
  SIO_PARAM_DEF* calAllPortParam;      // the port array
  SIO_PARAM_VELOX_DEF* calPacketData;  // of the forwarding port in evaluation
};
extern proc_stndef_t g_mem_rtdb;

struct CCalEnv;

// Variants of one operator or function have the same code and stand next to each other.
struct e4function_t {
  int code;  // -1 ends the table
  std::string_view name;
  DWORD m_dwAttr;  // who may parse and execute it
  // Writes its result over the first argument; false when there is none.
  bool (*function_ptr)(CCalEnv& env, e4parm_t* args);
  int priority;
  int return_type;
  int num_parms;
  int type[3];
};
inline constexpr int kTextConstant = 6;  // entries 0 to 7 only give constants their types
inline constexpr int kNumberConstant = 7;
inline constexpr int kFirstOperation = 8;
inline constexpr int kLastOperation = 50;
inline constexpr int kMaxValues = 62;  // pending at once
extern const e4function_t g_e4function_list[kLastOperation + 2];

struct CCalEnv {
  const BYTE* pexp_result = nullptr;  // of the last evaluation, null when it failed
  proc_stndef_t* prtdb_handle = nullptr;
  bool m_blInitialized = false;
  std::vector<BYTE> v4eval_space;
  int v4type = -1;  // of the last result
  int v4length = -1;
  std::set<DI_DEF*> told;  // whose changes PNTCHG has told in this pass
};
extern CCalEnv g_cal_env;

// Once, at start-up; until then every parse fails.
bool d4init(CCalEnv* env);
int d4initialize(CCalEnv* env, int eval_len);

// The length of the compiled form, -1 when the text is no expression.
int e4parse(CCalEnv* env, std::string_view text, std::vector<BYTE>* out, DWORD dwParse);
// Picks the variant of every operation in postfix code by the types of its arguments.
int e4type_check(CCalEnv* env, BYTE* code, int len);
// Index of the operator that the text begins with (len 0) or of the function whose name
// are its first `len` characters, among the entries first to last; -1 when there is none.
int e4lookup(std::string_view text, int len, int first, int last);

int eval_compiled_exp(CCalEnv* env, const void* compiled, int len, DWORD dwExec);
const BYTE* e4exec(CCalEnv* env, const void* compiled, int len, DWORD dwExec);
// Parse and evaluate in one.
int eval_exp(CCalEnv* env, std::string_view text, DWORD dwExec);
const BYTE* e4eval(CCalEnv* env, std::string_view text, DWORD dwExec);
int e4type(const CCalEnv* env);

// What is being evaluated, for whoever looks for the culprit.
void cal_set_cur_func_name(const char* name);
char* cal_get_cur_func_name(char* buf, int len);
void cal_set_cur_exec_pid(int port, int point, int kind);
void cal_set_cur_exec_pid_null(const char* text);
char* cal_get_cur_exec_pid(char* buf, int len);

// One pass over the expressions of every forwarding port. Its master may come on another line, or
// read once an hour, so a port needn't be open.
void cal_provai(CCalEnv* env);
void cal_provdi(CCalEnv* env);
