// Files that close themselves at the end of their scope, and reading or writing all of one.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>

struct FileCloser {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, FileCloser>;

// Nothing when the file can't be read; no more than `most` bytes.
std::optional<std::string> ReadFile(const std::string& path, std::size_t most = SIZE_MAX);
// Writes on after an interruption; false when the file doesn't take all of it.
bool WriteAll(int fd, const void* data, std::size_t size);
