// The transport layer: fragments are cut into pieces that fit a frame, and put together again.
#pragma once

#include "drivers/dnp30/link/link.h"

// A piece that came in; a whole fragment goes on to the application layer.
void ProcessDataOfTransportLayer(int commid, int device, kit::Bytes piece);

// More of an answer is to come: new requests wait for it, but no longer than for an answer.
void Dnp30AwaitMore(int commid);

bool Dnp30TLSplitFrame(int commid, int device, bool direct, kit::Buffer buffer,
                       kit::Bytes fragment);
