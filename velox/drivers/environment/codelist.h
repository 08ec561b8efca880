// The templates of HJ212, SL651 and XMLSW: a list that says under which code a platform knows each
// analog forwarding point.
//
//     2,YC,w01001,1,      a size, the block's name, and already its first entry
//     ,,w21003,1,
//
// What an entry holds, and for how many of the block's values it stands, is the driver's matter:
//
//     const int size = ReadCodeList(commid, "water", [&](std::string_view entry) {
//       codes.push_back(...);
//       return values;
//     });
#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace environment {

// Reads inf/<name>.inf and gives the size of its last YC block; 0 without one. While a block has
// values left every line is an entry, an empty one too: entry i belongs to point i.
int ReadCodeList(int commid, const std::string& name,
                 const std::function<int(std::string_view entry)>& take);

}  // namespace environment
