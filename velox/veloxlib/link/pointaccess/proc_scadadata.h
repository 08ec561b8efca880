// The point-access service: clients browse the collecting ports, and read and write their points,
// in the messages of scadata.proto. It asks for no login. The gateway creates none; a program that
// embeds the gateway does, once the configuration is read:
//
//     void* service = getScadataHander();
//     hander_set_port(service, 4000);
//     while (running) hander_pollevent(service);  // on the main thread, or under a VeloxLock
//     destroyScadataHander(service);
//
// A poll waits up to 10 ms for a new client and 1 ms for each that it has.
#pragma once

#pragma GCC visibility push(default)
extern "C" {
void* getScadataHander();
void hander_set_port(void* hander, int port);  // the first one that can be listened on counts
void hander_pollevent(void* hander);
void destroyScadataHander(void* hander);  // closes its connections
}
#pragma GCC visibility pop
