// BRESK_CONTROL: a partner's system posts commands for registers, which are kept in two records.
#pragma once

extern const char* const gpStrBresk_ControlConfigInfo[7];

void BRESK_CONTROLReadProtocolConfig(int commid, char* configbuf, int len);
void BRESK_CONTROLReadConfig(int commid);
void BRESK_CONTROLRecvData(int commid, unsigned char* buf, int len);
void BRESK_CONTROLTimer(int commid);
void BRESK_CONTROLExit(int commid);
