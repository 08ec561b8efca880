// Every call of OpenSSL that the stack makes.
#include "stacks/opcua/security.h"

#include <openssl/err.h>
#include <openssl/hmac.h>
#include <openssl/kdf.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <openssl/x509v3.h>

#include "base/time/xtime.h"
#include "crypt/openssl.h"

namespace ua {
namespace {

// With a 2048-bit key, whose blocks are 256 bytes, decrypt() takes 12 * 256 = 3072 bytes at most.
constexpr std::size_t kMostBlocks = 12;
// The upper bound for every policy; the lower one is in each policy's row.
constexpr int kMostBits = 4096;
// Counts the issuers read from behind the first certificate, so CheckTrust() parses nine of a
// sender's chain at most.
constexpr int kLongestChain = 8;
constexpr char kRsaSha1[] = "http://www.w3.org/2000/09/xmldsig#rsa-sha1";
constexpr char kRsaSha256[] = "http://www.w3.org/2001/04/xmldsig-more#rsa-sha256";
constexpr char kRsa15[] = "http://www.w3.org/2001/04/xmlenc#rsa-1_5";
constexpr char kRsaOaep[] = "http://www.w3.org/2001/04/xmlenc#rsa-oaep";

using SslCertificate = std::unique_ptr<X509, SslFree<X509_free>>;
using SslDigest = std::unique_ptr<EVP_MD_CTX, SslFree<EVP_MD_CTX_free>>;
// Frees the certificates along with the stack, so whatever is pushed has to be owned by it. The
// deleter takes a function of one argument, hence the wrapper.
void FreeChain(STACK_OF(X509) * chain) { sk_X509_pop_free(chain, X509_free); }

// An empty view may hold a null pointer. OpenSSL gets a valid address with length 0 instead.
const unsigned char* In(std::string_view bytes) {
  return reinterpret_cast<const unsigned char*>(bytes.empty() ? "" : bytes.data());
}
unsigned char* Out(std::string& bytes) { return reinterpret_cast<unsigned char*>(bytes.data()); }
int Length(std::string_view bytes) { return static_cast<int>(bytes.size()); }
// Needs a policy with a digest, so callers leave kPolicyNone out beforehand.
const EVP_MD* DigestOf(const Policy& policy) { return EVP_get_digestbyname(policy.digest); }
int NoPassphrase(char*, int, int, void*) { return -1; }  // OpenSSL would ask the terminal

// Takes one off the front.
SslCertificate TakeCertificate(std::string_view& bytes) {
  // DER is tried first. d2i_X509 moves `at` behind what it has parsed, and the difference is what
  // comes off the front, so the next call finds the next certificate of the chain.
  const unsigned char* at = In(bytes);
  SslCertificate found(d2i_X509(nullptr, &at, Length(bytes)));
  if (found) {
    bytes.remove_prefix(at - In(bytes));
    return found;
  }
  const SslBio pem(BIO_new_mem_buf(In(bytes), Length(bytes)));
  found.reset(PEM_read_bio_X509(pem.get(), nullptr, NoPassphrase, nullptr));
  // The failed attempts leave entries in the thread's error queue, where a later call could
  // mistake them for its own.
  ERR_clear_error();
  // Nothing is left after PEM or garbage. Loops that run until the view is empty therefore end,
  // even on bytes that can't be parsed.
  bytes = {};
  return found;
}

// Gives the first URI among the subject's alternative names. Without that extension the stack is
// null and its count is -1, so the loop is skipped and the result is empty.
std::string UriOf(const X509* certificate) {
  const std::unique_ptr<GENERAL_NAMES, SslFree<GENERAL_NAMES_free>> names(
      static_cast<GENERAL_NAMES*>(
          X509_get_ext_d2i(certificate, NID_subject_alt_name, nullptr, nullptr)));
  for (int i = 0; i < sk_GENERAL_NAME_num(names.get()); ++i) {
    const GENERAL_NAME* name = sk_GENERAL_NAME_value(names.get(), i);
    if (name->type != GEN_URI) continue;
    const unsigned char* text = ASN1_STRING_get0_data(name->d.uniformResourceIdentifier);
    // Copied by length, since an ASN.1 string need not end in a null character.
    return {text, text + ASN1_STRING_length(name->d.uniformResourceIdentifier)};
  }
  return {};
}

// Both directions share this loop; only `step` differs. With 2048 bits and OAEP, 300 bytes of
// plain text are cut into 214 and 86 and become two blocks of 256. Decryption then steps by 256
// and gets 214 and 86 back. `step` must not be 0, or the loop would stand still.
std::string RsaBlocks(EVP_PKEY* key, const Policy& policy, std::string_view from, std::size_t step,
                      decltype(EVP_PKEY_encrypt_init) start, decltype(EVP_PKEY_encrypt) convert) {
  const SslKeyContext context(EVP_PKEY_CTX_new(key, nullptr));
  const int padding = policy.oaep ? RSA_PKCS1_OAEP_PADDING : RSA_PKCS1_PADDING;
  if (!context || start(context.get()) <= 0 ||
      EVP_PKEY_CTX_set_rsa_padding(context.get(), padding) <= 0)
    return {};
  std::string all, block(EVP_PKEY_get_size(key), 0);
  for (std::size_t at = 0; at < from.size(); at += step) {
    const std::string_view part = from.substr(at, step);
    // Goes in as the room and comes out as the length written, so it is set anew for each block.
    std::size_t size = block.size();
    // One bad block voids the whole result; a caller never sees a part of it.
    if (convert(context.get(), Out(block), &size, In(part), part.size()) <= 0) return {};
    all.append(block, 0, size);
  }
  return all;
}

}  // namespace

// clang-format off
#define POLICY(name) "http://opcfoundation.org/UA/SecurityPolicy#" name
// The null digest is what makes secure() false. With nonceBytes 0 an empty nonce has the right
// length.
const Policy kPolicyNone{POLICY("None"), nullptr, 0, 0, 0, 0, 0, false, "", ""};
const Policy kBasic128Rsa15{POLICY("Basic128Rsa15"), "SHA1", 20, 16, 16, 16, 1024, false, kRsaSha1, kRsa15};
const Policy kBasic256{POLICY("Basic256"), "SHA1", 20, 24, 32, 32, 1024, true, kRsaSha1, kRsaOaep};
const Policy kBasic256Sha256{POLICY("Basic256Sha256"), "SHA256", 32, 32, 32, 32, 2048, true, kRsaSha256, kRsaOaep};
const Policy kAes128Sha256RsaOaep{POLICY("Aes128_Sha256_RsaOaep"), "SHA256", 32, 32, 16, 32, 2048, true, kRsaSha256, kRsaOaep};
// clang-format on

const Policy* FindPolicy(std::string_view uri) {
  // Gives the address of one of the constants above, which live as long as the program, so callers
  // may keep the pointer.
  for (const Policy* policy :
       {&kPolicyNone, &kBasic128Rsa15, &kBasic256, &kBasic256Sha256, &kAes128Sha256RsaOaep})
    if (uri == policy->uri) return policy;
  return nullptr;
}

// Takes ownership in any case: a key that isn't RSA is freed here and leaves the object empty.
// Copies share one key.
RsaKey::RsaKey(EVP_PKEY* owned) : key_(owned, EVP_PKEY_free) {
  if (owned != nullptr && !EVP_PKEY_is_a(owned, "RSA")) key_.reset();
}

RsaKey RsaKey::Private(std::string_view derOrPem) {
  const unsigned char* at = In(derOrPem);
  EVP_PKEY* key = d2i_AutoPrivateKey(nullptr, &at, Length(derOrPem));
  const SslBio pem(BIO_new_mem_buf(In(derOrPem), Length(derOrPem)));
  // A PEM key under a passphrase fails here, because NoPassphrase refuses to supply one.
  if (key == nullptr) key = PEM_read_bio_PrivateKey(pem.get(), nullptr, NoPassphrase, nullptr);
  ERR_clear_error();
  return RsaKey(key);
}

// Compares the public parts, so a private key matches the public key of its certificate. Different
// kinds of key give a negative number, hence the test for 1.
bool RsaKey::pairs(const RsaKey& other) const {
  return key_ && other.key_ && EVP_PKEY_eq(key_.get(), other.key_.get()) == 1;
}

bool RsaKey::suits(const Policy& policy) const {
  const int bits = static_cast<int>(bytes()) * 8;
  return key_ && bits >= policy.leastBits && bits <= kMostBits;
}

std::size_t RsaKey::bytes() const { return key_ ? EVP_PKEY_get_size(key_.get()) : 0; }

std::size_t RsaKey::plainBytes(const Policy& policy) const {
  // OAEP with SHA-1 costs two digests and two bytes, 2 * 20 + 2 = 42; PKCS #1 v1.5 costs 11. A
  // block of 256 bytes holds 214 or 245. Ask only a key that suits(): without one bytes() is 0 and
  // the subtraction wraps.
  return bytes() - (policy.oaep ? 42 : 11);
}

// Hashes and signs in one go. No padding is set, so it is OpenSSL's default for RSA, PKCS #1 v1.5;
// policy.oaep concerns encryption alone.
std::string RsaKey::sign(const Policy& policy, std::string_view data) const {
  const SslDigest context(EVP_MD_CTX_new());
  std::string signature(bytes(), 0);
  std::size_t size = signature.size();
  const bool done =
      suits(policy) && context &&
      EVP_DigestSignInit(context.get(), nullptr, DigestOf(policy), nullptr, key_.get()) == 1 &&
      EVP_DigestSign(context.get(), Out(signature), &size, In(data), data.size()) == 1;
  return done ? signature : "";
}

bool RsaKey::verify(const Policy& policy, std::string_view data, std::string_view signature) const {
  const SslDigest context(EVP_MD_CTX_new());
  // OpenSSL answers 0 for a wrong signature and may answer below 0 for an error, so only 1 counts.
  return suits(policy) && context &&
         EVP_DigestVerifyInit(context.get(), nullptr, DigestOf(policy), nullptr, key_.get()) == 1 &&
         EVP_DigestVerify(context.get(), In(signature), signature.size(), In(data), data.size()) ==
             1;
}

std::string RsaKey::encrypt(const Policy& policy, std::string_view plain) const {
  if (!suits(policy)) return {};
  return RsaBlocks(key_.get(), policy, plain, plainBytes(policy), EVP_PKEY_encrypt_init,
                   EVP_PKEY_encrypt);
}

std::string RsaKey::decrypt(const Policy& policy, std::string_view blocks) const {
  // suits() comes first: it is false without a key, whose bytes() of 0 would be a division by
  // zero.
  if (!suits(policy) || blocks.size() % bytes() != 0 || blocks.size() > kMostBlocks * bytes())
    return {};
  return RsaBlocks(key_.get(), policy, blocks, bytes(), EVP_PKEY_decrypt_init, EVP_PKEY_decrypt);
}

Certificate Certificate::Read(std::string_view bytes) {
  const SslCertificate found = TakeCertificate(bytes);
  const int size = found ? i2d_X509(found.get(), nullptr) : 0;
  if (size <= 0) return {};
  // X509_get_pubkey hands over a reference of its own, which RsaKey then owns. A certificate with
  // another kind of key ends up without one and so counts as none.
  Certificate made{std::string(size, 0), std::string(SHA_DIGEST_LENGTH, 0), UriOf(found.get()),
                   RsaKey(X509_get_pubkey(found.get()))};
  // i2d_X509 moves the pointer it is given, so it gets a copy.
  unsigned char* at = Out(made.der);
  i2d_X509(found.get(), &at);
  // Taken over the DER written above, so a certificate read from PEM has the same thumbprint as
  // one read from DER.
  EVP_Digest(made.der.data(), made.der.size(), Out(made.thumbprint), nullptr, EVP_sha1(), nullptr);
  return made;
}

std::optional<Identity> Identity::Read(std::string_view certificate, std::string_view privateKey) {
  Identity identity{Certificate::Read(certificate), RsaKey::Private(privateKey)};
  if (!identity.key.pairs(identity.certificate.key)) return std::nullopt;
  return identity;
}

Status CheckTrust(std::string_view chain, const std::vector<std::string>& trusted) {
  const SslCertificate first = TakeCertificate(chain);
  const std::unique_ptr<X509_STORE, SslFree<X509_STORE_free>> store(X509_STORE_new());
  const std::unique_ptr<STACK_OF(X509), SslFree<FreeChain>> issuers(sk_X509_new_null());
  // Declared last to be destroyed first, as it borrows the store, the issuers and the certificate.
  const std::unique_ptr<X509_STORE_CTX, SslFree<X509_STORE_CTX_free>> check(X509_STORE_CTX_new());
  if (!first || !store || !issuers || !check) return kBadCertificateInvalid;
  for (std::string_view bytes : trusted)
    if (const SslCertificate one = TakeCertificate(bytes))
      X509_STORE_add_cert(store.get(), one.get());
  // These only help to build a path and earn no trust by being sent. release() gives each one to
  // the stack, which frees it.
  for (int i = 0; i < kLongestChain && !chain.empty(); ++i)
    if (SslCertificate one = TakeCertificate(chain)) sk_X509_push(issuers.get(), one.release());
  if (X509_STORE_CTX_init(check.get(), store.get(), first.get(), issuers.get()) != 1)
    return kBadInternalError;
  // Lets the path end at a trusted certificate that isn't self-signed. Otherwise OpenSSL would
  // insist on a root.
  X509_STORE_CTX_set_flags(check.get(), X509_V_FLAG_PARTIAL_CHAIN);
  X509_STORE_CTX_set_time(check.get(), 0, static_cast<std::time_t>(TimeOfDay()));
  if (X509_verify_cert(check.get()) == 1) return kGood;
  const int why = X509_STORE_CTX_get_error(check.get());
  const bool time = why == X509_V_ERR_CERT_HAS_EXPIRED || why == X509_V_ERR_CERT_NOT_YET_VALID;
  return time ? kBadCertificateTimeInvalid : kBadCertificateUntrusted;
}

// The other side's nonce is the secret and one's own the seed. Each side computes both sets by
// swapping the two. `policy` is kept by address and has to outlive the object.
Keys::Keys(const Policy& policy, std::string_view othersNonce, std::string_view ownNonce)
    : policy_(&policy) {
  if (!policy.secure()) return;
  // For Basic256Sha256 32 + 32 + 16 = 80 bytes: signing key, cipher key, first vector. If any step
  // fails, keys_ stays empty, and sign() and cipher() then return nothing.
  std::size_t size = policy.signingKey + policy.cipherKey + kBlock;
  std::string keys(size, 0);
  const SslKeyContext prf(EVP_PKEY_CTX_new_id(EVP_PKEY_TLS1_PRF, nullptr));
  if (prf && EVP_PKEY_derive_init(prf.get()) > 0 &&
      EVP_PKEY_CTX_set_tls1_prf_md(prf.get(), DigestOf(policy)) > 0 &&
      EVP_PKEY_CTX_set1_tls1_prf_secret(prf.get(), In(othersNonce), Length(othersNonce)) > 0 &&
      EVP_PKEY_CTX_add1_tls1_prf_seed(prf.get(), In(ownNonce), Length(ownNonce)) > 0 &&
      EVP_PKEY_derive(prf.get(), Out(keys), &size) > 0)
    keys_ = keys;
}

std::string Keys::sign(std::string_view data) const {
  // HMAC writes a whole digest, so macBytes has to equal the digest's length: 20 for SHA1, 32 for
  // SHA256.
  std::string mac(policy_->macBytes, 0);
  const bool done = !keys_.empty() &&
                    HMAC(DigestOf(*policy_), keys_.data(), static_cast<int>(policy_->signingKey),
                         In(data), data.size(), Out(mac), nullptr) != nullptr;
  return done ? mac : "";
}

// The caller pads: 32 bytes are taken, 33 give an empty result. Every call starts again from the
// same derived vector, so a message has to be passed whole.
std::string Keys::cipher(std::string_view blocks, bool encrypts) const {
  if (keys_.empty() || blocks.size() % kBlock != 0) return {};
  const SslCipherContext context(EVP_CIPHER_CTX_new());
  const EVP_CIPHER* aes = policy_->cipherKey == 16 ? EVP_aes_128_cbc() : EVP_aes_256_cbc();
  const unsigned char* key = In(keys_) + policy_->signingKey;
  std::string result(blocks.size(), 0);
  int size = 0;
  const bool done =
      context &&
      EVP_CipherInit_ex(context.get(), aes, nullptr, key, key + policy_->cipherKey, encrypts) ==
          1 &&
      EVP_CIPHER_CTX_set_padding(context.get(), 0) == 1 &&
      EVP_CipherUpdate(context.get(), Out(result), &size, In(blocks), Length(blocks)) == 1;
  return done ? result : "";
}

// Empty on failure, so callers compare the length with what they asked for.
std::string RandomBytes(std::size_t count) {
  std::string bytes(count, 0);
  return RAND_bytes(Out(bytes), Length(bytes)) == 1 ? bytes : "";
}

// The time depends on the length alone, not on where the contents differ.
bool SameSecret(std::string_view a, std::string_view b) {
  return a.size() == b.size() && CRYPTO_memcmp(In(a), In(b), a.size()) == 0;
}

}  // namespace ua
