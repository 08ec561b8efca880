// A site document's way to the disk and on to the platform. It blocks, so it runs as a job.
#pragma once

#include <string>

#include "driverkit/jobs/worker.h"

namespace xmlsw {

struct Upload {
  int commid = 0;
  std::string document;
  std::string address;  // of the FTP server, dotted
  std::string userpwd;  // user:password
};

// Leaves the document in the working directory and in the server's top folder, under one name.
// When it fails, the console says why.
bool Deliver(const Upload& upload, const kit::Stop& stop);

}  // namespace xmlsw
