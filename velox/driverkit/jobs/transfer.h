// A transfer by libcurl that can't hang. It blocks, so it belongs into a kit::Job:
//
//     const kit::Transfer transfer = kit::NewTransfer(url, "ftp");
//     curl_easy_setopt(transfer.get(), ...);
//     kit::EndOnStop(transfer.get(), &stop);
//     return kit::Perform(transfer.get());
//
// All of it stands here, so that only those who use it link libcurl, in their folder.cmake.
#pragma once

#include <curl/curl.h>

#include <cstdio>
#include <memory>
#include <string>

#include "driverkit/jobs/worker.h"

namespace kit {

using Transfer = std::unique_ptr<CURL, decltype(&curl_easy_cleanup)>;

// Null when libcurl can't make one.
inline Transfer NewTransfer(const std::string& url, const char* protocols) {
  constexpr long kConnectSeconds = 20;  // the login belongs to it
  constexpr long kStallSeconds = 30;
  constexpr long kTransferSeconds = 900;
  // Once: other drivers' threads may be inside the library at any time.
  static const CURLcode ready = curl_global_init(CURL_GLOBAL_ALL);
  Transfer handle(ready == CURLE_OK ? curl_easy_init() : nullptr, curl_easy_cleanup);
  CURL* curl = handle.get();
  if (curl == nullptr) return handle;
  curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
  curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, protocols);
  curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, kConnectSeconds);
  curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L);
  curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, kStallSeconds);
  curl_easy_setopt(curl, CURLOPT_TIMEOUT, kTransferSeconds);
  return handle;
}

inline void EndOnStop(CURL* curl, const Stop* stop) {
  const curl_xferinfo_callback stopped = [](void* asked, curl_off_t, curl_off_t, curl_off_t,
                                            curl_off_t) -> int {
    return asked != nullptr && static_cast<const Stop*>(asked)->requested();
  };
  curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
  curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, stopped);
  curl_easy_setopt(curl, CURLOPT_XFERINFODATA, stop);
}

// Says on the console why it failed.
inline CURLcode Perform(CURL* curl) {
  const CURLcode result = curl_easy_perform(curl);
  if (result != CURLE_OK)
    std::fprintf(stderr, "curl_easy_perform() failed: %s\n", curl_easy_strerror(result));
  return result;
}

}  // namespace kit
