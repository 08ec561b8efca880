// SM2 and SM4 as the helpers need them, over OpenSSL.
#pragma once

#include "base/types.h"

// SM4-ECB; the last block is filled with zeros. The cipher or plain length, 0 on failure.
// `out` has room for `len` raised to a multiple of 16.
int sm4util_crypt(const BYTE* in, int len, BYTE* out, int encrypt, const BYTE* key16);

// The length written to `out`, 0 on failure. `outlen` holds the room on entry.
int sm2utl_encrypt(const char* keyfile, const BYTE* in, int len, BYTE* out, int* outlen);
int sm2utl_decrypt(const char* keyfile, const char* passin, const BYTE* in, int len, BYTE* out,
                   int* outlen);
