// The clock. Every timer and timestamp of the process reads this one, so a test can
// hold it still and move it (SetTestClock).
#pragma once

#include <cstdint>
#include <ctime>
#include <string>

#include "base/time/daytime.h"

BOOL TimeEx(double* ptrDateTime);  // seconds since 1970 UTC, microsecond resolution
double TimeEx2();
std::int64_t TimeMillisconds();
BOOL GetLocalTimeEx(DAY_TIME* ptrDateTime);
DAY_TIME LocalNow();  // the same
BOOL LocalTimeOf(std::time_t seconds, int milliseconds, DAY_TIME* time);
void SetLocalTimeEx(DAY_TIME* ptrDateTime);
std::int64_t SystemTimeToMillseconds(DAY_TIME* lpTime, int i8HourOffset);
BOOL JudgeTimeOut(DAY_TIME* pStartTime, int iTimeOutSeconds);

// 1 once the clock is trusted: set by a master, or declared trusted by a port.
extern int giCheckTimeOk;
int GetGiCheckTimeOk();
void SetGiCheckTimeOk(int v);

// Seconds since 1970 that every function above answers from now on; a negative value
// gives the system's clock back. While it is held, SetLocalTimeEx moves only it.
void SetTestClock(double seconds);
void AdvanceTestClock(double seconds);

std::string TimeText(const DAY_TIME& time);  // 2020-05-14 11:55:12

// Text of the current time at UTC+8, "2024-03-02_00:00:00.000001": 26 characters.
char* cur_tm_string(char* tstr);
