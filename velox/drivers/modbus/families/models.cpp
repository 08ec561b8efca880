// The models that a device line may name, each with the family that it belongs to. A device
// keeps its row's place, so rows are never moved.
#include <algorithm>

#include "drivers/modbus/families/families.h"

namespace {

// Each row pairs a model's name with the number of its family. Rows may share a family: "sepam20",
// "sepam40" and "sepam83" all have 10. A row's place and its family are different numbers:
// "sel551" stands at place 13, counted from 0, and has family 11. Names must be written here in
// lower case, because the search lowers only the name that it is given and a capital in the table
// would never match. New models go at the end.
constexpr DEVTYPE kModels[] = {
    {"dpm400", 0},        {"scd1000", 1},
    {"scd2000", 2},       {"wxh7c", 3},
    {"digipro", 4},       {"scd3032", 5},
    {"bjyikong", 6},      {"taitandcsys", 7},
    {"gel90", 8},         {"gelps", 9},
    {"sepam20", 10},      {"sepam40", 10},
    {"sepam83", 10},      {"sel551", 11},
    {"sel701", 12},       {"hlt_fm100_2", 13},
    {"abb", 14},          {"alstomp139", 15},
    {"alstomp633", 15},   {"alstomp143", 16},
    {"alstomp127", 17},   {"alstomp63x", 15},
    {"alstomp14x", 16},   {"alstomp12y", 17},
    {"alstomp12x", 18},   {"alstomp92x", 19},
    {"top9xxx_h", 20},    {"mach300", 33},
    {"gjb", 33},          {"standard", 33},
    {"kzq5000a", 25},     {"spa200f", 21},
    {"spa202f", 21},      {"z_2s4", 22},
    {"moniping", 23},     {"pm800", 24},
    {"alstomp54x", 16},   {"gr100", 32},
    {"pc104g", 26},       {"wxj196b", 27},
    {"kldx_d10", 28},     {"pmac720", 29},
    {"pd194e_9s4", 33},   {"pa194i_9k1", 30},
    {"pz194u_2k4", 31},   {"alstomp127cn", 17},
    {"alstomp52x", 95},   {"alstomp24x", 34},
    {"gef650", 35},       {"lm500f", 36},
    {"ytm_9800_30", 28},  {"em", 33},
    {"rsi32", 35},        {"rcm32", 33},
    {"temperature", 37},  {"nyd_ssd", 38},
    {"kvd_dcs", 39},      {"abbrex521", 33},
    {"ptms_01", 40},      {"sid_2cm", 41},
    {"ge469", 42},        {"ge750", 43},
    {"ge369", 44},        {"nd8000", 45},
    {"mfc2000", 46},      {"fm100_8", 47},
    {"abbref615", 48},    {"abbref542", 49},
    {"powersa_m", 50},    {"pdm820", 51},
    {"eps", 52},          {"tpm310", 53},
    {"siemens_led", 54},  {"lcm39", 55},
    {"fmdx", 56},         {"sys32", 57},
    {"kfdj", 58},         {"szly_mnp", 59},
    {"bdf100_c", 60},     {"bdm100_m", 61},
    {"bdm100_c", 62},     {"d3_pro", 63},
    {"d3_prog", 64},      {"lcm9000", 65},
    {"skk", 66},          {"simeas_p", 67},
    {"psm_e20", 68},      {"pmc_530", 69},
    {"dmc300", 70},       {"rcd650", 71},
    {"pmc_518d", 72},     {"lici", 73},
    {"sg500ktl", 74},     {"smartshine", 75},
    {"nanrijidian", 76},  {"st_3", 77},
    {"st48_c", 78},       {"bwinverter", 79},
    {"siemens_m", 80},    {"gepr500u", 81},
    {"epm5800m", 82},     {"sr345", 83},
    {"dvp364", 84},       {"dgt801", 85},
    {"kbt-pvx", 86},      {"pac3100", 87},
    {"jdbsf", 88},        {"alstomp14x-46u", 89},
    {"asr240", 90},       {"pbmgmbs", 91},
    {"shark200", 92},     {"hybwd3k", 93},
    {"db3d3y", 94},       {"gklx1", 96},
    {"gklfw", 97},        {"hkdx", 98},
    {"enchantress", 99},  {"wxd360", 100},
    {"sm6000", 102},      {"mcm310", 103},
    {"rs301", 104},       {"sf6_cg8000", 105},
    {"znck", 106},        {"cdm2010", 107},
    {"wj28", 108},        {"tbd5200", 109},
    {"xr2000", 110},      {"kngi900", 111},
    {"psm10a", 112},      {"bye550", 113},
    {"xmt203", 114},      {"alstomp44x-70j", 115},
    {"3ae", 116},         {"pm130", 117},
    {"pm5350", 118},      {"pmm2000", 119},
    {"rpc3x", 120},       {"pz72-e4", 121},
    {"tailongxx", 122},   {"swp-lcd", 123},
    {"swp-led", 124},     {"nanruiinverter", 125},
    {"p127v15", 126},     {"zhm10", 127},
    {"emu10", 128},       {"ma01c", 129},
    {"dmc1500", 130},     {"pnd3101", 131},
    {"psd300", 132},      {"sdl61a", 133},
    {"jx_wenkong", 134},  {"wa37", 135},
    {"xuji_wzck20", 136}, {"pmk510", 137},
    {"kzx95i", 138},      {"dts9002", 139},
    {"apq9100", 140},     {"qm7310clite", 141},
    {"octcoil", 142},     {"pcmcis", 143},
    {"kdlian", 144},      {"xbm", 145},
    {"lxwy", 146},        {"zhongye", 147},
    {"ats022", 148},      {"qm7150_io", 149},
    {"hjxl", 150},        {"siemens_jufang", 151},
};
// A row dropped or added by accident stops the build, so a new model needs this number raised with
// it. Two rows that change places aren't noticed here, though a place that a device keeps would
// then mean another model.
static_assert(std::size(kModels) == 168);

// Sets bit 0x20 of the letters A to Z alone, so 'M' (0x4D) becomes 'm' (0x6D). Without the range
// check '_' (0x5F) would turn into 0x7F, and "kldx_d10" would no longer be found.
char Lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c | 0x20) : c; }

}  // namespace

// Has the rows in the order of the table, so a result of ModbusFindDevTypeIdx is an index into it
// once -1 has been ruled out.
const std::span<const DEVTYPE> gDevType = kModels;

// The result is the row's place, not its family, which has to be looked up in gDevType. If a name
// stood in two rows, the first would win.
int ModbusFindDevTypeIdx(std::string_view model) {
  const auto* const row = std::ranges::find_if(kModels, [&](const DEVTYPE& type) {
    // Lengths must agree too, so "alstomp14x" isn't taken for "alstomp14x-46u". Lower is applied
    // to the second range only, the name asked for.
    return std::ranges::equal(type.m_pDevType, model, {}, {}, Lower);
  });
  return row != std::end(kModels) ? static_cast<int>(row - kModels) : -1;
}
