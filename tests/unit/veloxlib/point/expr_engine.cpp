/*
 * Checks the expression language in which forwarded points are computed from collected ones. A
 * text is parsed into code, which is then evaluated against the tables that SioParam points to,
 * and the result comes back as raw bytes in the environment with a code for its type. The fixture
 * builds a few small point tables and turns each result into a string, so that one table of cases
 * can cover numbers, truth values, texts and failures. Later tests cover the limits on nesting and
 * pending values, the permission flags, and damaged code. A last, separate test copies a single
 * attribute out of a record.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <cstring>
#include <random>
#include <string>

#include "point/expressions/cal_env.h"
#include "point/expressions/cal_points.h"
#include "records/state.h"

namespace {

class Expressions : public ::testing::Test {
 protected:
  // Port 3 collects: analog, digital and counter points.
  Expressions() {
    // SioParam is global and will point to members of this fixture, so it is reset here and again
    // in the destructor.
    ResetSharedState();
    d4init(&env_);
    database_.calAllPortParam = SioParam;
    MaxPortNum = 6;
    env_.prtdb_handle = &database_;
    device_.AiPtr = ai_, device_.AiNum = 2;
    device_.DiPtr = di_, device_.DiNum = 2;
    device_.PiPtr = pi_, device_.PiNum = 1;
    ai_[1].EuValue = 230.5F;
    di_[0].Status = 1;
    di_[1].Status = 2;
    pi_[0].EuValue = 70;
    for (AI_DEF& point : ai_) point.AiState = 1;
    for (DI_DEF& point : di_) point.DiState = 1;
    pi_[0].PiState = 1;
    // Texts count ports and points from 1: '3A2' is SioParam[2] and ai_[1], hence 230.5.
    SioParam[2].m_psVelox = &device_;
    SioParam[5].m_psVelox = &secondLine_;
    // Index 5 has no points of its own but names port 2 as its master, so '6A2' finds the same
    // 230.5 as '3A2'.
    SioParam[5].MasterPort = SioParam[2].MasterPort = 2;
    forwarding_.PortType = PORT_FORWARDING;
    forwarding_.AiPtr = ai_, forwarding_.AiNum = 2;
    // It has the same analog table as the device, so '4A2' can fail only because the port
    // forwards.
    SioParam[3].m_psVelox = &forwarding_;
  }
  ~Expressions() override { ResetSharedState(); }

  std::string Result(std::string_view text) {
    const int code = eval_exp(&env_, text, kForwardingExec);
    const BYTE* result = env_.pexp_result;
    // A text result is taken by its length in v4length, not up to a terminating zero.
    if (code == E4_RESULT_TEXT)
      return "'" + std::string(reinterpret_cast<const char*>(result), env_.v4length) + "'";
    if (code == E4_RESULT_LOGICAL) {
      // The result is a byte buffer, so values are copied out rather than read through a cast
      // pointer, which could be misaligned.
      std::int32_t value;
      std::memcpy(&value, result, sizeof value);
      return value == 1 ? "true" : value == 0 ? "false" : "neither true nor false";
    }
    if (code != E4_RESULT_NUMBER) return "fails";
    double value;
    std::memcpy(&value, result, sizeof value);
    char text32[32];
    std::snprintf(text32, sizeof text32, "%g", value);
    return text32;
  }

  CCalEnv env_;
  proc_stndef_t database_{};
  SIO_PARAM_VELOX_DEF device_{}, secondLine_{}, forwarding_{};
  AI_DEF ai_[2]{};
  DI_DEF di_[2]{};
  PI_DEF pi_[1]{};
};

TEST_F(Expressions, Results) {
  // Some rules differ from common arithmetic. The power operator squares repeatedly: 2 ^ 3 goes 2,
  // 4, 16, 256, and 2 ^ 0.5 still squares once. A base of zero or less gives -1, and division by
  // zero gives 0. Texts are compared over the length of the right one, so 'ABC' = 'AB' is true but
  // not the reverse. Minus between texts moves the trailing spaces of the left one to the end. A
  // leading .NOT. reaches over a following .OR.: not (true or true) is false.
  const std::pair<const char*, const char*> cases[] = {
      // Arithmetic.
      {"1 + 2 * 3", "7"},
      {"8 - 3 - 2", "3"},
      {"(1 + 2) * 3", "9"},
      {"10 / 0", "0"},
      {" 7/2 ", "3.5"},
      {"2 ^ 3", "256"},
      {"2 ** 1", "4"},
      {"2 ^ 0.5", "4"},
      {"5 ^ 0", "5"},
      {"0 ^ 2", "-1"},
      {"-2 ^ 2", "-1"},
      {"1 ^ 99999999999999", "1"},
      {"0.5 ^ 99999999999999", "0"},
      // Literals.
      {"-5", "-5"},
      {"- 5", "fails"},
      {"1.2.3", "1.2"},
      {"5-3", "2"},
      {"+-5", "-5"},
      {".5", "0.5"},
      {"\"it's\"", "'it's'"},
      {"''", "''"},
      {"'open", "fails"},
      // Truth.
      {"(1 <> 2) .OR. (2 <> 1)", "true"},
      {"(1 < 2) .OR. (2 > 1)", "true"},
      {"(1 <> 2) = (2 < 1)", "false"},
      {"1 # 2", "true"},
      {"1 < 2 .and. 2 <= 2 .AND. 3 >= 4", "false"},
      {"1=1.AND.2=2", "true"},
      {".NOT. 1 > 2 .AND. 3 > 2", "true"},
      {".NOT. 1 = 1 .OR. 1 = 1", "false"},
      {"1 = 2 .AND. .NOT. 1 = 2", "false"},
      {"1 = 1 .AND. .NOT. 1 = 2 .AND. 1 = 2", "false"},
      // Texts.
      {"'ABC' = 'AB'", "true"},
      {"'AB' = 'ABC'", "false"},
      {"'AB' < 'AC'", "true"},
      {"'AB ' - 'CD'", "'ABCD '"},
      {"'  ' - 'CD' - ''", "'CD  '"},
      // Choice.
      {"IIF(1 > 2 : 'A' : 'B')", "'B'"},
      {"iif(1 < 2 : 5 : 1000)", "5"},
      {"IIF(1 = 1 : 1 = 2 : 1 = 1)", "false"},
      {"IIF(1 > 2 : 1 : 'B')", "fails"},
      {"IIF(1 : 2 : 3)", "fails"},
      {"IIF(1 > 2 : 1)", "fails"},
      // What closes nothing ends the expression.
      {"1 + 2) anything", "3"},
      {"(1 + 2", "fails"},
      {"", "fails"},
      {"1 +", "fails"},
      {"1 & 2", "fails"},
      {"name", "fails"},
      {"1 + 'A'", "fails"},
      // Points.
      {"PNTVAL('3A2') * 2", "461"},
      {"PNTVAL('3a2')", "230.5"},
      {"PNTVAL('6A2')", "230.5"},
      {"PNTV('3D2')", "2"},
      {"PNTVAL('3P1') - PNTVAL('3Y1')", "0"},
      {"PNTCHG('3A2')", "230.5"},
      {"PNTSET('3D1')", "1"},
      {"SETVAL('3D1' : 0.25)", "0.25"},
      {"PNT('3A2')", "fails"},
      {"PNTVALX('3A2')", "fails"},
      {"PNTVAL('3A2', 1)", "fails"},
      {"PNTVAL()", "fails"},
      // References without a value fail the whole.
      {"1 + PNTVAL('3A3')", "fails"},
      {"PNTVAL('3A0')", "fails"},
      {"PNTVAL('A2')", "fails"},
      {"PNTVAL('0A2')", "fails"},
      {"PNTVAL('3A')", "fails"},
      {"PNTVAL('32')", "fails"},
      {"PNTVAL('3AD2')", "fails"},
      {"PNTVAL('3 A2')", "fails"},
      {"PNTVAL('3Q1')", "fails"},
      {"PNTVAL('3N1')", "fails"},
      {"PNTVAL('000000000003A2')", "230.5"},
      {"PNTVAL('00000000000003A2')", "fails"},
      {"PNTVAL('3A99999999999')", "fails"},
      {"PNTVAL('4A2')", "fails"},
      {"PNTVAL('5A2')", "fails"},
      {"PNTVAL('162A2')", "fails"},
      {"PNTCHG('3X3')", "fails"},
      {"IIF(PNTVAL('3D9') = 1 : 1 : 2)", "fails"},
  };
  for (const auto& [text, result] : cases) EXPECT_EQ(Result(text), result) << text;
}

TEST_F(Expressions, NotANumberEqualsNothing) {
  ai_[0].EuValue = NAN;
  // NaN comes from the point itself here, so the comparison has to follow the rule that NaN is
  // unequal to everything.
  EXPECT_EQ(Result("PNTVAL('3A1') = 5"), "false");
  EXPECT_EQ(Result("PNTVAL('3A1') <> 5"), "true");
}

TEST_F(Expressions, PntchgTellsAChangeAndToWhat) {
  // Without the Alter flag the answer is -1, which no status can be mistaken for. With it the
  // answer is 1 for status 1 and 0 for another, such as the 2 of point 3D2.
  EXPECT_EQ(Result("PNTCHG('3D1')"), "-1");
  di_[0].Alter = di_[1].Alter = 1;
  EXPECT_EQ(Result("PNTCHG('3D1')"), "1");
  EXPECT_EQ(Result("PNTCHG('3D2')"), "0") << "changed, but not to 1";
}

TEST_F(Expressions, NestingAndPendingValuesAreBounded) {
  const auto nested = [](int depth) {
    return std::string(depth, '(') + "1" + std::string(depth, ')');
  };
  EXPECT_EQ(Result(nested(128)), "1");
  EXPECT_EQ(Result(nested(129)), "fails");
  std::string nots;
  for (int i = 0; i < 1000; ++i) nots += ".NOT.";
  // Each .NOT. waits for its operand, so a long row of them needs a limit just as brackets do.
  EXPECT_EQ(Result(nots + "1=1"), "fails");
  // 1+(1+(1+ ... holds one more value at every step.
  const auto pending = [](int values) {
    std::string text;
    for (int i = 1; i < values; ++i) text += "1+(";
    return text + "1" + std::string(values - 1, ')');
  };
  // pending(3) is 1+(1+(1)), which gives 3. At 62 values the brackets are only 61 deep, far from
  // the limit of 128, so it is the store of values that runs out at 63.
  EXPECT_EQ(Result(pending(62)), "62");
  EXPECT_EQ(Result(pending(63)), "fails");
}

TEST_F(Expressions, NothingWorksBeforeStartUp) {
  CCalEnv fresh;
  std::vector<BYTE> out;
  // This environment never went through d4init, so even a plain number can't be parsed.
  EXPECT_EQ(e4parse(&fresh, "1", &out, kForwardingParse), -1);
  EXPECT_EQ(eval_exp(&env_, "1", 0x100), E4_FAILED);
  // Parsed for one part of the process, but not allowed in another.
  ASSERT_GT(e4parse(&env_, "PNTSET('3D1')", &out, kForwardingParse), 0);
  // The permission is checked again when code runs, since compiled code may reach a part of the
  // process that didn't parse it.
  EXPECT_EQ(eval_compiled_exp(&env_, out.data(), static_cast<int>(out.size()), 0x20), E4_FAILED);
}

// Texts made of the language's own pieces, and compiled code with damaged bytes, as the
// sanitizers watch.
TEST_F(Expressions, HostileTextsAndCodeStayInTheirSpace) {
  const char* const pieces[] = {
      "(",     ")",     ":",    "'",    "\"",      "'3A2'",   "'3D1'",   "1",   "2.5",  "-",
      "+",     "*",     "/",    "^",    "**",      "<>",      ">=",      "=",   " ",    ".",
      ".NOT.", ".AND.", ".OR.", "IIF(", "PNTVAL(", "PNTCHG(", "SETVAL(", "IIF", "\xB5", "1=1"};
  // A fixed seed makes a failing round repeatable.
  std::mt19937 random(7);
  std::vector<BYTE> compiled;
  int parsed = 0;
  for (int round = 0; round < 60000; ++round) {
    std::string text;
    for (unsigned i = random() % 12 + 1; i > 0; --i) text += pieces[random() % std::size(pieces)];
    if (e4parse(&env_, text, &compiled, kForwardingParse) < 0) continue;
    ++parsed;
    for (int damage = 0; damage < 8; ++damage) {
      // Up to three bytes are cut from the end and up to three others overwritten, mostly with
      // values below 60.
      std::vector<BYTE> code(compiled.begin(), compiled.end() - random() % 4);
      for (unsigned i = random() % 4; i > 0; --i)
        code[random() % code.size()] = static_cast<BYTE>(random() % 3 ? random() % 60 : random());
      // Spare capacity would hide a read just behind the code from the address sanitizer.
      code.shrink_to_fit();
      // The results don't matter: the code may fail or give nonsense, as long as it stays within
      // its memory.
      eval_compiled_exp(&env_, code.data(), static_cast<int>(code.size()), kForwardingExec);
      e4type_check(&env_, code.data(), static_cast<int>(code.size()));
    }
  }
  // Without this the test could pass although hardly any text had got as far as the damage.
  EXPECT_GT(parsed, 500);
}

TEST(AttributeTable, CopiesOneAttribute) {
  // The attribute starts at offset 2 and is 3 bytes long, which is "cde" in the record below.
  const attrattr_t table[] = {{"value", 0, 2, 3}};
  const char record[] = "abcdefg";
  char copy[4] = "";
  int length = 2;
  EXPECT_EQ(read_attr(record, table, 0, copy, &length), RTDB_NO_ROOM);
  // Without a target the call only tells the length, so a caller can ask first and then bring
  // enough room.
  EXPECT_EQ(read_attr(record, table, 0, nullptr, &length), RTDB_OK);
  EXPECT_EQ(length, 3);
  EXPECT_EQ(read_attr(record, table, 0, copy, &length), RTDB_OK);
  EXPECT_STREQ(copy, "cde");
  EXPECT_EQ(read_attr(record, table, 0, copy, nullptr), RTDB_MISSING_ARGUMENT);
}
}  // namespace
