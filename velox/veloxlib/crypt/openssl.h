// What OpenSSL hands out, freed at the end of its scope.
#pragma once

#include <openssl/bio.h>
#include <openssl/evp.h>

#include <memory>

template <auto Free>
struct SslFree {
  template <class T>
  void operator()(T* p) const {
    Free(p);
  }
};
using SslKey = std::unique_ptr<EVP_PKEY, SslFree<EVP_PKEY_free>>;
using SslKeyContext = std::unique_ptr<EVP_PKEY_CTX, SslFree<EVP_PKEY_CTX_free>>;
using SslCipherContext = std::unique_ptr<EVP_CIPHER_CTX, SslFree<EVP_CIPHER_CTX_free>>;
using SslBio = std::unique_ptr<BIO, SslFree<BIO_free>>;
