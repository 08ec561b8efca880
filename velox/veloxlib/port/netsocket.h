// Making the sockets of network ports. Each Create function leaves a socket that is there
// already alone, and puts -1 into *sock when it fails. Addresses are in network order.
#pragma once

#include <string>

#include "base/types.h"

enum CREATE_RESULT { CREATE_FAILED = 0, CREATED = 1, ALREADY_THERE = 2 };

int CreateUdpSock(int commid, int* sock, DWORD netport, DWORD address);
int CreateTcpClientSock(int commid, int* sock, DWORD netport, DWORD address);
int CreateTcpServerSock(int commid, int* sock, DWORD netport);
int CreateUdpMuticastClientSock(int* sock, DWORD netport, DWORD address);  // only sends
int CreateUdpMuticastServerSock(int* sock, DWORD netport, DWORD group);    // only receives

void SetCommonOptions(int fd);
void set_keepalive(int fd, int keep_alive, int keep_idle, int keep_interval, int keep_count);
std::string Dotted(DWORD address);

// The packet log keeps what happened to each socket.
void LogSocket(int commid, const char* event, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
