// How a port protects what it exchanges with its cloud, and the two configuration items that
// hold the keys. The two directions of a type aren't always each other's reverse:
//
//     type  leaves                                 arrives
//     1     AES-128-ECB (plain without a key)      the same
//     2     plain                                  AES-CBC (plain without a key)
//     3     RSA, first key as a public one         RSA, first key as a public one
//     4     RSA, first key as a private one        RSA, second key as a private one
//     5     SM2, first key                         SM2, second key
//     6     SM4                                    the same
//
// Any other type is plain. Cipher texts are Base64; those of types 3 to 6 leave with a zero byte
// behind them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "driverkit/setup/items.h"

namespace cloud {

enum CIPHER_TYPE { kAesEcb = 1, kAesCbc, kRsaPublic, kRsaPrivate, kSm2, kSm4 };

struct PayloadCipher {
  int aes_type = 0;
  std::string aes_key;
  std::string aes_iv;
  int aes_bit_len = 0;        // of type 2: the key's length in bytes
  std::string publicKeyfile;  // of types 3 and 4, below /opt
  std::string privateKeyfile;
  std::string rsa_publicKey;  // what those files hold; of type 5, the paths of its key files
  std::string rsa_privateKey;

  // The items behind the type, which decides what they mean.
  void readKey(const kit::Item& item);
  void readVector(const kit::Item& item);

  // Nothing when the cipher fails: no payload leaves in the clear because a key is bad.
  std::optional<std::string> encrypt(std::string_view plain) const;
  // Nothing when the cipher fails. `keypass` opens the private key of SM2.
  std::optional<std::string> decrypt(std::string_view payload, const std::string& keypass) const;
};

}  // namespace cloud
