/*
 * Gives the expressions their operations: the table in which the parser finds names, priorities
 * and argument types and through which the evaluator calls, and the functions that need no point.
 * A function finds its arguments side by side in the evaluation space and writes its result over
 * the first, so whatever it still needs must be read before it writes. Comparisons share one
 * ordering, .AND. and .OR. one rule for sides that aren't valid. None of the functions defined
 * here fails; the evaluator drops the used arguments afterwards.
 */
#include "point/expressions/cal_functions.h"

#include <algorithm>
#include <compare>

namespace {
// The low digit has a bit for each parse mode, the high digit one for each exec mode; 0x11 is
// kForwardingParse and kForwardingExec together.
constexpr DWORD kEverywhere = 0x77;
constexpr DWORD kForwardingOnly = 0x11;
constexpr int T = E4_TEXT, N = E4_NUMBER, L = E4_LOGICAL, D = E4_DATE;

// A valid side that decides needs no other one: one relay's trip counts while another is off.
bool YieldJoined(e4parm_t* args, bool deciding) {
  bool decided = false, invalid = false;
  // The list holds copies of both sides, and args[0] is written only after the loop.
  for (const e4parm_t& side : {args[0], args[1]}) {
    decided |= !side.invalid && (LogicalOf(side) != 0) == deciding;
    invalid |= side.invalid;
  }
  args[0].invalid = invalid && !decided;
  // For .AND. false decides: a valid false beside an invalid side gives decided = true, so true ==
  // false yields a valid false. With two valid true sides nothing decides, and false == false
  // yields true.
  return YieldLogical(args, decided == deciding);
}

// By the second argument's type. A text that goes on where the other ends isn't greater:
// 'ABC' = 'AB' holds, 'AB' = 'ABC' doesn't.
std::partial_ordering Compare(const e4parm_t* args) {
  if (args[1].type == E4_TEXT) {
    const std::string_view first = TextOf(args[0]), second = TextOf(args[1]);
    const std::size_t shared = std::min(first.size(), second.size());
    const int order = first.substr(0, shared).compare(second.substr(0, shared));
    if (order != 0) return order <=> 0;
    return first.size() < second.size() ? std::partial_ordering::less
                                        : std::partial_ordering::equivalent;
  }
  // Logicals have no order, only a difference; the table offers them no more than = and <>.
  if (args[1].type == E4_LOGICAL)
    return (LogicalOf(args[0]) != 0) != (LogicalOf(args[1]) != 0)
               ? std::partial_ordering::greater
               : std::partial_ordering::equivalent;
  // Dates come here too, as doubles. If a NaN takes part, the result is unordered: <> holds and
  // the five other comparisons don't.
  return NumberOf(args[0]) <=> NumberOf(args[1]);
}
}  // namespace

