/*
 * Wraps OpenSSL and the SM2 and SM4 helpers into calls that take and give strings, with base64 and
 * some byte conversions beside them. Encrypting goes through Cipher, RsaBlock or an SM helper and
 * mostly ends in base64; decrypting goes the same way back. The AES and HMAC calls fail with an
 * empty optional, the RSA and SM calls with a number that isn't positive. Keys come with each
 * call, except the HMAC key, one string shared by the whole process.
 */
#include "crypt/encrypt_common.h"

#include <openssl/err.h>
#include <openssl/hmac.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "base/log.h"
#include "base/paths.h"
#include "base/text/text.h"
#include "crypt/openssl.h"
#include "crypt/sm_util.h"

namespace {

constexpr int padding = RSA_PKCS1_PADDING;
// Stands between the blocks of a split RSA text, beneath the base64.
constexpr std::string_view kSeparator = "::";
constexpr std::size_t kRsaPiece = 245;  // what fits a key of 2048 bits

const BYTE* Bytes(std::string_view s) { return reinterpret_cast<const BYTE*>(s.data()); }
BYTE* Bytes(std::string& s) { return reinterpret_cast<BYTE*>(s.data()); }

// One AES pass in either direction. OpenSSL's own padding is off, so `in` has to be whole blocks
// of 16 bytes, and a remainder makes the final step fail; callers pad before and unpad after.
// `key` and `iv` are bare pointers, read as far as the cipher needs, so their lengths must be
// checked beforehand.
std::optional<std::string> Cipher(const EVP_CIPHER* cipher, std::string_view in, const BYTE* key,
                                  const BYTE* iv, bool encrypt) {
  SslCipherContext ctx(EVP_CIPHER_CTX_new());
  std::string out(in.size() + 32, 0);
  int done = 0;
  int rest = 0;
  if (!ctx || EVP_CipherInit_ex(ctx.get(), cipher, nullptr, key, iv, encrypt) != 1 ||
      EVP_CIPHER_CTX_set_padding(ctx.get(), 0) != 1 ||
      EVP_CipherUpdate(ctx.get(), Bytes(out), &done, Bytes(in), static_cast<int>(in.size())) != 1 ||
      EVP_CipherFinal_ex(ctx.get(), Bytes(out) + done, &rest) != 1) {
    handleOpenSSLErrors();
    return std::nullopt;
  }
  // `out` was made larger than needed; the update's bytes and those of the final step together are
  // the true length.
  out.resize(static_cast<std::size_t>(done + rest));
  return out;
}

// Takes the padding off a decrypted text; nothing when it can't be padding.
std::optional<std::string> Unpadded(std::optional<std::string> text) {
  if (!text || text->empty()) return std::nullopt;
  // The last byte says how many to take off: 16 bytes that end in 0x05 keep 11.
  const std::size_t pad = static_cast<BYTE>(text->back());
  if (pad > text->size()) return std::nullopt;
  text->erase(text->size() - pad);
  return text;
}

// The key data isn't the key itself: EVP_BytesToKey makes 16 bytes of it with SHA-1, 2 rounds and
// no salt. So its length is free, the same data gives the same key, and the other side has to
// derive it in the same way.
bool EcbKey(std::string_view key_data, BYTE (&key)[EVP_MAX_KEY_LENGTH]) {
  const int size = EVP_BytesToKey(EVP_aes_128_ecb(), EVP_sha1(), nullptr, Bytes(key_data),
                                  static_cast<int>(key_data.size()), 2, key, nullptr);
  if (size == 16) return true;
  ConsolePrint("Key size is %d bits - should be 128 bits\n", size);
  return false;
}

// `key_len` counts bytes. Other lengths have no cipher, and CbcFor hands the null on.
const EVP_CIPHER* CbcCipher(int key_len) {
  switch (key_len) {
    case 16:
      return EVP_aes_128_cbc();
    case 24:
      return EVP_aes_192_cbc();
    case 32:
      return EVP_aes_256_cbc();
    default:
      return nullptr;
  }
}

// Checks the lengths before bare pointers go to Cipher, which reads `key_len` bytes of key and 16
// of iv. Longer ones pass, and only their first bytes count.
const EVP_CIPHER* CbcFor(std::string_view key, std::string_view iv, int key_len) {
  const EVP_CIPHER* cipher = CbcCipher(key_len);
  return cipher && key.size() >= static_cast<std::size_t>(key_len) && iv.size() >= 16 ? cipher
                                                                                      : nullptr;
}

// Reads a key from PEM text that ends in a zero byte. The result is null for a null pointer, for
// text that can't be read and for a key that isn't RSA; otherwise the caller owns the key.
SslKey createRSA(const char* key, bool isPublic) {
  SslBio bio(key ? BIO_new_mem_buf(key, -1) : nullptr);
  if (!bio) {
    VLOG("Failed to create key BIO\n");
    return nullptr;
  }
  char none[] = "";  // no pass phrase, and no question for one
  SslKey rsa(isPublic ? PEM_read_bio_PUBKEY(bio.get(), nullptr, nullptr, none)
                      : PEM_read_bio_PrivateKey(bio.get(), nullptr, nullptr, none));
  if (!rsa || !EVP_PKEY_is_a(rsa.get(), "RSA")) {
    VLOG("createRSA: Failed to create RSA\n");
    return nullptr;
  }
  return rsa;
}

// The four uses of an RSA key. Encrypting with the private key is PKCS#1 signing of the
// bare bytes; decrypting that with the public key is recovering them.
struct RsaUse {
  // Tells createRSA which half of the key to read.
  bool publicKey;
  // RsaBlock calls this on a new context, then sets the padding, then calls `run`; OpenSSL takes
  // the padding only once the operation is chosen.
  int (*init)(EVP_PKEY_CTX*);
  int (*run)(EVP_PKEY_CTX*, BYTE*, std::size_t*, const BYTE*, std::size_t);
};
constexpr RsaUse kPublicEncrypt{true, EVP_PKEY_encrypt_init, EVP_PKEY_encrypt};
constexpr RsaUse kPrivateEncrypt{false, EVP_PKEY_sign_init, EVP_PKEY_sign};
constexpr RsaUse kPrivateDecrypt{false, EVP_PKEY_decrypt_init, EVP_PKEY_decrypt};
constexpr RsaUse kPublicDecrypt{true, EVP_PKEY_verify_recover_init, EVP_PKEY_verify_recover};

// One operation on one block. `size` goes in as the room, which is the key's length, and comes out
// as the bytes written, fewer when decrypting. Input too long for the key ends as nothing.
std::optional<std::string> RsaBlock(const RsaUse& use, EVP_PKEY* key, std::string_view in) {
  SslKeyContext ctx(EVP_PKEY_CTX_new(key, nullptr));
  std::string out(static_cast<std::size_t>(EVP_PKEY_get_size(key)), 0);
  std::size_t size = out.size();
  if (!ctx || use.init(ctx.get()) <= 0 || EVP_PKEY_CTX_set_rsa_padding(ctx.get(), padding) <= 0 ||
      use.run(ctx.get(), Bytes(out), &size, Bytes(in), in.size()) <= 0)
    return std::nullopt;
  out.resize(size);
  return out;
}

// One block, without splitting or base64. 0 means that the key couldn't be read, -1 that the
// operation failed; otherwise it's the length of `out`. OpenSSL's errors stay queued, so
// printLastError can still tell of them, as it does in rsa_test.
int BareRsa(const RsaUse& use, std::string_view data, const char* key, std::string& out) {
  out.clear();
  const SslKey rsa = createRSA(key, use.publicKey);
  if (!rsa) return 0;
  auto block = RsaBlock(use, rsa.get(), data);
  if (!block) return -1;
  out = std::move(*block);
  return static_cast<int>(out.size());
}

// Returns one more than the text's length: 256 bytes give 344 characters and a result of 345. The
// length itself is encrypted.size().
int AsBase64(std::string_view cipher, std::string& encrypted) {
  encrypted = base64Encode(cipher);
  return static_cast<int>(encrypted.size()) + 1;
}

// What went wrong, as every helper tells it: `who` and `why`, never the key.
int NotDone(const char* who, const char* why) {
  VLOG("%s: %s.no message encrypted.\n", who, why);
  ERR_clear_error();  // a TLS connection of this thread would take it for its own
  return 0;
}

// Encrypts piece by piece, joins the blocks with kSeparator and encodes the whole. With a 2048-bit
// key, 300 bytes are cut into 245 and 55, become 256 + 2 + 256 = 514 bytes, and then 688
// characters. Empty data gives 0 without a message.
int RsaEncrypt(const char* who, const RsaUse& use, std::string_view data, const char* key,
               std::string& encrypted, bool split) {
  encrypted.clear();
  const SslKey rsa = createRSA(key, use.publicKey);
  if (!rsa) return NotDone(who, "createRSA failed");
  // PKCS#1 padding takes at least 11 bytes of a block, so a 1024-bit key holds 117. Larger keys
  // than 2048 bits are still held to 245 by the next line.
  const std::size_t fits = static_cast<std::size_t>(EVP_PKEY_get_size(rsa.get())) - 11;
  const std::size_t room = std::min(fits, kRsaPiece);
  std::string joined;
  for (std::size_t at = 0; at < data.size(); at += room) {
    // Unsplit data goes in whole, and fails in RsaBlock if it's too long for one block.
    const auto piece = split ? data.substr(at, room) : data;
    const auto block = RsaBlock(use, rsa.get(), piece);
    if (!block) return NotDone(who, "the key doesn't take it");
    if (at != 0) joined += kSeparator;
    joined += *block;
    if (!split) break;
  }
  return joined.empty() ? 0 : AsBase64(joined, encrypted);
}

// A cipher block is as long as the key, so blocks are counted off: the separator's bytes
// may stand inside one.
int RsaDecrypt(const char* who, const RsaUse& use, std::string_view data, const char* key,
               std::string& decrypted) {
  decrypted.clear();
  const std::string joined = base64Decode(data);
  if (joined.empty()) return NotDone(who, "in = 0x0, outLen = 0");
  const SslKey rsa = createRSA(key, use.publicKey);
  if (!rsa) return NotDone(who, "rsa == NULL");
  const std::size_t size = static_cast<std::size_t>(EVP_PKEY_get_size(rsa.get()));
  std::string plain;
  // With a 2048-bit key, 514 bytes are read as a block of 256, the separator and another block of
  // 256.
  for (std::string_view left = joined; !left.empty();) {
    const auto block = RsaBlock(use, rsa.get(), left.substr(0, size));
    // Clipped because remove_prefix mustn't go past the end, which a short last piece would make
    // it do.
    left.remove_prefix(std::min(size, left.size()));
    // Behind a block there is either the end or a separator with something after it. A text that
    // stops at a separator is refused.
    const bool joins = left.empty() || (left.size() > 2 && left.substr(0, 2) == kSeparator);
    if (!block || !joins) return NotDone(who, "a block can't be read");
    plain += *block;
    if (!left.empty()) left.remove_prefix(kSeparator.size());
  }
  // Set only now, so a block that fails late leaves no half text behind.
  decrypted = std::move(plain);
  return static_cast<int>(decrypted.size());
}

// Reads the first line of the key file once, at the first call, and keeps it while the process
// runs; later changes to the file aren't seen. A file that can't be opened gives an empty key. The
// reference lets SetHmacSha1Key put another key in its place.
std::string& HmacKey() {
  static std::string key = [] {
    std::string line;
    std::ifstream file(FilePath(paths::kHmacKey));
    std::getline(file, line);
    while (!line.empty() && (line.back() == '\r' || line.back() == ' ')) line.pop_back();
    return line;
  }();
  return key;
}

// Indexed by the byte to convert. Each of the 256 values has its entry, so ebcdic2ascii needs no
// range check.
constexpr std::array<BYTE, 256> os_toascii{
    0x00, 0x01, 0x02, 0x03, 0x9c, 0x09, 0x86, 0x7f, 0x97, 0x8d, 0x8e, 0x0b, 0x0c, 0x0d, 0x0e, 0x0f,
    0x10, 0x11, 0x12, 0x13, 0x9d, 0x85, 0x08, 0x87, 0x18, 0x19, 0x92, 0x8f, 0x1c, 0x1d, 0x1e, 0x1f,
    0x80, 0x81, 0x82, 0x83, 0x84, 0x0a, 0x17, 0x1b, 0x88, 0x89, 0x8a, 0x8b, 0x8c, 0x05, 0x06, 0x07,
    0x90, 0x91, 0x16, 0x93, 0x94, 0x95, 0x96, 0x04, 0x98, 0x99, 0x9a, 0x9b, 0x14, 0x15, 0x9e, 0x1a,
    0x20, 0xa0, 0xe2, 0xe4, 0xe0, 0xe1, 0xe3, 0xe5, 0xe7, 0xf1, 0xa2, 0x2e, 0x3c, 0x28, 0x2b, 0x7c,
    0x26, 0xe9, 0xea, 0xeb, 0xe8, 0xed, 0xee, 0xef, 0xec, 0xdf, 0x21, 0x24, 0x2a, 0x29, 0x3b, 0xac,
    0x2d, 0x2f, 0xc2, 0xc4, 0xc0, 0xc1, 0xc3, 0xc5, 0xc7, 0xd1, 0xa6, 0x2c, 0x25, 0x5f, 0x3e, 0x3f,
    0xf8, 0xc9, 0xca, 0xcb, 0xc8, 0xcd, 0xce, 0xcf, 0xcc, 0x60, 0x3a, 0x23, 0x40, 0x27, 0x3d, 0x22,
    0xd8, 0x61, 0x62, 0x63, 0x64, 0x65, 0x66, 0x67, 0x68, 0x69, 0xab, 0xbb, 0xf0, 0xfd, 0xfe, 0xb1,
    0xb0, 0x6a, 0x6b, 0x6c, 0x6d, 0x6e, 0x6f, 0x70, 0x71, 0x72, 0xaa, 0xba, 0xe6, 0xb8, 0xc6, 0xa4,
    0xb5, 0x7e, 0x73, 0x74, 0x75, 0x76, 0x77, 0x78, 0x79, 0x7a, 0xa1, 0xbf, 0xd0, 0xdd, 0xde, 0xae,
    0x5e, 0xa3, 0xa5, 0xb7, 0xa9, 0xa7, 0xb6, 0xbc, 0xbd, 0xbe, 0x5b, 0x5d, 0xaf, 0xa8, 0xb4, 0xd7,
    0x7b, 0x41, 0x42, 0x43, 0x44, 0x45, 0x46, 0x47, 0x48, 0x49, 0xad, 0xf4, 0xf6, 0xf2, 0xf3, 0xf5,
    0x7d, 0x4a, 0x4b, 0x4c, 0x4d, 0x4e, 0x4f, 0x50, 0x51, 0x52, 0xb9, 0xfb, 0xfc, 0xf9, 0xfa, 0xff,
    0x5c, 0xf7, 0x53, 0x54, 0x55, 0x56, 0x57, 0x58, 0x59, 0x5a, 0xb2, 0xd4, 0xd6, 0xd2, 0xd3, 0xd5,
    0x30, 0x31, 0x32, 0x33, 0x34, 0x35, 0x36, 0x37, 0x38, 0x39, 0xb3, 0xdb, 0xdc, 0xd9, 0xda, 0x9f,
};

}  // namespace

