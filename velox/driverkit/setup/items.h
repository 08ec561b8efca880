// The walk over comma-separated configuration text, with its number rules.
//
//     kit::Items items = kit::Items::Protocol(configbuf, len);  // behind the protocol's name
//     int station = items.next().number() - 1;                  // decimal or 0x...
//     double offline = items.next().decimal(30);                // an empty item gives 30
//     if (kit::Item item = items.next()) device.bits = item.number(16);
//
// Text that ends early leaves absent items behind: they are false, read as 0 and never
// take the value for an empty item, so a record keeps what it had.
#pragma once

#include <cstddef>
#include <string_view>

namespace kit {

std::string_view Trimmed(std::string_view text);  // without blanks around it

struct Item {
  std::string_view text;
  bool present = false;
  bool last = true;  // no comma follows: nothing comes behind this item

  explicit operator bool() const { return present; }
  bool empty() const { return text.empty(); }
  bool is(std::string_view word) const { return present && text == word; }

  int number(int whenEmpty = 0) const;         // decimal, or hexadecimal behind 0x
  int digits(int whenEmpty = 0) const;         // decimal only: template lists
  double decimal(double whenEmpty = 0) const;  // 12.5
  std::string_view cut(std::size_t most) const { return text.substr(0, most); }
};

class Items {
 public:
  // Any comma-separated text; the word "end" is an item like others.
  explicit Items(std::string_view text) : rest_(text), more_(!text.empty()) {}
  // A port's protocol text: skips the protocol's name and stops at an item that is
  // exactly "end".
  static Items Protocol(const char* text, int len);

  Item next();
  void skip(int items);
  // Blanks around an item don't belong to it: people write templates by hand.
  Items withoutBlanks() const {
    Items items = *this;
    items.trims_ = true;
    return items;
  }
  // From here on "end" stops the walk only when nothing comes behind it: device lines
  // carry free names.
  void freeText() { end_ = End::kLast; }

  bool more() const;                               // next() will be present
  std::string_view rest() const { return rest_; }  // as it stands, commas included

 private:
  enum class End { kNone, kWord, kLast };
  bool atEnd() const;

  std::string_view rest_;
  bool more_;
  bool trims_ = false;
  End end_ = End::kNone;
};

}  // namespace kit
