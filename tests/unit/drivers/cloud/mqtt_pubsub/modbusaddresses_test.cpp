// The registers of a real Modbus port, as the clouds find them.
#include <gtest/gtest.h>

#include "config/config.h"
#include "drivers/cloud/mqtt_pubsub/fieldaddresses.h"
#include "support/portbench.h"

namespace {

using namespace pubsub;

TEST(ModbusAddresses, FollowTheTemplates) {
  const std::string device = ",,,1,,,,,,,,,,,,,,,,,meter,";
  {
    PortBench port{"MODBUS",
                   "0,0,ad,1,0,3,30,0,0,2,5" + device + "6" + device + "end",
                   {{"inf/meter.inf",
                     "1,YCCMD,3,100,3,4,200,2\n4,AIREG,f2,1,1,3\n1,YAOXINCMD,1,16,2,3,30,2\n"
                     "2,YSCMD,6,50,0\n,,6,51,0\n"}}};
    std::string units = "2,4,0,0,0,0,0,4,0,0,0,0,0,Feeder,,,,Pump,,,,end";
    int item = 0, section = SECTION_DEVICES;
    ReadRtuConfig(0, units.data(), &item, &section);
    const auto place = [](int point, PNT_KIND kind) -> std::string {
      const auto at = get_modbus_devicename_and_fun(0, point, kind);
      if (!at) return "none";
      return at->devname + " " + std::to_string(at->unit) + " " + std::to_string(at->area) + " " +
             std::to_string(at->address);
    };
    EXPECT_EQ(place(1, PNT_AI), "Feeder 5 3 102");
    EXPECT_EQ(place(3, PNT_AI), "Feeder 5 4 201");
    EXPECT_EQ(place(4, PNT_AI), "Pump 6 3 100");
    EXPECT_EQ(place(8, PNT_AI), "none");
    EXPECT_EQ(place(1, PNT_DI), "Feeder 5 1 17");
    EXPECT_EQ(place(18, PNT_DI), "Feeder 5 3 31");

    EXPECT_EQ(get_modbus_yspoint_by_regaddr(0, 6, 51), 3);
    EXPECT_EQ(get_modbus_yspoint_by_regaddr(0, 7, 51), std::nullopt);
    EXPECT_EQ(get_yspoint_by_addr(0, 6, 51), std::nullopt);  // it is no PLC
    EXPECT_EQ(find_modbus_device_yspnt("Pump", 51).value().number, 1);
    EXPECT_FALSE(find_modbus_device_yspnt("Fan", 51));
  }
  EXPECT_EQ(get_modbus_yspoint_by_regaddr(0, 6, 51), std::nullopt);
}

}  // namespace
