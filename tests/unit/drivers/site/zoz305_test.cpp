/*
 * Plays instruments that share one line and answer in text, and checks which answers a ZOZ305 port
 * takes. An answer has to come from the instrument that was asked, and each one has 14 analog
 * points and a digital one that tells whether it is heard.
 */
#include <gtest/gtest.h>

#include "unit/drivers/site/line.h"

TEST(Zoz305, AnInstrumentFillsOnlyItsOwnPointsAndOnlyWhenAsked) {
  PortBench port{"ZOZ305", "1,1,,,2,5,11,end"};
  EXPECT_EQ(Next(port), "35 52 30 0D 0A");
  // Neither the answer of instrument 11 nor one behind 600 blanks ends the request to instrument
  // 5.
  port.receive(Ascii("BR0,T=9C\r\n" + std::string(600, ' ') + "5R0,T=9C\r\n"));
  EXPECT_EQ(Next(port, 0, 500ms), "");
  std::string line = "5R0,T=21.5C,nothing";
  // A value goes by its place in the line: k=13 is in place 13, the last. k=14 and k=15 would fall
  // into the next instrument's points and are dropped.
  for (int i = 2; i < 16; ++i) line += ",k=" + std::to_string(i) + "u";
  port.receive(Ascii(line + "\r"));
  port.receive(Ascii("\n"));
  EXPECT_EQ(port.analog(0), 21.5f);
  EXPECT_EQ(port.ai(1).AiState, 1);
  EXPECT_EQ(port.analog(13), 13);
  EXPECT_EQ(port.ai(14).AiState, 0);

  // Instrument 11 is asked as B but answers as 11.
  EXPECT_EQ(Next(port), "42 52 30 0D 0A");
  port.run(20s);
  for (int i = 0; i < 5; ++i) {
    port.sent();
    if (Next(port).starts_with("42")) port.receive(Ascii("11R0,T=7C\r\n"));
  }
  port.run(10s);
  EXPECT_EQ(port.ai(0).AiState + port.digital(0), 0);
  EXPECT_EQ(port.analog(14), 7);
  EXPECT_EQ(port.ai(14).AiState + port.digital(1), 2);
}

// The next instrument would be asked while this one answers.
TEST(Zoz305, TheRequestsCopyIsNoAnswerAndMayHaveNoiseBeforeIt) {
  PortBench port{"ZOZ305", "1,1,,,2,5,6,end"};
  EXPECT_EQ(Next(port), "35 52 30 0D 0A");
  port.receive("00 35 52 30 0D 0A");
  EXPECT_EQ(Next(port, 0, 500ms), "");
}

// With an answer time of 1 s.
TEST(Zoz305, TwoThatAnswerALittleLateAreBothHeard) {
  PortBench port{"ZOZ305", "1,1,,10,2,5,6,end"};
  std::string late;
  for (int i = 0; i < 40; ++i) {
    const std::string asked = Next(port, 0, 2s);
    port.run(20ms);
    // This answers the request of the turn before, 20 ms after the next one has left. The value is
    // the address, so an answer given to the wrong instrument would show.
    if (!late.empty()) port.receive(Ascii(late + "R0,T=" + late + "C\r\n"));
    late = asked.starts_with("35") ? "5" : "6";
  }
  EXPECT_EQ(std::vector({port.digital(0), port.digital(1)}), std::vector({1, 1}));
  EXPECT_EQ(port.ai(0).AiState * port.analog(0), 5);
  EXPECT_EQ(port.ai(14).AiState * port.analog(14), 6);
}
