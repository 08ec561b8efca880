#include "drivers/bridges/opcxmlda/opcxmldalib/engine.h"

#include <fcntl.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>

#include "base/text/format.h"
#include "base/text/utf8.h"
#include "port/unheard.h"

// The engine's library looks for it by this name. The last three prefixes stand in error codes.
__attribute__((visibility("default"))) Namespace namespaces[] = {
    {"SOAP-ENV", "http://schemas.xmlsoap.org/soap/envelope/", "http://www.w3.org/*/soap-envelope"},
    {"SOAP-ENC", "http://schemas.xmlsoap.org/soap/encoding/", "http://www.w3.org/*/soap-encoding"},
    {"xsi", "http://www.w3.org/2001/XMLSchema-instance", "http://www.w3.org/*/XMLSchema-instance"},
    {"xsd", "http://www.w3.org/2001/XMLSchema", "http://www.w3.org/*/XMLSchema"},
    {"ns1", xmlda::kNamespace},
    {"q0", xmlda::kNamespace},
    {"q2", xmlda::kNamespace},
    {"q3", xmlda::kNamespace},
    {},
};

// --- a Value, for the generated code ---

void soap_default_xsd__anyType(soap*, TypedText* value) { *value = {}; }

void soap_serialize_xsd__anyType(soap*, const TypedText*) {}

int soap_out_xsd__anyType(soap* context, const char* tag, int, const TypedText* value,
                          const char*) {
  if (value->type != nullptr) soap_set_attr(context, "xsi:type", value->type, 1);
  if (soap_element_begin_out(context, tag, 0, nullptr) || soap_string_out(context, value->text, 0))
    return context->error;
  return soap_element_end_out(context, tag);
}

TypedText* soap_in_xsd__anyType(soap* context, const char* tag, TypedText* value, const char*) {
  if (soap_element_begin_in(context, tag, 1, nullptr)) return nullptr;
  if (value == nullptr) value = soap_new_TypedText(context);
  if (value == nullptr) return nullptr;
  *value = {};
  if (*context->type != 0 && soap_s2QName(context, context->type, &value->type, 0, -1, nullptr))
    return nullptr;
  const bool body = context->body != 0;
  value->text = body ? soap_string_in(context, 1, 0, -1, nullptr) : soap_strdup(context, "");
  if (value->text == nullptr || (body && soap_element_end_in(context, tag))) return nullptr;
  return value;
}

