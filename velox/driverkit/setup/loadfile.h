// A member of the configuration archive that is no text of lines: a certificate, a key.
#pragma once

#include <string>

#include "device/archive.h"

namespace kit {

// Empty when it is missing.
inline std::string loadFile(const std::string& path) {
  const DSFILE_PTR file{DSOpenFile(path.c_str())};
  return file ? std::string(file->m_pContent, file->m_pContent + file->m_lContentLen) : "";
}

}  // namespace kit
