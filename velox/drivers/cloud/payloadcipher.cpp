#include "drivers/cloud/payloadcipher.h"

#include <fstream>
#include <sstream>

#include "base/log.h"
#include "base/paths.h"
#include "crypt/encrypt_common.h"

namespace cloud {
namespace {

constexpr char kDefaultVector[] = "9e1c07b4f25d83a6";

bool HasKeyFiles(int type) { return type == kRsaPublic || type == kRsaPrivate; }

std::string KeyFile(const std::string& name) {
  const std::string path = std::string(paths::kOptFolder) + "/" + name;
  std::ostringstream text;
  if (!(text << std::ifstream(FilePath(path)).rdbuf())) VLOG("no key in %s\n", path.c_str());
  return text.str();
}

// A cipher's output, when its result says that there is one.
std::optional<std::string> Output(int length, std::string& text) {
  if (length <= 0) return std::nullopt;
  text.resize(static_cast<std::size_t>(length));  // an encryptor counts its terminator
  return std::move(text);
}

}  // namespace

void PayloadCipher::readKey(const kit::Item& item) {
  if (item.empty()) return;
  if (HasKeyFiles(aes_type)) {
    publicKeyfile = item.text;
    rsa_publicKey = KeyFile(publicKeyfile);
  } else if (aes_type == kSm2) {
    rsa_publicKey = item.text;
  } else {
    aes_key = item.text;
  }
  if (aes_type != kAesCbc) return;
  aes_bit_len = aes_key.size() <= 16 ? 16 : aes_key.size() <= 24 ? 24 : 32;
  ConsolePrint("key:*** bit_len=%d(key_len=%zu),\n", aes_bit_len, aes_key.size());
  aes_key.resize(static_cast<std::size_t>(aes_bit_len));
}

void PayloadCipher::readVector(const kit::Item& item) {
  if (!item) return;
  if (item.empty()) {
    aes_iv = kDefaultVector;
  } else if (HasKeyFiles(aes_type)) {
    privateKeyfile = item.text;
    rsa_privateKey = KeyFile(privateKeyfile);
  } else if (aes_type == kSm2) {
    rsa_privateKey = item.text;
  } else {
    aes_iv = item.text;
    ConsolePrint("initialize vector(iv):***%s\n", aes_iv.size() == 16 ? "." : "not equal 16");
  }
}

std::optional<std::string> PayloadCipher::encrypt(std::string_view plain) const {
  std::string out;
  switch (aes_type) {
    case kAesEcb:
      if (aes_key.empty()) break;
      return AES_ECB_PKCS5_BASE64_Encrypt(plain, aes_key);
    case kRsaPublic:
      return Output(rsa_public_encrypt(plain, rsa_publicKey.c_str(), out), out);
    case kRsaPrivate:
      return Output(rsa_private_encrypt(plain, rsa_publicKey.c_str(), out), out);
    case kSm2:
      return Output(sm2_public_encrypt(plain, rsa_publicKey.c_str(), out), out);
    case kSm4:
      return Output(sms4_encrypt(plain, aes_key, out), out);
    default:
      break;
  }
  return std::string(plain);
}

std::optional<std::string> PayloadCipher::decrypt(std::string_view payload,
                                                  const std::string& keypass) const {
  const std::string_view text = payload.substr(0, payload.find('\0'));
  std::string out;
  switch (aes_type) {
    case kAesEcb:
      if (aes_key.empty()) break;
      return AES_ECB_PKCS5_BASE64_Decrypt(text, aes_key);
    case kAesCbc:
      if (aes_key.empty()) break;
      return AES_CBc_PKCS7_BASE64_Decrypt(text, aes_key, aes_iv, aes_bit_len);
    case kRsaPublic:
      return Output(rsa_public_decrypt(text, rsa_publicKey.c_str(), out), out);
    case kRsaPrivate:
      return Output(rsa_private_decrypt(text, rsa_privateKey.c_str(), out), out);
    case kSm2:
      return Output(sm2_private_decrypt(text, rsa_privateKey.c_str(), keypass.c_str(), out), out);
    case kSm4:
      return Output(sms4_decrypt(text, aes_key, out), out);
    default:
      break;
  }
  return std::string(payload);
}

}  // namespace cloud
