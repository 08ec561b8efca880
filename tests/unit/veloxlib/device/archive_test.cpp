/*
 * Builds archives byte by byte under a temporary root and reads them back through the DS
 * functions, so the file layout is checked independently of the code that packs it. Number and
 * Member make the raw bytes, Pack puts the head before them, and Open gives a handle on a single
 * member. The tests go from finding a member, through lines, blocks and reading ahead, to damaged
 * archives and packing whole folders. DSFILE_PTR owns a handle, so a test closes what it opened
 * even when it ends early.
 */
#include "device/archive.h"

#include <cstdlib>
#include <vector>

#include "device_test.h"

namespace {

using namespace std::string_literals;
using Lines = std::vector<std::string>;

// Four bytes, highest first: 258 becomes 0, 0, 1, 2.
std::string Number(std::size_t value) {
  std::string bytes;
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
  return bytes;
}

// An entry has a head of three numbers: the length of name and content together, the distance from
// the entry's start to the content, and the length of the name with its NUL. "config.ini" with
// "text" gives 15, 23 and 11, and the entry is 27 bytes long.
std::string Member(const std::string& name, const std::string& content) {
  const std::size_t nameLen = name.size() + 1;
  return Number(nameLen + content.size()) + Number(12 + nameLen) + Number(nameLen) + name + '\0' +
         content;
}

class Archive : public Device {
 protected:
  // The archive's head is 8 bytes: the number of members and the place of the first entry. The
  // number is given apart from the entries, so a test can promise more than there are.
  void Pack(int members, const std::string& entries) const {
    Write("opt/DSFileSystem.dfs", Number(static_cast<std::size_t>(members)) + Number(8) + entries);
  }
  DSFILE_PTR Open(const std::string& content) const {
    Pack(1, Member("config.ini", content));
    return DSFILE_PTR(DSOpenFile("config.ini"));
  }
};

// Shrinks the buffer to what was really read, so a short read shows as a shorter text.
std::string All(HDSFILE file) {
  std::string content(static_cast<std::size_t>(file->m_lContentLen), '?');
  content.resize(static_cast<std::size_t>(DSfread(content.data(), 1, file->m_lContentLen, file)));
  return content;
}

TEST_F(Archive, MembersAreFoundByTheirWholeName) {
  // Of two members with the same name the first one is found. Case doesn't matter, but the folder
  // belongs to the name, and a member without content can't be opened.
  Pack(5, Member("config.ini", "first") + Member("inf/meter.inf", "template") +
              Member("config.ini", "second") + Member("empty", "") + Member("last", "z"));
  const struct {
    const char* name;
    const char* content;  // null: can't be opened
  } cases[] = {{"config.ini", "first"},
               {"CONFIG.INI", "first"},
               {"inf/meter.inf", "template"},
               {"meter.inf", nullptr},
               {"config", nullptr},
               {"empty", nullptr},
               {"last", "z"},
               {"", nullptr}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const DSFILE_PTR file(DSOpenFile(c.name));
    ASSERT_EQ(file != nullptr, c.content != nullptr);
    if (file) {
      EXPECT_EQ(All(file.get()), c.content);
    }
  }
  EXPECT_EQ(DSOpenFile(nullptr), nullptr);
}

TEST_F(Archive, LinesEndAtLineFeedOrNulAndAreCutAtTheBuffer) {
  // A carriage return is dropped only before a line feed. With room for 4, three characters and
  // the NUL fit, so "abcdef" comes in two parts; after "abc" the line feed is still unread and
  // gives an empty line. An empty line at the very end is not given.
  const struct {
    std::string content;
    int room;
    Lines lines;
  } cases[] = {{"a\r\nb\r\n", 512, {"a", "b"}}, {"a\n\nb", 512, {"a", "", "b"}},
               {"a\n\n", 512, {"a"}},           {"abc", 512, {"abc"}},
               {"x\ry\n", 512, {"x\ry"}},       {"x\r", 512, {"x\r"}},
               {"a\0b"s, 512, {"a", "b"}},      {"abcdef\n", 4, {"abc", "def"}},
               {"abc\nz", 4, {"abc", "", "z"}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.content);
    const DSFILE_PTR file = Open(c.content);
    std::vector<char> line(static_cast<std::size_t>(c.room));
    Lines lines;
    while (DSfgets(line.data(), c.room, file.get())) lines.push_back(line.data());
    EXPECT_EQ(lines, c.lines);
    // Stays false although the lines have run out, so a loop must stop at the null of DSfgets.
    EXPECT_FALSE(DSfeof(file.get()));
  }
}

TEST_F(Archive, BlocksAreReadInWholeItems) {
  const DSFILE_PTR file = Open("0123456789");
  char items[40];
  ASSERT_EQ(DSfseek(file.get(), 1, DS_START), 0);
  // From position 1 there are 9 bytes, which hold two items of 4. The last byte stays unread, and
  // the position is 9.
  EXPECT_EQ(DSfread(items, 4, 10, file.get()), 2);
  EXPECT_EQ(std::string(items, 8), "12345678");
  EXPECT_EQ(DSftell(file.get()), 9);
  EXPECT_EQ(DSfread(items, 4, 10, file.get()), 0);

  // A seek that is refused leaves the position at 9: 11 is beyond the 10 bytes, 9 - 10 is before
  // the start, and 7 is no known origin.
  EXPECT_EQ(DSfseek(file.get(), 11, DS_START), -1);
  EXPECT_EQ(DSfseek(file.get(), -10, DS_CURRENT), -1);
  EXPECT_EQ(DSfseek(file.get(), 0, 7), -1);
  EXPECT_EQ(DSftell(file.get()), 9);
  // Beyond the end is allowed from here, and there is nothing there.
  EXPECT_EQ(DSfseek(file.get(), INT32_MAX, DS_CURRENT), 0);
  EXPECT_EQ(DSfread(items, 1, 1, file.get()), 0);
  EXPECT_EQ(DSfgets(items, sizeof items, file.get()), nullptr);

  EXPECT_EQ(DSfseek(file.get(), 0, DS_END), 0);
  EXPECT_EQ(DSftell(file.get()), 10);
  EXPECT_FALSE(DSfeof(file.get()));
  // Size times count doesn't fit 32 bits, and at the end the answer must still be 0.
  EXPECT_EQ(DSfread(items, INT32_MAX, INT32_MAX, file.get()), 0);
}

TEST_F(Archive, LinesReadAheadAreDroppedOrCommitted) {
  const DSFILE_PTR file = Open("one\ntwo\nthree\n");
  char line[16];
  EXPECT_STREQ(DSfgetsEx(line, sizeof line, file.get()), "one");
  EXPECT_STREQ(DSfgetsEx(line, sizeof line, file.get()), "two");
  // Reading ahead leaves the position alone until the lines are committed.
  EXPECT_EQ(DSftell(file.get()), 0);
  // "one" and "two" with their line feeds are 8 bytes, so 9 can't be committed. The refusal keeps
  // what was read ahead: 4 of it, the first line, is committed next.
  EXPECT_EQ(DSfseek(file.get(), 9, DS_COMMIT_AHEAD), -1);
  EXPECT_EQ(DSfseek(file.get(), 4, DS_COMMIT_AHEAD), 0);
  EXPECT_EQ(DSfgetreadcount(file.get()), 4);
  EXPECT_EQ(DSfseek(file.get(), 0, DS_DROP_AHEAD), 0);
  EXPECT_STREQ(DSfgetsEx(line, sizeof line, file.get()), "two");
  // An offset of 0 commits all that was read ahead, so the next line is "three".
  EXPECT_EQ(DSfseek(file.get(), 0, DS_COMMIT_AHEAD), 0);
  EXPECT_STREQ(DSfgets(line, sizeof line, file.get()), "three");
}

TEST_F(Archive, ADamagedArchiveIsReadUpToTheDamage) {
  const std::string first = Member("config.ini", "text");
  const std::string second = Member("inf/a.inf", "more");
  // Promised, but not there.
  Pack(3, first + second);
  EXPECT_NE(DSFILE_PTR(DSOpenFile("inf/a.inf")), nullptr);
  EXPECT_EQ(DSOpenFile("third"), nullptr);

  const std::string whole = Number(2) + Number(8) + first + second;
  for (std::size_t cut = 0; cut < whole.size(); ++cut) {
    SCOPED_TRACE(cut);
    Write("opt/DSFileSystem.dfs", whole.substr(0, cut));
    // The head is 8 bytes and the first entry 27, so config.ini opens from a cut at 35 on. The
    // second entry is never complete in this loop.
    EXPECT_EQ(DSFILE_PTR(DSOpenFile("config.ini")) != nullptr, cut >= 8 + first.size());
    EXPECT_EQ(DSOpenFile("inf/a.inf"), nullptr);
  }
  // Every number of the heads, garbled: nothing outside the file may be touched.
  std::vector<std::size_t> numbers = {0, 4};
  // Adds the three numbers in the head of each entry, at 8, 12 and 16 and at 35, 39 and 43.
  for (const std::size_t entry : {std::size_t{8}, 8 + first.size()})
    for (const std::size_t field : {0, 4, 8}) numbers.push_back(entry + field);
  // Nothing is expected of the names here, as some still open; a bad access would show as a crash
  // or in a sanitizer. Some values wrap when a head's 12 bytes are added: 0xFFFFFFF4 becomes 0 in
  // 32 bits.
  for (const std::size_t at : numbers)
    for (const std::size_t value : {0x0U, 0x1U, 0x7U, 0xCU, 0x1FU, 0x7FFFFFFFU, 0x7FFFFFF4U,
                                    0x80000000U, 0xFFFFFFFFU, 0xFFFFFFF4U}) {
      std::string garbled = whole;
      garbled.replace(at, 4, Number(value));
      Write("opt/DSFileSystem.dfs", garbled);
      for (const char* name : {"config.ini", "inf/a.inf", "none"})
        if (const DSFILE_PTR file{DSOpenFile(name)}) All(file.get());
    }
  std::filesystem::remove(root / "opt/DSFileSystem.dfs");
  EXPECT_EQ(DSOpenFile("config.ini"), nullptr);
  std::filesystem::create_directory(root / "opt/DSFileSystem.dfs");
  EXPECT_EQ(DSOpenFile("config.ini"), nullptr);
}

TEST_F(Archive, FilesArePackedAndUnpacked) {
  const std::string folder = root / "in";
  // The folder and a file's name are joined by a backslash.
  Write("in\\list", "a.txt\r\nmissing\r\nb.bin\r\n");
  Write("in\\a.txt", "text");
  Write("in\\b.bin", "\0\xFF"s);
  const std::string archive = root / "out.dfs";
  // False because one listed file is missing, yet the archive is written with the other two, and
  // its count is 2.
  EXPECT_FALSE(FsCombinAllFile("list", archive.c_str(), folder.c_str()));
  EXPECT_EQ(Read("out.dfs"),
            Number(2) + Number(8) + Member("a.txt", "text") + Member("b.bin", "\0\xFF"s));

  EXPECT_TRUE(FsSplitAllFile(archive.c_str(), (root / "out").c_str()));
  EXPECT_EQ(Read("out\\a.txt"), "text");
  EXPECT_EQ(Read("out\\b.bin"), "\0\xFF"s);
  // Makes the path below lead somewhere: through this folder, x/../../evil would end beside the
  // test's root, so it's the name that must be refused, not a missing folder.
  std::filesystem::create_directory(root / "out\\x");
  Write("evil.dfs", Number(1) + Number(8) + Member("x/../../evil", "!"));
  EXPECT_FALSE(FsSplitAllFile((root / "evil.dfs").c_str(), (root / "out").c_str()));
}

}  // namespace
