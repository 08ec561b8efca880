// The gateway with the energy-report uploader in the row of BUBANCDT, which has no driver.

#include "../support/energyrow.h"
#include "ownrows.h"
#include "records/state.h"

int main() { RunGateway({kEnergyRow}); }
