// The ten messages of the platform. Members leave in this order, and are spelt as it spells them.
#include <algorithm>
#include <cctype>

#include "drivers/site/zlaqjg/port.h"

namespace zlaqjg {
namespace {

constexpr Member Parameter(const char* name, const char* invalid) {
  return {.name = name, .from = kParameter, .invalid = invalid};
}
constexpr Member Quiet(const char* name) { return {.name = name, .from = kAnalog, .quiet = true}; }

// clang-format off
constexpr Member kBaseInfo[] = {
    {"ProjectID", kProject}, {"Jdbh", kJdbh}, {"Dev_GUID", kId}, {"Dev_UID", kUserId},
    {"Dev_Name", kName}, {"Dev_Model", kModel}, {"License"}, {"License_SDate"}, {"License_EDate"},
    {"Dev_Photo"}, {"Com_cqdw"}, {"Com_zzs", kTemplate, "Com_zzs"}, {"Com_wds"}, {"Com_jcs"},
    {"Dev_InDate"}, {"Dev_outDate"}, {"Aqq_ValidDate"}, {"Jc_dev_company"}, {"Jc_dev_install_date"},
    {"Serial_Num"}, {"sub_id", kSub},
};
constexpr Member kLifterParameters[] = {
    {"L_PGUID", kProject}, {"Jdbh", kJdbh}, {"L_DGUID", kId}, Parameter("L_Load_Capacity", "2.0"),
    Parameter("L_Height", "150.0"), {"L_Height2"}, {"L_UpCollect"}, {"L_DownCollection"},
    {"L_GearModules"}, {"L_LowLimit"}, {"L_M_Contract"}, {"L_S_Contract"},
    {"L_MonitorStyle", kTemplate, ""}, {"L_Sections"}, {"L_ControlStyle"}, {"L_Limit_Capacity"},
    {"sub_id", kSub},
};
constexpr Member kTowerParameters[] = {
    {"TC_PGUID", kProject}, {"Jdbh", kJdbh}, {"TC_GUID", kId}, Parameter("TC_MaxScope", "55.00"),
    {"TC_SB_SpeedCut"}, {"TC_SA_SpeedCut"}, Parameter("TC_MaxHeight", "98.00"),
    {"TC_MAX_XB_HEIGHT"}, {"TC_MinHeight"}, {"TC_HU_SpeedCut"}, {"TC_MinScope"}, {"TC_HB_SpeedCut"},
    Parameter("TC_LoadCapacity", "4.00"), {"TC_MS_LoadCapacity"}, {"TC_ML_MaxScope"},
    {"TC_Multiple", kTemplate, ""}, {"Tower_type"}, Parameter("tc_load_moment", "215.6"),
    {"sub_id", kSub},
};
constexpr Member kLifterReport[] = {
    {"pguid", kProject}, {"Jdbh", kJdbh}, {"guid", kId}, {"lr", kAnalog}, {"zzrs", kAnalog},
    {"zz", kAnalog}, {"zzb", kAnalog}, {"xm", kAnalog}, {"kh", kAnalog}, {"yxsk", kTime},
    {"fx", kAnalog}, {"gd", kAnalog}, {"ssbj", kAnalog}, {"zt", kAnalog}, {"zdj1", kAnalog},
    {"sxw", kDigital}, {"xxw", kDigital}, {"Aqq_alarm", kDigital}, {"zz_alarm", kDigital},
    {"qxw", kDigital}, {"hxw", kDigital}, {"sub_id", kSub},
};
constexpr Member kTowerReport[] = {
    {"pguid", kProject}, {"Jdbh", kJdbh}, {"guid", kId}, {"yxsk", kTime}, {"zz", kAnalog},
    {"zzb", kAnalog}, {"lj", kAnalog}, {"ljb", kAnalog}, Quiet("jd"), {"zxw", kDigital, "unconfig"},
    {"yxw", kDigital}, Quiet("fd"), {"qxw", kDigital}, {"hxw", kDigital}, {"gd", kAnalog},
    {"sxw", kDigital}, {"bl", kAnalog}, {"hj", kAnalog}, {"ssbj", kAnalog}, {"azfs", kAnalog},
    {"fs", kAnalog}, {"kh", kAnalog}, {"xm", kAnalog}, {"hzxw", kDigital}, {"collision", kDigital},
    {"sub_id", kSub},
};
constexpr Member kBoxParameters[] = {
    {"PROJECT_ID", kProject}, {"Jdbh", kJdbh}, {"DEV_GUID", kId}, {"DEV_TYPE", kType},
    {"DEV_TYPE_NAME", kName}, {"COMPANY_NAME"}, {"COMPANY_ADDRESS"}, {"INSTALL_ADDRESS"},
    {"INSTALL_ADDRTYPE"}, {"DTU_ID"}, {"LONGTITUDE"}, {"LATITUDE"}, {"CREATE_DATE"}, {"PHOTO_PATH"},
    {"TEMP_LIMIT"}, {"ELEC_LIMIT"}, {"AROUND_TEMP_LIMIT"}, {"sub_id", kSub},
};
constexpr Member kBoxState[] = {
    {"PROJECT_ID", kProject}, {"Jdbh", kJdbh}, {"DEV_GUID", kId}, {"DEV_OPERATE_TIME", kTime},
    {"DEV_STATUS", kAnalog}, {"WRAN_TYPE", kAnalog}, {"WARN_ID", kAnalog}, {"TEMP_XL_a", kAnalog},
    {"TEMP_XL_b", kAnalog}, {"TEMP_XL_c", kAnalog}, {"TEMP_XL_n", kAnalog}, {"ELEC_LIMIT", kAnalog},
    {"TEMP_HJ", kAnalog}, {"ChannelDatas", kAnalog}, {"ChannelNum", kAnalog}, {"DataType", kAnalog},
    {"Value", kAnalog}, {"sub_id", kSub},
};
constexpr Member kMonitorParameters[] = {
    {"PROJECT_ID", kProject}, {"Jdbh", kJdbh}, {"DEV_GUID", kId}, {"MD_NAME", kName},
    {"MD_TYPE", kType}, {"ME_OPTION"}, {"INSTALL_DATE"}, {"INSTALL_LOCATION"}, {"RUNNING_STATE"},
    {"INSTALL_COMPANY"}, {"sub_id", kSub},
};
constexpr Member kMonitorRecord[] = {
    {"HJ_PGUID", kProject}, {"Jdbh", kJdbh}, {"HJ_DGUID", kId}, {"HJ_ZS", kAnalog},
    {"HJ_PM10", kAnalog}, {"HJ_PM25", kAnalog}, {"HJ_FS", kAnalog}, {"HJ_FX", kAnalog},
    {"HJ_WD", kAnalog}, {"HJ_SD", kAnalog}, {"HJ_QY", kAnalog}, {"HJ_DY", kAnalog},
    {"HJ_BZJD", kAnalog}, {"HJ_BZWD", kAnalog}, {"HJ_BZWD_X", kAnalog}, {"HJ_BZSD", kAnalog},
    {"YXSK", kTime}, {"tsp", kAnalog}, {"sub_id", kSub},
};

constexpr std::size_t kWide = 84, kNarrow = 41;

constexpr Message kLifter[] = {
    {"MakeZlaqjgLifterBaseInfo", "/lifter/ele_info",   "SJJBI", kBaseInfo,         kWide},
    {"MakeZlaqjgLifterParamter", "/lifter/ele_par",    "SJJP",  kLifterParameters, kWide},
    {"MakeZlaqjgLifterRealData", "/lifter/ele_t_data", "SJJRD", kLifterReport,     kNarrow},
};
constexpr Message kTower[] = {
    {"MakeZlaqjgTowerBaseInfo", "/tower/towerInfo",   "TJBI", kBaseInfo,        kWide},
    {"MakeZlaqjgTowerParamter", "/tower/towerParams", "TJP",  kTowerParameters, kWide},
    {"MakeZlaqjgTowerRealData", "/tower/tow_t_data",  "TJRD", kTowerReport,     kNarrow},
};
// A box's state goes to the monitors' path.
constexpr Message kBox[] = {
    {"MakeZlaqjgPdxParamter",       "/pdx/pdxParams",   "PDXP", kBoxParameters, kNarrow},
    {"MakeZlaqjgPdxStateInterface", "/hj/sync_hj_data", "PDXS", kBoxState,      kNarrow, true},
};
constexpr Message kMonitor[] = {
    {"MakeZlaqjgHjParamter",      "/hj/sync_hj",      "HJP",  kMonitorParameters, kNarrow},
    {"MakeZlaqjgHjMonitorRecord", "/hj/sync_hj_data", "HJMR", kMonitorRecord,     kNarrow, true},
};
// clang-format on

constexpr ZLAQJGDEVTYPE gZlaqjgDevType[] = {
    {"lifter", kLifter}, {"tower", kTower}, {"pdx", kBox}, {"hj", kMonitor}};

}  // namespace

const ZLAQJGDEVTYPE* ZlaqjgFindDevType(std::string type) {
  std::ranges::transform(type, type.begin(), [](char c) { return std::tolower(c); });
  for (const ZLAQJGDEVTYPE& known : gZlaqjgDevType)
    if (type == known.m_pDevType) return &known;
  return nullptr;
}

}  // namespace zlaqjg
