/*
 * Turns command line arguments into fields of pubsub_opts by looking each one up in a single
 * table. The same table feeds the help text, so a row added there is both parsed and listed.
 * getopts works through the arguments from the left; a row says how many values follow its name
 * and which function stores them. The caller has to set `publisher` first, because it decides
 * which rows count. Fields stored before an error keep their new values. readfile is a separate
 * step that uses the file name stored this way.
 */
#include "mqtt/commandline.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <span>

#include "base/file.h"
#include "base/log.h"

namespace {
using Values = std::span<const char* const>;
enum Role { kBoth, kPublisher, kSubscriber };

// One row of the table. `take` is a plain function pointer, so the whole table can be constexpr.
struct Option {
  const char* name;
  char letter;
  std::size_t values;
  // Gets everything behind the option's name, not just its own values; getopts has checked that at
  // least `values` of them are there. False ends the parsing.
  bool (*take)(pubsub_opts& opts, Values values);
  Role role = kBoth;
};

// The field is a template argument, so each use in the table is a function of its own with the
// signature that `take` needs.
template <std::string pubsub_opts::*field>
bool Text(pubsub_opts& opts, Values values) {
  opts.*field = values[0];
  return true;
}

template <int pubsub_opts::*field>
bool Number(pubsub_opts& opts, Values values) {
  // Text that doesn't start with a number gives 0 and is not reported as an error.
  opts.*field = std::atoi(values[0]);
  return true;
}

template <int pubsub_opts::*field, int value = 1>
bool Flag(pubsub_opts& opts, Values) {
  opts.*field = value;
  return true;
}

struct Word {
  std::string_view word;
  int value;
};
constexpr Word kQualities[] = {{"0", 0}, {"1", 1}, {"2", 2}};
constexpr Word kTraces[] = {{"error", 5}, {"protocol", 4}, {"min", 3}, {"on", 3}, {"max", 1}};
constexpr Word kVersions[] = {{"mqttv31", 3}, {"31", 3},     {"mqttv311", 4},
                              {"311", 4},     {"mqttv5", 5}, {"5", 5}};

// Accepts only the listed words and leaves the field alone otherwise. With kTraces, "on" finds
// {"on", 3} and stores 3, while "loud" finds nothing and makes getopts return 1.
template <int pubsub_opts::*field, const auto& words>
bool OneOf(pubsub_opts& opts, Values values) {
  const auto found = std::ranges::find(words, values[0], &Word::word);
  if (found == std::end(words)) return false;
  opts.*field = found->value;
  return true;
}

bool NoDelimiter(pubsub_opts& opts, Values) {
  opts.delimiter.clear();
  return true;
}

bool UserProperty(pubsub_opts& opts, Values values) {
  opts.user_property = {values[0], values[1]};
  return true;
}

using O = pubsub_opts;
// Two rows may write the same field if their roles differ, as --retained and --no-retained do;
// IsFor lets only one of them through.
constexpr Option kOptions[] = {
    {"--verbose", 'v', 0, Flag<&O::verbose>},
    {"--quiet", 0, 0, Flag<&O::quiet>},
    {"--qos", 'q', 1, OneOf<&O::qos, kQualities>},
    {"--connection", 'c', 1, Text<&O::connection>},
    {"--host", 'h', 1, Text<&O::host>},
    {"--port", 'p', 1, Text<&O::port>},
    {"--clientid", 'i', 1, Text<&O::clientid>},
    {"--username", 'u', 1, Text<&O::username>},
    {"--password", 'P', 1, Text<&O::password>},
    {"--maxdatalen", 0, 1, Number<&O::maxdatalen>},
    {"--delimiter", 0, 1, Text<&O::delimiter>},
    {"--no-delimiter", 0, 0, NoDelimiter},
    {"--keepalive", 'k', 1, Number<&O::keepalive>},
    {"--topic", 't', 1, Text<&O::topic>},
    {"--will-topic", 0, 1, Text<&O::will_topic>},
    {"--will-payload", 0, 1, Text<&O::will_payload>},
    {"--will-qos", 0, 1, Number<&O::will_qos>},
    {"--will-retain", 0, 0, Flag<&O::will_retain>},
    {"--insecure", 0, 0, Flag<&O::insecure>},
    {"--capath", 0, 1, Text<&O::capath>},
    {"--cafile", 0, 1, Text<&O::cafile>},
    {"--cert", 0, 1, Text<&O::cert>},
    {"--key", 0, 1, Text<&O::key>},
    {"--keypass", 0, 1, Text<&O::keypass>},
    {"--ciphers", 0, 1, Text<&O::ciphers>},
    {"--trace", 0, 1, OneOf<&O::tracelevel, kTraces>},
    {"-V", 0, 1, OneOf<&O::MQTTVersion, kVersions>},
    {"--retained", 'r', 0, Flag<&O::retained>, kPublisher},
    {"--user-property", 0, 2, UserProperty, kPublisher},
    {"--message-expiry", 0, 1, Number<&O::message_expiry>, kPublisher},
    {"--message", 'm', 1, Text<&O::message>, kPublisher},
    {"--filename", 'f', 1, Text<&O::filename>, kPublisher},
    {"--null-message", 'n', 0, Flag<&O::null_message>, kPublisher},
    {"--no-retained", 'R', 0, Flag<&O::retained>, kSubscriber},  // here the flag says "skip them"
};

bool IsFor(const Option& option, const pubsub_opts& opts) {
  return option.role == kBoth || option.role == (opts.publisher ? kPublisher : kSubscriber);
}

// Rows without a letter hold 0 there, which no argument can match, since a C string ends at its
// first zero byte. Case counts: -p is the port, -P the password.
bool IsNamed(const Option& option, std::string_view word) {
  return word == option.name || (word.size() == 2 && word[0] == '-' && word[1] == option.letter);
}
}  // namespace

