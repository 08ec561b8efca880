// Values of generic data in both directions. What is written to a relay is exact or refused; what
// is served to a master is the nearest that its type can hold.
#pragma once

#include "driverkit/messages/protectmsg.h"
#include "drivers/protection/buban103/model.h"

namespace buban103 {

inline constexpr iec103::Dialect kDialect{.bitsCounted = true,
                                          .measurand = iec103::Measurand::kLow13Bits,
                                          .ownType = iec103::kOtherInteger};

// A text, a number or a point. A bit string counts as an unsigned number.
std::optional<iec103::Value> GetOneValueOfASDU10(const iec103::DataSet& set, int index = 0);
float FloatOf(const iec103::Value& value);  // of a text: -1

// The data set that writes a value to an entry of this type and size; nothing when it can't hold
// it.
std::optional<Octets> PackOneValueIntoPackage(const DBINFO& entry, const kit::ProtectValue& value);
// The bytes of a served value, zeros for a type that holds no numbers.
Octets GetOneValueIntoPackage(BYTE type, BYTE size, double value);
// The data set that serves an actual value.
Octets ServedSet(const DBINFO& entry, double value);

void Append(Octets& to, Bytes bytes);
void AppendWord(Octets& to, DWORD word);  // its low 16 bits
// To an ASDU 10, whose NGD counts it.
void AppendSet(Octets& asdu, Bytes set);

// The number of decimals that a setting's precision stands for.
int DecimalsOf(float precision);
std::array<float, 3> RangeOf(const GROUPDATADEF& setting);  // least, most, step

}  // namespace buban103
