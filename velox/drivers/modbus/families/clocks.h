// The time as each device family wants it.
#pragma once

#include "base/log.h"
#include "drivers/modbus/master/clock.h"

// The seconds aren't sent: clocks are set at second 0.
inline constexpr MODBUSCLOCK ModbusStandardSendTimeToRtu{
    .fields = {{{YEAR, 2}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {MILLISECOND, 2}}},
    .needs = 16,
    .refusal = "端口%d, Standard型号不支持非16功能号的命令，配置错误！"};
// For relays of one site; no model uses it.
inline constexpr MODBUSCLOCK ModbusSiFangKelNorSendTimeToRtu{
    .fields = {{{NUMBER, 4}, {SECOND}, {MINUTE}, {HOUR}, {DAY}, {MONTH}, {YEAR_OF_2000}}},
    .address = MODBUSCLOCK::kNone};

// --- relays -----------------------------------------------------------------------------

inline constexpr MODBUSCLOCK ModbusEPM5800MSendTimeToRtu{
    .fields = {{{YEAR, 2}, {MONTH, 2}, {DAY, 2}, {HOUR, 2}, {MINUTE, 2}, {SECOND, 2}}},
    .function = 16,
    .templateCount = true};
// Four bytes, with the year in two because 2024 doesn't fit in one: March 5, 2024 goes out as 3,
// 5, 2024.
inline constexpr MODBUSCLOCK ModbusGE469Date{.fields = {{{MONTH}, {DAY}, {YEAR, 2}}}};
// Request 1 keeps this write apart from the date, which leaves that field at its default. The
// seconds take two bytes to make four in all.
inline constexpr MODBUSCLOCK ModbusGE469Time{.fields = {{{HOUR}, {MINUTE}, {SECOND, 2}}},
                                             .request = 1};
// The seconds have no field of their own, as they are part of the milliseconds: 12.345 s is 12345.
// The highest value, 59999, still fits in two unsigned bytes.
inline constexpr MODBUSCLOCK ModbusGE750SendTimeToRtu{
    .fields = {{{HOUR}, {MINUTE}, {MILLISECOND_OF_MINUTE, 2}, {MONTH}, {DAY}, {YEAR, 2}}}};
// Six one-byte fields follow the constant 6. BCD leaves that constant as it is, since numbers
// below 10 look the same in both codes.
inline constexpr MODBUSCLOCK ModbusSKKSendTimeToRtu{
    .fields = {{{NUMBER, 1, 6}, {YEAR_OF_CENTURY}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {SECOND}}},
    .bcd = true,
    .function = 16,
    .address = MODBUSCLOCK::kNone};

// --- meters and other devices -----------------------------------------------------------

inline constexpr MODBUSCLOCK Modbus3aeSendTimeToRtu{
    .fields = {{{DAY}, {MONTH}, {YEAR_OF_CENTURY}, {HOUR}, {MINUTE}, {SECOND}}}, .bcd = true};
// The year counts from 1900, so 2024 is 124. The fields add up to eight bytes, four registers.
inline constexpr MODBUSCLOCK Modbus_SimensSendTimeToRtu{
    .fields = {{{MILLISECOND_OF_MINUTE, 2}, {HOUR}, {MINUTE}, {MONTH}, {DAY}, {YEAR_OF_1900, 2}}},
    .function = 16,
    .templateCount = true};
// Each value fills a register of its own, six in all, even the two-digit year.
inline constexpr MODBUSCLOCK ModbusApq9100SendTimeToRtu{
    .fields = {{{YEAR_OF_CENTURY, 2}, {MONTH, 2}, {DAY, 2}, {HOUR, 2}, {MINUTE, 2}, {SECOND, 2}}}};
// The whole time is one number of eight bytes. Four wouldn't do: 32 bits of milliseconds run over
// after some 49 days.
inline constexpr MODBUSCLOCK ModbusASR240SendTimeToRtu{
    .fields = {{{MILLISECOND_OF_2000, 8}}}, .function = 16, .log = [](int, int, const DAY_TIME& t) {
      // Logs the readable parts, since the number that is sent can't be read as a date.
      VLOG("ASR240SendTime:%d-%d-%d %d:%d:%d.%d\n", t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec,
           t.mSec);
    }};
