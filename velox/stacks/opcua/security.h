// Security policies as rows of a table, and what they ask of OpenSSL. Whatever fails there gives
// an empty result, which no check accepts.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "stacks/opcua/status.h"

struct evp_pkey_st;

namespace ua {

enum class SecurityMode : std::uint32_t { kInvalid, kNone, kSign, kSignAndEncrypt };

struct Policy {
  const char* uri;
  const char* digest;      // of all signatures and of the derivation of keys; null: no security
  std::size_t macBytes;    // a symmetric signature
  std::size_t signingKey;  // bytes
  std::size_t cipherKey;   // bytes, for AES-CBC
  std::size_t nonceBytes;
  int leastBits;  // of an RSA key
  bool oaep;      // else the padding of PKCS #1 v1.5
  const char* signatureUri;
  const char* encryptionUri;

  bool secure() const { return digest != nullptr; }
};

extern const Policy kPolicyNone, kBasic128Rsa15, kBasic256, kBasic256Sha256, kAes128Sha256RsaOaep;
const Policy* FindPolicy(std::string_view uri);

class RsaKey {
 public:
  static RsaKey Private(std::string_view derOrPem);
  RsaKey() = default;
  explicit RsaKey(evp_pkey_st* owned);

  explicit operator bool() const { return key_ != nullptr; }
  bool pairs(const RsaKey& other) const;
  bool suits(const Policy& policy) const;              // by its length
  std::size_t bytes() const;                           // of a signature, and of an encrypted block
  std::size_t plainBytes(const Policy& policy) const;  // that fit into a block

  std::string sign(const Policy& policy, std::string_view data) const;
  bool verify(const Policy& policy, std::string_view data, std::string_view signature) const;
  std::string encrypt(const Policy& policy, std::string_view plain) const;
  // A few blocks at most: each one is dear, and anybody may send them.
  std::string decrypt(const Policy& policy, std::string_view blocks) const;

 private:
  std::shared_ptr<evp_pkey_st> key_;
};

struct Certificate {
  // The first of a chain in DER, or one in PEM. Without a key when it is none.
  static Certificate Read(std::string_view bytes);
  explicit operator bool() const { return static_cast<bool>(key); }

  std::string der;
  std::string thumbprint;
  std::string applicationUri;
  RsaKey key;
};

// Who an application is.
struct Identity {
  // Nothing unless both can be read and belong together.
  static std::optional<Identity> Read(std::string_view certificate, std::string_view privateKey);

  Certificate certificate;
  RsaKey key;
};

// Good when the first of `chain` is one of the trusted certificates or was issued by one, and is
// valid today.
Status CheckTrust(std::string_view chain, const std::vector<std::string>& trusted);

// What one side signs and encrypts its messages with.
class Keys {
 public:
  static constexpr std::size_t kBlock = 16;

  Keys() = default;
  Keys(const Policy& policy, std::string_view othersNonce, std::string_view ownNonce);
  std::string sign(std::string_view data) const;
  std::string encrypt(std::string_view blocks) const { return cipher(blocks, true); }
  std::string decrypt(std::string_view blocks) const { return cipher(blocks, false); }

 private:
  std::string cipher(std::string_view blocks, bool encrypts) const;

  const Policy* policy_ = &kPolicyNone;
  std::string keys_;  // for signing, for the cipher, its first vector
};

std::string RandomBytes(std::size_t count);
bool SameSecret(std::string_view a, std::string_view b);  // as slow wherever they differ

}  // namespace ua
