// The configuration archive, /opt/DSFileSystem.dfs: every configuration text of the
// gateway travels and lives in this one file. A member opens like a file:
//
//     HDSFILE file = DSOpenFile("inf/meter.inf");
//     while (DSfgets(line, sizeof line, file)) ...
//     DSCloseFile(file);
//
// An open member is a private copy, so the archive may be replaced meanwhile. The
// archive comes from outside: whatever is cut or garbled in it ends the member list.
#pragma once

#include <cstdio>
#include <memory>

#include "base/types.h"

struct tsgDSFILE {
  std::int32_t m_lContentLen;  // above 0 for an open member
  std::int32_t m_lOffset;      // read position
  std::int32_t m_lReadCount;   // bytes read ahead of it by DSfgetsEx
  std::int32_t m_lSectionOk;
  std::int32_t m_lSectionLines;
  std::int32_t m_lSectionLinesAddFlag;  // while above 0 the line count may change
  std::int32_t m_lSectionOffset;
  char m_szSection[64];
  BYTE* m_pContent;  // not terminated
};
using HDSFILE = tsgDSFILE*;

// What DSfseek moves from.
enum DS_ORIGIN {
  DS_START = 0,
  DS_CURRENT = 1,
  DS_END = 2,
  DS_DROP_AHEAD = 12,    // forget what was read ahead
  DS_COMMIT_AHEAD = 13,  // move over `offset` bytes of it, or over all with 0
};

HDSFILE DSOpenFile(const char* szFileName);  // null when missing or empty
// While it lives, this thread reads the archive once for all the members that it opens.
class KeepArchive {
 public:
  KeepArchive();
  ~KeepArchive();
  KeepArchive(const KeepArchive&) = delete;
  KeepArchive& operator=(const KeepArchive&) = delete;
};
HDSFILE DSOpenFileEx(const char* szPath);  // a plain file, opened as a member
BOOL DSCloseFile(HDSFILE hFile);
// The next line without its end, cut at iMaxSize - 1 characters; null at the end.
char* DSfgets(char* szBuf, int iMaxSize, HDSFILE hFile);
int DSfread(void* pDest, int iSize, int iCount, HDSFILE hFile);        // whole items only
int DSfwrite(const void* pBuf, int iSize, int iCount, HDSFILE hFile);  // always 0
int DSfseek(HDSFILE hFile, std::int32_t lOffset, int iOrigin);         // 0, or -1 when refused
int DSftell(HDSFILE hFile);
int DSfeof(HDSFILE hFile);  // 1 while there is more to read, unlike feof

// A member that closes itself at the end of its scope.
struct DSFILE_CLOSER {
  void operator()(HDSFILE hFile) const { DSCloseFile(hFile); }
};
using DSFILE_PTR = std::unique_ptr<tsgDSFILE, DSFILE_CLOSER>;

// Reading lines ahead without moving the read position.
char* DSfgetsEx(char* szBuf, int iMaxSize, HDSFILE hFile);
int DSfgetreadcount(HDSFILE hFile);
int DSfeofEx(HDSFILE hFile);
int DSfeob(HDSFILE hFile);

// A named section inside a member, and its lines.
int DSHaveSection(const char* szSection, HDSFILE hFile);
int DSSaveSectionOffset(HDSFILE hFile);
int DSRestoreSectionOffset(HDSFILE hFile);
int DSAddSectionLines(int iLines, HDSFILE hFile);
int DSSubSectionLines(int iLines, HDSFILE hFile);
int DSSetSectionLinesAddFlag(int iFlag, HDSFILE hFile);
BOOL DSSectionisOver(int iReadLines, HDSFILE hFile);

// Archive images and plain files. Buffers that are handed out belong to the caller: free().
int LoadFile(const char* szPath, BYTE** ppContent);
long GetFileLen(FILE* fp);
BYTE* FsReadCombinFile(const char* szName);  // below /opt
BYTE* FsReadCombinFileEx(const char* szPath);
// Converts the numbers to host order and closes the member list at the first damage, so
// that the image can be walked without its length. An image has at least 8 bytes.
BOOL FsNetToHost(BYTE* pImage, int iLoadedLen);
int LoadFileInDSFS(const char* szFileName, BYTE** ppContent, const BYTE* pImage);

BOOL FsCombinAllFile(const char* szListFileName, const char* szCombinFile, const char* szFolder);
BOOL FsSplitAllFile(const char* szCombinFile, const char* szFolder);
void DispMemoryData(const void* pData, int iLen, int iBytesPerLine);
