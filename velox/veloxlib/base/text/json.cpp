#include "base/text/json.h"

#include <cjson/cJSON.h>

#include <memory>

#include "base/bytes.h"

namespace {

std::string Taken(char* printed) {
  const std::unique_ptr<char, decltype(&cJSON_free)> owner(printed, cJSON_free);
  return printed != nullptr ? printed : "";
}

template <class Int>
std::optional<Int> Whole(std::optional<double> number) {
  if (!number) return std::nullopt;
  return SaturatedTo<Int>(*number);
}

}  // namespace

JsonView JsonView::operator[](std::string_view key) const {
  return JsonView(isObject() ? cJSON_GetObjectItem(node_, std::string(key).c_str()) : nullptr);
}

JsonView JsonView::exact(std::string_view key) const {
  if (!isObject()) return {};
  return JsonView(cJSON_GetObjectItemCaseSensitive(node_, std::string(key).c_str()));
}

JsonView JsonView::at(int index) const {
  return JsonView(isArray() ? cJSON_GetArrayItem(node_, index) : nullptr);
}

std::vector<JsonView> JsonView::items() const {
  std::vector<JsonView> all;
  for (cJSON* item = isArray() ? node_->child : nullptr; item != nullptr; item = item->next)
    all.push_back(JsonView(item));
  return all;
}

std::vector<JsonView> JsonView::members() const {
  std::vector<JsonView> all;
  for (cJSON* item = isObject() ? node_->child : nullptr; item != nullptr; item = item->next)
    all.push_back(JsonView(item));
  return all;
}

std::string_view JsonView::key() const {
  return node_ != nullptr && node_->string != nullptr ? node_->string : "";
}

bool JsonView::isObject() const { return cJSON_IsObject(node_) != 0; }
bool JsonView::isArray() const { return cJSON_IsArray(node_) != 0; }
bool JsonView::isNull() const { return cJSON_IsNull(node_) != 0; }

std::optional<std::string_view> JsonView::text() const {
  if (!cJSON_IsString(node_)) return std::nullopt;
  return node_->valuestring;
}

std::optional<double> JsonView::number() const {
  if (!cJSON_IsNumber(node_)) return std::nullopt;
  return node_->valuedouble;
}

std::optional<int> JsonView::integer() const { return Whole<int>(number()); }
std::optional<std::int64_t> JsonView::integer64() const { return Whole<std::int64_t>(number()); }

std::optional<bool> JsonView::boolean() const {
  if (!cJSON_IsBool(node_)) return std::nullopt;
  return cJSON_IsTrue(node_) != 0;
}

std::string JsonView::formatted() const { return Taken(cJSON_Print(node_)); }
std::string JsonView::compact() const { return Taken(cJSON_PrintUnformatted(node_)); }

Json Json::Owning(cJSON* node) {
  Json json;
  json.node_ = node;
  return json;
}

Json::Json(std::nullptr_t) : JsonView(cJSON_CreateNull()) {}
Json::Json(std::string_view text) : JsonView(cJSON_CreateString(std::string(text).c_str())) {}
Json Json::Boolean(bool value) { return Owning(cJSON_CreateBool(value)); }
Json Json::Number(double value) { return Owning(cJSON_CreateNumber(value)); }
Json Json::Object() { return Owning(cJSON_CreateObject()); }
Json Json::Array() { return Owning(cJSON_CreateArray()); }
Json Json::Raw(std::string_view json) { return Owning(cJSON_CreateRaw(std::string(json).c_str())); }
Json Json::Copy(JsonView value) { return Owning(cJSON_Duplicate(value.node_, 1)); }

// From a copy with a 0 behind it: given a length alone, cJSON may read one byte further.
Json Json::Parse(std::string_view text) { return Owning(cJSON_Parse(std::string(text).c_str())); }

std::string Json::Unreadable(std::string_view text) {
  const std::string whole(text);
  const char* end = nullptr;
  const Json value = Owning(cJSON_ParseWithOpts(whole.c_str(), &end, 0));
  return !value && end != nullptr ? end : "";
}

Json& Json::operator=(Json&& other) noexcept {
  cJSON_Delete(std::exchange(node_, std::exchange(other.node_, nullptr)));
  return *this;
}

Json::~Json() { cJSON_Delete(node_); }

Json& Json::add(std::string_view key, Json value) & {
  if (isObject() && cJSON_AddItemToObject(node_, std::string(key).c_str(), value.node_))
    value.node_ = nullptr;
  return *this;
}

Json& Json::push(Json value) & {
  if (isArray() && cJSON_AddItemToArray(node_, value.node_)) value.node_ = nullptr;
  return *this;
}

bool Json::set(JsonView object, std::string_view key, Json value) {
  if (!object.isObject() || !value) return false;
  const std::string name(key);
  const bool taken = object[key]
                         ? cJSON_ReplaceItemInObject(object.node_, name.c_str(), value.node_)
                         : cJSON_AddItemToObject(object.node_, name.c_str(), value.node_);
  if (taken) value.node_ = nullptr;
  return taken;
}
