// The piles of a port. A pile asks and the gateway answers, in frames of a length that counts
// itself (2 bytes), six bytes that mean nothing, and an ISO 8583 message.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "driverkit/line/finder.h"
#include "drivers/site/siteport.h"

namespace piles {

inline constexpr std::size_t kHead = 8;

struct CHARGINGPILEDEVDEF {
  std::string cpSerial, iplist, appurl, tip_up_time, avgpower, maxpower;
  std::string blackver, feever, appver, cpver;
  std::string feetype, servicefee, notchargeprice, chargeprice, hourtnum, hourtnumandprice;
  std::string parkprice, parkfree, parkfreetime, fsservice, showallprice, electrosetprice;
  std::string electrovalidtime, blacklist;
  std::string rawkey;            // enciphers the work key on its way to the pile
  std::string randstr, workkey;  // made anew at every start; the work key signs the replies
};
using Pile = CHARGINGPILEDEVDEF;

struct CHARGINGPILEPORTPARAM {
  std::vector<Pile> piles;
  kit::FrameFinder finder{0xFFFF};  // a frame that is too long is passed over whole
};
using Port = CHARGINGPILEPORTPARAM;

std::string RandomDigits(int count);
bool IsRequestType(std::string_view type);
void CHARGINGPILEPortDataProcess(int commid, const Port& port, kit::Bytes message);
void MakeServer_response(int commid, int code);

}  // namespace piles
