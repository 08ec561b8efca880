// A port's connection: messages in, and its queue out. A collecting port sends answers and expects
// nothing. A forwarding port has one request in flight, and HTTP doesn't say which request a reply
// is for: one that is late is made harmless by closing the connection that it would come on.
#pragma once

#include <string>
#include <string_view>

#include "drivers/gates/port.h"

namespace gates {

inline constexpr std::size_t kLongestText = 16382;
inline constexpr std::size_t kMostWaiting = 256;

// False, after a line with the maker's name, when there is no room for it.
bool Queue(Port& port, Outgoing outgoing, const std::string& maker);
// A request or an answer of the port's own.
bool QueueOwn(Port& port, std::string text, const std::string& maker, int gate = 0);

void Receive(Port& port, std::string_view bytes);
// First in every tick: notices that a connection has ended or has gone quiet.
void WatchLine(Port& port, double now);
void SendNext(Port& port, double now);
void CloseLine(Port& port);
// The next connection goes to another server, for which nothing that waits was made. Not while a
// command is in flight.
void Redial(Port& port);

}  // namespace gates
