// Ciphers, signatures and Base64 for drivers that talk to clouds and gates.
//
// Every helper takes its key on each call and keeps nothing. An encryptor that fails
// answers 0 and leaves its output empty: nothing ever goes out in the clear because a
// key was bad. Keys are never logged.
//
// Text results are Base64 on one line. Functions that fill `encrypted` answer the
// text's length + 1, as their callers put the terminator on the wire too.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/types.h"

std::string base64Encode(std::string_view data, bool newLine = false);
// Empty when the text isn't Base64.
std::string base64Decode(std::string_view text);

void PKCS7Padding(std::string& text);    // to a multiple of 16, always at least one byte
int DePKCS7Padding(std::string& text);   // the padding value; the text is cut when it fits
std::string pt4(std::string_view data);  // lower-case hex digits
void ebcdic2ascii(char* dest, const char* srce, int count);

// AES-128-ECB; the key is derived from the key text.
std::optional<std::string> AES_ECB_PKCS5_BASE64_Encrypt(std::string_view src,
                                                        std::string_view key_data);
std::optional<std::string> AES_ECB_PKCS5_BASE64_Decrypt(std::string_view src,
                                                        std::string_view key_data);
// AES-CBC; key_len bytes of `key` (16, 24 or 32) and 16 of `iv` count. With utf8 the
// source is GBK and travels as UTF-8.
std::optional<std::string> AES_CBC_PKCS7_BASE64_Encrypt(std::string_view src, std::string_view key,
                                                        std::string_view iv, int key_len,
                                                        bool utf8);
std::optional<std::string> AES_CBc_PKCS7_BASE64_Decrypt(std::string_view src, std::string_view key,
                                                        std::string_view iv, int key_len);

// SM4 with a 16-byte key; the plain text ends at its first zero byte.
int sms4_encrypt(std::string_view data, std::string_view key, std::string& encrypted);
int sms4_decrypt(std::string_view data, std::string_view key, std::string& out);

// RSA with PEM keys and PKCS#1 v1.5 padding. Long texts are cut into blocks that fit the
// key; the cipher blocks are joined by "::".
int rsa_public_encrypt(std::string_view data, const char* key, std::string& encrypted);
int rsa_private_encrypt(std::string_view data, const char* key, std::string& encrypted);
int rsa_private_decrypt(std::string_view data, const char* key, std::string& decrypted);
int rsa_public_decrypt(std::string_view data, const char* key, std::string& decrypted);
// One block only.
int rsa_public_encrypt_shorter(std::string_view data, const char* key, std::string& encrypted);
int rsa_private_encrypt_nosplit(std::string_view data, const char* key, std::string& encrypted);
int rsa_public_decrypt_nosplit(std::string_view data, const char* key, std::string& decrypted);
// The bare operation, without Base64: the output's length, -1 on a cipher error, 0 when
// the key can't be read.
int public_encrypt(std::string_view data, const char* key, std::string& out);
int private_decrypt(std::string_view data, const char* key, std::string& out);
int private_encrypt(std::string_view data, const char* key, std::string& out);
int public_decrypt(std::string_view data, const char* key, std::string& out);

// SM2 with PEM key files.
int sm2_public_encrypt(std::string_view data, const char* keyfile, std::string& encrypted);
int sm2_private_decrypt(std::string_view data, const char* keyfile, const char* passin,
                        std::string& decrypted);

// HMAC-SHA1 with the cloud's key, 28 characters; nothing while no key is set. The key is
// the first line of /opt/data/hmac_sha1.key, or what SetHmacSha1Key was given.
std::optional<std::string> hmac_sha1(std::string_view data);
void SetHmacSha1Key(std::string_view key);

void handleOpenSSLErrors();
void printLastError(const char* msg);

// Encrypts and decrypts a sample both ways with a key pair of its own, prints what it
// did and ends the process: 0 when all came back, else 1.
[[noreturn]] void rsa_test();
