#include "port/sockets/sock_esock.h"

#include <cerrno>

namespace {
constexpr const char* sock_err_str[eESockMax] = {
    "eESUCCESS: Success.",
    "eEUNKNOWN: Unkown error.",
    "eEACCES: Permission denied.",
    "eEADDRINUSE: Address(port) already in use.",
    "eEADDRNOTAVAIL: Cannot assign requested address.",
    "eEAFNOSUPPORT: Address family not supported by protocol family.",
    "eEAGAIN: Try again because of block.",
    "eEALREADY: Operation already in progress.",
    "eEBADF: Invalid socket parameter.",
    "eECONNABORTED: Software caused connection abort.",
    "eECONNREFUSED: Connection refused.",
    "eECONNRESET: Connection reset by peer.",
    "eEDEADLK: Deadlock condition.",
    "eEDESTADDRREQ: Destination address required.",
    "eEDOM: Math arguement out of domain of func.",
    "eEFAULT: Bad address.",
    "eEHOSTDOWN: Host is down.",
    "eEHOSTUNREACH: No route to host.",
    "eEINPROGRESS: Operation now in progress.",
    "eEINTR: Interrupted function call.",
    "eEINVAL: Invalid argument.",
    "eEIO: I/O error.",
    "eEISCONN: Socket is already connected.",
    "eEISDIR: Is a directory.",
    "eELOOP: Number of symbolic links encountered during path name traversal exceeds MAXSYMLINKS.",
    "eEMFILE: Too many open files.",
    "eEMSGSIZE: Message too long.",
    "eENAMETOOLONG: File name too long.",
    "eENETDOWN: Network is down.",
    "eENETRESET: Network dropped connection on reset.",
    "eENETUNREACH: Network is unreachable.",
    "eENFILE: File table overflow.",
    "eENOBUFS: No buffer space available.",
    "eENODEV: No such device.",
    "eENOENT: No such file or directory.",
    "eENOLCK: No record locks available.",
    "eENOLINK: Link has been severed.",
    "eENOMEM: Not enough space.",
    "eENOPROTOOPT: Bad protocol option.",
    "eENOSPC: No space left on device.",
    "eENOSR: Out of stream resources.",
    "eENOTCONN: Socket is not connected.",
    "eENOTDIR: Not a directory.",
    "eENOTSOCK: Socket operation on non-socket.",
    "eENOTTY: Inappropriate ioctl for device.",
    "eENXIO: No such device or address.",
    "eEOPNOTSUPP: Operation not supported.",
    "eEOVERFLOW: Overflow.",
    "eEPERM: Not superuser.",
    "eEPIPE: Broken pipe.",
    "eEPROTO: Protocol error.",
    "eEPROTONOSUPPORT: Protocol not supported.",
    "eEPROTOTYPE: Protocol wrong type for socket.",
    "eEROFS: Read-only file system.",
    "eESHUTDOWN: Cannot send after socket shutdown.",
    "eESOCKTNOSUPPORT: Socket type not supported.",
    "eESRCH: No such process, LWP, or thread.",
    "eESTALE: Stale NFS file handle.",
    "eETIMEDOUT: Connection timed out.",
    "eENOTINITIALISED: Successful WSAStartup not yet performed.",
};

struct ErrnoCode {
  int err;
  esock_t code;
};
// clang-format off
constexpr ErrnoCode kCodes[] = {
    {0, eESUCCESS},
    {EPERM, eEPERM}, {ENOENT, eENOENT}, {EINTR, eEINTR}, {EIO, eEIO}, {EBADF, eEBADF},
    {EAGAIN, eEAGAIN}, {ENOMEM, eENOMEM}, {EACCES, eEACCES}, {EFAULT, eEFAULT},
    {ENOTDIR, eENOTDIR}, {EINVAL, eEINVAL}, {ENFILE, eENFILE}, {EMFILE, eEMFILE},
    {EROFS, eEROFS}, {EPIPE, eEPIPE}, {EDEADLK, eEDEADLK}, {ENAMETOOLONG, eENAMETOOLONG},
    {ENOLCK, eENOLCK}, {ELOOP, eELOOP}, {ENOTSOCK, eENOTSOCK}, {EMSGSIZE, eEMSGSIZE},
    {ENOPROTOOPT, eENOPROTOOPT}, {EPROTONOSUPPORT, eEPROTONOSUPPORT},
    {EOPNOTSUPP, eEOPNOTSUPP}, {EAFNOSUPPORT, eEAFNOSUPPORT}, {EADDRINUSE, eEADDRINUSE},
    {ENETUNREACH, eENETUNREACH}, {ENOBUFS, eENOBUFS}, {EISCONN, eEISCONN},
    {ENOTCONN, eENOTCONN}, {ETIMEDOUT, eETIMEDOUT}, {ECONNREFUSED, eECONNREFUSED},
    {EALREADY, eEALREADY}, {EINPROGRESS, eEINPROGRESS},
};
// clang-format on
}  // namespace

esock_t sock_toesock(int err) {
  for (const ErrnoCode& known : kCodes)
    if (known.err == err) return known.code;
  return eEUNKNOWN;
}

int sock_os_err() { return errno; }
esock_t sock_err() { return sock_toesock(errno); }
const char* sock_errstring() { return sock_errstring_2(sock_err()); }

const char* sock_errstring_2(int code) {
  return code >= 0 && code < eESockMax ? sock_err_str[code] : "Fatal: unkown sock error.";
}
