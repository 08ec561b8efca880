// BAMS's device lines are battery systems, whose clusters answer at consecutive addresses. Each has
// the same seven sections of registers: cell voltages, temperatures and so on. Requests are those
// of Modbus; a reply repeats the register and counts its bytes in a word:
//
//     address function register(2) bytes(2) data CRC
//
// Points go cluster by cluster, and within one section by section.
#pragma once

#include "driverkit/line/modbusline.h"
#include "drivers/building/port.h"

namespace bams {

using building::Bytes;
using building::Collector;

inline constexpr int kSections = 7;  // DTDY DTWD CFDGL ZHL DTSOC BLNMOS XTZHL
inline constexpr int kCellVoltages = 0;
// Where each section's registers begin; a template counts from there.
inline constexpr WORD kBlocks[kSections] = {0x0800, 0x1000, 0x1800, 0x2000, 0x2800, 0x3000, 0xF800};
inline constexpr std::size_t kReplyHead = 6;

// One value of a reply.
struct BAMSREGCFG {
  BYTE m_u8RegCfgArray = 0;   // its bytes; 0 ends the map
  char m_chRegCfgType = 's';  // 'f' a float, 'x' 'y' 'z' bit fields, others integers
  char m_chDataType = 'a';    // 'a' an analog point, 'd' digital ones
  int point = 0;              // its first, within the cluster

  int points() const {
    return m_chDataType == 'd' && m_chRegCfgType >= 'x' ? 8 * m_u8RegCfgArray : 1;
  }
};

struct BAMSCODE {
  kit::RequestList list;  // a request's firstPoint is its place among the section's registers
  std::vector<BAMSREGCFG> map;
  std::array<std::size_t, kit::RequestList::kMost> firstValue{};  // of each request, in the map
  int wTotalData = 0;                                             // registers
};

struct BAMSTEMPLATE {
  bool missing = false;  // no such template, or one that can't be read
  std::array<BAMSCODE, kSections> sections;
  int iDevCuAiNum = 0;  // points of one cluster
  int iDevCuDiNum = 0;
};

// A battery system.
struct BAMSDEVDEF {
  int m_u8DevAddrNum = 0;  // clusters
  int m_u8DevAddrIdx = 0;  // the one that is being polled
  int firstCluster = 0;    // its place among those of the port
  int letter = 0;          // its position in the port's send sequence
  std::shared_ptr<const BAMSTEMPLATE> map;
  // Each section's place among all registers of the port. Served points are counted from it.
  std::array<int, kSections> wStartNo{};
};

// What a cluster has beside its building::Device.
struct BAMSCLUSTER {
  int battery = 0;
  // The request to send next. Were it the same for all clusters, two requests and an even number
  // of clusters would leave half of every cluster unread.
  std::array<BYTE, kSections> bCurAddrIdx{};
};

// Its devices are the battery systems of the port's lines, and on a collecting port their clusters.
struct BAMSPORTPARAM : building::Port {
  using Port::Port;

  std::vector<BAMSDEVDEF> batteries;
  std::vector<BAMSCLUSTER> clusters;  // by device
  kit::StatusPoints status;           // of the systems
  kit::ModbusSlaveLine master;
};

inline BAMSPORTPARAM* PortOf(int commid) {
  return static_cast<BAMSPORTPARAM*>(building::PortOf(commid));
}

// The section that a letter of the send sequence asks for; -1: none that the template has.
int SectionAsked(char letter, const BAMSTEMPLATE& map);
// Each request for cell voltages goes on to the next cluster. Without any, one is asked for ever.
bool GoesOn(const kit::SendSequence& sequence, const BAMSTEMPLATE& map);
// `reply` is without header and check sum.
void BAMSProcessData(int commid, building::Port& port, Bytes reply);
kit::Shown BAMSShownBy(Bytes frame);  // a request, or a reply
void ProvBamsRecvDataToBuf(int commid, BAMSPORTPARAM& port, Bytes piece);

}  // namespace bams
