// An open member of the configuration archive: reading its lines and blocks.
#include "device/archive.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <utility>

#include "base/log.h"
#include "base/paths.h"

namespace {

std::int32_t Clamped(std::int64_t value) {
  return static_cast<std::int32_t>(
      std::clamp<std::int64_t>(value, 0, std::numeric_limits<std::int32_t>::max()));
}

struct LINE {
  char* text;         // null at the end of the content
  std::int64_t next;  // where the next line starts
};

// The line that starts at `from`. NUL, LF and CR LF end a line; a lone CR is text.
LINE LineAt(char* buf, int room, const tsgDSFILE& file, std::int64_t from) {
  if (buf == nullptr || room < 2) return {nullptr, from};
  buf[0] = '\0';
  const std::int64_t end = file.m_lContentLen;
  const BYTE* content = file.m_pContent;
  std::int64_t at = from;
  int stored = 0;
  bool ended = false;
  while (at < end && stored < room - 1 && !ended) {
    const BYTE c = content[at++];
    if (c == '\0' || c == '\n') {
      ended = true;
    } else if (c == '\r' && at < end && content[at] == '\n') {
      ++at;
      ended = true;
    } else {
      buf[stored++] = static_cast<char>(c);
    }
  }
  buf[stored] = '\0';
  // An empty line counts only when something follows it.
  return {stored > 0 || at < end ? buf : nullptr, at};
}

HDSFILE NewMember(BYTE* content, int len) {
  if (len <= 0) return nullptr;
  auto* file = static_cast<HDSFILE>(std::calloc(1, sizeof(tsgDSFILE)));
  if (file == nullptr) {
    std::free(content);
    return nullptr;
  }
  file->m_pContent = content;
  file->m_lContentLen = len;
  return file;
}

BYTE* ReadArchive() {
  const std::string name = paths::kArchive + sizeof(paths::kOptFolder);  // behind "/opt/"
  return FsReadCombinFile(name.c_str());
}

thread_local BYTE* kept = nullptr;

}  // namespace

KeepArchive::KeepArchive() { kept = ReadArchive(); }
KeepArchive::~KeepArchive() { std::free(std::exchange(kept, nullptr)); }

HDSFILE DSOpenFile(const char* szFileName) {
  if (szFileName == nullptr) {
    DebugPrint("szFileName is NULL.");
    return nullptr;
  }
  BYTE* image = kept != nullptr ? kept : ReadArchive();
  if (image == nullptr) return nullptr;
  BYTE* content = nullptr;
  const int len = LoadFileInDSFS(szFileName, &content, image);
  if (image != kept) std::free(image);
  ConsolePrint("2. LoadFileInDSFS:%s, hFile->m_lContentLen = %d\n", szFileName, len);
  return NewMember(content, len);
}

HDSFILE DSOpenFileEx(const char* szPath) {
  BYTE* content = nullptr;
  const int len = LoadFile(szPath, &content);
  return NewMember(content, len);
}

BOOL DSCloseFile(HDSFILE hFile) {
  if (hFile == nullptr) return FALSE;
  std::free(hFile->m_pContent);
  std::free(hFile);
  return TRUE;
}

char* DSfgets(char* szBuf, int iMaxSize, HDSFILE hFile) {
  if (hFile == nullptr || hFile->m_lContentLen <= 0) return nullptr;
  const std::int64_t from = hFile->m_lOffset;
  const LINE line = LineAt(szBuf, iMaxSize, *hFile, from);
  hFile->m_lOffset = Clamped(line.next);
  hFile->m_lReadCount = Clamped(hFile->m_lReadCount + line.next - from);
  return line.text;
}

char* DSfgetsEx(char* szBuf, int iMaxSize, HDSFILE hFile) {
  if (hFile == nullptr || hFile->m_lContentLen <= 0) return nullptr;
  const std::int64_t from = std::int64_t{hFile->m_lOffset} + hFile->m_lReadCount;
  const LINE line = LineAt(szBuf, iMaxSize, *hFile, from);
  hFile->m_lReadCount = Clamped(line.next - hFile->m_lOffset);
  return line.text;
}

int DSfread(void* pDest, int iSize, int iCount, HDSFILE hFile) {
  if (hFile == nullptr || pDest == nullptr || iSize <= 0 || iCount <= 0) return 0;
  const int left = hFile->m_lContentLen - hFile->m_lOffset;
  if (left <= 0) return 0;
  const int items = std::min(iCount, left / iSize);
  const int bytes = items * iSize;
  std::memcpy(pDest, hFile->m_pContent + hFile->m_lOffset, static_cast<std::size_t>(bytes));
  hFile->m_lOffset += bytes;
  return items;
}

