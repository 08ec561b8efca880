#include "drivers/site/demo/bresklib/breskencrypt.h"

#include <dlfcn.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>

#include "base/random.h"
#include "drivers/site/siteport.h"

namespace {

constexpr int kRecordBytes = 28;
enum Phase : DWORD { kIdle, kOffer, kAnswer, kConfirmation };

// The two bytes are named as the offering end uses them.
struct Terms {
  DWORD en_xor = 0, de_xor = 0;
  std::array<BYTE, 16> dummy{};
  bool operator==(const Terms&) const = default;
};

struct Channel {
  bool status = false;  // the two bytes are in force
  BYTE en_xor = 0, de_xor = 0;
  Phase phase = kIdle;  // of what this end sent last
  Terms terms;
};

Channel* ChannelOf(int number) {
  static std::array<Channel, 256> channels;
  return number >= 0 && number < 256 ? &channels[number] : nullptr;
}

// Without a key a byte comes out unreadable, never in the clear.
template <BYTE Channel::*key>
unsigned char Xor(int number, unsigned char ch) {
  const Channel* channel = ChannelOf(number);
  return ch ^ (channel != nullptr && channel->status ? channel->*key : Random(256));
}

int IsReady(int number, int* ready) {
  const Channel* channel = ChannelOf(number);
  if (channel == nullptr || ready == nullptr) return kCipherBadArgument;
  *ready = channel->status ? 1 : 0;
  return kCipherDone;
}

bool HandOut(Phase phase, const Terms& terms, void** record, int* length) {
  *record = std::malloc(kRecordBytes);
  *length = *record != nullptr ? kRecordBytes : 0;
  ByteWriter out(*record, kRecordBytes);
  return out.u32be(phase).u32be(terms.en_xor).u32be(terms.de_xor).bytes(terms.dummy).ok();
}

int Offer(int number, void** record, int* length) {
  Channel* channel = ChannelOf(number);
  if (channel == nullptr || record == nullptr || length == nullptr) return kCipherBadArgument;
  Terms terms{Random(256), Random(256)};
  if (terms.de_xor == terms.en_xor) terms.de_xor = (terms.de_xor + 1) & 0xFF;
  for (BYTE& byte : terms.dummy) byte = static_cast<BYTE>(Random(256));
  if (!HandOut(kOffer, terms, record, length)) return kCipherNoMemory;
  *channel = {.phase = kOffer, .terms = terms};
  return kCipherDone;
}

int Agree(Channel& channel, int number, const char* end, DWORD encode, DWORD decode) {
  channel = {true, static_cast<BYTE>(encode), static_cast<BYTE>(decode)};
  ConsolePrint("%s Gateway(channel-%d), en_xor: 0x**, de_xor: 0x**\n", end, number);
  return kCipherDone;
}

int Continue(int number, const void* received, int size, void** record, int* length) {
  Channel* channel = ChannelOf(number);
  if (channel == nullptr || received == nullptr || size != kRecordBytes || record == nullptr ||
      length == nullptr)
    return kCipherBadArgument;
  ByteReader in(received, kRecordBytes);
  const DWORD phase = in.u32be();
  Terms terms{in.u32be(), in.u32be()};
  std::ranges::copy(in.bytes(terms.dummy.size()), terms.dummy.begin());
  *record = nullptr;
  *length = 0;
  if (phase == kOffer) {
    if (!HandOut(kAnswer, terms, record, length)) return kCipherNoMemory;
    *channel = {.phase = kAnswer, .terms = terms};
    return kCipherAnswered;
  }
  if (channel->phase == kIdle || phase != channel->phase + 1 || terms != channel->terms) {
    *channel = {};
    return kCipherMismatch;
  }
  if (phase == kConfirmation) return Agree(*channel, number, "Lite", terms.de_xor, terms.en_xor);
  if (!HandOut(kConfirmation, terms, record, length)) return kCipherNoMemory;
  return Agree(*channel, number, "1U", terms.en_xor, terms.de_xor);
}

// The six entries; the built-in cipher unless the partner's library has them all.
struct Api {
  decltype(&bresk_cipher_encode) encode = Xor<&Channel::en_xor>;
  decltype(&bresk_cipher_decode) decode = Xor<&Channel::de_xor>;
  decltype(&bresk_cipher_is_ready) isReady = IsReady;
  decltype(&bresk_cipher_get_negotiate_data) offer = Offer;
  decltype(&bresk_cipher_set_negotiate_data) take = Continue;
  decltype(&bresk_cipher_free) release = [](void* record) { std::free(record); };
};

template <class Entry>
bool Resolve(void* library, const char* name, Entry& entry) {
  entry = reinterpret_cast<Entry>(dlsym(library, name));
  if (entry == nullptr) std::fprintf(stderr, "failed to resolve symbol '%s'\n", name);
  return entry != nullptr;
}

Api Load() {
  constexpr char kLibrary[] = "libbreskencrypt.so";
  void* library = dlopen(kLibrary, RTLD_NOW);
  if (library == nullptr) {
    std::fprintf(stderr, "failed to load library '%s'\n", kLibrary);
    return {};
  }
  ConsolePrint("succeeded to load library '%s'\n", kLibrary);
  Api api;
  if (Resolve(library, "bresk_cipher_encode", api.encode) &&
      Resolve(library, "bresk_cipher_decode", api.decode) &&
      Resolve(library, "bresk_cipher_is_ready", api.isReady) &&
      Resolve(library, "bresk_cipher_get_negotiate_data", api.offer) &&
      Resolve(library, "bresk_cipher_set_negotiate_data", api.take) &&
      Resolve(library, "bresk_cipher_free", api.release)) {
    ConsolePrint("succeeded to initialized bresk_encrypt_lib_api\n");
    return api;
  }
  dlclose(library);
  return {};
}

const Api& Cipher() {
  static const Api api = Load();
  return api;
}

// Turns each whole block of eight bytes, and the bits of every byte, by so many places.
void Rotate(unsigned char* text, unsigned int len, int places) {
  for (unsigned int at = 0; len - at >= 8; at += 8)
    std::rotate(text + at, text + at + places, text + at + 8);
  for (unsigned char& byte : std::span(text, len)) byte = std::rotl(byte, places);
}

}  // namespace

unsigned char bresk_cipher_encode(int channel, unsigned char ch) {
  return Cipher().encode(channel, ch);
}
unsigned char bresk_cipher_decode(int channel, unsigned char ch) {
  return Cipher().decode(channel, ch);
}
int bresk_cipher_is_ready(int channel, int* ready) { return Cipher().isReady(channel, ready); }
int bresk_cipher_get_negotiate_data(int channel, void** d, int* d_len) {
  return Cipher().offer(channel, d, d_len);
}
int bresk_cipher_set_negotiate_data(int channel, const void* din, int din_len, void** dout,
                                    int* dout_len) {
  return Cipher().take(channel, din, din_len, dout, dout_len);
}
void bresk_cipher_free(void* buf) { Cipher().release(buf); }

void NADataEncrypt(unsigned char* s, unsigned int len) { Rotate(s, len, 3); }
void NADataDecrypt(unsigned char* s, unsigned int len) { Rotate(s, len, 5); }