// Order matters twice. A lookup takes the first name that fits, so >= stands before > and **
// before *; otherwise a >= b would be read as a > and then = b. Variants of one code must adjoin,
// because the type check walks on from the entry found while the code stays the same: # is listed
// for texts only, but shares code 11 with <> and so reaches its other variants. Compiled code
// holds the index of an entry, not its code: PNTVAL has code 47 but index 48.
const e4function_t g_e4function_list[kLastOperation + 2] = {
    {0, "", kEverywhere, nullptr, 0, T, 0, {}},
    {1, "", kEverywhere, nullptr, 0, L, 0, {}},
    {2, "", kEverywhere, nullptr, 0, D, 0, {}},
    {3, "", kEverywhere, nullptr, 0, 68, 0, {}},  // date as text
    {4, "", kEverywhere, nullptr, 0, N, 0, {}},
    {5, "", kEverywhere, nullptr, 0, 110, 0, {}},  // number as text
    {6, "", kEverywhere, nullptr, 0, T, 0, {}},
    {7, "", kEverywhere, nullptr, 0, N, 0, {}},
    {8, ".NOT.", kEverywhere, e4not, 5, L, 1, {L}},
    {9, "^", kEverywhere, e4power, 9, N, 2, {N, N}},
    {9, "**", kEverywhere, e4power, 9, N, 2, {N, N}},
    {11, "#", kEverywhere, e4not_equal, 6, L, 2, {T, T}},
    {11, "<>", kEverywhere, e4not_equal, 6, L, 2, {T, T}},
    {11, "<>", kEverywhere, e4not_equal, 6, L, 2, {N, N}},
    {11, "<>", kEverywhere, e4not_equal, 6, L, 2, {D, D}},
    {11, "<>", kEverywhere, e4not_equal, 6, L, 2, {L, L}},
    {16, ">=", kEverywhere, e4greater_eq, 6, L, 2, {T, T}},
    {16, ">=", kEverywhere, e4greater_eq, 6, L, 2, {N, N}},
    {16, ">=", kEverywhere, e4greater_eq, 6, L, 2, {D, D}},
    {19, "<=", kEverywhere, e4less_eq, 6, L, 2, {T, T}},
    {19, "<=", kEverywhere, e4less_eq, 6, L, 2, {N, N}},
    {19, "<=", kEverywhere, e4less_eq, 6, L, 2, {D, D}},
    {22, "+", kEverywhere, e4add, 7, N, 2, {N, N}},
    {22, "+", kEverywhere, e4add, 7, D, 2, {N, D}},
    {22, "+", kEverywhere, e4add, 7, D, 2, {D, N}},
    {25, "-", kEverywhere, e4sub, 7, N, 2, {N, N}},
    {25, "-", kEverywhere, e4sub, 7, N, 2, {D, D}},
    {25, "-", kEverywhere, e4sub, 7, D, 2, {D, N}},
    {25, "-", kEverywhere, e4concat_two, 7, T, 2, {T, T}},
    {29, "*", kEverywhere, e4multiply, 8, N, 2, {N, N}},
    {30, "/", kEverywhere, e4divide, 8, N, 2, {N, N}},
    {31, "=", kEverywhere, e4equal, 6, L, 2, {T, T}},
    {31, "=", kEverywhere, e4equal, 6, L, 2, {N, N}},
    {31, "=", kEverywhere, e4equal, 6, L, 2, {D, D}},
    {31, "=", kEverywhere, e4equal, 6, L, 2, {L, L}},
    {35, ">", kEverywhere, e4greater, 6, L, 2, {T, T}},
    {35, ">", kEverywhere, e4greater, 6, L, 2, {N, N}},
    {35, ">", kEverywhere, e4greater, 6, L, 2, {D, D}},
    {38, "<", kEverywhere, e4less, 6, L, 2, {T, T}},
    {38, "<", kEverywhere, e4less, 6, L, 2, {N, N}},
    {38, "<", kEverywhere, e4less, 6, L, 2, {D, D}},
    {41, ".OR.", kEverywhere, e4or, 3, L, 2, {L, L}},
    {42, ".AND.", kEverywhere, e4and, 4, L, 2, {L, L}},
    {43, "IIF", kEverywhere, e4iif, 0, N, 3, {L, N, N}},
    {43, "IIF", kEverywhere, e4iif, 0, T, 3, {L, T, T}},
    {43, "IIF", kEverywhere, e4iif, 0, L, 3, {L, L, L}},
    {43, "IIF", kEverywhere, e4iif, 0, D, 3, {L, D, D}},
    {46, "SETVAL", kForwardingOnly, e4setval, 0, N, 2, {T, N}},
    {47, "PNTVAL", kEverywhere, e4getval, 0, N, 1, {T}},
    {48, "PNTSET", kForwardingOnly, e4setdiclose, 0, N, 1, {T}},
    {49, "PNTCHG", kEverywhere, e4chgval, 0, N, 1, {T}},
    {-1, "", 0, nullptr, 0, 0, 0, {}},
};