int DSfwrite(const void*, int, int, HDSFILE) { return 0; }

int DSfseek(HDSFILE hFile, std::int32_t lOffset, int iOrigin) {
  if (hFile == nullptr) return -1;
  switch (iOrigin) {
    case DS_START:
      if (lOffset < 0 || lOffset > hFile->m_lContentLen) return -1;
      hFile->m_lOffset = lOffset;
      return 0;
    case DS_CURRENT: {
      const std::int64_t to = std::int64_t{hFile->m_lOffset} + lOffset;
      if (to < 0) return -1;
      hFile->m_lOffset = Clamped(to);
      return 0;
    }
    case DS_END:
      if (hFile->m_lContentLen <= 0) return -1;
      hFile->m_lOffset = hFile->m_lContentLen;
      return 0;
    case DS_DROP_AHEAD:
      hFile->m_lReadCount = 0;
      return 0;
    case DS_COMMIT_AHEAD: {
      const std::int64_t by = lOffset == 0 ? hFile->m_lReadCount : lOffset;
      const std::int64_t to = hFile->m_lOffset + by;
      if (by > hFile->m_lReadCount || to < 0) return -1;
      hFile->m_lOffset = Clamped(to);
      hFile->m_lReadCount = Clamped(hFile->m_lReadCount - by);
      return 0;
    }
    default:
      return -1;
  }
}

int DSftell(HDSFILE hFile) { return hFile ? hFile->m_lOffset : 0; }

int DSfeof(HDSFILE hFile) { return hFile && hFile->m_lOffset < hFile->m_lContentLen; }

int DSfgetreadcount(HDSFILE hFile) { return hFile ? hFile->m_lReadCount : 0; }

int DSfeofEx(HDSFILE hFile) {
  return hFile && std::int64_t{hFile->m_lOffset} + hFile->m_lReadCount < hFile->m_lContentLen;
}

int DSfeob(HDSFILE hFile) {
  return hFile && hFile->m_lReadCount < hFile->m_lContentLen ? hFile->m_lReadCount : 0;
}

int DSHaveSection(const char* szSection, HDSFILE hFile) {
  if (szSection == nullptr || hFile == nullptr) return -1;
  if (std::strstr(hFile->m_szSection, szSection) != nullptr) return hFile->m_lSectionOk;
  hFile->m_lSectionOk = 0;
  std::memset(hFile->m_szSection, 0, sizeof hFile->m_szSection);
  const std::size_t len = std::strlen(szSection);
  if (len >= sizeof hFile->m_szSection) return -1;
  std::memcpy(hFile->m_szSection, szSection, len);
  hFile->m_lSectionLines = 0;
  hFile->m_lSectionLinesAddFlag = 1;
  hFile->m_lSectionOffset = hFile->m_lOffset;
  return 2;
}

int DSSaveSectionOffset(HDSFILE hFile) {
  if (hFile == nullptr) return 0;
  hFile->m_lSectionOk = 1;
  hFile->m_lSectionLines = 0;
  hFile->m_lSectionLinesAddFlag = 1;
  hFile->m_lSectionOffset = hFile->m_lOffset;
  return 1;
}

int DSRestoreSectionOffset(HDSFILE hFile) {
  if (hFile == nullptr) return 0;
  return hFile->m_lOffset = hFile->m_lSectionOffset;
}

int DSAddSectionLines(int iLines, HDSFILE hFile) {
  if (hFile == nullptr) return 0;
  if (hFile->m_lSectionLinesAddFlag > 0)
    hFile->m_lSectionLines = Clamped(std::int64_t{hFile->m_lSectionLines} + iLines);
  return hFile->m_lSectionLines;
}

int DSSubSectionLines(int iLines, HDSFILE hFile) {
  if (hFile == nullptr) return 0;
  if (hFile->m_lSectionLinesAddFlag > 0)
    hFile->m_lSectionLines = Clamped(std::int64_t{hFile->m_lSectionLines} - iLines);
  return hFile->m_lSectionLines;
}

int DSSetSectionLinesAddFlag(int iFlag, HDSFILE hFile) {
  if (hFile == nullptr) return 0;
  return hFile->m_lSectionLinesAddFlag = iFlag;
}

BOOL DSSectionisOver(int iReadLines, HDSFILE hFile) {
  return hFile && hFile->m_lSectionLinesAddFlag == 0 && iReadLines >= hFile->m_lSectionLines;
}
