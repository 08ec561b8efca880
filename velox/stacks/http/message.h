// One HTTP request or response, as http::Reader hands it on.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace http {

struct Message {
  std::string raw;   // every byte as it came, for monitors and logs
  std::string head;  // the first line and the header lines, through the empty line
  std::string body;  // without the sizes of its chunks

  std::string method;  // "GET" or "POST"; empty in a response and in a request without one
  std::string path;    // up to the "?"
  std::string query;   // after it
  int status = 0;      // of a response
  std::vector<std::pair<std::string, std::string>> headers;

  std::string_view firstLine() const;  // without its line end
  bool succeeded() const { return status >= 200 && status < 300; }
  // The first header of that name, whatever the letter case.
  std::optional<std::string_view> header(std::string_view name) const;
  // The first query key of exactly that name. Its value is as it was sent: see Unescape.
  std::optional<std::string_view> key(std::string_view name) const;
};

// A message with everything that its head tells, and no body yet.
Message ReadHead(std::string_view head);

// A text as one value of a query, and back. A "%" without two digits stands for itself.
std::string Escape(std::string_view text);
std::string Unescape(std::string_view text);

}  // namespace http