std::string base64Encode(std::string_view data, bool newLine) {
  // The one place more is for the zero byte that EVP_EncodeBlock writes at the end; the resize
  // takes it off again.
  std::string out((data.size() + 2) / 3 * 4 + 1, 0);
  out.resize(static_cast<std::size_t>(
      EVP_EncodeBlock(Bytes(out), Bytes(data), static_cast<int>(data.size()))));
  if (newLine) {
    // Steps of 65, since each line end put in moves the rest along by one. 100 characters become
    // lines of 64 and 36, and 128 become two full lines with no empty one behind them.
    for (std::size_t at = 64; at < out.size(); at += 65) out.insert(at, 1, '\n');
    if (!out.empty()) out += '\n';
  }
  return out;
}

std::string base64Decode(std::string_view text) {
  std::string clean;  // without line ends, nor the terminator that peers send along
  for (char c : text)
    if (static_cast<BYTE>(c) > ' ') clean += c;
  // EVP_DecodeBlock counts each '=' as a zero byte, so they are counted here and taken off at the
  // end: "QQ==" decodes to 3 bytes, of which 1 stays.
  std::size_t pad = 0;
  while (pad < 2 && pad < clean.size() && clean[clean.size() - 1 - pad] == '=') ++pad;
  std::string out(clean.size() / 4 * 3 + 1, 0);
  const int got =
      EVP_DecodeBlock(Bytes(out), Bytes(std::string_view(clean)), static_cast<int>(clean.size()));
  // Empty text and text that isn't base64 look the same to the caller. A length that isn't a
  // multiple of 4 ends here too.
  if (got <= 0) return {};
  out.resize(static_cast<std::size_t>(got) - pad);
  return out;
}

