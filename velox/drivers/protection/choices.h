// Settings that are a choice travel as numbers, and the protection host shows words for them.
#pragma once

#include <span>
#include <string_view>

namespace protection {

struct SETTING_CHOICE {
  int Txt_Value;
  std::string_view Txt_String;
};

inline constexpr SETTING_CHOICE kChoices[] = {
    {24, "NO"},
    {25, "YES"},
    {12514, "Forward"},
    {12515, "Reverse"},
    {12516, "Non-Directional"},
    {12552, "Trip"},
    {12559, "Normal Inverse"},
    {12560, "Very Inverse"},
    {12561, "Extemely Inv."},
    {12700, "Alarm Only"},
    {12837, "Long Inverse"},
    {12839, "Cos"},
    {12840, "Sin"},
    {12998, "Vgnd or Ins"},
    {12999, "Vgnd and Ins"},
    {25120, "A-G"},
    {25121, "B-G"},
    {25122, "C-G"},
    {25123, "A-B"},
    {25124, "B-C"},
    {25125, "C-A"},
    {25600, "one of Vph-n<"},
    {25601, "all 3 Vph-n<"},
    {25602, "one of Vphph<"},
    {25603, "all 3 Vphph<"},
    {30889, "S before AR"},
    {30890, "S after AR"},
    {31070, "release"},
    {31071, "block"},
    {25387, "Va-n"},
    {25388, "Vb-n"},
    {25389, "Vc-n"},
    {25390, "Va-b"},
    {25391, "Vb-c"},
    {25392, "Vc-a"},
    {12886, "无影响"},
    {12885, "启动"},
};

// Those that 7SJ686 relays on a serial line have.
inline constexpr auto kSerialChoices = std::span(kChoices).first<29>();

}  // namespace protection
