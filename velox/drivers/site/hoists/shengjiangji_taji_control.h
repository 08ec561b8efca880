// SHENGJIANGJIANDTAJI: hears the safety monitors of hoists and tower cranes, or plays them.
#pragma once

extern const char* const gpStrShengjiangjiAndTajiConfigInfo[6];

void ShengjiangjiAndTajiReadProtocolConfig(int commid, char* configbuf, int len);
void ShengjiangjiAndTajiReadConfig(int commid);
void ShengjiangjiAndTajiRecvData(int commid, unsigned char* buf, int len);
void ShengjiangjiAndTajiTimer(int commid);
void ShengjiangjiAndTajiExit(int commid);