// Adds 1 to 16 bytes, each holding their number. A text of 16 bytes gets 16 more, so that the last
// byte is a count in each case.
void PKCS7Padding(std::string& text) {
  const std::size_t pad = 16 - text.size() % 16;
  text.append(pad, static_cast<char>(pad));
}

// Returns the number in the last byte, even if it's greater than the text and nothing was cut, so
// it can be compared with the size from before. An empty text gives 0.
int DePKCS7Padding(std::string& text) {
  const std::size_t pad = text.empty() ? 0 : static_cast<BYTE>(text.back());
  if (pad <= text.size()) text.erase(text.size() - pad);
  return static_cast<int>(pad);
}

// Two lower-case hex digits for each byte, the high half first: 0x4F becomes 4f. Without the
// casts, bytes from 0x80 on could become negative indexes.
std::string pt4(std::string_view data) {
  constexpr char digits[] = "0123456789abcdef";
  std::string out;
  for (char c : data) {
    out += digits[static_cast<BYTE>(c) >> 4];
    out += digits[static_cast<BYTE>(c) & 15];
  }
  return out;
}

// Converts `count` bytes, zeros among them, and adds no terminator. Each byte is read before its
// own place is written, so `dest` may be the same as `srce`.
void ebcdic2ascii(char* dest, const char* srce, int count) {
  for (int i = 0; i < count; ++i)
    dest[i] = static_cast<char>(os_toascii[static_cast<BYTE>(srce[i])]);
}

