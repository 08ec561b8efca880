// Device templates: the registers, requests, point tables and control units of a device
// model, read from the configuration archive.
//
// A template is lines of items. Item 0 announces how many lines or points follow, item 1
// names their section, the rest is the first content; later lines leave item 0 empty:
//
//     2,YCCMD,3,0,10,3,100,4
//     2,YKCMD,5,1,0,100,0,0
//     ,,5,1,0,101,0,0
//
// A driver lists its sections, says how many lines each takes, and reads one line at a time:
//
//     const kit::Section<Meter> kSections[] = {
//         {"YCCMD", kit::Lines::kOne,
//          [](Meter& m, kit::Block&, kit::Items line) { m.analogs = kit::ReadRequests(line); }},
//         {"YKCMD", kit::Lines::kEach,
//          [](Meter& m, kit::Block& b, kit::Items line) { m.addControl(b.index, line); },
//          [](Meter& m, kit::Block& b) { m.controls.resize(b.count); }},
//     };
//     std::shared_ptr<const Meter> meter = cache.get("inf/meter.inf", [&](auto& key) {
//       return kit::LoadTemplate<Meter>(commid, key, kSections);
//     });
//
// What is read is never changed again: devices of one template share it, and keep what
// differs (their first points, their cursors) in their own records.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/types.h"
#include "driverkit/setup/items.h"

namespace kit {

inline constexpr int kTemplateLine = 1024;  // longer lines are read as several

// The block that the last header opened.
struct Block {
  int count = 0;      // lines or points announced
  int index = 0;      // the line or point to fill next
  bool stop = false;  // set by a section that ends the reading of the whole template

  // Room for a run of points from index on: how many of them fit. Moves the index.
  int take(int run);
};

// The lines of its block that a section reads.
enum class Lines : BYTE {
  kNone,   // known, not read
  kOne,    // the first
  kEach,   // one per unit. The log tells of missing ones, so no later line may repeat the count
  kRuns,   // each fills as many points as it takes with Block::take
  kEvery,  // all, until the next header
};

template <class Target>
struct Section {
  std::string_view name;  // may be Chinese: it is found in GB2312 and in UTF-8
  Lines lines = Lines::kNone;
  void (*line)(Target&, Block&, Items) = nullptr;
  void (*header)(Target&, Block&) = nullptr;  // before the first line; may change the count
  bool part = false;                          // the name may stand anywhere in item 1
  // A count of 0 opens it too, which others pass over. No line is read unless the header raises
  // the count.
  bool zero = false;
};

// The lines of a template, or nothing when the archive doesn't hold it, or holds it in UTF-16,
// which the log tells.
std::optional<std::vector<std::string>> TemplateLines(int commid, const std::string& name,
                                                      int lineSize = kTemplateLine);

// Logs that the template asked for last is missing, where a device can't do without.
void LogMissingTemplate();

// One line, taken apart by the rules above.
struct TemplateLine {
  explicit TemplateLine(std::string_view line);
  bool names(std::string_view section, bool part) const;
  Item count, name;
  std::string_view content;  // from item 2 on; without one, the last item
};

// Log a section that the driver doesn't know, and an entry behind the last one that its section
// takes, of the template whose lines were taken last.
void LogUnknownSection(const TemplateLine& line);
void LogUnread(const std::string& line, std::string_view section);
// And a section that counts more lines than it has. Its own is the first of `lines`.
void LogMissingLines(std::string_view section, std::span<const std::string> lines);

// False when a section stopped the reading. A target's member `doubtful` turns true when a section
// isn't known: what that described is missing.
template <class Target>
bool ReadTemplate(const std::vector<std::string>& lines,
                  std::type_identity_t<std::span<const Section<Target>>> sections, Target& target) {
  const Section<Target>* current = nullptr;
  Block block;
  for (const std::string& text : lines) {
    const TemplateLine line(text);
    if (!line.count.empty()) block = {.count = line.count.number()};
    if (!line.name.empty() && block.count >= 0) {
      bool known = block.count == 0 || line.count.empty();
      for (const Section<Target>& section : sections) {
        if ((block.count == 0 && !section.zero) || !line.names(section.name, section.part))
          continue;
        known = true;
        current = &section;
        if (section.header) section.header(target, block);
        if (section.lines == Lines::kEach)
          LogMissingLines(section.name, std::span(lines).subspan(&text - lines.data()));
        break;
      }
      if (!known) {
        // Its lines are nobody's: read on by the section above, a control becomes a request.
        current = nullptr;
        LogUnknownSection(line);
        if constexpr (requires { target.doubtful; }) target.doubtful = true;
      }
    }
    // A blank line takes the place of a unit, but says nothing about a table.
    const bool read = current && (current->lines != Lines::kEvery || !line.content.empty());
    const bool full = block.count > 0 && block.index >= block.count;
    if (read && current->line && full &&
        line.content.find_first_not_of(", \t") != line.content.npos)
      LogUnread(text, current->name);
    if (read && current->line && block.index < block.count) {
      current->line(target, block, Items(line.content).withoutBlanks());
      if (current->lines == Lines::kOne) block.index = block.count;
      if (current->lines == Lines::kEach) ++block.index;
    }
    if (block.stop) return false;
  }
  return true;
}

// A new object filled from the archive's template, or null when there is none.
template <class Target>
std::shared_ptr<const Target> LoadTemplate(
    int commid, const std::string& name,
    std::type_identity_t<std::span<const Section<Target>>> sections, Target start = {}) {
  const auto lines = TemplateLines(commid, name);
  if (!lines) return nullptr;
  auto target = std::make_shared<Target>(std::move(start));
  ReadTemplate<Target>(*lines, sections, *target);
  return target;
}

// Templates by name while devices hold them. When a device's line changes how the template
// is read (its model, its bits per register), that belongs into the key.
template <class Target>
class TemplateCache {
 public:
  template <class Load>
  std::shared_ptr<const Target> get(const std::string& key, Load&& load) {
    std::weak_ptr<const Target>& known = known_[key];
    std::shared_ptr<const Target> found = known.lock();
    if (!found) known = found = load(key);
    return found;
  }

