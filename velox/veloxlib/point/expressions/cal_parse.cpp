// From the text of an expression to its compiled form, by operator precedence.
#include <algorithm>
#include <array>
#include <cstring>
#include <string>

#include "base/bytes.h"
#include "point/expressions/cal_env.h"
#include "point/expressions/cal_text.h"

namespace {
constexpr int kMaxOperators = 128;  // pending operators and open parentheses together
// Negative, so it can't be mistaken for an index in the function table.
constexpr int kMarker = -3;         // an open parenthesis on the operator stack
constexpr int kNot = 8;
constexpr int kLastInfix = 48;
// Lower than any priority in the table, so no operator stops the reading and Flush empties the
// stack down to the marker.
constexpr int kNothingBelow = -1;

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

bool IsNameChar(char c) {
  // Where char is signed, bytes from 0x80 on would be negative without this cast.
  const auto byte = static_cast<BYTE>(c);
  return IsDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == ':' || c == '\\' ||
         c == '.' || c == '_' || byte >= 0x80;
}

const e4function_t& Entry(int index) { return g_e4function_list[index]; }

// Values go straight to the output, while operators wait on a stack until one that binds no
// tighter, or the end, sends them after their operands. Parentheses, function arguments and .NOT.
// recurse through Enclosed, whose marker keeps the waiting operators outside apart. Types are left
// to e4type_check. After a failure the output and the stack are half done and of no use.
class Parser {
 public:
  Parser(std::string_view text, ByteWriter& out, DWORD mode)
      : text_(text), out_(out), mode_(mode) {}

  bool whole() { return Expression(kNothingBelow) && used_ == 0; }

 private:
  // The zero given past the end stops every scan, so the loops need no bounds check. e4parse cuts
  // the text at its first zero, so a zero means the end and nothing else.
  char At(std::size_t at) const { return at < text_.size() ? text_[at] : '\0'; }
  void SkipBlanks() {
    while (At(at_) >= 1 && At(at_) <= ' ') ++at_;
  }
  bool AtEnd() {
    SkipBlanks();
    return At(at_) == ')' || At(at_) == ':' || At(at_) == '\0';
  }
  // at_ can step past the end when a missing character is read, and substr would throw there.
  std::string_view Rest() const { return text_.substr(std::min(at_, text_.size())); }

  void Emit(int number) { out_.u32le(static_cast<DWORD>(number)); }
  bool Push(int operation) {
    if (used_ == kMaxOperators) return false;
    operators_[used_++] = operation;
    return true;
  }
  // Moves pending operators that bind at least as tightly to the output.
  void Flush(int priority) {
    // Equal priority flushes too, which groups from the left: in 8 - 3 - 2 the second minus sends
    // out the first, giving (8 - 3) - 2. The marker ends the loop, as it has no entry in the
    // table.
    while (used_ > 0 && operators_[used_ - 1] != kMarker &&
           Entry(operators_[used_ - 1]).priority >= priority)
      Emit(operators_[--used_]);
  }

  // Reads on while operators bind more tightly than `below`.
  bool Expression(int below) {
    for (bool first = true;; first = false) {
      if (!Value(first ? below : Entry(kNot).priority)) return false;
      if (AtEnd()) break;
      const int operation = e4lookup(Rest(), 0, 0, kLastInfix);
      if (operation < 0) return false;
      // The operator isn't consumed, so the caller that set `below` reads it again. In a .AND.
      // .NOT. b .AND. c the operand of .NOT. is read with 5 below; the second .AND. has 4 and is
      // left to the outer level.
      if (Entry(operation).priority <= below) break;
      at_ += Entry(operation).name.size();
      Flush(Entry(operation).priority);
      if (!Push(operation)) return false;
    }
    Flush(kNothingBelow);
    return true;
  }

  // An expression of its own: operators outside it wait.
  bool Enclosed(int below) {
    if (!Push(kMarker) || !Expression(below)) return false;
    // Expression has flushed down to the marker, so the marker is on top and goes.
    --used_;
    return true;
  }

  // .NOT. at the beginning takes all that follows: .NOT. a .AND. b is .NOT. (a .AND. b).
  // After an operator it takes its own operand: a .AND. .NOT. b .AND. c.
  bool Value(int notBelow) {
    SkipBlanks();
    const char c = At(at_);
    if (c == '(') {
      ++at_;
      if (!Enclosed(kNothingBelow)) return false;
      SkipBlanks();
      return At(at_++) == ')';
    }
    // Asked before the number, since both may begin with a point: .NOT. and .5.
    if (e4lookup(Rest(), 0, kNot, kNot) == kNot) {
      at_ += Entry(kNot).name.size();
      if (!Enclosed(notBelow)) return false;
      // No need to wait on the stack: the operand is complete in the output.
      Emit(kNot);
      return true;
    }
    // A sign is part of a number only where a value is expected: 3 * -2 has the number -2, while
    // in 3 -2 the minus is read as an operator.
    if (IsDigit(c) || c == '+' || c == '-' || c == '.') return Number();
    if (c == '\'' || c == '"') return Text(c);
    return Function();
  }

  bool Number() {
    const std::size_t begin = at_++;
    while (IsDigit(At(at_)) || At(at_) == '.') ++at_;
    // In 1.AND.x the point belongs to the operator.
    const std::size_t last = at_ - 1;
    // For 1.AND.x the scan has taken 1. and `last` is at the point; .AND. is found there, so at_
    // goes back and the number is 1.
    for (const std::string_view name : {".AND.", ".OR.", ".NOT."})
      if (ToUpper(text_.substr(last, name.size())) == name) at_ = last;
    Emit(kNumberConstant);
    out_.f64le(c4atod(text_.data() + begin, static_cast<int>(at_ - begin)));
    return true;
  }