// Here the function code comes from the configuration, and any but 16 is refused with the message,
// whose %d takes the port.
inline constexpr MODBUSCLOCK ModbusBYE550SendTimeToRtu{
    .fields = {{{YEAR, 2}, {MONTH, 2}, {DAY, 2}, {HOUR, 2}, {MINUTE, 2}, {SECOND, 2}}},
    .needs = 16,
    .refusal = "端口%d, BYE550不支持非16功能号的命令，配置错误！",
    .log = [](int commid, int device, const DAY_TIME&) {
      // Both numbers count from 0 in the program and from 1 in the log: port 0, device 2 reads as
      // 1 and 3.
      VLOG("commid=%d BYE550 Send Time to RTU %d\n", commid + 1, device + 1);
    }};
// In BCD the year 2024 is the bytes 20 24 in hex; in binary it would be 07 E8. Address 0x0000 is a
// real address here, unlike kNone.
inline constexpr MODBUSCLOCK ModbusDGT801SendTimeToRtu{
    .fields = {{{YEAR, 2}, {MONTH, 2}, {DAY, 2}, {HOUR, 2}, {MINUTE, 2}, {SECOND, 2}}},
    .bcd = true,
    .function = 16,
    .address = 0x0000};
// The year fills two bytes although it counts from 2000, which makes eight bytes, four whole
// registers.
inline constexpr MODBUSCLOCK ModbusDvp364SendTimeToRtu{
    .fields = {{{YEAR_OF_2000, 2}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {MILLISECOND_OF_MINUTE, 2}}},
    .function = 16};
// Seconds and milliseconds have a register each, so the last one stays below 1000. Seven registers
// in all.
inline constexpr MODBUSCLOCK ModbusFmGr100SendTimeToRtu{
    .fields = {{{YEAR_OF_CENTURY, 2},
                {MONTH, 2},
                {DAY, 2},
                {HOUR, 2},
                {MINUTE, 2},
                {SECOND, 2},
                {MILLISECOND, 2}}},
    .needs = 16,
    .refusal = "端口%d, FM_GR100不支持非16功能号的命令，配置错误！"};
// For 2024, which is 07E8 in hex, that byte is E8. Function code 4 reads registers in standard
// Modbus, but here the clock command must have it.
inline constexpr MODBUSCLOCK ModbusKldxSendTimeToRtu{
    .fields = {{{YEAR}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {SECOND}}},  // the year's low byte
    .address = MODBUSCLOCK::kNone,
    .needs = 4,
    .refusal = "端口%d, KLDX_D10不支持非4功能号的对时命令，配置错误！"};
// Six BCD bytes fill the three registers 0x000E to 0x0010. Second 59 is sent as hex 59.
inline constexpr MODBUSCLOCK ModbusLcm39SendTimeToRtu{
    .fields = {{{YEAR_OF_CENTURY}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {SECOND}}},
    .bcd = true,
    .function = 16,
    .address = 0x000E};
// Differs from the Lcm39 row in its address alone: registers 0x0009 to 0x000B.
inline constexpr MODBUSCLOCK ModbusLcm9000SendTimeToRtu{
    .fields = {{{YEAR_OF_CENTURY}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {SECOND}}},
    .bcd = true,
    .function = 16,
    .address = 0x0009};
// The field order of the Lcm rows, but in binary: second 59 is sent as hex 3B.
inline constexpr MODBUSCLOCK ModbusLm500fSendTimeToRtu{
    .fields = {{{YEAR_OF_CENTURY}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {SECOND}}},
    .needs = 16,
    .refusal = "端口%d, LM500F不支持非16功能号的命令，配置错误！"};
// Ten bytes, five registers: the two-byte seconds and milliseconds keep the length even.
inline constexpr MODBUSCLOCK ModbusMFC2000SendTimeToRtu{
    .fields = {{{YEAR, 2}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {SECOND, 2}, {MILLISECOND, 2}}}};
