// DOORCON: the door controllers of a station, asked in turn for the states of their doors.
#pragma once

extern const char* const gpStrDoorConConfigInfo[11];

void DoorConReadProtocolConfig(int commid, char* configbuf, int len);
void DoorConReadConfig(int commid);
void DoorConRecvData(int commid, unsigned char* buf, int len);
void DoorConTimer(int commid);
void DoorConYkYtProcess(int commid, unsigned char* buf, int len);
void DoorConSendSystemTime(int commid);
void DoorConExit(int commid);

// There is no forwarding side: these do nothing.
void ProvDoorConRecvData(int commid, unsigned char* buf, int len);
void ProvDoorConYkYtProcess(int commid, void* record);
