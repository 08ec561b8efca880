#include "process/exceptions.h"

#include <pthread.h>

#include <cstdarg>
#include <cstdio>

#include "base/bytes.h"
#include "base/lock.h"
#include "base/log.h"

ntyException uaopcclientexceptionlable;
ntyException uaopcserverexceptionlable;

namespace {

pthread_key_t ExceptionStack;
pthread_once_t once = PTHREAD_ONCE_INIT;

void init_once() { pthread_key_create(&ExceptionStack, nullptr); }

}  // namespace

void ntyExceptionInit() { pthread_once(&once, init_once); }

ntyExceptionFrame* ntyExceptionTop() {
  return static_cast<ntyExceptionFrame*>(pthread_getspecific(ExceptionStack));
}

void ntyExceptionPush(ntyExceptionFrame* frame, ntyException* label, const char* name) {
  ntyExceptionInit();
  SetText(label->name, name);
  frame->exception = nullptr;
  frame->label = label;
  frame->message[0] = '\0';
  frame->prev = ntyExceptionTop();
  pthread_setspecific(ExceptionStack, frame);
}

void ntyExceptionPop(ntyExceptionFrame* frame) { pthread_setspecific(ExceptionStack, frame->prev); }

void ntyExceptionThrow(ntyException* excep, const char* func, const char* file, int line,
                       const char* cause, ...) {
  char message[513] = "";
  if (cause) {
    va_list args;
    va_start(args, cause);
    std::vsnprintf(message, sizeof message, cause, args);
    va_end(args);
  }
  if (ntyExceptionFrame* frame = ntyExceptionTop()) {
    frame->exception = excep;
    frame->func = func;
    frame->file = file;
    frame->line = line;
    SetText(frame->message, message);
    ntyExceptionPop(frame);
    siglongjmp(frame->env, 1);
  }
  if (!func) func = "?";
  if (!file) file = "?";
  if (cause)
    ConsolePrint("%s: %s\n raised in %s at %s:%d\n", excep->name, message, func, file, line);
  else
    ConsolePrint("%s: %p\n raised in %s at %s:%d\n", excep->name, static_cast<void*>(excep), func,
                 file, line);
}

void ntyExceptionCaught(ntyExceptionFrame* frame) {
  // The lock is recursive and knows its owner: this stops at once when it isn't held.
  while (pthread_mutex_unlock(&velox_mutex) == 0) {
  }
  if (frame->exception == frame->label) {
    ConsolePrint("%s\n", frame->label->name);
    return;
  }
  ntyExceptionThrow(frame->exception, frame->func, frame->file, frame->line, "%s", frame->message);
}
