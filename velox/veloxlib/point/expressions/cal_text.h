// Numbers and letters of a text that need not be terminated.
#pragma once

#include <string>
#include <string_view>

double c4atod(const char* text, int len);  // at most 49 characters count
int c4atoi(const char* text, int len);     // at most 511
long c4atol(const char* text, int len);

std::string ToUpper(std::string_view text);  // ASCII letters
