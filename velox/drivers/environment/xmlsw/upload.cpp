#include "drivers/environment/xmlsw/upload.h"

#include <cerrno>
#include <cstring>

#include "base/file.h"
#include "base/log.h"
#include "driverkit/jobs/transfer.h"

namespace xmlsw {
namespace {

constexpr char kFileName[] = "TVR_6042.xml";
constexpr long kAnswerSeconds = 20;
constexpr long kTransferSeconds = 60;

// The file stays open for the transfer: another port may give the name to its own document.
File Store(const Upload& upload) {
  const std::string draft = kFileName + ("." + std::to_string(upload.commid + 1));
  File file(std::fopen(draft.c_str(), "w+be"));
  if (file && WriteAll(fileno(file.get()), upload.document.data(), upload.document.size()) &&
      std::fseek(file.get(), 0, SEEK_SET) == 0 && std::rename(draft.c_str(), kFileName) == 0)
    return file;
  ConsolePrint("Couldn't open '%s': %s\n", kFileName, std::strerror(errno));
  std::remove(draft.c_str());
  return nullptr;
}

std::size_t read_callback(char* ptr, std::size_t size, std::size_t nmemb, void* stream) {
  const std::size_t count = std::fread(ptr, size, nmemb, static_cast<std::FILE*>(stream));
  std::fprintf(stderr, "*** We read %ld bytes from file\n", static_cast<long>(count));
  return count;
}

bool ftpupload(std::FILE* file, long size, const std::string& remoteurl, const std::string& userpwd,
               const kit::Stop& stop) {
  ConsolePrint("Local file size: %ld bytes.\n", size);
  const kit::Transfer transfer = kit::NewTransfer(remoteurl, "ftp");
  CURL* curl = transfer.get();
  if (curl != nullptr) {
    curl_easy_setopt(curl, CURLOPT_USERPWD, userpwd.c_str());
    curl_easy_setopt(curl, CURLOPT_READFUNCTION, read_callback);
    curl_easy_setopt(curl, CURLOPT_UPLOAD, 1L);
    curl_easy_setopt(curl, CURLOPT_READDATA, file);
    curl_easy_setopt(curl, CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(size));
    curl_easy_setopt(curl, CURLOPT_SERVER_RESPONSE_TIMEOUT, kAnswerSeconds);
    curl_easy_setopt(curl, CURLOPT_TIMEOUT, kTransferSeconds);
    kit::EndOnStop(curl, &stop);
  }
  return kit::Perform(curl) == CURLE_OK;  // which also tells of a missing handle
}

}  // namespace

bool Deliver(const Upload& upload, const kit::Stop& stop) {
  const File file = Store(upload);
  if (!file) return false;
  ConsolePrint("szbuf = %s\n", upload.address.c_str());
  return ftpupload(file.get(), static_cast<long>(upload.document.size()),
                   "ftp://" + upload.address + "/" + kFileName, upload.userpwd, stop);
}

}  // namespace xmlsw
