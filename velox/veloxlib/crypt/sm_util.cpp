#include "crypt/sm_util.h"

#include <openssl/pem.h>

#include <cstdio>
#include <cstring>
#include <vector>

#include "base/file.h"
#include "crypt/openssl.h"

namespace {

SslKey ReadKey(const char* keyfile, bool isPublic, const char* pass) {
  const File file(keyfile ? std::fopen(keyfile, "r") : nullptr);
  if (!file) return nullptr;
  // An empty pass phrase keeps OpenSSL from asking for one on the terminal.
  void* phrase = const_cast<char*>(pass ? pass : "");
  return SslKey(isPublic ? PEM_read_PUBKEY(file.get(), nullptr, nullptr, phrase)
                         : PEM_read_PrivateKey(file.get(), nullptr, nullptr, phrase));
}

template <auto Init, auto Run>
int Sm2(const SslKey& key, const BYTE* in, int len, BYTE* out, int* outlen) {
  if (!key || !in || !out || !outlen || len <= 0 || !EVP_PKEY_is_a(key.get(), "SM2")) return 0;
  SslKeyContext ctx(EVP_PKEY_CTX_new(key.get(), nullptr));
  std::size_t need = 0;
  if (!ctx || Init(ctx.get()) <= 0 ||
      Run(ctx.get(), nullptr, &need, in, static_cast<std::size_t>(len)) <= 0)
    return 0;
  std::vector<BYTE> result(need);
  if (Run(ctx.get(), result.data(), &need, in, static_cast<std::size_t>(len)) <= 0 ||
      need > static_cast<std::size_t>(*outlen))
    return 0;
  std::memcpy(out, result.data(), need);
  return *outlen = static_cast<int>(need);
}

}  // namespace

int sm4util_crypt(const BYTE* in, int len, BYTE* out, int encrypt, const BYTE* key16) {
  if (!in || !out || !key16 || len <= 0) return 0;
  std::vector<BYTE> blocks(in, in + len);
  blocks.resize((blocks.size() + 15) / 16 * 16);
  SslCipherContext ctx(EVP_CIPHER_CTX_new());
  int done = 0;
  if (!ctx || EVP_CipherInit_ex(ctx.get(), EVP_sm4_ecb(), nullptr, key16, nullptr, encrypt) != 1 ||
      EVP_CIPHER_CTX_set_padding(ctx.get(), 0) != 1 ||
      EVP_CipherUpdate(ctx.get(), out, &done, blocks.data(), static_cast<int>(blocks.size())) != 1)
    return 0;
  return done;
}

int sm2utl_encrypt(const char* keyfile, const BYTE* in, int len, BYTE* out, int* outlen) {
  return Sm2<EVP_PKEY_encrypt_init, EVP_PKEY_encrypt>(ReadKey(keyfile, true, nullptr), in, len, out,
                                                      outlen);
}

int sm2utl_decrypt(const char* keyfile, const char* passin, const BYTE* in, int len, BYTE* out,
                   int* outlen) {
  return Sm2<EVP_PKEY_decrypt_init, EVP_PKEY_decrypt>(ReadKey(keyfile, false, passin), in, len, out,
                                                      outlen);
}
