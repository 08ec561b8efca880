// A port's second socket, for the few drivers that call their devices over it.
#pragma once

#include <cstddef>

// One datagram to the second link's address, at once and past the port's queue. Nothing tells
// whether it arrived.
void SendOnSecondSocket(int commid, const void* bytes, std::size_t count);
