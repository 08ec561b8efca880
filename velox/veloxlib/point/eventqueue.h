// Event rings of points and event queues of forwarding ports. A full one drops its
// oldest event. Results count the events held (see each operation's kin in the .cpp).
//
// In reserve a forwarding port's events wait beside its queue (point/untold.h).
#pragma once

#include "base/types.h"
#include "records/events.h"

int WriteSoeDataToBuff(int commid, int pointno, SOE_DATA_BUFF_DEF* ring, const SOE_DEF* event);
int WriteSoaDataToBuff(SOA_DATA_BUFF_DEF* ring, const SOA_DEF* event);
int GetSoeDataFromBuff(SOE_DATA_BUFF_DEF* ring, SOE_DEF* out);
int GetSoaDataFromBuff(SOA_DATA_BUFF_DEF* ring, SOA_DEF* out);
int GetAndDelSoeDataFromBuff(SOE_DATA_BUFF_DEF* ring, SOE_DEF* out);
int GetAndDelSoaDataFromBuff(SOA_DATA_BUFF_DEF* ring, SOA_DEF* out);
int HaveSoeDataFromBuff(BYTE firstflag, SOE_DATA_BUFF_DEF* ring);
int HaveSoaDataFromBuff(BYTE firstflag, SOA_DATA_BUFF_DEF* ring);

int GetSoeDataFromBuff1(int port, int point, SOE_DEF* out);
int GetAndDelSoeDataFromBuff1(int port, int point, SOE_DEF* out);
int HaveSoeDataFromBuff1(BYTE firstflag, int port, int point);
int UseSoeDataFromBuff1(int port, int point);
int GetSoaDataFromBuff1(int port, int point, SOA_DEF* out);
int GetAndDelSoaDataFromBuff1(int port, int point, SOA_DEF* out);
int HaveSoaDataFromBuff1(BYTE firstflag, int port, int point);
int UseSoaDataFromBuff1(int port, int point);

int ProvWriteSoeData(int provport, const SOE_DEF* event);
int ProvWriteSoaData(int provport, const SOA_DEF* event);
int ProvAndDelGetSoeData(int provport, SOE_DEF* out);
int ProvAndDelGetSoaData(int provport, SOA_DEF* out);
int ProvGetSoeData(int provport, SOE_DEF* out);
int ProvGetSoaData(int provport, SOA_DEF* out);
int ProvHaveSoeData(int provport);
int ProvHaveSoaData(int provport);
void ForgetUntold(int port);  // with its tables, by ForgetPointLinks
