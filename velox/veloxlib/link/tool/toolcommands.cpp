// The tool's requests: one table of commands, and those that look at or set the front end
// itself. Points are in toolviews.cpp, whole files in tooltransfer.cpp.
#include <unistd.h>

#include <array>
#include <cstring>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "device/netcard.h"
#include "device/paramstore.h"
#include "link/tool/porthelp.h"
#include "link/tool/toolservice.h"
#include "link/tool/toolviews.h"
#include "link/tool/transfer/tooltransfer.h"
#include "port/portqueue.h"

namespace {

using Request = const ToolRequest&;

constexpr std::size_t kTextBlock = 512;
constexpr std::size_t kTextRoom = kRingBytes;
constexpr int kPortsInAReply = 25;
constexpr BYTE encry_flag = 0;  // nothing is encrypted

void Echo(Request r) { Reply(r, r.data); }

// --- identity and addresses -------------------------------------------------------------

void DeviceInformation(Request r) {
  std::vector<BYTE> reply(16 + 4 * 256 + 8);
  ByteWriter out(reply);
  out.u32be(HostIpAddr.AllIpAddr[0]).u32be(HostIpAddr.AllIpAddr[1]);
  out.u8(static_cast<BYTE>(MaxPortNum)).u32be(0).u8(encry_flag);
  out.u8(static_cast<BYTE>(iGet_com_port)).u8(0x80);
  for (const char* text : {DeviceName, Version, VersionDate, Manufacturer}) {
    const std::string gb = ToolText(text);
    out.bytes(gb.c_str(), gb.size() + 1);
  }
  out.u32be(HostIpAddr.AllIpAddr[2]).u32be(HostIpAddr.AllIpAddr[3]);
  Reply(r, std::span(reply).first(out.size()));
}

void SetAddressesOlderForm(Request r) {
  const std::size_t count = r.data.size() / 8;
  ByteReader in(r.data);
  in.skip(count * 4);  // the addresses that are replaced
  bool changed = false;
  for (std::size_t i = 0; i < std::min<std::size_t>(count, kNetCards); ++i) {
    const DWORD address = in.u32be();
    if (address == 0) continue;
    ConsolePrint("%d: %08x\n", static_cast<int>(i), address);
    changed = changed || HostIpAddr.AllIpAddr[i] != address;
    HostIpAddr.AllIpAddr[i] = address;
  }
  if (!changed) return;
  WriteNetCardIpAddr();
  RebootFlag = 1;
}

void ReadMacs(Request r) {
  Reply(r, {reinterpret_cast<const BYTE*>(NetCardMacCode), sizeof NetCardMacCode});
}

void SetMacs(Request r) {
  if (r.data.size() != 28) {
    Refuse(r, r.data);
    return;
  }
  for (int i = 0; i < kNetCards; ++i) {
    const std::span<const BYTE> mac = r.data.subspan(static_cast<std::size_t>(i) * 6, 6);
    if (std::any_of(mac.begin(), mac.end(), [](BYTE b) { return b != 0; }))
      std::memcpy(NetCardMacCode[i], mac.data(), mac.size());
  }
  WriteNetMacCode();
  Echo(r);
}

void ReadAddresses(Request r) {
  std::array<BYTE, 64> reply{};
  ByteWriter out(reply);
  for (DWORD address : HostIpAddr.AllIpAddr) out.u32be(address);
  DWORD dns[kNetCards] = {};
  for (int i = 0; i < kNetCards; ++i) {
    read_net_mask(i, &HostIpAddr.NetMaskIpAddr[i]);
    read_gateway(i, &HostIpAddr.GatewayAddr[i]);
    read_eeprom_dns(i, &dns[i]);
  }
  for (DWORD mask : HostIpAddr.NetMaskIpAddr) out.u32be(mask);
  for (DWORD gateway : HostIpAddr.GatewayAddr) out.u32be(gateway);
  for (DWORD server : dns) out.u32be(server);
  Reply(r, reply);
}

void SetAddresses(Request r) {
  constexpr std::size_t kPlain = 48;
  constexpr std::size_t kWithDns = 64;
  if (r.data.size() != kPlain && r.data.size() != kWithDns) {
    VLOG("SetAddresses: %zu bytes are no address block\n", r.data.size());
    return;
  }
  ByteReader in(r.data);
  bool changed = false;
  const auto take = [&](DWORD(&table)[kNetCards], void (*save)(int, eeprom_u32_t),
                        bool zeroCounts) {
    for (int i = 0; i < kNetCards; ++i) {
      const DWORD value = in.u32be();
      if (value == table[i] || (value == 0 && !zeroCounts)) continue;
      table[i] = value;
      save(i, value);
      changed = true;
    }
  };
  take(HostIpAddr.AllIpAddr, save_ip_addr, false);
  take(HostIpAddr.NetMaskIpAddr, save_net_mask, false);
  take(HostIpAddr.GatewayAddr, save_gateway, true);
  if (r.data.size() == kWithDns) {
    for (int i = 0; i < kNetCards; ++i) save_eeprom_dns(i, in.u32be());
    changed = true;
  }
  if (changed) RebootFlag = 1;
}

// --- by-pass ports, monitor, debug texts ------------------------------------------------

void WriteByPass(Request r) {
  if (r.port >= MaxPortNum || SioParam[r.port].ByPassFlag == 0) return;
  const DWORD client = ToolSession(r.client).CommIp;
  DsDedurizuvu.dUdplocktime = TimeEx2();
  if (DsDedurizuvu.LockCommIpUdp == 0) DsDedurizuvu.LockCommIpUdp = client;
  if (DsDedurizuvu.LockCommIpUdp != client) return;
  AddNode(r.port, r.data.data(), static_cast<int>(r.data.size()));
  Echo(r);
}

void Monitor(Request r, BYTE flag) {
  UDP_SET_DEF& session = ToolSession(r.client);
  int entry = -1;
  if (r.port < MaxPortNum) {
    entry = r.port;
    ConsolePrint(flag ? "vtconfig(%08X) 设置端口%d上传数据报文标识！\n"
                      : "vtconfig(%08X) 清除端口%d上传数据报文标识！\n",
                 session.CommIp, r.port + 1);
  } else if (r.port >= 200 && r.port <= 202) {
    entry = MaxPortNum + r.port - 200;
    if (r.port == 200)
      DebugPrint(flag ? "设置hostA报文上传客户端标志!" : "清除hostA报文上传客户端标志!");
  }
  if (entry >= 0 && entry < kWatchPorts) session.WatchPort[entry] = flag;
  Echo(r);
}

void SetSessionFlag(Request r, BYTE UDP_SET_DEF::*flag) {
  if (!r.data.empty()) ToolSession(r.client).*flag = r.data[0] != 0;
}

void SetAllTexts(Request r) {
  SetSessionFlag(r, &UDP_SET_DEF::bAllDebugFlag);
  ConsolePrint("DsDedurizuvu->TcpsetParam.bAllDebugFlag=%d\n",
               DsDedurizuvu.TcpsetParam.bAllDebugFlag);
}

void SetSystemTexts(Request r) {
  SetSessionFlag(r, &UDP_SET_DEF::bSysDebugFlag);
  ConsolePrint(
      "DsDedurizuvu->TcpsetParam.bSysDebugFlag=%d msg->MsgData[0]=%d pUdpParam->bSysDebugFlag=%d "
      "typeflag=%d\n",
      DsDedurizuvu.TcpsetParam.bSysDebugFlag, r.data.empty() ? 0 : r.data[0],
      DsDedurizuvu.UdpParam[r.client.idx].bSysDebugFlag, r.client.typeflag);
}

void SetEventFlag(Request r, BYTE UDP_SET_DEF::*flag, const char* on, const char* off) {
  if (r.data.empty()) return;
  SetSessionFlag(r, flag);
  UdpSendDebug(r.data[0] ? on : off, kDebugSystem);
}

// --- texts in blocks --------------------------------------------------------------------

void TextBlock(Request r, const std::string& text) {
  ByteReader in(r.data);
  const std::size_t block = in.u16be();
  if (!in.ok()) return;
  std::array<BYTE, 2 + kTextBlock> reply{};
  ByteWriter out(reply);
  out.u16be(static_cast<WORD>(block));
  if (block * kTextBlock < text.size()) {
    const std::string part = text.substr(block * kTextBlock, kTextBlock);
    out.bytes(part.data(), part.size());
  }
  Reply(r, std::span(reply).first(out.size()));
}

void AppendLine(std::string& text, const std::string& line) {
  const std::string gb = ToolText(line);
  if (text.size() + gb.size() + 1 <= kTextRoom) text.append(gb.c_str(), gb.size() + 1);
}

int GetProtocolTotalNum() {
  int count = 0;
  while (FunCallPtr[count + 1].ProtocolName && *FunCallPtr[count + 1].ProtocolName) ++count;
  return count;
}

void ProtocolNames(Request r) {
  std::string text;
  for (int i = 1; i <= GetProtocolTotalNum(); ++i) AppendLine(text, FunCallPtr[i].ProtocolName);
  TextBlock(r, text);
}

void ProtocolVersions(Request r) {
  if (r.port >= GetProtocolTotalNum()) return;
  std::string text;
  for (int i = 1; i <= GetProtocolTotalNum(); ++i) {
    const char* version = FunCallPtr[i].CfgVersion;
    AppendLine(text, std::string(FunCallPtr[i].ProtocolName) + (version ? version : ""));
  }
  VLOG(" response protocol version %04X\n", r.command);
  TextBlock(r, text);
}

void PortHelp(Request r) {
  std::string text;
  for (const char* line : PortConfigInfo) AppendLine(text, line);
  TextBlock(r, text);
}

// --- statistics and states --------------------------------------------------------------

void LoadFigures(Request r) {
  const int cpu = DsDedurizuvu.cpu_use;
  if (cpu > 100) VLOG("got cpu_use weird number is %d\n", cpu);
  std::array<BYTE, 12> reply;
  ByteWriter(reply)
      .u32be(static_cast<DWORD>(cpu))
      .f32be(static_cast<float>(DsDedurizuvu.memory.used_rate))
      .f32be(static_cast<float>(DsDedurizuvu.disk_use_rate));
  Reply(r, reply);
}

void PortStatistics(Request r) {
  for (int first = 0; first < MaxPortNum; first += kPortsInAReply) {
    std::array<BYTE, 2 + 20 * kPortsInAReply> reply{};
    ByteWriter out(reply);
    out.u16be(static_cast<WORD>(first));
    for (int i = first; i < std::min<int>(first + kPortsInAReply, MaxPortNum); ++i) {
      const SIO_PARAM_DEF& port = SioParam[i];
      for (std::uint64_t counter : {std::uint64_t{port.MsgNum}, std::uint64_t{port.LostSyncCnt},
                                    std::uint64_t{port.ErrMsgNum}, std::uint64_t{port.RecvCharNum},
                                    std::uint64_t{port.SendCharNum}})
        out.u32be(static_cast<DWORD>(counter));
    }
    Reply(r, std::span(reply).first(out.size()));
  }
}

void ClearPortStatistics(Request r) {
  for (int i = 0; i < MaxPortNum; ++i) {
    SIO_PARAM_DEF& port = SioParam[i];
    port.MsgNum = port.LostSyncCnt = port.ErrMsgNum = port.RecvCharNum = port.SendCharNum = 0;
  }
  Echo(r);
}

void ReplyBits(Request r, std::initializer_list<bool> bits) {
  BYTE value = 0;
  int shift = 0;
  for (bool bit : bits) value = static_cast<BYTE>(value | bit << shift++);
  Reply(r, {&value, 1});
}

void FrontEndPair(Request r) {
  const FEND_DEF& fend = DsDedurizuvu.FendMsg;
  ReplyBits(r, {fend.SendTxdDataFlag[0] == 1, fend.SendTxdDataFlag[1] == 1,
                fend.FendExistFlag[0] == 1, fend.FendExistFlag[1] == 1});
}

void HostLinks(Request r) {
  const auto& link = DsDedurizuvu.HostLink;
  ReplyBits(r,
            {link[0].Status == 0, link[1].Status == 0, link[0].InitOk != 0, link[1].InitOk != 0});
}

void PortStates(Request r) {
  std::vector<BYTE> reply;
  for (int i = 0; i < MaxPortNum; ++i) {
    const SIO_PARAM_DEF& port = SioParam[i];
    if (port.ProtocolIdx <= 1) continue;
    reply.push_back(static_cast<BYTE>(i));
    reply.push_back(static_cast<BYTE>((port.Status & 1) | (port.CurrentPort == i) << 1));
  }
  // The TCP client hears it too, whoever asked; a TCP request is also answered to session 0.
  SendToolMessage(r.port, r.command | 0x8000, reply, {r.client.idx, 0});
  if (DsDedurizuvu.SocketTcp > 0) SendToolMessage(r.port, r.command | 0x8000, reply, {0, 1});
}

// --- clock, restart ---------------------------------------------------------------------

void SyncHardwareClock() {
  ConsolePrint("TIP_(%04d): Syncing hardware clock to system time\n", ProcessId());
  if (::access(FilePath(paths::kLocalTime).c_str(), F_OK) == 0)
    execute(0, FilePath(paths::kHwClock).c_str(), "-w", "-u", nullptr);
  else
    execute(0, FilePath(paths::kHwClock).c_str(), "-w", nullptr);
}

void SetClock(Request r) {
  ByteReader in(r.data);
  DAY_TIME t{};
  t.Year = in.u16be();
  for (BYTE DAY_TIME::*field :
       {&DAY_TIME::Month, &DAY_TIME::Day, &DAY_TIME::Hour, &DAY_TIME::Min, &DAY_TIME::Sec})
    t.*field = static_cast<BYTE>(in.u16be());
  if (!in.ok()) return;
  SetLocalTimeEx(&t);
  ConsolePrint("TIP_(%04d): time: %02d/%02d/%02d_%02d:%02d:%02d\n", ProcessId(), t.Month, t.Day,
               t.Year, t.Hour, t.Min, t.Sec);
  SyncHardwareClock();
}

void ReadClock(Request r) {
  const DAY_TIME t = LocalNow();
  std::array<BYTE, 9> reply;
  ByteWriter(reply).u16be(t.Year).u8(t.Month).u8(t.Day).u8(t.Hour).u8(t.Min).u8(t.Sec).u16be(
      t.mSec);
  Reply(r, reply);
}

void EchoAndRaise(Request r, BYTE& flag) {
  ConsolePrint(" type=%03x, len=%d\n", r.command, static_cast<int>(r.data.size()));
  Echo(r);
  flag = 1;
}

// ----------------------------------------------------------------------------------------

struct Command {
  WORD code;
  void (*run)(Request);
};

constexpr Command kCommands[] = {
    {0x0101, DeviceInformation},
    {0x0102, DeviceInformation},
    {0x0103, SetAddressesOlderForm},
    {0x0109, ReadMacs},
    {0x0110, SetMacs},
    {0x0111, ReadAddresses},
    {0x0112, SetAddresses},
    {0x0142, WriteByPass},
    {0x0161, [](Request r) { Monitor(r, 1); }},
    {0x0162, [](Request r) { Monitor(r, 0); }},
    {0x0201, ProtocolNames},
    {0x0203, PortHelp},
    {0x0204, ProtocolVersions},
    {0x0205, LoadFigures},
    {0x0211, PortStatistics},
    {0x0212, ClearPortStatistics},
    {0x0213, [](Request r) { ShowRealData(r, PNT_AI); }},
    {0x0214, [](Request r) { ShowRealData(r, PNT_DI); }},
    {0x0215, [](Request r) { ShowRealData(r, PNT_PI); }},
    {0x0216, [](Request r) { ShowRealData(r, PNT_FIX); }},
    {0x0217, FrontEndPair},
    {0x0218, [](Request r) { ShowRealData(r, PNT_SAM); }},
    {0x0221, TransferBlock},  // configuration archive
    {0x0222, TransferBlock},
    {0x0223, TransferBlock},  // kernel image
    {0x0224, TransferBlock},
    {0x0225, [](Request) {}},
    {0x0226, [](Request) {}},
    {0x0227, TransferBlock},  // program
    {0x0228, TransferBlock},
    {0x0229, TransferBlock},  // program and libraries
    {0x0230, TransferBlock},
    {0x0231, SetClock},
    {0x0232, [](Request) { StopSend = StopSend == 0; }},
    {0x0240, SetAllTexts},
    {0x0241, SetSystemTexts},
    {0x0242, [](Request r) { SetSessionFlag(r, &UDP_SET_DEF::bYkytDebugFlag); }},
    {0x0243, [](Request r) { SetSessionFlag(r, &UDP_SET_DEF::bProtocolDebugFlag); }},
    {0x0255, [](Request r) { EchoAndRaise(r, RestartFlag); }},
    {0x0256, [](Request r) { EchoAndRaise(r, RebootFlag); }},
    {0x0300, ManualSetAoData},
    {0x0301, ManualSetAiData},
    {0x0302, ManualSetDiData},
    {0x0303, ManualSetPiData},
    {0x0304, ManualSetFixData},
    {0x0305, ManualSetSoeData},
    {0x0306, ManualYkYtCmd},
    {0x0307, ManualSetSamData},
    {0x0310, HostLinks},
    {0x0311, PortStates},
    {0x0312,
     [](Request r) {
       SetEventFlag(r, &UDP_SET_DEF::bSoeDataFlag, "设置上传Soe！", "清除设置上传Soe标志！");
     }},
    {0x0313, ReadClock},
    {0x0315,
     [](Request r) {
       SetEventFlag(r, &UDP_SET_DEF::bSoaDataFlag, "设置上传Soa！", "清除设置上传Soa标志！");
     }},
    {0x0316, ManualSetDoData},
    {0x0A27, TransferBlock},  // raw configuration
    {0x0A28, TransferBlock},
};

}  // namespace

void SetUdpCmdProcess(const ToolRequest& request) {
  for (const Command& command : kCommands)
    if (command.code == request.command) {
      command.run(request);
      return;
    }
  ConsolePrint("default(may not in use) type=%03x, len=%d\n", request.command,
               static_cast<int>(request.data.size()));
}
