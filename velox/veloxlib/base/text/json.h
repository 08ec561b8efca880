// JSON for clouds, hosts and the management link: cJSON behind an owning pointer. Members leave
// in the order in which they were added, and the text is cJSON's own to the byte.
//
//     Json values = Json::Array();
//     values.push(Json::Object().add("name", name).add("value", 230.5));
//     Send(Json::Object().add("sn", serial).add("data", std::move(values)).compact());
//
// What comes from outside is asked without a check at every step: whatever is missing or of
// another type gives nothing.
//
//     const Json order = Json::Parse(payload);
//     const std::optional<int> step = order["body"]["step"].integer();
//     for (JsonView point : order["points"].items()) Use(point["name"].text().value_or(""));
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

struct cJSON;

// A value inside a Json, or none. It and its texts last as long as that Json.
class JsonView {
 public:
  JsonView() = default;
  explicit operator bool() const { return node_ != nullptr; }

  // An object's first member of that name: in any letter case, as cJSON finds it, or exactly.
  JsonView operator[](std::string_view key) const;
  JsonView exact(std::string_view key) const;
  JsonView at(int index) const;           // of an array
  std::vector<JsonView> items() const;    // of an array
  std::vector<JsonView> members() const;  // of an object
  std::string_view key() const;           // of a member

  bool isObject() const;
  bool isArray() const;
  bool isNull() const;
  std::optional<std::string_view> text() const;  // a 0 stands behind it
  std::optional<double> number() const;
  // Without the fraction; a number beyond the range gives the range's end.
  std::optional<int> integer() const;
  std::optional<std::int64_t> integer64() const;
  std::optional<bool> boolean() const;

  // Empty for none.
  std::string formatted() const;  // cJSON_Print
  std::string compact() const;    // cJSON_PrintUnformatted

 protected:
  explicit JsonView(cJSON* node) : node_(node) {}
  cJSON* node_ = nullptr;
  friend class Json;
};

// Owns a value with all that is inside it. Texts are UTF-8 and end at their first 0.
class Json : public JsonView {
 public:
  Json() = default;      // none
  Json(std::nullptr_t);  // null
  Json(const char* text) : Json(std::string_view(text != nullptr ? text : "")) {}
  Json(const std::string& text) : Json(std::string_view(text)) {}
  Json(std::string_view text);
  // A bool is true or false, all others are numbers. A float shows the digits of its double.
  template <class Value>
  requires std::is_arithmetic_v<Value> Json(Value value)
      : Json(std::is_same_v<Value, bool> ? Boolean(value != 0)
                                         : Number(static_cast<double>(value))) {}
  static Json Object();
  static Json Array();
  static Json Raw(std::string_view json);  // printed as it stands: a number with fixed decimals
  static Json Copy(JsonView value);
  // None when the text doesn't begin with a value. What follows the value isn't looked at.
  static Json Parse(std::string_view text);
  static std::string Unreadable(std::string_view text);  // from where Parse gives up, to its end

  Json(Json&& other) noexcept : JsonView(std::exchange(other.node_, nullptr)) {}
  Json& operator=(Json&& other) noexcept;
  ~Json();

  // Behind an object's members, also when it has the key already. None adds nothing.
  Json& add(std::string_view key, Json value) &;
  Json&& add(std::string_view key, Json value) && { return std::move(add(key, std::move(value))); }
  // Behind an array's items.
  Json& push(Json value) &;
  Json&& push(Json value) && { return std::move(push(std::move(value))); }
  // In the place of the member `key` of an object inside this value (or of this value itself),
  // or behind its members: for filling in a template. False when it is no object.
  bool set(JsonView object, std::string_view key, Json value);

 private:
  static Json Owning(cJSON* node);
  static Json Boolean(bool value);
  static Json Number(double value);
};
