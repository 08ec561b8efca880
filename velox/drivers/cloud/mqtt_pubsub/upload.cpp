/*
 * Sends whole files with libcurl's blocking easy interface, and keeps a queue of SFTP orders for a
 * port. add() puts an order at the end of the queue; tick() first reports a failure of the last
 * job, then gives the front order to the worker job, which runs sftpupload() with its stop signal.
 * An order leaves the queue once its job has started, so a queue has one transfer running at a
 * time. fileupload() and curl_postfile() stand outside the queue and hold up their caller until
 * the transfer ends.
 */
#include "drivers/cloud/mqtt_pubsub/upload.h"

#include <curl/curl.h>
#include <sys/stat.h>

#include <algorithm>
#include <memory>

#include "base/file.h"
#include "base/paths.h"
#include "driverkit/jobs/transfer.h"
#include "records/eventlog.h"

namespace pubsub {
namespace {

constexpr std::size_t kMostWaiting = 8;

// A key that known_hosts lacks is accepted and added to it, so the next connection to that host
// gives CURLKHMATCH_OK. What is neither missing nor equal is rejected, and the transfer fails
// before the login.
int JudgeHostKey(CURL*, const curl_khkey*, const curl_khkey*, curl_khmatch match, void*) {
  if (match == CURLKHMATCH_MISSING) return CURLKHSTAT_FINE_ADD_TO_FILE;
  return match == CURLKHMATCH_OK ? CURLKHSTAT_FINE : CURLKHSTAT_REJECT;
}

}  // namespace

// fread() counts items, and libcurl wants bytes, hence the product. A short or zero count is the
// normal end of the file; without the look at ferror() a read error would pass for that end, and a
// cut file for a complete one.
std::size_t readfunc(char* ptr, std::size_t size, std::size_t nmemb, void* stream) {
  auto* file = static_cast<std::FILE*>(stream);
  const std::size_t got = std::fread(ptr, size, nmemb, file) * size;
  return std::ferror(file) != 0 ? CURL_READFUNC_ABORT : got;
}

// Opening at the first data means that a transfer which brings none leaves no empty file. The -1
// differs from the number of bytes offered, which makes libcurl end the transfer with a write
// error. The stream stays open in FtpFile for its owner to close.
std::size_t my_fwrite(void* buffer, std::size_t size, std::size_t nmemb, void* stream) {
  FtpFile& out = *static_cast<FtpFile*>(stream);
  if (out.stream == nullptr) out.stream = std::fopen(out.filename, "wbe");
  if (out.stream == nullptr) return static_cast<std::size_t>(-1);
  return std::fwrite(buffer, size, nmemb, out.stream);
}

int sftpupload(const std::string& remotepath, const std::string& localfilepath, int authtype,
               const std::string& userpwd, const std::string& keypasswd, const kit::Stop* stop) {
  const File file(std::fopen(localfilepath.c_str(), "rbe"));
  if (!file) {
    std::perror(nullptr);
    return CURLE_FILE_COULDNT_READ_FILE;
  }
  const kit::Transfer handle = kit::NewTransfer(remotepath, "sftp");
  CURL* curl = handle.get();
  if (curl == nullptr) return CURLE_GOT_NOTHING;
  curl_easy_setopt(curl, CURLOPT_VERBOSE, 1L);
  curl_easy_setopt(curl, CURLOPT_UPLOAD, 1L);
  // kByPublicKey and kByPassword equal libcurl's own bits for these two methods, so the argument
  // can be passed on as it is.
  curl_easy_setopt(curl, CURLOPT_SSH_AUTH_TYPES, static_cast<long>(authtype));
  if (authtype == kByPassword && !userpwd.empty())
    curl_easy_setopt(curl, CURLOPT_USERPWD, userpwd.c_str());
  if (authtype == kByPublicKey && !keypasswd.empty())
    curl_easy_setopt(curl, CURLOPT_KEYPASSWD, keypasswd.c_str());
  curl_easy_setopt(curl, CURLOPT_READFUNCTION, readfunc);
  curl_easy_setopt(curl, CURLOPT_READDATA, file.get());
  kit::EndOnStop(curl, stop);
  // Without these two the password would go to whoever answers.
  CURLcode result =
      curl_easy_setopt(curl, CURLOPT_SSH_KNOWNHOSTS, FilePath(paths::kKnownHosts).c_str());
  // A libcurl that can't check host keys refuses one of these options. Its error is returned then,
  // and no connection is opened.
  if (result == CURLE_OK) result = curl_easy_setopt(curl, CURLOPT_SSH_KEYFUNCTION, JudgeHostKey);
  return result == CURLE_OK ? curl_easy_perform(curl) : result;
}

int fileupload(const std::string& logfile, const std::string& url) {
  const File file(std::fopen(logfile.c_str(), "rbe"));
  struct stat facts {};
  if (!file || ::fstat(fileno(file.get()), &facts) != 0) return 1;
  const kit::Transfer handle = kit::NewTransfer(url, "http,https");
  CURL* curl = handle.get();
  if (curl == nullptr) return CURLE_GOT_NOTHING;
  curl_easy_setopt(curl, CURLOPT_POST, 1L);
  // No read function is set here, so libcurl reads this FILE* with its default fread(). The length
  // comes from the same open file, and not from a second look at the path.
  curl_easy_setopt(curl, CURLOPT_READDATA, file.get());
  curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(facts.st_size));
  // It would show the header that a password in the address becomes.
  curl_easy_setopt(curl, CURLOPT_VERBOSE, url.find('@') == std::string::npos ? 1L : 0L);
  if (const CURLcode result = kit::Perform(curl); result != CURLE_OK) return result;
  curl_off_t speed = 0, micros = 0;
  curl_easy_getinfo(curl, CURLINFO_SPEED_UPLOAD_T, &speed);
  curl_easy_getinfo(curl, CURLINFO_TOTAL_TIME_T, &micros);
  std::fprintf(stderr, "Speed: %ld bytes/sec during %ld.%06ld seconds\n", speed, micros / 1000000,
               micros % 1000000);
  return 0;
}

