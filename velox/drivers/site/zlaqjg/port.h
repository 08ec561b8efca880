// A port's devices as the platform knows them. Each introduces itself with one or two messages,
// which are repeated until the platform has taken them, and then reports once a period.
#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "driverkit/line/httpline.h"
#include "driverkit/points/firstvalues.h"
#include "drivers/site/siteport.h"

namespace zlaqjg {

// Where a member of a message gets its text.
enum From : BYTE {
  kProject,
  kJdbh,
  kSub,  // the port's items
  kId,
  kUserId,
  kName,
  kModel,
  kType,  // the device's
  kTemplate,
  kParameter,  // an analog; while it is invalid, a fixed text
  kAnalog,
  kDigital,  // while it is invalid, the message is withheld
  kTime,     // the same; without a point, the gateway's clock
};

struct Member {
  const char* name;
  From from = kTemplate;
  const char* missing = "unconfiged";  // when neither a point nor the template has it
  const char* invalid = "";            // of a parameter
  bool quiet = false;                  // withholds without a word on the console
};

struct Message {
  const char* builder;  // its name on the console
  const char* path;
  const char* section;  // of the template
  std::span<const Member> members;
  std::size_t tooLong;  // bytes from which on a template's value is left empty
  bool quiet = false;
};

struct ZLAQJGDEVTYPE {
  const char* m_pDevType;
  std::span<const Message> messages;  // the last one is the report
};
// Null for a type that the platform doesn't know. The letter case doesn't matter.
const ZLAQJGDEVTYPE* ZlaqjgFindDevType(std::string type);

struct Window {
  int first = 0, count = 0;
};

struct ZLAQJGDEVDEF {
  double iDataTransTime = 0;
  std::string m_szDeviceType, m_szDeviceId, m_szDeviceUserId, m_szDeviceName, m_szDeviceModel;
  std::string m_szTemplateName;
  const ZLAQJGDEVTYPE* type = nullptr;
  // By section: field names and their values, as the file has them.
  std::map<std::string, std::vector<std::pair<std::string, std::string>>, std::less<>>
      m_sConfigData;
  Window analogs, digitals;  // in the port's forwarding tables

  kit::FirstValues firstValues;
  bool heard = false;     // an introduction isn't repeated, and shows its parameters
  std::size_t taken = 0;  // introductions; they outlast a connection
  double realdatapublishTime = 0;
  double restsUntil = 0;  // behind a refusal
  bool repeats = false;   // its last message was lost with its connection, or refused for its haste
};
using Device = ZLAQJGDEVDEF;

struct ZLAQJGPORTDEF {
  double dofflinetime = 30;
  std::string m_szHostAddress, m_szInterfaceName, m_szProjectId, m_szProjectJdbh, m_szSubId;
  std::string m_szTokenCode;
  std::vector<Device> devices;
  int m_iCurrDevIdx = 0;
  double pausesUntil = 0;  // behind what was above the platform's limit
  int posted = -1;         // the device whose message is under way, until it is answered
  int m_iSendDevIdx = -1;  // the same once it has left
  std::size_t m_iSendCmdIdx = 0;
  kit::HttpLine line;
};
using Port = ZLAQJGPORTDEF;

void ZlaqjgGetDevParamFromTemplateFile(int commid, Device& device);
// The message's JSON text; nothing while it is withheld.
std::optional<std::string> BodyOf(int commid, const Port& port, const Device& device,
                                  const Message& message);

}  // namespace zlaqjg
