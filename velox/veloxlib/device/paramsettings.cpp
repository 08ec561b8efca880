// The address map of the parameter store: one pair of accessors per setting hides where it
// stands and in which order its bytes are. Numbers are big-endian.
#include <cstring>
#include <type_traits>

#include "base/bytes.h"
#include "device/paramstore.h"
#include "device/storefile.h"

namespace {

constexpr int kNowhere = -1;

// Address of entry n of a table of settings.
constexpr int Entry(int base, int stride, int count, int n) {
  return n >= 0 && n < count ? base + stride * n : kNowhere;
}
constexpr int Electrical(int base, int stride, int n) { return Entry(base, stride, 4, n); }
constexpr int Optical(int base, int stride, int n) { return Entry(base, stride, 2, n); }
constexpr int Output(int base, int stride, int n) { return Entry(base, stride, 4, n); }

// The first 16 serial ports keep their settings in a table each, the others in a block each.
constexpr int kTabledPorts = 16;
constexpr int kSerialPorts = 34;
struct PORT_SETTING {
  int table;
  int stride;
  int inBlock;
};
constexpr PORT_SETTING kBaud{60, 10, 0};
constexpr PORT_SETTING kLineControl{64, 10, 4};
constexpr PORT_SETTING kLineType{65, 10, 5};
constexpr PORT_SETTING kOpenFlags{66, 10, 6};
constexpr PORT_SETTING kHandshake{220, 1, 10};
constexpr PORT_SETTING kChars{236, 4, 11};
constexpr PORT_SETTING kRtsDtr{300, 2, 15};
constexpr PORT_SETTING kTimeStamp{336, 1, 17};
constexpr PORT_SETTING kGpsOutput{352, 1, 18};

constexpr int PortAddress(const PORT_SETTING& setting, int port) {
  if (port < 0 || port >= kSerialPorts) return kNowhere;
  if (port < kTabledPorts) return setting.table + setting.stride * port;
  const int block = port == 32 ? 384 : port == 33 ? 419 : 464 + 19 * (port - kTabledPorts);
  return block + setting.inBlock;
}

bool GetBytes(int addr, int len, void* dest) {
  BYTE bytes[20];
  if (addr == kNowhere || dest == nullptr || len > static_cast<int>(sizeof bytes) ||
      eeprom_read(addr, len, bytes) != 0)
    return false;
  std::memcpy(dest, bytes, static_cast<std::size_t>(len));
  return true;
}

void PutBytes(int addr, int len, const void* source) {
  if (addr != kNowhere) save_to_eeprom(addr, source, len);
}

template <class Number>
bool Get(int addr, Number* value) {
  BYTE bytes[sizeof(Number)];
  if (value == nullptr || !GetBytes(addr, sizeof bytes, bytes)) return false;
  *value = static_cast<Number>(ByteReader(bytes, sizeof bytes).number(sizeof bytes, true));
  return true;
}

template <class Number>
void Put(int addr, Number value) {
  BYTE bytes[sizeof(Number)];
  ByteWriter(bytes, sizeof bytes).number(static_cast<std::uint64_t>(value), sizeof bytes, true);
  PutBytes(addr, sizeof bytes, bytes);
}

// A setting of a serial port; ports that the store doesn't know have the usual one.
template <class Number>
void GetPort(const PORT_SETTING& setting, int port, Number* value,
             std::type_identity_t<Number> usual) {
  const int addr = PortAddress(setting, port);
  if (addr != kNowhere)
    Get(addr, value);
  else if (value != nullptr)
    *value = usual;
}

// The electrical and the optical interfaces in one row, 0 to 5.
template <class Access, class Value>
int OfSix(int net, Access electrical, Access optical, Value value) {
  if (net < 0 || net > 5) return 1;
  if (net < 4)
    electrical(net, value);
  else
    optical(net - 4, value);
  return 0;
}

void GetMac(int addr, void* mac6) {
  if (addr == kNowhere && mac6 != nullptr) std::memset(mac6, 0, 6);
  GetBytes(addr, 6, mac6);
}

}  // namespace

