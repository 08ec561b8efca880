// What the point-access service answers: the tree of ports and points, and their values by key.
// "12A3" is the third analog point of port 12; D is a digital point, and P or Y a counter.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace pointaccess {

struct PortConfig {
  int commid = 0;  // from 1
  std::string protocol;
  int aiNum = 0, diNum = 0, piNum = 0;
};

// The collecting ports, as the gateway has read them from its configuration.
std::vector<PortConfig> init_portconfig();

// One NetFrame for another. Empty when it asks for nothing that can be read; nothing when it is no
// NetFrame.
std::optional<std::string> AnswerTo(std::string_view frame, const std::vector<PortConfig>& ports);

}  // namespace pointaccess
