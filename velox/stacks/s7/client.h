// A connection to an S7 PLC. Every call waits for the PLC's answer, so it belongs to a thread
// beside the main loop; each gives 0 or a Result:
//
//     s7::S7Object plc = s7::Cli_Create();
//     int result = Cli_ConnectTo(*plc, "192.168.0.1", 0, 2);
//     if (result == 0) result = Cli_ReadArea(*plc, s7::S7AreaDB, 10, 0, 20, s7::S7WLByte, bytes);
//     if (result != 0) Print(s7::Cli_ErrorText(result));
//
// A request that stays without an answer ends the connection. Nothing is ever sent twice.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>

#include "stacks/isotcp/isotcp.h"
#include "stacks/s7/messages.h"

namespace s7 {

enum ConnectionType { CONNTYPE_PG = 1, CONNTYPE_OP = 2, CONNTYPE_BASIC = 3 };

struct Client {
  static constexpr int kPduAskedFor = 480;

  Client() = default;
  Client(const Client&) = delete;
  Client& operator=(const Client&) = delete;
  ~Client();

  std::uint16_t port = isotcp::kTcpPort;
  std::chrono::milliseconds patience{3000};  // for the connection, and for each answer
  std::atomic<bool> interrupted = false;     // by any thread, for good: nothing waits any more

  // The calls' own.
  std::string address;
  int connectionType = CONNTYPE_PG;
  std::uint16_t localTsap = 0x0100, remoteTsap = 0x0102;
  int socket = -1;
  std::optional<isotcp::Connection> link;
  std::uint16_t reference = 0;
  int pduLength = 0;
};

using S7Object = std::unique_ptr<Client>;
inline S7Object Cli_Create() { return std::make_unique<Client>(); }
inline void Cli_Destroy(S7Object& client) { client.reset(); }

void Cli_SetConnectionType(Client& client, int type);
void Cli_SetConnectionParams(Client& client, const std::string& address, std::uint16_t localTsap,
                             std::uint16_t remoteTsap);
int Cli_Connect(Client& client);  // to what was said last
// Makes the remote TSAP of the connection type, the rack and the slot.
int Cli_ConnectTo(Client& client, const std::string& address, int rack, int slot);
void Cli_Disconnect(Client& client);
bool Cli_GetConnected(Client& client);  // notices that the PLC has hung up meanwhile
inline int Cli_GetPduLength(const Client& client) { return client.pduLength; }

int Cli_SetSessionPassword(Client& client, std::string_view password);
int Cli_ClearSessionPassword(Client& client);
int Cli_SetPlcDateTime(Client& client, const std::tm& time);

// In as many requests as the agreed length makes necessary.
int Cli_ReadArea(Client& client, int area, int dbNumber, int start, int amount, int wordLen,
                 std::uint8_t* data);
// In one request. 0 says that it went through; each item has a Result of its own.
int Cli_ReadMultiVars(Client& client, std::span<TS7DataItem> items);
int Cli_WriteMultiVars(Client& client, std::span<TS7DataItem> items);

}  // namespace s7
