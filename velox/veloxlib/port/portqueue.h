// A port's rings and queues: bytes received, commands to poll with, frames to send.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "records/ports.h"

int PutDataToBuf(DATA_BUF* buf, const void* msg, int len);
int GetDataFormBuf(DATA_BUF* databuf, void* buf, int len, int clrflag);

// Poll-command buffers: 2 is taken before 1 before 0.
BOOL PutPollCmdToBuf(int commid, int type, WORD wait, const void* buf, int len, int peercommid);
// Takes the place of a command that waits in the buffer, is as long, and begins with the same `key`
// bytes: what it would set is out of date. False when there is none.
bool ReplaceWaitingCmd(int commid, int type, const void* buf, int len, int key);
// For commands that are worth nothing without each other: when `put` fails, nothing that it has
// put into the buffer stays there.
bool PutTogether(int commid, int type, const std::function<bool()>& put);
// Both copy [2-byte big-endian wait][command] and leave the entry in its buffer.
int GetCmdFormPollCmdBuf(int commid, void* buf, int len, int* peercommid, int highest = 2);
int ReGetCmdFormPollCmdBuf(int commid, void* buf, int len, int* peercommid);
void ClearCmdFormPollCmdBuf(int commid);
void ClearCmdFormPollCmdBufEx(int commid, const char* file, int line);
void ClearCmdAllFlag(int commid);
void ClearAllCmdFromPollCmdBuf(int commid);
BOOL CheckPollCmdBufEmpty(int commid);
bool HasSeveralCmds(int commid, int type);
// The first two bytes of each command in the buffer, in their turns. The one on the line is the
// first.
std::vector<WORD> TagsOfCmds(int commid, int type);
// Whether one in the buffer is such. The one on the line counts, too.
bool HoldsCmd(int commid, int type, const std::function<bool(std::span<const BYTE> cmd)>& isSuch);
// Those with that tag go behind the others. The one on the line stays.
void PutCmdsLast(int commid, int type, WORD tag);
int GetPollCmdBufDataLen(int commid);
// The sender of drivers that have no timer of their own.
void SendCmdFormPollCmdBuf(int commid, int peercommid);

// Frames. SendDataToPort keeps the send right, AddNode doesn't ask for it.
int SendDataToPort(int commid, const void* buf, int len);
int AddNode(int commid, const void* buf, int len);
void DelNode(int commid);
void PortWriteDataFree(int commid);

int PutDataToFile(int commid, const void* msg, int len);
int GetDataFormFile(int commid, void* buf, int maxlen, int startpos);
