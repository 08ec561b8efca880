// A thread's SOAP engine, with the bounds that gSOAP doesn't set by itself: every request has a
// time and every message a greatest size, an answer takes as long as its line needs, and no wait
// outlasts the thread's stop.
//
//     xmlda::Engine engine(stop, SOAP_XML_INDENT, kMostBytes);
//     request.LocaleID = engine.text("en-us");  // lives until clear()
//     if (soap_call___ns1__GetStatus(engine.context, url, nullptr, &request, reply) == 0) ...
//     engine.clear();
//
// Qualified names are read into our own prefixes, whichever the peer has used: "xsd:int".
#pragma once

#include <soapH.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/time/xtime.h"
#include "driverkit/jobs/worker.h"

namespace xmlda {

using Clock = std::chrono::steady_clock;

inline constexpr char kNamespace[] = "http://opcfoundation.org/webservices/XMLDA/1.0/";
inline constexpr char kDouble[] = "xsd:double", kBoolean[] = "xsd:boolean", kLocale[] = "en-us";

// The connection of the present answer. Kept beyond its end, it tells whether all has arrived.
struct Line {
  explicit Line(int connection);
  ~Line();
  bool isHeard() const;
  bool isLost() const;

  const int socket;
  const double began = TimeEx2();
  std::atomic<bool> isBroken = false;  // the answer hasn't left whole
};

class Engine {
 public:
  static constexpr std::chrono::seconds kPatience{10};

  Engine(kit::Stop& stop, soap_mode mode, std::size_t mostBytes);
  ~Engine();
  Engine(const Engine&) = delete;
  Engine& operator=(const Engine&) = delete;
  static Engine& Of(soap* context) { return *static_cast<Engine*>(context->user); }

  soap* const context;
  kit::Stop& stop;
  std::chrono::milliseconds patience = kPatience;  // until a message that is to come begins

  bool callerHasGone() const;  // nobody takes an answer any more
  bool othersCall() const;     // and wait until this one has been served
  double waited() const;       // seconds since its request has come: for its turn
  void hangUp();               // the next message begins anew, however the last one has ended
  void clear();                // that, and releases all that was made or read
  std::shared_ptr<Line> line();
  // The end of the message that was sent or received last, for the monitor.
  std::string_view traffic() const { return traffic_; }

  char* text(std::string_view text);
  // A text of the peer's, for an answer. Requests in ISO-8859-1 keep their bytes when they are
  // read, and answers are UTF-8.
  char* copy(const char* from);
  TypedText* value(std::string_view text, std::string_view type);
  // A record that has nothing to destroy. Others come from their soap_new_ function.
  template <class Record>
  Record* make(const Record& from = {}) {
    static_assert(std::is_trivially_destructible_v<Record>);
    return new (soap_malloc(context, sizeof from)) Record(from);
  }

 private:
  static int Send(soap* context, const char* bytes, std::size_t count);
  static std::size_t Receive(soap* context, char* bytes, std::size_t room);
  Clock::time_point deadline() const;
  bool ready(short direction);
  void note(std::string_view bytes);

  const std::size_t mostBytes_;
  const decltype(soap::fsend) send_;
  const decltype(soap::frecv) receive_;
  short direction_ = 0;  // of the present message
  Clock::time_point began_;
  std::size_t count_ = 0;
  std::string traffic_;
  std::shared_ptr<Line> line_;
};

inline std::string_view View(const char* text) { return text != nullptr ? text : ""; }

// The texts of values.
std::string NumberText(float value);
inline const char* BooleanText(bool value) { return value ? "true" : "false"; }
bool IsTrue(std::string_view text);  // "true" in any case, or a number that isn't 0: "1", "1.0"

}  // namespace xmlda
