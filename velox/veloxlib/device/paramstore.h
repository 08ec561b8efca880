// The parameter store, /opt/data/eeprom.bin: the identity and the board settings of the
// gateway, shared with its other programs. Every access opens the file under a semaphore,
// so what another program has written is seen at once and nothing is cached.
//
// Numbers outside a setting's range address nothing: a read leaves its destination alone
// or gives the default, a write does nothing. When the store can't be read, destinations
// stay as they were: set them first.
#pragma once

#include "base/types.h"

using eeprom_u32_t = std::uint32_t;
using eeprom_i32_t = std::int32_t;

inline constexpr int kParameterStoreBytes = 950;

int eeprom_initialize();  // 0, or -1 without its semaphore
void eeprom_uninitialize();
int eeprom_read(int addr, int len, void* dest);  // 0, or -1 unless every byte was read
int eeprom_write(int addr, int len, const void* source);
void read_from_eeprom(int addr, void* dest, int len);
void save_to_eeprom(int addr, const void* source, int len);  // never below address 16
void read_2bytes_at_addr(int addr, WORD* value);
void save_2bytes_at_addr(int addr, WORD value);
void read_4bytes_at_addr(int addr, eeprom_u32_t* value);
void save_4bytes_at_addr(int addr, eeprom_u32_t value);

// Identity. The serial number is the identifier itself when that is text, else its digits.
void read_equipment_guid(void* guid16);
void save_equipment_guid(const void* guid16);
void read_equipment_sn(char* buf, int len);
void read_version(char* version19);
void save_version(const char* version19);

// Starts that did not last.
void read_velox_run_degree(WORD* degree);
void save_velox_run_degree(WORD degree);
void read_protect_run_degree(WORD* degree);
void save_protect_run_degree(WORD degree);

// Network interfaces: electrical 0 to 3, optical 0 to 1. An address has its first octet in
// the high byte.
void read_mac_addr(int net, void* mac6);
void save_mac_addr(int net, const void* mac6);
void read_ip_addr(int net, eeprom_u32_t* addr);
void save_ip_addr(int net, eeprom_u32_t addr);
void read_net_mask(int net, eeprom_u32_t* mask);
void save_net_mask(int net, eeprom_u32_t mask);
void read_gateway(int net, eeprom_u32_t* gateway);
void save_gateway(int net, eeprom_u32_t gateway);
void read_mac_addr_optical(int net, void* mac6);
void save_mac_addr_optical(int net, const void* mac6);
void read_ip_addr_optical(int net, eeprom_u32_t* addr);
void save_ip_addr_optical(int net, eeprom_u32_t addr);
void read_net_mask_optical(int net, eeprom_u32_t* mask);
void save_net_mask_optical(int net, eeprom_u32_t mask);
void read_gateway_optical(int net, eeprom_u32_t* gateway);
void save_gateway_optical(int net, eeprom_u32_t gateway);

// The six interfaces counted together, the optical ones as 4 and 5. 0, or 1 for another number.
int read_eeprom_mac_addr(int net, void* mac6);
int save_eeprom_mac_addr(int net, const void* mac6);
int read_eeprom_ip_addr(int net, eeprom_u32_t* addr);
int save_eeprom_ip_addr(int net, eeprom_u32_t addr);
int read_eeprom_net_mask(int net, eeprom_u32_t* mask);
int save_eeprom_net_mask(int net, eeprom_u32_t mask);
int read_eeprom_gateway(int net, eeprom_u32_t* gateway);
int save_eeprom_gateway(int net, eeprom_u32_t gateway);
int read_eeprom_dns(int net, eeprom_u32_t* dns);
int save_eeprom_dns(int net, eeprom_u32_t dns);
void read_eeprom_ip_config_mode(int net, BYTE* mode);
void save_eeprom_ip_config_mode(int net, BYTE mode);

// Serial ports 0 to 33. Above that, reads give the line's usual settings.
void read_port_baudrate(int port, eeprom_u32_t* baud);
void save_port_baudrate(int port, eeprom_u32_t baud);
void read_port_linecontrol(int port, BYTE* control);  // bits 0-1 data - 5, 2-3 stop, 4-6 parity
void save_port_linecontrol(int port, BYTE control);
void read_port_linetype(int port, BYTE* type);
void save_port_linetype(int port, BYTE type);
void read_port_oflag(int port, eeprom_u32_t* oflag);
void save_port_oflag(int port, eeprom_u32_t oflag);
void read_port_parameter(int port, eeprom_u32_t* baud, BYTE* control, BYTE* type,
                         eeprom_u32_t* oflag);
