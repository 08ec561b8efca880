// What the tool sees of the points, writes into them by hand, and is told of events and
// control results.
#pragma once

#include "link/tool/toolservice.h"
#include "records/events.h"

// Answers a view of the points of `kind` (a PNT_KIND), one block at a time.
void ShowRealData(const ToolRequest& request, BYTE kind);

void ManualSetAiData(const ToolRequest& request);
void ManualSetDiData(const ToolRequest& request);
void ManualSetPiData(const ToolRequest& request);
void ManualSetSamData(const ToolRequest& request);
void ManualSetFixData(const ToolRequest& request);
void ManualSetSoeData(const ToolRequest& request);
void ManualSetAoData(const ToolRequest& request);
void ManualSetDoData(const ToolRequest& request);
void ManualYkYtCmd(const ToolRequest& request);

// The result of a control: to the first UDP session that waits for one, and to the TCP
// client when it does.
void ToolControlResult(int commid, int point, BYTE result, int session);
void UdpSetYkYtAckCmd(int port, int point, BYTE result, int idx, int typeflag);
void UdpSendSoe(int port, const SOE_DEF* event, int idx, int typeflag);
// `entry`: point (4, big-endian), value (4), millisecond (2), then second to year.
void UdpSendSoa(int port, const BYTE* entry, int len, int idx, int typeflag);
