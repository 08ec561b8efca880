// The properties of an MQTT 5 message as text.
#include "mqtt/clientstate.h"

namespace {
// The library's text carries a length and needn't end with a zero byte, so it is copied by length;
// zero or less gives an empty text.
std::string TextOf(const MQTTLenString& text) {
  return text.len > 0 ? std::string(text.data, static_cast<std::size_t>(text.len)) : "";
}

std::string ValueOf(const MQTTProperty& property) {
  const auto& value = property.value;
  switch (MQTTProperty_getType(property.identifier)) {
    case MQTTPROPERTY_TYPE_BYTE:
      return "value " + std::to_string(value.byte);
    case MQTTPROPERTY_TYPE_TWO_BYTE_INTEGER:
      return "value " + std::to_string(value.integer2);
    case MQTTPROPERTY_TYPE_FOUR_BYTE_INTEGER:
    case MQTTPROPERTY_TYPE_VARIABLE_BYTE_INTEGER:
      // Shown as signed: 4294967295 appears as -1.
      return "value " + std::to_string(static_cast<int>(value.integer4));
    case MQTTPROPERTY_TYPE_BINARY_DATA:
    case MQTTPROPERTY_TYPE_UTF_8_ENCODED_STRING:
      return "value len " + TextOf(value.data);
    case MQTTPROPERTY_TYPE_UTF_8_STRING_PAIR:
      return "key " + TextOf(value.data) + " value " + TextOf(value.value);
    default:
      // A type that isn't listed still gets its line, with the name alone.
      return "";
  }
}
}  // namespace

std::string logProperties(const MQTTProperties* props) {
  std::string lines;
  for (int i = 0; i < props->count; ++i) {
    const char* name = MQTTPropertyName(props->array[i].identifier);
    // An identifier that the library doesn't know has no name and is left out; a std::string can't
    // be made from null.
    if (name != nullptr)
      lines += "Property name " + std::string(name) + " " + ValueOf(props->array[i]) + "\n";
  }
  return lines;
}
