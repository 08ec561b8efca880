// MQTT_INFO("mkdir %s failed\n", path): a console line behind the time and the place it comes from.
#pragma once

#include "base/log.h"
#include "base/time/xtime.h"

#define MQTT_INFO(format, ...)                                                               \
  do {                                                                                       \
    char infoTime[32];                                                                       \
    ConsolePrint("%s,,,info@[%.*s, %d]: " format, cur_tm_string(infoTime),                   \
                 static_cast<int>(SourceName(__FILE__).size()), SourceName(__FILE__).data(), \
                 __LINE__ __VA_OPT__(, ) __VA_ARGS__);                                       \
  } while (false)
