// Whole files to a server, over libcurl. The functions block; a port gives its uploads to Uploads,
// which runs them beside the loop, one after the other.
#pragma once

#include <cstddef>
#include <cstdio>
#include <deque>
#include <string>

#include "driverkit/jobs/worker.h"

namespace pubsub {

inline constexpr int kByPublicKey = 1, kByPassword = 2;

// libcurl's result, 0 when the file has arrived. Only "sftp://" is spoken. The key of a new server
// is remembered, and a server that shows another one later is refused. Empty texts are none.
int sftpupload(const std::string& remotepath, const std::string& localfilepath, int authtype,
               const std::string& userpwd, const std::string& keypasswd,
               const kit::Stop* stop = nullptr);

// As the body of an HTTP POST. 1 when the file can't be read, else libcurl's result.
int fileupload(const std::string& logfile, const std::string& url);
// As a part of a form. libcurl's result.
int curl_postfile(const std::string& logfile, const std::string& url);

// libcurl's callbacks: from an open file, and into one that is made when the first data come.
struct FtpFile {
  const char* filename;
  std::FILE* stream;
};
std::size_t readfunc(char* ptr, std::size_t size, std::size_t nmemb, void* stream);
std::size_t my_fwrite(void* buffer, std::size_t size, std::size_t nmemb, void* stream);

class Uploads {
 public:
  struct Order {
    std::string remote, local, userpwd;
    bool operator==(const Order&) const = default;
  };
  // An order that waits already isn't taken twice. False when too many wait.
  bool add(Order order);
  // Starts the next one, and writes a failure into the port's day log.
  void tick(int commid);

 private:
  std::deque<Order> waiting_;
  kit::Job<int> job_;
};

}  // namespace pubsub