// An empty text is encrypted too: the padding makes one block of it.
std::optional<std::string> AES_ECB_PKCS5_BASE64_Encrypt(std::string_view src,
                                                        std::string_view key_data) {
  BYTE key[EVP_MAX_KEY_LENGTH];
  if (!EcbKey(key_data, key)) return std::nullopt;
  std::string padded(src);
  PKCS7Padding(padded);
  const auto cipher = Cipher(EVP_aes_128_ecb(), padded, key, nullptr, true);
  if (!cipher) return std::nullopt;
  return base64Encode(*cipher);
}

std::optional<std::string> AES_ECB_PKCS5_BASE64_Decrypt(std::string_view src,
                                                        std::string_view key_data) {
  BYTE key[EVP_MAX_KEY_LENGTH];
  if (!EcbKey(key_data, key)) return std::nullopt;
  const std::string cipher = base64Decode(src);
  // Bytes behind the last whole block are dropped, since Cipher would fail on them. From less than
  // one block nothing is left, and the result is empty.
  const std::string_view blocks = std::string_view(cipher).substr(0, cipher.size() / 16 * 16);
  return Unpadded(Cipher(EVP_aes_128_ecb(), blocks, key, nullptr, false));
}

std::optional<std::string> AES_CBC_PKCS7_BASE64_Encrypt(std::string_view src, std::string_view key,
                                                        std::string_view iv, int key_len,
                                                        bool utf8) {
  const EVP_CIPHER* kind = CbcFor(key, iv, key_len);
  if (!kind) return std::nullopt;
  std::string text(src);
  if (utf8) {
    std::string wide(text.size() * 3 + 8, 0);  // a GBK character takes up to three bytes
    GB2UTF_8(text.c_str(), wide.data(), static_cast<int>(wide.size()));
    // Taken as a C string, which drops the unused end of the buffer.
    text = wide.c_str();
  }
  // Has to follow the conversion, which can change the length.
  PKCS7Padding(text);
  const auto cipher = Cipher(kind, text, Bytes(key), Bytes(iv), true);
  if (!cipher) return std::nullopt;
  return base64Encode(*cipher);
}

