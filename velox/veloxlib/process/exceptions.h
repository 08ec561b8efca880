// A worker thread that drives a protocol stack survives a fault inside it: the fault's
// signal jumps back to where the thread entered the stack.
//
//     GuardedCall(uaopcclientexceptionlable, "uaopcclient", [&] { stack.iterate(); });
//
// What the call held when it faulted is lost, except velox_mutex, which is given back;
// so the call is made without holding it.
#pragma once

#include <setjmp.h>

// Armed while its name is not empty.
struct ntyException {
  char name[32];
};

struct ntyExceptionFrame {
  sigjmp_buf env;
  int line;
  const char* func;
  const char* file;
  ntyException* exception;  // what was raised into the frame
  ntyException* label;      // what a fault inside the frame raises
  ntyExceptionFrame* prev;  // the enclosing frame of the same thread
  char message[513];
};

extern ntyException uaopcclientexceptionlable;
extern ntyException uaopcserverexceptionlable;

void ntyExceptionInit();
ntyExceptionFrame* ntyExceptionTop();  // the calling thread's innermost frame, or null
void ntyExceptionPush(ntyExceptionFrame* frame, ntyException* label, const char* name);
void ntyExceptionPop(ntyExceptionFrame* frame);
// Jumps into the calling thread's innermost frame. Without one it says so and returns.
void ntyExceptionThrow(ntyException* excep, const char* func, const char* file, int line,
                       const char* cause, ...) __attribute__((format(printf, 5, 6)));
// After a jump: gives back the lock, and hands an exception that isn't the frame's own to
// the enclosing frame.
void ntyExceptionCaught(ntyExceptionFrame* frame);

// Runs `call`; false when a fault ended it.
template <class Call>
bool GuardedCall(ntyException& label, const char* name, Call&& call) {
  ntyExceptionFrame frame;
  ntyExceptionPush(&frame, &label, name);
  const bool direct = sigsetjmp(frame.env, 1) == 0;
  if (direct) {
    call();
    ntyExceptionPop(&frame);
  } else {
    ntyExceptionCaught(&frame);
  }
  label.name[0] = '\0';
  return direct;
}
