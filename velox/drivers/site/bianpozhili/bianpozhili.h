// BIANPOZHILI: polls the sensors that watch a slope, or plays them for a master.
#pragma once

void BianpoZhiliSendSystemTime(int commid);