std::optional<std::string> AES_CBc_PKCS7_BASE64_Decrypt(std::string_view src, std::string_view key,
                                                        std::string_view iv, int key_len) {
  const EVP_CIPHER* kind = CbcFor(key, iv, key_len);
  const std::string cipher = base64Decode(src);
  // An incomplete block is refused here, where the ECB call cuts it off.
  if (!kind || cipher.empty() || cipher.size() % 16 != 0) return std::nullopt;
  return Unpadded(Cipher(kind, cipher, Bytes(key), Bytes(iv), false));
}

// The key needs 16 bytes, as only its pointer is handed on. The buffer is the text's length
// rounded up to whole blocks and is encoded in full: 20 bytes of text give 32 of cipher. An empty
// text fails.
int sms4_encrypt(std::string_view data, std::string_view key, std::string& encrypted) {
  encrypted.clear();
  std::string cipher((data.size() + 15) / 16 * 16, 0);
  const int size = key.size() < 16 ? 0
                                   : sm4util_crypt(Bytes(data), static_cast<int>(data.size()),
                                                   Bytes(cipher), 1, Bytes(key));
  if (size <= 0) return NotDone(__func__, "no key or no text");
  return AsBase64(cipher, encrypted);
}

int sms4_decrypt(std::string_view data, std::string_view key, std::string& out) {
  out.clear();
  const std::string cipher = base64Decode(data);
  std::string plain((cipher.size() + 15) / 16 * 16, 0);
  if (cipher.empty() || key.size() < 16 ||
      sm4util_crypt(Bytes(std::string_view(cipher)), static_cast<int>(cipher.size()), Bytes(plain),
                    0, Bytes(key)) <= 0)
    return NotDone(__func__, "in = 0x0, dlen = 0");
  // The text ends at its first zero byte, so zeros that fill up the last block vanish, and a text
  // with a zero inside is cut there.
  out = plain.substr(0, plain.find('\0'));
  return static_cast<int>(out.size());
}

