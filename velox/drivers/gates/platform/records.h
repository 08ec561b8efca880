// The records and pictures that a port without a peer sends in place of real gates. A record gets
// a new id and the present time; a picture carries those of the record before it.
#pragma once

#include <string>

#include "drivers/gates/port.h"

namespace gates {

enum class Form {
  kUsual,
  kByHand,  // the second version of vehicle records: the barrier was lifted by hand, and why
};

// Supplementary records and pictures are about `suppled`, kEntry or kExit.
void SendPassage(Port& port, int index, Topic topic, Form form = Form::kUsual,
                 Lane suppled = kExit);

// kPictureHead and the file's Base64 text; only the head when there is no such file. Nothing,
// after a line, when no request has room for all of it.
std::optional<std::string> ReadPicture(const Port& port, const std::string& path);

}  // namespace gates
