// Answers are written as text: terminals know them with a blank after each colon.
#include "drivers/gates/terminal/answers.h"

#include "base/text/format.h"
#include "base/text/text.h"
#include "drivers/gates/line.h"
#include "drivers/gates/texts.h"

namespace gates {
namespace {

std::string Quoted(std::string_view text) { return Json(text).compact(); }

std::string Members(int error, std::string_view message, std::string_view content) {
  return Format(R"("Code": "000%02d","Message": )", error) + Quoted(message) + R"(,"Content": )" +
         Quoted(content);
}

std::string_view OrNull(std::string_view content) { return content.empty() ? "NULL" : content; }

void Answer(Port& port, const std::string& members, const std::string& maker, bool secret = false) {
  Queue(port, {.text = Response("{" + members + "}"), .from = port.commid, .secret = secret},
        maker);
}

void PassBack(const Port& port, const Outgoing& request, std::string text, bool secret) {
  const char* maker =
      port.smzzj ? "MakeSMZZJPostDataPeerResponsePacket" : "MakeCPSBPostDataPeerResponsePacket";
  Port* asker = PortOf(request.from);
  if (asker == nullptr) return;
  if (asker->line.connection == request.connection)
    Queue(*asker, {.text = std::move(text), .from = port.commid, .secret = secret}, maker);
  else
    Note(request.from, maker, "the terminal that asked has gone, and its answer is dropped");
}

// Terminals don't read chunks.
std::string WithLength(const http::Message& reply) {
  std::string text = std::string(reply.firstLine()) + "\r\n";
  for (const auto& [name, value] : reply.headers)
    if (!CmpString(name.c_str(), "Transfer-Encoding") && !CmpString(name.c_str(), "Content-Length"))
      text.append(name).append(": ").append(value).append("\r\n");
  return text + "Content-Length: " + std::to_string(reply.body.size()) + "\r\n\r\n" + reply.body;
}

}  // namespace

void MakeCPSBPostDataResponsePacket(Port& port, std::string_view content, bool success) {
  Answer(port,
         Members(success ? 0 : 2, success ? "Request Success" : "Request Failure", OrNull(content)),
         __func__);
}

void MakeCPSBSMZZJGetRegResponsePacket(Port& port, std::string_view message, bool success) {
  Answer(port, Members(success ? 0 : 2, message, ""), __func__);
}

void MakeGetSecretKeyResponsePacket(Port& port, std::string_view text, bool success) {
  constexpr const char* kMessages[2][2] = {{"Request Failure", "Request Success"},
                                           {"请求失败", "请求成功"}};
  Answer(port, Members(success ? 0 : 2, kMessages[port.smzzj][success], text),
         Format("Make%sGetSecretKeyResponsePacket", port.name()), success);
}

void MakeCPSBSMZZJPostDataResponsePacket(Port& port, int error, std::string_view message,
                                         std::string_view content) {
  Answer(port, Members(error, message, OrNull(content)), __func__);
}

void MakeCPSBSMZZJPostDataResponsePacketWithuserId(Port& port, const http::Message& request,
                                                   int error, std::string_view message,
                                                   std::string_view content) {
  const Json json = Json::Parse(JsonText(request));
  const JsonView base = json["BaseInfo"];
  std::string list;
  for (const JsonView entry : base.isArray() ? base.items() : base.members()) {
    list += list.empty() ? "{" : ",{";
    if (const JsonView user = entry["userId"])
      list += R"("userId":)" + Quoted(user.text().value_or("")) + ",";
    list += Members(error, message, OrNull(content)) + "}";
  }
  QueueOwn(port, Response(base ? "[" + list + "]" : ""), __func__);
}

void PassReplyBack(const Port& port, const Outgoing& request, const http::Message& reply,
                   bool secret) {
  PassBack(port, request, reply.header("Transfer-Encoding") ? WithLength(reply) : reply.raw,
           secret);
}

void PassBodyBack(const Port& port, const Outgoing& request, std::string_view body, bool secret) {
  PassBack(port, request, Response(body), secret);
}

// "Message" twice, as terminals have always had it.
void PassRefusalBack(const Port& port, const Outgoing& request, std::string_view interfaceKind) {
  PassBodyBack(
      port, request,
      R"({"Code": "00001","Message": "请求失败","Message": )" + Quoted(interfaceKind) + "}", false);
}

}  // namespace gates
