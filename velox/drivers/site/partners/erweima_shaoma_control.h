// ERWEIMA_SHAOMA_CONTROL: QR scanners report over HTTP, and each scan goes to a cloud port.
#pragma once

extern const char* const gpStrErweima_Shaoma_ControlConfigInfo[7];

void ERWEIMA_SHAOMA_CONTROLReadProtocolConfig(int commid, char* configbuf, int len);
void ERWEIMA_SHAOMA_CONTROLReadConfig(int commid);
void ERWEIMA_SHAOMA_CONTROLRecvData(int commid, unsigned char* buf, int len);
void ERWEIMA_SHAOMA_CONTROLTimer(int commid);
void ERWEIMA_SHAOMA_CONTROLExit(int commid);
