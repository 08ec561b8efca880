// Every cipher against the openssl command, both ways.
#include "crypt/encrypt_common.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "crypt/md5c.h"

namespace {

// Run puts a text through a shell command in the suite's folder, and the tests compare its output
// with that of the functions. Where a cipher adds random padding the texts can't be compared, so
// one side encrypts and the other decrypts.
class Ciphers : public testing::Test {
 protected:
  // The keys are made once for the suite, as generating RSA keys is slow. The two RSA sizes give
  // blocks of 256 and 128 bytes.
  static void SetUpTestSuite() {
    char name[] = "/tmp/ciphersXXXXXX";
    folder_ = ::mkdtemp(name);
    Run("openssl genrsa -out priv.pem 2048");
    Run("openssl rsa -in priv.pem -pubout -out pub.pem");
    Run("openssl genrsa -out small.pem 1024");
    Run("openssl rsa -in small.pem -pubout -out smallpub.pem");
    Run("openssl genpkey -algorithm SM2 -out sm2.pem");
    Run("openssl pkey -in sm2.pem -pubout -out sm2pub.pem");
  }
  static void TearDownTestSuite() { std::filesystem::remove_all(folder_); }

  // The input goes through a file because popen opens a pipe in one direction. The temporary
  // stream closes at the end of its statement, so the file is complete before the command starts.
  static std::string Run(const std::string& command, const std::string& input = {}) {
    std::ofstream(folder_ + "/in", std::ios::binary) << input;
    // The redirection stands before the command, so in a pipeline it feeds the first program.
    // Errors go to the file err in the folder and don't mix with the output.
    std::FILE* pipe = ::popen(("cd " + folder_ + " && exec 2>err; < in " + command).c_str(), "r");
    std::string out;
    std::array<char, 4096> buffer;
    for (std::size_t n; (n = std::fread(buffer.data(), 1, buffer.size(), pipe)) > 0;)
      out.append(buffer.data(), n);
    // The status of a pipeline is that of its last program; an earlier one that fails shows in the
    // comparison of the output.
    EXPECT_EQ(::pclose(pipe), 0) << command;
    return out;
  }
  static std::string Read(const std::string& name) {
    std::stringstream text;
    text << std::ifstream(folder_ + "/" + name).rdbuf();
    return text.str();
  }
  static std::string Path(const std::string& name) { return folder_ + "/" + name; }

