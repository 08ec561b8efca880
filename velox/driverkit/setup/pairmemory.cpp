/*
 * Keeps what a pair knows in one map per port, filed under the master's port for both lines, with
 * device and type as the key.
 */
#include "driverkit/setup/pairmemory.h"

#include <map>
#include <utility>

#include "records/state.h"

namespace kit {
namespace {

std::map<std::pair<int, std::type_index>, PairEntry> memory[kMaxPorts];

int OwnerOf(int commid) {
  const int master = SioParam[commid].MasterPort;
  return master >= 0 && master < kMaxPorts ? master : commid;
}

}  // namespace

PairEntry& PairMemory(int commid, int device, std::type_index type) {
  // A new key gets an empty pointer, which SharedByPair fills.
  return memory[OwnerOf(commid)][{device, type}];
}

void ForgetPair(int commid) {
  if (commid >= 0 && commid < kMaxPorts) memory[OwnerOf(commid)].clear();
}

}  // namespace kit