void read_2bytes_at_addr(int addr, WORD* value) { Get(addr, value); }
void save_2bytes_at_addr(int addr, WORD value) { Put(addr, value); }
void read_4bytes_at_addr(int addr, eeprom_u32_t* value) { Get(addr, value); }
void save_4bytes_at_addr(int addr, eeprom_u32_t value) { Put(addr, value); }

void read_version(char* version19) { GetBytes(829, 19, version19); }
void save_version(const char* version19) { PutBytes(829, 19, version19); }

void read_velox_run_degree(WORD* value) { Get(852, value); }
void save_velox_run_degree(WORD value) { Put(852, value); }
void read_protect_run_degree(WORD* value) { Get(852, value); }
void save_protect_run_degree(WORD value) { Put(852, value); }

void read_mac_addr(int net, void* mac6) { GetMac(Electrical(16, 6, net), mac6); }
void save_mac_addr(int net, const void* mac6) { PutBytes(Electrical(16, 6, net), 6, mac6); }
void read_ip_addr(int net, eeprom_u32_t* value) { Get(Electrical(40, 4, net), value); }
void save_ip_addr(int net, eeprom_u32_t value) { Put(Electrical(40, 4, net), value); }
void read_net_mask(int net, eeprom_u32_t* value) { Get(Electrical(368, 4, net), value); }
void save_net_mask(int net, eeprom_u32_t value) { Put(Electrical(368, 4, net), value); }
void read_gateway(int net, eeprom_u32_t* value) { Get(Electrical(403, 4, net), value); }
void save_gateway(int net, eeprom_u32_t value) { Put(Electrical(403, 4, net), value); }

void read_mac_addr_optical(int net, void* mac6) { GetMac(Optical(768, 6, net), mac6); }
void save_mac_addr_optical(int net, const void* mac6) { PutBytes(Optical(768, 6, net), 6, mac6); }
void read_ip_addr_optical(int net, eeprom_u32_t* value) { Get(Optical(780, 4, net), value); }
void save_ip_addr_optical(int net, eeprom_u32_t value) { Put(Optical(780, 4, net), value); }
void read_net_mask_optical(int net, eeprom_u32_t* value) { Get(Optical(788, 4, net), value); }
void save_net_mask_optical(int net, eeprom_u32_t value) { Put(Optical(788, 4, net), value); }
void read_gateway_optical(int net, eeprom_u32_t* value) { Get(Optical(796, 4, net), value); }
void save_gateway_optical(int net, eeprom_u32_t value) { Put(Optical(796, 4, net), value); }

int read_eeprom_mac_addr(int net, void* mac6) {
  return OfSix(net, read_mac_addr, read_mac_addr_optical, mac6);
}
int save_eeprom_mac_addr(int net, const void* mac6) {
  return OfSix(net, save_mac_addr, save_mac_addr_optical, mac6);
}
int read_eeprom_ip_addr(int net, eeprom_u32_t* value) {
  return OfSix(net, read_ip_addr, read_ip_addr_optical, value);
}
int save_eeprom_ip_addr(int net, eeprom_u32_t value) {
  return OfSix(net, save_ip_addr, save_ip_addr_optical, value);
}
int read_eeprom_net_mask(int net, eeprom_u32_t* value) {
  return OfSix(net, read_net_mask, read_net_mask_optical, value);
}
int save_eeprom_net_mask(int net, eeprom_u32_t value) {
  return OfSix(net, save_net_mask, save_net_mask_optical, value);
}
int read_eeprom_gateway(int net, eeprom_u32_t* value) {
  return OfSix(net, read_gateway, read_gateway_optical, value);
}
int save_eeprom_gateway(int net, eeprom_u32_t value) {
  return OfSix(net, save_gateway, save_gateway_optical, value);
}
int read_eeprom_dns(int net, eeprom_u32_t* dns) {
  const int addr = Entry(922, 4, 6, net);
  Get(addr, dns);
  return addr == kNowhere;
}
int save_eeprom_dns(int net, eeprom_u32_t dns) {
  const int addr = Entry(922, 4, 6, net);
  Put(addr, dns);
  return addr == kNowhere;
}
void read_eeprom_ip_config_mode(int net, BYTE* value) { Get(Electrical(916, 1, net), value); }
void save_eeprom_ip_config_mode(int net, BYTE value) { Put(Electrical(916, 1, net), value); }

