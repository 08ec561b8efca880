/*
 * Checks a pair of relays that encrypt Modbus between a master and its slaves, DEMO1 at the
 * slaves' end and DEMO2 at the master's, and the cipher library below them. On each end, port 0 is
 * the collecting side and port 1 the forwarding one, so ciphertext runs on port 1 of DEMO1 and on
 * port 0 of DEMO2. A key needs three messages in order: offer 01, answer 02 and confirmation 03.
 * Until then no request passes, and a message out of turn ends the agreement.
 */
#include <gtest/gtest.h>

#include <deque>
#include <sstream>

#include "drivers/site/demo/bresklib/breskencrypt.h"
#include "unit/drivers/site/line.h"

namespace {

std::vector<BenchPort> End(const char* protocol) {
  return {{.protocol = protocol, .settings = "0,0,0,end", .retry = 2},
          {.protocol = protocol, .settings = "0,0,0,end", .forwarding = true, .retry = 2}};
}

// These are 24 bytes. Together with the four of the message number they make the 1C, or 28, in the
// header. The fourth byte, 0F, masks requests and the eighth, F0, masks replies.
const std::string kTerms =
    " 00 00 00 0F 00 00 00 F0 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F 10";
const std::string kRenegotiate = "FF FF 02 AA AA 5F 1F";

TEST(CipherRelay, SlavesHearOnlyGoodRequestsUnderAnAgreedKey) {
  PortBench end{End("DEMO1")};
  // Under the key this reads 01 06 00 01 00 02, since 0F 0E 0F 0D XOR 0F is 00 01 00 02. Before
  // the agreement the same frame only brings a call to renegotiate.
  const std::string write = Crc("01 06 0F 0E 0F 0D");
  end.receive(write, 1);
  EXPECT_EQ(Next(end, 1), kRenegotiate);
  end.receive(Crc("FF FE 1C 00 00 00 01" + kTerms), 1);
  EXPECT_EQ(Next(end, 1), Crc("FE FF 1C 00 00 00 02" + kTerms));
  end.receive(Crc("FF FE 1C 00 00 00 03" + kTerms), 1);
  end.receive("01 06 0F 0E 0F 0D 00 00", 1);
  EXPECT_EQ(end.sent(0), "");
  end.receive(write, 1);
  EXPECT_EQ(end.sent(0), Crc("01 06 00 01 00 02"));
  end.receive(Crc("01 06 00 01 00 02") + " " + Crc("01 83 02") + " 01 03 02 00 00 00 00");
  // The byte behind the function code stays as it is, and the others are masked with F0: 00 01 00
  // 02 becomes 00 F1 F0 F2. The third reply has a wrong CRC and is dropped.
  EXPECT_EQ(end.sent(1), Crc("01 06 00 F1 F0 F2") + " | " + Crc("01 83 02"));

  // Registers that happen to hold a frame don't end the reply that brings them; noise doesn't last.
  end.run(200ms);
  const std::string reply = Crc("01 03 06 " + Crc("01 83 02") + " 00");
  // 23 characters are eight bytes, so the first part stops right where the embedded frame ends.
  // Behind the rest, 01 03 F0 announces 240 bytes that never come, and the exception after it must
  // still get out within 200 ms.
  end.receive(reply.substr(0, 23));
  end.receive(reply.substr(24) + " 01 03 F0 " + Crc("01 83 02"));
  EXPECT_EQ(FromHex(end.sent(1)).size(), 11U);
  EXPECT_EQ(Next(end, 1, 200ms), Crc("01 83 02"));

  end.receive(Crc("FF FE 1C 00 00 00 03" + kTerms), 1);  // out of turn: the key is gone
  end.receive(write, 1);
  EXPECT_EQ(end.sent(0), "");
  EXPECT_EQ(Next(end, 1), kRenegotiate);
}

TEST(CipherRelay, TheMastersEndOffersUntilItIsAnswered) {
  PortBench end{End("DEMO2")};
  const std::string read = Crc("01 03 00 00 00 01"), reply = Crc("01 03 02 00 00");
  const std::string first = Next(end);
  end.receive(read, 1);
  end.receive(reply);
  EXPECT_EQ(end.sent(1), "");
  const std::string offer = Next(end, 0, 5100ms);
  ASSERT_TRUE(offer.starts_with("FF FE 1C 00 00 00 01"));
  EXPECT_NE(offer, first);
  // The first 20 characters are the seven header bytes, and the next 72 are the 24 bytes of the
  // terms. Each new offer has new terms, so the answer must repeat the latest.
  const std::string terms = offer.substr(20, 72);
  end.receive(Crc("FE FF 1C 00 00 00 02" + terms));
  end.run(12s);
  EXPECT_EQ(end.sent(), Crc("FF FE 1C 00 00 00 03" + terms));  // once

  // Only the read passes. The request with function 08 is also eight bytes long, so the length
  // alone doesn't tell them apart; the last data byte does, being 1 under the mask.
  end.receive(Crc("01 10 00 00 00 01 02 00 07") + " " + Crc("01 08 00 00 00 00") + " " + read, 1);
  const std::vector<BYTE> relayed = FromHex(end.sent());
  ASSERT_EQ(relayed.size(), 8U);
  EXPECT_EQ(relayed[5], FromHex(terms)[3] ^ 1);
  end.receive(kRenegotiate + " " + reply);
  EXPECT_EQ(end.sent(1), "");
  EXPECT_TRUE(Next(end, 0, 100ms).starts_with("FF FE 1C 00 00 00 01"));
}

TEST(CipherRelay, AKeyIsAgreedOverASlowLink) {
  std::vector<BenchPort> ports = End("DEMO2");
  for (const BenchPort& port : End("DEMO1")) ports.push_back(port);
  for (BenchPort& port : ports) port.retryTime = 0.5;
  PortBench both{ports};
  // Ports 0 and 3 face each other, 0.3 s apart. The master on port 1 asks every second.
  std::deque<std::tuple<int, int, std::string>> link;
  int heard = 0;
  // A step is 10 ms, so a frame sent now arrives 30 steps, or 0.3 s, later. A round trip of 0.6 s
  // exceeds the retry time of 0.5 s, and a relay that started afresh at each retry would never
  // agree. In 20 s the master asks 20 times, and half must reach the slaves.
  for (int time = 0; time < 2000; ++time) {
    both.run(10ms);
    for (const auto& [from, to] : {std::pair{0, 3}, {3, 0}}) {
      std::stringstream sent(both.sent(from));
      for (std::string frame; std::getline(sent, frame, '|');)
        link.emplace_back(time + 30, to, frame);
    }
    for (; !link.empty() && std::get<0>(link.front()) <= time; link.pop_front())
      both.receive(std::get<2>(link.front()), std::get<1>(link.front()));
    if (time % 100 == 0) both.receive(Crc("01 03 00 00 00 01"), 1);
    if (both.sent(2) == Crc("01 03 00 00 00 01")) ++heard;
  }
  EXPECT_GE(heard, 10);
}

TEST(Cipher, BadArgumentsAreRefusedAndScramblingIsUndone) {
  BYTE text[29] = "twenty-eight bytes of a text";
  void* record = nullptr;
  int length = 0;
  // 29 bytes are refused where a message holds 28, and so are the indexes 256 and -1 below.
  EXPECT_EQ(bresk_cipher_set_negotiate_data(0, text, 29, &record, &length), 1022);
  EXPECT_EQ(bresk_cipher_get_negotiate_data(256, &record, &length), 1022);
  EXPECT_EQ(bresk_cipher_is_ready(-1, &length), 1022);
  // Both calls work in place on 28 bytes and leave the closing null alone, which the comparison as
  // a string needs.
  NADataEncrypt(text, 28);
  EXPECT_NE(text[0], 't');
  NADataDecrypt(text, 28);
  EXPECT_STREQ(reinterpret_cast<char*>(text), "twenty-eight bytes of a text");
}

}  // namespace
