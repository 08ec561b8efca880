// The parameter store's file, open and locked to the end of the scope.
#pragma once

#include <cstdio>

class StoreFile {
 public:
  explicit StoreFile(const char* mode);
  ~StoreFile();
  StoreFile(const StoreFile&) = delete;
  StoreFile& operator=(const StoreFile&) = delete;

  // False unless every byte was read or written.
  bool Read(int addr, int len, void* dest);
  bool Write(int addr, int len, const void* source);

 private:
  bool At(int addr, int len, const void* bytes);

  int semid_ = -1;
  bool held_ = false;
  std::FILE* file_ = nullptr;
};
