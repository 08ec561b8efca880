// Every absolute path that the process uses stands here. Code names the constant
// and opens FilePath(constant): the root in front of it is empty on the board, and
// a private folder in tests.
#pragma once

#include <string>
#include <string_view>

std::string FilePath(std::string_view absolute);
void SetPathRoot(std::string_view root);

namespace paths {
inline constexpr char kAppFolder[] = "/opt/app";
inline constexpr char kRunningLog[] = "/opt/app/veloxrunning.log";
inline constexpr char kSemaphoreLog[] = "/opt/app/veloxsemaphore.log";
inline constexpr char kMqttFolder[] = "/opt/app/mqtt";
inline constexpr char kMqttTrace[] = "/opt/app/mqtt/log.txt";
// The cloud broker where a configuration names none: its address, and the password of "scada".
inline constexpr char kBrokerAddress[] = "/opt/data/mqtt_broker.address";
inline constexpr char kBrokerPassword[] = "/opt/data/mqtt_broker.key";
inline constexpr char kPlcPassword[] = "/opt/data/s7_plc.key";  // where a port's line names none
inline constexpr char kOfflineFolder[] = "/opt/zvq_offlinedata";
inline constexpr char kDovProjectId[] = "/opt/dov_projectid";
inline constexpr char kDovEngineeringId[] = "/opt/dov_engid";
inline constexpr char kDovFolder[] = "/opt/dov";  // plate events of the gates, in cpsb/ and smzzj/
inline constexpr char kGateList[] = "/opt/reg_%s_data";  // the gates that have registered
// What turnstiles sign with where no platform hands out keys.
inline constexpr char kGateSigningKey[] = "/opt/data/gate_signing.key";
// Sample pictures, as Base64 text, of a gate port that plays its gates itself. Some are sought in
// the root folder.
inline constexpr char kGatePictureFolder[] = "/opt/data";
inline constexpr char kVehicleHead[] = "/vehiclehead.jpg";
inline constexpr char kVehicleBody[] = "/vehiclebody.jpg";
inline constexpr char kPersonPhotograph[] = "/personphotograph.jpg";
inline constexpr char kEnergySequence[] = "/opt/energy_sequence";   // the next report's number
inline constexpr char kEnergyReportFolder[] = "/opt/energyreport";  // reports not yet confirmed
inline constexpr char kBoardIdentity[] = "/sys/tarvok/cpuinfo";
inline constexpr char kCpuTemperature[] = "/sys/class/thermal/thermal_zone0/temp";
inline constexpr char kEventLogFolder[] = "/opt/app/log";
inline constexpr char kNetFileFolder[] = "/opt/app/NETFILE";
inline constexpr char kMeterRecordFolder[] = "/COMTRADE";     // of power-quality meters
inline constexpr char kRecordFolder[] = "/opt/app/COMTRADE";  // of relays
inline constexpr char kHostRecordFolder[] =
    "/COMTRADE";  // records that the protection host has fetched
inline constexpr char kFeederRecordFolder[] = "/COMTRADE";  // also on a storage card
inline constexpr char kCardsFolder[] = "/media";
inline constexpr char kControlLog[] = "/log/provykyt%04d%02d%02d.dat";
inline constexpr char kWaveFolder[] = "/opt/wave";
inline constexpr char kOptFolder[] = "/opt";
inline constexpr char kPacketLogFolder[] = "/opt/log";
inline constexpr char kArchive[] = "/opt/DSFileSystem.dfs";
inline constexpr char kRawConfig[] = "/opt/vtgateway_cfg_raw.vt";
// What the tool uploads lies beside its place, as `.update` and with its check sum in the record,
// until somebody puts it there.
inline constexpr char kProgram[] = "/opt/velox";
inline constexpr char kProgramRecord[] = "/opt/update.txt";
inline constexpr char kProgramRecordTyped[] = "/opt/veloxupdate.txt";
inline constexpr char kProgramLibrary[] = "/opt/libvelox.so";
inline constexpr char kProgramLibraryRecord[] = "/opt/libvelox_update.txt";
inline constexpr char kCommClientLibrary[] = "/opt/libcomm_client_ld.so";
inline constexpr char kCommClientLibraryRecord[] = "/opt/libcomm_client_ld_update.txt";
inline constexpr char kServerLibrary[] = "/opt/libscl_srvr_ld.so";
inline constexpr char kServerLibraryRecord[] = "/opt/libscl_srvr_ld_update.txt";
inline constexpr char kParameterStore[] = "/opt/data/eeprom.bin";
inline constexpr char kHmacKey[] = "/opt/data/hmac_sha1.key";
// The access codes of relays that leave the factory with the same ones: "HIGH,LOWC".
inline constexpr char kRelayCodes[] = "/opt/data/relay_access.key";
// Of the pelimar platform: "its broker's host name,access-key id,instance id".
inline constexpr char kPelimarAccess[] = "/opt/data/pelimar_access.key";
inline constexpr char kKnownHosts[] = "/opt/data/known_hosts";  // SFTP servers, as OpenSSH has it
inline constexpr char kFlashDevice[] = "/dev/mtd2";
inline constexpr char kFlashBlock[] = "/dev/mtdblock2";
inline constexpr char kSerialDevice[] = "/dev/dscom%02d";
inline constexpr char kVarnelDevice[] = "/dev/ttyVARNEL";
inline constexpr char kVarnelFallback[] = "/dev/ttyS1";
inline constexpr char kLocalInputCount[] = "/var/run/di_number";
inline constexpr char kLocalOutputCount[] = "/var/run/do_number";
inline constexpr char kLocalInput[] = "/var/run/di%d";
inline constexpr char kLocalOutput[] = "/var/run/do%d";
inline constexpr char kRoute[] = "/var/run/current_gateway_route.txt";
inline constexpr char kReportEntries[] = "/var/run/iec61850entries%02d";  // how far IEDs have told
inline constexpr char kGateCounters[] = "/tmp/cpsbcommstaticsdata.txt";
inline constexpr char kHistory[] = "/tmp/histrydata%02d.dat";
inline constexpr char kShmLockFile[] = "/tmp/shmread.lck";
inline constexpr char kHeapReport[] = "/log/malloclog%d.log";
inline constexpr char kImageTemp[] = "/tmp/uImage.bin.tmp";
inline constexpr char kReboot[] = "/bin/reboot";
inline constexpr char kUptime[] = "/proc/uptime";
inline constexpr char kCpuStat[] = "/proc/stat";
inline constexpr char kMemInfo[] = "/proc/meminfo";
inline constexpr char kOwnDescriptor[] = "/proc/self/fd/%d";  // never below the root
inline constexpr char kCarrier[] = "/sys/class/net/%s/carrier";
inline constexpr char kHwClock[] = "/sbin/hwclock";
inline constexpr char kLocalTime[] = "/etc/localtime";
inline constexpr char kIpTool[] = "/sbin/ip";
inline constexpr char kIfconfig[] = "/sbin/ifconfig";
inline constexpr char kBinIfconfig[] = "/bin/ifconfig";
inline constexpr char kRouteTool[] = "/sbin/route";
inline constexpr char kBinRouteTool[] = "/bin/route";
}  // namespace paths
