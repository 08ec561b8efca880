// Where the signals of a vehicle lie in its two data sets. Bytes that no run covers are skipped.
#include "drivers/rail/trdp/signals.h"

namespace trdp {
namespace {

constexpr Field kByte550[] = {
    {0, 7, 5, "(550bit2~0)"}, {3, 3, 3, "(550bit4~3)"}, {5, 7, 4, "(550(bit7~5))"}};
constexpr Field kFourPairs[] = {{0, 3, 4, nullptr, true},
                                {2, 3, 4, nullptr, true},
                                {4, 3, 4, nullptr, true},
                                {6, 3, 4, nullptr, true}};
constexpr Field kByte254[] = {{0, 0xFF, 14}};

// clang-format off
// The first data set, with its points from 0. Analogs 0 to 29, digitals 0 to 455.
constexpr Run kFirstFront[] = {
    {0, BE16, 2}, {4, BE32, 2}, {12, BITS, 13}, {28, BITS, 7}, {36, LE16, 3}, {42, BITS, 7},
    {50, LE16, 3}, {56, BITS, 9}, {65, LE16, 2}, {73, BITS, 13}, {86, LE16, 2}, {94, BITS, 4},
    {200, LE16, 3}, {206, BITS}, {207, U8}, {208, SLE16}, {210, U8, 2}, {212, SLE16}, {214, BITS},
    {225, LE16, 3}, {231, BITS}, {232, U8}, {233, LE16}, {235, U8, 2}, {237, LE16}, {239, BITS},
};
// 15 analogs and 72 digitals each.
constexpr Run kBlockOf32[] = {
    {0, U8}, {1, BITS, 6}, {7, U8}, {8, BITS}, {9, U8}, {10, LE16}, {12, U8, 2}, {14, LE16},
    {16, BITS}, {17, U8}, {18, LE16, 3}, {24, BITS}, {25, U8}, {26, LE16, 3},
};
// Analogs 90 to 170, digitals 744 to 1035.
constexpr Run kFirstMiddle[] = {
    {378, U8, 12}, {414, LE16, 2}, {418, U8}, {419, BITS}, {422, LE16, 2}, {426, U8},
    {427, BITS, 5}, {434, BITS}, {435, U8}, {436, BITS, 4}, {442, BITS}, {443, U8}, {444, BITS, 4},
    {450, BITS}, {451, U8}, {452, SM10}, {454, BITS}, {455, SM10}, {457, BITS, 4}, {461, U8},
    {462, SM10}, {464, BITS}, {465, SM10}, {467, BITS, 4}, {471, SM10}, {473, BITS}, {474, SM10},
    {476, BITS, 4}, {480, SM12, 2}, {484, BITS}, {486, BITS}, {488, BITS}, {490, U8, 12},
    {502, BE32}, {506, U8, 4}, {510, BE16, 3}, {516, U8}, {517, LE16, 2}, {521, U8}, {522, LE16, 2},
    {526, U8}, {527, LE16, 5}, {537, U8, 3}, {550, CHOICES, 1, kByte550}, {551, BE16, 13},
    {577, U8}, {578, BE16}, {580, U8},
};
// 3 analogs and 8 digitals each.
constexpr Run kBlockOf7[] = {
    {0, BITS}, {1, OFS, 3},
};
// Analogs 186 to 203, digitals 1076 to 2851. Analog 190 is the vehicle's id.
constexpr Run kFirstRear[] = {
    {700, U8}, {701, BITS, 5}, {706, U8}, {707, BITS, 8}, {715, U8}, {716, BITS}, {717, U8},
    {718, BITS, 36}, {754, BE16, 2}, {758, BITS, 4}, {762, LE16}, {764, LE32}, {768, LE16, 3},
    {774, POS1}, {778, POS2}, {782, BE32, 4}, {798, LE16}, {800, BITS, 168},
};
// Analogs 204 to 209.
constexpr Run kCity[] = {
    {968, U8, 6},
};

// The second data set, with its points from the end of the first. Analogs 0 to 81, digitals 0
// to 255.
constexpr Run kSecondFront[] = {
    {0, BE16}, {2, BITS, 3}, {5, U8, 4}, {9, CHOICES, 2, kFourPairs}, {11, BITS, 3}, {14, BE16, 2},
    {18, BITS, 2}, {20, BE16, 2}, {24, BITS, 4}, {28, LE16, 4}, {36, BITS, 10}, {46, BE16, 9},
    {64, U8}, {65, BITS, 3}, {68, U8}, {69, BITS, 3}, {72, U8, 16}, {88, BE16, 20}, {128, U8, 22},
};
// 2 analogs and 8 digitals each.
constexpr Run kBlockOf3[] = {
    {0, BITS}, {1, U8, 2},
};
// Analogs 104 to 214, digitals 344 to 735. Analog 163 is the vehicle's id.
constexpr Run kSecondRear[] = {
    {183, BITS, 10}, {193, U8, 12}, {205, BRAKE}, {206, BE16, 24}, {254, CHOICES, 1, kByte254},
    {255, BE16, 15}, {285, LE32, 4}, {301, LE16, 4}, {754, BE16, 2}, {758, BITS}, {765, BITS, 36},
    {801, BE16, 50},
};
// clang-format on

constexpr Stretch kFirst[] = {{kFirstFront},  {kBlockOf32, 250, 4, 32},
                              {kFirstMiddle}, {kBlockOf7, 581, 5, 7},
                              {kFirstRear},   {kCity}};
constexpr Stretch kSecond[] = {{kSecondFront}, {kBlockOf3, 150, 11, 3}, {kSecondRear}};

}  // namespace

constexpr Map kFirstSetWithCity = kFirst;
constexpr Map kFirstSet = kFirstSetWithCity.first(kFirstSetWithCity.size() - 1);
constexpr Map kSecondSet = kSecond;

}  // namespace trdp
