// The socket layer's own error codes: stable numbers and texts for the tool's clients,
// whatever the system's errno values are.
#pragma once

// clang-format off
enum esock_t {
  eESUCCESS, eEUNKNOWN, eEACCES, eEADDRINUSE, eEADDRNOTAVAIL, eEAFNOSUPPORT, eEAGAIN, eEALREADY,
  eEBADF, eECONNABORTED, eECONNREFUSED, eECONNRESET, eEDEADLK, eEDESTADDRREQ, eEDOM, eEFAULT,
  eEHOSTDOWN, eEHOSTUNREACH, eEINPROGRESS, eEINTR, eEINVAL, eEIO, eEISCONN, eEISDIR, eELOOP,
  eEMFILE, eEMSGSIZE, eENAMETOOLONG, eENETDOWN, eENETRESET, eENETUNREACH, eENFILE, eENOBUFS,
  eENODEV, eENOENT, eENOLCK, eENOLINK, eENOMEM, eENOPROTOOPT, eENOSPC, eENOSR, eENOTCONN,
  eENOTDIR, eENOTSOCK, eENOTTY, eENXIO, eEOPNOTSUPP, eEOVERFLOW, eEPERM, eEPIPE, eEPROTO,
  eEPROTONOSUPPORT, eEPROTOTYPE, eEROFS, eESHUTDOWN, eESOCKTNOSUPPORT, eESRCH, eESTALE,
  eETIMEDOUT, eENOTINITIALISED,
  eESockMax
};
// clang-format on
static_assert(eESockMax == 60);

esock_t sock_toesock(int err);  // eEUNKNOWN for an errno without a code of its own
int sock_os_err();              // errno
esock_t sock_err();             // errno as a code of this layer
const char* sock_errstring();
const char* sock_errstring_2(int code);
