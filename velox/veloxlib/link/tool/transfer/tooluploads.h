// An upload whose blocks have all come is checked as it stands on the disk, and takes its
// place. That can take long (a flash is erased for up to a minute), so it runs beside the
// main loop: it touches nothing but its files, and says what went wrong instead of logging
// it, because the log waits for the main loop's lock.
#pragma once

#include <cstddef>
#include <string>

struct Upload {
  int fd = -1;
  std::string part;          // the new file until it is complete
  std::string target;        // what it replaces
  std::string record;        // gets the check value of a program
  bool image = false;        // goes into the flash partition `target`
  std::size_t check = 0;     // bytes of the check value
  std::size_t declared = 0;  // bytes that the stream has after its length field
  std::size_t received = 0;
};

std::string InstallUpload(const Upload& upload);  // what went wrong; empty when it is in place
