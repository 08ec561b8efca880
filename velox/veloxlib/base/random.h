#pragma once

#include <random>

// Below `below`, from the system's source: keys are made of it.
inline unsigned Random(unsigned below) {
  static std::random_device source;
  return std::uniform_int_distribution<unsigned>(0, below - 1)(source);
}
