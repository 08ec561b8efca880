// The link layer: whole frames to and from one peer, and whether its link is up. User data
// goes on to the transport layer. No answer on this layer is ever asked for.
#pragma once

#include "drivers/dnp30/port.h"

// The control byte of a frame without its direction.
enum LINK_FUNCTION : BYTE {
  LINK_ACK = 0x00,
  LINK_NACK = 0x01,
  LINK_STATUS = 0x0B,
  LINK_RESET = 0x40,
  LINK_RESET_USER = 0x41,
  LINK_USER_DATA = 0x44,
  LINK_REQUEST_STATUS = 0x49,
  LINK_TEST = 0x52,
  LINK_CONFIRMED_DATA = 0x53,
};

// Bytes of the line, in any pieces.
void Dnp30Receive(int commid, DNP30PORTPARAM& port, const BYTE* bytes, int count);

// Queues a frame. `direct` marks what a master says. False when the data is
// too long or the buffer full.
bool Dnp30MakeCommand(int commid, int device, LINK_FUNCTION function, bool direct,
                      kit::Buffer buffer, kit::Bytes data = {});

// Seconds that so many bytes take on a two-wire line, where only one side may speak; 0 on others.
double Dnp30TimeOnSharedLine(int commid, std::size_t bytes);

// The peer doesn't answer any more.
void Dnp30LinkLost(int commid, int device);

// To be called before anything else is done for a port: links begin anew with a new connection.
void Dnp30ForgetBrokenLine(int commid);