// __func__ makes the log name the call that was made and not the helper. Data of more than one
// block is split, and rsa_private_decrypt puts it together again.
int rsa_public_encrypt(std::string_view data, const char* key, std::string& encrypted) {
  return RsaEncrypt(__func__, kPublicEncrypt, data, key, encrypted, true);
}
// The split text of this one is read back by rsa_public_decrypt.
int rsa_private_encrypt(std::string_view data, const char* key, std::string& encrypted) {
  return RsaEncrypt(__func__, kPrivateEncrypt, data, key, encrypted, true);
}
int rsa_private_decrypt(std::string_view data, const char* key, std::string& decrypted) {
  return RsaDecrypt(__func__, kPrivateDecrypt, data, key, decrypted);
}
int rsa_public_decrypt(std::string_view data, const char* key, std::string& decrypted) {
  return RsaDecrypt(__func__, kPublicDecrypt, data, key, decrypted);
}
// The whole text has to fit one block, 245 bytes for a 2048-bit key; if it's longer, the result is
// 0 and `encrypted` stays empty.
int rsa_public_encrypt_shorter(std::string_view data, const char* key, std::string& encrypted) {
  return RsaEncrypt(__func__, kPublicEncrypt, data, key, encrypted, false);
}
int rsa_private_encrypt_nosplit(std::string_view data, const char* key, std::string& encrypted) {
  return RsaEncrypt(__func__, kPrivateEncrypt, data, key, encrypted, false);
}
// Takes the decoded bytes as a single block and looks for no separators. 0 means no text or no
// readable key, -1 a block that can't be read.
int rsa_public_decrypt_nosplit(std::string_view data, const char* key, std::string& decrypted) {
  decrypted.clear();
  const std::string cipher = base64Decode(data);
  if (cipher.empty()) return NotDone(__func__, "in = 0x0, outLen = 0");
  const int size = BareRsa(kPublicDecrypt, cipher, key, decrypted);
  // NotDone is called for the message and to clear OpenSSL's errors. Its own 0 is left unused, so
  // that -1 reaches the caller.
  if (size <= 0) NotDone(__func__, size == 0 ? "rsa == NULL" : "a block can't be read");
  return size;
}

