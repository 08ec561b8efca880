// Files that close themselves at the end of their scope, and writing all of a text.
#pragma once

#include <cstddef>
#include <cstdio>
#include <memory>

struct FileCloser {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, FileCloser>;

// Writes on after an interruption; false when the file doesn't take all of it.
bool WriteAll(int fd, const void* data, std::size_t size);