  bool Text(char quote) {
    const std::size_t begin = ++at_;
    // There is no escape: the next quote of the same kind ends the text, but the other kind may
    // stand inside.
    const std::size_t end = text_.find(quote, begin);
    if (end == text_.npos) return false;
    Emit(kTextConstant);
    Emit(static_cast<int>(end - begin));
    out_.bytes(text_.data() + begin, end - begin);
    at_ = end + 1;
    return true;
  }

  bool Function() {
    const std::size_t begin = at_;
    while (IsNameChar(At(at_))) ++at_;
    const std::size_t end = at_;
    SkipBlanks();
    if (end == begin || At(at_++) != '(') return false;
    // Names of more than three characters may be cut short, so PNTV finds PNTVAL; up to three must
    // match fully.
    const int function = e4lookup(text_.substr(begin), static_cast<int>(end - begin),
                                  kFirstOperation, kLastOperation);
    if (function < 0 || !(Entry(function).m_dwAttr & mode_)) return false;
    int arguments = 0;
    SkipBlanks();
    if (At(at_) == ')') {
      ++at_;
    } else {
      char next;
      do {
        // Each argument is enclosed, or its operators would flush those waiting before the
        // function.
        if (!Enclosed(kNothingBelow)) return false;
        ++arguments;
        SkipBlanks();
        next = At(at_++);
      } while (next == ':');
      if (next != ')') return false;
    }
    if (arguments != Entry(function).num_parms) return false;
    Emit(function);
    return true;
  }

  std::string_view text_;
  ByteWriter& out_;
  DWORD mode_;
  std::size_t at_ = 0;
  std::array<int, kMaxOperators> operators_;
  int used_ = 0;
};

// The variant of an operation that takes these argument types; -1 when there is none.
int VariantFor(int operation, const int* types) {
  // Types must match exactly, nothing is converted. For PNTVAL('2A5') > 3 the lookup gives 35, the
  // variant for texts; two numbers lead on to 36. The table's last entry, code -1, ends the walk.
  for (int i = operation; Entry(i).code == Entry(operation).code; ++i)
    if (std::equal(types, types + Entry(i).num_parms, Entry(i).type)) return i;
  return -1;
}
}  // namespace

int e4lookup(std::string_view text, int len, int first, int last) {
  const std::string_view word =
      len > 0 ? text.substr(0, static_cast<std::size_t>(len)) : text.substr(0, text.find(' '));
  const std::string name = ToUpper(word.substr(0, 15));
  for (int i = first; i <= last; ++i) {
    // The type entries have empty names, and every text starts with an empty one.
    const bool found = Entry(i).name.empty() ? false
                       : len <= 0            ? name.starts_with(Entry(i).name)
                       : word.size() <= 3    ? Entry(i).name == name
                                             : Entry(i).name.starts_with(name);
    if (found) return i;
  }
  return -1;
}

// Goes through the code as the evaluator would, but with a stack of types instead of values, and
// overwrites each operation's index with that of its variant. The code must begin behind the
// source text and end with -1.
int e4type_check(CCalEnv* env, BYTE* code, int len) {
  ByteReader reader(code, static_cast<std::size_t>(std::max(len, 0)));
  int types[kMaxValues];
  int used = 0;
  for (;;) {
    const std::size_t at = reader.pos();
    const int element = static_cast<int>(reader.u32le());
    int type = 0;
    if (!reader.ok()) return -1;
    if (element == -1) break;
    if (element == kTextConstant || element == kNumberConstant) {
      reader.skip(element == kNumberConstant ? sizeof(double) : reader.u32le());
      type = Entry(element).return_type;
    } else {
      if (element < kFirstOperation || element > kLastOperation) return -1;
      used -= Entry(element).num_parms;
      if (used < 0) return -1;
      const std::int32_t variant = VariantFor(element, types + used);
      if (variant < 0) return -1;
      std::memcpy(code + at, &variant, sizeof variant);
      type = Entry(variant).return_type;
    }
    // The evaluator has the same limit, so code that would need more values at once is refused
    // here already.
    if (used == kMaxValues) return -1;
    types[used++] = type;
  }
  if (used == 0) return -1;
  env->v4type = types[0];
  return 0;
}

int e4parse(CCalEnv* env, std::string_view text, std::vector<BYTE>* out, DWORD dwParse) {
  if (!env->m_blInitialized) return -1;
  text = text.substr(0, text.find('\0'));
  std::vector<BYTE>& space = env->v4eval_space;
  // Builds in the space that evaluations use, so the last result is lost.
  ByteWriter writer(space.data(), space.size());
  // The length includes the zero. The text 1 compiles to 26 bytes: 4 + 4 + 2 for the source, 4 + 8
  // for the number, 4 for the end.
  writer.u32le(kTextConstant).u32le(static_cast<DWORD>(text.size() + 1));
  writer.bytes(text.data(), text.size()).u8(0);
  const std::size_t begin = writer.size();
  if (!Parser(text, writer, dwParse).whole()) return -1;
  writer.u32le(static_cast<DWORD>(-1));
  if (!writer.ok()) return -1;
  if (e4type_check(env, space.data() + begin, static_cast<int>(writer.size() - begin)) != 0)
    return -1;
  out->assign(space.data(), space.data() + writer.size());
  return static_cast<int>(out->size());
}
