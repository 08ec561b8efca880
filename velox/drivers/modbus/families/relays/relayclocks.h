// The time as each maker's relays want it.
#pragma once

#include "drivers/modbus/master/clock.h"

// The fields stand in the order in which they are sent. Seconds have no field of their own: they
// are part of the milliseconds of the minute, so 30.25 s is sent as 30250, and even 59999 fits the
// two bytes.
inline constexpr MODBUSCLOCK ModbusMerlinGerinSendTimeToRtu{
    .fields = {
        {{YEAR_OF_CENTURY, 2}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {MILLISECOND_OF_MINUTE, 2}}}};
// Month and day come before the year, which is the whole one here and not that of the century.
inline constexpr MODBUSCLOCK ModbusL90SendTimeToRtu{
    .fields = {{{MONTH}, {DAY}, {YEAR, 2}, {HOUR}, {MINUTE}, {MILLISECOND_OF_MINUTE, 2}}},
    .pause = 200};
// All six fields are two bytes wide, so seconds have their own place and milliseconds aren't sent.
inline constexpr MODBUSCLOCK ModbusHLTFM100_2SendTimeToRtu{
    .fields = {{{YEAR_OF_CENTURY, 2}, {MONTH, 2}, {DAY, 2}, {HOUR, 2}, {MINUTE, 2}, {SECOND, 2}}}};
// The same width for all fields, but from the seconds up to the whole year.
inline constexpr MODBUSCLOCK ModbusSel551SendTimeToRtu{
    .fields = {{{SECOND, 2}, {MINUTE, 2}, {HOUR, 2}, {DAY, 2}, {MONTH, 2}, {YEAR, 2}}}};

inline constexpr MODBUSCLOCK ModbusABBSendTimeToRtu{.fields = {{{YEAR_OF_CENTURY},
                                                                {MONTH},
                                                                {DAY},
                                                                {HOUR},
                                                                {MINUTE},
                                                                {MILLISECOND_OF_MINUTE, 2},
                                                                {NUMBER}}},
                                                    .namesCount = true,
                                                    .file = 7};
// Eight fields of two bytes. The seconds are sent twice: at 12.5 s SECOND is 12 and
// MILLISECOND_OF_MINUTE is 12500.
inline constexpr MODBUSCLOCK ModbusABBRef615SendTimeToRtu{.fields = {{{NUMBER, 2, 1},
                                                                      {YEAR, 2},
                                                                      {MONTH, 2},
                                                                      {DAY, 2},
                                                                      {HOUR, 2},
                                                                      {MINUTE, 2},
                                                                      {SECOND, 2},
                                                                      {MILLISECOND_OF_MINUTE, 2}}},
                                                          .namesCount = true,
                                                          .byteCount = true};

// Same fields and order as for Merlin Gerin; only the byte count and the pause are added.
inline constexpr MODBUSCLOCK ModbusALSTOMSendTimeToRtu{
    .fields =
        {{{YEAR_OF_CENTURY, 2}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {MILLISECOND_OF_MINUTE, 2}}},
    .byteCount = true,
    .pause = 400};
// The fields of the clock above backwards, with the low byte first: 30250 is 0x762A and goes out
// as 2A 76.
inline constexpr MODBUSCLOCK ModbusALSTOMSendTimeToRtuInverse{
    .fields =
        {{{MILLISECOND_OF_MINUTE, 2}, {MINUTE}, {HOUR}, {DAY}, {MONTH}, {YEAR_OF_CENTURY, 2}}},
    .lowFirst = true,
    .byteCount = true,
    .pause = 400};
// Differs from the inverse clock only in the day, which shares its byte with the weekday.
inline constexpr MODBUSCLOCK ModbusALSTOMSendIecTimeToRtu{.fields = {{{MILLISECOND_OF_MINUTE, 2},
                                                                      {MINUTE},
                                                                      {HOUR},
                                                                      {DAY_AND_WEEKDAY},
                                                                      {MONTH},
                                                                      {YEAR_OF_CENTURY, 2}}},
                                                          .lowFirst = true,
                                                          .byteCount = true,
                                                          .pause = 400};
// This is a finished handler, not a clock: the P12x rows take it as it stands, while other rows
// wrap their clock in ModbusSetClock themselves.
inline constexpr ModbusHandler ModbusALSTOM127SendTimeToRtu =
    ModbusSetClock<ModbusALSTOMSendTimeToRtu>;
