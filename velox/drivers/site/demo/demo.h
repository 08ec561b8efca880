// DEMO1 and DEMO2: Modbus RTU across a link on which the payload is enciphered. Each end is two
// neighbouring ports, the collecting one first:
//
//     master -- DEMO2 forwarding | DEMO2 collecting == link == DEMO1 forwarding | DEMO1 -- slaves
#pragma once

void DemoCloseSocket(int commid);