  static std::string folder_;
};
std::string Ciphers::folder_;

// One byte, exactly one AES block, which gets a whole further block of padding, a text of 303
// bytes that holds the separator of the RSA functions, and JSON.
const std::array<std::string, 4> kTexts{"a", "sixteen bytes ok", std::string(300, 'x') + "::" + "y",
                                        "{\"plate\":\"A12345\"}"};

TEST_F(Ciphers, AesCbc) {
  const std::string key = "0123456789abcdef0123456789ABCDEF";
  const std::string iv = "fedcba9876543210";
  for (int size : {16, 24, 32}) {
    // The command gets the key cut to its size, in the hex form that -K takes. Our functions get
    // all 32 characters and must use the first 16, 24 or 32.
    const std::string option = "openssl enc -aes-" + std::to_string(size * 8) + "-cbc -A -a -K " +
                               pt4(key.substr(0, static_cast<std::size_t>(size))) + " -iv " +
                               pt4(iv);
    for (const std::string& text : kTexts) {
      const auto ours = AES_CBC_PKCS7_BASE64_Encrypt(text, key, iv, size, false);
      ASSERT_TRUE(ours);
      EXPECT_EQ(*ours, Run(option, text));
      EXPECT_EQ(AES_CBc_PKCS7_BASE64_Decrypt(*ours, key, iv, size), text);
    }
  }
  // 20 bytes is no AES key size, "short" has fewer characters than the size asks for, and the last
  // text isn't Base64. Each must give an empty result.
  EXPECT_FALSE(AES_CBC_PKCS7_BASE64_Encrypt("x", key, iv, 20, false));
  EXPECT_FALSE(AES_CBC_PKCS7_BASE64_Encrypt("x", "short", iv, 16, false));
  EXPECT_FALSE(AES_CBc_PKCS7_BASE64_Decrypt("no Base64!", key, iv, 16));
}

TEST_F(Ciphers, AesEcbWithADerivedKey) {
  // Two rounds of SHA-1 over the key text, first 16 bytes.
  const std::string key =
      Run("openssl dgst -sha1 -binary | openssl dgst -sha1 -binary | head -c 16", "secret");
  for (const std::string& text : kTexts) {
    const auto ours = AES_ECB_PKCS5_BASE64_Encrypt(text, "secret");
    ASSERT_TRUE(ours);
    EXPECT_EQ(*ours, Run("openssl enc -aes-128-ecb -A -a -K " + pt4(key), text));
    // As peers send it, and as it comes out of a file.
    for (const std::string& tail : {std::string(), std::string(1, '\0'), std::string(" \r\n")})
      EXPECT_EQ(AES_ECB_PKCS5_BASE64_Decrypt(*ours + tail, "secret"), text);
    // Only the text is compared, not whether there is a result: a wrong key can by chance leave
    // bytes that look like valid padding.
    EXPECT_NE(AES_ECB_PKCS5_BASE64_Decrypt(*ours, "other"), text);
  }
}

TEST_F(Ciphers, Sm4FillsTheLastBlockWithZeros) {
  const std::string key = "0123456789abcdef";
  std::string out;
  // 17 bytes are filled up to 32, which make 44 Base64 characters. The result is one more than
  // that, though the string itself has 44.
  EXPECT_EQ(sms4_encrypt("seventeen bytes !", key, out), 45);
  const std::string padded = std::string("seventeen bytes !") + std::string(15, '\0');
  EXPECT_EQ(out, Run("openssl enc -sm4-ecb -nopad -A -a -K " + pt4(key), padded));
  std::string plain;
  // The 15 zeros of the filling are taken off again, which leaves 17.
  EXPECT_EQ(sms4_decrypt(out, key, plain), 17);
  EXPECT_EQ(plain, "seventeen bytes !");
  EXPECT_EQ(sms4_encrypt("x", "short key", out), 0);
  EXPECT_TRUE(out.empty());
}

TEST_F(Ciphers, RsaBlocksFitTheKeyAndMayHoldTheSeparator) {
  struct Pair {
    std::string priv, pub;
    std::size_t bytes;
  };
  for (const Pair& pair : {Pair{Read("priv.pem"), Read("pub.pem"), 256},
                           Pair{Read("small.pem"), Read("smallpub.pem"), 128}}) {
    // PKCS #1 padding takes at least 11 bytes of a block. The second length is the longest text
    // that fits one block, and the third needs two.
    for (std::size_t length : {1UL, pair.bytes - 11, pair.bytes - 10, 3000UL}) {
      const std::string text(length, 'z');
      // Rounds up. With a 256-byte key, 245 bytes give 489 / 245 = 1 block, 246 give 2 and 3000
      // give 13.
      const std::size_t blocks = (length + pair.bytes - 12) / (pair.bytes - 11);
      std::string cipher;
      std::string plain;
      const int size = rsa_public_encrypt(text, pair.pub.c_str(), cipher);
      // Two bytes of separator stand between blocks, none behind the last. One block of 256 bytes
      // gives 258 / 3 * 4 = 344 characters, and two blocks, 514 bytes, give 688; the result is
      // again one more.
      EXPECT_EQ(static_cast<std::size_t>(size), (blocks * (pair.bytes + 2) - 2 + 2) / 3 * 4 + 1);
      EXPECT_EQ(rsa_private_decrypt(cipher, pair.priv.c_str(), plain), static_cast<int>(length));
      EXPECT_EQ(plain, text);
      EXPECT_GT(rsa_private_encrypt(text, pair.priv.c_str(), cipher), 0);
      EXPECT_EQ(rsa_public_decrypt(cipher, pair.pub.c_str(), plain), static_cast<int>(length));
      EXPECT_EQ(plain, text);
    }
  }
  // Cipher texts are random: among these, some hold "::" inside a block.
  const std::string pub = Read("smallpub.pem");
  const std::string priv = Read("small.pem");
  int inside = 0;
  // A block of 128 bytes has 127 places for the pair, each with a chance of 1 in 65536, so about
  // one cipher text in 516 holds it. 4000 tries make nearly eight likely, and two are enough.
  for (int i = 0; i < 4000 && inside < 2; ++i) {
    std::string cipher;
    std::string plain;
    rsa_public_encrypt("text", pub.c_str(), cipher);
    // The short text fits one block, so there is no real separator and a "::" found here belongs
    // to the cipher text.
    if (base64Decode(cipher).find("::") == std::string::npos) continue;
    ++inside;
    EXPECT_EQ(rsa_private_decrypt(cipher, priv.c_str(), plain), 4);
  }
  // Without this the test would pass even if no such cipher text had turned up.
  EXPECT_GT(inside, 0);
}

TEST_F(Ciphers, RsaAgreesWithTheCommand) {
  std::string out;
  ASSERT_GT(rsa_public_encrypt_shorter("hello", Read("pub.pem").c_str(), out), 0);
  EXPECT_EQ(Run("openssl base64 -d -A | openssl pkeyutl -decrypt -inkey priv.pem", out), "hello");
  const std::string theirs =
      Run("openssl pkeyutl -encrypt -pubin -inkey pub.pem | openssl base64 -A", "hello");
  ASSERT_EQ(rsa_private_decrypt(theirs, Read("priv.pem").c_str(), out), 5);
  EXPECT_EQ(out, "hello");

  ASSERT_GT(rsa_private_encrypt_nosplit("hello", Read("priv.pem").c_str(), out), 0);
  // verifyrecover gives back the text inside the signature instead of only judging it, so it can
  // be compared.
  EXPECT_EQ(Run("openssl base64 -d -A | openssl pkeyutl -verifyrecover -pubin -inkey pub.pem", out),
            "hello");
  const std::string signedByThem =
      Run("openssl pkeyutl -sign -inkey priv.pem | openssl base64 -A", "hello");
  ASSERT_EQ(rsa_public_decrypt(signedByThem, Read("pub.pem").c_str(), out), 5);
  EXPECT_EQ(out, "hello");
}

TEST_F(Ciphers, ABadKeyNeverSendsThePlainText) {
  // Starts filled, to show that a failure empties the output and leaves no earlier result behind.
  std::string out = "old";
  EXPECT_EQ(rsa_public_encrypt("secret", "no key", out), 0);
  EXPECT_EQ(out, "");
  EXPECT_EQ(rsa_private_encrypt_nosplit("secret", "no key", out), 0);
  // The SM2 functions take the path of a key file, where the RSA ones take the text of the key.
  EXPECT_EQ(sm2_public_encrypt("secret", Path("missing.pem").c_str(), out), 0);
  EXPECT_EQ(out, "");
  std::string cipher;
  rsa_public_encrypt("secret", Read("pub.pem").c_str(), cipher);
  // The cipher text is a block of 256 bytes, and this key works on blocks of 128.
  EXPECT_EQ(rsa_private_decrypt(cipher, Read("small.pem").c_str(), out), 0);
}

TEST_F(Ciphers, Sm2AgreesWithTheCommand) {
  std::string out;
  ASSERT_GT(sm2_public_encrypt("meter 7", Path("sm2pub.pem").c_str(), out), 0);
  EXPECT_EQ(Run("openssl base64 -d -A | openssl pkeyutl -decrypt -inkey sm2.pem", out), "meter 7");
  const std::string theirs =
      Run("openssl pkeyutl -encrypt -pubin -inkey sm2pub.pem | openssl base64 -A", "meter 7");
  EXPECT_EQ(sm2_private_decrypt(theirs, Path("sm2.pem").c_str(), nullptr, out), 7);
  EXPECT_EQ(out, "meter 7");
}

TEST_F(Ciphers, Digests) {
  // The key is set by a call of its own and kept for later calls, so it must be set before a
  // digest is taken.
  SetHmacSha1Key("");
  EXPECT_FALSE(hmac_sha1("text"));
  SetHmacSha1Key("k1");
  EXPECT_EQ(hmac_sha1("text"),
            Run("openssl dgst -sha1 -hmac k1 -binary | openssl base64 -A", "text"));
  // MD5 appends one byte and an 8-byte length to the text. At 55 bytes that just fills a 64-byte
  // block, 56 need a second one, and 64 fill a block before any padding.
  for (std::size_t length : {0UL, 55UL, 56UL, 64UL, 1000UL}) {
    const std::string text(length, 'm');
    MD5_CTX context;
    unsigned char digest[16];
    MD5Init(&context);
    // Fed in two parts, 18 and 37 bytes for a text of 55, so the context must keep a block begun
    // in one call for the next.
    MD5Update(&context, text.data(), static_cast<unsigned>(length / 3));
    MD5Update(&context, text.data() + length / 3, static_cast<unsigned>(length - length / 3));
    MD5Final(&context, digest);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(digest), 16),
              Run("openssl dgst -md5 -binary", text));
  }
}

}  // namespace