void read_port_baudrate(int port, eeprom_u32_t* value) { GetPort(kBaud, port, value, 19200); }
void save_port_baudrate(int port, eeprom_u32_t value) { Put(PortAddress(kBaud, port), value); }
void read_port_linecontrol(int port, BYTE* value) { GetPort(kLineControl, port, value, 3); }
void save_port_linecontrol(int port, BYTE value) { Put(PortAddress(kLineControl, port), value); }
void read_port_linetype(int port, BYTE* value) { GetPort(kLineType, port, value, 0); }
void save_port_linetype(int port, BYTE value) { Put(PortAddress(kLineType, port), value); }
void read_port_oflag(int port, eeprom_u32_t* value) {
  GetPort(kOpenFlags, port, value, 0x70000000);
}
void save_port_oflag(int port, eeprom_u32_t value) { Put(PortAddress(kOpenFlags, port), value); }
void read_port_handshake(int port, BYTE* value) { GetPort(kHandshake, port, value, 2); }
void save_port_handshake(int port, BYTE value) { Put(PortAddress(kHandshake, port), value); }
void read_port_gps_output(int port, BYTE* value) { GetPort(kGpsOutput, port, value, 0); }
void save_port_gps_output(int port, BYTE value) { Put(PortAddress(kGpsOutput, port), value); }

void read_port_parameter(int port, eeprom_u32_t* baud, BYTE* control, BYTE* type,
                         eeprom_u32_t* oflag) {
  read_port_baudrate(port, baud);
  read_port_linecontrol(port, control);
  read_port_linetype(port, type);
  read_port_oflag(port, oflag);
}

void save_port_parameter(int port, eeprom_u32_t baud, BYTE control, BYTE type, eeprom_u32_t oflag) {
  save_port_baudrate(port, baud);
  save_port_linecontrol(port, control);
  save_port_linetype(port, type);
  save_port_oflag(port, oflag);
}

void read_port_chars(int port, BYTE* xon1, BYTE* xon2, BYTE* xoff1, BYTE* xoff2) {
  BYTE chars[4] = {17, 18, 19, 20};
  const int addr = PortAddress(kChars, port);
  if (addr != kNowhere && !GetBytes(addr, sizeof chars, chars)) return;
  BYTE* const places[] = {xon1, xon2, xoff1, xoff2};
  for (int i = 0; i < 4; ++i)
    if (places[i] != nullptr) *places[i] = chars[i];
}

void save_port_chars(int port, BYTE xon1, BYTE xon2, BYTE xoff1, BYTE xoff2) {
  const BYTE chars[] = {xon1, xon2, xoff1, xoff2};
  PutBytes(PortAddress(kChars, port), sizeof chars, chars);
}

void read_port_rts_dtr(int port, BYTE* rts, BYTE* dtr) {
  BYTE levels[2] = {1, 1};
  const int addr = PortAddress(kRtsDtr, port);
  if (addr != kNowhere && !GetBytes(addr, sizeof levels, levels)) return;
  if (rts != nullptr) *rts = levels[0] != 0;
  if (dtr != nullptr) *dtr = levels[1] != 0;
}

void save_port_rts_dtr(int port, BYTE rts, BYTE dtr) {
  constexpr BYTE kUnchanged = 255;
  const int addr = PortAddress(kRtsDtr, port);
  if (addr == kNowhere) return;
  if (rts != kUnchanged) Put(addr, BYTE{rts != 0});
  if (dtr != kUnchanged) Put(addr + 1, BYTE{dtr != 0});
}

void read_port_timestamp(int port, BYTE* flag) { GetPort(kTimeStamp, port, flag, 0); }

