// What terminals are told: the gateway's own answers, and the platform's replies on their way back.
#pragma once

#include <string_view>

#include "drivers/gates/port.h"

namespace gates {

inline constexpr char kNoGates[] = "网关配置的装置数量为空";

// Without success the code is 00002, which makes a terminal ask for its key again.
void MakeCPSBPostDataResponsePacket(Port& port, std::string_view content, bool success);
void MakeCPSBSMZZJGetRegResponsePacket(Port& port, std::string_view message, bool success);
// Of either driver. The text is the key, or says why there is none.
void MakeGetSecretKeyResponsePacket(Port& port, std::string_view text, bool success);

// Error 0 is success.
void MakeCPSBSMZZJPostDataResponsePacket(Port& port, int error, std::string_view message,
                                         std::string_view content = "");
// The same once for each entry of the request's "BaseInfo", with its "userId".
void MakeCPSBSMZZJPostDataResponsePacketWithuserId(Port& port, const http::Message& request,
                                                   int error, std::string_view message,
                                                   std::string_view content = "");

// From the forwarding port to the connection that asked, if it is still there. `secret`: the
// reply holds a key, which stays out of the logs.
void PassReplyBack(const Port& port, const Outgoing& request, const http::Message& reply,
                   bool secret);
void PassBodyBack(const Port& port, const Outgoing& request, std::string_view body, bool secret);
void PassRefusalBack(const Port& port, const Outgoing& request, std::string_view interfaceKind);

}  // namespace gates
