#include "drivers/protection/lrworksprotect/recordskept.h"

#include <gtest/gtest.h>

#include <cstring>

#include "base/bytes.h"
#include "driverkit/messages/protectmsg.h"

namespace {

using Place = kit::ProtectMessage::Place;

// A relay sends "a.cfg", "a.dat"; F first, M in the middle, L last, O the only frame.
RTUMSG Frame(const std::string& frame, std::size_t rows = 0) {
  RTUMSG message{.MsgType = kProtectToHost};
  const std::string name = frame.substr(0, frame.find(' '));
  constexpr std::pair<char, BYTE> kPlaces[] = {
      {'F', Place::kFirst}, {'M', Place::kMiddle}, {'L', Place::kLast}, {'O', Place::kOnly}};
  const auto* place = std::ranges::find(kPlaces, frame.back(), &std::pair<char, BYTE>::first);
  const PROTECTCONTENTHEAD head{kNoProtectCommand, 17, 0xFF, 0xFF, PROTECT_RECORD, 0};
  ByteWriter out(message.MsgData, sizeof message.MsgData);
  out.u32le(PROTECT_DATA).u32le(0).u32le(0).bytes(&head, sizeof head);
  out.u8(1).u8(place->second).u8(0).u8(static_cast<BYTE>(name.size() + 1));
  out.bytes(name.data(), name.size()).u8(0);
  message.MsgLen = static_cast<DWORD>(out.size() + rows);
  return message;
}

// What leaves again, without what each file's name has in common.
std::string Again(RecordsKept& records) {
  std::string text;
  while (const std::vector<BYTE>* frame = records.next()) {
    const BYTE* body = frame->data() + offsetof(RTUMSG, MsgData) + 12 + sizeof(PROTECTCONTENTHEAD);
    text += std::string(reinterpret_cast<const char*>(body + 4), body[3] - 1U) + ' ';
  }
  return text;
}

// "|" ends the connection, and "-" gives the host the time to get all that has left.
TEST(RecordsKept, BeginAnewUntilTheHostHasThem) {
  const struct {
    std::vector<std::string> frames;
    const char* again;
  } cases[] = {
      {{"a.cfg L", "a.dat F", "|", "a.dat L"}, "a.cfg a.dat a.dat "},
      {{"a.cfg F", "-", "a.cfg L", "a.dat F", "-", "|"}, "a.cfg a.cfg a.dat "},
      {{"a.cfg L", "a.dat F", "a.dat L", "|"}, "a.cfg a.dat a.dat "},
      {{"a.cfg L", "a.dat F", "a.dat L", "-", "|"}, ""},
      {{"a.cfg L", "a.dat O", "-", "|"}, ""},
      {{"a F", "a L", "-", "|"}, ""},  // some relays have one file
      // The relay reads it out once more, or the next one.
      {{"a.cfg F", "a.cfg F", "a.cfg L", "|"}, "a.cfg a.cfg "},
      {{"a.cfg L", "a.dat F", "a.cfg L", "a.dat F", "|"}, "a.cfg a.dat "},
      {{"a.cfg L", "a.dat F", "|", "b.cfg L", "b.dat F"}, "b.cfg b.dat "},
      {{"a.cfg L", "a.dat O", "|", "b.cfg L", "b.dat F"}, "a.cfg a.dat b.cfg b.dat "},
  };
  for (const auto& one : cases) {
    RecordsKept records;
    bool there = true;
    for (const std::string& frame : one.frames) {
      if (frame == "|") {
        records.beginAnew();
        there = false;
      } else if (frame == "-") {
        records.forget(true);
      } else {
        EXPECT_EQ(records.take(Frame(frame), there), !there) << frame;
      }
    }
    EXPECT_EQ(Again(records), one.again) << testing::PrintToString(one.frames);
    EXPECT_FALSE(records.take(Frame("c.cfg L"), true));
  }
}

// It leaves all the same, but nobody gets its end without its beginning.
TEST(RecordsKept, OneThatIsTooLongIsToldOnOneConnectionOnly) {
  RecordsKept records;
  records.take(Frame("a.cfg L"), true);
  for (int i = 0; i < 2000; ++i) ASSERT_FALSE(records.take(Frame("a.dat M", 16000), true));
  records.beginAnew();
  EXPECT_TRUE(records.take(Frame("a.dat L"), true));
  EXPECT_EQ(Again(records), "");
  EXPECT_FALSE(records.take(Frame("b.cfg L"), true));
}

}  // namespace
