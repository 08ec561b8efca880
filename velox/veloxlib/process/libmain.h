// The life of the process: start, main loop, stop.
#pragma once

// Exit codes: 0 an orderly stop, 1 a start that can't be, 3 please start me again.
[[noreturn]] void LibMain(int netportnum);
// The maintenance service alone, after too many starts that didn't last.
[[noreturn]] void RunMinConfigInfoVelox();
