// The two clocks. Waits, rests and silences are measured with TimeEx2(), which nobody sets: it
// passes evenly, whatever masters and people do to the time of day. That one is for people and
// peers. A test can hold both still and move them (SetTestClock).
#pragma once

#include <cstdint>
#include <ctime>
#include <string>

#include "base/time/daytime.h"

double TimeEx2();                  // seconds, for differences only. 0 is long ago
double TimeOfDay();                // seconds since 1970 UTC, microsecond resolution; masters set it
BOOL TimeEx(double* ptrDateTime);  // the same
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
// gives the system's clocks back. While they are held, SetLocalTimeEx moves the time of day only.
void SetTestClock(double seconds);
void AdvanceTestClock(double seconds);  // time passes
void StepTestClock(double seconds);     // somebody sets the time of day

std::string TimeText(const DAY_TIME& time);  // 2020-05-14 11:55:12

// Text of the current time at UTC+8, "2024-03-02_00:00:00.000001": 26 characters.
char* cur_tm_string(char* tstr);
