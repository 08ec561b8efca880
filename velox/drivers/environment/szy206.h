// SZY 206, for water resources: a central station that asks, or a remote one that reports.
#pragma once

void SetSzy206Addr(int commid);  // asks every station, with the control byte 0Ah
