// Who a device is: its topic and the texts of its source's remote unit follow from one another,
// and the asset-information document tells them to the cloud.
#pragma once

#include "drivers/cloud/mqtt_pubsub_uaopc/port.h"

namespace uapubsub {

// Under the lock. An IEC 61850 device that has told its identity gives the topic; all others get
// their identity from it. A port without a client id gets one from the first to begin.
void SettleIdentity(Port& port, Device& device, int provport, int provdevidx);

// Fills in the archive's template and puts it among the device's waiting files.
void ReCreateAssetInfoFile(int commid, int idevidx, int provport, int provdevidx);

}  // namespace uapubsub
