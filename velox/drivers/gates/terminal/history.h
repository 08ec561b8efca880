// The history folder: the "BaseInfo" of plate records, one in a file that is named by its time. The
// cloud driver publishes and removes them; where none does, the oldest give way.
#pragma once

#include <string>
#include <string_view>

#include "drivers/gates/port.h"

namespace gates {

void MakeHistoryFolders();
// A record also registers its gate. `direction` is "1" for an entry and "2" for an exit.
void CpsbSzzzjSubPlateDataStorage(Port& port, const http::Message& request, const char* direction);
void CpsbSzzzjSubPlateImageStorage(const http::Message& request);  // without the picture

}  // namespace gates
