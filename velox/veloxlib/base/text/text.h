// Texts: configuration items, blanks, letter case, character sets, check sums.
#pragma once

#include "base/types.h"

// Configuration text is positional: items between commas. GetParamItem finds the comma
// that ends the item at pSour; the reader puts a terminator there to cut the item out.
BOOL GetParamItem(char* pSour, char** ppDest);
BOOL GetParamItemEx(char* pSour, char** ppDest, const char* pSplit);
int ATOI(const char* buf);  // "0x.." is hexadecimal, anything else decimal

int CmpString(const char* str1, const char* str2);  // 1 when equal, whatever the letter case
int CmpString2(const char* str1, const char* str2);
int CmpString3(const char* str1, const char* str2, int len);
void StrTrimLeft(char* szBuf);
void StrTrimRight(char* szBuf);
void StrTrimAll(char* szBuf);
int StringCutSpace(char* str);
void StringToUpper(char* buf);
void StringToLower(char* buf);
BOOL CheckTcpIpAddr(const char* addr);

BOOL isStrUtf8(const char* str);
void GB2UTF_8(const char* p_srcStr, char* p_desStr, int maxdestlen);
int code_convert(const char* from_charset, const char* to_charset, const char* inbuf, int inlen,
                 char* outbuf, int outlen);
int u2g(const char* inbuf, int inlen, char* outbuf, int outlen);

WORD CalCheckout(const void* buf, int len);
BYTE CalcAllDataLpc(const void* pData, int iLen);
WORD CalcAllDataLpcW(const void* pData, int iLen);

const char* Generate_messageid();
