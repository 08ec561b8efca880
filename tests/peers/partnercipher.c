// Stands in for the partner's cipher library. Its records are three letters, and it adds 1.
#include <stdlib.h>
#include <string.h>

// The copy is on the heap, to be given back through bresk_cipher_free. Its length of 3 leaves out
// the closing zero; without a record the caller gets NULL and 0.
static int Give(const char* record, void** out, int* length, int result) {
  *out = record != NULL ? strdup(record) : NULL;
  *length = record != NULL ? 3 : 0;
  return result;
}

unsigned char bresk_cipher_encode(int channel, unsigned char ch) { return ch + 1; }
unsigned char bresk_cipher_decode(int channel, unsigned char ch) { return ch - 1; }
#ifndef INCOMPLETE
int bresk_cipher_is_ready(int channel, int* ready) { return !(*ready = 1); }
#endif
int bresk_cipher_get_negotiate_data(int channel, void** d, int* d_len) {
  return Give("SYN", d, d_len, 0);
}
// SYN gets ACK and the result 1, ACK gets FIN and 0. Anything else, FIN included, gets no record
// and 0.
int bresk_cipher_set_negotiate_data(int channel, const void* din, int din_len, void** dout,
                                    int* dout_len) {
  if (din_len == 3 && memcmp(din, "SYN", 3) == 0) return Give("ACK", dout, dout_len, 1);
  return Give(din_len == 3 && memcmp(din, "ACK", 3) == 0 ? "FIN" : NULL, dout, dout_len, 0);
}
void bresk_cipher_free(void* buf) { free(buf); }
