// The handler table, which all servers share, and its hooks.
#include "drivers/bridges/opcxmlda/opcxmldalib/OpcXmlDaOperation.h"

#include <atomic>

// The value comes from the library's header, so a library that numbers its errors otherwise stops
// the build here.
static_assert(kNoDevice == 29);

// The handler is loaded once, so the one tested for null is the one called even if another thread
// registers a new one in between. Until one is registered, the hook returns kRefused.
#define OPCXMLDA_DEFINE(name)                                                                    \
  static std::atomic<name##Handler> b##name;                                                     \
  void __SetFunc__##name(name##Handler handler) { b##name = handler; }                           \
  int __ns1__##name(soap* context, _ns1__##name* request, _ns1__##name##Response& response) {    \
    const name##Handler handler = b##name;                                                       \
    return context && request && handler ? handler(context, *request, response) : kRefused;      \
  }                                                                                              \
  int __ns1__##name##_(soap* context, _ns1__##name* request, _ns1__##name##Response& response) { \
    return __ns1__##name(context, request, response);                                            \
  }
// An operation added to the header's list gets its slot, setter and both hooks here.
OPCXMLDA_OPERATIONS(OPCXMLDA_DEFINE)
