// The cipher of the charging piles: DES, block by block, but for two things that their keys and
// MACs depend on. The bits of every byte enter least significant first, and the 36th entry of
// permuted choice 2 is 47 instead of 48. No library's DES can stand in for it.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "base/types.h"

using DES_KEY = std::array<BYTE, 8>;

// A last block that isn't full is filled with zeros.
std::vector<BYTE> DES_Encrypt(std::span<const BYTE> source, const DES_KEY& key);
// Of whole blocks only. Takes off a padding of 1 to 7 bytes: zeros, and last its length.
std::vector<BYTE> DES_Decrypt(std::span<const BYTE> source, const DES_KEY& key);