int curl_postfile(const std::string& logfile, const std::string& url) {
  const kit::Transfer handle = kit::NewTransfer(url, "http,https");
  CURL* curl = handle.get();
  if (curl == nullptr) return CURLE_GOT_NOTHING;
  const std::unique_ptr<curl_mime, decltype(&curl_mime_free)> form(curl_mime_init(curl),
                                                                   curl_mime_free);
  const auto part = [&form](const char* name) {
    curl_mimepart* added = curl_mime_addpart(form.get());
    curl_mime_name(added, name);
    return added;
  };
  curl_mime_filedata(part("file"), logfile.c_str());
  curl_mime_data(part("file"), logfile.c_str(), CURL_ZERO_TERMINATED);
  curl_mime_data(part("submit"), "submit", CURL_ZERO_TERMINATED);
  // libcurl keeps a pointer to the form and reads the file's contents while it sends, so the form
  // has to live until Perform() has returned.
  curl_easy_setopt(curl, CURLOPT_MIMEPOST, form.get());
  return kit::Perform(curl);
}

// A repeated order counts as accepted even when the queue is full: with eight waiting, a ninth
// that equals one of them gives true, and a new one false. The order in transfer has left the
// queue, so the same one can be queued again meanwhile.
bool Uploads::add(Order order) {
  if (std::ranges::find(waiting_, order) != waiting_.end()) return true;
  if (waiting_.size() >= kMostWaiting) return false;
  waiting_.push_back(std::move(order));
  return true;
}

void Uploads::tick(int commid) {
  if (const int result = job_.take().value_or(CURLE_OK); result != CURLE_OK) {
    const char* why = curl_easy_strerror(static_cast<CURLcode>(result));
    std::fprintf(stderr, "%s\n", why);
    zvq_log(commid, 0, "SERVER", why);
  }
  if (waiting_.empty() || job_.busy()) return;
  // The order is copied into the job, because the queue's own element goes away while the worker
  // still needs the texts.
  const auto upload = [order = waiting_.front()](kit::Stop& stop) {
    return sftpupload(order.remote, order.local, kByPassword, order.userpwd, "", &stop);
  };
  // When the job can't be started, the order stays in front and the next tick tries it again.
  if (job_.start(upload)) waiting_.pop_front();
}

}  // namespace pubsub