void save_port_timestamp(int port, BYTE flag) {
  const int addr = PortAddress(kTimeStamp, port);
  if (addr == kNowhere) return;
  Put(addr, BYTE{flag != 0});
  if (flag == 0) return;
  for (int other = 0; other < kSerialPorts; ++other)
    if (other != port) Put(PortAddress(kTimeStamp, other), BYTE{0});
}

void read_dscom_tr_config_word(int port, int* on) {
  if (on == nullptr) return;
  BYTE bits = 0;
  const int addr = Entry(854, 1, 5, port / 8);
  if (port < 0 || port >= kSerialPorts)
    *on = -1;
  else if (Get(addr, &bits))
    *on = bits >> port % 8 & 1;
}

void save_dscom_tr_config_word(int port, int on) {
  if (port < 0 || port >= kSerialPorts) return;
  // Eight ports share the byte: it stays locked between reading and writing.
  StoreFile store("r+be");
  const int addr = 854 + port / 8;
  BYTE bits = 0;
  if (!store.Read(addr, 1, &bits)) return;
  const BYTE bit = static_cast<BYTE>(1 << port % 8);
  bits = static_cast<BYTE>(on ? bits | bit : bits & ~bit);
  store.Write(addr, 1, &bits);
}

void read_dscom_data_comm_mode(int port, BYTE* value) {
  Get(Entry(866, 1, kSerialPorts, port), value);
}
void save_dscom_data_comm_mode(int port, BYTE value) {
  Put(Entry(866, 1, kSerialPorts, port), value);
}
void read_dscom_operation_mode(int port, BYTE* value) {
  Get(Entry(900, 1, kTabledPorts, port), value);
}
void save_dscom_operation_mode(int port, BYTE value) {
  Put(Entry(900, 1, kTabledPorts, port), value);
}

void read_timezone(eeprom_i32_t* value) { Get(332, value); }
void save_timezone(eeprom_i32_t value) { Put(332, value); }
void read_in_gps_pulse_interface(BYTE* value) { Get(438, value); }
void save_in_gps_pulse_interface(BYTE value) { Put(438, value); }
void read_in_gps_pulse_type(BYTE* value) { Get(439, value); }
void save_in_gps_pulse_type(BYTE value) { Put(439, value); }
void read_in_gps_tmmessage_interface(BYTE* value) { Get(440, value); }
void save_in_gps_tmmessage_interface(BYTE value) { Put(440, value); }
void read_in_gps_tmmessage_protocol(BYTE* value) { Get(441, value); }
void save_in_gps_tmmessage_protocol(BYTE value) { Put(441, value); }
void read_in_gps_tmmessage_timezone(eeprom_i32_t* value) { Get(442, value); }
void save_in_gps_tmmessage_timezone(eeprom_i32_t value) { Put(442, value); }
void read_out_gps_pulse_type(BYTE* value) { Get(446, value); }
void save_out_gps_pulse_type(BYTE value) { Put(446, value); }
void read_out_gps_tmmessage_protocol(BYTE* value) { Get(447, value); }
void save_out_gps_tmmessage_protocol(BYTE value) { Put(447, value); }
void read_out_gps_tmmessage_timezone(eeprom_i32_t* value) { Get(448, value); }
void save_out_gps_tmmessage_timezone(eeprom_i32_t value) { Put(448, value); }
void read_second_out_gps_pulse_type(int output, BYTE* value) { Get(Output(804, 1, output), value); }
void save_second_out_gps_pulse_type(int output, BYTE value) { Put(Output(804, 1, output), value); }
void read_second_out_gps_tmmessage_protocol(int output, BYTE* value) {
  Get(Output(808, 1, output), value);
}
void save_second_out_gps_tmmessage_protocol(int output, BYTE value) {
  Put(Output(808, 1, output), value);
}
void read_second_out_gps_tmmessage_timezone(int output, eeprom_i32_t* value) {
  Get(Output(812, 4, output), value);
}
void save_second_out_gps_tmmessage_timezone(int output, eeprom_i32_t value) {
  Put(Output(812, 4, output), value);
}

