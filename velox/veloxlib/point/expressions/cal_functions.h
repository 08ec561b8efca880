// What the operators and functions of the expressions do. Each reads its arguments from
// the stack and writes its result over the first; the evaluator has checked their types.
#pragma once

#include <cstring>

#include "point/expressions/cal_env.h"

inline double NumberOf(const e4parm_t& arg) {
  double value;
  std::memcpy(&value, arg.ptr, sizeof value);
  return value;
}

inline std::int32_t LogicalOf(const e4parm_t& arg) {
  std::int32_t value;
  std::memcpy(&value, arg.ptr, sizeof value);
  return value;
}

inline std::string_view TextOf(const e4parm_t& arg) {
  return {reinterpret_cast<const char*>(arg.ptr), static_cast<std::size_t>(arg.len)};
}

// There is always room for a number: the evaluator keeps some behind the last value.
inline bool YieldNumber(e4parm_t* args, double value) {
  std::memcpy(args[0].ptr, &value, sizeof value);
  args[0].len = sizeof value;
  return true;
}

inline bool YieldLogical(e4parm_t* args, bool value) {
  const std::int32_t truth = value;
  std::memcpy(args[0].ptr, &truth, sizeof truth);
  args[0].len = sizeof truth;
  return true;
}

bool e4add(CCalEnv& env, e4parm_t* args);
bool e4sub(CCalEnv& env, e4parm_t* args);
bool e4multiply(CCalEnv& env, e4parm_t* args);
bool e4divide(CCalEnv& env, e4parm_t* args);
bool e4power(CCalEnv& env, e4parm_t* args);
bool e4concat_two(CCalEnv& env, e4parm_t* args);
bool e4equal(CCalEnv& env, e4parm_t* args);
bool e4not_equal(CCalEnv& env, e4parm_t* args);
bool e4greater(CCalEnv& env, e4parm_t* args);
bool e4greater_eq(CCalEnv& env, e4parm_t* args);
bool e4less(CCalEnv& env, e4parm_t* args);
bool e4less_eq(CCalEnv& env, e4parm_t* args);
bool e4and(CCalEnv& env, e4parm_t* args);
bool e4or(CCalEnv& env, e4parm_t* args);
bool e4not(CCalEnv& env, e4parm_t* args);
bool e4iif(CCalEnv& env, e4parm_t* args);

// Points, see point/expressions/cal_points.h.
bool e4getval(CCalEnv& env, e4parm_t* args);
bool e4chgval(CCalEnv& env, e4parm_t* args);
bool e4setdiclose(CCalEnv& env, e4parm_t* args);
bool e4setval(CCalEnv& env, e4parm_t* args);
