/*
 * Turns a template file into lines, and the content of its sections into request lists and value
 * formats. TemplateLines reads the file and leaves its name in `opened`, which the log functions
 * put before their messages, so a template's sections have to be read before the next one is
 * opened. A TemplateLine splits a line into count, name and content. ReadRequests and
 * ReadTypedRequests number the points through all requests of a list, and ReadFormats numbers them
 * anew by value.
 */
#include "driverkit/setup/template.h"

#include <algorithm>
#include <cctype>
#include <cstdio>

#include "base/log.h"
#include "base/text/charset.h"
#include "device/archive.h"

namespace kit {
namespace {
std::string opened;  // templates are read one by one, on the main thread

constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";

// Each of its ASCII characters has a zero byte beside it; elsewhere few stand between lines.
bool IsUtf16(std::string_view text) {
  if (text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF")) return true;
  // Zeros that only pad the end don't count. Of 100 remaining bytes, 26 zeros mean UTF-16, 25
  // don't.
  text = text.substr(0, text.find_last_not_of('\0') + 1);
  return 4 * std::ranges::count(text, '\0') > std::ssize(text);
}

void LogSurplus(const RequestList& list, Items content) {
  if (list.requests.size() < RequestList::kMost || content.next().empty()) return;
  VLOG("%s: a section has more than %d requests, those behind are never asked\n", opened.c_str(),
       static_cast<int>(RequestList::kMost));
}

}  // namespace

int Block::take(int run) {
  // With count 10 and index 8, a run of 5 gets 2 and moves index to 10; a negative run gets 0.
  const int fits = std::clamp(run, 0, std::max(count - index, 0));
  index += fits;
  return fits;
}

std::optional<std::vector<std::string>> TemplateLines(int commid, const std::string& name,
                                                      int lineSize) {
  const DSFILE_PTR file{DSOpenFile(name.c_str())};
  char text[512];
  std::snprintf(text, sizeof text, "commid%d open<%s> is %s.", commid + 1, name.c_str(),
                file ? "succeed" : "failed");
  DebugPrint(text);
  // Set before the file is known to be open, so that LogMissingTemplate can name it.
  opened = "commid=" + std::to_string(commid + 1) + ", " + name;
  if (!file) return std::nullopt;
  const std::string_view content(reinterpret_cast<const char*>(file->m_pContent),
                                 static_cast<std::size_t>(file->m_lContentLen));
  if (IsUtf16(content)) {
    VLOG("%s: it is in UTF-16, not in UTF-8 or GB2312\n", opened.c_str());
    return std::nullopt;
  }
  if (content.starts_with(kUtf8Mark)) DSfseek(file.get(), std::ssize(kUtf8Mark), DS_START);
  std::vector<std::string> lines;
  std::string line(std::max(lineSize, 2), 0);
  bool goesOn = false;
  for (int number = 1;
       DSfgets(line.data(), static_cast<int>(line.size()), file.get()) != nullptr;) {
    lines.emplace_back(line.c_str());
    // A full buffer with content left behind it is taken for a cut line. goesOn then holds
    // `number` at the file's line while its pieces come, so that a long line is told once.
    const bool cut =
        lines.back().size() + 1 == line.size() && file->m_lOffset < file->m_lContentLen;
    if (cut && !goesOn)
      VLOG(
          "%s: line %d is too long, what follows its first %zu characters is read as the next "
          "line\n",
          opened.c_str(), number, line.size() - 1);
    goesOn = cut;
    if (!goesOn) ++number;
  }
  return lines;
}

void LogMissingTemplate() { VLOG("%s: this template can't be read\n", opened.c_str()); }

void LogUnknownSection(const TemplateLine& line) {
  VLOG("%s: no section is named \"%s\"\n", opened.c_str(), std::string(line.name.text).c_str());
}

void LogUnread(const std::string& line, std::string_view section) {
  VLOG("%s: \"%s\" is not read, %s is complete before\n", opened.c_str(), line.c_str(),
       std::string(section).c_str());
}

// Units go by their order: behind a forgotten one, each is taken for its neighbour. A spare one has
// a line, too, if only of commas, unless all are spare.
void LogMissingLines(std::string_view section, std::span<const std::string> lines) {
  // The front line is the section's own and its count includes it, so `lines` must not be empty.
  // With a count of 5 and three lines of units before the next section, last is 4 and the message
  // comes.
  const int counted = TemplateLine(lines.front()).count.number();
  int last = 0;
  bool spare = true;
  for (int i = 0; i < std::ssize(lines); ++i) {
    Items line = Items(lines[i]).withoutBlanks();
    // Behind the front line, a first item that isn't empty begins the next section.
    if (!line.next().empty() && i > 0) break;
    line.skip(1);
    if (line.rest().find_first_not_of(", \t") != std::string_view::npos) spare = false;
    if (!Trimmed(lines[i]).empty()) last = i + 1;
  }
  if (!spare && last < counted)
    VLOG("%s: %s counts %d lines, its own among them, but has %d: add what is missing\n",
         opened.c_str(), std::string(section).c_str(), counted, last);
}

// count and name are views into `line`, which must outlive them.
TemplateLine::TemplateLine(std::string_view line) {
  Items items = Items(line).withoutBlanks();
  count = items.next();
  name = items.next();
  // The line "4,A,x,y" has the content "x,y"; "4,A" has "A", and "4" alone has "4".
  content = items.more() ? items.rest() : name ? name.text : count.text;
}

bool TemplateLine::names(std::string_view section, bool part) const {
  const auto is = [&](std::string_view text) {
    return part ? text.find(section) != std::string_view::npos : text == section;
  };
  // Compared as it stands and as converted from GB2312, since a template may be in either
  // encoding.
  return is(name.text) || is(FromGb2312(name.text));
}

const Request* RequestList::at(int index) const {
  if (index < 0 || index >= static_cast<int>(requests.size())) return nullptr;
  const Request& request = requests[index];
  // A request without an address gives null like an index out of range, so the loops over at() end
  // at the first such one.
  return request.address == Request::kNoAddress ? nullptr : &request;
}

// True also when all requests before that end are refused, since then none is left to ask.
bool RequestList::empty() const {
  int i = 0;
  while (at(i) != nullptr && at(i)->refused) ++i;
  return at(i) == nullptr;
}

int RequestList::pointsOf(int index) const {
  const Request* request = at(index);
  if (request == nullptr) return 0;
  // A request's points reach up to the next one's first, the last one's up to the list's total:
  // first points of 0 and 16 in a list of 20 give 16 and 4.
  const Request* behind = at(index + 1);
  return std::max((behind ? behind->firstPoint : points) - request->firstPoint, 0);
}

int RequestList::holding(int point) const {
  for (int i = 0; const Request* request = at(i); ++i)
    if (point >= request->firstPoint && point < request->firstPoint + pointsOf(i)) return i;
  return -1;
}

void RefuseWrites(RequestList& list) {
  constexpr BYTE kWrites[] = {5, 6, 15, 16, 22, 23};
  // Refused requests stay in the list, so the others keep their indexes and points.
  for (Request& request : list.requests) {
    request.refused = std::ranges::find(kWrites, request.function) != std::end(kWrites);
    if (request.refused)
      VLOG("%s: function %d writes, so nothing is read with it\n", opened.c_str(),
           request.function);
  }
}

RequestList ReadRequests(Items content, int bitsPerRegister) {
  RequestList list;
  while (list.requests.size() < RequestList::kMost) {
    const Item function = content.next();
    const Item address = content.next();
    const Item count = content.next();
    // Without a third item the list ends. Only a positive function is told, so a trailing comma
    // passes in silence.
    if (!count) {
      if (function.digits() > 0)
        VLOG("%s: \"%s%s%s\" is no whole request: function, address, count\n", opened.c_str(),
             std::string(function.text).c_str(), address ? "," : "",
             std::string(address.text).c_str());
      break;
    }
    if (function.empty() && address.empty() && count.empty()) break;  // a spreadsheet's commas
    Request request;
    request.function = static_cast<BYTE>(function.digits());
    request.address = static_cast<WORD>(address.digits());
    request.count = static_cast<WORD>(count.digits());
    request.firstPoint = list.points;
    const bool registers = request.function == 3 || request.function == 4;
    // With 16 bits per register, "3,100,2" takes points 0 to 31 and "1,0,8" behind it 32 to 39.
    // With 0 bits a register is one point.
    list.points += request.count * (registers && bitsPerRegister > 0 ? bitsPerRegister : 1);
    list.requests.push_back(request);
  }
  LogSurplus(list, content);
  return list;
}

RequestList ReadTypedRequests(Items content) {
  RequestList list;
  while (list.requests.size() < RequestList::kMost) {
    Request request;
    request.function = static_cast<BYTE>(content.next().digits());
    request.address = static_cast<WORD>(content.next().digits());
    const Item count = content.next();
    if (!count) break;
    request.count = static_cast<WORD>(count.digits());
    // The type is optional, so a copy looks ahead: 0, 1 or an empty item is taken as the type,
    // while another number stays in `content` as the next request's function. "3,0,10,1,3,20,6,0"
    // gives 5 points and then 6.
    Items behind = content;
    if (const Item type = behind.next(); type && (type.digits() == 0 || type.digits() == 1)) {
      request.type = static_cast<WORD>(type.digits());
      content = behind;
    }
    request.firstPoint = list.points;
    list.points += request.type == 1 ? request.count / 2 : request.count;
    list.requests.push_back(request);
  }
  LogSurplus(list, content);
  return list;
}

ValueFormat ReadFormat(std::string_view text, std::string_view letters) {
  text = Trimmed(text);
  if (text.empty()) return {};
  ValueFormat format;
  const char letter = static_cast<char>(std::tolower(text.front()));
  if (letters.find(letter) != std::string_view::npos) {
    format.type = letter;
    text.remove_prefix(1);
  }
  // With f among the letters, "F2" gives type f and 2 registers. A letter that isn't among them
  // stays in the text, which then reads as 0 registers.
  format.registers = static_cast<BYTE>(Item{text, true}.digits());
  return format;
}

namespace {

// Where the two differ, values are read from their neighbours' registers, or from half of their
// own. Only behind the last one a device may send more.
void LogUnlikeSums(const RequestList& list, const std::vector<ValueFormat>& table) {
  int asked = 0, described = 0;
  for (const Request& request : list.requests) asked += request.count;
  for (const ValueFormat& format : table) described += format.registers;
  if (described > asked || (described < asked && list.requests.size() > 1))
    VLOG("%s: %d registers are asked for, but the types describe %d\n", opened.c_str(), asked,
         described);
}

void TakeFormats(Items content, RequestList& list, std::vector<ValueFormat>& table,
                 std::string_view letters) {
  // The points that came with the list are dropped: from here on each value is one point, however
  // many registers it takes.
  list.points = 0;
  std::size_t request = 0;  // the one that the next value belongs to
  int used = 0;             // registers of it that are taken
  std::size_t value = 0;
  if (!list.requests.empty()) list.requests[0].firstPoint = 0;
  while (request < list.requests.size() && list.requests[request].count > 0) {
    const Item what = content.next();
    const Item repeat = content.next();
    if (!repeat || Trimmed(what.text).empty()) return;
    const ValueFormat format = ReadFormat(what.text, letters);
    for (int i = std::max(repeat.digits(), 1); i > 0; --i) {
      // The table keeps the size the caller gave it, and rows that no format reaches keep what
      // they had.
      if (value >= table.size()) return;
      // Moves on only when another value comes. With requests of 4 and 2 registers, "f2,3" puts
      // two values into the first and the third into the second, whose firstPoint becomes 2.
      if (request < list.requests.size() && used >= list.requests[request].count) {
        ++request;
        used = 0;
        if (request < list.requests.size()) list.requests[request].firstPoint = list.points;
      }
      table[value++] = format;
      ++list.points;
      used += format.registers;
    }
  }
}

}  // namespace

void ReadFormats(Items content, RequestList& list, std::vector<ValueFormat>& table,
                 std::string_view letters) {
  // Without formats, the table and the points as first counted stay as they are.
  if (!content.more()) return;
  TakeFormats(content, list, table, letters);
  LogUnlikeSums(list, table);
}

}  // namespace kit
