// Requests that are more than a register and a count.
#include "drivers/modbus/families/relays/recordrequests.h"
#include "drivers/modbus/families/relays/relayrequests.h"
#include "unit/drivers/modbus/line.h"

namespace {

using Prepare = void (*)(MODBUSDEVDEF& device);

TEST(ModbusRequests, LookDifferentInEachFamily) {
  // Registers are decimal here and hexadecimal in the frames: 100 is 64, 110 is 6E, 120 is 78, 130
  // is 82, 140 is 8C, 150 is 96. The six entries of WAVECMD differ in register and count, so a
  // frame shows which entry was taken.
  const std::string requests =
      "1,YCCMD,3,100,2\r\n1,YAOXINCMD,3,100,2\r\n1,SOECMD,3,100,2\r\n1,PECMD,3,100,2,3,110,2\r\n"
      "1,GEEVENT,4,100,2\r\n"
      "1,WAVECMD,3,100,2,3,110,3,3,120,4,3,130,5,3,140,6,3,150,7\r\n"
      "2,LEDNO,1,2,1,1\r\n,,3,2,2,2\r\n,,17,2,3,1\r\n"
      "1,LEDYC,2,1,,2,1\r\n"
      "4,LEDDI,2,1,4\r\n";
  const struct {
    const char* model;
    MODBUSGROUP group;
    // Picks the entry within the group: PECMD has register 100 at index 0 and 110 at index 1.
    int index;
    // Given without the check sum, which Rtu adds below. Empty where the family has to send
    // nothing.
    const char* frame;
    // Sets the state of the device before it is asked, as some families choose the frame by it:
    // siemens_jufang reads register 7 without a setup, and register 100 at step 12.
    Prepare setup = nullptr;
    const char* file = "meter";
  } cases[] = {
      {"digipro", GROUP_AI, 0, "01 03 64 00 02 00"},
      {"dmc300", GROUP_AI, 0, "01 03 64 00 02 00"},
      {"pc104g", GROUP_DI, 0, ""},
      {"wa37", GROUP_AI, 0, "01 03 64 02"},
      {"asr240", GROUP_SOE, 0, "01 03 00 64"},
      {"rs301", GROUP_AI, 0, "01 03"},
      {"rs301", GROUP_DI, 0, "01 F1 00 64 00 02"},
      {"gepr500u", GROUP_PE, 0, "01 03"},
      {"pmk510", GROUP_PE, 0, ""},
      {"pmk510", GROUP_PE, 0, "01 03 06 0A 00 05",
       [](MODBUSDEVDEF& d) { d.own<PMK510EVENTS>().m_iReadPMK510Soe_Ptr = 2; }},
      {"siemens_jufang", GROUP_AI, 0, "01 03 00 07 00 01"},
      {"siemens_jufang", GROUP_AI, 0, "01 03 00 64 00 02",
       [](MODBUSDEVDEF& d) { d.own<JUFANGPARAM>().m_iJufangParamStep = 12; }},
      // LEDs 1 and 17 are green and lit, LED 3 is red; the panel's value is 12.5.
      {"siemens_led", GROUP_DI, 0, "01 03 00 64 00 02 04 00 02 00 02"},
      {"szly_mnp", GROUP_DI, 0, "01 03 00 64 00 02 04 00 0D 00 00"},
      {"szly_mnp", GROUP_AI, 0, "01 03 00 64 00 02 04 00 7D 00 00"},
      // Relays.
      {"abb", GROUP_SOE, 0, "01 03 07 06 00 02 00 00 00 01"},
      {"abb", GROUP_PE, 0, "01 03 07 06 00 0C 00 03 00 0B"},
      {"ge469", GROUP_GEEVENT, 0, "01 04 00 64 00 02"},
      {"epm5800m", GROUP_PE, 0, "01 03 10 00 00 79",
       [](MODBUSDEVDEF& d) {
         // 4096 is hex 1000 and 121 is hex 79: the frame takes both from here and not the 100 and
         // 2 of the template.
         d.followUps.m_iEPM5800MReadSoeAddr = 4096;
         d.followUps.m_iEPM5800MReadSoeNum = 121;
       }},
      {"gel90", GROUP_SOE, 0, "01 03 00 64 00 02"},
      {"gel90", GROUP_WAVE, 0, "01 10 00 6E 00 04 08 4F 53 43 37 2E 43 46 47",
       [](MODBUSDEVDEF& d) {
         // The eight bytes written are the text OSC7.CFG, with the 7 and the CFG given here. They
         // fill four registers from 110 on.
         d.own<GEWAVECFG>() = {7, 2, "CFG"};
       }},
      {"gef650", GROUP_PE, 1, "01 03 00 64 00 02"},
      {"sepam40", GROUP_WAVE, 0, "01 03 00 78 00 04",
       [](MODBUSDEVDEF& d) { d.own<MERLINGERINWAVECFG>().m_uReadStepFlag = 3; }},
      {"alstomp139", GROUP_SOE, 0, "01 03 04 00 00 01"},
      {"alstomp139", GROUP_SOE, 0, "",  // the relay answers function code 7 alone
       [](MODBUSDEVDEF& d) { d.own<DEVALSTOMCFG>().m_iEventFlag = 1; }},
      {"alstomp139", GROUP_WAVE, 0, "01 03 20 03 00 0E",
       [](MODBUSDEVDEF& d) {
         d.own<ALSTOMpx3xWAVECFG>() = {0x2000, 3, 0, 0, 2};
       }},
      {"alstomp139", GROUP_WAVE, 0, "01 06 04 00 10 00",
       [](MODBUSDEVDEF& d) { d.own<ALSTOMpx3xWAVECFG>().m_uReadStepFlag = 5; }},
      {"alstomp143", GROUP_PE, 0, "01 06 00 64 00 02"},
      {"alstomp143", GROUP_PE, 1, "01 03 00 6E 00 02"},
      {"alstomp143", GROUP_WAVE, 0, "01 06 00 6E 00 03",
       [](MODBUSDEVDEF& d) { d.own<ALSTOMpx4xWAVECFG>().m_uReadStepFlag = 1; }},
      {"alstomp143", GROUP_WAVE, 0, "01 03 00 82 00 FE",
       [](MODBUSDEVDEF& d) {
         // With these values register 130 is read, the fourth entry, but the count is the 254 (hex
         // FE) from here and not the template's 5.
         d.own<ALSTOMpx4xWAVECFG>() = {3, 254, 0};
       }},
      {"alstomp143", GROUP_WAVE, 0, "01 06 00 96 00 10",
       [](MODBUSDEVDEF& d) {
         d.own<ALSTOMpx4xWAVECFG>() = {5, 254, 0};
       }},
      {"alstomp143", GROUP_WAVE, 0, "01 03 00 8C 00 09",
       [](MODBUSDEVDEF& d) {
         d.own<ALSTOMpx4xWAVECFG>() = {4, 9, 0};
       },
       "noncompress"},
      {"alstomp143", GROUP_WAVE, 0, "01 06 00 96 00 20",
       [](MODBUSDEVDEF& d) {
         d.own<ALSTOMpx4xWAVECFG>() = {5, 9, 3};
       },
       "noncompress"},
      {"alstomp12x", GROUP_WAVE, 0, ""},
      {"alstomp12x", GROUP_WAVE, 0, "01 03 02 7A 00 04",  // record 3, channel 2
       [](MODBUSDEVDEF& d) {
         d.own<ALSTOMpx2xWAVECFG>() = {1, {0, 3}, 2, 0, 0, 0, 2};
       }},
      {"alstomp12x", GROUP_WAVE, 0, "01 03 01 FF 00 7D",
       [](MODBUSDEVDEF& d) { d.own<ALSTOMpx2xWAVECFG>() = {0, {}, 0, 1, 1, 125, 3}; }},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.model) + " group " + std::to_string(test.group) + ": " +
                 test.frame);
    // Records are read for a protection host; port 3 has points for panels.
    PortBench bench(
        {{.protocol = "MODBUS",
          .settings = MasterLine{.sequence = ""}.with({{.model = test.model, .file = test.file}})},
         {.protocol = "bypass"},
         {.protocol = "LRWORKSPROTECT", .settings = "1,1,1,end", .forwarding = true}},
        {{"inf/meter.inf", requests}, {"inf/noncompress.inf", requests}});
    // Points 0, 2 and 3 are the bits 1, 4 and 8: together 13, the 00 0D in the frame for szly_mnp.
    for (const int point : {0, 2, 3}) bench.setDigital(point, 1, 1);
    bench.setDigital(0, 1);  // no LED shows it
    // Sent in tenths by szly_mnp: 125, which is 00 7D in its frame.
    bench.setAnalog(0, 12.5f, 1);
    auto& port = *static_cast<MODBUSPORTPARAM*>(SioParam[0].ExtInfo);
    if (test.setup != nullptr) test.setup(port.devices[0]);
    // The sequence of the port is empty, so it asks nothing of its own accord and the frame found
    // below comes from this call. The setup has to be done by now, as the frame depends on it. The
    // result tells whether there was anything to ask.
    EXPECT_EQ(AskModbus(0, port, 0, test.group, 1, test.index), *test.frame != 0);
    bench.run(30ms);
    EXPECT_EQ(bench.sent(), *test.frame ? Rtu(test.frame) : "");
  }
}

}  // namespace
