/*
 * Offers waiting files to the cloud one by one, each as a temporary field of an OPC UA data set.
 * valueUpdateCallbackForFile() picks a file and writes it to the variable of its type, which
 * addDataSetFileField() must have created before. While offer_ is set no other file is chosen;
 * sent() and failed() report the outcome and end the offer. What they note in refused_ and
 * passedOver_ steers the next choice.
 */
#include "drivers/cloud/mqtt_pubsub_uaopc/files.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/file.h"
#include "base/lock.h"
#include "base/log.h"
#include "base/text/charset.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/links.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/structures.h"

namespace uapubsub {
namespace {

constexpr double kLongestPause = 86400;  // seconds
constexpr std::size_t kLongestDescription = 255;
// With its description and its header it fills the last chunk at most.
constexpr std::size_t kLargestFile = ua::pubsub::kSendBufferSize - 512;

std::string NoFile() { return EncodeFile({}, {}, 0, {}); }

}  // namespace

void FileField::addDataSetFileField() {
  for (const auto& [type, name] : {std::pair{"json", "@AssetInfo.json"}, {"zip", "@File.zip"}}) {
    if (AddVariable(server_, {2, type}, topic_ + name, kFile, NoFile()) == ua::kGood) continue;
    return VLOG(
        "addDataSetFileField: Failed to add Publish-Node to the server.commid = %d, idevidx = %d, "
        "pidname = %s, descname = %s%s\n",
        port_.commid + 1, device_.index + 1, type, topic_.c_str(), name);
  }
}

void FileField::log(const std::string& text) const {
  VLOG("valueUpdateCallbackForFile: commid = %d, devidx = %d, %s\n", port_.commid + 1,
       device_.index + 1, text.c_str());
}

void FileField::valueUpdateCallbackForFile() {
  std::set<int> sources;
  {
    const VeloxLock lock;
    if (!port_.connected || device_.channel != UA_PUBSUB_CHANNEL_RDY) return;
    if (!offer_) sources = SourcePortsOf(port_, device_);
  }
  if (offer_)
    return log("flag = 0, tmpfile->Path.data = " + offer_->description +
               ", descname = " + offer_->description);
  // Files that were never refused come first, then refused ones whose pause is over. With A passed
  // over, B refused and resting, and C refused but due, the first search skips all three, the
  // second only A and B. Equal sets would just repeat the first search.
  std::set<std::string> resting = passedOver_, refused = passedOver_;
  for (const auto& [path, refusal] : refused_) {
    refused.insert(path);
    if (TimeEx2() < refusal.until) resting.insert(path);
  }
  auto file = oldest(sources, refused);
  if (!file && resting != refused) file = oldest(sources, resting);
  if (file) offer(*file);
}

std::optional<WaitingFile> FileField::oldest(const std::set<int>& sources,
                                             const std::set<std::string>& passedOver) {
  // A file found without port, device and source wins at once, whatever its age. Otherwise the
  // earliest one of the sources does, and at equal times the lower port, as the set is sorted.
  auto file = GetAndJudgeMqtt_pubsub_uaopcFileName(-1, -1, -1, passedOver);
  const bool common = file.has_value();
  for (const int source : sources) {
    if (common) break;
    auto next =
        GetAndJudgeMqtt_pubsub_uaopcFileName(port_.commid, device_.index, source, passedOver);
    if (!next || (file && file->time <= next->time)) continue;
    file = std::move(next);
    provport_ = source;
  }
  return file;
}

void FileField::offer(const WaitingFile& file) {
  log("flag = 1, filepath = " + file.path);
  // One byte above the limit is enough to tell a file that is too large from one that just fits.
  const std::optional<std::string> content = ReadFile(file.path, kLargestFile + 1);
  if (!content || content->size() > kLargestFile) {
    passedOver_.insert(file.path);
    return log(content ? "The file is too large, and stays." : "Failed to read filedata.");
  }
  const ua::NodeId variable{2, file.type};
  const std::string description =
      (topic_ + "@" + ToUtf8(file.stem) + "." + file.type).substr(0, kLongestDescription);
  // The content goes in before the field is added, so the data set has no field for a file that
  // isn't there yet.
  if (server_.writeValue(variable, StructureOf(kFile),
                         EncodeFile(*content, description, FromUnixTime(file.time), file.type)) !=
      ua::kGood)
    return log("Failed to update publish value.");
  const auto field = server_.addField(files_, variable, description);
  if (!field) return log("flag = 1, UA_Server_addDataSetField failed");
  offer_ = {file.path, description, variable, *field};
}

void FileField::sent() {
  if (!offer_) return;
  VLOG("UA_PubSubChannelMQTT_send: remove filepath = %s\n", offer_->path.c_str());
  // A file that is already gone counts as deleted. One that can't be deleted is passed over from
  // now on, or it would be sent again and again.
  if (unlink(offer_->path.c_str()) != 0 && errno != ENOENT) passedOver_.insert(offer_->path);
  refused_.erase(offer_->path);
  withdraw();
}

// What the end of a connection takes along isn't refused. But that connection stood if the file has
// failed on it again.
void FileField::failed(unsigned session) {
  if (!offer_) return;
  Refusal& refusal = refused_[offer_->path];
  // The first failure on a session only notes its number and leaves the offer standing; the next
  // one on the same session counts as a refusal.
  if (std::exchange(refusal.session, session) != session) return;
  log(Format("the cloud refuses %s, which leaves again in %.0f s", offer_->path.c_str(),
             refusal.pause));
  refusal.until = TimeEx2() + refusal.pause;
  // The pauses grow from 10 s to 40, 160, 640 and so on; after 40960 s the limit of 86400 holds.
  refusal.pause = std::min(4 * refusal.pause, kLongestPause);
  withdraw();
}

void FileField::withdraw() {
  server_.removeField(files_, offer_->field);
  server_.writeValue(offer_->variable, StructureOf(kFile), NoFile());  // its memory is free again
  VLOG(
      "UA_PubSubChannelMQTT_send: UA_Server_removeDataSetField, provport = %d, "
      "pPortParam->m_psDevices[%d].dataSetFieldIdentForFile = 0x%x\n",
      provport_ + 1, device_.index, offer_->field);
  offer_.reset();
}

}  // namespace uapubsub
