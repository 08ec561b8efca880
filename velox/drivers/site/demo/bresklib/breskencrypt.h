// A byte cipher for each channel, whose key the two ends of a link agree on in three messages:
//
//     A: get_negotiate_data               -> the offer
//     B: set_negotiate_data(offer)        -> the answer        (kCipherAnswered)
//     A: set_negotiate_data(answer)       -> the confirmation  (kCipherDone)
//     B: set_negotiate_data(confirmation) -> nothing           (kCipherDone)
//
// The partner's libbreskencrypt.so does the work when it is installed. Otherwise each direction
// is XORed with one byte, which hides nothing from anyone who listens. Main thread only.
#pragma once

enum CIPHER_RESULT {
  kCipherDone = 0,
  kCipherAnswered = 1,
  kCipherMismatch = 1002,  // the record doesn't continue the negotiation; the key is gone
  kCipherNoMemory = 1012,
  kCipherBadArgument = 1022,
};

unsigned char bresk_cipher_encode(int channel, unsigned char ch);
unsigned char bresk_cipher_decode(int channel, unsigned char ch);
int bresk_cipher_is_ready(int channel, int* ready);
// The records that these two hand out go back to bresk_cipher_free.
int bresk_cipher_get_negotiate_data(int channel, void** d, int* d_len);
int bresk_cipher_set_negotiate_data(int channel, const void* din, int din_len, void** dout,
                                    int* dout_len);
void bresk_cipher_free(void* buf);

// Scramble a text in place, without a key.
void NADataEncrypt(unsigned char* s, unsigned int len);
void NADataDecrypt(unsigned char* s, unsigned int len);
