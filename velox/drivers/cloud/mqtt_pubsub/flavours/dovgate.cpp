// dov_sub_cpsb and dov_sub_smzzj: two gates as children of the registered gateway, and the next two
// for each further device. The gate relay
// lists its gates in /opt/reg_<kind>_data and leaves each passage as a file in /opt/dov/<kind>.
// A cycle publishes one thing: a child's registration, its properties, or one passage.
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>

#include "base/file.h"
#include "base/paths.h"
#include "drivers/cloud/mqtt_pubsub/flavours/dov.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"

namespace pubsub {
namespace {

namespace fs = std::filesystem;
using dov::Request;

constexpr int kRefused = 0;  // "code"
constexpr int kPatientTries = 5;
constexpr std::size_t kMostWaiting = 2000;
constexpr std::size_t kLongestSerial = 63;
constexpr std::uintmax_t kLargestRecord = 4 << 20;
constexpr const char* kGateFields[] = {"GateNo",        "GatePort", "GateType",  "GateChannel",
                                       "GateDirection", "RegionNo", "RegionType"};

const char* KindWord(const Device& device) { return Is(device, kDovSubCpsb) ? "cpsb" : "smzzj"; }

std::string TopicOf(const Port& port, const std::string& child) {
  return "/" + port.productId + "/" + port.deviceId + "/child/" + child;
}

DOV_SUBDEVICE* ChildWith(Device& device, std::string DOV_SUBDEVICE::*field, std::string_view text) {
  const auto found = std::ranges::find(device.dov_child, text, field);
  return found == device.dov_child.end() ? nullptr : &*found;
}

// The child that a member names, and the first one where it is no text.
DOV_SUBDEVICE* ChildNamed(Device& device, std::string DOV_SUBDEVICE::*field, JsonView member) {
  const auto text = member.text();
  return text ? ChildWith(device, field, *text) : device.dov_child.data();
}

// In `dovTopics`: the reply to its registration, then its requests.
std::size_t PlaceOf(const Device& device, const DOV_SUBDEVICE& child) {
  return &child == device.dov_child.data() ? 0 : device.dovTopics.size() / 2;
}

// --- the list of gates ---

// True when the line counts: it is the child's already, or has all its fields. The last one keeps
// its line end, as the platform has always had it.
bool TakeGateLine(std::string_view line, DOV_SUBDEVICE& child) {
  const std::size_t first = line.find(',');
  if (first == line.npos) return false;
  const std::string_view serial = line.substr(0, std::min(first, kLongestSerial));
  if (serial == child.childDeviceSn) return true;
  child.childDeviceSn = serial;
  for (std::size_t i = 0; i < std::size(kGateFields); ++i) {
    const bool isLast = i + 1 == std::size(kGateFields);
    const std::size_t end = isLast ? line.size() : line.find(',');
    if (end == line.npos) return false;
    child.props.resize(std::max(child.props.size(), i + 1));
    child.props[i] = {.name = kGateFields[i],
                      .vtype = 's',
                      .valuestring = dov::PropertyText(line.substr(0, end))};
    if (!isLast) line.remove_prefix(end + 1);
  }
  return true;
}

// The gates of the devices of its kind that stand before it.
int GatesBefore(const Port& port, const Device& device) {
  return 2 * static_cast<int>(std::ranges::count_if(port.m_psDevices, [&](const Device& other) {
           return other.index < device.index && other.flavour == device.flavour &&
                  other.publishes();
         }));
}

// A gate for both directions has two lines, and is one child.
void read_dov_sub_cpsb_properties(const Port& port, Device& device) {
  const File list(std::fopen(FilePath(Printed(paths::kGateList, KindWord(device))).c_str(), "r"));
  if (!list) return;
  const std::array before{device.dov_child[0].childDeviceSn, device.dov_child[1].childDeviceSn};
  char line[256];
  std::vector<std::string> taken;
  const int others = GatesBefore(port, device);
  for (std::size_t i = 0; i < before.size() && std::fgets(line, sizeof line, list.get());) {
    const std::string serial = std::string(line, std::strcspn(line, ",")).substr(0, kLongestSerial);
    if (std::ranges::count(taken, serial) != 0) continue;
    if (std::ssize(taken) < others) {
      if (std::ranges::count(std::string_view(line), ',') + 1 >= std::ssize(kGateFields))
        taken.push_back(serial);
    } else if (TakeGateLine(line, device.dov_child[i])) {
      taken.push_back(serial);
      ++i;
    }
  }
  if (device.dov_child[1].childDeviceSn == device.dov_child[0].childDeviceSn)
    device.dov_child[1] = {};
  // Another gate in a child's place must not speak under the identifiers of the one before.
  for (std::size_t i = 0; i < before.size(); ++i) {
    DOV_SUBDEVICE& child = device.dov_child[i];
    if (child.childDeviceSn != before[i])
      child = {.childDeviceSn = child.childDeviceSn, .props = child.props};
  }
}

// --- a child's own documents ---

std::string build_dov_sub_device_register(const DOV_SUBDEVICE& child) {
  return dov::Stamped("deviceSn", child.childDeviceSn).formatted();
}

std::string build_dov_sub_device_whole_properties(const DOV_SUBDEVICE& child) {
  Json properties = Json::Object();
  for (const DOV_PROPERTIES& property : child.props) dov::AddProperty(properties, property);
  return dov::Stamped("deviceId", child.deviceId)
      .add("properties", std::move(properties))
      .formatted();
}

// False when nothing is left to do for the child, or when the platform leaves it without an answer:
// then it goes on asking, and holds up nobody.
bool Introduce(Port& port, Device& device, DOV_SUBDEVICE& child) {
  if (child.childDeviceSn.empty()) return false;
  if (!child.dov_sub_register_flag) {
    const std::string topic = TopicOf(port, child.childDeviceSn) + "/register";
    dov::Listen(port, device, PlaceOf(device, child), std::array{topic + "/reply"});
    if (Publish(port, topic, build_dov_sub_device_register(child))) ++child.tries;
    return child.tries <= kPatientTries;
  }
  if (child.dov_sub_device_props_send_flag) return false;
  child.dov_sub_device_props_send_flag =
      port.announcements.send(port, TopicOf(port, child.deviceId) + "/properties/report",
                              build_dov_sub_device_whole_properties(child));
  return true;
}

// --- passages ---

// Files whose event is on its way. All devices of a kind take from the same folder.
std::map<fs::path, MqttReceipt> tmp_file_to_del;

void Remove(const fs::path& file) {
  if (std::remove(file.c_str()) != 0)
    ConsolePrint("dov subdevice  data remove file %s failed\n", file.c_str());
}

// Under a hidden name it stands in nobody's way, and can still be looked at.
void SetAside(const fs::path& file, const char* why) {
  VLOG("%s is set aside: %s\n", file.c_str(), why);
  std::error_code ignored;
  fs::rename(file, file.parent_path() / ("." + file.filename().native()), ignored);
}

// One whose port has gone with its outbox is taken again.
void RemoveDelivered() {
  std::erase_if(tmp_file_to_del, [](const auto& sent) {
    const auto& [file, fate] = sent;
    const MqttDelivery delivery = *fate;
    if (delivery == MqttDelivery::kDelivered) Remove(file);
    if (delivery == MqttDelivery::kFailed) SetAside(file, "the broker refuses it");
    return delivery != MqttDelivery::kPending || fate.use_count() == 1;
  });
}

Json RecordIn(const fs::path& file) {
  std::error_code failure;
  const std::uintmax_t size = fs::file_size(file, failure);
  if (failure || size > kLargestRecord) return {};
  std::string text(size, 0);
  const bool whole = !std::ifstream(file).read(text.data(), std::ssize(text)).fail();
  return whole ? Json::Parse(text) : Json();
}

std::string build_dov_sub_device_event_data(const DOV_SUBDEVICE& child, Json record) {
  return dov::Stamped("deviceId", child.deviceId).add("data", std::move(record)).formatted();
}

// Files that wait for a gate that isn't registered yet, or for another device's turn, with the
// gate's number: they aren't read each time.
std::map<fs::path, std::string> waitingFor;

bool IsOthers(const Port& port, const Device& device, std::string_view gate) {
  return std::ranges::any_of(port.m_psDevices, [&](const Device& other) {
    return &other != &device && other.flavour == device.flavour &&
           std::ranges::count(other.dov_child, gate, &DOV_SUBDEVICE::childDeviceSn) != 0;
  });
}

// The list keeps a gate that has been exchanged, and the new one may have no device left. Any
// number may come, so not all are told.
void NoteStranger(const Device& device, const std::string& gate) {
  constexpr std::size_t kMostTold = 100;
  static std::set<std::string> told;
  if (told.size() < kMostTold && told.insert(gate).second)
    VLOG("passages of gate %s are deleted: no device registers it. Each has two gates of %s\n",
         gate.substr(0, kLongestSerial).c_str(),
         Printed(paths::kGateList, KindWord(device)).c_str());
}

bool HasToWait(const Port& port, Device& device, const std::string& gate) {
  const DOV_SUBDEVICE* child = ChildWith(device, &DOV_SUBDEVICE::childDeviceSn, gate);
  return !gate.empty() &&
         (child != nullptr ? !child->dov_sub_register_flag : IsOthers(port, device, gate));
}

// True when the file had its turn, whatever became of it.
bool PublishPassage(Port& port, Device& device, const fs::path& file) {
  if (const auto known = waitingFor.find(file); known != waitingFor.end()) {
    if (HasToWait(port, device, known->second)) return false;
    waitingFor.erase(known);
  }
  Json record = RecordIn(file);
  if (!record) {
    SetAside(file, "it is no JSON");
    return true;
  }
  // A gate's number may come without quotes, and is no less that gate's.
  const auto gate = TextOrNumber(record["GateNo"]);
  const DOV_SUBDEVICE* child =
      gate ? ChildWith(device, &DOV_SUBDEVICE::childDeviceSn, *gate) : device.dov_child.data();
  const std::string number = gate ? *gate : child->childDeviceSn;
  if (HasToWait(port, device, number)) {
    if (waitingFor.size() >= kMostWaiting) waitingFor.clear();
    waitingFor[file] = number;
    return false;
  }
  if (child == nullptr) {
    PUBSUB_INFO("收到非注册车牌识别闸机的数据");
    NoteStranger(device, number);
    Remove(file);
  } else if (!child->dov_sub_register_flag) {
    SetAside(file, "it names no gate");
  } else if (MqttReceipt fate;
             port.outbox.send(port, TopicOf(port, child->deviceId) + "/event/realtimeData",
                              build_dov_sub_device_event_data(*child, std::move(record)), &fate)) {
    tmp_file_to_del[file] = fate;
  }
  return true;
}

void PublishPassage(Port& port, Device& device) {
  const fs::path folder = fs::path(FilePath(paths::kDovFolder)) / KindWord(device);
  std::error_code failure, ignored;
  if (!fs::is_directory(folder, ignored)) return ConsolePrint("invalid path: %s\n", folder.c_str());
  for (fs::directory_iterator entry(folder, failure); entry != fs::directory_iterator();
       entry.increment(failure))
    if (!entry->path().filename().native().starts_with('.') && entry->is_regular_file(ignored) &&
        !tmp_file_to_del.contains(entry->path()) && PublishPassage(port, device, entry->path()))
      return;
  if (failure) ConsolePrint("opendir[%s] error: %s\n", folder.c_str(), failure.message().c_str());
}

// --- requests ---

bool process_dov_sub_devices_register_reply(const Port& port, Device& device, JsonView reply) {
  DOV_SUBDEVICE* child = ChildNamed(device, &DOV_SUBDEVICE::childDeviceSn, reply["deviceSn"]);
  if (child == nullptr || !dov::TakeIdentifiers(reply, child->productId, child->deviceId))
    return false;
  child->dov_sub_register_flag = device.dov_register_flag = true;
  dov::Listen(port, device, PlaceOf(device, *child) + 1,
              dov::RequestTopics(TopicOf(port, child->deviceId)));
  return true;
}

Json process_dov_sub_device_properties_read_and_reply(Device& device, JsonView request) {
  const DOV_SUBDEVICE* child = ChildNamed(device, &DOV_SUBDEVICE::deviceId, request["deviceId"]);
  if (child == nullptr) return dov::Refusal(request, kRefused, "not expected deviceId");
  return dov::ReadReply(request, child->props);
}

}  // namespace

void DovGateTick(Port& port, Device& device, double now) {
  if (port.dov_register_flag && device.takeCycle(now)) {
    read_dov_sub_cpsb_properties(port, device);
    // Without a broker the passages wait where they are, not in the offline folder as well.
    if (!Introduce(port, device, device.dov_child[0]) &&
        !Introduce(port, device, device.dov_child[1]) && port.outbox.takes(port))
      PublishPassage(port, device);
  }
  RemoveDelivered();
}

void dov_subdevice_subscribe_process(Port& port, Device& device, const Inbound& message) {
  ConsolePrint("got topic: %s\n", message.topic.c_str());
  if (!dov::IsForChild(message.topic)) return;
  switch (dov::RequestOf(message.topic)) {
    case Request::kRegistered:
      return PUBSUB_INFO(process_dov_sub_devices_register_reply(port, device, message.json)
                             ? "dov sub devices register success"
                             : "dov sub devices  register faild");
    case Request::kRead:
      return dov::Reply(port, message,
                        process_dov_sub_device_properties_read_and_reply(device, message.json));
    case Request::kWrite:
      return dov::Reply(port, message,
                        dov::Refusal(message.json, kRefused, "no writable properties"));
    default:
      return;
  }
}

void DovGateRefusal(Port& port, Device&, const Inbound& message) {
  const Request kind = dov::RequestOf(message.topic);
  if ((kind == Request::kRead || kind == Request::kWrite) && dov::IsForChild(message.topic))
    dov::Reply(port, message, dov::Refusal(message.json, kRefused, dov::kTooLarge));
}

}  // namespace pubsub
