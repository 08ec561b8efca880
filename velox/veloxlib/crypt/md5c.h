// MD5 after RFC 1321, for signatures that peers expect; it protects nothing.
#pragma once

struct MD5_CTX {
  unsigned int count[2];  // message length in bits, low word first
  unsigned int state[4];
  unsigned char buffer[64];
};

void MD5Init(MD5_CTX* context);
void MD5Update(MD5_CTX* context, const void* input, unsigned int inputlen);
void MD5Final(MD5_CTX* context, unsigned char digest[16]);  // leaves the context as it is
