// What TLS needs of files: the password of the client's key, and a PKCS#12 bundle as the two PEM
// files that the MQTT library reads.
#pragma once

#include <string>

#include "mqtt/options.h"

namespace uapubsub {

// `keypass` names a file before, and is the password after. Without TLS the files are forgotten.
void PrepareTls(pubsub_opts& opts);

// 1, or -1 after a line in the log. The key is written under `szPrivateKeyPwd`, if there is one.
int DoSplitP12(const std::string& szP12FileName, const std::string& szPwd,
               const std::string& szCertFileName, const std::string& szPrivateKeyFileName,
               const std::string& szPrivateKeyPwd);

}  // namespace uapubsub
