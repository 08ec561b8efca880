// UPS_EK3: one uninterruptible power supply that answers four queries with a line each.
#pragma once

extern const char* const gpStrUPS_EK3ConfigInfo[4];

void UPS_EK3ReadProtocolConfig(int commid, char* configbuf, int len);
void UPS_EK3ReadConfig(int commid);
void UPS_EK3RecvData(int commid, unsigned char* buf, int len);
void UPS_EK3Timer(int commid);
void UPS_EK3YkYtProcess(int commid, unsigned char* buf, int len);
void UPS_EK3Exit(int commid);
