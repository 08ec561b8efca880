// The ping between the two front ends of a redundant pair, which decides who sends.
#pragma once

extern double dSendPingTime;  // when this process started; the ping carries it

void UdpPingTimer();  // every 0.5 s
void UdpPingClose();
