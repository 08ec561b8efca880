// DOORCON: the door controllers of a station, asked in turn for the states of their doors.
#pragma once

// There is no forwarding side: these do nothing.
void ProvDoorConRecvData(int commid, unsigned char* buf, int len);
void ProvDoorConYkYtProcess(int commid, void* record);