void save_port_parameter(int port, eeprom_u32_t baud, BYTE control, BYTE type, eeprom_u32_t oflag);
void read_port_handshake(int port, BYTE* handshake);
void save_port_handshake(int port, BYTE handshake);
void read_port_chars(int port, BYTE* xon1, BYTE* xon2, BYTE* xoff1, BYTE* xoff2);
void save_port_chars(int port, BYTE xon1, BYTE xon2, BYTE xoff1, BYTE xoff2);
void read_port_rts_dtr(int port, BYTE* rts, BYTE* dtr);
void save_port_rts_dtr(int port, BYTE rts, BYTE dtr);  // 255 leaves a level as it is
void read_port_timestamp(int port, BYTE* flag);
void save_port_timestamp(int port, BYTE flag);  // one port at most carries it
void read_port_gps_output(int port, BYTE* flag);
void save_port_gps_output(int port, BYTE flag);
void read_dscom_tr_config_word(int port, int* on);  // -1 for another port
void save_dscom_tr_config_word(int port, int on);
void read_dscom_data_comm_mode(int port, BYTE* mode);
void save_dscom_data_comm_mode(int port, BYTE mode);
void read_dscom_operation_mode(int port, BYTE* mode);  // ports 0 to 15
void save_dscom_operation_mode(int port, BYTE mode);

// Time sources and outputs.
void read_timezone(eeprom_i32_t* zone);
void save_timezone(eeprom_i32_t zone);
void read_in_gps_pulse_interface(BYTE* value);
void save_in_gps_pulse_interface(BYTE value);
void read_in_gps_pulse_type(BYTE* value);
void save_in_gps_pulse_type(BYTE value);
void read_in_gps_tmmessage_interface(BYTE* value);
void save_in_gps_tmmessage_interface(BYTE value);
void read_in_gps_tmmessage_protocol(BYTE* value);
void save_in_gps_tmmessage_protocol(BYTE value);
void read_in_gps_tmmessage_timezone(eeprom_i32_t* zone);
void save_in_gps_tmmessage_timezone(eeprom_i32_t zone);
void read_out_gps_pulse_type(BYTE* value);
void save_out_gps_pulse_type(BYTE value);
void read_out_gps_tmmessage_protocol(BYTE* value);
void save_out_gps_tmmessage_protocol(BYTE value);
void read_out_gps_tmmessage_timezone(eeprom_i32_t* zone);
void save_out_gps_tmmessage_timezone(eeprom_i32_t zone);
// Further outputs 0 to 3.
void read_second_out_gps_pulse_type(int output, BYTE* value);
void save_second_out_gps_pulse_type(int output, BYTE value);
void read_second_out_gps_tmmessage_protocol(int output, BYTE* value);
void save_second_out_gps_tmmessage_protocol(int output, BYTE value);
void read_second_out_gps_tmmessage_timezone(int output, eeprom_i32_t* zone);
void save_second_out_gps_tmmessage_timezone(int output, eeprom_i32_t zone);
// All five outputs, the first as 0.
void read_eeprom_out_gps_pulse_type(int output, BYTE* value);
void save_eeprom_out_gps_pulse_type(int output, BYTE value);
void read_eeprom_out_gps_tmmessage_protocol(int output, BYTE* value);
void save_eeprom_out_gps_tmmessage_protocol(int output, BYTE value);
void read_eeprom_out_gps_tmmessage_timezone(int output, eeprom_i32_t* zone);
void save_eeprom_out_gps_tmmessage_timezone(int output, eeprom_i32_t zone);
void read_in_irigb_interface(BYTE* value);
void save_in_irigb_interface(BYTE value);
void read_in_irigb_standard(BYTE* value);
void save_in_irigb_standard(BYTE value);
void read_in_irigb_timezone(eeprom_i32_t* zone);
void save_in_irigb_timezone(eeprom_i32_t zone);
void read_out_irigb_timezone(eeprom_i32_t* zone);
void save_out_irigb_timezone(eeprom_i32_t zone);
void read_pulse_compare(BYTE* value);
void save_pulse_compare(BYTE value);
void read_tmsource(BYTE* value);
void save_tmsource(BYTE value);

// Network time.
void read_msntp_is_setuped_as_server(BYTE* value);
void save_msntp_is_setuped_as_server(BYTE value);
int read_msntp_server_ip_addr(eeprom_u32_t* addr);
int save_msntp_server_ip_addr(eeprom_u32_t addr);
void read_msntp_client_access_separation(WORD* value);
void save_msntp_client_access_separation(WORD value);

// The board.
enum UBOOT_ENV_RESET { HAVE_TO_RESET_UBOOT_ENV = 0, DO_NOT_RESET_UBOOT_ENV = 1 };
void read_txd_select(WORD* threshold, WORD* mode);  // mode: 0 off, 0xFFFF on
void save_txd_select(WORD threshold, WORD mode);
void read_lcd_bla_light_style(BYTE* value);
void save_lcd_bla_light_style(BYTE value);
void read_eeprom_webupdate_progress(BYTE* value);
void save_eeprom_webupdate_progress(BYTE value);
void read_eeprom_uboot_env_reset_flag(UBOOT_ENV_RESET* flag);
void save_eeprom_uboot_env_reset_flag(UBOOT_ENV_RESET flag);
void read_admin_password(eeprom_i32_t* code);
void save_admin_password(eeprom_i32_t code);
