/*
 * Cuts fragments into numbered pieces for the link layer and joins the pieces that come in. The
 * byte in front of each piece marks the first and the last one and carries a sequence of six bits.
 * Each device has separate numbers for sending and receiving, and one fragment at a time being
 * assembled.
 */
#include "drivers/dnp30/link/transport.h"

#include <algorithm>

#include "base/log.h"
#include "drivers/dnp30/application.h"
#include "records/state.h"

namespace {

// The byte in front of a piece.
constexpr BYTE kFirst = 0x40;
constexpr BYTE kLast = 0x80;
constexpr BYTE kSequence = 0x3F;

// One byte of the frame's user data goes to the head, which leaves 249.
constexpr std::size_t kMostOfPiece = dnp3::kMostUserData - 1;
constexpr unsigned kOutOfSequence = 0x2000A;

BYTE After(BYTE sequence) { return (sequence + 1) & kSequence; }

}  // namespace

void Dnp30AwaitMore(int commid) {
  Dnp30Port(commid)->m_iALWaiting =
      static_cast<int>(kit::Period::TicksOf(SioParam[commid].m_psVelox->RetryTime));
}

void ProcessDataOfTransportLayer(int commid, int index, kit::Bytes piece) {
  if (piece.empty()) return;
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  const BYTE head = piece[0];
  const BYTE sequence = head & kSequence;
  const kit::Bytes content = piece.subspan(1);

  if ((head & kFirst) != 0) {
    device.m_bAssembling = true;
    device.m_sFragment.clear();
  } else if (!device.m_bAssembling || sequence != device.m_iExpectTLFrameNo) {
    // The piece is dropped, but the assembly and the expected number stay, so a repeated piece
    // does no harm and the right one can still follow.
    ConsolePrint(
        "(error) commid=%d TL Recv is not fit(ErrorNo = 0x%08x), frame seq=%d, expect seq=%d\n",
        commid, kOutOfSequence, sequence, device.m_iExpectTLFrameNo);
    return;
  }
  device.m_iExpectTLFrameNo = After(sequence);
  // A fragment that doesn't end is forgotten; the next first piece begins anew.
  if (device.m_sFragment.size() + content.size() > kMostFragment) {
    device.m_bAssembling = false;
    device.m_sFragment.clear();
    return;
  }
  device.m_sFragment.insert(device.m_sFragment.end(), content.begin(), content.end());
  if ((head & kLast) == 0) return Dnp30AwaitMore(commid);

  device.m_bAssembling = false;
  // Moved out first: work on the fragment may reset the device, and Dnp30InitParam clears
  // m_sFragment.
  const std::vector<BYTE> fragment = std::move(device.m_sFragment);
  device.m_sFragment.clear();
  ProcessDataOfApplicationLayer(commid, index, fragment);
}

bool Dnp30TLSplitFrame(int commid, int index, bool direct, kit::Buffer buffer,
                       kit::Bytes fragment) {
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  BYTE head = kFirst;
  while (!fragment.empty()) {
    const std::size_t size = std::min(fragment.size(), kMostOfPiece);
    // 600 bytes go as 249, 249 and 102, with heads 0x40, 0x00 and 0x80 plus the sequence; a single
    // piece has 0xC0.
    if (size == fragment.size()) head |= kLast;
    BYTE room[dnp3::kMostUserData];
    ByteWriter piece(room, sizeof room);
    piece.u8(head | device.m_iTLFrameNo).bytes(fragment.first(size));
    if (!Dnp30MakeCommand(commid, index, LINK_USER_DATA, direct, buffer,
                          {piece.data(), piece.size()}))
      return false;
    // Counted only after queuing, so a refused piece doesn't use up its number.
    device.m_iTLFrameNo = After(device.m_iTLFrameNo);
    fragment = fragment.subspan(size);
    head = 0;
  }
  return true;
}
