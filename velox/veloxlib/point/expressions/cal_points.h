// Point references of the expressions: '3A12' is analog point 12 of port 3. The functions
// answer 0, or a code that says why the reference names no point.
#pragma once

#include "point/expressions/cal_env.h"

enum RTDB_CODE {
  RTDB_OK = 0,
  RTDB_TOO_LONG = 14,  // also: no point database
  RTDB_MISSING_ARGUMENT = 15,
  RTDB_NO_ROOM = 53,
  RTDB_NO_VALUE = 54,
  RTDB_BAD_PORT = 65537,
  RTDB_BAD_KIND = 65538,
  RTDB_BAD_POINT = 65539,
  RTDB_MALFORMED = 65545,
};

// Kinds by letter: 0 analog A, 1 digital D, 2 N, 3 counter P or Y, 4 O or X; else -1.
int pnttype_2_serial(char letter);
// Port and point come out counted from 0, the letter in upper case.
int rtdb_extract_pid_str(std::string_view text, int* port, int* point, char* letter);
int rtdb_check_pid(const proc_stndef_t* handle, int port, int point, int kind);
// Both in one; outputs may be null.
int rtdb_check_pid_2(const proc_stndef_t* handle, std::string_view text, int* port, int* point,
                     int* kind);
int rtdb_attr_read(const proc_stndef_t* handle, int port, int point, int kind, float* value,
                   bool* valid = nullptr);

// One attribute of a record that a table describes. Without `dest`, *length gets its size.
struct attrattr_t {
  char name[64];
  int type;
  int offset;
  int size;
};
int read_attr(const void* src, const attrattr_t* table, int attr_no, void* dest, int* length);
