// Texts that drivers hand in: addresses of points, queries of HTTP requests, logical
// names of substation models.
#pragma once

#include "base/types.h"

// "3A12,0.5": port 3, kind 'A', point 12, factor 0.5. Numbers count from 1; what the
// kind's letter means is the caller's matter. A missing or zero factor is 1.
void GetPortPoint(const char* ppid, int maxpidlen, char* ptype, int* portno, int* pntno, float* ft);
// "name.prov7_3A12": forwarding point 7 in front of a point's address. 1 when a part is missing.
int GetProvPointAndPortPoint(const char* ppid, int maxpidlen, int* provpntno, char* ptype,
                             int* portno, int* pntno, float* ft);

// A key's value in "plate=ABC&x=1 HTTP/1.1". As text it must be ended by '&' or a space.
int GetHttpGetRequestStringValue(const char* cpsbstring, const char* keyfield, char* keyvalue,
                                 int maxlen);
int GetHttpGetRequestIntValue(const char* cpsbstring, const char* keyfield);

// "1101" is 11: the first digit is the lowest bit.
int bstoi(const char* ps, int size);

// "LD0$MMXU1$TotW" becomes "LD0MMXU1/TotW", or "LD0C2MMXU1/TotW" for the second of equal
// devices: the buffer needs room for 5 characters more. 0 when both parts were there.
int getnewlogicname(char* logicname, int samedeviceidx);
// "IED1.LD0$LLN0$SG1" becomes "LD0/LLN0".
int getnewfixlogicname(char* fixlogicname);
