// The messages of the 27 clock types. helptext.cpp names their makers.
#include "drivers/meters/gpsclock/layouts.h"

#include <algorithm>

namespace gpsclock {
namespace {

using namespace std::string_view_literals;
using enum Coding;

constexpr unsigned kYantai = kAnswered | kSkipsLf;
constexpr unsigned kZda = kSentence | kOnTheMinute | kUtc;

// clang-format off
constexpr Layout kLayouts[] = {
    { 0, "A",       "YYYYMMDDhhmmss",       15, kText,   kByLength, 0, {1, 0xF0, '0'}},
    { 0, "V",       "YYYYMMDDhhmmss",       15, kText,   kNever,    0, {1, 0xF0, '0'}},
    { 0, "A",       "YYMDhms",               8, kBcd,    kByLength},
    { 0, "V",       "YYMDhms",               8, kBcd,    kNever},
    { 0, "B",       "__hhmmssYYYYMMDD",     30, kText,   kByLength},
    { 0, "E",       "__hhmmssYYYYMMDD",     30, kText,   kNever},
    { 1, "UTC",     "hh:mm:ss  yy-MM-DD",   21, kText,   kAlways},
    { 2, "B",       "hmsXXMD\n",            17, kBcd,    kAlways, kYantai | kOnTheMinute},
    { 3, "B",       "hmsyMD\n",              8, kBcd,    kAlways, kYantai},
    { 4, "BJT",     " yyMMDD hhmmss",       17, kText,   kAlways, kAnswered | kLooseHead},
    { 5, "ST",      "hhmmssDDMMyy",         16, kText,   kAlways, kLooseHead},
    { 6, "$A",      "YYYYMMDDhhmmssuuu",    30, kText,   kAlways},
    { 7, "B",       "hmsYYMD\n",             9, kBcd,    kAlways, kYantai | kOnTheMinute},
    { 8, "$GPZDA,", ",DD MM YYYY",          34, kText,   ',',     kSentence | kDropped, {7, 0xFF, ','}},
    { 8, "$GPZDA,", "hhmmss.cc DD MM YYYY", 34, kText,   '.',     kZda, {13, 0xFF, '.'}},
    { 8, "$GPZDA,", "hhmmss@DD MM YYYY",    34, kText,   kAlways, kZda | kWholeSecond},
    { 9, "\xEB\x90\xEB\x90\x11", "_hms~",   10, kBcd,    0xEB},
    { 9, "\xEB\x90\xEB\x90\x16", "_yMD~",   10, kBcd,    kNever},  // in turn with the one above
    { 9, "B",       "hhmmssyyMMDD",         13, kText,   'B'},
    {10, "ST",      "hhmmssDDMMYYYY!A",     18, kText,   'S',     kHeadNotShown},
    {10, "T",       "hhmmssDDMMYYYY!A",     17, kText,   'T',     kHeadNotShown},
    {10, "",        "hhmmssDDMMYYYY!A",     16, kText,   kAlways, kNotHeard},
    {11, "B",       "hmsXXMD\n",            17, kBcd,    kAlways, kYantai | kOnTheMinute},
    {12, "SBT",     "hhmmssYYYYMMDD",       17, kText,   'S',     kHeadNotShown},
    {12, "BT",      "hhmmssYYYYMMDD",       16, kText,   'B',     kHeadNotShown},
    {12, "",        "hhmmssYYYYMMDD",       14, kText,   kAlways, kNotHeard},
    {13, "B",       "hmsYYMD",              15, kBcd,    kAlways},
    {14, "\x00\xFF\x81"sv, "yMDhms",         9, kBinary, 0x00,    kHeadNotShown},
    {14, "\xFF\x81", "yMDhms",               8, kBinary, 0xFF,    kHeadNotShown},
    {14, "\x81",    "yMDhms",                7, kBinary, kAlways, kNotHeard},
    {15, "\x01",    "yy:MM:DD.hh:mm:ss",    20, kText,   kAlways},
    {16, "B",       "hmsyMD",               16, kBcd,    kAlways},
    {17, "$B", "YYYYMMDDhhmmssffff__.___&", 27, kText,   kAlways},
    {18, "BJT",     ",yyMMDD,hhmmss",       38, kText,   'B'},
    {18, "SOE",     ",yyMMDD,hhmmss_uuuu",  23, kText,   'S'},
    {18, "ERR",     ",yyMMDD,hhmmss",       17, kText,   'E',     kSignalLost},
    {18, "??T",     "",                     38, kText,   kNever,  kWrongHead},
    {18, "??E",     "",                     23, kText,   kNever,  kWrongHead},
    {18, "??R",     "",                     17, kText,   kNever,  kWrongHead},
    {19, "B",       "hmsyMD\r",              8, kBcd,    kAlways},
    {20, "$GPRMC,", "hhmmss________DDMMyy", 27, kText,   kAlways},
    {21, "SA",      "YYYYMMDDhhmmss",       20, kText,   kNever,  0, {}, {0, 16}},
    {21, "SV",      "",                     20, kText,   kNever,  kOnlyShown},
    {22, "#",       "___qhhmmssYYYYMMDD",   23, kText,   kNever,  kEndsCrLf, {}, {1, 19}},
    {23, "@@",      "__MDYYhmsnn",          54, kBinary, kNever,  kEndsCrLf, {}, {2, 51}},
    {24, "@@",      "__MDYYhms",           154, kBinary, kNever,  kEndsCrLf | kWholeSecond, {}, {2, 151}},
    {25, "ST",      "hhmmssDDMMYYYY",       18, kText,   kNever,  kHeadNotShown},
    {25, "ST",      "hhmmssDDMMYYYY",       16, kText,   kAlways, kNotHeard},
    {26, "BJT",     "_YYYYMMDD_hhmmss",     41, kText,   kNever},
    {26, "ERR",     "",                     19, kText,   kNever,  kSignalLost | kDropped},
    {26, "??T",     "",                     41, kText,   kNever,  kWrongHead},
    {26, "??R",     "",                     19, kText,   kNever,  kWrongHead},
};
// clang-format on
static_assert(std::ranges::is_sorted(kLayouts, {}, &Layout::type));
static_assert(std::ranges::all_of(kLayouts, [](const Layout& layout) {
  return layout.head.size() + layout.body.size() <= layout.length;
}));

}  // namespace

const Layout kAnswer{-1, "B\n", "", 2, kText, kNever, kLooseHead | kOnlyShown};

std::span<const Layout> LayoutsOf(int type) {
  return {std::ranges::lower_bound(kLayouts, type, {}, &Layout::type),
          std::ranges::upper_bound(kLayouts, type, {}, &Layout::type)};
}

}  // namespace gpsclock
