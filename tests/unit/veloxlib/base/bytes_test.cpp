/*
 * Compares SaturatedTo with a reference worked out in long double, for eight integer types and
 * from both float and double. AgreesEverywhere feeds both sides the neighbourhood of powers of
 * two, random bit patterns and the special values. The typed test runs it once for each integer
 * type.
 */
#include "base/bytes.h"

#include <gtest/gtest.h>

#include <bit>
#include <random>

namespace {

// With more digits than either type, every comparison is exact.
template <class Int>
Int Exact(long double value) {
  // 64 digits hold the limits of the 64-bit types without rounding.
  static_assert(std::numeric_limits<long double>::digits >= 64);
  // clamp would hand a NaN on, and casting that to an integer is undefined.
  if (std::isnan(value)) return 0;
  // Clamping comes before the cast, which then just cuts off the fraction: for uint8_t 300 gives
  // 255, and 2.9 gives 2.
  return static_cast<Int>(std::clamp<long double>(value, std::numeric_limits<Int>::min(),
                                                  std::numeric_limits<Int>::max()));
}

template <class Int, class Real, class Bits>
void AgreesEverywhere() {
  const auto check = [](Real value) {
    ASSERT_EQ(SaturatedTo<Int>(value), Exact<Int>(value)) << std::hexfloat << value;
  };
  // This reaches from 0.5 to 2^65, beyond the largest uint64_t.
  for (int power = -1; power < 66; ++power)
    for (Real sign : {Real{1}, Real{-1}})
      for (Real step : {Real{-1}, Real{-0.5}, Real{0}, Real{0.5}, Real{1}}) {
        // At large powers the step is lost in rounding: as a float, 2^31 - 1 is 2^31 again.
        // nextafter still gives the true neighbour, 2147483520.
        const Real value = sign * std::ldexp(Real{1}, power) + step;
        for (Real near : {std::nextafter(value, -INFINITY), value, std::nextafter(value, INFINITY)})
          check(near);
      }
  // A fixed seed gives the same patterns in every run.
  std::mt19937_64 random(1);
  for (int i = 0; i < 100000; ++i) check(std::bit_cast<Real>(static_cast<Bits>(random())));
  for (Real value : {Real{INFINITY}, Real{-INFINITY}, Real{NAN}, Real{-0.0}}) check(value);
}

template <class Int>
class Saturation : public ::testing::Test {};
using Integers = ::testing::Types<std::int8_t, std::uint8_t, std::int16_t, std::uint16_t,
                                  std::int32_t, std::uint32_t, std::int64_t, std::uint64_t>;
TYPED_TEST_SUITE(Saturation, Integers);

TYPED_TEST(Saturation, IsExactAtEveryLimit) {
  AgreesEverywhere<TypeParam, float, std::uint32_t>();
  AgreesEverywhere<TypeParam, double, std::uint64_t>();
}

}  // namespace