namespace xmlda {
namespace {

using namespace std::chrono_literals;

constexpr int kGlance = 100;  // ms between two looks at the stop
constexpr int kConnectSeconds = 3, kStalledSeconds = 3;
constexpr std::size_t kMostTraffic = 65536;
constexpr std::size_t kBytesASecond = 1024;  // of a request on the slowest line

std::optional<tcp_info> StateOf(int socket) {
  tcp_info line{};
  socklen_t size = sizeof line;
  if (::getsockopt(socket, IPPROTO_TCP, TCP_INFO, &line, &size) != 0) return std::nullopt;
  return line;
}

}  // namespace

Line::Line(int connection) : socket(::fcntl(connection, F_DUPFD_CLOEXEC, 0)) {}

Line::~Line() { ::close(socket); }

// The connection's end counts as a byte. Who resets it behind the answer never acknowledges that.
bool Line::isHeard() const { return !isBroken && UnheardBytes(socket) <= 1; }

// An acknowledgement needs less than a second.
bool Line::isLost() const { return !isHeard() && TimeEx2() > began + 1; }

// Literal messages have no references between their elements: SOAP_XML_TREE.
Engine::Engine(kit::Stop& stop, soap_mode mode, std::size_t mostBytes)
    : context(soap_new2(mode | SOAP_C_UTFSTRING | SOAP_XML_TREE,
                        mode | SOAP_C_UTFSTRING | SOAP_XML_TREE)),
      stop(stop),
      mostBytes_(mostBytes),
      send_(context->fsend),
      receive_(context->frecv) {
  context->user = this;
  context->fsend = Send;
  context->frecv = Receive;
  context->socket_flags = MSG_NOSIGNAL;
  context->bind_flags = SO_REUSEADDR;
  // For no time: what a silent server hasn't got when it is given up must not arrive later.
  context->connect_flags = SO_LINGER;
  context->accept_timeout = -kGlance * 1000;  // below 0: microseconds
  context->connect_timeout = kConnectSeconds;
  context->send_timeout = context->recv_timeout = kStalledSeconds;
}

Engine::~Engine() {
  clear();
  soap_free(context);
}

// Some callers end their sending side with the request, and take the answer. Who gives up does so
// later. The last that has come from him, with an acknowledgement, is that end.
bool Engine::callerHasGone() const {
  constexpr int kWithRequest = 1000;  // ms
  pollfd caller{context->socket, POLLRDHUP, 0};
  if (::poll(&caller, 1, 0) <= 0) return false;
  const auto line = StateOf(caller.fd);
  if (caller.revents != POLLRDHUP || !line) return true;
  return static_cast<int>(line->tcpi_last_data_recv - line->tcpi_last_ack_recv) > kWithRequest;
}

bool Engine::othersCall() const {
  pollfd callers{context->master, POLLIN, 0};  // a client has no such socket
  return ::poll(&callers, 1, 0) > 0;
}

double Engine::waited() const {
  const auto line = StateOf(context->socket);
  return line ? line->tcpi_last_data_recv / 1000.0 : 0;
}

void Engine::hangUp() {
  if (line_) ::shutdown(context->socket, SHUT_RDWR);  // closing doesn't end what is kept
  soap_force_closesock(context);
  direction_ = 0;
}

std::shared_ptr<Line> Engine::line() {
  if (!line_) line_ = std::make_shared<Line>(context->socket);
  return line_;
}

void Engine::clear() {
  hangUp();
  line_ = nullptr;
  soap_destroy(context);
  soap_end(context);
  soap_set_namespaces(context, namespaces);  // forgets the last peer's version of SOAP
}

char* Engine::text(std::string_view text) {
  return soap_strdup(context, std::string(text).c_str());
}

char* Engine::copy(const char* from) {
  if (from == nullptr) return nullptr;
  return text(IsUtf8(from) ? from : FromLatin1(from));
}

TypedText* Engine::value(std::string_view text, std::string_view type) {
  auto* value = make<TypedText>();
  value->text = this->text(text);
  value->type = this->text(type);
  return value;
}

// A request has ten seconds. While other callers wait it has fewer, and earns more by what has come
// of it. An answer is given up when it stands still.
Clock::time_point Engine::deadline() const {
  if (direction_ != POLLIN) return began_ + kPatience;
  if (count_ == 0) return began_ + patience;
  if (!othersCall()) return began_ + kPatience;
  const auto earned = static_cast<int>(count_ / kBytesASecond) * 1s;
  return began_ + std::min<std::chrono::milliseconds>(kPatience, patience + earned);
}

// A change of direction begins a message. Without a socket the engine would take the console.
bool Engine::ready(short direction) {
  if (std::exchange(direction_, direction) != direction) {
    began_ = Clock::now();
    count_ = 0;
    traffic_.clear();
  }
  pollfd watched{context->socket, direction, 0};
  while (watched.fd >= 0 && !stop.requested() && Clock::now() < deadline())
    if (::poll(&watched, 1, kGlance) > 0) return true;
  return false;
}

void Engine::note(std::string_view bytes) {
  if (bytes.empty()) return;
  const bool request = soap_valid_socket(context->master) && direction_ == POLLIN;
  if (count_ == 0 || !request) began_ = Clock::now();
  count_ += bytes.size();
  traffic_ += bytes;
  if (traffic_.size() > kMostTraffic) traffic_.erase(0, traffic_.size() - kMostTraffic);
}

int Engine::Send(soap* context, const char* bytes, std::size_t count) {
  Engine& engine = Of(context);
  int error = SOAP_EOF;
  if (engine.ready(POLLOUT)) {
    error = engine.send_(context, bytes, count);
    engine.note({bytes, count});
  }
  if (error != SOAP_OK && engine.line_) engine.line_->isBroken = true;
  return error;
}

std::size_t Engine::Receive(soap* context, char* bytes, std::size_t room) {
  Engine& engine = Of(context);
  if (!engine.ready(POLLIN) || engine.count_ >= engine.mostBytes_) return 0;
  const std::size_t count =
      engine.receive_(context, bytes, std::min(room, engine.mostBytes_ - engine.count_));
  engine.note({bytes, count});
  return count;
}

std::string NumberText(float value) {
  if (std::isnan(value)) return "NaN";
  if (std::isinf(value)) return value < 0 ? "-INF" : "INF";
  return Format("%9.3f", value);
}

bool IsTrue(std::string_view text) {
  constexpr std::string_view kBlanks = " \t\r\n";
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  const std::string word(text.substr(0, text.find_last_not_of(kBlanks) + 1));
  char* end = nullptr;
  const double number = std::strtod(word.c_str(), &end);
  return ::strcasecmp(word.c_str(), "true") == 0 || (*end == 0 && std::abs(number) > 0);
}

}  // namespace xmlda
