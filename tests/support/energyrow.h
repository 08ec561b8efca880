// The row that the driver table lacks for the energy-report uploader.
#pragma once

#include "drivers/environment/energyreport/energyreport.h"
#include "records/drivertable.h"

// A program with some of the drivers only may lack this one.
#pragma weak EnergyReportReadProtocolConfig
#pragma weak EnergyReportReadConfig
#pragma weak EnergyReportRecvData
#pragma weak EnergyReportTimer
#pragma weak EnergyReportYkYtProcess
#pragma weak EnergyReportSendSystemTime
#pragma weak EnergyReportExit

inline const FUNCTION_CALL kEnergyRow = {.ProtocolName = "BUBANCDT",
                                         .ReadProtocolConfig = EnergyReportReadProtocolConfig,
                                         .ReadConfig = EnergyReportReadConfig,
                                         .RecvData = EnergyReportRecvData,
                                         .Timer = EnergyReportTimer,
                                         .YkYtProcess = EnergyReportYkYtProcess,
                                         .SendSystemTime = EnergyReportSendSystemTime,
                                         .ProtocolExit = EnergyReportExit};
