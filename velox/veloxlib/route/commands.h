// Controls, set points and write operations on their way to the port that executes
// them, and the device's answers on their way back to whoever asked.
#pragma once

#include <array>

#include "records/commands.h"
#include "route/askers.h"
#include "route/sendresult.h"

// Gives a control to the driver that executes it, for whoever the command names: a forwarding port,
// its point and the control as it counts, or nobody (m_iProvPntIdx -1). False when it is refused
// before this returns.
bool GiveControl(int commid, PROV_YKYT_DEF command);
// Both ways for the loaded libraries. Theirs write who asks into the port's ProvYkYtMsg first.
int SendYkYtCommand2(int commid, YKYT_PARAM* pParam);
// From the tool: its session, from 1, hears the answer.
void SendYkYtCommand(int commid, unsigned char* buf, int len, int session = 0);
// From the hosts, who count the control as the driver of `named` does.
void ControlFromHost(std::array<int, 2> ports, int named, const ControlOrder& order);
// From the management link, which names a control by its driver's number. It is refused as
// those of bysource.h are, and acknowledged as refused unless this unit lacks the send right.
SendResult SendYkYtCommand_web(int commid, unsigned char* buf, int len);
void SendYkYtProvResponse(int commid, int iykytstep, WORD wykytpoint, BYTE bykytstatus,
                          BYTE ackvalue);

// The number by which the executing port's driver counts a control: what a collecting
// point's ControlNo (from 0) becomes in a message for that driver and in
// m_iYkYtPointIdx. Every forwarding driver asks here.
int DriverControlNo(int commid, int ControlNo);
// The number by which port `other` counts what port `port` calls `control`: the two channels
// to one station may speak protocols that count differently.
int SameControlNo(int port, int control, int other);

// The port whose digital points carry the controls of `commid`, and whose driver's numbers the
// hosts use: a pair's master port, of two channels the first one.
int ProvControlPort(int commid);
int FindDiPntFromYkYtPnt(int commid, int ykytpnt);
int FindDiIsDpiFromYkYtPnt(int commid, int ykytpnt);
int FindProvPntFromYkYtPnt(int commid, int ykytpnt);
int FindYcPntFromAoPnt(int commid, int aopnt);
int FindProvPntFromAoPnt(int commid, int aopnt);

BOOL SendAoCtrlCommand2(int commid, AO_PARAM* pParam);
BOOL SendAoCtrlCommand4(int commid, AO_PARAM* pAoParam);
BOOL SendWriteOperationCommand(int commid, WRITEOPERATION_PARAM* pWriteOperationParam);
BOOL ProvPortWriteOperationIsTimeOut(int commid, PROV_WRITEOPERATION_DEF* pProvWriteOperation);
BOOL IsProvWriteOperationResponse(int commid, PROV_WRITEOPERATION_DEF* pProvWriteOperation);

void SetIec61850ServerVersionMessage(int (*callback)(int commid, int serverport, char* hw,
                                                     char* sw));
BOOL SendBackVersionMessageToIec61850Server(int commid, char* hwVersion, char* swVersion);
int GetCommClientPortNum();
BOOL IsCommClientconnected();

void SendWuFangCommand(int commid, unsigned char* buf, int len);
void ReplyWuFangCommand(int commid, unsigned char* buf);
