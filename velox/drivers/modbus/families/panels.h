// Tables of a device template that serve particular families: LEDs and values of mimic
// panels, channels of disturbance records, ranges for alarms and statistics.
#pragma once

#include <string>
#include <vector>

#include "driverkit/setup/template.h"

// A port number that means the device's own port; -1 is none.
inline constexpr int kOwnPort = -2;
// A template announces how much follows. More than a port can have is a mistake in it.
inline constexpr int kMostTemplatePoints = 65535;

struct POINTRANGE {
  int first = 0;  // from 0
  int count = 0;
};

// What a power-quality meter keeps statistics of.
struct STATISTICSRANGE {
  enum TYPE { MAX = 0, AVERGE = 1, MIN = 2, CP95 = 3 };
  int type = MAX;
  int first = 0;
  int count = 0;
};

struct LEDCFG {
  BYTE ledNo = 0;
  int portNo = 0;  // of the digital point that it shows
  int pointNo = 0;
  int ledType = 0;  // group of one colour
};

struct MPAICFG {
  BYTE regNo = 0;
  BYTE deciNum = 0;  // decimals: 0 to 2
  float fFactor = 0;
  int portNo = 0;  // of the analog point that it shows
  int pointNo = 0;
};

struct AICHANNEL {
  std::string ChannelId, ChPh, ccbm, unit;
  float fAFactor = 0;
  float fBOffset = 0;
  int iSkew = 0;
  int MinValue = 0;
  int MaxValue = 0;
  int Primary = 0;
  int secondary = 0;
  char Ps = 0;
};

struct DICHANNEL {
  std::string ChannelId, ChPh, ccbm;
  BYTE ChannelState = 0;  // the normal one
};

// A command that follows an analog event.
struct SOACFG {
  BYTE bFuncode = 0;
  WORD regAddr = 0;
  int delaytime = 0;
};

struct MODBUSPANELS {
  POINTRANGE analogs, alarmAnalogs, alarmStates, alarmCounters;
  std::vector<STATISTICSRANGE> statistics, cancelledStatistics;
  std::vector<LEDCFG> ledPanel;  // of an LED panel
  std::vector<LEDCFG> leds;      // of a mimic panel
  std::vector<MPAICFG> values;
  std::vector<POINTRANGE> board;  // points whose sum a mimic board shows
  std::vector<AICHANNEL> analogChannels;
  std::vector<DICHANNEL> digitalChannels;
};

// One line of each section.
void ReadRange(POINTRANGE& range, kit::Items line);
void ReadStatistics(STATISTICSRANGE& range, kit::Items line, bool withType);
void ReadLed(LEDCFG& led, kit::Items line);
void InitMnpAiParam(std::vector<MPAICFG>& values, kit::Block& block, kit::Items line);
void InitMnpDiParam(std::vector<LEDCFG>& leds, kit::Block& block, kit::Items line);
void GetModbusAiWaveInfoData(AICHANNEL& channel, kit::Items line);
void GetModbusDiWaveInfoData(DICHANNEL& channel, kit::Items line);
void InitSoaParam(std::vector<SOACFG>& commands, kit::Block& block, kit::Items line);

// Numbers of a template count from 1; an item that is empty or missing means `otherwise`.
int NumberOr(const kit::Item& item, int otherwise);
