// Where the engine's dispatcher meets a server: each operation has a hook, __ns1__Read, which
// calls the handler that was registered for it:
//
//     __SetFunc__Read(Read);
//
// A handler gives 0 when its response is to be sent; any other code becomes a SOAP fault.
#pragma once

#include <soapH.h>

inline constexpr int kNoDevice = SOAP_HTTP_ERROR;  // 29
inline constexpr int kRefused = 99;

#define OPCXMLDA_OPERATIONS(X) \
  X(GetStatus)                 \
  X(GetProperties)             \
  X(Subscribe) X(SubscriptionPolledRefresh) X(SubscriptionCancel) X(Browse) X(Read) X(Write)

// The hook's twin is that of SOAP 1.2.
#define OPCXMLDA_DECLARE(name)                                                  \
  using name##Handler = int (*)(soap*, _ns1__##name&, _ns1__##name##Response&); \
  void __SetFunc__##name(name##Handler handler);                                \
  int __ns1__##name##_(soap* context, _ns1__##name* request, _ns1__##name##Response& response);
OPCXMLDA_OPERATIONS(OPCXMLDA_DECLARE)
#undef OPCXMLDA_DECLARE
