// What the gateway and its gates have in common at the dov platform: both register with a serial
// number and get two identifiers, report properties, and answer requests on "<topic>/reply".
#pragma once

#include <optional>
#include <span>

#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"

namespace pubsub::dov {

// dovproperties.cpp: the gateway's table of thirteen.
void init_dov_properties(Port& port);
bool calc_dov_properties_value(Port& port);  // true when a figure has changed
// False when one of the members names a property and can't be stored; the others are.
bool WriteProperties(Port& port, const std::vector<JsonView>& members);
std::string PropertyText(std::string_view text);  // cut to the 31 bytes that a property has
void AddProperty(Json& properties, const DOV_PROPERTIES& property);

// dovmessages.cpp

// A document that begins with its sender, the time and a new message id.
Json Stamped(const char* key, const std::string& sender);

// Takes "productId" and "deviceId" from a registration's reply; true when it had both.
bool TakeIdentifiers(JsonView reply, std::string& productId, std::string& deviceId);
// The three request topics below `base`.
std::array<std::string, 3> RequestTopics(const std::string& base);

// Subscribes to `topics`, in place of what the device has from that place on in `dovTopics`.
void Listen(const Port& port, Device& device, std::size_t place,
            std::span<const std::string> topics);

enum class Request { kNone, kRegistered, kRead, kWrite, kInvoke };
Request RequestOf(std::string_view topic);
inline bool IsForChild(std::string_view topic) { return topic.find("child") != topic.npos; }

// Replies.
inline constexpr char kTooLarge[] = "message too large";
Json ReplyHead(JsonView request);
Json Refusal(JsonView request, int code, const char* why);
Json ReadReply(JsonView request, std::span<const DOV_PROPERTIES> table);
void Reply(const Port& port, const Inbound& request, const Json& reply);

}  // namespace pubsub::dov
