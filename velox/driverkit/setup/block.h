// The life of a driver's block, which hangs on its port from the configuration to the exit.
//
//     if (Port* port = kit::NewBlock<Port>(commid)) ...    // ReadProtocolConfig
//     if (Port* port = kit::BlockOf<Port>(commid)) ...     // every other slot
//     kit::DeleteBlock<Port>(commid);                      // ProtocolExit
#pragma once

#include <new>

#include "base/log.h"
#include "driverkit/setup/pairmemory.h"
#include "records/state.h"

namespace kit {

template <class Block>
Block* BlockOf(int commid) {
  return IsExtInfoPtr(commid) && IsVeloxPtr(commid) ? static_cast<Block*>(SioParam[commid].ExtInfo)
                                                    : nullptr;
}

template <class Block>
void DeleteBlock(int commid) {
  if (!IsPort(commid)) return;
  ForgetPair(commid);
  delete static_cast<Block*>(SioParam[commid].ExtInfo);
  SioParam[commid].ExtInfo = nullptr;
}

// Takes the place of the port's earlier block, which `exit` ends. Null when there can be none.
template <class Block, class... Arguments>
Block* NewBlock(int commid, void (*exit)(int) = DeleteBlock<Block>, Arguments... arguments) {
  if (!IsVeloxPtr(commid)) return nullptr;
  exit(commid);
  auto* block = new (std::nothrow) Block(arguments...);
  if (block == nullptr)
    ConsolePrint("WARN(%04d): commid_%02d ExtInfo=malloc(%d) failed.\n", ProcessId(), commid + 1,
                 static_cast<int>(sizeof(Block)));
  SioParam[commid].ExtInfo = block;
  return block;
}

// Of ports that have a block.
inline bool Forwards(int commid) { return SioParam[commid].m_psVelox->PortType == PORT_FORWARDING; }

}  // namespace kit