bool e4add(CCalEnv&, e4parm_t* args) {
  return YieldNumber(args, NumberOf(args[0]) + NumberOf(args[1]));
}

bool e4sub(CCalEnv&, e4parm_t* args) {
  return YieldNumber(args, NumberOf(args[0]) - NumberOf(args[1]));
}

bool e4multiply(CCalEnv&, e4parm_t* args) {
  return YieldNumber(args, NumberOf(args[0]) * NumberOf(args[1]));
}

bool e4divide(CCalEnv&, e4parm_t* args) {
  const double divisor = NumberOf(args[1]);
  // Division by zero yields 0, not infinity, so the expression still has a value.
  return YieldNumber(args, divisor == 0 ? 0 : NumberOf(args[0]) / divisor);
}

// Squares once for each step of the exponent, so 2 ^ 3 is 256; expressions in use count
// on it. After 64 squarings every double has arrived at 0, 1 or infinity.
bool e4power(CCalEnv&, e4parm_t* args) {
  double value = NumberOf(args[0]);
  // A base of 0 or less gives -1, whatever the exponent.
  if (value <= 0) return YieldNumber(args, -1);
  // A fraction counts as a whole step, so 3 ^ 0.5 is 9; with an exponent of 0 or less the base
  // comes back unchanged.
  double steps = std::min(NumberOf(args[1]), 64.0);
  for (; steps > 0; steps -= 1) value *= value;
  return YieldNumber(args, value);
}

// The first text's trailing blanks move behind the second text.
bool e4concat_two(CCalEnv&, e4parm_t* args) {
  const std::string_view first = TextOf(args[0]);
  // Zero bytes count as blanks. In a text of blanks only, npos + 1 wraps to 0 and nothing is kept.
  const std::size_t kept = first.find_last_not_of(std::string_view(" \0", 2)) + 1;
  const std::size_t blanks = first.size() - kept;
  // The second text lies directly behind the first, so the places may overlap and it must move
  // before the blanks are written: 'AB  ' - 'CD' becomes 'ABCD  '.
  std::memmove(args[0].ptr + kept, args[1].ptr, static_cast<std::size_t>(args[1].len));
  std::memset(args[0].ptr + kept + args[1].len, ' ', blanks);
  args[0].len += args[1].len;
  return true;
}

bool e4equal(CCalEnv&, e4parm_t* args) { return YieldLogical(args, Compare(args) == 0); }
bool e4not_equal(CCalEnv&, e4parm_t* args) { return YieldLogical(args, Compare(args) != 0); }
bool e4greater(CCalEnv&, e4parm_t* args) { return YieldLogical(args, Compare(args) > 0); }
bool e4greater_eq(CCalEnv&, e4parm_t* args) { return YieldLogical(args, Compare(args) >= 0); }
bool e4less(CCalEnv&, e4parm_t* args) { return YieldLogical(args, Compare(args) < 0); }
bool e4less_eq(CCalEnv&, e4parm_t* args) { return YieldLogical(args, Compare(args) <= 0); }

bool e4and(CCalEnv&, e4parm_t* args) { return YieldJoined(args, false); }
bool e4or(CCalEnv&, e4parm_t* args) { return YieldJoined(args, true); }

bool e4not(CCalEnv&, e4parm_t* args) { return YieldLogical(args, !LogicalOf(args[0])); }

// Both branches have been evaluated already.
bool e4iif(CCalEnv&, e4parm_t* args) {
  const e4parm_t& chosen = LogicalOf(args[0]) ? args[1] : args[2];
  // The condition takes 4 bytes and a number 8, so the chosen branch can overlap the place it
  // moves to.
  std::memmove(args[0].ptr, chosen.ptr, static_cast<std::size_t>(chosen.len));
  args[0].len = chosen.len;
  // An invalid condition makes the result invalid as well; the other branch has no say. A
  // reference that can't be resolved is different: it ends the evaluation even in the branch not
  // chosen.
  args[0].invalid |= chosen.invalid;
  return true;
}
