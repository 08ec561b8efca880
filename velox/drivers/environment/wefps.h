// WEFPS: the detector loops of electrical-fire monitors, behind a peer that registers.
#pragma once

void WEFPSCloseConnect(int commid);
