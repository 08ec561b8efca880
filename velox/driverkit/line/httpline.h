// HTTP on a port whose connection the framework keeps: whole messages out of its bytes, the
// port's books, and nothing carried over from one connection to the next.
#pragma once

#include <functional>

#include "base/types.h"
#include "stacks/http/reader.h"

namespace kit {

class HttpLine {
 public:
  using Use = std::function<void(const http::Message&)>;

  HttpLine() = default;
  HttpLine(int commid, http::Options options, Use use)
      : commid_(commid), reader_(std::move(options)), use_(std::move(use)) {}

  void receive(const BYTE* buf, int len);
  // Ends a message that declared no length, when the line has closed or gone quiet.
  void tick(double now);
  // True once after a connection has ended.
  bool takeEnded() { return std::exchange(hasEnded_, false); }

 private:
  void forgetEnded();
  void finish();
  void deliver(const http::Message& message);
  void countLoss();

  int commid_ = 0;
  http::Reader reader_;
  Use use_;
  double heard_ = 0;
  unsigned ended_ = 0;
  bool open_ = false;
  bool hasEnded_ = false;
};

}  // namespace kit
