// Small things that the masters of A101, SPA-bus and CAN do alike: their port's block, the lines
// of their templates, and the end of a list for the protection host.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/log.h"
#include "driverkit/messages/protectmsg.h"
#include "driverkit/points/shares.h"
#include "driverkit/setup/block.h"
#include "driverkit/setup/items.h"
#include "records/state.h"

namespace protection {

using kit::BlockOf;

template <class Block>
void DeleteBlock(int commid) {
  if (!IsVeloxPtr(commid)) return;
  kit::DeleteBlock<Block>(commid);
  kit::SetStateShares(commid, {});
}

template <class Block>
Block* NewBlock(int commid) {
  Block* block = kit::NewBlock<Block>(commid, DeleteBlock<Block>);
  if (block == nullptr) return nullptr;
  block->commid = commid;
  block->m_psVelox = SioParam[commid].m_psVelox;
  return block;
}

// False on the standby unit of a redundant pair, whose port then shows no traffic.
bool Listens(int commid);
bool SetsClocks(int commid);

using Lines = std::vector<std::string>;
std::optional<Lines> ReadLines(const std::string& member);  // of the archive

// The walk over a template in which a line's first item, when it has one, is the number of entries
// that the open section may have by now. A keyword in the second item opens a section that size.
struct CountedSection {
  std::string_view keyword;
  std::function<void(int size)> open;
  std::function<int(int entry, kit::Items)> read;  // gives how many entries the line has filled
};
void ReadCounted(const Lines& lines, std::span<const CountedSection> sections);

// "Done", on the way that the data went, so that it can't overtake them.
void SendDone(kit::ProtectMessage& data);

}  // namespace protection
