// The configuration tool's service over TCP: one client at a time.
#pragma once

void tcpset_init_socket();
void TcpSetCommProcess();      // accepts and reads, every 10 ms
void TcpsetRecvDataProcess();  // handles at most one frame
