// Files that close themselves at the end of their scope; reading, writing or replacing all of one.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

struct FileCloser {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, FileCloser>;

// Nothing when the file can't be read; no more than `most` bytes.
std::optional<std::string> ReadFile(const std::string& path, std::size_t most = SIZE_MAX);
// Writes on after an interruption; false when the file doesn't take all of it.
bool WriteAll(int fd, const void* data, std::size_t size);

enum class Sync { kNo, kYes };  // whether it waits for the disk, and so outlasts a power cut
// The file is replaced whole or stays as it was: the text goes to a hidden file beside it first.
// A failure is logged. A caller that logs it in words of its own passes `written`: the bytes that
// the file beside took, or -1 when that couldn't be opened. `errno` has the reason.
bool ReplaceFile(const std::string& path, std::string_view text, Sync sync, mode_t mode = 0666,
                 long* written = nullptr);