void read_eeprom_out_gps_pulse_type(int output, BYTE* value) {
  output == 0 ? read_out_gps_pulse_type(value) : read_second_out_gps_pulse_type(output - 1, value);
}
void save_eeprom_out_gps_pulse_type(int output, BYTE value) {
  output == 0 ? save_out_gps_pulse_type(value) : save_second_out_gps_pulse_type(output - 1, value);
}
void read_eeprom_out_gps_tmmessage_protocol(int output, BYTE* value) {
  output == 0 ? read_out_gps_tmmessage_protocol(value)
              : read_second_out_gps_tmmessage_protocol(output - 1, value);
}
void save_eeprom_out_gps_tmmessage_protocol(int output, BYTE value) {
  output == 0 ? save_out_gps_tmmessage_protocol(value)
              : save_second_out_gps_tmmessage_protocol(output - 1, value);
}
void read_eeprom_out_gps_tmmessage_timezone(int output, eeprom_i32_t* value) {
  output == 0 ? read_out_gps_tmmessage_timezone(value)
              : read_second_out_gps_tmmessage_timezone(output - 1, value);
}
void save_eeprom_out_gps_tmmessage_timezone(int output, eeprom_i32_t value) {
  output == 0 ? save_out_gps_tmmessage_timezone(value)
              : save_second_out_gps_tmmessage_timezone(output - 1, value);
}

void read_in_irigb_interface(BYTE* value) { Get(452, value); }
void save_in_irigb_interface(BYTE value) { Put(452, value); }
void read_in_irigb_timezone(eeprom_i32_t* value) { Get(453, value); }
void save_in_irigb_timezone(eeprom_i32_t value) { Put(453, value); }
void read_out_irigb_timezone(eeprom_i32_t* value) { Get(457, value); }
void save_out_irigb_timezone(eeprom_i32_t value) { Put(457, value); }
void read_pulse_compare(BYTE* value) { Get(461, value); }
void save_pulse_compare(BYTE value) { Put(461, value); }
void read_tmsource(BYTE* value) { Get(462, value); }
void save_tmsource(BYTE value) { Put(462, value); }
void read_in_irigb_standard(BYTE* value) { Get(463, value); }
void save_in_irigb_standard(BYTE value) { Put(463, value); }

void read_msntp_is_setuped_as_server(BYTE* value) { Get(859, value); }
void save_msntp_is_setuped_as_server(BYTE value) { Put(859, value); }
int read_msntp_server_ip_addr(eeprom_u32_t* addr) {
  Get(860, addr);
  return 0;
}
int save_msntp_server_ip_addr(eeprom_u32_t addr) {
  Put(860, addr);
  return 0;
}
void read_msntp_client_access_separation(WORD* value) { Get(864, value); }
void save_msntp_client_access_separation(WORD value) { Put(864, value); }

void read_txd_select(WORD* threshold, WORD* mode) {
  Get(56, threshold);
  if (Get(58, mode) && *mode != 0) *mode = 0xFFFF;
}

void save_txd_select(WORD threshold, WORD mode) {
  Put(56, threshold);
  Put(58, static_cast<WORD>(mode != 0 ? 0xFFFF : 0));
}

void read_lcd_bla_light_style(BYTE* value) { Get(828, value); }
void save_lcd_bla_light_style(BYTE value) { Put(828, value); }
void read_eeprom_webupdate_progress(BYTE* value) { Get(920, value); }
void save_eeprom_webupdate_progress(BYTE value) { Put(920, value); }

void read_eeprom_uboot_env_reset_flag(UBOOT_ENV_RESET* flag) {
  BYTE value = 0;
  if (flag != nullptr && Get(921, &value))
    *flag = value != 0 ? DO_NOT_RESET_UBOOT_ENV : HAVE_TO_RESET_UBOOT_ENV;
}

void save_eeprom_uboot_env_reset_flag(UBOOT_ENV_RESET flag) {
  Put(921, BYTE{flag != HAVE_TO_RESET_UBOOT_ENV});
}

void read_admin_password(eeprom_i32_t* value) { Get(946, value); }
void save_admin_password(eeprom_i32_t value) { Put(946, value); }
