// The point-table line of a port: kind after kind in a fixed order, each kind in groups of
// items that describe one point and how many like it follow, then lists behind a marker.
#pragma once

#include "point/pointimage_kinds.h"
#include "records/ports.h"

// The kinds of the line, in its order.
enum LINE_KIND {
  LINE_AI = 0,
  LINE_CONTROLS = 1,
  LINE_PI = 2,
  LINE_SAM = 3,
  LINE_FIX = 4,
  LINE_PROV_AI = 5,
  LINE_PROV_DI = 6,
  LINE_PROV_CONTROLS = 7,
  LINE_PROV_PI = 8,
  LINE_PROV_SAM = 9,
  LINE_PROV_FIX = 10,
  LINE_SURPLUS = 11,  // nothing left to fill: items are passed over up to a list or the end
  LINE_AO_LIST = 12,
  LINE_INVERT_LIST = 13,
  LINE_CDC_LIST = 14,
};
// In log lines.
inline constexpr const char* kLineKindNames[LINE_SURPLUS] = {
    "analog", "control", "counter", "second analog", "setting",  // collecting
    "analog", "digital", "control", "counter",       "second analog", "setting"};

// Where the reader stands, and what the items of the current group or list have told it.
// All of it belongs to one line.
struct POINT_LINE {
  int commid;
  const int* marked;  // the kinds that have a table
  int kind;
  int point;       // of the table: the first one of the group
  int node;        // the next item of the group or list
  int expression;  // the next expression record of the port

  bool shifted = false;  // an item stood where another kind belongs, and the log says so
  // Of these kinds, the log has the first one that stands where another one does, or that has 0 for
  // its point.
  int crowded = -1;
  int unnamed = -1;

  // Forwarding groups.
  int sourcePort = 0;
  int sourcePoint = 0;
  bool otherPort = false;  // than the group before it
  bool fromZero = false;   // the item says 0
  double factor = 1;
  bool doublePoint = false;
  char boardName[64] = {};
  BYTE dataType = 0;
  BYTE group = 0;
  bool computed = false;  // the group is one of expressions
  int points = 0;         // it covers
  char text[256] = {};
  // Lists and control links.
  int listed = -1;  // the point named last, from 0
  int entries = 0;

  SIO_PARAM_VELOX_DEF& port() const;
  bool forwarding() const { return port().PortType == PORT_FORWARDING; }
  // Takes `count` points as done; after the last one of `total` the next kind follows.
  void NextGroup(int count, int total);
  void NextKind();
};

// Masters and clouds find a control, or a set point, by its point, which keeps the last one only.
void LogSecond(POINT_LINE& line, const char* what, int first, int second, int point);

// One item of a group of a forwarding port.
void ReadProvItem(POINT_LINE& line, const char* item);
void ReadProvControlItem(POINT_LINE& line, const char* item);
// A forwarding point's source may stand in a later line than the point itself. When all
// are read, the links are made once more, and those without a source are told.
void LinkForwardingPoints();
