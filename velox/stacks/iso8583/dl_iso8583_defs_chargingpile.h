// The layouts of the charging piles' messages. Each is the general one but for a few fields.
#pragma once

#include <initializer_list>

#include "stacks/iso8583/dl_iso8583.h"

namespace iso8583 {

struct Change {
  std::size_t number;
  DL_ISO8583_FIELD_DEF def;
};

constexpr DL_ISO8583_HANDLER Changed(DL_ISO8583_HANDLER layout,
                                     std::initializer_list<Change> changes) {
  for (const Change& change : changes) layout[change.number] = change.def;
  return layout;
}

// Type, length, and the digits of a length prefix.
// clang-format off
inline constexpr DL_ISO8583_HANDLER kChargingPile{{
    /*  0 */ {4, 4},       {10, 8},      {4, 2},       {4, 32},      {4, 32},
    /*  5 */ {4, 2},       {4, 2},       {0, 2},       {0, 8},       {0, 8},
    /* 10 */ {0, 8},       {0, 6},       {0, 12},      {0, 4},       {0, 4},
    /* 15 */ {0, 6},       {0, 4},       {0, 4},       {0, 4},       {0, 3},
    /* 20 */ {0, 3},       {0, 3},       {4, 12},      {0, 3},       {0, 3},
    /* 25 */ {0, 4},       {0, 4},       {0, 1},       {0, 6},       {0, 3},
    /* 30 */ {0, 24},      {5, 99, 2},   {4, 2, 2},    {0, 2, 2},    {5, 999, 3},
    /* 35 */ {4, 8},       {4, 8},       {4, 2},       {4, 2},       {4, 2},
    /* 40 */ {4, 2},       {4, 12},      {4, 12},      {5, 99, 2},   {5, 99, 2},
    /* 45 */ {5, 76, 2},   {5, 204, 3},  {5, 999, 3},  {5, 999, 3},  {4, 3},
    /* 50 */ {4, 3},       {4, 3},       {8, 8},       {8, 48, 2},   {5, 120, 3},
    /* 55 */ {8, 255, 3},  {0, 35, 2},   {0, 3},       {0, 11, 2},   {5, 999, 3},
    /* 60 */ {5, 999, 3},  {4, 14},      {4, 16, 3},   {4, 16},
}};

inline constexpr DL_ISO8583_HANDLER kHeartBeat = Changed(kChargingPile, {
    {3, {0, 2}},        {4, {0, 16}},       {5, {0, 3}},        {6, {0, 8}},
    {7, {0, 14}},       {8, {0, 14}},       {9, {0, 14}},       {11, {0, 20}},
    {33, {4, 2}},       {35, {5, 999, 3}},  {37, {4, 8}},       {52, {4, 20}},
    {53, {4, 2}},       {62, {4, 14}},
});

inline constexpr DL_ISO8583_HANDLER kCheckIn = Changed(kChargingPile, {
    {33, {4, 2}},       {39, {4, 4}},
});

inline constexpr DL_ISO8583_HANDLER kWorkKey = Changed(kChargingPile, {
    {7, {4, 2}},        {33, {4, 2}},       {39, {4, 4}},
});
inline constexpr DL_ISO8583_HANDLER kWorkKeyRequest = kWorkKey;

inline constexpr DL_ISO8583_HANDLER kEPrice = Changed(kChargingPile, {
    {4, {0, 2}},        {5, {0, 8}},        {6, {0, 4}},        {7, {0, 16}},
    {8, {0, 2}},        {9, {0, 60}},       {11, {0, 8}},       {12, {0, 2}},
    {13, {0, 8}},       {14, {0, 16}},      {15, {0, 2}},       {16, {0, 2}},
    {17, {0, 14}},      {33, {4, 2}},       {42, {4, 2}},       {62, {4, 14, 3}},
});

inline constexpr DL_ISO8583_HANDLER kBlackList = Changed(kChargingPile, {
    {4, {0, 2}},        {5, {0, 8}},        {6, {0, 4}},        {7, {0, 16}},
    {8, {0, 2}},        {9, {0, 60}},       {11, {0, 3}},       {12, {0, 2}},
    {13, {0, 8}},       {14, {0, 16}},      {15, {0, 2}},       {16, {0, 2}},
    {17, {0, 14}},      {33, {4, 2}},       {40, {0, 3}},       {52, {0, 5}},
    {61, {5, 480, 3}},  {62, {4, 14, 3}},
});

inline constexpr DL_ISO8583_HANDLER kAlarm = Changed(kChargingPile, {
    {3, {0, 2}},        {4, {0, 16}},       {5, {0, 3}},        {6, {0, 8}},
    {7, {0, 14}},       {8, {0, 14}},       {9, {0, 14}},       {11, {0, 20}},
    {33, {4, 2}},       {34, {4, 3}},       {35, {5, 375, 3}},  {36, {5, 225, 3}},
    {37, {5, 150, 3}},  {38, {5, 150, 3}},  {52, {4, 20}},      {53, {4, 2}},
    {62, {4, 14}},
});
inline constexpr DL_ISO8583_HANDLER kBusiness = kAlarm;

inline constexpr DL_ISO8583_HANDLER kResponse = Changed(kChargingPile, {
    {5, {4, 80}},       {6, {4, 50, 2}},    {7, {4, 8}},        {40, {4, 16}},
    {44, {4, 8}},       {52, {4, 20}},      {53, {4, 2}},       {63, {0, 16}},
});
// clang-format on

}  // namespace iso8583
