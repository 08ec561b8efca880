// A client's options from a command line, for small publishing and subscribing programs.
#pragma once

#include <optional>
#include <string>

#include "mqtt/options.h"

struct pubsub_opts_nameValue {
  const char* name;  // null ends a list
  const char* value;
};

// A first argument that is no option is the topic. 0 when all are understood and there is a
// topic, else 1. `publisher` says which options there are.
int getopts(int argc, const char* const* argv, pubsub_opts* opts);
// Shows the options and ends the process with 1.
[[noreturn]] void usage(const pubsub_opts* opts, const pubsub_opts_nameValue* library,
                        const char* program);
// The whole of the file `filename`.
std::optional<std::string> readfile(const pubsub_opts* opts);
void printVersionInfo(const pubsub_opts_nameValue* info);