// This and the next three work on bare bytes: one block, no base64, and BareRsa's results as they
// are, with -1 among them.
int public_encrypt(std::string_view data, const char* key, std::string& out) {
  return BareRsa(kPublicEncrypt, data, key, out);
}
int private_decrypt(std::string_view data, const char* key, std::string& out) {
  return BareRsa(kPrivateDecrypt, data, key, out);
}
int private_encrypt(std::string_view data, const char* key, std::string& out) {
  return BareRsa(kPrivateEncrypt, data, key, out);
}
int public_decrypt(std::string_view data, const char* key, std::string& out) {
  return BareRsa(kPublicDecrypt, data, key, out);
}

int sm2_public_encrypt(std::string_view data, const char* keyfile, std::string& encrypted) {
  encrypted.clear();
  // An SM2 cipher text carries a curve point and a hash beside the data, so it needs more room
  // than the plain text. The resize below cuts the buffer to the length returned.
  std::string cipher(data.size() * 3 + 256, 0);
  int size = static_cast<int>(cipher.size());
  size = sm2utl_encrypt(keyfile, Bytes(data), static_cast<int>(data.size()), Bytes(cipher), &size);
  if (size <= 0) return NotDone(__func__, "sm2encrypt_len == 0");
  cipher.resize(static_cast<std::size_t>(size));
  return AsBase64(cipher, encrypted);
}

int sm2_private_decrypt(std::string_view data, const char* keyfile, const char* passin,
                        std::string& decrypted) {
  decrypted.clear();
  const std::string cipher = base64Decode(data);
  if (cipher.empty()) return NotDone(__func__, "in = 0x0, dlen = 0");
  // The plain text is shorter than its SM2 cipher text, so the cipher's size is room enough.
  std::string plain(cipher.size(), 0);
  int size = static_cast<int>(plain.size());
  size = sm2utl_decrypt(keyfile, passin, Bytes(std::string_view(cipher)),
                        static_cast<int>(cipher.size()), Bytes(plain), &size);
  if (size <= 0) return NotDone(__func__, "the key doesn't open it");
  plain.resize(static_cast<std::size_t>(size));
  decrypted = std::move(plain);
  // The plain length as it is, without the one more that AsBase64 adds when encrypting.
  return size;
}

