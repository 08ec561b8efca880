// Which port carries a command out. A port may be one of a redundant pair, and two pairs
// may be two channels to the same devices: the port in use answers for them all.
#pragma once

// The port whose driver gets what is meant for `commid`; -1 when the records name none.
int ExecutingPort(int commid);
// The port of the other channel that gets it as well; -1 when commands aren't doubled.
int SecondPort(int commid);
