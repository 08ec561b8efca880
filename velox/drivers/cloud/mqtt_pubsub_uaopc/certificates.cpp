/*
 * Turns the file names in a port's TLS options into what the MQTT client needs before it is
 * created. PrepareTls() replaces the name of the password file by the password and, for a bundle,
 * derives two PEM names and has DoSplitP12() write those files. The options are changed in place,
 * so they can be prepared once: a second call would take the password for a file name.
 * DoSplitP12() builds each text in memory and holds a mutex of the whole process until it returns.
 */
#include "drivers/cloud/mqtt_pubsub_uaopc/certificates.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/provider.h>

#include <mutex>

#include "base/file.h"
#include "base/log.h"
#include "base/paths.h"
#include "crypt/openssl.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/netfile.h"

namespace uapubsub {
namespace {

constexpr std::size_t kPasswordBytes = 64;

// Owns what PKCS12_parse() allocates. The three pointers start as null, which OpenSSL's free
// functions accept, so a failed parse or a bundle without a chain needs no case of its own.
struct Bundle {
  ~Bundle() {
    EVP_PKEY_free(key);
    X509_free(certificate);
    sk_X509_pop_free(chain, X509_free);
  }
  bool parse(PKCS12* file, const std::string& password) {
    return PKCS12_parse(file, password.c_str(), &key, &certificate, &chain) == 1;
  }
  EVP_PKEY* key = nullptr;
  X509* certificate = nullptr;
  STACK_OF(X509) * chain = nullptr;
};

// Older tools protect a bundle's certificates with RC2, which OpenSSL has only on request.
bool LoadOldCiphers() {
  // Loaded at the first need and kept for the life of the process. The 1 keeps OpenSSL's fallback
  // to the default provider; without it, loading this one would take the ordinary ciphers away.
  static OSSL_PROVIDER* const legacy = OSSL_PROVIDER_try_load(nullptr, "legacy", 1);
  return legacy != nullptr;
}

// Empties the thread's OpenSSL error queue, so that a later call on this thread isn't blamed for
// an old error.
int Failed(const std::string& why) {
  ERR_clear_error();
  VLOG("DoSplitP12: %s\n", why.c_str());
  return -1;
}

// `data` points into the BIO's own memory, so the BIO must live until the file is written. Mode
// 0600 matters for the private key, which may be plain text.
bool Save(BIO* text, const std::string& file) {
  char* data = nullptr;
  const long size = BIO_get_mem_data(text, &data);
  return ReplaceFile("DoSplitP12", FilePath(file), {data, static_cast<std::size_t>(size)}, 0600);
}

}  // namespace

int DoSplitP12(const std::string& szP12FileName, const std::string& szPwd,
               const std::string& szCertFileName, const std::string& szPrivateKeyFileName,
               const std::string& szPrivateKeyPwd) {
  static std::mutex splitting;  // ports may share a bundle
  const std::lock_guard lock(splitting);
  const SslBio in(BIO_new_file(FilePath(szP12FileName).c_str(), "rb"));
  if (!in) return Failed("open p12 file fail");
  const std::unique_ptr<PKCS12, SslFree<PKCS12_free>> file(d2i_PKCS12_bio(in.get(), nullptr));
  if (!file) return Failed("Error reading PKCS#12 file");
  Bundle bundle;
  // A wrong password also fails the first parse, so it leads to the second one as well and fails
  // there again.
  if (!bundle.parse(file.get(), szPwd) && !(LoadOldCiphers() && bundle.parse(file.get(), szPwd)))
    return Failed("Error parsing PKCS#12 file");

  const SslBio key(BIO_new(BIO_s_mem())), certificates(BIO_new(BIO_s_mem()));
  // Without a password the key is written as plain PEM, otherwise it is encrypted with triple DES.
  const EVP_CIPHER* cipher = szPrivateKeyPwd.empty() ? nullptr : EVP_des_ede3_cbc();
  bool made = key && certificates;
  if (made && bundle.key != nullptr)
    made = PEM_write_bio_PrivateKey(key.get(), bundle.key, cipher,
                                    reinterpret_cast<const unsigned char*>(szPrivateKeyPwd.data()),
                                    static_cast<int>(szPrivateKeyPwd.size()), nullptr, nullptr);
  if (!made || !Save(key.get(), szPrivateKeyFileName))
    return Failed("Error opening file " + szPrivateKeyFileName);
  // The client's own certificate has to come before its chain, the order in which TLS libraries
  // read such a file. sk_X509_num() gives -1 for a null chain, so the loop is passed over then.
  if (bundle.certificate) made = PEM_write_bio_X509(certificates.get(), bundle.certificate);
  for (int i = 0; made && i < sk_X509_num(bundle.chain); ++i)
    made = PEM_write_bio_X509(certificates.get(), sk_X509_value(bundle.chain, i));
  if (!made || !Save(certificates.get(), szCertFileName))
    return Failed("Error opening file " + szCertFileName);
  return 1;
}

void PrepareTls(pubsub_opts& opts) {
  if (!opts.connection.starts_with("ssl://") && !opts.connection.starts_with("wss://")) {
    opts.cert = opts.cafile = opts.key = opts.keypass = "";
    return;
  }
  // Both names must fit: "a.p12" with "a.pin" is a bundle and gives "a.key" and "a.pem", while
  // "a.pem" with "a.pin" is left as separate files.
  const std::size_t p12 = opts.cert.find(".p12");
  const bool bundled = p12 != std::string::npos && opts.keypass.find(".pin") != std::string::npos;
  const std::string text = ReadFile(FilePath(opts.keypass), kPasswordBytes).value_or("");
  // A bundle's PIN is all that its file holds; the password of a key is a line.
  opts.keypass = bundled ? text : text.substr(0, text.find_first_of("\r\n"));
  if (!bundled) return;
  const std::string bundle = opts.cert;
  opts.key = std::string(bundle).replace(p12, 4, ".key");
  opts.cert.replace(p12, 4, ".pem");
  DoSplitP12(bundle, opts.keypass, opts.cert, opts.key, opts.keypass);
}

}  // namespace uapubsub