inline constexpr MODBUSCLOCK ModbusND8000SendTimeToRtu{
    .fields = {{{MILLISECOND, 2}, {MINUTE}, {HOUR}, {DAY}, {MONTH}, {YEAR_OF_2000, 2}}},
    .function = 16};
// Six single bytes and two of milliseconds make four registers.
inline constexpr MODBUSCLOCK ModbusPmc518dSendTimeToRtu{
    .fields = {{{YEAR_OF_2000}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {SECOND}, {MILLISECOND, 2}}},
    .function = 16,
    .templateCount = true};
// Seven one-byte fields are three and a half registers, a length that only a count of bytes gives
// exactly.
inline constexpr MODBUSCLOCK ModbusPmc530SendTimeToRtu{
    .fields = {{{YEAR_OF_2000}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {SECOND}, {MILLISECOND}}},
    .function = 16,
    .countsBytes = true};
inline constexpr MODBUSCLOCK ModbusPMK510SendTimeToRtu{
    .fields = {{{YEAR_OF_CENTURY}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {SECOND}}},
    .bcd = true,
    .function = 16};
inline constexpr MODBUSCLOCK ModbusPOWERSASendTimeToRtu{.fields = {{{MILLISECOND_OF_2000, 8}}},
                                                        .function = 16};
// A frame for all devices goes to address 255, where standard Modbus broadcasts to 0.
inline constexpr MODBUSCLOCK ModbusPsm_e20SendTimeToRtu{
    .fields = {{{YEAR, 2}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {MILLISECOND_OF_MINUTE, 2}}},
    .function = 16,
    .everybody = 255};
inline constexpr MODBUSCLOCK ModbusRcd650SendTimeToRtu{
    .fields =
        {{{YEAR, 2}, {MONTH, 2}, {DAY, 2}, {HOUR, 2}, {MINUTE, 2}, {SECOND, 2}, {MILLISECOND, 2}}},
    .function = 16,
    .templateCount = true};
// The same fields as Modbus_SimensSendTimeToRtu, but function and templateCount keep their
// defaults.
inline constexpr MODBUSCLOCK ModbusSimeaspSendTimeToRtu{
    .fields = {{{MILLISECOND_OF_MINUTE, 2}, {HOUR}, {MINUTE}, {MONTH}, {DAY}, {YEAR_OF_1900, 2}}}};
inline constexpr MODBUSCLOCK ModbusST48_CSendTimeToRtu{
    .fields = {{{YEAR_OF_2000}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {SECOND}}}, .function = 16};
// Function code 70 lies in the range that Modbus leaves to users. Six BCD fields stand between two
// constants, eight bytes without a register address.
inline constexpr MODBUSCLOCK ModbusSYS32SendTimeToRtu{.fields = {{{NUMBER, 1, 2},
                                                                  {YEAR_OF_CENTURY},
                                                                  {MONTH},
                                                                  {DAY},
                                                                  {HOUR},
                                                                  {MINUTE},
                                                                  {SECOND},
                                                                  {NUMBER, 1, 1}}},
                                                      .bcd = true,
                                                      .function = 70,
                                                      .address = MODBUSCLOCK::kNone};
inline constexpr MODBUSCLOCK ModbusTPM310SendTimeToRtu{
    .fields = {{{YEAR, 2}, {MONTH, 2}, {DAY, 2}, {HOUR, 2}, {MINUTE, 2}, {SECOND, 2}}}};
// Laid out like the Kldx row except for the year, which counts from 2000: 2024 is sent as 24.
inline constexpr MODBUSCLOCK ModbusZDX40SendTimeToRtu{
    .fields = {{{YEAR_OF_2000}, {MONTH}, {DAY}, {HOUR}, {MINUTE}, {SECOND}}},
    .address = MODBUSCLOCK::kNone,
    .needs = 4,
    .refusal = "commid:%d ModbusZDX40SendTimeToRtu FuncCode ERROR "};

// Two writes: the date, then the time.
void ModbusGE469SendTimeToRtu(int commid, MODBUSPORTPARAM& port, int device);