// Holds for later hmac_sha1 calls, in memory only. If the file hasn't been read yet, HmacKey reads
// it first, so this key still wins.
void SetHmacSha1Key(std::string_view key) { HmacKey() = key; }

// SHA-1 gives 20 bytes, so the result is 28 characters of base64. With an empty key there is no
// result at all.
std::optional<std::string> hmac_sha1(std::string_view data) {
  const std::string& key = HmacKey();
  if (key.empty()) {
    VLOG("hmac_sha1: no key in %s\n", paths::kHmacKey);
    return std::nullopt;
  }
  BYTE digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  if (!HMAC(EVP_sha1(), key.data(), static_cast<int>(key.size()), Bytes(data), data.size(), digest,
            &size))
    return std::nullopt;
  return base64Encode({reinterpret_cast<const char*>(digest), size});
}

void handleOpenSSLErrors() {
  ConsolePrint("An error occurred\n");
  char text[256];
  // ERR_get_error takes each error off the thread's queue, so none of them is left to be reported
  // again by a later call.
  for (unsigned long code; (code = ERR_get_error()) != 0;) {
    ERR_error_string_n(code, text, sizeof text);
    DebugPrint(text);
  }
}

// Takes a single error off the queue, the oldest, and prints it behind `msg`.
void printLastError(const char* msg) {
  char text[256];
  ERR_error_string_n(ERR_get_error(), text, sizeof text);
  ConsolePrint("%s ERROR: %s\n", msg, text);
}

// Makes a new key pair, encrypts a sample with either half and decrypts it with the other. It ends
// the process, with 0 if both ways gave the sample back and 1 if not, so nothing behind a call to
// it runs.
void rsa_test() {
  const std::string sample = R"({"name":"VT4100","value":1})";
  const SslKey pair(EVP_RSA_gen(2048));
  // Writes one half of the pair as PEM text, the form that createRSA reads.
  const auto pem = [&pair](bool isPublic) {
    SslBio bio(BIO_new(BIO_s_mem()));
    if (isPublic)
      PEM_write_bio_PUBKEY(bio.get(), pair.get());
    else
      PEM_write_bio_PrivateKey(bio.get(), pair.get(), nullptr, nullptr, 0, nullptr, nullptr);
    char* text = nullptr;
    const long size = BIO_get_mem_data(bio.get(), &text);
    // Copied here because the bytes belong to the BIO, which is freed on return.
    return std::string(text, static_cast<std::size_t>(size));
  };
  const std::string publicKey = pem(true);
  const std::string privateKey = pem(false);
  bool ok = true;
  // One way there and back. A failure is printed and noted in `ok`, and the other way is still
  // tried.
  const auto bothWays = [&](const char* there,
                            int (*encrypt)(std::string_view, const char*, std::string&),
                            const std::string& encryptKey, const char* back,
                            int (*decrypt)(std::string_view, const char*, std::string&),
                            const std::string& decryptKey) {
    std::string cipher;
    std::string plain;
    if (encrypt(sample, encryptKey.c_str(), cipher) <= 0) {
      printLastError(there);
      ok = false;
      return;
    }
    // The base64 is only for the printout; `decrypt` gets the bare bytes.
    const std::string text = base64Encode(cipher);
    ConsolePrint("Encrypted length =%zu\n%s\nbase64 out[%zu]:%s\n", cipher.size(),
                 pt4(cipher).c_str(), text.size(), text.c_str());
    if (decrypt(cipher, decryptKey.c_str(), plain) <= 0 || plain != sample) {
      printLastError(back);
      ok = false;
      return;
    }
    ConsolePrint("Decrypted Text =%s\nDecrypted Length =%zu\n", plain.c_str(), plain.size());
  };
  bothWays("Public Encrypt failed ", public_encrypt, publicKey, "Private Decrypt failed ",
           private_decrypt, privateKey);
  bothWays("Private Encrypt failed", private_encrypt, privateKey, "Public Decrypt failed ",
           public_decrypt, publicKey);
  std::exit(ok ? 0 : 1);
}