int getopts(int argc, const char* const* argv, pubsub_opts* opts) {
  Values rest = argc > 1 ? Values(argv + 1, argv + argc) : Values();
  // Only the first argument may be a topic without an option name; a bare word in an option's
  // place further on is unknown. A later --topic replaces this one.
  if (!rest.empty() && rest[0][0] != '-') {
    opts->topic = rest[0];
    rest = rest.subspan(1);
  }
  while (!rest.empty()) {
    const auto option = std::ranges::find_if(
        kOptions, [&](const Option& one) { return IsFor(one, *opts) && IsNamed(one, rest[0]); });
    if (option == std::end(kOptions)) {
      std::fprintf(stderr, "Unknown option %s\n", rest[0]);
      return 1;
    }
    // `rest` still includes the option's name, hence <= and not <. "--user-property a" leaves 2
    // arguments for 2 values and fails; "--user-property a b" has 3, and the next line skips all
    // 3. Values are taken as they are, so "-m -5" stores the message "-5".
    if (rest.size() <= option->values || !option->take(*opts, rest.subspan(1))) return 1;
    rest = rest.subspan(1 + option->values);
  }
  // A topic that the caller had put into the options beforehand counts too.
  return opts->topic.empty() ? 1 : 0;
}

void usage(const pubsub_opts* opts, const pubsub_opts_nameValue* library, const char* program) {
  ConsolePrint("MQTT %s\n", opts->publisher ? "publisher" : "subscriber");
  printVersionInfo(library);
  ConsolePrint("Usage: %s [topic] [options]\n", program);
  for (const Option& option : kOptions) {
    if (!IsFor(option, *opts)) continue;
    ConsolePrint("  %s", option.name);
    if (option.letter != 0) ConsolePrint(", -%c", option.letter);
    DebugPrint(option.values == 0 ? "" : option.values == 1 ? " <value>" : " <name> <value>");
  }
  std::exit(1);
}

std::optional<std::string> readfile(const pubsub_opts* opts) {
  const char* name = opts->filename.c_str();
  const File file(std::fopen(name, "rb"));
  struct stat info {};
  // The order matters: fileno needs an open file.
  if (!file || ::fstat(::fileno(file.get()), &info) != 0) {
    std::fprintf(stderr, "Can't open file %s\n", name);
    return std::nullopt;
  }
  std::string content;
  try {
    content.resize(static_cast<std::size_t>(info.st_size));
  } catch (const std::bad_alloc&) {
    std::fprintf(stderr, "Can't allocate buffer to read file %s\n", name);
    return std::nullopt;
  }
  // The size was fixed by fstat, so a file that has shrunk since then fails below instead of
  // coming back short. An empty file is fine: 0 of 0 bytes.
  const std::size_t got = std::fread(content.data(), 1, content.size(), file.get());
  if (got == content.size()) return content;
  std::fprintf(stderr, "%d bytes read of %ld expected for file %s\n", static_cast<int>(got),
               static_cast<long>(info.st_size), name);
  return std::nullopt;
}

void printVersionInfo(const pubsub_opts_nameValue* info) {
  DebugPrint("\nLibrary information:");
  // A null list is allowed and prints just the heading.
  for (; info != nullptr && info->name != nullptr; ++info)
    ConsolePrint("%s: %s\n", info->name, info->value);
}