 private:
  std::map<std::string, std::weak_ptr<const Target>> known_;
};

// A read request of a device and the points that it brings.
struct Request {
  BYTE function = 0;
  WORD address = kNoAddress;
  WORD count = 0;        // registers or bits
  WORD type = 0;         // what a driver's own list adds
  int firstPoint = 0;    // within the list; the device's own start comes on top
  bool refused = false;  // never asked, but its points keep their places

  static constexpr WORD kNoAddress = 0xFFFF;
};

class RequestList {
 public:
  static constexpr int kMost = 50;

  std::vector<Request> requests;
  int points = 0;  // all of them together

  // Null behind the list's end, which an address of 0xFFFF marks too.
  const Request* at(int index) const;
  bool empty() const;             // nothing is asked
  int pointsOf(int index) const;  // that request `index` brings
  int holding(int point) const;   // the request that brings the point, or -1
};

// Triples of function code, address and count. With bitsPerRegister, a request of function
// code 3 or 4 brings that many points a register (digital points read from registers).
RequestList ReadRequests(Items content, int bitsPerRegister = 0);
// Refuses the requests of a list that only reads and whose function writes: a line of controls may
// have got there. Says so in the log, for the template whose lines were taken last.
void RefuseWrites(RequestList& list);
// Requests that may name their type behind the count: 1 for points of two registers.
RequestList ReadTypedRequests(Items content);

// How a point lies in the registers.
struct ValueFormat {
  BYTE registers = 0;  // 0: not described, ends the table
  char type = 'i';     // 'i' integer, or one of the letters below in lower case
};

// "f2": a float of two registers. `letters` are the types that may be meant beside the integer,
// which has no letter.
ValueFormat ReadFormat(std::string_view text, std::string_view letters);
// Pairs such as "f2,5": five such points. Fills the table from its start and counts the list's
// points anew, in values instead of registers.
void ReadFormats(Items content, RequestList& list, std::vector<ValueFormat>& table,
                 std::string_view letters = "flt");

}  // namespace kit
